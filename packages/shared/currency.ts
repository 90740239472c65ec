/** How many minor-unit decimals a currency had from one day (inclusive) to another (exclusive). */
export interface ExponentPeriod {
  exponent: number;
  /**
   * Days are "YYYY-MM-DD" text, compared as strings. A bound left out leaves that side open.
   */
  validFrom?: string;
  validTo?: string;
  note?: string;
}

export interface CurrencyRecord {
  code: string;
  /** The ISO 4217 number as a number: 36, not "036". */
  numeric: number;
  name: string;
  /**
   * The first period that holds the day is taken, so periods should neither overlap nor leave a
   * gap between them.
   */
  periods: readonly ExponentPeriod[];
}

/**
 * A currency with the one period that applied on the day asked for, laid flat: the period's dates
 * and note come along where it has them.
 */
export interface CurrencyInfo extends ExponentPeriod {
  code: string;
  numeric: number;
  name: string;
}

/**
 * Thrown for a code that the registry lacks and for a value that isn't text at all, which is why
 * it takes anything.
 */
export class UnknownCurrencyError extends Error {
  override readonly name = 'UnknownCurrencyError';

  constructor(code: unknown) {
    super(
      `Unknown currency "${String(code)}". Add it to the ISO 4217 registry with its correct exponent and validity dates before using it — defaulting to 2 decimal places is how JPY, KWD and MGA amounts get silently corrupted.`,
    );
  }
}

export class CurrencyNotValidAtDateError extends Error {
  override readonly name = 'CurrencyNotValidAtDateError';

  constructor(code: string, asOf: string) {
    super(
      `Currency "${code}" has no defined exponent on ${asOf}. The registry knows the code but not that date — extend its validity periods rather than guessing.`,
    );
  }
}

/** Every amount asks for its currency: a list of goods does so ten thousands of times. */
const told = new WeakMap<ExponentPeriod, Readonly<CurrencyInfo>>();

/** What the registry knows of a currency on an accounting day. No currency has a default number of decimals. */
export function getCurrency(code: unknown, asOf?: string): Readonly<CurrencyInfo> {
  const record = REGISTRY.get(normaliseCode(code));
  if (!record) throw new UnknownCurrencyError(code);
  // The day is settled before the cache is asked, because one code can have several answers: ISK
  // has an entry for each of its two periods.
  const period = pickPeriod(record, asOf);
  // The period object itself is the key, so this finds something only because the registry hands
  // out the same objects each time.
  const known = told.get(period);
  if (known) return known;
  const { periods: _, ...identity } = record;
  // Frozen, since every later caller gets this same object and a change by one would reach all.
  const info = Object.freeze({ ...identity, ...period });
  told.set(period, info);
  return info;
}

export function exponentOf(code: unknown, asOf?: string): number {
  return getCurrency(code, asOf).exponent;
}

/**
 * Only trims and raises to capitals: " pkr " becomes "PKR". It doesn't ask whether the currency
 * exists; blank text comes back empty, and getCurrency then refuses it.
 */
export function normaliseCode(code: unknown): string {
  if (typeof code !== 'string') throw new UnknownCurrencyError(code);
  return code.trim().toUpperCase();
}

/** Today in UTC, as every money operation reads a missing day. */
export function today(): string {
  return new Date().toISOString().slice(0, 10);
}

function pickPeriod({ code, periods }: CurrencyRecord, given?: string): ExponentPeriod {
  // Most have had the same decimals always. A list of goods asks ten thousands of times, and the clock is slow.
  const [first, second] = periods;
  // A sole period without dates holds on every day, so the given day isn't even looked at.
  if (first && !second && !first.validFrom && !first.validTo) return first;
  const asOf = given ?? today();
  // For ISK, 2003-09-30 lies before the first period's end and gives 2 decimals; 2003-10-01 no
  // longer does, and the second period gives 0.
  const period = periods.find(
    ({ validFrom, validTo }) =>
      (validFrom === undefined || asOf >= validFrom) && (validTo === undefined || asOf < validTo),
  );
  if (!period) throw new CurrencyNotValidAtDateError(code, asOf);
  return period;
}

/**
 * A row doesn't tell its decimals: the list in which it stands does.
 */
type CurrencyRow = readonly [code: string, numeric: number, name: string];

