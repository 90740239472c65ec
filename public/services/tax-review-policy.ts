import {
  isUntaxed,
  type Rows,
  type TaxLocationRow,
  type TaxRateRow,
  type TaxReviewProblem,
  taxLocationOn,
  taxReviewRefusal,
  taxRulesOn,
} from '../../packages/accounting-core/tax-review.ts';
import { CodedError } from '../../packages/shared/coded-error.ts';
import { isDigits } from '../../packages/shared/exact-text.ts';
import type { Phrase } from '../shared/fill-message.ts';

export {
  isUntaxed,
  lineTaxCode,
  percentToPpm,
  SERVICE_TAX_CODE,
  serviceTaxCode,
  type TaxReviewProblem,
  taxLocationOn,
  taxReviewProblem,
  taxReviewRefusal,
} from '../../packages/accounting-core/tax-review.ts';

/** One tax code of the business. */
export interface TaxCodeRow {
  code: string;
  name?: string;
  /** "sales", "purchase", "withholding" or "other". */
  tax_type?: string | null;
  /** Only false means that the tax can't be claimed back. */
  recoverable?: boolean | null;
  /** Only false means that the code is out of use. */
  active?: boolean | null;
}

export type TaxClassification = 'taxable' | 'zero' | 'exempt' | 'outside_scope' | 'not_registered';

/** How a sale is taxed, as the sale forms send it. */
export interface SaleTaxTerms {
  tax_code: string;
  tax_rate_ppm: number;
  classification: TaxClassification;
  /** Some lines are taxed under a code of their own, so every line says its code. */
  mixed: boolean;
}

export interface TaxedSaleLine {
  zero_rated?: boolean | null | undefined;
  tax_code?: string | null | undefined;
  /** A service that isn't taxable. */
  non_taxable?: boolean | null | undefined;
}

/** The tax classification that was stored with a sale. */
export interface TaxSnapshot {
  version: number;
  lines?: readonly { classification: string; code: string }[] | null;
}

/** The supplier's rule with a sentence on how its tax is booked, or why there is none. */
export type PurchaseTaxReviewResult =
  { rate: TaxRateRow; problem: null; explanation: string } | { rate: null; problem: string; explanation?: never };

/** The choices of a sale form. */
type Treatment = 'standard' | Exclude<TaxClassification, 'taxable'>;

/** What a person can choose for a sale, besides leaving it to the lines ("auto"). */
export const TAX_TREATMENTS: Readonly<Record<Treatment, { readonly code: string; readonly label: string }>> =
  Object.freeze({
    standard: { code: 'STD', label: 'Taxable / standard' },
    zero: { code: 'ZERO', label: 'Zero-rated' },
    exempt: { code: 'EXEMPT', label: 'Exempt' },
    outside_scope: { code: 'OUTSIDE_SCOPE', label: 'Outside scope' },
    not_registered: { code: 'STD', label: 'Not tax registered' },
  });

const MAX_PPM = 1_000_000n;

/**
 * The terms of a sale under the chosen treatment, or an error that says what to choose. A rate of zero never makes a
 * sale zero-rated: only the choice does.
 */
export function saleTaxTerms(
  selection: string,
  lines: readonly TaxedSaleLine[],
  locations: Rows<TaxLocationRow>,
  date: string,
  ppm: number | string,
): SaleTaxTerms {
  if (!Array.isArray(locations)) {
    throw new Error('Connect to read tax registration before choosing a classification.');
  }
  if (!isDigits(String(ppm)) || BigInt(ppm) > MAX_PPM) throw new Error('Review the exact tax rate.');
  const rate = Number(ppm);

  const isUnregistered = isUntaxed(taxLocationOn(locations, date));
  if (selection === 'not_registered' && !isUnregistered) {
    throw new Error('Confirm non-registration in Accounting & Taxes before using this classification.');
  }
  if (isUnregistered) {
    if (rate > 0) throw new Error('A non-registered business cannot collect output tax.');
    return { tax_code: 'STD', tax_rate_ppm: 0, classification: 'not_registered', mixed: false };
  }

  const hasLineCodes = lines.some((line) => line.tax_code);
  if (selection === 'auto') {
    if (lines.some((line) => line.non_taxable)) {
      throw new CodedError(
        TREATMENT_NEEDED,
        'Choose the classification for non-taxable services: exempt or outside scope.',
      );
    }
    const mixed = hasLineCodes || lines.some((line) => line.zero_rated);
    return { tax_code: 'STD', tax_rate_ppm: rate, classification: 'taxable', mixed };
  }
  if (!isTreatment(selection)) throw new Error('Choose a supported tax classification.');
  const { code } = TAX_TREATMENTS[selection];
  return selection === 'standard'
    ? { tax_code: code, tax_rate_ppm: rate, classification: 'taxable', mixed: hasLineCodes }
    : { tax_code: code, tax_rate_ppm: 0, classification: selection, mixed: false };
}

