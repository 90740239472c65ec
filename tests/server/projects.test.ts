/*
 * Runs client projects through a test server, from logged hours or a fixed fee to invoice,
 * reversal and closing, and checks the refusals on the way. A small office is set up for each
 * test, and its helpers carry the state: they read the project afresh before a write, because
 * writes send the version they expect. Order therefore matters, since a body built early holds an
 * old version. Amounts are checked twice, on the project in minor units and in the ledger as
 * decimals.
 */
import { expect } from 'vitest';
import { readProject } from '../../public/modules/projects/rows.ts';
import { type Answer, type Client, type TestServer, test } from './harness.ts';
import { balances, expectAgreement, proved, shown } from './proved.ts';

/** What reports call the work. */
const sold = async (owner: Client) =>
  (await owner.get('/reports/products?from=2026-03-01&to=2026-03-31')).map((row: Answer) => row.product_name);

/**
 * The terms are spread last into the project, so each test picks its billing mode and rate there.
 * The service costs 1, far from either rate, so an invoice priced from the service instead of the
 * project would show at once.
 */
async function openOffice(server: TestServer, terms: object) {
  const owner = await server.signUp({ currency: 'PKR' });
  await owner.post('/modules/enable', { modules: ['projects', 'services'] });
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  const { id: service_id } = await owner.post('/services', { name: 'Design · signs', price: '1', taxable: true });
  const { id } = await shown(owner, '/projects', { title: 'Shop front', customer_id, service_id, ...terms });
  const path = `/projects/${id}`;
  await owner.post('/tax/rates', {
    tax_code: 'STD',
    rate_percent: '18',
    valid_from: '2026-01-01',
    mode: 'exclusive',
  });
  const project = async () => readProject(await owner.get(path));
  /** As a page that shows the project as it is now. */
  const step = async (what: string, body: object, by: Client = owner) =>
    shown(by, path + what, { expected_version: (await project()).version, ...body });
  // Reads the version when called, so build the body after the last change to the project. The net
  // and tax are what the caller expects, not figures worked out here; a test can send wrong ones
  // to see them refused.
  const bill = async (time_ids: readonly string[], expected_net: string, tax_amount: string, terms = {}) => ({
    expected_version: (await project()).version,
    time_ids,
    expected_net,
    tax_amount,
    invoice_date: '2026-03-10',
    tax_code: 'STD',
    ...terms,
  });
  return { owner, path, project, step, bill };
}

test('approved time is billed once, and its margin comes from the books', async ({ server }) => {
  const { owner, path, project, step, bill } = await openOffice(server, { billing_mode: 'time', rate: '1000' });
  const [aisha, omar] = [await server.hire(owner, 'employee'), await server.hire(owner, 'employee')];
  const me = await aisha.get('/auth/me');
  const { task } = await step('/tasks', { title: 'Drawings', assigned_member_id: me.id });
  // A second task for the same member must reuse the staff record that the first one got.
  expect(await step('/tasks', { title: 'Model', assigned_member_id: me.id })).toMatchObject({
    task: { staff_id: task.staff_id },
  });
  const work = (minutes: number, notes: string) => ({ task_id: task.id, work_date: '2026-03-09', minutes, notes });
  // The version is read as the owner, while the entry itself is posted by Aisha, to whom the task
  // belongs.
  const log = async (minutes: number, notes: string) => (await step('/time', work(minutes, notes), aisha)).time.id;
  // Whoever does the work isn't told what it earns.
  expect(await aisha.get(path)).not.toHaveProperty('totals');
  const ids = [await log(90, 'Plan'), await log(20, 'Call'), await log(45, 'Lunch'), await log(60, 'Later')] as const;
  const [plan, call, lunch, later] = ids;
  await expect(step('/time', work(5, 'Not his'), omar)).rejects.toMatchObject({ code: 'NOT_YOUR_TASK' });
  await expect(step('/time', { ...work(5, 'Soon'), work_date: '2026-03-11' })).rejects.toMatchObject({
    code: 'BAD_WORK_DATE',
  });

  const review = (id: string, status: string) => step(`/time/${id}/review`, { status, reason: 'Seen' });
  await expect(step(`/time/${plan}/review`, { status: 'approved', reason: 'Own' }, aisha)).rejects.toMatchObject({
    code: 'FORBIDDEN',
  });
  for (const id of [plan, call]) await review(id, 'approved');
  await review(lunch, 'rejected');
  await expect(review(lunch, 'approved')).rejects.toMatchObject({ code: 'TIME_REVIEWED' });
  // At 1000 an hour, 90 minutes make 1500.00 and 20 minutes make 333.33. The rejected lunch still
  // shows its 750.00; rejection keeps it off a bill but does not clear the charge.
  expect((await project()).time.map((entry: Answer) => entry.charge_minor)).toEqual([
    ...['150000', '33333', '75000', '100000'],
  ]);

  // Each body has one thing wrong. The first adds up, 1500 and 750 with 405 tax, but holds
  // rejected time; the second drops the 0.33; the third leaves out the tax; the last names no
  // time.
  for (const [body, code] of [
    [await bill([plan, lunch], '2250', '405'), 'TIME_NOT_APPROVED'],
    [await bill([plan, call], '1833', '330'), 'AMOUNT_CHANGED'],
    [await bill([plan, call], '1833.33', '0'), 'TAX_MISMATCH'],
    [await bill([], '0', '0'), 'NOTHING_TO_BILL'],
  ] as const) {
    await expect(owner.post(`${path}/bill`, body), code).rejects.toMatchObject({ code });
  }
  const first = await proved(owner, `${path}/bill`, await bill([plan, call], '1833.33', '330'));
  await review(later, 'approved');
  // One billed entry makes the whole bill fail. The later hour must stay free, or billing it alone
  // in the next step would not pass.
  await expect(owner.post(`${path}/bill`, await bill([call, later], '1333.33', '240'))).rejects.toMatchObject({
    code: 'ALREADY_BILLED',
  });
  await proved(owner, `${path}/bill`, await bill([later], '1000', '180'));
  // Receivables are 1833.33 + 330 and 1000 + 180, together 3343.33; sales hold the net, 2833.33,
  // as a credit.
  expect(await balances(owner, '1100', '4000')).toEqual(['3343.33', '-2833.33']);
  expect(await sold(owner)).toEqual(['Design · signs']);

  // An invoice that was wrong is taken back, and its time billed again.
  await owner.post(`/sales/${first.sale_id}/reverse`, {});
  // Reversal frees the two entries of that invoice, and only the later hour keeps its billing.
  expect((await project()).time.filter((entry: Answer) => entry.billing_id)).toHaveLength(1);
  await proved(owner, `${path}/bill`, await bill([plan, call], '1833.33', '330'));

  const expense = await owner.post('/expenses', { amount: '500', account_code: '6000', payment_method: 'cash' });
  await step('/expenses', { expense_id: expense.id });
  await expect(step('/expenses', { expense_id: expense.id })).rejects.toMatchObject({ code: 'EXPENSE_LINKED' });
  const totals = { revenue_minor: '283333', expense_minor: '50000', margin_minor: '233333' };
  // The margin is 2833.33 less 500. The void billing stays listed beside the two that stand, and
  // adds nothing to the revenue.
  expect(await project()).toMatchObject({ totals, billings: [{ status: 'void' }, {}, {}] });
  await owner.post(`/expenses/${expense.id}/reverse`, {});
  expect(await project()).toMatchObject({ totals: { margin_minor: '283333' }, expenses: [{ status: 'void' }] });
  expect(await balances(owner, '1100', '4000')).toEqual(['3343.33', '-2833.33']);
  await expectAgreement(owner);
});

