import { isRecord } from '../../../../packages/shared/record.ts';
import type { Platform } from '../../../platform/platform.ts';
import { gotNoAnswer } from '../../../shared/api-error.ts';
import type { Fields } from '../../../shared/uploader.ts';
import { fieldsOf } from '../../answers/answer-reading.ts';
import type { DataEpoch } from './epoch.ts';
import type { PublishIdentity } from './publish.ts';
import type { LiveSession, UploaderSession } from './session.ts';
import type { SignOut } from './sign-out.ts';
import { SIGN_IN_DEADLINE_MS, type Transport } from './transport.ts';

/** One try to get a session. Only the newest may take one. */
export interface Attempt {
  /** False once a newer one has begun or somebody signed out. */
  holds(): boolean;
  /** Fails once it doesn't hold. Call it after each wait. */
  verify(): void;
}

/** From the server's yes to the business that is open with it. */
export interface Sessions {
  /** Starts a way of signing in. `overtaken` is what the person reads when another one was quicker. */
  begin(overtaken: string): Promise<Attempt>;
  /** Null when the answer is no whole session. `typed`: what the person has just entered, where the server doesn't repeat it. */
  sessionOf(answer: Fields, email: string, typed?: { shopName: string; role: string }): UploaderSession | null;
  enter(attempt: Attempt, session: UploaderSession | null, how: 'confirm' | 'replace'): Promise<UploaderSession>;
  askToSwitch(tenantId: string): Promise<unknown>;
  /** Takes the session of another business of the same person. `isShown`: this page goes on in it. */
  goOver(
    attempt: Attempt,
    answer: Fields,
    to: { readonly from: UploaderSession; readonly tenantId: string; readonly isShown: boolean },
  ): Promise<void>;
}

interface Told {
  readonly publishIdentity: PublishIdentity;
  readonly epoch: Pick<DataEpoch, 'learn'>;
  readonly signOut: SignOut;
}

export function createSessions(
  { clock, phone }: Pick<Platform, 'clock' | 'phone'>,
  live: LiveSession,
  { request }: Transport,
  { publishIdentity, epoch, signOut }: Told,
): Sessions {
  const generation = () => globalThis.ZarlenTenantSession?.generation();

  async function begin(overtaken: string): Promise<Attempt> {
    const attempt = live.begin();
    await signOut.settled();
    const verify = () => {
      if (!attempt.holds()) throw new Error(overtaken);
    };
    verify();
    return { holds: attempt.holds, verify };
  }

  /** Null when the answer is no whole session. The phone has nothing but its token to sign later requests with. */
  function sessionOf(
    { user, token }: Fields,
    email: string,
    typed?: { shopName: string; role: string },
  ): UploaderSession | null {
    if (!isRecord(user) || (phone && !token)) return null;
    return {
      token: textOf(token) || null,
      userId: textOf(user.id),
      tenantId: textOf(user.tenant_id),
      shopName: textOf(user.shop_name) || (typed?.shopName ?? ''),
      role: textOf(user.role) || (typed?.role ?? ''),
      email,
      issuedAt: clock.now(),
    };
  }

  function take(session: UploaderSession, how: 'confirm' | 'replace'): void {
    if (live.session?.token !== session.token) signOut.endReplaced();
    live[how](session);
  }

  /** The steps after the server's yes. When they fail, the new session ends again. */
  async function orEnd(attempt: Attempt, steps: () => Promise<unknown>): Promise<void> {
    const before = generation();
    try {
      await steps();
    } catch (error) {
      if (attempt.holds()) {
        // If only the connection has failed, the open book stays open: it can do without.
        if (gotNoAnswer(error) && generation() === before) live.drop();
        else live.clear();
      }
      throw error;
    }
  }

  const askToSwitch = (tenantId: string) =>
    request('/api/auth/switch-shop', {
      method: 'POST',
      body: { tenant_id: tenantId },
      timeoutMs: SIGN_IN_DEADLINE_MS,
    });

  /**
   * The server opens the business that was entered last, perhaps on another device. Who signs in again on an open page goes
   * on in that page's business: its records would wait for nobody.
   */
  async function stayInOpenBusiness(session: UploaderSession): Promise<UploaderSession> {
    const open = globalThis.ZarlenTenantSession?.context();
    if (open?.userId !== session.userId || open.tenantId === session.tenantId) return session;
    const answer = await askToSwitch(open.tenantId).catch((error) => {
      if (gotNoAnswer(error)) throw error;
      // The server has refused: the person no longer belongs to the open business.
      return {};
    });
    const back = sessionOf(fieldsOf(answer), session.email);
    if (back?.tenantId !== open.tenantId) return session;
    live.replace(back);
    return back;
  }

  async function enter(
    attempt: Attempt,
    session: UploaderSession | null,
    how: 'confirm' | 'replace',
  ): Promise<UploaderSession> {
    if (!session) throw new Error('The server did not return a session.');
    take(session, how);
    signOut.forgetPending();
    let entered = session;
    await orEnd(attempt, async () => {
      entered = await stayInOpenBusiness(session);
      await epoch.learn(() => publishIdentity());
    });
    return entered;
  }

  return {
    begin,
    sessionOf,
    enter,
    askToSwitch,
    goOver: (attempt, answer, { from, tenantId, isShown }) =>
      orEnd(attempt, async () => {
        const session = sessionOf(answer, from.email);
        if (!session || session.tenantId !== tenantId || session.userId !== from.userId) {
          throw new Error('The new business identity could not be verified. Sign in again.');
        }
        take(session, 'replace');
        await publishIdentity(undefined, isShown);
      }),
  };
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
