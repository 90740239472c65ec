import { day, flag, Misfit, oneOf, optional, readBody, record, text, whole } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall, Reader } from '../../http/route.ts';
import { declaredCompany } from './company-profile.ts';
import {
  type EvidenceRequest,
  latestEvidence,
  type Payload,
  readRow,
  recordEvidence,
  UNFILED,
  ukToday,
} from './evidence.ts';
import { VAT_TREATMENTS, vatProof } from './vat-facts.ts';

/** How the business accounts for VAT, as it declares it. Each declaration holds from its first day until the next one's. */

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
  /** The declaration that was a mistake, and gives way as if it had never been made. */
  corrects_revision: optional(whole({ min: 1 })),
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
  return recordEvidence(call, PROFILE, request, (latest) => {
    const profile = readBody(profileData, request.data);
    const { scheme, effective_from: from, effective_to: to } = profile;
    if (to && to < from) refuse(422, 'INVALID_PERIOD', 'The first day must not come after the last.');
    const asked = scheme === 'standard_accrual' ? [] : ['expected_taxable_turnover_minor' as const];
    const missing = [...asked, ...(TERMS[scheme] ?? [])].find((name) => profile[name] === undefined);
    if (missing) refuse(422, 'INVALID_FIELD', `This scheme needs a value for "${missing}".`, { field: missing });
    if (Number(profile.flat_rate_ppm ?? 0) >= 1_000_000) {
      refuse(422, 'INVALID_FIELD', 'A flat rate lies below 100%.', { field: 'flat_rate_ppm' });
    }
    needReported(call, { revision: (latest?.revision ?? 0) + 1, payload: request.data, profile });
    return { payload: request.data };
  });
}

/** Refuses another scheme for days that were reported already: the next quarter would report them once more. */
function needReported(call: Call, declared: Declared): void {
  const all = declarations(call);
  const [before, after] = [inForce(all), inForce([...all, declared])];
  const termsOn = (held: readonly Declared[], date: unknown) => {
    const profile = heldOn(held, String(date))?.profile;
    return profile && [profile.scheme, profile.flat_rate_ppm, basisOf(profile)].join();
  };
  const used = call.book
    .all(
      "SELECT payload ->> 'from' AS first, payload ->> 'to' AS last FROM server_uk_latest_evidence WHERE kind = 'review'",
    )
    .filter(({ last }) => String(last) < ukToday(call))
    .find(({ first, last }) => [first, last].some((date) => termsOn(before, date) !== termsOn(after, date)));
  if (!used) return;
  const period = `The VAT from ${used.first} to ${used.last}`;
  refuse(
    409,
    'UK_VAT_SCHEME_USED',
    `${period} was reviewed by the scheme that was declared for it, so that one stays. Declare the right one from the day after.`,
  );
}

interface Declared {
  readonly revision: number;
  readonly payload: Payload;
  readonly profile: VatProfile;
}

const declarations = ({ book }: Pick<ReadCall, 'book'>): Declared[] =>
  book
    .all('SELECT * FROM server_uk_evidence WHERE stream = ? ORDER BY revision', [PROFILE.stream])
    .map(readRow)
    .map(({ revision, payload }) => ({ revision, payload, profile: profileData(payload) }));

/** What of all that was declared holds, by its first day. */
function inForce(all: readonly Declared[]): Declared[] {
  // Earlier releases could correct nothing: there, a declaration replaced all before it from its first day on.
  const isReplaced = ({ revision, profile }: Declared) =>
    all.some(({ revision: later, payload, profile: { effective_from: from, corrects_revision } }) => {
      if (corrects_revision === revision) return true;
      const isSameDay = from === profile.effective_from;
      return later > revision && (isSameDay || (!('corrects_revision' in payload) && from < profile.effective_from));
    });
  return all
    .filter((one) => !isReplaced(one))
    .sort((one, other) => (one.profile.effective_from < other.profile.effective_from ? -1 : 1));
}

const heldOn = (held: readonly Declared[], date: string): Declared | undefined =>
  held.findLast(({ profile }) => profile.effective_from <= date);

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

/** The declaration that holds on a day. */
export const profileOn = (call: Pick<ReadCall, 'book'>, date: string): VatProfile | undefined =>
  heldOn(inForce(declarations(call)), date)?.profile;

/** Whether the business ever declared the scheme with at most this turnover, not counting declarations made by mistake. */
export const wasDeclared = ({ book }: Pick<ReadCall, 'book'>, scheme: string, turnover: bigint): boolean =>
  book.get(
    `SELECT 1 FROM server_uk_evidence e WHERE stream = ?1 AND payload ->> 'scheme' = ?2
       AND CAST(payload ->> 'expected_taxable_turnover_minor' AS INTEGER) <= ?3
       AND NOT EXISTS (SELECT 1 FROM server_uk_evidence WHERE stream = ?1 AND payload ->> 'corrects_revision' = e.revision)`,
    [PROFILE.stream, scheme, turnover],
  ) !== undefined;

/** Since when the business has been in the scheme of a day without a break; empty where no other one was declared before. */
export function schemeSince(call: Pick<ReadCall, 'book'>, day: string): string {
  const begun = inForce(declarations(call)).filter(({ profile }) => profile.effective_from <= day);
  const scheme = begun.at(-1)?.profile.scheme;
  const other = begun.findLastIndex(({ profile }) => profile.scheme !== scheme);
  return other < 0 ? '' : (begun[other + 1]?.profile.effective_from ?? '');
}

/** What makes a supply count: its tax point, or its payment; that of everything, or only of what the business sold. */
export type Basis = 'invoice' | 'paid' | 'paid_sales';

export const basisOf = ({ scheme, turnover_basis }: Pick<VatProfile, 'scheme' | 'turnover_basis'>): Basis => {
  if (scheme === 'cash') return 'paid';
  return scheme === 'flat_rate' && turnover_basis === 'cash' ? 'paid_sales' : 'invoice';
};

/** What made supplies count, and from which day on, the first one first. */
export const basesOf = (call: Pick<ReadCall, 'book'>): readonly { readonly from: string; readonly basis: Basis }[] =>
  inForce(declarations(call)).map(({ profile }) => ({ from: profile.effective_from, basis: basisOf(profile) }));
