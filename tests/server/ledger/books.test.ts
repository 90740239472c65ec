/*
 * Exercises the ledger through the API as an owner and their devices use it: the chart of
 * accounts, journals with their reversals and corrections, and fiscal periods that close and
 * reopen. Each test signs up an owner of its own, so numbers such as JV-000001 and the list of
 * periods start afresh. Journal lines name accounts by id, which is why most tests first read the
 * chart by code and then post, often with the balanced journal that is built below. Refusals are
 * checked by their code or message, and what they left behind by reading the lists and balances
 * again.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { periodsOf } from '../../../public/shared/fiscal-periods.ts';
import { openSqlite } from '../../../server/sqlite.ts';
import { type Answer, type Client, test } from '../harness.ts';
import { proved } from '../proved.ts';
import { device, openShop } from './device.ts';

/**
 * The map is a snapshot: after an account was added, renamed or given another code, it has to be
 * read again.
 */
const accountsOf = async (client: Client): Promise<Map<string, Answer>> =>
  new Map((await client.get('/accounts')).map((account: Answer) => [account.code, account]));

/** A journal of 100 from the owner's capital into the cash. */
async function capital(client: Client, more: object = {}) {
  const accounts = await accountsOf(client);
  // Amounts go in as decimal text here, '100.00', whereas the operations that devices push carry
  // minor units, 10000 for the same sum.
  const line = (code: string, side: object) => ({ account_id: accounts.get(code).id, ...side });
  // Whatever is handed in comes last and wins, even undefined, which JSON then leaves out. Each
  // call makes a new id, so whoever wants to send the same journal twice must keep the body.
  return {
    id: randomUUID(),
    date: '2026-03-10',
    memo: 'Paid in',
    lines: [line('1000', { debit: '100.00' }), line('3000', { credit: '100.00' })],
    ...more,
  };
}

test('an account is free until something is posted to it', async ({ server }) => {
  const owner = await server.signUp();
  const chart = await accountsOf(owner);
  expect(chart.get('1100')).toMatchObject({ role: 'accounts_receivable', system: true, active: true, currency: 'PKR' });

  const fields = { code: '6150', name: 'Bonuses', type: 'Expense', parent_id: null };
  // An opening balance of 0 posts nothing, so the account counts as unused although a balance and
  // a day were given.
  const account = await owner.post('/accounts', {
    ...fields,
    opening_balance: '0',
    opening_balance_date: '2026-03-01',
  });
  const path = `/accounts/${account.id}`;
  expect(await owner.get(path)).toMatchObject({ can_edit_code: true, can_edit_type: true, can_delete: true });
  expect(await owner.put(path, { ...fields, name: 'Gifts', active: 1 })).toMatchObject({
    id: account.id,
    name: 'Gifts',
  });
  await expect(owner.post('/accounts', fields)).rejects.toMatchObject({ status: 409, code: 'ACCOUNT_CODE_TAKEN' });
  // An Expense can't be opened with a balance, while the Asset further down can.
  const spent = { ...fields, code: '6160', opening_balance: '5' };
  await expect(owner.post('/accounts', spent)).rejects.toMatchObject({ status: 422, code: 'OPENING_TYPE' });
  // An account as its own parent is the smallest possible circle.
  await expect(owner.put(path, { ...fields, parent_id: account.id })).rejects.toMatchObject({ code: 'PARENT_CIRCLE' });
  await expect(owner.put(path, { ...fields, code: '6000' })).rejects.toMatchObject({ code: 'ACCOUNT_CODE_TAKEN' });

  const till = { code: '1020', name: 'Second till', type: 'Asset', parent_id: chart.get('1000').id };
  // The opening balance is a real posting: 250.50 to the debit of 1020 against 3900, as the trial
  // balance below shows. That alone makes the account one in use.
  const used = await owner.post('/accounts', {
    ...till,
    opening_balance: '250.50',
    opening_balance_date: '2026-03-01',
  });
  await expect(owner.delete(`/accounts/${used.id}`)).rejects.toMatchObject({ code: 'ACCOUNT_IN_USE' });
  await expect(owner.put(`/accounts/${used.id}`, { ...till, code: '1' })).rejects.toMatchObject({
    code: 'ACCOUNT_IN_USE',
  });
  // Nothing is posted to 1000 itself, but 1020 now stands under it.
  await expect(owner.delete(`/accounts/${chart.get('1000').id}`)).rejects.toMatchObject({ code: 'ACCOUNT_IN_USE' });
  const { rows } = await owner.get('/ledger/trial-balance?as_of=2026-03-01');
  expect(rows.map((row: Answer) => [row.code, row.d, row.c])).toEqual([
    ['1020', '250.50', '0.00'],
    ['3900', '0.00', '250.50'],
  ]);

  await owner.delete(path);
  await expect(owner.get(path)).rejects.toMatchObject({ status: 404 });
  // Another account may have the code, and what still names the old one doesn't meet it.
  const id = randomUUID();
  // The server names an entity_id when the account it means has another id than the one sent.
  // Without one, the id of the device stands.
  const open = async (opened: string, name: string) => {
    const terminal = device(owner);
    const { results } = await terminal.push([terminal.operation('account', { ...fields, id: opened, name })]);
    return results[0].entity_id ?? opened;
  };
  // The order counts: the new account takes the freed code 6150 first. Then a device sends the
  // deleted account under its old id and must get that id back, not the one of Bonuses.
  expect([await open(id, 'Bonuses'), await open(account.id, 'Gifts')]).toEqual([id, account.id]);
  expect((await accountsOf(owner)).get('6150').name).toBe('Bonuses');
});

