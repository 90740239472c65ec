import {
  calculatePurchaseLine,
  type PriceMode,
  type PurchaseLineTotals,
} from '../../../packages/accounting-core/calculators/purchase-line.ts';
import { type Rows, type TaxRateRow, taxRulesOn } from '../../../packages/accounting-core/tax-review.ts';
import { isDecimal, percentUnits } from '../../../packages/shared/exact-text.ts';
import type { LineColumn } from '../../components/line-editor.ts';
import { say } from '../../core/phrases.ts';
import type { SearchedChoice } from '../../services/dialogs/narrow-choices.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import { saleQuantity, taxRatePercent } from '../../services/pos-cart-values.ts';

/** A line of a bill or an invoice that is written against an account. Texts as typed. */
export interface TradeLine {
  description: string;
  quantity: string;
  unit_price: string;
  discount_percent: string;
  tax_percent: string;
  tax_code: string;
  price_mode: PriceMode;
  account_id: string;
}

/** What of a line makes its price. */
type PricedLine = Omit<TradeLine, 'description' | 'tax_code' | 'account_id'>;

/** By what the lines are priced while somebody types. */
export interface Pricing {
  readonly currency: string;
  readonly day: string;
  /** Reads a typed amount, and refuses it in the words of its document. */
  money(text: string, currency: string, day: string): string;
}

/** Further lines than these are refused. */
export const MOST_LINES = 100;

/** What the line comes to, by the same calculator as on the server. */
export const priceLine = (line: PricedLine, { currency, day, money }: Pricing): PurchaseLineTotals =>
  calculatePurchaseLine({
    quantity: saleQuantity(line.quantity),
    unitPriceMinor: amountMinor(money(line.unit_price, currency, day), currency, day),
    discountBps: typedPercent(line.discount_percent, DISCOUNT_DECIMALS),
    taxRatePpm: typedPercent(line.tax_percent, TAX_DECIMALS),
    priceMode: line.price_mode,
  });

/** What the lines come to together, each rounded by itself. */
export function priceLines(lines: readonly PricedLine[], pricing: Pricing) {
  const priced = lines.map((line) => priceLine(line, pricing));
  const total = (figure: 'taxableMinor' | 'discountMinor' | 'taxMinor' | 'totalMinor') =>
    priced.reduce((sum, line) => sum + line[figure], 0n);
  return {
    taxableMinor: total('taxableMinor'),
    discountMinor: total('discountMinor'),
    taxMinor: total('taxMinor'),
    totalMinor: total('totalMinor'),
  };
}

const DISCOUNT_DECIMALS = 2;
const TAX_DECIMALS = 4;

/** In units of the last decimal: hundredths of a per cent, or parts per million. */
function typedPercent(text: string, decimals: number): bigint {
  const units = percentUnits(text.trim(), decimals);
  if (units !== undefined) return units;
  const isTooMuch = isDecimal(text.trim()) && Number(text) > 100;
  if (isTooMuch) throw new Error('Percentage must be between 0 and 100');
  throw new Error(say(['Enter a percentage with up to {count} decimal places', { count: decimals }]));
}

export const PRICE_MODES = [
  ['exclusive', 'No · add tax'],
  ['inclusive', 'Yes · tax included'],
] as const;

/** The columns that both documents have, for whoever puts them in order. `accounts` are as `offered` gives them. */
export const tradeColumns = (pricing: () => Pricing, accounts: readonly SearchedChoice[]) =>
  ({
    description: {
      label: 'Description',
      field: 'description',
      isText: true,
      check({ description }) {
        if (!description.trim()) throw new Error('Describe this line');
      },
    },
    quantity: { label: 'Quantity', field: 'quantity', check: ({ quantity }) => saleQuantity(quantity) },
    price: {
      label: 'Quoted unit price',
      field: 'unit_price',
      check({ unit_price }) {
        const { money, currency, day } = pricing();
        money(unit_price, currency, day);
      },
    },
    discount: {
      label: 'Discount (%)',
      field: 'discount_percent',
      check: ({ discount_percent }) => typedPercent(discount_percent, DISCOUNT_DECIMALS),
    },
    holdsTax: {
      label: 'Price includes tax',
      field: 'price_mode',
      choices: () => PRICE_MODES.map(([mode, text]) => [mode, say(text)] as const),
      isBrief: true,
      isTax: true,
    },
    tax: {
      label: 'Tax rate (%)',
      field: 'tax_percent',
      isTax: true,
      check: ({ tax_percent }) => typedPercent(tax_percent, TAX_DECIMALS),
    },
    account: {
      label: 'Account',
      field: 'account_id',
      choices: () => [['', say('Account…')], ...accounts],
      check({ account_id }) {
        if (!account_id) throw new Error('Choose the account of this line');
      },
    },
  }) satisfies Readonly<Record<string, LineColumn<TradeLine>>>;

/**
 * Keeps the lines at the rates of the day in a field, as another day may have other taxes. A rate that somebody typed stays.
 * `changed` follows with each day.
 */
export function followDay(
  field: HTMLInputElement,
  rates: Rows<TaxRateRow>,
  lines: () => readonly TradeLine[],
  changed?: (day: string) => void,
): void {
  let before = field.value;
  field.addEventListener('input', () => {
    const day = field.value;
    // While a year is typed, "202" is one, too.
    if (!/^[1-9]/.test(day)) return;
    for (const line of lines()) {
      const followed = taxPercentOn(rates, line.tax_code, before);
      const now = taxPercentOn(rates, line.tax_code, day);
      if (now !== undefined && followed === line.tax_percent) line.tax_percent = now;
    }
    before = day;
    changed?.(day);
  });
}

/** The rate of a code on a day, as it is typed; nothing where no rule or more than one applies. */
export function taxPercentOn(rates: Rows<TaxRateRow>, code: string, day: string): string | undefined {
  const rate = taxRateOn(rates, code, day);
  return rate && taxRatePercent(rate.rate_ppm);
}

/** The one usable rule for a code on a day. */
export function taxRateOn(rates: Rows<TaxRateRow>, code: string, day: string): TaxRateRow | undefined {
  const [rate, ...others] = taxRulesOn(rates, code, day).filter(
    ({ review_state }) => review_state !== 'disabled' && review_state !== 'outdated',
  );
  return others.length === 0 ? rate : undefined;
}
