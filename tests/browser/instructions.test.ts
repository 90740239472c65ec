/*
 * Types instructions in English, Roman Urdu and Urdu and checks that the posting matches the entry
 * which the review proposed. For a case, the balances are read first, the proposed lines are added
 * to them, the buttons are pressed through to the books, and the trial balance must then equal
 * that sum. The cases of a group share one shop and one page and run in order, so what one posts
 * is the starting point of the next.
 */
import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import type { Answer, Client } from '../server/harness.ts';
import { register } from '../server/register.ts';
import { test } from './harness.ts';

/**
 * Labels must be given in full, since the buttons are looked up by their exact names. Without a
 * third label there is no confirmation to press, and the request goes out on the second.
 */
interface Case {
  readonly words: string;
  /** The buttons from the review to the books. */
  readonly presses: readonly [open: string, send: string, confirm?: string];
  /** Said of the draft before it goes on. */
  readonly correction?: string;
  /** What the words don't say. */
  fill?(page: Page): Promise<unknown>;
  /** What is kept beside the ledger. */
  kept?: readonly [path: string, records: object];
}

/**
 * The order counts. The first case takes the whole 590 that Bilal owes, and his later 100 is
 * expected on account.
 */
const MONEY_AND_STOCK: readonly Case[] = [
  {
    words: 'received 590 from Bilal',
    presses: ['Review allocated payment', 'Review payment', 'Record payment'],
  },
  {
    words: 'al noor ko bank se 200 diye',
    presses: ['Review on-account payment', 'Review payment', 'Record payment'],
  },
  {
    words: 'بجلی کا بل 8500 ادا کیا',
    presses: ['Review expense and tax', 'Add Expense', 'Save expense'],
  },
  {
    words: 'deposited 700 cash in bank',
    presses: ['Review bank movement', 'Record movement', 'Save'],
  },
  {
    words: 'debit rent 900 credit cash 900',
    presses: ['Edit journal and review posting', 'Post Entry', 'Post entry'],
  },
  {
    words: 'received 100 from Bilal',
    correction: '100 nahi 90',
    presses: ['Review on-account payment', 'Review payment', 'Record payment'],
  },
  {
    words: 'refund 40 to Bilal',
    fill: (page) => page.getByLabel('Reason').fill('Paid too much'),
    presses: ['Review customer credit refund', 'Record refund', 'Confirm refund'],
  },
  {
    words: 'add customer Sana phone 0300-1234567',
    presses: ['Review new party profile', 'Add Customer', 'Create profile'],
    kept: ['/customers?q=Sana', [{ phone: '0300-1234567' }]],
  },
  {
    words: '2 bags rice damaged',
    fill: (page) => page.getByLabel('Reason *').fill('Damaged'),
    presses: ['Review stock change', 'Save Adjustment', 'Yes, change the stock'],
  },
  {
    words: 'move 3 bags rice from shop to godown',
    // Moving goods may leave the ledger as it is, so the transfer is checked as well. An empty
    // object in the list asks for one record, whatever it holds.
    fill: (page) => page.getByLabel('Reason').fill('Restock'),
    presses: ['Review stock change', 'Move goods', 'Yes, move them'],
    kept: ['/stock-transfers', [{}]],
  },
];

/**
 * Here too the order counts, as Sana must have the advance of 900 before she can pay 400 of it
 * back.
 */
