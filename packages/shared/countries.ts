/**
 * What the system knows of a country: here alone. A business says at the sign-up where it is, and `country_code` of its settings
 * and tax locations tells it from then on. A further country is a row here, and its name in `texts/`; the compiler names what else it
 * needs. How many decimals its money has stands in `currency.ts`.
 */
export interface Country {
  readonly name: string;
  readonly currency: string;
  readonly timeZone: string;
  /** With which a telephone number begins that is dialled from abroad. */
  readonly phoneCode: string;
  /** What follows it in a mobile number. */
  readonly mobile: RegExp;
  readonly mobileExample: string;
  /** What follows the code of the country and the check digits in an account number there, and one such number. */
  readonly iban: RegExp;
  readonly ibanExample: string;
  /** Banks there find an account by a mobile number, its Raast ID. */
  readonly hasRaast?: boolean;
  /** The numbers under which a business is known to the tax authority. They stand on all its papers. */
  readonly taxNumbers: readonly TaxNumber[];
  /** What people call the tax on sales; null where there is none. */
  readonly salesTax: string | null;
  /** The last day of the year of most small businesses. */
  readonly yearEnd: '30 June' | '31 March' | '31 December';
}

export interface TaxNumber {
  /** The setting that keeps it. What must be true of one: `server/business/settings-fields.ts`. */
  readonly setting: 'ntn' | 'strn' | 'tax_id';
  readonly name: string;
  readonly printed: string;
  /** As long as they are. Empty where that differs. */
  readonly example: string;
}

const taxId = (name: string, printed: string, example: string): readonly TaxNumber[] => [
  { setting: 'tax_id', name, printed, example },
];

export const COUNTRIES = {
  PK: {
    name: 'Pakistan',
    currency: 'PKR',
    timeZone: 'Asia/Karachi',
    phoneCode: '92',
    mobile: /^3\d{9}$/,
    mobileExample: '+92 300 1234567',
    iban: /^[A-Z]{4}\d{16}$/,
    ibanExample: 'PK36 SCBL 0000 0011 2345 6702',
    hasRaast: true,
    taxNumbers: [
      { setting: 'ntn', name: 'NTN', printed: 'NTN', example: '1234567-8' },
      { setting: 'strn', name: 'STRN', printed: 'STRN', example: '' },
    ],
    salesTax: 'GST',
    yearEnd: '30 June',
  },
  AE: {
    name: 'United Arab Emirates',
    currency: 'AED',
    timeZone: 'Asia/Dubai',
    phoneCode: '971',
    mobile: /^5\d{8}$/,
    mobileExample: '+971 50 123 4567',
    iban: /^\d{19}$/,
    ibanExample: 'AE07 0331 2345 6789 0123 456',
    taxNumbers: taxId('TRN', 'TRN', '100123456700003'),
    salesTax: 'VAT',
    yearEnd: '31 December',
  },
  SA: {
    name: 'Saudi Arabia',
    currency: 'SAR',
    timeZone: 'Asia/Riyadh',
    phoneCode: '966',
    mobile: /^5\d{8}$/,
    mobileExample: '+966 50 123 4567',
    iban: /^\d{2}[A-Z\d]{18}$/,
    ibanExample: 'SA03 8000 0000 6080 1016 7519',
    taxNumbers: taxId('VAT number', 'VAT No', '300123456700003'),
    salesTax: 'VAT',
    yearEnd: '31 December',
  },
  BH: {
    name: 'Bahrain',
    currency: 'BHD',
    timeZone: 'Asia/Bahrain',
    phoneCode: '973',
    mobile: /^[36]\d{7}$/,
    mobileExample: '+973 3612 3456',
    iban: /^[A-Z]{4}[A-Z\d]{14}$/,
    ibanExample: 'BH67 BMAG 0000 1299 1234 56',
    taxNumbers: taxId('VAT number', 'VAT No', '200123456700002'),
    salesTax: 'VAT',
    yearEnd: '31 December',
  },
  KW: {
    name: 'Kuwait',
    currency: 'KWD',
    timeZone: 'Asia/Kuwait',
    phoneCode: '965',
    mobile: /^[4-9]\d{7}$/,
    mobileExample: '+965 5012 3456',
    iban: /^[A-Z]{4}[A-Z\d]{22}$/,
    ibanExample: 'KW81 CBKU 0000 0000 0000 1234 5601 01',
    taxNumbers: taxId('Tax number', 'Tax No', ''),
    salesTax: null,
    yearEnd: '31 December',
  },
  OM: {
    name: 'Oman',
    currency: 'OMR',
    timeZone: 'Asia/Muscat',
    phoneCode: '968',
    mobile: /^[79]\d{7}$/,
    mobileExample: '+968 9212 3456',
    iban: /^\d{3}[A-Z\d]{16}$/,
    ibanExample: 'OM81 0180 0000 0129 9123 456',
    taxNumbers: taxId('VAT number', 'VATIN', 'OM1100012345'),
    salesTax: 'VAT',
    yearEnd: '31 December',
  },
  QA: {
    name: 'Qatar',
    currency: 'QAR',
    timeZone: 'Asia/Qatar',
    phoneCode: '974',
    mobile: /^[3567]\d{7}$/,
    mobileExample: '+974 3312 3456',
    iban: /^[A-Z]{4}[A-Z\d]{21}$/,
    ibanExample: 'QA58 DOHB 0000 1234 5678 90AB CDEF G',
    taxNumbers: taxId('Tax number', 'Tax No', ''),
    salesTax: null,
    yearEnd: '31 December',
  },
  GB: {
    name: 'United Kingdom',
    currency: 'GBP',
    timeZone: 'Europe/London',
    phoneCode: '44',
    mobile: /^7\d{9}$/,
    mobileExample: '+44 7400 123456',
    iban: /^[A-Z]{4}\d{14}$/,
    ibanExample: 'GB33 BUKB 2020 1555 5555 55',
    taxNumbers: taxId('VAT number', 'VAT No', 'GB 123 4567 82'),
    salesTax: 'VAT',
    yearEnd: '31 March',
  },
} as const satisfies Readonly<Record<string, Country>>;

export type CountryCode = keyof typeof COUNTRIES;
export type CountryMoney = (typeof COUNTRIES)[CountryCode]['currency'];

/** Where the first businesses were, whose books name no country. */
const FIRST = COUNTRIES.PK;

/** Any other country may be chosen as tax location. Nothing is known of it, so nothing is claimed of it. */
const ELSEWHERE = {
  taxNumbers: taxId('Tax number', 'Tax No', ''),
  salesTax: 'GST',
  yearEnd: '31 December',
} as const satisfies Partial<Country>;

type Known = Pick<Country, keyof typeof ELSEWHERE> & Partial<Country>;

export const listedCountry = (code: unknown): Country | undefined =>
  typeof code === 'string' && Object.hasOwn(COUNTRIES, code) ? COUNTRIES[code as CountryCode] : undefined;

/** What holds for a business there. */
export const countryOf = (code: unknown): Known => listedCountry(code) ?? (code ? ELSEWHERE : FIRST);

/** What the tax on sales is called there, also where a business has recorded one though there is none. */
export const salesTaxIn = (code: unknown): string => countryOf(code).salesTax ?? 'Tax';

/** The law on returns in nine boxes, Corporation Tax and company accounts is that of this country alone. */
export const isUnderUKLaw = (place: { readonly country_code?: unknown } | null | undefined): boolean =>
  place?.country_code === 'GB';
