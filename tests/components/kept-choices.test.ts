// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { filterBar, filterChoice, searchField, watchFilters } from '../../public/components/filters.ts';
import { definePage, type Page } from '../../public/components/page.ts';
import { openTabs, tabBar } from '../../public/components/tabs.ts';
import { part } from '../../public/core/part.ts';

/**
 * One entry for each reading: tab, search and status joined by spaces, so a tab followed by two
 * spaces has both filters empty.
 */
let asked: string[];
let states: string[];
let page: Page;

/** Bills and orders, each with filters of its own. */
const deskPage = definePage(async (drawn) => {
  page = drawn;
  const { root, params } = page;
  const tabs = [
    ['bills', 'Bills'],
    ['orders', 'Orders'],
  ] as const;
  root.innerHTML = `${tabBar('Desk', tabs, params.get('tab'))}<section></section>`;
  await openTabs(part(root, '.tabs'), async (tab) => {
    const choice = filterChoice('status', 'Status', ['', ...states], params.get('status') ?? '');
    part(root, 'section').innerHTML = filterBar(searchField('Search', ''), choice);
    // Uses filters from the line below, which is set by the time the first reading is made at the
    // end.
    const read = () => asked.push([tab, ...Object.values(filters())].join(' '));
    const filters = watchFilters(part(root, 'form'), read);
    read();
  });
});

/** Gives what the page asked for: one reading, already the right one. */
async function visit(address = ''): Promise<string[]> {
  document.body.innerHTML = '<div id="host"></div>';
  asked = [];
  await deskPage(part(document, '#host'), new URLSearchParams(address));
  return asked;
}

function choose(name: string, value: string): void {
  const field = part<HTMLInputElement>(document, `[name="${name}"]`);
  field.value = value;
  // The event has to bubble, as the filters are watched on the form around the field.
  field.dispatchEvent(new Event('change', { bubbles: true }));
}

const signIn = (name: string) => {
  // One object per sign-in: later calls give the same one, and the next sign-in another, while the
  // generation stays 1.
  const context = { name };
  vi.stubGlobal('ZarlenTenantSession', { generation: () => 1, context: () => context });
};

beforeEach(() => {
  states = ['unpaid', 'paid'];
  signIn('Ali');
});

test('a page that is drawn again asks at once for what its person had chosen, and shows nobody else’s choices', async () => {
  expect(await visit()).toEqual(['bills  ']);
  part(document, '[data-tab="orders"]').click();
  choose('q', 'Bano');
  choose('status', 'unpaid');
  asked = [];
  await page.redraw();
  expect(asked).toEqual(['orders Bano unpaid']);
  expect(await visit()).toEqual(['orders Bano unpaid']);
  part(document, '[data-tab="bills"]').click();
  expect(asked.at(-1)).toBe('bills  ');

  choose('status', 'unpaid');
  // Unpaid was chosen but is no longer offered, so it must not come back as a filter.
  states = ['paid'];
  expect(await visit()).toEqual(['bills  ']);
  choose('q', 'Chand');
  signIn('Bano');
  expect(await visit()).toEqual(['bills  ']);
});

test('what the address names wins, until the person chooses something else', async () => {
  await visit();
  choose('q', 'Bano');
  // An address that names a filter stands alone: the kept Bano is not mixed into it.
  expect(await visit('status=unpaid')).toEqual(['bills  unpaid']);
  choose('status', 'paid');
  asked = [];
  // Within the same visit the person's choice beats the address; a new visit by that address
  // begins with unpaid again.
  await page.redraw();
  expect(asked).toEqual(['bills  paid']);
  expect(await visit('status=unpaid')).toEqual(['bills  unpaid']);

  await visit('tab=orders');
  choose('q', 'Chand');
  part(document, '[data-tab="bills"]').click();
  choose('q', 'Dawud');
  // What was entered under an address comes back with that address: here Dawud, entered last,
  // while the plain address still has Bano from the start.
  expect(await visit('tab=orders')).toEqual(['orders Dawud ']);
  expect(await visit()).toEqual(['bills Bano ']);
});
