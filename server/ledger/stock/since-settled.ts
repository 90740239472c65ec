import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { readSteps } from './as-meant.ts';
import { costingMethod } from './costing-method.ts';
import type { Step, Terms } from './lived-through.ts';
import { typedCosts } from './past-costs.ts';
import { needPatience } from './patience.ts';
import type { Layer } from './shelf.ts';
import { type Goods, noGoods, totalOf } from './some-goods.ts';

/** For a product that is lived through from its first day. */
export const fromTheFirst = (book: SqliteLike, productId: string): Terms => ({
  method: costingMethod({ book }),
  known: [],
  boughtMinor: 0n,
  typedMinor: typedCosts(book, productId),
  leftBefore: noGoods,
});

/** The last goods that were bought or made, and not taken back; of all, or before a movement. */
export const lastBought = (book: SqliteLike, productId: string, before = Number.MAX_SAFE_INTEGER): SqlRow | undefined =>
  book.get(
    `SELECT unit_cost_minor FROM stock_movements m WHERE product_id = ?1 AND rowid < ?2 AND (
       movement_type = 'purchase_receipt' OR (movement_type = 'production_receipt' AND total_cost_minor > 0)
     ) AND NOT EXISTS (SELECT 1 FROM stock_movements v
       WHERE v.source_type = m.source_type AND v.source_id = m.source_id AND v.movement_type = 'reversal')
     ORDER BY rowid DESC LIMIT 1`,
    [productId, before],
  );

/** Their unit cost before a movement; zero if there were none. */
const boughtBefore = (book: SqliteLike, productId: string, at: number): bigint =>
  BigInt(Number(lastBought(book, productId, at)?.unit_cost_minor ?? 0));

/** Whether goods come at a cost before which none was paid or typed. What was moved before them gets it, too. */
export const isFirstCost = (book: SqliteLike, { at, product_id, movement_type, total_cost_minor }: SqlRow): boolean =>
  ['purchase_receipt', 'production_receipt'].includes(String(movement_type)) &&
  Number(total_cost_minor) > 0 &&
  typedCosts(book, String(product_id))(0) === 0n &&
  boughtBefore(book, String(product_id), Number(at)) === 0n;

/** What was taken by the last documents before a movement, or of all, back to the one with which they come to a quantity. */
export function leftBefore(book: SqliteLike, productId: string, qty: bigint, at?: number): Goods {
  const row = book.get(
    `SELECT SUM(qty) AS qty, SUM(cost) AS cost FROM (
       SELECT -qty_delta_scaled AS qty, -total_cost_minor AS cost,
         SUM(-qty_delta_scaled) OVER (ORDER BY rowid DESC) + qty_delta_scaled AS later
       FROM stock_movements m WHERE product_id = ?1 AND (?3 IS NULL OR rowid < ?3) AND qty_delta_scaled < 0
         AND sync_state <> 'deleted' AND source_type <> 'stock_transfer' AND movement_type <> 'reversal' AND NOT EXISTS (
           SELECT 1 FROM stock_movements WHERE source_type = m.source_type AND source_id = m.source_id AND movement_type = 'reversal')
     ) WHERE later < ?2`,
    [productId, qty, at ?? null],
  );
  return { qty: BigInt(Number(row?.qty ?? 0)), costMinor: BigInt(Number(row?.cost ?? 0)) };
}

interface Since extends Terms {
  readonly steps: readonly Step[];
  readonly isAll: boolean;
}

interface Wanted {
  readonly news: ReadonlySet<unknown>;
  readonly grown: ReadonlyMap<string, bigint>;
  /** Whether another cost price holds for the past. */
  readonly isTyped: boolean;
}

/**
 * The movements since the last settled moment, and the layers of that moment, so that a product that was sold for years isn't
 * gone through from its first day. Settled is a moment before all that changed at which no goods were sold that hadn't come.
 */
export function sinceSettled(book: SqliteLike, productId: string, wanted: Wanted): Since {
  for (let many = 500; ; many *= 5) {
    const steps = readSteps(book, productId, many);
    const at = settledAt(book, productId, steps, wanted);
    const since = steps.slice(at);
    const first = since[0]?.at ?? 0;
    const boughtMinor = at > 0 ? boughtBefore(book, productId, first) : 0n;
    const isCosted = boughtMinor > 0n || (!wanted.isTyped && typedCosts(book, productId)(0) > 0n);
    const known = at > 0 && isCosted && layersBefore(book, productId, since, wanted);
    if (known) {
      return {
        ...fromTheFirst(book, productId),
        known,
        boughtMinor,
        leftBefore: (qty) => leftBefore(book, productId, qty, first),
        steps: since,
        isAll: false,
      };
    }
    if (steps.length < many) return { ...fromTheFirst(book, productId), steps, isAll: true };
    needPatience(book, many);
  }
}