const TRADE_WAGES_AND_JOURNAL: readonly Case[] = [
  {
    words: 'ordered 2 bags rice from Al Noor at 50 each',
    fill: (page) => page.getByLabel('Tax code').selectOption('ZERO'),
    presses: ['Edit purchase order and review posting', 'Create Purchase Order'],
    kept: ['/purchase-orders', { rows: [{}] }],
  },
  {
    words: 'bought 2 bags rice from Al Noor at 50 each cash',
    // The proposal was read before the form opened, so the code chosen here mustn't alter it: at
    // zero percent, 2 bags at 50 stay 100.
    fill: (page) => page.getByLabel('Tax code').selectOption('ZERO'),
    presses: ['Edit purchase and review posting', 'Save Purchase', 'Save purchase and payment'],
  },
  {
    words: 'sold 1 bag rice cash',
    presses: ['Edit sale and review posting', 'Save Invoice', 'Confirm sale'],
  },
  {
    words: 'gave Sana 900 salary advance, recover 300 a month',
    presses: ['Review in Payroll', 'Disburse', 'Disburse advance'],
  },
  {
    words: 'sana ne advance ke 400 wapas diye',
    presses: ['Review in Payroll', 'Record payment'],
  },
  {
    words: 'sana ki tankhwah 27000 bank se di',
    presses: ['Review in Payroll', 'Record payment', 'Confirm salary payment'],
  },
  {
    words: 'borrowed 50000 from Bilal',
    presses: ['Edit journal and review posting', 'Post Entry', 'Post entry'],
  },
  {
    words: 'reimbursed Sana 50 for petrol',
    presses: ['Edit journal and review posting', 'Post Entry', 'Post entry'],
  },
  {
    words: 'freezer 85,000 ka liya 5 saal chalega',
    presses: ['Edit journal and review posting', 'Post Entry', 'Post entry'],
  },
  {
    words: 'depreciation for this month',
    presses: ['Review asset action', 'Review and confirm', 'Confirm asset action'],
  },
  {
    words: 'پہلے سے بینک میں 2 لاکھ تھے',
    presses: ['Edit journal and review posting', 'Post Entry', 'Post entry'],
  },
];

test.for([
  ['money and stock', MONEY_AND_STOCK],
  ['trade, wages and journal', TRADE_WAGES_AND_JOURNAL],
] as const)(
  'what the review of an instruction shows is what its form posts: %s',
  { timeout: 240_000 },
  async ([, cases], { shop }) => {
    const { owner } = shop;
    await openShop(owner);
    const page = await shop.open();
    await page.locator('#dodevaVhell:not(.locked)').waitFor();
    const button = (name: string) => page.getByRole('button', { name, exact: true });
    for (const { words, correction, presses, fill, kept } of cases) {
      const [open, send, confirm] = presses;
      // Read anew for each case, so that earlier postings belong to the starting point.
      const expected = await netsOf(owner);
      await openEntry(page);
      await page.locator('#qvText').fill(words);
      // A function, because a correction brings a second answer to wait for. That answer replaces
      // the first, so 90 is expected from Bilal and not 100.
      const prepared = () => page.waitForResponse('**/api/ai-entry/commands/prepare');
      let [response] = await Promise.all([prepared(), page.locator('#qvGo').click()]);
      if (correction) {
        await page.getByLabel('Correct this draft').fill(correction);
        [response] = await Promise.all([prepared(), page.keyboard.press('Enter')]);
      }
      const { suggested_entry: entry }: Answer = await response.json();
      // Debits add and credits subtract: a line that debits rent with 900 raises its balance by
      // 900, and the cash line lowers cash by as much. An account without a balance so far starts
      // at 0, and a draft without an entry changes nothing.
      for (const { code, debit, credit } of entry?.lines ?? []) {
        expected[code] = (expected[code] ?? 0) + Number(debit) - Number(credit);
      }
      await button(open).click();
      await button(send).waitFor();
      await fill?.(page);
      // Waits for the request that carries the review's header, which tells the posting from other
      // traffic. It is awaited after the confirmation, because until then the request may not have
      // gone out.
      const saved = page.waitForResponse((answer) => 'x-command-review-id' in answer.request().headers());
      await button(send).click();
      if (confirm) await button(confirm).click();
      await saved;
      // What the page shows of the answer would lie above the next entry.
      if (confirm) await button(confirm).waitFor({ state: 'hidden' });
      // Until it closes, the form keeps the request, to be sent again.
      if (send === 'Post Entry') await button(send).waitFor({ state: 'hidden' });
      // Compares all accounts, so a posting to one that the review didn't show fails too.
      await expect.poll(() => netsOf(owner), { message: words }).toEqual(expected);
      if (kept) expect(await owner.get(kept[0])).toMatchObject(kept[1]);
    }
  },
);

