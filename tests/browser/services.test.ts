import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test, type View } from './harness.ts';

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
  shop.expectError(/ERR_FAILED|status of 409/);
  const page = await openServices(shop, { width: 360 });
  const sent: string[] = [];
  await page.route('**/api/services', async (route) => {
    const request = route.request();
    if (request.method() !== 'POST') return route.continue();
    sent.push(`${request.headers()['idempotency-key']} ${request.postData()}`);
    if (sent.length > 1) return route.continue();
    await route.fetch();
    await route.abort();
  });
  await page.getByRole('button', { name: 'New Service' }).click();
  const form = page.getByRole('dialog', { name: 'New Service' });
  await form.getByLabel('Name').fill('Repair');
  await form.getByLabel('Pricing model').selectOption('Hourly');
  await form.getByLabel('Hourly rate (PKR)').fill('900.505');
  await form.getByRole('button', { name: 'Create Service' }).click();
  await form.getByText('PKR has 2 decimal places').waitFor();
  await form.getByLabel('Hourly rate (PKR)').fill('900.50');
  await form.getByRole('button', { name: 'Create Service' }).click();
  await form.getByRole('button', { name: 'Retry same service' }).click();
  const repair = page.locator('[data-record]', { hasText: 'Repair' });
  await repair.getByText('PKR 900.50').waitFor();
  expect(sent).toHaveLength(2);
  expect(sent[0]).toBe(sent[1]);
  expect(await shop.owner.get('/services')).toHaveLength(2);

  // What isn't taxed stays so when something else is changed.
  await page.locator('[data-record]', { hasText: 'Delivery' }).getByRole('button', { name: 'Edit' }).click();
  const editor = page.getByRole('dialog', { name: 'Edit Service' });
  await editor.getByLabel('Fixed price (PKR)').fill('175');
  const [delivery] = await shop.owner.get('/services?q=DEL');
  await shop.owner.put(`/services/${delivery.id}`, { name: 'Home delivery', price: '160', taxable: false });
  await editor.getByRole('button', { name: 'Save Changes' }).click();
  await editor.getByText('Somebody else changed').waitFor();
  await editor.getByRole('button', { name: 'Cancel' }).click();
  await page.getByRole('button', { name: /discard|leave/i }).click();
  await page.getByLabel('Search services').fill('home');
  await expect.poll(() => page.locator('[data-record]').count()).toBe(1);
  await page.getByRole('button', { name: 'Edit' }).click();
  await editor.getByLabel('Fixed price (PKR)').fill('175');
  await editor.getByRole('button', { name: 'Save Changes' }).click();
  await page.locator('[data-record]', { hasText: 'PKR 175.00' }).getByText('Exempt').waitFor();
});

test('without a connection a new service waits on the device and is there afterwards', async ({ shop }) => {
  shop.expectError(/status of 503|ERR_/);
  const page = await openServices(shop);
  await page.context().setOffline(true);
  await page.getByRole('button', { name: 'New Service' }).click();
  const form = page.getByRole('dialog', { name: 'New Service' });
  await form.getByLabel('Name').fill('Tailoring');
  await form.getByLabel('Fixed price (PKR)').fill('500');
  await form.getByRole('button', { name: 'Create Service' }).click();
  await form.getByText('kept only by this page').waitFor();
  await form.getByRole('button', { name: 'Close' }).click();
  await page.locator('[data-offline-commands]').getByText('Tailoring').waitFor();
  await page.context().setOffline(false);
  await expect.poll(async () => (await shop.owner.get('/services?q=Tailoring')).length).toBe(1);
});

test('an address leads to one saved job, as often as it is read', async ({ shop }) => {
  const page = await openServices(shop);
  const [{ id: service_id }] = await shop.owner.get('/services');
  const { id: customer_id } = await shop.owner.post('/customers', { name: 'Ayesha' });
  const lines = [{ service_id, quantity: '2', unit_price: '150' }];
  const { id } = await shop.owner.post('/jobs', { title: 'Moving a shop', customer_id, lines });
  await page.evaluate((to) => location.assign(to), `#/services?job=${id}`);
  const record = page.getByRole('dialog', { name: 'Service job' });
  await record.getByText('Moving a shop').waitFor();
  await page.keyboard.press('Escape');
  await page.getByText('Actual server record loaded. Reopen to refresh before another action.').waitFor();
  await page.getByRole('button', { name: 'Read actual record' }).click();
  await record.getByText('Moving a shop').waitFor();

  await record.getByRole('button', { name: 'Review completion' }).click();
  await page.getByRole('button', { name: 'Review action' }).click();
  await page.getByRole('button', { name: 'Confirm service action' }).click();
  await page.getByRole('link', { name: 'Open the saved record' }).click();
  await record.getByText('· completed').waitFor();
});
