/**
 * A list of which each entry is made once somebody looks. The ledger of a shop of many years has almost a million: to make them, or
 * only an array with room for them, keeps a phone busy for a good part of a second.
 */
export function lateList<Entry>(length: number, entryAt: (place: number) => Entry): readonly Entry[] {
  const isPlace = (key: string | symbol) => typeof key === 'string' && Number(key) >= 0 && Number(key) < length;
  const list = new Proxy<Entry[]>([], {
    has: (made, key) => isPlace(key) || key in made,
    get(made, key) {
      if (key === 'length') return length;
      if (isPlace(key)) made[Number(key)] ??= entryAt(Number(key));
      return Reflect.get(made, key);
    },
  });
  lateLists.add(list);
  return list;
}

const lateLists = new WeakSet<object>();

/** Whoever goes through such a list makes all its entries. */
export const isLateList = (list: readonly unknown[]): boolean => lateLists.has(list);
