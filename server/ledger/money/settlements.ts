import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { PaymentColumns, PaymentToPost } from '../../../packages/database/posting/payment.ts';
import { inTurn, OWED_EXPENSES } from '../../../packages/database/posting/payment-allocation.ts';
import { compareText } from '../../../packages/database/reads/ageing-values.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { calledSale, receiptNumberIn } from '../../../public/shared/receipt-number.ts';
import { refuse } from '../../http/refusal.ts';
import { accountByCode, postJournalEntry } from '../accounts/journal.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import { nextNumber } from '../document-numbers.ts';
import { findDocument, type Posted, repeated } from '../documents.ts';
import { type LedgerCall, publishChange, stamp } from '../feed.ts';
import { readParty } from '../parties.ts';
import { askedBefore } from '../versions.ts';
import { partsOf, takeOff } from './payments.ts';

/** What can be owed, and so be paid. An expense that is owed to a supplier counts as a bill of theirs. */
export type PayableKind = 'sale' | 'purchase' | 'invoice' | 'bill';

export interface Allocation {
  readonly kind: PayableKind;
  readonly id: string;
  readonly amountMinor: number;
}

/** A document as those see it who pay it. */
export interface Payable {
  readonly kind: PayableKind;
  readonly id: string;
  readonly reference: string;
  /** What people call it: the customer may have another number on paper. */
  readonly called: string;
  readonly date: string;
  readonly partyId: string | null;
  readonly status: string;
  readonly totalMinor: number;
  readonly paidMinor: number;
}

const SOURCES: Readonly<Record<PayableKind, string>> = {
  sale: "SELECT id, invoice_no AS reference, notes, sale_date AS date, customer_id AS party_id, status, total_minor, created_at FROM sales WHERE sync_state <> 'deleted'",
  purchase:
    "SELECT id, bill_no AS reference, NULL AS notes, purchase_date AS date, supplier_id AS party_id, status, total_minor, created_at FROM purchases WHERE sync_state <> 'deleted'",
  invoice: ownSource('invoice'),
  bill: `${ownSource('bill')}
    UNION ALL SELECT id, number, notes, date, party_id, status, total_minor, created_at FROM (${OWED_EXPENSES}
    -- Their entries have an index that begins with it.
    WHERE e.tenant_id = (SELECT tenant_id FROM accounts LIMIT 1))`,
};

function ownSource(kind: string): string {
  return `SELECT id, number AS reference, NULL AS notes, document_date AS date, party_id, status, total_minor, created_at
    FROM server_documents WHERE kind = '${kind}'`;
}

/** SQL for what was set against a document; payments `p` that were taken back, or that don't fit, count for nothing. */
export const paidOf = (kind: PayableKind, id: string, fits = 'TRUE'): string => {
  const own = kind === 'sale' || kind === 'purchase';
  const [table, condition] = own
    ? ['payment_allocations', `a.${kind}_id = ${id}`]
    : ['payment_document_allocations', `a.document_kind = '${kind}' AND a.document_id = ${id}`];
  return `COALESCE((SELECT SUM(a.amount_minor) FROM ${table} a
    JOIN payments p ON p.id = a.payment_id AND p.sync_state <> 'deleted' AND ${fits} WHERE ${condition}), 0)`;
};

export function findPayable({ book }: LedgerCall, kind: PayableKind, id: string): Payable {
  const row = book.get(`SELECT d.*, ${paidOf(kind, 'd.id')} AS paid FROM (${SOURCES[kind]}) d WHERE d.id = ?`, [id]);
  if (!row) refuse(404, 'DOCUMENT_NOT_FOUND', ['There is no such {kind}.', { kind: [kind] }]);
  return payableOf(kind, row);
}

/** The documents on which a party owes or is owed something, oldest first. */
export function openDocuments({ book }: LedgerCall, partyId: string, isCustomer: boolean): Payable[] {
  return kindsOf(isCustomer)
    .flatMap((kind) =>
      book
        .all(
          `SELECT d.*, ${paidOf(kind, 'd.id')} AS paid FROM (${SOURCES[kind]}) d
           WHERE d.party_id = ? AND d.status NOT IN ('void', 'draft')`,
          [partyId],
        )
        .map((row) => ({ ...payableOf(kind, row), madeAt: String(row.created_at) })),
    )
    .filter(({ totalMinor, paidMinor }) => totalMinor > paidMinor)
    .sort((one, other) => compareText(one.date, other.date) || compareText(one.madeAt, other.madeAt));
}

/**
 * Spreads money that names no document over the open ones, the oldest first. The opening balance takes its turn among them. With
 * `first`, it begins with that document. The `posted` part of the money is off the party's balance already.
 */
