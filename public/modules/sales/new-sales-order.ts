/*
 * Describes the form for a sales order and hands it to openOrderForm, which loads the choices,
 * edits the lines and sends the request. Particular to this kind are its dates, one discount and
 * one tax amount for the whole order, and the way typed texts become the body of the request. The
 * saved callback is passed on as it is.
 */
import type { Page } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { decimalString, quantityString } from '../../services/exact-input.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { openOrderForm } from './order-form.ts';

/** Writes down what a customer has ordered by word of mouth. */
export const openNewSalesOrderModal = (page: Page, saved: () => unknown): Promise<void> =>
  openOrderForm(
    page,
    {
      kind: 'sales-order',
      title: 'Create Pending Sales Order',
      path: '/sales-orders',
      prefix: 'so',
      dateField: 'order_date',
      // The home currency and the place are ignored here. With no field named currency in the
      // form, the totals go by the home currency. The name order_date has to match dateField, by
      // which the form looks up the day.
      head: () => html`
        <label class="f">${inMarkup('Order Date *')}<input type="date" name="order_date" required value="${fiscalToday()}"></label>
        <label class="f">${inMarkup('Expected Delivery Date')}<input type="date" name="expected_date"></label>`,
      foot: html`<div class="grid2">
          <label class="f">${inMarkup('Discount Amount')}<input name="discount" inputmode="decimal" value="0"></label>
          <label class="f">${inMarkup('Tax Amount')}<input name="tax_amount" inputmode="decimal" value="0"></label>
        </div>
        <label class="f">${inMarkup('Order Notes / Terms')}
          <textarea name="notes" rows="2" maxlength="2000" placeholder="Delivery instructions or quotation reference"></textarea></label>`,
      texts: {
        send: 'Save Sales Order',
        offline: 'Reconnect before saving to the book.',
        retry: 'Retry same order',
        failed: 'Failed to create sales order:',
        unconfirmed: 'Order confirmation is incomplete; keep the form and retry',
      },
      saved: 'Sales Order {number} created successfully!',
      keepsOne: 'At least one line item is required',
      unopened: 'Failed to initialize order form: {reason}',
      // An expected date left empty goes out as null, not as an empty text. Line discounts and tax
      // percents are left out: this form has no columns for them.
      bodyOf: (typed, lines) => ({
        order_date: typed('order_date'),
        expected_date: typed('expected_date') || null,
        discount: decimalString(typed('discount')),
        tax_amount: decimalString(typed('tax_amount')),
        notes: typed('notes'),
        status: 'Pending',
        items: lines.map(({ product_id, qty, unit_price }) => ({
          product_id,
          qty: quantityString(qty),
          unit_price: decimalString(unit_price),
        })),
      }),
    },
    saved,
  );
