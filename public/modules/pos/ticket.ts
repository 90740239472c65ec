import { taxRulesOn } from '../../../packages/accounting-core/tax-review.ts';
import { CodedError } from '../../../packages/shared/coded-error.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { decimalString, quantityString } from '../../services/exact-input.ts';
import { exactSaleBreakdown, type SaleBreakdown, type TaxContext } from '../../services/exact-sale-total.ts';
import { amountMinor, summaryCurrency } from '../../services/financial-summary.ts';
import {
  cartLineTotal,
  cartPaymentAmount,
  cartTenderProblem,
  saleTaxPercent,
  type TenderMethod,
} from '../../services/pos-cart-values.ts';
import type { ReviewedRequest, ReviewIntent } from '../../services/reviews/held-submission.ts';
import {
  percentToPpm,
  type SaleTaxTerms,
  saleTaxTerms,
  taxLocationOn,
  taxReviewProblem,
} from '../../services/tax-review-policy.ts';

/** A product on the bill. Figures are texts, as the server has them and as the cashier typed the quantity. */
export interface PosCartLine {
  readonly product_id: string;
  readonly name: string;
  readonly unit: string;
  /** All there is of it. */
  readonly stock: string;
  readonly unit_price: string;
  readonly zero_rated: boolean;
  qty: string;
}

/** The business's tax rules as the server answered them. */
export interface TaxRules extends Pick<TaxContext, 'rates' | 'locations'> {
  /** Discounts over differently taxed lines, and prices with their tax in them, can be posted. */
  readonly calculatesDocuments: boolean;
}

/** Null until the server has answered; an error when there is no use in waiting. */
export type TaxReads = TaxRules | Error | null;

/** How the bill is taxed on its day. */
export interface PosTaxTerms {
  readonly percent: string;
  readonly terms: Pick<SaleTaxTerms, 'tax_code' | 'tax_rate_ppm' | 'mixed'>;
  readonly taxContext?: TaxContext;
  readonly cart: readonly PosCartLine[];
}

/** The bill as it stands in the page's fields. */
export interface OpenTicket {
  readonly cart: readonly PosCartLine[];
  readonly date: string;
  readonly dueDate: string;
  readonly customerId: string;
  readonly discount: string;
  readonly method: TenderMethod;
  /** "0" for a sale on credit. */
  readonly tender: string;
  readonly tax: TaxReads;
}

/** A sale as the till sends it. */
export interface SaleBody extends Readonly<Record<string, unknown>> {
  readonly id: string;
  readonly customer_id: string | null;
  readonly sale_date: string;
  readonly due_date: string | null;
  readonly discount: string;
  readonly amount_received: string;
}

export interface PosSale extends ReviewedRequest {
  readonly body: SaleBody;
  /** The figures that the cashier saw. */
  readonly preview: SaleBreakdown;
  readonly cart: readonly PosCartLine[];
  readonly payment: TenderMethod;
  readonly tender: string;
}

/** The kept ticket: until its outcome is known it can only be sent again as it is. */
export type PosSaleIntent = ReviewIntent<PosSale>;

export function readTaxRules(rates: unknown, location: unknown, hasOwnCalculator: boolean | undefined): TaxRules {
  const { history, sale_calculation_version: version } = isRecord(location) ? location : {};
  if (!Array.isArray(rates) || !Array.isArray(history)) throw new Error('Tax configuration is incomplete');
  return { rates, locations: history, calculatesDocuments: hasOwnCalculator ?? version === 2 };
}

