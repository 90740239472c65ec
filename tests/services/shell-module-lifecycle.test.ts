// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import {
  createModuleLifecycle,
  type ModuleLifecycleNeeds,
  type ModuleState,
} from '../../public/services/shell-module-lifecycle.ts';
import type { ModulePage } from '../../public/shared/module-page.ts';
import type { PageRoute } from '../../public/shared/page.ts';
import { fakePlatform } from '../fakes/platform.ts';

const USERS: ModulePage = { id: 'users', path: '/users', label: 'Users & Roles' };
/**
 * The offline copy lets this page be drawn without a connection; the offline member supplies the
 * notice and the button above it.
 */
const VOUCHER: ModulePage = {
  id: 'users',
  path: '/journal',
  label: 'Journal Voucher',
  offlineCopy: true,
  offline: { go: 'journal', label: 'Open Journal Entries', instead: 'Use Journal Entries.' },
};
const NEW_SALE: ModulePage = {
  id: 'salesnew',
  path: '/sales/new',
  label: 'New Sale',
  offlineCapability: 'sale.create',
};

/**
 * Session, context and book are this one object, so a comparison by identity finds them unchanged
 * from one reading to the next.
 */
const session = {};
const SIGNED_IN: ModuleState = {
  online: true,
  authenticated: true,
  generation: 1,
  tenantId: 't1',
  session,
  context: session,
  userId: 'u1',
  role: 'owner',
  book: session,
  locked: false,
};
const OFFLINE = { online: false, authenticated: false };

/** One page of the shell on screen, whose screen draws as `draw` says. */
function openPage(page: ModulePage, draw: PageRoute, more: Partial<ModuleState> = {}) {
  document.body.innerHTML = '<section id="p" class="page on"><div id="mh"></div></section>';
  const [section, host] = ['p', 'mh'].map((id) => document.getElementById(id) as HTMLElement);
  const platform = fakePlatform();
  const state = { ...SIGNED_IN, ...more };
  // The default authorizeOffline resolves, which allows the page. A test that wants a refusal
  // overrides it for one call.
  const calls = { mounted: vi.fn(), ready: vi.fn(), clearHandoff: vi.fn(), authorizeOffline: vi.fn(async () => {}) };
  const needs: ModuleLifecycleNeeds = {
    ...calls,
    modulePage: () => page,
    host: () => host ?? null,
    section: () => section ?? null,
    // Hands out a copy, so a change that a test makes to state is seen at the next reading and not
    // in one taken earlier.
    state: () => ({ ...state }),
    routes: () => ({ [page.path]: draw }),
    installStyle: () => true,
    params: () => new URLSearchParams('tab=gl'),
    // Scheduled work runs on the platform's fake timers, so a redraw or another try happens when a
    // test advances the clock.
    schedule: (work, delay) => void platform.timers.after(delay, work),
  };
  const lifecycle = createModuleLifecycle();
  const panel = () => host?.querySelector<HTMLElement>('[data-view-state]');
  return {
    section,
    host,
    platform,
    state,
    calls,
    needs,
    // Visits share one lifecycle, so a later open can overtake an earlier one.
    open: () => lifecycle.mount(needs, page.id),
    panel: () => [panel()?.dataset.viewState, panel()?.querySelector('b')?.textContent],
    text: () => host?.textContent ?? '',
  };
}

const drawing =
  (text: string): PageRoute =>
  async (body) =>
    void body.append(text);

const failing =
  (error: unknown): PageRoute =>
  async () => {
    throw error;
  };

// The voucher has an offline copy, but a locked book keeps it from being used. An error with
// status 403 gives the restricted view, and one without a status gives unavailable.
test.each<[string, ModulePage, PageRoute, Partial<ModuleState>, string, string]>([
  ['without a connection', USERS, drawing(''), OFFLINE, 'offline', 'This screen needs a connection'],
  ['offline with a locked book', VOUCHER, drawing(''), { ...OFFLINE, locked: true }, 'offline', 'This screen needs'],
  ['without a session', USERS, drawing(''), { authenticated: false }, 'unauthorized', 'Sign in to open this screen'],
  ['that isn’t there', { ...USERS, path: '' }, drawing(''), {}, 'unavailable', 'No record selected'],
  ['that the role may not read', USERS, failing({ message: 'No', status: 403 }), {}, 'restricted', 'Could not load'],
  ['that gets no answer', USERS, failing({}), {}, 'unavailable', 'Could not load Users & Roles'],
])('a screen %s says why it is not drawn', async (_case, page, draw, state, view, title) => {
  const { open, panel, calls } = openPage(page, draw, state);
  await open();
  expect(panel()).toEqual([view, expect.stringContaining(title)]);
  expect(calls.mounted).toHaveBeenLastCalledWith(page.id, false);
  expect(calls.ready).not.toHaveBeenCalled();
});

test('a path that this version lacks is named, and no object’s own name passes for one', async () => {
  // A plain object inherits constructor, so a simple lookup in the empty table would find a
  // function. The table must be asked for its own keys.
  const { needs, open, text } = openPage({ ...USERS, path: 'constructor' }, drawing(''));
  needs.routes = () => ({});
  await open();
  expect(text()).toContain('This screen (constructor) is not available in this version of Zarlen.');
});

