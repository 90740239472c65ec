/*
 * Checks when a journal entry may be posted and what is then sent. Lines are weighed against the
 * roles of their accounts, the currency and the day, which gives a readiness, a label and how far
 * the sides agree. Lines for the server are made separately from the same typed texts.
 */
import { expect, test } from 'vitest';
import { type EntryLine, postingLines, weigh } from '../../../public/modules/journal/entry-lines.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

installPageMoney('PKR');

const roles: Readonly<Record<string, string>> = { debtors: 'accounts_receivable', stock: 'inventory' };
const ground = { roleOf: (id: string) => roles[id], currency: 'PKR', day: '2026-03-10' };
const line = (ac: string, dr: string, cr: string, pt = ''): EntryLine => ({ ac, dr, cr, pt, memo: '' });
const cash = line('cash', '100', '');

const SIDES = 'Choose an account and one debit or credit for every line.';

// With 100 against 33.5 the difference is 66.50 and the share 33, rounded down. Equal sides are
// not enough: an inventory account is refused, and a customer balance without its customer keeps
// the entry back although its share is 100. A line without account and amounts does no harm.
test.each<[string, EntryLine[], object]>([
  ['equal sides', [cash, line('capital', '', '100.00')], { isReady: true, difference: '0.00', share: 100 }],
  [
    'lines without an amount',
    [cash, line('rent', '', ''), line('', '', ''), line('capital', '', '100')],
    { isReady: true },
  ],
  [
    'one side only',
    [cash, line('capital', '', '33.5')],
    { isReady: false, label: 'Unbalanced', difference: '66.50', share: 33 },
  ],
  ['nothing yet', [line('', '', '')], { isReady: false, label: 'Enter debits and credits', share: 0 }],
  [
    'an amount with a third decimal',
    [cash, line('capital', '', '100.001')],
    { isReady: false, label: 'Check the amounts' },
  ],
  ['a negative amount', [cash, line('capital', '-100', '')], { isReady: false, label: 'Check the amounts' }],
  ['no account', [cash, line('', '', '100')], { isReady: false, label: SIDES }],
  ['both sides on one line', [line('cash', '100', '100'), line('capital', '', '0')], { isReady: false, label: SIDES }],
  ['stock', [cash, line('stock', '', '100')], { isReady: false, label: expect.stringContaining('Inventory') }],
  [
    'a balance of nobody',
    [cash, line('debtors', '', '100')],
    { isReady: false, label: ['Line {number} needs the customer it belongs to', { number: 2 }], share: 100 },
  ],
  ['a balance with its owner', [cash, line('debtors', '', '100', 'ali')], { isReady: true }],
])('%s', (_what, lines, weighed) => {
  expect(weigh(lines, ground)).toMatchObject(weighed);
});

// The amounts are trimmed but not rewritten, so '100.5' and '100.50' both stay as they are. An
// empty side becomes '0', the rent line with nothing but zero is dropped, and party_id appears
// only where one was given.
test('the server gets only the lines that move something, as they were typed', () => {
  expect(
    postingLines([line('cash', ' 100.5 ', ''), line('rent', '', '0'), line('debtors', '', '100.50', 'ali')]),
  ).toEqual([
    { account_id: 'cash', debit: '100.5', credit: '0' },
    { account_id: 'debtors', party_id: 'ali', debit: '0', credit: '100.50' },
  ]);
});
