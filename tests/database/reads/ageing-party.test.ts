/*
 * Checks how the balance of a customer or supplier is spread over four bands by days past due,
 * read from the rows of a local book. Sales and payments are made with the offline posting
 * functions, while entries of the server are written by hand with a state and an ageing context.
 * The tests follow an amount from local posting to the server's word on due dates, allocations and
 * currency worth. Where that word is missing, the read has to throw instead of guessing. The clock
 * is faked because today and a past day are aged from different information.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { insert } from '../../../packages/database/insert.ts';
import type { LocalDatabase } from '../../../packages/database/local-database.ts';
import { offlinePayment } from '../../../packages/database/posting/payment.ts';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import { localAgingOfParties, localPartyAging } from '../../../packages/database/reads/ageing-party.ts';
import { idOf, SHOP } from '../book.ts';
import { openTill } from '../posting/till.ts';
import { enter } from './journal.ts';

const TODAY = '2026-03-31';
const buyer = idOf('buyer');

let book: LocalDatabase;
// The clock is set before the till opens and the payments below are made, because those payments
// are given no date.
beforeEach(() => {
  // An evening in Karachi: the day is the same one in UTC.
  vi.useFakeTimers({ now: new Date(`${TODAY}T15:00:00Z`) });
  book = openTill();
});
afterEach(() => void vi.useRealTimers());

/**
 * The read returns amounts as text, so they become numbers here for short comparisons.
 */
const age = (asOf = TODAY, currency = 'PKR') => localPartyAging(book.raw(), buyer, true, asOf, currency).map(Number);
const syncFirst = (message: string) => expect.objectContaining({ code: 'AGING_SYNC_REQUIRED', message });

/**
 * Tea is not counted, so these sales need no stock. With a quantity of 1 the unit price is also
 * the amount owed, and without a due date the sale is aged from its own day.
 */
function sell(name: string, saleDate: string, unitPriceMinor: number, dueDate?: string): void {
  const items = [{ productId: idOf('tea'), qty: 1, unitPriceMinor }];
  offlineSale(book, { id: idOf(name), saleDate, dueDate, customerId: buyer, items });
}

/** A payment that the server has posted, as a pull brings it. */
function receive(name: string, date: string, amount: number, allocations: Record<string, number>): void {
  const money = { tenant_id: SHOP, currency: 'PKR' };
  insert(book.db, 'payments', {
    id: idOf(name),
    ...money,
    payment_no: name,
    direction: 'receipt',
    party_id: buyer,
    payment_date: date,
    amount_minor: amount,
    created_at: date,
  });
  for (const [sale, part] of Object.entries(allocations)) {
    const [id, payment_id, sale_id] = [idOf(`${name}${sale}`), idOf(name), idOf(sale)];
    insert(book.db, 'payment_allocations', { id, ...money, payment_id, sale_id, amount_minor: part });
  }
  // The source names the payment by the same id as the row above, which ties the entry to its
  // allocations. The credit on 1100 is what lowers the buyer's balance.
  enter(
    book.db,
    `e${name}`,
    date,
    { '1000': amount, '1100': -amount },
    {
      party: 'buyer',
      state: 'final',
      source: `payment ${name}`,
      context: {},
    },
  );
}

test('what was sold and paid on this device is aged before the server knows of it', () => {
  expect(age()).toEqual([0, 0, 0, 0]);
  sell('s1', '2026-01-10', 10_000);
  sell('s2', '2026-01-15', 5_000, '2026-02-25');
  sell('s3', TODAY, 2_000);
  // On 31 March s1 is 80 days past due and falls in the third band, s2 is 34 days past due and
  // falls in the second, and s3 is due today.
  expect(age()).toEqual([2_000, 5_000, 10_000, 0]);
  offlinePayment(book, { partyId: buyer, saleId: idOf('s2'), amountMinor: 3_000 });
  offlinePayment(book, { partyId: buyer, amountMinor: 4_000, allocationPolicy: 'none' });
  // The 3,000 goes to s2 as asked and leaves 2,000. The 4,000 without an allocation goes to the
  // oldest charge, so s1 drops from 10,000 to 6,000.
  expect(age()).toEqual([2_000, 2_000, 6_000, 0]);
});

