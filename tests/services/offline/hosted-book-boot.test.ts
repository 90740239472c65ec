/*
 * The opening of a device's own book after sign-in is tested with the real book factory, SQL
 * engine and session on a fake platform. openPage installs the globals that the opening works with
 * and returns the means to sign in, hold books back and open them. Each test compares what open
 * resolves to with the events heard, and some also with the boot state kept in a global. Signing
 * in has to come before open, since the opening belongs to the current identity.
 */
import 'fake-indexeddb/auto';
import initSqlJs from 'sql.js';
import { beforeEach, expect, test, vi } from 'vitest';
import type { DeviceIdentity } from '../../../packages/database/open-book.ts';
import { createBookFactory } from '../../../public/local/book-factory.ts';
import { createDeviceBook } from '../../../public/local/device-book.ts';
import { installOfflineEngine } from '../../../public/local/offline-engine.ts';
import { createBookLock } from '../../../public/services/book/book-lock.ts';
import { createBookOpening } from '../../../public/services/offline/hosted-book-boot.ts';
import { installOfflineSales } from '../../../public/services/offline/offline-sales-registration.ts';
import { createTenantSession } from '../../../public/services/tenant-session.ts';
import { listen } from '../../../public/shared/events.ts';
import { sessionKeys } from '../../../public/shared/storage-keys.ts';
import type { TenantIdentity } from '../../../public/shared/tenant-identity.ts';
import { NEXT_DOOR, SHOP } from '../../database/book.ts';
import { fakePlatform } from '../../fakes/platform.ts';

/** A page whose books open when the test lets them. */
function openPage() {
  const platform = fakePlatform();
  const events: string[] = [];
  for (const name of ['zarlen:book-ready', 'zarlen:book-error'] as const) {
    listen(platform.page, name, () => events.push(name));
  }
  const factory = createBookFactory(platform, { startSqlEngine: () => initSqlJs(), release: '1' });
  let gate = Promise.resolve();
  const openBook = async (identity: DeviceIdentity) => {
    const book = await factory(identity);
    // The book is already built when it waits here, so the test can change the sign-in while an
    // opening is still unfinished. The gate is read after the build, and openings that wait on it
    // continue together.
    await gate;
    return book;
  };
  vi.stubGlobal('ZarlenBookLock', createBookLock(platform));
  vi.stubGlobal('ZarlenTenantSession', createTenantSession(platform));
  vi.stubGlobal('ZarlenDB', createDeviceBook(platform, openBook));
  installOfflineSales(platform);
  return {
    events,
    open: createBookOpening(platform),
    tenant: () => globalThis.__ZARLEN_V6_LOCAL__?.identity.tenantId,
    async signIn(tenantId: string, role = 'owner') {
      // The identity goes to the session, to the auth global and to session storage, so that these
      // three agree on who is signed in.
      const identity = { userId: 'karim', tenantId, role, currency: 'PKR' } as TenantIdentity;
      await globalThis.ZarlenTenantSession?.activate(identity);
      vi.stubGlobal('__ZARLEN_AUTH_CONTEXT', identity);
      platform.storage.session.write(sessionKeys.identity, JSON.stringify(identity));
    },
    /** Books open only after the returned function was called. */
    holdBooks() {
      let release = () => {};
      // The promise runs its function at once, so release is already the real resolver when it is
      // returned.
      gate = new Promise((resolve) => {
        release = resolve;
      });
      return release;
    },
  };
}

beforeEach(() => {
  // The engine is not a stubbed global, so it outlives the cleanup below and is installed only
  // when absent.
  if (!globalThis.ZarlenV6OfflineEngine) installOfflineEngine();
  for (const level of ['info', 'error', 'warn'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  // Vitest runs the returned function after each test. These two globals were not set through
  // stubGlobal, so unstubbing would leave them behind for the next test.
  return () => {
    for (const name of ['__ZarlenWriteThrough', '__ZarlenOfflineSales']) Reflect.deleteProperty(globalThis, name);
    vi.unstubAllGlobals();
  };
});

test('a business switch while a book opens ends with the new business and its own book', async () => {
  const page = openPage();
  await page.signIn(SHOP);
  // Books are held before the first opening begins, so it is still waiting when the business
  // changes. Release then lets both go on: the first gives false and an error event, the second
  // gives true, and the final boot state is that of the second.
  const release = page.holdBooks();
  const first = page.open();
  await page.signIn(NEXT_DOOR);
  const second = page.open();
  release();
  expect(await Promise.all([first, second])).toEqual([false, true]);
  expect(page.tenant()).toBe(NEXT_DOOR);
  expect(page.events).toEqual(['zarlen:book-error', 'zarlen:book-ready']);
  expect(globalThis.__ZARLEN_CANONICAL_BOOT__).toMatchObject({ state: 'booted', reason: null });
});

test('callers of one sign-in share one opening, and staff without a book get none', async () => {
  const page = openPage();
  await page.signIn(SHOP, 'cashier');
  expect(await page.open()).toBe(false);
  // A cashier gets false without an error event, so having no book is not treated as a failure.
  // The same page opens one once an owner signs in.
  expect(page.events).toEqual([]);
  await page.signIn(SHOP);
  expect(await Promise.all([page.open(), page.open()])).toEqual([true, true]);
  // Two calls made together both get true, but a single ready event shows that the book was opened
  // once.
  expect(page.events).toEqual(['zarlen:book-ready']);
});

test('a book that is not sound is not taken for open at the next call', async () => {
  const page = openPage();
  await page.signIn(SHOP);
  const ailing = vi.spyOn(globalThis.ZarlenDB as NonNullable<typeof ZarlenDB>, 'healthCheck');
  // The check fails at both calls. The second false shows that a book left over from the first
  // attempt is not reported as open without being sound.
  ailing.mockReturnValue({ ok: false, reason: 'query failed' });
  expect([await page.open(), await page.open()]).toEqual([false, false]);
  expect(globalThis.__ZARLEN_CANONICAL_BOOT__?.reason).toBe('Database health check failed: query failed');
  ailing.mockRestore();
  // The earlier failure is not remembered: once the real check is back, the same sign-in can open
  // its book.
  expect(await page.open()).toBe(true);
});