test('an account stays while something is about to be posted to it', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['services'] });
  const chart = await accountsOf(owner);
  const [{ id: expense_account_id }, income] = [chart.get('6300'), chart.get('4900')];
  const service = { name: 'Cartage', pricing_model: 'quote' };
  const { id } = await owner.post('/services', { ...service, expense_account_id });
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  // The item names its account itself and has no product or service behind it, so the invoice is
  // all that holds on to 4900.
  const items = [{ description: 'Repair', account_id: income.id, quantity: '1', unit_price: '75' }];
  const dates = { issue_date: '2026-03-10', due_date: '2026-03-31' };
  await owner.post('/invoices', { id: randomUUID(), party_id, ...dates, items });

  const remove = (account: string) => owner.delete(`/accounts/${account}`);
  // The message says by name what holds the account, so the owner knows what to change first.
  await expect(remove(expense_account_id)).rejects.toThrow('Cartage posts to Transport.');
  // Switching an account off is refused for the same reason as deleting it: the service would
  // still post there.
  const idle = owner.put(`/accounts/${expense_account_id}`, {
    code: '6300',
    name: 'Transport',
    type: 'Expense',
    active: false,
  });
  await expect(idle).rejects.toThrow('Cartage posts to Transport.');
  await expect(remove(income.id)).rejects.toThrow('SINV-000001 posts to Other Income.');
  const other = { code: '4900', name: 'Other Income', type: 'Liability' };
  await expect(owner.put(`/accounts/${income.id}`, other)).rejects.toMatchObject({ code: 'ACCOUNT_IN_USE' });
  // Sales with tax look for theirs by its code.
  const tax = chart.get('2100');
  await expect(remove(tax.id)).rejects.toMatchObject({ code: 'ACCOUNT_IN_USE' });
  const moved = owner.put(`/accounts/${tax.id}`, { code: '2105', name: 'Sales tax', type: 'Liability' });
  await expect(moved).rejects.toMatchObject({ code: 'ACCOUNT_IN_USE' });
  // A new name alone is fine, since code and type stay as they are.
  await owner.put(`/accounts/${tax.id}`, { code: '2100', name: 'Sales tax', type: 'Liability' });
  // The service lets go of 6300 here. The order below names that account on its own line, so from
  // then on the order alone keeps it.
  await owner.put(`/services/${id}`, { ...service, expense_account_id: chart.get('6900').id });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Carrier' });
  const order = await owner.post('/purchase-orders', {
    supplier_id,
    items: [{ service_id: id, qty: '1', unit_cost: '50', expense_account_id }],
  });
  await expect(remove(expense_account_id)).rejects.toThrow(
    'PO-000001 still posts to Transport. Finish or cancel it first.',
  );
  await owner.post(`/purchase-orders/${order.id}/cancel`, { reason: 'Not needed any more' });
  // With the service moved and the order cancelled nothing names the account any more, and the
  // same call that was refused twice goes through.
  await remove(expense_account_id);
});

