import { randomInt } from 'node:crypto';
import { Secret, TOTP } from 'otpauth';
import type { SqliteLike } from '../../packages/database/sqlite-like.ts';
import { plainDigits } from '../../public/shared/search-text.ts';
import type { Migration } from './migrations.ts';
import { digestOf, newToken, type Secrets } from './secrets.ts';

/** What proved the second step: a code of the authenticator app, known by its time step, or a recovery code. */
export interface SecondProof {
  readonly step?: number;
  readonly recoveryCodesLeft?: number;
}

/** The codes of the authenticator app and the sheet of recovery codes. */
export interface SecondStep {
  /** When two-step sign-in was turned on; undefined while it is off. */
  enabledAt(personId: string): Date | undefined;
  /** A new secret for the app. Nothing changes until a code of it has been typed. */
  setUp(personId: string, email: string): { secret: string; otpauth_uri: string; issuer: string; account: string };
  /** True when the code fits the secret that was set up; two-step sign-in is then on. */
  enable(personId: string, code: string, now: Date): boolean;
  disable(personId: string): void;
  /**
   * Checks a code of either kind and spends it. A code of the app works once, except that of the time step `again`: the session
   * has just proved itself with it, and it may be typed once more for the change that needed the proof.
   */
  judge(personId: string, code: string, now: Date, again?: number | null): SecondProof | undefined;
  /** Spends a recovery code; undefined when it isn't on the sheet or was used. */
  spendRecoveryCode(personId: string, code: string): number | undefined;
  recoveryCodesLeft(personId: string): number;
  /** A new sheet; the old one is void. */
  newRecoveryCodes(personId: string): string[];
  voidRecoveryCodes(personId: string): void;
  /** A token that stands for an accepted password until the code has come. */
  ask(personId: string, now: Date): string;
  asked(token: string, now: Date): string | undefined;
  answered(token: string): void;
}

const ISSUER = 'Zarlen';
const CODES_ON_A_SHEET = 10;
const ANSWER_WITHIN_MS = 10 * 60_000;

/** The signs of a code, without those that are easily taken for others. */
const SIGNS = '0123456789ABCDEFGHJKMNPQRSTVWXYZ';

export const secondStepMigration: Migration = {
  id: '2026-12-26 second step',
  sql: `
    CREATE TABLE authenticators (
      person_id TEXT PRIMARY KEY REFERENCES people (id) ON DELETE CASCADE,
      pending_secret TEXT,
      secret TEXT,
      enabled_at INTEGER,
      last_step INTEGER NOT NULL DEFAULT 0
    ) WITHOUT ROWID;
    CREATE TABLE recovery_codes (
      person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
      code_digest TEXT NOT NULL,
      PRIMARY KEY (person_id, code_digest)
    ) WITHOUT ROWID;
    CREATE TABLE code_requests (
      token_digest TEXT PRIMARY KEY,
      person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
      ends_at INTEGER NOT NULL
    ) WITHOUT ROWID;`,
};

