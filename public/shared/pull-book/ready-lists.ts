import { inAscii } from '../../../packages/shared/in-ascii.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { SyncChange } from '../../../packages/sync/wire.ts';
import type { ShellBook, SyncMarks } from '../shell-records.ts';
import { applyChanges } from './apply.ts';
import type { HeldRows } from './held-rows.ts';
import { type KnownRows, PulledBook } from './pulled-book.ts';
import { textSharing } from './share-texts.ts';

/**
 * The shell's lists as a first download leaves them, made by the server with the same rules: reading them takes a device a
 * tenth of the time that the whole feed takes. They come as lines, each short enough that a tap doesn't wait for it.
 */

/**
 * Lists in which a new device has at most a few new entries of its own. The goods have come before them, and the journal is
 * read only from the device book.
 */
const READY = [
  'customers',
  'suppliers',
  'invoices',
  'bills',
  'payments',
  'returns',
  'gdns',
  'creditNotes',
  'adjustments',
  'openingStock',
  'stockMoves',
  'periods',
  'salesOrders',
  'purchaseOrders',
  'assets',
  'employees',
  'attendance',
] as const satisfies readonly (keyof ShellBook)[];
type ReadyName = (typeof READY)[number];

/**
 * Changes of records that a new device may already have, such as its chart, its goods or those of an interrupted download. They
 * are few, and come as changes, not as rows.
 */
const AS_CHANGES = /^((account|bank_account|category|warehouse):|\w+:DELETE$)/;

/** The fields by which this device knows a party, also on documents. */
const OWN_WORDS = new Set(['c', 'a', 'cust', 'sup', 'party']);
const ownWords = (row: SyncMarks) =>
  Object.fromEntries(Object.entries(row).filter(([field, value]) => value && OWN_WORDS.has(field)));

const ROWS_IN_LINE = 200;

/** The first line says of which business they are, and up to which change of its feed. */
export interface ListsState {
  readonly tenant_id: string;
  readonly upto: number;
  /** The last change that the lists have in them, with its operation. */
  readonly last_change?: string;
}

type Line = { readonly changes: readonly SyncChange[] } | { readonly list: ReadyName; readonly rows: SyncMarks[] };

/** Makes the lines of a whole feed. */
export function createLists() {
  const book: ShellBook = {
    accounts: [],
    customers: [],
    suppliers: [],
    items: [],
    banks: [],
    assets: [],
    employees: [],
    invoices: [],
    bills: [],
    payments: [],
    returns: [],
  };
  const known: KnownRows = new Map();
  const changes: SyncChange[] = [];
  return {
    add(page: readonly SyncChange[]): void {
      applyChanges(page, book, { known });
      changes.push(...page.filter(({ op_type }) => AS_CHANGES.test(op_type)));
    },
    *lines(state: ListsState): Iterable<string> {
      const line = (content: Line | ListsState) => `${inAscii(JSON.stringify(content))}\n`;
      yield line(state);
      for (let at = 0; at < changes.length; at += ROWS_IN_LINE) {
        yield line({ changes: changes.slice(at, at + ROWS_IN_LINE) });
      }
      for (const list of READY) {
        const rows: SyncMarks[] = book[list] ?? [];
        for (let at = 0; at < rows.length; at += ROWS_IN_LINE) {
          yield line({ list, rows: rows.slice(at, at + ROWS_IN_LINE) });
        }
      }
    },
  };
}

export function readListsState(line: string): ListsState | undefined {
  const state: unknown = JSON.parse(line);
  const isState = isRecord(state) && typeof state.tenant_id === 'string' && Number.isSafeInteger(state.upto);
  return isState ? (state as unknown as ListsState) : undefined;
}

/**
 * Gives a function that takes the other lines, one by one, into the lists of a device, and gives the number of records in each.
 * `touched` gets the rows that were there before and changed.
 */
export function takeLists(
  D: ShellBook,
  accountInUse: (code: string) => boolean,
): (line: string, touched?: Set<unknown>) => number {
  const known: KnownRows = new Map();
  /** How many rows of each list came from here. */
  const taken = new Map<ReadyName, number>();
  const shareTexts = textSharing();

  function takeRows(list: ReadyName, rows: readonly SyncMarks[], touched?: Set<unknown>): void {
    shareTexts(rows);
    const held: SyncMarks[] = D[list] ?? [];
    Object.assign(D, { [list]: held });
    const before = taken.get(list) ?? 0;
    taken.set(list, before + rows.length);
    // Usually nothing has been entered yet. Then no row has to be looked for.
    if (held.length === before) {
      held.push(...rows);
      return;
    }
    const merged = new PulledBook(D, accountInUse, known, touched).rows(list) as HeldRows;
    for (const row of rows) {
      const [own] = merged.find('uid', row.uid);
      if (!own) merged.add(row);
      else if (!own.fresh) merged.update(own, { ...row, ...ownWords(own) });
    }
  }

  return (text, touched) => {
    const line: Line = JSON.parse(text);
    if ('changes' in line) applyChanges(line.changes, D, { accountInUse, known, ...(touched && { touched }) });
    else takeRows(line.list, line.rows, touched);
    return 'changes' in line ? line.changes.length : line.rows.length;
  };
}
