/*
 * Holds the list of reports as plain data: key, name, description, group and icon, with an
 * optional mark for businesses of a certain kind. The tuples in `CARDS` are the single source: the
 * types of keys and groups are derived from them, and `REPORT_CARDS` turns them into frozen
 * objects in the same order. Adding a tuple therefore widens `ReportKey`, and whatever is typed by
 * that key has to follow.
 */
import type { DocumentSource } from '../../shared/business-capabilities.ts';

/** A report as the hub lists it, also before there is a book to read. Who may open it goes by the same key. */
export interface ReportCard {
  readonly k: ReportKey;
  readonly n: string;
  readonly d: string;
  readonly g: ReportGroup;
  /** The icon of the report, by name. */
  readonly i: string;
  /** Marks a report only for a business that keeps stock, or that manufactures. */
  readonly inv?: 1;
  /**
   * Left out altogether on other cards, not set to 0 or false.
   */
  readonly mfg?: 1;
}

/**
 * Taken from the first place of each tuple. `as const` keeps the literal texts; without it this
 * would be plain `string`, and a misspelt key would pass the type check.
 */
export type ReportKey = (typeof CARDS)[number][0];
/**
 * Bound to the fourth place of the tuple, so moving the columns of `CARDS` would change this type
 * as well.
 */
export type ReportGroup = (typeof CARDS)[number][3];

/**
 * Becomes part of the descriptions of the sales reports, so a reader sees before opening one that
 * its figures come from this device's documents.
 */
const OWN_SALES = "this device's own sale documents, not the server ledger";
const OWN_PURCHASES = "this device's own purchase documents, not the server ledger";

/** In the order in which they are listed; a group stands where its first report does. */
const CARDS = [
  ['coa', 'Chart of Accounts', 'Accounts by classification', 'Financial', 'coa'],
  ['ar-age', 'Debtors Ageing', 'Per-party balances by age', 'Receivables & Payables', 'age'],
  ['ap-age', 'Creditors Ageing', 'Per-party balances by age', 'Receivables & Payables', 'age'],
  ['fa-sch', 'Fixed Asset Schedule', 'Cost, depreciation and NBV', 'Assets & Payroll', 'fa'],
  ['fa-dep', 'Depreciation by Class', 'Where the value sits', 'Assets & Payroll', 'fa'],
  ['pr-sum', 'Payroll Summary', 'What each employee earns', 'Assets & Payroll', 'pr'],
  ['pr-ded', 'Payroll Deductions', 'What is kept back from pay', 'Assets & Payroll', 'pr'],
  ['tb', 'Trial Balance', 'Debits & credits proof', 'Financial', 'tb'],
  ['pl', 'Profit & Loss', 'Revenue, COGS, net result', 'Financial', 'pl'],
  ['bs', 'Balance Sheet', 'Assets, liabilities, equity', 'Financial', 'bs'],
  ['cf', 'Cash Flow Statement', 'Operating, investing, financing', 'Financial', 'cf'],
  ['gl', 'General Ledger', 'Every posting by account', 'Financial', 'led'],
  ['cstmt', 'Customer Statement', 'Per-customer running balance', 'Receivables & Payables', 'led'],
  ['vstmt', 'Supplier Statement', 'Per-supplier running balance', 'Receivables & Payables', 'led'],
  ['sale-sum', 'Sales Summary', `Daily / weekly totals — ${OWN_SALES}`, 'Sales & Purchases', 'sale'],
  ['sale-item', 'Sales by Item', `Which products actually sell — ${OWN_SALES}`, 'Sales & Purchases', 'sale'],
  ['sale-cust', 'Sales by Customer', `Revenue concentration — ${OWN_SALES}`, 'Sales & Purchases', 'sale'],
  ['pur-sum', 'Purchase Summary', `Buying by supplier — ${OWN_PURCHASES}`, 'Sales & Purchases', 'sale'],
  [
    'stk-val',
    'Stock Valuation (offline estimate)',
    'What each item cost last, times how many there are. With a connection you see the exact value.',
    'Inventory',
    'stk',
    'inv',
  ],
  ['stk-move', 'Stock Movement', 'In, out and adjustments', 'Inventory', 'stk', 'inv'],
  ['reorder', 'Reorder / Low Stock', 'Buy before it runs out', 'Inventory', 'stk', 'inv'],
  ['wip-rep', 'Production & WIP', 'What is in production, as last known', 'Inventory', 'stk', 'mfg'],
  ['tax-sum', 'Sales Tax Summary', 'Output vs input tax', 'Tax', 'tax'],
  ['c1', 'Top Debtors > 60 days', 'Saved custom report', 'Custom', 'star'],
  ['c2', 'Payroll vs Revenue', 'Saved custom report', 'Custom', 'star'],
] as const satisfies readonly (readonly [DocumentSource, ...string[]])[];

/**
 * The sixth place, where there is one, names the property to set: `wip-rep` ends with 'mfg' and
 * gets `mfg: 1`. For `coa` it is undefined, and spreading that adds nothing. The cards are frozen
 * one by one, as the same objects are shared by everyone who imports the list.
 */
export const REPORT_CARDS: readonly ReportCard[] = CARDS.map(([k, n, d, g, i, only]) =>
  Object.freeze({ k, n, d, g, i, ...(only && { [only]: 1 }) }),
);
