import { say } from '../../../core/phrases.ts';
import { typedNumber } from '../../../services/forms/exact-input.ts';
import { hearLines } from '../../../services/till/heard-line.ts';
import { attempt, NO_FIGURE } from '../../../services/till/shell-pos/values.ts';
import { type Credit, posMoney, UNKNOWN_BALANCE } from '../../../services/till/shell-pos-money.ts';
import { mostDiscount, type Quote } from '../../../services/values/shell-calc.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { CounterLine } from '../../../shared/counter-state.ts';
import { isBookOpening } from '../../../shared/device-book.ts';
import { groupThousands } from '../../../shared/group-thousands.ts';
import { pageMoney } from '../../../shared/money.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { Party, ReadCache, StockItem, StoredDecimal } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import type { CounterUndoState } from './unposted-undo.ts';

/** The bill of the counter: what is on it, what it comes to, and what may be put on it. It draws nothing. */
export interface CounterBillFunctions {
  cust(code: string | null): Party | undefined;
  inCart(code: string): CounterLine | undefined;
  /** Prices the bill as it stands, or other lines and another discount. Fails with a sentence that says why it can't. */
  calc(cart?: readonly CounterLine[], discount?: string | 0): Quote;
  /** The cash handed over; null when what was typed is no amount, and then it never counts as enough. */
  posTenderMinor(): bigint | null;
  posPrice(price: StoredDecimal | undefined): string;
  posMoney(minor: bigint): string;
  /** Of the chosen customer. Fails with a sentence while it isn't known. */
  posCreditState(total: bigint): Credit;
  /** Puts one more unit on the bill. */
  addLine(code: string): void;
  chgLine(code: string, step: 1 | -1): void;
  /**
   * What is sold by weight: as much as was typed. Zero takes the item off the bill. While somebody `isTyping`, what can't be sold
   * so leaves the bill as it was, and nothing is said.
   */
  typeLine(code: string, typed: string, options?: { readonly isTyping?: boolean }): void;
  /** What the next press of a quantity key changes. */
  lastChangedLine(): CounterLine | undefined;
  /** Why the bill can't get these lines; null when it can. */
  counterCartChangeRefusal(cart: readonly CounterLine[]): string | null;
}

declare module '../context.ts' {
  interface ShellFunctions extends CounterBillFunctions {}
}

interface Priced {
  readonly cart: readonly CounterLine[];
  readonly discount: string;
  readonly quote: Quote;
}

const UNIT = 10_000n;
/** More than any bill holds. */
const ENOUGH = BigInt(Number.MAX_SAFE_INTEGER);
const NO_STOCK = 'Stock quantity is unavailable';
const SET_UP_TAX =
  'No sales tax rate holds for this item today. The owner sets it up under Settings → Accounting & Taxes.';
const BOOK_OPENING = 'Your books are still opening. The total comes in a moment.';

