import { topLayer } from '../../../services/shell-accessibility/layers.ts';
import { attempt } from '../../../services/till/shell-pos/values.ts';
import { bindTillKeys, NO_PRICE } from '../../../services/till/till-keys.ts';
import { goodsWithCode, SEVERAL_WITH_CODE } from '../../../shared/scanned-code.ts';
import { textFinder } from '../../../shared/search-text.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { enter } from '../forms/typed-fields.ts';

/** The counter without a mouse. */
export interface CounterKeyFunctions {
  /** Puts on the bill what was typed or scanned, or says why not. `isWhole`: a part of a name is not enough. */
  addTyped(text: string, options?: { readonly isWhole?: boolean }): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends CounterKeyFunctions {}
}

export function installCounterKeys(shell: Shell): CounterKeyFunctions {
  const { $, COUNTER_STATE: bill } = shell;
  const search = $<HTMLInputElement>('#posQ');
  const tender = $<HTMLInputElement>('#posTender');
  const complete = $<HTMLButtonElement>('#posComplete');
  complete?.setAttribute('aria-keyshortcuts', 'Control+Enter');

  if (search) {
    bindTillKeys({
      search,
      isAtWork: () =>
        $('#p-pos')?.classList.contains('on') === true && !shell.root.inert && !topLayer() && !bill.saleReview,
      addTyped,
      stepLastLine(by) {
        const line = shell.lastChangedLine();
        if (line) {
          shell.chgLine(line.c, by);
          showLine(line.c);
        }
        return line !== undefined;
      },
      focusFirstTile: () => $('#posGrid [data-add]:not([aria-disabled])')?.focus(),
      addBeside(code) {
        const item = shell.itemByBarcode(code);
        if (typeof item === 'string') shell.toast(item === SEVERAL_WITH_CODE ? item : [NO_PRICE, { code }]);
        else if (!addItem(item)) tellNoStock(item);
      },
      goOn: () => shell.withReadCache(goOn),
    });
  }

  function addTyped(text: string, { isWhole = false } = {}): void {
    const exact = shell.itemByBarcode(text);
    const item = typeof exact === 'string' ? onlyItemLike(text, isWhole) : exact;
    if (item) {
      bill.q = '';
      const isAdded = addItem(item);
      // Writing into the field with the focus makes the browser style the page at once. Done last, that happens only once.
      if (search) search.value = '';
      if (isAdded) return;
    }
    if (search) enter(search, text);
    if (!item && !isWhole && shell.callIfThere('priceNewItem', text)) return;
    search?.select();
    if (!item) shell.toast(String(exact));
    else tellNoStock(item);
  }

  /** False where the bill took no more of it. */
  function addItem({ c }: StockItem): boolean {
    const before = shell.inCart(c)?.q;
    shell.addLine(c);
    const isAdded = shell.inCart(c)?.q !== before;
    if (isAdded) showLine(c);
    return isAdded;
  }

  function tellNoStock(item: StockItem): void {
    if (!isInStock(item)) shell.toast(['{item} has no more stock available.', { item: item.n }]);
  }

  /** Where the goods stay beside the bill, a long bill moves on to what was scanned last. */
  function showLine(code: string): void {
    // In the next frame, when the browser has laid out the page anyway. Asked now, it would have to do so twice.
    shell.platform.timers.nextFrame(() => {
      if ($('#posToBill')?.getClientRects().length) return;
      const line = $(`#posCart [data-inc="${CSS.escape(code)}"]`)?.closest('.cart-row');
      line?.scrollIntoView({ block: 'nearest' });
    });
  }

  /** People know the name better than the code. A code that several items have means none of them, whatever they are called. */
  function onlyItemLike(text: string, isWhole: boolean): StockItem | undefined {
    const holds = textFinder(text);
    const items = shell.liveItems();
    const byCode = goodsWithCode(text, items);
    const [item, another] = isWhole || byCode.length > 0 ? byCode : items.filter(({ n }) => holds(n));
    return another ? undefined : item;
  }

  const isInStock = (item: StockItem) => item.neg || (attempt(() => shell.stockForSale(item)) ?? 0n) > 0n;

  function goOn(): void {
    const handed = shell.posTenderMinor();
    const total = attempt(() => shell.calc().totalMinor) ?? 0n;
    const isShort = bill.pay === 'cash' && (handed === null || handed < total || bill.cart.length === 0);
    if (isShort) {
      tender?.focus();
      tender?.select();
    } else if (complete?.disabled) {
      // Beside it stands why.
      $('#posPayWarn')?.focus();
    } else {
      complete?.click();
    }
  }

  return { addTyped };
}
