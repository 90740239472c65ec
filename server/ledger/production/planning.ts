/*
 * Plans what to buy or make up to a horizon and stores the outcome as a run with its requirements.
 * Needs come from customer orders and open production orders; purchases and unfinished production
 * count against them. The items are taken from finished goods down to parts, because a planned
 * production adds its materials to the same list of needs that later items read. Quantities are
 * ten-thousandths throughout and change scale only when stored or told.
 */
import { insert } from '../../../packages/database/insert.ts';
import { qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import type { Call } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import { dayText } from '../day-text.ts';
import type { LedgerCall } from '../feed.ts';
import { openPurchaseLines } from '../purchases/purchase-orders.ts';
import { type CustomerOrderKind, findOrder } from '../sales/customer-orders.ts';
import { invoicedOf } from '../sales/order-invoices.ts';
import { mainPlace, stockOnHand } from '../stock/stock.ts';
import { materialsFor } from './boms.ts';
import { componentsOf, FINER } from './production-orders.ts';

/** Goods that are needed, or expected, on a day. Quantities are ten-thousandths. */
interface Flow {
  /**
   * Also the key by which planMaterials gathers the flows of an item.
   */
  readonly productId: string;
  readonly qty: bigint;
  readonly date: string;
}

/**
 * What has to be bought or made until a day, so that every order can be kept: what is needed and what must never run out, less
 * what is there and what is coming. What is to be made needs its own materials. Nothing is ordered.
 */
export function planMaterials(call: Call, horizonDays: number) {
  const { book, tenant, today } = call;
  const end = shift(today, { days: horizonDays });
  // There is no lower bound, so overdue needs and late deliveries count too. The last day of the
  // horizon is included.
  const soon = ({ date }: Flow) => date <= end;
  const needs = [...orderedGoods(call), ...componentNeeds(call)].filter(soon);
  const coming = [...openPurchaseLines(call), ...unfinishedGoods(call)].filter(soon);
  const onHand = stockOnHand(call, mainPlace(call));
  const boms = activeBoms(call);

  const run = { id: uuidv7(), run_date: today, horizon_end: end, status: 'completed' };
  insert(book, 'mrp_runs', { ...run, tenant_id: tenant.id });
  const [requirements, planned]: [object[], object[]] = [[], []];
  // The order matters: a part that came before its product would be planned without the materials
  // pushed at the end of the round.
  for (const item of plannedItems(call, boms)) {
    const mine = ({ productId }: Flow) => productId === item.id;
    const [wanted, expected] = [needs.filter(mine), coming.filter(mine)];
    const there = onHand.get(item.id)?.everywhere ?? 0n;
    const total = (flows: readonly Flow[]) => sum(flows.map(({ qty }) => qty));
    // With 100 wanted, 20 to keep, 50 there and 30 coming, 40 are missing.
    const missing = total(wanted) + item.safety - there - total(expected);
    // An item that is wanted but covered still gets a requirement, with nothing suggested. One
    // that nobody wants appears only when it falls below its safety stock.
    if (wanted.length === 0 && missing <= 0n) continue;
    const suggested = missing > 0n ? lotOf(item, missing) : 0n;
    // Safety stock is taken off beforehand, so the day found is the one on which it would be
    // touched, not the one on which the shelf is empty.
    const due = firstShortage(today, there - item.safety, wanted, expected);
    const row = {
      id: uuidv7(),
      product_id: item.id,
      requirement_date: due,
      gross_requirement: total(wanted),
      on_hand: there,
      inbound: total(expected),
      safety_stock: item.safety,
      net_requirement: missing > 0n ? missing : 0n,
      suggested_order_qty: suggested,
    };
    // Splits off what isn't a quantity, so that the rest can be turned into columns and texts by
    // name. A quantity added to the row needs a column with its name and _scaled.
    const { id, product_id, requirement_date, ...amounts } = row;
    insert(book, 'mrp_requirements', {
      id,
      product_id,
      requirement_date,
      tenant_id: tenant.id,
      mrp_run_id: run.id,
      ...Object.fromEntries(Object.entries(amounts).map(([name, qty]) => [`${name}_scaled`, Number(qty) * FINER])),
    });
    const texts = Object.fromEntries(Object.entries(amounts).map(([name, qty]) => [name, quantityText(qty)]));
    requirements.push({ id, product_id, product_name: item.name, requirement_date, ...texts });
    if (suggested === 0n) continue;

    const bom = boms.get(item.id);
    // The later of the two days, so nothing starts in the past: goods due in 5 days that take 14
    // start today.
    const start = [shift(due, { days: -item.leadDays }), today].sort().at(-1) ?? today;
    planned.push({
      id,
      product_id,
      product_name: item.name,
      quantity: quantityText(suggested),
      start_date: start,
      due_date: due,
      kind: bom ? 'make' : 'buy',
      bom_id: bom?.id ?? null,
    });
    // Goods without an active bill of materials are bought, so they need no materials.
    if (!bom) continue;
    // Takes the suggested lot and not just what is missing, since the whole lot is made. The
    // materials have to be there on the day the work starts.
    for (const [productId, qty] of materialsFor(call, bom, suggested)) needs.push({ productId, qty, date: start });
  }
  recordChange(call, {
    entity: 'mrp_run',
    id: run.id,
    action: 'create',
    reference: `${dayText(today)} – ${dayText(end)}`,
  });
  return { run, requirements, planned_orders: planned };
}

interface Item {
  readonly id: string;
  readonly name: string;
  /** What must always be there. */
  readonly safety: bigint;
  /**
   * Days between start and due date, for making as well as for buying.
   */
  readonly leadDays: number;
  /**
   * Zero sets no least quantity.
   */
  readonly smallest: bigint;
  /**
   * Zero means that any quantity will do.
   */
  readonly multiple: bigint;
}

/** All goods, each after what it goes into. */
function plannedItems(call: LedgerCall, boms: ReadonlyMap<string, SqlRow>): Item[] {
  // The sort at the end keeps items of equal depth in the order of the query, by name and then id.
  const depth = depths(call, boms);
  // Brings the finer scale of the policies down to ten-thousandths, dropping any remainder. Items
  // without a policy get zero.
  const scaled = (value: unknown) => BigInt(Number(value ?? 0)) / BigInt(FINER);
  return call.book
    .all(
      `SELECT p.id, p.name, p.reorder_level_scaled, m.lead_time_days, m.safety_stock_scaled, m.lot_size_scaled,
         m.lot_multiple_scaled, m.min_order_qty_scaled
       FROM products p LEFT JOIN mrp_item_policies m ON m.product_id = p.id AND m.active = 1
       WHERE p.tenant_id = ? AND p.track_stock = 1 AND p.active = 1 AND p.sync_state <> 'deleted' ORDER BY p.name, p.id`,
      [call.tenant.id],
    )
    .map((row) => {
      // The lot size goes before the least order quantity, which counts only where there is no lot
      // size.
      const [lot, least] = [scaled(row.lot_size_scaled), scaled(row.min_order_qty_scaled)];
      // Without one, the reorder level of the product stands in; it is used as it is, without
      // dividing by FINER.
      const safety = scaled(row.safety_stock_scaled);
      return {
        id: String(row.id),
        name: String(row.name),
        safety: safety || BigInt(Number(row.reorder_level_scaled ?? 0)),
        leadDays: Number(row.lead_time_days ?? 0),
        smallest: lot || least,
        multiple: scaled(row.lot_multiple_scaled),
      };
    })
    .sort((one, other) => (depth.get(one.id) ?? 0) - (depth.get(other.id) ?? 0));
}

/**
 * Gives each component the length of the longest way down to it. If a bag takes thread and a sack,
 * and the sack takes thread, the sack gets 1 and the thread 2, so thread is planned after both.
 * Products that go into nothing are left out and count as 0.
 */
function depths({ book }: LedgerCall, boms: ReadonlyMap<string, SqlRow>): ReadonlyMap<string, number> {
  const depth = new Map<string, number>();
  const parts = new Map(
    book
      .all('SELECT bom_id, json_group_array(component_product_id) AS ids FROM bom_lines GROUP BY bom_id')
      .map(({ bom_id, ids }) => [String(bom_id), JSON.parse(String(ids)) as string[]]),
  );
  // One round for each bill of materials is enough, as none leads back to itself; mostly a few are.
  let isDone = false;
  for (let round = 0; round < boms.size && !isDone; round++) {
    isDone = true;
    for (const [product, bom] of boms) {
      const below = (depth.get(product) ?? 0) + 1;
      for (const id of parts.get(String(bom.id)) ?? []) {
        // A depth only grows; a shorter way to the same part must not pull it up before something
        // that needs it.
        if ((depth.get(id) ?? 0) >= below) continue;
        depth.set(id, below);
        isDone = false;
      }
    }
  }
  return depth;
}

/**
 * Raises to the smallest quantity first and then up to a full multiple: 40 missing with a smallest
 * of 50 and a multiple of 12 gives 60.
 */
function lotOf({ smallest, multiple }: Item, missing: bigint): bigint {
  const qty = missing > smallest ? missing : smallest;
  return multiple > 0n && qty % multiple !== 0n ? (qty / multiple + 1n) * multiple : qty;
}

/** The first day on which less is there than is needed. */
function firstShortage(today: string, spare: bigint, wanted: readonly Flow[], expected: readonly Flow[]): string {
  // Days with a need are enough, as deliveries in between only help. Overdue needs have no day of
  // their own here but count from today on.
  const days = [today, ...wanted.map(({ date }) => date)].filter((date) => date >= today).sort();
  const until = (day: string, flows: readonly Flow[]) =>
    sum(flows.filter(({ date }) => date <= day).map(({ qty }) => qty));
  // With 5 to spare and 4 wanted on each of two days, the second is the first short one, as 5 is
  // less than 8. If no day is short, the last one is told.
  return days.find((day) => spare + until(day, expected) < until(day, wanted)) ?? days.at(-1) ?? today;
}

function activeBoms({ book, tenant }: LedgerCall): ReadonlyMap<string, SqlRow> {
  // A product may have active versions under several codes. The map keeps the last row for a
  // product, so the descending order lets the first code win.
  const rows = book.all("SELECT * FROM boms WHERE tenant_id = ? AND status = 'active' ORDER BY code DESC", [tenant.id]);
  return new Map(rows.map((bom) => [String(bom.product_id), bom]));
}

/** Ordered goods are in the stock until their invoice. */
const orderedGoods = (call: LedgerCall): Flow[] =>
  call.book
    .all(
      `SELECT id, kind FROM server_documents
       WHERE kind IN ('customer_po', 'sales_order') AND status NOT IN ('Draft', 'Closed', 'Invoiced', 'Cancelled')`,
    )
    .flatMap(({ id, kind }) => {
      const order = findOrder(call, kind as CustomerOrderKind, String(id));
      const invoiced = invoicedOf(call, order);
      // Only what is not invoiced yet is still needed: of 10 ordered with 4 invoiced, 6 remain.
      return order.content.lines.map((line) => ({
        productId: line.product_id,
        qty: qtyToScaled(line.qty) - (invoiced.get(line.id)?.qty ?? 0n),
        date: order.content.expected_date ?? order.date,
      }));
    })
    .filter(({ qty }) => qty > 0n);

/**
 * Gives both sides of the work under way, the components still to be issued and the goods still to
 * come, so the two must go by the same statuses.
 */
const openOrders = ({ book, tenant }: LedgerCall) =>
  book.all("SELECT * FROM production_orders WHERE tenant_id = ? AND status IN ('planned', 'released', 'in_progress')", [
    tenant.id,
  ]);

/**
 * Components issued in full or beyond the need are left out, so too much for one order doesn't
 * lessen the need of another.
 */
const componentNeeds = (call: LedgerCall): Flow[] =>
  openOrders(call).flatMap((order) =>
    componentsOf(call, String(order.id))
      .filter(({ required, issued }) => required > issued)
      .map(({ productId, required, issued }) => ({
        productId,
        qty: required - issued,
        date: String(order.planned_start),
      })),
  );

/**
 * Counts what is not completed yet as coming on the planned last day, so that a new run doesn't
 * suggest the same goods again.
 */
const unfinishedGoods = (call: LedgerCall): Flow[] =>
  openOrders(call).map((order) => ({
    productId: String(order.product_id),
    qty: BigInt(Number(order.planned_qty_scaled)) - BigInt(Number(order.completed_qty_scaled)),
    date: String(order.planned_end),
  }));
