import type { Books } from './books.ts';
import { ALL, type History, NEVER, type Slip, TWICE } from './live.ts';
import { PRICE } from './shop.ts';
import { CAME, CLOSED, FOUND_FIRST, KINDS, MADE, MATERIAL, OPENING, type Step } from './steps.ts';

/**
 * What a shopkeeper wouldn't call wrong. Who enters the same goods in another order may sell other ones of them first, so their costs
 * differ, but each is one that somebody has paid.
 */

interface Range {
  readonly least: number;
  readonly most: number;
}

/** What one of each goods may have cost: the least and the most that anybody has paid or said. */
function pricesOf({ steps }: History): ReadonlyMap<string, Range> {
  const prices = new Map(Object.keys(PRICE).map((goods) => [goods, typedAtFirst(goods)]));
  let [labour, issued] = [0, 0];
  for (const { kind, terms } of steps) {
    const { goods = '', cost = terms.said, order, money = '0', few } = terms;
    if (cost) prices.get(goods)?.push(Number(cost));
    if (order) labour += Number(money);
    if (kind === MATERIAL) issued += 4 * Number(few);
  }
  const flour = prices.get('Flour') ?? [];
  // Labour may be all that went into a cake so far, or all into one. The last ones bear what is left of their order.
  const isBegun = steps.some(({ terms }) => terms.order);
  prices.get('Cake')?.push(isBegun ? 0 : 2 * Math.min(...flour), (2 + issued) * Math.max(...flour) + labour);
  return new Map(Array.from(prices, ([goods, paid]) => [goods, { least: Math.min(...paid), most: Math.max(...paid) }]));
}

const typedAtFirst = (goods: string): number[] => (goods === 'Tea' ? [] : [Number(PRICE[goods]?.(0))]);

const PLACES = ['Main store', 'Godown'];

/** The same for all that was entered. Where only a mistake told a price, none was known. */
const rangesOf = (history: History, meant: History): [string, Range][] => {
  const known = pricesOf(meant);
  return Array.from(pricesOf(history), ([goods, { least, most }]) => [
    goods,
    { least: Number.isFinite(known.get(goods)?.least) ? least : 0, most: Math.max(0, most) },
  ]);
};

/** Goods of which one is worth more or less than anybody has ever paid or said. */
export function whatNobodyPaid(history: History, meant: History, books: Books, slip: Slip): string[] {
  const figures = books.get('in the end') ?? new Map<string, number>();
  const wrong: string[] = [];
  // Averaged goods that go back take their own cost with them, also where some had left at the average. What is left bears the rest.
  const isBack = ({ no, kind }: Step) => kind === 'supplier return' || (kind === 'transfer' && no === slip.no);
  const back = history.method === 'WAC' ? history.steps.filter(isBack) : [];
  const backOf = (goods: string) =>
    back.reduce((total, { no, terms }) => {
      // What was typed wrongly may have been other goods, and more.
      if ([no, Number(terms.purchase)].includes(slip.no)) return total + 3;
      const came = history.steps.find((step) => String(step.no) === terms.purchase);
      return total + (came?.terms.goods === goods ? Number(terms.few) : 0);
    }, 0);
  for (const [goods, { least, most }] of rangesOf(history, meant)) {
    const slack = backOf(goods) * (most - least) + 0.05;
    const check = (what: string, qty: number, cost: number) => {
      const bounds = [least * qty, most * qty];
      if (cost < Math.min(...bounds) - slack || cost > Math.max(...bounds) + slack) {
        wrong.push(`${what} of ${qty} ${goods}: ${cost}, where one cost ${least} to ${most}`);
      }
    };
    const sold = (what: string) => figures.get(`Sales by Item, ${what} of ${goods}`);
    const [qty = 0, revenue = 0, profit] = [sold('qty'), sold('revenue'), sold('profit')];
    if (profit !== undefined) check('cost of sales', qty, revenue - profit);
    for (const place of PLACES) {
      const worth = figures.get(`worth of ${goods} in ${place}`) ?? 0;
      check(`worth in ${place}`, figures.get(`${goods} in ${place}`) ?? 0, worth);
    }
  }
  return wrong;
}