/** Whatever the last posting still shows closes first; some of it comes late. */
const openEntry = (page: Page) =>
  expect
    .poll(async () => {
      await page.evaluate(() => dispatchEvent(new Event('zarlen:route-change')));
      // On a busy machine the press itself takes a second, and what it opened must not be closed again.
      const pressed = page.locator('#zarlenMic').click({ timeout: 5_000 });
      // What came late may lie over the entry.
      const isFree = pressed.then(() => page.locator('#qvText').click({ timeout: 5_000 }));
      // A click that runs out of time becomes false, and the poll starts over from the event.
      return isFree.then(
        () => true,
        () => false,
      );
    })
    .toBe(true);

/** A registered shop that has rice, a supplier of it, and a customer who owes 590 for some. */
async function openShop(owner: Client): Promise<void> {
  await register(owner, { STD: '18', ZERO: '0' });
  const opening = { opening_balance: '0', opening_balance_date: '2026-01-01' };
  const bilal = await owner.post('/customers', { name: 'Bilal Ahmed', ...opening });
  const mill = await owner.post('/suppliers', { name: 'Al Noor Mills', ...opening });
  await owner.post('/bank-accounts', { name: 'HBL', code: '1011', opening_balance: '0' });
  await owner.post('/locations', { name: 'Godown', code: 'GD' });
  const none = { min_stock: '0', opening_qty: '0', opening_date: '2026-01-01' };
  const rice = { ...none, name: 'Rice', sku: 'RC', unit: 'bag', purchase_price: '60', selling_price: '100' };
  await owner.post('/products/bulk-import', { products: [rice] });
  const [{ id: product_id }] = await owner.get('/products?q=Rice');
  // Bought before it is sold: 20 bags come in, 5 go out to Bilal, and 15 are left for the cases
  // that damage, move and sell rice.
  await owner.post('/purchases', { supplier_id: mill.id, items: [{ product_id, qty: '20', unit_cost: '60' }] });
  // 5 bags at 100 are 500, and 18 percent of tax makes 590.
  const items = [{ product_id, qty: '5', unit_price: '100' }];
  await owner.post('/sales', { customer_id: bilal.id, payment_method: 'credit', items });
  await owner.post('/accounts', { code: '2500', name: 'Loans', type: 'Liability' });
  await postWages(owner);
  const van = { name: 'Van', purchase_date: '2026-01-01', cost: '60000', useful_life_months: 60 };
  await owner.post('/fixed-assets', van);
}

/** Sana works there for 30,000 a month. Those of February are posted, and not paid. */
async function postWages(owner: Client): Promise<void> {
  // The ids already enabled go along with the two new ones, so the request names the full set.
  const modules = (await owner.get('/modules')).filter(({ enabled }: Answer) => enabled).map(({ id }: Answer) => id);
  await owner.post('/modules/enable', { modules: [...modules, 'payroll', 'advanced-accounting'] });
  const { revision: expected_revision } = await owner.get('/payroll/tax-rules/review');
  // One bracket from zero at a rate of zero, so no tax is taken off the wages.
  await owner.put('/payroll/tax-rules', {
    jurisdiction: 'default',
    effective_from: '2026-01-01',
    tax_year: 2026,
    expected_revision,
    brackets: [{ threshold_minor: '0', rate_bps: 0, fixed_minor: '0' }],
  });
  const { id } = await owner.post('/employees', { employee_no: 'E1', name: 'Sana', hire_date: '2026-01-01' });
  // The salary is in hundredths: 3000000 are the 30,000 a month.
  await owner.post(`/employees/${id}/compensation`, { effective_from: '2026-01-01', base_salary_minor: '3000000' });
  const period_window = { period_start: '2026-02-01', period_end: '2026-02-28', payment_date: '2026-02-28' };
  // Calculated, approved and then posted, but not paid, so the case that pays Sana 27000 finds
  // wages owing.
  const run = await owner.post('/payroll/runs/calculate', { period_window });
  await owner.post(`/payroll/runs/${run.id}/approve`, {});
  await owner.post(`/payroll/runs/${run.id}/post`, {});
}

/** What stands on each account, debits above zero. */
async function netsOf(owner: Client): Promise<Record<string, number>> {
  const { rows } = await owner.get('/ledger/trial-balance');
  // The amounts come as text. An account with 200 on the credit side gives 0 - 200, so -200.
  return Object.fromEntries(
    rows.map(({ code, net_debit, net_credit }: Answer) => [code, Number(net_debit) - Number(net_credit)]),
  );
}
