import { insert } from '../../../packages/database/insert.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { type LedgerCall, stamp } from '../feed.ts';
import { costingMethod } from './costing-method.ts';
import { corrected, type Lived, readState, replay, type State, writeState } from './replay.ts';
import { type Goods, totalOf } from './some-goods.ts';
import { publishMovements } from './stock-moves.ts';
import {
  type Change,
  comingTo,
  firstPrice,
  happeningsAfter,
  type Known,
  noteMoments,
  readParts,
  writeParts,
} from './timeline.ts';

/** A state is kept after so many happenings, from which the past can be lived through again. */
const KEPT_AFTER = 500;
/** So much is done while somebody waits: happenings to live through, and documents that get another cost. */
const MOST = { steps: 20_000, changes: 300 };
/** So much in one step behind what people ask for, which takes some hundredths of a second. */
export const IN_A_STEP = { steps: 4_000, changes: 50 };
/** A device brings hundreds of sales. Where they are late, their past is lived through once, after the last of them. */
const MOST_PUSHED = { steps: 20, changes: 20 };

/** `latest` gives way to the next one, `kept` doesn't, and before a `floor` nothing is lived through again. */
type Kept = 'latest' | 'kept' | 'floor';

interface StateRow {
  readonly at: number;
  /** How many things happened since the state that was kept before it. */
  readonly steps: number;
  readonly kept: Kept;
  readonly state: State;
}

function lastState(book: SqliteLike, productId: string): StateRow {
  const row = book.get('SELECT * FROM server_stock_states WHERE product_id = ? ORDER BY at DESC LIMIT 1', [productId]);
  if (!row) return { at: -1, steps: 0, kept: 'kept', state: { shelves: {} } };
  return { at: Number(row.at), steps: Number(row.steps), kept: row.kept as Kept, state: readState(String(row.state)) };
}

export function keepState(book: SqliteLike, productId: string, { at, steps, kept, state }: StateRow): void {
  const shelves = Object.values(state.shelves);
  const layers = shelves.flatMap((shelf) => shelf.layers);
  const [there, owed] = [totalOf(layers), totalOf(shelves.flatMap((shelf) => shelf.owed))];
  const rest = sum(shelves.map(({ restMinor }) => restMinor));
  insert(book, 'server_stock_states', {
    product_id: productId,
    at,
    steps,
    kept,
    state: writeState(state),
    qty: there.qty - owed.qty,
    cost_minor: there.costMinor - owed.costMinor + rest,
    layers: layers.length,
  });
}

/** Lives through all that happened after the last state. Whoever stops goes on from there the next time. */
export function* relive(book: SqliteLike, productId: string): Generator<Lived<Known>> {
  const last = lastState(book, productId);
  const { state } = last;
  const future = {
    firstPrice: state.price ? undefined : firstPrice(book, productId),
    coming: (after: Known) => comingTo(book, productId, after),
  };
  let { at, steps, kept } = last;
  try {
    for (const lived of replay(costingMethod({ book }), state, happeningsAfter(book, productId, last.at), future)) {
      at = lived.happening.at;
      steps += 1;
      kept = 'latest';
      yield lived;
      if (steps < KEPT_AFTER || !isWhole(lived) || hasLent(state)) continue;
      keepState(book, productId, { at, steps, kept: 'kept', state });
      [steps, kept] = [0, 'kept'];
    }
  } finally {
    if (at > last.at && last.kept === 'latest') {
      book.run('DELETE FROM server_stock_states WHERE product_id = ? AND at = ?', [productId, last.at]);
    }
    if (at > last.at && kept === 'latest') keepState(book, productId, { at, steps, kept, state });
  }
}

/** Both sides of a transfer are one. */
const isWhole = ({ happening, qty }: Lived): boolean => happening.kind !== 'moved' || qty > 0n;

/** Whether goods have left that are still to come: whoever goes on from there must know all that comes. */
const hasLent = ({ shelves }: State): boolean =>
  Object.values(shelves).some(({ owed }) => owed.some(({ by }) => by !== ''));

/** The shelves as they stand now. Whoever changes them changes nothing in the book. */
export const presentState = (call: LedgerCall, productId: string): State => {
  settleCosts(call);
  const { state } = lastState(call.book, productId);
  // Until its past is known, its goods cost as much as the last.
  const isWaiting = call.book.get('SELECT 1 FROM server_unsettled WHERE product_id = ?', [productId]);
  return isWaiting ? { ...state, shelves: {} } : state;
};

/** From a moment on, a product has to be lived through anew. */
export function liveAnewFrom(book: SqliteLike, productId: string, at: number): void {
  book.run("DELETE FROM server_stock_states WHERE product_id = ? AND at >= ? AND kept <> 'floor'", [productId, at]);
  book.run('INSERT OR IGNORE INTO server_unsettled (product_id) VALUES (?)', [productId]);
}

/** What was sold before it came may have taken what is new, or is no longer: then it begins before that. */
export function liveAnew(book: SqliteLike, { productId, placeId, at, isDeparture }: Change): void {
  liveAnewFrom(book, productId, at);
  while (!isDeparture) {
    const last = lastState(book, productId);
    if (last.kept === 'floor' || last.at < 0) return;
    // What had left before any price was known has the first.
    const since = last.state.price ? last.state.shelves[placeId]?.lackedAt : 0;
    if (since === undefined && !hasLent(last.state)) return;
    liveAnewFrom(book, productId, since ?? last.at);
  }
}

