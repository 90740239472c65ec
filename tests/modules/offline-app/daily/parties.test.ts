// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { BookReadiness } from '../../../../public/local/book-readiness.ts';
import type { CanonicalReader } from '../../../../public/local/canonical-reads.ts';
import type { Section } from '../../../../public/modules/offline-app/context.ts';
import { installHeldBills } from '../../../../public/modules/offline-app/counter/counter-held-bills.ts';
import { installDailyControls } from '../../../../public/modules/offline-app/daily/daily-controls.ts';
import { installDailyGuards } from '../../../../public/modules/offline-app/daily/daily-guards.ts';
import { installDueLists } from '../../../../public/modules/offline-app/daily/due-lists.ts';
import { installKhata } from '../../../../public/modules/offline-app/daily/khata.ts';
import { installMessageSheet } from '../../../../public/modules/offline-app/daily/message-sheet.ts';
import { installPartyBalances } from '../../../../public/modules/offline-app/daily/party-balances.ts';
import { installPartyNotes } from '../../../../public/modules/offline-app/daily/party-notes.ts';
import { installPartyPage } from '../../../../public/modules/offline-app/daily/party-page.ts';
import { installPartyRegisters } from '../../../../public/modules/offline-app/daily/party-registers.ts';
import { installPartyWork } from '../../../../public/modules/offline-app/daily/party-work.ts';
import { installCreateRights } from '../../../../public/modules/offline-app/session/create-rights.ts';
import { ApiError } from '../../../../public/shared/api-error.ts';
import { emptyCounter } from '../../../../public/shared/counter-state.ts';
import { send } from '../../../../public/shared/events.ts';
import type { Party } from '../../../../public/shared/shell-records.ts';
import { moneyIn } from '../../../shared/money/fixture.ts';
import { closePages, openPages, WHOLE } from '../pages.ts';

// Checks the Khata, a party's page, the due lists and the notes as they work together on one set
// of pages. Two sources say what somebody owes: the server's report, served by the fake get, and
// the book on the device, read through __ZarlenCanonicalRead. open makes the two agree, and the
// tests then change one of them, call bookChanged or send an event, let the platform settle and
// read the screen. server and device are live objects, so a change to them counts from the next
// read on. The order matters: without settling, the old figures would still be there.
afterEach(closePages);

/**
 * sy tells whether somebody has been uploaded: 'x' here, and an empty one stands for a customer
 * whom the server doesn't know yet. The dash is what a missing phone looks like.
 */
const party = (c: string, n: string, more: Partial<Party> = {}): Party => ({ c, n, p: '—', uid: c, sy: 'x', ...more });

/** What the server says that people owe, each with what is overdue of it. */
const report = (dues: Readonly<Record<string, readonly [balance: string, overdue: string]>>, more = {}) => {
  // Somebody gets a row when part of their debt is overdue; the others appear in party_balances
  // alone.
  const rows = Object.entries(dues).filter(([, [, overdue]]) => Number(overdue) > 0);
  // Adds up the balances (0) or the overdue parts (1), so that the totals agree with the rows. For
  // the figures that open uses by default this gives 165.5 and 100, which leaves 65.5
  // unclassified. Passing a different total in more is how a test makes the report contradict
  // itself.
  const sum = (at: 0 | 1) => String(Object.values(dues).reduce((total, due) => total + Number(due[at]), 0));
  const none = { due_today: '0', upcoming: '0', no_due_date: '0' };
  return {
    as_of: '2026-03-10',
    currency: 'PKR',
    total_receivable: sum(0),
    overdue: sum(1),
    ...none,
    unclassified: String(Number(sum(0)) - Number(sum(1))),
    party_balances: Object.entries(dues).map(([id, [balance]]) => ({ id, balance })),
    rows: rows.map(([id, [, overdue]]) => {
      const dates = { oldest_due_date: '2026-03-01', newest_due_date: null };
      return { customer_id: id, customer_name: `The ${id}`, total: overdue, overdue, ...none, ...dates };
    }),
    ...more,
  };
};

/**
 * The device counts in hundredths and the report in decimals, so 15050 and '150.50' are the same
 * debt. A test that passes its own dues changes the report alone; the device keeps these figures
 * unless they are set too.
 */
