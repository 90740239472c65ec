import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { laterOf } from '../../../packages/shared/calendar-day.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { refuse } from '../../http/refusal.ts';
import { postJournalEntry, type ReversalTerms, reverseJournalEntry } from '../accounts/journal.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { findDocument } from '../documents.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { followersOf, type OwnDocument, readOwn, updateDocument } from '../own-documents.ts';
import { voidDocument } from '../voids.ts';
import { partsOf, takeOff } from './payments.ts';
import {
  type Allocation,
  allocateTo,
  findPayable,
  isAdvance,
  onAccount,
  openDocuments,
  reopenPaid,
  SETTLEMENT,
  settleParts,
} from './settlements.ts';

/** The part of a return that was written off and never paid. It lowers that loss, and the customer gets no money for it. */
export interface WrittenOffPart {
  readonly write_off_id: string;
  /** The account that bears the loss: bad debts, or the allowance for them. */
  readonly account_id: string;
  readonly amount_minor: number;
}

/** What was given up of a sale or an invoice, whether it was named or was one of the oldest debts. */
export const writeOffsOf = ({ book }: Pick<LedgerCall, 'book'>, documentId: string) =>
  book
    .all(
      `SELECT w.id, w.number, a.amount_minor, l.account_id
       FROM (SELECT payment_id, amount_minor FROM payment_allocations WHERE sale_id = ?1
         UNION ALL SELECT payment_id, amount_minor FROM payment_document_allocations WHERE document_id = ?1) a
       JOIN payments p ON p.id = a.payment_id AND p.sync_state <> 'deleted'
       JOIN server_documents w ON w.party_id = p.party_id AND +w.kind = 'write_off' AND w.content ->> 'settlement_id' = p.id
       JOIN journal_entries e ON e.source_type = 'write_off' AND e.source_id = w.id
       JOIN journal_lines l ON l.journal_entry_id = e.id AND l.debit_minor > 0 AND l.party_id IS NULL
       WHERE w.status <> 'void' ORDER BY w.document_date, w.rowid`,
      [documentId],
    )
    .map((row) => ({
      id: String(row.id),
      number: String(row.number),
      accountId: String(row.account_id),
      amountMinor: Number(row.amount_minor),
    }));

interface ReturnContent {
  readonly written_off?: readonly WrittenOffPart[];
}

/** Sets what comes back of a sale, beyond what was still due on it, against what was given up there. */
export function againstWriteOffs(call: LedgerCall, saleId: string, amountMinor: number): WrittenOffPart[] {
  const before = followersOf<ReturnContent>(call, 'return', saleId).flatMap(({ status, content }) =>
    status === 'void' ? [] : (content.written_off ?? []),
  );
  let left = amountMinor;
  return writeOffsOf(call, saleId).flatMap(({ id, accountId, amountMinor: givenUp }) => {
    const used = before.reduce((sum, part) => sum + (part.write_off_id === id ? part.amount_minor : 0), 0);
    const amount_minor = Math.min(left, givenUp - used);
    left -= amount_minor;
    return amount_minor > 0 ? { write_off_id: id, account_id: accountId, amount_minor } : [];
  });
}

/** Refuses to take a write-off back while goods that came back stand against it. */
export function needNoReturn({ book }: LedgerCall, { id, partyId }: Pick<OwnDocument, 'id' | 'partyId'>): void {
  const back = book.get(
    `SELECT r.number FROM server_documents r, json_each(r.content, '$.written_off') part
     WHERE r.party_id = ? AND +r.kind = 'return' AND r.status <> 'void' AND part.value ->> 'write_off_id' = ?`,
    [partyId, id],
  );
  if (!back) return;
  refuse(409, 'DOCUMENT_IN_USE', [
    'The goods of {number} went against this write-off. Take that return back first, and enter it again afterwards.',
    { number: String(back.number) },
  ]);
}

/** Refuses to take a return back while later ones count on it: what of them went against a write-off was worked out after it. */
export function needLastReturn(call: LedgerCall, { id, sourceId }: Pick<OwnDocument, 'id' | 'sourceId'>): void {
  const later = call.book.get(
    `SELECT number FROM server_documents WHERE source_id = ?1 AND +kind = 'return' AND status <> 'void'
       AND rowid > (SELECT rowid FROM server_documents WHERE id = ?2) ORDER BY rowid DESC`,
    [sourceId, id],
  );
  if (!later || !sourceId || writeOffsOf(call, sourceId).length === 0) return;
  refuse(409, 'DOCUMENT_IN_USE', [
    'More came back later with {number}. Take that return back first, and enter it again afterwards.',
    { number: String(later.number) },
  ]);
}

