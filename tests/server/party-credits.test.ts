import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { openSqlite } from '../../server/sqlite.ts';
import { type Answer, test } from './harness.ts';
import { openShop } from './ledger/device.ts';
import { balances, expectAgreement, proved } from './proved.ts';

test('a credit note is used on a sale and what is left is taken back', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  const sold = sale('1');
  await till.do(['sale', sold]);
  const body = { id: randomUUID(), party_id: buyer, currency: 'PKR', amount: '100', reason: 'Late delivery' };
  const note = await proved(owner, '/credit-notes', body);
  const path = `/credit-notes/${note.id}`;
  await proved(owner, `${path}/redeem`, { id: randomUUID(), amount: '60', sale_id: sold.id });
  expect(await owner.get(`/sales/${sold.id}`)).toMatchObject({ paid: '60.00', balance: '90.00' });
  expect(await balances(owner, '1100', '2150', '4100')).toEqual(['90.00', '-40.00', '100.00']);
  const voided = await owner.patch(`${path}/void`, { reason: 'Agreed' });
  expect(voided).toMatchObject({ id: note.id, status: 'void', released: '40.00', entry_id: expect.any(String) });
  expect(await owner.patch(`${path}/void`, { reason: 'Agreed' })).toMatchObject({ entry_id: voided.entry_id });
  expect(await balances(owner, '2150', '4100')).toEqual(['0', '60.00']);
  expect((await owner.get('/credit-notes?status=void')).rows).toMatchObject([{ balance: '0.00', original: '100.00' }]);
});

test('what is left of a credit goes from the month in which it was given, whatever was used of it since', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  const sold = sale('1');
  await till.do(['sale', sold]);
  const note = await owner.post('/credit-notes', { party_id: buyer, amount: '100', issued_at: '2026-02-20' });
  for (const amount of ['25', '35']) await owner.post(`/credit-notes/${note.id}/redeem`, { amount, sale_id: sold.id });
  const history = async () =>
    (await owner.get(`/customers/${buyer}/history`)).rows.map((row: Answer) => [row.reference, row.balance]);
  expect(await history()).toEqual([
    ['CN-000001', '-100.00'],
    ['INV-000001', '50.00'],
  ]);
  await owner.patch(`/credit-notes/${note.id}/void`, { reason: 'Agreed' });
  const { rows } = await owner.get('/ledger/trial-balance?as_of=2026-02-28');
  expect(rows.find(({ code }: Answer) => code === '4100')).toMatchObject({ net_debit: '60.00' });
  expect(await balances(owner, '1100', '2150', '4100')).toEqual(['90.00', '0', '60.00']);
  expect((await history())[0]).toEqual(['CN-000001', '-60.00']);
  await expectAgreement(owner);
});

test('a wrong credit goes from its own month, also once a refund or a use of it was taken back', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  const sold = sale('1');
  await till.do(['sale', sold]);
  const returned = async (as_of: string) => {
    const { rows } = await owner.get(`/ledger/trial-balance?as_of=${as_of}`);
    return rows.find(({ code }: Answer) => code === '4100')?.net_debit ?? '0.00';
  };
  for (const amount of ['115', '60']) {
    const note = await owner.post('/credit-notes', { party_id: buyer, amount: '115', issued_at: '2026-01-20' });
    const refund = await owner.post(`/customers/${buyer}/refund`, {
      amount,
      date: '2026-02-10',
      reason: 'Asked for it',
    });
    await owner.post(`/refunds/${refund.id}/reverse`, {});
    const use = await owner.post(`/credit-notes/${note.id}/redeem`, { amount, sale_id: sold.id });
    await owner.post(`/journal/${use.entry_id}/reverse`, { id: randomUUID() });
    expect(await returned('2026-01-31')).toBe('115.00');
    await owner.patch(`/credit-notes/${note.id}/void`, { reason: 'Given to the wrong one' });
    for (const day of ['2026-01-31', '2026-02-28', '2026-03-31'])
      expect([day, await returned(day)]).toEqual([day, '0.00']);
  }
  await expectAgreement(owner);
});

test('a credit that was given wrongly and used up can still be taken back', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  const sold = sale('2');
  await till.do(['sale', sold]);
  const note = await owner.post('/credit-notes', { party_id: buyer, amount: '100' });
  const use = (amount: string) => owner.post(`/credit-notes/${note.id}/redeem`, { amount, sale_id: sold.id });
  const used = [await use('30'), await use('70')];
  const takeBack = () => owner.patch(`/credit-notes/${note.id}/void`, { reason: 'Given to the wrong one' });
  await expect(takeBack()).rejects.toMatchObject({ code: 'CREDIT_USED' });
  for (const { entry_id } of used) await owner.post(`/journal/${entry_id}/reverse`, { id: randomUUID() });
  expect(await owner.get(`/credit-notes/${note.id}`)).toMatchObject({ status: 'open', balance: '100.00' });
  expect(await owner.get(`/sales/${sold.id}`)).toMatchObject({ balance: '300.00' });
  await takeBack();
  expect(await balances(owner, '1100', '2150', '4100')).toEqual(['300.00', '0', '0']);
  await expectAgreement(owner);
});

