import { isRecord } from '../../packages/shared/record.ts';

/** No screen and no device nests deeper; code that walks a record by calling itself would run out of stack. */
const DEEPEST = 100;
const MEMBERS_AT_ONCE = 500;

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

/** Whether content is nested too deeply. */
export const isTooDeep = (value: unknown, levels = DEEPEST): boolean =>
  typeof value === 'object' &&
  value !== null &&
  (levels === 0 || Object.values(value).some((member) => isTooDeep(member, levels - 1)));
