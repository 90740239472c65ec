import { knownName, phoneDigits } from './search-text.ts';

/** The details by which people without a code are told apart. */
export interface Person {
  readonly name: unknown;
  readonly phone: unknown;
  /** What they owed, or were owed, at the start. */
  readonly opening?: bigint | number | string | null | undefined;
}

/** Asked in forms, beside the tick that says so: the same person twice would owe in two places. */
export const KNOWN_PERSON = '{name} is in your list already. Choose them there, or tick “This is somebody else”.';

/**
 * Finds a known person who may be the one that is entered: with the same telephone, or with the same name unless the telephones
 * differ. With the same opening balance, it may even then be one person whose number was corrected. The user decides, because
 * two brothers may share a telephone. `isLeftOut` excludes people.
 */
export function personFinder<Known>(
  people: Iterable<Known>,
  read: (known: Known) => Person,
): (entered: Person, isLeftOut?: (known: Known) => boolean) => Known | undefined {
  const marked = new Map<string, Known[]>();
  for (const known of people) {
    for (const mark of Object.values(marksOf(read(known)))) {
      const others = marked.get(mark);
      if (others) others.push(known);
      else if (mark) marked.set(mark, [known]);
    }
  }

  return (entered, isLeftOut = () => false) => {
    const { phone, name, owed } = marksOf(entered);
    const marks = phone ? [phone, unnumbered(name), owed] : [name];
    for (const mark of marks) {
      const known = marked.get(mark)?.find((each) => !isLeftOut(each));
      if (known) return known;
    }
    return undefined;
  };
}

/** Lists write "0" or "123" where they know no number. */
const SHORTEST = 7;

/** By what a person is found; empty where they have none of it. */
function marksOf(person: Person) {
  const digits = phoneDigits(person.phone);
  const phone = digits.length < SHORTEST ? '' : `phone ${digits}`;
  const name = `name ${knownName(person.name)}`;
  const opening = String(person.opening ?? 0);
  return {
    phone,
    name,
    unnumbered: phone ? '' : unnumbered(name),
    owed: opening === '0' ? '' : `owed ${opening} ${name}`,
  };
}

const unnumbered = (name: string) => `unnumbered ${name}`;
