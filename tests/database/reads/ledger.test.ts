/*
 * Checks the reads over the local journal: balances, ledgers, party statements and the financial
 * report. Entries are written by hand with enter into a fresh shop, and the same figures are then
 * read in several ways that must agree. Debits count as positive and credits as negative, and
 * superseded entries do not count. Balances and ledger lines are numbers and must throw when a
 * number cannot hold them, while the report gives its amounts as text.
 */
import { beforeEach, expect, test } from 'vitest';
import { localAccountPostings } from '../../../packages/database/reads/account-postings.ts';
import {
  localAccountBalance,
  localAccountBalanceByCode,
  localAccountBalances,
  localPartyBalance,
  localTrialBalance,
} from '../../../packages/database/reads/balances.ts';
import {
  localAccountLedger,
  localAccountLedgerByCode,
  localPartyStatement,
} from '../../../packages/database/reads/ledger.ts';
import { minorColumn } from '../../../packages/database/reads/ledger-columns.ts';
import { earnedOn, localFinancialReport } from '../../../packages/database/reads/ledger-report.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { idOf, openBook, openShop } from '../book.ts';
import { enter } from './journal.ts';

let db: SqliteLike;
beforeEach(() => {
  db = openBook().raw();
  openShop(db);
});

const MARCH = { from: '2026-03-01', to: '2026-03-31' };
const buyer = idOf('buyer');

test('an empty journal has nothing in it, which is another answer than no account at all', () => {
  expect(localTrialBalance(db)).toEqual({ debits: 0, credits: 0, balanced: true });
  // Accounts without postings are still listed with a zero balance, while the report below leaves
  // them out of its rows.
  expect(localAccountBalances(db).every(({ balanceMinor }) => balanceMinor === 0)).toBe(true);
  expect([localAccountBalance(db, idOf('1000')), localPartyBalance(db, buyer)]).toEqual([0, 0]);
  expect([localAccountLedger(db, idOf('1000')), localPartyStatement(db, buyer)]).toEqual([[], []]);
  expect([localAccountBalanceByCode(db, '1000'), localAccountLedgerByCode(db, '1000')]).toEqual([0, []]);
  // No account has the code 1001, so the answer is null. An account without postings gives 0 and
  // an empty list.
  expect([localAccountBalanceByCode(db, '1001'), localAccountLedgerByCode(db, '1001')]).toEqual([null, null]);
  expect(localFinancialReport(db, 'PKR', MARCH)).toEqual({
    currency: 'PKR',
    asOf: '2026-03-31',
    from: '2026-03-01',
    rows: [],
    totalDebitMinor: '0',
    totalCreditMinor: '0',
    differenceMinor: '0',
    balanced: true,
    revenueMinor: '0',
    otherIncomeMinor: '0',
    expensesMinor: '0',
    netMinor: '0',
  });
});

test('a sale counts once when the server has posted it, also where nothing else was posted', () => {
  const sale = { '1100': 500, '4000': -500 };
  // The local entry is already superseded while the server's entry is not there yet, so for the
  // moment the sale counts nowhere.
  enter(db, 'here', '2026-03-02', sale, { source: 'sale s1', party: 'buyer', state: 'superseded' });
  expect(localAccountBalances(db)).toContainEqual({
    accountId: idOf('1100'),
    code: '1100',
    name: 'Accounts Receivable',
    type: 'Asset',
    balanceMinor: 0,
  });

  enter(db, 'there', '2026-03-02', sale, { source: 'sale s1', party: 'buyer', state: 'final' });
  expect(localTrialBalance(db)).toEqual({ debits: 500, credits: 500, balanced: true });
  // The same 500 is positive for the buyer, who owes it, and negative on 4000, which was credited.
  expect([localPartyBalance(db, buyer), localAccountBalance(db, idOf('4000'))]).toEqual([500, -500]);
  expect(localPartyStatement(db, buyer)).toEqual([
    {
      entryId: idOf('there'),
      date: '2026-03-02',
      reference: 'there',
      memo: null,
      sourceType: 'sale',
      debitMinor: 500,
      creditMinor: 0,
      balanceMinor: 500,
    },
  ]);
  expect(localFinancialReport(db, 'PKR', MARCH)).toMatchObject({ totalDebitMinor: '500', revenueMinor: '500' });
});

