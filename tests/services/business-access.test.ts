// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { createBusinessAccess } from '../../public/services/business-access.ts';
import { createWorkspace } from '../../public/services/frame/shell-workspace.ts';
import { ApiError } from '../../public/shared/api-error.ts';
import { type PageEventName, send } from '../../public/shared/events.ts';
import { MENU_GROUPS } from '../../public/shared/pages.ts';
import { allowedKeys } from '../../server/business/access.ts';
import { permissionsOf } from '../../server/business/roles.ts';
import { fakePlatform } from '../fakes/platform.ts';

// Each call of signedIn stubs globals and fills the body, so both are undone here; otherwise a
// session or a hidden button would carry over into the next test.
afterEach(() => {
  vi.unstubAllGlobals();
  document.body.replaceChildren();
});

/**
 * The neutral policy: nothing switched off, nothing denied. Tests that need a restriction spread
 * it and replace only the field they are about.
 */
const POLICY = { version: 1, revision: 3, disabled: [] as string[], role_denied: {} };
/** What the book server answers to that role in a business that has switched nothing off. */
const answerFor = (role: string) => ({
  allowed: allowedKeys({ book: { get: () => undefined } } as never, role),
  policy: POLICY,
  permissions: permissionsOf(role),
});

/**
 * Sets up the page, the session and the server before the access object is created, because it can
 * only find them through the document and the globals. The default answer is derived from the
 * role, so passing just a role keeps identity and rights in agreement; a test that passes its own
 * answer must match them itself.
 */
function signedIn({ role = 'owner', answer = answerFor(role) as unknown, markup = '' } = {}) {
  document.body.innerHTML = `<div id="zarlenRoot">${markup}</div>`;
  const platform = fakePlatform();
  const identity = { tenantId: 't1', userId: 'u1', role };
  const session = { context: vi.fn<() => object | null>(() => identity), generation: () => 1 };
  const get = vi.fn(async (_path: string, _options?: { signal?: AbortSignal }): Promise<unknown> => answer);
  vi.stubGlobal('ZarlenTenantSession', session);
  vi.stubGlobal('ZarlenUploader', { isAuthenticated: () => true, get });
  const access = createBusinessAccess(platform);
  const tell = (event: PageEventName | 'focus') => platform.page.window.dispatchEvent(new Event(event));
  // The session is emptied before the event goes out, so a listener that looks up the context
  // during the reset already finds nobody signed in.
  const release = () => {
    session.context.mockReturnValue(null);
    tell('zarlen:tenant-reset');
  };
  return { access, platform, get, tell, release, session };
}

/**
 * The stored copy is bound to business, user and role: t1, u1 and owner here, the identity that
 * signedIn uses by default.
 */
const KEY = 'zarlen_feature_policy_v1:t1:u1:owner';
const unavailable = () => vi.spyOn(console, 'warn').mockImplementation(() => {});

test('the owner opens every page of the menu', async () => {
  const { access, platform } = signedIn();
  await platform.settle();
  const pages = MENU_GROUPS.flatMap((group) => group.pages);
  // Comparing the refused pages with an empty list, rather than counting them, makes a failure
  // name the pages concerned.
  expect(pages.filter((id) => !access.pageAllowed(id))).toEqual([]);
});

test('before the sign-in nothing is refused; without a policy everything but the pages that need none', async () => {
  unavailable();
  // This answer has rights but no policy. That counts as not knowing: bills and the customers
  // request are refused, while the dashboard, which needs no policy, stays open.
  const { access, platform, release } = signedIn({ answer: { allowed: 'all' } });
  await platform.settle();
  // A function, because the same three questions are put again after the release, when nobody is
  // signed in and all of them are answered with yes.
  const answers = () => [access.may('GET', '/customers'), access.pageAllowed('bills'), access.pageAllowed('dashboard')];
  expect(answers()).toEqual([false, false, true]);
  release();
  expect(answers()).toEqual([true, true, true]);
});

