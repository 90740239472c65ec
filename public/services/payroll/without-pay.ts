import { isRecord } from '../../../packages/shared/record.ts';
import type { Phrase } from '../../core/phrases.ts';

/** Who gets nothing in a run, and why. Nobody sees that in a sum. */
export function withoutPay(run: unknown): Phrase[] {
  if (!isRecord(run)) return [];
  const { payslips, not_agreed } = run;
  // They are paid by the day or hour, and no work is recorded.
  const idle = listOf(payslips).filter((slip) => isRecord(slip) && slip.gross_minor === '0');
  return [
    ...told(
      'Without pay in this run: {names}. Is their attendance recorded?',
      idle.map((slip) => isRecord(slip) && slip.name),
    ),
    ...told(
      'Not in this run, because no pay is agreed with them for its days: {names}. Who has left gets a last day at work under Employees.',
      listOf(not_agreed),
    ),
  ];
}

const listOf = (value: unknown): readonly unknown[] => (Array.isArray(value) ? value : []);

const told = (text: string, names: readonly unknown[]): Phrase[] =>
  names.length === 0 ? [] : [[text, { names: names.join(', ') }]];
