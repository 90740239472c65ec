/*
 * Turns what was typed into a purchase form into the body of a request, and works out the total
 * while the form is still being filled. The main path checks lines, dates, tax code, rate and
 * price mode in that order, and the first problem found is thrown, mostly with the name of its
 * field. After that it parts in two: an order keeps its lines together with a percentage on each,
 * while a bill separates goods from services and carries one rate in parts per million. The total
 * for display uses the same day, discount and rate parsing, but doesn't consult the supplier's tax
 * rule.
 */
import type { PurchaseColumns } from '../../../packages/database/posting/purchase-terms.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { percentUnits } from '../../../packages/shared/exact-text.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import { say } from '../../core/phrases.ts';
import { isOffline } from '../../core/state.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { amountMinor, financialDate } from '../../services/financial-summary.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { otherPriceMode, otherTaxRate } from '../../services/purchase-values.ts';
import { tradesIn } from '../../services/session/enabled-modules.ts';
import { quoteReceipt } from '../../services/stock/stock-receipt.ts';
import { isWork, lineTotal, type PurchaseLine, purchaseAmount } from './purchase-line.ts';
import { reviewPhrases, type SupplierTaxes } from './supplier-tax.ts';

/**
 * The form as the checks see it: fields are read by name through `typed`, where an empty string
 * means that nothing was entered. `isDirect` is true for a bill that is posted at once and false
 * for an order.
 */
interface Entered {
  readonly isDirect: boolean;
  readonly currency: string;
  readonly lines: readonly PurchaseLine[];
  readonly taxes: Pick<SupplierTaxes, 'ruleOn'>;
  typed(name: string): string;
}

/** Orders keep the rate of each line in hundredths of a percent. */
const PPM_OF_ORDER = 100n;

/** The request that the filled form comes to: a bill that is posted at once, or an order. Refuses what can't be posted. */
export function purchaseTerms({ isDirect, currency, lines, taxes, typed }: Entered): Fields & { readonly id: string } {
  if (lines.length === 0) {
    const isWorkToo = tradesIn('services');
    throw new WrongField(
      'add_product',
      isWorkToo ? 'Please add at least one product or service line' : 'Add at least one product line',
    );
  }
  // This one names no field, because the missing account belongs to a line and not to a field of
  // the form.
  if (lines.some((line) => isWork(line) && !line.expense_account_id)) {
    throw new Error('Choose an expense account for every service line');
  }
  const day = checked('day', () => dayOf(typed('day')));
  // With nothing typed this stays an empty string instead of failing like the purchase day does.
  // The comparison below skips it then, and the filter on the optional fields leaves it out of the
  // bill.
  const due = typed('due_date') && checked('due_date', () => dayOf(typed('due_date')));
  const exact = lines.map((line) => ({
    ...line,
    qty: saleQuantity(line.qty),
    unit_price: purchaseAmount(line.unit_price, currency, day),
  }));
  // The dates are compared as text, which matches the calendar as long as both are written year
  // first, then month and day, with leading zeros.
  if (due && due < day) throw new WrongField('due_date', 'Due date cannot precede the purchase date');
  const code = typed('tax_code');
  // A problem with the code is thrown before the rate is parsed, so the person is told about the
  // code first. Without a problem the rule may still be null, and then the comparisons with it
  // below are skipped.
  const { rate: rule, problem } = taxes.ruleOn(code, day);
  if (problem) throw new WrongField('tax_code', reviewPhrases(problem, code, day).map(say).join(' '));
  const ppm = checked('tax_rate', () => rateOf(typed('tax_rate'), isDirect));
  // What is ordered is taxed as on the day on which it comes.
  if (isDirect && rule && ppm !== BigInt(rule.rate_ppm)) {
    // A rule of 50000 parts per million accepts "5" and "5.0", which both come to 50000n, but
    // refuses "5.5", which comes to 55000n.
    throw new WrongField('tax_rate', say(otherTaxRate(rule.rate_ppm)));
  }
  // Whether prices hold their tax is up to the supplier. Only the device book takes them as the rule has them.
  if (isDirect && isOffline() && rule && ppm > 0n && rule.mode !== typed('price_mode')) {
    // At a rate of zero the mode isn't compared, since prices with and without a tax of nothing
    // are the same.
    throw new WrongField('price_mode', say(otherPriceMode(rule.mode)));
  }

  const terms = {
    id: newDocumentId(),
    currency,
    supplier_id: typed('supplier_id'),
    ...(typed('tax_code') && { tax_code: typed('tax_code') }),
    price_mode: typed('price_mode'),
    notes: typed('notes'),
  };
  if (!isDirect) {
    // An order sends the percentage as it was typed, the same on each line. The parsed rate has
    // served to refuse bad input by then.
    const tax_percent = typed('tax_rate');
    return { ...terms, order_date: day, items: exact.map((line) => ({ ...orderedLine(line), tax_percent })) };
  }
  // Fields that may be left empty. Their keys are dropped below instead of being sent as empty
  // strings.
  const optional = {
    due_date: due,
    supplier_bill_no: typed('supplier_bill_no'),
    warehouse_id: typed('warehouse_id'),
  };
  return {
    ...terms,
    ...Object.fromEntries(Object.entries(optional).filter(([, value]) => value !== '')),
    purchase_date: day,
    discount: checked('discount', () => purchaseAmount(typed('discount') || '0', currency, day)),
    tax_rate_ppm: Number(ppm),
    items: exact
      .filter((line) => !isWork(line))
      .map(({ product_id, qty, unit_price: unit_cost }) => ({ product_id, qty, unit_cost })),
    service_items: exact.filter(isWork).map(({ service_id, qty, unit_price: unit_cost, expense_account_id }) => ({
      service_id,
      qty,
      unit_cost,
      expense_account_id,
    })),
  } satisfies PurchaseColumns<'warehouseId' | 'taxMinor'>;
}

