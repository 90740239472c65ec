import { keepingFocus } from '../../core/keep-focus.ts';
import { say } from '../../core/phrases.ts';
import { fmt } from '../../core.ts';
import { typedNumber } from '../../services/exact-input.ts';
import { stepCartQuantity, stepSaleQuantity } from '../../services/pos-cart-values.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { cartRow, emptyCart } from './markup.ts';
import { field, part, type TillPage, UNKNOWN } from './page.ts';
import { type CartLine, lineQuantity, lineTotal, soldId } from './ticket.ts';

/** The lines of the current sale, as they are and as they are drawn. */
export interface Lines {
  all(): readonly CartLine[];
  replace(lines: readonly CartLine[]): void;
  /** Puts one more on the bill. False when there is no more of it. */
  add(line: CartLine): boolean;
  /** Of the line that was changed last; false when there is none. */
  stepLast(step: 1 | -1): boolean;
  draw(): void;
}

interface Surroundings {
  /** Prices can be changed, too. */
  readonly hasRates: boolean;
  day(): string;
  /** Lines can be changed now. */
  isOpen(): boolean;
  /** By a tap or a key: everything is drawn anew. */
  changed(): void;
}

export function createLines(page: TillPage, { hasRates, day, isOpen, changed }: Surroundings): Lines {
  const rows = part(page, '[data-cart]');
  let cart: CartLine[] = [];
  let lastChanged: string | undefined;

  const lineOf = (id: string | undefined) => cart.find((line) => soldId(line) === id);
  const rowOf = (id: string) => `[data-line="${CSS.escape(id)}"]`;

  function lineDisplay(line: CartLine): string {
    try {
      return fmt.money(lineTotal(line, day()), undefined, day());
    } catch {
      return UNKNOWN;
    }
  }

  function draw(): void {
    const hadFocus = rows.contains(document.activeElement);
    keepingFocus(rows, () => {
      const drawn = cart.map((line) => cartRow(line, day(), lineDisplay(line), hasRates));
      rows.innerHTML = drawn.join('') || emptyCart();
    });
    // The line has gone: the next thing is sold from there.
    if (hadFocus && !rows.contains(document.activeElement)) field(page, 'search').focus();
    for (const line of cart) checkQuantity(line);
  }

  function checkQuantity(line: CartLine): void {
    const input = rows.querySelector<HTMLInputElement>(`${rowOf(soldId(line))} .stepper > input`);
    let refusal = '';
    try {
      lineQuantity(line);
    } catch (error) {
      refusal = reasonOf(error);
    }
    input?.setAttribute('aria-invalid', String(refusal !== ''));
    input?.setCustomValidity(say(refusal));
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
    lastChanged = soldId(line);
    changed();
    return true;
  }

  function remove(line: CartLine): true {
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
    if (target.matches('.rate-in')) line.unit_price = typedNumber(target.value);
    else line.qty = typedNumber(target.value);
    lastChanged = soldId(line);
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
    add(line) {
      const known = lineOf(soldId(line));
      if (known) return step(known, 1);
      cart.push(line);
      lastChanged = soldId(line);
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
