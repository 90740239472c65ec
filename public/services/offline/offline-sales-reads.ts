/*
 * Answers the reads of the sales screens from the device book and the settings cached in it. A
 * path loses its query and any `/api` prefix, is refused when it names another tenant, and then
 * goes to a single-document reader or to a handler in `ANSWERS`; a path that fits neither fails
 * with a 503. Sales and purchases are rebuilt for their forms from stored minor units, which
 * become text in the document's currency. Where the book can't settle how a document was taxed,
 * its reader throws, so the caller gets an error and no half-right document.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { offlineSalesKeys, type ServiceCatalogue } from '../../../packages/accounting-core/offline-sales-context.ts';
import {
  isUntaxed,
  ratePpm,
  supplierTaxCode,
  taxLocationOn,
  taxRulesOn,
} from '../../../packages/accounting-core/tax-review.ts';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { businessToday } from '../../../packages/database/posting/posting.ts';
import { pricePurchase } from '../../../packages/database/posting/purchase-pricing.ts';
import { cachedPurchaseTaxRule } from '../../../packages/database/posting/purchase-tax-rules.ts';
import type { PurchaseItem } from '../../../packages/database/posting/purchase-terms.ts';
import { usualHere } from '../../../packages/database/posting/usual-account.ts';
import { localPartyBalance } from '../../../packages/database/reads/balances.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { laterOf } from '../../../packages/shared/calendar-day.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { ApiError } from '../../shared/api-error.ts';
import { pageMoney } from '../../shared/money.ts';
import { repeated } from '../../shared/repeated.ts';
import { dataUnavailable, offlineSalesBook, periodsOn, readSetting } from './offline-sales-book.ts';
import { offlineSalesContext, parseJson } from './offline-sales-caches.ts';
import { listProducts } from './offline-sales-products.ts';

type Answer = (book: LocalBook, query: URLSearchParams) => unknown;

/**
 * Keys are whole paths without `/api` and match exactly, so a trailing slash or a further segment
 * finds nothing here and ends in the 503. A handler may simply throw: `readOfflineSales` is async,
 * so its caller sees a rejected promise.
 */
const ANSWERS: Readonly<Record<string, Answer>> = {
  '/fiscal-periods/reversal-day': tellReversalDay,
  '/tax/rates': (book) => offlineSalesContext(book).rates,
  '/tax/location': (book) => offlineSalesContext(book).location,
  '/settings': (book) => offlineSalesContext(book).settings,
  '/accounts': listAccounts,
  '/locations': (book) => listOwn(book, 'warehouses', 'AND active = 1 ORDER BY is_default DESC, code'),
  '/services': listServices,
  '/products': listProducts,
  '/customers': (book) => listParties(book, 'customer'),
  '/suppliers': (book) => listParties(book, 'supplier'),
};

/**
 * These patterns take exactly one segment after the collection: `/parties/7` fits, while
 * `/parties` and `/parties/7/notes` don't and go on to `ANSWERS`.
 */
const PARTY = /^\/parties\/([^/]+)$/;
const SALE = /^\/sales\/([^/]+)$/;
const PURCHASE = /^\/purchases\/([^/]+)$/;

/** Answers a read of the sales screens from the device book, in the shape that the server gives it. */
export async function readOfflineSales(path: string): Promise<unknown> {
  const book = offlineSalesBook();
  // The host only makes a relative path parseable; nothing is fetched from it.
  const { pathname, searchParams } = new URL(path, 'http://device');
  // The lookahead strips `/api` only as a whole segment: `/api/sales/7` becomes `/sales/7`, but
  // `/apiary` stays as it is.
  const route = pathname.replace(/^\/api(?=\/)/, '');
  // A read without a `tenant_id` is taken to mean the tenant of the open book. One that names
  // another tenant fails before any row is read.
  if ((searchParams.get('tenant_id') ?? book.identity.tenantId) !== book.identity.tenantId) {
    throw new Error('Tenant mismatch');
  }
  // The pattern runs on the path while it is still encoded, and the id is decoded afterwards. An
  // id that contains `%2F` therefore stays one segment.
  const party = PARTY.exec(route)?.[1];
  if (party) return readParty(book, decodeURIComponent(party));
  const sale = SALE.exec(route)?.[1];
  if (sale) return readSale(book, decodeURIComponent(sale));
  const purchase = PURCHASE.exec(route)?.[1];
  if (purchase) return readPurchase(book, decodeURIComponent(purchase));
  const answer = Object.hasOwn(ANSWERS, route) ? ANSWERS[route] : undefined;
  if (answer) return answer(book, searchParams);
  throw new ApiError(`This screen is not available offline (${route}). Reconnect to use it; nothing was queued.`, {
    status: 503,
    code: 'OFFLINE_ROUTE_UNSUPPORTED',
  });
}

