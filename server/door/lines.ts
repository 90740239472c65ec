/** What somebody asks for, while it waits for a clerk or is in hand. */
export interface Errand {
  /** The business whose book it needs; of strangers, their network. */
  readonly business: string;
  readonly person: string;
  readonly isWrite: boolean;
}

export interface Lines<T extends Errand> {
  /** False if too many of the same person's wait already. */
  add(errand: T): boolean;
  /** Whether one of them could begin now. */
  hasNext(fits: (errand: T) => boolean): boolean;
  /** Takes the next one out of the lines, if any that `fits` may begin now. Where several are as good as level, one that `suits`. */
  next(fits: (errand: T) => boolean, suits?: (errand: T) => boolean): T | undefined;
  /** It takes long, so it no longer holds up the others of its business. A second one does. */
  letPass(errand: T): void;
  /** It is over, and took so many milliseconds. */
  end(errand: T, ms: number): void;
}

/** How many of one business are in hand at once. A book has one writer. Strangers, who sign in for example, have no book. */
const MOST = { reads: 2, writes: 1 };
/** Whether nobody knows who asks: somebody signs in, for example. */
export const isStranger = ({ business, person }: Pick<Errand, 'business' | 'person'>): boolean => business === person;
const STRANGERS = 'strangers';
/** Nobody at a page has so many waiting, nor do all who sign in at one address. */
const MOST_WAITING = 1000;
/** An errand moves the clock of its business on by no more. What takes longer has places of its own, and its shop sells on. */
const TURN_MS = 100;
/** That of strangers stands for all of them, and to check a password takes long on purpose. */
const TURN_OF_STRANGERS_MS = 10;
/** Whoever is behind the next one by no more is as good as level. */
const LEVEL_MS = 25;

const turnOf = (errand: Errand) => (isStranger(errand) ? TURN_OF_STRANGERS_MS : TURN_MS);

interface Line<T> {
  readonly business: Business<T>;
  readonly name: string;
  readonly errands: T[];
}

interface Business<T> {
  /** Up to when it has been served. */
  clock: number;
  /** One for each person, and apart for reads, writes and what may take long. Whoever was served last comes last. */
  readonly lines: Map<string, Line<T>>;
  readonly inHand: Set<T>;
  /** The one that lets the others pass. */
  passed?: T | undefined;
}

/**
 * Settles who is next, by one rule: whoever has been served least. Each business has a clock, which each of its errands moves on by the
 * time that it took, and next is the one whose clock shows least. All strangers together are one business.
 *
 * So whoever comes waits for one round at most, however much others have waiting: once each has had an errand done, its clock is ahead.
 * That holds because no clock counts as behind that of whoever was served last: a pause saves nothing up, and leaves nothing to make
 * good. And an errand in hand counts for a whole turn until it is known what it took, so asking for several at once gains nothing.
 */
export function openLines<T extends Errand>(mayBeLong: (errand: T) => boolean): Lines<T> {
  const businesses = new Map<string, Business<T>>();
  /** What the clock of whoever was served last showed before. */
  let clock = 0;

  const businessOf = (errand: T): Business<T> => {
    const name = isStranger(errand) ? STRANGERS : errand.business;
    const business: Business<T> = businesses.get(name) ?? { clock, lines: new Map(), inHand: new Set() };
    businesses.set(name, business);
    return business;
  };
  const showsFor = (business: Business<T>) => Math.max(clock, business.clock);
  const hasPlace = ({ inHand, passed }: Business<T>, errand: T) => {
    if (isStranger(errand)) return true;
    const alike = [...inHand].filter((one) => one !== passed && one.isWrite === errand.isWrite);
    return alike.length < MOST[errand.isWrite ? 'writes' : 'reads'];
  };

  const find = (fits: (errand: T) => boolean, before = Number.POSITIVE_INFINITY) => {
    let next: Line<T> | undefined;
    for (const [owner, business] of businesses) {
      // Level with the least, whoever has nothing here comes as new the next time.
      if (business.lines.size + business.inHand.size === 0 && business.clock <= clock) businesses.delete(owner);
      if (showsFor(business) >= (next ? showsFor(next.business) : before)) continue;
      for (const line of business.lines.values()) {
        const [errand] = line.errands as [T];
        if (!hasPlace(business, errand) || !fits(errand)) continue;
        next = line;
        break;
      }
    }
    return next;
  };

  return {
    add(errand) {
      const business = businessOf(errand);
      const name = `${errand.isWrite} ${mayBeLong(errand)} ${errand.person}`;
      const line = business.lines.get(name) ?? { business, name, errands: [] };
      if (line.errands.length >= MOST_WAITING) return false;
      business.lines.set(name, line);
      line.errands.push(errand);
      return true;
    },
    hasNext: (fits) => find(fits) !== undefined,
    next(fits, suits = fits) {
      const first = find(fits);
      if (!first) return undefined;
      clock = showsFor(first.business);
      const line = find((one) => suits(one) && fits(one), clock + LEVEL_MS) ?? first;
      const { business, name, errands } = line;
      const errand = errands.shift() as T;
      business.lines.delete(name);
      if (errands.length > 0) business.lines.set(name, line);
      business.clock = showsFor(business) + turnOf(errand);
      business.inHand.add(errand);
      return errand;
    },
    letPass(errand) {
      businessOf(errand).passed ??= errand;
    },
    end(errand, ms) {
      const business = businessOf(errand);
      business.clock -= Math.max(0, turnOf(errand) - ms);
      business.inHand.delete(errand);
      if (business.passed === errand) business.passed = undefined;
    },
  };
}
