/*
 * Makes the server calls for a person's account and the settings of their business, and keeps the
 * device's copies of the identity in step. Most calls go through `read`, which gives null when
 * nobody is signed in, or `act`, which throws then. `readQuietly` wraps `read` and turns a failure
 * into a warning and null. A new business name or time zone ends in `renewIdentity`, which updates
 * the page's globals, the session storage and the kept identity.
 */
import { isRecord } from '../../../../packages/shared/record.ts';
import type { Platform } from '../../../platform/platform.ts';
import { listen, send } from '../../../shared/events.ts';
import { messageOf } from '../../../shared/reason-of.ts';
import { sessionKeys } from '../../../shared/storage-keys.ts';
import type { TenantIdentity } from '../../../shared/tenant-identity.ts';
import type { Fields, Uploader } from '../../../shared/uploader.ts';
import { fieldsOf } from '../../answers/answer-reading.ts';
import { notifySettingsSave } from '../../api/settings-save-notice.ts';
import { renewKept } from '../offline-identity.ts';
import type { LiveSession } from './session.ts';
import type { Transport } from './transport.ts';

/** What signed-in people do with their own account, and the settings of their business. */
export type Account = Pick<
  Uploader,
  | 'liveSessions'
  | 'endOtherSessions'
  | 'mfaStatus'
  | 'mfaSetup'
  | 'mfaEnable'
  | 'mfaDisable'
  | 'setBusinessTimeZone'
  | 'followTimeZone'
  | 'saveSettings'
  | 'recoveryCodesRemaining'
  | 'newRecoveryCodes'
  | 'fetchSettings'
  | 'ping'
>;

