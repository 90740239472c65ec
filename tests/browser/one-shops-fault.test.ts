/*
 * Runs the built server and disturbs it in three ways: by stopping the processes behind it, by
 * opening hundreds of requests that are not finished, and by flooding one connection. Shops sign
 * up over HTTP, and their sales are repeated under an unchanged id until they are answered. What
 * the client counted as sold can therefore be compared with what the server kept.
 */
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { type Answer, clientOf } from '../server/harness.ts';
import { openShop } from '../server/ledger/device.ts';
import { startBuiltServer } from './built-server.ts';

/** What happens to the process that works for one shop is felt by no other. It needs the processes of the built server. */

let shops = 0;
async function newShop(url: string) {
  // The counter rises before the first await, so two shops created in parallel still get different
  // emails, names and forwarded addresses.
  shops += 1;
  const account = { email: `owner${shops}@shop.example`, password: 'a long password for the test' };
  const address = { 'x-forwarded-for': `203.0.113.${shops}` };
  const owner = clientOf(url, undefined, account);
  await owner.post('/auth/signup', { ...account, shop_name: `Shop ${shops}` }, address);
  const { rice, buyer } = await openShop(owner);
  const saleOf = (id: string) => ({
    id,
    customer_id: buyer,
    items: [{ product_id: rice, qty: '0.01', unit_price: '150' }],
  });
  // The id serves as the sale's own id and as its idempotency key, so a repeated call with the
  // same id stands for the same sale.
  return { owner, sell: (id: string = randomUUID()) => owner.post('/sales', saleOf(id), { 'idempotency-key': id }) };
}

/** What got no answer is sent once more. */
async function insist(send: () => Promise<Answer>): Promise<Answer> {
  for (;;) {
    // A 503 turns the failure into true, which means another attempt after 20 ms. Other failures
    // are thrown again as their bare status and end the loop.
    const answer = await send().catch(({ status }) => status === 503 || Promise.reject(status));
    if (answer !== true) return answer;
    await wait(20);
  }
}

/** Sells again and again, as a till does. */
async function sellMany(sell: (id: string) => Promise<Answer>, isOver: () => boolean) {
  const sold: string[] = [];
  let longest = 0;
  while (!isOver()) {
    const id = randomUUID();
    const begun = performance.now();
    // The id is drawn outside the retry, so repeats carry the same one, and it is listed as sold
    // only after an answer has come.
    await insist(() => sell(id));
    longest = Math.max(longest, performance.now() - begun);
    sold.push(id);
    await wait(20);
  }
  return { sold, longest };
}

test('whatever ends or stops the processes that keep the books, each sale and each row of a list is kept once', async () => {
  const { url, clerks } = await startBuiltServer();
  const all = await Promise.all([newShop(url), newShop(url)]);
  let isOver = false;
  const selling = all.map(({ sell }) => sellMany(sell, () => isOver));
  const today = new Date().toISOString().slice(0, 10);
  // 600 rows of 100 minor units make 60,000, the 600.00 expected on account 6300 below. One row
  // lost or booked twice would shift that by 1.00.
  const rows = Array.from({ length: 600 }, (_, at) => ({
    ...{ date: today, narration: `Fare ${at}`, debit_account: '6300', credit_account: '1000', amount_minor: 100 },
  }));
  const lists = all.map(({ owner }) => insist(() => owner.post('/import/journal', { rows })));
  // The imports and sales are still unawaited here, so the signals can hit them midway. The list
  // of clerks is read anew in each round, because a killed process is no longer the one to hit.
  for (let round = 0; round < 6; round += 1) {
    await wait(700);
    // One answers no more, as in a loop without an end.
    for (const clerk of clerks().slice(0, 1)) process.kill(clerk, round === 1 ? 'SIGSTOP' : 'SIGKILL');
    expect((await fetch(`${url}/healthz`)).status).toBe(200);
  }
  expect(await Promise.all(lists)).toMatchObject(all.map(() => ({ created: 600, rejected: 0 })));
  isOver = true;
  for (const [at, { sold }] of (await Promise.all(selling)).entries()) {
    const balance: Answer = await all[at]?.owner.get('/ledger/trial-balance');
    expect(balance.rows).toContainEqual(expect.objectContaining({ code: '6300', net_debit: '600.00' }));
    const kept: Answer[] = await all[at]?.owner.get('/sales');
    expect(kept.map(({ id }) => id).sort()).toEqual([...sold].sort());
  }
});

test('requests that are never sent whole keep nobody waiting, neither colleagues nor whoever signs in there', async () => {
  const { url } = await startBuiltServer();
  const { owner, sell } = await newShop(url);
  const { headers } = await owner.send('POST', '/auth/login', owner);
  const cookie = headers.get('set-cookie')?.split(';')[0];
  const lines: Socket[] = [];
  for (const path of ['/api/sales', '/api/auth/login']) {
    for (let sent = 0; sent < 300; sent += 1) {
      const line = connect(Number(new URL(url).port), '127.0.0.1').on('error', () => {});
      const head = [`POST ${path} HTTP/1.1`, 'host: shop', 'content-type: application/json', 'content-length: 500'];
      // The head promises 500 bytes, but the body stops after two, so the server is left waiting
      // for the rest. The cookie goes along on the sales path alone.
      line.write([...head, ...(path === '/api/sales' ? [`cookie: ${cookie}`] : []), '', '{"'].join('\r\n'));
      lines.push(line);
    }
  }
  await wait(500);
  const begun = performance.now();
  await sell();
  await clientOf(url).post('/auth/login', owner);
  expect(performance.now() - begun).toBeLessThan(10_000);
  for (const line of lines) line.destroy();
});

test('whoever has some requests under way on one line gets every answer, and whoever sends thousands is cut off', async () => {
  const { url } = await startBuiltServer();
  const line = connect(Number(new URL(url).port), '127.0.0.1').on('error', () => {});
  let answers = '';
  line.on('data', (piece) => {
    answers += piece;
  });
  const ask = (times: number) => line.write('GET /api/auth/me HTTP/1.1\r\nhost: shop\r\n\r\n'.repeat(times));
  // Splitting at a marker that occurs n times gives n + 1 pieces, hence the minus one.
  const answered = () => answers.split('AUTH_REQUIRED').length - 1;
  for (let asked = 50; asked <= 250; asked += 50) {
    ask(50);
    while (answered() < asked) await once(line, 'data');
  }
  ask(5000);
  await new Promise((resolve) => line.once('close', resolve));
  // 250 answers were in before the 5,000 requests went out, so fewer than 250 of those may be
  // answered before the line is closed.
  expect(answered()).toBeLessThan(500);
});
