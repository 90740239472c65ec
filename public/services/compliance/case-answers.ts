/*
 * Checks the server's compliance answers before the workspace uses them, and gives them their
 * types. Larger readers are put together from small checks for text, counts and lists, and the
 * exported types are derived from the readers, so the two can't drift apart. What doesn't pass is
 * refused with the one sentence in `INCOMPLETE`.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import {
  isBoolean,
  isCount,
  isFilledText,
  isList,
  isText,
  must,
  optional,
  readRows,
  recordOf,
  refuse,
} from '../answers/answer-reading.ts';

/** What the compliance workspace reads of the server's answers. */

const INCOMPLETE = 'The compliance response is incomplete.';
const key = must(isFilledText, INCOMPLETE);
/**
 * Demands a list first and then reads its entries one by one with `key`.
 */
const keys = (value: unknown): string[] => readRows(must(isList, INCOMPLETE)(value), key, 'keys');

const readField = recordOf(
  {
    key,
    label: key,
    type: key,
    required: optional(must(isBoolean, INCOMPLETE)),
    max: optional(must(isCount, INCOMPLETE)),
    options: optional(keys),
    topics: optional(keys),
  },
  INCOMPLETE,
);

const readState = recordOf({ state: key, next: keys }, INCOMPLETE);

const readForm = recordOf(
  {
    kind: key,
    label: key,
    initial_state: key,
    states: (value) => readRows(must(isList, INCOMPLETE)(value), readState, 'states'),
    fields: (value) => readRows(must(isList, INCOMPLETE)(value), readField, 'fields'),
  },
  INCOMPLETE,
);

/**
 * The payload is checked only for being a record. What is inside it stays unproven, so whoever
 * uses it has to check the values.
 */
const readVersion = recordOf(
  {
    case_id: key,
    kind: key,
    state: key,
    revision: must(isCount, INCOMPLETE),
    payload: must(isRecord, INCOMPLETE),
    party_name: optional(must(isText, INCOMPLETE)),
  },
  INCOMPLETE,
);

/** A kind of matter with its stages and fields. */
export type ComplianceWorkflowForm = ReturnType<typeof readForm>;
export type WorkflowField = ReturnType<typeof readField>;
export type ComplianceCaseVersion = ReturnType<typeof readVersion>;

/**
 * An answer that isn't a record is refused here. A missing name just gives undefined, and the
 * reader that gets it decides whether that is allowed, as `readCasePage` does for the cursor.
 */
const part = (answer: unknown, name: string): unknown => (isRecord(answer) ? answer[name] : refuse(INCOMPLETE));

export const readForms = (answer: unknown): ComplianceWorkflowForm[] =>
  readRows(must(isList, INCOMPLETE)(part(answer, 'forms')), readForm, 'forms');

export const readCasePage = (answer: unknown) => ({
  rows: readRows(must(isList, INCOMPLETE)(part(answer, 'rows')), readVersion),
  next: optional(must(isText, INCOMPLETE))(part(answer, 'next_cursor')),
});

export const readLatest = (answer: unknown): ComplianceCaseVersion => readVersion(part(answer, 'latest'));

export const textOf = (answer: unknown, name: string): string => key(part(answer, name));
