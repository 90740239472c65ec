/*
 * Takes fixed assets through purchase, monthly depreciation and disposal over the server's API,
 * and checks the register against the journal and the account balances. Most tests start from
 * `buyOven`, whose numbers recur: 900.00 to write off in seven months. `depreciate` charges months
 * one after the other, and the tests then sell the asset or try what has to be refused. In the
 * balances a credit is negative, so a gain on 4950 has a minus.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { type Answer, type Client, type TestServer, test } from './harness.ts';
import { balances, proved } from './proved.ts';

/** An oven for 1,000.00, bought in August for cash. It is worth 100.00 after seven months. */
async function buyOven(server: TestServer) {
  const owner = await server.signUp({ currency: 'PKR' });
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  const account = (code: string) => accounts.find((one) => one.code === code)?.id;
  const lines = [
    { account_id: account('1500'), debit: '1000' },
    { account_id: account('1000'), credit: '1000' },
  ];
  const entry = await owner.post('/journal', { date: '2025-08-20', lines });
  const terms = { name: 'Oven', purchase_date: '2025-08-20', cost: '1000.00', salvage_value: '100' };
  // The purchase is already in the journal. The asset only refers to that entry, so the 1000 is
  // not booked twice.
  const body = { id: randomUUID(), ...terms, useful_life_months: 7, acquisition_entry_id: entry.id };
  const { id } = await proved(owner, '/fixed-assets', body);
  return { owner, id, path: `/fixed-assets/${id}`, cash: account('1000') };
}

/**
 * Each request waits for the one before it, so the months are posted in the order given. The first
 * refusal skips the rest and is what the caller gets.
 */
const depreciate = ({ owner, path }: { owner: Client; path: string }, ...months: string[]) =>
  months.reduce<Promise<unknown>>(
    (before, month) => before.then(() => owner.post(`${path}/depreciate`, { month: `${month}-01` })),
    Promise.resolve(),
  );

test('an asset costs the same each month of its life, to the last paisa', async ({ server }) => {
  const oven = await buyOven(server);
  const { owner } = oven;
  // Somebody forgot November, and posts it later.
  await depreciate(oven, '2025-08', '2025-09', '2025-10', '2025-12', '2025-11', '2026-01');
  // 900 / 7 is 128.571…, so six months are 6 × 128.57 = 771.42. The last month takes what is left,
  // 900 − 771.42 = 128.58, and that is already shown as the next charge.
  expect((await owner.get('/fixed-assets')).rows).toMatchObject([
    { accumulated_depreciation: '771.42', book_value: '228.58', monthly_depreciation: '128.58' },
  ]);
  await depreciate(oven, '2026-02');
  const posted: Answer[] = await owner.get('/journal?source_type=depreciation');
  // The newest comes first, by the date of the entry: November stands in its place although it was
  // posted after December.
  expect(posted.map(({ entry_date, total }) => `${entry_date} ${total}`)).toEqual([
    '2026-02-28 128.58',
    '2026-01-31 128.57',
    '2025-12-31 128.57',
    '2025-11-30 128.57',
    '2025-10-31 128.57',
    '2025-09-30 128.57',
    '2025-08-31 128.57',
  ]);
  expect(await balances(owner, '6400', '1590')).toEqual(['900.00', '-900.00']);
  await expect(depreciate(oven, '2026-03')).rejects.toMatchObject({ code: 'FULLY_DEPRECIATED' });
});

test('a month is charged once, within the life of the asset, and after it is closed on the next open day', async ({
  server,
}) => {
  const oven = await buyOven(server);
  const { owner } = oven;
  await depreciate(oven, '2025-09');
  const [year] = await owner.get('/fiscal-periods');
  // The year is split into months, so that October can be closed alone and November stays open to
  // take its charge.
  await owner.post(`/fiscal-periods/${year.id}/months`, {});
  const october = (await owner.get('/fiscal-periods')).find((one: Answer) => one.startDate === '2025-10-01');
  await owner.post(`/fiscal-periods/${october.id}/close`, {});
  for (const [month, code] of [
    ['2025-09', 'MONTH_DEPRECIATED'],
    ['2025-07', 'BEFORE_SERVICE'],
    ['2026-04', 'MONTH_AHEAD'],
  ] as const) {
    // The month is given as the message of the check, so that a failure tells which of the three
    // it was.
    await expect(depreciate(oven, month), month).rejects.toMatchObject({ code });
  }
  await depreciate(oven, '2025-10');
  const posted: Answer[] = await owner.get('/journal?source_type=depreciation');
  expect(posted.map(({ entry_date }) => entry_date)).toEqual(['2025-11-01', '2025-09-30']);
  // October is charged in full although it is posted in November: 2 × 128.57 = 257.14.
  expect(await balances(owner, '6400', '1590')).toEqual(['257.14', '-257.14']);
});

