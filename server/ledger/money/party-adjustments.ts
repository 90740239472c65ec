import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { refuse } from '../../http/refusal.ts';
import { accountByCode, postJournalEntry, reverseJournalEntry } from '../accounts/journal.ts';
import { postedOpenings } from '../accounts/posted-openings.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { majorText, minorOf } from '../amounts.ts';
import { nextNumber } from '../document-numbers.ts';
import { entriesOf, findDocument } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { keepDocument, readOwn, repeatedOwn, updateDocument, voidOwn } from '../own-documents.ts';
import { type PartyType, partyHistory, readParty } from '../parties.ts';
import type { Reversal } from '../reversals.ts';
import { payOutCredits, restoreCredits } from '../sales/credit-notes.ts';
import { moveAdvance, type RefundedPart, refundAdvances } from './payments.ts';
import { CONTROLS, findPayable, onAccount, openDocuments, type Payable, reopenPaid } from './settlements.ts';
import { needNoReturn } from './write-offs.ts';

interface Adjustment {
  readonly id: string;
  readonly partyId: string;
  readonly date: string;
  readonly amountMinor: number;
  readonly reason: string;
}

export interface Refund extends Adjustment {
  readonly cashAccountId: string;
  readonly method: string;
  readonly reference?: string | null | undefined;
}

export interface WriteOff extends Adjustment {
  /** The sale or the invoice that is given up; without one, whatever is owed, the oldest first. */
  readonly saleId?: string | undefined;
  readonly invoiceId?: string | undefined;
  /** Takes it from what was set aside for doubtful debts. */
  readonly againstAllowance?: boolean | undefined;
}

interface Content {
  readonly method?: string;
  readonly reason: string;
  readonly settlement_id?: string | null;
  readonly refunded?: readonly RefundedPart[];
  /** What it paid out of credit notes is used up there. Refunds of earlier releases left them open. */
  readonly uses_credits?: true;
}

/** Pays a customer's credit out, or takes in what a supplier gives back. */
export function postRefund(call: LedgerCall, type: PartyType, refund: Refund) {
  const { id, partyId, date, amountMinor, reason, cashAccountId, method, reference } = refund;
  const replayed = repeatedOwn(call, 'refund', id, refund) !== undefined;
  if (!replayed) {
    const credit = lowestSince(call, type, { partyId, date, later: 'refund' });
    if (amountMinor <= 0 || amountMinor > credit) {
      const left = majorText(call, Math.max(credit, 0));
      refuse(422, 'REFUND_EXCEEDS_CREDIT', [
        'Only money in credit can be refunded; on {date} that is {amount}.',
        { date, amount: left },
      ]);
    }
    const number = nextNumber(call, 'REF');
    const direction = type === 'customer' ? 'receipt' : 'disbursement';
    const refunded = refundAdvances(call, partyId, direction, { date, amountMinor });
    const content: Content = { method, reason, settlement_id: null, refunded, uses_credits: true };
    keepDocument(call, { id, kind: 'refund', number, date, partyId, totalMinor: amountMinor, asked: refund, content });
    const ahead = refunded.reduce((sum, part) => sum + part.amount_minor, 0);
    const { control, advance } = CONTROLS[direction];
    // What stands on the account goes back before a credit note is used up for it.
    if (type === 'customer') {
      const rest = amountMinor - ahead;
      const ofCredits = Math.min(rest, rest + onAccount(call, partyId));
      payOutCredits(call, { id, partyId, date, amountMinor: ofCredits });
    }
    const owed = [
      { account: advance, party: partyId, amount: ahead },
      { account: control, party: partyId, amount: amountMinor - ahead },
    ].filter(({ amount }) => amount > 0);
    const money = [{ account: cashAccountId, amount: amountMinor }];
    const [debits, credits] = type === 'customer' ? [owed, money] : [money, owed];
    postJournalEntry(call, {
      date,
      reference: number,
      memo: reference ? `${reason} (${reference})` : reason,
      source: { type: 'refund', id },
      lines: [
        ...debits.map(({ amount, ...line }) => ({ ...line, debit: amount })),
        ...credits.map(({ amount, ...line }) => ({ ...line, credit: amount })),
      ],
    });
  }
  return { ...tellAdjustment(call, 'refund', id), replayed };
}

/**
 * For an advance that is entered late, when money was refunded on a later day already. It had been entered as an ordinary payment
 * before, and is put right now: the refund is taken from this advance, but for what other credit has covered.
 */
export function refundFromAdvance(call: LedgerCall, paymentId: string): void {
  const payment = findDocument(call, 'payment', paymentId);
  const partyId = String(payment?.party_id);
  const direction = payment?.direction === 'disbursement' ? 'disbursement' : 'receipt';
  const refunds = call.book.all(
    `SELECT id FROM server_documents WHERE party_id = ? AND +kind = 'refund' AND status <> 'void' AND document_date >= ?
     ORDER BY document_date, rowid`,
    [partyId, String(payment?.payment_date)],
  );
  let left = refunds.length > 0 ? Math.min(Number(payment?.amount_minor), unexplained(call, partyId, direction)) : 0;
  for (const { id } of refunds) {
    const refund = readOwn<Content>(call, 'refund', String(id));
    const { refunded = [] } = refund.content;
    const amount_minor = Math.min(
      left,
      refunded.reduce((rest, part) => rest - part.amount_minor, refund.totalMinor),
    );
    if (amount_minor <= 0) continue;
    left -= amount_minor;
    const content = { ...refund.content, refunded: [...refunded, { payment_id: paymentId, amount_minor }] };
    updateDocument(call, refund, { content });
    moveAdvance(
      call,
      { id: refund.id, partyId, direction, amountMinor: amount_minor },
      {
        date: reversalDay(call, refund.date),
        reference: refund.number,
      },
    );
  }
}

