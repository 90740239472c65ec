import { AccountCode } from '../../packages/accounting-core/chart.ts';
import type { WayToPay } from '../../packages/accounting-core/ways-to-pay.ts';
import type { OutboxOperation } from '../../packages/database/open-book.ts';
import { codeOfCategory } from '../../packages/database/posting/accounts.ts';
import { type ExpenseToPost, writeExpense } from '../../packages/database/posting/expense.ts';
import { refuseStock } from '../../packages/database/posting/journal.ts';
import { isReplay, type Posting } from '../../packages/database/posting/posting.ts';
import { writePurchase } from '../../packages/database/posting/purchase.ts';
import { pricePurchase, type TaxRules } from '../../packages/database/posting/purchase-pricing.ts';
import type { PurchaseToPost } from '../../packages/database/posting/purchase-terms.ts';
import { writeSale } from '../../packages/database/posting/sale.ts';
import { priceSale } from '../../packages/database/posting/sale-pricing.ts';
import type { SaleReferences } from '../../packages/database/posting/sale-references.ts';
import type { SaleToPost } from '../../packages/database/posting/sale-terms.ts';
import type { SqlRow } from '../../packages/database/sqlite-like.ts';
import { isUuid } from '../../packages/shared/uuid.ts';
import { liveAccount, needExpenseAccount } from './accounts/accounts.ts';
import { needParty } from './accounts/control-parties.ts';
import { accountByCode, accountNamed, type NewEntry, postJournalEntry, publishEntry } from './accounts/journal.ts';
import { checkPeriod } from './accounts/periods.ts';
import { keepDetails } from './document-details.ts';
import { type LedgerCall, publishChange } from './feed.ts';
import { postingOf } from './posting.ts';
import { checkCounterCredit, checkCounterLimits } from './sales/counter-limits.ts';
import { keepLineNets, keepPurchaseTaxes } from './sales/returnable.ts';
import { pushedSaleReferences, saleReferences } from './sales/sale-references.ts';
import { needUndelivered } from './stock/stock-moves.ts';
import { keepTaxSnapshot } from './tax/tax-snapshot.ts';
import { needSame } from './versions.ts';

/** A document in the book. */
export interface Posted {
  readonly id: string;
  /** The book had it already, from whichever side it came; nothing was posted again. */
  readonly replayed: boolean;
}

interface SaleSource {
  /** The stamp of the device that sold. */
  readonly hlc?: string | undefined;
  /** It bills what was agreed on before, and what may have left by then: an order, a job, a table. */
  readonly isBill?: boolean | undefined;
  /** What it is checked against, where that isn't what every sale is. */
  readonly references?: SaleReferences | undefined;
}

/**
 * Posts a sale for good, with its stock, its cost and the money that came with it. Screens and devices state the same
 * terms, the engine's writer calculates them as it does on a device: both journals agree, but for the cost of the goods,
 * which a device takes from the last purchase until it has the server's.
 */
export function postSale(call: LedgerCall, sale: SaleToPost, source: SaleSource = {}): Posted {
  const { hlc, isBill } = source;
  const known = findDocument(call, 'sale', sale.id);
  if (known) return repeated(known, { customer_id: sale.customerId ?? null, total_minor: priceSale(sale).totalMinor });
  // What a device pushes was sold already, perhaps before it could know of other prices, orders and debts.
  const isNew = hlc === undefined;
  if (!isBill) checkCounterLimits(call, sale, isNew);
  if (isNew && !isBill) needUndelivered(call, sale);
  if (isNew) {
    checkCounterCredit(call, sale.customerId, priceSale(sale).totalMinor - (sale.receipt?.amountMinor ?? 0));
  }
  const receipts = sale.receipt?.splits ?? [];
  const references = source.references ?? (isNew ? saleReferences(call) : pushedSaleReferences(call, sale));
  const posted = postDocument(call, 'sale', sale.saleDate, (book) => writeSale(book, sale, references), hlc);
  keepTaxSnapshot(call, posted.id, sale, references.taxContext()?.location?.history);
  keepLineNets(call, posted.id, priceSale(sale));
  keepDetails(call, posted.id, { payment_method: tenderOf(sale) });
  for (const { id } of receipts) publishDocument(call, 'payment', id);
  return posted;
}

/** How a sale was settled at once, as lists say it. Who is named and paid nothing owes it. */
function tenderOf({ customerId, paymentMethod, receipt }: SaleToPost): WayToPay | 'split' | 'credit' {
  if (!customerId) return paymentMethod ?? 'cash';
  const methods = new Set(receipt?.splits.map(({ method }) => method));
  const [method = 'credit'] = methods;
  return methods.size > 1 ? 'split' : method;
}

