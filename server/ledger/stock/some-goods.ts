import { divRound, sum } from '../../../packages/shared/decimal.ts';

/** Some goods and what they had cost. */
export interface Goods {
  readonly qty: bigint;
  readonly costMinor: bigint;
}

/** The same while they are added up. */
export type Sums = { -readonly [field in keyof Goods]: Goods[field] };

export const costOfSome = ({ qty, costMinor }: Goods, some: bigint): bigint => divRound(costMinor * some, qty);

/** Takes so many of the goods with their share of the cost. A whole part takes all of its cost, so rounding loses nothing. */
export function take<T extends Goods>(from: Iterable<T>, wanted: bigint): T[] {
  const parts: T[] = [];
  if (wanted <= 0n) return parts;
  for (const part of from) {
    const qty = part.qty < wanted ? part.qty : wanted;
    parts.push({ ...part, qty, costMinor: costOfSome(part, qty) });
    wanted -= qty;
    if (wanted === 0n) break;
  }
  return parts;
}

export const noGoods = (): Sums => ({ qty: 0n, costMinor: 0n });

export const totalOf = (all: readonly Goods[]): Sums => ({
  qty: sum(all.map(({ qty }) => qty)),
  costMinor: sum(all.map(({ costMinor }) => costMinor)),
});

export function add(goods: Sums, qty: bigint, costMinor: bigint): void {
  goods.qty += qty;
  goods.costMinor += costMinor;
}
