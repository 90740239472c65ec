/*
 * Checks the sections of a company's declaration in two steps. Small readers are combined into one
 * for each section; a reader returns the typed value or throws a Misfit whose sentence says what
 * is wrong. They see one value or record at a time, so problemOf afterwards compares the periods,
 * the ids that refer to them and the reviews of a reporting section that has been read.
 */
import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { getCurrency } from '../../../packages/shared/currency.ts';
import { isDecimal, isDigits } from '../../../packages/shared/exact-text.ts';
import {
  ELIGIBILITY_STATES,
  FRAMEWORKS,
  GROUP_STATES,
  JURISDICTIONS,
  MOST_PERIODS,
  OPERATION_STATES,
  PERIOD_KINDS,
  REGISTRATION_STATES,
  SOURCE_TYPES,
  type UKCompany,
  type UKNumberedRegistration,
  type UKReporting,
  type UKSource,
  VERIFICATIONS,
} from '../../../public/shared/uk/company-data.ts';
import { day, flag, id, list, Misfit, oneOf, record, text } from '../../http/read.ts';
import type { Reader } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import { sha256Text } from './review-proof.ts';

// The sections of a company's declaration as their forms send them. Texts lose the blanks around them, and nothing else changes:
// the page lets go of its stored request only when the answer holds what it sent.

/** What is left empty is null. */
const orNull =
  <T>(reader: Reader<T>): Reader<T | null> =>
  (value) =>
    value === null || value === undefined || (typeof value === 'string' && value.trim() === '') ? null : reader(value);

const words =
  (max: number, min = 1): Reader<string> =>
  (value) =>
    text(max, { min })(value).trim();

/**
 * The pattern has to be anchored at both ends, or a longer text with a match inside would pass. It
 * must not have the g flag either, with which test remembers its position between calls.
 */
const matching =
  (pattern: RegExp, sentence: string): Reader<string> =>
  (value) => {
    const given = words(500)(value);
    if (!pattern.test(given)) throw new Misfit(sentence);
    return given;
  };

/** Registers write numbers without blanks and in capitals. */
const registered =
  (pattern: RegExp, sentence: string): Reader<string> =>
  (value) =>
    matching(pattern, sentence)(words(60)(value).replace(/\s/g, '').toUpperCase());

/**
 * The reference may be empty here, as a size record may have none; namedSource asks for it where
 * it is needed.
 */
const sourceShape = record({
  source_type: oneOf(...SOURCE_TYPES),
  source_reference: words(500, 0),
  source_effective_date: orNull(day),
  verification_state: oneOf(...VERIFICATIONS),
  evidence_sha256: orNull((value) => sha256Text(words(64)(value))),
  reviewer: orNull(words(200)),
});

const anySource: Reader<UKSource> = (value) => {
  const source = sourceShape(value);
  // Just the state source_reviewed asks for both the reviewer and the digest. In the other states
  // either may be null.
  if (source.verification_state === 'source_reviewed' && !(source.reviewer && source.evidence_sha256)) {
    throw new Misfit('needs the reviewer and the digest of the evidence once it is reviewed');
  }
  return source;
};

const namedSource: Reader<UKSource> = (value) => {
  const source = anySource(value);
  if (!source.source_reference) throw new Misfit('needs a reference');
  return source;
};

/**
 * The company number is tested without blanks and in capitals: "sc 123456" is read as SC123456.
 * 1234567 fails, because two characters and six digits are needed, while 01234567 passes.
 */
export const readCompany: Reader<UKCompany> = record({
  entity_kind: oneOf('private_limited_company'),
  legal_name: words(200),
  trading_name: orNull(words(200)),
  company_number: registered(
    /^[A-Z\d]{2}\d{6}$/,
    'must have 8 characters, as in 01234567 or SC123456; put a nought before 7 digits',
  ),
  incorporation_date: day,
  jurisdiction: oneOf(...JURISDICTIONS),
  registered_office: record({
    line1: words(200),
    line2: orNull(words(200)),
    city: words(100),
    postcode: words(12),
    country_code: oneOf('GB'),
  }),
  sic_codes: list(matching(/^\d{5}$/, 'must have 5 digits'), { max: 4 }),
  operation_status: oneOf(...OPERATION_STATES),
  source: namedSource,
});

