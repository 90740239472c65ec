import { sum } from '../../packages/shared/decimal.ts';

/** The accounts of what customers owe, with what the business owes them; and the same for suppliers. */
export const RECEIVABLES: readonly string[] = ['1100', '2150', '2170'];
export const PAYABLES: readonly string[] = ['2000', '1160'];

/** What those who owe something owe together. What others have paid ahead makes nobody's debt less. */
export const owedInAll = (balances: readonly bigint[]): bigint => sum(balances.filter((balance) => balance > 0n));
