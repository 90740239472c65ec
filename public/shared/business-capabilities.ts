/**
 * Which business feature a server request belongs to, and which rights it needs. The page asks before it offers an
 * action and the book server asks before it performs one, so both always agree.
 */

export interface BusinessFeature {
  /** A group word, a dot and a feature word. */
  readonly id: string;
  readonly group: string;
  readonly label: string;
  /** The module that must be enabled for the feature; "core" is always there. */
  readonly module: string;
  /** Server paths that belong to the feature, each with everything below it. */
  readonly paths: readonly string[];
  /** Features that must be on for this one. */
  readonly requires: readonly string[];
  /** True for what a business cannot turn off. */
  readonly mandatory: boolean;
  readonly description: string;
}

export const CAPABILITY_ACTIONS = [
  'view',
  'create',
  'edit',
  'delete',
  'post',
  'reverse',
  'print',
  'import',
  'export',
] as const;

export type CapabilityAction = (typeof CAPABILITY_ACTIONS)[number];

/** What a business switched off, and what it denied to its roles. */
export interface CapabilityPolicy {
  readonly version: 1;
  readonly revision: number;
  /** Feature ids. */
  readonly disabled: readonly string[];
  /** Role to capability keys: a feature id, a dot and an action. */
  readonly role_denied: Readonly<Record<string, readonly string[]>>;
}

export const EMPTY_CAPABILITY_POLICY: CapabilityPolicy = { version: 1, revision: 0, disabled: [], role_denied: {} };

type FeatureRow = [
  id: string,
  group: string,
  label: string,
  module: string,
  paths: string[],
  rules?: { requires?: string[]; mandatory?: boolean },
];

