import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { recordChange } from '../../business/audit.ts';
import { needPermission } from '../../business/roles.ts';
import { commit, type WriteCall } from '../../http/commit.ts';
import { JsonFile } from '../../http/json-file.ts';
import { flag, Misfit, optional, readBody, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, Reader } from '../../http/route.ts';
import { dropPassing, openSnapshot, openSqlite } from '../../sqlite.ts';
import type { BookForm } from '../../store/businesses.ts';
import type { Migration } from '../../store/migrations.ts';
import { draftBook } from '../../store/up-to-date.ts';
import { keepRecorded } from '../compliance/cases.ts';
import { eraseAgain } from '../compliance/erase-contact.ts';
import { lastNumbers, raiseNumbers } from '../document-numbers.ts';
import { dataEpoch, raiseEpoch } from '../sync/epoch.ts';
import { wake } from '../sync/listeners.ts';
import { BackupProblem, checkHead, fillBook, type Measured, measureBackup } from './backup-file.ts';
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

/** A backup that somebody sent, to be tried or restored. */
export interface BackupOrder extends WriteCall, Pick<Call, 'businesses' | 'role' | 'submission'> {
  /** Where that lies which was sent. */
  readonly sent: string;
  readonly isRestore: boolean;
}

/** What the work on a backup needs of the store. */
export interface BackupLink {
  /** Up to 1. */
  tell(done: number): void;
  /** From now on nobody opens the book: whoever asks for it hears how far this is. */
  takeBook(done: number): void;
}

interface BackupCall extends BackupOrder {
  readonly steps: readonly Migration[];
}

/** Where the books of a backup get a file of their own. */
const draftOf = ({ sent }: Pick<BackupOrder, 'sent'>): string => `${sent}.draft`;

/**
 * Tries a backup, or puts its books in the place of those of now. Nobody waits for it but the shop itself, while its tables
 * are replaced.
 */
export function takeBackup(order: BackupOrder, steps: readonly Migration[], link: BackupLink): object {
  const file = order.businesses.fileOf(order.tenant.id);
  // Its own connection: what is set for a restore mustn't stay.
  const book = order.isRestore ? openSqlite(file) : openSnapshot(file);
  try {
    const call: BackupCall = { ...order, book, tenant: { ...order.tenant, book }, steps };
    return order.isRestore ? restoreBackup(call, link) : checkBackup(call, link);
  } catch (error) {
    if (!(error instanceof BackupProblem)) throw error;
    if (order.isRestore) refuse(422, 'BACKUP_INVALID', error.reason);
    return { valid: false, problems: [error.message], warnings: [], summary: null } satisfies BackupCheck;
  } finally {
    book.close();
    for (const end of ['', '-journal']) dropPassing(draftOf(order) + end);
  }
}

/** Tries whether the books in it could take the place of those of now. Changes nothing. */
function checkBackup(call: BackupCall, { tell }: BackupLink): BackupCheck {
  const backup = readJson(call, measureBackup, (done) => tell(done / 8));
  readBody(ofBusiness, backup.head);
  const head = checkHead(call, backup);
  const draft = openBackup(call, head, (done) => tell((1 + 6 * done) / 8));
  try {
    const { rows, tables } = backup;
    const summary = { rows, tables, created_at: head.created_at };
    return { valid: true, problems: [], warnings: warningsOf(call, draft), summary };
  } finally {
    draft.close();
  }
}

/** Says whose books it holds. The rest is read where it is checked, so that a damaged file gets its own sentence. */
const ofBusiness: Reader<object> = (content) => {
  if (!isRecord(content) || typeof content.tenant_id !== 'string') throw new Misfit('must be the backup of a business');
  return content;
};

const ORDER = {
  backup: ofBusiness,
  confirm: flag,
  reopen_closed_periods: optional(flag),
  reason: optional(text(500)),
};
const restoreOrder = record(ORDER);

/**
 * Puts the books of a backup in the place of those of now, whole or not at all, and gives the number of their rows. Every
 * device of the business has to rebuild its own books then.
 */
