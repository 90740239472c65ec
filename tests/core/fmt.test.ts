/*
 * Checks how money, numbers, days and times are written, and that an amount which can't be shown
 * exactly becomes a dash instead of being rounded. `fmt` depends on two things outside it: the
 * page's `Money`, installed before each test, and `state.settings`, which tests replace. Both are
 * cleared afterwards, so no test inherits the currency or symbol of another.
 */
import { afterEach, beforeEach, expect, test } from 'vitest';
import { fmt, state } from '../../public/core.ts';
import { installPageMoney } from '../shared/money/fixture.ts';

beforeEach(() => void installPageMoney('PKR'));
afterEach(() => {
  Reflect.deleteProperty(globalThis, 'Money');
  state.settings = {};
});

test.for([
  ['1234.5', 'PKR 1,234.50'],
  ['-1250.00', '-PKR 1,250.00'],
  ['-0.05', '-PKR 0.05'],
  ['-0.00', 'PKR 0.00'],
  ['12.3400', 'PKR 12.34'],
  ['12345678901234567890123.99', 'PKR 12,345,678,901,234,567,890,123.99'],
  [1234.5, 'PKR 1,234.50'],
  ['12.345', '—'],
  [1e21, '—'],
  [1e-7, '—'],
  [Number.NaN, '—'],
  ['', '—'],
  [' 1', '—'],
  ['+1', '—'],
  ['1.', '—'],
  ['.5', '—'],
  ['1,234', '—'],
  [null, '—'],
] as const)('%s is shown exactly or not at all: %s', ([amount, text]) => {
  expect(fmt.money(amount)).toBe(text);
  // `amount` is the same text without the code: "-PKR 1,250.00" becomes "-1,250.00", and the dash
  // stays a dash.
  expect(fmt.amount(amount)).toBe(text.replace('PKR ', ''));
});

test('the currency decides about the decimals, on the day of the document', () => {
  expect(fmt.money('5000', 'JPY')).toBe('JPY 5,000');
  expect(fmt.money('5.25', 'JPY')).toBe('—');
  // The króna has two decimals on the last day of September 2003 and none a day later, so the same
  // 5.25 is shown once and refused once.
  expect(fmt.money('5.25', 'ISK', '2003-09-30')).toBe('ISK 5.25');
  expect(fmt.money('5.25', 'ISK', '2003-10-01')).toBe('—');
  expect(fmt.money('5', 'PKR', '2026-02-30')).toBe('—');
  expect(fmt.money('5', 'XXQ')).toBe('—');
});

test.for([
  { symbol: 'Rs', format: undefined, shown: '-Rs5.00' },
  { symbol: 'Rs', format: 'symbol_first', shown: '-Rs5.00' },
  { symbol: 'PKR', format: 'symbol_first', shown: '-PKR 5.00' },
  { symbol: 'PKR', format: 'prefix_nospace', shown: '-PKR5.00' },
  { symbol: 'Rs', format: 'prefix_space', shown: '-Rs 5.00' },
  { symbol: 'Rs', format: 'suffix', shown: '-5.00 Rs' },
  { symbol: 'Rs', format: 'suffix_space', shown: '-5.00 Rs' },
  { symbol: 'Rs', format: 'code_suffix', shown: '-5.00 PKR' },
])('$symbol with $format is written $shown', ({ symbol, format, shown }) => {
  // Without a format the key is left out altogether, so the default applies. The symbol belongs to
  // the currency of the books, and another currency such as USD keeps its code.
  state.settings = { currency_symbol: symbol, ...(format && { currency_format: format }) };
  expect(fmt.money('-5')).toBe(shown);
  expect(fmt.money('5', 'USD')).toContain('USD');
});

test('before anybody is signed in the settings name the currency', () => {
  // Without `Money` even a currency named in the settings gives a dash. Installed with an empty
  // currency, it lets the settings decide.
  Reflect.deleteProperty(globalThis, 'Money');
  state.settings = { functional_currency: 'PKR' };
  expect(fmt.money('5')).toBe('—');
  installPageMoney('');
  expect(fmt.money('5')).toBe('PKR 5.00');
});

test('numbers and quantities', () => {
  expect(['1234.5678', 'many', null, ''].map(fmt.num)).toEqual(['1,234.568', '0', '0', '0']);
  expect(['2.5000', 3, -1, '1234', 'many'].map(fmt.qty)).toEqual(['2.5', '3', '-1', '1234', '0']);
});

test.for(['Pacific/Kiritimati', 'Asia/Karachi', 'America/Los_Angeles'])('a day is the same day in %s', (zone) => {
  const before = process.env.TZ;
  // A bare date read as UTC midnight would fall on 4 January in Los Angeles. The zones lie on both
  // sides of UTC to catch such a shift.
  process.env.TZ = zone;
  try {
    expect(fmt.date('2024-01-05')).toBe('5 Jan 2024');
    expect(fmt.date('2024-01-05 23:30:00')).toBe('5 Jan 2024');
    expect(fmt.time('2024-01-05T23:30')).toMatch(/^11:30\sPM$/);
  } finally {
    process.env.TZ = before;
  }
});

test('text that names no moment', () => {
  // An unreadable date is shown as it was written, and a missing one as a dash. A time has no such
  // fallback and stays empty.
  expect(['2024-13-05', '2024-02-30', '2024-01-05T25:00', 'yesterday', '', null].map((text) => fmt.date(text))).toEqual(
    ['2024-13-05', '2024-02-30', '2024-01-05T25:00', 'yesterday', '—', '—'],
  );
  expect(['2024-01-05', '2024-01-05T25:00', 'soon', null].map((text) => fmt.time(text))).toEqual(['', '', '', '']);
});
