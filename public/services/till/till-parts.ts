import { element } from '../../core/element.ts';
import { html, type TrustedMarkup } from '../../core/markup.ts';
import { inMarkup, type Phrase, say, tell } from '../../core/phrases.ts';
import { groupThousands } from '../../shared/group-thousands.ts';

/** What the owner's till and the staff's say and show alike. */

const saleKind = (mode: string, name: string, line: string, isOn: boolean) =>
  `<button type="button"${isOn ? ' class="on"' : ''} aria-pressed="${isOn}" data-cmode="${mode}"><span class="lines"><b>${name}</b><small>${line}</small></span></button>`;

export const saleKinds = `<div class="seg2">
    ${saleKind('walkin', 'Walk-in', 'Cash counter sale', true)}
    ${saleKind('credit', 'Credit customer', 'On account', false)}
  </div>`;

/** Marks the kind of sale that the till is at. */
export function showSaleKind(tiles: Iterable<HTMLElement>, mode: 'walkin' | 'credit'): void {
  for (const tile of tiles) {
    const isOn = tile.dataset.cmode === mode;
    tile.classList.toggle('on', isOn);
    tile.setAttribute('aria-pressed', String(isOn));
  }
}

/** Who buys on credit is asked below the tiles, where the button of the sale would cover the question and what they owe already. */
export const showBuyer = (question: Element | null) => question?.scrollIntoView({ block: 'nearest' });

/** What the button of the sale says. On a phone nothing else in sight tells who buys. */
export function tellSale(complete: Element | null, label: Phrase, buyer = ''): void {
  if (!complete || complete.textContent === say(label) + buyer) return;
  tell(complete, label);
  if (buyer) complete.append(element('small', { class: 'buyer', dir: 'auto', 'data-no-i18n': '' }, buyer));
}

/** A way to pay. `mark` is the attribute by which its till finds it. */
export const payTile = (name: string, isOn: boolean, mark: TrustedMarkup): string =>
  html`<button type="button" class="pay${isOn ? ' on' : ''}" aria-pressed="${isOn}" ${mark}>${inMarkup(name)}</button>`;

/** An amount that customers hand over. */
export const cashChip = (amount: string): string =>
  html`<button type="button" class="chip chip--btn num" data-tender="${amount}">${groupThousands(amount)}</button>`;

export const HOW_MUCH = 'How much did the customer give?';

export const linesOf = (count: number): Phrase[] => {
  if (count === 0) return [];
  return [count === 1 ? '· 1 line' : ['· {count} lines', { count }]];
};

export const taxOnGoods = (tax: string, rate: string): Phrase => [
  '{tax} ({rate}% on taxable items)',
  { tax: say(tax), rate },
];

/** Sells what nobody has entered yet: its name and its price are enough. */
export const newItemParts = (fields: string): string => `
      <p><b>Not on the list yet?</b> <span>Type its name and price, and sell it right away.</span></p>
      ${fields}
      <button class="btn btn--primary">Add to bill</button>`;
