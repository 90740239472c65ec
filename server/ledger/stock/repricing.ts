import { allocateProportionalMinor } from '../../../packages/accounting-core/calculators/allocation.ts';
import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound, magnitude, sum } from '../../../packages/shared/decimal.ts';
import type { LedgerCall } from '../feed.ts';
import { costOfSome, followAverage, type Goods, readHistory, type Step } from './averages.ts';
import { latestCost } from './stock-cost.ts';
import {
  change,
  changeCost,
  chargeDraw,
  countMovements,
  heldGoods,
  isAveraged,
  type LayerPart,
  layerFor,
  moveDraw,
  openLayers,
  partOf,
  type Shelf,
  TAKES,
  take,
} from './stock-layers.ts';

/**
 * Goods that left at a cost which turns out to be wrong get the right one, wherever they went. Layers and movements learn it here;
 * `postLateCosts` brings it into the ledger, and on to where the goods went or what was made of them.
 */

/** What came with a document, and since which movement it can have left again. */
interface Receipt extends Shelf, Goods {
  readonly sourceId: string;
  readonly since: number;
  readonly day: string;
}

/** What came with a movement is worth so much more: what has left of it bears its part once `postLateCosts` runs. */
export const repriceReceipt = (book: SqliteLike, movementId: string, more: bigint): void =>
  changeCost(book, movementId, more);

/**
 * Gives back to a receipt that is about to be undone whatever has left of it: other goods went in its place. Those come first that
 * were entered for the same day since, for that is how a receipt is put right.
 */
export function replaceGone(call: LedgerCall, { productId, placeId }: Shelf, sourceId: string): void {
  const { book } = call;
  countMovements(book);
  const row = book.get(
    `SELECT MIN(rowid) AS at, MIN(movement_date) AS movement_date, SUM(qty_delta_scaled) AS qty_delta_scaled,
       SUM(total_cost_minor) AS total_cost_minor
     FROM stock_movements WHERE product_id = ? AND warehouse_id = ? AND +source_id = ? AND qty_delta_scaled > 0`,
    [productId, placeId, sourceId],
  );
  if (row?.at == null) return;
  const receipt = receiptOf({ ...row, product_id: productId, warehouse_id: placeId, source_id: sourceId });
  const right = costBefore(call, receipt);
  if (isAveraged(book)) replaceInAverage(book, receipt, right);
  else replaceInLayers(book, receipt, right);
}

/** What isn't there yet costs as much as the last that came. That was a receipt which is undone: now the one before it tells the cost. */
export function repriceShort(call: LedgerCall, movement: SqlRow): void {
  const { book } = call;
  countMovements(book);
  const receipt = receiptOf(movement);
  const right = costBefore(call, receipt);
  const ahead = book.all(
    `SELECT d.*, l.place_id FROM server_stock_layers l JOIN server_stock_draws d ON d.layer_id = l.id AND d.qty > 0
     WHERE l.product_id = ? AND l.qty < 0`,
    [receipt.productId],
  );
  for (const row of ahead) {
    const { id, layerId, qty, costMinor } = partOf(row);
    const more = costMinor === costOfSome(receipt, qty) ? costOfSome(right, qty) - costMinor : 0n;
    if (more === 0n || !chargeDraw(book, { ...receipt, placeId: String(row.place_id) }, id, more)) continue;
    change(book, 'server_stock_draws', id, 0n, more);
    change(book, 'server_stock_layers', layerId, 0n, -more);
  }
}

/** Gives what has left of a receipt its part of a cost that its movement has already, and what is there the rest. */
export function passOn(book: SqliteLike, movement: SqlRow, more: bigint): void {
  const receipt = receiptOf(movement);
  if (!isAveraged(book)) {
    shareInLayers(book, receipt, more);
    return;
  }
  const { steps, before } = readHistory(book, receipt.productId, receipt.since);
  const worthLess = (less: bigint) => ({
    before,
    steps: steps.map((step) =>
      step.id === movement.id ? { ...step, hasOwnCost: true, worthMinor: step.worthMinor - less } : step,
    ),
  });
  followAverages(book, receipt, followAverage(worthLess(more)), followAverage(worthLess(0n)), steps, movement.id);
}

const receiptOf = (movement: SqlRow): Receipt => ({
  productId: String(movement.product_id),
  placeId: String(movement.warehouse_id),
  sourceId: String(movement.source_id),
  since: Number(movement.at),
  day: String(movement.movement_date),
  qty: BigInt(Number(movement.qty_delta_scaled)),
  costMinor: BigInt(Number(movement.total_cost_minor)),
});