/**
 * The fields that all three registrations share, spread into each record next to its own number.
 */
const registration = { state: oneOf(...REGISTRATION_STATES), effective_from: orNull(day), source: orNull(namedSource) };

/**
 * Wraps a finished reader, because the rule needs three fields together. Only the state unknown
 * may go without date and source; the number itself isn't asked for.
 */
const backed =
  <T extends { state: string; effective_from: unknown; source: unknown }>(reader: Reader<T>): Reader<T> =>
  (value) => {
    const read = reader(value);
    if (read.state !== 'unknown' && !(read.effective_from && read.source)) {
      throw new Misfit('needs its date and its source');
    }
    return read;
  };

const numbered = (identifier: Reader<string>): Reader<UKNumberedRegistration> =>
  backed(record({ ...registration, identifier: orNull(identifier) }));

/**
 * The VAT number "gb 123 4567 89" becomes GB123456789 before the test, which takes 9 or 12 digits,
 * or GD or HA with 3, each with or without GB or XI in front.
 */
export const readRegistrations = record({
  vat: numbered(registered(/^(GB|XI)?(\d{9}|\d{12}|(GD|HA)\d{3})$/, 'must be a UK VAT number, as in GB 123 4567 89')),
  corporation_tax: backed(
    record({
      ...registration,
      /** Left out, the stored reference stays; null clears it. */
      utr: (value) => (value === undefined ? undefined : orNull(matching(/^\d{10}$/, 'must have 10 digits'))(value)),
    }),
  ),
  paye: numbered(registered(/^[A-Z\d/]{3,20}$/, 'must be a PAYE reference, as in 123/AB456')),
});
export type GivenRegistrations = ReturnType<typeof readRegistrations>;

/**
 * Stays text, because 18 digits go beyond what a number holds exactly, about 9 * 10^15. Such a
 * value still fits a signed integer of 64 bits.
 */
const minor: Reader<string> = (value) => {
  if (!isDigits(value) || value.length > 18) throw new Misfit('must be a whole number of minor units');
  return value;
};

/**
 * An average can be a fraction, so decimals are taken, and kept as text so that nothing is
 * rounded.
 */
const employees: Reader<string> = (value) => {
  const given = words(20)(value);
  if (!isDecimal(given)) throw new Misfit('must be a number');
  return given;
};

const currency: Reader<string> = (value) => {
  try {
    return getCurrency(words(3)(value)).code;
  } catch (error) {
    // A Misfit from words keeps its own sentence. Any other error, as for a code that getCurrency
    // doesn't know, becomes a Misfit too, so the person is told about the field.
    throw error instanceof Misfit ? error : new Misfit('must be the code of a currency');
  }
};

const period = record({ id, kind: oneOf(...PERIOD_KINDS), label: words(200), start: day, end: day });

/**
 * Ids are read here for their form alone. Whether they name a declared accounts period is for
 * problemOf to say.
 */
