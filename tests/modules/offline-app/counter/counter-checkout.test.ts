// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { CodedError } from '../../../../packages/shared/coded-error.ts';
import { installCounterCheckout } from '../../../../public/modules/offline-app/counter/counter-checkout.ts';
import { installCounterPolicy } from '../../../../public/modules/offline-app/counter/counter-policy.ts';
import { installCounterReceipt } from '../../../../public/modules/offline-app/counter/counter-receipt.ts';
import { installCounterRefusals } from '../../../../public/modules/offline-app/counter/counter-refusals.ts';
import { installSaleReview } from '../../../../public/modules/offline-app/counter/counter-sale-review.ts';
import { installLocalDocuments } from '../../../../public/modules/offline-app/forms/local-documents.ts';
import { installConfirmCounterSaleStorage } from '../../../../public/services/shell-confirm-counter-sale-storage.ts';
import type { AuthorityResult } from '../../../../public/shared/authority-result.ts';
import { putOff } from '../../../../public/shared/put-off.ts';
import type { StockItem } from '../../../../public/shared/shell-records.ts';
import { businessKeys, ownedKeys } from '../../../../public/shared/storage-keys.ts';
import { openCounter, rule } from '../counter.ts';

// openTill stubs its globals anew for each test, so nothing stubbed may stay behind for the next
// one.
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/**
 * ensureUid gives this id to a sale, and the posted answer carries the same one, so the tests can
 * match the two.
 */
const SALE = '0190c000-0000-7000-8000-000000000001';
/**
 * Amounts in minor units are hundredths: 10_000n is 100.00. The refusal tests add a discount to
 * GOODS and leave the rest as it is.
 */
const LINE = { subtotal: '100.00', subtotalMinor: 10_000n, discountMinor: 0n, taxMinor: 0n, totalMinor: 10_000n };
const GOODS = { subtotalMinor: 10_000n, lines: [LINE] };
/**
 * The default total is one item at 100.00 plus 17% tax. Another total changes that figure alone;
 * the tax stays at 17.00.
 */
const posted = (total = '117.00'): AuthorityResult => ({
  ok: true,
  id: SALE,
  result: { total, tax_amount: '17.00', currency: 'PKR' },
});

