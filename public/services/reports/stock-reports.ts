/*
 * Makes the reports on stock: its value, its value by class, what went out and what to order. The
 * value is the server's where the shell gives `stock`; without that, and in the report by class,
 * estimator multiplies each quantity by the last cost. Quantities are read by onHand as bigints,
 * 10,000 to one unit, and written by quantityText. Sums are taken while the rows are made and only
 * the cells wait, so an item that can't be read fails the report when it is opened, not when
 * somebody scrolls to its row.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import { fmt } from '../../core/fmt.ts';
import { say } from '../../core/phrases.ts';
import { pageMoney } from '../../shared/money.ts';
import type { StockItem } from '../../shared/shell-records.ts';
import { readValuedItem } from '../../shared/stock-lines.ts';
import { percentage } from '../ledger-summary-contract.ts';
import type { StockValuation } from '../shell-stock.ts';
import { documentMoney } from '../values/shell-document-money.ts';
import {
  allSalesDates,
  amountsIn,
  columns,
  lateRow,
  NONE,
  type ReportContent,
  type ReportMaker,
  type ReportNeeds,
  row,
  total,
  warning,
} from './report.ts';

/**
 * What is in stock. Only the server knows at which costs it came: without it everything is worth its last cost. One item that
 * can't be read makes a report unavailable; no zero stands for it.
 */

const { quantityText } = documentMoney;

/** No item has a level of its own on the device: twelve of anything are few. */
const REORDER_AT = 120_000n;

/**
 * There are three ways out: the estimate without `stock`, the exact figures with a valuation, and
 * otherwise a single warning row that says why there is no figure yet.
 */
export const stockValuation: ReportMaker = (needs) => {
  if (!needs.stock) return estimate(needs);
  const { valuation, read } = needs.stock;
  if (valuation) return valued(needs, valuation);
  const scope = read?.state === 'error' ? 'This needs a connection' : 'Still loading';
  // After each sale it is asked for anew, and nobody has to do anything for that.
  const isComing = globalThis.ZarlenUploader?.isAuthenticated() === true;
  // A message that came with the read goes first. A missing or empty one gives way to a sentence
  // that depends on whether somebody is signed in.
  const reason =
    read?.message ||
    (isComing ? 'Loading current server cost layers…' : 'Connect and sign in, then open this report again.');
  return {
    n: say('Stock Valuation'),
    d: say('Value of your stock now'),
    sub: say(scope),
    cols: columns('Status'),
    rows: [warning(say(reason))],
  };
};

function valued({ currency, day }: ReportNeeds, { at, items, units, total: worth }: StockValuation): ReportContent {
  const money = pageMoney();
  const { plain } = amountsIn(currency);
  // Takes text only. A number is refused even where it looks right, since it may have lost digits
  // before it got here.
  const exact = (value: unknown): bigint => {
    if (typeof value !== 'string') throw new Error('Exact server stock money is unavailable');
    return documentMoney.major(value, money, currency);
  };
  let [quantities, values] = [0n, 0n];
  // map goes through the items at once, so both sums are complete when they are checked below.
  // Added up inside lateRow, they would stay at zero until somebody looked at the rows.
  const rows = Array.from(items.values(), readValuedItem).map((item) => {
    const [quantity, value] = [onHand(item.units), exact(item.cost_value)];
    quantities += quantity;
    values += value;
    return lateRow(() => {
      // Without a quantity there is nothing to divide by, so a dash stands there. A quantity of 4
      // worth 10.00 averages 2.50.
      const average = quantity === 0n ? NONE : plain(money.divideByQtyExact(value, quantityText(quantity)));
      return [item.name, item.sku ?? '', quantityText(quantity), average, plain(value)];
    });
  });
  // The rows must come to the server's own totals, in quantity and in value. Rows of 3 and 4
  // against units of 8 make the report fail, rather than show a total that its rows contradict.
  if (quantities !== onHand(units) || values !== exact(worth)) {
    throw new Error('Server stock totals do not reconcile to their rows');
  }
  return {
    n: say('Stock Valuation'),
    d: say('What each item in stock has cost you.'),
    sub: say(['What it cost you · as at {time}', { time: `${fmt.date(day)} ${at}` }]),
    cols: columns('Item', 'SKU', 'Qty*', 'Avg cost*', 'Value*'),
    rows: [...rows, total(say('Total'), '', quantityText(quantities), '', plain(values))],
  };
}

