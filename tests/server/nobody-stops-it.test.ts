/*
 * Gives the server, and the readers that also work without it, input that is broken, endless or
 * very large, and expects an answer or a plain refusal in good time. Where a route would not
 * produce the state a test needs, the test opens the business's SQLite book and writes the rows
 * itself, then asks through the routes as usual. The first test does this during a restart,
 * because a migration has to run over the changed rows; the others write while the server is up.
 */
import { expect } from 'vitest';
import { readEntry } from '../../public/shared/instructions/read-entry.ts';
import { readInstruction } from '../../public/shared/instructions/read-instruction.ts';
import { readStatementFile } from '../../server/ledger/banking/statement-file.ts';
import { soundsLike } from '../../server/ledger/instructions/urdu-names.ts';
import { openSqlite } from '../../server/sqlite.ts';
import { type Client, test } from './harness.ts';

/** What one business enters must leave the server to all others. Here its end is the end of the test's own process. */

test('half an emoji can be searched, also where an earlier release kept it', async ({ server }) => {
  const owner = await server.signUp();
  const path = await server.bookOf(owner);
  // A high surrogate without its partner: valid in a JavaScript string, but not a whole character,
  // so it can't be encoded as UTF-8.
  const half = 'Tea \ud83d';
  await owner.post('/modules/enable', { modules: ['workshop'] });
  const { id: customer_id } = await owner.post('/customers', { name: 'Bilal' });
  const { id: service_id } = await owner.post('/services', { name: 'Haircut', price: '500' });
  await owner.post('/expenses', { amount: '5', payment_method: 'cash', description: half });
  await owner.post('/jobs', { title: half, customer_id, lines: [{ service_id, quantity: '1', unit_price: '500' }] });
  const find = async (client: Client) => {
    for (const list of ['/expenses', '/jobs']) {
      // JSON.stringify leaves U+FFFD as it is but writes a lone surrogate as an escape, so this
      // would fail if the half sign came back unreplaced.
      expect(JSON.stringify(await client.get(`${list}?q=tea`)), list).toContain('Tea \ufffd');
    }
    expect((await client.get('/search?q=tea')).results).toHaveLength(2);
  };
  await find(owner);

  await server.restart(async () => {
    const book = openSqlite(path);
    // The doubled backslashes reach SQL as the six-character JSON escape, not as the sign itself,
    // so the stored text again holds the half emoji. Deleting the migration's row makes it run
    // again when the server starts.
    book.exec(`UPDATE server_document_details SET details = replace(details, '\\ufffd', '\\ud83d');
      UPDATE server_documents SET content = replace(content, '\\ufffd', '\\ud83d');
      DELETE FROM server_migrations WHERE id = '2026-12-29 whole signs in documents'`);
    // Proves that the replacement above really hit a row; otherwise the search after the restart
    // would pass without testing anything.
    expect(book.get("SELECT COUNT(*) AS halves FROM server_documents WHERE content LIKE '%\\ud83d%'")).toEqual({
      halves: 1,
    });
    book.close();
  });
  await find(await server.signIn(owner));
});

test('a leave without an end is refused, and one that an earlier release took holds up no wages', async ({
  server,
}) => {
  const owner = await server.signUp();
  await owner.post('/modules/enable', { modules: ['payroll'] });
  const { id: employee_id } = await owner.post('/employees', {
    employee_no: 'E1',
    name: 'Bilal',
    hire_date: '2025-01-01',
  });
  const pay = { pay_basis: 'calendar_period', base_salary_minor: '2800000' };
  await owner.post(`/employees/${employee_id}/compensation`, { effective_from: '2025-01-01', currency: 'PKR', ...pay });
  const unpaid = { code: 'UL', name: 'Unpaid leave', annual_days: '10', paid: false };
  const { id: leave_type_id } = await owner.post('/leave/types', unpaid);
  const off = { employee_id, leave_type_id, start_date: '2026-02-10', days: '19' };
  const endless = owner.post('/leave', { ...off, end_date: '9999-12-31' });
  await expect(endless).rejects.toMatchObject({ code: 'LEAVE_TOO_LONG' });

  // From 10 to 28 February is 19 days, both ends included.
  const { id } = await owner.post('/leave', { ...off, end_date: '2026-02-28' });
  await owner.post(`/leave/${id}/approve`, {});
  const book = openSqlite(await server.bookOf(owner));
  // Puts the approved leave into the state that the route has just refused to take.
  book.run("UPDATE leave_requests SET end_date = '9999-12-31', days_scaled = 300000000");
  book.close();
  const { revision: expected_revision } = await owner.get('/payroll/tax-rules/review');
  const nothing = { brackets: [{ threshold_minor: '0', rate_bps: 0, fixed_minor: '0' }], effective_to: null };
  const since = { jurisdiction: 'default', tax_year: 2026, effective_from: '2026-01-01' };
  await owner.put('/payroll/tax-rules', { expected_revision, ...since, ...nothing });
  const window = { period_start: '2026-02-01', period_end: '2026-02-28', payment_date: '2026-02-28' };
  const run = await owner.post('/payroll/runs/calculate', { period_window: window });
  // February has 28 days, so 2,800,000 is 100,000 a day. Only the leave's days inside the period
  // are taken off, 19 of them, and 9 × 100,000 = 900,000 remains.
  expect(run).toMatchObject({ gross_minor: '900000' });
});

