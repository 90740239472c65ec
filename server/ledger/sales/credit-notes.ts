import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { laterOf } from '../../../packages/shared/calendar-day.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { id, oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { postJournalEntry, type ReversalTerms, reverseJournalEntry } from '../accounts/journal.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { majorText, moneyWriter } from '../amounts.ts';
import { confirmedBy } from '../banking/locks.ts';
import { nextNumber } from '../document-numbers.ts';
import { entriesOf, type Posted } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { creditLeft } from '../money/payments.ts';
import { type PayableKind, reopenPaid, settle } from '../money/settlements.ts';
import { keepDocument, type OwnDocument, ownList, readOwn, repeatedOwn, updateDocument } from '../own-documents.ts';
import { readParty } from '../parties.ts';
import { voidDocument } from '../voids.ts';

/** A credit that a customer was given without a return, to be used on later sales. */
export interface NewCreditNote {
  readonly id: string;
  readonly partyId: string;
  readonly date: string;
  readonly amountMinor: number;
  readonly reason?: string | null | undefined;
}

interface Content {
  readonly reason: string | null;
  /** Text, as devices read it. */
  readonly balance_minor: string;
  readonly entry_id: string;
  /** The entry that holds what is left, once a part was used. */
  readonly open_entry_id?: string | undefined;
  readonly redemptions: readonly {
    readonly id: string;
    readonly entry_id: string;
    readonly amount_minor: number;
    readonly redeemed_at: string;
    /** What it has settled. Older uses don't say it. */
    readonly settlement_id?: string | null;
    /** The refund that paid it out. */
    readonly refund_id?: string | undefined;
  }[];
  readonly voided_at?: string;
  readonly void_reason?: string;
  readonly void_entry_id?: string | null;
  readonly released_minor?: number;
}

export function issueCreditNote(call: LedgerCall, note: NewCreditNote): Posted {
  const { id, partyId, date, amountMinor, reason = null } = note;
  if (repeatedOwn(call, 'credit_note', id, note)) return { id, replayed: true };
  readParty(call, partyId, 'customer');
  if (amountMinor <= 0) refuse(422, 'INVALID_AMOUNT', 'Enter an amount greater than zero.');
  const number = nextNumber(call, 'CN');
  const entry_id = uuidv7();
  keepDocument<Content>(call, {
    id,
    kind: 'credit_note',
    number,
    date,
    partyId,
    totalMinor: amountMinor,
    status: 'open',
    asked: note,
    content: { reason, balance_minor: String(amountMinor), entry_id, redemptions: [] },
  });
  postCredit(call, { id, number, partyId, date, entryId: entry_id, amountMinor, reason });
  return { id, replayed: false };
}

/** Uses a credit on a document of the customer, or on whatever is owed. */
export function redeemCreditNote(
  call: LedgerCall,
  noteId: string,
  use: {
    readonly id: string;
    readonly amountMinor: number;
    readonly document?: { readonly kind: PayableKind; readonly id: string } | undefined;
    readonly date?: string;
    readonly refundId?: string;
  },
): { entryId: string; replayed: boolean } {
  const note = readOwn<Content>(call, 'credit_note', noteId);
  const { content, number, partyId } = note;
  const before = content.redemptions.find(({ id }) => id === use.id);
  if (before) return { entryId: before.entry_id, replayed: true };
  const { amountMinor, document, date = call.today, refundId: refund_id } = use;
  const balance = Number(content.balance_minor);
  if (note.status !== 'open')
    refuse(409, 'CREDIT_CLOSED', ['{number} is {status}.', { number, status: [note.status] }]);
  if (amountMinor <= 0 || amountMinor > balance)
    refuse(422, 'CREDIT_EXCEEDED', ['There is not that much left on {document}.', { document: number }]);
  const gone = document && paidOutBefore(call, note);
  if (gone && amountMinor > balance - gone.amountMinor) {
    refuse(409, 'CREDIT_EXCEEDED', [
      '{amount} of {document} was paid out with {number}, and pays nothing else any more.',
      { amount: majorText(call, gone.amountMinor), document: number, number: gone.number },
    ]);
  }
  const settlement_id = document && settle(call, document, { amountMinor, date, number, partyId });
  const entry_id = uuidv7();
  // What is used was the customer's credit until then.
  const { rest: open_entry_id } = takeFrom(call, note, amountMinor, { date: laterOf(date, note.date) });
  const redemption = { id: use.id, entry_id, amount_minor: amountMinor, redeemed_at: date, settlement_id, refund_id };
  updateDocument(call, note, {
    status: amountMinor === balance ? 'redeemed' : 'open',
    content: {
      ...content,
      open_entry_id,
      balance_minor: String(balance - amountMinor),
      redemptions: [...content.redemptions, redemption],
    },
  });
  postJournalEntry(call, {
    id: entry_id,
    date,
    reference: number,
    source: { type: 'credit_redemption', id: use.id },
    ...(document && { settles: document }),
    lines: [
      { account: AccountCode.SalesReturns, debit: amountMinor },
      { account: AccountCode.AccountsReceivable, party: partyId, credit: amountMinor },
    ],
  });
  return { entryId: entry_id, replayed: false };
}

