/*
 * Keeps the company's declared UK profile as a stream of evidence in which each revision carries
 * the whole profile, not just the section that changed. A change passes the enabling check, goes
 * through the reader of its section, is laid over the current profile and recorded, and the answer
 * is told from that record. What is missing or doubtful isn't stored but worked out from the
 * profile at each telling. The full tax reference takes a path of its own: it goes sealed into a
 * table with one row, and the profile gets a masked form.
 */
import type {
  UKCompanyProfile,
  UKRegistrations,
  UKReporting,
  UKReportingPeriod,
} from '../../../public/shared/uk/company-data.ts';
import { day, flag, id, oneOf, optional, readBody, record, text, whole } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call, ReadCall } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { COMPANY_STREAM, declaredCompany, profileOf, UNDECLARED } from './company-profile.ts';
import {
  type GivenRegistrations,
  problemOf,
  readCompany,
  readRegistrations,
  readReporting,
} from './company-readers.ts';
import { hasPostedTax, openTaxAccounts } from './ct-books.ts';
import { asSent, type Evidence, evidenceHistory, latestEvidence, type Payload, recordEvidence } from './evidence.ts';

/** The company's whole tax reference, sealed. Records, answers and exports have its last four digits. */
export const taxReferenceMigration: Migration = {
  id: '2026-12-28 uk tax reference',
  sql: 'CREATE TABLE server_uk_tax_reference (only INTEGER PRIMARY KEY CHECK (only = 1), sealed TEXT NOT NULL)',
};

/**
 * The shape of the data depends on the section, so it passes through as sent and readSection picks
 * its reader later.
 */
export const companyChange = record({
  id,
  expected_revision: whole(),
  effective_from: day,
  reason: text(500, { min: 1 }),
  section: oneOf('company', 'registrations', 'reporting'),
  data: asSent,
  enable: optional(flag),
});
type CompanyChange = ReturnType<typeof companyChange>;

export const readCompanyProfile = (call: Pick<ReadCall, 'book'>) => tellProfile(latestEvidence(call, COMPANY_STREAM));

/** Enables the profile, which only its first section does, or changes a section of it. */
export function changeCompany(call: Call, change: CompanyChange) {
  const { section, effective_from, reason } = change;
  const stream = { stream: COMPANY_STREAM, kind: 'company', stale: 'UK_PROFILE_STALE' };
  // Building the payload has effects of its own: readSection may replace the sealed reference or
  // open accounts. Don't call it just to try a change out.
  const evidence = recordEvidence(call, stream, change, (latest) => {
    // Before the first revision, only the company section with enable set gets through;
    // registrations with enable set are refused too. Afterwards enable makes no difference here.
    if (!latest && !(section === 'company' && change.enable)) {
      refuse(409, 'UK_PROFILE_DISABLED', 'Enable the UK company profile first, with the company itself.');
    }
    const { profile } = declaredCompany(call);
    // The two other sections are carried over unchanged. companyHistory relies on this, as it
    // tells each revision from its own payload without replaying earlier ones.
    const changed = { ...profile, [section]: readSection(call, change, profile) };
    return { payload: { section, effective_from, reason: reason.trim(), profile: changed } };
  });
  return { ...tellProfile(evidence), event_id: evidence.id, section, entered_by: evidence.created_by };
}

/**
 * The profile from before is needed because two sections depend on it: reporting must keep its
 * taxed periods, and registrations may keep the masked reference. Registrations are what is left
 * after the other two cases.
 */
