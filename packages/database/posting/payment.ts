import { AccountCode } from '../../accounting-core/chart.ts';
import { isWayToPay, type WayToPay } from '../../accounting-core/ways-to-pay.ts';
import { uuidv7 } from '../../shared/uuid.ts';
import type { WholeRow } from '../../shared/whole.ts';
import { insert } from '../insert.ts';
import type { LocalBook, MutationSpec, OutboxOperation } from '../open-book.ts';
import { OutboxError } from '../outbox-error.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { isUnder, readAccount } from './accounts.ts';
import { type Allocation, allocate, dueOn, inTurn, outstandingDocuments, spread } from './payment-allocation.ts';
import { postEntry } from './post-entry.ts';
import {
  accountByCode,
  type Book,
  beginDocument,
  devicePosting,
  type Posting,
  refuseIdentityCollision,
} from './posting.ts';
import { accountOfPayment, usualAccountId } from './usual-account.ts';

/** What a further field needs, the compiler names: see `sale-terms.ts`. */
export interface PaymentToPost {
  /** Minted and written back when absent. */
  id?: string | null | undefined;
  /** Money in from a customer, or out to a supplier; "receipt" when absent. */
  direction?: 'receipt' | 'disbursement' | null | undefined;
  /** May be left out where a sale or a purchase names it. */
  partyId?: string | null | undefined;
  /** The one sale that a receipt settles. */
  saleId?: string | null | undefined;
  /** The one purchase that a disbursement settles, or the expense that is owed. */
  purchaseId?: string | null | undefined;
  amountMinor: number;
  /** "cash" when absent. */
  method?: WayToPay | null | undefined;
  /** The cash or bank account; that of the method when absent. */
  cashAccountId?: string | null | undefined;
  currency?: string | null | undefined;
  paymentDate?: string | null | undefined;
  reference?: string | null | undefined;
  /** How a payment that names no document is spread over the open ones; "oldest-first" when absent. */
  allocationPolicy?: 'oldest-first' | 'none' | null | undefined;
  /** What the payment settled on the device, by document id. These documents are settled first. */
  settledOnDevice?: ReadonlyMap<string, number> | undefined;
  /** A device has already taken or paid the money. What is no longer due on the document stays on the party's account. */
  isFromDevice?: boolean | undefined;
}

/** What the books keep of the terms themselves, as columns of `payments` and in all that tells of one. */
export type PaymentColumns<Left extends keyof PaymentToPost = never> = WholeRow<
  PaymentToPost,
  'saleId' | 'purchaseId' | 'allocationPolicy' | 'settledOnDevice' | 'isFromDevice' | Left
>;

const MAX_REFERENCE = 200;

/** Where the two directions differ. */
const DIRECTIONS = {
  receipt: {
    partyType: 'customer',
    control: AccountCode.AccountsReceivable,
    numberPrefix: 'RCP',
  },
  disbursement: {
    partyType: 'supplier',
    control: AccountCode.AccountsPayable,
    numberPrefix: 'PAY',
  },
} as const;

/** Records on this device what a customer paid or a supplier was paid. */
export function offlinePayment(local: LocalBook, input: PaymentToPost): OutboxOperation {
  const book = devicePosting(local);
  return writeOfflinePayment(book, input, book.write);
}

/**
 * Hands the payment to `enqueue`: the book's own `write`, or a step of the sale that the money is for, which writes
 * it in the sale's transaction.
 */
