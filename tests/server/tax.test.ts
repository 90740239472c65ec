/*
 * Tests which tax a business may charge or claim back on a given day, as its registration, its
 * rates and its withholding rules change. Where a test registers a business, that comes before the
 * rates, and the review comes last: a rate above 0 needs a registration, and a till can't sell at
 * one that nobody reviewed. A change of location carries the revision last read, or it is refused
 * as stale. Tills push operations that were built before or after such a change, which is how
 * devices without a connection are played. Each test signs up its own business, so no state passes
 * between them.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { readWithholdingReviews } from '../../public/services/answers/tax-settings-contract.ts';
import { savedTaxLabel } from '../../public/services/tax-review-policy.ts';
import { blankCommand, blankCommandLine } from '../../public/shared/instructions/command.ts';
import { openSqlite } from '../../server/sqlite.ts';
import { type Answer, type Client, test } from './harness.ts';
import { openShop, purchaseOf } from './ledger/device.ts';
import { balances } from './proved.ts';
import { inPunjab, register, reviewAll } from './register.ts';

/**
 * Reduces the rates of one code to rate, first day, last day and review state, in the order the
 * server sends them, which the tests expect to be by first day. Rates are strings in parts per
 * million, so '180000' is 18%; a last day of null means that the rate is open-ended.
 */
const ratesOf = async (owner: Client, code = 'STD') =>
  (await owner.get('/tax/rates'))
    .filter(({ tax_code }: Answer) => tax_code === code)
    .map((rate: Answer) => [rate.rate_ppm, rate.valid_from, rate.valid_to, rate.review_state]);

test('a business that is not registered sells at once, without tax', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  // The first location reaches back to a day long before any trade, so documents with old dates
  // find a place too. The whole answer is compared, so a new field in it fails here.
  expect(await owner.get('/tax/location')).toEqual({
    history: [
      {
        revision: 1,
        country_code: 'PK',
        subdivision: '',
        registration_status: 'not_registered',
        effective_from: '2000-01-01',
      },
    ],
    sale_calculation_version: 2,
    withholds: false,
    filed_returns: [],
    late_tax: [],
  });
  const { till, sale, rice: product_id } = await openShop(owner);
  const items = [{ product_id, qty: '1', unit_price: '100' }];
  // A rate above 0 is refused outright rather than lowered to 0, so the total a client worked out
  // is never changed behind its back.
  await expect(owner.post('/sales', { items, tax_rate_ppm: 180_000 })).rejects.toMatchObject({ status: 422 });
  const lines = [{ ...blankCommandLine(), item_name: 'rice', quantity: '1' }];
  const command = { ...blankCommand('sale.create'), payment_method: 'cash', tax_percent: '18', lines };
  // A command prepared by the assistant is held to the same rule, but it comes back with a
  // requirement to be settled instead of an error.
  const { requirements } = await owner.post('/ai-entry/commands/prepare', { command, selections: {} });
  expect(String(requirements)).toContain('No tax registration is recorded');
  const untaxed = { calculation_version: 2, tax_code: 'STD', tax_rate_ppm: 0, price_mode: 'exclusive' };
  // A function, because each push needs a sale of its own: the same one sent twice would count as
  // a repeat.
  const sell = () => sale('1', { ...untaxed, tax_minor: undefined });
  await till.do(['sale', sell()]);

  // It registers in the middle of the day, while a till without a connection still has a sale of the morning.
  const early = sell();
  const clerk = await server.hire(owner, 'manager');
  expect(await clerk.get('/settings')).toMatchObject({ asks_for_tax: '0' });
  // The early sale was built while 0 was the rule of the day. It is pushed after the registration
  // took effect on that same day and must still be accepted without tax. The clerk was hired
  // before, and sees the changed setting without signing in again.
  await register(owner, { STD: '18' });
  expect(await clerk.get('/settings')).toMatchObject({ asks_for_tax: '1' });
  await till.do(['sale', early]);
});

test('who isn’t registered enters old purchases, and who is records where the business was taxed then', async ({
  server,
}) => {
  const old = '2023-06-01';
  // Buys goods of 100 on a day years back and names no tax, so the total shows which rate the
  // server found for that day.
  const buy = async (owner: Client) => {
    const { id: product_id } = await owner.post('/products', { name: 'Rice' });
    const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mill' });
    const items = [{ product_id, qty: '1', unit_cost: '100' }];
    return owner.post('/purchases', { supplier_id, purchase_date: old, items });
  };
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  expect(await buy(owner)).toMatchObject({ total: '100.00' });

  const registered = { country_code: 'PK', registration_status: 'registered', sales_tax_percent: '18' };
  const other = await server.signUp(registered);
  // The rate given at sign-up starts later than this purchase, so no rule covers its day. The
  // server refuses instead of taking the later rate or none.
  await expect(buy(other)).rejects.toMatchObject({ code: 'TAX_RULE_UNAVAILABLE' });
  const rate = { tax_code: 'STD', rate_percent: '17', valid_from: '2023-01-01' };
  const isElsewhere = { code: 'TAX_LOCATION_RATE_PERIOD', message: expect.stringContaining('Under Tax location') };
  // A rate can't start before the location it belongs to. The message has to send the owner to the
  // location settings, because the rate itself is not what is wrong.
  await expect(other.post('/tax/rates', rate)).rejects.toMatchObject(isElsewhere);
  const [{ revision }] = (await other.get('/tax/location')).history;
  // Empties the subdivision, so this is the same place as at sign-up with an earlier start. Only
  // then can the old rate be posted, and it has to be reviewed for the old day before the purchase
  // counts.
  const there = { ...inPunjab, subdivision: '', registration_status: 'registered', revision };
  await other.post('/tax/location', { ...there, effective_from: '2023-01-01' });
  await other.post('/tax/rates', rate);
  await reviewAll(other, old);
  expect(await buy(other)).toMatchObject({ total: '117.00' });
  // The older rate was sent without a last day. It is cut to the day before the 18% begins, so the
  // two meet without a gap or an overlap.
  expect(await ratesOf(other)).toEqual([
    ['170000', '2023-01-01', '2024-12-31', 'recorded'],
    ['180000', '2025-01-01', null, 'recorded'],
  ]);
});

