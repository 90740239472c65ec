/** The module that a business must use for a route's screen. Routes that aren't here are always there. */
export const MODULE_ROUTES: Readonly<Record<string, string>> = {
  '/pos': 'pos',
  '/inventory': 'inventory',
  '/low-stock': 'inventory',
  '/reorder': 'inventory',
  '/stock-adjustments': 'inventory',
  '/stock-transfers': 'inventory',
  '/purchases': 'purchasing',
  '/services': 'services',
  '/jobs': 'services',
  '/manufacturing': 'manufacturing',
  '/payroll': 'payroll',
  '/budgeting': 'advanced-accounting',
  '/recurring': 'advanced-accounting',
  '/fixed-assets': 'advanced-accounting',
  '/rentals': 'rental',
  '/contracts': 'rental',
  '/batches': 'pharmacy',
  '/expiry': 'pharmacy',
  '/tables': 'restaurant',
  '/menu': 'restaurant',
  '/orders': 'restaurant',
  '/kitchen': 'restaurant',
  '/job-cards': 'workshop',
  '/vehicles': 'workshop',
  '/projects': 'projects',
  '/calendar': 'appointments',
};

/** The path is taken as it is, without a query. */
export const moduleForRoute = (path: string): string | undefined =>
  Object.hasOwn(MODULE_ROUTES, path) ? MODULE_ROUTES[path] : undefined;
