// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { commandCatalogueCache } from '../../../public/modules/instructions/catalogue.ts';
import { openAccountingCommandReview } from '../../../public/modules/instructions/command-review.ts';
import { reportAddress } from '../../../public/modules/instructions/report-address.ts';
import { NON_POSTING } from '../../../public/shared/instructions/review.ts';
import { WORKFLOWS } from '../../../public/shared/instructions/workflows.ts';

const command = { operation: 'receipt.create', total: '5000', lines: [] };
/**
 * Both customers fit the name Bilal, so the first is only a suggestion that the person may change.
 */
const BILALS = [
  { id: '11111111-1111-4111-8111-111111111111', label: 'Bilal Ahmed' },
  { id: '22222222-2222-4222-8222-222222222222', label: 'Bilal Traders' },
];
const review = (terms: object = {}) => ({
  ...NON_POSTING,
  status: 'ready',
  workflow: WORKFLOWS['receipt.create'],
  command,
  requirements: [],
  entities: [{ key: 'entity', name: 'Customer', default: BILALS[0]?.id, candidates: BILALS }],
  date: '2026-03-10',
  date_suggested: true,
  currency: 'PKR',
  draft: { party_id: BILALS[0]?.id },
  ...terms,
});

let answers: Record<string, unknown>;
/**
 * The answer is looked up at each call, so a test can replace it between two presses of a button.
 */
const prepareCommand = vi.fn(async (path: string, _body: unknown): Promise<unknown> => answers[path]);

beforeEach(() => {
  document.body.innerHTML = '<div id="overlay-root"></div>';
  answers = {
    '/ai-entry/commands': { ...NON_POSTING, command },
    '/ai-entry/commands/prepare': review(),
  };
  // This forgets the calls of the test before but keeps the implementation, so counts start from
  // zero.
  prepareCommand.mockClear();
  vi.stubGlobal('Money', { functionalCurrency: () => 'PKR' });
  vi.stubGlobal('ZarlenCommandDrafts', { loadCommandState: async () => undefined });
  vi.stubGlobal('ZarlenHttpClient', { prepareCommand, getFromServer: async () => ({ version: 1, operations: [] }) });
});
afterEach(() => vi.unstubAllGlobals());

/**
 * The short timer lets waiting promises finish and the page be redrawn before anything is read
 * from it.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve, 5));

async function open(words = 'received 5000 from Bilal') {
  const { el, close } = await openAccountingCommandReview(words);
  await settled();
  // The buttons are searched anew each time, because those found before an answer may no longer be
  // in the page.
  const buttons = () => [...el.querySelectorAll<HTMLButtonElement>('[data-ready] button')];
  return {
    el,
    close,
    /** What can be pressed. */
    offered: () => buttons().flatMap(({ disabled, textContent }) => (disabled ? [] : [textContent])),
    async press(name: string) {
      buttons()
        .find(({ textContent }) => textContent === name)
        ?.click();
      await settled();
    },
    // The event bubbles, so a listener on an element around the field hears it too. A selector
    // that finds nothing is passed over silently.
    async enter(selector: string, value: string, type: string) {
      const field = el.querySelector<HTMLInputElement>(selector);
      if (field) field.value = value;
      field?.dispatchEvent(new Event(type, { bubbles: true }));
      await settled();
    },
    // The first text is the status, the second the alert, and either is undefined if its element
    // is missing.
    said: () => ['status', 'alert'].map((role) => el.querySelector(`[role="${role}"]`)?.textContent),
  };
}

test.each(['', '  ', 'x'.repeat(8_001)])('a text that is no instruction opens nothing', async (words) => {
  await expect(openAccountingCommandReview(words)).rejects.toThrow('Enter an instruction of at most 8,000 characters.');
  expect(document.querySelector('.overlay')).toBeNull();
});

test('only what the server has prepared goes on: another customer is validated first', async () => {
  const { offered, enter, press, said } = await open();
  expect(offered()).toEqual(['Check', 'Review on-account payment']);
  await enter('[name="entity:entity"]', BILALS[1]?.id ?? '', 'change');
  expect(offered()).toEqual(['Check']);
  expect(said()[0]).toBe('You changed something. Press Check to see whether it fits.');
  await press('Check');
  // The command goes back with the date that the server suggested and the customer now chosen, not
  // the default one.
  expect(prepareCommand.mock.lastCall?.[1]).toEqual({
    command: { ...command, date: '2026-03-10' },
    selections: { entity: BILALS[1]?.id },
  });
  expect(offered()).toContain('Review on-account payment');

  // An answer that still needs something takes the review button away again, although the check
  // before it had passed.
  answers['/ai-entry/commands/prepare'] = review({ status: 'needs_clarification', requirements: ['Say the amount.'] });
  await press('Check');
  expect(offered()).toEqual(['Check']);
});

