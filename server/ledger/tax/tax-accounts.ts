import { TAX_ACCOUNTS } from '../../../packages/database/reads/tax-accounts.ts';
import type { LedgerCall } from '../feed.ts';

const FORMER_ACCOUNTS = `
  SELECT code, account FROM (
    SELECT DISTINCT entity_id AS code, before_state ->> 'payable_account_id' AS account
    FROM server_audit WHERE entity_type = 'tax_code')
  WHERE EXISTS (SELECT 1 FROM journal_lines l JOIN journal_entries e ON e.id = l.journal_entry_id
    WHERE l.account_id = account AND e.source_type IN ('sale', 'invoice'))`;

/**
 * The ids of the accounts on which sales tax stands, or has stood: after a code got another account, the tax of earlier months
 * is still on the former one. One that was chosen by mistake, and had no tax, is none of them.
 */
export const POSTED_TAX_ACCOUNTS = {
  ...TAX_ACCOUNTS,
  output: `${TAX_ACCOUNTS.output} UNION SELECT account FROM (${FORMER_ACCOUNTS})`,
} as const;

/** The ids of them all. Other money has no place there. */
export function taxAccounts({ book, tenant }: LedgerCall): ReadonlySet<unknown> {
  const { input, output } = POSTED_TAX_ACCOUNTS;
  return new Set([input, output].flatMap((sql) => book.all(sql, [tenant.id])).map(({ id }) => id));
}

/** The accounts on which the tax of earlier months stands, by the id of their tax code. */
export function formerTaxAccounts({ book }: LedgerCall): Map<unknown, string[]> {
  const rows = book.all(`SELECT code, json_group_array(account) AS accounts FROM (${FORMER_ACCOUNTS}) GROUP BY code`);
  return new Map(rows.map(({ code, accounts }) => [code, JSON.parse(String(accounts))]));
}
