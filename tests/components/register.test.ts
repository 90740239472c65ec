// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { rowAction, serveActions } from '../../public/components/actions.ts';
import { definePage } from '../../public/components/page.ts';
import { recordCards } from '../../public/components/record-cards.ts';
import { type Listed, openRegister, type Register, unavailable } from '../../public/components/register.ts';
import { browserPlatform } from '../../public/platform/browser-platform.ts';
import { send, sendServerWrite } from '../../public/shared/events.ts';

/**
 * The minimum of a record for these tests: the id serves as the card's title, as part of the
 * button text and as the value that `shown` reads back.
 */
interface Job {
  readonly id: string;
}

/**
 * The action name `open` has to match the key in the register's `actions` below. The button text,
 * such as "Open job-1", is what the tests search by.
 */
const cards = recordCards<Job>(({ id }) => ({ title: id, lines: [], buttons: rowAction('open', `Open ${id}`) }));
/**
 * Set while `open` builds its page and replaced by the next `open`, so a test can load or reload
 * the list from outside the page.
 */
let jobs: Register;
let opened: string[];

/**
 * Puts a fresh host into the body, opens a register on it as a page and waits for its first load.
 * A test that must act while that first read is still pending therefore keeps the promise instead
 * of awaiting it.
 */
async function open(read: (page: number) => Promise<Listed<Job>>): Promise<void> {
  document.body.innerHTML = '<div id="host"></div>';
  const jobsPage = definePage(async (page) => {
    jobs = openRegister(page, page.root, {
      read,
      draw: cards.draw,
      empty: () => ({ icon: 'box', title: 'No jobs on this page.' }),
      failure: unavailable('box', 'Jobs unavailable'),
      actions: {
        // The id is noted before the failure, so a try that ends in "No answer" counts as well.
        // Only `job-lost` fails.
        open({ id }) {
          opened.push(id);
          if (id === 'job-lost') throw new Error('No answer');
        },
      },
    });
    // The page serves the same action name on the same root. Were a record's click to reach this
    // handler, `opened` would hold "of the page".
    serveActions(page, page.root, { open: () => opened.push('of the page') });
    await jobs.load();
  });
  await jobsPage(document.querySelector('#host') as HTMLElement, new URLSearchParams());
}

const shown = () => [...document.querySelectorAll<HTMLElement>('[data-record]')].map(({ dataset }) => dataset.record);
/** What can be pressed to turn the page, and what stands between. */
const pager = () =>
  [...document.querySelectorAll('.pager > :not(:disabled)')].map((part) => part.textContent.trim()).join(' | ');
/**
 * The whole trimmed text has to match. The cast hides a miss, so a button that isn't there shows
 * up as an error where it is used.
 */
const button = (text: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent.trim() === text) as HTMLButtonElement;

/**
 * `click()` from a script moves no focus, so the button is focused first, as it would be for a
 * person using it. The new page is read asynchronously, hence the wait for the expected pager.
 */
async function turn(to: 'Previous' | 'Next', after: string): Promise<void> {
  button(to).focus();
  button(to).click();
  await vi.waitFor(() => expect(pager()).toBe(after));
}

/**
 * Ids count up from `first`: `jobsFrom(40, 20)` gives job-40 to job-59, and a count of 0 gives an
 * empty page.
 */
const jobsFrom = (first: number, count: number) =>
  Array.from({ length: count }, (_, at) => ({ id: `job-${first + at}` }));

beforeEach(() => {
  opened = [];
  // happy-dom lays nothing out.
  Element.prototype.scrollIntoView = () => {};
});

test('a list whose answer doesn’t come gives way to what stands below it', async ({ onTestFinished }) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  // This read never settles, so awaiting `open` could hang the test.
  void open(() => new Promise(() => {}));
  const isHeldBack = () => document.querySelector('[data-coming]') !== null;
  await vi.waitFor(() => expect(isHeldBack()).toBe(true));
  // The read is still pending after these twelve seconds of fake time, so only the passing of time
  // can have ended the holding back.
  await vi.advanceTimersByTimeAsync(12_000);
  expect(isHeldBack()).toBe(false);
});

