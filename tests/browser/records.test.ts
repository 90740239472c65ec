/*
 * Tests the building blocks of the screens, a register with a search and a dialog with choices, on
 * small pages put together inside the browser. The answers of the API are made up here, so a test
 * can delay them, let them fail or count them. Variables of the test hold that state, and the
 * handlers read it at each request. The page code runs in the browser and reaches the test through
 * routes, an exposed function or the promise it returns.
 */
import { expect } from 'vitest';
import { test } from './harness.ts';
import { openScreen } from './screen-kit.ts';

test('a list shows the newest search, tries again after a failure and keeps the focus on its record', async ({
  shop,
}) => {
  shop.expectError(/status of 500/);
  const page = await openScreen(shop, '');
  let customers = ['Aslam', 'Bilal', 'Bushra'];
  let fails = false;
  // Holds the release of the waiting search. It does nothing until a request for B has come in.
  let answerLate = () => {};
  await page.route('**/api/customers?*', async (route) => {
    const q = new URL(route.request().url()).searchParams.get('q') ?? '';
    // Only the search for exactly B is held back. The failure and the rows are worked out after
    // the wait, from the state at that time.
    if (q === 'B') await new Promise<void>((resolve) => (answerLate = resolve));
    if (fails) return route.fulfill({ status: 500, json: { error: 'The book is closed.', code: 'BOOK_CLOSED' } });
    const rows = customers.filter((name) => name.startsWith(q)).map((name) => ({ id: name, name }));
    await route.fulfill({ json: rows });
  });
  // Gives the page a way to change the list that the routes answer from, so the reload after
  // archiving no longer finds the name.
  await page.exposeFunction('archive', (name: string) => {
    customers = customers.filter((one) => one !== name);
  });

  await page.evaluate(async () => {
    const {
      definePage,
      filterBar,
      openRegister,
      recordTable,
      rowAction,
      rowActions,
      searchField,
      unavailable,
      watchFilters,
    } = kit;
    const table = recordTable<{ id: string; name: string }>('Customers', [
      { title: 'Name', cell: ({ name }) => name },
      { title: 'Actions', cell: () => rowActions(rowAction('open', 'Open'), rowAction('archive', 'Archive')) },
    ]);
    const customersPage = definePage(async (page) => {
      page.root.innerHTML = `${filterBar(searchField('Search customers', 'Name'))}<section class="card"></section>`;
      const [toolbar, place] = ['form', 'section'].map((part) => page.root.querySelector<HTMLFormElement>(part));
      if (!toolbar || !place) return;
      // The register and the filters refer to each other. Reading uses the filters, which are
      // declared further down, so nothing may be loaded before they exist; the first load
      // therefore comes last.
      const list = openRegister(page, place, {
        read: async () => ({ rows: (await page.get(`/customers?q=${filters().q}`)) as { id: string; name: string }[] }),
        draw: table.draw,
        empty: () => ({ icon: 'users', title: 'Nobody' }),
        failure: unavailable('users', 'Customers unavailable'),
        actions: {
          async archive({ id }) {
            await (globalThis as unknown as { archive(id: string): Promise<void> }).archive(id);
            await list.reload();
          },
        },
      });
      const filters = watchFilters(toolbar, list.load);
      await list.load();
    });
    const view = document.getElementById('view');
    if (view) await customersPage(view, new URLSearchParams());
  });
  const names = () => page.locator('tbody th').allInnerTexts();
  const search = page.getByRole('searchbox');
  // The record of the row that holds the focus, or undefined when the focus is outside the rows.
  const focused = () => page.evaluate(() => document.activeElement?.closest('tr')?.dataset.record);

  // Pressed by keyboard, as the focus is the point: its row disappears, and it has to move on to
  // the next record, from Bilal to Bushra.
  await page.getByRole('row', { name: 'Bilal' }).getByRole('button', { name: 'Archive' }).press('Enter');
  await expect.poll(names).toEqual(['Aslam', 'Bushra']);
  expect(await focused()).toBe('Bushra');

  // The wait is set up before typing, or the request could slip by unseen.
  const older = page.waitForRequest(/q=B$/);
  await search.pressSequentially('B');
  await older;
  await page.locator('.skeleton').first().waitFor();
  await search.fill('As');
  await expect.poll(names).toEqual(['Aslam']);
  // The old answer is let go only after the newer one is on the screen. Its body must have arrived
  // in full before the names are read again, or the check would prove nothing.
  const late = page.waitForResponse(/q=B$/);
  answerLate();
  await (await late).finished();
  expect(await names()).toEqual(['Aslam']);

  fails = true;
  await search.fill('');
  await page.getByRole('alert').getByText('The book is closed.').waitFor();
  // Old rows must not stay under the error, where they could be taken for the current list.
  expect(await names()).toEqual([]);
  fails = false;
  await page.getByRole('button', { name: 'Retry' }).press('Enter');
  await expect.poll(names).toEqual(['Aslam', 'Bushra']);
  // The Retry button goes away with the error, so the focus has to land on the region of the list
  // instead of getting lost.
  expect(await page.getByRole('region', { name: 'Customers' }).evaluate((it) => it === document.activeElement)).toBe(
    true,
  );
});

