/*
 * Checks which invoices can take a payment, whether a saved recurring schedule matches what was
 * sent, what commitments cost per month, and whether a job or booking is the selected one. Good
 * answers are changed one case at a time and either read or refused with an exact sentence.
 * Amounts are turned into minor units by currency, so PKR is installed before the tests, and the
 * helpers that build lines are called from inside them.
 */
import { beforeAll, describe, expect, test } from 'vitest';
import { receivablePaymentOptions, receivePaymentAmount } from '../../../public/services/receivable-payment-options.ts';
import {
  confirmRecurringTerms,
  type RecurringBody,
  recurringDay,
  recurringDetail,
  recurringLine,
  recurringList,
} from '../../../public/services/recurring-billing-values.ts';
import { recurringCommitments } from '../../../public/services/recurring-values.ts';
import { readServiceRecord } from '../../../public/services/service-record-contract.ts';
import { installPageMoney, moneyIn } from '../../shared/money/fixture.ts';
import { digest, id } from '../recovery/submission-results/answers.ts';
import { booking, commitment, job, sale, schedule, scheduleDetail } from './good-answers.ts';
import { type Refused, refusal } from './refusal.ts';

beforeAll(() => {
  installPageMoney('PKR');
});

const UNAVAILABLE = 'This schedule can’t be shown. Open it again.';

describe('open invoices', () => {
  test('are offered while something is due', () => {
    // The numeric id would be refused on an invoice that is open, but a void one is left out
    // before its identity is checked.
    const unread = { ...sale, id: 5, status: 'void' };
    const settled = { ...sale, id: id('4'), paid_exact: '120.00', balance: '0.00' };
    // No customer at all is a walk-in sale, whereas a customer with an empty name is refused.
    // Without a sale date, asOf stays undefined.
    const walkIn = { ...sale, id: id('5'), customer_id: null, customer_name: null, sale_date: null };
    expect(receivablePaymentOptions([unread, sale, settled, walkIn])).toEqual([
      {
        id: id('1'),
        invoiceNo: 'INV-1',
        currency: 'PKR',
        due: '100.00',
        asOf: '2026-03-02',
        customerName: 'Ayesha',
      },
      expect.objectContaining({ asOf: undefined, customerName: 'Walk-in' }),
    ]);
    expect(receivePaymentAmount(' 12.50 ', 'PKR')).toBe('12.50');
  });

  test.each<Refused>([
    ['Unpaid invoice data is unavailable', () => receivablePaymentOptions({ data: [] })],
    ['Invoice details are incomplete', () => receivablePaymentOptions([null])],
    ['Invoice identity or currency is unavailable', () => receivablePaymentOptions([sale, sale])],
    ['Invoice status is unavailable', () => receivablePaymentOptions([{ ...sale, status: 'open' }])],
    ['Customer identity is unavailable', () => receivablePaymentOptions([{ ...sale, customer_name: '' }])],
    ['Payment amount has more decimals than its currency', () => receivePaymentAmount('12.505', 'PKR')],
    ['Enter an amount greater than zero', () => receivePaymentAmount('0', 'PKR')],
    ['Enter a payment amount', () => receivePaymentAmount(12, 'PKR')],
    ['Required financial amount is unavailable', () => receivePaymentAmount('1e3', 'PKR')],
  ])('%s', (sentence, read) => {
    expect(refusal(read)?.message).toBe(sentence);
  });
});

describe('a recurring schedule', () => {
  const [savedLine] = scheduleDetail.items;
  // The unit price is in minor units: '5' is the 0.05 that the body sends for Garden. The saved
  // lines are Cleaning, then Garden, and the sent ones the other way round, so the match cannot go
  // by position.
  const other = { ...savedLine, id: id('8'), description: 'Garden', unit_price_minor: '5' };
  const line = (description: string, unit_price: string) =>
    recurringLine(
      { description, quantity: '2', unit_price, account_id: id('3'), tax_percent: ' 017.0 ', discount_percent: '0' },
      'PKR',
    );
  // A function, so the lines are built when a test asks for them, after the page money is
  // installed, and each case gets its own body.
  const body = (): RecurringBody => ({
    invoice_number_template: 'R-{n}',
    party_id: id('2'),
    currency: 'PKR',
    recurrence_type: 'monthly',
    start_date: '2026-03-01',
    due_days_offset: 30,
    notes: '',
    items: [line(' Garden ', '0.05'), line('Cleaning', '1500.00')],
  });
  // The first argument changes the saved schedule and the second the sent terms. The saved side is
  // read by recurringDetail before it is compared, and a refusal may come from either step, so the
  // shared sentence does not tell which.
  const confirm = (change: object, sent: object = {}) =>
    confirmRecurringTerms(
      recurringDetail({ ...scheduleDetail, items: [savedLine, other], ...change }, 'invoices', id('1')),
      { ...body(), ...sent },
      'invoices',
    );

  test('is saved when its terms are the sent ones, whatever the order of the lines', () => {
    expect(Object.keys(line('Cleaning', '1'))).toEqual([
      'description',
      'quantity',
      'unit_price',
      'account_id',
      'tax_percent',
      'discount_percent',
      'price_mode',
    ]);
    expect(confirm({ start_date: '2026-03-01T00:00:00Z' }).id).toBe(id('1'));
    expect(confirm({ end_date: '2027-03-01T00:00:00Z' }, { end_date: '2027-03-01' }).id).toBe(id('1'));
    // An impossible next date does not stop the list from being read, and the very same array is
    // handed back. recurringDay cuts at the T, so a space between day and hour gives null.
    const rows = [{ ...schedule, next_generation_date: '2025-13-45' }];
    expect(recurringList(rows, 'invoices')).toBe(rows);
    expect([recurringDay('2026-03-01T10'), recurringDay('2026-03-01 10'), recurringDay(null)]).toEqual([
      '2026-03-01',
      null,
      null,
    ]);
  });

  // Repeating the saved line keeps the count at two, but then Garden has no match. A price of
  // '0150000' is refused for its leading zero even though its value is 150000, the sent 1500.00.
  // The cast lets an unknown kind past the type check, and it is refused even with an empty list.
  test.each<Refused>([
    [UNAVAILABLE, () => confirm({ items: [savedLine, savedLine] })],
    [UNAVAILABLE, () => confirm({ items: [savedLine] })],
    [UNAVAILABLE, () => confirm({ items: [{ ...savedLine, unit_price_minor: '0150000' }, other] })],
    [UNAVAILABLE, () => confirm({ notes: 'Call first' })],
    [UNAVAILABLE, () => confirm({ end_date: '2027-03-01' })],
    [UNAVAILABLE, () => confirm({ revision: digest('A') })],
    [UNAVAILABLE, () => confirm({ due_days_offset: 366 })],
    [UNAVAILABLE, () => recurringList([schedule], 'bills')],
    [UNAVAILABLE, () => recurringList([], 'orders' as 'bills')],
    [UNAVAILABLE, () => recurringList([{ ...schedule, generation_count: -1 }], 'invoices')],
    ['Choose an account and describe each line.', () => line(' ', '1')],
    ['PKR has 2 decimal places', () => line('Cleaning', '1.005')],
    [
      'Enter each tax and discount percentage explicitly.',
      () => recurringLine({ ...savedLine, unit_price: '1', discount_percent: '' }, 'PKR'),
    ],
  ])('%s', (sentence, read) => {
    expect(refusal(read)?.message).toBe(sentence);
  });
});

