const CATEGORIES: ReadonlySet<string> = new Set([
  'accounts',
  'ai-entry',
  'auth',
  'backup',
  'bank-accounts',
  'bills',
  'cashbook',
  'customers',
  'dashboard',
  'employees',
  'expenses',
  'fixed-assets',
  'inventory',
  'invoices',
  'journal',
  'manufacturing',
  'parties',
  'payments',
  'payroll',
  'pos',
  'products',
  'purchases',
  'reports',
  'returns',
  'sales',
  'search',
  'services',
  'settings',
  'suppliers',
  'sync',
  'tax',
]);

/** Paths that name no record and are worth telling apart. */
const ENDPOINTS: ReadonlySet<string> = new Set([
  '/auth/login',
  '/auth/me',
  '/auth/mfa/verify',
  '/auth/logout',
  '/regulated-stock-access',
  '/sync/handshake',
  '/sync/status',
  '/sync/pull',
  '/sync/push',
  '/products',
  '/customers',
  '/locations',
  '/services',
  '/tax/rates',
  '/tax/location',
]);

/** What a path or a screen's address is about, in one of a few words, so that no id or search text is kept. */
export function timingCategory(path: unknown): string {
  const [category = ''] = withoutApi(path).replace(/^#?\//, '').split(/[/?#]/, 1);
  return CATEGORIES.has(category) ? category : 'other';
}

/** The path where it is a known one without an id, else its category. */
export function performanceEndpoint(path: unknown): string {
  const [endpoint = ''] = withoutApi(path).split(/[?#]/, 1);
  return ENDPOINTS.has(endpoint) ? endpoint : `/${timingCategory(endpoint)}/:operation`;
}

const withoutApi = (path: unknown) => (typeof path === 'string' ? path.replace(/^\/api\/(?:v1\/)?/, '/') : '');