/** The order decides which feature a path belongs to when two name the same prefix. */
const FEATURE_ROWS: FeatureRow[] = [
  ['catalog.products', 'Catalog', 'Products', 'inventory', ['/products']],
  ['catalog.services', 'Catalog', 'Services', 'services', ['/services']],
  ['catalog.categories', 'Catalog', 'Categories', 'inventory', ['/categories']],
  ['catalog.units', 'Catalog', 'Units', 'inventory', ['/units']],
  [
    'catalog.prices',
    'Catalog',
    'Prices',
    'inventory',
    ['/price-lists', '/product-prices', '/prices'],
    { requires: ['catalog.products'] },
  ],
  [
    'inventory.visibility',
    'Inventory',
    'Stock visibility',
    'inventory',
    ['/inventory', '/stock', '/warehouses', '/locations'],
  ],
  [
    'inventory.opening',
    'Inventory',
    'Opening stock',
    'inventory',
    ['/opening-stock'],
    { requires: ['catalog.products'] },
  ],
  [
    'inventory.adjustments',
    'Inventory',
    'Stock adjustments',
    'inventory',
    ['/stock-adjustments'],
    { requires: ['catalog.products'] },
  ],
  [
    'inventory.transfers',
    'Inventory',
    'Stock transfers',
    'inventory',
    ['/stock-transfers'],
    { requires: ['catalog.products'] },
  ],
  ['inventory.counts', 'Inventory', 'Stock counts', 'inventory', ['/stock-counts'], { requires: ['catalog.products'] }],
  ['sales.printing', 'Sales', 'Invoice printing', 'core', [], { requires: ['sales.invoices'] }],
  ['sales.invoices', 'Sales', 'Sales invoices', 'core', ['/sales', '/invoices']],
  ['sales.pos', 'Sales', 'Point of sale', 'pos', ['/pos'], { requires: ['sales.invoices'] }],
  ['sales.quotations', 'Sales', 'Quotations', 'core', ['/quotations']],
  [
    'sales.orders',
    'Sales',
    'Sales and customer orders',
    'core',
    ['/sales-orders', '/customer-pos', '/delivery-challans'],
  ],
  ['sales.returns', 'Sales', 'Sales returns', 'core', ['/returns']],
  ['sales.discounts', 'Sales', 'Sales discounts', 'core', [], { requires: ['sales.invoices'] }],
  ['purchases.bills', 'Purchases', 'Purchases and supplier bills', 'purchasing', ['/purchases', '/bills']],
  ['purchases.orders', 'Purchases', 'Purchase orders and receipts', 'purchasing', ['/purchase-orders']],
  ['purchases.returns', 'Purchases', 'Purchase returns', 'purchasing', ['/purchase-returns']],
  ['parties.customers', 'Parties', 'Customers', 'core', ['/customers']],
  ['parties.suppliers', 'Parties', 'Suppliers', 'core', ['/suppliers']],
  ['parties.statements', 'Parties', 'Party statements', 'core', ['/statements', '/aging']],
  ['money.receipts', 'Money', 'Customer receipts', 'core', ['/receipts', '/payment-requests']],
  [
    'money.payments',
    'Money',
    'Supplier payments',
    'core',
    ['/payments', '/payment-approvals', '/disbursement-approvals'],
  ],
  ['money.expenses', 'Money', 'Expenses', 'core', ['/expenses', '/expense-schedules']],
  [
    'money.cash',
    'Money',
    'Cash accounts and cashbook',
    'core',
    ['/cashbook', '/cash-accounts', '/cash-registers', '/cashier-sessions'],
  ],
  ['money.bank', 'Money', 'Bank accounts', 'core', ['/bank-accounts']],
  ['money.reconciliation', 'Money', 'Bank reconciliation', 'core', ['/bank']],
  ['accounting.chart', 'Accounting', 'Chart of accounts', 'core', ['/accounts']],
  ['accounting.journals', 'Accounting', 'Journal vouchers', 'core', ['/journal']],
  ['accounting.opening', 'Accounting', 'Opening balances', 'core', ['/opening-balances']],
  ['accounting.periods', 'Accounting', 'Fiscal periods and locks', 'core', ['/fiscal-periods']],
  ['accounting.consolidation', 'Accounting', 'Entity consolidation working papers', 'core', ['/consolidation']],
  [
    'accounting.statementNotes',
    'Accounting',
    'Notes to the financial statements (AFRS for SSEs)',
    'core',
    ['/reports/statement-notes'],
  ],
  ['accounting.reversals', 'Accounting', 'Reversals and corrections', 'core', ['/correction-approvals']],
  ['accounting.assets', 'Accounting', 'Fixed assets and depreciation', 'advanced-accounting', ['/fixed-assets']],
  ['accounting.budgets', 'Accounting', 'Budgets', 'advanced-accounting', ['/budgets', '/budgeting']],
  [
    'accounting.dimensions',
    'Accounting',
    'Projects and cost centres',
    'advanced-accounting',
    ['/dimensions', '/cost-centres', '/cost-centers'],
  ],
  [
    'accounting.recurring',
    'Accounting',
    'Recurring documents',
    'advanced-accounting',
    ['/recurring', '/recurring-journals'],
  ],
  ['accounting.fx', 'Accounting', 'Currency and exchange rates', 'core', ['/fx', '/currencies']],
  [
    'administration.business',
    'Administration',
    'Business settings',
    'core',
    ['/settings', '/onboarding'],
    { mandatory: true },
  ],
  ['administration.taxes', 'Administration', 'Tax locations, rules and reviews', 'core', ['/tax', '/withholding']],
  [
    'administration.users',
    'Administration',
    'Users and role permissions',
    'core',
    ['/users', '/members', '/roles'],
    { mandatory: true },
  ],
  ['administration.audit', 'Administration', 'Audit trail', 'core', ['/audit-logs']],
  ['administration.compliance', 'Administration', 'Compliance and privacy workflows', 'core', ['/compliance']],
  ['data.import', 'Data & integrations', 'Imports', 'core', ['/import']],
  ['data.export', 'Data & integrations', 'Exports', 'core', ['/export']],
  [
    'data.backup',
    'Data & integrations',
    'Backups and recovery',
    'core',
    ['/backup', '/cloud-backups'],
    { mandatory: true },
  ],
  ['data.integrations', 'Data & integrations', 'Integrations and webhooks', 'core', ['/integrations', '/webhooks']],
  ['assistance.voice', 'AI & voice', 'Voice capture and transcription', 'core', ['/ai-entry/transcribe']],
  [
    'assistance.commands',
    'AI & voice',
    'Reviewed AI and typed commands',
    'core',
    ['/ai-entry/commands', '/ai-entry/interpret'],
  ],
  ['manufacturing.bom', 'Manufacturing', 'Bills of materials', 'manufacturing', ['/bom']],
  ['manufacturing.mrp', 'Manufacturing', 'Material planning', 'manufacturing', ['/mrp']],
  ['payroll.attendance', 'Payroll', 'Attendance and leave', 'payroll', ['/attendance', '/leave']],
  ['payroll.employees', 'Payroll', 'Employee register', 'payroll', ['/employees']],
  ['payroll.advances', 'Payroll', 'Salary advances', 'payroll', ['/payroll/advances']],
  [
    'operations.manufacturing',
    'Operations',
    'Manufacturing and production',
    'manufacturing',
    ['/manufacturing', '/production-orders', '/bom', '/mrp'],
  ],
  ['operations.payroll', 'Operations', 'Payroll', 'payroll', ['/payroll']],
  ['operations.appointments', 'Operations', 'Appointments', 'appointments', ['/appointments']],
  ['operations.projects', 'Operations', 'Projects and time', 'projects', ['/projects', '/time-entries']],
  [
    'operations.restaurant',
    'Operations',
    'Restaurant orders and tables',
    'restaurant',
    ['/tables', '/orders', '/kitchen', '/menu'],
  ],
  [
    'operations.workshop',
    'Operations',
    'Workshop jobs',
    'workshop',
    ['/jobs', '/jobcards', '/job-cards', '/vehicles', '/assets'],
  ],
  ['operations.pharmacy', 'Operations', 'Batches and expiry', 'pharmacy', ['/batches', '/expiry', '/pharmacy']],
  ['operations.rental', 'Operations', 'Rental contracts', 'rental', ['/contracts', '/rentals']],
];

