/*
 * Checks the registers on the page against a small trade entered through the owner's API, and then
 * what reversals, returns and later payments make of them. Most tests start from `trade`, wait for
 * the shell to unlock, change pages with `go` and read whole tables with `rows`, usually in a poll
 * because the data arrives by synchronising. `loseAnswer` lets the server act but drops its first
 * answer, so the page has to send the same request again. Document numbers such as INV-000002
 * follow from the order in which the records are posted, so that order must stay.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Shop, test } from './harness.ts';

/**
 * Calls the page's own navigation instead of clicking through the menu. While the object or its
 * `go` is undefined, the call quietly does nothing and the test would carry on with the wrong
 * page; hence the wait for the unlocked shell before the first use.
 */
const go = (page: Page, id: string) => page.evaluate((to) => ZarlenOpeningBooks?.go?.(to), id);

/**
 * Reads the body of a table as one list of cell texts per row, `table` being a CSS selector. All
 * rows are read in a single call inside the page, so a redraw can't come in between. Runs of white
 * space shrink to one space, which lets the expected texts ignore line breaks in a cell. It
 * doesn't wait: a table without rows gives an empty list, so callers poll.
 */
const rows = (page: Page, table: string) =>
  page
    .locator(`${table} tbody tr`)
    .evaluateAll((list) =>
      list.map((row) =>
        [...(row as HTMLTableRowElement).cells].map((cell) => cell.textContent.replace(/\s+/g, ' ').trim()),
      ),
    );

/** A customer who bought rice twice and paid for some of it, and a supplier of whom some was bought. */
async function trade({ owner }: Shop) {
  const { id: ayesha } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: karim } = await owner.post('/suppliers', { name: 'Karim Mills' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '100', purchase_price: '5' });
  const sell = (qty: string) =>
    owner.post('/sales', { customer_id: ayesha, items: [{ product_id, qty, unit_price: '300.35' }] });
  // Becomes INV-000001 over 300.35. The id is not kept, because the tests that need one work on
  // the second sale, 10 × 300.35 = 3,003.50.
  await sell('1');
  const { id: sale } = await sell('10');
  const { id: purchase } = await owner.post('/purchases', {
    supplier_id: karim,
    items: [{ product_id, qty: '10', unit_cost: '6' }],
  });
  // No allocations are given, so this receipt is not tied to either of the two sales.
  const { id: receipt } = await owner.post('/payments', { party_id: ayesha, amount: '75.25' });
  await owner.post('/payments', { party_id: karim, direction: 'disbursement', amount: '1000' });
  return { sale, receipt, purchase, product_id };
}

test('the registers show what was sold, bought, paid and posted, the latest first', async ({ shop }) => {
  await trade(shop);
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();

  await go(page, 'invoices');
  const [posted, open, paid] = ['Posted', 'Open', 'Paid'].map((state) => `${state} On the server`);
  const dated = (number: string) => expect.stringContaining(number);
  // The later sale comes first. The two make 300.35 + 3,003.50 = 3,303.85, and the receipt of
  // 75.25 leaves the 3,228.60 receivable that the heading is checked for.
  await expect
    .poll(() => rows(page, '#invTable'))
    .toEqual([
      [dated('INV-000002'), 'Ayesha', '—', '3,003.50', open, expect.stringContaining('Return')],
      [dated('INV-000001'), 'Ayesha', '—', '300.35', open, expect.stringContaining('Return')],
    ]);
  // The first download brings the lists a moment before the postings.
  await expect.poll(() => page.locator('#invSub').innerText()).toBe('2 invoices · 3,228.60 receivable');
  // On paper the buttons must be gone. `innerText` leaves out what the styles hide, and the `s`
  // flag lets the lookahead search across line breaks to the end of the text.
  await page.emulateMedia({ media: 'print' });
  expect(await page.locator('#invTable').innerText()).toMatch(/INV-000002(?!.*Reverse)/s);
  await page.emulateMedia({ media: 'screen' });
  await go(page, 'bills');
  await expect
    .poll(() => rows(page, '#billTable'))
    .toEqual([[dated('BILL-000001'), 'Karim Mills', '—', '60.00', paid, 'Reverse']]);
  // What another device received has come in, too.
  await go(page, 'grn');
  await expect
    .poll(() => rows(page, '#grnTable'))
    .toEqual([['BILL-000001', 'Karim Mills', expect.any(String), '10', '60.00', 'Posted']]);
  await go(page, 'payments');
  // Money paid out carries a minus and money received a plus. The payment to the supplier was
  // entered after the receipt, so it stands first.
  await expect
    .poll(() => rows(page, '#payTable'))
    .toEqual([
      [dated('PAY-000001'), 'Karim Mills', 'Cash', '-1,000.00', posted, 'Reverse'],
      [dated('RCP-000001'), 'Ayesha', 'Cash', '+75.25', posted, 'Reverse'],
    ]);

  // From the entry to its accounts; on a phone they open in their place.
  await go(page, 'journal');
  await page.locator('#jvTable').getByRole('button', { name: 'RCP-000001' }).click();
  await page.getByRole('dialog').getByText('1100 · Accounts Receivable').waitFor();
  await page.keyboard.press('Escape');
  // At this width the journal is read from `.mobile-journal` entries, which unfold in place where
  // the table opened a dialog.
  await page.setViewportSize({ width: 360, height: 740 });
  const entry = page.locator('.mobile-journal', { hasText: 'RCP-000001' });
  await entry.getByRole('button').click();
  await entry.getByText('Balanced', { exact: true }).waitFor();
  // A receipt lowers what the customer owes, so the receivable account is credited. `(.|\n)` is
  // there because a plain dot stops at a line break.
  expect(await entry.locator('.mobile-journal-lines').innerText()).toMatch(/Accounts Receivable(.|\n)*Credit\s+75\.25/);
  // Who came by a number goes on from it.
  await go(page, 'invoices');
  await page.locator('#invTable').getByRole('button', { name: 'INV-000002' }).click();
  // Which page opens is left open; it must just be another one than the register.
  await expect.poll(() => page.evaluate(() => document.querySelector('.page.on')?.id)).not.toBe('p-invoices');
});