/** A till with two things on the bill, and cash that covers them. */
function openTill({ role = 'owner', settings = {}, goods = [{}] as Partial<StockItem>[] } = {}) {
  // The stubs below read this object at the moment they are called, so a test can change an answer
  // between two presses, or while a sale is under way.
  const device = {
    answer: posted(),
    holdsSale: true,
    flushes: true,
    lastReceipt: 0,
    /** Ends the offer of a PIN, which a sale without a connection waits for. */
    closeOffer: undefined as (() => void) | undefined,
    offersPin: false,
  };
  const identity = { tenantId: 'shop', userId: 'karim', role, currency: 'PKR' };
  const session = { context: () => identity, generation: () => 1, key: (base: string) => `${base}:shop` };
  vi.stubGlobal('ZarlenTenantSession', session);
  vi.stubGlobal('ZarlenUploader', {
    isAuthenticated: () => true,
    session: () => ({ role }),
    get: async () => settings,
  });
  vi.stubGlobal('__ZarlenOfflineSales', { checkPeriod: () => {}, context: () => null });
  // The book answers any query with the same row. It returns undefined once holdsSale is false,
  // which is how a test makes a stored sale disappear.
  const book = {
    identity,
    cursor: () => 1,
    raw: () => ({ get: () => (device.holdsSale ? { 1: 1, number: device.lastReceipt } : undefined) }),
  };
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', book);
  vi.stubGlobal('ZarlenDB', { db: { getLocalDatabase: () => book, flush: async () => device.flushes } });
  // The installer runs again for each till, so the global of the till before is removed first.
  Reflect.deleteProperty(globalThis, 'DodevaVhellConfirmCounterSaleStorage');
  installConfirmCounterSaleStorage();

  const writeThroughSale = vi.fn((_sale: { uid?: string }) => device.answer);
  // Every item gets a uid and a sync mark unless the test overrides them. An empty `sy` is what
  // makes an item count as unknown to the server.
  const known = { uid: 'known', sy: 'known', p: '100' };
  const till = openCounter(
    goods.map((item) => ({ ...known, ...item })),
    [rule('STD', 170_000), rule('ZERO', 0)],
    [
      installLocalDocuments,
      installCounterPolicy,
      installCounterRefusals,
      installSaleReview,
      installCounterReceipt,
      installCounterCheckout,
      () => ({ writeThroughSale, ensureUid: () => SALE, bookLocked: () => false, billNeedsServer: () => false }),
      () => ({ queue: () => {} }),
      () => ({
        // The PIN is offered once per till: as soon as closeOffer is set, a further press goes on
        // without it.
        mayOfferPin: () => device.offersPin && !device.closeOffer,
        offerPin: () =>
          new Promise<void>((close) => {
            // Keeping the resolver leaves the press hanging until the test closes the offer
            // itself.
            device.closeOffer = close;
          }),
      }),
    ],
  );
  till.S.taxLocationPolicy = [];
  // With a till number in place the first receipt can be numbered at once. Without one the sale
  // waits for the server, as a later test shows.
  till.platform.storage.local.write(ownedKeys.documentNumbers('shop'), '{"till":1}');
  for (const { c } of till.D.items) till.addLine(c);
  // 1000 covers the bills in these tests, so a sale isn't held up for lack of cash unless a test
  // types a smaller sum.
  till.type('#posTender', '1000');
  return {
    till,
    device,
    writeThroughSale,
    // Settling after the tap lets the promises run on but doesn't move the clock. What waits on a
    // timer needs platform.advance as well.
    async press(button = '#posComplete') {
      till.tap(button);
      await till.platform.settle();
    },
    // The result is undefined when the element isn't on the page, and the tests use that to show
    // that no review panel is open.
    text: (selector: string) => till.$(selector)?.textContent?.replace(/\s+/g, ' ').trim(),
  };
}

/**
 * Taken from openTill itself, so the prepare steps below keep up with whatever it returns.
 */
type Till = ReturnType<typeof openTill>;

// Each case gives the item as it is rung up, a step that runs after that, and the sentence to
// expect. The tax rate of its own has to come in the later step, because an item that has one from
// the start can't be put on the bill at all.
test.each<[string, Partial<StockItem>, (till: Till) => void, string]>([
  [
    'an item that the server doesn’t know',
    { sy: '' },
    () => {},
    'Sale was not posted: an item has not reached the server yet.',
  ],
  [
    'no sales controls',
    {},
    () => vi.stubGlobal('__ZarlenOfflineSales', undefined),
    'The sales settings are missing on this device. Connect and open the app again. Your bill is kept.',
  ],
  [
    'a zero-rated item without its tax code',
    { t: 0 },
    ({ till }) => Object.assign(till.S, { serverStd: 17 }),
    'Sale was not posted: "Item 0" is marked zero-rated',
  ],
  [
    'an item that has got a tax rate of its own',
    {},
    ({ till }) => Object.assign(till.item('I0') ?? {}, { t: 2 }),
    'Sale was not posted: "Item 0" has a tax rate of its own',
  ],
  [
    'an item that the device book lacks',
    {},
    ({ device }) => Object.assign(device, { answer: { ok: false, reason: 'NO_PRODUCT' } }),
    'Sale was not posted: an item in this sale has not reached',
  ],
])('%s refuses the sale and leaves the bill', async (_case, item, prepare, sentence) => {
  const shop = openTill({ goods: [item] });
  prepare(shop);
  await shop.press();
  expect(shop.till.said()).toContain(sentence);
  expect(shop.till.bill()).toEqual(['I0 1']);
  // A refusal must leave no sale waiting for review and no invoice in the list, or the next press
  // would start from a half-finished sale.
  expect([shop.till.COUNTER_STATE.saleReview, shop.till.D.invoices]).toEqual([null, []]);
});

