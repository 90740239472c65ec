import { isDigits } from '../shared/exact-text.ts';
/** One revision of where the business is taxed, and whether it is registered there. */
export interface TaxLocationRow {
  effective_from: string;
  /** "registered", "not_registered" or "unconfigured". */
  registration_status: string;
}

/** One dated rule of a tax code. */
export interface TaxRateRow {
  tax_code: string;
  /** Parts per million. */
  rate_ppm: string | number;
  mode: 'exclusive' | 'inclusive';
  valid_from: string;
  /** The last day; open when absent. */
  valid_to?: string | null;
  review_required?: boolean | null;
  /** "recorded" once the business has reviewed the rule. */
  review_state?: string | null;
}

/** Why a document can't be posted under its tax codes. */
export interface TaxReviewProblem {
  code: 'TAX_CONTROLS_UNAVAILABLE' | 'TAX_LOCATION_UNCONFIGURED' | 'TAX_RULE_REVIEW_REQUIRED' | 'TAX_RULE_RATE_CHANGED';
  taxCode: string | null;
  date: string;
  message: string;
}

/** Lists as they were read: absent or damaged ones are a problem, not an error. */
export type Rows<Row> = readonly Row[] | null | undefined;

/**
 * Whether the business's location and reviewed rules allow posting under these codes on a day. Without codes only the
 * registration is looked at. A rate that the document carries must be the reviewed one.
 */
export function taxReviewProblem(
  locations: Rows<TaxLocationRow>,
  rates: Rows<TaxRateRow>,
  date: string,
  codes?: readonly string[] | null,
  expectedRates: Readonly<Record<string, string | number | bigint | null | undefined>> = {},
): TaxReviewProblem | null {
  const problem = (code: TaxReviewProblem['code'], taxCode: string | null, message: string) => ({
    code,
    taxCode,
    date,
    message: `${message} Your draft is kept.`,
  });
  if (!Array.isArray(locations) || !Array.isArray(rates)) {
    return problem(
      'TAX_CONTROLS_UNAVAILABLE',
      null,
      'Connect to refresh tax location and rule reviews before posting.',
    );
  }
  const location = taxLocationOn(locations, date);
  // A rate at which it would charge customers, set by an earlier release, waits for it.
  const isTaxedBy = (code: string) =>
    ['STD', SERVICE_TAX_CODE].includes(code) &&
    taxRulesOn(rates, code, date, location).some((rule) => ratePpm(rule) > 0n);
  if (location?.registration_status === 'unconfigured' && (codes ?? ['STD']).some(isTaxedBy)) {
    return problem(
      'TAX_LOCATION_UNCONFIGURED',
      null,
      'Confirm tax registration and review the applicable rules in Settings before posting.',
    );
  }
  const isRegistered = location?.registration_status === 'registered';
  if (!codes && !isRegistered) return null;

  for (const code of codes ?? ['STD']) {
    const [rate, ...others] = taxRulesOn(rates, code, date, location);
    const needsReview = isRegistered || rate?.review_required;
    if (!rate || others.length > 0 || (needsReview && rate.review_state !== 'recorded')) {
      return problem(
        'TAX_RULE_REVIEW_REQUIRED',
        code,
        `Record the ${code} tax rule review for ${date} and this tax location in Settings → Accounting & Taxes.`,
      );
    }
    const expected = expectedRates[code] ?? rate.rate_ppm;
    if (String(rate.rate_ppm) !== String(expected)) {
      return problem(
        'TAX_RULE_RATE_CHANGED',
        code,
        `The reviewed ${code} rate differs from this invoice. Refresh or correct the tax percentage before saving.`,
      );
    }
  }
  return null;
}

/** The sentence of the problem, or null. */
export function taxReviewRefusal(...document: Parameters<typeof taxReviewProblem>): string | null {
  return taxReviewProblem(...document)?.message ?? null;
}

/**
 * Whether a business charges no tax and claims none back: one that isn't registered, or isn't sure yet, until it is confirmed.
 */
export const isUntaxed = (location: Pick<TaxLocationRow, 'registration_status'> | undefined): boolean =>
  location !== undefined && location.registration_status !== 'registered';

