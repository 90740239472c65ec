/*
 * Takes in reminders that a person wrote, stores them with their amount in minor units, and
 * cancels them without deleting the row. Creating and cancelling follow the same path: look at
 * what is stored, write only if something is new, record that change, then read the row back as
 * the answer. A repeated call therefore gets an answer of the same form without a second entry in
 * the change record. The list order, the answers and both calls all rest on the one table that the
 * migration at the end creates.
 */
import { insert } from '../../packages/database/insert.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import type { ReadAs } from '../../public/services/answers/answer-reading.ts';
import type { Reminder } from '../../public/services/messages/reminder-contract.ts';
import { recordChange } from '../business/audit.ts';
import { listOf } from '../http/list.ts';
import { id, instant, list, oneOf, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import type { Call } from '../http/route.ts';
import type { Migration } from '../store/migrations.ts';
import { amount, majorText, minorOf } from './amounts.ts';
import type { LedgerCall } from './feed.ts';
import { readParty } from './parties.ts';
import { askedBefore } from './versions.ts';

/** Messages to customers that somebody has written and will send by hand. The server sends none. */

const MOST_AT_ONCE = 50;

/**
 * The status isn't read from the caller: keepReminder sets it to 'scheduled' itself. Except for id
 * and amount, the names here are also column names, because the draft is spread into the insert.
 */
export const reminder = record({
  id,
  party_id: id,
  document_id: optional(id),
  channel: oneOf('whatsapp', 'sms', 'share', 'copy'),
  template: text(2000, { min: 1 }),
  amount,
  scheduled_at: instant,
});

export const reminders = record({ items: list(reminder, { min: 1, max: MOST_AT_ONCE }) });

/** Reminders that wait, the next one first; then what became of the others, the latest first. */
export const REMINDERS = listOf(
  'server_reminders',
  { order: "r.status <> 'scheduled', iif(r.status = 'scheduled', r.scheduled_at, ''), r.rowid DESC" },
  (call) => (row) => tellReminder(call, row),
);

/**
 * The id comes with the draft, so that a request sent twice can be recognised. When askedBefore
 * says yes, nothing is checked or written again and the stored reminder is the answer.
 */
export function keepReminder(call: Call, draft: ReturnType<typeof reminder>) {
  const { id: reminderId, amount: asked, ...terms } = draft;
  if (!askedBefore(call, reminderId, draft)) {
    const { display_name } = readParty(call, draft.party_id, 'customer');
    const amount_minor = minorOf(call, asked);
    // The table puts no limit on amount_minor, so zero or less has to be stopped before the
    // insert.
    if (amount_minor <= 0) refuse(422, 'INVALID_AMOUNT', 'Enter an amount greater than zero.');
    insert(call.book, 'server_reminders', {
      ...terms,
      id: reminderId,
      document_id: terms.document_id ?? null,
      amount_minor,
      status: 'scheduled',
      created_at: call.now.toISOString(),
      created_by: call.session.personId,
    });
    recordChange(call, { entity: 'reminder', id: reminderId, action: 'create', reference: String(display_name) });
  }
  return readReminder(call, reminderId);
}

export function cancelReminder(call: Call, reminderId: string) {
  const { party_id, status } = readReminder(call, reminderId);
  if (status !== 'cancelled') {
    // A second cancellation doesn't get this far, so cancelled_at keeps the time of the first.
    call.book.run("UPDATE server_reminders SET status = 'cancelled', cancelled_at = ? WHERE id = ?", [
      call.now.toISOString(),
      reminderId,
    ]);
    const reference = String(readParty(call, String(party_id)).display_name);
    recordChange(call, {
      entity: 'reminder',
      id: reminderId,
      action: 'update',
      reference,
      after: { status: 'cancelled' },
    });
  }
  return readReminder(call, reminderId);
}

function readReminder(call: Call, reminderId: string) {
  const row = REMINDERS.find(call, reminderId);
  return row ? tellReminder(call, row) : refuse(404, 'REMINDER_NOT_FOUND', 'There is no such reminder.');
}

/**
 * The row holds no currency: the amount is told in major units with the tenant's currency beside
 * it. Who wrote the reminder and when stays out of the answer.
 */
const tellReminder = (call: LedgerCall, row: SqlRow): ReadAs<Reminder> => ({
  id: row.id,
  party_id: row.party_id,
  document_id: row.document_id,
  channel: row.channel,
  template: row.template,
  amount: majorText(call, String(row.amount_minor)),
  currency: call.tenant.currency,
  scheduled_at: row.scheduled_at,
  status: row.status,
  cancelled_at: row.cancelled_at,
});

/**
 * Only cancelReminder fills cancelled_at. Which channels may stand in a row is decided by the
 * reader above, not by the table.
 */
export const remindersMigration: Migration = {
  id: '2026-12-27 reminders',
  sql: `
    CREATE TABLE server_reminders (
      id TEXT PRIMARY KEY,
      party_id TEXT NOT NULL,
      document_id TEXT,
      channel TEXT NOT NULL,
      template TEXT NOT NULL,
      amount_minor INTEGER NOT NULL,
      scheduled_at TEXT NOT NULL,
      status TEXT NOT NULL,
      cancelled_at TEXT,
      created_at TEXT NOT NULL,
      created_by TEXT NOT NULL
    );`,
};
