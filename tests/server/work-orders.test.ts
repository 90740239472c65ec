/*
 * Takes repair orders from estimate to invoice through the API and checks the books, the stock and
 * the orders along the way. openGarage prepares a business, done posts and has the pages' own
 * check confirm the answer, step moves an order to a status, and bill builds the terms of its
 * invoice. finish also works out the tax with the code of the pages, so that it can be held
 * against what the server accepts. An order starts at version 1, and each step and the billing add
 * one; a request has to name the current version.
 */
import { expect } from 'vitest';
import { readWorkshopTax } from '../../public/components/operations/due-tax.ts';
import { readWorkOrder } from '../../public/modules/workshop/rows.ts';
import { confirmResult } from '../../public/services/recovery/submission-results/confirm-result.ts';
import { type Answer, type Client, type TestServer, test } from './harness.ts';
import { balances, expectAgreement, proved } from './proved.ts';
import { reviewAll } from './register.ts';

/** A garage with ten brake pads, labour at an account of its own, and Bilal's car. */
async function openGarage(server: TestServer, mode = 'exclusive', taxCode = 'STD') {
  const owner = await server.signUp({ currency: 'PKR' });
  await owner.post('/modules/enable', { modules: ['workshop', 'services', 'inventory'] });
  // STD is there from the start; another code has to be created before a rate names it.
  if (taxCode !== 'STD') await owner.post('/tax/codes', { code: taxCode, name: 'Services', tax_type: 'sales' });
  await owner.post('/tax/rates', { tax_code: taxCode, rate_percent: '10', valid_from: '2026-01-01', mode });
  // With an income account of its own, labour shows up on 4150, apart from the goods on 4000.
  const revenue_account_id = (await owner.post('/accounts', { code: '4150', name: 'Labour', type: 'Income' })).id;
  // Ten pads at 300 put 3,000 on the stock account, 1200, from which the costs below are taken.
  const goods = { opening_qty: '10', purchase_price: '300', selling_price: '500' };
  const { id: pad } = await owner.post('/products', { name: 'Brake pad', ...goods });
  const { id: work } = await owner.post('/services', { name: 'Fitting', price: '800', revenue_account_id });
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  const car = { customer_id, kind: 'vehicle', identity: 'LEA-1234', description: 'Blue Alto' };
  const { id: asset_id } = await done(owner, '/vehicles', car);
  // Labour comes to 2.5 × 800 − 200 = 1,800 and each pad adds 500, so the net is 2,300 with one
  // pad, 3,800 with four and 5,800 with eight. The terms come last and replace parts or labour as
  // whole lists.
  const order = (pads: string, terms: object = {}) => ({
    asset_id,
    title: `Brakes, ${pads} pads`,
    parts: [{ product_id: pad, quantity: pads, unit_price: '500', discount: '0' }],
    labour: [{ service_id: work, quantity: '2.50', unit_price: '800', discount: '200' }],
    ...terms,
  });
  return { owner, pad, asset_id, customer_id, order };
}

/** Asks as the pages do, which want the answer to prove it. */
async function done(client: Client, path: string, body: object): Promise<Answer> {
  const answer = await client.post(path, body);
  confirmResult(answer, { path, body }, () => '');
  return answer;
}

/**
 * The version is read right before the step, so that callers needn't count. They do have to await
 * each step before the next, or two would name the same version.
 */
const step = async (client: Client, id: string, status: string) =>
  done(client, `/job-cards/${id}/status`, {
    expected_version: (await client.get(`/job-cards/${id}`)).version,
    status,
    reason: 'Next',
    ...(status === 'approved' && { approval_reference: 'By phone' }),
  });

