import { listen, send } from '../../../shared/events.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { publish } from '../../../shared/publish.ts';
import { onHand } from '../../../shared/pull-book/stock.ts';
import { makerOf } from '../../../shared/put-off.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { PullState, ShellBook, StockItem } from '../../../shared/shell-records.ts';
import { businessKey, businessKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';
import { createChangeStream } from './change-stream.ts';
import { hideGoodsIncomplete, hideIncomplete, showIncomplete } from './download-note.ts';

/** Taking in the server's changes. */
export interface PullFunctions {
  /** Gives the number of records that changed; never fails. */
  pullNow(onStatus?: (message: string) => void): Promise<number>;
  /** Pulls in the next pause of whoever uses the page: to take in what comes would hold up their taps. */
  pullInPause(): Promise<void>;
  /** The number of the server's change from which the book goes on. */
  pullCursor(): number;
  setPullCursor(position: number): void;
  /**
   * Belongs after an upload of records, with the position from before it. What the server says of them may have come down
   * before its answer was here, and the lists pass over what they are told of an unsent record.
   */
  readAgainFrom(position: number): Promise<void>;
  /** Belongs after every sign-in with the server: from then on changes arrive by themselves. */
  startAutoPull(): void;
  openSyncStream(): void;
  closeSyncStream(): void;
  /** A first download has all goods, and goes on with what happened to them. */
  firstGoodsCame(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends PullFunctions {}
  interface ShellStates {
    readonly PULL_STATE: PullState;
  }
}

/** Pulls of one sign-in. Who asks during one shares it, and it goes round once more. */
interface Task {
  readonly owner: OwnerSnapshot;
  isAskedAgain: boolean;
  hasGoods: boolean;
  total: Promise<number>;
}

/** How often the server is asked when its line can't be held open. */
const EVERY_MS = 15 * 60_000;

/** A first download that takes longer is told of. */
const SILENT_MS = 3_000;

/** How many changes are read again after an upload: the server told of a record once more when it took that. */
const MOST_READ_AGAIN = 500;

export function installPull(shell: Shell, Line = globalThis.EventSource): PullFunctions {
  const { D, S, PULL_STATE, COUNTER_STOCK_STATE, platform, callIfThere } = shell;
  const { page, storage, timers } = platform;
  const pullOnce = shellForwarder(() => globalThis.DodevaVhellPullOnce, shell, {
    // Before the counter is there, nothing lies on it.
    keepBillItems: <Result>(change: () => Result): Result =>
      shell.offers('keepBillItems') ? shell.keepBillItems(change) : change(),
  });
  let task: Task | null = null;
  /** The position where the browser may keep no books: it ends with the sign-in, as they do. */
  let unwritten: { owner: OwnerSnapshot; position: number } | null = null;
  let pullsByItself = false;
  /** Somebody has just signed in: what their first page shows of the server is as new as the line. */
  let isEntering = false;

  // The position

  /** Null when none was written: the PIN that lets the device keep a book came after the pull. A 0 asks for all again. */
  function storedPosition(): number | null {
    const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
    const written = tenantId && storage.local.read(businessKey(businessKeys.pullCursor, tenantId));
    return written === null ? null : Number(written) || 0;
  }

  function pullCursor(): number {
    const position = unwritten?.owner.holds() ? unwritten.position : storedPosition();
    // The book that was loaded may be older than what the device noted.
    return Math.min(position ?? Number.POSITIVE_INFINITY, PULL_STATE.bookCursor ?? position ?? 0);
  }

  function setPullCursor(position: number): void {
    const tenantId = globalThis.ZarlenTenantSession?.context()?.tenantId;
    const mayBeWritten = tenantId && globalThis.ZarlenBookLock?.persistAllowed() !== false;
    unwritten = mayBeWritten ? null : { owner: businessOwner(), position };
    if (mayBeWritten) storage.local.write(businessKey(businessKeys.pullCursor, tenantId), String(position));
  }

  // One pull at a time

  async function goRound(own: Task, onStatus?: (message: string) => void): Promise<number> {
    let total = 0;
    // After the PIN the documents of all years are read little by little. To take news into them would read them at once.
    if (makerOf(D, 'invoices')) await shell.bookRead();
    const stockChanges = countStockChanges(D);
    const differed = D.items.some(differsFromServer);
    do {
      own.isAskedAgain = false;
      // A book that is still being read would replace what arrived. It pulls when it is open.
      if (!own.owner.holds() || !shell.bookIsOpen()) break;
      total += await pullOnce(onStatus);
    } while (own.isAskedAgain);
    // The counter may have read the server's stock in between: nobody can tell then which changes were in it already.
    const isUnsure =
      countStockChanges(D) !== stockChanges || (total > 0 && (differed || D.items.some(differsFromServer)));
    // The stock may be that of another location: the till's was changed without a connection, perhaps on an earlier page.
    const hasMoved = (D.warehouses ?? []).length > 1 && COUNTER_STOCK_STATE.counterStockPlace !== shell.tillLocation();
    if (own.owner.holds() && (isUnsure || hasMoved)) callIfThere('refreshStockAfterPull');
    return total;
  }

  function pullNow(onStatus?: (message: string) => void): Promise<number> {
    if (task?.owner.holds()) {
      task.isAskedAgain = true;
      return task.total;
    }
    // The book in memory has changed hands, and the last pull may still have a page in its own.
    if (task) return task.total.then(() => pullNow(onStatus));
    const own: Task = { owner: businessOwner(), isAskedAgain: false, hasGoods: false, total: Promise.resolve(0) };
    task = own;
    const tellLater = timers.after(SILENT_MS, () => {
      if (own.owner.holds() && pullCursor() === 0 && shell.bookIsOpen()) showIncomplete(shell, own.hasGoods);
    });
    own.total = goRound(own, onStatus).finally(() => {
      task = null;
      tellLater();
      const isIncomplete = own.owner.holds() && pullCursor() === 0 && PULL_STATE.pullError;
      if (isIncomplete) showIncomplete(shell, own.hasGoods, () => void pullNow());
      else hideIncomplete(shell);
    });
    return own.total;
  }

  // By itself

  let pause: Promise<void> | undefined;
  function pullInPause(): Promise<void> {
    pause ??= Promise.resolve(callIfThere('untilPause')).then(() => {
      pause = undefined;
      if (S.online) void pullNow();
    });
    return pause;
  }

  function tellOfChange(): void {
    send(page, 'zarlen:remote-change');
    if (shell.shownPage() === 'dashboard') callIfThere('refreshFromLedger');
  }

  /** A till may stay open all day, and the next sale goes by what was settled elsewhere. */
  function learnTax(): void {
    globalThis.ZarlenUploader?.forgetKeptReads();
    callIfThere('learnServerTaxRate');
  }

  /** This line is the first to know whether the server is there. */
  const checkConnection = () => globalThis.networkManager?.scheduleImmediateCheck();

  const stream = createChangeStream(
    timers,
    {
      opened() {
        if (globalThis.networkManager?.isOnline === false) checkConnection();
        if (!S.online) return;
        const isNew = isEntering && S.autoPull;
        isEntering = false;
        if (!isNew) {
          tellOfChange();
          learnTax();
        }
        if (S.autoPull) void pullNow().then((total) => isNew && total > 0 && tellOfChange());
      },
      changed() {
        if (!S.online) return;
        tellOfChange();
        void pullInPause();
      },
      taxChanged() {
        if (S.online) learnTax();
      },
      lost() {
        isEntering = false;
        checkConnection();
      },
    },
    Line,
  );

  function pullOnOccasion(): void {
    listen(page, 'online', () => {
      if (S.online && S.autoPull) void pullNow();
    });
    listen(page, 'zarlen:sync:complete', () => {
      // The device book got through, so these lists may do so, too.
      if (S.online && PULL_STATE.pullError) void pullNow();
    });
    listen(page, 'visibilitychange', () => {
      if (S.online && page.document.visibilityState === 'visible') void pullNow();
    });
    timers.every(EVERY_MS, () => {
      if (S.online) void pullNow();
    });
  }

  publish('__zarlenDeviceHoldsBook', () => {
    try {
      return holdsBook(shell);
    } catch {
      return true;
    }
  });

  return {
    pullNow,
    pullInPause,
    pullCursor,
    setPullCursor,
    async readAgainFrom(position) {
      const owner = businessOwner();
      while (PULL_STATE.pullInFlight) await PULL_STATE.pullInFlight;
      const reached = pullCursor();
      if (!owner.holds() || reached <= position) return;
      setPullCursor(Math.max(position, reached - MOST_READ_AGAIN));
      void pullNow();
    },
    startAutoPull() {
      if (!pullsByItself) pullOnOccasion();
      pullsByItself = true;
      isEntering = true;
      stream.open();
    },
    openSyncStream: stream.open,
    closeSyncStream: stream.close,
    firstGoodsCame() {
      if (task) task.hasGoods = true;
      hideGoodsIncomplete(shell);
      if (shell.bookSessionOnly()) return shell.bookChanged();
      // After a reload on a cut line the device book would fill the lists with the prices and the stock of long ago.
      shell.persist();
    },
  };
}

const differsFromServer = ({ s, fed }: StockItem) => fed !== undefined && s !== fed && onHand(s) !== onHand(fed);

/** What has left with an order moves nothing in this book until its invoice comes, but the server knows that it is gone. */
const countStockChanges = ({ adjustments, openingStock, stockMoves, gdns }: ShellBook): number =>
  [adjustments, openingStock, stockMoves, gdns].reduce((sum, list) => sum + (list?.length ?? 0), 0);

/** True also when one of the places doesn't answer: books that nobody sees would be mixed with those of the server. */
function holdsBook({ bookIsOpen, bookIsEmpty, platform }: Shell): boolean {
  const { local } = platform.storage;
  const { ZarlenTenantSession: session, ZarlenDB: device, __ZARLEN_V6_LOCAL__: book } = globalThis;
  const tenantId = session?.context()?.tenantId;
  if (!tenantId || !device?.db || !book || !bookIsOpen() || !bookIsEmpty()) return true;
  const position = local.read(businessKey(businessKeys.pullCursor, tenantId));
  if (position === undefined || Number(position) > 0 || device.db.cursor() > 0) return true;
  if (local.read(businessKey(businessKeys.quarantineIndex, tenantId)) !== null) return true;
  return book.raw().get('SELECT COUNT(*) AS n FROM sync_outbox')?.n !== 0;
}
