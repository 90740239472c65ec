import { say } from '../../../core/phrases.ts';
import { NO_ZERO_RATE } from '../../../services/taxes/shell-tax-state.ts';
import { hearLines } from '../../../services/till/heard-line.ts';
import { attempt, NO_FIGURE } from '../../../services/till/shell-pos/values.ts';
import { mostDiscount } from '../../../services/values/shell-calc.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { CounterLine } from '../../../shared/counter-state.ts';
import { listen } from '../../../shared/events.ts';
import { OTHER_RATE } from '../../../shared/other-tax-rate.ts';
import type { StockItem } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { lacksTaxRules } from './bill-price.ts';
import type { CounterUndoState } from './unposted-undo.ts';

/** Gives the lines of the bill other quantities, in ten-thousandths. A line without any goes. */
export interface LineChanges {
  /**
   * Changes a line, and can undo it; `label` names the step. `wanted` gives the new quantity, or undefined where it has told the
   * person why there is none.
   */
  change(code: string, label: string, wanted: () => bigint | undefined): void;
  /** Takes over what is being typed, of which `most` is there. What can't be sold so leaves the bill as it was, and nothing is said. */
  type(code: string, wanted: () => bigint, most: () => bigint): void;
  /** The code of the item whose line was changed last. */
  lastCode(): string;
}

export const NO_STOCK = 'Stock quantity is unavailable';
const SET_UP_TAX =
  'No sales tax rate holds for this item today. The owner sets it up under Settings → Accounting & Taxes.';

export function createLineChanges(shell: Shell): LineChanges {
  const { COUNTER_STATE: bill, callIfThere } = shell;
  const lines = shell.$('#posCart');
  const heard = lines && hearLines(lines);
  // Who signs in next is told nothing of this business.
  listen(shell.platform.page, 'zarlen:tenant-reset', () => heard?.forget());
  let lastChanged = '';
  /** The bill before the quantity that is being typed, and the lines that the typing has made of it. */
  let typing: { readonly cart: CounterLine[]; readonly before: CounterUndoState } | undefined;
  const beforeTyping = () => (typing?.cart === bill.cart ? typing.before : shell.counterUndoState());

  /** The bill with another quantity of the item; without it when none is left. */
  function proposed(code: string, scaled: bigint): CounterLine[] {
    const line = { c: code, q: documentMoney.quantityText(scaled) };
    if (!shell.inCart(code)) return [...bill.cart, line];
    return bill.cart.flatMap((other) => (other.c !== code ? other : scaled > 0n ? line : []));
  }

  function changeNow(code: string, label: string, quantityWanted: () => bigint | undefined): void {
    const before = beforeTyping();
    try {
      const wanted = quantityWanted();
      if (wanted === undefined) return;
      const cart = proposed(code, wanted);
      const refusal = lineRefusal(shell, cart);
      if (refusal) {
        shell.toast(refusal);
        return;
      }
      bill.cart = cart;
      // A bill that was emptied may still come back by undo, until another one begins: sold then, it would still be listed as a draft.
      if (before.cart.length === 0 && bill.draft) {
        bill.draft = null;
        globalThis.ZarlenUndo?.clear('pos');
      }
      lastChanged = code;
    } catch {
      shell.toast(NO_STOCK);
      return;
    }
    callIfThere('hideCounterSaleDone');
    shell.posBill(code);
    const total = attempt(() => shell.posMoney(shell.calc().totalMinor)) ?? NO_FIGURE;
    heard?.tell(shell.item(code)?.n ?? code, shell.inCart(code)?.q ?? '0', total);
    shell.recordCounterUndo(label, before);
  }

  function typeNow(code: string, read: () => bigint, most: () => bigint): void {
    const before = beforeTyping();
    const lines = attempt(() => {
      const wanted = read();
      return wanted > 0n && wanted <= most() ? proposed(code, wanted) : undefined;
    });
    const cart = lines && !lineRefusal(shell, lines) ? lines : [...before.cart];
    bill.cart = cart;
    typing = { cart, before };
    lastChanged = code;
    shell.posBill(code);
  }

  return {
    change: (code, label, wanted) => shell.withReadCache(() => changeNow(code, label, wanted)),
    type: (code, wanted, most) => shell.withReadCache(() => typeNow(code, wanted, most)),
    lastCode: () => lastChanged,
  };
}

/** Why the bill can't get these lines; null when it can. */
export function lineRefusal(shell: Shell, cart: readonly CounterLine[]): string | null {
  const typed = shell.callIfThere('counterDiscountRefusal');
  if (typed) return typed;
  const discount = shell.exactMoneyText(shell.COUNTER_STATE.disc);
  if (discount instanceof Error) return 'Correct the bill discount before changing items.';
  const other = itemWithOtherRate(shell, cart);
  if (other && !isSmaller(shell, cart)) return say([OTHER_RATE, { name: other.n }]);
  // The bill is tested as a whole once there is a total.
  if (lacksTaxRules(shell)) return null;
  try {
    const quote = shell.calc(cart, 0);
    return discount > 0n && discount > mostDiscount(quote)
      ? 'Reduce the bill discount before reducing item quantities.'
      : null;
  } catch (error) {
    // What can't be priced must still come off the bill.
    if (isSmaller(shell, cart)) return null;
    const unrated = cart.flatMap(({ c }) => shell.item(c) ?? []).find((item) => shell.taxOf(item).ppm === null);
    if (unrated?.t === 0) return say([NO_ZERO_RATE, { name: unrated.n }]);
    const reason = error instanceof Error && error.message;
    const refusal = `Bill was not changed: ${reason || 'The total can’t be worked out. Check the prices and the discount.'}`;
    return unrated ? `${refusal}. ${say(SET_UP_TAX)}` : refusal;
  }
}

/** What the till would tax at the usual rate, though it has another one. */
export const itemWithOtherRate = (shell: Shell, cart: readonly CounterLine[]): StockItem | undefined =>
  cart.flatMap(({ c }) => shell.item(c) ?? []).find((item) => item.t === 2 && shell.rateFor(item) > 0);

function isSmaller({ inCart }: Shell, cart: readonly CounterLine[]): boolean {
  const { quantity } = documentMoney;
  return cart.every(({ c, q }) => quantity(q) <= quantity(inCart(c)?.q ?? '0'));
}