test('what is switched off is refused to the owner too; what is denied to a role, only to others', async () => {
  const policy = {
    ...POLICY,
    disabled: ['accounting.journals', 'sales.returns'],
    role_denied: { owner: ['sales.invoices.create'] },
  };
  const { access, platform } = signedIn({ answer: { ...answerFor('owner'), policy } });
  await platform.settle();
  // The journal closes because accounting.journals is switched off for the whole business. The new
  // sale stays open although role_denied names the owner, since a denial by role does not bind
  // that role.
  expect([access.pageAllowed('journal'), access.pageAllowed('salesnew')]).toEqual([false, true]);
  // The reversals that wait for the owner are decided there.
  expect(access.pageAllowed('returns')).toBe(true);
  // The same denied feature under cashier does take effect: creating an invoice closes, but the
  // list of invoices stays open, as only the create part was denied.
  const denied = { ...policy, role_denied: { cashier: ['sales.invoices.create'] } };
  const till = signedIn({ role: 'cashier', answer: { ...answerFor('cashier'), policy: denied } });
  await till.platform.settle();
  expect([till.access.pageAllowed('salesnew'), till.access.pageAllowed('invoices')]).toEqual([false, true]);
});

test('a permission closes a page only where the server lists the permissions', async () => {
  // Drops the permissions from the answer. A missing list must not be read as an empty one, so
  // purchases stays open until the second answer brings a list without a permission for it.
  const { permissions: _, ...older } = answerFor('owner');
  const { access, platform, get } = signedIn({ answer: older });
  await platform.settle();
  expect(access.pageAllowed('purchases')).toBe(true);
  get.mockResolvedValue({ ...older, permissions: ['invoice.view'] });
  await access.refresh();
  expect([access.pageAllowed('purchases'), access.pageAllowed('invoices')]).toEqual([false, true]);
  expect([access.reportAllowed('tb'), access.reportAllowed('tb', ['print', 'export'])]).toEqual([true, true]);
  // The name toString exists on every ordinary object, so a plain property lookup would take it
  // for a known report. It must be refused just like a name that is not there at all.
  expect([access.reportAllowed('toString'), access.reportAllowed('none')]).toEqual([false, false]);
});

// The last column is whether selling goes on. No answer and a 503 say nothing about the rights, so
// the known ones remain; a 403 is a decision and ends them.
test.each([
  ['no answer', new Error('Failed to fetch'), true],
  ['a server that is down', new ApiError('Unavailable', { status: 503 }), true],
  ['a refusal', new ApiError('No', { status: 403 }), false],
])('after %s the till stays open: %s', async (_, failure, stays) => {
  unavailable();
  const { access, platform, get, tell } = signedIn();
  // With writes refused there is no stored copy to fall back on, so rights that survive the
  // failure must have been held in memory.
  platform.storage.local.refuses = 'writes';
  await platform.settle();
  // Time has to pass before focus leads to a new request; right after the start it would be
  // covered by the confirmation just received. The expected two calls are the start and this
  // focus.
  await platform.advance(2_000);
  get.mockRejectedValue(failure);
  tell('focus');
  await platform.settle();
  expect([get.mock.calls.length, access.pageAllowed('salesnew')]).toEqual([2, stays]);
});

test('who comes in on a new device gets their rights also when the first answers are lost', async () => {
  unavailable();
  const { access, platform, get, tell } = signedIn();
  await platform.settle();
  access.reset();
  // Only the next two requests fail; after them the mock falls back to its normal answer. The four
  // calls at the end are the start, the two lost ones and the retry that succeeds without any
  // further event.
  get.mockRejectedValueOnce(new Error('Failed to fetch')).mockRejectedValueOnce(new Error('Failed to fetch'));
  tell('zarlen:tenant-active');
  await platform.settle();
  expect(access.pageAllowed('salesnew')).toBe(false);
  await platform.advance(10_000);
  expect([access.pageAllowed('salesnew'), get.mock.calls.length]).toEqual([true, 4]);
});

test('who signs in again on an open page is later told their rights as they are then', async () => {
  const { access, platform, get, tell } = signedIn();
  await platform.settle();
  access.askEarly({ tenantId: 't1', userId: 'u1', role: 'owner' });
  // The rights shrink after the early request was made. The focus two seconds later has to bring
  // in the shorter list, which leaves purchases closed.
  get.mockResolvedValue({ ...answerFor('owner'), permissions: ['invoice.view'] });
  await platform.advance(2_000);
  tell('focus');
  await platform.settle();
  expect(access.pageAllowed('purchases')).toBe(false);
});

