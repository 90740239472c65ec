/*
 * Tests the journal and the accounts through the pages, mostly as a manager who signs in by the
 * form, while the owner's API prepares data and reads back what was posted. One test uses the form
 * that works on the device without a connection, and another opens drafts that come from an
 * instruction. Where an answer is cut off, the page must repeat the same request, and the server
 * must end up with one entry. Refusals are treated differently: after them the form stays open to
 * be corrected.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { businessDay, openByMenu, type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';
import { openScreen } from './screen-kit.ts';

/** A manager at one of the pages of the books. */
async function open(shop: Shop, hash: string): Promise<Page> {
  // Each call hires a new manager on the test's server, so the pages are tried with that role and
  // not with the owner's.
  const manager = await shop.server.hire(shop.owner, 'manager');
  // Opened signed out, because the owner's session would otherwise hide the sign-in form that is
  // filled below.
  const page = await shop.open({ signedIn: false });
  await page.fill('#inEmail', manager.email);
  await page.fill('#inPass', manager.password);
  await page.press('#inPass', 'Enter');
  // The chip appears once the sign-in is through. The hash is changed only then, so that the page
  // is opened by somebody who is signed in.
  await page.locator('#meChip').waitFor();
  await page.evaluate((to) => {
    location.hash = to;
  }, hash);
  return page;
}

/**
 * Reads the accounts once and hands back a lookup from code to id. Accounts made later are not in
 * it, and an unknown code throws instead of giving undefined.
 */
const codes = async ({ owner }: Shop): Promise<(code: string) => string> => {
  const accounts: Answer[] = await owner.get('/accounts');
  return (code) => accounts.find((account) => account.code === code).id;
};

test('an entry names whose balance it moves, can be mended after a refusal, and is posted once', async ({ shop }) => {
  const { owner } = shop;
  const idOf = await codes(shop);
  const { id: ali } = await owner.post('/customers', { name: 'Ali' });
  const page = await open(shop, '#/journal');
  await page.getByText('No matching journal entries').waitFor();
  await page.getByRole('button', { name: 'New Entry' }).click();

  const form = page.getByRole('dialog', { name: 'New Journal Entry' });
  // Lines are counted from 1 here, as their labels are; the device's form further down counts from
  // 0.
  const line = (at: number) => form.getByRole('group', { name: `Line ${at}` });
  const post = form.getByRole('button', { name: 'Post Entry' });
  await line(1).locator('[data-field="ac"]').selectOption(idOf('1000'));
  // An amount with a thousands separator is not taken: the form asks to check the amounts until it
  // is written as 1500.50.
  await line(1).getByLabel('Debit').fill('1,500');
  await form.getByText('Check the amounts').waitFor();
  await line(1).getByLabel('Debit').fill('1500.50');
  await line(2).getByLabel('Credit').fill('1500.50');
  await form.getByText('Choose an account and one debit or credit for every line.').waitFor();
  await line(2).locator('[data-field="ac"]').selectOption(idOf('1100'));
  await form.getByText('Line 2 needs the customer it belongs to').waitFor();
  // Account 1100 holds what customers owe, so a line on it without a customer would change the
  // total but nobody's own balance. Posting stays barred until one is chosen.
  expect(await post.isDisabled()).toBe(true);
  await line(2).locator('[data-field="pt"]').selectOption(ali);
  await form.getByText('Balanced — ready to post').waitFor();

  // Somebody else closes the month meanwhile.
  shop.expectError(/status of 409|ERR_FAILED/);
  // Only the posting is refused. Other requests to this address go on to the server, so the list
  // behind the form keeps working.
  await page.route('**/api/journal', (route) =>
    route.request().method() === 'POST'
      ? route.fulfill({ status: 409, json: { error: 'This period is closed.', code: 'PERIOD_CLOSED' } })
      : route.continue(),
  );
  // Exact matching also heeds capitals, which keeps this button of the question apart from 'Post
  // Entry' in the form.
  const confirm = page.getByRole('button', { name: 'Post entry', exact: true });
  await post.click();
  await confirm.click();
  await form.getByText('This period is closed.').waitFor();
  // The refusal has to be lifted before the cut is set on the same address, or it could answer the
  // next posting too.
  await page.unroute('**/api/journal');
  // Changing a field after the refusal shows that the form was not locked. The cut set below
  // records only what is sent from then on, so the refused attempt does not spoil the comparison.
  await form.getByLabel('Narration').fill('Old debt in cash');

  const sent = await cutFirstAnswer(page, '**/api/journal');
  await post.click();
  await confirm.click();
  await form.getByRole('button', { name: 'Retry same entry' }).click();
  await page.getByText('Entry posted').waitFor();
  expect(new Set(sent).size).toBe(1);
  await page.getByRole('cell', { name: 'PKR 1,500.50' }).waitFor();
  const [entry, ...others] = await owner.get('/journal');
  // An empty rest means that neither the refused attempt nor the repeated one left an entry of its
  // own.
  expect([entry.memo, others]).toEqual(['Old debt in cash', []]);

  // What was wrong is put right in one step.
  await page.getByRole('row', { name: 'PKR 1,500.50' }).getByText('More', { exact: true }).click();
  await page.getByRole('button', { name: 'Correct journal entry' }).click();
  const correction = page.getByRole('dialog', { name: 'Correct Posted Entry' });
  await correction.getByRole('group', { name: 'Line 1' }).locator('[data-field="ac"]').selectOption(idOf('1010'));
  await correction.getByLabel('Reason for correction *').fill('Was paid into the bank');
  await correction.getByRole('button', { name: 'Post Correction' }).click();
  await page.getByRole('button', { name: 'Post correction', exact: true }).click();
  await page.getByText('Correction posted').waitFor();
  // The corrected entry is found by the old reference with '-C' after it. The old entry keeps its
  // own reference.
  const [replacement] = await owner.get(`/journal?q=${entry.reference}-C`);
  // The array must match in length too, so the replacement has exactly these two lines.
  expect(await owner.get(`/journal/${replacement.id}`)).toMatchObject({
    lines: [
      { code: '1010', debit: '1500.50' },
      { code: '1100', party_name: 'Ali' },
    ],
  });
});