test('a settlement goes with what it came from, and a credit outlives the sale on which it was used', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { sale, buyer, rice, till } = await openShop(owner);
  const [returned, credited] = [sale('2'), sale('1')];
  await till.do(['sale', returned], ['sale', credited]);
  await owner.post('/returns', { sale_id: returned.id, items: [{ product_id: rice, qty: '1' }] });
  const note = await owner.post('/credit-notes', { party_id: buyer, amount: '150' });
  await owner.post(`/credit-notes/${note.id}/redeem`, { amount: '150', sale_id: credited.id });

  const { rows } = await owner.get(`/customers/${buyer}/payments`);
  for (const settlement of rows) {
    const taken = owner.post(`/payments/${settlement.id}/reverse`, {});
    await expect(taken).rejects.toMatchObject({ status: 409, code: 'SETTLEMENT' });
  }
  await owner.post(`/sales/${credited.id}/reverse`, { with_payments: true });
  // What is owed on the first sale, less the credit that is free again.
  expect(await balances(owner, '1100')).toEqual(['0']);
  const [used] = rows;
  expect(await owner.get(`/payments/${used.id}/advance`)).toMatchObject({ available_minor: '15000' });
  await expectAgreement(owner);
});

test('only credit is refunded, and only a debt is written off', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  const sold = sale('2');
  await till.do(['sale', sold]);
  const writeOff = { id: randomUUID(), amount: '100', reason: 'Moved away', sale_id: sold.id };
  const written = await proved(owner, `/customers/${buyer}/write-off`, writeOff);
  expect(written).toMatchObject({ write_off_no: 'WO-000001', amount: '100.00' });
  expect(await owner.get(`/sales/${sold.id}`)).toMatchObject({ balance: '200.00' });
  const refund = {
    id: randomUUID(),
    amount: '50',
    reason: 'Paid twice',
    method: 'cash',
    date: '2026-03-10',
    reference: null,
  };
  const refundPath = `/customers/${buyer}/refund`;
  await expect(owner.post(refundPath, refund)).rejects.toMatchObject({ code: 'REFUND_EXCEEDS_CREDIT' });

  const paid = await owner.post('/payments', { party_id: buyer, amount: '350', payment_method: 'cash' });
  const paidOut = await proved(owner, refundPath, refund);
  expect(paidOut).toMatchObject({ party_id: buyer, status: 'posted', journal_entry_id: expect.any(String) });
  expect(await balances(owner, '1100', '1000', '6500')).toEqual(['0', '300.00', '0']);
  await proved(owner, `/refunds/${refund.id}/reverse`, { id: randomUUID() });
  await owner.post(`/payments/${paid.id}/reverse`, {});
  expect(await balances(owner, '1100', '1000', '6500')).toEqual(['200.00', '0', '100.00']);
  await proved(owner, `/write-offs/${writeOff.id}/reverse`, { id: randomUUID() });
  expect(await balances(owner, '1100', '1000', '6500')).toEqual(['300.00', '0', '0']);
});

test('what was written off is due nowhere any more, whether its sale was named or not', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, till } = await openShop(owner);
  const { id: buyer } = await owner.post('/customers', { name: 'Bilal', opening_balance: '500' });
  const [first, second] = [sale('1', { customer_id: buyer }), sale('2', { customer_id: buyer })];
  await till.do(['sale', first], ['sale', second]);
  const due = async () =>
    (await owner.get(`/parties/${buyer}/open-documents?direction=receipt`)).documents.map(
      ({ id, outstanding }: Answer) => [id === first.id ? 'first' : 'second', outstanding],
    );
  const writeOff = (amount: string, more: object = {}) =>
    owner.post(`/customers/${buyer}/write-off`, { id: randomUUID(), amount, reason: 'Moved away', ...more });
  await expect(writeOff('200', { sale_id: first.id })).rejects.toMatchObject({ code: 'OVER_ALLOCATED_DOCUMENT' });
  const { id } = await writeOff('700');
  expect(await due()).toEqual([['second', '250.00']]);
  await owner.post(`/write-offs/${id}/reverse`, { id: randomUUID() });
  expect(await due()).toEqual([
    ['first', '150.00'],
    ['second', '300.00'],
  ]);
  await writeOff('950');
  expect(await due()).toEqual([]);
  await expectAgreement(owner);
});

