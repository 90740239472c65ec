/*
 * Takes bookings and service jobs through their whole life on screen, while answers are lost, the
 * connection is cut or somebody else changes the same job. The first test leads from a new staff
 * member to a booking, a job and its invoice; the second writes a job without a connection and
 * then changes its status under three kinds of trouble. `cutFirstAnswer` is set up before the
 * action whose answer it loses, and the list it returns is compared afterwards to see that a retry
 * sent the same thing. The owner's client reads the server directly, so what the page claims is
 * checked against what was saved.
 */
import { expect } from 'vitest';
import { businessDay, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

test('a visit is booked, kept, and becomes a job that is invoiced once though answers are lost', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['services', 'appointments'] });
  await owner.post('/customers', { name: 'Ayesha' });
  await owner.post('/customers', { name: 'Bilal', phone: '0321-7654321' });
  await owner.post('/services', { name: 'Haircut', price: '1500', duration_minutes: 45, taxable: false });
  // The owner is on a journey: the times are those of the shop all the same.
  const page = await shop.open({ timeZone: 'Europe/London' });
  const screen = page.locator('.page.on');
  // One dialog can open above another, and the last one in the page is meant. The locator is
  // looked up anew at each use, so it follows whichever dialog is open then.
  const dialog = page.getByRole('dialog').last();
  const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click();
  const confirm = async () => {
    await press('Review action');
    await page.getByRole('button', { name: 'Confirm action' }).click();
  };
  // Works only after `cutFirstAnswer` was set up for the request: the first confirmation gets no
  // answer, which brings up the retry button, and the second try closes the dialog.
  const saveTwice = async () => {
    await confirm();
    await press('Retry same action');
    await dialog.waitFor({ state: 'detached' });
  };

  await page.locator('[data-go="appointments"]').first().click();
  await screen.getByRole('button', { name: 'Add staff member' }).click();
  await dialog.getByLabel('Name').fill('Sana');
  await confirm();
  await dialog.waitFor({ state: 'detached' });
  // The page as it was stays until the new one has its data.
  await expect
    .poll(() => screen.getByLabel('Staff filter').allTextContents())
    .toEqual([expect.stringContaining('Sana')]);
  await screen.getByLabel('Staff filter').selectOption({ label: 'Sana' });
  await screen.getByRole('button', { name: 'New booking' }).click();
  // On the telephone, and in no list yet.
  await dialog.getByLabel('New customer').check();
  await dialog.getByLabel('Customer name').fill('Ayesha');
  await dialog.getByLabel('Staff member').selectOption({ label: 'Sana' });
  await dialog.getByLabel('Service').selectOption({ label: 'Haircut' });
  // Taken over from the service, which was saved with 45 minutes.
  expect(await dialog.getByLabel('Duration in minutes').inputValue()).toBe('45');
  const day = businessDay();
  await dialog.getByLabel('Start time').fill(`${day}T15:00`);
  // The name alone is enough for the warning, as no phone number has been entered yet.
  await press('Review action');
  await dialog.getByText('Ayesha is in your list already.').waitFor();
  // This is Bilal's number 0321-7654321 written another way: +92 takes the place of the leading 0,
  // and the separators differ. It must be recognised all the same, and before the name.
  await dialog.getByLabel('Phone').fill('+92 321 7654321');
  await press('Review action');
  await dialog.getByText('Bilal is in your list already.').waitFor();
  // The number is new now, but the name still equals that of the saved Ayesha, so the booking
  // needs the explicit statement that this is another person.
  await dialog.getByLabel('Phone').fill('0300 1234567');
  await dialog.getByLabel('This is somebody else').check();
  const bookings = await cutFirstAnswer(page, '**/api/appointments');
  await saveTwice();
  // Sent twice, but with one distinct entry among the requests, which is how the server can tell a
  // retry from a second booking.
  expect(new Set(bookings).size).toBe(1);

  // The times stand between the Unicode marks U+2068 and U+2069, which isolate text direction, so
  // the expected text has to contain them. 3:00 PM and 45 minutes give 3:45 PM.
  await screen.getByText('\u206803:00 PM\u2069 – \u206803:45 PM\u2069').waitFor();
  const booked = await owner.get(`/calendar?from=${day}T00:00:00Z&to=${day}T23:00:00Z`);
  // 15:00 in the shop is 10:00 UTC, five hours earlier. Had the browser's London time been used,
  // another instant would be saved. The array must match in length too, so this also shows that
  // there is one booking.
  expect(booked).toMatchObject([{ starts_at: `${day}T10:00:00.000Z` }]);
  const added = { name: 'Ayesha', phone: '0300 1234567' };
  // Exactly three customers: the old Ayesha without a phone, the new one with hers, and Bilal. The
  // retry added no fourth.
  expect(await owner.get('/customers')).toMatchObject([{ phone: null }, added, { name: 'Bilal' }]);
  await screen.getByRole('button', { name: 'Open booking' }).click();
  // Who thinks better of it is still at the booking.
  for (const leave of [() => press('Cancel'), () => page.goBack()]) {
    await press('Reschedule booking');
    await dialog.getByLabel('Start time').waitFor();
    await leave();
  }
  await press('Reschedule booking');
  await dialog.getByLabel('Start time').fill(`${day}T16:00`);
  // The end moves along with the start and keeps the duration: 16:00 and 45 minutes give 16:45.
  expect(await dialog.getByLabel('End time').inputValue()).toBe(`${day}T16:45`);
  await confirm();
  await screen.getByText('\u206804:00 PM\u2069 – \u206804:45 PM\u2069').waitFor();
  // Two dialogs later the focus is where the person began.
  await expect.poll(() => page.evaluate(() => document.activeElement?.textContent)).toBe('Open booking');

  await screen.getByRole('button', { name: 'Open booking' }).click();
  await press('Mark arrived');
  await confirm();
  await dialog.waitFor({ state: 'detached' });
  await screen.getByText('arrived').waitFor();
  await screen.getByRole('button', { name: 'Open booking' }).click();
  await press('Create service job');
  await confirm();
  await press('Review job invoice');
  // The star stands for the job's id. This must be in place before the confirmation, or the first
  // answer would arrive.
  const invoices = await cutFirstAnswer(page, '**/api/jobs/*/invoice');
  await confirm();
  await press('Retry same action');
  // The customer may be there to pay.
  await dialog.getByRole('link', { name: 'Open sale' }).waitFor();
  // Once invoiced, the dialog offers neither a retry nor another invoice, just the way out and the
  // link to the sale.
  expect(await dialog.getByRole('button').allInnerTexts()).toEqual(['Close']);
  expect(new Set(invoices).size).toBe(1);
  // One sale at the price of the haircut, 1500.00, though the invoice was requested twice.
  expect(await owner.get('/sales')).toMatchObject([{ total: '1500.00' }]);
});

