/*
 * Serves the reorder list, which reorderList makes from the call.
 */
import { defineRoutes, get } from '../http/route.ts';
import { reorderList } from '../ledger/stock/reorder.ts';

export default defineRoutes(get('/reorder', reorderList));
