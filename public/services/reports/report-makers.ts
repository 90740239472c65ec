/*
 * Connects each report key with the function that makes it, and runs that function so that a
 * failure becomes a report too. `makeReport` takes the heading from the card and the figures from
 * the maker. `MAKERS` is a full record over `ReportKey`, so a key added to the cards without a
 * maker doesn't pass the type check.
 */
import { say } from '../../core/phrases.ts';
import type { ShellReport } from '../../shared/drawn-report.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { chartOfAccounts, generalLedger, trialBalance } from './account-reports.ts';
import { creditorsAgeing, debtorsAgeing, lateDebtors } from './ageing-reports.ts';
import { cashFlow } from './cash-flow-report.ts';
import { customerStatement, supplierStatement } from './party-statement-report.ts';
import { purchaseSummary } from './purchase-summary.ts';
import {
  depreciationByClass,
  fixedAssets,
  payrollAndRevenue,
  payrollDeductions,
  payrollSummary,
} from './register-reports.ts';
import { columns, type ReportMaker, type ReportNeeds, warning } from './report.ts';
import { REPORT_CARDS, type ReportKey } from './report-cards.ts';
import { balanceSheet, profitAndLoss } from './result-and-position.ts';
import { salesByCustomer, salesByItem, salesSummary } from './sales-reports.ts';
import { reorderList, stockByClass, stockMovement, stockValuation } from './stock-reports.ts';
import { taxSummary } from './tax-summary.ts';

/** Who makes each report. `report.ts` tells how one is written. */
const MAKERS: Readonly<Record<ReportKey, ReportMaker>> = {
  coa: chartOfAccounts,
  tb: trialBalance,
  pl: profitAndLoss,
  bs: balanceSheet,
  gl: generalLedger,
  cf: cashFlow,
  cstmt: customerStatement,
  vstmt: supplierStatement,
  'tax-sum': taxSummary,
  'ar-age': debtorsAgeing,
  'ap-age': creditorsAgeing,
  c1: lateDebtors,
  'fa-sch': fixedAssets,
  'fa-dep': depreciationByClass,
  'pr-sum': payrollSummary,
  'pr-ded': payrollDeductions,
  c2: payrollAndRevenue,
  'sale-sum': salesSummary,
  'sale-item': salesByItem,
  'sale-cust': salesByCustomer,
  'pur-sum': purchaseSummary,
  'stk-val': stockValuation,
  'stk-move': stockMovement,
  reorder: reorderList,
  'wip-rep': stockByClass,
};

/** Makes one report from the book as it now is. It never fails: one whose figures can't be read says why. */
export function makeReport(key: ReportKey, needs: ReportNeeds): ShellReport {
  // Stands outside the `try`: a key without a card throws to the caller, because there would be no
  // name or group to head a report with.
  const card = REPORT_CARDS.find(({ k }) => k === key);
  if (!card) throw new Error(`There is no report "${key}"`);
  // Prepared before the maker runs, so a report that fails keeps its name, group and icon.
  const said = { n: say(card.n), d: say(card.d), g: say(card.g), i: card.i };
  try {
    // Makers may throw on purpose, as `payrollAndRevenue` does for a document without a date; the
    // call has to stay inside the `try`. Spread last, a maker's own fields would win over those of
    // the card.
    return { ...said, ...MAKERS[key](needs) };
  } catch (error) {
    // The text given here is the fallback for `reasonOf`. The reason goes into a warning row under
    // a single column, so the result has the same shape as any other report.
    const reason = say(reasonOf(error, 'your books aren’t on this device yet'));
    return {
      ...said,
      sub: say('No figures now'),
      cols: columns('Status'),
      rows: [warning(say(['This report can’t be shown: {reason}', { reason }]))],
    };
  }
}
