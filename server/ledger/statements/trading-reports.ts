/*
 * Reports how trade went in a period: a summary, the day so far, a trend, and sales by product, by
 * customer and by expense account. Most revenue comes from the ledger, where `revenueAccounts`
 * names the accounts that count and the SQL takes them as one JSON list. `readProductSales` starts
 * from the sale documents instead, and `discountsOnBills` spreads over the items what was taken
 * off a bill as a whole. Amounts leave SQL as text or minor units, are counted as bigint and are
 * written by `money` at the end. Periods given by the caller are checked by `needOrder` before
 * anything is read.
 */
import { allocateProportionalMinor } from '../../../packages/accounting-core/calculators/allocation.ts';
import { isBroughtIn } from '../../../packages/database/brought-in.ts';
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { minorColumn } from '../../../packages/database/reads/ledger-columns.ts';
import { ENTRIES_WITH_LINES } from '../../../packages/database/reads/ledger-totals.ts';
import { goodsSold, SOLD_IN_DAYS } from '../../../packages/database/reads/trade.ts';
import { soldWithoutCost } from '../../../packages/database/reads/unknown-costs.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { divRound, sum } from '../../../packages/shared/decimal.ts';
import { RECEIVABLES } from '../../../public/shared/owed.ts';
import type { ReadCall } from '../../http/route.ts';
import { moneyWriter } from '../amounts.ts';
import { controls } from '../parties.ts';
import { paidSales } from '../sales/sales.ts';
import { readTaxReport } from '../tax/tax-report.ts';
import { type AccountSums, accountSums, needOrder, periodSums } from './account-sums.ts';
import { bestSellers } from './day-activity.ts';
import { countSold, EARNED, idsOf, SALES } from './earned.ts';
import { earnedAndSpent, resultFigures } from './ledger-summary.ts';

/** How a period went: the figures of the profit and loss, by day, by product and by customer. */

interface Period {
  /**
   * Both days belong to the period. The queries compare them as text, which gives the right order
   * only while year, month and day stand in that order and at full width.
   */
  readonly from: string;
  readonly to: string;
}

/** The accounts of the revenue, for a question. */
const revenueAccounts = (call: ReadCall, days: Period): string =>
  idsOf(earnedAndSpent(call, periodSums(call, days)).income);

export function readTradingSummary(call: ReadCall, { from, to }: Period) {
  needOrder({ from, to });
  const { book, tenant } = call;
  const accounts = periodSums(call, { from, to });
  const { revenue, otherIncome, cogs, gross, expenses, net } = resultFigures(call, accounts);
  // Without a first day, these are the sums of everything through `to`. What customers owe and
  // whether the books balance are questions about that day, not about the period.
  const balances = accountSums(call, { to });
  // Dividing a bigint by zero throws, so a period without sales gets an average of 0 below. A
  // revenue of 10000 over 4 sales gives 2500.
  const count = countSold(call, earnedAndSpent(call, accounts).income, { from, to });
  const money = moneyWriter(call);
  return {
    source: 'ledger',
    currency: tenant.currency,
    from,
    to,
    balanced: balances.reduce((sum, { debit, credit }) => sum + debit - credit, 0n) === 0n,
    revenue: money(revenue),
    cogs: money(cogs),
    profit: money(gross),
    expenses: money(expenses),
    other_income: money(otherIncome),
    net: money(net),
    tax: readTaxReport(call, { from, to }).net_tax,
    avg: money(count === 0 ? 0n : divRound(revenue, BigInt(count))),
    due: money(owedIn(balances)),
    count,
    uncosted_goods: soldWithoutCost(book, { from, to }),
  };
}

/** What customers owe, less what they have paid ahead: as their own accounts have it. */
const owedIn = (balances: readonly AccountSums[]): bigint =>
  balances
    .filter(({ account }) => RECEIVABLES.includes(account.code))
    .reduce((sum, { debit, credit }) => sum + debit - credit, 0n);

/** How many of the goods that sold best are named. */
const TOP = 5;

/** The day so far: what it brought by the ledger, what of its sales is paid, and what sold best. */
export function readToday(call: ReadCall) {
  const { today, tenant } = call;
  const days = { from: today, to: today };
  const accounts = periodSums(call, days);
  const { revenue, gross } = resultFigures(call, accounts);
  // These two come from the sales and their payments, while the revenue comes from the ledger, so
  // they needn't add up to it.
  const { received, due } = paidSales(call, days);
  const money = moneyWriter(call);
  return {
    source: 'ledger',
    currency: tenant.currency,
    day: today,
    today_sales: {
      revenue: money(revenue),
      count: countSold(call, earnedAndSpent(call, accounts).income, days),
      profit: money(gross),
      received: money(received),
      due: money(due),
    },
    top_products: bestSellers(call, today, TOP).map(({ id, name, quantity, revenue: brought }) => ({
      product_id: id,
      product_name: name,
      qty: quantityText(quantity),
      revenue: money(brought),
    })),
  };
}

