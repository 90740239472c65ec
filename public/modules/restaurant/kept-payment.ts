/*
 * Lets somebody take the payment of a kept order and stores it on the device with the order. The
 * fields and their preview come from paymentFields, which also turns what is typed into a payment.
 * That payment is checked here against the net amount plus tax before payOfflineOrder receives it.
 * A draft keeps unfinished input.
 */
import { minorMoney } from '../../components/operations/amounts.ts';
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { savedHere } from '../../services/offline/kept-by-page.ts';
import {
  listOfflineOrders,
  type OfflineRestaurantOrder,
  type OrderPayment,
  payOfflineOrder,
} from '../../services/offline/restaurant-offline-orders.ts';
import { keepForm, tellUnfinished } from '../../services/reviews/kept-form.ts';
import { pageMoney } from '../../shared/money.ts';
import { paymentFields } from './payment-fields.ts';

/** Notes the payment of an order that is kept on this device. The till posts it once it is uploaded. */
export async function openKeptPayment(page: Page, order: OfflineRestaurantOrder, changed: () => unknown) {
  const { title, currency, net_minor: net, lines } = order;
  // Amounts are compared as whole minor units in BigInt, so no rounding can make a payment look
  // short or exact.
  const minor = (amount: string) => pageMoney().toMinorExact(amount, currency);
  const dialog = page.dialog();
  const { preview, fields, paymentOf } = await paymentFields(dialog, order, lines);
  const draft = await keepForm('trade:kept-payment', { of: order.local_id, isSent: false, lines: () => [] });
  const others = (await listOfflineOrders()).filter((one) => isSameParty(one, order)).map((one) => one.title);
  // The page may have been left during the awaits above, and then no dialog should open.
  dialog.assertActive();

  const form = openRecordDialog(dialog, {
    isNew: true,
    title: 'Take payment',
    fields: html`<p>${ownText(title)} · ${ownText(minorMoney(net, currency))}</p>
      ${safeHtml(others.length > 0 ? html`<p class="note">${inMarkup(['Also to be paid at this table: {names}', { names: others.join(', ') }])}</p>` : '')}
      ${safeHtml(fields)}
      <p class="note">${inMarkup('Kept on this device. The server posts the sale, receipt and stock issue when this is uploaded, on that day and to the open cashier session.')}</p>`,
    submit: 'Save payment on this device',
    draft,
    bodyOf(typed): OrderPayment {
      const { payment_method, tendered, tax_code, tax_amount } = paymentOf(typed);
      // Above zero is still owed, below zero is change. With net 1000, tax 150 and 1200 tendered,
      // all in minor units, it is -50: fine for cash, refused for a bank payment, which has to
      // come to exactly 0.
      const missing = BigInt(net) + minor(tax_amount) - minor(tendered);
      if (payment_method !== 'cash' && missing !== 0n) {
        throw new WrongField('tendered', 'A bank payment must equal the total.');
      }
      if (missing > 0n) throw new WrongField('tendered', 'The tendered amount is less than the total.');
      // An empty tax code becomes STD.
      return { payment_method, tendered, tax_code: tax_code || 'STD', tax_amount };
    },
    save: (payment) => payOfflineOrder(order, payment),
    saved: savedHere('Payment saved on this device.'),
    changed,
  });
  form.addEventListener('input', () => preview(form));
  // Called once by hand, because no input event has happened yet for the values that the form
  // opens with.
  preview(form);
  if (draft.before) tellUnfinished(form, 'Take payment');
}

/** Their other rounds are listed behind the form, and easily forgotten. */
const isSameParty = (one: OfflineRestaurantOrder, paid: OfflineRestaurantOrder): boolean =>
  paid.table_id !== null &&
  one.table_id === paid.table_id &&
  one.local_id !== paid.local_id &&
  one.state !== 'done' &&
  !one.settle &&
  one.status !== 'cancelled';
