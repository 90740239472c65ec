import { isRecord } from '../../packages/shared/record.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { nextTurn } from '../platform/next-turn.ts';
import { idleTurn } from '../platform/when-idle.ts';
import type { OwnerSnapshot } from '../shared/owner-snapshot.ts';
import { publish } from '../shared/publish.ts';
import { linesOf, membersIn } from '../shared/pull-book/lines-of.ts';
import { messageOf } from '../shared/reason-of.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../shared/shell-function-module.ts';
import type { ShellBook, ShellSettings, StockItem, StoredDecimal } from '../shared/shell-records.ts';
import { readSellableItem } from '../shared/stock-lines.ts';
import { refusedGoods } from './book/hydrate/items.ts';
import { documentMoney } from './values/shell-document-money.ts';

export interface CounterStockState {
  /** A refresh is under way: there is one at a time. */
  counterStockRefreshing?: boolean;
  /** Somebody asked during the refresh: what that read may be from before. */
  counterStockAskedAgain?: boolean;
  /** The server's stock is still to be read: something waited to be sent, or happened meanwhile. */
  counterStockOwed?: boolean;
  /** The location whose stock was read last; null for the main one. */
  counterStockPlace?: string | null;
}

export interface CounterStockNeeds {
  COUNTER_STOCK_STATE: CounterStockState;
  D: ShellBook;
  S: ShellSettings;
  /** What waits to be sent; null when nobody knows. */
  pendingCount(): number | null;
  persist(changed: Iterable<unknown>): void;
  /** For whom stock is read now; null when nobody can. */
  stockReadContext(): OwnerSnapshot | null;
  stockReadIsCurrent(read: OwnerSnapshot): boolean;
  tillLocation(): string | null;
}

declare global {
  var DodevaVhellRefreshCounterStock: ShellFunctionModule<CounterStockNeeds, () => Promise<number>> | undefined;
}

/**
 * Takes the quantities that this till may sell from the server, unless something waits to be sent: the server doesn't know
 * of that yet. What it refused may wait for days, and is counted here. Gives the number of items that changed, and never fails.
 */
export const installRefreshCounterStock = () =>
  publish(
    'DodevaVhellRefreshCounterStock',
    shellFunctionModule<CounterStockNeeds, () => Promise<number>>(
      {
        COUNTER_STOCK_STATE: true,
        D: true,
        S: true,
        pendingCount: true,
        persist: true,
        stockReadContext: true,
        stockReadIsCurrent: true,
        tillLocation: true,
      },
      (needs) => async () => {
        const state = needs.COUNTER_STOCK_STATE;
        state.counterStockAskedAgain = true;
        if (state.counterStockRefreshing) return 0;
        state.counterStockRefreshing = true;
        try {
          let changed = 0;
          while (state.counterStockAskedAgain) {
            state.counterStockAskedAgain = false;
            changed += await refresh(needs);
          }
          return changed;
        } catch (error) {
          console.info('[counter] stock was not refreshed:', messageOf(error));
          return 0;
        } finally {
          state.counterStockRefreshing = false;
        }
      },
    ),
  );

/** So many goods are gone through in one go: a slow phone scrolls meanwhile. */
const TOGETHER = 250;

