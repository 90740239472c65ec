/*
 * Takes jobs and appointments through a test server as its clients would, from the booking or the
 * written job to the invoice, and checks what reaches the ledger. Each test signs up its own
 * owner, lets openSalon lay out a customer, a service and a staff member, then changes records and
 * reads them back. Balances are compared as debits less credits, so receivables on 1100 are
 * positive while income on 4000 and tax on 2100 are negative. Order matters: a job is completed
 * before it can be invoiced, and a change makes the revision that was read before it stale.
 */
import { randomUUID } from 'node:crypto';
import { expect } from 'vitest';
import { confirmResult } from '../../public/services/recovery/submission-results/confirm-result.ts';
import { readServiceRecord } from '../../public/services/service-record-contract.ts';
import { type Answer, type Client, test } from './harness.ts';
import { balances, expectAgreement, proved, shown } from './proved.ts';

/**
 * The modules are enabled first, as the services and appointments made below belong to them. The
 * three ids come back under the names that request bodies use, so a test can spread the whole
 * result into a booking.
 */
async function openSalon(owner: Client) {
  await owner.post('/modules/enable', { modules: ['services', 'appointments'] });
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
  // An untaxed hourly price keeps sums simple: one hour comes to 600.00.
  const haircut = { name: 'Haircut', pricing_model: 'hourly', hourly_rate: '600', taxable: false };
  const { id: service_id } = await owner.post('/services', haircut);
  const { id: staff_id } = await owner.post('/staff', { name: 'Sana', role_title: 'Stylist' });
  return { customer_id, service_id, staff_id };
}

/** Changes a record as a page does, which wants the answer to prove it. */
async function changed(client: Client, path: string, body: object): Promise<Answer> {
  const answer = await client.patch(path, body);
  // A check that throws here fails the test before the answer is handed on.
  confirmResult(answer, { path, body }, () => '');
  return answer;
}

