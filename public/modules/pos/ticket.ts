import { taxRulesOn } from '../../../packages/accounting-core/tax-review.ts';
import type { TenderMethod } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { SaleColumns } from '../../../packages/database/posting/sale-terms.ts';
import { CodedError } from '../../../packages/shared/coded-error.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { say } from '../../core/phrases.ts';
import { decimalString, isPositiveDecimal, quantityString } from '../../services/exact-input.ts';
import { exactSaleBreakdown, type SaleBreakdown, type TaxContext } from '../../services/exact-sale-total.ts';
import { amountMinor, sumAmounts, summaryCurrency } from '../../services/financial-summary.ts';
import {
  cartPaymentAmount,
  cartQuantity,
  cartTenderProblem,
  saleLineTotal,
  saleQuantity,
  saleTaxPercent,
} from '../../services/pos-cart-values.ts';
import type { ReviewedRequest, ReviewIntent } from '../../services/reviews/held-submission.ts';
import {
  isUntaxed,
  lineTaxCode,
  percentToPpm,
  problemPhrase,
  type SaleTaxTerms,
  saleTaxTerms,
  serviceTaxCode,
  taxLocationOn,
  taxReviewProblem,
} from '../../services/tax-review-policy.ts';
import { NO_ZERO_RATE } from '../../services/taxes/shell-tax-state.ts';
import { OTHER_RATE, OTHER_RATE_CODE } from '../../shared/other-tax-rate.ts';

/** What stands on a bill. Figures are texts, as the server has them and as they were typed. */
interface BillLine {
  readonly name: string;
  readonly unit: string;
  /** All there is of the item; absent where nobody counts it. */
  stock?: string | undefined;
  /** So much comes back with the sale in whose place this one is entered. */
  back?: string | undefined;
  unit_price: string;
  readonly zero_rated: boolean;
  qty: string;
  /** Tells it from another line with the same item, which has another price. */
  readonly twin?: string | undefined;
}

export interface PosCartLine extends BillLine {
  readonly product_id: string;
  /** Taxed at a rate that the till doesn't know. */
  readonly has_other_rate?: boolean | undefined;
  /** It never lies in any stock. */
  readonly is_non_stock?: boolean | undefined;
}

export interface ServiceCartLine extends BillLine {
  readonly service_id: string;
  readonly non_taxable: boolean;
}

export type CartLine = PosCartLine | ServiceCartLine;

export const isService = (line: CartLine): line is ServiceCartLine => 'service_id' in line;
export const soldId = (line: CartLine): string => (isService(line) ? line.service_id : line.product_id);
export const lineId = (line: CartLine): string => soldId(line) + (line.twin ?? '');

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
  readonly cart: readonly TaxedLine[];
}

/** `tax_code` where it isn't taxed as the rest of the bill. */
type TaxedLine = CartLine & { readonly tax_code?: string | undefined };

/** A part of what the customer pays, and the account that it goes to. */
export interface NamedReceipt {
  payment_method: string;
  cash_account_id: string;
  amount: string;
}

/** The bill as it stands in the page's fields. */
export interface OpenTicket {
  readonly cart: readonly CartLine[];
  readonly date: string;
  /** Empty for none. Without it, what was agreed with the customer decides. */
  readonly dueDate?: string | undefined;
  readonly customerId: string;
  readonly discount: string;
  readonly method: TenderMethod;
  /** "0" for a sale on credit. */
  readonly tender: string;
  readonly tax: TaxReads;
  /** As the person chose them; without them the products and the rules of the day decide. */
  readonly treatment?: string;
  readonly percent?: string;
  /** Where the goods lie; the main place when there is none. */
  readonly placeId?: string;
  readonly receipts?: readonly NamedReceipt[];
  readonly notes: string;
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
  /** What stood in the fields. */
  readonly ticket: OpenTicket;
}

/** The kept ticket: until its outcome is known it can only be sent again as it is. */
export type PosSaleIntent = ReviewIntent<PosSale>;

export function readTaxRules(rates: unknown, location: unknown, hasOwnCalculator: boolean | undefined): TaxRules {
  const { history, sale_calculation_version: version } = isRecord(location) ? location : {};
  if (!Array.isArray(rates) || !Array.isArray(history))
    throw new Error('The taxes aren’t set up yet. The owner does it under Settings');
  return { rates, locations: history, calculatesDocuments: hasOwnCalculator ?? version === 2 };
}

