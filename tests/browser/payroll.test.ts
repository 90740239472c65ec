/*
 * Drives the payroll screens in a real browser against a shop's server, and checks both what the
 * page shows and what the server then holds. Most of the setup goes straight to the server through
 * `owner`, so that the clicks are kept for the steps under test. Payroll amounts travel to the
 * server as strings in minor units, so '4000000' is shown as 40,000.00. Without a withholding
 * schedule no wages can be posted, so the posting tests set one first, by request or through the
 * dialog. Tests wait for visible text or poll before they read, because a click returns before the
 * server has answered.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { balances } from '../server/proved.ts';
import { businessDay, type Shop, test } from './harness.ts';

/**
 * The id is handed over as an argument because the arrow function runs in the browser and can't
 * see variables of the test. If the page has no such global yet, the optional calls do nothing and
 * raise no error, so callers wait for the unlocked shell first.
 */
const go = (page: Page, id: string) => page.evaluate((to) => ZarlenOpeningBooks?.go?.(to), id);

/**
 * Reads the table once, without waiting for rows: an empty table gives an empty list. That is why
 * callers poll it. Runs of whitespace become one space, so line breaks in the markup don't matter
 * to the comparison.
 */
const cells = (page: Page, table: string) =>
  page
    .locator(`${table} tbody tr`)
    .evaluateAll((rows) =>
      rows.map((row) =>
        [...(row as HTMLTableRowElement).cells].map((cell) => cell.textContent.replace(/\s+/g, ' ').trim()),
      ),
    );

/**
 * Reads the current revision and sends it back as the expected one, so a dialog opened before this
 * call holds an outdated revision afterwards. `more` is spread last and can override any of the
 * terms before it. The single bracket starts at 0 with a zero rate and no fixed part, so nothing
 * is withheld and net pay equals gross.
 */
async function setSchedule({ owner }: Shop, more = {}): Promise<void> {
  const { revision: expected_revision } = await owner.get('/payroll/tax-rules/review');
  const terms = { jurisdiction: 'default', effective_from: '2020-01-01', tax_year: 2026, expected_revision, ...more };
  const brackets = [{ threshold_minor: '0', rate_bps: 0, fixed_minor: '0' }];
  await owner.put('/payroll/tax-rules', { ...terms, brackets });
}

test("an owner turns payroll on, sees who earns what, and posts the month's wages once", async ({ shop }) => {
  const { owner } = shop;
  shop.expectError(/422/);
  const { id } = await owner.post('/employees', { employee_no: 'E1', name: 'Ayesha', hire_date: '2025-01-01' });
  const page = await shop.open({ width: 360 });
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await go(page, 'payroll');
  // Payroll is switched on through the page here, where the other tests post to `/modules/enable`.
  // Compensation and attendance are sent only once the gate is hidden.
  await page.locator('#payGateBtn').click();
  await page.locator('#payGate').waitFor({ state: 'hidden' });

  const pay = { effective_from: '2025-01-01', base_salary_minor: '4000000' };
  await owner.post(`/employees/${id}/compensation`, { ...pay, allowance_defaults: { total_minor: '500000' } });
  const minutes = { regular_minutes: 480, overtime_minutes: 90 };
  await owner.post('/attendance', { employee_id: id, work_date: '2026-03-02', status: 'present', ...minutes });
  // Base 40,000.00 and allowances 5,000.00 make 45,000.00. The total row has five cells against
  // the employee's seven, since its label stands in place of number, name and role.
  await expect
    .poll(() => cells(page, '#prTable'))
    .toEqual([
      ['E1', 'Ayesha', 'Staff', '40,000.00', '5,000.00', '0.00', '45,000.00'],
      ['Total', '40,000.00', '5,000.00', '0.00', '45,000.00'],
    ]);
  // Minutes are shown as hours: 480 / 60 = 8.0 and 90 / 60 = 1.5.
  await expect.poll(() => cells(page, '#atTable')).toEqual([['2 Mar 2026', 'Ayesha', 'Present', '8.0', '1.5']]);

  const toast = page.locator('#toast');
  const press = () => page.locator('#btnPostSalary').click();
  // The first press comes before any schedule exists and has to be refused. The second, after
  // `setSchedule`, gets as far as the question.
  await press();
  await expect.poll(() => toast.innerText()).toContain('No withholding schedule holds on');
  await setSchedule(shop);
  await press();
  const question = page.locator('.question');
  expect(await question.innerText()).toContain('employees: 1, gross PKR 45,000.00, net 45,000.00');
  await page.getByRole('button', { name: 'Post salary run', exact: true }).click();
  await expect.poll(() => toast.innerText()).toContain('Salary run posted to the journal.');
  expect(await owner.get('/payroll/summary')).toMatchObject([{ status: 'posted', net_pay_minor: '4500000' }]);
  // A third press must not post the month again: it is answered with a refusal instead of another
  // question.
  await press();
  await expect.poll(() => toast.innerText()).toContain('already posted');
});