test('money on account pays an opening balance before any newer bill', async ({ server }) => {
  const owner = await server.signUp();
  const { rice: product_id } = await openShop(owner);
  const { id: buyer } = await owner.post('/customers', { name: 'Bilal', opening_balance: '500' });
  const goods = [{ product_id, qty: '2', unit_price: '150' }];
  const sold = await owner.post('/sales', { customer_id: buyer, items: goods });
  const account = (await owner.get('/accounts')).find(({ code }: Answer) => code === '4900').id;
  const items = [{ description: 'Repair', quantity: '1', unit_price: '100', account_id: account }];
  const day = { issue_date: '2026-03-11', due_date: '2026-03-11' };
  const invoice = await owner.post('/invoices', { party_id: buyer, ...day, items });
  await owner.post(`/invoices/${invoice.id}/post`, {});
  const pay = (amount: string) => owner.post('/payments', { party_id: buyer, amount });
  const paid = async () => [
    (await owner.get(`/sales/${sold.id}`)).paid,
    (await owner.get(`/invoices/${invoice.id}`)).amount_paid,
  ];
  await pay('450');
  expect(await paid()).toEqual(['0.00', '0.00']);
  await pay('250');
  expect(await paid()).toEqual(['200.00', '0.00']);
  await pay('150');
  expect(await paid()).toEqual(['300.00', '50.00']);
  await expectAgreement(owner);
});

test('money that was paid back settles no document any more', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  const ahead = await owner.post('/payments', { party_id: buyer, amount: '200', accounting_treatment: 'advance' });
  const refund = await owner.post(`/customers/${buyer}/refund`, {
    amount: '150',
    reason: 'Not wanted',
    method: 'cash',
  });
  expect(await balances(owner, '1100', '2170')).toEqual(['0', '-50.00']);
  await expect(owner.post(`/payments/${ahead.id}/reverse`, {})).rejects.toMatchObject({ code: 'ADVANCE_REFUNDED' });
  const sold = sale('1');
  await till.do(['sale', sold]);
  const left = async () => (await owner.get(`/payments/${ahead.id}/advance`)).available_minor;
  expect(await left()).toBe('5000');
  const all = { id: randomUUID(), kind: 'sale', document_id: sold.id, amount: '150' };
  const applied = owner.post(`/payments/${ahead.id}/apply-advance`, all);
  await expect(applied).rejects.toMatchObject({ code: 'ADVANCE_EXCEEDED' });
  await owner.post(`/refunds/${refund.id}/reverse`, {});
  expect(await left()).toBe('20000');
  expect(await balances(owner, '1100', '2170')).toEqual(['150.00', '-200.00']);
});

test('an advance that had been entered as an ordinary payment gives what was refunded of it', async ({ server }) => {
  const owner = await server.signUp();
  const { id: party_id } = await owner.post('/customers', { name: 'Bilal' });
  const paid = { party_id, amount: '226', payment_date: '2026-03-04' };
  const { id: wrong } = await owner.post('/payments', paid);
  const { id: refund } = await owner.post(`/customers/${party_id}/refund`, { amount: '31', reason: 'Asked for it' });
  await owner.post(`/payments/${wrong}/reverse`, {});
  const { id } = await owner.post('/payments', { ...paid, accounting_treatment: 'advance' });
  expect(await balances(owner, '1100', '2170')).toEqual(['0', '-195.00']);
  await expect(owner.post(`/payments/${id}/reverse`, {})).rejects.toMatchObject({ code: 'ADVANCE_REFUNDED' });
  await owner.post(`/refunds/${refund}/reverse`, {});
  await owner.post(`/payments/${id}/reverse`, {});
  expect(await balances(owner, '1100', '2170', '1000')).toEqual(['0', '0', '0']);

  // Money that was paid too much goes back, and an advance comes in the same day.
  await owner.post('/payments', paid);
  await owner.post(`/customers/${party_id}/refund`, { amount: '100', reason: 'Paid twice' });
  await owner.post('/payments', { party_id, amount: '50', accounting_treatment: 'advance' });
  expect(await balances(owner, '1100', '2170')).toEqual(['-126.00', '-50.00']);
});

test('what is written off an invoice is paid on it, and due again once she pays after all', async ({ server }) => {
  const owner = await server.signUp();
  const [{ id: other }, { id: party_id }] = [
    await owner.post('/customers', { name: 'Bilal' }),
    await owner.post('/customers', { name: 'Ayesha' }),
  ];
  const sales = (await owner.get('/accounts')).find(({ code }: Answer) => code === '4900').id;
  const items = [{ description: 'Repair', quantity: '1', unit_price: '100', account_id: sales }];
  const invoices = [party_id, other].map((party_id) =>
    owner.post('/invoices', { party_id, issue_date: '2026-03-10', due_date: '2026-03-10', items }),
  );
  const [invoice, foreign] = await Promise.all(invoices);
  for (const { id } of [invoice, foreign]) await owner.post(`/invoices/${id}/post`, {});
  const writeOff = { id: randomUUID(), amount: '100', reason: 'Moved away', invoice_id: invoice.id };
  const path = `/customers/${party_id}/write-off`;
  await expect(owner.post(path, { ...writeOff, invoice_id: foreign.id })).rejects.toMatchObject({
    code: 'BAD_ALLOCATION',
  });
  await proved(owner, path, writeOff);
  expect(await owner.get(`/invoices/${invoice.id}`)).toMatchObject({ status: 'paid', amount_due: '0.00' });
  const undo = owner.post(`/invoices/${invoice.id}/reverse`, { id: randomUUID() });
  await expect(undo).rejects.toThrow('WO-000001 belongs to this invoice. Take it back first.');
  await proved(owner, `/write-offs/${writeOff.id}/reverse`, { id: randomUUID() });
  expect(await owner.get(`/invoices/${invoice.id}`)).toMatchObject({ status: 'sent', amount_due: '100.00' });
  await expectAgreement(owner);
});

