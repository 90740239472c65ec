import { isSignedDecimal } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { Phrase } from '../../core/phrases.ts';
import { isIdentityText } from '../answers/answer-reading.ts';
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

/** A line with its tax, and the rate of that where it is known. */
export interface TaxedLine {
  readonly tax: bigint;
  readonly percent: string | undefined;
}

/** As the server tells a line of a sale. */
export const taxedLine = (item: unknown, minor: (text: string) => bigint): TaxedLine => {
  const { tax_exact: tax, tax_percent: percent } = isRecord(item) ? item : {};
  return { tax: isSignedDecimal(tax) ? minor(tax) : 0n, percent: isIdentityText(percent) ? percent : undefined };
};

/** The tax of a paper, apart for each rate. Where one isn't known, it is one sum without any. */
export function taxByRate(lines: readonly TaxedLine[], tax: bigint): readonly TaxedLine[] {
  const taxed = lines.filter((line) => line.tax !== 0n);
  const percents = [...new Set(taxed.map(({ percent }) => percent))];
  const isKnown = percents.length > 0 && !percents.includes(undefined) && sumOf(taxed.map((line) => line.tax)) === tax;
  if (!isKnown) return [{ percent: undefined, tax }];
  return percents.map((percent) => ({
    percent,
    tax: sumOf(taxed.filter((line) => line.percent === percent).map((line) => line.tax)),
  }));
}

/** What stands before it. */
export const taxLabel = (percent: string | undefined): Phrase => (percent ? ['Tax {percent}%:', { percent }] : 'Tax:');

/** Names of lines that are taxed at several rates, each with its own. Its sign keeps its side after an Urdu name, too. */
export const withRates = (
  lines: readonly { readonly name: string; readonly percent: string | undefined }[],
): string[] =>
  lines.map(({ name, percent }) =>
    percent !== undefined && lines.some((other) => other.percent !== percent)
      ? `${name} · \u2066${percent}%\u2069`
      : name,
  );

export function taxInPrices(lines: readonly bigint[], subtotal: bigint, tax: bigint): TaxInPrices {
  const inside = sumOf(lines) - subtotal;
  if (inside <= 0n || tax <= 0n) return { subtotal: 'Subtotal', note: '' };
  return { subtotal: 'Subtotal before tax', note: inside < tax ? 'Some prices include tax' : 'Prices include tax' };
}
