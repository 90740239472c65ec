/** Puts together what is of one kind, in the order in which the kinds come. */
export function alike<Item>(items: readonly Item[], kindOf: (item: Item) => unknown): [Item, ...Item[]][] {
  const kinds = new Map<unknown, [Item, ...Item[]]>();
  for (const item of items) {
    const kind = kindOf(item);
    const known = kinds.get(kind);
    if (known) known.push(item);
    else kinds.set(kind, [item]);
  }
  return [...kinds.values()];
}
