import { say } from '../../core/phrases.ts';
import type { ShellReport } from '../../shared/drawn-report.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { chartOfAccounts, generalLedger, trialBalance } from './account-reports.ts';
import { cashFlow } from './cash-flow-report.ts';
import { customerStatement, supplierStatement } from './party-statement-report.ts';
import { columns, type ReportMaker, type ReportNeeds, warning } from './report.ts';
import { REPORT_CARDS, type ReportKey } from './report-cards.ts';
import { balanceSheet, profitAndLoss } from './result-and-position.ts';
import { taxSummary } from './tax-summary.ts';

/** Who makes each report. `report.ts` tells how one is written. */
const MAKERS: Partial<Record<ReportKey, ReportMaker>> = {
  coa: chartOfAccounts,
  tb: trialBalance,
  pl: profitAndLoss,
  bs: balanceSheet,
  gl: generalLedger,
  cf: cashFlow,
  cstmt: customerStatement,
  vstmt: supplierStatement,
  'tax-sum': taxSummary,
};

/** Makes one report from the book as it now is. It never fails: one whose figures can't be read says why. */
export function makeReport(key: ReportKey, needs: ReportNeeds): ShellReport {
  const card = REPORT_CARDS.find(({ k }) => k === key);
  const make = MAKERS[key];
  if (!card || !make) throw new Error(`There is no report "${key}"`);
  const said = { n: say(card.n), d: say(card.d), g: say(card.g), i: card.i };
  try {
    return { ...said, ...make(needs) };
  } catch (error) {
    const reason = say(reasonOf(error, 'canonical evidence is missing'));
    return {
      ...said,
      sub: say('Current book figures unavailable'),
      cols: columns('Status'),
      rows: [warning(say(['Report figures unavailable: {reason}', { reason }]))],
    };
  }
}
