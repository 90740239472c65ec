import { uuidv7 } from '../../shared/uuid.ts';
import { OutboxError } from '../outbox-error.ts';
import type { SqliteLike, SqlRow } from '../sqlite-like.ts';
import { stayAsCounted } from './as-counted.ts';
import { postProvisional } from './post-entry.ts';
import { adoptDocumentId, type Book } from './posting.ts';
import { type PayloadReader, readPayload } from './read-payload.ts';
import { localStockOnHandScaled } from './stock-on-hand.ts';

/** The document in whose place another one is entered, because it was wrong: it never happened. */
export interface Replaced {
  readonly id: string;
  /** The money that came with it and is stated anew. All else that was paid for it pays for the right one. */
  readonly payments: readonly string[];
}

/** How requests and devices say it. */
export const replacedPayload = (replaced: Replaced | null | undefined) =>
  replaced ? { replaces: replaced.id, replaced_payments: replaced.payments.map((id) => ({ id })) } : {};

export function replacedIn(document: Pick<PayloadReader, 'text' | 'list'>): Replaced | undefined {
  const id = document.text('replaces');
  if (!id) return undefined;
  return { id, payments: document.list('replaced_payments').flatMap((payment) => payment.text('id') ?? []) };
}

const TABLES = { sale: 'sales', purchase: 'purchases' } as const;
export type ReplacedKind = keyof typeof TABLES;

/** Posts on a device what takes the place of another document. Neither counts without the other. */
export function insteadHere<Posted>(
  book: Book,
  kind: ReplacedKind,
  right: { id?: string | null | undefined; readonly replaces?: Replaced | null | undefined },
  partyId: string | null | undefined,
  post: () => Posted,
): Posted {
  const { replaces } = right;
  const db = book.raw();
  const rightId = adoptDocumentId(right);
  if (!replaces || db.get(`SELECT 1 FROM ${TABLES[kind]} WHERE id = ?`, [rightId])) return post();
  const wrong = db.get(`SELECT * FROM ${TABLES[kind]} WHERE id = ? AND sync_state <> 'deleted'`, [replaces.id]);
  if (wrong?.status !== 'posted') {
    throw new OutboxError(
      'DOCUMENT_VOID',
      'What you correct was taken back, or isn’t on this device yet. Connect and sync.',
    );
  }
  return db.transaction(() => {
    const brought = kind === 'purchase' ? broughtBy(db, replaces.id) : [];
    leaveOut(book, kind, replaces, rightId);
    const isSameParty = (wrong.customer_id ?? wrong.supplier_id ?? null) === (partyId || null);
    if (isSameParty) payFor(db, kind, { from: replaces.id, to: rightId });
    const posted = post();
    keepCounted(book, kind, rightId);
    if (brought.some(({ onHand, before }) => onHand() < 0n && onHand() < before)) {
      throw new OutboxError('INSUFFICIENT_STOCK', MORE_HAS_LEFT);
    }
    return posted;
  });
}

/** What was bought less has to cover what has left since. Who enters it rightly needn't read that they should do so. */
export const MORE_HAS_LEFT =
  'More of these goods has left since than you enter here. Check how many came, or first enter the others that came.';

/** The stock of what a purchase brought, where none may be sold that isn't there. */
const broughtBy = (db: SqliteLike, purchaseId: string) =>
  db
    .all(
      `SELECT DISTINCT m.product_id, m.warehouse_id FROM stock_movements m
       JOIN products p ON p.id = m.product_id AND p.negative_stock = 'deny'
       WHERE m.source_type = 'purchase' AND m.source_id = ?`,
      [purchaseId],
    )
    .map(({ product_id, warehouse_id }) => {
      const onHand = () => localStockOnHandScaled(db, String(product_id), String(warehouse_id));
      return { onHand, before: onHand() };
    });

/**
 * Lets the wrong document count no more in the book of a device, until the server has taken it back. What the server has posted is
 * reversed as it will do it: its own entries take the place of these.
 */
function leaveOut(book: Book, kind: ReplacedKind, replaced: Replaced, rightId: string): void {
  const db = book.raw();
  const { tenantId } = book.identity;
  for (const entry of entriesOf(db, tenantId, kind, replaced)) {
    if (entry.state === 'final') reverse(db, tenantId, entry);
    else
      db.run("UPDATE journal_entries SET state = 'superseded', superseded_by = ? WHERE id = ?", [rightId, id(entry)]);
  }
  mark(db, kind, [replaced.id, ...replaced.payments], 'deleted');
  db.run(`UPDATE ${TABLES[kind]} SET status = 'void' WHERE id = ?`, [replaced.id]);
}

/** What a queued document replaces. A damaged row of the queue is another's matter. */
const REPLACES = "iif(entity_type IN ('sale', 'purchase') AND json_valid(payload), payload ->> '$.replaces', NULL)";

/** Where several wait to take each other's place, what was counted since the first stays as it is with the last. */
function keepCounted(book: Book, kind: ReplacedKind, id: string): void {
  const next = (sql: string, of: string): string => {
    const found = book.raw().get(`${sql} AND entity_type = ?`, [of, kind])?.id;
    return found == null ? of : next(sql, String(found));
  };
  const wrongId = next(`SELECT ${REPLACES} AS id FROM sync_outbox WHERE entity_id = ?`, id);
  stayAsCounted(book, {
    kind,
    wrongId,
    rightId: next(`SELECT entity_id AS id FROM sync_outbox WHERE ${REPLACES} = ?`, id),
  });
}

