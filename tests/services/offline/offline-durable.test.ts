/*
 * Checks that sales, purchases and payments count as saved only once the book has been flushed to
 * storage. The tests queue answers for the flush to make a chosen step fail, then look at the
 * book, the drafts, the hold on uploads and the saved event. An attempt with an unknown outcome
 * stays in the book and keeps uploads held until a retry with the same document is stored. The
 * first import provides IndexedDB and stands ahead of the modules that may use it.
 */
import 'fake-indexeddb/auto';
import { afterEach, describe, expect, test, vi } from 'vitest';
import { offlineEngine } from '../../../packages/database/engine.ts';
import { areUploadsHeld } from '../../../public/local/unconfirmed-saves.ts';
import { createLocalJournalRecovery } from '../../../public/services/ledger/local-journal-recovery.ts';
import { attachV6OfflineAuthority } from '../../../public/services/offline/offline-authority-registration.ts';
import { createDurableDocuments } from '../../../public/services/offline/offline-durable.ts';
import { createDurableWriteThrough } from '../../../public/services/offline/offline-durable-write-through.ts';
import { offlineSaleWasNotPosted } from '../../../public/services/offline/offline-sales-checks.ts';
import { cacheOfflineStockPolicy } from '../../../public/services/offline/offline-stock-policy.ts';
import { createOfflineStockDrafts } from '../../../public/services/offline/offline-stock-policy-drafts.ts';
import { createCommandDrafts } from '../../../public/services/recovery/command-drafts.ts';
import { listen } from '../../../public/shared/events.ts';
import { idOf, SHOP } from '../../database/book.ts';
import { DAY, remember, rowCounts } from '../../database/posting/till.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { countOf, openCounter, stockPolicy } from './offline-counter.ts';

afterEach(() => void vi.unstubAllGlobals());

const id = idOf('sale');
const sale = {
  id,
  sale_date: DAY,
  tax_rate_ppm: 100_000,
  items: [{ product_id: idOf('rice'), qty: '2', unit_price: '2.50' }],
};
const purchase = {
  id: idOf('bill'),
  supplier_id: idOf('mill'),
  purchase_date: DAY,
  tax_rate_ppm: 0,
  items: [{ product_id: idOf('rice'), qty: '1', unit_cost: '1' }],
};
const NOTHING = 'Could not save on this device; nothing was recorded. Free up space and try again.';

/**
 * Builds on the counter and adds what durable saving needs. The context has to be completed and
 * the authority attached before a document is saved, and one drafts store is shared by the sale,
 * purchase and write-through functions, so a test sees the drafts that they make.
 */
function openDesk() {
  const counter = openCounter();
  const { book } = counter;
  const key = `${SHOP}:offline-sales-context-v1`;
  // The remembered context is read back and extended, because writing a new one would lose the tax
  // rates it already holds.
  const context = JSON.parse(String(book.db.get('SELECT value FROM settings WHERE key = ?', [key])?.value));
  const settings = { functional_currency: 'PKR' };
  // There are no periods and none is required, so the day of a sale is not refused for lack of
  // one.
  remember(book, key, { ...context, settings, periods: [], periodPolicy: { require_configured_period: false } });
  attachV6OfflineAuthority(() => book, offlineEngine);
  const platform = fakePlatform();
  const drafts = createOfflineStockDrafts(platform);
  const { createDurableOfflineSale: sell, createDurableOfflinePurchase: buy } = createDurableDocuments(
    platform,
    drafts,
  );
  const { writeThroughDurable } = createDurableWriteThrough(platform, drafts, {
    createDurableOfflinePurchase: buy,
  });
  const saved = vi.fn();
  listen(platform.page, 'zarlen:offline-sale-saved', saved);
  return { ...counter, drafts, sell, buy, saved, platform, writeThroughDurable };
}

