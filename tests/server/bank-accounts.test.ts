/*
 * These tests drive the bank account routes of a running server through signed-up clients and
 * compare the JSON that comes back. They begin with a fresh owner, build up accounts and movements
 * by posting, and then read lists and registers, so the order of the posts within a test matters.
 * One test also opens the book's SQLite file during a restart to put it into an older state, and
 * two use a sync device to see what the server hands on. The last one compares what an owner and a
 * cashier get from the same path.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { openSqlite } from '../../server/sqlite.ts';
import { openFullShop } from './full-shop.ts';
import { type Answer, test } from './harness.ts';
import { device } from './ledger/device.ts';

test('the accounts of the chart get names, and new ones an opening balance', async ({ server }) => {
  const owner = await server.signUp();
  expect(await owner.get('/bank-accounts')).toEqual([]);
  const sources = await owner.get('/payment-sources');
  expect(sources.map(({ code, method }: Answer) => [code, method])).toEqual([
    ['1000', 'cash'],
    ['1010', 'bank'],
  ]);
  // This names an account that the chart already has, so an account_id is sent and no code. As the
  // first one it becomes the main account without being asked to.
  const till = await owner.post('/bank-accounts', { account_id: sources[0].id, name: 'Till', institution: '' });
  expect(till).toMatchObject({ account_id: sources[0].id, account_code: '1000', is_main: true, type: 'cash' });
  // A head of the chart can have one bank account at most, so the same request again is a conflict
  // and not a second till.
  const again = owner.post('/bank-accounts', { account_id: sources[0].id, name: 'Till', institution: '' });
  await expect(again).rejects.toMatchObject({ status: 409, code: 'BANK_ACCOUNT_EXISTS' });

  // With is_main set, the new account takes that place from the till, which the list below shows
  // as false.
  const opening = { opening_balance_date: '2026-03-01', currency: 'PKR', is_main: 1 };
  const terms = { name: 'Meezan', institution: 'Gulberg', code: '1015', ...opening };
  const bank = await owner.post('/bank-accounts', { ...terms, opening_balance: '1250.50' });
  expect(await owner.get('/bank-accounts')).toMatchObject([
    { id: bank.id, name: 'Meezan', institution: 'Gulberg', is_main: true, account_code: '1015' },
    { id: till.id, is_main: false },
  ]);
  // Without a start date the register begins at 0.00, and the opening balance is a row of its own.
  // That row counts as cleared at once, with nothing left to match, since no statement will show
  // it.
  expect(await owner.get(`/bank-accounts/${bank.id}/register`)).toMatchObject({
    ba: { id: bank.id, currency: 'PKR', account_code: '1015', opening_balance: '0.00' },
    closing_balance: '1250.50',
    rows: [{ entry_date: '2026-03-01', in: '1250.50', balance: '1250.50', cleared: 1, match_remaining_minor: '0' }],
  });
  await owner.post('/cashbook/transaction', {
    type: 'charge',
    bank_account_id: bank.id,
    amount: '5',
    date: '2026-03-04',
  });
  // The range lies between the opening of 1 March and the charge of 4 March. What came before goes
  // into the opening balance, what comes after is left out, so both balances are 1250.50.
  expect(await owner.get(`/bank-accounts/${bank.id}/register?from=2026-03-02&to=2026-03-03`)).toMatchObject({
    ba: { opening_balance: '1250.50' },
    closing_balance: '1250.50',
    rows: [],
  });
  // Named accounts go by their new names with the main one first, while head 1010, which got no
  // bank account, keeps the name of the chart.
  expect((await owner.get('/payment-sources')).map(({ name }: Answer) => name)).toEqual([
    'Meezan',
    'Till',
    'Bank Account',
  ]);

  await owner.put(`/bank-accounts/${bank.id}`, { name: 'Meezan Bank', institution: '', is_main: 0 });
  expect(await owner.post(`/bank-accounts/${till.id}/set-main`, {})).toMatchObject({ id: till.id, is_main: true });
  // The last change a device pulls must be the whole account: code and currency are in it although
  // the update sent neither.
  const [last] = (await device(owner).pull()).filter(({ entity_id }) => entity_id === bank.id).slice(-1);
  expect(last.payload).toMatchObject({ name: 'Meezan Bank', account_code: '1015', currency: 'PKR' });

  // A main account that was out of use comes back as any other.
  await owner.post(`/bank-accounts/${bank.id}/set-main`, {});
  const head = (await owner.get('/accounts')).find(({ code }: Answer) => code === '1015');
  // While its head is inactive, the till is made main. Once the head is active again, there must
  // still be just one main account.
  await owner.put(`/accounts/${head.id}`, { ...head, active: false });
  await owner.post(`/bank-accounts/${till.id}/set-main`, {});
  await owner.put(`/accounts/${head.id}`, { ...head, active: true });
  expect((await owner.get('/bank-accounts')).map(({ is_main }: Answer) => is_main)).toEqual([true, false]);

  const foreign = { ...terms, code: '1016', currency: 'USD' };
  // An opening balance in another currency is refused, as one amount doesn't say what it is worth
  // in the books. Zero needs no entry and passes below.
  await expect(owner.post('/bank-accounts', { ...foreign, opening_balance: '5' })).rejects.toMatchObject({
    status: 422,
    code: 'FX_JOURNAL_REQUIRED',
  });
  expect(await owner.post('/bank-accounts', { ...foreign, opening_balance: '0.00' })).toMatchObject({
    currency: 'USD',
  });
});

test('a register has the balance of the ledger at the end of every day, also of days that were entered late', async ({
  server,
}) => {
  const owner = await server.signUp();
  const [cash] = await owner.get('/payment-sources');
  const till = await owner.post('/bank-accounts', { account_id: cash.id, name: 'Till' });
  const meezan = { name: 'Meezan', code: '1015', opening_balance: '500', opening_balance_date: '2026-03-02' };
  const bank = await owner.post('/bank-accounts', meezan);
  const move = { from: bank.id, to: till.id, amount: '100', transfer_fee: '5' };
  // The later day is entered first, so the next move lands in front of it and the balances after
  // it have to follow.
  const { id: late } = await owner.post('/cashbook/move', { ...move, date: '2026-03-09' });
  await owner.post('/cashbook/move', { ...move, amount: '30.25', date: '2026-03-04' });
  await owner.post('/cashbook/transaction', {
    type: 'deposit',
    bank_account_id: bank.id,
    amount: '20',
    date: '2026-03-04',
  });
  await owner.post(`/cashbook/${late}/reverse`, {});
  // The other side of a deposit is cash, which is the till itself here, so nothing would move.
  const toItself = { type: 'deposit', bank_account_id: till.id, amount: '20' };
  await expect(owner.post('/cashbook/transaction', toItself)).rejects.toMatchObject({ code: 'SAME_ACCOUNT' });

  for (const { id, account_id } of [till, bank]) {
    const { rows, closing_balance } = await owner.get(`/bank-accounts/${id}/register`);
    const days = [...new Set<string>(rows.map((row: Answer) => row.entry_date))];
    // With a single day the loop below would show little about the order of days.
    expect(days.length).toBeGreaterThan(1);
    for (const day of days) {
      const { totals } = await owner.get(`/ledger/gl/${account_id}?to=${day}`);
      // Several rows can share a day, and the last of them holds the balance at its end, which is
      // what the ledger gives for the same date.
      const { balance } = rows.findLast((row: Answer) => row.entry_date === day);
      expect([day, balance]).toEqual([day, totals.closing_balance]);
    }
    expect(closing_balance).toBe(rows.at(-1).balance);
    const latest = await owner.get(`/bank-accounts/${id}/register?limit=2`);
    // With a limit the latest rows stay, and the opening balance is the one just before them: with
    // four rows and a limit of 2, that of the second row.
    const ba = { opening_balance: rows.at(-3).balance };
    expect(latest).toMatchObject({ ba, closing_balance, rows: rows.slice(-2) });
  }
});

test('what the chart calls cash and bank is money in every list, also if it was opened by an earlier release', async ({
  server,
}) => {
  const owner = await server.signUp();
  const phone = device(owner);
  const petty = { code: '1090', name: 'Petty cash', type: 'Asset', sub_classification: 'Bank & Cash' };
  const wallet = { ...petty, code: '1091', name: 'JazzCash' };
  const id = randomUUID();
  // Both heads come from a device without a parent. They differ in code and name alone, yet one is
  // to count as cash and the other as bank.
  await phone.do(['account', { id, ...petty }], ['account', { id: randomUUID(), ...wallet }]);
  // The first two sources are 1000 and 1010, which every new book has here, so they are cut off.
  const sources = async () =>
    (await owner.get('/payment-sources')).map(({ code, method }: Answer) => [code, method]).slice(2);
  const money = [
    ['1090', 'cash'],
    ['1091', 'bank'],
  ];
  expect(await sources()).toEqual(money);

  const path = await server.bookOf(owner);
  // The book is set back to the state before the migration, and the record of the migration is
  // deleted so that the next start runs it again.
  await server.restart(async () => {
    const book = openSqlite(path);
    book.run("UPDATE accounts SET parent_id = NULL WHERE code LIKE '109_'");
    // Somebody may have put both heads under another one.
    book.run(
      "UPDATE accounts SET parent_id = (SELECT id FROM accounts WHERE code = '1500') WHERE code IN ('1000', '1010')",
    );
    book.run("DELETE FROM server_migrations WHERE id LIKE '%money under its heads'");
    book.close();
  });
  expect(await sources()).toEqual(money);
  // Devices have to hear of the new parent too, so the last change pulled for the petty cash must
  // carry it.
  const told = (await phone.pull()).filter(({ entity_id }) => entity_id === id).at(-1);
  const { id: cash } = (await owner.get('/accounts')).find(({ code }: Answer) => code === '1000');
  expect(told).toMatchObject({ payload: { code: '1090', parent_id: cash } });
});

test('the counter sees what is in its drawer, but neither what others took out for nor the bank', async ({
  server,
}) => {
  const owner = await server.signUp();
  await openFullShop(owner);
  const cashier = await server.hire(owner, 'cashier');
  // The owner's answer has to contain the word first; otherwise its absence for the cashier would
  // prove nothing.
  expect(JSON.stringify(await owner.get('/delivery-challans'))).toContain('cost');
  expect(JSON.stringify(await cashier.get('/delivery-challans'))).not.toContain('cost');
  await expect(cashier.get('/cashbook')).rejects.toMatchObject({ status: 403 });

  const sources: Answer[] = await owner.get('/payment-sources');
  const listed = (await owner.get('/bank-accounts')).map(({ account_code }: Answer) => account_code);
  // A register needs a bank account, so the sources that have none yet get one under their own
  // name.
  for (const { id, code, name } of sources) {
    if (!listed.includes(code)) await owner.post('/bank-accounts', { account_id: id, name });
  }
  // This puts a row with a description at the end of the drawer's register, for the comparison of
  // the last rows below.
  await owner.post('/expenses', { amount: '5', account_code: '6000', payment_method: 'cash', description: 'Rent' });
  const accounts: Answer[] = await owner.get('/bank-accounts');
  for (const { id, type } of accounts) {
    const path = `/bank-accounts/${id}/register`;
    const { rows, closing_balance } = await owner.get(path);
    if (type !== 'cash') {
      await expect(cashier.get(path)).rejects.toMatchObject({ status: 403 });
      continue;
    }
    const drawer = await cashier.get(path);
    expect([drawer.closing_balance, drawer.rows.length]).toEqual([closing_balance, rows.length]);
    // The cashier gets the same number of rows and the same balance, but the last row comes
    // without the reference or memo that the owner sees.
    expect([rows.at(-1), drawer.rows.at(-1)].map(({ ref, memo }) => Boolean(ref ?? memo))).toEqual([true, false]);
  }
  // Both kinds must have occurred, or one branch of the loop would have passed without being run.
  expect(new Set(accounts.map(({ type }) => type))).toEqual(new Set(['cash', 'bank']));
});
