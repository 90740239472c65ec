/*
 * Follows the early request for a new device's goods from `askEarly` to its three uses: `take`
 * hands the goods over, `comeFirst` tells whether the till should precede the device book, and
 * `shown` holds the device book back until the goods are on screen or time runs out. The uploader
 * is a stubbed global that answers, fails or stays silent. Waiting runs on the fake platform's
 * clock, so the tests decide when a limit is reached.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { createFirstGoodsRequest } from '../../../public/services/book/first-goods.ts';
import { fakePlatform } from '../../fakes/platform.ts';

afterEach(() => void vi.unstubAllGlobals());

test('a new device gets its goods also from a server that was too busy at the first question', async () => {
  const get = vi.fn().mockRejectedValueOnce(new Error('No answer')).mockResolvedValue(fileOf('["soap"]'));
  vi.stubGlobal('ZarlenUploader', { get, deviceEpoch: () => 0 });
  vi.stubGlobal('ZarlenTenantSession', { context: () => person });

  const goods = createFirstGoodsRequest(fakePlatform());
  goods.askEarly(person);
  const taken: unknown[] = [];
  for await (const portion of (await goods.take())?.portions ?? []) taken.push(...portion);
  expect(taken).toEqual([['soap']]);
  expect(get).toHaveBeenCalledTimes(2);
});

const fileOf = (products: string) => {
  // The head loses its closing brace so that the products can follow as its last field, with line
  // breaks around them.
  const head = { tenant_id: 'shop', data_epoch: 0, upto: 5, categories: [], fields: ['id'] };
  return new Blob([`${JSON.stringify(head).slice(0, -1)},"products":[\n${products}\n\n]}`]);
};

const person = { tenantId: 'shop', userId: 'owner', role: 'owner' };

// An answer of over 2 ** 20 characters counts as many goods. A line without an answer is treated
// the same way after 250 ms, while a failed request isn't worth waiting for.
test.each([
  ['many goods', true, async () => fileOf(JSON.stringify(['x'.repeat(2 ** 20)]))],
  ['few goods', false, async () => fileOf('["soap"]')],
  ['no goods', false, async () => Promise.reject(new Error('Not found'))],
  ['a slow line', true, () => new Promise(() => {})],
])('whether the till comes before the device book of a new device: %s', async (answer, comeFirst, get) => {
  vi.stubGlobal('ZarlenUploader', { get, deviceEpoch: () => 0 });
  const platform = fakePlatform();
  const goods = createFirstGoodsRequest(platform);
  goods.askEarly(person);
  // The question is put before the clock moves and awaited afterwards; on a silent line, awaiting
  // it here would never end.
  const told = goods.comeFirst();
  // To read a file takes real time.
  if (answer === 'a slow line') await platform.advance(250);
  expect(await told).toBe(comeFirst);
});

test.each([
  ['the till shows them', 0],
  ['the line is slow', 3_000],
])('the device book waits for the first goods until %s', async (_, ms) => {
  vi.stubGlobal('ZarlenUploader', { get: () => new Promise(() => {}) });
  const platform = fakePlatform();
  const goods = createFirstGoodsRequest(platform);
  goods.askEarly(person);
  let isOver = false;
  void goods.shown()?.then(() => {
    isOver = true;
  });
  // Without any answer the wait lasts 3,000 ms, so one millisecond earlier it still holds.
  await platform.advance(2_999);
  expect(isOver).toBe(false);
  if (ms === 0) goods.show();
  await platform.advance(1);
  expect(isOver).toBe(true);
});

test('a phone that takes long to show its goods has the device book wait for them', async () => {
  vi.stubGlobal('ZarlenUploader', { get: async () => fileOf('["soap"]'), deviceEpoch: () => 0 });
  const platform = fakePlatform();
  const goods = createFirstGoodsRequest(platform);
  goods.askEarly(person);
  const isOver = vi.fn();
  void goods.shown()?.then(isOver);
  // Once the goods have arrived, the limit is 10,000 ms instead of 3,000, as the till still has to
  // show them.
  await goods.comeFirst();
  await platform.advance(9_999);
  expect(isOver).not.toHaveBeenCalled();
  await platform.advance(1);
  expect(isOver).toHaveBeenCalled();
});