export function writeOfflinePayment<Written>(
  book: Posting,
  input: PaymentToPost,
  enqueue: (payment: MutationSpec) => Written,
): Written | OutboxOperation {
  const { currency, date, id, existing } = beginDocument(book, 'payment', input, input.paymentDate);
  const { direction, method, reference, allocationPolicy } = readTerms(id, input);
  const side = DIRECTIONS[direction];
  const { tenantId, userId } = book.identity;
  const { amountMinor } = input;
  const cashAccountId = input.cashAccountId || (existing && accountOfPayment(book, id)) || usualAccountId(book, method);
  if (!holdsMoney(book, cashAccountId)) {
    throw badSource('This cash or bank account can’t be used here. Sync and try again');
  }
  const named = namedDocument(book, direction, input, currency);
  const partyId = named?.partyId ?? input.partyId;
  if (!partyId || !isParty(book, partyId, side.partyType, currency)) {
    throw new OutboxError('MISSING_PARTY', 'Payment requires a customer or supplier in this tenant');
  }

  const intent = JSON.stringify({
    userId,
    direction,
    partyId,
    date,
    currency,
    amountMinor,
    method,
    cashAccountId,
    reference,
    saleId: input.saleId || null,
    purchaseId: input.purchaseId || null,
    allocationPolicy,
  });
  if (existing) return repeatOfPayment(book, existing, intent);

  const allocations = (): Allocation[] => {
    if (named) {
      const { document } = named;
      const most = input.isFromDevice ? Math.max(0, dueOn(book.raw(), tenantId, document)) : amountMinor;
      return most > 0 ? [{ ...document, amount_minor: Math.min(amountMinor, most) }] : [];
    }
    if (allocationPolicy === 'none') return [];
    const isCustomer = direction === 'receipt';
    const open = outstandingDocuments(book.raw(), partyId, isCustomer, tenantId, currency);
    const documentsMinor = open.reduce((total, { outstandingMinor }) => total + outstandingMinor, 0);
    const documents = inTurn(book.raw(), { tenantId, partyId, isCustomer }, open, documentsMinor);
    return spread(amountMinor, documents, input.settledOnDevice);
  };
  const terms = {
    id,
    direction,
    party_id: partyId,
    payment_date: date,
    amount_minor: amountMinor,
    currency,
    method,
    cash_account_id: cashAccountId,
    reference,
  } satisfies PaymentColumns;
  const payload = {
    ...terms,
    allocation_policy: named ? 'named' : allocationPolicy,
    allocations: allocations(),
  };
  const number = book.numberFor(side.numberPrefix, id);
  const signed = book.sign();

  const apply = (db: SqliteLike) => {
    insert(db, 'payments', {
      ...terms,
      ...signed,
      payment_no: number,
      request_intent: intent,
      payment_no_provisional: book.provisional,
      created_at: new Date().toISOString(),
    });
    for (const allocation of payload.allocations) allocate(db, tenantId, { id, currency }, allocation);

    const money = { accountId: cashAccountId };
    const control = { accountId: accountByCode(db, tenantId, side.control), partyId };
    const [debited, credited] = direction === 'receipt' ? [money, control] : [control, money];
    postEntry(book, db, {
      id: uuidv7(),
      entryDate: date,
      reference: number,
      memo: reference,
      sourceType: 'payment',
      sourceId: id,
      currency,
      lines: [
        { ...debited, debitMinor: amountMinor },
        { ...credited, creditMinor: amountMinor },
      ],
    });
  };
  return enqueue({ entityType: 'payment', entityId: id, operationType: 'CREATE', payload, apply });
}

/** Checks the terms for which the book isn't needed. */
function readTerms(id: string, input: PaymentToPost) {
  const { amountMinor, saleId, purchaseId, reference } = input;
  const direction = input.direction ?? 'receipt';
  const method = input.method ?? 'cash';
  const allocationPolicy = input.allocationPolicy ?? 'oldest-first';
  if (!Object.hasOwn(DIRECTIONS, direction)) {
    throw new OutboxError('BAD_DIRECTION', 'Choose receipt or disbursement');
  }
  if (allocationPolicy !== 'oldest-first' && allocationPolicy !== 'none') {
    throw new OutboxError('BAD_ALLOCATION', 'Choose a supported allocation policy');
  }
  if (!Number.isSafeInteger(amountMinor) || amountMinor <= 0) {
    throw new OutboxError('BAD_AMOUNT', 'Payment amount must be a positive exact minor-unit integer');
  }
  refuseIdentityCollision(id, saleId, 'Payment id must not equal the sale id');
  refuseIdentityCollision(id, purchaseId, 'Payment id must not equal the purchase id');
  if (!isWayToPay(method)) {
    throw badSource('Choose a supported cash/bank source; this tender has no supported mapping');
  }
  const isText = reference === undefined || reference === null || typeof reference === 'string';
  if (!isText || (reference?.length ?? 0) > MAX_REFERENCE) {
    throw new OutboxError('BAD_REFERENCE', `Enter a reference up to ${MAX_REFERENCE} characters`);
  }
  return { direction, method, allocationPolicy, reference: reference?.trim() || null };
}