test('an account stays that a sale names, though its service was free: devices could not take the sale any more', async ({
  server,
}) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['services'] });
  const own = { code: '4977', name: 'Care', type: 'Income' };
  const { id: revenue_account_id } = await owner.post('/accounts', own);
  const service = { name: 'Check-up', pricing_model: 'quote' };
  const { id: care } = await owner.post('/services', { ...service, revenue_account_id });
  const { id: repair } = await owner.post('/services', { ...service, name: 'Repair' });
  // Care goes for 0 and Repair for 50: the sale has an amount, but 1 × 0 leaves nothing to post to
  // 4977. Only the line of the sale ties it to that account.
  const lines = { [care]: '0', [repair]: '50' };
  await owner.post('/sales', {
    service_items: Object.entries(lines).map(([service_id, unit_price]) => ({ service_id, qty: '1', unit_price })),
  });
  // Sent without its revenue account, the service no longer names 4977, which leaves the sale as
  // the one reason to refuse.
  await owner.put(`/services/${care}`, service);

  const path = `/accounts/${revenue_account_id}`;
  await expect(owner.delete(path)).rejects.toMatchObject({ code: 'ACCOUNT_IN_USE' });
  await expect(owner.put(path, { ...own, type: 'Expense' })).rejects.toMatchObject({ code: 'ACCOUNT_IN_USE' });
});

test('a recurring expense follows its account to another code', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const { id, name, type } = (await accountsOf(owner)).get('6300');
  const { id: schedule } = await owner.post('/expense-schedules', {
    id: randomUUID(),
    title: 'Van',
    frequency: 'Monthly',
    start_date: '2026-03-10',
    terms: {
      account_code: '6300',
      category: 'transport',
      amount: '10',
      tax_amount: '0',
      tax_code: 'STD',
      payment_method: 'cash',
      notes: '',
    },
  });
  // The schedule was given its account by code. Once 6300 has become 6310 and a new account takes
  // 6300, a schedule that kept the bare code would book the van under Tolls.
  await owner.put(`/accounts/${id}`, { code: '6310', name, type, parent_id: null });
  await owner.post('/accounts', { code: '6300', name: 'Tolls', type, parent_id: null });
  const { terms } = await owner.get(`/expense-schedules/${schedule}`);
  expect(terms.account_code).toBe('6310');
  // The schedule also keeps its account from being deleted, under the new code as under the old.
  await expect(owner.delete(`/accounts/${id}`)).rejects.toThrow('Van posts to Transport.');
});

test('what a device spends on an account that was deleted meanwhile never falls on the one that has its code now', async ({
  server,
}) => {
  const owner = await server.signUp();
  const fields = { code: '6150', name: 'Gifts', type: 'Expense', parent_id: null };
  const account = await owner.post('/accounts', fields);
  // Deleting comes first, for a code in use can't be given out a second time.
  await owner.delete(`/accounts/${account.id}`);
  await owner.post('/accounts', { ...fields, name: 'Bonuses' });
  const terminal = device(owner);
  // Code and id point to different accounts by now: 6150 is Bonuses, the id is the deleted Gifts.
  // The id has to decide.
  const spent = { amount_minor: 5000, expense_account_code: '6150', expense_account_id: account.id };
  const { results } = await terminal.push([terminal.operation('expense', { id: randomUUID(), ...spent })]);
  expect(results).toMatchObject([{ status: 'applied' }]);

  // Nor does money go where nobody finds it.
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const parent_id = (await accountsOf(owner)).get('1010').id;
  const bank = await owner.post('/accounts', { code: '1018', name: 'Old bank', type: 'Asset', parent_id });
  await owner.delete(`/accounts/${bank.id}`);
  // The same for money that comes in: the bank account was deleted, but the device took the
  // payment into it and the server must not refuse it.
  const paid = { direction: 'receipt', party_id, amount_minor: 100, method: 'bank', cash_account_id: bank.id };
  const answer = await terminal.push([terminal.operation('payment', { id: randomUUID(), ...paid })]);
  expect(answer.results).toMatchObject([{ status: 'applied' }]);
  const { rows }: Answer = await owner.get('/ledger/trial-balance?as_of=2026-03-31');
  const balances = rows.map(({ name, net_debit }: Answer) => `${name} ${net_debit}`);
  // Deleted accounts show up again with what fell on them: 5000 and 100 minor units are 50.00 and
  // 1.00. Other accounts have rows as well, hence the loose comparison.
  expect(balances).toEqual(expect.arrayContaining(['Gifts 50.00', 'Old bank 1.00']));
  expect(balances.join()).not.toContain('Bonuses');
});

