import type { SqlValue } from '../../../packages/database/sqlite-like.ts';
import { divRound, sum } from '../../../packages/shared/decimal.ts';
import type { ReadCall } from '../../http/route.ts';
import type { Evidence } from './evidence.ts';
import { type Settled, settledOn } from './vat-debts.ts';
import { latestOf } from './vat-entries.ts';
import { linesOf } from './vat-sources.ts';

/** What falls on one payment of a document. All parts of an amount add up to it, whatever is rounded. */
export interface PaidPart {
  readonly day: string;
  of(whole: bigint): bigint;
}

/**
 * For schemes that count a supply when it is paid: gives the parts of each document by its payments, or the code of what can't be
 * told from the books.
 */
export function paidParts(call: Pick<ReadCall, 'book' | 'tenant'>): (evidence: Evidence) => PaidPart[] | string {
  const settled = settledOn(call);
  const takenBack = paymentsTakenBack(call);
  return (evidence) => {
    const entry = call.book.get(
      `SELECT e.entry_date, COALESCE(o.source_type, e.source_type) AS type, e.source_id, e.source_type = 'reversal' AS is_reversal,
         EXISTS (SELECT 1 FROM journal_lines l WHERE l.journal_entry_id = e.id AND l.party_id IS NOT NULL) AS is_owed
       FROM journal_entries e LEFT JOIN journal_entries o ON e.source_type = 'reversal' AND o.id = e.source_id WHERE e.id = ?`,
      [evidence.source_entry_id],
    );
    if (!entry) return [];
    const isOwed = entry.is_owed === 1;
    if (!isOwed) return [{ day: String(entry.entry_date), of: (whole) => whole }];
    // What a document counted that was taken back went with its payments.
    if (entry.is_reversal === 1) return [];
    if (entry.type === 'return' && cameBackUnpaid(call, entry.source_id ?? null)) return [];
    const total = sum(linesOf(evidence).map(({ posted_row: row }) => BigInt(row.line_net) + BigInt(row.charged_tax)));
    const isPayable = ['sale', 'invoice', 'purchase', 'bill'].includes(String(entry.type));
    if (!isPayable || total <= 0n) return 'UK_VAT_CASH_PAYMENT_UNPROVEN';

    const documentId = String(entry.source_id);
    const paid = (settled.get(documentId) ?? []).filter(({ by }) => by === 'money');
    let before = 0n;
    // As it happened: what comes later leaves the parts of earlier days as they were reported.
    return [...paid, ...(takenBack.get(documentId) ?? [])]
      .sort((one, other) => one.day.localeCompare(other.day))
      .map(({ day, amount }) => {
        const [start, end] = [before, before + amount];
        before = end;
        return { day, of: (whole) => divRound(whole * end, total) - divRound(whole * start, total) };
      });
  };
}

type Moved = Pick<Settled, 'day' | 'amount'>;

/**
 * Money that was taken out of the books on a later day, coming and going, by the documents that it had paid. Where a sale was taken
 * back with it, only its entry still tells which.
 */
function paymentsTakenBack({ book, tenant }: Pick<ReadCall, 'book' | 'tenant'>): Map<string, Moved[]> {
  const rows = book.all(
    `WITH gone AS (
       SELECT p.id, e.id AS entry_id, e.entry_date AS day, r.entry_date AS until FROM payments p
         JOIN journal_entries e ON e.source_type = 'payment' AND e.source_id = p.id
         JOIN journal_entries r ON r.source_type = 'reversal' AND r.source_id = e.id
       WHERE p.tenant_id = ?1 AND p.sync_state = 'deleted' AND r.entry_date > e.entry_date
     ), parts AS (
       SELECT g.id, COALESCE(a.sale_id, a.purchase_id) AS document, a.amount_minor AS amount
         FROM gone g JOIN payment_allocations a ON a.payment_id = g.id
       UNION ALL SELECT g.id, a.document_id, a.amount_minor FROM gone g JOIN payment_document_allocations a ON a.payment_id = g.id
     )
     SELECT g.day, g.until, document, amount FROM gone g JOIN parts USING (id)
     UNION ALL SELECT g.day, g.until, t.value ->> 'id', t.value ->> 'amount' FROM gone g
       JOIN journal_aging_context c ON c.entry_id = g.entry_id, json_each(c.context, '$.targets') t
       WHERE NOT EXISTS (SELECT 1 FROM parts WHERE parts.id = g.id AND document = t.value ->> 'id')`,
    [tenant.id],
  );
  const found = new Map<string, Moved[]>();
  for (const { document, day, until, amount } of rows) {
    const size = BigInt(String(amount));
    const of = found.get(String(document)) ?? [];
    found.set(String(document), of);
    of.push({ day: String(day), amount: size }, { day: String(until), amount: -size });
  }
  return found;
}

/**
 * Goods that came back before they were paid, of a document with one treatment. The payments of the rest bring its VAT, so the credit
 * has none of its own. With several treatments nobody knows what the payments are for.
 */
function cameBackUnpaid(call: Pick<ReadCall, 'book' | 'tenant'>, returnId: SqlValue): boolean {
  const original = call.book.get(
    `SELECT e.id FROM server_documents r JOIN payments p ON p.id = r.content ->> 'settlement_id' AND p.amount_minor = r.total_minor
     JOIN journal_entries e ON e.source_id = r.source_id AND e.source_type IN ('sale', 'purchase') WHERE r.id = ?`,
    [returnId],
  );
  const lines = linesOf(original && latestOf(call, String(original.id)));
  return new Set(lines.map(({ treatment }) => treatment)).size === 1;
}
