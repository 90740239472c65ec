import type { BookAdapter } from '../../../packages/database/open-book.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { SyncManifest } from '../../../packages/sync/manifest.ts';
import { clearedIn } from '../../../packages/sync/wire.ts';
import { say } from '../../core/phrases.ts';
import type { Platform } from '../../platform/platform.ts';
import { gotNoAnswer } from '../../shared/api-error.ts';
import { type RebuildReport, send } from '../../shared/events.ts';
import type { OpeningBooks } from '../../shared/opening-books.ts';
import { type OwnerSnapshot, ownerSnapshot } from '../../shared/owner-snapshot.ts';
import { publish } from '../../shared/publish.ts';
import type { SyncMarks } from '../../shared/shell-records.ts';
import type { Uploader } from '../../shared/uploader.ts';
import type { Vault } from '../../shared/vault.ts';
import { discardDeviceBook, oldDeviceBook, openDeviceBook, pullToHead } from './device-rebuild/device-book.ts';
import { saveKeptRecords } from './device-rebuild/kept-records-file.ts';
import { pageTracker } from './device-rebuild/page-tracker.ts';
import {
  createQuarantine,
  type KeptCounts,
  type KeptRecordEntry,
  type QuarantineRecord,
  type RebuildState,
} from './device-rebuild/quarantine.ts';
import { RebuildError, stop } from './device-rebuild/rebuild-error.ts';
import { lastNumbersIn } from './device-rebuild/told-documents.ts';
import {
  CANONICAL_TABLES,
  canonicalIds,
  compareWithManifest,
  fetchManifest,
  idDigest,
  KNOWN_ENTITIES,
  refuseMismatches,
  STOCK_ON_HAND,
  shellIds,
  verifyTrialBalance,
} from './device-rebuild/verify.ts';
import { type StagedBook, stageWorkingCopy } from './device-rebuild/working-copy.ts';
import type { pullBook } from './pull-book.ts';

/**
 * When the server's books were restored or reset, what this device holds belongs to books that are no more. The rebuild
 * keeps it aside, downloads both books anew and proves them against the server before anything is sent again. Ended at any
 * step, it can be run again.
 */
export interface DeviceRebuild {
  /** Tells each step as a sentence for the person. Callers during a rebuild share it. */
  run(onStatus?: (text: string) => void): Promise<RebuildSummary>;
  /**
   * Tells the server the highest numbers that the open book knows, and learns those of other devices: papers with these are in
   * people's hands. Call it as soon as the server's books turn out to be older.
   */
  tellNumbers(): Promise<void>;
  /** What was kept from the old books of this business, the newest first. */
  keptRecords(): Promise<KeptRecordEntry[]>;
  readonly verify: typeof proofs;
}

export interface RebuildSummary {
  /** The generation of the server's books that this device holds now. */
  readonly epoch: number;
  /** How many balances agree. */
  readonly accounts: number;
  readonly canonicalCursor: number;
  readonly shellCursor: number;
  readonly shellRows: number;
  readonly verified: { readonly entities: number; readonly stock_products: number };
  /** The vault key of what was kept, and how much of it had never been sent. */
  readonly quarantine: string;
  readonly kept: KeptCounts;
  /** The numbers of sales, purchases and payments that the server had taken over and doesn't have any more. */
  readonly missing: readonly string[];
}

const proofs = Object.freeze({
  idDigest,
  pageTracker,
  compareWithManifest,
  shellIds,
  KNOWN_ENTITIES,
  CANONICAL_TABLES,
});

declare global {
  var ZarlenDeviceRebuild: DeviceRebuild | undefined;
}

type Phase = RebuildReport['phase'];

/** What one attempt works with. */
interface Attempt {
  readonly tenantId: string;
  readonly currency: string;
  readonly uploader: Uploader;
  readonly shell: OpeningBooks;
  readonly vault: Vault;
  readonly book: typeof pullBook;
  /** Call it after every wait: it fails once another business is open. */
  verify(): void;
  enter(phase: Phase): void;
  say(text: string): void;
}

const LONGEST_REPORTED_MS = 3_600_000;
const MANIFEST_TRIES = 5;

