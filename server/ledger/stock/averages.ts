import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound, sum } from '../../../packages/shared/decimal.ts';

/** Some goods and what they had cost. */
export interface Goods {
  readonly qty: bigint;
  readonly costMinor: bigint;
}

export const costOfSome = ({ qty, costMinor }: Goods, some: bigint): bigint => divRound(costMinor * some, qty);

type Sums = { -readonly [field in keyof Goods]: Goods[field] };

/** A movement of one product, as its average follows it. */
export interface Step {
  readonly id: string;
  readonly placeId: string;
  readonly date: string;
  readonly type: string;
  readonly qty: bigint;
  /** What the book says that it was worth, with the sign of the quantity. */
  readonly worthMinor: bigint;
  /** Whether its goods cost what they came for, whatever else lies there. */
  readonly hasOwnCost: boolean;
  readonly sourceId: string;
  /** The sale, purchase or transfer that a return or a transfer undoes. */
  readonly undone: string | undefined;
}

/** What happened to a product since one of its movements, and what lay on each shelf before. */
export interface History {
  readonly steps: readonly Step[];
  readonly before: ReadonlyMap<string, Goods>;
}

/** What was taken back since is as if it had never been, but for what had gone back of the goods that `broughtBy` names. */
export function readHistory(book: SqliteLike, productId: string, since: number, broughtBy?: string): History {
  const all = book
    .all(
      `SELECT m.id, m.warehouse_id, m.movement_date, m.movement_type, m.qty_delta_scaled, m.total_cost_minor,
         m.source_id, iif(m.source_type IN ('return', 'stock_transfer', 'stock_adjustment'),
           (SELECT source_id FROM server_documents WHERE id = m.source_id), NULL) AS undone
       FROM stock_movements m WHERE m.product_id = ? AND m.rowid >= ? AND m.sync_state <> 'deleted' ORDER BY m.rowid`,
      [productId, since],
    )
    .map(stepOf);
  const shelves = book.all(
    `SELECT warehouse_id, SUM(qty_delta_scaled) AS qty, COALESCE(SUM(total_cost_minor), 0) AS cost FROM stock_movements
     WHERE product_id = ? AND rowid < ? AND sync_state <> 'deleted' GROUP BY warehouse_id`,
    [productId, since],
  );
  const before = new Map(
    shelves.map(({ warehouse_id, qty, cost }) => [
      String(warehouse_id),
      { qty: BigInt(Number(qty)), costMinor: BigInt(Number(cost)) },
    ]),
  );
  const isTakenBack = ({ type, undone }: Step) => type === 'reversal' && (!undone || undone !== broughtBy);
  const [steps, reversals] = [all.filter((step) => !isTakenBack(step)), all.filter(isTakenBack)];
  const undone = new Set(reversals.map(({ sourceId }) => sourceId));
  const known = new Set(steps.map(({ sourceId }) => sourceId));
  for (const { sourceId, placeId, qty, worthMinor } of reversals) {
    if (!known.has(sourceId)) add(at(before, placeId), qty, worthMinor);
  }
  return { steps: steps.filter(({ sourceId }) => !undone.has(sourceId)), before };
}

const stepOf = (row: SqlRow): Step => ({
  id: String(row.id),
  placeId: String(row.warehouse_id),
  date: String(row.movement_date),
  type: String(row.movement_type),
  qty: BigInt(Number(row.qty_delta_scaled)),
  worthMinor: BigInt(Number(row.total_cost_minor ?? 0)),
  hasOwnCost: ['purchase_receipt', 'opening_stock', 'production_receipt'].includes(String(row.movement_type)),
  sourceId: String(row.source_id ?? row.id),
  undone: row.undone ? String(row.undone) : undefined,
});

/**
 * What each movement is worth by the average of its shelf, with the sign of its quantity. What leaves before it comes takes the
 * next that come. Where nothing told a cost but the last that came, and that was wrong, the right one holds.
 */
export function followAverage(
  { steps, before }: History,
  last?: { readonly wrong: Goods; readonly right: Goods },
): ReadonlyMap<string, bigint> {
  const worth = new Map<string, bigint>();
  const left = new Map([...before].map(([place, goods]) => [place, { ...goods }]));
  /** What documents took and brought, as far as it didn't go back. */
  const taken = new Map<string, Sums>();
  const brought = new Map<string, Sums>();

  const shelfAt = (place: string): Sums => at(left, place);
  const own = ({ qty, worthMinor }: Step) => {
    const [moved, cost] = qty < 0n ? [-qty, -worthMinor] : [qty, worthMinor];
    return last && cost === costOfSome(last.wrong, moved) ? costOfSome(last.right, moved) : cost;
  };

  const leaves = (step: Step, from: number): bigint => {
    if (step.type === 'reversal') return own(step);
    if (step.undone) return partOf(brought, step.undone, -step.qty) ?? own(step);
    const shelf = shelfAt(step.placeId);
    for (let next = from; shelf.qty < -step.qty; next++) {
      next = steps.findIndex(
        (one, place) => place >= next && one.placeId === step.placeId && one.hasOwnCost && !worth.has(one.id),
      );
      const early = steps[next];
      if (!early) break;
      pass(early, next);
    }
    return averageOf([shelf], -step.qty) ?? own(step);
  };

  const comes = (step: Step): bigint => {
    if (step.hasOwnCost || step.worthMinor === 0n || step.type === 'reversal') return step.worthMinor;
    if (step.type === 'adjustment' && !step.undone) {
      return averageOf([shelfAt(step.placeId)], step.qty) ?? averageOf([...left.values()], step.qty) ?? own(step);
    }
    return partOf(taken, step.type === 'transfer' ? step.sourceId : String(step.undone), step.qty) ?? own(step);
  };

  const pass = (step: Step, place: number): void => {
    if (worth.has(step.id)) return;
    const isOut = step.qty < 0n;
    const value = isOut ? -leaves(step, place + 1) : comes(step);
    worth.set(step.id, value);
    add(shelfAt(step.placeId), step.qty, value);
    add(at(isOut ? taken : brought, step.sourceId), isOut ? -step.qty : step.qty, isOut ? -value : value);
  };
  for (const [place, step] of steps.entries()) pass(step, place);
  return worth;
}

function at(all: Map<string, Sums>, key: string): Sums {
  const goods = all.get(key) ?? { qty: 0n, costMinor: 0n };
  all.set(key, goods);
  return goods;
}

function add(goods: Sums, qty: bigint, costMinor: bigint): void {
  goods.qty += qty;
  goods.costMinor += costMinor;
}

/** What a quantity costs on average; nothing where there is no cost to tell it by. */
function averageOf(shelves: readonly Goods[], qty: bigint): bigint | undefined {
  const all = { qty: sum(shelves.map((one) => one.qty)), costMinor: sum(shelves.map((one) => one.costMinor)) };
  if (all.qty === 0n || all.qty > 0n !== all.costMinor > 0n || all.costMinor === 0n) return undefined;
  return costOfSome(all, qty);
}

/** Takes a quantity out of what a document had moved, with its part of the cost. */
function partOf(moved: Map<string, Sums>, documentId: string, qty: bigint): bigint | undefined {
  const goods = moved.get(documentId);
  if (!goods || goods.qty < qty) return undefined;
  const costMinor = costOfSome(goods, qty);
  add(goods, -qty, -costMinor);
  return costMinor;
}
