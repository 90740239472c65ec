import { enabledModules } from '../business/modules.ts';
import { defineRoutes, get } from '../http/route.ts';

export default defineRoutes(
  // Medicines are sold by lot and expiry, which only the server knows for certain.
  get('/regulated-stock-access', { who: 'session' }, ({ book }) => ({
    regulated_stock_requires_connection: enabledModules(book).includes('pharmacy'),
  })),
);