/** What a party owes, or is owed, that neither documents nor an opening balance explain. */
function unexplained(call: LedgerCall, partyId: string, direction: 'receipt' | 'disbursement'): number {
  const isCustomer = direction === 'receipt';
  const sign = isCustomer ? 1 : -1;
  const row = call.book.get(
    `SELECT COALESCE(SUM(l.debit_minor - l.credit_minor), 0) AS net
     FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state <> 'superseded'
     WHERE l.party_id = ? AND +l.account_id = ?`,
    [partyId, accountByCode(call, CONTROLS[direction].control)],
  );
  const opening = Math.max(0, sign * (postedOpenings(call).get(partyId) ?? 0));
  const open = openDocuments(call, partyId, isCustomer);
  return open.reduce((rest, one) => rest - one.totalMinor + one.paidMinor, sign * Number(row?.net) - opening);
}

/** Gives up what a customer will not pay. */
export function postWriteOff(call: LedgerCall, writeOff: WriteOff) {
  const { id, partyId, date, amountMinor, reason, againstAllowance } = writeOff;
  const replayed = repeatedOwn(call, 'write_off', id, writeOff) !== undefined;
  if (!replayed) {
    const owedMinor = lowestSince(call, 'customer', { partyId, date, later: 'write_off' });
    if (amountMinor <= 0 || amountMinor > owedMinor) {
      refuse(422, 'WRITE_OFF_EXCEEDS_DEBT', [
        'On {date} the customer owes {amount}. Write off no more than that.',
        { date, amount: majorText(call, Math.max(owedMinor, 0)) },
      ]);
    }
    const number = nextNumber(call, 'WO');
    const document = givenUp(writeOff);
    if (document) needDue(call, document, writeOff);
    const content: Content = { reason };
    keepDocument(call, {
      id,
      kind: 'write_off',
      number,
      date,
      partyId,
      sourceId: document?.id,
      totalMinor: amountMinor,
      asked: writeOff,
      content,
    });
    postJournalEntry(call, {
      date,
      reference: number,
      memo: reason,
      source: { type: 'write_off', id },
      ...(document && { settles: document }),
      lines: [
        {
          account: againstAllowance ? AccountCode.AllowanceForDoubtfulDebts : AccountCode.BadDebtsExpense,
          debit: amountMinor,
        },
        { account: AccountCode.AccountsReceivable, party: partyId, credit: amountMinor },
      ],
    });
  }
  return { ...tellAdjustment(call, 'write_off', id), replayed };
}

/** More than is due on a document is owed on another, which would still be asked for. */
function needDue(call: LedgerCall, document: Pick<Payable, 'kind' | 'id'>, { partyId, amountMinor }: WriteOff): void {
  const { partyId: of, totalMinor, paidMinor, reference } = findPayable(call, document.kind, document.id);
  if (of !== partyId) refuse(422, 'BAD_ALLOCATION', ['{number} belongs to somebody else.', { number: reference }]);
  if (amountMinor > totalMinor - paidMinor) {
    refuse(409, 'OVER_ALLOCATED_DOCUMENT', ['This is more than is due on {document}.', { document: reference }]);
  }
}

function givenUp({ saleId, invoiceId }: WriteOff): Pick<Payable, 'kind' | 'id'> | undefined {
  if (invoiceId) return { kind: 'invoice', id: invoiceId };
  return saleId ? { kind: 'sale', id: saleId } : undefined;
}

export function reverseAdjustment(
  call: LedgerCall,
  kind: 'refund' | 'write_off',
  id: string,
  { reversalId = uuidv7(), memo }: Reversal,
) {
  const document = readOwn<Content>(call, kind, id);
  const { settlement_id: settlementId } = document.content;
  if (document.status !== 'void') needNoReturn(call, document);
  const voided = voidOwn(call, document, { reversalId, memo, settlementId });
  for (const entry of voided.replayed ? [] : entriesOf(call, 'advance_applied', id)) {
    reverseJournalEntry(call, entry, { memo });
  }
  if (kind === 'refund' && !voided.replayed) restoreCredits(call, document);
  if (settlementId) reopenPaid(call, settlementId);
  return voided;
}

/**
 * What a customer owed on a day or has in credit, or a supplier, as far as it wasn't given up or paid out later: whoever enters a
 * refund or a write-off for an earlier day may do what could be done then, once.
 */
function lowestSince(
  call: LedgerCall,
  type: PartyType,
  { partyId, date, later }: { partyId: string; date: string; later: 'refund' | 'write_off' },
): number {
  const { rows, closing_balance } = partyHistory(call, readParty(call, partyId, type));
  const days = call.book
    .all(
      "SELECT document_date FROM server_documents WHERE party_id = ? AND +kind = ? AND status <> 'void' AND document_date > ?",
      [partyId, later, date],
    )
    .map(({ document_date }) => String(document_date));
  const balances = [date, ...days].map((day) => rows.findLast((row) => String(row.date) <= day)?.balance ?? '0');
  // Cheques for later days count already.
  const all = date < call.today ? balances : [...balances, closing_balance];
  return Math.min(...all.map((balance) => (later === 'refund' ? -1 : 1) * minorOf(call, balance)));
}

function tellAdjustment(call: LedgerCall, kind: 'refund' | 'write_off', id: string) {
  const { number, date, partyId, totalMinor, status, content } = readOwn<Content>(call, kind, id);
  return {
    id,
    [`${kind}_no`]: number,
    party_id: partyId,
    currency: call.tenant.currency,
    amount: majorText(call, totalMinor),
    date,
    method: content.method ?? null,
    reason: content.reason,
    status,
    journal_entry_id: entriesOf(call, kind, id)[0],
  };
}