/** A finished job and the tax on it, at rates that somebody has reviewed. */
async function finish(owner: Client, order: object) {
  // Rates have to be posted before this call, which reviews them first and reads the tax at the
  // end.
  await reviewAll(owner);
  const { id } = await done(owner, '/job-cards', order);
  for (const status of ['approved', 'completed']) await step(owner, id, status);
  const { terms } = readWorkOrder(await owner.get(`/job-cards/${id}`));
  // The day is the same as the invoice_date in bill, so the pages and the server look up the rates
  // for one date.
  return { id, due: await readWorkshopTax({ get: (path: string) => owner.get(path) }, terms, '2026-03-10') };
}

/**
 * Version 4 fits an order that was approved, started and completed. One that skipped the start is
 * at 3, and its callers pass that.
 */
const bill = (expected_net: string, tax_amount: string, expected_version = 4) => ({
  expected_version,
  expected_net,
  tax_amount,
  invoice_date: '2026-03-10',
  tax_code: 'STD',
});

test('parts run out half way: the order that replaces the first one is billed once', async ({ server }) => {
  const { owner, pad, customer_id, order } = await openGarage(server);
  const mechanic = await server.hire(owner, 'employee');
  const { id: first } = await done(mechanic, '/job-cards', order('8'));
  for (const status of ['approved', 'in_progress']) await step(mechanic, first, status);
  // The counter sells what wasn't reserved.
  await owner.post('/sales', { customer_id, items: [{ product_id: pad, qty: '6', unit_price: '500' }] });
  // Taken after the counter sale, so that the later comparison shows what the work orders do by
  // themselves.
  const soldBefore = await balances(owner, '1100', '4000', '4150', '5000', '1200', '2100');
  await step(mechanic, first, 'completed');
  const first8 = bill('5800.00', '580');
  // Six of the ten pads went over the counter, and the four that are left don't cover eight.
  await expect(owner.post(`/job-cards/${first}/bill`, first8)).rejects.toMatchObject({ code: 'INSUFFICIENT_STOCK' });
  const replacing = { replaces_card_id: first, correction_reason: 'Only four pads left' };
  // A completed order that isn't billed still counts as open, so it has to be cancelled before
  // another can take its place.
  await expect(mechanic.post('/job-cards', order('4', replacing))).rejects.toMatchObject({ code: 'WORK_ORDER_OPEN' });
  await step(mechanic, first, 'cancelled');

  const { id } = await done(mechanic, '/job-cards', order('4', replacing));
  // The place of the first order is taken as soon as the second exists, before anybody has
  // approved it.
  await expect(
    mechanic.post('/job-cards', order('3', replacing)),
    'no second bill for the same work',
  ).rejects.toMatchObject({
    code: 'WORK_ORDER_REPLACED',
  });
  // Version 1 is right for a new order, so the refusal is for its status.
  await expect(owner.post(`/job-cards/${id}/bill`, bill('3800', '380', 1))).rejects.toMatchObject({
    code: 'WORK_ORDER_NOT_COMPLETED',
  });
  for (const status of ['approved', 'completed']) await step(mechanic, id, status);
  expect(await balances(owner, '1100', '4000', '4150', '5000', '1200', '2100'), 'work posts nothing').toEqual(
    soldBefore,
  );

  // Each row has one fault: a net that is one short, a tax that is one short, a version that is
  // one behind.
  for (const [terms, code] of [
    [bill('3799', '380', 3), 'AMOUNT_CHANGED'],
    [bill('3800', '379', 3), 'TAX_MISMATCH'],
    [bill('3800', '380', 2), 'RECORD_CHANGED'],
  ] as const) {
    await expect(owner.post(`/job-cards/${id}/bill`, terms), code).rejects.toMatchObject({ code });
  }
  // These are the very terms that the owner bills with next, so the employee is refused for the
  // role.
  await expect(mechanic.post(`/job-cards/${id}/bill`, bill('3800', '380', 3))).rejects.toMatchObject({ status: 403 });
  // 3,800 and 10 per cent of it make 4,180, or 418000 in hundredths.
  const billed = await proved(owner, `/job-cards/${id}/bill`, bill('3800', '380', 3));
  expect(billed).toMatchObject({ card_id: id, net_minor: '380000', total_minor: '418000' });

  // Six pads over the counter at 3000 and 10 per cent, then the work: 2000 for pads, 1800 for labour after its discount.
  expect(await balances(owner, '1100', '4000', '4150', '5000', '1200', '2100')).toEqual([
    ...['7480.00', '-5000.00', '-1800.00', '3000.00', '0', '-680.00'],
  ]);
  await expectAgreement(owner);
  // Six pads sold and four fitted use up the ten.
  expect(await owner.get(`/products/${pad}`)).toMatchObject({ stock_qty: '0' });
  expect(await owner.get('/sales')).toHaveLength(2);
  expect(await mechanic.get(`/job-cards/${id}`)).toMatchObject({
    status: 'invoiced',
    version: 4,
    approval_reference: 'By phone',
    replaces_card_id: first,
    billing: { invoice_no: billed.invoice_no, status: 'posted', total_minor: '418000' },
  });
});

