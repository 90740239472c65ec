/*
 * Maps each operation that an instruction can name to the form or review that finishes it, a label
 * and a page. `WORKFLOWS` is the one table of these, and the type of valid operation names is
 * taken from its keys, so table and type can't drift apart. A second, smaller lookup answers
 * another question: whether the page's own form takes the draft, or the draft is shown over the
 * page that is open. It works from the operation's name and doesn't read `WORKFLOWS`, so a change
 * of route in one place has to be made in the other too. Everything here is constant data and pure
 * lookup, without state or order of calls.
 */
import type { PagePath } from '../pages.ts';

/**
 * Which form or review finishes an instruction. The server names it, and the page knows what each of them takes:
 * `modules/instructions/actions.ts` opens it, `drafts.ts` says with what.
 */
export type Adapter =
  | 'purchasereview'
  | 'salereview'
  | 'journalreview'
  | 'bankreverse'
  | 'inventoryreverse'
  | 'journal'
  | 'prepaid'
  | 'recognition'
  | 'staffexpense'
  | 'assetjournal'
  | 'liability'
  | 'opening'
  | 'partyopening'
  | 'bankopening'
  | 'recognitionschedule'
  | 'loanschedule'
  | 'budgetplan'
  | 'period'
  | 'budget'
  | 'stockopening'
  | 'expense'
  | 'bankreview'
  | 'asset'
  | 'bankmove'
  | 'stock'
  | 'refund'
  | 'return'
  | 'bill'
  | 'assetbill'
  | 'invoice'
  | 'payroll'
  | 'serviceworkflow'
  | 'manufacturing'
  | 'party'
  | 'partyarchive'
  | 'payment'
  | 'sale'
  | 'purchase'
  | 'purchasereceipt'
  // A question: its answer is a page.
  | 'report'
  // The page that does it, without a draft.
  | 'workflow';

/**
 * One row of `WORKFLOWS`. Its three values vary independently: 'purchase.return' and 'sale.return'
 * share adapter and route but differ in label, while 'asset.credit' and 'bill.create' share only
 * the route. None of them therefore identifies an operation; only the key of the row does.
 */
export interface Workflow {
  /**
   * Several operations can end in the same form, as 'bank.deposit' and 'bank.charge' do in
   * 'bankmove', so code that gets only the adapter still needs the operation to tell them apart.
   */
  readonly adapter: Adapter;
  /**
   * Not unique: 'customer.create', 'customer.update' and 'customer.archive' all carry 'Customer',
   * so it can't serve as a key.
   */
  readonly label: string;
  /**
   * Set for every operation, also where `handoffRoute` gives nothing: 'purchase.reverse' has
   * '/purchases' here, yet its draft isn't handed to that page's form.
   */
  readonly route: PagePath;
}

/**
 * Keeps the table to one line a row. Because the parameters are typed, a misspelt adapter or a
 * path that isn't a `PagePath` fails to compile at its own row. The result is a plain `Workflow`,
 * so the type of a row doesn't remember which adapter or route it was given.
 */
const as = (adapter: Adapter, label: string, route: PagePath): Workflow => ({ adapter, label, route });

