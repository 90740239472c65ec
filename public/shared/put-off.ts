/**
 * A field whose value is made when it is first read. Readers always get the whole value, so it may even be a whole list of a
 * book.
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