/** The server acts, and its answer to each new request is lost. Gives what was sent from then on. */
async function loseAnswer(page: Page, path: string): Promise<(string | null)[]> {
  const sent: (string | null)[] = [];
  await page.route(path, async (route) => {
    const body = route.request().postData();
    // Has to be asked before the push, or each body would count as known and no answer would be
    // lost. The body is the key: the first A is dropped and a second A gets its answer, but a
    // changed body B would be dropped again. A page that alters its request on a retry therefore
    // doesn't get through.
    const isNew = !sent.includes(body);
    sent.push(body);
    // The fetch comes before the abort, so the server has finished its work by the time the page
    // sees a failure.
    const answer = await route.fetch();
    if (isNew) await route.abort();
    else await route.fulfill({ response: answer });
  });
  // The handler goes on adding to this same list after the return, so callers can look into it
  // once the retries are done.
  return sent;
}

test('a sale, a purchase and a payment are reversed once, also when the answer is lost', async ({ shop }) => {
  shop.expectError(/ERR_FAILED/);
  const { sale, receipt, purchase } = await trade(shop);
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  // Dialogs can lie on top of each other, and the last in the document is taken. The locator is
  // resolved at each use, so it follows whichever dialog is open at that moment.
  const dialog = page.getByRole('dialog').last();
  const button = (name: string) => dialog.getByRole('button', { name });

  // Each path serves twice: under `/api` it catches the page's own request, and at the end the
  // owner reads the record by it.
  for (const [id, number, path] of [
    ['invoices', 'INV-000002', `/sales/${sale}`],
    ['bills', 'BILL-000001', `/purchases/${purchase}`],
    ['payments', 'RCP-000001', `/payments/${receipt}`],
  ] as const) {
    await go(page, id);
    const row = page.locator(`#p-${id} tbody tr`, { hasText: number });
    const sent = await loseAnswer(page, `**/api${path}/reverse`);
    await row.getByRole('button', { name: 'Reverse' }).click();
    await dialog.getByLabel('Written reason').fill('Entered twice');
    await button('Reverse').click();
    await button('Retry same reversal').waitFor();
    // The reversal is already in this balance, as the server acted before its answer was dropped.
    // A retry that reversed a second time would make the comparison at the end fail.
    const before = await shop.owner.get('/ledger/trial-balance');
    if (id === 'invoices') {
      // Who leaves finds it in the register, with what was asked for.
      await page.keyboard.press('Escape');
      await button('Leave and keep recovery').click();
      await row.getByText('Entered twice').waitFor();
      await row.getByRole('button', { name: 'Retry same reversal' }).click();
    }
    await button('Retry same reversal').click();
    await button('Done').click();
    await expect.poll(() => row.getByRole('button', { name: /Revers/ }).count()).toBe(0);
    if (id !== 'payments') await row.getByText('Reversed', { exact: true }).waitFor();

    // Whatever went out again was the very same.
    expect(new Set(sent).size).toBe(1);
    // The retry has moved no account, and the record itself stands as void.
    expect(await shop.owner.get('/ledger/trial-balance')).toEqual(before);
    expect(await shop.owner.get(path)).toMatchObject({ status: 'void' });
  }
});

