/*
 * Drives the review dialogs for stock, bills of materials, production, service jobs, bookings,
 * reversals and returns in a real browser against a real test server. A test prepares its records
 * through the owner's client, has openPage record the writes, and opens a dialog by handing the
 * kit a draft. Where an answer is cut, the cut is armed before the confirming press, the dialog's
 * retry button sends the write again, and expectOne checks that body and idempotency key stayed
 * the same. Balances and records are then read from the server, since the dialog alone can't prove
 * that something was posted once.
 */
import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer } from '../server/harness.ts';
import { balances, expectAgreement } from '../server/proved.ts';
import { openWorkshop, WIP } from '../server/workshop.ts';
import { businessDay, type Shop, test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';
import { openScreen } from './screen-kit.ts';

/** A page with a live session, and the bodies of the writes that it sends to this path. */
async function openPage(shop: Shop, path: RegExp) {
  const page = await openScreen(shop, '<button>Goods</button>');
  await page.evaluate(async () => {
    // A missing uploader counts as a failure too: the optional call then gives undefined, which is
    // falsy, so the test stops here instead of at some later dialog.
    if (!(await ZarlenUploader?.restoreFromServer())) throw new Error('The session did not come back');
  });
  // The listener goes on filling this array after it is returned, so a test reads it at the moment
  // it cares about, before later writes to the same path join it.
  const sent: { body: Answer; key: string | undefined }[] = [];
  page.on('request', (request) => {
    // The event fires when a request goes out, whatever becomes of its answer, so the attempt
    // whose answer is lost is recorded as well as its retry.
    if (request.method() === 'GET' || !path.test(request.url())) return;
    // The key is kept beside the body so that a retry under a fresh idempotency key shows up as a
    // second request, even with an equal body.
    sent.push({ body: request.postDataJSON(), key: request.headers()['idempotency-key'] });
  });
  return { page, sent };
}

/** However often it was sent, it was one request. */
const expectOne = (sent: readonly object[]) =>
  expect(new Set(sent.map((request) => JSON.stringify(request))).size).toBe(1);

/**
 * Exact names keep "Reverse" from matching longer names that contain it. Passing the page instead
 * of a dialog also finds buttons that stand outside that dialog.
 */
const press = (place: Page | Locator, name: string) => place.getByRole('button', { name, exact: true }).click();
/**
 * The day in UTC. The businessDay of the harness is the day in Karachi, five hours ahead, so the
 * two differ from 19:00 UTC until midnight.
 */
const today = () => new Date().toISOString().slice(0, 10);

test('the first stock is posted once, at what the person saw, though the answer was lost', async ({ shop }) => {
  // The cut answer makes the browser log a failed load, and the harness fails a test for any
  // logged error that wasn't announced.
  shop.expectError(/net::ERR_FAILED|Failed to load resource/);
  const { owner } = shop;
  const products: string[] = [];
  // Posted one after the other so that the ids stand in the order of the names; the last group of
  // the dialog is then Sugar.
  for (const name of ['Rice', 'Sugar']) products.push((await owner.post('/products', { name })).id);
  const accounts: Answer[] = await owner.get('/accounts');
  const [place] = await owner.get('/warehouses');
  const account = (role: string) => accounts.find((one) => one.role === role).id;
  const draft = {
    currency: 'PKR',
    date: today(),
    warehouse_id: place.id,
    reference: 'Count',
    inventory_account_id: account('inventory'),
    equity_account_id: account('opening_balance_equity'),
    items: products.map((product_id) => ({ product_id, qty: '2', unit_cost: '1.25' })),
  };
  const path = /\/api\/opening-balances$/;
  const { page, sent } = await openPage(shop, path);
  // The empty then drops what the kit resolves with, because evaluate would otherwise have to
  // carry that value out of the page. The promise settles while the dialog is open, or the steps
  // below could not run.
  await page.evaluate((given) => kit.openOpeningStockReview(given).then(() => {}), draft);
  const review = page.getByRole('dialog', { name: 'Review opening stock' });
  const sugar = review.getByRole('group').last();
  // A quantity of zero leaves no value to show, and the way forward stays shut until the line is
  // mended.
  await sugar.getByLabel('Opening quantity').fill('0');
  await review.getByText('The value can’t be worked out').waitFor();
  expect(await review.getByRole('button', { name: 'Next' }).isDisabled()).toBe(true);
  await sugar.getByLabel('Opening quantity').fill('1.5');
  await sugar.getByLabel('Cost of one').fill('0.10');
  // Rice keeps the draft's 2 × 1.25 = 2.50 and Sugar is now 1.5 × 0.10 = 0.15, together 2.65.
  await review.getByText('PKR 2.65').waitFor();
  await press(review, 'Next');
  await page.getByText('PKR 2.65 · 2 products, in').waitFor();
  await cutFirstAnswer(page, path);
  await press(page, 'Save stock');
  await press(review, 'Retry same opening');
  await review.waitFor({ state: 'detached' });
  expect(page.url()).toMatch(/#\/inventory$/);
  expectOne(sent);
  // The empty object stands for Rice, whose line isn't checked here, but it has to be there:
  // toMatchObject compares the length of arrays. The edited quantity travels as the text '1.5',
  // not as a number.
  expect(sent[0]?.body.lines).toMatchObject([{ debit: '2.65', items: [{}, { qty: '1.5' }] }, { credit: '2.65' }]);
  // Debits count as positive and credits as negative. Had the retry been posted as a second
  // opening, these would be 5.30 and -5.30.
  expect(await balances(owner, '1200', '3900')).toEqual(['2.65', '-2.65']);
  await expectAgreement(owner);
});

/**
 * Opens the BOM dialog for any of its actions, which the draft names. The last callback writes
 * "Reloaded" into the page, so a test can wait for that text to know that the dialog asked for
 * fresh data.
 */
const reviewBom = (page: Page, draft: object) =>
  page.evaluate(
    (given) =>
      kit
        .reviewBom(
          given as never,
          () => true,
          () => document.body.append('Reloaded'),
        )
        .then(() => {}),
    draft,
  );

test('a bill of materials is revised as a draft and then put in force', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED|Failed to load resource/);
  const { owner } = shop;
  const { bom, bom_id, board } = await openWorkshop(owner);
  const { id: work_center_id } = await owner.post('/work-centers', { code: 'SAW', name: 'Saw' });
  const operations = [{ operation_no: 10, work_center_id, run_minutes_per_unit: '5', labor_rate_minor: '20000' }];
  const { revision } = await owner.get(`/boms/${bom_id}`);
  // The revision is read just before, because the server is told which state of the bill these
  // terms build on.
  const terms = { ...bom, operations, expected_revision: revision };
  const { bom: second } = await owner.post(`/boms/${bom_id}/revisions`, terms);
  const path = /\/api\/boms\//;
  const { page, sent } = await openPage(shop, path);
  const draft = { action: 'bomrevision', bom_id: second.id, bom_code: 'CHAIR', currency: 'PKR' };

  await reviewBom(page, draft);
  const revise = page.getByRole('dialog', { name: 'Review new BOM revision' });
  await revise.getByLabel('Batch quantity').fill('2');
  // One decimal place more than the currency has. The dialog complains of the empty component
  // first, so this message is awaited only after the added line is filled.
  await revise.getByLabel('Labour rate').fill('12.345');
  await press(revise, 'Add component');
  await press(revise, 'Review draft revision');
  await revise.getByRole('alert').getByText('Every component needs a product').waitFor();
  // A locator is looked up anew at each use, so this one and the dialog's also serve after the
  // dialog is closed and opened again below.
  const added = revise.getByRole('group', { name: 'Line 3' });
  await added.getByLabel('Actual component').selectOption(board);
  await added.getByLabel('Quantity').fill('0.25');
  await added.getByLabel('Issue method').selectOption('backflush');
  await press(revise, 'Review draft revision');
  await revise.getByText('PKR has 2 decimal places').waitFor();
  await revise.getByLabel('Labour rate').fill('250');
  await press(revise, 'Review draft revision');
  await cutFirstAnswer(page, path);
  await press(page, 'Save draft');
  await revise.getByRole('button', { name: 'Retry same BOM action' }).waitFor();
  // Leaves while the outcome of the first attempt is still unknown to the page. Keeping the
  // recovery is what lets the next opening offer the same action again.
  await page.keyboard.press('Escape');
  await press(page, 'Leave and keep recovery');

  // Whoever opens it again sees what was sent.
  await reviewBom(page, draft);
  // The draft passed in is the old one, so these values can't come from it. The rate was typed as
  // 250 and comes back as 250.00.
  expect(await added.getByLabel('Quantity').inputValue()).toBe('0.25');
  expect(await revise.getByLabel('Labour rate').inputValue()).toBe('250.00');
  expect(await revise.getByLabel('Batch quantity').inputValue()).toBe('2');
  await press(revise, 'Retry same BOM action');
  await page.getByText('Reloaded').waitFor();
  // Checked before the edit and the activation below, whose writes match the same path and would
  // count as further requests. The attempts before and after reopening are both in the list.
  expectOne(sent);
  // The newest revision comes first. Two others mean that the workshop's bill and the second
  // revision are still there and that the retry made no fourth.
  const [third, ...others]: Answer[] = await owner.get('/boms');
  expect([third.version, third.status, others.length]).toEqual([3, 'draft', 2]);
  // Rates are stored in minor units: 250.00 becomes 25000.
  expect((await owner.get(`/boms/${third.id}`)).operations).toMatchObject([{ labor_rate_minor: '25000' }]);

  const chosen = { ...draft, bom_id: third.id };
  await reviewBom(page, { ...chosen, action: 'bomedit' });
  const edit = page.getByRole('dialog', { name: 'Edit draft BOM' });
  await edit.getByLabel('Batch quantity').fill('3');
  // The form lets this day through to the save, and the refusal comes back as an alert in the same
  // dialog, where clearing the field is enough to go on.
  await edit.getByLabel('Effective until').fill('2020-01-31');
  await press(edit, 'Review draft changes');
  await press(page, 'Save draft');
  await edit.getByRole('alert').getByText('The last day lies before the first.').waitFor();
  await edit.getByLabel('Effective until').fill('');
  await press(edit, 'Review draft changes');
  await press(page, 'Save draft');
  // The edit has to be saved before the activation is opened, since the last check expects the
  // active bill to have the batch size of 3.
  await edit.waitFor({ state: 'detached' });
  await reviewBom(page, { ...chosen, action: 'bomactivate' });
  const activate = page.getByRole('dialog', { name: 'Review BOM activation' });
  // Activation puts in force what is saved, so its dialog shows the terms but doesn't let anybody
  // change them.
  expect(await activate.getByLabel('Batch quantity').isDisabled()).toBe(true);
  await press(activate, 'Review activation');
  await press(page, 'Activate BOM');
  await activate.waitFor({ state: 'detached' });
  expect((await owner.get(`/boms/${third.id}`)).bom).toMatchObject({ status: 'active', batch_size: '3' });
});

