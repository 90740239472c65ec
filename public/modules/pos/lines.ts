import { keepingFocus } from '../../core/keep-focus.ts';
import { say } from '../../core/phrases.ts';
import { writeList, writeText, writeValue } from '../../core/write-list.ts';
import { fmt } from '../../core.ts';
import { typedNumber } from '../../services/exact-input.ts';
import { quantityTotal, stepCartQuantity, stepSaleQuantity } from '../../services/pos-cart-values.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { cartRow, emptyCart, pricedLine } from './markup.ts';
import { field, part, type TillPage, UNKNOWN } from './page.ts';
import type { TillProduct } from './products.ts';
import { type CartLine, lineId, lineQuantity, lineTotal, soldId } from './ticket.ts';

/** The lines of the current sale, as they are and as they are drawn. */
export interface Lines {
  all(): readonly CartLine[];
  replace(lines: readonly CartLine[]): void;
  /** Puts one more on the bill. False when there is no more of it. */
  add(line: CartLine): boolean;
  /** One more or less of the line that was changed last; false when there is none. */
  stepLast(step: 1 | -1): boolean;
  /** Takes over what there is of these goods now: some come in, and some are sold elsewhere, while the bill is open. */
  restock(goods: readonly Pick<TillProduct, 'id' | 'stock'>[]): void;
  draw(): void;
}

interface Surroundings {
  /** Prices can be changed, too. */
  readonly hasRates: boolean;
  day(): string;
  /** Lines can be changed now. */
  isOpen(): boolean;
  /** Hears that a tap or a key has changed a line, of which there is so much now: everything is drawn anew. */
  changed(line: CartLine, qty: string): void;
}

export function createLines(page: TillPage, { hasRates, day, isOpen, changed }: Surroundings): Lines {
  const rows = part(page, '[data-cart]');
  let cart: CartLine[] = [];
  let lastChanged: string | undefined;

  const lineOf = (id: string | undefined) => cart.find((line) => lineId(line) === id);
  const inRow = <Found extends HTMLElement>(line: CartLine, part: string) =>
    rows.querySelector<Found>(`[data-line="${CSS.escape(lineId(line))}"] ${part}`);
  const quantityField = (line: CartLine) => inRow<HTMLInputElement>(line, '.stepper > input');

  function lineDisplay(line: CartLine): string {
    try {
      return fmt.amount(lineTotal(line, day()), undefined, day());
    } catch {
      return UNKNOWN;
    }
  }

  function draw(): void {
    const hadFocus = rows.contains(document.activeElement);
    const drawn = cart.map((line) => cartRow(line, day(), lineDisplay(line), hasRates));
    keepingFocus(rows, () => writeList(rows, drawn.length > 0 ? drawn : [emptyCart()]));
    // The line that had the focus has gone. It moves to the search, where the next sale goes on.
    if (hadFocus && !rows.contains(document.activeElement)) field(page, 'search').focus();
    // A row that hasn't changed has stayed, with what was typed into it since.
    for (const line of cart) {
      const rate = hasRates && inRow<HTMLInputElement>(line, '.rate-in');
      if (rate) writeValue(rate, line.unit_price);
      const quantity = quantityField(line);
      if (quantity) writeValue(quantity, line.qty);
      refresh(line);
    }
  }

  function checkQuantity(line: CartLine): void {
    const input = quantityField(line);
    let refusal = '';
    try {
      lineQuantity(line);
    } catch (error) {
      refusal = reasonOf(error);
    }
    input?.setAttribute('aria-invalid', String(refusal !== ''));
    input?.setCustomValidity(say(refusal));
  }

  /** Writes what follows from a line's fields. The caret stays where it is. */
  function refresh(line: CartLine): void {
    checkQuantity(line);
    writeText(inRow(line, '.cart-row__total'), lineDisplay(line));
    if (!hasRates) writeText(inRow(line, '[data-about]'), pricedLine(line, day()));
  }

  function step(line: CartLine, by: 1 | -1): boolean {
    try {
      const { qty: before, stock } = line;
      const qty = stock === undefined ? stepSaleQuantity(before, by) : stepCartQuantity(before, by, stock);
      if (qty === undefined) return remove(line);
      line.qty = qty;
    } catch (error) {
      page.toast(reasonOf(error), 'warn');
      return false;
    }
    lastChanged = lineId(line);
    changed(line, line.qty);
    return true;
  }

  function remove(line: CartLine): true {
    cart = cart.filter((other) => other !== line);
    changed(line, '0');
    return true;
  }

  rows.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLElement>('button') : null;
    const line = lineOf(button?.closest<HTMLElement>('[data-line]')?.dataset.line);
    if (!button || !line || !isOpen()) return;
    if (button.dataset.step) step(line, button.dataset.step === '1' ? 1 : -1);
    else remove(line);
  });

  rows.addEventListener('input', ({ target }) => {
    if (!(target instanceof HTMLInputElement) || !isOpen()) return;
    const line = lineOf(target.closest<HTMLElement>('[data-line]')?.dataset.line);
    if (!line) return;
    if (target.matches('.rate-in')) line.unit_price = typedNumber(target.value);
    else line.qty = typedNumber(target.value);
    lastChanged = lineId(line);
    refresh(line);
  });

  return {
    all: () => cart,
    replace(lines) {
      cart = structuredClone([...lines]);
      lastChanged = undefined;
    },
    add(line) {
      const known = lineOf(lineId(line));
      if (known) return step(known, 1);
      cart.push(line);
      lastChanged = lineId(line);
      changed(line, line.qty);
      return true;
    },
    stepLast(by) {
      const line = lineOf(lastChanged);
      if (line && isOpen()) step(line, by);
      return line !== undefined;
    },
    restock(goods) {
      for (const line of cart) {
        const now = goods.find(({ id }) => id === soldId(line));
        const stock = now?.stock && line.back ? quantityTotal([now.stock, line.back]) : now?.stock;
        if (!now || stock === line.stock) continue;
        line.stock = stock;
        refresh(line);
      }
    },
    draw,
  };
}