/** False where the shop isn't registered. While nobody knows, it may be. */
export const chargesTax = (tax: OpenTicket['tax'], day: string): boolean =>
  !tax || tax instanceof Error || !isUntaxed(taxLocationOn(tax.locations, day));

/** The reviewed tax rules of the day, or the reason why this bill can't be taxed. */
export function posTax({ cart, date, discount, tax, treatment, percent: typed }: OpenTicket): PosTaxTerms {
  if (cart.length === 0) return { percent: '0', terms: { tax_code: 'STD', tax_rate_ppm: 0, mixed: false }, cart };
  if (tax instanceof Error) {
    throw new Error(tax.message || 'Tax rules could not be read. Connect and reopen the till; the bill is kept.');
  }
  if (!tax) throw new Error('Reading the tax rate…');

  const { rates, locations, calculatesDocuments } = tax;
  const isUnregistered = isUntaxed(taxLocationOn(locations, date));
  const selection = treatment ?? (isUnregistered ? 'not_registered' : 'auto');
  const serviceCode = selection === 'auto' || selection === 'standard' ? serviceTaxCode(rates, date) : null;
  const coded = cart.map((line) => ({
    ...line,
    zero_rated: selection === 'auto' && line.zero_rated,
    tax_code: serviceCode && isService(line) && !line.non_taxable ? serviceCode : undefined,
  }));
  // Only asked for where a line needs it: a business that sells only services, or nothing that is taxed, may have no standard rate.
  const isStandard = !isUnregistered && coded.some((line) => lineTaxCode(line) === 'STD');
  const percent = typed ?? (isStandard ? saleTaxPercent(rates, date) : '0');
  const terms = saleTaxTerms(selection, coded, locations, date, percentToPpm(percent));
  const codes = terms.mixed ? [...new Set(coded.map((line) => lineTaxCode(line)))] : [terms.tax_code];
  const unrated = taxRulesOn(rates, 'ZERO', date).length === 0 && coded.find((line) => lineTaxCode(line) === 'ZERO');
  if (unrated && codes.includes('ZERO')) throw new Error(say([NO_ZERO_RATE, { name: unrated.name }]));
  const expected = { ZERO: 0, EXEMPT: 0, OUTSIDE_SCOPE: 0, STD: terms.tax_rate_ppm };
  const other = terms.tax_rate_ppm > 0 && coded.find((line) => 'has_other_rate' in line && line.has_other_rate);
  if (other) throw new CodedError(OTHER_RATE_CODE, say([OTHER_RATE, { name: other.name }]));
  const problem = taxReviewProblem(locations, rates, date, codes, expected);
  if (problem) throw new CodedError(problem.code, say(problemPhrase(problem)));

  const needsCalculator =
    (terms.mixed && isPositiveDecimal(discount)) ||
    codes.some((code) => taxRulesOn(rates, code, date).some(({ mode }) => mode === 'inclusive'));
  if (needsCalculator && !calculatesDocuments) {
    throw new Error('The server is too old for this tax and discount. Update it first. The bill is kept.');
  }
  return {
    percent,
    terms,
    taxContext: { rates, locations, taxCode: terms.tax_code },
    cart: terms.mixed ? coded : cart.map((line) => ({ ...line, zero_rated: false })),
  };
}

/** What the bill comes to, or the reason why nobody can say. */
export function ticketFigures(ticket: OpenTicket): SaleBreakdown {
  const { cart, date, discount, tender } = ticket;
  if (!date) throw new Error('Choose the sale date');
  if (ticket.dueDate && ticket.dueDate < date) throw new Error("The due date can't be before the date.");
  const currency = summaryCurrency();
  for (const line of cart) {
    lineQuantity(line);
    // Whoever empties the field is about to type another one, and gives nothing away.
    if (line.unit_price === '') throw new Error(say(['Enter the rate for {name}.', { name: line.name }]));
  }
  const { percent, taxContext, cart: taxed } = posTax(ticket);
  if (percent === '' && taxed.some((line) => lineTaxCode(line) === 'STD'))
    throw new Error('Enter the applicable tax percentage');
  const figures = exactSaleBreakdown(taxed, {
    discount,
    taxPercent: percent,
    received: tender,
    currency,
    asOf: date,
    taxContext,
  });
  checkReceipts(ticket, figures);
  return figures;
}

