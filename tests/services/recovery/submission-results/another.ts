import { isRecord } from '../../../../packages/shared/record.ts';

interface Change {
  /** The changed field, with the places in lists left out: "terms.unit_minor". */
  field: string;
  /** The same answer with another value of the same kind in that field. */
  another: Record<string, unknown>;
  /** The same answer with a value of the wrong kind there. */
  broken: Record<string, unknown>;
}

/** Every way to change one single value of an answer. */
export function changesOf(answer: Record<string, unknown>): Change[] {
  return leavesOf(answer, []).map((place) => ({
    field: place.filter((name) => !/^\d+$/.test(name)).join('.'),
    another: changed(answer, place, anotherOf),
    broken: changed(answer, place, () => ({ broken: true })),
  }));
}

function leavesOf(value: unknown, place: string[]): string[][] {
  const isBranch = isRecord(value) || (Array.isArray(value) && value.length > 0);
  if (!isBranch) return [place];
  return Object.entries(value).flatMap(([name, member]) => leavesOf(member, [...place, name]));
}

function changed<Value>(value: Value, [name, ...rest]: string[], change: (leaf: unknown) => unknown): Value {
  const copy = structuredClone(value);
  if (name === undefined || typeof copy !== 'object' || copy === null) return copy;
  const member: unknown = Reflect.get(copy, name);
  Reflect.set(copy, name, rest.length === 0 ? change(member) : changed(member, rest, change));
  return copy;
}

const KINDS: readonly [RegExp, (text: string) => string][] = [
  [/^[0-9a-f-]{36}$/, () => '99999999-aaaa-7bbb-8ccc-999999999999'],
  [/^[0-9a-f]{64}$/, () => '9'.repeat(64)],
  [/^[A-Z]{3}$/, () => 'USD'],
  [/^\d{4}-\d{2}-\d{2}T/, () => '2024-04-04T04:04:04Z'],
  [/^\d{4}-\d{2}-\d{2}$/, () => '2024-04-04'],
  [/^-?\d+(\.\d+)?$/, (text) => `${text}1`],
  [/^/, (text) => `${text} too`],
];

function anotherOf(value: unknown): unknown {
  if (typeof value === 'boolean') return !value;
  if (typeof value === 'number') return value + 1;
  if (typeof value !== 'string') return 'filled';
  return KINDS.find(([kind]) => kind.test(value))?.[1](value);
}