test('a completed job is invoiced once, as it was saved', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { customer_id, service_id } = await openSalon(owner);
  // The line comes to 1.5 × 600 = 900, less 100 of discount = 800, plus 80 of tax = 880.00. The
  // tax is the one written on the line, although the service itself is not taxable.
  const line = { service_id, quantity: '1.5', unit_price: '600', discount: '100', tax_amount: '80' };
  const { id } = await proved(owner, '/jobs', {
    id: randomUUID(),
    title: 'Bridal',
    customer_id,
    status: 'draft',
    lines: [line],
  });
  // Reads the job anew at each call, since its revision and allowed actions change with its
  // status. The last argument is false for a job and true for an appointment.
  const read = async () => readServiceRecord(await owner.get(`/jobs/${id}`), id, false);
  const draft = await read();
  expect(draft).toMatchObject({
    job_no: 'JOB-000001',
    total: '880.00',
    allowed_actions: ['complete'],
    status: 'draft',
  });

  // The caller passes the revision it has seen, so the same request can be tried with a stale one
  // and with a current one.
  const invoice = async (seen: string) =>
    owner.post(`/jobs/${id}/invoice`, { invoice_date: '2026-03-10', expected_revision: seen });
  // The revision is current here, so the status alone is the reason for the refusal.
  await expect(invoice(draft.revision)).rejects.toMatchObject({ code: 'JOB_NOT_COMPLETED' });
  await changed(owner, `/jobs/${id}/status`, { status: 'completed', expected_revision: draft.revision });
  // Completing the job has replaced the revision. The draft's one is now refused for its age,
  // though the status would allow an invoice.
  await expect(invoice(draft.revision)).rejects.toMatchObject({ code: 'RECORD_CHANGED' });
  const { revision, allowed_actions } = await read();
  expect(allowed_actions).toEqual([]);
  // With the current revision and a completed job, nothing but the role can refuse the cashier
  // below.
  const body = { invoice_date: '2026-03-10', expected_revision: revision };
  const cashier = await server.hire(owner, 'cashier');
  await expect(cashier.post(`/jobs/${id}/invoice`, body)).rejects.toMatchObject({ status: 403 });
  const accountant = await server.hire(owner, 'accountant');
  // The accountant may invoice work but neither change its status nor write it down. Both refusals
  // come before the invoice, so they can't be due to the job being invoiced already.
  await expect(accountant.patch(`/jobs/${id}/status`, { status: 'cancelled' })).rejects.toMatchObject({ status: 403 });
  await expect(accountant.post('/jobs', { title: 'Mine', customer_id, lines: [line] })).rejects.toMatchObject({
    status: 403,
  });
  const { sale_id } = await proved(accountant, `/jobs/${id}/invoice`, body);
  // The job points to its sale, which is how it can later be told apart from one that is still to
  // be invoiced.
  expect(await read()).toMatchObject({ status: 'invoiced', sale_id });
  // Whoever doesn't pay can be reminded.
  expect(await owner.get(`/sales/${sale_id}`)).toMatchObject({ due_date: '2026-04-09' });
  // The customer owes 880.00, of which 800.00 is income. The other 80.00 is tax and is left out of
  // the income account.
  expect(await balances(owner, '1100', '4000')).toEqual(['880.00', '-800.00']);
  await expectAgreement(owner);
  // Once there is a sale, the job can't be cancelled under it; the sale has to be reversed first,
  // as below.
  await expect(owner.patch(`/jobs/${id}/status`, { status: 'cancelled' })).rejects.toMatchObject({
    code: 'JOB_INVOICED',
  });
  expect((await owner.get('/jobs?limit=20&status=invoiced')).items).toMatchObject([{ id, total: '880.00' }]);
  // The whole page is compared, so an invoiced job must be gone from the completed ones, and an
  // empty page must still say that nothing follows.
  expect(await owner.get('/jobs?limit=20&status=completed')).toEqual({ items: [], has_more: false, next_cursor: null });

  // Reversing the sale sets the job back to completed and unlinks it, so it could be invoiced
  // again.
  await owner.post(`/sales/${sale_id}/reverse`, {});
  expect(await read()).toMatchObject({ status: 'completed', sale_id: null });
});

test('a job at prices that hold their tax is invoiced with it', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { customer_id } = await openSalon(owner);
  // With an inclusive rate the price already holds the tax: of 1100 at 10 percent, 1100 / 1.10 =
  // 1000 is income and 100 is tax.
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '10', valid_from: '2026-01-01', mode: 'inclusive' });
  // Makes a service, a job of two units and its invoice in one go. The line states no tax, so what
  // is posted as tax must have been worked out by the server.
  const invoice = async (taxable: boolean, price: string) => {
    const { id: service_id } = await owner.post('/services', { name: 'Work', price, taxable });
    const line = { service_id, quantity: '2', unit_price: price, discount: '100', tax_amount: '0' };
    const { id } = await owner.post('/jobs', { title: 'Work', customer_id, lines: [line] });
    await owner.patch(`/jobs/${id}/status`, { status: 'completed' });
    return proved(owner, `/jobs/${id}/invoice`, { invoice_date: '2026-03-10' });
  };
  // 2 × 600 less 100 is 1100.00, given here in hundredths. An exclusive rate would have put 110 on
  // top.
  expect(await invoice(true, '600')).toMatchObject({ total_minor: '110000' });
  expect(await balances(owner, '1100', '4000', '2100')).toEqual(['1100.00', '-1000.00', '-100.00']);
  await invoice(false, '300');
  // The balances add up over both invoices. The untaxed one brings 2 × 300 less 100 = 500, all of
  // it income, so the tax stays at 100.00.
  expect(await balances(owner, '1100', '4000', '2100'), 'of untaxed work').toEqual(['1600.00', '-1500.00', '-100.00']);
  await expectAgreement(owner);
});

