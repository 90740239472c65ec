import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { StringDecoder } from 'node:string_decoder';
import { DEEPEST } from './json.ts';

/** How many bytes are read at once. */
const READ_AT_ONCE = 1024 * 1024;
/** No row of a book is as long; one value of a forged file must not fill the memory. */
export const LONGEST = 32 * 1024 * 1024;
/** The longest value that isn't a row. Such values only describe the rows. */
const LONGEST_ASIDE = 1024 * 1024;

/** Reads JSON of any length, value by value. */
export class JsonPieces {
  readonly #next: () => Buffer | undefined;
  readonly #decoder = new StringDecoder('utf8');
  #text = '';
  /** How far it has been read. */
  #at = 0;

  /** `next` gives the text in pieces, and nothing after the last one. */
  constructor(next: () => Buffer | undefined) {
    this.#next = next;
  }

  /** The sign with which the next value begins, or what follows the last one; empty at the end of the file. */
  next(): string {
    for (;;) {
      const sign = this.#text.charAt(this.#at);
      if (sign === '' && !this.#readOn()) return '';
      if (sign !== '' && !' \t\r\n'.includes(sign)) return sign;
      if (sign !== '') this.#at += 1;
    }
  }

  /** The names in a record. The value of each has to be read before the next name. */
  *members(): Generator<string> {
    for (const _ of this.#parts('{', '}')) {
      const name = this.value();
      if (typeof name !== 'string') throw new SyntaxError('A member has no name');
      this.#take(':');
      yield name;
    }
  }

  /** Stops at each member of a list, which is to be read then. */
  items = () => this.#parts('[', ']');

  /** The next value, whole. */
  value = (): unknown => this.#value(LONGEST_ASIDE, DEEPEST);

  /** The next value, which may be long, but holds no lists or records: they take much more memory than room in the file. */
  row = (): unknown => this.#value(LONGEST, 1);

  #value(longest: number, deepest: number): unknown {
    this.next();
    let [depth, isText, length] = [0, false, 0];
    for (; this.#at + length < this.#text.length || this.#readOn(); length += 1) {
      const sign = this.#text.charCodeAt(this.#at + length);
      if (isText) {
        if (sign === ESCAPE) length += 1;
        else if (sign === QUOTE) isText = false;
      } else if (sign === QUOTE) isText = true;
      else if (sign === LIST || sign === RECORD) depth += 1;
      else if (sign === LIST_END || sign === RECORD_END) depth -= 1;
      if (depth > deepest || length > longest) throw new SyntaxError('A value is too long or nested too deeply');
      if (depth < 0 || (depth === 0 && !isText && (sign === COMMA || sign === COLON))) break;
    }
    const text = this.#text.slice(this.#at, this.#at + length);
    this.#at += length;
    return JSON.parse(text);
  }

  *#parts(start: string, end: string): Generator<void> {
    this.#take(start);
    if (this.next() === end) return this.#take(end);
    for (;;) {
      yield;
      if (this.next() === end) return this.#take(end);
      this.#take(',');
    }
  }

  #take(sign: string): void {
    if (this.next() !== sign) throw new SyntaxError(`There is no ${sign}`);
    this.#at += 1;
  }

  #readOn(): boolean {
    const piece = this.#next();
    if (!piece) return false;
    this.#text = this.#text.slice(this.#at) + this.#decoder.write(piece);
    this.#at = 0;
    return true;
  }
}

/** The same from a file. `tell` hears how far it is, up to 1. */
export class JsonFile extends JsonPieces {
  readonly #file: number;

  constructor(path: string, tell: (done: number) => void) {
    const file = openSync(path, 'r');
    const { size } = fstatSync(file);
    const piece = Buffer.alloc(READ_AT_ONCE);
    let read = 0;
    super(() => {
      const length = readSync(file, piece);
      if (length === 0) return undefined;
      read += length;
      tell(read / size);
      return piece.subarray(0, length);
    });
    this.#file = file;
  }

  close(): void {
    closeSync(this.#file);
  }
}

const [QUOTE, ESCAPE, COMMA, COLON, LIST, LIST_END, RECORD, RECORD_END] = [34, 92, 44, 58, 91, 93, 123, 125];
