/*
 * Lists the lines posted between two days in a flat form, each with its entry, account and party,
 * and adds up both sides on the way. One query supplies the lines, the totals and the count of
 * journals, so these agree with each other.
 */
import { LINE_MEMO } from '../../../packages/database/reads/ledger.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { needOrder } from './account-sums.ts';

/** Every line that was posted in a period, entry by entry, for an accountant's other program. */
export function readJournalLines(call: LedgerCall, { from, to }: { readonly from: string; readonly to: string }) {
  needOrder({ from, to });
  const { book, tenant } = call;
  // The cross join makes SQLite go through the entries first and then their lines. A line without
  // a party stays, with a null name. Amounts come as text so that BigInt can read them exactly.
  const lines = book.all(
    `SELECT e.id, e.entry_date, e.reference, ${LINE_MEMO} AS memo, a.code, a.name, p.display_name AS party,
       CASE e.source_type WHEN 'reversal' THEN e.source_id END AS reversal_of,
       CAST(l.debit_minor AS TEXT) AS debit, CAST(l.credit_minor AS TEXT) AS credit
     FROM journal_entries e
     CROSS JOIN journal_lines l ON l.journal_entry_id = e.id
     JOIN accounts a ON a.id = l.account_id
     LEFT JOIN parties p ON p.id = l.party_id
     WHERE e.tenant_id = ? AND e.state <> 'superseded' AND e.entry_date BETWEEN ? AND ?
     ORDER BY e.entry_date, e.created_at, e.rowid, l.line_no`,
    [tenant.id, from, to],
  );
  const money = moneyWriter(call);
  let [debits, credits] = [0n, 0n];
  // Besides shaping the lines this fills the two totals, so it has to run before they are written
  // out below.
  const told = lines.map(({ id, entry_date, reference, memo, code, name, party, reversal_of, debit, credit }) => {
    debits += BigInt(String(debit));
    credits += BigInt(String(credit));
    return {
      journal_id: id,
      entry_date,
      account_code: code,
      account_name: name,
      debit: money(debit),
      credit: money(credit),
      memo,
      party_name: party,
      reference,
      // The book is kept in one currency.
      line_currency: null,
      line_amount: null,
      reversal_of,
    };
  });
  return {
    from,
    to,
    currency: tenant.currency,
    // Whatever is posted meanwhile, a call sees the book of one moment.
    consistency: 'single-snapshot',
    journals: new Set(lines.map(({ id }) => id)).size,
    total_debit: money(debits),
    total_credit: money(credits),
    lines: told,
  };
}
