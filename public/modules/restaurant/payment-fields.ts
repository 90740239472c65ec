import { ratePpm, type TaxRateRow, taxRulesOn } from '../../../packages/accounting-core/tax-review.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import { wordOptions } from '../../components/filters.ts';
import { majorText } from '../../components/operations/amounts.ts';
import { billFields } from '../../components/operations/bill-fields.ts';
import { operationField } from '../../components/operations/operation-form.ts';
import type { Place } from '../../components/page.ts';
import { checked } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { moneyString } from '../../services/exact-input.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { readTaxRates } from '../../services/values/tax-settings-contract.ts';
import { codeOf } from '../../shared/reason-of.ts';

/** The fields in which somebody takes the payment of an order. They begin with the tax of the day, and the whole of it paid. */
export async function paymentFields(
  place: Pick<Place, 'get'>,
  { currency, net_minor: net }: { readonly currency: string; readonly net_minor: string },
) {
  const day = fiscalToday();
  const tax = taxOn(BigInt(net), readTaxRates(await place.get('/tax/rates').catch(noRates)), day);
  const bill = billFields({ currency, net: () => net, day, tax: majorText(tax, currency, day) });
  return {
    day,
    bill,
    fields: html`<div class="grid2">
        ${safeHtml(operationField('Payment method', html`<select name="payment_method">${wordOptions(METHODS)}</select>`))}
        ${safeHtml(operationField('Tendered amount', html`<input name="tendered" required inputmode="decimal" autocomplete="off" value="${majorText(BigInt(net) + tax, currency, day)}">`))}
      </div>
      ${safeHtml(bill.fields)}`,
    paymentOf(typed: FormData) {
      const { invoice_date: sale_date, ...terms } = bill.termsOf(typed);
      return {
        sale_date,
        ...terms,
        payment_method: typed.get('payment_method') === 'bank' ? 'bank' : 'cash',
        tendered: checked('tendered', () => moneyString(typed.get('tendered'), { currency })),
      } as const;
    },
  };
}

/** On a device that has no copy of the rates, the person knows the tax. */
function noRates(error: unknown): [] {
  if (codeOf(error) === 'OFFLINE_COPY_MISSING') return [];
  throw error;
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
