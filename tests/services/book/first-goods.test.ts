import { afterEach, expect, test, vi } from 'vitest';
import { createFirstGoodsRequest } from '../../../public/services/book/first-goods.ts';
import { fakePlatform } from '../../fakes/platform.ts';

afterEach(() => void vi.unstubAllGlobals());

test('a new device gets its goods also from a server that was too busy at the first question', async () => {
  const person = { tenantId: 'shop', userId: 'owner', role: 'owner' };
  const head = { tenant_id: 'shop', data_epoch: 0, upto: 5, categories: [], fields: ['id'] };
  const file = new Blob([`${JSON.stringify(head).slice(0, -1)},"products":[\n["soap"]\n\n]}`]);
  const get = vi.fn().mockRejectedValueOnce(new Error('No answer')).mockResolvedValue(file);
  vi.stubGlobal('ZarlenUploader', { get, deviceEpoch: () => 0 });
  vi.stubGlobal('ZarlenTenantSession', { context: () => person });

  const goods = createFirstGoodsRequest(fakePlatform());
  goods.askEarly(person);
  const taken: unknown[] = [];
  for await (const portion of (await goods.take())?.portions ?? []) taken.push(...portion);
  expect(taken).toEqual([['soap']]);
  expect(get).toHaveBeenCalledTimes(2);
});