// Each answer breaks one promise that nothing is posted: the first allows posting, the second does
// not say that a review is required. Neither leaves a button to go on with.
test.each([
  [
    '/ai-entry/commands',
    { ...NON_POSTING, command, posting_allowed: true },
    'That wasn’t understood. Say it in other words.',
  ],
  [
    '/ai-entry/commands/prepare',
    review({ review_required: undefined }),
    'The server’s answer was incomplete. Try again.',
  ],
])('an answer that might post is refused: %s', async (path, answer, refusal) => {
  answers[path] = answer;
  const { offered, said } = await open();
  expect([offered(), said()]).toEqual([[], ['Nothing is saved yet.', refusal]]);
});

test('an answer counts no more once the person has written something else', async () => {
  let answer = (_: unknown) => {};
  // The promise stays open until the test calls answer, so the words can be changed while the
  // server is still thinking.
  prepareCommand.mockImplementationOnce(() => new Promise((resolve) => (answer = resolve)));
  const { el, offered, enter, said } = await open();
  await enter('[data-command-text]', 'paid 200 to Ali', 'input');
  answer({ ...NON_POSTING, command });
  await settled();
  // The late answer offers nothing and is not sent on to be prepared, so the one call is the one
  // that was waiting.
  expect([offered(), prepareCommand.mock.calls.length]).toEqual([[], 1]);
  expect(said()[0]).toContain('Change the words and try again.');
  expect(el.querySelector<HTMLButtonElement>('[data-interpret]')?.hidden).toBe(false);
});

test('the server is asked for its abilities once in half a minute, and again after a failure', async () => {
  // The cache reads the time and the person through functions, so changing these variables moves
  // its clock and changes the session.
  let [time, person] = [0, 'Sana'];
  const read = vi.fn(async (): Promise<unknown> => ({ version: 1, operations: [] }));
  const cache = commandCatalogueCache(
    read,
    () => [person],
    () => time,
  );
  // Two requests at once share one reading.
  await Promise.all([cache.get(), cache.get()]);
  time = 29_999;
  await cache.get();
  expect(read).toHaveBeenCalledTimes(1);
  // At 29,999 ms the first answer still serves, at 30,000 it is read again.
  time = 30_000;
  read.mockResolvedValueOnce({ version: 2 });
  await expect(cache.get()).rejects.toThrow('Command capabilities are unavailable.');
  // The failure was not kept, so this reads a third time although the clock stands still. The
  // person changes while it is under way, and the answer is then refused.
  const late = cache.get();
  person = 'Imran';
  await expect(late).rejects.toThrow('belongs to an earlier session');
  expect(read).toHaveBeenCalledTimes(3);
});

// The filters are renamed to what each screen takes: as_of becomes as_of_date for aging, and a
// dated inventory opens its history section. The ledger route already has a query, so its filters
// follow with an ampersand.
test.each([
  ['profit_loss', '/ledger?tab=pl', { from: '2026-03-01', to: '2026-03-31' }, '&from=2026-03-01&to=2026-03-31'],
  [
    'aging',
    '/aging-reports',
    { as_of: '2026-03-31', type: 'supplier' },
    '?as_of_date=2026-03-31&type=supplier&readonly=1',
  ],
  ['inventory', '/reports', { as_of: '2026-03-31' }, '?as_of=2026-03-31&section=inventory-history'],
  ['inventory', '/reports', undefined, '?section=inventory'],
  ['sales', '/reports', {}, ''],
])('a report is opened for exactly what was asked: %s of %s', (report, report_route, report_filters, query) => {
  const address = reportAddress({ report_route, report_filters }, `report.${report}`);
  expect(address).toBe(`#${report_route}${query}`);
});

test.each([
  ['/reports', { type: 'customer' }, 'Unsupported aging type.'],
  ['/reports', { period: 'march' }, 'Unsupported report filters.'],
  ['/reports', { as_of: '2026-03-31T10:00:00Z' }, 'Invalid report date.'],
  ['/settings', {}, 'Unsupported report destination.'],
])('what no report of ours takes is refused: %s %o', (report_route, report_filters, refusal) => {
  expect(() => reportAddress({ report_route, report_filters }, 'report.sales')).toThrow(refusal);
});

test.each([
  ['paid 500 to the same supplier', 'Say the name or number again'],
  ['pichla bill 500 diya', 'Say the name or number again'],
  ['اسی گاہک سے 500 ملے', 'Say the name or number again'],
  ['received 500 from "same customer" Ltd', undefined],
])('nothing is chosen by what was said before: %s', async (words, question) => {
  const { said } = await open(words);
  // A reference to something said earlier is stopped before the server is asked. Otherwise there
  // are two calls, one to read the words and one to prepare the command. In the last case "same
  // customer" stands in quotes and counts as a name.
  expect(prepareCommand).toHaveBeenCalledTimes(question ? 0 : 2);
  if (question) expect(said()[0]).toContain(question);
});