/** The operations of instructions, each with the form or review that finishes it. */
export const WORKFLOWS = {
  'sale.create': as('sale', 'Sale', '/sales/new'),
  'service.create': as('sale', 'Service sale', '/sales/new'),
  'sale.return': as('return', 'Customer return', '/returns'),
  'sale.reverse': as('salereview', 'Sale reversal', '/sales'),
  'invoice.create': as('invoice', 'Invoice', '/invoicing'),
  'purchase.create': as('purchase', 'Purchase', '/purchases'),
  'service.purchase': as('purchase', 'Service purchase', '/purchases'),
  'purchase.order': as('purchase', 'Purchase order', '/purchases'),
  'purchase.receive': as('purchasereceipt', 'Goods receipt', '/purchases'),
  'purchase.return': as('return', 'Supplier return', '/returns'),
  'purchase.reverse': as('purchasereview', 'Purchase reversal', '/purchases'),
  'service.purchasecorrect': as('purchasereview', 'Service purchase correction', '/purchases'),
  'bill.create': as('bill', 'Supplier bill', '/bills'),

  'receipt.create': as('payment', 'Customer receipt', '/customers'),
  'payment.create': as('payment', 'Supplier payment', '/suppliers'),
  'customer.refund': as('refund', 'Customer refund', '/customers'),
  'expense.create': as('expense', 'Expense', '/expenses'),
  'expense.prepaid': as('prepaid', 'Prepaid expense', '/journal'),
  'expense.recognize': as('recognition', 'Prepaid recognition', '/journal'),
  'expense.staff': as('staffexpense', 'Staff expense', '/journal'),
  'expense.schedule': as('recognitionschedule', 'Prepaid recognition schedule', '/recurring'),
  'bank.transfer': as('bankmove', 'Transfer', '/cashbook'),
  'bank.deposit': as('bankmove', 'Bank deposit', '/cashbook'),
  'bank.withdrawal': as('bankmove', 'Bank withdrawal', '/cashbook'),
  'bank.charge': as('bankmove', 'Bank charge', '/cashbook'),
  'bank.interest': as('bankmove', 'Bank interest', '/cashbook'),
  'bank.reverse': as('bankreverse', 'Bank movement reversal', '/cashbook'),
  'bank.reconcile': as('bankreview', 'Bank reconciliation', '/reconciliation'),

  'customer.create': as('party', 'Customer', '/customers'),
  'customer.update': as('party', 'Customer', '/customers'),
  'customer.archive': as('partyarchive', 'Customer', '/customers'),
  'supplier.create': as('party', 'Supplier', '/suppliers'),
  'supplier.update': as('party', 'Supplier', '/suppliers'),
  'supplier.archive': as('partyarchive', 'Supplier', '/suppliers'),

  'inventory.adjust': as('stock', 'Stock adjustment', '/stock-adjustments'),
  'inventory.transfer': as('stock', 'Stock transfer', '/stock-transfers'),
  'inventory.opening': as('stockopening', 'Opening stock', '/inventory'),
  'inventory.reverse': as('inventoryreverse', 'Stock adjustment reversal', '/stock-adjustments'),
  'inventory.transferreverse': as('inventoryreverse', 'Stock transfer reversal', '/stock-transfers'),

  'journal.create': as('journal', 'Journal entry', '/journal'),
  'journal.reverse': as('journalreview', 'Journal reversal', '/journal'),
  'journal.correct': as('journalreview', 'Journal correction', '/journal'),
  'opening.account': as('opening', 'Opening balance', '/journal'),
  'opening.party': as('partyopening', 'Party opening balance', '/journal'),
  'opening.bank': as('bankopening', 'Bank opening balance', '/journal'),
  'liability.journal': as('liability', 'Loan entry', '/journal'),
  'liability.schedule': as('loanschedule', 'Loan interest schedule', '/recurring'),
  'asset.create': as('asset', 'Fixed asset', '/fixed-assets'),
  'asset.depreciate': as('asset', 'Depreciation', '/fixed-assets'),
  'asset.dispose': as('asset', 'Asset disposal', '/fixed-assets'),
  'asset.acquire': as('assetjournal', 'Asset purchase', '/journal'),
  'asset.credit': as('assetbill', 'Asset bill', '/bills'),
  'period.close': as('period', 'Period close', '/business-controls'),
  'period.lock': as('period', 'Period lock', '/business-controls'),
  'budget.create': as('budget', 'Budget limit', '/budgeting'),
  'budget.activate': as('budgetplan', 'Budget approval', '/budgeting'),
  'budget.controls': as('budgetplan', 'Budget controls', '/budgeting'),
  'budget.revise': as('budgetplan', 'Budget revision', '/budgeting'),

  'payroll.run': as('payroll', 'Payroll run', '/payroll'),
  'payroll.pay': as('payroll', 'Salary payment', '/payroll'),
  'payroll.batch': as('payroll', 'Salary payment batch', '/payroll'),
  'payroll.advance': as('payroll', 'Employee advance', '/payroll'),
  'payroll.repay': as('payroll', 'Advance paid back', '/payroll'),
  'payroll.advancereverse': as('payroll', 'Employee advance reversal', '/payroll'),
  'payroll.remit': as('payroll', 'Payroll remittance', '/payroll'),
  'payroll.compensation': as('payroll', 'Employee pay', '/payroll'),
  'payroll.deductions': as('payroll', 'Employee deductions', '/payroll'),

  'service.jobcreate': as('serviceworkflow', 'Service job', '/services'),
  'service.jobstatus': as('serviceworkflow', 'Service job status', '/services'),
  'service.jobinvoice': as('serviceworkflow', 'Service job invoice', '/services'),
  'service.booking': as('serviceworkflow', 'Service booking', '/services'),
  'service.reschedule': as('serviceworkflow', 'Service booking', '/services'),
  'service.bookingcancel': as('serviceworkflow', 'Service booking cancellation', '/services'),

  'manufacturing.produce': as('manufacturing', 'Production order', '/manufacturing'),
  'manufacturing.issue': as('manufacturing', 'Production material issue', '/manufacturing'),
  'manufacturing.labor': as('manufacturing', 'Production labour', '/manufacturing'),
  'manufacturing.overhead': as('manufacturing', 'Production overhead', '/manufacturing'),
  'manufacturing.complete': as('manufacturing', 'Production completion', '/manufacturing'),
  'manufacturing.completionreverse': as('manufacturing', 'Production completion reversal', '/manufacturing'),
  'manufacturing.bomrevision': as('manufacturing', 'BOM revision', '/manufacturing'),
  'manufacturing.bomedit': as('manufacturing', 'BOM', '/manufacturing'),
  'manufacturing.bomactivate': as('manufacturing', 'BOM activation', '/manufacturing'),
  'manufacturing.mrp': as('manufacturing', 'Material requirements plan', '/manufacturing'),

  'report.trial_balance': as('report', 'Trial balance', '/ledger'),
  'report.profit_loss': as('report', 'Profit and loss', '/ledger'),
  'report.balance_sheet': as('report', 'Balance sheet', '/ledger'),
  'report.tax': as('report', 'Tax and cash', '/tax-and-cash'),
  'report.aging': as('report', 'Aging report', '/aging-reports'),
  'report.inventory': as('report', 'Inventory report', '/reports'),
  'report.sales': as('report', 'Reports', '/reports'),
  /** The ledger of one customer, supplier or account. */
  'report.ledger': as('report', 'Ledger', '/ledger'),

  'administration.access': as('workflow', 'Users and roles', '/users'),
} as const satisfies Readonly<Record<string, Workflow>>;

