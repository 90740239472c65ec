import { neighbourhoodOf, networkOf } from '../http/address.ts';
import { Refusal } from '../http/refusal.ts';
import type { Begun } from './tries.ts';

/** For whom a password is hashed or checked. That takes a while, and anybody may ask for it. */
export interface Asker {
  readonly address: string;
  /** Whose password it is, as they say. */
  readonly account: string;
  /** This account was signed in to from there before. */
  readonly isKnown: boolean;
  /** They have closed the connection. */
  isGone(): boolean;
  /** Counts what they try. It is told when there is no room for them. */
  readonly begun?: Begun | undefined;
}

interface Waiting extends Asker {
  /** The account and the networks by which their turns are counted. */
  readonly marks: readonly string[];
  begin(): void;
  refuse(): void;
}

const MANY = new Refusal(
  429,
  'MANY_SIGN_IN',
  'Very many people are signing in at this moment. Wait a minute, then try again.',
);

const MOST_MARKS = 10_000;

/**
 * Works on `most` passwords at once. Next comes whoever has had the fewest turns, counted by account and network, so that
 * somebody who guesses waits behind those who come once. A right password of somebody new doesn't count: all tills of a shop may
 * sign in at once. If more than `longest` wait, the one with the most turns is refused.
 */
export function openPasswordLine(most: number, longest: number) {
  const line = new Set<Waiting>();
  const turns = new Map<string, number>();
  let atWork = 0;

  const turnsOf = ({ marks, isKnown }: Waiting) =>
    marks.reduce((sum, mark) => sum + (turns.get(mark) ?? 0), isKnown ? 0 : 1);

  function letNext(): void {
    for (const one of line) if (one.isGone()) turnAway(one);
    if (line.size === 0 || turns.size > MOST_MARKS) turns.clear();
    if (line.size === 0 || atWork === most) return;
    const next = [...line].reduce((first, one) => (turnsOf(one) <= turnsOf(first) ? one : first));
    line.delete(next);
    for (const mark of next.marks) turns.set(mark, (turns.get(mark) ?? 0) + 1);
    atWork += 1;
    next.begin();
  }

  function turnAway(one: Waiting): void {
    line.delete(one);
    one.refuse();
  }

  return async <T>(asker: Asker, work: () => Promise<T>, isRight = (_done: T) => false): Promise<T> => {
    const marks = marksOf(asker);
    await new Promise<void>((begin, giveUp) => {
      line.add({ ...asker, marks, begin, refuse: () => giveUp(MANY) });
      if (line.size > longest) {
        const last = [...line].reduce((behind, one) => (turnsOf(one) > turnsOf(behind) ? one : behind));
        last.begun?.unjudged();
        turnAway(last);
      }
      letNext();
    });
    try {
      const done = await work();
      if (!asker.isKnown && isRight(done))
        for (const mark of marks) turns.set(mark, Math.max(0, (turns.get(mark) ?? 0) - 1));
      return done;
    } finally {
      atWork -= 1;
      letNext();
    }
  };
}

function marksOf({ address, account, isKnown }: Asker): string[] {
  const network = networkOf(address);
  return isKnown ? [`${account} from ${network}`] : [`for ${account}`, network, neighbourhoodOf(network)];
}
