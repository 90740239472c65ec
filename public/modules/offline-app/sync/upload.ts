import { divRound } from '../../../../packages/shared/decimal.ts';
import { say } from '../../../core/phrases.ts';
import { whenIdle } from '../../../platform/when-idle.ts';
import type { UploadLine } from '../../../services/sync/shell-build-ops.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { gotNoAnswer } from '../../../shared/api-error.ts';
import { listen } from '../../../shared/events.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { QueueFacts, ReadyEntry, SyncBuckets, UploadRunResult } from '../../../shared/shell-queue.ts';
import type {
  BookPayment,
  DispatchNote,
  DocumentLine,
  Party,
  ReadCache,
  SyncMarks,
} from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { tellLostRole } from './write-through.ts';

/** What waits to be sent, and sending it. */
export interface UploadFunctions {
  syncBuckets(): SyncBuckets;
  partyByCode(list: readonly Party[], code: string | undefined, name?: string): Party | null;
  partyForPayment(payment: BookPayment): Party | null;
  queueSnapshot(): QueueFacts;
  /** Null when the queue can't be read. */
  pendingCount(): number | null;
  ensureUid(record: SyncMarks): string;
  stableOpId(record: SyncMarks): string;
  /**
   * Changes a party, item or account head. What is new in it is sent again, as a new operation, and only that: another device
   * may have changed the rest. False when nothing is new.
   */
  editRecord<Edited extends SyncMarks>(record: Edited, edit: Partial<Edited>): boolean;
  /** Parts per million of a percentage; null when it can't be read, never 0 then. */
  ratePpm(percent: unknown): number | null;
  wireMethod(mode: string | undefined): PaymentMethod;
  /** Minor units as plain decimal text of the business's currency. */
  importMoneyText(minor: bigint | number): string;
  /** A quantity (times 10,000) at a unit price, rounded half away from zero. */
  extendMinor(scaled: bigint, unitMinor: bigint): bigint;
  /** Joins a run that is under way for the same business. */
  uploadNow(onStatus?: (message: string) => void): Promise<UploadRunResult>;
  autoUpload(): void;
  /** The person has been told of everything that was sent until now. */
  noteCounted(): void;
  /** Sends what waits while the server and the device book don't know these records, which a document is about to name. Never fails. */
  sendFirst(...records: SyncMarks[]): Promise<void>;
  /** The device book knows this customer, supplier or item. A page without such a book asks the server's marks alone. */
  isInBooks(record: SyncMarks): boolean;
  /** It doesn't yet, and `sendFirst` can bring the record there. */
  isOnItsWay(record: SyncMarks): boolean;
  /**
   * Sends new customers, suppliers, goods and accounts that still wait: somebody is about to choose among those that the server
   * knows. Never fails.
   */
  sendNewRecords(): Promise<void>;
  /** Belongs after every change of the book: shows it, saves it, unless it is saved, and sends it soon. */
  queue(isSaved?: boolean): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends UploadFunctions {}
}

type PaymentMethod = 'cash' | 'bank' | 'cheque' | 'card' | 'mobile' | 'other';

/** Each record reaches the server after those that it names. Accounts go last, when nothing is made under them any more. */
const OP_ORDER: Readonly<Record<ReadyEntry['kind'] | 'journal', number>> = {
  account: 0,
  party: 1,
  product: 2,
  opening: 3,
  purchase: 4,
  sale: 5,
  return: 6,
  challan: 7,
  payment: 8,
  journal: 9,
  asset: 10,
  employee: 11,
  acctdel: 12,
};

/** How the forms call a way of paying, and how the server does. */
const PAY_METHOD: ReadonlyMap<string, PaymentMethod> = new Map([
  ['cash', 'cash'],
  ['bank transfer', 'bank'],
  ['bank', 'bank'],
  ['cheque', 'cheque'],
  ['cheq', 'cheque'],
  ['card', 'card'],
  ['online', 'mobile'],
  ['mobile', 'mobile'],
]);