export const BUSINESS_FEATURES: readonly BusinessFeature[] = FEATURE_ROWS.map(
  ([id, group, label, module, paths, { requires = [], mandatory = false } = {}]) => ({
    id,
    group,
    label,
    module,
    paths,
    requires,
    mandatory,
    description: `${label}. Turning this off retains historical records and ledger reporting.`,
  }),
);

/** The server reads behind each report that can be printed or exported; ":id" stands for a record's id. */
const DOCUMENT_SOURCES = {
  tb: ['/ledger/trial-balance'],
  pl: ['/ledger/pl'],
  bs: ['/ledger/balance-sheet'],
  gl: ['/ledger/gl/:id'],
  audit: ['/audit-logs'],
  coa: ['/accounts'],
  cf: ['/reports/cash-flow'],
  cstmt: ['/customers/:id/history'],
  vstmt: ['/suppliers/:id/history'],
  'fa-sch': ['/fixed-assets'],
  'fa-dep': ['/fixed-assets'],
  'pr-sum': ['/employees'],
  'pr-ded': ['/employees'],
  'sale-sum': ['/sales'],
  'sale-item': ['/sales'],
  'sale-cust': ['/sales'],
  'pur-sum': ['/purchases'],
  'stk-move': ['/reports/stock-history'],
  reorder: ['/reports/lowstock'],
  'wip-rep': ['/production-orders', '/reports/inventory'],
  c1: ['/reports/customer-aging'],
  c2: ['/employees', '/ledger/pl'],
  'ar-age': ['/reports/customer-aging'],
  'ap-age': ['/reports/supplier-aging'],
  'stk-val': ['/reports/inventory'],
  'tax-sum': ['/reports/tax'],
  displayed: [
    '/reports/summary',
    '/reports/trend',
    '/reports/products',
    '/reports/customers',
    '/reports/lowstock',
    '/reports/inventory',
  ],
  localSummary: ['/reports/summary'],
  thirtyDay: ['/reports/summary', '/reports/trend', '/reports/products', '/reports/expenses'],
  management: ['/ledger/pl', '/reports/cash-flow'],
  board: [
    '/reports/financial-statements',
    '/ledger/pl',
    '/ledger/balance-sheet',
    '/reports/cash-flow',
    '/reports/customer-aging',
    '/reports/supplier-aging',
  ],
  payrollRegister: ['/payroll/runs/:id'],
  bankStatus: ['/bank-accounts/:id/register'],
} as const satisfies Readonly<Record<string, readonly string[]>>;
export type DocumentSource = keyof typeof DOCUMENT_SOURCES;
export const REPORT_DOCUMENT_SOURCES: Readonly<Record<string, readonly string[]>> = DOCUMENT_SOURCES;

