import type { SaleColumns } from '../../../packages/database/posting/sale-terms.ts';
import { isSignedDecimal } from '../../../packages/shared/exact-text.ts';
import { type Phrase, say } from '../../core/phrases.ts';
import { pageMoney } from '../../shared/money.ts';
import { type Check, fieldsOf, isIdentityText, isList, must, refuse } from '../answers/answer-reading.ts';
import { financialDate } from '../financial-summary.ts';
import { saleQuantity } from '../pos-cart-values.ts';
import type { PayableSale } from '../split-payment.ts';
import { savedTaxLabel, type TaxSnapshot } from '../tax-review-policy.ts';
import { type Buyer, buyerLines } from './buyer-lines.ts';
import { factsOf, type PaperFact, paperAmounts } from './paper-source.ts';
import { receiptBalanceExact, receivedOf } from './receipt-share.ts';
import { type TaxInPrices, taxByRate, taxedLine, taxInPrices, taxLabel, withRates } from './tax-in-prices.ts';

export type SaleDocumentKind = 'invoice' | 'receipt';

const TITLES = {
  invoice: ['Invoice', 'Void invoice'],
  receipt: ['Receipt', 'Void receipt'],
} as const;

/** What heads the papers of a sale. Nobody may take those of one that was taken back for valid ones. */
export const saleTitle = (kind: SaleDocumentKind, isVoid: boolean) => TITLES[kind][isVoid ? 1 : 0];

/** A sale as the server saved it, a draft of one, or what a till has just sold. Of fields for the same thing, the first present counts. */
export interface SavedSale extends PayableSale, Buyer {
  readonly invoice_no?: unknown;
  /** In words. */
  readonly payment_method?: unknown;
  /** What the customer got back of what he gave. */
  readonly change?: unknown;
  readonly due_date?: unknown;
  readonly customer_id?: unknown;
  readonly customer_name?: unknown;
  readonly items?: unknown;
  readonly subtotal_exact?: unknown;
  readonly subtotal?: unknown;
  readonly discount_exact?: unknown;
  readonly discount?: unknown;
  readonly tax_amount_exact?: unknown;
  readonly tax_amount?: unknown;
  /** The part of what is paid that returns and credits took off. */
  readonly credited_exact?: unknown;
  readonly tax_snapshot?: TaxSnapshot | null;
}

/** What all papers of a sale say alike. Amounts are the saved texts, never below zero. */
export interface SaleReading {
  /** The sale was taken back: nobody may take its papers for valid ones. */
  readonly isVoid: boolean;
  /** Where the customer is, and his tax number: he needs them on an invoice to claim the tax. */
  readonly partyLines: readonly string[];
  readonly facts: readonly PaperFact[];
  readonly words: TaxInPrices;
  /** How it was taxed, in the person's language. */
  readonly taxStatus: string;
  readonly lines: readonly SaleDocumentLine[];
  readonly subtotal: string;
  readonly discount: string;
  /** The tax, apart for each rate. */
  readonly taxes: readonly { readonly percent: string | undefined; readonly amount: string }[];
  readonly total: string;
  readonly paid: string;
  /** What went back of it over the counter; empty for most sales, as is the next. */
  readonly change: string;
  /** What returns and credits took off. */
  readonly credited: string;
  readonly balance: string;
}

export interface SaleDocumentLine {
  /** With its rate of tax, where the sale has several. */
  readonly name: string;
  readonly qty: string;
  /** Without zeros at the end. */
  readonly shownQty: string;
  readonly rate: string;
  readonly amount: string;
}

/** What stands below the lines. */
export interface SaleSum {
  readonly of: 'subtotal' | 'discount' | 'tax' | 'total' | 'paid' | 'change' | 'credited' | 'balance';
  readonly label: Phrase;
  readonly amount: string;
}

/** How a paper reads what it shows, and refuses in its own words what it can't. */
export interface SaleChecks {
  readonly minor: Check<bigint>;
  readonly name: Check<string>;
  /** As people read it. */
  readonly quantity: Check<string>;
}