test('what a record holds survives a save unchanged, also when nobody may choose it any more', async ({ shop }) => {
  const page = await openScreen(shop, '');
  const rent = { id: 'rent', code: '6000', name: 'Rent', active: 1 };
  // No longer active, but still held by the record. The tags in the name have to show up as plain
  // text and not as bold type.
  const accounts = [rent, { id: 'old', code: '6100', name: 'Old <b>van</b>', active: 0 }];
  let reads = 0;
  await page.route('**/api/accounts', (route) => {
    reads += 1;
    return route.fulfill({ json: accounts });
  });
  await page.route('**/api/customers', (route) => route.fulfill({ json: [{ id: 'aslam', name: 'Aslam' }] }));

  // Not awaited here: the promise is fulfilled by the second save, which is clicked further down.
  // Awaiting it at once would wait for ever.
  const saved = page.evaluate(async () => {
    const { choicesOf, definePage, openRecordDialog, recordChoice } = kit;
    return new Promise<unknown>((resolve, reject) => {
      const expensePage = definePage(async (place) => {
        // Asked for twice at the same moment, and the count at the end must still be one request.
        const [heads, again] = await Promise.all([choicesOf(place, 'accounts'), choicesOf(place, 'accounts')]);
        const customers = await choicesOf(place, 'customers');
        let tries = 0;
        openRecordDialog(place.dialog(), {
          isNew: false,
          title: 'Expense',
          submit: 'Save',
          fields: `${recordChoice('account', 'Account', heads, { none: 'Choose an account', saved: { id: 'old' } })}
            ${recordChoice('second', 'Second account', again, { none: 'Choose an account' })}
            ${recordChoice('customer', 'Customer', customers, { none: 'Nobody', saved: { id: 'gone', name: 'Bilal' } })}`,
          bodyOf: (typed) => Object.fromEntries(typed),
          async save(body) {
            // The first save fails and the second hands over what it was given, so the body shows
            // whether the choices outlived the error.
            tries += 1;
            if (tries === 1) throw new Error('The books were closed meanwhile.');
            resolve(body);
          },
          saved: 'Saved',
          changed: () => {},
        });
      });
      const view = document.getElementById('view');
      // Without this, an error while the page is built would leave the promise open, and the test
      // would end in a timeout that explains nothing.
      if (view) expensePage(view, new URLSearchParams()).catch(reject);
    });
  });
  const dialog = page.getByRole('dialog', { name: 'Expense' });
  const chosen = () => dialog.locator('select :checked').allInnerTexts();
  await expect
    .poll(chosen)
    .toEqual(['Old <b>van</b> (no longer offered)', 'Choose an account', 'Bilal (no longer offered)']);
  // The second choice holds no saved account, so the inactive one isn't offered there at all.
  expect(await dialog.getByLabel('Second account').locator('option').allInnerTexts()).toEqual([
    'Choose an account',
    'Rent',
  ]);
  await dialog.getByRole('button', { name: 'Save' }).click();
  await dialog.getByRole('alert').getByText('The books were closed meanwhile.').waitFor();
  await dialog.getByRole('button', { name: 'Save' }).click();
  // The account and the customer keep their ids, though neither is on offer any more. Where
  // nothing was chosen, the value is an empty string.
  expect(await saved).toEqual({ account: 'old', second: '', customer: 'gone' });
  await dialog.waitFor({ state: 'detached' });
  // Counted after the dialog has closed, so a repeated reading of the accounts on saving would be
  // noticed too.
  expect(reads).toBe(1);
});