/** What came in on each day, or in each month, on which anything did. */
export function readTrend(call: ReadCall, { from, to, g }: Period & { readonly g: 'day' | 'month' }) {
  needOrder({ from, to });
  const { book, tenant } = call;
  const money = moneyWriter(call);
  // The length cuts the day to its period: 10 characters keep the whole day, 7 keep year and
  // month. Grouping by that text also sorts it by time. Periods without income have no row, so
  // whoever draws a chart must fill the gaps. The first four values are for `EARNED`; only the
  // fifth is used out here.
  const rows = book.all(
    `SELECT substr(day, 1, ?5) AS period, COUNT(*) AS count, CAST(SUM(revenue) AS TEXT) AS revenue
     FROM (${EARNED}) GROUP BY period ORDER BY period`,
    [tenant.id, from, to, revenueAccounts(call, { from, to }), g === 'day' ? 10 : 7],
  );
  return rows.map(({ period, count, revenue }) => ({ period, count, revenue: money(revenue) }));
}

/** What was sold by its documents, before returns, with what brought most first. Where some of it has yet to get its cost, nobody knows the profit. */
export function readProductSales(call: ReadCall, days: Period) {
  needOrder(days);
  const money = moneyWriter(call);
  // Discounts on whole bills aren't in the revenue of a single item, so they are taken off before
  // sorting. Otherwise an item sold mainly on discounted bills would stand too high.
  const discounts = discountsOnBills(call, days);
  const items = goodsSold(call.book, call.tenant.id, days).items.map(({ id, name, quantity, revenue, cost }) => {
    return { id, name, quantity, cost, revenue: revenue - (discounts.get(id) ?? 0n) };
  });
  // The difference is taken exactly as bigint and becomes a number only because `sort` asks for
  // one; its sign is all that matters.
  items.sort((one, other) => Number(other.revenue - one.revenue));
  return items.map(({ id, name, quantity, revenue, cost }) => {
    const qty_exact = quantityText(quantity);
    // An unknown cost gives null and not 0, which would make the whole revenue look like profit.
    const profit = cost === null ? null : money(revenue - cost);
    return { product_id: id, product_name: name, qty: qty_exact, qty_exact, revenue: money(revenue), profit };
  });
}

/** What discounts on whole bills took off each product and service. */
function discountsOnBills({ book, tenant }: ReadCall, { from, to }: Period): Map<string, bigint> {
  // Goods and services are kept in different tables, so the query is made twice with the same
  // columns. In SQLite, CROSS JOIN also fixes the order of the loops: first the sales of the
  // period, then their lines. Table and column names are put into the text as they are, so they
  // must come from this code and not from a caller.
  const linesOf = (table: string, item: string) => `
    SELECT s.id, times, s.discount_minor AS discount, l.${item} AS item, l.line_total_minor - l.discount_minor AS net, l.discount_minor AS off
    FROM (${SOLD_IN_DAYS}) sold CROSS JOIN sales s ON s.id = sold.id
      CROSS JOIN ${table} l ON l.tenant_id = s.tenant_id AND l.sale_id = s.id
    WHERE s.discount_minor > 0`;
  // UNION ALL keeps equal lines. A plain UNION would merge two identical lines of one bill, and
  // the shares would come out wrong.
  const lines = book.all(
    `${linesOf('sale_items', 'product_id')} UNION ALL ${linesOf('sale_service_items', 'service_id')}`,
    [tenant.id, from, to],
  );
  const found = new Map<string, bigint>();
  // All lines of a bill must be together before its discount can be shared out, and its goods and
  // services come from separate halves of the query.
  const bills = new Map<unknown, SqlRow[]>();
  for (const line of lines) {
    const bill = bills.get(line.id);
    if (bill) bill.push(line);
    else bills.set(line.id, [line]);
  }
  for (const bill of bills.values()) {
    const nets = bill.map(({ net }) => minorColumn(net));
    // The discount of a sale includes those of its lines, so these come off first. With 150 on the
    // sale and 30 and 20 on its lines, 100 was given on the whole. Over nets of 300 and 100 that
    // makes shares of 75 and 25.
    const onWhole = minorColumn(bill[0]?.discount) - sum(bill.map(({ off }) => minorColumn(off)));
    // Without a discount on the whole there is nothing to share, and without a positive net there
    // is no proportion to share it by.
    if (onWhole <= 0n || sum(nets) <= 0n) continue;
    // The shares come in the order of the nets, which is that of the lines, so the position finds
    // the item again.
    for (const [at, share] of allocateProportionalMinor(onWhole, nets).entries()) {
      const item = String(bill[at]?.item);
      // The share is weighted by how many times the sale counts in the period, and added to what
      // the same item got from other lines and bills.
      found.set(item, (found.get(item) ?? 0n) + minorColumn(bill[at]?.times) * share);
    }
  }
  return found;
}

