import { allocateProportionalMinor } from '../../../packages/accounting-core/calculators/allocation.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound, magnitude, sum } from '../../../packages/shared/decimal.ts';
import { followAverage, type History, readHistory, type Step } from './averages.ts';
import {
  change,
  changeCost,
  chargeDraw,
  countMovements,
  isAveraged,
  type LayerPart,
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
interface Receipt extends Shelf {
  readonly sourceId: string;
  readonly since: number;
  readonly day: string;
  readonly qty: bigint;
  readonly costMinor: bigint;
}

/**
 * Gives back to a receipt that is about to be undone whatever has left of it: other goods went in its place. Those come first that
 * were entered for the same day since, for that is how a receipt is put right.
 */
export function replaceGone(book: SqliteLike, shelf: Shelf, sourceId: string): void {
  countMovements(book);
  const row = book.get(
    `SELECT MIN(rowid) AS since, MIN(movement_date) AS day, SUM(qty_delta_scaled) AS qty, SUM(total_cost_minor) AS cost
     FROM stock_movements WHERE product_id = ? AND warehouse_id = ? AND +source_id = ? AND qty_delta_scaled > 0`,
    [shelf.productId, shelf.placeId, sourceId],
  );
  if (row?.since == null) return;
  const receipt: Receipt = {
    ...shelf,
    sourceId,
    since: Number(row.since),
    day: String(row.day),
    qty: BigInt(Number(row.qty)),
    costMinor: BigInt(Number(row.cost)),
  };
  if (isAveraged(book)) replaceInAverage(book, receipt);
  else replaceInLayers(book, receipt);
}

/** What came with a movement turned out to be worth so much more: what has left of it bears its part, and what is there the rest. */
export function repriceReceipt(book: SqliteLike, movementId: string, more: bigint): void {
  countMovements(book);
  const row = book.get('SELECT rowid AS since, * FROM stock_movements WHERE id = ?', [movementId]);
  if (!row || more === 0n) return;
  const receipt: Receipt = {
    productId: String(row.product_id),
    placeId: String(row.warehouse_id),
    sourceId: String(row.source_id),
    since: Number(row.since),
    day: String(row.movement_date),
    qty: BigInt(Number(row.qty_delta_scaled)),
    costMinor: BigInt(Number(row.total_cost_minor)),
  };
  if (isAveraged(book)) {
    const history = readHistory(book, receipt.productId, receipt.since);
    const at = (worthMore: bigint) =>
      history.steps.map((step) =>
        step.id === movementId ? { ...step, hasOwnCost: true, worthMinor: step.worthMinor + worthMore } : step,
      );
    followSteps(book, receipt, history, { from: at(0n), to: at(more) });
  } else {
    changeCost(book, movementId, more, { isFollowed: true });
    shareInLayers(book, receipt, more);
  }
}

function replaceInLayers(book: SqliteLike, receipt: Receipt): void {
  const layers = layersOf(book, receipt);
  const others = () => replacing(book, receipt, layers);
  const [instead] = take(others(), receipt.qty);
  if (instead) {
    const right = divRound(instead.costMinor * receipt.qty, instead.qty);
    followCopies(book, receipt, layers, right - receipt.costMinor);
  }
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
    const [at, qty, here, anywhere] = [found.at, found.qty, found.here, found.anywhere].map((one) =>
      BigInt(Number(one)),
    ) as [bigint, bigint, bigint, bigint];
    const held = sum(layers.map((layer) => heldBefore(book, layer, Number(at))));
    // Others on its shelf told its cost; where none lay, those in other places, and at last the latest purchase.
    if (here > 0n && found.warehouse_id !== receipt.placeId) continue;
    const others = here > 0n ? here : anywhere;
    const isLatest = divRound(receipt.costMinor * qty, receipt.qty) === BigInt(Number(found.cost));
    if (others > 0n) repriceReceipt(book, String(found.id), divRound(partFor(held) * qty, others));
    else if (isLatest) repriceReceipt(book, String(found.id), partFor(qty));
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
      changeCost(book, String(came), part);
      changeCost(book, String(went), -part);
    }
  }
}