export function createSecondStep(file: SqliteLike, secrets: Secrets): SecondStep {
  const authenticator = (personId: string) =>
    file.get('SELECT * FROM authenticators WHERE person_id = ?', [personId]) ?? {};

  const stepOf = (sealed: unknown, code: string, now: Date, after: number | null) => {
    const token = plainDigits(code).replace(/\s/g, '');
    if (typeof sealed !== 'string' || !/^\d{6}$/.test(token)) return undefined;
    const app = new TOTP({ secret: Secret.fromBase32(secrets.open(sealed)) });
    const timestamp = now.getTime();
    const delta = app.validate({ token, timestamp, window: 1, afterCounter: after });
    return delta === null ? undefined : app.counter({ timestamp }) + delta;
  };

  const voidRecoveryCodes = (personId: string) =>
    file.run('DELETE FROM recovery_codes WHERE person_id = ?', [personId]);
  const recoveryCodesLeft = (personId: string) =>
    Number(file.get('SELECT count(*) AS n FROM recovery_codes WHERE person_id = ?', [personId])?.n);

  const spendRecoveryCode = (personId: string, code: string) => {
    const spent = file.get('DELETE FROM recovery_codes WHERE person_id = ? AND code_digest = ? RETURNING 1 AS found', [
      personId,
      codeDigest(personId, code),
    ]);
    return spent ? recoveryCodesLeft(personId) : undefined;
  };

  return {
    recoveryCodesLeft,
    spendRecoveryCode,
    enabledAt(personId) {
      const at = authenticator(personId).enabled_at;
      return at == null ? undefined : new Date(Number(at));
    },
    setUp(personId, email) {
      const secret = new Secret({ size: 20 });
      file.run(
        `INSERT INTO authenticators (person_id, pending_secret) VALUES (?, ?)
         ON CONFLICT DO UPDATE SET pending_secret = excluded.pending_secret`,
        [personId, secrets.seal(secret.base32)],
      );
      const app = new TOTP({ issuer: ISSUER, label: email, secret });
      return { secret: secret.base32, otpauth_uri: app.toString(), issuer: ISSUER, account: email };
    },
    enable(personId, code, now) {
      const step = stepOf(authenticator(personId).pending_secret, code, now, null);
      if (step === undefined) return false;
      file.run(
        `UPDATE authenticators SET secret = pending_secret, pending_secret = NULL, enabled_at = ?, last_step = ?
         WHERE person_id = ?`,
        [now.getTime(), step, personId],
      );
      return true;
    },
    disable: (personId) => file.run('DELETE FROM authenticators WHERE person_id = ?', [personId]),
    // Whole: two servers may get the same code at once.
    judge: (personId, code, now, again = null) =>
      file.transaction(() => {
        const { secret, last_step: last } = authenticator(personId);
        const newest = TOTP.counter({ timestamp: now.getTime() }) + 1;
        const used = Number(last ?? 0);
        // A later step was noted while the server's clock ran ahead. It would refuse every code until that time.
        const lastStep = used > newest ? 0 : used;
        const step = stepOf(secret, code, now, again === lastStep ? lastStep - 1 : lastStep);
        if (step !== undefined) {
          file.run('UPDATE authenticators SET last_step = ? WHERE person_id = ?', [step, personId]);
          return { step };
        }
        const left = spendRecoveryCode(personId, code);
        return left === undefined ? undefined : { recoveryCodesLeft: left };
      }),
    voidRecoveryCodes,
    newRecoveryCodes(personId) {
      const codes = Array.from({ length: CODES_ON_A_SHEET }, newRecoveryCode);
      file.transaction(() => {
        voidRecoveryCodes(personId);
        for (const code of codes) {
          file.run('INSERT INTO recovery_codes VALUES (?, ?)', [personId, codeDigest(personId, code)]);
        }
      });
      return codes;
    },
    ask(personId, now) {
      const token = newToken();
      file.run('DELETE FROM code_requests WHERE ends_at <= ?', [now.getTime()]);
      file.run('INSERT INTO code_requests VALUES (?, ?, ?)', [
        digestOf(token),
        personId,
        now.getTime() + ANSWER_WITHIN_MS,
      ]);
      return token;
    },
    asked(token, now) {
      const sql = 'SELECT person_id FROM code_requests WHERE token_digest = ? AND ends_at > ?';
      const row = file.get(sql, [digestOf(token), now.getTime()]);
      return row && String(row.person_id);
    },
    answered: (token) => file.run('DELETE FROM code_requests WHERE token_digest = ?', [digestOf(token)]),
  };
}

/** 16 signs in groups of four: too many to guess, also for somebody who has a copy of the digests. */
const newRecoveryCode = () =>
  Array.from({ length: 4 }, () => Array.from({ length: 4 }, () => SIGNS[randomInt(SIGNS.length)]).join('')).join('-');

function codeDigest(personId: string, code: string): string {
  const signs = plainDigits(code)
    .toUpperCase()
    .replace(/O/g, '0')
    .replace(/[IL]/g, '1')
    .replace(/[^0-9A-Z]/g, '');
  return digestOf(personId, signs);
}