export function createDeviceRebuild(platform: Platform): DeviceRebuild {
  const { clock, locks, page, random, timers } = platform;
  const quarantine = createQuarantine(platform);
  let running: {
    owner: OwnerSnapshot;
    listeners: Set<(text: string) => void>;
    result: Promise<RebuildSummary>;
  } | null = null;

  async function run(onStatus: (text: string) => void = () => {}): Promise<RebuildSummary> {
    if (running && !running.owner.holds()) await running.result.catch(() => {});
    if (!running) {
      const owner = ownerSnapshot(() => {
        const session = globalThis.ZarlenTenantSession;
        return [session?.generation(), session?.context()?.tenantId];
      });
      const listeners = new Set<(text: string) => void>();
      const result = reported(owner, (text) => {
        for (const listener of listeners) listener(text);
      }).finally(() => {
        running = null;
      });
      running = { owner, listeners, result };
    }
    running.listeners.add(onStatus);
    return running.result;
  }

  async function reported(owner: OwnerSnapshot, tell: (text: string) => void): Promise<RebuildSummary> {
    // Whoever asked hears the first step, too.
    await Promise.resolve();
    const began = clock.elapsed();
    const id = globalThis.ZarlenUploader?.newOpId() ?? random.uuid();
    let phase: Phase = 'epoch';
    let outcome: RebuildReport['outcome'] = 'failed';
    try {
      const summary = await alone(owner, tell, (next) => {
        phase = next;
      });
      outcome = 'succeeded';
      return summary;
    } finally {
      if (owner.holds()) {
        const duration_ms = Math.min(LONGEST_REPORTED_MS, Math.max(0, Math.round(clock.elapsed() - began)));
        report({ id, outcome, phase, duration_ms });
      }
    }
  }

  function report(result: RebuildReport): void {
    try {
      send(page, 'zarlen:device-rebuild-result', result);
    } catch (error) {
      console.error('[rebuild] The result could not be shown:', error);
    }
    timers.after(0, () => {
      globalThis.ZarlenUploader?.post('/_diagnostics/device-rebuild', result).catch(() => {});
    });
  }

  /** Two tabs would throw away each other's downloads. */
  async function alone(owner: OwnerSnapshot, say: Attempt['say'], enter: Attempt['enter']): Promise<RebuildSummary> {
    const attempt = prepare(owner, say, enter);
    const release = locks && (await locks.take(`zarlen-rebuild:${attempt.tenantId}`));
    if (locks && !release) stop('This device is being rebuilt in another tab or window. Wait until it has finished.');
    try {
      return await rebuild(attempt);
    } finally {
      release?.();
    }
  }

  async function rebuild(attempt: Attempt): Promise<RebuildSummary> {
    const { uploader, verify, enter } = attempt;
    attempt.say(say('Asking the server for its current books…'));
    const epoch = await uploader.serverEpoch();
    verify();
    // One that an earlier attempt left behind is found only by opening it.
    await openIfClosed();
    const old = await oldDeviceBook();
    let kept: RebuildState;
    let settled: readonly unknown[];
    try {
      verify();
      kept = await keepOldBooks(attempt, epoch, old.book);
      // A server of an earlier release doesn't ask for them.
      settled = await tellNumbers(old.book).catch((error) => {
        if (gotNoAnswer(error)) throw error;
        return [];
      });
      verify();
      enter('download');
      attempt.say(say('Replacing the accounting book on this device…'));
      await discardDeviceBook(old.book, verify);
    } finally {
      old.close();
    }
    // What waited in it has been set aside: the next book must not find it, and send it to the new ones.
    await attempt.shell.keepUnsent?.();
    verify();
    uploader.beginRebuild(epoch);
    await openDeviceBook();
    verify();
    attempt.say(say('Downloading the accounting book…'));
    const downloaded = await pullToHead(uploader, verify, (cursor, head) => {
      attempt.say(say(['Downloading the accounting book… {cursor} of {head} changes', { cursor, head }]));
    });

    enter('verify');
    const { accounts, manifest } = await verifyDeviceBook(attempt, epoch, downloaded);
    attempt.say(say('Downloading the working copy…'));
    const records = Object.values(manifest.entities).reduce((sum, { count }) => sum + count, 0);
    const staged = await stageWorkingCopy({ ...attempt, clock, records });
    await verifyWorkingCopy(attempt, epoch, manifest, staged);

    enter('promote');
    const record = await attempt.vault.load(kept.quarantine);
    // Who has cleared the books misses nothing of them.
    const mayMiss = record.found && !settled.includes(clearedIn(epoch));
    const missing = mayMiss ? missingOnServer(record.payload as QuarantineRecord, staged) : new Map();
    verify();
    await adopt(attempt, staged);
    if ((await uploader.serverEpoch()) !== epoch) {
      stop('The server books changed again during the rebuild; run it again', 'REBUILD_EPOCH_MOVED');
    }
    verify();
    uploader.finishRebuild();
    quarantine.finish(kept, [...missing.keys()]);
    enter('complete');
    return {
      epoch,
      accounts,
      canonicalCursor: manifest.upto,
      shellCursor: staged.cursor,
      shellRows: staged.rows,
      verified: { entities: Object.keys(manifest.entities).length, stock_products: manifest.stock.products },
      quarantine: kept.quarantine,
      kept: kept.counts,
      missing: [...missing.values()].filter((number) => number && /\d/.test(number)),
    };
  }

  /** Sets the old books aside, once for each epoch, and again if something was written since. */
  async function keepOldBooks({ enter, verify, say: tell }: Attempt, epoch: number, old: BookAdapter | null) {
    const earlier = quarantine.state();
    if (earlier?.epoch === epoch && (await quarantine.covers(earlier, old))) return earlier;
    verify();
    enter('preserve');
    tell(say('Keeping this device’s old records…'));
    const { state, onlyWhileOpen } = await quarantine.keep(epoch, old, verify);
    // A browser without a PIN forgets them with this page. What the server had taken over may be gone there, too.
    if (onlyWhileOpen) {
      await saveKeptRecords(await quarantine.list(), platform);
      verify();
    }
    return state;
  }

  /** Gives what needn't be entered again. */
  async function tellNumbers(book = globalThis.ZarlenDB?.db ?? null): Promise<readonly unknown[]> {
    const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
    const { ZarlenUploader: uploader } = globalThis;
    if (!tenantId || !uploader || !book) return [];
    const numbers = lastNumbersIn(book.getLocalDatabase().raw());
    const answer = await uploader.post('/sync/after-restore', { numbers });
    return isRecord(answer) && Array.isArray(answer.entered) ? answer.entered : [];
  }

  return { run, tellNumbers: async () => void (await tellNumbers()), keptRecords: quarantine.list, verify: proofs };
}

