/*
 * Answers /reports/lowstock with what lowStock finds.
 */
import { defineRoutes, get } from '../http/route.ts';
import { lowStock } from '../ledger/products.ts';

export default defineRoutes(get('/reports/lowstock', lowStock));
