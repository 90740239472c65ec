import { isRecord } from '../../../../packages/shared/record.ts';
import { nextTurn } from '../../../platform/next-turn.ts';
import { type BookSnapshot, CHART_VERSION, SAVED_LISTS } from '../../../shared/book-snapshot.ts';
import { copyUnread, makerOf, putOff, readFront, unreadOf } from '../../../shared/put-off.ts';
import type {
  BookDocument,
  BookListName,
  BusinessSettings,
  ShellBook,
  SyncMarks,
} from '../../../shared/shell-records.ts';
import { lookAhead, takeOverLook } from '../../../shared/unsent-documents.ts';
import type { FoundCopy } from '../../../shared/vault.ts';
import type { Shell } from '../context.ts';

const SAVED_SETTINGS = [
  'biz',
  'bizUnsent',
  'grn',
  'gdn',
  'raw',
  'wip',
  'fin',
  'gst',
  'gstUnsent',
  'gstChosenOn',
  'taxExcl',
  'taxZero',
  'theme',
  'serverStd',
  'zeroTaxCode',
  'taxReviewBlocked',
  'taxLocationPolicy',
  'taxReviewedRates',
] as const satisfies readonly (keyof BusinessSettings)[];

/** The theme belongs to the device, whichever business it opens. */
const READ_SETTINGS = SAVED_SETTINGS.filter((name) => name !== 'theme');

/** The book in memory as it is saved. */
export function takeSnapshot(shell: Shell, tenantId: string, saved_at: string): BookSnapshot {
  const { D, S, SEQ, PULL_STATE } = shell;
  const data: BookSnapshot['data'] = {};
  for (const name of SAVED_LISTS) if (!copyUnread(D, name, data)) Object.assign(data, pick(D, [name]));
  return {
    v: 1,
    tenantId,
    chart: CHART_VERSION,
    saved_at,
    tenant: S.tenant,
    settings: { ...pick(S, SAVED_SETTINGS), taxReviewBlocked: S.taxReviewBlocked === true },
    seq: { ...SEQ },
    pull_cursor: PULL_STATE.bookCursor ?? null,
    data,
  };
}

/** They fill the largest screen. */
const FIRST_GOODS = 200;

/** Puts a saved book into memory. False, and nothing changed, when it isn't this business's or not of a known form. */
export function takeOver({ D, S, SEQ, PULL_STATE, remapAccountCodes }: Shell, tenantId: string, saved: unknown) {
  if (!isSnapshot(saved) || saved.tenantId !== tenantId) return false;
  const { data, chart, tenant, settings, seq, pull_cursor: cursor } = saved;
  replaceLists(D, data);
  for (const name of MASTERS) {
    const make = makerOf(D, name);
    if (make) putOff(D, name, () => withFigures(name, settleMarks(make())) as never, unreadOf(D, name));
  }
  readFront(D, 'items', FIRST_GOODS);
  for (const name of MASTERS) settleMarks(unreadOf(D, name)?.ahead ?? D[name]);
  for (const name of FOLDED) foldIn(D, name);
  remapAccountCodes(D, chart);
  Object.assign(SEQ, seq);
  if (tenant) S.tenant = tenant;
  Object.assign(S, pick(settings ?? {}, READ_SETTINGS));
  PULL_STATE.bookCursor = typeof cursor === 'number' && cursor >= 0 ? cursor : null;
  return true;
}

const MASTERS = ['items', 'customers', 'suppliers', 'accounts'] as const;

/** An edit takes the `sy` away, so nothing waits in a record that has one. */
function settleMarks<Records extends readonly SyncMarks[]>(records: Records): Records {
  for (const record of records) if (record.fresh && record.sy) record.fresh = false;
  return records;
}

/** The page that reads them has asked for the figures of all others already. */
function withFigures<Records>(name: BookListName, records: Records): Records {
  globalThis.ZarlenCanonicalProjections?.giveTo({ [name]: records });
  return records;
}

/** The lists that are given replace those of the book; it keeps the others. What is put off stays so. */
export function replaceLists(book: ShellBook, lists: Partial<ShellBook>): void {
  for (const name of Object.keys(lists) as BookListName[]) {
    if (makerOf(lists, name)) putOff(book, name, () => lists[name] as never, unreadOf(lists, name));
    else if (Array.isArray(lists[name])) Object.assign(book, { [name]: lists[name] });
  }
}

