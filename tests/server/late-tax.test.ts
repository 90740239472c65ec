/*
 * Checks in which monthly return a tax counts when its entry is made after that month was filed.
 * Entries are posted, a filing is recorded through the stages of a compliance case, and returnOf
 * reads what each month's return then states. A late tax moves to the next month that isn't filed,
 * and a filed return keeps its figures. Some tests change the book's database during a restart, to
 * give it the state that an earlier release left.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { monthDays } from '../../packages/shared/calendar-day.ts';
import { openSqlite } from '../../server/sqlite.ts';
import { dice } from '../fakes/dice.ts';
import { type Answer, type Client, RefusedCall, test } from './harness.ts';
import { register } from './register.ts';

/**
 * Entries are dated in the first three months only. The later two are there to catch tax that has
 * moved on.
 */
const MONTHS = ['2025-12', '2026-01', '2026-02', '2026-03', '2026-04'];

/** What a return states. */
const returnOf = async (owner: Client, month: string) => {
  const { output, input, net_tax, reconciled, withheld } = await owner.get(`/reports/tax?month=${month}`);
  return { output, input, net_tax, reconciled, withheld: withheld.withheld };
};

/**
 * Files one month in two stages of a single case: prepared at revision 0, then filed at revision
 * 1. The digest names the working that the person saw and is the same in both stages, so nothing
 * may be entered between them.
 */
async function file(owner: Client, month: string) {
  const { start: period_start, end: period_end } = monthDays(month) ?? {};
  const { working_digest } = await owner.get(`/compliance/tax-working?from=${period_start}&to=${period_end}`);
  const data = { country_code: 'PK', period_start, period_end, working_digest };
  const filed = { ...data, filed_on: '2026-03-10', filing_reference: 'IRIS 1' };
  const stage = { case_id: randomUUID(), kind: 'filing_evidence' };
  // The index serves as the expected revision, so the order of the two states matters.
  for (const [expected_revision, state] of ['prepared', 'filed'].entries()) {
    await owner.post('/compliance/cases', {
      ...stage,
      id: randomUUID(),
      expected_revision,
      state,
      data: state === 'filed' ? filed : data,
    });
  }
}

