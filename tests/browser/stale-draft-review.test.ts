/*
 * Opens the review of a newer draft in a narrow page, compares each line it shows with one fixture
 * bill, and answers it both ways. The review is started without being awaited, because its promise
 * settles when the dialog is answered: true for the button, false for Escape.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

/**
 * The markup in the supplier's name has to come out as plain characters: were it rendered as bold,
 * the tags would be missing from the text that is read back.
 */
const bill = {
  bill_number: 'BILL-7',
  revision: 3,
  supplier_name: '<b>Sana</b> Traders',
  date: '2026-03-02',
  due_date: '2026-04-01',
  currency: 'PKR',
  total: '1180.00',
  lines: [
    {
      description: 'Tea',
      account_id: 'a',
      quantity: '2',
      unit_price_exact: '500.00',
      unit_price: 500,
      discountPercent: '0',
      taxPercent: '18',
      tax_code: 'GST',
      price_mode: 'exclusive',
    },
  ],
};

test('a person sees the newest revision of a draft before taking it as the base', async ({ shop }) => {
  const page = await openScreen(shop, '<button>Save</button>', { width: 360 });
  const review = (kind: 'invoice' | 'bill', accounts: { id: string; code: string; name: string }[]) =>
    page.evaluate(([...given]) => kit.reviewLatestDraft(...given), [bill, kind, accounts] as const);
  const dialog = page.getByRole('dialog', { name: 'Latest' });
  const lines = async () => (await dialog.locator('h3, p').allInnerTexts()).map((text) => text.replace(/\s+/g, ' '));

  const accepted = review('bill', [{ id: 'a', code: '1200', name: 'Stock' }]);
  await dialog.waitFor();
  expect(await lines()).toEqual([
    'Latest bill: BILL-7 · revision 3',
    'Party: <b>Sana</b> Traders',
    'Date: 2026-03-02 · Due: 2026-04-01',
    'Currency: PKR · Total: 1180.00',
    'Notes:',
    'Purchase order reference:',
    '1. Tea · account 1200 · Stock · quantity 2 · price 500.00 · discount 0% · tax 18% · tax code GST · price mode exclusive',
    'Keep your current field values and use this latest revision as their base? Review every field before saving.',
  ]);
  await dialog.getByRole('button', { name: 'Use latest revision' }).click();
  expect(await accepted).toBe(true);

  // With no accounts handed over, the line's account id a cannot be resolved, so the text shows
  // the bare id instead. The same data as an invoice is expected without tax code and price mode.
  const declined = review('invoice', []);
  await dialog.waitFor();
  expect(await lines()).toContain(
    '1. Tea · account Account details unavailable (a) · quantity 2 · price 500.00 · discount 0% · tax 18%',
  );
  await page.keyboard.press('Escape');
  expect(await declined).toBe(false);
});
