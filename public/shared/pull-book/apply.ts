import { type EntityName, entityKind } from '../../../packages/sync/entity-kinds.ts';
import type { SyncChange } from '../../../packages/sync/wire.ts';
import { messageOf } from '../reason-of.ts';
import type { ShellBook } from '../shell-records.ts';
import { isAbsent, type Payload } from './amounts.ts';
import { DOCUMENTS } from './documents.ts';
import { FailClosed } from './fail-closed.ts';
import { dropRetiredAccounts, MASTER_DATA } from './master-data.ts';
import { type KnownRows, type PullBookCounts, PulledBook, type PulledKind } from './pulled-book.ts';
import { STOCK_CHANGES } from './stock.ts';

export interface PullOptions {
  /** Whether this device has anything on an account, perhaps unsent. Without an answer every account stays. */
  readonly accountInUse?: (code: string) => boolean;
  /** The rows by their ids. Give the same map for all portions of a download, so that none searches whole lists again. */
  readonly known?: KnownRows;
  /** Gets the rows that came, went or changed, also those before a change that can't be applied. */
  readonly touched?: Set<unknown>;
}

const KINDS: Readonly<Record<EntityName, PulledKind>> = { ...DOCUMENTS, ...MASTER_DATA, ...STOCK_CHANGES };

/** Lists that a book gets when somebody first needs them. */
const LATER_LISTS = [
  'returns',
  'creditNotes',
  'categories',
  'banks',
  'adjustments',
  'journal',
  'openingStock',
  'stockMoves',
  'periods',
  'warehouses',
  'salesOrders',
  'purchaseOrders',
  'gdns',
  'assets',
  'employees',
  'attendance',
] as const;

/**
 * Merges a page of changes into the book. Given again, it changes nothing. Fails at the first change of money or stock that it
 * can't apply: what came before stays, and the page has to come again.
 */
export function applyChanges(
  changes: readonly SyncChange[],
  D: ShellBook,
  { accountInUse, known, touched }: PullOptions = {},
): PullBookCounts {
  const book = new PulledBook(D, accountInUse ?? (() => true), known, touched);
  if (!Array.isArray(changes) || !D) return book.counts;
  const missing = LATER_LISTS.filter((name) => !D[name]);
  Object.assign(D, Object.fromEntries(missing.map((name) => [name, []])));
  book.coming = changes.map((change) => change?.entity_id);
  for (const change of categoriesFirst(changes)) applyChange(change, book);
  dropRetiredAccounts(book);
  return book.counts;
}

/** Puts categories first: products take over the names of theirs, and are often made before them. */
export function categoriesFirst(changes: readonly SyncChange[]): readonly SyncChange[] {
  const isCategory = (change: SyncChange) => kindOf(change) === 'category';
  return [...changes.filter(isCategory), ...changes.filter((change) => !isCategory(change))];
}

const kindOf = (change: SyncChange) => String(change?.op_type ?? '').split(':')[0] ?? '';

function applyChange(change: SyncChange, book: PulledBook): void {
  const { counts } = book;
  const name = kindOf(change);
  // Only a known kind without money may be skipped. One that a later release has added may hold some.
  const isSkippable = entityKind(name)?.isFinancial === false;
  book.operation = String(change?.op_type);
  book.seq = Number(change?.server_seq);
  try {
    const isDeleted = book.operation.endsWith(':DELETE');
    const record = change && recordOf(change, isDeleted);
    if (!record) {
      if (!isSkippable) throw new FailClosed(withoutPayload(name), counts.cursor);
      counts.skipped += 1;
      return;
    }
    const kind = Object.hasOwn(KINDS, name) ? KINDS[name as EntityName] : undefined;
    if (!kind) throw new FailClosed(withoutHandler(book.operation, name), counts.cursor);
    if (isDeleted) kind.remove(record, book);
    else kind.merge(record, book);
  } catch (error) {
    if (!isSkippable || error instanceof FailClosed) throw error;
    counts.skipped += 1;
    console.warn('[pull-book] skipped a change:', messageOf(error));
  }
  counts.cursor = Math.max(counts.cursor, book.seq);
}

/** The record in a change. For a deletion, its id is enough. */
function recordOf({ payload, entity_id }: SyncChange, isDeleted: boolean): Payload | undefined {
  const told: Payload | null | undefined = typeof payload === 'string' ? JSON.parse(payload) : payload;
  if (!told && !(isDeleted && entity_id)) return undefined;
  return isAbsent(told?.id) && entity_id ? { ...told, id: entity_id } : (told ?? undefined);
}

const withoutPayload = (name: string) =>
  `a ${name} change arrived with no payload, and ${name} is not a type this build knows it may skip. Refusing to count it as seen: the cursor would move past a record this device never received, and the pull never sends it again.`;

const withoutHandler = (operation: string, name: string) =>
  `no handler for operation "${operation}", and nothing classifies "${name}" as safe to skip. Refusing to step over it: the pull is incremental, so this row would never be sent again and this device’s books would diverge from the server’s in silence.`;
