import { isSignedDigits } from '../../../packages/shared/exact-text.ts';
import type { Minor } from '../../shared/money.ts';

/** A figure of the book as a big integer. One that isn't exact stops the statement that it belongs to. */
export function exactMinor(value: Minor | null | undefined): bigint {
  const text = String(value ?? '').trim();
  if (!isSignedDigits(text)) throw new Error(`Not an exact minor amount: ${text}`);
  return BigInt(text);
}

/** A percentage cut to so many decimals, never rounded up: a target isn't reached before it is. */
export function cutPercent(part: bigint, whole: bigint, decimals: number): number {
  const scale = 10 ** decimals;
  return Number((part * 100n * BigInt(scale)) / whole) / scale;
}