/** What earlier releases refunded used no credit up: notes stay open of which the customer has had the money. Gives how much that is. */
function paidOutBefore(call: LedgerCall, { partyId, date, content }: OwnDocument<Content>) {
  const refund = call.book.get(
    `SELECT id, number, SUM(total_minor - COALESCE((SELECT SUM(value ->> 'amount_minor') FROM json_each(content, '$.refunded')), 0)) AS minor
     FROM server_documents WHERE party_id = ? AND +kind = 'refund' AND status <> 'void' AND document_date >= ?
       AND content ->> 'uses_credits' IS NULL`,
    [partyId, date],
  );
  if (!refund?.id) return undefined;
  const open = call.book.get(
    "SELECT SUM(content ->> 'balance_minor') AS minor FROM server_documents WHERE party_id = ? AND +kind = 'credit_note' AND status = 'open'",
    [partyId],
  );
  const gone = Number(open?.minor) - creditLeft(call, String(partyId), 'receipt');
  const amountMinor = Math.min(Number(refund.minor), Number(content.balance_minor), gone);
  return amountMinor > 0 ? { id: String(refund.id), number: String(refund.number), amountMinor } : undefined;
}

/** Uses up the credits that a refund pays out, the oldest first: nobody buys with them any more. */
export function payOutCredits(
  call: LedgerCall,
  { id: refundId, partyId, date, amountMinor }: Pick<NewCreditNote, 'id' | 'partyId' | 'date' | 'amountMinor'>,
): void {
  let left = amountMinor;
  const open = call.book.all(
    `SELECT id, content ->> 'balance_minor' AS balance FROM server_documents
     WHERE party_id = ? AND +kind = 'credit_note' AND status = 'open' AND document_date <= ? ORDER BY document_date, rowid`,
    [partyId, date],
  );
  for (const { id, balance } of open) {
    const part = Math.min(left, Number(balance));
    left -= part;
    if (part > 0) redeemCreditNote(call, String(id), { id: uuidv7(), amountMinor: part, date, refundId });
  }
}

/** What a refund had paid out of credits is there again, once the refund is taken back. */
export function restoreCredits(call: LedgerCall, { id, partyId }: Pick<OwnDocument, 'id' | 'partyId'>): void {
  const uses = call.book.all(
    `SELECT use.value ->> 'id' AS id, use.value ->> 'entry_id' AS entry FROM server_documents d, json_each(d.content, '$.redemptions') use
     WHERE d.party_id = ? AND +d.kind = 'credit_note' AND use.value ->> 'refund_id' = ?`,
    [partyId, id],
  );
  for (const use of uses) {
    undoRedemption(call, String(use.id));
    reverseJournalEntry(call, String(use.entry));
  }
}

