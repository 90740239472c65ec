import type { Answer } from '../harness.ts';
import type { Shop } from './shop.ts';

/** What somebody owes or is owed stands on several accounts, by what came first. */
const OWED: Readonly<Record<string, string>> = {
  ...{ 1100: 'customers owe', 2150: 'customers owe', 2170: 'customers owe' },
  ...{ 2000: 'suppliers owe', 1160: 'suppliers owe' },
  ...{ 1150: 'employees owe', 2140: 'employees owe' },
};

/** What the books say: by the names that people know, and by the time for which they say it. */
export type Books = ReadonlyMap<string, ReadonlyMap<string, number>>;

const MONTHS = ['02-28', '03-31', '04-30'].map((end) => ({ from: `2026-${end.slice(0, 2)}-01`, to: `2026-${end}` }));
const WHOLE = { from: '2026-01-01', to: '2026-04-30' };

export async function readBooks({ owner }: Shop): Promise<Books> {
  const books = new Map<string, Map<string, number>>();
  for (const period of [...MONTHS, WHOLE]) {
    const days = `from=${period.from}&to=${period.to}`;
    const figures = new Map<string, number>();
    const note = (what: string, value: unknown) => {
      // What goods cost may be unknown.
      if (value !== null) figures.set(what, (figures.get(what) ?? 0) + Number(value));
    };
    books.set(period === WHOLE ? 'in the end' : period.from.slice(0, 7), figures);
    for (const row of (await owner.get(`/ledger/trial-balance?as_of=${period.to}`)).rows) {
      note(OWED[row.code] ?? `${row.code} ${row.name}`, row.net_debit - row.net_credit);
    }
    for (const row of await owner.get(`/reports/products?${days}`)) {
      for (const name of ['qty', 'revenue', 'profit']) note(`Sales by Item, ${name} of ${row.product_name}`, row[name]);
    }
    const tax = await owner.get(`/reports/tax?${days}`);
    for (const side of ['output', 'input']) {
      note(`tax report, ${side} that isn't in the accounts`, tax[`${side}_difference`]);
      for (const row of tax[side].rates) note(`tax report, ${side} at ${row.rate}`, row.taxable);
    }
    if (period !== WHOLE) continue;
    note(
      "stock that isn't in the accounts",
      (await owner.get('/reports/inventory?items=none')).reconciliation.difference,
    );
    for (const row of await owner.get('/stock/by-location')) {
      note(`${row.name} in ${row.location}`, row.qty);
      note(`worth of ${row.name} in ${row.location}`, row.value);
    }
    const parties = [await owner.get('/customers'), await owner.get('/suppliers')].flat();
    for (const party of parties as Answer[]) note(`balance of ${party.name}`, party.balance);
  }
  return books;
}

/** Less is a rounding. */
const SEEN = 0.05;

/** What follows from the cost of goods. Honest people who enter the same in another order get another one. */
const COSTS = /^(1200|1250|5000|5100|3900 and) |^worth of |, profit of /;

interface Fairness {
  /** What is looked at. Without it, all. */
  readonly periods?: readonly string[] | undefined;
  /** By how much costs may differ further. */
  readonly freedom?: number;
  /** Accounts of which nobody can say to which one something belongs. */
  readonly alike?: readonly string[] | undefined;
}

/**
 * Where somebody would see a difference. Each is told once, for the first month that has it. `right` are the books by each costing
 * method, the shop's own first: what goods cost may lie between them.
 */
export function differences(
  right: readonly Books[],
  found: Books,
  { periods = [...found.keys()], freedom = 0, alike = [] }: Fairness,
): string[] {
  const figuresOf = (books: Books, period: string) => {
    const figures = new Map(books.get(period));
    const same = [...figures.keys()].filter((what) => alike.includes(what.slice(0, 4)));
    const total = same.reduce((sum, what) => sum + (figures.get(what) ?? 0), 0);
    for (const what of same) figures.delete(what);
    return figures.set(alike.join(' and '), total);
  };
  const told = new Map<string, string>();
  for (const period of periods) {
    const figures = figuresOf(found, period);
    const wanted = right.map((books) => figuresOf(books, period));
    for (const what of new Set([...figures.keys(), ...wanted.flatMap((one) => [...one.keys()])])) {
      const one = figures.get(what) ?? 0;
      const others = wanted.map((books) => books.get(what) ?? 0);
      const [other = 0] = others;
      const isCost = COSTS.test(what);
      const [least, most] = isCost ? [Math.min(...others) - freedom, Math.max(...others) + freedom] : [other, other];
      const text = `${what}: ${one} in place of ${other}`;
      if ((one <= least - SEEN || one >= most + SEEN) && !told.has(text)) told.set(text, `${text} (${period})`);
    }
  }
  return [...told.values()];
}