/** What one would cost if a receipt had never come; its own cost where nothing else is known. */
function costBefore(call: LedgerCall, { productId, sourceId, ...receipt }: Receipt): Goods {
  const product = call.book.get('SELECT cost_price_minor AS cost FROM products WHERE id = ?', [productId]);
  const cost = latestCost(call, productId, sourceId) ?? Number(product?.cost ?? 0);
  return cost > 0 ? { qty: QTY_SCALE, costMinor: BigInt(cost) } : receipt;
}

function replaceInLayers(book: SqliteLike, receipt: Receipt, right: Goods): void {
  const layers = layersOf(book, receipt);
  const others = () => replacing(book, receipt, layers);
  // What was found since tells no cost: it has that of the others.
  const found = foundSince(book, receipt).flatMap(({ source_id, warehouse_id }) =>
    layersOf(book, { ...receipt, sourceId: String(source_id), placeId: String(warehouse_id) }),
  );
  const isFound = (part: LayerPart) => found.some(({ id }) => id === part.id);
  const instead = firstOf(others(), (part) => !isFound(part)) ?? right;
  followCopies(book, receipt, layers, costOfSome(instead, receipt.qty) - receipt.costMinor);
  for (const layer of layers) {
    for (const draw of drawsOn(book, layer.id)) {
      let { qty, costMinor } = draw;
      for (const part of take(others(), qty)) {
        const charged = divRound(costMinor * part.qty, qty);
        const worth = part.costMinor > 0n ? part.costMinor : 0n;
        // Of old books it isn't known what took them.
        if (!chargeDraw(book, receipt, draw.id, worth - charged)) break;
        change(book, 'server_stock_layers', layer.id, part.qty, charged);
        change(book, 'server_stock_layers', part.id, -part.qty, -worth);
        moveDraw(book, { ...draw, qty: part.qty, costMinor: charged }, part.id, worth);
        qty -= part.qty;
        costMinor -= charged;
      }
    }
  }
}

function firstOf<T>(all: Iterable<T>, fits: (one: T) => boolean): T | undefined {
  for (const one of all) if (fits(one)) return one;
  return undefined;
}

/** What there is in place of a receipt: of the same day the last that came, then what the method takes next. */
function* replacing(book: SqliteLike, { day, ...receipt }: Receipt, own: readonly LayerPart[]): Generator<LayerPart> {
  const seen = new Set(own.map(({ id }) => id));
  const ofTheDay = book.all(
    `SELECT id, id AS layer_id, qty, cost_minor FROM server_stock_layers
     WHERE product_id = ? AND place_id = ? AND received_on = ? AND qty > 0 ORDER BY id DESC`,
    [receipt.productId, receipt.placeId, day],
  );
  for (const part of ofTheDay.map(partOf)) {
    if (!seen.has(part.id)) yield part;
    seen.add(part.id);
  }
  for (const part of openLayers(book, receipt)) if (!seen.has(part.id)) yield part;
}

function shareInLayers(book: SqliteLike, receipt: Receipt, more: bigint): void {
  const layers = layersOf(book, receipt);
  followCopies(book, receipt, layers, more);
  const here = layers.filter(({ qty }) => qty > 0n);
  const parts = [...here, ...layers.flatMap(({ id }) => drawsOn(book, id))];
  if (parts.length === 0) changeShelf(book, receipt, more);
  const shares = shareOut(more, parts);
  for (const [at, { id }] of parts.entries()) {
    const share = shares[at] ?? 0n;
    change(book, at < here.length ? 'server_stock_layers' : 'server_stock_draws', id, 0n, share);
    if (at >= here.length) chargeDraw(book, receipt, id, share);
  }
}

/**
 * Some documents have the cost of a receipt without having taken it: who found more of the same goods valued them like the others
 * there, and a sale whose goods came back bears in both directions what they had cost.
 */
