/*
 * Posts a pseudo-random quarter of trade to a server, pulls it to a device, and checks that the
 * statements of both give the same figures. The server's trial balance is the yardstick: sumsOf
 * reads it for a day, and the difference between two days is what an account moved in a period.
 * Amounts are compared as whole minor units with debits positive, so credit balances are negated
 * where a report prints them as positive. The postings have to be finished before the device
 * pulls. One seeded generator feeds both the trade and the periods, so an extra draw changes all
 * that is drawn after it.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { offlineEngine } from '../../../packages/database/engine.ts';
import { localAgingOfParties } from '../../../packages/database/reads/ageing-party.ts';
import { localFinancialReport } from '../../../packages/database/reads/ledger-report.ts';
import { canonicalReads } from '../../../public/local/canonical-reads.ts';
import { ledgerSummary } from '../../../public/services/ledger-summary-contract.ts';
import { dashboardExpenses } from '../../../public/services/reports/dashboard-expenses.ts';
import type { ReportRow } from '../../../public/shared/drawn-report.ts';
import { readCashFlow } from '../../../public/shared/journal-cash-flow.ts';
import { productIn } from '../../../public/shared/stock-lines.ts';
import { type Device, openBusiness } from '../../sync/appliers/devices.ts';
import { type Answer, type Client, RefusedCall } from '../harness.ts';
import { openShop } from './device.ts';
import { minorOf, shellReports } from './shell-reports.ts';

/** Another one is another year of trade. */
const SEED = Number(process.env.TRADE ?? 20260310);

/**
 * The random trade stops on this day in March, and postAhead posts after it, so reports as of this
 * day must leave those later entries out.
 */
const TODAY = '2026-03-10';

afterEach(() => void vi.unstubAllGlobals());

