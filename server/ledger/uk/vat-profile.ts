import { day, flag, Misfit, oneOf, optional, readBody, record, text } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall, Reader } from '../../http/route.ts';
import { declaredCompany } from './company-profile.ts';
import { type EvidenceRequest, latestEvidence, type Payload, readRow, recordEvidence, UNFILED } from './evidence.ts';
import { VAT_TREATMENTS, vatProof } from './vat-facts.ts';

/** How the business accounts for VAT, as it declares it. Every revision holds from its first day until the next one's. */

/** Whole pence, or parts per million, as text. */
export const wholeText: Reader<string> = (value) => {
  if (typeof value !== 'string' || !/^(0|[1-9]\d{0,14})$/.test(value))
    throw new Misfit('must be a whole number as text');
  return value;
};

const common = {
  scheme: oneOf('standard_accrual', 'cash', 'flat_rate', 'annual', 'retail', 'margin'),
  effective_from: day,
  effective_to: optional(day),
  frequency: oneOf('monthly', 'quarterly', 'annual', 'other_reviewed'),
  tax_point_basis: oneOf('reviewed_source'),
  partial_exemption: flag,
  expected_taxable_turnover_minor: optional(wholeText),
  flat_rate_ppm: optional(wholeText),
  flat_rate_category: optional(text(200)),
  turnover_basis: optional(oneOf('invoice', 'cash')),
  annual_payment_frequency: optional(oneOf('quarterly', 'monthly')),
  annual_estimated_liability_minor: optional(wholeText),
  ...vatProof,
};
const profileData = record(common);

export type VatProfile = ReturnType<typeof profileData>;

/** What each scheme has to say of itself. */
const TERMS: Readonly<Record<string, readonly (keyof VatProfile)[]>> = {
  flat_rate: ['flat_rate_ppm', 'flat_rate_category', 'turnover_basis'],
  annual: ['annual_payment_frequency', 'annual_estimated_liability_minor'],
};

const PROFILE = { stream: 'profile', kind: 'profile', stale: 'UK_VAT_STALE' };

export function recordProfile(call: Call, request: EvidenceRequest & { readonly data: Payload }) {
  return recordEvidence(call, PROFILE, request, () => {
    const profile = readBody(profileData, request.data);
    const { scheme, effective_from: from, effective_to: to } = profile;
    if (to && to < from) refuse(422, 'INVALID_PERIOD', 'The first day must not come after the last.');
    const asked = scheme === 'standard_accrual' ? [] : ['expected_taxable_turnover_minor' as const];
    const missing = [...asked, ...(TERMS[scheme] ?? [])].find((name) => profile[name] === undefined);
    if (missing) refuse(422, 'INVALID_FIELD', `This scheme needs a value for "${missing}".`, { field: missing });
    if (Number(profile.flat_rate_ppm ?? 0) >= 1_000_000) {
      refuse(422, 'INVALID_FIELD', 'A flat rate lies below 100%.', { field: 'flat_rate_ppm' });
    }
    return { payload: request.data };
  });
}

export function readVatProfile(call: Pick<ReadCall, 'book'>) {
  const event = latestEvidence(call, PROFILE.stream);
  const { state, identifier } = declaredCompany(call).profile.registrations.vat;
  return {
    configured: event !== undefined,
    revision: event?.revision ?? 0,
    ...UNFILED,
    registration: { state, identifier },
    treatments: ['unknown', ...Object.keys(VAT_TREATMENTS)],
    ...(event && { event }),
  };
}

/** The declaration that holds on a day: the latest one that has begun by then. */
export function profileOn({ book }: Pick<ReadCall, 'book'>, date: string): VatProfile | undefined {
  const row = book.get(
    `SELECT * FROM server_uk_evidence WHERE stream = ? AND payload ->> 'effective_from' <= ?
     ORDER BY revision DESC LIMIT 1`,
    [PROFILE.stream, date],
  );
  return row && profileData(readRow(row).payload);
}

/** Whether the business ever declared a scheme with no more turnover than this. */
export const wasDeclared = ({ book }: Pick<ReadCall, 'book'>, scheme: string, turnover: bigint): boolean =>
  book.get(
    `SELECT 1 FROM server_uk_evidence WHERE stream = ? AND payload ->> 'scheme' = ?
       AND CAST(payload ->> 'expected_taxable_turnover_minor' AS INTEGER) <= ?`,
    [PROFILE.stream, scheme, turnover],
  ) !== undefined;

/** Since when the business has been in the scheme of a day without a break; empty where no other one was declared before. */
export function schemeSince(call: Pick<ReadCall, 'book'>, day: string): string {
  const { scheme } = profileOn(call, day) ?? {};
  const starts = startsOf(call).filter((start) => start <= day);
  const other = starts.findLastIndex((start) => profileOn(call, start)?.scheme !== scheme);
  return other < 0 ? '' : (starts[other + 1] ?? '');
}

/** The first days of all that was declared. */
const startsOf = ({ book }: Pick<ReadCall, 'book'>): string[] =>
  book
    .all(
      "SELECT DISTINCT payload ->> 'effective_from' AS first_day FROM server_uk_evidence WHERE stream = ? ORDER BY first_day",
      [PROFILE.stream],
    )
    .map(({ first_day }) => String(first_day));

/** What makes a supply count: its tax point, or its payment; that of everything, or only of what the business sold. */
export type Basis = 'invoice' | 'paid' | 'paid_sales';

export const basisOf = ({ scheme, turnover_basis }: Pick<VatProfile, 'scheme' | 'turnover_basis'>): Basis => {
  if (scheme === 'cash') return 'paid';
  return scheme === 'flat_rate' && turnover_basis === 'cash' ? 'paid_sales' : 'invoice';
};

/** What made supplies count, and from which day on, the first one first. */
export const basesOf = (call: Pick<ReadCall, 'book'>): readonly { readonly from: string; readonly basis: Basis }[] =>
  startsOf(call).flatMap((from) => {
    const profile = profileOn(call, from);
    return profile ? { from, basis: basisOf(profile) } : [];
  });
