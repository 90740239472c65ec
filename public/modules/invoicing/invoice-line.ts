import { writeShortDecimal } from '../../../packages/shared/decimal.ts';
import type { LineColumn } from '../../components/line-editor.ts';
import { say } from '../../core/phrases.ts';
import type { Fields } from '../../services/answers/answer-reading.ts';
import type { SearchedChoice } from '../../services/dialogs/narrow-choices.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import {
  type InvoiceDetail,
  type InvoiceItem,
  invoiceMoneyInput,
  invoicePercent,
} from '../../services/invoice-values.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { SERVICE_TAX_CODE } from '../../services/tax-review-policy.ts';
import { pageMoney } from '../../shared/money.ts';
import { type Pricing, type TradeLine, tradeColumns } from '../trade/trade-line.ts';

const GOODS_TAX_CODE = 'STD';

export const blankLine = (): TradeLine => ({
  description: '',
  quantity: '1',
  unit_price: '',
  discount_percent: '0',
  tax_percent: '0',
  tax_code: GOODS_TAX_CODE,
  price_mode: 'exclusive',
  account_id: '',
});

export const savedLines = ({ lines }: InvoiceDetail): TradeLine[] =>
  lines.map((line) => ({
    ...blankLine(),
    description: line.description,
    quantity: line.quantity,
    unit_price: line.unit_price_exact,
    discount_percent: String(line.discountPercent),
    tax_percent: String(line.taxPercent),
    tax_code: line.tax_code === SERVICE_TAX_CODE ? SERVICE_TAX_CODE : GOODS_TAX_CODE,
    account_id: line.account_id,
    price_mode: line.price_mode === 'inclusive' ? 'inclusive' : 'exclusive',
  }));

/** What an instruction says of a line. A tax that it doesn't name is left for the person to fill in. */
export function instructedLine(line: Fields): TradeLine {
  const text = (value: unknown, missing = '') => String(value ?? missing);
  return {
    ...blankLine(),
    description: text(line.description),
    quantity: text(line.quantity, '1'),
    unit_price: text(line.unit_price),
    discount_percent: text(line.discount_percent, '0'),
    tax_percent: text(line.tax_percent),
    account_id: text(line.account_id),
  };
}

/** The line as the server tells it: 2.50 pieces are 2.5, and a price has all decimals of its currency. */
export function invoiceItem(line: TradeLine, currency: string, day: string): InvoiceItem {
  const { description, account_id, tax_code } = line;
  if (!description.trim() || !account_id) throw new Error('Complete every invoice line');
  const price = amountMinor(invoiceMoneyInput(line.unit_price, currency, day), currency, day);
  return {
    description,
    quantity: saleQuantity(line.quantity),
    unit_price: pageMoney().format(price, currency, day),
    discount_percent: percentText(line.discount_percent, 2),
    tax_percent: percentText(line.tax_percent, 4),
    account_id,
    ...(tax_code === SERVICE_TAX_CODE && { tax_code }),
    ...(line.price_mode === 'inclusive' && { price_mode: line.price_mode }),
  };
}

const percentText = (typed: string, decimals: 2 | 4) => writeShortDecimal(invoicePercent(typed, decimals), decimals);

export interface InvoiceColumns {
  readonly pricing: () => Pricing;
  readonly accounts: readonly SearchedChoice[];
  /** Whether a line is for goods or a service matters: services are taxed under a rule of their own. */
  readonly taxesServices: boolean;
  /** Whether prices hold their tax, as those of an accepted offer may. */
  readonly holdsTax: boolean;
}

export function invoiceColumns({
  pricing,
  accounts,
  taxesServices,
  ...prices
}: InvoiceColumns): LineColumn<TradeLine>[] {
  const { description, quantity, price, discount, holdsTax, tax, account } = tradeColumns(pricing, accounts);
  const code: LineColumn<TradeLine> = {
    label: 'Tax',
    field: 'tax_code',
    isTax: true,
    choices: () => [
      [GOODS_TAX_CODE, say('Sales tax on goods')],
      [SERVICE_TAX_CODE, say('Sales tax on services')],
    ],
  };
  return [
    description,
    quantity,
    price,
    { ...discount, check: ({ discount_percent }) => invoicePercent(discount_percent, 2) },
    ...(prices.holdsTax ? [holdsTax] : []),
    ...(taxesServices ? [code] : []),
    { ...tax, check: ({ tax_percent }) => invoicePercent(tax_percent, 4) },
    { ...account, label: 'Revenue account' },
  ];
}
