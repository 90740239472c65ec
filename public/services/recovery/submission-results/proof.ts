import { isDigits } from '../../../../packages/shared/exact-text.ts';
import { isRecord } from '../../../../packages/shared/record.ts';
import { isUuid } from '../../../../packages/shared/uuid.ts';
import { fieldsOf, isCount, isDigest, minorOf, sameId } from '../../answers/answer-reading.ts';
import { DEFAULT_OUTCOME, type SubmissionPath, submissionRoute } from '../submission-routes.ts';

/**
 * The words in which tables say what an answer must show before a write counts as done: for each route a `shows` with
 * one check for each field. Fields that no check names may hold anything.
 */

export type Fields = Readonly<Record<string, unknown>>;

/** A write as it was sent, with the answer that has to prove it. */
export interface Submitted {
  readonly body: Fields;
  readonly answer: Fields;
  /** The ids in the path, in order. */
  readonly ids: readonly string[];
  /** The person who sent it. Fails when nobody is signed in. */
  user(): string;
}

/** Judges one field, whose name it is told; a check of a whole answer has no use for the name. */
export type Check = (value: unknown, submitted: Submitted, name: string) => boolean;

/** A check with the names that it asks for, which are there for the compiler alone: the server has to tell them. */
export type Proof<Names> = Check & { readonly names?: Names };

export type NamesIn<One> = One extends Proof<infer Names> ? Names : unknown;

/** Without those that may be missing. */
type NamesOf<Checks> = {
  readonly [Name in keyof Checks as NamesIn<Checks[Name]> extends undefined ? never : Name]: NamesIn<Checks[Name]>;
};

export type ResultRules = Readonly<Partial<Record<SubmissionPath, Check>>>;

/** The verdict of the path's row. Where the table has none, nothing is proved unless `otherwise` says so. */
export function judge(
  rules: ResultRules,
  { path, body, answer, user }: { path: string; body?: unknown; answer: unknown; user(): string },
  otherwise: Check = () => false,
): boolean {
  const found = submissionRoute(path);
  const proves = (found && rules[found.route.path]) ?? otherwise;
  return proves(answer, { body: fieldsOf(body), answer: fieldsOf(answer), ids: found?.ids ?? [], user }, '');
}

export function shows<Checks extends Readonly<Record<string, Check>>>(fields: Checks): Proof<NamesOf<Checks>> {
  const checks = Object.entries(fields);
  return (value, submitted) => isRecord(value) && checks.every(([name, check]) => check(value[name], submitted, name));
}

/** A list whose entries show, place by place, what was asked for in the lines that were sent. */
export function linesShow<Checks extends Readonly<Record<string, Check>>>(
  sent: (body: Fields) => unknown,
  fields: Checks,
): Proof<readonly NamesOf<Checks>[]> {
  const line = shows(fields);
  return (value, submitted, name) => {
    const lines = sent(submitted.body);
    return (
      Array.isArray(value) &&
      Array.isArray(lines) &&
      value.length === lines.length &&
      value.every((entry, at) => line(entry, { ...submitted, body: fieldsOf(lines[at]) }, name))
    );
  };
}

/** For requests that carry what they ask for in `data`: what was sent is looked for there. */
export const forData =
  (check: Check): Check =>
  (value, submitted, name) =>
    check(value, { ...submitted, body: fieldsOf(submitted.body.data) }, name);

export const all =
  <First extends Check>(first: First, ...others: readonly Check[]): Proof<NamesIn<First>> =>
  (...field) =>
    [first, ...others].every((check) => check(...field));

export const either =
  (...checks: readonly Check[]): Check =>
  (...field) =>
    checks.some((check) => check(...field));

/** A field that may be missing, but not wrong. */
export const optional = (check: Check): Proof<undefined> => either(is(undefined), check);

/** Asks nothing of a field that the request left open. */
export const ifSent =
  (check: Check): Check =>
  (value, submitted, name) =>
    !submitted.body[name] || check(value, submitted, name);

export const is =
  (...expected: readonly unknown[]): Check =>
  (value) =>
    expected.includes(value);

export const uuid: Check = isUuid;
export const digits: Check = isDigits;
export const digest: Check = isDigest;
export const count: Check = isCount;
export const text: Check = (value) => typeof value === 'string';
export const flag: Check = (value) => typeof value === 'boolean';
export const list: Check = Array.isArray;

/** The id that stands in the path. */
export const pathId =
  (at = 0): Check =>
  (value, { ids }) =>
    sameId(value, ids[at]);

/** The id in the path to the letter. */
export const pathText: Check = (value, { ids }) => value === ids[0];

export const sender: Check = (value, { user }) => sameId(value, user());

/** What was sent under the same name, or under this one. */
export const sent =
  (field?: string): Check =>
  (value, { body }, name) =>
    value !== undefined && value === body[field ?? name];

/** The text that was sent, without the blanks around it. */
export const sentTrimmed: Check = (value, { body }, name) => {
  const typed = body[name];
  return typeof typed === 'string' && value === typed.trim();
};

export const sentId =
  (field?: string): Check =>
  (value, { body }, name) =>
    sameId(value, body[field ?? name]);

/** What was sent, or what stands for it when nothing was. */
export const sentOr =
  (otherwise: unknown, field?: string): Check =>
  (value, { body }, name) =>
    value === (body[field ?? name] ?? otherwise);

/** The version that follows the one that the person had before them. */
export const next =
  (field = 'expected_version'): Check =>
  (value, { body }) => {
    const before = body[field];
    return typeof before === 'number' && value === before + 1;
  };

/** A version after that one: somebody else may have come between. */
export const later: Check = (value, { body }) => isCount(value) && value > Number(body.expected_version);

/** Minor units of an amount that was sent, in the answer's currency on a day that was sent, or else today. */
export const money =
  (field: string, day?: string): Check =>
  (value, { body, answer }) =>
    isDigits(value) && BigInt(value) === minorOf(body[field], answer.currency, day && body[day]);

/** The answer's `net_minor` with the tax that was sent. */
export const moneyWithTax =
  (day: string): Check =>
  (value, { body, answer }) =>
    isDigits(value) &&
    isDigits(answer.net_minor) &&
    BigInt(value) === BigInt(answer.net_minor) + minorOf(body.tax_amount, answer.currency, body[day]);

/** For the many routes whose answer only has to name the document that was sent. */
export const namesDocument: Check = (value, { body }) => {
  const answer = fieldsOf(value);
  return !body.id || DEFAULT_OUTCOME.map((name) => answer[name]).find(isPresent) === body.id;
};

export function isPresent(value: unknown): boolean {
  return value !== undefined && value !== null;
}
