import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { recordChange } from '../../business/audit.ts';
import { needPermission } from '../../business/roles.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { keepRecorded } from '../compliance/cases.ts';
import { eraseAgain } from '../compliance/erase-contact.ts';
import { dataEpoch, raiseEpoch } from '../sync/epoch.ts';
import { type Backup, BackupProblem, fillBook, insertRows, readBackup, readTable } from './backup-file.ts';
import { bookTables, columnsOf, setGuardsAside, withoutGuards } from './book-tables.ts';

/** What a check of a backup found. */
export interface BackupCheck {
  readonly valid: boolean;
  /** Why it can't be restored. */
  readonly problems: readonly string[];
  /** What the person should know before they restore it. */
  readonly warnings: readonly string[];
  readonly summary: { readonly rows: number; readonly tables: number; readonly created_at: string } | null;
}

/** Tries whether the books in it could take the place of those of now. Changes nothing. */
export async function checkBackup(call: Call, content: unknown): Promise<BackupCheck> {
  try {
    const { backup, draft } = await openBackup(call, content);
    try {
      const { row_count: rows, created_at } = backup;
      const tables = Object.values(backup.data).filter((table) => table.rows.length > 0).length;
      return { valid: true, problems: [], warnings: warningsOf(call, draft), summary: { rows, tables, created_at } };
    } finally {
      draft.close();
    }
  } catch (error) {
    if (!(error instanceof BackupProblem)) throw error;
    return { valid: false, problems: [error.message], warnings: [], summary: null };
  }
}

/**
 * Puts the books of a backup in the place of those of now, whole or not at all, and gives the number of their rows. Every
 * device of the business has to rebuild its own books then.
 */
export async function restoreBackup(
  call: Call,
  content: unknown,
  reopening: { allowed: boolean; reason: string },
): Promise<object> {
  const { backup, draft } = await tryOpen(call, content);
  try {
    return call.write(() => {
      const reopened = periodsReopenedBy(call, draft);
      if (reopened.length > 0) checkReopening(call, reopened, reopening);
      replaceBooks(call, draft);
      eraseAgain(call, backup.created_at);
      forgetAnswersSince(call, backup.created_at);
      raiseEpoch(call);
      recordChange(call, {
        entity: 'backup',
        id: call.tenant.id,
        action: 'update',
        after: {
          created_at: backup.created_at,
          rows: backup.row_count,
          ...(reopened.length && { reopened: reopened.join(', '), reason: reopening.reason }),
        },
      });
      return { restored_rows: backup.row_count };
    });
  } finally {
    draft.close();
  }
}

async function tryOpen(call: Call, content: unknown) {
  try {
    return await openBackup(call, content);
  } catch (error) {
    if (error instanceof BackupProblem) refuse(422, 'BACKUP_INVALID', error.reason);
    throw error;
  }
}

/** The file, and its books in memory, where they have passed every check. */
async function openBackup(call: Call, content: unknown): Promise<{ backup: Backup; draft: SqliteLike }> {
  const backup = await readBackup(call, content);
  const draft = await call.businesses.draftBook(call.tenant.id, backup, async (book) => {
    // Rows refer to others that come later. Whether any is missing is checked in the end.
    book.exec('PRAGMA foreign_keys = OFF');
    const putBack = setGuardsAside(book);
    await fillBook(book, backup.data);
    putBack();
    book.exec('PRAGMA foreign_keys = ON');
  });
  try {
    checkBooks(draft, call.tenant.id);
    return { backup, draft };
  } catch (error) {
    draft.close();
    throw error;
  }
}