/** The index in `steps` of the last settled moment; zero where there is none. */
function settledAt(book: SqliteLike, productId: string, steps: readonly Step[], { news, grown }: Wanted): number {
  const held = new Map(
    book
      .all('SELECT place_id, SUM(qty) AS qty FROM server_stock_layers WHERE product_id = ? GROUP BY place_id', [
        productId,
      ])
      .map(({ place_id, qty }) => [String(place_id), BigInt(Number(qty))]),
  );
  const missing = new Set<string>(grown.keys());
  let left = steps.filter(({ id }) => news.has(id)).length;
  for (let at = steps.length - 1; at > 0; at--) {
    const { id, placeId, type, qty, sourceId, undone, drawnBy, correctsOpening } = steps[at] as Step;
    if (news.has(id)) left--;
    else held.set(placeId, (held.get(placeId) ?? 0n) - qty);
    missing.delete(id);
    for (const other of [undone, drawnBy]) if (other) missing.add(other);
    if (type !== 'reversal') missing.delete(sourceId);
    // These change the opening itself, so everything since then counts.
    if (correctsOpening || (type === 'opening_stock' && qty < 0n)) return 0;
    const isWhole = steps[at - 1]?.sourceId !== sourceId;
    if (isWhole && left === 0 && missing.size === 0 && [...held.values()].every((one) => one >= 0n)) return at;
  }
  return 0;
}

/** The layers as they were before some movements; nothing where that can't be told. */
function layersBefore(
  book: SqliteLike,
  productId: string,
  since: readonly Step[],
  { news, grown }: Wanted,
): Layer[] | undefined {
  const own = new Set(since.map(({ sourceId }) => sourceId));
  // Where a purchase has replaced a wrong one, earlier sales may have taken its goods.
  const isTakenBefore = book.get(
    `SELECT 1 FROM server_stock_layers l JOIN server_stock_draws d ON d.layer_id = l.id
     WHERE l.product_id = ?1 AND l.source_id IN (SELECT value FROM json_each(?2))
       AND d.source_id NOT IN (SELECT value FROM json_each(?2)) LIMIT 1`,
    [productId, JSON.stringify([...own])],
  );
  if (isTakenBefore) return undefined;
  const rows = book.all(
    `SELECT l.*, COALESCE(d.qty, 0) AS taken, COALESCE(d.cost, 0) AS taken_cost FROM server_stock_layers l LEFT JOIN (
       SELECT layer_id, SUM(qty) AS qty, SUM(cost_minor) AS cost FROM server_stock_draws
       WHERE qty > 0 AND source_id IN (SELECT value FROM json_each(?2)) GROUP BY layer_id
     ) d ON d.layer_id = l.id
     WHERE l.product_id = ?1 AND (l.qty <> 0 OR l.cost_minor <> 0 OR d.qty > 0) ORDER BY l.id`,
    [productId, JSON.stringify([...own])],
  );
  const isAveraged = costingMethod({ book }) === 'WAC';
  const held = new Map<string, { qty: bigint; costMinor: bigint }>();
  const hold = (placeId: string, qty: bigint, costMinor: bigint) => {
    const before = held.get(placeId) ?? noGoods();
    held.set(placeId, { qty: before.qty + qty, costMinor: before.costMinor + costMinor });
  };
  for (const { place_id, qty, cost_minor } of rows) {
    hold(String(place_id), BigInt(Number(qty)), BigInt(Number(cost_minor)));
  }
  for (const { id, placeId, qty, worthMinor } of since) {
    if (!news.has(id)) hold(placeId, -qty, (grown.get(id) ?? 0n) - worthMinor);
  }
  const layers = rows
    .filter(({ source_id }) => !own.has(String(source_id)))
    .map((row) => ({
      placeId: String(row.place_id),
      day: String(row.received_on),
      sourceId: String(row.source_id),
      no: Number(row.id),
      qty: BigInt(Number(row.qty)) + BigInt(Number(row.taken)),
      costMinor: BigInt(Number(row.cost_minor)) + BigInt(Number(row.taken_cost)),
    }));
  for (const [placeId, { qty, costMinor }] of held) {
    const here = layers.filter((layer) => layer.placeId === placeId);
    // Averaged goods are one layer, whatever came into it since.
    const one = isAveraged && here.findLast((layer) => layer.qty > 0n);
    if (one) for (const layer of here) Object.assign(layer, layer === one ? { qty, costMinor } : noGoods());
    const total = totalOf(here);
    if (total.qty !== qty || total.costMinor !== costMinor) return undefined;
  }
  return layers.every(({ qty, costMinor }) => qty > 0n || (qty === 0n && costMinor === 0n)) ? layers : undefined;
}