const PERCENT = /^(-?)(\d+)(?:\.(\d+))?$/;
const ONE_THING = 10_000n;
const UPLOAD_AFTER_MS = 1_500;
/** While somebody sells on, sales go up together, but after such a time without waiting for a pause. */
const TOGETHER_MS = 8_000;
/** A server that was away for a moment is asked again after such a time, and after each silence that much later. */
const AFTER_SILENCE_MS = 30_000;
/** So long a person waits before the document that was to be saved. */
const PATIENCE_MS = 10_000;

/** And so long before a form that could go without them. */
const FORM_PATIENCE_MS = 4_000;

const UNKNOWN: QueueFacts = { pending: null, held: null, retrying: null, byType: null };

export function installUpload(shell: Shell): UploadFunctions {
  const { D, S, platform, callIfThere } = shell;
  let running: { owner: OwnerSnapshot; result: Promise<UploadRunResult> } | null = null;
  /** New records for which a form has waited. What the server refuses, or a long import, must not hold up every other one. */
  const awaited = new WeakSet<SyncMarks>();
  let stopTimer = () => {};
  /** When the first of what waits now was written. */
  let waitingSince: number | null = null;
  /** What waits was written at the till. */
  let isFromTill = false;
  /** Runs in a row that got no answer. */
  let silences = 0;

  const lineQuantity = ({ q, qText }: Pick<DispatchNote, 'q' | 'qText'>) => documentMoney.positiveQuantity(qText ?? q);
  const sortBook = shellForwarder(() => globalThis.DodevaVhellSyncBuckets, shell);
  /** Several parts of a page say what waits. To find that out takes a look at each record of the book. */
  const sorted = new WeakMap<ReadCache, SyncBuckets>();
  function syncBuckets(): SyncBuckets {
    const drawing = shell.readCache();
    const found = (drawing && sorted.get(drawing)) ?? sortBook();
    if (drawing) sorted.set(drawing, found);
    return found;
  }
  const buildOps = shellForwarder(() => globalThis.DodevaVhellBuildOps, shell, {
    OP_ORDER,
    lineQuantity,
    lineOps: ({ ln = [] }: { ln?: DocumentLine[] }, priceKey: 'unit_price_minor' | 'unit_cost_minor') =>
      ln.map((line): UploadLine => {
        const item = shell.item(line.c);
        const product_id = item ? ensureUid(item) : null;
        const price = { [priceKey]: shell.toMinor(line.r) };
        return { id: shell.newUid(), product_id, qty: lineQuantity(line), ...price };
      }),
    rateFor: (item: object) => callIfThere('rateFor', item),
  });
  const uploadRun = shellForwarder(() => globalThis.DodevaVhellUploadRun, shell, { buildOps });

  listen(platform.page, 'zarlen:tenant-reset', () => stopTimer());
  // The device book's own sync is often the first to send. Whoever uploads by hand hears one count of all.
  let syncBegan = 0;
  let countedAt = -1;
  listen(platform.page, 'zarlen:sync:started', () => {
    syncBegan = platform.clock.elapsed();
  });
  listen(platform.page, 'zarlen:sync:complete', ({ operationsPushed }) => {
    if (syncBegan > countedAt && !shell.$('#reconnectSheet.on')) tellUploaded(operationsPushed);
  });
  listen(platform.page, 'zarlen:sync-presented', ({ pending }) => {
    if (pending === 0) withdrawWaiting();
  });

  /** No notice says that something waits once it has gone up. */
  function withdrawWaiting(): void {
    for (const kept of [undefined, 'pending sync']) {
      const waits = callIfThere('savedHere', kept);
      if (waits) shell.withdraw(waits);
    }
  }

  function tellUploaded(count: number): void {
    if (count === 0) return;
    if (shell.pendingCount() === 0) withdrawWaiting();
    shell.toast(count === 1 ? say('1 record uploaded') : say(['{count} records uploaded', { count }]));
  }

  function partyByCode(list: readonly Party[], code: string | undefined, name?: string): Party | null {
    const known = code ? list.find(({ c, uid }) => c === code || uid === code) : undefined;
    if (known || !name) return known ?? null;
    // Two parties with one name are two parties.
    const [only = null, another] = list.filter(({ n }) => n === name);
    return another ? null : only;
  }

  function ensureUid(record: SyncMarks): string {
    record.uid ||= shell.newUid();
    return record.uid;
  }

  function queueSnapshot(): QueueFacts {
    if (callIfThere('areDocumentsComing')) return UNKNOWN;
    const {
      DodevaVyncPresentation: presentation,
      __ZARLEN_V6_LOCAL__: book,
      ZarlenTenantSession: session,
    } = globalThis;
    return presentation?.snapshot(syncBuckets, book, session?.context()) ?? UNKNOWN;
  }

  async function startRun(onStatus?: (message: string) => void): Promise<UploadRunResult> {
    // A save waits for a book that is still being opened. Before that, its records aren't there to be sent.
    if (!shell.bookIsOpen()) await shell.persistNow();
    const from = callIfThere('pullCursor');
    const result = await uploadRun(onStatus);
    if (result.hasRecords && from) callIfThere('readAgainFrom', from);
    // Stock that was taken back had been counted here. The server knows how much is there.
    if (result.rejected > 0) void callIfThere('refreshCounterStock');
    return result;
  }

  function uploadNow(onStatus?: (message: string) => void): Promise<UploadRunResult> {
    if (running?.owner.holds()) return running.result;
    const run = {
      owner: businessOwner(),
      result: startRun(onStatus).finally(() => {
        if (running === run) running = null;
      }),
    };
    running = run;
    return run.result;
  }

  const mayUpload = () => S.online && S.autoUp && globalThis.ZarlenUploader?.isAuthenticated() === true;
  const isOnItsWay = (record: SyncMarks) => !isInBooks(record) && mayUpload() && platform.network.online();

  /** A till may sell on without any pause. */
  const latest = () => (waitingSince ?? 0) + TOGETHER_MS;

  function autoUpload(): void {
    stopTimer();
    const { clock, timers } = platform;
    waitingSince ??= clock.elapsed();
    isFromTill = callIfThere('shownPage') === 'pos';
    // Where the browser keeps no book, nobody else has it until it is sent.
    if (callIfThere('bookSessionOnly')) stopTimer = timers.after(0, uploadWaiting);
    else stopTimer = timers.after(Math.min(UPLOAD_AFTER_MS, Math.max(0, latest() - clock.elapsed())), uploadInPause);
  }

  /** What follows an upload would hold up whoever is filling the next bill, or opens a page after the last one. */
  function uploadInPause(): void {
    const { clock, timers } = platform;
    const isSelling = isFromTill && callIfThere('isAtWork');
    if (isSelling && clock.elapsed() < latest()) stopTimer = timers.after(UPLOAD_AFTER_MS, uploadInPause);
    // The page that a tap has just opened comes first.
    else whenIdle(timers, uploadWaiting, { withinMs: 1_000, otherwiseMs: 0 });
  }

  async function uploadWaiting(): Promise<void> {
    const owner = businessOwner();
    if (callIfThere('areDocumentsComing')) await shell.bookRead();
    if (!owner.holds()) return;
    waitingSince = null;
    if (!mayUpload() || !platform.network.online() || !queueSnapshot().pending) return;
    // A run that is under way began before this was written, and perhaps without a connection: another one follows it.
    const isJoining = running?.owner.holds() === true;
    try {
      const { applied: count, unanswered } = await uploadNow();
      if (!owner.holds()) return;
      void callIfThere('pullInPause');
      if (unanswered) uploadAfterSilence();
      else silences = 0;
      if (count === 0 && !isJoining) return;
      tellUploaded(count);
      // Written while the others went up. A run that sent nothing isn't repeated: it would be refused for ever.
      if (mayUpload() && queueSnapshot().pending) autoUpload();
    } catch (error) {
      console.warn('[upload] automatic upload stopped:', reasonOf(error, String(error)));
      if (!owner.holds()) return;
      tellLostRole(shell, error);
      if (isJoining) autoUpload();
      else if (gotNoAnswer(error)) uploadAfterSilence();
    }
  }

  /** The browser never lost its network, so nothing says when the server is back. */
  function uploadAfterSilence(): void {
    silences += 1;
    // What was written meanwhile goes sooner, and takes the rest along.
    if (waitingSince !== null) return;
    stopTimer();
    stopTimer = platform.timers.after(silences * AFTER_SILENCE_MS, uploadWaiting);
  }

  /** The first run may have begun before the records were there. */
  async function sendUntil(areThere: () => boolean): Promise<void> {
    for (let run = 0; run < 2 && !areThere(); run += 1) await uploadNow();
  }

  async function patiently(sending: Promise<void>, ms: number): Promise<void> {
    const done = sending.catch((error) => console.warn('[upload] stopped:', reasonOf(error, String(error))));
    await Promise.race([done, platform.timers.wait(ms)]);
  }

  return {
    syncBuckets,
    partyByCode,
    partyForPayment: ({ dir, cust, sup, party }) =>
      dir >= 0 ? partyByCode(D.customers, cust, party) : partyByCode(D.suppliers, sup, party),
    queueSnapshot,
    pendingCount: () => queueSnapshot().pending,
    ensureUid,

    stableOpId(record) {
      record.oid ||= globalThis.ZarlenUploader?.newOpId() ?? shell.newUid();
      return record.oid;
    },

    editRecord(record, edit) {
      const changed = Object.entries(edit).filter(([field, value]) => !isSameValue(Reflect.get(record, field), value));
      if (changed.length === 0) return false;
      // An edit that waits from an earlier release doesn't say what it changed: all of the record goes with it.
      const isUntold = !record.sy && record.srv && !record.ed;
      Object.assign(record, Object.fromEntries(changed), { fresh: true });
      if (record.sy) record.srv = record.sy;
      delete record.sy;
      delete record.oid;
      const at = globalThis.ZarlenUploader?.nextHlc();
      if (at && !isUntold) record.ed = { ...record.ed, ...Object.fromEntries(changed.map(([field]) => [field, at])) };
      return true;
    },

    ratePpm(percent) {
      const [, sign = '', whole, decimals = ''] = PERCENT.exec(String(percent ?? '').trim()) ?? [];
      return whole === undefined ? null : Number(sign + whole + decimals.slice(0, 4).padEnd(4, '0'));
    },

    wireMethod: (mode) => PAY_METHOD.get((mode || 'cash').trim().toLowerCase()) ?? 'other',
    importMoneyText: (minor) => shell.majorOf(minor),
    extendMinor: (scaled, unitMinor) => divRound(scaled * unitMinor, ONE_THING),
    uploadNow,
    autoUpload,
    noteCounted() {
      countedAt = platform.clock.elapsed();
    },

    isInBooks,
    isOnItsWay,

    async sendFirst(...records) {
      if (!records.some(isOnItsWay)) return;
      async function send(): Promise<void> {
        await sendUntil(() => records.every(isOnServer));
        for (let run = 0; run < 2 && !records.every(isInBooks); run += 1) await globalThis.ZarlenDB?.pull?.startPull();
      }
      await patiently(send(), PATIENCE_MS);
    },

    async sendNewRecords() {
      // Mostly nothing waits. What was refused earlier is no longer expected.
      if ((waitingSince === null && !running) || !mayUpload() || !platform.network.online()) return;
      const lists: SyncMarks[][] = [D.customers, D.suppliers, D.items, D.accounts];
      const fresh = lists.flatMap((list) => list.filter((record) => !isOnServer(record) && !awaited.has(record)));
      if (fresh.length === 0) return;
      await patiently(
        sendUntil(() => fresh.every(isOnServer)),
        FORM_PATIENCE_MS,
      );
      for (const record of fresh) awaited.add(record);
    },

    queue(isSaved) {
      shell.persist(isSaved ? [] : undefined);
      void callIfThere('keepUnsent');
      if (mayUpload()) autoUpload();
    },
  };
}

/** Documents are posted into the device book, which has new parties and goods from the server. */
function isInBooks(record: SyncMarks): boolean {
  const db = globalThis.ZarlenDB?.db;
  const sql = 'SELECT 1 FROM parties WHERE id = ?1 UNION ALL SELECT 1 FROM products WHERE id = ?1';
  return isOnServer(record) && (!db || db.get(sql, [record.uid ?? null]) !== undefined);
}

/** Stored amounts have their last zeros or not. "Cola 1.0" is another name than "Cola 1". */
const isSameValue = (one: unknown, other: unknown) => plain(one) === plain(other);
const plain = (value: unknown) => String(value ?? '').replace(/^(-?\d+)(?:\.0+|(\.\d*[1-9])0+)$/, '$1$2');
