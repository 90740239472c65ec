import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { compareText } from '../../../packages/database/reads/ageing-values.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { calendarShift, laterOf } from '../../../packages/shared/calendar-day.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { refuse } from '../../http/refusal.ts';
import { accountByCode, postJournalEntry, reverseJournalEntry } from '../accounts/journal.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import { findDocument } from '../documents.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { followersOf, type OwnDocument, readOwn, updateDocument } from '../own-documents.ts';
import { voidDocument } from '../voids.ts';
import { partsOf, takeOff } from './payments.ts';
import {
  type Allocation,
  allocateTo,
  isAdvance,
  onAccount,
  openDocuments,
  type Payable,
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

/**
 * Sets what comes back of a sale, beyond what was still due on it, against what was given up there and is still lost. Where nobody had
 * named the sale, that goes by what people saw open when they gave it up, and isn't worked out anew.
 */
export function againstWriteOffs(call: LedgerCall, saleId: string, amountMinor: number): WrittenOffPart[] {
  const before = followersOf<ReturnContent>(call, 'return', saleId).flatMap(({ status, content }) =>
    status === 'void' ? [] : (content.written_off ?? []),
  );
  let left = amountMinor;
  return writeOffsOf(call, saleId).flatMap(({ id, accountId, amountMinor: givenUp }) => {
    const used = before.reduce((sum, part) => sum + (part.write_off_id === id ? part.amount_minor : 0), 0);
    const amount_minor = Math.min(left, givenUp - used, stillLost(call, id));
    left -= amount_minor;
    return amount_minor > 0 ? { write_off_id: id, account_id: accountId, amount_minor } : [];
  });
}

function stillLost(call: LedgerCall, id: string): number {
  const { partyId, totalMinor, content } = readOwn<Content>(call, 'write_off', id);
  return totalMinor - sumOf(content.paid ?? []) - (returnedBy(call, String(partyId)).get(id) ?? 0);
}

/** Refuses to take a write-off back while goods that came back stand against it, or against another one of their sale. */
export function needNoReturn({ book }: LedgerCall, { id, partyId, content }: OwnDocument<Content>): void {
  const back = book.get(
    `SELECT r.number FROM server_documents r, json_each(r.content, '$.written_off') part
     WHERE r.party_id = ? AND +r.kind = 'return' AND r.status <> 'void' AND (part.value ->> 'write_off_id' = ?
       OR r.source_id IN (SELECT sale_id FROM payment_allocations WHERE payment_id = ?))`,
    [partyId, id, content.settlement_id ?? null],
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

/** By how much a loss is smaller, and from when on. */
interface Lowered {
  /** The money that came after all. Without it, goods came back, or less was owed than was given up. */
  readonly payment_id: string | null;
  readonly amount_minor: number;
  readonly day: string;
}

interface Posted extends Lowered {
  readonly entry_id: string;
}

interface Content {
  /** What settles the documents that were given up: there from the end of the transaction on. */
  readonly settlement_id?: string | null;
  /** In those of earlier releases the payment tells the day. */
  readonly paid?: readonly (Omit<Posted, 'day'> & Partial<Posted>)[];
}

/** What happens on one day goes by this order, however people enter it. */
const ORDER = ['debt', 'write-off', 'credit'] as const;

/** Something on a customer's account. */
interface Happening {
  readonly kind: (typeof ORDER)[number];
  readonly day: string;
  /** By so much more is owed, or below zero less. */
  readonly netMinor: number;
  /** The write-off, or the payment where the credit is one. */
  readonly id: string | null;
  /** Of money, what came for a sale that had been given up, whatever else is owed; of a write-off, what went with returned goods. */
  readonly fixedMinor?: number;
}

/**
 * What was lost of debts that were given up follows from what happened on the customer's account, day by day:
 *
 * 1. What was taken back never happened. A debt whose month was closed stood until then.
 * 2. Nobody gives up more than is owed.
 * 3. Money and other credit pays what is owed at the end of its day, then what was given up, the oldest first. What is more is the
 *    customer's.
 *
 *     invoice       55   owes 55
 *     written off   44   owes 11, lost 44
 *     receipt       44   owes  0, lost 11: it paid those 11, and 33 of what had been given up
 *     invoice       44   owes 44, lost 11
 *
 * `lost` is what was open of each write-off before.
 */
function relive(owedMinor: number, lost: ReadonlyMap<string, number>, happenings: readonly Happening[]) {
  const lowered: (Lowered & { readonly writeOffId: string })[] = [];
  const open = new Map(lost);
  let owed = owedMinor;
  const place = ({ day, kind }: Happening) => `${day} ${ORDER.indexOf(kind)}`;
  const inOrder = happenings.toSorted((one, other) => compareText(place(one), place(other)));
  for (const { kind, day, netMinor, id, fixedMinor = 0 } of inOrder) {
    owed += netMinor;
    if (kind === 'debt') continue;
    const isCredit = kind === 'credit';
    if (!isCredit) open.set(String(id), -netMinor - fixedMinor);
    let left = Math.max(isCredit ? fixedMinor : 0, Math.min(-netMinor, -owed));
    for (const [writeOffId, openMinor] of open) {
      const amount_minor = isCredit || writeOffId === id ? Math.min(left, openMinor) : 0;
      if (amount_minor <= 0) continue;
      left -= amount_minor;
      owed += amount_minor;
      open.set(writeOffId, openMinor - amount_minor);
      lowered.push({ writeOffId, payment_id: isCredit ? id : null, amount_minor, day });
    }
  }
  return lowered;
}

/** The customers on whose accounts something was posted, each with the first day that it may have changed. */
const TOUCHED = new WeakMap<SqliteLike, Map<string, string>>();

/** Notes whose account an entry stands on, for `settleWriteOffs`. */
export function noteDebtors({ book, tenant }: LedgerCall, entryId: string): void {
  const touched = TOUCHED.get(book) ?? new Map<string, string>();
  TOUCHED.set(book, touched);
  const lines = book.all(
    `SELECT l.party_id, MIN(e.entry_date, COALESCE(o.entry_date, e.entry_date)) AS day
     FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
       LEFT JOIN journal_entries o ON o.id = e.source_id AND e.source_type = 'reversal'
     WHERE l.journal_entry_id = ? AND l.party_id IS NOT NULL
       AND +l.account_id = (SELECT id FROM accounts WHERE tenant_id = ? AND code = ?)`,
    [entryId, tenant.id, AccountCode.AccountsReceivable],
  );
  for (const { party_id, day } of lines) {
    const before = touched.get(String(party_id));
    if (!before || String(day) < before) touched.set(String(party_id), String(day));
  }
}

/** Posts by how much losses have changed with what customers owe. Belongs at the end of each transaction that may have posted. */
export function settleWriteOffs(call: LedgerCall): void {
  for (const [partyId, since] of TOUCHED.get(call.book) ?? []) settleSince(call, partyId, since);
  TOUCHED.delete(call.book);
}

/** What was before that day stays as it is. */
function settleSince(call: LedgerCall, partyId: string, since: string): void {
  const all = givenUpBy(call, partyId);
  if (all.length === 0) return;
  const returned = returnedBy(call, partyId);
  const happenings = happeningsSince(call, partyId, since, returned);
  const isLate = ({ day }: Lowered) => day >= since;
  const late = all.flatMap(({ paid }) => paid.filter(isLate));
  const owedBefore = happenings.reduce((owed, { netMinor }) => owed - netMinor, onAccount(call, partyId) - sumOf(late));
  const lostBefore = all
    .filter(({ writeOff }) => writeOff.date < since)
    .map(({ writeOff: { id, totalMinor }, paid }): [string, number] => {
      return [id, totalMinor - (returned.get(id) ?? 0) - sumOf(paid.filter((one) => !isLate(one)))];
    });
  const right = relive(owedBefore, new Map(lostBefore), happenings);
  const payments = new Set<string>();
  const changed = all.flatMap((given) => {
    const { writeOff, paid } = given;
    const wanted = right.filter(({ writeOffId }) => writeOffId === writeOff.id);
    const isRight = ({ payment_id: id }: Lowered) => {
      const ofPayment = (one: Lowered) => one.payment_id === id;
      return sumOf(wanted.filter(ofPayment)) === sumOf(paid.filter((one) => isLate(one) && ofPayment(one)));
    };
    const wrong = paid.filter((one) => isLate(one) && !isRight(one));
    const missing = wanted.filter((one) => !isRight(one));
    if (wrong.length + missing.length === 0 && writeOff.content.settlement_id !== undefined) return [];
    for (const { payment_id } of [...wrong, ...missing]) if (payment_id) payments.add(payment_id);
    for (const { entry_id } of wrong) reverseJournalEntry(call, entry_id);
    const added = missing.map(({ writeOffId: _, ...one }) => ({ ...one, entry_id: postLowered(call, given, one) }));
    return [{ writeOff, paid: [...paid.filter((one) => !wrong.includes(one)), ...added] }];
  });
  if (changed.length > 0) payAnew(call, partyId, changed, payments);
}

const sumOf = (lowered: readonly Pick<Lowered, 'amount_minor'>[]) =>
  lowered.reduce((sum, { amount_minor }) => sum + amount_minor, 0);

const postLowered = (call: LedgerCall, { writeOff, accountId }: GivenUp, { day, amount_minor }: Lowered): string =>
  postJournalEntry(call, {
    date: reversalDay(call, day),
    reference: writeOff.number,
    memo: entryNote('Paid after it was written off'),
    source: { type: 'write_off', id: writeOff.id },
    lines: [
      { account: AccountCode.AccountsReceivable, party: writeOff.partyId, debit: amount_minor },
      { account: accountId, credit: amount_minor },
    ],
  });

interface GivenUp {
  readonly writeOff: OwnDocument<Content>;
  /** The account that bears the loss. */
  readonly accountId: string;
  readonly paid: readonly Posted[];
}

/** There are few in a business: they are looked up by their kind. */
const givenUpBy = (call: LedgerCall, partyId: string): GivenUp[] =>
  call.book
    .all(
      `SELECT w.id, l.account_id
       FROM server_documents w JOIN journal_entries e ON e.source_type = 'write_off' AND e.source_id = w.id
         JOIN journal_lines l ON l.journal_entry_id = e.id AND l.debit_minor > 0 AND l.party_id IS NULL
       WHERE +w.party_id = ? AND w.kind = 'write_off' AND w.status <> 'void' ORDER BY w.document_date, w.rowid`,
      [partyId],
    )
    .map(({ id, account_id }) => {
      const writeOff = readOwn<Content>(call, 'write_off', String(id));
      const dayOf = (payment: string | null) =>
        laterOf(writeOff.date, String(findDocument(call, 'payment', payment)?.payment_date ?? ''));
      const paid = (writeOff.content.paid ?? []).map((one) => ({ ...one, day: one.day ?? dayOf(one.payment_id) }));
      return { writeOff, accountId: String(account_id), paid };
    });

/** What of each write-off went with goods that came back. */
const returnedBy = ({ book }: LedgerCall, partyId: string): ReadonlyMap<string, number> =>
  new Map(
    book
      .all(
        `SELECT part.value ->> 'write_off_id' AS id, SUM(part.value ->> 'amount_minor') AS minor
         FROM server_documents r, json_each(r.content, '$.written_off') part
         WHERE r.party_id = ? AND +r.kind = 'return' AND r.status <> 'void' GROUP BY 1`,
        [partyId],
      )
      .map(({ id, minor }) => [String(id), Number(minor)]),
  );

/** Few were posted for the last days, and many for a customer of years: where it begins, it has fewer to read. */
const readFrom = (call: LedgerCall, since: string) =>
  since < calendarShift(call.today, -7)
    ? 'journal_lines l CROSS JOIN journal_entries e ON e.id = l.journal_entry_id AND l.party_id = ?1'
    : 'journal_entries e CROSS JOIN journal_lines l ON l.journal_entry_id = e.id AND +l.party_id = ?1';

function happeningsSince(
  call: LedgerCall,
  partyId: string,
  since: string,
  returned: ReadonlyMap<string, number>,
): Happening[] {
  return call.book
    .all(
      `SELECT e.entry_date AS day, l.debit_minor - l.credit_minor AS net, iif(e.source_type IN ('payment', 'write_off'), e.source_id, NULL) AS id,
         iif(l.debit_minor > 0, 'debt', iif(e.source_type = 'write_off', 'write-off', 'credit')) AS kind,
         iif(e.source_type = 'payment', (SELECT details ->> 'given_up_minor' FROM server_document_details WHERE id = e.source_id), 0) AS fixed
       FROM ${readFrom(call, since)}
         LEFT JOIN journal_entries o ON o.id = e.source_id AND e.source_type = 'reversal'
         LEFT JOIN journal_entries r ON r.source_id = e.id AND r.source_type = 'reversal'
       WHERE +l.account_id = ?2 AND e.entry_date >= ?3 AND e.state <> 'superseded'
         -- What has lowered a write-off until now.
         AND NOT (e.source_type = 'write_off' AND l.debit_minor > 0)
         AND (COALESCE(o.id, r.id) IS NULL OR (COALESCE(o.entry_date, r.entry_date) <> e.entry_date
           AND COALESCE(o.source_type, e.source_type) NOT IN ('payment', 'write_off')))`,
      [partyId, accountByCode(call, AccountCode.AccountsReceivable), since],
    )
    .map(({ day, net, id, kind, fixed }) => ({
      kind: kind as Happening['kind'],
      day: String(day),
      netMinor: Number(net),
      id: id === null ? null : String(id),
      fixedMinor: returned.get(String(id)) ?? Number(fixed),
    }));
}

/** A till takes money for a sale that was given up meanwhile: so much of it went for that, whatever else is owed. */
export function noteNamed(call: LedgerCall, paymentId: string, saleId: string): void {
  const left = partsOf(call, paymentId).reduce(
    (rest, part) => rest - part.amountMinor,
    Number(findDocument(call, 'payment', paymentId)?.amount_minor),
  );
  const givenUp = writeOffsOf(call, saleId).reduce((sum, { amountMinor }) => sum + amountMinor, 0);
  if (Math.min(left, givenUp) > 0) keepDetails(call, paymentId, { given_up_minor: Math.min(left, givenUp) });
}

/**
 * Pays the documents anew with what has changed: with these write-offs, and with the money for which nobody has named any. None goes on
 * asking for what that has paid.
 */
function payAnew(
  call: LedgerCall,
  partyId: string,
  writeOffs: readonly Pick<GivenUp, 'writeOff' | 'paid'>[],
  payments: ReadonlySet<string>,
): void {
  for (const { settlement_id: id } of writeOffs.map(({ writeOff }) => writeOff.content)) {
    if (!id) continue;
    voidDocument(call, 'payment', id);
    reopenPaid(call, id);
  }
  for (const part of [...payments].flatMap((id) => unnamedParts(call, id))) takeOff(call, part);
  const open = openDocuments(call, partyId, true).map((one) => ({ ...one, dueMinor: one.totalMinor - one.paidMinor }));
  let tooMuch = open.reduce((sum, { dueMinor }) => sum + dueMinor, -Math.max(0, onAccount(call, partyId)));
  /** The named one first, then the oldest of those that were there by then. */
  const pay = (mostMinor: number, named: unknown, until = ''): Allocation[] => {
    const place = ({ id, date }: Payable) => (id === named ? 0 : date <= until ? 1 : 2);
    let left = mostMinor;
    return (tooMuch > 0 ? open : [])
      .toSorted((one, other) => place(one) - place(other))
      .flatMap((one) => {
        const amountMinor = Math.min(left, tooMuch, one.dueMinor);
        if (amountMinor <= 0) return [];
        left -= amountMinor;
        tooMuch -= amountMinor;
        one.dueMinor -= amountMinor;
        return [{ kind: one.kind, id: one.id, amountMinor }];
      });
  };
  const money = freeMoneyOf(call, partyId);
  const payWith = ({ id, freeMinor, saleId }: (typeof money)[number]) => {
    const parts = pay(freeMinor, saleId);
    for (const part of parts) allocateTo(call, { id, partyId }, part);
    if (parts.length > 0 || payments.has(id)) publishChange(call, 'payment', 'UPDATE', id);
  };
  for (const one of money) if (one.saleId) payWith(one);
  for (const { writeOff, paid } of writeOffs) {
    const { number, date, sourceId, totalMinor, content } = writeOff;
    const parts = pay(totalMinor - sumOf(paid), sourceId, date);
    const settlement_id = parts.length > 0 ? settleParts(call, partyId, parts, { date, number }) : null;
    updateDocument(call, writeOff, { content: { ...content, paid, settlement_id } });
  }
  for (const one of money) if (!one.saleId) payWith(one);
}

/** What money has paid for want of a name. */
function unnamedParts(call: LedgerCall, paymentId: string) {
  const payment = findDocument(call, 'payment', paymentId);
  const intent = payment?.sync_state === 'deleted' ? null : payment?.request_intent;
  if (!intent || (JSON.parse(String(intent)) as { saleId: string | null }).saleId) return [];
  // Whoever applied it later has asked for that by the id of the part.
  return partsOf(call, paymentId).filter(({ id }) => Object.keys(readDetails(call, id)).length === 0);
}

/** Money that has paid nothing yet, and the sale for which it came. */
const freeMoneyOf = (call: LedgerCall, partyId: string) =>
  call.book
    .all(
      `SELECT * FROM (SELECT id, request_intent ->> 'saleId' AS sale_id, payment_date, rowid AS place, amount_minor
         - COALESCE((SELECT SUM(amount_minor) FROM payment_allocations WHERE payment_id = p.id), 0)
         - COALESCE((SELECT SUM(amount_minor) FROM payment_document_allocations WHERE payment_id = p.id), 0) AS free
       FROM payments p WHERE party_id = ? AND direction = 'receipt' AND method <> ? AND sync_state <> 'deleted')
       WHERE free > 0 ORDER BY payment_date, place`,
      [partyId, SETTLEMENT],
    )
    .map(({ id, free, sale_id }) => ({ id: String(id), freeMinor: Number(free), saleId: sale_id && String(sale_id) }))
    .filter(({ id }) => !isAdvance(call, id));
