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
  type ReportNeeds,
  row,
  total,
  warning,
} from './report.ts';

/** What was sold: by day, by item and by customer. */

const unsynced = ({ D, currency }: ReportNeeds, cells: number) =>
  unsyncedWarning(D.invoices, UNSYNCED_INVOICES, { currency, cells });

export const salesSummary: ReportMaker = (needs) => {
  const { plain } = amountsIn(needs.currency);
  const read = documentAmounts(needs.currency);
  const nothing = () => ({ count: 0, gross: new ExactSum(), tax: new ExactSum() });
  const days = new Map<string, ReturnType<typeof nothing>>();
  for (const invoice of needs.D.invoices) {
    if (!isLive(invoice)) continue;
    const day = read.dayOf(invoice) ?? NONE;
    const sums = days.get(day) ?? nothing();
    days.set(day, sums);
    sums.count += 1;
    read.add(invoice, sums);
  }
  const all = nothing();
  for (const { count, gross, tax } of days.values()) {
    all.count += count;
    all.gross.add(gross.total);
    all.tax.add(tax.total);
  }
  const cells = ({ count, gross, tax }: typeof all) => [
    String(count),
    plain(gross.total),
    plain(tax.total),
    plain(gross.total - tax.total),
  ];
  const rows = [...days]
    .sort(([one], [other]) => (one < other ? -1 : 1))
    .map(([day, sums]) => lateRow(() => [day, ...cells(sums)]));
  return {
    sub: allSalesDates(needs),
    cols: columns('Period', 'Invoices*', 'Gross*', 'Tax*', 'Net*'),
    rows: [
      ...unsynced(needs, 5),
      ...rows,
      ...(rows.length === 0 ? [row(NONE, '0', NONE, NONE, NONE)] : []),
      total(say('Total'), ...cells(all)),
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

export const salesByCustomer: ReportMaker = (needs) => {
  const { plain } = amountsIn(needs.currency);
  const read = documentAmounts(needs.currency);
  const customerOf = partyFinder(needs.D.customers);
  const customers = new Map<Party | string, { count: number; readonly gross: ExactSum }>();
  for (const invoice of needs.D.invoices) {
    if (!isLive(invoice)) continue;
    const buyer = buyerOf(invoice);
    const customer = customerOf(invoice.cust, buyer) ?? buyer;
    const sums = customers.get(customer) ?? { count: 0, gross: new ExactSum() };
    customers.set(customer, sums);
    sums.count += 1;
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
      ...unsynced(needs, 4),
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
  const { D, currency } = needs;
  const { plain } = amountsIn(currency);
  const { items, total: all, revenue: posted } = needs.read().goodsSold();
  const cells = (scaled: bigint, revenue: bigint, spent: bigint | null) => [
    documentMoney.quantityText(scaled),
    plain(revenue),
    spent === null ? NONE : plain(spent),
    spent === null ? NONE : percentage(revenue - spent, revenue),
  ];
  const discounts = all.revenue - posted;
  // Few of the sales are told apart, and a phone takes its time to look through those of years.
  const apart = D.invoices.filter(({ sy, res }) => !sy || res === 'invoice');
  const before = [
    ...unsyncedWarning(apart, UNSYNCED_INVOICES, { currency, cells: 5 }),
    ...withoutLines(apart, currency),
  ];
  const after = [
    ...(items.length === 0 ? [row(say('No item sales yet'), NONE, NONE, NONE, NONE)] : []),
    ...(discounts === 0n ? [] : [row(say('Discounts on whole bills'), NONE, plain(-discounts), NONE, NONE)]),
    total(say('Total'), ...cells(all.quantity, posted, all.cost)),
  ];
  const rowAt = (place: number): ReportRow => {
    const item = items[place - before.length];
    if (item) return row(item.name || item.id, ...cells(item.quantity, item.revenue, item.cost));
    return (before[place] ?? after[place - before.length - items.length]) as ReportRow;
  };
  return {
    sub: allSalesDates(needs),
    cols: columns('Item', 'Qty*', 'Line value*', 'Posted / quoted cost*', 'Margin*'),
    rows: lateList(before.length + items.length + after.length, rowAt),
  };
};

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

const largerFirst = (one: bigint, other: bigint) => Number(other > one) - Number(other < one);