export const installDeviceRebuild = (platform: Platform) =>
  publish('ZarlenDeviceRebuild', createDeviceRebuild(platform));

function prepare(owner: OwnerSnapshot, say: Attempt['say'], enter: Attempt['enter']): Attempt {
  const {
    ZarlenTenantSession: session,
    ZarlenUploader: uploader,
    ZarlenBookLock: lock,
    ZarlenOpeningBooks: shell,
    ZarlenVault: vault,
    ZarlenPullBook: book,
  } = globalThis;
  const context = session?.context();
  if (!context) return stop('Open the business before rebuilding this device');
  if (!uploader?.isAuthenticated()) return stop('Sign in online to rebuild this device from the server');
  if (!uploader.isEpochBlocked()) return stop('This device does not need a rebuild');
  if (lock?.locked()) return stop('Unlock the books first', 'BOOK_LOCKED');
  if (!shell || !vault || !book) return stop('The rebuild cannot run on this page');
  const { tenantId, currency } = context;
  const verify = () => {
    if (!owner.holds()) stop('The business changed during the rebuild; it stopped and nothing further was changed');
  };
  return { tenantId, currency, uploader, shell, vault, book, verify, enter, say };
}

/**
 * A book that doesn't open is judged where its copy is needed. One that is still being opened, or looked through at the end of that,
 * is waited for: taken away under it, the opening fails, and the next book with it.
 */
async function openIfClosed(): Promise<void> {
  const isOpening = globalThis.__ZARLEN_CANONICAL_BOOT__?.state === 'initializing';
  if (isOpening || !globalThis.ZarlenDB?.db) await openDeviceBook().catch(() => {});
}

/** Proves the device book against a manifest of exactly the changes that it was made of. */
async function verifyDeviceBook(attempt: Attempt, epoch: number, downloaded: number) {
  const { accounts, manifest } = await verifyBalances(attempt, epoch, downloaded);
  const unknown = Object.keys(manifest.entities).filter((kind) => !KNOWN_ENTITIES.some((known) => known === kind));
  if (unknown.length > 0) {
    stop(
      `The server books hold records this app version cannot rebuild (${unknown.join(', ')}). Update the app; sync stays paused.`,
      'REBUILD_UNSUPPORTED',
    );
  }
  const { ids, stock } = canonicalIds();
  const where = 'accounting book';
  refuseMismatches(await compareWithManifest(manifest, ids, Object.keys(CANONICAL_TABLES), where), where);
  const { products, digest } = manifest.stock;
  if (stock.length !== products || (await idDigest(stock)) !== digest) {
    refuseMismatches([{ where, entity: STOCK_ON_HAND, server: products, device: stock.length }], where);
  }
  return { accounts, manifest };
}

