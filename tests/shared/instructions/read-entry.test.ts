/*
 * Spoken or typed sentences are read by readEntry into a journal entry, and checked for the debit
 * and credit accounts, the amount, the narration and the problems put to the person. The helpers
 * build a small chart of accounts and shorten each side to one word for the tables. Later tests
 * swap in other charts, because the same words must find one account, suggest a new one or stay
 * undecided depending on what the chart holds. The last table checks fromUrdu, which puts Urdu
 * word order into English.
 */
import { expect, test } from 'vitest';
import { fillMessage, type Phrase } from '../../../public/shared/fill-message.ts';
import { readEntry } from '../../../public/shared/instructions/read-entry.ts';
import { fromUrdu } from '../../../public/shared/instructions/word-order.ts';
import type { SpokenAccount, SpokenSide } from '../../../public/shared/voice-entry.ts';

/**
 * The group and the money kind go together: an account without m gets an empty group and no m key
 * at all, not one that is undefined.
 */
const account = (c: string, n: string, k: SpokenAccount['k'], m?: SpokenAccount['m']): SpokenAccount => ({
  c,
  n,
  k,
  s: m ? 'Bank & Cash' : '',
  ...(m && { m }),
});
const CASH = account('1000', 'Cash in Hand', 'asset', 'cash');
/**
 * Left out of CHART, so that "petty cash" there finds no account and is proposed as a new one. The
 * test of several fitting accounts adds it.
 */
const PETTY = account('1001', 'Petty Cash', 'asset', 'cash');
const BANK = account('1010', 'HBL Bank', 'asset', 'bank');
const OTHERS = [
  account('6000', 'Rent', 'expense'),
  account('6100', 'Utilities', 'expense'),
  account('6200', 'Stationery', 'expense'),
  account('6300', 'Tea and Entertainment', 'expense'),
  account('4100', 'Repair Service', 'revenue'),
  account('3000', 'Owner Capital', 'equity'),
];
/**
 * One cash and one bank account, so a bare "cash" or "bank" can mean just one thing.
 */
const CHART = [CASH, BANK, ...OTHERS];

/**
 * A phrase is either finished text or a pair of a template and its values; only the pair has to be
 * filled before it can be compared.
 */
const spoken = (phrase: Phrase) => (typeof phrase === 'string' ? phrase : fillMessage(phrase[0], phrase[0], phrase[1]));
/**
 * Four outcomes in one word: a code for an account that was found, "+name" for one that is
 * proposed, names joined by "|" where several fit, and an empty string where nothing is known.
 * Null is kept apart from the empty string, since it stands for a side that was not set at all.
 */
const inShort = (side: SpokenSide | null | undefined) =>
  side === null ? null : side?.code || (side?.missing ? `+${side.missing.name}` : (side?.ambiguous?.join('|') ?? ''));

