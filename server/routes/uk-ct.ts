import { defineRoutes, get } from '../http/route.ts';
import { ctContext } from '../ledger/uk/ct.ts';
import { needUK } from '../ledger/uk/evidence.ts';

/** What the editor of a company's Corporation Tax is drawn from. */
export default defineRoutes(
  get('/compliance/uk-ct/context', (call) => {
    needUK(call);
    return ctContext(call);
  }),
);
