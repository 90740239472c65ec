import type { BookAdapter } from '../../../../packages/database/open-book.ts';
import type { SqlRow } from '../../../../packages/database/sqlite-like.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import type { Platform } from '../../../platform/platform.ts';
import type { BookSnapshot } from '../../../shared/book-snapshot.ts';
import type { OpeningBooks } from '../../../shared/opening-books.ts';
import type { SyncMarks } from '../../../shared/shell-records.ts';
import { businessKeys } from '../../../shared/storage-keys.ts';
import { storedStockDrafts } from '../../offline/offline-stock-policy-drafts.ts';
import { stop } from './rebuild-error.ts';
import { type ToldDocument, toldDocuments } from './told-documents.ts';

/** How many records of the old books were kept that had never reached the server. */
export interface KeptCounts {
  readonly canonical_outbox: number;
  readonly canonical_conflicts: number;
  readonly shell_unsynced: number;
  /** How many records that makes for the person: a sale at the till waits in both books. */
  readonly records: number;
}

/** What ties the attempts toward one epoch of the server together. */
export interface RebuildState {
  readonly epoch: number;
  /** The vault key of the record that was kept for it. */
  readonly quarantine: string;
  /** The name of the kept image of the device book; null when the device had none. */
  readonly image: string | null;
  readonly kept_at: string;
  readonly counts: KeptCounts;
  /** When the rebuild was complete. */
  readonly done_at?: string;
  /** The ids of documents that had been uploaded, and that the server's new books lack. */
  readonly missing?: readonly string[];
}

/** The old books of a device, as they were. Nothing in here is ever sent: it belongs to books that are no more. */
export interface QuarantineRecord {
  readonly v: 1;
  readonly kept_at: string;
  readonly reason: 'data-epoch-changed';
  readonly to_epoch: number;
  readonly shell_book: BookSnapshot;
  readonly shell_unsynced: number;
  readonly canonical_outbox: readonly SqlRow[];
  readonly canonical_conflicts: readonly SqlRow[];
  readonly canonical_image: string | null;
  /** Sales and purchases that were kept for review instead of posted; absent in records of earlier releases. */
  readonly stock_drafts?: readonly SqlRow[];
  /** The latest documents, told whole; absent in records of earlier releases. */
  readonly documents?: readonly ToldDocument[];
}

export interface KeptRecordEntry {
  readonly key: string;
  readonly kept_at: string;
  /** Null when it can't be read now. */
  readonly record: QuarantineRecord | null;
  /** It can be read once the PIN was entered. */
  readonly locked: boolean;
  /** As in the state. */
  readonly missing: readonly string[];
}

interface IndexEntry extends Pick<RebuildState, 'kept_at' | 'counts' | 'image' | 'missing'> {
  readonly key: string;
  readonly to_epoch: number;
}

/** Keeps the old books of the business that is signed in. */
export interface Quarantine {
  /** What the last attempt left, if it can be read. */
  state(): RebuildState | null;
  /** Whether the books hold nothing unsent that the record of this state lacks. */
  covers(state: RebuildState, book: BookAdapter | null): Promise<boolean>;
  /** Keeps everything and proves that it can be read back. Nothing may be discarded before. */
  keep(
    epoch: number,
    book: BookAdapter | null,
    verify: () => void,
  ): Promise<{ state: RebuildState; onlyWhileOpen: boolean }>;
  finish(state: RebuildState, missing: readonly string[]): void;
  list(): Promise<KeptRecordEntry[]>;
}

