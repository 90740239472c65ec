/*
 * Checks how bills and invoices are read, how drafts are turned into request bodies, and how the
 * answer to a write is confirmed. Good records are spread with one change at a time, so a refusal
 * can be traced to that change. Confirmations need what was known before the write: a record is
 * read first, and the answer is then compared with it or with the reviewed draft. Bills and
 * invoices follow similar but not equal rules, and the tables record where they differ.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import {
  billDraftSourceBody,
  billMoneyInput,
  confirmBillPayment,
  confirmBillReversed,
  confirmBillUpdated,
  readBillDetail,
  readBillList,
  readBillSummary,
} from '../../../public/services/bill-values.ts';
import {
  confirmInvoicePayment,
  invoiceDraftBody,
  invoiceMoneyInput,
  invoicePercent,
  readInvoiceDetail,
  readInvoiceList,
  readInvoiceSummary,
} from '../../../public/services/invoice-values.ts';
import { installPageMoney } from '../../shared/money/fixture.ts';
import { id } from '../recovery/submission-results/answers.ts';
import { bill, billDraft, invoice, invoiceDraft } from './good-answers.ts';
import { type Refused, refusal } from './refusal.ts';

beforeAll(() => {
  installPageMoney('PKR');
});

const A = id('1');
const [billLine] = billDraft.lines;
const [invoiceLine] = invoiceDraft.lines;
/**
 * The draft is cut down to a single line carrying the change; `invoiceWith` does the same for
 * invoices. Both ask for the identity `A`, so the refusal comes from the line and not from the
 * record's id.
 */
const billWith = (change: object) => readBillDetail({ ...billDraft, lines: [{ ...billLine, ...change }] }, A);
const invoiceWith = (change: object) =>
  readInvoiceDetail({ ...invoiceDraft, lines: [{ ...invoiceLine, ...change }] }, A);

describe('one record', () => {
  test('is read under any of its names and keeps its texts and unknown fields', () => {
    // Takes the usual names out of the bill, so that the identity, number and date can be sent
    // under other names below.
    const { id: billId, bill_number: billNumber, issue_date: _, due_date: __, ...rest } = bill;
    // The date comes with a time, which is cut off to '2026-03-02'. `total_exact` stands beside
    // the `total` that `rest` still holds; they agree in value, and the text '120.0' is the one
    // that is kept. `revision` is unknown to the reader and must survive.
    const sent = { ...rest, billId, billNumber, billDate: '2026-03-02T09:00:00Z', total_exact: '120.0', revision: 3 };
    const read = readBillSummary(sent, A);
    expect(read).toEqual({
      ...sent,
      id: A,
      bill_number: 'B-1',
      date: '2026-03-02',
      total: '120.0',
      due_date: null,
    });
    // A record that was read can be read again without change, so callers may pass a result back
    // in.
    expect(readBillSummary(read)).toEqual(read);
    // The spaces around the number stay: a blank text is refused as an identity, but a good one
    // isn't trimmed.
    expect(readBillSummary({ ...bill, bill_number: ' B-1 ' }).bill_number).toBe(' B-1 ');
    expect(readInvoiceSummary({ ...invoice, notes: null }).notes).toBeNull();
    // The year 0000 passes for a bill, while the same date on an invoice is refused in the table
    // below.
    expect(readBillSummary({ ...bill, issue_date: '0000-01-01' }).date).toBe('0000-01-01');
  });

  // Two names for one value must agree: a `total` of null beside a `total_exact` of '120' is a
  // mismatch, not a gap to fill. Percentages differ by field: a tax of '100.0001' fails on its
  // range, a discount of '1.005' on its third decimal.
  test.each<Refused>([
    ['Bill data is unavailable', () => readBillSummary([bill])],
    ['Bill source field is unavailable', () => readBillSummary({ ...bill, total: undefined })],
    ['Bill source aliases do not match', () => readBillSummary({ ...bill, total_exact: '120', total: null })],
    ['Bill source aliases do not match', () => readBillSummary({ ...bill, billNumber: 'B-2' })],
    ['Bill identity is unavailable', () => readBillSummary({ ...bill, party_id: ' ' })],
    ['Bill metadata is unavailable', () => readBillSummary({ ...bill, po_reference: 7 })],
    ['The selected bill identity does not match', () => readBillSummary(bill, id('9'))],
    ['Bill currency or status is unavailable', () => readBillSummary({ ...bill, status: 'sent' })],
    ['Bill amount is invalid', () => readBillSummary({ ...bill, amount_paid: '-20.00' })],
    ['Bill totals do not reconcile', () => readBillSummary({ ...bill, amount_due: '100.01' })],
    ['The selected invoice identity does not match', () => readInvoiceSummary(invoice, id('9'))],
    ['Invoice source field is unavailable', () => readInvoiceSummary({ ...invoice, due_date: null })],
    ['Invoice date is unavailable', () => readInvoiceSummary({ ...invoice, issue_date: '0000-01-01' })],
    ['Invoice notes are unavailable', () => readInvoiceSummary({ ...invoice, notes: undefined })],
    ['Bill lines are unavailable', () => readBillDetail({ ...bill, lines: [] }, A)],
    ['Bill line source is incomplete', () => billWith({ tax_code: '' })],
    ['Bill percentage source is incomplete', () => billWith({ discountPercent: '100.01' })],
    ['Bill percentage source is incomplete', () => billWith({ taxPercent: null })],
    ['Invoice identity is unavailable', () => invoiceWith({ description: '  ' })],
    ['Invoice quantity is unavailable', () => invoiceWith({ quantity: 2 })],
    ['Invoice percentage source is unavailable', () => invoiceWith({ taxPercent: null })],
    ['Enter a percentage from 0 to 100', () => invoiceWith({ taxPercent: '100.0001' })],
    ['Enter a percentage from 0 to 100 with up to 2 decimal places', () => invoiceWith({ discountPercent: '1.005' })],
  ])('%s', (sentence, read) => {
    // The code marks the failure as a bad answer from the server, so it is checked together with
    // the sentence.
    expect(refusal(read)).toMatchObject({ message: sentence, code: 'INVALID_RESPONSE' });
  });

  test('passes the refusals of amounts and quantities on as they are', () => {
    // PKR has two decimals here, so the third one of '120.001' is refused. That refusal comes
    // through without the code 'INVALID_RESPONSE' that the cases above carry.
    const tooFine = refusal(() => readBillSummary({ ...bill, total: '120.001' }));
    expect(tooFine?.message).toBe('Financial amount exceeds its currency precision');
    expect(tooFine?.code).toBeUndefined();
    expect(refusal(() => billWith({ quantity: '0' }))?.message).toBe('Enter a quantity above zero');
    // A bill line may have an empty description; an invoice line with a blank one is refused.
    expect(billWith({ description: '' }).lines[0]?.description).toBe('');
  });
});

