/*
 * Decides what a role may do, by turning capability keys into lists of permissions. `roleHolds`
 * takes a key such as `sales.invoices.edit`, finds the row of its feature in `RIGHTS` or falls
 * back to the shared row for reports, lets `needOf` pick the list for the action, and compares
 * that list with the role's permissions. `routePermission` works apart from this, on the method
 * and path of a request, and neither function calls the other, so a caller has to ask both. The
 * lists of keys are built once from the same tables when the module loads.
 */
import type { Permission } from '../../packages/accounting-core/modules.ts';
import {
  BUSINESS_FEATURES,
  CAPABILITY_ACTIONS,
  type CapabilityAction,
  featureOfKey,
} from '../../public/shared/business-capabilities.ts';
import { permissionsOf } from './roles.ts';

/** One of these permissions is enough. Without any, everybody in the business may. */
type AnyOf = readonly Permission[];

/**
 * `read` and `write` are required, so whatever action is asked of a row finds a list. A named
 * action replaces the general one and doesn't add to it: in `sales.invoices`, `edit` asks for
 * `invoice.edit`, and `invoice.create` from `write` is no help there.
 */
interface Rights extends Partial<Record<CapabilityAction, AnyOf>> {
  /** View, print and export, where the action itself isn't named. */
  readonly read: AnyOf;
  /** Every other action that isn't named. */
  readonly write: AnyOf;
}

/**
 * `roleHolds` knows this list by identity, not by its being empty. A row with a fresh `[]` would
 * open to nobody but the owner, because `some` on an empty list is false, so rows must use this
 * very constant.
 */
const EVERYBODY: AnyOf = [];
/**
 * Either permission will do, so a role that sees invoices can read products and prices without
 * seeing the stock.
 */
const ITEMS: AnyOf = ['invoice.view', 'inventory.view'];
const BOOKKEEPER: AnyOf = ['account.manage'];
/**
 * Like the lists above, this one is shared by many rows. Another permission added here opens all
 * of them at once; to widen a single feature, give its row a list of its own, as
 * `administration.business` does for `edit`.
 */
const SETTINGS: AnyOf = ['settings.manage'];
/** Whoever may do a thing may ask for it in words. */
const DOERS: AnyOf = [
  'account.manage',
  'invoice.create',
  'pos.use',
  'payment.create',
  'expense.create',
  'bill.create',
  'purchase.create',
  'inventory.adjust',
  'manufacturing.manage',
  'job.create',
  'appointment.manage',
];

