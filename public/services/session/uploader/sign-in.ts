import { isRecord } from '../../../../packages/shared/record.ts';
import type { Platform } from '../../../platform/platform.ts';
import { ApiError, gotNoAnswer } from '../../../shared/api-error.ts';
import { messageOf } from '../../../shared/reason-of.ts';
import type { Fields, SignInOptions, Uploader } from '../../../shared/uploader.ts';
import { fieldsOf } from '../../answers/answer-reading.ts';
import { phoneTimeZone } from './account.ts';
import type { DataEpoch } from './epoch.ts';
import type { PublishIdentity } from './publish.ts';
import type { LiveSession, UploaderSession } from './session.ts';
import type { SignOut } from './sign-out.ts';
import { nativeApiConfigurationError, SIGN_IN_DEADLINE_MS, type Transport } from './transport.ts';

/** The ways to a new session. Only the newest attempt may take one, and nothing is lost before the server accepted. */
export type SignIn = Pick<Uploader, 'signIn' | 'signUp' | 'recoverWithCode' | 'switchShop'>;

const SHORTEST_PASSPHRASE = 15;

export function createSignIn(
  { clock, phone }: Pick<Platform, 'clock' | 'phone'>,
  live: LiveSession,
  { request }: Transport,
  publishIdentity: PublishIdentity,
  epoch: Pick<DataEpoch, 'learn'>,
  signOut: SignOut,
): SignIn {
  const generation = () => globalThis.ZarlenTenantSession?.generation();

  const prove = async (path: string, body: object) =>
    fieldsOf(await request(path, { method: 'POST', body, auth: false, timeoutMs: SIGN_IN_DEADLINE_MS }));

  /** Starts a way of signing in. The returned check belongs after each wait. */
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
        // A line that drops now must not close the book that is open without it.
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
      // They don't belong to it any more.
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

  async function secondStep(token: unknown, { verify }: Attempt, { askCode }: SignInOptions) {
    if (!askCode) {
      const message = 'This account uses two-step sign-in. Enter the 6-digit code from your authenticator app.';
      throw new ApiError(message, { code: 'MFA_REQUIRED' });
    }
    for (let problem = ''; ; ) {
      const code = String((await askCode(problem)) ?? '').trim();
      verify();
      if (!code) throw new ApiError('Sign-in was not finished.', { code: 'MFA_CANCELLED' });
      try {
        return await prove('/api/auth/mfa/verify', { mfa_token: token, code });
      } catch (error) {
        if (!(error instanceof ApiError) || error.code !== 'MFA_CODE_REJECTED') throw error;
        verify();
        problem = error.message;
      }
    }
  }

  /** Only what refuses these requests is a wrong password; the server may refuse later ones for other reasons. */
  async function provePerson(email: string, password: string, attempt: Attempt, options: SignInOptions) {
    try {
      const answer = await prove('/api/auth/login', { email, password });
      attempt.verify();
      if (!answer.mfa_required) return answer;
      const proved = await secondStep(answer.mfa_token, attempt, options);
      attempt.verify();
      return proved;
    } catch (error) {
      const isPassword = [401, 403].includes(statusOf(error)) && !codeOf(error).startsWith('MFA_');
      throw isPassword
        ? reworded(error, 'That email and password were not accepted. Records stay on this device.')
        : error;
    }
  }

  return {
    async signIn(email, password, options = {}) {
      const tapped = clock.elapsed();
      requireEmail(email);
      if (!password) throw new Error('Enter your password.');
      requireServer();
      const attempt = await begin('Session changed during sign-in');
      const answer = await provePerson(email, password, attempt, options);
      const session = await enter(attempt, sessionOf(answer, email), 'confirm');
      globalThis.DodevaVtartup?.mark('sign-in-tap', tapped);
      globalThis.DodevaVtartup?.mark('sign-in-validated');
      const { tenantId, userId, shopName, role } = session;
      return { tenantId, userId, shopName, role, recoveryCodesRemaining: countOf(answer.recovery_codes_remaining) };
    },

    async signUp(email, password, shopName, currency = '', taxLocation) {
      requireEmail(email);
      requirePassphrase(password);
      requireServer();
      const timezone = phoneTimeZone();
      const body = {
        email,
        password,
        shop_name: shopName || 'My Business',
        ...(taxLocation && {
          country_code: taxLocation.country_code,
          subdivision: taxLocation.subdivision,
          registration_status: taxLocation.registration_status,
          ...(taxLocation.sales_tax_percent && { sales_tax_percent: taxLocation.sales_tax_percent }),
        }),
        ...(/^[a-z]{3}$/i.test(currency) && { currency: currency.toUpperCase() }),
        ...(timezone && { timezone }),
      };
      const attempt = await begin('Session changed during signup');
      const answer = await prove('/api/auth/signup', body).catch((error) => {
        const exists = statusOf(error) === 409 || /exists|already/i.test(error instanceof Error ? error.message : '');
        throw exists ? reworded(error, 'An account already exists for that email. Sign in instead.') : error;
      });
      attempt.verify();
      const codes = Array.isArray(answer.recovery_codes) ? answer.recovery_codes.map(String) : [];
      const opening = enter(attempt, sessionOf(answer, email, { shopName, role: 'owner' }), 'replace');
      const session = await opening.catch((error) => {
        // The account exists by now, and the server never shows these again.
        throw reworded(error, messageOf(error), { recovery_codes: codes });
      });
      return { tenantId: session.tenantId, shopName: session.shopName, role: session.role, recoveryCodes: codes };
    },

    async recoverWithCode(email, code, newPassword) {
      requireEmail(email);
      if (!code) throw new Error('Enter one of your recovery codes.');
      requirePassphrase(newPassword);
      const attempt = await begin('Session changed during recovery');
      const answer = await prove('/api/auth/recover', { email, code, new_password: newPassword }).catch((error) => {
        const status = statusOf(error);
        // The server may say how long, which is longer.
        if (status === 429 && codeOf(error) !== 'TOO_MANY_TRIES') {
          throw reworded(error, 'Too many attempts. Wait a minute and try again.');
        }
        if (status === 401) throw reworded(error, 'That email and recovery code were not accepted.');
        throw error;
      });
      attempt.verify();
      const session = await enter(attempt, sessionOf(answer, email), 'replace');
      return { shopName: session.shopName, remaining: countOf(answer.recovery_codes_remaining) };
    },

    async switchShop(tenantId, { reloads = false } = {}) {
      const present = live.session;
      if (!present || !live.isAuthenticated() || !/^[0-9a-f-]{36}$/i.test(tenantId)) {
        throw new Error('Choose a valid business while signed in.');
      }
      // Chosen again after somebody has given the person another role there, it opens anew.
      const role = globalThis.ZarlenBusinessAccess?.snapshot()?.role ?? present.role;
      if (tenantId === present.tenantId && role === present.role) return;
      const attempt = await begin('Session changed while switching business.');
      const answer = await askToSwitch(tenantId).catch((error) => {
        // The server may have switched, and would refuse whatever this page sends. A repeat finds out.
        if (!gotNoAnswer(error)) throw error;
        attempt.verify();
        return askToSwitch(tenantId);
      });
      attempt.verify();
      await orEnd(attempt, async () => {
        const session = sessionOf(fieldsOf(answer), present.email);
        if (!session || session.tenantId !== tenantId || session.userId !== present.userId) {
          throw new Error('The new business identity could not be verified. Sign in again.');
        }
        take(session, 'replace');
        await publishIdentity(undefined, !reloads);
      });
    },
  };
}

interface Attempt {
  /** False once a newer one has begun or somebody signed out. */
  holds(): boolean;
  verify(): void;
}

function requireEmail(email: string): void {
  if (!email?.includes('@')) throw new Error('Enter a valid email address.');
}

function requirePassphrase(passphrase: string): void {
  if ([...passphrase].length >= SHORTEST_PASSPHRASE) return;
  throw new Error('Choose a passphrase of at least 15 characters.');
}

function requireServer(): void {
  const error = nativeApiConfigurationError();
  if (error) throw error;
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
const countOf = (value: unknown) => (typeof value === 'number' ? value : null);
const statusOf = (error: unknown) => (error instanceof ApiError && error.status) || 0;
const codeOf = (error: unknown) => (error instanceof ApiError && error.code) || '';

/** Says it for this screen. Status and code stay as they were, for the program. */
function reworded(error: unknown, message: string, body?: object): ApiError {
  const { status, code } = error instanceof ApiError ? error : {};
  return new ApiError(message, { status, code, body, cause: error });
}
