/*
 * Checks that an instruction given in words ends in the form or confirmation dialog that belongs
 * to its operation. The answers to the command routes are replaced in the browser, so the words
 * themselves don't matter: operation and draft come from a table built on records of the test
 * shop. For each row the stubs go in first, then the instruction is sent, the review is accepted
 * and the dialog named in the row must open. The rows share one shop and one page, so each has to
 * leave the page usable for the next. The test stops at the dialog and never submits it.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { type Operation, WORKFLOWS } from '../../public/shared/instructions/workflows.ts';
import { type FullShop, openFullShop } from '../server/full-shop.ts';
import type { Client } from '../server/harness.ts';
import { businessDay, test } from './harness.ts';

/**
 * Spread into the answer to the command and into the prepared review, so the two can't disagree:
 * nothing may be posted, and a person has to look first.
 */
const NON_POSTING = { version: 1, posting_allowed: false, review_required: true } as const;

/** The server understands whatever is said as this. */
async function understand(page: Page, owner: Client, operation: Operation, draft: object): Promise<void> {
  // Stored through the server's own route and not stubbed, so the id that goes into the review
  // below is one the server issued. Only `operation` differs from row to row; method, path and
  // body are the same for all of them.
  const proposal = { operation, method: 'POST', path: '/payments', body: {} };
  const { id } = await owner.post('/ai-entry/commands/reviews', proposal);
  // Date, total and lines stay empty here. What the form is to be filled with travels in `draft`,
  // as part of the review.
  const command = { operation, date: null, total: null, lines: [] };
  // Status `ready` with no requirements stands for an instruction that leaves nothing to ask, so
  // the review can be accepted at once.
  const review = {
    ...NON_POSTING,
    status: 'ready',
    workflow: WORKFLOWS[operation],
    command,
    entities: [],
    requirements: [],
    date: businessDay(),
    date_suggested: true,
    currency: 'PKR',
    draft,
    command_review_id: id,
  };
  // Each call adds two handlers that hold this row's command and review, so the ones from the row
  // before are dropped first. This removes every route set on the page, not just these two: a stub
  // added before the call wouldn't survive it.
  await page.unrouteAll();
  // One address serves two purposes: a POST gets the command, any other method gets an empty list
  // of operations. The pattern ends at `commands`, so the `prepare` address below it isn't caught
  // here and needs its own handler.
  await page.route('**/api/ai-entry/commands', (route) =>
    route.fulfill({
      json: route.request().method() === 'POST' ? { ...NON_POSTING, command } : { version: 1, operations: [] },
    }),
  );
  await page.route('**/api/ai-entry/commands/prepare', (route) => route.fulfill({ json: review }));
}

/**
 * Returns a locator and doesn't wait for the dialog. The locator is looked up at each use, so the
 * caller's first click is what waits for the review to appear.
 */
async function instruct(page: Page, words: string) {
  await page.locator('#zarlenMic').click();
  await page.locator('#qvText').fill(words);
  await page.locator('#qvGo').click();
  return page.getByRole('dialog', { name: 'Review instruction' });
}

