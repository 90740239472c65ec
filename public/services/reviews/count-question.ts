import { isRecord } from '../../../packages/shared/record.ts';
import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText, type Phrase } from '../../core/phrases.ts';
import { fmt } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { onceShown } from '../../platform/once-shown.ts';
import { fieldsOf, isList } from '../answers/answer-reading.ts';
import type { ReviewedRequest } from './held-submission.ts';

const HAPPENED = 'When did this happen?';
const BEFORE = 'Before the stock was counted';
const AFTER = 'After the stock was counted';

/** What somebody is asked of goods that were counted since, each with the answers under `keeps_count`. */
const ASKED: Readonly<Record<string, readonly [question: string, yes: string, no: string]>> = {
  came: ['When did these goods come?', BEFORE, AFTER],
  happened: [HAPPENED, BEFORE, AFTER],
  /** Something like it was taken back: it may have been typed wrongly, and this is the right one. */
  instead: ['In place of {number} of {date}?', 'Yes, in its place', 'No, this is something new'],
};

/** The question that somebody was asked, and the answer that a request has. */
export const countSaid = (keeps: boolean): string[] => [HAPPENED, keeps ? BEFORE : AFTER];

const FIELD = 'keeps_count';
const MOST_NAMED = 5;

/** An answer with the stock that there will be after it. */
export interface CountAnswer {
  readonly keeps: boolean;
  readonly text: TrustedMarkup;
}

/** What a refusal asks of a stock count, by its body. */
export function askedOfCount(body: unknown): { readonly question: Phrase; readonly answers: readonly CountAnswer[] } {
  const { counted, asks, of } = fieldsOf(body);
  const [question, yes, no] = ASKED[String(asks)] ?? ASKED.happened ?? [];
  const { number, date } = fieldsOf(of);
  const goods = isList(counted) ? counted.map(fieldsOf) : [];
  const isOnePlace = new Set(goods.map(({ place }) => place)).size < 2;
  const stock = (after: 'kept' | 'otherwise') => {
    const named = goods.slice(0, MOST_NAMED).map((one) => {
      const name = isOnePlace ? String(one.name) : `${one.name} (${one.place})`;
      return html`<span>${ownText(name)}: <b class="num">${fmt.qty(String(one[after]))}</b></span>`;
    });
    return safeHtml(named.join(' · ') + (goods.length > MOST_NAMED ? ' …' : ''));
  };
  const answer = (keeps: boolean, said = '', after: 'kept' | 'otherwise' = keeps ? 'kept' : 'otherwise') => ({
    keeps,
    text: safeHtml(
      html`<span>${inMarkup(said)}<br><small>${inMarkup('Stock afterwards:')} ${stock(after)}</small></span>`,
    ),
  });
  return {
    question: [question ?? '', { number: String(number), date: String(date) }],
    answers: [answer(true, yes), answer(false, no)],
  };
}

/** Of what is typed late, the server asks whether a count had seen it: any form can answer. True once the question stands in it. */
export function asksOfCount(fields: HTMLElement, refused: unknown): boolean {
  if (!isRecord(refused) || refused.code !== 'COUNTED_SINCE') return false;
  fields.querySelector('[data-count-question]')?.remove();
  const { question, answers } = askedOfCount(refused.body);
  const choices = answers.map(
    ({ keeps, text }) =>
      html`<label class="check"><input type="radio" name="${FIELD}" value="${keeps ? '1' : ''}" required>
      ${text}</label>`,
  );
  fields.insertAdjacentHTML(
    'beforeend',
    html`<fieldset class="dialog" data-count-question><legend>${inMarkup(question)}</legend>
      ${safeHtml(choices.join(''))}</fieldset>`,
  );
  // On a phone, the end of a long form is below the screen, and what the form says above its button takes room there.
  onceShown(browserPlatform().timers, () => {
    fields.querySelector('[data-count-question]')?.scrollIntoView({ block: 'start' });
  });
  return true;
}

/** What somebody has answered, if they were asked. */
export const countAnswerIn = (fields: Element): boolean | undefined => {
  const answer = fields.querySelector<HTMLInputElement>(`[name="${FIELD}"]:checked`);
  return answer ? answer.value !== '' : undefined;
};

export function withCountAnswer(body: ReviewedRequest['body'], fields: Element): ReviewedRequest['body'] {
  const answer = countAnswerIn(fields);
  return answer === undefined ? body : { ...body, [FIELD]: answer };
}

/** Part of what is entered where somebody can be asked. Without it, the server takes it as a program sends it. */
export const CAN_BE_ASKED = { [FIELD]: null };
