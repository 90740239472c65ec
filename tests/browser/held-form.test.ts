/*
 * Drives held forms in a browser against the shop's server, where a form may be sent and its
 * outcome never heard. Each test defines a page of its own in the browser, opens a form on a named
 * record, and uses page.route to lose the request, lose the answer, or hold the request back. What
 * the page sent and what the server lists afterwards show whether a retry repeated the same thing.
 * The steps build on each other, because a record left open by one step is what the next opening
 * of the form finds.
 */
import type { Page, Route } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

/** A page with a form of its own: it posts an entry of the journal. */
const openEntryForm = (page: Page, { accounts, after }: { accounts: string[]; after?: string }) =>
  page.evaluate(
    async ([[cash, capital, ...others], reason]) => {
      const root = document.querySelector<HTMLElement>('#view');
      if (!root) throw new Error('There is no page');
      const entryPage = kit.definePage(async (place) => {
        // Cash is left out of the choices because it is always the debit side. With accounts
        // [cash, capital] the list holds capital alone, which matters when a kept entry against
        // rent is opened again.
        const options = [capital, ...others].map((id) => kit.html`<option value="${id}">${id}</option>`).join('');
        // The same record name is used at every opening, so a second call finds the entry that an
        // earlier form left unconfirmed.
        kit.openHeldForm(place.dialog(), kit.heldRecord('test-entry'), {
          title: 'New entry',
          fields: kit.html`<label>Amount <input name="amount"></label>
            <label>Against <select name="against">${kit.safeHtml(options)}</select></label>`,
          texts: { send: 'Post entry', retry: 'Retry same entry', unconfirmed: 'Unconfirmed.', failed: 'Not posted:' },
          // Only text that is no number blocks the button: "a lot" gives NaN. An empty field
          // counts as 0 and "12.345" as a number, so the first is stopped in request() and the
          // second by the server.
          preview: (form) => !Number.isNaN(Number(new FormData(form).get('amount'))),
          request(fields) {
            const amount = fields.get('amount');
            // Thrown before there is anything to send, so the message appears in the form and no
            // request leaves the page.
            if (!amount) throw new Error('Enter the amount.');
            const lines = [
              { account_id: cash, debit: amount },
              { account_id: fields.get('against'), credit: amount },
            ];
            // A new id is made whenever a request is built, so a corrected entry is a different
            // one. A retry has to repeat the body already built, or the server would see a second
            // entry.
            return { path: '/journal', body: { id: kit.newRequestId(), lines } };
          },
          // An answer counts as the confirmation of this entry only when it carries the id that
          // was sent.
          accepts: (answer, { body }) => (answer as { id?: string }).id === body.id,
          saved: () => ({
            notice: 'Entry posted',
            // Runs once the entry is saved. An error here must not make the posting look failed,
            // so the test expects both the notice and this message.
            after() {
              if (reason) throw new Error(reason);
            },
          }),
        });
      });
      await entryPage(root, new URLSearchParams());
    },
    [accounts, after] as const,
  );

