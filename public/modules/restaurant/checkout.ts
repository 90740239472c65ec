import { ratePpm, type TaxRateRow, taxRulesOn } from '../../../packages/accounting-core/tax-review.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import { wordOptions } from '../../components/filters.ts';
import { majorText, minorMoney } from '../../components/operations/amounts.ts';
import { billFields } from '../../components/operations/bill-fields.ts';
import { operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { moneyString } from '../../services/exact-input.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { fieldsOf, isIdentityText } from '../../services/values/answer-reading.ts';
import { readTaxRates } from '../../services/values/tax-settings-contract.ts';
import type { OrderChange } from './order-view.ts';
import { seatOf } from './rows.ts';

/** Takes the payment of a served order, into the till that the person has open. */
export async function openCheckout({ page, order, leave, saved }: OrderChange): Promise<void> {
  const { id, title, table, version, currency, net_minor: net } = order;
  const dialog = page.dialog();
  const [till, rates] = await Promise.all([dialog.get('/cashier-sessions/current'), dialog.get('/tax/rates')]);
  const { id: session, session_no: number } = fieldsOf(till);
  if (!isIdentityText(session)) throw new Error('Open a cashier session in POS before checkout.');
  const day = fiscalToday();
  const tax = taxOn(BigInt(net), readTaxRates(rates), day);
  const bill = billFields({ currency, net: () => net, day, tax: majorText(tax, currency, day) });
  leave();
  reviewedOperationForm(dialog, {
    title: 'Review restaurant checkout',
    key: `restaurant-settle:${id}`,
    path: `/orders/${id}/settle`,
    terms: html`<p>${ownText(title)} · ${ownText(seatOf(table?.name))} · ${ownText(minorMoney(net, currency, day))}</p>
      <p>${inMarkup(['Current till {number} · {date}', { number: String(number ?? session), date: day }])}</p>`,
    fields: html`<div class="grid2">
        ${safeHtml(operationField('Payment method', html`<select name="payment_method">${wordOptions(METHODS)}</select>`))}
        ${safeHtml(operationField('Tendered amount', html`<input name="tendered" required inputmode="decimal" autocomplete="off" value="${majorText(BigInt(net) + tax, currency, day)}">`))}
      </div>
      ${safeHtml(bill.fields)}`,
    note: html`<p class="note">${inMarkup('Post one till sale and issue the stocked products at their actual cost. Cash may return change; bank must equal the total. No automatic ingredient issue, tip, service charge or split bill.')}</p>`,
    preview: bill.preview,
    body(typed) {
      const { invoice_date: sale_date, ...terms } = bill.termsOf(typed);
      return {
        expected_version: version,
        session_id: session,
        sale_date,
        ...terms,
        payment_method: String(typed.get('payment_method')),
        tendered: checked('tendered', () => moneyString(typed.get('tendered'), { currency })),
      };
    },
    describe: (body) => [
      title,
      bill.phraseOf({ ...body, invoice_date: body.sale_date }),
      [
        '{method} · tendered {amount} · till {number}',
        {
          method: say(body.payment_method === 'bank' ? 'Bank' : 'Cash'),
          amount: body.tendered,
          number: String(number ?? session),
        },
      ],
      'Post one sale with its receipt, stock issue and cost of goods.',
    ],
    saved,
  });
}

/** What the standard rate of the day adds to the prices of the menu. */
function taxOn(net: bigint, rates: readonly TaxRateRow[], day: string): bigint {
  const [rule] = taxRulesOn(rates, 'STD', day);
  return rule?.mode === 'exclusive' ? divRound(net * ratePpm(rule), 1_000_000n) : 0n;
}

const METHODS = [
  ['cash', 'Cash'],
  ['bank', 'Bank'],
] as const;
