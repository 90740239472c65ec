/*
 * Makes the sales reports by day, by customer and by item. The first takes its sums from
 * salesDays, which joins the device book with the invoices that salesApart finds; the second goes
 * through the invoice list itself; the third asks the book for goodsSold. Each starts with what
 * unsyncedWarning makes of the salesApart list. Totals are added up at once from bigint amounts,
 * while the cells of days, customers and items are written when a row is looked at.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import { lateList } from '../../../packages/shared/late-list.ts';
import { say } from '../../core/phrases.ts';
import type { ReportRow } from '../../shared/drawn-report.ts';
import type { Party, SalesInvoice } from '../../shared/shell-records.ts';
import { percentage } from '../ledger-summary-contract.ts';
import { documentMoney } from '../values/shell-document-money.ts';
import {
  documentAmounts,
  ExactSum,
  isLive,
  partyFinder,
  partyNames,
  UNSYNCED_INVOICES,
  unsyncedWarning,
} from './device-documents.ts';
import {
  allSalesDates,
  amountsIn,
  columns,
  hasReturns,
  lateRow,
  NONE,
  type ReportMaker,
  row,
  total,
  warning,
} from './report.ts';
import { salesApart, salesDays } from './sales-days.ts';

/** What was sold: by day, by item and by customer. */

interface Bought {
  /**
   * Changed in place as the invoices are gone through: the three maps of salesByCustomer share one
   * such object for a buyer.
   */
  count: number;
  readonly gross: ExactSum;
}

export const salesSummary: ReportMaker = (needs) => {
  const { plain } = amountsIn(needs.currency);
  // Found once and given to both salesDays and the warning, so that the two speak of the same
  // invoices.
  const apart = salesApart(needs);
  const days = salesDays(needs, apart);
  const cells = (count: number, gross: bigint, tax: bigint) => [
    String(count),
    plain(gross),
    plain(tax),
    plain(gross - tax),
  ];
  // A day's count can be below zero. An invoice that salesDays puts on its own day as 1 and on the
  // later day it was taken back as −1 adds 0 here, and its amounts cancel out in the same way.
  const count = days.reduce((all, one) => all + one.count, 0);
  const rows = days.map((one) => lateRow(() => [one.day, ...cells(one.count, one.gross, one.tax)]));
  return {
    sub: allSalesDates(needs),
    cols: columns('Period', 'Invoices*', 'Gross*', 'Tax*', 'Net*'),
    rows: [
      ...unsyncedWarning(apart, UNSYNCED_INVOICES, { currency: needs.currency, cells: 5 }),
      ...rows,
      ...(rows.length === 0 ? [row(NONE, '0', NONE, NONE, NONE)] : []),
      total(say('Total'), ...cells(count, sum(days.map(({ gross }) => gross)), sum(days.map(({ tax }) => tax)))),
      // Home takes off what came back: who compares the two sees both.
      ...(hasReturns(needs)
        ? [
            row(
              say('Today after returns, as on Home'),
              NONE,
              NONE,
              NONE,
              plain(BigInt(needs.read().salesOn(needs.day))),
            ),
          ]
        : []),
    ],
  };
};

/**
 * Groups the live invoices in one pass, then sorts the buyers by what they bought. An invoice that
 * isn't live counts nowhere here, while the summary may show it on two days that cancel out.
 */
export const salesByCustomer: ReportMaker = (needs) => {
  const { plain } = amountsIn(needs.currency);
  const read = documentAmounts(needs.currency);
  const customerOf = partyFinder(needs.D.customers);
  // The key is the customer's record where one is found, else the name on the sale. A Map compares
  // records by identity, so customerOf has to return the same object each time, or one customer
  // gets several rows.
  const customers = new Map<Party | string, Bought>();
  /** Under the ids and names by which sales call their customers. */
  const [byId, byName] = [new Map<string, Bought>(), new Map<string, Bought>()];
  for (const invoice of needs.D.invoices) {
    if (!isLive(invoice)) continue;
    const { cust, party = '' } = invoice;
    // The short way: a sale whose id or name was met before goes straight to its sums, without
    // another search for the customer.
    let sums = cust ? byId.get(cust) : byName.get(party);
    if (!sums) {
      const buyer = buyerOf(invoice);
      const customer = customerOf(cust, buyer);
      sums = customers.get(customer ?? buyer) ?? { count: 0, gross: new ExactSum() };
      customers.set(customer ?? buyer, sums);
      // An id for which no customer was found isn't kept, because its sales are grouped by the
      // name on them. Two sales with the same unknown id but different names need two rows, and a
      // kept id would send the second to the first one's sums.
      if (!cust) byName.set(party, sums);
      else if (customer) byId.set(cust, sums);
    }
    sums.count += 1;
    // Puts the amount of the invoice into sums.gross, which is read as gross.total only after the
    // last invoice.
    read.add(invoice, sums);
  }
  const sorted = [...customers]
    .map(([buyer, { count, gross }]) => ({ buyer, count, gross: gross.total }))
    .sort((one, other) => largerFirst(one.gross, other.gross));
  const sales = sorted.reduce((all, { count }) => all + count, 0);
  const revenue = sum(sorted.map(({ gross }) => gross));
  const nameOf = partyNames(needs.D.customers);
  const written = (buyer: Party | string) => (typeof buyer === 'string' ? buyer || say('Walk-in') : nameOf(buyer));
  return {
    // Says that these figures include tax, since the revenue in the ledger doesn't.
    sub: needs.taxRates.some((rate) => rate > 0)
      ? `${allSalesDates(needs)} · ${say('with tax')}`
      : allSalesDates(needs),
    cols: columns('Customer', 'Invoices*', 'Revenue*', 'Share of total*'),
    rows: [
      ...unsyncedWarning(salesApart(needs), UNSYNCED_INVOICES, { currency: needs.currency, cells: 4 }),
      ...sorted.map(({ buyer, count, gross }) =>
        lateRow(() => [written(buyer), String(count), plain(gross), percentage(gross, revenue)]),
      ),
      ...(sorted.length === 0 ? [row(say('No sales yet'), '0', NONE, NONE)] : []),
      total(say('Total'), String(sales), plain(revenue), revenue === 0n ? NONE : '100%'),
    ],
  };
};

