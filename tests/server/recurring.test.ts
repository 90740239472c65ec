/*
 * Moves a test server's clock forward by hand and checks on which days recurring journal entries,
 * expenses and drafts of invoices and bills come about. The clock starts at 2026-03-10, and the
 * dates in the tests are counted from there. Recurring journal entries are posted when somebody
 * next asks the server for something, whereas expenses and drafts need a run or generate call that
 * carries the revision last read. Each test signs up its own owner, so the tests share helpers but
 * no records.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { readExpenseSchedule } from '../../public/modules/recurring-expenses/schedule-row.ts';
import {
  confirmRecurringTerms,
  recurringDetail,
  recurringList,
} from '../../public/services/recurring-billing-values.ts';
import { type Answer, type Client, type TestServer, test } from './harness.ts';
import { balances, proved, shown } from './proved.ts';

/**
 * Switches the module on before anything is planned. The accounts are read once, so account knows
 * the codes that exist at that moment and gives undefined for one that a test adds later.
 */
async function openOffice(server: TestServer) {
  const owner = await server.signUp({ currency: 'PKR' });
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const accounts: Answer[] = await owner.get('/accounts');
  const account = (code: string) => accounts.find((one) => one.code === code)?.id;
  // The terms are spread last, so a test can add max_runs or replace the amount. Each plan debits
  // 6000, which makes the balance of that account a count of the runs of all plans together.
  const plan = (title: string, frequency: string, next_run_date: string, terms = {}) =>
    proved(owner, '/recurring', {
      id: randomUUID(),
      title,
      frequency,
      next_run_date,
      amount: '100',
      currency: 'PKR',
      debit_account_id: account('6000'),
      credit_account_id: account('1000'),
      ...terms,
    });
  return { owner, plan, account };
}

/** The days on which a schedule was posted, the first one first. */
const daysOf = async (owner: Client, title: string): Promise<string[]> =>
  (await owner.get('/journal?source_type=recurring_journal&limit=500'))
    .filter(({ memo }: Answer) => memo.startsWith(title))
    .map(({ entry_date }: Answer) => entry_date)
    .reverse();

/**
 * A year and its first month start on the same day, so the start alone doesn't tell them apart and
 * the year is left out by its kind. The tests post to the year's months route first, since there
 * is no month to find before that.
 */
const periodOf = async (owner: Client, start: string) =>
  (await owner.get('/fiscal-periods')).find((one: Answer) => one.kind !== 'year' && one.startDate === start);

test('what comes again is posted once, on its day, through a whole year', async ({ server }) => {
  // From 2026-03-10 this leads to the last day of 2027. The year after it has a 29 February, so a
  // schedule on the 31st meets months of 31, 30 and 29 days.
  server.pass({ days: 661 });
  expect(server.now().toISOString().slice(0, 10)).toBe('2027-12-31');
  const { owner, plan } = await openOffice(server);
  await plan('Rent', 'Monthly', '2027-12-31');
  await plan('Loan', 'Monthly', '2028-01-29', { max_runs: 3 });
  await plan('Licence', 'Quarterly', '2028-02-29');
  const { id: cleaning } = await plan('Cleaning', 'Weekly', '2028-01-03');
  // 2028 is a leap year, so 366 steps end on 2028-12-31.
  for (let day = 1; day <= 366; day += 1) {
    server.pass({ days: 1 });
    // Whatever is opened first posts what is due, also after the server has stood still.
    if (day === 150) await server.restart();
    // Many due days pass without a visit, yet the entry has to bear the due day and not the day of
    // the visit. Day 366 is divisible by 3, so the last visit falls on 2028-12-31 and brings that
    // day's rent.
    if (day % 3 === 0) await owner.get('/auth/me');
    // Day 20 is 2028-01-20 and day 60 is 2028-02-29. The first toggle pauses Cleaning and the
    // second resumes it, so the six Mondays from 24 January to 28 February are left out and 6
    // March is the next one.
    if (day === 20 || day === 60) await owner.post(`/recurring/${cleaning}/toggle`);
  }
  // A shorter month takes its last day, but the 31st is kept in mind: 2028-02-29 is followed by
  // 2028-03-31, not by 2028-03-29.
  expect(await daysOf(owner, 'Rent')).toEqual([
    ...['2027-12-31', '2028-01-31', '2028-02-29', '2028-03-31', '2028-04-30', '2028-05-31', '2028-06-30'],
    ...['2028-07-31', '2028-08-31', '2028-09-30', '2028-10-31', '2028-11-30', '2028-12-31'],
  ]);
  expect(await daysOf(owner, 'Loan')).toEqual(['2028-01-29', '2028-02-29', '2028-03-29']);
  expect(await daysOf(owner, 'Licence')).toEqual(['2028-02-29', '2028-05-29', '2028-08-29', '2028-11-29']);
  const weeks = await daysOf(owner, 'Cleaning');
  expect(weeks.slice(0, 5)).toEqual(['2028-01-03', '2028-01-10', '2028-01-17', '2028-03-06', '2028-03-13']);
  // From 2028-01-03 to 2028-12-25 there are 52 Mondays, and 46 remain without the six of the
  // pause.
  expect(weeks).toHaveLength(46);
  // The runs of the four plans add up to 66, which makes 6600.00; a run posted twice would show
  // here even if its memo were another.
  expect(await balances(owner, '6000')).toEqual([`${(13 + 3 + 4 + 46) * 100}.00`]);
  expect((await owner.get('/recurring')).executed).toEqual([]);
});

