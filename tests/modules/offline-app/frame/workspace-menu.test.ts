// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { installWorkspaceMenu } from '../../../../public/modules/offline-app/frame/workspace-menu.ts';
import { createWorkspace } from '../../../../public/services/frame/shell-workspace.ts';
import { type SyncPresentation, send } from '../../../../public/shared/events.ts';
import { localKeys } from '../../../../public/shared/storage-keys.ts';
import { fakePlatform } from '../../../fakes/platform.ts';
import { closePages, openPages } from '../pages.ts';

/**
 * Serves the table of roles alone, where the role is passed in. Tests of the menu make their own
 * workspace on the platform of their shell.
 */
const workspace = createWorkspace(fakePlatform());

// Developer tools are off unless a test turns them on, so their entries don't show up in the other
// tests.
beforeEach(() => vi.stubGlobal('ZarlenDeveloperTools', { enabled: () => false }));
afterEach(() => {
  closePages();
  // This global isn't set through vi.stubGlobal here, so it is deleted by hand; the next test
  // would otherwise search in a menu that is gone.
  Reflect.deleteProperty(globalThis, 'ZarlenWorkspaceUI');
});

/** The shell's pages with the finished menu. */
function openMenu({ openGroups, get }: { openGroups?: string; get?: () => Promise<unknown> } = {}) {
  const switchBusiness = vi.fn(async (_id: string) => {});
  const pages = openPages({
    ...(get && { get }),
    more: [
      () => ({ switchBusiness }),
      (shell) => {
        const { platform } = shell;
        // Must be written before installWorkspaceMenu runs below, because the tests expect the
        // groups to stand that way from the start.
        if (openGroups) platform.storage.local.write(localKeys.openMenuGroups, openGroups);
        // The menu asks this global what the role may open, so it has to exist before the menu is
        // installed.
        vi.stubGlobal('ZarlenWorkspace', createWorkspace(platform));
        return installWorkspaceMenu(shell);
      },
    ],
  });
  const { shell, platform } = pages;
  const entry = (page: string) => shell.$<HTMLButtonElement>(`.workspace-group [data-go="${page}"]`);
  // An entry that doesn't exist gives undefined and so counts as not offered, the same as a hidden
  // one.
  const isOffered = (page: string) => entry(page)?.hidden === false;
  const group = (key: string) => shell.$<HTMLDetailsElement>(`[data-group="${key}"]`);
  const search = (text: string) => {
    const field = shell.$<HTMLInputElement>('#workspaceMenuSearch');
    if (field) field.value = text;
    field?.dispatchEvent(new Event('input'));
  };
  // Reads innerHTML so that the marks around found words, and the escaping of the rest, can be
  // compared.
  const found = () => shell.$$('.workspace-group .nav:not([hidden]) .nl').map(({ innerHTML }) => innerHTML);
  // Sends a complete report in which nothing waits, and lets a test replace single facts.
  const tell = (facts: Partial<SyncPresentation>) =>
    send(platform.page, 'zarlen:sync-presented', {
      label: 'Uploads waiting',
      online: true,
      pending: 0,
      held: 0,
      active: false,
      stale: false,
      ...facts,
    });
  const badge = (page: string) => {
    const found = entry(page)?.querySelector<HTMLElement>('.workspace-badge');
    // A hidden badge counts as none, whatever text it still holds. A visible one gives tone and
    // number, such as warning 5.
    return found?.hidden ? null : `${found?.dataset.tone} ${found?.textContent}`;
  };
  return { ...pages, entry, isOffered, group, search, found, tell, badge, switchBusiness };
}

// Role names are matched exactly: Owner with a capital and an empty role open nothing, not even
// the dashboard.
test.each([
  ['owner', ['settings', 'stock', 'journal', 'reports', 'pos', 'workspace-ai'], []],
  ['accountant', ['journal', 'reports', 'workspace-voice'], ['pos', 'stock', 'lowstock', 'settings', 'users']],
  ['cashier', ['pos', 'stock', 'customers'], ['journal', 'reports', 'payroll', 'workspace-voice']],
  ['viewer', ['reports', 'stock', 'inventoryregister'], ['journal', 'pos', 'bills', 'audit']],
  ['Owner', [], ['dashboard']],
  ['', [], ['dashboard', 'stock']],
])('what the role "%s" may open', (role, open, closed) => {
  // Both lists go through the filter and just the open pages may come out, so a missing right and
  // one too many fail alike.
  expect([...open, ...closed].filter((page) => workspace.allowed(page, role))).toEqual(open);
});

