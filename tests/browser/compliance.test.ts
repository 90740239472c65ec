/*
 * Drives the compliance workspace in the settings along two paths: a request for erasure from its
 * receipt to the closed case, and comparative statements that turn into a review case. The steps
 * are taken in the dialogs, and the outcome is then read back through the owner's API client, so
 * that screen and stored data are held against each other. Both tests enter through
 * `openWorkspace`, which waits for the text of an empty list and so needs a shop without cases.
 * The screenshots on the way are optional and check nothing.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/**
 * The folder for screenshots. When it is unset or empty, `shot` gives back the falsy value and no
 * picture is taken, so awaiting it costs nothing.
 */
const SHOTS = process.env.SHOTS;

async function openWorkspace(page: Page) {
  // `evaluate` runs at once and doesn't wait as a locator does. Without this wait the optional
  // calls in the next line could find nothing to call and silently do nothing.
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  await page.locator('#p-settings summary', { hasText: 'Accounting & Taxes' }).click();
  const workspace = page.locator('#complianceWorkspaceHost');
  // Also the sign that the list has been loaded, so callers don't press buttons in a half-built
  // workspace.
  await workspace.getByText('No operating cases are recorded in this page.').waitFor();
  return workspace;
}

/** Runs in the page: nothing that stays in place covers the field. */
function isFocusInSight(): boolean {
  // Only the centre is tested: a field at x 20, y 40 that is 100 wide and 30 high is probed at 70,
  // 55. The element found there must be the field or lie inside it. Without a focused element the
  // answer is false.
  const field = document.activeElement;
  const { x, y, width, height } = field?.getBoundingClientRect() ?? new DOMRect();
  return field?.contains(document.elementFromPoint(x + width / 2, y + height / 2)) ?? false;
}

test('the owner erases the contact details of the person who stands in the form, and of nobody else', async ({
  shop,
}) => {
  const { owner } = shop;
  // Both get the same number, so the comparison at the end shows whose was erased and whose was
  // left alone.
  for (const name of ['Ayesha', 'Bilal']) await owner.post('/customers', { name, phone: '0300 1234567' });
  const page = await shop.open({ width: 360, theme: 'dark' });
  const shot = (name: string) => SHOTS && page.screenshot({ path: `${SHOTS}/${name}.png` });
  const workspace = await openWorkspace(page);
  await workspace.scrollIntoViewIfNeeded();
  await shot('workspace');

  await workspace.getByRole('button', { name: 'Start workflow' }).click();
  const form = page.getByRole('dialog', { name: 'Start a compliance workflow' });
  // Twelve stops on a screen 360 pixels wide: each must have scrolled clear of whatever stays in
  // place in the dialog.
  for (const _ of Array(12)) {
    await page.keyboard.press('Tab');
    expect(await page.evaluate(isFocusInSight)).toBe(true);
  }
  await form.getByLabel('What is asked for').selectOption('erase_contact');
  const subject = form.getByLabel('Customer or supplier — search by name');
  await subject.fill('Aye');
  await form.getByRole('button', { name: 'Ayesha' }).click();
  await form.getByLabel('Received on').fill('2026-03-10');
  await shot('new-case');

  // A name that is only typed stands for nobody, least of all for the one chosen before.
  await subject.fill('Bilal');
  const save = form.getByRole('button', { name: 'Record stage' });
  await save.click();
  await form.getByText('Choose the customer or supplier from the matches.').waitFor();
  await form.getByRole('button', { name: 'Bilal' }).click();

  // The answer is lost: the same press sends the same stage, and it is recorded once.
  shop.expectError(/ERR_FAILED/);
  // Has to be in place before the press whose answer it cuts. What it returns collects what was
  // sent, for the comparison below.
  const sent = await cutFirstAnswer(page, '**/api/compliance/cases');
  await save.click();
  await form.getByText('The stage was not confirmed.').waitFor();
  await shot('not-confirmed');
  await save.click();
  await form.waitFor({ state: 'detached' });
  // Two equal sends leave one entry in the set. Together with the single row on the server this
  // shows that the retry repeated the first attempt and didn't open a second case.
  expect(new Set(sent).size).toBe(1);
  expect((await owner.get('/compliance/cases')).rows).toHaveLength(1);

  // There must be exactly one case, because a click on a name that fits several buttons fails. The
  // same button opens the case at whatever stage it has reached: first the identity check, then
  // the erasure, then the closed record.
  const openCase = async () => {
    await workspace.getByRole('button', { name: 'Open record' }).click();
    return page.getByRole('dialog', { name: 'Review compliance record' });
  };
  const received = await openCase();
  await received.getByLabel('How the identity was checked').fill('Seen at the till');
  await received.getByRole('button', { name: 'Record stage' }).click();
  // The version rises by one with each recorded stage: 1 on receipt, 2 after the identity check, 3
  // after the erasure. Waiting for it keeps the next `openCase` from opening the earlier stage.
  await workspace.getByText('version 2 · Bilal').waitFor();

  const verified = await openCase();
  // The name is filled in some time after the dialog opens, so a single read could still find the
  // field empty.
  await expect.poll(() => verified.getByLabel('Customer or supplier — search by name').inputValue()).toBe('Bilal');
  await verified.getByRole('button', { name: 'Record stage' }).click();
  const question = page.getByRole('dialog', { name: 'Erase contact details?' });
  await question.getByText('Bilal: Open balances and legal holds will be checked.').waitFor();
  await shot('erase');
  await question.getByRole('button', { name: 'Erase contact details' }).click();
  await workspace.getByText('version 3').waitFor();
  const customers = await owner.get('/customers');
  // The erasure takes the phone number and leaves the customer and the name in place.
  expect(customers.map(({ name, phone }: Answer) => [name, phone])).toEqual([
    ['Ayesha', '0300 1234567'],
    ['Bilal', null],
  ]);

  const closed = await openCase();
  await closed.getByText('This case is closed.').waitFor();
  await closed.getByRole('button', { name: 'View history' }).click();
  const history = page.getByRole('dialog', { name: 'Operating case history' });
  await shot('history');
  // The wait starts before the click, since the event could otherwise pass before anyone listens
  // for it.
  const download = page.waitForEvent('download');
  await history.getByRole('button', { name: 'Download JSON' }).click();
  expect((await download).suggestedFilename()).toBe('zarlen-case-history.json');
});

