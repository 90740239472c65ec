/*
 * Checks how party balances, latest activity, open document numbers and profiles are taken from
 * server answers. Each reader gets a good answer with a change spread over it, and one bad entry
 * makes it refuse the whole answer instead of skipping that entry. PKR is installed as page money
 * first, and amounts stay the text that the server sent.
 */
import { beforeAll, expect, test } from 'vitest';
import { amountMinor } from '../../../public/services/financial-summary.ts';
import { readPartyBalances } from '../../../public/services/parties/party-balance-contract.ts';
import { partyContext } from '../../../public/services/parties/party-context.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';

beforeAll(() => {
  installPageMoney('PKR');
});

const report = {
  currency: 'PKR',
  total_receivable: '10.00',
  overdue: '4',
  due_today: '0',
  upcoming: '0',
  no_due_date: '7',
  unclassified: '-1.00',
  party_balances: [{ id: 'toString', balance: '10.00' }],
  rows: [{}],
};
const read = (change: object, total?: 'total_receivable') =>
  readPartyBalances({ ...report, ...change }, 'PKR', (amount) => amountMinor(amount, 'PKR'), total);

test('balances are taken as the server wrote them, all or none', () => {
  // A missing figure is tolerated as long as no total is asked for. Naming total_receivable makes
  // the same report incomplete.
  const { balances, rows } = read({ overdue: undefined });
  // A party id may equal the name of an inherited object member, such as 'toString'. The balances
  // must therefore inherit nothing, or looking up 'valueOf' would find a function for a party
  // without a balance.
  expect([Object.entries(balances), balances.valueOf, rows]).toEqual([[['toString', '10.00']], undefined, report.rows]);
  expect(() => read({ overdue: undefined }, 'total_receivable')).toThrow('Server balances are incomplete');
  expect(() => read({ unclassified: '1e3' }, 'total_receivable')).toThrow('Required financial amount is unavailable');
  expect(() => read({ currency: 'USD' })).toThrow('The server balance currency differs from this business');
  const [entry] = report.party_balances;
  for (const party_balances of [[entry, entry], [{ id: ' ', balance: '1' }], [{ id: 'a', balance: 1 }]]) {
    expect(() => read({ party_balances })).toThrow('A server party balance has an invalid or duplicate identity');
  }
  expect(() => read({ rows: [[]] })).toThrow('Party due figures are incomplete');
});

const sale = {
  id: 'a',
  customer_id: 'ali',
  sale_date: '2026-02-28T09:00:00Z',
  invoice_no: 'INV-1',
  total_exact: '5.50',
  balance: '5.50',
  currency: 'PKR',
  status: 'posted',
};
const pageOf = (...changes: object[]) => ({
  page: 1,
  has_more: false,
  rows: changes.map((change, at) => ({ ...sale, id: String(at), ...change })),
});

test('the latest sale is the first of the newest day', () => {
  const latest = (page: object) => partyContext.latest(page, 'ali', 'sale');
  // Row 0 is from the 27th; rows 1 and 2 keep the 28th from the base sale. The newest day wins and
  // its first row is taken, so the answer is id '1' with INV-2, not the later INV-3.
  const sales = pageOf({ sale_date: '2026-02-27' }, { invoice_no: 'INV-2' }, { invoice_no: 'INV-3' });
  expect(latest(sales)).toMatchObject({ id: '1', date: '2026-02-28', reference: 'INV-2', amount: '5.50' });
  expect(latest(pageOf())).toBeNull();
  expect(() => latest({ ...pageOf(), has_more: true })).toThrow('The first activity page was not confirmed');
  expect(() => latest(pageOf({ sale_date: '2026-02-30' }))).toThrow('The activity date is invalid');
  expect(() => latest(pageOf({ total_exact: '-5' }))).toThrow('The exact activity amount is unavailable');
  expect(() => latest(pageOf({ customer_id: null }))).toThrow('The activity belongs to another party');
  const payment = {
    id: 'p',
    payment_date: '2026-03-01',
    payment_number: 'RCP-1',
    amount: '5',
    currency: 'PKR',
    status: 'posted',
  };
  // This row has the same day as the payment and stands first, so the rule of the first row would
  // pick SRN-1. Its method marks it as a settlement by document, and it has to be passed over.
  const goodsBack = { ...payment, id: 'r', payment_number: 'SRN-1', method: 'document settlement' };
  expect(partyContext.latest({ rows: [goodsBack, payment] }, 'ali', 'payment')?.reference).toBe('RCP-1');
});

test('only the public numbers of open posted documents are named', () => {
  const numbers = (...changes: object[]) => partyContext.references(pageOf(...changes), 'ali', 'sale');
  // The settled row has no number and still does no harm, because a number is needed just for rows
  // that are posted and open. Equal numbers are kept twice, not merged.
  expect(numbers({}, { balance: '0.00', invoice_no: null }, { status: 'void' }, {})).toEqual(['INV-1', 'INV-1']);
  const unnamed = { invoice_no: '0198a1b2-0000-7000-8000-000000000001' };
  expect(() => numbers(unnamed)).toThrow('A public document number is unavailable');
});

test('a profile must say that it is the one that was asked for', () => {
  const party = { id: 'ali', partyType: 'customer', displayName: 'Ali', notes: null };
  expect(partyContext.profile(party, 'ali', false)).toBe(party);
  // Null notes are accepted, but the key itself must be there: a profile without it counts as
  // incomplete.
  const { notes: _, ...bare } = party;
  for (const other of [bare, { ...party, id: 'b' }, { ...party, partyType: 'supplier' }]) {
    expect(() => partyContext.profile(other, 'ali', false)).toThrow('The profile does not confirm the selected party');
  }
});
