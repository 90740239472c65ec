/*
 * Turns an instruction into an open ticket, and words what the person reads above the form and
 * confirms before the sale goes. Customer, products and services are fetched anew, so a record
 * that is gone stops the ticket with an error, while quantities and prices stay those of the
 * instruction. Nothing is posted here: the functions only return a ticket, a phrase or a question.
 */
import { type TenderMethod, WAY_NAMES, wayName } from '../../../../packages/accounting-core/ways-to-pay.ts';
import { type Phrase, say } from '../../../core/phrases.ts';
import type { Question } from '../../../core/questions.ts';
import { fieldsOf } from '../../../services/answers/answer-reading.ts';
import { getFromServer } from '../../../services/api.ts';
import type { CommandDraft } from '../../../services/command-draft-handoff.ts';
import type { SaleBreakdown } from '../../../services/exact-sale-total.ts';
import { summaryCurrency } from '../../../services/financial-summary.ts';
import { fiscalToday } from '../../../services/fiscal-date.ts';
import { saleQuantity } from '../../../services/pos-cart-values.ts';
import { validators } from '../../../services/response-validators.ts';
import { ApiError } from '../../../shared/api-error.ts';
import { productLine, readProducts } from '../../pos/products.ts';
import { type CartLine, isService, type NamedReceipt, type OpenTicket } from '../../pos/ticket.ts';
import { readService, serviceLine } from './services.ts';

/** The operations that this form finishes. */
export const SALE_OPERATIONS = ['sale.create', 'service.create'] as const;

/**
 * A method that isn't a key here becomes Cash when the ticket is made.
 */
const METHODS: Readonly<Record<string, TenderMethod>> = { ...WAY_NAMES, credit: 'Credit' };

/**
 * Stands for the customer when the instruction names none, and passes the same type check without
 * a request.
 */
const WALK_IN = { partyType: 'customer' };

/** The sale that an instruction describes, of the customers, goods and services that the business has now. */
export async function instructedTicket(draft: CommandDraft): Promise<OpenTicket> {
  const lines = listOf(draft.lines);
  const hasServices = lines.some(({ service_id }) => service_id);
  // Both requests run together, and the services are fetched once for all lines, only if a line
  // names one.
  const [party, services] = await Promise.all([
    draft.party_id == null ? WALK_IN : present(`/parties/${encodeURIComponent(String(draft.party_id))}`),
    hasServices ? validators.array(await getFromServer('/services'), 'GET /services') : [],
  ]);
  // Prices are taken over as plain numbers and never converted, so the currency has to be that of
  // the business.
  if (fieldsOf(party).partyType !== 'customer' || draft.currency !== summaryCurrency()) {
    throw new Error('The customer or the currency isn’t there any more. Say or write it again.');
  }
  // The cart keeps the order of the instruction. One line that fails rejects the whole, so no
  // ticket comes out with a line missing.
  const cart = await Promise.all(
    lines.map(async ({ service_id, product_id, quantity, unit_price }) => {
      // The record gives the line its identity, but the instructed price replaces its own: listed
      // at 120 and instructed at 100, it is sold at 100.
      const line = service_id ? serviceNow(services, service_id, draft.currency) : await productNow(String(product_id));
      // Where there is too little of something the form says so, and takes another quantity or place.
      return { ...line, qty: saleQuantity(quantity), unit_price: String(unit_price) };
    }),
  );
  // An empty date becomes today. A tax rate of 0 is kept as a rate, and only a missing one leaves
  // the key out. Reference PO-7 with the memo Urgent gives two lines of notes, and an empty one of
  // them leaves no blank line.
  return {
    cart,
    customerId: String(draft.party_id ?? ''),
    date: String(draft.date || fiscalToday()),
    method: METHODS[String(draft.payment_method)] ?? 'Cash',
    tender: String(draft.paid ?? '0'),
    discount: String(draft.discount ?? '0'),
    ...(draft.tax_percent != null && { percent: String(draft.tax_percent) }),
    receipts: listOf(draft.payments) as unknown as readonly NamedReceipt[],
    notes: [draft.reference && `Reference: ${draft.reference}`, draft.memo].filter(Boolean).join('\n'),
    tax: null,
  };
}

/** What stands above the form. */
export function toldOf({ currency, stated_total }: CommandDraft): Phrase {
  // The total is repeated as it was stated, not calculated, so the person can compare it with what
  // the form works out.
  if (!stated_total)
    return 'You named no total. Check tax, discount, payment and the place of the goods, then save. Nothing is saved yet.';
  const amount = `${currency} ${stated_total}`;
  return [
    'You said {amount}. Check tax, discount, payment and the place of the goods, then save. Nothing is saved yet.',
    { amount },
  ];
}

/**
 * Anything but a list counts as no entries, so an instruction without payments gives no receipts.
 */
const listOf = (value: unknown) => (Array.isArray(value) ? value.map(fieldsOf) : []);

/** Null for what is there no more. */
const present = (path: string) =>
  getFromServer(path).catch((error) => {
    // Only a 404 means that the record is gone. Other failures go on to the caller, so a server
    // that can't answer isn't taken for a deleted customer or item.
    if (error instanceof ApiError && error.status === 404) return null;
    throw error;
  });

/**
 * The id and the currency must both match: a service now priced in another currency is refused
 * like one that is gone.
 */
function serviceNow(services: readonly unknown[], id: unknown, currency: unknown): CartLine {
  const service = services.map(readService).find((one) => one.id === id && one.currency === currency);
  if (!service) throw new Error('A service that you named isn’t sold in this currency any more.');
  return serviceLine(service);
}

/**
 * The reader takes a list, so the single product is wrapped in one. A product that isn't found and
 * one that the reader leaves out end in the same error.
 */
async function productNow(id: string): Promise<CartLine> {
  const found = await present(`/products/${encodeURIComponent(id)}`);
  const [product] = readProducts(found ? [found] : []);
  if (!product) throw new Error('An item that you named isn’t sold any more.');
  return productLine(product);
}

/** What is asked before a sale goes that others have written down. */
export function questionOf(
  { method, receipts = [], cart }: OpenTicket,
  { currency, total, due }: SaleBreakdown,
  paid: string,
): Question {
  // Named receipts take the place of the single method and its paid amount; what is still due
  // follows in either case.
  const named = receipts.map(({ payment_method: way, amount }) => [wayName(way), amount] as const);
  const parts = [...(named.length > 0 ? named : [[method, paid] as const]), ['On account', due] as const];
  // Amounts without a digit from 1 to 9 are dropped: 0.00 goes, 0.50 stays. Cash 30, no other
  // receipt and 70 due in USD read as Cash USD 30, On account USD 70.
  const received = parts
    .filter(([, amount]) => /[1-9]/.test(amount))
    .map(([way, amount]) => `${say(way)} ${currency} ${amount}`);
  // One line of goods is enough for the wording about stock; a cart of services alone gets the
  // other.
  const hasStock = cart.some((line) => !isService(line));
  return {
    title: 'Confirm sale and receipts',
    message: [hasStock ? POSTS_STOCK : POSTS_WORK, { total: `${currency} ${total}`, receipts: received.join(', ') }],
    confirmText: 'Confirm sale',
  };
}

const POSTS_STOCK =
  'Post this invoice for {total} with {receipts}? Stock, tax and customer balance will be recorded together.';
const POSTS_WORK =
  'Save this invoice for {total} with {receipts}? Sales, tax and what the customer owes change with it. Your stock stays as it is.';
