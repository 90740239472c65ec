/*
 * Checks the contract between the shell and the code outside it, which finds functions and
 * services as globals whose names begin with `DodevaVhell`. The first test goes through `call`,
 * which builds a function from its published parts and runs it in the page. The second takes whole
 * services and feeds them partly the synced book, partly made-up values. Both wait for the
 * unlocked shell, the first sync and a drawn hub before they ask.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

/** Calls a function of the shell as other pages and the phone application do: by its public name, with the values it names. */
const call = (page: Page, name: string, ...given: unknown[]) =>
  page.evaluate(
    ([name, given]) => {
      // The global is a pair: the names it expects, and a `create` that takes an object with those
      // names and returns the function itself.
      const { names, create } = Reflect.get(globalThis, `DodevaVhell${name}`);
      // The names are present but undefined, so the function has to manage without anything handed
      // in from outside.
      const answer = create(Object.fromEntries(names.map((one: string) => [one, undefined])))(...given);
      // An element doesn't survive the way out of the page, so its id stands for it.
      return answer instanceof Element ? answer.id : answer;
    },
    [name, given] as const,
  );

/** Until then the accounts and the figures of the business aren't on this device. */
const firstSync = (page: Page) => page.waitForFunction(() => globalThis.getSyncStatus?.()?.lastSync);

test('other pages call the shell by its public names', async ({ shop }) => {
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await firstSync(page);
  await expect.poll(() => call(page, 'BuildHubDrawn')).toBe(true);

  const oldBook = { accounts: [{ c: '1100', n: 'Debtors', k: 'a', b: 0 }], banks: [] };
  expect(await call(page, 'RemapAccountCodes', oldBook, 2)).toBe(0);

  // The memo is null, so this also covers an entry without one.
  const entry = { entryId: 'e1', date: '2026-03-01', reference: 'JV-7', memo: null, debitMinor: 500, creditMinor: 500 };
  await call(page, 'RenderMobileJournals', [entry]);
  // One matcher in the list means exactly one journal is drawn.
  expect(await page.locator('#mobileJournals .mobile-journal').allTextContents()).toEqual([
    expect.stringContaining('JV-7'),
  ]);

  const note = 'Edit before sharing.';
  expect(await call(page, 'DailyOpenShareReview', 'Review balance', [{ name: 'Ayesha', message: 'Hello' }], note)).toBe(
    'dailyReminderReview',
  );
  // Its answer is ignored; what counts is the text that appears on the page.
  await call(page, 'OpenMoneyJournal', 'contribution');
  await page.getByText('Owner contribution').first().waitFor();
});

test('other pages ask the services of the shell about the book of this device', async ({ shop }) => {
  const { id } = await shop.owner.post('/customers', { name: 'Ayesha' });
  const { id: product_id } = await shop.owner.post('/products', {
    name: 'Rice',
    opening_qty: '99',
    purchase_price: '5',
  });
  // 10 × 300.35 = 3,003.50, all of it unpaid: the 300,350 minor units expected as `owed` below.
  await shop.owner.post('/sales', { customer_id: id, items: [{ product_id, qty: '10', unit_price: '300.35' }] });
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await firstSync(page);
  await expect.poll(() => page.evaluate(() => globalThis.D?.customers.length)).toBe(1);
  await expect.poll(() => call(page, 'BuildHubDrawn')).toBe(true);

  const told = await page.evaluate(async (day) => {
    const service = (name: string) => Reflect.get(globalThis, `DodevaVhell${name}`);
    const { Money: money, D, __ZarlenCanonicalRead: reader } = globalThis;
    const R: Record<string, { rows: { c: unknown[] }[] }> = {};
    service('Reports').build({ R });
    const registers = service('SettingsReports');
    // Gross is 500,000 + 20,000 = 520,000, and the 1,000 are reported apart instead of being taken
    // off.
    const employees = [{ c: 'E1', n: 'Bilal', bm: '500000', alm: '20000', dem: '1000' }];
    const view = document.createElement('div');
    const lease = service('DocumentPrint').lease();
    // `String` as the formatter leaves 7n a bare 7, which is what `'>7<'` looks for in the markup.
    const trends = service('ManagementTrends').html(
      { money: String },
      {
        ...{ range: { from: day, to: day }, currency: 'PKR', totalIn: 7n, totalOut: 0n },
        days: [{ date: day, incoming: 7n, outgoing: 0n }],
        flow: reader?.cashFlow({ from: day, to: day, cashCodes: ['1000'] }),
        report: reader?.financialReport({ from: day, to: day }),
      },
    );
    // Amounts are in hundredths: 1,000,050 is 10,000.50, shown without its last zero. Properties
    // are evaluated in order, so `lease()` is asked after the refused print and must still hold.
    return {
      amounts: [1_000_050n, 100_000n, -5n].map((minor) => service('Ledger').format(money, minor, 'PKR')),
      reports: [Object.keys(R).length, service('Reports').cards.length],
      owed: service('Aging').read(D?.customers, reader, true, day).total,
      books: Object.keys(service('FinancialReports').build()),
      pay: registers.payrollTotals(employees, { currency: 'PKR' }),
      print: await service('DocumentPrint')
        .print(view, { ready: true, getSettings: async () => ({}) })
        .catch(({ message }: Error) => message),
      lease: lease(),
      trends: trends.cash.includes('>7<'),
    };
  }, '2030-01-01');
  expect(told).toEqual({
    amounts: ['10,000.5', '1,000', '-0.05'],
    reports: [25, 25],
    owed: 300_350n,
    books: ['coa', 'tb', 'pl', 'bs', 'gl', 'cf', 'cstmt', 'vstmt', 'tax-sum'],
    pay: [{ currency: 'PKR', gross: 520_000n, deductions: 1_000n }],
    print: 'The report has changed; review it again before printing.',
    lease: true,
    trends: true,
  });
});
