/*
 * Compares a `BookFile` with a plain array of the same bytes. Packed pieces are appended, then
 * 5000 rounds write to both and read from both, and a last pass reads the file from start to end.
 * The second case repeats this while allocations of a part's size fail.
 */
import { expect, test, vi } from 'vitest';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { BookFile, PART } from '../../public/local/book-file.ts';
import { createPacking } from '../../public/local/packing.ts';

/** As in a book: what comes again and again, ids in a row, torn or like others, and between them what is chance. */
function fill(bytes: Uint8Array, seed: number): void {
  const ids = Array.from({ length: 40 }, (_, at) => Buffer.from(uuidv7(1_700_000_000_000 + seed * 50 + at)));
  for (let at = 0, state = seed; at < bytes.length; ) {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) | 0;
    // The choices use the higher bits of `state`, since the low bits of such a generator repeat
    // after a few steps.
    const id = ids[(state >>> 8) % 40] as Buffer;
    const next = [id, id.subarray(0, (state >>> 16) % 37), Buffer.from('PKR-posted--'), Buffer.of(state >>> 24)];
    // Cut to the room that is left, as `set` throws beyond the end. A piece may be empty; then
    // `at` stays and the loop draws again.
    const some = (next[(state >>> 28) % 4] as Buffer).subarray(0, bytes.length - at);
    bytes.set(some, at);
    at += some.length;
  }
}

test.each([
  ['', Number.POSITIVE_INFINITY],
  [', also when the browser gives no more memory for it', 20],
])('a book that is far larger than what lies open is what was written, wherever it is read%s', (_, most) => {
  let given = 0;
  const construct = (bytes: typeof Uint8Array, size: [number]) => {
    // Counts only arrays of exactly `PART` bytes: with `most` at 20, the 21st and all later ones
    // throw.
    if (size[0] === PART && ++given > most) throw new RangeError('Array buffer allocation failed');
    return new bytes(...size);
  };
  vi.stubGlobal('Uint8Array', new Proxy(Uint8Array, { construct }));
  const plain = new Uint8Array(120 * PART + 12_288);
  fill(plain, 1);
  // Nothing in it comes again.
  for (let at = 0; at < PART; at += 65_536) crypto.getRandomValues(plain.subarray(at, at + 65_536));
  const { packPiece } = createPacking();
  const file = new BookFile();
  for (let at = 0; at < plain.length; at += PART) file.append(packPiece(plain.slice(at, at + PART)));
  expect(file.size).toBe(plain.length);
  const end = plain.length + 40_000;
  const grown = new Uint8Array(end);
  grown.set(plain);
  // `grown` has room beyond the end of the file, so it is cut at `file.size`.
  const isSame = (from: number, to: number) =>
    Buffer.compare(file.subarray(from, to), grown.subarray(from, Math.min(to, file.size))) === 0;
  let state = 7;
  const upTo = (most: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) | 0;
    return (state >>> 8) % most;
  };
  for (let round = 0; round < 5_000; round += 1) {
    const at = 4_096 * upTo(plain.length / 4_096);
    if (round % 3 === 0) {
      const row = new Uint8Array(1 + upTo(9_000));
      fill(row, round);
      const place = Math.min(at + upTo(4_000), end - row.length);
      file.set(row, place);
      grown.set(row, place);
    }
    // Every fifth round reads a longer stretch, which may run across the border of a part.
    if (!isSame(at, at + (round % 5 === 0 ? 70_000 : 4_096)))
      throw new Error(`Another content at ${at} in round ${round}`);
  }
  for (let at = 0; at < file.size; at += 65_536) expect(isSame(at, at + 65_536)).toBe(true);
  vi.unstubAllGlobals();
});