test('an equal answer keeps the very object, and one confirmation serves the whole start', async () => {
  const { access, platform, get, tell } = signedIn();
  await platform.settle();
  const first = access.snapshot();
  for (const event of ['zarlen:tenant-active', 'focus'] as const) tell(event);
  send(platform.page, 'zarlen:book-lock', { locked: false } as never);
  await platform.settle();
  expect(get).toHaveBeenCalledTimes(1);
  // The clone is equal in content but a different object, so the identity check below can only
  // pass if the old snapshot is kept. The three calls are the start, the explicit refresh and the
  // changed modules, which ask again even shortly after a confirmation.
  get.mockResolvedValue(structuredClone(answerFor('owner')));
  await access.refresh();
  tell('zarlen:modules-changed');
  await platform.settle();
  // Identity is compared with === inside the array because toEqual alone would also accept an
  // equal copy.
  expect([get.mock.calls.length, access.snapshot() === first]).toEqual([3, true]);
});

test('an answer for a business that was let go is neither used nor kept', async () => {
  const { access, platform, get, release, session } = signedIn();
  await platform.settle();
  expect(platform.storage.local.readJson(KEY)).toMatchObject({ identity: KEY, value: { policy: POLICY } });
  let answer = (_: unknown) => {};
  // The promise hands out its resolver, so the test decides when the answer arrives: after the
  // release, while the refresh is still waiting.
  get.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const late = access.refresh();
  release();
  expect(get.mock.calls.at(-1)?.[1]?.signal?.aborted).toBe(true);
  // The mock answers despite the abort, as a response already under way might. The caller gets
  // null, and neither the snapshot nor the storage may be filled again.
  answer(answerFor('owner'));
  expect([await late, access.snapshot(), platform.storage.local.read(KEY)]).toEqual([null, null, null]);
  // Another business without rights of its own is refused. Nothing from t1 carries over, and it is
  // not treated like the state before sign-in, where everything is open.
  session.context.mockReturnValue({ tenantId: 't2', userId: 'u1', role: 'owner' });
  expect(access.may('GET', '/customers')).toBe(false);
});

test('a locked book takes the policy away, and a sign-out from there its copy too', async () => {
  const { access, platform, release } = signedIn();
  await platform.settle();
  const lock = (locked: boolean) => send(platform.page, 'zarlen:book-lock', { locked } as never);
  // Without a network no new answer can arrive, so the rights that return on unlocking must come
  // from what was kept on the device.
  platform.network.cut();
  lock(true);
  expect(access.may('GET', '/customers')).toBe(false);
  lock(false);
  expect(access.may('GET', '/customers')).toBe(true);
  // Locked again before the release, so the sign-out happens while the policy is already
  // withdrawn. The stored copy must go all the same.
  lock(true);
  release();
  expect(platform.storage.local.read(KEY)).toBeNull();
});

test('the page shows what the role may use, and gives back only what the policy took', async () => {
  // The buttons cover two origins of being closed: shut, asleep and off are closed by the markup
  // itself, while the others start open and can only be closed by the policy. Those closed
  // beforehand must still be closed once the policy is relaxed.
  const { platform, get, tell } = signedIn({
    answer: { ...answerFor('owner'), policy: { ...POLICY, disabled: ['purchases.bills', 'sales.printing'] } },
    markup: `
      <button id="entry" data-go="bills" data-workspace-available="true"></button>
      <button id="shut" data-go="bills" data-workspace-available="false" hidden></button>
      <button id="asleep" data-go="bills" hidden></button>
      <button id="open" data-go="customers"></button>
      <div class="business-capabilities">
        <button id="tool" data-daily="go" data-value="bills"></button>
        <button id="off" data-daily="go" data-value="bills" disabled></button>
      </div>
      <button id="goods" data-sheet="grn"></button><button id="person" data-sheet="customer"></button>
      <button id="printInv"></button><button id="downloadInvPdf"></button>`,
  });
  // Turns each button into a short text such as "entry hidden" or "tool disabled", so one
  // comparison covers both flags in document order.
  const state = () =>
    [...document.querySelectorAll('button')].map((button) =>
      [button.id, button.hidden && 'hidden', button.disabled && 'disabled'].filter(Boolean).join(' '),
    );
  await platform.settle();
  expect(state()).toEqual([
    ...['entry hidden', 'shut hidden', 'asleep hidden', 'open', 'tool disabled', 'off disabled'],
    ...['goods hidden', 'person', 'printInv hidden', 'downloadInvPdf hidden'],
  ]);
  document.getElementById('zarlenRoot')?.insertAdjacentHTML('beforeend', '<p><button id="late" data-go="bills"></p>');
  // The button was added after the rights were applied, and the page reacts to the insertion with
  // a delay, hence the waiting instead of an immediate check.
  await vi.waitFor(() => expect(state().at(-1)).toBe('late hidden'));
  get.mockResolvedValue(answerFor('owner'));
  tell('zarlen:capability-policy-saved');
  await platform.settle();
  expect(state()).toEqual([
    ...['entry', 'shut hidden', 'asleep hidden', 'open', 'tool', 'off disabled'],
    ...['goods', 'person', 'printInv', 'downloadInvPdf', 'late'],
  ]);
});