const MARCH = { period_start: '2026-03-01', period_end: '2026-03-31', payment_date: '2026-03-31' };

test('wages are worked out, looked through, approved, posted and paid, each step once', async ({ shop }) => {
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['payroll'] });
  const { id } = await owner.post('/employees', { employee_no: 'E1', name: 'Ayesha', hire_date: '2025-01-01' });
  await owner.post(`/employees/${id}/compensation`, { effective_from: '2025-01-01', base_salary_minor: '4000000' });
  // The main one, unless another is chosen.
  await owner.post('/bank-accounts', { name: 'Meezan', institution: '', code: '1015' });
  const page = await shop.open({ path: '/app.html#/payroll' });
  const pictures = process.env.PICTURES;
  // Without PICTURES in the environment this gives back the undefined variable and takes no
  // screenshot, so awaiting it costs nothing.
  const picture = (name: string) => pictures && page.screenshot({ path: `${pictures}/${name}.png` });
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  // A locator is looked up anew at each use, so this one constant stands for whichever open
  // overlay is on top at that moment.
  const dialog = page.locator('.overlay:not([data-dialog-closed])').last();

  await page.getByText('No default employee withholding schedule is configured.').waitFor();
  await page.getByRole('tab', { name: 'Withholding schedule' }).click();
  await press('Set schedule');
  await page.locator('[name="effective_from"]').fill('2026-01-01');
  await page.locator('[name="tax_year"]').fill('2026');
  await press('Add bracket');
  // The second bracket row is filled, as the first one stays at threshold 0. Of 40,000 in wages,
  // the 10,000 above 30,000 are withheld at 12.5%, which is 1,250 and leaves the net 38,750.00
  // expected further down.
  for (const [name, value] of [
    ['threshold', '30,000'],
    ['rate', '12.5'],
  ] as const) {
    await page.locator(`[name="${name}"]`).nth(1).fill(value);
  }
  await picture('schedule');
  await press('Save schedule');
  await page.getByText('12.50%').waitFor();

  // Somebody else sets one meanwhile: what was typed stays, and is saved once the person has seen that.
  shop.expectError(/409/);
  await press('Set schedule');
  // The form has to be open before the other schedule is saved. Otherwise it would start from the
  // new revision and there would be no conflict to resolve.
  await page.locator('[name="effective_from"]').waitFor();
  await setSchedule(shop, { effective_to: '2025-12-31' });
  await page.locator('[name="effective_from"]').fill('2026-02-01');
  await page.locator('[name="tax_year"]').fill('2026');
  await press('Save schedule');
  await press('Continue editing my draft');
  await press('Save schedule');
  await page.locator('.overlay:not([data-dialog-closed])').waitFor({ state: 'detached' });
  // The newest schedule comes first, with a row for each bracket. Only date and year were typed
  // the second time, yet the 12.5% bracket (1250 basis points) is there, so the form carried it
  // over. The January schedule now ends on the day before the February one starts.
  expect((await owner.get('/payroll/tax-rules/review')).rules).toMatchObject([
    { effective_from: '2026-02-01', threshold_minor: '0' },
    { effective_from: '2026-02-01', rate_bps: 1250 },
    { effective_from: '2026-01-01', effective_to: '2026-01-31' },
    { effective_from: '2026-01-01', effective_to: '2026-01-31' },
    { effective_from: '2020-01-01' },
  ]);

  await page.getByRole('tab', { name: 'Payroll runs' }).click();
  await press('Calculate payroll');
  for (const [name, value] of Object.entries(MARCH)) await page.locator(`[name="${name}"]`).fill(value);
  await dialog.getByRole('button', { name: 'Calculate', exact: true }).click();
  await press('Calculate draft');
  await press('Review payslips');
  await page.getByText('Ayesha').click();
  await picture('payslips');
  expect(await dialog.innerText()).toContain('Tax year 2026');
  await page.getByRole('button', { name: 'Close', exact: true }).click();
  await press('Approve');
  await press('Approve run');
  await press('Post');
  await press('Post accrual');

  // The answer to a payment gets lost: it is sent again as it was, and is one payment.
  await press('Pay');
  await page.locator('[name="amount"]').fill('10000');
  await page.locator('[name="from_account"]').selectOption({ label: 'Bank Account' });
  let lost = 0;
  // The first request does reach the server through `route.fetch`, and only its answer is withheld
  // from the page. Without that fetch the retry would be an ordinary first payment and prove
  // nothing about duplicates. From the second request on, everything passes through.
  await page.route('**/payroll/runs/*/pay', async (route) => {
    lost += 1;
    if (lost > 1) return route.continue();
    await route.fetch();
    return route.abort();
  });
  shop.expectError(/ERR_FAILED/);
  await press('Record payment');
  await press('Confirm salary payment');
  await press('Retry same payment');
  // Two requests went out, but 10,000.00 is paid once. The run stays 'posted' because 28,750.00 of
  // the net 38,750.00 is still owed.
  await expect
    .poll(() => owner.get('/payroll/summary'))
    .toMatchObject([{ status: 'posted', net_pay_minor: '3875000', net_paid_minor: '1000000' }]);

  await page.getByRole('tab', { name: 'Posted register' }).click();
  await page.getByText('Recorded 10,000.00 · Remaining 28,750.00').waitFor();
  await picture('register');
  // The wait begins before the click and is awaited after it, so a download that starts at once
  // isn't missed.
  const download = page.waitForEvent('download');
  await press('Export register CSV');
  expect((await download).suggestedFilename()).toMatch(/^Posted_payroll_register.*\.csv$/);

  await page.getByRole('tab', { name: 'Payment batches' }).click();
  await press('Prepare batch');
  await page.locator('[name="bank"]').selectOption({ label: 'Meezan' });
  await dialog.getByRole('button', { name: 'Prepare batch', exact: true }).click();
  // The button that opens a step and the one that confirms it have the same name, so the second
  // click is limited to the dialog. The order is fixed: a batch is approved, then submitted, then
  // recorded as paid.
  for (const step of ['Approve', 'Mark submitted', 'Record bank payment']) {
    await press(step);
    await dialog.getByRole('button', { name: step, exact: true }).click();
  }
  // The last click of the loop doesn't wait for the server. This button appears once the payment
  // is recorded, so the summary below is read after that.
  await page.getByRole('button', { name: 'Reconcile', exact: true }).waitFor();
  await picture('batches');
  expect(await owner.get('/payroll/summary')).toMatchObject([{ status: 'paid', net_remaining_minor: '0' }]);
  // The 10,000 paid by hand left the account chosen there, 1010, and the batch took the remaining
  // 28,750 from Meezan, 1015. Cash, 1000, is untouched.
  expect(await balances(owner, '1000', '1010', '1015')).toEqual(['0', '-10000.00', '-28750.00']);
});

