/*
 * Turns the payloads of business documents into rows of the shell's book. Each entry of
 * `DOCUMENTS` is a handler with `merge` and `remove`, found by the kind of a change; most are
 * built from the name of a list and a function that maps a payload to the fields of a row. Some
 * kinds share a list, such as sales with invoices or journal entries with expenses. Lines of sales
 * and returns look up their product among the book's items, so the row has the product's code only
 * if the item is there already; otherwise its id stands in.
 */
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { receiptNumberIn } from '../receipt-number.ts';
import type { PostedLine } from '../shell-records.ts';
import { journalTotals, minorIfExact, money, type Payload, wholeMinor } from './amounts.ts';
import {
  documentsIn,
  linesOf,
  mark,
  type PulledBook,
  type PulledKind,
  recordsIn,
  removeFrom,
  text,
} from './pulled-book.ts';
import { goodsDocumentsIn, noteCosts, quantityOf } from './stock.ts';

/** The name of a party that isn't named. */
export const NOBODY = '—';

/** Whether a challan belongs to a sale or an order, whose own lines move the goods. */
const isPaper = (challan: Payload) => text(challan, 'sale_id', 'customer_order_id') !== undefined;

/**
 * These give the direction in which a document moves stock: 1n adds its quantities, -1n takes them
 * off, 0n leaves stock alone.
 */
const comesIn = () => 1n;
const goesOut = () => -1n;
/**
 * If a sale of 5 has its own challan, the sale takes off 5 and the challan 0. With -1n for both,
 * stock would fall by 10.
 */
const signOfChallan = (challan: Payload) => (isPaper(challan) ? 0n : -1n);
/**
 * Everything but `purchase_return` counts as goods coming back in, also a missing direction.
 */
const signOfReturn = ({ direction }: Payload) => (direction === 'purchase_return' ? -1n : 1n);

/**
 * Stands outside `DOCUMENTS` because the purchase entry there wraps its `merge` and takes over the
 * rest.
 */
const purchases = goodsDocumentsIn('bills', comesIn, (purchase) => ({
  no: text(purchase, 'bill_no'),
  party: text(purchase, 'supplier_name') ?? NOBODY,
  sup: text(purchase, 'supplier_id'),
  dt: text(purchase, 'purchase_date'),
  due: text(purchase, 'due_date'),
  amt: money(purchase, purchase.total_minor),
  amtm: minorIfExact(purchase.total_minor),
  st: text(purchase, 'status') ?? 'Open',
  res: 'purchase' as const,
}));

