/*
 * Follows budgets from a limit in a draft to approved versions that track, warn or block. openShop
 * gives each test a shop with money in it and short helpers: limitRent writes a limit into a plan,
 * approve makes the plan count, and pay spends against it. The tests then compare what the server
 * lists, warns of or refuses. A plan has a revision that approving and copying must send back, so
 * approve and the copy helpers read it just before they write.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Answer, type TestServer, test } from './harness.ts';
import { device } from './ledger/device.ts';
import { proved } from './proved.ts';

async function openShop(server: TestServer) {
  const owner = await server.signUp({ currency: 'PKR' });
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  const account = (code: string) => accounts.find((one) => one.code === code)?.id ?? '';
  // An empty drawer would bring warnings of its own.
  const lines = [
    { account_id: account('1000'), debit: '5000' },
    { account_id: account('1010'), debit: '5000' },
    { account_id: account('3000'), credit: '10000' },
  ];
  await owner.post('/journal', { date: '2026-01-01', lines });
  /** Limits the rent of March, in the draft of that month. */
  const limitRent = (limit_amount: string, more: object = {}) =>
    proved(owner, '/budgets', {
      id: randomUUID(),
      account_id: account('6000'),
      period: '2026-03',
      notes: '',
      limit_amount,
      ...more,
    });
  const pay = (amount: string, date = '2026-03-05') =>
    owner.post('/expenses', { amount, date, account_code: '6000', payment_method: 'cash' });
  const approve = async (id: string, control_mode: string) => {
    // Read at the moment of approval. A test that needs an outdated revision sends the patch
    // itself.
    const { revision } = await owner.get(`/budget-plans/${id}`);
    const terms = { expected_revision: revision, control_mode, warn_percent: 80, status: 'approved' };
    return owner.patch(`/budget-plans/${id}`, terms);
  };
  return { owner, account, limitRent, pay, approve };
}

test('a budget says how much of each limit is spent, and from what', async ({ server }) => {
  const { owner, limitRent, pay, account } = await openShop(server);
  const cap = await limitRent('500.00');
  expect(cap).toMatchObject({ period_start: '2026-03-01', period_end: '2026-03-31' });
  // Of these three payments 120.50 is left for March: the 75 lies on the day before it, and the 30
  // is reversed.
  await pay('120.5');
  await pay('75', '2026-02-28');
  const { id: wrong } = await pay('30');
  await owner.post(`/expenses/${wrong}/reverse`, { reason: 'Entered twice' });

  const month = `/budgets?period=2026-03&plan_id=${cap.plan_id}`;
  expect(await owner.get(month)).toEqual({
    budgets: [
      {
        id: cap.id,
        plan_id: cap.plan_id,
        account_id: account('6000'),
        account_code: '6000',
        account_name: 'Rent',
        account_type: 'Expense',
        notes: '',
        alert: 'ok',
        limit_amount: '500.00',
        actual_spent: '120.50',
        remaining: '379.50',
      },
    ],
  });
  const { rows } = await owner.get(`/budgets/${cap.id}/drilldown`);
  // The reversed expense and its reversal stay as rows of their own, and -30.00, 30.00 and 120.50
  // still come to 120.50. Sorting them as text makes the order of the answer irrelevant.
  expect(rows.map(({ actual, source_type }: Answer) => `${actual} ${source_type}`).sort()).toEqual([
    '-30.00 reversal',
    '120.50 expense',
    '30.00 expense',
  ]);

  // What is nearly spent shows before anybody has approved it.
  await limitRent('150', { id: cap.id });
  // 80% of 150 is 120.00, and 120.50 is past it.
  expect((await owner.get(month)).budgets).toMatchObject([{ remaining: '29.50', alert: 'warning' }]);

  // The limit of the same account is changed, not doubled.
  await expect(limitRent('600')).rejects.toMatchObject({ code: 'BUDGET_CAP_EXISTS' });
  await limitRent('100', { id: cap.id });
  // 100.00 less 120.50 is -20.50, so a limit may be set below what is spent already.
  expect((await owner.get(month)).budgets).toMatchObject([{ remaining: '-20.50', alert: 'over' }]);
  await owner.delete(`/budgets/${cap.id}`);
  expect(await owner.get(month)).toEqual({ budgets: [] });
});

