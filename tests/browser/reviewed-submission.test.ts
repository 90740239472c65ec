/*
 * Exercises the dialog that reviews a posting, sends it and recovers when the answer is lost. The
 * first tests reverse a journal entry on the real server and compare the requests sent, field by
 * field. The later ones reverse a sale whose answers are scripted in the browser, so that cases
 * such as a pending approval can be chosen at will. The dialogs are opened from inside the page
 * through its global kit, after the session has been restored.
 */
import type { Page, Request } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

/** A page with a live session, as after a reload, and what it sends that posts something. */
async function openPage(shop: Shop) {
  const page = await openScreen(shop, '<button>Books</button>');
  await signIn(page);
  const sent: ReturnType<typeof read>[] = [];
  // The list goes on filling while the test runs. Requests that are aborted or answered by a route
  // are in it too, since the event comes when the page sends them.
  page.on('request', (request) => {
    if (request.url().endsWith('/reverse')) sent.push(read(request));
  });
  return { page, sent };
}

const signIn = (page: Page) =>
  page.evaluate(async () => {
    // Failing here names the cause; without a session the later steps would fail in less obvious
    // places.
    if (!(await ZarlenUploader?.restoreFromServer())) throw new Error('The session did not come back');
  });

/**
 * Two sendings count as the same request when these four fields agree, so the key and the review
 * id are compared along with the body. Header names are in lower case, as Playwright gives them.
 */
const read = (request: Request) => ({
  url: request.url(),
  body: request.postData(),
  key: request.headers()['idempotency-key'],
  review: request.headers()['x-command-review-id'],
});

/** An entry in the owner's journal, as somebody posted it by hand. */
async function postEntry({ owner }: Shop): Promise<string> {
  // Debit and credit are both 500.00, so the entry balances.
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  const account = (code: string) => accounts.find((one) => one.code === code)?.id;
  const lines = [
    { account_id: account('1000'), debit: '500.00' },
    { account_id: account('3000'), credit: '500.00' },
  ];
  return (await owner.post('/journal', { lines })).id;
}

/** A dialog of the simplest kind: it takes back an entry. */
const reviewEntry = (page: Page, entry: string) =>
  page.evaluate(async (id) => {
    // This function runs in the browser and can use nothing from the test around it but the id
    // passed in. The call returns while the dialog is still open, so the test can go on to fill
    // it.
    await kit.openReviewedSubmission({
      draft: { id },
      kind: `journal-reversal:${id}`,
      operation: 'journal.reverse',
      // The entry is read before anything is shown, which gives a test a moment to step in. The
      // held value tells a submission sent before from a new one, and the terms make that visible.
      async prepare({ draft, held, get }) {
        await get(`/journal/${draft.id}`);
        return {
          title: 'Take back an entry',
          terms: kit.html`<p>${held ? 'Sent before' : 'New'}</p>`,
          reason: { min: 8, refusal: 'Say why.' },
          texts: kit.REVERSAL_TEXTS,
          key: 'journal-reversal-',
          // Every call makes a new id. Equal bodies in two sendings therefore show that the first
          // request was kept and not built again.
          request: (_fields, reason) => ({
            path: `/journal/${draft.id}/reverse`,
            body: { id: kit.newRequestId(), reason },
          }),
          question: () => ({ title: 'Take it back?', confirmText: 'Take back' }),
          // An answer counts as success when it names the entry that was to be taken back.
          accepts: (answer) => (answer as { original_id?: string }).original_id === draft.id,
          saved: () => ({ text: 'The entry is taken back.' }),
        };
      },
    });
  }, entry);

const reversals = async ({ owner }: Shop, entry: string) =>
  (await owner.get('/journal')).filter((one: { source_id: string }) => one.source_id === entry).length;

/** Cuts the connection once: before the server hears of the request, or before its answer arrives. */
const cut = (page: Page, moment: 'before the server' | 'before the answer') =>
  page.route(
    '**/reverse',
    async (route) => {
      // Fetching carries the request to the server, which acts on it; the abort that follows keeps
      // the answer from the page. Without the fetch the server hears nothing.
      if (moment === 'before the answer') await route.fetch();
      await route.abort();
    },
    { times: 1 },
  );

