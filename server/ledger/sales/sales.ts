import { coversDay } from '../../../packages/accounting-core/tax-review.ts';
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { SaleColumns } from '../../../packages/database/posting/sale-terms.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound, magnitude, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { decodeHlc } from '../../../packages/shared/hlc.ts';
import { nameOnPaper } from '../../../public/shared/restaurant-orders.ts';
import { listOf } from '../../http/list.ts';
import { id, oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { moneyWriter, tellTotals } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { tellOwnPayments } from '../money/payments.ts';
import { paidOf, SETTLEMENT } from '../money/settlements.ts';
import { rightNumber, standsAlone } from '../replacements.ts';
import { settledOf } from '../stock/challans.ts';
import { everyTaxRate } from '../tax/tax-rates.ts';
import { type TaxSnapshot, taxSnapshotOf } from '../tax/tax-snapshot.ts';
import { leftOf, leftToReturn, paidLine, soldLines, withGoods } from './returnable.ts';

/** What is paid of a sale. Walk-in customers always pay all of it at once. */
const paidWith = (fits?: string) =>
  `CASE WHEN r.customer_id IS NULL THEN r.total_minor ELSE ${paidOf('sale', 'r.id', fits)} END`;
const PAID = paidWith();
/** What was brought back pays a sale, too, but no money comes of it; who isn't named got the money back. */
const RECEIVED = `${paidWith(`p.method <> '${SETTLEMENT}'`)} - iif(r.customer_id IS NULL, COALESCE((
  SELECT SUM(d.total_minor) FROM server_documents d
  WHERE d.source_id = r.id AND +d.kind = 'return' AND d.status <> 'void'), 0), 0)`;

export const SALES = listOf(
  'sales',
  {
    columns: `r.*, p.display_name AS customer_name, p.phone AS customer_phone, ${PAID} AS paid_minor,
      (SELECT COUNT(*) FROM sale_items i WHERE i.tenant_id = r.tenant_id AND i.sale_id = r.id)
        + (SELECT COUNT(*) FROM sale_service_items i WHERE i.tenant_id = r.tenant_id AND i.sale_id = r.id) AS item_count,
      (SELECT d.details ->> 'payment_method' FROM server_document_details d WHERE d.id = r.id) AS payment_method`,
    join: 'LEFT JOIN parties p ON p.id = r.customer_id',
    where: "r.sync_state <> 'deleted'",
    // The notes hold the number of a till's receipt.
    search: ['r.invoice_no', 'p.display_name', 'r.notes'],
    day: 'r.sale_date',
    filters: {
      customer_id: [id, 'r.customer_id = ?'],
      /** Only sales to nobody known. */
      unnamed: [oneOf('1'), '? AND r.customer_id IS NULL'],
      status: [oneOf('posted', 'void'), 'r.status = ?'],
      goods: withGoods('sale_items', 'sale_id'),
      /** Only sales on which something is due. */
      unpaid: [oneOf('1'), `? AND r.status = 'posted' AND ${PAID} < r.total_minor`],
    },
  },
  (call) => {
    const money = moneyWriter(call);
    return (row) => tellSale(row, money);
  },
);

interface Days {
  readonly from: string;
  readonly to: string;
}

const INVOICES = `FROM server_documents d
  WHERE d.tenant_id = ?1 AND d.kind = 'invoice' AND d.document_date BETWEEN ?2 AND ?3 AND d.status NOT IN ('void', 'draft')`;

/** What of the sales and invoices of these days has come in as money, and what is still due. */
export function paidSales(call: ReadCall, { from, to }: Days) {
  const [sales] = SALES.groups(
    ...([call, { status: 'posted', from, to }, 'r.status'] as const),
    `CAST(SUM(${RECEIVED}) AS TEXT) AS received, CAST(SUM(r.total_minor - ${PAID}) AS TEXT) AS due`,
  );
  const invoices = call.book.get(
    `SELECT CAST(SUM(${paidOf('invoice', 'd.id', `p.method <> '${SETTLEMENT}'`)}) AS TEXT) AS received,
       CAST(SUM(d.total_minor - ${paidOf('invoice', 'd.id')}) AS TEXT) AS due ${INVOICES}`,
    [call.tenant.id, from, to],
  );
  const minor = (name: 'received' | 'due') =>
    BigInt(String(sales?.[name] ?? 0)) + BigInt(String(invoices?.[name] ?? 0));
  return { received: minor('received'), due: minor('due') };
}

/** One sale with its lines, as its papers show it. */
export function readSale(call: LedgerCall, saleId: string) {
  const { book } = call;
  const row = SALES.find(call, saleId);
  if (!row) refuse(404, 'SALE_NOT_FOUND', 'There is no such sale.');
  const money = moneyWriter(call);
  const products = book.all(
    `SELECT i.*, p.name AS product_name, p.sku FROM sale_items i JOIN products p ON p.id = i.product_id
     WHERE i.sale_id = ? ORDER BY i.line_no`,
    [saleId],
  );
  const returnable = leftToReturn(call, saleId);
  const undelivered = leftOf(settledOf(call, saleId));
  const credited = book.get(
    `SELECT ${paidOf('sale', 'r.id', `p.method = '${SETTLEMENT}'`)} AS minor FROM sales r WHERE r.id = ?`,
    [saleId],
  );
  const services = book.all(
    `SELECT i.*, s.name AS service_name FROM sale_service_items i LEFT JOIN server_services s ON s.id = i.service_id
     WHERE i.sale_id = ? ORDER BY i.line_no`,
    [saleId],
  );
  const snapshot = taxSnapshotOf(call, saleId);
  const taxed = taxedLines(call, row, snapshot, money);
  return {
    ...tellSale(row, money),
    /** The part of what is paid that returns, credit notes and write-offs took off. */
    credited_exact: money(credited?.minor),
    /** What is taken back together with the sale. */
    own_payments: tellOwnPayments(call, 'sale', saleId),
    stands_alone: standsAlone(call, 'sale', saleId),
    replaced_by: rightNumber(call, saleId),
    /** The till or bank account that has the money of a customer whom nobody knows. */
    paid_into: row.customer_id === null ? (paidLine(call, { kind: 'sale', id: saleId })?.account_id ?? null) : null,
    customer_name: row.customer_name ?? guestsOf(call, saleId),
    customer_phone: row.customer_phone,
    tax_snapshot: snapshot,
    items: [
      ...products.map((line, at) => ({
        ...tellLine(line, money),
        ...taxed[at],
        product_name: line.product_name,
        sku: line.sku,
        returnable_qty: returnable(line),
        undelivered_qty: undelivered(line),
      })),
      ...services.map((line, at) => {
        const service_name = line.description ?? line.service_name ?? 'Service';
        return {
          ...tellLine(line, money),
          ...taxed[products.length + at],
          service_name,
          product_name: service_name,
        };
      }),
    ],
  };
}

/** The tax on each line and its rate, as papers state it. The rate is left out where none of that day gives the tax. */
function taxedLines(call: LedgerCall, sale: SqlRow, snapshot: TaxSnapshot | null, money: (minor: unknown) => string) {
  const rates = everyTaxRate(call).filter((rate) => coversDay(rate, String(sale.sale_date)));
  return soldLines(call, sale).map(({ netMinor, taxMinor, taxedMinor = netMinor }, at) => {
    const rate = rates.find(
      ({ tax_code, rate_ppm: ppm }) =>
        tax_code === snapshot?.lines[at]?.code &&
        magnitude(divRound(taxedMinor * BigInt(ppm), MILLION) - taxMinor) <= 2n,
    );
    return {
      tax_exact: money(taxMinor),
      ...(rate && { tax_percent: writeShortDecimal(BigInt(rate.rate_ppm), 4) }),
    };
  });
}

const MILLION = 1_000_000n;

/** Guests of a restaurant leave no name: their papers say where they sat. */
function guestsOf({ book }: LedgerCall, saleId: string): string | null {
  const order = book.get(
    `SELECT o.title, t.name AS table_name FROM server_billings b
     JOIN server_restaurant_orders o ON o.id = b.source_id
     LEFT JOIN server_dining_tables t ON t.id = o.table_id WHERE b.sale_id = ?`,
    [saleId],
  );
  return order ? nameOnPaper(String(order.title), order.table_name as string | null) : null;
}

function tellSale(row: SqlRow, money: (minor: unknown) => string) {
  const totals = tellTotals(row, money);
  const stamp = decodeHlc(String(row.hlc));
  return {
    id: row.id,
    invoice_no: row.invoice_no,
    status: row.status,
    sale_date: row.sale_date,
    due_date: row.due_date,
    notes: row.notes,
    currency: row.currency,
    customer_id: row.customer_id,
    customer_name: row.customer_name,
    warehouse_id: row.warehouse_id,
    item_count: row.item_count,
    payment_method: row.payment_method,
    subtotal_exact: money(row.subtotal_minor),
    discount_exact: money(row.discount_minor),
    tax_amount_exact: money(row.tax_minor),
    ...totals,
    balance_due: totals.balance,
    created_at: row.created_at,
    // A till may have sold it long before it could send it.
    sold_at: stamp ? new Date(stamp.physical).toISOString() : row.created_at,
  } satisfies SaleColumns<'discountMinor' | 'taxMinor'>;
}

function tellLine(row: SqlRow, money: (minor: unknown) => string) {
  const qty = quantityText(BigInt(Number(row.qty_scaled)));
  const rate = money(row.unit_price_minor);
  const lineAmount = money(row.line_total_minor);
  return {
    id: row.id,
    line_no: row.line_no,
    product_id: row.product_id ?? null,
    service_id: row.service_id ?? null,
    qty,
    qty_exact: qty,
    rate,
    rate_exact: rate,
    amount: lineAmount,
    amount_exact: lineAmount,
    discount: money(row.discount_minor),
    tax_amount: money(row.tax_minor),
  };
}