test('a reversal that never reached the server goes out again, and is given up where the server refuses it by then', async ({
  shop,
}) => {
  shop.expectError(/ERR_FAILED|status of 409/);
  const { sale, product_id } = await trade(shop);
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await go(page, 'invoices');
  const dialog = page.getByRole('dialog').last();
  const press = (name: string) => dialog.getByRole('button', { name }).click();
  // Leaves the dialog at its retry button, with a reversal the server has not heard of. The caller
  // decides what happens before it is sent again.
  const reverse = async (number: string) => {
    await page.locator('#invTable tr', { hasText: number }).getByRole('button', { name: 'Reverse' }).click();
    await dialog.getByLabel('Written reason').fill('Entered twice');
    // Some of it was paid.
    for (const box of await dialog.getByRole('checkbox').all()) await box.check();
    // Aborted without a fetch, unlike in `loseAnswer`, so nothing reaches the server. `times: 1`
    // removes the handler after one request, which lets the retry pass.
    await page.route('**/reverse', (route) => route.abort(), { times: 1 });
    await press('Reverse');
    await dialog.getByRole('button', { name: 'Retry same reversal' }).waitFor();
  };
  await reverse('INV-000001');
  await press('Retry same reversal');
  await press('Done');

  await reverse('INV-000002');
  // While the reversal waits on the page, a return is posted against the same sale. The retry then
  // meets a sale that has changed, and the server names the return that stands in its way.
  await shop.owner.post('/returns', { sale_id: sale, reason: 'Damaged', items: [{ product_id, qty: '1' }] });
  await press('Retry same reversal');
  await dialog.getByText('SRN-000001 belongs to this sale.').waitFor();
  await press('Cancel');
  const row = page.locator('#invTable tr', { hasText: 'INV-000002' });
  // After the cancel the row offers a fresh reversal again instead of the kept one.
  await row.getByRole('button', { name: 'Reverse', exact: true }).waitFor();
  // The first invoice was reversed on its retry and the second stayed as it was. Sorting makes the
  // check independent of the order the server lists them in.
  expect((await shop.owner.get('/sales')).map((one: { status: string }) => one.status).sort()).toEqual([
    'posted',
    'void',
  ]);
});

test('who reverses what another device has reversed hears of it, and the register shows it', async ({ shop }) => {
  shop.expectError(/ERR_FAILED/);
  const { sale } = await trade(shop);
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await go(page, 'invoices');
  const row = page.locator('#invTable tr', { hasText: 'INV-000002' });
  // The row has to be there before synchronising is cut off, or the page would have nothing to
  // press.
  await row.getByRole('button', { name: 'Reverse' }).waitFor();
  // From here on the page can't learn by synchronising that the sale is reversed, so it goes on
  // offering the button.
  await page.route('**/api/sync/**', (route) => route.abort());
  await shop.owner.post(`/sales/${sale}/reverse`, { reason: 'Entered twice', with_payments: true });
  await row.getByRole('button', { name: 'Reverse' }).click();
  await page.getByText('This was already reversed. Nothing more was changed.').waitFor();
  // Synchronising is still blocked, so the new state must have reached the register another way
  // than through those requests.
  await row.getByText('Reversed', { exact: true }).waitFor();
});

