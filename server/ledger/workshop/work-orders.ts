import { calculatePurchaseLine } from '../../../packages/accounting-core/calculators/purchase-line.ts';
import { labourTaxCode } from '../../../packages/accounting-core/tax-review.ts';
import { insert } from '../../../packages/database/insert.ts';
import { exactToNumber, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import type { WorkOrder, WorkOrderRow } from '../../../public/modules/workshop/rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { WORK_ORDER_STEPS, type WorkOrderStatus } from '../../../public/shared/work-orders.ts';
import { recordChange } from '../../business/audit.ts';
import { listOf } from '../../http/list.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { majorText, minorOf, priceOf } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { findPractitioner } from '../jobs/practitioners.ts';
import { liveProduct, needUsualRate } from '../products.ts';
import { tell } from '../record.ts';
import { type BillBody, billingsOf, billSource, billTerms } from '../sales/billing.ts';
import { keepTaxOfLines } from '../sales/returnable.ts';
import { UNTAXED } from '../sales/sale-references.ts';
import { type EnteredLine, priceWork } from '../sales/work-line.ts';
import { findService } from '../services.ts';
import { needPlace } from '../stock/stock-moves.ts';
import { taxRates, taxRuleOn } from '../tax/tax-rates.ts';
import { changeVersion, needLatest } from '../versions.ts';
import { activeAsset } from './customer-assets.ts';

/**
 * Work on a customer's asset, from its estimate on. It posts nothing until it is completed and billed: then one sale takes its
 * parts out of the stock. Its terms stay as they were saved; other terms are another order, which replaces it.
 */
export interface NewWorkOrder {
  readonly title: string;
  readonly asset_id: string;
  readonly staff_id?: string | undefined;
  readonly parts: readonly NewLine[];
  readonly labour: readonly NewLine[];
  readonly replaces_card_id?: string | undefined;
  readonly correction_reason?: string | undefined;
}

interface NewLine extends EnteredLine {
  /** The id of the product or the service. */
  readonly id: string;
}

/** All work orders; first those that somebody still has to do with. */
export const WORK_ORDERS = listOf(
  'server_work_orders',
  {
    columns: `r.*, a.identity AS asset_identity, a.customer_id, p.display_name AS customer_name, s.name AS staff_name,
      (SELECT i.status FROM server_billings b JOIN sales i ON i.id = b.sale_id
       WHERE b.kind = 'work_order' AND b.source_id = r.id ORDER BY b.rowid DESC LIMIT 1) AS billing_status`,
    join: `JOIN server_customer_assets a ON a.id = r.asset_id JOIN parties p ON p.id = a.customer_id
      LEFT JOIN server_practitioners s ON s.id = r.staff_id`,
    search: ['r.title', 'a.identity', 'p.display_name', 's.name'],
    order: "r.status IN ('invoiced', 'cancelled'), r.created_at DESC, r.rowid DESC",
  },
  () =>
    (row): ReadAs<WorkOrderRow> =>
      tell(row, 'id version title customer_name asset_identity staff_name status billing_status'),
);

const findOrder = (call: LedgerCall, id: string): SqlRow =>
  WORK_ORDERS.find(call, id) ?? refuse(404, 'WORK_ORDER_NOT_FOUND', 'There is no such work order.');

const linesOf = ({ book }: LedgerCall, id: string): SqlRow[] =>
  book.all(
    `SELECT l.*, COALESCE(s.taxable, p.tax_class <> 'zero', 1) AS taxable FROM server_work_order_lines l
     LEFT JOIN server_services s ON s.id = l.service_id LEFT JOIN server_products p ON p.id = l.product_id
     WHERE l.work_order_id = ? ORDER BY l.line_no`,
    [id],
  );

const netOf = (lines: readonly SqlRow[]): number => lines.reduce((total, line) => total + Number(line.net_minor), 0);
const taxableOf = (lines: readonly SqlRow[]): number => netOf(lines.filter(({ taxable }) => taxable === 1));

const sourceOf = ({ id, title }: SqlRow) => ({ kind: 'work_order', id: String(id), name: String(title) });

export function readWorkOrder(call: LedgerCall, id: string) {
  const order = findOrder(call, id);
  const lines = linesOf(call, id);
  const told = (kind: 'product_id' | 'service_id') =>
    lines
      .filter((line) => line[kind] !== null)
      .map((line) => ({
        id: line[kind],
        taxable: line.taxable === 1,
        ...tell(line, 'name quantity unit_minor discount_minor net_minor'),
      }));
  const sale = billingsOf(call, sourceOf(order)).at(-1);
  return {
    ...tell(order, 'id version title status status_reason approval_reference asset_id staff_id staff_name'),
    ...tell(order, 'replaces_card_id correction_reason'),
    asset: { identity: order.asset_identity, customer_name: order.customer_name },
    currency: call.tenant.currency,
    net_minor: String(netOf(lines)),
    taxable_minor: String(taxableOf(lines)),
    terms: { parts: told('product_id'), labour: told('service_id') },
    billing: sale && { sale_id: sale.id, ...tell(sale, 'invoice_no status total_minor') },
  } satisfies ReadAs<WorkOrder>;
}

export function addWorkOrder(call: Call, id: string, order: NewWorkOrder): void {
  const { title, asset_id, staff_id = null, replaces_card_id = null, correction_reason = null } = order;
  const lines = [
    ...order.parts.map((line) => lineOf({ product_id: line.id }, String(liveProduct(call, line.id).name), line)),
    ...order.labour.map((line) => lineOf({ service_id: line.id }, serviceName(call, line.id), line)),
  ];
  for (const { id: part } of order.parts) needUsualRate(liveProduct(call, part));
  if (lines.length === 0) refuse(422, 'NO_LINES', 'Add at least one labour or part line.');
  exactToNumber(BigInt(netOf(lines)), 'The order');
  activeAsset(call, asset_id);
  if (staff_id) findPractitioner(call, staff_id);
  if (replaces_card_id) needReplaceable(call, replaces_card_id);
  insert(call.book, 'server_work_orders', {
    id,
    title,
    asset_id,
    staff_id,
    replaces_card_id,
    correction_reason,
    created_at: call.now.toISOString(),
  });
  for (const [at, line] of lines.entries()) {
    insert(call.book, 'server_work_order_lines', { work_order_id: id, line_no: at + 1, ...line });
  }
  recordChange(call, { entity: 'work_order', id, action: 'create', after: { title, replaces_card_id } });
}

function lineOf(item: SqlRow, name: string, line: NewLine) {
  const { qtyScaled, netMinor } = priceWork(name, line);
  return {
    ...item,
    name,
    quantity_scaled: exactToNumber(qtyScaled, 'A quantity'),
    unit_minor: line.priceMinor,
    discount_minor: line.discountMinor,
    net_minor: netMinor,
  };
}

const serviceName = (call: LedgerCall, id: string): string =>
  findService(call, id)?.name ??
  refuse(422, 'SERVICE_NOT_FOUND', 'One of the services is not in the list of this business.');

const isOver = (call: LedgerCall, order: SqlRow): boolean =>
  order.status === 'cancelled' || billingsOf(call, sourceOf(order)).at(-1)?.status === 'void';

/** Refuses to replace an order that isn't over, or was replaced already by one that goes on: no work must be billed twice. */
function needReplaceable(call: LedgerCall, id: string): void {
  const order = findOrder(call, id);
  const title = String(order.title);
  if (!isOver(call, order)) {
    refuse(409, 'WORK_ORDER_OPEN', ['Cancel {title} first, or take back its sale.', { title }]);
  }
  const later = call.book.all(
    `WITH RECURSIVE later (id) AS (
       SELECT id FROM server_work_orders WHERE replaces_card_id = ?
       UNION SELECT o.id FROM server_work_orders o JOIN later ON o.replaces_card_id = later.id
     ) SELECT o.* FROM server_work_orders o JOIN later ON later.id = o.id`,
    [id],
  );
  const present = later.find((one) => !isOver(call, one));
  if (!present) return;
  refuse(409, 'WORK_ORDER_REPLACED', [
    '{title} is replaced already, by {other}.',
    { title, other: String(present.title) },
  ]);
}

interface Step {
  readonly expected_version: number;
  readonly status: WorkOrderStatus;
  readonly reason: string;
  readonly approval_reference?: string | undefined;
}

export function moveWorkOrder(call: Call, id: string, { expected_version: seen, status, reason, ...step }: Step) {
  const order = findOrder(call, id);
  needLatest(order.title, Number(order.version), seen);
  if (!WORK_ORDER_STEPS[order.status as WorkOrderStatus].includes(status)) {
    refuse(
      409,
      'WORK_ORDER_STEP',
      'This work order can’t take that step now. Open it again and choose one of the steps that it offers.',
    );
  }
  const { approval_reference = null } = status === 'approved' ? step : order;
  if (status === 'approved' && !approval_reference) {
    refuse(422, 'NO_APPROVAL', 'Enter the approval reference of the customer.');
  }
  changeOrder(call, order, { status, status_reason: reason, approval_reference }, reason);
  return readWorkOrder(call, id);
}

interface Bill extends BillBody {
  readonly expected_version: number;
  readonly expected_net: string;
  readonly warehouse_id?: string | undefined;
  readonly keeps_count?: boolean | null | undefined;
}

/** Bills completed work as one sale on credit, with its labour and its parts. */
export function billWorkOrder(call: Call, id: string, bill: Bill) {
  const order = findOrder(call, id);
  const lines = linesOf(call, id);
  // Whoever asks again for the same invoice is told of it.
  const isBilled = billingsOf(call, sourceOf(order)).some(({ status }) => status !== 'void');
  if (!isBilled) {
    needLatest(order.title, Number(order.version), bill.expected_version);
    if (order.status !== 'completed') {
      refuse(409, 'WORK_ORDER_NOT_COMPLETED', ['Complete {title} first.', { title: String(order.title) }]);
    }
  }
  const { terms, lineTax } = taxOfBill(call, bill, lines);
  const soldLine = (line: SqlRow) => ({
    qty: quantityText(BigInt(Number(line.quantity_scaled))),
    unitPriceMinor: Number(line.unit_minor),
    discountMinor: Number(line.discount_minor),
    ...lineTax(line),
  });
  const billed = billSource(
    call,
    sourceOf(order),
    {
      ...terms,
      customerId: String(order.customer_id),
      warehouseId: bill.warehouse_id && needPlace(call, bill.warehouse_id),
      keepsCount: bill.keeps_count,
      notes: `${order.title} · ${order.asset_identity}`,
      items: lines.flatMap((line) =>
        line.product_id ? [{ productId: String(line.product_id), ...soldLine(line) }] : [],
      ),
      serviceLines: lines.flatMap((line) =>
        line.service_id ? [{ serviceId: String(line.service_id), ...soldLine(line) }] : [],
      ),
    },
    minorOf(call, bill.expected_net),
  );
  if (!isBilled) {
    // Where prices include their tax, each line has its own.
    if ('taxMinor' in terms) keepTaxOfLines(call, billed.sale_id, terms.taxMinor, lines.map(taxablePart));
    changeOrder(call, order, { status: 'invoiced' }, String(billed.invoice_no));
  }
  return { card_id: id, ...billed };
}

/** The day and the tax of a bill. Under the standard code, labour is taxed as services are where they have a tax of their own. */
function taxOfBill(call: LedgerCall, bill: Bill, lines: readonly SqlRow[]) {
  const date = bill.invoice_date;
  const taxed = lines.filter(({ taxable }) => taxable === 1);
  const hasGoods = taxed.some(({ product_id }) => product_id !== null);
  const labour = bill.tax_code === 'STD' ? labourTaxCode(taxRates(call), date, { hasGoods }) : bill.tax_code;
  const hasLabour = taxed.some(({ service_id }) => service_id !== null);
  if (!hasGoods || !hasLabour || labour === bill.tax_code) {
    const tax_code = hasLabour && !hasGoods ? labour : bill.tax_code;
    const { terms, lineTax } = billTerms(
      call,
      { ...bill, tax_code },
      taxed.map(({ net_minor }) => Number(net_minor)),
    );
    return { terms, lineTax: (line: SqlRow) => lineTax(line.taxable === 1) };
  }
  const taxOf = (line: SqlRow) => {
    const taxCode = line.service_id === null ? bill.tax_code : labour;
    const rule = taxRuleOn(call, taxCode, date);
    if (line.taxable !== 1 || !rule) return UNTAXED;
    return { taxCode, taxRatePpm: Number(rule.rate_ppm), priceMode: rule.mode };
  };
  // The two codes have their tax on top alike, or inside: `labourTaxCode` sees to that.
  const isIncluded = taxed.map(taxOf).some(({ taxRatePpm, priceMode }) => taxRatePpm > 0 && priceMode === 'inclusive');
  const taxOn = (line: SqlRow): bigint => {
    const { taxRatePpm, priceMode } = taxOf(line);
    const price = { quantity: '1', unitPriceMinor: BigInt(Number(line.net_minor)), discountBps: 0n };
    return calculatePurchaseLine({ ...price, taxRatePpm: BigInt(taxRatePpm), priceMode }).taxMinor;
  };
  const due = Number(sum(taxed.map(taxOn)));
  const entered = priceOf(call, bill.tax_amount);
  if (entered !== due && !(isIncluded && entered === 0)) {
    const why = 'The tax on parts and labour comes to {tax} on {date}. Enter that tax.';
    refuse(422, 'TAX_MISMATCH', [why, { tax: majorText(call, due), date }]);
  }
  const included = { calculationVersion: 2, priceMode: 'inclusive' } as const;
  return { terms: { saleDate: date, taxCode: bill.tax_code, ...(isIncluded && included) }, lineTax: taxOf };
}

const taxablePart = ({ taxable, net_minor }: SqlRow) => (taxable === 1 ? BigInt(Number(net_minor)) : 0n);

const changeOrder = (call: Call, order: SqlRow, terms: Parameters<typeof changeVersion>[3], reason: string): void =>
  changeVersion(call, { entity: 'work_order', table: 'server_work_orders', name: String(order.title) }, order, terms, {
    seen: undefined,
    reason,
  });
