import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { LedgerCall } from '../feed.ts';

/**
 * What will post to an account, though nothing has yet, under the name by which people find it. Lines that are kept as JSON are
 * searched as text: an account's id is a UUID, which stands nowhere by chance.
 */
const USES = `
  SELECT name AS used_by FROM server_services WHERE ?1 IN (revenue_account_id, expense_account_id)
  UNION ALL SELECT title FROM server_recurring WHERE ?1 IN (debit_account_id, credit_account_id)
  UNION ALL SELECT title FROM server_expense_schedules
    WHERE status IN ('active', 'paused') AND (terms ->> 'account_code' = ?2 OR terms ->> 'cash_account_id' = ?1)
  UNION ALL SELECT template FROM server_recurring_billing WHERE status <> 'cancelled' AND instr(items, ?1) > 0
  UNION ALL SELECT number FROM server_documents
    WHERE kind IN ('invoice', 'bill') AND status = 'draft' AND instr(content, ?1) > 0
  UNION ALL SELECT code FROM tax_codes WHERE active = 1 AND ?1 IN (payable_account_id, receivable_account_id)
  LIMIT 1`;

/** The name of something that could not be posted any more without the account; undefined when nothing needs it. */
export function useOfAccount({ book }: LedgerCall, { id = null, code = null }: SqlRow): string | undefined {
  const use = book.get(USES, [id, code]);
  return use && String(use.used_by);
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
