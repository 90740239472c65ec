import { type OfflineSalesContext, offlineSalesKeys } from '../../../packages/accounting-core/offline-sales-context.ts';
import type { LocalBook, OutboxOperation } from '../../../packages/database/open-book.ts';
import { businessToday } from '../../../packages/database/posting/posting.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { say } from '../../core/phrases.ts';
import { ApiError } from '../../shared/api-error.ts';
import { BUSINESS_FEATURES, featureOfKey, requestCapabilityKeys } from '../../shared/business-capabilities.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { isDocumentId, type OfflineCreate, offlineIdentityBlockedError } from '../document-identity.ts';
import { presentCreate } from './offline-authority-answer.ts';
import { frozenBodyToOfflineInput, type OfflineInputs, type OfflineKind, PAID_SALE } from './offline-body-map.ts';
import { type Body, majorToMinor, offlineMoney } from './offline-body-map-values.ts';
import { periodsOn, readSetting } from './offline-sales-book.ts';
import { assertOfflineStockEligibility, bookHolds, type DocumentTable } from './offline-stock-policy.ts';

/** The engine's writers. A repeat of a document that the book has gives its first operation again. */
export type OfflineWriters = {
  [Kind in OfflineKind]: (book: LocalBook, input: OfflineInputs[Kind]) => OutboxOperation;
};

/** The creates that a device posts itself, by the end of their path. Every other document needs the server. */
const CREATES: readonly [path: RegExp, kind: OfflineKind][] = [
  [PAID_SALE, 'offlinePayment'],
  [/(?:^|\/)payments\/?$/, 'offlinePayment'],
  [/(?:^|\/)pos\/checkout\/?$/, 'offlineSale'],
  [/(?:^|\/)sales\/?$/, 'offlineSale'],
  [/(?:^|\/)purchases\/?$/, 'offlinePurchase'],
  [/(?:^|\/)expenses\/?$/, 'offlineExpense'],
  [/(?:^|\/)journal\/?$/, 'offlineJournal'],
];

/**
 * Where each kind is kept, the member of its input that holds the day on which it is posted, and the request by whose rights
 * the server takes it over.
 */
const DOCUMENTS: Readonly<Record<OfflineKind, { table: DocumentTable; day: string; request: string }>> = {
  offlineSale: { table: 'sales', day: 'saleDate', request: '/sales' },
  offlinePurchase: { table: 'purchases', day: 'purchaseDate', request: '/purchases' },
  offlinePayment: { table: 'payments', day: 'paymentDate', request: '/payments' },
  offlineExpense: { table: 'expenses', day: 'expenseDate', request: '/expenses' },
  offlineJournal: { table: 'journal_entries', day: 'entryDate', request: '/journal' },
};

export function classifyOfflineCreate(path: string): OfflineKind | undefined {
  const route = path.replace(/\?.*$/s, '');
  return CREATES.find(([pattern]) => pattern.test(route))?.[1];
}

/**
 * The only way in which a financial document gets into the device book: the request that a screen would have sent to the
 * server is posted by the engine and answered as the server would. All of it is written, or nothing; a refusal is an
 * error with a sentence for the person. The book isn't stored yet when this returns.
 */
export function createV6OfflineCreate(
  getLocal: () => LocalBook | null | undefined,
  writers: OfflineWriters,
): OfflineCreate {
  function post<Kind extends OfflineKind>(kind: Kind, path: string, given: Body, book: LocalBook) {
    const pharmacyPolicy = assertOfflineStockEligibility(kind, given, book);
    const body: Body & { currency: string } = { ...given, currency: ownCurrency(given, book) };
    const input = frozenBodyToOfflineInput(kind, path, body, book);
    if (pharmacyPolicy) Object.assign(input, { pharmacyPolicy });
    refuseClosedPeriod(kind, input, book);
    refuseWithoutRight(kind, input, body, book);
    const receivedMinor = kind === 'offlineSale' ? readReceived(body, input.id) : 0;

    return book.raw().transaction(() => {
      const operation = writers[kind](book, input);
      const id = operation.entity_id;
      const hasReceipt = 'receipt' in input && Boolean(input.receipt);
      if (receivedMinor > 0 && !hasReceipt) settleSale(book, id, String(body.payment_id), receivedMinor);
      return presentCreate(book, kind, operation, body);
    });
  }

  /** Cash that came with a sale settles it: a walk-in sale in full, a customer's by a receipt of its own. */
  function settleSale(book: LocalBook, id: string, paymentId: string, receivedMinor: number): void {
    const sale = book.raw().get('SELECT customer_id, total_minor, sale_date FROM sales WHERE id = ?', [id]);
    if (!sale?.customer_id) {
      if (receivedMinor >= Number(sale?.total_minor)) return;
      throw new ApiError('A partially paid sale requires a customer account', { code: 'CUSTOMER_REQUIRED' });
    }
    writers.offlinePayment(book, {
      id: paymentId,
      saleId: id,
      partyId: String(sale.customer_id),
      amountMinor: receivedMinor,
      paymentDate: String(sale.sale_date),
    });
  }

  return (path, body) => {
    if (isHostedAccess()) {
      throw new ApiError('Hosted staff access requires a connection. Offline financial writes are unavailable.', {
        code: 'HOSTED_ACCESS_REQUIRED',
      });
    }
    const book = getLocal();
    const kind = classifyOfflineCreate(path);
    if (!book || !kind) throw offlineIdentityBlockedError();
    const answer = post(kind, path, isRecord(body) ? body : {}, book);
    // The caller's next try is a repeat of this document, also when the engine gave it its id.
    if (isRecord(body)) body.id = answer.id;
    return answer;
  };
}