/** Rows of this business. What the server has deleted stays in the book for its documents alone. */
const listOwn = (book: LocalBook, table: string, rest: string): SqlRow[] =>
  book
    .raw()
    .all(`SELECT * FROM ${table} WHERE tenant_id = ? AND sync_state <> 'deleted' ${rest}`, [book.identity.tenantId]);

/** What belongs to a closed month is taken back today, as the server does it. */
function tellReversalDay(book: LocalBook, query: URLSearchParams) {
  const day = query.get('day') ?? '';
  const periods = periodsOn(day, book, offlineSalesContext(book).periods);
  // One period that isn't open is enough to close the day. With no period in the list the day
  // counts as open and comes back unchanged.
  const isClosed = periods.some(({ status }) => status !== 'open');
  // For a closed 31 March asked about on 2 May this gives 2 May. A closed day that lies after
  // today stays as it is, so the reversal doesn't come before the day it takes back.
  return { reversal_day: isClosed ? laterOf(businessToday(book), day) : day };
}

/**
 * Inactive codes are listed too, with their flag, and `purchaseTaxCode` tries them as well: an old
 * purchase may have used a code that has since been switched off. The flags are stored as 0 and 1
 * and leave here as booleans.
 */
function listTaxCodes(book: LocalBook) {
  const codes = book.raw().all('SELECT * FROM tax_codes WHERE tenant_id = ? ORDER BY code', [book.identity.tenantId]);
  return codes.map(({ code, name, tax_type, recoverable, active }) => ({
    ...{ code, name, tax_type, recoverable: recoverable === 1, active: active === 1 },
  }));
}

function listAccounts(book: LocalBook) {
  // Where no usual account is found the entry is undefined. It then marks nothing, because the ids
  // it is compared with are strings.
  const usual = [usualHere(book, 'cash')?.id, usualHere(book, 'bank')?.id];
  return listOwn(book, 'accounts', 'AND active = 1 ORDER BY code').map((account) => ({
    ...account,
    is_usual: usual.includes(String(account.id)),
  }));
}

function listParties(book: LocalBook, type: 'customer' | 'supplier') {
  // `type` is written into the SQL text rather than bound, so it has to remain one of the two
  // fixed words that its type allows.
  const parties = listOwn(
    book,
    'parties',
    `AND party_type = '${type}' AND archived_at IS NULL ORDER BY display_name, id`,
  );
  const namesakes = repeated(parties.map(({ display_name }) => String(display_name)));
  // The sign is turned for suppliers, so a balance of -5000 with a supplier is shown as 5000 owed.
  // This is a function and not a precomputed column, so the balance is worked out for namesakes
  // alone.
  const owed = ({ id }: SqlRow) => localPartyBalance(book.raw(), String(id)) * (type === 'customer' ? 1 : -1);
  return parties.map((party) => ({
    ...party,
    name: party.display_name,
    // The others are told apart without it, and there may be thousands.
    ...(namesakes.has(String(party.display_name)) && {
      balance: pageMoney().format(BigInt(owed(party)), String(party.currency)),
    }),
  }));
}

function readParty(book: LocalBook, id: string) {
  // Unlike the lists, this doesn't leave out archived or deleted parties, because older documents
  // still refer to them.
  const sql = 'SELECT * FROM parties WHERE id = ? AND tenant_id = ?';
  const party = book.raw().get(sql, [id, book.identity.tenantId]);
  if (!party) throw new ApiError('This customer isn’t on this device yet. Connect and sync.', { status: 404 });
  // The two camelCase names repeat columns that the spread already carries, so a reader of either
  // spelling finds its value.
  return { ...party, partyType: party.party_type, displayName: party.display_name };
}

function listServices(book: LocalBook) {
  // The catalogue is one JSON text in the settings, not a table. A missing text and a malformed
  // one fail with different messages, and only the missing one has the service code.
  const text = readSetting(book, offlineSalesKeys.services(book.identity.tenantId));
  if (text === undefined) {
    throw dataUnavailable('the service catalogue and revenue accounts', 'OFFLINE_SERVICE_DATA_UNAVAILABLE');
  }
  const invalid = 'a valid service catalogue';
  const catalogue = parseJson(text, invalid);
  if (!isCatalogue(catalogue)) throw dataUnavailable(invalid);
  // The flag may arrive as a boolean or as SQLite's 1; a row with anything else, or with no flag,
  // is left out.
  return catalogue.rows.filter(({ active }) => active === true || active === 1);
}