/**
 * The exact union of the keys, such as 'sale.create' | 'service.create'. It stays exact because
 * the table is checked with `satisfies`; annotated as a `Record<string, Workflow>` instead, its
 * keys would widen to `string` and any text would pass as an operation. A new row extends this
 * type by itself.
 */
export type Operation = keyof typeof WORKFLOWS;

/** The pages whose own form takes the draft, by its operation. All others get it over whatever page is shown. */
const HANDED_TO: Readonly<Record<string, PagePath>> = {
  'sale.create': '/sales/new',
  'service.create': '/sales/new',
  'purchase.create': '/purchases',
  'service.purchase': '/purchases',
  'purchase.order': '/purchases',
  'purchase.receive': '/purchases',
  'inventory.transfer': '/stock-transfers',
};

/**
 * Gives the page whose own form takes the draft, or undefined when the draft goes over whatever
 * page is shown. It accepts any string and doesn't check it against `WORKFLOWS`, so an unknown
 * operation such as 'sale.other' gives undefined instead of an error. 'purchase.order' gives
 * '/purchases' from the table, 'payroll.run' gives '/payroll' by its prefix, and 'sale.return'
 * matches neither.
 */
export function handoffRoute(operation: string): PagePath | undefined {
  // Asks for an own key because the operation may be any text: a plain index with 'constructor'
  // would find what objects inherit and return a function as if it were a path.
  if (Object.hasOwn(HANDED_TO, operation)) return HANDED_TO[operation];
  // Here the whole family is handed over, so a new 'payroll.' or 'manufacturing.' operation needs
  // no entry in `HANDED_TO`, whereas one of another family does. Cutting the slash and adding the
  // dot turns '/payroll' into 'payroll.', which keeps a name like 'payrolls.run' from matching.
  // `as const` keeps the two paths as literals, so that the result fits `PagePath` and isn't just
  // a string.
  return (['/payroll', '/manufacturing'] as const).find((route) => operation.startsWith(`${route.slice(1)}.`));
}
