import { calendarShift } from '../../../packages/shared/calendar-day.ts';
import { type Answer, RefusedCall } from '../harness.ts';
import { type Books, readBooks } from './books.ts';
import type { Shop } from './shop.ts';
import { FIELDS, KINDS, MISTAKE, OPENING, onHand, type Step, shelfOf, type Terms } from './steps.ts';

/** What was typed wrongly, and after which steps somebody puts it right. */
export interface Slip {
  readonly no: number;
  /** A field of the step, its day, that it was entered twice, that it never happened, or that nothing of all this did. */
  readonly field: string;
  /** The wrong one is taken back then, or later, where something else has to be done first. */
  readonly backAfter: number;
  readonly anewAfter: number;
  /** Whether the right one is entered first where both is done at once; of two equal ones, the second is taken back. */
  readonly anewFirst: boolean;
}

export const [TWICE, NEVER, ALL] = ['twice', 'never happened', 'everything taken back'];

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

/**
 * What lay on the shelves that somebody counted, after the count and each further step of its day, as the history was meant: a count
 * with a slip in the books says the same.
 */
const TRUTHS = new Map<string, Map<string, string>>();

/** Lives through a history, with a slip or as it was meant. */
export const live = (shop: Shop, { method, steps }: History, slip?: Slip): Promise<Lived> =>
  shop.rewound(async () => {
    const ids = new Map<number, string>();
    const idOf = (no: string | undefined) => ids.get(Number(no)) ?? 'none';
    const truth = getTruth(steps, slip);
    const enter = async (entered: Step, replaces?: object) => {
      const { no, kind, terms, day } = entered;
      const lay = slip ? truth.get(`${no} ${no}`) : undefined;
      const told = lay !== undefined && terms.seen === 'all' ? { ...terms, lay } : terms;
      const isBefore = steps.some((step) => step.no > no && ids.has(step.no) && isCountOf(step, entered));
      const post = async () => KINDS[kind]?.post(shop, told, day, idOf, replaces);
      const answer = await shop.together(() => shop.saying(isBefore, post));
      return String(answer.id);
    };
    shop.setDay(steps[0]?.day ?? '2026-03-01');
    await shop.owner.put('/settings/costing-method', { costing_method: method });
    const missed: number[] = [];
    let refusal: RefusedCall | undefined;
    let mending: Mending | undefined;
    for (const step of steps) {
      if (slip?.field === NEVER && step.no > slip.backAfter && of(step.terms) === String(slip.no)) continue;
      shop.setDay(step.day);
      try {
        const typed = step.no === slip?.no ? mistyped(step, slip.field) : step;
        ids.set(step.no, await enter(typed));
        if (slip && step.no === slip.no && slip.field !== ALL) {
          let wrong = String(ids.get(step.no));
          if (slip.field === TWICE) {
            const again = await enter(step);
            if (slip.anewFirst) wrong = again;
            else ids.set(step.no, again);
          }
          mending = mendingOf(slip, step, wrong);
        }
      } catch (error) {
        missed.push(step.no);
        needRefusal(error);
      }
      if (!slip) await noteTruth(step);
      await mending?.goOn(step);
    }
    if (slip?.field === ALL) await takeAllBack(slip.anewFirst);
    const isStuck = slip && (mending ? !mending.isDone() : slip.field !== ALL || ids.size > 0);
    return {
      books: await readBooks(shop),
      refused: missed,
      stuck: isStuck ? refusal?.message || 'refused' : undefined,
    };

    async function noteTruth({ no: now, day }: Step) {
      for (const { no, terms } of steps.filter(
        (step) => step.kind === 'counted' && step.day === day && ids.has(step.no),
      ))
        truth.set(`${no} ${now}`, String(await onHand(shop, shelfOf(shop, terms))));
    }

    /** What a refusal names is taken back before it. */
    async function takeAllBack(isFirstFirst: boolean) {
      for (const { no, kind } of steps) if (KINDS[kind]?.lasting) ids.delete(no);
      for (let left = ids.size + 1; left > ids.size; ) {
        left = ids.size;
        for (const { no, kind } of isFirstFirst ? steps : steps.toReversed()) {
          const id = ids.get(no);
          if (!id) continue;
          await shop
            .together(() => takeBack(shop, kind, id))
            .then(
              () => ids.delete(no),
              (error) => {
                // A payment that was taken back with its document is gone already.
                refusal = needRefusal(error);
                if (refusal.code === 'ALREADY_REVERSED') ids.delete(no);
              },
            );
        }
      }
    }

    /** As the pages do it: what a refusal says is to be done first is done first. */
    function mendingOf({ no, field, backAfter, anewAfter, anewFirst }: Slip, meant: Step, wrong: string): Mending {
      // Beside a write-off, later returns of a sale count on the earlier ones.
      const isLaterReturn = ({ no: at, kind, terms }: Step) =>
        kind === 'customer return' && kind === meant.kind && terms.sale === meant.terms.sale && at > no;
      const isOf = (step: Step) => field !== TWICE && of(step.terms) === String(no) && step.no <= (anewAt ?? step.no);
      /** After which step the right one was entered: what follows it since is its own. */
      let anewAt: number | undefined;
      const anew = async (step: Step, today: string, replaces?: object) => {
        const firstOpen = `${today.slice(0, 7)}-01`;
        const enterOn = (day: string) => enter({ ...step, day }, replaces);
        const isClosed = (error: unknown) => needRefusal(error).code === 'PERIOD_CLOSED';
        ids.set(
          step.no,
          await enterOn(step.day).catch((error) => (isClosed(error) ? enterOn(firstOpen) : refused(error))),
        );
      };
      const back = async ({ no: now }: Step) => {
        const entered = steps.filter(
          (step) => step.no <= now && ids.has(step.no) && (isOf(step) || isLaterReturn(step)),
        );
        // Money that was paid for it by name goes with it.
        const returned = entered.filter(({ kind }) => !PAYS.test(kind)).reverse();
        await shop.together(async () => {
          for (const { kind, no: at } of returned) await takeBack(shop, kind, ids.get(at) ?? '');
          await takeBack(shop, meant.kind, wrong);
        });
        const followers = entered.filter((step) => field !== NEVER || isLaterReturn(step));
        const follow = ({ day }: Step) => shop.together(() => inTurn(followers, (step) => anew(step, day)));
        if (followers.length > 0) ways.push({ after: anewAfter, go: follow });
      };
      const enterRight = async ({ no: now, day }: Step) => {
        await anew(meant, day);
        anewAt = now;
      };
      /** One request takes the wrong one back and enters the right one. The money that came with it is stated anew. */
      const replace = async (right: Step, id: string, today: string) => {
        const {
          own_payments: paid = [],
          sale_date,
          purchase_date: day = sale_date,
        } = await shop.owner.get(`${KINDS[meant.kind]?.back}/${id}`);
        const later = new Set(ids.values());
        const replaced_payments = paid.filter(
          (payment: Answer) => payment.payment_date === day && !later.has(payment.id),
        );
        await anew(right, today, { replaces: id, replaced_payments });
      };
      const inItsPlace = async ({ no: now, day: today }: Step) => {
        // Some don't see at once all that was wrong.
        if (anewFirst && ids.get(no) === wrong) await replace(mistyped(meant, field), wrong, today);
        await replace(meant, ids.get(no) ?? '', today);
        if (field !== 'customer' && field !== 'supplier') return;
        // What was paid since stays with whoever was named before. The answer says so, and what to do then.
        const payments = steps.filter((step) => step.no <= now && ids.has(step.no) && isOf(step));
        await inTurn(payments, async (step) => {
          await takeBack(shop, step.kind, ids.get(step.no) ?? '');
          await anew(step, today);
        });
      };
      const { correct } = KINDS[meant.kind] ?? {};
      /** Whoever counts once more finds what has come since, too. */
      const layBy = (now: number) => {
        const last = steps.findLast((step) => step.no <= now && step.day === meant.day);
        return truth.get(`${no} ${last?.no}`) ?? '';
      };
      const ways: { readonly after: number; go(now: Step): Promise<unknown> }[] = correct
        ? [
            {
              after: backAfter,
              go: ({ no: now }) => correct(shop, { ...meant.terms, lay: layBy(now) }, meant.day, wrong),
            },
          ]
        : [{ after: backAfter, go: back }];
      if (slip && isEnteredRightly(steps, slip)) {
        ways.splice(0, 1, { after: backAfter, go: inItsPlace });
      } else if (!correct && field !== TWICE && field !== NEVER) {
        ways[anewFirst ? 'unshift' : 'push']({ after: anewAfter, go: enterRight });
      }
      return {
        isDone: () => ways.length === 0,
        async goOn(now) {
          for (let at = 0; at < ways.length; at += 1) {
            const way = ways[at];
            if (!way || way.after > now.no) continue;
            try {
              await way.go(now);
              ways.splice(at, 1);
              at = -1;
            } catch (error) {
              refusal = needRefusal(error);
            }
          }
        },
      };
    }
  });

