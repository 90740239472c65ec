/*
 * Covers the rule that a pharmacy may post stock without the server only for products the server
 * has classed as ordinary, and what happens to the rest. A policy is cached for one person and one
 * book, the eligibility check reads it before a document is posted, and a refresh fetches
 * classifications in batches. A refused document is kept as a draft beside the book until a
 * document with the same id is posted. The tests share no book, but within a test each step builds
 * on what the former ones left behind.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { offlineSale } from '../../../packages/database/posting/sale.ts';
import {
  assertOfflineStockEligibility,
  cacheOfflineStockPolicy,
  medicineIn,
  type StockClass,
} from '../../../public/services/offline/offline-stock-policy.ts';
import { createOfflineStockDrafts } from '../../../public/services/offline/offline-stock-policy-drafts.ts';
import { refreshOfflineStockPolicy } from '../../../public/services/offline/offline-stock-policy-refresh.ts';
import { idOf } from '../../database/book.ts';
import { addProduct } from '../../database/posting/till.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { countOf, openCounter, stockPolicy } from './offline-counter.ts';

afterEach(() => void vi.unstubAllGlobals());

const rice = idOf('rice');
const tea = idOf('tea');
const salt = idOf('salt');
/**
 * The sale id is the same for every call. The draft test relies on this: posting that id later is
 * what settles the draft.
 */
const saleOf = (...products: string[]) => ({
  id: idOf('sale'),
  items: products.map((product_id) => ({ product_id })),
});
/**
 * The version is the product version the server judged, kept as text. It has to match the
 * product's base version in the book, or the judgement no longer applies.
 */
const judged = (id: string, classification: StockClass['classification'] = 'ordinary', version = '1') => ({
  id,
  classification,
  version,
});

test('a pharmacy sells without the server only what the server called ordinary', () => {
  const { book, signIn } = openCounter();
  const check = (body: object, kind = 'offlineSale') => assertOfflineStockEligibility(kind, body, book);
  // With the capability switched off, rice needs no classification and the check simply reports
  // the policy it used.
  expect(check(saleOf(rice))).toEqual({ enabled: false, revision: '1' });

  cacheOfflineStockPolicy(stockPolicy({}, [judged(rice), judged(tea, 'regulated')]), book);
  // The same product twice in a sale is fine, unlike the same product twice in a policy answer.
  expect(check(saleOf(rice, rice))).toEqual({ enabled: true, revision: '1' });
  expect(() => check(saleOf(rice, tea))).toThrow('tea is registered pharmacy stock.');
  expect([medicineIn(saleOf(rice, tea), book), medicineIn(saleOf(rice), book)]).toEqual(['tea', undefined]);
  // No classification counts as a refusal, not as ordinary. Salt is in the book but was not
  // judged; 'new' is not in the book at all and gets a different message.
  expect(() => check(saleOf(salt))).toThrow('The regulatory classification for salt is unavailable.');
  expect(() => check(saleOf('new'))).toThrow('Product new has not reached this business book.');
  // Services and money move no stock.
  expect([check(saleOf()), check(saleOf(tea), 'offlinePayment')]).toEqual([undefined, undefined]);

  // The product is now at version 2 while its judgement is for version 1. An edit could have
  // changed what the product is, so the old answer is not reused until version 2 is judged.
  book.db.run('UPDATE products SET base_version = 2 WHERE id = ?', [rice]);
  expect(() => check(saleOf(rice))).toThrow('does not match its current product version');
  cacheOfflineStockPolicy(stockPolicy({}, [judged(rice, 'ordinary', '2')]), book);
  expect(check(saleOf(rice))).toBeDefined();
  // A new policy revision arrives without products. Judgements made under revision 1 do not carry
  // over, so rice is unknown again.
  cacheOfflineStockPolicy(stockPolicy({ revision: '2' }), book);
  expect(() => check(saleOf(rice))).toThrow('is unavailable');

  // From here on nothing is repaired between the steps, so each new refusal must outrank those
  // before it. That fixes the order of the checks: a session first, then the right person, then
  // the lock, then the capability, and only then the products.
  book.db.run("DELETE FROM settings WHERE key LIKE '%capability%'");
  expect(() => check(saleOf(rice))).toThrow('Pharmacy capability selection');
  vi.stubGlobal('ZarlenBookLock', { locked: () => true });
  expect(() => check(saleOf(rice))).toThrow('Unlock this business book first.');
  signIn({ userId: 'somebody else' });
  expect(() => check(saleOf(rice))).toThrow('does not belong to the active business and user');
  vi.stubGlobal('ZarlenTenantSession', undefined);
  expect(() => check(saleOf(rice))).toThrow('Sign in to the correct business');
});

test('only a whole answer for this very person is kept', () => {
  const { book } = openCounter();
  // The faults are: no answer, another user, a capability that is enabled yet not active, one
  // product judged twice, and a version that is not a number.
  for (const answer of [
    null,
    { ...stockPolicy({}), user_id: 'somebody else' },
    { ...stockPolicy({}), capability: { module_id: 'pharmacy', enabled: true, active: false, revision: '1' } },
    stockPolicy({}, [judged(rice), judged(rice)]),
    stockPolicy({}, [judged(rice, 'ordinary', 'new')]),
  ]) {
    expect(() => cacheOfflineStockPolicy(answer, book)).toThrow('Nothing was posted.');
  }
  // The policy from before the bad answers is still in force: reading it shows the capability as
  // off, not missing.
  expect(assertOfflineStockEligibility('offlineSale', saleOf(rice), book)).toMatchObject({ enabled: false });
});