test('an entry is taken back once, and what should have been written is asked for', async ({ shop }) => {
  const { owner } = shop;
  const idOf = await codes(shop);
  const lines = [
    { account_id: idOf('1000'), debit: '100' },
    { account_id: idOf('3000'), credit: '100' },
  ];
  const { id } = await owner.post('/journal', { reference: 'CAP-1', lines });
  // The entry is first opened by its address and then again from the list, so both ways to it are
  // tried.
  const page = await open(shop, `#/journal?id=${id}`);
  await page.getByRole('heading', { name: 'Posted journal' }).waitFor();
  await page.getByRole('button', { name: 'General Journal' }).click();
  await page.getByRole('button', { name: 'View journal entry CAP-1' }).click();
  await page.getByRole('button', { name: 'Reverse only' }).click();

  shop.expectError(/ERR_FAILED/);
  const sent = await cutFirstAnswer(page, `**/api/journal/${id}/reverse`);
  await page.getByRole('button', { name: 'Post reversal' }).click();
  await page.getByRole('button', { name: 'Retry same reversal' }).click();
  await page.getByText('Reversal posted. Enter the replacement.').waitFor();
  expect(new Set(sent).size).toBe(1);
  await page.getByRole('dialog', { name: 'New Journal Entry' }).waitFor();
  // The original and one reversal. A third would mean that the retry reversed again, or that the
  // form for the replacement posted something by being opened.
  expect(await owner.get('/journal')).toHaveLength(2);
});