test('a closed month stays as it is, and a run is posted once however often somebody asks', async ({ server }) => {
  const { owner, plan } = await openOffice(server);
  const { id } = await plan('Rent', 'Monthly', '2026-03-31');
  const stays = await plan('Old', 'Monthly', '2026-04-05', { amount: '7' });
  const [year] = await owner.get('/fiscal-periods');
  // Once the year is divided into months, March can be closed while April stays open.
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  await owner.post(`/fiscal-periods/${(await periodOf(owner, '2026-03-01')).id}/close`, {});
  // It is now 2026-04-03. The rent of 31 March can't be posted in the closed month, so it bears 1
  // April, the first open day after it. The next run still counts from the planned day and comes
  // on 30 April.
  server.pass({ days: 24 });
  const { rows } = await owner.get('/recurring');
  expect(await daysOf(owner, 'Rent')).toEqual(['2026-04-01']);
  expect(rows.find((row: Answer) => row.id === id)).toMatchObject({ next_run_date: '2026-04-30', run_count: 1 });

  const seen = { run_date: '2026-04-30' };
  // The run_date says which run is meant. This one is posted on 3 April, ahead of its day, and the
  // same request again gives back the same entry instead of going on to the run of May.
  const first = await owner.post(`/recurring/run-now/${id}`, seen);
  expect(await owner.post(`/recurring/run-now/${id}`, seen)).toMatchObject({ entry_id: first.entry_id });
  // Left out since the list was shown: what comes after it isn't meant.
  const skipped = owner.post(`/recurring/run-now/${id}`, { run_date: '2026-04-29' });
  await expect(skipped).rejects.toMatchObject({ code: 'RECORD_CHANGED' });
  expect(await daysOf(owner, 'Rent')).toEqual(['2026-04-01', '2026-04-03']);

  // Old would first be due on 5 April, two days from now. Deleting it a second time has to go
  // through as well.
  await owner.delete(`/recurring/${stays.id}`);
  await owner.delete(`/recurring/${stays.id}`);
  // This is 30 April, the day of the run that was posted ahead, so Rent still has two entries.
  server.pass({ days: 27 });
  expect(await daysOf(owner, 'Old')).toEqual([]);
  expect(await daysOf(owner, 'Rent')).toHaveLength(2);

  // No day is open for it yet: it stays due, and the list says why.
  await owner.post(`/fiscal-periods/${(await periodOf(owner, '2026-04-01')).id}/close`, {});
  // Today is 30 April in a month that has just been closed, and May has not begun. One day later
  // the run can be posted on 1 May, while the next one keeps to 30 April.
  const late = await plan('Late', 'Yearly', '2026-04-30');
  const listed = async () => (await owner.get('/recurring')).rows.find((row: Answer) => row.id === late.id);
  expect(await listed()).toMatchObject({ run_count: 0, problem: expect.stringContaining('are closed') });
  server.pass({ days: 1 });
  expect(await listed()).toMatchObject({ run_count: 1, problem: null, next_run_date: '2027-04-30' });
});