/** Gives a credit back its part that was used, while the entry of that use is taken back; of a voided one nothing comes back. */
export function undoRedemption(call: LedgerCall, useId: string): void {
  const found = call.book.get(
    `SELECT d.id FROM server_documents d, json_each(d.content, '$.redemptions') r
     WHERE d.kind = 'credit_note' AND r.value ->> 'id' = ?`,
    [useId],
  );
  const note = readOwn<Content>(call, 'credit_note', String(found?.id));
  const { content, number, partyId, status } = note;
  const use = content.redemptions.find(({ id }) => id === useId);
  if (!use) return;
  const refund = use.refund_id && readOwn(call, 'refund', use.refund_id);
  if (refund && refund.status !== 'void')
    refuse(409, 'DOCUMENT_IN_USE', ['This comes from {number}. Take that back instead.', { number: refund.number }]);
  const settlement = use.settlement_id ?? settlementOf(call, note, use);
  if (settlement) {
    voidDocument(call, 'payment', settlement);
    reopenPaid(call, settlement);
  }
  const redemptions = content.redemptions.filter((one) => one !== use);
  if (status === 'void') {
    updateDocument(call, note, { content: { ...content, redemptions } });
    return;
  }
  const date = reversalDay(call, use.redeemed_at);
  const before = Number(content.balance_minor);
  if (before > 0) reverseJournalEntry(call, content.open_entry_id ?? content.entry_id, { date });
  const amountMinor = before + use.amount_minor;
  const open_entry_id = postCredit(call, { id: note.id, number, partyId, date, amountMinor });
  const now = { ...content, redemptions, open_entry_id, balance_minor: String(amountMinor) };
  updateDocument(call, note, { status: 'open', content: now });
}

const settlementOf = (
  { book }: LedgerCall,
  { partyId, number }: OwnDocument,
  { redeemed_at, amount_minor }: Content['redemptions'][number],
): string | undefined =>
  book
    .all(
      `SELECT id FROM payments WHERE party_id = ? AND payment_no = ? AND payment_date = ? AND amount_minor <= ?
         AND sync_state <> 'deleted' ORDER BY amount_minor DESC`,
      [partyId, number, redeemed_at, amount_minor],
    )
    .map(({ id }) => String(id))[0];

/**
 * Takes a part of a credit out of the books, to be posted anew where it was used: an entry that only moved it from one of
 * the customer's accounts to another would settle no sale. Gives the reversing entry, and the one that holds the rest, on the day
 * of the credit: it goes from there when it is taken back.
 */
function takeFrom(
  call: LedgerCall,
  { id, number, partyId, content }: OwnDocument<Content>,
  amountMinor: number,
  terms: Pick<ReversalTerms, 'date' | 'memo'>,
): { taken: string; rest?: string } {
  const open = content.open_entry_id ?? content.entry_id;
  const held = call.book.get(
    `SELECT SUM(l.credit_minor) AS held, e.entry_date FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
     WHERE e.id = ?`,
    [open],
  );
  const left = Number(held?.held) - amountMinor;
  if (left === 0) return { taken: reverseJournalEntry(call, open, terms).id };
  const date = reversalDay(call, String(held?.entry_date));
  reverseJournalEntry(call, open, { date });
  const [used, rest] = [amountMinor, left].map((part) =>
    postCredit(call, { id, number, partyId, date, amountMinor: part }),
  );
  return { taken: reverseJournalEntry(call, String(used), terms).id, rest: String(rest) };
}

/** What a customer has in credit with the business. */
const postCredit = (
  call: LedgerCall,
  credit: Pick<OwnDocument, 'id' | 'number' | 'partyId' | 'date'> & {
    readonly entryId?: string;
    readonly amountMinor: number;
    readonly reason?: string | null;
  },
): string =>
  postJournalEntry(call, {
    ...(credit.entryId && { id: credit.entryId }),
    date: credit.date,
    reference: credit.number,
    memo: credit.reason,
    source: { type: 'credit_note', id: credit.id },
    lines: [
      { account: AccountCode.SalesReturns, debit: credit.amountMinor },
      { account: AccountCode.CustomerCredits, party: credit.partyId, credit: credit.amountMinor },
    ],
  });