/** Posts a supplier's bill for goods, with the stock that it brought. */
export function postPurchase(call: LedgerCall, purchase: PurchaseToPost, taxRule: TaxRules, hlc?: string): Posted {
  const known = findDocument(call, 'purchase', purchase.id);
  if (known) {
    const { totalMinor } = pricePurchase(purchase, taxRule);
    return repeated(known, { supplier_id: purchase.supplierId || null, total_minor: totalMinor });
  }
  const posted = postDocument(
    call,
    'purchase',
    purchase.purchaseDate,
    (book) => writePurchase(book, purchase, taxRule),
    hlc,
  );
  keepPurchaseTaxes(call, posted.id, pricePurchase(purchase, taxRule), purchase.taxCode);
  return posted;
}

/** Posts what was spent from cash or bank. */
export function postExpense(call: LedgerCall, expense: ExpenseToPost, hlc?: string): Posted {
  const known = findDocument(call, 'expense', expense.id);
  if (known) return repeated(known, { amount_minor: expense.amountMinor });
  const { expenseAccountId: id, expenseAccountCode: code } = expense;
  // A device may not have heard yet that the account was deleted. One that is out of use by now still takes it.
  if (id || code) {
    const account = accountNamed(call, { id, code: code || codeOfCategory(call.book, call.tenant.id, null) });
    if (liveAccount(call, account).is_control === 1) needExpenseAccount(call, account);
  }
  return postDocument(call, 'expense', expense.expenseDate, (book) => writeExpense(book, expense), hlc);
}

/** Posts a journal written by hand; its document and its entry are one. */
export function postJournal(call: LedgerCall, entry: NewEntry & { readonly id: string }): Posted {
  const known = findDocument(call, 'journal_entry', entry.id);
  if (known) {
    const total = call.book.get('SELECT SUM(debit_minor) AS total FROM journal_lines WHERE journal_entry_id = ?', [
      entry.id,
    ]);
    const asked = entry.lines.reduce((sum, { debit = 0 }) => sum + Number(debit), 0);
    return repeated({ ...known, ...total }, { entry_date: entry.date, total: asked });
  }
  const accounts = entry.lines.map(({ account }) => (isUuid(account) ? account : accountByCode(call, account)));
  for (const [at, account] of accounts.entries()) needParty(call, account, entry.lines[at]?.party);
  refuseStock(accounts, accountByCode(call, AccountCode.Inventory));
  return { id: postJournalEntry(call, entry), replayed: false };
}

const TABLES = {
  sale: 'sales',
  purchase: 'purchases',
  payment: 'payments',
  expense: 'expenses',
  journal_entry: 'journal_entries',
} as const;

export type DocumentKind = keyof typeof TABLES;

export const findDocument = ({ book, tenant }: LedgerCall, kind: DocumentKind, id: string | null | undefined) =>
  id ? book.get(`SELECT * FROM ${TABLES[kind]} WHERE id = ? AND tenant_id = ?`, [id, tenant.id]) : undefined;

/** A document that comes again is the same one, unless it says something else. */
export function repeated(known: SqlRow, terms: Readonly<Record<string, string | number | null>>): Posted {
  needSame(Object.entries(terms).every(([column, value]) => known[column] === value));
  return { id: String(known.id), replayed: true };
}

/** Posts what a writer of the engine writes. Payments have a way of their own, `post-payment.ts`. */
export function postDocument(
  call: LedgerCall,
  kind: Exclude<DocumentKind, 'journal_entry'>,
  date: string | null | undefined,
  write: (book: Posting) => OutboxOperation,
  hlc?: string,
): Posted {
  checkPeriod(call, date || call.today);
  const written = write(postingOf(call, hlc));
  if (isReplay(written)) throw new Error(`The ${kind} ${written.entity_id} was looked for and not found`);
  publishDocument(call, kind, written.entity_id);
  return { id: written.entity_id, replayed: false };
}

/** Tells the devices of a new document and of the entries that it brought. */
function publishDocument(call: LedgerCall, kind: Exclude<DocumentKind, 'journal_entry'>, id: string): void {
  publishChange(call, kind, 'CREATE', id);
  for (const entry of entriesOf(call, kind, id)) publishEntry(call, entry);
}

/**
 * The entries that a document was posted with: a sale has one for the revenue and one for the cost. The plus signs keep
 * SQLite to the index of the sources; it would read the whole journal.
 */
export const entriesOf = ({ book, tenant }: LedgerCall, kind: string, id: string): string[] =>
  book
    .all(
      `SELECT id FROM journal_entries
       WHERE tenant_id = ? AND source_id = ? AND source_type IN (?, ?) AND +state = 'final' ORDER BY +rowid`,
      [tenant.id, id, kind, `${kind}_cogs`],
    )
    .map((entry) => String(entry.id));
