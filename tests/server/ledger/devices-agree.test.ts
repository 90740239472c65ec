/*
 * Checks that a device which pulls the server's changes ends up with the same books as the server.
 * Each test opens a business, does its work through `owner`, lets a device take over the changes,
 * and then runs the same query on both databases, on the server's through `read`. Some
 * expectations also fix the figures themselves, because two books can agree and both be wrong.
 * `openShop` comes first each time, as it brings the product, the customer and the stock that the
 * rest draws on.
 */
import { randomUUID } from 'node:crypto';
import { expect, test } from 'vitest';
import { localPartyAging } from '../../../packages/database/reads/ageing-party.ts';
import { localTrialBalance } from '../../../packages/database/reads/balances.ts';
import { localPartyStatement } from '../../../packages/database/reads/ledger.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { readCashFlow } from '../../../public/shared/journal-cash-flow.ts';
import { openBusiness } from '../../sync/appliers/devices.ts';
import { applyPage } from '../../sync/appliers/feed.ts';
import type { Answer } from '../harness.ts';
import { openShop } from './device.ts';

const day = '2026-03-10';

// Later steps pay, return or reverse earlier documents by their ids, so their order matters. The
// stock and cash expected near the end add up all of them: a step added here may change those
// figures.
test('a device that pulls every kind of document has the same balances, stock and debts', async () => {
  const { owner, device, read } = await openBusiness();
  const { rice, buyer } = await openShop(owner);
  const accounts = await owner.get('/accounts');
  // A code that is not among the accounts fails here at once, as `find` then gives undefined.
  const idOf = (code: string) => accounts.find((one: Answer) => one.code === code).id;
  const { id: mill } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const goods = (qty: string, more: object = {}) => ({ items: [{ product_id: rice, qty, ...more }] });
  const sell = (qty: string) =>
    owner.post('/sales', { customer_id: buyer, due_date: '2026-03-01', ...goods(qty, { unit_price: '150' }) });

  const [first, second, third] = [await sell('3'), await sell('1.5'), await sell('1')];
  await owner.post('/returns', { sale_id: first.id, return_date: day, ...goods('1') });
  // Reversed right after, so of the three bags in the first sale one has come back and two stay
  // sold.
  const undone = await owner.post('/returns', { sale_id: first.id, return_date: day, ...goods('1') });
  await owner.post(`/returns/${undone.id}/reverse`, {});
  await owner.post(`/sales/${third.id}/reverse`, { reason: 'Wrong price' });
  // Taken back on its own day, here and on devices.
  const early = { customer_id: buyer, sale_date: '2026-03-05', ...goods('2', { unit_price: '150' }) };
  await owner.post(`/sales/${(await owner.post('/sales', early)).id}/reverse`, { reason: 'Wrong customer' });
  // The cost differs from the 100 of the opening stock, so the balances can show it when the two
  // sides work out costs differently.
  const purchase = await owner.post('/purchases', {
    supplier_id: mill,
    discount: '7',
    tax_rate_ppm: 0,
    ...goods('4', { unit_cost: '90.33' }),
  });
  await owner.post('/purchase-returns', { purchase_id: purchase.id, return_date: day, ...goods('1') });
  // A count says what is there, not what changed. By now 19.5 bags should be in stock, so counting
  // 17 takes off 2.5.
  await owner.post('/stock-adjustments', {
    reason: 'Count',
    ...goods('0').items,
    items: [{ product_id: rice, counted_qty: '17' }],
  });
  await owner.post('/delivery-challans', { reason: 'Samples', ...goods('0.5') });
  const item = { description: 'Repair', quantity: '1', unit_price: '80', account_id: idOf('4900') };
  const terms = { party_id: buyer, issue_date: '2026-03-01', due_date: '2026-03-05', items: [item] };
  const invoice = await owner.post('/invoices', terms);
  await owner.post(`/invoices/${invoice.id}/post`, {});
  await owner.post(`/invoices/${invoice.id}/payment`, { amount: '30', payment_date: day });
  const allocations = [{ kind: 'sale', document_id: second.id, amount: '25' }];
  await owner.post('/payments', { party_id: buyer, amount: '40', allocations });
  // The advance is taken first and matched later: 45 to the second sale and 15 to the fourth use
  // up the 60. The fourth sale is then reversed while that 15 is still matched to it.
  const advance = await owner.post('/payments', { party_id: buyer, amount: '60', accounting_treatment: 'advance' });
  const use = { id: randomUUID(), kind: 'sale', document_id: second.id, amount: '45' };
  await owner.post(`/payments/${advance.id}/apply-advance`, use);
  const fourth = await sell('1');
  const rest = { id: randomUUID(), kind: 'sale', document_id: fourth.id, amount: '15' };
  await owner.post(`/payments/${advance.id}/apply-advance`, rest);
  await owner.post(`/sales/${fourth.id}/reverse`, { reason: 'Not wanted' });
  await owner.post(`/customers/${buyer}/write-off`, { amount: '10', reason: 'Rounded off', sale_id: first.id });
  // Money on account, of which a part goes back; and a payment that was a mistake.
  const { id: guest } = await owner.post('/customers', { name: 'Guest', opening_balance: '30' });
  await owner.post('/payments', { party_id: guest, amount: '75' });
  await owner.post(`/customers/${guest}/refund`, { amount: '20', reason: 'Paid twice', method: 'cash' });
  const mistake = await owner.post(`/sales/${second.id}/pay`, { amount: '5' });
  await owner.post(`/payments/${mistake.id}/reverse`, {});
  const links = [];
  // Each payment source gets a bank account, and the first two become `from` and `to`, so there
  // have to be at least two.
  for (const { id: account_id, name } of await owner.get('/payment-sources')) {
    links.push(await owner.post('/bank-accounts', { account_id, name, institution: '' }));
  }
  const [from, to] = links.map(({ id }) => id);
  // The 50 only changes places within the shop's own money, so the cash flow shows no more than
  // the fee of 1.50. The 10 moved to savings does not show at all.
  await owner.post('/cashbook/move', { from, to, amount: '50', transfer_fee: '1.50' });
  const { id: savings } = await owner.post('/bank-accounts', { code: '1011', name: 'Savings' });
  await owner.post('/cashbook/move', { from, to: savings, amount: '10' });
  // The accountant's way to bring takings to the bank, with a coin too many in the drawer.
  const lines = [
    { account_id: idOf('1010'), debit: '29' },
    { account_id: idOf('6350'), debit: '1' },
    { account_id: idOf('1000'), credit: '28' },
    { account_id: idOf('4900'), credit: '2' },
  ];
  // The drawer loses 28 and the bank gains 29. The cash flow is still expected to show 2 in and 1
  // out, not the net 1.
  await owner.post('/journal', { entry_date: day, lines });
  const shelf = { description: 'Shelf', quantity: '1', unit_price: '90', account_id: idOf('1500') };
  const bill = await owner.post('/bills', { party_id: mill, issue_date: '2026-03-02', items: [shelf] });
  await owner.post(`/bills/${bill.id}/post`, {});
  await owner.post(`/bills/${bill.id}/payment`, { amount: '40', payment_date: day });
  // Of these 35, 25 is matched to the shelf below. The cash flow then has 40 + 25 = 65 under
  // investing, and the other 10 stays under operating.
  const ahead = { party_id: mill, direction: 'disbursement', amount: '35', accounting_treatment: 'advance' };
  const { id: paidAhead } = await owner.post('/payments', ahead);
  const ofShelf = { id: randomUUID(), kind: 'bill', document_id: bill.id, amount: '25' };
  await owner.post(`/payments/${paidAhead}/apply-advance`, ofShelf);
  const note = await owner.post('/credit-notes', { party_id: buyer, amount: '20' });
  await owner.post(`/credit-notes/${note.id}/redeem`, { amount: '15', sale_id: first.id });
  // No money moves here, so the 12 is not in the cash flow, only in what the mill is owed.
  await owner.post('/expenses', { party_id: mill, amount: '12', payment_method: 'ap' });
  const buy = (qty: string, unit_cost: string) =>
    owner.post('/purchases', { supplier_id: mill, tax_rate_ppm: 0, ...goods(qty, { unit_cost }) });
  // Before this there are 16.5 bags, and 20 are sold below, so at least 3.5 of those come out of
  // these two purchases.
  const wrong = await buy('10', '50');
  await buy('30', '80');
  await sell('12');
  const last = await sell('8');
  const till = device('till');
  // Has to come before the reversal. The device then already holds the sales at their old cost,
  // and the second pull must correct them; a single pull at the end would not test that.
  await till.pull();
  // Some of it is sold by now, and the device was away meanwhile.
  await owner.post(`/purchases/${wrong.id}/reverse`, { reason: 'Wrong price' });
  await till.pull();
  // Runs on either database, so the two results can be compared whole. `costs` sets the cost of a
  // sale beside that of its lines, which shows a correction that reached only one of them.
  // `allocated` leaves out deleted payments, so money taken back does not count as paid.
  const stateOf = (book: SqliteLike) => ({
    balances: localTrialBalance(book),
    cash: readCashFlow({ db: book, identity: { tenantId: till.identity.tenantId, functionalCurrency: 'PKR' } }),
    stock: book.all(
      `SELECT product_id, SUM(qty_delta_scaled) AS qty FROM stock_movements WHERE sync_state <> 'deleted' GROUP BY product_id`,
    ),
    stockOfDays: book.all(
      'SELECT movement_date, SUM(qty_delta_scaled) AS qty FROM stock_movements GROUP BY movement_date ORDER BY movement_date',
    ),
    owed: [localPartyAging(book, buyer, true, day, 'PKR'), localPartyAging(book, mill, false, day, 'PKR')],
    costs: book.all(
      'SELECT s.id, s.cogs_minor, i.cogs_minor AS of_line FROM sales s JOIN sale_items i ON i.sale_id = s.id ORDER BY s.id',
    ),
    allocated: book.all(
      `SELECT a.sale_id, SUM(a.amount_minor) AS paid FROM payment_allocations a JOIN payments p ON p.id = a.payment_id
       WHERE p.sync_state <> 'deleted' AND a.sale_id IS NOT NULL GROUP BY a.sale_id ORDER BY a.sale_id`,
    ),
  });
  // Read once, before `last` is reversed. The figures below belong to this moment.
  const onServer = read(stateOf);
  expect(stateOf(till.db)).toEqual(onServer);
  // The books would also agree if neither had the correction, so the entry itself is counted.
  expect(
    read((book) => book.get("SELECT COUNT(*) AS n FROM journal_entries WHERE memo = 'Cost of goods, put right later'")),
  ).toEqual({
    n: 1,
  });
  // Quantities are in ten-thousandths, so this is 26.5 bags. From the 17 counted, 0.5 went out as
  // samples, 40 were bought, 20 were sold and the 10 bought at the wrong price were taken off
  // again. The fourth sale and its reversal cancel out.
  expect(onServer.stock).toMatchObject([{ qty: 265_000 }]);
  // In: 30 and 40 and 60 of the buyer, 75 on account, 5 by mistake, the coin. Out: 20 and 5 of these again, two fees, ten paid ahead, and the shelf.
  expect(onServer.cash).toEqual({
    Operating: { inflowMinor: 21_200, outflowMinor: 3750 },
    Investing: { inflowMinor: 0, outflowMinor: 6500 },
    Financing: { inflowMinor: 0, outflowMinor: 0 },
    openingMinor: 0,
    closingMinor: 10_950,
  });
  const { closing_balance } = await owner.get(`/customers/${buyer}/history`);
  // The bands are in minor units and the closing balance is not, hence the 100. The device had the
  // same bands above, so this holds for it too.
  expect(onServer.owed[0]?.reduce((total, band) => total + Number(band), 0)).toBe(Number(closing_balance) * 100);

  const owed: Answer[] = [...(await owner.get('/customers')), ...(await owner.get('/suppliers'))];
  for (const { id, name, balance } of owed) {
    // The last row of a statement has the closing balance, and a party without rows owes nothing.
    // The statement counts a debt to the mill as negative, while the list of suppliers has it as
    // positive, so the sign is turned for the mill alone.
    const closing = localPartyStatement(till.db, id).at(-1)?.balanceMinor ?? 0;
    expect((id === mill ? -closing : closing) / 100, name).toBe(Number(balance));
  }

  // The costs were put right between this sale and its reversal, so both sides must also agree on
  // what is taken back. The server is read afresh, as `onServer` is from before.
  await owner.post(`/sales/${last.id}/reverse`, { reason: 'Not wanted' });
  await till.pull();
  expect(stateOf(till.db)).toEqual(read(stateOf));
});

