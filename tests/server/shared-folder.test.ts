/*
 * Runs several server processes on one data folder and checks that they act as one, even when they
 * are killed or a book's files are changed under them. The server is bundled once and forked for
 * each process, and clients send their requests to the running servers in turns. The list of
 * servers is shared by all tests, which is why a test that ends servers starts others before it is
 * done. Some tests also open a book's SQLite file directly, to lock, damage or replace it.
 */
import { type ChildProcess, fork } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rename, rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { definiteRefusal } from '../../public/shared/api-error.ts';
import { openSqlite } from '../../server/sqlite.ts';
import { type DataFolder, openDataFolder } from '../../server/store/data-folder.ts';
import { createPeople } from '../../server/store/people.ts';
import { clearAfter } from '../../server/store/workplace.ts';
import { familiesByName } from '../../tools/build/families-by-name.ts';
import { type Client, clientOf } from './harness.ts';
import { device, openShop } from './ledger/device.ts';
import { balances, expectAgreement } from './proved.ts';

/** Several processes serve one data folder, and any of them may get any request. */

const program = `
  import { startServer } from './server/start.ts';
  const { url } = await startServer({
    dataDir: process.env.FOLDER,
    clerk: process.env.CLERK,
    now: () => Date.parse('2026-03-10T07:00:00Z'),
    passwordCost: { log2: 8, parallel: 1 },
    copies: { after: Infinity },
  });
  process.once('disconnect', () => process.exit());
  process.send(url);`;

/**
 * Holds the running processes alone: start adds one, and its exit takes it out again.
 */
const servers: { process: ChildProcess; url: string }[] = [];
/**
 * The folder's path is empty until beforeAll sets it. The count gives each server a name of its
 * own, and the last number chooses who is asked next.
 */
let [place, count, asked] = ['', 0, 0];
let folder: DataFolder;

/**
 * Starts a server and waits for its first message, which is its URL, so whoever awaits this can
 * send requests right away. The exit handler takes the server off the list and clears up after it
 * under the name it ran by, which must therefore not be used twice.
 */
async function start() {
  count += 1;
  const name = `clerk-${count}`;
  const env = { ...process.env, FOLDER: join(place, 'data'), CLERK: name };
  // stdin.js is the name that esbuild gives to a bundle whose source came in as text.
  const server = fork(join(place, 'stdin.js'), { env });
  const [url] = await once(server, 'message');
  const running = { process: server, url };
  servers.push(running);
  server.once('exit', () => {
    servers.splice(servers.indexOf(running), 1);
    clearAfter(folder.businesses, name, true);
  });
}

/**
 * Ends the server that has been on the list longest, or does nothing if none runs. SIGKILL leaves
 * the process no chance to tidy up. The exit handler from start was added earlier and so runs
 * first, which means that the list is already shorter when this returns. The loops that kill until
 * none is left rely on that.
 */
async function kill() {
  const [server] = servers;
  server?.process.kill('SIGKILL');
  if (server) await once(server.process, 'exit');
}

/** Asks the servers in turns, with one session. */
function visitor(account?: Pick<Client, 'email' | 'password'>): Client {
  // The counter is shared by all visitors and moves on with each request. With two servers, two
  // requests in a row reach both, and the loops over servers below use this to ask each one once.
  const next = () => {
    asked += 1;
    return servers[asked % servers.length]?.url ?? '';
  };
  // A given account replaces the random one, which allows a second client without a session to
  // sign in as the same person.
  return clientOf(next, undefined, { email: `${randomUUID()}@shop.example`, password: 'a long password', ...account });
}

async function signUp() {
  const owner = visitor();
  await owner.post('/auth/signup', { email: owner.email, password: owner.password, shop_name: 'Corner shop' });
  return owner;
}

beforeAll(async () => {
  // Within the project, where the servers find their packages.
  place = await mkdtemp(resolve('node_modules/.zarlen-'));
  // Packages stay outside the bundle, so they are looked up from where the bundle lies.
  await build({
    stdin: { contents: program, resolveDir: resolve('.') },
    ...{ outdir: place, bundle: true, packages: 'external', platform: 'node', format: 'esm' },
    plugins: [familiesByName],
  });
  // The folder and its store of people exist before the first server starts. The tests keep the
  // folder open to find the books and to clear up after servers.
  folder = openDataFolder(join(place, 'data'));
  createPeople(folder.people, folder.secrets);
  await Promise.all([start(), start()]);
});