test('rent that was posted ahead and taken back comes on its day, and what was posted meanwhile does not come twice', async ({
  server,
}) => {
  const { owner, plan } = await openOffice(server);
  const { id } = await plan('Rent', 'Monthly', '2026-04-05', { max_runs: 3 });
  const runNow = (run_date: string) => owner.post(`/recurring/run-now/${id}`, { run_date });
  // All three runs are posted on 2026-03-10, ahead of their days, and together they reach
  // max_runs.
  const april = await runNow('2026-04-05');
  const may = await runNow('2026-05-05');
  const june = await runNow('2026-06-05');
  // Only May still counts after this, so run_count falls to 1 and the schedule goes back to its
  // earliest open day, 2026-04-05, although June was taken back first.
  for (const { entry_id } of [june, april]) await owner.post(`/journal/${entry_id}/reverse`, {});
  expect((await owner.get('/recurring')).rows).toMatchObject([
    { next_run_date: '2026-04-05', run_count: 1, status: 'active' },
  ]);
  // Four steps of 28 days give looks on 7 April, 5 May, 2 June and 30 June, so both April's and
  // June's runs are noticed after their day.
  for (let month = 0; month < 4; month += 1) {
    server.pass({ days: 28 });
    await owner.get('/recurring');
  }
  const days = await daysOf(owner, 'Rent');
  // The filter drops what was posted ahead, which bears the first day. May is missing because its
  // entry still stands.
  expect(days.filter((day) => day > '2026-03-10')).toEqual(['2026-04-05', '2026-06-05']);
  // What its own day has brought stays taken back.
  const [last] = await owner.get('/journal?source_type=recurring_journal&limit=1');
  // The journal lists the newest entry first, as daysOf relies on too, so this is the run of 5
  // June.
  await owner.post(`/journal/${last.id}/reverse`, {});
  expect((await owner.get('/recurring')).executed).toEqual([]);
  // What was posted ahead belongs to its month, also when somebody notices only later.
  await owner.post(`/journal/${may.entry_id}/reverse`, {});
  // It is 30 June by now, and still the run bears 5 May. The look after it finds nothing more to
  // post.
  expect((await owner.get('/recurring')).executed).toMatchObject([{ run_date: '2026-05-05' }]);
  expect(await daysOf(owner, 'Rent')).toContain('2026-05-05');
  expect((await owner.get('/recurring')).executed).toEqual([]);
});

test('what came due while recurring entries were switched off was entered by hand, and is not posted later', async ({
  server,
}) => {
  const { owner, plan } = await openOffice(server);
  await plan('Rent', 'Monthly', '2026-03-10');
  await plan('Lease', 'Monthly', '2026-03-10', { max_runs: 3 });
  // Insurance differs from Lease only in recognition, so the two show what that term changes after
  // the module was off.
  await plan('Insurance', 'Monthly', '2026-03-10', { max_runs: 3, recognition: true });
  const { id: cleaning } = await plan('Cleaning', 'Monthly', '2026-04-10');
  // Posted on 10 March for the run of 10 April, so this entry stands in for a month that later
  // falls into the time without the module.
  const { entry_id } = await owner.post(`/recurring/run-now/${cleaning}`, { run_date: '2026-04-10' });
  // This visit posts the three runs of today. Without it they would still be due when the module
  // is switched off.
  await owner.get('/recurring');
  await owner.post('/modules/advanced-accounting/disable');
  // The clock reaches 19 May, so 10 April and 10 May both pass while the module is off. The 22
  // days further down lead to 10 June.
  server.pass({ days: 70 });
  // Nobody has asked for anything in 70 days, and a session goes on only while somebody looks in,
  // so the owner signs in anew.
  const later = await server.signIn(owner);
  await later.post('/modules/enable', { modules: ['advanced-accounting'] });
  server.pass({ days: 22 });
  await later.get('/accounts');
  // April and May are left out, and June is posted on the day of this visit. For Lease the two
  // months left out still count towards its three runs, so it has none left in June.
  expect(await daysOf(later, 'Rent')).toEqual(['2026-03-10', '2026-06-10']);
  // Its last months were entered by hand.
  expect(await daysOf(later, 'Lease')).toEqual(['2026-03-10']);
  // What was paid ahead is used up all the same.
  expect(await daysOf(later, 'Insurance')).toEqual(['2026-03-10', '2026-04-10', '2026-05-10']);
  // What was posted ahead and is taken back now brings its own month, not those after it.
  await later.post(`/journal/${entry_id}/reverse`, {});
  await later.get('/recurring');
  // The entry of 10 March is the one made ahead, which stays listed after it is taken back. 10
  // April takes its place, 10 June came by itself and 10 May stays out. The run of April was
  // posted last, hence the sorting.
  expect((await daysOf(later, 'Cleaning')).sort()).toEqual(['2026-03-10', '2026-04-10', '2026-06-10']);
});

