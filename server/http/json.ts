import { isRecord } from '../../packages/shared/record.ts';
import { takeTurns } from './turns.ts';

/** What is read in one go: a few milliseconds of work, whatever it holds. */
const PIECE = 64 * 1024;
/** No screen and no device nests deeper; code that walks a record by calling itself would run out of stack. */
const DEEPEST = 100;
/** The largest backup has two thirds of this; many more, all of them empty, would fill the memory. */
const MOST_RECORDS = 3_000_000;
const MEMBERS_AT_ONCE = 500;

/** A list or record whose end hasn't come yet. */
interface Open {
  readonly isList: boolean;
  readonly start: number;
  /** Where the part begins that isn't read yet. */
  from: number;
  /** Where the present member begins. */
  member: number;
  /** What has been read of it; undefined as long as it may be read in one piece with what is around it. */
  value?: unknown[] | Record<string, unknown>;
  /** The member that was read last stands alone: nothing may follow it but a comma or the end. */
  isSettled?: boolean;
}

/**
 * Reads JSON as `JSON.parse` does, but a large text piece by piece, with other requests in between. `parse` reads one
 * piece.
 */
export async function readJson(
  text: string,
  parse: (text: string) => unknown,
  letOthers = takeTurns(),
): Promise<unknown> {
  const open: Open[] = [];
  let [records, looked] = [0, 0];

  const add = (one: Open, members: object): void => {
    const { value } = one;
    if (Array.isArray(value)) for (const member of members as unknown[]) value.push(member);
    else Object.assign(value as object, members);
  };
  const read = (one: Open, end: number): void => {
    const part = text.slice(one.from, end);
    if (isBlank(part) !== (one.isSettled ?? false)) throw new SyntaxError('A member or a comma is missing');
    if (!one.isSettled) add(one, parse(one.isList ? `[${part}]` : `{${part}}`) as object);
    one.isSettled = false;
  };
  /** Reads a list or record by itself from now on, and everything around it, too. */
  const setApart = (depth: number): void => {
    const one = open[depth];
    if (!one || one.value) return;
    one.value = one.isList ? [] : {};
    const around = open[depth - 1];
    if (!around) return;
    setApart(depth - 1);
    if (around.member > around.from) read(around, around.member - 1);
    around.from = around.member;
  };
  const settle = (one: Open, around: Open): void => {
    const before = text.slice(around.member, one.start);
    const [name, ...more] = Object.keys(parse(around.isList ? `[${before}null]` : `{${before}null}`) as object);
    if (name === undefined || more.length > 0) throw new SyntaxError('A member has no name');
    add(around, around.isList ? [one.value] : { [name]: one.value });
    around.isSettled = true;
  };

  for (let at = 0; at < text.length; at += 1) {
    const sign = text.charCodeAt(at);
    const one = open.at(-1);
    if (sign === QUOTE) {
      at = endOfText(text, at);
    } else if (sign === LIST || sign === RECORD) {
      records += 1;
      if (open.length === DEEPEST) throw new SyntaxError('This is nested too deeply');
      if (records > MOST_RECORDS) throw new SyntaxError('This holds too many records');
      open.push({ isList: sign === LIST, start: at, from: at + 1, member: at + 1 });
    } else if (sign === COMMA && one) {
      if (one.isSettled || at - one.from >= PIECE) {
        setApart(open.length - 1);
        read(one, at);
        one.from = at + 1;
      }
      one.member = at + 1;
    } else if (sign === LIST_END || sign === RECORD_END) {
      if (!one || one.isList !== (sign === LIST_END)) throw new SyntaxError('An end has no beginning');
      if (at - one.start >= PIECE) setApart(open.length - 1);
      if (one.value) {
        read(one, at);
        const around = open.at(-2);
        if (!around) {
          if (isBlank(text.slice(at + 1)) && isBlank(text.slice(0, one.start))) return one.value;
          throw new SyntaxError('Something stands beside the content');
        }
        settle(one, around);
        around.from = at + 1;
      }
      open.pop();
    }
    if (at - looked < PIECE / 8) continue;
    looked = at;
    await letOthers();
  }
  return parse(text);
}

/** A value that the database has written as JSON. It comes as bytes, because SQLite takes long to hand over a large text. */
export class WrittenJson {
  readonly text: string;

  constructor(bytes: unknown) {
    this.text = Buffer.from(bytes as Uint8Array).toString();
  }
}

/** JSON in pieces, because it may be longer than a string can be. */
export class LongJson {
  readonly pieces: Iterable<string>;

  constructor(pieces: Iterable<string>) {
    this.pieces = pieces;
  }
}

/** A long list for clients that read it line by line, up to an empty one. It belongs at the end of an answer. */
export function inLines(values: readonly unknown[]): WrittenJson {
  const lines = Array.from({ length: Math.ceil(values.length / MEMBERS_AT_ONCE) }, (_, at) =>
    JSON.stringify(values.slice(at * MEMBERS_AT_ONCE, (at + 1) * MEMBERS_AT_ONCE)).slice(1, -1),
  );
  return new WrittenJson(Buffer.from(`[\n${lines.join('\n,')}\n\n]`));
}

/** The text of `JSON.stringify` for plain values, some members at a time: in one piece it may be too long for a text. */
export function* piecesOf(value: unknown): Generator<string> {
  if (value instanceof WrittenJson) yield value.text;
  else if (value instanceof LongJson) yield* value.pieces;
  else if (Array.isArray(value)) {
    yield '[';
    for (let at = 0; at < value.length; at += MEMBERS_AT_ONCE) {
      yield (at ? ',' : '') + JSON.stringify(value.slice(at, at + MEMBERS_AT_ONCE)).slice(1, -1);
    }
    yield ']';
  } else if (isRecord(value)) {
    let before = '{';
    for (const [name, member] of Object.entries(value)) {
      if (member === undefined) continue;
      yield `${before}${JSON.stringify(name)}:`;
      yield* piecesOf(member);
      before = ',';
    }
    yield before === '{' ? '{}' : '}';
  } else yield JSON.stringify(value);
}

/** Whether content that came as text within the text is nested too deeply. */
export const isTooDeep = (value: unknown, levels = DEEPEST): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (levels === 0 || Object.values(value).some((member) => isTooDeep(member, levels - 1)));

const [QUOTE, COMMA, LIST, LIST_END, RECORD, RECORD_END] = [34, 44, 91, 93, 123, 125];

const isBlank = (text: string) => /^[ \t\r\n]*$/.test(text);

/** The quote that ends a text, which is the first that isn't escaped. */
function endOfText(text: string, start: number): number {
  for (let at = text.indexOf('"', start + 1); at !== -1; at = text.indexOf('"', at + 1)) {
    let escapes = 0;
    while (text.charCodeAt(at - 1 - escapes) === 92) escapes += 1;
    if (escapes % 2 === 0) return at;
  }
  throw new SyntaxError('A text has no end');
}
