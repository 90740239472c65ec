import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { refuse } from '../../http/refusal.ts';
import type { LedgerCall } from '../feed.ts';

/**
 * What will post to an account, though nothing has yet, under the name by which people find it. Lines that are kept as JSON are
 * searched as text: an account's id is a UUID, which stands nowhere by chance.
 */
const USES = `
  SELECT name AS used_by, 0 AS is_final FROM server_services WHERE ?1 IN (revenue_account_id, expense_account_id)
  UNION ALL SELECT title, 0 FROM server_recurring WHERE ?1 IN (debit_account_id, credit_account_id)
  UNION ALL SELECT title, 0 FROM server_expense_schedules
    WHERE status IN ('active', 'paused') AND (terms ->> 'account_code' = ?2 OR terms ->> 'cash_account_id' = ?1)
  UNION ALL SELECT template, 0 FROM server_recurring_billing WHERE status <> 'cancelled' AND instr(items, ?1) > 0
  UNION ALL SELECT number, 0 FROM server_documents
    WHERE kind IN ('invoice', 'bill') AND status = 'draft' AND instr(content, ?1) > 0
  UNION ALL SELECT code, 0 FROM tax_codes WHERE active = 1 AND ?1 IN (payable_account_id, receivable_account_id)
  UNION ALL SELECT number, 1 FROM server_documents
    WHERE kind = 'purchase_order' AND status IN ('pending', 'partial') AND instr(content, ?1) > 0
  UNION ALL SELECT r.run_no, 1 FROM server_payroll_batches b JOIN server_payroll_runs r ON r.id = b.run_id
    WHERE b.status IN ('draft', 'approved', 'submitted') AND b.account_id = ?1
  LIMIT 1`;

const useOfAccount = ({ book }: LedgerCall, { id = null, code = null }: SqlRow): SqlRow | undefined =>
  book.get(USES, [id, code]);

/** Refuses to let go of an account without which something could not be posted any more. */
export function needNoUse(call: LedgerCall, account: SqlRow): void {
  const use = useOfAccount(call, account);
  if (!use) return;
  // What is final names its accounts for good.
  const why =
    use.is_final === 1
      ? '{use} still posts to {name}. Finish or cancel it first.'
      : '{use} posts to {name}. Choose another account there first.';
  refuse(409, 'ACCOUNT_IN_USE', [why, { use: String(use.used_by), name: String(account.name) }]);
}

/** Whether something was chosen for the type that it has: under another one it would stand on the wrong side of the books. */
export const hasUseForType = (call: LedgerCall, account: SqlRow): boolean =>
  useOfAccount(call, account) !== undefined ||
  call.book.get('SELECT 1 FROM server_bank_accounts WHERE account_id = ?', [account.id ?? null]) !== undefined;

/** Recurring expenses name their account by its code: they follow it to the new one. */
export const renameInSchedules = ({ book }: LedgerCall, before: string, code: string): void =>
  book.run(
    `UPDATE server_expense_schedules SET terms = json_set(terms, '$.account_code', ?2)
     WHERE terms ->> 'account_code' = ?1 AND status IN ('active', 'paused')`,
    [before, code],
  );