/** What a capability key (a feature, a dot and an action) asks of a role. */
const RIGHTS: Readonly<Record<string, Rights>> = {
  'catalog.products': { read: ITEMS, write: ['product.edit'] },
  'catalog.services': { read: ['service.view'], write: ['service.edit'] },
  'catalog.categories': { read: ITEMS, write: ['product.edit'] },
  'catalog.units': { read: ITEMS, write: ['product.edit'] },
  'catalog.prices': { read: ITEMS, write: ['product.edit'] },
  'inventory.visibility': { read: ITEMS, write: ['inventory.adjust'] },
  'inventory.opening': { read: ['report.view'], write: ['inventory.adjust'] },
  'inventory.adjustments': { read: ['inventory.adjust'], write: ['inventory.adjust'] },
  'inventory.transfers': { read: ['inventory.adjust'], write: ['inventory.adjust'] },
  'inventory.counts': { read: ['inventory.adjust'], write: ['inventory.adjust'] },
  'sales.printing': { read: ['invoice.view'], write: ['invoice.view'] },
  'sales.invoices': {
    read: ['invoice.view'],
    write: ['invoice.create'],
    edit: ['invoice.edit'],
    delete: ['invoice.delete'],
  },
  'sales.pos': { read: ['pos.use'], write: ['pos.use'] },
  'sales.quotations': { read: ['invoice.view'], write: ['invoice.create'] },
  'sales.orders': { read: ['invoice.view'], write: ['invoice.create'] },
  'sales.returns': { read: ['invoice.view'], write: ['invoice.create', 'pos.refund'] },
  // Whoever writes down work agrees on its price.
  'sales.discounts': { read: ['invoice.view'], write: ['invoice.create', 'pos.use', 'job.create', 'jobcard.create'] },
  'purchases.bills': {
    read: ['bill.view', 'purchase.view'],
    write: ['bill.create', 'purchase.create'],
    edit: ['bill.edit'],
    delete: ['bill.delete'],
  },
  'purchases.orders': { read: ['purchase.view'], write: ['purchase.create', 'goods_receipt.create'] },
  'purchases.returns': { read: ['bill.view', 'purchase.view'], write: ['bill.create', 'purchase.create'] },
  'parties.customers': { read: ['customer.view'], write: ['customer.edit'] },
  // Whoever takes goods back chooses the party from both lists.
  'parties.suppliers': { read: ['supplier.view'], view: ['supplier.view', 'pos.refund'], write: ['supplier.edit'] },
  'parties.statements': { read: ['customer.view', 'supplier.view'], write: ['customer.edit', 'supplier.edit'] },
  'money.receipts': { read: ['payment.view'], write: ['payment.create'] },
  // The path of a payment doesn't say who paid: whoever takes money asks for the reversal of what they entered wrongly.
  'money.payments': { read: ['payment.view'], write: ['bill.create'], reverse: ['bill.create', 'payment.create'] },
  'money.expenses': { read: ['expense.view'], write: ['expense.create'], edit: ['expense.edit'] },
  'money.cash': { read: ['payment.create'], write: ['account.manage', 'pos.session.manage'] },
  // The dashboard of every role with reports names the accounts.
  'money.bank': { read: ['payment.create', 'report.view'], write: BOOKKEEPER },
  'money.reconciliation': { read: BOOKKEEPER, write: BOOKKEEPER },
  'accounting.chart': { read: ['report.view'], write: BOOKKEEPER },
  'accounting.journals': { read: ['report.view'], write: BOOKKEEPER },
  'accounting.opening': { read: ['report.view'], write: BOOKKEEPER },
  'accounting.periods': { read: EVERYBODY, write: SETTINGS },
  'accounting.consolidation': { read: ['report.view'], write: BOOKKEEPER },
  'accounting.statementNotes': { read: ['report.view'], write: BOOKKEEPER },
  // Whoever may write a document may ask for its reversal; whether it waits for an approver is decided there.
  'accounting.reversals': {
    read: ['correction.approve'],
    write: ['correction.approve'],
    reverse: ['invoice.create', 'bill.create', 'job.create'],
  },
  'accounting.assets': { read: ['report.view'], write: ['asset.depreciate'] },
  'accounting.budgets': { read: ['report.view'], write: ['budget.manage'] },
  'accounting.dimensions': { read: ['report.view'], write: ['costcentre.manage'] },
  'accounting.recurring': { read: ['report.view'], write: BOOKKEEPER },
  'accounting.fx': { read: EVERYBODY, write: BOOKKEEPER },
  // Every document carries the letterhead. Managers set the director's targets, the settings say which those are.
  'administration.business': { read: EVERYBODY, write: SETTINGS, edit: ['settings.manage', 'correction.approve'] },
  'administration.taxes': { read: EVERYBODY, write: SETTINGS },
  // The screens read here what the person's own role may do.
  'administration.users': { read: EVERYBODY, write: ['user.manage'] },
  'administration.audit': { read: ['report.view'], write: SETTINGS },
  'administration.compliance': { read: SETTINGS, write: SETTINGS },
  'data.import': { read: BOOKKEEPER, write: BOOKKEEPER },
  'data.export': { read: ['report.view'], write: ['report.view'] },
  'data.backup': { read: ['ledger.restore'], write: ['ledger.restore'] },
  'data.integrations': { read: SETTINGS, write: SETTINGS },
  'assistance.voice': { read: BOOKKEEPER, write: BOOKKEEPER },
  'assistance.commands': { read: DOERS, write: DOERS },
  'manufacturing.bom': { read: ['manufacturing.view'], write: ['manufacturing.manage'] },
  'manufacturing.mrp': { read: ['manufacturing.view'], write: ['mrp.run'] },
  'payroll.attendance': { read: ['employee.manage', 'payroll.view'], write: ['employee.manage'] },
  'payroll.employees': { read: ['employee.manage'], write: ['employee.manage'] },
  'payroll.advances': { read: ['payroll.view'], write: ['payroll.run'] },
  'operations.manufacturing': {
    read: ['manufacturing.view'],
    write: ['manufacturing.manage', 'production.release', 'production.post'],
  },
  'operations.payroll': { read: ['payroll.view'], write: ['payroll.run'], post: ['payroll.run', 'payroll.post'] },
  'operations.appointments': { read: ['appointment.view'], write: ['appointment.manage'] },
  'operations.projects': { read: ['project.view'], write: ['project.manage', 'time.log'] },
  'operations.restaurant': {
    read: ['table.view', 'order.view', 'menu.view', 'kitchen.view'],
    write: ['order.create', 'kitchen.update', 'table.manage', 'menu.manage'],
  },
  'operations.workshop': {
    read: ['job.view', 'jobcard.view'],
    write: ['job.create', 'jobcard.create'],
    // Whoever keeps the books bills what others have done.
    create: ['job.create', 'jobcard.create', 'invoice.create'],
  },
  'operations.pharmacy': { read: ['expiry.view', 'batch.manage'], write: ['batch.manage'] },
  'operations.rental': { read: ['rental.view'], write: ['contract.manage'] },

  'tools.ai-entry': { read: EVERYBODY, write: BOOKKEEPER },
  'tools.boms': { read: ['manufacturing.view'], write: ['manufacturing.manage'] },
  'tools.budget-plans': { read: ['report.view'], write: ['budget.manage'] },
  'tools.calendar': { read: ['appointment.view'], write: ['appointment.manage'] },
  'tools.conflicts': { read: ['report.view'], write: SETTINGS },
  'tools.correction-approvals': { read: ['correction.approve'], write: ['correction.approve'] },
  'tools.credit-notes': { read: ['invoice.view'], write: ['invoice.create'] },
  'tools.dashboard': { read: ['report.view'], write: ['report.view'] },
  'tools.db': { read: SETTINGS, write: SETTINGS },
  'tools.delivery-notes': { read: ['purchase.view'], write: ['purchase.create'] },
  'tools.loans': { read: ['report.view'], write: BOOKKEEPER },
  'tools.offline-stock-policy': { read: EVERYBODY, write: SETTINGS },
  'tools.payment-sources': { read: ['payment.create'], write: BOOKKEEPER },
  'tools.production-completions': { read: ['manufacturing.view'], write: ['production.post'] },
  'tools.receivables': { read: ['report.view'], write: BOOKKEEPER },
  'tools.reconciliation': { read: BOOKKEEPER, write: BOOKKEEPER },
  'tools.reconciliations': { read: BOOKKEEPER, write: BOOKKEEPER },
  'tools.recurring-bills': { read: ['bill.view'], write: ['bill.create'] },
  'tools.recurring-invoices': { read: ['invoice.view'], write: ['invoice.create'] },
  'tools.refunds': { read: ['payment.view'], write: ['payment.create'] },
  'tools.regulated-stock-access': { read: EVERYBODY, write: SETTINGS },
  'tools.reminders': { read: ['report.view'], write: BOOKKEEPER },
  'tools.reorder': { read: ['inventory.adjust'], write: ['inventory.adjust'] },
  'tools.search': { read: EVERYBODY, write: EVERYBODY },
  'tools.staff': { read: EVERYBODY, write: ['staff.manage'] },
  'tools.submission-status': { read: EVERYBODY, write: EVERYBODY },
  'tools.tenant': { read: ['tenant.reset'], write: ['tenant.reset'] },
  'tools.whatsapp': { read: ['invoice.view'], write: ['invoice.create'] },
  'tools.work-centers': { read: ['manufacturing.view'], write: ['manufacturing.manage'] },
  'tools.write-offs': { read: ['report.view'], write: BOOKKEEPER },
};