test('an approved budget stays as it is until the next version takes its place', async ({ server }) => {
  const { owner, limitRent, approve } = await openShop(server);
  const { id: capId, plan_id: first } = await limitRent('500');
  const seen = await owner.get(`/budget-plans/${first}`);
  expect(seen).toMatchObject({
    currency: 'PKR',
    plan: { id: first, version_no: 1, status: 'draft', control_mode: 'track', warn_percent: 80 },
    allocations: [{ account_code: '6000', account_name: 'Rent', account_active: true, limit_amount: '500.00' }],
  });
  expect(await approve(first, 'warn')).toMatchObject({ id: first, status: 'approved', control_mode: 'warn' });
  // Approval freezes the limits: changing one is refused, and so is deleting it.
  await expect(limitRent('600', { id: capId, plan_id: first })).rejects.toMatchObject({ code: 'BUDGET_FROZEN' });
  await expect(owner.delete(`/budgets/${capId}`)).rejects.toMatchObject({ code: 'BUDGET_FROZEN' });

  const { revision } = await owner.get(`/budget-plans/${first}`);
  const march = { name: 'Leaner', period_start: '2026-03-01', period_end: '2026-03-31' };
  const copy = { source_plan_id: first, expected_revision: revision, ...march };
  // A copy needs the revision of its source, and a wrong one stops it. The two good copies below
  // send the same number, so copying leaves the source's revision as it was.
  await expect(owner.post('/budget-plans/copy', { ...copy, expected_revision: 99 })).rejects.toMatchObject({
    code: 'RECORD_CHANGED',
  });
  const { id: second } = await owner.post('/budget-plans/copy', copy);
  const { id: third } = await owner.post('/budget-plans/copy', copy);
  // Two people each approve a draft: the second one hasn't seen what the first one did.
  const { revision: unaware } = await owner.get(`/budget-plans/${third}`);
  // After this approval the revision read before it no longer serves for the third plan, though
  // nobody has touched that plan itself. The patch is written out below because approve would read
  // the revision anew and miss the conflict.
  await approve(second, 'block');
  const controls = { control_mode: 'track', warn_percent: 80, status: 'approved' };
  await expect(
    owner.patch(`/budget-plans/${third}`, { ...controls, expected_revision: unaware }),
  ).rejects.toMatchObject({ code: 'RECORD_CHANGED' });
  const { plans } = await owner.get('/budget-plans?period=2026-03');
  // Approving the second version has archived the first, and the refused one is still a draft.
  expect(plans.map(({ version_no, status }: Answer) => `${version_no} ${status}`)).toEqual([
    '3 draft',
    '2 approved',
    '1 archived',
  ]);
});

test('a copy for other months carries the limits on, month by month', async ({ server }) => {
  const { owner, limitRent } = await openShop(server);
  const { plan_id: source } = await limitRent('500');
  const copy = async (source_plan_id: string, period_start: string, period_end: string) => {
    const { revision: expected_revision } = await owner.get(`/budget-plans/${source_plan_id}`);
    const terms = { source_plan_id, expected_revision, name: 'Copy', period_start, period_end };
    return (await owner.post('/budget-plans/copy', terms)).id;
  };
  const limits = async (id: string) =>
    (await owner.get(`/budget-plans/${id}`)).allocations.map((one: Answer) => `${one.month} ${one.limit_amount}`);
  const spring = await copy(source, '2026-04-01', '2026-06-30');
  expect(await limits(spring)).toEqual(['2026-04 500.00', '2026-05 500.00', '2026-06 500.00']);
  const [may] = (await owner.get(`/budgets?period=2026-05&plan_id=${spring}`)).budgets;
  await limitRent('700', { id: may.id, plan_id: spring, period: '2026-05' });
  // May alone gives 700.00. A month that the source has too takes its own limit, and not the
  // 500.00 with which the source begins.
  expect(await limits(await copy(spring, '2026-05-01', '2026-05-31'))).toEqual(['2026-05 700.00']);
  // No month is shared here, so they go by position: January to March 2027 take April to June,
  // which is 500, 700 and 500. The fourth month lies beyond the source's three and gets 500.00
  // again.
  expect(await limits(await copy(spring, '2027-01-01', '2027-04-30'))).toEqual([
    ...['2027-01 500.00', '2027-02 700.00', '2027-03 500.00', '2027-04 500.00'],
  ]);
  // Refused are an end before the start and, on the next line, a span of 7000 years, or some 84000
  // months.
  await expect(copy(spring, '2026-05-02', '2026-05-01')).rejects.toMatchObject({ code: 'BUDGET_DAYS' });
  await expect(copy(spring, '2026-05-02', '9026-05-01')).rejects.toMatchObject({ code: 'BUDGET_DAYS' });
});

