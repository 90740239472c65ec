import { insert } from '../../../packages/database/insert.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import type { Migration } from '../../store/migrations.ts';
import { costingMethod } from './costing-method.ts';
import { isSettledInSteps, maySettleInSteps } from './far-ahead.ts';
import { beginSteps, coverFirst } from './goods-ahead.ts';
import { ifSoon } from './patience.ts';
import { layProduct, reprice } from './repricing.ts';
import { isFirstCost, leftBefore } from './since-settled.ts';
import { type Goods, take } from './some-goods.ts';

/**
 * The stock in layers: goods that came together, with what is left of them and of their cost. A trigger notes every new movement,
 * and `countMovements` brings the layers up to date before a cost is asked for.
 */
export const stockLayersMigration: Migration = {
  id: '2026-12-27 stock layers',
  sql: `
    CREATE TABLE server_stock_layers (
      id INTEGER PRIMARY KEY,
      product_id TEXT NOT NULL,
      place_id TEXT NOT NULL,
      received_on TEXT NOT NULL,
      source_id TEXT,
      qty INTEGER NOT NULL,
      cost_minor INTEGER NOT NULL
    );
    CREATE INDEX server_open_layers ON server_stock_layers (product_id, place_id, received_on) WHERE qty > 0;
    -- Sold before it came, or a rest of cost without goods.
    CREATE INDEX server_unsettled_layers ON server_stock_layers (product_id, place_id)
      WHERE qty < 0 OR (qty = 0 AND cost_minor <> 0);

    -- What a document took from which layer, as far as it hasn't come back; below zero, what a return gave back to it.
    CREATE TABLE server_stock_draws (
      id INTEGER PRIMARY KEY,
      source_id TEXT NOT NULL,
      layer_id INTEGER NOT NULL REFERENCES server_stock_layers (id),
      qty INTEGER NOT NULL,
      cost_minor INTEGER NOT NULL
    );
    CREATE INDEX server_draws_of_document ON server_stock_draws (source_id);
    CREATE INDEX server_draws_of_layer ON server_stock_draws (layer_id);

    CREATE TABLE server_uncounted_movements (id INTEGER PRIMARY KEY, movement_id TEXT NOT NULL);
    CREATE TRIGGER server_movement_written AFTER INSERT ON stock_movements
    BEGIN
      INSERT INTO server_uncounted_movements (movement_id) VALUES (NEW.id);
    END;`,
  run: layStock,
};

/**
 * Costs that the ledger has on another day than the stock movement, so that the stock's value at the end of a day agrees with the
 * ledger.
 */
export const movedCostsMigration: Migration = {
  id: '2026-12-29 moved costs',
  sql: 'CREATE TABLE server_moved_costs (product_id TEXT NOT NULL, day TEXT NOT NULL, cost_minor INTEGER NOT NULL)',
};

/** Costs of goods that came only after their sale, until the same transaction posts them. */
export const lateCostsMigration: Migration = {
  id: '2026-12-30 late costs',
  sql: `
    CREATE TABLE server_late_costs (sale_id TEXT NOT NULL, product_id TEXT NOT NULL, day TEXT NOT NULL, cost_minor INTEGER NOT NULL);
    CREATE INDEX IF NOT EXISTS server_draws_of_layer ON server_stock_draws (layer_id);`,
  // Done now, without changing any cost: otherwise a report could be the first to do it, and a report posts nothing.
  run: layStock,
};

/** Changes in the cost of movements, until the same transaction posts them. */
export const costsPutRightMigration: Migration = {
  id: '2026-12-31 costs put right',
  sql: `
    DROP TABLE server_late_costs;
    CREATE TABLE server_late_costs (
      movement_id TEXT NOT NULL,
      -- As much as the movement's own cost has grown: of what leaves it is below zero.
      cost_minor INTEGER NOT NULL,
      -- Whether what came of the goods elsewhere has its cost already.
      is_followed INTEGER NOT NULL
    );
    CREATE INDEX server_layers_of_document ON server_stock_layers (source_id);`,
};

export function moveCost(
  book: SqliteLike,
  productId: string,
  { from, to, costMinor }: { readonly from: string; readonly to: string; readonly costMinor: bigint },
): void {
  if (from === to) return;
  const common = { product_id: productId };
  insert(book, 'server_moved_costs', { ...common, day: from, cost_minor: -costMinor });
  insert(book, 'server_moved_costs', { ...common, day: to, cost_minor: costMinor });
}

