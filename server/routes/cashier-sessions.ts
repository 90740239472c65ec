import { optional, record, text } from '../http/read.ts';
import { defineRoutes, get, post } from '../http/route.ts';
import { takingsOf } from '../ledger/restaurant/settle-order.ts';
import { needExpected } from '../ledger/sales/billing.ts';
import {
  cashierSessionsMigration,
  closeSession,
  openSession,
  startSession,
  tellSession,
} from '../ledger/sales/cashier-sessions.ts';

/** When somebody takes money at the till. */

/** The cash that the page has told them to count. Earlier releases don't send it. */
const SEEN = record({ cash_minor: optional(text(20)) });

export const migrations = [cashierSessionsMigration];

export default defineRoutes(
  get('/cashier-sessions/current', (call) => {
    const session = openSession(call);
    return { ...tellSession(session), ...(session && takingsOf(call, session.id)) };
  }),
  post('/cashier-sessions', (call) => tellSession(startSession(call))),
  post('/cashier-sessions/:id/close', { body: optional(SEEN) }, (call) => {
    const { id } = call.params;
    const session = openSession(call);
    const counted = call.body?.cash_minor;
    // The same person may take money at another till, too, after this one has shown what to count.
    if (session?.id === id && counted !== undefined) {
      needExpected(call, String(session.session_no), Number(takingsOf(call, id).cash_minor), Number(counted));
    }
    return tellSession(closeSession(call, id));
  }),
);
