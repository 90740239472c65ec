import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { publish } from '../../../shared/publish.ts';
import { onHand } from '../../../shared/pull-book/stock.ts';
import { makerOf } from '../../../shared/put-off.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { PullState, ShellBook, StockItem } from '../../../shared/shell-records.ts';
import { businessKey, businessKeys } from '../../../shared/storage-keys.ts';
import type { Shell } from '../context.ts';
import { pullByItself } from './auto-pull.ts';
import { hideGoodsIncomplete, hideIncomplete, showIncomplete } from './download-note.ts';
import { pullPosition } from './pull-position.ts';

/** Taking in the server's changes. */
export interface PullFunctions {
  /** Gives the number of records that changed; never fails. */
  pullNow(onStatus?: (message: string) => void): Promise<number>;
  /**
   * Takes in what was just saved with the server. Ends when the lists have it; right behind the PIN at once, as the documents of all
   * years are read before a pull.
   */
  takeNews(): Promise<unknown>;
  /** Pulls in the next pause of whoever uses the page: to take in what comes would hold up their taps. */
  pullInPause(): Promise<void>;
  /** The number of the server's change from which the book goes on. */
  pullCursor(): number;
  setPullCursor(position: number): void;
  /**
   * Call it after an upload of records, with the position from before it. What the server says of them may have come down
   * before its answer was here, and the lists pass over what they are told of an unsent record.
   */
  readAgainFrom(position: number): Promise<void>;
  /** Call it after every sign-in with the server: from then on changes arrive by themselves. */
  startAutoPull(): void;
  openSyncStream(): void;
  closeSyncStream(): void;
  /**
   * Call it when the server is asked, and then what it gives: true as long as the same question would bring the same answer. That
   * is for a minute at most, and only while changes are heard of and there are none, here or elsewhere.
   */
  untilNews(): () => boolean;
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

/** A first download that takes longer is told of. */
const SILENT_MS = 3_000;

/** How many changes are read again after an upload: the server told of a record once more when it took that. */
const MOST_READ_AGAIN = 500;

export function installPull(shell: Shell, Line = globalThis.EventSource): PullFunctions {
  const { D, PULL_STATE, COUNTER_STOCK_STATE, platform, callIfThere } = shell;
  const { timers } = platform;
  const pullOnce = shellForwarder(() => globalThis.DodevaVhellPullOnce, shell, {
    // As long as the counter isn't built, there is no bill whose items must be kept.
    keepBillItems: <Result>(change: () => Result): Result =>
      shell.offers('keepBillItems') ? shell.keepBillItems(change) : change(),
  });
  let task: Task | null = null;

  const { pullCursor, setPullCursor } = pullPosition(shell);

  async function goRound(own: Task, onStatus?: (message: string) => void): Promise<number> {
    let total = 0;
    // After the PIN the documents of all years are read little by little. To take news into them would read them at once.
    if (makerOf(D, 'invoices')) await shell.documentsRead();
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

  const byItself = pullByItself(shell, pullNow, Line);
  publish('__zarlenDeviceHoldsBook', () => {
    try {
      return holdsBook(shell);
    } catch {
      return true;
    }
  });

  return {
    pullNow,
    async takeNews() {
      const pulled = pullNow();
      if (!makerOf(D, 'invoices')) return pulled;
      // The device book needs none of them, and the lists have its news of goods, people and accounts before.
      const synced = globalThis.ZarlenDB?.sync?.triggerManualSync({ byItself: true });
      synced?.then(() => callIfThere('refreshOfflineSalesBook')).catch(() => {});
    },
    pullInPause: byItself.pullInPause,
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
    startAutoPull: byItself.start,
    openSyncStream: byItself.openLine,
    closeSyncStream: byItself.closeLine,
    untilNews: byItself.untilNews,
    firstGoodsCame() {
      if (task) task.hasGoods = true;
      hideGoodsIncomplete(shell);
      if (shell.bookSessionOnly()) return shell.bookChanged();
      // After a reload on a cut line the device book would fill the lists with the prices and the stock of long ago.
      shell.persist(D.items);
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