test('what was posted ahead for a month of a later pause, and taken back, stays left out with it', async ({
  server,
}) => {
  const { owner, plan } = await openOffice(server);
  const { id } = await plan('Rent', 'Monthly', '2026-04-05');
  const { entry_id } = await owner.post(`/recurring/run-now/${id}`, { run_date: '2026-04-05' });
  // The pause lasts from 10 March to 7 May, so the days of April and May both fall into it.
  await owner.post(`/recurring/${id}/toggle`);
  server.pass({ days: 29 });
  await owner.get('/recurring');
  server.pass({ days: 29 });
  await owner.post(`/recurring/${id}/toggle`);
  await owner.post(`/journal/${entry_id}/reverse`, {});
  // Taking back April's entry after the pause must not reopen 5 April. Nothing is posted, and the
  // schedule waits for 5 June.
  expect(await owner.get('/recurring')).toMatchObject({ executed: [], rows: [{ next_run_date: '2026-06-05' }] });
});

test('each draft of a subscription is made once, with its own number, and only while it is due', async ({ server }) => {
  const { owner, account } = await openOffice(server);
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const line = { description: 'Care', quantity: '1.5', unit_price: '100', account_id: account('4000') };
  const body = {
    party_id,
    recurrence_type: 'monthly',
    start_date: '2026-01-31',
    end_date: '2026-03-31',
    currency: 'PKR',
    invoice_number_template: 'CARE-{date}-{count}',
    due_days_offset: 10,
    notes: '',
    items: [{ ...line, tax_percent: '17.5', discount_percent: '10', price_mode: 'exclusive' as const }],
  };
  const { id } = await owner.post('/recurring-invoices', body);
  // The same terms a second time are refused, so a repeated request can't lead to two schedules.
  await expect(owner.post('/recurring-invoices', body)).rejects.toMatchObject({ code: 'SCHEDULE_EXISTS' });
  const path = `/recurring-invoices/${id}`;
  // Each reading is held against the body that was sent, so the agreed terms are looked at again
  // after every draft, pause and resumption.
  const read = async () => {
    const detail = recurringDetail(await owner.get(`${path}/review`), 'invoices', id);
    return confirmRecurringTerms(detail, body, 'invoices');
  };
  // The revision is read just before each call and the key is new each time, so a refusal comes
  // from the schedule itself and not from an outdated or repeated request.
  const generate = async () =>
    owner.post(`${path}/generate`, { expected_revision: (await read()).revision }, { 'idempotency-key': randomUUID() });

  // Kept from before the first draft. Making that draft changes the revision, so this one is
  // refused further down.
  const stale = { expected_revision: (await read()).revision };
  const { invoice_id } = await generate();
  // 1.5 times 100 is 150, less 10 percent is 135, and with 17.5 percent tax it is 158.625, rounded
  // to 158.63. The draft bears its due day of 31 January although today is 10 March, and payment
  // is due 10 days after that.
  expect(await owner.get(`/invoices/${invoice_id}`)).toMatchObject({
    invoice_number: 'CARE-20260131-1',
    status: 'draft',
    issue_date: '2026-01-31',
    due_date: '2026-02-10',
    total: '158.63',
  });
  await expect(owner.post(`${path}/generate`, stale)).rejects.toMatchObject({ code: 'RECORD_CHANGED' });
  // This is February's draft. The one after it is refused, as 31 March is still to come.
  await generate();
  await expect(generate()).rejects.toMatchObject({ code: 'NOTHING_DUE' });
  expect(await read()).toMatchObject({ next_generation_date: '2026-03-31', generation_count: 2 });

  await owner.post(`${path}/pause-reviewed`, { expected_revision: (await read()).revision });
  // On 4 April both the last due day and the end of the schedule, 31 March, lie inside the pause.
  server.pass({ days: 25 });
  await expect(generate()).rejects.toMatchObject({ code: 'NOTHING_DUE' });
  await owner.post(`${path}/resume-reviewed`, { expected_revision: (await read()).revision });
  // What came due during the pause is left out, and then the schedule has ended.
  await expect(generate()).rejects.toMatchObject({ code: 'NOTHING_DUE' });
  await owner.post(`${path}/cancel-reviewed`, { expected_revision: (await read()).revision });
  expect(recurringList(await owner.get('/recurring-invoices/reviews?status=cancelled'), 'invoices')).toHaveLength(1);
  // Drafts alone leave the journal empty.
  expect(await owner.get('/journal?source_type=invoice')).toEqual([]);
});