afterAll(async () => {
  // The servers go first, as their exit handlers still use the folder, and the files are removed
  // last.
  while (servers.length > 0) await kill();
  folder.close();
  await rm(place, { recursive: true });
});

test('what one server has written the other knows at once: goods, sales, rights and passwords', async () => {
  const owner = await signUp();
  const { rice: product_id, till, sale } = await openShop(owner);
  const cashier = visitor();
  const account = { username: cashier.email, password: cashier.password };
  const { id } = await owner.post('/users', { ...account, role: 'cashier' });
  await cashier.post('/auth/login', cashier);
  const paid = { payment_method: 'cash', amount_received: '150' };
  const goods = { ...paid, items: [{ product_id, qty: '1', unit_price: '150' }] };
  const numbers = new Set<string>();
  for (let sold = 0; sold < 5; sold += 1) {
    // The set drops duplicates, so five different numbers show that the servers never gave the
    // same one twice.
    numbers.add((await cashier.post('/sales', goods)).invoice_no);
    await till.do(['sale', sale('1')]);
  }
  expect(numbers.size).toBe(5);
  expect(await owner.get('/sales')).toHaveLength(10);
  const stamps = (await till.pull()).map(({ hlc }) => hlc);
  // The stamps must already come in ascending order, whichever server wrote the change.
  expect(stamps).toEqual([...stamps].sort());
  await expectAgreement(owner);

  await owner.put(`/users/${id}`, { role: 'cashier', active: false });
  // Each server must refuse the cashier, not just the one that took the change.
  for (const _ of servers) await expect(cashier.post('/sales', goods)).rejects.toMatchObject({ status: 401 });
});

test('the same write that comes to both at once is posted once, and each knows what became of it', async () => {
  const owner = await signUp();
  const { buyer: customer_id, rice: product_id } = await openShop(owner);
  const goods = { customer_id, items: [{ product_id, qty: '0.1', unit_price: '150' }] };
  for (let sold = 1; sold <= 20; sold += 1) {
    const key = `sale-${sold}`;
    // A refusal is turned into its code, so both outcomes can be compared as values.
    const send = () => owner.post('/sales', goods, { 'idempotency-key': key }).catch(({ code }) => code);
    const ask = () => owner.post('/submission-status', { method: 'POST', path: '/sales', body: goods, key });
    const [one, other] = await Promise.all([send(), send()]);
    // One of the two may be told that the other is still at work. The answer is then taken from
    // the other, and the line below accepts either that same answer or the same notice for the
    // second request.
    const answer = one === 'IDEMPOTENCY_IN_FLIGHT' ? other : one;
    expect([answer, 'IDEMPOTENCY_IN_FLIGHT']).toContainEqual(other);
    for (const _ of servers) expect(await ask()).toMatchObject({ state: 'completed', response_body: answer });
    expect(await owner.get('/sales')).toHaveLength(sold);
  }
  const twice = visitor();
  const shop = { email: twice.email, password: twice.password, shop_name: 'Second shop' };
  // One request for each server, with equal content. Equal answers mean that a single shop came of
  // it.
  const signedUp = await Promise.all(servers.map(() => twice.post('/auth/signup', shop)));
  expect(signedUp[0]).toEqual(signedUp[1]);
});

test('books that one server puts back are those of all', async () => {
  const owner = await signUp();
  const { rice: product_id, buyer: customer_id } = await openShop(owner);
  const sell = () => owner.post('/sales', { customer_id, items: [{ product_id, qty: '1', unit_price: '150' }] });
  await sell();
  const backup = await owner.get('/backup');
  await sell();
  await owner.get('/sales');
  // The backup holds one sale and the books two by now. After the restore each server must show
  // one, and the two sales that follow make three.
  await owner.post('/backup/restore', { backup, confirm: true });
  for (const _ of servers) expect(await owner.get('/sales')).toHaveLength(1);
  await sell();
  await sell();
  expect(await owner.get('/sales')).toHaveLength(3);
  await expectAgreement(owner);
});

