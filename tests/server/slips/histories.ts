import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import type { Dice } from '../../fakes/dice.ts';
import { type Books, differences } from './books.ts';
import { alikeFor, freedomOf, isDayLost, isSaidLater, whatNobodyPaid } from './fairness.ts';
import { ALL, type History, isEnteredRightly, live, NEVER, of, type Slip, TWICE } from './live.ts';
import type { Shop } from './shop.ts';
import { CLOSED, FIELDS, KINDS, MADE, MATERIAL, OPENING, ORDER, type Step, type Terms } from './steps.ts';

const MOST_STEPS = 10;
const METHODS = ['FIFO', 'LIFO', 'WAC'];

const TRADE = ['purchase', 'purchase', 'sale', 'sale', 'sale'];
const CARE = ['customer return', 'supplier return', 'transfer', 'counted', 'found', 'broken', 'cost price typed'];
const MAKING = [MATERIAL, 'labour on an order', MADE];

/** What happens in different weeks, and with what they begin. */
const WEEKS = [
  { first: [], more: [...Object.keys(KINDS), ...TRADE, 'transfer', 'made', 'broken'] },
  { first: [], more: [...TRADE, ...CARE, OPENING, CLOSED] },
  { first: [ORDER], more: [...MAKING, ...MAKING, 'purchase', 'sale', 'cost price typed', CLOSED] },
];

/** What might happen in a shop within some weeks. */
export async function drawHistory(shop: Shop, dice: Dice): Promise<History> {
  const { first, more } = dice.pick(WEEKS);
  const kinds = [dice.pick([OPENING, 'purchase', 'sale']), ...first];
  while (kinds.length < MOST_STEPS) kinds.push(dice.pick(more));
  const steps: Step[] = [];
  let day = '2026-03-02';
  for (const [at, kind] of kinds.entries()) {
    // Some days see much, others nothing.
    day = calendarShift(day, dice.below(3) * dice.below(5));
    const terms = drawTerms(dice, kind, steps);
    if (terms) steps.push({ no: at + 1, kind, day, terms });
  }
  const method = dice.pick(METHODS);
  const { refused } = await live(shop, { method, steps });
  return { method, steps: steps.filter(({ no }) => !refused.includes(no)) };
}

function drawTerms(dice: Dice, kind: string, before: readonly Step[]): Terms | undefined {
  const terms: Record<string, string> = {};
  for (const name of fieldsOf(kind)) {
    const value = FIELDS[name]?.draw(dice, terms, before);
    if (value === undefined) return undefined;
    terms[name] = value;
  }
  return terms;
}

const fieldsOf = (kind: string): string[] => KINDS[kind]?.fields.split(' ').filter(Boolean) ?? [];

/** Also where nobody mistypes anything, goods must have costs that somebody paid. */
export const NONE: Slip = { no: 0, field: 'nothing typed wrongly', backAfter: 0, anewAfter: 0, anewFirst: false };

export function drawSlip(dice: Dice, { steps }: History): Slip | undefined {
  const entered = steps.filter(({ kind }) => !KINDS[kind]?.lasting);
  if (entered.length === 0) return undefined;
  const { no, kind } = dice.pick(entered);
  const typed = [TWICE, NEVER, ALL, 'day', ...fieldsOf(kind).filter((name) => FIELDS[name]?.wrong)];
  const field = dice.pick(KINDS[kind]?.corrected?.split(' ') ?? typed);
  const later = steps.filter((step) => step.no >= no);
  const backAfter = dice.pick(later).no;
  const anewAfter = dice.below(3) > 0 ? backAfter : dice.pick(later).no;
  return { no, field, backAfter, anewAfter, anewFirst: dice.below(2) === 0 };
}

/** Tells one finding from another. */
export const nameOf = ({ steps }: History, { no, field }: Slip): string =>
  [field, ...steps.map((step) => `${step.no === no ? '!' : ''}${step.kind}`)].join(', ');

/** What really happened. */
function meantBy({ method, steps }: History, { no, field }: Slip): History {
  if (field === ALL) return { method, steps: steps.filter(({ kind }) => KINDS[kind]?.lasting) };
  if (field !== NEVER) return { method, steps };
  return { method, steps: steps.filter((step) => step.no !== no && of(step.terms) !== String(no)) };
}

