/*
 * Checks the steps that decide whether a rebuilt device book agrees with the server. Downloaded
 * pages go into a tracker, which leaves the ids that are still alive at the end of the download;
 * those ids are then compared with the server's manifest by count and digest, and account balances
 * with its trial balance in minor units. Each comparison is fed by hand-made pages, id lists or
 * rows, so a test needs no database. Refusals are told apart by their code, and their messages are
 * checked because they name what differs.
 */
import { afterEach, expect, test, vi } from 'vitest';
import type { SyncPullPage } from '../../../../packages/sync/wire.ts';
import { pageTracker } from '../../../../public/services/book/device-rebuild/page-tracker.ts';
import {
  compareWithManifest,
  idDigest,
  refuseMismatches,
  shellIds,
  verifyTrialBalance,
} from '../../../../public/services/book/device-rebuild/verify.ts';
import { installPageMoney } from '../../../shared/money/fixture.ts';

afterEach(() => void vi.unstubAllGlobals());

/**
 * `more` is spread last, so it can replace a field such as `tenant_id` or add `entity_id`. Without
 * an id there is no payload at all.
 */
const change = (server_seq: number | string, op_type: string, id?: string, more: object = {}) => ({
  tenant_id: 'shop',
  server_seq,
  op_type,
  hlc: '',
  payload: id ? { id } : undefined,
  ...more,
});
/**
 * The loose parameter types and the cast let faulty pages through, such as one without changes or
 * with a cursor that is text.
 */
const page = (cursor: unknown, changes: unknown, has_more = false) =>
  ({ changes, cursor, has_more, head: cursor }) as SyncPullPage;

test('a download is followed to the records that live at its end', () => {
  const tracker = pageTracker('shop');
  // Ids count without regard to case: 'A' is created and 'a' deleted, so no sale is left. A
  // sequence number may also come as text.
  tracker.add(page(4, [change('2', 'sale:CREATE', 'A'), change(4, 'sale:DELETE', 'a')], true), 0);
  const gone = change(7, 'party:DELETE', undefined, { entity_id: 'P' });
  // The deletion at 7 has no payload and names its record by `entity_id`, yet it undoes the
  // creation at 5.
  tracker.add(page(9, [change(5, 'party:CREATE', 'P'), change(6, 'party:CREATE', 'Q'), gone]), 4);
  // Standing still at 9 is allowed here because no more is promised; with `has_more` it would be
  // refused.
  tracker.add(page(9, []), 9);
  expect(tracker.byType()).toEqual({ sale: [], party: ['q'] });
});

// The last value is the position the page was asked from. A change has to lie after it and not
// beyond the cursor: from 0 to 4, number 0 is a repeat and number 5 is outside.
test.each<[string, string, SyncPullPage, number]>([
  ['REBUILD_FAILED', 'A download page was incomplete', page(4, undefined), 0],
  ['REBUILD_FAILED', 'A download page was incomplete', page('4', []), 0],
  ['REBUILD_FAILED', 'A download page went backwards', page(3, []), 4],
  ['REBUILD_FAILED', 'The download made no progress', page(4, [], true), 4],
  ['REBUILD_FOREIGN_ROWS', 'another shop', page(4, [change(1, 'sale:CREATE', 'A', { tenant_id: 'other' })]), 0],
  ['REBUILD_FAILED', 'no position', page(4, [change('x', 'sale:CREATE')]), 0],
  ['REBUILD_DUPLICATE_PAGE', 'twice or out of order', page(4, [change(0, 'sale:CREATE')]), 0],
  ['REBUILD_FAILED', 'outside its page', page(4, [change(5, 'sale:CREATE')]), 0],
])('%s: %s', (code, message, faulty, since) => {
  const add = () => pageTracker('shop').add(faulty, since);
  expect(add).toThrow(expect.objectContaining({ code, message: expect.stringContaining(message) }));
});

test('one record more, less or other than on the server is found', async () => {
  const entry = async (...ids: string[]) => ({ count: ids.length, digest: await idDigest(ids) });
  const entities = { party: await entry('b', 'A'), sale: await entry(), product: await entry('r') };
  expect(await compareWithManifest({ entities }, { party: ['a', 'B'], product: ['r'] }, null, 'book')).toEqual([]);
  // The same id twice gives the right count of 2 but another digest, so party is still found. A
  // type that one side lacks counts as 0 there.
  const held = { party: ['a', 'a'], expense: ['e'] };
  const found = await compareWithManifest({ entities }, held, null, 'accounting book');
  expect(found.map(({ entity, server, device }) => [entity, server, device])).toEqual([
    ['party', 2, 2],
    ['product', 1, 0],
    ['expense', 0, 1],
  ]);
  // The list of types limits the comparison, so the differences in party, product and expense
  // aren't looked at.
  expect(await compareWithManifest({ entities }, held, ['sale'], 'book')).toEqual([]);
  expect(() => refuseMismatches(found.slice(1, 2), 'accounting book')).toThrow(
    expect.objectContaining({
      code: 'REBUILD_INCOMPLETE',
      message:
        'The rebuilt accounting book is incomplete: product 0 on this device, 1 on the server. Sync stays paused.',
    }),
  );
});

test('of the shell’s book only what has the server’s id is counted', () => {
  const invoices = [
    { no: '1', uid: 's', res: 'sale' as const },
    { no: '2', uid: 'i', res: 'invoice' as const },
  ];
  const ids = shellIds({
    customers: [
      { c: '1', n: 'A', uid: 'p' },
      { c: '2', n: 'B' },
    ],
    invoices,
  });
  expect(ids).toEqual({ party: ['p'], product: [], sale: ['s'], purchase: [], payment: [] });
});

test('a balance that is off by one minor unit stops the rebuild', async () => {
  installPageMoney('PKR');
  // Debits less credits give the balance: 200.00 - 76.55 is 12,345 minor units, and a net credit
  // of 123.45 is -12,345. An idle account may be absent from the server's rows.
  const accountBalances = () => [
    { accountId: 'cash', balanceMinor: 12_345 },
    { accountId: 'sales', balanceMinor: -12_345 },
    { accountId: 'idle', balanceMinor: 0 },
    { accountId: 'own', balanceMinor: 1 },
  ];
  vi.stubGlobal('__ZarlenCanonicalRead', { available: () => true, accountBalances });
  const verify = (...rows: object[]) => verifyTrialBalance({ get: async () => ({ rows }) }, 'PKR');
  const cash = { account_id: 'cash', code: '1000', d: '200.00', c: '76.55' };
  const sales = { id: 'sales', code: '4000', net_credit: '123.45' };
  expect(await verify(cash, sales, { id: 'own', d: '0.01' })).toBe(3);
  // One minor unit more in debit makes 12,346 against 12,345. The account `own` has no row now, so
  // it counts as 0 and is named by its id instead of a code.
  await expect(verify({ ...cash, d: '200.01' }, sales)).rejects.toMatchObject({
    code: 'REBUILD_UNVERIFIED',
    message: 'The rebuilt book does not agree with the server on 2 account(s); sync stays paused.',
    mismatches: [
      { account: '1000', device: '12345', server: '12346' },
      { account: 'own', device: '1', server: '0' },
    ],
  });
  await expect(verifyTrialBalance({ get: async () => null }, 'PKR')).rejects.toThrow('could not be read');
});
