import type { LocalCashFlowEvidence } from '../posting/post-entry.ts';
import type { DueDateSnapshot } from './ageing-due-date.ts';
import type { AgeingTarget } from './ageing-targets.ts';

/**
 * How the server ages a posted entry: stored as JSON in `journal_aging_context`, and tested before it is stored. Ids of
 * accounts, minor units as text of digits.
 */
export interface AgeingContext {
  version: 1;
  due_date: string | null;
  /** What the entry settles, for those who read contexts alone; ageing itself asks the allocations. */
  targets: AgeingTarget[];
  /** The accounts on which customers owe, and those on which suppliers are owed. */
  ar_accounts: string[];
  ap_accounts: string[];
  functional_currency?: string;
  /** Every line of the entry in the business's own currency. */
  functional_lines?: FunctionalLine[];
  due_history?: DueDateSnapshot[];
  /** The entry that this one takes back. */
  reversal_of?: string;
  /** The one document that a credit settles which is no payment. */
  target_kind?: AgeingTarget['kind'];
  target_id?: string;
  /** What a payment was for. */
  cash_flow_sources?: LocalCashFlowEvidence;
}

export interface FunctionalLine {
  line_no: number;
  debit: string;
  credit: string;
  /** The currency in which the line was agreed. */
  currency?: string;
}
