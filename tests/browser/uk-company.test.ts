import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

const SHOTS = process.env.SHOTS;

/** Signs a British business up in the page itself, as its owner does. */
async function signUp(page: Page): Promise<void> {
  await page.getByText('Create account', { exact: true }).first().click();
  await page.getByLabel('Full name').fill('Nadia Anwar');
  await page.locator('#uEmail').fill('nadia@leith.example');
  await page.locator('#uPass').fill('a long password for Leith');
  await page.locator('#uPass2').fill('a long password for Leith');
  await page.locator('[data-step="2"]:visible').click();
  await page.locator('#uBiz').fill('Anwar & Daughters');
  await page.locator('#uCountry').selectOption('GB');
  expect(await page.locator('#uCur').inputValue()).toContain('GBP');
  await page.locator('#uTaxStatus').selectOption('registered');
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
  const sent = await cutFirstAnswer(page, '**/api/compliance/uk-company');
  const confirm = async () => {
    const question = page.getByRole('dialog', { name: 'Record this UK declaration?' });
    await shot('question');
    await question.getByRole('button', { name: 'Record declaration' }).click();
  };
  await company.getByRole('button', { name: 'Enable UK Company after review' }).click();
  await confirm();
  await company.getByText('The change is not confirmed.').waitFor();
  expect(await company.getByLabel('Legal registered company name').isDisabled()).toBe(true);
  await shot('unconfirmed');

  // Whoever closes it finds the change again, and the same request goes out.
  await company.getByRole('button', { name: 'Close UK Company' }).click();
  await button.click();
  await company.getByRole('button', { name: 'Check original UK change' }).first().click();
  await company.getByText('Original change confirmed online as revision 1.').waitFor();
  expect(new Set(sent).size).toBe(1);
  await shot('confirmed');
});
