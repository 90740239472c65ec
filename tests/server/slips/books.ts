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
      figures.set(what, (figures.get(what) ?? 0) + Number(value));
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

/** Where somebody would see a difference. Each is told once, for the first month that has it. */
export function differences(right: Books, found: Books, periods = [...right.keys()]): string[] {
  const told = new Map<string, string>();
  for (const period of periods) {
    const [wanted, figures] = [right, found].map((books) => books.get(period) ?? new Map<string, number>());
    for (const what of new Set([...(wanted?.keys() ?? []), ...(figures?.keys() ?? [])])) {
      const [one = 0, other = 0] = [figures?.get(what), wanted?.get(what)];
      const text = `${what}: ${one} in place of ${other}`;
      if (Math.abs(one - other) >= SEEN && !told.has(text)) told.set(text, `${text} (${period})`);
    }
  }
  return [...told.values()];
}
