import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { sum } from '../../packages/shared/decimal.ts';

/** The accounts of what customers owe, with what the business owes them; and the same for suppliers. */
export const RECEIVABLES: readonly string[] = [
  AccountCode.AccountsReceivable,
  AccountCode.CustomerCredits,
  AccountCode.CustomerAdvances,
];
export const PAYABLES: readonly string[] = [AccountCode.AccountsPayable, AccountCode.SupplierAdvances];

/** What those who owe something owe together. What others have paid ahead makes nobody's debt less. */
export const owedInAll = (balances: readonly bigint[]): bigint => sum(balances.filter((balance) => balance > 0n));
