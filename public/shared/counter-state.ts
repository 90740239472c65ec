import type { WayToPay } from '../../packages/accounting-core/ways-to-pay.ts';
import type { CounterSaleReview } from './events.ts';

/** An item on the bill. Price, name and tax are read from the item whenever the bill is priced. */
export interface CounterLine {
  /** Item code. */
  c: string;
  /** Exact quantity text. */
  q: string;
}

export interface HeldBill {
  cart: CounterLine[];
  cmode: 'walkin' | 'credit';
  /** Code of the credit customer. */
  cust: string | null;
  /** What comes by bank is taken under New Sale. */
  pay: Exclude<WayToPay, 'bank'> | 'account';
  bank: string;
  /** The discount as typed; 0 when there is none. */
  disc: string | 0;
  /** The device has kept this bill as a draft, as it couldn't sell it. Sold later under the same id, it is a draft no more. */
  draft?: { readonly id: string } | null;
}

/** What the counter knows between two taps. There is one such record for the life of the page. */
export interface CounterState extends HeldBill {
  /** The cash handed over, as typed. */
  tender: string | 0;
  /** The chosen category. */
  cat: string;
  /** The search text. */
  q: string;
  held: HeldBill[];
  /** A posted sale whose copy on this device isn't confirmed yet. While it is there, the bill must not change. */
  saleReview: CounterSaleReview | null;
  /** Why the last press of Complete Sale was refused, and for which bill. */
  blockedSale: BlockedSale | null;
}

export interface BlockedSale {
  /** The key of the bill, as `posCartKey` makes it. */
  cart: string;
  problem: { code: string; message: string; taxCode?: string | null; date?: string };
}

/** An empty bill for the next customer, who must not buy on the account of the last one. */
export const nextBill = (): Omit<HeldBill, 'bank'> & Pick<CounterState, 'tender' | 'q'> => ({
  cart: [],
  disc: 0,
  tender: 0,
  cmode: 'walkin',
  cust: null,
  pay: 'cash',
  draft: null,
  q: '',
});

/** Sets the customer of a bill. A customer with an account buys on it, unless cash was typed already. */
export function sellTo(bill: CounterState, customer: string | null): void {
  Object.assign(bill, { cmode: 'credit', cust: customer });
  if (!bill.tender) bill.pay = customer ? 'account' : 'cash';
}

export const emptyCounter = (): CounterState => ({
  ...nextBill(),
  saleReview: null,
  blockedSale: null,
  held: [],
  bank: '',
  cat: 'All',
});