test.each(['PKR', 'KWD'])('after any trade in %s, all statements and a device agree', async (currency) => {
  const { owner, device } = await openBusiness(currency);
  const random = randomFrom(SEED);
  const { rice, buyer } = await openShop(owner);
  await trade(owner, random, { rice, buyer });
  await earnOtherwise(owner);
  await postAhead(owner, buyer);
  const till = device('till');
  // The device knows only what it pulls, so this comes after the last posting. A posting made
  // later would be on the server's side of the comparisons alone.
  await till.pull();
  // The group of the imported account is handed to the device's reports from here; for other codes
  // undefined leaves the choice to them.
  const groupOf = (code: string) => (code === ROOM.code ? ROOM.sub_classification : undefined);

  // Days run from 1 to 28, so the date exists in any month. The fixed zero before the month allows
  // only months of one digit.
  const dayIn = (month: number) => `2026-0${month}-${String(1 + random(28)).padStart(2, '0')}`;
  // The first period also takes in what is posted ahead for 16 March. The random ones go from one
  // month into the next, so their start can't fall after their end, and the last is a single day.
  const periods = [
    ['2026-01-01', '2026-12-31'],
    [dayIn(1), dayIn(2)],
    [dayIn(2), dayIn(3)],
    ['2026-03-10', '2026-03-10'],
  ] as const;
  for (const [from, to] of periods) {
    const balances = await sumsOf(owner, to);
    const before = await sumsOf(owner, dayBefore(from));
    // What moved is the closing balance less the balance of the day before the period. An account
    // missing from either trial balance counts as zero there.
    const moved = (id: string) => net(balances.get(id)) - net(before.get(id));
    const of = (...types: string[]) => [...balances.values()].filter(({ type }) => types.includes(type));
    const totalOf = (rows: readonly Answer[], read: (row: Answer) => bigint) =>
      rows.reduce((total, row) => total + read(row), 0n);
    const days = `from=${from}&to=${to}`;
    const openings = await broughtIn(owner, from, to);
    // Opening balances move an account without being earned. The 800 brought in on 6000 on 2
    // January is part of moved for the whole year, and is taken off again here.
    const earned = (id: string) => moved(id) - (openings.get(id) ?? 0n);

    const income = await owner.get(`/ledger/pl?${days}`);
    // Income stands as a credit and so is negative here: income of -500 and expense of 300 add up
    // to -200, and the minus sign makes that a profit of 200.
    const result = -totalOf(of('Income', 'Expense'), ({ id }) => earned(id));
    // The name is put beside the figure so that a failure says which account differs. Income is
    // negated, and expense on the next line is not.
    for (const row of income.groups.Income) expect([row.name, minor(row.amount)]).toEqual([row.name, -earned(row.id)]);
    for (const row of income.groups.Expense) expect([row.name, minor(row.amount)]).toEqual([row.name, earned(row.id)]);
    expect(minor(income.net)).toBe(result);
    expect(minor(income.income_total) - minor(income.expense)).toBe(result);

    // The names must stay in the order of the variables on the left. Only the trend is asked for
    // by month.
    const [summary, trend, customers, expenses] = await Promise.all(
      ['summary', 'trend', 'customers', 'expenses'].map((name) =>
        owner.get(`/reports/${name}?${days}${name === 'trend' ? '&g=month' : ''}`),
      ),
    );
    expect([summary.balanced, summary.net]).toEqual([true, income.net]);
    expect(minor(summary.revenue)).toBe(minor(income.summary.gross_sales) - minor(income.summary.returns));
    // Revenue is sales less returns, without other income. Adding other income has to give the
    // whole income side of the profit and loss statement.
    expect(minor(summary.revenue) + minor(summary.other_income)).toBe(minor(income.income_total));
    expect(minor(summary.profit)).toBe(minor(summary.revenue) - minor(summary.cogs));
    const other = income.groups.Income.filter(({ name }: Answer) => OTHER_INCOME.includes(name));
    expect(minor(summary.other_income)).toBe(totalOf(other, ({ amount }) => minor(amount)));
    expect([summary.cogs, summary.profit]).toEqual([income.summary.cogs, income.summary.gross_profit]);
    // The summary keeps the cost of goods sold apart from expenses, while the profit and loss
    // total holds both.
    expect(minor(summary.expenses) + minor(summary.cogs)).toBe(minor(income.expense));
    expect(totalOf(trend, ({ revenue }) => minor(revenue))).toBe(minor(summary.revenue));
    expect(totalOf(expenses, ({ total }) => minor(total))).toBe(minor(summary.expenses));
    const { rows: aged } = await owner.get(`/reports/customer-aging?as_of_date=${to}`);
    // What is due is a balance at the end of the period, so it is held against the ageing of that
    // day and not against the movement.
    expect(minor(summary.due)).toBe(totalOf(aged, ({ total }) => minor(total)));
    for (const { customer_id, due } of customers) {
      expect(due).toBe(aged.find((one: Answer) => one.customer_id === customer_id)?.total ?? due);
    }

    const sheet = await owner.get(`/ledger/balance-sheet?as_of=${to}`);
    const { A, LE, net: thisYear } = sheet.totals;
    const rows = Object.values(sheet.groups).flat() as Answer[];
    // The sheet prints liabilities and equity as positive credits. Turning their sign gives
    // debit-positive figures that can be compared with net.
    const debitOf = (row: Answer) => minor(row.balance) * (row.type === 'Asset' ? 1n : -1n);
    // An account may stand on both sides, with those who owe and those who are owed.
    for (const { id } of rows) {
      const own = rows.filter((row) => row.id === id);
      expect(totalOf(own, debitOf)).toBe(net(balances.get(id)));
    }
    const assets = totalOf(sheet.groups.Asset, debitOf);
    expect([sheet.balanced, minor(A), minor(LE)]).toEqual([true, assets, assets]);
    // The sheet's own result runs from the start of its fiscal period, not from the start of the
    // period under test, so it needs a profit and loss statement of its own.
    const year = await owner.get(`/ledger/pl?from=${sheet.period_start}&to=${to}`);
    expect(thisYear).toBe(year.net);

    const journal = await owner.get(`/reports/journal-lines?${days}`);
    expect(journal.total_debit).toBe(journal.total_credit);
    for (const { id, code, name } of balances.values()) {
      const lines = journal.lines.filter((line: Answer) => line.account_code === code);
      // The lines of an account in the period, debits less credits, must add up to the change
      // between the two trial balances.
      const posted = totalOf(lines, ({ debit, credit }) => minor(debit) - minor(credit));
      expect([name, posted]).toEqual([name, moved(id)]);
      const ledger = await owner.get(`/ledger/gl/${id}?${days}`);
      const { closing_balance } = ledger.totals;
      expect([name, minor(ledger.opening_balance), minor(closing_balance)]).toEqual([
        name,
        net(before.get(id)),
        net(balances.get(id)),
      ]);
      // The running balance of the last row must end at the closing balance. With no rows the
      // closing balance stands in for it, and the row count of 0 is what gets checked.
      expect([ledger.rows.length, ledger.rows.at(-1)?.balance ?? closing_balance]).toEqual([
        lines.length,
        closing_balance,
      ]);
    }

    const { current, review_digest } = await owner.get(`/reports/financial-statements?${days}`);
    const { balance_sheet: position, equity_changes: equity, cash_flow: cash } = current;
    // These are compared as the strings the server sent, so the number of decimals must agree as
    // well as the value.
    expect([position.total_assets, position.retained_for_period]).toEqual([A, income.net]);
    expect(minor(position.total_assets)).toBe(minor(position.total_liabilities) + minor(position.total_equity));
    // Equity in total is its listed accounts plus the result of the period, which is kept apart
    // from them.
    expect(minor(position.total_equity)).toBe(
      totalOf(position.equity, ({ amount }) => minor(amount)) + minor(position.retained_for_period),
    );
    expect(BigInt(equity.closing_minor)).toBe(minor(position.total_equity));
    // The two accounts that the cash flow statement counts as money; its opening and closing must
    // equal their joint balance.
    const money = of('Asset').filter(({ code }) => ['1000', '1010'].includes(code));
    expect([cash.opening_minor, cash.closing_minor].map(BigInt)).toEqual([
      // What the business began its book with was there before: nobody has paid it.
      totalOf(money, ({ id }) => net(before.get(id)) + (openings.get(id) ?? 0n)),
      totalOf(money, net),
    ]);
    const bands = [cash.operating, cash.investing, cash.financing];
    // Inflows less outflows over the three bands have to explain the whole change in money.
    expect(totalOf(bands, (band) => BigInt(band.inflowMinor) - BigInt(band.outflowMinor))).toBe(
      BigInt(cash.net_change_minor),
    );
    // Both reports are asked for the same days, and the digest must be the same in each.
    expect((await owner.get(`/reports/statement-notes?${days}`)).review_digest).toBe(review_digest);

    const report = localFinancialReport(till.db, currency, { from, to }, groupOf);
    expect([report.balanced, BigInt(report.netMinor)]).toEqual([true, result]);
    expect([report.revenueMinor, report.otherIncomeMinor].map(BigInt)).toEqual(
      [summary.revenue, summary.other_income].map(minor),
    );
    // The order counts here too: sumsOf keeps the server's row order in its map, and the device
    // must list the accounts in that same order.
    expect(report.rows.map(({ id, debitMinor, creditMinor }) => [id, debitMinor, creditMinor])).toEqual(
      [...balances.values()].map(({ id, d, c }) => [id, String(minor(d)), String(minor(c))]),
    );
    const own = readCashFlow({ db: till.db, identity: till.identity }, { from, to });
    expect([own.openingMinor, own.closingMinor].map(String)).toEqual([cash.opening_minor, cash.closing_minor]);
  }

  // The reports that the shell makes of the same book.
  const today = TODAY;
  const report = shellReports(till, await owner.get('/accounts'), today);
  const all = await sumsOf(owner, today);
  const trial = report('tb');
  for (const { name, code, net_debit, net_credit } of all.values()) {
    const [side = 0n, other = 0n] = [net_debit, net_credit].map(minor);
    // The first cell after the code is skipped, and the debit and credit follow it. An account the
    // shell does not list is expected to have zero on both sides.
    expect([name, trial.figures(code)?.slice(1) ?? [0n, 0n]]).toEqual([name, [side, other]]);
  }
  expect(trial.warnings).toEqual([]);

  const result = await owner.get(`/ledger/pl?from=2026-01-01&to=${today}`);
  const profit = report('pl');
  const [earned, gross] = ['Net Profit', 'Gross Profit'].map((name) => profit.figures(name)?.[0]);
  // The shell prints the cost of goods sold as a deduction, so its figure is the negative of the
  // server's.
  expect([earned, profit.figures('Cost of Goods Sold')?.[0]]).toEqual([minor(result.net), -minor(result.summary.cogs)]);
  expect(gross).toBe(minor(result.summary.gross_profit));

  // What the dashboard shows of the same books, online and offline.
  const { revision, source, ...spent } = dashboardExpenses.read(
    await owner.get(`/reports/expense-breakdown?as_of=${today}`),
    currency,
  ) as Answer;
  const own = dashboardExpenses.local(
    canonicalReads(offlineEngine, () => till),
    currency,
    today,
    groupOf,
  );
  // The two sources are named differently, so source is blanked on both sides; toEqual passes over
  // undefined keys and compares the rest.
  expect([source, { ...own, source: undefined }]).toEqual(['ledger', { ...spent, source: undefined }]);
  expect([spent.net_profit_minor, BigInt(spent.gross_profit_minor)]).toEqual([String(minor(result.net)), gross]);
  // Starting at year 1 takes in the whole book. The profit can still equal the one from 1 January
  // 2026, because the test dates nothing earlier.
  const summary = await owner.get(`/reports/ledger-summary?from=0001-01-01&to=${today}`);
  expect(ledgerSummary.readable(summary, currency)).toBe(true);
  expect([summary.net_profit, summary.cogs, summary.balanced]).toEqual([result.net, result.summary.cogs, true]);
  for (const account of spent.accounts) {
    // The small limit forces paging: an account with five postings needs two pages. The revision
    // from the first read goes with each request, so the pages are asked of the same state of the
    // book as the totals.
    const query = `as_of=${today}&account_id=${account.id}&expected_revision=${revision}&limit=3`;
    const posted: Answer[] = [];
    // The cursor starts at '0', and each page gives the next one until it is null. The pages are
    // added up only after the last.
    for (let after: string | null = '0'; after !== null; ) {
      const page = await owner.get(`/reports/expense-breakdown?${query}&after=${after}`);
      posted.push(...page.transactions);
      after = page.next_cursor;
    }
    const total = posted.reduce((sum, line) => sum + BigInt(line.debit_minor) - BigInt(line.credit_minor), 0n);
    expect([account.name, String(total)]).toEqual([account.name, account.total_minor]);
  }

  const sheet = report('bs');
  const { totals, groups } = await owner.get(`/ledger/balance-sheet?as_of=${today}`);
  expect([sheet.warnings, sheet.figures('Total Assets')?.[0], sheet.figures('Liabilities + Equity')?.[0]]).toEqual([
    [],
    minor(totals.A),
    minor(totals.LE),
  ]);
  for (const { name, balance } of [...groups.Asset, ...groups.Liability, ...groups.Equity]) {
    // An account that the shell leaves off its sheet counts as 0n, so it passes only if the
    // server's balance is zero.
    expect([name, sheet.figures(name)?.[0] ?? 0n]).toEqual([name, minor(balance)]);
  }

  // The shell's cash flow is made for the month 'March 2026', so the server is asked from the
  // first of March.
  const { current } = await owner.get(`/reports/financial-statements?from=2026-03-01&to=${today}`);
  const cash = report('cf');
  expect([cash.warnings, cash.figures('Closing cash and bank')?.[2]]).toEqual([
    [],
    BigInt(current.cash_flow.closing_minor),
  ]);

  const ledger = report('gl');
  // Pairs the last cell of each total row with the last cell of the row above it: the running
  // balance must arrive at the printed closing.
  const closings = ledger.rows.flatMap(({ c, k }, at) =>
    k === 'total' ? [[c.at(-1), ledger.rows[at - 1]?.c.at(-1)]] : [],
  );
  // One total row is expected for each account of the trial balance; without this count, a ledger
  // with no totals would pass the loop below.
  expect(closings.length).toBe(all.size);
  for (const [closing, last] of closings) expect(last).toBe(closing);

  const tax = report('tax-sum');
  const [payable, receivable] = ['2100', '1300'].map((code) => net([...all.values()].find((one) => one.code === code)));
  // Both balances are debit-positive, so a credit of 900 on 2100 is -900. With a debit of 250 on
  // 1300 the figure is 900 - 250 = 650 payable.
  expect(tax.figures('Balance payable per ledger (2100 less 1300)')?.[2]).toBe(-(payable ?? 0n) - (receivable ?? 0n));

  await compareDocuments(owner, till, all);
});

