import { isUuid } from '../../../packages/shared/uuid.ts';

/** A kind of write that is kept on the device until its outcome is known. */
export interface SubmissionRoute {
  /** `{id}` is any one segment, `{uuid}` a document id, `/**` at the end the path itself and everything below it. */
  readonly path: string;
  readonly methods: readonly string[];
  /** Kept only when the caller brings an `Idempotency-Key` of its own. */
  readonly keyed: boolean;
  /** The server knows a repeat by the id in the body, so what it has no record of may be sent again. */
  readonly repeatable: boolean;
  /** Where the answer names the record that was made; the first of these that is present counts. */
  readonly outcome: readonly string[];
}

/** The path of a row, for tables that say more about a route, such as what its answer must prove. */
export type SubmissionPath = (typeof SUBMISSION_ROUTES)[number]['path'];

export interface SubmissionRouteMatch {
  readonly route: SubmissionRoute & { readonly path: SubmissionPath };
  /** What stands in the path's places, in order. */
  readonly ids: readonly string[];
}

export const DEFAULT_OUTCOME = ['paymentId', 'reversalId', 'id', 'invoiceId', 'billId'] as const;

const ONCE = { repeatable: false };
const SALE = { outcome: ['sale_id'] };

/** The more exact path stands first. */
const SUBMISSION_ROUTES = [
  // Documents and money
  ...rows({}, '/sales', '/purchases', '/payments', '/expenses', '/journal', '/opening-balances'),
  ...rows({}, '/opening-balances/money'),
  ...rows({}, '/sales/{id}/pay', '/purchases/{id}/pay'),
  ...rows({}, '/invoices', '/invoices/{id}/post', '/invoices/{id}/payment', '/invoices/{id}/reverse'),
  ...rows({}, '/bills', '/bills/{id}/post', '/bills/{id}/payment', '/bills/{id}/reverse'),

  // What customers ordered, and how it leaves the house
  ...rows({}, '/customer-pos', '/customer-pos/{id}/deliver', '/customer-pos/{id}/invoice'),
  ...rows({}, '/sales-orders', '/sales-orders/{id}/deliver', '/delivery-challans', '/quotations'),

  // Returns, stock and what takes a document back
  ...rows({}, '/returns', '/purchase-returns', '/stock-adjustments', '/stock-transfers'),
  ...rows({}, '/products/{id}/adjust'),
  ...rows(ONCE, '/sales/{id}/reverse', '/purchases/{id}/reverse', '/returns/{id}/reverse'),
  ...rows(ONCE, '/purchase-returns/{id}/reverse', '/stock-adjustments/{id}/reverse', '/journal/{id}/correct'),
  ...rows(ONCE, '/delivery-challans/{id}/reverse'),
  ...rows({}, '/stock-transfers/{id}/reverse', '/purchases/{id}/reverse-services', '/expenses/{id}/reverse'),
  ...rows({}, '/journal/{id}/reverse', '/cashbook/{id}/reverse', '/production-completions/{id}/reverse'),

  // Customers and suppliers
  ...rows({}, '/customers/{id}/refund', '/suppliers/{id}/refund', '/customers/{id}/write-off'),
  ...rows({}, '/refunds/{id}/reverse', '/write-offs/{id}/reverse', '/credit-notes'),
  ...rows(ONCE, '/credit-notes/{id}/redeem', '/receivables/allowance'),
  ...rows({ ...ONCE, methods: ['PATCH'] }, '/credit-notes/{id}/void'),

  // Payments and approvals
  ...rows(ONCE, '/payments/{id}/reverse', '/payments/{id}/apply-advance', '/payments/{id}/allocations/{id}/release'),
  ...rows(ONCE, '/payment-approvals/{id}/approve', '/disbursement-approvals/{id}/approve'),
  ...rows({}, '/payment-requests', '/payment-requests/{id}/receive', '/payments/{id}/withholding/correct'),
  ...rows({}, '/purchase-orders'),
  ...rows(ONCE, '/purchase-orders/{id}/receive'),

  // Cash book, assets, loans and schedules
  ...rows({}, '/cashbook/transaction', '/cashbook/move', '/loans/repayments', '/recurring'),
  ...rows({}, '/fixed-assets', '/fixed-assets/{id}/depreciate', '/fixed-assets/{id}/dispose'),
  ...rows({}, '/expense-schedules', '/expense-schedules/{id}/status'),
  ...rows({ outcome: ['expense_id'] }, '/expense-schedules/{id}/run'),

  // Manufacturing
  ...rows(ONCE, '/production-orders', '/production-orders/{id}/material-issue', '/production-orders/{id}/labor'),
  ...rows(ONCE, '/production-orders/{id}/overhead', '/production-orders/{id}/complete'),
  ...rows(ONCE, '/production-orders/{id}/close'),
  ...rows({}, '/mrp/run', '/boms/{id}/revisions', '/boms/{id}/activate'),

  // Payroll
  ...rows(ONCE, '/payroll/runs/{id}/post', '/payroll/runs/{id}/reverse', '/payroll/settlements/{id}/reverse'),
  ...rows({ ...ONCE, outcome: ['payment_id'] }, '/payroll/runs/{id}/pay'),
  ...rows({ ...ONCE, outcome: ['advance_no'] }, '/payroll/advances'),
  ...rows(ONCE, '/payroll/advances/{id}/write-off', '/payroll/advances/{id}/repay', '/payroll/advances/{id}/reverse'),
  ...rows(ONCE, '/payroll/payment-batches/{id}/pay', '/payroll/tax-remittances'),

  // Budgets
  ...rows({}, '/budget-plans/copy'),
  ...rows({ ...ONCE, methods: ['PATCH'] }, '/budget-plans/{id}'),

  // Compliance
  ...rows({ methods: ['POST', 'PUT'], outcome: ['event_id'] }, '/compliance/uk-company'),
  ...rows({}, '/compliance/uk-vat/profile', '/compliance/uk-vat/reviews', '/compliance/uk-vat/sales'),
  ...rows({}, '/compliance/uk-vat/returns', '/compliance/uk-vat/sources/{uuid}', '/compliance/uk-vat/journals/{uuid}'),
  ...rows({}, '/compliance/uk-vat/invoices/{uuid}/post', '/compliance/uk-vat/bills/{uuid}/post'),
  ...rows({}, '/compliance/uk-accounts/packages/{uuid}', '/compliance/uk-accounts/packages/{uuid}/transitions'),
  ...rows({}, '/compliance/uk-ct/computations/{uuid}', '/compliance/uk-ct/computations/{uuid}/review'),
  ...rows({}, '/compliance/uk-ct/computations/{uuid}/post-provision'),
  ...rows({}, '/compliance/uk-ct/computations/{uuid}/settlements'),
  ...rows({}, '/compliance/cases', '/compliance/cases/{uuid}/erase-contact'),

  // Pharmacy
  ...rows({}, '/pharmacy/country-reviews', '/pharmacy/dispensers', '/pharmacy/medicines'),
  ...rows({}, '/pharmacy/receipts', '/pharmacy/batch-events', '/pharmacy/writeoffs'),

  // Groups of companies
  ...rows({}, '/consolidation/groups', '/consolidation/groups/{id}/papers'),

  // Rentals
  ...rows({}, '/rentals', '/rentals/{id}/archive', '/contracts', '/contracts/{id}/status'),
  ...rows({}, '/contracts/{id}/status/{id}/reverse', '/contracts/{id}/bill/{id}/reverse'),
  ...rows(SALE, '/contracts/{id}/bill'),
  ...rows({ outcome: ['movement.id'] }, '/contracts/{id}/deposits', '/contracts/{id}/deposits/{id}/reverse'),

  // Restaurant
  ...rows({}, '/tables', '/tables/{id}/archive', '/menu', '/menu/{id}/price', '/menu/{id}/archive', '/orders'),
  ...rows({}, '/orders/{id}/status', '/orders/{id}/kitchen', '/orders/{id}/move'),
  ...rows(SALE, '/orders/{id}/settle'),

  // Workshop
  ...rows({}, '/vehicles', '/vehicles/{id}/archive', '/job-cards', '/job-cards/{id}/status'),
  ...rows(SALE, '/job-cards/{id}/bill'),

  // Projects
  ...rows({ outcome: ['id'] }, '/projects'),
  ...rows(SALE, '/projects/{id}/bill'),
  ...rows(
    { outcome: ['task.id', 'time.id', 'expense_id', 'id'] },
    '/projects/{id}/tasks',
    '/projects/{id}/tasks/{id}/status',
    '/projects/{id}/time',
    '/projects/{id}/time/{id}/review',
    '/projects/{id}/expenses',
    '/projects/{id}/status',
  ),

  // Services
  ...rows({}, '/services', '/jobs', '/jobs/{id}/invoice', '/appointments', '/staff'),
  ...rows({ outcome: ['job_id'] }, '/appointments/{id}/convert-reviewed'),
  ...rows(
    { ...ONCE, methods: ['PATCH'] },
    '/jobs/{id}/status',
    '/appointments/{id}/status',
    '/appointments/{id}/reschedule',
  ),

  ...rows({ ...ONCE, keyed: true }, '/fiscal-periods/{id}/close', '/fiscal-periods/{id}/lock'),
  // Whatever else happens here is kept once the screen gives it a key.
  ...rows({ ...ONCE, keyed: true }, '/production-orders/**', '/payroll/**', '/budgets', '/fiscal-periods/**'),
  // The till enters what it sells without one: the next new item must not wait for the last.
  ...rows({ keyed: true }, '/budgets/**', '/products'),
] as const;

