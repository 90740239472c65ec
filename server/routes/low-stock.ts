import { qtyToScaled } from '../../packages/database/offline/frame-amounts.ts';
import { defineRoutes, get } from '../http/route.ts';
import { PRODUCTS } from '../ledger/products.ts';

export default defineRoutes(
  /** The goods that are at their minimum or below. */
  get('/reports/lowstock', { apart: true }, (call) =>
    PRODUCTS.rows(call, { status: 'active' }).filter(
      ({ track_stock, stock_qty, min_stock }) => track_stock && qtyToScaled(stock_qty) <= qtyToScaled(min_stock),
    ),
  ),
);
