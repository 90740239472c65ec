type Bytes = Uint8Array<ArrayBuffer>;

/** Memory of this size is used again at once. Of larger pieces each would have to be got from the device. */
export const PART = 512 * 1024;

/**
 * The file of a book in memory, as the engine uses one. It lies there in parts: so it grows, and a stored image becomes
 * one, without being copied. A book is so large that each copy is felt.
 */
export class BookFile {
  /** To the engine it is never full. */
  readonly length = Number.MAX_SAFE_INTEGER;
  size = 0;
  /** Hears of every write while the old bytes still stand. */
  beforeWrite: (start: number, end: number) => void = () => {};
  readonly #parts: Bytes[] = [];

  static of(image: Uint8Array): BookFile {
    const file = new BookFile();
    file.set(image);
    return file;
  }

  /** Goes on with bytes that nobody else writes into. */
  append(bytes: Bytes): void {
    const isAtEnd = this.size === this.#parts.length * PART;
    const whole = isAtEnd ? bytes.length - (bytes.length % PART) : 0;
    for (let at = 0; at < whole; at += PART) this.#parts.push(bytes.subarray(at, at + PART));
    this.size += whole;
    this.set(bytes.subarray(whole), this.size);
  }

  set(bytes: Uint8Array, start = 0): void {
    const end = start + bytes.length;
    this.beforeWrite(start, end);
    while (this.#parts.length * PART < end) this.#parts.push(new Uint8Array(PART));
    for (const { part, from, to, at } of this.#within(start, end)) part.set(bytes.subarray(at, at + to - from), from);
    this.size = Math.max(this.size, end);
  }

  /** The bytes themselves where they lie in one part, otherwise a copy. */
  subarray(start: number, end: number): Bytes {
    const part = this.#parts[Math.floor(start / PART)];
    const from = start % PART;
    const to = from + Math.min(end, this.size) - start;
    // So lies each block that the engine reads, and a report reads thousands.
    if (part && from < to && to <= PART) return part.subarray(from, to);
    const places = this.#within(start, Math.min(end, this.size));
    const bytes = new Uint8Array(Math.max(0, Math.min(end, this.size) - start));
    for (const { part, from, to, at } of places) bytes.set(part.subarray(from, to), at);
    return bytes;
  }

  #within(start: number, end: number) {
    const places = [];
    for (let at = start; at < end; ) {
      const part = this.#parts[Math.floor(at / PART)];
      if (!part) break;
      const from = at % PART;
      const to = Math.min(PART, from + end - at);
      places.push({ part, from, to, at: at - start });
      at += to - from;
    }
    return places;
  }
}
