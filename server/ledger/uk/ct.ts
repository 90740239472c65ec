/*
 * Works out the tax of one period and joins it with its postings in `CORPORATION_TAX`.
 * `computeTax` goes from the profit in the books over the bridge of adjustments and reliefs to the
 * taxable result, gathering problems on the way instead of stopping at the first. While there is
 * one, loss and calculation stay null and `postProvision` refuses. Beside the figures it returns
 * hashes of what they rest on, blockers by stage, and what is provided and paid. `ctContext` tells
 * what a draft can choose from.
 */
import type { CTContext, CTDraft } from '../../../public/shared/uk/ct-data.ts';
import type { CTWorking } from '../../../public/shared/uk/ct-working.ts';
import { readBody } from '../../http/read.ts';
import type { ReadCall } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import { moneyAccounts } from '../money/bank-accounts.ts';
import { ledgerSource, needSterling, openedWithin, pounds, tellChart } from './accounts-books.ts';
import { type DeclaredCompany, declaredCompany } from './company-profile.ts';
import { accountsProfit, type Periods } from './ct-allocation.ts';
import {
  accountProblems,
  assetJournals,
  chargedByHand,
  dedicatedAccounts,
  findLine,
  owedInAll,
  postedTax,
  taxAccountsOf,
} from './ct-books.ts';
import { bridgeProfit } from './ct-bridge.ts';
import { ctDraft } from './ct-draft.ts';
import { postProvision, postSettlement } from './ct-postings.ts';
import {
  keptLosses,
  lineOf,
  namedLoss,
  originOf,
  type Register,
  readRegister,
  reliefStateProblems,
} from './ct-reliefs.ts';
import { bringsLimits, corporationTax, type DayRange, RATES, unknownRates } from './ct-tax.ts';
import { sha256Of } from './digest.ts';
import { ukToday } from './evidence.ts';
import type { CasePosting, Config, DeclaredPeriod, PreparationKind, Source, Working } from './preparation-kind.ts';

/**
 * The Corporation Tax of one ordinary trading company: from the profit in its books, by reviewed adjustments and reliefs that were
 * assessed outside, to the exact tax. Whatever isn't reviewed or supported leaves the tax unknown.
 */
export const CORPORATION_TAX: PreparationKind = {
  kind: 'ct',
  periods: (call) => periodsOf(declaredCompany(call)).tax,
  compute: computeTax,
  provide: postProvision,
  settle: postSettlement,
};

function periodsOf({ profile: { reporting } }: DeclaredCompany): Periods {
  const of = (wanted: string) => reporting.periods.filter(({ kind }) => kind === wanted);
  return { accounts: of('accounts'), tax: of('corporation_tax') };
}

/** What the computation of a period starts from. */
export function ctContext(call: ReadCall): CTContext {
  needSterling(call);
  const company = declaredCompany(call);
  const { revision, profile } = company;
  const { state, utr_masked } = profile.registrations.corporation_tax;
  const { accounts, tax } = periodsOf(company);
  const tell = ({ id, label, start, end }: DeclaredPeriod) => ({ id, label, start, end });
  return {
    company: { legal_name: profile.company?.legal_name ?? '' },
    registration: { state, utr_masked },
    periods: tax.map(tell),
    accounts_periods: accounts.map(tell),
    accounts: tellChart(call),
    dedicated_accounts: dedicatedAccounts(call),
    cash_account_codes: moneyAccounts(call)
      .filter(({ currency }) => currency === 'GBP')
      .map(({ code }) => code),
    foundation_revision: revision,
    source_entries: assetJournals(call),
    source_events: keptLosses(call).map(({ event, period, amount }) => ({
      id: event,
      label: `${period.label} · loss of ${pounds(amount)}`,
    })),
  };
}

