import { businessDaySpan } from '../../../packages/shared/business-day.ts';
import type { ReadCall } from '../../http/route.ts';
import type { LedgerCall } from '../feed.ts';

/**
 * What stands in the book as opening balance, as debits less credits: of each customer and supplier by their id, and of every
 * account without one by its own. What was taken back isn't there any more.
 */
export function postedOpenings(call: LedgerCall): ReadonlyMap<string, number> {
  return new Map([...datedOpenings(call)].map(([id, { net }]) => [id, net]));
}

/** The opening balances of `postedOpenings`, with the day from which each stands in the book. */
export function datedOpenings({ book, tenant }: LedgerCall): ReadonlyMap<string, { date: string; net: number }> {
  const rows = book.all(
    `SELECT COALESCE(l.party_id, l.account_id) AS id, MIN(e.entry_date) AS date, SUM(l.debit_minor) - SUM(l.credit_minor) AS net
     FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id
     WHERE e.tenant_id = ?1 AND e.source_type = 'opening_balance'
       AND e.id NOT IN (SELECT source_id FROM journal_entries WHERE tenant_id = ?1 AND source_type = 'reversal')
     GROUP BY 1`,
    [tenant.id],
  );
  return new Map(rows.map(({ id, date, net }) => [String(id), { date: String(date), net: Number(net) }]));
}

/**
 * The day that whoever enters openings now most likely means: the earlier one from which somebody has entered others today, else
 * today. What a correction adds to an opening of long ago doesn't count.
 */
export function openingDay({ book, tenant, today }: Pick<ReadCall, 'book' | 'tenant' | 'today'>): string {
  const began = businessDaySpan(today, tenant.timezone).start.getTime();
  const latest = book.get(
    `SELECT e.entry_date AS day FROM server_posted_entries p JOIN journal_entries e ON e.id = p.entry_id
     WHERE p.posted_ms >= ?3 AND e.tenant_id = ?1 AND e.source_type = 'opening_balance' AND e.entry_date < ?2
       AND NOT EXISTS (SELECT 1 FROM journal_entries f
         WHERE f.source_type = 'opening_balance' AND f.source_id = e.source_id AND f.rowid < e.rowid)
     ORDER BY p.posted_ms DESC LIMIT 1`,
    [tenant.id, today, began],
  );
  return latest ? String(latest.day) : today;
}