describe('a list', () => {
  test('may come under two names that agree', () => {
    expect(readBillList([bill])).toEqual([readBillSummary(bill)]);
    // A name that holds null counts as not sent, so the other one supplies the list.
    expect(readInvoiceList({ rows: null, invoices: [invoice] })).toHaveLength(1);
    // Both names carry the same bill, and the result has one row, not two. The extra `revision`
    // doesn't break the match, but a known field does: '120.0' in place of the bill's own total
    // text is refused below.
    expect(readBillList({ rows: [bill], bills: [{ ...bill, revision: 4 }] })).toHaveLength(1);
  });

  test.each<Refused>([
    ['Bill list is unavailable', () => readBillList({ data: [] })],
    ['Bill data is unavailable', () => readBillList(null)],
    ['Bill identity is duplicated', () => readBillList([bill, bill])],
    ['Bill list aliases do not match', () => readBillList({ rows: [bill], bills: [{ ...bill, total: '120.0' }] })],
    ['Invoice list aliases do not match', () => readInvoiceList({ rows: [], invoices: [invoice] })],
  ])('%s', (sentence, read) => {
    expect(refusal(read)?.message).toBe(sentence);
  });

  test('tells the developer which value of which row was refused', () => {
    // The bad row comes second, so the expected place is `bills[1]`, counted from 0.
    const row = { ...bill, id: id('7'), amount_paid: 'none' };
    // The cause names the list, the row with its id, and then the names under which the value was
    // looked for, which the short sentence for the user leaves out.
    const cause = refusal(() => readBillList({ bills: [bill, row] }))?.cause;
    expect(String(cause)).toContain(`at bills[1] (${id('7')}) > amount_paid_exact / amount_paid / amountPaid`);
    expect(String(refusal(() => billWith({ account_id: 3 }))?.cause)).toContain('at lines[0] > account_id / accountId');
  });
});