test('once its sale was taken back, the work is billed by another order', async ({ server }) => {
  const { owner, order, pad, customer_id } = await openGarage(server);
  const { id } = await done(owner, '/job-cards', order('1'));
  for (const status of ['approved', 'completed']) await step(owner, id, status);
  // One pad at 500 and 1,800 of labour make 2,300, with 10 per cent on top.
  const { sale_id } = await proved(owner, `/job-cards/${id}/bill`, bill('2300', '230', 3));
  const { rows } = await owner.get(`/customers/${customer_id}/history`);
  expect(rows).toMatchObject([{ memo: 'Brakes, 1 pads · LEA-1234' }]);
  // An invoiced order can't be cancelled; its sale has to be reversed instead.
  await expect(step(owner, id, 'cancelled')).rejects.toMatchObject({ code: 'WORK_ORDER_STEP' });
  await owner.post(`/sales/${sale_id}/reverse`, {});
  // The reversal leaves the order invoiced and turns just its billing void. It doesn't go back to
  // completed, and the next attempt to bill it is refused.
  expect(await owner.get(`/job-cards/${id}`)).toMatchObject({ status: 'invoiced', billing: { status: 'void' } });
  expect(await owner.get('/job-cards')).toMatchObject([{ id, billing_status: 'void' }]);
  await expect(owner.post(`/job-cards/${id}/bill`, bill('2300', '230'))).rejects.toMatchObject({ status: 409 });
  // An order whose billing is void can be replaced without being cancelled first.
  await done(owner, '/job-cards', order('2', { replaces_card_id: id, correction_reason: 'Two pads' }));
  // The reversal has cleared these accounts, and the new order posts nothing to them.
  expect(await balances(owner, '1100', '4000', '4150', '5000')).toEqual(['0', '0', '0', '0']);
  await expect(owner.delete(`/products/${pad}`)).rejects.toMatchObject({ code: 'PRODUCT_IN_USE' });
});

