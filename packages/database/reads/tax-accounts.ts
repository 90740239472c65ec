import { AccountCode } from '../../accounting-core/chart.ts';

/** The ids of the accounts on which the sales tax of a business (`?1`) stands. A tax code may have an account of its own. */
const standsOn = (code: string, column: string) => `SELECT id FROM accounts WHERE tenant_id = ?1 AND code = '${code}'
  UNION SELECT ${column} FROM tax_codes WHERE tenant_id = ?1 AND tax_type <> 'withholding' AND ${column} IS NOT NULL`;

/** Where a device keeps on which accounts the tax of earlier months stands. The server finds them in its own records. */
const FORMER = ':former-tax-accounts';
export const formerTaxAccountsKey = (tenantId: string) => `${tenantId}${FORMER}`;

/** What is owed of it, and what can be claimed back. */
export const TAX_ACCOUNTS = {
  output: `${standsOn(AccountCode.TaxPayable, 'payable_account_id')}
    UNION SELECT value FROM json_each((SELECT value FROM settings WHERE key = ?1 || '${FORMER}'))`,
  input: standsOn(AccountCode.TaxReceivable, 'receivable_account_id'),
} as const;