test('a book over which one server ends is closed at the others, too, and the next shop sells on', async () => {
  const [owner, neighbour] = [await signUp(), await signUp()];
  const { tenant_id } = await owner.get('/auth/me');
  // Both servers open the book before it is changed, so the test covers a book in use.
  for (const _ of servers) await owner.get('/products');
  const book = openSqlite(join(folder.businesses, `${tenant_id}.sqlite`));
  // The name is overwritten from raw bytes, past the servers.
  book.run("UPDATE server_business SET name = CAST(x'416cff' AS TEXT)");
  book.close();
  const before = servers.length;
  await expect(owner.get('/auth/me')).rejects.toThrow('fetch failed');
  // The failed request may be noticed before the exit of the process, hence the polling. Exactly
  // one server may end.
  await expect.poll(() => servers.length).toBe(before - 1);
  await start();
  // The server that lived on and the new one must both refuse this book with a code and keep
  // running. The neighbour's book still opens at both.
  for (const _ of servers) await expect(owner.get('/auth/me')).rejects.toMatchObject({ code: 'BOOK_DAMAGED' });
  for (const _ of servers) expect(await neighbour.get('/auth/me')).toMatchObject({ shop_name: 'Corner shop' });
});

test('a book whose files were put back from a copy is the book of all servers, also where it was open', async () => {
  const owner = await signUp();
  const { tenant_id } = await owner.get('/auth/me');
  for (const _ of servers) await owner.get('/products');
  const path = join(folder.businesses, `${tenant_id}.sqlite`);
  const book = openSqlite(path);
  // VACUUM INTO writes the whole book into one new file, including what was still in the log.
  book.run('VACUUM INTO ?', [`${path}.copy`]);
  book.close();
  // The log and its index belong to the old file and must go with it, or they would lie beside a
  // database they don't fit.
  for (const end of ['', '-wal', '-shm']) await rm(path + end, { force: true });
  await rename(`${path}.copy`, path);
  // With two servers asked in turns, the post and the list of a round go to different ones. A
  // server that still held the old file would show up as a wrong count.
  for (let made = 1; made <= 6; made += 1) {
    await owner.post('/customers', { name: `Customer ${made}` });
    expect(await owner.get('/customers')).toHaveLength(made);
  }
});

test.each([
  ['its log', ['-wal']],
  ['its log and the index of that', ['-wal', '-shm']],
])('a book whose files lost %s while it was open has lost nothing, and the servers sell on', async (_what, ends) => {
  const owner = await signUp();
  const { buyer: customer_id, rice: product_id } = await openShop(owner);
  const { tenant_id } = await owner.get('/auth/me');
  const path = join(folder.businesses, `${tenant_id}.sqlite`);
  const sell = () => owner.post('/sales', { customer_id, items: [{ product_id, qty: '1', unit_price: '150' }] });
  for (let sold = 1; sold <= 8; sold += 1) {
    await sell();
    // The files vanish after the third and the sixth sale, so each loss is followed by two more
    // sales.
    if (sold % 3 === 0) for (const end of ends) await rm(path + end, { force: true });
  }
  for (const _ of servers) expect(await owner.get('/sales')).toHaveLength(8);
  // New processes can know only what is on disk, so the eight sales must have reached the book
  // itself.
  while (servers.length > 0) await kill();
  await Promise.all([start(), start()]);
  expect(await owner.get('/sales')).toHaveLength(8);
  await expectAgreement(owner);
});

test('whoever signs in while another server writes to their book for long waits no longer than else', async () => {
  const owner = await signUp();
  const { tenant_id } = await owner.get('/auth/me');
  const signIns = async () => (await owner.get('/audit-logs?entity_type=sign_in')).logs.length;
  const before = await signIns();
  const book = openSqlite(join(folder.businesses, `${tenant_id}.sqlite`));
  // Takes the write lock of the book at once and keeps it through all three sign-ins.
  book.exec('BEGIN IMMEDIATE');
  const waits: number[] = [];
  for (let signedIn = 0; signedIn < 3; signedIn += 1) {
    const begun = performance.now();
    await visitor(owner).post('/auth/login', owner);
    waits.push(performance.now() - begun);
  }
  // Who waits for the book does so each time; a busy machine is no fault.
  expect(Math.min(...waits)).toBeLessThan(4000);
  book.exec('COMMIT');
  book.close();
  // The entries in the log come only after the lock is gone, and none may be missing: three
  // sign-ins make three more.
  await expect.poll(signIns).toBe(before + waits.length);
});