/** Every report and ledger read. */
const REPORT_RIGHTS: Rights = { read: ['report.view'], write: BOOKKEEPER };

/** The reports whose keys the pages ask for by name. */
const REPORTS = [
  'ar-ap-families',
  'balance-sheet',
  'by-dimension',
  'cash-flow',
  'collections',
  'customer-aging',
  'customers',
  'daily-briefing',
  'director-controls',
  'expense-breakdown',
  'expenses',
  'financial-statements',
  'gl',
  'inventory',
  'journal-lines',
  'ledger-summary',
  'lowstock',
  'metrics',
  'pl',
  'products',
  'rebuild',
  'reconciliation',
  'service-revenue',
  'staff-productivity',
  'statement-designations',
  'statement-notes',
  'stock-history',
  'stock-movements',
  'stock-valuation',
  'summary',
  'supplier-ageing',
  'supplier-aging',
  'supplier-collections',
  'tax',
  'trend',
  'trial-balance',
];

/**
 * Gives one key for each action, whether or not the row names it: `reports.tax` becomes
 * `reports.tax.view`, `reports.tax.export` and so on. A report that is missing from `REPORTS` is
 * missing from `KNOWN_KEYS` too, though `roleHolds` would still answer for it by its prefix.
 */
const keysOf = (feature: string) => CAPABILITY_ACTIONS.map((action) => `${feature}.${action}`);

