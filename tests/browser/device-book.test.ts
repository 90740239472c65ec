/*
 * Checks in real pages that the device book survives a second tab, a crash during a save, damaged
 * storage and cleared browser data. `openBook` opens the book and returns either the customer
 * names or the error as text, so both outcomes can be compared directly. `addCustomer` writes one
 * customer through the open book and returns what `flush` says about storing it. It needs a book
 * that `openBook` has opened in the same page.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { TenantIdentity } from '../../public/shared/tenant-identity.ts';
import { kill, stallSaves } from './dead-page.ts';
import { type Shop, test } from './harness.ts';

const PIN = '482913';

/** Opens the business's book on a page and gives the names of its customers, or why it stays closed. */
async function openBook(shop: Shop, page: Page): Promise<unknown> {
  // The server's field names are turned into those of the page, and the tenant id serves as
  // business id too.
  const { id, tenant_id, ...rest } = (await shop.owner.get('/auth/me')) as Record<'id' | 'tenant_id', string>;
  const identity = { ...rest, userId: id, tenantId: tenant_id, businessId: tenant_id } as unknown as TenantIdentity;
  return page.evaluate(
    async ([me, pin]) => {
      // Identity, session and lock are set up before `boot`, as the book is opened for this tenant
      // and may need its PIN.
      globalThis.__ZARLEN_AUTH_CONTEXT = me;
      await ZarlenTenantSession?.activate(me);
      const lock = await ZarlenBookLock?.configure(me.tenantId);
      if (lock?.locked) await ZarlenBookLock?.unlock(pin);
      try {
        const book = await ZarlenDB?.boot();
        // At the first opening no lock exists, so the PIN is set after the boot. Later openings
        // find the lock and use the same PIN to unlock it above.
        if (lock?.mode === 'none') await ZarlenBookLock?.setPin(pin);
        return book?.all('SELECT display_name AS name FROM parties ORDER BY name').map(({ name }) => name);
      } catch (error) {
        // A refusal becomes an ordinary result, which keeps the evaluation from rejecting and lets
        // a test look at the wording.
        return String(error);
      }
    },
    [identity, PIN] as const,
  );
}

/** Writes a customer and tells whether the device has stored it. */
const addCustomer = (page: Page, name: string) =>
  page.evaluate((display_name) => {
    const book = globalThis.__ZARLEN_V6_LOCAL__;
    const id = crypto.randomUUID();
    book?.mutate({
      entityType: 'customer',
      entityId: id,
      operationType: 'CREATE',
      payload: { id, display_name },
      apply: (db) =>
        db.run(
          "INSERT INTO parties (id, tenant_id, party_type, display_name, currency) VALUES (?, ?, 'customer', ?, 'PKR')",
          [id, book.identity.tenantId, display_name],
        ),
    });
    // The mutation alone does not prove storage. The tests demand `true` from this flush before
    // they count a customer as saved.
    return ZarlenDB?.db?.flush();
  }, name);

test('a second tab says that the books are open, and opens them when the first has closed', async ({ shop }) => {
  shop.expectError(/The book did not open/);
  const first = await shop.open({ shell: false });
  expect(await openBook(shop, first)).toEqual([]);
  expect(await addCustomer(first, 'Ayesha')).toBe(true);

  // A page of the same context shares the storage of the first, as a second tab does.
  const second = await first.context().newPage();
  await second.goto('/app.html');
  expect(await openBook(shop, second)).toContain('open in another tab or window');
  expect(await second.evaluate(() => ZarlenDB?.db)).toBeNull();
  expect(await addCustomer(first, 'Bilal')).toBe(true);
  await first.close();
  // Bilal was written after the second tab had been refused, so it must read the stored book
  // afresh.
  expect(await openBook(shop, second)).toEqual(['Ayesha', 'Bilal']);
});

