/*
 * Turns the open bill and its quote into two records: the draft that is posted as the sale, and
 * the receipt for the customer. Both take their lines from the bill's cart and their totals from
 * the same quote, so they agree only if the caller passes one quote to both. Nothing is assigned
 * to the bill here.
 */
import { WAY_NAMES } from '../../../../packages/accounting-core/ways-to-pay.ts';
import { addCalendarDays, fiscalTime } from '../../../services/fiscal-date.ts';
import type { CounterReceipt } from '../../../services/papers/shell-counter-receipt.ts';
import type { Quote } from '../../../services/values/shell-calc.ts';
import { DAYS_TO_PAY } from '../../../shared/days-to-pay.ts';
import type { SaleDraft } from '../../../shared/document-posting.ts';
import type { DocumentLine, Party } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';

declare module '../../../shared/document-posting.ts' {
  interface SaleDraft {
    roundingMinor?: string;
    /** The sale was rung up at the counter. */
    src?: 'pos';
  }
}

type SoldLine = Required<Pick<DocumentLine, 'c' | 'n' | 'q' | 'r' | 'k'>>;

/**
 * Gives one line for each cart line, in cart order, even where the item isn't found: its code then
 * stands in for the name. The receipt matches these lines to the quote's by position, so dropping
 * one would shift the amounts after it.
 */
function soldLines({ COUNTER_STATE: bill, item: find }: Shell): SoldLine[] {
  return bill.cart.map(({ c, q }) => {
    const item = find(c);
    return { c, n: item?.n ?? c, q, r: item?.p ?? '', k: item?.k ?? 0 };
  });
}

/** The sale that the open bill becomes, under the number of its receipt. Without a customer it is paid at once. */
export function saleOfBill(shell: Shell, no: string, quote: Quote, customer: Party | null): SaleDraft {
  const { S, COUNTER_STATE: bill } = shell;
  const items = bill.cart.flatMap(({ c }) => shell.item(c) ?? []);
  // The first item with the standard code sets the rate of the whole sale, and `mixed` tells
  // whether another item differs. With items at 18 and 0, the rate is 18 and `mixed` is true.
  // Without a standard item, `S.gst` is compared instead.
  const standard = items.find((item) => shell.taxOf(item).code === 'STD');
  // The rate that is set on this device may still wait for the server.
  const rate = standard ? shell.rateFor(standard) : S.gst;
  // Optional keys are left out rather than set to undefined. A customer whose `dd` is 0 keeps it,
  // as only a missing one falls back to DAYS_TO_PAY.
  return {
    ...(quote.calculationVersion && { calculationVersion: quote.calculationVersion }),
    no,
    ref: no,
    party: customer?.n ?? 'Walk-in',
    ...(customer?.c && { cust: customer.c }),
    dt: shell.isoToday(),
    due: customer ? addCalendarDays(shell.isoToday(), customer.dd ?? DAYS_TO_PAY) : shell.today(),
    amt: quote.total,
    tax: quote.tax,
    discountMinor: String(quote.discountMinor),
    roundingMinor: String(quote.roundingMinor),
    rate,
    mixed: items.some((item) => shell.rateFor(item) !== rate),
    res: 'sale',
    ln: soldLines(shell),
    src: 'pos',
    st: bill.pay === 'account' ? 'Open' : 'Paid',
    ...(bill.pay !== 'cash' && bill.pay !== 'account' && { way: bill.pay }),
    fresh: true,
  };
}

/** What the customer gets on paper. */
export function receiptOfBill(shell: Shell, no: string, quote: Quote, customer: Party | null): CounterReceipt {
  const { S, COUNTER_STATE: bill } = shell;
  const { sub, disc, tax, total, totalMinor } = quote;
  return {
    no,
    date: shell.isoToday(),
    time: fiscalTime(shell.platform.clock.now()),
    party: customer?.n ?? null,
    payName: bill.pay === 'account' ? 'On account' : WAY_NAMES[bill.pay],
    currency: S.cur,
    lines: soldLines(shell).map(({ c, n, q, r }, at) => {
      const item = shell.item(c);
      return {
        name: n,
        qty: String(q),
        // Older books hold prices with commas, or as numbers.
        rate: shell.majorOf(shell.toMinor(r) ?? 0),
        amount: quote.lines[at]?.subtotal ?? '',
        tax: quote.lines[at]?.taxMinor ?? 0n,
        percent: item && String(shell.rateFor(item)),
      };
    }),
    sub,
    disc,
    tax,
    total,
    totalMinor,
    cash: bill.pay !== 'account',
    tenderMinor: (bill.pay === 'cash' && shell.posTenderMinor()) || 0n,
  };
}
