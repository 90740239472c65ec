import { nameKey } from './own-codes.ts';
import { phoneDigits } from './search-text.ts';

/** What tells people apart who have no code. */
export interface Person {
  readonly name: unknown;
  readonly phone: unknown;
  /** What they owed, or were owed, at the start. */
  readonly opening?: bigint | number | string | null | undefined;
}

/** Lists write "0" or "123" where they know no number. */
const SHORTEST = 7;

const numberOf = ({ phone }: Person): string => {
  const digits = phoneDigits(phone);
  return digits.length < SHORTEST ? '' : digits;
};

/**
 * Finds who may be meant by somebody that is entered anew: whoever has the same telephone, or the same name where the telephone
 * doesn't say that these are two people. With one old debt they may be one person whose number was corrected. The person who
 * enters them decides: two brothers may share a telephone.
 */
export function personFinder<Known>(
  people: Iterable<Known>,
  read: (known: Known) => Person,
): (entered: Person) => Known | undefined {
  const byPhone = new Map<string, Known>();
  const byName = new Map<string, (readonly [Known, Person])[]>();
  for (const known of people) {
    const person = read(known);
    const phone = numberOf(person);
    if (phone && !byPhone.has(phone)) byPhone.set(phone, known);
    const name = nameKey(person.name);
    const named = byName.get(name);
    if (named) named.push([known, person]);
    else byName.set(name, [[known, person]]);
  }

  return (entered) => {
    const digits = numberOf(entered);
    const named = byName.get(nameKey(entered.name)) ?? [];
    const owed = String(entered.opening ?? 0);
    const isMeant = ([, other]: readonly [Known, Person]) =>
      !digits || !numberOf(other) || (owed !== '0' && owed === String(other.opening ?? 0));
    return byPhone.get(digits) ?? named.find(isMeant)?.[0];
  };
}
