/*
 * Builds the payment part of a checkout and keeps its amounts in step. `paymentFields` reads the
 * day's tax once, works out the taxed share of the dishes, and returns markup together with
 * functions that share those figures. The form's owner calls `preview` to update the tax, the
 * total and the change, and `paymentOf` to turn the typed fields into what is sent. `followed`
 * remembers the last code and the total proposed for it, which is how a proposal is told from an
 * amount somebody typed.
 */
import { WAY_CHOICES, wayOrCash } from '../../../packages/accounting-core/ways-to-pay.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { wordOptions } from '../../components/filters.ts';
import { majorText, minorMoney } from '../../components/operations/amounts.ts';
import { billFields } from '../../components/operations/bill-fields.ts';
import { readDishTax } from '../../components/operations/due-tax.ts';
import { operationField } from '../../components/operations/operation-form.ts';
import type { Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { say, tell } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { moneyString } from '../../services/exact-input.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { pageMoney } from '../../shared/money.ts';
import { lineNetMinor } from '../../shared/restaurant-orders.ts';
import { NO_TAX_RULE } from '../../shared/unchecked-rate.ts';

interface Payable {
  readonly currency: string;
  readonly net_minor: string;
}

interface Dish {
  readonly quantity: string;
  readonly unit_minor: string;
  /** False for what is zero-rated. */
  readonly is_taxable?: boolean | null | undefined;
}

/** The fields in which somebody takes the payment of an order. They begin with the tax of the day, and the whole of it paid. */
export async function paymentFields(
  place: Pick<Place, 'get'>,
  { currency, net_minor: net }: Payable,
  dishes: readonly Dish[],
) {
  const day = fiscalToday();
  const dishTax = await readDishTax(place, day);
  const { code } = dishTax;
  // Only an explicit `false` takes a dish out of the tax. Where the mark is null or missing, the
  // dish counts as taxed.
  const prices = dishes
    .filter((dish) => dish.is_taxable !== false)
    .map((dish) => BigInt(lineNetMinor(dish.quantity, dish.unit_minor)));
  const taxed = sum(prices);
  const tax = dishTax.on(taxed);
  const bill = billFields({
    currency,
    net: () => net,
    day,
    tax: majorText(tax + dishTax.inside(prices), currency, day),
    code,
    inside: (of) => dishTax.inside(prices, of),
  });
  const minor = (amount: string) => pageMoney().toMinorExact(moneyString(amount, { currency }), currency, day);

  /** What the guests get back, as text. Empty when that is nothing, or isn't known yet. */
  function changeOf({ tendered, tax_amount: charged }: { readonly tendered: string; readonly tax_amount: string }) {
    try {
      // In minor units: 5000 tendered, 400 on top and a net of 4000 give 600 back. With 4000
      // tendered the result is -400, so nothing is shown.
      const change = minor(tendered) - minor(bill.onTop(charged)) - BigInt(net);
      return change > 0n ? minorMoney(change, currency, day) : '';
    } catch {
      return '';
    }
  }

  let followed = { code, total: majorText(BigInt(net) + tax, currency, day) };

  /** Another code brings its tax, and the total with it, unless somebody has typed what the guests hand over. */
  function followCode(form: HTMLFormElement): void {
    const field = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`);
    const [chosen, tendered] = [field('tax_code'), field('tendered')];
    const next = chosen.value.trim();
    // No new tax is worked out if the code is the one followed last, if its field is disabled, or
    // if the day's tax has no rule for it. The form then stays as it is, which also keeps a tax
    // amount typed by hand from being overwritten at each preview.
    const due = next === followed.code || chosen.matches(':disabled') ? undefined : dishTax.by(next)?.(taxed);
    if (due === undefined) return;
    const total = majorText(BigInt(net) + due, currency, day);
    field('tax_amount').value = majorText(due + dishTax.inside(prices, next), currency, day);
    // Suppose 4400 was proposed and the new code brings 4000. A field that still reads 4400
    // changes to 4000, while one in which somebody typed 5000 keeps it.
    if (tendered.value === followed.total) tendered.value = total;
    followed = { code: next, total };
  }

  return {
    day,
    bill,
    changeOf,
    preview(form: HTMLFormElement): boolean {
      // This comes first because it may rewrite the tax and the tendered amount, which the bill's
      // preview and the change below must read in their new form.
      followCode(form);
      const isWhole = bill.preview(form);
      const written = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`).value;
      const change = changeOf({ tendered: written('tendered'), tax_amount: written('tax_amount') });
      tell(part(form, '[data-change]'), ...(change ? [['Change due {amount}', { amount: change }] as const] : []));
      return isWhole;
    },
    fields: html`<div class="grid2">
        ${safeHtml(operationField('Payment method', html`<select name="payment_method">${wordOptions(WAY_CHOICES)}</select>`))}
        ${safeHtml(operationField('Tendered amount', html`<input name="tendered" required inputmode="decimal" autocomplete="off" value="${majorText(BigInt(net) + tax, currency, day)}">`))}
      </div>
      ${safeHtml(bill.fields)}
      <p data-change></p>`,
    paymentOf(typed: FormData) {
      const { invoice_date: sale_date, ...terms } = bill.termsOf(typed);
      // Without a connection, too: the guests would have paid it before anybody could refuse.
      if (taxed > 0n && dishTax.isUnchecked(terms.tax_code)) {
        throw new WrongField('tax_code', say([NO_TAX_RULE, { code: terms.tax_code }]));
      }
      return {
        sale_date,
        ...terms,
        payment_method: wayOrCash(typed.get('payment_method')),
        tendered: checked('tendered', () => moneyString(typed.get('tendered'), { currency })),
      } as const;
    },
  };
}