/**
 * The device book has every line that was sold. A formal invoice has none: it stands apart, so that nobody takes the total for
 * all that was earned.
 */
export const salesByItem: ReportMaker = (needs) => {
  const { currency } = needs;
  const { plain } = amountsIn(currency);
  const { items, total: all, revenue: posted } = needs.read().goodsSold();
  // A cost of null gives dashes for cost and margin. Taken as zero, it would make all the revenue
  // look like profit. Revenue of 200 with a cost of 150 has a margin of 50 over 200.
  const cells = (scaled: bigint, revenue: bigint, spent: bigint | null) => [
    documentMoney.quantityText(scaled),
    plain(revenue),
    spent === null ? NONE : plain(spent),
    spent === null ? NONE : percentage(revenue - spent, revenue),
  ];
  // What the lines come to beyond what was posted. Lines of 1,000 with 950 posted leave 50, shown
  // as −50, so that the rows above add up to the total of 950.
  const discounts = all.revenue - posted;
  const apart = salesApart(needs);
  const before = [
    ...unsyncedWarning(apart, UNSYNCED_INVOICES, { currency, cells: 5 }),
    ...withoutLines(apart, currency),
  ];
  // Functions and not rows, so that these are written only when the end of the list is asked for.
  // How many there are is known at once, as the length of the list needs it.
  const after = [
    ...(items.length === 0 ? [() => row(say('No item sales yet'), NONE, NONE, NONE, NONE)] : []),
    ...(discounts === 0n ? [] : [() => row(say('Discounts on whole bills'), NONE, plain(-discounts), NONE, NONE)]),
    () => total(say('Total'), ...cells(all.quantity, posted, all.cost)),
  ];
  // Places run through `before`, the items, then `after`. With 2 rows before and 3 items, place 0
  // looks for items[-2], finds nothing and takes before[0]; place 2 is the first item; place 5 is
  // past both and calls after[0].
  const rowAt = (place: number): ReportRow => {
    const item = items[place - before.length];
    if (item) return row(item.name || item.id, ...cells(item.quantity, item.revenue, item.cost));
    return (before[place] ?? after[place - before.length - items.length]?.()) as ReportRow;
  };
  return {
    sub: allSalesDates(needs),
    cols: columns('Item', 'Qty*', 'Line value*', 'Posted / quoted cost*', 'Margin*'),
    rows: lateList(before.length + items.length + after.length, rowAt),
  };
};

/**
 * One warning row for all live formal invoices, or no row without them. The amount leaves out the
 * tax: a total of 1,180 with 180 of tax counts as 1,000.
 */
function withoutLines(invoices: readonly SalesInvoice[], currency: string) {
  const read = documentAmounts(currency);
  const formal = invoices.filter((invoice) => invoice.res === 'invoice' && isLive(invoice));
  if (formal.length === 0) return [];
  const amount = amountsIn(currency).plain(formal.reduce((sum, one) => sum + read.total(one) - read.tax(one), 0n));
  const words =
    formal.length === 1
      ? '⚠ {count} invoice without items ({amount}) is not in this list'
      : '⚠ {count} invoices without items ({amount}) are not in this list';
  const text = say([words, { count: formal.length, amount }]);
  return [warning(text, '', '', '', '')];
}

/** Who bought; empty for somebody who gave no name. */
const buyerOf = ({ party = '' }: SalesInvoice) => (party === NONE || party === 'Walk-in' ? '' : party);

/**
 * A comparator must return a number, and a difference of bigints isn't one. Comparing 5n with 9n
 * gives 1 − 0 = 1, so 9n comes first; equal amounts give 0 and keep their order.
 */
const largerFirst = (one: bigint, other: bigint) => Number(other > one) - Number(other < one);