describe('monthly commitments', () => {
  const monthly = (...changes: object[]) =>
    recurringCommitments(
      changes.map((change) => ({ ...commitment, ...change })),
      moneyIn('PKR'),
    );

  test('are added up by currency', () => {
    // The expected sums fit an amount of 100.00, or 10000 minor units: weekly is 10000 × 4.33 =
    // 43300 and quarterly 10000 / 3 = 3333. Yearly is 100000 / 12 = 8333. Each is rounded before
    // it is added, since rounding the sum of the exact shares would give one unit more. JPY has no
    // decimals, so 1000 stays 1000, and the paused schedule adds nothing.
    const total = monthly(
      { frequency: 'Weekly' },
      { currency: 'JPY', amount: '1000' },
      { frequency: 'Quarterly' },
      { amount: '1000.00', frequency: 'Yearly' },
      { status: 'paused' },
    );
    expect([...total]).toEqual([
      ['PKR', 43300n + 3333n + 8333n],
      ['JPY', 1000n],
    ]);
  });

  // A paused schedule is left out of the sum but is still checked, so an unknown frequency is
  // refused there too.
  test.each<Refused>([
    ['A recurring schedule amount or currency is unavailable', () => monthly({ amount: '1.005' })],
    ['A recurring schedule amount or currency is unavailable', () => monthly({ amount: '-1' })],
    ['A recurring schedule requires a positive amount', () => monthly({ amount: '0.00' })],
    ['A recurring schedule frequency is unavailable', () => monthly({ frequency: 'Daily', status: 'paused' })],
  ])('%s', (sentence, read) => {
    expect(refusal(read)?.message).toBe(sentence);
  });
});

describe('a service record', () => {
  const jobWith = (change: object) => readServiceRecord({ ...job, ...change }, id('1'), false);
  const bookingWith = (change: object) => readServiceRecord({ ...booking, ...change }, id('1'), true);

  test('may allow nothing, have no lines and no sale', () => {
    expect(jobWith({ allowed_actions: [], lines: [], sale_id: null }).title).toBe('Repair');
    expect(readServiceRecord(booking, id('1'), true)).toBe(booking);
  });

  const unconfirmed = 'The actual selected service record identity, revision or status is unconfirmed.';
  // The third argument says whether a booking is expected, so a good booking read as a job is
  // unconfirmed. Permissions may be empty but not unknown or repeated. A booking that ends at the
  // moment it starts has no length and is refused, and so is a job line with a quantity of zero,
  // although a job without lines is fine.
  test.each<Refused>([
    [unconfirmed, () => readServiceRecord(job, id('2'), false)],
    [unconfirmed, () => readServiceRecord(booking, id('1'), false)],
    ['The actual linked sale identity is unavailable.', () => jobWith({ sale_id: 'S-1' })],
    ['Current service record permissions are unavailable.', () => jobWith({ allowed_actions: ['cancel'] })],
    [
      'Current service record permissions are unavailable.',
      () => jobWith({ allowed_actions: ['complete', 'complete'] }),
    ],
    ['The actual booking time range is unavailable.', () => bookingWith({ ends_at: booking.starts_at })],
    ['The actual booking time range is unavailable.', () => bookingWith({ ends_at: '2026-03-02T11:00:00Z' })],
    [
      'The actual saved job lines or currency are unavailable.',
      () => jobWith({ lines: [{ ...job.lines[0], quantity_exact: '0.0000' }] }),
    ],
  ])('%s', (sentence, read) => {
    expect(refusal(read)?.message).toBe(sentence);
  });
});