/** New lists in place of the old ones, which a save under way may still hold. */
export function emptyLists(book: ShellBook): void {
  replaceLists(book, Object.fromEntries(Object.keys(book).map((name) => [name, []])));
}

/** In these a document may stand twice. */
const FOLDED = ['invoices', 'bills', 'payments'] as const;

/** Does for a saved book what takes longest in taking it over; the page answers in between. */
export async function foldBeforehand(saved: unknown): Promise<void> {
  if (!isSnapshot(saved)) return;
  for (const name of FOLDED) {
    const list = makerOf(saved.data, name) ? undefined : saved.data[name];
    if (!Array.isArray(list)) continue;
    const folding = foldRepeated<BookDocument>(list);
    let step = folding.next();
    for (; !step.done; step = folding.next()) await nextTurn();
    Object.assign(saved.data, { [name]: step.value });
    folded.add(step.value);
  }
}

/**
 * Makes the lists that were put off when the saved book was taken over, a little at a time. Whoever reads one before has it
 * whole, and may have changed it since: then it is left alone.
 */
export async function readPutOff(
  book: ShellBook,
  { payload, readOn }: Pick<FoundCopy, 'payload' | 'readOn'>,
  rest: () => Promise<boolean>,
): Promise<void> {
  do {
    if (!(await rest())) return;
  } while (readOn?.());
  if (!isSnapshot(payload)) return;
  for (const name of FOLDED) {
    const folding = makerOf(book, name) && foldRepeated<BookDocument>(payload.data[name] ?? []);
    while (folding && makerOf(book, name)) {
      const step = folding.next();
      if (step.done) {
        // The book makes its own list of them, to which a sale may have come meanwhile.
        Object.assign(payload.data, { [name]: step.value });
        folded.add(step.value);
        for (const _ of lookAhead(step.value)) if (!(await rest())) return;
        takeOverLook(book[name], step.value);
      } else if (!(await rest())) return;
    }
  }
}

/** The lists in which no document is repeated any more. */
const folded = new WeakSet<object>();

function foldIn<Name extends (typeof FOLDED)[number]>(book: ShellBook, name: Name): void {
  const make = makerOf(book, name);
  const fold = (documents: ShellBook[Name]) => foldAtOnce<BookDocument>(documents) as ShellBook[Name];
  if (make) putOff(book, name, () => fold(make()), unreadOf(book, name));
  else book[name] = fold(book[name]);
}

function foldAtOnce<Document extends BookDocument>(documents: Document[]): Document[] {
  if (folded.has(documents)) return documents;
  const folding = foldRepeated(documents);
  for (;;) {
    const step = folding.next();
    if (step.done) return step.value;
  }
}

const FOLDED_AT_ONCE = 4_000;

/**
 * A document that came back from the server beside the device's own row becomes one: in the place and with the party of the
 * first row, with everything else as the server has it. A row with an unsent edit stays apart. Changes nothing before its end.
 */
function* foldRepeated<Document extends BookDocument>(documents: Document[]): Generator<void, Document[]> {
  const first = new Map<string, Document>();
  const kept: Document[] = [];
  const repeated: (readonly [keeper: Document, document: Document])[] = [];
  for (const [at, document] of documents.entries()) {
    if (at % FOLDED_AT_ONCE === FOLDED_AT_ONCE - 1) yield;
    const keeper = document.uid ? first.get(document.uid) : undefined;
    if (document.uid && !keeper) first.set(document.uid, document);
    if (!keeper || keeper.fresh || document.fresh || !document.sy) kept.push(document);
    else repeated.push([keeper, document]);
  }
  // A row of its own: the next save has it whole, without comparing it.
  const joined = new Map<Document, Document>();
  for (const [keeper, document] of repeated) {
    const row = joined.get(keeper) ?? keeper;
    const { cust, sup, party } = row;
    const own = { ...(cust && { cust }), ...(sup && { sup }), ...(party && { party }) };
    joined.set(keeper, { ...row, ...document, ...own });
  }
  return joined.size > 0 ? kept.map((document) => joined.get(document) ?? document) : kept;
}

const isSnapshot = (value: unknown): value is Partial<BookSnapshot> & Pick<BookSnapshot, 'data'> =>
  isRecord(value) && value.v === 1 && isRecord(value.data);

/** The named fields that the record has. */
function pick<From extends object, Name extends keyof From>(record: From, names: readonly Name[]): Pick<From, Name> {
  const held = names.filter((name) => record[name] !== undefined);
  return Object.fromEntries(held.map((name) => [name, record[name]])) as Pick<From, Name>;
}