export function oldestFirst(
  call: LedgerCall,
  { partyId, isCustomer }: { readonly partyId: string; readonly isCustomer: boolean },
  amountMinor: number,
  { first, posted = 0 }: { readonly first?: string | null; readonly posted?: number } = {},
): Allocation[] {
  const open = openDocuments(call, partyId, isCustomer);
  const documentsMinor = open.reduce((total, one) => total + one.totalMinor - one.paidMinor, -posted);
  const others = open.filter(({ id }) => id !== first);
  const party = { tenantId: call.tenant.id, partyId, isCustomer };
  let left = amountMinor;
  return [...open.filter(({ id }) => id === first), ...inTurn(call.book, party, others, documentsMinor)].flatMap(
    (one) => {
      const part = Math.min(left, 'id' in one ? one.totalMinor - one.paidMinor : one.outstandingMinor);
      left -= part;
      return 'id' in one && part > 0 ? [{ kind: one.kind, id: one.id, amountMinor: part }] : [];
    },
  );
}

/** What of a document isn't paid yet. */
export interface OpenDocument {
  readonly kind: PayableKind;
  readonly number: string;
  readonly partyId: string;
  readonly date: string;
  readonly dueDate: string | null;
  readonly openMinor: bigint;
}

const DUE_DATES: Readonly<Record<PayableKind, string>> = {
  sale: 'SELECT due_date FROM sales WHERE id = d.id',
  purchase: "SELECT details ->> 'due_date' FROM server_document_details WHERE id = d.id",
  invoice: "SELECT content ->> 'due_date' FROM server_documents WHERE id = d.id",
  bill: "SELECT content ->> 'due_date' FROM server_documents WHERE id = d.id",
};

export const dueDateOf = ({ book }: Pick<LedgerCall, 'book'>, kind: PayableKind, id: string): string | null => {
  const due = book.get(`SELECT (${DUE_DATES[kind]}) AS due FROM (SELECT ? AS id) d`, [id])?.due;
  return due ? String(due) : null;
};

/** What all customers owe on their documents, or the business on those of its suppliers, the oldest first. */
export function openOfAll({ book }: LedgerCall, isCustomer: boolean): OpenDocument[] {
  const kinds = kindsOf(isCustomer).map(
    (
      kind,
    ) => `SELECT '${kind}' AS kind, reference, notes, party_id, date, created_at, id, total_minor - paid AS open, (${DUE_DATES[kind]}) AS due_date
      FROM (SELECT d.*, ${paidOf(kind, 'd.id')} AS paid FROM (${SOURCES[kind]}) d
        WHERE d.party_id IS NOT NULL AND d.status NOT IN ('void', 'draft')) d
      WHERE total_minor > paid`,
  );
  return book
    .all(
      `SELECT kind, reference, notes, party_id, date, due_date, CAST(open AS TEXT) AS open FROM (${kinds.join(' UNION ALL ')}) ORDER BY date, created_at, id`,
    )
    .map(({ kind, reference, notes, party_id, date, due_date, open }) => ({
      kind: kind as PayableKind,
      number: receiptNumberIn(notes) ?? String(reference),
      partyId: String(party_id),
      date: String(date),
      dueDate: due_date ? String(due_date) : null,
      openMinor: BigInt(String(open)),
    }));
}

const kindsOf = (isCustomer: boolean): PayableKind[] => (isCustomer ? ['sale', 'invoice'] : ['purchase', 'bill']);

export interface AllocatedPayment {
  readonly id: string;
  readonly direction: 'receipt' | 'disbursement';
  readonly partyId: string;
  readonly date: string;
  readonly amountMinor: number;
  readonly method: string;
  readonly cashAccountId: string;
  readonly reference?: string | null | undefined;
  /** Kept on an account of its own until it is applied to a document. */
  readonly isAdvance?: boolean | undefined;
  readonly allocations: readonly Allocation[];
  /** The next of its kind, if none is given. */
  readonly number?: string | undefined;
}

/** The accounts on which parties owe, and those that hold what was paid ahead. */
export const CONTROLS = {
  receipt: { control: AccountCode.AccountsReceivable, advance: AccountCode.CustomerAdvances, prefix: 'RCP' },
  disbursement: { control: AccountCode.AccountsPayable, advance: AccountCode.SupplierAdvances, prefix: 'PAY' },
} as const;

