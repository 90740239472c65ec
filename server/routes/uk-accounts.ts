/*
 * Gives the accounts editor its context, its catalogue and its sources, the last two for one
 * period. The handlers call `needUK` before they read anything.
 */
import { id, oneOf, record } from '../http/read.ts';
import { defineRoutes, get } from '../http/route.ts';
import { accountsCatalogue, accountsContext, accountsSources } from '../ledger/uk/accounts.ts';
import { needUK } from '../ledger/uk/evidence.ts';

/** What the editor of a company's statutory accounts is drawn from. */
export default defineRoutes(
  get('/compliance/uk-accounts/context', (call) => {
    needUK(call);
    return accountsContext(call);
  }),
  get(
    '/compliance/uk-accounts/catalogue',
    { query: record({ period_id: id, early_adoption: oneOf('true', 'false') }) },
    (call) => {
      needUK(call);
      // The query holds text, and 'false' as text would be truthy, so it is compared to get a real
      // boolean.
      return accountsCatalogue(call, call.query.period_id, call.query.early_adoption === 'true');
    },
  ),
  get('/compliance/uk-accounts/sources', { query: record({ period_id: id }) }, (call) => {
    needUK(call);
    return accountsSources(call, call.query.period_id);
  }),
);