function followCopies(book: SqliteLike, receipt: Receipt, layers: readonly LayerPart[], more: bigint): void {
  const partFor = (qty: bigint) => divRound(more * qty, receipt.qty);
  for (const found of foundSince(book, receipt)) {
    const [qty, here, anywhere] = [found.qty, found.here, found.anywhere].map((one) => BigInt(Number(one))) as [
      bigint,
      bigint,
      bigint,
    ];
    // Others on its shelf told its cost; where none lay, those in other places, and at last the latest purchase.
    if (here > 0n && found.warehouse_id !== receipt.placeId) continue;
    const others = here > 0n ? here : anywhere;
    const isLatest = costOfSome(receipt, qty) === BigInt(Number(found.cost));
    const at = Number(found.at);
    const held =
      others > 0n ? sum(layers.map((layer) => heldBefore(book, layer, at))) - keptAfterAll(book, receipt, at) : 0n;
    const share = others > 0n ? divRound(partFor(held) * qty, others) : isLatest ? partFor(qty) : 0n;
    repriceReceipt(book, String(found.id), share);
  }
  for (const { id } of layers) {
    const returned = book.all(
      `SELECT d.id, -d.qty AS qty, i.id AS came, o.id AS went FROM server_stock_draws d
       JOIN server_documents r ON r.id = d.source_id AND r.kind = 'return' AND r.status <> 'void'
       JOIN stock_movements i ON i.source_type = 'return' AND i.source_id = r.id AND i.product_id = ?1
       JOIN stock_movements o ON o.source_type = 'sale' AND o.source_id = r.source_id AND o.product_id = ?1
       WHERE d.layer_id = ?2 AND d.qty < 0 GROUP BY d.id`,
      [receipt.productId, id],
    );
    for (const { id: draw, qty, came, went } of returned) {
      const part = partFor(BigInt(Number(qty)));
      change(book, 'server_stock_draws', Number(draw), 0n, -part);
      changeCost(book, String(came), part, { isFollowed: true });
      changeCost(book, String(went), -part);
    }
  }
}

const foundSince = (book: SqliteLike, { productId, since }: Receipt): SqlRow[] =>
  book.all(
    `SELECT m.rowid AS at, m.id, m.source_id, m.warehouse_id, m.qty_delta_scaled AS qty, m.total_cost_minor AS cost,
       COALESCE(SUM(iif(b.warehouse_id = m.warehouse_id, b.qty_delta_scaled, 0)), 0) AS here,
       COALESCE(SUM(b.qty_delta_scaled), 0) AS anywhere
     FROM stock_movements m JOIN server_documents d ON d.id = m.source_id AND d.status <> 'void' AND d.source_id IS NULL
     LEFT JOIN stock_movements b ON b.product_id = m.product_id AND b.rowid < m.rowid AND b.sync_state <> 'deleted'
     WHERE m.product_id = ? AND m.rowid > ? AND m.movement_type = 'adjustment' AND m.qty_delta_scaled > 0
       AND m.total_cost_minor > 0 GROUP BY m.rowid ORDER BY m.rowid`,
    [productId, since],
  );

/** What was back at the supplier when a movement came, and lies here again because that return was taken back. */
function keptAfterAll(book: SqliteLike, { productId, placeId, sourceId }: Receipt, at: number): bigint {
  const kept = book.get(
    `SELECT COALESCE(SUM(-m.qty_delta_scaled), 0) AS qty FROM server_documents r
     JOIN stock_movements m ON m.source_type = 'return' AND m.source_id = r.id AND m.movement_type <> 'reversal'
     WHERE r.source_id = ? AND +r.kind = 'return' AND r.status = 'void' AND m.product_id = ? AND m.warehouse_id = ?
       AND m.rowid < ? AND EXISTS (SELECT 1 FROM stock_movements v
         WHERE v.source_type = 'return' AND v.source_id = r.id AND v.movement_type = 'reversal' AND v.rowid > ?)`,
    [sourceId, productId, placeId, at, at],
  );
  return BigInt(Number(kept?.qty));
}

/** How much of a layer was there before a movement: what is there now, and what left later. */
function heldBefore(book: SqliteLike, layer: LayerPart, at: number): bigint {
  const later = book.get(
    `SELECT COALESCE(SUM(d.qty), 0) AS qty FROM server_stock_draws d WHERE d.layer_id = ? AND d.qty > 0 AND EXISTS (
       SELECT 1 FROM stock_movements m WHERE m.source_type IN (${TAKES}) AND m.source_id = d.source_id AND m.rowid > ?)`,
    [layer.id, at],
  );
  return layer.qty + BigInt(Number(later?.qty));
}

