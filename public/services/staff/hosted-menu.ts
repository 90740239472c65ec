import type { IconName } from '../../core/icons.ts';
import { moduleForRoute } from '../module-routes.ts';

/** The menu of the hosted front end, and what of it a role and a business get to see. */

interface Entry {
  readonly path: string;
  readonly label: string;
  readonly icon: IconName;
  /** The first request of the page, and the permission that the server asks for it. */
  readonly needs?: readonly [method: 'GET' | 'POST', path: string, permission: string];
}

export const NAV: readonly Entry[] = [
  { path: '/pos', label: 'POS', icon: 'receipt', needs: ['POST', '/pos/checkout', 'pos.use'] },
  { path: '/dashboard', label: 'Dashboard', icon: 'dashboard', needs: ['GET', '/reports/summary', 'report.view'] },
  { path: '/sales', label: 'Sales & Orders', icon: 'receipt', needs: ['GET', '/sales', 'invoice.view'] },
  { path: '/invoicing', label: 'Invoices', icon: 'file', needs: ['GET', '/invoices', 'invoice.view'] },
  { path: '/purchases', label: 'Purchases & Bills', icon: 'truck', needs: ['GET', '/purchases', 'purchase.view'] },
  { path: '/bills', label: 'Bills', icon: 'file', needs: ['GET', '/bills', 'bill.view'] },
  { path: '/expenses', label: 'Expenses', icon: 'out', needs: ['GET', '/expenses', 'expense.view'] },
  { path: '/budgeting', label: 'Budgeting', icon: 'chart', needs: ['GET', '/budgets', 'report.view'] },
  { path: '/recurring', label: 'Recurring Schedules', icon: 'refresh', needs: ['GET', '/recurring', 'report.view'] },
  { path: '/returns', label: 'Returns', icon: 'restore', needs: ['GET', '/returns', 'invoice.view'] },
  { path: '/reorder', label: 'Reorder', icon: 'refresh', needs: ['POST', '/purchase-orders', 'purchase.create'] },
  { path: '/inventory', label: 'Inventory', icon: 'box', needs: ['GET', '/products', 'invoice.view'] },
  {
    path: '/stock-adjustments',
    label: 'Stock Adjustments',
    icon: 'adjust',
    needs: ['GET', '/stock-adjustments', 'inventory.view'],
  },
  { path: '/low-stock', label: 'Low Stock', icon: 'alert', needs: ['GET', '/reports/lowstock', 'report.view'] },
  { path: '/services', label: 'Services', icon: 'box', needs: ['GET', '/services', 'service.view'] },
  { path: '/cashbook', label: 'Cash & Registers', icon: 'wallet', needs: ['GET', '/bank-accounts', 'payment.create'] },
  {
    path: '/reconciliation',
    label: 'Reconciliation',
    icon: 'scale',
    needs: ['GET', '/bank-accounts', 'payment.create'],
  },
  { path: '/accounts', label: 'Chart of Accounts', icon: 'book', needs: ['GET', '/accounts', 'report.view'] },
  { path: '/fixed-assets', label: 'Fixed Asset Register', icon: 'box', needs: ['GET', '/fixed-assets', 'report.view'] },
  { path: '/journal', label: 'Journal', icon: 'edit', needs: ['GET', '/journal', 'report.view'] },
  {
    path: '/ledger',
    label: 'Financial Statements',
    icon: 'scale',
    needs: ['GET', '/ledger/trial-balance', 'report.view'],
  },
  { path: '/customers', label: 'Customers', icon: 'users', needs: ['GET', '/customers', 'customer.view'] },
  { path: '/suppliers', label: 'Suppliers', icon: 'truck', needs: ['GET', '/suppliers', 'supplier.view'] },
  { path: '/reports', label: 'Reports', icon: 'chart', needs: ['GET', '/reports/summary', 'report.view'] },
  { path: '/audit-logs', label: 'Audit Log', icon: 'box', needs: ['GET', '/audit-logs', 'report.view'] },
  { path: '/users', label: 'Users & Roles', icon: 'shield', needs: ['GET', '/users', 'user.manage'] },
  {
    path: '/manufacturing',
    label: 'Manufacturing & MRP',
    icon: 'box',
    needs: ['GET', '/production-orders', 'manufacturing.view'],
  },
  { path: '/payroll', label: 'Payroll', icon: 'users', needs: ['GET', '/payroll/summary', 'payroll.view'] },
  { path: '/settings', label: 'Settings', icon: 'cog' },
];