test('a price that holds its tax is charged as it was agreed, on invoices and on bills', async ({ server }) => {
  const { owner, account } = await openOffice(server);
  // Invoices and bills go through the same steps, and only the names in the routes and fields and
  // the account differ.
  for (const [kind, party, code] of [
    ['invoice', 'customers', '4000'],
    ['bill', 'suppliers', '6000'],
  ] as const) {
    const { id: party_id } = await owner.post(`/${party}`, { name: 'Ayesha' });
    // At 18 percent, 11800 holds 10000 net and 1800 tax. Were the tax added on top, the total
    // would be 13924.00.
    const line = { description: 'Care', quantity: '1', unit_price: '11800', account_id: account(code) };
    const { id } = await owner.post(`/recurring-${kind}s`, {
      party_id,
      recurrence_type: 'monthly',
      start_date: '2026-03-10',
      due_days_offset: 10,
      [`${kind}_number_template`]: 'CARE-{count}',
      items: [{ ...line, tax_percent: '18', discount_percent: '0', price_mode: 'inclusive' }],
    });
    const { revision: expected_revision } = await owner.get(`/recurring-${kind}s/${id}/review`);
    const made = await owner.post(`/recurring-${kind}s/${id}/generate`, { expected_revision });
    expect(await owner.get(`/${kind}s/${made[`${kind}_id`]}`)).toMatchObject({ total: '11800.00' });
  }
});

