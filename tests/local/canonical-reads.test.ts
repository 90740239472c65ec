/*
 * Posts a few documents through the offline counter and checks what `canonicalReads` answers about
 * them. The tests share the amounts of `openBooks`, which come back in minor units, 550 for 5.50.
 * They go from a book that is closed or belongs to another tenant, through the journal and the
 * cash flow, to the SQL itself: statements caught by a spy are handed to `readsWhole`, which must
 * find none that reads a growing table whole.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { offlineEngine } from '../../packages/database/engine.ts';
import { insert } from '../../packages/database/insert.ts';
import { offlinePayment } from '../../packages/database/posting/payment.ts';
import { canonicalReads } from '../../public/local/canonical-reads.ts';
import { createV6OfflineCreate } from '../../public/services/offline/offline-authority.ts';
import { idOf, NEXT_DOOR, openSql } from '../database/book.ts';
import { DAY } from '../database/posting/till.ts';
import { readsWhole } from '../growing-book.ts';
import { openCounter } from '../services/offline/offline-counter.ts';

afterEach(() => void vi.unstubAllGlobals());

const NEXT_DAY = '2026-03-03';

/** Rice sold for 5.50 on credit and paid by 2 the next day, and 20 taken from the bank. */
function openBooks() {
  const counter = openCounter();
  const { book } = counter;
  const create = createV6OfflineCreate(() => book, offlineEngine);
  const sale = idOf('sale');
  // 2 × 2.50 is 5.00, and the tax of 100,000 parts per million adds a tenth: 5.50.
  const items = [{ product_id: idOf('rice'), qty: '2', unit_price: '2.50' }];
  create('/sales', { id: sale, sale_date: DAY, customer_id: idOf('buyer'), tax_rate_ppm: 100_000, items });
  create(`/sales/${sale}/pay`, { id: idOf('paid'), amount: '2', payment_date: NEXT_DAY });
  const lines = [
    { accountCode: '1000', debit: '20' },
    { accountCode: '1010', credit: '20' },
  ];
  create('/journal', { id: idOf('moved'), entry_date: NEXT_DAY, lines });
  return { ...counter, read: canonicalReads(offlineEngine, () => book) };
}

test('an absent book is never a balance of zero', () => {
  const noBook = expect.objectContaining({ code: 'NO_CANONICAL_BOOK' });
  const closed = canonicalReads(offlineEngine, () => undefined);
  expect([closed.available(), closed.snapshotStatus()]).toEqual([
    false,
    { ready: false, reason: 'Open the current business book.', pending: null },
  ]);
  expect(() => closed.accountBalance(idOf('1000'))).toThrow(noBook);

  const { book, signIn, read } = openBooks();
  // An unknown code gives `null`, while 3000 is an account without postings and gives a true 0.
  expect([read.available(), read.accountBalanceByCode('none'), read.accountBalanceByCode('3000')]).toEqual([
    true,
    null,
    0,
  ]);
  // Without an engine the journal can still be read, with its four entries (the sale, its cost of
  // goods, the payment, the transfer), but a trial balance is refused.
  const unregistered = canonicalReads(null, () => book);
  expect([unregistered.available(), unregistered.journalEntries().length]).toEqual([false, 4]);
  expect(() => unregistered.trialBalance()).toThrow(expect.objectContaining({ code: 'NO_CANONICAL_READ' }));

  // The book stays open but belongs to another business than the one now signed in, so it counts
  // as none.
  signIn({ tenantId: NEXT_DOOR });
  expect(read.available()).toBe(false);
  expect(() => read.journalEntries()).toThrow(noBook);
});

test('the journal is read as it was posted', () => {
  const { read } = openBooks();
  // 550 for the sale less the 200 paid.
  expect(read.partyBalance(idOf('buyer'))).toBe(350);
  expect(read.partyAging(idOf('buyer'), true, NEXT_DAY)).toEqual(['350', '0', '0', '0']);
  expect(['1000', '4000', '3000'].map((code) => read.accountPostings(code)?.lastDay)).toEqual([NEXT_DAY, DAY, '']);
  // The last one is what names no customer.
  expect([NEXT_DAY, DAY].map((day) => read.partyPositions(['1100'], day))).toEqual([
    [350, 0],
    [550, 0],
  ]);
  const entries = read.journalEntries();
  // Newest day first: 2000 is the transfer of 20, 200 the payment, 240 the cost of the two units
  // sold and 550 the sale with its tax.
  expect(entries.map(({ date, sourceType, debitMinor }) => [date, sourceType, debitMinor])).toEqual([
    [NEXT_DAY, 'manual', 2_000],
    [NEXT_DAY, 'payment', 200],
    [DAY, 'sale_cogs', 240],
    [DAY, 'sale', 550],
  ]);
  const ids = read.journalEntryIds();
  // A position must mean the same entry in the list of ids as in the list of entries.
  expect(Array.from(ids, (_, at) => ids.at(at))).toEqual(entries.map(({ entryId }) => entryId));
  expect(read.journalLines(String(entries[1]?.entryId))).toEqual([
    expect.objectContaining({ accountCode: '1000', partyName: null, debitMinor: 200, creditMinor: 0 }),
    expect.objectContaining({ accountCode: '1100', partyName: 'Ayesha Traders', debitMinor: 0, creditMinor: 200 }),
  ]);
  expect(read.journalLines('nobody')).toEqual([]);
});

