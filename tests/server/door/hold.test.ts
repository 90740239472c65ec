/*
 * Fills a small pretended disk with answers that nobody reads, and checks whose answer has to go
 * when somebody else needs the room.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { expect, onTestFinished, test, vi } from 'vitest';
import { openHold } from '../../../server/door/hold.ts';

const MB = 1024 ** 2;

vi.mock('../../../server/store/room.ts', () => {
  // Anything below 10 MB fits, whatever the real disk has: two answers of 4 MB stay below that,
  // three do not.
  const hasRoom = (_folder: string, bytes: number) => bytes < 10 * MB;
  const needBytes = (_file: string, bytes: number) => {
    if (!hasRoom('', bytes)) throw new Error('The disk is full');
  };
  return { hasRoom, needBytes, ROOM_LEFT: 6 };
});

test('whoever fetches none of their large answers keeps no room on the disk from others', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'zarlen-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const hold = openHold(folder);
  const givenUp: string[] = [];
  const take = (what: string, who: string) => {
    const answer = Readable.from(Array.from({ length: 4 }, () => Buffer.alloc(MB)));
    return hold.take(answer, who, Number.POSITIVE_INFINITY, () => givenUp.push(what));
  };
  for (const what of ['first', 'second']) await take(what, 'slow');
  expect(await take('backup', 'shop')).toMatchObject({ length: 4 * MB });
  expect(givenUp).toEqual(['first']);
  // The shop's backup stays: 'slow' can't push out what is held for somebody else.
  await expect(take('third', 'slow')).rejects.toThrow('The disk is full');
});
