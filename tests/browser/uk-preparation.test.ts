/*
 * Follows the accounts of one year through the browser, from a draft saved on the server to a
 * recorded stage, and then to figures that the ledger has overtaken. Revisions carry the test: the
 * server's save is 1, the editor's save is 2 and the reconciled stage is 3, and the later checks
 * of heading, file name and history rely on that count. The last part posts behind the page's back
 * and expects the next stage to be closed.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { openBakery, proof } from '../server/bakery.ts';
import { test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/**
 * Directory for the screenshots; unset, none are taken.
 */
const SHOTS = process.env.SHOTS;

/**
 * Waits for the shell to unlock before going to the settings, then opens the workspace from its
 * button. The dialog bears the same name as the button, so one argument serves both.
 */
async function openWorkspace(page: Page, name: string) {
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  await page.locator('#p-settings summary', { hasText: 'Accounting & Taxes' }).click();
  await page.locator('#complianceWorkspaceHost').getByRole('button', { name }).click();
  return page.getByRole('dialog', { name });
}

test('the accounts of a year go from a saved draft through their stages, each recorded once', async ({ shop }) => {
  const bakery = await openBakery(shop.server);
  await bakery.save(await bakery.completeDraft());
  const page = await shop.open({ as: bakery.owner, timeZone: 'Europe/London' });
  // Without a directory this gives undefined, which `await` lets through.
  const shot = (name: string) => SHOTS && page.screenshot({ path: `${SHOTS}/${name}.png` });
  const workspace = await openWorkspace(page, 'UK accounts');
  const confirm = (name: string) => page.getByRole('button', { name: `Confirm ${name}` }).click();
  // The draft has to be in the editor before it is saved again, or the save would not show that
  // the editor keeps all of it.
  await workspace.getByText('Retained working loaded.').waitFor();
  await shot('edit');

  // What the editor shows of a draft is the whole of it.
  await workspace.getByRole('button', { name: 'Save accounts preparation draft' }).click();
  await confirm('save accounts preparation draft');
  await workspace.getByText('Saved online as revision 2 · draft. Filing remains unavailable.').waitFor();
  expect((await bakery.owner.get(bakery.path)).payload.blockers).toEqual([]);
  await shot('working');

  // The answer is lost: the same stage is checked, and nothing else can be sent meanwhile.
  await workspace.getByLabel('Accounts stage review reviewer').fill(proof.reviewer);
  await workspace.getByLabel('Accounts stage review source reference').fill(proof.source_reference);
  await workspace.getByLabel('Accounts stage review evidence SHA-256').fill(proof.evidence_sha256);
  shop.expectError(/ERR_FAILED/);
  // Must stand before the click, since only a request made after it can lose its answer.
  const sent = await cutFirstAnswer(page, '**/transitions');
  await workspace.getByRole('button', { name: 'Record figures reconciled' }).click();
  await confirm('record figures reconciled');
  await workspace.getByText('Its encrypted original remains retained.').waitFor();
  await shot('unconfirmed');
  // With the outcome unknown, the period cannot be changed. The lock is checked before the
  // original request is sent for again.
  expect(await workspace.getByLabel('Declared accounts period').isDisabled()).toBe(true);
  await workspace.getByRole('button', { name: 'Check original preparation change' }).click();
  await workspace.getByText('Original preparation change confirmed as revision 3.').waitFor();
  expect(new Set(sent).size).toBe(1);
  await workspace.getByRole('heading', { name: 'figures reconciled · revision 3' }).waitFor();

  // The wait starts before the click and is awaited after it. Started later, it could miss a
  // download that begins at once.
  const download = page.waitForEvent('download');
  await workspace.getByRole('button', { name: 'Download printable HTML draft' }).click();
  expect((await download).suggestedFilename()).toBe('uk-accounts-2026-03-31-revision-3-members.html');
  await workspace.getByRole('button', { name: 'Immutable history' }).click();
  await workspace.getByText('Revision 3 · figures reconciled').waitFor();
  // One entry for each revision: the server's save, the editor's save and the stage. A stage
  // recorded twice would make a fourth.
  expect(await workspace.locator('details').count()).toBe(3);

  // Somebody posts to the year: nobody goes on from the old figures.
  await bakery.post('2026-03-30', 'late bill', '6200', '1010', '80');
  await workspace.getByRole('button', { name: 'Retained working & actions' }).click();
  // The posting went to the server directly, so the page still shows the old state until the
  // working is loaded again.
  await workspace.getByRole('button', { name: 'Load latest retained working' }).click();
  await page.getByRole('button', { name: 'Load saved evidence' }).click();
  await workspace.getByText(/ledger.* changed since this working was prepared/).waitFor();
  expect(await workspace.getByRole('button', { name: 'Record disclosures reviewed' }).isDisabled()).toBe(true);
  await shot('stale');
});
