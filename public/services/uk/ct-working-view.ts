/*
 * Draws the retained working of a Corporation Tax case from top to bottom: the tax calculation,
 * the retained totals, the current balances once the case is past draft, the bridge steps and the
 * evidence. No tax is worked out here; payload values are checked, formatted with the tools passed
 * in and appended to the parent. A missing calculation becomes words, while one in an unexpected
 * form throws and stops whatever would follow it.
 */
import { type CTFinancialYear, RATE_REGIMES, type RateRegime } from '../../shared/uk/ct-working.ts';
import { type Fields, fieldsOf, isList } from '../answers/answer-reading.ts';
import { renderUKCTEvidenceWorking } from './ct-evidence-view.ts';
import { exactReader } from './ct-exact-figures.ts';
import { inWords } from './fields.ts';
import type { PreparationTools, WorkingView } from './preparation-tools.ts';

/**
 * The retained working of Corporation Tax. Every figure is the server's. What is missing is said in words and never shown as zero;
 * what is there in another form ends the drawing.
 */
export const drawCTWorking: WorkingView = (parent, { stage, payload, current_working: now }, tools) => {
  const { table, note, amount } = tools;
  const { calculation } = payload;
  const bridge = fieldsOf(payload.bridge);
  const taxable = bridge.taxable_total_profits_minor;
  // Comes first, so a malformed calculation throws before the totals below are drawn. A missing
  // one draws a single "Unavailable" row and returns, and the totals still follow.
  renderUKCTCalculation(parent, calculation, tools);
  table(parent, 'Retained CT computation · GBP', [
    ['Accounting net profit', amount(payload.accounting_net_profit_minor)],
    ['Current-tax expense added back', amount(payload.current_tax_expense_minor)],
    ['Accounting profit before tax', amount(payload.pbt_minor)],
    ['Taxable total profits', isMissing(taxable) ? 'Unavailable — review exceptions' : amount(taxable)],
    ['Exact tax result', taxResult(calculation, tools)],
    ['Already provided', amount(payload.provided_minor)],
    ['Paid through this CT case', amount(payload.paid_minor)],
    ['Case outstanding at retained snapshot', amount(payload.balance_minor)],
  ]);
  // The table above shows the figures as retained with this revision; this one shows them as they
  // stand now, so the two may differ. A draft gets only the retained ones.
  if (now && stage !== 'draft') {
    table(parent, 'Current canonical CT control readout', [
      ['Current case provided', amount(now.provided_minor)],
      ['Current case paid', amount(now.paid_minor)],
      ['Current case balance', amount(now.balance_minor)],
      ['Dedicated payable account, all periods', amount(fieldsOf(now.payable_control).balance_minor)],
    ]);
  }
  // Steps are drawn in the order received, since each carries the running profit after it. An
  // absent or non-list value gives no lines and no error.
  for (const { adjustment_code, sign, amount_minor, applied, running_profit_minor } of rowsIn(bridge.steps)) {
    const state = applied ? 'included' : 'unsupported/unreviewed';
    const running = `running profit ${amount(running_profit_minor)}`;
    note(parent, [inWords(adjustment_code), `${sign} ${amount(amount_minor)}`, state, running].join(' · '));
  }
  renderUKCTEvidenceWorking(parent, payload, tools);
};

/**
 * Only what the calculation needs, so a caller of the exported function can pass these two tools
 * without the rest.
 */
type Tools = Pick<PreparationTools, 'table' | 'amount'>;

/**
 * Anything that is no list counts as empty. The caller decides what that means: no step lines for
 * the bridge, but an error for the financial years.
 */
const rowsIn = (value: unknown): Fields[] => (isList(value) ? value.map(fieldsOf) : []);
/**
 * Zero and empty text are not missing: a retained "0" is shown as an amount, never as unavailable.
 */
const isMissing = (value: unknown) => value === undefined || value === null;

/**
 * Gives one of three texts: no calculation, a whole-pence figure, or only the fraction.
 */
function taxResult(calculation: unknown, { amount }: Tools): string {
  if (!calculation) return 'Unavailable — not assumed zero';
  const { exact_tax_minor: exact, tax_rational_minor: tax } = fieldsOf(calculation);
  const { numerator, denominator } = fieldsOf(tax);
  if (!isMissing(exact)) {
    // The denominator is compared as text. With exact "250", numerator "1001" and denominator "4",
    // the row shows the amount of 250 pence, "rounded down from 1001/4 pence". The rounding is
    // already in the retained figure; this only words it.
    return denominator === '1'
      ? amount(exact)
      : `${amount(exact)} — rounded down from ${numerator}/${denominator} pence`;
  }
  // Without an exact figure the fraction stays as it is, because rounding it here would show an
  // amount that was not retained.
  return `Rational pence ${numerator}/${denominator} — no posting rounding policy`;
}