test('a credit is taken off the invoice on which it was used, so that the invoice can be taken back', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { sale, buyer, rice, till } = await openShop(owner);
  const account = (await owner.get('/accounts')).find(({ code }: Answer) => code === '4900').id;
  const items = [{ description: 'Repair', quantity: '1', unit_price: '100', account_id: account }];
  const day = { issue_date: '2026-03-10', due_date: '2026-03-10' };
  const invoice = await owner.post('/invoices', { party_id: buyer, ...day, items });
  await owner.post(`/invoices/${invoice.id}/post`, {});
  const note = await owner.post('/credit-notes', { party_id: buyer, amount: '100' });
  await owner.post(`/credit-notes/${note.id}/redeem`, { amount: '100', kind: 'invoice', document_id: invoice.id });
  const takeBack = () => owner.post(`/invoices/${invoice.id}/reverse`, { id: randomUUID() });
  await expect(takeBack()).rejects.toMatchObject({ code: 'DOCUMENT_PAID' });
  const release = async () => {
    const [{ id }] = (await owner.get(`/customers/${buyer}/payments`)).rows;
    const { allocations } = await owner.get(`/payments/${id}/advance`);
    return owner.post(`/payments/${id}/allocations/${allocations[0].id}/release`, { reason: 'Wrong invoice' });
  };
  await release();
  await takeBack();
  expect(await balances(owner, '1100', '4100', '4900')).toEqual(['-100.00', '100.00', '0']);
  const later = await owner.post('/invoices', { party_id: buyer, ...day, items });
  await owner.post(`/invoices/${later.id}/post`, {});
  expect((await owner.get(`/customers/${buyer}/payments`)).rows).toMatchObject([{ is_paid_ahead: true }]);

  // Goods that came back stay so.
  const sold = sale('2');
  await till.do(['sale', sold]);
  await owner.post('/returns', { sale_id: sold.id, items: [{ product_id: rice, qty: '1' }] });
  await expect(release()).rejects.toMatchObject({ code: 'SETTLEMENT' });
});

test('money moves between the own accounts, with the fee apart', async ({ server }) => {
  const owner = await server.signUp();
  const sources = await owner.get('/payment-sources');
  const link = (method: string) =>
    owner.post('/bank-accounts', {
      account_id: sources.find((one: Answer) => one.method === method).id,
      name: method,
      institution: '',
    });
  const [cash, bank] = [await link('cash'), await link('bank')];
  const deposit = {
    id: randomUUID(),
    type: 'deposit',
    bank_account_id: bank.id,
    amount: '100.00',
    date: '2026-03-10',
    memo: '',
  };
  expect(await proved(owner, '/cashbook/transaction', deposit)).toMatchObject({
    entry_id: deposit.id,
    amount: '100.00',
  });
  const move = {
    id: randomUUID(),
    from: bank.id,
    to: cash.id,
    amount: '40.00',
    transfer_fee: '1.50',
    date: '2026-03-10',
    memo: '',
  };
  expect(await proved(owner, '/cashbook/move', move)).toMatchObject({ moved: '40.00', fee: '1.50' });
  expect(await balances(owner, '1000', '1010', '6350')).toEqual(['-60.00', '58.50', '1.50']);
  await proved(owner, `/cashbook/${move.id}/reverse`, { id: randomUUID() });
  const again = owner.post(`/cashbook/${move.id}/reverse`, { id: randomUUID() });
  await expect(again).rejects.toMatchObject({ code: 'ALREADY_REVERSED' });
  expect(await balances(owner, '1000', '1010', '6350')).toEqual(['-100.00', '100.00', '0']);
});

test('an advance can be used whatever else the customer owes, also after a part of it was refunded', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { sale, till } = await openShop(owner);
  const { id: buyer } = await owner.post('/customers', { name: 'Bilal', opening_balance: '500' });
  const paid = { party_id: buyer, amount: '600', payment_method: 'cash' };
  const advance = await owner.post('/payments', { ...paid, accounting_treatment: 'advance' });
  await owner.post(`/customers/${buyer}/refund`, { amount: '10', reason: 'Asked for it' });
  const accounts: Answer[] = await owner.get('/accounts');
  const accountOf = (code: string) => accounts.find((one) => one.code === code)?.id;
  await owner.post('/journal', {
    memo: 'Late fee',
    lines: [
      { account_id: accountOf('1100'), party_id: buyer, debit: '900' },
      { account_id: accountOf('4900'), credit: '900' },
    ],
  });
  const sold = { ...sale('1'), customer_id: buyer };
  await till.do(['sale', sold]);
  expect((await owner.get(`/customers/${buyer}/payments`)).rows).toMatchObject([{ is_paid_ahead: true }]);
  expect(await owner.get(`/payments/${advance.id}/advance`)).toMatchObject({ available_minor: '59000' });
  const part = { id: randomUUID(), kind: 'sale', document_id: sold.id, amount: '150' };
  expect(await owner.post(`/payments/${advance.id}/apply-advance`, part)).toMatchObject({ applied_minor: '15000' });
});

