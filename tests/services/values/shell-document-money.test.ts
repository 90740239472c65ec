/*
 * Checks how amounts and quantities become exact integers, how stored amounts become minor units,
 * and what a refused write reports. The document readers throw when a value cannot be read
 * exactly, while the converter for stored amounts rounds or returns null. One money object, built
 * on the shared currency and money modules, serves both; the converter finds it through a global
 * that is removed again after each test.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { getCurrency } from '../../../packages/shared/currency.ts';
import { MoneyValue } from '../../../packages/shared/money.ts';
import { writeClient } from '../../../public/services/forms/shell-write-client.ts';
import { documentMoney } from '../../../public/services/values/shell-document-money.ts';
import { installToMinor } from '../../../public/services/values/shell-to-minor.ts';
import { createMoney } from '../../../public/shared/money.ts';
import type { ShellSettings } from '../../../public/shared/shell-records.ts';

afterEach(() => void vi.unstubAllGlobals());

const money = createMoney({ engine: () => ({ getCurrency, Money: MoneyValue }), identities: () => [] });
const { amount, document, line, major, positiveQuantity, quantity, quantityText, signedQuantity, whole } =
  documentMoney;

test('documents are read exactly', () => {
  expect([major('12.3', money, 'PKR'), major(12.5, money, 'PKR')]).toEqual([1230n, 1250n]);
  expect([whole('-7'), whole(7), whole(7n)]).toEqual([-7n, 7n, 7n]);
  // Quantities count in ten-thousandths, so 2.5 is 25,000.
  expect([signedQuantity('-2.5'), signedQuantity(-2.5), quantity('3')]).toEqual([-25_000n, -25_000n, 30_000n]);
  expect([15_000n, 10_000n, 0n, -2500n].map(quantityText)).toEqual(['1.5', '1', '0', '-0.25']);
  expect(positiveQuantity('2.50')).toBe('2.5');
  // Plain numbers get their thousands grouped. Words and text that is already grouped come back
  // unchanged.
  expect(['10820.00', '-1234567', 'Unavailable', '1,250'].map(amount)).toEqual([
    '10,820.00',
    '-1,234,567',
    'Unavailable',
    '1,250',
  ]);
  // The minor amount wins over the major one: 250, not 100. The major amount is used only when the
  // minor field is absent, as in the next check.
  expect(document({ dt: '2026-03-02', amt: '1.00', amtm: '250' }, 'amtm', 'amt', money, 'PKR')).toBe(250n);
  expect(document({ amt: '1.00' }, 'amtm', 'amt', money, 'PKR')).toBe(100n);
});

test('a line has the server’s figures once it is posted, and its own before', () => {
  // Text and number of the quantity differ on purpose: the text, 1.5, is used and not 9. Before
  // posting, revenue is 1.5 × 3.33 = 4.995, rounded to 500, and cost is 1.5 × 2 = 300. Once
  // posted, the recorded 480 and 2.50 replace both.
  const own = { q: 9, qText: '1.5', r: '3.33', k: 2, revm: '480', cogs: '2.50' };
  expect(line(own, money, 'PKR', false)).toEqual({ quantity: 15_000n, revenue: 500n, cost: 300n });
  expect(line(own, money, 'PKR', true)).toEqual({ quantity: 15_000n, revenue: 480n, cost: 250n });
});

// The sentence is both the title and the expected error. A minor amount that is present but null
// throws and does not fall back to the major one. A plain quantity takes no sign, and 1e15 is
// refused because its ten-thousandths are beyond what a number holds exactly.
test.each([
  ['Document amount exceeds its currency precision', () => major('12.345', money, 'PKR')],
  ['Document amount is unavailable', () => major(undefined, money, 'PKR')],
  ['Exact document money is unavailable', () => document({ amt: '1.00', amtm: null }, 'amtm', 'amt', money, 'PKR')],
  ['Document currency scale differs', () => document({ dt: '2001-01-01', amtm: '1' }, 'amtm', 'amt', money, 'ISK')],
  ['Document quantity must have at most four decimals', () => quantity('1.')],
  ['Document quantity must have at most four decimals', () => quantity('.5')],
  ['Document quantity must have at most four decimals', () => quantity('-1')],
  ['Legacy quantity is unsafe', () => quantity(1e15)],
  ['Document line quantity must be positive', () => positiveQuantity('0.0000')],
])('%s', (sentence, read) => {
  expect(read).toThrow(sentence);
});

// Halves round away from zero: 0.005 gives 1 and -0.005 gives -1. 90071992547409.92 would be
// 9007199254740992, one more than the largest safe integer, so it gives null. An undefined amount
// counts as 0 even in an unknown currency.
test.each([
  ['PKR', '1,250.50', 125_050],
  ['PKR', 0.005, 1],
  ['PKR', '-0.005', -1],
  ['PKR', '0.0049', 0],
  ['JPY', '12.5', 13],
  ['PKR', '12,50', null],
  ['PKR', 1e21, null],
  ['PKR', Number.POSITIVE_INFINITY, null],
  ['PKR', '90071992547409.92', null],
  ['PKR', ' ', 0],
  ['???', undefined, 0],
  ['???', '', null],
])('%s: the stored amount %s is %s minor units', (cur, stored, minor) => {
  vi.stubGlobal('Money', money);
  // This global is not a stub, so unstubbing would leave it behind. Removing it makes each row
  // install the converter anew, with the money set just above.
  Reflect.deleteProperty(globalThis, 'DodevaVhellToMinor');
  expect(installToMinor().create({ S: { cur } as ShellSettings })(stored)).toBe(minor);
});

// The message comes from the error field of a JSON body, else from the raw body, else from the
// status when the body is empty.
test.each([
  [409, '{"error":"The period is closed"}', 'The period is closed'],
  [500, '', 'HTTP 500'],
  [502, '<h1>Bad gateway</h1>', '<h1>Bad gateway</h1>'],
])('a write refused with %i says "%s"', async (status, body, message) => {
  const fetch = vi.fn(async () => new Response(body, { status }));
  const needs = {
    uploader: undefined,
    context: () => ({ tenantId: 'shop' }),
    url: (path: string) => `/api${path}`,
    fetch,
    announce: (answer: object) => answer,
  };
  await expect(writeClient.post(needs, '/bills', {})).rejects.toMatchObject({ message, status });
  // The address passes through url(), and the header names the business the write was meant for.
  expect(fetch).toHaveBeenCalledWith(
    '/api/bills',
    expect.objectContaining({ headers: expect.objectContaining({ 'X-Expected-Tenant': 'shop' }) }),
  );
});
