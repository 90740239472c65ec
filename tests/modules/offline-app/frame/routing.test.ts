// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { offerChoices } from '../../../../public/services/dialogs/narrow-choices.ts';
import { liveSaleReview } from '../../../../public/services/live-sale-review.ts';
import { signedIn } from '../../../../public/shared/owner-snapshot.ts';
import { closePages, openPages } from '../pages.ts';

afterEach(closePages);

test('the way back leads over the pages that were visited, each once', () => {
  const { shell, shown } = openPages();
  // Stock is asked for twice and counts as one step. The way is dashboard, stock, bills, so going
  // back gives stock, then dashboard, and then false ends the loop.
  for (const page of ['stock', 'stock', 'bills']) shell.go(page);
  const way: unknown[] = [];
  while (shell.shellBack()) way.push(shown());
  expect(way).toEqual(['stock', 'dashboard']);
  // Without a session the visit to bills leaves no step to return to.
  shell.S.authed = false;
  shell.go('bills');
  expect(shell.shellBack()).toBe(false);
});

test('a page that the role may not open leaves the person where they are', () => {
  vi.stubGlobal('ZarlenWorkspace', { allowed: (page: string) => page !== 'settings' });
  const { shell, shown, said } = openPages();
  shell.go('settings');
  expect([shown(), said()]).toEqual(['dashboard', 'This screen is not available for your role']);
});

// The third column is the page where the person ends up, the fourth the message. Null is an answer
// that brings no rights; undefined means that no answer comes at all.
test.each([
  ['allowed', ['pos'], 'pos', undefined],
  ['refused', [], 'dashboard', 'This feature is disabled for this business or role.'],
  ['unknown still', null, 'dashboard', 'This feature is disabled for this business or role.'],
  ['no answer for seconds', undefined, 'dashboard', 'This feature is disabled for this business or role.'],
])('a page that is opened before the device knows the rights waits for them: %s', async (_, rights, ends, says) => {
  const { shell, platform, shown, said } = openPages();
  // Null until refresh has resolved. pageAllowed then lets just the dashboard through, so a
  // refusal at this point could be wrong and has to wait.
  let known: readonly string[] | null = null;
  let answer = () => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  vi.stubGlobal('ZarlenBusinessAccess', {
    snapshot: () => known,
    pageAllowed: (id: string) => id === 'dashboard' || known?.includes(id) === true,
    refresh: () => answered.then(() => (known = rights ?? null)),
  });
  shell.go('stock');
  // Two pages are asked for while the rights are open. The later one counts: when pos is allowed,
  // pos opens and stock isn't shown or complained about.
  shell.go('pos');
  // Nothing has moved and nothing is said while the answer is out. The empty string becomes
  // undefined to match the table.
  expect([shown(), said() || undefined]).toEqual(['dashboard', undefined]);
  // Here answer isn't called, so the wait itself has to run out and end in the same refusal.
  if (rights === undefined) await platform.advance(5_000);
  else answer();
  await platform.settle();
  expect([shown(), said() || undefined]).toEqual([ends, says]);
});

test('leaving asks first while something is at stake, and goes there once it may', () => {
  const { shell, shown } = openPages();
  let leave = () => {};
  vi.stubGlobal('ZarlenDismissal', {
    guardRoute: vi.fn().mockImplementationOnce((run) => {
      // The guard keeps the continuation and returns true, which holds the visit back. It does so
      // once; later calls return undefined, so running the continuation goes through.
      leave = run;
      return true;
    }),
  });
  shell.go('bills');
  expect(shown()).toBe('dashboard');
  leave();
  expect(shown()).toBe('bills');
});

test('no report is open yet: its page is the list of reports', () => {
  const { shell, shown } = openPages();
  shell.go('report');
  expect(shown()).toBe('reports');
});

