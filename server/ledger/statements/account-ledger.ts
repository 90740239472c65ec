import { LINE_MEMO } from '../../../packages/database/reads/ledger.ts';
import { refuse } from '../../http/refusal.ts';
import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { type Days, needOrder } from './account-sums.ts';

/** What was posted to one account, in the order of the days, with its balance after each line: debits less credits. */
export function readAccountLedger(call: LedgerCall, accountId: string, { from, to }: Days) {
  needOrder({ from, to });
  const { book, tenant } = call;
  const account = book.get('SELECT id, code, name, type FROM accounts WHERE id = ? AND tenant_id = ?', [
    accountId,
    tenant.id,
  ]);
  if (!account) refuse(404, 'ACCOUNT_NOT_FOUND', 'There is no such account.');

  const before = book.get(
    `SELECT CAST(SUM(debit_minor - credit_minor) AS TEXT) AS sum FROM account_days
     WHERE account_id = ? AND entry_date < ?`,
    [accountId, from ?? ''],
  );
  const lines = book.all(
    `SELECT e.id, e.entry_date, e.reference, ${LINE_MEMO} AS memo,
       CAST(l.debit_minor AS TEXT) AS debit, CAST(l.credit_minor AS TEXT) AS credit
     ${LINES} ORDER BY e.entry_date, e.created_at, e.rowid, l.line_no`,
    [accountId, from ?? '', to ?? '9999-12-31', tenant.id],
  );

  const money = moneyWriter(call);
  const opening = BigInt(String(before?.sum ?? 0));
  let [debits, credits] = [0n, 0n];
  const rows = lines.map(({ id, entry_date: date, reference, memo, debit, credit }) => {
    debits += BigInt(String(debit));
    credits += BigInt(String(credit));
    return {
      entry_id: id,
      date,
      entry_date: date,
      reference,
      ref: reference,
      memo,
      debit: money(debit),
      credit: money(credit),
      balance: money(opening + debits - credits),
    };
  });
  return {
    source: 'ledger',
    canonical: true,
    currency: tenant.currency,
    from: from ?? null,
    to: to ?? null,
    account,
    opening_balance: money(opening),
    rows,
    totals: { debit: money(debits), credit: money(credits), closing_balance: money(opening + debits - credits) },
  };
}

/**
 * The lines of an account, found by the days on which it moved: neither a quiet one nor a short time costs more with the
 * years.
 */
const LINES = `
  FROM (SELECT DISTINCT entry_date FROM account_days WHERE account_id = ?1 AND entry_date BETWEEN ?2 AND ?3) day
  CROSS JOIN journal_entries e ON e.tenant_id = ?4 AND e.entry_date = day.entry_date AND e.state <> 'superseded'
  CROSS JOIN journal_lines l ON l.account_id = ?1 AND l.journal_entry_id = e.id`;