// A fixed seed repeats the same steps, so a failure can be followed again.
test.for([7, 42])('whatever comes late, each tax is in exactly one return (seed %i)', async (seed, { server }) => {
  const { below, pick } = dice(seed);
  const owner = await server.signUp({ country_code: 'PK', currency: 'PKR' });
  await register(owner, { STD: '18', STDP: '18' }, '2025-12-01');
  const goods = { name: 'Rice', opening_qty: '999', purchase_price: '10', opening_date: '2025-12-01' };
  const { id: product_id } = await owner.post('/products', goods);
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Karim Mills' });
  const chart: Answer[] = await owner.get('/accounts');
  const [year] = await owner.get('/fiscal-periods');
  // The year is divided into months, as takeBackOfClosed closes and reopens a single one.
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  // Starting at 10 keeps the day at two digits, and the highest is meant to stay within February.
  const day = () => `${pick(MONTHS.slice(0, 3))}-${10 + below(18)}`;
  const price = () => `${100 + below(900)}.${10 + below(90)}`;
  const taxed = { tax_rate_ppm: 180_000, tax_code: 'STD' };
  const sales: string[] = [];

  // Returns a step rather than running one, so that bills and invoices can stand in the list
  // below. The paper is written first and then posted, since a draft alone isn't in the ledger.
  const paper = (kind: 'invoices' | 'bills', party_id: string, account: string) => async () => {
    const date = day();
    const account_id = chart.find(({ code }) => code === account)?.id;
    const item = { description: 'Rent', quantity: '1', unit_price: price(), tax_percent: '18', account_id };
    const { id } = await owner.post(`/${kind}`, { party_id, issue_date: date, due_date: date, items: [item] });
    await owner.post(`/${kind}/${id}/post`, {});
  };
  const setMonth = async (month: string, step: string, body: object = {}) => {
    const found = (await owner.get('/fiscal-periods')).find(
      ({ startDate, kind }: Answer) => kind === 'month' && startDate === `${month}-01`,
    );
    await owner.post(`/fiscal-periods/${found.id}/${step}`, body);
  };
  const filed = new Map<string, Answer>();
  const sell = async () => {
    const items = [{ product_id, qty: '2', unit_price: price(), ...taxed }];
    // The sale is remembered only once it was accepted, so later steps pick from sales that exist.
    sales.push((await owner.post('/sales', { customer_id, sale_date: day(), items })).id);
  };
  const takeBack = () => owner.post(`/sales/${pick(sales)}/reverse`, { reason: 'Typed wrongly' });
  const steps = [
    sell,
    takeBack,
    async function takeBackOfClosed() {
      const month = pick(MONTHS.slice(0, 3));
      await setMonth(month, 'close');
      // The month is reopened even when taking back is refused. Otherwise it would stay closed and
      // turn away the steps that follow.
      await takeBack().finally(() => setMonth(month, 'reopen', { reason: 'Something came late' }));
    },
    () => owner.post('/returns', { sale_id: pick(sales), return_date: day(), items: [{ product_id, qty: '1' }] }),
    () =>
      owner.post('/purchases', {
        supplier_id,
        purchase_date: day(),
        items: [{ product_id, qty: '1', unit_cost: price(), tax_rate_ppm: 180_000, tax_code: 'STDP' }],
      }),
    () => {
      const tax = { tax_amount: '9', tax_code: 'STDP' };
      return owner.post('/expenses', { expense_date: day(), amount: price(), ...tax, payment_method: 'cash' });
    },
    paper('bills', supplier_id, '6000'),
    paper('invoices', customer_id, '4000'),
    async function fileMonth() {
      const month = pick(MONTHS.slice(0, 2));
      // A month is filed once, so that its first statement stays the one to compare with.
      if (filed.has(month)) return;
      await file(owner, month);
      // What the return says right after filing is kept. No later step may change it.
      filed.set(month, await returnOf(owner, month));
    },
  ];
  // One sale has to exist before any step may pick one to take back or return.
  await sell();
  for (let step = 0; step < 45; step++) {
    await pick(steps)().catch((error: unknown) => {
      // A sale that was taken back before, or goods that came back.
      if (!(error instanceof RefusedCall) || error.status === 500) throw error;
    });
  }

  // Refusals are passed over in the loop, so this makes sure that at least one filing did take
  // place.
  expect(filed.size).toBeGreaterThan(0);
  // The month stands beside its figures, so that a failure names it.
  for (const [month, before] of filed) expect([month, await returnOf(owner, month)]).toEqual([month, before]);
  const returns = await Promise.all(MONTHS.map((month) => returnOf(owner, month)));
  expect(returns.map(({ reconciled }) => reconciled)).not.toContain(false);
  // Amounts are summed as whole hundredths, so the comparison isn't upset by binary fractions.
  const inReturns = returns.reduce((sum, { net_tax }) => sum + Math.round(100 * Number(net_tax)), 0);
  const accounts: Answer[] = (await owner.get('/ledger/trial-balance?as_of=2026-04-30')).rows;
  // Tax owed on 2100 less tax to be had back on 1300, as credits less debits. If the sum of the
  // returns equals it, no tax was left out and none counted twice.
  const onAccounts = accounts
    .filter(({ code }) => code === '2100' || code === '1300')
    .reduce((sum, { d, c }) => sum + Math.round(100 * (Number(c) - Number(d))), 0);
  expect(inReturns).toBe(onAccounts);
});

