/*
 * Takes rental contracts through booking, check-out, return, billing, deposits and closing over
 * the API, and compares ledger balances on the way. `openHire` prepares the shop and hands back
 * ids grouped to be spread into request bodies, and `week` holds the terms that the tests start
 * from. Changes to a contract carry the version last seen, so a test either reads it before each
 * step or counts it along. Much of what is checked is which step is refused, and with which code,
 * while an earlier one is still open.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { confirmResult } from '../../public/services/recovery/submission-results/confirm-result.ts';
import { type Answer, type Client, type TestServer, test } from './harness.ts';
import { balances, expectAgreement, proved } from './proved.ts';

/** A generator is let, on a day in March on which the year's books are open. */
async function openHire(server: TestServer) {
  const owner = await server.signUp({ currency: 'PKR' });
  await owner.post('/modules/enable', { modules: ['rental', 'services'] });
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  const { id: service_id } = await owner.post('/services', { name: 'Generator hire', price: '1', taxable: true });
  // Deposits are owed back to the customer, so they need a liability account of their own.
  const { id: liability_account_id } = await owner.post('/accounts', {
    code: '2300',
    name: 'Rental deposits',
    type: 'Liability',
  });
  const generator = { kind: 'equipment', identity: 'GEN-7', description: '10 kVA' };
  const { id: asset_id } = await done(owner, '/rentals', generator);
  // The id of the cash payment source serves as the cash account of deposit movements.
  const [{ id: cash_account_id }] = (await owner.get('/payment-sources')).filter(
    ({ method }: Answer) => method === 'cash',
  );
  return { owner, terms: { asset_id, customer_id, service_id }, accounts: { cash_account_id, liability_account_id } };
}

/** Asks as the pages do, which want the answer to prove it. */
async function done(client: Client, path: string, body: object): Promise<Answer> {
  const answer = await client.post(path, body);
  // Passes the answer and its request through the check that the pages use, so each call of `done`
  // also tests that this check accepts what the server says.
  confirmResult(answer, { path, body }, () => '');
  return answer;
}

/**
 * The charges are listed with the later period first on purpose. Together they cover both end
 * days, 1 to 8 March, without a gap.
 */
const week = {
  title: 'Wedding',
  start_date: '2026-03-01',
  end_date: '2026-03-08',
  deposit_amount: '5000',
  charges: [
    { from_date: '2026-03-05', to_date: '2026-03-08', amount: '4000' },
    { from_date: '2026-03-01', to_date: '2026-03-04', amount: '3500.50' },
  ],
};

