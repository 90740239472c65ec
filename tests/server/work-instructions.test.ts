/*
 * Sends sentences as a user would type them and checks the draft that comes back: which records it
 * picked, which times and amounts it read, and what it still asks. The helper prepared makes both
 * calls, from text to command and from command to draft. Preparing doesn't carry anything out, so
 * many sentences can be tried on the same records. What has to exist beforehand, such as bookings,
 * jobs and a released production order, is made through the ordinary routes, and each table relies
 * on what was made above it.
 */
import { expect } from 'vitest';
import { type Answer, type Client, test } from './harness.ts';
import { openWorkshop } from './workshop.ts';

/**
 * The spread of edit is shallow, so a key in it replaces that whole part of the command;
 * selections answer what the text left open, such as which customer. The draft's fields are lifted
 * to the top so that a table row can name them beside the requirements, and review keeps the full
 * answer.
 */
const prepared = async (owner: Client, text: string, selections: object = {}, edit: object = {}): Promise<Answer> => {
  const { command } = await owner.post('/ai-entry/commands', { text });
  const answer = await owner.post('/ai-entry/commands/prepare', { command: { ...command, ...edit }, selections });
  return { ...answer.draft, requirements: answer.requirements, review: answer };
};

/** A salon in Karachi, on a tuesday at noon. Two customers are called Sana. */
async function openSalon(owner: Client) {
  await owner.post('/modules/enable', { modules: ['services', 'appointments'] });
  const add = async (path: string, body: object): Promise<string> => (await owner.post(path, body)).id;
  // The awaits in this literal run one after another, so the records are made in the order
  // written.
  return {
    khan: await add('/customers', { name: 'Sana Khan' }),
    malik: await add('/customers', { name: 'Sana Malik' }),
    ali: await add('/customers', { name: 'Ali Raza' }),
    hina: await add('/staff', { name: 'Hina' }),
    nida: await add('/staff', { name: 'Nida' }),
    facial: await add('/services', { name: 'Facial', pricing_model: 'fixed', price: '2500', duration_minutes: 45 }),
    repair: await add('/services', { name: 'AC repair', pricing_model: 'hourly', hourly_rate: '1200' }),
  };
}