/** What must hold of any books, whoever wrote them. */
function checkBooks(book: SqliteLike, tenantId: string): void {
  const isAnother = bookTables(book)
    .filter((table) => columnsOf(book, table).some(({ name }) => name === 'tenant_id'))
    .some((table) => book.get(`SELECT 1 FROM ${table} WHERE tenant_id <> ? LIMIT 1`, [tenantId]));
  if (isAnother) throw new BackupProblem('This backup holds records of another business.');

  const isBroken =
    book.get('SELECT 1 FROM pragma_foreign_key_check LIMIT 1') ??
    PARENTS.find(([table, column, parent]) =>
      book.get(`SELECT 1 FROM ${table} WHERE ${column} NOT IN (SELECT id FROM ${parent}) LIMIT 1`),
    );
  if (isBroken) throw new BackupProblem('Records in this backup name others that are missing.');

  const isUnbalanced = book.get(
    `SELECT 1 FROM journal_entries e LEFT JOIN journal_lines l ON l.tenant_id = e.tenant_id AND l.journal_entry_id = e.id
     WHERE e.state = 'final' GROUP BY e.id HAVING COUNT(l.id) < 2 OR SUM(l.debit_minor) <> SUM(l.credit_minor) LIMIT 1`,
  );
  if (isUnbalanced) throw new BackupProblem('The journal in this backup does not balance.');
}

/** The references on which balances and stock rest; guards see to them that a restore sets aside. */
const PARENTS = [
  ['journal_lines', 'journal_entry_id', 'journal_entries'],
  ['journal_lines', 'account_id', 'accounts'],
  ['stock_movements', 'product_id', 'products'],
  ['stock_movements', 'warehouse_id', 'warehouses'],
  ['sale_items', 'sale_id', 'sales'],
  ['purchase_items', 'purchase_id', 'purchases'],
  ['payment_allocations', 'payment_id', 'payments'],
] as const;

function warningsOf(call: Call, draft: SqliteLike): string[] {
  const ids = ({ all }: SqliteLike) => all("SELECT id FROM journal_entries WHERE state = 'final'").map(({ id }) => id);
  const kept = new Set(ids(draft));
  const lost = ids(call.book).filter((id) => !kept.has(id)).length;
  const reopened = periodsReopenedBy(call, draft);
  return [
    ...(lost ? [`${lost} posted journal ${lost === 1 ? 'entry' : 'entries'} of now will be gone.`] : []),
    ...(reopened.length ? [`Closed since, and open again after the restore: ${reopened.join(', ')}.`] : []),
  ];
}

/** The names of the periods that are closed now and weren't then. */
function periodsReopenedBy({ book }: Call, draft: SqliteLike): string[] {
  const closed = "SELECT id, name FROM fiscal_periods WHERE status <> 'open' ORDER BY start_date, end_date DESC";
  const then = new Set(draft.all(closed).map(({ id }) => id));
  return book.all(closed).flatMap(({ id, name }) => (then.has(id) ? [] : [String(name)]));
}

function checkReopening({ role }: Call, periods: string[], { allowed, reason }: { allowed: boolean; reason: string }) {
  const names = periods.join(', ');
  if (!allowed) {
    refuse(409, 'PERIOD_CLOSED', [
      'This would reopen {periods}, closed since the backup. Allow it and give a reason.',
      { periods: names },
    ]);
  }
  needPermission(role, 'period.reopen', [
    'Your role may not reopen a period, and this would reopen {periods}.',
    { periods: names },
  ]);
  if (!reason.trim()) refuse(422, 'REASON_REQUIRED', 'Give a reason for reopening closed periods.');
}

function replaceBooks(call: Call, draft: SqliteLike): void {
  const { book } = call;
  const epoch = dataEpoch(call);
  const numbers = book.all('SELECT prefix, last FROM server_numbers');
  const putRecordedBack = keepRecorded(call);
  withoutGuards(book, () => {
    const tables = bookTables(book);
    for (const table of tables) book.run(`DELETE FROM ${table}`);
    for (const table of tables) {
      const { columns, rows } = readTable(draft, table);
      insertRows(book, table, columns, rows);
    }
  });
  book.run('UPDATE server_ledger SET data_epoch = ?', [epoch]);
  putRecordedBack();
  // Papers with these numbers are in people's hands; no new document gets one of them.
  for (const { prefix = null, last = null } of numbers) {
    book.run('INSERT INTO server_numbers VALUES (?, ?) ON CONFLICT DO UPDATE SET last = MAX(last, excluded.last)', [
      prefix,
      last,
    ]);
  }
}

/** What was accepted since is no longer in the books: sent again, it is posted again. */
function forgetAnswersSince({ book }: Call, moment: string): void {
  book.run('DELETE FROM server_submissions WHERE accepted_at > ?', [moment]);
  book.run('DELETE FROM server_command_reviews WHERE posted_at > ?', [moment]);
}
