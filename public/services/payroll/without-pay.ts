import { isRecord } from '../../../packages/shared/record.ts';

/** Who gets nothing in a run: paid by the day or hour, and no work is recorded. Nobody sees that in a sum. */
export const withoutPay = (run: unknown): string[] =>
  isRecord(run) && Array.isArray(run.payslips)
    ? run.payslips.filter((slip) => isRecord(slip) && slip.gross_minor === '0').map(({ name }) => String(name))
    : [];

export const WITHOUT_PAY = 'Without pay in this run: {names}. Is their attendance recorded?';