export function installCounterBill(shell: Shell): CounterBillFunctions {
  const { D, S, COUNTER_STATE, callIfThere } = shell;
  const { quantity, signedQuantity, quantityText } = documentMoney;
  const price = shellForwarder(() => globalThis.DodevaVhellCalc, shell, { P: COUNTER_STATE });
  /** Until the device book is there, the rules that the shell learned last decide. On a new device it may have none yet. */
  const lacksRules = () => isBookOpening() && !(S.taxReviewedRates && S.taxLocationPolicy);
  const calc: typeof price = (cart = COUNTER_STATE.cart, discount = COUNTER_STATE.disc) => {
    if (lacksRules()) throw new Error(BOOK_OPENING);
    const cache = shell.readCache();
    const known = (cache && priced.get(cache)) ?? [];
    const before = known.find((one) => one.cart === cart && one.discount === String(discount));
    if (before) return before.quote;
    const quote = price(cart, discount);
    if (cache) priced.set(cache, [...known, { cart, discount: String(discount), quote }]);
    return quote;
  };
  const cust = (code: string | null) => (code ? D.customers.find(({ c }) => c === code) : undefined);
  const inCart = (code: string) => COUNTER_STATE.cart.find(({ c }) => c === code);

  const lines = shell.$('#posCart');
  const hear = lines && hearLines(lines);
  let lastChanged = '';
  /** How it was before the quantity that is being typed, whose bill is this one. */
  let typing: { readonly cart: CounterLine[]; readonly before: CounterUndoState } | undefined;
  const beforeTyping = () => (typing?.cart === COUNTER_STATE.cart ? typing.before : shell.counterUndoState());
  /** What one change, or one drawing, has priced: the total, the lines and each warning ask for it. */
  const priced = new WeakMap<ReadCache, readonly Priced[]>();

  /** The bill with another quantity of the item; without it when none is left. */
  function proposed(code: string, scaled: bigint): CounterLine[] {
    const line = { c: code, q: quantityText(scaled) };
    if (!inCart(code)) return [...COUNTER_STATE.cart, line];
    return COUNTER_STATE.cart.flatMap((other) => (other.c !== code ? other : scaled > 0n ? line : []));
  }

  /** Changes the bill, or says why not. `label` names the step that undoes it. */
  const change = (code: string, label: string, quantityWanted: () => bigint | undefined): void =>
    shell.withReadCache(() => changeNow(code, label, quantityWanted));

  function changeNow(code: string, label: string, quantityWanted: () => bigint | undefined): void {
    const before = beforeTyping();
    try {
      const wanted = quantityWanted();
      if (wanted === undefined) return;
      const lines = proposed(code, wanted);
      const refusal = counterCartChangeRefusal(lines);
      if (refusal) {
        shell.toast(refusal);
        return;
      }
      COUNTER_STATE.cart = lines;
      // A bill that was emptied may still come back by undo, until another one begins: sold then, it would still be listed as a draft.
      if (before.cart.length === 0 && COUNTER_STATE.draft) {
        COUNTER_STATE.draft = null;
        globalThis.ZarlenUndo?.clear('pos');
      }
      lastChanged = code;
    } catch {
      shell.toast(NO_STOCK);
      return;
    }
    callIfThere('hideCounterSaleDone');
    shell.posBill(code);
    const total = attempt(() => shell.posMoney(calc().totalMinor)) ?? NO_FIGURE;
    hear?.(shell.item(code)?.n ?? code, inCart(code)?.q ?? '0', total);
    shell.recordCounterUndo(label, before);
  }

  function typeOn(code: string, read: () => bigint, item: StockItem): void {
    const before = beforeTyping();
    const lines = attempt(() => {
      const wanted = read();
      return wanted > 0n && wanted <= inStock(item) ? proposed(code, wanted) : undefined;
    });
    const cart = lines && !counterCartChangeRefusal(lines) ? lines : [...before.cart];
    COUNTER_STATE.cart = cart;
    typing = { cart, before };
    lastChanged = code;
    shell.posBill(code);
  }

  const inStock = ({ neg, s }: StockItem) => (neg ? ENOUGH : signedQuantity(s));
  const onlyInStock = (stock: bigint) => shell.toast(['Only {quantity} in stock', { quantity: quantityText(stock) }]);

  function counterCartChangeRefusal(cart: readonly CounterLine[]): string | null {
    const typed = callIfThere('counterDiscountRefusal');
    if (typed) return typed;
    const discount = shell.exactMoneyText(COUNTER_STATE.disc);
    if (discount instanceof Error) return 'Correct the bill discount before changing items.';
    // The bill is tested as a whole once there is a total.
    if (lacksRules()) return null;
    try {
      const quote = calc(cart, 0);
      return discount > 0n && discount > mostDiscount(quote)
        ? 'Reduce the bill discount before reducing item quantities.'
        : null;
    } catch (error) {
      // What can't be priced must still come off the bill.
      if (isSmaller(cart)) return null;
      const reason = error instanceof Error && error.message;
      const refusal = `Bill was not changed: ${reason || 'The total can’t be worked out. Check the prices and the discount.'}`;
      return cart.some(lacksRate) ? `${refusal}. ${say(SET_UP_TAX)}` : refusal;
    }
  }

  const lacksRate = ({ c }: CounterLine) => {
    const item = shell.item(c);
    return item !== undefined && shell.taxOf(item).ppm === null;
  };

  const isSmaller = (cart: readonly CounterLine[]) =>
    cart.every(({ c, q }) => quantity(q) <= quantity(inCart(c)?.q ?? '0'));

  return {
    cust,
    inCart,
    calc,

    posTenderMinor() {
      const tender = shell.exactMoneyText(COUNTER_STATE.tender);
      return tender instanceof Error ? null : tender;
    },

    posPrice(price) {
      const contract = globalThis.ZarlenLedgerSummaryContract;
      if (!contract) throw new Error('Financial amount is unavailable');
      return contract.format(String(price ?? ''), S.cur);
    },

    posMoney: (minor) => groupThousands(pageMoney().format(minor, S.cur)),

    posCreditState(total) {
      const customer = cust(COUNTER_STATE.cust);
      const book = shell.canonicalRead();
      // Of somebody whom it doesn't know, the book says that nothing is owed.
      if (customer && !shell.isInBooks(customer)) throw new Error(UNKNOWN_BALANCE);
      return posMoney.credit(customer, total, book);
    },

    addLine(code) {
      const item = shell.item(code);
      if (!item) return;
      change(code, say(['Add {item}', { item: item.n }]), () => {
        const stock = inStock(item);
        if (stock <= 0n) return undefined;
        const line = inCart(code);
        const wanted = line ? quantity(line.q) + UNIT : stock < UNIT ? stock : UNIT;
        if (wanted <= stock) return wanted;
        onlyInStock(stock);
        return undefined;
      });
    },

    chgLine(code, step) {
      const [item, line] = [shell.item(code), inCart(code)];
      if (!item || !line || (step !== 1 && step !== -1)) return;
      const label = say([step === 1 ? 'One more {item}' : 'One less {item}', { item: item.n }]);
      change(code, label, () => {
        const wanted = quantity(line.q) + BigInt(step) * UNIT;
        if (step === -1) return wanted;
        const stock = inStock(item);
        if (stock <= 0n) throw new Error(NO_STOCK);
        if (wanted <= stock) return wanted;
        onlyInStock(stock);
        return stock;
      });
    },

    typeLine(code, typed, { isTyping = false } = {}) {
      const [item, line] = [shell.item(code), inCart(code)];
      if (!item || !line) return;
      const read = () => quantity(typedNumber(typed) || '0');
      if (isTyping) return shell.withReadCache(() => typeOn(code, read, item));
      let wanted: bigint;
      try {
        wanted = read();
      } catch {
        shell.toast('Use an exact quantity with at most four decimal places');
        return;
      }
      change(code, say(['Quantity of {item}', { item: item.n }]), () => {
        if (wanted <= quantity(line.q)) return wanted;
        const stock = inStock(item);
        if (wanted <= stock) return wanted;
        onlyInStock(stock);
        return undefined;
      });
    },

    lastChangedLine: () => inCart(lastChanged) ?? COUNTER_STATE.cart.at(-1),
    counterCartChangeRefusal,
  };
}