test('a refusal is gone once the next press has sold the bill', async () => {
  const shop = openTill({ goods: [{ sy: '' }] });
  await shop.press();
  expect(shop.text('#toast')).toContain('Sale was not posted');
  // The item has reached the server by now, so the same bill passes on the second press.
  Object.assign(shop.till.item('I0') ?? {}, { sy: '2026-03-10' });
  await shop.press();
  expect(shop.writeThroughSale).toHaveBeenCalledOnce();
  expect(shop.text('#toast')).not.toContain('Sale was not posted');
});

// 1250 basis points are 12.5%, so on goods of 100.00 a discount of 1_250n is the last one allowed
// and 1_251n is refused. A clerk is held to cost twice: by item, where 100.01 is above the price
// of 100.00, and by sale, where 10% off leaves 90.00 against a cost of 95. The manager passes with
// 90% off and a cost of 200.
test('a cashier sells neither far below the price nor below cost, a manager does', async () => {
  const settings = { counter_max_discount_bps: '1250', counter_allow_below_cost: 'false' };
  const refusal = async (role: string, discountMinor: bigint, cost: string) => {
    const { till } = openTill({ role, settings, goods: [{ k: cost }] });
    // The settings come through an asynchronous read, so the policy has to be awaited before a
    // refusal is asked for.
    await till.refreshCounterPolicy();
    const answer = till.counterSaleRefusal({ ...GOODS, discountMinor });
    // A refusal may be an array with the sentence first and its values after it, so the text still
    // holds the placeholder {percent}.
    return Array.isArray(answer) ? answer[0] : answer;
  };
  expect(await refusal('cashier', 1_250n, '80')).toBeNull();
  expect(await refusal('cashier', 1_251n, '80')).toContain('at most {percent}% off');
  expect(await refusal('clerk', 0n, '100.01')).toContain('is priced below its cost');
  expect(await refusal('clerk', 1_000n, '95')).toContain('This sale is below what the goods cost');
  expect(await refusal('manager', 9_000n, '200')).toBeNull();
});

// The usual limit is 1000 basis points, which is 10.00 off 100.00. It applies when the kept record
// can't be parsed or its limit is out of range, as with 20000 or -5; the whole record is then
// passed over.
test.each([
  ['{"maxDiscountBps":2500}', 2_500n],
  ['{"maxDiscountBps":20000,"allowBelowCost":true}', 1_000n],
  ['{"maxDiscountBps":-5}', 1_000n],
  ['no record', 1_000n],
])('offline a cashier is held to the policy %s that was kept for this business, or to the usual one', (kept, most) => {
  const { till } = openTill({ role: 'cashier' });
  till.platform.storage.local.write(`${businessKeys.counterPolicy}:shop`, kept);
  const refusal = (discountMinor: bigint) => till.counterSaleRefusal({ ...GOODS, discountMinor });
  // Both sides of the limit are asked, since a limit that was too strict would pass a test of the
  // refusal alone.
  expect([refusal(most), refusal(most + 1n)]).toEqual([null, expect.anything()]);
});

test('an item with a tax rate of its own gets onto no bill', () => {
  const { till } = openTill({ goods: [{ t: 2 }] });
  expect([till.bill(), till.said()]).toEqual([[], expect.stringMatching(/^"Item 0" has a tax rate of its own/)]);
});