function computeTax(call: ReadCall, period: DeclaredPeriod, config: Config, posted: readonly CasePosting[]): Working {
  needSterling(call);
  const draft = readBody(ctDraft, config);
  const company = declaredCompany(call);
  const periods = periodsOf(company);
  // The order matters: the bridge needs both the accounts result and the register, which holds the
  // uses of declared tax periods that start before this one.
  const accounts = accountsProfit(call, draft, period, periods);
  const register = readRegister(call, period, periods.tax);
  const bridge = bridgeProfit(call, draft, { accounts, period, periods: periods.tax, register });
  const taxAccounts = taxAccountsOf(draft);
  const { provided, paid, provisions, isElsewhere } = postedTax(call, taxAccounts, posted);

  // Each check adds its codes to one list, so an editor sees what is wrong together. A single code
  // is enough to leave the tax unknown.
  const problems = [
    ...scopeProblems(call, draft, period),
    ...accountProblems(call, taxAccounts),
    ...(isElsewhere ? ['tax_of_this_period_was_posted_to_other_accounts'] : []),
    ...openingProblems(call, accounts.days),
    ...accounts.problems,
    ...bridge.problems,
    ...reliefStateProblems(draft),
    ...registerProblems(draft),
  ];
  const isSettled = problems.length === 0;
  // A result of 500000 is taxable in full and leaves a loss of 0. A result of -300000 gives a
  // taxable 0 and, by 0 - -300000, a loss of 300000.
  const taxable = bridge.result > 0n ? bridge.result : 0n;
  // Null means unknown and "0" a known nil. `postProvision` answers the two differently, so a zero
  // mustn't stand in for an unsettled figure. What is provided, paid and owed is told in either
  // case.
  const figures: CTWorking = {
    accounting_net_profit_minor: String(accounts.profit.net),
    current_tax_expense_minor: String(accounts.profit.tax),
    pbt_minor: String(accounts.profit.beforeTax),
    bridge: {
      taxable_total_profits_minor: isSettled ? String(taxable) : null,
      loss_minor: isSettled ? String(taxable - bridge.result) : null,
      steps: bridge.steps,
    },
    calculation: isSettled
      ? corporationTax({
          period,
          taxable,
          exemptDistributions: BigInt(draft.exempt_distributions_minor),
          associates: BigInt(draft.associated_companies.count),
        })
      : null,
    posting_journal_ids: provisions,
    provided_minor: String(provided),
    paid_minor: String(paid),
    balance_minor: String(provided - paid),
    relief_register_digest: sha256Of(bridge.reliefs),
    relief_applications: bridge.reliefs,
    accounts_allocation: accounts.told,
  };
  const { provided_minor, paid_minor, balance_minor } = figures;
  // Tax charged by a journal outside these postings blocks the stage `provided` and is kept out of
  // `problems`, so it leaves the computed tax standing.
  return {
    legal_name: company.profile.company?.legal_name ?? '',
    sources: sourcesOf(call, draft, { company, period, days: accounts.days, register, provisions }),
    blockers: [
      ...problems.map((code) => ({ code, stage: 'reviewed' })),
      ...(chargedByHand(call, taxAccounts, period) === 0n
        ? []
        : [{ code: 'tax_of_this_period_is_posted_by_a_journal_which_has_to_be_reversed_first', stage: 'provided' }]),
    ],
    shown: { ...figures },
    now: {
      provided_minor,
      paid_minor,
      balance_minor,
      payable_control: { balance_minor: owedInAll(call, taxAccounts) },
    },
  };
}

/** What the figures rest on. */
function sourcesOf(
  call: ReadCall,
  { relief_applications: reliefs, adjustments }: CTDraft,
  { company, period, days, register, provisions }: Grounds,
): Source[] {
  const source = (name: string, content: unknown): Source => ({ name, sha256: sha256Of(content) });
  // Pairs each asset's line with the day its journal was reversed, so a reversal made after the
  // computation changes the hash.
  const assets = reliefs.flatMap((relief) =>
    relief.kind === 'capital_allowance'
      ? [[relief.source_line_id, findLine(call, relief.source_entry_id, relief.source_line_id)?.reversedOn]]
      : [],
  );
  // A loss that can no longer be confirmed gives the text "undefined", which differs from every
  // amount, so this source changes with it.
  const losses = reliefs.flatMap((relief) =>
    relief.kind === 'loss_brought_forward' ? [[relief.origin_event_id, String(namedLoss(call, relief)?.amount)]] : [],
  );
  const { reporting, company: declared } = company.profile;
  // A later period that the company declares meanwhile doesn't concern this one.
  const periods = reporting.periods.filter(({ start, end }) => start <= days.end && end >= days.start);
  // Three of the sources are left out when they have no content. The last one holds just the names
  // that this draft uses, in its order, so an earlier period's use of another asset doesn't touch
  // it. Whether the period is over is a source too: its content changes on the day after the end.
  return [
    ledgerSource(call, days),
    source('The declared company or its periods', [declared?.company_number, periods]),
    source('The table of tax rates', RATES.map(String)),
    source('Whether the period is over', isOver(call, period)),
    ...(provisions.length > 0 ? [source('What is provided for this tax', provisions)] : []),
    ...(assets.length > 0 ? [source('The journals of the relieved assets', assets)] : []),
    ...(losses.length > 0 ? [source('The computations with the losses brought forward', losses)] : []),
    source(
      'What earlier tax periods have used',
      [...reliefs.map(originOf), ...adjustments.map(lineOf)].map((name) => String(register.get(name))),
    ),
  ];
}