test('a journal is posted once, taken back once and corrected in one step', async ({ server }) => {
  const owner = await server.signUp();
  const body = await capital(owner);
  expect(await owner.post('/journal', body)).toMatchObject({ id: body.id, replayed: false, reference: 'JV-000001' });
  // The id makes a repeated request harmless: the second one finds the journal already there and
  // only reports it.
  expect(await owner.post('/journal', body)).toMatchObject({ id: body.id, replayed: true });
  // The search ignores case, as "paid" finds "Paid in", and both limits include their own value:
  // 100 to 100 finds 100.00, while 100.01 doesn't.
  const [row] = await owner.get('/journal?q=paid&min_amount=100&max_amount=100&account_type=Equity');
  expect(row).toMatchObject({
    id: body.id,
    date: '2026-03-10',
    total: '100.00',
    currency: 'PKR',
    source_type: 'manual',
  });
  expect(await owner.get('/journal?min_amount=100.01')).toEqual([]);
  const repaid = await capital(owner, { id: randomUUID(), date: '2026-03-01' });
  expect(await owner.post('/loans/repayments', repaid)).toMatchObject({ id: repaid.id, replayed: false });
  expect(await owner.post('/loans/repayments', repaid)).toMatchObject({ id: repaid.id, replayed: true });

  // A correction takes its day as entry_date, so the usual date is set to undefined and drops out
  // of the request.
  const corrected = await proved(owner, `/journal/${body.id}/correct`, {
    ...(await capital(owner, { date: undefined, entry_date: '2026-03-09' })),
    reason: 'Wrong day',
  });
  expect(corrected).toMatchObject({ original_id: body.id, replacement_id: corrected.id });
  const reversal = { original_id: body.id, replayed: true, already_reversed: true, id: corrected.reversal_id };
  // The correction has already taken the journal back. Asking again gives the reversal that
  // exists, and the new id in the request goes unused.
  expect(await owner.post(`/journal/${body.id}/reverse`, { id: randomUUID() })).toEqual(reversal);
  expect(await owner.get(`/journal/${corrected.reversal_id}`)).toMatchObject({
    memo: 'Wrong day',
    source_type: 'reversal',
    lines: [
      { code: '1000', debit: '0.00', credit: '100.00' },
      { code: '3000', debit: '100.00', credit: '0.00' },
    ],
  });
  expect(await owner.get(`/journal/${corrected.id}`)).toMatchObject({ reference: 'JV-000001-C' });
  // Original, repayment, reversal and replacement make four. A replay or a second reversal that
  // posted anything would make it more.
  expect(await owner.get('/journal')).toHaveLength(4);
});

test('what one customer owes can be moved to another', async ({ server }) => {
  const owner = await server.signUp();
  const [ali, bilal] = [
    await owner.post('/customers', { name: 'Ali' }),
    await owner.post('/customers', { name: 'Bilal' }),
  ];
  const account_id = (await accountsOf(owner)).get('1100').id;
  // Both lines are on the same account, so its balance moves by 40 − 40 = 0. Only the parties
  // change: Ali owes 40 less, Bilal 40 more.
  const lines = [
    { account_id, party_id: bilal.id, debit: '40' },
    { account_id, party_id: ali.id, credit: '40' },
  ];
  // Neither id nor date is sent, and the journal is still taken as a new one.
  expect(await owner.post('/journal', { lines })).toMatchObject({ replayed: false });
  // The form lets it be posted: the notes of the lines may say why.
  const itself = lines.map((line) => ({ ...line, party_id: ali.id }));
  expect(await owner.post('/journal', { lines: itself })).toMatchObject({ replayed: false });
});

