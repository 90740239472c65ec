import { calculateSale } from '../../../packages/accounting-core/calculators/sale.ts';
import type { Choice } from '../../components/choices.ts';
import type { LineColumn } from '../../components/line-editor.ts';
import { fmt } from '../../core/fmt.ts';
import { say } from '../../core/phrases.ts';
import { moneyString } from '../../services/exact-input.ts';
import { amountMinor } from '../../services/financial-summary.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { tradesIn } from '../../services/session/enabled-modules.ts';
import { pageMoney } from '../../shared/money.ts';

/** What is bought, on one line: goods for the stock, or work that is an expense. Texts as typed. */
export interface PurchaseLine {
  readonly line_type: 'product' | 'service';
  readonly product_id?: string;
  readonly service_id?: string;
  readonly name: string;
  qty: string;
  unit_price: string;
  /** What the list said when the line was added. */
  readonly unit_cost: string;
  /** Of a service; empty for goods. */
  expense_account_id: string;
}

export const isWork = ({ line_type }: Pick<PurchaseLine, 'line_type'>): boolean => line_type === 'service';

/** An amount in the decimals that its currency has on that day. */
export function purchaseAmount(amount: unknown, currency: string, day: string): string {
  const text = String(amount ?? '').trim();
  if (text.startsWith('-')) throw new Error('Purchase price cannot be negative');
  return pageMoney().format(amountMinor(moneyString(text, { currency }), currency, day), currency, day);
}

/** What goods are expected to cost: what the item says, or else what they cost the last time. */
export const usualPrice = ({ last_price, purchase_price_exact }: Choice): unknown => last_price ?? purchase_price_exact;

export function productLine(product: Choice, currency: string, day: string): PurchaseLine {
  const { id, name } = product;
  const price = purchaseAmount(usualPrice(product), currency, day);
  return { ...newLine, line_type: 'product', product_id: id, name, unit_price: price, unit_cost: price };
}

/** Work that is priced for each job begins without a price. */
export function serviceLine(service: Choice, currency: string, day: string): PurchaseLine {
  const { id, name, price_exact, expense_account_id } = service;
  const price = isQuoted(service) ? '' : purchaseAmount(price_exact, currency, day);
  const account = String(expense_account_id ?? '');
  const line = { ...newLine, service_id: id, name, unit_price: price, unit_cost: price, expense_account_id: account };
  return { ...line, line_type: 'service' };
}

/** Work by the hour has a rate for customers alone. */
export const isQuoted = ({ price_exact, pricing_model }: Choice): boolean =>
  price_exact == null || pricing_model === 'quote' || pricing_model === 'hourly';

const newLine = { qty: '1', expense_account_id: '' };

interface Terms {
  readonly isDirect: boolean;
  readonly currency: string;
  day(): string;
  /** The business buys work, too. Else every line is goods, and nothing is said of it. */
  readonly buysWork: boolean;
  /** As `offered` gives them. */
  readonly expenseAccounts: readonly (readonly [id: string, name: string])[];
}

export const purchaseColumns = ({
  isDirect,
  currency,
  day,
  buysWork,
  expenseAccounts,
}: Terms): readonly LineColumn<PurchaseLine>[] => [
  {
    label: !buysWork ? 'Product' : tradesIn('inventory') ? 'Product / Service' : 'Service',
    isText: true,
    show: (line) => (buysWork ? `${line.name}\n${say(isWork(line) ? 'Service' : 'Product')}` : line.name),
  },
  ...(buysWork ? [expenseAccount(expenseAccounts)] : []),
  { label: isDirect ? 'Qty' : 'Order Qty', field: 'qty', check: ({ qty }) => saleQuantity(qty) },
  {
    label: 'Unit Cost',
    field: 'unit_price',
    check: ({ unit_price: price }) => purchaseAmount(price, currency, day()),
  },
  {
    label: 'Line Total',
    show: (line) =>
      soFar(() => {
        const total = pageMoney().format(lineTotal(line, currency, day()), currency, day());
        return fmt.amount(total, currency, day());
      }),
  },
];

const expenseAccount = (accounts: Terms['expenseAccounts']): LineColumn<PurchaseLine> => ({
  label: 'Expense account',
  field: 'expense_account_id',
  choices: (line) => (isWork(line) ? [['', say('Choose expense account')], ...accounts] : undefined),
  show: () => say('Inventory'),
});

/** Quantity times cost, as the supplier's bill has it. Fails while one of them is missing or wrong. */
export function lineTotal({ qty, unit_price }: PurchaseLine, currency: string, day: string): bigint {
  const unitPriceMinor = amountMinor(purchaseAmount(unit_price, currency, day), currency, day);
  return calculateSale({ lines: [{ quantity: saleQuantity(qty), unitPriceMinor }] }).subtotalMinor;
}

/** A figure that follows what somebody types. */
export function soFar(read: () => string): string {
  try {
    return read();
  } catch {
    return '—';
  }
}
