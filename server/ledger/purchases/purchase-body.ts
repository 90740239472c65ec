/*
 * Reads the body of a purchase form and turns it into the Purchase that the ledger posts. The
 * record readers set the shape and limits, and the type of the body is inferred from them.
 * purchaseFromBody then fills in what the form left out, such as the id, the day and the tax code,
 * and turns amounts into minor units.
 */
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { Whole } from '../../../packages/shared/whole.ts';
import { day, emptyOr, id, list, oneOf, optional, record, text, whole } from '../../http/read.ts';
import type { Reader } from '../../http/route.ts';
import { amount, minorOf, priceOf } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { needCurrency } from '../money/money-source.ts';
import { quantity } from '../read-amounts.ts';
import { replacedBy, replacement } from '../replacements.ts';
import { countAnswer } from '../stock/counted-since.ts';
import { readGoods } from '../stock/stock-moves.ts';
import { usualPurchaseCode } from '../tax/claimed-tax.ts';
import type { Purchase } from './purchases.ts';

/**
 * Shared by the purchase as a whole and its product lines; service lines take no tax terms. The
 * rate is in parts per million, so the maximum is 100 percent.
 */
const taxed = {
  tax_code: optional(text(32)),
  tax_rate_ppm: optional(whole({ max: 1_000_000 })),
  price_mode: optional(oneOf('exclusive', 'inclusive')),
};

/** Older forms name the cost differently. */
const line = {
  qty: quantity,
  unit_cost: optional(amount),
  cost: optional(amount),
  unit_price: optional(amount),
  rate: optional(amount),
};

/**
 * purchaseFromBody doesn't carry this over into the Purchase: a caller has to take it from the
 * body.
 */
const initialPayment = record({
  id: optional(id),
  amount,
  cash_account_id: optional(id),
  payment_method: optional(text(20)),
  /** What was meant to settle the whole bill must be all of it. */
  settlement_mode: optional(oneOf('partial', 'full')),
  reference: optional(text(200)),
});

/** A purchase as its form states it. */
export const purchaseBody = record({
  id: optional(id),
  currency: optional(text(3)),
  supplier_id: optional(id),
  warehouse_id: optional(id),
  purchase_date: optional(day),
  due_date: emptyOr(day),
  supplier_bill_no: emptyOr(text(200)),
  notes: emptyOr(text(2000)),
  discount: optional(amount),
  tax_amount: optional(amount),
  ...taxed,
  items: optional(list(record({ ...line, ...taxed, product_id: id }), { max: 2000 })),
  service_items: optional(list(record({ ...line, service_id: id, expense_account_id: optional(id) }), { max: 2000 })),
  initial_payment: optional(initialPayment),
  keeps_count: countAnswer,
  ...replacement,
});

/**
 * Follows from the reader itself, so a field added there is in the type at once.
 */
export type PurchaseBody = typeof purchaseBody extends Reader<infer T> ? T : never;

export function purchaseFromBody(call: LedgerCall, body: PurchaseBody): Purchase {
  needCurrency(call, body.currency);
  // The first name that is present wins: a cost of 4.50 beside a rate of 4.00 gives 4.50. With
  // none of the four the cost is 0.
  const costOf = (terms: { [Name in 'unit_cost' | 'cost' | 'unit_price' | 'rate']: string | undefined }) =>
    priceOf(call, terms.unit_cost ?? terms.cost ?? terms.unit_price ?? terms.rate ?? '0');
  // Somebody may have deleted one since the form was opened.
  for (const { product_id } of body.items ?? []) readGoods(call, product_id);
  // The same day dates the purchase and picks the usual tax code, so the two can't disagree.
  const purchaseDate = body.purchase_date ?? call.today;
  // A missing discount becomes 0, but a missing tax_amount stays undefined, which keeps it apart
  // from a stated tax of 0. The two names given to Whole are the fields that are not set here.
  return {
    id: body.id ?? uuidv7(),
    supplierId: body.supplier_id,
    warehouseId: body.warehouse_id,
    purchaseDate,
    currency: call.tenant.currency,
    discountMinor: priceOf(call, body.discount ?? '0'),
    taxMinor: body.tax_amount === undefined ? undefined : minorOf(call, body.tax_amount),
    taxCode: body.tax_code ?? usualPurchaseCode(call, purchaseDate),
    taxRatePpm: body.tax_rate_ppm,
    priceMode: body.price_mode,
    items: (body.items ?? []).map((terms) => ({
      productId: terms.product_id,
      qty: terms.qty,
      unitCostMinor: costOf(terms),
      taxCode: terms.tax_code,
      taxRatePpm: terms.tax_rate_ppm,
      priceMode: terms.price_mode,
    })),
    services: (body.service_items ?? []).map((terms) => ({
      serviceId: terms.service_id,
      qty: terms.qty,
      unitCostMinor: costOf(terms),
      expenseAccountId: terms.expense_account_id,
    })),
    keepsCount: body.keeps_count,
    replaces: replacedBy(body),
    papers: { due_date: body.due_date, supplier_bill_no: body.supplier_bill_no, notes: body.notes },
  } satisfies Whole<Purchase, 'pharmacyPolicy' | 'enteredAt'>;
}
