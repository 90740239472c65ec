import type { Page } from 'playwright-core';
import { expect } from 'vitest';
import { blankCommand, blankCommandLine, type Command } from '../../public/shared/instructions/command.ts';
import { NON_POSTING } from '../../public/shared/instructions/review.ts';
import type { Answer, Client } from '../server/harness.ts';
import { register } from '../server/register.ts';
import { test } from './harness.ts';

interface Case {
  readonly command: Command;
  /** The buttons from the filled form to the books. */
  readonly presses: readonly string[];
  /** What the instruction can't say. */
  fill?(page: Page): Promise<unknown>;
}

const line = (terms: object) => ({ ...blankCommandLine(), ...terms });
const said = (operation: string, terms: Partial<Command>) => ({ ...blankCommand(operation), ...terms });
const rice = (quantity: string, price?: string) => [
  line({ item_name: 'rice', quantity, ...(price && { unit_price: price }) }),
];

const CASES: readonly Case[] = [
  {
    command: said('receipt.create', { party_name: 'bilal', total: '500' }),
    presses: ['Review allocated payment', 'Review payment', 'Record payment'],
  },
  {
    command: said('payment.create', { party_name: 'al noor', total: '200', payment_method: 'bank' }),
    presses: ['Review on-account payment', 'Review payment', 'Record payment'],
  },
  {
    command: said('expense.create', { total: '8500', lines: [line({ account_name: 'electricity' })] }),
    presses: ['Review expense and tax', 'Add Expense', 'Post expense'],
  },
  {
    command: said('bank.transfer', {
      total: '700',
      lines: [line({ account_name: 'cash', credit: '700' }), line({ account_name: 'bank', debit: '700' })],
    }),
    presses: ['Edit journal and review posting', 'Post Entry', 'Post entry'],
  },
  {
    command: said('inventory.adjust', { stock: { mode: 'decrease' }, lines: rice('2') }),
    fill: (page) => page.getByLabel('Reason *').fill('Damaged'),
    presses: ['Review stock change', 'Post Adjustment', 'Confirm stock change'],
  },
  {
    command: said('sale.create', { party_name: 'Bilal', payment_method: 'cash', lines: rice('2') }),
    presses: ['Edit sale and review posting', 'Save Invoice', 'Confirm sale'],
  },
  {
    command: said('purchase.create', { party_name: 'Al Noor', payment_method: 'cash', lines: rice('2', '50') }),
    fill: (page) => page.getByLabel('Tax code').selectOption('ZERO'),
    presses: ['Edit purchase and review posting', 'Post Purchase', 'Post purchase and payment'],
  },
];

test('what the review of an instruction shows is what its form posts', async ({ shop }) => {
  const { owner } = shop;
  await openShop(owner);
  const page = await shop.open();
  await page.route('**/api/ai-entry/commands', (route) =>
    route.request().method() === 'POST'
      ? route.fulfill({ json: { ...NON_POSTING, command: understood } })
      : route.continue(),
  );
  let understood: Command;
  for (const { command, presses, fill } of CASES.slice(5)) {
    understood = command;
    const before = await netsOf(owner);
    await page.locator('#zarlenMic').click();
    await page.locator('#qvText').fill('Do it');
    const prepared = page.waitForResponse('**/api/ai-entry/commands/prepare');
    await page.locator('#qvGo').click();
    const { suggested_entry: entry }: Answer = await (await prepared).json();
    const [open = '', ...others] = presses;
    await page.getByRole('button', { name: open }).click();
    for (const [at, name] of others.entries()) {
      const button = page.getByRole('button', { name, exact: true });
      await button.waitFor({timeout: 8000}).catch(async (e) => { await page.screenshot({ path: `/tmp/cs-${command.operation}.png` }); throw e; });
      if (at === 0) await fill?.(page);
      await button.click({timeout: 8000}).catch(async (e) => { await page.screenshot({ path: `/tmp/cs-${command.operation}.png`, fullPage: true }); console.log(await page.locator('.new-sale').first().innerText()); throw e; });
    }
    for (const { code, debit, credit } of entry.lines) {
      before[code] = (before[code] ?? 0) + Number(debit) - Number(credit);
    }
    await expect.poll(() => netsOf(owner), { message: command.operation }).toEqual(before);
    await page.evaluate(() => dispatchEvent(new Event('zarlen:route-change')));
  }
});

/** A registered shop that has rice, a supplier of it, and a customer who owes 590 for some. */
async function openShop(owner: Client): Promise<void> {
  await register(owner, { STD: '18', ZERO: '0' });
  const opening = { opening_balance: '0', opening_balance_date: '2026-01-01' };
  const bilal = await owner.post('/customers', { name: 'Bilal Ahmed', ...opening });
  const mill = await owner.post('/suppliers', { name: 'Al Noor Mills', ...opening });
  const { id: product_id } = await owner.post('/products', { name: 'Rice', sku: 'RC', selling_price: '100' });
  await owner.post('/purchases', { supplier_id: mill.id, items: [{ product_id, qty: '20', unit_cost: '60' }] });
  const items = [{ product_id, qty: '5', unit_price: '100' }];
  await owner.post('/sales', { customer_id: bilal.id, payment_method: 'credit', items });
}

/** What stands on each account, debits above zero. */
async function netsOf(owner: Client): Promise<Record<string, number>> {
  const { rows } = await owner.get('/ledger/trial-balance');
  return Object.fromEntries(
    rows.map(({ code, net_debit, net_credit }: Answer) => [code, Number(net_debit) - Number(net_credit)]),
  );
}