test('a list that nobody counts is turned until a page is empty, and back', async () => {
  // Pages 1 and 2 hold 20 rows and promise more, page 3 is empty. Rows start at `page * 20`, so
  // job-40 below shows that page 2 is drawn again.
  await open(async (page) => ({ rows: jobsFrom(page * 20, page < 3 ? 20 : 0), hasMore: page < 3 }));
  expect(pager()).toBe('1 | Next');
  await turn('Next', 'Previous | 2 | Next');
  await turn('Next', 'Previous | 3');
  // The pressed Next can't be used on the last page, so the focus has to move to Previous instead
  // of getting lost.
  expect([shown(), document.activeElement]).toEqual([[], button('Previous')]);
  await turn('Previous', 'Previous | 2 | Next');
  expect(shown()[0]).toBe('job-40');
  // `load` begins again at page 1, whereas `reload` in the counted list below keeps to the page it
  // is on.
  await jobs.load();
  expect(pager()).toBe('1 | Next');
});

test.each([
  ['the first answer', async () => ({ rows: jobsFrom(0, 1) })],
  ['its failure', () => Promise.reject(new Error('No'))],
])('what stands below a list waits for %s, and for no other', async (_, answer) => {
  // Noted inside the read, so it tells whether the mark stood at the moment of asking. The second
  // load overwrites it, and by then the mark must be gone for good, after a failure too.
  let isWaited = false;
  const isComing = () => document.querySelector('[data-coming]') !== null;
  await open(() => {
    isWaited = isComing();
    return answer();
  });
  expect([isWaited, isComing()]).toEqual([true, false]);
  await jobs.load();
  expect([isWaited, isComing()]).toEqual([false, false]);
});

test('a counted list goes one page back when the last record of its last page has gone', async () => {
  let total = 41;
  await open(async (page) => {
    const first = (page - 1) * 20;
    // With 41 in total, page 3 starts at 40 and holds min(20, 1) = 1 row. With 40 it holds none,
    // and the outer `Math.max` keeps the count from going below zero.
    return { rows: jobsFrom(first, Math.max(0, Math.min(20, total - first))), total, pageSize: 20 };
  });
  await turn('Next', 'Prev | Page 2 of 3 | Next');
  await turn('Next', 'Prev | Page 3 of 3');
  // Page 3 no longer exists now, so the reload has to end on page 2, whose first row is job-20.
  total = 40;
  await jobs.reload();
  expect([pager(), shown()[0]]).toEqual(['Prev | Page 2 of 2', 'job-20']);
});

test('a button of a record does what its list says, and not what the page does under the same name', async () => {
  await open(async () => ({ rows: jobsFrom(0, 3) }));
  button('Open job-1').click();
  expect(opened).toEqual(['job-1']);
});

test('a tap on a record reaches it, though the list is read again between touch and click', async () => {
  await open(async () => ({ rows: jobsFrom(0, 3) }));
  const touched = button('Open job-1');
  // From here on a finger is down on the button. Replacing it before the click would make the tap
  // miss its record.
  touched.dispatchEvent(new Event('pointerdown', { bubbles: true }));
  const reading = jobs.reload();
  // Real time, long enough for the immediate answer to arrive. The click on the old button must
  // still work, and only after it is that button replaced.
  await new Promise((resolve) => setTimeout(resolve, 60));
  touched.click();
  expect(opened).toEqual(['job-1']);
  await reading;
  expect(touched.isConnected).toBe(false);
});

test('a list that came from an offline copy, or not at all, is read again once the server answers', async () => {
  // One answer for each read, in order: an offline copy, a failure, then the server's own. A
  // fourth read would get an empty list.
  const answers = [
    () => {
      // Sent while the read is running, which is how the list learns that these rows come from a
      // copy.
      send(window, 'zarlen:offline-copy', { path: '/jobs', saved_at: '2026-03-10T09:00:00Z' });
      return jobsFrom(1, 1);
    },
    () => {
      throw new Error('Not signed in yet');
    },
    () => jobsFrom(1, 2),
  ];
  const read = vi.fn(async () => ({ rows: answers.shift()?.() ?? [] }));
  await open(read);
  send(window, 'zarlen:server-reached');
  await vi.waitFor(() => expect(answers).toHaveLength(1));
  // The second read failed, and the rows of the copy stay on the screen rather than giving way to
  // the failure.
  expect(shown()).toEqual(['job-1']);
  send(window, 'zarlen:online-session-ready');
  await vi.waitFor(() => expect(shown()).toEqual(['job-1', 'job-2']));
  // What the server said stays.
  send(window, 'zarlen:server-reached');
  expect(read).toHaveBeenCalledTimes(3);
});

