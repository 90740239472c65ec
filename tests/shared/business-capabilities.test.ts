/*
 * Follows a request from its address to the decision whether a role may make it. The path, and
 * sometimes the body, picks a feature; method and path pick the actions; feature and action joined
 * by a dot make a key such as sales.invoices.create. A request may need further keys for what it
 * does on the side, such as giving a discount or taking money. The policy is then asked about the
 * keys and answers with a refusal text, or undefined when nothing stands in the way.
 */
import { expect, test } from 'vitest';
import {
  actionsForRequest,
  BUSINESS_FEATURES,
  capabilityRefusal,
  EMPTY_CAPABILITY_POLICY,
  featureForPath,
  pharmacyCapabilityState,
  REPORT_DOCUMENT_ROUTES,
  REPORT_DOCUMENT_SOURCES,
  requestCapabilityKeys,
} from '../../public/shared/business-capabilities.ts';

// Route patterns such as /ledger/gl/:id are read like real paths, and an /api prefix or a query
// string changes nothing. Where one path serves two sides, the body decides: a supplier as party
// type, in either spelling, leads to parties.suppliers. An empty purchase_id does not make a
// return a purchase return, and a payment without a direction counts as money.payments. A path
// that belongs to no feature gives undefined.
test.each<[path: string, body: object | undefined, feature: string | undefined]>([
  ['/auth/me', undefined, undefined],
  ['/', undefined, undefined],
  ['/stock/7', undefined, 'inventory.visibility'],
  ['/stock-adjustments', undefined, 'inventory.adjustments'],
  ['/bom/5', undefined, 'manufacturing.bom'],
  ['/payroll/advances/7/reverse', undefined, 'payroll.advances'],
  ['/recurring-invoices/generate', undefined, 'tools.recurring-invoices'],
  ['/reports/statement-notes', undefined, 'reports.statement-notes'],
  ['/ledger/gl/:id', undefined, 'reports.gl'],
  ['/reports/', undefined, 'reports.'],
  ['/customers/:id/history', undefined, 'parties.customers'],
  ['/customers/5/statement.pdf', undefined, 'parties.statements'],
  ['/customers/5/refund', undefined, 'sales.returns'],
  ['/suppliers/5/credits', undefined, 'purchases.returns'],
  ['/bank-accounts/:id/register', undefined, 'money.bank'],
  ['/payroll/runs/:id', undefined, 'operations.payroll'],
  ['/parties', { party_type: 'supplier' }, 'parties.suppliers'],
  ['/parties', { partyType: 'supplier' }, 'parties.suppliers'],
  ['/parties/5/open-documents', undefined, 'parties.statements'],
  ['/returns', { direction: 'purchase_return' }, 'purchases.returns'],
  ['/returns', { purchase_id: '' }, 'sales.returns'],
  ['/payments', { direction: 'receipt' }, 'money.receipts'],
  ['/payments', {}, 'money.payments'],
  ['/invoices/5/payment/7', undefined, 'money.receipts'],
  ['/bills/5/pay', undefined, 'money.payments'],
  ['/api/sales/5?limit=1', undefined, 'sales.invoices'],
])('%s %j belongs to %s', (path, body, feature) => {
  expect(featureForPath(path, body)).toBe(feature);
});

// The last part of a path names an action only together with a fitting method: POST to
// /sales/5/reverse reverses, while GET on the same path just views. Some requests do two things at
// once, so paying a sale is both create and post. The order in the list counts, because the arrays
// are compared as they stand.
test.each<[method: string, path: string, actions: string[]]>([
  ['POST', '/sales/5/reverse', ['reverse']],
  ['GET', '/sales/5/reverse', ['view']],
  ['POST', '/import/accounts', ['import']],
  ['GET', '/backup/export', ['export']],
  ['GET', '/reports/tax.csv', ['export']],
  ['GET', '/sales/5/print', ['print']],
  ['DELETE', '/accounts/5', ['delete']],
  ['PATCH', '/jobs/5/complete', ['edit']],
  ['POST', '/sales/5/pay', ['create', 'post']],
  ['POST', '/production-orders/5/material-issue', ['post']],
  ['POST', '/pos/checkout', ['create', 'post']],
  ['POST', '/quotations', ['create']],
])('%s %s does %j', (method, path, actions) => {
  expect(actionsForRequest(method, path)).toEqual(actions);
});