test('a refund or a write-off of an earlier day is judged by what was owed then, and is made once', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  await owner.post('/payments', { party_id: buyer, amount: '200', payment_date: '2026-03-04' });
  const refund = (amount: string, date = '2026-03-05') =>
    owner.post(`/customers/${buyer}/refund`, { amount, date, reason: 'Paid twice' });
  const wrong = await refund('150');
  await till.do(['sale', sale('2')]);
  await owner.post(`/refunds/${wrong.id}/reverse`, {});
  await expect(refund('50', '2026-03-10')).rejects.toMatchObject({ code: 'REFUND_EXCEEDS_CREDIT' });
  await refund('120');
  await expect(refund('81', '2026-03-04')).rejects.toMatchObject({ code: 'REFUND_EXCEEDS_CREDIT' });
  expect(await balances(owner, '1100')).toEqual(['220.00']);

  server.pass({ days: 5 });
  const given = (amount: string, date?: string) =>
    owner.post(`/customers/${buyer}/write-off`, { amount, date, reason: 'Gone away' });
  const early = await given('220');
  await owner.post('/payments', { party_id: buyer, amount: '500', accounting_treatment: 'advance' });
  await owner.post(`/write-offs/${early.id}/reverse`, {});
  await expect(given('200')).rejects.toMatchObject({ code: 'WRITE_OFF_EXCEEDS_DEBT' });
  await given('200', '2026-03-12');
  await expect(given('21', '2026-03-11')).rejects.toMatchObject({ code: 'WRITE_OFF_EXCEEDS_DEBT' });
  expect(await balances(owner, '1100', '2170', '6500')).toEqual(['20.00', '-500.00', '200.00']);
  await expectAgreement(owner);
});

test('a sale that is taken back takes only the money along that was for it by name', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, rice, buyer, till } = await openShop(owner);
  const wrong = sale('6');
  await till.do(['sale', wrong]);
  const cash = { party_id: buyer, payment_method: 'cash' };
  await owner.post('/payments', { ...cash, amount: '489' });
  // Without a policy of its own, money settles the oldest; this is what was applied later.
  const later = await owner.post('/payments', { ...cash, amount: '11', allocation_policy: 'on_account' });
  const part = { id: randomUUID(), kind: 'sale', document_id: wrong.id, amount: '11' };
  await owner.post(`/payments/${later.id}/apply-advance`, part);
  expect((await owner.get(`/sales/${wrong.id}`)).own_payments).toEqual([]);
  await owner.post(`/sales/${wrong.id}/reverse`, { reason: 'Too many' });
  expect(await balances(owner, '1000', '1100')).toEqual(['500.00', '-500.00']);

  const items = [{ product_id: rice, qty: '2', unit_price: '150' }];
  const first = await owner.post('/sales', { customer_id: buyer, items, amount_received: '100' });
  await owner.post(`/sales/${first.id}/pay`, { amount: '50' });
  const named = { allocation_policy: 'selected', allocations: [{ kind: 'sale', document_id: first.id, amount: '25' }] };
  await owner.post('/payments', { ...cash, amount: '25', ...named });
  const { own_payments } = await owner.get(`/sales/${first.id}`);
  expect(own_payments.map(({ amount }: Answer) => amount)).toEqual(['100.00', '50.00', '25.00']);
  const path = `/sales/${first.id}/reverse`;
  await expect(owner.post(path, { reason: 'Wrong' })).rejects.toMatchObject({ code: 'HAS_PAYMENTS' });
  await owner.post(path, { reason: 'Wrong', with_payments: true });
  expect(await balances(owner, '1000', '1100')).toEqual(['500.00', '-500.00']);
  await expectAgreement(owner);
});

test('goods of a sale that was given up lower the loss, and give no money that was never paid', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, rice, till } = await openShop(owner);
  const [first, second] = [sale('4'), sale('1')];
  await till.do(['sale', first], ['sale', second]);
  await owner.post(`/sales/${first.id}/pay`, { amount: '200' });
  const path = `/customers/${buyer}/write-off`;
  // The oldest debts, without a name.
  const given = await owner.post(path, { amount: '400', reason: 'Moved away' });
  await expect(owner.post(`/sales/${first.id}/reverse`, { with_payments: true })).rejects.toMatchObject({
    code: 'DOCUMENT_IN_USE',
    message: expect.stringContaining('WO-000001'),
  });
  const takeBack = (qty: string) => owner.post('/returns', { sale_id: first.id, items: [{ product_id: rice, qty }] });
  const earlier = await takeBack('2');
  expect(earlier).toMatchObject({ total: '300.00', given_back: 'write_off' });
  expect(await balances(owner, '1100', '6500')).toEqual(['150.00', '100.00']);
  const last = await takeBack('2');
  // She had paid 200 of it.
  expect(await balances(owner, '1100', '6500')).toEqual(['-50.00', '0']);
  const undo = () => owner.post(`/write-offs/${given.id}/reverse`, {});
  await expect(undo()).rejects.toMatchObject({ code: 'DOCUMENT_IN_USE' });
  // Else what had been given up would be owed again.
  const undoEarlier = owner.post(`/returns/${earlier.id}/reverse`, {});
  await expect(undoEarlier).rejects.toMatchObject({ message: expect.stringContaining(last.return_no) });
  for (const { id } of (await owner.get('/returns')).rows ?? [last]) await owner.post(`/returns/${id}/reverse`, {});
  await undo();
  expect(await balances(owner, '1100', '6500')).toEqual(['550.00', '0']);
  await expectAgreement(owner);
});

