/*
 * Builds the markup of the form for a purchase or an order to a supplier, filled in from what it
 * is started with. `fieldsFor` returns a string and touches no page; the lines, the total and the
 * note on tax are left as empty places marked by `data-` attributes. A direct purchase also gets
 * the due date, the supplier's invoice number and a discount, and a payment if the instruction
 * brings one. `priceOf` stands apart and words one product or service for a list of choices.
 */
import { actionButton } from '../../components/actions.ts';
import { type Choice, recordChoice } from '../../components/choices.ts';
import { wordOptions } from '../../components/filters.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { accountChoice } from '../../services/ledger/account-name.ts';
import { locationFieldRows } from '../../services/location-field.ts';
import { tradesIn } from '../../services/session/enabled-modules.ts';
import type { MoneySource } from '../sales/new-sale/receipts.ts';
import { isQuoted, usualPrice } from './purchase-line.ts';
import type { Lists, PurchaseStart } from './purchase-lists.ts';

const PRICE_MODES = [
  ['exclusive', 'No · add tax'],
  ['inclusive', 'Yes · tax included'],
] as const;

export function fieldsFor(start: PurchaseStart, lists: Lists): string {
  const { isDirect, supplierId, instruction } = start;
  const { suppliers, products, services, locations, taxes } = lists;
  // The party of an instruction outranks the supplier that the form was opened with; with neither,
  // the id is an empty text.
  const supplier = String(instruction?.party_id ?? supplierId ?? '');
  const day = String(instruction?.date ?? fiscalToday());
  const percent = instruction?.tax_percent ?? '';
  // Without a given percentage the first code is preselected; with one, even 0, it is the code
  // usual on that day. If no option matches, the browser stands on the empty one and `required`
  // holds the form back.
  const first = percent === '' ? taxes.first : taxes.usualOn(day);
  const codes = taxes.codes.map(({ code, name }) => {
    const chosen = safeHtml(code === first ? 'selected' : '');
    return html`<option value="${code}" data-no-i18n ${chosen}>${code} · ${name}</option>`;
  });
  // `locations` comes without a known type, so it is tested before use. `readLists` leaves it
  // empty when no goods are received at once, and then there is no field.
  const place =
    Array.isArray(locations) && locations.length > 0
      ? locationFieldRows('poLocation', 'Receive into', locations, { name: 'warehouse_id' })
      : '';
  // A text input with a decimal keypad, not a number input, so the figure can be read exactly as
  // typed.
  const text = (name: string, label: string, value: unknown = '') =>
    html`<label class="f">${inMarkup(label)}<input name="${name}" inputmode="decimal" autocomplete="off" required value="${value}" data-no-voice></label>`;
  const billed = html`<label class="f">${inMarkup('Due Date (optional)')}<input type="date" name="due_date"></label>
    <label class="f">${inMarkup('Supplier invoice number (optional)')}<input name="supplier_bill_no" maxlength="200" dir="auto"></label>`;
  const hidden = (name: string, value: string) => html`<input type="hidden" name="${name}" value="${value}">`;
  const taxed = html`<div class="grid2">
      <label class="f">${inMarkup('Tax code')}<select name="tax_code" required>
        <option value="" data-i18n="Choose supplier tax treatment…">${say('Choose supplier tax treatment…')}</option>${safeHtml(codes.join(''))}</select></label>
      <div class="fields">
        <label class="f">${inMarkup('Price includes tax')}<select name="price_mode">${wordOptions(PRICE_MODES)}</select></label>
        ${safeHtml(text('tax_rate', 'Tax rate (%)', percent))}
      </div>
    </div>`;
  // The same three names are sent when the tax fields are not on show, at rate 0, so the form can
  // be read one way in both cases.
  const untaxed = hidden('tax_code', taxes.first) + hidden('price_mode', 'exclusive') + hidden('tax_rate', '0');
  const picker = (name: string, label: string, none: string, choices: readonly Choice[], add: string) =>
    html`<div class="field-row field-row--wraps">${safeHtml(recordChoice(name, label, choices, { none }) + add)}</div>`;
  const [newSupplier, newItem, newService] = [
    actionButton('new-supplier', 'Add Supplier', { icon: 'plus', posts: '/suppliers' }),
    actionButton('new-item', 'New Item', { icon: 'plus', posts: '/products' }),
    actionButton('new-service', 'New Service', { icon: 'plus', posts: '/services' }),
  ];
  const supplierChoice = recordChoice('supplier_id', 'Supplier', suppliers, {
    none: 'Select supplier...',
    isRequired: true,
    saved: { id: supplier },
  });
  // The percentage alone can bring up the tax fields: `5` shows them even if `isAsked` is false,
  // while an empty text and `0` both count as 0 and leave it to `isAsked`.
  return html`<div class="field-row field-row--wraps">${safeHtml(supplierChoice + newSupplier)}</div>
    <div class="fields">
      <label class="f">${inMarkup(isDirect ? 'Purchase Date' : 'Order Date')}<input type="date" name="day" required value="${day}" ${isDirect ? 'data-tax-day' : ''}></label>
      ${safeHtml(isDirect ? place + billed : '')}
    </div>
    ${safeHtml(taxes.isAsked || Number(percent) > 0 ? taxed : untaxed)}
    <p class="muted" data-treatment aria-live="polite"></p>
    ${safeHtml(tradesIn('inventory') ? picker('add_product', 'Add product', 'Select product to add...', products, newItem) : '')}
    ${safeHtml(tradesIn('services') ? picker('add_service', 'Add service', 'Select service to add...', services, newService) : '')}
    <div data-lines></div>
    <p class="muted" data-no-lines>${inMarkup(noLines())}</p>
    ${safeHtml(isDirect ? html`<div class="fields">${safeHtml(text('discount', 'Purchase discount', instruction?.discount ?? '0'))}</div>` : '')}
    <p class="totals__row totals__row--total" role="status">${inMarkup(isDirect ? 'Total to pay' : 'Total')} <b class="num" data-total></b></p>
    ${safeHtml(isDirect && instruction?.initial_payment ? paymentFields(fieldsOf(instruction.initial_payment), lists.sources) : '')}
    <label class="f">${inMarkup('Order Notes / Supplier Instructions')}<textarea name="notes" rows="2" maxlength="2000" dir="auto" placeholder="Optional notes...">${instruction?.memo ?? ''}</textarea></label>`;
}

