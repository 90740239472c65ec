/*
 * Walks through one long session on the page for the notes to the statements, from a first note to
 * the exported journal. The steps build on each other: the saves of the note count up its
 * revisions, the designated party is what the printed draft must contain, and the two entries made
 * at the start return as the totals of the export. Lost answers and a rival's edit are produced
 * along the way.
 */
import { expect } from 'vitest';
import { businessDay, test } from './harness.ts';

test('an accountant writes the notes to the statements, prints a draft and takes the journal along', async ({
  shop,
}) => {
  const { owner } = shop;
  // The export at the end rests on these two entries: 2 journals with 4 lines, and 12.50 + 30 =
  // 42.50 on either side.
  await owner.post('/customers', { name: 'Ayesha', opening_balance: '12.50' });
  await owner.post('/expenses', { amount: '30', payment_method: 'cash' });
  shop.expectError(/net::ERR_FAILED/);
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    location.hash = '#/statement-notes';
  });
  const today = businessDay();
  const showNotes = async () => {
    await page.getByLabel('This period starts').fill(`${today.slice(0, 4)}-01-01`);
    await page.getByLabel('This period ends').fill(today);
    await page.getByRole('button', { name: 'Show the notes' }).click();
  };
  await showNotes();
  const note = page.locator('[data-record="basis"]');
  await note.getByRole('button', { name: 'Write this note' }).click();
  const dialog = page.getByRole('dialog');
  await dialog.getByLabel('Note').fill('As the standard says.');
  // Whoever is interrupted goes on where they were.
  await page.waitForTimeout(500);
  await page.reload();
  await showNotes();
  await note.getByRole('button', { name: 'Write this note' }).click();
  // The kept text may be filled in a moment after the dialog opens, so the field is polled instead
  // of read once.
  await expect.poll(() => dialog.getByLabel('Note').inputValue()).toBe('As the standard says.');
  await dialog.getByRole('button', { name: 'Save revision' }).click();
  await note.getByText('As the standard says.').waitFor();

  // Somebody else revises it while a revision is written: what was typed stays, and is saved after a look at the other's.
  shop.expectError(/status of 409/);
  await note.getByRole('button', { name: 'Revise' }).click();
  await dialog.getByLabel('Note').fill('As the standard of 2026 says.');
  const period = { from: `${today.slice(0, 4)}-01-01`, to: today };
  // The first save made revision 1, so this one becomes 2, and the open dialog, still built on 1,
  // meets the 409. Saving mine after that makes revision 3, which the history is searched for.
  const theirs = { note_key: 'basis', expected_revision: 1, state: 'entered', body: 'At cost.' };
  await owner.post('/reports/statement-notes', { ...period, ...theirs });
  await dialog.getByRole('button', { name: 'Save revision' }).click();
  await dialog.getByText('At cost.').waitFor();
  await dialog.getByRole('button', { name: 'Save mine' }).click();
  await note.getByText('As the standard of 2026 says.').waitFor();
  await note.getByRole('button', { name: 'History' }).click();
  await dialog.getByText('Revision 3').waitFor();
  await dialog.getByRole('button', { name: 'Close' }).click();

  await page.locator('[data-record="related_parties"]').getByRole('button', { name: 'Choose related parties' }).click();
  await dialog.getByRole('button', { name: 'Designate' }).click();
  await dialog.getByLabel('Party').selectOption({ label: 'Ayesha' });
  await dialog.getByLabel('Relationship').fill('Sister of the owner');
  // The answer is lost: what is tried again is the same request, and counts once.
  const keys: (string | undefined)[] = [];
  // Reads pass untouched. The first write is carried out by route.fetch and its answer then
  // dropped, so the server has the designation while the page sees a failure. The second write
  // goes through as usual.
  await page.route('**/api/reports/statement-designations', async (route) => {
    if (route.request().method() === 'GET') return route.continue();
    keys.push(route.request().headers()['idempotency-key']);
    if (keys.length > 1) return route.continue();
    await route.fetch();
    return route.abort();
  });
  const designate = dialog.getByRole('button', { name: 'Designate' }).last();
  await designate.click();
  await dialog.locator('.report-error').last().waitFor();
  await designate.click();
  const related = page.locator('[data-record="related_parties"]');
  await related.getByText('Sister of the owner').waitFor();
  // This demands exactly two writes with one key between them. The single designation at revision
  // 1 below shows that the repeat changed nothing.
  expect(keys).toEqual([keys[0], keys[0]]);
  const { designations } = await owner.get('/reports/statement-designations');
  expect(designations).toMatchObject([{ name: 'Ayesha', designated: true, revision: 1 }]);

  await page.evaluate(() => {
    // Keeps a print dialog from opening, and leaves the text of the print area in an attribute
    // that the test can poll.
    globalThis.print = () => {
      document.body.dataset.printed = document.getElementById('print-area')?.textContent ?? '';
    };
  });
  await page.getByRole('button', { name: 'Print draft statements and notes' }).click();
  await expect.poll(() => page.locator('body').getAttribute('data-printed')).toMatch(/DRAFT(.|\n)*Sister of the owner/);

  // The wait is set up before the click, so that a quick download is not missed.
  const saved = page.waitForEvent('download');
  await page.getByLabel('Journal file for your accountant').selectOption('xero');
  await page.getByRole('button', { name: 'Export journals for your accountant' }).click();
  expect((await saved).suggestedFilename()).toBe(`journal-lines_${today.slice(0, 4)}-01-01_to_${today}_PKR_xero.csv`);
  await page.getByText('2 journals, 4 lines exported (debits 42.50 = credits 42.50 PKR).').waitFor();
});
