/*
 * Runs the shell's tax settings against the real server of the harness, so that the rates on the
 * till and those in the books are compared and not assumed. Each test signs up a business, opens a
 * shell on it with openTax, and then lets the shell learn the rates or picks one on it. The
 * shell's state S shows what the till charges, and the server's list of rates shows what was
 * really recorded. The clock and the line are fakes: time moves only when a test advances it, and
 * a cut line refuses each request.
 */
import { Window } from 'happy-dom';
import { afterEach, beforeEach, expect, vi } from 'vitest';
import { readSwitches } from '../../../../public/modules/offline-app/book/kept-switches.ts';
import { newBusinessSettings } from '../../../../public/modules/offline-app/book/records.ts';
import { installServerSettings } from '../../../../public/modules/offline-app/settings/server-settings.ts';
import { installTaxRateChoice } from '../../../../public/modules/offline-app/settings/tax-rate-choice.ts';
import { installTaxState } from '../../../../public/modules/offline-app/settings/tax-state.ts';
import { installLearnServerTaxRate } from '../../../../public/services/taxes/shell-learn-server-tax-rate.ts';
import { send } from '../../../../public/shared/events.ts';
import { fakePlatform } from '../../../fakes/platform.ts';
import { type Answer, type Client, test } from '../../../server/harness.ts';
import { openShell } from '../shell.ts';

/**
 * The shell's clock starts at 07:00 UTC on this day, which is noon in Karachi, so the date is the
 * same in both zones.
 */
const TODAY = '2026-03-10';
/**
 * `t` says whether an item is taxed: 1 takes the standard rate and 0 the zero rate.
 */
const item = { t: 1 } as const;
const milk = { t: 0 } as const;

beforeEach(() => {
  // The shell needs a document, and this one comes from a happy-dom Window made anew for each
  // test.
  vi.stubGlobal('document', new Window().document);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllGlobals();
});

/** The shell of somebody who is signed in, in front of the real server. `cut` takes the server away. */
function openTax(person: Client) {
  // Both fields are read at the time of each request, so a test can cut and restore the line while
  // the shell is open.
  const line = { cut: false, reads: 0 };
  const over = (call: () => Promise<unknown>) => (line.cut ? Promise.reject(new Error('No answer')) : call());
  const identity = { tenantId: 'shop', role: 'owner', currency: 'PKR', timezone: 'Asia/Karachi' };
  vi.stubGlobal('ZarlenTenantSession', { context: () => identity, generation: () => 1, key: String });
  vi.stubGlobal('ZarlenUploader', {
    forgetKeptReads: () => {},
    isAuthenticated: () => true,
    followTimeZone() {},
    get(path: string) {
      // A read is counted before the line is checked, so attempts that fail count too. The test of
      // the retries relies on that.
      line.reads += 1;
      return over(() => person.get(path));
    },
    post: (path: string, body: object) => over(() => person.post(path, body)),
  });
  // This name is not stubbed, so what an earlier test installed has to go before it is installed
  // again.
  Reflect.deleteProperty(globalThis, 'DodevaVhellLearnServerTaxRate');
  installLearnServerTaxRate();
  const platform = fakePlatform({ now: `${TODAY}T07:00:00.000Z` });
  const book = { persist: vi.fn(), persistNow: vi.fn(async () => true) };
  const shell = openShell('', [installServerSettings, installTaxState, installTaxRateChoice, () => book], platform);
  return { shell, platform, line, said: () => shell.$('#toast')?.textContent };
}

/**
 * Records a rate as the owner would, in percent and from a given day on. `more` adds fields such
 * as the mode.
 */
const setRate = (owner: Client, tax_code: string, rate_percent: string, valid_from: string, more = {}) =>
  owner.post('/tax/rates', { tax_code, rate_percent, valid_from, ...more });

