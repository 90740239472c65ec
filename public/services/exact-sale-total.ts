import {
  lineTaxCode,
  percentToPpm,
  ratePpm,
  type TaxLocationRow,
  type TaxRateRow,
  taxReviewProblem,
  taxRulesOn,
} from '../../packages/accounting-core/tax-review.ts';
import { CodedError } from '../../packages/shared/coded-error.ts';
import { sum } from '../../packages/shared/decimal.ts';
import { decimalUnits, isDecimal } from '../../packages/shared/exact-text.ts';
import { say } from '../core/phrases.ts';
import type { ExactMoney } from '../shared/money.ts';
import { amountExample, currencyDecimals, typedNumber } from './exact-input.ts';
import { fiscalToday } from './fiscal-date.ts';
import { problemPhrase } from './tax-review-policy.ts';

/** A line as the sale forms hold it: texts as typed. */
export interface SaleLine {
  unit_price: string;
  qty: string | number;
  zero_rated?: boolean | null | undefined;
  /** The code of a line that isn't taxed as the rest of the sale. */
  tax_code?: string | null | undefined;
}

/** The business's reviewed tax rules. With them, a sale shows exactly what will be posted. */
export interface TaxContext {
  rates: readonly TaxRateRow[];
  locations: readonly TaxLocationRow[];
  /** The code of the sale: "STD" when absent. */
  taxCode?: string | undefined;
}

export interface SaleTerms {
  discount?: string | undefined;
  taxPercent?: string | undefined;
  received?: string | undefined;
  /** The business's own currency when absent. */
  currency?: string | undefined;
  asOf?: string | undefined;
  taxContext?: TaxContext | null | undefined;
}

/** Amounts as text. Prices may have their tax in them: then the subtotal is less than the lines add up to. */
export interface SaleBreakdown {
  subtotal: string;
  discount: string;
  tax: string;
  total: string;
  /** What is still to be paid, never below zero. */
  due: string;
  currency: string;
}

/** The figures of a sale before it is saved, or the reason why there are none. */
export function exactSaleBreakdown(lines: readonly SaleLine[], terms: SaleTerms = {}): SaleBreakdown {
  const { asOf, taxContext } = terms;
  const money = saleMoney();
  const currency = terms.currency || money.functionalCurrency();
  if (!currency) throw new CodedError('OFFLINE_FUNCTIONAL_CURRENCY_MISSING', 'Functional currency is unavailable');
  const exponent = money.currencyExponent(currency, asOf);

  const typedMinor = (field: string, value: string | undefined) => {
    const text = typedNumber(value) || '0';
    if (!isDecimal(text)) throw new Error(`${field} must be a number such as ${amountExample(exponent)}`);
    if (decimalUnits(text, exponent) === undefined)
      throw new Error(`${field}: ${currencyDecimals(currency, exponent)}`);
    return money.toMinorExact(text, currency, asOf);
  };

  const priced = lines.map((line) => {
    const price = typedMinor('Rate', line.unit_price);
    return { ...line, price, amount: money.timesQtyExact(price, line.qty) };
  });
  const discount = typedMinor('Discount', terms.discount);
  const { subtotal, tax, total } = saleFigures(money, priced, discount, terms.taxPercent, taxContext, asOf);
  const received = typedMinor('Amount received', terms.received);

  const write = (minor: bigint) => money.format(minor, currency, asOf);
  return {
    subtotal: write(subtotal),
    discount: write(discount),
    tax: write(tax),
    total: write(total),
    due: write(received < total ? total - received : 0n),
    currency,
  };
}

/**
 * The total alone. Without a tax context, extra decimals are rounded instead of refused.
 * For other pages and the phone application: nothing here calls it.
 */
export function exactSaleTotal(
  lines: readonly SaleLine[],
  discount = '0',
  taxPercent = '0',
  currency?: string,
  asOf?: string,
  taxContext?: TaxContext | null,
): string {
  if (taxContext) return exactSaleBreakdown(lines, { discount, taxPercent, currency, asOf, taxContext }).total;
  const money = saleMoney();
  const priced = lines.map((line) => {
    const price = money.toMinorExact(line.unit_price, currency, asOf);
    return { ...line, price, amount: money.timesQtyExact(price, line.qty) };
  });
  const { total } = saleFigures(money, priced, money.toMinorExact(discount.trim() || '0', currency, asOf), taxPercent);
  return money.format(total, currency, asOf);
}