/** Refuses to take money for a sale back while goods that came back count on it: they went against a write-off, as it was paid. */
export function needNoReturnSince({ book }: LedgerCall, paymentId: string): void {
  const back = book.get(
    `SELECT r.number, MAX(r.rowid) FROM payment_allocations a
     JOIN server_documents r ON r.source_id = a.sale_id AND +r.kind = 'return' AND r.status <> 'void'
     JOIN journal_entries paid ON paid.tenant_id = a.tenant_id AND paid.source_type = 'payment' AND paid.source_id = a.payment_id
     JOIN journal_entries back ON back.tenant_id = a.tenant_id AND back.source_type = 'return' AND back.source_id = r.id
       AND back.rowid > paid.rowid
     WHERE a.payment_id = ? GROUP BY a.sale_id HAVING COUNT(r.content ->> '$.written_off') > 0`,
    [paymentId],
  );
  if (!back) return;
  refuse(409, 'DOCUMENT_IN_USE', [
    'After this payment goods came back with {number}. Take that return back first, and enter it again afterwards.',
    { number: String(back.number) },
  ]);
}

/** What somebody paid after all of a debt that had been given up. */
interface LatePayment {
  readonly payment_id: string;
  readonly entry_id: string;
  readonly amount_minor: number;
  /** The documents that the money has paid instead. */
  readonly parts: readonly ReopenedPart[];
  /** The day on which what it had paid at first was taken back. */
  readonly freed_on?: string | undefined;
}

/** `allocationId`: the part of the payment that went there for want of another debt. */
interface ReopenedPart extends Allocation {
  readonly allocationId?: string;
}

interface Content {
  readonly settlement_id: string | null;
  readonly paid?: readonly LatePayment[];
}

interface TooMuch {
  readonly most?: number;
  readonly freedOn?: string;
}

/**
 * Sets money against what was given up of the customer's debts, the oldest first, as far as it would be their credit otherwise: they
 * have paid what they owed, and nobody owes them anything. The loss is smaller by it from that day on.
 */
export function payWriteOffs(call: LedgerCall, paymentId: string, { most = Infinity, freedOn }: TooMuch = {}): void {
  const payment = findDocument(call, 'payment', paymentId);
  if (payment?.direction !== 'receipt') return;
  const partyId = String(payment.party_id);
  const settled = partsOf(call, paymentId).reduce((sum, { amountMinor }) => sum + amountMinor, 0);
  let left = Math.min(Number(payment.amount_minor) - settled, -onAccount(call, partyId), most);
  for (const given of left > 0 ? openWriteOffs(call, partyId) : []) {
    const amountMinor = Math.min(left, given.openMinor);
    left -= amountMinor;
    setAgainst(call, given, { paymentId, date: String(payment.payment_date), amountMinor, freedOn });
  }
}

function setAgainst(call: LedgerCall, given: OpenWriteOff, terms: PaidAfterAll): void {
  const { paymentId: id } = terms;
  const parts = lower(call, given, terms);
  for (const part of parts) allocateTo(call, { id, partyId: String(given.writeOff.partyId) }, part, part.allocationId);
  if (parts.length > 0) publishChange(call, 'payment', 'UPDATE', id);
}

/** Takes a debt back. What the customer had paid of it isn't their credit either while something is given up. */
export function takeDebtBack<Answer>(call: LedgerCall, partyId: string, takeBack: () => Answer): Answer {
  const credit = () => Math.max(0, -onAccount(call, partyId));
  const before = credit();
  const answer = takeBack();
  const isFreed = credit() > before && openWriteOffs(call, partyId).length > 0;
  for (const { id } of isFreed ? receiptsOf(call, partyId) : []) {
    payWriteOffs(call, String(id), { most: credit() - before, freedOn: call.today });
  }
  return answer;
}

/**
 * A debt is entered that was there before the customer paid, or by the day on which one that they had paid was taken back: the money
 * pays it, and so much of what it had paid for want of another debt is given up as before. `isBack`: it had been given up itself until now.
 */