test.for(['browser', 'phone'] as const)(
  'a page that dies while it saves loses nothing that was called saved: %s',
  async (where, { shop }) => {
    const page = await shop.open({ shell: false, phone: where === 'phone' });
    await openBook(shop, page);
    expect(await addCustomer(page, 'Ayesha')).toBe(true);

    // The phone is made to fail before its file is renamed, while the browser's transaction is
    // kept from ending.
    if (where === 'phone') await page.evaluate(() => ZarlenPhoneTest?.fail('crash before rename'));
    else await stallSaves(page);
    // The handler is attached at once because the crash rejects this call. 'dead' then proves that
    // the save never reported success.
    const saving = addCustomer(page, 'Bilal').catch(() => 'dead');
    // Killing too early would test nothing, so this waits for a '.new' file on the phone or the
    // mark on the body in the browser.
    await page.waitForFunction(async () => {
      const files = await globalThis.ZarlenPhone?.files?.list('DATA', '');
      return files ? files.some((name) => name.endsWith('.new')) : document.body.dataset.saving !== undefined;
    });
    await kill(page);
    expect(await saving).toBe('dead');

    const next = await page.context().newPage();
    await next.goto(where === 'phone' ? '/index.html' : '/app.html');
    await next.evaluate(() => globalThis.ZarlenPhoneTest?.heal());
    // Bilal was never reported as saved and is absent; Ayesha was and must be there.
    expect(await openBook(shop, next)).toEqual(['Ayesha']);
    expect(await addCustomer(next, 'Bilal')).toBe(true);
  },
);

test('a damaged book stays closed and stays as it is', async ({ shop }) => {
  shop.expectError(/The book did not open/);
  const page = await shop.open({ shell: false });
  await openBook(shop, page);
  expect(await addCustomer(page, 'Ayesha')).toBe(true);

  /** Turns round what the stored book is to be opened with, and back at the next call. */
  const damage = () =>
    page.evaluate(
      () =>
        new Promise<void>((resolve) => {
          indexedDB.open('dodevav-canonical').onsuccess = ({ target }) => {
            const transaction = (target as IDBOpenDBRequest).result.transaction('database', 'readwrite');
            transaction.oncomplete = () => resolve();
            transaction.objectStore('database').openCursor().onsuccess = (event) => {
              const cursor = (event.target as IDBRequest<IDBCursorWithValue | null>).result;
              const { part } = cursor?.value ?? {};
              // Reversing twice restores the text: 'abc' becomes 'cba' and then 'abc' again.
              // Records without a `part` are passed over.
              if (part) part.iv = [...part.iv].reverse().join('');
              if (part) cursor?.update(cursor.value);
              cursor?.continue();
            };
          };
        }),
    );
  await damage();
  await page.reload();
  expect(await openBook(shop, page)).toContain('This saved database was sealed with a different key');
  // The second attempt shows that the first refusal did not replace the book. Undoing the damage
  // afterwards brings Ayesha back.
  expect(await openBook(shop, page)).toContain('sealed with a different key');
  await damage();
  expect(await openBook(shop, page)).toEqual(['Ayesha']);
});

test('a page whose browser was cleared of its data stores its book again, for the same PIN', async ({ shop }) => {
  const page = await shop.open({ shell: false });
  await openBook(shop, page);
  expect(await addCustomer(page, 'Ayesha')).toBe(true);
  const line = await page.context().newCDPSession(page);
  // The page stays open, so it still holds the book in memory while its stored copy is gone.
  await line.send('Storage.clearDataForOrigin', { origin: shop.server.url, storageTypes: 'indexeddb,local_storage' });
  /** How many records lie in a store that its page has made again. */
  const countIn = (name: string, store: string) =>
    page.evaluate(
      async ([name, store]) => {
        // Opening a database that does not exist would create it, so its name is looked up first.
        if (!(await indexedDB.databases()).some((one) => one.name === name)) return 0;
        return new Promise<number>((resolve) => {
          indexedDB.open(name).onsuccess = ({ target }) => {
            const database = (target as IDBOpenDBRequest).result;
            database.transaction(store).objectStore(store).count().onsuccess = (event) => {
              database.close();
              resolve((event.target as IDBRequest<number>).result);
            };
          };
        });
      },
      [name, store] as const,
    );
  await expect.poll(() => countIn('dodevav_lock', 'locks')).toBe(1);
  await expect.poll(() => countIn('dodevav-canonical', 'database')).toBeGreaterThan(1);
  await page.reload();
  expect(await openBook(shop, page)).toEqual(['Ayesha']);
});