test('an appointment is prepared for the very customer, time and person that were said', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { khan, malik, ali, hina, nida, facial } = await openSalon(owner);
  // A bare 4 is taken as four in the afternoon, Karachi time, and tomorrow is Wednesday, 11 March.
  const terms = { action: 'booking', customer_id: khan, staff_id: hina, starts_at: '2026-03-11T16:00:00+05:00' };
  // The sentences don't mention 45 minutes: they come from the service. toMatchObject compares the
  // length of arrays too, so with an empty list here a leftover question fails the test.
  const made = { ...terms, duration_minutes: 45, lines: [{ service_id: facial }], requirements: [] };
  // The first five say the same thing in different orders, one of them in Roman Urdu, and have to
  // end in the same draft. A booking without a service goes through if its length is said; with
  // neither, the length is asked for.
  for (const [text, expected] of [
    ['book Sana Khan for a facial with Hina tomorrow at 4', made],
    ['book facial for Sana Khan with Hina tomorrow at 4', made],
    ['sana khan ko kal 4 baje facial hina ke saath book karo', made],
    ['book Sana Khan tomorrow at 4 facial hina', made],
    ['book Sana Khan tomorrow at 4 hina facial', made],
    ['book Ali with Nida friday 11 for 30 minutes', { customer_id: ali, staff_id: nida, duration_minutes: 30 }],
    [
      'book Ali for a facial with Hina today at 10',
      { requirements: [expect.stringContaining('This time has passed')] },
    ],
    ['book Sana for a facial with Hina tomorrow at 4', { requirements: ['Choose the customer.'] }],
    ['book Ali for a facial tomorrow at 4', { requirements: ['Choose who does it.'] }],
    ['book Ali with Hina tomorrow at 4', { requirements: ['Say how many whole minutes it takes, at most a day.'] }],
    [
      'book Ali for a facial with Hina tomorrow',
      { requirements: [expect.stringContaining('Say one day and one time')] },
    ],
  ] as const) {
    expect(await prepared(owner, text), text).toMatchObject(expected);
  }
  const asked = 'book Sana for a facial with Hina';
  const service = { staff_name: 'Hina', starts_at: 'tomorrow 5 pm' };
  // The selection settles which of the two customers is meant, and the edited service adds the
  // person and the time that the text lacks. The time comes back in the command as a full
  // timestamp.
  expect(await prepared(owner, asked, { entity: malik }, { service })).toMatchObject({
    customer_id: malik,
    starts_at: '2026-03-11T17:00:00+05:00',
    review: { status: 'ready', command: { service: { starts_at: '2026-03-11T17:00:00+05:00' } } },
  });

  const book = (customer_id: string, starts_at: string): Promise<Answer> =>
    owner.post('/appointments', { customer_id, staff_id: hina, service_id: facial, starts_at, duration_minutes: 45 });
  // 11:00 UTC is 4 pm in Karachi. The 45 minutes last until 4:45, so 4:15 pm collides with them.
  const first = await book(khan, '2026-03-11T11:00:00Z');
  const busy = await prepared(owner, 'book Ali for a facial with Hina tomorrow at 4:15 pm');
  expect(busy).toMatchObject({
    requirements: [`Hina has ${first.reference} at that time.`],
    review: { status: 'needs_clarification' },
  });

  // This is 11 am on Thursday, the day that a move to 5 pm has to keep.
  const alis = await book(ali, '2026-03-12T06:00:00Z');
  // This is 11 am on Friday, so friday 11:15 falls inside it. The same customer now has two
  // bookings, Wednesday's and this one: the first name alone is not enough to cancel by, but with
  // the day it is.
  const later = await book(khan, '2026-03-13T06:00:00Z');
  const moved = { action: 'reschedule', source_id: alis.id, expected_revision: alis.revision, duration_minutes: 45 };
  for (const [text, expected] of [
    ["move Ali's appointment to friday 3 pm", { ...moved, starts_at: '2026-03-13T15:00:00+05:00' }],
    // On its own day.
    ["move Ali's appointment to 5 pm", { ...moved, starts_at: '2026-03-12T17:00:00+05:00' }],
    ["move Ali's appointment to friday", { requirements: [expect.stringContaining('Say one day and one time')] }],
    ["move Ali's appointment to friday 11:15", { requirements: [`Hina has ${later.reference} at that time.`] }],
    ["cancel Ali's booking", { action: 'bookingcancel', source_id: alis.id, expected_revision: alis.revision }],
    [`cancel ${later.reference}`, { source_id: later.id }],
    ["cancel Sana's appointment on friday", { source_id: later.id }],
    ["cancel Sana's booking", { requirements: ['Choose the appointment.'] }],
    ["cancel Ali's appointment on friday", { requirements: [expect.stringContaining('no such open appointment')] }],
    ["cancel Ali's appointment with Nida", { requirements: [expect.stringContaining('no such open appointment')] }],
  ] as const) {
    expect(await prepared(owner, text), text).toMatchObject(expected);
  }
  // Moves and a cancellation were prepared for this appointment, yet it stands as it was booked.
  expect((await owner.get(`/appointments/${alis.id}`)).status).toBe('booked');
});

