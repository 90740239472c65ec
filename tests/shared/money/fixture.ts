import { getCurrency } from '../../../packages/shared/currency.ts';
import { allocateBigInt, MoneyValue } from '../../../packages/shared/money.ts';
import { createMoney, type ExactMoney } from '../../../public/shared/money.ts';
import { publish } from '../../../public/shared/publish.ts';
import { dice } from '../../fakes/dice.ts';

export const engine = { getCurrency, Money: MoneyValue, allocateBigInt };

export const moneyIn = (currency?: string): ExactMoney =>
  createMoney({ engine: () => engine, identities: () => [{ currency }] });

/** Gives the services under test the page's own money, for a business in this currency. */
export const installPageMoney = (currency = 'PKR') => publish('Money', moneyIn(currency), { freeze: false });

/** Amounts of one to thirty digits and either sign, the same ones at every run. */
export function randomAmounts(count: number): bigint[] {
  const { below } = dice(20_240_229);
  return Array.from({ length: count }, () => {
    const digits = Array.from({ length: 1 + below(30) }, () => below(10)).join('');
    return below(2) === 0 ? BigInt(digits) : -BigInt(digits);
  });
}
