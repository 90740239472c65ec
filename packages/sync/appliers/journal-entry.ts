import { insertAll } from '../../database/insert.ts';
import type { SqliteLike } from '../../database/sqlite-like.ts';
import { keepAgeingContext } from './ageing-context.ts';
import {
  type Apply,
  authoritativeTenant,
  idOf,
  linesOf,
  type Payload,
  readPayload,
  signedBy,
  upsert,
  WAITS,
} from './change.ts';
import { deferNonCreatePending, holdBack } from './held-changes.ts';
import { optionalText, requiredCurrency, requiredSqlInteger } from './values.ts';

/**
 * Replaces the entry that this device posted by the server's own. That one is first written as provisional, then gets its
 * lines, and becomes final last, because the book then checks that it balances.
 */
export const applyJournalEntry: Apply = (db, change) => {
  const payload = readPayload(change, 'journal entry', ['id', 'entry_date', 'currency', 'lines']);
  const tenant_id = authoritativeTenant(change);
  const id = idOf(payload);
  const lines = linesOf(payload.lines);
  if (lines.length === 0) throw new Error('Journal entry applier: at least one line is required');
  const currency = requiredCurrency(payload.currency, 'Journal entry');
  if (deferNonCreatePending(db, 'journal_entry', id, change)) return WAITS;

  if (payload.aging_context != null) {
    const lineNumbers = lines.map((line) => Number(line.line_no));
    keepAgeingContext(db, { id, tenantId: tenant_id, lineNumbers }, payload.aging_context);
  }
  const stored = db.get('SELECT state, server_seq FROM journal_entries WHERE id = ?', [id]);
  if (stored?.state === 'final') {
    const isKnown = Number(stored.server_seq) === Number(change.server_seq) || isAsPosted(db, id, lines);
    return isKnown ? undefined : holdBack(db, change, 'version_mismatch');
  }

  const source_type = optionalText(payload.source_type);
  const source_id = optionalText(payload.source_id);
  if (source_type && source_id) supersede(db, { id, tenant_id, source_type, source_id });
  if (stored) db.run('DELETE FROM journal_lines WHERE journal_entry_id = ?', [id]);
  const entry = {
    id,
    tenant_id,
    entry_date: optionalText(payload.entry_date),
    reference: optionalText(payload.reference),
    memo: optionalText(payload.memo),
    source_type,
    source_id,
    currency,
    state: 'provisional',
    superseded_by: null,
    ...signedBy(change),
    // An entry is never edited, so it needs no stamp to tell which edit is the later one.
    hlc: null,
  };
  upsert(db, 'journal_entries', entry, { created_at: new Date().toISOString() });
  insertAll(
    db,
    'journal_lines',
    { tenant_id, journal_entry_id: id, currency },
    lines.map((line) => ({
      line_no: requiredSqlInteger(line.line_no, 'Journal line number'),
      account_id: optionalText(line.account_id),
      party_id: optionalText(line.party_id),
      debit_minor: requiredSqlInteger(line.debit_minor, 'Journal line debit'),
      credit_minor: requiredSqlInteger(line.credit_minor, 'Journal line credit'),
      memo: optionalText(line.memo),
    })),
  );
  const state = optionalText(payload.state) ?? 'final';
  if (state !== 'provisional') db.run('UPDATE journal_entries SET state = ? WHERE id = ?', [state, id]);
  return undefined;
};

/** Whether a new version has the same accounts, parties and amounts as the stored lines. */
function isAsPosted(db: SqliteLike, id: string, lines: readonly Payload[]): boolean {
  const content = (rows: readonly Payload[]) =>
    rows
      .map(({ line_no, account_id, party_id, debit_minor, credit_minor }) =>
        [line_no, account_id, party_id ?? '', debit_minor, credit_minor].join(' '),
      )
      .sort()
      .join();
  return content(db.all('SELECT * FROM journal_lines WHERE journal_entry_id = ?', [id])) === content(lines);
}

/** Marks this device's own entry for the same document as replaced. Its lines stay, so that a difference can be seen. */
function supersede(
  db: SqliteLike,
  entry: { readonly id: string; readonly tenant_id: string; readonly source_type: string; readonly source_id: string },
): void {
  // No ORDER BY: the index already gives them in the order of writing, and asking for it makes each search ten times as long.
  const own = db.get(
    `SELECT id FROM journal_entries
     WHERE tenant_id = ? AND source_type = ? AND source_id = ? AND +state = 'provisional' AND id <> ?`,
    [entry.tenant_id, entry.source_type, entry.source_id, entry.id],
  );
  if (!own) return;
  db.run("UPDATE journal_entries SET state = 'superseded', superseded_by = ? WHERE id = ?", [entry.id, own.id ?? null]);
}
