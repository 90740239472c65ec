import initSqlJs from 'sql.js';
import { expect, test } from 'vitest';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { BLOCK, createPacking } from '../../public/local/packing.ts';

const { pack, unpack } = createPacking();

/** Unpacks it into memory that another block used, between two others that must stay as they are. */
function unpacked(packed: Uint8Array<ArrayBuffer>): Buffer {
  const memory = new Uint8Array(3 * BLOCK).fill(0xa5);
  unpack(packed, memory.subarray(BLOCK, 2 * BLOCK));
  expect(memory.findIndex((byte, at) => byte !== 0xa5 && (at < BLOCK || at >= 2 * BLOCK))).toBe(-1);
  return Buffer.from(memory.subarray(BLOCK, 2 * BLOCK));
}

/** Runs from any distance, also into themselves, ids whole and torn, and chance, up to the last byte. */
function* randomBlocks(count: number): Iterable<Uint8Array<ArrayBuffer>> {
  let state = 20;
  const upTo = (most: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) | 0;
    return (state >>> 8) % most;
  };
  for (let at = 0; at < count; at += 1) {
    const block = new Uint8Array(BLOCK);
    for (let end = 0; end < BLOCK; ) {
      const length = 1 + upTo(upTo(9) === 0 ? 700 : 40);
      const kind = upTo(4);
      const distance = 1 + upTo(Math.min(end, upTo(2) ? 9 : BLOCK) + 1);
      const id = Buffer.from(uuidv7(1_700_000_000_000 + upTo(300)));
      for (let of = 0; of < length && end < BLOCK; of += 1, end += 1) {
        if (kind === 0) block[end] = upTo(256);
        else if (kind === 1) block[end] = id[of % 37] ?? 45;
        else block[end] = block[end - distance] ?? 0;
      }
    }
    yield block;
  }
}

test('a block of a book is unpacked as it was', async () => {
  const SQL = await initSqlJs();
  const book = new SQL.Database();
  book.run(
    'CREATE TABLE sale (id TEXT PRIMARY KEY, day, customer, total, note); CREATE INDEX by_customer ON sale (customer, total)',
  );
  const customers = Array.from({ length: 50 }, () => uuidv7());
  for (let at = 0; at < 5_000; at += 1) {
    const row = [
      uuidv7(),
      `2026-03-${10 + (at % 20)}`,
      customers[(at * 7) % 50] ?? null,
      at * 1_250,
      at % 9 ? '' : `Bill ${at}`,
    ];
    book.run('INSERT INTO sale VALUES (?, ?, ?, ?, ?)', row);
  }
  const image = new Uint8Array(book.export());
  const blocks = [...randomBlocks(2_000)];
  for (let at = 0; at < image.length; at += BLOCK) blocks.push(image.slice(at, at + BLOCK));
  for (const [at, block] of blocks.entries()) {
    if (Buffer.compare(unpacked(pack(block)), block) !== 0) throw new Error(`Block ${at} became another one`);
  }
});

/** Devices keep books that were packed years ago. */
test('a block that an earlier release packed is still read', () => {
  const packed =
    'HwAAARQAEAGbbB56EHw/jSFfCps8TV6PfHBvc3RlZHwALA70EmUwMHxQS1J8QmFzbWF0aSBSaWNlIDUga2csIExhaG9yZQBKLGFiAAIQfBURcACNIV8KmzxO' +
    'AA8A1BQPACf//////////////////1IAFRB8P40hXwqbPE1eBA7hDwAsDg8PK00=';
  const text =
    '019b6c1e-7a10-7c3f-8d21-5f0a9b3c4d5e|posted|019b6c1e-7a10-7c3f-8d21-5f0a9b3c4e00|PKR|Basmati Rice 5 kg, Lahore|posted|' +
    'ababababababababab|019b6c1e-7a11-7000-8d21-5f0a9b3c4e00';
  const block = Buffer.alloc(BLOCK);
  for (const place of [40, BLOCK - text.length]) block.write(text, place);
  expect(unpacked(new Uint8Array(Buffer.from(packed, 'base64'))).equals(block)).toBe(true);
});
