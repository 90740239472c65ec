import { sumOf } from './paper-source.ts';

/**
 * How a paper names what stands between its lines and its total. Where prices hold their tax, the lines come to more than the
 * subtotal, and whoever adds them up must know.
 */
export interface TaxInPrices {
  readonly subtotal: 'Subtotal' | 'Subtotal before tax';
  /** Empty where tax is added to the prices. */
  readonly note: '' | 'Prices include tax' | 'Some prices include tax';
}

export function taxInPrices(lines: readonly bigint[], subtotal: bigint, tax: bigint): TaxInPrices {
  const inside = sumOf(lines) - subtotal;
  if (inside <= 0n || tax <= 0n) return { subtotal: 'Subtotal', note: '' };
  return { subtotal: 'Subtotal before tax', note: inside < tax ? 'Some prices include tax' : 'Prices include tax' };
}
