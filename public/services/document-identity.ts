import type { SentWay } from '../../packages/accounting-core/ways-to-pay.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { isUuid, randomUuidv7 } from '../../packages/shared/uuid.ts';
import { ApiError } from '../shared/api-error.ts';

/** What the device book answers to a create: the record that it saved, shaped like the server's answer. */
export interface OfflineCreateAnswer {
  id: string;
  [field: string]: unknown;
}

export type OfflineCreate = (path: string, body: unknown) => OfflineCreateAnswer;

declare global {
  /** The page's generator of ids, there once the device book's units are. */
  var uuidv7: (() => string) | undefined;
  /** The device book's way to create documents; none while no book can take them. */
  var __ZARLEN_V6_OFFLINE__: { create: OfflineCreate } | null | undefined;
}

export const OFFLINE_IDENTITY_BLOCKED = 'OFFLINE_IDENTITY_BLOCKED';

/** Stores of the older device database that must never hold money. */
export const INDEXEDDB_MONEY_STORES = [
  'invoices',
  'bills',
  'payments',
  'transactions',
  'expenses',
  'sales',
  'purchases',
  'journal',
  'journal_entries',
] as const;

/** The requests that create a financial document, each with a document id of its own. */
const CREATE_PATHS = [
  '/production-completions/{id}/reverse',
  '/payroll/advances/{id}/reverse',
  '/loans/repayments',
  '/cashbook/{id}/reverse',
  '/recurring',
  '/payroll/advances',
  '/payroll/advances/{id}/write-off',
  '/payroll/advances/{id}/repay',
  '/payroll/tax-remittances',
  '/sales',
  '/purchases',
  '/expenses',
  '/journal',
  '/sales/{id}/pay',
  '/pos/checkout',
  '/invoices',
  '/bills',
  '/returns',
  '/purchase-returns',
  '/stock-adjustments',
  '/invoices/{id}/payment',
  '/bills/{id}/payment',
  '/journal/{id}/reverse',
  '/expenses/{id}/reverse',
  '/invoices/{id}/reverse',
  '/bills/{id}/reverse',
].map((path) => new RegExp(`^(?:/api)?${path.replaceAll('{id}', '[^/]+')}/?$`));

const PARENT_PATH = /\/(?:invoices|bills|sales)\/([^/]+)\/(?:payment|pay)\/?$/;

const PAYMENT_METHOD_ALIASES: ReadonlyMap<string, SentWay> = new Map([
  ['check', 'cheque'],
  ['mobile wallet', 'mobile'],
  ['credit', 'other'],
]);

/** Fields that take the value of an older name, by the last segment of the path. */
const RENAMED_FIELDS = [
  { path: 'purchases', field: 'purchase_date', older: 'order_date' },
  { path: 'bills', field: 'bill_date', older: 'issue_date' },
  { path: 'returns', field: 'sale_id', older: 'ref_sale_id' },
  { path: 'purchase-returns', field: 'purchase_id', older: 'ref_purchase_id' },
];

const stickyIds = new WeakMap<object, string>();
/** Payments that came without an id of their own: the content that tells them, and the id they got. */
const paymentIds = new Map<string, string>();

/** Tells a document id by its form. Records are matched by this id, never by their amount. */
export const isDocumentId = isUuid;

export function newDocumentId(): string {
  return globalThis.uuidv7?.() ?? randomUuidv7();
}

/** Gives the body a document id unless it has one. The body itself is changed, so sending it again keeps the id. */
export function ensureDocumentId<Body>(body: Body): Body {
  const fields = fieldsOf(body);
  if (fields && !isDocumentId(fields.id)) fields.id = newDocumentId();
  return body;
}

/**
 * The id of what a form or button is about to create, the same at every press and retry. Clear it once the save is
 * confirmed, and not before: that is what keeps a second press from posting twice.
 */
export function stickyDocumentId(holder: unknown): string {
  if (typeof holder !== 'object' || holder === null) return newDocumentId();
  const id = stickyIds.get(holder) ?? newDocumentId();
  stickyIds.set(holder, id);
  return id;
}

/** Gives a form that is found again the id that it had. */
export const restoreDocumentId = (holder: object, id: string): void => void stickyIds.set(holder, id);

/** Forgets the id of a confirmed save, given the form or button that holds it or the body that was sent. */
export function clearStickyDocumentId(holder: unknown): void {
  if (typeof holder !== 'object' || holder === null) return;
  const confirmed = stickyIds.get(holder) ?? fieldsOf(holder)?.id;
  stickyIds.delete(holder);
  for (const [payment, id] of paymentIds) if (confirmed === id) paymentIds.delete(payment);
}

export function isDocumentCreatePath(path: unknown): boolean {
  return typeof path === 'string' && CREATE_PATHS.some((pattern) => pattern.test(withoutQuery(path)));
}

export function isIndexedDbMoneyStore(name: unknown): boolean {
  return INDEXEDDB_MONEY_STORES.some((store) => store === String(name ?? ''));
}

