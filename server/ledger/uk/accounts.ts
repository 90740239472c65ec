/*
 * Offers the accounts as a kind of preparation and answers what is needed to fill in its evidence:
 * the chart, the catalogue of notes and the journals. Requests go through needCompany, which
 * refuses until a company is declared, and those that name a period go through needPeriod as well.
 * Where ledger amounts or accounts are told, needSterling comes first.
 */
import type { UKReportingPeriod } from '../../../public/shared/uk/company-data.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { journalSources, needSterling, tellChart } from './accounts-books.ts';
import { CAPTIONS } from './accounts-captions.ts';
import { tellCatalogue } from './accounts-catalogue.ts';
import { prepareAccounts } from './accounts-working.ts';
import { type DeclaredCompany, declaredCompany } from './company-profile.ts';
import type { DeclaredPeriod, PreparationKind } from './preparation-kind.ts';

/** The statutory accounts of a small company: from the trial balance, by reviewed captions, to its statements and notes. */
export const ACCOUNTS: PreparationKind = {
  kind: 'accounts',
  // Uses declaredCompany and not needCompany, so a book with nothing declared gets an empty list
  // and no refusal.
  periods: (call) => accountsPeriods(declaredCompany(call)),
  compute: (call, period, config) => {
    needSterling(call);
    const company = needCompany(call);
    return prepareAccounts(call, company, { period, declared: accountsPeriods(company) }, config);
  },
};

/**
 * Periods of corporation tax are left out, so needPeriod answers 404 for their ids too.
 */
const accountsPeriods = ({ profile }: DeclaredCompany): readonly UKReportingPeriod[] =>
  profile.reporting.periods.filter(({ kind }) => kind === 'accounts');

/** What the preparation of accounts starts from. */
export function accountsContext(call: ReadCall) {
  needSterling(call);
  const { revision, profile } = needCompany(call);
  const { framework, periods, current_period_id, comparative_period_id, uncertainties } = profile.reporting;
  return {
    company: { legal_name: profile.company.legal_name },
    reporting: { framework, periods, current_period_id, comparative_period_id, uncertainties },
    accounts: tellChart(call),
    captions: CAPTIONS,
    foundation_revision: revision,
  };
}

/** What the notes of a declared period have to tell. */
export function accountsCatalogue(call: ReadCall, periodId: string, isEarly: boolean) {
  const company = needCompany(call);
  return tellCatalogue(company.profile.reporting.framework, needPeriod(company, periodId).start, isEarly);
}

/** The journals of a declared period, whose lines the evidence names. */
export function accountsSources(call: ReadCall, periodId: string) {
  needSterling(call);
  return journalSources(call, needPeriod(needCompany(call), periodId));
}

/**
 * Builds the profile anew with the checked company, so that its type no longer allows null and
 * callers can read legal_name directly. This relies on refuse never returning.
 */
function needCompany(call: ReadCall) {
  const { revision, profile } = declaredCompany(call);
  const { company } = profile;
  if (!company) refuse(409, 'UK_COMPANY_REQUIRED', 'Declare the company in UK Company first.');
  return { revision, profile: { ...profile, company } };
}

const needPeriod = (company: DeclaredCompany, id: string): DeclaredPeriod =>
  accountsPeriods(company).find((period) => period.id === id) ??
  refuse(404, 'UK_PERIOD_NOT_FOUND', 'The company has not declared this accounts period.');
