/*
 * Takes a new British business from sign-up through its company declaration to the accounts of its
 * first period. The order matters because each save raises the revision by one: company 1, tax
 * registration 2, a change from a second session 3, accounts period 4. On the way one answer is
 * cut off and one save meets a newer revision, and neither may lose or double what was entered.
 */
import { randomUUID } from 'node:crypto';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/**
 * A folder for screenshots. Without it, none is taken and the test runs the same.
 */
const SHOTS = process.env.SHOTS;

/** Signs a British business up in the page itself, as its owner does. */
async function signUp(page: Page): Promise<void> {
  await page.getByText('Create account', { exact: true }).first().click();
  await page.getByLabel('Full name').fill('Nadia Anwar');
  await page.locator('#uEmail').fill('nadia@leith.example');
  await page.locator('#uPass').fill('a long password for Leith');
  await page.locator('#uPass2').fill('a long password for Leith');
  // Only the visible button is meant, as the attribute can also stand on a step that is hidden.
  await page.locator('[data-step="2"]:visible').click();
  await page.locator('#uBiz').fill('Anwar & Daughters');
  await page.locator('#uCountry').selectOption('GB');
  // The currency isn't chosen by hand; it follows from the country.
  expect(await page.locator('#uCur').inputValue()).toContain('GBP');
  await page.locator('[name="uTaxStatus"][value="registered"] + label').click();
  await page.locator('#uGst').fill('20');
  await page.locator('[data-step="3"]:visible').click();
  await page.locator('#terms').click();
  await page.locator('#btnCreate').click();
}