export function payEarlierDebt(call: LedgerCall, kind: 'sale' | 'invoice', id: string, isBack = false): void {
  const { partyId, date, totalMinor, paidMinor } = findPayable(call, kind, id);
  if (partyId) payEarlier(call, partyId, { date, isBack, dueMinor: totalMinor - paidMinor, document: { kind, id } });
}

interface EarlierDebt {
  readonly date: string;
  readonly dueMinor: number;
  readonly isBack: boolean;
  /** An opening balance has none. */
  readonly document?: Pick<Allocation, 'kind' | 'id'>;
}

function payEarlier(call: LedgerCall, partyId: string, { date, dueMinor, isBack, document }: EarlierDebt): void {
  let due = Math.min(dueMinor, onAccount(call, partyId));
  for (const { id: writeOffId, paid } of due > 0 ? latePayments(call, partyId).toReversed() : []) {
    const { payment_id: paymentId, amount_minor, freed_on: freedOn = '' } = paid;
    const paidOn = String(findDocument(call, 'payment', paymentId)?.payment_date);
    const amountMinor = Math.min(due, amount_minor);
    // What is entered after the payment, for the same day, was bought after it.
    const isEarlier = date < paidOn || date <= freedOn || (isBack && date === paidOn);
    if (amountMinor === 0 || !isFree(paid) || !isEarlier) continue;
    due -= amountMinor;
    // Until they bought that, all stays as it was.
    const lowered = call.book.get('SELECT entry_date FROM journal_entries WHERE id = ?', [paid.entry_id]);
    const day = laterOf(String(lowered?.entry_date), date);
    setFree(call, writeOffId, paid, { date: reversalDay(call, day) });
    if (document) allocateTo(call, { id: paymentId, partyId }, { ...document, amountMinor });
    publishChange(call, 'payment', 'UPDATE', paymentId);
    const rest = { paymentId, date: day, amountMinor: amount_minor - amountMinor, freedOn };
    const given = openWriteOffs(call, partyId).find(({ writeOff }) => writeOff.id === writeOffId);
    if (given) setAgainst(call, given, rest);
  }
}

/** A till takes money for a sale that was given up meanwhile: so much of it is due again, before the money is posted. */
export function reopenGivenUp(
  call: LedgerCall,
  saleId: string,
  { paymentId, date, amountMinor }: { readonly paymentId: string; readonly date: string; readonly amountMinor: number },
): void {
  const { partyId, totalMinor, paidMinor } = findPayable(call, 'sale', saleId);
  let left = amountMinor - (totalMinor - paidMinor);
  for (const given of left > 0 && partyId ? openWriteOffs(call, partyId) : []) {
    const ofSale = settledBy(call, given.writeOff).find(({ id }) => id === saleId)?.amountMinor ?? 0;
    const part = Math.min(left, given.openMinor, ofSale);
    left -= part;
    lower(call, given, { paymentId, date, amountMinor: part, saleId });
  }
}

/**
 * A write-off that is entered late, for a day after which the customer has paid: `overMinor` of it is owed no more, so that money
 * goes against it as it would have done then.
 */
export function lowerLateWriteOff(call: LedgerCall, writeOffId: string, overMinor: number): void {
  const { partyId, date } = readOwn(call, 'write_off', writeOffId);
  let left = overMinor;
  for (const { id, payment_date, amount_minor } of receiptsOf(call, String(partyId), date)) {
    const given = openWriteOffs(call, String(partyId)).find(({ writeOff }) => writeOff.id === writeOffId);
    const amountMinor = Math.min(left, Number(amount_minor));
    if (!given || amountMinor === 0) return;
    left -= amountMinor;
    const terms = { paymentId: String(id), date: String(payment_date), amountMinor };
    keepPaid(call, given, terms, {
      parts: firstOf(settledByPayment(call, terms.paymentId), amountMinor),
      settled: settledBy(call, given.writeOff),
    });
  }
}

interface PaidAfterAll {
  readonly paymentId: string;
  readonly date: string;
  readonly amountMinor: number;
  readonly freedOn?: string | undefined;
}