test('a ledger runs by day and then in the order of posting', () => {
  enter(db, 'later', '2026-01-07', { '1000': 250, '4000': -250 }, { createdAt: '2026-01-07T12:00:00.000Z' });
  enter(db, 'early', '2026-01-07', { '6100': 400, '1000': -400 }, { createdAt: '2026-01-07T09:00:00.000Z' });
  // This entry was created last but has the earliest date, so it leads the ledger: 1,000, then 600
  // after the 09:00 entry, then 850 after the one at noon.
  enter(db, 'first', '2026-01-05', { '1000': 1_000, '4000': -1_000 }, { createdAt: '2026-01-08T09:00:00.000Z' });
  expect(localAccountLedgerByCode(db, '1000')?.map(({ balanceMinor }) => balanceMinor)).toEqual([1_000, 600, 850]);

  // A download writes several entries in one moment.
  const createdAt = '2026-01-09T09:00:00.000Z';
  enter(db, 'paid', '2026-01-09', { '1000': 400, '1100': -400 }, { createdAt });
  enter(db, 'sold', '2026-01-09', { '1100': 250, '4000': -250 }, { createdAt });
  const ledger = localAccountLedger(db, idOf('1100'));
  // Date and time are equal here, so the order of writing decides: -400 first, then 250 more gives
  // -150.
  expect(ledger.map(({ balanceMinor }) => balanceMinor)).toEqual([-400, -150]);
  expect([0, 1].map((at) => localAccountPostings(db, '1100')?.at(at))).toEqual(ledger);
});

test('a long ledger has the same lines and balances wherever somebody looks first', () => {
  const lines = 1_100;
  for (let at = 0; at < lines; at += 1) {
    // The dates cycle through 84 days, the first 28 of three months, so entries arrive far from
    // the order in which the ledger must list them.
    const day = `2026-0${1 + (at % 3)}-${String(1 + (at % 28)).padStart(2, '0')}`;
    // Every fourth amount is a credit on 1000, which makes the running balance go down as well as
    // up.
    const amount = at % 4 === 0 ? -at - 1 : at + 1;
    // One entry in fifty is superseded, 22 in all, which leaves 1,078 lines to read.
    const state = at % 50 === 0 ? 'superseded' : 'final';
    enter(db, `e${at}`, day, { '1000': amount, '4000': -amount }, { createdAt: `${day}T${1000 - (at % 7)}`, state });
  }
  const whole = localAccountLedger(db, idOf('1000'));
  const postings = localAccountPostings(db, '1000');
  expect(postings?.length).toBe(whole.length);
  // 617 shares no factor with 1,078, so the steps reach every line once, in a scattered order.
  // This shows that a balance does not depend on the lines that were read before it.
  const places = whole.map((_, at) => (at * 617) % whole.length);
  expect(places.map((at) => postings?.at(at))).toEqual(places.map((at) => whole[at]));
  // One place past the end gives undefined and does not throw.
  expect(postings?.at(whole.length)).toBeUndefined();
});

test('opening balances are part of what there is, and no part of what a period brought', () => {
  // The opening entry is dated inside the period on purpose: it must be left out of the period
  // because of its source type, not its date.
  enter(db, 'open', '2026-03-01', { '1000': 1_000, '3900': -1_000 }, { source: 'opening_balance' });
  enter(db, 'feb', '2026-02-20', { '1000': 70, '4000': -70 });
  enter(db, 'march', '2026-03-20', { '1000': 300, '4000': -300 });
  enter(db, 'rent', '2026-03-31', { '6100': 120, '1000': -120 });
  enter(db, 'april', '2026-04-02', { '1000': 9, '4000': -9 });
  expect(localAccountBalanceByCode(db, '3900')).toBe(-1_000);
  expect(localAccountBalanceByCode(db, '3900', { excludeOpening: true })).toBe(0);

  const report = localFinancialReport(db, 'PKR', MARCH);
  // Revenue and expenses come from March alone. The total debit runs from the beginning to 31
  // March: 1,000 + 70 + 300 + 120 = 1,490, without the entry of April.
  expect(report).toMatchObject({ revenueMinor: '300', expensesMinor: '120', netMinor: '180', totalDebitMinor: '1490' });
  expect(report.rows.map(({ code }) => code)).toEqual(['1000', '3900', '4000', '6100']);
  // Cash has debits of 1,370 and a credit of 120, so 1,250 is left. The period brought 300 - 120 =
  // 180, without the opening amount and the 70 of February.
  expect(report.rows[0]).toEqual({
    id: idOf('1000'),
    code: '1000',
    name: 'Cash in Hand',
    type: 'Asset',
    lines: 4,
    periodNetDebitMinor: '180',
    debitMinor: '1370',
    creditMinor: '120',
    netDebitMinor: '1250',
    netCreditMinor: '0',
  });
  const sinceEver = localFinancialReport(db, 'PKR', { to: '2026-03-31' });
  expect(sinceEver).toMatchObject({ revenueMinor: '370', balanced: true, differenceMinor: '0' });
  expect(sinceEver).not.toHaveProperty('from');
  // Without a start the entry of February belongs to the period too, so cash shows 70 + 300 - 120
  // = 250. The opening stays out even then, which is why 3900 shows 0.
  expect(sinceEver.rows.map(({ periodNetDebitMinor }) => periodNetDebitMinor)).toEqual(['250', '0', '-370', '120']);
});