test('who isn’t sure of the registration sells at once without tax, offline too, and no paper says why', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'unconfigured' });
  const { till, sale, rice: product_id } = await openShop(owner);
  const untaxed = { calculation_version: 2, tax_code: 'STD', tax_rate_ppm: 0, price_mode: 'exclusive' };
  await till.do(['sale', sale('1', { ...untaxed, tax_minor: undefined })]);
  const items = [{ product_id, qty: '1', unit_price: '100' }];
  await expect(owner.post('/sales', { items, tax_rate_ppm: 180_000 })).rejects.toMatchObject({ status: 422 });
  // The sale with a rate of 0 goes through, and its label says that no tax was charged without
  // giving the unsettled registration as the reason.
  const { id } = await owner.post('/sales', { items, tax_rate_ppm: 0, amount_received: '100' });
  expect(savedTaxLabel((await owner.get(`/sales/${id}`)).tax_snapshot)).toBe('No tax charged');

  // Books of earlier releases had no rate then, and sold nothing.
  const path = await server.bookOf(owner);
  await server.restart(async () => {
    const book = openSqlite(path);
    // Brings the book into the state of an earlier release: no rates, no codes and a location with
    // a later start. Deleting the rows of two migrations makes them run again, and those have to
    // repair the book.
    book.exec(`DELETE FROM tax_rates; DELETE FROM tax_codes; UPDATE server_tax_locations SET effective_from = '2025-01-01';
      DELETE FROM server_migrations WHERE id LIKE '%untaxed until confirmed' OR id LIKE '%never registered'`);
    book.close();
  });
  // The repair must give back a rate of 0 from the earliest day, so that the till can sell without
  // tax again.
  expect(await ratesOf(owner)).toEqual([['0', '2000-01-01', null, 'unreviewed']]);
  await till.do(['sale', sale('1', { ...untaxed, tax_minor: undefined })]);
});

test('who registered from the first day on keeps the rates of 0 that were reviewed since', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  const path = await server.bookOf(owner);
  const inOldBook = (sql: string) =>
    server.restart(async () => {
      const book = openSqlite(path);
      book.exec(sql);
      book.close();
    });
  // Moves the start of the location and of the rates to one later day. The registration below
  // begins on that very day, so the business has no time before it.
  await inOldBook(
    `UPDATE server_tax_locations SET effective_from = '2025-01-01'; UPDATE tax_rates SET valid_from = '2025-01-01'`,
  );
  await register(owner, { STD: '18', ZERO: '0' }, '2025-01-01');
  // Lets the migration run once more, now on a book in which a rate of 0 was reviewed. It may not
  // treat that rate as a leftover from an unregistered time: ZERO keeps its first day and its
  // review.
  await inOldBook("DELETE FROM server_migrations WHERE id LIKE '%never registered'");
  expect(await ratesOf(owner, 'ZERO')).toEqual([['0', '2025-01-01', null, 'recorded']]);
});

test('a registered owner who names the rate at sign-up sells at it at once', async ({ server }) => {
  const registered = { country_code: 'PK', registration_status: 'registered', sales_tax_percent: '18' };
  const owner = await server.signUp(registered);
  // The rate named at sign-up is recorded from the start. Without that, the sale below would be
  // refused until somebody had reviewed the rate.
  expect(await ratesOf(owner)).toEqual([['180000', '2025-01-01', null, 'recorded']]);
  const { till, sale } = await openShop(owner);
  const taxed = { calculation_version: 2, tax_code: 'STD', tax_rate_ppm: 180_000, price_mode: 'exclusive' };
  await till.do(['sale', sale('1', { ...taxed, tax_minor: undefined })]);
});

test('goods and services are sold under their own reviewed rules', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK' });
  const { till, sale, rice } = await openShop(owner);
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((account: Answer) => account.code === code).id;
  await owner.post('/modules/enable', { modules: ['services'] });
  const sewing = await owner.post('/services', {
    name: 'Sewing',
    price: '200',
    hourly_rate: '0',
    revenue_account_id: idOf('4900'),
    taxable: true,
  });
  const line = (tax_rate_ppm: number, tax_code: string) => ({ tax_rate_ppm, tax_code, price_mode: 'exclusive' });
  // Builds a new sale on each call, with one article at 150.00 under STD and one service at 200.00
  // under SVC. Prices are in minor units, so 15_000 is 150.00.
  const taxed = () =>
    sale('1', {
      calculation_version: 2,
      tax_minor: undefined,
      items: [{ id: randomUUID(), product_id: rice, qty: '1', unit_price_minor: 15_000, ...line(180_000, 'STD') }],
      service_items: [
        { id: randomUUID(), service_id: sewing.id, qty: '1', unit_price_minor: 20_000, ...line(160_000, 'SVC') },
      ],
    });

  // The same operation is pushed twice. It is rejected while no rules exist and applied once they
  // do, so a rejection must not be remembered as the final answer for it.
  const early = till.operation('sale', taxed());
  expect((await till.push([early])).results).toMatchObject([{ status: 'rejected' }]);
  await register(owner, { STD: '18', SVC: '16' });
  expect((await till.push([early])).results).toMatchObject([{ status: 'applied' }]);

  const { rows } = await owner.get('/ledger/trial-balance');
  const credits = Object.fromEntries(rows.map((row: Answer) => [row.code, row.c]));
  // The tax on 2100 is 18% of 150 plus 16% of 200, so 27.00 + 32.00 = 59.00. The revenue stays
  // apart, with goods on 4000 and the service on the account that it names.
  expect(credits).toMatchObject({ 4000: '150.00', 4900: '200.00', 2100: '59.00' });

  // Another rate, from tomorrow: what was reviewed still holds for a sale of today that comes in late.
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: 17.5, valid_from: '2026-03-11' });
  // The new rate ends the old one today, on its first day, without touching its review. The slice
  // drops the untaxed rate from before the registration.
  expect((await ratesOf(owner)).slice(1)).toEqual([
    ['180000', '2026-03-10', '2026-03-10', 'recorded'],
    ['175000', '2026-03-11', null, 'unreviewed'],
  ]);
  await till.do(['sale', taxed()]);
});

