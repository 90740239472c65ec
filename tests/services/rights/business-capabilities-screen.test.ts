// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installBusinessCapabilities } from '../../../public/services/rights/business-capabilities-screen.ts';
import type { BusinessAdvisor, ChartAccount } from '../../../public/shared/business-advisor.ts';

/**
 * The tests share one screen and one host, so what a test drew stays there until the next one
 * calls render.
 */
const { render } = installBusinessCapabilities();
const host = document.createElement('div');
document.body.append(host);
const find = <Found extends HTMLElement>(selector: string) => host.querySelector<Found>(selector);
/**
 * Compares the whole text. If a label changes this gives undefined, and a click through ?. then
 * does nothing, so the expectation after it has to notice.
 */
const button = (name: string) => [...host.querySelectorAll('button')].find(({ textContent }) => textContent === name);

afterEach(() => void vi.unstubAllGlobals());

/**
 * The defaults describe an optional module that is off and may be switched either way; more comes
 * last and overrides them.
 */
const module = (id: string, more: object = {}) => ({
  id,
  name: id,
  description: '',
  core: false,
  enabled: false,
  can_enable: true,
  can_disable: true,
  dependencies: [],
  ...more,
});
/**
 * One core module, one optional module that is on, and one that is off and can't be enabled. The
 * tags in the name of the second are there to show whether names are drawn as text.
 */
const MODULES = [
  module('core', { core: true, enabled: true }),
  module('inventory', { name: '<b>Inventory</b>', enabled: true }),
  module('rental', { name: 'Rental', can_enable: false, enable_reason: 'Ask your provider.' }),
];

test('a tool waits for its module, and the search counts what is left', () => {
  render(host, MODULES);
  expect(find('[data-value="transfers"]')?.closest('.capability')?.textContent).toContain('Available');
  const rental = find<HTMLButtonElement>('[data-value="rentalassets"]');
  expect([rental?.disabled, rental?.closest('.capability')?.textContent]).toEqual([
    true,
    expect.stringContaining('Enable Rental first'),
  ]);
  expect(find('[data-capability="rental"]')?.textContent).toContain('Ask your provider.');
  // Were the name inserted as markup, the first b element would read Inventory.
  expect(find('b')?.textContent).not.toBe('Inventory');

  const search = find<HTMLInputElement>('[type="search"]');
  // Setting the value fires no event, so input is sent by hand. The status is read right after it,
  // so the search has to filter at once.
  const type = (text: string) => {
    if (search) search.value = text;
    search?.dispatchEvent(new Event('input'));
    return find('[role="status"]')?.textContent;
  };
  expect(type('rental assets')).toBe('Showing 0 business modules and 1 tool.');
  // Among the modules this word stands just in the reason why Rental can't be enabled, so reasons
  // are searched too.
  expect(type('provider.')).toBe('Showing 1 business module and 0 tools.');
  expect(type('nothing like that')).toBe('No matching modules or tools.');
});

test('without a type of business no starting set can be applied: it would switch everything off', () => {
  const apply = vi.fn();
  // An event sent to the form itself gets past a disabled button, so the submit handler has to
  // refuse as well.
  const submit = () => find('form')?.dispatchEvent(new Event('submit', { cancelable: true }));
  render(host, MODULES, [{ id: 'salon', label: 'Salon', recommends: [] }], apply);
  submit();
  expect([button('Apply selected tools')?.disabled, apply.mock.calls]).toEqual([true, []]);
  render(host, MODULES, [{ id: 'retail', label: 'Retail', recommends: ['inventory', 'rental'] }], apply);
  submit();
  // The single call comes from the second submit. Rental is recommended too, but its can_enable is
  // false, so inventory is all that is applied.
  expect(apply.mock.calls).toEqual([['retail', ['inventory']]]);
});

test('the starting sets begin with what the business is and uses: applied as they stand, they change nothing', () => {
  const types = ['retail', 'restaurant', 'salon'].map((id) => ({ id, label: id, recommends: ['inventory'] }));
  const apply = vi.fn();
  const options = { currentType: () => 'restaurant', loadChart: vi.fn(), addAccount: vi.fn(), canAdd: () => true };
  render(host, [...MODULES, module('restaurant', { enabled: true })], types, apply, options);
  expect([...(find('select')?.children ?? [])].map(({ textContent }) => textContent)).toEqual(['retail', 'restaurant']);
  button('Apply selected tools')?.click();
  // The set for restaurant recommends inventory alone. The restaurant module is already on and has
  // to be added to the set, or applying it would switch that module off.
  expect(apply.mock.calls).toEqual([['restaurant', ['inventory', 'restaurant']]]);
});