export const readReporting: Reader<UKReporting> = record({
  framework: oneOf(...FRAMEWORKS),
  framework_version: orNull(words(500)),
  framework_source_uri: orNull(words(2000)),
  accounting_reference_date: orNull((value) => {
    const given = words(5)(value);
    // 2000 was a leap year, so 02-29 passes, while 02-30 does not.
    if (!isCalendarDay(`2000-${given}`)) throw new Misfit('must be a month and a day, as in 03-31');
    return given;
  }),
  periods: list(period, { max: MOST_PERIODS }),
  current_period_id: orNull(id),
  comparative_period_id: orNull(id),
  preceding_financial_year_id: orNull(id),
  size_evidence: list(
    record({
      period_id: id,
      currency,
      turnover_minor: orNull(minor),
      balance_sheet_total_minor: orNull(minor),
      average_employees: orNull(employees),
      source: anySource,
    }),
    { max: MOST_PERIODS },
  ),
  eligibility: record({
    status: oneOf(...ELIGIBILITY_STATES),
    reviewer: orNull(words(200)),
    reasons: orNull(words(2000)),
    source_reference: orNull(words(500)),
    evidence_sha256: orNull((value) => sha256Text(words(64)(value))),
  }),
  uncertainties: record({
    first_year: orNull(flag),
    group_status: oneOf(...GROUP_STATES),
    excluded_category: orNull(flag),
    audit_exemption_uncertain: flag,
    turnover_annualisation_review_required: flag,
  }),
});

/** The longest that the law allows. */
const MOST_MONTHS = { accounts: 18, corporation_tax: 12 } as const;

/** What doesn't agree between the periods, as a sentence for the person. */
export function problemOf(reporting: UKReporting): string | undefined {
  // Returns the first problem found, or undefined if all agrees. The order matters: ids must be
  // unique before the map below is keyed by them, and each period must be sound in itself before
  // it is compared with its neighbours.
  const { periods, size_evidence, eligibility } = reporting;
  if (new Set(periods.map((one) => one.id)).size < periods.length) return 'Two periods have the same id.';
  for (const { kind, label, start, end } of periods) {
    if (end < start) return `The period "${label}" ends before it begins.`;
    // Days are text in the form 2024-01-01, which sorts by date. The end belongs to the period:
    // accounts from 2024-01-01 may run to 2025-06-30, as 18 months on is 2025-07-01, and that day
    // is already too late.
    if (end >= shift(start, { months: MOST_MONTHS[kind] })) {
      return `The period "${label}" is longer than ${MOST_MONTHS[kind]} months.`;
    }
  }
  for (const kind of PERIOD_KINDS) {
    // The kinds are looked at apart, since a corporation tax period may well overlap one of
    // accounts. filter makes a new array, so sort leaves the order in reporting alone.
    const sorted = periods.filter((one) => one.kind === kind).sort((one, other) => (one.start < other.start ? -1 : 1));
    // A shared day counts as an overlap: after an end on 2024-12-31 the next may begin on
    // 2025-01-01 at the earliest. Gaps are allowed. Comparing neighbours is enough, because no
    // period here ends before it begins.
    const late = sorted.find((one, at) => one.start <= (sorted[at - 1]?.end ?? ''));
    if (late) return `The period "${late.label}" begins before the one before it has ended.`;
  }

  const accounts = new Map(periods.filter(({ kind }) => kind === 'accounts').map((one) => [one.id, one]));
  const { current_period_id: current, comparative_period_id: comparative } = reporting;
  const named = [
    current,
    comparative,
    reporting.preceding_financial_year_id,
    ...size_evidence.map((one) => one.period_id),
  ];
  // Null means that nothing was chosen, which is fine. The id of a corporation tax period is
  // refused like an unknown one, as the map holds only periods of accounts.
  if (named.some((known) => known !== null && !accounts.has(known)))
    return 'Choose the accounts periods from those that are declared.';
  if (new Set(size_evidence.map((one) => one.period_id)).size < size_evidence.length) {
    return 'A period has two records of its size.';
  }
  const [now, before] = [current, comparative].map((known) => accounts.get(known ?? ''));
  // Compared only if both are chosen. The same period can't be both, since its end is never before
  // its own start.
  if (now && before && before.end >= now.start)
    return 'The comparative accounts period has to end before the current one begins.';
  // Covers each status that begins with reviewed_. Reasons and digest may still be null.
  if (eligibility.status.startsWith('reviewed_') && !(eligibility.reviewer && eligibility.source_reference)) {
    return 'A reviewed eligibility needs its reviewer and its source.';
  }
  return undefined;
}