/**
 * Others sell meanwhile. Balances count only when the manifest, read after them, shows that the server stood still since the
 * download; else the rest is downloaded and they are compared again.
 */
async function verifyBalances(attempt: Attempt, epoch: number, downloaded: number) {
  const { uploader, currency, tenantId, verify } = attempt;
  let cursor = downloaded;
  for (let tries = 1; tries <= MANIFEST_TRIES; tries += 1) {
    attempt.say(say('Checking every balance against the server…'));
    const balances = await verifyTrialBalance(uploader, currency).catch(differenceOf);
    verify();
    attempt.say(say('Checking every record and stock level against the server…'));
    const manifest = await fetchManifest(uploader, epoch, cursor);
    verify();
    if (manifest.tenant_id !== tenantId) stop('The server manifest is for another shop', 'REBUILD_FOREIGN_ROWS');
    if (Number(manifest.data_epoch) !== epoch) {
      stop('The server books changed again during the rebuild', 'REBUILD_EPOCH_MOVED');
    }
    if (manifest.head_seq === cursor && manifest.stock) {
      if (balances instanceof RebuildError) throw balances;
      return { accounts: balances, manifest };
    }
    cursor = await pullToHead(uploader, verify);
  }
  return stop(
    'The server books kept changing during the rebuild; try again when the shop is quieter',
    'REBUILD_MOVING',
  );
}

function differenceOf(error: unknown): RebuildError {
  if (error instanceof RebuildError && error.code === 'REBUILD_UNVERIFIED') return error;
  throw error;
}

async function verifyWorkingCopy(
  { uploader, verify }: Attempt,
  epoch: number,
  pinned: SyncManifest,
  staged: StagedBook,
): Promise<void> {
  const manifest = staged.cursor === pinned.upto ? pinned : await fetchManifest(uploader, epoch, staged.cursor);
  verify();
  const download = 'working-copy download';
  if (staged.byType) refuseMismatches(await compareWithManifest(manifest, staged.byType, null, download), download);
  const copy = 'working copy';
  const ids = shellIds(staged.book);
  refuseMismatches(await compareWithManifest(manifest, ids, Object.keys(ids), copy), copy);
  verify();
}

/** Of what had left this device: its documents with their numbers, and new people and goods. Both books have been proven. */
function missingOnServer(
  { shell_book, canonical_outbox, documents = [] }: QuarantineRecord,
  { book }: StagedBook,
): Map<string, string | undefined> {
  const rows: readonly SyncMarks[] = [
    book.customers,
    book.suppliers,
    book.items,
    book.invoices,
    book.bills,
    book.payments,
  ].flat();
  const ids = [...Object.values(canonicalIds().ids).flat(), ...rows.map(({ uid = '' }) => uid)];
  const there = new Set(ids.map((id) => id.toLowerCase()));
  const waiting = new Set(canonical_outbox.map(({ entity_id }) => entity_id));
  const { invoices = [], bills = [], payments = [], customers = [], suppliers = [], items = [] } = shell_book.data;
  const known: (readonly [id: string | undefined, number?: string | undefined])[] = [
    ...[customers, suppliers, items].flat().map(({ uid, sy }) => [sy ? uid : undefined] as const),
    ...documents.map(({ id, number }) => [id, number ?? undefined] as const),
    ...[invoices, bills, payments]
      .flat()
      .map((row) => [row.v6 || row.sy ? row.uid : undefined, ('ref' in row && row.ref) || row.no] as const),
  ];
  return new Map(
    known.flatMap(([id, number]) => (id && !waiting.has(id) && !there.has(id.toLowerCase()) ? [[id, number]] : [])),
  );
}

async function adopt({ shell, vault, verify }: Attempt, { book, cursor }: StagedBook): Promise<void> {
  const customers = book.customers.length;
  if (!(await shell.adoptRebuiltBook(book, cursor))) {
    stop('The rebuilt working copy could not be saved; sync stays paused');
  }
  const saved = await vault.load(shell.storeKey() ?? '');
  const copy = saved.found && (saved.payload as { pull_cursor?: unknown; data?: { customers?: unknown[] } } | null);
  if (!copy || copy.pull_cursor !== cursor || copy.data?.customers?.length !== customers) {
    stop('The saved working copy could not be verified; sync stays paused');
  }
  verify();
}