/** The keys of the features that a business can switch and narrow. */
export const CATALOGUE_KEYS: readonly string[] = BUSINESS_FEATURES.flatMap(({ id }) => keysOf(id));

/** Every key that a page may ask for. */
export const KNOWN_KEYS: readonly string[] = [
  ...Object.keys(RIGHTS),
  ...REPORTS.map((name) => `reports.${name}`),
].flatMap(keysOf);

/** Whether a role holds a capability key before the business's policy is asked. The owner holds all. */
export function roleHolds(role: string, key: string): boolean {
  // Comes before any lookup, so the owner holds even a key whose feature has no row.
  if (role === 'owner') return true;
  const held = permissionsOf(role);
  const feature = featureOfKey(key);
  // A plain index would also find what objects inherit, such as `constructor`, and take it for a
  // row. With `hasOwn` such a feature counts as unknown.
  const rights = Object.hasOwn(RIGHTS, feature) ? RIGHTS[feature] : undefined;
  // A row in `RIGHTS` goes first, then the shared one for anything that starts with `reports.`. So
  // `reports.gl.export` asks for `report.view`. Any other unknown feature gives undefined, which
  // the next line turns into a refusal.
  const anyOf = needOf(rights ?? (feature.startsWith('reports.') ? REPORT_RIGHTS : undefined), key);
  // A role without a single permission holds nothing, not even what is open to everybody; the
  // check on `held` has to stand before the one for `EVERYBODY`. Otherwise one permission in
  // common is enough.
  return held.length > 0 && anyOf !== undefined && (anyOf === EVERYBODY || anyOf.some((one) => held.includes(one)));
}

/**
 * Takes the list for the named action if the row has one, and the general list if not. For
 * `parties.suppliers`, `view` is named and accepts `pos.refund` as well, while `export` falls back
 * to `read` and accepts `supplier.view` alone.
 */
