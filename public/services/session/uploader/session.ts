import type { Platform } from '../../../platform/platform.ts';
import { ApiError } from '../../../shared/api-error.ts';
import { send } from '../../../shared/events.ts';
import { type OwnerSnapshot, ownerSnapshot } from '../../../shared/owner-snapshot.ts';
import { localKeys, sessionKeys } from '../../../shared/storage-keys.ts';
import type { SessionSummary } from '../../../shared/uploader.ts';

/** A sign-in that the server accepted. It is kept in the page's memory alone, so a reload starts without one. */
export interface UploaderSession {
  /** The phone's bearer; null in a browser, whose cookie no script can read. */
  readonly token: string | null;
  readonly userId: string;
  readonly tenantId: string;
  readonly shopName: string;
  readonly role: string;
  readonly email: string;
  /** Milliseconds since 1970. */
  readonly issuedAt: number;
}

/** The page's one live session, with the two counters by which late answers and overtaken sign-ins are known. */
export class LiveSession {
  readonly #platform: Pick<Platform, 'storage' | 'page' | 'phone'>;
  #session: UploaderSession | null = null;
  #sessionEpoch = 0;
  #authAttempt = 0;

  constructor(platform: Pick<Platform, 'storage' | 'page' | 'phone'>) {
    this.#platform = platform;
    this.#removeOlderSession();
  }

  get session(): UploaderSession | null {
    return this.#session;
  }

  /** Rises whenever somebody else is signed in, or nobody any more. */
  get sessionEpoch(): number {
    return this.#sessionEpoch;
  }

  summary(): SessionSummary | null {
    if (!this.#session) return null;
    const { tenantId, shopName, role, email } = this.#session;
    return { tenantId, shopName, role, email };
  }

  isAuthenticated(): boolean {
    return this.#session !== null && (this.#session.token !== null || this.#platform.phone === null);
  }

  /**
   * Fails while the page still holds the books of another business or person than the session is for: on every change, the
   * session is the first to go over. What belongs to the one must not reach the other.
   */
  requireOpenBusiness(): void {
    const open = globalThis.ZarlenTenantSession?.context();
    if (!open || !this.#session) return;
    const { tenantId, userId } = this.#session;
    if (open.tenantId === tenantId && open.userId === userId) return;
    throw new ApiError('Another business is being opened. Nothing was sent.', { code: 'SESSION_CHANGED' });
  }

  captureAuthentication(): () => void {
    return ownerSnapshot(() => [this.#session, this.#authAttempt]).verify;
  }

  /** For long steps that belong to this very sign-in. */
  owner(): OwnerSnapshot {
    return ownerSnapshot(() => [this.#session, this.#sessionEpoch, this.#authAttempt]);
  }

  /** Starts a way of signing in. It may go on only while it is the newest. */
  begin(): OwnerSnapshot {
    this.#authAttempt += 1;
    return ownerSnapshot(() => [this.#authAttempt]);
  }

  /** Takes a session in the place of the present one, whose answers under way are dropped. */
  replace(next: UploaderSession): void {
    this.#sessionEpoch += 1;
    this.#session = next;
    this.#removeOlderSession();
  }

  /** As `replace`, but nothing under way is disturbed when the same person only proves again who is signed in. */
  confirm(next: UploaderSession): void {
    if (this.#session && isSameIdentity(this.#session, next)) this.#session = next;
    else this.replace(next);
  }

  /** Lets go of a session that led nowhere. An open book, and the right to open it offline, stay as they are. */
  drop(): void {
    this.#sessionEpoch += 1;
    this.#session = null;
    globalThis.__ZARLEN_API_TOKEN = null;
  }

  /** Signs out on this page: whatever belongs to the session ends with it. */
  clear(): void {
    this.#authAttempt += 1;
    this.drop();
    this.forgetIdentity();
    globalThis.ZarlenAuth = null;
    this.#removeOlderSession();
    send(this.#platform.page, 'zarlen:session-cleared');
    this.#platform.storage.session.remove(sessionKeys.identity);
  }

  /** Takes the copies of the signed-in identity off the page. */
  forgetIdentity(): void {
    globalThis.__ZARLEN_AUTH_CONTEXT = null;
    globalThis.__ZARLEN_ME__ = null;
  }

  /** Earlier releases stored the credential itself. */
  #removeOlderSession(): void {
    this.#platform.storage.local.remove(localKeys.olderSession);
  }
}

function isSameIdentity(one: UploaderSession, other: UploaderSession): boolean {
  return one.userId === other.userId && one.tenantId === other.tenantId && one.role === other.role;
}

declare global {
  /** The identity as an earlier release published it; only ever emptied. */
  var ZarlenAuth: null | undefined;
}