test('a screen of the server is drawn again after the book changed, with the query of its address; New Sale never', async () => {
  const { shell, platform } = openPages();
  const opened: string[] = [];
  const screen = (name: string) => async (body: HTMLElement, params: URLSearchParams) => {
    // Name and query joined by a space, so a visit without a query is recorded as the name with a
    // space at the end.
    opened.push([name, params].join(' '));
    body.append(name);
  };
  vi.stubGlobal('ZarlenModules', { routes: { '/aging-reports': screen('aging'), '/sales/new': screen('sale') } });
  // Ends on the dashboard, so that the next visit is a new arrival and not a repeat of the page
  // already shown.
  const visit = async (...target: Parameters<typeof shell.go>) => {
    shell.go(...target);
    await platform.settle();
    shell.go('dashboard');
  };
  await visit('agingreports');
  await visit('agingreports');
  await visit('salesnew');
  shell.persist();
  await visit('agingreports', false, '#/aging-reports?type=supplier');
  await visit('salesnew');
  // The menu leads to the page as a whole, not to the record that a link has opened there.
  await visit('agingreports');
  // Six visits, four drawings. The second visit finds its page still good; persist makes aging due
  // again but not the sale form, whose entries a new drawing would lose; the last visit draws
  // aging without the former query.
  expect(opened).toEqual(['aging ', 'sale ', 'aging type=supplier', 'aging ']);
});

test('on a phone, a screen of the server is drawn behind its head also where the session is confirmed meanwhile', async () => {
  vi.stubGlobal('matchMedia', () => Object.assign(new EventTarget(), { matches: true }));
  const { shell, session, platform } = openPages();
  const show = async (body: HTMLElement) => body.append('Who owes how long');
  vi.stubGlobal('ZarlenModules', { routes: { '/aging-reports': show } });
  shell.go('agingreports');
  // The session changes between opening the page and drawing it, and the event announces this. The
  // screen must still arrive and not be dropped as outdated.
  session.generation += 1;
  platform.page.window.dispatchEvent(new Event('zarlen:tenant-active'));
  await vi.waitFor(async () => {
    await platform.advance(20);
    expect(shell.$('#mh-agingreports')?.textContent).toContain('Who owes how long');
  });
});

test('a customer chosen in this business waits for the sale form; one of the last business is dropped', () => {
  const { shell, session, platform, said } = openPages();
  const { HAND_OFF_STATE } = shell;
  const ready = () => platform.page.window.dispatchEvent(new Event('zarlen:sale-customers-ready'));
  const choose = (id: string) => {
    // Each choice is stamped with the generation of its moment. That stamp decides later whether
    // it still belongs to this business.
    HAND_OFF_STATE.pendingSaleCustomer = { id, generation: session.generation };
  };
  choose('c450');
  // There is no form yet, so the choice must outlast this event and be applied at the second one,
  // when the list is there.
  ready();
  const host = shell.$('#mh-salesnew');
  if (host) host.innerHTML = '<select id="saleCustomer"><option value="">Walk-in</option></select>';
  const list = shell.$<HTMLSelectElement>('#saleCustomer') as HTMLSelectElement;
  // More than the list shows at once.
  offerChoices(
    list,
    Array.from({ length: 500 }, (_, at) => [`c${at}`, `Customer ${at}`] as const),
  );
  ready();
  expect(list.value).toBe('c450');

  // The list runs from c0 to c499, so c500 is the first id it lacks. The direct call keeps waiting
  // without a word; the event means that the list is complete, and then the person is told.
  choose('c500');
  // Somebody new may be in the list that the form reads now.
  shell.applyPendingSaleCustomer();
  expect([HAND_OFF_STATE.pendingSaleCustomer, said()]).toEqual([expect.objectContaining({ id: 'c500' }), '']);
  ready();
  expect(said()).toContain('This customer isn’t uploaded yet.');

  // What is open for one customer isn't put on another's account, and nobody is chosen for a visit that came later.
  const review = liveSaleReview(platform.page, 'invoice', signedIn());
  list.value = 'c2';
  // An open draft keeps its customer c2. Putting c1 there would move that sale to another account.
  review.hasDraft = () => true;
  choose('c1');
  ready();
  expect([list.value, said()]).toEqual(['c2', expect.stringContaining('Another sale is open here.')]);
  review.hasDraft = () => false;
  choose('c1');
  // Leaving gives up the choice, so the event after it changes nothing although no draft is in the
  // way.
  shell.go('dashboard');
  ready();
  expect(list.value).toBe('c2');

  list.value = '';
  choose('c1');
  session.generation += 1;
  ready();
  // The old stamp no longer matches: the field stays empty, and the choice is cleared so that it
  // can't come up later.
  expect([list.value, HAND_OFF_STATE.pendingSaleCustomer]).toEqual(['', null]);
});
