import { documentMoney } from '../../../services/values/shell-document-money.ts';
import type { CounterLine, HeldBill } from '../../../shared/counter-state.ts';
import type { Shell } from '../context.ts';

/**
 * Bills name their goods and customers by codes, and an item may get another code while its bill waits: stored bills name
 * them by their ids.
 */
export const withIds = <Bill extends HeldBill>({ D, item }: Shell, { cart, cust, ...rest }: Bill) => ({
  ...rest,
  cart: cart.map((line) => ({ ...line, c: item(line.c)?.uid ?? line.c })),
  cust: cust && (D.customers.find(({ c }) => c === cust)?.uid ?? cust),
});

/** Gives what the bills of the counter name by an id its present code, as soon as it is there. */
export function findMeant({ D, item, COUNTER_STATE: bill }: Shell): void {
  for (const each of [bill, ...bill.held]) {
    for (const line of each.cart) {
      if (!item(line.c)) line.c = D.items.find(({ uid }) => uid === line.c)?.c ?? line.c;
    }
    if (each.cust) each.cust = D.customers.find(({ uid }) => uid === each.cust)?.c ?? each.cust;
  }
}

/** Does what may give items other codes, and lets the bills follow them. `isMoved` says whether one had to. */
export function followCodes<Result>(shell: Shell, change: () => Result): { result: Result; isMoved: boolean } {
  const { COUNTER_STATE: bill, item: find } = shell;
  const goods = [bill, ...bill.held].flatMap(({ cart }) =>
    cart.map((line) => ({ line, item: find(line.c) ?? { c: line.c } })),
  );
  const result = change();
  const moved = goods.filter(({ line, item }) => item.c !== line.c);
  for (const { line, item } of moved) line.c = item.c;
  if (moved.length > 0) for (const { cart } of [bill, ...bill.held]) joinLines(cart);
  findMeant(shell);
  return { result, isMoved: moved.length > 0 };
}

/** Two items may have turned out to be one, and a bill has one line for each. */
function joinLines(cart: CounterLine[]): void {
  const { quantity, quantityText } = documentMoney;
  for (const line of [...cart]) {
    const first = cart.find(({ c }) => c === line.c);
    if (!first || first === line) continue;
    first.q = quantityText(quantity(first.q) + quantity(line.q));
    cart.splice(cart.indexOf(line), 1);
  }
}