describe('a sale', () => {
  test('is saved when the book is stored, whatever was tried before, and once', async () => {
    const { book, flush, sell, saved } = openDesk();
    // The first flush comes before the posting. When it fails the sale is not in the book, so the
    // message can say for certain that nothing was recorded.
    flush.mockResolvedValueOnce(false);
    await expect(sell('/sales', sale)).rejects.toThrow(NOTHING);
    expect([countOf(book, 'sales'), offlineSaleWasNotPosted(id)]).toEqual([0, true]);

    // The first flush passes and the sale is posted. The second, which should store it, fails, and
    // by then it can no longer be said whether the device has it. Uploads must already be held at
    // that moment, or a sale could be sent that the device might lose.
    flush
      .mockImplementationOnce(async () => true)
      .mockImplementationOnce(async () => {
        expect(areUploadsHeld(book)).toBe(true);
        throw new Error('The disk is full');
      });
    await expect(sell('/sales', sale)).rejects.toMatchObject({
      message: expect.stringContaining('It isn’t known whether this device saved it'),
      cause: { message: 'The disk is full' },
    });
    // The sale is no longer known to be unposted, the hold remains, and no saved event has been
    // sent.
    expect([areUploadsHeld(book), offlineSaleWasNotPosted(id), saved.mock.calls]).toEqual([true, false, []]);

    // Counted after the unclear attempt, so the sale is already included and the retries below
    // must add no rows.
    const before = rowCounts(book);
    // The clone has the same content but is another object, and the path is spelled differently.
    // The retry is still recognised as the same sale.
    const answer = await sell('/api/sales/', structuredClone(sale));
    expect(answer).toMatchObject({ id, total: '5.50' });
    expect(await sell('/sales', sale)).toEqual(answer);
    expect(rowCounts(book)).toEqual(before);
    expect(areUploadsHeld(book)).toBe(false);
    expect(saved).toHaveBeenCalledWith({ id, tenantId: SHOP }, expect.anything());

    // The id is the same but the quantity is 3 instead of 2, so this is a conflict and not a
    // repeat.
    const other = { ...sale, items: [{ ...sale.items[0], qty: '3' }] };
    await expect(sell('/sales', other)).rejects.toMatchObject({ status: 409, code: 'IDEMPOTENCY_CONFLICT' });
  });

  test.each([
    [{ calculation_version: 1 }, 'BAD_SALE_VERSION'],
    [{ items: [{ ...sale.items[0], service_id: idOf('sewing') }] }, 'BAD_SERVICE_LINE'],
    [{ service_items: [{ service_id: idOf('sewing') }] }, 'SERVICE_ACCESS_REQUIRED'],
    [{ due_date: '2026-02-30' }, 'Choose a valid invoice due date. Your draft is kept.'],
    [{ notes: 'x'.repeat(2_001) }, 'Invoice notes must contain at most 2000 characters. Your draft is kept.'],
    [{ bank_account_id: idOf('1010') }, 'OFFLINE_BANK_REVIEW_REQUIRED'],
    [{ payment_method: 'card' }, 'OFFLINE_TENDER_UNSUPPORTED'],
    [{ payment_method: 'credit' }, 'OFFLINE_TENDER_UNSUPPORTED'],
    [{ payment_method: 'credit', customer_id: idOf('buyer'), amount_received: '1' }, 'OFFLINE_TENDER_UNSUPPORTED'],
    [{ payment_splits: [{ amount: '5.50' }] }, 'BAD_SPLITS'],
    [{ tax_rate_ppm: 50_000 }, 'OFFLINE_TAX_REVIEW_REQUIRED'],
    [{ sale_date: '2026' }, 'OFFLINE_TAX_REVIEW_REQUIRED'],
    [{ items: [{ ...sale.items[0], qty: '101' }] }, 'INSUFFICIENT_STOCK'],
  ])('that the device may not decide is refused before anything is written: %o', async (change, reason) => {
    const { book, sell } = openDesk();
    const before = rowCounts(book);
    // If the sale went through, its answer would land here with neither code nor message, and the
    // next comparison would fail.
    const error = await sell('/sales', { ...sale, ...change }).catch((refusal) => refusal);
    expect(error.code ?? error.message).toBe(reason);
    if (reason === 'INSUFFICIENT_STOCK') expect(error.status).toBe(409);
    // A refusal at this stage leaves the sale known to be unposted and holds no uploads, so the
    // user can correct it and try again.
    expect([rowCounts(book), offlineSaleWasNotPosted(id), areUploadsHeld(book)]).toEqual([before, true, false]);
  });

  test('on credit owes the whole amount, and receipts from several accounts keep their ids', async () => {
    const { book, sell } = openDesk();
    const customer_id = idOf('buyer');
    // Nothing is received on credit, so this sale adds no payment row to those counted at the end.
    await sell('/sales', { ...sale, customer_id, payment_method: 'credit' });
    const part = (amount: string, code: string) => ({ amount, payment_method: 'cash', cash_account_id: idOf(code) });
    const payment_id = '0190a000-0000-7000-8000-0000000000aa';
    // 2.50 and 3 make up the 5.50 received, and each part becomes a payment of its own.
    const payment_splits = [part('2.50', '1000'), part('3', '1000')];
    await sell('/sales', {
      ...sale,
      id: idOf('split'),
      customer_id,
      amount_received: '5.50',
      payment_id,
      payment_splits,
    });
    // Ordering by amount puts the part of 2.50 first. It keeps the id given for the receipt, while
    // the second part gets a generated one in the form of a version 7 UUID.
    const payments = book.db.all('SELECT id FROM payments ORDER BY amount_minor').map((row) => row.id);
    expect(payments).toEqual([
      payment_id,
      expect.stringMatching(/^[0-9a-f]{8}-[0-9a-f]{4}-7[0-9a-f]{3}-8[0-9a-f]{3}-/),
    ]);
  });

  test('ends with its business', async () => {
    const { flush, sell, signIn, saved } = openDesk();
    // The user changes during the second flush, when the sale has already been posted. The attempt
    // must then end with an error and without a saved event, because the page now belongs to
    // somebody else.
    flush
      .mockImplementationOnce(async () => true)
      .mockImplementationOnce(async () => {
        signIn({ userId: 'somebody else' });
        return true;
      });
    await expect(sell('/sales', sale)).rejects.toMatchObject({ code: 'API_SESSION_CHANGED' });
    expect(saved).not.toHaveBeenCalled();
  });

  test('of medicine is kept as a draft', async () => {
    const { book, drafts, sell } = openDesk();
    // This replaces the counter's policy with one that is enabled and lists rice as regulated, so
    // its sale needs a connection.
    cacheOfflineStockPolicy(stockPolicy({}, [{ id: idOf('rice'), classification: 'regulated', version: '1' }]), book);
    await expect(sell('/sales', sale)).rejects.toMatchObject({
      draftSaved: true,
      message: expect.stringContaining('Saved as a draft on this device; no sale or purchase was posted.'),
    });
    // The draft keeps the path along with the body, so it is known which kind of document it was.
    expect(drafts.offlineStockDrafts(book)).toMatchObject([{ path: '/sales', body: { id } }]);
  });
});

