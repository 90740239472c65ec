/*
 * Reads the company's latest declaration from its evidence stream and returns it with its
 * revision. A book without one gets UNDECLARED, a complete profile with nothing filled in, so
 * callers can read its sections without first asking whether anything was declared.
 */
import type { UKCompanyProfile } from '../../../public/shared/uk/company-data.ts';
import type { ReadCall } from '../../http/route.ts';
import { latestEvidence } from './evidence.ts';

export const COMPANY_STREAM = 'company';

export interface DeclaredCompany {
  /** 0 while nothing is declared. */
  readonly revision: number;
  readonly profile: UKCompanyProfile;
}

/** What the company declares of itself today, for all who work from its registrations and periods. */
export function declaredCompany(call: Pick<ReadCall, 'book'>): DeclaredCompany {
  // Revision and profile go by the same latest evidence, so revision 0 comes with UNDECLARED when
  // the stream is empty.
  const latest = latestEvidence(call, COMPANY_STREAM);
  return { revision: latest?.revision ?? 0, profile: latest ? profileOf(latest.payload) : UNDECLARED };
}

/** Each revision holds the whole profile as it was then. */
export const profileOf = ({ profile }: Readonly<Record<string, unknown>>) => profile as UKCompanyProfile;

const NOTHING = { state: 'unknown', effective_from: null, source: null } as const;

/**
 * One object shared by every call that finds no declaration, so callers must not change it. With
 * company null, needCompany in the accounts refuses, while the empty list of periods can still be
 * read.
 */
export const UNDECLARED: UKCompanyProfile = {
  company: null,
  registrations: {
    vat: { ...NOTHING, identifier: null },
    corporation_tax: { ...NOTHING, utr_masked: null },
    paye: { ...NOTHING, identifier: null },
  },
  reporting: {
    framework: 'not_assessed',
    framework_version: null,
    framework_source_uri: null,
    accounting_reference_date: null,
    periods: [],
    current_period_id: null,
    comparative_period_id: null,
    preceding_financial_year_id: null,
    size_evidence: [],
    eligibility: {
      status: 'not_assessed',
      reviewer: null,
      reasons: null,
      source_reference: null,
      evidence_sha256: null,
    },
    uncertainties: {
      first_year: null,
      group_status: 'unknown',
      excluded_category: null,
      audit_exemption_uncertain: false,
      turnover_annualisation_review_required: false,
    },
  },
};
