/*
 * Clears the books of a business once the request repeats the confirmation text shared with the
 * pages.
 */
import { RESET_CONFIRMATION } from '../../public/shared/reset-confirmation.ts';
import { record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, post } from '../http/route.ts';
import { resetBooks } from '../ledger/backup/reset.ts';

/** What concerns a business as a whole. */
export default defineRoutes(
  post('/tenant/reset', { stepUp: true, body: record({ confirm: text(100) }) }, (call) => {
    // The comparison is exact, capitals included. `refuse` throws, so `resetBooks` isn't reached
    // without a match.
    if (call.body.confirm !== RESET_CONFIRMATION) {
      refuse(422, 'CONFIRMATION_REQUIRED', 'The request to clear the books was not confirmed. Nothing was cleared.');
    }
    return resetBooks(call);
  }),
);