test('rent is posted once for each month, on its day, through a pause and a closed period', async ({ server }) => {
  server.pass({ days: 661 });
  const owner = await server.signUp({ currency: 'PKR' });
  const [{ id: cash_account_id }] = (await owner.get('/payment-sources')).filter(
    ({ method }: Answer) => method === 'cash',
  );
  const terms = {
    account_code: '6000',
    category: 'rent',
    amount: '100',
    tax_amount: '0',
    tax_code: 'STD',
    payment_method: 'cash',
    cash_account_id,
    notes: 'Shop 4',
  };
  const rent = { title: 'Rent', frequency: 'Monthly', start_date: '2027-12-31', end_date: '2028-12-31', terms };
  // The end lies one day before the start, the closest range that has to be refused.
  await expect(owner.post('/expense-schedules', { ...rent, end_date: '2027-12-30' })).rejects.toMatchObject({
    code: 'BAD_RANGE',
  });
  const { id } = await shown(owner, '/expense-schedules', rent);
  const path = `/expense-schedules/${id}`;
  const saved = async () => readExpenseSchedule(await owner.get(path));
  expect((await saved()).terms).toEqual(terms);
  // The first rent is due today, but saving the schedule posts nothing; that takes a run.
  expect(await balances(owner, '6000')).toEqual(['0']);

  const revise = async (what: string, body: object) =>
    shown(owner, `${path}/${what}`, { expected_revision: (await saved()).revision, ...body });
  // The day and the revision come from one reading, so the run names just what the schedule
  // showed. It throws when nothing is due, which the checks below use.
  const post = async () => {
    const { next_run_date: scheduled_for, revision: expected_revision } = await saved();
    await proved(owner, `${path}/run`, { scheduled_for, expected_revision });
  };
  /** Whoever looks posts what is due, the oldest first. */
  const catchUp = async () => {
    const today = server.now().toISOString().slice(0, 10);
    // Each post moves both the day and the revision, so the schedule is read again every time.
    // Dates written as year, month and day compare as text in the order of the calendar. The
    // status ends the loop once the schedule is completed.
    for (let due = await saved(); due.status === 'active' && due.next_run_date <= today; due = await saved())
      await post();
  };
  /** Somebody looks in now and then, so their session goes on. */
  const wait = async (days: number) => {
    for (let day = 0; day < days; day += 5) {
      // The last step is cut to what is left: 28 days are five steps of 5 and one of 3.
      server.pass({ days: Math.min(5, days - day) });
      await owner.get('/auth/me');
    }
  };
  await post();
  await expect(post()).rejects.toMatchObject({ code: 'NOTHING_DUE' });
  // On 5 March the rents of 31 January and 29 February are both due.
  await wait(65);
  await catchUp();

  // March is closed before anybody posts its rent.
  await wait(30);
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const march = await periodOf(owner, '2028-03-01');
  await owner.post(`/fiscal-periods/${march.id}/close`, {});
  // The planned day stays 31 March while the posting moves to 1 April, and the note on the expense
  // keeps the day it was due.
  expect(await saved()).toMatchObject({ next_run_date: '2028-03-31', posting_date: '2028-04-01' });
  await post();
  expect((await owner.get('/expenses'))[0]).toMatchObject({ notes: 'Shop 4 · due 31 Mar 2028' });

  await wait(28);
  // It is 2 May, so this is April's rent, posted on 30 April. April thus holds two rents, its own
  // and that of March.
  await post();
  // May and June come due in the pause.
  await revise('status', { status: 'paused' });
  await expect(post()).rejects.toMatchObject({ code: 'NOTHING_DUE' });
  await wait(65);
  await revise('status', { status: 'active' });
  // The clock reaches 2029-05-02, long after the end date. The rents from 31 July to 31 December
  // are still made up for, and none after them.
  await wait(300);
  await catchUp();
  // December 2027 to December 2028 are 13 months, and 11 remain without May and June.
  expect(await saved()).toMatchObject({ status: 'completed', generation_count: 11 });
  const days = (await owner.get('/expenses')).map(({ expense_date }: Answer) => expense_date).reverse();
  expect(days).toEqual([
    ...['2027-12-31', '2028-01-31', '2028-02-29', '2028-04-01', '2028-04-30', '2028-07-31', '2028-08-31'],
    ...['2028-09-30', '2028-10-31', '2028-11-30', '2028-12-31'],
  ]);
  expect(await balances(owner, '6000')).toEqual(['1100.00']);
});

