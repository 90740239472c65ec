import { TAX_ACCOUNTS } from '../../../packages/database/reads/tax-accounts.ts';

/**
 * The ids of the accounts on which sales tax stands, or has stood: after a code got another account, the tax of earlier months
 * is still on the former one. One that was chosen by mistake, and had no tax, is none of them.
 */
export const POSTED_TAX_ACCOUNTS = {
  ...TAX_ACCOUNTS,
  output: `${TAX_ACCOUNTS.output}
    UNION SELECT former FROM (
      SELECT DISTINCT before_state ->> 'payable_account_id' AS former FROM server_audit WHERE entity_type = 'tax_code')
    WHERE EXISTS (SELECT 1 FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
      WHERE l.account_id = former AND e.source_type IN ('sale', 'invoice'))`,
} as const;