/** Whom the business earned from. An entry counts for the one customer who stands on it. */
export function readCustomerSales(call: ReadCall, { from, to }: Period) {
  needOrder({ from, to });
  const { book, tenant } = call;
  const money = moneyWriter(call);
  // The inner query makes one row for each entry, the outer one adds them up by party. Lines
  // without a party don't disturb MIN and MAX. An entry with two parties fails their comparison,
  // and so does one with none, because NULL never equals NULL. The last condition keeps only
  // entries that touch a revenue account. The plus before `tenant_id` keeps SQLite from choosing
  // an index by that column.
  const earned = book.all(
    `SELECT party, CAST(SUM(revenue) AS TEXT) AS revenue, SUM(sales) AS sales FROM (
       SELECT MIN(l.party_id) AS party, ${SALES} AS sales, SUM(iif(l.account_id IN (SELECT value FROM json_each(?4)), l.credit_minor - l.debit_minor, 0)) AS revenue
       FROM ${ENTRIES_WITH_LINES}
       WHERE +e.tenant_id = ?1 AND e.entry_date BETWEEN ?2 AND ?3 AND NOT ${isBroughtIn('e')}
       GROUP BY e.id HAVING MIN(l.party_id) = MAX(l.party_id) AND MAX(l.account_id IN (SELECT value FROM json_each(?4)))
     ) GROUP BY party`,
    [tenant.id, from, to, revenueAccounts(call, { from, to })],
  );
  // Goes back to the beginning of the books, so a bill from before the period still counts as due.
  // Entries that were brought in aren't left out here, unlike in the revenue above.
  const owed = book.all(
    `SELECT l.party_id, CAST(SUM(l.debit_minor - l.credit_minor) AS TEXT) AS due FROM ${ENTRIES_WITH_LINES}
     WHERE +l.account_id IN (${controls('customer')}) AND e.entry_date <= ?
     GROUP BY l.party_id`,
    [tenant.id, to],
  );
  const dues = new Map(owed.map(({ party_id, due }) => [party_id, due]));
  const named = book.all("SELECT id, display_name FROM parties WHERE tenant_id = ? AND party_type = 'customer'", [
    tenant.id,
  ]);
  // Holds customers alone, so the lookup below also drops suppliers and other parties that stand
  // on an income entry.
  const names = new Map(named.map(({ id, display_name }) => [id, display_name]));
  // A customer whose sales and returns cancel out stays in the list as long as sales are counted;
  // one with neither sales nor revenue is dropped. The number of sales is told as at least 0,
  // while the revenue may be negative.
  return earned
    .filter(({ party, revenue, sales }) => names.has(party ?? null) && (Number(sales) > 0 || Number(revenue) !== 0))
    .sort((one, other) => Number(minorColumn(other.revenue) - minorColumn(one.revenue)))
    .map(({ party = null, revenue, sales }) => ({
      customer_id: party,
      customer_name: names.get(party),
      sales: Math.max(0, Number(sales)),
      revenue: money(revenue),
      due: money(dues.get(party) ?? 0),
    }));
}

/** What the business runs on, by account. What its goods have cost isn't among it. */
export function readExpenseTotals(call: ReadCall, { from, to }: Period) {
  needOrder({ from, to });
  const money = moneyWriter(call);
  // The account sums don't tell how many entries made them, so these are counted apart. DISTINCT
  // counts an entry once, even if several of its lines are on the same account.
  const entries = call.book.all(
    `SELECT l.account_id, COUNT(DISTINCT e.id) AS count FROM ${ENTRIES_WITH_LINES}
     WHERE e.entry_date BETWEEN ? AND ? AND NOT ${isBroughtIn('e')} GROUP BY l.account_id`,
    [from, to],
  );
  const counts = new Map(entries.map(({ account_id, count }) => [account_id, minorColumn(count)]));
  // An account whose entries cancel out to zero is left out, although it has a count. The largest
  // expense comes first.
  return earnedAndSpent(call, periodSums(call, { from, to }))
    .running.filter(([, total]) => total !== 0n)
    .sort(([, one], [, other]) => Number(other - one))
    .map(([{ account }, total]) => ({
      account_id: account.id,
      category: account.name,
      count: Number(counts.get(account.id) ?? 0n),
      total: money(total),
    }));
}