/**
 * What `computeTax` has already read, handed on so that the hashes describe the same values that
 * the figures came from. `days` is the span that `accountsProfit` reports, kept apart from the tax
 * `period`.
 */
interface Grounds {
  readonly company: DeclaredCompany;
  readonly period: DeclaredPeriod;
  readonly days: DayRange;
  readonly register: Register;
  readonly provisions: readonly string[];
}

/**
 * The last day itself isn't over yet: a period to 2024-03-31 is over from 2024-04-01.
 */
const isOver = (call: ReadCall, { end }: DayRange) => end < ukToday(call);

/**
 * Why a period can't be worked out here: only that of an ordinary trading company can, once it is finished, and at most a year
 * long.
 */
function scopeProblems(call: ReadCall, draft: CTDraft, period: DeclaredPeriod): string[] {
  const {
    company,
    period_evidence,
    associated_companies: associates,
    profits_evidence,
    losses,
    capital_allowances,
  } = draft;
  // `profits_evidence` is the evidence itself and not a section that contains one, so it joins the
  // list only in the check below.
  const reviews = [company, period_evidence, associates, losses, capital_allowances].map(({ evidence }) => evidence);
  const year = unknownRates(period);
  // Each pair holds a condition and the code to give if it fails. The codes are built beforehand,
  // also the one with an undefined `year`, which is dropped because its condition then holds. The
  // length is compared with the same day a year on: from 2024-04-01, an end of 2025-03-31 passes
  // and 2025-04-01 doesn't.
  const checks: readonly (readonly [holds: boolean, otherwise: string])[] = [
    [isOver(call, period), 'period_is_not_over'],
    [period.end < shift(period.start, { months: 12 }), 'period_is_longer_than_twelve_months'],
    [year === undefined, `rates_of_financial_year_${year}_are_not_known`],
    [
      [...reviews, profits_evidence].every(({ review_state }) => review_state === 'reviewed'),
      'evidence_is_not_reviewed',
    ],
    [company.residence === 'UK', 'tax_residence_is_not_reviewed'],
    [company.regime !== 'unknown', 'company_regime_is_not_reviewed'],
    [company.regime !== 'special', 'special_company_regimes_are_not_supported'],
    [period_evidence.trade_commenced_on <= period.start, 'trade_began_after_the_start_of_the_period'],
    [
      !bringsLimits(period) || associates.unchanged_throughout_period,
      'associated_companies_changed_around_1_April_2023',
    ],
  ];
  return checks.flatMap(([holds, otherwise]) => (holds ? [] : [otherwise]));
}

/** Problems with what was earned before the book was opened: without it the tax would be too low. */
function openingProblems(call: ReadCall, days: DayRange): string[] {
  const opening = openedWithin(call, days);
  if (!opening) return [];
  const { day, hasResults, isBegun } = opening;
  // Results among the opening balances take precedence over the gaps described below, so at most
  // one code comes back.
  if (hasResults) {
    return [`income_or_costs_came_in_as_opening_balances_on_${day}_and_are_missing_in_the_profit`];
  }
  // Names the stretch to be filled, from the first day of the range to the day on which the
  // balances came in. Both codes below share it.
  const until = `from_${days.start}_until_balances_were_brought_in_on_${day}`;
  return [
    isBegun
      ? `income_and_costs_${until}_are_not_complete:_enter_them_against_the_equity_that_was_brought_in`
      : `no_income_or_cost_is_posted_${until}`,
  ];
}

/** Registers are evidence of what is left. They must at least add up. */
const registerProblems = ({ loss_register, allowance_register }: CTDraft): string[] =>
  Object.entries({ loss_register, allowance_register }).flatMap(([name, rows]) =>
    rows.flatMap(({ opening_minor, used_minor, closing_minor }, at) =>
      BigInt(opening_minor) - BigInt(used_minor) === BigInt(closing_minor)
        ? []
        : [`${name}_row_${at + 1}_does_not_add_up`],
    ),
  );