/** What a customer owes on account, below zero for money that is theirs: without advances and credit notes. */
export const onAccount = (call: LedgerCall, partyId: string): number =>
  Number(
    call.book.get('SELECT SUM(net_minor) AS net FROM party_sums WHERE party_id = ? AND account_id = ?', [
      partyId,
      accountByCode(call, CONTROLS.receipt.control),
    ])?.net ?? 0,
  );

interface PaymentDetails {
  is_advance: boolean;
}

/** Posts money for several documents at once, for one that devices don't know, or ahead of any. */
export function postAllocatedPayment(call: LedgerCall, payment: AllocatedPayment): Posted {
  const {
    id,
    direction,
    partyId,
    date,
    amountMinor,
    cashAccountId,
    reference,
    isAdvance = false,
    allocations,
  } = payment;
  if (askedBefore(call, id, payment)) return { id, replayed: true };
  // A device may have sent this payment before. Its request looked different, so only the terms are compared.
  const known = findDocument(call, 'payment', id);
  if (known) return repeated(known, { direction, party_id: partyId, amount_minor: amountMinor });
  readParty(call, partyId, direction === 'receipt' ? 'customer' : 'supplier');
  if (amountMinor <= 0) refuse(422, 'INVALID_AMOUNT', 'Enter an amount greater than zero.');
  const allocated = allocations.reduce((sum, part) => sum + part.amountMinor, 0);
  if (allocated > amountMinor) refuse(422, 'OVER_ALLOCATED', 'More is allocated than was paid.');
  const { control, advance, prefix } = CONTROLS[direction];
  const { number = nextNumber(call, prefix) } = payment;
  // A settlement moves no money: it is posted to the account on which the amount is owed from now on.
  insertPayment(call, { ...payment, number, cashAccountId: payment.method === SETTLEMENT ? null : cashAccountId });
  for (const part of allocations) allocateTo(call, { id, partyId }, part);
  keepDetails(call, id, { is_advance: isAdvance } satisfies PaymentDetails);
  publishChange(call, 'payment', 'CREATE', id);
  const money = { account: cashAccountId };
  const owed = { account: isAdvance ? advance : control, party: partyId };
  const [debit, credit] = direction === 'receipt' ? [money, owed] : [owed, money];
  postJournalEntry(call, {
    date,
    reference: number,
    memo: reference,
    source: { type: 'payment', id },
    lines: [
      { ...debit, debit: amountMinor },
      { ...credit, credit: amountMinor },
    ],
  });
  return { id, replayed: false };
}

export const isAdvance = (call: LedgerCall, paymentId: string): boolean =>
  readDetails<PaymentDetails>(call, paymentId).is_advance === true;

export const SETTLEMENT = 'document settlement';

interface Settlement {
  readonly amountMinor: number;
  readonly date: string;
  readonly number: string;
  /** Whose credit it is, where the document doesn't say it. */
  readonly partyId?: string | null | undefined;
}

/**
 * Sets a credit against a document: a return, a written-off debt, a credit note. It counts as paid there, here and on
 * every device, though no money moved. What is more than due stays on the party's account. Gives the settlement's id.
 */
export function settle(
  call: LedgerCall,
  { kind, id }: Pick<Payable, 'kind' | 'id'>,
  { amountMinor, date, number, partyId: creditOf }: Settlement,
): string | null {
  const { partyId, totalMinor, paidMinor, reference } = findPayable(call, kind, id);
  if (partyId && creditOf && creditOf !== partyId)
    refuse(422, 'BAD_ALLOCATION', ['{number} belongs to somebody else.', { number: reference }]);
  const amount = Math.min(amountMinor, totalMinor - paidMinor);
  if (!partyId || amount <= 0) return null;
  return settleParts(call, partyId, [{ kind, id, amountMinor: amount }], { date, number });
}

export function settleParts(
  call: LedgerCall,
  partyId: string,
  parts: readonly Allocation[],
  terms: Pick<Settlement, 'date' | 'number'>,
): string {
  const id = uuidv7();
  const isReceipt = parts.every(({ kind }) => kind === 'sale' || kind === 'invoice');
  insertPayment(call, {
    ...terms,
    id,
    partyId,
    direction: isReceipt ? 'receipt' : 'disbursement',
    amountMinor: parts.reduce((total, { amountMinor }) => total + amountMinor, 0),
    method: SETTLEMENT,
    cashAccountId: null,
  });
  for (const part of parts) allocateTo(call, { id, partyId }, part);
  publishChange(call, 'payment', 'CREATE', id);
  return id;
}

/**
 * Sets money for which nobody has named a document against the oldest ones. The engine, which has posted it, knows only sales, purchases
 * and expenses. What a device has paid of them stands on its receipt and stays; the party's invoices and bills get the rest.
 */
