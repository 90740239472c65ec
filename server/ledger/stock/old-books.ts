import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import type { Migration } from '../../store/migrations.ts';
import type { State } from './replay.ts';
import { keepState, relive } from './settling.ts';
import { totalOf } from './some-goods.ts';

/**
 * Books of earlier releases, which costed goods in the order in which they were entered. Where that comes to the same, as it mostly does,
 * their past can be lived through again. The shelves of other products stay as they stood, and their past as it was posted.
 */
export const statesOfOldBooks: Migration = {
  id: '2027-01-05 states of old books',
  run(book) {
    const products = book.all('SELECT DISTINCT product_id AS id FROM stock_movements');
    for (const { id } of products) layStates(book, String(id));
    book.exec(`
      DROP TRIGGER server_movement_written;
      DROP TABLE server_uncounted_movements;
      DROP TABLE server_stock_draws;
      DROP TABLE server_stock_layers;
      DROP TABLE server_goods_ahead`);
  },
};

function layStates(book: SqliteLike, productId: string): void {
  let isSame = true;
  for (const { happening, costMinor, later = [] } of relive(book, productId)) {
    isSame = costMinor === happening.posted.costMinor && later.length === 0;
    if (!isSame) break;
  }
  if (!isSame) layFloor(book, productId);
}

function layFloor(book: SqliteLike, productId: string): void {
  book.run('DELETE FROM server_stock_states WHERE product_id = ?', [productId]);
  const last = book.get('SELECT MAX(server_moment) AS at FROM stock_movements WHERE product_id = ?', [productId]);
  keepState(book, productId, { at: Number(last?.at), steps: 0, kept: 'floor', state: shelvesOf(book, productId) });
}

/** The shelves as the earlier release had them. */
function shelvesOf(book: SqliteLike, productId: string): State {
  const shelves: State['shelves'] = {};
  const held = book.all(
    `SELECT warehouse_id AS place, SUM(qty_delta_scaled) AS qty, SUM(total_cost_minor) AS cost FROM stock_movements
     WHERE product_id = ? AND sync_state <> 'deleted' GROUP BY 1`,
    [productId],
  );
  for (const { place, qty, cost } of held) {
    const all = { qty: BigInt(Number(qty)), costMinor: BigInt(Number(cost ?? 0)) };
    const layers = book
      .all(
        `SELECT source_id, qty, cost_minor FROM server_stock_layers WHERE product_id = ? AND place_id = ? AND qty > 0
         ORDER BY received_on, id`,
        [productId, place ?? null],
      )
      .map((row, at) => ({
        from: String(row.source_id),
        at,
        qty: BigInt(Number(row.qty)),
        costMinor: BigInt(Number(row.cost_minor)),
      }));
    const known = totalOf(layers);
    const isKnown = known.qty === all.qty && known.costMinor === all.costMinor;
    const isOwed = all.qty < 0n;
    shelves[String(place)] = {
      layers: isKnown ? layers : all.qty > 0n ? [{ from: '', at: 0, ...all }] : [],
      owed: isOwed ? [{ by: '', qty: -all.qty, costMinor: -all.costMinor }] : [],
      lost: [],
      restMinor: all.qty === 0n ? all.costMinor : 0n,
    };
  }
  const last = book.get('SELECT cached_unit_cost AS bought FROM product_cost_cache WHERE product_id = ?', [productId]);
  const price = last?.bought == null ? undefined : { qty: QTY_SCALE, costMinor: BigInt(Number(last.bought)) };
  return { shelves, price, isBought: price !== undefined };
}
