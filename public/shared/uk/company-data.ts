/**
 * The details that a company in the United Kingdom declares about itself, with their sources. Nobody has verified them. Days
 * are "2026-03-31", amounts texts of minor units.
 */
export interface UKCompanyProfile {
  /** Null until the business enables its profile. */
  readonly company: UKCompany | null;
  readonly registrations: UKRegistrations;
  readonly reporting: UKReporting;
}

export const SOURCE_TYPES = [
  'self_declaration',
  'company_document',
  'accountant_review',
  'official_publication',
] as const;
export const VERIFICATIONS = ['self_declared', 'source_reviewed'] as const;

export interface UKSource {
  readonly source_type: (typeof SOURCE_TYPES)[number];
  readonly source_reference: string;
  readonly source_effective_date: string | null;
  readonly verification_state: (typeof VERIFICATIONS)[number];
  /** The digest of a file that stays on the device. */
  readonly evidence_sha256: string | null;
  readonly reviewer: string | null;
}

export const JURISDICTIONS = ['england_wales', 'scotland', 'northern_ireland'] as const;
export const OPERATION_STATES = ['unknown', 'active', 'dormant_declared'] as const;

export interface UKCompany {
  readonly entity_kind: 'private_limited_company';
  readonly legal_name: string;
  readonly trading_name: string | null;
  readonly company_number: string;
  readonly incorporation_date: string;
  readonly jurisdiction: (typeof JURISDICTIONS)[number];
  readonly registered_office: {
    readonly line1: string;
    readonly line2: string | null;
    readonly city: string;
    readonly postcode: string;
    readonly country_code: 'GB';
  };
  readonly sic_codes: readonly string[];
  readonly operation_status: (typeof OPERATION_STATES)[number];
  readonly source: UKSource;
}

export const REGISTRATION_STATES = ['unknown', 'not_registered', 'pending', 'registered'] as const;

interface UKRegistration {
  readonly state: (typeof REGISTRATION_STATES)[number];
  readonly effective_from: string | null;
  readonly source: UKSource | null;
}

export interface UKNumberedRegistration extends UKRegistration {
  readonly identifier: string | null;
}

export interface UKCorporationTaxRegistration extends UKRegistration {
  /** Six asterisks and the last four digits. The whole reference never leaves the server again. */
  readonly utr_masked: string | null;
}

export interface UKRegistrations {
  readonly vat: UKNumberedRegistration;
  readonly corporation_tax: UKCorporationTaxRegistration;
  readonly paye: UKNumberedRegistration;
}

export const FRAMEWORKS = ['not_assessed', 'FRS_105', 'FRS_102_1A', 'FRS_102_FULL'] as const;
export const PERIOD_KINDS = ['accounts', 'corporation_tax'] as const;
export const ELIGIBILITY_STATES = [
  'not_assessed',
  'candidate',
  'review_required',
  'reviewed_eligible',
  'reviewed_ineligible',
] as const;
export const GROUP_STATES = ['unknown', 'standalone', 'group'] as const;
export const MOST_PERIODS = 30;

/** A period of accounts; its first and last day belong to it. */
export interface UKReportingPeriod {
  readonly id: string;
  readonly kind: (typeof PERIOD_KINDS)[number];
  readonly label: string;
  readonly start: string;
  readonly end: string;
}

/** The figures for the size of the company in an accounts period. Null means unknown, never zero. */
export interface UKSizeEvidence {
  readonly period_id: string;
  readonly currency: string;
  readonly turnover_minor: string | null;
  readonly balance_sheet_total_minor: string | null;
  readonly average_employees: string | null;
  readonly source: UKSource;
}

export interface UKReporting {
  readonly framework: (typeof FRAMEWORKS)[number];
  readonly framework_version: string | null;
  readonly framework_source_uri: string | null;
  /** "03-31". */
  readonly accounting_reference_date: string | null;
  readonly periods: readonly UKReportingPeriod[];
  readonly current_period_id: string | null;
  readonly comparative_period_id: string | null;
  readonly preceding_financial_year_id: string | null;
  readonly size_evidence: readonly UKSizeEvidence[];
  readonly eligibility: {
    readonly status: (typeof ELIGIBILITY_STATES)[number];
    readonly reviewer: string | null;
    readonly reasons: string | null;
    readonly source_reference: string | null;
    readonly evidence_sha256: string | null;
  };
  readonly uncertainties: {
    readonly first_year: boolean | null;
    readonly group_status: (typeof GROUP_STATES)[number];
    readonly excluded_category: boolean | null;
    readonly audit_exemption_uncertain: boolean;
    readonly turnover_annualisation_review_required: boolean;
  };
}
