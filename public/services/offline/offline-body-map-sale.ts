/*
 * Turns the loosely named fields of a sale request into the typed sale that the offline writer
 * posts. The tender is settled first, because the receipt depends on it; then lines get missing
 * tax rates from the cached rules of their tax codes. Only after that can it be checked that the
 * tax rate stands either on the document or on the lines. Last, the sale is returned plain, or
 * marked as calculation version 2 when some term needs that. Whatever can't be posted offline is
 * thrown as a coded error before anything is written.
 */
import { ratePpm, taxRulesOn } from '../../../packages/accounting-core/tax-review.ts';
import { isWayToPay, type WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { replacedIn } from '../../../packages/database/posting/instead.ts';
import { readPayload } from '../../../packages/database/posting/read-payload.ts';
import { cachedReferences } from '../../../packages/database/posting/sale-references.ts';
import {
  hasLineRates,
  linesOf,
  type ProductLine,
  type ReceiptSource,
  type SaleReceipt,
  type SaleToPost,
  type ServiceLine,
  taxCodeOf,
} from '../../../packages/database/posting/sale-terms.ts';
import { accountOfPayment, usualHere } from '../../../packages/database/posting/usual-account.ts';
import { CodedError } from '../../../packages/shared/coded-error.ts';
import type { Whole } from '../../../packages/shared/whole.ts';
import { ApiError } from '../../shared/api-error.ts';
import {
  type Body,
  isPresent,
  linesIn,
  type MapContext,
  majorToMinor,
  pickAmount,
  pickRate,
  pickText,
  pickWord,
  saidOfCount,
  says,
} from './offline-body-map-values.ts';

/** The sale that a request body asks for. It declares its tax as a rule, from which the writer computes the amount. */
export function saleInput(body: Body, context: MapContext): SaleToPost {
  const { currency } = context;
  // Absent, 2 and "2" pass. Naming the version is in itself enough to make the sale advanced
  // below.
  const version = body.calculation_version;
  if (isPresent(version) && String(version) !== '2') {
    throw new CodedError('BAD_SALE_VERSION', 'Unsupported sale calculation version');
  }
  const paymentMethod = readTender(body, currency);
  const items = linesIn(body.items).map((line) => productLine(line, currency));
  const receipt = readReceipt(body, paymentMethod, context);
  const services = linesIn(body.service_items).map((line) => serviceLine(line, currency));

  // The rules come from the book's cache, so this works without a connection. For each code the
  // first rule found for the sale date counts.
  const rules = cachedReferences(context.book).taxContext()?.rates;
  const ruleOf = (code: string) => taxRulesOn(rules, code, pickText(body, 'sale_date') ?? '')[0];
  const withRate = <Line extends ProductLine | ServiceLine>(line: Line): Line => {
    // A rate that the line states itself wins over its code. A code without a rule leaves the line
    // unchanged.
    const rule = line.taxCode && !isPresent(line.taxRatePpm) ? ruleOf(line.taxCode) : undefined;
    return rule ? { ...line, taxRatePpm: Number(ratePpm(rule)) } : line;
  };
  const documentRate = pickRate(body, 'tax_rate_ppm', 'taxRatePpm');
  const sale: SaleToPost = {
    id: pickText(body, 'id'),
    customerId: pickText(body, 'customer_id', 'customerId'),
    paymentMethod,
    receipt,
    warehouseId: pickText(body, 'warehouse_id', 'warehouseId'),
    saleDate: pickText(body, 'sale_date', 'saleDate'),
    dueDate: pickText(body, 'due_date'),
    notes: pickText(body, 'notes'),
    currency,
    discountMinor: pickAmount(body, currency, 'discount_minor', 'discount') ?? 0,
    taxRatePpm: documentRate,
    ...saidOfCount(body),
    replaces: replacedIn(readPayload(body)),
    items: items.map(withRate),
    serviceLines: services.map(withRate),
  } satisfies Whole<
    SaleToPost,
    OfDocuments | 'keepsCount' | 'hasLineDiscounts' | 'cashAccountId' | 'taxMinor' | 'pharmacyPolicy'
  >;
  // Asked after the rates are filled in, so those that came from tax codes are there to be seen.
  const isRatedByLine = hasLineRates(sale);
  if (isRatedByLine && documentRate !== undefined) {
    throw new CodedError('CONFLICTING_TAX_RATES', 'sale cannot declare both document and line tax rates');
  }
  // Compared with undefined and not by truth, because a document rate of 0 is a declared rate.
  if (!isRatedByLine && documentRate === undefined) {
    throw new CodedError('MISSING_TAX_RATE', 'sale requires a canonical tax rate');
  }

  const taxCode = pickText(body, 'tax_code') || 'STD';
  const modeOf = (line?: ProductLine | ServiceLine) => ruleOf(taxCodeOf({ taxCode }, line))?.mode;
  // A document discount alone keeps the sale plain while one rate covers the document; with rates
  // by line it needs version 2. A rule with inclusive prices needs it too, even if the request
  // never mentions a price mode.
  const isAdvanced =
    isPresent(version) ||
    taxCode !== 'STD' ||
    (isRatedByLine && Number(sale.discountMinor) > 0) ||
    linesOf(sale).some((line) => hasAdvancedTerms(line) || modeOf(line) === 'inclusive');
  if (!isAdvanced) return sale;
  // A mode given on the line wins over the one from its tax rule; the document's mode below is
  // chosen in the same way.
  const withMode = <Line extends ProductLine | ServiceLine>(line: Line): Line => ({
    ...line,
    priceMode: line.priceMode ?? modeOf(line),
  });
  return {
    ...sale,
    calculationVersion: 2,
    taxCode,
    priceMode: pickWord<'exclusive' | 'inclusive'>(body, 'price_mode') ?? modeOf(),
    items: sale.items?.map(withMode),
    serviceLines: sale.serviceLines?.map(withMode),
  };
}

/** Terms that only the calculation of reviewed documents knows. */
type OfDocuments = 'calculationVersion' | 'taxCode' | 'priceMode';

/**
 * `serviceLine` always sets `serviceId`, even to empty text, so the key itself tells a service
 * from a product.
 */
const hasAdvancedTerms = (line: ProductLine | ServiceLine) =>
  [line.discountMinor, line.priceMode, ...('serviceId' in line ? [line.revenueAccountId, line.description] : [])].some(
    isPresent,
  );

/** Cash and bank are booked as such; on credit a customer owes the whole sale. Any other tender is the server's. */
function readTender(body: Body, currency: string): WayToPay {
  // An account picked by hand is refused before the method is looked at, so the sale can't be
  // booked to another account unnoticed.
  if (says(body, 'cash_account_id', 'bank_account_id')) {
    throw new ApiError(
      'This selected payment source needs an online review. No default source was substituted; your draft is kept.',
      { status: 409, code: 'OFFLINE_BANK_REVIEW_REQUIRED' },
    );
  }
  const method = (pickText(body, 'payment_method', 'method') || 'cash').toLowerCase();
  if (isWayToPay(method)) return method;
  const isOnCredit =
    ['credit', 'other'].includes(method) &&
    says(body, 'customer_id', 'customerId') &&
    majorToMinor(body.amount_received, currency) === 0;
  // No money moves here: for a credit sale with 0 received, `cash` makes `readReceipt` return no
  // receipt unless splits were sent, and the customer owes the total. With any amount received,
  // `credit` is refused.
  if (isOnCredit) return 'cash';
  throw new ApiError(
    'Offline you can sell for cash, by bank or on account. Other payments need the internet. Your sale is kept.',
    { status: 409, code: 'OFFLINE_TENDER_UNSUPPORTED' },
  );
}

/**
 * A missing product id becomes empty text and a missing price 0; neither is refused here.
 */
function productLine(line: Body, currency: string): ProductLine {
  return {
    productId: pickText(line, 'product_id', 'productId') ?? '',
    ...commonTerms(line, currency),
    unitPriceMinor: pickAmount(line, currency, 'unit_price_minor', 'unit_price', 'rate', 'price') ?? 0,
    taxRatePpm: pickRate(line, 'tax_rate_ppm'),
  };
}

/**
 * Unlike a product line, a service can carry its own tax amount and revenue account. The code
 * `ZERO` sets its rate to 0, whatever rate the line sends.
 */
function serviceLine(line: Body, currency: string): ServiceLine {
  return {
    serviceId: pickText(line, 'service_id') ?? '',
    ...commonTerms(line, currency),
    description: pickText(line, 'description'),
    unitPriceMinor: pickAmount(line, currency, 'unit_price_minor', 'unit_price') ?? 0,
    revenueAccountId: pickText(line, 'revenue_account_id'),
    taxMinor: pickAmount(line, currency, 'tax_minor', 'tax_amount'),
    taxRatePpm: line.tax_code === 'ZERO' ? 0 : pickRate(line, 'tax_rate_ppm'),
  };
}

/**
 * The quantity stays text, so no fraction is rounded on the way to the writer.
 */
const commonTerms = (line: Body, currency: string) => ({
  qty: pickText(line, 'qty') ?? '',
  discountMinor: pickAmount(line, currency, 'discount_minor', 'discount'),
  priceMode: pickWord<'exclusive' | 'inclusive'>(line, 'price_mode'),
  taxCode: pickText(line, 'tax_code'),
});

/** What the customer paid with the sale, source by source. */
function readReceipt(body: Body, method: WayToPay, context: MapContext): SaleReceipt | undefined {
  const { currency } = context;
  const amountMinor = majorToMinor(body.amount_received, currency);
  const id = pickText(body, 'payment_id') ?? '';
  // Splits come before the other conditions, so they make a receipt for cash as well, and without
  // a customer.
  if (isPresent(body.payment_splits)) {
    // The first split takes `payment_id` and the others the id at their own position: three splits
    // use `payment_id`, `ids[1]` and `ids[2]`. A missing id becomes empty text.
    const ids = Array.isArray(body.offline_receipt_ids) ? body.offline_receipt_ids : [];
    const splits = linesIn(body.payment_splits).map((part, at) =>
      receiptSource(part, at === 0 ? id : String(ids[at] ?? ''), currency),
    );
    // The amount is the one the request says was received; it isn't compared with the sum of the
    // splits here.
    return { id, amountMinor, splits };
  }
  // Cash without splits gets no receipt at this point. `createV6OfflineCreate` settles such a sale
  // after posting it, and does so only because the receipt is missing.
  if (method === 'cash' || amountMinor <= 0 || !says(body, 'customer_id', 'customerId')) return undefined;
  const { book } = context;
  const bank = usualHere(book, method, accountOfPayment(book, id));
  if (!bank) {
    throw new CodedError(
      'OFFLINE_BANK_UNAVAILABLE',
      'This device doesn’t know your bank account yet. Connect and sync first.',
    );
  }
  // One source carries the whole amount, under the same id as the receipt.
  return { id, amountMinor, splits: [{ id, amountMinor, method, cashAccountId: bank.id }] };
}

function receiptSource(part: Body, id: string, currency: string): ReceiptSource {
  const { payment_method: method, cash_account_id: source } = part;
  // A split must name its ledger account itself; unlike a single bank payment, it gets no usual
  // account filled in.
  if (part.bank_account_id || !isWayToPay(method) || !source) {
    throw new CodedError(
      'BAD_SPLITS',
      'Choose a verified cash/bank ledger source for every receipt; bank registry settlement needs a connection.',
    );
  }
  return { id, amountMinor: majorToMinor(part.amount, currency), method, cashAccountId: String(source) };
}