test('the menu offers what role, modules, kind of business and this device allow', () => {
  const { shell, business, isOffered, platform } = openMenu();
  const offered = () => ['stock', 'settings', 'mfg', 'integrations'].filter(isOffered);
  expect(offered()).toEqual(['stock', 'settings']);

  vi.stubGlobal('ZarlenDeveloperTools', { enabled: () => true });
  send(platform.page, 'zarlen:developer-tools-changed');
  // Changing the kind of business sends no event, so the menu is told to look again by the call
  // below.
  shell.S.biz = 'manufacturing';
  shell.updateWorkspaceMenu();
  expect(offered()).toEqual(['stock', 'settings', 'mfg', 'integrations']);

  // Who makes goods turns production on there.
  shell.applyModuleVisibility(['pos']);
  // With pos as the one module, stock goes. Mfg stays although no module for it is on, because its
  // page is where it gets switched on.
  expect(offered()).toEqual(['settings', 'mfg', 'integrations']);
  business.role = 'accountant';
  // The reset makes the menu read the role again. All four pages are closed to an accountant, who
  // gets journal and the microphone instead.
  send(platform.page, 'zarlen:tenant-reset');
  expect([offered(), isOffered('journal'), shell.$('#zarlenMic')?.hidden]).toEqual([[], true, false]);
});

test('a search finds an entry by its label, its group and its English name, and marks the words', () => {
  const { shell, search, found, entry } = openMenu();
  search('  Sales INV ');
  // Spaces around the search and the case of its letters don't matter. The mark wraps the label's
  // own letters, here Sales Inv, and leaves the rest outside.
  expect(found()).toEqual(['<mark>Sales Inv</mark>oices']);
  expect(shell.$('.workspace-matches')?.textContent).toBe('1 match');

  const label = entry('grn')?.querySelector('.nl');
  // The label is now in Urdu and no longer holds the word searched for, so the hit has to come
  // from the group or the English name.
  if (label) label.textContent = 'مال آیا';
  search('inventory');
  expect(found()).toContain('مال آیا');
  search('<b>rice');
  // What was typed is repeated as text. The tag is still readable as such, so it didn't become an
  // element.
  expect(shell.$('.workspace-empty')?.textContent).toContain('“<b>rice”');
  // A suggestion runs its own search, which replaces the one without a result.
  shell.$('[data-suggest="stock"]')?.click();
  expect(found()).toContain('<mark>Stock</mark> &amp; Items');
});

test('Enter opens the page of that name before others that have to do with it', () => {
  const { shell, search, entry } = openMenu();
  const opened: string[] = [];
  // The listeners record which entry was pressed. One name in the list means that Enter pressed
  // the best match and not both.
  for (const id of ['generalledger', 'parties']) entry(id)?.addEventListener('click', () => opened.push(id));
  search('khata');
  // Must be cancelable, as in a browser, for preventDefault to have any effect on it.
  const enter = new KeyboardEvent('keydown', { key: 'Enter', cancelable: true });
  shell.$('#workspaceMenuSearch')?.dispatchEvent(enter);
  expect(opened).toEqual(['parties']);
});

test('neither a search nor the simple view brings back what the business hides', () => {
  vi.stubGlobal('ZarlenInterfaceMode', {
    effective: () => 'simple',
    get: () => 'simple',
    isPhone: () => true,
    apply: () => 'simple',
    subscribe: () => () => {},
    simpleIds: ['dashboard', 'bills'],
  });
  const { shell, search, entry, isOffered } = openMenu();
  const bills = entry('bills');
  // The business's own mark, kept apart from that of the simple view. Bills is among the simple
  // ids, so this mark alone is what hides it.
  Object.assign(bills?.dataset ?? {}, { businessHidden: 'true' });
  shell.updateWorkspaceMenu();
  const narrowed = () => entry('journal')?.dataset.interfaceHidden;
  expect([isOffered('bills'), narrowed()]).toEqual([false, 'true']);
  // Both Bills and Journal contain the letter. The search lifts the limit of the simple view for
  // journal but leaves bills hidden, and an empty search brings the limit back.
  search('l');
  expect([isOffered('bills'), isOffered('journal'), narrowed()]).toEqual([false, true, undefined]);
  search('');
  expect([isOffered('bills'), narrowed()]).toEqual([false, 'true']);
});

test('the device remembers which groups the person closed, and nothing of what a search or a visit opened', async () => {
  const { shell, platform, group, search } = openMenu({ openGroups: '{"sales":false,"inventory":false,"old":true}' });
  const kept = () => platform.storage.local.readJson(localKeys.openMenuGroups);
  const open = () => ['sales', 'inventory', 'purchases'].filter((key) => group(key)?.open);
  // Purchases isn't mentioned in the memory and is open: a group counts as open until the person
  // closes it.
  expect(open()).toEqual(['purchases']);
  search('stock');
  expect(open()).toContain('inventory');
  search('');
  expect(open()).toEqual(['purchases']);
  shell.go('invoices');
  // The menu follows the page a moment later, so the clock has to move before the group is looked
  // at.
  await platform.advance(40);
  expect(open()).toEqual(['sales', 'purchases']);
  // Sales was opened by the visit, yet it is still stored as closed. Otherwise one visit would
  // undo what the person chose.
  expect(kept()).toEqual({ sales: false, inventory: false, old: true });

  group('purchases')?.querySelector('summary')?.click();
  // A click on the heading is the person's own choice and is stored. The other entries are carried
  // along, even old, which the click had nothing to do with.
  expect(kept()).toEqual({ sales: false, inventory: false, old: true, purchases: false });
});