test('an invoice charges the tax of its own day, and no other total than the one that was seen', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { customer_id } = await openSalon(owner);
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-01-01' });
  const { id: service_id } = await owner.post('/services', { name: 'Work', price: '1000' });
  // Saves a completed job with the given tax on a net 1000 and returns its path, to which a query
  // or an action can be added.
  const jobOf = async (tax_amount: string) => {
    const line = { service_id, quantity: '1', unit_price: '1000', discount: '0', tax_amount };
    const { id } = await owner.post('/jobs', { title: 'Work', customer_id, lines: [line] });
    await owner.patch(`/jobs/${id}/status`, { status: 'completed' });
    return `/jobs/${id}`;
  };
  // A wrong rate is put right on its first day.
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '81', valid_from: '2026-03-10' });
  // 810 is what the rate of 81 percent gives, so this tax follows the rate. After the correction
  // the same job is read with 180 instead.
  const wrong = await jobOf('810');
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-03-10' });
  expect(await owner.get(`${wrong}?invoice_date=2026-03-10`)).toMatchObject({ total: '1180.00' });
  // The jobs are made one after the other, which gives the usual one the number JOB-000002 that
  // the message below names. Its 180 agrees with the rate of 18 percent, while 50 agrees with no
  // rate and counts as typed by hand.
  const [usual, typed] = [await jobOf('180'), await jobOf('50')];
  server.pass({ days: 1 });
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '20', valid_from: '2026-03-11' });

  // The bill is dated on the first day of the new rate. Its revision is read before any attempt,
  // to show afterwards that looking at another day's total doesn't change the job.
  const bill = { invoice_date: '2026-03-11', expected_revision: (await owner.get(usual)).revision };
  // The person saw 1180, but at 20 percent the job comes to 1000 + 200 = 1200. It is refused
  // rather than charged at a total that nobody agreed to.
  await expect(owner.post(`${usual}/invoice`, { ...bill, expected_total: '1180' })).rejects.toMatchObject({
    code: 'AMOUNT_CHANGED',
    message: 'JOB-000002 comes to 1200.00 now. Review it again.',
  });
  // Asking with an invoice date shows what the job would come to on that day. Within this test the
  // name hides the imported helper.
  const shown = await owner.get(`${usual}?invoice_date=2026-03-11`);
  expect(shown).toMatchObject({
    total: '1200.00',
    lines: [{ tax_amount: '200.00' }],
    revision: bill.expected_revision,
  });
  expect(await proved(owner, `${usual}/invoice`, { ...bill, expected_total: shown.total })).toMatchObject({
    total_minor: '120000',
  });
  // The typed tax of 50 is kept whatever the rate: 1000 + 50 = 1050.00.
  expect(await proved(owner, `${typed}/invoice`, { invoice_date: '2026-03-11' })).toMatchObject({
    total_minor: '105000',
  });
  await expectAgreement(owner);
});