test('a restaurant starts from the set of a shop, with its own tools', async () => {
  const types = [
    { id: 'retail', label: 'Retail shop', recommends: ['inventory'] },
    { id: 'restaurant', label: 'Restaurant or café', recommends: ['inventory', 'restaurant'] },
  ];
  const apply = vi.fn();
  const options = { currentType: () => 'retail', loadChart: async () => [], addAccount: vi.fn(), canAdd: () => true };
  render(host, [...MODULES, module('restaurant')], types, apply, options);
  const words = find<HTMLTextAreaElement>('textarea');
  if (words) words.value = 'karahi and biryani';
  button('Suggest')?.click();
  await vi.waitFor(() => expect(button('Review the matching starting set')).toBeDefined());
  button('Review the matching starting set')?.click();
  button('Apply selected tools')?.click();
  // The words point to a restaurant, yet the type passed on is retail; the restaurant shows in the
  // list of tools.
  expect(apply.mock.calls).toEqual([['retail', ['inventory', 'restaurant']]]);
});

/**
 * Draws the screen with a stubbed advisor, asks for advice and returns the chart. It is the same
 * array that loadChart gives each time, so a test that pushes to it plays the part of another
 * device.
 */
function openAdvice(addAccount: (account: ChartAccount) => Promise<unknown>) {
  const chart: ChartAccount[] = [];
  const advisor: BusinessAdvisor = {
    types: [],
    label: () => 'Retail shop',
    classify: () => ({ type: 'pharmacy', label: 'Pharmacy', matched: ['dawai'], alternatives: [], reason: null }),
    // Gives the same two heads for any type: Licence with code 6600 and Packing with 6610. A head
    // whose name is in the chart comes with that account and without a code.
    heads: (_, known = []) =>
      ['Licence', 'Packing'].map((name, at) => {
        const present = known.find((account) => account.name === name) ?? null;
        return { key: name, name, type: 'Expense', why: '', present, code: present ? null : String(6600 + 10 * at) };
      }),
  };
  vi.stubGlobal('ZarlenBusinessAdvisor', advisor);
  const options = { currentType: () => 'retail', loadChart: async () => chart, addAccount, canAdd: () => true };
  render(host, MODULES, undefined, undefined, options);
  button('Suggest')?.click();
  return chart;
}

const add = async () => {
  // A missing button gives undefined and not false, so this waits both for the button to appear
  // and for it to be enabled. A click before that would be lost.
  await vi.waitFor(() => expect(button('Add the ticked heads to the chart')?.disabled).toBe(false));
  button('Add the ticked heads to the chart')?.click();
};

test('heads that another device has added meanwhile are not added twice', async () => {
  const chart = openAdvice(async (account) => {
    chart.push(account);
    return { id: account.code };
  });
  await vi.waitFor(() => expect(host.textContent).toContain('Your books are now set up as: Retail shop'));
  // Licence enters the chart after the advice was drawn without it. The chart must be read again
  // before adding, which leaves just Packing to add.
  chart.push({ code: '6600', name: 'Licence' });
  await add();
  await vi.waitFor(() => expect(host.textContent).toContain('Added to the chart: Packing.'));
  expect(chart.map(({ name }) => name)).toEqual(['Licence', 'Packing']);
});

test.each([
  ['an answer without the account', async () => ({})],
  ['a lost answer', () => Promise.reject(new TypeError('Failed to fetch'))],
])('after %s the others wait, and those before it are named', async (_, outcome) => {
  // Licence is saved, and the call for Packing then goes wrong. In both rows Packing may have
  // reached the chart all the same, so the message asks for a look there before another try.
  const addAccount = vi.fn().mockResolvedValueOnce({ id: 'a' }).mockImplementation(outcome);
  openAdvice(addAccount);
  await add();
  const message =
    'Added: Licence. Stopped: Saving Packing was not confirmed. Check Chart of accounts before trying again. Nothing else was changed.';
  await vi.waitFor(() => expect(find('[role="alert"]')?.textContent).toBe(message));
  expect(button('Add the ticked heads to the chart')?.disabled).toBe(false);
});

test('the heads of one business are not added to the next', async () => {
  let generation = 1;
  vi.stubGlobal('ZarlenTenantSession', { context: () => null, generation: () => generation });
  // The business changes while Licence is being saved, as the generation goes from 1 to 2. Packing
  // must not follow, because it would land in the chart of the next business.
  const addAccount = vi.fn(async () => {
    generation += 1;
    return { id: 'a' };
  });
  openAdvice(addAccount);
  await add();
  await vi.waitFor(() => expect(find('[role="alert"]')?.textContent).toContain('Added: Licence. Stopped:'));
  expect(addAccount).toHaveBeenCalledTimes(1);
});

test('the advisor comes onto the page at the first question', async () => {
  // No advisor is stubbed here, as afterEach has removed the one of the tests before, so Suggest
  // has to bring in the real one.
  const options = { currentType: () => null, loadChart: async () => [], addAccount: vi.fn(), canAdd: () => true };
  render(host, MODULES, undefined, undefined, options);
  const words = find<HTMLTextAreaElement>('textarea');
  // “dawai” decides for the pharmacy, while “dukaan” speaks for a shop, which therefore stays as
  // the other possibility.
  if (words) words.value = 'dawai ki dukaan';
  button('Suggest')?.click();
  await vi.waitFor(() => expect(host.textContent).toContain('This looks like: Pharmacy'));
  expect(host.textContent).toContain('It could also be: Retail shop');
});