test('an unreadable memory opens every group', () => {
  // This is valid JSON but a list, not a record of groups, and is treated as if nothing had been
  // remembered.
  const { shell } = openMenu({ openGroups: '[true]' });
  expect(shell.$$<HTMLDetailsElement>('.workspace-group').every(({ open }) => open)).toBe(true);
});

test('the foot of the menu says how the sync stands', () => {
  const { shell, tell, badge } = openMenu();
  const foot = shell.$('.workspace-foot') ?? undefined;
  const said = (facts: Partial<SyncPresentation>) => {
    tell(facts);
    // Joins just the visible parts of the first line, so hidden wording for another state doesn't
    // count.
    const words = shell.$$('p:first-of-type > :not([hidden])', foot).map(({ textContent }) => textContent);
    return [badge('sync'), foot?.dataset.state, words.join('')];
  };
  expect(said({ pending: 5 })).toEqual(['warning 5', 'online', 'Online · Uploads waiting']);
  // Held records come before waiting ones: with 5 pending and 3 held the badge says 3 in the tone
  // danger, and the foot changes to warning.
  expect(said({ pending: 5, held: 3 })).toEqual(['danger 3', 'warning', 'Online · Uploads waiting']);
  expect(said({ pending: null, held: null, label: '' })).toEqual([null, 'online', 'Online']);
  expect(said({ online: false })).toEqual([null, 'offline', 'Offline · changes saved on device']);
  // A stale state outranks offline in the colour of the foot, while the words stay the same.
  expect(said({ online: false, stale: true })).toEqual([null, 'warning', 'Offline · changes saved on device']);
  // A running sync outranks the warning in the foot. The badge keeps showing the held record, so
  // it isn't overlooked meanwhile.
  expect(said({ active: true, held: 1 })).toEqual(['danger 1', 'syncing', 'Online · Uploads waiting']);
});

test('badges count only what is known, and go with the person', () => {
  const { platform, badge } = openMenu();
  const counts = (lowstock: number | null) => {
    send(platform.page, 'zarlen:attention-counts', { lowstock, alerts: null });
    return badge('lowstock');
  };
  // Just a whole number above zero makes a badge. Zero, a negative number, a fraction and an
  // unknown count show none.
  expect([4, 0, -1, 2.5, null].map(counts)).toEqual(['warning 4', null, null, null, null]);
  // Brings the badge back first, since the last count was null and there would be nothing for the
  // cleared session to remove.
  counts(4);
  send(platform.page, 'zarlen:session-cleared');
  expect(badge('lowstock')).toBeNull();
});

/**
 * The angle brackets in the first name show whether names are put in as text. The current business
 * is listed but can't be chosen.
 */
const SHOPS = {
  shops: [
    { tenant_id: 't1', shop_name: 'Karim <Store>', current: true },
    { tenant_id: 't2', shop_name: 'Second', current: false },
  ],
};

test('another business is chosen from the list, and a refusal leaves the list there', async () => {
  const { shell, platform, click, switchBusiness } = openMenu({ get: async () => SHOPS });
  const panel = shell.$('.workspace-popover');
  const rows = () =>
    shell.$$<HTMLButtonElement>('.btn', panel ?? undefined).map((row) => [row.textContent, row.disabled]);
  click('#workspaceBusiness');
  await platform.settle();
  const listed = [
    ['Karim <Store> · Current', true],
    ['Second', false],
    ['Close', false],
  ];
  expect(rows()).toEqual(listed);

  switchBusiness.mockRejectedValueOnce(new Error('Sync the pending records.'));
  // Row 1 is Second, the business that can be chosen. After the refusal its button must be enabled
  // again, as the same row is pressed once more below.
  shell.$$('.btn', panel ?? undefined)[1]?.click();
  await platform.settle();
  expect([panel?.querySelector('p')?.textContent, rows()]).toEqual(['Sync the pending records.', listed]);
  shell.$$('.btn', panel ?? undefined)[1]?.click();
  await platform.settle();
  // The switch gets the tenant id, not the name, and the list closes once it has succeeded.
  expect([panel?.hidden, switchBusiness.mock.lastCall]).toEqual([true, ['t2']]);
});

