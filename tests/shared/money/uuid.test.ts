/*
 * Checks how document ids are minted and recognised. uuidv7 keeps the last stamp and count between
 * calls and insists on secure randomness; randomUuidv7 works without it and keeps the time it is
 * given.
 */
import { expect, test, vi } from 'vitest';
import { isUuid, randomBytes, randomUuidv7, uuidv7 } from '../../../packages/shared/uuid.ts';

const VERSION_7 = /^[0-9a-f]{8}-[0-9a-f]{4}-7[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/;
/**
 * The first 12 hex digits hold the milliseconds; the three after the version digit hold the count.
 */
const stamp = (id: string) => Number.parseInt(id.replaceAll('-', '').slice(0, 12), 16);
const count = (id: string) => Number.parseInt(id.slice(15, 18), 16);

// The count has room for 0 to 4095, so the 4097th id of one millisecond moves the stamp ahead by
// 1. After a step back the stamp stays there and the count goes on; a later time starts again at
// 0. The year 2090 lies ahead of ids stamped with the present time.
test('ids sort in the order in which they were made, within a millisecond and when the clock steps back', () => {
  const now = Date.UTC(2090, 0, 1);
  const ids = [...Array.from({ length: 4097 }, () => uuidv7(now)), uuidv7(now - 60_000), uuidv7(now + 5)];
  expect(ids).toEqual([...ids].sort());
  expect(new Set(ids).size).toBe(ids.length);
  expect(ids.every((id) => VERSION_7.test(id))).toBe(true);
  expect([0, 4095, 4096, 4097, 4098].map((at) => [stamp(ids[at] ?? '') - now, count(ids[at] ?? '')])).toEqual([
    [0, 0],
    [0, 4095],
    [1, 0],
    [1, 1],
    [5, 0],
  ]);
});

test('only the page mints ids without a secure random source', () => {
  vi.stubGlobal('crypto', undefined);
  expect(() => uuidv7()).toThrow('WebCrypto getRandomValues is required to mint document ids');
  expect(randomUuidv7(Date.UTC(2024, 0, 1))).toMatch(VERSION_7);
  vi.unstubAllGlobals();
  expect(stamp(randomUuidv7(1_700_000_000_000))).toBe(1_700_000_000_000);
});

test('random bytes of any whole size', () => {
  // getRandomValues fills at most 65,536 bytes a call, so the last 64 show that the rest was
  // filled too.
  expect(randomBytes(70_000).subarray(-64).some(Boolean)).toBe(true);
  expect(() => randomBytes(-1)).toThrow('randomBytes size must be a non-negative integer');
});

test.each([
  ['0190163D-8694-739B-AEA5-966C26F8AD91', true],
  ['9f3b1c9e-4c0a-4a1e-8d3b-1f2e3d4c5b6a', true],
  ['0190163d8694739baea5966c26f8ad91', false],
  ['{0190163d-8694-739b-aea5-966c26f8ad91}', false],
  [null, false],
])('%s is an id: %s', (value, answer) => {
  expect(isUuid(value)).toBe(answer);
});
