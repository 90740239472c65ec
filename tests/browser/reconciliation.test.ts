/*
 * Walks one bank account through a month in the browser: a CSV statement is imported, its two
 * lines are matched, the missing bank fee is posted and the month is finished. The figures hang
 * together: 1000 at the start, less the cheque of 300 and the fee of 15, leaves 685. The first
 * match, the fee and the finish are each sent twice, because their first answer is cut. What was
 * sent is collected on the way and compared at the end, before the audit dialog and the report are
 * looked at.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';
import { cutFirstAnswer } from './lost-answers.ts';

/**
 * Fields are parted by semicolons, so the name that contains one stands in quotes. Amounts have a
 * decimal comma, and the dates begin with the day.
 */
const STATEMENT = [
  'Bank Gulberg;Konto 123',
  'Datum;Particulars;Cheque No;Debit;Credit',
  '05.01.2026;"Café Müller; Lahore";8841;"300,00";',
  '09.01.2026;Service charge;;"15,00";',
].join('\r\n');

test('a bank statement comes in, is matched, and locks the account once though answers are lost', async ({ shop }) => {
  shop.expectError(/net::ERR_FAILED|status of 422 .*import/);
  const { owner } = shop;
  const bank = await owner.post('/bank-accounts', {
    name: 'Meezan',
    institution: 'Gulberg',
    code: '1015',
    opening_balance: '1000',
    opening_balance_date: '2026-01-01',
  });
  // The withdrawal is dated 4 January and its line on the statement 5 January, so the match has to
  // bridge a day.
  await owner.post('/cashbook/transaction', {
    type: 'withdrawal',
    bank_account_id: bank.id,
    amount: '300',
    date: '2026-01-04',
    memo: 'Cheque 8841',
  });

  const page = await shop.open();
  // On a slow line, suggestions are asked for before the lines of the statement are there.
  await page.route(/suggestions\?date_window_days=5|statements\/[^/]+\/lines/, async (route) => {
    await new Promise((go) => setTimeout(go, 400));
    await route.continue();
  });
  // Set up before the screen is opened, so that the first request to each of these addresses is
  // caught. The lists returned are compared at the end.
  const matches = await cutFirstAnswer(page, '**/api/bank/match-allocations');
  const locks = await cutFirstAnswer(page, '**/api/reconciliation');
  const fees = await cutFirstAnswer(page, '**/api/cashbook/transaction');
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await page.evaluate((id) => {
    location.hash = `#/reconciliation?bank_account_id=${id}&statement_date=2026-01-31&tab=import`;
  }, bank.id);

  // Latin-1 stores é and ü as one byte each, with the same values as windows-1252, which is chosen
  // next. Bytes in UTF-8 would not fit that choice.
  await page.locator('#tabImport [type="file"]').setInputFiles({
    name: 'january.csv',
    mimeType: 'text/csv',
    buffer: Buffer.from(STATEMENT, 'latin1'),
  });
  const press = (act: string) => page.locator(`.page.on [data-act="${act}"]`).first().click();
  await page.locator('[name="encoding"]').selectOption('windows-1252');
  await page.locator('[name="opening"]').fill('1000');
  // The closing balance is still empty, so this preview has to be refused with a message at the
  // field.
  await press('preview');
  await page.getByRole('alert').getByText('Fill this in.').waitFor();
  // As it stands on the paper.
  await page.locator('[name="closing"]').fill('685.00');
  await press('preview');
  // The bank writes "Datum", which the person has to explain.
  await page.locator('[name="column_date"]').selectOption('Datum');
  await page.locator('[name="column_debit"]').selectOption('Debit');
  await page.locator('[name="column_credit"]').selectOption('Credit');
  await page.locator('[name="column_description"]').selectOption('Particulars');
  await page.locator('[name="column_reference"]').selectOption('Cheque No');
  await press('map');
  await page.locator('[data-act="import"]').waitFor();
  // The import stays locked until the date format and the decimal sign are chosen and previewed:
  // 05.01.2026 could be read as 5 January or as 1 May.
  expect(await page.locator('[data-act="import"]').isDisabled()).toBe(true);
  await page.locator('[name="date_format"]').selectOption('DD.MM.YYYY');
  await page.locator('[name="decimal_separator"]').selectOption(',');
  await press('preview');
  await page.locator('[data-act="import"]:enabled').waitFor();
  await press('import');
  await page.locator('[data-preview] .note').waitFor();

  await page.locator('[data-tab="matching"]').click();
  await page.locator('#recStmtBalance').fill('685');
  await page.locator('#startRecBtn').click();
  await page.locator('[data-statement]').selectOption({ index: 1 });
  // Waiting for the second row makes sure that both lines have arrived, although they were held up
  // above.
  await page.locator('[data-lines] tbody tr').nth(1).waitFor();
  // Whoever matches only a part may type it before they choose the entry.
  const amount = page.locator('[data-match] [name="amount"]');
  // Choosing a line fills in an amount. The 5 typed over it has to outlive both the choice of an
  // entry and a refresh.
  await page.locator('[name="line"]').selectOption({ index: 1 });
  expect(await amount.inputValue()).not.toBe('');
  await amount.fill('5');
  await page.locator('[name="entry"]').selectOption({ index: 1 });
  await press('refresh');
  await page.getByText('The list is up to date').waitFor();
  expect(await amount.inputValue()).toBe('5');
  expect(await page.locator('[name="line"]').inputValue()).not.toBe('');
  await press('suggest');
  await press('use');
  await page.locator('[name="reason"]').fill('Cheque seen on the statement');
  await page.locator('[data-match] [type="submit"]').click();
  // The answer to the first click was cut, so the same match goes out again once the button is
  // enabled.
  await page.locator('[data-match] [type="submit"]:enabled').click();
  await page.locator('#recMainArea .badge--ok').nth(1).waitFor();

  await press('fee');
  await page.locator('dialog [name="amount"], [role="dialog"] [name="amount"]').fill('15');
  const send = page.locator('[role="dialog"] [data-review-submit], dialog [data-review-submit]').first();
  await send.click();
  // The dialog has to keep what was entered when the answer is missing, so that the second click
  // can send it unchanged.
  await page.locator('[data-submission-retained]').waitFor();
  await send.click();
  await page.locator('#recMainArea tbody tr').nth(2).waitFor();
  await page.locator('[data-statement]').selectOption({ index: 1 });
  await press('suggest');
  // The fee was posted by the day of the statement, which lies too far from its line.
  await page.locator('[data-window]').selectOption('31');
  // From 9 to 31 January is 22 days, which a window of 31 days takes in.
  await press('suggest');
  await press('use');
  await page.locator('[name="reason"]').fill('Charge of the bank');
  // One click is enough here, since the cut hit the first match alone.
  await page.locator('[data-match] [type="submit"]').click();
  await page.locator('#finishRecBtn:enabled').waitFor();
  await press('finish');
  await page.getByText('Not saved').waitFor();
  await press('finish');
  await page.locator('#recMainArea [data-act="next"]').waitFor();

  // A set of size 1 means that the retry carried the same value as the first attempt. An empty
  // list would give 0 and fail as well.
  for (const sent of [locks, fees]) expect(new Set(sent).size).toBe(1);
  // A later match belongs to the fee and may differ, so the comparison stops after the first two.
  expect(new Set(matches.slice(0, 2)).size).toBe(1);
  // The pattern is a list of one, and its length counts: a second reconciliation made by the retry
  // would fail here.
  expect(await owner.get('/reconciliations')).toMatchObject([{ statement_balance: '685.00', book_balance: '685.00' }]);
  await press('audit');
  await page.getByRole('dialog').getByText('Meezan').waitFor();
  await page.keyboard.press('Escape');

  // In January there was nothing but what the bank has shown.
  await page.locator('[data-tab="report"]').click();
  const report = page.locator('#reportContentArea');
  // The range includes the 31st, the day the fee was posted on, so the cheque and the fee both
  // fall into it.
  await report.locator('[name="from"]').fill('2026-01-01');
  await report.locator('[name="to"]').fill('2026-01-31');
  await report.getByRole('button', { name: 'Apply Filter' }).click();
  await report.getByText('All ledger items in the selected dates are cleared.').waitFor();
  await report.locator('[data-part="cleared"]').getByText('Cheque 8841').waitFor();
});