/**
 * The summary's other income is checked against the accounts with these names. The last one must
 * match the name in ROOM.
 */
const OTHER_INCOME = [
  'Discount Received',
  'Bank Interest Income',
  'Other Income',
  'Gain or Loss on Asset Disposal',
  'Room let',
];

const ROOM = { code: '4400', name: 'Room let', type: 'Income', sub_classification: 'Other Income' };

/** A van is sold at a loss, and a room let: neither is revenue. */
async function earnOtherwise(owner: Client) {
  // The account is imported before the list is read, because idOf needs the id that the server
  // gives it.
  await owner.post('/import/accounts', { rows: [ROOM] });
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one: Answer) => one.code === code).id;
  // Both entries fall on the single-day period, so that period has movement whatever the seed
  // draws. The 350.5 is written with fewer decimals than the server returns.
  for (const [debit, credit, amount] of [
    [idOf('4950'), idOf('1500'), '11428.58'],
    [idOf('1000'), idOf(ROOM.code), '350.5'],
  ]) {
    const lines = [
      { account_id: debit, debit: amount },
      { account_id: credit, credit: amount },
    ];
    await owner.post('/journal', { entry_date: '2026-03-10', lines });
  }
}

/** What is dated for payday is posted before it: no figure of today has it, nor on an account that had nothing yet. */
async function postAhead(owner: Client, buyer: string) {
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one: Answer) => one.code === code).id;
  // The debit of 900 equals the credits of 300 and 600. Account 2100 also feeds the tax report, so
  // an entry taken too early would show there.
  const lines = [
    { account_id: idOf('6000'), debit: '900' },
    { account_id: idOf('1590'), credit: '300' },
    { account_id: idOf('2100'), credit: '600' },
  ];
  await owner.post('/journal', { entry_date: '2026-03-16', lines });
  await owner.post('/payments', { party_id: buyer, amount: '5', payment_date: '2026-03-16' });
}

