import { isRecord } from '../../../../packages/shared/record.ts';
import type { Platform } from '../../../platform/platform.ts';
import { definiteRefusal } from '../../../shared/api-error.ts';
import type { OwnerSnapshot } from '../../../shared/owner-snapshot.ts';
import { localKeys, sessionKeys } from '../../../shared/storage-keys.ts';
import type { SessionSummary, Uploader } from '../../../shared/uploader.ts';
import type { DataEpoch } from './epoch.ts';
import type { PublishIdentity } from './publish.ts';
import type { LiveSession } from './session.ts';
import type { SignOut } from './sign-out.ts';
import type { Transport } from './transport.ts';

/** Finds the browser's session again after a reload, by the cookie that only the server can read. */
export interface CookieRestore extends Pick<Uploader, 'restoreFromServer' | 'isRecognised' | 'isUnanswered'> {
  /** Asks whose cookie it is while the rest of the page still loads. Nothing opens before it is restored. */
  readEarly(): void;
}

const EARLY_READ_HOLDS_MS = 5_000;
/** A line may swallow an answer without a word. */
const LONGEST_READ_MS = 10_000;

type Person = Parameters<Uploader['restoreFromServer']>[0];

interface EarlyRead {
  answer: Promise<unknown>;
  owner: OwnerSnapshot;
  startedAt: number;
}

export function createCookieRestore(
  { clock, phone, storage }: Pick<Platform, 'clock' | 'phone' | 'storage'>,
  live: LiveSession,
  { request }: Transport,
  publishIdentity: PublishIdentity,
  epoch: Pick<DataEpoch, 'learn'>,
  signOut: Pick<SignOut, 'isPending'>,
): CookieRestore {
  let early: EarlyRead | null = null;
  /** What the server says of the cookie that is being restored. */
  let asked: Promise<unknown> | undefined;
  let isUnanswered = false;
  /** Whoever asks during a restore shares it: a second one would find that the session has changed. */
  let restoring: Promise<SessionSummary | null> | undefined;

  const readCookie = () => request('/api/auth/me', { auth: false, timeoutMs: LONGEST_READ_MS });
  const generation = () => globalThis.ZarlenTenantSession?.generation();

  /** Serves one restore, and only when nobody has signed in or out since. */
  function takeEarlyAnswer(): Promise<unknown> | null {
    const known = early;
    early = null;
    if (!known?.owner.holds() || clock.elapsed() - known.startedAt >= EARLY_READ_HOLDS_MS) return null;
    return known.answer;
  }

  /** Ends a session that couldn't be restored, for nobody stays signed in behind the sign-in screen. What opens the book offline is kept. */
  function leaveQuietly(businessOpened: boolean): void {
    live.drop();
    if (!businessOpened) return;
    live.forgetIdentity();
    storage.session.remove(sessionKeys.identity);
    globalThis.ZarlenTenantSession?.release().catch((error) => {
      console.error('[session] Could not flush tenant book', error);
    });
  }

  function restoreFromServer(person?: Person): Promise<SessionSummary | null> {
    if (person) return restore(person);
    restoring ??= restore().finally(() => {
      restoring = undefined;
    });
    return restoring;
  }

  async function restore(person?: Person): Promise<SessionSummary | null> {
    if (signOut.isPending()) return null;
    globalThis.DodevaVtartup?.mark('auth-check-start');
    const earlyAnswer = takeEarlyAnswer();
    // Only the answer changes anything: what is under way goes on while the server is asked, again and again on a bad line.
    let attempt = live.owner();
    const before = generation();
    let taken = false;
    try {
      asked = earlyAnswer ?? readCookie();
      const answer = await asked;
      isUnanswered = false;
      if (!attempt.holds() || !isRecord(answer) || !answer.id) return null;
      if (person && (answer.id !== person.userId || answer.tenant_id !== person.tenantId)) return null;
      live.confirm({
        token: null,
        userId: textOf(answer.id),
        tenantId: textOf(answer.tenant_id),
        shopName: textOf(answer.shop_name),
        role: textOf(answer.role),
        email: live.session?.email ?? '',
        issuedAt: clock.now(),
      });
      attempt = live.owner();
      taken = true;
      await epoch.learn(() => publishIdentity(answer));
      return live.summary();
    } catch (error) {
      isUnanswered = !definiteRefusal(error);
      // Behind a router whose line is dead the browser calls itself online, and the page would, too.
      if (isUnanswered) globalThis.networkManager?.scheduleImmediateCheck();
      if (taken && attempt.holds()) leaveQuietly(generation() !== before);
      return null;
    }
  }

  return {
    restoreFromServer,

    async isRecognised() {
      await asked?.catch(() => {});
      // The connection may be back since. Nobody waits for the whole restore, which may wait for them.
      if (isUnanswered) void restoreFromServer();
      await asked?.catch(() => {});
      return live.isAuthenticated();
    },

    isUnanswered: () => isUnanswered,

    readEarly() {
      // Only if it is certain that no sign-out waits to be repeated. A storage that can't be read may have one.
      const mayRead = storage.local.read(localKeys.logoutPending) === null;
      if (!mayRead || !globalThis.ZarlenEarlyShell || phone || live.session) return;
      globalThis.DodevaVtartup?.mark('auth-check-start');
      early = { answer: readCookie(), owner: live.owner(), startedAt: clock.elapsed() };
      early.answer.catch(() => {});
    },
  };
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