/** The row of a path. With a method, the row that keeps such a write. */
export function submissionRoute(path: string, method?: string): SubmissionRouteMatch | undefined {
  for (const { route, pattern } of PATTERNS) {
    if (method !== undefined && !route.methods.includes(method)) continue;
    const ids = pattern.exec(path)?.slice(1);
    if (ids && (!route.path.includes('{uuid}') || ids.every(isUuid))) return { route, ids };
  }
  return undefined;
}

/**
 * Whether a write is kept on the device until its outcome is known. Asked with the caller's own options, before any key
 * is added to them.
 */
export function recoverablePath(
  path: string,
  { method, headers }: { method?: string; headers?: Readonly<Record<string, string>> } = {},
): boolean {
  const kept = method !== undefined && submissionRoute(path, method);
  return kept ? !kept.route.keyed || Boolean(headers?.['Idempotency-Key']) : false;
}

const PATTERNS = SUBMISSION_ROUTES.map((route) => {
  const places = route.path.replace(/\{\w+\}/g, '([^/?#]+)').replace('/**', '(?:/[^?#]+)?');
  return { route, pattern: new RegExp(`^${places}$`) };
});

function rows<const Path extends string>(
  flags: Partial<Omit<SubmissionRoute, 'path'>>,
  ...paths: readonly Path[]
): (SubmissionRoute & { readonly path: Path })[] {
  const { methods = ['POST'], keyed = false, repeatable = true, outcome = DEFAULT_OUTCOME } = flags;
  return paths.map((path) => ({ path, methods, keyed, repeatable, outcome }));
}
