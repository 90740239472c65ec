import { CodedError } from '../../../packages/shared/coded-error.ts';
import { financialDate } from '../../services/financial-summary.ts';

/** The days for which a statement is asked. Empty means open. */
export interface StatementScope {
  readonly as_of?: string;
  readonly from?: string;
  readonly to?: string;
}

/** The person has to correct days; the fields are marked. */
export class ScopeError extends CodedError {
  readonly fieldIds: readonly string[];

  constructor(message: string, ...fieldIds: string[]) {
    super('INVALID_REPORT_SCOPE', message);
    this.fieldIds = fieldIds;
  }
}

export function statementDate(value: string, fieldId: string): void {
  try {
    if (value && financialDate(value) === value) return;
  } catch {
    // Said below, in words that fit the field.
  }
  throw new ScopeError('Choose a valid report date', fieldId);
}

/** Each day may be missing. */
export function statementRange({ from = '', to = '' }: StatementScope, fromId: string, toId: string): void {
  if (from) statementDate(from, fromId);
  if (to) statementDate(to, toId);
  if (from && to && from > to) throw new ScopeError('From date must not be after To date', fromId, toId);
}

/** As the names of files say it. */
export const rangeText = ({ from, to }: StatementScope): string => `${from || 'Start'} to ${to || 'Now'}`;

/** What stands behind the `?` of the request, with the sign; nothing for open days. */
export function queryOf(days: Readonly<Record<string, string | undefined>>): string {
  const query = new URLSearchParams(Object.entries(days).flatMap(([name, day]) => (day ? [[name, day]] : [])));
  return query.size > 0 ? `?${query}` : '';
}
