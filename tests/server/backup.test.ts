/*
 * Takes backups of a business's books through a test server, restores them, and checks what comes
 * back, what is refused and who may ask for it. Most tests take one path: fill the books, note
 * some answers, save a backup, change the books, restore, and compare with what was noted. Files
 * for the refusals are derived from a real backup by two helpers that renew its checksum after a
 * change. Two more helpers widen the comparison, one to the GET addresses and one to the rows in
 * the database file. The server's clock is moved by hand, so the order of steps matters.
 */
import { createHash, randomUUID } from 'node:crypto';
import { readFile, writeFile } from 'node:fs/promises';
import { brotliDecompressSync, gunzipSync, gzipSync } from 'node:zlib';
import { expect } from 'vitest';
import { RESET_CONFIRMATION } from '../../public/shared/reset-confirmation.ts';
import { readFamilies } from '../../server/families.ts';
import { bookTables } from '../../server/ledger/backup/book-tables.ts';
import { openSnapshot, openSqlite } from '../../server/sqlite.ts';
import { openFullShop } from './full-shop.ts';
import { type Answer, type Client, test } from './harness.ts';
import { device, openShop, purchaseOf } from './ledger/device.ts';
import { openUsualShop } from './usual-shop.ts';

/** What people see of a business's books. */
const booksOf = async (client: Client) => ({
  balance: await client.get('/ledger/trial-balance'),
  journal: await client.get('/journal?limit=500'),
  sales: await client.get('/sales'),
  products: await client.get('/products'),
  customers: await client.get('/customers'),
});

/**
 * The extra terms are spread last and so override the defaults: { confirm: false } takes the
 * confirmation away, and reopen_closed_periods with a reason asks for what the defaults don't.
 */
const restore = (client: Client, backup: object, more: object = {}): Promise<Answer> =>
  client.post('/backup/restore', { backup, confirm: true, reopen_closed_periods: false, reason: '', ...more });

/** A file that was written otherwise than the books were, and that nobody has changed since. */
function miswritten({ checksum: _, ...content }: Answer, change: (content: Answer) => void): Answer {
  // The copy has to be deep, as a change works in place on nested rows. Several cases start from
  // one backup, and without the copy a later case would inherit the damage of an earlier one.
  const copy = structuredClone(content);
  change(copy);
  // The digest covers the JSON text of everything but the checksum, in the order of the
  // properties, and is taken after the change. An outdated one would have the file refused as
  // damaged before the check under test is reached. The row count stays as it was, so a row taken
  // away here shows as a gap between count and rows.
  return { ...copy, checksum: createHash('sha256').update(JSON.stringify(copy)).digest('hex') };
}

/** A file that somebody changed and that doesn't show it. */
const forged = (backup: Answer, change: (content: Answer) => void): Answer =>
  miswritten(backup, (content) => {
    // The change has to come before the count: when five accounts are taken away, row_count drops
    // by five as well. What is left to find is then the content itself, not a number that doesn't
    // fit.
    change(content);
    content.row_count = Object.values<Answer>(content.data).reduce((sum, { rows }) => sum + rows.length, 0);
  });

/**
 * Cells are found by the position of their column's name, and the row is changed in place. The
 * column has to exist: an index of -1 would put the value on a property that JSON leaves out, and
 * the file would stay as it was.
 */
const setCell = ({ columns, rows }: Answer, column: string, value: unknown, row = 0) => {
  rows[row][columns.indexOf(column)] = value;
};

