/*
 * Corrections spoken in English, Roman Urdu or Urdu script are applied to one receipt draft, and
 * to sale drafts built on it. Each sentence goes through applyCommandCorrection, which answers
 * either with the changed command and its selections or with an error alone. The tables check the
 * figure that changes, the fields that must stay, and the chosen records that no longer fit after
 * a change. The drafts are shared between rows, so a correction has to leave its input as it was.
 */
import { expect, test } from 'vitest';
import { blankCommand, blankCommandLine } from '../../../public/shared/instructions/command.ts';
import { applyCommandCorrection } from '../../../public/shared/instructions/correct-command.ts';
import { WORKFLOWS } from '../../../public/shared/instructions/workflows.ts';

/**
 * Two references end in 106, and "invoice 106" is refused below, while "invoice 105" and the full
 * "inv-0106" each find their document. The fixed day makes "kal ki date" come out as 2026-10-20,
 * the day before.
 */
const RECEIPT = {
  command: {
    ...blankCommand('receipt.create'),
    total: '1500',
    party_name: 'Kamrel',
    payment_method: 'cash' as const,
    settlement: { method: 'cash' as const, source_name: 'till' },
  },
  selections: { entity: 'kamrel', document: 'd1', 'line:0': 'till' },
  review: {
    workflow: WORKFLOWS['receipt.create'],
    open_documents: ['INV-0105', 'INV-0106', 'SO-106'].map((reference) => ({
      id: reference,
      reference,
      date: '2026-10-01',
      outstanding: '10',
    })),
  },
  today: '2026-10-21',
};
/**
 * The source is null because "till" was named for cash and must not follow the payment to a bank.
 */
const BY_BANK = { method: 'bank', source_name: null };
const corrected = (said: string) => applyCommandCorrection(said, RECEIPT);

// The figure that is denied may stand before or after the right one, and a denied figure alone
// gives way to nothing. Words of scale multiply and add: "15 hazar 500" is 15 × 1000 + 500 =
// 15500. Commas may group as in 1,50,000, and 12.50 keeps its last zero because totals are text.
test.each([
  ['1500 nahi 2000', '2000'],
  ['1,500 nahi, 2,000 rupay', '2000'],
  ['nahi 1500 tha', '1500'],
  ['not 1500, 2000', '2000'],
  ['amount from 500 to 700', '700'],
  ['2500 karo', '2500'],
  ['1.5 lakh', '150000'],
  ['amount 1,50,000', '150000'],
  ['raqam 15 hazar 500', '15500'],
  ['change amount to 12.50', '12.50'],
  ['رقم ۲۵۰۰ کر دیں', '2500'],
  ['پندرہ سو نہیں دو ہزار', '2000'],
  ['1500 ki jagah 2000', '2000'],
  ['2000 by bank', '2000'],
])('the amount is put right: %s', (said, total) => {
  // The match is partial. A null date proves that no figure was taken for a day, but the payment
  // method is not compared, so the row with "by bank" vouches for the amount alone.
  expect(corrected(said)).toMatchObject({ command: { total, party_name: 'Kamrel', date: null } });
});

// A sentence is refused whole: "amount 5000, invoice 999" has a usable amount, yet the unknown
// invoice stops that too.
test.each([
  ['change amount to 0', 'amount as a figure'],
  ['amount -500', 'amount as a figure'],
  ['amount 500 or 600', 'amount as a figure'],
  ['amount 5000, invoice 999', 'No open document'],
  ['invoice 106', 'No open document'],
  ['change the date', 'corrected date'],
  ['not 1500', 'not understood'],
  ['not cash, credit', 'not understood'],
  ['theek hai', 'not understood'],
  [' ۔', 'Say or type'],
])('what is unclear changes nothing: %s', (said, reason) => {
  // The error has to be the sole content of the answer, so no half-changed command can come along
  // with it.
  expect(corrected(said)).toEqual({ error: expect.toSatisfy((error) => String(error).includes(reason)) });
});