test('a pause leaves out what came due in it, and of what was due before only what is closed', async ({ server }) => {
  const { owner, account } = await openOffice(server);
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const [{ id: cash_account_id }] = await owner.get('/payment-sources');
  const terms = {
    account_code: '6000',
    category: 'rent',
    amount: '100',
    tax_amount: '0',
    tax_code: 'STD',
    payment_method: 'cash',
    cash_account_id,
    notes: 'Shop 4',
  };
  const rent = { title: 'Rent', frequency: 'Monthly', start_date: '2026-01-15', terms };
  const expense = `/expense-schedules/${(await owner.post('/expense-schedules', rent)).id}`;
  const line = { description: 'Care', quantity: '1', unit_price: '100', tax_percent: '0', account_id: account('4000') };
  const care = await owner.post('/recurring-invoices', {
    party_id,
    recurrence_type: 'monthly',
    start_date: '2026-01-15',
    due_days_offset: 0,
    invoice_number_template: 'CARE',
    items: [{ ...line, discount_percent: '0' }],
  });
  const invoice = `/recurring-invoices/${care.id}`;
  // Taken anew before each request, since every change gives the schedule another revision.
  const seen = async (path: string) => ({ expected_revision: (await owner.get(path)).revision });
  // Pauses or resumes both schedules together, so one pause can be compared for an expense and a
  // draft. They have routes of their own and hold separate revisions.
  const change = async (isRunning: boolean) => {
    await owner.post(`${expense}/status`, { ...(await seen(expense)), status: isRunning ? 'active' : 'paused' });
    await owner.post(`${invoice}/${isRunning ? 'resume' : 'pause'}-reviewed`, await seen(`${invoice}/review`));
  };
  const next = async () => [
    (await owner.get(expense)).next_run_date,
    (await owner.get(`${invoice}/review`)).next_generation_date,
  ];
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  await owner.post(`/fiscal-periods/${(await periodOf(owner, '2026-01-01')).id}/close`, {});
  // Both schedules have 15 January and 15 February behind them and January is closed. After this
  // short pause the expense skips January, which can no longer be posted, while the draft keeps
  // it.
  await change(false);
  await change(true);
  // A draft that is late bears today's date.
  expect(await next()).toEqual(['2026-02-15', '2026-01-15']);

  // The second pause lasts from 10 March to 19 April, so 15 March and 15 April come due in it. The
  // dates due before it stay first in line.
  await change(false);
  for (let day = 0; day < 40; day += 5) {
    server.pass({ days: 5 });
    await owner.get('/auth/me');
  }
  await change(true);
  expect(await next()).toEqual(['2026-02-15', '2026-01-15']);
  await owner.post(`${expense}/run`, { ...(await seen(expense)), scheduled_for: '2026-02-15' });
  // One run settles the expense's February, and two drafts settle January and February. Both
  // schedules then pass over March and April and go on with 15 May.
  for (const _ of [1, 2]) await owner.post(`${invoice}/generate`, await seen(`${invoice}/review`));
  expect(await next()).toEqual(['2026-05-15', '2026-05-15']);
});

test('work that is invoiced every day is taxed as services are', async ({ server }) => {
  const { owner, account } = await openOffice(server);
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: payable_account_id } = await owner.post('/accounts', { code: '2105', name: 'PRA', type: 'Liability' });
  await owner.post('/tax/codes', { code: 'SVC', name: 'Services', tax_type: 'sales', payable_account_id });
  const setRate = (tax_code: string, rate_percent: string, valid_from: string) =>
    owner.post('/tax/rates', { tax_code, rate_percent, valid_from });
  // STD and SVC start with different rates, so the 16 percent on the line below fits only SVC.
  await setRate('STD', '18', '2026-01-01');
  await setRate('SVC', '16', '2026-01-01');
  // As high as the tax on goods, and still another one.
  await setRate('SVC', '18', '2026-03-10');
  const line = { description: 'Guard', quantity: '1', unit_price: '100', discount_percent: '0', tax_percent: '16' };
  const { id } = await owner.post('/recurring-invoices', {
    party_id,
    recurrence_type: 'daily',
    start_date: '2026-03-09',
    due_days_offset: 0,
    invoice_number_template: 'GUARD',
    items: [{ ...line, account_id: account('4000') }],
  });
  // The first draft is for 9 March at 16 percent, the second for 10 March at 18. Each one is
  // posted, because only that brings its tax to an account.
  for (const tax_amount of ['16.00', '18.00']) {
    const { revision: expected_revision } = await owner.get(`/recurring-invoices/${id}/review`);
    const { invoice_id } = await owner.post(`/recurring-invoices/${id}/generate`, { expected_revision });
    expect(await owner.get(`/invoices/${invoice_id}`)).toMatchObject({ tax_amount });
    await owner.post(`/invoices/${invoice_id}/post`, {});
  }
  // From 10 March both codes have 18 percent, so the rate no longer tells them apart. The tax of
  // both invoices, 16 and 18, still has to be on 2105, and none of it on 2100.
  expect(await balances(owner, '2100', '2105')).toEqual(['0', '-34.00']);
});