// One sale made after the backup is followed all the way: verifying announces its loss, the
// restore removes it, and the device sends it once more.
test('a restore brings back the books as they were, and what came since can be sent again', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK' });
  const { till, sale, rice, buyer } = await openShop(owner);
  const sold = sale('2');
  await till.do(['sale', sold], ['purchase', purchaseOf(rice, '5')]);
  await till.do(['payment', { id: randomUUID(), direction: 'receipt', party_id: buyer, amount_minor: 10_000 }]);
  // The first of two pictures. Verifying must leave the books like the second, taken after the
  // later sale, and the restore must lead back to this one.
  const then = await booksOf(owner);
  const backup = await owner.get('/backup');
  expect(backup).toMatchObject({ row_count: expect.any(Number), currency: 'PKR', checksum: expect.any(String) });
  const text = JSON.stringify(backup);
  for (const secret of [owner.email, 'password', 'token', 'cookie']) expect(text).not.toContain(secret);

  server.pass({ minutes: 1 });
  // The operation is kept in a variable because the very same one is pushed three times: applied
  // before the restore, refused afterwards under the old epoch, and applied again under the new
  // one.
  const later = till.operation('sale', sale('4'));
  await till.push([later]);
  const [{ invoice_no: lastNumber }] = await owner.get('/sales');
  const now = await booksOf(owner);
  // The single later sale accounts for both entries in the warning. The summary speaks of the
  // file, not of the present books, so its row count is that of the backup.
  expect(await owner.post('/backup/verify', backup)).toEqual({
    valid: true,
    problems: [],
    warnings: ['2 posted journal entries of now will be gone.'],
    summary: { rows: backup.row_count, tables: expect.any(Number), created_at: backup.created_at },
  });
  // Verifying goes through the whole file but must not write: the later sale is still there.
  expect(await booksOf(owner)).toEqual(now);

  expect(await restore(owner, backup)).toEqual({ restored_rows: backup.row_count });
  expect(await booksOf(owner)).toEqual(then);

  // Devices notice, and find in the feed what there is now.
  await expect(till.push([later])).rejects.toMatchObject({ status: 409, code: 'DATA_EPOCH_CHANGED' });
  // The restore has moved the books to epoch 1, which a device names in the second argument.
  // Reading from 0 gives it the feed from the start.
  const changes = await device(owner).pull(0, 1);
  // A new device sells as soon as it knows from where, however many accounts there are.
  expect(changes[0]).toMatchObject({ entity_type: 'warehouse' });
  // There were two sales before the restore. The feed must tell of the one in the backup and no
  // longer of the other.
  expect(changes.filter(({ entity_type }) => entity_type === 'sale')).toHaveLength(1);
  // The restored books don't hold this sale, so the note that it was applied must be gone with it.
  // Otherwise the push would pass for a repeat and the sale would be lost.
  expect((await till.push([later], 1)).results).toMatchObject([{ status: 'applied' }]);
  // The sale that was sent again gets a number beyond the one noted before the restore. Counting
  // on from the backup alone would give out a number that a customer may already have on paper.
  const [{ invoice_no: nextNumber }] = await owner.get('/sales');
  expect(nextNumber > lastNumber).toBe(true);
  const { balanced } = await owner.get('/ledger/trial-balance');
  expect(balanced).toBe(true);
});

test('what is in a backup is not posted again by a retry after its restore', async ({ server }) => {
  const owner = await server.signUp();
  // Both posts carry this one key, which is what makes the second a retry and not a second
  // customer of the same name.
  const key = randomUUID();
  const post = () => owner.send('POST', '/customers', { name: 'Bilal' }, { 'idempotency-key': key });
  await post();
  // Between a question and its answer others write, and clocks are set right.
  server.pass({ minutes: -1 });
  // By the server's clock this backup is older than the customer it has to hold. Choosing by time
  // what goes into it would lose the customer, or the knowledge that the key was used, and the
  // retry would post again.
  const backup = await owner.get('/backup');
  await restore(owner, backup);
  await post();
  expect(await owner.get('/customers')).toHaveLength(1);
});

test('a restore that is sent again, for want of an answer, takes nothing away that came since', async ({ server }) => {
  const owner = await server.signUp();
  // This backup holds no customers. If the repeated order ran a second time, the customer added in
  // between would vanish and the list below would be empty.
  const order = { backup: await owner.get('/backup'), confirm: true };
  const key = { 'idempotency-key': randomUUID() };
  const answer = await owner.post('/backup/restore', order, key);
  await owner.post('/customers', { name: 'Bilal' });
  // The same key with the same order must bring the first answer again, word for word, without
  // touching the books.
  expect(await owner.post('/backup/restore', order, key)).toEqual(answer);
  expect(await owner.get('/customers')).toHaveLength(1);
  expect(await owner.get('/backup/progress')).toEqual({ done: null });
});