/** Makes all layers anew. */
export function layStock(book: SqliteLike): void {
  for (const { id } of book.all('SELECT id FROM products')) layProduct(book, String(id));
}

/** A product in one place. */
export interface Shelf {
  readonly productId: string;
  readonly placeId: string;
}

/** Some of a layer, or of what was taken from one, with its part of the cost. */
export interface LayerPart {
  readonly id: number;
  readonly layerId: number;
  readonly qty: bigint;
  readonly costMinor: bigint;
}

/** Which goods leave when a document is undone. */
export interface Undoing {
  /** The document of which all or a part is undone. */
  readonly undone: string;
  /** The document that gives the goods back, if they come back. */
  readonly drawnBy: string;
}

/** What would leave a shelf now, by the method; where a document is undone, its own goods first. */
export function nextParts(book: SqliteLike, shelf: Shelf, qty: bigint, undoing?: Undoing): LayerPart[] {
  countMovements(book);
  const parts = take(openLayers(book, shelf, undoing), qty);
  const missing = qty - sum(parts.map((part) => part.qty));
  return undoing && missing > 0n ? [...parts, ...soldSince(book, shelf, undoing.undone, missing)] : parts;
}

/** All that lies on a shelf, or in every place, with what it had cost. */
export function heldGoods(book: SqliteLike, productId: string, placeId?: string): Goods {
  countMovements(book);
  return heldNow(book, productId, placeId);
}

function heldNow(book: SqliteLike, productId: string, placeId?: string): Goods {
  const row = book.get(
    `SELECT COALESCE(SUM(qty), 0) AS qty, COALESCE(SUM(cost_minor), 0) AS cost FROM server_stock_layers
     WHERE product_id = ?1 AND (?2 IS NULL OR place_id = ?2) AND qty > 0`,
    [productId, placeId ?? null],
  );
  return { qty: BigInt(Number(row?.qty)), costMinor: BigInt(Number(row?.cost)) };
}

/** The last goods of a product that left, as `leftBefore` tells them; undefined where nobody knows what they had cost. */
export function lastToLeave(book: SqliteLike, productId: string, qty: bigint): Goods | undefined {
  countMovements(book);
  const left = leftBefore(book, productId, qty);
  return left.costMinor > 0n ? left : undefined;
}

/** What a document took of a product and would come back now: the last first, as far as it isn't back. */
export function drawnParts(book: SqliteLike, sourceId: string, productId: string, qty: bigint): LayerPart[] {
  countMovements(book);
  return take(drawsOf(book, sourceId, productId), qty);
}

/** Whether a quantity that a document brought lies there still. Averaged goods can't be told apart. */
export function isStillThere(book: SqliteLike, { productId, placeId }: Shelf, sourceId: string, qty: bigint): boolean {
  countMovements(book);
  if (isAveraged(book)) return true;
  const row = book.get(
    `SELECT SUM(qty) AS qty FROM server_stock_layers
     WHERE product_id = ? AND place_id = ? AND source_id = ? AND qty > 0`,
    [productId, placeId, sourceId],
  );
  return BigInt(Number(row?.qty)) >= qty;
}

export const isAveraged = (book: SqliteLike): boolean => costingMethod({ book }) === 'WAC';

interface Movement extends Shelf {
  readonly date: string;
  readonly qty: bigint;
  readonly valueMinor: bigint;
  readonly sourceId: string;
  /** Whether it takes back goods that were entered by mistake. */
  readonly isMistake: boolean;
  readonly isMoved: boolean;
  readonly undoing?: Undoing;
}

/** Brings the layers up to the last movement. */
export function countMovements(book: SqliteLike): void {
  for (const { id = null } of book.all('SELECT id FROM server_uncounted_movements ORDER BY id')) {
    const row = book.get(
      `SELECT m.rowid AS at, m.* FROM server_uncounted_movements u JOIN stock_movements m ON m.id = u.movement_id AND m.sync_state <> 'deleted'
       WHERE u.id = ?`,
      [id],
    );
    const movement = row && movementOf(book, row);
    const isCounted =
      movement &&
      !correctsCount(book, row) &&
      !isFirstCost(book, row) &&
      !wasMissedByReturn(book, row) &&
      (movement.qty > 0n ? bringIn(book, movement) : takeOut(book, movement));
    if (movement && !isCounted) {
      if (movement.qty < 0n || !coverInSteps(book, movement)) reprice(book, movement.productId);
    }
    book.run('DELETE FROM server_uncounted_movements WHERE id = ?', [id]);
  }
}

