import { defineRoutes, get, post } from '../http/route.ts';
import { takingsOf } from '../ledger/restaurant/settle-order.ts';
import {
  cashierSessionsMigration,
  closeSession,
  openSession,
  startSession,
  tellSession,
} from '../ledger/sales/cashier-sessions.ts';

/** When somebody takes money at the till. */

export const migrations = [cashierSessionsMigration];

export default defineRoutes(
  get('/cashier-sessions/current', (call) => {
    const session = openSession(call);
    return { ...tellSession(session), ...(session && takingsOf(call, session.id)) };
  }),
  post('/cashier-sessions', (call) => tellSession(startSession(call))),
  post('/cashier-sessions/:id/close', (call) => tellSession(closeSession(call, call.params.id))),
);