test('all products are asked for, a hundred at a time, once', async () => {
  const { book, flush } = openCounter();
  // These 247 join rice, tea and salt, which makes 250 products and so batches of 100, 100 and 50.
  for (let at = 0; at < 247; at += 1) addProduct(book, `p${at}`);
  const asked: number[] = [];
  let revision = '1';
  const read = async (path: string) => {
    // Splitting an empty parameter gives one empty string, so the filter is needed to count such a
    // request as 0 ids.
    const ids = new URLSearchParams(path.split('?')[1]).get('product_ids')?.split(',').filter(Boolean) ?? [];
    asked.push(ids.length);
    return stockPolicy(
      { revision },
      ids.map((id) => judged(id)),
    );
  };
  // Two refreshes started together share one run: four requests are seen, not eight. The first,
  // with 0 ids, asks for the capability alone.
  await Promise.all([refreshOfflineStockPolicy(book, read), refreshOfflineStockPolicy(book, read)]);
  expect(asked).toEqual([0, 100, 100, 50]);
  expect(assertOfflineStockEligibility('offlineSale', saleOf(rice), book)).toMatchObject({ enabled: true });

  // Later only about what has changed, or has no version yet.
  book.db.run('UPDATE products SET base_version = 1');
  await refreshOfflineStockPolicy(book, read);
  book.db.run('UPDATE products SET base_version = 2 WHERE id = ?', [rice]);
  await refreshOfflineStockPolicy(book, read);
  // The first refresh finds all versions judged and sends only the request without ids. The second
  // adds one for rice, the only product whose version moved.
  expect(asked.slice(4)).toEqual([0, 0, 1]);

  // The answer is taken before the revision moves, so the first request reports 1 and the next one
  // 2. A second request does follow, since the fake still judges rice at version 1 while the book
  // has 2. Batches from two revisions must not be stored as one policy.
  const changing = async (path: string) => {
    const answer = await read(path);
    revision = '2';
    return answer;
  };
  await expect(refreshOfflineStockPolicy(book, changing)).rejects.toThrow('changed during synchronization');
  // From here every flush fails. A policy that may not survive a restart is reported as an error,
  // even though the answers were complete.
  flush.mockResolvedValue(false);
  await expect(refreshOfflineStockPolicy(book, read)).rejects.toThrow('Capability policy storage was not confirmed');
});

test('an answer that comes after the person has changed is dropped', async () => {
  const { book, signIn } = openCounter();
  const read = async () => {
    // The switch happens while the request is under way, after the refresh has begun for the first
    // person. The answer itself is well formed, so only a second look at the session can stop it.
    signIn({ userId: 'somebody else' });
    return stockPolicy({});
  };
  const before = countOf(book, 'settings');
  await expect(refreshOfflineStockPolicy(book, read)).rejects.toMatchObject({ code: 'API_SESSION_CHANGED' });
  // The count shows that nothing was written before the change was noticed.
  expect(countOf(book, 'settings')).toBe(before);
});

test('a refused document is kept as a draft until it is in the book', async () => {
  const { book, flush } = openCounter();
  cacheOfflineStockPolicy(stockPolicy({}, [judged(rice, 'regulated')]), book);
  const drafts = createOfflineStockDrafts(fakePlatform());
  const body = saleOf(rice);
  // Returns the error instead of throwing it, so that it can be handed on as the reason for the
  // draft.
  const refusal = () => {
    try {
      return assertOfflineStockEligibility('offlineSale', body, book);
    } catch (error) {
      return error;
    }
  };
  // The intent is stored before the outcome is known. If the page closed between here and the next
  // step, the document would still be found, marked as unconfirmed.
  await drafts.prepareOfflineStockIntent(book, '/sales', body);
  expect(drafts.offlineStockDrafts(book)).toMatchObject([{ state: 'outcome_unconfirmed' }]);
  expect(await drafts.retainOfflineStockDraft(book, '/sales', body, refusal())).toMatchObject({
    draftSaved: true,
    message: expect.stringMatching(/^Saved as a draft on this device; no sale or purchase was posted\. Rice 5 kg is/),
  });
  // There is still one entry: the draft takes the place of the intent for the same document.
  expect(drafts.offlineStockDrafts(book)).toMatchObject([
    { path: '/sales', body, state: 'draft_not_posted', reason: expect.stringMatching(/^Rice 5 kg is registered/) },
  ]);

  const other = new Error('No connection');
  // Only a stock refusal makes a draft. Any other error comes back as the very same object, so the
  // caller can treat it as it would without drafts.
  await expect(drafts.retainOfflineStockDraft(book, '/sales', body, other)).rejects.toBe(other);
  const large = { ...body, notes: 'x'.repeat(256_000) };
  await expect(drafts.prepareOfflineStockIntent(book, '/sales', large)).rejects.toThrow('too large');
  flush.mockResolvedValue(false);
  await expect(drafts.prepareOfflineStockIntent(book, '/sales', body)).rejects.toThrow('could not be confirmed');

  // The sale is posted under the draft's id, and that alone makes the draft disappear. Rice is
  // still regulated, yet the check no longer objects, because this document is already in the
  // book.
  offlineSale(book, { id: body.id, taxRatePpm: 0, items: [{ productId: rice, qty: 1, unitPriceMinor: 500 }] });
  expect(drafts.offlineStockDrafts(book)).toEqual([]);
  // What was accepted once stays accepted.
  expect(refusal()).toBeUndefined();
});
