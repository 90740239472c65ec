/*
 * Clicks a document's print and PDF buttons in a real browser and reads what each one makes. The
 * reference is a counter that goes up with each read, so it tells which read a printout or a file
 * was made from. Printing comes first, and the number in the file's name depends on that order.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

test('a document is printed and saved as it is on the server now, under the business’s own letterhead', async ({
  shop,
}) => {
  const page = await openScreen(
    shop,
    '<section id="order"></section><select id="scope"><option>All shops</option></select>',
  );
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  await page.evaluate(() => {
    const host = document.querySelector<HTMLElement>('#order');
    if (!host) throw new Error('There is no page');
    let reads = 0;
    // The text is copied at the moment of printing, because the print area has to be empty again
    // after afterprint.
    window.print = () => {
      document.body.dataset.printed = document.querySelector('#print-area')?.textContent ?? '';
    };
    const content = (reference: string) => ({
      kind: 'purchase order' as const,
      title: reference,
      party: '<Asif & Sons>',
      currency: 'PKR',
      date: '2026-03-02',
      notes: 'No invoice',
      columns: ['Item', 'Total'],
      amountColumns: [1],
      rows: [['Rice', '100.00']],
      totals: [['Total', '100.00']] as const,
    });
    host.innerHTML = kit.reviewedDocumentBody(content('CPO/0')) + kit.reviewedDocumentActions('Print sales order');
    kit.bindReviewedDocumentActions(host, {
      getSource: async () => `CPO/${++reads}`,
      getContent: content,
      getSettings: async () => ({ business_name: 'Karim Store', document_footer: 'Thank you' }),
    });
  });
  await page.getByRole('button', { name: 'Print sales order' }).click();
  await page.getByText('Document prepared.').waitFor();
  const printed = await page.evaluate(() => document.body.dataset.printed);
  expect(printed).toMatch(/Karim Store.*CPO\/1.*2 Mar 2026.*<Asif & Sons>.*Amounts in PKR.*Rice.*100\.00.*Thank you/s);
  await page.evaluate(() => window.dispatchEvent(new Event('afterprint')));
  expect(await page.locator('#print-area').textContent()).toBe('');

  // The wait starts before the click, or a quick download could be missed.
  const download = page.waitForEvent('download');
  await page.getByRole('button', { name: 'Download PDF' }).click();
  // The body was drawn as CPO/0 and printing read CPO/1, so the file is CPO/2, with its slash
  // turned into an underscore.
  expect((await download).suggestedFilename()).toBe('CPO_2_2026-03-02.pdf');
  await page.getByText('PDF prepared.').waitFor();
});
