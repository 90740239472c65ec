import type { ReportNeeds } from '../../../services/reports/report.ts';
import type { Shell } from '../context.ts';

/** What every report of the shell is made from. How one is added: `services/reports/report.ts`. */
export interface ReportNeedsFunctions {
  /** `makeReport(key, shell.reportNeeds())` gives a report of the book as it now is. */
  reportNeeds(): ReportNeeds;
}

declare module '../context.ts' {
  interface ShellFunctions extends ReportNeedsFunctions {}
}

export const installReportNeeds = (shell: Shell): ReportNeedsFunctions => ({
  reportNeeds: () => ({
    read: shell.canonicalRead,
    D: shell.D,
    heads: shell.uniqueAccounts(),
    currency: shell.S.cur,
    day: shell.isoToday(),
    today: shell.shortToday(),
    period: shell.periodToDate(),
    month: shell.monthLabel(),
    taxRate: shell.S.gst,
    stock: shell.S.online ? shell.STOCK_VALUATION_STATE : undefined,
  }),
});
