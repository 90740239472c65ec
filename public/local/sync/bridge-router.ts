import type { LocalBook, OperationType } from '../../../packages/database/open-book.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { LocalRouter, RouterAnswer } from '../../shared/local-router.ts';

/** A router whose handlers can run to their end inside a transaction. */
export interface BridgedRouter extends Pick<LocalRouter, 'dispatch'> {
  dispatchSync(
    method: string,
    path: string,
    body?: unknown,
    query?: Record<string, string>,
  ): RouterAnswer | { __async: unknown } | undefined;
  __zarlenBridgeInstalled?: boolean;
}

/** The record that a request is about; without an id where only the answer names it. */
export interface PathClass {
  entity: string;
  id: string | null;
}

const OPERATIONS: Readonly<Record<string, OperationType>> = {
  POST: 'CREATE',
  PUT: 'UPDATE',
  PATCH: 'UPDATE',
  DELETE: 'DELETE',
};

/** What the server alone keeps. */
const NEVER_SYNC = ['/api/auth', '/api/sync', '/api/settings', '/api/_health', '/api/_diagnostics'];

/** The first beginning that fits names the kind. */
const KINDS: readonly [prefix: string, entity: string][] = [
  ['/sales-orders', 'sales_order'],
  ['/sales', 'sale'],
  ['/purchases', 'purchase'],
  ['/payments', 'payment'],
  ['/expenses', 'expense'],
  ['/customers', 'party'],
  ['/suppliers', 'party'],
  ['/products', 'product'],
  ['/pos/checkout', 'sale'],
  ['/journal', 'journal_entry'],
  ['/returns', 'return'],
  ['/credit-notes', 'credit_note'],
  ['/bank-accounts', 'bank_account'],
  ['/cashbook/move', 'journal_entry'],
  ['/cashbook/transaction', 'journal_entry'],
  ['/reconciliation', 'reconciliation'],
  ['/budgets', 'budget'],
  ['/delivery-challans', 'delivery_challan'],
  ['/customer-pos', 'customer_po'],
  ['/categories', 'category'],
  ['/accounts', 'account'],
  ['/ledger/rebuild', 'ledger'],
];
const WITHOUT_ID = ['/pos/checkout', '/cashbook/move', '/cashbook/transaction', '/ledger/rebuild'];

const ID = /^(\d+|[\da-f]{8}(-[\da-f]{4}){3}-[\da-f]{12})$/i;

export function classify(path: string): PathClass | null {
  const route = path.replace(/^\/api/, '');
  const [prefix, entity] = KINDS.find(([beginning]) => route.startsWith(beginning)) ?? [];
  if (!prefix || !entity) return null;
  return { entity, id: WITHOUT_ID.includes(prefix) ? null : extractId(path) };
}

export function extractId(path: string): string | null {
  const [route = ''] = path.split(/[?#]/);
  const segments = route.split('/').filter(Boolean).map(decodeURIComponent);
  return segments.findLast((segment) => ID.test(segment)) ?? null;
}

/** Whether a request changes something that the server must hear of. Fails for a change that nothing could carry there. */
export function shouldQueue(method: string, path: string): boolean {
  const verb = method.toUpperCase();
  if (!Object.hasOwn(OPERATIONS, verb) || NEVER_SYNC.some((prefix) => path.startsWith(prefix))) return false;
  if (classify(path)) return true;
  throw new Error(`[bridge] Unsupported offline mutation: ${verb} ${path}`);
}

/** Makes every change that the router commits into the open book leave with its place in the upload queue, or not at all. */
export function interceptRouter<Router extends BridgedRouter>(router: Router): Router {
  if (router.__zarlenBridgeInstalled) return router;
  const { dispatch, dispatchSync } = router;

  router.dispatch = async (method, path, body, query) => {
    if (!shouldQueue(method, path)) return dispatch(method, path, body, query);
    const book = globalThis.ZarlenDB?.db?.localDb;
    if (!book) throw new Error('Open the book of this business first.');

    let answer: RouterAnswer = {};
    try {
      book.raw().transaction(() => {
        const given = dispatchSync(method, path, body, query) ?? {};
        if ('__async' in given) {
          throw new Error(
            `[bridge] ${method} ${path} is an asynchronous route. Its writes cannot share a transaction with the outbox, so the operation is refused rather than committed unqueued.`,
          );
        }
        answer = given;
        if (!answer.status || answer.status >= 400) throw UNDO;
        queue(book, { method, path, body, answer });
      });
    } catch (error) {
      if (error !== UNDO) throw error;
    }
    // Documents have a writer of their own, which queues what it writes.
    const hasOwnWriter = isRecord(answer.json) && answer.json.code === 'OFFLINE_IDENTITY_BLOCKED';
    return hasOwnWriter ? dispatch(method, path, body, query) : answer;
  };
  router.__zarlenBridgeInstalled = true;
  return router;
}

/** Takes back what a route wrote before it failed. */
const UNDO = Symbol('undo');

interface Answered {
  method: string;
  path: string;
  body: unknown;
  answer: RouterAnswer;
}

function queue(book: LocalBook, { method, path, body, answer }: Answered): void {
  const verb = method.toUpperCase();
  const operationType = OPERATIONS[verb];
  const { entity: entityType, id } = classify(path) ?? {};
  const result = answer.json ?? null;
  const named = isRecord(result) ? result.id || result.sale_id : null;
  const entityId = id || named;
  if (!operationType || !entityType || !entityId) throw new Error(`[bridge] ${verb} ${path} names no record`);
  book.mutate({
    entityType,
    entityId: String(entityId),
    operationType,
    payload: { path, method: verb, body: body ?? null, result },
    apply: () => {},
  });
}