test('what one customer owes is moved to another without a connection, by the form of the device', async ({ shop }) => {
  const { owner } = shop;
  for (const name of ['Ali', 'Bilal']) await owner.post('/customers', { name });
  const page = await shop.open();
  await openByMenu(page, 'journalvoucher');
  await page.getByText('No matching journal entries').waitFor();
  // The book of a new device may come after the page.
  await page.waitForFunction(() => !!ZarlenDB?.db?.cursor());
  await page.context().setOffline(true);
  // The label follows the change of connection a little later, so it is polled. The entry must not
  // be begun while the page still believes itself online.
  await expect.poll(() => page.locator('#netLbl').textContent()).toBe('Offline');
  await page.locator('.page.on').getByRole('button', { name: 'New Entry' }).click();
  for (const [at, side, name] of [
    [0, 'debit', 'Bilal'],
    [1, 'credit', 'Ali'],
  ]) {
    // The form of the device takes the code of the account, where the other forms take its id.
    await page.locator(`#jv-account-${at}`).selectOption('1100');
    await page.locator(`#jv-${side}-${at}`).fill('40');
    // The mixed list makes the name a string or a number to the type checker, hence the
    // conversion. The party is chosen by its label, as its id isn't kept here.
    await page.locator(`#jv-party-${at}`).selectOption({ label: String(name) });
  }
  await page.locator('#formSave').click();
  await page.getByText('Posted locally').waitFor();
  await page.context().setOffline(false);
  // The entry goes up by itself some time after the connection is back, so the server is asked for
  // up to 20 seconds.
  await expect.poll(async () => (await owner.get('/journal')).length, { timeout: 20_000 }).toBe(1);
});

test('an account is opened once with what it holds, changed, and deleted while nobody uses it', async ({ shop }) => {
  const { owner } = shop;
  const page = await open(shop, '#/accounts');
  // Returns the form without waiting for an outcome, since the first use expects a refusal and the
  // second a success.
  const openNew = async (code: string, name: string, balance: string) => {
    await page.getByRole('button', { name: 'New Account' }).click();
    const form = page.getByRole('dialog', { name: 'New Account' });
    await form.getByLabel('Code *').fill(code);
    await form.getByLabel('Name *').fill(name);
    await form.getByLabel('Opening balance', { exact: true }).fill(balance);
    await form.getByRole('button', { name: 'Save' }).click();
    return form;
  };
  shop.expectError(/status of 409|ERR_FAILED/);
  // Carries two mistakes, a negative balance and a code that is taken. The balance is complained
  // of first; the code comes up only once the amount is mended.
  const form = await openNew('1000', 'Safe', '-5');
  await form.getByText('Write an amount of 0 or more').waitFor();
  await form.getByLabel('Opening balance', { exact: true }).fill('250.50');
  await form.getByRole('button', { name: 'Save' }).click();
  await form.getByText('There is an account with the code 1000 already.').waitFor();
  // A refusal leaves everything to be corrected; a lost answer leaves nothing but the same request.
  const sent = await cutFirstAnswer(page, '**/api/accounts');
  await form.getByLabel('Code *').fill('1025');
  await form.getByRole('button', { name: 'Save' }).click();
  await form.getByRole('button', { name: 'Retry same account' }).click();
  await page.getByText('Account created').waitFor();
  expect(new Set(sent).size).toBe(1);
  // The opening balance is posted as a journal entry of its own, dated today. A single one shows
  // that the refusals and the retry added none.
  expect(await owner.get('/journal')).toMatchObject([{ total: '250.50', date: businessDay() }]);

  // Opened with 0, so nothing is posted to it, which is what lets it be deleted below.
  await openNew('1026', 'Drawer', '0');
  // Matched by the code at its start, so the row is still found after the account was renamed.
  const drawer = page.getByRole('row', { name: /^1026/ });
  await drawer.getByText('Drawer').click();
  const known = page.getByRole('dialog', { name: 'Open Account' });
  await known.getByLabel('Name *').fill('Top drawer');
  await known.getByRole('button', { name: 'Save' }).click();
  await page.getByText('Account updated').waitFor();
  await page.getByRole('button', { name: 'Delete Account: 1026 Top drawer' }).click();
  // Without exact matching this would also fit the 'Delete Account: …' buttons in the list.
  await page.getByRole('button', { name: 'Delete', exact: true }).click();
  await page.getByText('Account deleted').waitFor();
  await expect.poll(() => drawer.count()).toBe(0);
  await page.getByRole('button', { name: 'Open Account: 1025 Safe' }).click();
  // Account 1025 has its opening entry of 250.50 and is therefore in use, so deleting it is
  // barred.
  expect(await known.getByRole('button', { name: 'Delete' }).isDisabled()).toBe(true);
});

