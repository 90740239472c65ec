import { element } from '../../core/element.ts';
import { say } from '../../core/phrases.ts';

/** Tells whoever scans without looking. */
export interface HeardLine {
  /** Says what has changed on the bill: the item, how many of it there are now, and what all comes to. */
  tell(item: string, quantity: string, total: string): void;
  forget(): void;
}

/** What is heard stands before the lines of a till, unseen. */
export function hearLines(lines: Element): HeardLine {
  const heard = element('p', { class: 'sr-only', role: 'status', 'data-no-i18n': '' });
  lines.before(heard);
  return {
    tell: (item, quantity, total) =>
      heard.replaceChildren(element('span', {}, `${item}, ${quantity}. ${say('Total')}: ${total}`)),
    forget: () => heard.replaceChildren(),
  };
}