/** What waits to take the place of others does so on this device, though the server has told of them meanwhile. */
export function leaveOutAgain(book: Book): void {
  const db = book.raw();
  const waiting = db.all(`SELECT * FROM sync_outbox WHERE ${REPLACES} IS NOT NULL`);
  for (const { entity_type, entity_id, payload } of waiting) {
    const kind = entity_type as ReplacedKind;
    const replaced = replacedIn(readPayload(JSON.parse(String(payload))));
    const isTold =
      replaced && db.get(`SELECT 1 FROM ${TABLES[kind]} WHERE id = ? AND status = 'posted'`, [replaced.id]);
    if (!isTold) continue;
    leaveOut(book, kind, replaced, String(entity_id));
    keepCounted(book, kind, replaced.id);
  }
}

/**
 * The right one was refused, and somebody has left it at that: the other one counts again, unless a third has taken its place by now,
 * or the server has taken it back.
 */
export function countAgain(book: Book, kind: ReplacedKind, replaced: Replaced | undefined, rightId: string): void {
  const db = book.raw();
  const isReplaced = db.get(`SELECT status FROM ${TABLES[kind]} WHERE id = ?`, [rightId])?.status === 'void';
  if (isReplaced) takePlace(db, replaced, rightId);
  if (isReplaced || !replaced) return;
  const { tenantId } = book.identity;
  const takenBack = new Set<unknown>();
  for (const entry of entriesOf(db, tenantId, kind, replaced)) {
    db.run(
      "UPDATE journal_entries SET state = 'superseded' WHERE source_type = 'reversal' AND source_id = ? AND state = 'provisional'",
      [id(entry)],
    );
    if (isReversed(db, tenantId, entry)) takenBack.add(entry.source_id);
  }
  // Meanwhile the server may have posted it, whose own entries count.
  db.run(
    `UPDATE journal_entries AS e SET state = 'provisional', superseded_by = NULL
     WHERE superseded_by = ? AND state = 'superseded' AND source_id IN (SELECT value FROM json_each(?)) AND NOT EXISTS (
       SELECT 1 FROM journal_entries WHERE source_type = e.source_type AND source_id = e.source_id AND state = 'final')`,
    [rightId, JSON.stringify([replaced.id, ...replaced.payments])],
  );
  const standing = [replaced.id, ...replaced.payments].filter((one) => !takenBack.has(one));
  mark(db, kind, standing, 'synced');
  if (!standing.includes(replaced.id)) return;
  keepCounted(book, kind, replaced.id);
  db.run(`UPDATE ${TABLES[kind]} SET status = 'posted' WHERE id = ?`, [replaced.id]);
  payFor(db, kind, { from: rightId, to: replaced.id });
}

/** What was to replace one that is gone replaces what that one had replaced. */
function takePlace(db: SqliteLike, replaced: Replaced | undefined, goneId: string): void {
  const next = db.get(`SELECT * FROM sync_outbox WHERE ${REPLACES} = ?`, [goneId]);
  if (!next) return;
  const { replaces: _, replaced_payments: _paid, ...payload } = JSON.parse(String(next.payload));
  const told = JSON.stringify({ ...payload, ...replacedPayload(replaced) });
  db.run('UPDATE sync_outbox SET payload = ? WHERE op_id = ?', [told, String(next.op_id)]);
  db.run('UPDATE journal_entries SET superseded_by = ? WHERE superseded_by = ?', [String(next.entity_id), goneId]);
}

const id = ({ id }: SqlRow) => String(id);

/** Those of the document, and of the money that goes with it. */
const entriesOf = (db: SqliteLike, tenantId: string, kind: ReplacedKind, replaced: Replaced): SqlRow[] =>
  [[replaced.id, kind, `${kind}_cogs`], ...replaced.payments.map((payment) => [payment, 'payment', ''])].flatMap((of) =>
    db.all(
      `SELECT * FROM journal_entries
       WHERE tenant_id = ? AND source_id = ? AND source_type IN (?, ?) AND state <> 'superseded'`,
      [tenantId, ...of],
    ),
  );

const isReversed = (db: SqliteLike, tenantId: string, entry: SqlRow): boolean =>
  db.get(
    `SELECT 1 FROM journal_entries
     WHERE tenant_id = ? AND source_type = 'reversal' AND source_id = ? AND state <> 'superseded'`,
    [tenantId, id(entry)],
  ) !== undefined;

function reverse(db: SqliteLike, tenantId: string, entry: SqlRow): void {
  if (isReversed(db, tenantId, entry)) return;
  const lines = db.all('SELECT * FROM journal_lines WHERE journal_entry_id = ? ORDER BY line_no', [id(entry)]);
  postProvisional(db, tenantId, {
    id: uuidv7(),
    entryDate: String(entry.entry_date),
    reference: String(entry.reference),
    sourceType: 'reversal',
    sourceId: id(entry),
    currency: String(entry.currency),
    lines: lines.map(({ account_id, party_id, debit_minor, credit_minor }) => ({
      accountId: String(account_id),
      partyId: party_id == null ? null : String(party_id),
      debitMinor: Number(credit_minor),
      creditMinor: Number(debit_minor),
    })),
  });
}

/** Documents with their goods, and their money. What is deleted here, the server's reversal doesn't take back once more. */
function mark(db: SqliteLike, kind: ReplacedKind, ids: readonly string[], state: 'deleted' | 'synced'): void {
  for (const one of ids) {
    db.run('UPDATE stock_movements SET sync_state = ? WHERE source_type = ? AND source_id = ?', [state, kind, one]);
    db.run('UPDATE payments SET sync_state = ? WHERE id = ?', [state, one]);
  }
}

const payFor = (
  db: SqliteLike,
  kind: ReplacedKind,
  { from, to }: { readonly from: string; readonly to: string },
): void => db.run(`UPDATE payment_allocations SET ${kind}_id = ?1 WHERE ${kind}_id = ?2`, [to, from]);
