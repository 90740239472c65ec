import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { nextNumber } from '../document-numbers.ts';

/** The time that one person takes money at the till. Everybody has one open at most. */
export const openSession = ({ book, session }: Call): SqlRow | undefined =>
  book.get('SELECT * FROM server_cashier_sessions WHERE person_id = ? AND closed_at IS NULL', [session.personId]);

/** A cashier's session as pages read it. Where none is open, the fields are empty. */
export const tellSession = (row: SqlRow | undefined) => ({
  id: row?.id ?? null,
  session_no: row?.session_no ?? null,
  opened_at: row?.opened_at ?? null,
  closed_at: row?.closed_at ?? null,
});

/** Who has one open goes on with it. */
export function startSession(call: Call): SqlRow | undefined {
  if (!openSession(call)) {
    const [id, session_no] = [uuidv7(), nextNumber(call, 'TILL')];
    const opened_at = call.now.toISOString();
    insert(call.book, 'server_cashier_sessions', { id, session_no, person_id: call.session.personId, opened_at });
    recordChange(call, { entity: 'cashier_session', id, action: 'create' });
  }
  return openSession(call);
}

export function closeSession(call: Call, id: string): SqlRow | undefined {
  const find = () => call.book.get('SELECT * FROM server_cashier_sessions WHERE id = ?', [id]);
  const found = find();
  if (found?.person_id !== call.session.personId) refuse(404, 'SESSION_NOT_FOUND', 'There is no such cashier session.');
  if (found.closed_at) return found;
  const closed_at = call.now.toISOString();
  call.book.run('UPDATE server_cashier_sessions SET closed_at = ? WHERE id = ?', [closed_at, id]);
  recordChange(call, { entity: 'cashier_session', id, action: 'update', after: { closed_at } });
  return find();
}

/** Refuses money that would go into a till which isn't the person's own, or is closed. */
export function needSession(call: Call, id: string): void {
  if (openSession(call)?.id === id) return;
  refuse(409, 'SESSION_CLOSED', 'This cashier session is closed. Open one in POS and review the payment again.');
}

export const cashierSessionsMigration: Migration = {
  id: '2026-12-28 cashier sessions',
  sql: `
    CREATE TABLE server_cashier_sessions (
      id TEXT PRIMARY KEY,
      session_no TEXT NOT NULL,
      person_id TEXT NOT NULL,
      opened_at TEXT NOT NULL,
      closed_at TEXT
    );
    CREATE UNIQUE INDEX open_cashier_session ON server_cashier_sessions (person_id) WHERE closed_at IS NULL;`,
};
