import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { sum } from '../../packages/shared/decimal.ts';

/** The accounts of what customers owe, with what the business owes them; and the same for suppliers. */
export const RECEIVABLES: readonly string[] = [
  AccountCode.AccountsReceivable,
  AccountCode.CustomerCredits,
  AccountCode.CustomerAdvances,
];
export const PAYABLES: readonly string[] = [AccountCode.AccountsPayable, AccountCode.SupplierAdvances];

/** Who owes whom, in the words of every list, page and report: nobody reads that from a sign. */
export const BALANCE_WORDS = {
  customer: { owed: 'Customer owes you', ahead: 'Customer credit', settled: 'Settled' },
  supplier: { owed: 'You owe supplier', ahead: 'Supplier owes you', settled: 'Settled' },
} as const;

/** `owed`: what a customer owes, or what a supplier is owed. */
export const balanceWord = (type: keyof typeof BALANCE_WORDS, owed: bigint): string =>
  BALANCE_WORDS[type][owed === 0n ? 'settled' : owed > 0n ? 'owed' : 'ahead'];

/** What those who owe something owe together. What others have paid ahead makes nobody's debt less. */
export const owedInAll = (balances: readonly bigint[]): bigint => sum(balances.filter((balance) => balance > 0n));