test('a list that is incomplete, late or somebody else’s is not shown', async () => {
  let answer = (_: unknown) => {};
  const get = () =>
    new Promise((resolve) => {
      // Each request replaces this function, so calling answer replies to the latest one.
      answer = resolve;
    });
  const { shell, platform, click, session } = openMenu({ get });
  const panel = shell.$('.workspace-popover');
  click('#workspaceBusiness');
  // The shop has no name. One incomplete row makes the whole list invalid, and a message is shown
  // in its place.
  answer({ shops: [{ tenant_id: 't2' }] });
  await platform.settle();
  expect(panel?.querySelector('p')?.textContent).toBe('Business list is incomplete');

  click('#workspaceBusiness');
  session.generation += 1;
  send(platform.page, 'zarlen:tenant-reset');
  // The answer comes after the session has changed. The panel was closed by the reset and must
  // stay closed and empty, or the shops of the former person would appear.
  answer(SHOPS);
  await platform.settle();
  expect([panel?.hidden, panel?.textContent]).toEqual([true, '']);

  shell.S.online = false;
  click('#workspaceBusiness');
  // No settling is needed here: without a connection the message is there at once and no request
  // is waited for.
  expect(panel?.querySelector('p')?.textContent).toMatch(/^Business switching needs a connection/);
});

test('what is rarely needed waits behind "More", where a search finds it and the device remembers who wants it', async () => {
  const { shell, platform, search, entry, group } = openMenu();
  const more = group('sales')?.querySelector<HTMLButtonElement>('.workspace-rest');
  const isSeen = (page: string) => entry(page)?.dataset.interfaceHidden === undefined;
  const seen = () => ['invoices', 'invoicing'].filter(isSeen);
  expect(seen()).toEqual(['invoices']);
  search('register');
  // The search shows the entry and hides the button, which would have nothing left to unfold.
  expect([seen(), more?.hidden]).toEqual([['invoices', 'invoicing'], true]);
  search('');
  shell.go('invoicing');
  await platform.advance(40);
  // A visit brings out the page that is open, not the others behind the button; debtors stays
  // away.
  expect([isSeen('invoicing'), isSeen('debtors')]).toEqual([true, false]);
  shell.go('invoices');
  await platform.advance(40);
  more?.click();
  expect(seen()).toEqual(['invoices', 'invoicing']);
  // Just the press on the button is stored, under the group's key with -more added. The search and
  // the visit before it left nothing.
  expect(platform.storage.local.readJson(localKeys.openMenuGroups)).toEqual({ 'sales-more': true });
});

// The first word of a row is the page, all that follow are searches that must lead to it, in
// English, Urdu and Urdu in Latin letters.
test.each([
  ['profitloss', 'munafa', 'what did I earn', 'profit this month', 'kitna kamaya', 'منافع', 'میں نے کتنا کمایا'],
  ['parties', 'ادھار', 'who owes me', 'udhaar khata'],
  ['collections', 'paise lene hain', 'unpaid bills', 'وصولی'],
  ['creditors', 'who do I owe', 'kis ko paise dene hain', 'کس کو پیسے دینے ہیں'],
  ['cashregisters', 'galla', 'cash short', 'cash count', 'count the cash', 'paise kam', 'نقدی کی گنتی'],
  ['expenses', 'kharcha', 'rent', 'dukan ka kiraya', 'bijli ka bill', 'کرایہ', 'خرچہ'],
  ['taxcash', 'tax', 'sales tax return', 'gst', 'ٹیکس'],
  ['detailedreports', 'best selling', 'best selling products', 'sabse zyada bikne wali', 'سب سے زیادہ بکنے والی چیز'],
  ['stockadj', 'expired', 'write off', 'waste', 'stock count', 'count stock', 'maal kharab', 'zaya', 'ginti', 'ضائع'],
  ['payroll', 'salary', 'staff salary', 'tankhwah', 'تنخواہ'],
  ['lowstock', 'running out', 'maal khatam', 'کم مال'],
  ['returns', 'refund', 'maal wapas', 'واپسی'],
  ['stock', 'stock & items', 'maal kitna hai', 'مال'],
  ['users', 'add a cashier', 'password', 'ملازم'],
])('%s is found by what people call it, in the menu and among the first of the top bar', (page, ...texts) => {
  const { search, isOffered } = openMenu();
  const isFound = (text: string) => {
    search(text);
    const first = globalThis.ZarlenWorkspaceUI?.find(text).slice(0, 4);
    // Two conditions: the menu must offer the page, and the page must be among the first four hits
    // of find. A hit further down counts as not found.
    return isOffered(page) && first?.some(({ dataset }) => dataset.go === page);
  };
  // Collects the searches that failed, so a broken row names them instead of just saying false.
  expect(texts.filter((text) => !isFound(text))).toEqual([]);
});
