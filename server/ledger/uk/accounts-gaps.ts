import type { AccountsDraft } from '../../../public/shared/uk/accounts-data.ts';
import type { ReadCall } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import type { BooksOfPeriod } from '../statements/financial-statements.ts';
import { equityOfEntries, openedWithin, pounds } from './accounts-books.ts';
import type { Caption } from './accounts-captions.ts';
import type { SortedBooks } from './accounts-sorted.ts';
import type { DeclaredCompany } from './company-profile.ts';
import { ukToday } from './evidence.ts';
import type { DeclaredPeriod } from './preparation-kind.ts';

/** What the company's declaration lacks for these accounts. */
export function declarationGaps(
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
export function openedLate(
  call: ReadCall,
  period: DeclaredPeriod,
  earlier: DeclaredPeriod | undefined,
  { captionOf, comparative }: Pick<SortedBooks, 'captionOf' | 'comparative'>,
): string[] {
  const isAtYearEnd = comparative?.openedOn !== undefined;
  const opening = openedWithin(call, {
    start: isAtYearEnd ? period.start : (earlier ?? period).start,
    end: period.end,
  });
  const found = isAtYearEnd ? openedAtYearEnd(call, comparative) : [];
  if (!opening) return found;
  if (earlier) {
    const words = `balances were brought into this book on ${opening.day} so the comparative figures are not complete`;
    return [...found, `${words}: bring them in on ${earlier.end} instead`];
  }
  // First accounts have no profits of earlier years.
  const isProfit = (account: string) => captionOf(account) === 'profit_and_loss_account';
  const what = opening.hasResults ? 'income or costs' : opening.equity.some(isProfit) ? 'earlier profits' : undefined;
  return what
    ? [`${what} came in as opening balances on ${opening.day} and are missing in the result of the period`]
    : [];
}

/**
 * Problems of a business that moved here at the turn of the year. It brought the balance sheet of the last day, but a journal has
 * to enter the result of that year against the equity that came in.
 */
function openedAtYearEnd(call: ReadCall, { to, accounts, openedOn }: BooksOfPeriod): string[] {
  const hasResults = accounts.some(({ type, period }) => (type === 'Income' || type === 'Expense') && period !== 0n);
  const left = equityOfEntries(call, to);
  return [
    ...(hasResults
      ? []
      : [
          `income and costs of the earlier year are missing: enter them in one journal of ${to} against the equity that was brought in`,
        ]),
    ...(left === 0n
      ? []
      : [
          `entries from before the balances of ${openedOn} change equity by ${pounds(left)}: enter them against the equity that was brought in`,
        ]),
  ];
}

/** Whether the company may use the framework at all is for a reviewer to say. */
export function eligibilityGaps({ profile: { reporting } }: DeclaredCompany): string[] {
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

export const isMicro = ({ framework }: AccountsDraft) => framework === 'FRS_105';

/** What keeps the figures from being shown in their format. */
export function presentationGaps(
  draft: AccountsDraft,
  { captionOf, amounts }: Pick<SortedBooks, 'captionOf' | 'amounts'>,
): string[] {
  const { presentation } = draft;
  const used = new Set(amounts.amounts.map(({ caption }) => caption));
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