test('a reviewed working paper and statements become cases with what they say', async ({ shop }) => {
  const { owner } = shop;
  const page = await shop.open();
  const shot = (name: string) => SHOTS && page.screenshot({ path: `${SHOTS}/${name}.png` });
  const workspace = await openWorkspace(page);
  await workspace.scrollIntoViewIfNeeded();
  await shot('wide');
  await workspace.getByRole('button', { name: 'Comparative statements' }).click();
  const periods = page.getByRole('dialog', { name: 'Comparative financial statements' });
  // The earlier period covers the same months one year before. Its end comes back as `compare_to`
  // in the stored case.
  for (const [label, day] of [
    ['Current period start', '2026-01-01'],
    ['Current period end', '2026-06-30'],
    ['Earlier period start', '2025-01-01'],
    ['Earlier period end', '2025-06-30'],
  ] as const) {
    await periods.getByLabel(label).fill(day);
  }
  await shot('periods');
  await periods.getByRole('button', { name: 'Prepare statements' }).click();
  const statements = page.getByRole('dialog', { name: 'Financial statements and disclosure review' });
  await shot('statements');
  await statements.getByRole('button', { name: 'Start statement review' }).click();
  const form = page.getByRole('dialog', { name: 'Start a compliance workflow' });
  await form.getByLabel('Going concern').fill('No doubts');
  await form
    .getByLabel('Calculate evidence digest from a local file')
    .setInputFiles({ name: 'minutes.txt', mimeType: 'text/plain', buffer: Buffer.from('minutes') });
  // The digest is worked out from the file after it is chosen, hence the polling for 64
  // hexadecimal digits. `exact` is needed because the label of the file field contains the same
  // words.
  await expect.poll(() => form.getByLabel('Evidence digest', { exact: true }).inputValue()).toMatch(/^[0-9a-f]{64}$/);
  await shot('review');
  await form.getByRole('button', { name: 'Record stage' }).click();
  await workspace.getByText('Statement review').waitFor();
  const { rows } = await owner.get('/compliance/cases');
  // Rows may carry further fields, but the lengths of the arrays must match: one case, and in it
  // only the one topic that was given a note.
  expect(rows).toMatchObject([
    {
      kind: 'accounting_review',
      payload: {
        from: '2026-01-01',
        compare_to: '2025-06-30',
        disclosures: [{ topic: 'going_concern', note: 'No doubts' }],
      },
    },
  ]);
});