/** What the supplier's bill comes to. Fails while something is missing. */
export function billTotal(lines: readonly PurchaseLine[], currency: string, typed: Entered['typed']): string {
  const day = dayOf(typed('day'));
  const discount = amountMinor(purchaseAmount(typed('discount') || '0', currency, day), currency, day);
  // The discount comes off the goods before the tax is reckoned, all in minor units. A price mode
  // other than "inclusive" counts as exclusive here.
  const { owed } = quoteReceipt({
    goods: sum(lines.map((line) => lineTotal(line, currency, day))) - discount,
    ratePpm: Number(rateOf(typed('tax_rate'), true)),
    priceMode: typed('price_mode') === 'inclusive' ? 'inclusive' : 'exclusive',
    rule: undefined,
  });
  return minorMoney(owed, currency, day);
}

/** Only work has an account of its own. */
function orderedLine({ expense_account_id, ...line }: PurchaseLine): Fields {
  // The account is taken off first and put back for services, so a product line goes out without
  // the key, even if it held an empty one.
  return isWork(line) ? { ...line, expense_account_id } : line;
}

export function dayOf(typed: string): string {
  const day = financialDate(typed || undefined);
  if (!day) throw new Error('Choose the document date');
  return day;
}

/** Parts per million. */
function rateOf(typed: string, isDirect: boolean): bigint {
  // Plain digits with up to four decimals pass. An empty field, a sign, a comma or a trailing
  // point as in "5." is refused here, before the conversion.
  if (!/^\d+(\.\d{1,4})?$/.test(typed)) throw new Error('Enter a tax rate from 0 to 100 percent');
  const ppm = percentUnits(typed, 4);
  if (ppm === undefined) throw new Error('Tax cannot exceed 100 percent');
  // 7.25 percent is 72500, which 100 divides, so an order takes it. 7.255 percent is 72550 and
  // leaves 50, so an order refuses it while a bill may have it.
  if (!isDirect && ppm % PPM_OF_ORDER !== 0n) {
    throw new Error('Write the tax with at most two decimals');
  }
  return ppm;
}