test('finished goods go back into the work once, and a plan is made once', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED|Failed to load resource/);
  const { owner } = shop;
  const { chair, leg, bom_id } = await openWorkshop(owner);
  const { id: order_id } = await owner.post('/production-orders', {
    ...{
      order_no: 'MO-0001',
      product_id: chair,
      bom_id,
      planned_qty: '2',
      planned_start: today(),
      planned_end: today(),
    },
  });
  const path = `/production-orders/${order_id}`;
  // The order is released, gets its material and is then completed; the id of the completion, not
  // that of the order, is what gets reversed.
  await owner.post(`${path}/release`, {});
  await owner.post(`${path}/material-issue`, { product_id: leg, quantity: '8' });
  const { id } = await owner.post(`${path}/complete`, { quantity: '2' });
  const { command } = await owner.post('/ai-entry/commands', { text: `Reverse production completion ${id}` });
  // The selection names the completion outright, so the prepared draft is ready without a further
  // question. The dialog below is opened with this draft of the server.
  const { draft, status } = await owner.post('/ai-entry/commands/prepare', { command, selections: { entity: id } });
  expect(status).toBe('ready');

  const reversal = /\/production-completions\/.*\/reverse$/;
  // Wider than the pattern that cuts the answer, because the planning run at the end is recorded
  // on the same page but gets its answer.
  const { page, sent } = await openPage(shop, /\/(reverse|mrp\/run)$/);
  await page.evaluate(
    (given) =>
      kit
        .reviewProductionCompletion(
          given,
          () => true,
          () => document.body.append('Reloaded'),
        )
        .then(() => {}),
    draft,
  );
  const undo = page.getByRole('dialog', { name: 'Review production completion reversal' });
  await undo.getByText('MO-0001 · 2 units · PKR 80.00').waitFor();
  await undo.getByLabel('Correction reason').fill('Miscount');
  await press(undo, 'Review reversal');
  await cutFirstAnswer(page, reversal);
  await press(page, 'Reverse completion');
  await press(undo, 'Retry same reversal');
  await undo.getByRole('link', { name: 'Open actual production history' }).waitFor();
  await press(undo, 'Done');
  await page.getByText('Reloaded').waitFor();
  expectOne(sent);
  // The 80.00 that the completion took out of the work is back in it. A reversal posted twice
  // would have moved it twice.
  expect(await balances(owner, WIP)).toEqual(['80.00']);
  await expectAgreement(owner);

  await page.evaluate(() =>
    kit
      .reviewManufacturingPlan(
        { horizon_days: 30 },
        () => true,
        () => {},
      )
      .then(() => {}),
  );
  const plan = page.getByRole('dialog', { name: 'Review material requirements plan' });
  const days = plan.getByLabel('Planning horizon (days)');
  // One below the range, one above it, a fraction and a negative number: each is refused before
  // anything can be confirmed.
  for (const wrong of ['0', '3651', '12.5', '-3']) {
    await days.fill(wrong);
    await press(plan, 'Review planning');
    await plan.getByText('Choose a whole horizon from 1 to 3650 days.').waitFor();
  }
  // Leading zeros are accepted, and the body carries the number 7 rather than the typed text.
  await days.fill('007');
  await press(plan, 'Review planning');
  await press(page, 'Create plan');
  await plan.waitFor({ state: 'detached' });
  expect(sent.at(-1)?.body).toEqual({ horizon_days: 7 });
});