function open(dues = report({ A: ['150.50', '100'], B: ['20.00', '0'], C: ['-5.00', '0'] })) {
  const device = new Map([
    ['A', 15050],
    ['B', 2000],
    ['C', -500],
  ]);
  const server = { dues: dues as unknown, notes: 'Pays on Fridays', pending: 0, book: WHOLE as BookReadiness };
  const later: Section = () => ({
    isOnItsWay: () => false,
    pendingCount: () => server.pending,
    openForm() {},
    gstUI() {},
    buildHub() {},
    posAll() {},
  });
  const sections = [installDailyControls, installDailyGuards, installCreateRights, installMessageSheet];
  const parties = [
    installPartyBalances,
    installKhata,
    installPartyPage,
    installPartyWork,
    installPartyNotes,
    installPartyRegisters,
  ];
  const get = vi.fn(async (path: string): Promise<unknown> => {
    // The id is the last character of the path, so customers here need ids of one letter.
    if (path.startsWith('/parties/')) return profile(path.slice(-1), server.notes);
    if (path === '/reports/collections') return server.dues;
    return { page: 1, has_more: false, rows: [] };
  });
  const pages = openPages({ more: [...sections, ...parties, installDueLists, installHeldBills, later] });
  Object.assign(pages.shell.COUNTER_STATE, emptyCounter());
  // Keeps the notes, so a later read gives back what was written, as a server would.
  const put = vi.fn(async (path: string, { notes }: { notes: string }) => {
    server.notes = notes;
    return profile(path.slice(-1), notes);
  });
  // openPages has already put an uploader there; its other methods are kept, and just these two
  // are replaced.
  Object.assign(globalThis.ZarlenUploader as object, { get, put });
  vi.stubGlobal('Money', moneyIn('PKR'));
  vi.stubGlobal('__ZarlenCanonicalRead', {
    available: () => true,
    snapshotStatus: () => server.book,
    partyBalance: (id: string) => device.get(id) ?? 0,
    partyStatement: () => [],
  } satisfies Partial<CanonicalReader>);
  const { shell, platform } = pages;
  Object.assign(shell.S, { cur: 'PKR', online: true });
  // Two of them are edge cases: C is archived, and D isn't uploaded and has the name of A but for
  // a space and a capital.
  shell.D.customers = [
    party('A', 'Ayesha'),
    party('B', 'Bilal'),
    party('C', 'Chand', { arch: 1 }),
    party('D', ' ayesha', { sy: '' }),
  ];
  const text = (selector: string) => shell.$(selector)?.textContent?.replace(/\s+/g, ' ').trim();
  const press = async (action: string, value = '') => {
    // Both attributes have to match. Where no such button is on screen nothing is clicked, so the
    // expectation after a press also tells whether the button was there.
    shell.$(`[data-daily="${action}"][data-value="${value}"]`)?.click();
    await platform.settle();
  };
  const balances = () => shell.$$('[data-party-balance]').map(({ textContent }) => textContent?.trim());
  return { ...pages, device, server, get, put, text, press, balances };
}

/**
 * open refers to this before the line has run, which is fine because it is needed only once a
 * request comes in.
 */
const profile = (id: string, notes: string) => ({ id, partyType: 'customer', displayName: id, notes });

test('a customer owes the same in the list and on their page, and what isn’t sent yet counts', async () => {
  const { shell, platform, server, device, balances, press, text } = open();
  shell.go('parties');
  await platform.settle();
  // D isn't known to the server, so there is no figure to show for them yet.
  expect(balances()).toEqual(['150.50', '20.00', '-5.00', 'Pending sync']);
  expect(text('[data-khata-list]'), 'who is archived stays in the list').toContain('Chand Archived');
  device.set('A', 25050);
  server.pending = 1;
  shell.bookChanged();
  await platform.settle();
  // With something waiting to be sent the device knows more than the server, whose report still
  // says 150.50.
  expect(balances()[0]).toBe('250.50');
  await press('party', 'cu:A');
  expect(text('[data-party-balances]')).toContain('PKR 250.50Customer owes you');
  // Nobody is overdue in this report, so its rows add up to 0 while its total claims 2. The dues
  // are refused for that, and the balance from the device stays.
  server.dues = report({ A: ['1', '0'] }, { overdue: '2' });
  shell.bookChanged();
  await platform.settle();
  expect(text('#dailyPartyDues')).toContain('The report control total does not agree');
  expect(text('[data-party-balances]')).toContain('PKR 250.50');
});

