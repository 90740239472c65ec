import { wordOptions } from '../../components/filters.ts';
import { majorText, minorMoney } from '../../components/operations/amounts.ts';
import { operationField } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, tell } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { moneyString } from '../../services/exact-input.ts';
import { type OfflineRestaurantOrder, payOfflineOrder } from '../../services/restaurant-offline-orders.ts';
import { pageMoney } from '../../shared/money.ts';

/** Notes the payment of an order that is kept on this device. The till posts it once it is uploaded. */
export function openKeptPayment(page: Page, order: OfflineRestaurantOrder, changed: () => unknown): void {
  const { title, currency, net_minor: net } = order;
  const minor = (amount: string) => pageMoney().toMinorExact(amount, currency);
  const dialog = page.dialog();
  const form = openRecordDialog(dialog, {
    isNew: true,
    title: 'Take payment',
    fields: html`<p>${ownText(title)} · ${ownText(minorMoney(net, currency))}</p>
      <div class="grid2">
        ${safeHtml(operationField('Payment method', html`<select name="payment_method">${wordOptions(METHODS)}</select>`))}
        ${safeHtml(operationField('Tendered amount', html`<input name="tendered" required inputmode="decimal" autocomplete="off" value="${majorText(net, currency)}">`))}
        ${safeHtml(operationField('Tax code', '<input name="tax_code" required maxlength="32" value="STD" autocomplete="off">'))}
        ${safeHtml(operationField('Tax amount', '<input name="tax_amount" required inputmode="decimal" value="0" autocomplete="off">'))}
      </div>
      <p class="num" data-total></p>
      <p class="note">${inMarkup('Kept on this device. The server posts the sale, receipt and stock issue when this is uploaded, on that day and to the open cashier session.')}</p>`,
    submit: 'Save payment on this device',
    bodyOf(typed) {
      const amountIn = (name: string) => checked(name, () => moneyString(typed.get(name), { currency }));
      const [tax_amount, tendered] = [amountIn('tax_amount'), amountIn('tendered')];
      const method = typed.get('payment_method') === 'bank' ? 'bank' : 'cash';
      const missing = BigInt(net) + minor(tax_amount) - minor(tendered);
      if (method === 'bank' && missing !== 0n) {
        throw new WrongField('tendered', 'A bank payment must equal the total.');
      }
      if (missing > 0n) throw new WrongField('tendered', 'The tendered amount is less than the total.');
      const tax_code = String(typed.get('tax_code')).trim() || 'STD';
      return { payment_method: method, tendered, tax_code, tax_amount } as const;
    },
    save: (payment) => payOfflineOrder(order, payment),
    saved: 'Payment saved on this device.',
    changed,
  });

  const showTotal = () => {
    const tax = part<HTMLInputElement>(form, '[name="tax_amount"]').value;
    let total = BigInt(net);
    try {
      total += minor(moneyString(tax, { currency }));
    } catch {
      // What is wrong with the tax is said when the payment is saved.
    }
    tell(part(form, '[data-total]'), ['Total {amount}', { amount: minorMoney(total, currency) }]);
  };
  form.addEventListener('input', showTotal);
  showTotal();
}

const METHODS = [
  ['cash', 'Cash'],
  ['bank', 'Bank'],
] as const;
