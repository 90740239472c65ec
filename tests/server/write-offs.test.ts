import { expect, test } from 'vitest';
import { calendarShift } from '../../packages/shared/calendar-day.ts';
import { dice as diceOf } from '../fakes/dice.ts';
import { type Answer, RefusedCall } from './harness.ts';
import { openRewoundShop, type RewoundShop } from './rewound.ts';

/** By which path each is taken back, in the order in which a paper book adds up a day. */
const KINDS = { sale: 'sales', invoice: 'invoices', 'write-off': 'write-offs', receipt: 'payments' } as const;

interface Fact {
  readonly kind: keyof typeof KINDS;
  readonly day: string;
  readonly money: number;
}

interface Entered extends Fact {
  readonly id: string;
}

/** What a customer owes and what was lost, for somebody who writes down only what is true, day by day. */
function paperBook(facts: readonly Fact[]) {
  const place = ({ day, kind }: Fact) => `${day} ${Object.keys(KINDS).indexOf(kind)}`;
  let [owed, lost] = [0, 0];
  for (const { kind, money } of facts.toSorted((one, other) => place(one).localeCompare(place(other)))) {
    if (kind === 'write-off') {
      const given = Math.min(money, Math.max(0, owed));
      [owed, lost] = [owed - given, lost + given];
    } else if (kind === 'receipt') {
      const rest = Math.max(0, money - Math.max(0, owed));
      const late = Math.min(lost, rest);
      [owed, lost] = [owed - money + late, lost - late];
    } else owed += money;
  }
  return { owed, lost };
}

async function openDebtor() {
  const shop = await openRewoundShop({ shop_name: 'Bakery', country_code: 'PK', currency: 'PKR' });
  const { owner } = shop;
  const rice = await owner.post('/products', { name: 'Rice', selling_price: '1', negative_stock: 'allow' });
  const work = (await owner.get('/accounts')).find(({ code }: Answer) => code === '4900');
  const { id: debtor } = await owner.post('/customers', { name: 'Bilal' });
  const enter = async ({ kind, day, money }: Fact): Promise<Answer> => {
    const amount = String(money);
    if (kind === 'receipt') return owner.post('/payments', { party_id: debtor, amount, payment_date: day });
    if (kind === 'write-off') {
      return owner.post(`/customers/${debtor}/write-off`, { amount, date: day, reason: 'Gone away' });
    }
    if (kind === 'sale') {
      const items = [{ product_id: rice.id, qty: amount, unit_price: '1' }];
      return owner.post('/sales', { sale_date: day, customer_id: debtor, items });
    }
    const items = [{ description: 'Work', quantity: '1', unit_price: amount, account_id: work.id }];
    const { id } = await owner.post('/invoices', { party_id: debtor, issue_date: day, items });
    return owner.post(`/invoices/${id}/post`);
  };
  /** `asked`: what is due on his documents, less the money that has paid none yet. */
  const readBooks = async (receipts: readonly Entered[]) => {
    const { rows } = await owner.get('/ledger/trial-balance?as_of=2026-12-31');
    const net = (wanted: string) => {
      const { net_debit = 0, net_credit = 0 } = rows.find(({ code }: Answer) => code === wanted) ?? {};
      return net_debit - net_credit;
    };
    const { documents } = await owner.get(`/parties/${debtor}/open-documents?direction=receipt`);
    let asked = documents.reduce((sum: number, { outstanding }: Answer) => sum + Number(outstanding), 0);
    for (const { id, money } of receipts) {
      const { allocations } = await owner.get(`/payments/${id}`);
      asked -= allocations.reduce((left: number, part: Answer) => left - part.amount_minor / 100, money);
    }
    return { owed: net('1100'), lost: net('6500'), asked };
  };
  return { shop, enter, readBooks };
}

/** What is refused hasn't happened. */
const unlessRefused = <T>(shop: RewoundShop, call: () => Promise<T>) =>
  shop.together(call).catch((error) => {
    if (error instanceof RefusedCall && error.status < 500) return undefined;
    throw error;
  });

const HISTORIES = 50;

test('a customer owes, and of his debts is lost, what a paper book says, whatever was mistyped, late or taken back', {
  timeout: 120_000,
}, async () => {
  const { shop, enter, readBooks } = await openDebtor();
  const found: string[] = [];
  for (let seed = 1; seed <= HISTORIES; seed += 1) {
    const { below, pick } = diceOf(seed);
    const log: string[] = [];
    const books: Entered[] = [];
    const wrong: Entered[] = [];
    let today = '2026-03-01';
    const add = async (fact: Fact, list: Entered[] = []) => {
      const done = await unlessRefused(shop, () => enter(fact));
      if (!done) return;
      const entered = { ...fact, id: String(done.id) };
      for (const each of [books, list]) each.push(entered);
      log.push(`${today} ${fact.kind} of ${fact.money} for ${fact.day}`);
    };
    const takeBack = async (one: Entered | undefined) => {
      const path = one && `/${KINDS[one.kind]}/${one.id}/reverse`;
      if (!path || !(await unlessRefused(shop, () => shop.owner.post(path, { reason: 'Typed wrongly' })))) return;
      for (const each of [books, wrong]) if (each.includes(one)) each.splice(each.indexOf(one), 1);
      log.push(`${today} takes back the ${one.kind} of ${one.money} for ${one.day}`);
    };
    await shop.rewound(async () => {
      for (let step = 0; step < 9; step += 1) {
        today = calendarShift(today, below(3));
        shop.setDay(today);
        const kind = (['sale', 'invoice', 'write-off'] as const)[step] ?? pick([...Object.keys(KINDS), 'receipt']);
        const day = below(4) === 0 ? calendarShift(today, -below(8)) : today;
        const fact = { kind: kind as Fact['kind'], day, money: pick([11, 22, 44, 55]) };
        if (below(4) === 0) await add({ ...fact, money: 10 * fact.money }, wrong);
        await add(fact);
        if (below(3) === 0) await takeBack(pick(wrong));
        if (below(8) === 0) await takeBack(pick(books));
      }
      for (const one of wrong.toReversed()) await takeBack(one);
      const { owed, lost } = paperBook(books);
      const right = { owed, lost, asked: owed };
      const told = await readBooks(books.filter(({ kind }) => kind === 'receipt'));
      if (JSON.stringify(told) === JSON.stringify(right)) return;
      found.push([`seed ${seed}`, ...log, JSON.stringify(told), `in place of ${JSON.stringify(right)}`].join('\n  '));
    });
  }
  shop.close();
  expect(found.join('\n')).toBe('');
});