const ZERO: readonly CurrencyRow[] = [
  ['BIF', 108, 'Burundi Franc'],
  ['CLP', 152, 'Chilean Peso'],
  ['DJF', 262, 'Djibouti Franc'],
  ['GNF', 324, 'Guinean Franc'],
  ['JPY', 392, 'Yen'],
  ['KMF', 174, 'Comorian Franc'],
  ['KRW', 410, 'Won'],
  ['PYG', 600, 'Guarani'],
  ['RWF', 646, 'Rwanda Franc'],
  ['UGX', 800, 'Uganda Shilling'],
  ['UYI', 940, 'Uruguay Peso en Unidades Indexadas'],
  ['VND', 704, 'Dong'],
  ['VUV', 548, 'Vatu'],
  ['XAF', 950, 'CFA Franc BEAC'],
  ['XOF', 952, 'CFA Franc BCEAO'],
  ['XPF', 953, 'CFP Franc'],
];
const ONE: readonly CurrencyRow[] = [
  ['MGA', 969, 'Malagasy Ariary'],
  ['MRU', 929, 'Mauritanian Ouguiya'],
];
const TWO: readonly CurrencyRow[] = [
  ['AED', 784, 'UAE Dirham'],
  ['AUD', 36, 'Australian Dollar'],
  ['BDT', 50, 'Taka'],
  ['CAD', 124, 'Canadian Dollar'],
  ['CHF', 756, 'Swiss Franc'],
  ['CNY', 156, 'Yuan Renminbi'],
  ['EGP', 818, 'Egyptian Pound'],
  ['EUR', 978, 'Euro'],
  ['GBP', 826, 'Pound Sterling'],
  ['HKD', 344, 'Hong Kong Dollar'],
  ['HUF', 348, 'Forint'],
  ['IDR', 360, 'Rupiah'],
  ['ILS', 376, 'New Israeli Sheqel'],
  ['INR', 356, 'Indian Rupee'],
  ['KES', 404, 'Kenyan Shilling'],
  ['LKR', 144, 'Sri Lanka Rupee'],
  ['MYR', 458, 'Malaysian Ringgit'],
  ['NGN', 566, 'Naira'],
  ['NPR', 524, 'Nepalese Rupee'],
  ['NZD', 554, 'New Zealand Dollar'],
  ['PHP', 608, 'Philippine Peso'],
  ['PKR', 586, 'Pakistan Rupee'],
  ['QAR', 634, 'Qatari Rial'],
  ['SAR', 682, 'Saudi Riyal'],
  ['SGD', 702, 'Singapore Dollar'],
  ['THB', 764, 'Baht'],
  ['TRY', 949, 'Turkish Lira'],
  ['USD', 840, 'US Dollar'],
  ['ZAR', 710, 'Rand'],
];
const THREE: readonly CurrencyRow[] = [
  ['BHD', 48, 'Bahraini Dinar'],
  ['IQD', 368, 'Iraqi Dinar'],
  ['JOD', 400, 'Jordanian Dinar'],
  ['KWD', 414, 'Kuwaiti Dinar'],
  ['LYD', 434, 'Libyan Dinar'],
  ['OMR', 512, 'Rial Omani'],
  ['TND', 788, 'Tunisian Dinar'],
];

/**
 * Currencies whose decimals changed. One period ends on the very day on which the next begins, as
 * the end is exclusive.
 */
const REDENOMINATED: readonly CurrencyRecord[] = [
  {
    code: 'ISK',
    numeric: 352,
    name: 'Iceland Krona',
    periods: [
      { exponent: 2, validTo: '2003-10-01', note: 'eyrir (1/100) in circulation' },
      { exponent: 0, validFrom: '2003-10-01', note: 'eyrir abolished 1 Oct 2003' },
    ],
  },
];

/**
 * The place of a list in this array is its exponent: KWD stands in the fourth, at index 3, and
 * gets 3 decimals. So the order must stay. Each row gets a period object of its own; if rows
 * shared one, the cache in getCurrency would answer for one currency with another. Should a code
 * stand in two lists, the later one wins without an error.
 */
const REGISTRY: ReadonlyMap<string, CurrencyRecord> = new Map(
  [
    ...[ZERO, ONE, TWO, THREE].flatMap((rows, exponent) =>
      rows.map(([code, numeric, name]) => ({ code, numeric, name, periods: [{ exponent }] })),
    ),
    ...REDENOMINATED,
  ].map((record) => [record.code, record]),
);