function getTruth(steps: readonly Step[], slip: Slip | undefined): Map<string, string> {
  const isWithout = ({ no, terms }: Step) => slip?.field === NEVER && (no === slip.no || of(terms) === String(slip.no));
  const key = JSON.stringify(
    steps.filter((step) => !isWithout(step)).map(({ no, kind, day, terms }) => [no, kind, day, terms]),
  );
  const truth = TRUTHS.get(key) ?? new Map<string, string>();
  TRUTHS.set(key, truth);
  return truth;
}

interface Mending {
  /** Does what is due by now. */
  goOn(now: Step): Promise<void>;
  isDone(): boolean;
}

/** Whether somebody counted the goods of a step, as far as its terms name them. A transfer has two places. */
const isCountOf = ({ kind, terms: { goods, place = 'Shop' } }: Step, moved: Step): boolean =>
  [OPENING, 'counted'].includes(kind) &&
  (moved.terms.goods ?? goods) === goods &&
  (moved.kind === 'transfer' || (moved.terms.place ?? place) === place);

/** Whether one request takes the wrong one back and enters the right one, which no return of it hinders. */
export function isEnteredRightly(steps: readonly Step[], { no, field, backAfter, anewAfter }: Slip): boolean {
  const isReturn = ({ no: at, kind, terms }: Step) => of(terms) === String(no) && !PAYS.test(kind) && at <= backAfter;
  const typed = steps.find((step) => step.no === no);
  if (!KINDS[typed?.kind ?? '']?.isReplaced || backAfter !== anewAfter || steps.some(isReturn)) return false;
  return ![TWICE, NEVER, ALL].includes(field);
}

const PAYS = /^payment of /;
export const of = ({ sale, purchase }: Terms) => sale ?? purchase;

function takeBack(shop: Shop, kind: string, id: string): Promise<unknown> {
  const { back = '', takeBack: own } = KINDS[kind] ?? {};
  return own ? own(shop, id) : shop.owner.post(`${back}/${id}/reverse`, MISTAKE);
}

async function inTurn<T>(all: readonly T[], go: (one: T) => Promise<unknown>): Promise<void> {
  for (const one of all) await go(one);
}

const refused = (error: unknown): never => {
  throw error;
};

function needRefusal(error: unknown): RefusedCall {
  if (error instanceof RefusedCall && error.status < 500) return error;
  throw error;
}

function mistyped(step: Step, field: string): Step {
  if ([TWICE, NEVER, ALL].includes(field)) return step;
  if (field === 'day') return { ...step, day: calendarShift(step.day, -28) };
  const value = FIELDS[field]?.wrong?.(step.terms[field] ?? '') ?? '';
  return { ...step, terms: { ...step.terms, [field]: value } };
}
