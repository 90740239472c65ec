import { nextTurn } from '../platform/next-turn.ts';
import { BLOCK, createPacking } from './packing.ts';

type Bytes = Uint8Array<ArrayBuffer>;

/** Books are read and stored in pieces of this size. Memory of it is used again at once; more would have to be got from the device. */
export const PART = 512 * 1024;

/** So many blocks lie open: a whole book of some months, and of an old one what people work with. */
const MOST_OPEN = (24 * 2 ** 20) / BLOCK;

/** To look into all pieces of a large book takes a phone longer than a tap may wait. */
const PIECES_AT_ONCE = 16;

const { pack, unpack, joinBlocks, readHead } = createPacking();

/**
 * The file of a book in memory, as the engine uses one. Nobody reads most of what a shop sold years ago, and the browser of a cheap
 * phone ends a page that holds a gigabyte. So only what was read or written last lies there as it is, and the rest is packed.
 */
export class BookFile {
  /** To the engine it is never full. */
  readonly length = Number.MAX_SAFE_INTEGER;
  size = 0;
  /** Hears of every write while the old bytes still stand. */
  beforeWrite: (start: number, end: number) => void = () => {};
  #pieces: Bytes[] = [];
  /** In which piece each block lies packed, and there from where to where. */
  #places: { readonly piece: number[]; readonly from: number[]; readonly to: number[] } = {
    piece: [],
    from: [],
    to: [],
  };
  /** Blocks that were written since, packed; null for one that lies open. */
  #written = new Map<number, Bytes | null>();
  readonly #open: (Bytes | undefined)[] = [];
  /** The numbers of the open blocks. The one that was opened first makes room. */
  readonly #order: number[] = [];
  #next = 0;
  #most = MOST_OPEN;
  #spare: Bytes = new Uint8Array();

  static of(image: Uint8Array): BookFile {
    const file = new BookFile();
    file.set(image);
    return file;
  }

  /** A book that comes in pieces. The page answers meanwhile. */
  static async join(pieces: readonly Bytes[]): Promise<BookFile> {
    const file = new BookFile();
    for (const [at, piece] of pieces.entries()) {
      if (at % PIECES_AT_ONCE === PIECES_AT_ONCE - 1) await nextTurn();
      file.append(piece);
    }
    return file;
  }

  /** Goes on with a piece of a book, packed or not. Nobody else writes into it. */
  append(piece: Bytes): void {
    const head = readHead(piece);
    if (!head) {
      this.set(piece, this.size);
      return;
    }
    const first = this.size / BLOCK;
    this.#pieces.push(piece);
    for (const [at, end] of head.ends.entries()) {
      this.#places.piece[first + at] = this.#pieces.length - 1;
      this.#places.from[first + at] = head.start + (head.ends[at - 1] ?? 0);
      this.#places.to[first + at] = head.start + end;
    }
    this.size += head.size;
  }

  set(bytes: Uint8Array, start = 0): void {
    const end = start + bytes.length;
    this.beforeWrite(start, end);
    for (let at = start; at < end; ) {
      const number = Math.floor(at / BLOCK);
      const from = at % BLOCK;
      const to = Math.min(BLOCK, from + end - at);
      this.#block(number).set(bytes.subarray(at - start, at - start + to - from), from);
      this.#written.set(number, null);
      at += to - from;
    }
    this.size = Math.max(this.size, end);
  }

  /** To be read or copied at once: within a block they are the bytes themselves, whose memory another block may need. */
  subarray(start: number, end: number): Bytes {
    const last = Math.min(end, this.size);
    const number = Math.floor(start / BLOCK);
    const from = start % BLOCK;
    // So the engine reads, and a report reads thousands.
    if (start < last && last <= (number + 1) * BLOCK) return this.#block(number).subarray(from, from + last - start);
    const bytes = new Uint8Array(Math.max(0, last - start));
    for (let at = start; at < last; ) {
      const to = Math.min(last, (Math.floor(at / BLOCK) + 1) * BLOCK);
      bytes.set(this.subarray(at, to), at - start);
      at = to;
    }
    return bytes;
  }

  /** The file as it stands now. Both go on with the same packed blocks. */
  copy(): BookFile {
    for (const [number, packed] of this.#written) if (!packed) this.#packed(number);
    const copy = new BookFile();
    copy.size = this.size;
    copy.#pieces = [...this.#pieces];
    copy.#places = structuredClone(this.#places);
    copy.#written = new Map(this.#written);
    return copy;
  }

  /** A packed piece from the beginning of a block on, with some blocks as they were before. It may be the file's own: nobody changes it. */
  piece(start: number, end: number, before?: ReadonlyMap<number, Bytes>): Bytes {
    const last = Math.min(end, this.size);
    const whole = this.#wholePiece(start, last);
    if (whole) return whole;
    const blocks: Bytes[] = [];
    for (let number = start / BLOCK; number * BLOCK < last; number += 1) {
      const old = before?.get(number);
      blocks.push(old ? pack(old) : this.#packed(number));
    }
    return joinBlocks(blocks, last - start);
  }

  /** As it was appended, where nothing in it was written since: to copy them all takes as much memory as the book. */
  #wholePiece(start: number, end: number): Bytes | undefined {
    const { piece } = this.#places;
    const at = piece[start / BLOCK];
    const whole = at === undefined ? undefined : this.#pieces[at];
    if (!whole || readHead(whole)?.size !== end - start) return undefined;
    for (let number = start / BLOCK; number * BLOCK < end; number += 1) {
      if (piece[number] !== at || this.#written.has(number)) return undefined;
    }
    return whole;
  }

  #packed(number: number): Bytes {
    const written = this.#written.get(number);
    if (written) return written;
    const { piece, from, to } = this.#places;
    const known = written === null ? undefined : this.#pieces[piece[number] ?? -1];
    if (known) return known.subarray(from[number], to[number]);
    const packed = pack(this.#block(number));
    this.#written.set(number, packed);
    return packed;
  }

  #block(number: number): Bytes {
    const open = this.#open[number];
    if (open) return open;
    const isKnown = this.#written.has(number) || this.#places.piece[number] !== undefined;
    const packed = isKnown && this.#packed(number);
    const block = this.#makeRoom();
    if (packed) unpack(packed, block);
    else block.fill(0);
    this.#open[number] = block;
    this.#order[this.#next] = number;
    this.#next = (this.#next + 1) % this.#most;
    return block;
  }

  /** What was opened first gives its memory, once there are enough blocks or the browser has no more to give. */
  #makeRoom(): Bytes {
    if (this.#order.length < this.#most && this.#spare.length === 0) {
      try {
        this.#spare = new Uint8Array(PART);
      } catch (refusal) {
        if (this.#order.length === 0) throw refusal;
        this.#most = this.#order.length;
        this.#next = 0;
      }
    }
    const oldest = this.#order[this.#next];
    const block = oldest === undefined ? undefined : this.#open[oldest];
    if (oldest === undefined || !block) {
      const room = this.#spare.subarray(0, BLOCK);
      this.#spare = this.#spare.subarray(BLOCK);
      return room;
    }
    if (this.#written.get(oldest) === null) this.#packed(oldest);
    this.#open[oldest] = undefined;
    return block;
  }
}