test('a name, a first day and a raise that were typed wrongly are put right where the employee stands', async ({
  shop,
}) => {
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['payroll'] });
  const { id } = await owner.post('/employees', { employee_no: 'E1', name: 'Aysha', hire_date: businessDay() });
  const pay = `/employees/${id}/compensation`;
  await owner.post(pay, { effective_from: businessDay(), base_salary_minor: '4000000' });
  const page = await shop.open({ path: '/app.html#/payroll' });
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  await page.getByRole('tab', { name: 'Employees' }).click();
  await press('Edit');
  await page.getByLabel('Name', { exact: true }).fill('Ayesha');
  await page.getByLabel('Hire date').fill('2025-01-01');
  await press('Save');
  await page.getByText('Ayesha').first().waitFor();
  // Moving the hire date back also moves the start of the first compensation, which had been the
  // old hire date.
  expect(await owner.get(pay)).toMatchObject([{ effective_from: '2025-01-01' }]);

  await owner.post(pay, { effective_from: '2026-01-01', base_salary_minor: '5000000' });
  await press('History / change');
  await page.getByRole('button', { name: 'Withdraw', exact: true }).first().click();
  await page.getByRole('dialog').last().getByRole('button', { name: 'Withdraw' }).click();
  await page.getByText('onwards · PKR 40,000.00').waitFor();
  // `toMatchObject` also compares the length of the list, so the raise is gone altogether. The
  // first compensation is open-ended again, as it was before the raise.
  expect(await owner.get(pay)).toMatchObject([{ effective_to: null }]);
});