/** How the tax comes from the taxed profits: overall, and for each financial year. */
export function renderUKCTCalculation(parent: HTMLElement, calculation: unknown, tools: Tools): void {
  const { table } = tools;
  if (!calculation) {
    const unavailable = 'Unavailable — resolve the retained scope and source exceptions';
    table(parent, 'CT rate and marginal-relief working', [['Calculation', unavailable]]);
    return;
  }
  const told = fieldsOf(calculation);
  const years = rowsIn(told.financial_years);
  // Checked before any table is drawn. Currency and unit must match because the rows below read
  // every value as GBP pence or fractions of them, and at least one financial year is required.
  if (told.currency !== 'GBP' || told.amount_unit !== 'rational_minor' || years.length === 0) {
    throw new Error('The retained exact GBP calculation is unavailable.');
  }
  const { figure, pence, fraction } = exactReader(tools, {
    figure: 'Exact CT computation evidence is unavailable.',
    fraction: 'Exact rational CT evidence is unavailable.',
    denominator: 'Exact rational CT denominator is unavailable.',
  });
  // An overall limit may be absent, and the words then point to the tables by year. A present one
  // must still pass as a fraction.
  const limit = (value: unknown) =>
    isMissing(value) ? 'Not applicable — see the separate financial-year limits' : fraction(value);
  table(parent, 'CT rates, adjusted limits and marginal relief', [
    ['Taxable total profits', pence(told.taxable_total_profits_minor)],
    ['Augmented profits', pence(told.augmented_profits_minor)],
    ['Associated companies', figure(told.associated_company_count)],
    ['Adjusted lower limit', limit(told.lower_limit_rational_minor)],
    ['Adjusted upper limit', limit(told.upper_limit_rational_minor)],
    ['Marginal relief', fraction(told.marginal_relief_rational_minor)],
    ['Tax after marginal relief', fraction(told.tax_rational_minor)],
  ]);
  for (const year of years) {
    // Must come before the table: it narrows the type and makes sure that the regime lookup finds
    // an entry.
    if (!isYear(year)) throw new Error('The financial-year rate evidence is unavailable.');
    // The lower limit decides for both rows. Undefined leaves both out; null keeps them, and they
    // read "Not applicable".
    const hasLimits = year.lower_limit_rational_minor !== undefined;
    table(parent, `Financial year ${year.financial_year}`, [
      ['Applicable rate regime', RATE_REGIMES[year.rate_regime]],
      ['CT-period days / financial-year days', `${year.days} / ${year.financial_year_days}`],
      ['Allocated taxable profits', fraction(year.taxable_profits_rational_minor)],
      ['Allocated augmented profits', fraction(year.augmented_profits_rational_minor)],
      ...(hasLimits
        ? [
            ['Financial-year lower limit', limit(year.lower_limit_rational_minor)] as const,
            ['Financial-year upper limit', limit(year.upper_limit_rational_minor)] as const,
          ]
        : []),
      ['Allocated marginal relief', fraction(year.marginal_relief_rational_minor)],
      ['Allocated tax', fraction(year.tax_rational_minor)],
    ]);
  }
}

/**
 * Names only the four members that isYear checks. The rational figures stay unknown and go through
 * the exact reader.
 */
type Year = Fields & Pick<CTFinancialYear, 'financial_year' | 'days' | 'financial_year_days' | 'rate_regime'>;

function isYear(value: Fields): value is Year {
  const { financial_year: year, days, financial_year_days: yearDays, rate_regime: regime } = value;
  // Number.isSafeInteger refuses text such as "365" as well as fractions, so the counts have to
  // arrive as numbers.
  const isCounted = [year, days, yearDays].every(Number.isSafeInteger);
  // A period covers at least one day and no more than its year: 90 of 365 passes, 0 of 365 and 366
  // of 365 fail.
  return isCounted && Number(days) > 0 && Number(days) <= Number(yearDays) && isRegime(regime);
}

/**
 * Object.hasOwn keeps out inherited names such as "toString", which the "in" operator would
 * accept.
 */
const isRegime = (value: unknown): value is RateRegime =>
  typeof value === 'string' && Object.hasOwn(RATE_REGIMES, value);