const totalIn = (documents: readonly Answer[], field: string) =>
  documents.reduce((sum, document) => sum + minor(document[field]), 0n);

/** What was bought and sold, what is owed, and what the stock is worth: by the server's lists and its ledger. */
async function compareDocuments(owner: Client, till: Device, all: ReadonlyMap<string, Answer>) {
  const accounts = await owner.get('/accounts');
  const report = shellReports(till, accounts, TODAY);
  const sold = (await owner.get('/sales')).filter(({ status }: Answer) => status !== 'void');
  const [gross, taxes] = ['total', 'tax_amount_exact'].map((field) => totalIn(sold, field)) as [bigint, bigint];
  // The cells after the label are the number of sales, the gross, the tax and the net. The count
  // has no decimals, so it reads as a plain whole number.
  expect(report('sale-sum').figures('Total')).toEqual([BigInt(sold.length), gross, taxes, gross - taxes]);
  expect(report('sale-cust').figures('Total')?.slice(0, 2)).toEqual([BigInt(sold.length), gross]);
  const items = report('sale-item');
  expect([items.warnings, items.figures('Total')?.[1]]).toEqual([[], gross - taxes]);
  // Rows with a kind, such as totals and warnings, are skipped, so the plain rows are added up
  // independently of the printed total. The column counts from the start of the row, while figures
  // counts from after the label: column 2 here is index 1 there.
  const columnOf = (rows: readonly ReportRow[], at: number) =>
    rows.filter(({ k }) => !k).reduce((sum, { c }) => sum + minorOf(String(c[at])), 0n);
  expect(columnOf(items.rows, 2)).toBe(gross - taxes);

  const balanceOf = (code: string) => net([...all.values()].find((one) => one.code === code));
  // Credits on 2150 and 2170 lower what customers owe: 500 on 1100 with credits of 120 and 30
  // leaves 350.
  const debtors = balanceOf('1100') + balanceOf('2150') + balanceOf('2170');
  for (const [key, owed] of [
    ['ar-age', debtors],
    ['ap-age', -balanceOf('2000')],
  ] as const) {
    const ageing = report(key);
    expect([key, ageing.figures('Total')?.[4]]).toEqual([key, owed]);
    expect(columnOf(ageing.rows, 5)).toBe(owed);
    const side = key === 'ar-age' ? 'customer' : 'supplier';
    for (const day of ['2026-01-31', '2026-02-14', TODAY]) {
      const { rows } = await owner.get(`/reports/${side}-aging?as_of_date=${day}`);
      const own = localAgingOfParties(till.db, side === 'customer', day, till.identity.functionalCurrency);
      // The device also returns parties whose bands are all '0', which the server's list does not
      // have, so they are dropped before counting.
      const known = [...own].filter(([, bands]) => bands.some((band) => band !== '0'));
      expect(rows.length).toBe(known.length);
      for (const row of rows) {
        // This relies on the order of the fields in the answer: id, name, the bands, and the total
        // last. The total is cut off for the device, which gives bands only.
        const [id, name, ...amounts] = Object.values<string>(row);
        const bands = amounts.slice(0, -1).map(minor);
        expect([name, day, bands.map(String)]).toEqual([name, day, own.get(id ?? '')]);
        // The shell's report was made for TODAY alone, so the earlier days are compared only
        // between server and device.
        if (day === TODAY) expect([name, ageing.figures(name ?? '')]).toEqual([name, amounts.map(minor)]);
      }
    }
  }
  const bought = (await owner.get('/purchases')).filter(({ status }: Answer) => status !== 'void');
  expect(report('pur-sum').figures('Total')).toEqual([
    BigInt(bought.length),
    totalIn(bought, 'total'),
    -balanceOf('2000'),
  ]);
  const { totals: stock, items: lines } = await owner.get('/reports/inventory?items=lines');
  // Each inventory line is a text that holds its product, and productIn reads out the key under
  // which the valuation keeps it.
  const valued = new Map<string, string>(lines.map((line: string) => [productIn(line), line]));
  const valuation = { at: '12:00', total: stock.cost_value, units: stock.units_exact, items: valued };
  const worth = shellReports(till, accounts, TODAY, {}, { valuation })('stk-val');
  // The stock report must come to the balance of 1200, which ties the valuation by product to the
  // ledger.
  expect([worth.warnings, worth.figures('Total')?.[3]]).toEqual([[], balanceOf('1200')]);
}

