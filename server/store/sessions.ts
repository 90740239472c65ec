import { randomUUID } from 'node:crypto';
import type { SqliteLike, SqlRow } from '../../packages/database/sqlite-like.ts';
import type { Migration } from './migrations.ts';
import { digestOf, newToken } from './secrets.ts';

/** A person who is signed in to one business. */
export interface Session {
  readonly id: string;
  readonly personId: string;
  readonly email: string;
  readonly tenantId: string;
  readonly role: string;
  /** A browser's token travels in a cookie that no script can read, the phone's as a bearer. */
  readonly carrier: 'cookie' | 'bearer';
  readonly platform: string;
  /** When the password was last proved. */
  readonly provedAt: Date;
  /** The two-step code that came with that proof may be typed once more for what the proof was asked for. */
  readonly provedStep: number | null;
  /** The token of this very call. */
  readonly token: string;
}

export interface NewSession {
  personId: string;
  tenantId: string;
  /** The phone application's platform; without it the session is a browser's. */
  platform: string | undefined;
  provedStep?: number | undefined;
}

export interface Sessions {
  start(session: NewSession, now: Date): Session;
  /** The session of a token, if it still holds: not ended, used in the last 30 days, its person still in the business. */
  find(token: string, now: Date): Session | undefined;
  /** Whose token it is, whether it still holds or not. */
  whose(token: string): { person: string; business: string } | undefined;
  /** Whether it still holds, in the same business. Asking doesn't count as using it. */
  holds(session: Pick<Session, 'id' | 'tenantId'>): boolean;
  end(session: Session): void;
  endAll(personId: string): void;
  /** Whom the token belonged to, if somebody has ended its session from elsewhere: whoever has the device may not go on with it. */
  endedFor(token: string): string | undefined;
  /** Gives the number that ended. */
  endOthers(session: Session, now: Date): number;
  list(personId: string, now: Date): { id: string; platform: string; lastUsedAt: Date }[];
  moveTo(session: Session, tenantId: string): void;
  proved(session: Session, now: Date, step: number | undefined): void;
}

/** A device that isn't used for so long is signed out. */
export const SIGNED_IN_DAYS = 30;
const IDLE_MS = SIGNED_IN_DAYS * 86_400_000;
const USE_NOTED_EVERY_MS = 60_000;

export const sessionsMigration: Migration = {
  id: '2026-12-26 sessions',
  sql: `
    CREATE TABLE sessions (
      token_digest TEXT PRIMARY KEY,
      id TEXT NOT NULL UNIQUE,
      person_id TEXT NOT NULL REFERENCES people (id) ON DELETE CASCADE,
      tenant_id TEXT NOT NULL,
      carrier TEXT NOT NULL,
      platform TEXT NOT NULL,
      last_used_at INTEGER NOT NULL,
      proved_at INTEGER NOT NULL,
      proved_step INTEGER
    ) WITHOUT ROWID;
    CREATE INDEX sessions_of_person ON sessions (person_id);`,
};

export const endedSessions: Migration = {
  id: '2027-01-01 sessions that were ended from elsewhere',
  sql: 'ALTER TABLE sessions ADD COLUMN is_ended INTEGER NOT NULL DEFAULT 0',
};

export function createSessions(file: SqliteLike): Sessions {
  const dropUnused = (now: Date) => file.run('DELETE FROM sessions WHERE last_used_at <= ?', [now.getTime() - IDLE_MS]);

  const find = (token: string, now: Date) => {
    const row = file.get(
      `SELECT s.*, p.email, m.role FROM sessions s
       JOIN people p ON p.id = s.person_id
       JOIN memberships m ON m.person_id = s.person_id AND m.tenant_id = s.tenant_id AND m.is_active = 1
       WHERE s.token_digest = ? AND s.last_used_at > ? AND s.is_ended = 0`,
      [digestOf(token), now.getTime() - IDLE_MS],
    );
    if (!row) return undefined;
    // Also when the clock was set back; the session would outlive its time otherwise.
    if (Math.abs(now.getTime() - Number(row.last_used_at)) >= USE_NOTED_EVERY_MS) {
      try {
        file.run('UPDATE sessions SET last_used_at = ? WHERE id = ?', [now.getTime(), String(row.id)]);
      } catch {
        // On a full disk the books can still be read and backed up.
      }
    }
    return sessionOf(row, token);
  };

  return {
    find,
    start({ personId, tenantId, platform, provedStep }, now) {
      const token = newToken();
      dropUnused(now);
      file.run('INSERT INTO sessions VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, 0)', [
        digestOf(token),
        randomUUID(),
        personId,
        tenantId,
        platform === undefined ? 'cookie' : 'bearer',
        platform ?? 'web',
        now.getTime(),
        now.getTime(),
        provedStep ?? null,
      ]);
      const session = find(token, now);
      if (!session) throw new Error('A session was started for somebody who is not in the business');
      return session;
    },
    whose(token) {
      const row = file.get('SELECT person_id, tenant_id FROM sessions WHERE token_digest = ?', [digestOf(token)]);
      return row && { person: String(row.person_id), business: String(row.tenant_id) };
    },
    holds: ({ id, tenantId }) =>
      file.get(
        `SELECT 1 FROM sessions s JOIN memberships m ON m.person_id = s.person_id AND m.tenant_id = s.tenant_id
         WHERE s.id = ? AND s.tenant_id = ? AND s.is_ended = 0 AND m.is_active = 1`,
        [id, tenantId],
      ) !== undefined,
    end: ({ id }) => file.run('DELETE FROM sessions WHERE id = ?', [id]),
    endAll: (personId) => file.run('UPDATE sessions SET is_ended = 1 WHERE person_id = ?', [personId]),
    endedFor(token) {
      const ended = file.get('SELECT person_id FROM sessions WHERE token_digest = ? AND is_ended = 1', [
        digestOf(token),
      ]);
      return ended && String(ended.person_id);
    },
    endOthers({ id, personId }, now) {
      dropUnused(now);
      return file.all(
        'UPDATE sessions SET is_ended = 1 WHERE person_id = ? AND id <> ? AND is_ended = 0 RETURNING id',
        [personId, id],
      ).length;
    },
    list(personId, now) {
      dropUnused(now);
      return file
        .all('SELECT * FROM sessions WHERE person_id = ? AND is_ended = 0 ORDER BY last_used_at DESC', [personId])
        .map((row) => ({
          id: String(row.id),
          platform: String(row.platform),
          lastUsedAt: new Date(Number(row.last_used_at)),
        }));
    },
    moveTo: ({ id }, tenantId) => file.run('UPDATE sessions SET tenant_id = ? WHERE id = ?', [tenantId, id]),
    proved: ({ id }, now, step) =>
      file.run('UPDATE sessions SET proved_at = ?, proved_step = ? WHERE id = ?', [now.getTime(), step ?? null, id]),
  };
}

const sessionOf = (row: SqlRow, token: string): Session => ({
  id: String(row.id),
  personId: String(row.person_id),
  email: String(row.email),
  tenantId: String(row.tenant_id),
  role: String(row.role),
  carrier: row.carrier === 'bearer' ? 'bearer' : 'cookie',
  platform: String(row.platform),
  provedAt: new Date(Number(row.proved_at)),
  provedStep: row.proved_step == null ? null : Number(row.proved_step),
  token,
});