test('an entry that is posted ahead is taken back on its own day', async ({ server }) => {
  const owner = await server.signUp();
  const { id } = await owner.post('/journal', await capital(owner, { date: '2026-03-16' }));
  const reversal = await owner.post(`/journal/${id}/reverse`, {});
  expect(await owner.get(`/journal/${reversal.id}`)).toMatchObject({ date: '2026-03-16' });
  // Had the reversal been dated before the entry, the books up to 12 March would show 100 taken
  // back that was not yet posted. With both on the 16th there is nothing to show.
  expect((await owner.get('/ledger/trial-balance?as_of=2026-03-12')).rows).toEqual([]);
});

test('a correction leaves every month with what was right', async ({ server }) => {
  const owner = await server.signUp();
  const accounts = await accountsOf(owner);
  const rent = (amount: string) => [
    { account_id: accounts.get('6100').id, debit: amount },
    { account_id: accounts.get('1000').id, credit: amount },
  ];
  // Ending on the 28th gives a valid day for February too.
  const spent = async (month: string) => (await owner.get(`/ledger/pl?from=${month}-01&to=${month}-28`)).expense;
  const first = await owner.post('/journal', { date: '2026-01-05', lines: rent('900') });
  const correct = (id: string, entry_date: string, amount: string) =>
    owner.post(`/journal/${id}/correct`, { entry_date, reason: 'r'.repeat(1000), lines: rent(amount) });
  // January comes to 900 − 900 + 90 = 90. March stays at 0, which shows that the reversal went to
  // the month of the original and not to the day it was made.
  const { replacement_id } = await correct(first.id, '2026-01-05', '90');
  expect([await spent('2026-01'), await spent('2026-03')]).toEqual(['90.00', '0.00']);

  // What is closed stays as it is: the month that takes the replacement also takes the original back.
  const [year] = await owner.get('/fiscal-periods');
  // The list holds only the year until its months are made, so January can't be found before this.
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const january = (await owner.get('/fiscal-periods')).find((one: Answer) => one.startDate === '2026-01-01');
  await owner.post(`/fiscal-periods/${january.id}/close`, {});
  await expect(correct(replacement_id, '2026-01-05', '95')).rejects.toMatchObject({ code: 'PERIOD_CLOSED' });
  // With January closed, the reversal of 90 and the new 95 both go to February, which shows 95 −
  // 90 = 5, while January keeps its 90.
  await correct(replacement_id, '2026-02-03', '95');
  expect([await spent('2026-01'), await spent('2026-02'), await spent('2026-03')]).toEqual(['90.00', '5.00', '0.00']);
});

test('a journal that can not be right is refused whole', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale } = await openShop(owner);
  const accounts = await accountsOf(owner);
  const good = await capital(owner);
  const [cash, equity] = good.lines;
  const receivable = { account_id: accounts.get('1100').id, credit: '100' };
  // Each case bends the good journal in one place and names the code it must be refused with. The
  // status is 422 unless a third value says otherwise.
  const cases: [code: string, change: object, status?: number][] = [
    ['UNBALANCED', { lines: [cash, { ...equity, credit: '99.99' }] }],
    ['INVALID_AMOUNT', { lines: [{ ...cash, debit: '100.001' }, equity] }],
    ['PARTY_REQUIRED', { lines: [cash, receivable] }],
    // Nobody's advance would be missing in what customers owe.
    ['PARTY_REQUIRED', { lines: [cash, { ...receivable, account_id: accounts.get('2170').id }] }],
    ['STOCK_VALUE', { lines: [cash, { ...equity, account_id: accounts.get('1200').id }] }],
    ['ACCOUNT_NOT_FOUND', { lines: [{ ...cash, account_id: randomUUID() }, equity] }, 404],
    ['FUTURE_DATE_CONFIRMATION_REQUIRED', { date: '2026-04-10' }],
    ['CURRENCY_MISMATCH', { currency: 'USD' }],
    ['INVALID_FIELD', { lines: [cash] }],
  ];
  // The code is also given to expect as its message, so a failure in the loop tells which case it
  // was.
  for (const [code, change, status = 422] of cases) {
    await expect(owner.post('/journal', { ...good, ...change }), code).rejects.toMatchObject({ status, code });
  }
  // All cases share one id and memo, so a journal that was stored in spite of its refusal would
  // turn up here.
  expect(await owner.get('/journal?q=Paid')).toEqual([]);
  // The date refused above is accepted once the header repeats that very day.
  await owner.post('/journal', { ...good, date: '2026-04-10' }, { 'x-confirm-future-date': '2026-04-10' });

  await till.do(['sale', sale('1')]);
  const [entry] = await owner.get('/journal?q=INV-000001');
  // The entry belongs to a sale, so it can't be reversed as a journal on its own.
  await expect(owner.post(`/journal/${entry.id}/reverse`, {})).rejects.toMatchObject({ code: 'DOCUMENT_ENTRY' });
});

