import { QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { businessDay, businessDaySpan } from '../../../packages/shared/business-day.ts';
import { magnitude } from '../../../packages/shared/decimal.ts';
import { decodeHlc } from '../../../packages/shared/hlc.ts';
import type { LedgerCall } from '../feed.ts';
import { typedPrices } from './past-costs.ts';
import type { Arrival, Earlier, Happening } from './replay.ts';
import type { Goods } from './some-goods.ts';
import { IS_GONE, TAKES_BACK } from './tables.ts';

/** Where the past of a product is other than it was thought to be. */
export interface Change {
  readonly productId: string;
  readonly placeId: string;
  readonly at: number;
  /** Goods have left, or not after all. Of anything else others may have taken before. */
  readonly isDeparture?: boolean;
}

const changeOf = ({ product_id, warehouse_id, at, qty }: SqlRow): Change => ({
  productId: String(product_id),
  placeId: String(warehouse_id),
  at: Number(at),
  isDeparture: Number(qty) <= 0,
});

/** Notes when the latest movements happened. To be called before anybody asks for costs. */
export function noteMoments(call: Pick<LedgerCall, 'book' | 'tenant' | 'now'>): Change[] {
  const { book } = call;
  const latest = book.all(
    `SELECT source_type, source_id, product_id, warehouse_id, movement_date, SUM(qty_delta_scaled) AS qty,
       MAX(${TAKES_BACK}) AS is_back, (SELECT moment FROM server_told_moments t WHERE t.source_id = m.source_id) AS told,
       (EXISTS (SELECT 1 FROM server_counts c WHERE c.source_id = m.source_id AND c.product_id = m.product_id)
         OR source_type = 'stock_adjustment' AND EXISTS (
           SELECT 1 FROM server_documents WHERE id = m.source_id AND content ->> '$.is_opening') AND EXISTS (
           SELECT 1 FROM server_counts c WHERE c.product_id = m.product_id AND unit_cost_minor > 0 AND moment > 0)) AS is_count
     FROM stock_movements m WHERE server_moment IS NULL GROUP BY 1, 2, 3, 4, 5 ORDER BY MIN(rowid)`,
  );
  // All that a document does with a product has one moment.
  const moments = new Map<string, number>();
  return latest.flatMap((row) => {
    const floor = floorOf(book, String(row.product_id));
    const gone = row.is_back === 1 ? takenBack(book, row, floor) : undefined;
    if (gone) return gone;
    const key = `${row.source_id} ${row.product_id}`;
    // Of a count, `server_counts` tells the moment.
    const at = row.is_count === 1 ? 0 : (moments.get(key) ?? momentAfter(call, row, floor));
    moments.set(key, at);
    book.run(
      `UPDATE stock_movements SET server_moment = ? WHERE server_moment IS NULL AND source_id = ? AND +product_id = ?
         AND +warehouse_id = ? AND movement_date = ?`,
      [at, row.source_id ?? null, row.product_id ?? null, row.warehouse_id ?? null, row.movement_date ?? null],
    );
    return at === 0 ? [] : [changeOf({ ...row, at })];
  });
}

/** Notes that something never happened. Undefined where that was before the floor: then its goods go back now. */
function takenBack(book: SqliteLike, row: SqlRow, floor: number): Change[] | undefined {
  const own = [String(row.source_type), String(row.source_id), String(row.product_id)];
  const gone = book.all(
    `SELECT product_id, warehouse_id, server_moment AS at, SUM(qty_delta_scaled) AS qty FROM stock_movements
     WHERE ${IS_GONE} AND product_id = ?3 AND server_moment > 0 GROUP BY 1, 2, 3`,
    own,
  );
  if (gone.some(({ at }) => Number(at) <= floor)) return undefined;
  book.run(`UPDATE stock_movements SET server_moment = 0 WHERE ${IS_GONE} AND product_id = ?3`, own);
  return gone.map(changeOf);
}

function momentAfter(call: Pick<LedgerCall, 'book' | 'tenant' | 'now'>, row: SqlRow, floor: number): number {
  const { book } = call;
  const productId = String(row.product_id);
  if (row.told != null) return freeMoment(book, productId, Math.max(Number(row.told), floor + 1));
  return lastMoment(book, productId, Math.max(momentOf(call, String(row.movement_date)), floor + 1));
}

/** Up to when the past of a product stays as an earlier release had posted it. */
const floorOf = (book: SqliteLike, productId: string): number =>
  Number(book.get("SELECT at FROM server_stock_states WHERE product_id = ? AND kept = 'floor'", [productId])?.at ?? 0);

/**
 * Something happened when it was entered, now or as a device has stamped it, if that was on its day. What is entered later stands in
 * the last second of that day. Moments are told in microseconds since 1970.
 */
export function momentOf({ now, tenant }: Pick<LedgerCall, 'now' | 'tenant'>, day: string, stamp = ''): number {
  const entered = { physical: now.getTime(), logical: 0 };
  const stamped = decodeHlc(stamp) ?? entered;
  const isOfDay = ({ physical }: typeof entered) => businessDay(new Date(physical), tenant.timezone) === day;
  const own = [stamped, entered].find(isOfDay);
  if (own) return own.physical * 1000 + Math.min(own.logical, 999);
  const { start, end } = businessDaySpan(day, tenant.timezone);
  return (stamped.physical < start.getTime() ? start.getTime() : end.getTime() - 999) * 1000;
}

/** Says when a document happened that is about to be posted, where its date doesn't tell. */
export const tellMoment = (book: SqliteLike, sourceId: string, moment: number): void =>
  book.run('INSERT OR REPLACE INTO server_told_moments (source_id, moment) VALUES (?, ?)', [sourceId, moment]);

/** Somebody has said what was entered in the place of a document that was taken back, or that nothing was. */
export const noteReplaced = (book: SqliteLike, id: string): void =>
  book.run(
    `INSERT INTO server_told_moments (source_id, is_replaced) VALUES (?, 1)
     ON CONFLICT (source_id) DO UPDATE SET is_replaced = 1`,
    [id],
  );

/** What is entered for the same moment stands after the others: of one product, no two things have the same. */
export function lastMoment(book: SqliteLike, productId: string, at: number): number {
  const last = book.get(
    `SELECT MAX(at) AS at FROM (
       SELECT MAX(server_moment) AS at FROM stock_movements WHERE product_id = ?1 AND server_moment BETWEEN ?2 AND ?3
       UNION ALL SELECT MAX(moment) FROM server_counts WHERE product_id = ?1 AND moment BETWEEN ?2 AND ?3)`,
    [productId, at, at + 999_999],
  )?.at;
  return last == null ? at : Number(last) + 1;
}

/** The moment that somebody has told, or the first one after it that is free. */
function freeMoment(book: SqliteLike, productId: string, at: number): number {
  const isTaken = `SELECT 1 FROM stock_movements WHERE product_id = ?1 AND server_moment = ?2
    UNION ALL SELECT 1 FROM server_counts WHERE product_id = ?1 AND moment = ?2`;
  while (book.get(isTaken, [productId, at])) at += 1;
  return at;
}

/** Something that happened, with what the book has posted of it. */
export interface Known extends Happening {
  readonly posted: Goods;
  /** The movement that bears what it turns out to cost more or less. */
  readonly movementId: string | undefined;
}

/** So many movements are read at once. */
const AT_ONCE = 500;

/** All that happened to a product after a moment. */
export function* happeningsAfter(book: SqliteLike, productId: string, after: number): Generator<Known> {
  const others = [...countsAfter(book, productId, after), ...typedPrices(book, productId, after)].sort(
    (one, other) => one.at - other.at,
  );
  for (const known of joined(book, productId, movementsAfter(book, productId, after))) {
    while (others[0] && others[0].at <= known.at) yield others.shift() as Known;
    yield known;
  }
  yield* others;
}

function* movementsAfter(book: SqliteLike, productId: string, after: number): Generator<SqlRow> {
  for (let last: SqlRow | undefined = { at: Math.max(after, 0), no: Number.MAX_SAFE_INTEGER }; last; ) {
    const rows = book.all(
      `SELECT m.id, m.rowid AS no, m.source_id, m.warehouse_id, m.server_moment AS at, m.movement_type, m.qty_delta_scaled AS qty,
         m.total_cost_minor AS cost, m.unit_cost_minor AS unit, d.source_id AS first
       FROM stock_movements m LEFT JOIN server_documents d ON m.source_type IN ('return', 'stock_adjustment') AND d.id = m.source_id
       WHERE m.product_id = ? AND (m.server_moment, m.rowid) > (?, ?)
       ORDER BY m.server_moment, m.rowid LIMIT ${AT_ONCE}`,
      [productId, Number(last.at), Number(last.no)],
    );
    yield* rows;
    last = rows.length < AT_ONCE ? undefined : rows.at(-1);
  }
}

/** The lines of a document together. */
function* joined(book: SqliteLike, productId: string, rows: Iterable<SqlRow>): Generator<Known> {
  let open: Known | undefined;
  for (const row of rows) {
    const next = knownOf(book, productId, row);
    if (open?.id === next.id && open.placeId === next.placeId && open.qty * next.qty > 0n) {
      open = {
        ...open,
        qty: open.qty + next.qty,
        posted: { qty: open.qty + next.qty, costMinor: open.posted.costMinor + next.posted.costMinor },
        price: open.price &&
          next.price && {
            qty: open.price.qty + next.price.qty,
            costMinor: open.price.costMinor + next.price.costMinor,
          },
      };
      continue;
    }
    if (open) yield open;
    open = next;
  }
  if (open) yield open;
}

function knownOf(book: SqliteLike, productId: string, row: SqlRow): Known {
  const [type, at, qty, costMinor] = [
    String(row.movement_type),
    Number(row.at),
    BigInt(Number(row.qty)),
    BigInt(Number(row.cost ?? 0)),
  ];
  const isIn = qty > 0n && BOUGHT.includes(type);
  const kind = isIn ? 'bought' : type === 'transfer' ? 'moved' : CHANGED.includes(type) ? 'changed' : 'sold';
  // A gift costs nothing. What comes back of the time before the floor has its cost.
  const isPriced = kind === 'bought' || (qty > 0n && (type === 'reversal' || (kind === 'changed' && row.unit === 0)));
  return {
    id: String(row.source_id),
    placeId: String(row.warehouse_id),
    at,
    kind,
    qty,
    price: isPriced ? { qty, costMinor } : undefined,
    of: row.first == null || kind === 'bought' ? undefined : earlier(book, productId, String(row.first), at),
    posted: { qty, costMinor },
    movementId: String(row.id),
  };
}

/** Books of earlier releases have opening stock below zero. */
const CHANGED = ['adjustment', 'reversal', 'opening_stock'];
/** What brings goods at a cost of their own. */
const BOUGHT = ['purchase_receipt', 'production_receipt', 'opening_stock'];
const ARE_BOUGHT = BOUGHT.map((type) => `'${type}'`).join();

/** The document whose goods come back at a moment; nothing where it never happened. */
export function earlier(
  book: SqliteLike,
  productId: string,
  id: string,
  before = Number.MAX_SAFE_INTEGER,
): Earlier | undefined {
  const first = book.get(
    `SELECT MIN(server_moment) AS at, SUM(qty_delta_scaled) AS qty, SUM(total_cost_minor) AS cost,
       (SELECT parts FROM server_parts WHERE source_id = ?1 AND product_id = ?2) AS parts
     FROM stock_movements WHERE source_type IN ('sale', 'purchase', 'return') AND source_id = ?1 AND +product_id = ?2 AND server_moment > 0`,
    [id, productId],
  );
  if (first?.at == null) return undefined;
  const back = book.get(
    `SELECT SUM(m.qty_delta_scaled) AS qty FROM server_documents d CROSS JOIN stock_movements m
       ON m.source_type = 'return' AND m.source_id = d.id AND +m.product_id = ?2 AND m.server_moment > 0 AND m.server_moment < ?3
     WHERE d.source_id = ?1 AND d.kind = 'return'`,
    [id, productId, before],
  );
  const all = { qty: magnitude(BigInt(Number(first.qty))), costMinor: magnitude(BigInt(Number(first.cost))) };
  return {
    id,
    at: Number(first.at),
    goods: first.parts ? readParts(String(first.parts)) : [all],
    before: magnitude(BigInt(Number(back?.qty ?? 0))),
  };
}

export const readParts = (text: string): Goods[] =>
  (JSON.parse(text) as [number, number][]).map(([qty, cost]) => ({ qty: BigInt(qty), costMinor: BigInt(cost) }));

export const writeParts = (parts: readonly Goods[]): string =>
  JSON.stringify(parts.map(({ qty, costMinor }) => [Number(qty), Number(costMinor)]));

/** What is bought or moved to a place after a moment, until somebody counts there. */
export function* comingTo(book: SqliteLike, productId: string, { placeId, at }: Happening): Generator<Arrival> {
  const count = book.get(
    'SELECT MIN(moment) AS at FROM server_counts WHERE product_id = ? AND place_id = ? AND moment > ?',
    [productId, placeId, at],
  );
  const rows = book.all(
    `SELECT m.id, m.source_id, m.warehouse_id, m.server_moment AS at, m.movement_type, m.qty_delta_scaled AS qty,
       m.total_cost_minor AS cost
     FROM stock_movements m WHERE product_id = ? AND server_moment > ? AND server_moment < ? AND qty_delta_scaled > 0
       AND +warehouse_id = ? AND movement_type IN ('transfer', ${ARE_BOUGHT})
     ORDER BY server_moment, rowid`,
    [productId, at, Number(count?.at ?? Number.MAX_SAFE_INTEGER), placeId],
  );
  yield* joined(book, productId, rows);
}

/** The first price that was paid or typed, where something had left before that. */
export function firstPrice(book: SqliteLike, productId: string): Goods | undefined {
  const [typed] = typedPrices(book, productId, -1).filter(({ price }) => price && price.costMinor > 0n);
  const [counted] = countsAfter(book, productId, -1).filter(({ price }) => price && price.costMinor > 0n);
  const bought = book.get(
    `SELECT server_moment AS at, qty_delta_scaled AS qty, total_cost_minor AS cost FROM stock_movements
     WHERE product_id = ? AND server_moment > 0 AND qty_delta_scaled > 0 AND total_cost_minor > 0
       AND movement_type IN (${ARE_BOUGHT}) ORDER BY server_moment LIMIT 1`,
    [productId],
  );
  const all = [
    typed,
    bought && {
      at: Number(bought.at),
      price: { qty: BigInt(Number(bought.qty)), costMinor: BigInt(Number(bought.cost)) },
    },
    counted,
  ];
  return all.filter((one) => one !== undefined).sort((one, other) => one.at - other.at)[0]?.price;
}

function countsAfter(book: SqliteLike, productId: string, after: number): Known[] {
  const rows = book.all(
    `SELECT c.*, SUM(m.qty_delta_scaled) AS posted, SUM(m.total_cost_minor) AS cost, MIN(m.id) AS movement
     FROM server_counts c LEFT JOIN stock_movements m ON m.source_type IN ('stock_adjustment', 'stock_count', 'opening_balance')
       AND m.source_id = c.source_id AND +m.product_id = c.product_id AND m.warehouse_id = c.place_id
     WHERE c.product_id = ? AND c.moment > ? GROUP BY c.source_id, c.place_id`,
    [productId, after],
  );
  return rows.map((row) => ({
    id: String(row.source_id),
    placeId: String(row.place_id),
    at: Number(row.moment),
    kind: 'counted' as const,
    qty: BigInt(Number(row.qty)),
    price: row.unit_cost_minor == null ? undefined : { qty: QTY_SCALE, costMinor: BigInt(Number(row.unit_cost_minor)) },
    posted: {
      qty: BigInt(Number(row.posted ?? 0) + Number(row.corrected_qty)),
      costMinor: BigInt(Number(row.cost ?? 0) + Number(row.corrected_minor)),
    },
    movementId: row.movement == null ? undefined : String(row.movement),
  }));
}
