/*
 * Turns what a person enters, or the choice of another business, into the page's live session.
 * Input is checked first, so a refused entry starts no attempt. Then the attempt begins, which
 * waits for a sign-out on its way, and the server is asked. `enter` or `goOver` puts the answer
 * into `live` and publishes the identity. The attempt counter is kept in `live`, so the four ways
 * overtake one another. Neither `enter` nor `goOver` checks the attempt before taking the session,
 * so it must be verified after the last wait ahead of them.
 */
import type { Platform } from '../../../platform/platform.ts';
import { gotNoAnswer } from '../../../shared/api-error.ts';
import { isLongPassphrase, PASSPHRASE_TOO_SHORT } from '../../../shared/passphrase.ts';
import { messageOf } from '../../../shared/reason-of.ts';
import type { Uploader } from '../../../shared/uploader.ts';
import { fieldsOf } from '../../answers/answer-reading.ts';
import { phoneTimeZone } from './account.ts';
import type { DataEpoch } from './epoch.ts';
import { codeOf, createProofs, reworded, statusOf } from './proofs.ts';
import type { PublishIdentity } from './publish.ts';
import type { LiveSession } from './session.ts';
import { createSessions } from './sessions.ts';
import type { SignOut } from './sign-out.ts';
import { nativeApiConfigurationError, type Transport } from './transport.ts';

/** The ways to a new session. Only the newest attempt may take one, and nothing is lost before the server accepted. */
export type SignIn = Pick<Uploader, 'signIn' | 'signUp' | 'recoverWithCode' | 'switchShop'>;

export function createSignIn(
  platform: Pick<Platform, 'clock' | 'phone' | 'timers'>,
  live: LiveSession,
  transport: Transport,
  publishIdentity: PublishIdentity,
  epoch: Pick<DataEpoch, 'learn'>,
  signOut: SignOut,
): SignIn {
  const { clock } = platform;
  const proofs = createProofs(platform, transport);
  const sessions = createSessions(platform, live, transport, { publishIdentity, epoch, signOut });

  return {
    async signIn(email, password, options = {}) {
      // Read before the checks and waits, so the mark counts from the tap and includes the wait
      // for a sign-out. A sign-in that fails leaves no mark.
      const tapped = clock.elapsed();
      requireEmail(email);
      if (!password) throw new Error('Enter your password.');
      requireServer();
      const attempt = await sessions.begin('Session changed during sign-in');
      const answer = await proofs.provePerson(email, password, attempt, options);
      // `confirm` leaves the session epoch alone when user, business and role are unchanged, so an
      // upload under way goes on. The result can be for another business than the answer was:
      // `enter` goes back to the one open on this page if it is the same person's and the server
      // agrees.
      const session = await sessions.enter(attempt, sessions.sessionOf(answer, email), 'confirm');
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
      // What is missing is left out instead of being sent empty: `eur` goes up as `EUR`, while an
      // empty currency or `euro` sends none.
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
      const attempt = await sessions.begin('Session changed during signup');
      const answer = await proofs.prove('/api/auth/signup', body).catch((error) => {
        // The wording counts as well as the status: a message with `already` in it is taken for an
        // existing account even without a 409.
        const exists = statusOf(error) === 409 || /exists|already/i.test(error instanceof Error ? error.message : '');
        throw exists ? reworded(error, 'An account already exists for that email. Sign in instead.') : error;
      });
      attempt.verify();
      const codes = Array.isArray(answer.recovery_codes) ? answer.recovery_codes.map(String) : [];
      const opening = sessions.enter(
        attempt,
        sessions.sessionOf(answer, email, { shopName, role: 'owner' }),
        'replace',
      );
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
      const attempt = await sessions.begin('Session changed during recovery');
      const answer = await proofs
        .prove('/api/auth/recover', { email, code, new_password: newPassword })
        .catch((error) => {
          // A 429 with `TOO_MANY_TRIES` fits neither case below and reaches the caller unchanged.
          const status = statusOf(error);
          // `TOO_MANY_TRIES` says by itself how long to wait, which is more than a minute.
          if (status === 429 && codeOf(error) !== 'TOO_MANY_TRIES') {
            throw reworded(error, 'Too many attempts. Wait a minute and try again.');
          }
          if (status === 401) throw reworded(error, 'That email and recovery code were not accepted.');
          throw error;
        });
      attempt.verify();
      // `replace` raises the session epoch even for the same person, so uploads begun before the
      // recovery are no longer current.
      const session = await sessions.enter(attempt, sessions.sessionOf(answer, email), 'replace');
      return { shopName: session.shopName, remaining: countOf(answer.recovery_codes_remaining) };
    },

    async switchShop(tenantId, { reloads = false } = {}) {
      const present = live.session;
      if (!present || !live.isAuthenticated() || !/^[0-9a-f-]{36}$/i.test(tenantId)) {
        throw new Error('Choose a valid business while signed in.');
      }
      // Chosen again after somebody has given the person another role there, it opens anew.
      const role = globalThis.ZarlenBusinessAccess?.snapshot()?.role ?? present.role;
      // Returns before an attempt begins, so choosing the present business again doesn't overtake
      // a sign-in under way.
      if (tenantId === present.tenantId && role === present.role) return;
      const attempt = await sessions.begin('Session changed while switching business.');
      const answer = await sessions.askToSwitch(tenantId).catch((error) => {
        // The server may have switched, and would refuse whatever this page sends. A repeat finds out.
        if (!gotNoAnswer(error)) throw error;
        // Somebody else may have signed in during the wait, and the repeat would switch that
        // session instead. There is only one repeat: if it fails too, its error goes to the caller
        // and the present session stays.
        attempt.verify();
        return sessions.askToSwitch(tenantId);
      });
      attempt.verify();
      // From here on a failure costs the session: when the answer is for another business or user
      // than expected, the page is left signed out, unless a newer attempt has begun.
      await sessions.goOver(attempt, fieldsOf(answer), { from: present, tenantId, isShown: !reloads });
    },
  };
}

function requireEmail(email: string): void {
  if (!email?.includes('@')) throw new Error('Enter a valid email address.');
}

function requirePassphrase(passphrase: string): void {
  if (!isLongPassphrase(passphrase)) throw new Error(PASSPHRASE_TOO_SHORT);
}

function requireServer(): void {
  const error = nativeApiConfigurationError();
  if (error) throw error;
}

/**
 * Zero stays 0, while null says that the answer held no number; a text such as `3` in quotes gives
 * null too.
 */
const countOf = (value: unknown) => (typeof value === 'number' ? value : null);
