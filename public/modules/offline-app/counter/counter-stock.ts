import type { CounterStockState } from '../../../services/shell-refresh-counter-stock.ts';
import type { StockValuation, ValuationRead } from '../../../services/shell-stock.ts';
import { attempt } from '../../../services/till/shell-pos/values.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { CounterLine } from '../../../shared/counter-state.ts';
import { listen } from '../../../shared/events.ts';
import { businessOwner, type OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { isEmptyList } from '../../../shared/put-off.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

/** The quantities on hand that the counter sells from. */
export interface CounterStockFunctions {
  /** What there is of the goods on these lines. Taken just before a sale is posted, and applied once that was accepted. */
  counterStockSnapshot(lines: readonly Pick<CounterLine, 'c' | 'q'>[]): StockSnapshotEntry[];
  /** Lowers what was sold, unless something else changed the quantity meanwhile. */
  applyCounterStockSnapshot(entries: readonly StockSnapshotEntry[]): void;
  /** Takes the quantities from the server; gives how many changed. Never fails. */
  refreshCounterStock(): Promise<number>;
  /** Takes the quantities from the server once for all who ask, and not before both books have what it has. */
  refreshStockAfterPull(): void;
  renderStock(): void;
  /** The person, the business and the state of the books for which the server's stock is read. */
  stockOwner(): OwnerSnapshot;
  /** What `stockOwner` gives; null while nobody is signed in. */
  stockReadContext(): OwnerSnapshot | null;
  /** An answer that was asked for under this snapshot may still be used. */
  stockReadIsCurrent(read: OwnerSnapshot): boolean;
}

/** Quantities in ten-thousandths; undefined when they can't be read, and then nothing is lowered. */
export interface StockSnapshotEntry {
  code: string;
  product: StockItem | undefined;
  before: bigint | undefined;
  quantity: bigint | undefined;
}

declare module '../context.ts' {
  interface ShellFunctions extends CounterStockFunctions {}
  interface ShellStates {
    readonly COUNTER_STOCK_STATE: CounterStockState;
    /** What the server said of the stock's value; the Stock page shows it. */
    readonly STOCK_VALUATION_STATE: { valuation?: StockValuation | null; read?: ValuationRead | null };
  }
}

/** After any of these an answer may be older than what it tells. */
export const OUTDATED_BY = [
  'zarlen:server-write',
  'zarlen:remote-change',
  'zarlen:tenant-reset',
  'zarlen:tenant-active',
  'zarlen:session-cleared',
  'offline',
  'online',
] as const;

const LOOK_EVERY_MS = 250;

export function installCounterStock(shell: Shell): CounterStockFunctions {
  const { $, D, S, PULL_STATE, COUNTER_STOCK_STATE, STOCK_VALUATION_STATE, platform } = shell;
  let revision = 0;
  let isWaiting = false;
  for (const event of OUTDATED_BY) {
    listen(platform.page, event, () => {
      revision += 1;
    });
  }

  // Others may have sold while this device couldn't send: its own sale, coming back, is no reason to read the stock again.
  // What was refused may go on waiting: the stock is read once it alone is left.
  let wasOnItsWay = true;
  listen(platform.page, 'zarlen:sync-presented', ({ pending, held }) => {
    const isOnItsWay = pending === null || pending !== held;
    const isDue = pending === 0 || (wasOnItsWay && !isOnItsWay);
    wasOnItsWay = isOnItsWay;
    if (isDue && COUNTER_STOCK_STATE.counterStockOwed) shell.refreshStockAfterPull();
  });

  const stockOwner = () => businessOwner(() => [D, S.cur, S.online, globalThis.ZarlenUploader, revision]);
  const refreshCounterStock = shellForwarder(() => globalThis.DodevaVhellRefreshCounterStock, shell);

  return {
    counterStockSnapshot: (lines) =>
      lines.map(({ c: code, q }) => {
        const product = shell.item(code);
        return {
          code,
          product,
          before: attempt(() => documentMoney.signedQuantity(product?.s)),
          quantity: attempt(() => documentMoney.quantity(q)),
        };
      }),

    applyCounterStockSnapshot(entries) {
      for (const { code, product, before, quantity } of entries) {
        if (!product || product !== shell.item(code) || before === undefined || quantity === undefined) continue;
        if (attempt(() => documentMoney.signedQuantity(product.s)) !== before) continue;
        product.s = documentMoney.quantityText(before - quantity);
      }
    },

    refreshCounterStock,

    refreshStockAfterPull() {
      if (isWaiting) return;
      isWaiting = true;
      platform.timers.after(LOOK_EVERY_MS, () => {
        isWaiting = false;
        const isPulling = PULL_STATE.pullInFlight || globalThis.ZarlenDB?.pull?.status === 'pulling';
        if (isPulling) shell.refreshStockAfterPull();
        else void refreshCounterStock();
      });
    },

    renderStock() {
      const { DodevaVhellStock: register, Money: money } = globalThis;
      const isShown = $('#p-stock')?.classList.contains('on');
      // An empty book is drawn at once: another business's goods must not stay.
      if (!register || !money || (!isShown && !isEmptyList(D, 'items'))) return;
      const timing = isShown ? globalThis.DodevaVtartup : undefined;
      timing?.mark('stock-open-start');
      register.render({
        $,
        items: D.items,
        categories: D.categories,
        currency: S.cur,
        money,
        ...STOCK_VALUATION_STATE,
      });
      timing?.mark('stock-rendered');
    },

    stockOwner,
    stockReadContext: () => (globalThis.ZarlenTenantSession?.context() ? stockOwner() : null),
    stockReadIsCurrent: (read) => read.holds() && S.online && globalThis.ZarlenUploader?.isAuthenticated() === true,
  };
}
