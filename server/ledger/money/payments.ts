import type { PaymentColumns } from '../../../packages/database/posting/payment.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import type { AuditFields } from '../../business/audit.ts';
import { listOf } from '../../http/list.ts';
import { id, oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import { type NewEntry, postJournalEntry, reverseJournalEntry } from '../accounts/journal.ts';
import { postedOpenings } from '../accounts/posted-openings.ts';
import { majorText, moneyWriter } from '../amounts.ts';
import { confirmedBy } from '../banking/locks.ts';
import { readDetails } from '../document-details.ts';
import { entriesOf, findDocument } from '../documents.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { partyBalances } from '../parties.ts';
import { askedBefore } from '../versions.ts';
import {
  type AllocatedPayment,
  allocateTo,
  CONTROLS,
  findPayable,
  isAdvance,
  keepStatus,
  openDocuments,
  type PayableKind,
  SETTLEMENT,
} from './settlements.ts';

/** Payments, with those that were taken back. */
export const PAYMENTS = listOf(
  'payments',
  {
    columns: 'r.*, p.display_name AS party_name, a.name AS cash_account_name',
    join: 'LEFT JOIN parties p ON p.id = r.party_id LEFT JOIN accounts a ON a.id = r.cash_account_id',
    // What was given up settles others as soon as money comes after all.
    where: "r.sync_state <> 'deleted' OR r.payment_no NOT GLOB 'WO-*'",
    search: ['r.payment_no', 'p.display_name', 'r.reference'],
    day: 'r.payment_date',
    filters: { direction: [oneOf('receipt', 'disbursement'), 'r.direction = ?'], party_id: [id, 'r.party_id = ?'] },
  },
  (call) => {
    const money = moneyWriter(call);
    return (row) => tellPayment(call, row, money);
  },
);

export function readPayment(call: LedgerCall, paymentId: string) {
  const row = PAYMENTS.find(call, paymentId);
  if (!row) refuse(404, 'PAYMENT_NOT_FOUND', 'There is no such payment.');
  return {
    ...tellPayment(call, row, moneyWriter(call)),
    posted_entry_id: entriesOf(call, 'payment', paymentId)[0] ?? null,
    is_withheld: Boolean(readDetails<WithheldDetails>(call, paymentId).tax_payment_id),
    allocations: tellParts(call, partsOf(call, paymentId)),
  };
}

function tellPayment(call: LedgerCall, row: SqlRow, money: (minor: unknown) => string) {
  return {
    id: row.id,
    payment_no: row.payment_no,
    payment_number: row.payment_no,
    direction: row.direction,
    party_id: row.party_id,
    party_name: row.party_name,
    payment_date: row.payment_date,
    currency: row.currency,
    amount: money(row.amount_minor),
    method: row.method,
    payment_method: row.method,
    cash_account_id: row.cash_account_id,
    cash_account_name: row.cash_account_name,
    reference: row.reference,
    status: row.sync_state === 'deleted' ? 'void' : 'posted',
    accounting_treatment: isAdvance(call, String(row.id)) ? 'advance' : null,
    withheld_from:
      row.method === SETTLEMENT ? (readDetails<WithheldDetails>(call, String(row.id)).withheld_from ?? null) : null,
  } satisfies PaymentColumns<'amountMinor'>;
}

export interface PaymentPart {
  readonly id: string;
  readonly kind: PayableKind;
  readonly documentId: string;
  readonly amountMinor: number;
}

/** What a payment has settled. */
export function partsOf({ book }: LedgerCall, paymentId: string): PaymentPart[] {
  return book
    .all(
      `SELECT id, CASE WHEN sale_id IS NULL THEN 'purchase' ELSE 'sale' END AS kind,
         COALESCE(sale_id, purchase_id) AS document_id, amount_minor FROM payment_allocations WHERE payment_id = ?1
       UNION ALL
       SELECT id, document_kind, document_id, amount_minor FROM payment_document_allocations WHERE payment_id = ?1`,
      [paymentId],
    )
    .map((row) => ({
      id: String(row.id),
      kind: row.kind as PayableKind,
      documentId: String(row.document_id),
      amountMinor: Number(row.amount_minor),
    }));
}

/**
 * The money that came with a sale or a purchase, or was paid for it by name, and for nothing else. What was paid on account, or
 * ahead of it, stays with the party, whatever it has settled since; so does what the bank has confirmed.
 */
export const ownPayments = (call: LedgerCall, kind: 'sale' | 'purchase', id: string): SqlRow[] =>
  call.book
    .all(
      `SELECT p.* FROM payments p
       JOIN payment_allocations a ON a.payment_id = p.id AND a.${kind}_id = ?1 AND a.amount_minor = p.amount_minor
       WHERE p.sync_state <> 'deleted' AND p.method <> '${SETTLEMENT}'
         AND CASE WHEN p.request_intent IS NULL
           -- Whoever applied it later has asked for that by the id of the part.
           THEN NOT EXISTS (SELECT 1 FROM server_document_details WHERE id = a.id)
           ELSE p.request_intent ->> '${kind}Id' = ?1 END`,
      [id],
    )
    .filter(({ id: payment }) => {
      const [entry = ''] = entriesOf(call, 'payment', String(payment));
      return !isAdvance(call, String(payment)) && !confirmedBy(call, entry);
    });

/** The same, as pages read them beside the document. */
export const tellOwnPayments = (call: LedgerCall, kind: 'sale' | 'purchase', id: string) =>
  ownPayments(call, kind, id).map(({ id, payment_no, amount_minor, payment_date, method, cash_account_id }) => ({
    ...{ id, payment_no, payment_date, method, cash_account_id },
    amount: majorText(call, Number(amount_minor)),
  }));

const tellParts = (call: LedgerCall, parts: readonly PaymentPart[]) =>
  parts.map(({ id, kind, documentId, amountMinor }) => ({
    id,
    [`${kind}_id`]: documentId,
    document_no: findPayable(call, kind, documentId).reference,
    amount_minor: String(amountMinor),
  }));

/**
 * Tells of which payments something can still settle what the party owes, or is owed. Money that paid an opening balance is set
 * against no document either: only where documents are open beyond the balance was something paid ahead. An advance stands on an
 * account of its own, whatever else is owed.
 */
export function paidAhead(call: LedgerCall, partyId: string, isCustomer: boolean): (paymentId: string) => boolean {
  // A customer of many years has thousands of documents: they are added up only where some money is left.
  const openMinor = once(() =>
    openDocuments(call, partyId, isCustomer).reduce((sum, one) => sum + one.totalMinor - one.paidMinor, 0),
  );
  const balanceMinor = once(() =>
    Number(partyBalances(call, isCustomer ? 'customer' : 'supplier', partyId).get(partyId) ?? 0n),
  );
  return (id) => {
    const row = findDocument(call, 'payment', id);
    // Tax that was kept back is used together with its payment.
    if (!row || row.sync_state === 'deleted' || readDetails<WithheldDetails>(call, id).withheld_from) return false;
    const settled = partsOf(call, id).reduce((sum, { amountMinor }) => sum + amountMinor, 0);
    if (settled + refundedOf(call, id) >= Number(row.amount_minor)) return false;
    return openMinor() > (isAdvance(call, id) ? 0 : Math.max(0, balanceMinor()));
  };
}

function once<Value>(read: () => Value): () => Value {
  let known: { readonly value: Value } | undefined;
  return () => {
    known ??= { value: read() };
    return known.value;
  };
}

function livePayment(call: LedgerCall, id: string) {
  const row = findDocument(call, 'payment', id);
  if (!row) refuse(404, 'PAYMENT_NOT_FOUND', 'There is no such payment.');
  if (row.sync_state === 'deleted') refuse(409, 'PAYMENT_VOID', 'This payment was taken back.');
  const direction = row.direction === 'disbursement' ? 'disbursement' : 'receipt';
  const partyId = String(row.party_id);
  const allocated = partsOf(call, id).reduce((sum, { amountMinor }) => sum + amountMinor, 0);
  const left = Number(row.amount_minor) - allocated - refundedOf(call, id);
  const most = isAdvance(call, id) ? left : creditLeft(call, partyId, direction);
  return { partyId, direction, availableMinor: Math.min(left, most) } as const;
}

/** A part of a payment that went back. Only money that was paid ahead is named, because it stands on an account of its own. */
export interface RefundedPart {
  readonly payment_id: string;
  readonly amount_minor: number;
}

/** What of a payment that was made ahead went back since. */
export const refundedOf = ({ book }: LedgerCall, paymentId: string): number =>
  Number(
    book.get(
      `SELECT COALESCE(SUM(part.value ->> 'amount_minor'), 0) AS refunded
       FROM payments p JOIN server_documents d ON d.party_id = p.party_id AND d.kind = 'refund' AND d.status <> 'void',
         json_each(d.content, '$.refunded') part
       WHERE p.id = ?1 AND part.value ->> 'payment_id' = ?1`,
      [paymentId],
    )?.refunded,
  );

/** What a refund takes of the money that was paid ahead, the oldest first. */
export function refundAdvances(
  call: LedgerCall,
  partyId: string,
  direction: 'receipt' | 'disbursement',
  { date, amountMinor }: { readonly date: string; readonly amountMinor: number },
): RefundedPart[] {
  let rest = amountMinor;
  return call.book
    .all(
      `SELECT id FROM payments
       WHERE party_id = ? AND direction = ? AND sync_state <> 'deleted' AND method <> ? AND payment_date <= ?
       ORDER BY payment_date, hlc`,
      [partyId, direction, SETTLEMENT, date],
    )
    .map(({ id }) => String(id))
    .filter((id) => isAdvance(call, id))
    .flatMap((payment_id) => {
      const amount_minor = Math.min(rest, livePayment(call, payment_id).availableMinor);
      rest -= amount_minor;
      return amount_minor > 0 ? { payment_id, amount_minor } : [];
    });
}

/**
 * What was refunded settles nothing any more. An advance knows that itself, and a credit note that was paid out since; of others only
 * the party's credit tells it.
 */
export function creditLeft(call: LedgerCall, partyId: string, direction: 'receipt' | 'disbursement'): number {
  const hasRefund = call.book.get(
    "SELECT 1 FROM server_documents WHERE party_id = ? AND kind = 'refund' AND status <> 'void'",
    [partyId],
  );
  if (!hasRefund) return Infinity;
  const isCustomer = direction === 'receipt';
  const opening = postedOpenings(call).get(partyId) ?? 0;
  const open = openDocuments(call, partyId, isCustomer).reduce(
    (sum, { totalMinor, paidMinor }) => sum + totalMinor - paidMinor,
    Math.max(0, isCustomer ? opening : -opening),
  );
  const balance = partyBalances(call, isCustomer ? 'customer' : 'supplier', partyId).get(partyId) ?? 0n;
  return Math.max(0, open - Number(balance));
}

/** A payment and the tax that was kept back of it name each other. */
export interface WithheldDetails {
  readonly tax_payment_id?: string | null;
  readonly withheld_from?: string;
}

/** The tax that was kept back of a payment settles the supplier's documents together with it. */
const withheldOf = (call: LedgerCall, paymentId: string): string | undefined =>
  readDetails<WithheldDetails>(call, paymentId).tax_payment_id ?? undefined;

interface SettledPart extends PaymentPart {
  /** The payment and its tax, which are taken off the document together. */
  readonly parts: readonly PaymentPart[];
}

/** What a payment and its tax have settled. The tax on a document goes with the last of the money there. */
function settledBy(call: LedgerCall, paymentId: string): SettledPart[] {
  const money = partsOf(call, paymentId);
  const taxPaymentId = withheldOf(call, paymentId);
  const tax = taxPaymentId ? partsOf(call, taxPaymentId) : [];
  const leaderOf = (part: PaymentPart) =>
    money.findLast(({ documentId }) => documentId === part.documentId)?.id ?? part.id;
  return [...money, ...tax.filter((part) => leaderOf(part) === part.id)].map((leader) => {
    const parts = [leader, ...tax.filter((part) => part !== leader && leaderOf(part) === leader.id)];
    return { ...leader, parts, amountMinor: parts.reduce((sum, { amountMinor }) => sum + amountMinor, 0) };
  });
}

/** What of a payment, with its tax, has settled nothing yet, and what it could settle. */
export function readAdvance(call: LedgerCall, id: string) {
  const { partyId, direction, availableMinor } = livePayment(call, id);
  const taxPaymentId = withheldOf(call, id);
  const withheldMinor = taxPaymentId ? livePayment(call, taxPaymentId).availableMinor : 0;
  return {
    id,
    party_id: partyId,
    currency: call.tenant.currency,
    available_minor: String(availableMinor + withheldMinor),
    withheld_minor: String(withheldMinor),
    documents: openDocuments(call, partyId, direction === 'receipt').map((document) => ({
      kind: document.kind,
      id: document.id,
      document_no: document.called,
      outstanding_minor: String(document.totalMinor - document.paidMinor),
    })),
    allocations: tellParts(call, settledBy(call, id)),
  };
}

/** Settles a document with money that came before it, and with the tax that was kept back of it in the same proportion. */
export function applyAdvance(
  call: LedgerCall,
  paymentId: string,
  { id, ...target }: { id: string; kind: PayableKind; documentId: string; amountMinor: number },
) {
  const answer = { id: paymentId, allocation_id: id };
  const { amountMinor } = target;
  // Refuses another one under this id. What was asked for may have been taken off since.
  askedBefore(call, id, { paymentId, ...target });
  if (settledBy(call, paymentId).some((part) => part.id === id)) {
    return { ...answer, replayed: true, applied_minor: String(amountMinor) };
  }
  if (wasReleased(call, id)) return { ...answer, replayed: true, released: true, applied_minor: '0' };
  const taxPaymentId = withheldOf(call, paymentId);
  const money = livePayment(call, paymentId).availableMinor;
  const tax = taxPaymentId ? livePayment(call, taxPaymentId).availableMinor : 0;
  if (amountMinor > money + tax) {
    refuse(409, 'ADVANCE_EXCEEDED', [
      'Only {amount} of this payment is left.',
      { amount: majorText(call, money + tax) },
    ]);
  }
  const ofTax = tax && Number((BigInt(amountMinor) * BigInt(tax)) / BigInt(money + tax));
  const ofMoney = amountMinor - ofTax;
  if (ofMoney > 0 || !taxPaymentId) applyPart(call, paymentId, { ...target, id, amountMinor: ofMoney });
  if (taxPaymentId && ofTax > 0) {
    applyPart(call, taxPaymentId, { ...target, id: ofMoney > 0 ? uuidv7() : id, amountMinor: ofTax });
  }
  return { ...answer, replayed: false, applied_minor: String(amountMinor) };
}

/** Sets a part of a payment against a document; an advance goes from its own account to the party's by it. */
export function applyPart(
  call: LedgerCall,
  paymentId: string,
  { id, kind, documentId, amountMinor }: PaymentPart,
): void {
  const { partyId, direction } = livePayment(call, paymentId);
  allocateTo(call, { id: paymentId, partyId }, { kind, id: documentId, amountMinor }, id);
  publishChange(call, 'payment', 'UPDATE', paymentId);
  if (!isAdvance(call, paymentId)) return;
  const { reference } = findPayable(call, kind, documentId);
  const settles = { kind, id: documentId };
  moveAdvance(call, { id, partyId, direction, amountMinor }, { date: call.today, reference, settles });
}

/** What of an advance is used goes from its own account to the party's. `id` is that of its use. */
export function moveAdvance(
  call: LedgerCall,
  { id, partyId, direction, amountMinor }: Pick<AllocatedPayment, 'id' | 'partyId' | 'direction' | 'amountMinor'>,
  entry: Pick<NewEntry, 'date' | 'reference' | 'settles'>,
): void {
  const { control, advance } = CONTROLS[direction];
  const [debit, credit] = direction === 'receipt' ? [advance, control] : [control, advance];
  postJournalEntry(call, {
    ...entry,
    memo: entryNote('Advance applied'),
    source: { type: 'advance_applied', id },
    lines: [
      { account: debit, party: partyId, debit: amountMinor },
      { account: credit, party: partyId, credit: amountMinor },
    ],
  });
}

/** `released` is told in the trail: what it had settled is gone from the books. */
type Release = { readonly replayed: true } | { readonly replayed: false; readonly released: AuditFields };

/** Takes a part of a payment off the document that it settled; the money stays with the payment. */
export function releaseAllocation(call: LedgerCall, paymentId: string, id: string): Release {
  const settled = settledBy(call, paymentId).find((one) => one.id === id);
  if (!settled) {
    return wasReleased(call, id)
      ? { replayed: true }
      : refuse(404, 'ALLOCATION_NOT_FOUND', 'This payment settles no such document.');
  }
  const { partyId } = livePayment(call, paymentId);
  needOwnCredit(call, paymentId, partyId);
  for (const part of settled.parts) takeOff(call, part);
  for (const payment of [paymentId, withheldOf(call, paymentId)]) {
    if (payment) publishChange(call, 'payment', 'UPDATE', payment);
  }
  const { kind, documentId, amountMinor } = settled;
  const document = findPayable(call, kind, documentId).reference;
  return { replayed: false, released: { document, amount: majorText(call, amountMinor) } };
}

/** What goods that came back or a debt that was given up have settled stays so, as long as they do. */
export const originOf = ({ book }: Pick<LedgerCall, 'book'>, settlementId: string, partyId: string) =>
  book.get(
    "SELECT number FROM server_documents WHERE party_id = ? AND status <> 'void' AND content ->> 'settlement_id' = ?",
    [partyId, settlementId],
  );

function needOwnCredit(call: LedgerCall, settlementId: string, partyId: string): void {
  const origin = originOf(call, settlementId, partyId);
  if (!origin) return;
  refuse(409, 'SETTLEMENT', ['This comes from {number}. Take that back instead.', { number: String(origin.number) }]);
}

/** What the part had settled is due again. Whoever calls it tells the devices of the payment. */
export function takeOff(call: LedgerCall, { id, kind, documentId }: PaymentPart): void {
  for (const table of ['payment_allocations', 'payment_document_allocations']) {
    call.book.run(`DELETE FROM ${table} WHERE id = ?`, [id]);
  }
  for (const entry of entriesOf(call, 'advance_applied', id)) reverseJournalEntry(call, entry);
  if (kind === 'invoice' || kind === 'bill') keepStatus(call, kind, documentId);
}

const wasReleased = ({ book }: LedgerCall, allocationId: string): boolean =>
  book.get("SELECT 1 FROM server_audit WHERE entity_type = 'payment_allocation' AND entity_id = ?", [allocationId]) !==
  undefined;
