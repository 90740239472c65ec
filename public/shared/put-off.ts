/**
 * A field whose value is made when somebody first reads it. Nobody sees that it wasn't there before, so it may hold whole lists
 * of a book: they are never seen in part, however late they are made.
 */
export function putOff<On extends object, Name extends keyof On>(record: On, name: Name, make: () => On[Name]): void {
  const shown = { enumerable: true, configurable: true };
  const settle = (value: On[Name]): On[Name] => {
    Object.defineProperty(record, name, { ...shown, value, writable: true });
    return value;
  };
  Object.defineProperty(record, name, { ...shown, get: () => settle(make()), set: settle });
}

/** What will make the value; undefined where it is there. */
export const makerOf = <On extends object, Name extends keyof On>(
  record: On,
  name: Name,
): (() => On[Name]) | undefined => Object.getOwnPropertyDescriptor(record, name)?.get;
