/**
 * A list of which each entry is made once somebody looks. The ledger of a shop of many years has almost a million: to make them, or
 * only an array with room for them, keeps a phone busy for a good part of a second.
 */
export function lateList<Entry>(length: number, entryAt: (place: number) => Entry): readonly Entry[] {
  const isPlace = (key: string | symbol) => typeof key === 'string' && Number(key) >= 0 && Number(key) < length;
  const made: Entry[] = [];
  const list = new Proxy(made, {
    has: (_, key) => isPlace(key) || key in made,
    get(_, key) {
      if (key === 'length') return length;
      if (isPlace(key)) made[Number(key)] ??= entryAt(Number(key));
      return Reflect.get(made, key);
    },
  });
  lateLists.set(list, made);
  return list;
}

const lateLists = new WeakMap<readonly unknown[], readonly unknown[]>();

/** The entries of such a list that somebody has looked at, in their places. Nothing for another list. */
export const madeOf = <Entry>(list: readonly Entry[]): readonly Entry[] | undefined =>
  lateLists.get(list) as readonly Entry[] | undefined;
