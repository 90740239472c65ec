/*
 * Measures how long one server takes when 250 shops each send a sale at once. Accounts and goods
 * are set up one shop after another, outside the timing. One function per till goes into a list; a
 * round calls them all together and waits for the last answer, and the median of the rounds is the
 * figure.
 */
import { randomUUID } from 'node:crypto';
import { test } from 'vitest';
import { startBuiltServer } from '../browser/built-server.ts';
import { clientOf } from '../server/harness.ts';
import { openShop } from '../server/ledger/device.ts';
import { median, timeOf } from './figures.ts';

/**
 * The shop's number is also the last part of its address at sign-up, so this has to stay within
 * 255.
 */
const SHOPS = 250;
const ROUNDS = 9;

test('the tills of many shops sell in the same moment', { timeout: 600_000 }, async ({ task }) => {
  const { url } = await startBuiltServer();
  const tills: (() => Promise<unknown>)[] = [];
  for (let shop = 1; shop <= SHOPS; shop += 1) {
    const account = { email: `owner${shop}@shop.example`, password: 'a long password for the test' };
    const owner = clientOf(url, undefined, account);
    const profile = { shop_name: `Shop ${shop}`, country_code: 'PK', registration_status: 'not_registered' };
    // Each has an address of its own, as behind a proxy.
    await owner.post('/auth/signup', { ...account, ...profile }, { 'x-forwarded-for': `203.0.113.${shop}` });
    const { rice } = await openShop(owner);
    // Built anew at each call, so a till's nine sales have different ids. Half a unit at 150 makes
    // the 75 received.
    const sale = () => ({
      id: randomUUID(),
      currency: 'PKR',
      customer_id: null,
      sale_date: new Date().toISOString().slice(0, 10),
      due_date: null,
      items: [{ product_id: rice, qty: '0.5', unit_price: '150', rate: '150', price: '150' }],
      discount: '0',
      tax_rate_ppm: 0,
      tax_code: 'STD',
      payment_method: 'cash',
      amount_received: '75',
      payment_id: randomUUID(),
      notes: 'POS',
    });
    tills.push(() => owner.post('/sales', sale()));
  }
  const rounds: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    rounds.push(await timeOf(() => Promise.all(tills.map((sell) => sell()))));
  }

  task.meta.figures = [
    {
      figure: `${SHOPS} shops sell in the same moment, the last answer, ms`,
      large: median(rounds),
      limit: 1000,
    },
  ];
});