function noLines(): string {
  // Without services the hint names a product, whatever is said of `inventory`; with services
  // alone it names a service, and with both it names either.
  if (!tradesIn('services')) return 'No items added yet. Select a product above.';
  return tradesIn('inventory')
    ? 'No items added yet. Select a product or service above.'
    : 'No items added yet. Select a service above.';
}

/**
 * Used for a direct purchase whose instruction brings a first payment; `readLists` asks for the
 * sources on account of that same payment.
 */
function paymentFields({ amount, settlement_mode, cash_account_id }: Fields, sources: readonly MoneySource[]): string {
  const options = sources.map((source) => {
    // Ids are compared strictly. If no source matches, the browser stands on the first, as this
    // list has no empty option.
    const chosen = safeHtml(source.id === cash_account_id ? 'selected' : '');
    return html`<option value="${source.id}" data-no-i18n ${chosen}>${accountChoice(source, sources)}</option>`;
  });
  const modes = [
    ['partial', 'A part; the rest stays owed'],
    ['full', 'All of it'],
  ] as const;
  return html`<div class="fields">
      <label class="f">${inMarkup('Amount paid now')}<input name="payment_amount" inputmode="decimal" autocomplete="off" required value="${amount}" data-no-voice></label>
      <label class="f">${inMarkup('Settlement')}<select name="payment_mode">${wordOptions(modes, String(settlement_mode))}</select></label>
      <label class="f">${inMarkup('Paid from')}<select name="payment_source" required>${safeHtml(options.join(''))}</select></label>
    </div>
    <p class="muted">${inMarkup(
      'Purchase and payment are saved together. If a manager has to approve the payment, the money stays with you until then. Zarlen sends no money itself.',
    )}</p>`;
}

/** A product or service as the form offers it. */
export const priceOf = (currency: string) => (record: Choice) => {
  // The key alone marks goods, even if its value is null; a record without it is worded as a
  // service, with a price or the note that a quote is needed.
  if (!('purchase_price_exact' in record)) {
    return `${record.name} · ${isQuoted(record) ? say('Quote required') : fmt.money(String(record.price_exact), currency)}`;
  }
  // `usualPrice` takes the last price first: a last price of 12.50 beside a listed 11.00 shows
  // 12.50. An empty `sku` is replaced by words.
  const { name, sku } = record;
  return `${name} (${sku || say('No item code')}) · ${fmt.money(String(usualPrice(record)), currency)}`;
};