test('a hire with a deposit, a late return and damage ends in the ledger as it should', async ({ server }) => {
  const { owner, terms, accounts } = await openHire(server);
  const contract = await done(owner, '/contracts', { ...week, ...terms });
  const [first, second] = contract.charges;
  // The charges come back in order of date, not as sent: 3500.50 for the first four days, then
  // 4000.
  expect([first.net_minor, second.net_minor]).toEqual(['350050', '400000']);
  const path = `/contracts/${contract.id}`;
  // Read again before each request, because steps and deposits raise the version and an old one is
  // refused.
  const version = async () => ({ expected_version: (await owner.get(path)).version });
  const step = async (status: string, event_date?: string) =>
    done(owner, `${path}/status`, {
      ...(await version()),
      status,
      reason: 'Agreed',
      ...(event_date && { event_date }),
    });
  // A new id for each call makes it a movement of its own and not a repeat of the last.
  const move = async (kind: string, amount: string, movement_date: string) =>
    proved(owner, `${path}/deposits`, {
      id: randomUUID(),
      ...(await version()),
      kind,
      amount,
      movement_date,
      reason: 'Cash',
      ...accounts,
    });
  // `expected_net` is the amount the user saw; the server compares it with the charge before it
  // bills.
  const bill = async ({ id: charge_id }: Answer, expected_net: string) => ({
    ...(await version()),
    charge_id,
    expected_net,
    invoice_date: '2026-03-10',
    tax_code: 'STD',
    tax_amount: '0',
  });

  // One hundredth more than the agreed deposit of 5000 is already too much.
  await expect(move('receipt', '5000.01', '2026-03-01')).rejects.toMatchObject({ code: 'DEPOSIT_EXCEEDED' });
  await move('receipt', '5000', '2026-03-01');
  // Debits are positive and credits negative: cash rises by 5000 and the same sum is owed back,
  // while revenue stays untouched.
  expect(await balances(owner, '1000', '2300', '4000'), 'a liability, no revenue').toEqual([
    '5000.00',
    '-5000.00',
    '0',
  ]);
  // Nothing can be billed while the contract is only booked.
  await expect(owner.post(`${path}/bill`, await bill(first, '3500.50'))).rejects.toMatchObject({
    code: 'CONTRACT_STEP',
  });
  await step('checked_out', '2026-03-01');
  // It was to come back on the 8th.
  expect(await owner.get(`/rentals/${terms.asset_id}?from=2026-03-09&to=2026-03-12`)).toMatchObject({
    available: false,
    currently_checked_out: true,
    conflicts: [{ title: 'Wedding', status: 'checked_out' }],
  });
  // These days are free on paper, but the generator is still out. The charges still lie in the old
  // week, yet the asset being out is what gets reported.
  const next = { ...week, ...terms, start_date: '2026-03-09', end_date: '2026-03-12' };
  await expect(owner.post('/contracts', next), 'late').rejects.toMatchObject({ code: 'RENTAL_ASSET_OUT' });
  // The deposit stays put until the asset is back.
  await expect(move('refund', '1', '2026-03-10')).rejects.toMatchObject({ code: 'DEPOSIT_STEP' });
  await step('returned', '2026-03-10');

  await expect(owner.post(`${path}/bill`, await bill(first, '3500'))).rejects.toMatchObject({ code: 'AMOUNT_CHANGED' });
  await proved(owner, `${path}/bill`, await bill(first, '3500.50'));
  const { sale_id } = await proved(owner, `${path}/bill`, await bill(second, '4000'));
  // Reversing the sale frees its charge, so the billings drop from two to one and the same charge
  // can be billed again below.
  await owner.post(`/sales/${sale_id}/reverse`, {});
  expect((await owner.get(path)).billings, 'a sale taken back').toHaveLength(1);
  await proved(owner, `${path}/bill`, await bill(second, '4000'));
  const { customer_id, service_id } = terms;
  // Two days more, and a broken panel: both are sold as any other service.
  await owner.post('/sales', {
    customer_id,
    sale_date: '2026-03-10',
    service_items: [{ service_id, qty: '2', unit_price: '1000', description: 'Late days' }],
  });
  // Owed are 3500.50 + 4000 for the hire and 2 x 1000 for the late days, 9500.50 in all; the
  // reversed sale leaves no trace in the sums.
  expect(await balances(owner, '1100', '2300', '4000')).toEqual(['9500.50', '-5000.00', '-9500.50']);
  const unpaid = { code: 'CHARGES_UNPAID', message: expect.stringMatching(/^INV-.+ take that sale back first/) };
  await expect(step('closed'), 'an invoice outlives its agreement').rejects.toMatchObject(unpaid);
  // In minor units, 5000.00 is held and 9500.50 owed. The deposit is not set off against the debt.
  expect((await owner.get(path)).deposit).toMatchObject({ held_minor: '500000', owed_minor: '950050' });
  await owner.post('/payments', { party_id: customer_id, amount: '9500.50' });
  // The same step failed above for unpaid charges, with the deposit held then too: debts are
  // checked first, the deposit after them.
  await expect(step('closed')).rejects.toMatchObject({ code: 'DEPOSIT_HELD' });
  await move('refund', '5000', '2026-03-10');
  expect(await step('closed')).toMatchObject({ status: 'closed', deposit: { held_minor: '0' } });
  // Cash took in 5000 and 9500.50 and gave back 5000, which leaves exactly the revenue.
  expect(await balances(owner, '1000', '1100', '2300', '4000')).toEqual(['9500.50', '0', '0', '-9500.50']);
  await expectAgreement(owner);
});

