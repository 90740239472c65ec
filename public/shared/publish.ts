/**
 * The names under which units are put on the page. Each unit declares its own, typed, in its own file. Other pages and the
 * phone application rely on them: they stay as they are, odd spellings too, also where no other file here names them.
 */
type PageName = Extract<keyof typeof globalThis, string>;

interface PublishOptions {
  /** False for the few public objects that others may add to. */
  freeze?: boolean;
}

/** Puts a unit on the page under its public name, once: a second installation would split its state in two. */
export function publish<Name extends PageName>(
  name: Name,
  unit: NonNullable<(typeof globalThis)[Name]>,
  { freeze = true }: PublishOptions = {},
): typeof unit {
  if (Object.hasOwn(globalThis, name)) throw new Error(`${name} is already installed on this page`);
  if (freeze) Object.freeze(unit);
  Object.defineProperty(globalThis, name, { value: unit, enumerable: true, configurable: true, writable: !freeze });
  return unit;
}

/** Publishes units that only other pages and the phone application use. Nothing here names them, so they aren't declared. */
export function publishForOthers(units: Readonly<Record<`DodevaVhell${string}`, object>>): void {
  for (const [name, unit] of Object.entries(units)) publish(name as PageName, unit as never);
}
