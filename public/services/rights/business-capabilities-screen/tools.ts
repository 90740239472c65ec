import { PAGES, type PageId } from '../../../shared/pages.ts';

/** A way into a page of the shell, as the list of tools explains it. */
export interface Tool {
  readonly name: string;
  readonly line: string;
  readonly page: string;
  /** The module that it needs; without one it is always there. */
  readonly module: string | undefined;
}

type Row = readonly [name: string, line: string, page: PageId];

const ROWS: Readonly<Record<string, readonly Row[]>> = {
  'Books and reports': [
    ['Accounts and opening balances', 'Chart of accounts and opening balance setup.', 'accountsregister'],
    ['Split journals and reversals', 'Multi-line journal vouchers, search and explicit corrections.', 'journalvoucher'],
    ['Financial statements', 'Trial balance, general ledger, profit and loss, and balance sheet.', 'financialreports'],
    ['Tax and cash flow', 'Effective-dated tax configuration and cash-flow reporting.', 'taxcash'],
    ['Aging and party statements', 'Receivables, payables and historical party balances.', 'agingreports'],
  ],
  Trading: [
    ['Customers and suppliers', 'Party records, balances and statements.', 'parties'],
    ['Sales orders and delivery', 'Customer orders, sales orders and delivery challans.', 'salesorders'],
    [
      'Recurring billing',
      'Invoice and supplier-bill draft schedules. Posting and payment are separate.',
      'recurringbilling',
    ],
    ['Invoices and printing', 'Invoice register, document preview and printing.', 'invoicing'],
    ['Purchases and purchase orders', 'Supplier purchases, orders and receiving.', 'purchases'],
    ['Supplier bills', 'Supplier bill register and payments.', 'billsserver'],
    ['Recurring expenses', 'Saved expense terms with separate confirmation for each due posting.', 'recurringexpenses'],
    ['Expenses', 'Expense entry and history.', 'expenses'],
    ['Returns and credit notes', 'Review customer and supplier corrections.', 'returns'],
    ['Collections and reminders', 'Review debts and explicitly share collection reminders.', 'collections'],
  ],
  'Stock and operations': [
    [
      'Rental agreements',
      'Operating hire, actual custody, earned invoices and refundable deposits.',
      'rentalcontracts',
    ],
    ['Rental assets', 'Equipment and property identities with actual availability.', 'rentalassets'],
    [
      'Restaurant orders',
      'Saved menu prices, tables, kitchen preparation and reviewed till checkout.',
      'restaurantorders',
    ],
    ['Workshop work orders', 'Customer assets, approved work and reviewed labour/parts invoices.', 'workshop'],
    ['Customer assets', 'Vehicle and equipment records with retained workshop history.', 'workshopassets'],
    ['Projects', 'Tasks, approved time and reviewed project invoices.', 'projects'],
    ['Service jobs', 'Saved work lines, completion and separately reviewed invoicing.', 'servicejobs'],
    ['Appointments', 'Bookings, staff working hours and conversion to service jobs.', 'appointments'],
    [
      'Services and mixed invoices',
      'Service catalogue and service sales; stock lines also need Inventory.',
      'services',
    ],
    ['Products and valuation', 'Products, stock records, counts and valuation.', 'inventoryregister'],
    ['Locations and transfers', 'Optional storage locations and auditable stock transfers.', 'transfers'],
    ['Manufacturing', 'BOMs, production, WIP and costing. Setup is required.', 'mfg'],
    ['Payroll', 'Employees, payroll runs, approval, posting and payments. Setup is required.', 'payrollops'],
  ],
  Planning: [
    [
      'Entity consolidation',
      'Separate entity books, reviewed mappings and explicit elimination working papers.',
      'consolidation',
    ],
    [
      'Notes to the statements',
      'The notes ICAP’s standard for small-sized entities requires, checked against the books.',
      'statementnotes',
    ],
    ['Budgets and cost centres', 'Budgeting and cost-centre analysis.', 'budgets'],
    ['Fixed assets and depreciation', 'Asset register and depreciation posting.', 'assetsregister'],
    ['Recurring entries', 'Recurring journal schedules. Automatic invoicing is not included.', 'recurring'],
  ],
  Administration: [
    ['Cash and bank reconciliation', 'Cash records, bank accounts and statement matching.', 'recon'],
    ['Period locks and controls', 'Financial year, fiscal periods and business controls.', 'controls'],
    ['Users and permissions', 'Role-based access is separate from business capabilities.', 'users'],
    ['Audit history', 'Review recorded activity and changes.', 'audit'],
    [
      'Imports, exports and backups',
      'Data import/export and backup settings; restore is owner-only.',
      'systemsettings',
    ],
    ['Offline sync and recovery', 'Review queued changes, synchronization and retry states.', 'sync'],
    [
      'AI and voice entry',
      'Review financial instructions before confirming; provider availability varies.',
      'workspace-ai',
    ],
  ],
};

/** In the order of the screen. */
export const TOOL_GROUPS: readonly { readonly title: string; readonly tools: readonly Tool[] }[] = Object.entries(
  ROWS,
).map(([title, rows]) => ({
  title,
  tools: rows.map(([name, line, page]) => ({ name, line, page, module: PAGES[page].module })),
}));