test('a form is frozen while its outcome is open, free after a refusal, and done once the server has the entry', async ({
  shop,
}) => {
  // The aborted requests and the refusals with a 4xx status are brought about on purpose below.
  shop.expectError(/net::ERR_FAILED|status of 4/);
  const chart: { id: string; code: string }[] = await shop.owner.get('/accounts');
  const [cash = '', capital = '', rent = ''] = ['1000', '3000', '6000'].map(
    (code) => chart.find((one) => one.code === code)?.id,
  );
  const page = await openScreen(shop, '<p>Entries</p>');
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  // Bodies are kept in the order sent, so that the refused entry, the first try and its retries
  // can be told apart at the end.
  const sent: (string | null)[] = [];
  page.on('request', (request) => {
    if (request.method() === 'POST' && request.url().endsWith('/journal')) sent.push(request.postData());
  });
  const form = page.getByRole('dialog', { name: 'New entry' });
  const amount = form.getByLabel('Amount');
  const post = form.getByRole('button', { name: 'Post entry' });
  const retry = form.getByRole('button', { name: 'Retry same entry' });

  await openEntryForm(page, { accounts: [cash, capital, rent] });
  await post.click();
  await form.getByRole('alert').getByText('Enter the amount.').waitFor();
  await amount.fill('a lot');
  expect(await post.isDisabled()).toBe(true);
  await amount.fill('12.345');
  await post.click();
  await form.getByRole('alert').getByText('Not posted:').waitFor();
  // One request so far: the empty amount never left the page, and 12.345 did. After the refusal
  // both the field and the button are free again.
  expect([await post.isEnabled(), await amount.isEnabled(), sent.length]).toEqual([true, true, 1]);

  // The server takes it, and nobody hears of it.
  await page.route(
    '**/api/journal',
    async (route) => {
      // The server handles the request here, and the abort then hides its answer from the page.
      // Through times: 1 the retry passes untouched.
      await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );
  await amount.fill('500');
  await form.getByLabel('Against').selectOption(rent);
  await post.click();
  await retry.waitFor();
  // The entry may already be posted, so its fields must not change until the outcome is known.
  expect(await amount.isDisabled()).toBe(true);
  await page.keyboard.press('Escape');
  // Closing the form does not drop the open entry; this choice keeps it for the next opening.
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await form.waitFor({ state: 'detached' });

  // Meanwhile the account has gone from the list, and what follows the posting fails.
  await openEntryForm(page, { accounts: [cash, capital], after: 'The list could not be drawn' });
  // The form shows the kept entry rather than a blank one, even with rent no longer among the
  // choices it was given.
  expect([await amount.inputValue(), await form.getByLabel('Against').inputValue()]).toEqual(['500', rent]);
  await retry.click();
  await form.waitFor({ state: 'detached' });
  await page.getByText('Entry posted').waitFor();
  await page.getByText('The list could not be drawn').waitFor();
  // In order: the refused 12.345, the first try with 500, then its retries. The first two need
  // different ids, while each retry must equal the first try character for character.
  const [refused, first, ...again] = sent;
  expect(JSON.parse(first ?? '').id).not.toBe(JSON.parse(refused ?? '').id);
  expect(again.every((body) => body === first)).toBe(true);
  // The 500 was sent again after the server had taken it, and there is still one entry.
  expect(await shop.owner.get('/journal')).toHaveLength(1);

  await openEntryForm(page, { accounts: [cash, capital] });
  // A confirmed entry is no longer kept, so the form opens blank.
  expect([await amount.inputValue(), await post.isEnabled()]).toEqual(['', true]);
  // Runs while the request is held: the form is closed first and only then does the request go on.
  // The refusal therefore arrives with no form open to show it.
  const leave = async (route: Route) => {
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
    await route.continue();
  };
  await page.route('**/api/journal', leave, { times: 1 });
  await amount.fill('12.345');
  await post.click();
  // With the form gone the page itself tells of the refusal, and the title of the form says what
  // it concerns.
  await page.getByRole('alert').getByText('New entry: nothing was saved.').waitFor();

  // Who opens the form again before the answer is told there, and the next entry is another one.
  const openAgain = async (route: Route) => {
    await page.keyboard.press('Escape');
    await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
    await form.waitFor({ state: 'detached' });
    // The second form opens while the first request is still held, and finds 70 in the kept
    // record.
    await openEntryForm(page, { accounts: [cash, capital] });
    expect(await amount.inputValue()).toBe('70');
    await route.continue();
  };
  await openEntryForm(page, { accounts: [cash, capital] });
  await page.route('**/api/journal', openAgain, { times: 1 });
  await amount.fill('70');
  // Waiting starts before the click, since the response could otherwise come before anyone
  // listens. The form that goes away afterwards is the reopened one, closed by the answer to the
  // earlier request.
  await Promise.all([page.waitForResponse('**/api/journal'), post.click()]);
  await form.waitFor({ state: 'detached' });
  await openEntryForm(page, { accounts: [cash, capital] });
  expect([await amount.inputValue(), await post.isEnabled()]).toEqual(['', true]);
  // The entries of 500 and 70. Both tries with 12.345 were refused and left nothing.
  expect(await shop.owner.get('/journal')).toHaveLength(2);
});

test('a request that was never taken can be corrected, and one that was is not made twice, whatever it posts', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED|status of 4/);
  const page = await openScreen(shop, '<p>Customers</p>');
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  await page.evaluate(async () => {
    const root = document.querySelector<HTMLElement>('#view') as HTMLElement;
    const customerPage = kit.definePage(async (place) => {
      kit.openHeldForm(place.dialog(), kit.heldRecord('test-customer'), {
        title: 'New customer',
        fields: kit.html`<label>Name <input name="name"></label>`,
        texts: { send: 'Save', retry: 'Retry same customer', unconfirmed: 'Unconfirmed.' },
        request: (fields) => ({ path: '/customers', body: { name: fields.get('name') } }),
        // The body has no id of its own, unlike the journal entry, so the name is all that an
        // answer can be matched by.
        accepts: (answer, { body }) => (answer as { name?: string }).name === body.name,
        saved: () => ({ notice: 'Customer saved' }),
      });
    });
    await customerPage(root, new URLSearchParams());
  });
  const form = page.getByRole('dialog', { name: 'New customer' });
  // Aborted without a fetch, so the server never sees this request. The name is still empty, and
  // the retry brings the refusal that frees the field for "Ahmed".
  await page.route('**/api/customers', (route) => route.abort(), { times: 1 });
  await form.getByRole('button', { name: 'Save' }).click();
  await form.getByRole('button', { name: 'Retry same customer' }).click();
  await form.getByLabel('Name').fill('Ahmed');
  // Now it is the answer that is lost.
  await page.route('**/api/customers', (route) => route.fetch().then(() => route.abort()), { times: 1 });
  await form.getByRole('button', { name: 'Save' }).click();
  // The server has already taken "Ahmed" at this point, so this retry is the one that could make a
  // second customer.
  await form.getByRole('button', { name: 'Retry same customer' }).click();
  await page.getByText('Customer saved').waitFor();
  // The array has to match in length too, so a second "Ahmed" would fail here.
  expect(await shop.owner.get('/customers')).toMatchObject([{ name: 'Ahmed' }]);
});