test('what was sold and bought before the rate changed that day keeps its rate', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'registered' });
  const { till, sale, rice } = await openShop(owner);
  // Reviews the rate as of its own first day, so a rate is confirmed even if it starts on another
  // day than today.
  const setRate = async (rate_percent: string, valid_from: string) => {
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent, valid_from });
    await reviewAll(owner, valid_from);
  };
  const taxedAt = (tax_rate_ppm: number) =>
    sale('1', { calculation_version: 2, tax_minor: undefined, tax_code: 'STD', price_mode: 'exclusive', tax_rate_ppm });
  await setRate('18', '2026-03-01');
  const early = taxedAt(180_000);
  await setRate('17', '2026-03-10');
  const boughtAt = (tax_rate_ppm: number) => ({ ...purchaseOf(rice, '1'), tax_rate_ppm });
  // Today's rate is 17%, but the sale and the purchase at 18% still go through, because 18% was a
  // reviewed rule until yesterday.
  await till.do(['sale', early], ['sale', taxedAt(170_000)], ['purchase', boughtAt(180_000)]);
  // No rate of 16% was ever set, so neither a sale nor a purchase may use it. Accepting former
  // rates must not turn into accepting whatever a device sends.
  const wrong = [till.operation('sale', taxedAt(160_000)), till.operation('purchase', boughtAt(160_000))];
  expect((await till.push(wrong)).results).toMatchObject([{ status: 'rejected' }, { status: 'rejected' }]);
  const { rows } = await owner.get('/ledger/trial-balance');
  // Only the two sales reach 2100: 18% and 17% of 150 are 27.00 and 25.50, together 52.50. The
  // purchase tax and the rejected sale would show here if they had gone to this account.
  expect(rows.find(({ code }: Answer) => code === '2100')).toMatchObject({ c: '52.50' });
});

test('a till that was away for a tax change keeps what its customers paid, and nothing that was never a rule', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'registered' });
  const { till, sale, rice } = await openShop(owner);
  // Five rates in a row: three that were reviewed and have begun, one of 12% that nobody reviewed,
  // and one of 20% that starts after today. Reviewing the last doesn't confirm the 12%, because a
  // review goes by day.
  for (const [rate_percent, valid_from, isReviewed] of [
    ['18', '2026-02-01', true],
    ['17', '2026-03-02', true],
    ['16', '2026-03-05', true],
    ['12', '2026-03-08', false],
    ['20', '2026-03-20', true],
  ] as const) {
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent, valid_from });
    if (isReviewed) await reviewAll(owner, valid_from);
  }
  const sold = (percent: number) => {
    const terms = { tax_code: 'STD', price_mode: 'exclusive', tax_rate_ppm: percent * 10_000 };
    return till.operation('sale', sale('1', { calculation_version: 2, tax_minor: undefined, ...terms }));
  };
  const bought = (percent: number) =>
    till.operation('purchase', { ...purchaseOf(rice, '1'), tax_rate_ppm: percent * 10_000 });

  const outcomes = async (operations: readonly object[]) =>
    (await till.push(operations)).results.map(({ status }: Answer) => status);
  const held = [sold(18), sold(17), sold(16), bought(18), bought(16)];
  // All three former or current rates are accepted, for sales and purchases alike. 2100 then holds
  // 27.00 + 25.50 + 24.00 = 76.50 from three sales of 150 each.
  expect(await outcomes(held)).toEqual(held.map(() => 'applied'));
  const { rows } = await owner.get('/ledger/trial-balance');
  expect(rows.find(({ code }: Answer) => code === '2100')).toMatchObject({ c: '76.50' });

  // Three different reasons to refuse: 12% was never reviewed, 15% never existed, and 20% has not
  // begun yet.
  const never = [sold(12), sold(15), sold(20), bought(12), bought(15), bought(20)];
  expect(await outcomes(never)).toEqual(never.map(() => 'rejected'));
  // The first goods came before the business had set any rate.
  expect(await outcomes([bought(0)])).toEqual(['applied']);
});

test('rates of one code never overlap, and none outlives its location', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  await register(owner, { STD: '18' });
  // Registering cuts the untaxed rate on the day before, so each day has exactly one rate of this
  // code.
  expect(await ratesOf(owner)).toEqual([
    ['0', '2000-01-01', '2026-03-09', 'unreviewed'],
    ['180000', '2026-03-10', null, 'recorded'],
  ]);
  const rate = { tax_code: 'STD', rate_percent: '17', valid_from: '2026-04-01', valid_to: '2026-04-30' };
  // This rate has a last day that was named. That is why a later start inside April counts as an
  // overlap below, while an open-ended rate would simply be cut short.
  await owner.post('/tax/rates', rate);
  await reviewAll(owner, '2026-04-01');
  // Each case changes the valid April rate in one respect. The second reaches back to before the
  // registration, the third ends before it starts, and 100.1 is just above the highest percentage
  // allowed. The code is also given to expect, so a failure names its case.
  const cases: [status: number, code: string, change: object][] = [
    [422, 'TAX_RATE_OVERLAP', { valid_from: '2026-04-15', rate_percent: '16' }],
    [422, 'TAX_LOCATION_RATE_PERIOD', { valid_from: '2026-02-01', valid_to: null }],
    [422, 'TAX_RATE_PERIOD', { valid_from: '2026-06-01', valid_to: '2026-05-01' }],
    [422, 'TAX_CODE_UNKNOWN', { tax_code: 'GST' }],
    [422, 'INVALID_FIELD', { rate_percent: '100.1' }],
    [422, 'INVALID_FIELD', { rate_percent: undefined }],
  ];
  for (const [status, code, change] of cases) {
    await expect(owner.post('/tax/rates', { ...rate, ...change }), code).rejects.toMatchObject({ status, code });
  }

  const move = { ...inPunjab, registration_status: 'unconfigured', effective_from: '2026-05-01' };
  // The registration above already raised the revision to 2, so 1 is what somebody with an old
  // page would send. It gets a conflict, and nothing is overwritten.
  await expect(owner.post('/tax/location', { ...move, revision: 1 })).rejects.toMatchObject({
    status: 409,
    code: 'TAX_LOCATION_STALE',
  });
  // With the current revision the move goes through and gets the next number. The history runs
  // from the newest to the oldest.
  const { history } = await owner.post('/tax/location', { ...move, revision: 2 });
  expect(history).toMatchObject([
    { revision: 3, registration_status: 'unconfigured' },
    { revision: 2 },
    { revision: 1 },
  ]);
});

