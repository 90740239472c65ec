import { inEnglish, type Reason } from '../../../public/shared/fill-message.ts';
import { enabledModules } from '../../business/modules.ts';
import { refuse } from '../../http/refusal.ts';
import { majorText } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';

/**
 * The documents by which somebody decides to spend. What follows from a sale, from broken goods or from a reversal has
 * happened whatever the budget says.
 */
const SPENDING = ['manual', 'expense', 'bill', 'purchase', 'cashbook'];

/**
 * Holds a new entry against the approved budgets of its month: one that blocks refuses it, one that warns adds a warning. A
 * correction that spends no more than what it replaces passes, also where the budget is spent already.
 */
export function checkBudgets(call: LedgerCall, entryId: string, corrects: string | null = null): void {
  const { book, isPushed, warnings } = call;
  if (isPushed) return;
  const caps = book.all(
    `SELECT c.account_id, c.month, c.limit_minor, p.control_mode, p.warn_percent, a.name, e.source_type
     FROM journal_entries e
     JOIN journal_lines l ON l.journal_entry_id = e.id
     JOIN server_budget_caps c ON c.account_id = l.account_id AND c.month = substr(e.entry_date, 1, 7)
     JOIN server_budget_plans p ON p.id = c.plan_id AND p.status = 'approved' AND p.control_mode <> 'track'
     JOIN accounts a ON a.id = c.account_id
     WHERE e.id = ? AND e.source_type IN (SELECT value FROM json_each(?))
       -- A month's own budget may have come after that of its year, and a limit was left out of it on purpose.
       AND NOT EXISTS (
         SELECT 1 FROM server_budget_plans q WHERE q.status = 'approved' AND q.version_no > p.version_no
           AND c.month BETWEEN substr(q.period_start, 1, 7) AND substr(q.period_end, 1, 7)
       )
     GROUP BY c.id HAVING SUM(l.debit_minor - l.credit_minor) > COALESCE((
       SELECT SUM(b.debit_minor - b.credit_minor) FROM journal_lines b JOIN journal_entries o ON o.id = b.journal_entry_id
       WHERE o.id = ? AND b.account_id = c.account_id AND substr(o.entry_date, 1, 7) = c.month), 0)`,
    [entryId, JSON.stringify(SPENDING), corrects],
  );
  // Who has switched budgets off can neither see nor change them.
  if (caps.length > 0 && !enabledModules(book).includes('advanced-accounting')) return;
  for (const { account_id, month, limit_minor, control_mode, warn_percent, name, source_type } of caps) {
    const limit = BigInt(Number(limit_minor));
    const spent = spentOn(call, String(account_id), String(month));
    const figures = { amount: majorText(call, spent), limit: majorText(call, limit), month: String(month) };
    // What a bank charges is gone already, and without it the account could never be reconciled.
    if (spent > limit && control_mode === 'block' && source_type !== 'cashbook') {
      refuse(409, 'BUDGET_EXCEEDED', [
        'With this, {name} would come to {amount} of the {limit} budgeted for {month}.',
        { name: String(name), ...figures },
      ]);
    }
    if (spent * 100n < limit * BigInt(Number(warn_percent))) continue;
    const phrase: Reason = [
      '{name} has come to {amount} of the {limit} budgeted for {month}.',
      { name: String(name), ...figures },
    ];
    warnings?.push({ code: 'BUDGET_USED', message: inEnglish(phrase), phrase });
  }
}

/** What was posted to an expense account in a month, less what was taken back. */
export function spentOn({ book }: LedgerCall, accountId: string, month: string): bigint {
  const row = book.get(
    'SELECT CAST(net_minor AS TEXT) AS spent FROM server_account_months WHERE account_id = ? AND month = ?',
    [accountId, month],
  );
  return BigInt(String(row?.spent ?? 0));
}