describe('the answer to a write', () => {
  // `payment` is the identity that this write expects back; `earlier` stands for a reversal made
  // under another one.
  const [payment, earlier] = [id('3'), id('4')];
  const paid = { ...bill, paymentId: payment };

  test('proves it by value, not by text', () => {
    const draft = readBillDetail(billDraft, A);
    const body = billDraftSourceBody(draft);
    const [item] = body.items;
    // Tells the type checker that the line exists, and stops the test with a clear reason if the
    // draft ever loses it.
    if (!item) throw new Error('The draft has a line');
    // The same values written differently: '5.00' for 5 percent and '17.0' for 17. The update
    // still counts as saved, because the lines are compared by value. The 12000n in the next call
    // is 120.00 in minor units.
    const typed = { ...item, quantity: '2', unit_price: '60.00', discount_percent: '5.00', tax_percent: '17.0' };
    expect(confirmBillUpdated(billDraft, draft, { ...body, items: [typed] }, 12000n)).toEqual(draft);
    // An open field may be undefined or null in the answer and absent from the body; the three
    // mean the same, so no refusal is expected.
    const saved = { ...billDraft, due_date: undefined, po_reference: null };
    const { due_date: _, po_reference: __, ...open } = body;
    expect(refusal(() => confirmBillUpdated(saved, draft, open))).toBeUndefined();

    // Here the answer stays good and the reviewed body changes, so what was saved no longer fits
    // what was asked for.
    const changed = (change: object) => refusal(() => confirmBillUpdated(billDraft, draft, { ...body, ...change }));
    expect(changed({ items: [] })?.message).toBe('Saved bill does not match the reviewed draft');
    expect(changed({ items: [{ ...item, quantity: '3' }] })?.message).toBe(
      'Saved bill lines do not match the reviewed draft',
    );
  });

  test('holds for an invoice payment that waits for a manager', () => {
    const before = readInvoiceSummary(invoice);
    // The amounts are those from before the payment. That is right while a manager has yet to
    // approve it, so the answer passes with `pendingApproval` and is refused without it.
    const held = { ...invoice, status: 'sent', paymentId: payment };
    expect(confirmInvoicePayment({ ...held, pendingApproval: true }, before, payment)).toMatchObject(held);
    expect(refusal(() => confirmInvoicePayment(held, before, payment))?.message).toBe(
      'It isn’t known whether the payment was saved. Look at the invoice before you try again',
    );
  });

  test('holds for a reversal that was made before', () => {
    const before = readBillSummary(bill);
    // The `reversalId` isn't the one that was asked for. The answer counts when `already_reversed`
    // says that an earlier reversal did the work; `replayed` alone isn't enough.
    const reversed = { ...bill, status: 'void', replayed: true, reversalId: earlier };
    expect(confirmBillReversed({ ...reversed, already_reversed: true }, before, payment).status).toBe('void');
    expect(refusal(() => confirmBillReversed(reversed, before, payment))?.message).toBe(
      'Bill reversal is unconfirmed; review the actual bill before retrying',
    );
    // The payment's identity is right, but the amounts are unchanged from `before`, so the answer
    // doesn't prove that anything was paid.
    expect(refusal(() => confirmBillPayment({ ...paid, status: 'received' }, before, payment))?.message).toBe(
      'Bill payment is unconfirmed; review the actual bill before retrying',
    );
  });
});

// The whole text is compared, so the order of the keys matters and '60.0' keeps its zero. The head
// and the item are left open, because the two drafts end differently: 'SVC' is written out, and
// 'STD' is left out of the body.
test('the body of an invoice draft can be compared as text', () => {
  const item = `{"description":"Flour","quantity":"2","unit_price":"60.0","discount_percent":"5","tax_percent":"17","account_id":"${id('3')}"`;
  const head = `{"party_id":"${id('2')}","issue_date":"2026-03-02","due_date":"2026-04-02","notes":"Thanks","items":[`;
  expect(JSON.stringify(invoiceDraftBody(invoiceDraft))).toBe(`${head}${item},"tax_code":"SVC"}]}`);
  const standard = { ...invoiceDraft, lines: [{ ...invoiceLine, tax_code: 'STD' }] };
  expect(JSON.stringify(invoiceDraftBody(standard))).toBe(`${head}${item}}]}`);
});

test('typed amounts and percentages are checked, never rounded', () => {
  expect(billMoneyInput('  12.30 ', 'PKR', '2026-03-02')).toBe('12.30');
  // An invoice amount may be a whole number, which becomes '12'; the same number is refused for a
  // bill below, where text is required.
  expect(invoiceMoneyInput(12, 'PKR', '2026-03-02', true)).toBe('12');
  // The percentage is scaled to a whole bigint by its allowed decimals: 12.5 x 100 is 1250n with
  // the usual two, and 12.5 x 10000 is 125000n with four.
  expect([invoicePercent('12.5'), invoicePercent('12.5', 4), invoicePercent(100)]).toEqual([1250n, 125000n, 10000n]);
});

// Zero is refused in the cases that pass `true` as the last argument. In the percentage case the
// value 1 is in range, so it is the 3 decimal places that are turned down.
test.each<Refused>([
  ['Enter a dated exact bill amount', () => billMoneyInput(12, 'PKR', '2026-03-02')],
  ['Enter a dated exact bill amount', () => billMoneyInput('12', 'PKR', undefined as never)],
  ['Enter a dated exact bill amount', () => billMoneyInput('12', 'PKR', '')],
  ['Enter an amount greater than zero', () => billMoneyInput('0', 'PKR', '2026-03-02', true)],
  ['Bill amount is invalid', () => billMoneyInput('-1', 'PKR', '2026-03-02')],
  ['Financial amount exceeds its currency precision', () => billMoneyInput('12.345', 'PKR', '2026-03-02')],
  ['Invoice date is unavailable', () => invoiceMoneyInput('12', 'PKR', null)],
  ['Enter an amount greater than zero', () => invoiceMoneyInput('0.00', 'PKR', '2026-03-02', true)],
  ['Enter a percentage from 0 to 100 with up to 3 decimal places', () => invoicePercent('1', 3)],
])('%s', (sentence, read) => {
  expect(refusal(read)?.message).toBe(sentence);
});
