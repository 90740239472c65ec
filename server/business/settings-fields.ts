/*
 * Turns each value that a screen sends for a setting into the trimmed text to be kept, or throws a
 * Misfit saying what is wrong with it. The table pairs the name of a setting with a reader, and
 * most readers are built once, at loading, by the small factories at the end. readChanges in
 * settings.ts first swaps other names for the main one, then looks up the reader; it words a
 * Misfit as a refusal with labelOf. The factories must stay function declarations: the table calls
 * them above where they stand, which constants wouldn't allow.
 */
import { YEAR_ENDS } from '../../public/shared/fiscal-periods.ts';
import { normaliseIban, normaliseRaastId } from '../../public/shared/payment-ids.ts';
import { instant, Misfit } from '../http/read.ts';
import type { Reader } from '../http/route.ts';
import { BUSINESS_TYPES } from './business-types.ts';

/**
 * The number 1 passes, since it becomes "1"; the boolean true is refused as not being text.
 */
const onOff = oneOf('0', '1');

/** All that the settings of a business may hold. A screen that keeps something new adds a line here. */
export const SETTING_FIELDS: Readonly<Record<string, Reader<string>>> = {
  business_name: matching(/\S/, 'must not be empty', 200),
  business_type: oneOf(...BUSINESS_TYPES.map(({ id }) => id)),
  owner_name: upTo(120),
  phone: upTo(40),
  address: upTo(500),
  logo: orEmpty(matching(/^data:image\/(png|jpeg);base64,[A-Za-z0-9+/]+={0,2}$/, 'must be a PNG or JPEG', 350_000)),

  legal_name: upTo(200),
  business_email: orEmpty(matching(/^[^\s@]+@[^\s@]+$/, 'must be an address like name@example.com', 254)),
  website: upTo(200),
  tax_id: upTo(40),
  ntn: upTo(40),
  strn: upTo(40),
  registration_number: upTo(60),
  document_footer: upTo(500),

  payment_raast_id: orEmpty(
    proved(normaliseRaastId, 'must be a mobile number of 11 digits that begins with 03, like 0300 1234567'),
  ),
  payment_iban: orEmpty(proved(normaliseIban, 'is not right. Compare it with your bank card')),
  payment_account_title: upTo(120),
  payment_bank_name: upTo(120),
  main_bank_id: upTo(64),

  currency_symbol: upTo(8),
  currency_format: oneOf('symbol_first', 'prefix_nospace', 'prefix_space', 'suffix', 'suffix_space', 'code_suffix'),
  tax_percent: orEmpty(decimal(0, 100, 2)),
  invoice_prefix: upTo(8),
  fiscal_year_end: oneOf(...Object.keys(YEAR_ENDS)),
  language: oneOf('en'),
  dark_mode: onOff,
  eco_mode: onOff,
  auto_backup: onOff,

  counter_max_discount_bps: decimal(0, 10_000, 0),
  counter_allow_below_cost: oneOf('true', 'false'),

  director_target_cash_days: decimal(1, 365, 0),
  director_target_gross_margin_pct: decimal(0, 100, 2),
  director_target_overdue_pct: decimal(0, 100, 2),
  director_target_budget_pct: decimal(1, 500, 2),
  director_amber_pct: decimal(1, 50, 2),
  director_large_entry: matching(/^(?=.*[1-9])\d+(\.\d{1,4})?$/, 'must be an amount above zero', 30),
  director_large_reviewed_at: matching(/^\d{4}-(0[1-9]|1[0-2])-(0[1-9]|[12]\d|3[01])$/, 'must be a date', 10),
  /** The latest posting that was there to be seen then. */
  director_large_reviewed_to: instant,
};

/** Other names of the same fact, from screens that grew apart. */
export const SAME_SETTING: Readonly<Record<string, string>> = {
  full_name: 'owner_name',
  gst_rate: 'tax_percent',
  pay_bank: 'main_bank_id',
};

/**
 * Only names that would read badly with their underscores replaced: "payment_iban" would become
 * "payment iban", while "tax_percent" does well as "tax percent".
 */
const LABELS: Readonly<Record<string, string>> = {
  payment_raast_id: 'Raast ID',
  payment_iban: 'IBAN',
  ntn: 'NTN',
  strn: 'STRN',
};

/** What a person calls the setting. */
export const labelOf = (name: string): string => LABELS[name] ?? name.replaceAll('_', ' ');

/** Numbers are taken too: the record holds everything as text. */
function textOf(value: unknown): string {
  // Null clears a setting, but only where the reader lets empty text through.
  if (value === null) return '';
  if (typeof value !== 'string' && typeof value !== 'number') throw new Misfit('must be text');
  return String(value).trim();
}

function upTo(max: number): Reader<string> {
  return (value) => {
    const text = textOf(value);
    // Counted after trimming, so spaces around the text don't use up the limit.
    if (text.length > max) throw new Misfit(['must have at most {count} characters', { count: max }]);
    return text;
  };
}

function matching(pattern: RegExp, message: string, max: number): Reader<string> {
  return (value) => {
    // The length is checked first, so the pattern never runs over text longer than the limit.
    const text = upTo(max)(value);
    if (!pattern.test(text)) throw new Misfit(message);
    return text;
  };
}

function proved(normalise: (text: string) => string | undefined, message: string): Reader<string> {
  return (value) => {
    const text = upTo(60)(value);
    // The normaliser only judges here: what is returned is the text as typed, not its normal form.
    if (!normalise(text)) throw new Misfit(message);
    return text;
  };
}

function decimal(low: number, high: number, decimals: number): Reader<string> {
  // Takes no sign, exponent or bare point: with two decimals "17.5" fits, but "17.555", ".5" and
  // "-1" don't.
  const pattern = decimals > 0 ? new RegExp(`^\\d{1,9}(\\.\\d{1,${decimals}})?$`) : /^\d{1,9}$/;
  return (value) => {
    const text = textOf(value);
    // The pattern comes first because Number would read empty text as 0 and "1e2" as 100.
    if (pattern.test(text) && Number(text) >= low && Number(text) <= high) return text;
    throw new Misfit(
      decimals > 0
        ? ['must be a number from {low} to {high}, with at most {decimals} decimals', { low, high, decimals }]
        : ['must be a number from {low} to {high}', { low, high }],
    );
  };
}

function oneOf(...choices: string[]): Reader<string> {
  return (value) => {
    const text = textOf(value);
    if (!choices.includes(text)) throw new Misfit(['must be one of: {choices}', { choices: choices.join(', ') }]);
    return text;
  };
}

function orEmpty(reader: Reader<string>): Reader<string> {
  // The inner reader gets the value as it came and trims it again itself.
  return (value) => (textOf(value) === '' ? '' : reader(value));
}
