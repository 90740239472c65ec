import { isRecord } from '../../../../packages/shared/record.ts';
import { nextTurn } from '../../../platform/next-turn.ts';
import type { Platform } from '../../../platform/platform.ts';
import { isLargeBook } from '../../../shared/device-book.ts';
import { fullBookAllowed } from '../../../shared/offline-access.ts';
import { messageOf } from '../../../shared/reason-of.ts';
import { sessionKeys } from '../../../shared/storage-keys.ts';
import type { TenantIdentity } from '../../../shared/tenant-identity.ts';
import { fiscalToday } from '../../fiscal-date.ts';
import type { LiveSession, UploaderSession } from './session.ts';
import { SIGN_IN_DEADLINE_MS, type Transport } from './transport.ts';

/**
 * The last steps of every way of signing in: the server confirms who the session belongs to, the page turns to that
 * business, and its book or its server-backed pages open. Of a large book only the lists may be there at the end. Gives null
 * when nobody is signed in. Without `opens` it ends before the books open.
 */
export type PublishIdentity = (confirmed?: unknown, opens?: boolean) => Promise<TenantIdentity | null>;

const SHORT_OPENING_MS = 250;

/** `loadFrontEnd` ends when the page's last script, which opens books, has run. */
export function createPublishIdentity(
  { clock, storage, timers }: Pick<Platform, 'clock' | 'storage' | 'timers'>,
  live: LiveSession,
  { request }: Transport,
  loadFrontEnd: () => Promise<unknown>,
): PublishIdentity {
  async function keepOfflineIdentity(identity: TenantIdentity, verify: () => void): Promise<void> {
    try {
      await globalThis.ZarlenOfflineAuth?.updateCachedAuth(identity);
    } catch (error) {
      verify();
      console.warn('[session] could not keep the offline identity:', messageOf(error));
    }
    verify();
  }

  return async (confirmed, opens = true) => {
    const { session } = live;
    if (!session) return null;
    const owner = live.owner();
    const verify = () => {
      if (!owner.holds()) throw new Error('Session changed during initialization');
    };

    if (confirmed !== undefined) requireComplete(confirmed, session);
    const started = clock.elapsed();
    const deadline = { timeoutMs: SIGN_IN_DEADLINE_MS };
    const answers = Promise.all([
      confirmed ?? request('/api/auth/me', deadline),
      request('/api/regulated-stock-access', deadline),
    ]);
    globalThis.ZarlenBusinessAccess?.askEarly(session);
    globalThis.ZarlenFirstGoods?.askEarly(session);
    const forgetting = nextTurn().then(() => owner.holds() && globalThis.ZarlenTenantSession?.forgetAhead());
    const [[answer, stock], isForgotten] = await Promise.all([answers, forgetting]);
    verify();
    requireComplete(answer, session);
    const identity = sameRecord(identityOf(answer, stock, session));
    const validated = clock.elapsed();

    await globalThis.ZarlenTenantSession?.activate(identity, isForgotten);
    verify();
    // Only now: when the business changes, all times that were noted before are forgotten.
    globalThis.DodevaVtartup?.mark('auth-check-start', started);
    globalThis.DodevaVtartup?.mark('auth-check-complete', validated);

    storage.session.mustWrite(sessionKeys.identity, JSON.stringify(identity));
    globalThis.__ZARLEN_AUTH_CONTEXT = identity;
    globalThis.__ZARLEN_ME__ = identity;
    globalThis.__ZARLEN_API_TOKEN = session.token;
    // To open a business and to show its pages in the menu each take long enough for a tap to wait.
    await nextTurn();
    verify();
    globalThis.DodevaVhell?.applyModuleVisibility?.(identity.modules);

    await keepOfflineIdentity(identity, verify);
    if (!opens) return identity;
    // The first day of a time zone takes a phone long to tell, and the turn in which the shell opens has enough to do.
    fiscalToday();
    if (!globalThis.__zarlenBootCanonicalDatabase) await loadFrontEnd();
    verify();
    if (fullBookAllowed(identity.role)) {
      await Promise.race([globalThis.__zarlenBootCanonicalDatabase?.(), listsAreUsable(timers, identity.tenantId)]);
    } else await globalThis.__zarlenEnterHosted?.();
    return identity;
  };
}

/** The device book of a large shop takes longer: goods are looked up and put on a bill meanwhile. */
async function listsAreUsable(timers: Platform['timers'], tenantId: string): Promise<void> {
  const shell = globalThis.ZarlenOpeningBooks;
  // A new device has nothing to read yet, and its device book waits for the till.
  if (await globalThis.ZarlenFirstGoods?.comeFirst()) {
    // Where it has a PIN already, the reading begins in the turn in which that opens the books.
    await globalThis.ZarlenBookLock?.whenOpen(tenantId).catch(() => {});
    await timers.wait(0);
    if ((await shell?.bookRead?.()) === true) return;
  }
  await (shell?.bookListed?.() ?? new Promise(() => {}));
  // A smaller one opens in this time, and nobody sees a bill without its total.
  if (!shell || !isLargeBook(shell.book().D)) await timers.wait(SHORT_OPENING_MS);
  // Taking over a large one and drawing the first page each take long enough for a tap to wait.
  else await nextTurn();
}

/** Open bills are held by the very record: who only proves again who is signed in keeps it. */
function sameRecord(identity: TenantIdentity): TenantIdentity {
  const known = globalThis.__ZARLEN_ME__;
  return known && JSON.stringify(known) === JSON.stringify(identity) ? known : identity;
}

/** What the server says of the person, as far as nothing works without it. */
type CompleteIdentity = Record<string, unknown> & { id: string; tenant_id: string; currency: string };

function requireComplete(answer: unknown, session: UploaderSession): asserts answer is CompleteIdentity {
  const complete =
    isRecord(answer) &&
    answer.id === session.userId &&
    answer.tenant_id === session.tenantId &&
    [answer.id, answer.tenant_id, answer.currency].every((value) => typeof value === 'string' && value !== '');
  if (!complete) throw new Error('The server returned an incomplete or mismatched accounting identity');
}

function identityOf(answer: CompleteIdentity, stock: unknown, session: UploaderSession): TenantIdentity {
  const needsConnection = isRecord(stock) ? stock.regulated_stock_requires_connection : undefined;
  if (typeof needsConnection !== 'boolean') {
    throw new Error(
      'The business stock connection requirement is unavailable. Reconnect before opening its offline book.',
    );
  }
  const text = (value: unknown, otherwise = '') => (typeof value === 'string' && value ? value : otherwise);
  return {
    userId: answer.id,
    email: text(answer.email, session.email),
    ...(text(answer.display_name) && { displayName: text(answer.display_name) }),
    tenantId: answer.tenant_id,
    businessId: answer.tenant_id,
    businessName: text(answer.shop_name),
    role: text(answer.role),
    currency: answer.currency.toUpperCase(),
    timezone: text(answer.timezone, 'UTC'),
    modules: Array.isArray(answer.modules) ? answer.modules.map(String) : ['core'],
    regulated_stock_requires_connection: needsConnection,
  };
}