test('two journals alike are pointed out', async ({ server }) => {
  const owner = await server.signUp();
  // The two differ only in id and reference. Day, memo, accounts and amounts are the same, and
  // that is enough to count as a possible duplicate.
  for (const reference of ['A', 'B']) await owner.post('/journal', await capital(owner, { reference }));
  // Another memo is enough to keep this one out of the pair. The comparison below wants exactly
  // two entries, so a third would fail it.
  await owner.post('/journal', await capital(owner, { reference: 'C', memo: 'From my brother' }));
  const { anomalies } = await owner.get('/journal/anomalies');
  // At night, all three are also pointed out for their hour.
  expect(anomalies.filter((anomaly: Answer) => anomaly.is_error)).toMatchObject([
    { reference: 'B', debit: '100.00', reason: 'Possible duplicate' },
    { reference: 'A', credit: '100.00', reason: 'Possible duplicate' },
  ]);
});

test('a closed month takes no document until it is opened again', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK' });
  const { till, sale } = await openShop(owner);
  const [year] = await owner.get('/fiscal-periods');
  expect(year).toMatchObject({ kind: 'year', name: 'FY 2025-26', startDate: '2025-07-01', end_date: '2026-06-30' });
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const periods = await owner.get('/fiscal-periods');
  // The year itself and its twelve months.
  expect(periods).toHaveLength(13);
  const march = periods.find(({ name }: Answer) => name === 'March 2026');
  expect(march).toMatchObject({ parentId: year.id, start_date: '2026-03-01', end_date: '2026-03-31', status: 'open' });

  await expect(owner.post(`/fiscal-periods/${year.id}/close`, {})).rejects.toMatchObject({ code: 'MONTHS_OPEN' });
  const path = `/fiscal-periods/${march.id}`;
  expect(await owner.post(`${path}/close`, {})).toMatchObject({
    id: march.id,
    status: 'closed',
    close_check_id: expect.any(String),
    verified: { bank: true, tax: true },
  });
  await expect(owner.post('/journal', await capital(owner))).rejects.toMatchObject({
    status: 409,
    code: 'PERIOD_CLOSED',
  });
  // Built once and pushed twice, under the same id. The first push is rejected, and that must not
  // stick: after the month is reopened, the same operation has to be applied.
  const late = till.operation('sale', sale('1'));
  expect((await till.push([late])).results).toMatchObject([{ status: 'rejected' }]);

  await expect(owner.post(`${path}/reopen`, { reason: 'oops' })).rejects.toMatchObject({
    message: 'The value of "reason" must have at least 8 characters.',
  });
  await owner.post(`${path}/reopen`, { reason: 'A late bill came in' });
  expect((await till.push([late])).results).toMatchObject([{ status: 'applied' }]);
  // A lock goes further than closing: the month counts as locked, not closed, so even a proper
  // reason doesn't reopen it.
  await owner.post(`${path}/lock`, {});
  await expect(owner.post(`${path}/reopen`, { reason: 'A late bill came in' })).rejects.toMatchObject({
    code: 'PERIOD_NOT_CLOSED',
  });
});

