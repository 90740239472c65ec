/*
 * Tests two questions that interrupt a person's work: the proof of identity after a refused
 * request, and the check of a date far ahead. Several callers ask at the same time, and the tests
 * look at which of them a single answer settles. The promise of the answers is always kept aside
 * first and awaited only after the dialog was dealt with, because it can't settle earlier.
 */
import { TOTP } from 'otpauth';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';

/** Asks twice at the same time, as two refused requests do, with the server's own step-up route. */
function refuseTwoRequests(page: Page) {
  return page.evaluate(async () => {
    // Defined inside the callback because the callback runs in the page and can't reach functions
    // of the test. A refusal is thrown as the parsed body, which leaves the server's reason to the
    // code that asked.
    const post = async (path: string, body: object) => {
      const headers = { 'Content-Type': 'application/json' };
      const answer = await fetch(`/api${path}`, { method: 'POST', headers, body: JSON.stringify(body) });
      if (!answer.ok) throw await answer.json();
    };
    return Promise.all([DodevaVtepUp?.ask(post), DodevaVtepUp?.ask(post)]);
  });
}

test('a person proves the password once for all that waits for it', async ({ shop }) => {
  shop.expectError(/status of 403/);
  const page = await shop.open({ shell: false });
  const answers = refuseTwoRequests(page);
  const dialog = page.getByRole('dialog', { name: 'Confirm it is you' });
  await dialog.waitFor();
  // Typed without clicking anywhere, so the password field must have the focus when the dialog
  // opens. After the refusal it must be focused and empty again, or the right password would be
  // added to the wrong one.
  await page.keyboard.type('wrong');
  await page.keyboard.press('Enter');
  await dialog.getByText('Incorrect password. Try again.').waitFor();
  expect(await dialog.getByLabel('Password').inputValue()).toBe('');
  expect(await dialog.getByLabel(/^Code from/).isVisible()).toBe(false);
  await page.keyboard.type(shop.owner.password);
  await page.keyboard.press('Enter');
  expect(await answers).toEqual([true, true]);
  expect(await dialog.count()).toBe(0);
});

test('an account with a second step is asked for its code as well', async ({ shop }) => {
  shop.expectError(/status of 403/);
  const page = await shop.open({ shell: false });
  // The second step is switched on through the API after the page was opened. The dialog is first
  // sent with the password alone, and the field for the code is awaited after that.
  const { secret } = await shop.owner.post('/auth/mfa/setup', {});
  const { recovery_codes: codes } = await shop.owner.post('/auth/mfa/enable', {
    code: new TOTP({ secret }).generate(),
  });
  const answers = refuseTwoRequests(page);
  const dialog = page.getByRole('dialog', { name: 'Confirm it is you' });
  const code = dialog.getByLabel(/^Code from/);
  await dialog.getByLabel('Password').fill(shop.owner.password);
  await page.keyboard.press('Enter');
  await code.waitFor();
  // Being asked for the code isn't a mistake by the person, so no error is announced yet.
  expect(await dialog.locator('[role=alert]').textContent()).toBe('');
  await page.keyboard.type('000000');
  await page.keyboard.press('Enter');
  await dialog.getByText('The password or code was not accepted. Try again.').waitFor();
  // Here the password stays, unlike after a wrong password without a second step, so only the code
  // has to be typed again.
  expect(await dialog.getByLabel('Password').inputValue()).toBe(shop.owner.password);
  // A recovery code is accepted in the place of a generated one.
  await page.keyboard.type(codes[0]);
  await page.keyboard.press('Enter');
  expect(await answers).toEqual([true, true]);
});

test('Escape and Cancel say no and give the focus back, also above another dialog', async ({ shop }) => {
  const page = await shop.open({ shell: false });
  // A modal dialog with a single button, which takes the focus. The question has to open above it
  // and hand the focus back to that button.
  await page.evaluate(() => {
    const review = document.createElement('dialog');
    review.append(Object.assign(document.createElement('button'), { textContent: 'Post' }));
    document.body.append(review);
    review.showModal();
  });
  // The second round also shows that the question can be asked again after it was refused.
  for (const leave of [() => page.keyboard.press('Escape'), () => page.locator('#stepUpCancel').click()]) {
    const answers = refuseTwoRequests(page);
    await page.locator('[data-step-up]').waitFor();
    await leave();
    expect(await answers).toEqual([false, false]);
    expect(await page.evaluate(() => document.activeElement?.textContent)).toBe('Post');
  }
});

test('a yes to one date confirms no other', async ({ shop }) => {
  const page = await shop.open({ shell: false });
  const answers = page.evaluate(() => {
    const message = 'This date is <b>far</b> ahead.';
    // The first yes settles both questions about 2030-01-05. The one about 2031-01-05 is asked
    // separately and refused, which gives true, true, false.
    const dates = ['2030-01-05', '2030-01-05', '2031-01-05'];
    return Promise.all(dates.map((date) => ZarlenFutureDate?.confirm(message, date)));
  });
  const dialog = page.getByRole('alertdialog', { name: 'Check the date' });
  await dialog.getByText('This date is <b>far</b> ahead.').waitFor();
  await dialog.getByRole('button', { name: 'The date is right' }).click();
  // Matches the button only while it can be pressed, so the click waits until the second question
  // is ready for an answer.
  await dialog.getByRole('button', { name: 'Change the date', disabled: false }).click();
  expect(await answers).toEqual([true, true, false]);
});