test.each([
  ['accountant', true, ['/settings?section=tax', '/reorder']],
  ['employee', false, ['/reorder', '/conflicts?x=1']],
])('on the pages for the role %s no link leads to a page that refuses them', async (role, owns, gone) => {
  vi.stubGlobal('DodevaVhell', { owns });
  const paths = ['/inventory', '/customers', ...gone];
  // This link leads to a refused page too, but it carries the name of an item. Hiding it would
  // remove the name from the page, so it has to stay visible.
  const names = '<a href="#/reorder"><b>Rice</b></a>';
  const markup = paths.map((path) => `<a class="btn" href="#${path}"></a>`).join('') + names;
  const { access, platform } = signedIn({ role, markup });
  vi.stubGlobal('ZarlenBusinessAccess', access);
  vi.stubGlobal('ZarlenWorkspace', createWorkspace(platform));
  await platform.settle();
  const hidden = [...document.querySelectorAll('a')].filter((link) => link.hidden);
  // The slice drops the leading #, so "#/reorder" is compared as "/reorder". The match allows
  // further hidden links; the next check rules out the name and the customers page.
  expect(hidden.map((link) => link.getAttribute('href')?.slice(1))).toEqual(expect.arrayContaining(gone));
  expect(hidden.some((link) => link.textContent === 'Rice' || link.href.endsWith('/customers'))).toBe(false);
});

test('who asked for the rights while they changed hears the new ones', async () => {
  const { access, get, tell } = signedIn();
  // This request never answers by itself and fails only when its signal is aborted, which keeps
  // the refresh pending until the second change of modules.
  get.mockImplementation((_path, { signal } = {}) => new Promise((_, fail) => signal?.addEventListener('abort', fail)));
  tell('zarlen:modules-changed');
  const asked = access.refresh();
  get.mockResolvedValue(answerFor('owner'));
  tell('zarlen:modules-changed');
  // The aborted request must not surface as an error: the waiting caller is carried over to the
  // newer request and receives its policy.
  expect(await asked).toMatchObject({ policy: POLICY });
});

test('a document leaves only with a right that the server confirms at that moment', async () => {
  const { access, platform, get, tell } = signedIn();
  await platform.settle();
  await access.authorize('sales.invoices', 'print');
  expect(get.mock.calls.at(-1)?.[0]).toBe('/capabilities/access?feature=sales.invoices&action=print');
  const refusal = new ApiError('Your role may not do this.', { status: 403 });
  get.mockRejectedValueOnce(refusal);
  // The very same error object has to come through, so the caller can show the server's own
  // message and read its status.
  await expect(access.authorize('sales.invoices', 'print')).rejects.toBe(refusal);
  const late = access.authorize('sales.invoices', 'print');
  // The server would have agreed here, but the rights changed while the question was open, so the
  // consent no longer counts.
  tell('zarlen:modules-changed');
  await expect(late).rejects.toThrow('The business access context changed. Review this document again.');

  await access.authorize('sales.invoices', 'print', { offline: true });
  const till = signedIn({ role: 'cashier' });
  await till.platform.settle();
  till.platform.network.cut();
  await expect(till.access.authorize('sales.invoices', 'print')).rejects.toThrow('Reconnect to authorize');
  // The network is still cut, yet the message now asks for a sign-in: the missing session is
  // reported ahead of the missing connection.
  till.release();
  await expect(till.access.authorize('sales.invoices', 'print')).rejects.toThrow('Connect and sign in');
});