/** A device counts only what lies where it sells; the server's valuation has it all. */
const place = ({ D }: Pick<ReportNeeds, 'D'>): string =>
  (D.warehouses ?? []).length > 1 ? ` · ${say('only what is at the till’s location')}` : '';

/**
 * Adds up quantity times last cost over the whole item list. Archived items count here too, unlike
 * in the list that reorderList makes on the device.
 */
function estimate({ D, currency, day }: ReportNeeds): ReportContent {
  const { plain } = amountsIn(currency);
  const worthOf = estimator(currency);
  let [quantities, values] = [0n, 0n];
  const rows = D.items.map((item) => {
    const { quantity, cost, value } = worthOf(item);
    quantities += quantity;
    values += value;
    return lateRow(() => [item.n, NONE, quantityText(quantity), plain(cost), plain(value)]);
  });
  const caution = say(
    '⚠ About: what each item cost last, times how many there are. With a connection you see the exact value.',
  );
  return {
    sub: say(['As at {day} · approximate', { day }]) + place({ D }),
    cols: columns('Item', 'Method', 'Qty*', 'Last cost*', 'Value (approx.)*'),
    rows: [
      warning(caution, '', '', '', ''),
      ...rows,
      total(say('Total'), '', quantityText(quantities), '', plain(values)),
    ],
  };
}

export const stockByClass: ReportMaker = ({ D, currency, day }) => {
  const { plain } = amountsIn(currency);
  const worthOf = estimator(currency);
  const classes = new Map<string, { count: number; value: bigint }>();
  let all = 0n;
  for (const item of D.items) {
    // Items with no class and those with an empty one share this key, and so one row.
    const sums = classes.get(item.g ?? '') ?? { count: 0, value: 0n };
    classes.set(item.g ?? '', sums);
    const { value } = worthOf(item);
    sums.count += 1;
    sums.value += value;
    all += value;
  }
  // The name is put in before the sort, so that the row without a class stands where its
  // translated word belongs in the order.
  const named = [...classes].map(([name, sums]) => ({ name: name || say('Uncategorised'), ...sums }));
  named.sort((one, other) => byName.compare(one.name, other.name));
  return {
    sub: say(['As at {day} · approximate · item classes, not production stages', { day }]) + place({ D }),
    cols: columns('Class', 'Items*', 'Value*', 'Share of total*'),
    rows: [
      ...named.map(({ name, count, value }) => row(name, String(count), plain(value), percentage(value, all))),
      total(say('Total'), String(D.items.length), plain(all), all === 0n ? NONE : '100%'),
    ],
  };
};

/** What came in isn't kept by item: only what went out by sales, and what is there now. */
export const stockMovement: ReportMaker = (needs) => {
  // Quantities sold, by the uid of the item. Entries are taken out as the list is gone through,
  // and what remains was sold but isn't in the list.
  const left = needs.read().quantitiesSold();
  // Has to be added up before the entries go. With 3 sold of a listed item and 2 of another, this
  // is 5; afterwards only the 2 would be left.
  const out = sum([...left.values()]);
  let there = 0n;
  const rows = needs.D.items.map((item) => {
    const quantity = onHand(item.s);
    there += quantity;
    const sold = left.get(item.uid ?? '') ?? 0n;
    // Without this, listed items would appear a second time among those pending sync.
    left.delete(item.uid ?? '');
    return lateRow(() => [item.n, NONE, NONE, quantityText(sold), quantityText(quantity)]);
  });
  // Only what isn't in the list is still to be named.
  const others =
    left.size === 0
      ? []
      : needs
          .read()
          .goodsSold()
          .items.filter(({ id }) => left.has(id));
  // The closing total is a dash as soon as a sold item is missing from the list: how many of it
  // are there isn't known, and `there` alone would pass for the whole stock.
  return {
    sub: allSalesDates(needs) + place(needs),
    cols: columns('Item', 'Opening*', 'In*', 'Out*', 'Closing*'),
    rows: [
      ...rows,
      ...others.map(({ id, name, quantity }) =>
        warning(say(['{item} · item pending sync', { item: name || id }]), NONE, NONE, quantityText(quantity), NONE),
      ),
      total(say('Total'), NONE, NONE, quantityText(out), left.size === 0 ? quantityText(there) : NONE),
    ],
  };
};

