/*
 * Offers the shell to scripts outside it under two published names: a function that lists the
 * pages to download for offline use, and an object of functions on the book, the routes and the
 * uploads. Most entries are the shell's own functions, taken over when this is installed; a few
 * are wrapped so that they look up the shell or its state only when called.
 */
import { MODULE_PAGES } from '../../shared/pages.ts';
import { publish } from '../../shared/publish.ts';
import type { ShellBook } from '../../shared/shell-records.ts';
import { freshChart } from './book/chart.ts';
import { emptyLists } from './book/snapshot.ts';
import type { Shell, ShellFunctions } from './context.ts';

/** What scripts outside may call besides, by the shell's own names. */
const PASSED_ON = [
  'refreshFromLedger',
  'showSource',
  'renderDashboard',
  'renderTxn',
  'reverseDocument',
  'invByNo',
  'openEditor',
  'openForm',
  'openEntry',
  'acctBalance',
  'uniqueAccounts',
  'isDebitNatured',
  'installModulePages',
  'modulePage',
  'mountModule',
  'setOnline',
  'refreshCounterStock',
  'refreshServerStockValuation',
  'importCSV',
  'parseCSV',
  'clearedDeliberately',
  'bookIsEmpty',
  'bookRead',
  'bookListed',
  'keepUnsent',
  'saveFailed',
  'pendingCount',
  'autoUpload',
  'uploadNow',
  'sendNewRecords',
  'untilNews',
  'chooseTheme',
] as const satisfies readonly (keyof ShellFunctions)[];

/** Publishes what the shell offers the scripts outside it. */
export function installFacade(shell: Shell) {
  const { $, D, S, STORE_STATE } = shell;

  function blankBook(): ShellBook {
    // Only the top level is copied, so until they are replaced the lists in `book` are the very
    // ones of the live book.
    const book = { ...D };
    emptyLists(book);
    return { ...book, accounts: freshChart() };
  }

  // An entry counts as absent when it is hidden by an inline style or by the attribute; a style
  // sheet that hides it isn't noticed.
  const isInMenu = (id: string): boolean => {
    const entry = $(`#side [data-go="${id}"]`);
    return entry !== null && entry.style.display !== 'none' && !entry.hidden;
  };

  publish('ZarlenOfflineDownloadPages', () =>
    MODULE_PAGES.filter(
      ({ id, offlineCopy, hidden, module }) => offlineCopy && !hidden && shell.moduleIsEnabled(module) && isInMenu(id),
    ).map(({ id, path, label, grp, params = '' }) => ({ id, path, label, grp, params })),
  );

  // The names are read from the shell once, here, so their functions must be installed before this
  // runs. A function replaced later would not be seen outside.
  publish('ZarlenOpeningBooks', {
    ...Object.fromEntries(PASSED_ON.map((name) => [name, shell[name]])),
    persistNow: () => shell.persistNow(),
    // A function, not a value: the session can change after publishing.
    isOfflineSession: () => S.offlineSession,
    isOnline: () => S.online,
    go: shell.go,
    navigationRevision: shell.routeRevision,
    reconnect: shell.askReconnect,
    snapshot: shell.snapshot,
    blankBook,
    adoptRebuiltBook: shell.adoptRebuiltBook,
    storeKey: () => STORE_STATE.STORE_KEY ?? null,
    accountInUse: shell.headHasActivity,
    // Hands out the live book, not a copy, so changes made outside are changes to the shell's own
    // data.
    book: () => ({ D }),
    syncBuckets: shell.syncBuckets,
    queueSnapshot: shell.queueSnapshot,
    pullNow: () => shell.pullNow(),
    asksForTax: () => shell.asksForTax(),
  });
  return {};
}