test('after a restore every address of a business that has used everything answers as before', async ({ server }) => {
  const owner = await server.signUp({ currency: 'PKR', country_code: 'PK', registration_status: 'not_registered' });
  // Maps the root of an address to the id of a record there, so that addresses about one record
  // are asked about one that exists.
  const shop = await openFullShop(owner);
  const then = await answersTo(owner, shop);
  const backup = await owner.get('/backup');
  server.pass({ minutes: 1 });
  // The new customer and the product with opening stock change lists, stock and ledger alike, so a
  // restore that did nothing could not pass the comparison.
  await owner.post('/customers', { name: 'Bilal' });
  await owner.post('/products', { name: 'Tea', purchase_price: '5', selling_price: '9', opening_qty: '7' });
  await restore(owner, backup);
  expect(await answersTo(owner, shop)).toEqual(then);
});

test('what the server keeps of a usual shop comes back with every row and every report', async () => {
  const { server, owner } = await openUsualShop();
  // The path of the business's database file. Its rows are compared directly, which also catches a
  // loss that no address would show.
  const file = await server.bookOf(owner);
  const answers = await answersTo(owner);
  const tables = tablesIn(file);
  // Guards the test itself: equal answers prove little if the reports are empty. More than 15
  // addresses of reports and ledger must answer with over 300 characters each. The dot in the
  // pattern stands for the leading slash.
  expect(
    answers.filter(([address, answer]) => /^.(reports|ledger)/.test(address) && answer.length > 300).length,
  ).toBeGreaterThan(15);
  const { id, row_count } = await owner.post('/cloud-backups', {});
  const [sale] = await owner.get('/sales');
  // A reversal alters what is already in the books, while the new customer adds to them. The
  // restore has to undo both kinds of change.
  await owner.post(`/sales/${sale.id}/reverse`, { with_payments: true });
  await owner.post('/customers', { name: 'Bilal' });
  expect(await restore(owner, await owner.get(`/cloud-backups/${id}`))).toEqual({ restored_rows: row_count });
  expect(tablesIn(file)).toEqual(tables);
  expect(await answersTo(owner)).toEqual(answers);
});

