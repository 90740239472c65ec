import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound } from '../../../packages/shared/decimal.ts';
import { isSettledInSteps } from './far-ahead.ts';
import { needPatience } from './patience.ts';
import { changeCost } from './repricing.ts';
import { costOfSome, type Goods, take, totalOf } from './some-goods.ts';
import { change, openLayers, partOf, type Shelf } from './stock-layers.ts';

/** So many sales get their cost in one step, which takes some hundredths of a second. */
const AT_ONCE = 50;

/** To be called once the goods that have come are in their layer. */
export function beginSteps(book: SqliteLike, productId: string, { qty, costMinor }: Goods): void {
  book.run(
    `INSERT INTO server_goods_ahead (product_id, unit_cost_minor) VALUES (?, ?)
     ON CONFLICT DO UPDATE SET unit_cost_minor = excluded.unit_cost_minor WHERE unit_cost_minor = 0`,
    [productId, divRound(costMinor * QTY_SCALE, qty)],
  );
  takeStep(book, productId);
}

/** Assigns what has come until now, if others come already: of both together, each would cost something else. */
export function coverFirst(book: SqliteLike, productId: string): void {
  for (const layer of layersAhead(book, productId)) cover(book, layer, 20 * AT_ONCE);
}

/** Does all steps that are left for a product, so that its costs can be gone through anew. */
export function settleRest(book: SqliteLike, productId: string): void {
  if (!isSettledInSteps(book, productId)) return;
  const waiting = book.get(
    `SELECT COUNT(*) AS many FROM server_stock_layers l JOIN server_stock_draws d ON d.layer_id = l.id
     WHERE l.product_id = ? AND l.qty < 0`,
    [productId],
  );
  needPatience(book, Number(waiting?.many));
  while (isSettledInSteps(book, productId)) takeStep(book, productId);
}

export function takeStep(book: SqliteLike, productId: string): void {
  const ahead = layersAhead(book, productId);
  let left = AT_ONCE;
  for (const layer of ahead) if (left > 0) left -= cover(book, layer, left);
  for (const layer of ahead) if (left > 0) left -= costUnknown(book, layer, left);
  if (left > 0) book.run('DELETE FROM server_goods_ahead WHERE product_id = ?', [productId]);
}

const layersAhead = (book: SqliteLike, productId: string): SqlRow[] =>
  book.all('SELECT * FROM server_stock_layers WHERE product_id = ? AND qty < 0 ORDER BY id', [productId]);

/** Assigns goods that have come to the first sales that wait for them. Says how many have got some. */
function cover(book: SqliteLike, { id: shortId, product_id, place_id, qty }: SqlRow, most: number): number {
  const shelf = { productId: String(product_id), placeId: String(place_id) };
  let missing = -BigInt(Number(qty));
  let covered = 0;
  const draws = book.all('SELECT * FROM server_stock_draws WHERE layer_id = ? AND qty > 0 ORDER BY id LIMIT ?', [
    Number(shortId),
    most,
  ]);
  for (const row of draws) {
    const draw = partOf(row);
    const parts = take(openLayers(book, shelf), draw.qty < missing ? draw.qty : missing);
    if (parts.length === 0) break;
    const taken = totalOf(parts);
    const charged = costOfSome(draw, taken.qty);
    const cost = taken.costMinor > 0n ? taken.costMinor : 0n;
    chargeDraw(book, shelf, draw.id, cost - charged);
    for (const [at, part] of parts.entries()) {
      const costMinor = part.costMinor + (at === 0 ? cost - taken.costMinor : 0n);
      change(book, 'server_stock_layers', part.layerId, -part.qty, -costMinor);
      insert(book, 'server_stock_draws', {
        source_id: String(row.source_id),
        layer_id: part.layerId,
        qty: part.qty,
        cost_minor: costMinor,
      });
    }
    change(book, 'server_stock_layers', Number(shortId), taken.qty, charged);
    change(book, 'server_stock_draws', draw.id, -taken.qty, -charged);
    missing -= taken.qty;
    covered += 1;
  }
  book.run('DELETE FROM server_stock_draws WHERE layer_id = ? AND qty = 0 AND cost_minor = 0', [Number(shortId)]);
  return covered;
}

/** Goods that were sold before any cost was known cost as much as the first that were bought. */
function costUnknown(book: SqliteLike, { id, product_id, place_id }: SqlRow, most: number): number {
  const [layerId, productId] = [Number(id), String(product_id)];
  const known = book.get('SELECT * FROM server_goods_ahead WHERE product_id = ?', [productId]);
  const [unitCost, last] = [BigInt(Number(known?.unit_cost_minor)), Number(known?.layer_id)];
  if (unitCost === 0n || layerId < last) return 0;
  const draws = book
    .all(
      'SELECT * FROM server_stock_draws WHERE layer_id = ? AND id > ? AND qty > 0 AND cost_minor = 0 ORDER BY id LIMIT ?',
      [layerId, layerId === last ? Number(known?.draw_id) : 0, most],
    )
    .map(partOf);
  for (const draw of draws) {
    const more = divRound(unitCost * draw.qty, QTY_SCALE);
    const shelf = { productId, placeId: String(place_id) };
    if (!chargeDraw(book, shelf, draw.id, more)) continue;
    change(book, 'server_stock_draws', draw.id, 0n, more);
    change(book, 'server_stock_layers', layerId, 0n, -more);
  }
  book.run('UPDATE server_goods_ahead SET layer_id = ?, draw_id = ? WHERE product_id = ?', [
    layerId,
    draws.at(-1)?.id ?? Number(known?.draw_id),
    productId,
  ]);
  return draws.length;
}

/** Adds `more` to the cost of the movement that took the goods of a draw. False if there is none. */
function chargeDraw(book: SqliteLike, { productId, placeId }: Shelf, drawId: number, more: bigint): boolean {
  const taken = book.get(
    `SELECT m.id FROM server_stock_draws d JOIN stock_movements m ON m.source_type IN (${TAKES}) AND m.source_id = d.source_id
     WHERE d.id = ? AND +m.product_id = ? AND m.warehouse_id = ? AND m.qty_delta_scaled < 0
     ORDER BY m.qty_delta_scaled = -d.qty AND COALESCE(m.total_cost_minor, 0) = -d.cost_minor DESC LIMIT 1`,
    [drawId, productId, placeId],
  );
  if (taken) changeCost(book, String(taken.id), -more, { isFollowed: true });
  return taken !== undefined;
}

/** Documents by which goods leave, or go back, as SQL: their index begins with the kind. */
const TAKES = `'sale', 'return', 'delivery_challan', 'stock_adjustment', 'production_issue', 'purchase', 'opening_balance',
  'production_completion'`;
