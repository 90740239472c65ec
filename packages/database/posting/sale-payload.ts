/*
 * Maps the stated terms of a sale to the field names that the server reads. One builder serves
 * both the message of a planned sale and the comparison of a repeat, so the two can't drift apart
 * in how they spell a term. A plan adds ids, the currency and the device's own totals, and puts
 * its resolved warehouse, date and account in place of the stated ones. The helpers below shape
 * lines, tax and receipt the same way in both cases.
 */
import { isWayToPay } from '../../accounting-core/ways-to-pay.ts';
import type { WholeRow } from '../../shared/whole.ts';
import { qtyToScaled, scaledToQty } from './exact-amounts.ts';
import { replacedPayload } from './instead.ts';
import { ifStated } from './posting.ts';
import type { PlannedService } from './sale-lines.ts';
import type { SalePlan } from './sale-posting.ts';
import {
  hasLineRates,
  isStated,
  type ProductLine,
  type SaleReceipt,
  type SaleToPost,
  type ServiceLine,
} from './sale-terms.ts';

/** What isn't always sent, or under other names. */
type SentApart =
  | ('id' | 'hasLineDiscounts' | 'pharmacyPolicy' | 'keepsCount' | 'replaces')
  | ('cashAccountId' | 'warehouseId' | 'saleDate' | 'currency')
  | ('taxCode' | 'priceMode' | 'taxRatePpm' | 'taxMinor')
  | ('receipt' | 'serviceLines');

/**
 * What the server is sent: the sale as it was stated, from which the server calculates again, and the device's figures
 * for comparison. Members that are undefined aren't sent. Without a plan it has only the stated terms, with which a
 * repeat is compared.
 */
export function salePayload(sale: SaleToPost, plan?: SalePlan): Record<string, unknown> {
  // Decides which fields go along: a plain sale leaves out its tax code, its price mode and the
  // discounts on its lines.
  const isDocument = sale.calculationVersion === 2;
  // With a plan, the stated account is not used as a substitute: if `toldAccount` is undefined, no
  // account is sent at all.
  const paidInto = plan ? plan.toldAccount : sale.cashAccountId;
  return {
    ...(plan && { id: plan.id, pharmacy_policy: sale.pharmacyPolicy ?? undefined, keeps_count: sale.keepsCount }),
    ...replacedPayload(sale.replaces),
    customer_id: sale.customerId || null,
    ...settlement(sale.receipt),
    // Cash goes without saying.
    payment_method: isWayToPay(sale.paymentMethod) && sale.paymentMethod !== 'cash' ? sale.paymentMethod : undefined,
    ...(paidInto && { cash_account_id: paidInto }),
    ...(plan
      ? { warehouse_id: plan.warehouseId, sale_date: plan.date }
      : ifStated({ warehouse_id: sale.warehouseId, sale_date: sale.saleDate })),
    notes: sale.notes ?? undefined,
    due_date: sale.dueDate || undefined,
    ...(plan && { currency: plan.currency }),
    calculation_version: isDocument ? 2 : undefined,
    ...(isDocument && { tax_code: sale.taxCode || undefined, price_mode: sale.priceMode || undefined }),
    discount_minor: sale.discountMinor ?? 0,
    ...documentTax(sale),
    items: (sale.items ?? []).map((line, at) => ({
      ...(plan && { id: plan.products[at]?.id }),
      product_id: line.productId,
      ...lineAmounts(line),
      ...(isDocument && { discount_minor: line.discountMinor ?? 0, price_mode: line.priceMode || undefined }),
      ...lineTax(line, isDocument),
    })),
    service_items: sale.serviceLines?.length
      ? sale.serviceLines.map((line, at) => serviceItem(line, isDocument, plan?.services[at]))
      : undefined,
    ...(plan && {
      client_computed: { total_minor: plan.totalMinor, cogs_minor: plan.costMinor, tax_minor: plan.taxMinor },
    }),
  } satisfies WholeRow<SaleToPost, SentApart>;
}

function serviceItem(line: ServiceLine, isDocument: boolean, planned?: PlannedService) {
  // A planned service gives the account and description that planning settled on, perhaps taken
  // from the service itself; without a plan they are the line's own. Either way they are sent only
  // with calculation version 2.
  const { revenueAccountId, description } = planned ?? line;
  return {
    ...(planned && { id: planned.id }),
    service_id: line.serviceId,
    ...lineAmounts(line),
    ...(isDocument && {
      discount_minor: line.discountMinor ?? 0,
      ...ifStated({ revenue_account_id: revenueAccountId, description }),
      price_mode: line.priceMode || undefined,
    }),
    ...lineTax(line, isDocument),
  };
}

/**
 * The quantity goes to scaled units and back, so equal quantities are sent in one spelling,
 * whether they were stated as text or as a number. Without this, a repeat could seem to differ.
 */
const lineAmounts = ({ qty, unitPriceMinor }: ProductLine | ServiceLine) => ({
  qty: scaledToQty(qtyToScaled(qty)),
  unit_price_minor: unitPriceMinor,
});

/**
 * Without a receipt every member is undefined, so nothing of a settlement is sent, not even its
 * version.
 */
const settlement = (receipt: SaleReceipt | null | undefined) => ({
  settlement_version: receipt ? 1 : undefined,
  payment_id: receipt?.id,
  amount_received_minor: receipt?.amountMinor,
  payment_splits: receipt?.splits.map(({ id, amountMinor, method, cashAccountId }) => ({
    id,
    amount_minor: amountMinor,
    payment_method: method,
    cash_account_id: cashAccountId,
  })),
});

/** Tax travels as the rule that was stated, never beside an amount that the device derived from it. */
function documentTax(sale: SaleToPost) {
  // The order decides what is sent. Rates on lines silence the document's tax altogether;
  // otherwise a rate of the sale goes without the amount, so a sale with a rate of 50000 and a tax
  // of 500 sends only the rate. An amount goes only where no rate is stated.
  if (hasLineRates(sale)) return {};
  if (isStated(sale.taxRatePpm)) return { tax_rate_ppm: sale.taxRatePpm };
  return { tax_minor: sale.taxMinor ?? undefined };
}

function lineTax({ taxCode, taxRatePpm }: ProductLine | ServiceLine, isDocument: boolean) {
  const rate = { tax_rate_ppm: taxRatePpm ?? undefined };
  // A line with a tax code sends its rate beside it only in version 2; in a plain sale the code
  // goes alone. Without a code the rate goes in both. A tax claimed by the line is not sent.
  if (!taxCode) return rate;
  return { tax_code: taxCode, ...(isDocument && rate) };
}