// A new name drops the entity and the document chosen for the old one, but keeps the source of the
// money. A new method does the reverse, and repeating "cash" drops nothing.
test.each([
  ['naam Quvan hai', { party_name: 'Quvan' }, { 'line:0': 'till' }],
  ['Kamrel nahi, Al Noor Mills', { party_name: 'Al Noor Mills' }, { 'line:0': 'till' }],
  ['not cash, bank transfer', { payment_method: 'bank', settlement: BY_BANK }, { entity: 'kamrel', document: 'd1' }],
  ['نقد نہیں، بینک', { payment_method: 'bank', settlement: BY_BANK }, { entity: 'kamrel', document: 'd1' }],
  ['cash mein', { payment_method: 'cash' }, RECEIPT.selections],
  ['bank, invoice 105', { payment_method: 'cash' }, { ...RECEIPT.selections, document: 'INV-0105' }],
  ['inv-0106 kal', { date: null }, { ...RECEIPT.selections, document: 'INV-0106' }],
  ['keep on account', {}, { ...RECEIPT.selections, document: 'on_account' }],
  ['kal ki date', { date: '2026-10-20', total: '1500' }, RECEIPT.selections],
  ['amount 5000 date 2026-10-02', { date: '2026-10-02', total: '5000' }, RECEIPT.selections],
])('a correction changes what was said, and the records that hung on it: %s', (said, command, selections) => {
  expect(corrected(said)).toMatchObject({ command, selections });
  // The partial match above would let a stale selection pass, such as "line:0" after a change to
  // bank, so the keys are compared exactly, in their order.
  expect(Object.keys((corrected(said) as { selections: object }).selections)).toEqual(Object.keys(selections));
});

/**
 * The terms are spread last and so replace any field of the draft. The one line comes to 2 × 100 =
 * 200, a figure that is written nowhere unless a total is passed.
 */
const sale = (terms: object) => ({
  ...RECEIPT,
  review: { workflow: WORKFLOWS['sale.create'] },
  command: {
    ...blankCommand('sale.create'),
    payment_method: 'cash' as const,
    settlement: RECEIPT.command.settlement,
    lines: [{ ...blankCommandLine(), item_name: 'rice', quantity: '2', unit_price: '100' }],
    ...terms,
  },
});

// The denied figure decides the field: 100 is the price, 2 the number, and 200 the sum, given or
// worked out. A corrected sum is shared out again, 180 / 2 = 90 for one.
test.each([
  ['100 nahi 90', null, { total: null, lines: [{ unit_price: '90' }] }],
  ['200 nahi 180', '200', { total: '180', lines: [{ unit_price: '90' }] }],
  ['200 nahi 180', null, { total: '180', lines: [{ unit_price: '90' }] }],
  ['2 nahi 3', null, { total: null, lines: [{ quantity: '3', unit_price: '100' }] }],
])('the amount of goods may be their number, or the price of one: %s', (said, total, command) => {
  expect(applyCommandCorrection(said, sale({ total }))).toMatchObject({ command });
});

test('a figure that stands nowhere in the draft corrects none of its goods', () => {
  // 7 is neither the quantity 2, the price 100 nor their product 200.
  expect(applyCommandCorrection('7 nahi 8', sale({}))).toHaveProperty('error');
});

// "not cash, credit" is refused for the receipt above, but a sale can be left unpaid.
test.each(['not cash, credit', 'cash nahi udhaar', 'نقد نہیں، ادھار', 'on account'])(
  'what was sold is owed, and nothing of it lies in the bank: %s',
  (said) => {
    const command = { payment_method: 'credit', settlement: null, paid: null };
    // The draft starts with 50 paid and the till as source, so both must be cleared, not merely be
    // absent.
    expect(applyCommandCorrection(said, sale({ paid: '50' }))).toMatchObject({ command });
  },
);