function readSection(
  call: Call,
  { section, data }: CompanyChange,
  { registrations, reporting: before }: UKCompanyProfile,
) {
  if (section === 'company') return readBody(readCompany, data);
  if (section === 'reporting') {
    const reporting = readBody(readReporting, data);
    const problem = problemOf(reporting);
    if (problem) refuse(422, 'UK_REPORTING_PERIODS', problem);
    keepTaxedPeriods(call, before, reporting);
    // Comes after the refusals, so that a refused declaration opens no accounts. It runs at each
    // reporting change with such a period, which does no harm, since openTaxAccounts passes over
    // accounts it finds.
    if (reporting.periods.some(({ kind }) => kind === 'corporation_tax')) openTaxAccounts(call);
    return reporting;
  }
  return keepReference(call, readBody(readRegistrations, data), registrations);
}

/** Refuses to remove or move a period whose tax is posted: it could be charged again, or to another year. */
function keepTaxedPeriods(call: Call, before: UKReporting, { periods }: UKReporting): void {
  // A period is kept if its id and kind are the same and the old and new days share at least one
  // day, both ends included. A calendar year cut to its first half is kept; the same id moved to
  // the next calendar year is not.
  const isKept = ({ id, kind, start, end }: UKReportingPeriod) =>
    periods.some((now) => now.id === id && now.kind === kind && now.start <= end && now.end >= start);
  // The books are asked only about periods that are no longer kept. Reversed entries don't count
  // in hasPostedTax, so reversing them lifts the refusal.
  const lost = before.periods.find((period) => !isKept(period) && hasPostedTax(call, period.id));
  if (!lost) return;
  refuse(409, 'UK_PERIOD_TAXED', [
    'Corporation Tax is posted for the period "{label}". Keep it and add a new period, or reverse its journal entries first.',
    { label: lost.label },
  ]);
}

const MASK = '*'.repeat(6);

/**
 * Three cases: a reference left out changes nothing, an empty one removes the stored one, and a
 * new one replaces it. The table and the mask must change together, or the profile would show
 * digits of a reference that isn't held.
 */
function keepReference(call: Call, given: GivenRegistrations, before: UKRegistrations): UKRegistrations {
  // Taking utr out here keeps the plain number out of the returned registrations, and so out of
  // the recorded payload.
  const { utr, ...corporationTax } = given.corporation_tax;
  let utr_masked = before.corporation_tax.utr_masked;
  if (utr !== undefined) {
    // The table admits a single row, so the old one has to go before the insert below.
    call.book.run('DELETE FROM server_uk_tax_reference');
    // An empty reference passes through as it is and clears the mask. Otherwise 1234567890 becomes
    // ******7890, with six stars whatever the length.
    utr_masked = utr && MASK + utr.slice(-4);
  }
  if (utr) call.book.run('INSERT INTO server_uk_tax_reference VALUES (1, ?)', [call.people.secrets.seal(utr)]);
  return { ...given, corporation_tax: { ...corporationTax, utr_masked } };
}

/** Stands in every answer: nothing is filed from here, and nobody has approved it. */
const NOTHING_CLAIMED = {
  statutory_approval: false,
  vat_return_ready: false,
  corporation_tax_return_ready: false,
  companies_house_filing_ready: false,
  government_connection: 'not_configured',
} as const;

function tellProfile(evidence: Evidence | undefined) {
  // Without evidence the answer has the same shape, from the undeclared profile with revision 0,
  // but effective_from is absent rather than null.
  const profile = evidence ? profileOf(evidence.payload) : UNDECLARED;
  return {
    configured: evidence !== undefined,
    revision: evidence?.revision ?? 0,
    ...(evidence && { effective_from: evidence.payload.effective_from }),
    profile,
    readiness: {
      accounts_period: currentPeriod(profile.reporting),
      missing_prerequisites: missing(profile).map((action) => ({ action })),
      warnings: warnings(profile),
      ...NOTHING_CLAIMED,
    },
    ...NOTHING_CLAIMED,
  };
}

/**
 * Null when no current period is chosen, or when the chosen id is not among the periods.
 */
function currentPeriod({ periods, current_period_id }: UKReporting) {
  const period = periods.find((one) => one.id === current_period_id);
  return period ? { start: period.start, end: period.end } : null;
}

