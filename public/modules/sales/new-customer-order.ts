/*
 * Describes the customer order to the shared order form: its fields, its texts and how what was
 * typed becomes the request body. Opening, line editing and sending are left to `openOrderForm`,
 * which calls `bodyOf` with a reader for the fields and the lines. Amounts and quantities go out
 * as exact decimal text, and the discount typed for one unit is turned into that of the whole
 * line.
 */
import type { Page } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { decimalString, quantityString } from '../../services/exact-input.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { taxFields } from '../../services/taxes/asks-for-tax.ts';
import { pageMoney } from '../../shared/money.ts';
import { MAIN_WAREHOUSE } from './dispatch-field.ts';
import { openOrderForm } from './order-form.ts';

const CURRENCIES = ['PKR', 'USD', 'EUR', 'GBP', 'AED'];

/** Takes down what a customer commits to buy. */
export const openNewCustomerPOModal = (page: Page, saved: () => unknown): Promise<void> =>
  openOrderForm(
    page,
    {
      kind: 'customer-order',
      title: 'Create Customer Purchase Order',
      path: '/customer-pos',
      prefix: 'cpo',
      dateField: 'po_date',
      head: (home, place) => html`
        <label class="f">${inMarkup('PO Date *')}<input type="date" name="po_date" required value="${fiscalToday()}"></label>
        <label class="f">${inMarkup('Delivery Date')}<input type="date" name="delivery_date"></label>
        <label class="f">${inMarkup('Currency')}<select name="currency">${currencies(home)}</select>
          <small role="status" data-obstacle></small></label>
        <label class="f">${inMarkup('PO / Order # (Auto if blank)')}<input name="po_no" maxlength="60" placeholder="e.g. CPO-0001"></label>
        ${safeHtml(place)}
        <label class="f">${inMarkup('Salesperson / Agent')}<input name="salesperson" maxlength="500"></label>`,
      foot: html`<div class="grid2">
          <label class="f">${inMarkup('Order discount (amount)')}<input name="discount" inputmode="decimal" value="0"></label>
          ${safeHtml(taxFields(html`<label class="f">${inMarkup('Order tax (amount)')}<input name="tax_amount" inputmode="decimal" value="0"></label>`))}
        </div>
        <label class="f">${inMarkup('PO Remarks / Special Instructions')}
          <textarea name="remarks" rows="2" maxlength="2000" placeholder="Delivery instructions or terms reference"></textarea></label>`,
      columns: [
        { label: 'Discount', field: 'discount' },
        { label: 'Tax %', field: 'tax_percent', isTax: true },
      ],
      texts: {
        send: 'Save Customer Purchase Order',
        offline: 'Reconnect before saving to the book.',
        retry: 'Retry same order',
        failed: 'Failed to create purchase order:',
        unconfirmed: 'Order confirmation is incomplete; keep the form and retry',
      },
      saved: 'Customer Purchase Order {number} saved!',
      keepsOne: 'At least one item line is required',
      unopened: 'Failed to initialize purchase order form: {reason}',
      bodyOf(typed, lines) {
        // Read first because the discount of each line is worked out in this currency and for this
        // day.
        const [currency, day] = [typed('currency'), typed('po_date')];
        // Blank optional fields go out as null, and a blank warehouse becomes the main one.
        // `po_no` stays empty text when blank, which the form offers as the way to get a number
        // automatically. `price_mode` is sent only when it is 'inclusive'.
        return {
          po_no: typed('po_no'),
          po_date: day,
          delivery_date: typed('delivery_date') || null,
          currency,
          warehouse: typed('warehouse') || MAIN_WAREHOUSE,
          salesperson: typed('salesperson') || null,
          discount: decimalString(typed('discount')),
          tax_amount: decimalString(typed('tax_amount')),
          remarks: typed('remarks') || null,
          items: lines.map(({ product_id, qty, unit_price, discount, tax_percent, price_mode }) => ({
            product_id,
            ordered_qty: quantityString(qty),
            unit_price: decimalString(unit_price),
            discount: lineDiscountTotal(qty, discount, currency, day),
            tax_percent: decimalString(tax_percent),
            ...(price_mode === 'inclusive' && { price_mode }),
            remarks: null,
          })),
        };
      },
    },
    saved,
  );

/** What comes off a whole line where the form asks for the discount of one unit. */
export function lineDiscountTotal(quantity: string, discount: string, currency: string, day: string): string {
  // Multiplies in minor units, so no fraction is lost on the way. In a currency with two decimals,
  // '2.50' off each of '4' units is 250 minor units, times 4 is 1000, which is 10.00 for the line.
  const money = pageMoney();
  const unit = money.toMinorExact(decimalString(discount), currency, day);
  return money.format(money.timesQtyExact(unit, quantityString(quantity)), currency, day);
}

/**
 * The home currency stands first, and so is the one selected at the start. The set drops its
 * second appearance: with 'USD' at home the list is USD, PKR, EUR, GBP, AED.
 */
const currencies = (home: string) =>
  safeHtml(
    [...new Set([home, ...CURRENCIES])]
      .map((code) => html`<option value="${code}" data-no-i18n>${code}</option>`)
      .join(''),
  );
