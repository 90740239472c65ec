/*
 * Turns a request body into the input of the device's own writer for one of five kinds of
 * document: sale, purchase, payment, expense or journal. The exported function looks the kind up
 * in a table and hands the body on, with a context of path, book and currency. Purchases, payments
 * and expenses are first searched for terms that the device can't record, and an error is thrown
 * before anything is mapped. Only the expense and journal maps read the book, to find account
 * codes. Nothing is stored or posted here, and no state is shared between calls.
 */
import { isWayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { codeOfCategory } from '../../../packages/database/posting/accounts.ts';
import type { ExpenseToPost } from '../../../packages/database/posting/expense.ts';
import { replacedIn } from '../../../packages/database/posting/instead.ts';
import type { JournalToPost } from '../../../packages/database/posting/journal.ts';
import type { PaymentToPost } from '../../../packages/database/posting/payment.ts';
import type { PurchaseToPost } from '../../../packages/database/posting/purchase-terms.ts';
import { readPayload } from '../../../packages/database/posting/read-payload.ts';
import type { SaleToPost } from '../../../packages/database/posting/sale-terms.ts';
import { CodedError } from '../../../packages/shared/coded-error.ts';
import type { Whole } from '../../../packages/shared/whole.ts';
import { ApiError } from '../../shared/api-error.ts';
import { amountMinor } from '../financial-summary.ts';
import { saleInput } from './offline-body-map-sale.ts';
import {
  type Body,
  checkPurchaseTerms,
  isPresent,
  linesIn,
  type MapContext,
  pick,
  pickAmount,
  pickRate,
  pickText,
  pickWord,
  saidOfCount,
  says,
  textOf,
} from './offline-body-map-values.ts';

/** The documents that a device posts itself, each with what its writer takes. */
export interface OfflineInputs {
  offlineSale: SaleToPost;
  offlinePurchase: PurchaseToPost;
  offlinePayment: PaymentToPost;
  offlineExpense: ExpenseToPost;
  offlineJournal: JournalToPost;
}

/**
 * Derived from the interface, so a kind added there fails to compile until the table below has a
 * map for it.
 */
export type OfflineKind = keyof OfflineInputs;

/** The sale that a path pays. */
export const PAID_SALE = /(?:^|\/)sales\/([^/]+)\/pay\/?$/;

/**
 * Each entry is typed by its own kind, so a map can't be put under the wrong document. The
 * functions declared further down may be named here already, because function declarations are
 * hoisted.
 */
const MAPS: { [Kind in OfflineKind]: (body: Body, context: MapContext) => OfflineInputs[Kind] } = {
  offlineSale: saleInput,
  offlinePurchase: purchaseInput,
  offlinePayment: paymentInput,
  offlineExpense: expenseInput,
  offlineJournal: journalInput,
};

/**
 * Turns a request body, as a screen would send it to the server, into what the device's writer takes. Its currency is
 * the business's own. A body that says more than the device can record is refused as a whole: no instruction is lost.
 */
export function frozenBodyToOfflineInput<Kind extends OfflineKind>(
  kind: Kind,
  path: string,
  body: Body & { currency: string },
  book: Pick<LocalBook, 'identity' | 'raw'>,
): OfflineInputs[Kind] {
  return MAPS[kind](body, { path, book, currency: body.currency });
}

/**
 * The terms are checked first because the result has no member for a discount, an initial payment
 * or a due date: mapped without the check, they would vanish silently.
 */
function purchaseInput(body: Body, { currency }: MapContext): PurchaseToPost {
  checkPurchaseTerms(body, currency);
  // Where a value may come under several names, the first one present wins. With a currency of two
  // decimals, a line with unit_cost_minor 1250 and one with cost 12.5 both give 1250. A missing
  // product or quantity becomes an empty text and a missing cost 0, so the line itself is not
  // dropped.
  const purchase: PurchaseToPost = {
    id: pickText(body, 'id'),
    supplierId: pickText(body, 'supplier_id', 'supplierId'),
    warehouseId: pickText(body, 'warehouse_id', 'warehouseId'),
    purchaseDate: pickText(body, 'purchase_date', 'order_date', 'purchaseDate'),
    currency,
    taxMinor: pickAmount(body, currency, 'tax_minor', 'tax_amount', 'tax'),
    taxRatePpm: pickRate(body, 'tax_rate_ppm', 'taxRatePpm'),
    priceMode: pickWord(body, 'price_mode', 'priceMode'),
    taxCode: pickText(body, 'tax_code'),
    ...saidOfCount(body),
    replaces: replacedIn(readPayload(body)),
    items: linesIn(body.items).map((line) => ({
      productId: pickText(line, 'product_id', 'productId') ?? '',
      qty: pickText(line, 'qty') ?? '',
      unitCostMinor: pickAmount(line, currency, 'unit_cost_minor', 'cost', 'unit_price', 'rate', 'price') ?? 0,
      taxRatePpm: pickRate(line, 'tax_rate_ppm'),
      taxCode: pickText(line, 'tax_code'),
      priceMode: pickWord(line, 'price_mode'),
    })),
  } satisfies Whole<PurchaseToPost, 'keepsCount' | 'pharmacyPolicy'>;
  // One rate is enough, on the purchase or on any of its lines. A rate of 0 counts as given, but a
  // tax amount without a rate does not.
  if ([purchase, ...purchase.items].some(({ taxRatePpm }) => isPresent(taxRatePpm))) return purchase;
  throw new CodedError('MISSING_TAX_RATE', 'purchase requires a canonical tax rate');
}

function paymentInput(body: Body, { path, currency }: MapContext): PaymentToPost {
  if (says(body, 'bank_account_id')) {
    throw new ApiError(
      'This bank registry selection needs an online review. Choose its verified ledger source; no default was substituted.',
      { status: 409, code: 'OFFLINE_BANK_REVIEW_REQUIRED' },
    );
  }
  // These need a choice of bills. Any other allocation policy passes through to the writer as it
  // stands.
  const isForTheServer =
    says(body, 'allocations') ||
    body.accounting_treatment === 'advance' ||
    ['selected', 'on_account'].includes(String(body.allocation_policy));
  if (isForTheServer) {
    throw new ApiError('Choosing the bills needs the internet. Connect, then save. What you entered is kept.', {
      status: 409,
      code: 'OFFLINE_ALLOCATION_UNSUPPORTED',
    });
  }
  // Without splits this is an empty record, so the reads of its members below give undefined
  // instead of failing.
  const [split = {}] = linesIn(body.splits);
  // The account may be named in three places. Empty ones are dropped and the rest compared as
  // text, so 12 and "12" are one source, while "12" and "15" are refused.
  const sources = [body.cash_account_id, body.cashAccountId, split.cash_account_id].filter(Boolean).map(String);
  if (new Set(sources).size > 1) throw new Error('Payment source selections disagree');
  const method = pickText(body, 'method', 'payment_method') ?? textOf(split.payment_method) ?? 'cash';
  // An empty list is checked too, and refused, as it doesn't hold exactly one part.
  if (body.splits !== undefined) checkOnlySource(body, method, currency);

  // The query goes first, because the pattern must match up to the end of the path. From
  // "/sales/A%201/pay?x=1" it takes "A%201", which is decoded to "A 1" below and used only if the
  // body names no sale.
  const [, paidSale] = PAID_SALE.exec(path.replace(/\?.*$/s, '')) ?? [];
  return {
    id: pickText(body, 'id'),
    direction: pickWord(body, 'direction') ?? 'receipt',
    partyId: pickText(body, 'party_id', 'partyId', 'customer_id'),
    saleId: pickText(body, 'sale_id', 'saleId') ?? (paidSale && decodeURIComponent(paidSale)),
    purchaseId: pickText(body, 'purchase_id', 'purchaseId'),
    amountMinor: pickAmount(body, currency, 'amount_minor', 'amount', 'amount_received') ?? 0,
    method: pickWord({ method }, 'method'),
    currency,
    paymentDate: pickText(body, 'payment_date', 'paymentDate'),
    cashAccountId: sources[0],
    reference: pickText(body, 'reference'),
    allocationPolicy: pickWord(body, 'allocation_policy'),
  } satisfies Whole<PaymentToPost, 'settledOnDevice' | 'isFromDevice'>;
}

/** A payment from one source may name it as its only part. */
function checkOnlySource(body: Body, method: string, currency: string): void {
  const parts = linesIn(body.splits);
  const [{ payment_method, bank_account_id, amount } = {}] = parts;
  // The result has room for one method and one cash account, so several parts or a named bank
  // account could not be carried over.
  if (parts.length !== 1 || bank_account_id || !isWayToPay(payment_method)) {
    throw new ApiError(
      'Multiple payment sources and named bank accounts require an online settlement. Reconnect before recording this payment.',
      { status: 409, code: 'OFFLINE_SPLIT_UNSUPPORTED' },
    );
  }
  const day = pickText(body, 'payment_date');
  // Both amounts go through the same conversion, for the same currency and day, so that they are
  // compared in minor units and not as they were typed.
  const total = amountMinor(pick(body, 'amount', 'amount_received'), currency, day);
  if (amountMinor(amount, currency, day) !== total) {
    throw new Error('The payment source must equal the payment amount');
  }
  // This can fail only if the body names a method itself; otherwise the method was taken from this
  // very part.
  if (method !== payment_method) throw new Error('Payment method disagrees with its source');
}

function expenseInput(body: Body, { currency, book }: MapContext): ExpenseToPost {
  const paymentMethod = (pickText(body, 'payment_method', 'paymentMethod') ?? 'cash').toLowerCase();
  const { tax_amount, tax_minor } = body;
  // A tax of zero is no obstacle, since forms may send it anyway. The text "0" is truthy, so the
  // amount has to be converted before it is compared with 0n. For tax_minor, absent, empty and
  // "000" pass, while "5" is refused.
  const isMore =
    !isWayToPay(paymentMethod) ||
    says(body, 'party_id', 'partyId', 'cash_account_id', 'cashAccountId', 'tax_code', 'taxCode') ||
    (Boolean(tax_amount) && amountMinor(tax_amount, currency, pickText(body, 'expense_date')) !== 0n) ||
    !/^0*$/.test(textOf(tax_minor) ?? '');
  if (isMore) {
    throw new ApiError(
      'This expense needs an online supplier, tax or named settlement-account review. Your draft is kept; reconnect and save this same expense.',
      { status: 422, code: 'OFFLINE_EXPENSE_WORKFLOW_UNSUPPORTED' },
    );
  }
  return {
    id: pickText(body, 'id'),
    amountMinor: pickAmount(body, currency, 'amount_minor', 'amount') ?? 0,
    expenseAccountCode: expenseAccountCode(body, book),
    paymentMethod,
    category: pickText(body, 'category'),
    notes: pickText(body, 'notes', 'description'),
    currency,
    expenseDate: pickText(body, 'expense_date', 'expenseDate', 'date'),
  } satisfies Whole<ExpenseToPost, 'expenseAccountId' | 'cashAccountId'>;
}

/**
 * An entry that is no record still yields a line, with an empty account code and zero amounts. If
 * the book doesn't know the account, its id goes on as the code, so that the writer sees what was
 * named.
 */
function journalInput(body: Body, { currency, book }: MapContext): JournalToPost {
  return {
    id: pickText(body, 'id'),
    entryDate: pickText(body, 'entry_date', 'date', 'entryDate'),
    reference: pickText(body, 'reference'),
    memo: pickText(body, 'memo'),
    currency,
    lines: linesIn(body.lines).map((line) => ({
      accountCode:
        pickText(line, 'accountCode') ?? accountCodeFor(book, line.account_id) ?? textOf(line.account_id) ?? '',
      accountId: pickText(line, 'account_id'),
      debitMinor: pickAmount(line, currency, 'debit_minor', 'debit') ?? 0,
      creditMinor: pickAmount(line, currency, 'credit_minor', 'credit') ?? 0,
      partyId: pickText(line, 'party_id', 'partyId'),
      memo: pickText(line, 'memo'),
    })),
  };
}

function expenseAccountCode(body: Body, book: MapContext['book']): string {
  // An empty text counts as not named here, so the search goes on to the next source: the two code
  // members, then the account's id, and last the category.
  const named = pickText(body, 'expense_account_code') || pickText(body, 'account_code');
  const code = named || accountCodeFor(book, body.account_id);
  return code || codeOfCategory(book.raw(), book.identity.tenantId, pickText(body, 'category'));
}

/** The code of a head that is named by its id or by its code. */
function accountCodeFor(book: MapContext['book'], idOrCode: unknown): string | undefined {
  const name = textOf(idOrCode);
  // Three to six digits are taken for a code without a look at the book: "5100" comes back as it
  // is, even if there is no such account. Empty input gives undefined, which lets the callers try
  // their next source.
  if (!name || /^\d{3,6}$/.test(name)) return name || undefined;
  // The tenant limits the search, so an account of another business in the same database is never
  // matched.
  const row = book
    .raw()
    .get('SELECT code FROM accounts WHERE tenant_id = ?1 AND (id = ?2 OR code = ?2)', [book.identity.tenantId, name]);
  return row && String(row.code);
}
