/*
 * Describes the book server's screens as short rows and expands them once, on import, into page
 * objects with named fields; a separate map ties page ids to modules. Only the id tells two rows
 * apart, because paths repeat: five rows lead to `/ledger`, four of them with a `tab` parameter
 * and `financialreports` without one. `lowstock`, `stockadj` and `assetsregister` stand both in
 * the rows and in the map, with the same module in each, so a change to one place belongs in the
 * other too.
 */
import type { ModulePage } from '../../../shared/module-page.ts';

/**
 * The group names are constants so that rows of one group carry exactly the same string. The group
 * is independent of the module: `projects` needs the module `projects` but is grouped under
 * Inventory, and `expenses` and `quickexpense` share a path yet stand in different groups.
 */
const sales = 'Sales & Purchases';
const inventory = 'Inventory';
const accounting = 'Accounting';
const system = 'System';

/** What the shell's own pages do without a connection, where the server's can't. */
const EMPLOYEE_REGISTER = {
  go: 'payroll',
  label: 'Open employee register',
  instead:
    'Employee records are available on this device. Payroll calculation, approval and payment require a connection.',
};
/**
 * `go` holds the id of a page, not a path: `journal` is the page to open instead, while `/journal`
 * in the row of `journalvoucher` is the server's screen. Neither `journal` nor `payroll` has a row
 * below, so renaming either page means changing it here as well. The row that uses this sets
 * nothing else, so it keeps the default `offlineCopy: true` beside it.
 */
const JOURNAL_ENTRIES = {
  go: 'journal',
  label: 'Open Journal Entries',
  instead: 'To record an entry now, use Journal Entries — it posts offline.',
};

/**
 * The first four places are all strings, so the type check doesn't notice a path and a label that
 * have changed places; the order has to be kept by hand. What differs from the defaults goes into
 * the fifth place, by field name. `params` is written as a query without its question mark, as in
 * `tab=tb`, and apart from the path.
 */
type Row = [id: string, path: string, label: string, group: string, more?: Partial<ModulePage>];

