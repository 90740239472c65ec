import type { OperationType } from '../../packages/database/open-book.ts';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { decodeHlc, encodeHlc, Hlc } from '../../packages/shared/hlc.ts';
import { fewRandomBytes } from '../../packages/shared/uuid.ts';
import type { Call } from '../http/route.ts';
import type { Tenant } from '../store/businesses.ts';
import { FEED_KINDS, type FeedKind } from './sync/kinds.ts';
import { wake } from './sync/listeners.ts';
import { isReadWhenAsked, keepMoment, keepTold, readRecord } from './sync/told.ts';

/**
 * The feed tells every device what changed in a business. Whoever writes a record that devices hold says so in the same
 * transaction, once its rows are written:
 *
 * ```ts
 * post('/products', { body }, (call) => {
 *   insert(call.book, 'products', { id, tenant_id: call.tenant.id, … });
 *   publishChange(call, 'product', 'CREATE', id);
 *   return …;
 * });
 * ```
 *
 * The change carries the record as it stands now and never alters afterwards; its row gets `server_seq` and
 * `sync_state`. What a record looks like to a device is one entry in `kinds.ts`, where a family that brings a table of
 * its own adds one; what devices push of it is taken over by an entry in `appliers.ts`.
 *
 * These publish what they write, so nothing more is to be said after them: `createMaster` and `editMaster`
 * (`masters.ts`), `postSale`, `postPurchase` and `postExpense` (`documents.ts`), `postPayment` (`post-payment.ts`),
 * `voidDocument` (`voids.ts`), and `postJournalEntry` (`journal.ts`) for documents that the engine has no writer for.
 *
 * Gives the number of the change.
 */
export function publishChange(call: PublishingCall, kind: FeedKind, operation: OperationType, id: string): number {
  const { book, tenant, now } = call;
  const { table, stock } = FEED_KINDS[kind];
  const record = isReadWhenAsked(kind, operation) ? {} : readRecord(call, kind, id);
  // Of a deleted record, devices are only told the id and the code by which they find it.
  const told = operation === 'DELETE' ? { id, code: record.code } : record;
  const hlc = stamp(call);
  const received = keepMoment(kind, hlc, now.toISOString());
  const change = book.get(
    `INSERT INTO server_feed (kind, operation, entity_id, op_id, hlc, payload, received_at)
     VALUES (?, ?, ?, ?, ?, ?, ?) RETURNING seq`,
    [kind, operation, id, newOperationId(), hlc, keepTold(kind, operation, told), received],
  );
  const seq = Number(change?.seq);
  // A posted entry never changes, not even in this.
  if (table && kind !== 'journal_entry') {
    const state = operation === 'DELETE' ? 'deleted' : 'synced';
    book.run(`UPDATE ${table} SET server_seq = ?, sync_state = ? WHERE id = ?`, [seq, state, id]);
  }
  if (kind === 'payment' && operation !== 'DELETE') {
    // A past day is aged by what the payment settled then. Devices keep it of the same changes.
    book.run(
      `INSERT INTO payment_allocation_history (tenant_id, payment_id, server_seq, received_at, allocations)
       VALUES (?, ?, ?, ?, ?)`,
      [tenant.id, id, seq, now.toISOString(), JSON.stringify(record.allocations)],
    );
  }
  if (stock) {
    book.run(
      `UPDATE stock_movements SET server_seq = ?
       WHERE tenant_id = ? AND source_type = ? AND source_id = ? AND server_seq IS NULL`,
      [seq, tenant.id, stock, id],
    );
  }
  wake(tenant.id);
  return seq;
}

/** A migration publishes, too: it has no call. */
type PublishingCall = Pick<LedgerCall, 'book' | 'now'> & { readonly tenant: Pick<Tenant, 'id'> };

/** Makes the id by which a device knows whether this is still the book that told it of a change. */
const newOperationId = () => Buffer.from(fewRandomBytes(6)).toString('base64url');

/** What a write to the book needs of the call that makes it. Every `Call` is one; a new book starts without anybody. */
export type LedgerCall = Pick<Call, 'book' | 'tenant' | 'now' | 'today'> &
  Partial<Pick<Call, 'session' | 'headers' | 'warnings' | 'isPushed' | 'isRehearsal' | 'doneOn'>>;

/** The number of the latest change. */
export const headOf = ({ book }: Pick<LedgerCall, 'book'>): number =>
  Number(book.get('SELECT COALESCE(MAX(seq), 0) AS head FROM server_feed')?.head);

/** The next clock stamp of the server in this book. */
export function stamp({ book, now }: Pick<LedgerCall, 'book' | 'now'>): string {
  const clock = clocks.get(book) ?? new Hlc('server');
  clocks.set(book, clock);
  // Another server may have written since.
  const latest = decodeHlc(String(book.get('SELECT hlc FROM server_feed ORDER BY seq DESC LIMIT 1')?.hlc));
  if (latest) clock.resumeAfter(latest);
  return encodeHlc(clock.now(now.getTime()));
}

/** What was stamped last in each open book, also where no change was told of yet. */
const clocks = new WeakMap<SqliteLike, Hlc>();
