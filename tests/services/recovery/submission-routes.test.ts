/*
 * Checks three decisions about a write whose outcome is uncertain. `recoverablePath` tells from
 * method, path and headers whether the write is kept, `canReplayMissing` whether it may be sent
 * again when the server doesn't know it, and `submissionOutcomeIdentity` which id in an answer
 * names the record that was made. They get plain values, so no request is sent here.
 */
import { expect, test } from 'vitest';
import { recoverablePath } from '../../../public/services/recovery/submission-routes.ts';
import { canReplayMissing, submissionOutcomeIdentity } from '../../../public/services/submission-recovery.ts';

/**
 * Compliance routes need an id of this full form, whereas sales, jobs and contracts also take a
 * short one such as 7.
 */
const id = '018f2c4e-7a10-7000-8000-00000000000a';
const headers = { 'Idempotency-Key': 'own' };

// Method and path must fit together: voiding a credit note is kept as PATCH but not as POST. A
// query string or an extra segment is enough to lose the match.
test.each([
  ['POST', '/sales', true],
  ['PUT', '/sales', false],
  [undefined, '/sales', false],
  ['POST', '/sales?draft=1', false],
  ['POST', '/sales/7/pay', true],
  ['POST', '/sales/7/8/pay', false],
  ['POST', '/pos/checkout', false],
  ['POST', '/products/7/adjust', true],
  ['PATCH', '/credit-notes/7/void', true],
  ['POST', '/credit-notes/7/void', false],
  ['PATCH', '/jobs/7/status', true],
  ['PATCH', '/jobs/7/reschedule', false],
  ['PUT', '/compliance/uk-company', true],
  ['POST', `/compliance/cases/${id}/erase-contact`, true],
  ['POST', '/compliance/cases/7/erase-contact', false],
  ['POST', `/compliance/uk-ct/computations/${id}/settlements`, true],
  ['POST', '/compliance/uk-ct/computations/7/settlements', false],
  ['POST', '/contracts/7/deposits/8/reverse', true],
  ['POST', '/payroll/runs/7/post', true],
  ['POST', '/payroll/runs', false],
  ['POST', '/payrolls', false],
])('%s %s is kept until its outcome is known: %s', (method, path, kept) => {
  // Without a method the options stay empty, and the write is not kept.
  expect(recoverablePath(path, method ? { method } : {})).toBe(kept);
});

test('some writes are kept once the screen gives them a key', () => {
  for (const path of [
    '/payroll/runs',
    '/budgets',
    '/budgets/7/lines',
    '/fiscal-periods/7/close',
    '/production-orders/7',
  ]) {
    expect(recoverablePath(path, { method: 'POST' }), path).toBe(false);
    expect(recoverablePath(path, { method: 'POST', headers }), path).toBe(true);
  }
  // The key alone is not enough; the path must also be one that can be kept.
  expect(recoverablePath('/customers', { method: 'POST', headers })).toBe(false);
});

// Every row is sent with an idempotency key, so the outcome rests on the route and on an id in the
// body. A sale without an id is refused, and so is a budget with one.
test.each([
  ['POST', '/sales', { id }, true],
  ['POST', '/sales', {}, false],
  ['POST', '/sales', undefined, false],
  ['PUT', '/compliance/uk-company', { id }, true],
  ['PATCH', '/budget-plans/7', { id }, false],
  ['POST', '/expenses/7/reverse', { id }, true],
  ['POST', '/stock-transfers/7/reverse', { id }, true],
  ['POST', '/stock-adjustments/7/reverse', { id }, false],
  ['POST', '/payments/7/allocations/8/release', { id }, false],
  ['POST', '/payroll/advances', { id }, false],
  ['POST', '/payroll/anything', { id }, false],
  ['POST', '/budgets', { id }, false],
  ['POST', '/fiscal-periods/7/lock', { id }, false],
])('%s %s with %j, of which the server knows nothing, may be sent again: %s', (method, path, body, again) => {
  expect(canReplayMissing({ method, path, body, headers })).toBe(again);
});

// The record made by the write wins over the one it belongs to: a nested movement, or a payment id
// beside a sale id.
test.each([
  ['/sales', { id: 'sale', billId: 'bill' }, 'sale'],
  ['/sales', { id: 'sale', paymentId: 'payment' }, 'payment'],
  ['/contracts/7/deposits', { id: 'contract', movement: { id: 'movement' } }, 'movement'],
  ['/orders/7/settle', { id: 'order', sale_id: 'sale' }, 'sale'],
  ['/projects/7/time', { id: 'project', task: null, time: { id: 'time' } }, 'time'],
  ['/projects/7/status', { id: 'project' }, 'project'],
  ['/payroll/advances', { id: 'server', advance_no: 'advance' }, 'advance'],
  ['/customers', { id: 'customer' }, 'customer'],
  ['/sales', null, undefined],
])('the record that %s made is found in %j', (path, answer, identity) => {
  expect(submissionOutcomeIdentity(path, answer)).toBe(identity);
});
