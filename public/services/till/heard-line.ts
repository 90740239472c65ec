import { element } from '../../core/element.ts';
import { say } from '../../core/phrases.ts';

/** Says what has changed on the bill: the item, how many of it there are now, and what all comes to. */
export type HearLine = (item: string, quantity: string, total: string) => void;

/** Tells whoever scans without looking. What is heard stands before the lines of a till, unseen. */
export function hearLines(lines: Element): HearLine {
  const heard = element('p', { class: 'sr-only', role: 'status', 'data-no-i18n': '' });
  lines.before(heard);
  return (item, quantity, total) =>
    heard.replaceChildren(element('span', {}, `${item}, ${quantity}. ${say('Total')}: ${total}`));
}
