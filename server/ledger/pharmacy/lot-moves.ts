import { insert } from '../../../packages/database/insert.ts';
import { exactToNumber, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { SqliteLike, SqlRow } from '../../../packages/database/sqlite-like.ts';
import { magnitude, sum } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { refuse } from '../../http/refusal.ts';
import { replacedWith } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';
import { MAY_BE_SOLD } from '../stock/stock.ts';
import { type Medicine, medicineOfProduct } from './medicines.ts';
import { needDispenser } from './reviews.ts';

/** A part of a lot that comes, goes or could go. */
interface LotPart {
  readonly lotId: string;
  readonly qty: bigint;
  /** The earlier move that it continues or takes back. */
  readonly follows?: number;
}

interface Move {
  readonly medicine: Medicine;
  readonly placeId: string;
  readonly date: string;
  readonly type: string;
  readonly sourceType: string;
  readonly sourceId: string;
  readonly isIn: boolean;
  readonly wanted: bigint;
  /** How much of it has no lot yet. */
  readonly left: bigint;
  /** The document of which all or a part is taken back. */
  readonly undone?: string | undefined;
}

/**
 * Gives every new movement of a medicine to its lots, at the end of the transaction that wrote it: what expires first is sold
 * first, and what comes back finds its lot. One may need what another brings, such as the right transfer in place of a wrong one. Whatever
 * no lot allows is refused with all of its document. So the lots always hold what the stock says.
 */
export function assignLots(call: LedgerCall): void {
  const { book } = call;
  const moved = book.all(
    'SELECT m.* FROM server_unassigned_moves u JOIN stock_movements m ON m.id = u.movement_id ORDER BY u.id',
  );
  if (moved.length === 0) return;
  let waiting = moved.flatMap((row) => readMove(call, row) ?? []);
  while (waiting.length > 0) {
    const rest = waiting.map((move) => ({ move, left: assign(call, move) }));
    const [short] = rest.filter(({ left }) => left > 0n);
    if (short && rest.every(({ move, left }) => left === move.left)) refuseShortage(call, short.move);
    waiting = rest.flatMap(({ move, left }) => (left > 0n ? [{ ...move, left }] : []));
  }
  book.run('DELETE FROM server_unassigned_moves');
}

function readMove(call: LedgerCall, row: SqlRow): Move | undefined {
  const medicine = medicineOfProduct(call, String(row.product_id));
  if (!medicine) return undefined;
  const sourceId = String(row.source_id);
  const change = BigInt(Number(row.qty_delta_scaled));
  const wanted = magnitude(change);
  return {
    medicine,
    placeId: String(row.warehouse_id),
    date: String(row.movement_date),
    type: String(row.movement_type),
    sourceType: String(row.source_type),
    sourceId,
    isIn: change > 0n,
    wanted,
    left: wanted,
    undone: undoneBy(call.book, row, sourceId),
  };
}

/** Gives a move to its lots as far as they have it, and tells how much is left. */
function assign(call: LedgerCall, move: Move): bigint {
  const { isIn, left } = move;
  const parts = take(isIn ? arriving(call, move, left) : leaving(call, move), left);
  for (const part of parts) write(call, move, part, isIn ? part.qty : -part.qty);
  return left - sum(parts.map(({ qty }) => qty));
}

/** A return undoes its sale or purchase, a transfer another one, an adjustment the return whose goods came back damaged. */
function undoneBy(book: SqliteLike, { source_type, movement_type }: SqlRow, sourceId: string): string | undefined {
  if (movement_type === 'reversal') return sourceId;
  if (!['return', 'stock_transfer', 'stock_adjustment'].includes(String(source_type))) return undefined;
  const first = book.get('SELECT source_id FROM server_documents WHERE id = ?', [sourceId])?.source_id;
  return first ? String(first) : undefined;
}

function take(from: readonly LotPart[], wanted: bigint): LotPart[] {
  return from.flatMap((part) => {
    const qty = part.qty < wanted ? part.qty : wanted;
    wanted -= qty;
    return qty > 0n ? [{ ...part, qty }] : [];
  });
}

function arriving(call: LedgerCall, move: Move, wanted: bigint): LotPart[] {
  const { sourceId, sourceType, placeId, medicine, type } = move;
  const received = call.book.get('SELECT id FROM server_medicine_lots WHERE id = ? AND product_id = ?', [
    sourceId,
    medicine.productId,
  ]);
  if (received) return [{ lotId: sourceId, qty: wanted }];
  const isTransfer = sourceType === 'stock_transfer';
  const before = isTransfer ? sourceId : move.undone;
  if (!before) {
    refuse(409, 'MEDICINE_LOT_REQUIRED', [
      '{name} is a medicine: receive it as a lot, under Pharmacy lots.',
      { name: medicine.name },
    ]);
  }
  // What a customer had at home is sold again only once somebody has looked at it.
  const isReturned = !isTransfer && type !== 'reversal';
  return take(openMoves(call, move, before, 'qty_scaled < 0', 'DESC'), wanted).map((part) => ({
    ...part,
    lotId: lotLike(call, part.lotId, { placeId, isReturned }),
  }));
}

function leaving(call: LedgerCall, move: Move): LotPart[] {
  const { medicine, placeId, type, sourceType, sourceId, undone } = move;
  if (undone) {
    const held = new Map(lotsAt(call, move, 'true').map(({ lotId, qty }) => [lotId, qty]));
    // Lots that may not be sold, such as what customers brought back, go to the supplier first. Nobody else will ever take them.
    const setAside = type === 'purchase_return' ? lotsAt(call, move, "status <> 'available'") : [];
    const isKept = (lotId: string) => Number(!setAside.some((lot) => lot.lotId === lotId));
    return openMoves(call, move, undone, 'qty_scaled > 0', 'ASC').flatMap((part) => {
      const lots = sameBatch(call, part.lotId).sort((one, other) => isKept(one) - isKept(other));
      const there = lots.map((lotId) => ({ lotId, qty: held.get(lotId) ?? 0n }));
      return take(there, part.qty).map(({ lotId, qty }) => {
        held.set(lotId, (held.get(lotId) ?? 0n) - qty);
        return { ...part, lotId, qty };
      });
    });
  }
  if (sourceType === 'stock_adjustment') {
    const chosen = call.book.get(
      `SELECT l.id, l.qty_scaled FROM server_pharmacy_records r JOIN server_medicine_lots l ON l.id = r.content ->> 'lot_id'
       WHERE r.id = ? AND r.kind = 'writeoffs' AND l.product_id = ? AND l.place_id = ?`,
      [sourceId, medicine.productId, placeId],
    );
    if (chosen) return [partOf(chosen)];
    refuse(409, 'MEDICINE_LOT_REQUIRED', [
      '{name} is a medicine: write it off from its lot, under Pharmacy lots.',
      { name: medicine.name },
    ]);
  }
  const day = dayOfMove(call, move);
  if (sourceType !== 'stock_transfer') {
    needDispenser(call, day);
    if (medicine.isRestricted) {
      refuse(409, 'MEDICINE_RESTRICTED', [
        '{name} is registered with further sale restrictions and can’t be sold here. Take it off the bill.',
        { name: medicine.name },
      ]);
    }
  }
  // What had left with the wrong document has left, whatever became of its lots since. Only what is more than that is chosen anew.
  const gone = goneWithWrong(call, move);
  const more = move.left - sum([...gone.values()]);
  const own = ({ lotId, qty }: LotPart) => {
    const taken = gone.get(lotId) ?? 0n;
    return taken < qty ? taken : qty;
  };
  return [
    ...lotsAt(call, move, 'true').map((lot) => ({ ...lot, qty: own(lot) })),
    ...take(
      lotsAt(call, move, MAY_BE_SOLD, day).map((lot) => ({ ...lot, qty: lot.qty - own(lot) })),
      more,
    ),
  ];
}

/** What a document that this one takes the place of had taken of each lot, as far as this one hasn't yet. */
function goneWithWrong(call: LedgerCall, { sourceId, medicine, placeId }: Move): ReadonlyMap<string, bigint> {
  const wrong = replacedWith(call, sourceId);
  if (!wrong) return new Map();
  const rows = call.book.all(
    `SELECT l.id, SUM(iif(m.source_id = ?1, -m.qty_scaled, m.qty_scaled)) AS qty
     FROM server_lot_moves m JOIN server_medicine_lots l ON l.id = m.lot_id
     WHERE m.source_id IN (?1, ?2) AND m.qty_scaled < 0 AND l.product_id = ?3 AND l.place_id = ?4 GROUP BY l.id HAVING qty > 0`,
    [wrong, sourceId, medicine.productId, placeId],
  );
  return new Map(rows.map(({ id, qty }) => [String(id), BigInt(Number(qty))]));
}

/**
 * The day that decides whether a lot has expired: nobody sells an expired medicine by an earlier date. What a device pushes
 * was sold on its day.
 */
const dayOfMove = ({ today, isPushed, doneOn }: LedgerCall, { date }: Move) =>
  doneOn ?? (isPushed || date > today ? date : today);

/**
 * What the place holds in lots, with what expires first at the beginning. What came after the day of the move is the last: a
 * recall has to find those who got the goods.
 */
const lotsAt = (
  { book }: LedgerCall,
  { medicine, placeId, date }: Move,
  which: string,
  ...bound: string[]
): LotPart[] =>
  book
    .all(
      `SELECT id, qty_scaled FROM server_medicine_lots lot
       WHERE product_id = ? AND place_id = ? AND qty_scaled > 0 AND ${which}
       ORDER BY (SELECT MIN(movement_date) FROM server_lot_moves WHERE lot_id = lot.id) > ?, expires_on, rowid`,
      [medicine.productId, placeId, ...bound, date],
    )
    .map(partOf);

const partOf = (lot: SqlRow): LotPart => ({ lotId: String(lot.id), qty: BigInt(Number(lot.qty_scaled)) });

/** What a document moved of the medicine, as far as that wasn't taken back or moved on. */
const openMoves = ({ book }: LedgerCall, { medicine }: Move, document: string, which: string, order: string) =>
  book
    .all(
      `SELECT m.id, m.lot_id, m.open_scaled FROM server_lot_moves m
       JOIN server_medicine_lots l ON l.id = m.lot_id AND l.medicine_id = ?
       WHERE m.source_id = ? AND m.open_scaled > 0 AND m.${which} ORDER BY m.id ${order}`,
      [medicine.id, document],
    )
    .map(
      (row): LotPart => ({
        lotId: String(row.lot_id),
        qty: BigInt(Number(row.open_scaled)),
        follows: Number(row.id),
      }),
    );

/** The lot itself, then what of its batch came back from customers or from another place. */
export const sameBatch = ({ book }: LedgerCall, id: string): string[] =>
  book
    .all(
      `SELECT other.id FROM server_medicine_lots lot JOIN server_medicine_lots other
         ON other.product_id = lot.product_id AND other.batch_no = lot.batch_no AND other.expires_on = lot.expires_on
       WHERE lot.id = ? ORDER BY other.id <> lot.id, other.rowid`,
      [id],
    )
    .map((lot) => String(lot.id));

/** The lot itself, or the same batch in another place, or of what customers brought back. */
function lotLike(
  { book }: LedgerCall,
  id: string,
  { placeId, isReturned }: { readonly placeId: string; readonly isReturned: boolean },
): string {
  const lot = book.get('SELECT * FROM server_medicine_lots WHERE id = ?', [id]) ?? {};
  const status = isReturned && lot.status === 'available' ? 'quarantined' : String(lot.status);
  if (lot.place_id === placeId && lot.status === status) return id;
  const { medicine_id = null, batch_no = null, expires_on = null } = lot;
  const other = book.get(
    `SELECT id FROM server_medicine_lots
     WHERE medicine_id = ? AND batch_no = ? AND expires_on = ? AND place_id = ? AND status = ? ORDER BY rowid LIMIT 1`,
    [medicine_id, batch_no, expires_on, placeId, status],
  );
  if (other) return String(other.id);
  const added = uuidv7();
  insert(book, 'server_medicine_lots', { ...lot, id: added, place_id: placeId, status, qty_scaled: 0 });
  return added;
}

function write({ book }: LedgerCall, move: Move, { lotId, qty, follows }: LotPart, change: bigint): void {
  insert(book, 'server_lot_moves', {
    lot_id: lotId,
    source_type: move.sourceType,
    source_id: move.sourceId,
    movement_date: move.date,
    qty_scaled: exactToNumber(change, 'A quantity'),
    follows_id: follows ?? null,
    open_scaled: exactToNumber(qty, 'A quantity'),
  });
  book.run('UPDATE server_medicine_lots SET qty_scaled = qty_scaled + ? WHERE id = ?', [change, lotId]);
  if (follows === undefined) return;
  book.run('UPDATE server_lot_moves SET open_scaled = open_scaled - ? WHERE id = ?', [qty, follows]);
  // A return that was taken back can be made again.
  book.run(
    'UPDATE server_lot_moves SET open_scaled = open_scaled + ? WHERE id = (SELECT follows_id FROM server_lot_moves WHERE id = ?)',
    [qty, follows],
  );
}

function refuseShortage({ book }: LedgerCall, { medicine, placeId, wanted, left }: Move): never {
  const place = book.get('SELECT name FROM warehouses WHERE id = ?', [placeId]);
  refuse(409, 'MEDICINE_LOT_UNAVAILABLE', [
    'Only {quantity} of {name} in {place} can go: the rest isn’t there, or is expired, quarantined or recalled.',
    { quantity: quantityText(wanted - left), name: medicine.name, place: String(place?.name) },
  ]);
}