/** A quarter of a small shop: January is closed, and the tax changes in March. */
async function trade(
  owner: Client,
  random: (below: number) => number,
  { rice, buyer }: Record<'rice' | 'buyer', string>,
) {
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one: Answer) => one.code === code).id;
  const { id: mill } = await owner.post('/suppliers', { name: 'Ravi Mills', opening_balance: '70.25' });
  // The March rate of 17 is the one that the shell's reports are given. Prices before March have
  // the tax added, and from March it is contained in them.
  for (const [rate_percent, valid_from, mode] of [
    ['18', '2026-01-01', 'exclusive'],
    ['17', '2026-03-01', 'inclusive'],
  ]) {
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent, valid_from, mode });
  }
  // The business began earlier in its year, with another program.
  const opened = [
    { account_id: idOf('1000'), debit: '5000' },
    { account_id: idOf('6000'), debit: '800' },
    { account_id: idOf('4000'), credit: '2300.50' },
    { account_id: idOf('3000'), credit: '3499.50' },
  ];
  // The lines balance: 5000 + 800 on the debit side, 2300.50 + 3499.50 on the credit side, 5800
  // each.
  await owner.post('/opening-balances', { entry_date: '2026-01-02', lines: opened });

  const [sales, purchases]: string[][] = [[], []];
  const price = () => `${1 + random(300)}.${String(random(100)).padStart(2, '0')}`;
  // A whole number from 1 to 5 with a quarter step behind it: draws of 2 and 3 give '3.75'.
  const qty = () => `${1 + random(5)}.${random(4) * 25}`;
  const keep = (list: string[] | undefined, { id }: Answer) => void list?.push(id);
  // With an empty list random(0) is NaN, no entry is found, and 'none' goes to the server as an
  // id. Such a deed can be refused, which the loop below allows for.
  const one = (list: string[] | undefined) => list?.[random(list.length)] ?? 'none';
  type Deed = (day: string) => Promise<unknown>;
  const sell: Deed = async (sale_date) => {
    const terms = random(2) ? { customer_id: buyer, payment_method: 'credit' } : { payment_method: 'cash' };
    const items = [{ product_id: rice, qty: qty(), unit_price: price() }];
    // The id is kept only once the server has accepted the sale, because a refusal throws before
    // keep is called. Later returns and reversals therefore draw from real sales.
    keep(sales, await owner.post('/sales', { ...terms, sale_date, items, discount: random(2) ? '0.35' : '0' }));
  };
  const buy: Deed = async (purchase_date) => {
    const items = [{ product_id: rice, qty: qty(), unit_cost: price() }];
    keep(purchases, await owner.post('/purchases', { supplier_id: mill, purchase_date, items }));
  };
  // Repeating an entry raises its chance: of 16 deeds four are sales and two are purchases, so a
  // quarter of the draws sell something.
  const deeds: readonly Deed[] = [
    ...[sell, sell, sell, sell, buy, buy],
    (return_date) =>
      owner.post('/returns', { sale_id: one(sales), return_date, items: [{ product_id: rice, qty: '0.5' }] }),
    (return_date) =>
      owner.post('/purchase-returns', {
        purchase_id: one(purchases),
        return_date,
        items: [{ product_id: rice, qty: '0.5' }],
      }),
    () => owner.post(`/sales/${one(sales)}/reverse`, { reason: 'Wrong price' }),
    () => owner.post(`/purchases/${one(purchases)}/reverse`, { reason: 'Wrong price' }),
    (payment_date) => owner.post('/payments', { party_id: buyer, amount: price(), payment_date }),
    (payment_date) =>
      owner.post('/payments', { party_id: buyer, amount: price(), payment_date, accounting_treatment: 'advance' }),
    () => owner.post('/credit-notes', { party_id: buyer, amount: price(), reason: 'Late delivery' }),
    (payment_date) =>
      owner.post('/payments', { party_id: mill, direction: 'disbursement', amount: price(), payment_date }),
    (expense_date) => owner.post('/expenses', { amount: price(), payment_method: 'cash', expense_date }),
    (entry_date) => {
      // The price is drawn once and used on both sides; a second draw would leave the entry out of
      // balance.
      const amount = price();
      const lines = [
        { account_id: idOf(['1000', '1500', '6000'][random(3)] ?? ''), debit: amount },
        { account_id: idOf(['3000', '4900', '1010'][random(3)] ?? ''), credit: amount },
      ];
      return owner.post('/journal', { entry_date, lines });
    },
  ];

  let refused = 0;
  for (const [month, days] of [
    ['01', 28],
    ['02', 28],
    ['03', 10],
  ] as const) {
    for (let at = 0; at < 25; at += 1) {
      const deed = deeds[random(deeds.length)];
      try {
        // March offers only days 1 to 10, so no dated deed falls after TODAY.
        await deed?.(`2026-${month}-${String(1 + random(days)).padStart(2, '0')}`);
      } catch (error) {
        // Such as a return of more than was sold.
        if (!(error instanceof RefusedCall) || error.status >= 500) throw error;
        refused += 1;
      }
    }
    // January is closed after its own deeds and before those of February. The months of the year
    // have to be created first, since January is looked up among them.
    if (month !== '01') continue;
    const [year] = await owner.get('/fiscal-periods');
    await owner.post(`/fiscal-periods/${year.id}/months`, {});
    const january = (await owner.get('/fiscal-periods')).find(
      (one: Answer) => one.start_date === '2026-01-01' || one.startDate === '2026-01-01',
    );
    await owner.post(`/fiscal-periods/${january.id}/close`, {});
    // Shows that the closing took effect. The attempt also draws from the generator, so removing
    // it would change the trade of the later months.
    await expect(sell('2026-01-20')).rejects.toMatchObject({ code: 'PERIOD_CLOSED' });
  }
  // Of the 75 deeds at least 51 must go through; otherwise the statements could agree on a nearly
  // empty book.
  expect(refused).toBeLessThan(25);
}