/** Never for those who stand at the counter, whatever else their rights say. */
export const CASHIER_RESTRICTED_PATHS: ReadonlySet<string> = new Set([
  '/users',
  '/settings',
  '/accounts',
  '/fixed-assets',
  '/journal',
  '/ledger',
  '/reconciliation',
  '/reports',
  '/audit-logs',
  '/budgeting',
]);

/** In the bottom bar of a phone. The entry without a label is the button for a new sale. */
const TILL_BAR: readonly Entry[] = [
  { path: '/pos', label: 'POS', icon: 'receipt' },
  { path: '/sales/new', label: '', icon: 'plus' },
  { path: '/cashbook', label: 'Registers', icon: 'wallet' },
  { path: '/inventory', label: 'Stock', icon: 'box' },
];
const OFFICE_BAR: readonly Entry[] = [
  { path: '/dashboard', label: 'Home', icon: 'dashboard' },
  { path: '/pos', label: 'POS', icon: 'receipt' },
  { path: '/sales/new', label: '', icon: 'plus' },
  { path: '/reorder', label: 'Reorder', icon: 'refresh' },
  { path: '/ledger', label: 'Books', icon: 'scale' },
];

/** While the shell draws the page, nothing of the hosted front end may. */
export const shellOwnsPage = () => globalThis.DodevaVhell?.owns === true;

export function worksAtCounter(): boolean {
  const role = globalThis.__ZARLEN_ME__?.role;
  return role === 'cashier' || role === 'clerk';
}

export const isClosedToCounter = (path: string) => worksAtCounter() && CASHIER_RESTRICTED_PATHS.has(path);

/** Whether this version of Zarlen has the page. What it lacks is offered nowhere. */
export const hasScreen = (path: string): boolean => Object.hasOwn(globalThis.ZarlenModules?.routes ?? {}, path);

export function firstPage(): string {
  if (worksAtCounter()) return '#/pos';
  const home = hasScreen('/dashboard') ? undefined : offeredEntries()[0];
  return `#${home?.path ?? '/dashboard'}`;
}

/** Whether the business uses the module of the page. As long as nobody knows, it does. */
export function routeIsEnabled(path: string): boolean {
  const module = moduleForRoute(path);
  const modules: unknown = globalThis.__ZARLEN_ME__?.modules;
  return !module || !Array.isArray(modules) || modules.map(String).includes(module);
}

/** Whether the role may make the request on which the page stands. A slow policy never empties the menu. */
export function roleMayOpen(path: string): boolean {
  const { needs } = NAV.find((entry) => entry.path === path) ?? {};
  const access = globalThis.ZarlenBusinessAccess;
  const policy = access?.snapshot();
  if (!needs || !access || !policy) return true;
  const [method, request, permission] = needs;
  return access.may(method, request) && (policy.permissions?.includes(permission) ?? true);
}

export const offeredEntries = () =>
  NAV.filter(({ path }) => hasScreen(path) && routeIsEnabled(path) && !isClosedToCounter(path) && roleMayOpen(path));

/** Nobody needs a bar for the one page that there is. */
export function bottomEntries(): readonly Entry[] {
  const entries = (worksAtCounter() ? TILL_BAR : OFFICE_BAR).filter(({ path }) => hasScreen(path));
  return entries.length > 1 ? entries : [];
}
