import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { FIXED_ASSETS, isLoanAccount } from './account-classes.ts';

/** The three parts of a cash-flow statement. */
export const BANDS = ['Operating', 'Investing', 'Financing'] as const;
export type CashFlowBand = (typeof BANDS)[number];

/** An account as far as its band depends on it. */
export interface FlowAccount {
  type: string;
  code: string;
  name: string;
  /** True for a control account, which only says who owes. */
  control?: boolean | null | undefined;
}

/** Tells in which group of its chart the business has put an account, by its code. */
export type GroupOf = (code: string) => unknown;

/** The part of the statement to which money for this account belongs; undefined for a control account. */
export function cashFlowBand(account: FlowAccount, groupOf?: GroupOf): CashFlowBand | undefined {
  const kind = String(account.type).toLowerCase();
  const code = String(account.code);
  const name = String(account.name);
  if (
    account.control === true ||
    code === AccountCode.AccountsReceivable ||
    code === AccountCode.AccountsPayable ||
    TRADE_CONTROL.test(name)
  )
    return undefined;
  if (kind === 'equity') return 'Financing';
  // Older accounts have no group for their purpose: their name tells.
  const group = groupOf?.(code);
  const isFinancing = code.startsWith('25') || FINANCING.test(name) || isLoanAccount(group, name);
  if (kind === 'liability' && isFinancing) return 'Financing';
  if (kind === 'asset' && (group === FIXED_ASSETS || code.startsWith('15') || INVESTING.test(name))) return 'Investing';
  return 'Operating';
}

const TRADE_CONTROL = /accounts?\s+(?:receivable|payable)/i;
const FINANCING = /loan|borrow|financ|debenture|lease/i;
const INVESTING =
  /fixed asset|equipment|vehicle|furniture|building|machinery|land|computer|گاڑی|گڈی|مشین|فرنیچر|عمارت|زمین|کمپیوٹر/i;
