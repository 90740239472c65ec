/*
 * Works through UK VAT in the browser: the profile, the evidence of documents and journals, the
 * nine-box working, its review and its history. The server is used both to set up the books and to
 * play somebody else who records something in between, so the tests can check that typed text
 * survives conflicts and lost answers. Records carry a revision that a change must expect, and
 * much of the order of steps follows from it. A working counts only reviewed sources, so the boxes
 * stay empty until the evidence is there.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { reviewAll } from '../server/register.ts';
import { openUKShop } from '../server/uk-shop.ts';
import { test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';
import { fillEvidence, openVAT } from './uk-vat-workspace.ts';

/**
 * What somebody else records for the transfer, apart from the facts known only during the test. It
 * differs from what the owner types in reason and reviewer, so the two cannot be mistaken for each
 * other.
 */
const exclusion = {
  source_kind: 'exclusion',
  policy: 'transfer_between_own_accounts',
  status: 'draft',
  source_reference: 'Paying-in book',
  evidence_sha256: 'b'.repeat(64),
};

test('an owner takes a VAT quarter from its profile to a review, which a changed source leaves as it was', async ({
  shop,
}) => {
  const { owner, day, customer } = await openUKShop(shop.server);
  const accounts = await owner.get('/accounts');
  // Throws for a code that is not in the chart of accounts, so a wrong code stops the test in its
  // setup.
  const idOf = (code: string) => accounts.find((one: Answer) => one.code === code).id;
  const invoice = await owner.post('/invoices', {
    party_id: customer,
    issue_date: day,
    items: [
      {
        description: 'Advice',
        quantity: '1',
        unit_price: '100',
        tax_percent: '20',
        tax_code: 'STD',
        account_id: idOf('4000'),
      },
    ],
  });
  await owner.post(`/invoices/${invoice.id}/post`, {});
  // The working knows the invoice by the journal entry it was posted as, not by the invoice's own
  // identifier, so the entry is kept as `source`.
  const { posted_entry_id: source } = await owner.get(`/invoices/${invoice.id}`);
  // Moves 50 from account 1000 to 1010 and has no VAT to it. It still needs evidence that says so,
  // or the working would remain incomplete.
  const { id: transfer } = await owner.post('/journal', {
    date: day,
    lines: [
      { account_id: idOf('1010'), debit: '50', credit: '0' },
      { account_id: idOf('1000'), debit: '0', credit: '50' },
    ],
  });

  const { page, vat, open, shot } = await openVAT(shop, owner, { width: 360, theme: 'dark' });
  const press = (name: string) => vat.getByRole('button', { name, exact: true }).click();
  const fill = (label: string, text: string) => vat.getByLabel(label, { exact: true }).fill(text);
  const choose = (label: string, value: string) => vat.getByLabel(label, { exact: true }).selectOption(value);
  // The question is looked for on the page by its own title, so the button cannot be confused with
  // one in the form.
  const record = () =>
    page
      .getByRole('dialog', { name: 'Record this VAT evidence?' })
      .getByRole('button', { name: 'Record VAT evidence' })
      .click();

  // The answer is lost: what was typed is still there, and the same request goes out again.
  await vat.getByText('UK VAT is not configured', { exact: true }).waitFor();
  await fill('VAT scheme effective from', '2025-01-01');
  await vat.getByLabel('Reviewed: partial exemption does not apply').check();
  await fillEvidence(vat, 'VAT profile');
  await shot('profile');
  shop.expectError(/ERR_FAILED/);
  const sent = await cutFirstAnswer(page, '**/api/compliance/uk-vat/profile');
  await press('Record VAT profile');
  await shot('question');
  await record();
  await vat.getByText('The VAT change is not confirmed.').waitFor();
  await shot('unconfirmed');
  // Closing and opening again shows that the pending change is kept outside the open dialog.
  await press('Close UK VAT');
  await open();
  await press('Check original VAT change');
  await vat.getByText('Original VAT change confirmed as revision 1.').waitFor();
  // The first sending and the check carried the same content, which is how one change stays one
  // revision.
  expect(new Set(sent).size).toBe(1);

  // Somebody else records a newer profile meanwhile.
  const { event } = await owner.get('/compliance/uk-vat/profile');
  const data = { ...event.payload, frequency: 'monthly' };
  // Expects revision 1 and becomes revision 2, while the open page still builds on revision 1. Its
  // next save is therefore refused with a 409.
  await owner.post('/compliance/uk-vat/profile', { id: randomUUID(), expected_revision: 1, data });
  shop.expectError(/status of 409/);
  await fill('VAT profile source reference', 'Certificate of registration');
  await press('Record VAT profile');
  await record();
  // The refused edit is not sent again blindly: the newer revision is shown first, and the owner
  // accepts it as the new base before recording. The result is revision 3.
  await press('Compare latest VAT revision');
  await vat.getByText('"frequency": "monthly"').waitFor();
  await shot('compared');
  await press('Use reviewed revision 2');
  await press('Record VAT profile');
  await record();
  await vat.getByText('VAT profile · revision 3').waitFor();
  // Its first day was wrong: the right one takes its place.
  await fill('VAT scheme effective from', '2024-12-01');
  // Marks the new declaration as a correction. It becomes revision 4 and points to the one it
  // replaces, as `corrects_revision: 3` confirms.
  await vat.getByLabel('The last declaration was a mistake').check();
  await press('Record VAT profile');
  await record();
  await vat.getByText('VAT profile · revision 4').waitFor();
  expect((await owner.get('/compliance/uk-vat/profile')).event.payload).toMatchObject({ corrects_revision: 3 });

  // Goes from the first of the month to `day`: `slice(0, 7)` keeps year and month, so 2026-03-10
  // would start at 2026-03-01. Waiting for the heading keeps later steps from reading the page too
  // early.
  const prepare = async () => {
    await press('Nine-box working');
    await fill('VAT period start', `${day.slice(0, 7)}-01`);
    await fill('VAT period end', day);
    await press('Prepare VAT working');
    await vat.getByText('Nine-box VAT working · GBP').waitFor();
  };
  await prepare();
  await vat.locator('[data-vat-box=box1]').scrollIntoViewIfNeeded();
  await shot('incomplete');
  await vat.getByText('Incomplete working — unreviewed sources are excluded').waitFor();
  // The invoice carries VAT of 20.00 and is posted, yet nothing is counted while its source is
  // unreviewed.
  expect(await vat.locator('[data-vat-box=box1]').textContent()).toContain('GBP 0.00');

  await press(`Resolve journal evidence ${transfer}`);
  await vat.getByText('Immutable original journal').waitFor();
  await shot('journal-top');
  await choose('Journal evidence kind', 'exclusion');
  await choose('Journal evidence state', 'reviewed');
  await fill('Journal evidence reason', 'Cash taken to the bank');
  await fill('Journal evidence reviewer', 'Mo');
  await fillEvidence(vat, 'Journal');
  await shot('journal');
  // The request never arrives, and somebody else's evidence comes first: what was typed is still there to be saved again.
  const path = `/compliance/uk-vat/journals/${transfer}`;
  // Only the POST is cut off. Reading the same path still works, so the page can show the journal
  // while its save fails.
  await page.route(`**/api${path}`, (route) =>
    route.request().method() === 'POST' ? route.abort() : route.fallback(),
  );
  await press('Save journal evidence');
  await record();
  await vat.getByText('The VAT change is not confirmed.').waitFor();
  // Has to go before the check below, which must reach the server to be refused there.
  await page.unroute(`**/api${path}`);
  await press('Close UK VAT');
  const { source_digest } = await owner.get(path);
  const facts = { ...exclusion, source_digest, tax_point: day, reason: 'To the bank', reviewer: 'Ann' };
  // Takes the place the owner's request was meant for: both expect revision 0, and only the first
  // to arrive can have it.
  await owner.post(path, { id: randomUUID(), expected_revision: 0, data: facts });
  await open();
  await press('Check original VAT change');
  await vat.getByText('The original request was refused.').waitFor();
  await shot('refused');
  // The owner's own words, not the "To the bank" of the other evidence, so the refusal has
  // overwritten nothing.
  expect(await vat.getByLabel('Journal evidence reason').inputValue()).toBe('Cash taken to the bank');
  await press('Save journal evidence');
  await record();
  // Revision 1 is the other person's, so the repeated save has taken it into account and comes
  // second.
  await vat.getByText('Reviewed journal evidence saved as revision 2.').waitFor();

  // Saves the open source with a new reason. The other fields must be set beforehand, as this
  // sends the form as it stands.
  const review = async (reason: string) => {
    await fill('VAT treatment and tax-point reason', reason);
    await press('Save VAT source');
    await record();
  };
  await prepare();
  await vat.getByRole('listitem').filter({ hasText: source }).getByRole('button').click();
  await fill('Reviewed VAT tax point', day);
  await fill('Supply country (two-letter code)', 'GB');
  await choose('Supply territory', 'GB');
  await choose('Supply nature', 'services');
  await choose('Source evidence state', 'reviewed');
  await choose('Line 1 VAT treatment', 'standard_20');
  await press('Load reviewed rules for tax point');
  const rule = vat.getByLabel('Line 1 reviewed rule');
  // More than one rule may carry the code, so the first is taken. It is waited for because the
  // rules load after the press.
  await rule.locator('option', { hasText: 'STD' }).first().waitFor({ state: 'attached' });
  await rule.selectOption(await rule.locator('option', { hasText: 'STD' }).first().getAttribute('value'));
  await fillEvidence(vat, 'VAT source');
  await review('Advice given on the day');
  await vat.getByText('Saved online as revision 1.').waitFor();

  await prepare();
  await vat.getByText('No review is recorded for this exact working.').waitFor();
  // Label and amount run together because the text of neighbouring elements is joined without a
  // space. The invoice of 100.00 gives 20.00 in box 1; box 3 is 20.00 + 0.00 and box 5 is 20.00 -
  // 0.00.
  expect(await vat.locator('[data-vat-box]').allTextContents()).toEqual([
    '1 · VAT due on outputsGBP 20.00',
    '2 · VAT due on NI acquisitionsGBP 0.00',
    '3 · Total VAT dueGBP 20.00',
    '4 · Recoverable input VATGBP 0.00',
    '5 · Net VAT payable to HMRCGBP 20.00',
    '6 · Outputs excluding VATGBP 100.00',
    '7 · Inputs excluding VATGBP 0.00',
    '8 · NI goods dispatched to EUGBP 0.00',
    '9 · Goods acquired into NI from EUGBP 0.00',
  ]);
  await shot('complete');
  await press('Download PDF');
  await vat.getByText('PDF prepared.').waitFor();
  await fill('VAT reviewer', 'Mo');
  await fill('Reviewer qualification/role', 'ACA');
  await fillEvidence(vat, 'VAT review');
  await press('Record period review');
  await record();
  await vat.getByText('Saved online as revision 1.').waitFor();
  // Replaces the browser's print with a mark on the body. The mark tells the test when printing
  // was called, so the print area is read only after it has been filled.
  await page.evaluate(() => {
    globalThis.print = () => document.body.setAttribute('data-printed', '');
  });
  await press('Print VAT working');
  await page.locator('[data-printed]').waitFor();
  const paper = await page.locator('#print-area').textContent();
  // The working was drawn before the review was recorded, so the paper must take up the review
  // without being prepared again.
  expect(paper, 'what was reviewed since it was drawn').toContain('A business review is recorded');
  expect(paper).toContain('Outputs excluding VAT100.00');
  // Draws the working anew to see that the review is found again for the same figures.
  await prepare();
  await vat.getByText('A business review is recorded for this exact working.').waitFor();

  // The box opens into its line, and the line into the document's evidence.
  await vat.getByText('Box 6 source drilldown').click();
  await shot('box');
  // Limited to the opened details, as the same source can be listed under other boxes too.
  await vat
    .locator('details[open]')
    .getByRole('button', { name: `Review source ${source}` })
    .click();
  // Changes both the treatment and the state after the period was reviewed. If the working
  // followed the source, its boxes would lose the invoice and the review would no longer fit.
  await choose('Line 1 VAT treatment', 'zero_rated');
  await choose('Source evidence state', 'draft');
  await review('The customer disputes the VAT');
  await vat.getByText('Saved online as revision 2.').waitFor();
  await press('Back to VAT working');
  // Pressed directly, without filling in the dates again: the period is still the one chosen
  // before.
  await press('Prepare VAT working');
  await vat.getByText('A business review is recorded for this exact working.').waitFor();
  // What was found out since belongs to the next return.
  await fill('VAT period start', `${day.slice(0, 7)}-11`);
  // The end exists only in a month of 31 days, which `day` has to provide.
  await fill('VAT period end', `${day.slice(0, 7)}-31`);
  await press('Prepare VAT working');
  // The invoice is listed in the later period although it belongs to the earlier one, because its
  // evidence changed after that was reviewed.
  await vat.getByRole('listitem').filter({ hasText: source }).waitFor();
  await shot('next');

  // Nothing half-typed goes without a question.
  await press('VAT profile');
  await fill('VAT profile source reference', 'Half');
  const question = page.getByRole('dialog', { name: 'Leave these unsent edits?' });
  // Changing the view and closing the dialog both have to ask. After Cancel the text must still be
  // there, which also leaves the edit in place for the next round.
  for (const way of ['Nine-box working', 'Close UK VAT']) {
    await press(way);
    await question.getByRole('button', { name: 'Cancel' }).click();
    expect(await vat.getByLabel('VAT profile source reference').inputValue()).toBe('Half');
  }
  await press('Evidence history');
  // The third time the edits are given up, so the view does change.
  await question.getByRole('button', { name: 'Leave these edits' }).click();
  await fill('VAT history stream', `source:${source}`);
  await press('Load VAT history');
  await vat.getByText(/^Revision 2 · /).click();
  await vat.getByText('The customer disputes the VAT').waitFor();
  await shot('history');
});

