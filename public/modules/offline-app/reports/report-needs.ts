import type { ReportNeeds } from '../../../services/reports/report.ts';
import { percentOf } from '../../../services/taxes/shell-tax-state.ts';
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
    month: shell.monthLabel(),
    taxRates: ratesOfMonth(shell),
    lateTax: lateTax(),
    stock: shell.S.online ? shell.STOCK_VALUATION_STATE : undefined,
  }),
});

/** As the server last told it together with the taxes. */
function lateTax(): ReportNeeds['lateTax'] {
  try {
    return globalThis.__ZarlenOfflineSales?.context().location.late_tax as ReportNeeds['lateTax'];
  } catch {
    return undefined;
  }
}

/** The standard rates that held in this month so far, the first one first. */
function ratesOfMonth({ S, isoToday }: Shell): readonly number[] {
  const today = isoToday();
  const held = (S.taxReviewedRates ?? [])
    .filter(
      ({ tax_code, valid_from, valid_to }) => tax_code === 'STD' && valid_from <= today && isSince(valid_to, today),
    )
    .sort((one, other) => (one.valid_from < other.valid_from ? -1 : 1))
    .map(({ rate_ppm }) => percentOf(rate_ppm));
  return held.length > 0 ? [...new Set(held)] : [S.gst];
}

const isSince = (last: string | null, today: string) => last === null || last >= `${today.slice(0, 7)}-01`;