/** Takes what was paid after all out of a write-off. Gives the documents on which it is due again, a named one first. */
function lower(
  call: LedgerCall,
  given: OpenWriteOff,
  payment: PaidAfterAll & { readonly saleId?: string },
): ReopenedPart[] {
  if (payment.amountMinor <= 0) return [];
  const before = settledBy(call, given.writeOff);
  const isNamed = ({ id }: Allocation) => Number(id === payment.saleId);
  const parts = firstOf(
    before.toSorted((one, other) => isNamed(other) - isNamed(one)),
    payment.amountMinor,
  ).map((part) => (payment.saleId ? part : { ...part, allocationId: uuidv7() }));
  keepPaid(call, given, payment, { parts, settled: without(before, parts) });
  return parts;
}

/** Posts what a loss is smaller by. `parts` are given up again once the payment is taken back; `settled` is what stays so. */
function keepPaid(
  call: LedgerCall,
  { writeOff, accountId }: OpenWriteOff,
  { paymentId: payment_id, date, amountMinor: amount_minor, freedOn: freed_on }: PaidAfterAll,
  { parts, settled }: { readonly parts: readonly ReopenedPart[]; readonly settled: readonly Allocation[] },
): void {
  const entry_id = postJournalEntry(call, {
    date: reversalDay(call, laterOf(date, writeOff.date)),
    reference: writeOff.number,
    memo: entryNote('Paid after it was written off'),
    source: { type: 'write_off', id: writeOff.id },
    lines: [
      { account: AccountCode.AccountsReceivable, party: writeOff.partyId, debit: amount_minor },
      { account: accountId, credit: amount_minor },
    ],
  });
  const paid = [...(writeOff.content.paid ?? []), { payment_id, entry_id, amount_minor, parts, freed_on }];
  settleAnew(call, writeOff, { paid, parts: settled });
}

/** So much of these parts, from the first on. */
function firstOf(parts: readonly Allocation[], amountMinor: number): Allocation[] {
  let left = amountMinor;
  return parts.flatMap((one) => {
    const part = Math.min(left, one.amountMinor);
    left -= part;
    return part > 0 ? { ...one, amountMinor: part } : [];
  });
}

interface OpenWriteOff {
  readonly writeOff: OwnDocument<Content>;
  /** The account that bears the loss. */
  readonly accountId: string;
  readonly openMinor: number;
}

const openWriteOffs = (call: LedgerCall, partyId: string): OpenWriteOff[] =>
  call.book
    .all(GIVEN_UP, [partyId])
    .filter(({ open }) => Number(open) > 0)
    .map(({ id, account_id, open }) => ({
      writeOff: readOwn<Content>(call, 'write_off', String(id)),
      accountId: String(account_id),
      openMinor: Number(open),
    }));

/** What is left of each write-off: without what was paid after all, and without goods that came back. */
const GIVEN_UP = `
  SELECT w.id, l.account_id, w.total_minor
    - COALESCE((SELECT SUM(value ->> 'amount_minor') FROM json_each(w.content, '$.paid')), 0)
    - COALESCE((SELECT SUM(part.value ->> 'amount_minor') FROM server_documents r, json_each(r.content, '$.written_off') part
        WHERE r.party_id = w.party_id AND +r.kind = 'return' AND r.status <> 'void' AND part.value ->> 'write_off_id' = w.id), 0) AS open
  FROM server_documents w JOIN journal_entries e ON e.source_type = 'write_off' AND e.source_id = w.id
    JOIN journal_lines l ON l.journal_entry_id = e.id AND l.debit_minor > 0 AND l.party_id IS NULL
  WHERE w.party_id = ? AND +w.kind = 'write_off' AND w.status <> 'void' ORDER BY w.document_date, w.rowid`;

/**
 * The money was taken out of the books again: what it had paid is given up as before. Other money that went against a write-off, for
 * want of another debt, pays what had been owed by then.
 */
export function giveUpAgain(call: LedgerCall, paymentId: string, memo: string | undefined): void {
  const partyId = String(findDocument(call, 'payment', paymentId)?.party_id);
  const late = latePayments(call, partyId);
  for (const { id, paid } of late) if (paid.payment_id === paymentId) forgetPaid(call, id, paid, { memo });
  const open = late.length > 0 ? openDocuments(call, partyId, true) : [];
  const inDocuments = open.reduce((sum, { totalMinor, paidMinor }) => sum + totalMinor - paidMinor, 0);
  payEarlier(call, partyId, { date: '', isBack: true, dueMinor: onAccount(call, partyId) - inDocuments });
  for (const { kind, id } of open) if (kind === 'sale' || kind === 'invoice') payEarlierDebt(call, kind, id, true);
  // Where it was entered twice, the other one was too much until now.
  for (const { id } of late.length > 0 ? receiptsOf(call, partyId) : []) payWriteOffs(call, String(id));
}