test('a posting whose answer was lost is retried as the very same request, also from a dialog opened anew', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED/);
  const entry = await postEntry(shop);
  const { page, sent } = await openPage(shop);
  const review = page.getByRole('dialog', { name: 'Take back an entry' });
  const reason = review.getByLabel('Written reason');
  const confirm = review.getByRole('button', { name: 'Reverse', exact: true });
  const retry = review.getByRole('button', { name: 'Retry same reversal' });

  await reviewEntry(page, entry);
  // Four characters are fewer than the eight required, so this is refused; 'Entered twice' has
  // thirteen.
  await reason.fill('typo');
  await confirm.click();
  await review.getByRole('alert').getByText('Say why.').waitFor();
  await reason.fill('Entered twice');
  await confirm.click();
  // Declining the question sends nothing. Had it done so, the count of two below would be reached
  // too early.
  await page.getByRole('button', { name: 'Cancel' }).last().click();
  await confirm.click();

  await cut(page, 'before the server');
  await page.getByRole('button', { name: 'Take back' }).click();
  await review.getByText('Keep the original details and retry the same reversal; do not create another.').waitFor();
  // The second attempt does reach the server, so from here on the entry is reversed although the
  // page cannot know it.
  await cut(page, 'before the answer');
  await retry.click();
  await expect.poll(() => sent.length).toBe(2);
  // The button comes back once the failed attempt is over; leaving earlier would interrupt it.
  await expect.poll(() => retry.isEnabled()).toBe(true);
  await page.keyboard.press('Escape');
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await review.waitFor({ state: 'detached' });

  await reviewEntry(page, entry);
  await review.getByText('Sent before').waitFor();
  // The reason comes back as it was sent and cannot be changed, since a retry must not differ from
  // the first attempt.
  expect([await reason.inputValue(), await reason.isDisabled()]).toEqual(['Entered twice', true]);
  await retry.click();
  await review.getByText('The entry is taken back.').waitFor();
  await page.keyboard.press('Escape');
  await review.waitFor({ state: 'detached' });
  // The third press found the answer on the server.
  expect(sent).toEqual([sent[0], sent[0]]);
  expect(sent[0]).toMatchObject({ key: expect.stringMatching(/^journal-reversal-/), review: expect.any(String) });
  // Three presses, two requests, one reversal in the journal.
  expect(await reversals(shop, entry)).toBe(1);
});

/**
 * Two ways to pull the ground from under a dialog: the session ends, or the page moves to another
 * address. The random number makes that address a new one, so the hash really changes each time.
 */
const LEAVING: Record<string, (page: Page) => Promise<void>> = {
  business: (page) => page.evaluate(() => void ZarlenTenantSession?.release()),
  screen: (page) =>
    page.evaluate(() => {
      location.hash = `#/${Math.random()}`;
    }),
};

// Each pair arrives as one argument and is taken apart here; its name fills the title.
test.for(Object.entries(LEAVING))('nothing is shown or posted once the %s has gone', async ([, leave], { shop }) => {
  const entry = await postEntry(shop);
  const { page, sent } = await openPage(shop);
  const dialogs = page.getByRole('dialog');

  // While the records are read.
  let goOn = () => {};
  const gone = new Promise<void>((resolve) => {
    goOn = resolve;
  });
  // The read of the entry is held until the test lets it go, and so falls in the time after
  // leaving.
  await page.route(`**/journal/${entry}`, (route) => gone.then(() => route.continue()), { times: 1 });
  // The wait starts before the dialog is opened, or a quick request could be missed.
  const asked = page.waitForRequest(`**/journal/${entry}`);
  // A refusal is turned into its message, so it can be awaited later without counting as an
  // unhandled rejection in between.
  const opening = reviewEntry(page, entry).then(
    () => 'opened',
    (error) => error.message,
  );
  await asked;
  await leave(page);
  goOn();
  // The wording depends on what has gone, the screen or the session; either will do.
  expect(await opening).toMatch(/This view has changed; reopen the page|Session changed/);
  expect(await dialogs.count()).toBe(0);

  // While the person is asked.
  await signIn(page);
  await reviewEntry(page, entry);
  await dialogs.getByLabel('Written reason').fill('Entered twice');
  await dialogs.getByRole('button', { name: 'Reverse', exact: true }).click();
  await page.getByRole('button', { name: 'Take back' }).waitFor();
  await leave(page);
  // Both dialogs have to go, the question as well as the review beneath it.
  await expect.poll(() => dialogs.count()).toBe(0);

  expect(sent).toEqual([]);
  expect(await reversals(shop, entry)).toBe(0);
});

/**
 * The angle brackets in the number must come out as text, not as markup. With 1000 paid of 1180
 * there is money to decide about.
 */
const sale = {
  id: '018f2c4e-7a10-7000-8000-00000000000a',
  invoice_no: 'INV-<7>',
  currency: 'PKR',
  sale_date: '2026-03-02',
  total_exact: '1180.00',
  paid_exact: '1000.00',
};