test('what lies before closed books is closed with them, and opened from the latest on', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK' });
  const accounts: Answer[] = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((account) => account.code === code)?.id;
  const lines = [
    { account_id: idOf('1000'), debit: '9' },
    { account_id: idOf('3000'), credit: '9' },
  ];
  const post = (date: string) => owner.post('/journal', { date, lines });
  await owner.get('/fiscal-periods');
  await post('2024-08-01');
  // The newest year comes first. The second is the one from July 2024 to June 2025, in which the
  // journal of August 2024 lies.
  const [year, before] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const periods = async (): Promise<Answer[]> => owner.get('/fiscal-periods');
  // Looks the period up by name at each call. Only reopening needs a reason, and "A late bill" is
  // long enough with its 11 characters.
  const change = async (name: string, step: string) => {
    const found = (await periods()).find((period) => period.name === name);
    return owner.post(`/fiscal-periods/${found?.id}/${step}`, step === 'reopen' ? { reason: 'A late bill' } : {});
  };
  /** Each day as the server takes it, which a device without a connection must know by the list alone. */
  const expectOpen = async (days: Readonly<Record<string, boolean>>) => {
    const told = (await periods()).map(({ start_date: start, end_date: end, status }) => ({ start, end, status }));
    for (const [day, isOpen] of Object.entries(days)) {
      // A day for which no period is found counts as open here, since every holds for an empty
      // list.
      expect([day, periodsOf(day, told).every(({ status }) => status === 'open')]).toEqual([day, isOpen]);
      // A journal that was taken has no code in its answer, so undefined stands for success. Each
      // open day thereby gets a real posting that stays in the book.
      const answer = await post(day).catch(({ code }) => ({ code }));
      expect([day, answer.code]).toEqual([day, isOpen ? undefined : 'PERIOD_CLOSED']);
    }
  };
  // Closing September takes July, August and the whole time before along, back to 2023, but
  // nothing after it.
  await change('September 2025', 'close');
  await expectOpen({ '2023-01-01': false, '2024-08-01': false, '2025-07-31': false, '2025-10-01': true });
  // Whoever takes something of the year before back reads that its books can be reopened.
  for (const [day, leaves_year] of [
    ['2024-08-01', true],
    ['2025-09-02', false],
  ])
    expect(await owner.get(`/fiscal-periods/reversal-day?day=${day}`)).toMatchObject({ leaves_year });
  // Opens this one month: July before it and September after it stay closed.
  await change('August 2025', 'reopen');
  await expectOpen({ '2023-01-01': false, '2025-07-31': false, '2025-08-02': true, '2025-09-02': false });
  // The last month closes all those before it, August included, and only then can the year itself
  // be closed.
  await change('June 2026', 'close');
  await change(year.name, 'close');
  expect(new Set((await periods()).map(({ status }) => status))).toEqual(new Set(['closed']));
  // The earlier year can't open while the later one is closed, so the two are reopened from the
  // latest back.
  await expect(change(before.name, 'reopen')).rejects.toMatchObject({ code: 'PERIOD_CLOSED' });
  await change(year.name, 'reopen');
  await change(before.name, 'reopen');
  // Reopening a year doesn't open its months: August 2025 is still closed, while the time before
  // both years is free again.
  await expectOpen({ '2023-01-01': true, '2025-08-02': false });
});

test('months that an earlier release has left open before a closed one are closed with the update, but none that somebody reopened', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK' });
  const [year] = await owner.get('/fiscal-periods');
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const periods = async (): Promise<Answer[]> => owner.get('/fiscal-periods');
  const change = async (name: string, step: string) => {
    const found = (await periods()).find((period) => period.name === name);
    await owner.post(`/fiscal-periods/${found?.id}/${step}`, step === 'reopen' ? { reason: 'A late bill' } : {});
  };
  await change('October 2025', 'close');
  // Closing October has closed July to September with it. August is then opened by a person, which
  // the update has to tell apart from the months that are merely left open.
  await change('August 2025', 'reopen');
  const path = await server.bookOf(owner);
  // Remembered before the restart, so the pull further down brings just what the update itself has
  // changed.
  const { server_seq: since } = await owner.get('/sync/status');
  await server.restart(async () => {
    const book = openSqlite(path);
    // Puts the book into the state an earlier release could leave: both months go back to open
    // without passing through the server. Removing the migration's record below makes it run again
    // at the start.
    book.run("UPDATE fiscal_periods SET status = 'open' WHERE name IN ('July 2025', 'September 2025')");
    book.run("DELETE FROM server_migrations WHERE id = '2027-01-02 periods before closed ones'");
    book.close();
  });
  const open = (await periods()).filter(({ status }) => status === 'open').map(({ name }) => name);
  // July and September are missing from the open ones, August is still among them. Only the first
  // three are compared, as the later months are open too.
  expect(open.slice(0, 3)).toEqual([year.name, 'August 2025', 'November 2025']);
  const { changes } = await owner.get(`/sync/pull?since=${since}`);
  const told = changes.map(({ payload }: Answer) => `${payload.name} ${payload.status}`);
  // The update must reach devices as ordinary changes, or they would go on taking July and
  // September for open. August isn't told, since nothing happened to it.
  expect(told).toEqual(['July 2025 closed', 'September 2025 closed']);
});

