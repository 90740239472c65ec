/*
 * Gives the readers of bank, reconciliation, journal and ledger summary answers a good answer with
 * a small change, then compares what comes back or the sentence with which it is refused. Refusal
 * cases are kept as functions in tables, so they run inside their test, after beforeAll has
 * installed PKR as the page money, and not while the table is built. Summaries differ: their
 * contract reports an unreadable one as false instead of throwing, so that table holds booleans.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import {
  bankAmount,
  linkableLedgerAccounts,
  readBanks,
  readRegister,
} from '../../../public/services/bank-account-contract.ts';
import {
  bankDifference,
  registerSummary,
  registerTotals,
} from '../../../public/services/bank-reconciliation-values.ts';
import { readJournalDetail, readJournalList } from '../../../public/services/journal-values.ts';
import { installLedgerSummaryContract } from '../../../public/services/ledger-summary-contract.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';
import { id } from '../recovery/submission-results/answers.ts';
import { bank, cashHead, journalEntry, journalRow, register } from './good-answers.ts';
import { type Refused, refusal } from './refusal.ts';

beforeAll(() => {
  installPageMoney('PKR');
});

const [registerRow] = register.rows;
const account = { ...bank, is_main: true };
const registerWith = (change: object) => readRegister({ ...register, rows: [{ ...registerRow, ...change }] }, account);

describe('bank accounts', () => {
  test('are read with their registers', () => {
    const [read] = readBanks([{ ...bank, institution: undefined }]);
    expect(read).toEqual({ ...account, institution: '' });
    // The row comes back with cleared set to false, and an answer that already says true is
    // refused as an invalid line. Opening and closing are signed text, so a register may start
    // below zero.
    expect(readRegister(register, account)).toEqual({
      opening: '-5.00',
      closing: '7.50',
      rows: [{ ...registerRow, cleared: false }],
    });
  });

  test('can be linked to active cash and bank heads and to the accounts right below them', () => {
    const [head, child, grandchild, idle, linked, oldHead, orphan] = ['1', '2', '3', '4', '5', '6', '7'].map(id);
    const below = (parent_id: unknown, own: unknown, code: string, more = {}) => ({
      ...cashHead,
      id: own,
      code,
      role: null,
      parent_id,
      ...more,
    });
    // 1002 passes as an active child of head 1001, but 1003 hangs from 1002 and is one level too
    // deep. 1004 is inactive, 1005 is already held by a bank, and 1007 falls with its inactive
    // head 1006. Activity is written as 1, 0 or false, and these forms must be understood alike.
    // 1002 stands before 1001 here but after it in the result, so the input order is not kept.
    const accounts = [
      below(head, child, '1002', { active: 1 }),
      { ...cashHead, id: head, code: '1001' },
      below(child, grandchild, '1003'),
      below(head, idle, '1004', { active: false }),
      below(head, linked, '1005'),
      { ...cashHead, id: oldHead, code: '1006', active: 0 },
      below(oldHead, orphan, '1007'),
      { ...cashHead, id: 'none', type: 'Income' },
    ];
    const found = linkableLedgerAccounts(accounts, [{ ...account, account_id: String(linked) }]);
    expect(found.map(({ code }) => code)).toEqual(['1001', '1002']);
  });

  // The sentence is also the test title, so cases with the same sentence share a title. bankAmount
  // wants a bare day: a day with a time is refused like an empty one. Zero is refused when the
  // fourth argument is true; without it, '0' is accepted below.
  test.each<Refused>([
    ['Bank accounts are unavailable', () => readBanks({ rows: [] })],
    ['Bank accounts are invalid', () => readBanks([bank, bank])],
    ['Bank identity is invalid', () => readBanks([{ ...bank, account_id: '12' }])],
    ['Primary bank status is unavailable', () => readBanks([{ ...bank, is_main: '1' }])],
    [
      'Bank register belongs to another account or currency',
      () => readRegister(register, { ...account, account_code: '1011' }),
    ],
    ['Bank register repeats a line', () => readRegister({ ...register, rows: [registerRow, registerRow] }, account)],
    ['Bank entry date is unavailable', () => registerWith({ entry_date: null })],
    ['Bank register line is invalid', () => registerWith({ cleared: true })],
    ['Bank register line is invalid', () => registerWith({ out: '-0.01' })],
    ['Choose an actual accounting date', () => bankAmount('5', 'PKR', '2025-06-30T00:00:00Z')],
    ['Choose an actual accounting date', () => bankAmount('5', 'PKR', '')],
    ['Choose an actual accounting date', () => bankAmount('5', 'PKR', undefined as never)],
    ['Enter a nonnegative amount', () => bankAmount('-1', 'PKR', '2025-06-30')],
    ['Enter an amount above zero.', () => bankAmount('0', 'PKR', '2025-06-30', true)],
  ])('%s', (sentence, read) => {
    // When nothing is thrown, refusal gives undefined, which is not the sentence, so a case that
    // is accepted by mistake fails here. toBe needs the whole message, where toThrow with a string
    // would accept a part of it.
    expect(refusal(read)?.message).toBe(sentence);
  });

  test('take typed amounts with the decimals of their currency', () => {
    expect([bankAmount('5', 'PKR', '2025-06-30'), bankAmount('0', 'JPY', '2025-06-30')]).toEqual(['5.00', '0']);
  });
});

describe('a reconciliation', () => {
  // Amounts may be decimal text or whole numbers, mixed in one register. Ticks are positions in
  // this list, so 0 and 1 exist and 2 is refused. Both ticked on an opening of 10 give 10 + 100.10
  // − 5 = 105.10.
  const rows = [
    { in: '100.10', out: '0' },
    { in: 0, out: 5 },
  ];

  test('is balanced when what was ticked leads to the statement', () => {
    expect(registerSummary(rows, new Set([0, 1]), '10', '105.10', 'PKR')).toEqual({
      balance: '105.10',
      difference: '0.00',
      balanced: true,
    });
    // With nothing ticked the balance stays at the opening -10.00. The difference is statement
    // minus balance, 0 − (−10) = 10.00, so swapping the two would turn its sign.
    expect(registerSummary(rows, [], '-10.00', '0', 'PKR')).toEqual({
      balance: '-10.00',
      difference: '10.00',
      balanced: false,
    });
    expect(registerTotals(rows, 'PKR')).toEqual({ in: '100.10', out: '5.00' });
    expect(bankDifference('1', ' 2.50 ', 'PKR')).toBe('-1.50');
  });

  test.each<Refused>([
    ['The bank register is incomplete. Fetch it again.', () => registerSummary(rows, [2], '0', '0', 'PKR')],
    ['The bank register is incomplete. Fetch it again.', () => registerTotals([{ in: '1', out: null }], 'PKR')],
    ['Bank money must be exact decimal text', () => bankDifference(5.5, '0', 'PKR')],
    ['Bank amount has more decimals than its currency', () => bankDifference('5.005', '0', 'PKR')],
    ['Bank currency or exact money is unavailable', () => bankDifference('1', '1', '')],
  ])('%s', (sentence, read) => {
    expect(refusal(read)?.message).toBe(sentence);
  });
});

describe('the journal', () => {
  const [first, second] = journalEntry.lines;
  const entryWith = (change: object) => readJournalDetail({ ...journalEntry, ...change }, id('1'), 'PKR');

  test('is read by its accounting days, with the sums of both sides', () => {
    expect(readJournalList([journalRow])).toEqual([{ ...journalRow, entry_date: '2026-03-02' }]);
    const { reference: _, ref: __, ...unnamed } = journalRow;
    expect(readJournalList([unnamed])).toHaveLength(1);
    // With date set to null, the day comes from entry_date and the time is cut off. Both sides
    // must come to the same sum: a credit of 10.01 in the table below is enough to refuse the
    // entry.
    expect(entryWith({ date: null, entry_date: '2026-03-02T01:00:00Z' })).toMatchObject({
      date: '2026-03-02',
      debit: '10.00',
      credit: '10.00',
    });
  });

  test.each<Refused>([
    ['Journal register identity is unavailable.', () => readJournalList([null])],
    ['Journal date is unavailable.', () => readJournalList([{ ...journalRow, entry_date: '2026-03-03' }])],
    ['Journal amount is invalid.', () => readJournalList([{ ...journalRow, total: '-1' }])],
    ['Journal reference is inconsistent.', () => readJournalList([{ ...journalRow, reference: null, ref: undefined }])],
    ['Selected journal identity or lines are unavailable.', () => entryWith({ lines: [first] })],
    ['Selected journal date or currency has changed.', () => entryWith({ entry_date: '2026-03-02T00:00:00Z' })],
    ['Selected journal date or currency has changed.', () => entryWith({ currency: 'USD' })],
    ['Journal sides are invalid.', () => entryWith({ lines: [{ ...first, credit: '5' }, second] })],
    ['The selected posted journal is unbalanced.', () => entryWith({ lines: [first, { ...second, credit: '10.01' }] })],
  ])('%s', (sentence, read) => {
    expect(refusal(read)?.message).toBe(sentence);
  });
});

describe('the ledger summary', () => {
  // This runs while the tests are collected, before beforeAll, so installing the contract must not
  // depend on the page money.
  const contract = installLedgerSummaryContract();
  // The figures fit together: 100.00 − 40 = 60.00 and 60.00 − 70 = -10.00. A loss is readable, and
  // so are whole amounts without decimals.
  const figures = { revenue: '100.00', cogs: '40', gross_profit: '60.00', expenses: '70', net_profit: '-10.00' };
  const difference = { figure: 'revenue', ledger: '100.00', documents: '99.00', difference: '1.00' };
  const summary = {
    currency: 'PKR',
    source: 'ledger',
    balanced: true,
    entry_count: 4,
    period: { from: '0001-01-01', to: '2026-03-02' },
    ...figures,
    drift: '0.00',
    reconciliation: { available: true, agrees: false, differences: [difference] },
  };
  // A comparison that could not be made has null for agrees, not false. It needs a reason and an
  // empty list of differences; the table breaks these two in turn.
  const unknown = { available: false, agrees: null, reason: 'Sync first', differences: [] };

  test.each<[string, object, boolean]>([
    ['complete', {}, true],
    ['without a comparison', { reconciliation: unknown }, true],
    ['an unknown comparison with differences', { reconciliation: { ...unknown, differences: [difference] } }, false],
    ['an unexplained comparison', { reconciliation: { ...unknown, reason: '' } }, false],
    ['in another currency', { currency: 'USD' }, false],
    ['too fine a figure', { drift: '1.005' }, false],
    ['a missing figure', { cogs: undefined }, false],
    ['a damaged difference', { reconciliation: { agrees: true, differences: [{ ...difference, ledger: 1 }] } }, false],
    ['no period', { period: { from: 'May' } }, false],
  ])('%s', (_, change, isReadable) => {
    expect(contract.readable({ ...summary, ...change }, 'PKR')).toBe(isReadable);
  });

  test('is written with commas and shares of one decimal', () => {
    expect(contract.format('-1234567.5', 'PKR')).toBe('-1,234,567.50');
    expect([contract.formatMinor(0n, 'JPY'), contract.formatMinor(123456n, 'PKR')]).toEqual(['0', '1,234.56']);
    expect(contract.textMinor(123456n, 'PKR')).toBe('1234.56');
    // 1/2000 is 0.05%, which rounds up to 0.1%, while -1/8 is exactly -12.5%.
    const shares = [contract.percentage(1n, 3n), contract.percentage(-1n, 8n), contract.percentage(1n, 2000n)];
    expect(shares).toEqual(['33.3%', '-12.5%', '0.1%']);
    // A whole of zero or less gives a dash, even when the part is zero. -1/9000 is about -0.01%,
    // which rounds to zero and must lose its minus sign.
    expect([contract.percentage(0n, -5n), contract.percentage(-1n, 9000n), contract.percentage(5n, 0n)]).toEqual([
      '—',
      '0.0%',
      '—',
    ]);
    expect(() => contract.minor('1,000', 'PKR')).toThrow('Financial amount is unavailable');
    expect(() => contract.minor('1.005', 'PKR')).toThrow('Financial amount exceeds currency precision');
  });
});
