/** The ids of the accounts on which the sales tax of a business (`?1`) stands. A tax code may have an account of its own. */
const standsOn = (code: string, column: string) => `SELECT id FROM accounts WHERE tenant_id = ?1 AND code = '${code}'
  UNION SELECT ${column} FROM tax_codes WHERE tenant_id = ?1 AND tax_type <> 'withholding' AND ${column} IS NOT NULL`;

/** What is owed of it, and what can be claimed back. */
export const TAX_ACCOUNTS = {
  output: standsOn('2100', 'payable_account_id'),
  input: standsOn('1300', 'receivable_account_id'),
} as const;