describe('a purchase', () => {
  test('is kept before it is posted, and holds the uploads until it is stored', async () => {
    const { book, drafts, flush, buy } = openDesk();
    // A purchase flushes once more than a sale, because its draft is stored before anything is
    // posted. Here that second flush fails: the draft is in the book, but no purchase is.
    flush.mockResolvedValueOnce(true).mockResolvedValueOnce(false);
    await expect(buy('/purchases', purchase)).rejects.toThrow('Saving this draft on the device');
    expect([countOf(book, 'purchases'), drafts.offlineStockDrafts(book).length]).toEqual([0, 1]);

    // The check and the draft are stored this time, and the third flush, after the posting, fails.
    // The purchase is in the book and its uploads are held.
    flush.mockResolvedValueOnce(true).mockResolvedValueOnce(true).mockResolvedValueOnce(false);
    const answered = { ...purchase, keeps_count: true };
    await expect(buy('/purchases', answered)).rejects.toMatchObject({ code: 'OFFLINE_SAVE_UNCONFIRMED' });
    expect([countOf(book, 'purchases'), areUploadsHeld(book)]).toEqual([1, true]);

    // The form was opened anew: what a stock count had found is not asked again.
    expect(await buy('/purchases', { ...purchase, keeps_count: null })).toMatchObject({
      id: purchase.id,
      total: '1.00',
    });
    // The retry stored the existing purchase, so the count stays at 1. Only now is the hold
    // released and the draft removed.
    expect([countOf(book, 'purchases'), areUploadsHeld(book)]).toEqual([1, false]);
    expect(drafts.offlineStockDrafts(book)).toEqual([]);
  });

  test('that was refused stays in its form, not for ever among the drafts', async () => {
    const { book, drafts, buy } = openDesk();
    // One at 1.00 with 17% tax gives 17 minor units, while the body claims 5.
    const tooMuch = { ...purchase, tax_rate_ppm: 170_000, tax_minor: 5 };
    await expect(buy('/purchases', tooMuch)).rejects.toMatchObject({ status: 409 });
    // The draft made for this attempt is taken away again with the refusal.
    expect([countOf(book, 'purchases'), drafts.offlineStockDrafts(book)]).toEqual([0, []]);

    // What waited there for its review has no form.
    await drafts.prepareOfflineStockIntent(book, '/purchases', purchase);
    await expect(buy('/purchases', tooMuch)).rejects.toMatchObject({ status: 409 });
    // A refused attempt removes only a draft that it made itself; this one was there before and
    // stays.
    expect(drafts.offlineStockDrafts(book).length).toBe(1);
  });

  test('with terms that only the server knows is refused', async () => {
    const { buy } = openDesk();
    await expect(buy('/purchases', { ...purchase, discount: '1' })).rejects.toMatchObject({
      code: 'OFFLINE_PURCHASE_TERMS_UNSUPPORTED',
    });
    // A discount of 0.00 is no term at all, so the same purchase is now accepted.
    expect(await buy('/purchases', { ...purchase, discount: '0.00' })).toMatchObject({ total: '1.00' });
  });
});

