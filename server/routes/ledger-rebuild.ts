/*
 * Runs checkLines on a post to /ledger/rebuild, without declaring a body.
 */
import { defineRoutes, post } from '../http/route.ts';
import { checkLines } from '../ledger/accounts/line-check.ts';

export default defineRoutes(post('/ledger/rebuild', {}, checkLines));
