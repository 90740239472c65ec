/*
 * Checks how a document made without a connection gets into the device's own book through
 * writeThrough, and what happens when it can't. The open function wires a fake platform, a counter
 * with its book and the offline engine into one set of functions, from which each test picks what
 * it needs. A sale is posted, refused with a reason or kept as a draft, and posted sales wait
 * until drainOutbox hands them to a sender. journalBody and quoteSale are checked as calculations
 * beside that path, the quote against what writeThrough posts.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { offlineEngine } from '../../../packages/database/engine.ts';
import { createV6OfflineCreate } from '../../../public/services/offline/offline-authority.ts';
import { cacheOfflineStockPolicy } from '../../../public/services/offline/offline-stock-policy.ts';
import { createOfflineStockDrafts } from '../../../public/services/offline/offline-stock-policy-drafts.ts';
import { createWriteThrough } from '../../../public/services/offline/post-to-engine.ts';
import { ApiError } from '../../../public/shared/api-error.ts';
import { idOf } from '../../database/book.ts';
import { DAY } from '../../database/posting/till.ts';
import { fakePlatform } from '../../fakes/platform.ts';
import { openCounter, stockPolicy } from './offline-counter.ts';

afterEach(() => {
  vi.unstubAllGlobals();
  // The tally of refusals is written straight onto globalThis and not through vi.stubGlobal, so
  // unstubbing leaves it alone. Without this line it would run on into the next test.
  globalThis.__ZARLEN_WRITE_THROUGH_FALLBACKS__ = undefined;
});

/**
 * Installs the engine as a global, so it has to run before a test posts anything. The result also
 * carries the counter's book and flush, which lets a test reach the storage behind writeThrough.
 */
function open() {
  const platform = fakePlatform();
  const counter = openCounter();
  vi.stubGlobal('__ZARLEN_V6_OFFLINE__', { create: createV6OfflineCreate(() => counter.book, offlineEngine) });
  return { ...counter, ...createWriteThrough(platform, createOfflineStockDrafts(platform)) };
}

/**
 * One unit at 500 minor units without tax comes to the 5.00 that the first test expects.
 */
const rice = { product_id: idOf('rice'), qty: 1, unit_price_minor: 500 };
const sale = { id: idOf('sale'), sale_date: DAY, tax_rate_ppm: 0, items: [rice] };

test('a document is posted or refused, and refusals are counted by their reason', () => {
  const { writeThrough, isWriteThroughEnabled } = open();
  expect(writeThrough('/pos/checkout', sale)).toMatchObject({ ok: true, id: sale.id, result: { total: '5.00' } });
  // The engaged flag tells a refusal by the engine from having no engine at all, which gives false
  // at the end of this test.
  expect(writeThrough('/pos/checkout', { ...sale, id: idOf('next'), items: [] })).toEqual({
    ok: false,
    reason: 'NO_ITEMS',
    sentence: 'A sale needs at least one line',
    engaged: true,
  });
  // The sale that was posted first is not in the tally, so the count is 1.
  expect(globalThis.__ZARLEN_WRITE_THROUGH_FALLBACKS__).toEqual({
    count: 1,
    byReason: { NO_ITEMS: 1 },
    last: { path: '/pos/checkout', reason: 'NO_ITEMS', at: '2026-03-02T09:00:00.000Z' },
  });
  vi.stubGlobal('__ZARLEN_V6_OFFLINE__', null);
  expect(isWriteThroughEnabled()).toBe(false);
  expect(writeThrough('/pos/checkout', sale)).toEqual({ ok: false, reason: 'disabled', engaged: false });
});

test('what needs a connection because of its stock is kept as a draft, or the person is told to keep the form', async () => {
  const { writeThrough, book, flush } = open();
  const medicine = { id: idOf('rice'), classification: 'regulated', version: '1' } as const;
  // The policy has to be in the book before the sale is tried. It marks the very id of rice as
  // regulated, so the same sale that posts in the first test is now held back.
  cacheOfflineStockPolicy(stockPolicy({}, [medicine]), book);
  const kept = writeThrough('/pos/checkout', sale);
  // This reason must be read before draftSave is awaited: the same result object gets a new reason
  // once the outcome of the draft is known.
  expect(kept).toMatchObject({ ok: false, engaged: true, reason: expect.stringMatching(/^Rice 5 kg is registered/) });
  expect(await kept.draftSave).toBe(true);
  expect(kept.reason).toMatch(/^Saved as a draft on this device; no sale or purchase was posted\. Rice/);

  // When flush resolves to false the write isn't confirmed, so the person must not be told that
  // the draft was saved.
  flush.mockResolvedValue(false);
  const lost = writeThrough('/pos/checkout', sale);
  expect(await lost.draftSave).toBe(false);
  expect(lost.reason).toMatch(/^Draft storage is not confirmed\. Keep this form open\. Saving this draft/);
});

