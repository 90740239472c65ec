import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import { RefusedCall } from '../harness.ts';
import { type Books, readBooks } from './books.ts';
import type { Shop } from './shop.ts';
import { FIELDS, KINDS, type Step, type Terms } from './steps.ts';

/** What was typed wrongly, and after which step somebody puts it right. */
export interface Slip {
  readonly no: number;
  /** A field of the step, its day, or that it was entered twice. */
  readonly field: string;
  readonly rightAfter: number;
  /** Whether the right one is entered before the wrong one is taken back; of two equal ones, the second is taken back. */
  readonly anewFirst: boolean;
}

export interface History {
  readonly method: string;
  readonly steps: readonly Step[];
}

export interface Lived {
  readonly books: Books;
  /** The steps that were refused, such as a sale of what wasn't there. */
  readonly refused: readonly number[];
  /** Why the slip couldn't be put right. */
  readonly stuck?: string | undefined;
}

/** Lives through a history, with a slip or as it was meant. */
export const live = (shop: Shop, { method, steps }: History, slip?: Slip): Promise<Lived> =>
  shop.rewound(async () => {
    const ids = new Map<number, string>();
    const idOf = (no: string | undefined) => ids.get(Number(no)) ?? 'none';
    const enter = async ({ kind, terms, day }: Step) => {
      const answer = await shop.together(async () => KINDS[kind]?.post(shop, terms, day, idOf));
      return String(answer.id);
    };
    await shop.owner.put('/settings/costing-method', { costing_method: method });
    const missed: number[] = [];
    let stuck: string | undefined;
    let wrong: string | undefined;
    for (const step of steps) {
      shop.setDay(step.day);
      try {
        const typed = step.no === slip?.no ? mistyped(step, slip.field) : step;
        ids.set(step.no, await enter(typed));
        if (step.no === slip?.no) wrong = ids.get(step.no);
        if (slip?.field === 'twice' && step.no === slip.no) {
          const again = await enter(step);
          if (slip.anewFirst) wrong = again;
          else ids.set(step.no, again);
        }
      } catch (error) {
        missed.push(step.no);
        needRefusal(error);
      }
      if (step.no !== slip?.rightAfter || !wrong) continue;
      try {
        await putRight(slip, wrong, step.day);
      } catch (error) {
        stuck = needRefusal(error).message;
      }
    }
    return { books: await readBooks(shop), refused: missed, stuck };

    /** As the pages do it: what a refusal says is to be done first is done first. */
    async function putRight({ no, field, rightAfter, anewFirst }: Slip, wrong: string, today: string) {
      const meant = steps.find((step) => step.no === no) as Step;
      const { correct } = KINDS[meant.kind] ?? {};
      if (correct) return void (await correct(shop, meant.terms, meant.day, wrong));
      // Beside a write-off, later returns of a sale count on the earlier ones.
      const isLaterReturn = ({ no: at, kind, terms }: Step) =>
        kind === 'customer return' && kind === meant.kind && terms.sale === meant.terms.sale && at > no;
      const isOf = (step: Step) => field !== 'twice' && of(step.terms) === String(no);
      const followers = steps.filter(
        (step) => step.no <= rightAfter && ids.has(step.no) && (isOf(step) || isLaterReturn(step)),
      );
      // Money that was paid for it by name goes with it.
      const returned = followers.filter(({ kind }) => !PAYS.test(kind)).reverse();
      for (const { kind, no: at } of returned) await takeBack(shop, kind, ids.get(at) ?? '');
      const anew = async (step: Step) => {
        const enterOn = (day: string) => enter({ ...step, day });
        const isClosed = (error: unknown) => needRefusal(error).code === 'PERIOD_CLOSED';
        ids.set(step.no, await enterOn(step.day).catch((error) => (isClosed(error) ? enterOn(today) : refused(error))));
      };
      const ways = [() => takeBack(shop, meant.kind, wrong), async () => field === 'twice' || anew(meant)];
      const [first, second] = (anewFirst ? ways.reverse() : ways) as [() => Promise<unknown>, () => Promise<unknown>];
      const isDone = await first().then(
        () => true,
        (error) => !needRefusal(error),
      );
      await second();
      if (!isDone) await first();
      for (const step of followers) await anew(step);
    }
  });

const PAYS = /^payment of /;
const of = ({ sale, purchase }: Terms) => sale ?? purchase;

function takeBack(shop: Shop, kind: string, id: string): Promise<unknown> {
  const { back = '', takeBack: own } = KINDS[kind] ?? {};
  return own ? own(shop, id) : shop.owner.post(`${back}/${id}/reverse`, { reason: 'Typed wrongly' });
}

const refused = (error: unknown): never => {
  throw error;
};

function needRefusal(error: unknown): RefusedCall {
  if (error instanceof RefusedCall && error.status < 500) return error;
  throw error;
}

function mistyped(step: Step, field: string): Step {
  if (field === 'twice') return step;
  if (field === 'day') return { ...step, day: calendarShift(step.day, -28) };
  const value = FIELDS[field]?.wrong?.(step.terms[field] ?? '') ?? '';
  return { ...step, terms: { ...step.terms, [field]: value } };
}
