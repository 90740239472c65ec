import { say } from '../../core/phrases.ts';

const COUNTER = '#p-pos :is([data-pcat], [data-add], [data-pay], [data-bank], [data-tender])';
const NATIVE = 'button, input, a';
const TABLES = '#zarlenRoot :is(.scroll, .table-wrap):not([tabindex], [role]):has(table)';

/** Of an empty choice or date, browsers themselves say that the entry is invalid, before anybody has been there. */
const UNTOUCHED = '[required]:not([aria-invalid])';

/**
 * Gives the keyboard what it needs: on the counter, what is pressed but is no button; everywhere, tables that scroll. Fields are
 * called invalid only once something was refused.
 */
export function equip(within: ParentNode): void {
  for (const field of matching(within, UNTOUCHED)) field.setAttribute('aria-invalid', 'false');
  for (const control of matching(within, COUNTER)) if (!control.matches(NATIVE)) equipCounterControl(control);
  for (const table of matching(within, TABLES)) {
    table.tabIndex = 0;
    table.setAttribute('role', 'region');
    table.setAttribute('aria-label', 'Scrollable table');
    table.dataset.i18nAriaLabel = 'Scrollable table';
    const heading = headingOf(table);
    if (!heading) continue;
    headings += 1;
    heading.id ||= `table-heading-${headings}`;
    table.setAttribute('aria-labelledby', heading.id);
  }
}

let headings = 0;

/** Several tables of a page are told apart by the headings that they follow. */
const headingOf = (table: Element): Element | undefined =>
  [...(table.closest('.page')?.querySelectorAll('h1, h2, h3') ?? [])].findLast(
    (heading) => heading.compareDocumentPosition(table) & Node.DOCUMENT_POSITION_FOLLOWING,
  );

function equipCounterControl(control: HTMLElement): void {
  const isProduct = control.hasAttribute('data-add');
  const isOut = isProduct && control.classList.contains('out');
  control.setAttribute('role', 'button');
  control.tabIndex = isOut ? -1 : 0;
  if (isOut) control.setAttribute('aria-disabled', 'true');
  else control.removeAttribute('aria-disabled');
  if (control.matches('[data-pcat], [data-pay], [data-bank]')) {
    control.setAttribute('aria-pressed', String(control.classList.contains('on')));
  }
  if (isProduct) {
    const item = control.querySelector('.pn')?.textContent ?? 'item';
    control.setAttribute('aria-label', say(['Add {item} to bill', { item }]));
  }
}

/** Enter and Space press what only looks like a button. */
export function pressByKey(event: KeyboardEvent): void {
  if ((event.key !== 'Enter' && event.key !== ' ') || event.defaultPrevented || event.isComposing) return;
  const control = event.target instanceof Element && event.target.closest<HTMLElement>(COUNTER);
  if (!control || control.matches(NATIVE)) return;
  event.preventDefault();
  if (control.getAttribute('aria-disabled') !== 'true') control.click();
}

/** The control or the scrolling table in which something has changed. */
export const holderOf = (element: Element): Element | null =>
  element.closest(`${COUNTER}, #zarlenRoot :is(.scroll, .table-wrap)`);

function matching(within: ParentNode, selector: string): HTMLElement[] {
  const inside = [...within.querySelectorAll<HTMLElement>(selector)];
  return within instanceof HTMLElement && within.matches(selector) ? [within, ...inside] : inside;
}
