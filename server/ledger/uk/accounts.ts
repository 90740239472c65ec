import { sum } from '../../../packages/shared/decimal.ts';
import type { AccountsDraft } from '../../../public/shared/uk/accounts-data.ts';
import type { UKReportingPeriod } from '../../../public/shared/uk/company-data.ts';
import { readBody } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import { type AccountSums, earnedSoFar, resultOf } from '../statements/account-sums.ts';
import { type BooksOfPeriod, readStatements } from '../statements/financial-statements.ts';
import { amountsOf } from './accounts-amounts.ts';
import {
  journalSources,
  ledgerSource,
  needSterling,
  type PeriodLedger,
  periodLedger,
  tellChart,
} from './accounts-books.ts';
import { CAPTIONS, type Caption, isCaption } from './accounts-captions.ts';
import { catalogueOf, type Framework, tellCatalogue } from './accounts-catalogue.ts';
import { controlsOn, inventoryOn } from './accounts-controls.ts';
import { checkDisclosures, notesOf } from './accounts-disclosures.ts';
import { accountsDraft } from './accounts-draft.ts';
import { checkRecognition } from './accounts-recognition.ts';
import { checkSchedules } from './accounts-schedules.ts';
import { statementsOf } from './accounts-statements.ts';
import { type DeclaredCompany, declaredCompany } from './company-profile.ts';
import { sha256Of } from './digest.ts';
import { ukToday } from './evidence.ts';
import type { Blocker, Config, DeclaredPeriod, PreparationKind, Source, Working } from './preparation-kind.ts';

/** The statutory accounts of a small company: from the trial balance, by reviewed captions, to its statements and notes. */
export const ACCOUNTS: PreparationKind = {
  kind: 'accounts',
  periods: (call) => accountsPeriods(declaredCompany(call)),
  compute: (call, period, config) => prepareAccounts(call, period, config),
};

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

function needCompany(call: ReadCall) {
  const { revision, profile } = declaredCompany(call);
  const { company } = profile;
  if (!company) refuse(409, 'UK_COMPANY_REQUIRED', 'Declare the company in UK Company first.');
  return { revision, profile: { ...profile, company } };
}

const needPeriod = (company: DeclaredCompany, id: string): DeclaredPeriod =>
  accountsPeriods(company).find((period) => period.id === id) ??
  refuse(404, 'UK_PERIOD_NOT_FOUND', 'The company has not declared this accounts period.');