test("a month's own budget holds instead of that of the year before it", async ({ server }) => {
  const { owner, limitRent, pay, approve, account } = await openShop(server);
  const { plan_id: march } = await limitRent('100');
  const copy = async (source_plan_id: string, period_end: string) => {
    const { revision: expected_revision } = await owner.get(`/budget-plans/${source_plan_id}`);
    const terms = { source_plan_id, expected_revision, name: 'Copy', period_start: '2026-03-01', period_end };
    return (await owner.post('/budget-plans/copy', terms)).id;
  };
  const year = await copy(march, '2026-12-31');
  await approve(year, 'block');
  // The copy for the year has the limit of 100 in March as well, and 101 is over it.
  await expect(pay('101')).rejects.toMatchObject({ code: 'BUDGET_EXCEEDED' });
  const raised = await copy(year, '2026-03-31');
  const [{ id }] = (await owner.get(`/budgets?period=2026-03&plan_id=${raised}`)).budgets;
  // March alone is raised to 200. Once that is approved, 199 passes, which the year's 100 would
  // refuse, and 2 more would make 201.
  await limitRent('200', { id, plan_id: raised });
  await approve(raised, 'block');
  await pay('199');
  await expect(pay('2')).rejects.toMatchObject({ code: 'BUDGET_EXCEEDED' });

  // Rent is left out of the next version.
  const next = await copy(raised, '2026-03-31');
  // Another account gets a limit, so the version isn't empty when the rent is deleted. The rent is
  // then taken as the first row, which relies on 6000 coming before 6100.
  await limitRent('900', { plan_id: next, account_id: account('6100') });
  const [rent] = (await owner.get(`/budgets?period=2026-03&plan_id=${next}`)).budgets;
  await owner.delete(`/budgets/${rent.id}`);
  await approve(next, 'block');
  // The rent comes to 201 with this. Neither the 200 of the version before nor the 100 of the year
  // may come back for an account that the version in force leaves out.
  await pay('2');
});

test('of two budgets the one that was approved last holds, whichever was begun first', async ({ server }) => {
  const { owner, limitRent, pay, approve } = await openShop(server);
  const { plan_id: march } = await limitRent('100');
  const { revision: expected_revision } = await owner.get(`/budget-plans/${march}`);
  const days = { period_start: '2026-03-01', period_end: '2026-12-31' };
  const year = await owner.post('/budget-plans/copy', {
    source_plan_id: march,
    expected_revision,
    name: 'Year',
    ...days,
  });
  await approve(year.id, 'block');
  const [cap] = (await owner.get(`/budgets?period=2026-03&plan_id=${march}`)).budgets;
  // The plan of March is still a draft, so its 300 doesn't count yet: 150 is measured against the
  // year's 100 and refused.
  await limitRent('300', { id: cap.id, plan_id: march });
  await expect(pay('150')).rejects.toMatchObject({ code: 'BUDGET_EXCEEDED' });
  await approve(march, 'block');
  await pay('150');
  // Without a plan_id the list shows the plan that holds, now the one with 300.00.
  expect((await owner.get('/budgets?period=2026-03')).budgets).toMatchObject([{ limit_amount: '300.00' }]);
});