// The columns are debit, credit, amount and narration. An undecided account leaves its gap in the
// narration: "5000 hbl mein dale" gives one that starts with a blank, as nothing says where the
// money came from. "kamrel ko 0 diye" still finds the person but has no amount. A word the chart
// does not know is proposed with its kind added, as "Flower Expense" or "Rent Income".
test.each([
  ['paid 1000 to kamrel for stationery from cash', '6200', '1000', '1000', 'Cash paid to Kamrel as stationery'],
  ['paid rent 5000 by bank', '6000', '1010', '5000', 'Paid as rent from HBL Bank'],
  ['record rent 5000 by bank', '6000', '1010', '5000', 'Paid as rent from HBL Bank'],
  ['paid 3000 for electricity from cash', '6100', '1000', '3000', 'Cash paid as utilities'],
  ['paid 3000 for stationery from petty cash', '6200', '+Petty Cash', '3000', 'Cash paid as stationery'],
  ['paid 700 for flowers in cash', '+Flower Expense', '1000', '700', 'Cash paid as flower expense'],
  ['received 5000 from kamrel for repair', '', '4100', '5000', 'Received from Kamrel as repair service'],
  ['deposited 5000 from cash to bank', '1010', '1000', '5000', 'Cash in Hand deposited in HBL Bank'],
  ['withdrew 5000 from bank', '', '1010', '5000', 'Withdrawn from HBL Bank to '],
  ['kiraya 5000 bank se diya', '6000', '1010', '5000', 'Paid as rent from HBL Bank'],
  ['Paid Rs 500 for stationery from cash', '6200', '1000', '500', 'Cash paid as stationery'],
  ['Paid PKR 500 for stationery from cash', '6200', '1000', '500', 'Cash paid as stationery'],
  ['paid 5000 for rent by cheque', '6000', '1010', '5000', 'Paid as rent from HBL Bank'],
  ['paid bank charges 500', '+Bank Expense', '1010', '500', 'Paid as bank expense from HBL Bank'],
  ['transfer 5000 from cash to bank for rent', '1010', '1000', '5000', 'Transfer from Cash in Hand to HBL Bank'],
  ['5000 cash bank mein jama karaye', '1010', '1000', '5000', 'Cash in Hand deposited in HBL Bank'],
  ['5000 کیش بینک میں جمع کرائے', '1010', '1000', '5000', 'Cash in Hand deposited in HBL Bank'],
  ['bank se 5000 cash nikala', '1000', '1010', '5000', 'Withdrawn from HBL Bank to Cash in Hand'],
  ['dukaan ka kiraya 15000 cash se diya', '6000', '1000', '15000', 'Cash paid as rent'],
  ['Owner put 50000 capital in cash', '1000', '3000', '50000', 'Capital brought into Cash in Hand'],
  ['malik ne Rs 50000 dukaan mein daale', '1000', '3000', '50000', 'Capital brought into Cash in Hand'],
  ['my home electricity 3000 from bank', '3000', '1010', '3000', 'Taken by the owner from HBL Bank'],
  ['paid 3000 for my wife from cash', '', '1000', '3000', 'Cash paid as expense'],
  ['took 5000 from bank for home', '3000', '1010', '5000', 'Taken by the owner from HBL Bank'],
  ['borrowed 50000 from ali in cash', '1000', '+Ali Loan', '50000', 'Loan received in Cash in Hand'],
  ['paid loan 5000 from bank', '+Loan', '1010', '5000', 'Loan paid back from HBL Bank'],
  ['lent 5000 to ali from cash', '', '1000', '5000', 'Cash paid to Ali as expense'],
  ['put 5000 cash in bank', '1010', '1000', '5000', 'Cash in Hand deposited in HBL Bank'],
  ['bank loan mila 50000', '1010', '', '50000', 'Received as income'],
  ['sold scrap for 5000 cash', '1000', '', '5000', 'Cash received as income'],
  ['sold scrap to ali for 5000', '', '', '5000', 'Received from Ali as income'],
  [
    'delivery of sold goods 300 cash',
    '+Delivery Sold Good Expense',
    '1000',
    '300',
    'Cash paid as delivery sold good expense',
  ],
  ['cash sales return 500', '+Sale Return Expense', '1000', '500', 'Cash paid as sale return expense'],
  ['cash was transferred 5000 to bank', '1010', '', '5000', 'Transfer from  to HBL Bank'],
  ['5000 from HBL', '', '1010', '5000', 'Paid as expense from HBL Bank'],
  ['loan from ali 5000', '', '+Ali Loan', '5000', 'Loan received in cash or bank'],
  ['ali returned loan 5000 in cash', '1000', '', '5000', 'Cash received as income'],
  ['hbl ne 500 liye', '+Bank Expense', '1010', '500', 'Paid as bank expense from HBL Bank'],
  ['hbl charged 500', '+Bank Expense', '1010', '500', 'Paid as bank expense from HBL Bank'],
  ['5000 to charity', '+Charity Expense', '', '5000', 'Paid as charity expense'],
  ['5000 to hbl', '1010', '', '5000', 'Transfer from  to HBL Bank'],
  ['money sent to bank 5000', '1010', '', '5000', ' deposited in HBL Bank'],
  ['bijli ka bill 4500 jama karwaya', '6100', '', '4500', 'Paid as utilities'],
  ['eidi di 500', '+Eidi Expense', '', '500', 'Paid as eidi expense'],
  ['paid donation 500', '+Donation Expense', '', '500', 'Paid as donation expense'],
  ['kamrel ka udhaar 5000 aaya', null, null, '5000', 'Received from Kamrel'],
  ['paid 200 cash into bank', '1010', '1000', '200', 'Cash in Hand deposited in HBL Bank'],
  ['cash takings 200', '1000', '', '200', 'Cash received as income'],
  ['5000 hbl mein dale', '1010', '', '5000', ' deposited in HBL Bank'],
  ['kiraya aaya 15000', '', '+Rent Income', '15000', 'Received as rent income'],
  ['easypaisa aaya kamrel se 3000', null, null, '3000', 'Received from Kamrel'],
  ['kamrel cleared his khata 4500', null, null, '4500', 'Received from Kamrel'],
  ['kamrel deposited 5000 in hbl', '1010', null, '5000', 'Received from Kamrel'],
  ['friday traders paid 5000', null, null, '5000', 'Received from Friday Traders'],
  ['sales tax 500 cash', '+Sale Tax Expense', '1000', '500', 'Cash paid as sale tax expense'],
  ['chai 200 cash', '6300', '1000', '200', 'Cash paid as tea and entertainment'],
  ['kamrel paid 5000', null, null, '5000', 'Received from Kamrel'],
  ['kamrel was refunded 500', null, null, '500', 'Paid to Kamrel'],
  ['received 5000 from kamrel as rent', '', '+Rent Income', '5000', 'Received from Kamrel as rent income'],
  ['paid kamrel 5000 cash', null, '1000', '5000', 'Paid to Kamrel'],
  ['kamrel ko 1,00,000 diye', null, null, '100000', 'Paid to Kamrel'],
  ['kamrel ko 0 diye', null, null, null, 'Paid to Kamrel'],
])('%s', (words, debit, credit, amount, narration) => {
  const entry = readEntry(words, CHART, 'PKR');
  expect([inShort(entry.debit), inShort(entry.credit), entry.amount, entry.narration]).toEqual([
    ...[debit, credit, amount, narration],
  ]);
});

