import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';
import { followersOf, type OwnDocument } from '../own-documents.ts';

/** The part of a return that was written off and never paid. It lowers that loss, and the customer gets no money for it. */
export interface WrittenOffPart {
  readonly write_off_id: string;
  /** The account that bears the loss: bad debts, or the allowance for them. */
  readonly account_id: string;
  readonly amount_minor: number;
}

/** What was given up of a sale, whether it was named or was one of the oldest debts. */
export const writeOffsOf = ({ book }: Pick<LedgerCall, 'book'>, saleId: string) =>
  book
    .all(
      `SELECT w.id, w.number, a.amount_minor, l.account_id FROM payment_allocations a
       JOIN payments p ON p.id = a.payment_id AND p.sync_state <> 'deleted'
       JOIN server_documents w ON w.party_id = p.party_id AND +w.kind = 'write_off' AND w.content ->> 'settlement_id' = p.id
       JOIN journal_entries e ON e.source_type = 'write_off' AND e.source_id = w.id
       JOIN journal_lines l ON l.journal_entry_id = e.id AND l.debit_minor > 0
       WHERE a.sale_id = ? AND w.status <> 'void' ORDER BY w.document_date, w.rowid`,
      [saleId],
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
     WHERE a.payment_id = ? GROUP BY a.sale_id HAVING COUNT(r.content ->> '$.written_off') > 0`,
    [paymentId],
  );
  if (!back) return;
  refuse(409, 'DOCUMENT_IN_USE', [
    'After this payment goods came back with {number}. Take that return back first, and enter it again afterwards.',
    { number: String(back.number) },
  ]);
}