export function createQuarantine({ clock, storage: { local } }: Pick<Platform, 'clock' | 'storage'>): Quarantine {
  const keyOf = (base: string) => globalThis.ZarlenTenantSession?.key(base) ?? stop(NO_BUSINESS);

  function index(): IndexEntry[] {
    const entries = local.readJson(keyOf(businessKeys.quarantineIndex));
    return Array.isArray(entries) ? entries : [];
  }

  const write = (base: string, value: object) => local.mustWrite(keyOf(base), JSON.stringify(value));

  function state(): RebuildState | null {
    const last = local.readJson(keyOf(businessKeys.rebuild));
    return isRecord(last) && typeof last.quarantine === 'string' ? (last as unknown as RebuildState) : null;
  }

  return {
    state,

    async covers({ quarantine }, book) {
      const now = unsentOf(readDeviceBook(book), shellBook());
      if (now.size === 0) return true;
      const kept = await globalThis.ZarlenVault?.load(quarantine);
      if (!kept?.found) return false;
      const record = kept.payload as QuarantineRecord;
      const known = unsentOf(record, record.shell_book);
      return [...now].every((row) => known.has(row));
    },

    async keep(epoch, book, verify) {
      const label = String(clock.now());
      const key = `${keyOf(businessKeys.quarantine)}:${label}`;
      const image = await keepImage(label, book);
      verify();
      const shell_book = shellBook();
      const record: QuarantineRecord = {
        v: 1,
        kept_at: clock.iso(),
        reason: 'data-epoch-changed',
        to_epoch: epoch,
        shell_book,
        shell_unsynced: unsyncedRows(shell_book).length,
        ...readDeviceBook(book),
        documents: book ? toldDocuments(book.getLocalDatabase().raw()) : [],
        canonical_image: image,
      };
      const saved = await globalThis.ZarlenVault?.save(key, record);
      if (!saved?.ok) stop('The old records could not be kept; nothing was changed');
      await proveKept(key, record);
      verify();

      const { kept_at } = record;
      const counts = {
        canonical_outbox: record.canonical_outbox.length,
        canonical_conflicts: record.canonical_conflicts.length,
        shell_unsynced: record.shell_unsynced,
        records: unsentRecords(record),
      };
      // First where the person finds it: a state without an entry would hide the record for good.
      write(businessKeys.quarantineIndex, [...index(), { key, kept_at, to_epoch: epoch, counts, image }]);
      const state = { epoch, quarantine: key, image, kept_at, counts };
      write(businessKeys.rebuild, state);
      return { state, onlyWhileOpen: saved.sessionOnly === true };
    },

    finish(state, missing) {
      // Each keeps its own: the books may be put back once more before all of it has been entered again.
      const noted = index().map((entry) => (entry.key === state.quarantine ? { ...entry, missing } : entry));
      write(businessKeys.quarantineIndex, noted);
      write(businessKeys.rebuild, { ...state, done_at: clock.iso(), missing });
    },

    async list() {
      const base = keyOf(businessKeys.quarantineIndex);
      const last = state();
      const entries = await Promise.all(
        index()
          .reverse()
          .map(async ({ key, kept_at, missing: own }) => {
            const kept = await globalThis.ZarlenVault?.load(key);
            const record = kept?.found ? (kept.payload as QuarantineRecord) : null;
            const locked = kept?.found === false && kept.locked === true;
            const missing = own ?? ((last?.quarantine === key && last.missing) || []);
            const isGone = kept?.found === false && !locked && !kept.unanswered;
            return { key, kept_at, record, locked, missing, isGone };
          }),
      );
      // Without a PIN a record is kept for the life of its page.
      const gone = new Set(entries.filter(({ isGone }) => isGone).map(({ key }) => key));
      if (gone.size > 0 && base === keyOf(businessKeys.quarantineIndex)) {
        write(
          businessKeys.quarantineIndex,
          index().filter(({ key }) => !gone.has(key)),
        );
      }
      return entries.flatMap(({ isGone, ...entry }) => (isGone ? [] : entry));
    },
  };
}

const NO_BUSINESS = 'Open the business before rebuilding this device';

/** Null when this device stores no device book. */
async function keepImage(label: string, book: BookAdapter | null): Promise<string | null> {
  if (book?.quarantineImage) return book.quarantineImage(label);
  if (globalThis.__ZARLEN_CANONICAL_BOOT__?.state !== 'failed') return null;
  return stop('The old accounting book could not be opened to keep a copy; nothing was changed');
}

async function proveKept(key: string, { kept_at, canonical_outbox }: QuarantineRecord): Promise<void> {
  const kept = await globalThis.ZarlenVault?.load(key);
  const copy = kept?.found && (kept.payload as Partial<QuarantineRecord> | null);
  if (copy && copy.kept_at === kept_at && copy.canonical_outbox?.length === canonical_outbox.length) return;
  stop('The kept copy of the old records could not be verified; nothing was changed');
}

