/*
 * Checks how money received or paid out is spread over open documents, posted and refused. Most
 * tests start from openLedger, whose customer owes 8,000 in three sales, and post payments that
 * vary the terms in receipt. What a payment settles depends on those before it, so the order of
 * calls within a test matters. The helpers settled and codeOf both post for real: one returns the
 * allocations, the other the outcome, and codeOf checks that a refusal left the row counts alone.
 */
import { expect, test } from 'vitest';
import { insert } from '../../../packages/database/insert.ts';
import type { LocalDatabase } from '../../../packages/database/local-database.ts';
import { offlinePayment, type PaymentToPost } from '../../../packages/database/posting/payment.ts';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import { idOf, SHOP } from '../book.ts';
import { DAY, entriesOf, openTill, payloadOf, rowCounts } from './till.ts';

const id = idOf('paid');
const receipt = { id, partyId: idOf('buyer'), paymentDate: DAY, amountMinor: 6_000 };

/** A shop whose customer owes 3,000, 4,000 and 1,000, the oldest first. */
function openLedger(): LocalDatabase {
  const book = openTill();
  // The sales are entered newest date first, so the order of entry is not the order in which they
  // fall due.
  const sell = (name: string, saleDate: string, unitPriceMinor: number, time: string) => {
    offlineSale(book, {
      id: idOf(name),
      saleDate,
      customerId: idOf('buyer'),
      items: [{ productId: idOf('tea'), qty: 1, unitPriceMinor }],
    });
    // The time is set by hand because sales made in a loop this fast could share a timestamp,
    // which would leave two sales of one day without a clear order.
    book.db.run('UPDATE sales SET created_at = ? WHERE id = ?', [`2026-02-01T${time}Z`, idOf(name)]);
  };
  sell('s3', '2026-02-01', 1_000, '09:00');
  // Of one day, the second one made has the lower id.
  sell('s2', '2026-01-05', 3_000, '10:00');
  sell('s1', '2026-01-05', 4_000, '11:00');
  return book;
}

/**
 * Gives 'paid' or the code of the error. The count after a failure shows that neither payment,
 * entry nor operation was left behind.
 */
const codeOf = (book: LocalDatabase, input: PaymentToPost) => {
  const before = rowCounts(book);
  try {
    offlinePayment(book, input);
    return 'paid';
  } catch (error) {
    expect(rowCounts(book)).toEqual(before);
    return (error as { code?: string }).code;
  }
};

/**
 * Posts the payment and returns pairs of sale and amount, in the order in which they were settled.
 */
const settled = (book: LocalDatabase, input: PaymentToPost) =>
  payloadOf(offlinePayment(book, input)).allocations.map(
    ({ sale_id, amount_minor }: { sale_id: string; amount_minor: number }) => [sale_id, amount_minor],
  );

test('a receipt settles the oldest sales first, and the whole of it is posted', () => {
  const book = openLedger();
  // Of the 6,000, the first sale takes its 3,000 and the second gets the other 3,000 of its 4,000.
  expect(settled(book, receipt)).toEqual([
    [idOf('s2'), 3_000],
    [idOf('s1'), 3_000],
  ]);
  // 1,000 is still owed on the second sale and 1,000 on the third, so 1,000 of this payment
  // settles nothing.
  expect(settled(book, { ...receipt, id: idOf('rest'), amountMinor: 3_000, method: 'bank' })).toEqual([
    [idOf('s1'), 1_000],
    [idOf('s3'), 1_000],
  ]);
  // All 3,000 are posted to the party, including the 1,000 without a sale, so that it stays to the
  // customer's credit.
  expect(entriesOf(book, idOf('rest'))).toEqual([['1010: 3000', '1100 of the party: -3000']]);
  expect(settled(book, { ...receipt, id: idOf('more') })).toEqual([]);
});

test('nothing is owed on void and deleted sales, and deleted payments settled nothing', () => {
  const book = openLedger();
  offlinePayment(book, { ...receipt, id: idOf('gone'), saleId: idOf('s3'), amountMinor: 1_000 });
  // Changes all payments of the book, so it has to come before the receipt at the end of the test.
  book.db.run("UPDATE payments SET sync_state = 'deleted'");
  book.db.run("UPDATE sales SET status = 'void' WHERE id = ?", [idOf('s1')]);
  book.db.run("UPDATE sales SET sync_state = 'deleted' WHERE id = ?", [idOf('s2')]);
  // Even 1 is too much for a void sale, as nothing is owed on it.
  expect(codeOf(book, { ...receipt, saleId: idOf('s1'), amountMinor: 1 })).toBe('OVER_ALLOCATED_DOCUMENT');
  // The third sale owes its 1,000 again because the payment that settled it is deleted. The other
  // 5,000 find no sale to settle.
  expect(settled(book, receipt)).toEqual([[idOf('s3'), 1_000]]);
});