/**
 * What is left in the books of a slip that was put right; nothing where something else went otherwise because of it, such as
 * a sale for which there weren't enough goods.
 */
export async function traceOf(shop: Shop, history: History, slip: Slip): Promise<string[] | undefined> {
  if (isSaidLater(history, slip) || isDayLost(history, slip)) return undefined;
  // Whoever counts finds what really lies there.
  if (slip !== NONE && slip.field !== ALL) await live(shop, meantBy(history, slip));
  const put = await live(shop, history, slip === NONE ? undefined : slip);
  if (put.stuck || put.refused.length > 0) return undefined;
  if (slip === NONE) return whatNobodyPaid(history, history, put.books, slip);
  const meant = meantBy(history, slip);
  const isClosed = history.steps.some(
    ({ no, kind }) =>
      kind === CLOSED && (slip.field === ALL || (no > slip.no && no <= Math.max(slip.backAfter, slip.anewAfter))),
  );
  // A closed month stays as it was, and its part stands in the first open one.
  const periods = isClosed ? ['in the end'] : undefined;
  const right: Books[] = [];
  let trace: string[] = [];
  const alike = alikeFor(meant, slip);
  // What takes the place of another one takes its moment, too: then all is as if nothing had ever been wrong.
  if (isEnteredRightly(history.steps, slip)) {
    const { books, refused } = await live(shop, meant);
    return refused.length > 0 ? undefined : differences([books], put.books, { periods, alike });
  }
  const freedom = freedomOf(history, meant, slip, put.books);
  const late = { ...meant, steps: enteredLate(meant.steps, slip) };
  for (const one of [meant, late])
    for (const method of new Set([history.method, ...METHODS])) {
      const { books, refused } = await live(shop, { ...one, method });
      if (refused.length > 0 && one === late) break;
      if (refused.length > 0) return undefined;
      right.push(books);
      trace = differences(right, put.books, { periods, freedom, alike });
      if (trace.length === 0) return whatNobodyPaid(history, meant, put.books, slip);
    }
  return trace;
}

/** The same, but the step was entered only when the right one was. */
function enteredLate(steps: readonly Step[], { no, anewAfter }: Slip): Step[] {
  const own = steps.filter((step) => step.no === no);
  return steps.flatMap((step) => [...(step.no === no ? [] : [step]), ...(step.no === anewAfter ? own : [])]);
}

/** Leaves out the steps that a trace doesn't need. */
export async function shorten(shop: Shop, history: History, slip: Slip): Promise<[History, Slip, string[]]> {
  for (const left of [...history.steps].reverse()) {
    if (left.no === slip.no) continue;
    const shorter = { ...history, steps: history.steps.filter((step) => step !== left) };
    const before = (last: number) => Math.max(...shorter.steps.map(({ no }) => no).filter((no) => no <= last));
    const earlier =
      slip === NONE ? slip : { ...slip, backAfter: before(slip.backAfter), anewAfter: before(slip.anewAfter) };
    const trace = await traceOf(shop, shorter, earlier);
    if (trace && trace.length > 0) return shorten(shop, shorter, earlier);
  }
  return [history, slip, (await traceOf(shop, history, slip)) ?? []];
}

/** A history as people would tell it. */
export function tell({ method, steps }: History, slip: Slip): string {
  const lines = steps.flatMap(({ no, day, kind, terms }) => {
    const said = Object.entries(terms).map(([name, value]) =>
      name === 'sale' || name === 'purchase' ? `of step ${value}` : value,
    );
    const isLater = slip.anewAfter > slip.backAfter || (slip.anewAfter === slip.backAfter && !slip.anewFirst);
    const back = no === slip.backAfter ? ['     the wrong one taken back'] : [];
    const anew =
      no === slip.anewAfter && slip.field !== NEVER && slip.field !== TWICE ? ['     the right one entered'] : [];
    const wrong = no === slip.no && slip.field !== ALL ? `  <- typed wrongly: ${slip.field}` : '';
    const mended = slip.field === ALL ? [] : isLater ? [...back, ...anew] : [...anew, ...back];
    return [`  ${no}. ${day} ${kind} ${said.join(', ')}${wrong}`, ...mended];
  });
  if (slip.field === ALL) lines.push(`  everything taken back, ${slip.anewFirst ? 'the first' : 'the last'} first`);
  return [method, ...lines].join('\n');
}