const badSource = (message: string) => new OutboxError('BAD_PAYMENT_SOURCE', message);

/** True for an account that holds money: one of the usual two, one under them, or one that the server posts cash flow to. */
function holdsMoney(book: Book, accountId: string): boolean {
  const { tenantId } = book.identity;
  const account = readAccount(book.raw(), tenantId, { id: accountId });
  if (!account?.isActive || account.isControl || account.type !== 'asset') return false;
  if (isUnder(account, AccountCode.Cash, AccountCode.Bank)) return true;
  const known = book.raw().get(
    `SELECT 1 FROM journal_aging_context c, json_each(c.context, '$.cash_flow_sources.cashAccountCodes') code
     WHERE c.tenant_id = ? AND code.value = ? LIMIT 1`,
    [tenantId, account.code],
  );
  return known !== undefined;
}

/** The query for the party of each kind of document that a payment can name. It also finds documents that were voided since. */
const NAMED = {
  receipt: { sale_id: 'SELECT customer_id AS party_id FROM sales WHERE id = ? AND tenant_id = ? AND currency = ?' },
  disbursement: {
    purchase_id: 'SELECT supplier_id AS party_id FROM purchases WHERE id = ? AND tenant_id = ? AND currency = ?',
    bill_id: `SELECT l.party_id FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id AND l.party_id IS NOT NULL
      WHERE e.source_type = 'expense' AND e.source_id = ? AND e.tenant_id = ? AND e.currency = ?`,
  },
} as const;

/** The document that the payment settles, if it names one. */
function namedDocument(
  book: Book,
  direction: keyof typeof NAMED,
  { saleId, purchaseId, partyId }: PaymentToPost,
  currency: string,
): { document: Omit<Allocation, 'amount_minor'>; partyId: string } | undefined {
  const [id, other] = direction === 'receipt' ? [saleId, purchaseId] : [purchaseId, saleId];
  if (other) throw new OutboxError('BAD_ALLOCATION', 'Payment direction does not match the document');
  if (!id) return undefined;
  for (const [column, sql] of Object.entries(NAMED[direction])) {
    const owner = book.raw().get(sql, [id, book.identity.tenantId, currency])?.party_id;
    if (owner && (!partyId || partyId === owner)) return { document: { [column]: id }, partyId: String(owner) };
  }
  throw new OutboxError('BAD_ALLOCATION', "Payment requires the document's party and currency");
}

function isParty(book: Book, id: string, type: string, currency: string): boolean {
  const sql = 'SELECT 1 FROM parties WHERE id = ? AND tenant_id = ? AND party_type = ? AND currency = ?';
  return book.raw().get(sql, [id, book.identity.tenantId, type, currency]) !== undefined;
}

/** Gives a repeat with the same terms the first answer again. Refused where the book has no terms to compare them with. */
function repeatOfPayment(book: Book, existing: OutboxOperation, intent: string): OutboxOperation {
  const stored = book
    .raw()
    .get('SELECT request_intent FROM payments WHERE id = ? AND tenant_id = ?', [
      existing.entity_id,
      book.identity.tenantId,
    ]);
  if (!stored?.request_intent) {
    throw new OutboxError(
      'HISTORICAL_INTENT_UNVERIFIED',
      'The original payment intent cannot be verified locally; reconcile the existing record',
    );
  }
  if (stored.request_intent === intent) return existing;
  throw new OutboxError('IDEMPOTENCY_CONFLICT', 'This payment was saved before, with other details');
}
