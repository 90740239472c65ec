import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import { RefusedCall } from '../harness.ts';
import { type Books, readBooks } from './books.ts';
import type { Shop } from './shop.ts';
import { FIELDS, KINDS, PAID, type Step } from './steps.ts';

/** What was typed wrongly, and after which step somebody puts it right. */
export interface Slip {
  readonly no: number;
  /** A field of the step, its day, or that it was entered twice. */
  readonly field: string;
  readonly rightAfter: number;
  /** Whether the right one is entered before the wrong one is taken back. */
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
    const enter = async (step: Step) => {
      const answer = await KINDS[step.kind]?.post(shop, step.terms, step.day, (no) => ids.get(Number(no)) ?? 'none');
      return String(answer.id);
    };
    await shop.owner.put('/settings/costing-method', { costing_method: method });
    const refused: number[] = [];
    let stuck: string | undefined;
    let wrong: string | undefined;
    for (const step of steps) {
      shop.setDay(step.day);
      try {
        const typed = step.no === slip?.no ? mistyped(step, slip.field) : step;
        ids.set(step.no, await enter(typed));
        if (step.no === slip?.no) wrong = ids.get(step.no);
        if (slip?.field === 'twice' && step.no === slip.no) ids.set(step.no, await enter(step));
      } catch (error) {
        refused.push(step.no);
        needRefusal(error);
      }
      if (step.no !== slip?.rightAfter || !wrong) continue;
      try {
        await putRight(slip, wrong);
      } catch (error) {
        stuck = needRefusal(error).message;
      }
    }
    return { books: await readBooks(shop), refused, stuck };

    async function putRight({ no, field, anewFirst }: Slip, id: string) {
      const meant = steps.find((step) => step.no === no) as Step;
      const anew = async () => {
        if (field !== 'twice') ids.set(no, await enter(meant));
      };
      const { back = '', takeBack: own } = KINDS[meant.kind] ?? {};
      if (anewFirst) await anew();
      await (own ? own(shop, id) : shop.owner.post(`${back}/${id}/reverse`, { reason: 'Typed wrongly' }));
      if (!anewFirst) await anew();
      // Money that was paid for a sale by name went with it.
      const paid = steps.filter((step) => step.kind === PAID && step.terms.sale === String(no) && ids.has(step.no));
      if (field !== 'twice') for (const step of paid) ids.set(step.no, await enter(step));
    }
  });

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