test('after an update, servers that open a book at the same moment take each step once', async () => {
  const owner = await signUp();
  const { tenant_id } = await owner.get('/auth/me');
  // All servers must be gone before the book is set back, so that each opens it anew afterwards.
  while (servers.length > 0) await kill();
  const book = openSqlite(join(folder.businesses, `${tenant_id}.sqlite`));
  // Removes a column and the latest version's row, which makes the book look one step behind.
  book.exec(`ALTER TABLE parties DROP COLUMN payment_terms_days;
    DELETE FROM local_schema_version WHERE version = (SELECT MAX(version) FROM local_schema_version)`);
  book.close();
  await Promise.all([start(), start()]);
  // Both servers get their first request for the book together. Taking the step twice would fail,
  // as SQLite refuses to add a column that is there.
  const answers = await Promise.all(servers.map(() => owner.get('/auth/me')));
  expect(answers).toEqual(servers.map(() => expect.objectContaining({ shop_name: 'Corner shop' })));
});

test('the costs that sales still wait for come also when the server ends that is at work on them', async () => {
  const owner = await signUp();
  const { id: product_id } = await owner.post('/products', { name: 'Chai', negative_stock: 'allow' });
  const item = { product_id, qty: '1', unit_price_minor: 5000 };
  const terms = { customer_id: null, sale_date: '2026-03-10', currency: 'PKR', discount_minor: 0, tax_minor: 0 };
  const sale = () => ['sale', { ...terms, id: randomUUID(), items: [{ ...item, id: randomUUID() }] }] as const;
  // Five batches of 200 sales sell 1000 pieces that were never in stock, so their costs are
  // unknown until goods are bought.
  for (let sold = 0; sold < 5; sold += 1) await device(owner).do(...Array.from({ length: 200 }, sale));
  await owner.post('/purchases', { paid: '0', items: [{ product_id, qty: '3000', unit_cost: '10' }] });
  const told = async () => (await owner.send('GET', '/dashboard')).headers.get('x-costs');
  // The servers are killed while costs are still waiting. This check makes sure that the work
  // wasn't over before.
  expect(await told()).toBe('waiting');
  while (servers.length > 0) await kill();
  await Promise.all([start(), start()]);
  await expect.poll(told).toBe('known');
  // 1000 pieces at 10 each come to 10000.00, so no sale was left out or given its cost twice.
  expect(await balances(owner, '5000')).toEqual(['10000.00']);
  await expectAgreement(owner);
});

test('one server is killed again and again: what was answered is kept, and what is sent again is known', async () => {
  const owner = await signUp();
  const { buyer: customer_id, rice: product_id } = await openShop(owner);
  const goods = { customer_id, items: [{ product_id, qty: '0.01', unit_price: '150' }] };
  const answered = new Map<string, unknown>();
  let isOver = false;
  // Sells until told to stop, with a new key for each sale. The inner loop repeats a sale under
  // the same key until it is answered and doesn't look at isOver, because a sale posted but never
  // answered would be missing from the map and spoil the count.
  const sell = async () => {
    while (!isOver) {
      const key = { 'idempotency-key': randomUUID() };
      for (let isOpen = true; isOpen; ) {
        try {
          answered.set(key['idempotency-key'], await owner.post('/sales', goods, key));
          isOpen = false;
        } catch (error) {
          // The connection broke, or nobody has cleared up after the server yet.
          if (definiteRefusal(error)) throw error;
        }
      }
    }
  };
  const tills = Promise.all([sell(), sell(), sell()]);
  for (let killed = 0; killed < 2; killed += 1) {
    await new Promise((later) => setTimeout(later, 300));
    // One server is killed while its successor starts, so the other one has to carry the sales in
    // between.
    await Promise.all([kill(), start()]);
  }
  isOver = true;
  await tills;
  // More sales than answers would mean that a repeat was posted twice, and fewer that an answered
  // sale was lost.
  expect(await owner.get('/sales')).toHaveLength(answered.size);
  for (const [key, answer] of answered) {
    // The keys are still known after the kills, and each gives back its first answer.
    expect(await owner.post('/sales', goods, { 'idempotency-key': key })).toEqual(answer);
  }
  await expectAgreement(owner);
});
