/*
 * Holds the fixed list of tools, written as short tuples under the title of their group, and turns
 * it once, on loading, into groups of objects. The module that a tool needs isn't written here: it
 * is looked up in PAGES by the page id, so a page that changes its module there changes the lock
 * on its tool as well. Titles and rows keep the order in which they are written, and that is the
 * order in which they are drawn.
 */
import { PAGES, type PageId } from '../../../shared/pages.ts';

/** A way into a page of the shell, as the list of tools explains it. */
export interface Tool {
  /**
   * Heads the row and also goes into the spoken name of its Open button.
   */
  readonly name: string;
  /**
   * The sentence under the name. The search looks through it too, so words that people would look
   * for are worth having here.
   */
  readonly line: string;
  /**
   * Ends up as the value on the Open button. It comes from a PageId in the table below, although
   * the type here is the wider string.
   */
  readonly page: string;
  /** The module that it needs; without one it is always there. */
  readonly module: string | undefined;
}

/**
 * The order of the parts matters: name and line are both strings, so swapping them still compiles
 * and only shows on the screen. The page is checked by its type.
 */
type Row = readonly [name: string, line: string, page: PageId];

/**
 * Each key is the title of an area and is also what the screen compares to keep that area open
 * when it is drawn again. Object keys keep their written order unless they look like whole
 * numbers, which would move to the front. The Payroll row, for example, becomes an object with the
 * page payrollops and the module that PAGES gives for it, and its button is locked while that
 * module is off.
 */
const ROWS: Readonly<Record<string, readonly Row[]>> = {
  'Books and reports': [
    ['Accounts and opening balances', 'Chart of accounts and opening balance setup.', 'accountsregister'],
    ['Split journals and reversals', 'Entries that you write by hand, and their corrections.', 'journalvoucher'],
    ['Financial statements', 'Trial balance, general ledger, profit and loss, and balance sheet.', 'financialreports'],
    ['Tax and cash flow', 'Your taxes, and where money came from and went.', 'taxcash'],
    ['Aging and party statements', 'Who owes whom, and since when.', 'agingreports'],
  ],
  Trading: [
    ['Customers and suppliers', 'Party records, balances and statements.', 'parties'],
    ['Sales orders and delivery', 'Customer orders, sales orders and delivery challans.', 'salesorders'],
    ['Recurring billing', 'Invoices and bills that come again.', 'recurringbilling'],
    ['Invoices and printing', 'Invoice register, document preview and printing.', 'invoicing'],
    ['Purchases and purchase orders', 'Supplier purchases, orders and receiving.', 'purchases'],
    ['Supplier bills', 'Supplier bill register and payments.', 'billsserver'],
    ['Recurring expenses', 'Expenses that come again, such as rent.', 'recurringexpenses'],
    ['Expenses', 'Expense entry and history.', 'expenses'],
    ['Returns and credit notes', 'Goods that came back, and goods that you gave back.', 'returns'],
    ['Collections and reminders', 'Who is late with paying, and a reminder for them.', 'collections'],
  ],
  'Stock and operations': [
    ['Rental agreements', 'Who has rented what, the rent, and the deposit that goes back.', 'rentalcontracts'],
    ['Rental assets', 'What you rent out, and whether it is free.', 'rentalassets'],
    ['Restaurant orders', 'The menu, the tables, the kitchen and the bill.', 'restaurantorders'],
    ['Workshop work orders', 'Cars and machines of customers, the work on them, and its invoice.', 'workshop'],
    ['Customer assets', 'Cars and machines of customers, and what was done on them.', 'workshopassets'],
    ['Projects', 'Tasks, the hours that they took, and the invoice.', 'projects'],
    ['Service jobs', 'What is to be done for a customer, and its invoice.', 'servicejobs'],
    ['Appointments', 'Bookings, staff working hours and conversion to service jobs.', 'appointments'],
    [
      'Services and mixed invoices',
      'Service catalogue and service sales; stock lines also need Inventory.',
      'services',
    ],
    ['Products and valuation', 'Products, stock records, counts and valuation.', 'inventoryregister'],
    ['Locations and transfers', 'Shop, godown and other places, and goods moved between them.', 'transfers'],
    ['Manufacturing', 'What you make, from which material, and what it costs.', 'mfg'],
    ['Payroll', 'Who works for you, and their pay.', 'payrollops'],
  ],
  Planning: [
    ['Entity consolidation', 'The books of several businesses, added up.', 'consolidation'],
    [
      'Notes to the statements',
      'The notes ICAP’s standard for small-sized entities requires, checked against the books.',
      'statementnotes',
    ],
    ['Budgets and cost centres', 'Budgeting and cost-centre analysis.', 'budgets'],
    ['Fixed assets and depreciation', 'Asset register and depreciation posting.', 'assetsregister'],
    ['Recurring entries', 'Entries that come again by themselves.', 'recurring'],
  ],
  Administration: [
    ['Cash and bank reconciliation', 'Cash records, bank accounts and statement matching.', 'recon'],
    ['Period locks and controls', 'Financial year, fiscal periods and business controls.', 'controls'],
    ['Users and permissions', 'Who works with you, and what each may do.', 'users'],
    ['Audit history', 'Review recorded activity and changes.', 'audit'],
    [
      'Imports, exports and backups',
      'Data import/export and backup settings; restore is owner-only.',
      'systemsettings',
    ],
    ['Offline sync and recovery', 'What waits to be uploaded, and what the server didn’t take.', 'sync'],
    ['AI and voice entry', 'Say what has happened, look at it, then save it.', 'workspace-ai'],
  ],
};

/** In the order of the screen. */
export const TOOL_GROUPS: readonly { readonly title: string; readonly tools: readonly Tool[] }[] = Object.entries(
  ROWS,
).map(([title, rows]) => ({
  title,
  tools: rows.map(([name, line, page]) => ({ name, line, page, module: PAGES[page].module })),
}));