test('work is taxed as services are where they have a tax of their own, also what comes of an appointment', async ({
  server,
}) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { customer_id, staff_id } = await openSalon(owner);
  // The tax on services gets a liability account of its own, so the balances tell under which code
  // a sale was taxed.
  const { id: payable_account_id } = await owner.post('/accounts', { code: '2105', name: 'PRA', type: 'Liability' });
  await owner.post('/tax/codes', { code: 'SVC', name: 'Services', tax_type: 'sales', payable_account_id });
  for (const [tax_code, rate_percent] of Object.entries({ STD: '18', SVC: '16' })) {
    await owner.post('/tax/rates', { tax_code, rate_percent, valid_from: '2026-01-01' });
  }
  const { id: service_id } = await owner.post('/services', { name: 'Facial', price: '1000' });
  const asked = { customer_id, staff_id, service_id, starts_at: '2026-03-10T15:00:00.000Z', duration_minutes: 60 };
  const { id } = await owner.post('/appointments', asked);
  await owner.patch(`/appointments/${id}/status`, { status: 'arrived' });
  // The appointment has to be marked as arrived first. The conversion makes the job, which the
  // invoice then refers to by its id.
  const { job_id } = await owner.post(`/appointments/${id}/convert-reviewed`, {});
  await proved(owner, `/jobs/${job_id}/invoice`, { invoice_date: '2026-03-10' });
  // 16 percent of 1000 goes to 2105 and nothing to 2100. An account without postings reads as '0',
  // not as '0.00'.
  expect(await balances(owner, '1100', '2100', '2105')).toEqual(['1160.00', '0', '-160.00']);

  // A tax of 180 is 18 percent of 1000, the standard rate. Such a line keeps the standard tax at
  // its invoice, though new work of this service is taxed at 16 percent.
  const line = { service_id, quantity: '1', unit_price: '1000', discount: '0', tax_amount: '180' };
  const earlier = await owner.post('/jobs', { title: 'Work', customer_id, lines: [line] });
  await owner.patch(`/jobs/${earlier.id}/status`, { status: 'completed' });
  await proved(owner, `/jobs/${earlier.id}/invoice`, { invoice_date: '2026-03-10' });
  expect(await balances(owner, '2100', '2105'), 'saved with the standard tax').toEqual(['-180.00', '-160.00']);
  await expectAgreement(owner);
});

test.for([
  ['exclusive', 20, '590.00', ['590.00', '-500.00', '-90.00']],
  ['exclusive', 40, '1180.00', ['1180.00', '-1000.00', '-180.00']],
  ['exclusive', 45, '1327.50', ['1327.50', '-1125.00', '-202.50']],
  ['inclusive', 20, '500.00', ['500.00', '-423.73', '-76.27']],
] as const)('with %s tax, %s minutes at an hourly price come to the very part of it', async (terms, { server }) => {
  const [mode, duration_minutes, total, posted] = terms;
  const owner = await server.signUp({ currency: 'PKR' });
  const { customer_id, staff_id } = await openSalon(owner);
  await owner.post('/tax/rates', { tax_code: 'STD', rate_percent: '18', valid_from: '2026-01-01', mode });
  const hourly = { name: 'Massage', pricing_model: 'hourly', hourly_rate: '1500', taxable: true };
  const { id: service_id } = await owner.post('/services', hourly);
  const asked = { customer_id, staff_id, service_id, starts_at: '2026-03-10T15:00:00.000Z', duration_minutes };
  const { id } = await owner.post('/appointments', asked);
  await owner.patch(`/appointments/${id}/status`, { status: 'arrived' });
  const { job_id } = await owner.post(`/appointments/${id}/convert-reviewed`, {});
  // The total is checked on the job before the invoice, so a wrong rounding shows where it arises.
  expect(await owner.get(`/jobs/${job_id}`)).toMatchObject({ total });
  await proved(owner, `/jobs/${job_id}/invoice`, { invoice_date: '2026-03-10' });
  expect(await balances(owner, '1100', '4000', '2100')).toEqual(posted);
  await expectAgreement(owner);
});