test('goods that come back are posted once, also when the answer is lost, and the registers say so', async ({
  shop,
}) => {
  shop.expectError(/ERR_FAILED/);
  await trade(shop);
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await go(page, 'invoices');
  const row = page.locator('#invTable tr', { hasText: 'INV-000002' });
  // One handler serves both passes, as the path is the same. Each return goes out twice with its
  // own body, so the list ends with two pairs.
  const sent = await loseAnswer(page, '**/api/returns');
  // `left` is what can still come back before the step: all 10 sold, then 10 − 4 = 6. Returning
  // those 6 completes it.
  for (const [qty, left, state] of [
    ['4', '10', 'Partly returned'],
    ['6', '6', 'Returned'],
  ] as const) {
    await row.getByRole('button', { name: 'Return' }).click();
    await page.getByLabel(`· ${left} · Return quantity`).fill(qty);
    await page.getByLabel('Reason').fill('Damaged');
    await page.getByLabel('Can it be sold again?').selectOption('yes');
    await page.getByRole('button', { name: 'Complete Return' }).click();
    await page.getByRole('button', { name: 'Retry same return' }).click();
    await row.getByText(state, { exact: true }).waitFor();
  }
  // The register may know of it before the retry has gone out.
  await expect.poll(() => sent).toEqual([sent[0], sent[0], sent[2], sent[2]]);
  // With the whole quantity back there is nothing left to return, so the button is gone.
  expect(await row.getByRole('button', { name: 'Return' }).count()).toBe(0);
  expect(await shop.owner.get('/returns')).toMatchObject({ total: 2 });
  // It comes off what she owes, and no money moved.
  await go(page, 'payments');
  // The two movements are the receipt and the payment from `trade`; a refund would have made a
  // third.
  expect(await page.locator('#paySub').innerText()).toBe('2 movements recorded');
});

test('a sale or purchase on account is due until it is paid, and again once that payment was taken back', async ({
  shop,
}) => {
  const { owner } = shop;
  const { id: customer_id } = await owner.post('/customers', { name: 'Ayesha' });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', opening_qty: '100', purchase_price: '5' });
  const dates = { sale_date: '2026-01-05', due_date: '2026-01-12' };
  // Sells for 300 and pays exactly that sale through an allocation. It gives the id of the
  // payment, not of the sale, because the payment is what gets reversed.
  const pay = async () => {
    const { id: document_id } = await owner.post('/sales', {
      customer_id,
      ...dates,
      items: [{ product_id, qty: '1', unit_price: '300' }],
    });
    const allocations = [{ kind: 'sale', document_id, amount: '300' }];
    return (await owner.post('/payments', { party_id: customer_id, amount: '300', allocations })).id;
  };
  // The first sale stays paid. The second loses its payment again at once, so it is owed and past
  // its due date.
  await pay();
  await owner.post(`/payments/${await pay()}/reverse`, { reason: 'The cheque bounced' });
  // A tenant paid before the bill came.
  const { id: tenant } = await owner.post('/customers', { name: 'Bilal' });
  // Entered before the sale exists, so it can't be allocated to it. The invoice that follows ends
  // up as 'Posted' without a due date, neither 'Paid' nor 'Overdue'.
  await owner.post('/payments', { party_id: tenant, amount: '300' });
  const items = [{ product_id, qty: '1', unit_price: '300' }];
  await owner.post('/sales', { customer_id: tenant, ...dates, items });
  // The supplier is owed the second one.
  const { id: supplier_id } = await owner.post('/suppliers', { name: 'Karim Mills' });
  const bought = { supplier_id, purchase_date: '2026-01-05', due_date: '2026-01-12', payment_method: 'other' };
  const buy = () => owner.post('/purchases', { ...bought, items: [{ product_id, qty: '1', unit_price: '300' }] });
  // The calls run one after the other, and only the first id is taken. The payment below settles
  // that purchase, and the second one stays owed.
  const [{ id: document_id }] = [await buy(), await buy()];
  const allocations = [{ kind: 'purchase', document_id, amount: '300' }];
  await owner.post('/payments', { party_id: supplier_id, direction: 'disbursement', amount: '300', allocations });
  const page = await shop.open();
  await page.locator('#dodevaVhell:not(.locked)').waitFor();
  await go(page, 'invoices');
  // The first cell holds more than the number, so it is cut to the ten characters of 'INV-000003'.
  // The gaps in the pattern skip the columns for the customer and the amount.
  await expect
    .poll(async () =>
      (await rows(page, '#invTable')).map(([number, , due, , state]) => [number?.slice(0, 10), due, state]),
    )
    .toEqual([
      ['INV-000003', '—', 'Posted On the server'],
      ['INV-000002', '12 Jan 2026', 'Overdue On the server'],
      ['INV-000001', '—', 'Paid On the server'],
    ]);
  await go(page, 'bills');
  // The unpaid purchase was entered last and so comes first; the paid one no longer shows a due
  // date.
  await expect
    .poll(async () => (await rows(page, '#billTable')).map(([, , due, , state]) => [due, state]))
    .toEqual([
      ['12 Jan 2026', 'Overdue On the server'],
      ['—', 'Paid On the server'],
    ]);
});
