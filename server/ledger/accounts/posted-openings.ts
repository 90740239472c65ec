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