test('a payment is told by its terms: repeated it is one, with others it is refused', () => {
  const book = openLedger();
  // The spaces around the reference are dropped before terms are compared, so the trimmed form
  // below counts as the same payment.
  const operation = offlinePayment(book, { ...receipt, reference: ' Cheque 7 ' });
  const after = rowCounts(book);
  expect(offlinePayment(book, { ...receipt, reference: 'Cheque 7' })).toMatchObject({ op_id: operation.op_id });
  expect(codeOf(book, { ...receipt, amountMinor: 5_999 })).toBe('IDEMPOTENCY_CONFLICT');
  book.acknowledge(operation.op_id);
  // Once acknowledged, the operation has left the outbox. The repeat is answered as replayed and
  // is not queued again; the three rows that remain are those of the sales.
  expect(offlinePayment(book, { ...receipt, reference: 'Cheque 7' }).last_error).toBe('replayed');
  expect(rowCounts(book)).toEqual({ ...after, sync_outbox: 3 });

  // Without the stored terms, a repeat cannot be compared with the first payment, so it is refused
  // even though the id is known.
  book.db.run('UPDATE payments SET request_intent = NULL');
  expect(codeOf(book, receipt)).toBe('HISTORICAL_INTENT_UNVERIFIED');
});

test('a payment can name its one document, or none at all', () => {
  const book = openLedger();
  // Leaves out the party, which must then be taken from the sale.
  const { partyId: _, ...anyone } = receipt;
  const named = payloadOf(offlinePayment(book, { ...anyone, saleId: idOf('s2'), amountMinor: 1_500 }));
  expect(named).toMatchObject({ party_id: idOf('buyer'), allocation_policy: 'named', reference: null });
  // After the 1,500 above, 1,500 of the 3,000 is still owed, so 2,501 is too much.
  expect(codeOf(book, { ...anyone, id: idOf('over'), saleId: idOf('s2'), amountMinor: 2_501 })).toBe(
    'OVER_ALLOCATED_DOCUMENT',
  );
  // Sales are open, but the policy keeps this receipt from settling them.
  const advance = offlinePayment(book, { ...receipt, id: idOf('adv'), allocationPolicy: 'none' });
  expect(payloadOf(advance)).toMatchObject({ allocation_policy: 'none', allocations: [] });
});

test('a supplier is paid from the bank, against the oldest purchase', () => {
  const book = openTill();
  insert(book.db, 'purchases', {
    id: idOf('bill'),
    tenant_id: SHOP,
    bill_no: 'BILL-1',
    supplier_id: idOf('mill'),
    warehouse_id: idOf('store'),
    purchase_date: DAY,
    total_minor: 900,
    currency: 'PKR',
    created_at: DAY,
  });
  const payment = { id, direction: 'disbursement', partyId: idOf('mill'), method: 'bank', amountMinor: 900 } as const;
  expect(payloadOf(offlinePayment(book, payment)).allocations).toEqual([
    { purchase_id: idOf('bill'), amount_minor: 900 },
  ]);
  // The mirror of a receipt: the supplier's account is debited and the bank credited.
  expect(entriesOf(book, id)).toEqual([['2000 of the party: 900', '1010: -900']]);
  expect(book.db.get('SELECT payment_no FROM payments')?.payment_no).toMatch(/^PAY-LOCAL-/);
});

test('money comes from heads that hold money', () => {
  const book = openTill();
  // Each account has its own payment id, so no call is a repeat of another. After a refusal the id
  // can be used again, as 1500 does below.
  const from = (code: string) => codeOf(book, { ...receipt, id: idOf(`f${code}`), cashAccountId: idOf(code) });
  expect([from('1100'), from('4000'), from('1500')]).toEqual(Array(3).fill('BAD_PAYMENT_SOURCE'));
  // An account under the cash account counts as holding money, although by itself 1500 was refused
  // above.
  book.db.run('UPDATE accounts SET parent_id = ? WHERE id = ?', [idOf('1000'), idOf('1500')]);
  expect(from('1500')).toBe('paid');
  // The server has posted cash flow to it.
  insert(book.db, 'journal_aging_context', {
    entry_id: idOf('entry'),
    tenant_id: SHOP,
    context: JSON.stringify({ cash_flow_sources: { cashAccountCodes: ['1300'] } }),
  });
  expect(from('1300')).toBe('paid');
  // The cash account itself is refused once it is not active.
  book.db.run("UPDATE accounts SET active = 0 WHERE code = '1000'");
  expect(from('1000')).toBe('BAD_PAYMENT_SOURCE');
});

// Each row changes a good receipt. An amount given as text is refused, not converted. The supplier
// is refused for different reasons: with a sale, because the sale is the buyer's, and without one,
// because it is no party to receive money from.
test.each<[string, Record<string, unknown>]>([
  ['BAD_DIRECTION', { direction: 'refund' }],
  ['BAD_ALLOCATION', { allocationPolicy: 'newest' }],
  ['BAD_AMOUNT', { amountMinor: '100' }],
  ['BAD_AMOUNT', { amountMinor: 0 }],
  ['IDENTITY_COLLISION', { saleId: id }],
  ['BAD_PAYMENT_SOURCE', { method: 'card' }],
  ['BAD_REFERENCE', { reference: 'x'.repeat(201) }],
  ['BAD_ALLOCATION', { direction: 'disbursement', saleId: idOf('s1') }],
  ['BAD_ALLOCATION', { saleId: idOf('s1'), partyId: idOf('mill') }],
  ['BAD_ALLOCATION', { saleId: idOf('s9') }],
  ['MISSING_PARTY', { partyId: idOf('mill') }],
  ['MISSING_PARTY', { partyId: undefined }],
])('%s: nothing is written (%#)', (code, change) => {
  expect(codeOf(openLedger(), { ...receipt, ...change } as PaymentToPost)).toBe(code);
});
