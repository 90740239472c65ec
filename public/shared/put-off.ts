/**
 * A field whose value is made when it is first read. Readers always get the whole value, so it may even be a whole list of a
 * book. `stored` lets a save keep what is stored of it, and read nothing.
 */
export function putOff<On extends object, Name extends keyof On>(
  record: On,
  name: Name,
  make: () => On[Name],
  stored?: UnreadList,
): void {
  const shown = { enumerable: true, configurable: true };
  const settle = (value: On[Name]): On[Name] => {
    Object.defineProperty(record, name, { ...shown, value, writable: true });
    return value;
  };
  const get = () => settle(make());
  if (stored) unread.set(get, stored);
  Object.defineProperty(record, name, { ...shown, get, set: settle });
}

/** How a list is stored that nobody has read since, so nobody has changed it. */
export interface UnreadList {
  /** What has come to its front since, and what `readFront` has read of it. */
  readonly ahead: readonly object[];
  /** In their order. */
  readonly parts: readonly { readonly name: string; readonly rows: readonly object[] }[];
}

const unread = new WeakMap<() => unknown, UnreadList>();

/** Undefined where the list was read, and where nobody knows how it is stored. */
export function unreadOf<On extends object>(record: On, name: keyof On): UnreadList | undefined {
  const make = makerOf(record, name);
  return make && unread.get(make);
}

/** Puts a row at the front of a list that is put off. False where the list is there already. */
export function putAhead<Name extends string>(book: { [list in Name]: object[] }, name: Name, row: object): boolean {
  const make = makerOf(book, name);
  const stored = unreadOf(book, name);
  if (make) putOff(book, name, () => [row, ...make()], stored && { ...stored, ahead: [row, ...stored.ahead] });
  return make !== undefined;
}

/** Reads the first rows of a list that is put off, and leaves the others: `frontOf` has them from then on. */
export function readFront<On extends object, Name extends keyof On>(record: On, name: Name, least: number): void {
  const make = makerOf(record, name);
  const stored = make && unread.get(make);
  if (!stored) return;
  const ahead = [...stored.ahead];
  const parts = [...stored.parts];
  while (ahead.length < least && parts.length > 0) ahead.push(...(parts.shift()?.rows ?? []));
  putOff(record, name, () => make(), { ahead, parts });
}

/** The rows that can be shown at once: all, or those at the front of a list that is put off. */
export const frontOf = <On extends object, Name extends keyof On>(record: On, name: Name): On[Name] =>
  (unreadOf(record, name)?.ahead as On[Name] | undefined) ?? record[name];

/** Whether a list has no rows, which is known of one that nobody has read, too. */
export const isEmptyList = <Name extends string>(
  book: { readonly [list in Name]: readonly object[] },
  name: Name,
): boolean => !unreadOf(book, name) && book[name].length === 0;

/** Puts a list that nobody has read off in a copy of its book, too, which keeps it as it is now. False for any other. */
export function copyUnread<On extends object>(book: On, name: keyof On, copy: Partial<On>): boolean {
  const stored = unreadOf(book, name);
  const rows = () => [...(stored?.ahead ?? []), ...(stored?.parts ?? []).flatMap((part) => part.rows)];
  if (stored) putOff(copy, name, rows as () => never, stored);
  return stored !== undefined;
}

/** What will make the value; undefined where it is there. */
export const makerOf = <On extends object, Name extends keyof On>(
  record: On,
  name: Name,
): (() => On[Name]) | undefined => Object.getOwnPropertyDescriptor(record, name)?.get;