test('after a rate with a last day the former one holds again, as it was reviewed, until the one between is withdrawn', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK' });
  await register(owner, { STD: '18' });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '17', valid_from: '2026-12-01' });
  const relief = { tax_code: 'STD', rate_percent: '10', valid_from: '2026-04-01', valid_to: '2026-04-30' };
  const { id } = await owner.post('/tax/rates', relief);
  // The relief for April splits the 18% in two. The second part runs from May to the day before
  // the next planned rate and is still recorded, as it carries on the terms that were already
  // reviewed.
  expect((await ratesOf(owner)).slice(-4)).toEqual([
    ['180000', '2026-03-10', '2026-03-31', 'recorded'],
    ['100000', '2026-04-01', '2026-04-30', 'unreviewed'],
    ['180000', '2026-05-01', '2026-11-30', 'recorded'],
    ['170000', '2026-12-01', null, 'unreviewed'],
  ]);
  // Sending the same terms again gives back the existing rate, marked as replayed, so a repeated
  // request doesn't split anything twice.
  expect(await owner.post('/tax/rates', relief)).toMatchObject({ id, replayed: true });
  // Withdrawing the rate in the middle must join the two parts of the 18% into one period again,
  // not leave a gap in April.
  await owner.delete(`/tax/rates/${id}`);
  expect((await ratesOf(owner)).slice(-2)).toEqual([
    ['180000', '2026-03-10', '2026-11-30', 'recorded'],
    ['170000', '2026-12-01', null, 'unreviewed'],
  ]);
});

test('the rate of today can still change after the next one was planned', async ({ server }) => {
  const owner = await server.signUp();
  // The order matters: the 19% for July is planned before the 17% of today is set. The 17% must
  // then end on the last day of June and not push the planned rate aside.
  for (const [rate_percent, valid_from] of [
    ['18', '2026-01-01'],
    ['19', '2026-07-01'],
    ['17', '2026-03-10'],
  ]) {
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent, valid_from });
  }
  expect((await ratesOf(owner)).map((rate: Answer) => rate.slice(0, 3))).toEqual([
    ['180000', '2026-01-01', '2026-03-09'],
    ['170000', '2026-03-10', '2026-06-30'],
    ['190000', '2026-07-01', null],
  ]);
  // Somebody asks again whose answer got lost.
  const { id } = (await owner.get('/tax/rates'))[1];
  const again = { tax_code: 'STD', rate_percent: '17', valid_from: '2026-03-10' };
  expect(await owner.post('/tax/rates', again)).toMatchObject({ id });

  // The tax of a new place is set up for itself.
  const move = { ...inPunjab, registration_status: 'registered', effective_from: '2026-08-01', revision: 0 };
  // Revision 0 is accepted because this business signed up without a location, so there was none
  // to be read before.
  await owner.post('/tax/location', move);
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '16', valid_from: '2026-03-11' });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '15', valid_from: '2026-07-02' });
  // The slice drops the first two rates. The 16% stops where the 19% begins, the 19% is left with
  // a single day, and the 15% ends on the last day of July, because the new place starts on the
  // first of August and needs rates of its own.
  expect((await ratesOf(owner)).map((rate: Answer) => rate.slice(0, 3)).slice(2)).toEqual([
    ['160000', '2026-03-11', '2026-06-30'],
    ['190000', '2026-07-01', '2026-07-01'],
    ['150000', '2026-07-02', '2026-07-31'],
  ]);
});

test('a rate that nobody has reviewed gives way to another, and to a change of the registration', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK' });
  const today = '2026-03-10';
  const setRate = (rate_percent: string) =>
    owner.post('/tax/rates', { tax_code: 'STD', rate_percent, valid_from: today });
  // Reads the revision afresh before each move, since the move before it has raised the number and
  // an old one would be refused.
  const move = async (registration_status: string, effective_from = today) => {
    const [{ revision }] = (await owner.get('/tax/location')).history;
    await owner.post('/tax/location', { ...inPunjab, registration_status, effective_from, revision });
  };
  await expect(setRate('17'), 'before it is confirmed').rejects.toMatchObject({ code: 'TAX_NOT_REGISTERED' });
  await move('registered');
  await setRate('17');
  // Starts on the same day as the 17%, which nobody has reviewed or used, so it takes its place
  // instead of being refused as a second rate for that day.
  await setRate('18');
  expect((await ratesOf(owner)).slice(1)).toEqual([['180000', today, null, 'unreviewed']]);
  await move('not_registered');
  // Leaving the register on the same day removes the 18% and puts 0 in its place. The rate of
  // today can then no longer be raised above 0.
  expect((await ratesOf(owner)).slice(1)).toEqual([['0', today, null, 'unreviewed']]);
  await expect(setRate('18')).rejects.toMatchObject({ code: 'TAX_NOT_REGISTERED' });
  // A rate of 0 is allowed without a registration and is the one already in force, so it counts as
  // a repeat and adds no row.
  expect(await setRate('0'), 'sent again, as when an answer got lost').toMatchObject({ replayed: true });
  expect(await ratesOf(owner)).toHaveLength(2);
});

