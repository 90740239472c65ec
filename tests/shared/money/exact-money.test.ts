/*
 * Checks the page's money service, which createMoney builds from two callbacks: one returns the
 * engine with the currency registry and exact arithmetic, the other lists identities that may name
 * the business currency. Cases about plain amounts share one instance for a PKR business and pass
 * another currency where the decimals matter. Cases about identities, configuration or an absent
 * engine build their own instance, because the answer depends on what the callbacks return at the
 * time of the call. Major units go through toMinor or toMinorExact to whole minor units, and
 * format turns those back into text.
 */
import { describe, expect, test, vi } from 'vitest';
import { installOfflineEngine } from '../../../public/local/offline-engine.ts';
import { createMoney, type ExactMoney, installMoney } from '../../../public/shared/money.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { engine, moneyIn, randomAmounts } from './fixture.ts';

const money = moneyIn('PKR');
const coded = (code: string) => expect.objectContaining({ code });

describe('the business currency', () => {
  // Builds a new service for each list, so no currency found for one list can carry over to the
  // next.
  const functional = (...identities: unknown[]) =>
    createMoney({ engine: () => engine, identities: () => identities }).functionalCurrency();

  // The list runs from surest to least sure. An entry counts only if its currency is a usable code
  // after trimming and upper-casing, so ' pkr ' beats the later USD, while null, plain text and
  // 'rupees' are passed over until 'usd' is reached. With nothing usable the answer is undefined,
  // not an error.
  test('is that of the surest identity that names one', () => {
    expect(functional({ currency: ' pkr ' }, { currency: 'USD' })).toBe('PKR');
    expect(functional(null, 'damaged', { currency: 'rupees' }, { currency: 'usd' })).toBe('USD');
    expect(functional()).toBeUndefined();
  });

  // The identities are asked for again at each call. JPY has no decimals, so 1250 prints
  // unchanged; once the same array is emptied, format must throw instead of using a remembered
  // JPY.
  test('is never the one of the business that signed out', () => {
    const identities = [{ currency: 'JPY' }];
    const page = createMoney({ engine: () => engine, identities: () => identities });
    expect(page.format(1250)).toBe('1250');
    identities.length = 0;
    expect(() => page.format(1250)).toThrow(coded('OFFLINE_FUNCTIONAL_CURRENCY_MISSING'));
  });

  // The order is the live tenant session, then session storage, then local storage. Damaged JSON,
  // or storage that refuses access, makes the lookup move on to the next source instead of
  // failing, which is why USD from local storage comes back at the end.
  test('is read from the active session, then from what sign-in keeps', () => {
    installOfflineEngine();
    const { storage } = fakePlatform();
    const page = installMoney({ storage });
    storage.local.write('zarlen_cached_auth', '{"currency":"usd"}');
    storage.session.write('zarlen_auth_context', 'damaged');
    expect(page.functionalCurrency()).toBe('USD');
    storage.session.write('zarlen_auth_context', '{"currency":" pkr "}');
    expect(page.format(1250)).toBe('12.50');
    vi.stubGlobal('ZarlenTenantSession', { context: () => ({ currency: 'JPY' }) });
    expect(page.format(1250)).toBe('1250');
    vi.unstubAllGlobals();
    storage.session.refuses = 'everything';
    expect(page.functionalCurrency()).toBe('USD');
  });

  // The registry fixes the decimals: asking for 3 with PKR is refused, while 'kwd' alone gets its
  // exponent 3 and so a SCALE of 10^3 = 1000. Before a currency is configured, even reading SCALE
  // throws.
  test('can be configured where nobody signs in, but not its decimals', () => {
    const worker = createMoney({ engine: () => engine, identities: () => [] });
    expect(() => worker.SCALE).toThrow(coded('OFFLINE_FUNCTIONAL_CURRENCY_MISSING'));
    expect(() => worker.configureCurrency('PKR', 3)).toThrow('cannot override the canonical registry');
    expect(worker.configureCurrency('kwd')).toEqual({ currency: 'KWD', exponent: 3 });
    expect(worker.SCALE).toBe(1000);
  });
});

// Rounding is done on the decimal digits, half away from zero: 1.005 PKR is 100.5 minor units and
// becomes 101, -1.005 becomes -101, and 1.0049 stays at 100. A lone minus sign, as in a field
// where typing has just begun, counts as 0.
describe('major units to minor units', () => {
  test.each([
    ['PKR', '1.005', 101],
    ['PKR', '1.0049', 100],
    ['PKR', -1.005, -101],
    ['PKR', '.5', 50],
    ['PKR', ' - '.trim(), 0],
    ['PKR', 1e-7, 0],
    ['PKR', '1.25e3', 125_000],
    ['PKR', '125e-2', 125],
    ['KWD', 12, 12_000],
    ['JPY', '12.5', 13],
  ])('%s %s', (currency, value, minor) => {
    expect(money.toMinor(value, currency)).toBe(minor);
  });

  test.each(['+5', '1,000', '1 000', 'abc', '-.', '1e5000'])('"%s" is no amount', (text) => {
    expect(() => money.toMinor(text)).toThrow(`Not a monetary value: ${text}`);
  });

  // At two decimals 90071992547409.91 is 9007199254740991 minor units, exactly the largest safe
  // integer, so one more minor unit is refused.
  test('refuses what a safe integer cannot hold', () => {
    expect(money.toMinor('90071992547409.91')).toBe(Number.MAX_SAFE_INTEGER);
    for (const value of ['90071992547409.92', 1e21]) {
      expect(() => money.toMinor(value)).toThrow(`Monetary value out of safe range: ${value}`);
    }
  });

  // Unlike toMinor, which reads an empty text as 0, the exact form refuses it. ISK had two
  // decimals up to 30 September 2003, so 10 is 1000 minor units that day and 10 the day after. A
  // day must exist in the calendar, and an empty one is an error, not a request for today's
  // decimals.
  test('the exact form takes the decimals of the document day and needs a value', () => {
    expect(money.toMinorExact('1e3')).toBe(100_000n);
    expect(money.toMinorExact('10', 'ISK', '2003-09-30')).toBe(1000n);
    expect(money.toMinorExact('10', 'ISK', '2003-10-01')).toBe(10n);
    for (const day of ['2024-02-30', '2024-13-01', '']) {
      expect(() => money.toMinorExact('10', 'ISK', day)).toThrow('A valid accounting date is required');
    }
    expect(() => money.toMinorExact('')).toThrow(expect.objectContaining({ name: 'MoneyRangeError' }));
  });

  // The amounts run to thirty digits, far past what a number holds exactly, so the way back has to
  // use the bigint form.
  test('printed amounts of any size read back the same', () => {
    for (const amount of randomAmounts(200)) {
      for (const currency of ['PKR', 'JPY', 'KWD']) {
        expect(money.toMinorExact(money.format(amount, currency), currency)).toBe(amount);
      }
    }
  });
});

