/*
 * Follows money and stock through the server and compares account balances after each step. The
 * tests cover payments and advances, expenses, counts and transfers, refusals, the wording of
 * memos and the warning about an empty drawer. Each signs up its own owner, so numbers and
 * balances start afresh. In the balances a debit is above zero and a credit below, so a debt to a
 * supplier or a customer's deposit reads as negative.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Answer, test } from './harness.ts';
import { openShop } from './ledger/device.ts';
import { balances, expectAgreement, proved } from './proved.ts';

test('one payment settles several documents, and an advance waits for its own', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  // A piece costs 150, so the first sale is owed 150 and the second 300.
  const [first, second] = [sale('1'), sale('2')];
  await till.do(['sale', first], ['sale', second]);
  const [cash] = await owner.get('/payment-sources');
  // Further terms come last, so they replace the defaults; the id is new at each call.
  const payment = (more: object) => ({
    id: randomUUID(),
    party_id: buyer,
    direction: 'receipt',
    payment_date: '2026-03-10',
    currency: 'PKR',
    amount: '200',
    cash_account_id: cash.id,
    payment_method: 'cash',
    allocation_policy: 'on_account',
    ...more,
  });
  const part = (document: Answer, amount: string) => ({ kind: 'sale', document_id: document.id, amount });
  const allocations = [part(first, '150'), part(second, '50')];
  // Only 50 of the 200 are assigned here. With selected documents the parts have to add up to the
  // whole payment.
  const less = payment({ allocation_policy: 'selected', allocations: allocations.slice(1) });
  await expect(owner.post('/payments', less)).rejects.toMatchObject({ code: 'ALLOCATION_MISMATCH' });
  const split = await proved(
    owner,
    '/payments',
    payment({ allocation_policy: 'selected', allocations, reference: ' R 1 ' }),
  );
  expect(split).toMatchObject({ payment_no: 'RCP-000001', status: 'posted', reference: 'R 1' });
  const open = async () => (await owner.get(`/parties/${buyer}/open-documents?direction=receipt`)).documents;
  // 150 paid the first sale in full, so it is no longer open; 50 of the 300 went to the second.
  expect(await open()).toMatchObject([{ id: second.id, kind: 'sale', outstanding: '250.00' }]);
  // Nothing is owed on the first sale any more, so even 1 is too much.
  await expect(owner.post('/payments', payment({ allocations: [part(first, '1')] }))).rejects.toMatchObject({
    code: 'OVER_ALLOCATED_DOCUMENT',
  });

  const advance = await proved(owner, '/payments', payment({ accounting_treatment: 'advance' }));
  // The advance leaves what the buyer owes at 250. It is a debt of the shop until it is applied,
  // while the drawer already holds 200 + 200.
  expect(await balances(owner, '1100', '2170', '1000')).toEqual(['250.00', '-200.00', '400.00']);
  // The id names this application and not the payment, as it is needed below to release it and to
  // send it again.
  const applied = { id: randomUUID(), ...part(second, '120') };
  await proved(owner, `/payments/${advance.id}/apply-advance`, applied);
  // In minor units, 20000 - 12000 are left of the advance and 25000 - 12000 are still owed on the
  // sale.
  expect(await owner.get(`/payments/${advance.id}/advance`)).toMatchObject({
    available_minor: '8000',
    documents: [{ id: second.id, outstanding_minor: '13000' }],
    allocations: [{ id: applied.id, sale_id: second.id, amount_minor: '12000' }],
  });
  // Applying moves 120 from one account to the other; the drawer has no part in it.
  expect(await balances(owner, '1100', '2170')).toEqual(['130.00', '-80.00']);
  // Nothing more is charged by that.
  const { rows: told } = await owner.get(`/customers/${buyer}/history`);
  expect(told.map(({ reference }: Answer) => reference)).toEqual([
    'INV-000001',
    'INV-000002',
    'RCP-000001',
    'RCP-000002',
  ]);
  // As long as a part of it pays a sale, the advance can't be taken back; the release has to come
  // first.
  await expect(owner.post(`/payments/${advance.id}/reverse`, {})).rejects.toMatchObject({ code: 'ADVANCE_APPLIED' });
  await proved(owner, `/payments/${advance.id}/allocations/${applied.id}/release`, { reason: 'Wrong invoice' });
  const { logs } = await owner.get(`/audit-logs/payment_allocation/${applied.id}`);
  const why = { document: 'INV-000002', amount: '120.00', reason: 'Wrong invoice' };
  expect(logs).toMatchObject([{ reference: advance.payment_no, after_state: why }]);
  // Whoever never heard that it was applied sends it again.
  const late = await proved(owner, `/payments/${advance.id}/apply-advance`, applied);
  // The id is known as released, so the repeated request says so and the balances stay as they
  // were after the release.
  expect([late.released, ...(await balances(owner, '1100', '2170'))]).toEqual([true, '250.00', '-200.00']);
  await proved(owner, `/payments/${advance.id}/reverse`, { id: randomUUID() });
  // Only the 200 of the advance leave the drawer; the split payment stays.
  expect(await balances(owner, '1100', '2170', '1000')).toEqual(['250.00', '0', '200.00']);
  expect(await owner.get('/payments')).toMatchObject([{ status: 'void' }, { status: 'posted' }]);
});

test('a deposit is a deposit again when the sale that it paid is taken back', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  const [wrong, right] = [sale('1'), sale('2')];
  await till.do(['sale', wrong], ['sale', right]);
  const deposit = { party_id: buyer, direction: 'receipt', accounting_treatment: 'advance', amount: '150' };
  const { id } = await owner.post('/payments', { id: randomUUID(), ...deposit });
  const apply = (document: Answer, amount: string) => ({
    id: randomUUID(),
    kind: 'sale',
    document_id: document.id,
    amount,
  });
  // It is kept in a variable because the next request repeats its id with another amount. The same
  // id may not stand for two different applications.
  const whole = apply(wrong, '150');
  await owner.post(`/payments/${id}/apply-advance`, whole);
  const otherAmount = owner.post(`/payments/${id}/apply-advance`, { ...whole, amount: '100' });
  await expect(otherAmount).rejects.toMatchObject({ code: 'IDEMPOTENCY_CONFLICT' });

  await owner.post(`/sales/${wrong.id}/reverse`, { reason: 'Somebody else bought it', with_payments: true });
  // Even with_payments leaves the deposit alone: its 150 stay in the drawer and are owed to the
  // buyer again. The 300 are those of the other sale.
  expect(await balances(owner, '1100', '2170', '1000')).toEqual(['300.00', '-150.00', '150.00']);
  await owner.post(`/payments/${id}/apply-advance`, apply(right, '150'));
  // The freed deposit can pay the right sale: 300 - 150 remain.
  expect(await balances(owner, '1100', '2170', '1000')).toEqual(['150.00', '0', '150.00']);
  await expectAgreement(owner);
});

test('an expense is paid or owed, with its tax apart', async ({ server }) => {
  const owner = await server.signUp();
  const mill = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const expense = (more: object) => ({
    id: randomUUID(),
    currency: 'PKR',
    expense_date: '2026-03-10',
    category: 'rent',
    account_code: '6000',
    description: 'March',
    party_id: null,
    amount: '100',
    tax_code: 'STD',
    tax_amount: '0',
    payment_method: 'bank',
    notes: 'March',
    ...more,
  });
  await proved(owner, '/expenses', expense({}));
  const owed = await proved(owner, '/expenses', expense({ party_id: mill.id, payment_method: 'ap', tax_amount: '17' }));
  // The amount is without tax. The owed expense adds 100 to the rent, 17 to the tax account and
  // 117 to what suppliers are owed; the bank paid only the first one.
  expect(await balances(owner, '6000', '1300', '1010', '2000')).toEqual(['200.00', '17.00', '-100.00', '-117.00']);
  expect((await owner.get('/expenses?q=&from=&to=&category=rent'))[0]).toMatchObject({
    amount: '100.00',
    vendor: 'Ravi Mills',
    payment_method: 'ap',
    status: 'posted',
  });
  await proved(owner, `/expenses/${owed.id}/reverse`, { id: randomUUID() });
  // The reversal takes back the tax and the debt as well, and leaves the 100 that the bank paid.
  expect(await balances(owner, '6000', '1300', '2000')).toEqual(['100.00', '0', '0']);
  await expect(owner.post('/expenses', expense({ payment_method: 'ap' }))).rejects.toMatchObject({
    code: 'SUPPLIER_REQUIRED',
  });
  // What was taken back is listed, and counts in no sum.
  const shown = await owner.get('/expenses?q=ravi&page=1&pageSize=1');
  // The search finds the expense by the name of its supplier. It is the only match and void, so
  // there is no category to sum.
  expect(shown).toMatchObject({ total: 1, rows: [{ status: 'void' }], categories: [] });
  // Two expenses exist by now, but only the one that still stands is counted.
  expect((await owner.get('/expenses?page=1&pageSize=1')).categories).toEqual([
    { category: 'rent', count: 1, total: '100.00' },
  ]);

  // Its first rate starts a day later.
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: 17, valid_from: '2026-03-11' });
  await proved(owner, '/expenses', expense({ party_id: mill.id, payment_method: 'ap' }));
  // An expense of the day before the first rate is still accepted with its tax code, and with no
  // tax nothing reaches 1300.
  expect(await balances(owner, '6000', '1300', '2000')).toEqual(['200.00', '0', '-100.00']);
});

test('a count and a transfer change the stock where it lies', async ({ server }) => {
  const owner = await server.signUp();
  const { rice, till } = await openShop(owner);
  const [shop] = await owner.get('/locations');
  const godown = await owner.post('/locations', { name: 'Godown', code: 'GD' });
  const transfer = {
    id: randomUUID(),
    from_warehouse_id: shop.id,
    to_warehouse_id: godown.id,
    transfer_date: '2026-03-10',
    reason: 'Full shelves',
    items: [{ product_id: rice, qty: '12' }],
  };
  const stock = async () =>
    new Map((await owner.get('/stock/by-location')).map((row: Answer) => [row.location, `${row.qty} ${row.value}`]));
  await proved(owner, '/stock-transfers', transfer);
  // Sorted as text, 12 comes before 8. Of 20 pieces at 100 each, 12 were moved and 8 stayed.
  expect([...(await stock()).values()].sort()).toEqual(['12 1200.00', '8 800.00']);

  const count = (counted_qty: string) => ({
    id: randomUUID(),
    reason: 'Yearly count',
    adjustment_date: '2026-03-10',
    items: [{ product_id: rice, counted_qty }],
  });
  const counted = await proved(owner, '/stock-adjustments', count('7.5'));
  // The count names no place and is compared with the 8 in the shop, not with all 20: 7.5 - 8 =
  // -0.5.
  expect(counted).toMatchObject({ status: 'posted', net_qty: '-0.5', line_count: 1 });
  // Half a piece at 100 is 50, which leaves 2000 - 50 in stock.
  expect(await balances(owner, '1200', '5100')).toEqual(['1950.00', '50.00']);
  // This count finds no difference, but it states again what lies there. That is why reversing the
  // first one doesn't bring back the half piece.
  await proved(owner, '/stock-adjustments', count('7.5'));
  await proved(owner, `/stock-adjustments/${counted.id}/reverse`, { id: randomUUID(), reason: 'Found it' });
  // The second count stays.
  await proved(owner, `/stock-transfers/${transfer.id}/reverse`, { id: randomUUID() });
  // The godown is empty again, and its 12 pieces are not added to the 7.5 that were counted in the
  // shop after the transfer.
  expect([...(await stock()).values()]).toEqual(['7.5 750.00']);
  const kinds = new Set((await till.pull()).map(({ entity_type }) => entity_type));
  expect([kinds.has('stock_adjustment'), kinds.has('stock_movement')]).toEqual([true, true]);
});

test('nothing is posted to an account or under a tax code that doesn’t fit, whatever door it comes by', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { buyer, rice, till } = await openShop(owner);
  await owner.post('/modules/enable', { modules: ['services'] });
  const { id: party_id } = await owner.post('/suppliers', { name: 'Carrier' });
  const { id: service_id } = await owner.post('/services', { name: 'Transport', price: '150' });
  const dollars = await owner.post('/bank-accounts', { code: '1055', name: 'Dollars', currency: 'USD' });
  const closed = await owner.post('/accounts', { code: '6055', name: 'Old van', type: 'Expense' });
  // An account has to exist before it can be put out of use, hence two requests.
  await owner.put(`/accounts/${closed.id}`, { code: '6055', name: 'Old van', type: 'Expense', active: false });
  const debtors = (await owner.get('/accounts')).find((one: Answer) => one.code === '1100');
  const day = '2026-03-10';
  // A refused operation of a device doesn't fail the request; the reason stands in its result.
  const push = async (kind: string, payload: object) =>
    (await till.push([till.operation(kind, { id: randomUUID(), ...payload })])).results[0].reason;
  // Acceptance and refusal both become a text, so one comparison shows each door that let
  // something through.
  const post = (path: string, body: object) =>
    owner.post(path, { id: randomUUID(), ...body }).then(
      () => 'posted',
      ({ message }) => message,
    );
  const work = { service_id, qty: '1', unit_cost: '50', expense_account_id: closed.id };
  const line = { description: 'Fuel', quantity: '1', unit_price: '50', account_id: dollars.account_id };
  // The code NONE comes with a rate of 5 percent here and was never added as a tax code.
  const sold = { product_id: rice, qty: '1', unit_price: '150', tax_code: 'NONE', tax_rate_ppm: 50_000 };
  const payment = { party_id: buyer, direction: 'receipt', amount_minor: 100, payment_date: day, method: 'bank' };
  // The account of the debtors exists and is in use, but it is the wrong type for an expense.
  const spent = { expense_date: day, amount_minor: 100, payment_method: 'cash', expense_account_id: debtors.id };
  expect({
    'work that was bought': await post('/purchases', { supplier_id: party_id, service_items: [work] }),
    'a bill': await post('/bills', { party_id, issue_date: day, due_date: day, items: [line] }),
    'a sale': await post('/sales', { items: [sold], payment_method: 'Cash' }),
    'a payment of a device': await push('payment', { ...payment, cash_account_id: dollars.account_id }),
    'an expense of a device': await push('expense', spent),
  }).toEqual({
    'work that was bought': 'Old van is no expense account that is in use.',
    'a bill': 'Dollars is kept in USD.',
    'a sale': 'Add the tax code NONE first.',
    'a payment of a device': 'Dollars is kept in USD.',
    'an expense of a device': 'Accounts Receivable is no expense account that is in use.',
  });
});

test('the ledger and the journal file say what an expense was for, however it was paid', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const spend = (terms: object) => owner.post('/expenses', { account_code: '6900', amount: '500', ...terms });
  const { account_id } = await spend({ notes: 'Toner — two boxes' });
  await spend({ description: 'Toner', tax_amount: '90', notes: 'Toner for the office' });
  await spend({ description: 'Drum', notes: 'for the old printer' });
  // Notes that already contain the description stand alone, so Toner isn't said twice; otherwise
  // the two are joined by a dot.
  const said = ['Toner — two boxes', 'Toner for the office', 'Drum · for the old printer'];
  // Several lines of one entry share a memo. The set keeps each once, in the order in which it
  // first came, so the order is compared as well.
  const memos = (rows: Answer[]) => [...new Set(rows.map(({ memo }) => memo))];
  expect(memos((await owner.get(`/ledger/gl/${account_id}`)).rows)).toEqual(said);
  // The expenses were sent without a day, so they are found only if the server's own day is this
  // one.
  const { lines } = await owner.get('/reports/journal-lines?from=2026-03-10&to=2026-03-10');
  expect(memos(lines)).toEqual(said);
});

test('whoever takes the drawer below zero is told once, by what is in it afterwards', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const [one, other] = [
    await owner.post('/customers', { name: 'Ali' }),
    await owner.post('/customers', { name: 'Sana' }),
  ];
  const { id } = await owner.post('/payments', { party_id: one.id, amount: '700' });
  const told = async (path: string, terms: object) => (await owner.post(path, terms)).warnings;
  const spent = { account_code: '6900', amount: '500', notes: 'Rent' };
  // 700 - 500 leaves 200, so there is nothing to warn of.
  expect(await told('/expenses', spent)).toBeUndefined();
  // For a moment the money is gone.
  expect(await told(`/payments/${id}/reverse`, { for_party_id: other.id, reason: 'Wrong name' })).toBeUndefined();
  // The payment only changed its customer, so the drawer still had 200 before this expense: 200 -
  // 500 = -300.
  expect(await told('/expenses', spent)).toMatchObject([
    { message: expect.stringMatching(/^Below zero: Cash in Hand -300.00 /) },
  ]);
  // It sinks further, to -800, but it was below zero before, and only the step across zero is
  // told.
  expect(await told('/expenses', spent)).toBeUndefined();
});
