/*
 * Takes customers and suppliers through their life in the books: opening balance, sales and
 * payments, statement, archiving and return. Both kinds share one model, so several tests check
 * that a route for one kind, or the common one under /parties, doesn't reach further than it
 * should. Changes come in through the routes and from devices, and are read back from lists,
 * histories, messages and the feed that devices pull. Amounts are signed: a positive balance is
 * the ordinary debt of that kind, a negative one the reverse.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { ofContacts } from '../../packages/shared/contact-fields.ts';
import { openSqlite } from '../../server/sqlite.ts';
import { type Answer, test } from './harness.ts';
import { device, openShop } from './ledger/device.ts';
import { balances } from './proved.ts';

const ayesha = { name: 'Ayesha', phone: '0300 1234567', email: 'ayesha@shop.example', address: '' };

test('a customer keeps one balance, from the opening to the last sale', async ({ server }) => {
  const owner = await server.signUp();
  const made = await owner.post('/customers', {
    ...ayesha,
    opening_balance: '250.50',
    opening_balance_date: '2026-03-01',
    duplicate_check: true,
  });
  const { till, sale } = await openShop(owner);
  await till.do(
    ['sale', sale('2', { customer_id: made.id })],
    [
      'payment',
      {
        id: randomUUID(),
        direction: 'receipt',
        party_id: made.id,
        payment_date: '2026-03-10',
        amount_minor: 100_050,
        currency: 'PKR',
        method: 'cash',
        cash_account_id: (await owner.get('/payment-sources'))[0].id,
        allocation_policy: 'none',
        allocations: [],
      },
    ],
  );
  // The search ends in an encoded @, so it is the email that matches. The balance is 250.50 +
  // 300.00 − 1,000.50 = −450.00. No credit limit was given; the one shown is twice the opening.
  expect(await owner.get('/customers?q=ayesha%40')).toMatchObject([
    // What was paid ahead is owed back.
    { id: made.id, name: 'Ayesha', opening_balance: '250.50', balance: '-450.00', credit_limit: '501.00' },
  ]);
  // The number is found without its space, with the country code in place of the leading 0, and
  // from its first digits typed in Urdu numerals.
  for (const phone of ['03001234567', '+92 300-1234567', '۰۳۰۰ ۱۲۳'])
    expect(await owner.get(`/customers?q=${encodeURIComponent(phone)}`), phone).toMatchObject([{ id: made.id }]);
  expect(await owner.get('/customers?q=03007654321')).toEqual([]);
  // The opening is a row of its own on 1 March, so the statement itself starts from 0.00.
  const { rows, ...statement } = await owner.get(`/customers/${made.id}/history`);
  expect(statement).toEqual({
    party_id: made.id,
    currency: 'PKR',
    opening_balance: '0.00',
    closing_balance: '-450.00',
  });
  expect(rows.map((row: Answer) => [row.date, row.debit, row.credit, row.balance])).toEqual([
    ['2026-03-01', '250.50', '0.00', '250.50'],
    ['2026-03-10', '300.00', '0.00', '550.50'],
    ['2026-03-10', '0.00', '1000.50', '-450.00'],
  ]);
  // A balance in either direction prevents archiving, here one in the customer's favour.
  await expect(owner.delete(`/customers/${made.id}`)).rejects.toMatchObject({ code: 'PARTY_HAS_BALANCE' });
  await expect(owner.get(`/suppliers/${made.id}/history`)).rejects.toMatchObject({ status: 404 });
});

test('a supplier is owed what the opening says, and is archived once it is nothing', async ({ server }) => {
  const owner = await server.signUp();
  // A negative opening means that the supplier owes us, so it stands as a debit on 2000, with 3900
  // on the credit side.
  const mill = await owner.post('/suppliers', { name: 'Mill', opening_balance: '-12' });
  expect(await owner.get('/suppliers')).toMatchObject([{ name: 'Mill', balance: '-12.00' }]);
  const { rows } = await owner.get('/ledger/trial-balance');
  expect(rows.map((row: Answer) => [row.code, row.d])).toEqual([
    ['2000', '12.00'],
    ['3900', '0.00'],
  ]);
  const { id } = await owner.post('/suppliers', { name: 'Baker' });
  // Deleting only archives: the party can still be read by its id and can be restored, but it
  // leaves the lists.
  expect(await owner.delete(`/suppliers/${id}`)).toEqual({ id, archived: true });
  expect(await owner.get('/parties?partyType=supplier')).toMatchObject([{ id: mill.id, displayName: 'Mill' }]);
  expect(await owner.get(`/parties/${id}`)).toMatchObject({ partyType: 'supplier', archived: true });
  expect(await owner.get('/suppliers/archived')).toMatchObject([{ id }]);
  expect(await owner.post(`/suppliers/${id}/restore`, {})).toEqual({ id, archived: false });
  expect(await owner.get('/suppliers')).toMatchObject([{ id }, { id: mill.id }]);
});

test('a customer who was archived and owes again is listed again', async ({ server }) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['services'] });
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  const { id: service_id } = await owner.post('/services', { name: 'Fitting', price: '800' });
  await owner.delete(`/customers/${customer_id}`);
  const { id } = await owner.post('/sales', {
    customer_id,
    service_items: [{ service_id, qty: '1', unit_price: '800' }],
  });
  expect(await owner.get('/customers')).toMatchObject([{ name: 'Bilal', balance: '800.00' }]);
  // The reversal brings the balance back to zero, without which the customer couldn't be archived
  // again.
  await owner.post(`/sales/${id}/reverse`, {});
  await owner.delete(`/customers/${customer_id}`);
  expect(await owner.get('/customers')).toEqual([]);
});

test('a supplier who was archived and is ordered from is listed again', async ({ server }) => {
  const owner = await server.signUp();
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Mills' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice' });
  await owner.delete(`/suppliers/${supplier_id}`);
  const order = (qty: string) =>
    owner.post('/purchase-orders', { supplier_id, items: [{ product_id, qty, unit_cost: '90' }] });
  // An order that is refused must leave the supplier archived; only the valid one below brings it
  // back.
  await expect(order('0')).rejects.toMatchObject({ status: 422 });
  expect(await owner.get('/suppliers')).toEqual([]);
  await order('5');
  expect(await owner.get('/suppliers')).toMatchObject([{ name: 'Mills' }]);
});

test('a profile is edited as it was read, and nobody is entered twice', async ({ server }) => {
  const owner = await server.signUp();
  const { id } = await owner.post('/customers', ayesha);
  const path = `/customers/${id}`;
  const { revision, ...profile } = await owner.get(`${path}/profile`);
  expect(profile).toMatchObject({ id, kind: 'customers', archived: false, currency: 'PKR', address: null });
  // The revision ties the edit to the state that was read. The first save uses it up, so the same
  // request sent again is refused with 409 and can't overwrite a newer state.
  const edit = { ...ayesha, credit_limit: '0', expected_revision: revision, duplicate_check: true };
  expect(await owner.put(path, edit)).toMatchObject({ id, credit_limit: '0.00' });
  await expect(owner.put(path, edit)).rejects.toMatchObject({ status: 409, code: 'RECORD_CHANGED' });
  // Without a revision the edit isn't compared with anything. An empty limit means none at all and
  // comes back as null, while '0' above was a real limit of 0.00.
  expect(await owner.put(path, { ...ayesha, credit_limit: '' })).toMatchObject({ credit_limit: null });

  const twin = { name: 'A. Khan', phone: '+92 300 123-4567' };
  const likeness = new URLSearchParams(twin);
  expect(await owner.get(`/customers/duplicates?${likeness}`)).toEqual({
    matches: [{ id, name: 'Ayesha', matched_on: ['phone'], archived: false }],
    truncated: false,
  });
  // While a profile is being edited it would match itself, so its own id can be left out.
  expect(await owner.get(`/customers/duplicates?${likeness}&exclude_id=${id}`)).toMatchObject({ matches: [] });
  await owner.post('/customers', { name: 'علی  خان', phone: '۰۳۲۱-۷۶۵۴۳۲۱' });
  await owner.post('/customers', { name: 'Bilal  50%_Khan', email: 'Bilal@shop.example' });
  // Names match across the Arabic and Urdu forms of a letter, case, accents and repeated spaces,
  // and phones across numerals and country prefixes. The percent sign and underscore are wildcards
  // in SQL's LIKE, but here they count as plain characters: a lone % finds nobody.
  for (const [asked, matched_on] of [
    [{ name: 'علي خان' }, ['name']],
    [{ phone: '0092 321 7654321' }, ['phone']],
    [{ name: ' bilal 50%_khan', email: 'bilal@SHOP.example ' }, ['name', 'email']],
    [{ name: 'Bílal 50%_Khan' }, ['name']],
    [{ name: '%' }, undefined],
  ] as const) {
    const { matches } = await owner.get(`/customers/duplicates?${new URLSearchParams(asked)}`);
    expect(matches[0]?.matched_on).toEqual(matched_on);
  }
  await expect(owner.post('/customers', { ...twin, duplicate_check: true })).rejects.toMatchObject({
    code: 'PARTY_DUPLICATE',
  });

  const { logs } = await owner.get(`/audit-logs/party/${id}`);
  expect(logs[0]).toMatchObject({ action: 'create', after_state: { display_name: 'Ayesha', phone: 'hidden' } });
  // The whole log is searched, not just the masked field, so the number can't slip through in
  // another entry.
  expect(JSON.stringify(logs)).not.toContain('1234567');
});

test('notes are kept with the profile, and the common path opens no more than that of the kind', async ({ server }) => {
  const owner = await server.signUp();
  const { id } = await owner.post('/suppliers', { name: 'Mill' });
  // Notes are kept exactly as typed, with the space in front and the line break at the end.
  expect(await owner.put(`/parties/${id}`, { notes: ' Closed on Friday\n' })).toMatchObject({
    notes: ' Closed on Friday\n',
  });
  const cashier = await server.hire(owner, 'cashier');
  // The common path serves both kinds, so the right to open it has to follow from the kind of the
  // party found: here a supplier, which the cashier may not see.
  await expect(cashier.get(`/parties/${id}`)).rejects.toMatchObject({ status: 403 });
  const paid = await owner.post('/payments', { party_id: id, direction: 'disbursement', amount: '100' });
  // The same holds for a payment: its path doesn't name a supplier, but its party is one.
  await expect(cashier.post(`/payments/${paid.id}/reverse`, {})).rejects.toMatchObject({ status: 403 });
  const viewer = await server.hire(owner, 'viewer');
  await expect(viewer.get('/parties?partyType=supplier')).rejects.toMatchObject({ status: 403 });
  await expect(viewer.get(`/parties/${id}/open-documents`)).rejects.toMatchObject({ status: 403 });
  await expect(viewer.put(`/parties/${id}`, { notes: '' })).rejects.toMatchObject({ status: 403 });
});

test('a customer is written what their receipts say, and what is owed in words', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale, buyer } = await openShop(owner);
  // The receipt number is taken from the note of the sale, and a sale without such a note has
  // none.
  await till.do(['sale', sale('2', { notes: 'Receipt TC-7' })], ['sale', sale('1')]);
  await owner.put(`/customers/${buyer}`, { name: 'Ayesha', phone: '+92 300 1234567' });
  const { rows } = await owner.get(`/customers/${buyer}/history`);
  expect(rows.map((row: Answer) => row.receipt_no)).toEqual(['TC-7', null]);
  const wrong = sale('3', { notes: 'Receipt TC-8' });
  const { id: other } = await owner.post('/customers', { name: 'Bilal' });
  await till.do(['sale', { ...wrong, customer_id: other }]);
  await owner.post(`/sales/${wrong.id}/reverse`, {});
  const taken = (await owner.get(`/customers/${other}/history`)).rows;
  // The reversal keeps the receipt number of the sale it undoes, so the two rows can be matched in
  // the statement.
  expect(taken.map((row: Answer) => [row.receipt_no, row.memo])).toEqual([
    ['TC-8', null],
    ['TC-8', 'Reversal of TC-8'],
  ]);

  const written = async (message: string) => owner.get(`/whatsapp/customer/${message}/${buyer}`);
  const { message, url } = await written('ledger-statement');
  // The link needs the number with its country code but without plus or spaces, as the edit above
  // stored it.
  expect(url).toBe('https://wa.me/923001234567');
  expect(message).toContain('10 Mar 2026 · TC-7 · +300.00');
  // Two chargeable sales stand open, 300.00 and 150.00.
  expect(message).toContain('you owe us PKR 450.00');
  const inUrdu = await owner.get(`/whatsapp/customer/ledger-statement/${buyer}?language=ur`);
  // In these patterns a dot doesn't match a line break, so date, receipt and amount must stand in
  // one line and in this order.
  expect(inUrdu.message).toMatch(/10 مارچ، 2026.*TC-7.*300\.00/);
  expect(inUrdu.message).toMatch(/آپ نے ہمیں .*PKR 450\.00.* دینے ہیں/);
  const inSindhi = await owner.get(`/whatsapp/customer/ledger-statement/${buyer}?language=sd`);
  expect(inSindhi.message).toMatch(/توهان کي اسان جا .*PKR 450\.00.* ڏيڻا آهن/);
  expect((await written('pending-bills')).message).toMatch(/PKR 300\.00\n.*PKR 150\.00/);

  await owner.post('/payments', { party_id: buyer, amount: '500' });
  // 450.00 less 500.00 leaves 50.00 in the customer's favour. The wording turns round instead of
  // showing a negative sum, and a reminder is refused.
  expect((await written('ledger-statement')).message).toContain('we owe you PKR 50.00');
  await expect(written('payment-reminder')).rejects.toMatchObject({ code: 'NOTHING_OWED' });
  await expect(owner.get(`/whatsapp/supplier/pending-bills/${buyer}`)).rejects.toMatchObject({ status: 404 });
});

// The last value is the sign of the kind: an opening of 5,000 stands on 3900 as −5,000.00 for a
// customer and as 5,000.00 for a supplier.
test.for([
  ['customers', 'receipt', 1],
  ['suppliers', 'disbursement', -1],
] as const)(
  'an old debt of %s is put right where it was typed, until it is settled',
  async ([kind, direction, side], { server }) => {
    const owner = await server.signUp();
    const name = 'Aslam';
    const { id } = await owner.post(`/${kind}`, { name, opening_balance: '500' });
    const pay = (amount: string) => owner.post('/payments', { party_id: id, direction, amount });
    const mend = (opening_balance: string) => owner.put(`/${kind}/${id}`, { name, opening_balance });
    await pay('200');
    const { credit_limit } = await owner.get(`/${kind}/${id}/profile`);
    // The credit limit is compared with the one before, because correcting the opening must not
    // move it.
    expect(await mend('5000')).toMatchObject({ opening_balance: '5000.00', credit_limit });
    // Sending the same opening again adds nothing: the balance stays 5,000 − 200 = 4,800.
    await mend('5000');
    expect(await owner.get(`/${kind}`)).toMatchObject([{ balance: '4800.00' }]);
    expect(await balances(owner, '3900')).toEqual([`${-5000 * side}.00`]);
    // 200 has been paid already, so an opening of 199 would be less than what was settled.
    await expect(mend('199')).rejects.toMatchObject({ code: 'OPENING_SETTLED' });
    // This pays the last of the 5,000. From then on the opening is closed to changes, upwards too.
    await pay('4800');
    await expect(mend('6000')).rejects.toMatchObject({ code: 'OPENING_SETTLED' });
  },
);

test('each way to reach a customer comes from a device, and goes to the others and into the lists', async ({
  server,
}) => {
  const owner = await server.signUp();
  const [till, id] = [device(owner), randomUUID()];
  // The values are built from the shared list of contact fields, so a field added to that list is
  // tested here without further work.
  const contacts = ofContacts((field) => `${field} of Ayesha`);
  await till.do(['party', { id, party_type: 'customer', display_name: 'Ayesha', ...contacts }]);
  expect(await owner.get('/customers')).toMatchObject([{ id, ...contacts }]);
  const told = (await till.pull()).find(({ entity_id }) => entity_id === id);
  expect(told.payload).toMatchObject(contacts);
  const changed = ofContacts((field) => `new ${field}`);
  expect(await owner.put(`/customers/${id}`, { name: 'Ayesha', ...changed })).toMatchObject(changed);
});

test('devices that had a customer before the terms stood in their lists are told them with the update', async ({
  server,
}) => {
  const owner = await server.signUp();
  const { id } = await owner.post('/customers', { name: 'Ayesha' });
  await owner.put(`/customers/${id}`, { name: 'Ayesha', payment_terms_days: '7' });
  await owner.post('/customers', { name: 'Bilal' });
  const till = device(owner);
  // The device remembers the last number it has seen, and it must be read before the restart so
  // that the later pull returns only what the update added.
  const before = Number((await till.pull()).at(-1)?.server_seq);
  const path = await server.bookOf(owner);
  await server.restart(async () => {
    const book = openSqlite(path);
    // Takes the terms out of the feed as it is stored and forgets the migration, so that starting
    // the server runs it over entries that lack them.
    book.run("UPDATE server_feed SET payload = json_remove(payload, '$.payment_terms_days') WHERE kind = 'party'");
    book.run("DELETE FROM server_migrations WHERE id = '2027-01-02 terms told to devices'");
    book.close();
  });
  const told = await till.pull(before);
  // Only Ayesha is told again. Bilal has no terms, and a second entry would fail the match, since
  // the arrays must be equally long.
  expect(told).toMatchObject([{ entity_id: id, payload: { display_name: 'Ayesha', payment_terms_days: 7 } }]);
});