test('a wrong rate, a planned one and a wrong registration can be put right until something was taxed by them', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  const { till, sale, rice } = await openShop(owner);
  const today = '2026-03-10';
  // Posts and reviews in one step, so the rates here are confirmed ones. They can still be
  // replaced, because what holds a rate in place is a document taxed by it, not its review.
  const setRate = async (rate_percent: string, valid_from = today, mode = 'exclusive') => {
    await owner.post('/tax/rates', { tax_code: 'STD', rate_percent, valid_from, mode });
    await reviewAll(owner, valid_from);
  };
  const move = async (registration_status: string, effective_from = today) => {
    const [{ revision }] = (await owner.get('/tax/location')).history;
    return owner.post('/tax/location', { ...inPunjab, registration_status, effective_from, revision });
  };
  const sold = (tax_rate_ppm: number, price_mode = 'exclusive') =>
    sale('1', { calculation_version: 2, tax_minor: undefined, tax_code: 'STD', price_mode, tax_rate_ppm });
  const bought = (tax_rate_ppm: number) => ({ ...purchaseOf(rice, '1'), tax_rate_ppm });

  await move('registered');
  await setRate('81');
  await setRate('18', today, 'inclusive');
  await setRate('17', '2026-04-01');
  await setRate('16', '2026-04-01');
  // The 81% and the 17% are gone, as each was replaced on its own first day before anything was
  // taxed by it. The 18% also changed its price mode.
  expect(await ratesOf(owner)).toMatchObject([
    ['0', '2000-01-01', '2026-03-09', 'unreviewed'],
    ['180000', today, '2026-03-31', 'recorded'],
    ['160000', '2026-04-01', null, 'recorded'],
  ]);

  // A till had no connection meanwhile. What it sold is posted once, as its customers paid it, and the return says so.
  const late = sold(810_000);
  // The 81% was reviewed before it was replaced, so a device may have sold by it in good faith.
  // The sale of 150 and the purchase of 100 are posted with 121.50 and 81.00, and the report shows
  // them under 81% although no such rate is listed any more.
  await till.do(['sale', late], ['purchase', bought(810_000)]);
  // Pushing the late sale again is answered as a duplicate. A rate of 80% never existed and is
  // rejected, however close it is to the one that was accepted.
  expect((await till.push([till.operation('sale', late)])).results).toMatchObject([{ status: 'duplicate' }]);
  expect((await till.push([till.operation('sale', sold(800_000))])).results).toMatchObject([{ status: 'rejected' }]);
  expect(await owner.get('/reports/tax?month=2026-03')).toMatchObject({
    output: { rates: [{ rate: '81%', taxable: '150.00', tax: '121.50' }] },
    input: { rates: [{ rate: '81%', taxable: '100.00', tax: '81.00' }] },
    reconciled: true,
  });

  const present = sold(180_000, 'inclusive');
  await till.do(['sale', present]);
  // The sale just posted stands under the current rate, so neither the rate nor the registration
  // of that day can be replaced. The earlier sale at 81% doesn't count as a use of the 18%.
  await expect(setRate('15')).rejects.toMatchObject({ status: 409, code: 'TAX_RATE_EXISTS' });
  await expect(move('not_registered')).rejects.toMatchObject({ code: 'TAX_LOCATION_PERIOD' });
  // Reversing the one sale under the 18% frees the day: the same two changes that were refused
  // above now go through.
  await owner.post(`/sales/${present.id}/reverse`, { reason: 'Wrong tax' });
  await setRate('15');
  await move('not_registered');
  // Two rows are left, so the rate planned for April has gone with the registration too.
  expect(await ratesOf(owner)).toMatchObject([{}, ['0', today, null, 'unreviewed']]);
  // The 18% had been reviewed and in force, so a till that missed the change may still hand in its
  // sale. The second sale bears no tax and is the one counted below as untaxed_sales.
  await till.do(['sale', sold(180_000, 'inclusive')], ['sale', sold(0)]);

  // It was registered all the time.
  expect(await move('registered', '2026-03-05')).toMatchObject({
    replaced_from: today,
    untaxed_sales: 1,
    history: [{ effective_from: '2026-03-05' }, { effective_from: '2000-01-01' }],
  });
});

test('a wrong tap on a tax rate leaves no trace, whatever was sold that day, nor does one that is withdrawn', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'registered', sales_tax_percent: '18' });
  const { till, sale } = await openShop(owner);
  const before = await ratesOf(owner);
  const sellAt = (percent: number) => {
    const terms = { tax_code: 'STD', price_mode: 'exclusive', tax_rate_ppm: percent * 10_000 };
    return till.operation('sale', sale('1', { calculation_version: 2, tax_minor: undefined, ...terms }));
  };
  const push = async (operation: object) => (await till.push([operation])).results[0].status;
  const setRate = (rate_percent: string, more = {}) =>
    owner.post('/tax/rates', { tax_code: 'STD', rate_percent, valid_from: '2026-03-10', ...more });
  expect(await push(sellAt(18))).toBe('applied');
  // Sets both the sales and the purchase rate to 16% from today, although a sale at 18% was
  // already made today. That is allowed because the 18% started long ago and is cut short, not
  // replaced.
  for (const tax_code of ['STD', 'STDP']) await setRate('16', { tax_code });
  const { id: party_id } = await owner.post('/customers', { name: 'Ada' });
  const { id: account_id } = (await owner.get('/accounts')).find(({ code }: Answer) => code === '4900');
  const items = [{ description: 'Work', quantity: '1', unit_price: '100', tax_percent: '16', account_id }];
  const draft = await owner.post('/invoices', { party_id, issue_date: '2026-03-10', due_date: '2026-03-10', items });
  // Going back to 18% restores the former rate with its review. The draft was written at 16% and
  // can't be posted now, since that rate no longer holds on its day.
  expect(await setRate('18')).toMatchObject({ review_state: 'recorded' });
  await expect(owner.post(`/invoices/${draft.id}/post`, {})).rejects.toMatchObject({ code: 'TAX_RATE_CHANGED' });
  expect(await setRate('18'), 'its answer got lost').toMatchObject({ replayed: true });
  // Setting STD back is enough to clear the 16% of STDP as well: the sales rates are as before,
  // and no purchase rate remains.
  expect([await ratesOf(owner), await ratesOf(owner, 'STDP')]).toEqual([before, []]);
  expect(await push(sellAt(18))).toBe('applied');
  // Suppliers charge the standard rate, too.
  await owner.post('/expenses', { account_code: '6900', amount: '100', tax_amount: '18', payment_method: 'cash' });

  // It was reviewed, too, and a till without a connection has sold by it.
  const { id } = await setRate('16');
  await reviewAll(owner);
  const late = sellAt(16);
  // The second call finds the rate already gone and must not fail, so a client may repeat a
  // withdrawal when it never got the answer.
  for (const _ of ['first', 'its answer got lost']) await owner.delete(`/tax/rates/${id}`);
  expect(await ratesOf(owner)).toEqual(before);
  // The 16% was reviewed before it was withdrawn, so the sale built by then is still accepted. The
  // restored 18% holds as well, while 15% was never a rule for sales.
  expect([await push(late), await push(sellAt(18)), await push(sellAt(15))]).toEqual([
    'applied',
    'applied',
    'rejected',
  ]);

  // So it is with purchases.
  const bought = await setRate('15', { tax_code: 'STDP' });
  const expense = { account_code: '6900', amount: '100', tax_amount: '15', payment_method: 'cash' };
  const { id: expenseId, expense_no } = await owner.post('/expenses', expense);
  const withdraw = () => owner.delete(`/tax/rates/${bought.id}`);
  // An expense that claimed tax at 15% holds the purchase rate in place, and the message must name
  // its number so that the owner can find it. Once the expense is reversed, the rate can go.
  await expect(withdraw()).rejects.toMatchObject({ message: expect.stringContaining(expense_no) });
  await owner.post(`/expenses/${expenseId}/reverse`, { reason: 'Wrong tax' });
  await withdraw();
  expect(await ratesOf(owner, 'STDP')).toEqual([]);

  // An end that somebody named holds again, and after it the rate from before.
  await setRate('17', { valid_to: '2026-03-31' });
  // On failure the catch turns the error into its code, so a refusal can be compared as a plain
  // value. A start before the named last day is an overlap; the day after it, as used next, is
  // free.
  const next = await setRate('19', { valid_from: '2026-03-20' }).catch(({ code }) => code);
  expect(next).toBe('TAX_RATE_OVERLAP');
  const april = await setRate('19', { valid_from: '2026-04-01' });
  await reviewAll(owner, '2026-04-01');
  await owner.delete(`/tax/rates/${april.id}`);
  // Withdrawing the April rate must not stretch the 17% beyond the end somebody gave it. From
  // April the 18% from before holds again, still recorded.
  expect((await ratesOf(owner)).slice(1)).toEqual([
    ['170000', '2026-03-10', '2026-03-31', 'unreviewed'],
    ['180000', '2026-04-01', null, 'recorded'],
  ]);
});

