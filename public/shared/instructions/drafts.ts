import type { WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { EntryFrequency } from '../recurrence.ts';
import type { Adapter } from './workflows.ts';

/**
 * The draft that a ready review hands to the form that posts it, by the adapter of its workflow. Ids are those of actual
 * records, amounts are decimal text and days YYYY-MM-DD.
 */
export interface CommandDrafts {
  purchasereview: Reversal & { service_correction?: boolean };
  salereview: Reversal;
  journalreview: { source_id: string; source_reference: string; action: 'reverse' | 'correct'; date: string };
  bankreverse: Omit<Reversal, 'action'>;
  inventoryreverse: Reversal & { source_kind: 'adjustment' | 'transfer' };
  journal: JournalDraft;
  prepaid: JournalDraft;
  recognition: JournalDraft;
  staffexpense: JournalDraft;
  assetjournal: JournalDraft;
  liability: JournalDraft;
  opening: JournalDraft;
  partyopening: JournalDraft;
  bankopening: JournalDraft;
  recognitionschedule: ScheduleDraft & { recognition: true };
  loanschedule: ScheduleDraft & { recognition: false };
  budgetplan: {
    action: 'activate' | 'controls' | 'revise';
    plan_id: string;
    expected_revision: number;
    currency: string;
    /** YYYY-MM: the month of the new version. */
    target_month?: string;
    control_mode?: 'track' | 'warn' | 'block';
    warn_percent?: number;
  };
  period: { action: 'close' | 'lock'; period_id: string };
  budget: {
    currency: string;
    /** YYYY-MM */
    month: string;
    plan_id?: string | null;
    account_id: string;
    limit_amount: string;
    notes?: string;
  };
  stockopening: {
    currency: string;
    date: string;
    warehouse_id: string;
    inventory_account_id: string;
    equity_account_id: string;
    items: readonly { product_id: string; qty: string; unit_cost: string }[];
    reference?: string | null;
    memo?: string | null;
  };
  expense: {
    currency: string;
    date: string;
    /** The expense without tax. */
    amount: string;
    /** The account that the money is spent on, by its id and its code. */
    account_id: string;
    account_code: string;
    party_id?: string | null;
    /** `ap`: the supplier is paid later. */
    payment_method: WayToPay | 'ap';
    cash_account_id?: string | null;
    memo?: string | null;
  };
  bankreview: { bank_account_id: string; date: string; tab?: string };
  asset: AssetDraft;
  /** With a `type`, money into or out of one bank account, otherwise a transfer between two accounts. */
  bankmove: { currency: string; date: string; amount: string; memo?: string | null } & (
    | { type: 'deposit' | 'withdrawal' | 'charge' | 'interest'; bank_account_id: string }
    | { type?: never; from: string; to: string; transfer_fee?: string | null }
  );
  stock: StockChangeDraft | StockTransferDraft;
  refund: {
    party_id: string;
    currency: string;
    date: string;
    amount: string;
    payment_method: WayToPay;
    reference?: string | null;
  };
  return: {
    type: 'customer' | 'supplier';
    /** The sale or purchase that the goods belong to. */
    source_id: string;
    source_reference: string;
    party_id?: string | null;
    currency: string;
    date: string;
    items: readonly { product_id: string; name: string; qty: string }[];
  };
  bill: BillDraft;
  assetbill: BillDraft;
  invoice: {
    party_id: string;
    customer_name: string;
    currency: string;
    date: string;
    notes?: string | null;
    lines: readonly TradeLine[];
  };
  payroll: PayrollDraft;
  serviceworkflow: ServiceDraft;
  manufacturing: ManufacturingDraft;
  party: PartyDraft;
  partyarchive: PartyDraft;
  payment: {
    party_id: string;
    /** `receipt` from a customer, `disbursement` to a supplier. */
    direction: 'receipt' | 'disbursement';
    currency: string;
    date: string;
    amount: string;
    cash_account_id: string;
    reference?: string | null;
    /** Missing if the sentence doesn't say. */
    accounting_treatment?: 'party_control' | 'advance' | null;
    allocations?: readonly { id: string; kind: 'sale' | 'purchase' | 'invoice' | 'bill'; amount: string }[] | null;
  };
  sale: {
    /** Null for a walk-in customer. */
    party_id: string | null;
    currency: string;
    date: string;
    lines: readonly GoodsLine[];
    payment_method: WayToPay | 'credit';
    paid?: string | null;
    discount?: string | null;
    tax_percent?: string | null;
    /** Several receipts, each with its account. */
    payments?: readonly { amount: string; cash_account_id: string; payment_method: WayToPay }[];
    stated_total?: string | null;
    reference?: string | null;
    memo?: string | null;
  };
  purchase: {
    party_id: string;
    currency: string;
    date: string;
    lines: readonly GoodsLine[];
    payment_method?: WayToPay | 'credit' | 'split';
    paid?: string | null;
    /** What is paid at once. Without it the purchase is on credit, or an order. */
    initial_payment?: {
      amount: string;
      cash_account_id: string;
      payment_method: WayToPay;
      /** `full`: it must come to the whole bill. */
      settlement_mode: 'partial' | 'full';
    } | null;
    discount?: string | null;
    tax_percent?: string | null;
    stated_total?: string | null;
    reference?: string | null;
    memo?: string | null;
  };
  /** The goods of a purchase order that have arrived. */
  purchasereceipt: {
    order_id: string;
    /** The order's number, exactly. */
    source_reference: string;
    currency: string;
    date: string;
    items: readonly { product_id?: string | null; service_id?: string | null; order_line_id?: string; qty: string }[];
  };
  report: ReportDraft | LedgerDraft;
  workflow: never;
}

/** The draft of any operation. The review stamps it with the operation and its own id before it is handed on. */
export type AnyDraft = CommandDrafts[Adapter] & { command_operation?: string; command_review_id?: string };

interface Reversal {
  source_id: string;
  /** The document's own number, exactly. */
  source_reference: string;
  action: 'reverse';
  /** The day of the reversal. */
  date: string;
  currency: string;
}

export interface JournalDraft {
  posting_endpoint: '/journal' | '/opening-balances' | '/loans/repayments';
  date: string;
  lines: readonly { account_id: string; party_id?: string | null; debit: string; credit: string; memo?: string }[];
  reference?: string | null;
  referencePlaceholder?: string;
  memo?: string | null;
}

interface ScheduleDraft {
  title: string;
  memo: string;
  /** The day of the first entry. */
  date: string;
  currency: string;
  /** The amount of each entry, in minor units. */
  amount_minor: string;
  max_runs: number;
  frequency: EntryFrequency;
  debit_account_id: string;
  credit_account_id: string;
}

type AssetDraft = { currency: string } & (
  | {
      action: 'register';
      name: string;
      category?: string | null;
      purchase_date: string;
      in_service_date: string;
      cost: string;
      salvage_value: string;
      useful_life_months: string;
      acquisition_entry_id?: string;
      acquisition_reference?: string;
    }
  | { action: 'depreciate'; asset_id: string; month: string }
  | { action: 'dispose'; asset_id: string; disposal_date: string; proceeds: string; proceeds_account_id: string }
);

/** What `inventory.adjust` prepares. A count says what is there, a change what came or went: `-2` for two that are gone. */
interface StockChangeDraft {
  mode: 'count' | 'change';
  source_location_id: string;
  date: string;
  items: readonly { product_id: string; quantity?: string; qty_delta?: string }[];
}

interface StockTransferDraft {
  source_location_id: string;
  destination_location_id: string;
  date: string;
  items: readonly { product_id: string; quantity: string }[];
}

interface TradeLine {
  description: string;
  quantity: string;
  unit_price: string;
  discount_percent?: string;
  /** Missing: the person fills it in. */
  tax_percent?: string;
  account_id?: string;
}

interface BillDraft {
  party_id: string;
  currency: string;
  date: string;
  reference?: string | null;
  lines: readonly TradeLine[];
}

/** Goods or a service, never both. */
type GoodsLine = { quantity: string; unit_price: string } & (
  | { product_id: string; service_id?: null }
  | { service_id: string; product_id?: null }
);

interface PayrollDraft {
  currency: string;
  date?: string;
  period_start?: string;
  period_end?: string;
  payment_date?: string;
  run_id?: string;
  employee_id?: string;
  amount?: string;
  installment?: string;
  source?: WayToPay;
  advance_id?: string;
  advance_no?: string;
}

/** The draft for a job or an appointment. Which fields are there depends on the action. */
export interface ServiceDraft {
  action: 'jobcreate' | 'booking' | 'reschedule' | 'bookingcancel' | 'jobstatus' | 'jobinvoice';
  currency: string;
  /** The job or booking that is changed, and its revision as it was prepared. */
  source_id?: string;
  expected_revision?: string;
  source_label?: string;
  title?: string;
  customer_id?: string;
  customer_name?: string;
  staff_id?: string;
  staff_name?: string;
  service_name?: string;
  original_starts_at?: string;
  original_ends_at?: string;
  /** The moment with its offset from UTC. */
  starts_at?: string;
  duration_minutes?: number;
  status?: string;
  total?: string;
  date?: string;
  lines?: readonly {
    service_id: string;
    service_name: string;
    quantity: string;
    unit_price: string;
    taxable?: boolean;
  }[];
}

interface ManufacturingDraft {
  currency: string;
  date?: string;
  order_id?: string;
  order_no?: string;
  /** The bill of materials that a new order follows, or that is changed. */
  bom_id?: string;
  product_id?: string;
  warehouse_id?: string;
  planned_qty?: string;
  planned_start?: string;
  planned_end?: string;
  quantity?: string;
  minutes?: string;
  rate?: string;
  basis?: string;
  action?: 'bomrevision' | 'bomedit' | 'bomactivate';
  bom_code?: string;
  horizon_days?: number;
  completion_id?: string;
  total_cost_minor?: string;
}

interface PartyDraft {
  kind: 'customers' | 'suppliers';
  name: string;
  /** The id of a party that is there already. */
  id?: string;
  action?: 'create' | 'update' | 'archive';
  contacts?: Contacts;
  changes?: Contacts & { name?: string };
  /** The party's revision when the instruction was prepared. If it has changed since, the instruction is reviewed again. */
  expected_revision?: string;
}

interface Contacts {
  phone?: string;
  email?: string;
  address?: string;
  credit_limit?: string;
  payment_terms_days?: string;
}

export const REPORT_ROUTES = [
  '/ledger?tab=tb',
  '/ledger?tab=pl',
  '/ledger?tab=bs',
  '/tax-and-cash',
  '/aging-reports',
  '/reports',
] as const;

/** A question that a report answers. */
export interface ReportDraft {
  report_route: (typeof REPORT_ROUTES)[number];
  report_filters?: { from?: string; to?: string; as_of?: string; type?: 'customer' | 'supplier' };
}

/** A question that one record answers: the ledger of a customer, supplier or account. */
export interface LedgerDraft {
  destination: { kind: string; id: string };
  balance?: { amount: string; currency: string };
}
