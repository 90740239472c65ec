// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installSearch } from '../../../../public/modules/offline-app/frame/search.ts';
import type { SearchNavigationOptions } from '../../../../public/shared/search-navigation.ts';
import { closePages, openPages } from '../pages.ts';

afterEach(closePages);

/** The shell as the search's navigation finds it, with some of the server's screens. */
async function openSearch() {
  // Filled when the search installs its navigation. Through these options the tests call what the
  // shell offers it, such as home and show.
  let lent: SearchNavigationOptions | undefined;
  const navigation = {
    open: vi.fn(),
    back: vi.fn(),
    navigate: vi.fn(),
    backPage: vi.fn(() => false),
    restoreInitial: vi.fn(),
    hasInitial: vi.fn(() => false),
  };
  const installSearchNavigation = (options: SearchNavigationOptions) => {
    lent = options;
    // The same object is returned and put on the global, so calls that take either way are counted
    // together.
    vi.stubGlobal('DodevaVearchNavigation', navigation);
    return navigation;
  };
  const screen = async (body: HTMLElement, params: URLSearchParams) => void body.append(`drawn with ${params}`);
  vi.stubGlobal('ZarlenModules', { routes: { '/ledger': screen, '/customers': screen } });
  vi.stubGlobal('visualViewport', null);
  const pages = openPages({ more: [installSearch, () => ({ installSearchNavigation })] });
  // Installing finishes some time after openPages. The rejection makes waitFor try again until the
  // options are there.
  const options = await vi.waitFor(() => lent ?? Promise.reject());
  const text = () => pages.shell.$('.page.on .mod-host')?.textContent;
  return { ...pages, ...options, navigation, text };
}

// Ids are matched exactly, so Stock with a capital leads to the dashboard. An address can pick its
// page by its query, as tab=pl does, and one without a page of its own opens as selectedrecord.
test.each([
  [null, '#/workspace/stockadj', 'stockadj', expect.stringContaining('/stock-adjustments')],
  [null, '#/workspace/Stock', 'dashboard', undefined],
  [null, '#/ledger?tab=pl&from=2026-01-01', 'financialreports', 'drawn with tab=pl&from=2026-01-01'],
  [null, '#/customers?q=a', 'selectedrecord', 'drawn with q=a'],
  ['bills', undefined, 'bills', undefined],
])('page %s, address %s: opens %s', async (page, hash, opened, content) => {
  const { home, platform, shown, text, navigation } = await openSearch();
  home(page, hash);
  await platform.settle();
  expect([shown(), text()]).toEqual([opened, content]);
  // Its own steps are no new ones.
  expect(navigation.navigate.mock.calls).toEqual([['dashboard']]);
});

test('a record is shown under its section, and forgotten with the next page', async () => {
  const { shell, platform, show, shown, text, navigation } = await openSearch();
  // Gives the lower bar a button for parties, so there is something to mark as current while the
  // record is shown.
  shell.$('#bnB')?.setAttribute('data-go', 'parties');
  show({ path: '/customers', params: 'id=7', label: 'Customer ledger', section: 'parties' });
  await platform.settle();
  expect([shown(), text(), shell.$('.bn[aria-current]')?.id]).toEqual(['selectedrecord', 'drawn with id=7', 'bnB']);
  // Going back from a record is handed to the search's navigation, which knows where the record
  // was opened from.
  expect([shell.shellBack(), navigation.back.mock.calls.length]).toEqual([true, 1]);

  shell.go('bills');
  // The next page resets the record's path and label, so the old customer can't appear again under
  // this page.
  expect(shell.modulePage('selectedrecord')).toMatchObject({ path: '', label: 'Selected record' });
  show({ path: null, label: 'Selected record', error: 'Selected record type is ambiguous.' });
  expect(text()).toBe('Selected record type is ambiguous.');
});