/** The business's currency, which is the only one that the body may name. */
function ownCurrency(body: Body, { identity }: LocalBook): string {
  const money = offlineMoney();
  if (!identity.functionalCurrency) {
    throw new ApiError(
      'Functional currency is unavailable in this local business book. Reconnect and synchronize it before recording financial data.',
      { status: 409, code: 'OFFLINE_FUNCTIONAL_CURRENCY_MISSING' },
    );
  }
  const own = money.validateCurrency(identity.functionalCurrency);
  const named = money.validateCurrency(body.currency || own);
  if (named === own) return own;
  throw new ApiError(
    `Foreign-currency offline posting (${named}/${own}) is not supported. Reconnect and post this transaction online so its FX evidence is preserved.`,
    { status: 409, code: 'OFFLINE_FX_UNSUPPORTED' },
  );
}

/** The server would refuse such a document for ever. What the book has already is only answered again. */
function refuseClosedPeriod(kind: OfflineKind, input: OfflineInputs[OfflineKind], book: LocalBook): void {
  const { table, day: member } = DOCUMENTS[kind];
  if (bookHolds(book, table, input.id)) return;
  const day: string = Reflect.get(input, member) || businessToday(book);
  const told = readSetting(book, offlineSalesKeys.context(book.identity.tenantId));
  const { periods = [] }: Partial<OfflineSalesContext> = told ? JSON.parse(told) : {};
  if (periodsOn(day, book, periods).every(({ status }) => status === 'open')) return;
  throw new ApiError('The books of this date are closed. Choose another date. What you entered is kept.', {
    status: 409,
    code: 'PERIOD_CLOSED',
  });
}

/** Refuses what the business keeps from the person's role, or doesn't use. */
function refuseWithoutRight(kind: OfflineKind, input: OfflineInputs[OfflineKind], body: Body, book: LocalBook): void {
  const { table, request } = DOCUMENTS[kind];
  const access = globalThis.ZarlenBusinessAccess;
  // As long as nobody has told this device, the server alone decides.
  if (!access?.snapshot() || bookHolds(book, table, input.id)) return;
  const sent = 'direction' in input ? { ...body, direction: input.direction } : body;
  const missing = requestCapabilityKeys('POST', request, sent).find((key) => {
    const feature = featureOfKey(key);
    return !access.mayAction(feature, key.slice(feature.length + 1));
  });
  if (!missing) return;
  // It may have been allowed on another device: then the next try posts.
  void access.refresh();
  const name = BUSINESS_FEATURES.find(({ id }) => id === featureOfKey(missing))?.label ?? missing;
  const sentence = '{name}: your role may not do this, or the business has switched it off. Nothing was posted.';
  throw new ApiError(say([sentence, { name: say(name) }]), { status: 403 });
}

function readReceived(body: Body & { currency: string }, saleId: string | null | undefined): number {
  const receivedMinor = majorToMinor(body.amount_received, body.currency);
  if (receivedMinor < 0) throw new ApiError('Received amount cannot be negative', { code: 'BAD_AMOUNT' });
  if (receivedMinor > 0 && (!isDocumentId(body.payment_id) || body.payment_id === saleId)) {
    throw new ApiError('A distinct payment id is required for a received amount', {
      status: 409,
      code: 'IDENTITY_COLLISION',
    });
  }
  return receivedMinor;
}
