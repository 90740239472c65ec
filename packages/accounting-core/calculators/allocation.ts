import { sum } from '../../shared/decimal.ts';

/**
 * Splits an amount in proportion to the weights without losing a unit: what cutting leaves over goes to the largest
 * remainders, of equal ones to the first. A part of weight zero gets nothing.
 */
export function allocateProportionalMinor(amount: bigint, weights: readonly bigint[]): bigint[] {
  if (amount < 0n || weights.some((weight) => weight < 0n)) {
    throw new RangeError('Allocation requires non-negative exact minor units');
  }
  const whole = sum(weights);
  if (whole === 0n) {
    if (amount !== 0n) throw new RangeError('A non-zero amount needs positive weights');
    return weights.map(() => 0n);
  }

  const shares = weights.map((weight) => {
    const exact = amount * weight;
    return { part: exact / whole, remainder: exact % whole };
  });
  const spare = amount - sum(shares.map(({ part }) => part));
  const largestFirst = [...shares].sort((one, other) => compare(other.remainder, one.remainder));
  for (const share of largestFirst.slice(0, Number(spare))) share.part += 1n;
  return shares.map(({ part }) => part);
}

function compare(one: bigint, other: bigint): number {
  if (one === other) return 0;
  return one < other ? -1 : 1;
}