// The amount stays null rather than being picked or converted. Two figures are one too many even
// in "two 500 notes", which is not multiplied to 1000, and foreign money is asked for in the
// currency of the books. Rupees are refused in the same way when the books are in GBP.
test.each([
  ['', 'PKR', 'Say or type the entry first.'],
  ['paid 500 and 700 for tea', 'PKR', 'More than one number was heard.'],
  ['paid two 500 notes for tea', 'PKR', 'More than one number was heard.'],
  ['paid $50 for tea', 'PKR', 'Your books are in PKR. Write what it came to in PKR.'],
  ['paid 50 dollars for tea', 'PKR', 'Your books are in PKR. Write what it came to in PKR.'],
  ['paid 50usd for tea', 'PKR', 'Your books are in PKR. Write what it came to in PKR.'],
  ['paid rs 500 for tea', 'GBP', 'Your books aren’t in rupees.'],
  ['paid 0 for tea', 'PKR', 'The amount "0" is not a positive number.'],
  ['paid for tea', 'PKR', 'Say the amount, for example 1000.'],
])('no amount in "%s" (%s)', (words, currency, problem) => {
  const { amount, problems } = readEntry(words, CHART, currency);
  expect(amount).toBeNull();
  // Other problems may stand beside the expected one, so the joined text is searched, not
  // compared.
  expect(problems.map(spoken).join('\n')).toContain(problem);
});

