import { sum } from '../../../packages/shared/decimal.ts';
import { say } from '../../core/phrases.ts';
import { percentage } from '../ledger-summary-contract.ts';
import { assetClasses, assetSchedule, grossPay, ownedAssets, payDeductions, paySettings } from './registers.ts';
import { amountsIn, columns, NONE, type ReportMaker, row } from './report.ts';
import { salesApart, salesDays } from './sales-days.ts';

/** The register has no days: what was depreciated ahead, for the end of the month, is in it as well. */
export const fixedAssets: ReportMaker = ({ D, currency }) => {
  const assets = ownedAssets(D.assets);
  return {
    sub: say([
      assets.length === 1
        ? '{count} asset · all depreciation posted so far'
        : '{count} assets · all depreciation posted so far',
      { count: assets.length },
    ]),
    cols: columns('Code', 'Asset', 'Class', 'Cost*', 'Acc. Dep*', 'NBV*', 'Rate (%)'),
    rows: assetSchedule(assets, currency),
  };
};

export const depreciationByClass: ReportMaker = ({ D, currency }) => ({
  sub: say('All depreciation posted so far'),
  cols: columns('Asset class', 'Cost*', 'Acc. Dep*', 'NBV*', 'Depreciated*'),
  rows: assetClasses(ownedAssets(D.assets), currency),
});

export const payrollSummary: ReportMaker = ({ D, currency }) => ({
  sub: say([
    D.employees.length === 1
      ? 'What {count} employee earns now · not what was paid'
      : 'What {count} employees earn now · not what was paid',
    { count: D.employees.length },
  ]),
  cols: columns('Code', 'Employee', 'Designation', 'Basic*', 'Allowances*', 'Deductions*', 'Net*'),
  rows: paySettings(D.employees, currency),
});

export const payrollDeductions: ReportMaker = ({ D, currency }) => ({
  sub: say('What is kept back now · not what was passed on'),
  cols: columns('Code', 'Employee', 'Deductions*'),
  rows: payDeductions(D.employees, currency),
});

/** What the employees cost in a month, and what it has brought so far. */
export const payrollAndRevenue: ReportMaker = (needs) => {
  const { D, currency, day, month } = needs;
  const { plain } = amountsIn(currency);
  const days = salesDays(needs, salesApart(needs));
  if (days.some((one) => one.day === NONE)) throw new Error('Document date is unavailable');
  const ofMonth = days.filter((one) => one.day.slice(0, 7) === day.slice(0, 7));
  const revenue = sum(ofMonth.map(({ gross, tax }) => gross - tax));
  const payroll = grossPay(D.employees, currency);
  return {
    sub: say('What employees earn, beside what was sold this month'),
    cols: columns('Month', 'Revenue*', 'Payroll*', 'Ratio*'),
    rows: [row(month, plain(revenue), plain(payroll), percentage(payroll, revenue))],
  };
};