/** By how much costs may differ: by the prices of so many goods as could be others. */
export function freedomOf(history: History, meant: History, slip: Slip, books: Books): number {
  const { steps } = history;
  const typed = steps.find(({ no }) => no === slip.no);
  const its = steps.find(({ no }) => String(no) === (typed?.terms.sale ?? typed?.terms.purchase)) ?? typed;
  const isGap = slip.anewAfter > slip.backAfter || (slip.anewAfter === slip.backAfter && !slip.anewFirst);
  // Nobody had entered what it finds.
  const isFirstCount = ({ no, kind, terms: { goods } }: Step) =>
    kind === 'counted' && !steps.some((one) => one.terms.goods === goods && one.no < no && CAME.test(one.kind));
  const isOpen = (step: Step) =>
    // It leaves again, when others lie there.
    (step === typed && !CAME.test(step.kind)) ||
    // It costs as much as the others that lie there.
    step.kind === 'found' ||
    isFirstCount(step) ||
    // While nothing stands for some goods, their place is taken by those that come next.
    (isGap && !CAME.test(step.kind));
  // Where work or goods never were, other work may be borne by what is made of the order already, or wait for the rest.
  const { order, money } = typed?.terms ?? {};
  const isMade = !money || [TWICE, NEVER].includes(slip.field);
  // Of one day, nobody can tell which work was for the goods that were finished on it.
  const madeOn = steps.filter(({ kind, terms }) => kind === MADE && terms.order === order).map(({ day }) => day);
  const isAlike = ({ no, day }: Step) =>
    isGap ? no > slip.backAfter && no <= slip.anewAfter : no > slip.anewAfter && madeOn.includes(day);
  const work = meant.steps.filter((step) => order && step.terms.order === order && (isMade || isAlike(step)));
  const flour = pricesOf(meant).get('Flour')?.most ?? 0;
  const worthOf = ({ kind, terms }: Step) =>
    kind === MATERIAL ? 4 * Number(terms.few) * flour : Number(terms.money ?? 0);
  let freedom = work.reduce((total, step) => total + worthOf(step), 0);
  for (const [goods, { least, most }] of rangesOf(history, meant)) {
    let others = 0;
    for (const step of steps.filter(isOpen)) {
      const { terms, kind } = step === typed && its ? { ...its, kind: step.kind } : step;
      if (terms.goods === goods) others += Number(terms.few ?? (isFirstCount(step) ? 2 * FOUND_FIRST : 1));
      if (kind === 'made' && goods === 'Flour') others += 2 * Number(terms.few);
    }
    // Of those that are missing, nobody knows yet what they cost.
    for (const place of PLACES) others += Math.max(0, -(books.get('in the end')?.get(`${goods} in ${place}`) ?? 0));
    freedom += (most - least) * others;
  }
  return freedom;
}

/**
 * Whoever enters the right one on the day of a count while the wrong one still stands there says that this came after the count. Nobody
 * can know better, so nobody asks.
 */
export function isSaidLater({ steps }: History, { no, field, backAfter, anewAfter, anewFirst }: Slip): boolean {
  const isFirst = anewAfter < backAfter || (anewAfter === backAfter && anewFirst);
  const day = steps.find((step) => step.no === no)?.day;
  const isCount = (step: Step) =>
    [OPENING, 'counted'].includes(step.kind) && step.day === day && step.no > no && step.no <= anewAfter;
  return isFirst && ![TWICE, NEVER, ALL].includes(field) && steps.some(isCount);
}

/**
 * In a closed month nothing can be entered on its day any more. So what takes the place of another one stands where that had stood,
 * on whichever side of the counts: nobody can say that it was the day that was wrong.
 */
export function isDayLost({ steps }: History, { no, field, backAfter, anewAfter }: Slip): boolean {
  const typed = steps.find((step) => step.no === no);
  const isReplaced = backAfter === anewAfter && KINDS[typed?.kind ?? '']?.isReplaced;
  const isClosed = steps.some((step) => step.kind === CLOSED && step.no > no && step.no <= anewAfter);
  const isCounted = steps.some((step) => [OPENING, 'counted'].includes(step.kind) && step.no < no);
  return field === 'day' && isReplaced === true && isClosed && isCounted;
}

/** What is found of goods that nobody had entered was there from the first day, or wasn't: two accounts, and nobody can tell. */
export function alikeFor({ steps }: History, { no }: Slip): string[] | undefined {
  const ofTea = steps.filter(({ terms }) => terms.goods === 'Tea');
  const isUnentered = (found: Step) =>
    !ofTea.some((step) => step.no < found.no && step.no !== no && CAME.test(step.kind));
  return ofTea.some((step) => /found|counted/.test(step.kind) && isUnentered(step)) ? ['3900', '5100'] : undefined;
}