/** Works out what everything has cost since the last change. `postLateCosts` posts the differences. */
export function settleCosts(call: LedgerCall): void {
  const { book } = call;
  for (const change of noteMoments(call)) liveAnew(book, change);
  for (const { id } of book.all('SELECT product_id AS id FROM server_unsettled WHERE NOT is_long'))
    settleProduct(call, String(id), call.isPushed ? MOST_PUSHED : MOST);
}

export function settleProduct(call: LedgerCall, productId: string, most = MOST): void {
  const { book } = call;
  let [steps, changes, isLong] = [0, 0, false];
  for (const lived of relive(book, productId)) {
    changes += settle(call, productId, lived);
    steps += 1;
    isLong = isWhole(lived) && (steps >= most.steps || changes >= most.changes);
    if (isLong) break;
  }
  if (isLong) book.run('UPDATE server_unsettled SET is_long = 1 WHERE product_id = ?', [productId]);
  else book.run('DELETE FROM server_unsettled WHERE product_id = ?', [productId]);
}

/** Brings what the book has posted to what it was worth. Says how many documents get another cost. */
function settle(call: LedgerCall, productId: string, { happening, later = [], parts, ...lived }: Lived<Known>): number {
  const { book } = call;
  const { posted, movementId, id, kind } = happening;
  if (kind === 'sold') keepParts(book, id, productId, parts);
  for (const correction of later) {
    const sale = book.get(
      `SELECT m.id, p.parts FROM stock_movements m LEFT JOIN server_parts p ON p.source_id = m.source_id AND p.product_id = m.product_id
       WHERE m.source_id = ? AND m.product_id = ? AND m.server_moment > 0 LIMIT 1`,
      [correction.id, productId],
    );
    if (sale?.parts) keepParts(book, correction.id, productId, corrected(readParts(String(sale.parts)), correction));
    changeCost(book, String(sale?.id), -correction.moreMinor);
  }
  const more = { qty: lived.qty - posted.qty, costMinor: lived.costMinor - posted.costMinor };
  if (more.qty === 0n && movementId) changeCost(book, movementId, more.costMinor);
  else if (more.qty !== 0n || more.costMinor !== 0n) postFound(call, productId, happening, more);
  return later.length + Number(more.qty !== 0n || more.costMinor !== 0n);
}

/** A return asks what its sale had cost, which only tells all of it together. */
function keepParts(book: SqliteLike, id: string, productId: string, parts: readonly Goods[]): void {
  if (parts.length > 1) {
    book.run('INSERT OR REPLACE INTO server_parts VALUES (?, ?, ?)', [id, productId, writeParts(parts)]);
  } else book.run('DELETE FROM server_parts WHERE source_id = ? AND product_id = ?', [id, productId]);
}

/** Adds `more` to the cost of a movement. `postLateCosts` brings it into the ledger. */
function changeCost(book: SqliteLike, movementId: string, more: bigint): void {
  if (more === 0n) return;
  book.run('UPDATE stock_movements SET total_cost_minor = COALESCE(total_cost_minor, 0) + ? WHERE id = ?', [
    more,
    movementId,
  ]);
  insert(book, 'server_late_costs', { movement_id: movementId, cost_minor: more });
}

/** Changes what goods are worth that were bought or made, and of what has left of them. */
export function repriceReceipt(book: SqliteLike, movementId: string, more: bigint): void {
  changeCost(book, movementId, more);
  const row = book.get('SELECT *, server_moment AS at FROM stock_movements WHERE id = ?', [movementId]);
  if (!row || Number(row.at ?? 0) === 0) return;
  const [productId, placeId] = [String(row.product_id), String(row.warehouse_id)];
  liveAnew(book, { productId, placeId, at: Number(row.at) });
}

/** A count has found more or less than is posted. */
export function postFound(
  call: LedgerCall,
  productId: string,
  count: Pick<Known, 'id' | 'placeId'>,
  { qty, costMinor }: Goods,
): void {
  const { book, tenant } = call;
  const many = book.get(
    "SELECT COUNT(*) AS n FROM stock_movements WHERE source_type = 'stock_count' AND source_id = ?",
    [count.id],
  );
  const id = `${count.id}:late${many?.n}`;
  const day = book.get(
    `SELECT document_date AS day FROM server_documents WHERE id = ?1
     UNION ALL SELECT movement_date FROM stock_movements WHERE source_type = 'opening_balance' AND source_id = ?1 LIMIT 1`,
    [count.id],
  );
  insert(book, 'stock_movements', {
    id,
    tenant_id: tenant.id,
    product_id: productId,
    warehouse_id: count.placeId,
    movement_date: reversalDay(call, String(day?.day)),
    movement_type: 'count',
    qty_delta_scaled: Number(qty),
    unit_cost_minor: null,
    total_cost_minor: 0,
    currency: tenant.currency,
    source_type: 'stock_count',
    source_id: count.id,
    hlc: stamp(call),
    sync_state: 'synced',
    server_moment: 0,
  });
  publishMovements(call, 'stock_count', count.id);
  changeCost(book, id, costMinor);
}

/** The next product of which something is still to be worked out. */
export const nextUnsettled = (book: SqliteLike) =>
  book.get('SELECT product_id AS id FROM server_unsettled WHERE is_long LIMIT 1')?.id as string | undefined;