test('a wrong registration that is put right leaves the rates and withholding rules as they were', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'registered', sales_tax_percent: '18' });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '19', valid_from: '2026-07-01' });
  const rule = { section: '153', filer_status: 'any', rate_percent: '5', threshold_minor: null, is_exempt: false };
  await owner.post('/tax/withholding-rules', { ...rule, valid_from: '2026-01-01', valid_to: null });
  // Takes a picture of location, rates and withholding rules. The revision of the newest entry is
  // left out because it rises with each move even when everything else is the same again.
  const state = async () => {
    const [{ revision, ...place }, ...others] = (await owner.get('/tax/location')).history;
    const withheld = (await owner.get('/tax/withholding-reviews?date=2026-03-10')).rows;
    return [place, others, await owner.get('/tax/rates'), withheld];
  };
  const before = await state();
  const move = async (registration_status: string) => {
    const [{ revision }] = (await owner.get('/tax/location')).history;
    const there = { country_code: 'PK', subdivision: '', registration_status, reason: 'Checked', revision };
    await owner.post('/tax/location', { ...there, effective_from: '2026-03-10' });
  };
  // Checks first that the wrong move really changes something. Otherwise the equality after the
  // second move would prove nothing.
  await move('not_registered');
  expect(await state()).not.toEqual(before);
  await move('registered');
  expect(await state()).toEqual(before);
});

test('a move that is taken back takes its own rates along, and brings back none that was withdrawn', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'registered', sales_tax_percent: '18' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '10' });
  const sell = (tax_rate_ppm: number) => {
    const items = [{ product_id, qty: '1', unit_price: '100', tax_rate_ppm, tax_code: 'STD' }];
    return owner.post('/sales', { items });
  };
  const move = async (effective_from: string, more: object = {}) => {
    const [{ revision }] = (await owner.get('/tax/location')).history;
    const place = { country_code: 'PK', subdivision: '', registration_status: 'registered', ...more };
    await owner.post('/tax/location', { ...place, reason: 'Checked', revision, effective_from });
  };
  const setRate = (rate_percent: string, valid_from: string) =>
    owner.post('/tax/rates', { tax_code: 'STD', rate_percent, valid_from });
  const usual = ['180000', '2025-01-01', null, 'recorded'];
  expect(await ratesOf(owner)).toEqual([usual]);

  await move('2026-03-10', { subdivision: 'Karachi, Sindh' });
  await setRate('13', '2026-03-10');
  await move('2026-03-10');
  // The 13% belonged to the move, which a second move to the old place on the same day replaces.
  // The 18% is whole again, with no last day and with its review, and a sale at it goes through.
  expect(await ratesOf(owner)).toEqual([usual]);
  expect(await sell(180_000)).toMatchObject({ total: '118.00' });

  const rule = { section: '153', filer_status: 'any', rate_percent: '5', threshold_minor: null, is_exempt: false };
  await owner.post('/tax/withholding-rules', { ...rule, valid_from: '2026-01-01', valid_to: null });
  const { id } = await setRate('5', '2026-04-15');
  const planned = await setRate('17', '2026-06-01');
  // Leaving the register in May cuts off what was planned after it, among it the 17% for June. The
  // 5% for April is then withdrawn by hand, which must be remembered apart from what the move
  // removed.
  await move('2026-05-01', { registration_status: 'not_registered' });
  await owner.delete(`/tax/rates/${id}`);
  await move('2026-04-20');
  // The new move starts earlier and replaces the one in May. The 17% for June comes back, as only
  // the move had taken it away, but the 5% stays gone. The withholding rule covers May again too.
  expect(await ratesOf(owner)).toEqual([
    ['180000', '2025-01-01', '2026-05-31', 'recorded'],
    ['170000', planned.valid_from, null, 'unreviewed'],
  ]);
  expect((await owner.get('/tax/withholding-reviews?date=2026-05-10')).rows).toHaveLength(1);
});

test('a review holds for the terms that were checked', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK' });
  await register(owner, { STD: '18' });
  // This row is kept on purpose: it holds the terms as they were checked and serves below as what
  // an old page would send.
  const [stale] = (await owner.get('/tax/rate-reviews?date=2026-03-10')).rows;
  expect(stale).toMatchObject({ tax_code: 'STD', review_state: 'recorded', review: { revision: 1 } });
  const payable = (await owner.get('/accounts')).find(({ code }: Answer) => code === '2100');
  // The code in small letters is taken as STD, so this changes the existing code. The reviewed
  // terms are no longer the current ones, and the review turns outdated while the rate itself
  // stays.
  await owner.post('/tax/codes', { code: 'std', name: 'GST', tax_type: 'sales', payable_account_id: payable.id });
  expect((await ratesOf(owner)).slice(1)).toMatchObject([['180000', '2026-03-10', null, 'outdated']]);
  const body = { ...stale, expected_review_id: stale.review.id, source_type: 'internal', confirmed: true };
  await expect(
    owner.post('/tax/rate-reviews', { ...body, source_reference: 'x', review_note: 'x' }),
  ).rejects.toMatchObject({ code: 'TAX_REVIEW_STALE' });
  await reviewAll(owner);
  const { rows } = await owner.get('/tax/rate-reviews?date=2026-03-10');
  expect(rows).toMatchObject([
    { review_state: 'recorded', account_labels: { payable: 'Tax Payable', receivable: '' } },
  ]);
  await expect(owner.post('/tax/codes', { code: 'STD', tax_type: 'purchase' })).rejects.toMatchObject({ status: 409 });
});