/**
 * The tax of a sale whose reviewed rules aren't known: rounded once on the whole net amount, or line by line as soon as
 * one of them is zero-rated.
 */
export function exactSaleTax(
  money: Pick<ExactMoney, 'pctExact'>,
  lines: readonly SaleLine[],
  lineAmounts: readonly bigint[],
  net: bigint,
  discount: bigint,
  taxPercent: string,
): bigint {
  if (!lines.some((line) => line.zero_rated)) return money.pctExact(net, taxPercent);
  if (discount > 0n) {
    throw new Error(
      'A discount cannot be split between zero-rated and standard items. Remove the discount, or sell the zero-rated items on their own sale.',
    );
  }
  return sum(lineAmounts.map((amount, at) => (lines[at]?.zero_rated ? 0n : money.pctExact(amount, taxPercent))));
}

interface PricedLine extends SaleLine {
  price: bigint;
  amount: bigint;
}

interface Figures {
  subtotal: bigint;
  tax: bigint;
  total: bigint;
}

function saleFigures(
  money: ExactMoney,
  lines: readonly PricedLine[],
  discount: bigint,
  taxPercent?: string,
  taxContext?: TaxContext | null,
  asOf?: string,
): Figures {
  const amounts = lines.map((line) => line.amount);
  const subtotal = sum(amounts);
  if (discount < 0n || discount > subtotal) throw new Error('Discount exceeds the sale subtotal');
  const percent = taxPercent?.trim() || '0';
  if (!isDecimal(percent)) throw new Error('Invalid tax percentage');
  if (taxContext && lines.length > 0) {
    return reviewedFigures(lines, discount, percent, taxContext, asOf ?? fiscalToday());
  }
  const net = subtotal - discount;
  const tax = exactSaleTax(money, lines, amounts, net, discount, percent);
  return { subtotal, tax, total: net + tax };
}

/** Prices the sale as the engine will post it, by the reviewed rules of the day. */
function reviewedFigures(
  lines: readonly PricedLine[],
  discountMinor: bigint,
  taxPercent: string,
  { rates, locations, taxCode = 'STD' }: TaxContext,
  day: string,
): Figures {
  const calculate = globalThis.ZarlenV6OfflineEngine?.calculateSaleDocument;
  if (!calculate) {
    throw new Error('The configured sale calculator is unavailable. Reload the current application.');
  }
  const ruleOf = (code: string) => {
    const [rule, ...others] = taxRulesOn(rates, code, day);
    if (!rule || others.length > 0) {
      throw new Error(`Synchronize the unique reviewed ${code} tax rule for this date.`);
    }
    return { taxRatePpm: ratePpm(rule), priceMode: rule.mode };
  };

  const isPerLine = lines.some((line) => line.zero_rated || line.tax_code);
  const codes = isPerLine ? lines.map((line) => lineTaxCode(line, taxCode)) : [taxCode];
  // A sale of services alone needs no rule for goods, and the business may have none.
  const saleRule = codes.includes(taxCode) ? ruleOf(taxCode) : undefined;
  if (saleRule && saleRule.taxRatePpm !== BigInt(percentToPpm(taxPercent))) {
    throw new Error('The reviewed tax rate differs from this invoice. Refresh or correct the tax percentage.');
  }
  const problem = taxReviewProblem(locations, rates, day, codes);
  if (problem) throw new Error(say(problemPhrase(problem)));

  const { subtotalMinor, taxMinor, totalMinor } = calculate({
    discountMinor,
    ...(!isPerLine && saleRule),
    lines: lines.map((line) => ({
      quantity: String(line.qty),
      unitPriceMinor: line.price,
      ...(isPerLine && ruleOf(lineTaxCode(line, taxCode))),
    })),
  });
  return { subtotal: subtotalMinor, tax: taxMinor, total: totalMinor };
}

function saleMoney(): ExactMoney {
  const money = globalThis.Money;
  if (!money) throw new CodedError('OFFLINE_MONEY_AUTHORITY_MISSING', 'Exact money engine is unavailable');
  return money;
}