test('a supplier is aged on the payables, with what is owed as positive', () => {
  // The party is put on the 2000 line alone: 900 owed less 400 paid leaves 500, which is 58 days
  // old on 31 March.
  enter(book.db, 'bill', '2026-02-01', { '1200': 900, '2000': -900 }, { party: 'mill', source: 'purchase b1' });
  enter(book.db, 'paid', '2026-03-01', { '2000': 400, '1010': -400 }, { party: 'mill' });
  expect(localPartyAging(book.raw(), idOf('mill'), false, TODAY, 'PKR')).toEqual(['0', '500', '0', '0']);
  expect(localPartyAging(book.raw(), idOf('mill'), true, TODAY, 'PKR')).toEqual(['0', '0', '0', '0']);
  // The buyer now has a balance too, but on the receivables, so the list of suppliers must not
  // include them.
  sell('s1', '2026-01-10', 10_000);
  expect(Object.fromEntries(localAgingOfParties(book.raw(), false, TODAY, 'PKR'))).toEqual({
    [idOf('mill')]: ['0', '500', '0', '0'],
  });
});

test('a posted entry is aged by the word of the server, or not at all', () => {
  const posted = { party: 'buyer', state: 'final', source: 'sale s1' } as const;
  enter(book.db, 'a', '2026-01-01', { '1100': 100, '4000': -100 }, { ...posted, context: { due_date: '2026-02-20' } });
  expect(age()).toEqual([0, 100, 0, 0]);
  // The note names sale s1 as its target, so it takes 30 off that sale and leaves 70 in the same
  // band.
  enter(
    book.db,
    'note',
    '2026-03-01',
    { '4000': 30, '1100': -30 },
    {
      ...posted,
      source: 'credit_note',
      context: { target_kind: 'sale', target_id: idOf('s1') },
    },
  );
  // An empty context still writes a context row, just without a due date. The entry is then aged
  // from its own date, 88 days back.
  enter(book.db, 'b', '2026-01-02', { '1100': 50, '4000': -50 }, { ...posted, source: 'sale s2', context: {} });
  expect(age()).toEqual([0, 70, 50, 0]);
  enter(
    book.db,
    'undo',
    '2026-03-02',
    { '4000': 50, '1100': -50 },
    {
      ...posted,
      source: 'reversal b',
      context: { reversal_of: idOf('b') },
    },
  );
  expect(age()).toEqual([0, 70, 0, 0]);
  // Without a context no context row is written at all, and a final entry in that state cannot be
  // aged.
  enter(book.db, 'c', '2026-03-03', { '1100': 1, '4000': -1 }, posted);
  expect(() => age()).toThrow(
    syncFirst('Connect and finish syncing to refresh ageing details. Your local entries are preserved.'),
  );
  // The unexplained entry is dated 3 March, so a read for the day before does not meet it. The 70
  // is then 10 days past due and still in the first band.
  expect(age('2026-03-02')).toEqual([70, 0, 0, 0]);
});

