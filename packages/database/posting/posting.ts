import { offlineSalesKeys } from '../../accounting-core/offline-sales-context.ts';
import { businessDay } from '../../shared/business-day.ts';
import { isCalendarDay } from '../../shared/calendar-day.ts';
import { getCurrency } from '../../shared/currency.ts';
import { encodeHlc } from '../../shared/hlc.ts';
import { isRecord } from '../../shared/record.ts';
import { uuidv7 } from '../../shared/uuid.ts';
import { ENTITY_TABLES } from '../local-database.ts';
import type { DeviceIdentity, LocalBook, MutationSpec, OutboxOperation } from '../open-book.ts';
import { OutboxError } from '../outbox-error.ts';
import type { SqliteLike } from '../sqlite-like.ts';

/** An open book as readers need it: a device's `LocalDatabase` or any `Posting`. */
export type Book = Pick<LocalBook, 'identity' | 'raw'>;

/**
 * The book that a document is posted to, and how. A device posts for the time being and queues the document for the
 * server; the server posts the same document with the same writer and makes it final. A writer looks like this:
 *
 * ```ts
 * export const offlineExpense = (local: LocalBook, input: ExpenseToPost) => writeExpense(devicePosting(local), input);
 *
 * export function writeExpense(book: Posting, input: ExpenseToPost): OutboxOperation {
 *   const { currency, date, id, existing } = beginDocument(book, 'expense', input, input.expenseDate);
 *   if (existing) return repeatOf(existing, { amount_minor: input.amountMinor, … });
 *   …                                          // validate and compute: whatever is refused, is refused here
 *   const signed = book.sign();                // tenant_id, hlc and sync_state of every row
 *   return book.write({ entityType: 'expense', entityId: id, operationType: 'CREATE', payload, apply(db) {
 *     insert(db, 'expenses', { id, ...signed, expense_no_provisional: book.provisional, … });
 *     postEntry(book, db, { …, hlc: signed.hlc });
 *   } });
 * }
 * ```
 *
 * Amounts and quantities are read by `exact-amounts.ts`, entries posted by `post-entry.ts`, accounts found by
 * `accounts.ts`, stock is counted by `stock-on-hand.ts`.
 *
 * A writer that would be too long for one file has others named after it. `sale.ts` goes through them in this order: `sale-terms.ts`
 * is what a screen or a pushed document states, `sale-pricing.ts` what it comes to, `sale-lines.ts` what is sold at which cost,
 * `sale-posting.ts` its rows and its entries. `sale-payload.ts` is what the server is sent, and `sale-from-payload.ts` makes the
 * terms of it there.
 */
export interface Posting extends Book {
  /** 1 until the server's own record replaces the document; as the book's columns have it. */
  readonly provisional: 0 | 1;
  /** The business's day. */
  today(): string;
  numberFor(prefix: NumberPrefix, documentId: string): string;
  /** The columns that all rows of one document share. */
  sign(): RowSignature;
  /** Writes a document's rows in one transaction, and on a device its place in the queue with them. */
  write(document: MutationSpec): OutboxOperation;
  /** The cost of the next goods that leave a warehouse. Without this function, the price of the last purchase is taken. */
  costOfNext?(productId: string, warehouseId: string, qtyScaled: bigint): bigint;
  /** The account of the bank that the business made its main one, where it has one. */
  mainBank?(): string | undefined;
}

/** What a document's number begins with. */
export type NumberPrefix = 'INV' | 'BILL' | 'RCP' | 'PAY' | 'EXP' | 'JV';

export interface RowSignature {
  tenant_id: string;
  hlc: string;
  sync_state: 'local' | 'synced';
}

/** Posts on a device, until the server has the document. */
export function devicePosting(local: LocalBook): Posting {
  const { identity } = local;
  return {
    identity,
    provisional: 1,
    raw: () => local.raw(),
    today: () => businessToday(local),
    numberFor: provisionalNo,
    sign: () => ({ tenant_id: identity.tenantId, hlc: encodeHlc(local.hlc.now()), sync_state: 'local' }),
    write: (document) => local.mutate(document),
    mainBank: () => toldMainBank(local),
  };
}