// Vitest's test.for passes each row whole and the fixtures as a second argument, which is how
// server gets in here; test.each doesn't hand over fixtures.
test.for(['exclusive', 'inclusive'])(
  'a repair under warranty ends free of charge, and its parts leave at their cost: %s',
  async (mode, { server }) => {
    const { owner, order, pad, customer_id } = await openGarage(server, mode);
    // The discount of 1,000 equals 2 × 500: the pads cost the customer nothing but are still
    // listed, and so they leave the stock.
    const free = order('2', { parts: [{ product_id: pad, quantity: '2', unit_price: '500', discount: '1000' }] });
    // The usual discount of 200 has to go together with the price, or the line would fall below
    // zero.
    const labour = free.labour.map((line) => ({ ...line, unit_price: '0', discount: '0' }));
    const { id, due } = await finish(owner, { ...free, labour });
    expect(due).toMatchObject({ amount: 0n, inside: 0n });
    const { sale_id } = await proved(owner, `/job-cards/${id}/bill`, bill('0', '0', 3));
    // There is nothing to receive and no income from goods, just 2 × 300 moved from stock to cost.
    expect(await balances(owner, '1100', '4000', '5000', '1200')).toEqual(['0', '0', '600.00', '2400.00']);
    expect(await owner.get(`/job-cards/${id}`)).toMatchObject({ status: 'invoiced', billing: { status: 'posted' } });
    // With nothing owed, the sale adds no row to the customer's history.
    expect(await owner.get(`/customers/${customer_id}/history`)).toMatchObject({ rows: [] });
    await expectAgreement(owner);
    await owner.post(`/sales/${sale_id}/reverse`, {});
    expect(await balances(owner, '1100', '5000', '1200')).toEqual(['0', '0', '3000.00']);
    expect(await owner.get(`/products/${pad}`)).toMatchObject({ stock_qty: '10' });

    // Where only work was done, there is nothing to post at all.
    const alone = await finish(owner, { ...free, parts: [], labour });
    // Even without parts or a price the billing makes a sale, and that can be reversed like
    // another.
    const other = await proved(owner, `/job-cards/${alone.id}/bill`, bill('0', '0', 3));
    await owner.post(`/sales/${other.sale_id}/reverse`, {});
    await expectAgreement(owner);
  },
);

test.for([
  ['exclusive', '50'],
  ['inclusive', '0'],
] as const)(
  'a part comes back at its own price, its %s tax and nothing of the labour',
  async ([mode, tax], { server }) => {
    const { owner, order, pad } = await openGarage(server, mode);
    // Advice is untaxed, so the tax is the pad's alone: 10 per cent of 500 is 50 on top, or
    // nothing to add where the price already holds it.
    const { id: service_id } = await owner.post('/services', { name: 'Advice', price: '1000', taxable: false });
    const labour = [{ service_id, quantity: '1', unit_price: '1000', discount: '400' }];
    const { id } = await done(owner, '/job-cards', order('1', { labour }));
    for (const status of ['approved', 'completed']) await step(owner, id, status);
    const { sale_id } = await proved(owner, `/job-cards/${id}/bill`, bill('1100', tax, 3));
    await owner.post('/returns', { sale_id, items: [{ product_id: pad, qty: '1' }] });
    // 1,150 − 550 with the tax on top and 1,100 − 500 with the tax inside both leave the labour,
    // 1,000 less its discount of 400.
    expect(await balances(owner, '1100', '2100', '5000')).toEqual(['600.00', '0', '0']);
    await expectAgreement(owner);
  },
);

