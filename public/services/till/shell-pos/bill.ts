/*
 * Draws the bill at the counter: one function writes the lines with their quantity fields, the
 * other the totals with the discount field. Both read the cart state and the same calculation from
 * the values they are given, and neither calls the other. When no quote can be had, the rows still
 * stand and show a placeholder for the missing figures. A field that has the focus keeps its text,
 * so a redraw can come in the middle of typing.
 */
import { icons } from '../../../core/icons.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, say, tell } from '../../../core/phrases.ts';
import { write, writeList, writeText, writeValue } from '../../../core/write-list.ts';
import type { CounterLine } from '../../../shared/counter-state.ts';
import { groupThousands } from '../../../shared/group-thousands.ts';
import type { QuoteLine } from '../../values/shell-calc.ts';
import { linesOf, taxOnGoods } from '../till-parts.ts';
import { attempt, type CounterValues, NO_FIGURE, taxNotes } from './values.ts';

export function posCart(values: CounterValues): void {
  const { $, COUNTER_STATE, calc } = values;
  const { cart } = COUNTER_STATE;
  tell($('#posLines'), ...linesOf(cart.length));
  writeText($('#posBillN'), cart.length > 0 ? String(cart.length) : '');
  const host = $('#posCart');
  if (cart.length === 0) {
    const hint = inMarkup('Tap a product above to add it to the bill.');
    write(host, html`<p class="mt">${inMarkup('No items yet.')}<br>${hint}</p>`);
    return;
  }
  // Quote lines are matched to cart lines by position, so the calculation has to keep the cart's
  // order. Without a quote the list is empty, and each row shows the placeholder as its total.
  const lines = attempt(calc)?.lines ?? [];
  const noteOf = taxNotes(values);
  writeList(
    host,
    cart.map((line, at) => billLine(values, line, noteOf, lines[at])),
  );
  // The markup of a row carries no value for its field, so the quantity is put in here. The third
  // field gets the quantity of the third cart line, which holds only while each row has exactly
  // one such input.
  host?.querySelectorAll<HTMLInputElement>('[data-quantity]').forEach((field, at) => {
    // Nobody's typing is written over.
    if (field !== document.activeElement) writeValue(field, cart[at]?.q ?? '');
  });
}

/**
 * An item that can't be found keeps its row: its code stands in for the name and no tax note is
 * shown.
 */
function billLine(
  { item, posPrice }: CounterValues,
  { c, q }: CounterLine,
  noteOf: ReturnType<typeof taxNotes>,
  priced?: QuoteLine,
): string {
  const sold = item(c);
  const name = sold?.n ?? c;
  const price = attempt(() => posPrice(sold?.p)) ?? NO_FIGURE;
  const tax = sold ? noteOf(sold) : null;
  return html`<div class="cart-row" data-parts>
    <span class="cart-row__name"><b><bdi data-no-i18n>${name}</bdi></b><small><bdi class="num" dir="ltr">${price} × ${q}</bdi>${safeHtml(tax ? html` · ${inMarkup(tax)}` : '')}</small></span>
    <b class="num cart-row__total">${priced ? groupThousands(priced.subtotal) : NO_FIGURE}</b>
    <span class="stepper">
      <button type="button" data-dec="${c}" aria-label="${say(['Decrease quantity of {item}', { item: name }])}">${safeHtml(icons.minus)}</button>
      <input data-quantity="${c}" inputmode="decimal" autocomplete="off" data-no-voice aria-label="${say(['Quantity of {item}', { item: name }])}">
      <button type="button" data-inc="${c}" aria-label="${say(['Increase quantity of {item}', { item: name }])}">${safeHtml(icons.plus)}</button>
    </span>
  </div>`;
}

/** The rows stay and only their figures change, so that the discount can be typed without being disturbed. */
export function posTotals({ $, COUNTER_STATE, calc, posMoney, rateFor, ...tax }: CounterValues): void {
  const host = $('#posTotals');
  if (!host) return;
  // The discount field serves as the sign that the rows exist. They are built once, before any
  // figure is looked up by its id.
  if (!$('#posDisc')) host.innerHTML = rows();
  const quote = attempt(calc);
  const figure = (id: string, minor: bigint | undefined, sign = '') =>
    writeText($(`#${id}`), minor === undefined ? NO_FIGURE : sign + posMoney(minor));
  figure('posSub0', quote?.subtotalMinor);
  figure('posTaxable', quote?.taxableMinor);
  figure('posTax', quote?.taxMinor);
  figure('posRound', quote?.roundingMinor, '+');
  figure('posTotal', quote?.totalMinor);
  const rate = String(rateFor({ t: 1 }));
  const isTaxed = tax.asksForTax();
  // The figure's parent is its whole row, so label and figure vanish together; both ids must stay
  // direct children of their row.
  for (const id of ['posTaxable', 'posTax']) $(`#${id}`)?.parentElement?.toggleAttribute('hidden', !isTaxed);
  write($('#posTaxName'), inMarkup(taxOnGoods(tax.salesTax(), rate)).markup);

  const discount = $<HTMLInputElement>('#posDisc');
  if (!discount || discount === document.activeElement) return;
  // What is wrong stays to be corrected: in its place would stand the start of it, which was right when it was typed.
  if (discount.getAttribute('aria-invalid') === 'true' && COUNTER_STATE.cart.length > 0) return;
  // A discount of 0 becomes an empty field, where the placeholder shows. Invalid text gets this
  // far only when the cart is empty, and is then replaced by the stored discount.
  writeValue(discount, String(COUNTER_STATE.disc || ''));
  discount.removeAttribute('aria-invalid');
}

const row = (label: unknown, id: string) =>
  html`<div class="totals__row"><span>${label}</span><span class="num" id="${id}"></span></div>`;

const rows = () =>
  [
    row(inMarkup('Subtotal'), 'posSub0'),
    html`<div class="totals__row"><label for="posDisc">${inMarkup('Bill discount')}</label>
    <input type="text" id="posDisc" class="num" inputmode="decimal" autocomplete="off" placeholder="0" aria-describedby="posPayWarn"></div>`,
    row(inMarkup('Taxable value'), 'posTaxable'),
    html`<div class="totals__row"><span id="posTaxName"></span><span class="num" id="posTax"></span></div>`,
    row(inMarkup('Round off'), 'posRound'),
    html`<div class="totals__row totals__row--total"><span>${inMarkup('Total')}</span><b class="num" id="posTotal"></b></div>`,
  ].join('');
