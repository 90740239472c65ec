/*
 * Checks what the server says of a company's declarations and draws it as a list of facts with
 * notes to review. An unknown answer becomes a readout only through readReadout, which throws
 * instead of passing on a partial one. drawReadout does no such check and relies on the type of
 * its argument, which is how the history can hand it a readout put together from an old revision.
 * The labels and wording helpers turn codes and gaps into text, so that an undeclared value is
 * named as such.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { element } from '../../core/element.ts';
import type { UKCompanyProfile } from '../../shared/uk/company-data.ts';
import { type Fields, isBoolean } from '../answers/answer-reading.ts';
import { inWords } from './fields.ts';

/** What the server holds of the company's declarations, and what is still missing. */
export interface UKFoundationReadout {
  /**
   * False changes the heading and the line below it, but the facts are drawn either way.
   */
  readonly configured: boolean;
  /** 0 before the first declaration. */
  readonly revision: number;
  /**
   * Absent where no date is held; the form for a change then starts from today's date in London.
   */
  readonly effective_from?: string;
  readonly profile: UKCompanyProfile;
  readonly readiness: {
    /**
     * Null where no period is declared, which the readout says in words.
     */
    readonly accounts_period: { readonly start: string; readonly end: string } | null;
    readonly missing_prerequisites: readonly { readonly action: string }[];
    readonly warnings: readonly string[];
  };
}

/**
 * Each of these must be present and exactly false. A missing claim refuses the answer just as a
 * true one does.
 */
const NEVER = [
  'statutory_approval',
  'vat_return_ready',
  'corporation_tax_return_ready',
  'companies_house_filing_ready',
] as const;

/** Refuses an answer that claims an approval, a filing or a line to the government: none of them exists. */
export function readReadout(answer: unknown): UKFoundationReadout {
  if (!isReadout(answer)) {
    throw new Error(
      'The server returned an incomplete UK foundation readout. No approval or financial result was accepted.',
    );
  }
  return answer;
}

/**
 * Tests the outer shape only: profile and readiness must be records, while their contents are
 * taken as the type describes them.
 */
const isReadout = (answer: unknown): answer is Fields & UKFoundationReadout =>
  isRecord(answer) &&
  isBoolean(answer.configured) &&
  Number.isSafeInteger(answer.revision) &&
  isRecord(answer.profile) &&
  isRecord(answer.readiness) &&
  NEVER.every((claim) => answer[claim] === false) &&
  answer.government_connection === 'not_configured';

/**
 * The keys are also those of the profile's registrations, so one kind finds both its label and its
 * data.
 */
export const REGISTRATION_LABELS = {
  vat: 'VAT',
  corporation_tax: 'Corporation Tax',
  paye: 'Employer scheme (future capability)',
} as const;
export type RegistrationKind = keyof typeof REGISTRATION_LABELS;
/**
 * Sets which registrations the readout shows and in what order. A kind added to the labels must be
 * added here as well to appear.
 */
export const REGISTRATION_KINDS: readonly RegistrationKind[] = ['vat', 'corporation_tax', 'paye'];

/** "dormant_declared" as "Dormant declared". */
export function readable(code: unknown): string {
  const words = inWords(code);
  return words ? words.charAt(0).toUpperCase() + words.slice(1) : 'Not declared';
}

/** Draws a readout in place of what the parent holds. */
export function drawReadout(parent: Element, { configured, revision, profile, readiness }: UKFoundationReadout): void {
  // The company may be null, and each fact about it has a wording for that; reporting is read
  // without such a check.
  const { company, reporting } = profile;
  const { accounts_period: period, missing_prerequisites, warnings } = readiness;
  const facts: readonly (readonly [term: string, description: string])[] = [
    ['Company identity', company ? `${company.legal_name} · ${company.company_number}` : 'Not declared'],
    ['Identity verification', company ? readable(company.source.verification_state) : 'Unconfigured'],
    ['Declared operation status', company ? readable(company.operation_status) : 'Unknown'],
    ...REGISTRATION_KINDS.map(
      (kind) => [`${REGISTRATION_LABELS[kind]} — declared`, registration(profile, kind)] as const,
    ),
    ['Accounts reference date', reporting.accounting_reference_date ?? 'Not declared'],
    ['Accounts period', period ? `${period.start} to ${period.end}` : 'Not declared'],
    ['Framework declaration', joined(readable(reporting.framework), reporting.framework_version)],
    ['Eligibility review', readable(reporting.eligibility.status)],
    ['Government connection', 'Not configured'],
  ];
  // What is missing comes before the warnings, in one list.
  const notes = [...missing_prerequisites.map(({ action }) => action), ...warnings];
  parent.replaceChildren(
    element('h4', {}, configured ? `Confirmed foundation revision ${revision}` : 'No UK company profile is configured'),
    element(
      'p',
      { class: 'muted' },
      configured
        ? 'Business-recorded evidence · review required.'
        : 'GB country selection does not enable or verify a company. Explicitly enable a profile below.',
    ),
    element(
      'dl',
      { class: 'uk-facts' },
      ...facts.map(([term, description]) =>
        element('div', {}, element('dt', {}, term), element('dd', {}, description)),
      ),
    ),
    element(
      'details',
      {},
      element('summary', {}, 'Prerequisites and review notes'),
      element('ul', {}, ...notes.map((note) => element('li', {}, note))),
    ),
  );
}

/**
 * Corporation Tax is told apart because its reference is read from utr_masked, the others' from
 * identifier. The early return also lets the compiler narrow the kind.
 */
function registration({ registrations }: UKCompanyProfile, kind: RegistrationKind): string {
  const { state, effective_from } = registrations[kind];
  const since = effective_from && `effective ${effective_from}`;
  if (kind !== 'corporation_tax') return joined(readable(state), since, registrations[kind].identifier);
  const { utr_masked } = registrations.corporation_tax;
  return joined(readable(state), since, utr_masked && `UTR ${utr_masked}`);
}

/**
 * Drops null and empty parts before joining, so no separator is left hanging: "Registered", null
 * and "X1" give "Registered · X1".
 */
const joined = (...parts: readonly (string | null)[]) => parts.filter(Boolean).join(' · ');