/**
 * Shows a saved job, or a booking if the flag is true, in the page's own view. Both values travel
 * as one tuple because evaluate passes a single argument.
 */
const showRecord = (page: Page, id: string, booking: boolean) =>
  page.evaluate(
    async ([record, isBooking]) => {
      const root = document.querySelector<HTMLElement>('#view');
      if (!root) throw new Error('There is no page');
      const open = kit.definePage(async (place) => void (await kit.showServiceRecord(place, record, isBooking)));
      await open(root, new URLSearchParams());
    },
    [id, booking] as const,
  );

test('a job is completed and invoiced, and a booking cancelled, each from what is saved', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED|Failed to load resource/);
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['services', 'appointments'] });
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: service_id } = await owner.post('/services', { name: 'Haircut', price: '600' });
  const { id: staff_id } = await owner.post('/staff', { name: 'Sana' });
  const { page, sent } = await openPage(shop, /\/(jobs|invoice|status)$/);
  // The currency comes first in the spread, so a draft could bring its own. A rejection inside the
  // page rejects this promise too, which the stale invoice below relies on.
  const workflow = (draft: object) =>
    page.evaluate((given) => kit.reviewServiceWorkflow(given as never).then(() => {}), { currency: 'PKR', ...draft });

  const line = { service_id, service_name: 'Haircut', quantity: '2', unit_price: '600', taxable: true };
  await workflow({ action: 'jobcreate', title: 'Bridal', customer_id, customer_name: 'Ayesha', lines: [line] });
  const create = page.getByRole('dialog', { name: 'Review service job draft' });
  await press(create, 'Review action');
  // The amount on the line starts empty and is not taken for zero: it has to be entered, even as
  // 0. The total then stays 2 × 600 = 1200.00.
  await create.getByText('Enter an amount such as 1250.00').waitFor();
  await create.getByLabel('Haircut · 2 × PKR 600').fill('0');
  await press(create, 'Review action');
  await cutFirstAnswer(page, /\/api\/jobs$/);
  await press(page, 'Confirm service action');
  await press(create, 'Retry same service action');
  await create.getByRole('link', { name: 'Open the saved record' }).waitFor();
  await press(create, 'Close');
  // Has to stand before the completion and the invoice, whose writes the same listener records.
  expectOne(sent);
  const { items: jobs } = await owner.get('/jobs');
  expect(jobs).toMatchObject([{ title: 'Bridal', total: '1200.00', status: 'draft' }]);
  const [{ id: job }] = jobs;

  await showRecord(page, job, false);
  await press(page, 'Review completion');
  const complete = page.getByRole('dialog', { name: 'Review service job status' });
  await press(complete, 'Review action');
  await press(page, 'Confirm service action');
  await complete.getByText('Saved. Open the record to check it.').waitFor();
  await press(complete, 'Done');

  // Read after the completion, so that it belongs to the job as it is now. With any other value
  // the kit refuses before a dialog opens.
  const { revision } = await owner.get(`/jobs/${job}`);
  const invoice = { action: 'jobinvoice', source_id: job, source_label: 'JOB-000001', total: '1200.00', date: today() };
  await expect(workflow({ ...invoice, expected_revision: 'older' })).rejects.toThrow('This service record changed.');
  await workflow({ ...invoice, expected_revision: revision });
  const bill = page.getByRole('dialog', { name: 'Review completed job invoice' });
  await press(bill, 'Review action');
  await cutFirstAnswer(page, /\/invoice$/);
  await press(page, 'Post job invoice');
  await press(bill, 'Retry same service action');
  await bill.getByText('The job is billed.').waitFor();
  await press(bill, 'Close');
  // One invoice of 1200.00, although it was sent twice.
  expect(await balances(owner, '1100', '4000')).toEqual(['1200.00', '-1200.00']);

  const visit = { customer_id, service_id, staff_id, starts_at: '2027-01-04T10:00:00+05:00', duration_minutes: 30 };
  const { id: booking } = await owner.post('/appointments', visit);
  await showRecord(page, booking, true);
  const shown = page.getByRole('dialog', { name: 'Service booking' });
  const next = shown.getByRole('button', { name: 'Review cancellation' });
  // A record on the screen may be outdated once the connection is gone, so it stays readable but
  // the way to the cancellation is shut.
  await page.context().setOffline(true);
  await shown.getByText('Offline: this is the last loaded server record.').waitFor();
  expect(await next.isDisabled()).toBe(true);
  await page.context().setOffline(false);
  // The click waits until the button is enabled again, so no separate wait for the connection is
  // needed.
  await next.click();
  const cancel = page.getByRole('dialog', { name: 'Review booking cancellation' });
  await cancel.getByLabel('Cancellation reason').fill('She fell ill');
  await press(cancel, 'Review action');
  await press(page, 'Cancel booking');
  await cancel.getByText('Saved. Open the record to check it.').waitFor();
  expect(await owner.get(`/appointments/${booking}`)).toMatchObject({ status: 'cancelled' });
});