test('who brings all back of debts that were given up in part has what was paid, and reads what came back', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { sale, buyer, rice, till } = await openShop(owner);
  const [first, second] = [sale('2'), sale('5')];
  await till.do(['sale', first], ['sale', second]);
  await owner.post(`/customers/${buyer}/write-off`, { amount: '600', reason: 'Moved away' });
  await owner.post('/payments', { party_id: buyer, amount: '150' });
  const giveBack = ({ id: sale_id }: { id: string }, qty: string) =>
    owner.post('/returns', { sale_id, items: [{ product_id: rice, qty }] });
  await giveBack(second, '5');
  expect(await balances(owner, '1100', '6500')).toEqual(['0', '150.00']);
  await giveBack(first, '1');
  await giveBack(first, '1');
  expect(await balances(owner, '1100', '6500')).toEqual(['-150.00', '0']);
  await expectAgreement(owner);

  // Nothing was owed on it, but it came back.
  server.pass({ days: 1 });
  const third = { ...sale('4'), sale_date: '2026-03-11' };
  await till.do(['sale', third]);
  await owner.post(`/customers/${buyer}/write-off`, { amount: '450', reason: 'Moved away', sale_id: third.id });
  const all = await giveBack(third, '3');
  const { rows } = await owner.get(`/customers/${buyer}/history`);
  expect(rows.slice(-2)).toMatchObject([
    { reference: all.return_no, credit: '450.00' },
    { reference: all.return_no, debit: '450.00', memo: 'Had been written off' },
  ]);
  await owner.post('/payments', { party_id: buyer, amount: '300' });
  await owner.post(`/returns/${all.id}/reverse`, {});
  expect(await balances(owner, '1100', '6500'), 'no credit beside a loss').toEqual(['0', '150.00']);
  await expectAgreement(owner);
});

test('money for a sale that was partly given up is taken back before its goods count', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, rice, till } = await openShop(owner);
  const sold = sale('4');
  await till.do(['sale', sold]);
  const pay = () => owner.post(`/sales/${sold.id}/pay`, { amount: '200' });
  const [, twice] = [await pay(), await pay()];
  await owner.post(`/customers/${buyer}/write-off`, { amount: '200', reason: 'Moved away' });
  const giveBack = () => owner.post('/returns', { sale_id: sold.id, items: [{ product_id: rice, qty: '1' }] });
  const returned = await giveBack();
  expect(await balances(owner, '1100', '6500')).toEqual(['0', '50.00']);
  const undo = () => owner.post(`/payments/${twice.id}/reverse`, { reason: 'Typed twice' });
  await expect(undo()).rejects.toMatchObject({ message: expect.stringContaining(returned.return_no) });
  await owner.post(`/returns/${returned.id}/reverse`, {});
  await undo();
  await undo();
  await giveBack();
  expect(await balances(owner, '1100', '6500')).toEqual(['50.00', '200.00']);
  await expectAgreement(owner);
});

test('a credit note that was paid out in cash buys nothing any more', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  const note = await owner.post('/credit-notes', { party_id: buyer, amount: '300' });
  const path = `/credit-notes/${note.id}`;
  const sold = sale('2');
  const buy = (amount: string) => owner.post(`${path}/redeem`, { amount, sale_id: sold.id });
  const pay = (amount: string) => owner.post(`/customers/${buyer}/refund`, { amount, reason: 'Wants the money' });
  // What stands on the account goes back first.
  await owner.post('/payments', { party_id: buyer, amount: '50' });
  const part = await pay('150');
  expect(await owner.get(path)).toMatchObject({ status: 'open', balance: '200.00' });
  const rest = await pay('200');
  expect(await owner.get(path)).toMatchObject({ status: 'redeemed', balance: '0.00' });
  expect(await balances(owner, '1000', '1100', '2150', '4100')).toEqual(['-300.00', '0', '0', '300.00']);
  await till.do(['sale', sold]);
  await expect(buy('300')).rejects.toMatchObject({ code: 'CREDIT_CLOSED' });
  const [use] = (await owner.get(path)).redemptions;
  const undoUse = owner.post(`/journal/${use.entry_id}/reverse`, { id: randomUUID() });
  await expect(undoUse).rejects.toMatchObject({
    message: `This comes from ${part.refund_no}. Take that back instead.`,
  });

  await proved(owner, `/refunds/${rest.id}/reverse`, { id: randomUUID() });
  expect(await owner.get(path)).toMatchObject({ status: 'open', balance: '200.00' });
  await buy('200');
  expect(await owner.get(`/sales/${sold.id}`)).toMatchObject({ balance: '100.00' });
  expect(await balances(owner, '1000', '1100', '2150')).toEqual(['-100.00', '100.00', '0']);
  await expectAgreement(owner);
});

