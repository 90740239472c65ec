import type { Platform } from '../../../platform/platform.ts';
import { ApiError } from '../../../shared/api-error.ts';
import type { Fields, SignInOptions } from '../../../shared/uploader.ts';
import { fieldsOf } from '../../answers/answer-reading.ts';
import type { Attempt } from './sessions.ts';
import { type RequestOptions, SIGN_IN_DEADLINE_MS, type Transport } from './transport.ts';

/** What a person shows to the server, to be let in. */
export interface Proofs {
  /** One request that carries its own proof, without a session. */
  prove(path: string, body: object): Promise<Fields>;
  /** Email and password, and the code of the second step where the account asks for one. */
  provePerson(email: string, password: string, attempt: Attempt, options: SignInOptions): Promise<Fields>;
}

/** Longer than a password takes on a bad line. */
const OVERTAKEN_MS = 6_000;
/** By then the server has noticed that nobody waits for the first request. */
const FORGOTTEN_MS = 250;

export function createProofs({ timers }: Pick<Platform, 'timers'>, { request }: Transport): Proofs {
  const prove = async (path: string, body: object, deadlines?: Pick<RequestOptions, 'beginsWithinMs' | 'timeoutMs'>) =>
    fieldsOf(await request(path, { method: 'POST', body, auth: false, timeoutMs: SIGN_IN_DEADLINE_MS, ...deadlines }));

  /**
   * While robots try passwords from hundreds of places, the server takes the last to come first. Whoever was overtaken comes anew, and
   * is the last.
   */
  async function provePassword(email: string, password: string, { verify }: Attempt): Promise<Fields> {
    const login = ['/api/auth/login', { email, password }] as const;
    try {
      return await prove(...login, { beginsWithinMs: OVERTAKEN_MS });
    } catch (error) {
      if (codeOf(error) !== 'REQUEST_TIMEOUT') throw error;
      await timers.wait(FORGOTTEN_MS);
      verify();
      return prove(...login, { timeoutMs: SIGN_IN_DEADLINE_MS - OVERTAKEN_MS - FORGOTTEN_MS });
    }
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
      const answer = await provePassword(email, password, attempt);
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

  return { prove: (path, body) => prove(path, body), provePerson };
}

export const statusOf = (error: unknown) => (error instanceof ApiError && error.status) || 0;
export const codeOf = (error: unknown) => (error instanceof ApiError && error.code) || '';

/** Says it for this screen. Status and code stay as they were, for the program. */
export function reworded(error: unknown, message: string, body?: object): ApiError {
  const { status, code } = error instanceof ApiError ? error : {};
  return new ApiError(message, { status, code, body, cause: error });
}
