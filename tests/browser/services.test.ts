/*
 * Checks the page of services: adding and editing them, keeping them while there is no connection,
 * and opening a job from its address. Each test starts with `openServices`, which leaves one
 * untaxed service, Delivery, on the screen, so the counts and lists expected later include it.
 * Requests are then made to fail or to collide with the owner's own changes, and the server is
 * asked what was really saved.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { goOffline, type Shop, test, type View } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/**
 * The module is enabled and the service saved before the page opens. The hash is set only once the
 * app is unlocked, and waiting for the Delivery row means that the list has its data when a test
 * begins.
 */
async function openServices({ owner, open }: Shop, view: View = {}): Promise<Page> {
  await owner.post('/modules/enable', { modules: ['services'] });
  await owner.post('/services', { name: 'Delivery', code: 'DEL', price: '150', taxable: false });
  const page = await open(view);
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate(() => {
    location.hash = '#/services';
  });
  await page.locator('[data-record]', { hasText: 'Delivery' }).waitFor();
  return page;
}

test('a service is added once though the answer is lost, and changed only as it was seen', async ({ shop }) => {
  // Two failures are provoked on purpose: the cut answer, and the conflict when an outdated form
  // is saved.
  shop.expectError(/ERR_FAILED|status of 409/);
  const page = await openServices(shop, { width: 360 });
  const sent = await cutFirstAnswer(page, '**/api/services');
  await page.getByRole('button', { name: 'New Service' }).click();
  const form = page.getByRole('dialog', { name: 'New Service' });
  await form.getByLabel('Name').fill('Repair');
  await form.getByLabel('Pricing model').selectOption('Hourly');
  // Three decimals are one too many for PKR, so the form has to refuse this before anything is
  // sent.
  await form.getByLabel('Hourly rate (PKR)').fill('900.505');
  await form.getByRole('button', { name: 'Create Service' }).click();
  await form.getByText('PKR has 2 decimal places').waitFor();
  await form.getByLabel('Hourly rate (PKR)').fill('900.50');
  await form.getByRole('button', { name: 'Create Service' }).click();
  await form.getByRole('button', { name: 'Retry same service' }).click();
  const repair = page.locator('[data-record]', { hasText: 'Repair' });
  await repair.getByText('PKR 900.50').waitFor();
  // One request in all: the refused price never left the page, and the retry found the service
  // already saved instead of posting it again.
  expect(sent, 'the server says what became of it').toHaveLength(1);
  expect(await shop.owner.get('/services')).toHaveLength(2);

  // What isn't taxed stays so when something else is changed.
  await page.locator('[data-record]', { hasText: 'Delivery' }).getByRole('button', { name: 'Edit' }).click();
  const editor = page.getByRole('dialog', { name: 'Edit Service' });
  // Typed before the owner's change below, so the form still rests on the service as it was at
  // 150.
  await editor.getByLabel('Fixed price (PKR)').fill('175');
  const [delivery] = await shop.owner.get('/services?q=DEL');
  await shop.owner.put(`/services/${delivery.id}`, { name: 'Home delivery', price: '160', taxable: false });
  await editor.getByRole('button', { name: 'Save Changes' }).click();
  await editor.getByText('Somebody else changed').waitFor();
  await page.keyboard.press('Escape');
  // Opened again as it says, the form has the service as it is now, and what was typed.
  await page.locator('[data-record]', { hasText: 'Home delivery' }).getByRole('button', { name: 'Edit' }).click();
  expect(await editor.getByLabel('Name').inputValue()).toBe('Home delivery');
  // The typed 175 survives the conflict, not the 160 that the owner saved meanwhile, whereas the
  // untouched name is the new one.
  expect(await editor.getByLabel('Fixed price (PKR)').inputValue()).toBe('175');
  await editor.getByRole('button', { name: 'Save Changes' }).click();
  // Exempt shows that saving a new price didn't turn tax on.
  await page.locator('[data-record]', { hasText: 'PKR 175.00' }).getByText('Exempt').waitFor();
});

test('without a connection new services wait on the device and are there afterwards, once, also one that was on its way', async ({
  shop,
}) => {
  shop.expectError(/status of 503|ERR_/);
  const page = await openServices(shop);
  const form = page.getByRole('dialog', { name: 'New Service' });
  const enter = async (name: string) => {
    await page.getByRole('button', { name: 'New Service' }).click();
    await form.getByLabel('Name').fill(name);
    await form.getByLabel('Fixed price (PKR)').fill('500');
    await form.getByRole('button', { name: 'Create Service' }).click();
  };
  const close = () => form.getByRole('button', { name: 'Close' }).click();
  // Ironing reaches the server but its answer is lost, so the page can't know whether it was
  // saved. Tailoring is entered later, without a connection, and certainly wasn't.
  await cutFirstAnswer(page, '**/api/services');
  await enter('Ironing');
  await form.getByRole('button', { name: 'Retry same service' }).waitFor();
  await goOffline(page);
  await form.getByRole('button', { name: 'Retry same service' }).click();
  // The wording differs from that for Tailoring below, which is kept only by the page: this one
  // may exist on the server already.
  await form.getByText('This may be saved already.').waitFor();
  await close();
  await enter('Tailoring');
  await form.getByText('kept only by this page').waitFor();
  await close();
  await page.locator('[data-offline-commands]').getByText('Tailoring').waitFor();
  await page.context().setOffline(false);
  const names = async () => (await shop.owner.get('/services')).map(({ name }: Answer) => name);
  // The whole list is compared, so a second Ironing would fail the test as much as a missing one.
  // Polling is needed because the waiting services are sent in the background.
  await expect.poll(names).toEqual(['Delivery', 'Ironing', 'Tailoring']);
  await expect.poll(() => page.getByRole('button', { name: /^Pending/ }).count()).toBe(0);
});

test('an address leads to one saved job, as often as it is read', async ({ shop }) => {
  const page = await openServices(shop);
  const [{ id: service_id }] = await shop.owner.get('/services');
  const { id: customer_id } = await shop.owner.post('/customers', { name: 'Ayesha' });
  const lines = [{ service_id, quantity: '2', unit_price: '150' }];
  const { id } = await shop.owner.post('/jobs', { title: 'Moving a shop', customer_id, lines });
  // Only the part after the # changes, so the page isn't loaded again and has to react to the new
  // address itself.
  await page.evaluate((to) => location.assign(to), `#/services?job=${id}`);
  const record = page.getByRole('dialog', { name: 'Service job' });
  await record.getByText('Moving a shop').waitFor();
  await page.keyboard.press('Escape');
  await page.getByText('Actual server record loaded. Reopen to refresh before another action.').waitFor();
  // The address is still the same after the dialog was closed, so opening the job again needs this
  // button, which reads it from the server once more.
  await page.getByRole('button', { name: 'Read actual record' }).click();
  await record.getByText('Moving a shop').waitFor();

  await record.getByRole('button', { name: 'Review completion' }).click();
  await page.getByRole('button', { name: 'Review action' }).click();
  await page.getByRole('button', { name: 'Confirm service action' }).click();
  // The link leads to the same job, which must now show its new status and not what was read
  // before.
  await page.getByRole('link', { name: 'Open the saved record' }).click();
  await record.getByText('· completed').waitFor();
});
