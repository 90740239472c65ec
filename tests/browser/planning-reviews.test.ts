/*
 * Checks the review dialogs for periods, budgets, schedules and assets in the browser. A table
 * describes eight kinds of work, and one test runs for each: it loses the answer to the first
 * write, leaves the dialog, opens it again and retries, then asks the server whether the work was
 * done once. A second test checks what the forms and the server refuse, and reuses entries of the
 * table to open its dialogs. Both start from the same prepared books, whose ids are handed on as
 * plans.
 */
import type { Locator, Page } from 'playwright-core';
import { expect } from 'vitest';
import { monthText } from '../../server/ledger/day-text.ts';
import type { Answer } from '../server/harness.ts';
import { type Shop, test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

/** What a business plans with: an open year, a budget of this month, and a van that was bought on its first day. */
async function prepare({ owner }: Shop) {
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const accounts: { id: string; code: string }[] = await owner.get('/accounts');
  // An unknown code gives an empty id, so a missing account shows up as a refused request and not
  // here.
  const account = (code: string) => accounts.find((one) => one.code === code)?.id ?? '';
  // This is the day in UTC, and the month is cut from it, so the two always belong together.
  const today = new Date().toISOString().slice(0, 10);
  const month = today.slice(0, 7);
  const [year] = await owner.get('/fiscal-periods');
  const rent = { account_id: account('6000'), period: month, limit_amount: '500' };
  const { plan_id } = await owner.post('/budgets', rent);
  // Both lines are 1200, since a journal entry has to balance. The entry is later linked to the
  // oven as its purchase.
  const lines = [
    { account_id: account('1500'), debit: '1200' },
    { account_id: account('1000'), credit: '1200' },
  ];
  const { id: bought } = await owner.post('/journal', { lines, reference: 'JV-VAN' });
  // 1200 without a salvage value over 12 months makes 100 a month, the figure expected after one
  // month of depreciation.
  const terms = { purchase_date: `${month}-01`, cost: '1200', salvage_value: '0', useful_life_months: 12 };
  // Entered without a link to the journal entry, which stays free for the asset that is registered
  // in a test.
  const { id: van } = await owner.post('/fixed-assets', { name: 'Van', ...terms });
  const { functional_currency: currency } = await owner.get('/settings');
  const [rentHead, interest, owed] = [account('6000'), account('6900'), account('2200')];
  return { today, month, year: year.id as string, plan_id, bought, van, currency, rentHead, interest, owed };
}
type Plans = Awaited<ReturnType<typeof prepare>>;

async function openPage(shop: Shop): Promise<Page> {
  const page = await openScreen(shop, '<p>Planning</p>');
  // Fetches the prepared books into the page, as the dialogs are opened with ids from them.
  await page.evaluate(() => ZarlenUploader?.restoreFromServer());
  return page;
}

interface Work {
  /**
   * Called twice in a test, before and after the lost answer, so it has to open the same work with
   * the same values both times.
   */
  open(page: Page, plans: Plans): Promise<unknown>;
  /**
   * Left out where the dialog opens with what it needs. It runs only the first time; the retry has
   * to know the values by itself.
   */
  fill?(dialog: Locator): Promise<void>;
  /** The write whose answer is lost. */
  path: string;
  /**
   * A part of the text that has to be shown before the work is confirmed.
   */
  question: string;
  yes: string;
  retry: string;
  /** What stands on the server in the end. */
  saved(shop: Shop, plans: Plans): Promise<unknown>;
  expected(plans: Plans): unknown;
}

/**
 * The keys become the titles of the tests, and the last test looks some entries up by them, so a
 * key has to be renamed in both places.
 */
const WORK: Record<string, Work> = {
  'a period is locked': {
    open: (page, { year }) =>
      page.evaluate((id) => kit.reviewFiscalPeriod({ action: 'lock', period_id: id }).then(() => {}), year),
    path: '**/fiscal-periods/*/lock',
    question: 'This cannot be reopened.',
    yes: 'Lock period',
    retry: 'Retry same action',
    saved: async ({ owner }) => (await owner.get('/fiscal-periods')).map(({ status }: Answer) => status),
    expected: () => ['locked'],
  },
  'the limit of an account is changed': {
    open: (page, { currency, month, plan_id, rentHead: account_id }) =>
      page.evaluate((draft) => kit.reviewBudget(draft).then(() => {}), { currency, month, plan_id, account_id }),
    fill: (dialog) => dialog.getByLabel('Monthly limit').fill('750.50'),
    path: '**/api/budgets',
    question: '750.50. It is a draft',
    yes: 'Save limit',
    retry: 'Retry same action',
    saved: async ({ owner }, { month }) =>
      (await owner.get(`/budgets?period=${month}`)).budgets.map(({ limit_amount }: Answer) => limit_amount),
    // One limit and not two: the new amount has replaced the 500 that was prepared.
    expected: () => ['750.50'],
  },
  'a budget is approved': {
    open: (page, { plan_id }) =>
      page.evaluate((id) => kit.reviewBudgetPlan({ action: 'activate', plan_id: id }).then(() => {}), plan_id),
    fill: async (dialog) => {
      // Only the control mode is chosen. The 80% in the question is what the form already holds.
      await dialog.getByLabel('Control mode').selectOption('Block over-budget postings');
    },
    path: '**/api/budget-plans/*',
    question: 'Block over-budget postings · warn at 80%.',
    yes: 'Activate budget',
    retry: 'Retry same budget action',
    saved: async ({ owner }, { month }) =>
      (await owner.get(`/budget-plans?period=${month}`)).plans.map(
        ({ status, control_mode }: Answer) => `${status} ${control_mode}`,
      ),
    expected: () => ['approved block'],
  },
  'a budget is carried on': {
    open: (page, { plan_id }) =>
      page.evaluate(
        (id) => kit.reviewBudgetPlan({ action: 'revise', plan_id: id, target_month: '2032-02' }).then(() => {}),
        plan_id,
      ),
    path: '**/api/budget-plans/copy',
    question: 'Save a draft only.',
    yes: 'Create draft revision',
    retry: 'Retry same budget action',
    saved: async ({ owner }) =>
      (await owner.get('/budget-plans?period=2032-02')).plans.map(
        ({ name, period_end }: Answer) => `${name} ${period_end}`,
      ),
    // The copy keeps the name of the month it came from and ends with its own month. 2032 is a
    // leap year, so February has 29 days.
    expected: ({ month }) => [`Budget ${monthText(month)} revision 2032-02-29`],
  },
  'the interest of a loan is scheduled': {
    open: (page, { currency, today, interest, owed }) =>
      page.evaluate((draft) => kit.reviewPrepaidSchedule(draft).then(() => {}), {
        recognition: false,
        currency,
        date: today,
        max_runs: 12,
        amount_minor: '150050',
        frequency: 'Monthly',
        title: 'Loan',
        memo: '',
        debit_account_id: interest,
        credit_account_id: owed,
      }),
    path: '**/api/recurring',
    question: '12 occurrences from',
    yes: 'Create schedule',
    retry: 'Retry same schedule',
    saved: async ({ owner }) =>
      (await owner.get('/recurring')).rows.map(({ amount, max_runs, recognition }: Answer) => [
        ...[amount, max_runs, recognition],
      ]),
    // 150050 in minor units is 1500.50 in a currency with two decimal places. A schedule posted
    // twice would add a second row.
    expected: () => [['1500.50', 12, false]],
  },
  'an asset is entered with what was paid for it': {
    open: (page, { currency, bought }) =>
      page.evaluate((draft) => kit.reviewAsset({ ...draft, action: 'register' }).then(() => {}), {
        currency,
        name: 'Oven',
        cost: '',
        salvage_value: '0',
        useful_life_months: '0012',
        acquisition_entry_id: bought,
        acquisition_reference: 'JV-VAN',
      }),
    // The cost was left empty on opening, so it has to come from the form.
    fill: (dialog) => dialog.getByLabel('Original cost').fill('1200'),
    path: '**/api/fixed-assets',
    question: 'Register Oven linked to its selected posted acquisition',
    yes: 'Confirm asset action',
    retry: 'Retry same asset action',
    saved: async ({ owner }) =>
      (await owner.get('/fixed-assets')).rows.map(({ name, useful_life_months, acquisition_entry_id }: Answer) => [
        ...[name, useful_life_months, acquisition_entry_id],
      ]),
    // The van has no purchase entry and the oven has the one that was chosen. Its useful life was
    // given as '0012' and is saved as the number 12.
    expected: ({ bought }) => [
      ['Van', 12, null],
      ['Oven', 12, bought],
    ],
  },
  'a month of depreciation is posted': {
    open: (page, { currency, van, month }) =>
      page.evaluate((draft) => kit.reviewAsset({ ...draft, action: 'depreciate' }).then(() => {}), {
        currency,
        asset_id: van,
        month: `${month}-01`,
      }),
    path: '**/depreciate',
    question: 'Write down what Van lost in value',
    yes: 'Confirm asset action',
    retry: 'Retry same asset action',
    // The van is the only asset here. A month that was posted twice would show 200.00.
    saved: async ({ owner }) => (await owner.get('/fixed-assets')).rows[0].accumulated_depreciation,
    expected: () => '100.00',
  },
  'an asset is sold': {
    open: (page, { currency, van, today }) =>
      page.evaluate((draft) => kit.reviewAsset({ ...draft, action: 'dispose' }).then(() => {}), {
        currency,
        asset_id: van,
        disposal_date: today,
        proceeds: '',
        proceeds_account_id: '',
      }),
    // 100 more than the van cost, so the sale has to bring a gain. No depreciation was posted
    // before it.
    fill: (dialog) => dialog.getByLabel('What it brought').fill('1300'),
    path: '**/dispose',
    question: '1,300.00.',
    yes: 'Confirm asset action',
    retry: 'Retry same asset action',
    saved: async ({ owner }) =>
      (await owner.get('/ledger/trial-balance')).rows
        .filter(({ code }: Answer) => ['1000', '1500', '4950'].includes(code))
        .map(({ code, net_debit, net_credit }: Answer) => [code, net_debit, net_credit].join(' ')),
    // Account 1000 paid 1200 and got 1300, which leaves 100 in debit. Account 1500 gives up the
    // 1200 it held, and the gain of 100 stands in credit on 4950.
    expected: () => ['1000 100.00 0.00', '1500 0.00 0.00', '4950 0.00 100.00'],
  },
};

test.for(Object.entries(WORK))('%s once, though the answer was lost', async ([, work], { shop }) => {
  shop.expectError(/net::ERR_FAILED/);
  const plans = await prepare(shop);
  const page = await openPage(shop);
  const sent: unknown[] = [];
  await page.route(work.path, async (route) => {
    const request = route.request();
    // Some paths are read as well as written, and a read must be neither counted nor cut off.
    if (request.method() === 'GET') return route.continue();
    // The body and both headers are kept, because a retry with a new key would be a new piece of
    // work to the server.
    sent.push([request.postData(), request.headers()['idempotency-key'], request.headers()['x-command-review-id']]);
    if (sent.length > 1) return route.continue();
    // Lets the server do the work before the connection is dropped, so the page can't tell it from
    // a write that never arrived.
    await route.fetch();
    return route.abort();
  });

  await work.open(page, plans);
  const dialog = page.getByRole('dialog').first();
  await work.fill?.(dialog);
  await dialog.getByRole('button', { name: 'Review and confirm' }).click();
  await page.getByText(work.question).waitFor();
  await page.getByRole('button', { name: work.yes }).click();
  const retry = dialog.getByRole('button', { name: work.retry });
  await retry.waitFor();
  await page.keyboard.press('Escape');
  // Leaving has to keep the unanswered request, or opening the dialog again would offer no retry.
  await page.getByRole('button', { name: 'Leave and keep recovery' }).click();
  await dialog.waitFor({ state: 'detached' });

  // What it did may stand in the records by now, and it is still the same request.
  await work.open(page, plans);
  // Pressed without filling in the form or confirming again: the kept request is sent as it was.
  await retry.click();
  await retry.waitFor({ state: 'hidden' });
  // Compares what was sent with the first request, so a changed body or key in the retry fails
  // here.
  expect(sent).toEqual(sent.map(() => sent[0]));
  expect(await work.saved(shop, plans)).toEqual(work.expected(plans));
});

test('what is wrong is said before anything is sent', async ({ shop }) => {
  shop.expectError(/status of 4/);
  const plans = await prepare(shop);
  const { currency, month, plan_id, van, today, year } = plans;
  const page = await openPage(shop);
  const dialog = page.getByRole('dialog').first();
  const submit = dialog.getByRole('button', { name: 'Review and confirm' });
  const status = dialog.locator('[data-review-status]');
  /** Types into a field of the dialog and gives what the form says to it. */
  const refusal = async (label: string, text: string) => {
    await dialog.getByLabel(label).fill(text);
    await submit.click();
    await status.locator('span').first().waitFor();
    return status.textContent();
  };
  const leave = async () => {
    // Tells the app that nothing typed is worth keeping, so that Escape closes the dialog without
    // a question.
    await page.evaluate(() => ZarlenDismissal?.markClean(document.querySelector('.overlay') as HTMLElement));
    await page.keyboard.press('Escape');
    await dialog.waitFor({ state: 'detached' });
  };

  // A key that isn't in the table would open nothing, and the next step would then wait in vain
  // for its field.
  await WORK['the limit of an account is changed']?.open(page, plans);
  expect(await refusal('Monthly limit', '0.00')).toBe('Write an amount above 0.');
  // Three decimals are refused and not rounded, since rounding would save an amount that nobody
  // wrote.
  expect(await refusal('Monthly limit', '12.345')).toBe(`${currency} has 2 decimal places`);
  await leave();

  await WORK['an asset is entered with what was paid for it']?.open(page, plans);
  await dialog.getByLabel('Original cost').fill('1200');
  expect(await refusal('Useful life', '12.5')).toBe('Useful life must be 1 to 1200 whole months.');
  await leave();

  // The server refuses, and the form can be corrected.
  await WORK['a month of depreciation is posted']?.open(page, plans);
  // Lies before the month in which the van was bought. The form lets it pass, and the refusal
  // comes only after the confirmation.
  await dialog.getByLabel('Depreciation month').fill('2020-01');
  await submit.click();
  await page.getByRole('button', { name: 'Confirm asset action' }).click();
  await status.getByText('Van is in use only since').waitFor();
  expect(await submit.isEnabled()).toBe(true);
  await leave();

  const { owner } = shop;
  await owner.post(`/fiscal-periods/${year}/close`, {});
  // The revision is read just before the change, because the patch has to name the one it builds
  // on.
  const { revision } = await owner.get(`/budget-plans/${plan_id}`);
  const controls = { expected_revision: revision, control_mode: 'track', warn_percent: 80, status: 'approved' };
  // Approving the budget makes it unfit for two of the openings below: its limits can't be changed
  // any more, and its revision is no longer 1.
  await owner.patch(`/budget-plans/${plan_id}`, controls);
  // The function runs in the page and can't see the variables of the test, so the ids are handed
  // over as an argument.
  const refusals = await page.evaluate(
    async ({ currency, month, plan_id, van, today, year, interest, owed }) => {
      // A schedule that is right except for what an opening replaces: an empty date, one run more
      // than 1200, or the id of the van where an account belongs.
      const schedule = {
        recognition: true,
        currency,
        date: today,
        max_runs: 12,
        amount_minor: '100',
        frequency: 'Monthly',
        title: 'Rent',
        memo: '',
        debit_account_id: interest,
        credit_account_id: owed,
      };
      const asset = { currency, asset_id: van, month: `${month}-01` };
      // The openings start together and must be refused before a dialog shows. Their order is the
      // order of the messages expected below.
      const openings: Promise<unknown>[] = [
        kit.reviewFiscalPeriod({ action: 'lock', period_id: year }),
        kit.reviewBudget({ currency: 'JPY', month }),
        kit.reviewBudgetPlan({ action: 'controls', plan_id }),
        kit.reviewBudgetPlan({ action: 'revise', plan_id, expected_revision: 1 }),
        kit.reviewPrepaidSchedule({ ...schedule, date: '' }),
        kit.reviewPrepaidSchedule({ ...schedule, max_runs: 1201 }),
        kit.reviewPrepaidSchedule({ ...schedule, credit_account_id: van }),
        kit.reviewAsset({ ...asset, action: 'depreciate', currency: 'JPY' }),
        kit.reviewAsset({ ...asset, action: 'depreciate', asset_id: plan_id }),
      ];
      // An opening that isn't refused gives 'opened' in its place, so the comparison shows which
      // one slipped through. A refusal is turned into its message, as a rejected one would end the
      // whole call.
      return Promise.all(
        openings.map((opening) =>
          opening.then(
            () => 'opened',
            (error: Error) => error.message,
          ),
        ),
      );
    },
    { ...plans, currency, month, plan_id, van, today, year },
  );
  expect(refusals).toEqual([
    'Choose a period that is still open.',
    'Write the budget in the currency of your books.',
    'Choose a draft with limits in it. An approved budget stays as it is.',
    'This budget has changed meanwhile. Open it again.',
    'Review the finite schedule terms again.',
    'Review the finite schedule terms again.',
    'Choose the accounts again.',
    'Write the cost in the currency of your books.',
    'This asset isn’t in use any more.',
  ]);
});