type DeviceRows = Pick<QuarantineRecord, 'canonical_outbox' | 'canonical_conflicts' | 'stock_drafts'>;

function readDeviceBook(book: BookAdapter | null): DeviceRows {
  const db = book?.getLocalDatabase().raw();
  return {
    canonical_outbox: db?.all('SELECT * FROM sync_outbox ORDER BY hlc') ?? [],
    canonical_conflicts: db?.all('SELECT * FROM sync_conflicts WHERE resolved_at IS NULL') ?? [],
    stock_drafts: db ? storedStockDrafts(db) : [],
  };
}

const shellBook = (): BookSnapshot =>
  (globalThis.ZarlenOpeningBooks as Partial<OpeningBooks> | undefined)?.snapshot?.() ??
  stop('The rebuild cannot run on this page');

/** The rows of a shell book that the server has never had as they are. */
function unsyncedRows({ data }: BookSnapshot): [list: string, row: SyncMarks][] {
  return Object.entries(data).flatMap(([list, rows]) =>
    (rows as SyncMarks[]).filter(({ fresh, sy }) => fresh || !sy).map((row): [string, SyncMarks] => [list, row]),
  );
}

/** What the server doesn't have, each once: a sale at the till waits in both books. */
export function lostRecords(
  { canonical_outbox, shell_book, stock_drafts = [], documents = [] }: QuarantineRecord,
  missing: readonly string[] = [],
) {
  const waiting = new Set(canonical_outbox.map(({ entity_id }) => entity_id));
  const isNew = ({ operation_type, op_type }: SqlRow) => /CREATE$/.test(String(operation_type ?? op_type));
  const lost = new Set([...missing, ...canonical_outbox.filter(isNew).map(({ entity_id }) => entity_id)]);
  const told = documents.filter(({ id }) => lost.has(id));
  const isMissing = new Set(missing);
  // The entry of an invoice tells it better than the list does.
  const isTold = new Set<unknown>(told.flatMap(({ id, of }) => [id, of]));
  // The device book sends its own documents: what doesn't wait there has gone up, though the list may not know it yet.
  const isElsewhere = (row: SyncMarks) => ('v6' in row && row.v6 === true) || waiting.has(row.uid ?? null);
  const onlyListed = unsyncedRows(shell_book).filter(([, row]) => !isElsewhere(row));
  const gone = Object.entries(shell_book.data).flatMap(([list, rows]) =>
    (rows as SyncMarks[]).filter(({ uid }) => uid && isMissing.has(uid)).map((row): [string, SyncMarks] => [list, row]),
  );
  return {
    told,
    operations: canonical_outbox.filter((row) => !(isNew(row) && isTold.has(row.entity_id))),
    drafts: stock_drafts,
    listed: [...onlyListed, ...gone].filter(([, { uid }]) => !uid || !isTold.has(uid)),
  };
}

function unsentRecords(record: QuarantineRecord): number {
  const { told, operations, drafts, listed } = lostRecords(record);
  return told.length + operations.length + drafts.length + listed.length;
}

/** What is unsent, as texts that are the same for the same content. */
function unsentOf(
  { canonical_outbox, canonical_conflicts, stock_drafts = [] }: DeviceRows,
  shell: BookSnapshot,
): Set<string> {
  return new Set([
    ...canonical_outbox.map(({ op_id }) => `operation ${op_id}`),
    ...canonical_conflicts.map(({ id }) => `conflict ${id}`),
    ...stock_drafts.map(({ key, value }) => `draft ${key} ${value}`),
    ...unsyncedRows(shell).map(([list, row]) => `${list} ${contentOf(row)}`),
  ]);
}

/** What a row says, without the marks that it gets on its way to the server. */
function contentOf({
  uid: _uid,
  oid: _oid,
  sy: _sy,
  srv: _srv,
  ed: _ed,
  fresh: _fresh,
  ...content
}: SyncMarks): string {
  return JSON.stringify(content);
}