/**
 * An invoice and a receipt each need two rights, since saving them also posts them. A sale with
 * money received needs both pairs, four keys in all.
 */
const SALE = ['sales.invoices.create', 'sales.invoices.post'];
const RECEIPT = ['money.receipts.create', 'money.receipts.post'];

// The feature's own keys come first and the additional ones after them, in a fixed order. An
// amount adds a right only when it is not zero, however the zero is written: a discount of '0.00'
// and an amount_received of '0' add nothing, while '10' adds the two receipt keys. Discounts are
// looked for in the body itself and in its lists of lines too. Turning one document into another
// asks for the rights of the result as well, so converting a quotation also needs
// sales.invoices.create.
test.each<[method: string, path: string, body: object | undefined, keys: string[]]>([
  ['GET', '/modules', undefined, []],
  ['POST', '/sales', { discount: '0.00', amount_received: '0' }, SALE],
  ['POST', '/sales', { amount_received: '10' }, [...SALE, ...RECEIPT]],
  ['POST', '/sales', { payment_splits: [{}] }, [...SALE, ...RECEIPT]],
  ['POST', '/sales', { items: [{ discount_minor: 5 }] }, [...SALE, 'sales.discounts.create']],
  // Another spelling of the same request must not shed a right.
  ['POST', '/sales/', { discount: '5' }, [...SALE, 'sales.discounts.create']],
  ['POST', '/sales', { discount: '0', discount_minor: 500 }, [...SALE, 'sales.discounts.create']],
  ['POST', '/sales', { service_items: [{ discount: '5' }] }, [...SALE, 'sales.discounts.create']],
  // Agreed first and invoiced then, it is a discount all the same.
  ['POST', '/sales-orders', { discount: '5' }, ['sales.orders.create', 'sales.discounts.create']],
  ['PUT', '/invoices/5', { items: [{ discount_percent: '5' }] }, ['sales.invoices.edit', 'sales.discounts.create']],
  ['POST', '/quotations', { lines: [{ discount_percent: '0' }] }, ['sales.quotations.create']],
  ['POST', '/job-cards', { labour: [{ discount: '5' }] }, ['operations.workshop.create', 'sales.discounts.create']],
  ['POST', '/invoices/5/reverse', undefined, ['sales.invoices.reverse', 'accounting.reversals.reverse']],
  ['GET', '/sales/5/print', undefined, ['sales.invoices.print', 'sales.printing.print']],
  ['GET', '/sales/5/export', undefined, ['sales.invoices.export', 'sales.printing.export']],
  ['POST', '/returns', { purchase_id: '7' }, ['purchases.returns.create']],
  [
    'POST',
    '/stock-adjustments',
    { items: [{ counted_qty: '3' }] },
    ['inventory.adjustments.create', 'inventory.adjustments.post', 'inventory.counts.create'],
  ],
  [
    'POST',
    '/stock-counts',
    undefined,
    ['inventory.counts.create', 'inventory.adjustments.create', 'inventory.adjustments.post'],
  ],
  ['POST', '/quotations/5/convert', undefined, ['sales.quotations.create', 'sales.invoices.create']],
  [
    'POST',
    '/customer-pos/5/invoice',
    { discount: '5', amount_received: '10' },
    ['sales.orders.create', 'sales.discounts.create', ...RECEIPT, 'sales.invoices.create'],
  ],
  ['POST', '/recurring-invoices/generate', {}, ['tools.recurring-invoices.create', 'sales.invoices.create']],
  ['POST', '/orders/5/settle', {}, ['operations.restaurant.post', 'sales.invoices.create', ...RECEIPT]],
  ['POST', '/expense-schedules/5/run', {}, ['money.expenses.post', 'money.expenses.create']],
])('%s %s %j needs %j', (method, path, body, keys) => {
  expect(requestCapabilityKeys(method, path, body)).toEqual(keys);
});