/**
 * Only the outer shape is checked here. The rows are passed on as they were cached.
 */
const isCatalogue = (value: unknown): value is ServiceCatalogue => isRecord(value) && Array.isArray(value.rows);

/**
 * Goods and services sit in two tables, so both halves give the same columns, with NULL for the id
 * that doesn't apply. Ordering by the first column, the line number, puts mixed lines back in the
 * order of the sale. `?1` stands in both halves, so the id is bound once.
 */
const SALE_LINES = `
  SELECT l.line_no, l.product_id, NULL AS service_id, p.name, l.qty_scaled, l.unit_price_minor, l.discount_minor
  FROM sale_items l JOIN products p ON p.id = l.product_id WHERE l.sale_id = ?1
  UNION ALL SELECT l.line_no, NULL, l.service_id, l.description, l.qty_scaled, l.unit_price_minor, l.discount_minor
  FROM sale_service_items l WHERE l.sale_id = ?1 ORDER BY 1`;

/** The account that got the money of a customer whom nobody knows. */
const PAID_INTO = `
  SELECT a.id, a.code FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id AND l.debit_minor > 0
  JOIN accounts a ON a.id = l.account_id WHERE e.source_type = 'sale' AND e.source_id = ? AND e.state <> 'superseded' LIMIT 1`;

/** What this device has taken with the sale. Money that others took stays as it is, and pays for what takes its place. */
const OWN_PAYMENTS = `
  SELECT id, payment_date, method, cash_account_id, CAST(amount_minor AS TEXT) AS minor FROM payments
  WHERE sync_state <> 'deleted' AND request_intent ->> '$.saleId' = ?`;

/** A sale as its form needs it to enter it rightly. */
function readSale(book: LocalBook, id: string) {
  const db = book.raw();
  const sale = db.get('SELECT * FROM sales WHERE id = ? AND tenant_id = ?', [id, book.identity.tenantId]);
  if (!sale) throw new ApiError('This sale isn’t on this device yet. Connect and sync.', { status: 404 });
  const currency = String(sale.currency);
  // Amounts come as numbers from the rows and as text from `OWN_PAYMENTS`; going through a string
  // lets `BigInt` take both. A null amount counts as 0.
  const money = (minor: unknown) => pageMoney().format(BigInt(String(minor ?? 0)), currency);
  const lines = db.all(SALE_LINES, [id]);
  // The codes keep the order of the lines, because `tax_snapshot` and `items` below are matched by
  // position.
  const codes = lines.map(({ product_id }) => taxCodeOf(book, product_id));
  // No tax on a day when standard goods were taxed can't be explained from the book. With
  // `tax_minor` 0, codes of `ZERO` and `STD` on such a day are refused, while `ZERO` alone passes.
  if (Number(sale.tax_minor) === 0 && codes.includes('STD') && isTaxed(book, String(sale.sale_date))) {
    throw new ApiError('How this sale was taxed, only the server knows. Connect first.', { status: 503 });
  }
  // For a sale with a customer nothing is looked up, so `paid_into` is null and `payment_method`
  // falls to `bank`.
  const into = sale.customer_id ? undefined : db.get(PAID_INTO, [id]);
  return {
    ...{ id, currency, status: sale.status, invoice_no: sale.invoice_no, notes: sale.notes },
    ...{ sale_date: sale.sale_date, due_date: sale.due_date },
    ...{ customer_id: sale.customer_id, warehouse_id: sale.warehouse_id },
    discount_exact: money(sale.discount_minor),
    total_exact: money(sale.total_minor),
    paid_into: into?.id ?? null,
    payment_method: into?.code === AccountCode.Cash ? 'cash' : 'bank',
    own_payments: db.all(OWN_PAYMENTS, [id]).map(({ minor, ...payment }) => ({ ...payment, amount: money(minor) })),
    // Whether it comes from an order only the server knows, and refuses it then.
    stands_alone: true,
    tax_snapshot: { lines: codes.map((code) => ({ code })) },
    items: lines.map((line) => ({
      ...{ product_id: line.product_id, service_id: line.service_id, product_name: line.name },
      qty_exact: quantityText(BigInt(Number(line.qty_scaled))),
      rate_exact: money(line.unit_price_minor),
      discount: money(line.discount_minor),
    })),
  };
}