describe('the shell', () => {
  test('hears why a purchase was refused, and fails for what has no durable way', async () => {
    const { writeThroughDurable: post } = openDesk();
    // A refusal comes back as a result with its reason and does not throw, so the caller must look
    // at ok.
    expect(await post('/purchases', { ...purchase, notes: 'Late' })).toMatchObject({
      ok: false,
      engaged: true,
      id: purchase.id,
      reason: expect.stringContaining('need online review'),
    });
    // The caller is no longer current, so the purchase is not reported as saved. The next call
    // with the same body succeeds.
    expect(await post('/purchases', purchase, { current: () => false })).toMatchObject({ ok: false });
    expect(await post('/purchases', purchase)).toMatchObject({ ok: true, id: purchase.id });
    // A path without a durable way is an error of the caller and is thrown, unlike the refusals
    // above.
    await expect(post('/expenses', purchase)).rejects.toThrow('Unsupported durable payment destination or identity');
  });

  test('pays once, also when the first payment was not known to be stored', async () => {
    const { book, flush, platform, writeThroughDurable: post } = openDesk();
    const { tenantId, userId } = book.identity;
    // The remembered sign-in names the same user and business as the open book.
    const kept = { userId, businessId: tenantId, role: 'owner', currency: 'PKR' };
    const getCachedAuth = async () => kept;
    vi.stubGlobal('ZarlenOfflineAuth', { getCachedAuth, offlineReferenceAccessRefused: () => false });
    // The recovery journal uses the desk's platform and is shared by the attempts below, so a
    // later one can find what an earlier one left.
    vi.stubGlobal('ZarlenLocalJournalRecovery', createLocalJournalRecovery(createCommandDrafts(platform)));
    const payment = { direction: 'receipt', party_id: idOf('buyer'), payment_date: DAY, amount: '2', method: 'cash' };

    // Here the currency is compared as written, so 'pkr' differs from the 'PKR' of the business.
    await expect(post('/payments', { ...payment, id: idOf('paid'), currency: 'pkr' })).rejects.toThrow(
      'Payment currency differs from this business.',
    );
    // The flush fails once, so this payment's storage remains unconfirmed.
    flush.mockResolvedValueOnce(false);
    await expect(post('/payments', { ...payment, id: idOf('paid') })).rejects.toThrow('awaiting durable storage');
    // The second attempt has the same content but a new id. It is answered with the id of the
    // first payment, and the book holds one payment, so the money is not recorded twice.
    const again = await post('/payments', { ...payment, id: idOf('paid-2') });
    expect([again, countOf(book, 'payments')]).toEqual([{ ok: true, engaged: true, id: idOf('paid') }, 1]);
  });
});