test('one fee is billed once, after completed work, and a project that ended takes no more', async ({ server }) => {
  const { owner, path, project, step, bill } = await openOffice(server, { billing_mode: 'fixed', rate: '25000' });
  const { task } = await step('/tasks', { title: 'Signboard' });
  await step('/time', { task_id: task.id, work_date: '2026-03-10', minutes: 600, notes: 'Painting' });
  // Built after the hours were logged, so the refusal comes from the open task and not from an old
  // version.
  const fee = await bill([], '25000', '4500');
  await expect(owner.post(`${path}/bill`, fee)).rejects.toMatchObject({ code: 'WORK_NOT_COMPLETED' });
  await step(`/tasks/${task.id}/status`, { status: 'done' });
  await expect(step(`/tasks/${task.id}/status`, { status: 'cancelled' })).rejects.toMatchObject({ code: 'TASK_STEP' });
  await proved(owner, `${path}/bill`, await bill([], '25000', '4500'));
  // Another invoice date makes this a different request from the one just billed, so it must be
  // refused instead of answered as a repeat.
  await expect(
    owner.post(`${path}/bill`, await bill([], '25000', '4500', { invoice_date: '2026-03-09' })),
  ).rejects.toMatchObject({ code: 'ALREADY_BILLED' });
  expect(await balances(owner, '1100', '4000')).toEqual(['29500.00', '-25000.00']);
  expect(await sold(owner)).toEqual(['Design · signs']);

  // A team writes down its hours in the same evening; what the last one does is seen to be whole before the end.
  const seen = { expected_version: (await project()).version };
  const entry = { task_id: task.id, work_date: '2026-03-10', minutes: 30, notes: 'Fixing' };
  // Both entries carry the version read before either was posted, and both are taken.
  for (const minutes of [30, 40]) await shown(owner, `${path}/time`, { ...seen, ...entry, minutes });
  const end = { status: 'closed', reason: 'Handed over' };
  // The helper spreads the body last, so the old version in it replaces the fresh one. Closing,
  // unlike logging time, is refused on it; the next call leaves it out and passes.
  await expect(step('/status', { ...seen, ...end })).rejects.toMatchObject({ code: 'RECORD_CHANGED' });
  await step('/status', end);
  await expect(step('/tasks', { title: 'More' })).rejects.toMatchObject({ code: 'PROJECT_ENDED' });
  // Under a fixed fee, time carries no charge of its own, even the 600 minutes of painting.
  expect(await project()).toMatchObject({
    status: 'closed',
    time: [{ charge_minor: '0' }, { minutes: 30 }, { minutes: 40 }],
  });
});
