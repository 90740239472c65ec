// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { definePage, type Page } from '../../public/components/page.ts';
import { send } from '../../public/shared/events.ts';

/** What the server has, and what was sent to it. */
let names: string[] | Error;
/**
 * Fills up with the bodies that got through, so an empty list proves that nothing was sent.
 */
let posted: unknown[];
/**
 * Answers as the server would: an Error in names makes the reading fail, and the copy keeps a page
 * from changing the list.
 */
const calls = () => ({
  async get() {
    if (names instanceof Error) throw names;
    return [...names];
  },
  async post(_path: string, body?: unknown) {
    posted.push(body);
  },
});

/** A list of names, each with a button; its parts as it was drawn last. */
let drawn: Page[];
/**
 * A drawing is noted after its reading has succeeded, so a failed redraw adds none to drawn.
 */
const listPage = definePage(async (page) => {
  const rows = (await page.get('/names')) as string[];
  page.root.innerHTML = rows.map((name) => `<li data-row="${name}"><button>Edit</button></li>`).join('');
  drawn.push(page);
}, calls);

const shown = () => [...document.querySelectorAll<HTMLElement>('#host [data-row]')].map(({ dataset }) => dataset.row);
const buttonOf = (name: string) => document.querySelector<HTMLElement>(`[data-row="${name}"] button`);

/**
 * Builds the hosts for the page, its dialogs and its toasts anew, and gives the page as it was
 * just drawn.
 */
async function open(): Promise<Page> {
  document.body.innerHTML = '<div id="host"><div></div></div><div id="overlay-root"></div><div id="toasts"></div>';
  await listPage(document.querySelector('#host > div') as HTMLElement, new URLSearchParams());
  return drawn.at(-1) as Page;
}

beforeEach(() => {
  [names, posted, drawn] = [['Ali', 'Bano', 'Chand'], [], []];
  // The address at the opening is the page's own; a test leaves the page by changing the hash.
  location.hash = '#/names';
});

test('a page that was left sends nothing, gets nothing and says nothing, until its person comes back', async () => {
  const page = await open();
  // Asked for before the page is left but not awaited, so the answer arrives when the address has
  // already changed.
  const late = page.get('/names');
  location.hash = '#/elsewhere';
  await expect(late).rejects.toThrow('This view has changed');
  expect(document.querySelector('#host [data-reading-failed]')).not.toBeNull();
  await expect(page.post('/names', 'Dawud')).rejects.toThrow('This view has changed');
  page.toast('Not for who has left');
  expect([posted, document.querySelector('.toast')]).toEqual([[], null]);
  location.hash = '#/names';
  await page.post('/names', 'Dawud');
  // A single Dawud shows that the earlier post was held back for good, not put off until the
  // return.
  expect([posted, page.signal.aborted]).toEqual([['Dawud'], false]);
  // Unlike leaving, a reset of the tenant ends the page: its signal aborts, and that can't be
  // undone.
  send(window, 'zarlen:tenant-reset');
  expect([page.signal.aborted, page.active()]).toEqual([true, false]);
});

test('a page of the shell only hides when it is left, and works on under another address', async () => {
  document.body.innerHTML = '<div id="zarlenRoot"><section class="page on"><div></div></section></div>';
  const section = document.querySelector('section') as HTMLElement;
  await listPage(section.firstElementChild as HTMLElement, new URLSearchParams());
  const [page] = drawn;
  section.classList.remove('on');
  expect(page?.active()).toBe(false);
  // The address is another one now, yet the class on the section decides: with it the page is
  // active again.
  location.hash = '#/workspace/names';
  section.classList.add('on');
  expect(page?.active()).toBe(true);
});

test.each([
  ['stays on the record that was changed', ['Ali', 'Bano', 'Chand', 'Dawud'], 'Bano'],
  ['goes to the next one when that has gone', ['Ali', 'Chand'], 'Chand'],
  ['goes to the one before where no other follows', ['Ali'], 'Ali'],
])('after its own change a page is drawn anew, and the focus %s', async (_case, next, focused) => {
  const page = await open();
  // The dialog belongs to the old drawing and is taken before the redraw, to see that it outlives
  // it.
  const dialog = page.dialog();
  buttonOf('Bano')?.focus();
  names = next;
  await page.redraw();
  expect(shown()).toEqual(next);
  expect(document.activeElement).toBe(buttonOf(focused));
  // The new drawing takes the place of the old root instead of standing beside it.
  expect(document.querySelectorAll('#host > div')).toHaveLength(1);
  // What was begun before goes on, but for what the old drawing heard.
  expect([page.signal.aborted, drawn.at(-1)?.signal.aborted, dialog.active()]).toEqual([true, false, true]);
});

test('a page that can’t be drawn anew stays as it is, works on, and is read again at the next visit', async () => {
  const page = await open();
  names = new Error('The server is being restarted');
  await page.redraw();
  expect(document.querySelector('.toast')?.textContent).toBe('The server is being restarted');
  expect(shown()).toEqual(['Ali', 'Bano', 'Chand']);
  // The failed drawing replaced nothing, so the old page keeps its signal and goes on working.
  expect([page.active(), page.signal.aborted]).toEqual([true, false]);
  expect(document.querySelector('#host [data-reading-failed]')).not.toBeNull();
  names = ['Ali'];
  await page.redraw();
  // The next redraw that succeeds takes the mark of the failed reading away.
  expect([shown(), document.querySelector('#host [data-reading-failed]')]).toEqual([['Ali'], null]);
});

test('a dialog ends with its closing: what it asked for comes to nobody', async () => {
  const page = await open();
  const dialog = page.dialog();
  const closed = vi.fn();
  const { close } = dialog.open('<h2>Edit</h2>', { onClose: closed });
  const late = dialog.get('/names');
  // Closing comes while the answer is still under way: the dialog's signal is aborted and its
  // reading refused, but the page below stays active.
  close();
  await expect(late).rejects.toThrow('This view has changed');
  expect([closed.mock.calls.length, dialog.signal.aborted, page.active()]).toEqual([1, true, true]);
});
