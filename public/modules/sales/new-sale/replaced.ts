import { WAY_NAMES, wayOrCash } from '../../../../packages/accounting-core/ways-to-pay.ts';
import { type Choice, usualSource } from '../../../components/choices.ts';
import { fmt } from '../../../core/fmt.ts';
import type { Phrase } from '../../../core/phrases.ts';
import { type Fields, fieldsOf, isList } from '../../../services/answers/answer-reading.ts';
import { get, isOfflineSalesSession } from '../../../services/api.ts';
import { isPositiveDecimal } from '../../../services/exact-input.ts';
import { summaryCurrency } from '../../../services/financial-summary.ts';
import { quantityTotal } from '../../../services/pos-cart-values.ts';
import { needPosted, reversalDay } from '../../../services/reviews/reversal-day.ts';
import { calledSale } from '../../../shared/receipt-number.ts';
import type { Bill } from '../../pos/bill.ts';
import { field, type TillPage } from '../../pos/page.ts';
import { type CartLine, lineId, type NamedReceipt, type OpenTicket, type SaleBody, soldId } from '../../pos/ticket.ts';

/** A sale that was entered wrongly, as the form begins with it. What is saved takes its place. */
export interface ReplacedSale {
  /** What the form is kept under when somebody leaves it. Once other money was taken, it begins anew: it states what came with the sale. */
  readonly key: string;
  readonly ticket: OpenTicket;
  /** What stands above the form. */
  readonly told: Phrase;
  /** What the request says of it. */
  readonly named: Partial<SaleBody>;
}

const TOLD = 'In place of {number} of {date}, which came to {amount}. It is taken back when you save this one.';

/** Reads the sale that the address names; nothing where it names none. */
export async function readReplaced(params: URLSearchParams): Promise<ReplacedSale | undefined> {
  const id = params.get('replaces');
  if (!id) return undefined;
  // Without a connection the book of the device knows it.
  const readHere = isOfflineSalesSession() && globalThis.__ZarlenOfflineSales?.localSaleReferenceReader();
  const read = readHere || get;
  const sale = fieldsOf(await read(`/sales/${encodeURIComponent(id)}`));
  needPosted(sale);
  const items = isList(sale.items) ? sale.items.map(fieldsOf) : [];
  const { lines } = fieldsOf(sale.tax_snapshot);
  const codes = isList(lines) ? lines.map((line) => String(fieldsOf(line).code)) : [];
  // The form has one discount for all, which comes to the same only where all is taxed alike.
  const isOneDiscount = new Set(codes).size < 2 || !items.some(({ discount }) => isPositiveDecimal(String(discount)));
  if (sale.id !== id || sale.currency !== summaryCurrency() || sale.stands_alone !== true || !isOneDiscount) {
    throw new Error('This sale was not made with this form. Take it back, then enter it again where it came from.');
  }
  const day = String(sale.sale_date);
  const treatment = treatmentOf(codes);
  const paid = isList(sale.own_payments)
    ? sale.own_payments.map(fieldsOf).filter(({ payment_date }) => payment_date === day)
    : [];
  const number = calledSale(String(sale.invoice_no), sale.notes);
  return {
    key: [id, ...paid.map((payment) => payment.id)].join(' '),
    told: [TOLD, { number, date: day, amount: fmt.money(String(sale.total_exact), undefined, day) }],
    named: { replaces: id, replaced_payments: paid.map((payment) => ({ id: payment.id })) },
    ticket: {
      cart: cartOf(items, codes),
      customerId: String(sale.customer_id ?? ''),
      date: await reversalDay({ get: read }, { day, id }),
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

/** The lines for another place, which may be what was wrong: there, none of the goods come back with the wrong sale. */
export const soldFrom = (place: string, { ticket }: ReplacedSale, cart: readonly CartLine[]): CartLine[] =>
  cart.map((line) => {
    const before = place === ticket.placeId && ticket.cart.find((one) => lineId(one) === lineId(line));
    return { ...line, stock: undefined, back: before ? before.back : undefined };
  });

/** Whoever isn't named has paid all of it: with another price it was another amount, unless somebody types what it was. */
export function followTotal(page: TillPage, bill: Bill): void {
  const tender = field(page, 'tender');
  let before: string | undefined;
  bill.follow(() => {
    if (!bill.isOpen() || bill.ticket().customerId) return;
    const told = before;
    try {
      before = bill.preview().total;
    } catch {
      // A price is half typed.
      return;
    }
    if (told === undefined || told === before || tender.value !== told) return;
    tender.value = before;
    bill.renderCart();
  });
}

const UNTAXED: Readonly<Record<string, string>> = { EXEMPT: 'exempt', OUTSIDE_SCOPE: 'outside_scope' };

/** The form has one line for all of a product that has one price. */
function cartOf(items: readonly Fields[], codes: readonly string[]): CartLine[] {
  const cart = new Map<string, CartLine>();
  for (const [at, item] of items.entries()) {
    const { product_id, service_id, product_name, qty_exact, rate_exact } = item;
    const id = String(product_id ?? service_id);
    const [qty, unit_price, code = ''] = [String(qty_exact), String(rate_exact), codes[at]];
    const key = `${id} ${unit_price}`;
    const known = cart.get(key);
    if (known) {
      known.qty = quantityTotal([known.qty, qty]);
      continue;
    }
    const twin = [...cart.values()].some((line) => soldId(line) === id) ? unit_price : undefined;
    const line = { name: String(product_name), unit: '', unit_price, qty, zero_rated: code === 'ZERO', twin };
    cart.set(key, product_id ? { ...line, product_id: id } : { ...line, service_id: id, non_taxable: code in UNTAXED });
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
