import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import type { Dice } from '../../fakes/dice.ts';
import { differences } from './books.ts';
import { type History, type Lived, live, type Slip } from './live.ts';
import type { Shop } from './shop.ts';
import { CLOSED, FIELDS, KINDS, OPENING, type Step, type Terms } from './steps.ts';

const MOST_STEPS = 10;

const OFTEN = ['purchase', 'purchase', 'sale', 'sale', 'sale', 'transfer', 'made', 'broken'];

/** What might happen in a shop within some weeks. It begins with goods. */
export async function drawHistory(shop: Shop, dice: Dice): Promise<History & { readonly right: Lived }> {
  const steps: Step[] = [];
  let day = '2026-03-02';
  for (let no = 1; no <= MOST_STEPS; no += 1) {
    day = calendarShift(day, dice.below(7));
    const kind = no <= 2 ? dice.pick([OPENING, 'purchase']) : dice.pick([...Object.keys(KINDS), ...OFTEN]);
    const terms = drawTerms(dice, kind, steps);
    if (terms) steps.push({ no, kind, day, terms });
  }
  const method = dice.pick(['FIFO', 'LIFO', 'WAC']);
  const right = await live(shop, { method, steps });
  return { method, steps: steps.filter(({ no }) => !right.refused.includes(no)), right };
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

export function drawSlip(dice: Dice, { steps }: History): Slip {
  const { no, kind } = dice.pick(steps.filter((step) => step.kind !== CLOSED));
  const typed = ['twice', 'day', ...fieldsOf(kind).filter((name) => FIELDS[name]?.wrong)];
  const field = dice.pick(KINDS[kind]?.corrected?.split(' ') ?? typed);
  const rightAfter = dice.pick(steps.filter((step) => step.no >= no)).no;
  return { no, field, rightAfter, anewFirst: dice.below(2) === 0 };
}

export const nameOf = ({ steps }: History, { no, field }: Slip): string =>
  `${steps.find((step) => step.no === no)?.kind}: ${field}`;

/**
 * What is left in the books of a slip that was put right; nothing where something else went otherwise because of it, such as
 * a sale for which there weren't enough goods.
 */
export async function traceOf(shop: Shop, history: History, slip: Slip, right: Lived): Promise<string[] | undefined> {
  const put = await live(shop, history, slip);
  if (put.stuck || put.refused.length > 0) return undefined;
  const isClosed = history.steps.some(({ no, kind }) => kind === CLOSED && no > slip.no && no <= slip.rightAfter);
  // A closed month stays as it was, and its part stands in the first open one.
  return differences(right.books, put.books, isClosed ? ['in the end'] : undefined);
}

/** Leaves out the steps that a trace doesn't need. */
export async function shorten(shop: Shop, history: History, slip: Slip): Promise<[History, Slip, string[]]> {
  for (const left of [...history.steps].reverse()) {
    if (left.no === slip.no) continue;
    const shorter = { ...history, steps: history.steps.filter((step) => step !== left) };
    const rightAfter = Math.max(...shorter.steps.map(({ no }) => no).filter((no) => no <= slip.rightAfter));
    const earlier = { ...slip, rightAfter };
    const right = await live(shop, shorter);
    const trace = right.refused.length === 0 && (await traceOf(shop, shorter, earlier, right));
    if (trace && trace.length > 0) return shorten(shop, shorter, earlier);
  }
  return [history, slip, (await traceOf(shop, history, slip, await live(shop, history))) ?? []];
}

/** A history as people would tell it. */
export function tell({ method, steps }: History, slip: Slip): string {
  const lines = steps.flatMap(({ no, day, kind, terms }) => {
    const said = Object.entries(terms).map(([name, value]) =>
      name === 'sale' || name === 'purchase' ? `of step ${value}` : value,
    );
    const wrong = no === slip.no ? `  <- typed wrongly: ${slip.field}` : '';
    const isRight = no === slip.rightAfter;
    const mended = isRight
      ? [`     put right${slip.anewFirst ? ': the right one entered, then the wrong one taken back' : ''}`]
      : [];
    return [`  ${no}. ${day} ${kind} ${said.join(', ')}${wrong}`, ...mended];
  });
  return [method, ...lines].join('\n');
}