test('withholding rules never overlap, end before the day that they name, and are reviewed like rates', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK' });
  const add = (terms: object = {}) =>
    owner.post('/tax/withholding-rules', {
      section: '153(1)(a)',
      filer_status: 'filer',
      rate_percent: '5.5',
      threshold_minor: '7500000',
      valid_from: '2026-03-01',
      valid_to: null,
      is_exempt: false,
      ...terms,
    });
  const rulesOn = async (day: string) => (await owner.get(`/tax/withholding-reviews?date=${day}`)).rows;
  const rule = await add();
  await expect(add({ valid_from: '2026-06-01' })).rejects.toMatchObject({ code: 'WITHHOLDING_RULE_OVERLAPS' });
  await expect(add({ filer_status: 'any' })).rejects.toMatchObject({ code: 'WITHHOLDING_RULE_OVERLAPS' });
  await expect(add({ section: '149', is_exempt: true })).rejects.toMatchObject({ code: 'WITHHOLDING_EXEMPT_RATE' });
  await expect(add({ section: '149', rate_percent: '150' })).rejects.toMatchObject({ status: 422 });
  await add({ filer_status: 'non_filer', rate_percent: '11' });

  const [seen] = await rulesOn('2026-03-10');
  expect(readWithholdingReviews({ date: 'x', rows: [seen] }, 'x').rules).toMatchObject([
    { rule_id: rule.id, rate_ppm: '55000', account_labels: { payable: 'Withholding Tax Payable' } },
  ]);
  const review = {
    rule_id: rule.id,
    snapshot_digest: seen.snapshot_digest,
    expected_review_id: null,
    confirmed: true,
    source_type: 'authority',
    source_reference: 'Ordinance 2001',
    source_url: null,
    review_note: 'Goods',
  };
  expect(await owner.post('/tax/withholding-reviews', review)).toMatchObject({ review_state: 'recorded' });
  await expect(owner.post('/tax/withholding-reviews', review)).rejects.toMatchObject({ code: 'TAX_REVIEW_STALE' });

  const end = (valid_to: string) => owner.post(`/tax/withholding-rules/${rule.id}/close`, { valid_to });
  expect(await end('2026-07-01')).toMatchObject({ id: rule.id, valid_to: '2026-07-01' });
  await expect(end('2026-08-01')).rejects.toMatchObject({ code: 'WITHHOLDING_RULE_IS_CLOSED' });
  expect(await rulesOn('2026-06-30')).toMatchObject([{ review_state: 'recorded' }, {}]);
  expect(await rulesOn('2026-07-01')).toHaveLength(1);

  // Nothing was withheld by these, so they can be put right, or go.
  const wrong = await add({ section: '149', rate_percent: '51' });
  const right = await add({ section: '149', rate_percent: '15' });
  expect(await rulesOn('2026-03-10')).toMatchObject([{ rule_id: right.id }, {}, {}]);
  await expect(owner.post(`/tax/withholding-rules/${wrong.id}/close`, { valid_to: '2026-03-10' })).rejects.toThrow();
  await owner.post(`/tax/withholding-rules/${right.id}/close`, { valid_to: '2026-03-01' });
  expect(await rulesOn('2026-03-10')).toHaveLength(2);

  const [{ revision }] = (await owner.get('/tax/location')).history;
  const there = { country_code: 'AE', subdivision: '', registration_status: 'registered', reason: 'Moved' };
  await owner.post('/tax/location', { ...there, effective_from: '2026-05-01', revision });
  expect(await rulesOn('2026-04-30')).toHaveLength(2);
  expect(await rulesOn('2026-05-01')).toEqual([]);
});

test('the countries are those of today, by name', async ({ server }) => {
  const countries = await (await server.signUp()).get('/tax/countries');
  const codes = countries.map(({ code }: Answer) => code);
  expect(codes).toEqual(expect.arrayContaining(['AE', 'GB', 'KW', 'PK', 'XK']));
  for (const gone of ['UK', 'SU', 'EU', 'ZZ']) expect(codes).not.toContain(gone);
});

test('who is not registered claims no tax back, nor does anybody under a code that says so', async ({ server }) => {
  const spend = async (owner: Client, tax_code?: string) => {
    const terms = { account_code: '6000', amount: '100', tax_amount: '18', ...(tax_code && { tax_code }) };
    await owner.post('/expenses', { ...terms, expense_date: '2026-03-10', payment_method: 'cash' });
  };
  const unregistered = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  await spend(unregistered, 'STD');
  await spend(unregistered);
  expect(await unregistered.get('/expenses?page=1'), 'as the profit and loss has it').toMatchObject({
    rows: [{ cost: '118.00' }, { cost: '118.00' }],
    categories: [{ total: '236.00' }],
  });
  const { id: party_id } = await unregistered.post('/suppliers', { name: 'Al Noor' });
  const { id: account_id } = (await unregistered.get('/accounts')).find(({ code }: Answer) => code === '6000');
  const line = { description: 'Power', quantity: '1', unit_price: '100', account_id, tax_percent: '18' };
  const day = { issue_date: '2026-03-10', due_date: '2026-03-10' };
  const bill = await unregistered.post('/bills', { ...day, party_id, items: [{ ...line, discount_percent: '0' }] });
  await unregistered.post(`/bills/${bill.id}/post`, {});
  expect(await balances(unregistered, '1300', '6000')).toEqual(['0', '354.00']);
  await unregistered.post('/tax/codes', { code: 'GST', name: '', tax_type: 'purchase' });
  await unregistered.post('/tax/rates', { tax_code: 'GST', rate_percent: '18', valid_from: '2026-03-10' });
  const { id: product_id } = await unregistered.post('/products', { name: 'Rice' });
  const goods = { tax_code: 'GST', items: [{ product_id, qty: '1', unit_cost: '100' }] };
  await unregistered.post('/purchases', { ...goods, supplier_id: party_id, purchase_date: '2026-03-10' });
  expect(await balances(unregistered, '1300', '1200')).toEqual(['0', '118.00']);

  const registered = await server.signUp();
  await register(registered, { STD: '18', STDP: '18' });
  await spend(registered, 'STD');
  await registered.post('/tax/codes', { code: 'STDP', name: '', tax_type: 'purchase', recoverable: false });
  await spend(registered, 'STD');
  expect(await balances(registered, '1300', '6000')).toEqual(['18.00', '218.00']);
  await registered.post('/tax/codes', { code: 'ZERO', name: '', tax_type: 'purchase' });
  await registered.post('/tax/rates', { tax_code: 'ZERO', rate_percent: '0', valid_from: '2026-03-10' });
  await expect(spend(registered, 'ZERO')).rejects.toMatchObject({ code: 'TAX_CODE_UNTAXED' });
  await expect(spend(registered, 'std')).rejects.toMatchObject({ code: 'TAX_CODE_UNKNOWN' });
});