test('who paid ahead and left before the agreed end has nothing left to pay', async ({ server }) => {
  const { owner, terms } = await openHire(server);
  const { id, charges } = await done(owner, '/contracts', { ...week, ...terms });
  const path = `/contracts/${id}`;
  // Versions are counted by hand here: 1 when created, 2 after check-out, 3 after the return.
  const step = (version: number, status: string, event_date?: string) =>
    owner.post(`${path}/status`, { expected_version: version, status, reason: 'Agreed', event_date });
  await step(1, 'checked_out', '2026-03-01');
  // Paid before there is an invoice, so the money waits on the customer's account until the bill
  // for the same sum uses it up.
  await owner.post('/payments', { party_id: terms.customer_id, amount: '3500.50' });
  // The return falls on the last day of the first charge. The second, from the 5th on, no longer
  // has to be billed for the contract to close.
  await step(2, 'returned', '2026-03-04');
  await expect(step(3, 'closed'), 'not billed yet').rejects.toMatchObject({ code: 'CHARGES_UNPAID' });
  await owner.post(`${path}/bill`, {
    expected_version: 3,
    charge_id: charges[0].id,
    expected_net: '3500.50',
    invoice_date: '2026-03-10',
    tax_code: 'STD',
    tax_amount: '0',
  });
  // Still version 3: neither the payment nor the bill has raised it.
  expect(await step(3, 'closed')).toMatchObject({ status: 'closed' });
});

