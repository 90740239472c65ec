/*
 * Turns what a page sends for a sale into terms that can be posted. The readers set the shape of
 * the request, and `saleFromBody` then picks the day and its tax rules, builds the lines, and
 * settles where the money goes. A named customer's money becomes a receipt through `receiptOf`,
 * while a walk-in's goes straight onto the sale as an account. The terms come back either plain or
 * as calculation version 2, which also carries tax codes and price modes. `needFullPayment` isn't
 * part of that path: it needs the finished terms and is called separately.
 */
import { createHash } from 'node:crypto';
import { ratePpm, taxRulesOn } from '../../../packages/accounting-core/tax-review.ts';
import { priceSale } from '../../../packages/database/posting/sale-pricing.ts';
import {
  hasLineRates,
  linesOf,
  type ProductLine,
  type SaleReceipt,
  type SaleToPost,
  type ServiceLine,
  taxCodeOf,
} from '../../../packages/database/posting/sale-terms.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { Whole } from '../../../packages/shared/whole.ts';
import { receiptIdOf, receiptSeed } from '../../../public/shared/receipt-ids.ts';
import { day, id, list, oneOf, optional, record, text, whole } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Reader } from '../../http/route.ts';
import { amount, minorOf, priceOf } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster } from '../masters.ts';
import type { MoneyAccount } from '../money/bank-accounts.ts';
import { isCash, moneySource, needCurrency } from '../money/money-source.ts';
import { needUsualRate } from '../products.ts';
import { quantity } from '../read-amounts.ts';
import { replacedBy, replacement } from '../replacements.ts';
import { countAnswer } from '../stock/counted-since.ts';
import { needCheckedRate } from '../tax/checked-rates.ts';
import { needTaxCode, taxRates } from '../tax/tax-rates.ts';

/**
 * Shared by goods and services. If several names for the price are filled in, `unit_price` wins,
 * then `rate`, then `price`; with none the price is zero.
 */
const line = {
  id: optional(id),
  qty: quantity,
  unit_price: optional(amount),
  /** The price, as older forms name it; so is `price`. */
  rate: optional(amount),
  price: optional(amount),
  discount: optional(amount),
  tax_rate_ppm: optional(whole({ max: 1_000_000 })),
  tax_code: optional(text(32)),
  price_mode: optional(oneOf('exclusive', 'inclusive')),
};

/**
 * Only the amount is required. The method and the account ids go to `moneySource`, which settles
 * the account.
 */
const split = record({
  id: optional(id),
  payment_method: optional(text(20)),
  cash_account_id: optional(id),
  bank_account_id: optional(id),
  amount,
});

/** Parts of a payment, each from another account. */
export const splits = list(split, { min: 1, max: 20 });

/** A sale as the till and the sale form state it. */
export const saleBody = record({
  id: optional(id),
  calculation_version: optional(whole()),
  customer_id: optional(id),
  warehouse_id: optional(id),
  sale_date: optional(day),
  currency: optional(text(3)),
  due_date: optional(day),
  items: optional(list(record({ ...line, product_id: id }), { max: 2000 })),
  service_items: optional(
    list(record({ ...line, service_id: id, description: optional(text(500)), revenue_account_id: optional(id) }), {
      max: 2000,
    }),
  ),
  discount: optional(amount),
  tax_rate_ppm: optional(whole({ max: 1_000_000 })),
  tax_code: optional(text(32)),
  price_mode: optional(oneOf('exclusive', 'inclusive')),
  payment_method: optional(text(20)),
  amount_received: optional(amount),
  payment_id: optional(id),
  payment_splits: optional(splits),
  notes: optional(text(2000)),
  keeps_count: countAnswer,
  ...replacement,
});

/**
 * Takes the type out of a reader, so the body types follow the readers and needn't be kept in step
 * by hand.
 */
type Read<R> = R extends Reader<infer T> ? T : never;
export type SaleBody = Read<typeof saleBody>;
type LineBody = NonNullable<SaleBody['items']>[number] | NonNullable<SaleBody['service_items']>[number];

