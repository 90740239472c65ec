/*
 * Checks the settings of a business from the form to their effects. Values are saved through PUT
 * or POST /settings and read back there, in /auth/me, or in what they govern: invoice numbers, the
 * order of accounts and where bank money is booked. A save is all or nothing, and some values are
 * fixed or have an address of their own. Roles are changed with actAs on the same session, so the
 * variable keeps its name while its rights change.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { databaseDetails } from '../../../public/modules/settings/database.ts';
import { openSqlite } from '../../../server/sqlite.ts';
import { type Answer, test } from '../harness.ts';
import { openShop } from '../ledger/device.ts';
import { balances } from '../proved.ts';
import { actAs } from './act-as.ts';

/**
 * Holds fields under other names than they are read back by: full_name returns as owner_name and
 * tax_id as ntn. The tax rate is in it twice, once as a number and once as text, and `role` is
 * there to be ignored.
 */
const PROFILE = {
  full_name: 'Amna Riaz',
  phone: '0300 1234567',
  business_name: 'Bahar Traders',
  legal_name: '',
  tax_id: '1234567-8',
  business_type: 'service',
  base_currency: 'PKR',
  gst_rate: 0,
  fiscal_year_end: '30 June',
  role: 'owner',
  tax_percent: '0',
  dark_mode: '0',
};

test('what sign-up sends is the first record, and gives no rights', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', currency: 'PKR' });
  // Makes the sender an admin first. The profile claims the role of owner, so the admin found at
  // the end proves that a settings form can't raise anybody's rights.
  actAs(server, 'admin');
  await owner.put('/settings', PROFILE);
  // What is read afterwards must come from the disk and not from the memory of the running server.
  await server.restart();

  expect(await owner.get('/settings')).toMatchObject({
    business_name: 'Bahar Traders',
    owner_name: 'Amna Riaz',
    ntn: '1234567-8',
    gst_rate: '0',
    functional_currency: 'PKR',
    currency_symbol: 'Rs',
    currency_format: 'symbol_first',
    fiscal_year_end: '30 June',
  });
  expect(await owner.get('/auth/me')).toMatchObject({ role: 'admin', shop_name: 'Bahar Traders', currency: 'PKR' });
});

test('the two names of the tax rate stay one fact', async ({ server }) => {
  const owner = await server.signUp();
  await owner.put('/settings', PROFILE);
  // Only tax_percent is sent, and gst_rate has to follow from 0 to 18; otherwise two screens could
  // show different rates.
  expect(await owner.post('/settings', { tax_percent: '18' })).toMatchObject({ tax_percent: '18', gst_rate: '18' });
});

test('a wrong value is refused by its name, and nothing of the form is kept', async ({ server }) => {
  const owner = await server.signUp();
  // The IBAN here differs from the one accepted at the end only in its check digits, 37 instead of
  // 36, so its shape alone isn't enough. `constructor` must be as unknown as a misspelt name,
  // though objects inherit it.
  const cases: [name: string, value: unknown, code: string][] = [
    ['business_name', ' ', 'INVALID_FIELD'],
    ['business_email', 'amna at shop', 'INVALID_FIELD'],
    ['payment_raast_id', '0300123456', 'INVALID_FIELD'],
    ['payment_iban', 'PK37SCBL0000001123456702', 'INVALID_FIELD'],
    ['logo', 'data:image/svg+xml;base64,PHN2Zz4=', 'INVALID_FIELD'],
    ['tax_percent', '100.01', 'INVALID_FIELD'],
    ['counter_max_discount_bps', '10001', 'INVALID_FIELD'],
    ['director_large_entry', '0.00', 'INVALID_FIELD'],
    ['invoice_prefix', 'INVOICE-1', 'INVALID_FIELD'],
    ['dark_mode', true, 'INVALID_FIELD'],
    ['functional_currency', 'USD', 'SETTING_FIXED'],
    ['base_currency', 'USD', 'SETTING_FIXED'],
    ['timezone', 'Europe/London', 'SETTING_FIXED'],
    ['constructor', '1', 'SETTING_UNKNOWN'],
    ['bussiness_name', 'Shop', 'SETTING_UNKNOWN'],
  ];
  for (const [name, value, code] of cases) {
    // A good value travels with each bad one. If any of these saves were kept in part, `website`
    // would be there after the loop.
    const saving = owner.put('/settings', { website: 'kept.example', [name]: value });
    await expect(saving, name).rejects.toMatchObject({ status: 422, code });
  }
  expect(await owner.get('/settings')).not.toHaveProperty('website');
  // Spaces in the IBAN and the phone form of the Raast ID are accepted and come back as they were
  // typed.
  expect(
    await owner.put('/settings', {
      payment_iban: 'PK36 SCBL 0000 0011 2345 6702',
      payment_raast_id: '+92 300 1234567',
    }),
  ).toMatchObject({ payment_iban: 'PK36 SCBL 0000 0011 2345 6702', payment_raast_id: '+92 300 1234567' });
});

