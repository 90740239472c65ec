import {
  RATED_CODES,
  taxReviewRefusal,
  taxRulesOn,
  UNRATED_CODES,
} from '../../../packages/accounting-core/tax-review.ts';
import type { LocalBook } from '../../../packages/database/open-book.ts';
import { businessToday, defaultWarehouse } from '../../../packages/database/posting/posting.ts';
import { countedThen, FOUND_MORE, foundBefore, WERE_COUNTED } from '../../../packages/database/posting/typed-late.ts';
import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { ApiError } from '../../shared/api-error.ts';
import { isDocumentId } from '../document-identity.ts';
import { type Body, linesIn, pick, textOf } from './offline-body-map-values.ts';
import { offlineSalesBook, periodsOn, readSetting } from './offline-sales-book.ts';
import { isPeriodPolicy, offlineSalesContext, periodsUnavailable } from './offline-sales-caches.ts';
import { bookHolds } from './offline-stock-policy.ts';

const NO_DAY = 'Choose a valid sale date. Your draft is kept.';

/** Refuses a sale that the server would tax otherwise than its body says. */
export function checkOfflineSaleTax(sale: Body, book: LocalBook = offlineSalesBook()): void {
  if (!sale.sale_date) throw new Error(NO_DAY);
  const { rates, location } = offlineSalesContext(book);
  const day = String(sale.sale_date);
  const seen = new Map<string, string | undefined>();
  for (const line of [...linesIn(sale.items), ...linesIn(sale.service_items)]) {
    const code = textOf(line.tax_code ?? sale.tax_code) ?? 'STD';
    const rate = textOf(line.tax_rate_ppm ?? sale.tax_rate_ppm);
    if (![...RATED_CODES, ...UNRATED_CODES].includes(code)) {
      throw refusal(
        `The ${code} tax classification needs an online sale. Your draft is kept.`,
        'OFFLINE_TAX_CLASSIFICATION_UNSUPPORTED',
      );
    }
    const problem = taxReviewRefusal(location.history, rates, day, [code], { [code]: rate });
    if (problem) throw refusal(problem, 'OFFLINE_TAX_REVIEW_REQUIRED', 422);

    const [rule] = taxRulesOn(rates, code, day);
    if (UNRATED_CODES.includes(code) && Number(rule?.rate_ppm) !== 0) {
      throw refusal(
        `Review the configured ${code} rule before posting; this classification requires an explicit reviewed zero rate.`,
        'OFFLINE_TAX_REVIEW_REQUIRED',
        422,
      );
    }
    const mode = pick(line, 'price_mode') ?? sale.price_mode;
    if (mode && mode !== rule?.mode) {
      throw refusal(
        'By the tax settings, tax is added to prices in another way. Load the lists again and check the prices.',
        'OFFLINE_TAX_MODE_UNSUPPORTED',
      );
    }
    if (seen.has(code) && seen.get(code) !== rate) throw new Error('Tax rates disagree within the sale');
    seen.set(code, rate);
  }
}

/** Refuses a day on which the server would take no document. */
export function checkOfflineSalePeriod(day: unknown, book: LocalBook = offlineSalesBook()): void {
  if (!isCalendarDay(day)) throw new Error(NO_DAY);
  const { periods, periodPolicy } = offlineSalesContext(book);
  if (!Array.isArray(periods) || !isPeriodPolicy(periodPolicy)) throw periodsUnavailable();
  const deciding = periodsOn(day, book, periods);
  if (deciding.some(({ status }) => status !== 'open')) {
    throw refusal(
      'The fiscal period is closed or locked. Choose an open sale date; your draft is kept.',
      'PERIOD_CLOSED',
    );
  }
  if (!deciding.some(({ start }) => start <= day) && periodPolicy.require_configured_period) {
    throw refusal(
      'No configured fiscal period covers this sale date. Synchronize an open period before selling; your draft is kept.',
      'PERIOD_NOT_CONFIGURED',
    );
  }
}

/** Refuses a purchase whose goods a stock count may have found already, until somebody says so. The server asks the same. */
export const askWhenItCame = (purchase: Body, book: LocalBook): void =>
  askOfCount(purchase, book, {
    day: String(pick(purchase, 'purchase_date', 'order_date')),
    asks: 'came',
    sentence: FOUND_MORE,
    counted: foundBefore,
  });

/** Refuses a sale of an earlier day whose goods were counted on that day, likewise. */
export function askWhenItLeft(sale: Body, book: LocalBook): void {
  const day = String(sale.sale_date);
  if (day < businessToday(book))
    askOfCount(sale, book, { day, asks: 'happened', sentence: WERE_COUNTED, counted: countedThen });
}

interface CountQuestion {
  readonly day: string;
  readonly asks: string;
  readonly sentence: string;
  readonly counted: typeof foundBefore;
}

function askOfCount(document: Body, book: LocalBook, { day, asks, sentence, ...look }: CountQuestion): void {
  const place = pick(document, 'warehouse_id', 'warehouseId') ?? defaultWarehouse(book);
  // What takes the place of another document has its moment.
  if (document.keeps_count !== null || document.replaces || !place) return;
  const goods = linesIn(document.items).map((line) => ({
    productId: String(pick(line, 'product_id', 'productId')),
    qty: String(pick(line, 'qty')),
  }));
  const counted = look.counted(book.raw(), day, String(place), goods);
  if (counted.length > 0) throw new ApiError(sentence, { status: 409, code: 'COUNTED_SINCE', body: { counted, asks } });
}

/** True when the book has nothing of the ticket, so that it may be changed and entered again. */
export function offlineSaleWasNotPosted(id: unknown): boolean {
  if (!isDocumentId(id)) throw new Error('The original offline ticket identity is required.');
  return holdsNothingOf(offlineSalesBook(), 'sale', id);
}

export type DurableDocument = 'sale' | 'purchase';

/** The book has neither the document nor the record of its terms. */
export function holdsNothingOf(book: LocalBook, document: DurableDocument, id: unknown): boolean {
  return !bookHolds(book, `${document}s`, id) && readSetting(book, intentKey(book, document, id)) === undefined;
}

/** Under which the book keeps the terms with which the device posted a document. */
export const intentKey = ({ identity }: LocalBook, document: DurableDocument, id: unknown) =>
  `${identity.tenantId}:offline-${document}-intent:${id}`;

const refusal = (message: string, code: string, status = 409) => new ApiError(message, { status, code });