export const REPORT_DOCUMENT_ROUTES: readonly string[] = [...new Set(Object.values(REPORT_DOCUMENT_SOURCES).flat())];

/** Paths that carry the application itself and need no right of their own. */
const INFRASTRUCTURE = [
  '/auth',
  '/_health',
  '/_diagnostics',
  '/sync',
  '/navigation',
  '/modules',
  '/capabilities',
  '/healthz',
  '/readyz',
];

/** By path. Of two features that name the same one, it is the first one's. */
const FEATURE_AT: ReadonlyMap<string, string> = new Map(
  BUSINESS_FEATURES.flatMap(({ id, paths }) => paths.map((path) => [path, id] as const)).reverse(),
);

/** The feature that a server path belongs to. For parties, returns and payments the body of the write decides. */
export function featureForPath(path: string, body?: unknown): string | undefined {
  const route = requestPath(path);
  const sent = fields(body);
  if (INFRASTRUCTURE.some((prefix) => isUnder(route, prefix))) return undefined;
  if (/\/(customers|suppliers)\/[^/]+\/(statement|ledger)/.test(route)) return 'parties.statements';

  const report = /^\/(?:reports|ledger)\/([^/]*)/.exec(serverPath(path));
  if (report) return `reports.${word(report[1])}`;

  if (isUnder(route, '/parties')) {
    if (/\/(statement|open-documents)/.test(route)) return 'parties.statements';
    return (sent.party_type ?? sent.partyType) === 'supplier' ? 'parties.suppliers' : 'parties.customers';
  }
  if (isUnder(route, '/returns')) {
    if (sent.purchase_id || sent.ref_purchase_id || sent.direction === 'purchase_return') return 'purchases.returns';
  }
  if (isUnder(route, '/payments') && sent.direction === 'receipt') return 'money.receipts';
  if (/\/customers\/[^/]+\/(refund|credit)/.test(route)) return 'sales.returns';
  if (/\/suppliers\/[^/]+\/(refund|credit)/.test(route)) return 'purchases.returns';
  if (/\/(sales|invoices)\/[^/]+\/(pay|payments?|receipts?)(\/[^/]+)?$/.test(route)) return 'money.receipts';
  if (/\/(purchases|bills)\/[^/]+\/(pay|payments?)(\/[^/]+)?$/.test(route)) return 'money.payments';

  for (let path = route; path; path = path.slice(0, path.lastIndexOf('/'))) {
    const feature = FEATURE_AT.get(path);
    if (feature) return feature;
  }

  const first = route.split('/')[1];
  return first ? `tools.${word(first)}` : undefined;
}

const REVERSALS = ['reverse', 'correct', 'void', 'refund'];
const SETTLEMENTS = ['pay', 'payment', 'payments', 'receipt', 'receipts'];

/** Last words of the writes that post a record which is there already. */
const POSTINGS = [
  'post',
  'approve',
  'close',
  'lock',
  'calculate',
  'pay',
  'receive',
  'complete',
  'material-issue',
  'labor',
  'overhead',
  'depreciate',
  'dispose',
  'bill',
  'settle',
  'run',
];

/** Creates that post at once. */
const POSTED_CREATES = [
  '/sales',
  '/purchases',
  '/payments',
  '/expenses',
  '/journal',
  '/opening-balances',
  '/opening-balances/money',
  '/stock-adjustments',
  '/stock-transfers',
  '/pos/checkout',
];

/** The one or two actions that a request performs. */
export function actionsForRequest(method: string, path: string): CapabilityAction[] {
  const route = requestPath(path);
  const segments = route.split('/');
  const last = segments.at(-1) ?? '';
  const reads = method === 'GET';

  if (!reads && REVERSALS.includes(last)) return ['reverse'];
  if (!reads && (segments.includes('import') || segments.includes('imports'))) return ['import'];
  if (segments.includes('export') || segments.includes('exports')) return ['export'];
  if (reads && /\.(pdf|csv)$/.test(route)) return ['export'];
  if (reads) return last === 'print' || last === 'print-document' ? ['print'] : ['view'];
  if (method === 'DELETE') return ['delete'];
  if (method === 'PUT' || method === 'PATCH') return ['edit'];
  if (method === 'POST' && SETTLEMENTS.includes(last)) return ['create', 'post'];
  if (POSTINGS.includes(last)) return ['post'];
  if (POSTED_CREATES.includes(route)) return ['create', 'post'];
  return ['create'];
}

