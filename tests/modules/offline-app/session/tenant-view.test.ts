// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { karim, otherShop } from '../../../fakes/karim.ts';
import { customers, newBrowser, openPage, openShop } from '../owner.ts';

// Every test starts with a fresh browser, so what one of them stores can't be found by the next.
beforeEach(newBrowser);
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

test('the next business finds nothing of the last one', async () => {
  const drawn: unknown[] = [];
  // Notes how many customers there are at each drawing. A last entry of 0 shows that the page was
  // drawn again after the data was emptied, and not only before.
  const page = await openShop((shell) => ({ renderTxn: () => void drawn.push(shell.D.customers.length) }));
  page.shell.$('#p-dashboard')?.insertAdjacentHTML('afterend', '<section id="p-invoices" class="page"></section>');
  page.shell.drawArrival('invoices');
  const { D, S, SEQ, COUNTER_STATE } = page.shell;
  // A chart with a single account stands for what the last business changed. After the release
  // there are 19 accounts again, so the list is refilled and not just emptied.
  D.accounts = [{ c: '6001', n: 'Chai', k: 'expense', s: '', b: 0 }];
  Object.assign(S, { taxReviewBlocked: true, biz: 'service', user: { email: 'a', name: 'b' } });
  SEQ.inv = 7;
  Object.assign(COUNTER_STATE, { cart: [{ c: 'TEA', q: '1' }], cust: 'CUST-001', cmode: 'credit' });
  await page.session.release();

  expect([drawn.at(-1), customers(page), page.shell.STORE_STATE.STORE_KEY]).toEqual([0, [], null]);
  expect(D.accounts).toHaveLength(19);
  expect(S).toMatchObject({ taxReviewBlocked: false, biz: 'retail', user: null, tenant: '' });
  // The invoice number goes from 7 back to its starting value and does not carry on for the next
  // business.
  expect(SEQ.inv).toBe(1042);
  expect(COUNTER_STATE).toMatchObject({ cart: [], cust: null, cmode: 'walkin' });
  expect(page.lockApp).toHaveBeenCalled();
  expect(page.shell.$('.page.on')).toBeNull();
  expect(page.lock.status().scope).toBeNull();
});

test('staff who work against the server get no book', async () => {
  const page = openPage();
  // The role alone makes the difference. The session is active, but no store key is set, and so
  // persistNow has nowhere to write and answers false.
  await page.session.activate({ ...otherShop, role: 'cashier' });
  expect(page.shell.STORE_STATE.STORE_KEY).toBeNull();
  expect(await page.shell.persistNow()).toBe(false);
});

// The page locks only when both ways in are gone: no sign-in and no readable book. offlineSession
// is set in every row, which shows that the flag alone does not keep a page open.
test.each([
  ['signed in', true, false, false],
  ['offline with a readable book', false, true, false],
  ['signed out', false, false, true],
])('a page that is shown again %s stays as it may', async (_, signedIn, readable, locks) => {
  const page = openPage();
  await page.session.activate(karim);
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => signedIn });
  vi.stubGlobal('__ZarlenCanonicalRead', { available: () => readable });
  page.shell.S.offlineSession = true;
  // Activating the business may have called lockApp already, so the count starts here.
  page.lockApp.mockClear();
  page.shell.checkShownPage();
  expect(page.lockApp).toHaveBeenCalledTimes(locks ? 1 : 0);
});

// Asking twice must not put the advice there twice. After the dismissal a further call leaves it
// away.
test('the advice on storage stands once on the dashboard, until it is dismissed for good', () => {
  const page = openPage();
  page.shell.storageAdvice();
  page.shell.storageAdvice();
  expect(page.shell.$$('.phead + #storageAdvice')).toHaveLength(1);
  page.press('#storageAdvice .storage-advice-close');
  page.shell.storageAdvice();
  expect(page.shell.$('#storageAdvice')).toBeNull();
});
