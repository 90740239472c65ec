import { say } from '../../../core/phrases.ts';
import { commaAsPoint, typedNumber } from '../../../services/exact-input.ts';
import { type Credit, posMoney, UNKNOWN_BALANCE } from '../../../services/till/shell-pos-money.ts';
import type { Quote } from '../../../services/values/shell-calc.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { CounterLine } from '../../../shared/counter-state.ts';
import { groupThousands } from '../../../shared/group-thousands.ts';
import { pageMoney } from '../../../shared/money.ts';
import type { Party, StockItem, StoredDecimal } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { billPricing } from './bill-price.ts';
import { createLineChanges, lineRefusal, NO_STOCK } from './line-changes.ts';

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
  /** What the chosen customer owes and may owe with this bill. Fails with a sentence while that isn't known. */
  posCreditState(total: bigint): Credit;
  /** Puts one more unit on the bill. */
  addLine(code: string): void;
  chgLine(code: string, step: 1 | -1): void;
  /**
   * What is sold by weight: as much as was typed. Zero takes the item off the bill. While somebody `isTyping`, what can't be
   * sold so leaves the bill as it was, and nothing is said.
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

const UNIT = 10_000n;
/** More than any bill holds. */
const ENOUGH = BigInt(Number.MAX_SAFE_INTEGER);

export function installCounterBill(shell: Shell): CounterBillFunctions {
  const { D, S, COUNTER_STATE: bill } = shell;
  const { quantity, quantityText } = documentMoney;
  const lines = createLineChanges(shell);
  const cust = (code: string | null) => (code ? D.customers.find(({ c }) => c === code) : undefined);
  const inCart = (code: string) => bill.cart.find(({ c }) => c === code);
  const inStock = (item: StockItem) => (item.neg ? ENOUGH : shell.stockForSale(item));
  const onlyInStock = (stock: bigint) => shell.toast(['Only {quantity} in stock', { quantity: quantityText(stock) }]);

  return {
    cust,
    inCart,
    calc: billPricing(shell),

    posTenderMinor() {
      const tender = shell.exactMoneyText(bill.tender);
      return tender instanceof Error ? null : tender;
    },

    posPrice(price) {
      const contract = globalThis.ZarlenLedgerSummaryContract;
      if (!contract) throw new Error('Financial amount is unavailable');
      return contract.format(String(price ?? ''), S.cur);
    },

    posMoney: (minor) => groupThousands(pageMoney().format(minor, S.cur)),

    posCreditState(total) {
      const customer = cust(bill.cust);
      const book = shell.canonicalRead();
      // Of somebody whom it doesn't know, the book says that nothing is owed.
      if (customer && !shell.isInBooks(customer)) throw new Error(UNKNOWN_BALANCE);
      return posMoney.credit(customer, total, book);
    },

    addLine(code) {
      const item = shell.item(code);
      if (!item) return;
      lines.change(code, say(['Add {item}', { item: item.n }]), () => {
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
      lines.change(code, label, () => {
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
      if (isTyping) return lines.type(code, read, () => inStock(item));
      let wanted: bigint;
      try {
        wanted = read();
      } catch {
        shell.toast(commaAsPoint(typed.trim()) ?? 'Use an exact quantity with at most four decimal places');
        return;
      }
      lines.change(code, say(['Quantity of {item}', { item: item.n }]), () => {
        if (wanted <= quantity(line.q)) return wanted;
        const stock = inStock(item);
        if (wanted <= stock) return wanted;
        onlyInStock(stock);
        return undefined;
      });
    },

    lastChangedLine: () => inCart(lines.lastCode()) ?? bill.cart.at(-1),
    counterCartChangeRefusal: (cart) => lineRefusal(shell, cart),
  };
}
