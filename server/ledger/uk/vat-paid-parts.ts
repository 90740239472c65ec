import type { SqlValue } from '../../../packages/database/sqlite-like.ts';
import { divRound, sum } from '../../../packages/shared/decimal.ts';
import type { ReadCall } from '../../http/route.ts';
import type { Evidence } from './evidence.ts';
import { settledOn } from './vat-debts.ts';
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
    // A document that was taken back has no payments any more, so nothing of it ever counted.
    if (entry.is_reversal === 1) return [];
    if (entry.type === 'return' && cameBackUnpaid(call, entry.source_id ?? null)) return [];
    const total = sum(linesOf(evidence).map(({ posted_row: row }) => BigInt(row.line_net) + BigInt(row.charged_tax)));
    const isPayable = ['sale', 'invoice', 'purchase', 'bill'].includes(String(entry.type));
    if (!isPayable || total <= 0n) return 'UK_VAT_CASH_PAYMENT_UNPROVEN';

    let before = 0n;
    return (settled.get(String(entry.source_id)) ?? [])
      .filter(({ by }) => by === 'money')
      .map(({ day, amount }) => {
        const [start, end] = [before, before + amount];
        before = end;
        return { day, of: (whole) => divRound(whole * end, total) - divRound(whole * start, total) };
      });
  };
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