// These sentences name money and often a person, but leave open which way it went, or speak of
// goods, debts or bills rather than a payment.
test.each([
  'kamrel received 5000 cash',
  'kamrel ne 3000 ka maal liya cash',
  'kamrel ne 500 kaat liye',
  'bijli ka bill aaya 5000',
  'rent from kamrel 1200',
  'سیمنٹ 5 بوری بیچی نقد 6000',
  'kamrel ko 5000 dene hain',
  'bank ne 500 munafa diya',
  'kamrel still has to pay 500',
  '500 refunded',
  '500 wapis kiye',
])('who paid is asked, not guessed: %s', (words) => {
  const { kind, debit, credit, narration, problems } = readEntry(words, CHART, 'PKR');
  // That of an earlier sentence must not stay in its form.
  expect([kind, debit, credit, narration]).toEqual([null, null, null, words]);
  // Emptying the entry is not enough: the person must also be told what is missing.
  expect(problems.map(spoken).join()).toContain('Say who paid whom');
});

test('what is due opens no payment', () => {
  // The debit is not checked here. What matters is that no account is credited, because rent that
  // is due has not left the cash or the bank.
  const { kind, credit, problems } = readEntry('rent 45000 due', CHART, 'PKR');
  expect([kind, credit]).toEqual([null, null]);
  expect(problems.map(spoken).join()).toContain('Say whether it is paid');
});

// Deductions and advances on wages look like plain cash expenses, with an amount and often "cash",
// but the answer has to send the person to Payroll and credit nothing.
test.each(['salary deduction 500 cash', 'advance salary 500 cash Imran', 'tankhwah se 500 kaat liye'])(
  '"%s" pays no wages out of the drawer',
  (words) => {
    const { kind, credit, problems } = readEntry(words, CHART, 'PKR');
    expect([kind, credit, problems.map(spoken).join()]).toEqual([null, null, expect.stringMatching(/under Payroll/)]);
  },
);

test('what a bank took is found under its charges', () => {
  // The kind of money is added after the account is built, so the group stays empty. Passing it to
  // account() would also set the group to that of bank and cash accounts.
  const chart = [BANK, { ...account('6350', 'Bank Charges', 'expense'), m: 'unverified' as const }];
  // One sentence names the charges and the other only says that the bank took 500; both must reach
  // the same account. With CHART, which has no such account, they propose "Bank Expense" instead.
  for (const words of ['paid bank charges 500', 'hbl ne 500 liye']) {
    // The second argument names the sentence in a failure, as the loop gives no titles of its own.
    expect(readEntry(words, chart, 'PKR').debit?.code, words).toBe('6350');
  }
});

// "kiraya" alone is rent, but beside a rickshaw it is a fare and goes to Transport, wherever in
// the sentence the rickshaw stands. "pani" goes to Utilities with a bill and to Other Expenses
// with tea, since this chart has no account for tea.
test.each([
  ['rickshaw ka kiraya 200 diya', '6300'],
  ['kiraya rickshaw ka 200 diya', '6300'],
  ['رکشے کا کرایہ 200 دیا', '6300'],
  ['paid rickshaw fare 200 cash', '6300'],
  ['petrol 500 cash', '6300'],
  ['dukan ka kiraya 15000 diya', '6000'],
  ['chai pani 300 cash', '6900'],
  ['چائے پانی 300 نقد', '6900'],
  ['pani ka bill 500', '6200'],
  ['internet 2500 cash', '6200'],
])('of the accounts that every business has, %s goes to %s', (words, code) => {
  const usual = ['6000 Rent', '6100 Salaries', '6200 Utilities', '6300 Transport', '6900 Other Expenses'];
  // The code is the first four characters and the name starts after the blank, so "6300 Transport"
  // splits into "6300" and "Transport".
  const chart = usual.map((line) => account(line.slice(0, 4), line.slice(5), 'expense'));
  expect(readEntry(words, [CASH, ...chart], 'PKR').debit?.code).toBe(code);
});