test('a screen shows that it loads until it has something, gets its parameters, and brings its own heading', async () => {
  let end = () => {};
  // Each call puts a new resolver into end, so end releases the stage that is being waited for at
  // that time.
  const answered = () =>
    new Promise<void>((resolve) => {
      end = resolve;
    });
  const draw: PageRoute = async (body, params) => {
    await answered();
    body.innerHTML = `<h2 class="page-head">${params.get('tab')}</h2>`;
    await answered();
  };
  const { open, text, host, section, calls } = openPage(USERS, draw);
  const drawn = open();
  expect([text(), host?.getAttribute('aria-busy')]).toEqual(['Loading Users & Roles', 'true']);
  end();
  await vi.waitFor(() => expect(text()).toBe('gl'));
  // The page stops being busy as soon as it has content, though drawing goes on. Its own page-head
  // heading adds mod-titled to the section.
  expect([host?.getAttribute('aria-busy'), section?.className]).toEqual(['false', 'page on mod-titled']);
  // Being ready means that drawing has finished, which takes the second release.
  expect(calls.ready).not.toHaveBeenCalled();
  end();
  await drawn;
  expect(calls.ready).toHaveBeenCalledWith('users');
});

test('offline a screen is drawn from its copy, below the way to record something now', async () => {
  const { open, text, host } = openPage(VOUCHER, drawing('copy'), OFFLINE);
  await open();
  // The notice, the advice and the button stand before the copied content, in this order.
  expect(text()).toBe('Changes need a connectionUse Journal Entries.Open Journal Entriescopy');
  expect(host?.querySelector('button')?.dataset.go).toBe('journal');
});

test('the second visit is not touched by what becomes of the first', async () => {
  const ends: ((error?: Error) => void)[] = [];
  const draw: PageRoute = (body) =>
    new Promise((resolve, reject) => {
      const name = `drawing ${ends.length + 1}`;
      // Rejecting comes first and settles the promise, so the resolve after it has no effect. The
      // text is still appended, which plays a late drawing that goes on writing.
      ends.push((error) => {
        if (error) reject(error);
        body.append(name);
        resolve();
      });
    });
  const { open, text, calls } = openPage(USERS, draw);
  const first = open();
  const second = open();
  // The second visit ends first. The first then fails and writes, but neither its error nor its
  // text may reach the screen, and ready is called for the second alone.
  ends[1]?.();
  ends[0]?.(new Error('too late'));
  await Promise.all([first, second]);
  expect(text()).toBe('drawing 2');
  expect(calls.ready).toHaveBeenCalledOnce();
});

test.each([
  ['draws', drawing('')],
  ['fails', failing(new Error('No connection'))],
])('a screen that %s after the connection was lost is drawn again for what is left', async (_case, draw) => {
  const { open, panel, state, platform } = openPage(USERS, draw);
  const drawn = open();
  // The drawing has started and is not yet awaited, so the connection is lost in the middle of it.
  // Success and failure must both lead to the offline view.
  Object.assign(state, OFFLINE);
  await drawn;
  // The new drawing is scheduled and not immediate, so the clock has to move before the panel is
  // read.
  await platform.advance(150);
  expect(panel()).toEqual(['offline', 'This screen needs a connection']);
});

test('a screen of the server is drawn once, also when the book of a new device opens behind it', async () => {
  const { open, state, calls, platform } = openPage(USERS, drawing('users'), { book: undefined });
  const drawn = open();
  // The book changes from undefined to open during the drawing. Unlike a lost connection, this
  // must not cause a second drawing, even after a second on the clock.
  state.book = session;
  await drawn;
  await platform.advance(1_000);
  expect([calls.mounted.mock.calls, calls.ready.mock.calls]).toEqual([[['users', true]], [['users']]]);
});

test('a screen that was left while it was drawn is drawn at the next visit', async () => {
  const { open, section, calls, platform } = openPage(USERS, drawing('late'));
  const drawn = open();
  // Without the class on, the section is no longer the visible page. The mount is then taken back
  // with false, so the next visit draws it, and ready is not called.
  section?.classList.remove('on');
  await drawn;
  await platform.advance(1_000);
  expect(calls.mounted.mock.calls).toEqual([
    ['users', true],
    ['users', false],
  ]);
  expect(calls.ready).not.toHaveBeenCalled();
});

test('the first visits wait for the table of screens', async () => {
  const { needs, open, panel, text, platform } = openPage(USERS, drawing('people'));
  const { routes } = needs;
  // Undefined means that the table hasn't arrived yet, so the lifecycle shows that it loads and
  // tries again. An empty table would instead mean that the screen is lacking.
  needs.routes = () => undefined;
  open();
  expect(panel()).toEqual(['loading', 'Loading…']);
  // The first retry still finds no table and must schedule another; the one after it finds the
  // routes and draws.
  await platform.advance(150);
  needs.routes = routes;
  await platform.advance(150);
  expect(text()).toBe('people');
});

test('New Sale opens without a session once the device allows it, and keeps its customer when not', async () => {
  const { open, panel, text, calls } = openPage(NEW_SALE, drawing('till'), { ...OFFLINE, locked: true });
  // Only the first call is refused, and the second visit gets the default that allows it. The page
  // can open offline and with a locked book because authorizeOffline decides here.
  calls.authorizeOffline.mockRejectedValueOnce(new Error('Unlock this business book before opening New Sale.'));
  await open();
  expect(panel()).toEqual(['unavailable', 'Could not load New Sale']);
  expect(text()).toContain('Unlock this business book before opening New Sale.');
  // The handoff carries the customer into the sale, so a refusal must leave it for the next try.
  expect(calls.clearHandoff).not.toHaveBeenCalled();
  await open();
  expect(text()).toBe('till');
});

test('a page that could not be read is tried again from where it says so', async () => {
  // The first drawing fails and later ones use the real function, so the text can appear only if
  // the button in the error panel mounts the page again.
  const draw = vi.fn(drawing('The accounts')).mockRejectedValueOnce(new Error('No connection'));
  const { open, host, text } = openPage(USERS, draw);
  await open();
  host?.querySelector('button')?.click();
  await vi.waitFor(() => expect(text()).toBe('The accounts'));
});