function needOf(rights: Rights | undefined, key: string): AnyOf | undefined {
  // A feature has a dot of its own, so the action starts after the last one: `money.expenses.edit`
  // gives `edit`. The cast checks nothing. An action that nobody knows isn't among the reading
  // ones and is held to the stricter question of who may write.
  const action = key.slice(key.lastIndexOf('.') + 1) as CapabilityAction;
  const reads = action === 'view' || action === 'print' || action === 'export';
  // `??` passes over undefined only, so an action that is named with the empty `EVERYBODY` list
  // would keep it. In `money.expenses`, `edit` gives `expense.edit`, but `delete` isn't named and
  // gives `expense.create` from `write`.
  return rights?.[action] ?? (reads ? rights?.read : rights?.write);
}

/**
 * The first pattern that fits decides, so within a list the narrow ones must stand before the wide
 * ones. `/orders/7/settle` asks for `pos.use` only because its pattern comes before the general
 * one for `/orders`, which would ask for `order.create`. In the same way `/jobs/7/invoice` stands
 * before `/jobs`. The pattern for `/projects` leaves out `/projects/7/time` by its lookahead, so
 * writing down time needs no further permission here.
 */
type RoutePermission = readonly [path: RegExp, permission: Permission];

/** Requests that share their capability key with others and need a permission of their own as well. */
const ROUTE_PERMISSIONS: Readonly<Record<'read' | 'write', readonly RoutePermission[]>> = {
  read: [
    [/^\/users(\/|$)/, 'user.manage'],
    [/^\/suppliers\/./, 'supplier.view'],
    [/^\/payments$/, 'bill.view'],
    [/^\/bank-accounts\/./, 'payment.create'],
    [/^\/batches\/./, 'batch.manage'],
  ],
  write: [
    [/^\/settings\/./, 'settings.manage'],
    [/^\/opening-balances\/transfer-to-capital$/, 'settings.manage'],
    [/^\/consolidation\/groups$/, 'settings.manage'],
    [/^\/pharmacy\/(country-reviews|dispensers|medicines)$/, 'settings.manage'],
    [/^\/pharmacy\/receipts$/, 'purchase.create'],
    [/^\/pharmacy\/writeoff/, 'inventory.adjust'],
    [/^\/cashbook(\/|$)/, 'account.manage'],
    [/^\/recurring-(invoices|bills)$/, 'account.manage'],
    [/^\/expense-schedules$/, 'account.manage'],
    [/^\/(payment|disbursement)-approvals\//, 'payment.approve'],
    [/^\/payments\/[^/]+\/allocations\//, 'correction.approve'],
    [/^\/payments\/[^/]+\/apply-advance$/, 'bill.create'],
    [/^\/projects(?!\/[^/]+\/time$)/, 'project.manage'],
    [/^\/appointments\/[^/]+\/convert/, 'job.create'],
    [/^\/jobs\/[^/]+\/invoice$/, 'job.view'],
    [/^\/jobs(\/|$)/, 'job.create'],
    [/^\/vehicles(\/|$)/, 'asset.manage'],
    [/^\/job-cards(\/|$)/, 'jobcard.create'],
    [/^\/tables(\/|$)/, 'table.manage'],
    [/^\/menu(\/|$)/, 'menu.manage'],
    [/^\/orders\/[^/]+\/settle$/, 'pos.use'],
    [/^\/orders\/[^/]+\/kitchen$/, 'kitchen.update'],
    [/^\/orders(\/|$)/, 'order.create'],
    [/^\/(manufacturing|production-orders$)/, 'manufacturing.manage'],
    [/^\/production-orders\/[^/]+\/release$/, 'production.release'],
    [/^\/production-orders\/[^/]+\//, 'production.post'],
  ],
};

/** The permission that this request needs besides its capability keys, if any. */
export function routePermission(method: string, path: string): Permission | undefined {
  // Every method but `GET` counts as writing. Undefined means that nothing more is asked, not that
  // the request is refused: reading `/suppliers` gives undefined, while `/suppliers/9` gives
  // `supplier.view`, because that pattern wants at least one character after the slash. The
  // patterns carry no `g` flag, which would make `test` remember its position from one request to
  // the next.
  return ROUTE_PERMISSIONS[method === 'GET' ? 'read' : 'write'].find(([route]) => route.test(path))?.[1];
}