// The bill's evidence must be reviewed on the server before the journal can refer to it, so the
// whole supply is prepared there and only the journal is handled in the browser.
test('the journal of a reverse charge names the line that it is about', async ({ shop }) => {
  const { owner, day } = await openUKShop(shop.server);
  await owner.post('/tax/codes', { code: 'BUY', name: 'Purchases', tax_type: 'purchase' });
  await owner.post('/tax/rates', { tax_code: 'BUY', rate_percent: '20', valid_from: day });
  // Comes after the new code and its rate, so that they are reviewed as well. The next lines need
  // that review's identifier.
  await reviewAll(owner, day);
  const { rows } = await owner.get(`/tax/rate-reviews?date=${day}&limit=100`);
  const { id: rate_review_id } = rows.find((row: Answer) => row.tax_code === 'BUY').review;
  const accounts = await owner.get('/accounts');
  const idOf = (code: string) => accounts.find((one: Answer) => one.code === code).id;
  const { id: party_id } = await owner.post('/suppliers', { name: 'Atelier' });
  // The supplier charges no VAT, so the tax is 0 on the bill. The buyer accounts for it instead:
  // 20% of 250 is the 50 in the journal below.
  const design = {
    description: 'Design',
    quantity: '1',
    unit_price: '250',
    tax_percent: '0',
    account_id: idOf('6900'),
  };
  const bill = await owner.post('/bills', { party_id, issue_date: day, items: [design] });
  await owner.post(`/bills/${bill.id}/post`, {});
  const { posted_entry_id: source } = await owner.get(`/bills/${bill.id}`);
  const path = `/compliance/uk-vat/sources/${source}`;
  // The evidence has to name the state of the source it was written for and the keys of its lines,
  // so both are fetched first.
  const { source_digest, line_keys } = await owner.get(path);
  const supply = { supply_country: 'FR', territory: 'international', supply_nature: 'services', status: 'reviewed' };
  const line = { treatment: 'reverse_charge', base_policy: 'normal_supply', rate_review_id };
  const data = {
    source_digest,
    invoice_date: day,
    tax_point: day,
    reason: 'From France',
    ...supply,
    source_reference: 'Bill 9',
    evidence_sha256: 'c'.repeat(64),
    lines: [{ line_key: line_keys[0].line_key, ...line }],
  };
  await owner.post(path, { id: randomUUID(), expected_revision: 0, data });
  // The same 50 is debited to one account and credited to the other, so the journal changes no
  // profit and owes nothing on balance.
  const { id: journal } = await owner.post('/journal', {
    date: day,
    lines: [
      { account_id: idOf('1300'), debit: '50', credit: '0' },
      { account_id: idOf('2100'), debit: '0', credit: '50' },
    ],
  });

  const { page, vat, shot } = await openVAT(shop, owner);
  const press = (name: string) => vat.getByRole('button', { name, exact: true }).click();
  const choose = (label: string, value: string) => vat.getByLabel(label, { exact: true }).selectOption(value);
  await press('Journal evidence');
  await vat.getByText('Only this page of posted journals is listed.').waitFor();
  await choose('Posted journal', journal);
  await press('Review posted journal');
  await choose('Journal evidence policy', 'reverse_charge');
  await choose('Journal evidence state', 'reviewed');
  // The order matters here: the supply is chosen and loaded first, because the list of its lines
  // comes from it, and the rules are loaded once the line is known.
  await choose('Original supply journal', source);
  await press('Load original VAT source');
  await vat.getByText('Original supply loaded.').waitFor();
  await choose('Original reviewed source line', line_keys[0].line_key);
  // Shows that the line picked is the bill's, by its treatment and its net amount.
  await vat.getByText('reverse charge · original net GBP 250.00').waitFor();
  await press('Load reviewed replacement rules');
  await vat.getByText('Choose the compatible reviewed replacement control.').waitFor();
  await choose('Replacement reviewed rule', rate_review_id);
  await vat.getByLabel('Journal evidence reason').fill('VAT on services from abroad');
  await vat.getByLabel('Journal evidence reviewer').fill('Mo');
  await fillEvidence(vat, 'Journal');
  await shot('reverse-charge');
  await press('Save journal evidence');
  await page.getByRole('button', { name: 'Record VAT evidence' }).click();
  await vat.getByText('Reviewed journal evidence saved as revision 1.').waitFor();

  // Opened again, it still names its supply and the line.
  await press('Choose another journal');
  await vat.getByText('Only this page of posted journals is listed.').waitFor();
  await choose('Posted journal', journal);
  await press('Review posted journal');
  // Nothing is loaded by hand this time, so the supply and its line must come from the saved
  // evidence.
  await vat.getByText('reverse charge · original net GBP 250.00').waitFor();
  expect(await vat.getByLabel('Journal evidence state').inputValue()).toBe('reviewed');
});

