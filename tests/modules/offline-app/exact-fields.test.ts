// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { AmountRules } from '../../../public/modules/offline-app/exact-fields.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { openShell } from './shell.ts';

afterEach(() => void vi.unstubAllGlobals());

// Amounts are read in the smallest unit of the currency: 1,250.5 PKR has two places and gives
// 125,050, while 1.005 KWD has three and gives 1,005. Commas may group as 1,250 or as 1,25,000,
// but the last group needs three digits, so 1,25,00 and 12,50 are refused. An empty field is zero
// unless the rules require an amount or one above zero.
test.each<[currency: string, typed: string, read: bigint | string, rules?: AmountRules]>([
  ['PKR', '1,250.5', 125_050n],
  ['PKR', ' 7. ', 700n],
  ['PKR', '', 0n],
  ['PKR', '-0', 0n],
  ['PKR', '-5', -500n, { allowNegative: true }],
  ['PKR', '999999999999.99', 99_999_999_999_999n],
  ['PKR', '1,25,000.50', 12_500_050n],
  ['PKR', '1,25,00', 'enter a number such as 1250.00'],
  ['JPY', '1250', 1250n],
  ['KWD', '1.005', 1005n],
  ['PKR', '1250.505', 'PKR has 2 decimal places'],
  ['MGA', '1.55', 'MGA has 1 decimal place'],
  ['JPY', '1250.0', 'JPY has no decimal places; enter a whole amount'],
  ['PKR', '12,50', 'enter a number such as 1250.00'],
  ['PKR', '1e3', 'enter a number such as 1250.00'],
  ['JPY', '.5', 'enter a number such as 1250'],
  ['PKR', '-5', 'cannot be negative'],
  ['PKR', '1000000000000', 'is too large to record exactly'],
  ['JPY', '8964000123456', 'is too large to record exactly'],
  ['PKR', '', 'enter an amount', { required: true }],
  ['PKR', '', 'must be more than zero', { positive: true }],
  ['???', '5', 'the business currency is unavailable'],
])('%s: the amount "%s" reads as %s', (currency, typed, read, rules) => {
  const shell = openShell();
  shell.S.cur = currency;
  // A refusal is returned as an Error and not thrown, so its message can share one column with the
  // amounts.
  const answer = shell.exactMoneyText(typed, rules);
  expect(answer instanceof Error ? answer.message : answer).toBe(read);
});

test('a field that is refused says why, is marked and gets the focus; a mended one loses the mark', () => {
  const shell = openShell('<input id="fAmt" value="0">');
  const field = shell.$<HTMLInputElement>('#fAmt');
  expect(shell.readMoneyField('fAmt', 'Amount', { positive: true })).toBeNull();
  expect(shell.$('#toast')?.textContent).toBe('Amount: must be more than zero');
  expect([field?.getAttribute('aria-invalid'), document.activeElement]).toEqual(['true', field]);
  if (field) field.value = '12.5';
  expect(shell.readMoneyField('fAmt', 'Amount', { positive: true })).toEqual({ minor: 1250n, major: '12.50' });
  expect(field?.hasAttribute('aria-invalid')).toBe(false);
});

// Quantities are held in ten-thousandths, so 3 becomes 30,000 and a fifth decimal has no place.
// The last case times 10,000 is 9,007,199,254,750,000, just above 9,007,199,254,740,991, the
// largest integer up to which a number is exact.
test.each([
  ['3.', { scaled: 30_000n, n: 3, text: '3' }],
  ['1.2500', { scaled: 12_500n, n: 1.25, text: '1.25' }],
  ['0.00005', 'Qty: use a number with up to four decimal places'],
  ['', 'Qty: enter a quantity'],
  ['0', 'Qty: must be more than zero'],
  ['900719925475', 'Qty: is too large'],
])('the quantity "%s" reads as %o', (typed, read) => {
  const shell = openShell(`<input id="fQty" value="${typed}">`);
  expect(shell.readQtyField('fQty', 'Qty') ?? shell.$('#toast')?.textContent).toEqual(read);
});

test('today is the day of the business, wherever the device is', () => {
  // 20:30 in UTC is already 01:30 of the next day in Karachi, five hours ahead. A time zone that
  // doesn't exist must not throw; it gives 2 March here.
  const shell = openShell('', [], fakePlatform({ now: '2026-03-02T20:30:00.000Z' }));
  const inZone = (timezone: string) => {
    vi.stubGlobal('__ZARLEN_ME__', { timezone });
    return shell.isoToday();
  };
  expect([inZone('Asia/Karachi'), inZone('UTC'), inZone('Mars/Base')]).toEqual([
    '2026-03-03',
    '2026-03-02',
    '2026-03-02',
  ]);
});

// When both are there, oq wins over s, so 5 is taken and not 2. Null and blocked are different
// answers: null gives no opening stock and no reason, while blocked carries a message with {name}
// left open and the item's name beside it.
test.each([
  [
    { oq: '5', s: '2', k: '10' },
    { qty: '5', cost: '10' },
  ],
  [
    { s: 2.5, k: 10 },
    { qty: '2.5', cost: 10 },
  ],
  [{ oq: '5', k: '10', so: 'server' }, null],
  [{ s: '-1', k: '10' }, null],
  [{ oq: '5', k: 0 }, { blocked: [expect.stringMatching(/^no unit cost recorded for {name}/), { name: 'Rice' }] }],
  [{ oq: '5 kg', k: '10' }, { blocked: [expect.stringMatching(/^opening quantity is unavailable/), { name: 'Rice' }] }],
])('the opening stock of %o', (fields, answer) => {
  expect(openShell().openingStockFor({ c: 'RICE', n: 'Rice', ...fields })).toEqual(answer);
});

test('a line that the server would refuse is found before it is sent', () => {
  const { unreadableQty } = openShell();
  // The second line has a q of 0 and still passes, because its qText counts instead; 0.0001 just
  // fits into four decimals.
  const good = [
    { c: 'A', q: 3 },
    { c: 'B', q: 0, qText: '0.0001' },
  ];
  expect(unreadableQty(good)).toBeUndefined();
  // Each bad quantity stands behind the two good lines, so the answer must be that very line.
  // 0.000_01 needs five decimals, and "1." is refused here although a form field reads "3." as 3.
  for (const q of [0, '1.', 0.000_01, '-1', Number.NaN]) {
    expect(unreadableQty([...good, { c: 'C', q }])).toEqual({ c: 'C', q });
  }
});