/** Takes back what is left of a credit. */
export function voidCreditNote(call: LedgerCall, id: string, reason: string): Posted {
  const before = readOwn<Content>(call, 'credit_note', id);
  if (before.status === 'void') return { id, replayed: true };
  if (Number(before.content.balance_minor) === 0)
    refuse(409, 'CREDIT_USED', [
      '{number} is used up already. Take its use back in the journal first.',
      { number: before.number },
    ]);
  needNoRefund(call, before);
  const gone = paidOutBefore(call, before);
  if (gone) redeemCreditNote(call, id, { id: uuidv7(), amountMinor: gone.amountMinor, refundId: gone.id });
  const note = gone ? readOwn<Content>(call, 'credit_note', id) : before;
  const { content } = note;
  const released = Number(content.balance_minor);
  // Whatever was paid out of it and came back since is posted on another day.
  const date = reversalDay(call, before.date);
  const entry = released > 0 ? takeFrom(call, note, released, { memo: reason, date }).taken : null;
  updateDocument(call, note, {
    status: 'void',
    content: {
      ...content,
      balance_minor: '0',
      voided_at: call.today,
      void_reason: reason,
      void_entry_id: entry,
      released_minor: released,
    },
  });
  return { id, replayed: false };
}

/**
 * What was paid out of a credit stays so, and the right one that is entered in its place would be paid out once more. So that refund
 * goes first, unless the bank account is locked behind it: then only what is left of the credit goes.
 */
function needNoRefund(call: LedgerCall, { content }: OwnDocument<Content>): void {
  const isLocked = (id: string) => entriesOf(call, 'refund', id).some((entry) => confirmedBy(call, entry) === 'lock');
  const paidOut = content.redemptions.find((use) => use.refund_id && !isLocked(use.refund_id));
  if (!paidOut?.refund_id) return;
  refuse(409, 'DOCUMENT_IN_USE', [
    '{number} has paid out a part of this credit. Take that refund back first, and enter it again afterwards.',
    { number: readOwn(call, 'refund', paidOut.refund_id).number },
  ]);
}

export const CREDIT_NOTES = ownList('credit_note', (call) => (note: OwnDocument<Content>) => tellNote(call, note), {
  filters: { status: [oneOf('open', 'redeemed', 'void'), 'r.status = ?'], party_id: [id, 'r.party_id = ?'] },
  totals: { open: "COALESCE(SUM(iif(r.status = 'open', r.content ->> 'balance_minor', 0)), 0)" },
});

export function listCreditNotes(call: Call, asked: Parameters<typeof CREDIT_NOTES.page>[1]) {
  const { totals, ...page } = CREDIT_NOTES.page(call, asked);
  return { ...page, open_value: moneyWriter(call)(totals?.open) };
}

export const readCreditNote = (call: LedgerCall, id: string) =>
  tellNote(call, readOwn<Content>(call, 'credit_note', id));

function tellNote(call: LedgerCall, { id, number, date, partyId, status, totalMinor, content }: OwnDocument<Content>) {
  const money = moneyWriter(call);
  return {
    id,
    credit_no: number,
    currency: call.tenant.currency,
    status,
    issued_at: date,
    party_id: partyId,
    party_name: readParty(call, partyId ?? '').display_name,
    journal_entry_id: content.entry_id,
    original: money(totalMinor),
    balance: money(content.balance_minor),
    reason: content.reason,
    redemptions: content.redemptions.map(({ amount_minor, ...use }) => ({ ...use, amount: money(amount_minor) })),
    voided_at: content.voided_at ?? null,
    void_reason: content.void_reason ?? null,
    released: money(content.released_minor ?? 0),
    void_entry_id: content.void_entry_id ?? null,
  };
}
