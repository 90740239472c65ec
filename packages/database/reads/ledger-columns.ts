import { isSignedDigits } from '../../shared/exact-text.ts';
import { OutboxError } from '../outbox-error.ts';
import type { SqlValue } from '../sqlite-like.ts';

/** A column of minor units, exactly. Queries that add up select the sum as text: beyond 2^53 a number is inexact. */
export function minorColumn(value: SqlValue | undefined): bigint {
  if (typeof value === 'bigint') return value;
  if (value === undefined || value === null) return 0n;
  if (typeof value === 'number' && Number.isInteger(value)) {
    if (Number.isSafeInteger(value)) return BigInt(value);
    throw new OutboxError('AMOUNT_TOO_LARGE', 'A minor-unit column exceeds the exact numeric range');
  }
  if (isSignedDigits(value)) return BigInt(value);
  throw new OutboxError('BAD_AMOUNT', `A minor-unit column holds ${value}, which is not a whole number of minor units`);
}

export const textColumn = (value: SqlValue | undefined): string | null =>
  value === undefined || value === null ? null : String(value);