test('while the books are downloading no half of them stands for what somebody owes', async () => {
  const { shell, platform, server, balances, text } = open();
  server.book = { ready: false, reason: 'Your books aren’t fully on this device yet.', pending: null };
  server.pending = 1;
  shell.go('parties');
  await platform.settle();
  // Something is waiting here too, but half a book would give wrong sums, so the server's figures
  // are taken as they are.
  expect(balances()).toEqual(['150.50', '20.00', '-5.00', 'Pending sync']);
  shell.S.online = false;
  shell.bookChanged();
  await platform.settle();
  // Without a connection neither source is left. The page says so rather than show a 0 that looks
  // like no debt.
  expect(balances()).toEqual(['Book unavailable', 'Book unavailable', 'Book unavailable', 'Pending sync']);
  expect(text('[data-khata-source]')).toContain('This device doesn’t have all your books yet.');
  server.book = { ...WHOLE, partial: true };
  shell.bookChanged();
  await platform.settle();
  // A book that is ready but still being updated does give figures, along with a warning.
  expect([balances()[0], text('[data-khata-source]')]).toEqual([
    '150.50',
    'Device copy is updating; totals may be incomplete',
  ]);
});

test('what somebody works at on a customer’s page stays through every redraw, and isn’t there for the next one', async () => {
  const { shell, platform, press } = open();
  const again = vi.fn();
  shell.PARTY_PARTS_STATE.quotes = { title: 'Quotations', only: 'customers', actions: () => [], redraw: again };
  shell.openParty('cu:A');
  const place = () => shell.$('#quotes') as HTMLElement;
  place().innerHTML = '<input>';
  // What is typed is a property of the field and not part of its markup, so it survives only if
  // the very same element stays in the page. Drawing the markup again would lose it.
  (place().firstElementChild as HTMLInputElement).value = 'Half a quot';
  shell.bookChanged();
  await platform.settle();
  expect((place().firstElementChild as HTMLInputElement).value).toBe('Half a quot');
  // The part is told to bring itself up to date in its place; the page doesn't empty that place
  // first.
  expect(again).toHaveBeenCalledWith(place(), expect.objectContaining({ key: 'cu:A' }));

  const draw = vi.fn((host: HTMLElement, { party: { n } }) => {
    host.innerHTML = `${n} <button data-daily="party" data-value="cu:A">Back</button>`;
  });
  shell.openPartyView('cu:A', draw);
  shell.bookChanged();
  await platform.settle();
  const isCovered = () => shell.$('[data-party-page]')?.hidden;
  // The view covers the page by hiding it. The page stays in the document behind it, which is how
  // the field can still be there after Back.
  expect([isCovered(), shell.$('[data-party-view]')?.textContent]).toEqual([true, 'Ayesha Back']);
  await press('party', 'cu:A');
  expect([isCovered(), place().innerHTML]).toEqual([false, '<input>']);
  shell.openParty('cu:B');
  // The next customer begins with an empty place, or half a quotation for A would be saved for B.
  expect(place().innerHTML).toBe('');
});

test('whoever was edited here is pointed out once, and no download may take the edit back for that', async () => {
  const { shell } = open();
  const [edited] = shell.D.customers;
  // The mark of an edit made here: fresh together with the changed field in ed, on a customer whom
  // the server already knows by srv.
  if (edited) Object.assign(edited, { sy: undefined, srv: 'x', fresh: true, ed: { p: 'now' } });
  const pointedOut = () => shell.$$('#custTable tr.new').length;
  shell.go('customers');
  expect(pointedOut()).toBe(1);
  shell.renderParties();
  expect(pointedOut()).toBe(0);
  // The second drawing no longer points them out, yet fresh has to stay set, since it also keeps a
  // download from replacing the edit. Drawing must not clear it.
  expect(edited?.fresh).toBe(true);
});

test('somebody who was removed has no page any more', async () => {
  const { shell, platform, shown } = open();
  shell.openParty('cu:A');
  shell.D.customers = [];
  shell.bookChanged();
  await platform.settle();
  // The open page has lost its customer, so it leads back to the list rather than keep an old name
  // and balance.
  expect(shown()).toBe('parties');
});

