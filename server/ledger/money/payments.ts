import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { recordChange } from '../../business/audit.ts';
import { listOf } from '../../http/list.ts';
import { id, oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { postJournalEntry, reverseJournalEntry } from '../accounts/journal.ts';
import { majorText, moneyWriter } from '../amounts.ts';
import { readDetails } from '../document-details.ts';
import { entriesOf, findDocument } from '../documents.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { needSame } from '../versions.ts';
import {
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
    allocations: allocationsOf(call, paymentId),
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
  };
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

const allocationsOf = (call: LedgerCall, paymentId: string) =>
  partsOf(call, paymentId).map(({ id, kind, documentId, amountMinor }) => ({
    id,
    [`${kind}_id`]: documentId,
    document_no: findPayable(call, kind, documentId).reference,
    amount_minor: String(amountMinor),
  }));

function livePayment(call: LedgerCall, id: string) {
  const row = findDocument(call, 'payment', id);
  if (!row) refuse(404, 'PAYMENT_NOT_FOUND', 'There is no such payment.');
  if (row.sync_state === 'deleted') refuse(409, 'PAYMENT_VOID', 'This payment was taken back.');
  const direction = row.direction === 'disbursement' ? 'disbursement' : 'receipt';
  const allocated = partsOf(call, id).reduce((sum, { amountMinor }) => sum + amountMinor, 0);
  return { partyId: String(row.party_id), direction, availableMinor: Number(row.amount_minor) - allocated } as const;
}

/** What of a payment has settled nothing yet, and what it could settle. */
export function readAdvance(call: LedgerCall, id: string) {
  const { partyId, direction, availableMinor } = livePayment(call, id);
  return {
    id,
    party_id: partyId,
    currency: call.tenant.currency,
    available_minor: String(availableMinor),
    documents: openDocuments(call, partyId, direction === 'receipt').map((document) => ({
      kind: document.kind,
      id: document.id,
      document_no: document.reference,
      outstanding_minor: String(document.totalMinor - document.paidMinor),
    })),
    allocations: allocationsOf(call, id),
  };
}

/** Settles a document with money that came before it. */
export function applyAdvance(
  call: LedgerCall,
  paymentId: string,
  { id, ...target }: { id: string; kind: PayableKind; documentId: string; amountMinor: number },
) {
  const applied = partsOf(call, paymentId).find((part) => part.id === id);
  if (applied) {
    const { kind, documentId, amountMinor } = applied;
    needSame(kind === target.kind && documentId === target.documentId && amountMinor === target.amountMinor);
    return { id: paymentId, replayed: true, allocation_id: id, applied_minor: String(amountMinor) };
  }
  // Whoever never heard that it was applied asks again, and it may have been taken off since.
  if (wasReleased(call, id))
    return { id: paymentId, replayed: true, allocation_id: id, released: true, applied_minor: '0' };
  const { partyId, direction, availableMinor } = livePayment(call, paymentId);
  const { kind, documentId, amountMinor } = target;
  if (amountMinor > availableMinor) {
    refuse(409, 'ADVANCE_EXCEEDED', [
      'Only {amount} of this payment is left.',
      { amount: majorText(call, availableMinor) },
    ]);
  }
  allocateTo(call, { id: paymentId, partyId }, { kind, id: documentId, amountMinor }, id);
  publishChange(call, 'payment', 'UPDATE', paymentId);
  if (isAdvance(call, paymentId)) {
    const { control, advance } = CONTROLS[direction];
    const [debit, credit] = direction === 'receipt' ? [advance, control] : [control, advance];
    postJournalEntry(call, {
      date: call.today,
      reference: findPayable(call, kind, documentId).reference,
      memo: 'Advance applied',
      source: { type: 'advance_applied', id },
      settles: { kind, id: documentId },
      lines: [
        { account: debit, party: partyId, debit: amountMinor },
        { account: credit, party: partyId, credit: amountMinor },
      ],
    });
  }
  applyWithheld(call, paymentId, target);
  return { id: paymentId, replayed: false, allocation_id: id, applied_minor: String(amountMinor) };
}

/** What was kept back of a payment for the tax office settles the same document, as far as that is still open. */
function applyWithheld(
  call: LedgerCall,
  paymentId: string,
  { kind, documentId }: { kind: PayableKind; documentId: string },
): void {
  const { tax_payment_id: taxPaymentId } = readDetails<WithheldDetails>(call, paymentId);
  if (!taxPaymentId) return;
  const { totalMinor, paidMinor } = findPayable(call, kind, documentId);
  const amountMinor = Math.min(totalMinor - paidMinor, livePayment(call, taxPaymentId).availableMinor);
  if (amountMinor > 0) applyAdvance(call, taxPaymentId, { id: uuidv7(), kind, documentId, amountMinor });
}

/** A payment and the tax that was kept back of it name each other. */
export interface WithheldDetails {
  readonly tax_payment_id?: string | null;
  readonly withheld_from?: string;
}

/** Takes a part of a payment off the document that it settled; the money stays with the payment. */
export function releaseAllocation(call: Call, paymentId: string, id: string): { replayed: boolean } {
  const part = partsOf(call, paymentId).find((one) => one.id === id);
  if (!part) {
    return wasReleased(call, id)
      ? { replayed: true }
      : refuse(404, 'ALLOCATION_NOT_FOUND', 'This payment settles no such document.');
  }
  livePayment(call, paymentId);
  for (const table of ['payment_allocations', 'payment_document_allocations']) {
    call.book.run(`DELETE FROM ${table} WHERE id = ? AND payment_id = ?`, [id, paymentId]);
  }
  if (part.kind === 'invoice' || part.kind === 'bill') keepStatus(call, part.kind, part.documentId);
  publishChange(call, 'payment', 'UPDATE', paymentId);
  for (const entry of entriesOf(call, 'advance_applied', id)) reverseJournalEntry(call, entry);
  const { tax_payment_id: taxPaymentId } = readDetails<WithheldDetails>(call, paymentId);
  const withheld = taxPaymentId ? partsOf(call, taxPaymentId) : [];
  for (const tax of withheld.filter(({ documentId }) => documentId === part.documentId)) {
    releaseAllocation(call, String(taxPaymentId), tax.id);
    recordChange(call, { entity: 'payment_allocation', id: tax.id, action: 'reverse' });
  }
  return { replayed: false };
}

const wasReleased = ({ book }: LedgerCall, allocationId: string): boolean =>
  book.get("SELECT 1 FROM server_audit WHERE entity_type = 'payment_allocation' AND entity_id = ?", [allocationId]) !==
  undefined;
