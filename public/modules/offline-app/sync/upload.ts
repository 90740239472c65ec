import type { UploadLine } from '../../../services/sync/shell-build-ops.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { QueueFacts, ReadyEntry, SyncBuckets, UploadRunResult } from '../../../shared/shell-queue.ts';
import type { BookDocument, DispatchNote, DocumentLine, ReadCache, SyncMarks } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { mayUpload, uploadByItself } from './auto-upload.ts';
import { tellUploads } from './upload-notices.ts';

/** What waits to be sent, and sending it. */
export interface UploadFunctions {
  syncBuckets(): SyncBuckets;
  queueSnapshot(): QueueFacts;
  /** Null when the queue can't be read. */
  pendingCount(): number | null;
  /** Joins a run that is under way for the same business. */
  uploadNow(onStatus?: (message: string) => void): Promise<UploadRunResult>;
  autoUpload(): void;
  /** The person has been told of everything that was sent until now. */
  noteCounted(): void;
  /** Sends what waits while the server and the device book don't know these records, which a document is about to name. Never fails. */
  sendFirst(...records: SyncMarks[]): Promise<void>;
  /**
   * Sends what waits until the server has this document, which somebody is about to take back, whole or in part. False when it
   * doesn't get there now. Never fails.
   */
  sendDocument(document: BookDocument): Promise<boolean>;
  /** Sends all that waits, for whoever is about to leave the business. False when something doesn't get there now. Never fails. */
  sendAll(): Promise<boolean>;
  /** The device book knows this customer, supplier or item. A page without such a book asks the server's marks alone. */
  isInBooks(record: SyncMarks): boolean;
  /** The device book doesn't know the record yet, and `sendFirst` can bring it there. */
  isOnItsWay(record: SyncMarks): boolean;
  /**
   * Sends new customers, suppliers, goods and accounts that still wait: somebody is about to choose among those that the server
   * knows. Never fails.
   */
  sendNewRecords(): Promise<void>;
  /** Call it after every change of the book: the change is shown, saved (unless it `isSaved`) and soon sent. */
  queue(isSaved?: boolean): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends UploadFunctions {}
}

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

/** How long a person waits for new records before their document is saved. */
const PATIENCE_MS = 10_000;
/** How long a person waits for a form that could go without new records. */
const FORM_PATIENCE_MS = 4_000;

const UNKNOWN: QueueFacts = { pending: null, held: null, retrying: null, byType: null };

