import { isCalendarDay, monthDays } from '../../packages/shared/calendar-day.ts';
import { isUuid } from '../../packages/shared/uuid.ts';
import { inEnglish, type Wording } from '../../public/shared/fill-message.ts';
import { refuse } from './refusal.ts';
import type { Reader } from './route.ts';

/**
 * Readers for bodies and queries: `record({ name: text(120), phone: optional(text(40)) })`. Members beyond the named
 * ones are dropped; one that is missing, of another type or out of range is refused by its name.
 */
export function record<Shape extends Record<string, Reader<unknown>>>(
  shape: Shape,
): Reader<{ [Name in keyof Shape]: ReturnType<Shape[Name]> }> {
  const members = Object.entries(shape);
  return (value) => {
    if (typeof value !== 'object' || value === null || Array.isArray(value)) throw new Misfit('must be a record');
    const given = value as Readonly<Record<string, unknown>>;
    const read = members.map(([name, reader]) => [
      name,
      at(name, () => notBlank(reader, Object.hasOwn(given, name) ? given[name] : undefined)),
    ]);
    return Object.fromEntries(read) as { [Name in keyof Shape]: ReturnType<Shape[Name]> };
  };
}

/** A field that was left empty is refused as empty, without saying what its value has to look like. */
function notBlank<T>(reader: Reader<T>, value: unknown): T {
  try {
    return reader(value);
  } catch (error) {
    if (!(error instanceof Misfit) || !(value == null || value === '')) throw error;
    throw new Misfit(BLANK);
  }
}

const BLANK = 'is missing';

/** A member that may be left out, or be null. */
export const optional =
  <T>(reader: Reader<T>): Reader<T | undefined> =>
  (value) =>
    value === undefined || value === null ? undefined : reader(value);

/** A field of a form: left empty it is null, left out it is undefined and the record keeps what it has. */
export const emptyOr =
  <T>(reader: Reader<T>): Reader<T | null | undefined> =>
  (value) => {
    if (value === undefined) return undefined;
    return value === null || (typeof value === 'string' && value.trim() === '') ? null : reader(value);
  };

export const list =
  <T>(reader: Reader<T>, { min = 0, max }: { min?: number; max: number }): Reader<T[]> =>
  (value) => {
    if (!Array.isArray(value)) throw new Misfit('must be a list');
    if (value.length < min || value.length > max) throw new Misfit(['must have {min} to {max} entries', { min, max }]);
    return value.map((entry, index) => at(String(index + 1), () => reader(entry)));
  };

/** Text of at most so many characters. */
export const text =
  (max: number, { min = 0 } = {}): Reader<string> =>
  (value) => {
    if (typeof value !== 'string') throw new Misfit('must be text');
    if (value.length > max) throw new Misfit(['must have at most {count} characters', { count: max }]);
    const { length } = value.trim();
    if (length === 0 && min > 0) throw new Misfit('must not be empty');
    if (length < min) throw new Misfit(['must have at least {count} characters', { count: min }]);
    return value;
  };

export const whole =
  ({ min = 0, max = Number.MAX_SAFE_INTEGER } = {}): Reader<number> =>
  (value) => {
    if (typeof value !== 'number' || !Number.isSafeInteger(value)) throw new Misfit('must be a whole number');
    if (value < min || value > max) throw new Misfit(['must lie between {min} and {max}', { min, max }]);
    return value;
  };

/** A whole number as a query carries it. */
export const digits =
  (range: { min?: number; max?: number } = {}): Reader<number> =>
  (value) =>
    whole(range)(/^\d{1,16}$/.test(String(value)) ? Number(value) : value);

/** The id that a device gave to a document or record. */
export const id: Reader<string> = (value) => {
  if (!isUuid(value)) throw new Misfit('must be an id');
  return value;
};

export const day: Reader<string> = (value) => {
  if (!isCalendarDay(value)) throw new Misfit('must be a day, like 2026-03-31');
  return value;
};

/** A moment with its offset from UTC, as it is kept: in UTC to the millisecond. */
export const instant: Reader<string> = (value) => {
  const isAbsolute =
    typeof value === 'string' && /^\d{4}-\d\d-\d\dT\d\d:\d\d(:\d\d(\.\d{1,3})?)?(Z|[+-]\d\d:\d\d)$/.test(value);
  const moment = isAbsolute ? Date.parse(value) : Number.NaN;
  if (Number.isNaN(moment)) throw new Misfit('must be a time with its offset, like 2027-01-04T10:00:00+05:00');
  return new Date(moment).toISOString();
};

export const month: Reader<string> = (value) => {
  if (!monthDays(value)) throw new Misfit('must be a month, like 2026-03');
  return String(value);
};

/** An email address: what people sign in with. */
export const email: Reader<string> = (value) => {
  const address = text(254)(value).trim();
  if (!/^[^\s@]+@[^\s@]+$/.test(address)) throw new Misfit('must be an email address');
  return address;
};

export const flag: Reader<boolean> = (value) => {
  if (typeof value !== 'boolean') throw new Misfit('must be true or false');
  return value;
};

/** A switch of a form: some send 1 and 0. */
export const onOff: Reader<boolean> = (value) => {
  if (value === 1 || value === '1') return true;
  if (value === 0 || value === '0') return false;
  return flag(value);
};

export const oneOf =
  <T extends string>(...choices: readonly T[]): Reader<T> =>
  (value) => {
    const choice = choices.find((known) => known === value);
    if (choice === undefined) throw new Misfit(['must be one of: {choices}', { choices: choices.join(', ') }]);
    return choice;
  };

/** What a reader throws that meets a value it can't take; write own readers with it. */
export class Misfit extends Error {
  readonly fault: Wording;
  readonly path: readonly string[];

  constructor(fault: string | Wording, path: readonly string[] = []) {
    super(inEnglish(fault));
    this.fault = typeof fault === 'string' ? [fault] : fault;
    this.path = path;
  }
}

/** Reads a whole body, or refuses the request. */
export function readBody<T>(reader: Reader<T>, body: unknown): T {
  try {
    return reader(body);
  } catch (error) {
    if (!(error instanceof Misfit)) throw error;
    const field = error.path.join('.');
    if (!field) refuse(400, 'INVALID_BODY', ['The content of this request {fault}.', { fault: error.fault }]);
    // People read the sentence; programs go by `field`.
    const name: Wording = [field.replace(/_id$/, '').replace(/[._]/g, ' ')];
    if (error.message === BLANK) refuse(422, 'INVALID_FIELD', ['Fill in "{field}" first.', { field: name }], { field });
    refuse(422, 'INVALID_FIELD', ['The value of "{field}" {fault}.', { field: name, fault: error.fault }], { field });
  }
}

function at<T>(name: string, read: () => T): T {
  try {
    return read();
  } catch (error) {
    throw error instanceof Misfit ? new Misfit(error.fault, [name, ...error.path]) : error;
  }
}