/** What is said of what, and the dialog or page that finishes it. */
const cases = async (owner: Client, full: FullShop): Promise<readonly [Operation, object, string][]> => {
  // The review in `understand` takes its date from the same helper, so draft and review speak of
  // the same day.
  const date = businessDay();
  const terms = { date, currency: 'PKR' };
  const accounts: { id: string; code: string; role: string }[] = await owner.get('/accounts');
  // Drafts name accounts by id, while the table below is easier to read with codes. A code that
  // the shop lacks gives an empty id here and no error.
  const account = (code: string) => accounts.find((one) => one.code === code)?.id ?? '';
  // The first entry of each list will do. The shop must have at least one of each, though: an
  // empty list leaves the variable undefined, and reading its `id` in the table below throws
  // before any row is tried.
  const [till] = await owner.get('/payment-sources');
  const [period] = await owner.get('/fiscal-periods');
  const [adjustment] = await owner.get('/stock-adjustments');
  const [transfer] = await owner.get('/stock-transfers');
  const banks: { id: string; name: string }[] = await owner.get('/bank-accounts');
  const [main] = await owner.get('/warehouses');
  // The full shop is indexed by route and gives the id of a record there, as the addresses built
  // from it below show. The cast only tells the compiler that these three exist.
  const [customer, supplier, product_id] = [full['/customers'], full['/suppliers'], full['/products']] as string[];
  const sale = await owner.get(`/sales/${full['/sales']}`);
  const purchase = await owner.get(`/purchases/${full['/purchases']}`);
  const journal = await owner.get(`/journal/${full['/journal']}`);
  // The reversal of a bank movement needs a movement to point at, so one is posted here. It is the
  // only write in this function, and it happens once, before the first row runs.
  const moved = await owner.post('/cashbook/transaction', {
    type: 'charge',
    bank_account_id: full['/bank-accounts'],
    amount: '5',
  });
  const line = { description: 'Repair', quantity: '1', unit_price: '50' };
  const reverse = { ...terms, action: 'reverse' };
  // Shared by the two schedule rows. They differ in the operation and in `recognition`, and that
  // must be enough to lead to two different reviews.
  const schedule = {
    ...terms,
    title: 'Rent',
    memo: '',
    amount_minor: '5000',
    max_runs: 3,
    frequency: 'Monthly',
    debit_account_id: account('6900'),
    credit_account_id: account('1300'),
  };
  // A date such as 2026-03-10 gives 2026-03. The budget row uses it as it is, and the depreciation
  // row adds a day to make 2026-03-01.
  const month = date.slice(0, 7);
  // The third item is the accessible name of the dialog that must open, so renaming a dialog in
  // the page means changing it here too. The two stock reversals share a title, because
  // `source_kind` changes what is reversed and not the question.
  return [
    ['sale.reverse', { ...reverse, source_id: sale.id, source_reference: sale.invoice_no }, 'Reverse this sale?'],
    [
      'purchase.reverse',
      { ...reverse, source_id: purchase.id, source_reference: purchase.bill_no },
      'Reverse this purchase?',
    ],
    ['bank.reverse', { ...terms, source_id: moved.id, source_reference: '' }, 'Reverse this movement?'],
    [
      'inventory.reverse',
      {
        ...reverse,
        source_kind: 'adjustment',
        source_id: adjustment.id,
        source_reference: adjustment.adjustment_no,
      },
      'Reverse this change of stock?',
    ],
    [
      'inventory.transferreverse',
      { ...reverse, source_kind: 'transfer', source_id: transfer.id, source_reference: transfer.transfer_no },
      'Reverse this change of stock?',
    ],
    [
      'journal.correct',
      { source_id: journal.id, source_reference: journal.reference, action: 'correct', date },
      'Correct Posted Entry',
    ],
    [
      'journal.create',
      {
        posting_endpoint: '/journal',
        date,
        lines: [
          { account_id: account('6900'), debit: '50', credit: '' },
          { account_id: account('1000'), debit: '', credit: '50' },
        ],
      },
      'New Journal Entry',
    ],
    ['expense.schedule', { ...schedule, recognition: true }, 'Review prepaid recognition schedule'],
    ['liability.schedule', { ...schedule, recognition: false }, 'Review fixed loan interest schedule'],
    ['period.lock', { action: 'lock', period_id: period.id }, 'Review period lock'],
    [
      'budget.create',
      { currency: 'PKR', month, account_id: account('6900'), limit_amount: '50' },
      'Set Monthly Account Budget',
    ],
    [
      'inventory.opening',
      {
        ...terms,
        warehouse_id: main.id,
        items: [{ product_id, qty: '1', unit_cost: '5' }],
        inventory_account_id: accounts.find(({ role }) => role === 'inventory')?.id,
        equity_account_id: accounts.find(({ role }) => role === 'opening_balance_equity')?.id,
      },
      'Review opening stock',
    ],
    [
      'expense.create',
      {
        ...terms,
        amount: '50',
        account_id: account('6900'),
        account_code: '6900',
        payment_method: 'cash',
        cash_account_id: till.id,
      },
      'Add Expense',
    ],
    [
      'asset.depreciate',
      { action: 'depreciate', currency: 'PKR', asset_id: full['/fixed-assets'], month: `${month}-01` },
      'Review depreciation',
    ],
    ['bank.transfer', { ...terms, amount: '50', from: banks[0]?.id, to: banks[1]?.id }, 'Transfer between accounts'],
    [
      'bank.deposit',
      { ...terms, amount: '50', type: 'deposit', bank_account_id: banks[0]?.id },
      'Record bank movement',
    ],
    [
      'inventory.adjust',
      { mode: 'change', date, source_location_id: main.id, items: [{ product_id, qty_delta: '-1' }] },
      'New Stock Adjustment',
    ],
    ['customer.refund', { ...terms, party_id: customer, amount: '5', payment_method: 'cash' }, 'Refund credit'],
    [
      'sale.return',
      {
        ...terms,
        type: 'customer',
        source_id: sale.id,
        source_reference: sale.invoice_no,
        party_id: customer,
        items: [{ product_id, name: 'Rice', qty: '1' }],
      },
      'Process Return',
    ],
    ['bill.create', { ...terms, party_id: supplier, lines: [line] }, 'Create Bill'],
    ['invoice.create', { ...terms, party_id: customer, customer_name: 'Ayesha', lines: [line] }, 'Edit Invoice'],
    ['customer.create', { kind: 'customers', name: 'Sana' }, 'Add Customer'],
    ['supplier.archive', { kind: 'suppliers', name: 'Mills', id: supplier, action: 'archive' }, 'Archive supplier?'],
    [
      'payment.create',
      { ...terms, party_id: supplier, direction: 'disbursement', amount: '5', cash_account_id: till.id },
      'Record supplier payment',
    ],
  ];
};

test('each kind of instruction leads to the form or review that posts it', async ({ shop }) => {
  const { owner } = shop;
  const page = await shop.open();
  // The table is built once, before the loop, so all the records exist by the time the first
  // instruction is given.
  for (const [operation, draft, title] of await cases(owner, await openFullShop(owner))) {
    await understand(page, owner, operation, draft);
    const review = await instruct(page, 'Do it');
    // The ready part may hold several buttons; the last one is the one that leads on.
    await review.locator('[data-ready] .btn').last().click();
    // Both waits are needed: the first proves that the right dialog opened, the second that the
    // review went away and doesn't linger beside it.
    await page.getByRole('dialog', { name: title }).waitFor();
    await review.waitFor({ state: 'detached' });
    // Whoever works by keyboard is in the form, not behind it.
    expect(await page.evaluate(() => document.activeElement?.closest('[role=dialog]') !== null), operation).toBe(true);
    // The form of this row is still open. Announcing a change of route takes the page out of it,
    // so that the next row can reach the microphone button.
    await page.evaluate(() => dispatchEvent(new Event('zarlen:route-change')));
  }
});