function prepareAccounts(call: ReadCall, period: DeclaredPeriod, config: Config): Working {
  needSterling(call);
  const draft = readBody(accountsDraft, config);
  const company = needCompany(call);
  const { reporting } = company.profile;
  const catalogue = catalogueOf(draft.framework, period.start, draft.early_adoption);
  const earlier = accountsPeriods(company).find(({ id }) => id === draft.comparative_period_id);

  const { current, comparative } = readStatements(call, {
    ...{ from: period.start, to: period.end },
    ...(earlier && { compare_from: earlier.start, compare_to: earlier.end }),
  });
  const ledger = periodLedger(call, current);
  const captionOf = captionsOf(ledger, draft);
  const { presentation } = draft;
  const sorting = { ledger, captionOf, presentation };
  const amounts = amountsOf(call, current, { ...sorting, isComparative: false });
  const earlierAmounts = comparative && amountsOf(call, comparative, { ...sorting, isComparative: true });
  const inventory = inventoryOn(call, period.end);
  const controls = controlsOn(call, period.end, current.accounts, inventory);

  const accounts = tellChart(call);
  const underCaption = (captions: readonly Caption[]) =>
    accounts.filter(({ id }) => captions.some((caption) => captionOf(id) === caption));
  const held = (caption: Caption) => sum(underCaption([caption]).map(({ id }) => ledger.closing(id)));
  const recognition = checkRecognition({ ledger, captionOf, held }, catalogue.gaps, draft.recognition_reviews);
  const inPeriod = resultOf(current.accounts);
  const earned = {
    account: accounts.find(({ code }) => code === RETAINED)?.id,
    before: earnedSoFar(current.accounts) - inPeriod,
    inPeriod,
  };

  const figures = [
    ...declarationGaps(call, company, draft, period, earlier),
    ...openedLate(call, period, earlier),
    ...controls.filter(({ balanced }) => balanced === false).map(({ name }) => `${name} does not agree`),
    ...amounts.found,
    ...(earlierAmounts?.found ?? []),
    ...draft.foreign_currency_reviews.map(
      ({ journal_id }) => `currency review of ${ledger.nameOf(journal_id)} which is kept in GBP`,
    ),
    ...checkSchedules({ ledger, captionOf, earned }, draft.schedules),
    ...recognition.found,
  ];
  const scheduled = draft.schedules.fixed_assets.flatMap((row) => [
    ...row.cost_account_ids,
    ...row.depreciation_account_ids,
  ]);
  const isUsed = ({ id }: { readonly id: string }) => ledger.opening(id) !== 0n || ledger.closing(id) !== 0n;
  const unscheduled = catalogue.topics
    .flatMap(({ about = [] }) => underCaption(about))
    .filter((account) => isUsed(account) && !scheduled.includes(account.id));
  const notes = [
    ...checkDisclosures(catalogue, draft, ({ about = [] }) => underCaption(about).some(isUsed)),
    ...unscheduled.map(({ code, name }) => `account ${code} ${name} is in no fixed assets schedule`),
    ...eligibilityGaps(company),
    ...presentationGaps(draft, captionOf, amounts.amounts),
  ];

  const statements =
    presentation &&
    !(isMicro(draft) && presentation.format === 'adapted') &&
    statementsOf(draft.framework as Framework, presentation, amounts, earlierAmounts);
  return {
    legal_name: company.profile.company.legal_name,
    sources: [
      ledgerSource(call, period),
      ...(earlier ? [ledgerSource(call, earlier)] : []),
      ledgerSource(call, { end: shift((earlier ?? period).start, { days: -1 }) }),
      source(
        'The chart of accounts',
        current.accounts.map(({ account, type }) => [account, type]),
      ),
      source('The stock of the accounts date', [inventory.ledger_cost_value, inventory.movement_cost_value]),
      source('The declaration of the company', [
        ...[company.profile.company, period, earlier],
        ...[reporting.framework, reporting.eligibility, reporting.uncertainties],
      ]),
      source('The catalogue of notes', tellCatalogue(draft.framework, period.start, draft.early_adoption)),
    ],
    blockers: [...blockersOf('figures_reconciled', figures), ...blockersOf('disclosures_reviewed', notes)],
    shown: {
      controls: { checks: controls },
      inventory_history: inventory,
      figures: { current: tellBooks(current), ...(comparative && { comparative: tellBooks(comparative) }) },
      disclosures: draft.disclosures.map(({ topic, state, reason }) => ({ topic, state, reason })),
      ...(statements && { presentation: copiesOf(draft, statements) }),
      schedules: draft.schedules,
      recognition_evidence: { verified: recognition.verified },
    },
  };
}

/** Where the profits of all years are shown, though they stand in no account. */
const RETAINED = '3100';

const source = (name: string, content: unknown): Source => ({ name, sha256: sha256Of(content) });

const blockersOf = (stage: string, sentences: readonly string[]): Blocker[] =>
  [...new Set(sentences)].map((sentence) => ({ code: sentence.replaceAll(' ', '_'), stage }));

/** An account has the caption that was reviewed, as long as that is one for accounts of its type. */
function captionsOf(ledger: PeriodLedger, { mappings }: AccountsDraft) {
  const captions = new Map<string, Caption>();
  for (const { account_id, caption } of mappings) {
    if (isCaption(caption) && CAPTIONS[caption] === ledger.account(account_id)?.type) captions.set(account_id, caption);
  }
  return (accountId: string) => captions.get(accountId);
}

/** Equity begins with what the business brought into its book, also where it did so in the period. */
function tellBooks({ from, to, accounts, statements }: BooksOfPeriod) {
  const ofEquity = ({ type }: AccountSums) => type === 'Equity';
  const direct = -sum(accounts.filter(ofEquity).map(({ period }) => period));
  const opening = BigInt(statements.equity_changes.closing_minor) - resultOf(accounts) - direct;
  return {
    ...{ from, to },
    ...statements,
    equity_changes: {
      ...statements.equity_changes,
      opening_minor: String(opening),
      direct_movement_minor: String(direct),
    },
  };
}