test('who is late comes first by the debt, with everybody who owes below All, and ticks outlast a redraw', async () => {
  const { shell, platform, press } = open(report({ A: ['150.50', '100'], B: ['120', '120'], C: ['900', '0'] }));
  shell.DAILY_ACTIONS_STATE['bulk-reminders'] = () => {};
  const names = () => shell.$$('[data-due-list] .daily-grow > b > bdi').map(({ textContent }) => textContent);
  shell.go('collections');
  await platform.settle();
  // Ordered by what is overdue: B with 120 before A with 100, although A owes more in total. C
  // owes 900, none of it late, and is missing here.
  expect(names()).toEqual(['The B', 'The A']);
  for (const box of shell.$$<HTMLInputElement>('[data-reminder-customer]')) box.click();
  await press('filter', 'all');
  // Under All the whole balance decides: 900, 150.50, 120. C has no row in the report, so the name
  // comes from the device, while A and B have the names that the report gives them.
  expect(names()).toEqual(['Chand', 'The A', 'The B']);
  await press('sort', 'customer');
  expect(names()).toEqual(['Chand', 'The A', 'The B']);
  // The boxes were ticked before the list was filtered and sorted anew, so the choice is kept
  // apart from the boxes themselves.
  expect(shell.pickedForReminders()).toEqual(['A', 'B']);
});

test('whoever asks one of two customers of one name for money sees which of them it is', async () => {
  const { shell, platform } = open(report({ A: ['900', '900'], B: ['900', '900'] }));
  shell.DAILY_ACTIONS_STATE['bulk-reminders'] = () => {};
  shell.D.customers = [party('A', 'Ali Raza', { p: '0300 1111111' }), party('B', 'Ali Raza', { p: '0300 2222222' })];
  shell.go('collections');
  await platform.settle();
  // The report calls them 'The A' and 'The B', so the label goes by the device's own customers.
  // The phone number is added because the name alone doesn't tell them apart.
  expect(shell.$$('[data-reminder-customer]').map((box) => box.getAttribute('aria-label'))).toEqual([
    'Select Ali Raza · 0300 1111111 for reminder',
    'Select Ali Raza · 0300 2222222 for reminder',
  ]);
  expect(shell.$$('[data-due-list] .daily-grow').map(({ textContent }) => textContent)).toEqual([
    expect.stringMatching(/Same name\s+0300 1111111/),
    expect.stringMatching(/Same name\s+0300 2222222/),
  ]);
});

test('the next business finds nothing of the last one, not even until its own figures are there', async () => {
  const { shell, platform, server, business, text } = open();
  shell.go('parties');
  await platform.settle();
  // 150.50 + 20.00. The 5.00 that Chand has in advance isn't taken off, which would have given
  // 165.50.
  expect(text('#dailyKhataSummary')).toContain('170.50');
  business.tenantId = 't2';
  // The new generation goes with the new tenant, and both are in place before the reset is sent.
  vi.stubGlobal('ZarlenTenantSession', { context: () => ({ ...business }), generation: () => 2 });
  send(platform.page, 'zarlen:tenant-reset');
  shell.D.customers = [];
  // A question that is never answered holds the page in the state before its first figures, where
  // leftovers of the last business would show.
  server.dues = new Promise(() => {});
  shell.emptyPages();
  shell.go('parties');
  await platform.settle();
  expect(text('#dailyParties')).toContain('Loading Khata due amounts…');
  expect(text('#dailyParties')).not.toMatch(/165|Ayesha/);
});

test('notes that somebody else has changed are shown before they are written over', async () => {
  const { shell, platform, server, put, press, text } = open();
  shell.openParty('cu:A');
  await press('party-notes', 'cu:A');
  const field = () => shell.$<HTMLTextAreaElement>('#dailyPartyNoteText') as HTMLTextAreaElement;
  expect(field().value).toBe('Pays on Fridays');
  field().value = 'Pays on Mondays';
  server.notes = 'Moved to Lahore';
  await press('party-note-save');
  // Saving reads the notes first. They are no longer those that the field was opened with, so
  // nothing is sent, and the other person's words are shown beside the field.
  expect([put.mock.calls.length, text('[data-other-notes]')]).toEqual([0, 'Moved to Lahore']);

  // Its answer is lost: the very same words go out again, unless they stand there already.
  put.mockImplementationOnce(async (_, { notes }) => {
    // The server has kept the notes although the page only sees a failed connection, so the page
    // can't know which of the two happened.
    server.notes = notes;
    throw new TypeError('Failed to fetch');
  });
  await press('party-note-save');
  // The field is locked while the outcome is unknown. If the words could change now, a second save
  // would no longer be a repeat of the first.
  expect([field().disabled, text('[data-daily="party-note-save"]')]).toEqual([true, 'Save the notes again']);
  await press('party-note-save');
  // The repeat finds its own words already on the server and sends nothing, so the count stays at
  // one and the field opens again.
  expect([put.mock.calls.length, field().disabled, text('[data-message-status]')]).toEqual([1, false, 'Notes saved.']);

  put.mockRejectedValueOnce(new ApiError('Too long', { status: 422 }));
  field().value = 'Pays';
  await press('party-note-save');
  // A 422 is a clear no: nothing was kept, so the field stays open for the words to be mended.
  expect([field().disabled, text('[data-message-status]')]).toEqual([false, 'Notes not saved: Too long']);
  await platform.settle();
});

