/*
 * Gathers in one object what the drawings of the counter read from the shell, and keeps the list
 * of customers between drawings so that it isn't built each time.
 */
import { salesTaxIn } from '../../../../packages/shared/countries.ts';
import type { SearchedChoice } from '../../../services/dialogs/narrow-choices.ts';
import { customerChoices } from '../../../services/till/shell-pos/payment.ts';
import type { CounterValues } from '../../../services/till/shell-pos/values.ts';
import type { Shell } from '../context.ts';

/** What the drawings of the counter read, as the shell has it at that moment. */
export function counterValues(shell: Shell): CounterValues {
  const { D, S, COUNTER_STATE: bill, callIfThere } = shell;
  /** The customers of this book, among whom an archived one stands only while he is chosen. */
  let offered: { version: number; archived: string | null; choices: readonly SearchedChoice[] } | undefined;

  const values: CounterValues = {
    $: shell.$,
    COUNTER_STATE: bill,
    D,
    S,
    item: shell.item,
    cust: shell.cust,
    inCart: shell.inCart,
    stockForSale: shell.stockForSale,
    partyLabel: shell.partyLabel,
    customerChoices() {
      const archived = shell.cust(bill.cust)?.arch ? bill.cust : null;
      const version = shell.bookVersion();
      // With the book at version 7, going from one active customer to another leaves `archived`
      // null and gives the same array; choosing an archived one, or leaving him, builds it anew.
      if (offered?.version !== version || offered.archived !== archived)
        offered = { version, archived, choices: customerChoices(values) };
      return offered.choices;
    },
    rateFor: shell.rateFor,
    asksForTax: shell.asksForTax,
    salesTax: () => salesTaxIn(shell.taxCountryToday()),
    taxOf: shell.taxOf,
    // Looked up on the shell at each call, while `posMoney` and others passed without a wrapper
    // are read once, when this object is built.
    calc: () => shell.calc(),
    posMoney: shell.posMoney,
    posPrice: shell.posPrice,
    posTenderMinor: shell.posTenderMinor,
    posCreditState: shell.posCreditState,
    isCustomerComing() {
      const customer = shell.cust(bill.cust);
      return customer !== undefined && shell.isOnItsWay(customer);
    },
    bookExtent: shell.bookExtent,
    isCounterRole: () => callIfThere('isCounterRole') ?? false,
    // Retail needs no `S.grn`, any other `S.biz` does; without a `dailyMayCreate` that answers
    // true, neither may receive.
    mayReceive: () => (S.biz === 'retail' || S.grn === true) && callIfThere('dailyMayCreate', 'purchase') === true,
    offerNewItem: (isWanted) => callIfThere('offerNewItem', isWanted),
  };
  return values;
}