/**
 * True for a create that would have to stay on a device whose book can't take it.
 * For other pages and the phone application: nothing here calls it.
 */
export function isOfflineFinancialCreateBlocked(
  path: unknown,
  { local = false, online = true }: { local?: boolean; online?: boolean } = {},
): boolean {
  return isDocumentCreatePath(path) && !getV6OfflineCreate() && (local === true || online === false);
}

/** Puts the device book's create in force; anything but a function takes it away again. */
export function registerV6OfflineAuthority(create?: OfflineCreate | null): void {
  globalThis.__ZARLEN_V6_OFFLINE__ = typeof create === 'function' ? { create } : undefined;
}

export function getV6OfflineCreate(): OfflineCreate | undefined {
  const create = globalThis.__ZARLEN_V6_OFFLINE__?.create;
  return typeof create === 'function' ? create : undefined;
}

export function offlineIdentityBlockedError(): ApiError {
  return new ApiError('This needs a connection. What you entered is kept: connect, then save again.', {
    status: 503,
    code: OFFLINE_IDENTITY_BLOCKED,
  });
}

export function normalizePaymentMethod<Value>(value: Value): Value | string {
  if (!isPresent(value) || value === '') return value;
  const word = String(value).trim().toLowerCase();
  return PAYMENT_METHOD_ALIASES.get(word) ?? word;
}

/** Maps the older field names of a create body to those of today. It fills what is missing and changes nothing else. */
export function applyCreateAliases<Body>(path: string, body: Body): Body {
  const fields = fieldsOf(body);
  if (!fields) return body;
  const endsIn = (segment: string) => new RegExp(`(?:^|/)${segment}/?$`).test(withoutQuery(path));

  for (const field of ['payment_method', 'method']) {
    if (isPresent(fields[field])) fields[field] = normalizePaymentMethod(fields[field]);
  }
  const priceFields = endsIn('purchases') ? ['rate', 'price', 'cost'] : ['rate', 'price'];
  for (const item of records(fields.items)) fillPrices(item, priceFields);
  if ((endsIn('invoices') || endsIn('bills')) && isEmptyList(fields.items) && !isEmptyList(fields.lines)) {
    fields.items = fields.lines;
  }
  for (const { field, older } of RENAMED_FIELDS.filter((renamed) => endsIn(renamed.path))) {
    fillField(fields, field, fields[older]);
  }
  for (const line of records(fields.lines)) {
    if (isPresent(line.account_id)) line.account_id = String(line.account_id);
  }
  const takesMoney = (endsIn('sales') || endsIn('pos/checkout')) && Number(fields.amount_received) > 0;
  if (takesMoney && !isDocumentId(fields.payment_id)) {
    fields.payment_id = isDocumentId(fields.id) ? receiptIdFor(fields.id) : newDocumentId();
  }
  return body;
}

/**
 * A payment never carries the id of the document that it settles. A retry that builds the same payment anew gets the
 * same id again, until `clearStickyDocumentId` is told that the body was saved.
 */
export function ensureDistinctPaymentId<Body>(body: Body, parentId?: string): Body {
  const fields = fieldsOf(body);
  if (fields && parentId && fields.id === parentId) fields.id = keptPaymentId(JSON.stringify(fields));
  return body;
}

/** Readies the body of a POST that creates a financial document; bodies of other requests stay as they are. */
export function stampCreateBody<Body>(path: string, body: Body): Body {
  if (!isDocumentCreatePath(path)) return body;
  ensureDocumentId(body);
  ensureDistinctPaymentId(body, parentIdOf(path));
  return applyCreateAliases(path, body);
}

/** Formed from the sale's own id: built anew after a reload, the sale is still the same request. */
function receiptIdFor(saleId: string): string {
  const tail = 0xffff_ffff_ffff - Number.parseInt(saleId.slice(-12), 16);
  return saleId.slice(0, -12) + tail.toString(16).padStart(12, '0');
}

function keptPaymentId(payment: string): string {
  const id = paymentIds.get(payment) ?? newDocumentId();
  paymentIds.set(payment, id);
  return id;
}

function parentIdOf(path: string): string | undefined {
  const segment = PARENT_PATH.exec(withoutQuery(path))?.[1];
  return segment && decodeURIComponent(segment);
}

function withoutQuery(path: string): string {
  return path.replace(/\?.*$/s, '');
}

function fieldsOf(body: unknown): Record<string, unknown> | undefined {
  return isRecord(body) ? body : undefined;
}

function fillPrices(item: Record<string, unknown>, names: readonly string[]): void {
  const price = [item.rate, item.price, item.unit_price, item.unit_cost].find(isPresent);
  for (const name of names) fillField(item, name, price);
}

function fillField(fields: Record<string, unknown>, name: string, value: unknown): void {
  if (!isPresent(fields[name]) && isPresent(value)) fields[name] = value;
}

function isPresent(value: unknown): boolean {
  return value !== undefined && value !== null;
}

function isEmptyList(value: unknown): boolean {
  return !Array.isArray(value) || value.length === 0;
}

function records(value: unknown): Record<string, unknown>[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}