test('what a day earned is what the report of that day says', () => {
  // This opening amount stands on an expense account, so it would lower the result of the day by
  // 50 if it were counted.
  enter(db, 'open', '2026-03-02', { '6100': 50, '3900': -50 }, { source: 'opening_balance' });
  enter(db, 'here', '2026-03-02', { '1000': 400, '4000': -400 }, { source: 'sale s1', state: 'superseded' });
  enter(db, 'there', '2026-03-02', { '1000': 410, '4000': -410 }, { source: 'sale s1', state: 'final' });
  enter(db, 'cost', '2026-03-02', { '5000': 300, '1300': -300 });
  enter(db, 'rent', '2026-03-03', { '6100': 120, '1000': -120 });
  const days = ['2026-03-01', '2026-03-02', '2026-03-03', '2026-03-04'];
  // The report gives its net as text and earnedOn gives a bigint, so the text is converted before
  // the two are compared.
  const reported = days.map((day) => BigInt(localFinancialReport(db, 'PKR', { from: day, to: day }).netMinor));
  expect(days.map((day) => earnedOn(db, 'PKR', day))).toEqual(reported);
  // On 2 March the server's 410 counts and the superseded 400 does not, and the cost of 300 leaves
  // 110. The rent makes the next day negative.
  expect(reported).toEqual([0n, 110n, -120n, 0n]);
});

test('amounts that only the server can translate are refused, and so is a period that ends before it begins', () => {
  enter(db, 'old', '2003-09-30', { '1000': 100, '4000': -100 }, { currency: 'ISK' });
  const needsServer = expect.objectContaining({ code: 'LOCAL_REPORT_FX_UNAVAILABLE' });
  expect(() => localFinancialReport(db, 'ISK', { to: '2003-09-30' })).not.toThrow();
  // The króna lost its decimals between these two days, so the same stored amount has another
  // meaning when the report ends one day later.
  expect(() => localFinancialReport(db, 'ISK', { to: '2003-10-01' })).toThrow(needsServer);
  expect(() => localFinancialReport(db, 'PKR', { to: '2003-10-01' })).toThrow(needsServer);
  expect(() => earnedOn(db, 'PKR', '2003-10-01')).toThrow(needsServer);
  // The report ends the day before the foreign entry, so there is nothing in it to translate.
  expect(() => localFinancialReport(db, 'PKR', { to: '2003-09-29' })).not.toThrow();
  // The first range is reversed, the second begins with text that is no date, and the third has an
  // empty end.
  for (const range of [{ from: '2026-04-01', to: '2026-03-31' }, { from: '1 March', to: '2026-03-31' }, { to: '' }]) {
    expect(() => localFinancialReport(db, 'PKR', range)).toThrow('Invalid report date range');
  }
});

test('an amount past what a number can hold is refused, not rounded; the report still writes it out', () => {
  const most = Number.MAX_SAFE_INTEGER;
  enter(db, 'one', '2026-03-01', { '1000': most, '4000': -most }, { party: 'buyer' });
  // The largest exact number is still returned; the refusal begins above it.
  expect(localAccountBalance(db, idOf('1000'))).toBe(most);
  // The sum becomes 9007199254740993, which a number cannot hold: it would turn into
  // 9007199254740992 without any error. Both entries are small enough by themselves, so the check
  // has to be on the sum.
  enter(db, 'two', '2026-03-02', { '1000': 2, '4000': -2 });
  const tooLarge = expect.objectContaining({ code: 'AMOUNT_TOO_LARGE' });
  for (const read of [localTrialBalance, localAccountBalances]) expect(() => read(db)).toThrow(tooLarge);
  expect(() => localAccountBalance(db, idOf('1000'))).toThrow(tooLarge);
  expect(() => localAccountLedger(db, idOf('1000'))).toThrow(/^A running balance of 9007199254740993 /);
  // The report is exact here because its amounts are text and never have to fit into a number.
  expect(localFinancialReport(db, 'PKR', MARCH).revenueMinor).toBe('9007199254740993');
});

test('minor units are read exactly or not at all', () => {
  // Null and undefined read as zero, and digits in text may be of any length, beyond what a number
  // can hold.
  expect([7n, null, undefined, -7, '-12345678901234567890'].map(minorColumn)).toEqual([
    7n,
    0n,
    0n,
    -7n,
    -12345678901234567890n,
  ]);
  // From 2 ** 53 on, neighbouring whole numbers share one value, so the amount may have been
  // rounded before it got here.
  expect(() => minorColumn(2 ** 53)).toThrow('A minor-unit column exceeds the exact numeric range');
  // Empty text has to be refused explicitly, since BigInt('') gives 0n and would pass for an
  // amount of zero.
  for (const value of [1.5, '1.5', '', 'x']) {
    expect(() => minorColumn(value)).toThrow(
      `A minor-unit column holds ${value}, which is not a whole number of minor units`,
    );
  }
});