export function installUpload(shell: Shell): UploadFunctions {
  const { D, platform, callIfThere } = shell;
  let running: { owner: OwnerSnapshot; result: Promise<UploadRunResult> } | null = null;
  /** New records for which a form has waited. What the server refuses, or a long import, must not hold up every other one. */
  const awaited = new WeakSet<SyncMarks>();

  const lineQuantity = ({ q, qText }: Pick<DispatchNote, 'q' | 'qText'>) => documentMoney.positiveQuantity(qText ?? q);
  const sortBook = shellForwarder(() => globalThis.DodevaVhellSyncBuckets, shell);
  /** Several parts of a page say what waits. To find that out takes a look at the whole queue, and at the records of the book. */
  function once<Found>(look: () => Found): () => Found {
    const known = new WeakMap<ReadCache, { readonly found: Found }>();
    return () => {
      const drawing = shell.readCache();
      const { found } = (drawing && known.get(drawing)) ?? { found: look() };
      if (drawing) known.set(drawing, { found });
      return found;
    };
  }
  const syncBuckets = once<SyncBuckets>(sortBook);
  const buildOps = shellForwarder(() => globalThis.DodevaVhellBuildOps, shell, {
    OP_ORDER,
    lineQuantity,
    lineOps: ({ ln = [] }: { ln?: DocumentLine[] }, priceKey: 'unit_price_minor' | 'unit_cost_minor') =>
      ln.map((line): UploadLine => {
        const item = shell.item(line.c);
        const product_id = item ? shell.ensureUid(item) : null;
        const price = { [priceKey]: shell.toMinor(line.r) };
        return { id: shell.newUid(), product_id, qty: lineQuantity(line), ...price };
      }),
    rateFor: (item: object) => callIfThere('rateFor', item),
  });
  const uploadRun = shellForwarder(() => globalThis.DodevaVhellUploadRun, shell, { buildOps });

  const notices = tellUploads(shell);
  const byItself = uploadByItself(shell, {
    isRunning: () => running?.owner.holds() === true,
    tellUploaded: notices.tellUploaded,
  });

  const isOnItsWay = (record: SyncMarks) => !isInBooks(record) && mayUpload(shell) && platform.network.online();

  const queueSnapshot = once((): QueueFacts => {
    if (callIfThere('areDocumentsComing')) return UNKNOWN;
    const {
      DodevaVyncPresentation: presentation,
      __ZARLEN_V6_LOCAL__: book,
      ZarlenTenantSession: session,
    } = globalThis;
    return presentation?.snapshot(syncBuckets, book, session?.context()) ?? UNKNOWN;
  });

  async function startRun(onStatus?: (message: string) => void): Promise<UploadRunResult> {
    // A save waits for a book that is still being opened. Before that, its records aren't there to be sent.
    if (!shell.bookIsOpen()) await shell.persistNow();
    if (callIfThere('areDocumentsComing')) await shell.documentsRead(true);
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

  /** The first run may have begun before the records were there, and each takes only a part of a long queue. */
  async function sendUntil(areThere: () => boolean): Promise<void> {
    for (let run = 0, sent = 0; !areThere() && (run < 2 || sent > 0); run += 1) sent = (await uploadNow()).applied;
  }

  async function patiently(send: () => Promise<void>, ms: number): Promise<void> {
    // What waits is known once the documents of all years are read, right behind the PIN. That is no fault of the line.
    if (callIfThere('areDocumentsComing') && !(await shell.documentsForTap())) return;
    const done = send().catch((error) => console.warn('[upload] stopped:', reasonOf(error, String(error))));
    await Promise.race([done, platform.timers.wait(ms)]);
  }

  async function getsThere(areThere: () => boolean): Promise<boolean> {
    if (!areThere()) await patiently(() => sendUntil(areThere), PATIENCE_MS);
    return areThere();
  }

  return {
    syncBuckets,
    queueSnapshot,
    pendingCount: () => queueSnapshot().pending,
    uploadNow,
    autoUpload: byItself.sendSoon,
    noteCounted: notices.noteCounted,
    isInBooks,
    isOnItsWay,

    async sendFirst(...records) {
      if (!records.some(isOnItsWay)) return;
      async function send(): Promise<void> {
        await sendUntil(() => records.every(isOnServer));
        for (let run = 0; run < 2 && !records.every(isInBooks); run += 1) {
          // Right after the PIN the book is open, and its download follows the audit.
          if (!globalThis.ZarlenDB?.pull) await globalThis.__zarlenBootCanonicalDatabase?.();
          await globalThis.ZarlenDB?.pull?.startPull();
        }
      }
      await patiently(send, PATIENCE_MS);
    },

    sendDocument: (document) => getsThere(() => isTaken(document)),
    sendAll: () => getsThere(() => queueSnapshot().pending === 0),

    async sendNewRecords() {
      // Mostly nothing waits. What was refused earlier is no longer expected.
      if ((!byItself.isPlanned() && !running) || !mayUpload(shell) || !platform.network.online()) return;
      const lists: SyncMarks[][] = [D.customers, D.suppliers, D.items, D.accounts];
      const fresh = lists.flatMap((list) => list.filter((record) => !isOnServer(record) && !awaited.has(record)));
      if (fresh.length === 0) return;
      await patiently(() => sendUntil(() => fresh.every(isOnServer)), FORM_PATIENCE_MS);
      for (const record of fresh) awaited.add(record);
    },

    queue(isSaved) {
      shell.persist(isSaved ? [] : undefined);
      void callIfThere('keepUnsent');
      if (mayUpload(shell)) byItself.sendSoon();
    },
  };
}

/** Documents are posted into the device book, which has new parties and goods from the server. */
function isInBooks(record: SyncMarks): boolean {
  const db = globalThis.ZarlenDB?.db;
  const sql = 'SELECT 1 FROM parties WHERE id = ?1 UNION ALL SELECT 1 FROM products WHERE id = ?1';
  return isOnServer(record) && (!db || db.get(sql, [record.uid ?? null]) !== undefined);
}

/**
 * Whether the server has the document. Its copy, which marks the one here as sent, comes only with the next download. Until then
 * the queue tells: what the server has taken is in it no more.
 */
function isTaken(document: BookDocument): boolean {
  if (!document.v6 || isOnServer(document)) return isOnServer(document);
  const { uid = '' } = document;
  const queue = globalThis.__ZARLEN_V6_LOCAL__?.syncStatus();
  return queue !== undefined && !Object.hasOwn(queue.waiting, uid) && !Object.hasOwn(queue.refused, uid);
}
