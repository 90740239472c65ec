import { isRecord } from '../../../packages/shared/record.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt } from '../../core.ts';
import { fieldsOf, isList } from '../answers/answer-reading.ts';
import type { ReviewedRequest } from './held-submission.ts';

export const COUNT_QUESTION = 'What had the stock count found?';

/** By what a request says under `keeps_count`. */
export const countAnswer = (keeps: unknown): string => (keeps ? 'This mistake' : 'Something else, such as a breakage');

/** Asked of what is typed only now. */
const WHEN: Readonly<Record<string, string>> = {
  came: 'When did these goods come?',
  happened: 'When did this happen?',
};
const whenAnswer = (keeps: unknown): string => (keeps ? 'Before the stock was counted' : 'After the stock was counted');

const FIELD = 'keeps_count';
const MOST_NAMED = 5;

/**
 * The server refuses what changes goods that were counted since, and asks what the count had found, or of what is typed late whether
 * it had seen that: any form can answer. True once the question stands in it.
 */
export function asksOfCount(fields: HTMLElement, refused: unknown, isTakenBack = false): boolean {
  if (!isRecord(refused) || refused.code !== 'COUNTED_SINCE') return false;
  fields.querySelector('[data-count-question]')?.remove();
  const { counted, asks } = fieldsOf(refused.body);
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
  const answer = (value: '1' | '', after: 'kept' | 'otherwise') =>
    html`<label class="check"><input type="radio" name="${FIELD}" value="${value}" required>
      <span>${inMarkup((when ? whenAnswer : countAnswer)(value))}<br><small>${inMarkup('Stock afterwards:')} ${stock(after)}</small></span></label>`;
  fields.insertAdjacentHTML(
    'beforeend',
    html`<fieldset class="dialog" data-count-question><legend>${inMarkup(when ?? COUNT_QUESTION)}</legend>
      ${safeHtml(answer('1', 'kept') + answer('', 'otherwise'))}
      ${safeHtml(isTakenBack ? html`<p class="muted">${inMarkup('What you enter in its place changes the stock once more.')}</p>` : '')}</fieldset>`,
  );
  // On a phone, the end of a long form is below the screen. What the form says above its button comes next, and takes room there.
  queueMicrotask(() => fields.querySelector('[data-count-question]')?.scrollIntoView({ block: 'start' }));
  return true;
}

/** What somebody has answered in a form of the shell. */
export const countAnswerIn = (fields: Element): boolean | undefined => {
  const answer = fields.querySelector<HTMLInputElement>(`[name="${FIELD}"]:checked`);
  return answer ? answer.value !== '' : undefined;
};

/** What the request says of it, once somebody was asked. */
export const withCountAnswer = (body: ReviewedRequest['body'], fields: FormData): ReviewedRequest['body'] =>
  fields.has(FIELD) ? { ...body, [FIELD]: fields.get(FIELD) !== '' } : body;