test('managers set the director targets and nothing else; cashiers read', async ({ server }) => {
  const person = await server.signUp();
  actAs(server, 'manager');
  await person.put('/settings', { director_target_cash_days: '45' });
  // One field that a manager may set doesn't carry the other through: the whole form is refused.
  await expect(person.put('/settings', { director_amber_pct: '5', counter_allow_below_cost: 'true' })).rejects.toThrow(
    'Only the owner or an administrator can change the settings of the business.',
  );
  await expect(person.put('/settings/timezone', { timezone: 'Asia/Dubai' })).rejects.toMatchObject({ status: 403 });
  actAs(server, 'cashier');
  expect(await person.get('/settings')).toMatchObject({
    business_name: 'Corner shop',
    director_target_cash_days: '45',
  });
  await expect(person.post('/settings', { dark_mode: '1' })).rejects.toMatchObject({ status: 403 });
});

test('another time zone moves the business day, and the trail says who did it', async ({ server }) => {
  const owner = await server.signUp({ timezone: 'UTC' });
  // Karachi is five hours ahead of UTC, so its date changes at 19:00 UTC. The hours that pass
  // bring the clock beyond that, and with the new zone it is already 11 March.
  server.pass({ hours: 14 });
  expect(await owner.put('/settings/timezone', { timezone: 'Asia/Karachi' })).toEqual({
    timezone: 'Asia/Karachi',
    today: '2026-03-11',
  });
  expect(await owner.get('/auth/me')).toMatchObject({ timezone: 'Asia/Karachi' });
  await expect(owner.put('/settings/timezone', { timezone: 'Asia/Lahor' })).rejects.toMatchObject({ status: 422 });
  await owner.put('/settings', { phone: '0300 1234567' });

  // Opens the book's own file beside the running server, because the trail is read here as it is
  // stored.
  const book = openSqlite(await server.bookOf(owner));
  const trail = book.all(
    "SELECT user_email, before_state, after_state FROM server_audit WHERE entity_type = 'setting' ORDER BY seq",
  );
  book.close();
  // Exactly two entries: the misspelt zone was refused and left none. The phone number's change is
  // recorded with who made it, but its value is hidden before and after.
  expect(trail).toEqual([
    {
      user_email: owner.email,
      before_state: '{"timezone":"UTC"}',
      after_state: '{"timezone":"Asia/Karachi"}',
    },
    { user_email: owner.email, before_state: '{"phone":"hidden"}', after_state: '{"phone":"hidden"}' },
  ]);
});