/** The reviewed tax rule of the day, or the reason why this bill can't be taxed. */
export function posTax({ cart, date, discount, tax }: OpenTicket): PosTaxTerms {
  if (cart.length === 0) return { percent: '0', terms: { tax_code: 'STD', tax_rate_ppm: 0, mixed: false }, cart };
  if (tax instanceof Error) {
    throw new Error(tax.message || 'Tax rules could not be read. Connect and reopen the till; the bill is kept.');
  }
  if (!tax) throw new Error('Reading the reviewed tax rate…');

  const { rates, locations, calculatesDocuments } = tax;
  const isUnregistered = taxLocationOn(locations, date)?.registration_status === 'not_registered';
  const percent = isUnregistered ? '0' : saleTaxPercent(rates, date);
  const selection = isUnregistered ? 'not_registered' : 'auto';
  const terms = saleTaxTerms(selection, cart, locations, date, percentToPpm(percent));
  const codes = terms.mixed ? [...new Set(cart.map((line) => (line.zero_rated ? 'ZERO' : 'STD')))] : [terms.tax_code];
  const problem = taxReviewProblem(locations, rates, date, codes, { STD: terms.tax_rate_ppm, ZERO: 0 });
  if (problem) throw new CodedError(problem.code, problem.message);

  const needsCalculator =
    (terms.mixed && amountMinor(discount || '0', summaryCurrency(), date) > 0n) ||
    codes.some((code) => taxRulesOn(rates, code, date).some(({ mode }) => mode === 'inclusive'));
  if (needsCalculator && !calculatesDocuments) {
    throw new Error(
      'Update the accounts server before posting these configured tax and discount terms. The bill is kept.',
    );
  }
  return {
    percent,
    terms,
    taxContext: { rates, locations, taxCode: terms.tax_code },
    cart: cart.map((line) => ({ ...line, zero_rated: terms.mixed && line.zero_rated })),
  };
}

/** What the bill comes to, or the reason why nobody can say. */
export function ticketFigures(ticket: OpenTicket): SaleBreakdown {
  const { cart, date, discount, tender } = ticket;
  if (!date) throw new Error('Choose the sale date');
  const currency = summaryCurrency();
  for (const { unit_price, qty, stock } of cart) cartLineTotal(unit_price, qty, stock, currency ?? '', date);
  const { percent, taxContext, cart: taxed } = posTax(ticket);
  return exactSaleBreakdown(taxed, {
    discount,
    taxPercent: percent,
    received: tender,
    currency,
    asOf: date,
    taxContext,
  });
}

/** Why the bill can't be completed with what was paid, or empty text. */
export const tenderProblem = (
  { tender, method, customerId, date: asOf }: OpenTicket,
  { total, currency }: SaleBreakdown,
): string => cartTenderProblem({ total, tender, method, customerId, currency, asOf });

/** The request that posts the bill under this id, with what the cashier saw. */
export function saleOf(ticket: OpenTicket, preview: SaleBreakdown, id: string): PosSale {
  const { cart, date, dueDate, customerId, method, tender, tax } = ticket;
  const { terms, cart: taxed } = posTax(ticket);
  const { tax_code, tax_rate_ppm, mixed } = terms;
  const taxOf = ({ zero_rated }: PosCartLine) => (zero_rated ? { tax_code: 'ZERO' } : { tax_rate_ppm });
  const hasVersion2 = tax !== null && 'calculatesDocuments' in tax && tax.calculatesDocuments;
  return {
    path: '/sales',
    body: {
      ...(hasVersion2 && { calculation_version: 2 }),
      id,
      currency: preview.currency,
      customer_id: customerId || null,
      sale_date: date,
      due_date: (method === 'Credit' && dueDate) || null,
      items: taxed.map((line) => ({
        product_id: line.product_id,
        qty: quantityString(line.qty),
        unit_price: decimalString(line.unit_price),
        ...(mixed && taxOf(line)),
      })),
      discount: decimalString(ticket.discount),
      ...(!mixed && { tax_rate_ppm, tax_code }),
      payment_method: method,
      amount_received: cartPaymentAmount(preview.total, tender, method, preview.currency, date),
      notes: 'POS',
    },
    preview,
    cart: structuredClone(cart),
    payment: method,
    tender,
  };
}