test('a British owner signs up and declares the company once, though the answer was lost', async ({ shop }) => {
  const page = await shop.open({ signedIn: false, timeZone: 'Europe/London' });
  const shot = (name: string) => SHOTS && page.screenshot({ path: `${SHOTS}/${name}.png` });
  await signUp(page);
  await page.getByRole('checkbox', { name: 'I have saved these codes' }).click();
  await page.click('#codesDone');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  await page.locator('#p-settings summary', { hasText: 'Accounting & Taxes' }).click();
  const button = page.locator('#complianceWorkspaceHost').getByRole('button', { name: 'UK Company' });
  await button.scrollIntoViewIfNeeded();
  await shot('workspace');
  await button.click();

  const company = page.getByRole('dialog', { name: 'UK Company' });
  await company.getByText('No UK profile is configured. Enablement is explicit.').waitFor();
  await shot('unconfigured');
  // Exact, because one label can be contained in another, and a part would then fit several
  // fields.
  const fill = (label: string, text: string) => company.getByLabel(label, { exact: true }).fill(text);
  await fill('Legal registered company name', 'Anwar & Daughters Limited');
  await fill('Companies House company number', 'sc123456');
  await company.getByLabel('Incorporation jurisdiction').selectOption('scotland');
  await fill('Incorporation date', '2020-04-01');
  await fill('Registered office address', '4 High Street');
  await fill('Registered office city', 'Leith');
  await fill('Registered office postcode', 'EH6 6AA');
  await fill('Company source reference', 'Certificate of incorporation');
  await company.getByLabel('Explicitly enable UK Company Foundations').check();
  await fill('Reason for this company change', 'First declaration');

  shop.expectError(/ERR_FAILED/);
  // Has to stand before the first save. The list keeps what is sent, so that a repeated request
  // can be compared with the first.
  const sent = await cutFirstAnswer(page, '**/api/compliance/uk-company');
  // Every save that passes the checks of the form asks this question, so it is looked up anew each
  // time.
  const confirm = async () => {
    const question = page.getByRole('dialog', { name: 'Record this UK declaration?' });
    await shot('question');
    await question.getByRole('button', { name: 'Record declaration' }).click();
  };
  await company.getByRole('button', { name: 'Enable UK Company after review' }).click();
  await confirm();
  await company.getByText('The change is not confirmed.').waitFor();
  // While the outcome is unknown the fields are locked: an edit now would make the repeat a
  // different declaration.
  expect(await company.getByLabel('Legal registered company name').isDisabled()).toBe(true);
  await shot('unconfirmed');

  // Whoever closes it finds the change again, and the same request goes out.
  await company.getByRole('button', { name: 'Close UK Company' }).click();
  await button.click();
  await company.getByRole('button', { name: 'Check original UK change' }).first().click();
  // Revision 1 although the request went out more than once: the repeat was not recorded as a
  // second change.
  await company.getByText('Original change confirmed online as revision 1.').waitFor();
  // A set drops duplicates, so a size of 1 means that all requests were identical.
  expect(new Set(sent).size).toBe(1);
  await shot('confirmed');

  // The whole tax reference goes to the server and never comes back.
  const fillAll = async (fields: Readonly<Record<string, string>>) => {
    for (const [label, text] of Object.entries(fields)) await fill(label, text);
  };
  await company.getByRole('button', { name: 'Registrations' }).click();
  await company.getByLabel('Corporation Tax state').selectOption('registered');
  await fillAll({
    'Company UTR (10 digits, optional replacement)': '4915736028',
    'Corporation Tax effective date': '2020-04-01',
    'Corporation Tax source reference': 'Letter CT41G',
    'Reason for this registrations change': 'Letter received',
  });
  await company.getByRole('button', { name: 'Review and save registrations' }).click();
  await confirm();
  // Of the ten digits typed, only the last four are shown. This save made revision 2.
  await company.getByText('Registered · effective 2020-04-01 · UTR ******6028').waitFor();

  // Somebody else saves meanwhile: what was typed stays, and rests on the revision that was compared.
  await company.getByRole('button', { name: 'Accounts & Framework' }).click();
  await company.getByRole('button', { name: 'Add accounts period' }).click();
  // 2.505 has three decimals on purpose, one more than pounds and pence allow.
  await fillAll({
    'Period label': 'Year to March 2026',
    'Period start': '2025-04-01',
    'Period end': '2026-03-31',
    'Annual turnover (source currency)': '2.505',
    'Reason for this reporting change': 'First year',
  });
  // The option bears the label typed just above, so it can't be chosen before the period has its
  // name.
  await company.getByLabel('Current accounts period').selectOption('Year to March 2026');
  const save = company.getByRole('button', { name: 'Review and save accounts and framework' });
  // No question is confirmed here, because the amount is refused before it comes to that.
  await save.click();
  await company.getByText('Use an exact GBP amount with at most 2 decimal places. No rounding was applied.').waitFor();
  await fill('Annual turnover (source currency)', '2.5');

  // A second session of the same owner, separate from the page, which learns nothing of what is
  // saved here.
  const office = shop.server.visitor();
  await office.post('/auth/login', { email: 'nadia@leith.example', password: 'a long password for Leith' });
  const { profile } = await office.get('/compliance/uk-company');
  const id = randomUUID();
  // Based on revision 2, which is still the latest, so this is accepted and becomes revision 3.
  // The page goes on holding 2.
  const other = { id, expected_revision: 2, effective_from: '2026-12-01', reason: 'Moved', section: 'company' };
  // The section is sent whole: the company as it was read, with the trading name added.
  await office.put('/compliance/uk-company', { ...other, data: { ...profile.company, trading_name: 'Leith Tea' } });
  shop.expectError(/status of 409/);
  // Refused with 409, since the page still builds on revision 2. The next save passes only after
  // revision 3 has been compared and accepted as the new base.
  await save.click();
  await confirm();
  await company.getByRole('button', { name: 'Compare latest UK version' }).click();
  await company.getByRole('button', { name: 'Use reviewed revision 3' }).click();
  await shot('compared');
  await save.click();
  await confirm();
  await company.getByText('Saved online as revision 4.').waitFor();
  const saved = await office.get('/compliance/uk-company');
  // Both changes have to be there: the trading name from the other session and the turnover from
  // the page. 2.5 pounds are 250 pence, and the balance sheet total left blank stays null instead
  // of becoming zero.
  expect(saved.profile).toMatchObject({
    company: { trading_name: 'Leith Tea' },
    reporting: { size_evidence: [{ turnover_minor: '250', balance_sheet_total_minor: null }] },
  });

  // The year can be prepared now.
  await company.getByRole('button', { name: 'Close UK Company' }).click();
  // This button is on the page behind, so the company dialog has to be closed first.
  await page.getByRole('button', { name: 'UK accounts' }).click();
  const accounts = page.getByRole('dialog', { name: 'UK accounts' });
  await accounts.getByText('No draft has been saved for this declared period.').waitFor();
  await shot('accounts');
});
