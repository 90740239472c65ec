import type { Quote } from '../../../services/values/shell-calc.ts';
import type { CounterLine } from '../../../shared/counter-state.ts';
import { isBookOpening } from '../../../shared/device-book.ts';
import { shellForwarder } from '../../../shared/shell-function-module.ts';
import type { ReadCache } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

const BOOK_OPENING = 'Your books are still opening. The total comes in a moment.';

interface Priced {
  readonly cart: readonly CounterLine[];
  readonly discount: string;
  readonly quote: Quote;
}

/** True while no bill can be priced: until the device book is there, the rules decide that the shell learned last, if it has any. */
export const lacksTaxRules = ({ S }: Shell): boolean => isBookOpening() && !(S.taxReviewedRates && S.taxLocationPolicy);

/** Prices the bill as it stands, or other lines and another discount, once for each drawing and each change. */
export function billPricing(shell: Shell): (cart?: readonly CounterLine[], discount?: string | 0) => Quote {
  const { COUNTER_STATE: bill } = shell;
  const price = shellForwarder(() => globalThis.DodevaVhellCalc, shell, { P: bill });
  /** What one change, or one drawing, has priced: the total, the lines and each warning ask for it. */
  const priced = new WeakMap<ReadCache, readonly Priced[]>();

  return (cart = bill.cart, discount = bill.disc) => {
    if (lacksTaxRules(shell)) throw new Error(BOOK_OPENING);
    const cache = shell.readCache();
    const known = (cache && priced.get(cache)) ?? [];
    const before = known.find((one) => one.cart === cart && one.discount === String(discount));
    if (before) return before.quote;
    const quote = price(cart, discount);
    if (cache) priced.set(cache, [...known, { cart, discount: String(discount), quote }]);
    return quote;
  };
}
