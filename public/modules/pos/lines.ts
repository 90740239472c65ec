import { keepingFocus } from '../../core/keep-focus.ts';
import { say } from '../../core/phrases.ts';
import { fmt } from '../../core.ts';
import { typedNumber } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { cartLineTotal, cartQuantity, stepCartQuantity } from '../../services/pos-cart-values.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { cartRow, emptyCart } from './markup.ts';
import { field, part, type TillPage, UNKNOWN } from './page.ts';
import type { TillProduct } from './products.ts';
import type { PosCartLine } from './ticket.ts';

/** The lines of the current sale, as they are and as they are drawn. */
export interface Lines {
  all(): readonly PosCartLine[];
  replace(lines: readonly PosCartLine[]): void;
  /** Puts one more on the bill. False when there is no more of it. */
  add(product: TillProduct): boolean;
  /** Of the line that was changed last; false when there is none. */
  stepLast(step: 1 | -1): boolean;
  draw(): void;
}

interface Surroundings {
  day(): string;
  /** Lines can be changed now. */
  isOpen(): boolean;
  /** By a tap or a key: everything is drawn anew. */
  changed(): void;
}

export function createLines(page: TillPage, { day, isOpen, changed }: Surroundings): Lines {
  const rows = part(page, '[data-cart]');
  let cart: PosCartLine[] = [];
  let lastChanged: string | undefined;

  const lineOf = (id: string | undefined) => cart.find(({ product_id }) => product_id === id);
  const rowOf = (id: string) => `[data-line="${CSS.escape(id)}"]`;

  function lineDisplay({ unit_price, qty, stock }: PosCartLine): string {
    try {
      return fmt.money(cartLineTotal(unit_price, qty, stock, summaryCurrency() ?? '', day()), undefined, day());
    } catch {
      return UNKNOWN;
    }
  }

  function draw(): void {
    const hadFocus = rows.contains(document.activeElement);
    keepingFocus(rows, () => {
      const drawn = cart.map((line) => cartRow(line, day(), lineDisplay(line)));
      rows.innerHTML = drawn.join('') || emptyCart();
    });
    // The line has gone: the next thing is sold from there.
    if (hadFocus && !rows.contains(document.activeElement)) field(page, 'search').focus();
    for (const line of cart) checkQuantity(line);
  }

  function checkQuantity({ product_id: id, qty, stock }: PosCartLine): void {
    const input = rows.querySelector<HTMLInputElement>(`${rowOf(id)} input`);
    let refusal = '';
    try {
      cartQuantity(qty, stock);
    } catch (error) {
      refusal = reasonOf(error);
    }
    input?.setAttribute('aria-invalid', String(refusal !== ''));
    input?.setCustomValidity(say(refusal));
  }

  function step(line: PosCartLine, by: 1 | -1): boolean {
    try {
      const qty = stepCartQuantity(line.qty, by, line.stock);
      if (qty === undefined) return remove(line);
      line.qty = qty;
    } catch (error) {
      page.toast(reasonOf(error), 'warn');
      return false;
    }
    lastChanged = line.product_id;
    changed();
    return true;
  }

  function remove(line: PosCartLine): true {
    cart = cart.filter((other) => other !== line);
    changed();
    return true;
  }

  rows.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest<HTMLElement>('button') : null;
    const line = lineOf(button?.closest<HTMLElement>('[data-line]')?.dataset.line);
    if (!button || !line || !isOpen()) return;
    if (button.dataset.step) step(line, button.dataset.step === '1' ? 1 : -1);
    else remove(line);
  });

  // Only the line itself changes: the caret stays where it is.
  rows.addEventListener('input', ({ target }) => {
    const row = target instanceof Element ? target.closest<HTMLElement>('[data-line]') : null;
    const line = lineOf(row?.dataset.line);
    if (!row || !line || !(target instanceof HTMLInputElement) || !isOpen()) return;
    line.qty = typedNumber(target.value);
    lastChanged = line.product_id;
    checkQuantity(line);
    const total = row.querySelector('.cart-row__total');
    if (total) total.textContent = lineDisplay(line);
  });

  return {
    all: () => cart,
    replace(lines) {
      cart = structuredClone([...lines]);
      lastChanged = undefined;
    },
    add({ id, name, unit, stock, price, isZeroRated }) {
      const known = lineOf(id);
      if (known) return step(known, 1);
      cart.push({ product_id: id, name, unit, stock, unit_price: price, zero_rated: isZeroRated, qty: '1' });
      lastChanged = id;
      changed();
      return true;
    },
    stepLast(by) {
      const line = lineOf(lastChanged);
      if (line && isOpen()) step(line, by);
      return line !== undefined;
    },
    draw,
  };
}