function replaceInAverage(book: SqliteLike, receipt: Receipt, right: Goods): void {
  const { sourceId, placeId } = receipt;
  // Where nothing came in its place yet, the next goods to come tell the cost.
  if (heldGoods(book, receipt.productId, placeId).qty < receipt.qty) return;
  const { steps, before } = readHistory(book, receipt.productId, receipt.since, sourceId);
  const isOwn = (step: Step) => step.sourceId === sourceId;
  // What sales in between cost was also told by what had gone back of it meanwhile.
  const takenBack = new Set(steps.filter(({ type }) => type === 'reversal').map((step) => step.sourceId));
  const wentBack = (step: Step) => takenBack.has(step.sourceId);
  if (steps.every((step) => isOwn(step) || wentBack(step) || step.hasOwnCost)) return;
  const own = steps.filter(isOwn);
  const mayReplace = (step: Step) =>
    step.hasOwnCost && step.placeId === placeId && step.date === receipt.day && !isOwn(step);
  const isLike = ({ qty, worthMinor }: Step) =>
    own.some((wrong) => wrong.qty === qty || wrong.worthMinor * qty === worthMinor * wrong.qty);
  const anew = steps.findLast((step) => mayReplace(step) && isLike(step))?.sourceId;
  const instead = steps.filter((step) => mayReplace(step) && step.sourceId === anew);
  const others = steps.filter((step) => !isOwn(step) && !wentBack(step) && !instead.includes(step));
  const after = followAverage({ steps: [...instead, ...others], before }, { wrong: receipt, right });
  followAverages(book, receipt, followAverage({ steps, before }), after, others);
}

/** Gives movements, draws and shelves what the steps are worth after something was put right. */
function followAverages(
  book: SqliteLike,
  receipt: Receipt,
  before: ReadonlyMap<string, bigint>,
  after: ReadonlyMap<string, bigint>,
  steps: readonly Step[],
  knownId?: unknown,
): void {
  const shelves = new Map<string, bigint>();
  const draws = new Map<string, bigint>();
  const add = (sums: Map<string, bigint>, key: string, more: bigint) => sums.set(key, (sums.get(key) ?? 0n) + more);
  for (const { id, placeId, qty, worthMinor, sourceId, undone } of steps) {
    const difference = (after.get(id) ?? 0n) - (before.get(id) ?? 0n);
    // What was short may have been charged otherwise than by the average, but nothing costs less than nothing.
    const isTooMuch = id !== knownId && (worthMinor + difference) * qty < 0n;
    const more = isTooMuch ? -worthMinor : difference;
    if (more === 0n) continue;
    add(shelves, placeId, more);
    const takenBy = qty < 0n ? sourceId : undone;
    if (takenBy) add(draws, takenBy, -more);
    if (id !== knownId) changeCost(book, id, more, { isFollowed: true });
  }
  for (const [placeId, more] of shelves) changeShelf(book, { ...receipt, placeId }, more);
  for (const [sourceId, more] of draws) {
    const taken = book
      .all(
        `SELECT d.id, d.layer_id, d.qty, d.cost_minor FROM server_stock_draws d
         JOIN server_stock_layers l ON l.id = d.layer_id AND l.product_id = ? WHERE d.source_id = ? AND d.qty > 0`,
        [receipt.productId, sourceId],
      )
      .map(partOf);
    const shares = shareOut(more, taken);
    for (const [at, { id }] of taken.entries()) change(book, 'server_stock_draws', id, 0n, shares[at] ?? 0n);
  }
}

/** Whatever lies on a shelf is worth so much more. */
function changeShelf(book: SqliteLike, receipt: Pick<Receipt, keyof Shelf | 'day' | 'sourceId'>, more: bigint): void {
  const [open] = openLayers(book, receipt);
  const id = open?.id ?? layerFor(book, { ...receipt, date: receipt.day }, { isShort: true });
  change(book, 'server_stock_layers', id, 0n, more);
}

function shareOut(more: bigint, parts: readonly LayerPart[]): bigint[] {
  if (parts.length === 0) return [];
  const shares = allocateProportionalMinor(
    magnitude(more),
    parts.map(({ qty }) => qty),
  );
  return more < 0n ? shares.map((share) => -share) : shares;
}

const layersOf = (book: SqliteLike, { productId, placeId, sourceId }: Receipt): LayerPart[] =>
  book
    .all(
      `SELECT id, id AS layer_id, qty, cost_minor FROM server_stock_layers
       WHERE source_id = ? AND product_id = ? AND place_id = ? AND qty >= 0`,
      [sourceId, productId, placeId],
    )
    .map(partOf);

const drawsOn = (book: SqliteLike, layerId: number): LayerPart[] =>
  book.all('SELECT * FROM server_stock_draws WHERE layer_id = ? AND qty > 0 ORDER BY id', [layerId]).map(partOf);
