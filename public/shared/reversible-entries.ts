/** Entries without a document that could take them back: that is done from the journal. */
const WITHOUT_DOCUMENT: readonly string[] = [
  'manual',
  'recurring_journal',
  'payroll_tax',
  'corporation_tax',
  'cashbook',
  'opening_balance',
  'depreciation',
  'asset_disposal',
  'employee_advance_write_off',
  'employee_advance_repayment',
  'credit_redemption',
  'production_issue',
  'production_labor',
  'production_overhead',
];

export const isReversibleEntry = (sourceType: unknown): boolean =>
  WITHOUT_DOCUMENT.includes(String(sourceType ?? 'manual'));

/** Said of a document that was entered wrongly, once the right one is in the books. */
export const ENTERED_RIGHTLY = 'This was entered rightly already: see {number}.';