test('a shop with a till sells there on account, everybody else on an invoice; a number is called by its digits', () => {
  const { shell, said, shown } = open();
  const dialable = ['0300 123-4567', '+92 (300) 1234567', '۰۳۰۰۱۲۳۴۵۶۷', '12345', '—', undefined].map(
    shell.dailyDialable,
  );
  // Spaces, dashes, brackets and a plus don't matter, and Urdu digits count like the others. Five
  // digits are too few, and a dash or nothing at all is no number.
  expect(dialable).toEqual([true, true, true, false, false, false]);
  const act = (name: string, key: string) => shell.DAILY_ACTIONS_STATE[name]?.(key, document.body);
  shell.S.biz = 'service';
  act('sale-party', 'cu:D');
  // An invoice needs a customer whom the server knows. The till below takes the same customer D on
  // account.
  expect(said()).toContain('This customer isn’t uploaded yet');
  act('sale-party', 'cu:A');
  // The customer is handed to the invoice form together with the session's generation, which ties
  // the hand-off to the business that was open then.
  expect(shell.HAND_OFF_STATE.pendingSaleCustomer).toEqual({ id: 'A', generation: 1 });
  shell.S.biz = 'retail';
  shell.applyModuleVisibility(['pos', 'inventory']);
  act('sale-party', 'cu:D');
  expect([shown(), shell.COUNTER_STATE.cmode, shell.COUNTER_STATE.cust]).toEqual(['pos', 'credit', 'D']);

  // What was rung up for one isn't sold to the next.
  const cart = [{ c: 'TEA', q: '1' }];
  // D is still the customer at the till from the step before, now with something in the cart.
  Object.assign(shell.COUNTER_STATE, { cart, pay: 'account', held: [] });
  act('sale-party', 'cu:A');
  expect(shell.COUNTER_STATE).toMatchObject({ cart: [], cust: 'A', pay: 'account', held: [{ cart, cust: 'D' }] });
  // Nor does he who only looked buy what the next one takes, nor owe what lies there for nobody known.
  shell.go('inventory');
  // Leaving the counter with an empty cart ends the sale to A, so the till is back at a walk-in
  // who pays cash.
  expect(shell.COUNTER_STATE).toMatchObject({ cmode: 'walkin', cust: null, pay: 'cash' });
  Object.assign(shell.COUNTER_STATE, { cart, held: [] });
  act('sale-party', 'cu:A');
  // Goods rung up for a walk-in are put aside in the same way, so A starts with an empty cart and
  // the other bill can be taken up again.
  expect(shell.COUNTER_STATE).toMatchObject({ cart: [], cust: 'A', held: [{ cart, cmode: 'walkin' }] });
});

test('who comes back to the Khata has the server asked again only after a change', async () => {
  const { shell, platform, get, text } = open();
  // Goes to another page first, so that the Khata is really opened anew. Requests for other paths
  // are left out of the count.
  const visit = async () => {
    shell.go('coa');
    shell.go('parties');
    await platform.settle();
    expect(text('#dailyKhataSummary')).toContain('170.50');
    return get.mock.calls.filter(([path]) => path === '/reports/collections').length;
  };
  expect([await visit(), await visit()]).toEqual([1, 1]);
  send(platform.page, 'zarlen:remote-change');
  // The change makes the report old, which costs one more question on the next visit; the visit
  // after that uses the new answer again.
  expect([await visit(), await visit()]).toEqual([2, 2]);
});
