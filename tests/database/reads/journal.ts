import { insert } from '../../../packages/database/insert.ts';
import type { SqliteLike } from '../../../packages/database/sqlite-like.ts';
import { idOf, SHOP } from '../book.ts';

export interface EntryTerms {
  state?: 'provisional' | 'final' | 'superseded';
  /** Such as "sale s1": its type and the name of its document. */
  source?: string;
  /** Whom the lines on 1100 and 2000 concern. */
  party?: string;
  currency?: string;
  createdAt?: string;
  /** How the server ages it; the control accounts are filled in. */
  context?: Record<string, unknown>;
}

/** Enters a journal entry by hand: debits by account code, credits as negative amounts. */
export function enter(
  db: SqliteLike,
  name: string,
  date: string,
  lines: Readonly<Record<string, number>>,
  { state = 'provisional', source = 'manual', party, currency = 'PKR', createdAt = date, context }: EntryTerms = {},
): void {
  const [sourceType, document] = source.split(' ');
  insert(db, 'journal_entries', {
    id: idOf(name),
    tenant_id: SHOP,
    entry_date: date,
    reference: name,
    source_type: sourceType ?? null,
    source_id: document ? idOf(document) : null,
    currency,
    created_at: createdAt,
  });
  for (const [at, [code, amount]] of Object.entries(lines).entries()) {
    insert(db, 'journal_lines', {
      tenant_id: SHOP,
      journal_entry_id: idOf(name),
      line_no: at + 1,
      account_id: idOf(code),
      party_id: party && ['1100', '2000'].includes(code) ? idOf(party) : null,
      debit_minor: Math.max(amount, 0),
      credit_minor: Math.max(-amount, 0),
      currency,
    });
  }
  if (state !== 'provisional') db.run('UPDATE journal_entries SET state = ? WHERE id = ?', [state, idOf(name)]);
  if (!context) return;
  insert(db, 'journal_aging_context', {
    entry_id: idOf(name),
    tenant_id: SHOP,
    context: JSON.stringify({ version: 1, ar_accounts: [idOf('1100')], ap_accounts: [idOf('2000')], ...context }),
  });
}