/** The terms of a sale as a page sent it, taxed by the rules of its day where it names none, as a device would post it. */
export function saleFromBody(call: LedgerCall, body: SaleBody): SaleToPost {
  // The stated currency is only checked here. The sale itself takes the tenant's.
  needCurrency(call, body.currency);
  if (!body.customer_id && isUnpaid(body) && ON_CREDIT.includes((body.payment_method ?? '').toLowerCase())) {
    refuse(422, 'CUSTOMER_REQUIRED', 'Choose the customer who owes this sale.');
  }
  const date = body.sale_date ?? call.today;
  const rules = taxRates(call);
  // Undefined where no rule covers the code on that day, so each use needs its own fallback.
  const ruleOf = (code: string) => taxRulesOn(rules, code, date)[0];
  const lineOf = (terms: LineBody) => {
    const rule = terms.tax_code === undefined ? undefined : ruleOf(terms.tax_code);
    // A stated rate wins, then the rule of the line's code, then 0 for `ZERO`. Otherwise the rate
    // stays undefined and the sale's own applies. A discount left out also stays undefined, which
    // `isPlain` tells apart from a discount of 0.
    return {
      id: terms.id,
      qty: terms.qty,
      unitPriceMinor: priceOf(call, terms.unit_price ?? terms.rate ?? terms.price ?? '0'),
      discountMinor: terms.discount === undefined ? undefined : priceOf(call, terms.discount),
      taxCode: terms.tax_code,
      priceMode: terms.price_mode,
      taxRatePpm: terms.tax_rate_ppm ?? (rule && Number(ratePpm(rule))) ?? (terms.tax_code === 'ZERO' ? 0 : undefined),
    };
  };
  const items = (body.items ?? []).map((terms) => ({ ...lineOf(terms), productId: terms.product_id }));
  const serviceLines = (body.service_items ?? []).map((terms) => ({
    ...lineOf(terms),
    serviceId: terms.service_id,
    description: terms.description,
    revenueAccountId: terms.revenue_account_id,
  }));
  const taxCode = body.tax_code ?? 'STD';
  // Asked only after `lineOf` has filled in rates from tax codes. Where it holds, the sale gets no
  // rate of its own.
  const isRatedByLine = hasLineRates({ items, serviceLines });
  if (isRatedByLine && body.tax_rate_ppm !== undefined) {
    refuse(422, 'CONFLICTING_TAX_RATES', 'Tax either the whole sale or its lines, not both.');
  }
  const standard = ruleOf(taxCode);
  // Set only for a walk-in who sent a payment part. Otherwise the method comes from
  // `payment_method`, and a named customer who pays nothing now is put down as `cash`, so "other"
  // with no amount received doesn't become `bank`.
  const paidInto = body.customer_id ? undefined : walkInSource(call, body);
  const sale: SaleToPost = {
    id: body.id,
    customerId: body.customer_id,
    paymentMethod: paidInto?.method ?? (isCash(body.payment_method) || isOnCredit(body) ? 'cash' : 'bank'),
    cashAccountId: paidInto?.id,
    warehouseId: body.warehouse_id,
    saleDate: date,
    dueDate: body.due_date,
    notes: body.notes,
    currency: call.tenant.currency,
    discountMinor: priceOf(call, body.discount ?? '0'),
    taxRatePpm: isRatedByLine ? undefined : (body.tax_rate_ppm ?? (standard ? Number(ratePpm(standard)) : 0)),
    items,
    serviceLines,
    receipt: receiptOf(call, body),
    keepsCount: body.keeps_count,
    replaces: replacedBy(body),
  } satisfies Whole<
    SaleToPost,
    'calculationVersion' | 'hasLineDiscounts' | 'taxCode' | 'priceMode' | 'taxMinor' | 'pharmacyPolicy'
  >;

  // Done before the two ways of pricing part, so that both are held to it.
  needUsualRates(call, sale);

  // The plain calculation knows one rate on top of the prices; all else is priced by the reviewed rules.
  // What the customer was told counts: a rule that says otherwise since refuses the sale, and doesn't change its total.
  const modeOf = (terms?: ProductLine | ServiceLine) =>
    terms?.priceMode ?? body.price_mode ?? ruleOf(taxCodeOf({ taxCode }, terms))?.mode;
  // One inclusive line, or one with a discount of its own, even 0, takes the whole sale off the
  // plain path. So does a discount on the whole sale when lines have their own rates; either of
  // these two alone doesn't.
  const isPlain =
    body.calculation_version === undefined &&
    taxCode === 'STD' &&
    !(isRatedByLine && sale.discountMinor) &&
    linesOf(sale).every((terms) => terms.discountMinor === undefined && modeOf(terms) !== 'inclusive');
  if (isPlain) {
    checkRates(call, sale, date);
    return sale;
  }
  // Writes the mode onto each line: its own, else the sale's, else that of the rule for its code.
  const withMode = <Line extends ProductLine | ServiceLine>(terms: Line): Line => ({
    ...terms,
    priceMode: modeOf(terms),
  });
  return {
    ...sale,
    calculationVersion: 2,
    taxCode,
    priceMode: modeOf(),
    items: items.map(withMode),
    serviceLines: serviceLines.map(withMode),
  };
}