test('an asset is let to one at a time, and a deposit taken by mistake is put right on its day', async ({ server }) => {
  const { owner, terms, accounts } = await openHire(server);
  const [accountant, cashier] = [await server.hire(owner, 'accountant'), await server.hire(owner, 'cashier')];
  const hire = { ...week, ...terms };
  const { id, version } = await done(owner, '/contracts', hire);
  // One charge covers exactly the given days, so a contract made this way has no fault but the one
  // a case adds.
  const days = (start_date: string, end_date: string) => ({
    ...hire,
    start_date,
    end_date,
    charges: [{ from_date: start_date, to_date: end_date, amount: '100' }],
  });
  // The last day of a hire counts as taken, so a start on the 8th overlaps. The other cases are an
  // end before the start, charges outside the contract's days, and a negative deposit.
  for (const [body, code] of [
    [days('2026-03-08', '2026-03-20'), 'RENTAL_ASSET_TAKEN'],
    [days('2026-03-20', '2026-03-10'), 'BAD_RANGE'],
    [{ ...days('2026-03-09', '2026-03-10'), charges: hire.charges }, 'BAD_CHARGE_PERIOD'],
    [{ ...days('2026-03-09', '2026-03-10'), deposit_amount: '-1' }, 'INVALID_AMOUNT'],
  ] as const) {
    await expect(owner.post('/contracts', body), code).rejects.toMatchObject({ code });
  }
  await expect(accountant.post('/contracts', hire)).rejects.toMatchObject({ code: 'FORBIDDEN' });
  await expect(cashier.post('/contracts', hire)).rejects.toMatchObject({ code: 'FORBIDDEN' });
  const taken = { available: false, conflicts: [{ title: 'Wedding' }] };
  // A cashier may not make a contract but can see that the asset is taken, here by the 8th alone.
  const asked = await cashier.get(`/rentals/${terms.asset_id}?from=2026-03-08&to=2026-03-09`);
  expect(asked, 'who is asked for it at the counter').toMatchObject(taken);
  expect(await accountant.get('/contracts')).toMatchObject([{ asset_identity: 'GEN-7', customer_name: 'Bilal' }]);
  // The 9th is the first free day after a hire that ends on the 8th.
  const next = await done(owner, '/contracts', days('2026-03-09', '2026-03-12'));

  const status = (contract: string, seen: number, terms: object) =>
    owner.post(`/contracts/${contract}/status`, { expected_version: seen, reason: 'Agreed', ...terms });
  const out = { status: 'checked_out', event_date: '2026-03-02' };
  // The server's day is 10 March, so the 11th lies in the future.
  await expect(status(id, version, { ...out, event_date: '2026-03-11' })).rejects.toMatchObject({
    code: 'BAD_EVENT_DATE',
  });
  await status(id, version, out);
  // The first check-out raised the version, so the same request sent again is out of date.
  await expect(status(id, version, out)).rejects.toMatchObject({ code: 'RECORD_CHANGED' });
  await expect(status(next.id, 1, { ...out, event_date: '2026-03-09' })).rejects.toMatchObject({
    code: 'RENTAL_ASSET_OUT',
  });
  await status(id, 2, { status: 'returned', event_date: '2026-03-09' });
  // It came back in the morning.
  await status(next.id, 1, { ...out, event_date: '2026-03-09' });
  // This is the version of the asset, not of a contract. Hires do not raise it, so the same body
  // works further down once the asset is back.
  const archiving = { expected_version: 1, reason: 'Sold' };
  const asset = `/rentals/${terms.asset_id}`;
  await expect(owner.post(`${asset}/archive`, archiving)).rejects.toMatchObject({ code: 'RENTAL_ASSET_IN_USE' });

  const deposit = {
    id: randomUUID(),
    expected_version: 2,
    kind: 'receipt',
    amount: '500',
    movement_date: '2026-03-09',
    reason: 'Cash',
    ...accounts,
  };
  const deposits = `/contracts/${next.id}/deposits`;
  const tax = await owner.post('/accounts', { code: '2105', name: 'Tax on services', type: 'Liability' });
  await owner.post('/tax/codes', { code: 'SVC', tax_type: 'sales', payable_account_id: tax.id });
  const heads: Answer[] = await owner.get('/accounts');
  // 2105 was made as an ordinary liability and counts as a tax account only because the code SVC
  // pays into it.
  expect(heads.filter((head) => head.is_tax).map(({ code }) => code)).toEqual(['1300', '2100', '2105']);
  // Neither account may hold deposits, which would mix them with money owed for other reasons.
  for (const { id } of heads.filter(({ code }) => ['2000', '2105'].includes(code))) {
    await expect(owner.post(deposits, { ...deposit, liability_account_id: id })).rejects.toMatchObject({
      code: 'BAD_DEPOSIT_ACCOUNT',
    });
  }
  await proved(owner, deposits, deposit);
  // While a deposit is held, its owner's record has to stay.
  await expect(owner.delete(`/customers/${next.customer_id}`)).rejects.toMatchObject({ code: 'PARTY_HAS_DEPOSIT' });
  // The deposit raised the version from 2 to 3. The reversal is dated the 9th like the deposit
  // itself, although the server's day is the 10th.
  const correction = {
    id: randomUUID(),
    expected_version: 3,
    expected_reversal_date: '2026-03-09',
    reason: 'Typed twice',
  };
  const reversed = await proved(owner, `${deposits}/${deposit.id}/reverse`, correction);
  expect(reversed).toMatchObject({ held_minor: '0', movement: { delta_minor: '-50000', reverses_id: deposit.id } });
  // A new id and the right version leave one reason to refuse: this deposit has already been
  // reversed.
  await expect(
    owner.post(`${deposits}/${deposit.id}/reverse`, { ...correction, id: randomUUID(), expected_version: 4 }),
  ).rejects.toMatchObject({ code: 'DEPOSIT_CORRECTED' });
  expect(await balances(owner, '1000', '2300')).toEqual(['0', '0']);

  // Deposit and reversal each raised the version, from 2 to 4. With this return no hire is open,
  // and the asset can be archived.
  await status(next.id, 4, { status: 'returned', event_date: '2026-03-10' });
  expect(await done(owner, `${asset}/archive`, archiving)).toMatchObject({ active: false });
  await expect(owner.post('/contracts', days('2026-04-01', '2026-04-02'))).rejects.toMatchObject({
    code: 'RENTAL_ASSET_ARCHIVED',
  });
});
