import { CUSTOMERS, GOODS, type Happening } from './list-of-the-day.ts';

/** What books say at one moment. Amounts are paisa; of an account, debit less credit. What is zero is left out. */
export interface Figures {
  readonly accounts: Readonly<Record<string, bigint>>;
  readonly profit: bigint;
  /** By name: what customers owe, and what suppliers are owed as a negative amount. */
  readonly people: Readonly<Record<string, bigint>>;
  /** What lies on the shelves, by code. */
  readonly stock: Readonly<Record<string, bigint>>;
}

/** Rupees as paisa. */
export function paisa(rupees: string): bigint {
  const [whole = '0', part = ''] = rupees.replaceAll(',', '').split('.');
  return BigInt(whole + part.padEnd(2, '0'));
}

export const CASH = '1000';
const DEBTORS = '1100';
const STOCK = '1200';
const CREDITORS = '2000';
const CAPITAL = '3000';
const OPENING = '3900';
const SALES = '4000';
const RETURNS = '4100';
const COST = '5000';

/**
 * The books of the day, kept by hand: a second opinion that shares nothing with the application. What came first is sold
 * first, and goods that come back do so at what they had cost.
 */
export function keepBooks(day: readonly Happening[]): Figures {
  const accounts: Record<string, bigint> = {};
  const people: Record<string, bigint> = {};
  const shelves = new Map<string, { price: bigint; costs: bigint[]; soldFor: bigint[] }>();
  const add = (sums: Record<string, bigint>, name: string, amount: bigint) => {
    sums[name] = (sums[name] ?? 0n) + amount;
  };
  const post = (debit: string, credit: string, amount: bigint) => {
    add(accounts, debit, amount);
    add(accounts, credit, -amount);
  };
  const shelf = (sku: string) => shelves.get(sku) ?? { price: 0n, costs: [], soldFor: [] };
  const sum = (amounts: readonly bigint[]) => amounts.reduce((total, amount) => total + amount, 0n);

  for (const { sku, price, cost, stock } of GOODS) {
    const costs = Array<bigint>(stock).fill(paisa(cost));
    shelves.set(sku, { price: paisa(price), costs, soldFor: [] });
    post(STOCK, OPENING, sum(costs));
  }
  for (const { name, owes } of CUSTOMERS) {
    post(DEBTORS, OPENING, paisa(owes));
    add(people, name, paisa(owes));
  }

  for (const happening of day) {
    switch (happening.what) {
      case 'owner brings cash':
        post(CASH, CAPITAL, paisa(happening.amount));
        break;
      case 'goods arrive': {
        const costs = Array<bigint>(happening.qty).fill(paisa(happening.cost));
        shelf(happening.sku).costs.push(...costs);
        post(STOCK, CREDITORS, sum(costs));
        add(people, happening.from, -sum(costs));
        break;
      }
      case 'supplier is paid':
        post(CREDITORS, CASH, paisa(happening.amount));
        add(people, happening.name, paisa(happening.amount));
        break;
      case 'sale':
        for (const [sku, qty] of happening.goods) {
          const { price, costs, soldFor } = shelf(sku);
          const cost = costs.splice(0, qty);
          soldFor.push(...cost);
          post(happening.owedBy ? DEBTORS : CASH, SALES, price * BigInt(qty));
          post(COST, STOCK, sum(cost));
          if (happening.owedBy) add(people, happening.owedBy, price * BigInt(qty));
        }
        break;
      case 'customer pays':
        post(CASH, DEBTORS, paisa(happening.amount));
        add(people, happening.name, -paisa(happening.amount));
        break;
      case 'goods come back': {
        const { price, costs, soldFor } = shelf(happening.sku);
        const cost = soldFor.splice(-happening.qty);
        costs.push(...cost);
        post(RETURNS, CASH, price * BigInt(happening.qty));
        post(STOCK, COST, sum(cost));
      }
    }
  }
  const onShelves = [...shelves].map(([sku, { costs }]) => [sku, BigInt(costs.length)] as const);
  return {
    accounts: withoutZeros(accounts),
    profit: -sum([SALES, RETURNS, COST].map((code) => accounts[code] ?? 0n)),
    people: withoutZeros(people),
    stock: withoutZeros(Object.fromEntries(onShelves)),
  };
}

export const withoutZeros = (sums: Readonly<Record<string, bigint>>) =>
  Object.fromEntries(Object.entries(sums).filter(([, amount]) => amount !== 0n));