function restoreBackup(call: BackupCall, { tell, takeBook }: BackupLink): object {
  const { sent, backup } = readJson(call, readOrder, (done) => tell(done / 8));
  const { confirm, reopen_closed_periods = false, reason = '' } = readBody(restoreOrder, sent);
  if (!confirm || !backup) refuse(422, 'CONFIRMATION_REQUIRED', 'Confirm that the books of now are to be replaced.');
  const reopening = { allowed: reopen_closed_periods, reason };
  const head = checkHead(call, backup);
  const draft = openBackup(call, head, (done) => tell((1 + 2 * done) / 8));
  try {
    const { created_at, row_count: rows } = head;
    const reopen = () => {
      const periods = periodsReopenedBy(call, draft);
      if (periods.length > 0) checkReopening(call, periods, reopening);
      return periods;
    };
    reopen();
    takeBook(3 / 8);
    // What refers to what was tried in the draft, and row by row it would take hours.
    call.book.exec('PRAGMA foreign_keys = OFF; PRAGMA cache_size = -128000');
    // Another server may be in the middle of a write. None begins a further one.
    call.book.exec('PRAGMA busy_timeout = 60000');
    call.book.run('ATTACH ? AS draft', [draftOf(call)]);
    const { value } = commit(call, call.submission, () => {
      const reopened = reopen();
      replaceBooks(call, (done) => tell((6 + done) / 16));
      eraseAgain(call, created_at);
      forgetAnswersSince(call, created_at);
      raiseEpoch(call, 0, (done) => tell((7 + 9 * done) / 16));
      recordChange(call, {
        entity: 'backup',
        id: call.tenant.id,
        action: 'update',
        after: { created_at, rows, ...(reopened.length && { reopened: reopened.join(', '), reason }) },
      });
      for (const news of ['change', 'tax', 'approval', 'rights'] as const) wake(call.tenant.id, news);
      return { restored_rows: rows };
    });
    return value;
  } finally {
    draft.close();
  }
}

/** The confirmed order, in which the backup is one member. */
function readOrder(json: JsonFile): { sent: object; backup: Measured | undefined } {
  let backup: Measured | undefined;
  const sent = readAround(json, () => {
    backup = measureBackup(json);
  });
  return { sent: { ...sent, ...(backup && { backup: backup.head }) }, backup };
}

function readAround(json: JsonFile, read: () => void): object {
  const others: Record<string, unknown> = {};
  for (const name of json.members()) {
    if (name === 'backup' && json.next() === '{') {
      read();
      continue;
    }
    const value = json.value();
    if (Object.hasOwn(ORDER, name)) others[name] = value;
  }
  return others;
}

function readJson<T>({ sent }: BackupCall, read: (json: JsonFile) => T, tell: (done: number) => void): T {
  const json = new JsonFile(sent, tell);
  try {
    const value = read(json);
    if (json.next() === '') return value;
  } catch (error) {
    if (!(error instanceof SyntaxError)) throw error;
  } finally {
    json.close();
  }
  return refuse(400, 'UNREADABLE_REQUEST', 'The server could not read this request.');
}

/** Puts the books of a backup into a file of their own, where they have to pass every check. */
function openBackup(call: BackupCall, form: BookForm, tell: (done: number) => void): SqliteLike {
  const { tenant, steps } = call;
  const draft = draftBook(draftOf(call), tenant.id, form, steps, (book) => {
    // Rows refer to others that come later. Whether any is missing is checked in the end.
    book.exec('PRAGMA foreign_keys = OFF');
    const putBack = setGuardsAside(book);
    const fill = (json: JsonFile) => fillBook(book, json);
    readJson(call, (json) => (call.isRestore ? readAround(json, () => fill(json)) : fill(json)), tell);
    putBack();
    book.exec('PRAGMA foreign_keys = ON');
  });
  try {
    checkBooks(draft, tenant.id);
    return draft;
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

function warningsOf(call: BackupCall, draft: SqliteLike): string[] {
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
function periodsReopenedBy({ book }: BackupCall, draft: SqliteLike): string[] {
  const closed = "SELECT id, name FROM fiscal_periods WHERE status <> 'open' ORDER BY start_date, end_date DESC";
  const then = new Set(draft.all(closed).map(({ id }) => id));
  return book.all(closed).flatMap(({ id, name }) => (then.has(id) ? [] : [String(name)]));
}

function checkReopening(
  { role }: BackupCall,
  periods: string[],
  { allowed, reason }: { allowed: boolean; reason: string },
): void {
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

/** The draft is attached. */
function replaceBooks(call: BackupCall, tell: (done: number) => void): void {
  const { book } = call;
  const epoch = dataEpoch(call);
  const numbers = lastNumbers(call);
  const putRecordedBack = keepRecorded(call);
  withoutGuards(book, () => {
    const tables = bookTables(book);
    for (const table of tables) book.run(`DELETE FROM ${table}`);
    for (const [at, table] of tables.entries()) {
      const columns = columnsOf(book, table).map(({ name }) => name);
      book.run(`INSERT INTO ${table} (${columns}) SELECT ${columns} FROM draft.${table}`);
      tell(at / tables.length);
    }
  });
  book.run('UPDATE server_ledger SET data_epoch = ?', [epoch]);
  putRecordedBack();
  raiseNumbers(call, numbers);
}

/** What was accepted since is no longer in the books: sent again, it is posted again. */
function forgetAnswersSince({ book }: BackupCall, moment: string): void {
  book.run('DELETE FROM server_submissions WHERE accepted_at > ?', [moment]);
  book.run('DELETE FROM server_command_reviews WHERE posted_at > ?', [moment]);
}
