/*
 * Wraps an unknown value in accessors that check a member's kind at the moment it is read and name
 * the member when they refuse it. Nested lists are wrapped the same way, so their lines get the
 * same checks. A member that nobody reads is never checked.
 */
import { isCalendarDay } from '../../shared/calendar-day.ts';
import { isRecord } from '../../shared/record.ts';
import { OutboxError } from '../outbox-error.ts';

/** Reads a document that a device pushed. Absent members are undefined; a member of another kind is refused. */
export interface PayloadReader {
  text(name: string): string | undefined;
  /**
   * Safe integers only: 1.5 and "5" are refused.
   */
  whole(name: string): number | undefined;
  /** Null where a form left it open. */
  answer(name: string): boolean | null | undefined;
  day(name: string): string | undefined;
  oneOf<T extends string>(name: string, ...choices: T[]): T | undefined;
  list(name: string): PayloadReader[];
}

export function readPayload(payload: unknown): PayloadReader {
  if (!isRecord(payload)) throw unreadable('content');
  const read =
    <T>(isRight: (value: unknown) => value is T) =>
    (name: string): T | undefined => {
      // An explicit null reads as absent, while 0, '' and false are kept.
      const value = payload[name] ?? undefined;
      if (value === undefined || isRight(value)) return value;
      throw unreadable(name);
    };
  return {
    text: read((value) => typeof value === 'string'),
    whole: read((value): value is number => Number.isSafeInteger(value)),
    // Null is caught first, since `read` would turn it into undefined and lose the open answer.
    answer: (name) => (payload[name] === null ? null : read((value) => typeof value === 'boolean')(name)),
    day: read(isCalendarDay),
    oneOf: <T extends string>(name: string, ...choices: T[]) =>
      read((value): value is T => choices.some((choice) => choice === value))(name),
    // An absent list is empty. An element that isn't a record is refused as "content", not under
    // the list's name.
    list: (name) => (read((value): value is unknown[] => Array.isArray(value))(name) ?? []).map(readPayload),
  };
}

const unreadable = (name: string) => new OutboxError('BAD_PAYLOAD', `The document's "${name}" cannot be read`);