/** What was sold, bought, paid, returned and posted. */
export const DOCUMENTS = {
  sale: goodsDocumentsIn('invoices', goesOut, (sale, book) => ({
    no: text(sale, 'invoice_no'),
    ref: receiptNumberIn(sale.notes),
    party: text(sale, 'customer_name') ?? NOBODY,
    cust: text(sale, 'customer_id'),
    dt: text(sale, 'sale_date'),
    due: text(sale, 'due_date'),
    amt: money(sale, sale.total_minor),
    amtm: minorIfExact(sale.total_minor),
    tax: money(sale, sale.tax_minor, true),
    taxm: minorIfExact(sale.tax_minor),
    st: text(sale, 'status') ?? 'Open',
    res: 'sale' as const,
    sln: linesOf(sale).map((line) => postedLine(sale, line, book)),
  })),

  invoice: documentsIn('invoices', (invoice) => ({
    no: text(invoice, 'invoice_number'),
    party: text(invoice, 'party_name') ?? NOBODY,
    cust: text(invoice, 'party_id'),
    dt: text(invoice, 'issue_date'),
    due: text(invoice, 'due_date'),
    amt: money(invoice, invoice.amount_total_minor),
    tax: money(invoice, invoice.amount_tax_minor, true),
    st: text(invoice, 'status') ?? 'Open',
    res: 'invoice' as const,
  })),

  purchase: {
    ...purchases,
    // Must come after the spread, or the plain `merge` would replace it.
    merge(purchase, book) {
      // The device book may know already that it is taken back later.
      const isVoid = book.rows('bills').find('uid', purchase.id)[0]?.st === 'void';
      // The held status has to be read before this call, which may write the status of the payload
      // into the same row.
      purchases.merge(purchase, book);
      // A purchase that the book doesn't hold yet has no status to find, so its costs are noted.
      if (!isVoid) noteCosts(purchase, book);
    },
  } satisfies PulledKind,

  bill: documentsIn('bills', (bill) => ({
    no: text(bill, 'bill_number'),
    party: text(bill, 'party_name') ?? NOBODY,
    sup: text(bill, 'party_id'),
    dt: text(bill, 'bill_date'),
    due: text(bill, 'due_date'),
    amt: money(bill, bill.amount_total_minor),
    st: text(bill, 'status') ?? 'Open',
    res: 'bill' as const,
  })),

  payment: documentsIn('payments', (payment) => {
    // An unknown word throws here, so no payment gets a guessed sign.
    const dir = directionOf(payment.direction);
    // The same id becomes `cust` or `sup` by the sign: a `receipt` gives 1 and fills only `cust`.
    const party = text(payment, 'party_id');
    return {
      no: text(payment, 'payment_no'),
      party: text(payment, 'party_name') ?? NOBODY,
      cust: dir > 0 ? party : undefined,
      sup: dir < 0 ? party : undefined,
      dt: text(payment, 'payment_date'),
      mode: text(payment, 'method') ?? 'cash',
      amt: money(payment, payment.amount_minor),
      amtm: minorIfExact(payment.amount_minor),
      dir,
      st: text(payment, 'status') ?? 'posted',
    };
  }),

  return: goodsDocumentsIn('returns', signOfReturn, (goods, book) => ({
    no: text(goods, 'return_no'),
    party: text(goods, 'party_name') ?? NOBODY,
    saleUid: text(goods, 'sale_id'),
    back: linesOf(goods).map(({ product_id, qty }) => ({
      c: book.rows('items').find('uid', product_id)[0]?.c ?? String(product_id),
      q: String(qty),
    })),
    dt: text(goods, 'return_date'),
    amt: money(goods, goods.total_minor),
    reason: text(goods, 'reason') ?? '',
    st: text(goods, 'status') ?? 'posted',
  })),

  credit_note: recordsIn('creditNotes', 'no', (note) => ({
    no: text(note, 'credit_no'),
    party: text(note, 'party_name') ?? NOBODY,
    partyId: text(note, 'party_id'),
    dt: text(note, 'issued_at'),
    amt: money(note, note.original_minor),
    bal: money(note, note.balance_minor),
    st: text(note, 'status') ?? 'open',
    reason: text(note, 'reason') ?? '',
    arch: mark(note.status === 'void' || text(note, 'voided_at')),
  })),

  journal_entry: recordsIn('journal', 'no', (entry) => {
    // Both totals are kept twice: converted by `money`, and in `drm` and `crm` just as they were
    // summed.
    const { dr, cr } = journalTotals(entry);
    return {
      no: text(entry, 'reference'),
      nar: text(entry, 'memo') ?? NOBODY,
      dr: money(entry, dr),
      cr: money(entry, cr),
      drm: dr,
      crm: cr,
    };
  }),

  // The shell has no list of expenses: what was spent stands among the postings.
  expense: recordsIn('journal', 'no', (expense) => {
    // One amount stands on both sides, so the row balances. It has no `drm` or `crm`, so readers
    // of the journal can't count on these.
    const amount = money(expense, expense.amount_minor);
    return {
      no: text(expense, 'expense_no'),
      nar: text(expense, 'category', 'notes') ?? 'Expense',
      dr: amount,
      cr: amount,
    };
  }),

  // A row of the register has one item, so it names the first and says how many follow; its quantity is that of all.
  delivery_challan: goodsDocumentsIn('gdns', signOfChallan, (challan) => {
    const lines = linesOf(challan);
    // The empty default lets a challan without lines through, with `NOBODY` as its item. With
    // lines of 2, 3 and 1, `q` is 2, `qText` stands for 6 and the item ends in "+2 more".
    const [first = {}, ...others] = lines;
    return {
      no: text(challan, 'challan_no'),
      party: text(challan, 'customer_name') ?? NOBODY,
      cust: text(challan, 'party_id'),
      dt: text(challan, 'dispatch_date'),
      q: text(first, 'qty'),
      qText: quantityText(sum(lines.map(({ qty }) => quantityOf(qty)))),
      item: (text(first, 'product_name') ?? NOBODY) + (others.length > 0 ? ` +${others.length} more` : ''),
      val: money(challan, challan.cost_minor),
      valm: minorIfExact(challan.cost_minor),
      paper: isPaper(challan),
      st: text(challan, 'status') ?? 'posted',
    };
  }),

  customer_order: {
    // Only a merge can choose the list by `kind`. A deletion may bring nothing but an id, so
    // `remove` covers both lists.
    merge(order, book) {
      // Any other kind, or none, goes to the sales orders.
      const list = order.kind === 'purchase_order' ? 'purchaseOrders' : 'salesOrders';
      // `ORDERS` is defined further down, which works because it is read only when a change is
      // merged.
      ORDERS[list].merge(order, book);
    },
    remove: removeFrom('salesOrders', 'purchaseOrders'),
  },
} satisfies Record<string, PulledKind>;