/** What has to be declared before the company's year can be prepared. */
function missing({ company, registrations, reporting }: UKCompanyProfile): string[] {
  // The first step stands alone, because the others make sense only once a company is declared.
  if (!company) return ['Enable the profile and declare the company.'];
  const { vat, corporation_tax } = registrations;
  const { framework, eligibility, uncertainties, periods, size_evidence } = reporting;
  const needsEligibility = framework === 'FRS_105' || framework === 'FRS_102_1A';
  // The order of the rows is the order of the steps in the answer. A review that found the company
  // ineligible still completes the last step; warnings tells of that outcome instead. For
  // frameworks other than the two above, size and eligibility are not asked for.
  const steps: readonly (readonly [isMissing: boolean, action: string])[] = [
    [company.operation_status === 'unknown', 'Declare whether the company is active or dormant.'],
    [vat.state === 'unknown', 'Declare the VAT registration.'],
    [corporation_tax.state === 'unknown', 'Declare the Corporation Tax registration.'],
    [
      corporation_tax.state === 'registered' && !corporation_tax.utr_masked,
      'Record the Unique Taxpayer Reference of the company.',
    ],
    [framework === 'not_assessed', 'Assess the reporting framework.'],
    [!reporting.accounting_reference_date, 'Declare the accounting reference date.'],
    [!reporting.current_period_id, 'Declare the current accounts period.'],
    [
      !reporting.comparative_period_id && uncertainties.first_year !== true,
      'Declare the comparative accounts period, or that this is the first financial year.',
    ],
    [!periods.some(({ kind }) => kind === 'corporation_tax'), 'Declare the Corporation Tax period.'],
    [needsEligibility && size_evidence.length === 0, 'Record the size of the company for its accounts period.'],
    [
      needsEligibility && !eligibility.status.startsWith('reviewed_'),
      'Have the eligibility for the framework reviewed.',
    ],
  ];
  return steps.filter(([isMissing]) => isMissing).map(([, action]) => action);
}

function warnings({ company, reporting }: UKCompanyProfile): string[] {
  if (!company) return [];
  const { eligibility, uncertainties, framework } = reporting;
  // Only a definite answer raises the group and category warnings; one that is still unknown
  // raises none.
  const doubts: readonly (readonly [isDoubtful: boolean, text: string])[] = [
    [company.source.verification_state === 'self_declared', 'The company is self declared. No register was asked.'],
    [
      eligibility.status === 'reviewed_ineligible' && framework !== 'FRS_102_FULL',
      'The reviewer found the company ineligible for the declared framework.',
    ],
    [uncertainties.group_status === 'group', 'The company belongs to a group, which needs an additional review.'],
    [uncertainties.excluded_category === true, 'The company is in a category that the small company rules exclude.'],
    [uncertainties.audit_exemption_uncertain, 'The audit exemption needs a review.'],
    [uncertainties.turnover_annualisation_review_required, 'The annualised turnover needs a review.'],
  ];
  return doubts.filter(([isDoubtful]) => isDoubtful).map(([, text]) => text);
}

/** Every revision with the whole profile as it was then. */
export function companyHistory(call: Pick<Call, 'book' | 'people'>, after?: number) {
  const { rows, next_revision } = evidenceHistory(call, COMPANY_STREAM, after);
  // Shows the email of whoever entered the revision, or the bare id when that person isn't found.
  const tell = ({ revision, payload, created_by, created_at }: Evidence) => ({
    revision,
    ...change(payload),
    entered_by: call.people.find({ id: created_by })?.email ?? created_by,
    entered_at: created_at,
  });
  return { rows: rows.map(tell), next_revision };
}

/**
 * Names its fields instead of spreading the payload, so that anything else in a payload stays out
 * of the history.
 */
const change = ({ section, effective_from, reason, profile }: Payload) => ({
  section,
  effective_from,
  reason,
  profile,
});