test('an amount in words is to be checked', () => {
  const { amount, problems } = readEntry('paid one thousand for tea from cash', CHART, 'PKR');
  // The list is compared whole: the figure is accepted as 1000, and the request to check it is the
  // only remark.
  expect([amount, problems.map(spoken)]).toEqual(['1000', ['Heard "one thousand" as 1000. Check the amount.']]);
});

// readEntry is not told what day it is, so it cannot turn "kal" or "monday" into a date; it asks
// for one. The day must also stay out of the payee, who is plain Kamrel in each row.
test.each([
  'kal kamrel se 5000 mile',
  'received 5000 from kamrel on monday',
  'received 5000 from kamrel tomorrow',
  'received 5000 from kamrel last month',
  'received 5000 from kamrel on the first',
  'received 5000 from kamrel on 5 december',
  'eid par kamrel se 5000 mile',
])('another day is no part of a name, and not forgotten: %s', (words) => {
  const { payee, problems } = readEntry(words, CHART, 'PKR');
  expect(payee).toBe('Kamrel');
  expect(problems).toContain('The words name another day. Set the date of the entry.');
});

test('of several accounts that fit, none is picked', () => {
  // With two cash accounts, a word that was clear in CHART fits both.
  const chart = [CASH, PETTY, ...OTHERS];
  const entry = readEntry('paid 500 for stationery from cash', chart, 'PKR');
  // Both names are offered and the code stays empty. The longer "petty cash" below fits one of
  // them and is settled.
  expect(entry.credit).toEqual({ code: '', ambiguous: ['Cash in Hand', 'Petty Cash'] });
  expect(readEntry('paid 500 for stationery from petty cash', chart, 'PKR').credit?.code).toBe('1001');
  // In a payment to a person the doubtful side is null, without the list of names. With the single
  // cash account of CHART the same sentence credits 1000.
  expect(readEntry('paid kamrel 5000 cash', chart, 'PKR').credit).toBeNull();
  // The only loan account is what the business owes its bank. Money lent to Ali or to staff must
  // not be booked as paying that off, so the debit stays without a code.
  const loans = [BANK, account('2200', 'Bank Loan', 'liability')];
  expect(readEntry('gave loan 5000 to ali from bank', loans, 'PKR').debit?.code).toBe('');
  expect(readEntry('paid 5000 for staff loan from bank', loans, 'PKR').debit?.code).toBe('');
  // Both accounts have "Tax" in their names, but a plain "tax" belongs to Tax Payable and not to
  // the payroll expense.
  const taxes = [BANK, account('2100', 'Tax Payable', 'liability'), account('6110', 'Employer Payroll Tax', 'expense')];
  expect(readEntry('paid tax 500 from bank', taxes, 'PKR').debit?.code).toBe('2100');
  // "office rent" names two accounts equally well, so both are offered in place of a guess.
  const rooms = [CASH, account('6400', 'Office', 'expense'), account('6500', 'Rent', 'expense')];
  expect(readEntry('paid 500 for office rent from cash', rooms, 'PKR').debit?.ambiguous).toEqual(['Office', 'Rent']);
});

// The amount comes right after "paid", then the person, the purpose and the source; without a
// person the source comes before the purpose. "rs" is added even where no rupees were said, a name
// in Urdu script is kept as written, and an English sentence comes back unchanged.
test.each([
  ['kamrel ko 1000 rupay chai ke liye naqd se diye', 'paid rs 1000 to kamrel for tea from cash'],
  ['کامرل کو 1000 روپے چائے کے لیے نقد سے دیے', 'paid rs 1000 to کامرل for tea from cash'],
  ['kiraya 5000 bank se diya', 'paid rs 5000 from bank for rent'],
  ['paid 5000 for rent', 'paid 5000 for rent'],
])('%s is, in English order, %s', (words, english) => expect(fromUrdu(words, CHART)).toBe(english));