export function payOldest(call: LedgerCall, id: string, { isFromDevice }: Pick<PaymentToPost, 'isFromDevice'>): void {
  const payment = findDocument(call, 'payment', id);
  const [partyId, isCustomer] = [String(payment?.party_id), payment?.direction === 'receipt'];
  if (!isFromDevice) for (const part of partsOf(call, id)) takeOff(call, part);
  const left = partsOf(call, id).reduce((rest, part) => rest - part.amountMinor, Number(payment?.amount_minor));
  if (left <= 0) return;
  for (const part of oldestFirst(call, { partyId, isCustomer }, left, { posted: left })) {
    allocateTo(call, { id, partyId }, part);
  }
}

/** Sets a part of a payment against a document of the same party. Gives the allocation's id. */
export function allocateTo(
  call: LedgerCall,
  payment: { readonly id: string; readonly partyId: string },
  { kind, id, amountMinor }: Allocation,
  allocationId: string = uuidv7(),
): string {
  const { book, tenant } = call;
  const document = findPayable(call, kind, id);
  if (document.partyId !== payment.partyId) {
    refuse(422, 'BAD_ALLOCATION', ['{number} belongs to somebody else.', { number: document.reference }]);
  }
  if (document.status === 'void' || document.status === 'draft') {
    refuse(409, 'DOCUMENT_NOT_OPEN', [
      '{number} is {status}.',
      { number: document.reference, status: [document.status] },
    ]);
  }
  if (amountMinor <= 0 || amountMinor > document.totalMinor - document.paidMinor) {
    refuse(409, 'OVER_ALLOCATED_DOCUMENT', [
      'This is more than is due on {document}.',
      { document: document.reference },
    ]);
  }
  const isKnownToDevices = kind === 'sale' || kind === 'purchase';
  insert(book, isKnownToDevices ? 'payment_allocations' : 'payment_document_allocations', {
    id: allocationId,
    tenant_id: tenant.id,
    payment_id: payment.id,
    ...(isKnownToDevices ? { [`${kind}_id`]: id } : { document_kind: kind, document_id: id }),
    amount_minor: amountMinor,
    currency: tenant.currency,
  });
  if (!isKnownToDevices) keepStatus(call, kind, id);
  return allocationId;
}

/** An invoice or a bill says itself whether it is paid; an expense doesn't. */
export function keepStatus(call: LedgerCall, kind: 'invoice' | 'bill', id: string): void {
  const { totalMinor, paidMinor, status } = findPayable(call, kind, id);
  if (status === 'void' || status === 'draft' || status === 'posted') return;
  const unpaid = kind === 'invoice' ? 'sent' : 'received';
  const now = paidMinor === 0 && totalMinor > 0 ? unpaid : paidMinor < totalMinor ? 'partial' : 'paid';
  if (now === status) return;
  call.book.run('UPDATE server_documents SET status = ? WHERE id = ?', [now, id]);
  publishChange(call, kind, 'UPDATE', id);
}

/** What a payment or a settlement had paid, before it was taken back, is due again. */
export function reopenPaid(call: LedgerCall, paymentId: string): void {
  const documents = call.book.all(
    'SELECT document_kind, document_id FROM payment_document_allocations WHERE payment_id = ?',
    [paymentId],
  );
  for (const { document_kind, document_id } of documents) {
    keepStatus(call, document_kind === 'bill' ? 'bill' : 'invoice', String(document_id));
  }
}

function insertPayment(
  call: LedgerCall,
  payment: Omit<AllocatedPayment, 'allocations' | 'cashAccountId'> & { number: string; cashAccountId: string | null },
): void {
  const { book, tenant, now } = call;
  insert(book, 'payments', {
    id: payment.id,
    tenant_id: tenant.id,
    payment_no: payment.number,
    direction: payment.direction,
    party_id: payment.partyId,
    payment_date: payment.date,
    amount_minor: payment.amountMinor,
    currency: tenant.currency,
    method: payment.method,
    cash_account_id: payment.cashAccountId,
    reference: payment.reference ?? null,
    hlc: stamp(call),
    sync_state: 'synced',
    created_at: now.toISOString(),
  } satisfies PaymentColumns);
}

const payableOf = (kind: PayableKind, row: Readonly<Record<string, unknown>>): Payable => ({
  kind,
  id: String(row.id),
  reference: String(row.reference),
  called: calledSale(String(row.reference), row.notes),
  date: String(row.date),
  partyId: row.party_id === null ? null : String(row.party_id),
  status: String(row.status),
  totalMinor: Number(row.total_minor),
  paidMinor: Number(row.paid),
});
