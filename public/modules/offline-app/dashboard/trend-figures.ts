import type { FinancialReport } from '../../../../packages/database/reads/ledger-report.ts';
import { calendarShift } from '../../../../packages/shared/calendar-day.ts';
import { sum } from '../../../../packages/shared/decimal.ts';
import type { CanonicalReader } from '../../../local/canonical-reads.ts';
import { whole } from '../../../services/reports/book-accounts.ts';

export interface Days {
  readonly from: string;
  readonly to: string;
}

/** What the trends of the dashboard show of some days, all from the device's book. */
export interface TrendFigures {
  readonly range: Days;
  /** As many days as the range has, right before it. */
  readonly before: Days;
  readonly days: readonly { readonly date: string; readonly incoming: bigint; readonly outgoing: bigint }[];
  readonly incoming: bigint;
  readonly outgoing: bigint;
  readonly opening: bigint;
  readonly closing: bigint;
  readonly summary: FinancialReport;
  readonly previous: FinancialReport;
  /** The report of the month so far, unless the person has chosen days. */
  readonly expenses: FinancialReport;
}

interface Asked {
  readonly range: Days;
  /** The days whose expenses are shown, which may be others. */
  readonly expenseRange: Days;
  readonly currency: string;
  readonly cashCodes: readonly string[];
}

/** Adds up much of the book. `rest` stands between two questions to it, and fails once nobody waits any more. */
export async function readTrendFigures(
  book: () => CanonicalReader,
  { range, expenseRange, currency, cashCodes }: Asked,
  rest: () => Promise<void>,
): Promise<TrendFigures> {
  function balancedReport(days: Days): FinancialReport {
    const report = book().financialReport(days);
    if (report.currency !== currency) throw new Error('Report currency differs from this book');
    if (!report.balanced) throw new Error('The report ledger is not balanced');
    return report;
  }

  const dates = daysOf(range);
  const before = { from: calendarShift(range.from, -dates.length), to: calendarShift(range.from, -1) };
  const days = book()
    .cashFlowSeries({ dates, cashCodes })
    .map(({ date, ...moved }) => {
      const [incoming, outgoing] = [whole(moved.incoming), whole(moved.outgoing)];
      if (incoming < 0n || outgoing < 0n) throw new Error('Invalid cash movement');
      return { date, incoming, outgoing };
    });
  await rest();
  const flow = book().cashFlow({ ...range, cashCodes });
  await rest();
  const summary = balancedReport(range);
  await rest();
  const previous = balancedReport(before);
  await rest();
  return {
    range,
    before,
    days,
    summary,
    previous,
    incoming: sum(days.map((day) => day.incoming)),
    outgoing: sum(days.map((day) => day.outgoing)),
    opening: whole(flow.openingMinor),
    closing: whole(flow.closingMinor),
    expenses: expenseRange === range ? summary : balancedReport(expenseRange),
  };
}

function daysOf({ from, to }: Days): string[] {
  const days = [from];
  for (let day = from; day < to; days.push(day)) day = calendarShift(day, 1);
  return days;
}