/** The sentence of a problem with its tax code and day in slots: only so it has a translation. */
export function problemPhrase({ message, taxCode, date }: ProblemWords): Phrase {
  if (!taxCode || !date) return message;
  const template = message.replace(` ${taxCode} `, ' {code} ').replace(` ${date} `, ' {date} ');
  return template === message ? message : [template, { code: taxCode, date }];
}

type ProblemWords = Pick<TaxReviewProblem, 'message'> & Partial<Pick<TaxReviewProblem, 'taxCode' | 'date'>>;

/** How a saved sale was taxed, in words. */
export function savedTaxLabel(snapshot: TaxSnapshot | null | undefined): string {
  if (snapshot?.version !== 1) return 'Tax classification not recorded on this historical document';
  const labels = (snapshot.lines ?? []).map(({ classification, code }) => {
    return classificationLabel(classification === 'taxable' ? 'standard' : classification) ?? `Tax code ${code}`;
  });
  return [...new Set(labels)].join(' · ') || 'Tax classification unavailable';
}

/** How that reads on papers and returns. Whose registration isn't confirmed yet says nothing of it. */
export function classificationLabel(classification: string | undefined): string | undefined {
  if (classification === 'unconfigured') return 'No tax charged';
  return classification && isTreatment(classification) ? TAX_TREATMENTS[classification].label : undefined;
}

/** The rule for a purchase: the supplier's own treatment, never the rate at which the buyer sells. */
export function purchaseTaxReview(
  locations: Rows<TaxLocationRow>,
  rates: Rows<TaxRateRow>,
  codes: readonly TaxCodeRow[],
  date: string,
  code: string | null | undefined,
): PurchaseTaxReviewResult {
  const location = taxLocationOn(locations, date);
  const buyer = buyerRegistration(location);
  const refuse = (problem: string) => ({ rate: null, problem: `${buyer} ${problem}` });

  if (!code) return refuse('Choose the supplier’s tax treatment; do not assume a standard rate.');
  const taxCode = codes.find((row) => row.code === code && row.active !== false);
  const unavailable = 'This tax code is unavailable. The owner sets it up under Settings → Accounting & Taxes.';
  if (!taxCode) return refuse(unavailable);
  const refusal = taxReviewRefusal(locations, rates, date, [code]);
  const [rate] = taxRulesOn(rates, code, date, location);
  if (refusal || !rate) return refuse(refusal ?? unavailable);

  const hasTax = !/^0+$/.test(String(rate.rate_ppm));
  const isCost = taxCode.tax_type === 'purchase' && taxCode.recoverable === false;
  if (isUntaxed(location) && hasTax && !isCost) {
    return refuse(
      'Supplier-charged tax requires a reviewed nonrecoverable purchase rule; no input tax may be claimed.',
    );
  }
  return { rate, problem: null, explanation: `${buyer} ${bookingOf(hasTax, isCost)}` };
}

function isTreatment(name: string): name is Treatment {
  return Object.hasOwn(TAX_TREATMENTS, name);
}

function buyerRegistration(location: TaxLocationRow | undefined): string {
  if (location?.registration_status === 'not_registered') return 'Buyer is not registered.';
  if (location?.registration_status === 'registered') return 'Buyer is tax registered.';
  return 'Buyer registration is not confirmed yet.';
}

function bookingOf(hasTax: boolean, isCost: boolean): string {
  if (!hasTax) return 'Selected supplier rule has no tax amount. Zero rate alone does not establish an exemption.';
  if (isCost) return 'Supplier tax is included in stock/service cost; no input tax is claimed.';
  return 'Reviewed supplier tax is recorded separately as input tax.';
}

/** The person has to say how the sale is taxed. */
export const TREATMENT_NEEDED = 'TAX_TREATMENT_NEEDED';