/** What the named receipts come to; empty text as long as one of them has no amount. */
export function receiptsTotal(receipts: readonly NamedReceipt[], currency: string, day: string): string {
  const isWhole = ({ amount, cash_account_id: source }: NamedReceipt) => source !== '' && isPositiveDecimal(amount);
  try {
    return receipts.every(isWhole)
      ? sumAmounts(
          receipts.map(({ amount }) => amount),
          currency,
          day,
        )
      : '';
  } catch {
    return '';
  }
}

function checkReceipts({ receipts = [], date }: OpenTicket, { total, currency }: SaleBreakdown): void {
  if (receipts.length === 0) return;
  const paid = receiptsTotal(receipts, currency, date);
  if (!paid) throw new Error('Give each payment its amount and its account.');
  if (amountMinor(paid, currency, date) > amountMinor(total, currency, date)) {
    throw new Error('The payments are more than the invoice. Correct their amounts.');
  }
}

/** Fails for a quantity that can't be sold. */
export const lineQuantity = ({ qty, stock }: CartLine): string =>
  stock === undefined ? saleQuantity(qty) : cartQuantity(qty, stock);

export const lineTotal = (line: CartLine, day: string): string =>
  saleLineTotal(line.unit_price, lineQuantity(line), summaryCurrency() ?? '', day);

/** Why the bill can't be completed with what was paid, or empty text. */
export const tenderProblem = (
  { tender, method, customerId, date: asOf }: OpenTicket,
  { total, currency }: SaleBreakdown,
): string => cartTenderProblem({ total, tender, method, customerId, currency, asOf });

/** The request that posts the bill under this id, with what the cashier saw. */
export function saleOf(ticket: OpenTicket, preview: SaleBreakdown, id: string): PosSale {
  const { date, dueDate, customerId, method, tender, tax, placeId, receipts = [], notes } = ticket;
  const { terms, cart, taxContext } = posTax(ticket);
  const { tax_code, tax_rate_ppm, mixed } = terms;
  const hasVersion2 = tax !== null && 'calculatesDocuments' in tax && tax.calculatesDocuments;
  /** Whether the prices were told with their tax in them: by another rule the sale would come to something else. */
  const modeOf = (code: string) => {
    const rule = hasVersion2 ? taxRulesOn(taxContext?.rates, code, date)[0] : undefined;
    return rule && { price_mode: rule.mode };
  };
  const taxOf = (line: TaxedLine) => {
    const code = lineTaxCode(line);
    return { ...(code === 'STD' ? { tax_rate_ppm } : { tax_code: code }), ...modeOf(code) };
  };
  const termsOf = (line: TaxedLine) => ({
    qty: quantityString(line.qty),
    unit_price: decimalString(line.unit_price),
    ...(mixed && taxOf(line)),
  });
  const services = cart.filter(isService);
  return {
    path: '/sales',
    body: {
      ...(hasVersion2 && { calculation_version: 2 }),
      id,
      currency: preview.currency,
      customer_id: customerId || null,
      ...(placeId && { warehouse_id: placeId }),
      sale_date: date,
      due_date: dueDate || null,
      items: cart.flatMap((line) => (isService(line) ? [] : [{ product_id: line.product_id, ...termsOf(line) }])),
      ...(services.length > 0 && {
        service_items: services.map((line) => ({ service_id: line.service_id, ...termsOf(line) })),
      }),
      discount: decimalString(ticket.discount),
      ...(!mixed && { tax_rate_ppm, tax_code, ...modeOf(tax_code) }),
      payment_method: method,
      amount_received: cartPaymentAmount(preview.total, tender, method, preview.currency, date),
      ...(receipts.length > 0 && { payment_splits: structuredClone(receipts) }),
      notes,
    } satisfies SaleColumns<'warehouseId' | 'discountMinor' | 'taxMinor'>,
    preview,
    ticket: { ...ticket, cart: structuredClone(ticket.cart), tax: null },
  };
}
