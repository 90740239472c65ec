import type { ItemTax } from '../../../../packages/accounting-core/item-tax.ts';
import { type Phrase, say } from '../../../core/phrases.ts';
import type { CounterLine, CounterState } from '../../../shared/counter-state.ts';
import type { Party, ShellBook, ShellSettings, StockItem, StoredDecimal } from '../../../shared/shell-records.ts';
import type { BookExtent } from '../../book/whole-book.ts';
import type { SearchedChoice } from '../../dialogs/narrow-choices.ts';
import type { Quote } from '../../values/shell-calc.ts';
import type { Credit } from '../shell-pos-money.ts';

/** What the drawings of the counter read. The shell has all of it. */
export interface CounterValues {
  $<Found extends HTMLElement = HTMLElement>(selector: string): Found | null;
  readonly COUNTER_STATE: CounterState;
  readonly D: ShellBook;
  readonly S: ShellSettings;
  item(code: string): StockItem | undefined;
  cust(code: string | null): Party | undefined;
  inCart(code: string): CounterLine | undefined;
  stockForSale(item: StockItem): bigint;
  customerChoices(): readonly SearchedChoice[];
  partyLabel(list: readonly Party[], party: Party): string;
  rateFor(item: Pick<StockItem, 't'>): number;
  taxOf(item: Pick<StockItem, 't'>): ItemTax;
  asksForTax(): boolean;
  /** What the tax on sales is called in the country of the business. */
  salesTax(): string;
  calc(): Quote;
  posMoney(minor: bigint): string;
  posPrice(price: StoredDecimal | undefined): string;
  posTenderMinor(): bigint | null;
  posCreditState(total: bigint): Credit;
  /** The chosen customer was saved a moment ago: the sale waits for the books to know him. */
  isCustomerComing(): boolean;
  bookExtent(): BookExtent;
  isCounterRole(): boolean;
  /** The person may take goods in. */
  mayReceive(): boolean;
  /** Whether what is looked for has to be entered first. */
  offerNewItem(isWanted: boolean): void;
}

/**
 * What one drawing says of the tax of an item, asked for once: items differ only in whether they are zero-rated. Null while
 * no rule says how the item is taxed: that is neither a zero rating nor free of tax. Nor is anything said to who has nothing to do
 * with tax.
 */
export function taxNotes({ rateFor, taxOf, asksForTax, salesTax }: CounterValues): (item: StockItem) => Phrase | null {
  const known = new Map<boolean, Phrase | null>();
  const noteOf = (item: StockItem): Phrase | null => {
    const rate = rateFor(item);
    if (rate > 0) return ['{rate}% {tax}', { rate: String(rate), tax: say(salesTax()) }];
    const { code, ppm } = taxOf(item);
    if (code === 'ZERO') return 'zero-rated';
    return ppm === null || !asksForTax() ? null : ['No {tax} charged', { tax: say(salesTax()) }];
  };
  return (item) => {
    const isZero = item.t === 0;
    if (!known.has(isZero)) known.set(isZero, noteOf(item));
    return known.get(isZero) ?? null;
  };
}

/** In place of a figure that can't be told. */
export const NO_FIGURE = '—';

/** The result, or undefined where it can't be had. */
export function attempt<Result>(read: () => Result): Result | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}