test('goods come back to the shop that sold them, and go back from where they lie, here and on devices', async () => {
  const { owner, device, read } = await openBusiness();
  const { rice, buyer } = await openShop(owner);
  const { id: branch } = await owner.post('/locations', { name: 'Branch', code: 'B2' });
  const { id: mill } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const goods = (qty: string, more: object = {}) => ({ items: [{ product_id: rice, qty, ...more }] });
  const here = { warehouse_id: branch, tax_rate_ppm: 0 };
  const bill = await owner.post('/purchases', { supplier_id: mill, ...here, ...goods('6', { unit_cost: '90' }) });
  const sale = await owner.post('/sales', { customer_id: buyer, ...here, ...goods('5', { unit_price: '150' }) });
  // No warehouse is named, so the server has to find it from the sale. The branch holds 6 - 5 = 1
  // bag, 3 once these two are back, and 1 again after the next line.
  await owner.post('/returns', { sale_id: sale.id, return_date: day, ...goods('2') });
  await owner.post('/purchase-returns', { purchase_id: bill.id, return_date: day, ...goods('2') });
  // The branch has one left: the others are brought from the main store.
  await owner.post('/purchase-returns', { purchase_id: bill.id, return_date: day, ...goods('3') });
  await owner.post('/delivery-challans', { reason: 'Sample', warehouse_id: branch, ...goods('0.5') });

  const till = device('till');
  await till.pull();
  // Sorting by `is_default` puts the branch before the main store, which is why the first row is
  // the branch. Its 5,000 is half a bag.
  const sql = `SELECT w.code, SUM(m.qty_delta_scaled) AS qty FROM stock_movements m JOIN warehouses w ON w.id = m.warehouse_id
    GROUP BY 1 ORDER BY w.is_default`;
  const places = read((book) => book.all(sql));
  expect(places[0]).toEqual({ code: 'B2', qty: 5_000 });
  expect(till.db.all(sql)).toEqual(places);
});