test('an employee brings money back and leaves; the owner sees who earns what today', async ({ shop }) => {
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['payroll'] });
  const employ = async (name: string, ...pay: object[]) => {
    const { id } = await owner.post('/employees', { employee_no: name, name, hire_date: '2025-01-01' });
    for (const terms of pay) await owner.post(`/employees/${id}/compensation`, terms);
    return id;
  };
  const pay = { effective_from: '2025-01-01', base_salary_minor: '4000000' };
  // The raise to 90,000.00 lies far in the future, so it must not show in what Ayesha earns today.
  await employ('Ayesha', pay, { effective_from: '2999-01-01', base_salary_minor: '9000000' });
  const employee_id = await employ('Bilal', pay);
  const lent = { amount_minor: '6000000', installment_minor: '500000', from_account: 'cash' };
  await owner.post('/payroll/advances', { id: crypto.randomUUID(), employee_id, ...lent });

  const page = await shop.open({ path: '/app.html#/payroll?tab=advances', width: 360 });
  const pictures = process.env.PICTURES;
  const picture = (name: string) => pictures && page.screenshot({ path: `${pictures}/${name}.png` });
  // Takes the last match, unlike `press` in the tests above. With two employees listed, 'Edit'
  // therefore opens Bilal, and in stacked dialogs the topmost button is pressed.
  const press = (name: string) => page.getByRole('button', { name, exact: true }).last().click();
  await press('Paid back');
  await page.locator('[name="amount"]').fill('45000');
  await picture('paid-back');
  await press('Record payment');
  // Of the 60,000.00 lent, 45,000.00 comes back in one go, well above the 5,000.00 instalment, and
  // 15,000.00 is left.
  await page.getByText('15,000.00').waitFor();
  await picture('advances');

  await page.getByRole('tab', { name: 'Employees' }).click();
  await press('Edit');
  await page.getByLabel('Last day at work').fill('2026-03-31');
  await picture('leaves');
  await press('Save');
  await page.getByText('Left on 31 Mar 2026').waitFor();
  await picture('employees');
  await page.getByRole('button', { name: 'History / change' }).first().click();
  await picture('history');
  await press('Set compensation');
  await page.getByLabel('Effective from').fill('2026-10-01');
  await page.getByLabel('Effective until').fill('2026-10-31');
  await picture('compensation');
  await press('Save compensation');
  // A compensation with an end date leaves open what holds afterwards, so the page says it before
  // saving. The question stays unanswered here, and the test goes on in a newly opened page.
  await page.getByText('After that, base PKR 40,000.00 holds.').waitFor();
  await picture('compensation-question');

  const home = await shop.open();
  await home.locator('#dodevaVhell:not(.locked)').waitFor();
  await go(home, 'payroll');
  const shown = ['40,000.00', '0.00', '0.00', '40,000.00'];
  // Bilal has left and is no longer listed, so the total equals Ayesha's row. Her name fills two
  // cells because `employ` uses it as the employee number too.
  await expect
    .poll(() => cells(home, '#prTable'))
    .toEqual([
      ['Ayesha', 'Ayesha', 'Staff', ...shown],
      ['Total', ...shown],
    ]);
  if (pictures) await home.screenshot({ path: `${pictures}/owner.png` });
});

test('whoever marks one employee after the other writes over no absence and no leave', async ({ shop }) => {
  const { owner } = shop;
  await owner.post('/modules/enable', { modules: ['payroll'] });
  const ids: string[] = [];
  for (const name of ['Ayesha', 'Bilal', 'Chand', 'Dua']) {
    ids.push((await owner.post('/employees', { employee_no: name, name, hire_date: '2025-01-01' })).id);
  }
  const work_date = businessDay();
  const minutes = { regular_minutes: 0, overtime_minutes: 0 };
  // The second employee, Bilal, is absent and the third, Chand, gets approved leave on the same
  // day. That leaves Ayesha and Dua to be marked.
  await owner.post('/attendance', { employee_id: ids[1], work_date, status: 'absent', ...minutes });
  const annual = await owner.post('/leave/types', { code: 'A', name: 'Annual', annual_days: '10', paid: true });
  const days = { leave_type_id: annual.id, start_date: work_date, end_date: work_date, days: '1' };
  const { id: leave } = await owner.post('/leave', { employee_id: ids[2], ...days });
  await owner.post(`/leave/${leave}/approve`, {});

  const page = await shop.open({ path: '/app.html#/payroll', width: 360 });
  await page.getByRole('tab', { name: 'Attendance' }).click();
  await page.getByRole('button', { name: 'Record attendance', exact: true }).click();
  const chosen = page.locator('.overlay:not([data-dialog-closed]) [name="employee_id"] option:checked');
  // After Ayesha is saved, the dialog has to move on to Dua by itself and pass over the two whose
  // day is already settled. The test never picks an employee.
  for (const name of ['Ayesha', 'Dua']) {
    await expect.poll(() => chosen.allInnerTexts()).toEqual([`${name} · ${name}`]);
    await page.waitForTimeout(500);
    await page.getByRole('button', { name: 'Save attendance' }).click();
  }
  // With nobody left to mark, no open dialog offers an employee, so a further save can't overwrite
  // the absence or the leave.
  await expect.poll(() => chosen.count()).toBe(0);
});
