import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { exactToNumber, qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { Replaced } from '../../../packages/database/posting/instead.ts';
import { localStockOnHandScaled } from '../../../packages/database/posting/stock-on-hand.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { postJournalEntry } from '../accounts/journal.ts';
import { checkPeriod } from '../accounts/periods.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { moneyWriter } from '../amounts.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import { nextNumber } from '../document-numbers.ts';
import { entriesOf, type Posted } from '../documents.ts';
import { type LedgerCall, stamp } from '../feed.ts';
import { editMaster } from '../masters.ts';
import { keepDocument, type OwnDocument, ownList, readOwn, repeatedOwn, voidOwn } from '../own-documents.ts';
import type { Reversal } from '../reversals.ts';
import { deliveredThen } from '../sales/delivered-goods.ts';
import type { Voided } from '../voids.ts';
import { changeCounted, forgetCount, keepCount } from './counts.ts';
import { correctPrice } from './past-costs.ts';
import { deliveredGoods, mainPlace, stockThen } from './stock.ts';
import { costedLines, costNow, unitCostOf } from './stock-cost.ts';
import { moveStock, needPlace, publishMovements, readGoods, worthOf } from './stock-moves.ts';
import { needOpening, type StockOpening, stockOpening } from './stock-openings.ts';

/** What such goods cost, where this adjustment was the first to say so. Who enters it rightly may have typed that wrongly, too. */
interface FirstCosts {
  readonly costs: Readonly<Record<string, number>>;
}

/** Stock that was counted, found, broken or lost. */
export interface StockAdjustment {
  readonly id: string;
  readonly date: string;
  readonly reason?: string | null | undefined;
  readonly placeId?: string | undefined;
  /** When it was counted or changed, if not now: a device stamp. */
  readonly countedAt?: string | undefined;
  /** The return with which these goods came back, damaged. */
  readonly returnId?: string;
  /** Corrects a wrongly typed opening stock, on the day of that stock. Nothing was found or lost. */
  readonly isOpening?: boolean | undefined;
  /** In whose place it stands. */
  readonly replaces?: Replaced | undefined;
  readonly items: readonly AdjustedItem[];
}

interface AdjustedItem {
  readonly productId: string;
  /** What is there, or by how much it changed. */
  readonly counted?: string | number | undefined;
  readonly delta?: string | number | undefined;
  /** What the book said when it was counted. If that has changed, the count is refused. */
  readonly expected?: string | number | undefined;
  /** The cost of each added unit, where the product has none yet. */
  readonly unitCostMinor?: number | undefined;
  /** A gift of the supplier, which comes in at no cost. */
  readonly isFree?: boolean;
}

interface Content {
  readonly warehouse_id: string;
  readonly reason: string | null;
  readonly is_opening?: boolean;
  /** Devices add up what counts have found. */
  readonly is_count?: boolean;
  readonly items: readonly {
    readonly product_id: string;
    readonly product_name: string;
    readonly qty_delta: string;
    readonly unit_cost_minor: number;
    /** Nobody had entered them: they were there when the book began. */
    readonly is_first?: boolean;
  }[];
}

export function postStockAdjustment(call: LedgerCall, adjustment: StockAdjustment): Posted {
  const { id, reason = null, placeId = mainPlace(call), isOpening, items } = adjustment;
  const asked = {
    date: adjustment.date,
    reason,
    placeId: adjustment.placeId ?? null,
    items,
    ...(isOpening && { isOpening }),
  };
  if (repeatedOwn(call, 'stock_adjustment', id, asked)) return { id, replayed: true };
  const openings = new Map(isOpening ? items.map((item) => [item.productId, needOpening(call, item.productId)]) : []);
  const [first] = [...openings.values()].sort((one, other) => one.date.localeCompare(other.date));
  const date = first ? reversalDay(call, first.date) : adjustment.date;
  checkPeriod(call, date);
  needPlace(call, placeId);

  const isCount = items.some(({ counted }) => counted !== undefined);
  const { returnId: source } = adjustment;
  const counted = new Set<string>();
  const take = costedLines(call, source);
  const countable =
    adjustment.date < call.today ? countableThen(call, placeId, adjustment.date) : countableNow(call, placeId);
  const costs: Record<string, number> = {};
  const { costs: wrongCosts = {} } = adjustment.replaces ? readDetails<FirstCosts>(call, adjustment.replaces.id) : {};
  const lines = items.map((item) => {
    const { productId } = item;
    if (counted.has(productId)) refuse(422, 'REPEATED_PRODUCT', 'Name each product once.');
    counted.add(productId);
    const goods = readGoods(call, productId);
    if (!goods.isCounted) refuse(422, 'STOCK_NOT_KEPT', ['No stock is kept of {name}.', { name: goods.name }]);
    const qty = changeOf(call, item, countable(productId));
    const shelf = { productId, placeId };
    const line = { ...shelf, name: goods.name, qty };
    const opening = openings.get(productId);
    if (opening) {
      const { unitCostMinor } = opening;
      return { ...line, unitCostMinor, valueMinor: worthOf(unitCostMinor, qty) };
    }
    if (qty < 0n) return { ...line, ...take(shelf, -qty) };
    if (item.isFree || qty === 0n) return { ...line, unitCostMinor: 0, valueMinor: 0 };
    // A typed cost counts only if the product has none yet. Then it is its cost price, also for what was sold before. Where
    // some were bought, it waits: that purchase may have been a mistake.
    const wrong = wrongCosts[productId];
    const isKnown = goods.isPriced && goods.unitCostMinor > 0 && goods.unitCostMinor !== wrong;
    const typed = isKnown ? 0 : (item.unitCostMinor ?? 0);
    if (typed > 0) {
      costs[productId] = typed;
      editMaster(call, 'product', productId, { cost_price_minor: typed });
    }
    if (typed > 0 && wrong) correctPrice(call.book, productId, wrong, typed);
    const last = goods.unitCostMinor || typed;
    const worth = costNow(call, shelf, { kind: 'changed', qty });
    const isCosted = worth !== 0n || last > 0;
    return {
      ...line,
      unitCostMinor: isCosted ? unitCostOf(worth, qty) : null,
      valueMinor: exactToNumber(worth, 'A cost'),
    };
  });
  const sumOf = (some: typeof lines) => some.reduce((total, { valueMinor }) => total + valueMinor, 0);
  const value = sumOf(lines);
  // Goods that a till sold before they were entered count as opening stock when they are found, not as income.
  const entered = lines.filter(({ productId, qty }) => isOpening || (qty > 0n && isUnentered(call, productId)));
  const opened = sumOf(entered);
  const isPosted = value !== 0 || opened !== 0;
  const number = nextNumber(call, 'ADJ');
  moveStock(call, { type: 'stock_adjustment', id, date, movementType: 'adjustment' }, lines);
  for (const { productId, counted } of items) {
    if (counted === undefined) continue;
    const qty = qtyToScaled(counted) + countable(productId).delivered;
    const isFirst = entered.some((line) => line.productId === productId);
    keepCount(call, { sourceId: id, productId, placeId, day: date, qty, countedAt: adjustment.countedAt, isFirst });
  }
  for (const { productId, ...line } of lines) changeOpening(call, openings.get(productId), line);
  keepDocument<Content>(call, {
    id,
    kind: 'stock_adjustment',
    number,
    date,
    // The return or count that this belongs to, or the opening stock if it is a single one.
    sourceId: source ?? (openings.size === 1 ? first?.sourceId : null),
    totalMinor: value,
    // Without a value there is nothing to post.
    status: isPosted ? 'posted' : 'committed',
    asked,
    content: {
      warehouse_id: placeId,
      reason,
      ...(isOpening && { is_opening: true }),
      ...(isCount && { is_count: true }),
      items: lines.map((line) => ({
        product_id: line.productId,
        product_name: line.name,
        qty_delta: quantityText(line.qty),
        unit_cost_minor: line.unitCostMinor ?? 0,
        ...(!isOpening && entered.includes(line) && { is_first: true }),
      })),
    },
  });
  if (isCount) keepDetails(call, id, { counted_at: adjustment.countedAt ?? stamp(call) });
  if (Object.keys(costs).length > 0) keepDetails(call, id, { costs } satisfies FirstCosts);
  if (isPosted) {
    const on = (account: string, minor: number) => ({ account, [minor > 0 ? 'debit' : 'credit']: Math.abs(minor) });
    const sides = [
      on(AccountCode.Inventory, value),
      on(AccountCode.OpeningBalanceEquity, -opened),
      on(AccountCode.InventoryAdjustment, opened - value),
    ];
    postJournalEntry(call, {
      date,
      reference: number,
      memo: reason,
      source: { type: 'stock_adjustment', id },
      lines: value < 0 ? sides.reverse() : sides,
    });
  }
  return { id, replayed: false };
}

/**
 * Whether somebody has entered by hand what was found or is gone. A wrong count is put right by the next one; what came with an opening
 * stock, a return or a medicine's lot, where that was entered.
 */
export const isOwnChange = ({ book }: Pick<LedgerCall, 'book'>, id: string): boolean =>
  book.get(
    `SELECT 1 FROM server_counts WHERE source_id = ?1 UNION ALL SELECT 1 FROM server_medicine_lots WHERE id = ?1
     UNION ALL SELECT 1 FROM server_pharmacy_records WHERE id = ?1
     UNION ALL SELECT 1 FROM server_documents WHERE id = ?1 AND (source_id IS NOT NULL OR content ->> 'is_opening')`,
    [id],
  ) === undefined;

/** Whether a product was sold by its name alone, and none of it has come in yet, but for what was taken back. */
const isUnentered = ({ book, tenant }: LedgerCall, productId: string): boolean =>
  book.get(
    `SELECT 1 FROM products p WHERE p.id = ?1 AND p.negative_stock = 'allow' AND NOT EXISTS (
       SELECT 1 FROM stock_movements m WHERE m.tenant_id = ?2 AND m.product_id = ?1 AND m.qty_delta_scaled > 0
         AND m.movement_type <> 'reversal' AND m.source_type NOT IN ('sale', 'return') AND NOT EXISTS (
           SELECT 1 FROM stock_movements v WHERE v.tenant_id = m.tenant_id AND v.source_type = m.source_type
             AND v.source_id = m.source_id AND v.movement_type = 'reversal'))`,
    [productId, tenant.id],
  ) !== undefined;

interface Countable {
  /** What a count should find. */
  readonly there: bigint;
  /** What has left with an order stands in the stock until its invoice, and isn't there to be counted. */
  readonly delivered: bigint;
}

const countableNow =
  (call: LedgerCall, placeId: string) =>
  (productId: string): Countable => {
    const delivered = deliveredGoods(call, productId, placeId);
    return { there: localStockOnHandScaled(call.book, productId, placeId) - delivered, delivered };
  };

/** The same for who enters a count of an earlier day. */
export function countableThen(call: LedgerCall, placeId: string, day: string): (productId: string) => Countable {
  const [stock, gone] = [stockThen(call, placeId, day), deliveredThen(call, placeId, day)];
  return (productId) => {
    const delivered = gone.get(productId) ?? 0n;
    return { there: (stock.get(productId) ?? 0n) - delivered, delivered };
  };
}

function changeOf(
  call: LedgerCall,
  { productId, counted, delta, expected }: AdjustedItem,
  { there }: Countable,
): bigint {
  if ((counted === undefined) === (delta === undefined)) {
    refuse(422, 'BAD_QTY', 'Give either the counted quantity or the change of each product.');
  }
  if (counted === undefined) return qtyToScaled(delta) || refuse(422, 'BAD_QTY', 'A change of zero changes nothing.');
  const now = qtyToScaled(counted);
  if (now < 0n) refuse(422, 'BAD_QTY', 'A count is zero or more.');
  if (expected !== undefined && qtyToScaled(expected) !== there) {
    refuse(409, 'STOCK_MOVED', [
      'Something was sold or bought since you began to count: {names}. The counts have followed it: check them, then save again.',
      { names: readGoods(call, productId).name },
    ]);
  }
  return now - there;
}

export function reverseStockAdjustment(call: LedgerCall, id: string, reversal: Reversal = {}): Voided {
  const adjustment = readOwn<Content>(call, 'stock_adjustment', id);
  if (adjustment.status === 'void') return voidOwn(call, adjustment, reversal);
  const { items, is_opening: isOpening } = adjustment.content;
  // Nobody has counted, and no opening stock was typed wrongly.
  forgetCount(call.book, id);
  for (const { product_id, qty_delta, unit_cost_minor } of isOpening ? items : []) {
    const qty = -qtyToScaled(qty_delta);
    changeOpening(call, stockOpening(call, product_id), { qty, valueMinor: worthOf(unit_cost_minor, qty) });
  }
  const voided = voidOwn(call, adjustment, reversal);
  publishMovements(call, 'stock_count', id);
  return voided;
}

/** `posted` is what an adjustment posts of it. */
function changeOpening(
  call: LedgerCall,
  opening: StockOpening | undefined,
  { qty, valueMinor }: { readonly qty: bigint; readonly valueMinor: number },
): void {
  if (!opening) return;
  changeCounted(call.book, opening, { posted: { qty, costMinor: BigInt(valueMinor) } });
}

export const ADJUSTMENTS = ownList(
  'stock_adjustment',
  (call) => (adjustment: OwnDocument<Content>) => tellAdjustment(call, adjustment),
  {
    search: ['r.number', "r.content ->> 'reason'"],
    totals: {
      recorded: "COALESCE(SUM(r.status <> 'void'), 0)",
      moved: `COALESCE(SUM(iif(r.status = 'void', 0, (
        SELECT SUM(CAST(ROUND((item.value ->> 'qty_delta') * ${QTY_SCALE}) AS INTEGER)) FROM json_each(r.content, '$.items') item
      ))), 0)`,
    },
  },
);

/** A page of stock adjustments with the totals of all pages, or the latest ones if no page is asked for. */
export function listStockAdjustments(call: ReadCall, asked: Parameters<typeof ADJUSTMENTS.page>[1] = {}) {
  if (asked.page === undefined) return ADJUSTMENTS.rows(call, asked);
  const { totals, ...page } = ADJUSTMENTS.page(call, asked);
  const moved = quantityText(BigInt(totals?.moved ?? 0));
  return { ...page, recorded: totals?.recorded ?? 0, net_qty: moved };
}

/** A stock adjustment with its lines. */
export function readStockAdjustment(call: LedgerCall, id: string) {
  const adjustment = readOwn<Content>(call, 'stock_adjustment', id);
  const money = moneyWriter(call);
  return {
    ...tellAdjustment(call, adjustment),
    entry_id: entriesOf(call, 'stock_adjustment', id)[0] ?? null,
    items: adjustment.content.items.map((item) => ({ ...item, unit_cost: money(item.unit_cost_minor) })),
  };
}

function tellAdjustment(call: LedgerCall, { id, number, date, status, totalMinor, content }: OwnDocument<Content>) {
  return {
    id,
    adjustment_no: number,
    date,
    adjustment_date: date,
    status,
    warehouse_id: content.warehouse_id,
    reason: content.reason,
    value: moneyWriter(call)(totalMinor),
    stands_alone: isOwnChange(call, id),
    line_count: content.items.length,
    net_qty: quantityText(sum(content.items.map((item) => qtyToScaled(item.qty_delta)))),
  };
}