test('a journal is sent only if it is a balanced entry over two accounts', () => {
  const { journalBody } = open();
  const [cash, sales] = [{ accountCode: '1000' }, { accountCode: '4000' }];
  // The short form, two codes and one amount, becomes two lines with the debit first and a zero on
  // the opposite side of each.
  expect(journalBody({ memo: 'Till', debitCode: '1000', creditCode: '4000', amountMinor: 100 })).toEqual({
    memo: 'Till',
    lines: [
      { accountCode: '1000', debit_minor: 100, credit_minor: 0 },
      { accountCode: '4000', debit_minor: 0, credit_minor: 100 },
    ],
  });
  // A party or memo that a line leaves out comes back as null, not undefined.
  expect(
    journalBody({
      id: 'j',
      lines: [
        { ...cash, debitMinor: 100, partyId: 'p' },
        { ...sales, creditMinor: 100 },
      ],
    }),
  ).toMatchObject({
    id: 'j',
    lines: [
      { party_id: 'p', memo: null },
      { credit_minor: 100, party_id: null },
    ],
  });
  // Both lines are on account 1100, which is refused below when no party is named. The different
  // parties make it a real move: 40 goes off what ali owes and onto bilal.
  const owed = (partyId: string) => ({ accountCode: '1100', partyId });
  const moved = {
    lines: [
      { ...owed('ali'), creditMinor: 40 },
      { ...owed('bilal'), debitMinor: 40 },
    ],
  };
  expect(journalBody(moved), 'what one customer owes goes to another').toMatchObject({
    lines: [{ party_id: 'ali' }, { party_id: 'bilal' }],
  });
  // A bad entry gives null and doesn't throw. Balance alone isn't enough: 'both sides' has 2
  // against 2 and 'an empty line' has 1 against 1, and they are refused all the same.
  for (const [what, spec] of Object.entries({
    'one line': { lines: [{ ...cash, debitMinor: 1 }] },
    'nothing at all': { lines: [] },
    'both sides': {
      lines: [
        { ...cash, debitMinor: 1, creditMinor: 1 },
        { ...sales, debitMinor: 1, creditMinor: 1 },
      ],
    },
    'an empty line': { lines: [{ ...cash, debitMinor: 1 }, { ...sales, creditMinor: 1 }, sales] },
    'no balance': {
      lines: [
        { ...cash, debitMinor: 100 },
        { ...sales, creditMinor: 90 },
      ],
    },
    'one account': {
      lines: [
        { ...cash, debitMinor: 1 },
        { ...cash, creditMinor: 1 },
      ],
    },
    'no amount': { debitCode: '1000', creditCode: '4000', amountMinor: 0 },
    'a broken amount': { debitCode: '1000', creditCode: '4000', amountMinor: 1.5 },
    'the same account': { debitCode: '1000', creditCode: '1000', amountMinor: 1 },
  })) {
    expect(journalBody(spec), what).toBeNull();
  }
});

test('sending the queue tells what became of it', async () => {
  const { writeThrough, drainOutbox, book } = open();
  const nothing = vi.fn();
  // Without a book there is no queue to read, which is reported as skipped. An empty queue is not
  // skipped, but the sender isn't called for it either.
  expect(await drainOutbox(null, nothing)).toMatchObject({ uploaded: 0, failed: 0, skipped: 'no-local' });
  expect(await drainOutbox(book, nothing)).toMatchObject({ uploaded: 0, failed: 0, pending: 0 });
  expect(nothing).not.toHaveBeenCalled();

  for (const name of ['one', 'two', 'three']) writeThrough('/pos/checkout', { ...sale, id: idOf(name) });
  const offline = () => Promise.reject(new ApiError('No connection'));
  // A sender that throws makes the whole batch of 2 count as failed, and nothing leaves the queue,
  // so 3 stay pending. The error is returned as text and not thrown.
  expect(await drainOutbox(book, offline, 2)).toEqual({ uploaded: 0, failed: 2, pending: 3, error: 'No connection' });
  // Answers for the second operation first; op_id is what ties an answer to its operation.
  const refuse = async ([first, second]: { op_id: string }[]) => [
    { op_id: String(second?.op_id), status: 'rejected' as const, reason: 'Period closed' },
    { op_id: String(first?.op_id), status: 'applied' as const },
  ];
  // Of the three, the applied one leaves the queue. The rejected one and the one beyond the limit
  // of 2 stay, so 2 are pending.
  expect(await drainOutbox(book, refuse, 2)).toEqual({
    uploaded: 1,
    failed: 1,
    pending: 2,
    reasons: ['Period closed'],
  });
});

test('a quote is what the engine posts', () => {
  const { quoteSale, writeThrough } = open();
  const items = [
    { qty: '2.5', unitPriceMinor: 333, taxRatePpm: 170_000 },
    { qty: 1, unitPriceMinor: 100, taxRatePpm: 0 },
  ];
  // 2.5 × 333 is 832.5, which rounds to 833, and with the 100 of the other line makes 933. Tax of
  // 17 percent on the first line is 142 after rounding, so the total is 933 + 142 = 1075.
  const quote = quoteSale({ items });
  expect(quote).toEqual({
    subtotalMinor: 933,
    discountMinor: 0,
    taxableMinor: 933,
    taxMinor: 142,
    roundingMinor: 0,
    totalMinor: 1075,
  });
  const lines = items.map(({ qty, unitPriceMinor, taxRatePpm }) => ({
    ...rice,
    qty,
    unit_price_minor: unitPriceMinor,
    tax_rate_ppm: taxRatePpm,
  }));
  // The rate of the whole sale is taken out, so the rates on the lines are the ones that make up
  // the 10.75.
  const { tax_rate_ppm: _, ...untaxed } = sale;
  expect(writeThrough('/sales', { ...untaxed, items: lines })).toMatchObject({ result: { total: '10.75' } });
  expect(() => quoteSale({ items: [] })).toThrow('at least one line');
});
