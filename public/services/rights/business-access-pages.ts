import { REPORT_DOCUMENT_SOURCES } from '../../shared/business-capabilities.ts';

/** What decides about pages: the rights of the role for single requests, and its permissions where they are known. */
interface Rights {
  may(method: string, path: string): boolean;
  permissions: readonly string[] | undefined;
}

const ALWAYS_OPEN: ReadonlySet<string> = new Set([
  'dashboard',
  'settings',
  'systemsettings',
  'capabilities',
  'setup',
  'sync',
  'more',
  'parties',
  'party',
  'selectedrecord',
  'offlinedownload',
]);

const sourcesOf = (...reports: string[]) => reports.flatMap((report) => REPORT_DOCUMENT_SOURCES[report] ?? []);

/** Pages of several parts. They open for whoever may read one of them. */
const READS: ReadonlyMap<string, readonly string[]> = new Map([
  ['salesorders', ['/sales', '/sales-orders', '/quotations', '/customer-pos', '/delivery-challans']],
  ['recurringbilling', ['/recurring-invoices', '/recurring-bills']],
  ['recurringexpenses', ['/expense-schedules']],
  ['financialreports', sourcesOf('tb', 'pl', 'bs', 'gl', 'audit')],
  ['detailedreports', sourcesOf('displayed')],
  ['taxcash', sourcesOf('tax-sum', 'cf')],
  ['boardpack', sourcesOf('board')],
]);

/** Pages on which something is made. */
const CREATES: ReadonlySet<string> = new Set(['salesnew', 'pos', 'quickexpense', 'quickpurchase']);

/** The request on which a page stands, where its own address doesn't say it, and the permission that goes with it. */
const PAGES: ReadonlyMap<string, readonly [path: string | undefined, permission?: string]> = new Map([
  ['statementnotes', ['/reports/statement-notes', 'report.view']],
  ['stock', ['/inventory']],
  ['pos', ['/pos/checkout', 'pos.use']],
  ['invoices', ['/sales', 'invoice.view']],
  ['salesnew', ['/sales/new', 'invoice.create']],
  ['invoicing', ['/invoices', 'invoice.view']],
  ['purchases', ['/purchases', 'purchase.view']],
  ['bills', ['/bills', 'bill.view']],
  ['billsserver', ['/bills', 'bill.view']],
  ['customers', ['/customers', 'customer.view']],
  ['suppliers', ['/suppliers', 'supplier.view']],
  ['payments', ['/payments']],
  ['expenses', ['/expenses', 'expense.view']],
  ['journal', ['/journal', 'report.view']],
  ['coa', ['/accounts', 'report.view']],
  ['assets', ['/fixed-assets', 'report.view']],
  ['payroll', ['/employees', 'employee.manage']],
  ['stockadj', ['/stock-adjustments', 'inventory.view']],
  ['transfers', ['/stock-transfers', 'inventory.view']],
  ['lowstock', ['/reports/lowstock', 'report.view']],
  ['reorder', ['/reports/lowstock', 'report.view']],
  ['trialbalance', ['/ledger/trial-balance', 'report.view']],
  ['profitloss', ['/ledger/pl', 'report.view']],
  ['balancesheet', ['/ledger/balance-sheet', 'report.view']],
  ['generalledger', ['/ledger/gl']],
  ['budgets', ['/budgets', 'report.view']],
  ['returns', ['/returns', 'invoice.view']],
  ['inventoryregister', ['/products', 'invoice.view']],
  ['agingreports', ['/reports/customer-aging', 'report.view']],
  ['recon', ['/bank']],
  ['controls', ['/settings']],
  ['services', ['/services', 'service.view']],
  ['mfg', ['/production-orders', 'manufacturing.view']],
  ['quickpurchase', [undefined, 'purchase.create']],
  ['quickexpense', [undefined, 'expense.create']],
]);

/** Whether a page of the shell opens. `path` is its own address, for a page that the shell's table doesn't name. */
export function pageOpens(page: string, path: string | undefined, { may, permissions }: Rights): boolean {
  const reads = READS.get(page);
  if (reads) return reads.some((read) => may('GET', read));
  if (ALWAYS_OPEN.has(page)) return true;

  const [known, permission] = PAGES.get(page) ?? [];
  const request = known ?? globalThis.ZarlenBusinessPageRoutes?.[page] ?? path;
  if (!request) return true;
  if (!may(CREATES.has(page) ? 'POST' : 'GET', request.replace(/\/new$/, ''))) return false;
  return !permission || !permissions || permissions.includes(permission);
}