test('a month is closed also once the tax of its sales goes to another account', async ({ server }) => {
  const owner = await server.signUp();
  const { id: payable_account_id } = await owner.post('/accounts', { code: '2115', name: 'PRA', type: 'Liability' });
  const code = { code: 'PRA', name: 'Services', tax_type: 'sales' };
  await owner.post('/tax/codes', { ...code, payable_account_id });
  await owner.post('/tax/rates', { tax_code: 'PRA', rate_percent: '16', mode: 'exclusive', valid_from: '2026-01-01' });
  await owner.post('/modules/enable', { modules: ['services'] });
  const { id: service_id } = await owner.post('/services', { name: 'Repair', sale_price: '100' });
  // A rate of 160,000 parts per million is 16 percent, added on top of the price: 100 + 16 =
  // 116.00, which is what was paid.
  const service_items = [{ service_id, qty: '1', unit_price: '100', tax_code: 'PRA', tax_rate_ppm: 160_000 }];
  const sale = await owner.post('/sales', { items: [], service_items });
  expect(sale).toMatchObject({ balance: '0.00', amount_paid_exact: '116.00' });
  // The code is sent again without its account, so tax from now on goes elsewhere, while the 16.00
  // already posted remain on 2115. The closing of the year must still go through.
  await owner.post('/tax/codes', code);
  const [year] = await owner.get('/fiscal-periods');
  expect(await owner.post(`/fiscal-periods/${year.id}/close`, {})).toMatchObject({ status: 'closed' });
});

test('what was posted keeps its fiscal year when the year ends on another day', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'AE' });
  const years = async () =>
    (await owner.get('/fiscal-periods')).map(({ startDate, endDate }: Answer) => `${startDate} ${endDate}`);
  expect(await years()).toEqual(['2026-01-01 2026-12-31']);
  await owner.put('/settings', { fiscal_year_end: '31 March' });
  // Nothing is posted yet, so the calendar year gives way entirely to the new one instead of
  // standing beside it.
  expect(await years()).toEqual(['2025-04-01 2026-03-31']);
  // This day lies before 2026, so once years end in December again, one for 2025 is needed next to
  // the current one.
  await owner.post('/expenses', { amount: '10', date: '2025-12-05', account_code: '6000', payment_method: 'cash' });
  await owner.put('/settings', { fiscal_year_end: '31 December' });
  expect(await years()).toEqual(['2026-01-01 2026-12-31', '2025-01-01 2025-12-31']);
  // Whoever only tried it out has their year back, whole.
  await owner.put('/settings', { fiscal_year_end: '30 June' });
  // A year from July to June holds both the expense of December and the present day, so a single
  // one is enough again.
  expect(await years()).toEqual(['2025-07-01 2026-06-30']);
});

test('no day lies in two years when the year ends on another day from now on', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK' });
  const [year] = await owner.get('/fiscal-periods');
  // With its months made, the year stays as it is when the setting changes, and the new end only
  // applies after it.
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  await owner.put('/settings', { fiscal_year_end: '31 December' });
  // Goes past the end of June, so that the present day needs a new year.
  server.pass({ days: 120 });
  const later = await server.signIn(owner);
  const years = (await later.get('/fiscal-periods')).filter(({ kind }: Answer) => kind === 'year');
  // The year in between is a short one of six months. A full calendar year 2026 would cover
  // January to June a second time.
  expect(years.map(({ startDate, endDate }: Answer) => [startDate, endDate])).toEqual([
    ['2026-07-01', '2026-12-31'],
    ['2025-07-01', '2026-06-30'],
  ]);
});
