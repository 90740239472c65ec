import { isRecord } from '../shared/record.ts';
import { ENTITY_TABLES } from './local-database.ts';
import type { LocalBook } from './open-book.ts';
import { countAgain, replacedIn } from './posting/instead.ts';
import { readPayload } from './posting/read-payload.ts';

/**
 * Undoes what a queued operation did in this book and drops it from the queue. The server has refused it, and a person
 * decided to leave it at that: it must not go on counting here. What it wrote stays as deleted. The next download begins
 * earlier than the book stands: it brings back an edited record as the server has it, and makes the screens read again.
 */
export function takeBack(book: LocalBook, opId: string): void {
  const db = book.raw();
  const { tenantId } = book.identity;
  db.transaction(() => {
    const operation = db.get('SELECT * FROM sync_outbox WHERE op_id = ? AND tenant_id = ?', [opId, tenantId]);
    if (!operation) return;
    db.run('DELETE FROM sync_outbox WHERE op_id = ?', [opId]);
    const kind = String(operation.entity_type);
    const id = String(operation.entity_id);
    let from = book.cursor();
    if (operation.operation_type === 'CREATE') {
      remove(book, kind, id);
      for (const receipt of receiptsIn(String(operation.payload))) remove(book, 'payment', receipt);
      const replaced = replacedIn(readPayload(JSON.parse(String(operation.payload))));
      if (kind === 'sale' || kind === 'purchase') countAgain(book, kind, replaced, id);
    } else {
      from = Math.min(from, forgetVersion(book, kind, id));
    }
    book.setCursor(Math.max(0, from - 1));
  });
}

function remove(book: LocalBook, kind: string, id: string): void {
  const table = tableOf(kind);
  if (!table) return;
  const db = book.raw();
  const own = [id, book.identity.tenantId];
  db.run(`UPDATE ${table} SET sync_state = 'deleted' WHERE id = ? AND tenant_id = ?`, own);
  db.run(
    `UPDATE stock_movements SET sync_state = 'deleted'
     WHERE source_id = ?1 AND tenant_id = ?2 AND source_type = ?3 AND provisional = 1`,
    [...own, kind],
  );
  // A journal written by hand is its own entry.
  db.run(
    `UPDATE journal_entries SET state = 'superseded'
     WHERE tenant_id = ?2 AND state = 'provisional' AND (id = ?1 OR (source_id = ?1 AND source_type IN (?3, ?3 || '_cogs')))`,
    [...own, kind],
  );
}

/** The money that came with a sale has no operation of its own. */
function receiptsIn(payload: string): string[] {
  const { payment_splits: sources }: { payment_splits?: unknown } = JSON.parse(payload);
  return Array.isArray(sources) ? sources.filter(isRecord).map(({ id }) => String(id)) : [];
}

/** Makes room for the server's version of a record and tells where it stands in the feed. */
function forgetVersion(book: LocalBook, kind: string, id: string): number {
  const table = tableOf(kind);
  if (!table || kind === 'attendance') return Infinity;
  const db = book.raw();
  const own = [id, book.identity.tenantId];
  const row = db.get(`SELECT server_seq FROM ${table} WHERE id = ? AND tenant_id = ?`, own);
  db.run(`UPDATE ${table} SET server_seq = NULL WHERE id = ? AND tenant_id = ?`, own);
  return Number(row?.server_seq ?? Infinity);
}

const tableOf = (kind: string) => (Object.hasOwn(ENTITY_TABLES, kind) ? ENTITY_TABLES[kind] : undefined);