/** In the order of the menu. Unless its row says otherwise, a screen opens offline from its copy. */
const ROWS: readonly Row[] = [
  ['selectedrecord', '', 'Selected record', accounting, { hidden: true, offlineCopy: false }],
  ['quickpurchase', '/purchases', 'New purchase', sales, { module: 'purchasing', params: 'action=new', hidden: true }],
  [
    'quickexpense',
    '/expenses',
    'New expense',
    accounting,
    { params: 'action=new', hidden: true, offlineCopy: false, redraw: 'always' },
  ],
  ['customerorders', '/customer-pos', 'Customer orders', sales],
  ['inventoryregister', '/inventory', 'Products and services', inventory, { module: 'inventory' }],
  ['accountsregister', '/accounts', 'Account management', accounting],
  ['assetsregister', '/fixed-assets', 'Asset register', accounting, { module: 'advanced-accounting' }],
  ['agingreports', '/aging-reports', 'Aging and statements', accounting],
  ['systemsettings', '/settings', 'Business settings', system],
  ['offlinedownload', '/offline-download', 'Download for offline', system, { offlineCopy: false, offlineLocal: true }],
  ['trialbalance', '/ledger', 'Trial Balance', accounting, { params: 'tab=tb' }],
  ['profitloss', '/ledger', 'Profit & Loss', accounting, { params: 'tab=pl' }],
  ['balancesheet', '/ledger', 'Balance Sheet', accounting, { params: 'tab=bs' }],
  ['generalledger', '/ledger', 'General Ledger', accounting, { params: 'tab=gl' }],
  ['invoicing', '/invoicing', 'Invoice register', accounting, { redraw: 'always' }],
  ['financialreports', '/ledger', 'Financial Statements', accounting],
  ['detailedreports', '/reports', 'Detailed Reports', accounting],
  ['cashregisters', '/cashbook', 'Cash Registers', accounting],
  [
    'salesnew',
    '/sales/new',
    'New Sale',
    sales,
    { offlineCopy: false, offlineCapability: 'sale.create', redraw: 'never' },
  ],
  ['salesorders', '/sales', 'Sales & Orders', sales],
  ['billsserver', '/bills', 'Supplier Bills', sales],
  ['purchases', '/purchases', 'Purchases', sales, { module: 'purchasing' }],
  ['expenses', '/expenses', 'Expenses', sales],
  ['returns', '/returns', 'Returns', sales],
  ['recurringexpenses', '/recurring-expenses', 'Recurring expenses', sales, { redraw: 'always' }],
  ['recurringbilling', '/recurring-billing', 'Recurring billing', sales, { redraw: 'always' }],
  ['recurring', '/recurring', 'Recurring', sales, { module: 'advanced-accounting' }],
  ['lowstock', '/low-stock', 'Low Stock', inventory, { module: 'inventory' }],
  ['reorder', '/reorder', 'Reorder', inventory, { module: 'inventory' }],
  ['stockadj', '/stock-adjustments', 'Stock Adjustments', inventory, { module: 'inventory' }],
  ['transfers', '/stock-transfers', 'Locations & Transfers', inventory, { module: 'inventory' }],
  ['consolidation', '/consolidation', 'Entity consolidation', accounting, { redraw: 'always' }],
  [
    'statementnotes',
    '/statement-notes',
    'Notes to the statements',
    accounting,
    { offlineCopy: false, redraw: 'always' },
  ],
  ['rentalassets', '/rentals', 'Rental assets', inventory, { module: 'rental', redraw: 'always' }],
  ['rentalcontracts', '/contracts', 'Rental agreements', inventory, { module: 'rental', redraw: 'always' }],
  ['pharmacylots', '/batches', 'Pharmacy lots', inventory, { module: 'pharmacy' }],
  ['pharmacyexpiry', '/expiry', 'Medicine expiry', inventory, { module: 'pharmacy' }],
  ['restauranttables', '/tables', 'Restaurant tables', inventory, { module: 'restaurant', redraw: 'always' }],
  ['restaurantmenu', '/menu', 'Restaurant menu', inventory, { module: 'restaurant', redraw: 'always' }],
  ['restaurantorders', '/orders', 'Restaurant orders', inventory, { module: 'restaurant', redraw: 'always' }],
  ['restaurantkitchen', '/kitchen', 'Kitchen', inventory, { module: 'restaurant', redraw: 'always' }],
  ['workshop', '/job-cards', 'Workshop work orders', inventory, { module: 'workshop', redraw: 'always' }],
  ['workshopassets', '/vehicles', 'Customer assets', inventory, { module: 'workshop', redraw: 'always' }],
  ['projects', '/projects', 'Projects', inventory, { module: 'projects', redraw: 'always' }],
  ['servicejobs', '/jobs', 'Service jobs', inventory, { module: 'services', redraw: 'always' }],
  ['appointments', '/calendar', 'Appointments', inventory, { module: 'appointments', redraw: 'always' }],
  ['services', '/services', 'Services', inventory, { module: 'services' }],
  ['mfg', '/manufacturing', 'Manufacturing', inventory, { module: 'manufacturing' }],
  ['payrollops', '/payroll', 'Payroll operations', accounting, { module: 'payroll', offline: EMPLOYEE_REGISTER }],
  ['recon', '/reconciliation', 'Reconciliation', accounting],
  ['budgets', '/budgeting', 'Budgeting', accounting, { module: 'advanced-accounting' }],
  ['taxcash', '/tax-and-cash', 'Tax Return & Cash Flow', accounting],
  ['journalvoucher', '/journal', 'Journal Voucher', accounting, { offline: JOURNAL_ENTRIES }],
  ['integrations', '/integrations', 'Integrations', system, { offlineCopy: false }],
  ['controls', '/business-controls', 'Business Controls', system, { offlineCopy: false }],
  // Who has an account, and who is locked out, changes without the book.
  ['users', '/users', 'Users & Roles', system, { offlineCopy: false, redraw: 'always' }],
  ['audit', '/audit-logs', 'Audit Log', system],
  ['conflicts', '/conflicts', 'Sync Conflicts', system],
];

/**
 * `...more` must stay last, or the default would overwrite a row's own `offlineCopy: false`. So
 * `salesnew` comes out with `offlineCopy: false`, `offlineCapability: 'sale.create'` and `redraw:
 * 'never'`, while `trialbalance` keeps `true` and gains `params: 'tab=tb'`. A row without a fifth
 * place, such as `customerorders`, is fine: spreading undefined adds nothing. The order of the
 * rows is kept.
 */
export const MODULE_PAGES: readonly ModulePage[] = ROWS.map(([id, path, label, grp, more]) => ({
  id,
  path,
  label,
  grp,
  offlineCopy: true,
  ...more,
}));

/** The shell's own pages that a module switches on. */
export const PAGE_MODULES: Readonly<Record<string, string>> = {
  payroll: 'payroll',
  pos: 'pos',
  stock: 'inventory',
  lowstock: 'inventory',
  stockadj: 'inventory',
  assets: 'advanced-accounting',
  assetsregister: 'advanced-accounting',
};