/** What to order, by the reorder level of each item, as the dashboard has it, or without the server by one level for all. */
export const reorderList: ReportMaker = ({ D, lowStock }) => {
  const cols = columns('Item', 'On hand*', 'Reorder at*', 'Suggest*', 'Supplier');
  // The server's list is taken as it comes, with a level for each item. The device's own list
  // leaves out archived items and includes those exactly at the level: 12 on hand is listed with 0
  // suggested, 5 on hand with 7.
  const low = lowStock
    ? lowStock.map(({ name, held, level }) => ({ name, quantity: onHand(held), level: onHand(level) }))
    : D.items
        .filter(({ arch }) => !arch)
        .map(({ n: name, s }) => ({ name, quantity: onHand(s), level: REORDER_AT }))
        .filter(({ quantity, level }) => quantity <= level);
  // The least on hand comes first. Number may round a very large difference, but only its sign
  // matters here.
  low.sort((one, other) => Number(one.quantity - other.quantity));
  const { length: count } = low;
  const there = low.reduce((sum, { quantity }) => sum + quantity, 0n);
  // The sum of the suggestions in the rows: 5 and 10 on hand at a level of 12 need 7 + 2 = 9. A
  // quantity below zero adds more than its level.
  const missing = low.reduce((sum, { quantity, level }) => sum + level - quantity, 0n);
  const end =
    count === 0
      ? row(say('Nothing below its reorder level'), NONE, NONE, NONE, NONE)
      : total(say('Total'), quantityText(there), '', quantityText(missing), '');
  const scope = say([count === 1 ? '{count} item below level' : '{count} items below level', { count }]);
  return {
    sub: lowStock ? scope : `${scope} · ${say('12 for every item; their own levels need a connection')}`,
    cols,
    rows: [
      ...low.map(({ name, quantity, level }) =>
        lateRow(() => [name, quantityText(quantity), quantityText(level), quantityText(level - quantity), NONE]),
      ),
      end,
    ],
  };
};

/**
 * Made once for all comparisons. It sorts by the default locale of the runtime, since none is
 * named.
 */
const byName = new Intl.Collator();

/**
 * Lets whole numbers through and refuses fractions, NaN and numbers beyond the safe integers,
 * which may already be inexact. So 12 passes and the number 1.5 throws, while the text "1.5" goes
 * on to signedQuantity.
 */
function onHand(value: unknown): bigint {
  if (typeof value === 'number' && !Number.isSafeInteger(value)) {
    throw new Error('Exact on-hand quantity text is required');
  }
  return documentMoney.signedQuantity(value);
}

/** Gives the quantity of an item, its last cost and what both come to. */
function estimator(currency: string) {
  // Asked for once, so that the function returned can run for each item without looking it up
  // again.
  const money = pageMoney();
  return ({ s, k }: StockItem) => {
    const quantity = onHand(s);
    const cost = documentMoney.major(k, money, currency);
    // One negative cost fails the whole report: taken into the sum, it would quietly lower the
    // worth of all the other stock.
    if (cost < 0n) throw new Error('Stock unit cost must not be negative');
    // The quantity is handed over as text, not as the scaled bigint, which would make the value
    // 10,000 times too large. 3 units at 2.50 come to 7.50.
    return { quantity, cost, value: money.timesQtyExact(cost, quantityText(quantity)) };
  };
}