const foundSince = (book: SqliteLike, { productId, since }: Receipt): SqlRow[] =>
  book.all(
    `SELECT m.rowid AS at, m.id, m.warehouse_id, m.qty_delta_scaled AS qty, m.total_cost_minor AS cost,
       COALESCE(SUM(iif(b.warehouse_id = m.warehouse_id, b.qty_delta_scaled, 0)), 0) AS here,
       COALESCE(SUM(b.qty_delta_scaled), 0) AS anywhere
     FROM stock_movements m JOIN server_documents d ON d.id = m.source_id AND d.status <> 'void'
     LEFT JOIN stock_movements b ON b.product_id = m.product_id AND b.rowid < m.rowid AND b.sync_state <> 'deleted'
     WHERE m.product_id = ? AND m.rowid > ? AND m.movement_type = 'adjustment' AND m.qty_delta_scaled > 0
       AND m.total_cost_minor > 0 GROUP BY m.rowid ORDER BY m.rowid`,
    [productId, since],
  );

/** How much of a layer was there before a movement: what is there now, and what left later. */
function heldBefore(book: SqliteLike, layer: LayerPart, at: number): bigint {
  const later = book.get(
    `SELECT COALESCE(SUM(d.qty), 0) AS qty FROM server_stock_draws d WHERE d.layer_id = ? AND d.qty > 0 AND EXISTS (
       SELECT 1 FROM stock_movements m WHERE m.source_type IN (${TAKES}) AND m.source_id = d.source_id AND m.rowid > ?)`,
    [layer.id, at],
  );
  return layer.qty + BigInt(Number(later?.qty));
}

function replaceInAverage(book: SqliteLike, receipt: Receipt): void {
  const { sourceId, placeId } = receipt;
  // Where nothing came in its place yet, the next goods to come tell the cost.
  const { qty = 0, short = 0 } =
    book.get(
      `SELECT SUM(iif(place_id = ?2, qty, 0)) AS qty, MIN(qty) AS short FROM server_stock_layers
     WHERE product_id = ?1 AND qty <> 0`,
      [receipt.productId, placeId],
    ) ?? {};
  if (BigInt(Number(qty)) < receipt.qty || Number(short) < 0) return;
  const history = readHistory(book, receipt.productId, receipt.since);
  const isOwn = (step: Step) => step.sourceId === sourceId;
  if (history.steps.every((step) => isOwn(step) || step.hasOwnCost)) return;
  const own = history.steps.filter(isOwn);
  const isRight = (step: Step) =>
    step.hasOwnCost && step.placeId === placeId && step.date === receipt.day && !isOwn(step);
  const isLike = ({ qty, worthMinor }: Step) =>
    own.some((wrong) => wrong.qty === qty || wrong.worthMinor * qty === worthMinor * wrong.qty);
  const right = history.steps.findLast((step) => isRight(step) && isLike(step))?.sourceId;
  const instead = history.steps.filter((step) => isRight(step) && step.sourceId === right);
  const others = history.steps.filter((step) => !isOwn(step) && !instead.includes(step));
  followSteps(book, receipt, history, { from: history.steps, to: [...instead, ...others] });
}

/** Gives movements, draws and shelves what the average would have been with the other steps. */
function followSteps(
  book: SqliteLike,
  { productId }: Shelf,
  history: History,
  { from, to }: { readonly from: readonly Step[]; readonly to: readonly Step[] },
): void {
  const [before, after] = [followAverage({ ...history, steps: from }), followAverage({ ...history, steps: to })];
  const shelves = new Map<string, bigint>();
  const draws = new Map<string, bigint>();
  const add = (sums: Map<string, bigint>, key: string, more: bigint) => sums.set(key, (sums.get(key) ?? 0n) + more);
  for (const { id, placeId, qty, sourceId, undone } of to) {
    const more = (after.get(id) ?? 0n) - (before.get(id) ?? 0n);
    if (more === 0n) continue;
    add(shelves, placeId, more);
    const takenBy = qty < 0n ? sourceId : undone;
    if (takenBy) add(draws, takenBy, -more);
    changeCost(book, id, more, { isFollowed: true });
  }
  for (const [placeId, more] of shelves) {
    const shelf = book.get(
      `SELECT id FROM server_stock_layers WHERE product_id = ? AND place_id = ? ORDER BY qty > 0 DESC, qty, id DESC LIMIT 1`,
      [productId, placeId],
    );
    change(book, 'server_stock_layers', Number(shelf?.id), 0n, more);
  }
  for (const [sourceId, more] of draws) {
    const taken = book
      .all(
        `SELECT d.id, d.layer_id, d.qty, d.cost_minor FROM server_stock_draws d
         JOIN server_stock_layers l ON l.id = d.layer_id AND l.product_id = ? WHERE d.source_id = ? AND d.qty > 0`,
        [productId, sourceId],
      )
      .map(partOf);
    const shares = shareOut(more, taken);
    for (const [at, { id }] of taken.entries()) change(book, 'server_stock_draws', id, 0n, shares[at] ?? 0n);
  }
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