test('a policy refuses a feature that is off to everybody, and denied rights to their role', () => {
  // The owner gets the same denial as the cashier, to show that role denials don't bind an owner,
  // while the disabled list does.
  const policy = {
    ...EMPTY_CAPABILITY_POLICY,
    disabled: ['sales.pos'],
    role_denied: { cashier: ['sales.invoices.view'], owner: ['sales.invoices.view'], clerk: ['sales.printing.print'] },
  };
  const asked = (role: string, key: string) => capabilityRefusal(policy, role, [key]);
  expect(asked('owner', 'sales.pos.create')).toBe(
    'sales.pos is disabled for this business. Historical data is retained.',
  );
  // What is denied here is the view right, yet create is refused: without viewing a feature a role
  // can do nothing else in it. For the clerk just print is denied, so export goes through.
  expect(asked('cashier', 'sales.invoices.create')).toBe('This role cannot sales.invoices.create.');
  expect(asked('clerk', 'sales.printing.print')).toBe('This role cannot sales.printing.print.');
  expect(asked('clerk', 'sales.printing.export')).toBeUndefined();
  expect(asked('owner', 'sales.invoices.create')).toBeUndefined();
  // Every plain object inherits a property called constructor, so a careless lookup of the role in
  // role_denied would find a function instead of no entry.
  expect(asked('constructor', 'sales.invoices.create')).toBeUndefined();
  expect(capabilityRefusal(null, 'cashier', ['sales.pos.create'])).toBeUndefined();
});

// Three answers are possible because the list may be unclear. A missing pharmacy module in a
// readable list means disabled, but an entry with two different ids, an id field that is null, or
// an enabled value of 1 instead of a boolean gives unknown. The same goes for something that is no
// list at all.
test.each<[modules: unknown, state: string]>([
  [['pharmacy'], 'enabled'],
  [['core', { moduleId: 'pharmacy', enabled: true }], 'enabled'],
  [[], 'disabled'],
  [[{ module_id: 'pharmacy', enabled: false }], 'disabled'],
  [[{ id: 'pharmacy', active: false }, null], 'disabled'],
  [[{ id: 'pharmacy', module_id: 'other' }], 'unknown'],
  [[{ id: 'pos', moduleId: null }], 'unknown'],
  [[{ id: 'pharmacy', enabled: 1 }], 'unknown'],
  ['pharmacy', 'unknown'],
])('the module list %j says that regulated stock is %s', (modules, state) => {
  expect(pharmacyCapabilityState(modules)).toBe(state);
});

test('the tables hold together', () => {
  const ids = BUSINESS_FEATURES.map(({ id }) => id);
  // Counts distinct ids, so adding or removing a feature means changing this number on purpose.
  expect(new Set(ids).size).toBe(65);
  // What others rest on is there and rests on nothing itself: switching it off reaches all of them in one step.
  const free = BUSINESS_FEATURES.filter(({ requires }) => requires.length === 0).map(({ id }) => id);
  expect(free).toEqual(expect.arrayContaining(BUSINESS_FEATURES.flatMap(({ requires }) => requires)));
  expect(Object.keys(REPORT_DOCUMENT_SOURCES)).toHaveLength(33);
  // A set drops repeats, so the sizes agree only if no route is listed twice.
  expect(new Set(REPORT_DOCUMENT_ROUTES).size).toBe(REPORT_DOCUMENT_ROUTES.length);
});