test.for([
  // Two months of use leave 742.86 in the books.
  { proceeds: '800.00', result: '-57.14' },
  { proceeds: '700', result: '42.86' },
  { proceeds: '0', result: '742.86' },
])(
  'what an asset brings above or below its value is a gain or a loss: $proceeds',
  async ({ proceeds, result }, { server }) => {
    const oven = await buyOven(server);
    const { owner, path, cash, id } = oven;
    // Only two months are charged and those before them are left out. The charge goes by the
    // number of months posted, not by the age of the asset.
    await depreciate(oven, '2026-01', '2026-02');
    const dispose = (disposal_date: string) =>
      owner.post(`${path}/dispose`, { disposal_date, proceeds, proceeds_account_id: cash });
    // The charge for February is dated after this day, so a sale in January would come before a
    // cost that is already booked.
    await expect(dispose('2026-01-31')).rejects.toMatchObject({ code: 'DEPRECIATED_LATER' });
    const { entry_id } = await dispose('2026-03-09');
    // Cost and depreciation both leave the books. With 800.00 the result is 742.86 − 800.00 =
    // −57.14, a gain; with nothing, the whole 742.86 is lost.
    expect(await balances(owner, '1500', '1590', '4950')).toEqual(['0', '0', result]);
    // 1000 was paid and the proceeds came back to the same account: 800.00 leaves -200.00.
    expect(await balances(owner, '1000')).toEqual([`-${(1000 - Number(proceeds)).toFixed(2)}`]);
    expect((await owner.get('/fixed-assets?status=disposed')).rows).toMatchObject([
      {
        id,
        disposal_date: '2026-03-09',
        disposal_entry_id: entry_id,
        book_value: '0.00',
        monthly_depreciation: '0.00',
      },
    ]);
    await expect(dispose('2026-03-09')).rejects.toMatchObject({ code: 'ASSET_DISPOSED' });
    await expect(depreciate(oven, '2026-03')).rejects.toMatchObject({ code: 'ASSET_DISPOSED' });
  },
);

test('a month that was charged to its end before the asset was sold is taken back', async ({ server }) => {
  const oven = await buyOven(server);
  const { owner, path, cash } = oven;
  await depreciate(oven, '2026-01', '2026-02');
  // February was charged up to the 28th, but the sale is on the 10th. Its 128.57 is taken back, so
  // the gain is 900 − 871.43 = 28.57.
  await owner.post(`${path}/dispose`, { disposal_date: '2026-02-10', proceeds: '900', proceeds_account_id: cash });
  // One month of use leaves 871.43 in the books.
  expect(await balances(owner, '1500', '1590', '6400', '4950')).toEqual(['0', '0', '128.57', '-28.57']);
  expect((await owner.get('/fixed-assets?status=disposed')).rows).toMatchObject([
    { accumulated_depreciation: '128.57' },
  ]);
});

test('what cost nothing and brought nothing can be taken off the register, as no journal holds its disposal', async ({
  server,
}) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const gift = { name: 'Old table', purchase_date: '2026-03-01', cost: '0', useful_life_months: 7 };
  const { id } = await owner.post('/fixed-assets', gift);
  const disposal = { disposal_date: '2026-03-09', proceeds: '0' };
  // With no cost and no proceeds there is no amount to book, hence no entry. This is what lets the
  // deletion below go through.
  expect(await owner.post(`/fixed-assets/${id}/dispose`, disposal)).toMatchObject({ entry_id: null });
  await owner.delete(`/fixed-assets/${id}`);
  expect((await owner.get('/fixed-assets')).rows).toEqual([]);
});

test('an asset that would be in use only in years is asked about, as it can not be corrected', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const van = { name: 'Van', purchase_date: '2026-03-01', cost: '100', useful_life_months: 7 };
  const register = (in_service_date: string) => owner.post('/fixed-assets', { ...van, in_service_date });
  await expect(register('2062-03-01')).rejects.toMatchObject({ code: 'FUTURE_DATE_CONFIRMATION_REQUIRED' });
  // The same van with a nearer date is accepted. The single row afterwards shows that the refused
  // request left nothing behind.
  await register('2026-03-01');
  expect((await owner.get('/fixed-assets')).rows).toHaveLength(1);
});