test('the lists get the sale and the lower stock only once the device has stored it', async () => {
  const { till, device, press, text, writeThroughSale } = openTill();
  const lists = () => [till.D.invoices.map(({ no, amt, uid }) => [no, amt, uid]), till.item('I0')?.s];
  // The sale is posted to the device book here, but the flush that would confirm it on disk
  // reports failure, so the sale stays under review.
  device.flushes = false;
  await press();
  expect(text('#posSaleReview')).toContain('Device save is not confirmed.');
  expect(lists()).toEqual([[], '100']);

  device.flushes = true;
  // The button in the review panel tries to confirm the storage again. It doesn't post the sale a
  // second time, which the single call counted below proves.
  await press('#posSaleReview button');
  // The change in the message is 1000 less 117.00, so 883.00, and the stock falls from 100 to 99
  // in the same step as the invoice is listed.
  expect(lists()).toEqual([[['INV-1043', '117.00', SALE]], '99']);
  expect(till.said()).toBe('INV-1043 · 117.00 by Cash · change 883.00 · saved on this phone, waiting to upload');
  expect([writeThroughSale.mock.calls.length, till.bill(), text('#posSaleReview')]).toEqual([1, [], undefined]);
  expect(till.$('#p-pos [inert]')).toBeNull();
});

test('a sale that a download has listed while it was stored stands in the list once', async () => {
  const { till, device, press } = openTill();
  till.D.invoices.push({ no: 'INV-000007', uid: 'old' });
  device.flushes = false;
  await press();
  // The downloaded entry has another receipt number but the same uid. The uid decides that it is
  // the same sale, so nothing is added beside it.
  till.D.invoices.push({ no: 'INV-000008', uid: SALE });
  device.flushes = true;
  await press('#posSaleReview button');
  expect(till.D.invoices.map(({ uid }) => uid)).toEqual(['old', SALE]);
});

test('right after the PIN a sale waits for no list of all years, and stands in it as soon as that is read', async () => {
  const { till, device, press } = openTill();
  const old = { no: 'INV-000007', ref: 'INV-1050', uid: 'old' };
  let isRead = false;
  // The list is put off until something touches D.invoices. isRead shows whether the sale did
  // that.
  putOff(till.D, 'invoices', () => {
    isRead = true;
    return [old];
  });
  device.lastReceipt = 1050;
  await press();
  // These values are compared before anything here reads till.D.invoices, because that reading
  // would load the list and set isRead.
  expect([isRead, till.item('I0')?.s, till.bill()]).toEqual([false, '99', []]);
  expect(till.said()).toContain('INV-1051 · 117.00 by Cash');
  // This is the first reading of the list. The number 1051 follows from the last receipt in the
  // device book, 1050, so the sale didn't need the old invoices to find it.
  expect(till.D.invoices.map(({ no }) => no)).toEqual(['INV-1051', 'INV-000007']);
});

test('a bill is on disk before its sale is posted, and is sold once however often the button is pressed, which shows that it works where the storage is slow', async () => {
  const { till, press, writeThroughSale } = openTill();
  const steps: string[] = [];
  vi.stubGlobal('ZarlenCommandDrafts', {
    loadCommandState: async () => [],
    async saveCommandState(_: string, bills: { saleId?: string }[]) {
      // Saving takes 600 ms of the fake clock, which leaves room for the second press while the
      // first is still at work.
      await till.platform.timers.wait(600);
      steps.push(`kept ${bills.at(-1)?.saleId}`);
    },
    discardCommandState: async () => void steps.push('forgotten'),
  });
  writeThroughSale.mockImplementation(({ uid }) => {
    steps.push(`posted ${uid}`);
    return posted();
  });
  await press();
  await press();
  const signs = [];
  // The looks fall at 350, 450 and 850 ms. The button isn't marked as busy at once, so a quick
  // sale shows no sign; at 450 ms the save is still running, and at 850 ms the sale is done.
  for (const ms of [350, 100, 400]) {
    await till.platform.advance(ms);
    signs.push(Boolean(till.$('#posComplete')?.ariaBusy));
  }
  expect(signs).toEqual([false, true, false]);
  const id = steps[0]?.split(' ')[1];
  // One id runs through the steps: the bill is kept under it, then posted under it, and forgotten
  // last. Posting before keeping would leave nothing on disk to recover from if the device stopped
  // in between.
  expect(steps).toEqual([`kept ${id}`, `posted ${id}`, 'forgotten']);
  expect([till.bill(), till.D.invoices.length]).toEqual([[], 1]);
});