// Two standard rates are on record: 17.5% included in the price since January, and 20% from the
// next day on. Today's rate must win for a sale today, while a sale dated the 11th gets the later
// one.
test('the shell taxes as the server does', async ({ server }) => {
  const owner = await server.signUp();
  await setRate(owner, 'STD', '17.5', '2026-01-01', { mode: 'inclusive' });
  await setRate(owner, 'STD', '20', '2026-03-11');
  const { shell } = openTax(owner);
  // Before anything is learned the shell charges its own starting rate of 18.
  expect(shell.rateFor(item)).toBe(18);

  expect(await shell.learnServerTaxRate()).toBe(false);
  expect(shell.S).toMatchObject({ gst: 17.5, taxExcl: false, serverStd: 17.5, taxReviewBlocked: false });
  // Rates are whole parts per million: 17.5 × 10,000 = 175,000. The later 20% gives 200,000 in the
  // same way.
  expect(shell.taxOf(item)).toEqual({ code: 'STD', ppm: 175_000, mode: 'inclusive' });
  expect([shell.rateFor(item), shell.taxOf(item, '2026-03-11').ppm]).toEqual([17.5, 200_000]);
  // An untaxed item costs no tax either way, but without a reviewed zero rate its ppm is null and
  // not 0. Once the code ZERO has a rate on the server the same item gets a real 0, and the
  // learning returns true where it returned false before.
  expect([shell.rateFor(milk), shell.taxOf(milk).ppm]).toEqual([0, null]);

  await owner.post('/tax/codes', { code: 'ZERO', name: 'Zero-rated' });
  await setRate(owner, 'ZERO', '0', '2026-01-01');
  expect(await shell.learnServerTaxRate()).toBe(true);
  expect(shell.taxOf(milk)).toMatchObject({ code: 'ZERO', ppm: 0 });

  // After a reload the till names the right price before the server has answered.
  Object.assign(shell.S, { ...newBusinessSettings(), taxReviewedRates: null, taxLocationPolicy: null });
  // The settings were just reset to those of a new business, so 17.5 and the inclusive mode can
  // only come from what the device kept.
  readSwitches(shell);
  expect(shell.S.gst).toBe(17.5);
  expect(shell.taxOf(item)).toEqual({ code: 'STD', ppm: 175_000, mode: 'inclusive' });
});

test('a page that kept nothing charges what the business has set, and no tax where it has set none', async ({
  server,
}) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'registered' });
  // A rate of 0 is a setting and not a missing one. It must replace the 18 that the page starts
  // with.
  await owner.put('/settings', { business_type: 'service', gst_rate: '0' });
  const afterReload = openTax(owner).shell;
  expect(afterReload.S).toMatchObject({ biz: 'retail', gst: 18 });
  await afterReload.learnServerTaxRate();
  expect(afterReload.S).toMatchObject({ biz: 'service', gst: 0 });

  await setRate(owner, 'STD', '16', TODAY, { mode: 'inclusive' });
  const { shell } = openTax(owner);
  await shell.learnServerTaxRate();
  // The 16% is shown although it can't be used as reviewed yet: serverStd stays null and
  // taxReviewBlocked is set. A page that has learned nothing before takes it over, but the 17 that
  // is put in use below stays.
  expect(shell.S).toMatchObject({ gst: 16, taxExcl: false, serverStd: null, taxReviewBlocked: true });
  // It still has to be reviewed, so it replaces nothing that a page has in use.
  shell.S.gst = 17;
  await shell.learnServerTaxRate();
  expect(shell.S.gst).toBe(17);
});

test('a rate that the owner picks holds from today, and stays for the day once something was sold at it', async ({
  server,
}) => {
  const owner = await server.signUp();
  await setRate(owner, 'STD', '18', '2026-01-01');
  const { shell, said } = openTax(owner);
  // Does what a tap on a rate does: the shell shows the new rate first, then sends it. A refusal
  // therefore has to put the old one back.
  const pick = (rate: number) => {
    shell.S.gst = rate;
    shell.syncTaxRateToServer(rate);
  };
  pick(16.5);
  // The server gives the rate as text, so 16.5% is looked for as "165000".
  await vi.waitFor(() => expect(shell.S.taxReviewedRates?.some(({ rate_ppm }) => rate_ppm === '165000')).toBe(true));
  expect(shell.S).toMatchObject({ gst: 16.5, serverStd: 16.5, gstUnsent: false });
  expect(said()).toBe('');

  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '9', purchase_price: '80' });
  // One sale at 16.5% fixes that rate for the day. The next pick of 17 is refused, and the till
  // returns to 16.5 with nothing left to send.
  await owner.post('/sales', { items: [{ product_id, qty: '1', unit_price: '100' }] });
  pick(17);
  await vi.waitFor(() => expect(said()).toContain('Sales stay at 16.5%'));
  expect(shell.S).toMatchObject({ gst: 16.5, gstUnsent: false });
});

