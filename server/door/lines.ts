/** What somebody asks for, while it waits for a clerk or is in hand. */
export interface Errand {
  /** The business whose book it needs; of strangers, their network. */
  readonly business: string;
  readonly person: string;
  readonly isWrite: boolean;
  /** By which the same errand is known again: what took long once will take long the next time, too. */
  readonly what: string;
  /** When it came. */
  readonly since: number;
}

export interface Lines<T extends Errand> {
  /** False if too many of the same person's wait already. */
  add(errand: T): boolean;
  /** Whether one of them could begin now. */
  hasNext(fits: (errand: T) => boolean): boolean;
  /** Takes the next one out of the lines, if any that `fits` may begin now. */
  next(fits: (errand: T) => boolean): T | undefined;
  /** Whether something for somebody is in hand. */
  isServing(person: string): boolean;
  /** For how long the server has worked for somebody lately. */
  usedBy(person: string): number;
  /** The errand was in hand for so many more milliseconds. */
  count(errand: T, ms: number): void;
  /** It takes long, so it no longer holds up the others of its business, and only a second one those of its person. */
  letPass(errand: T): void;
  /** It is over. */
  end(errand: T): void;
}

/** How many are in hand at once: of one business, and of one person, however many shops they have. A book has one writer. */
const MOST = { reads: 2, writes: 1 };
/** Strangers of one network, who sign in for example, write to no book. */
const MOST_OF_STRANGERS = 3;
/** Whether nobody knows who asks: somebody signs in, for example. */
export const isStranger = ({ business, person }: Errand): boolean => business === person;
/** Nobody at a page has so many waiting, nor do all who sign in at one address. */
const MOST_WAITING = 1000;
/** After so long, half of the time that somebody has used is forgotten. */
const HALF_MS = 10_000;
/** Who has used less isn't remembered. */
const NOTHING_MS = 1;

/**
 * Settles who is next: whoever has waited longest, less the time that the server has worked for them lately. So a sale goes before the
 * tenth report of a neighbour or colleague, and nobody waits for ever.
 */
export function openLines<T extends Errand>(now: () => number): Lines<T> {
  /** The errands of each person in each business, reads and writes apart, in their order. */
  const lines = new Map<string, T[]>();
  const nameOf = ({ business, person, isWrite }: T) => `${isWrite} ${business} ${person}`;
  /** The places that each errand in hand takes. */
  const inHand = new Map<T, readonly string[]>();
  const used = new Map<string, { ms: number; at: number }>();

  const placesOf = ({ business, person, isWrite }: T) =>
    [business, `of ${person}`].map((who) => `${isWrite ? 'writes' : 'reads'} ${who}`);
  const isFree = (errand: T) => {
    const most = isStranger(errand) ? MOST_OF_STRANGERS : MOST[errand.isWrite ? 'writes' : 'reads'];
    const taken = [...inHand.values()];
    return placesOf(errand).every((place) => taken.filter((places) => places.includes(place)).length < most);
  };
  const usedBy = (person: string) => {
    const known = used.get(person);
    return known ? known.ms * 0.5 ** ((now() - known.at) / HALF_MS) : 0;
  };

  /** When the last stranger was served. All of them wait as one who asks again and again, or a crowd would keep the tills waiting. */
  let strangersAt = 0;
  const sinceOf = (errand: T) => (isStranger(errand) ? Math.max(errand.since, strangersAt) : errand.since);

  const best = (fits: (errand: T) => boolean) => {
    let [line, first]: [T[], number] = [[], Number.POSITIVE_INFINITY];
    for (const one of lines.values()) {
      const [head] = one;
      if (!head) continue;
      const rank = sinceOf(head) + usedBy(head.person);
      if (rank < first && isFree(head) && fits(head)) [line, first] = [one, rank];
    }
    return line;
  };

  return {
    usedBy,
    isServing: (person) => [...inHand.keys()].some((one) => one.person === person),
    add(errand) {
      const name = nameOf(errand);
      const line = lines.get(name) ?? [];
      if (line.length >= MOST_WAITING) return false;
      lines.set(name, line);
      line.push(errand);
      return true;
    },
    hasNext: (fits) => best(fits).length > 0,
    next(fits) {
      const line = best(fits);
      const errand = line.shift();
      if (!errand) return undefined;
      if (line.length === 0) lines.delete(nameOf(errand));
      inHand.set(errand, placesOf(errand));
      return errand;
    },
    count({ person }, ms) {
      used.set(person, { ms: usedBy(person) + ms, at: now() });
      if (used.size < 10_000) return;
      for (const name of used.keys()) if (usedBy(name) < NOTHING_MS) used.delete(name);
    },
    letPass(errand) {
      const own = `long work of ${errand.person}`;
      const isTaken = [...inHand].some(([one, places]) => one !== errand && places.includes(own));
      inHand.set(errand, isTaken ? placesOf(errand).slice(1) : [own]);
    },
    end(errand) {
      inHand.delete(errand);
      if (isStranger(errand)) strangersAt = now();
    },
  };
}
