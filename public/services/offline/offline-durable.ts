/*
 * Checks a sale or a purchase on this device and posts it to the local book through a durable
 * save. Both kinds take the same way: the body is stamped and copied, its terms are checked,
 * earlier writes are stored, and then the document is posted. What depends on the book, such as
 * tax, period and stock, is asked inside the posting transaction, and only of a new document. The
 * page hears of it once the save has ended.
 */
import { isWayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { isCalendarDay } from '../../../packages/shared/calendar-day.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import { send } from '../../shared/events.ts';
import { pageMoney } from '../../shared/money.ts';
import { receiptIdOf, receiptSeed } from '../../shared/receipt-ids.ts';
import { type OfflineCreateAnswer, stampCreateBody } from '../document-identity.ts';
import { digestOf } from '../recovery/submission-intents.ts';
import { enabledModules } from '../session/enabled-modules.ts';
import { type Body, checkPurchaseTerms, isPresent, linesIn, says } from './offline-body-map-values.ts';
import { beginDurableSave } from './offline-durable-save.ts';
import { dataUnavailable } from './offline-sales-book.ts';
import { askWhenItCame, askWhenItLeft, checkOfflineSalePeriod, checkOfflineSaleTax } from './offline-sales-checks.ts';
import type { OfflineStockDrafts } from './offline-stock-policy-drafts.ts';

/**
 * Sales and purchases without the server. When one of these ends, the document is stored on this device; a failure says
 * whether something may have been recorded. The id goes into the caller's own body at once, so the same body sent again
 * is the same document.
 */
export interface DurableDocuments {
  createDurableOfflineSale(path: string, given: unknown): Promise<OfflineCreateAnswer>;
  createDurableOfflinePurchase(path: string, given: unknown): Promise<OfflineCreateAnswer>;
}

/**
 * An `/api` prefix and a closing slash are optional: `/api/sales/` and `/pos/checkout` pass,
 * `/sales/1` doesn't.
 */
const SALE_PATH = /^(?:\/api)?\/(?:sales|pos\/checkout)\/?$/;
const PURCHASE_PATH = /^(?:\/api)?\/purchases\/?$/;
/**
 * The refusal in `receiptIds` spells this limit out in words, so the two change together.
 */
const MAX_SPLITS = 20;
const MAX_NOTES = 2_000;

export function createDurableDocuments({ page }: Pick<Platform, 'page'>, drafts: OfflineStockDrafts): DurableDocuments {
  return {
    async createDurableOfflineSale(path, given) {
      if (!SALE_PATH.test(path)) throw new Error('Unsupported offline sales destination');
      checkVersion(given);
      const body = stampedCopy(path, given);
      // The checks of a sale rely on the enabled modules, so these too must stay the same until
      // the sale is stored.
      const save = beginDurableSave('sale', body.id, drafts, () => [enabledModules()?.join('|')]);
      checkSaleTerms(body);
      await save.storeEarlier();
      if (isPresent(body.payment_splits)) {
        // Worked out before `post`, because hashing has to be awaited and the check inside the
        // transaction can't wait.
        body.offline_receipt_ids = await receiptIds(body);
        save.verify();
      }
      const answer = await save.post(path, body, () => {
        checkOfflineSaleTax(body, save.book);
        checkOfflineSalePeriod(body.sale_date, save.book);
        askWhenItLeft(body, save.book);
      });
      send(page, 'zarlen:offline-sale-saved', { id: answer.id, tenantId: save.book.identity.tenantId });
      return answer;
    },

    async createDurableOfflinePurchase(path, given) {
      if (!PURCHASE_PATH.test(path)) throw new Error('Unsupported offline purchase destination');
      const body = stampedCopy(path, given);
      const save = beginDurableSave('purchase', body.id, drafts);
      checkPurchaseTerms(body, save.book.identity.functionalCurrency);
      await save.storeEarlier();
      // A purchase already posted on other terms fails here, before a stock draft is prepared for
      // it.
      save.checkTerms(body);
      const forget = await drafts.prepareOfflineStockIntent(save.book, path, body);
      save.verify();
      const check = () => {
        checkOfflineSalePeriod(body.purchase_date ?? body.order_date, save.book);
        askWhenItCame(body, save.book);
      };
      // `forget` is called if posting fails and the book holds nothing of this purchase.
      const answer = await save.post(path, body, check, forget);
      send(page, 'zarlen:stock-drafts-changed');
      return answer;
    },
  };
}

type StampedBody = Record<string, unknown> & { id: string };

function stampedCopy(path: string, given: unknown): StampedBody {
  // Stamping comes before copying, so that the id lands in the caller's own object. The copy keeps
  // later edits of the form out of the save; passing through JSON also drops undefined members.
  const body = stampCreateBody(path, isRecord(given) ? given : {});
  return JSON.parse(JSON.stringify(body));
}

function checkVersion(given: unknown): void {
  const version = isRecord(given) ? given.calculation_version : undefined;
  // A sale that names no version passes, as do 2 and '2'; 1 is refused.
  if (!isPresent(version) || version === 2 || version === '2') return;
  throw refusal(
    'This sale calculation version is unsupported. Update the application and review the retained draft.',
    'BAD_SALE_VERSION',
  );
}

/** What the device can't decide, it leaves to the server. */
function checkSaleTerms(body: Body): void {
  // A single service line among the items refuses the whole sale.
  if (linesIn(body.items).some((line) => line.service_id || line.line_type === 'service')) {
    throw refusal(
      'Service lines must use the service catalogue. Review this draft; nothing was posted.',
      'BAD_SERVICE_LINE',
    );
  }
  // While the modules are unknown, the sale is refused as if services were off.
  if (says(body, 'service_items') && !enabledModules()?.includes('services')) {
    throw refusal(
      'Service sales are not enabled for this business. Reconnect to review business access; your draft is kept.',
      'SERVICE_ACCESS_REQUIRED',
      403,
    );
  }
  const { due_date, notes } = body;
  if (isPresent(due_date) && !isCalendarDay(due_date)) {
    throw new Error('Choose a valid invoice due date. Your draft is kept.');
  }
  if (isPresent(notes) && (typeof notes !== 'string' || notes.length > MAX_NOTES)) {
    throw new Error('Invoice notes must contain at most 2000 characters. Your draft is kept.');
  }
  if (says(body, 'cash_account_id', 'bank_account_id')) {
    throw refusal(
      'This selected payment source needs an online review. No default source was substituted; your draft is kept.',
      'OFFLINE_BANK_REVIEW_REQUIRED',
    );
  }
  if (!isOfflineTender(body)) {
    throw refusal(
      'Offline you can sell for cash, by bank or on account. Other payments need the internet. Your sale is kept.',
      'OFFLINE_TENDER_UNSUPPORTED',
    );
  }
}

/** "Other" is what credit has become by now: a customer owes the whole sale. */
function isOfflineTender({ payment_method, customer_id, amount_received, currency }: Body): boolean {
  // A missing method counts as cash, and case doesn't matter. "Other" passes only with a customer
  // and nothing received: with an amount of 5 it is refused, with 0 or none it is accepted.
  const tender = String(payment_method || 'cash').toLowerCase();
  if (tender !== 'other') return isWayToPay(tender) || tender === 'credit';
  return Boolean(customer_id) && isZero(amount_received, currency);
}

function isZero(amount: unknown, currency: unknown): boolean {
  if (!isPresent(amount) || amount === '') return true;
  // Compared in exact minor units, so "0.00" is zero and "0.01" in a currency with cents is not.
  return pageMoney().toMinorExact(String(amount), currency ? String(currency) : undefined) === 0n;
}

/** The ids of the receipts, one for each account from which the customer pays. */
async function receiptIds({ payment_splits: splits, customer_id, payment_id }: Body): Promise<string[]> {
  if (!Array.isArray(splits) || splits.length === 0 || splits.length > MAX_SPLITS || !customer_id) {
    throw new ApiError('Select a customer and one to twenty receipt sources. Your draft is kept.', {
      code: 'BAD_SPLITS',
    });
  }
  // Asked even for a single split, which needs no digest.
  if (!globalThis.crypto?.subtle) throw dataUnavailable('secure receipt identity support on this device');
  // The first receipt keeps the payment's own id; the others are derived from that id and their
  // position. Three splits give `payment_id`, then the ids for positions 1 and 2, in the order of
  // the splits. As nothing random goes in here, the order of the splits must not change between
  // two attempts at the same sale.
  const first = String(payment_id);
  return Promise.all(
    splits.map(async (_, at) => (at === 0 ? first : receiptIdOf(await digestOf(receiptSeed(first, at))))),
  );
}

const refusal = (message: string, code: string, status = 409) => new ApiError(message, { status, code });