test('what the owner settles takes effect: the numbers of sales, and the account that stands first', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  const { rice, till: device, sale } = await openShop(owner);
  // Each sale has new ids of its own, so none can be taken for a repetition of an earlier one and
  // each draws a new number.
  const sell = async () => {
    const items = [{ product_id: rice, qty: '1', unit_price: '150' }];
    const sale = { id: randomUUID(), currency: 'PKR', items, tax_rate_ppm: 0, tax_code: 'STD' };
    const paid = { payment_method: 'cash', amount_received: '150', payment_id: randomUUID() };
    return (await owner.post('/sales', { ...sale, ...paid, sale_date: '2026-03-10' })).invoice_no;
  };
  // Every prefix counts for itself. SHP- and SHP are one series, so the third sale is number 2
  // there, and going back to the empty prefix continues INV- at 2 instead of starting again.
  const prefixes = ['', 'SHP-', 'SHP', ''];
  const numbers: string[] = [];
  for (const invoice_prefix of prefixes) {
    await owner.put('/settings', { invoice_prefix });
    numbers.push(await sell());
  }
  expect(numbers).toEqual(['INV-000001', 'SHP-000001', 'SHP-000002', 'INV-000002']);

  const sources = await owner.get('/payment-sources');
  // Registers every payment source as a bank account, so that there are two to choose between; the
  // till stands first until the settings say otherwise.
  for (const { id: account_id, name } of sources) await owner.post('/bank-accounts', { account_id, name });
  const [till, bank] = await owner.get('/bank-accounts');
  expect(await owner.get('/settings')).toMatchObject({ main_bank_id: till.id, pay_bank: till.id });
  const chosen = { main_bank_id: bank.id, pay_bank: bank.id };
  expect(await owner.put('/settings', chosen)).toMatchObject(chosen);
  expect((await owner.get('/bank-accounts'))[0]).toMatchObject({ id: bank.id, is_main: true });
  expect((await owner.get('/payment-sources'))[0].id).toBe(bank.account_id);

  // Another bank becomes the main one: whatever is only said to be paid by bank goes there, from whichever form.
  const account = { code: '1011', name: 'Meezan', is_main: true, opening_balance: '0' };
  // Adding an account with is_main changes the setting by itself, without a save of the settings.
  const { account_id: meezan } = await owner.post('/bank-accounts', account);
  expect(await owner.get('/settings')).toMatchObject({ main_bank_account_id: meezan });
  const accounts = await owner.get('/accounts');
  expect(accounts.filter(({ is_usual }: Answer) => is_usual).map(({ code }: Answer) => code)).toEqual(['1000', '1011']);
  const items = [{ product_id: rice, qty: '1', unit_price: '150' }];
  const paid = { payment_method: 'bank', amount_received: '150', tax_rate_ppm: 0 };
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  await owner.post('/sales', { items, ...paid });
  await owner.post('/sales', { items, ...paid, customer_id });
  // Who isn't known may pay into another one, too.
  const named = [{ payment_method: 'bank', cash_account_id: bank.account_id, amount: '150' }];
  await owner.post('/sales', { items, ...paid, payment_splits: named });
  await owner.post('/expenses', { category: 'rent', amount: '70', payment_method: 'bank' });
  // Account 1011 got two sales of 150 and paid the rent of 70, which leaves 230. The split that
  // names its account went to 1010, the former main one.
  expect(await balances(owner, '1010', '1011')).toEqual(['150.00', '230.00']);
  expect(await owner.get('/expenses')).toMatchObject([{ payment_method: 'bank', cash_account_id: meezan }]);
  // A till that hears only later of the new main bank took the money into the former one.
  await device.do(
    ['sale', sale('1', { customer_id: null, payment_method: 'bank', cash_account_id: bank.account_id })],
    ['sale', sale('1', { customer_id: null, payment_method: 'bank' })],
  );
  // The sale that names 1010 stays there, 150 + 150 = 300; the other one goes to the main bank,
  // 230 + 150 = 380.
  expect(await balances(owner, '1010', '1011')).toEqual(['300.00', '380.00']);
  // What can't take money any more leaves it to the chart's own.
  await owner.put(`/accounts/${meezan}`, { code: '1011', name: 'Meezan', type: 'Asset', active: false });
  await device.do(['sale', sale('1', { customer_id: null, payment_method: 'bank', cash_account_id: meezan })]);
  // The sale named the account that is now inactive. It isn't refused, as the till has already
  // taken the money, but booked to 1010: 300 + 150 = 450.
  expect(await balances(owner, '1010')).toEqual(['450.00']);
  await expect(owner.put('/settings', { pay_bank: 'none' })).rejects.toMatchObject({ status: 404 });
});

test('how the books are stored is told to who manages the settings', async ({ server }) => {
  const owner = await server.signUp();
  // The details are rows of a label and a value; the second row is skipped.
  const [storage, , schema] = databaseDetails(await owner.get('/db/info'));
  expect(storage?.[1]).toMatch(/^SQLite 3\.\S+ · WAL$/);
  // The back reference demands the same number on both sides of the slash, without tying the test
  // to a particular schema number.
  expect(schema?.[1]).toMatch(/^(\d+) \/ \1$/);
  // An incomplete answer must throw instead of showing rows with gaps.
  expect(() => databaseDetails({ engine: 'SQLite' })).toThrow('GET /db/info returned an invalid response');
  actAs(server, 'manager');
  await expect(owner.get('/db/info')).rejects.toMatchObject({ status: 403 });
});