/**
 * Serves both kinds of order. A cancellation date outweighs the status. `left` is summed in
 * ten-thousandths and converted once at the end: 60000 becomes 6, and an order without lines gives
 * 0.
 */
const readOrder = (order: Payload) => ({
  no: text(order, 'order_no'),
  party: text(order, 'party_name') ?? NOBODY,
  partyId: text(order, 'party_id'),
  dt: text(order, 'order_date'),
  due: text(order, 'expected_date') ?? '',
  st: text(order, 'cancelled_at') ? 'cancelled' : (text(order, 'status') ?? 'pending'),
  left: Number(quantityText(BigInt(linesOf(order).reduce((left, line) => left + leftToSend(line), 0)))),
  lines: linesOf(order).length,
});

/**
 * The keys must match the names that `customer_order` chooses from.
 */
const ORDERS = {
  salesOrders: recordsIn('salesOrders', 'no', readOrder),
  purchaseOrders: recordsIn('purchaseOrders', 'no', readOrder),
};

/** The quantity that was neither delivered nor invoiced yet, in ten-thousandths. */
function leftToSend(line: Payload): number {
  const [ordered = 0, ...done] = [line.ordered_qty, line.delivered_qty, line.invoiced_qty].map((quantity) =>
    Number(quantityOf(quantity)),
  );
  // Takes the larger of delivered and invoiced, not their sum, since the same goods can be both.
  // Of 10 ordered, 6 delivered and 4 invoiced, 4 are left; the sum would leave none. A line with
  // 12 delivered of 10 gives 0, so it can't hide what other lines still lack.
  return Math.max(0, ordered - Math.max(...done));
}

/** 1 for money that comes in, -1 for money that goes out. The feed and older records have words of their own for it. */
export function directionOf(direction: unknown): 1 | -1 {
  const word = String(direction).toLowerCase();
  if (word === 'in' || word === 'receipt') return 1;
  if (word === 'out' || word === 'disbursement') return -1;
  // Not a `FailClosed`, yet `applyChange` passes it on unless the kind is known to hold no money.
  throw new Error('Canonical payment direction is unavailable.');
}

/** What a line of a sale brought after its discount and before tax, and what it cost. */
function postedLine(sale: Payload, line: Payload, book: PulledBook): PostedLine {
  const [item] = book.rows('items').find('uid', line.product_id);
  // Subtracts in whole minor units before any conversion: 10000 less a discount of 500 gives
  // "9500", from which both `rev` and `revm` are filled, so they can't disagree.
  const revenue = String(wholeMinor(line.line_total_minor) - wholeMinor(line.discount_minor));
  return {
    c: item?.c ?? String(line.product_id),
    n: item?.n ?? NOBODY,
    q: Number(line.qty),
    qText: String(line.qty),
    rev: money(sale, revenue),
    revm: revenue,
    cogs: money(sale, line.cogs_minor, true),
    cogsm: minorIfExact(line.cogs_minor) ?? null,
  };
}
