import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { businessDaySpan } from '../../../packages/shared/business-day.ts';
import type { Migration } from '../../store/migrations.ts';
import { LATER } from './counts.ts';
import type { State } from './replay.ts';
import { keepState, relive } from './settling.ts';
import { totalOf } from './some-goods.ts';
import { OPENS, SPACE } from './tables.ts';

/**
 * Books of earlier releases, which costed goods in the order in which they were entered. Where that comes to the same, as it mostly does,
 * their past can be lived through again. The shelves of other products stay as they stood, and their past as it was posted.
 */
export const statesOfOldBooks: Migration = {
  id: '2027-01-05 states of old books',
  run(book) {
    const counted = new Map<unknown, SqlRow[]>();
    const medicines = medicinesIn(book);
    for (const count of book.all(COUNTED)) {
      if (count.unit_cost_minor !== null && medicines.has(count.product_id)) continue;
      counted.set(count.product_id, [...(counted.get(count.product_id) ?? []), count]);
    }
    const products = book.all('SELECT DISTINCT product_id AS id FROM stock_movements');
    for (const { id } of products) layStates(book, String(id), counted.get(id) ?? []);
    book.exec(`
      DROP TRIGGER server_movement_written;
      DROP TABLE server_uncounted_movements;
      DROP TABLE server_stock_draws;
      DROP TABLE server_stock_layers;
      DROP TABLE server_goods_ahead;
      DROP TABLE server_first_counts`);
  },
};

/** Each lot of a medicine has an opening of its own, and nobody has counted them together. */
function medicinesIn(book: SqliteLike): ReadonlySet<unknown> {
  // The table comes with the pharmacy's own steps.
  const hasLots = book.get("SELECT 1 FROM sqlite_schema WHERE name = 'server_medicine_lots'");
  return new Set(hasLots && book.all('SELECT product_id AS id FROM server_medicine_lots').map(({ id }) => id));
}

/** The opening stock, and what somebody has counted since. */
const COUNTED = `SELECT * FROM (
  SELECT m.product_id, m.warehouse_id AS place_id, m.source_type, m.source_id, m.movement_date AS day, m.hlc AS entered,
    COALESCE(m.unit_cost_minor, 0) AS unit_cost_minor, 1 AS is_first, f.hlc = '' AS is_morning
  FROM stock_movements m LEFT JOIN server_first_counts f ON f.product_id = m.product_id
  WHERE m.source_type = 'opening_balance' AND m.server_moment > 0
    -- What was sold before it had brought further ones.
    AND m.rowid = (SELECT MIN(rowid) FROM stock_movements WHERE product_id = m.product_id AND source_type = 'opening_balance')
  UNION ALL
  SELECT i.value ->> 'productId', d.content ->> 'warehouse_id', d.kind, d.id, d.document_date, t.details ->> 'counted_at', NULL,
    EXISTS (SELECT 1 FROM json_each(d.content, '$.items') l
      WHERE l.value ->> 'product_id' = i.value ->> 'productId' AND l.value ->> 'is_first'), 0
  FROM server_documents d JOIN json_each(iif(json_valid(d.asked), d.asked, '{}'), '$.items') i LEFT JOIN server_document_details t ON t.id = d.id
  WHERE d.kind = 'stock_adjustment' AND d.status <> 'void' AND i.value ->> 'counted' IS NOT NULL
) WHERE place_id IS NOT NULL GROUP BY product_id, place_id, source_id`;

function layStates(book: SqliteLike, productId: string, counted: readonly SqlRow[]): void {
  book.run('SAVEPOINT counted');
  const counts = counted.map((count, nth) => countOf(book, count, nth));
  for (const count of counts) {
    insert(book, 'server_counts', count);
    book.run(
      `UPDATE stock_movements SET server_moment = 0 WHERE product_id = ?1 AND warehouse_id = ?4 AND (source_id = ?2 OR ?3 AND ${OPENS})`,
      [productId, count.source_id, Number(count.unit_cost_minor !== null), count.place_id],
    );
  }
  let isSame = true;
  for (const { happening, later = [], qty, costMinor } of relive(book, productId)) {
    const { posted } = happening;
    isSame = qty === posted.qty && costMinor === posted.costMinor && later.length === 0;
    if (!isSame) break;
  }
  if (!isSame) book.run('ROLLBACK TO counted');
  book.run('RELEASE counted');
  if (isSame) return;
  layFloor(book, productId);
  // What was counted up to then is past, but the opening stock can still be corrected.
  for (const count of counts) {
    if (count.unit_cost_minor !== null) insert(book, 'server_counts', { ...count, moment: 0 });
  }
}

/** When something was counted, and what lay there then as the book has it. */
function countOf(
  book: SqliteLike,
  { source_type = null, day = null, is_morning, entered, ...count }: SqlRow,
  nth: number,
) {
  const { product_id = null, place_id = null, source_id = null, unit_cost_minor = null } = count;
  const own = book.get(
    `SELECT MAX(server_moment) AS at, MAX(server_moment - ${SPACE} * rowid) AS morning FROM stock_movements
     WHERE source_type = ? AND source_id = ? AND +product_id = ? AND server_moment > 0`,
    [source_type, source_id, product_id],
  );
  // Where nothing was found, no movement tells the moment: it was after all others of that day.
  const moment = Number((is_morning === 1 ? own?.morning : own?.at) ?? eveningOf(book, String(day)) + nth);
  const isOpening = unit_cost_minor !== null;
  const there = book.get(
    `SELECT SUM(qty_delta_scaled) AS qty, SUM(iif(is_more, qty_delta_scaled, 0)) AS more, SUM(iif(is_more, total_cost_minor, 0)) AS cost
     FROM (SELECT *, ?4 AND ${OPENS} AS is_opened, ?4 AND ${OPENS} AND source_id <> ?5 AS is_more FROM stock_movements
       WHERE product_id = ?1 AND warehouse_id = ?2 AND server_moment > 0)
     WHERE server_moment <= ?3 OR is_opened`,
    [product_id, place_id, moment, Number(isOpening), source_id],
  );
  return {
    ...{ product_id, place_id, source_id, unit_cost_minor, moment, is_first: count.is_first ?? 0 },
    // Nobody is asked whether something was entered in the place of what was taken back before the upgrade.
    entered: entered ?? '~',
    qty: there?.qty ?? 0,
    corrected_qty: there?.more ?? 0,
    corrected_minor: there?.cost ?? 0,
  };
}

function eveningOf(book: SqliteLike, day: string): number {
  const timezone = String(book.get('SELECT timezone FROM server_business')?.timezone ?? 'UTC');
  return businessDaySpan(day, timezone).end.getTime() * 1000 + LATER;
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