test('a rate picked without a connection is kept, and sent when it is back', async ({ server }) => {
  const owner = await server.signUp();
  await setRate(owner, 'STD', '18', '2026-01-01');
  const { shell, platform, line, said } = openTax(owner);
  line.cut = true;
  shell.S.gst = 16;
  // With the line cut the choice can't be sent, so it stays in use and is marked as unsent. The
  // online event is what sends it, after which the server's rate is 16 as well.
  shell.syncTaxRateToServer(16);
  await vi.waitFor(() => expect(said()).toContain('kept on this device'));

  line.cut = false;
  platform.page.window.dispatchEvent(new Event('online'));
  await platform.settle();
  await vi.waitFor(() => expect(shell.serverStdRate()).toBe(16));
  expect(shell.S).toMatchObject({ gst: 16, gstUnsent: false });
});

// Going back to 18 must restore the list of rates exactly as it was before the tap, and not add a
// further entry. The block on the reviewed rates has to go with it, or the till would still refuse
// the old rate.
test('after a wrong tap the old rate goes on, for sales and for purchases, and the till with it', async ({
  server,
}) => {
  const registered = { country_code: 'PK', registration_status: 'registered', sales_tax_percent: '18' };
  const owner = await server.signUp(registered);
  const before = await owner.get('/tax/rates');
  const { shell } = openTax(owner);
  await shell.learnServerTaxRate();
  shell.S.gst = 16;
  shell.syncTaxRateToServer(16);
  // The shell sends the rate without handing back a promise to wait for, so the server is asked
  // until the third entry is there.
  await vi.waitFor(async () => expect(await owner.get('/tax/rates')).toHaveLength(3));
  expect(shell.S.taxReviewBlocked).toBe(true);
  shell.S.gst = 18;
  shell.syncTaxRateToServer(18);
  await vi.waitFor(() => expect(shell.S).toMatchObject({ taxReviewBlocked: false, serverStd: 18, gstUnsent: false }));
  expect(await owner.get('/tax/rates')).toEqual(before);
});

// The 16% was picked on the 10th and waited for two days. Meanwhile 17% was set from the 11th, so
// the newer rate holds and the waiting one is given up.
test('a rate that waited for days does not replace one that was set since on another device', async ({ server }) => {
  const owner = await server.signUp();
  await setRate(owner, 'STD', '18', '2026-01-01');
  const { shell, platform, line, said } = openTax(owner);
  await shell.learnServerTaxRate();
  line.cut = true;
  shell.S.gst = 16;
  shell.syncTaxRateToServer(16);
  // Two days in milliseconds, which takes the clock from the 10th to the 12th of March.
  await platform.advance(2 * 86_400_000);
  await setRate(owner, 'STD', '17', '2026-03-11');

  line.cut = false;
  await shell.learnServerTaxRate();
  expect(said()).toContain('A newer tax rate of 17% holds');
  expect(shell.S).toMatchObject({ gst: 17, serverStd: 17, gstUnsent: false });
  // The two entries are those set by hand in this test, which shows that the 16% was never
  // recorded.
  expect(await owner.get('/tax/rates')).toHaveLength(2);
});

test('who may not set rates gets the old one back', async ({ server }) => {
  const owner = await server.signUp();
  await setRate(owner, 'STD', '18', '2026-01-01');
  const { shell, said } = openTax(await server.hire(owner, 'cashier'));
  // The cashier's shell already shows the 5 that was tapped, beside the 18 that the server holds.
  // When the server refuses, it is the 18 that comes back, and nothing stays marked as unsent.
  Object.assign(shell.S, { gst: 5, serverStd: 18 });
  shell.syncTaxRateToServer(5);
  await vi.waitFor(() => expect(said()).toContain('The tax rate was not changed'));
  expect(shell.S).toMatchObject({ gst: 18, gstUnsent: false });
});

// The tap must change neither side: the till falls back to 0 for taxed and untaxed items alike,
// and the server still has only its two rates of zero.
test('who isn’t registered can’t charge tax by a tap on a rate', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK', registration_status: 'not_registered' });
  const { shell, said } = openTax(owner);
  await shell.learnServerTaxRate();
  shell.S.gst = 18;
  shell.syncTaxRateToServer(18);
  await vi.waitFor(() => expect(said()).toContain('No tax registration is recorded'));
  expect([shell.S.gst, shell.rateFor(item), shell.rateFor(milk)]).toEqual([0, 0, 0]);
  expect((await owner.get('/tax/rates')).map(({ rate_ppm }: Answer) => rate_ppm)).toEqual(['0', '0']);
});