test('a job is prepared, completed and invoiced by its number or its customer', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { ali, khan, repair, facial } = await openSalon(owner);
  const line = { service_id: repair, quantity: '2', unit_price: '1500' };
  expect(await prepared(owner, 'new job for Ali: AC repair 2 hours at 1500')).toMatchObject({
    action: 'jobcreate',
    customer_id: ali,
    title: 'AC repair',
    lines: [line],
    requirements: [],
  });
  // A price that was said stays as typed, '1500'; one that comes from the service has its
  // decimals, '1200.00'. A service named without a quantity counts once.
  expect(await prepared(owner, 'new job for Ali Raza: ac repair 2 hours, facial')).toMatchObject({
    lines: [
      { ...line, unit_price: '1200.00' },
      { service_id: facial, quantity: '1', unit_price: '2500.00' },
    ],
  });
  expect(await prepared(owner, 'new job for Ali: gardening 2 hours at 500')).toMatchObject({
    requirements: [expect.stringContaining('No service has exactly this name')],
  });

  const job = (customer_id: string): Promise<Answer> =>
    owner.post('/jobs', { title: 'AC repair', customer_id, lines: [line] });
  const [one, other] = [await job(ali), await job(khan)];
  const done = { action: 'jobstatus', source_id: one.id, status: 'completed', expected_revision: one.revision };
  // Cuts off the first four characters and, through Number, any leading zeros, to say the number
  // as people do.
  const number = Number(one.job_no.slice(4));
  // Both jobs are still open while these run, since a prepared completion completes nothing. That
  // is why the invoice is refused here and ready after the patch below.
  for (const [text, expected] of [
    [`job J-${number} is finished`, done],
    ["Ali's job is done", done],
    [`start ${other.job_no}`, { source_id: other.id, status: 'in_progress' }],
    [`invoice job ${number}`, { requirements: [expect.stringContaining('no such completed job')] }],
  ] as const) {
    expect(await prepared(owner, text), text).toMatchObject(expected);
  }
  // The invoice has to expect the revision that this change leaves, not the one the job was
  // created with.
  const { revision } = await owner.patch(`/jobs/${one.id}/status`, { status: 'completed' });
  expect(await prepared(owner, `invoice job ${number}`)).toMatchObject({
    action: 'jobinvoice',
    source_id: one.id,
    expected_revision: revision,
    total: '3000.00',
    date: '2026-03-10',
    review: { impact: { debit: '3000.00' } },
  });
});

test('the costs, materials and plans of a workshop are prepared', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR' });
  const { chair, bom, bom_id } = await openWorkshop(owner);
  const order = { order_no: 'MO-501', product_id: chair, bom_id, planned_qty: '20', planned_end: '2026-03-20' };
  const { id } = await owner.post('/production-orders', { ...order, planned_start: '2026-03-10' });
  // Released, so that labour and overhead have an open production to go to.
  await owner.post(`/production-orders/${id}/release`, {});
  const work = { order_id: id, order_no: 'MO-501', date: '2026-03-10' };
  // Without a rate the draft asks for it, but without a number of days the plan looks 30 days
  // ahead. Activating and reversing are refused because there is no draft BOM and no completion
  // yet; both are made below, and the same sentences then succeed.
  for (const [text, expected] of [
    ['90 minutes labour on MO-501 at 300 an hour', { ...work, minutes: '90', rate: '300' }],
    ['90 minutes labour on MO-501', { requirements: ['Say what an hour of it costs.'] }],
    [
      '90 minutes labour on MO-502 at 300 an hour',
      { requirements: [expect.stringContaining('no such open production')] },
    ],
    ['overhead on MO-501 20 units at 15', { ...work, basis: '20', rate: '15' }],
    ['new revision of the chair BOM', { action: 'bomrevision', bom_id, bom_code: 'CHAIR' }],
    ['activate BOM CHAIR', { requirements: [expect.stringContaining('There is no draft')] }],
    ['plan materials for 14 days', { horizon_days: 14 }],
    ['run mrp', { horizon_days: 30 }],
    ['reverse the completion of MO-501', { requirements: [expect.stringContaining('no such finished goods')] }],
  ] as const) {
    expect(await prepared(owner, text), text).toMatchObject(expected);
  }
  // The status is left out, and the rest of the BOM serves as the terms of the new revision.
  const { status: _, ...terms } = bom;
  const draft = await owner.post(`/boms/${bom_id}/revisions`, terms);
  // Activation has to name the draft's id, which the sentence doesn't mention.
  expect(await prepared(owner, 'activate BOM CHAIR')).toMatchObject({ action: 'bomactivate', bom_id: draft.bom.id });
  // rate_minor counts hundredths, so 30000 is the 300 an hour of the sentences above.
  await owner.post(`/production-orders/${id}/labor`, { minutes: '90', rate_minor: '30000', entry_date: '2026-03-10' });
  // Five of the twenty planned are finished, and the reversal has to find that quantity with the
  // completion.
  const { id: completion_id } = await owner.post(`/production-orders/${id}/complete`, { quantity: '5' });
  expect(await prepared(owner, 'reverse the completion of MO-501')).toMatchObject({ completion_id, quantity: '5' });
});