/**
 * The order matters. The stock of Rice stands at 5 and goes over 5, 2, 3 and 3 to 0; taking the
 * first purchase back before the adjustment would need 3 where 2 are left. The numbers follow the
 * order in which the test posts the records.
 */
const REVERSALS = [
  { name: 'transfer', number: 'TRF-000001', source_kind: 'transfer' },
  { name: 'services', number: 'BILL-000002', service_correction: true },
  { name: 'adjustment', number: 'ADJ-000001', source_kind: 'adjustment' },
  { name: 'found', number: 'ADJ-000002', source_kind: 'adjustment' },
  { name: 'purchase', number: 'BILL-000001' },
] as const;

test('whatever moved goods is taken back once, though each answer is lost', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED|Failed to load resource/);
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['services'] });
  const accounts: Answer[] = await owner.get('/accounts');
  const expense_account_id = accounts.find(({ code }) => code === '6900').id;
  const { id: service_id } = await owner.post('/services', { name: 'Carriage', expense_account_id });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', selling_price: '120' });
  const { id: bag } = await owner.post('/products', { name: 'Bag without a cost' });
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Ravi Mills' });
  const [{ id: from_warehouse_id }] = await owner.get('/locations');
  const { id: to_warehouse_id } = await owner.post('/locations', { name: 'Godown', code: 'GD' });
  const bill = { supplier_id, tax_rate_ppm: 0, items: [{ product_id, qty: '3', unit_cost: '100' }] };
  const service_items = [{ service_id, qty: '1', unit_cost: '50' }];
  const places = { from_warehouse_id, to_warehouse_id, reason: 'Full' };
  // The awaits run from top to bottom, which gives the first purchase BILL-000001 and the one with
  // services BILL-000002. Moving an entry changes the numbers that REVERSALS expects.
  const done = {
    purchase: await owner.post('/purchases', bill),
    adjustment: await owner.post('/stock-adjustments', { reason: 'Broken', items: [{ product_id, qty_delta: '-1' }] }),
    found: await owner.post('/stock-adjustments', { reason: 'Found', items: [{ product_id: bag, qty_delta: '9' }] }),
    transfer: await owner.post('/stock-transfers', { ...places, items: [{ product_id, qty: '1' }] }),
    services: await owner.post('/purchases', { ...bill, service_items }),
  };

  const path = /\/api\/(purchases|stock-\w+)\/[^/]+\/reverse/;
  const { page, sent } = await openPage(shop, path);
  // The rest holds just the source_kind or service_correction of an entry, if it has one, and goes
  // into the draft as it is.
  for (const { name, number, ...kind } of REVERSALS) {
    const terms = { action: 'reverse', date: businessDay(), currency: 'PKR', command_review_id: null };
    const draft = { ...terms, ...kind, source_id: done[name].id, source_reference: number };
    await page.evaluate(async (given) => {
      // Transfers and adjustments have a source_kind and go to the stock review; both purchases
      // lack it and go to the purchase review.
      if ('source_kind' in given) await kit.reviewStockReversal(given);
      else await kit.openPurchaseReversalReview(given);
    }, draft);
    const review = page.getByRole('dialog', { name: /^Reverse this (purchase|change of stock)/ });
    // A transfer is taken back without being asked for a reason.
    if (name !== 'transfer') await review.getByLabel('Written reason').fill('Entered twice');
    await cutFirstAnswer(page, path);
    await press(review, 'Reverse');
    await press(review, 'Retry same reversal');
    await review.getByText(`${number} is taken back.`).waitFor();
    await press(review, 'Close');
    // Splice empties the list as it hands it over. Otherwise the second round would find the first
    // reversal beside its own and fail.
    expectOne(sent.splice(0));
  }
  expect(await balances(owner, '1200', '2000', '5000', '6900')).toEqual(['0', '0', '0', '0']);
  // Bought 3, lost 1, bought 3 more: the 5 are gone again, and the transfer only moved one between
  // places.
  expect((await owner.get(`/products/${product_id}`)).stock_qty_exact).toBe('0');
  await expectAgreement(owner);
});