test('a press that waited for a PIN doesn’t sell once more what is being sold', async () => {
  const { till, device, press, writeThroughSale } = openTill();
  // Being offline with offersPin set makes the first press stop at the PIN, before it has posted
  // anything.
  till.S.online = false;
  Object.assign(device, { offersPin: true, flushes: false });
  await press();
  expect(writeThroughSale).not.toHaveBeenCalled();
  // No second PIN is offered, so this press goes on to post the sale. The failed flush then leaves
  // it under review.
  await press();
  expect(till.COUNTER_STATE.saleReview).toMatchObject({ id: SALE });
  // Closing the offer wakes the first press, which must notice that its bill is already being
  // sold.
  device.closeOffer?.();
  await till.platform.settle();
  expect(writeThroughSale).toHaveBeenCalledOnce();
});

test('a press that waits for the book sells its own bill, not the same goods for the next customer', async () => {
  const { till, press, writeThroughSale } = openTill();
  // The book is held on to here, because the loop takes it off the global and puts it back later.
  const book = globalThis.__ZARLEN_V6_LOCAL__;
  const ringUp = () => {
    till.addLine('I0');
    till.type('#posTender', '1000');
  };
  // In the first round the bill is cleared and the same goods are rung up again while the press
  // waits, so equal contents must not pass for the same bill. In the second round the bill is left
  // alone, and the waiting press sells it.
  for (const isNext of [true, false]) {
    vi.stubGlobal('__ZARLEN_CANONICAL_BOOT__', { state: 'initializing' });
    vi.stubGlobal('__ZARLEN_V6_LOCAL__', null);
    await press();
    if (isNext) {
      till.clearBill();
      ringUp();
      await till.platform.advance(100);
      expect(till.said()).toContain('The bill has changed meanwhile.');
    }
    vi.stubGlobal('__ZARLEN_V6_LOCAL__', book);
    await till.platform.advance(200);
    // The mock counts over both rounds, so the single call belongs to the second one.
    expect(writeThroughSale).toHaveBeenCalledTimes(isNext ? 0 : 1);
  }
});

test('a press before the tax rules have come waits for them, and has them asked for anew when the answer was lost', async () => {
  const { press, text, till } = openTill();
  const forgetKeptReads = vi.fn();
  // The other answers of the uploader are carried over, since replacing the global drops whatever
  // isn't copied.
  vi.stubGlobal('ZarlenUploader', { ...globalThis.ZarlenUploader, forgetKeptReads });
  const desk = { context: () => null, checkPeriod: () => {} };
  const checkPeriod = () => {
    throw new CodedError('OFFLINE_DATA_UNAVAILABLE', 'Synchronize reviewed tax rules');
  };
  vi.stubGlobal('__ZarlenOfflineSales', { ...desk, checkPeriod });
  await press();
  expect(till.said()).toContain('Your books are still opening.');
  // Within six seconds the waiting press has had the kept answers dropped once, so that a later
  // try asks the server again instead of meeting the same failure.
  await till.platform.advance(6_000);
  expect(forgetKeptReads).toHaveBeenCalledOnce();
  await press();
  // The rules arrive while the second press is waiting, and it completes the sale without another
  // tap.
  vi.stubGlobal('__ZarlenOfflineSales', desk);
  await till.platform.advance(100);
  expect(text('#posSaleDone')).toContain('117.00');
});

