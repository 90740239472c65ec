/*
 * Serves the list of reminders and three writes on it: one new reminder, a batch of them, and a
 * cancellation.
 */
import { defineRoutes, get, post } from '../http/route.ts';
import {
  cancelReminder,
  keepReminder,
  REMINDERS,
  reminder,
  reminders,
  remindersMigration,
} from '../ledger/reminders.ts';

/** What is to be sent to customers later, by hand. */

export const migrations = [remindersMigration];

/**
 * The bulk route puts each draft through the same keepReminder as a single post, and answers rows
 * in the order sent.
 */
export default defineRoutes(
  get('/reminders', { query: REMINDERS.query }, (call) => REMINDERS.page(call, call.query)),
  post('/reminders', { body: reminder }, (call) => keepReminder(call, call.body)),
  post('/reminders/bulk', { body: reminders }, (call) => ({
    rows: call.body.items.map((draft) => keepReminder(call, draft)),
  })),
  post('/reminders/:id/cancel', (call) => cancelReminder(call, call.params.id)),
);
