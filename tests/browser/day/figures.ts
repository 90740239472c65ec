/*
 * Brings the book of a device and that of the server into the one form that `keepBooks` also
 * returns, so that the three can be compared as they are. Amounts become whole paisa as `bigint`,
 * accounts are debit less credit, and zeros are dropped at the end by `sums`. The day limits only
 * accounts and profit; people and stock are as they stand when asked.
 */
import type { Page } from 'playwright-core';
import type { Client } from '../../server/harness.ts';
import { type Figures, paisa, withoutZeros } from './own-books.ts';

/** What the book on a device says, up to a day. */
export async function deviceFigures(page: Page, day: string): Promise<Figures> {
  // The function runs inside the page and sees nothing of this module, so the day is handed in and
  // the conversion to `bigint` waits until afterwards.
  const told = await page.evaluate((to) => {
    const [read, book] = [globalThis.__ZarlenCanonicalRead, globalThis.D];
    if (!read || !book) throw new Error('No book is open');
    const { rows, netMinor } = read.financialReport({ to });
    const people = [...book.customers, ...book.suppliers];
    return {
      accounts: rows.map(({ code, debitMinor, creditMinor }) => [code, debitMinor, creditMinor]),
      profit: netMinor,
      people: people.map(({ n, uid = '' }) => [n, String(read.partyBalance(uid))]),
      stock: book.items.map(({ c, s }) => [c, String(s)]),
    };
  }, day);
  // Supplier balances keep the sign the device gives them, which has to be negative for money owed
  // to them.
  return {
    accounts: sums(told.accounts.map(([code, debit, credit]) => [code, BigInt(debit ?? 0) - BigInt(credit ?? 0)])),
    profit: BigInt(told.profit),
    people: sums(told.people.map(([name, balance]) => [name, BigInt(balance ?? 0)])),
    stock: sums(told.stock.map(([sku, quantity]) => [sku, BigInt(quantity ?? 0)])),
  };
}

type Account = Record<'code' | 'type' | 'net_debit' | 'net_credit', string>;
type Party = Record<'name' | 'balance', string>;

/** What the server's book says, up to a day. */
export async function serverFigures(owner: Client, day: string): Promise<Figures> {
  const { rows }: { rows: Account[] } = await owner.get(`/ledger/trial-balance?as_of=${day}`);
  const [customers, suppliers, products] = await Promise.all(
    ['/customers', '/suppliers', '/products'].map((path) => owner.get(path)),
  );
  const netOf = (row: Account) => paisa(row.net_debit) - paisa(row.net_credit);
  // Only these two types make up the profit; the others say what the shop has and owes.
  const ofTheYear = rows.filter(({ type }) => type === 'Income' || type === 'Expense');
  // Income is negative as debit less credit, hence the minus: sales of 1850 at a cost of 1640 give
  // -(-185000 + 164000) = 21000. Suppliers are turned round to match the device. Quantities must
  // be whole, as `BigInt` throws on a fraction.
  return {
    accounts: sums(rows.map((row) => [row.code, netOf(row)])),
    profit: -ofTheYear.map(netOf).reduce((total, amount) => total + amount, 0n),
    people: sums([
      ...customers.map(({ name, balance }: Party) => [name, paisa(balance)]),
      ...suppliers.map(({ name, balance }: Party) => [name, -paisa(balance)]),
    ]),
    stock: sums(products.map(({ sku, stock_qty }: Record<'sku' | 'stock_qty', string>) => [sku, BigInt(stock_qty)])),
  };
}

/**
 * Of two rows with the same name the later one wins and nothing is added up, so names must be
 * unique, even between customers and suppliers.
 */
const sums = (rows: readonly (readonly [unknown, bigint])[]) =>
  withoutZeros(Object.fromEntries(rows.map(([name, amount]) => [String(name), amount])));