async function refresh(needs: CounterStockNeeds): Promise<number> {
  const { D, S, COUNTER_STOCK_STATE: state, tillLocation, pendingCount } = needs;
  const uploader = globalThis.ZarlenUploader;
  const read = needs.stockReadContext();
  if (!S.online || !uploader?.isAuthenticated() || !read) return 0;
  const access = globalThis.ZarlenBusinessAccess;
  if (access?.snapshot() && !access.may('GET', '/products')) return 0;
  const unsent = goodsUnsent(needs);
  // Once what was refused is settled, too, the server alone knows.
  state.counterStockOwed = pendingCount() !== 0;
  if (!unsent) return 0;

  // Only looked through once the answer is there: meanwhile the page can be drawn.
  const items = [...D.items];
  const quantities = items.map(({ s }) => s);
  const location = tillLocation();
  const file: unknown = await uploader.get(
    `/products?fields=stock-lines${location ? `&location=${encodeURIComponent(location)}` : ''}`,
    { asFile: true },
  );
  if (!(file instanceof Blob)) return 0;
  const { timers } = browserPlatform();
  // Read in one go, a large shop's answer would hold up whoever taps or scrolls.
  const rows: unknown[] = [];
  for await (const line of linesOf(file)) {
    await nextTurn();
    if (line !== '[') rows.push(...membersIn(line));
  }
  await idleTurn(timers);
  const byId: Places = new Map();
  for (let from = 0; from < items.length; from += TOGETHER) {
    notePlaces(byId, items, ({ uid }) => uid, from, from + TOGETHER);
    await idleTurn(timers);
  }
  const isCurrent = () => needs.stockReadIsCurrent(read) && tillLocation() === location;
  const unsentNow = goodsUnsent(needs);
  const isSame = unsentNow !== undefined && String([...unsentNow]) === String([...unsent]);
  state.counterStockOwed = pendingCount() !== 0 || !isCurrent();
  if (!isSame || !isCurrent()) return 0;
  state.counterStockPlace = location;

  // Seldom asked.
  let byCode: Places | undefined;
  const changed: StockItem[] = [];
  for (const [place, told] of rows.entries()) {
    if (place > 0 && place % TOGETHER === 0) {
      await idleTurn(timers);
      if (!isCurrent()) {
        state.counterStockOwed = true;
        break;
      }
    }
    const row: unknown = typeof told === 'string' ? readSellableItem(told) : told;
    if (!isRecord(row) || typeof row.id !== 'string' || !row.id) continue;
    let at = byId.get(row.id);
    if (at === undefined) {
      byCode ??= notePlaces(new Map(), items, ({ c }) => c);
      at = byCode.get(String(row.sku));
    }
    const item = items[at ?? -1];
    if (!item || (item.uid && item.uid !== row.id) || (item.fresh && !item.sy)) continue;
    // Most are as they were.
    const moved = unsent.get(row.id) ?? 0n;
    if ((!moved && item.s === row.sellable_qty_exact) || item.s !== quantities[at ?? -1]) continue;
    const quantity = sellable(row, moved);
    if (quantity === null || item.s === quantity) continue;
    item.s = quantity;
    changed.push(item);
  }
  if (changed.length > 0) needs.persist(changed);
  return changed.length;
}

/** Where the items stand, by a key. One that two items share finds neither. */
type Places = Map<string, number | null>;

function notePlaces(
  places: Places,
  items: readonly StockItem[],
  keyOf: (item: StockItem) => string | undefined,
  from = 0,
  to = items.length,
): Places {
  for (const [at, item] of items.slice(from, to).entries()) {
    const key = keyOf(item);
    if (key) places.set(key, places.has(key) ? null : from + at);
  }
  return places;
}

/** What left or came here and the server doesn't count; undefined while it may just be taking some of it. */
function goodsUnsent({ D, pendingCount }: CounterStockNeeds): ReadonlyMap<string, bigint> | undefined {
  const pending = pendingCount();
  const db = globalThis.ZarlenDB?.db;
  if (pending === 0) return new Map();
  return db ? refusedGoods(db, D, pending) : undefined;
}

/** What can be sold of the product once `moved` is counted, as exact text; null when the row has no exact quantity. */
function sellable(row: Record<string, unknown>, moved: bigint): string | null {
  const isLocated = row.sellable_qty_exact !== undefined || row.sellable_qty !== undefined;
  const exact = isLocated ? row.sellable_qty_exact : row.stock_qty_exact;
  const older = isLocated ? row.sellable_qty : row.stock_qty;
  const value = exact ?? older;
  if (!isFigure(value)) return null;
  // An older server's fractions carry binary noise.
  if (isAbsent(exact) && !(Number.isSafeInteger(Number(value)) || typeof value === 'string')) return null;
  try {
    return documentMoney.quantityText(documentMoney.signedQuantity(value) + moved);
  } catch {
    return null;
  }
}

const isAbsent = (value: unknown) => value === undefined || value === null;
const isFigure = (value: unknown): value is StoredDecimal =>
  typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