test('who has left the register charges no more tax, and still pays what suppliers charge', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK' });
  await register(owner, { STD: '18', STDP: '18' }, '2026-03-01');
  const { id: party_id } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: supplier } = await owner.post('/suppliers', { name: 'Landlord' });
  const accounts: Answer[] = await owner.get('/accounts');
  const itemsOn = (head: string) => {
    const account_id = accounts.find(({ code }) => code === head)?.id;
    const line = { description: 'Care', quantity: '1', unit_price: '100', account_id, discount_percent: '0' };
    return [{ ...line, tax_percent: '18' }];
  };
  const items = itemsOn('4000');
  const day = '2026-03-09';
  const daily = { recurrence_type: 'daily', start_date: day, due_days_offset: 0, notes: '' };
  const schedules = {
    invoice: await owner.post('/recurring-invoices', { ...daily, party_id, items, invoice_number_template: 'CARE' }),
    bill: await owner.post('/recurring-bills', {
      ...daily,
      party_id: supplier,
      items: itemsOn('6000'),
      bill_number_template: 'RENT',
    }),
  };
  const generate = async (kind: 'invoice' | 'bill') => {
    const path = `/recurring-${kind}s/${schedules[kind].id}`;
    const { revision: expected_revision } = await owner.get(`${path}/review`);
    const made = await owner.post(`${path}/generate`, { expected_revision });
    return (await owner.get(`/${kind}s/${made[`${kind}_id`]}`)).total;
  };
  const rent = { account_code: '6000', category: 'rent', amount: '100', tax_amount: '18', tax_code: 'STD', notes: '' };
  const { id, revision: seen } = await owner.post('/expense-schedules', {
    title: 'Rent',
    frequency: 'Daily',
    start_date: '2026-03-10',
    terms: { ...rent, payment_method: 'ap', party_id: supplier },
  });
  const invoice = { party_id, issue_date: '2026-03-10', due_date: '2026-03-10', items };
  const drafts = [
    await owner.post('/invoices', invoice),
    await owner.post('/invoices', { ...invoice, issue_date: day }),
  ];
  const [{ revision }] = (await owner.get('/tax/location')).history;
  const left = { ...inPunjab, registration_status: 'not_registered', effective_from: '2026-03-10', revision };
  await owner.post('/tax/location', left);
  expect([await generate('invoice'), await generate('invoice')]).toEqual(['118.00', '100.00']);
  expect([await generate('bill'), await generate('bill')]).toEqual(['118.00', '118.00']);
  await owner.post(`/expense-schedules/${id}/run`, { expected_revision: seen, scheduled_for: '2026-03-10' });
  expect(await balances(owner, '1300', '6000')).toEqual(['0', '118.00']);
  const refused = { code: 'TAX_NOT_REGISTERED' };
  await expect(owner.post('/invoices', invoice)).rejects.toMatchObject(refused);
  await expect(owner.post(`/invoices/${drafts[0]?.id}/post`, {})).rejects.toMatchObject(refused);
  const { id: product_id } = await owner.post('/products', { name: 'Rice' });
  const order = {
    customer_id: party_id,
    items: [{ product_id, ordered_qty: '1', unit_price: '9', tax_percent: '18' }],
  };
  await expect(owner.post('/customer-pos', order)).rejects.toMatchObject(refused);
  await owner.post(`/invoices/${drafts[1]?.id}/post`, {});
});

test('orders from before a business left the register: suppliers still charge their tax, and it charges none', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK' });
  await register(owner, { STD: '18', STDP: '18' }, '2026-03-01');
  const { till, rice: product_id, buyer: customer_id } = await openShop(owner);
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mill' });
  const line = { product_id, unit_price: '100', tax_percent: '18' };
  const ordered = await owner.post('/purchase-orders', { supplier_id, items: [{ ...line, qty: '1' }] });
  const sold = await owner.post('/customer-pos', {
    customer_id,
    po_date: '2026-03-09',
    items: [{ ...line, ordered_qty: '2' }],
  });
  const [{ revision }] = (await owner.get('/tax/location')).history;
  const left = { ...inPunjab, registration_status: 'not_registered', effective_from: '2026-03-10', revision };
  await owner.post('/tax/location', left);

  const before = await balances(owner, '1200');
  const items = [{ order_line_id: ordered.items[0].id, qty_receiving: '1' }];
  await owner.post(`/purchase-orders/${ordered.id}/receive`, { items });
  // A device that hasn't heard of it yet still claims the tax back.
  const client_computed = { total_minor: 11_800, tax_minor: 1800 };
  await till.do(['purchase', { ...purchaseOf(product_id, '1'), tax_rate_ppm: 180_000, client_computed }]);
  expect([before, await balances(owner, '1300', '1200')]).toEqual([['2000.00'], ['0', '2236.00']]);

  const line_id = sold.items[0].id;
  await owner.post(`/customer-pos/${sold.id}/deliver`, { items: [{ line_id, product_id, qty: '2' }] });
  const invoice = { payment_method: 'Credit', amount_received: '0', items: [{ line_id, qty: '1' }] };
  const send = (more = {}) => owner.post(`/customer-pos/${sold.id}/invoice`, { ...invoice, id: randomUUID(), ...more });
  expect(await send()).toMatchObject({ total: '100.00' });
  expect(await send({ sale_date: '2026-03-09' })).toMatchObject({ total: '118.00' });
});
