import type { Platform } from '../../../platform/platform.ts';
import { ApiError } from '../../../shared/api-error.ts';
import { listen } from '../../../shared/events.ts';
import { localKeys } from '../../../shared/storage-keys.ts';
import type { LiveSession } from './session.ts';
import { LOGOUT, type RequestOptions, type Transport } from './transport.ts';

/**
 * Only the server can end a browser's session, because no script can touch the cookie. Until it has said so a mark on
 * the device keeps that cookie from signing anybody in, and the request is repeated.
 */
export interface SignOut {
  /** The page is signed out when this returns; fails when the server did not confirm. */
  signOut(): Promise<void>;
  /** Ends the phone's session whose place a new one takes; nobody could do it later. */
  endReplaced(): void;
  /** Ends when no sign-out is on its way: its answer would take the cookie of the next sign-in. */
  settled(): Promise<unknown>;
  isPending(): boolean;
  /** Call it after an accepted sign-in: an earlier sign-out that is still repeated would end the new session. */
  forgetPending(): void;
  /** Repeats a sign-out that the server has not confirmed, now or as soon as there is a connection. */
  finishEarlier(): void;
}

/** A sign-out waits no longer for the server, and neither does the next sign-in. */
const DEADLINE_MS = 15_000;

export function createSignOut(
  { network, page, storage: { local } }: Pick<Platform, 'network' | 'page' | 'storage'>,
  live: LiveSession,
  { request, requestOnce }: Transport,
): SignOut {
  let underWay: Promise<unknown> = Promise.resolve();

  const isPending = () => local.read(localKeys.logoutPending) === '1';
  const forgetPending = () => void local.remove(localKeys.logoutPending);

  function logOut(send: Transport['request'], options: RequestOptions = {}): Promise<unknown> {
    const sent = send(LOGOUT, { method: 'POST', timeoutMs: DEADLINE_MS, ...options });
    underWay = Promise.allSettled([underWay, sent]);
    return sent;
  }

  async function repeat(): Promise<void> {
    if (!isPending() || live.session || !network.online()) return;
    try {
      await logOut(requestOnce, { auth: false });
    } catch (error) {
      const isOver = error instanceof ApiError && error.status === 401;
      if (!isOver) return;
    }
    forgetPending();
  }

  return {
    async signOut() {
      local.write(localKeys.logoutPending, '1');
      const sent = logOut(request);
      live.clear();
      await sent;
      forgetPending();
    },
    endReplaced() {
      // What could not be ended stays in the person's list of sessions.
      if (live.session?.token) logOut(requestOnce).catch(() => {});
    },
    settled: () => underWay,
    isPending,
    forgetPending,
    finishEarlier() {
      void repeat();
      listen(page, 'online', () => void repeat());
    },
  };
}