test('the terms of a VAT scheme can be entered beside their microphones', async ({ shop }) => {
  const { owner } = await openUKShop(shop.server);
  const { vat } = await openVAT(shop, owner, { microphones: true });
  // Found by its role as a text box, which leaves out a button beside it even if that shares the
  // label.
  const turnover = vat.getByRole('textbox', { name: 'Expected taxable turnover, next 12 months (GBP)', exact: true });
  const scheme = vat.getByLabel('VAT accounting scheme', { exact: true });
  // `isVisible` answers at once without waiting, so the microphones have to be there before
  // anything is checked.
  await vat.locator('.voice-wrap').first().waitFor();
  expect(await turnover.isVisible()).toBe(false);
  await scheme.selectOption({ label: 'Cash accounting' });
  // `fill` needs a visible, editable field, so this passes only if the choice of scheme has
  // brought the turnover into view.
  await turnover.fill('180000');
  await scheme.selectOption({ label: 'Standard / accrual' });
  expect(await vat.getByText('Expected taxable turnover').isVisible()).toBe(false);
});

test('sales of the till are reviewed one after the other, with a look and a tap', async ({ shop }) => {
  const { owner, day, tea, salt } = await openUKShop(shop.server);
  // 3 x 9.99 is 29.97 and 20% of it is 5.994, rounded to 5.99. The rate is in parts per million,
  // so 200_000 stands for 20%.
  const line = { product_id: tea, qty: '3', unit_price: '9.99', tax_code: 'STD', tax_rate_ppm: 200_000 };
  const zero = { product_id: salt, qty: '2', unit_price: '5', tax_code: 'ZERO', tax_rate_ppm: 0 };
  // Posted one after the other, the mixed sale first. The order is needed below, where the salt is
  // expected on the first sale to be reviewed.
  for (const items of [[line, zero], [line]]) await owner.post('/sales', { sale_date: day, items });
  const { page, vat, shot } = await openVAT(shop, owner, { width: 360 });
  const press = (name: string) => vat.getByRole('button', { name, exact: true }).click();
  await press('Nine-box working');
  await vat.getByLabel('VAT period start').fill(day);
  await vat.getByLabel('VAT period end').fill(day);
  await press('Prepare VAT working');
  await vat.getByText('Nine-box VAT working · GBP').waitFor();
  await shot('till-open');
  // Asks the server for the same working as the page and keeps the entries whose name begins with
  // INV. The first gives the list item to open.
  const [first] = await owner
    .get(`/compliance/uk-vat/working?from=${day}&to=${day}`)
    .then(({ exceptions, names }) => exceptions.filter(({ entry_id: entry }: Answer) => /^INV/.test(names[entry])));
  await vat.getByRole('listitem').filter({ hasText: first.entry_id }).getByRole('button').click();
  await vat.getByText('Salt × 2 · GBP 10.00 + VAT GBP 0.00 · zero rated').waitFor();
  await shot('till-sale');
  await press('Save VAT source');
  // Tea is on both sales, so seeing it does not prove that the next one is open. The salt is only
  // on the first, and its disappearance does.
  await vat.getByText('Salt × 2').waitFor({ state: 'detached' });
  await vat.getByText('Tea × 3 · GBP 29.97 + VAT GBP 5.99 · standard 20').waitFor();
  await shot('till-next');
  // Nothing is clicked, so the save must already have the focus when the second sale opens. After
  // the last sale the page returns to the working.
  await page.keyboard.press('Enter');
  await vat.getByRole('button', { name: 'Prepare VAT working' }).waitFor();
  await press('Prepare VAT working');
  await vat.getByText('Nine-box VAT working · GBP').waitFor();
  // Each sale is rounded by itself: 5.99 + 5.99 = 11.98. Rounding only the sum, 2 x 5.994 =
  // 11.988, would give 11.99.
  expect(await vat.locator('[data-vat-box=box1]').textContent()).toContain('GBP 11.98');
  await shot('till-done');
});