test('what is entered between preparing and filing counts where the person says that it was filed', async ({
  server,
}) => {
  // The four cases differ in whether the late sale was in the filed return, whether the working
  // was printed before it was recorded, and whether the book comes from an earlier release. A
  // value that isn't given counts as false.
  for (const [isIn, isPrintedBefore, isOfEarlierRelease] of [
    [true, false],
    [false, false],
    [false, true],
    [false, false, true],
  ]) {
    const owner = await server.signUp({ country_code: 'PK', currency: 'PKR' });
    await register(owner, { STD: '18' }, '2025-12-01');
    const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '10' });
    // Every sale is 100 at 18 percent and so brings 18.00 of tax, which lets the returns be read
    // as a number of sales.
    const items = [{ product_id, qty: '1', unit_price: '100', tax_rate_ppm: 180_000, tax_code: 'STD' }];
    const sell = (sale_date: string) => owner.post('/sales', { sale_date, items });
    const days = { period_start: '2026-02-01', period_end: '2026-02-28' };
    const digest = async () =>
      (await owner.get('/compliance/tax-working?from=2026-02-01&to=2026-02-28')).working_digest;
    const stage = { case_id: randomUUID(), kind: 'filing_evidence' };
    const record = (expected_revision: number, state: string, data: object) =>
      owner.post('/compliance/cases', { ...stage, id: randomUUID(), expected_revision, state, data });
    await sell('2026-02-10');
    // The digest is taken after the first sale alone, whenever it is recorded.
    const prepared = { country_code: 'PK', ...days, working_digest: await digest() };
    // What was printed is what is filed, whenever somebody records it.
    if (!isPrintedBefore) await record(0, 'prepared', prepared);
    if (isOfEarlierRelease) {
      const path = await server.bookOf(owner);
      // The database is opened and closed within the restart, so the server starts again with the
      // changed book.
      await server.restart(async () => {
        const book = openSqlite(path);
        book.run('DELETE FROM server_document_details WHERE id = ?', [prepared.working_digest]);
        // The clock of the tests stands still.
        book.exec('UPDATE server_compliance_versions SET created_at = (SELECT MAX(created_at) FROM journal_entries)');
        book.close();
      });
    }
    // Nobody is asked about what isn't in that return.
    await sell('2026-03-05');
    // This one falls within the prepared days and is what makes the filing ambiguous.
    await sell('2026-02-20');
    if (isPrintedBefore) await record(0, 'prepared', prepared);
    const filed = { ...prepared, filed_on: '2026-03-10', filing_reference: 'IRIS 1' };
    // The prepared digest no longer matches the days, and nobody has said which figures were
    // filed. The refusal leaves the case at revision 1, so the same revision serves again below.
    await expect(record(1, 'filed', filed)).rejects.toMatchObject({ status: 422, code: 'FILED_OTHERWISE' });
    expect(await returnOf(owner, '2026-02')).toMatchObject({ net_tax: '36.00' });
    // Sending the new digest says that the late sale was in the return. Sending the old one with
    // counts_later says that it was not.
    await record(1, 'filed', { ...filed, ...(isIn ? { working_digest: await digest() } : { counts_later: true }) });
    const taxes = await Promise.all(['2026-02', '2026-03'].map((month) => returnOf(owner, month)));
    // February has two sales and March one if it was in, and the reverse if it counts later. The
    // total is 54.00 either way.
    expect(taxes.map(({ net_tax }) => net_tax)).toEqual(isIn ? ['36.00', '18.00'] : ['18.00', '36.00']);
  }
});

test('only days that are over can be filed, and a filing that never was gives back what it had moved', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK', currency: 'PKR' });
  await register(owner, { STD: '18' }, '2025-12-01');
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '10' });
  const items = [{ product_id, qty: '1', unit_price: '100', tax_rate_ppm: 180_000, tax_code: 'STD' }];
  const sell = (sale_date: string) => owner.post('/sales', { sale_date, items });
  // Gives the net tax of the five months in the order of MONTHS, so a moved sale shows as 18 in
  // another place.
  const taxes = () => Promise.all(MONTHS.map(async (month) => Number((await returnOf(owner, month)).net_tax)));
  const days = { period_start: '2025-12-01', period_end: '2026-12-31' };
  const { working_digest } = await owner.get('/compliance/tax-working?from=2025-12-01&to=2026-12-31');
  const data = { country_code: 'PK', ...days, working_digest, filed_on: '2026-03-10', filing_reference: 'IRIS 1' };
  const stage = { case_id: randomUUID(), kind: 'filing_evidence' };
  const record = (expected_revision: number, state: string, more: object = {}) =>
    owner.post('/compliance/cases', {
      ...stage,
      id: randomUUID(),
      expected_revision,
      state,
      data: { ...data, ...more },
    });
  // Days that still run can be prepared; only filing them is refused.
  await record(0, 'prepared');
  await expect(record(1, 'filed')).rejects.toMatchObject({ code: 'PERIOD_RUNNING' });
  await sell('2026-01-10');
  // Meant was December alone.
  const wrong = { period_end: '2026-02-28' };
  // Other days need a digest of their own, so it is read again after the January sale.
  const { working_digest: since } = await owner.get('/compliance/tax-working?from=2025-12-01&to=2026-02-28');
  await record(1, 'filed', { ...wrong, working_digest: since });
  await sell('2026-02-10');
  await sell('2025-12-10');
  // January's sale was there before the filing and stays. Those dated February and December came
  // after it, and both count in March, the first month past the filed days.
  expect(await taxes()).toEqual([0, 18, 0, 36, 0]);
  // December is filed in a case of its own, which must outlast the withdrawal of the wrong one.
  await file(owner, '2025-12');
  await record(2, 'acknowledged', wrong);
  await record(3, 'withdrawn', wrong);
  // December was filed without it.
  expect(await taxes()).toEqual([0, 36, 18, 0, 0]);
  expect((await owner.get('/tax/location')).filed_returns).toEqual([{ from: '2025-12-01', to: '2025-12-31' }]);

  // Earlier releases took such days as filed, and what was sold on them with it.
  await sell('2026-03-05');
  const path = await server.bookOf(owner);
  await server.restart(async () => {
    const book = openSqlite(path);
    // Filed versions get the last day of the year, the March sale is marked as counting from 2027,
    // and the record of the migration is removed so that it runs again at the start.
    book.exec(`UPDATE server_compliance_versions SET data = json_set(data, '$.period_end', '2026-12-31') WHERE state = 'filed';
      INSERT INTO server_late_tax SELECT id, '2027-01-01' FROM journal_entries WHERE entry_date = '2026-03-05';
      DELETE FROM server_migrations WHERE id LIKE '%days that can be filed'`);
    book.close();
  });
  // The March sale counts in March again, and the other months are as they were.
  expect(await taxes()).toEqual([0, 36, 18, 18, 0]);
});

