type Part = 'earned' | 'gross' | 'kept back' | 'net' | 'beside it';

/**
 * What a payslip lists, in its order, on the screen and on paper. What is earned adds up to the gross pay; what is kept back of that
 * leaves the net pay. A further line is a row here and a column of `server_payslips`; the compiler names where it is worked out.
 */
export const PAY_LINES = [
  ['Base salary', 'base_salary_minor', 'earned'],
  ['Overtime', 'overtime_minor', 'earned'],
  ['Allowances', 'allowances_minor', 'earned'],
  ['Bonuses', 'bonuses_minor', 'earned'],
  ['Gross pay', 'gross_minor', 'gross'],
  ['Employee tax', 'tax_minor', 'kept back'],
  ['Other deductions', 'deductions_minor', 'kept back'],
  ['Advance recovery', 'advances_recovered_minor', 'kept back'],
  ['Net pay', 'net_pay_minor', 'net'],
  ['Employer contributions', 'employer_contributions_minor', 'beside it'],
] as const satisfies readonly (readonly [label: string, field: string, part: Part])[];

export type PayField = (typeof PAY_LINES)[number][1];

export const payFields = (...parts: readonly Part[]): readonly PayField[] =>
  PAY_LINES.flatMap(([, field, part]) => (parts.includes(part) ? [field] : []));