interface CapabilityRequest {
  method: string;
  route: string;
  sent: Record<string, unknown>;
}

interface ExtraKeys {
  keys: string[];
  /** Absent: any method but GET. */
  method?: string;
  route: RegExp;
  when?: (sent: Record<string, unknown>) => boolean;
}

const RECEIPT = ['money.receipts.create', 'money.receipts.post'];

/** Writes that may give a customer a discount. Orders and quotations count, too, because the invoice takes it from there. */
const DISCOUNTED =
  /^\/(sales|pos\/checkout|invoices(\/[^/]+)?|recurring-invoices|quotations|sales-orders|customer-pos(\/[^/]+\/invoice)?|jobs|job-cards)$/;

/** The lists of lines in their bodies. */
const LINES = ['items', 'service_items', 'lines', 'parts', 'labour'];

/** Requests that do the work of a second feature as well, and so need its rights too. */
const EXTRA_KEYS: ExtraKeys[] = [
  { method: 'GET', route: /^\/sales\/[^/]+\/print$/, keys: ['sales.printing.print'] },
  { method: 'GET', route: /^\/sales\/[^/]+\/export$/, keys: ['sales.printing.export'] },
  { route: DISCOUNTED, when: givesDiscount, keys: ['sales.discounts.create'] },
  { method: 'POST', route: /^\/stock-adjustments$/, when: countsStock, keys: ['inventory.counts.create'] },
  // The differences that a count finds are posted as an adjustment.
  {
    method: 'POST',
    route: /^\/stock-counts$/,
    keys: ['inventory.adjustments.create', 'inventory.adjustments.post'],
  },
  { route: /^\/(sales|invoices|pos\/checkout|customer-pos\/[^/]+\/invoice)$/, when: takesMoney, keys: RECEIPT },
  {
    method: 'POST',
    route: /\/(quotations|sales-orders|customer-pos|appointments|jobs)\/[^/]+\/(convert|invoice)$/,
    keys: ['sales.invoices.create'],
  },
  // Like a journal, a loan repayment or a recurring entry may post to any account.
  {
    method: 'POST',
    route: /^\/(loans\/repayments|recurring(\/run-now\/[^/]+)?)$/,
    keys: ['accounting.journals.create', 'accounting.journals.post'],
  },
  { method: 'POST', route: /^\/recurring-invoices\/generate$/, keys: ['sales.invoices.create'] },
  { method: 'POST', route: /^\/recurring-bills\/generate$/, keys: ['purchases.bills.create'] },
  { method: 'POST', route: /^\/(projects|job-cards|contracts)\/[^/]+\/bill$/, keys: ['sales.invoices.create'] },
  { method: 'POST', route: /^\/appointments\/[^/]+\/convert-reviewed$/, keys: ['sales.invoices.create'] },
  { method: 'POST', route: /^\/orders\/[^/]+\/settle$/, keys: ['sales.invoices.create', ...RECEIPT] },
  { method: 'POST', route: /^\/recurring-invoices\/[^/]+\/generate$/, keys: ['sales.invoices.create'] },
  { method: 'POST', route: /^\/contracts\/[^/]+\/deposits$/, keys: ['money.receipts.create'] },
  { method: 'POST', route: /^\/recurring-bills\/[^/]+\/generate$/, keys: ['purchases.bills.create'] },
  {
    method: 'POST',
    route: /^\/(expense-schedules\/[^/]+\/run|projects\/[^/]+\/expenses)$/,
    keys: ['money.expenses.create'],
  },
  { route: new RegExp(`/(${REVERSALS.join('|')})$`), keys: ['accounting.reversals.reverse'] },
];

/** Every capability key that a request needs; none for the application's own paths. */
export function requestCapabilityKeys(method: string, path: string, body?: unknown): string[] {
  const feature = featureForPath(path, body);
  if (!feature) return [];
  const request = { method, route: requestPath(path), sent: fields(body) };
  return [
    ...actionsForRequest(method, path).map((action) => `${feature}.${action}`),
    ...EXTRA_KEYS.filter((extra) => applies(extra, request)).flatMap(({ keys }) => keys),
  ];
}

