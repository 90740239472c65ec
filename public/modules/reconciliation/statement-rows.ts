/*
 * Turns what the server says about statements, their lines and suggested matches into typed
 * records, and register rows into entries that can be matched. The small checks at the top are
 * shared by the readers, so that text, days and amounts are treated alike in each. Amounts leave
 * here as bigint minor units, and the ids are what ties a suggestion to its line and its entry.
 */
import { isSignedDigits } from '../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import {
  type Check,
  dayOr,
  isFilledText,
  isList,
  isText,
  listOf,
  must,
  optional,
  readFields,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { INEXACT, type RegisterRow } from '../../services/bank-account-contract.ts';

export interface StatementLine {
  readonly id: string;
  readonly line_date: string;
  /** The bank's words for the line; its reference where there are none. */
  readonly text: string;
  /** Below zero for money out. */
  readonly amount: bigint;
  /** What no posting stands for yet. */
  readonly remaining: bigint;
  readonly status: string;
}

/** An entry of the books with what of it no statement has shown yet. */
export interface Posting {
  readonly id: string;
  readonly entry_date: string;
  readonly text: string;
  readonly remaining: bigint;
}

/**
 * Text that is absent becomes '', so callers can use `||` to fall back.
 */
const text: Check<string> = (value) => optional(must(isText, 'Bank text is invalid'))(value) ?? '';
/**
 * Bigints and safe integers become text first, so that one test of digits serves them all: 1250
 * turns into '1250' and then 1250n. Other numbers, such as 12.5, go to that test unchanged and not
 * as text.
 */
const minor: Check<bigint> = (value) => {
  const isWhole = typeof value === 'bigint' || Number.isSafeInteger(value);
  return BigInt(must(isSignedDigits, INEXACT)(isWhole ? String(value) : value));
};
const day = dayOr('Bank entry date is unavailable');
const identity = must(isFilledText, 'A statement line has no identity');

const readStatement = recordOf(
  { id: identity, period_start: day, period_end: day, source_name: text },
  'The bank evidence response is incomplete',
);

export const readStatements = listOf(readStatement, 'The bank evidence response is incomplete');

export const readStatementLines = (answer: unknown): StatementLine[] =>
  must(
    isList,
    'The statement lines are incomplete',
  )(answer).map((row) => {
    // The four fields taken out by name are renamed or merged below; the rest, `id`, `line_date`
    // and `status`, passes through as it is.
    const { description, external_ref, amount_minor, remaining_minor, ...line } = readFields(
      must(isRecord, 'The statement lines are incomplete')(row),
      {
        id: identity,
        line_date: day,
        description: text,
        external_ref: text,
        amount_minor: minor,
        remaining_minor: minor,
        status: text,
      },
    );
    return { ...line, text: description || external_ref, amount: amount_minor, remaining: remaining_minor };
  });

/** What can still be matched: one for each entry, for a match takes up its whole effect on the account. */
export function postingsOf(rows: readonly RegisterRow[]): Posting[] {
  // A later row with the same `entry_id` replaces the earlier one, so an entry with two rows is
  // offered once, with the remainder that its last row states.
  const entries = new Map(rows.map((row) => [row.entry_id, row]));
  return [...entries.values()]
    .map(({ entry_id, entry_date, ref, memo, match_remaining_minor }) => ({
      id: entry_id,
      entry_date,
      text: ref || memo,
      remaining: minor(match_remaining_minor),
    }))
    .filter(({ remaining }) => remaining !== 0n);
}

export interface Suggestion {
  readonly lineId: string;
  readonly journalId: string;
  readonly reason: string;
}

const readSuggestion = recordOf(
  { lineId: text, journalId: text, reason: text },
  'The suggestions response is incomplete',
);

/**
 * An answer that is no record is turned into undefined, so it fails with the same message as one
 * without a list.
 */
export const readSuggestions = (answer: unknown): Suggestion[] =>
  must(
    isList,
    'The suggestions response is incomplete',
  )(isRecord(answer) ? answer.suggestions : undefined).map((row) => readSuggestion(row));
