/*
 * Opens the device's book for the signed-in identity and publishes the page object that holds it.
 * A boot finds the identity, then either reuses the open book, if tenant and user are the same, or
 * opens one and shows it through the globals and the object's `db`. The health check and the
 * export read that same `db`, so until a book is shown they report no database and give no bytes.
 */
import type { BookAdapter, DeviceIdentity } from '../../packages/database/open-book.ts';
import { CodedError } from '../../packages/shared/coded-error.ts';
import type { Platform } from '../platform/platform.ts';
import type { DeviceBook } from '../shared/device-book.ts';
import { oncePerOwner } from '../shared/owner-flight.ts';
import { publish } from '../shared/publish.ts';
import { messageOf } from '../shared/reason-of.ts';
import { createBookFactory, type OpenBook } from './book-factory.ts';
import { getOrCreateDeviceIdentity } from './device-identity.ts';
import { LocalDatabaseAdapter } from './local-database-adapter.ts';
import { startSqlEngine } from './sql-engine.ts';

declare global {
  /** Gives the open book its offline writers and readers. */
  var __registerZarlenV6Offline: (() => void) | undefined;
}

/** The page's handle on the device book, and the one way to open it. */
export function createDeviceBook(platform: Platform, openBook: OpenBook): DeviceBook {
  const boot = oncePerOwner(async (owner) => {
    device.onDevice = device.encrypted = Boolean(platform.phone?.files);
    device.bootError = null;
    try {
      const identity = getOrCreateDeviceIdentity(platform);
      if (device.db) return ofSameOwner(device.db, identity);
      const book = await openBook(identity);
      // The sign-in may have changed during the await. A book that comes too late is closed here
      // and never reaches `show`.
      if (!owner.holds()) {
        book.close();
        throw new CodedError('API_SESSION_CHANGED', 'Session changed while opening the book');
      }
      show(book, identity);
      return book;
    } catch (error) {
      // A failure that arrives after the session changed must not be shown as the state of the
      // next one; the caller still gets the error.
      if (owner.holds()) {
        device.bootError = messageOf(error);
        console.error('[init-local-database] The book did not open:', error);
      }
      throw error;
    }
  });

  // The hook comes last, so both globals and `db` are already set when it is called.
  function show(book: BookAdapter, identity: DeviceIdentity): void {
    globalThis.__ZARLEN_DEVICE_IDENTITY = identity;
    globalThis.__ZARLEN_V6_LOCAL__ = book.getLocalDatabase();
    device.db = book;
    globalThis.__registerZarlenV6Offline?.();
    console.info('[init-local-database] The book is open');
  }

  const device: DeviceBook = {
    db: null,
    onDevice: false,
    encrypted: false,
    bootError: null,
    sync: null,
    pull: null,
    push: null,
    boot,
    // Goes past `boot` and `show`: neither `db` nor the globals are set here.
    openAsItIs: () => openBook(getOrCreateDeviceIdentity(platform), { asItIs: true }),
    keepsUnsentWork: () => openBook.keepsUnsentWork?.() ?? false,
    healthCheck() {
      if (!device.db) return { ok: false, reason: 'database not initialized' };
      try {
        const row = device.db.prepare('SELECT 1 AS ok').get();
        return row ? { ok: true, reason: 'operational' } : { ok: false, reason: 'query failed' };
      } catch (error) {
        return { ok: false, reason: messageOf(error) };
      }
    },
    exportBytes() {
      // With no open book, or one behind another adapter, the result is an empty array instead of
      // an error.
      const raw = device.db instanceof LocalDatabaseAdapter ? device.db._rawDb : null;
      return raw?.export() ?? new Uint8Array();
    },
  };
  return device;
}

/** `script` is the address of the page's start script, which names the release. */
export function installDeviceBook(platform: Platform, script: string): void {
  const release = new URL(script).searchParams.get('v') ?? '';
  const openBook = createBookFactory(platform, { startSqlEngine, release });
  // Left unfrozen because `boot` and `show` write to the object after it is published.
  publish('ZarlenDB', createDeviceBook(platform, openBook), { freeze: false });
}

/** An open book serves only whom it was opened for. */
function ofSameOwner(book: BookAdapter, { tenantId, userId }: DeviceIdentity): BookAdapter {
  // The currency isn't compared, so a change of currency alone still returns the open book.
  const { identity } = book.getLocalDatabase();
  if (identity.tenantId === tenantId && identity.userId === userId) return book;
  throw new Error('The books of the last sign-in are still open on this page. Reload it and sign in again.');
}
