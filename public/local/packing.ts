type Bytes = Uint8Array<ArrayBuffer>;

/** What the engine reads and writes at once. */
export const BLOCK = 4_096;

export interface Packing {
  /** A block in a third of its size. One that gets no smaller stays as it is, and is told by its length. */
  pack(block: Bytes): Bytes;
  unpack(packed: Bytes, block: Bytes): void;
  /** Packs a piece of a book. One that is packed stays so. */
  packPiece(piece: Bytes): Bytes;
  joinBlocks(packed: readonly Bytes[], size: number): Bytes;
  /** The size of a packed piece, and where each of its packed blocks ends. Undefined for one that isn't packed. */
  readHead(piece: Bytes): { readonly size: number; readonly start: number; readonly ends: Uint32Array } | undefined;
}

/**
 * Packs runs of bytes that came before (LZ4 blocks). A browser's own packing is no faster, and a read of the book can't wait for it.
 * Also runs in workers, as text: it may use nothing but what every page has.
 */
export function createPacking(): Packing {
  const BLOCK = 4_096;
  const LEAST_RUN = 4;
  /**
   * Ids (UUIDs, as text) make up half of a book. Of each, only the bytes are written that differ from the id before it. A mark
   * says that an id follows. It stands where LZ4 has the high byte of a distance, which is always smaller within a block.
   */
  const ID = 36;
  const ID_BYTES = 16;
  const AN_ID = 16;
  const last = new Uint8Array(ID_BYTES);
  const DASH = 45;
  const LETTERS = new TextEncoder().encode('0123456789abcdef');
  const NONE = 16;
  const DIGITS = new Uint8Array(256).fill(NONE);
  for (const [digit, letter] of LETTERS.entries()) DIGITS[letter] = digit;
  /** The two letters of each byte of an id, and where in its text they stand. */
  const TWO_LETTERS = Uint16Array.from({ length: 256 }, (_, byte) => {
    return ((LETTERS[byte >> 4] as number) << 8) | (LETTERS[byte & 15] as number);
  });
  const PLACES_IN_ID = Uint8Array.of(0, 2, 4, 6, 9, 11, 14, 16, 19, 21, 24, 26, 28, 30, 32, 34);
  const NO_ID = new TextEncoder().encode('00000000-0000-0000-0000-000000000000');
  const idText = new Uint8Array(ID);
  const idFours = new DataView(idText.buffer);
  /** No database has it at the beginning of a piece. Behind it lie the size of the piece and the end of each block. */
  const MARK = new TextEncoder().encode('Zarlen packed 1\0');
  const places = new Int16Array(2_048);
  const packed = new Uint8Array(2 * BLOCK);

  /** Writes a length of which a half byte holds the first fifteen, and gives the place behind it. */
  function writeRest(length: number, from: number): number {
    let at = from;
    for (let rest = length - 15; rest >= 0; rest -= 255) packed[at++] = Math.min(rest, 255);
    return at;
  }

  function isId(block: Bytes, at: number): boolean {
    for (let of = 0; of < ID; of += 1) {
      const letter = block[at + of] as number;
      const isDash = of === 8 || of === 13 || of === 18 || of === 23;
      if (isDash ? letter !== DASH : DIGITS[letter] === NONE) return false;
    }
    return true;
  }

  /** Where the next id begins. */
  function findId(block: Bytes, from: number): number {
    for (let dash = from + 8; dash <= block.length - ID + 8; dash += 1) {
      if (block[dash] === DASH && isId(block, dash - 8)) return dash - 8;
    }
    return block.length;
  }

  // Written out: each report unpacks thousands of blocks, and a slow phone calls no function for each byte.
  function pack(block: Bytes): Bytes {
    places.fill(-1);
    last.fill(0);
    const size = block.length;
    const words = new DataView(block.buffer, block.byteOffset, size);
    let end = 0;
    let from = 0;
    let id = findId(block, 0);
    for (let at = 0; from < size; ) {
      let run = 0;
      let before = 0;
      for (; at < size - LEAST_RUN; at += 1) {
        const next = words.getInt32(at, true);
        const place = Math.imul(next, -1640531535) >>> 21;
        before = places[place] as number;
        places[place] = at;
        if (before >= 0 && words.getInt32(before, true) === next) {
          run = LEAST_RUN;
          while (at + run < size && block[before + run] === block[at + run]) run += 1;
        }
        if (at > id) id = findId(block, at);
        // A run that ends within an id would leave the rest of it to be written as text.
        if (at + run > id && at + run < id + ID - 8) run = id - at < LEAST_RUN ? 0 : id - at;
        if (at === id && run === 0) {
          run = ID;
          before = at;
        }
        if (run > 0) break;
      }
      if (run === 0) at = size;
      const fresh = at - from;
      const more = before === at ? 0 : Math.max(0, run - LEAST_RUN);
      packed[end++] = (Math.min(fresh, 15) << 4) | Math.min(more, 15);
      if (fresh >= 15) end = writeRest(fresh, end);
      while (from < at) packed[end++] = block[from++] as number;
      if (run === 0) break;
      if (before < at) {
        packed[end++] = (at - before) >> 8;
        packed[end++] = (at - before) & 255;
        if (more >= 15) end = writeRest(more, end);
      } else {
        let same = 0;
        for (let of = 0, byte = 0; byte < ID_BYTES; byte += 1, of += 2) {
          if (block[at + of] === DASH) of += 1;
          const two =
            ((DIGITS[block[at + of] as number] as number) << 4) | (DIGITS[block[at + of + 1] as number] as number);
          if (same === byte && last[byte] === two && byte < ID_BYTES - 1) same += 1;
          last[byte] = two;
        }
        packed[end++] = AN_ID + same;
        while (same < ID_BYTES) packed[end++] = last[same++] as number;
      }
      at += run;
      from = at;
    }
    return end < size ? packed.slice(0, end) : block.slice();
  }

  /**
   * Copies four bytes at a time, and so up to three too many: what comes next is written over them. At the end of a block or of what
   * is packed there is no room for that.
   */
  function unpack(from: Bytes, block: Bytes): void {
    const size = from.length;
    if (size === block.length) {
      block.set(from);
      return;
    }
    const fours = new DataView(block.buffer, block.byteOffset, block.length);
    const packedFours = new DataView(from.buffer, from.byteOffset, size);
    const room = block.length - 3;
    idText.set(NO_ID);
    for (let at = 0, end = 0; at < size; ) {
      const mark = from[at++] as number;
      let fresh = mark >> 4;
      if (fresh === 15) {
        let more = 255;
        while (more === 255) fresh += more = from[at++] as number;
      }
      const freshEnd = at + fresh;
      let to = end + fresh;
      if (to <= room && freshEnd <= size - 3) {
        for (; end < to; end += 4, at += 4) fours.setInt32(end, packedFours.getInt32(at));
        end = to;
        at = freshEnd;
      } else while (end < to) block[end++] = from[at++] as number;
      if (at >= size) return;
      const far = from[at++] as number;
      if (far >= AN_ID) {
        for (let byte = far - AN_ID; byte < ID_BYTES; byte += 1) {
          idFours.setUint16(PLACES_IN_ID[byte] as number, TWO_LETTERS[from[at++] as number] as number);
        }
        for (let of = 0; of < ID; of += 4, end += 4) fours.setInt32(end, idFours.getInt32(of));
        continue;
      }
      const back = (far << 8) | (from[at++] as number);
      let run = (mark & 15) + LEAST_RUN;
      if (run === 15 + LEAST_RUN) {
        let more = 255;
        while (more === 255) run += more = from[at++] as number;
      }
      to = end + run;
      if (back >= 4 && to <= room) {
        for (; end < to; end += 4) fours.setInt32(end, fours.getInt32(end - back));
        end = to;
      } else for (; end < to; end += 1) block[end] = block[end - back] as number;
    }
  }

  function joinBlocks(blocks: readonly Bytes[], size: number): Bytes {
    const ends = new Uint32Array(blocks.length);
    let end = 0;
    for (const [at, { length }] of blocks.entries()) ends[at] = end += length;
    const start = MARK.length + 4 + ends.byteLength;
    const piece = new Uint8Array(start + end);
    piece.set(MARK);
    piece.set(new Uint8Array(Uint32Array.of(size).buffer), MARK.length);
    piece.set(new Uint8Array(ends.buffer), MARK.length + 4);
    for (const [at, block] of blocks.entries()) piece.set(block, start + (ends[at] as number) - block.length);
    return piece;
  }

  function readHead(piece: Bytes): ReturnType<Packing['readHead']> {
    if (!MARK.every((byte, at) => piece[at] === byte)) return undefined;
    const [size = 0] = new Uint32Array(piece.slice(MARK.length, MARK.length + 4).buffer);
    const start = MARK.length + 4 + 4 * Math.ceil(size / BLOCK);
    return { size, start, ends: new Uint32Array(piece.slice(MARK.length + 4, start).buffer) };
  }

  return {
    pack,
    unpack,
    joinBlocks,
    readHead,
    packPiece(piece) {
      if (readHead(piece)) return piece;
      const blocks: Bytes[] = [];
      for (let at = 0; at < piece.length; at += BLOCK) blocks.push(pack(piece.subarray(at, at + BLOCK)));
      return joinBlocks(blocks, piece.length);
    },
  };
}