test('after the tax rate has changed, nothing that comes again is taxed by the former one', async ({ server }) => {
  const { owner, account } = await openOffice(server);
  const { id: customer } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: supplier } = await owner.post('/suppliers', { name: 'Landlord' });
  const setRate = async (rate_percent: string, valid_from: string) => {
    // Both codes change together, so the invoices and the bills meet the same rates.
    for (const tax_code of ['STD', 'STDP']) {
      await owner.post('/tax/rates', { tax_code, rate_percent, valid_from, mode: 'exclusive' });
    }
  };
  await setRate('17', '2026-01-01');
  const line = { quantity: '1', unit_price: '100', discount_percent: '0' };
  // Saves a schedule and gives back a function that makes its next draft, so the schedule exists
  // before the rate changes and the drafts come after. Of its three lines only the one at 17.0
  // follows the tax rate; 5 and 0 are terms of their own.
  const draftsOf = async (kind: 'invoice' | 'bill', party_id: string, code: string) => {
    const base = { ...line, account_id: account(code) };
    const { id } = await owner.post(`/recurring-${kind}s`, {
      party_id,
      recurrence_type: 'daily',
      start_date: '2026-03-09',
      end_date: '2026-03-10',
      due_days_offset: 0,
      [`${kind}_number_template`]: 'CARE',
      items: [
        { ...base, description: 'Taxed', tax_percent: '17.0' },
        { ...base, description: 'Of its own', tax_percent: '5' },
        { ...base, description: 'Free', tax_percent: '0' },
      ],
    });
    const path = `/recurring-${kind}s/${id}`;
    return async () => {
      const { revision: expected_revision } = await owner.get(`${path}/review`);
      const made = await owner.post(`${path}/generate`, { expected_revision });
      return owner.get(`/${kind}s/${made[`${kind}_id`]}`);
    };
  };
  const drafts = [await draftsOf('invoice', customer, '4000'), await draftsOf('bill', supplier, '6000')];
  // Saved while 17 percent still holds, and run only later. Each schedule is run at most once, so
  // the revision from saving it is enough.
  const expense = async (tax_amount: string) => {
    const terms = { account_code: '6000', category: 'rent', amount: '100', tax_amount, tax_code: 'STD', notes: '' };
    const { id, revision } = await owner.post('/expense-schedules', {
      title: 'Rent',
      frequency: 'Monthly',
      start_date: '2026-03-10',
      terms: { ...terms, payment_method: 'ap', party_id: supplier },
    });
    return () =>
      owner.post(`/expense-schedules/${id}/run`, { expected_revision: revision, scheduled_for: '2026-03-10' });
  };
  const [taxed, own, free] = [await expense('17'), await expense('5'), await expense('0')];

  // The new rate begins on the day of the second draft, so one schedule has a draft on each side
  // of the change.
  await setRate('18', '2026-03-10');
  // The last one can still be made when its end has passed.
  server.pass({ days: 3 });
  for (const generate of drafts) {
    // On 9 March the tax is 17 and 5, on 10 March 18 and 5. The day of the draft decides the rate,
    // not 13 March, when it is made.
    expect(await generate()).toMatchObject({ issue_date: '2026-03-09', tax_amount: '22.00' });
    expect(await generate()).toMatchObject({ issue_date: '2026-03-10', due_date: '2026-03-10', tax_amount: '23.00' });
    await expect(generate()).rejects.toMatchObject({ code: 'NOTHING_DUE' });
  }
  // An expense has its tax as a fixed amount, and 17 no longer fits the rate on 10 March, so it is
  // refused instead of being worked out anew. The amounts 5 and 0 never followed the rate and go
  // through.
  await expect(taxed()).rejects.toMatchObject({ code: 'TAX_CHANGED' });
  await own();
  await free();
  // Only the two expenses that ran are booked: 105 and 100 owed, 200 of cost and 5 of tax. The
  // bills are still drafts and add nothing.
  expect(await balances(owner, '2000', '6000', '1300')).toEqual(['-205.00', '200.00', '5.00']);
});
