/*
 * Opens the UK VAT dialog for a given owner and fills its evidence fields, for the tests that work
 * in it. The page is opened signed out and then signed in as that owner, after which `openVAT`
 * hands back the page, the dialog and the means to open it again or take a picture.
 */
import type { Locator } from 'playwright-core';
import type { Client } from '../server/harness.ts';
import type { Shop, View } from './harness.ts';

const SHOTS = process.env.SHOTS;

/** The UK VAT workspace of that owner, on a new device. `open` opens it again. */
export async function openVAT(shop: Shop, { email, password }: Client, view: View = {}) {
  const page = await shop.open({ ...view, signedIn: false });
  // The request shares its cookies with the page, so the reload that follows starts signed in.
  // Without the reload, the page would still be the one opened signed out.
  await page.context().request.post('/api/auth/login', { data: { email, password } });
  await page.reload();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => ZarlenOpeningBooks?.go?.('settings'));
  await page.locator('#p-settings summary', { hasText: 'Accounting & Taxes' }).click();
  const vat = page.getByRole('dialog', { name: 'UK VAT' });
  const open = () => page.locator('#complianceWorkspaceHost').getByRole('button', { name: 'UK VAT' }).click();
  const shot = (name: string) => SHOTS && page.screenshot({ path: `${SHOTS}/${name}.png` });
  await open();
  return { page, open, vat, shot };
}

export async function fillEvidence(form: Locator, prefix: string) {
  await form.getByLabel(`${prefix} source reference`).fill('Till roll 12');
  // A SHA-256 is 256 bits, or 64 hexadecimal digits, so the value has the right form though it is
  // the digest of nothing in particular.
  await form.getByLabel(`${prefix} evidence SHA-256`).fill('a'.repeat(64));
}