test('a bill that was kept as a draft is sold under its id, and the same goods for the next customer are a sale of their own', async () => {
  const { till, device, writeThroughSale, press } = openTill();
  const ids: unknown[] = [];
  writeThroughSale.mockImplementation(({ uid }) => {
    ids.push(uid);
    return device.answer;
  });
  // The refusal comes with a finished draftSave, which tells the counter that this bill is now
  // kept under its id.
  device.answer = { ok: false, reason: 'Reconnect first', draftSave: Promise.resolve(true) };
  await press();
  // A slip of the finger empties it for a moment.
  till.typeLine('I0', '0');
  expect(till.bill()).toEqual([]);
  // Undo brings back the draft's line together with its id. A new id here would let the draft and
  // the sale both count.
  globalThis.ZarlenUndo?.undo();
  // Something else is on it by now.
  till.addLine('I1');
  till.type('#posTender', '1000');
  device.answer = posted();
  await press();
  till.addLine('I0');
  till.type('#posTender', '1000');
  await press();
  const [draft, sale, next] = ids;
  // Three postings took place: the draft, its sale under the same id, and the next customer's sale
  // under another.
  expect([draft, ids.length]).toEqual([sale, 3]);
  expect(next).not.toBe(draft);
});

test('a draft that was taken off the bill for another sale doesn’t come back by undo, to be sold beside itself', async () => {
  const { till, device, press } = openTill();
  device.answer = { ok: false, reason: 'Reconnect first', draftSave: Promise.resolve(true) };
  await press();
  till.typeLine('I0', '0');
  till.addLine('I0');
  // The first undo takes the new item off. The second would restore the line that carried the
  // draft, and the bill has to stay empty instead.
  for (const bill of [['I0 1'], [], []]) {
    expect(till.bill()).toEqual(bill);
    globalThis.ZarlenUndo?.undo();
  }
});

test('a storage that gives no answer keeps nobody from selling', async () => {
  const { till, press, text } = openTill();
  // This promise never settles, so the counter can go on just by giving up the wait.
  const saveCommandState = () => new Promise(() => {});
  vi.stubGlobal('ZarlenCommandDrafts', { loadCommandState: async () => [], saveCommandState });
  await press();
  // Drawing the page again would bring up a waiting panel if the counter had one to show at this
  // moment.
  till.posAll();
  // Most sales are stored by then, and nobody sees the counter change.
  expect([text('#posSaleReview'), till.$('#p-pos [inert]')]).toEqual([undefined, null]);
  await till.platform.advance(1_000);
  expect(text('#posSaleReview')).toContain('Saving this sale to the device.');
  // Three seconds after the press the sale has gone through without its draft, and the page can be
  // used again.
  await till.platform.advance(2_000);
  expect([till.bill(), till.D.invoices.length]).toEqual([[], 1]);
  expect(till.$('#p-pos [inert]')).toBeNull();
});

test('a sale that went with a closed book gives the bill back', async () => {
  const { till, device, press } = openTill();
  device.flushes = false;
  await press();
  // The row is gone from the book when the review button looks for it, so there is nothing left to
  // confirm. The bill comes back, and neither the list nor the stock has changed.
  device.holdsSale = false;
  await press('#posSaleReview button');
  expect(till.said()).toContain('INV-1043 was not kept on this device and was not sent.');
  expect([till.bill(), till.D.invoices, till.item('I0')?.s]).toEqual([['I0 1'], [], '100']);
});

test('no receipt is given for another total than the customer was told', async () => {
  const { device, press, text, till } = openTill();
  // The answer is one hundredth above the 117.00 that was shown.
  device.answer = posted('117.01');
  await press();
  expect(text('#posSaleDone')).toContain('Check Sales before giving a receipt.');
  expect(till.$('[data-receipt="print"]')).toBeNull();
  // Calling the function directly shows that the receipt itself is withheld, and not just its
  // button.
  await till.counterReceipt('print');
  expect(till.said()).toContain('This receipt is no longer available.');
});

test('a total that a new tax rate has changed since it was shown is told before it is sold', async () => {
  const { till, press, text, writeThroughSale, device } = openTill();
  till.type('#posTender', '117');
  // At 20% the total is 120.00, so the 117 already typed no longer covers it. The press works out
  // the bill anew and stops, even though the page still showed the old figure.
  till.S.taxReviewedRates = [rule('STD', 200_000)];
  await press();
  expect(till.said()).toBe('The total is 120.00 now. Tell the customer, then complete the sale.');
  expect([text('#posTotal'), text('#posTaxName')]).toEqual(['120.00', 'GST (20% on taxable items)']);
  expect(writeThroughSale).not.toHaveBeenCalled();

  till.type('#posTender', '120');
  device.answer = posted('120.00');
  await press();
  expect(text('#posSaleDone')).toContain('120.00');
});