test('a failed learning is tried again, later each time, until the business goes', async ({ server }) => {
  const { shell, platform, line } = openTax(await server.signUp());
  line.cut = true;
  await shell.learnServerTaxRate();
  const reads = async (ms: number) => {
    await platform.advance(ms);
    // One learning makes five reads, so the quotient is the number of tries so far.
    return line.reads / 5;
  };
  // The first try has failed already. The second comes after exactly 2,000 ms and the third 4,000
  // ms after that, so each wait is checked one millisecond before its end and at its end.
  expect([await reads(1_999), await reads(1), await reads(3_999), await reads(1)]).toEqual([1, 2, 2, 3]);
  // The reset has to cancel the timer that is already running. It also sets the delay back to
  // 2,000, so the next business doesn't inherit the long waits of the last one.
  send(platform.page, 'zarlen:tenant-reset');
  expect(await reads(60_000)).toBe(3);
  expect(shell.TAX_LEARN_STATE.taxLearnDelay).toBe(2_000);
});

test('an answer from before a change of the tax location is dropped', async ({ server }) => {
  const owner = await server.signUp();
  await setRate(owner, 'STD', '5', '2026-01-01');
  const { shell, platform } = openTax(owner);
  // The question is left open on purpose, so that the location changes while its answer is still
  // on the way.
  const early = shell.learnServerTaxRate();
  shell.S.online = false;
  send(platform.page, 'zarlen:tax-location-changed');
  await early;
  // The answer would have brought 5%. The shell keeps its starting 18 and no reviewed rates, so
  // the late answer was not even taken in part.
  expect(shell.S).toMatchObject({ gst: 18, serverStd: null });
  expect(shell.S.taxReviewedRates).toBeUndefined();
});

// The first question gets its fiscal periods only when answerSlowly is called, and the second gets
// them at once. The first therefore ends last, with the older "open", and must not be stored over
// the "closed" that came later.
test('a slow answer takes back nothing that a later question has brought', async ({ server }) => {
  const { shell } = openTax(await server.signUp());
  const kept: unknown[] = [];
  const cacheContext = ({ periods }: { periods: unknown }) => kept.push(periods);
  vi.stubGlobal('__ZarlenOfflineSales', { cacheContext, refreshStockPolicy() {}, context: () => undefined });
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', {});
  vi.stubGlobal('ZarlenDB', { db: { flush: async () => false } });
  // The original `get` is taken out before it is replaced, because the replacement passes every
  // other path on to it.
  const { get } = globalThis.ZarlenUploader ?? {};
  let answerSlowly = () => {};
  const slow = new Promise<string>((resolve) => {
    answerSlowly = () => resolve('open');
  });
  const answer = (periods: unknown) => (path: string) => (path === '/fiscal-periods' ? periods : get?.(path));
  Object.assign(globalThis.ZarlenUploader ?? {}, { get: answer(slow) });
  const early = shell.learnServerTaxRate();
  Object.assign(globalThis.ZarlenUploader ?? {}, { get: answer('closed') });
  await shell.learnServerTaxRate();
  answerSlowly();
  await early;
  // Only one entry was stored, so the late answer was dropped and not merely overwritten.
  expect(kept).toEqual(['closed']);
});

test('what was learned while the device book was opening is in it before anything can be sold by older rules', async ({
  server,
}) => {
  const { shell, platform } = openTax(await server.signUp());
  // The rules are learned while there is no device book to put them in, so the shell has to keep
  // them until one is ready.
  await shell.learnServerTaxRate();
  const cacheContext = vi.fn();
  vi.stubGlobal('__ZarlenOfflineSales', { cacheContext, refreshStockPolicy() {}, context: () => undefined });
  vi.stubGlobal('__ZARLEN_V6_LOCAL__', {});
  // Being offline, the shell can't ask the server again. What it hands over must be what it
  // learned before.
  shell.S.online = false;
  send(platform.page, 'zarlen:offline-sales-ready');
  // Nothing is awaited after the event, so the rules have to be handed over while the event is
  // still being handled. A later handover would leave a moment in which a sale could follow the
  // older ones.
  expect(cacheContext).toHaveBeenCalledOnce();
  expect(cacheContext.mock.lastCall?.[0]).toMatchObject({ periods: expect.anything(), rates: expect.anything() });
});