test('forty words that a sentence may end or begin with are read at once, also in a page without a connection', () => {
  const words = 'gaya gayi kardo naya dikhain dikhao nuqsan kitna hai ka';
  const day = { today: '2026-03-10', currency: 'PKR' };
  const begun = performance.now();
  for (const word of words.split(' ')) {
    // The x at the end keeps the run of words from closing the sentence. A pattern that can divide
    // such a run in many ways would try them all before giving up, and each further word would
    // multiply the work.
    const said = `${`${word} `.repeat(40)}x`;
    for (const text of [said, `add ${said}`, `bilal ka khata ${said}`]) readInstruction(text, day);
    readEntry(said, null, 'PKR');
  }
  // The same trap for the comparison of names: 30 equal letters against 24 equal ones, with a last
  // letter that spoils the match.
  expect(soundsLike('ع'.repeat(30))(`${'a'.repeat(24)}x`)).toBe(false);
  // One limit for everything above: ten words, each read in three sentences and one entry, and the
  // name.
  expect(performance.now() - begun).toBeLessThan(10_000);
});

test('however many long lists come at once, each is answered in its turn', async ({ server }) => {
  const owner = await server.signUp();
  const list = { rows: [], note: 'x'.repeat(300_000) };
  // Some 6 MB in all, sent without waiting for one another. The lists have no rows, so only their
  // size is work, and the statuses may collapse to nothing but 200.
  const answers = await Promise.all(Array.from({ length: 20 }, () => owner.send('POST', '/import/customers', list)));
  expect(new Set(answers.map(({ status }) => status))).toEqual(new Set([200]));
});

test('of hundreds of requests that one session sends at once, all are answered', async ({ server }) => {
  const owner = await server.signUp();
  // Even numbers write a customer and odd ones read the session, so 300 writes and 300 reads are
  // mixed. Promise.all rejects at the first failure, so reaching the count means that none failed.
  const ask = (at: number) => (at % 2 ? owner.get('/auth/me') : owner.post('/customers', { name: `Customer ${at}` }));
  expect(await Promise.all(Array.from({ length: 600 }, (_, at) => ask(at)))).toHaveLength(600);
});

// The first content is four million characters, nearly all opening brackets. The second has a
// heading of 30,002 columns over a million short rows; filling each row up to that width would
// make some 30 billion cells. No clock is read here, so slowness shows only through the runner's
// own time limit.
test.each([
  ['brackets that never close', 'Date('.padEnd(4e6, '(')],
  ['thousands of columns and rows', `${'a,'.repeat(3e4)}Date,Amount\n${'1,\n'.repeat(1e6)}`],
])('a bank statement with %s is soon refused', async (_what, content) => {
  const terms = { dateFormat: 'YYYY-MM-DD', decimalSeparator: '.', currency: 'PKR' } as const;
  expect(() => readStatementFile(content, terms)).toThrow('The columns of this statement could not be told.');
});

test('books that were restored with a circle of accounts, or entries due since the year 1, keep nobody waiting', async ({
  server,
}) => {
  const owner = await server.signUp();
  const account = (code: string) => owner.post('/accounts', { code, name: `Costs ${code}`, type: 'Expense' });
  const [one, other, free] = [await account('6701'), await account('6702'), await account('6703')];
  await owner.post('/modules/enable', { modules: ['advanced-accounting'] });
  const terms = { title: 'Rent', frequency: 'Weekly', amount: '1', next_run_date: '2026-03-10' };
  await owner.post('/recurring', { ...terms, debit_account_id: one.id, credit_account_id: other.id });
  const book = openSqlite(await server.bookOf(owner));
  // Each of the two accounts becomes the parent of the other, so a walk up the parents from either
  // one comes back to where it began.
  book.run('UPDATE accounts SET parent_id = ? WHERE id = ?', [one.id, other.id]);
  book.run('UPDATE accounts SET parent_id = ? WHERE id = ?', [other.id, one.id]);
  // Weekly from the year 1 to 2026 is more than 105,000 entries due.
  book.run("UPDATE server_recurring SET next_run_date = '0001-01-05'");
  book.close();

  // Finding out whether the new parent lies below the moved account means following the circle,
  // and that has to end.
  const moved = await owner.put(`/accounts/${free.id}`, { ...free, parent_id: one.id });
  expect(moved).toMatchObject({ parent_id: one.id });
  // Reading the list also carries out what is due, and one reading stops at 500.
  expect((await owner.get('/recurring')).executed).toHaveLength(500);
});

test('entries typed into 1,900 different years, or the year 0, keep nobody waiting for the fiscal years', async ({
  server,
}) => {
  const owner = await server.signUp();
  const spend = (expense_date: string) =>
    owner.post('/expenses', { amount: '5', payment_method: 'cash', description: 'Tea', expense_date });
  await spend('0000-05-05');
  await spend('2026-03-01');
  const book = openSqlite(await server.bookOf(owner));
  // The columns are read from the table itself, so the copies below are complete whatever columns
  // it has. Only the id and the date are replaced; the rest comes from the entry of 1 March.
  const columns = book.all("SELECT name FROM pragma_table_info('journal_entries')").map(({ name }) => String(name));
  // The year is padded to four digits, so 100 becomes 0100-05-05 and the dates still sort as text.
  const own: Record<string, string> = { id: "'y' || year", entry_date: "printf('%04d-05-05', year)" };
  const values = columns.map((name) => own[name] ?? `e.${name}`);
  book.exec(`WITH RECURSIVE years (year) AS (VALUES (100) UNION ALL SELECT year + 1 FROM years WHERE year < 1999)
    INSERT INTO journal_entries (${columns}) SELECT ${values} FROM years, journal_entries e WHERE e.entry_date = '2026-03-01'`);
  book.close();
  // The years 100 to 1999 are 1,900, and 2026 makes 1,901. The entry in the year 0 is kept but
  // adds no fiscal year.
  expect(await owner.get('/fiscal-periods')).toHaveLength(1901);
});
