import { taxInside } from '../../../packages/accounting-core/calculators/purchase-line.ts';
import { insert } from '../../../packages/database/insert.ts';
import { priceSale } from '../../../packages/database/posting/sale-pricing.ts';
import { linesOf, type SaleToPost, taxCodeOf } from '../../../packages/database/posting/sale-terms.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import { divRound, sum } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { DAYS_TO_PAY } from '../../../public/shared/days-to-pay.ts';
import { recordChange } from '../../business/audit.ts';
import { day, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { confirmDate } from '../accounts/periods.ts';
import { amount, majorText, priceOf } from '../amounts.ts';
import { postSale } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { readParty } from '../parties.ts';
import { needUsualRateOn } from '../products.ts';
import { momentEntered, postEntered, taken } from '../stock/late-moves.ts';
import { needCheckedRate } from '../tax/checked-rates.ts';
import { taxRuleOn } from '../tax/tax-rates.ts';
import { needSame } from '../versions.ts';
import { billReferences, UNTAXED } from './sale-references.ts';
import { SALES } from './sales.ts';

/** What is billed: a completed job, a period of a rental, a project. */
interface BillingSource {
  readonly kind: string;
  readonly id: string;
  /** What people know it by. */
  readonly name: string;
  /** The customer has paid already, without a connection: the bill can't wait until somebody has checked the tax. */
  readonly isPaid?: boolean | undefined;
}

/**
 * Bills a source as one sale, through the same posting as every other. It is never billed twice, whoever asks and whether or
 * not the last answer came; once its sale was taken back it may be billed anew.
 *
 * ```ts
 * post('/jobs/:id/invoice', { body }, (call) => {
 *   const job = findJob(call, call.params.id);
 *   const terms = { customerId: job.customer_id, saleDate: call.body.invoice_date, taxMinor: job.tax_minor, serviceLines };
 *   return { job_id: job.id, ...billSource(call, { kind: 'job', id: job.id, name: job.job_no }, terms) };
 * }),
 * ```
 *
 * With `expectedNetMinor` only what the person reviewed is billed. Pages send it with the tax that they reviewed (`BILL`,
 * `billTerms`). What is billed in parts names the id of each sale. How much
 * is left to bill its route knows, and asks only of a part that is new:
 *
 * ```ts
 * post('/orders/:id/invoice', { body }, (call) => {
 *   const { params, body } = call;
 *   const order = findOrder(call, params.id);
 *   if (!askedBefore(call, body.id, { ...body, order: order.id })) {
 *     needDelivered(order, body.items);
 *     billSource(call, { kind: 'order', id: order.id, name: order.order_no }, { ...termsOf(order, body), id: body.id });
 *   }
 *   return readSale(call, body.id);
 * }),
 * ```
 */
export function billSource(
  call: Call,
  source: BillingSource,
  terms: Omit<SaleToPost, 'currency' | 'dueDate'> & { readonly saleDate: string },
  expectedNetMinor?: number,
) {
  const hasLineDiscounts = linesOf(terms).some(({ discountMinor }) => discountMinor);
  // Reminders go by the day on which a bill is due.
  const dueDate = terms.customerId ? dueDateOf(call, terms.customerId, terms.saleDate) : null;
  const sale = { ...terms, dueDate, hasLineDiscounts, currency: call.tenant.currency };
  const { totalMinor, discountMinor, lines } = priceSale(sale);
  // What people review is the sum of the prices, and the tax on top of them.
  const netMinor = lines.reduce((total, { subtotalMinor }) => total + subtotalMinor, -discountMinor);
  const present = billingsOf(call, source).find(({ id, status }) => (terms.id ? id === terms.id : status !== 'void'));
  if (present && (present.total_minor !== totalMinor || present.sale_date !== terms.saleDate)) {
    const values = { name: source.name, invoice: String(present.invoice_no) };
    refuse(409, 'ALREADY_BILLED', ['{name} is billed already, as {invoice}.', values]);
  }
  if (expectedNetMinor !== undefined) needExpected(call, source.name, netMinor, expectedNetMinor);
  if (!present && !source.isPaid) {
    for (const code of taxedUnder(sale)) needCheckedRate(call, code, sale.saleDate);
    for (const { productId } of sale.items ?? []) needUsualRateOn(call, productId, sale.saleDate);
  }
  confirmDate(call, terms.saleDate);
  const id = terms.id ?? String(present?.id ?? uuidv7());
  const references = billReferences(call, terms.saleDate);
  // The goods of an order have left with its deliveries. Those of other work may have left some time before its bill.
  const moves = source.kind === 'customer_po' ? [] : taken(call, sale.warehouseId, sale.items ?? []);
  const entered = { id, day: sale.saleDate, moves, keepsCount: sale.keepsCount, enteredAt: momentEntered(call) };
  const { replayed } = postEntered(call, entered, () => postSale(call, { ...sale, id }, { isBill: true, references }));
  if (replayed) needSame(present !== undefined);
  else {
    insert(call.book, 'server_billings', { sale_id: id, kind: source.kind, source_id: source.id });
    recordChange(call, { entity: 'sale', id, action: 'post', after: { billed: source.name } });
  }
  return {
    sale_id: id,
    invoice_no: SALES.find(call, id)?.invoice_no,
    currency: sale.currency,
    net_minor: String(netMinor),
    total_minor: String(totalMinor),
    replayed,
  };
}

/** The codes by which a bill has tax: on the whole of it, or on its lines. */
function taxedUnder(sale: SaleToPost): readonly string[] {
  if (sale.taxMinor != null) return sale.taxMinor > 0 ? [taxCodeOf(sale)] : [];
  return linesOf(sale).flatMap((line) => (Number(line.taxRatePpm) > 0 ? [taxCodeOf(sale, line)] : []));
}

/** Refuses to post another amount than the one that the person has seen. */
export function needExpected(call: LedgerCall, name: string, minor: number, expectedMinor: number): void {
  if (minor === expectedMinor) return;
  const amount = majorText(call, minor);
  refuse(409, 'AMOUNT_CHANGED', ['{name} comes to {amount} now. Review it again.', { name, amount }], { amount });
}

/** What pages send of a bill for work, beside what it is for (see `components/operations/bill-fields.ts`). */
export const BILL = {
  invoice_date: day,
  tax_code: text(32, { min: 1 }),
  tax_amount: amount,
  expected_net: amount,
};

export interface BillBody {
  readonly invoice_date: string;
  readonly tax_code: string;
  readonly tax_amount: string;
}

/**
 * The day and the tax of such a bill. The tax is what its code comes to on that day, for the prices that are taxable; where no
 * rate covers the day, the bill declares its own. Nothing comes on top of prices that include it, whether the bill names what they
 * hold or 0: then it is taken out of the lines, each of which adds `lineTax`.
 *
 * With `isCharged` the customer has paid already, and the tax stands as it was charged.
 */
export function billTerms(
  call: LedgerCall,
  { invoice_date, tax_code, tax_amount }: BillBody,
  taxablePrices: readonly number[],
  { isCharged = false } = {},
) {
  const entered = priceOf(call, tax_amount);
  const rule = taxRuleOn(call, tax_code, invoice_date);
  const ppm = Number(rule?.rate_ppm);
  const prices = taxablePrices.map(BigInt);
  const taxableMinor = sum(prices);
  // What isn't taxed needs no rule for it.
  const isIncluded = rule?.mode === 'inclusive' && taxableMinor > 0n;
  const onTop = isIncluded ? 0 : Number(divRound(taxableMinor * BigInt(ppm || 0), 1_000_000n));
  const inside = isIncluded ? Number(taxInside(prices, BigInt(ppm))) : 0;
  const due = rule ? onTop : entered;
  const taxMinor = isIncluded && !isCharged && entered === inside ? due : entered;
  if (taxMinor !== due && !isCharged) {
    const [taxable, tax] = [taxableMinor, due + inside].map((minor) => majorText(call, minor));
    const why = '{tax_code} on {taxable} comes to {tax} on {date}. Enter that tax.';
    refuse(422, 'TAX_MISMATCH', [why, { tax_code, taxable: String(taxable), tax: String(tax), date: invoice_date }]);
  }
  const terms = { saleDate: invoice_date, taxCode: tax_code };
  if (!isIncluded || taxMinor !== due) return { terms: { ...terms, taxMinor }, lineTax: () => ({}) };
  const priceMode = 'inclusive' as const;
  return {
    terms: { ...terms, calculationVersion: 2 as const, priceMode },
    lineTax: (isTaxable: boolean) => (isTaxable ? { taxRatePpm: ppm, priceMode } : UNTAXED),
  };
}

/** When a customer has to pay for what is billed on this day. */
export const dueDateOf = (call: LedgerCall, customerId: string, date: string): string =>
  calendarShift(date, Number(readParty(call, customerId, 'customer').payment_terms_days ?? DAYS_TO_PAY));

/** The sales that a source was billed as, the first one first, with those that were taken back. */
export const billingsOf = (call: LedgerCall, { kind, id }: Pick<BillingSource, 'kind' | 'id'>): SqlRow[] =>
  call.book
    .all('SELECT sale_id FROM server_billings WHERE kind = ? AND source_id = ? ORDER BY rowid', [kind, id])
    .map(({ sale_id }) => SALES.find(call, String(sale_id)) ?? {});

export const billingsMigration: Migration = {
  id: '2026-12-27 billings',
  sql: `
    CREATE TABLE server_billings (
      sale_id TEXT PRIMARY KEY REFERENCES sales (id),
      kind TEXT NOT NULL,
      source_id TEXT NOT NULL
    );
    CREATE INDEX billings_of_source ON server_billings (kind, source_id);`,
};
