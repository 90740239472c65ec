import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

/** Calls a function of the shell as other pages and the phone application do: by its public name, with the values it names. */
const call = (page: Page, name: string, ...given: unknown[]) =>
  page.evaluate(
    ([name, given]) => {
      const { names, create } = Reflect.get(globalThis, `DodevaVhell${name}`);
      const answer = create(Object.fromEntries(names.map((one: string) => [one, undefined])))(...given);
      return answer instanceof Element ? answer.id : answer;
    },
    [name, given] as const,
  );

test('other pages call the shell by its public names', async ({ shop }) => {
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await expect.poll(() => call(page, 'BuildHubDrawn')).toBe(true);

  const oldBook = { accounts: [{ c: '1100', n: 'Debtors', k: 'a', b: 0 }], banks: [] };
  expect(await call(page, 'RemapAccountCodes', oldBook, 2)).toBe(0);

  const entry = { entryId: 'e1', date: '2026-03-01', reference: 'JV-7', memo: null, debitMinor: 500, creditMinor: 500 };
  await call(page, 'RenderMobileJournals', [entry]);
  expect(await page.locator('#mobileJournals .mobile-journal').allTextContents()).toEqual([
    expect.stringContaining('JV-7'),
  ]);

  const note = 'Edit before sharing.';
  expect(await call(page, 'DailyOpenShareReview', 'Review balance', [{ name: 'Ayesha', message: 'Hello' }], note)).toBe(
    'dailyReminderReview',
  );
  await call(page, 'OpenMoneyJournal', 'contribution');
  await page.getByText('Owner contribution').first().waitFor();
});