/** Of goods that thousands of sales wait for, the first get their cost now and the others soon. False if there are fewer. */
function coverInSteps(book: SqliteLike, movement: Movement): boolean {
  const { productId } = movement;
  if (!maySettleInSteps(book, productId)) return false;
  if (isSettledInSteps(book, productId)) coverFirst(book, productId);
  else if (ifSoon(book, () => reprice(book, productId))) return true;
  bringIn(book, movement, { isCovering: false });
  beginSteps(book, productId, { qty: movement.qty, costMinor: movement.valueMinor });
  return true;
}

function movementOf(book: SqliteLike, row: SqlRow): Movement {
  const sourceId = String(row.source_id ?? row.id);
  const undoing = undoingOf(book, row, sourceId);
  return {
    productId: String(row.product_id),
    placeId: String(row.warehouse_id),
    date: String(row.movement_date),
    qty: BigInt(Number(row.qty_delta_scaled)),
    valueMinor: BigInt(Number(row.total_cost_minor ?? 0)),
    sourceId,
    // The goods of a return had been there before, so its reversal is no such mistake.
    isMistake:
      row.movement_type === 'opening_stock' || (row.movement_type === 'reversal' && row.source_type !== 'return'),
    isMoved: row.source_type === 'stock_transfer',
    ...(undoing && { undoing }),
  };
}

/** Whether a movement corrects an opening stock or a count, or takes it back: then all since is lived through anew. */
export const correctsCount = (book: SqliteLike, { source_type, source_id, movement_type }: SqlRow): boolean =>
  source_type === 'stock_adjustment' &&
  book.get(
    `SELECT 1 FROM server_documents d LEFT JOIN server_documents c ON c.id = d.source_id
     LEFT JOIN server_document_details t ON t.id = d.id AND ?2 = 'reversal'
     WHERE d.id = ?1 AND (d.content ->> '$.is_opening' OR c.kind = d.kind OR t.details ->> '$.counted_at' IS NOT NULL)`,
    [source_id ?? null, movement_type ?? null],
  ) !== undefined;

/** Whether goods come back that had left by mistake, and some went back to their supplier since: others went in their place then. */
const wasMissedByReturn = (book: SqliteLike, row: SqlRow): boolean =>
  row.movement_type === 'reversal' &&
  Number(row.qty_delta_scaled) > 0 &&
  book.get(
    `SELECT 1 FROM stock_movements WHERE source_type = 'return' AND +product_id = ?1 AND movement_type = 'purchase_return'
       AND rowid > (SELECT MIN(rowid) FROM stock_movements WHERE source_type = ?2 AND source_id = ?3) LIMIT 1`,
    [row.product_id ?? null, row.source_type ?? null, row.source_id ?? null],
  ) !== undefined;

/** A return undoes its sale or purchase, a transfer another one, an adjustment the count or opening stock that it corrects. */
export function undoingOf(book: SqliteLike, movement: SqlRow, sourceId: string): Undoing | undefined {
  const { source_type, movement_type } = movement;
  const mayFollow = ['return', 'stock_transfer', 'stock_adjustment'].includes(String(source_type));
  const first = mayFollow && book.get('SELECT source_id FROM server_documents WHERE id = ?', [sourceId])?.source_id;
  if (movement_type === 'reversal') return { undone: sourceId, drawnBy: first ? String(first) : sourceId };
  return first ? { undone: String(first), drawnBy: sourceId } : undefined;
}

/**
 * Takes the goods of a movement out of the layers, at the cost that the movement says. False, with nothing changed, where earlier
 * movements get another cost by it.
 */