test('what was bought on an account of its own leaves that account', async ({ server }) => {
  const owner = await server.signUp({ currency: 'KWD' });
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const { id: vans } = await owner.post('/accounts', { code: '1510', name: 'Vans', type: 'Asset' });
  const cash = (await owner.get('/accounts')).find((one: Answer) => one.code === '1000').id;
  const lines = [
    { account_id: vans, debit: '1000.123' },
    { account_id: cash, credit: '1000.123' },
  ];
  const { id: acquisition_entry_id } = await owner.post('/journal', { date: '2026-02-01', lines });
  const terms = { name: 'Van', purchase_date: '2026-02-01', cost: '1000.123', useful_life_months: 7 };
  const { id } = await owner.post('/fixed-assets', { ...terms, acquisition_entry_id });
  const path = `/fixed-assets/${id}`;
  await depreciate({ owner, path }, '2026-02');
  await owner.post(`${path}/dispose`, { disposal_date: '2026-03-01', proceeds: '900', proceeds_account_id: cash });
  // This currency has three decimals: 1000.123 / 7 is 142.875, which leaves 857.248, and 900
  // brings a gain of 42.752. The cost leaves 1510, where the purchase was booked, and 1500 stays
  // untouched.
  expect(await balances(owner, '1500', '1510', '1590', '6400', '4950')).toEqual(['0', '0', '0', '142.875', '-42.752']);
});

test('an asset that is older than these books is sold for what it was still worth, on the account that has its cost', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const head = { code: '1520', name: 'Vehicles', type: 'Asset', sub_classification: 'Fixed Asset' };
  const vehicles = await owner.post('/accounts', head);
  const account = async (code: string) => (await owner.get('/accounts')).find((one: Answer) => one.code === code).id;
  // The cost of 1,200,000 is balanced by 210,000 already written off and 990,000 that the van was
  // still worth.
  const opening = [
    { account_id: vehicles.id, debit: '1200000' },
    { account_id: await account('1590'), credit: '210000' },
    { account_id: await account('3900'), credit: '990000' },
  ];
  await owner.post('/journal', { date: '2026-01-01', lines: opening });
  const van = { name: 'Van', purchase_date: '2025-01-01', cost: '1200000', useful_life_months: 60 };
  // Only 1,200,000 − 150,000 = 1,050,000 can ever be written off, and this is one more.
  const below = owner.post('/fixed-assets', { ...van, salvage_value: '150000', written_down: '1050001' });
  await expect(below).rejects.toMatchObject({ code: 'WRITTEN_DOWN' });
  const { id, ...told } = await owner.post('/fixed-assets', {
    ...van,
    salvage_value: '150000',
    written_down: '210000',
  });
  // 1,050,000 over 60 months is 17,500 a month, so the 210,000 stands for twelve months of use.
  expect(told).toMatchObject({ book_value: '990000.00', monthly_depreciation: '17500.00', written_down: '210000.00' });
  const sold = { disposal_date: '2026-03-10', proceeds: '970000', proceeds_account_id: await account('1000') };
  await owner.post(`/fixed-assets/${id}/dispose`, sold);
  expect(await balances(owner, '1520', '1590', '1500')).toEqual(['0', '0', '0']);
  const { rows } = await owner.get('/ledger/trial-balance?as_of=2026-03-10');
  // Sold for 970,000 while the books say 990,000. The loss is looked up by the name of its
  // account, not by a code.
  expect(rows.find(({ name }: Answer) => /Disposal/.test(name))).toMatchObject({ net_debit: '20000.00' });
  // The month of use that is behind it isn't charged again, nor a paisa of it in a month of its own.
  const oven = {
    name: 'Oven',
    purchase_date: '2025-12-01',
    cost: '1000',
    useful_life_months: 3,
    written_down: '333.33',
  };
  const { id: bought } = await owner.post('/fixed-assets', oven);
  // 333.33 is one of three months, so January and February have to share the remaining 666.67 and
  // end at exactly 0.00.
  for (const month of ['2026-01-01', '2026-02-01']) await owner.post(`/fixed-assets/${bought}/depreciate`, { month });
  expect((await owner.get('/fixed-assets?status=active')).rows).toMatchObject([{ book_value: '0.00' }]);
});
