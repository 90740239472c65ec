import { qtyToScaled } from '../../packages/database/offline/frame-amounts.ts';
import { defineRoutes, get } from '../http/route.ts';
import { listProducts } from '../ledger/products.ts';

export default defineRoutes(
  /** The goods that are at their minimum or below. */
  get('/reports/lowstock', (call) =>
    listProducts(call).filter(
      ({ track_stock, stock_qty, min_stock }) => track_stock && qtyToScaled(stock_qty) <= qtyToScaled(min_stock),
    ),
  ),
);