/** What the server hands in for a document that it posts. */
export interface FinalTerms {
  db: SqliteLike;
  /** The business, and who posts. */
  identity: DeviceIdentity;
  today: string;
  /** The stamp that the document came with, or the server's own. */
  hlc: string;
  numberFor(prefix: NumberPrefix, documentId: string): string;
  costOfNext?: Posting['costOfNext'];
  mainBank?: Posting['mainBank'];
}

/** Posts in the book of record. Nothing is queued: the server tells of the change itself, in the same transaction. */
export function finalPosting({ db, identity, today, hlc, numberFor, costOfNext, mainBank }: FinalTerms): Posting {
  return {
    identity,
    provisional: 0,
    raw: () => db,
    today: () => today,
    numberFor,
    ...(costOfNext && { costOfNext }),
    ...(mainBank && { mainBank }),
    sign: () => ({ tenant_id: identity.tenantId, hlc, sync_state: 'synced' }),
    write(document) {
      db.transaction(() => document.apply(db));
      return { ...unqueued(identity, document.entityType, document.entityId, document.payload), hlc };
    },
  };
}

export interface DocumentStart {
  currency: string;
  date: string;
  id: string;
  /** Present when the book has the document already: then nothing is written again. */
  existing: OutboxOperation | null;
}

/** The first steps for every document: its currency, day and id, and whether the book has it already. */
export function beginDocument(
  book: Posting,
  entityType: string,
  input: { id?: string | null | undefined; currency?: string | null | undefined },
  date: string | null | undefined,
): DocumentStart {
  const currency = resolveOfflineCurrency(book, input.currency);
  const day = date || book.today();
  refuseOtherThanDay(day);
  const id = adoptDocumentId(input);
  return { currency, date: day, id, existing: replayExistingCreate(book, entityType, id) };
}

/** A date in another form would be refused by the server for ever, and no report could be made of the document. */
export function refuseOtherThanDay(date: string): void {
  if (isCalendarDay(date)) return;
  throw new OutboxError('BAD_DATE', `"${date}" is no date in the form YYYY-MM-DD`);
}

/** The day on which the business writes its documents now: in its own time zone, as far as the book knows it. */
export function businessToday(book: SettingsBook, now = new Date()): string {
  const zone = toldSetting(book, 'timezone') ?? 'UTC';
  try {
    return businessDay(now, zone);
  } catch {
    // This device doesn't know the zone.
    return businessDay(now, 'UTC');
  }
}

type SettingsBook = Pick<Book, 'raw'> & { identity: Pick<DeviceIdentity, 'tenantId'> };

/** A setting of the business as the server last told it to this device. */
function toldSetting(book: SettingsBook, name: 'timezone' | 'main_bank_account_id'): string | undefined {
  const row = book
    .raw()
    .get(`SELECT json_extract(value, '$.settings.${name}') AS told FROM settings WHERE key = ?`, [
      offlineSalesKeys.context(book.identity.tenantId),
    ]);
  return row?.told ? String(row.told) : undefined;
}

/** The bank account that is the main one, as far as this device was told. */
export const toldMainBank = (book: SettingsBook): string | undefined => toldSetting(book, 'main_bank_account_id');

/** The id of the caller's document. A new one is written back, so that a repeat is known by it. */
export function adoptDocumentId(input: { id?: string | null | undefined }): string {
  input.id ||= uuidv7();
  return input.id;
}

export function resolveTenantCurrency({ identity }: Pick<Book, 'identity'>): string {
  try {
    return getCurrency(identity.functionalCurrency).code;
  } catch {
    throw new OutboxError(
      'OFFLINE_FUNCTIONAL_CURRENCY_MISSING',
      'Authenticated tenant functional currency is unavailable',
    );
  }
}

/** Documents are written in the business's own currency; others need the server. */
export function resolveOfflineCurrency(book: Pick<Book, 'identity'>, currency?: string | null): string {
  const functional = resolveTenantCurrency(book);
  if (currency && getCurrency(currency).code !== functional) {
    throw new OutboxError('OFFLINE_FX_UNSUPPORTED', 'Foreign-currency financial writes require an online connection');
  }
  return functional;
}

const REPLAYED = 'replayed';

