/*
 * Types into five forms, reloads the page and expects each form to come back as it was left. One
 * loop serves them all, driven by a table. Each round waits for the draft to be stored before it
 * reloads, and discards it at the end so that the next round starts from an empty form.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';

test('what is half-typed into the forms of the trades outlives a reload, with its lines', async ({ shop }) => {
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['services', 'appointments', 'workshop', 'projects', 'inventory'] });
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  const { id: service_id } = await owner.post('/services', { name: 'Repair', price: '800', taxable: false });
  await owner.post('/products', { name: 'Oil filter', selling_price: '250', opening_qty: '5', purchase_price: '100' });
  await owner.post('/staff', { name: 'Sana' });
  await owner.post('/vehicles', { customer_id, kind: 'vehicle', identity: 'LEB-1', description: 'White' });
  const terms = { customer_id, service_id, billing_mode: 'time', rate: '1000' };
  const project = await owner.post('/projects', { title: 'Office', ...terms });
  await owner.post(`/projects/${project.id}/tasks`, { expected_version: 1, title: 'Painting' });

  const page = await shop.open();
  const screen = page.locator('.page.on');
  // Locators search anew at each use, so they outlive the reload. The last dialog is the one on
  // top when a form opens over a record.
  const dialog = page.getByRole('dialog').last();
  // Address, name of the stored draft, buttons in the order of pressing, and what is typed under
  // which label. The last two rows share the draft name projects.
  const forms = [
    ['#/jobs', 'jobs', ['New service job'], { Title: 'Pump', Quantity: '3' }],
    ['#/job-cards', 'job-cards', ['New workshop work order'], { 'Work order title': 'Brakes', Quantity: '4' }],
    ['#/calendar', 'appointments', ['New booking'], { Notes: 'Comes by bus' }],
    ['#/projects', 'projects', ['New project'], { 'Project title': 'Garden' }],
    [
      '#/projects',
      'projects',
      ['Open project', 'Log project time'],
      { 'Minutes worked': '90', 'Work notes': 'Two coats' },
    ],
  ] as const;
  for (const [path, about, buttons, typed] of forms) {
    // The first button stands on the screen, any further one in the dialog it opened.
    const [first, ...others] = buttons;
    const open = async () => {
      await screen.getByRole('button', { name: first }).first().click();
      for (const name of others) await dialog.getByRole('button', { name }).click();
      await dialog.getByRole('button', { name: 'Review action' }).waitFor();
    };
    await page.goto(`/app.html${path}`);
    await open();
    for (const [label, text] of Object.entries(typed)) await dialog.getByLabel(label).first().fill(text);
    // Kept a moment after the last key.
    const kept = () => page.evaluate((id) => ZarlenCommandDrafts?.loadCommandState(`trade:${id}`), about);
    const isKept = async () => {
      // Without a draft, stringify gives undefined. The quotes make sure that 3 is found as a
      // whole value and not as part of 30.
      const draft = JSON.stringify(await kept()) ?? '';
      return Object.values(typed).every((text) => draft.includes(`"${text}"`));
    };
    await expect.poll(isKept).toBe(true);
    // This is a question of the browser itself, not one of the page's dialogs. Once keeps the
    // handler to a single question.
    page.once('dialog', (question) => question.accept());
    await page.reload();
    await open();
    for (const [label, text] of Object.entries(typed)) {
      expect(await dialog.getByLabel(label).first().inputValue(), `${first}: ${label}`).toBe(text);
    }
    // Discarding matters most before the last row, which would otherwise meet the draft of the
    // project form under the same name.
    await dialog.getByRole('button', { name: 'Cancel' }).click();
    await page.getByRole('button', { name: 'Discard' }).click();
    // The record from which the form was opened.
    if (others.length > 0) await dialog.getByRole('button', { name: 'Close', exact: true }).click();
    // Nothing may cover the screen when the next round presses its button.
    await dialog.waitFor({ state: 'detached' });
  }
});