export function createAccount(
  { network, page, storage }: Pick<Platform, 'network' | 'page' | 'storage'>,
  live: LiveSession,
  { request }: Transport,
): Account {
  // Null stands for no session as well as for an answer that isn't a record. A failed request
  // still rejects.
  async function read(path: string): Promise<Fields | null> {
    if (!live.isAuthenticated()) return null;
    const answer = await request(path);
    return isRecord(answer) ? answer : null;
  }

  // Throws without a session, so that an action that wasn't sent can't pass for one that was. With
  // no `body` the option is left out altogether.
  async function act(path: string, body?: object): Promise<Fields> {
    if (!live.isAuthenticated()) throw new Error('Sign in first.');
    return fieldsOf(await request(path, { method: 'POST', ...(body && { body }) }));
  }

  /** For reads whose caller goes on with what it knows. */
  async function readQuietly(path: string, what: string): Promise<Fields | null> {
    try {
      // The `await` is needed here: a bare returned promise would reject outside this `try`, and
      // the caller would get the error.
      return await read(path);
    } catch (error) {
      console.warn(`[sync] could not read ${what}:`, messageOf(error));
      return null;
    }
  }

  listen(page, 'zarlen:business-settings', ({ business_name: businessName }) => {
    // An empty or missing name is ignored, so it can't wipe the one that is known.
    if (typeof businessName === 'string' && businessName) renewIdentity({ businessName });
  });

  return {
    async liveSessions() {
      if (!live.isAuthenticated()) return null;
      // Null means not signed in; an empty list means that the server named no sessions.
      return listOf((await read('/api/auth/sessions'))?.sessions).filter(isRecord);
    },
    // An answer without `ended` counts as 0.
    endOtherSessions: async () => Number((await act('/api/auth/sessions/end-others', {})).ended ?? 0),
    mfaStatus: () => read('/api/auth/mfa'),
    mfaSetup: () => act('/api/auth/mfa/setup', {}),
    mfaEnable: async (code) => codesOf(await act('/api/auth/mfa/enable', { code: typed(code) })),
    mfaDisable: (code) => act('/api/auth/mfa/disable', { code: typed(code) }),
    // Shares its path with `recoveryCodesRemaining`: this POST brings codes, the plain read there
    // brings their number.
    newRecoveryCodes: async () => codesOf(await act('/api/auth/recovery-codes')),

    async recoveryCodesRemaining() {
      // Null means unknown. A real 0 passes the test and stays 0, so callers can tell "none left"
      // from "could not ask".
      const remaining = (await readQuietly('/api/auth/recovery-codes', 'the recovery codes'))?.remaining;
      return typeof remaining === 'number' ? remaining : null;
    },

    fetchSettings: () => readQuietly('/api/settings', 'business settings'),

    async saveSettings(values) {
      if (!live.isAuthenticated()) return false;
      // Announced before the request. The notice it returns goes along with "saved" or "failed",
      // which ties the outcome to this save.
      const notice = notifySettingsSave(page, 'saving', values);
      try {
        await request('/api/settings', { method: 'PUT', body: values });
        notifySettingsSave(page, 'saved', values, notice);
        return true;
      } catch (error) {
        notifySettingsSave(page, 'failed', values, notice);
        console.warn('[sync] could not save business settings:', messageOf(error));
        return false;
      }
    },

    async setBusinessTimeZone() {
      const zone = phoneTimeZone();
      if (!zone) throw new Error('This phone does not report a time zone.');
      if (!live.isAuthenticated()) throw new Error('Sign in and connect to change the business time zone.');
      const answer = await request('/api/settings/timezone', { method: 'PUT', body: { timezone: zone } });
      const { timezone, today } = fieldsOf(answer);
      // Nothing on the device changes until the server has named a zone, and it is the server's
      // zone that is kept, not the one sent.
      if (typeof timezone !== 'string') throw new Error('The server did not confirm the time zone.');
      // Comes before the event, so that listeners who look at the identity find the new zone.
      renewIdentity({ timezone });
      const confirmed = { timezone, today: String(today) };
      send(page, 'zarlen:business-time-zone', confirmed);
      return confirmed;
    },

    followTimeZone: (timezone) => renewIdentity({ timezone }),

    async ping() {
      try {
        // Fetches directly instead of through the transport, so it needs neither a session nor an
        // open business. An error status gives false, as does a failed connection.
        return (await network.fetch(globalThis.__zarlenApiUrl?.('/healthz') ?? '/healthz')).ok;
      } catch {
        return false;
      }
    },
  };

  /** The business day follows the zone of these copies at once, and papers the name. */
  function renewIdentity(changed: Partial<Pick<TenantIdentity, 'timezone' | 'businessName'>>): void {
    // Changes the objects in place, so code that already holds one sees the new values. Either may
    // be absent.
    for (const copy of [globalThis.__ZARLEN_ME__, globalThis.__ZARLEN_AUTH_CONTEXT])
      if (copy) Object.assign(copy, changed);
    const kept = storage.session.readJson(sessionKeys.identity);
    // Merges into what is stored, so the other fields survive. If no identity is stored, none is
    // created.
    if (isRecord(kept)) storage.session.write(sessionKeys.identity, JSON.stringify({ ...kept, ...changed }));
    renewKept({ storage }, changed);
  }
}

/** The device's IANA time zone; empty when it names none in a form that the server could know. */
export function phoneTimeZone(): string {
  try {
    const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
    // A letter, then up to 63 more characters: "Asia/Karachi" passes, while an offset such as
    // "+05:00" gives the empty string.
    return /^[A-Za-z][A-Za-z0-9_+\-/]{0,63}$/.test(timeZone) ? timeZone : '';
  } catch {
    return '';
  }
}

/**
 * Codes are often pasted with spaces around them: " 123456 " becomes "123456". A missing code
 * becomes the empty string.
 */
const typed = (code: string) => String(code ?? '').trim();
const codesOf = ({ recovery_codes }: Fields) => listOf(recovery_codes).map(String);

/**
 * Lets callers filter and map at once, whatever the server sent; anything but an array becomes an
 * empty list.
 */
function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