/** Whether the business has anything to do with tax: it is registered, or has recorded a rate. Until anybody has said, it may be. */
export const isConcernedByTax = (locations: Rows<TaxLocationRow>, rates: Rows<TaxRateRow>, date: string): boolean =>
  !isUntaxed(taxLocationOn(locations, date)) || (rates ?? []).some(({ rate_ppm }) => Number(rate_ppm) > 0);

/** The location in force: the last one to begin by that day. */
export function taxLocationOn<Row extends TaxLocationRow>(locations: Rows<Row>, date: string): Row | undefined {
  if (!Array.isArray(locations)) return undefined;
  const begun = locations.filter((row: Row) => row.effective_from <= date);
  return begun.reduce<Row | undefined>(
    (latest, row) => (latest && latest.effective_from >= row.effective_from ? latest : row),
    undefined,
  );
}

/** Whether a rate holds on a day: its last day belongs to it. A withholding rule ends before the day that it names. */
export const coversDay = (
  { valid_from, valid_to }: Pick<TaxRateRow, 'valid_from' | 'valid_to'>,
  day: string,
): boolean => valid_from <= day && (!valid_to || valid_to >= day);

/** The rules of a code that cover the day. A rule from before the location in force is none of it. */
export function taxRulesOn(
  rates: Rows<TaxRateRow>,
  code: string,
  date: string,
  location?: TaxLocationRow,
): TaxRateRow[] {
  if (!Array.isArray(rates)) return [];
  return rates.filter(
    (rate: TaxRateRow) =>
      rate.tax_code === code && coversDay(rate, date) && (!location || rate.valid_from >= location.effective_from),
  );
}

/** Suppliers charge the standard rate under a code of its own, where the business has a rule for it on that day. */
export const supplierTaxCode = (rates: Rows<TaxRateRow>, date: string): 'STD' | 'STDP' =>
  taxRulesOn(rates, 'STDP', date).some(({ review_state }) => review_state !== 'disabled') ? 'STDP' : 'STD';

/** Sales tax on services: a business with a rule of this code sells its services under it. */
export const SERVICE_TAX_CODE = 'SVC';

/** The codes by which a device sells without a connection: those with a rate, and those without any. */
export const RATED_CODES: readonly string[] = ['STD', SERVICE_TAX_CODE];
export const UNRATED_CODES: readonly string[] = ['ZERO', 'EXEMPT', 'OUTSIDE_SCOPE'];

/** The services code, if the business has one rule for it on that day. */
export function serviceTaxCode(rates: Rows<TaxRateRow>, date: string): typeof SERVICE_TAX_CODE | null {
  return taxRulesOn(rates, SERVICE_TAX_CODE, date).length === 1 ? SERVICE_TAX_CODE : null;
}

/**
 * The code of the labour of a bill that may have goods, too. One bill states all its prices with their tax, or all without:
 * where both are taxed, and differ in that, all is taxed alike.
 */
export function labourTaxCode(
  rates: Rows<TaxRateRow>,
  date: string,
  { hasGoods }: { readonly hasGoods: boolean },
): 'STD' | typeof SERVICE_TAX_CODE {
  const own = serviceTaxCode(rates, date) ?? 'STD';
  const modesOf = (code: string) =>
    taxRulesOn(rates, code, date).flatMap((rule) => (ratePpm(rule) > 0n ? [rule.mode] : []));
  return hasGoods && new Set([...modesOf('STD'), ...modesOf(own)]).size > 1 ? 'STD' : own;
}

/** The parts per million of a rule. */
export function ratePpm({ rate_ppm }: TaxRateRow): bigint {
  if (!isDigits(String(rate_ppm))) throw new Error('Exact tax rate is unavailable');
  return BigInt(rate_ppm);
}

/** The code that a line is taxed under. */
export function lineTaxCode(
  line: { zero_rated?: boolean | null | undefined; tax_code?: string | null | undefined },
  header = 'STD',
): string {
  return line.zero_rated ? 'ZERO' : (line.tax_code ?? header);
}

/** Typed percentage text as parts per million. Blank is 0, and there is no upper bound. */
export function percentToPpm(text: string | null | undefined): number {
  const [, whole, fraction = ''] = /^(\d{1,3})(?:\.(\d{0,4}))?$/.exec(text?.trim() || '0') ?? [];
  if (whole === undefined) throw new Error('Invalid tax percentage');
  return Number(whole + fraction.padEnd(4, '0'));
}