test('a wrong credit note goes only after what it has paid out, so that the right one is paid out once', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { id: party_id } = await owner.post('/customers', { name: 'Bilal' });
  const credit = (amount: string) => owner.post('/credit-notes', { party_id, amount });
  const pay = () => owner.post(`/customers/${party_id}/refund`, { amount: '11', reason: 'Wants the money' });
  const { id } = await credit('110');
  const takeBack = () => owner.patch(`/credit-notes/${id}/void`, { reason: 'Typed wrongly' });
  const early = await pay();
  await expect(takeBack()).rejects.toMatchObject({ code: 'DOCUMENT_IN_USE' });
  await owner.post(`/refunds/${early.id}/reverse`, {});
  expect(await takeBack()).toMatchObject({ released: '110.00' });
  await credit('11');
  await pay();
  expect(await balances(owner, '1000', '1100', '2150', '4100')).toEqual(['-11.00', '0', '0', '11.00']);
  await expectAgreement(owner);
});

test('what somebody pays after his debt was given up lowers that loss, and buys him nothing', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, rice, till } = await openShop(owner);
  const { id: buyer } = await owner.post('/customers', { name: 'Bilal', opening_balance: '50' });
  const [first, second] = [sale('4', { customer_id: buyer }), sale('1', { customer_id: buyer })];
  await till.do(['sale', first], ['sale', second]);
  const given = await owner.post(`/customers/${buyer}/write-off`, { amount: '650', reason: 'Moved away' });
  server.pass({ days: 1 });
  // A till that hasn't heard of it takes money for the bill.
  const money = { direction: 'receipt', party_id: buyer, amount_minor: 30_000, payment_date: '2026-03-11' };
  const named = { allocation_policy: 'named', allocations: [{ sale_id: first.id, amount_minor: 30_000 }] };
  await till.do(['payment', { id: randomUUID(), ...money, ...named }]);
  expect(await balances(owner, '1000', '1100', '6500')).toEqual(['300.00', '150.00', '350.00']);
  expect(await owner.get(`/sales/${first.id}`)).toMatchObject({ balance: '0.00', credited_exact: '300.00' });
  // What he still owes comes first.
  const pay = (amount: string) => owner.post('/payments', { party_id: buyer, amount, payment_date: '2026-03-11' });
  const more = await pay('250');
  expect(await balances(owner, '1100', '6500')).toEqual(['0', '250.00']);
  await expectAgreement(owner);
  const rest = await pay('350');
  expect(await balances(owner, '1100', '6500'), 'more than he ever owed is his').toEqual(['-100.00', '0']);

  // Each payment can be taken back, and goods that he brings back have been paid.
  await owner.post(`/payments/${rest.id}/reverse`, {});
  await owner.post(`/payments/${more.id}/reverse`, {});
  expect(await balances(owner, '1000', '1100', '6500')).toEqual(['300.00', '150.00', '350.00']);
  expect(await owner.get(`/sales/${second.id}`)).toMatchObject({ balance: '150.00' });
  const back = await owner.post('/returns', { sale_id: first.id, items: [{ product_id: rice, qty: '4' }] });
  expect(await balances(owner, '1100', '6500'), 'less the opening balance that was given up').toEqual(['-100.00', '0']);
  await owner.post(`/returns/${back.id}/reverse`, {});
  await owner.post(`/write-offs/${given.id}/reverse`, {});
  expect(await balances(owner, '1000', '1100', '6500')).toEqual(['300.00', '500.00', '0']);
  await expectAgreement(owner);
});

test('a debt that was given up stays so whichever of two payments is taken back, and whenever it was entered', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  await till.do(['sale', sale('2')]);
  const giveUp = (date: string) =>
    owner.post(`/customers/${buyer}/write-off`, { amount: '100', reason: 'Moved away', date });
  const pay = () => owner.post('/payments', { party_id: buyer, amount: '250' });
  const first = await giveUp('2026-03-10');
  server.pass({ days: 1 });
  const [wrong, right] = [await pay(), await pay()];
  expect(await balances(owner, '1100', '6500')).toEqual(['-200.00', '0']);
  await owner.post(`/payments/${wrong.id}/reverse`, {});
  expect(await balances(owner, '1100', '6500')).toEqual(['0', '50.00']);
  await owner.post(`/write-offs/${first.id}/reverse`, {});
  await giveUp('2026-03-10');
  expect(await balances(owner, '1100', '6500'), 'entered late').toEqual(['0', '50.00']);
  await owner.post(`/payments/${right.id}/reverse`, {});
  expect(await balances(owner, '1000', '1100', '6500')).toEqual(['0', '200.00', '100.00']);
  await expectAgreement(owner);
});