test('what this device has sent meanwhile is listed, also when the first answer doesn’t know of it yet', async () => {
  let isKnown = false;
  // The nth call answers with n rows, so the length of the list tells which answer is drawn. The
  // first call is held until `isKnown`.
  const read = vi.fn(async () => {
    const count = read.mock.calls.length;
    if (count === 1) await vi.waitUntil(() => isKnown);
    return { rows: jobsFrom(1, count) };
  });
  const upload = () => sendServerWrite(browserPlatform().page, 'uploader');
  const opening = open(read);
  upload();
  await vi.waitFor(() => expect(shown()).toEqual(['job-1', 'job-2']));
  isKnown = true;
  await opening;
  // The first answer arrives last and has one row. Two rows staying means that an older answer
  // doesn't replace a newer one.
  expect(shown()).toHaveLength(2);
  upload();
  await vi.waitFor(() => expect(shown()).toHaveLength(3));
});

test('what had no answer can be tried again at once, and is listed as it is now', async () => {
  let isRead = true;
  await open(async () => {
    await vi.waitUntil(() => isRead);
    return { rows: [{ id: opened.length > 0 ? 'job-done' : 'job-lost' }] };
  });
  // Reads hang from now on. The button must stop being busy all the same, or the second click of
  // the loop would have no effect.
  isRead = false;
  for (const times of [1, 2]) {
    button('Open job-lost').click();
    await vi.waitFor(() => expect(document.querySelector('[aria-busy="true"]')).toBeNull());
    expect(opened).toHaveLength(times);
  }
  isRead = true;
  await vi.waitFor(() => expect(shown()).toEqual(['job-done']));
});

test('a list that gave way to that of another tab is never drawn again', async () => {
  document.body.innerHTML = '<div id="host"></div>';
  const drawn: string[] = [];
  const tabsPage = definePage(async (page) => {
    // The second round removes the section of the first, but both registers belong to the same
    // page and live until it is left.
    for (const tab of ['bought', 'ordered']) {
      page.root.innerHTML = '<section></section>';
      const list = openRegister(page, page.root.firstElementChild as HTMLElement, {
        read: async () => ({ rows: jobsFrom(0, 1) }),
        draw: () => drawn.push(tab),
        empty: () => ({ icon: 'box', title: '' }),
        failure: unavailable('box', ''),
      });
      await list.load();
    }
  });
  await tabsPage(document.querySelector('#host') as HTMLElement, new URLSearchParams());
  // Both lists could draw again on this event. A third entry of "bought" would mean that the list
  // without a place did.
  send(window, 'zarlen:request-left');
  await Promise.resolve();
  expect(drawn).toEqual(['bought', 'ordered', 'ordered']);
});

test('a list stays as it is until somebody else has changed something, and shows that soon', async ({
  onTestFinished,
}) => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let rows = jobsFrom(1, 2);
  const read = vi.fn(async () => ({ rows }));
  vi.stubGlobal('networkManager', { isOnline: true });
  await open(read);
  const before = document.querySelector('[data-record]');
  // Tells of a change and lets 31 seconds pass, enough for the list to have read again.
  const hear = async () => {
    send(window, 'zarlen:work-changed');
    await vi.advanceTimersByTimeAsync(31_000);
  };
  await hear();
  expect(read.mock.calls.length).toBeGreaterThan(1);
  // The same element, not merely an equal one: an answer with unchanged rows leaves the document
  // alone.
  expect(document.querySelector('[data-record]')).toBe(before);
  rows = jobsFrom(1, 3);
  // Something opened inside a record holds the new rows back, though they have been read. Closing
  // it lets the next change through.
  before?.insertAdjacentHTML('beforeend', '<details open></details>');
  await hear();
  expect(document.querySelector('[data-record]')).toBe(before);
  before?.querySelector('details')?.removeAttribute('open');
  await hear();
  expect(shown()).toEqual(['job-1', 'job-2', 'job-3']);
  vi.unstubAllGlobals();
});
