/*
 * Readers that turn the server's answers about notes, their history and their designations into
 * typed values. Small checks of one value are put together by recordOf and listOf into readers of
 * whole answers. The exported types are derived from those readers, so a field is added or changed
 * in one place.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import {
  type Check,
  type Fields,
  isBoolean,
  isCount,
  isList,
  isOneOf,
  isText,
  must,
  optional,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import type { NotesChecklist } from '../../services/papers/statement-package.ts';
import { ApiError } from '../../shared/api-error.ts';

/** What only the page of the notes shows of them: who wrote them, and who may write what. */

const BROKEN = 'The notes came incomplete from the server.';
/**
 * Typed `never` because it throws and doesn't return; the code lets callers tell a malformed
 * answer from other errors.
 */
const incomplete = (sentence: string): never => {
  throw new ApiError(sentence, { code: 'INVALID_RESPONSE' });
};

const is = <Value>(test: (value: unknown) => value is Value) => must(test, BROKEN, incomplete);
/**
 * The value must be a list before its items are read one by one; an empty list passes.
 */
const listOf =
  <Value>(read: Check<Value>): Check<Value[]> =>
  (value) =>
    is(isList)(value).map(read);
const [text, count, flag] = [is(isText), is(isCount), is(isBoolean)] as const;
const fields: Check<Fields> = is(isRecord);

/**
 * Shared by entries, revisions and designations. Only the time is required of all three.
 */
const authored = { created_at: text, created_by_name: optional(text), body: optional(text), reason: optional(text) };

/**
 * The four states are also the keys of STATES in note-card.ts, so a fifth one has to be added in
 * both places.
 */
const readNote = recordOf(
  {
    key: text,
    title: text,
    paragraphs: text,
    issues: listOf(text),
    revision: count,
    state: is(isOneOf('generated', 'entered', 'not_applicable', 'missing')),
    /** A note that is `generated` belongs to the books alone. */
    source: text,
    content: optional(recordOf({ text, lines: optional(listOf(fields)) }, BROKEN)),
    entry: optional(recordOf(authored, BROKEN)),
    prompt: optional(text),
    may_be_not_applicable: flag,
    /** Whose accounts or parties its schedule reads. */
    schedule_from: optional(text),
  },
  BROKEN,
);

const counts = { required: count, generated: count, entered: count, not_applicable: count, missing: count };

/**
 * With `satisfies` the compiler compares this reader with the type that the printed document
 * takes, while Checklist keeps the more exact type inferred here.
 */
export const readChecklist = recordOf(
  {
    review_digest: text,
    ready_for_review: flag,
    issues: listOf(text),
    notes: listOf(readNote),
    summary: recordOf({ ...counts, with_issues: count }, BROKEN),
    standard: recordOf({ name: text, issuer: text, confirmation: text }, BROKEN),
    period: recordOf({ from: text, to: text }, BROKEN),
  },
  BROKEN,
) satisfies Check<NotesChecklist>;

export type Checklist = ReturnType<typeof readChecklist>;
export type ListedNote = ReturnType<typeof readNote>;

/**
 * Here the state may be any text, while a note's is one of four; wordingMarkup shows the reason
 * for whatever isn't 'entered'.
 */
const readRevision = recordOf({ ...authored, revision: count, state: text }, BROKEN);
export type NoteRevision = ReturnType<typeof readRevision>;

export const readHistory = recordOf({ title: text, revisions: listOf(readRevision) }, BROKEN);

/**
 * Serves accounts and parties alike, which is why both ids are optional.
 */
const readDesignation = recordOf(
  {
    ...authored,
    role: text,
    designated: flag,
    name: text,
    relationship: optional(text),
    revision: count,
    account_id: optional(text),
    party_id: optional(text),
  },
  BROKEN,
);
export type Designation = ReturnType<typeof readDesignation>;

export const readDesignations = recordOf(
  {
    roles: listOf(recordOf({ role: text, label: text, account_type: optional(text) }, BROKEN)),
    designations: listOf(readDesignation),
  },
  BROKEN,
);