test('kept backups that lack rows are told and not offered, and a whole one takes their place', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale } = await openShop(owner);
  await till.do(['sale', sale('2')]);
  // With daily backups off, too: who keeps some by hand relies on them.
  const other = await server.signUp();
  await other.post('/cloud-backups', {});
  await owner.put('/settings', { auto_backup: '1' });
  server.pass({ days: 1 });
  const historyOf = async (client: Client): Promise<Answer[]> => (await client.get('/backup/history')).backups;
  await expect.poll(() => historyOf(owner)).toHaveLength(1);
  // With the automatic one, the owner now has three kept backups, while the other business has a
  // single manual one. The positions 0, 1 and 2 decide below how each file is spoilt.
  for (let again = 0; again < 2; again += 1) await owner.post('/cloud-backups', {});

  // As releases until January 2027 left them.
  const lines = ({ data }: Answer) => data.journal_lines.rows;
  // One account is taken out while row_count stays, so the file claims one row more than it holds,
  // under a checksum that fits.
  const lackOne = ({ data }: Answer) => data.accounts.rows.pop();
  // A copy of the first line is put in at index 2 and nothing is taken out, so this file holds
  // every row, one of them twice.
  const repeatOne = (content: Answer) => lines(content).splice(2, 0, lines(content)[0]);
  const files = [await server.bookOf(owner), await server.bookOf(other)];
  await server.restart(async () => {
    for (const file of files) {
      const book = openSqlite(file);
      // Ordered by id, so that the position tells the kind of damage: 0 lacks an account, 1
      // repeats a line, and 2 lacks an account and is cut short as well.
      const kept = book.all('SELECT id FROM server_cloud_backups ORDER BY id');
      for (const [at, { id }] of kept.entries()) {
        // The kept file lies beside the book: for a book named x.sqlite, the backup with id 7 is
        // x.backup-7.
        const path = file.replace(/sqlite$/, `backup-${id}`);
        const backup = JSON.parse(gunzipSync(await readFile(path)).toString());
        const packed = gzipSync(JSON.stringify(miswritten(backup, at === 1 ? repeatOne : lackOne)));
        // Without its last 100 bytes a gzip stream has no proper end and can't be unpacked, so
        // this file fails before its rows can be counted.
        await writeFile(path, at === 2 ? packed.subarray(0, -100) : packed);
      }
      // Clears the verdict on each kept backup, so that the server has to judge the files anew
      // after its restart.
      book.run('UPDATE server_cloud_backups SET is_whole = NULL');
      book.close();
    }
  });
  const statesOf = async (client: Client) =>
    (await historyOf(client)).map(({ origin, is_whole }) => [origin, is_whole]);
  await expect
    .poll(() => statesOf(other))
    .toEqual([
      ['automatic', true],
      ['manual', false],
    ]);
  // A row that stands there twice does no harm.
  await expect
    .poll(() => statesOf(owner))
    .toEqual([
      ['automatic', true],
      ['manual', false],
      ['manual', true],
      ['automatic', false],
    ]);
  // The history runs from newest to oldest, the reverse of the order in which the files were
  // spoilt.
  const [newest, damaged, repeated, lacking] = await historyOf(owner);
  const { backups } = await owner.get('/cloud-backups');
  expect(backups.map(({ expired }: Answer) => expired)).toEqual([false, true, false, true]);
  for (const { id } of [damaged, lacking]) {
    await expect(owner.get(`/cloud-backups/${id}`)).rejects.toMatchObject({ status: 409, code: 'BACKUP_INCOMPLETE' });
  }
  const then = await booksOf(owner);
  // More than a day has passed since the sign-up, so the restores go through a new sign-in of the
  // same owner. The older client still serves for reading.
  const proved = await server.signIn(owner);
  for (const { id, row_count } of [newest, repeated]) {
    expect(await restore(proved, await owner.get(`/cloud-backups/${id}`))).toEqual({ restored_rows: row_count });
    expect(await booksOf(owner)).toEqual(then);
  }
});

/** What every address answers. Those about one record are asked about that of `shop`. */
async function answersTo(owner: Client, shop: Readonly<Record<string, string>> = {}): Promise<[string, string][]> {
  // The addresses come from the server's own route families, so a new GET route is compared
  // without a change here. The first placeholder gives way to an id: /sales/:id becomes /sales/7
  // if shop has 7 under /sales, and /sales/none otherwise. Reports are asked twice, bare and with
  // a fixed span.
  const addresses = (await readFamilies())
    .flatMap((family) => family.default)
    .filter(({ method, path }) => method === 'GET' && !SPEAKS_OF_NOW.test(path))
    .map(({ path }) => path.replace(/^(.+?)\/:\w+/, (_, root) => `${root}/${shop[root] ?? 'none'}`))
    .flatMap((path) => (path.startsWith('/reports/') ? [path, path + SPAN] : [path]));
  const told: [string, string][] = [];
  // Asked one after another and kept as raw text, so two runs can be compared position by
  // position, and even a change in formatting counts.
  for (const address of addresses) told.push([address, await (await owner.send('GET', address)).text()]);
  return told;
}

/**
 * Fixed days keep this half of the report answers independent of the server's clock. One query
 * serves all reports, whichever of its terms a report reads.
 */
const SPAN = '?from=2026-01-01&to=2026-03-31&as_of=2026-03-31&g=month&days=30';

/** The rows of each table that a backup holds, and their digest, but for what devices are told anew. */
function tablesIn(file: string): Record<string, string> {
  const book = openSnapshot(file);
  const digestOf = (table: string) => {
    // The sequence number is dropped before the digest, because a restore tells devices of the
    // rows anew and numbers them again.
    const rows = book.all(`SELECT * FROM ${table}`).map(({ server_seq: _, ...row }) => JSON.stringify(row));
    // Rows are sorted as text, so their order in the table doesn't matter. The count in front lets
    // a failed comparison show at once whether rows are missing or merely differ.
    return `${rows.length} ${createHash('sha256').update(rows.sort().join()).digest('hex')}`;
  };
  const tables = bookTables(book).filter((table) => !['server_ledger', 'payment_allocation_history'].includes(table));
  const digests = tables.map((table) => [table, digestOf(table)]);
  book.close();
  return Object.fromEntries(digests);
}