test('work is written down without a connection, and a change that may be saved goes before another one', async ({
  shop,
}) => {
  shop.expectError(/net::ERR_FAILED/);
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['services'] });
  await owner.post('/customers', { name: 'Bilal' });
  // Untaxed, so the total below is simply hours times rate. 'Advice' leaves `taxable` out and is
  // the one that brings tax.
  await owner.post('/services', { name: 'Repair', pricing_model: 'hourly', hourly_rate: '800', taxable: false });
  await owner.post('/services', { name: 'Advice', pricing_model: 'hourly', hourly_rate: '900' });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '10', valid_from: '2026-01-01', mode: 'exclusive' });
  const page = await shop.open({ path: '/app.html#/jobs', width: 360 });
  const screen = page.locator('.page.on');
  const dialog = page.getByRole('dialog').last();
  const press = (name: string) => dialog.getByRole('button', { name, exact: true }).click();
  const confirm = async () => {
    await press('Review action');
    await page.getByRole('button', { name: 'Confirm action' }).click();
  };
  await screen.getByText('No jobs on this page.').waitFor();

  // Taxed work brings its tax, also when the hours change.
  await screen.getByRole('button', { name: 'New service job' }).click();
  await dialog.getByLabel('Service').selectOption({ label: 'Advice' });
  await dialog.getByLabel('Quantity').fill('2');
  // 2 hours at 900 make 1800, and 10 percent on top of that is 180.00.
  expect(await dialog.getByLabel('Tax amount').inputValue()).toBe('180.00');
  await press('Cancel');
  // The form was filled in, so cancelling asks first, and the dialog stays until that is answered.
  await page.getByRole('button', { name: 'Discard' }).click();
  await dialog.waitFor({ state: 'detached' });

  // The page was loaded with a connection; from here the form has to get its customers, services
  // and prices from what it already holds.
  await page.context().setOffline(true);
  await screen.getByRole('button', { name: 'New service job' }).click();
  await dialog.getByLabel('Title').fill('Pump');
  await dialog.getByLabel('Customer', { exact: true }).selectOption({ label: 'Bilal' });
  await dialog.getByLabel('Service').selectOption({ label: 'Repair' });
  expect(await dialog.getByLabel('Unit price').inputValue()).toBe('800.00');
  await dialog.getByLabel('Quantity').fill('1.50');
  await confirm();
  // The job exists in this page alone until it is sent, so the test must not reload before the
  // connection is back.
  await dialog.getByText('Not posted yet, and kept only by this page').waitFor();
  await press('Close');
  await screen.getByText('New service job · Pump · Bilal').waitFor();
  await page.context().setOffline(false);
  // 1.50 hours at 800.00 make 1200.00. Sending happens by itself after reconnecting, hence the
  // polling, and a job sent twice would make the list too long to match.
  await expect.poll(async () => (await owner.get('/jobs?limit=20')).items).toMatchObject([{ total: '1200.00' }]);

  const open = () => screen.getByRole('button', { name: 'Open job' }).click();
  // What was decided without a connection isn't asked again by a job that still looks as before.
  await open();
  await press('Start work');
  // The connection goes after the action was opened and before it is confirmed, so the decision
  // itself has to wait in the page.
  await page.context().setOffline(true);
  await confirm();
  await dialog.getByText('Not posted yet, and kept only by this page').waitFor();
  await press('Close');
  await dialog.waitFor({ state: 'detached' });
  await page.context().setOffline(false);
  await screen.locator('[data-list]').getByText('in progress').waitFor();

  await open();
  await press('Complete job');
  const sent = await cutFirstAnswer(page, '**/api/jobs/*/status', 'PATCH');
  await confirm();
  await dialog.getByRole('button', { name: 'Retry same action' }).waitFor();
  await press('Cancel');
  // Leaving doesn't drop the unanswered request. It is kept, and comes up again when the job is
  // opened next.
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  // It is completed already, which the page doesn't know yet: nothing may be cancelled under that request.
  await press('Cancel job');
  await dialog.getByText('completed').waitFor();
  await press('Retry same action');
  await dialog.waitFor({ state: 'detached' });
  // The retry repeated the first request unchanged.
  expect(new Set(sent).size).toBe(1);
  const { items } = await owner.get('/jobs?limit=20');
  expect(items).toMatchObject([{ status: 'completed' }]);

  // Whoever comes second sees what the first has done, and can't insist.
  shop.expectError(/status of 409/);
  await open();
  await press('Cancel job');
  // The job was completed when the dialog opened. Changing it now makes the pending cancellation
  // rest on a state that is no longer true, and the server refuses it with 409.
  await owner.patch(`/jobs/${items[0].id}/status`, { status: 'in_progress' });
  await confirm();
  await dialog.getByRole('alert').getByText('Somebody else changed JOB-000001 meanwhile. Open it again.').waitFor();
  // No retry here, unlike after a lost answer: sending the same thing again could not succeed, so
  // the person has to open the job anew.
  expect(await dialog.getByRole('button').allInnerTexts()).toEqual(['Close']);
  await press('Close');
  await screen.locator('[data-list]').getByText('in progress').waitFor();
});