/** Whether the money went against a write-off for want of another debt, and not for the very sale that was given up. */
const isFree = ({ parts }: LatePayment) => parts.every(({ allocationId }) => allocationId);

function setFree(call: LedgerCall, writeOffId: string, paid: LatePayment, terms: ReversalTerms): void {
  for (const { allocationId, ...part } of paid.parts) {
    takeOff(call, { ...part, id: String(allocationId), documentId: part.id });
  }
  forgetPaid(call, writeOffId, paid, terms);
}

/** What a customer has paid since a day, without what was paid ahead; the latest first. */
const receiptsOf = (call: LedgerCall, partyId: string, since = '') =>
  call.book
    .all(
      `SELECT id, payment_date, amount_minor FROM payments
       WHERE party_id = ? AND direction = 'receipt' AND payment_date >= ? AND method <> ? AND sync_state <> 'deleted'
       ORDER BY payment_date DESC, rowid DESC`,
      [partyId, since, SETTLEMENT],
    )
    .filter(({ id }) => !isAdvance(call, String(id)));

const latePayments = ({ book }: LedgerCall, partyId: string) =>
  book
    .all(
      `SELECT w.id, paid.value FROM server_documents w, json_each(w.content, '$.paid') paid
       WHERE w.party_id = ? AND +w.kind = 'write_off' AND w.status <> 'void' ORDER BY paid.value ->> 'entry_id'`,
      [partyId],
    )
    .map(({ id, value }) => ({ id: String(id), paid: JSON.parse(String(value)) as LatePayment }));

function forgetPaid(
  call: LedgerCall,
  writeOffId: string,
  { entry_id, parts }: LatePayment,
  terms: ReversalTerms,
): void {
  const writeOff = readOwn<Content>(call, 'write_off', writeOffId);
  reverseJournalEntry(call, entry_id, terms);
  settleAnew(call, writeOff, {
    paid: (writeOff.content.paid ?? []).filter((one) => one.entry_id !== entry_id),
    parts: without([...settledBy(call, writeOff), ...parts], []),
  });
}

const settledBy = (call: LedgerCall, { content }: OwnDocument<Content>): Allocation[] =>
  content.settlement_id ? settledByPayment(call, content.settlement_id) : [];

const settledByPayment = (call: LedgerCall, paymentId: string): Allocation[] =>
  partsOf(call, paymentId).map(({ kind, documentId: id, amountMinor }) => ({ kind, id, amountMinor }));

/** What is left for each document. */
function without(all: readonly Allocation[], taken: readonly Allocation[]): Allocation[] {
  const left = new Map<string, Allocation>();
  const add = (part: Allocation, sign: number) => {
    const amountMinor = (left.get(part.id)?.amountMinor ?? 0) + sign * part.amountMinor;
    left.set(part.id, { ...part, amountMinor });
  };
  for (const part of all) add(part, 1);
  for (const part of taken) add(part, -1);
  return [...left.values()];
}

/** Lets a write-off settle these documents in place of what it had settled, as far as something is due there. */
function settleAnew(
  call: LedgerCall,
  writeOff: OwnDocument<Content>,
  { paid, parts }: { readonly paid: readonly LatePayment[]; readonly parts: readonly Allocation[] },
): void {
  const { id, number, date, partyId, content } = writeOff;
  if (content.settlement_id) {
    voidDocument(call, 'payment', content.settlement_id);
    reopenPaid(call, content.settlement_id);
  }
  const open = parts.flatMap((part) => {
    const { totalMinor, paidMinor, status } = findPayable(call, part.kind, part.id);
    const amountMinor = status === 'void' ? 0 : Math.min(part.amountMinor, totalMinor - paidMinor);
    return amountMinor > 0 ? { ...part, amountMinor } : [];
  });
  const settlement_id = open.length > 0 ? settleParts(call, String(partyId), open, { date, number }) : null;
  updateDocument(call, { id, kind: 'write_off' }, { content: { ...content, paid, settlement_id } });
}