/** Whether goods were usually taxed on a day. */
function isTaxed(book: LocalBook, day: string): boolean {
  const { rates, location } = offlineSalesContext(book);
  const [rule] = taxRulesOn(rates, 'STD', day);
  const place = taxLocationOn(location.history, day);
  // A rate above zero taxes the goods unless the place of that day is known to be untaxed. A day
  // with no recorded place counts as taxed; a day with no rule doesn't.
  return rule !== undefined && ratePpm(rule) > 0n && !(place && isUntaxed(place));
}

/**
 * Everything not cached as zero-rated counts as `STD`, including a product with no cached
 * metadata. In `readSale` this leads to a refusal in doubtful cases rather than to a wrong `ZERO`.
 */
function taxCodeOf(book: LocalBook, productId: unknown): string {
  const known = readSetting(book, offlineSalesKeys.product(book.identity.tenantId, String(productId)));
  return known && JSON.parse(known).tax_class === 'zero' ? 'ZERO' : 'STD';
}

const PURCHASE_LINES = `
  SELECT l.product_id, p.name, l.qty_scaled, l.unit_cost_minor FROM purchase_items l JOIN products p ON p.id = l.product_id
  WHERE l.purchase_id = ? ORDER BY l.line_no`;

/** A purchase likewise. Its due date, its notes and the supplier's number stay with the server. */
function readPurchase(book: LocalBook, id: string) {
  const db = book.raw();
  const purchase = db.get('SELECT * FROM purchases WHERE id = ? AND tenant_id = ?', [id, book.identity.tenantId]);
  if (!purchase) throw new ApiError('This purchase isn’t on this device yet. Connect and sync.', { status: 404 });
  const currency = String(purchase.currency);
  const money = (minor: unknown) => pageMoney().format(BigInt(String(minor ?? 0)), currency);
  // These lines serve twice: `purchaseTaxCode` prices them, and the answer lists them. Their names
  // must therefore fit `PurchaseItem`, and the quantity is exact text rather than a rounded
  // number.
  const lines = db.all(PURCHASE_LINES, [id]).map(({ product_id, name, qty_scaled, unit_cost_minor }) => ({
    ...{ productId: String(product_id), name, unitCostMinor: Number(unit_cost_minor) },
    qty: quantityText(BigInt(Number(qty_scaled))),
  }));
  // The discount can be a plain zero because `purchaseTaxCode` throws unless the lines and a tax
  // code alone come to the recorded total.
  return {
    ...{ id, currency, status: purchase.status, bill_no: purchase.bill_no, purchase_date: purchase.purchase_date },
    ...{ supplier_id: purchase.supplier_id, warehouse_id: purchase.warehouse_id },
    tax_code: purchaseTaxCode(book, purchase, lines),
    discount: money(0),
    tax_amount: money(purchase.tax_minor),
    total: money(purchase.total_minor),
    tax_codes: listTaxCodes(book),
    stands_alone: true,
    items: lines.map(({ productId, name, qty, unitCostMinor }) => ({
      ...{ product_id: productId, product_name: name, qty_exact: qty, unit_cost: money(unitCostMinor) },
    })),
  };
}

/** The code by which the goods come to what the supplier was owed; empty where only the person can say which one it was. */
function purchaseTaxCode(book: LocalBook, purchase: SqlRow, items: readonly PurchaseItem[]): string {
  const day = String(purchase.purchase_date);
  const usual = supplierTaxCode(offlineSalesContext(book).rates, day);
  // A code fits only if it gives both recorded figures. For a purchase with tax 1500 and total
  // 11500, a code that prices the lines to 0 and 10000 is out.
  const isIts = (taxCode: string) => {
    try {
      const { taxMinor, totalMinor } = pricePurchase({ items, taxCode }, (code) =>
        cachedPurchaseTaxRule(book, code, day),
      );
      return taxMinor === Number(purchase.tax_minor) && totalMinor === Number(purchase.total_minor);
    } catch {
      // The code has no rule for that day.
      return false;
    }
  };
  // The usual code is tried first and wins even if others fit as well, so an ordinary purchase
  // isn't reported as ambiguous.
  if (isIts(usual)) return usual;
  const [code, ...others] = listTaxCodes(book)
    .map((row) => String(row.code))
    .filter(isIts);
  // Its discount, its services and what was agreed on its tax alone.
  if (!code) throw new ApiError('Only the server knows all of this purchase. Connect first.', { status: 503 });
  // Two codes that both give no tax fit the same figures equally well, so neither is chosen.
  return others.length > 0 ? '' : code;
}
