/*
 * Keeps the server's answers to chosen reads on this device and gives them back when a screen is
 * opened without a connection. Each answer is stored under its owner and path, so people who share
 * a device don't see each other's copies. A download names its page first through
 * `downloadingFor`; answers remembered from then on count for that page, and the count can be read
 * afterwards. Failures of the storage stay in here: a screen that has its answer never notices
 * them.
 */
import { answerOf } from '../platform/indexed-store.ts';
import type { Platform } from '../platform/platform.ts';
import { ApiError } from '../shared/api-error.ts';
import { send } from '../shared/events.ts';
import type { OfflineCopies } from '../shared/offline-copies.ts';
import { MODULE_PAGES } from '../shared/pages.ts';
import { publish } from '../shared/publish.ts';
import { installCopyLabel } from './offline/offline-copies-label.ts';
import { createOfflineRecords, keeping, recordsOwner } from './offline/offline-records.ts';

/** The pages of the shell that open from copies. */
export const OFFLINE_COPY_PAGES: ReadonlySet<string> = new Set(
  MODULE_PAGES.filter(({ offlineCopy }) => offlineCopy).map(({ id }) => id),
);

/** The reads that are kept, each with everything below it. */
const ROOTS = `auth/me roles settings fiscal-periods accounts products warehouses payment-sources tables menu orders
  kitchen pharmacy batches expiry expense-schedules fixed-assets manufacturing boms production-orders work-centers
  ledger reports receivables/allowance invoices customer-pos recurring-invoices returns credit-notes
  correction-approvals purchases purchase-orders delivery-notes bills audit-logs journal expenses payroll employees attendance leave
  consolidation categories reorder suppliers stock-adjustments locations stock stock-transfers bank-accounts services
  jobs sync/conflicts sync/conflict-stats db/info backup/history compliance tax recurring customers rentals contracts job-cards
  vehicles staff projects appointments calendar budget-plans budgets parties`.split(/\s+/);

/**
 * The end of the pattern keeps a root from matching longer names: `/orders/7` and `/orders?open=1`
 * match `orders`, `/ordersheet` doesn't. `/receivables` alone doesn't match either, because only
 * `receivables/allowance` is listed.
 */
export const OFFLINE_COPY_PATH = new RegExp(`^/(?:${ROOTS.join('|')})(?:[/?]|$)`);

/** The longest JSON text of one copy. */
const MAX_CHARACTERS = 2_000_000;
/**
 * Counted over the whole store, whoever the copies belong to.
 */
const MAX_COPIES = 400;

export function createOfflineCopies(platform: Platform): OfflineCopies {
  const { clock, page } = platform;
  const copies = createOfflineRecords<unknown, { saved_at: string }>(platform, {
    database: 'zarlen-offline-copies',
    store: 'copies',
    seal: 'offline-copy',
  });
  let downloaded: string | null = null;
  const kept = new Map<string, number>();

  const copyPage = () => shownCopyPage()?.id.slice('p-'.length) ?? null;
  const isKept = (path: string) => OFFLINE_COPY_PATH.test(path);

  // An answer that is too long is passed over, and an older copy under the same key stays.
  // `forPage` comes in as an argument because the download may have moved on to its next page by
  // the time the writing ends. Only a copy that was really written is counted.
  async function keep(key: string, answer: unknown, forPage: string | null): Promise<void> {
    if ((JSON.stringify(answer) ?? '').length > MAX_CHARACTERS) return;
    await copies.put(key, answer, { saved_at: clock.iso() });
    if (forPage) kept.set(forPage, (kept.get(forPage) ?? 0) + 1);
    // Runs after the new copy is in, so the store may hold more than the limit for a moment.
    // Copies held in memory are not thinned out.
    if (keeping() !== 'memory') await copies.transact(deleteOldest);
  }

  installCopyLabel(page, shownCopyPage);

  return {
    copyPage,
    copyable: (path) => isKept(path) && copyPage() !== null,
    keepable: (path) => isKept(path) && (downloaded !== null || copyPage() !== null),
    canKeepCopies: () => keeping() !== 'none',
    // The event goes out even where nothing is kept. The path isn't tested here: `copyable` and
    // `keepable` answer that.
    async rememberCopy(path, answer) {
      send(page, 'zarlen:server-answer');
      if (keeping() === 'none' || answer === undefined || answer === null) return;
      // The screen has its answer; a device that can't keep it has no copy later.
      await keep(`${recordsOwner()}|${path}`, answer, downloaded).catch(() => {});
    },
    // A failed reading counts as no copy, so the caller has one case to handle.
    async recallCopy(path) {
      const copy = await copies.get(`${recordsOwner()}|${path}`).catch(() => undefined);
      return copy ? { data: copy.payload, saved_at: copy.saved_at } : null;
    },
    forgetCopies: () => copies.clear().catch(() => {}),
    missingCopy: () =>
      new ApiError('Open this page once while you are connected: from then on you can read it offline, too.', {
        status: 0,
        code: 'OFFLINE_COPY_MISSING',
      }),
    downloadingFor(next) {
      // A page that leaves no copies counts like null and ends the download. The count starts at 0
      // with every new page but outlives the end, so `keptForDownload` can still be asked then.
      downloaded = next !== null && OFFLINE_COPY_PAGES.has(next) ? next : null;
      if (downloaded) kept.set(downloaded, 0);
    },
    downloading: () => downloaded !== null,
    keptForDownload: (of) => kept.get(of) ?? 0,
  };
}

export const installOfflineCopies = (platform: Platform) =>
  publish('ZarlenOfflineCopies', createOfflineCopies(platform));

function shownCopyPage(): HTMLElement | null {
  const shown = document.querySelector<HTMLElement>('#zarlenRoot .page.on');
  return shown && OFFLINE_COPY_PAGES.has(shown.id.replace(/^p-/, '')) ? shown : null;
}

/**
 * With 403 copies the surplus is 3, and the three oldest go. Await nothing but requests of this
 * store in here: IndexedDB ends a transaction that has no request pending, and the deletions would
 * fail.
 */
async function deleteOldest(copies: IDBObjectStore): Promise<void> {
  const surplus = (await answerOf(copies.count())) - MAX_COPIES;
  if (surplus <= 0) return;
  // One at a time: together they may be larger than the memory of a phone.
  const ages: { key: IDBValidKey; savedAt: string }[] = [];
  const search = copies.openCursor();
  // `continue()` makes the same request succeed again, which is why `search` is awaited anew for
  // each record.
  for (let cursor = await answerOf(search); cursor; cursor = await answerOf(search)) {
    ages.push({ key: cursor.primaryKey, savedAt: cursor.value.saved_at ?? '' });
    cursor.continue();
  }
  // The times are compared as text. A copy without one has '' and goes first.
  ages.sort((a, b) => (a.savedAt < b.savedAt ? -1 : a.savedAt > b.savedAt ? 1 : 0));
  for (const { key } of ages.slice(0, surplus)) copies.delete(key);
}