/** Answers for the sale as the server will, with the reversal's own answer given by the test. */
async function scriptSale(page: Page, answerTo: (body: object) => { status?: number; json: object }) {
  let status = 'posted';
  // The pattern ends with the id, so it does not catch the address for reversing, which has a
  // route of its own.
  await page.route(`**/api/sales/${sale.id}`, (route) => route.fulfill({ json: { ...sale, status } }));
  await page.route(`**/api/sales/${sale.id}/reverse`, (route) => {
    const answer = answerTo(route.request().postDataJSON());
    // The sale turns void when the scripted answer carries a status. An answer that only announces
    // an approval has none, and the sale stays posted.
    if ('status' in answer.json) status = 'void';
    return route.fulfill(answer);
  });
}

const reviewSale = (page: Page) =>
  page.evaluate(async ({ id, invoice_no }) => {
    // The date given here is not the sale's own, which lets the test tell which of the two is
    // sent.
    const terms = { action: 'reverse', date: '2026-03-10', currency: 'PKR' };
    await kit.openSaleReversalReview({ source_id: id, source_reference: invoice_no, ...terms });
  }, sale);

test('a paid sale is taken back only with a word about its receipts', async ({ shop }) => {
  const { page } = await openPage(shop);
  const bodies: object[] = [];
  await scriptSale(page, (body) => {
    bodies.push(body);
    return { json: { id: sale.id, status: 'void' } };
  });
  await reviewSale(page);
  const review = page.getByRole('dialog', { name: 'Reverse this sale?' });
  const status = review.locator('[data-review-status]');
  // Runs of white space are reduced to one blank, so that line breaks and special spaces in the
  // layout do not matter.
  expect((await review.locator('p').allInnerTexts()).slice(0, 2).map((text) => text.replace(/\s+/g, ' '))).toEqual([
    'INV-<7> · 2 Mar 2026 · PKR 1,180.00',
    'The goods go back into stock, and the sale no longer counts. It stays in the list, marked as reversed.',
  ]);
  await review.getByLabel('Written reason').fill(' Wrong customer ');
  const submit = review.getByRole('button', { name: 'Reverse', exact: true });
  await submit.click();
  // The first press is refused because nothing has been said about the money. No request goes out,
  // as the single body at the end shows.
  expect(await status.textContent()).toMatch(/^This sale was paid/);
  await review.getByLabel('Also take back the money').check();
  await submit.click();
  const original = review.getByRole('link', { name: 'Open original sale' });
  expect(await original.getAttribute('href')).toBe(`#/sales?id=${sale.id}&tab=invoices`);
  expect(await status.textContent()).toBe('Sale INV-<7> is taken back.');
  // The blanks around the reason are gone, and the date expected is that of the sale, 2 March, not
  // the 10 March passed when opening.
  expect(bodies).toEqual([{ reason: 'Wrong customer', with_payments: true, expected_reversal_date: '2026-03-02' }]);
});

test('a reversal that waits for a manager is no refusal and is not asked for again', async ({ shop }) => {
  const { page } = await openPage(shop);
  await scriptSale(page, () => ({ json: { pending_approval: true, approval_id: 'a-1' } }));
  await reviewSale(page);
  const review = page.getByRole('dialog', { name: 'Reverse this sale?' });
  await review.getByLabel('Written reason').fill('Wrong customer');
  await review.getByLabel('Also take back the money').check();
  await review.getByRole('button', { name: 'Reverse', exact: true }).click();
  const status = review.getByRole('status');
  await status.getByText('Sent for approval.').waitFor();
  expect(await status.textContent()).toMatch(/nothing has changed in the books yet\.$/);
  // With no button left but Close, the same reversal cannot be sent again from this dialog.
  expect(await review.getByRole('button').allTextContents()).toEqual(['Close']);
});

test('a reversal that never reached the server goes out at the next press', async ({ shop }) => {
  shop.expectError(/ERR_FAILED/);
  const { page } = await openPage(shop);
  await scriptSale(page, () => ({ json: { id: sale.id, status: 'void' } }));
  // Registered after the scripted answers, because Playwright asks the latest route first. The cut
  // takes the first request and is then used up, so the retry reaches the script.
  await cut(page, 'before the server');
  await reviewSale(page);
  const review = page.getByRole('dialog', { name: 'Reverse this sale?' });
  await review.getByLabel('Written reason').fill('Wrong customer');
  await review.getByLabel('Also take back the money').check();
  await review.getByRole('button', { name: 'Reverse', exact: true }).click();
  await review.getByRole('button', { name: 'Retry same reversal' }).click();
  await review.getByText('Sale INV-<7> is taken back.').waitFor();
});
