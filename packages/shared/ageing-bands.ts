/**
 * The bands by which the age of debts is worked out and shown everywhere: until how many days past due, how a page calls it, also
 * a narrow one, and its name in the server's answers.
 */
export const AGEING_BANDS = [
  { until: 30, title: 'Current / up to 30 overdue', short: '0–30', customer: 'current', supplier: 'current' },
  { until: 60, title: '31–60 overdue', short: '31–60', customer: 'days_30_60', supplier: 'overdue_30_60' },
  { until: 90, title: '61–90 overdue', short: '61–90', customer: 'days_60_90', supplier: 'overdue_60_90' },
  { until: Infinity, title: 'Over 90 overdue', short: '90+', customer: 'days_90_plus', supplier: 'overdue_90_plus' },
] as const;

/** Stands beside the bands, because "Overdue" in the briefing counts only debts with a due date. */
export const WITHOUT_DUE_DATE = 'Debts without a due date count from the day they were made.';
