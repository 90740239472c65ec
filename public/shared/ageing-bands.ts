/**
 * How old debts are told, whoever shows them: by the days since they were due, or since they were made where no due date was agreed.
 * Each band with its heading, the one that a phone has room for, and its name in the server's answers.
 */
export const AGEING_BANDS = [
  { title: 'Up to 30 days', short: '0–30', customer: 'current', supplier: 'current' },
  { title: '31–60 days', short: '31–60', customer: 'days_30_60', supplier: 'overdue_30_60' },
  { title: '61–90 days', short: '61–90', customer: 'days_60_90', supplier: 'overdue_60_90' },
  { title: 'Over 90 days', short: '90+', customer: 'days_90_plus', supplier: 'overdue_90_plus' },
] as const;