test('cash flows by what the money was for, whatever the order of the days', () => {
  const { book, read } = openBooks();
  const none = { inflowMinor: 0, outflowMinor: 0 };
  // The 20 that went from bank to cash shows in no sum, since both accounts hold cash; only the
  // payment of 200 is left.
  expect(read.cashFlow({ from: NEXT_DAY })).toEqual({
    Operating: { inflowMinor: 200, outflowMinor: 0 },
    Investing: none,
    Financing: none,
    openingMinor: 0,
    closingMinor: 200,
  });
  // Answers come in the order of the dates asked for, here the later first. The day of the sale
  // has none, as selling on credit moves no cash.
  expect(read.cashFlowSeries({ dates: [NEXT_DAY, DAY] })).toEqual([
    { date: NEXT_DAY, incoming: '200', outgoing: '0' },
    { date: DAY, incoming: '0', outgoing: '0' },
  ]);
  // Refused are no dates at all, a month without its leading zero, and 32 dates.
  for (const dates of [[], ['2026-3-02'], Array.from({ length: 32 }, () => DAY)]) {
    expect(() => read.cashFlowSeries({ dates })).toThrow('Invalid cash movement dates');
  }

  // An account through which payments went holds cash, wherever it stands in the chart by now.
  const tenant_id = book.identity.tenantId;
  const wallet = { id: idOf('1510'), code: '1510', name: 'Wallet', type: 'Asset', parent_id: idOf('1010'), tenant_id };
  insert(book.db, 'accounts', wallet);
  const paid = { partyId: idOf('buyer'), paymentDate: NEXT_DAY, amountMinor: 30, cashAccountId: wallet.id };
  offlinePayment(book, { ...paid, direction: 'receipt' });
  // The wallet leaves its parent only after the payment of 30 went through it, and still counts:
  // 200 + 30 is 230.
  book.db.run('UPDATE accounts SET parent_id = NULL WHERE id = ?', [wallet.id]);
  expect(read.cashFlow()).toMatchObject({ Operating: { inflowMinor: 230, outflowMinor: 0 }, closingMinor: 230 });
  expect(read.cashFlow({ to: DAY }).closingMinor).toBe(0);

  // Another currency counts only with what it came to in the business's own.
  const entry = { tenant_id: book.identity.tenantId, currency: 'USD' };
  const id = idOf('usd');
  const row = { id, entry_date: DAY, reference: 'JV', source_type: 'manual', state: 'provisional', created_at: DAY };
  insert(book.db, 'journal_entries', { ...entry, ...row });
  const line = { ...entry, journal_entry_id: id, line_no: 1, account_id: idOf('1000') };
  // The line holds 1 in USD and no amount in the business's own currency, so the whole cash flow
  // is refused rather than given without it.
  insert(book.db, 'journal_lines', { ...line, debit_minor: 1, credit_minor: 0 });
  expect(() => read.cashFlow()).toThrow(expect.objectContaining({ code: 'CASH_FLOW_SOURCE_INVALID' }));
});

test('nothing that a till writes or reads costs more with every year', () => {
  // The spy sits on the prototype, reached through a database opened just for that, so it also
  // sees books opened later. It must be there before `openBooks`, for the statements of posting to
  // count.
  const prepare = vi.spyOn(Reflect.getPrototypeOf(openSql().getDb()) as { prepare(sql: string): unknown }, 'prepare');
  const { book, read } = openBooks();
  const create = createV6OfflineCreate(() => book, offlineEngine);
  const bought = idOf('bought');
  const items = [{ product_id: idOf('rice'), qty: '2', unit_cost_minor: 200 }];
  create('/purchases', { id: bought, purchase_date: DAY, supplier_id: idOf('mill'), tax_rate_ppm: 0, items });
  const [cash, buyer, mill] = [idOf('1000'), idOf('buyer'), idOf('mill')];
  offlinePayment(book, { direction: 'disbursement', partyId: idOf('mill'), purchaseId: bought, amountMinor: 100 });
  const latest = String(read.journalEntryIds().at(0));
  const days = { from: DAY, to: NEXT_DAY };
  const asked = [
    () => [read.accountBalance(cash), read.accountBalances(days), read.accountPostings('1000'), read.trialBalance()],
    () => [read.partyStatement(buyer), read.partyBalance(mill), read.partyAging(mill, false, NEXT_DAY)],
    () => [read.partyPositions(['1100'], DAY), read.owedToSuppliers()],
    () => [
      read.accountMovements('1000', days),
      read.salesOn(DAY),
      read.goodsReceived(bought),
      read.financialReport(days),
    ],
    () => [
      read.cashFlow(days),
      read.cashFlowSeries({ dates: [DAY] }),
      read.journalLines(latest),
      read.journalEntry(latest),
    ],
  ];
  // A read that gave `undefined` would have left its statements untested.
  for (const ask of asked) expect(ask()).not.toContain(undefined);
  // Gathered before `mockRestore`, which forgets the calls; restored before `readsWhole`, which
  // runs statements of its own.
  const statements = new Set(prepare.mock.calls.map(([sql]) => sql));
  prepare.mockRestore();
  // If the spy caught nothing, the last check would pass on an empty list.
  expect(statements.size).toBeGreaterThan(80);
  expect([...statements].flatMap((sql) => readsWhole(book.db, sql))).toEqual([]);
});
