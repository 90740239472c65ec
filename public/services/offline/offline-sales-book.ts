import { readFiscalPeriod } from '../../../packages/accounting-core/offline-sales-context.ts';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { ApiError } from '../../shared/api-error.ts';
import { periodsOf } from '../../shared/fiscal-periods.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { resolveV6LocalDatabase } from './offline-authority-registration.ts';

/** The open book, if whoever is signed in may sell from it now. Everything that sells without the server begins here. */
export function offlineSalesBook(): LocalBook {
  const identity = globalThis.ZarlenTenantSession?.context();
  const book = resolveV6LocalDatabase();
  if (!identity || !book || book.identity.tenantId !== identity.tenantId || book.identity.userId !== identity.userId) {
    throw new ApiError('The offline book does not belong to the current business session.', {
      code: 'API_SESSION_CHANGED',
    });
  }
  if (!fullBookAllowed(identity.role)) {
    throw new ApiError('With your role selling needs the internet.', { status: 403, code: 'HOSTED_ACCESS_REQUIRED' });
  }
  if (isBookLocked()) throw dataUnavailable('and unlock this business book');
  book.assertUsable();
  return book;
}

export const isBookLocked = (): boolean => globalThis.ZarlenBookLock?.locked() === true;

/** The refusal for want of what only the server can give. `what` completes the sentence. */
export function dataUnavailable(what: string, code = 'OFFLINE_DATA_UNAVAILABLE'): ApiError {
  return new ApiError(`Synchronize ${what} while online before selling offline. Your draft is kept.`, {
    status: 503,
    code,
  });
}

/** JSON text that the book keeps under a key. */
export function readSetting(book: LocalBook, key: string): string | undefined {
  const row = book.raw().get('SELECT value FROM settings WHERE key = ?', [key]);
  return row && String(row.value);
}

/** Keeps a value under its key. The same value is not written again: every write costs a save of the whole book. */
export function keepSetting(book: LocalBook, key: string, value: unknown): void {
  const text = JSON.stringify(value);
  if (readSetting(book, key) === text) return;
  book.raw().run('INSERT OR REPLACE INTO settings (key, value) VALUES (?, ?)', [key, text]);
}

/** The periods that decide about a day: of those that the server has told for selling, and of those that came with the book. */
export function periodsOn(day: string, book: LocalBook, told: readonly unknown[]) {
  const inBook = book.raw().all('SELECT * FROM fiscal_periods WHERE tenant_id = ?', [book.identity.tenantId]);
  return periodsOf(
    day,
    [...told, ...inBook].flatMap((period) => readFiscalPeriod(period) ?? []),
  );
}