// A row gives the tax to add, then the balances of 1100, 2100 and 2105 after billing and after the
// return. On top, 50 for the pad and 12.6667 per cent of 1,800, rounded to 228.00, make 278.
// Inside, the pad's 500 hold 45.45 and the labour's 1,800 hold 225.00.
test.for([
  ['exclusive', '278', ['2578.00', '-50.00', '-228.00'], ['2028.00', '0', '-228.00']],
  // 2300 with 10 and 14.2857 per cent inside.
  ['inclusive', '0', ['2300.00', '-45.45', '-225.00'], ['1800.00', '0', '-225.00']],
] as const)(
  'labour is billed under the tax on services, beside parts under theirs: %s',
  async ([mode, tax, billed, returned], { server }) => {
    const { owner, order, pad } = await openGarage(server, mode);
    // A payable account of its own keeps the tax on services out of 2100. The return of the pad
    // therefore clears 2100 and leaves this one as it was.
    const { id: payable_account_id } = await owner.post('/accounts', { code: '2105', name: 'PRA', type: 'Liability' });
    await owner.post('/tax/codes', { code: 'SVC', name: 'Services', tax_type: 'sales', payable_account_id });
    const rate_percent = mode === 'exclusive' ? '12.6667' : '14.2857';
    await owner.post('/tax/rates', { tax_code: 'SVC', rate_percent, valid_from: '2026-01-01', mode });
    const { id, due } = await finish(owner, order('1'));
    // amount is the tax to add to the prices and inside is the tax they hold, both in hundredths:
    // 45.45 + 225.00 is 27,045.
    expect(due).toEqual({ code: 'STD', amount: BigInt(tax) * 100n, inside: mode === 'inclusive' ? 27_045n : 0n });
    // 230 is 10 per cent of the whole net, as if labour were taxed like parts.
    await expect(owner.post(`/job-cards/${id}/bill`, bill('2300', '230', 3))).rejects.toMatchObject({
      code: 'TAX_MISMATCH',
    });
    // Other software may name the tax that the prices hold.
    const named = bill('2300', mode === 'inclusive' ? '270.45' : tax, 3);
    const { sale_id } = await owner.post(`/job-cards/${id}/bill`, named);
    expect(await balances(owner, '1100', '2100', '2105')).toEqual(billed);
    expect(await owner.get('/reports/tax?month=2026-03')).toMatchObject({ reconciled: true });
    await owner.post('/returns', { sale_id, items: [{ product_id: pad, qty: '1' }] });
    expect(await balances(owner, '1100', '2100', '2105')).toEqual(returned);
    await expectAgreement(owner);
  },
);

// Just the 1,800 of labour are taxed: 180 on top, or 1,800 × 10 / 110 = 163.64 inside. A rate of
// 0% on goods has to give the same as no rate at all.
test.for([
  ['exclusive', 'no tax', '180', ['2480.00', '-180.00']],
  ['inclusive', 'no tax', '0', ['2300.00', '-163.64']],
  ['inclusive', 'a tax of 0%', '0', ['2300.00', '-163.64']],
] as const)(
  'a workshop that charges only the tax on services has it on its labour, also beside parts: %s, %s on goods',
  async ([mode, onGoods, tax, billed], { server }) => {
    // SVC is made here without a payable account of its own, and its tax is found on 2100.
    const { owner, order } = await openGarage(server, mode, 'SVC');
    const none = { tax_code: 'STD', rate_percent: '0', valid_from: '2026-01-01' };
    if (onGoods !== 'no tax') await owner.post('/tax/rates', none);
    const { id, due } = await finish(owner, order('1'));
    // The code is STD although the tax comes from SVC, and bill sends STD as well.
    expect(due).toEqual({ code: 'STD', amount: BigInt(tax) * 100n, inside: mode === 'inclusive' ? 16_364n : 0n });
    await proved(owner, `/job-cards/${id}/bill`, bill('2300', tax, 3));
    expect(await balances(owner, '1100', '2100')).toEqual(billed);
    await expectAgreement(owner);
  },
);

test('an archived asset takes no new work, and keeps its history', async ({ server }) => {
  const { owner, asset_id, order } = await openGarage(server);
  const mechanic = await server.hire(owner, 'employee');
  const { id } = await done(mechanic, '/job-cards', order('1'));
  // The car hasn't changed since it was added, so its version is still 1. Both clients send this
  // same body, and the employee is refused for the role.
  const archive = { expected_version: 1, reason: 'Sold' };
  await expect(mechanic.post(`/vehicles/${asset_id}/archive`, archive)).rejects.toMatchObject({ status: 403 });
  await done(owner, `/vehicles/${asset_id}/archive`, archive);
  await expect(owner.post('/job-cards', order('1'))).rejects.toMatchObject({ code: 'CUSTOMER_ASSET_ARCHIVED' });
  expect(await owner.get(`/vehicles/${asset_id}`)).toMatchObject({
    active: false,
    history: [{ id, status: 'estimate' }],
  });
  // An order from before the archiving can still go on to its next step.
  await step(mechanic, id, 'approved');
});
