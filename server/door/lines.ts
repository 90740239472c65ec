/** A request, while it waits for a clerk or is in hand. */
export interface Errand {
  /** The business whose book it needs; of whoever isn't signed in, `GUESTS` or `STRANGERS`. */
  readonly business: string;
  /** Of those, their network. */
  readonly person: string;
  readonly isWrite: boolean;
}

export interface Lines<T extends Errand> {
  /** False if too many of the same person's wait already. */
  add(errand: T): boolean;
  /** Whether one of them could begin now. */
  hasNext(fits: (errand: T) => boolean): boolean;
  /** Takes the next one out of the lines, if any that `fits` may begin now. */
  next(fits: (errand: T) => boolean): T | undefined;
  /** Takes out all of whom this is so. */
  drop(isGone: (errand: T) => boolean): void;
  /** It takes long, so it no longer holds up the others of its business. A second one does. */
  letPass(errand: T): void;
  /** It is over, and took so many milliseconds. */
  end(errand: T, ms: number): void;
}

/** How many of one business are in hand at once. A book has one writer. Strangers, who sign in for example, have no book. */
const MOST = { reads: 2, writes: 1 };
/** Whoever isn't signed in belongs to one of these: the first are at places where somebody has signed in before. */
export const [GUESTS, STRANGERS] = ['guests', 'strangers'] as const;
export const isStranger = ({ business }: Errand): boolean => business === GUESTS || business === STRANGERS;
/** Nobody at a page has so many waiting, nor do all who sign in at one address. */
const MOST_WAITING = 1000;
/** An errand moves the clock of its business on by no more. What takes longer has places of its own, and its shop sells on. */
const TURN_MS = 100;

interface Line<T> {
  readonly business: Business<T>;
  readonly name: string;
  errands: T[];
}

interface Business<T> {
  /** Up to when it has been served. */
  clock: number;
  /** One for each person, and apart for reads, writes and what may take long. Whoever was served last comes last. */
  lines: Line<T>[];
  readonly inHand: Set<T>;
  /** The one that lets the others pass. */
  passed?: T | undefined;
}

/**
 * Settles who is next, by one rule: whoever has been served least. Each business has a clock, which each of its errands moves on by the
 * time that it took, and next is the one whose clock shows least. Within a business its people take turns.
 *
 * So whoever comes waits for one round at most, however much others have waiting: once each has had an errand done, its clock is ahead.
 * That holds because no clock counts as behind that of whoever was served last: a pause saves nothing up, and leaves nothing to make
 * good. And an errand in hand counts for a whole turn until it is known what it took, so asking for several at once gains nothing.
 *
 * To those who aren't signed in this promises nothing: robots keep a password waiting at each of hundreds of addresses, and a round of
 * them is long. So there the last to come goes first, and whoever signs in among robots mostly waits for none of them. Whoever does is
 * the last to come once they ask again. A page asks whether its browser is signed in before it shows the form: what only reads counts as
 * another business, and waits for no password.
 */
export function openLines<T extends Errand>(mayBeLong: (errand: T) => boolean): Lines<T> {
  const businesses = new Map<string, Business<T>>();
  /** What the clock of whoever was served last showed before. */
  let clock = 0;

  const businessOf = (errand: T): Business<T> => {
    const name = isStranger(errand) && !errand.isWrite ? `${errand.business} who read` : errand.business;
    const business: Business<T> = businesses.get(name) ?? { clock, lines: [], inHand: new Set() };
    businesses.set(name, business);
    return business;
  };
  const showsFor = (business: Business<T>) => Math.max(clock, business.clock);
  const hasPlace = ({ inHand, passed }: Business<T>, errand: T) => {
    if (isStranger(errand)) return true;
    const alike = [...inHand].filter((one) => one !== passed && one.isWrite === errand.isWrite);
    return alike.length < MOST[errand.isWrite ? 'writes' : 'reads'];
  };

  const find = (fits: (errand: T) => boolean) => {
    let next: Line<T> | undefined;
    for (const [owner, business] of businesses) {
      // Level with the least, whoever has nothing here comes as new the next time.
      if (business.lines.length + business.inHand.size === 0 && business.clock <= clock) businesses.delete(owner);
      if (next && showsFor(business) >= showsFor(next.business)) continue;
      for (const line of business.lines) {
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
      const line = business.lines.find((one) => one.name === name) ?? { business, name, errands: [] };
      if (line.errands.length >= MOST_WAITING) return false;
      line.errands.push(errand);
      if (line.errands.length === 1) business.lines[isStranger(errand) ? 'unshift' : 'push'](line);
      return true;
    },
    hasNext: (fits) => find(fits) !== undefined,
    next(fits) {
      const line = find(fits);
      if (!line) return undefined;
      const { business, errands } = line;
      clock = showsFor(business);
      const errand = errands.shift() as T;
      business.lines.splice(business.lines.indexOf(line), 1);
      if (errands.length > 0) business.lines.push(line);
      business.clock = clock + TURN_MS;
      business.inHand.add(errand);
      return errand;
    },
    drop(isGone) {
      for (const business of businesses.values()) {
        for (const line of business.lines) line.errands = line.errands.filter((errand) => !isGone(errand));
        business.lines = business.lines.filter(({ errands }) => errands.length > 0);
      }
    },
    letPass(errand) {
      businessOf(errand).passed ??= errand;
    },
    end(errand, ms) {
      const business = businessOf(errand);
      business.clock -= Math.max(0, TURN_MS - ms);
      business.inHand.delete(errand);
      if (business.passed === errand) business.passed = undefined;
    },
  };
}