test('what an instruction came to is posted once, by the server alone and under its review', async ({ shop }) => {
  const { owner } = shop;
  const idOf = await codes(shop);
  const [bank, capital] = [idOf('1010'), idOf('3000')];
  const draft = (await owner.post('/ai-entry/commands/reviews', {
    operation: 'opening.review',
    method: 'POST',
    path: '/opening-balances',
    body: {},
  })) as { id: string };
  const page = await openScreen(shop, '<p>Books</p>');
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  const instruct = (more: object) =>
    page.evaluate((instruction) => kit.openJournalCommandDraft(instruction), { command_review_id: draft.id, ...more });
  // The endpoint comes with the instruction, so one that is not meant for journals has to be
  // refused before a form opens.
  await expect(instruct({ posting_endpoint: '/sales' })).rejects.toThrow('Unsupported posting endpoint.');

  const lines = [
    { account_id: bank, debit: '900' },
    { account_id: capital, credit: '900' },
  ];
  await instruct({ posting_endpoint: '/opening-balances', date: '2026-03-01', memo: 'Began', lines });
  const form = page.getByRole('dialog', { name: 'Opening Balance Journal' });
  // The form for opening balances does not offer account 4000. The lookup throws if that account
  // is missing, so the count of 0 can't come from its absence.
  expect(await form.locator(`option[value="${idOf('4000')}"]`).count()).toBe(0);
  const reviews: (string | undefined)[] = [];
  // Listens from before the first attempt, so the header of the lost request is collected as well
  // as that of the repeated one.
  page.on('request', (request) => {
    if (request.url().endsWith('/api/opening-balances')) reviews.push(request.headers()['x-command-review-id']);
  });
  shop.expectError(/ERR_FAILED|status of 409/);
  const sent = await cutFirstAnswer(page, '**/api/opening-balances');
  await form.getByRole('button', { name: 'Post Entry' }).click();
  await page.getByRole('button', { name: 'Post entry', exact: true }).click();
  await form.getByRole('button', { name: 'Retry same entry' }).click();
  await page.getByText('Entry posted').waitFor();
  // Two requests without the header would also give a set of size 1, both being undefined. The
  // last check, that the first is a string, rules this out.
  expect([new Set(sent).size, new Set(reviews).size, reviews[0]]).toEqual([1, 1, expect.any(String)]);
  const [entry, ...others] = await owner.get('/journal');
  // The date of the instruction is kept, not replaced by the day of posting.
  expect([entry, others]).toMatchObject([{ date: '2026-03-01', total: '900.00', source_type: 'opening_balance' }, []]);

  const { id, reference } = await owner.post('/journal', { lines });
  const review = (source: object) =>
    page.evaluate((instruction) => kit.openJournalReviewDraft(instruction), {
      command_review_id: draft.id,
      source_id: id,
      action: 'reverse',
      ...source,
    });
  // The id is right but the reference is not that of the entry, so the draft is taken as out of
  // date and nothing is opened for reversal.
  await expect(review({ source_reference: 'JV-9' })).rejects.toThrow('This entry has changed meanwhile');
  await review({ source_reference: reference });
  await page.getByRole('button', { name: 'Reverse only' }).click();
  await page.getByRole('button', { name: 'Post reversal' }).click();
  // Exact, because the longer message that asks for a replacement begins with the same words.
  await page.getByText('Reversal posted', { exact: true }).waitFor();
  // Asking the server for the same reversal again proves that the page's reversal arrived: it
  // answers that the entry is already reversed.
  expect(await owner.post(`/journal/${id}/reverse`, {})).toMatchObject({ already_reversed: true });
});