test('a past day is aged by what the server had been told by then', () => {
  // The context holds the due date of today, 30 March, and the history holds the one that was
  // known from 10 January on.
  const history = [{ server_seq: 4, received_at: '2026-01-10T09:00:00.000Z', known: true, due_date: '2026-01-20' }];
  const context = { due_date: '2026-03-30', due_history: history };
  for (const [name, date] of [
    ['s1', '2026-01-10'],
    ['s2', '2026-01-11'],
  ] as const) {
    sell(name, date, 100);
    // The server's entry below stands for the same sale, so the local one must stop counting or
    // the buyer would owe twice.
    book.db.run("UPDATE journal_entries SET state = 'superseded' WHERE source_id = ?", [idOf(name)]);
    enter(
      book.db,
      `e${name}`,
      date,
      { '1100': 100, '4000': -100 },
      {
        party: 'buyer',
        state: 'final',
        source: `sale ${name}`,
        context: name === 's1' ? context : {},
      },
    );
  }
  receive('p1', '2026-03-01', 100, { s2: 100 });
  // The payment row allocates the money to s2, but the history says that on 1 March it was
  // allocated to s1. The last millisecond of the UTC day still belongs to that day, although
  // Karachi is already on 2 March.
  insert(book.db, 'payment_allocation_history', {
    tenant_id: SHOP,
    payment_id: idOf('p1'),
    server_seq: 7,
    received_at: '2026-03-01T23:59:59.999Z',
    allocations: JSON.stringify([{ sale_id: idOf('s1'), amount_minor: '100' }]),
  });
  // Today the current facts hold: s2 is paid, and s1 was due yesterday.
  expect(age()).toEqual([100, 0, 0, 0]);
  // By the history s1 is paid instead, which leaves s2 at 49 days. A day before the payment both
  // sales are open, at 39 and 48 days.
  expect(age('2026-03-01')).toEqual([0, 100, 0, 0]);
  expect(age('2026-02-28')).toEqual([0, 200, 0, 0]);

  // Past midnight in Karachi, while it is still the last of March in UTC: that day is over.
  vi.setSystemTime(new Date('2026-03-31T20:00:00Z'));
  // The same date now reads as a past day, so the allocation history applies again: s1 is paid and
  // s2 stands at 79 days.
  expect(age(TODAY)).toEqual([0, 0, 100, 0]);
});

test('a posted payment that the book lacks is waited for', () => {
  // This writes the journal entry without the payments row that receive would add, so its
  // allocations are unknown.
  enter(
    book.db,
    'p',
    TODAY,
    { '1000': 5, '1100': -5 },
    {
      party: 'buyer',
      state: 'final',
      source: 'payment p1',
      context: {},
    },
  );
  expect(() => age()).toThrow(syncFirst('Finish syncing the payment before reading ageing.'));
});

test('foreign entries are aged at the worth that the server gave them', () => {
  // The first line is the one on 1100, because JavaScript lists integer-like keys in ascending
  // order and enter numbers the lines in that order.
  const lines = (amount: string, currency = 'USD') => [
    { line_no: 1, debit: amount, credit: '0', currency },
    { line_no: 2, debit: '0', credit: amount, currency },
  ];
  const terms = { party: 'buyer', state: 'final', currency: 'USD' } as const;
  const context = { functional_currency: 'PKR', functional_lines: lines('28000') };
  enter(book.db, 'usd', TODAY, { '1100': 100, '4000': -100 }, { ...terms, context });
  expect(age()).toEqual([28_000, 0, 0, 0]);

  // The contexts fail in turn on another home currency, an amount that is not whole, no worth at
  // all, and a version that overrides the 1 filled in by enter.
  const cases: [string, Record<string, unknown>][] = [
    ['Functional currency mismatch', { ...context, functional_currency: 'INR' }],
    ['Missing exact functional ledger amount', { ...context, functional_lines: lines('2.5') }],
    ['Finish syncing functional currency amounts.', {}],
    ['Unsupported ageing context', { version: 2 }],
  ];
  for (const [message, wrong] of cases) {
    // The wrong entry is rolled back after each case, so the next can use the same name and fails
    // for its own reason. ROLLBACK TO leaves the savepoint open, and the next one of that name
    // nests inside it.
    book.db.run('SAVEPOINT one');
    enter(book.db, 'wrong', TODAY, { '1100': 100, '4000': -100 }, { ...terms, context: wrong });
    expect(() => age()).toThrow(message);
    book.db.run('ROLLBACK TO one');
  }
});

test('a currency that lost its decimals is not aged across that day', () => {
  enter(book.db, 'old', '2003-09-30', { '1100': 100, '4000': -100 }, { party: 'buyer', currency: 'ISK' });
  expect(() => age(TODAY, 'ISK')).toThrow('Currency exponent changed; historical translation requires review.');
  // The entry is from the last day before the change, so a read that ends on that day needs no
  // translation.
  expect(age('2003-09-30', 'ISK')).toEqual([100, 0, 0, 0]);
});
