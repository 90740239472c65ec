import { isRecord } from '../../../packages/shared/record.ts';
import { html, safeHtml, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt } from '../../core.ts';
import { fieldsOf, isList } from '../answers/answer-reading.ts';
import type { ReviewedRequest } from './held-submission.ts';

const COUNT_QUESTION = 'What had the stock count found?';

const countAnswer = (keeps: unknown): string => (keeps ? 'This mistake' : 'Something else, such as a breakage');

const HAPPENED = 'When did this happen?';
/** Asked of what is typed only now. */
const WHEN: Readonly<Record<string, string>> = { came: 'When did these goods come?', happened: HAPPENED };
const whenAnswer = (keeps: unknown): string => (keeps ? 'Before the stock was counted' : 'After the stock was counted');

/** The question that somebody was asked, and the answer that a request has under `keeps_count`. */
export const countSaid = (keeps: boolean, isTakenBack: boolean): string[] =>
  isTakenBack ? [COUNT_QUESTION, countAnswer(keeps)] : [HAPPENED, whenAnswer(keeps)];

const FIELD = 'keeps_count';
const MOST_NAMED = 5;

/** An answer with the stock that there will be after it. */
export interface CountAnswer {
  readonly keeps: boolean;
  readonly text: TrustedMarkup;
}

/** What a refusal asks of a stock count, by its body. */
export function askedOfCount(body: unknown): { readonly question: string; readonly answers: readonly CountAnswer[] } {
  const { counted, asks } = fieldsOf(body);
  const when = WHEN[String(asks)];
  const goods = isList(counted) ? counted.map(fieldsOf) : [];
  const isOnePlace = new Set(goods.map(({ place }) => place)).size < 2;
  const stock = (after: 'kept' | 'otherwise') => {
    const named = goods.slice(0, MOST_NAMED).map((one) => {
      const name = isOnePlace ? String(one.name) : `${one.name} (${one.place})`;
      return html`<span>${ownText(name)}: <b class="num">${fmt.qty(String(one[after]))}</b></span>`;
    });
    return safeHtml(named.join(' · ') + (goods.length > MOST_NAMED ? ' …' : ''));
  };
  const answer = (keeps: boolean, after: 'kept' | 'otherwise') => ({
    keeps,
    text: safeHtml(
      html`<span>${inMarkup((when ? whenAnswer : countAnswer)(keeps))}<br><small>${inMarkup('Stock afterwards:')} ${stock(after)}</small></span>`,
    ),
  });
  return { question: when ?? COUNT_QUESTION, answers: [answer(true, 'kept'), answer(false, 'otherwise')] };
}

/**
 * The server refuses what changes goods that were counted since, and asks what the count had found, or of what is typed late whether
 * it had seen that: any form can answer. True once the question stands in it.
 */
export function asksOfCount(fields: HTMLElement, refused: unknown, isTakenBack = false): boolean {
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
      ${safeHtml(choices.join(''))}
      ${safeHtml(isTakenBack ? html`<p class="muted">${inMarkup('What you enter in its place changes the stock once more.')}</p>` : '')}</fieldset>`,
  );
  // On a phone, the end of a long form is below the screen. What the form says above its button comes next, and takes room there.
  queueMicrotask(() => fields.querySelector('[data-count-question]')?.scrollIntoView({ block: 'start' }));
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