test('a past day is aged alike here and on devices once a payment, and then its sale, were taken back', async () => {
  const { owner, device, read } = await openBusiness();
  const { rice, buyer } = await openShop(owner);
  const sell = (sale_date: string) =>
    owner.post('/sales', { customer_id: buyer, sale_date, items: [{ product_id: rice, qty: '1', unit_price: '150' }] });
  await sell('2026-01-10');
  const sale = await sell('2026-03-05');
  const payment = await owner.post(`/sales/${sale.id}/pay`, { amount: '150', payment_date: '2026-03-05' });
  await owner.post(`/payments/${payment.id}/reverse`, {});
  await owner.post(`/sales/${sale.id}/reverse`, {});

  const till = device('till');
  await till.pull();
  // On 6 March the January sale is 55 days old, and its 15,000 falls in the second band. The March
  // sale and its payment come to nothing whether both are counted or both left out. A side that
  // leaves out only one of them would be 15,000 off.
  const owed = (book: SqliteLike) => localPartyAging(book, buyer, true, '2026-03-06', 'PKR');
  expect([owed(till.db), read(owed)]).toEqual(Array(2).fill(['0', '15000', '0', '0']));
});

test('a device that begins after a restore knows whose the money was that went back', async () => {
  const { owner, device, read } = await openBusiness();
  const { rice, buyer } = await openShop(owner);
  const sale = await owner.post('/sales', {
    customer_id: buyer,
    items: [{ product_id: rice, qty: '1', unit_price: '150' }],
  });
  // The payment is made and taken back before the backup, so the restored data has to carry both
  // steps.
  await owner.post(`/payments/${(await owner.post(`/sales/${sale.id}/pay`, { amount: '50' })).id}/reverse`, {});
  const backup = await owner.get('/backup');
  await owner.post('/backup/restore', { backup, confirm: true, reopen_closed_periods: false, reason: '' });

  const till = device('till');
  // After the restore the data is at epoch 1, and the request has to name it. The device has
  // nothing yet, so it begins at 0.
  const { changes, cursor } = await owner.get('/sync/pull?since=0&data_epoch=1');
  applyPage(till, changes, cursor);
  const owed = (book: SqliteLike) => localPartyAging(book, buyer, true, day, 'PKR');
  expect(owed(till.db)).toEqual(read(owed));
  // The payment that went back may be on the device only as deleted. If it still counted, the
  // buyer would seem to owe 100 instead of 150.
  expect(till.db.all("SELECT id FROM payments WHERE sync_state <> 'deleted'")).toEqual([]);
});