/**
 * The rows are keyed by account id and keep the server's order. Each trial balance read through
 * here is also checked to balance.
 */
async function sumsOf(owner: Client, day: string): Promise<Map<string, Answer>> {
  const { rows, balanced } = await owner.get(`/ledger/trial-balance?as_of=${day}`);
  expect(balanced).toBe(true);
  return new Map(rows.map((row: Answer) => [row.id, row]));
}

/** What came with opening balances was not earned in the period. */
async function broughtIn(owner: Client, from: string, to: string): Promise<Map<string, bigint>> {
  const entries = await owner.get('/journal?source_type=opening_balance');
  const openings = new Map<string, bigint>();
  for (const { id, date } of entries) {
    // Dates written as year, month and day sort as text, so plain comparison works. Both ends
    // belong to the period.
    if (date < from || date > to) continue;
    const { lines } = await owner.get(`/journal/${id}`);
    for (const { account_id, debit, credit } of lines) {
      openings.set(account_id, (openings.get(account_id) ?? 0n) + minor(debit) - minor(credit));
    }
  }
  return openings;
}

/** Amounts come with all the decimals of their currency: a dinar has three. */
const minor = (amount: string) => BigInt(amount.replace('.', ''));
/**
 * Debit less credit: '120.00' and '45.50' give 7450n. A missing row gives 0n, so callers can pass
 * the result of a lookup directly.
 */
const net = (row: Answer) => (row ? minor(row.d) - minor(row.c) : 0n);
/**
 * A bare date is parsed as UTC and written back as UTC, so the local time zone can't shift it:
 * '2026-03-01' gives '2026-02-28'.
 */
const dayBefore = (day: string) => new Date(Date.parse(day) - 86_400_000).toISOString().slice(0, 10);

/** Whole numbers below a limit, the same for the same seed. */
function randomFrom(seed: number): (below: number) => number {
  let state = seed;
  return (below) => {
    // Math.imul keeps the low 32 bits exactly, where an ordinary product could pass the range of
    // exact numbers. The mask then leaves a state that is never negative.
    state = (Math.imul(state, 1_103_515_245) + 12_345) & 0x7fffffff;
    // The lowest eight bits are dropped because in a generator of this kind they repeat after
    // short cycles. The result runs from 0 to below - 1.
    return (state >>> 8) % below;
  };
}
