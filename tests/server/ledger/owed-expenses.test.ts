/*
 * Checks that an expense owed to a supplier is offered, aged and paid like a purchase, on the
 * server and on a till alike. openMill sets up the shop, a supplier and the till, and its helpers
 * drive both tests; due compares the two books each time it is called, so it is a check in itself.
 * The second test takes the names of the expenses out of the books and lets unpaidExpenses put
 * them back.
 */
import { expect, test } from 'vitest';
import { offlinePayment } from '../../../packages/database/posting/payment.ts';
import { outstandingDocuments } from '../../../packages/database/posting/payment-allocation.ts';
import { localPartyAging } from '../../../packages/database/reads/ageing-party.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { unpaidExpenses } from '../../../server/ledger/money/unpaid-expenses.ts';
import { readTold } from '../../../server/ledger/sync/told.ts';
import { openBusiness } from '../../sync/appliers/devices.ts';
import type { Answer } from '../harness.ts';
import { openShop } from './device.ts';

async function openMill() {
  const business = await openBusiness();
  const { owner, device, read } = business;
  const { rice } = await openShop(owner);
  const { id: mill } = await owner.post('/suppliers', { name: 'Ravi Mills', opening_balance: '3000' });
  const till = device('till');
  const owe = (amount: string, expense_date: string): Promise<Answer> =>
    owner.post('/expenses', { party_id: mill, amount, expense_date, account_code: '6000', payment_method: 'ap' });
  const buy = (unit_cost: string, purchase_date: string) =>
    owner.post('/purchases', {
      supplier_id: mill,
      purchase_date,
      tax_rate_ppm: 0,
      items: [{ product_id: rice, qty: '1', unit_cost }],
    });
  /** What is due on each document, as the forms here and on the device offer it, and how old the debt is in both books. */
  const due = async () => {
    // Without this pull the till would still show the debts from before the last step on the
    // server.
    await till.pull();
    const { tenantId } = till.identity;
    const onDevice = outstandingDocuments(till.db, mill, false, tenantId, 'PKR').map(
      (one) => one.outstandingMinor / 100,
    );
    const { documents } = await owner.get(`/parties/${mill}/open-documents`);
    expect(documents.map(({ outstanding }: Answer) => Number(outstanding))).toEqual(onDevice);
    const ages = (book: SqliteLike) => localPartyAging(book, mill, false, '2026-03-10', 'PKR').map(Number);
    expect(ages(till.db)).toEqual(read(ages));
    return { documents: onDevice, ages: ages(till.db).map((minor) => minor / 100) };
  };
  const pay = async (amount: number, purchaseId?: string) => {
    const terms = { direction: 'disbursement', partyId: mill, paymentDate: '2026-03-10' } as const;
    // The payment is made in the till's own book first and reaches the server with the push.
    // purchaseId also takes the id of an expense.
    offlinePayment(till, { ...terms, amountMinor: amount * 100, purchaseId });
    expect(await till.push()).toMatchObject([{ status: 'applied' }]);
  };
  return { ...business, till, mill, owe, buy, due, pay };
}

test('an expense that is owed to a supplier is paid in its turn, or by its name, here and on devices', async () => {
  const { owner, mill, owe, buy, due, pay } = await openMill();
  const rent = await owe('1000', '2026-01-02');
  await buy('500', '2026-02-20');
  const repair = await owe('60', '2026-03-05');
  // On 10 March the rent is 67 days old and stands alone in the third place. The first holds 3000
  // + 500 + 60 = 3560, with the opening balance, which is not among the documents.
  expect(await due()).toEqual({ documents: [1000, 500, 60], ages: [3560, 0, 1000, 0] });

  // A payment that names nothing goes to the oldest document, here the rent.
  await pay(1000);
  expect(await due()).toEqual({ documents: [500, 60], ages: [3560, 0, 0, 0] });
  // Named, the repair gets the 20 although the purchase is older: 60 - 20 = 40.
  await pay(20, repair.id);
  expect(await due()).toMatchObject({ documents: [500, 40] });
  // The office pays the rest, and takes it back again.
  const allocations = [{ kind: 'bill', document_id: repair.id, amount: '40' }];
  const rest = { party_id: mill, direction: 'disbursement', amount: '40', allocation_policy: 'selected', allocations };
  const { id } = await owner.post('/payments', rest);
  expect(await due()).toMatchObject({ documents: [500] });
  await expect(owner.post('/payments', rest)).rejects.toMatchObject({ code: 'OVER_ALLOCATED_DOCUMENT' });
  await owner.post(`/payments/${id}/reverse`, {});
  expect(await due()).toMatchObject({ documents: [500, 40] });

  // Taken back while the device pays it: the money stays with the supplier, and so does what was paid for the rent.
  await owner.post(`/expenses/${repair.id}/reverse`, {});
  // The till has not pulled since the reversal and still sees 40 due, yet its payment must be
  // applied.
  await pay(40, repair.id);
  await owner.post(`/expenses/${rent.id}/reverse`, {});
  // Of the debt 3000 + 500 are left, less the 1000, 20 and 40 that were paid: 2440.
  expect(await due()).toEqual({ documents: [500], ages: [3500 - 1000 - 20 - 40, 0, 0, 0] });
  // Both are gone, and what was paid can still be read.
  expect(await owner.post(`/payments/${id}/reverse`, {})).toMatchObject({ already_reversed: true });
  expect(await owner.get(`/payments/${id}`)).toMatchObject({ status: 'void' });
});

test('of the expenses that were owed before payments could name them, only those that are surely unpaid can be', async () => {
  const { read, till, owe, buy, due, pay } = await openMill();
  await owe('1000', '2026-01-02');
  // As the version before payments could name them left the books.
  const before = () =>
    read((book) => {
      book.exec("UPDATE journal_aging_context SET context = json_remove(context, '$.target_kind', '$.target_id')");
      const id = String(book.get('SELECT tenant_id FROM journal_entries')?.tenant_id);
      // The feed keeps its own text of each entry, so it is written again too, or devices would
      // still be told the names.
      for (const row of book.all("SELECT * FROM server_feed WHERE kind = 'journal_entry' AND operation <> 'DELETE'")) {
        const told = readTold({ book, tenant: { id } }, { ...row, payload: '' });
        book.run('UPDATE server_feed SET payload = ? WHERE seq = ?', [JSON.stringify(told), Number(row.seq)]);
      }
    });
  before();
  await buy('500', '2026-02-20');
  // The rent is still owed but has no name to be paid by, so only the purchase is offered.
  expect((await due()).documents).toEqual([500]);
  read((book) => unpaidExpenses.run?.(book));
  expect((await due()).documents).toEqual([1000, 500]);

  before();
  // The rewritten changes keep their numbers, so the till has to pull from 0 to get them.
  await till.pull(0);
  // This is 100 more than the purchase, so the rent is no longer surely unpaid, and the run below
  // must leave everything as it is.
  await pay(600);
  const paid = await due();
  expect(paid.documents).toEqual([]);
  read((book) => unpaidExpenses.run?.(book));
  expect(await due()).toEqual(paid);
});