test('what an older backup lacks and is entered again stays in the return that was filed with it', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK', currency: 'PKR' });
  await register(owner, { STD: '18' }, '2025-12-01');
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '10' });
  const items = [{ product_id, qty: '1', unit_price: '100', tax_rate_ppm: 180_000, tax_code: 'STD' }];
  const sell = () => owner.post('/sales', { sale_date: '2026-02-10', items });
  // The backup is taken before the sale, so restoring it loses the sale that the return was filed
  // with.
  const backup = await owner.get('/backup');
  await sell();
  await file(owner, '2026-02');
  await owner.post('/backup/restore', { backup, confirm: true });
  await sell();
  // Elsewhere a sale entered after filing moves on to the next month. This one replaces what the
  // filed return already held, so it stays in February and March gets nothing.
  expect(await returnOf(owner, '2026-02')).toMatchObject({ net_tax: '18.00' });
  expect(await returnOf(owner, '2026-03')).toMatchObject({ net_tax: '0.00' });
});

test('a book of an earlier release keeps what was filed once more in that return, and has the rest in the next', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK', currency: 'PKR' });
  await register(owner, { STD: '18' }, '2025-12-01');
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '10' });
  const sell = (unit_price: string) => {
    const items = [{ product_id, qty: '1', unit_price, tax_rate_ppm: 180_000, tax_code: 'STD' }];
    return owner.post('/sales', { sale_date: '2026-02-10', items });
  };
  // The three sales bring 18, 36 and 54 of tax, so each sum tells which of them are in it.
  const first = await sell('100');
  await file(owner, '2026-02');
  const second = await sell('200');
  // The same month is filed a second time, in a new case, now with the second sale.
  await file(owner, '2026-02');
  await sell('300');
  const path = await server.bookOf(owner);
  await server.restart(async () => {
    const book = openSqlite(path);
    // The clock of the tests stands still.
    for (const [at, { id }] of [first, second].entries()) {
      book.run(
        `UPDATE server_compliance_versions SET created_at = (SELECT MAX(created_at) FROM journal_entries WHERE source_id = ?)
         WHERE case_id = (SELECT case_id FROM server_compliance_versions WHERE state = 'filed' ORDER BY seq LIMIT 1 OFFSET ?)`,
        [id, at],
      );
    }
    // Without the table and the record of its migration, the book has to work out the late tax
    // anew when the server starts.
    book.exec("DROP TABLE server_late_tax; DELETE FROM server_migrations WHERE id LIKE '%late tax'");
    book.close();
  });
  // February holds both filings' sales, 18 + 36 = 54. The third sale alone makes the 54 in March.
  expect(await returnOf(owner, '2026-02')).toMatchObject({ net_tax: '54.00' });
  expect(await returnOf(owner, '2026-03')).toMatchObject({ net_tax: '54.00' });
  // Devices know when it was posted, and not in which return it is.
  const { late_tax } = await owner.get('/tax/location');
  // The 54.00 is a credit on the tax account, hence the minus, and counts from the first day of
  // the month it moved to.
  expect(late_tax).toEqual([{ counts_on: '2026-03-01', code: '2100', net_minor: '-5400' }]);
});
