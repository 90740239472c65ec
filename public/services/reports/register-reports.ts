/*
 * Turns the registers of assets and employees into reports; the figures come from `registers.ts`,
 * and the makers here choose records, headings and columns. Payroll reports first reduce the
 * employees to those who count on the report's day, with the terms of that day. The comparison
 * with revenue also needs the sales days, and throws rather than show a ratio from incomplete or
 * incomparable figures.
 */
import { sum } from '../../../packages/shared/decimal.ts';
import { say } from '../../core/phrases.ts';
import { percentage } from '../ledger-summary-contract.ts';
import {
  assetClasses,
  assetSchedule,
  grossPay,
  ownedAssets,
  payDeductions,
  paySettings,
  staffOn,
} from './registers.ts';
import { amountsIn, columns, NONE, type ReportMaker, row } from './report.ts';
import { salesApart, salesDays } from './sales-days.ts';

/** The register has no days: what was depreciated ahead, for the end of the month, is in it as well. */
export const fixedAssets: ReportMaker = ({ D, currency }) => {
  // One filtered list serves both the count in the heading and the rows, so the two agree.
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

export const payrollSummary: ReportMaker = ({ D, currency, day }) => {
  const staff = staffOn(D.employees, day);
  return {
    sub: say([
      staff.length === 1
        ? 'What is agreed with {count} employee now · before tax and advances'
        : 'What is agreed with {count} employees now · before tax and advances',
      { count: staff.length },
    ]),
    cols: columns('Code', 'Employee', 'Designation', 'Basic*', 'Allowances*', 'Deductions*', 'Net*'),
    rows: paySettings(staff, currency),
  };
};

export const payrollDeductions: ReportMaker = ({ D, currency, day }) => ({
  sub: say('What is agreed to be kept back now · without tax and advances'),
  cols: columns('Code', 'Employee', 'Deductions*'),
  rows: payDeductions(staffOn(D.employees, day), currency),
});

/** What the employees cost in a month, and what it has brought so far. */
export const payrollAndRevenue: ReportMaker = (needs) => {
  const { D, currency, day, month } = needs;
  const { plain } = amountsIn(currency);
  const days = salesDays(needs, salesApart(needs));
  // A day of `NONE` would match no month and silently drop out of the revenue below, which would
  // make the payroll ratio too high.
  if (days.some((one) => one.day === NONE)) throw new Error('Document date is unavailable');
  // Compares year and month only: for a `day` of 2025-03-14, the days that begin with 2025-03
  // stay.
  const ofMonth = days.filter((one) => one.day.slice(0, 7) === day.slice(0, 7));
  // Revenue is without tax: a gross of 1150 with a tax of 150 adds 1000.
  const revenue = sum(ofMonth.map(({ gross, tax }) => gross - tax));
  // Throws if somebody isn't paid monthly, or if pay is in another currency than the business's
  // own.
  const payroll = grossPay(staffOn(D.employees, day), currency);
  return {
    sub: say('What employees earn, beside what was sold this month'),
    cols: columns('Month', 'Revenue*', 'Payroll*', 'Ratio*'),
    rows: [row(month, plain(revenue), plain(payroll), percentage(payroll, revenue))],
  };
};