/** The operation that created a document, while it is queued; afterwards a record that only names the document. */
export function replayExistingCreate(book: Book, entityType: string, entityId: string): OutboxOperation | null {
  const table = Object.hasOwn(ENTITY_TABLES, entityType) ? ENTITY_TABLES[entityType] : undefined;
  if (!table) return null;
  const { tenantId } = book.identity;
  const db = book.raw();
  if (!db.get(`SELECT 1 FROM ${table} WHERE id = ? AND tenant_id = ?`, [entityId, tenantId])) return null;
  const queued = db.get(
    `SELECT * FROM sync_outbox
     WHERE tenant_id = ? AND entity_type = ? AND entity_id = ? AND operation_type = 'CREATE'`,
    [tenantId, entityType, entityId],
  );
  if (queued) return queued as unknown as OutboxOperation;
  return { ...unqueued(book.identity, entityType, entityId, { id: entityId }), last_error: REPLAYED };
}

/** True for the answer to a document that the book had already, once its operation has left the queue. */
export const isReplay = (operation: OutboxOperation) => operation.last_error === REPLAYED;

/**
 * Answers a repeat, and refuses one that says something else than the document that is waiting to be sent. `terms` are
 * the members of the payload that the new input states: what it leaves to the book is left out.
 */
export function repeatOf(existing: OutboxOperation, terms: Readonly<Record<string, unknown>>): OutboxOperation {
  if (isReplay(existing) || agrees(terms, JSON.parse(existing.payload))) return existing;
  throw new OutboxError('IDEMPOTENCY_CONFLICT', 'This was saved before, with other details');
}

/** Whether `stored` has all that is `stated`. A missing member counts as null, and further members of `stored` don't matter. */
function agrees(stated: unknown, stored: unknown): boolean {
  if (Array.isArray(stated)) {
    const others: readonly unknown[] = Array.isArray(stored) ? stored : [];
    return stated.length === others.length && stated.every((item, at) => agrees(item, others[at]));
  }
  if (!isRecord(stated)) return (stated ?? null) === (stored ?? null);
  return isRecord(stored) && Object.entries(stated).every(([name, value]) => agrees(value, stored[name]));
}

/** The members that the input has something for. */
export const ifStated = (members: Readonly<Record<string, unknown>>): Record<string, unknown> =>
  Object.fromEntries(
    Object.entries(members).filter(([, value]) => value !== undefined && value !== null && value !== ''),
  );

export function refuseIdentityCollision(left: string, right: string | null | undefined, message: string): void {
  if (right && right === left) throw new OutboxError('IDENTITY_COLLISION', message);
}

/** A document's number until the server gives it one. */
export function provisionalNo(prefix: NumberPrefix, id: string): string {
  return `${prefix}-LOCAL-${id.slice(-6).toUpperCase()}`;
}

/** The id of the account that the writers know by this code. */
export function accountByCode(db: SqliteLike, tenantId: string, code: string): string {
  const account = db.get('SELECT id FROM accounts WHERE tenant_id = ? AND code = ?', [tenantId, code]);
  if (account) return String(account.id);
  throw new OutboxError(
    'CHART_MISSING',
    `Account ${code} is not in the local chart. The device has not completed its first sync, so it cannot post offline yet.`,
  );
}

/** The warehouse that goods come to and leave from where a document names none. */
export function defaultWarehouse(book: Book): string | undefined {
  const sql = 'SELECT id FROM warehouses WHERE tenant_id = ? AND is_default = 1';
  const main = book.raw().get(sql, [book.identity.tenantId]);
  return main && String(main.id);
}

/** Refuses a document for a customer or supplier whom this device hasn't downloaded yet. */
export function needPartyHere({ raw, identity }: Book, id: string | null | undefined): void {
  if (!id || raw().get('SELECT 1 FROM parties WHERE id = ? AND tenant_id = ?', [id, identity.tenantId])) return;
  throw new OutboxError('MISSING_PARTY', 'This customer or supplier is not in the book of this device');
}

/** An operation that stands in no queue. */
function unqueued(
  { tenantId, deviceId, userId }: DeviceIdentity,
  entityType: string,
  entityId: string,
  payload: Record<string, unknown>,
): OutboxOperation {
  return {
    op_id: '',
    tenant_id: tenantId,
    device_id: deviceId,
    user_id: userId,
    entity_type: entityType,
    entity_id: entityId,
    operation_type: 'CREATE',
    payload: JSON.stringify(payload),
    client_created_at: '',
    hlc: '',
    schema_version: 0,
    attempts: 0,
    last_error: null,
  };
}