test('who writes down work adds its customer by name and telephone, and changes nobody else', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { customer_id, service_id, staff_id } = await openSalon(owner);
  await owner.post('/modules/enable', { modules: ['workshop', 'projects', 'rental'] });
  const [reception, mechanic] = [await server.hire(owner, 'cashier'), await server.hire(owner, 'employee')];
  // The cashier may not add a customer directly, so the one added below can only come with the
  // booking.
  await expect(reception.post('/customers', { name: 'Zara' })).rejects.toMatchObject({ status: 403 });
  // The form chooses the customer's id itself and sends name and telephone along with the work.
  // Given an id that exists, the same body tests that the known customer is left as it was.
  const named = (name: string, id: string = randomUUID()) => ({
    customer_id: id,
    new_customer: { name, phone: '0300 1234567' },
  });
  const visit = { staff_id, service_id, duration_minutes: 30 };
  const booking = { ...visit, starts_at: '2026-03-10T10:00:00.000Z', ...named('Zara') };
  const booked = await shown(reception, '/appointments', booking);
  expect(booked).toMatchObject({ customer_name: 'Zara' });
  const later = { ...visit, starts_at: '2026-03-10T12:00:00.000Z' };
  // This id is Ayesha's. The booking is hers, and the name and telephone sent with it must not
  // replace her own.
  await shown(reception, '/appointments', { ...later, ...named('Somebody else', customer_id) });
  // Same person at the same time as Zara's visit. The refusal must also leave no customer called
  // Nobody, which the list at the end proves.
  const taken = { ...booking, ...named('Nobody') };
  await expect(reception.post('/appointments', taken)).rejects.toMatchObject({ code: 'BOOKING_OVERLAP' });

  const line = { service_id, quantity: '1', unit_price: '600', discount: '0', tax_amount: '0' };
  await shown(mechanic, '/jobs', { title: 'Work', status: 'draft', lines: [line], ...named('Omar') });
  const asset = { kind: 'vehicle', identity: 'LEB-1', description: 'White' };
  await shown(owner, '/vehicles', { ...asset, ...named('Nida') });
  const terms = { title: 'Garden', service_id, billing_mode: 'time', rate: '1000' };
  await shown(owner, '/projects', { ...terms, ...named('Hina') });
  const rented = { kind: 'equipment', identity: 'Generator', description: 'Diesel' };
  const { id: asset_id } = await owner.post('/rentals', rented);
  const days = { start_date: '2026-03-10', end_date: '2026-03-11' };
  const charges = [{ from_date: '2026-03-10', to_date: '2026-03-11', amount: '100' }];
  const hire = { title: 'Wedding', asset_id, service_id, ...days, deposit_amount: '0', charges };
  await shown(owner, '/contracts', { ...hire, ...named('Ravi') });
  // The full list is compared, ordered by name, so it shows additions as well as unwanted ones.
  // Ayesha still has no telephone, and neither Somebody else nor Nobody appears.
  const customers = (await owner.get('/customers')).map(({ name, phone }: Answer) => [name, phone]);
  const added = ['Hina', 'Nida', 'Omar', 'Ravi', 'Zara'].map((name) => [name, '0300 1234567']);
  expect(customers).toEqual([['Ayesha', null], ...added]);
});