function takeOut(book: SqliteLike, movement: Movement): boolean {
  if (movement.isMistake) return false;
  // Where earlier sales still wait for what has come, others wait behind them. What is moved takes its cost along at once.
  const isWaitedFor = isSettledInSteps(book, movement.productId);
  const isFirst = movement.undoing || (movement.isMoved && isWaitedFor);
  if (isFirst && heldNow(book, movement.productId, movement.placeId).qty < -movement.qty) return false;
  const isBehind = !isFirst && isWaitedFor;
  const parts = isBehind ? [] : take(openLayers(book, movement, movement.undoing), -movement.qty);
  const { missing, rest } = leftOf(parts, -movement.qty, -movement.valueMinor);
  if (missing > 0n) {
    const id = layerFor(book, movement, { isShort: true });
    parts.push({ id, layerId: id, qty: missing, costMinor: rest });
  }
  // The goods leave at the movement's cost. What this is above the cost of their layers is taken from the next layer.
  const more = missing > 0n ? 0n : rest;
  for (const [at, { id, qty, costMinor }] of parts.entries()) {
    change(book, 'server_stock_layers', id, -qty, -costMinor);
    insert(book, 'server_stock_draws', {
      source_id: movement.undoing?.drawnBy ?? movement.sourceId,
      layer_id: id,
      qty,
      cost_minor: at === parts.length - 1 ? costMinor + more : costMinor,
    });
  }
  if (more === 0n) return true;
  const [next = parts.at(-1)] = openLayers(book, movement);
  if (next) change(book, 'server_stock_layers', next.id, 0n, -more);
  return true;
}

/**
 * Puts goods into the layers, returned ones into those from which they came. False, with nothing changed, where some were sold
 * before these came: those sales must get the real cost.
 */
function bringIn(book: SqliteLike, movement: Movement, { isCovering = true } = {}): boolean {
  const { undoing, productId, placeId } = movement;
  const parts = undoing ? take(drawsOf(book, undoing.undone, productId), movement.qty) : [];
  const ahead = book.get('SELECT id, qty FROM server_stock_layers WHERE product_id = ? AND place_id = ? AND qty < 0', [
    productId,
    placeId,
  ]);
  if (ahead && isCovering) {
    const back = sum(parts.filter(({ layerId }) => layerId === Number(ahead.id)).map(({ qty }) => qty));
    const held = heldNow(book, productId, placeId).qty + movement.qty - back;
    if (BigInt(Number(ahead.qty)) + back < 0n && held > 0n) return false;
  }
  const { missing, rest } = leftOf(parts, movement.qty, movement.valueMinor);
  for (const [at, { id, layerId, qty, costMinor }] of parts.entries()) {
    change(book, 'server_stock_draws', id, -qty, -costMinor);
    const layer = book.get('SELECT place_id, received_on, qty FROM server_stock_layers WHERE id = ?', [layerId]);
    const isBack = layer?.place_id === placeId && (Number(layer.qty) < 0 || !isAveraged(book));
    const target = isBack ? layerId : layerFor(book, { ...movement, date: String(layer?.received_on) });
    const isLast = missing === 0n && at === parts.length - 1;
    const cost = isLast ? costMinor + rest : costMinor;
    change(book, 'server_stock_layers', target, qty, cost);
    // Notes what a return gave back, in case the return itself is taken back.
    if (undoing?.drawnBy === movement.sourceId && undoing.undone !== movement.sourceId) {
      insert(book, 'server_stock_draws', {
        source_id: movement.sourceId,
        layer_id: target,
        qty: -qty,
        cost_minor: -cost,
      });
    }
  }
  if (missing > 0n) change(book, 'server_stock_layers', layerFor(book, movement), missing, rest);
  return true;
}

/** What was sold of the goods that a document had brought, the last first. */
const soldSince = (book: SqliteLike, { productId, placeId }: Shelf, broughtBy: string, qty: bigint): LayerPart[] => {
  const sold = book.all(
    `SELECT d.* FROM server_stock_layers l JOIN server_stock_draws d ON d.layer_id = l.id AND d.qty > 0
     WHERE l.product_id = ? AND l.place_id = ? AND l.qty >= 0 AND (l.source_id = ? OR ?) ORDER BY d.id DESC`,
    [productId, placeId, broughtBy, Number(isAveraged(book))],
  );
  return take(sold.map(partOf), qty);
};

const leftOf = (parts: readonly LayerPart[], qty: bigint, costMinor: bigint) => ({
  missing: qty - sum(parts.map((part) => part.qty)),
  rest: costMinor - sum(parts.map((part) => part.costMinor)),
});