/** The public is shown neither the result of the year nor notes that weren't reviewed for it. */
function copiesOf({ disclosures, public_copy }: AccountsDraft, statements: ReturnType<typeof statementsOf>) {
  const notes = notesOf(disclosures);
  const members = { statements, notes };
  if (!public_copy) return { members };
  const copy = {
    statements: { 'balance sheet': statements['balance sheet'] },
    notes: notes.filter(({ topic }) => public_copy.required_note_topics.includes(topic)),
  };
  return { members, public: copy, filleted: copy };
}

function declarationGaps(
  call: ReadCall,
  { profile: { reporting } }: DeclaredCompany,
  draft: AccountsDraft,
  period: DeclaredPeriod,
  earlier: DeclaredPeriod | undefined,
): string[] {
  const found: string[] = [];
  if (draft.framework !== reporting.framework) found.push(`the company now declares ${reporting.framework}`);
  if (period.end >= ukToday(call)) found.push(`the period ends on ${period.end} and is not over`);
  if (draft.comparative_period_id && !earlier) found.push('the comparative period is no longer declared');
  if (!draft.comparative_period_id && reporting.uncertainties.first_year !== true) {
    found.push('the comparative period is missing and these are not declared as first accounts');
  }
  if (earlier && shift(earlier.end, { days: 1 }) !== period.start) {
    found.push(`the comparative period does not end on the day before ${period.start}`);
  }
  return found;
}

/** What a business earned before it brought its balances into this book isn't in it, so the earlier year would show too little. */
function openedLate({ book, tenant }: ReadCall, period: DeclaredPeriod, earlier: DeclaredPeriod | undefined): string[] {
  if (!earlier) return [];
  const latest = book.get(
    `SELECT MAX(entry_date) AS day FROM journal_entries e
     WHERE tenant_id = ?1 AND source_type = 'opening_balance' AND state <> 'superseded' AND entry_date <= ?2
       AND NOT EXISTS (SELECT 1 FROM journal_entries r
         WHERE r.tenant_id = ?1 AND r.source_type = 'reversal' AND r.source_id = e.id)`,
    [tenant.id, period.end],
  )?.day;
  if (!latest || String(latest) <= earlier.start) return [];
  return [`balances were brought into this book on ${latest} so the comparative figures are not complete`];
}

/** Whether the company may use the framework at all is for a reviewer to say. */
function eligibilityGaps({ profile: { reporting } }: DeclaredCompany): string[] {
  const { eligibility, uncertainties } = reporting;
  const found: string[] = [];
  if (eligibility.status !== 'reviewed_eligible') found.push(`eligibility for ${reporting.framework} is not reviewed`);
  if (uncertainties.excluded_category !== false) found.push('an excluded company category is not ruled out');
  if (uncertainties.group_status === 'group') found.push('group accounts are not supported');
  if (uncertainties.group_status === 'unknown') found.push('whether the company stands alone is not declared');
  return found;
}

/** What a micro-entity can't have: it measures at cost, and provides no deferred tax. */
const NOT_FOR_MICRO: readonly Caption[] = ['deferred_tax', 'deferred_tax_asset', 'revaluation_reserve'];
const isMicro = ({ framework }: AccountsDraft) => framework === 'FRS_105';

function presentationGaps(
  draft: AccountsDraft,
  captionOf: (accountId: string) => Caption | undefined,
  amounts: readonly { readonly caption: Caption }[],
): string[] {
  const { presentation } = draft;
  const used = new Set(amounts.map(({ caption }) => caption));
  const found = isMicro(draft)
    ? NOT_FOR_MICRO.filter((caption) => used.has(caption)).map((caption) => `FRS 105 allows no ${caption}`)
    : [];
  if (!presentation) return [...found, 'presentation format and maturities are not reviewed'];
  if (isMicro(draft) && presentation.format === 'adapted') found.push('FRS 105 allows no adapted format');
  if (presentation.company_type === 'limited_by_guarantee' && used.has('called_up_share_capital')) {
    found.push('a company limited by guarantee has share capital in the ledger');
  }
  const unplaced = [...presentation.liability_terms, ...presentation.asset_terms].filter(
    ({ account_id }) => !captionOf(account_id),
  );
  return unplaced.length > 0 ? [...found, 'maturity is given for an account without caption'] : found;
}