test('nobody is promised to two customers at once, or outside their hours', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const salon = await openSalon(owner);
  // A Tuesday, from nine to five and again from ten to midnight.
  const shift = (starts_time: string, ends_time: string) => ({ weekday: 2, starts_time, ends_time });
  // These times are in UTC, so nine to five is 14:00 to 22:00 at the +05:00 of the bookings. An
  // end of 00:00 means the end of that day.
  const slots = [shift('09:00:00', '17:00:00'), shift('22:00:00', '00:00:00')];
  expect(await owner.put(`/staff/${salon.staff_id}/availability`, { slots })).toEqual(slots);
  const bookingAt = (time: string, duration_minutes = 60) => ({
    id: randomUUID(),
    ...salon,
    duration_minutes,
    notes: '',
    starts_at: `2026-03-10T${time}:00+05:00`,
  });
  // At the reception, by somebody who otherwise sells.
  const reception = await server.hire(owner, 'cashier');
  const first = await reception.post('/appointments', bookingAt('15:00'));
  expect(first).toMatchObject({ starts_at: '2026-03-10T10:00:00.000Z', ends_at: '2026-03-10T11:00:00.000Z' });
  // 15:59 runs into the first visit, which lasts until 16:00. 21:30 would end at 22:30, half an
  // hour after the shift, and 13:59 begins a minute before it.
  const refused = { '15:59': 'BOOKING_OVERLAP', '21:30': 'OUTSIDE_WORKING_HOURS', '13:59': 'OUTSIDE_WORKING_HOURS' };
  for (const [time, code] of Object.entries(refused)) {
    await expect(owner.post('/appointments', bookingAt(time))).rejects.toMatchObject({ status: 409, code });
  }
  // A visit may begin at the very minute the one before it ends.
  const second = await proved(owner, '/appointments', bookingAt('16:00'));

  const path = `/appointments/${second.id}`;
  const { revision } = readServiceRecord(await owner.get(path), second.id, true);
  // Fills the evening shift exactly, up to midnight, and turns the hour into two.
  const moved = { starts_at: '2026-03-10T22:00:00.000Z', ends_at: '2026-03-11T00:00:00.000Z' };
  await changed(owner, `${path}/reschedule`, { ...moved, expected_revision: revision });
  // The move has replaced the revision read before it, so this status change would rest on an
  // outdated view.
  await expect(owner.patch(`${path}/status`, { status: 'no_show', expected_revision: revision })).rejects.toMatchObject(
    {
      code: 'RECORD_CHANGED',
    },
  );
  // A reason of three letters is refused like a missing one.
  await expect(owner.patch(`${path}/status`, { status: 'cancelled', reason: 'ill' })).rejects.toMatchObject({
    code: 'REASON_REQUIRED',
  });
  await changed(owner, `${path}/status`, { status: 'cancelled', reason: 'She fell ill' });
  expect(await owner.get(path)).toMatchObject({ cancelled_reason: 'She fell ill', allowed_actions: [] });
  // The colons are encoded for the query. The window is one day in UTC, and both visits begin
  // within it.
  const days = `from=${encodeURIComponent('2026-03-10T00:00:00Z')}&to=${encodeURIComponent('2026-03-11T00:00:00Z')}`;
  expect((await owner.get(`/calendar?${days}`)).map((one: Answer) => one.status)).toEqual(['booked', 'cancelled']);

  // Two hours at 600.00 would have been paid; the first appointment took one.
  await reception.patch(`/appointments/${first.id}/status`, { status: 'arrived' });
  // What the visit comes to is for others to write down.
  await expect(reception.post(`/appointments/${first.id}/convert-reviewed`, {})).rejects.toMatchObject({ status: 403 });
  const { job_id } = await owner.post(`/appointments/${first.id}/convert-reviewed`, {});
  expect(await owner.get(`/jobs/${job_id}`)).toMatchObject({ status: 'completed', total: '600.00' });
  // Converting again returns the job that exists instead of billing the visit twice.
  expect((await owner.post(`/appointments/${first.id}/convert-reviewed`, {})).job_id).toBe(job_id);
});

test('whoever begins at nine can be booked at nine also after the clocks change', async ({ server }) => {
  const owner = await server.signUp({ timezone: 'Europe/London' });
  const salon = await openSalon(owner);
  const path = `/staff/${salon.staff_id}/availability`;
  const slot = (starts_time: string, ends_time: string) => ({ weekday: 2, starts_time, ends_time });
  // Whenever within a minute they are saved and read.
  server.pass({ seconds: 40 });
  await owner.put(path, { slots: [slot('09:00:00', '17:00:00')] });
  server.pass({ seconds: 40 });
  const book = (starts_at: string) =>
    owner.post('/appointments', { id: randomUUID(), ...salon, duration_minutes: 60, notes: '', starts_at });
  // 9:00 in summer time is 8:00 in UTC. It is accepted because the hours are kept by the clock in
  // London, where the shift still begins at nine.
  await book('2026-04-07T09:00:00+01:00');
  await expect(book('2026-04-07T16:30:00+01:00')).rejects.toMatchObject({ code: 'OUTSIDE_WORKING_HOURS' });
  // Before the change London is on UTC, so a visit from 16:00 to 17:00 still fits.
  await book('2026-03-17T16:00:00Z');
  server.pass({ days: 30 });
  // Hours are given out in UTC for the present day. After thirty days summer time is in force, so
  // the same nine to five reads as eight to four.
  expect(await (await server.signIn(owner)).get(path)).toEqual([slot('08:00:00', '16:00:00')]);
});
