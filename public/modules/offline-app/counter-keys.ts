import { say } from '../../core/phrases.ts';
import { topLayer } from '../../services/shell-accessibility/layers.ts';
import { documentMoney } from '../../services/shell-document-money.ts';
import { attempt } from '../../services/shell-pos/values.ts';
import type { StockItem } from '../../shared/shell-records.ts';
import { isTextEntry } from '../../shared/text-entry.ts';
import type { Shell } from './context.ts';

/** The lengths of the barcodes on goods, the longest first. */
const BARCODE_DIGITS = [14, 13, 12, 8];

/**
 * The counter without a mouse. What is typed or scanned goes into the search field wherever the focus is: a scanner types the
 * code and Enter, and must never press the tile that was tapped last.
 *
 *  - Enter puts the item on the bill, by its code, its barcode, or a name that only it has.
 *  - Up and Down, with nothing typed, change the quantity of the last item; with something typed, Down goes to the goods.
 *  - Ctrl+Enter goes on to the cash, and from there completes the sale.
 */
export function installCounterKeys(shell: Shell): Record<string, never> {
  const { $, COUNTER_STATE: bill } = shell;
  const search = $<HTMLInputElement>('#posQ');
  const tender = $<HTMLInputElement>('#posTender');
  const complete = $('#posComplete');
  complete?.setAttribute('aria-keyshortcuts', 'Control+Enter');

  const isAtWork = () => $('#p-pos')?.classList.contains('on') && !topLayer() && !bill.saleReview;

  document.addEventListener('keydown', (event) => {
    const { key, ctrlKey, metaKey, altKey, target } = event;
    if (!search || event.isComposing || event.defaultPrevented || !isAtWork()) return;
    if (key === 'Enter' && (ctrlKey || metaKey)) {
      event.preventDefault();
      goOn();
    } else if (ctrlKey || metaKey || altKey) {
      return;
    } else if (target === search) {
      SEARCH_KEYS[key]?.(search.value.trim(), event);
    } else if (key === 'Enter' && target instanceof HTMLInputElement && ['posTender', 'posDisc'].includes(target.id)) {
      takeBarcodeFrom(target);
    } else if (key.length === 1 && key !== ' ' && !isTextEntry(target)) {
      // The character itself arrives after this, in place of what stood there.
      search.focus();
      search.select();
    }
  });

  const SEARCH_KEYS: Readonly<Record<string, (text: string, event: Event) => void>> = {
    Enter(text, event) {
      event.preventDefault();
      if (text) addTyped(text);
    },
    ArrowUp: (text, event) => step(text, event, 1),
    ArrowDown(text, event) {
      if (!text) return step(text, event, -1);
      event.preventDefault();
      $('#posGrid [data-add]:not([aria-disabled])')?.focus();
    },
  };

  function step(text: string, event: Event, by: 1 | -1): void {
    const line = shell.lastChangedLine();
    if (text || !line) return;
    event.preventDefault();
    shell.chgLine(line.c, by);
  }

  function addTyped(text: string): void {
    const exact = shell.itemByBarcode(text);
    const item = typeof exact === 'string' ? onlyItemLike(text) : exact;
    if (item && search) {
      search.value = '';
      bill.q = '';
      const before = shell.inCart(item.c)?.q;
      shell.addLine(item.c);
      if (shell.inCart(item.c)?.q !== before) return;
      search.value = text;
      bill.q = text;
    }
    search?.select();
    if (!item) shell.toast(say(String(exact)));
    else if (!isInStock(item)) shell.toast(say(['{item} has no more stock available.', { item: item.n }]));
  }

  /** Somebody scanned one more thing while an amount was being typed: its digits are no money. */
  function takeBarcodeFrom(field: HTMLInputElement): void {
    const text = field.value.trim();
    const codes = BARCODE_DIGITS.filter((length) => length <= text.length).map((length) => text.slice(-length));
    const code = codes.find((digits) => /^\d+$/.test(digits) && typeof shell.itemByBarcode(digits) !== 'string');
    if (!code) return;
    field.value = text.slice(0, -code.length);
    field.dispatchEvent(new Event('input', { bubbles: true }));
    search?.focus();
    addTyped(code);
  }

  /** People don't type capitals, and know the name better than the code. */
  function onlyItemLike(text: string): StockItem | undefined {
    const wanted = text.toLowerCase();
    const items = shell.liveItems();
    const byCode = items.filter(({ c }) => c.toLowerCase() === wanted);
    const [item, another] = byCode.length > 0 ? byCode : items.filter(({ n }) => n.toLowerCase().includes(wanted));
    return another ? undefined : item;
  }

  function goOn(): void {
    const handed = shell.posTenderMinor();
    const total = attempt(() => shell.calc().totalMinor) ?? 0n;
    const isShort = bill.pay === 'cash' && (handed === null || handed < total || bill.cart.length === 0);
    if (isShort) {
      tender?.focus();
      tender?.select();
    } else {
      complete?.click();
    }
  }

  return {};
}

const isInStock = ({ s }: StockItem) => (attempt(() => documentMoney.signedQuantity(s)) ?? 0n) > 0n;
