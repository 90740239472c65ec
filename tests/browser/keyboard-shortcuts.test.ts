/*
 * Tries the keyboard shortcuts, first in the whole shell and then on a small page of its own with
 * known buttons. The second test uses the page title as a log: each click adds the text of its
 * target, so the title tells which buttons were pressed, in which order and how often.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

test('the shell lists its keys, and goes back and forth by keys', async ({ shop }) => {
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // The keys for going back and forth need this object, which may arrive after the page is
  // unlocked.
  await page.waitForFunction(() => globalThis.DodevaVearchNavigation);
  const list = page.getByRole('dialog', { name: 'Keyboard shortcuts' });
  const shown = () => page.evaluate(() => document.querySelector('.page.on')?.id);
  // Inside a field the question mark is ordinary text and must not open the list.
  await page.getByRole('combobox', { name: 'Search records' }).press('?');
  expect(await list.count()).toBe(0);
  await page.getByRole('combobox', { name: 'Search records' }).fill('');
  // Takes the focus out of the field, so that the next question mark counts as a shortcut.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());

  await page.evaluate(() => ZarlenOpeningBooks?.go?.('stock'));
  for (const key of ['?', 'F1']) await page.keyboard.press(key);
  await list.getByText('Go back / forward').waitFor();
  // Two different keys were pressed, yet the list is there only once.
  expect(await list.count()).toBe(1);
  await page.getByRole('button', { name: 'Got it' }).click();
  await list.waitFor({ state: 'hidden' });
  await page.keyboard.press('Alt+ArrowLeft');
  await expect.poll(shown).toBe('p-dashboard');
  await page.keyboard.press('Alt+ArrowRight');
  await expect.poll(shown).toBe('p-stock');
});

test('Ctrl+S posts nothing behind a dialog, and presses once however long it is held', async ({ shop }) => {
  const page = await openScreen(
    shop,
    `<input id="posSearch" value="rice"><button type="button" id="posPayBtn">Pay</button>
     <form><button type="button" class="btn btn--primary">Save</button></form>
    <form><input id="prefix"><button type="button" class="btn btn--primary">Prefix</button></form>`,
  );
  await page.evaluate(() => {
    kit.setupKeyboardShortcuts();
    // The only primary button of the dialog is disabled. The key must then do nothing, and not
    // fall through to Pay behind it.
    kit.ui.modal('<h2>Review</h2><button type="button" class="btn btn--primary" disabled>Post</button>');
    document.title = '';
    document.addEventListener('click', ({ target }) => {
      document.title += (target as HTMLElement).textContent;
    });
  });
  await page.locator('.overlay.in').waitFor();
  await page.keyboard.down('Control');
  await page.keyboard.press('s');
  expect(await page.title()).toBe('');
  await page.evaluate(() => document.querySelector('.overlay')?.remove());
  // Pressing down again without letting go is what a held key sends; only the first may click.
  for (let times = 0; times < 3; times++) await page.keyboard.down('s');
  await page.keyboard.up('s');
  expect(await page.title()).toBe('Pay');
  // With Pay gone, the key falls to the button of a form.
  await page.evaluate(() => document.getElementById('posPayBtn')?.remove());
  await page.keyboard.press('s');
  expect(await page.title()).toBe('PaySave');
  // The focus decides between the two forms: its own button is pressed, not the first on the page.
  await page.locator('#prefix').focus();
  await page.keyboard.press('s');
  expect(await page.title()).toBe('PaySavePrefix');
  await page.keyboard.press('f');
  await page.keyboard.up('Control');
  const search = page.locator('#posSearch:focus');
  // Ctrl+F selects all four letters of 'rice', so typing replaces the old search.
  expect(await search.evaluate((field: HTMLInputElement) => [field.selectionStart, field.selectionEnd])).toEqual([
    0, 4,
  ]);
});