/** Who did what, how devices stand, and when the answer was made. */
const SPEAKS_OF_NOW =
  /^\/(auth|audit-logs|backup|cloud-backups|offline-stock-policy|sync)\b|daily-briefing|expense-breakdown/;

test('a backup that can not be right is named and changes nothing', async ({ server }) => {
  const owner = await server.signUp();
  const { till, sale } = await openShop(owner);
  await till.do(['sale', sale('2')]);
  const backup = await owner.get('/backup');
  const other = await server.signUp();
  // Sold after the backup was taken, so the books differ from the file. A refused restore that had
  // still written something would show in the comparison at the end.
  await till.do(['sale', sale('1')]);
  const before = await booksOf(owner);

  // A table without columns but with one empty row. It adds 1 to the row count and leaves the
  // table's name as the thing to be refused.
  const noCells = { columns: [], rows: [[]] };
  // Each file is wrong in one way and must yield exactly one problem. Most are forged, so that
  // checksum and count fit and the named check is reached. The one with a new created_at keeps its
  // old checksum and is caught by that. The miswritten one swaps the second journal line for a
  // copy of the first: the count still fits, but a line is lost.
  const cases: [problem: RegExp, file: unknown][] = [
    [/not a backup/, { tenant_id: backup.tenant_id }],
    [/not a backup/, { ...backup, data: { sales: {} } }],
    [/changed or damaged/, { ...backup, created_at: '2020-01-01T00:00:00.000Z' }],
    [
      /release that saved it left them out/,
      miswritten(backup, ({ data }) => data.journal_lines.rows.splice(1, 1, data.journal_lines.rows[0])),
    ],
    [/another business/, await other.get('/backup')],
    [/another business/, forged(backup, ({ data }) => setCell(data.parties, 'tenant_id', randomUUID()))],
    [/newer release/, forged(backup, (content) => content.steps.push('2030-01-01 later'))],
    [/doesn't know/, forged(backup, ({ data }) => Object.assign(data, { server_policy: data.sales }))],
    [/doesn't know/, forged(backup, ({ data }) => Object.assign(data.sales.columns, ['id) SELECT 1; --']))],
    [/doesn't know/, forged(backup, ({ data }) => Object.assign(data, { "accounts (id) VALUES ('x') --": noCells }))],
    [/does not balance/, forged(backup, ({ data }) => setCell(data.journal_lines, 'debit_minor', '1'))],
    [/missing/, forged(backup, ({ data }) => data.accounts.rows.splice(0, 5))],
    [/contradict/, forged(backup, ({ data }) => data.sales.rows.push(data.sales.rows[0]))],
  ];
  for (const [problem, file] of cases) {
    // Verifying answers normally and lists the problem, whereas the restore of the same file is
    // refused with 422.
    const answer = await owner.post('/backup/verify', file);
    expect(answer, String(problem)).toEqual({
      valid: false,
      problems: [expect.stringMatching(problem)],
      warnings: [],
      summary: null,
    });
    await expect(restore(owner, file as object)).rejects.toMatchObject({ status: 422, code: 'BACKUP_INVALID' });
  }
  // It passes every check and fails while devices are being told of it.
  const late = forged(backup, ({ data }) => setCell(data.parties, 'field_hlc', 'no JSON'));
  // The failure comes when rows have already been replaced, so the comparison that follows shows
  // that the whole restore is undone, not just stopped.
  await expect(restore(owner, late)).rejects.toMatchObject({ status: 500 });
  expect(await booksOf(owner)).toEqual(before);
  // The guards of the book are back, too.
  await till.do(['sale', sale('1')]);
});

// Taken by a release of December 2026 from a business that had used everything once.
test('a backup of an earlier release is brought up to date', async ({ server }) => {
  const owner = await server.signUp({ country_code: 'PK' });
  const { tenant_id } = await owner.get('/backup');
  const packed = await readFile(new URL('backup-of-december.json.br', import.meta.url));
  const text = brotliDecompressSync(packed).toString();
  // The id of the old business is replaced in the raw text, which reaches each table at once. With
  // a foreign id left in it, the file would be refused as that of another business.
  const older = JSON.parse(text.replaceAll(JSON.parse(text).tenant_id, tenant_id));
  // Its own business had taken this step, which made an index; new ones don't know it.
  const isKnown = (step: string) => step !== '2026-12-27 journal by day';
  // A step that the server doesn't know marks a file as one of a newer release, so it is filtered
  // out. That changes the content, hence the renewed checksum.
  await restore(
    owner,
    forged(older, (content) => Object.assign(content, { steps: content.steps.filter(isKnown) })),
  );

  // Each balance is debit less credit, so credit balances are negative: 2000 stands at -1220. The
  // listed figures add up to zero, with 15,148.75 on either side.
  const { rows } = await owner.get('/ledger/trial-balance');
  expect(
    rows.map(({ code, net_debit, net_credit }: Answer) => `${code} ${Number(net_debit) - Number(net_credit)}`),
  ).toEqual([
    '1000 -664.5',
    '1011 490',
    '1100 652.05',
    '1150 200',
    '1200 12870',
    '1300 0',
    '2000 -1220',
    '2150 -15',
    '2170 -40',
    '3000 -10.5',
    '3900 -12362.5',
    '4000 -836.25',
    '4100 161.7',
    '5000 450',
    '5100 100',
    '6900 225',
  ]);
  expect(await owner.get('/customers')).toMatchObject([
    { name: 'Ayesha', balance: '297.05' },
    { name: 'Ayesha Traders', balance: '300.00' },
  ]);
  const [rice, sack] = await owner.get('/products');
  expect([rice.stock_qty, sack.stock_qty]).toEqual(['106', '23']);

  // Work goes on in it.
  const [{ id: place }] = await owner.get('/locations');
  // Six of the 106 in stock are sold, which leaves the 100 expected below.
  const items = [{ product_id: rice.id, qty: '6', unit_price: '150' }];
  await owner.post('/sales', { id: randomUUID(), warehouse_id: place, payment_method: 'cash', items });
  expect((await owner.get('/products'))[0].stock_qty).toBe('100');
  const { name, opening } = await owner.get(`/products/${rice.id}`);
  // Quantities come as text, so the opening one is made a number before 5 is added. Changing
  // quantity and cost together revalues the stock, and the inventory report must still agree with
  // the ledger to the penny.
  const corrected = { opening_qty: String(Number(opening.qty) + 5), opening_cost: '17' };
  await owner.put(`/products/${rice.id}`, { name, ...corrected, keeps_count: false });
  expect((await owner.get('/reports/inventory')).reconciliation.difference).toBe('0.00');
});

test('only who may reopen a period restores books in which it was open', async ({ server }) => {
  const owner = await server.signUp();
  const accountant = await server.hire(owner, 'accountant');
  const cashier = await server.hire(owner, 'cashier');
  const [year] = await owner.get('/fiscal-periods');
  // Taken by the accountant while the year is open. The same person may save this backup but not
  // restore it once the year is closed.
  const backup = await accountant.get('/backup');
  await owner.post(`/fiscal-periods/${year.id}/close`, {});
  const { warnings } = await owner.post('/backup/verify', backup);
  expect(warnings).toEqual([`Closed since, and open again after the restore: ${year.name}.`]);

  const reopen = { reopen_closed_periods: true, reason: 'The import went wrong' };
  await expect(cashier.get('/backup')).rejects.toMatchObject({ status: 403 });
  await expect(restore(cashier, backup, reopen)).rejects.toMatchObject({ status: 403 });
  await expect(restore(accountant, backup, reopen)).rejects.toMatchObject({ status: 403, code: 'FORBIDDEN' });
  await expect(restore(owner, backup)).rejects.toMatchObject({ status: 409, code: 'PERIOD_CLOSED' });
  // A reason of blanks counts as none.
  await expect(restore(owner, backup, { ...reopen, reason: ' ' })).rejects.toMatchObject({ code: 'REASON_REQUIRED' });
  // The order doesn't ask to reopen the year either, yet the answer is about the confirmation:
  // that is checked before the closed period.
  await expect(restore(owner, backup, { confirm: false })).rejects.toMatchObject({ code: 'CONFIRMATION_REQUIRED' });
  await restore(owner, backup, reopen);
  expect(await owner.get('/fiscal-periods')).toMatchObject([{ id: year.id, status: 'open' }]);
  // The reason has to be found after the restore, so the trail must not be set back along with the
  // books.
  const trail = await owner.get('/audit-logs?entity_type=backup');
  expect(JSON.stringify(trail)).toContain('The import went wrong');
});

test('only the owner clears the books, and the accounts stay', async ({ server }) => {
  const owner = await server.signUp();
  const accountant = await server.hire(owner, 'accountant');
  const { till, sale } = await openShop(owner);
  await till.do(['sale', sale('2')]);
  await till.do([
    'account',
    { id: randomUUID(), code: '5900', name: 'Rent', type: 'Expense', sub_classification: 'Shop' },
  ]);
  // Ids are noted along with codes: the accounts must stay the same records, not be made again
  // under the same codes.
  const accounts = (await owner.get('/accounts')).map(({ id, code }: Answer) => [id, code]);

  await expect(accountant.post('/tenant/reset', { confirm: RESET_CONFIRMATION })).rejects.toMatchObject({
    status: 403,
  });
  await expect(owner.post('/tenant/reset', { confirm: 'yes' })).rejects.toMatchObject({
    code: 'CONFIRMATION_REQUIRED',
  });
  // An hour after signing in, the right words no longer suffice and a new proof of identity is
  // wanted. Setting the clock back makes the same sign-in recent enough again.
  server.pass({ hours: 1 });
  const proof = owner.post('/tenant/reset', { confirm: RESET_CONFIRMATION });
  await expect(proof).rejects.toMatchObject({ code: 'STEP_UP_REQUIRED' });
  server.pass({ hours: -1 });
  const answer = await owner.post('/tenant/reset', { confirm: RESET_CONFIRMATION });
  expect(answer).toEqual({ data_epoch: 1, rows_removed: expect.any(Number) });
  expect(answer.rows_removed).toBeGreaterThan(10);

  const { balance, ...lists } = await booksOf(owner);
  expect(balance).toMatchObject({ balanced: true, rows: [] });
  for (const list of Object.values(lists)) expect(list).toEqual([]);
  expect((await owner.get('/accounts')).map(({ id, code }: Answer) => [id, code])).toEqual(accounts);
  // A device that starts from 0 in the new epoch must be told of the accounts that stayed, the
  // business's own one included.
  const told = (await device(owner).pull(0, 1)).map(({ payload }) => payload);
  expect(told).toContainEqual(expect.objectContaining({ code: '5900', sub_classification: 'Shop' }));
  // A shop can begin again at once.
  const { till: next, sale: first } = await openShopAgain(owner);
  expect((await next.push([next.operation('sale', first('1'))], 1)).results).toMatchObject([{ status: 'applied' }]);
});

/**
 * Does by hand what a device must do after a reset: it pushes under epoch 1. The product goes
 * before the purchase that names it, and the five bought give the first sale something to sell.
 * Prices are in minor units, so 15_000 is 150.00.
 */
async function openShopAgain(owner: Client) {
  const next = device(owner);
  const rice = randomUUID();
  const product = { id: rice, sku: 'RICE', name: 'Rice', selling_price_minor: 15_000, cost_price_minor: 10_000 };
  await next.push([next.operation('product', product), next.operation('purchase', purchaseOf(rice, '5'))], 1);
  // Fresh ids on each call make each result a sale of its own, not a repeat of the one before.
  const sale = (qty: string) => ({
    id: randomUUID(),
    customer_id: null,
    sale_date: '2026-03-10',
    currency: 'PKR',
    items: [{ id: randomUUID(), product_id: rice, qty, unit_price_minor: 15_000 }],
  });
  return { till: next, sale };
}