/**
 * Reads that every document needs: places, accounts, tax rules and the day of a reversal. A person who may write documents may
 * read these, even if the policy closes the pages on which they are kept.
 */
export const GROUNDS = /^\/(locations|warehouses|accounts|fiscal-periods\/reversal-day|tax\/(codes|rates|location))$/;

/** The feature part of a capability key. */
export const featureOfKey = (key: string): string => key.slice(0, key.lastIndexOf('.'));

/** Why the business's policy refuses these keys to a role, as a sentence; nothing when it doesn't. */
export function capabilityRefusal(
  policy: CapabilityPolicy | null | undefined,
  role: string,
  keys: readonly string[],
): string | undefined {
  if (!policy) return undefined;
  const denied = role !== 'owner' && Object.hasOwn(policy.role_denied, role) ? policy.role_denied[role] : undefined;
  for (const key of keys) {
    const feature = featureOfKey(key);
    if (policy.disabled.includes(feature)) {
      return `${feature} is disabled for this business. Historical data is retained.`;
    }
    if (denied?.includes(key) || denied?.includes(`${feature}.view`)) return `This role cannot ${key}.`;
  }
  return undefined;
}

export type PharmacyCapabilityState = 'enabled' | 'disabled' | 'unknown';

/** Whether regulated stock is on, read from a module list that may be old or damaged. */
export function pharmacyCapabilityState(modules: unknown): PharmacyCapabilityState {
  if (!Array.isArray(modules)) return 'unknown';
  const states = modules.map(pharmacyEntryState);
  if (states.includes('disabled')) return 'disabled';
  if (states.includes('unknown')) return 'unknown';
  return states.includes('enabled') ? 'enabled' : 'disabled';
}

/** What one entry of a module list says about the pharmacy module; nothing when it is about another. */
function pharmacyEntryState(entry: unknown): PharmacyCapabilityState | undefined {
  if (typeof entry === 'string') return entry === 'pharmacy' ? 'enabled' : undefined;
  if (typeof entry !== 'object' || entry === null) return 'unknown';
  const { id, moduleId, module_id, enabled, active } = fields(entry);
  const ids = new Set([id, moduleId, module_id].filter((value) => value !== undefined));
  const [name] = ids;
  if (ids.size !== 1 || typeof name !== 'string') return 'unknown';
  if (name !== 'pharmacy') return undefined;
  const switches = [enabled, active].filter((value) => value !== undefined);
  if (switches.includes(false)) return 'disabled';
  return switches.every((value) => value === true) ? 'enabled' : 'unknown';
}

/** The path without the API's prefix and without a query. */
const serverPath = (path: string) => path.replace(/[?#].*$/s, '').replace(/^\/api(?=\/)/, '');

/** The path as the tables write it, without a slash at the end. */
const requestPath = (path: string) => serverPath(path).replace(/(?<=.)\/$/, '');

const isUnder = (route: string, prefix: string) => route === prefix || route.startsWith(`${prefix}/`);

const word = (segment = '') => segment.replace(/[^a-z0-9-]/g, '');

const fields = (value: unknown): Record<string, unknown> =>
  typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {};

function applies({ method, route, when }: ExtraKeys, request: CapabilityRequest): boolean {
  const sameMethod = method ? method === request.method : request.method !== 'GET';
  return sameMethod && route.test(request.route) && (when?.(request.sent) ?? true);
}

const isAmount = (value: unknown) => /[1-9]/.test(String(value ?? ''));

const isDiscounted = (sent: Record<string, unknown>) =>
  [sent.discount, sent.discount_minor, sent.discount_percent].some(isAmount);

function givesDiscount(sent: Record<string, unknown>): boolean {
  const lines = LINES.flatMap((name) => sent[name] ?? []);
  return [sent, ...lines].some((part) => isDiscounted(fields(part)));
}

/** Whether an adjustment gives counted quantities, not changes. */
function countsStock({ items }: Record<string, unknown>): boolean {
  return [items ?? []].flat().some((item) => fields(item).counted_qty !== undefined);
}

function takesMoney(sent: Record<string, unknown>): boolean {
  const splits = sent.payment_splits;
  return isAmount(sent.amount_received) || isAmount(sent.amount_paid) || (Array.isArray(splits) && splits.length > 0);
}
