import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';

/** What a sentence says, as far as it was understood. Records have the names that the person used, never ids. */
export interface Command {
  /** What is to be done, such as `sale.create`. `WORKFLOWS` names the form or review that finishes it. */
  operation: string;
  /** YYYY-MM-DD; null while the sentence names no day. */
  date: string | null;
  /** Amounts, quantities and percentages are decimal text, as they were said. */
  total: string | null;
  party_name: string | null;
  /** The number of the document that is meant: an invoice to return, a journal to reverse. */
  reference: string | null;
  /** What the person must be asked before anything can be prepared. */
  question: string | null;
  memo: string | null;
  lines: CommandLine[];
  discount?: string | null;
  tax_percent?: string | null;
  payment_method?: WayToPay | 'credit' | 'split' | null;
  /** What is paid at once of a sale or purchase. */
  paid?: string | null;
  settlement?: { method: WayToPay; source_name: string | null } | null;
  payments?: { amount: string | null; source_name: string | null; method: WayToPay }[];
  /** The documents that a receipt or payment settles. */
  payment?: {
    document_reference: string | null;
    documents?: { document_reference: string | null; amount: string | null }[];
  };
  /** The name for which each record was offered. When the name changes, the choice that was made for it no longer counts. */
  offered?: Record<string, string>;
  /** Of a customer or supplier who is added or changed. */
  contacts?: Terms<'phone'>;
  /** From here on, each part belongs to one family of operations. */
  administration?: Terms<
    'period_name' | 'month' | 'account_name' | 'side' | 'target_month' | 'control_mode' | 'warn_percent'
  >;
  report?: Terms<'from' | 'to' | 'as_of' | 'preset' | 'month' | 'type'>;
  manufacturing?: Terms<
    | 'bom_name'
    | 'location_name'
    | 'quantity'
    | 'planned_end'
    | 'order_name'
    | 'product_name'
    | 'minutes'
    | 'rate'
    | 'basis'
  >;
  payroll?: Terms<'period_start' | 'period_end' | 'employee_name' | 'run_name' | 'installment' | 'source'>;
  /** `kind`: `interest`, `repay` or `borrow`. */
  liability?: Terms<'kind' | 'account_name' | 'source_name' | 'interest' | 'interest_account_name'>;
  asset?: Terms<'name' | 'residual' | 'useful_life_months' | 'category' | 'source_name'>;
  bank?: Terms<'transfer_fee'>;
  /** `mode`: `transfer`, `opening`, `increase`, `decrease` or `count`. */
  stock?: Terms<'mode' | 'from_location_name' | 'to_location_name'>;
  recurrence?: Terms<'frequency' | 'occurrences'>;
  /** `booked_at`: the day, the time or both of the appointment that is meant. */
  service?: Terms<'title' | 'staff_name' | 'booked_at' | 'starts_at' | 'duration_minutes' | 'status'>;
}

export interface CommandLine {
  item_name: string | null;
  quantity: string | null;
  unit_price: string | null;
  account_name: string | null;
  debit: string | null;
  credit: string | null;
}

/** Details by name. One that the person didn't mention is null or missing. */
type Terms<Name extends string> = { [name in Name]?: string | null };

export const blankCommandLine = (): CommandLine => ({
  item_name: null,
  quantity: null,
  unit_price: null,
  account_name: null,
  debit: null,
  credit: null,
});

/** A command with nothing but its operation. */
export const blankCommand = (operation: string): Command => ({
  operation,
  date: null,
  total: null,
  party_name: null,
  reference: null,
  question: null,
  memo: null,
  lines: [],
});
