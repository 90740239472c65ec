import { WAY_NAMES, wayOrCash } from '../../../../packages/accounting-core/ways-to-pay.ts';
import { type Choice, usualSource } from '../../../components/choices.ts';
import type { Phrase } from '../../../core/phrases.ts';
import { type Fields, fieldsOf, isList } from '../../../services/answers/answer-reading.ts';
import { get, isOfflineSalesSession } from '../../../services/api.ts';
import { isPositiveDecimal } from '../../../services/exact-input.ts';
import { summaryCurrency } from '../../../services/financial-summary.ts';
import { quantityTotal } from '../../../services/pos-cart-values.ts';
import { reversalDay } from '../../../services/reviews/reversal-day.ts';
import { calledSale } from '../../../shared/receipt-number.ts';
import type { CartLine, NamedReceipt, OpenTicket, SaleBody } from '../../pos/ticket.ts';

/** A sale that was entered wrongly, as the form begins with it. What is saved takes its place. */
export interface ReplacedSale {
  readonly id: string;
  readonly ticket: OpenTicket;
  /** What stands above the form. */
  readonly told: Phrase;
  /** What the request says of it. */
  readonly named: Partial<SaleBody>;
}

const TOLD = 'In place of {number} of {date}. It is taken back when you save this one.';

/** Reads the sale that the address names; nothing where it names none. */
export async function readReplaced(params: URLSearchParams): Promise<ReplacedSale | undefined> {
  const id = params.get('replaces');
  if (!id) return undefined;
  // Without a connection the book of the device knows it.
  const readHere = isOfflineSalesSession() && globalThis.__ZarlenOfflineSales?.localSaleReferenceReader();
  const sale = fieldsOf(await (readHere || get)(`/sales/${encodeURIComponent(id)}`));
  if (sale.status === 'void') throw new Error('This was already reversed. Nothing more was changed.');
  const items = isList(sale.items) ? sale.items.map(fieldsOf) : [];
  const hasOwnDiscounts = items.some(({ discount }) => isPositiveDecimal(String(discount ?? '0')));
  if (sale.id !== id || sale.currency !== summaryCurrency() || sale.stands_alone !== true || hasOwnDiscounts) {
    throw new Error('This sale was not made with this form. Take it back, then enter it again where it came from.');
  }
  const day = String(sale.sale_date);
  const codes = isList(fieldsOf(sale.tax_snapshot).lines) ? (fieldsOf(sale.tax_snapshot).lines as unknown[]) : [];
  const treatment = treatmentOf(codes.map((line) => String(fieldsOf(line).code)));
  const paid = isList(sale.own_payments)
    ? sale.own_payments.map(fieldsOf).filter(({ payment_date }) => payment_date === day)
    : [];
  const number = calledSale(String(sale.invoice_no), sale.notes);
  return {
    id,
    told: [TOLD, { number, date: day }],
    named: { replaces: id, replaced_payments: paid.map((payment) => ({ id: payment.id })) },
    ticket: {
      cart: cartOf(items, codes),
      customerId: String(sale.customer_id ?? ''),
      date: await reversalDay({ get }, { day, id }),
      dueDate: String(sale.due_date ?? ''),
      discount: String(sale.discount_exact ?? '0'),
      ...(treatment && { treatment }),
      ...(sale.warehouse_id ? { placeId: String(sale.warehouse_id) } : {}),
      ...(await paymentOf(sale, paid)),
      notes: String(sale.notes ?? ''),
      tax: null,
    },
  };
}

const UNTAXED: Readonly<Record<string, string>> = { EXEMPT: 'exempt', OUTSIDE_SCOPE: 'outside_scope' };

/** The form has one line for all of a product. */
function cartOf(items: readonly Fields[], codes: readonly unknown[]): CartLine[] {
  const cart = new Map<string, CartLine>();
  for (const [at, item] of items.entries()) {
    const { product_id, service_id, product_name, qty_exact, rate_exact } = item;
    const key = String(product_id ?? service_id);
    const [qty, unit_price] = [String(qty_exact), String(rate_exact)];
    const known = cart.get(key);
    if (known && known.unit_price !== unit_price) {
      throw new Error('This sale has one item at several prices. Take it back, then enter it again.');
    }
    if (known) {
      known.qty = quantityTotal([known.qty, qty]);
      continue;
    }
    const code = fieldsOf(codes[at]).code;
    const line = { name: String(product_name), unit: '', unit_price, qty, zero_rated: code === 'ZERO' };
    cart.set(
      key,
      product_id ? { ...line, product_id: key } : { ...line, service_id: key, non_taxable: String(code) in UNTAXED },
    );
  }
  for (const line of cart.values()) if ('product_id' in line) line.back = line.qty;
  return [...cart.values()];
}

/** Where the whole sale was taxed otherwise than its goods usually are. */
const treatmentOf = ([first, ...others]: readonly string[]): string | undefined =>
  first && others.every((code) => code === first) ? UNTAXED[first] : undefined;

/** What came with the sale, as somebody would enter it. What was paid later stays as it is. */
async function paymentOf(sale: Fields, paid: readonly Fields[]) {
  const parts: readonly NamedReceipt[] = sale.customer_id
    ? paid.map(({ method, cash_account_id, amount }) => partOf(method, cash_account_id, amount))
    : [partOf(sale.payment_method, sale.paid_into, sale.total_exact)];
  const [first, second] = parts;
  if (!first) return { method: 'Credit', tender: '0' } as const;
  // Whoever may not see the accounts has taken it into the usual one.
  const sources = (await get('/payment-sources').catch(() => get('/accounts').catch(() => []))) as readonly Choice[];
  const way = wayOrCash(first.payment_method);
  const usual = usualSource(sources, way)?.id;
  const isUsual = !second && (!usual || !first.cash_account_id || usual === first.cash_account_id);
  return { method: WAY_NAMES[way], tender: isUsual ? first.amount : '0', receipts: isUsual ? [] : parts };
}

const partOf = (method: unknown, account: unknown, amount: unknown): NamedReceipt => ({
  payment_method: wayOrCash(method),
  cash_account_id: String(account ?? ''),
  amount: String(amount),
});