/** Mostly a new layer. Averaged stock has a single one, and so have goods that are sold before they come. */
function layerFor(
  book: SqliteLike,
  { productId, placeId, date, sourceId }: Pick<Movement, 'productId' | 'placeId' | 'date' | 'sourceId'>,
  { isShort = false } = {},
): number {
  const [open] = isAveraged(book) && !isShort ? openLayers(book, { productId, placeId }) : [];
  const row =
    open ??
    book.get(
      `SELECT id FROM server_stock_layers WHERE product_id = ? AND place_id = ?
         AND (qty < 0 OR (qty = 0 AND cost_minor <> 0)) AND (qty = 0 OR ?) ORDER BY qty LIMIT 1`,
      [productId, placeId, Number(isShort)],
    ) ??
    book.get(
      `INSERT INTO server_stock_layers (product_id, place_id, received_on, source_id, qty, cost_minor)
       VALUES (?, ?, ?, ?, 0, 0) RETURNING id`,
      [productId, placeId, date, sourceId],
    );
  return Number(row?.id);
}

export function change(book: SqliteLike, table: string, id: number, qty: bigint, cost: bigint): void {
  book.run(`UPDATE ${table} SET qty = qty + ?, cost_minor = cost_minor + ? WHERE id = ?`, [qty, cost, id]);
}

/** Read one by one: mostly the first is enough. */
export function* openLayers(book: SqliteLike, shelf: Shelf, undoing?: Undoing): Generator<LayerPart> {
  const { productId, placeId } = shelf;
  const back = undoing && !isAveraged(book) ? givenBack(book, shelf, undoing.undone) : [];
  yield* back;
  const direction = costingMethod({ book }) === 'LIFO' ? 'DESC' : 'ASC';
  const sql = `SELECT id, id AS layer_id, qty, cost_minor FROM server_stock_layers
    WHERE product_id = ?1 AND place_id = ?2 AND qty > 0
    ORDER BY ${undoing ? OWN_FIRST : ''} received_on ${direction}, id ${direction} LIMIT 1 OFFSET ?3`;
  const own = undoing ? [undoing.undone, undoing.drawnBy] : [];
  for (let at = 0; ; at++) {
    const row = book.get(sql, [productId, placeId, at, ...own]);
    if (!row) return;
    const part = partOf(row);
    const taken = back.find(({ id }) => id === part.id);
    if (!taken) yield part;
    else if (part.qty > taken.qty) {
      yield { ...part, qty: part.qty - taken.qty, costMinor: part.costMinor - taken.costMinor };
    }
  }
}

/** Goods that a return gave back and that are still there. They leave again at the same cost when it is taken back. */
const givenBack = (book: SqliteLike, { productId, placeId }: Shelf, returnId: string): LayerPart[] =>
  book
    .all(
      `SELECT l.id, l.id AS layer_id, l.qty, l.cost_minor, -SUM(d.qty) AS given, -SUM(d.cost_minor) AS given_cost
       FROM server_stock_draws d JOIN server_stock_layers l ON l.id = d.layer_id
       WHERE d.source_id = ? AND d.qty < 0 AND l.product_id = ? AND l.place_id = ? AND l.qty > 0 GROUP BY l.id`,
      [returnId, productId, placeId],
    )
    .map((row) => {
      const layer = partOf(row);
      const [part = layer] = take([layer], BigInt(Number(row.given)));
      const costMinor = BigInt(Number(row.given_cost));
      return part.qty < layer.qty && costMinor <= layer.costMinor ? { ...part, costMinor } : part;
    });

/** As SQL, puts first the layers that the undone document had brought, and those from which `drawnBy` took. */
const OWN_FIRST = `(source_id IS ?4 OR id IN (SELECT layer_id FROM server_stock_draws WHERE source_id = ?5)) DESC,`;

const drawsOf = (book: SqliteLike, sourceId: string, productId: string): LayerPart[] =>
  book
    .all(
      `SELECT d.id, d.layer_id, d.qty, d.cost_minor FROM server_stock_draws d
       JOIN server_stock_layers l ON l.id = d.layer_id AND l.product_id = ?
       WHERE d.source_id = ? AND d.qty > 0 ORDER BY d.id DESC`,
      [productId, sourceId],
    )
    .map(partOf);

export const partOf = ({ id, layer_id, qty, cost_minor }: SqlRow): LayerPart => ({
  id: Number(id),
  layerId: Number(layer_id),
  qty: BigInt(Number(qty)),
  costMinor: BigInt(Number(cost_minor)),
});