/** Refuses to tax goods at the usual rate that have another one: nobody would notice. */
function needUsualRates(call: LedgerCall, sale: SaleToPost): void {
  for (const line of sale.items ?? []) {
    // The line's rate goes before the sale's. With neither, `Number(undefined)` is NaN, the
    // comparison is false and the line passes.
    const isUsual = taxCodeOf(sale, line) === 'STD' && Number(line.taxRatePpm ?? sale.taxRatePpm) > 0;
    if (isUsual) needUsualRate(findMaster(call, 'product', line.productId));
  }
}

function checkRates(call: LedgerCall, sale: SaleToPost, date: string): void {
  for (const terms of linesOf(sale)) {
    const code = taxCodeOf(sale, terms);
    if (code !== 'STD' && Number(terms.taxRatePpm) > 0) needTaxCode(call, code);
    // Checks the rate that applies: a line without one under a sale at 150000 ppm is checked at
    // 150000, and at 0 if the sale has none either.
    needCheckedRate(call, code, date, terms.taxRatePpm ?? sale.taxRatePpm ?? 0);
  }
}

/** Forms send credit as "other". */
const ON_CREDIT = ['credit', 'other'];

/**
 * Compared as a number, so "0.00" counts as unpaid just like a missing amount.
 */
const isUnpaid = ({ amount_received = '0' }: SaleBody) => Number(amount_received) === 0;

const isOnCredit = (body: SaleBody) => body.customer_id !== undefined && isUnpaid(body);

/** The id that the device gives to the same receipt, however the sale reaches the books. */
const furtherReceiptId = (paymentId: string, at: number) =>
  receiptIdOf(createHash('sha256').update(receiptSeed(paymentId, at)).digest('hex'));

/** What a customer paid with the sale. Who isn't named pays all of it at once. */
export function receiptOf(call: LedgerCall, body: Partial<SaleBody>): SaleReceipt | undefined {
  // Without a `payment_id` each call makes a new id, and the ids derived from it change too.
  const { customer_id, payment_id: id = uuidv7(), payment_splits, payment_method } = body;
  const amountMinor = priceOf(call, body.amount_received ?? '0');
  if (!customer_id || amountMinor === 0) return undefined;
  // Without splits the whole amount forms a single part, which has no `id` key; hence the `in`
  // test below.
  const parts = payment_splits ?? [{ payment_method, amount: body.amount_received ?? '0' }];
  return {
    id,
    amountMinor,
    splits: parts.map((part, at) => {
      // The method comes from the account found, not from the request. The first part takes the
      // receipt's id even if it names another. Later parts keep their own or get one derived from
      // the payment id and position: for payment P and three parts, the third without an id gets
      // `furtherReceiptId(P, 2)`.
      const source = moneySource(call, part);
      return {
        id: at === 0 ? id : (('id' in part ? part.id : undefined) ?? furtherReceiptId(id, at)),
        amountMinor: minorOf(call, part.amount),
        method: source.method,
        cashAccountId: source.id,
      };
    }),
  };
}

/** Who isn't named pays all of it into one account. */
function walkInSource(call: LedgerCall, { payment_splits: parts = [] }: SaleBody): MoneyAccount | undefined {
  // A walk-in sale has room for one account only, as it gets no receipt to hold several parts.
  if (parts.length > 1) refuse(422, 'CUSTOMER_REQUIRED', NEEDS_CUSTOMER);
  return parts[0] && moneySource(call, parts[0]);
}

export const NEEDS_CUSTOMER = 'Only a known customer can pay in parts. Choose the customer.';

/** Refuses a sale to a walk-in customer who doesn't pay all: nobody would owe the rest. */
export function needFullPayment(call: LedgerCall, sale: SaleToPost, received: string): void {
  const { totalMinor } = priceSale(sale);
  // Must match to the minor unit: for a total of 1150, both 1149 and 1151 are refused.
  if (minorOf(call, received) === totalMinor) return;
  refuse(422, 'PAYMENT_INCOMPLETE', 'Enter the full payment, or choose the customer who owes the rest.');
}