test('a tax rate that comes between the press and the posting sells nothing at another tax than the customer was told', async () => {
  const { till, press, writeThroughSale } = openTill({ goods: [{}, { t: 0 }] });
  // A plain tap without settling, so that the new rate arrives after the press and before the
  // promises of the sale have run.
  till.tap('#posComplete');
  till.S.taxReviewedRates = [rule('STD', 200_000), rule('ZERO', 0)];
  await till.platform.settle();
  expect(writeThroughSale).not.toHaveBeenCalled();
  expect(till.bill()).toEqual(['I0 1', 'I1 1']);
  // Two items of 100 with tax on the first alone: 217.00 at 17%, 220.00 at 20%. The cash of 1000
  // covers both, so it is the changed total that stops the sale.
  expect(till.said()).toBe('The total is 220.00 now. Tell the customer, then complete the sale.');
  await press();
  expect(writeThroughSale).toHaveBeenCalledOnce();
});

test('the next customer begins as nobody, and gets a receipt of this till’s own series', async () => {
  const { till, device, press } = openTill();
  const numbers = ownedKeys.documentNumbers('shop');
  till.platform.storage.local.write(numbers, '{"till":2,"inv":1050}');
  till.D.customers.push({ c: 'C1', n: 'Ahmed' });
  Object.assign(till.COUNTER_STATE, { cmode: 'credit', cust: 'C1' });
  await press();
  // Till 2 writes INVB, and the number goes one past the 1050 noted on this device.
  expect(till.D.invoices[0]).toMatchObject({ no: 'INVB-1051', ref: 'INVB-1051' });
  expect(till.COUNTER_STATE).toMatchObject({ cmode: 'walkin', cust: null, pay: 'cash', cart: [] });

  // The browser lost its latest notes in a power cut, and the device book has the sale.
  device.lastReceipt = 1060;
  // The device note stands at 1051 and the book at 1060. The higher one counts, and the second
  // call goes on from the first, so no number is given twice.
  expect([till.nextNo('inv', 'INV'), till.nextNo('inv', 'INV')]).toEqual(['INVB-1061', 'INVB-1062']);
});

test('the first receipt of a new till waits until the server has told its series', async () => {
  const { till, press } = openTill();
  const numbers = ownedKeys.documentNumbers('shop');
  till.platform.storage.local.write(numbers, '{}');
  // These go into the existing stub. The till number is written 900 ms after the server is asked,
  // so the sale can't be numbered before then.
  Object.assign(globalThis.ZarlenUploader ?? {}, {
    forgetKeptReads() {},
    async serverEpoch() {
      await till.platform.timers.wait(900);
      till.platform.storage.local.write(numbers, '{"till":3}');
    },
  });
  await press();
  expect(till.D.invoices).toEqual([]);
  await till.platform.advance(1_000);
  // Till 3 writes INVC, and with no earlier count the series begins at 1043.
  expect(till.D.invoices[0]).toMatchObject({ no: 'INVC-1043' });
});

test('a price that changes while the bill is open is told, and what was sold meanwhile is named', async () => {
  const { till, press, device } = openTill();
  // The new price gives 110 plus 17%, so 128.70. Drawing the page is enough to tell it; no press
  // is needed. The stock of 0 is what the later message names.
  Object.assign(till.item('I0') ?? {}, { p: '110', s: '0' });
  till.posAll();
  expect(till.said()).toBe('The total is 128.70 now. Tell the customer, then complete the sale.');
  till.type('#posTender', '200');
  device.answer = { ok: false, reason: 'INSUFFICIENT_STOCK' };
  await press();
  expect(till.said()).toContain('only 0 of "Item 0" in stock');
});