/** Reads a sale for any of its papers. */
export function readSale(sale: SavedSale, kind: SaleDocumentKind, { minor, name, quantity }: SaleChecks): SaleReading {
  const exact = (value: unknown) => {
    minor(value);
    return String(value);
  };
  const lines = (isList(sale.items) ? sale.items : []).map(fieldsOf).map((item) => {
    const qty = item.qty_exact ?? item.qty;
    return {
      name: name(item.product_name || item.service_name || item.name),
      qty: String(qty),
      shownQty: quantity(qty),
      rate: exact(item.rate_exact ?? item.unit_price ?? item.rate ?? item.price),
      amount: exact(item.amount_exact ?? item.line_total ?? item.amount),
      ...taxedLine(item, minor),
    };
  });
  const names = withRates(lines);
  const subtotal = exact(sale.subtotal_exact ?? sale.subtotal);
  const tax = exact(sale.tax_amount_exact ?? sale.tax_amount);
  const write = (part: bigint) => pageMoney().format(part, String(sale.currency), financialDate(sale.sale_date));
  const { paid, credited = '', change = '' } = receivedOf(sale);
  return {
    isVoid: sale.status === 'void',
    partyLines: kind === 'invoice' ? buyerLines(sale) : [],
    facts: factsOf(sale, {
      due_date: kind === 'invoice' ? 'Due:' : undefined,
      notes: undefined,
      warehouse_id: undefined,
    } satisfies SaleColumns<'id' | 'currency' | 'saleDate' | 'customerId' | 'discountMinor' | 'taxMinor'>),
    words: taxInPrices(
      lines.map(({ amount }) => minor(amount)),
      minor(subtotal),
      minor(tax),
    ),
    taxStatus: savedTaxLabel(sale.tax_snapshot).split(' · ').map(say).join(' · '),
    lines: lines.map(({ qty, shownQty, rate, amount }, at) => ({ name: names[at] ?? '', qty, shownQty, rate, amount })),
    subtotal,
    discount: exact(sale.discount_exact ?? sale.discount),
    taxes: taxByRate(lines, minor(tax)).map(({ percent, tax: part }) => ({
      percent,
      amount: percent ? write(part) : tax,
    })),
    total: exact(sale.total_exact),
    paid: exact(paid),
    change: change && exact(change),
    credited: credited && exact(credited),
    balance: receiptBalanceExact(sale),
  };
}

/** What the view of an invoice shows, the same as its papers. Saved figures that aren't exact are refused. */
export function canonicalSaleDisplay(sale: SavedSale): SaleReading {
  const { currency, items } = sale;
  const day = financialDate(sale.sale_date);
  if (!isList(items) || !isIdentityText(currency) || !day) refuse('Complete invoice details are unavailable');
  if (items.length === 0) refuse('Invoice lines are unavailable');
  const exactText = must(isSignedDecimal, 'Exact invoice line values are unavailable');
  const { minor } = paperAmounts(currency, day, 'Invoice totals are unavailable');
  return readSale(sale, 'invoice', {
    minor: (value) => minor(exactText(value)),
    name: must(isIdentityText, 'Invoice line name is unavailable'),
    quantity: (value) => saleQuantity(exactText(value)),
  });
}

/** What the lines come to, as papers list it. */
export const saleSums = ({ isVoid, words, taxes, ...sale }: SaleReading): SaleSum[] => [
  { of: 'subtotal', label: `${words.subtotal}:`, amount: sale.subtotal },
  ...(/[1-9]/.test(sale.discount)
    ? [{ of: 'discount', label: 'Discount:', amount: `-${sale.discount}` } as const]
    : []),
  ...taxes.map(({ percent, amount }) => ({ of: 'tax', label: taxLabel(percent), amount }) as const),
  { of: 'total', label: 'TOTAL:', amount: sale.total },
  { of: 'paid', label: 'Paid:', amount: sale.paid },
  ...(sale.change ? [{ of: 'change', label: 'Change:', amount: sale.change } as const] : []),
  ...(sale.credited ? [{ of: 'credited', label: 'Returns and credits:', amount: sale.credited } as const] : []),
  // Nobody owes what was taken back.
  ...(isVoid ? [] : [{ of: 'balance', label: 'Balance due:', amount: sale.balance } as const]),
];