test('the return that an instruction came to is confirmed, posted once and shown', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED|Failed to load resource/);
  const { owner } = shop;
  const { id: product_id } = await owner.post('/products', {
    name: 'Rice',
    selling_price: '120',
    opening_qty: '9',
    purchase_price: '50',
  });
  const sale = await owner.post('/sales', { items: [{ product_id, qty: '3', unit_price: '120' }] });
  const path = /\/api\/returns$/;
  const { page, sent } = await openPage(shop, path);
  const draft = {
    ...({ type: 'customer', source_id: sale.id, source_reference: sale.invoice_no, currency: 'PKR' } as const),
    date: businessDay(),
    items: [{ product_id, name: 'Rice', qty: '2' }],
  };
  const open = (given: typeof draft) => page.evaluate((one) => kit.openReturnCommandDraft(one), given);
  // The number has to match the sale that the id names, or the kit rejects before it shows a form.
  await expect(open({ ...draft, source_reference: 'INV-9' })).rejects.toThrow('This bill has changed meanwhile.');
  await open(draft);
  const form = page.getByRole('dialog', { name: 'Process Return' });
  await form.getByLabel('Reason').selectOption('Wrong item sent');
  await press(form, 'Complete Return');
  await page.getByText('The money goes back in cash.').waitFor();
  await cutFirstAnswer(page, path);
  await press(page, 'Confirm return');
  await press(form, 'Retry same return');
  await page.getByRole('dialog', { name: 'Goods return' }).getByText('SRN-000001').waitFor();
  expectOne(sent);
  // Two of the three sold go back at 120 each, 240.00, and the single row shows that the retry
  // made no second return.
  expect((await owner.get('/returns')).rows).toMatchObject([{ total: '240.00' }]);
});