test('minor units are whole and safe, as number, big integer or digits', () => {
  expect(money.format(-5)).toBe('-0.05');
  expect(money.format('123456')).toBe('1234.56');
  expect(money.format(1, 'KWD')).toBe('0.001');
  // Digits in a text must stand alone: a leading space or an empty text is refused here, although
  // toMinor accepts an empty one.
  for (const value of [1.5, ' 12', '', Number.NaN]) {
    expect(() => money.format(value)).toThrow(coded('MINOR_UNITS_NOT_INTEGER'));
  }
  // An operand can be whole and still too large, and two safe operands can have a sum that is not;
  // both are errors. Comparing bigints has no such limit.
  expect(() => money.format(2 ** 53)).toThrow(coded('MINOR_UNITS_OUT_OF_RANGE'));
  expect(() => money.add(Number.MAX_SAFE_INTEGER, 1)).toThrow('Minor units exceed the safe range');
  expect(money.cmp(10n ** 20n, 10n ** 21n)).toBe(-1);
  expect(money.add()).toBe(0);
});

// Halves move away from zero on both sides: 1001 × 0.5 = 500.5 gives 501, and -500.5 gives -501.
test('products and quotients are rounded half away from zero', () => {
  expect([money.mul(1001, '0.5'), money.mul(-1001, 0.5)]).toEqual([501, -501]);
  expect([money.pct(1000, '17.5'), money.pct(1, '50'), money.pct(-1, '50')]).toEqual([175, 1, -1]);
  // 12345 × 1.5 = 18517.5 becomes 18518. A fifth decimal is accepted while it is zero, as in
  // '1.50000', but '0.00001' is refused below. A null quantity counts as 0, whereas an empty text
  // is an error.
  expect([money.timesQty(12_345, '1.5'), money.timesQty(100, '1.50000'), money.timesQty(100, null)]).toEqual([
    18_518, 150, 0,
  ]);
  expect(money.divideByQtyExact(1000, '3')).toBe(333n);
  expect(() => money.divideByQty(1000, '0')).toThrow(coded('DIVISION_BY_ZERO'));
  for (const factor of ['.5', '5.', ' 5', '1e2', '+1', '']) {
    expect(() => money.mul(1, factor)).toThrow(`Invalid decimal factor: ${factor}`);
  }
  for (const quantity of ['0.00001', '1,5', '.', '']) {
    expect(() => money.timesQty(1, quantity)).toThrow(`Invalid exact quantity: ${quantity}`);
  }
});

test('parts sum to the amount, spare units first', () => {
  expect(money.allocate(100, 3)).toEqual([34, 33, 33]);
  expect(money.allocateBy(10, ['1', 1.5])).toEqual([4, 6]);
  expect(() => money.allocate(100, 0)).toThrow('Allocation count must be a positive integer');
  expect(() => money.allocateBy(100, [])).toThrow('Allocation weights are required');
});

// ofMinor upper-cases the code, but addCurrency compares tags as they stand, so a handmade 'pkr'
// does not match 'PKR'.
test('tagged amounts stay in their currency', () => {
  const one = money.ofMinor(1250, 'pkr');
  expect(money.formatCurrency(money.addCurrency(one, one))).toBe('PKR 25.00');
  expect(money.allocateByCurrency(one, ['1', '1'])).toEqual([
    { amount: 625, currency: 'PKR' },
    { amount: 625, currency: 'PKR' },
  ]);
  expect(() => money.addCurrency(one, { amount: 1, currency: 'pkr' })).toThrow(
    'Cannot add different currencies: PKR + pkr',
  );
  expect(() => money.formatCurrency(money.ofMinor(1250, 'xyz'))).toThrow('Unknown currency "XYZ"');
});

// The three failures share one code and differ in their message. Passing 'PKR' keeps a missing
// business currency from being the cause. An empty amount and plain subtraction still work with
// neither engine nor currency.
test.each<[string, (page: ExactMoney) => unknown]>([
  ['The exact currency registry is unavailable', (page) => page.format(1, 'PKR')],
  ['Exact money authority is unavailable', (page) => page.toMinorExact('1', 'PKR')],
  ['Exact allocation authority is unavailable', (page) => page.allocate(1, 1)],
])('without the engine: %s', (message, use) => {
  const page = createMoney({ engine: () => undefined, identities: () => [] });
  expect(() => use(page)).toThrow(expect.objectContaining({ code: 'OFFLINE_MONEY_AUTHORITY_MISSING', message }));
  expect([page.toMinor(''), page.sub(5, 7)]).toEqual([0, -2]);
});