test('what was entered wrongly can be corrected to less in a month that is over its budget', async ({ server }) => {
  const { owner, limitRent, approve, account } = await openShop(server);
  const rent = (amount: string) => ({
    date: '2026-03-05',
    lines: [
      { account_id: account('6000'), debit: amount },
      { account_id: account('1000'), credit: amount },
    ],
  });
  await owner.post('/journal', rent('90'));
  // 90 and 91 make 181 before there is a limit of 100, so the month is over its budget from the
  // start.
  const { id } = await owner.post('/journal', rent('91'));
  await approve((await limitRent('100')).plan_id, 'block');
  const correct = (amount: string) => owner.post(`/journal/${id}/correct`, { ...rent(amount), reason: 'A slip' });
  // 92 instead of 91 would make 182, more than before, and is refused. 19 instead of 91 makes 109,
  // still over 100 but less than it was, and goes through.
  await expect(correct('92')).rejects.toMatchObject({ code: 'BUDGET_EXCEEDED' });
  await correct('19');
  expect((await owner.get('/budgets?period=2026-03')).budgets).toMatchObject([{ actual_spent: '109.00' }]);
});

test('what the bank has charged is entered also where the budget is spent, with a warning', async ({ server }) => {
  const { owner, limitRent, approve, account } = await openShop(server);
  const { id: bank_account_id } = await owner.post('/bank-accounts', { account_id: account('1010'), name: 'Meezan' });
  await approve((await limitRent('20', { account_id: account('6350') })).plan_id, 'block');
  const charge = { type: 'charge', amount: '25', date: '2026-03-05', bank_account_id };
  // 25 goes on 6350 against a limit of 20. The bank has taken the money already, so even block
  // gives just a warning, while an expense of 1 on the same account is refused.
  expect(await owner.post('/cashbook/transaction', charge)).toMatchObject({ warnings: [{ code: 'BUDGET_USED' }] });
  const expense = { amount: '1', date: '2026-03-05', account_code: '6350', payment_method: 'cash' };
  await expect(owner.post('/expenses', expense)).rejects.toMatchObject({ code: 'BUDGET_EXCEEDED' });
});

test.for(['track', 'warn', 'block'])('an approved budget holds what people spend: %s', async (mode, { server }) => {
  const { owner, limitRent, pay, approve, account } = await openShop(server);
  const { plan_id } = await limitRent('100');
  // A draft holds nothing.
  expect((await pay('10')).warnings).toBeUndefined();
  // What was spent under the draft counts from now on: 10 and 69.99 make 79.99, which is 0.01
  // short of the warning at 80%.
  await approve(plan_id, mode);
  expect((await pay('69.99')).warnings).toBeUndefined();
  const message = 'Rent has come to 100.00 of the 100.00 budgeted for 2026-03.';
  const near = [expect.objectContaining({ code: 'BUDGET_USED', message })];
  // 79.99 and 20.01 make exactly 100.00. The limit is used up but not passed, so block lets it in
  // with the same warning as warn, and track says nothing.
  expect((await pay('20.01')).warnings).toEqual(mode === 'track' ? undefined : near);

  // The next 0.01 tells the three modes apart: block refuses it, warn enters it with one warning,
  // and track enters it without.
  const over = pay('0.01');
  if (mode === 'block') {
    await expect(over).rejects.toMatchObject({
      code: 'BUDGET_EXCEEDED',
      message: 'With this, Rent would come to 100.01 of the 100.00 budgeted for 2026-03.',
    });
  } else expect((await over).warnings?.length ?? 0).toBe(mode === 'warn' ? 1 : 0);

  // What was paid at the till already is taken over, and another month has no budget.
  const till = device(owner);
  // 5000 in minor units is 50.00, well over the limit, and it is still taken from the device in
  // block mode, too.
  await till.do([
    'expense',
    {
      id: randomUUID(),
      expense_date: '2026-03-06',
      amount_minor: 5000,
      payment_method: 'cash',
      currency: 'PKR',
      expense_account_id: account('6000'),
      expense_account_code: '6000',
    },
  ]);
  await pay('500', '2026-02-05');
  // Nobody could change a budget that is switched off.
  await owner.post('/modules/advanced-accounting/disable');
  // No budget holds while the module is off, but this 1 is counted once the module is on again.
  expect((await pay('1')).warnings).toBeUndefined();
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const [{ actual_spent, alert }] = (await owner.get('/budgets?period=2026-03')).budgets;
  // March has 100.00, then 50.00 from the till and 1, which makes 151.00, or 151.01 where the 0.01
  // wasn't blocked. The 500 of February is in neither.
  expect([actual_spent, alert]).toEqual([mode === 'block' ? '151.00' : '151.01', 'over']);
});