test('money for a sale that never was lowers what was given up, until the right one is entered', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  await till.do(['sale', sale('10')]);
  await owner.post(`/customers/${buyer}/write-off`, { amount: '1500', reason: 'Moved away' });
  const wrong = sale('5');
  await till.do(['sale', wrong]);
  server.pass({ days: 1 });
  await owner.post('/payments', { party_id: buyer, amount: '1000' });
  expect(await balances(owner, '1100', '6500')).toEqual(['0', '1250.00']);
  server.pass({ days: 1 });
  await owner.post(`/sales/${wrong.id}/reverse`, {});
  expect(await balances(owner, '1100', '6500')).toEqual(['0', '500.00']);
  await till.do(['sale', sale('2')]);
  expect(await balances(owner, '1100', '6500')).toEqual(['0', '800.00']);
  // What he buys later he owes; what he had bought by the day on which he paid is paid, whenever it is entered.
  server.pass({ days: 1 });
  await till.do(['sale', { ...sale('1'), sale_date: '2026-03-12' }]);
  expect(await balances(owner, '1100', '6500')).toEqual(['150.00', '800.00']);
  await till.do(['sale', { ...sale('1'), sale_date: '2026-03-11' }]);
  expect(await balances(owner, '1100', '6500')).toEqual(['150.00', '950.00']);
  // The days before that purchase stay as they were.
  const { rows } = await owner.get('/ledger/trial-balance?as_of=2026-03-10');
  const net = (wanted: string) => rows.find(({ code }: Answer) => code === wanted);
  expect([net('1100'), net('6500')]).toMatchObject([{ net_debit: '300.00' }, { net_debit: '1500.00' }]);
  await expectAgreement(owner);
});

test('money that lowered another loss pays the debt again once that was given up by mistake', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  await till.do(['sale', sale('10')]);
  const giveUp = (amount: string) => owner.post(`/customers/${buyer}/write-off`, { amount, reason: 'Moved away' });
  const [, twice] = [await giveUp('600'), await giveUp('600'), await giveUp('300')];
  await owner.post('/payments', { party_id: buyer, amount: '200' });
  expect(await balances(owner, '1100', '6500')).toEqual(['0', '1300.00']);
  await owner.post(`/write-offs/${twice.id}/reverse`, {});
  expect(await balances(owner, '1100', '6500')).toEqual(['400.00', '900.00']);
  // His statement tells what happened, and not how the books followed it.
  const { rows } = await owner.get(`/customers/${buyer}/history`);
  expect(rows.map(({ reference, balance }: Answer) => `${reference} ${balance}`)).toEqual([
    'INV-000001 1500.00',
    'WO-000001 900.00',
    'WO-000002 300.00',
    'WO-000003 0.00',
    'RCP-000001 -200.00',
    'WO-000002 400.00',
  ]);
  const { rows: settled } = await owner.get(`/customers/${buyer}/payments`);
  const told = settled.map(({ payment_no, amount, is_applied }: Answer) => [payment_no, amount, is_applied]);
  expect(told, 'what was given up goes only with its write-off').toEqual([
    ['WO-000001', '600.00', false],
    ['RCP-000001', '200.00', true],
    ['WO-000003', '300.00', false],
  ]);
  await expectAgreement(owner);
});

test('a credit note that an earlier release paid out buys nothing either, and can be voided', async ({ server }) => {
  const owner = await server.signUp();
  const { sale, buyer, till } = await openShop(owner);
  const note = await owner.post('/credit-notes', { party_id: buyer, amount: '300', issued_at: '2026-03-09' });
  const paid = await owner.post('/payments', { party_id: buyer, amount: '300' });
  await owner.post(`/customers/${buyer}/refund`, { amount: '300', reason: 'Wants the money' });
  // Then only the note stands for what went out.
  await owner.post(`/payments/${paid.id}/reverse`, { reason: 'Never came' });
  const path = await server.bookOf(owner);
  await server.restart(async () => {
    const book = openSqlite(path);
    book.run("UPDATE server_documents SET content = json_remove(content, '$.uses_credits') WHERE kind = 'refund'");
    book.close();
  });
  const sold = sale('2');
  await till.do(['sale', sold]);
  const redeemed = owner.post(`/credit-notes/${note.id}/redeem`, { amount: '300', sale_id: sold.id });
  await expect(redeemed).rejects.toMatchObject({ code: 'CREDIT_EXCEEDED' });
  const voided = await owner.patch(`/credit-notes/${note.id}/void`, { reason: 'Paid out long ago' });
  expect(voided).toMatchObject({ status: 'void', released: '0.00', entry_id: null });
  expect(await balances(owner, '1000', '1100', '2150', '4100')).toEqual(['-300.00', '300.00', '0', '300.00']);
  await expectAgreement(owner);
});
