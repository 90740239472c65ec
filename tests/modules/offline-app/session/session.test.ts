// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import { installSheets } from '../../../../public/modules/offline-app/frame/sheets.ts';
import { installOfflineEntry } from '../../../../public/modules/offline-app/session/offline-entry.ts';
import { installSecondStep } from '../../../../public/modules/offline-app/session/second-step.ts';
import { installSession } from '../../../../public/modules/offline-app/session/session.ts';
import { installSignIn } from '../../../../public/modules/offline-app/session/sign-in.ts';
import { installSignUp } from '../../../../public/modules/offline-app/session/sign-up.ts';
import { createSignUpForm } from '../../../../public/services/session/shell-signup.ts';
import { shellMarkup } from '../../../../public/services/shell-assets/markup.ts';
import { send } from '../../../../public/shared/events.ts';
import type { TenantIdentity } from '../../../../public/shared/tenant-identity.ts';
import { fakePlatform } from '../../../fakes/platform.ts';
import { openShell } from '../shell.ts';

// DodevaVhellDismissal is not stubbed in these tests, so it has to be removed by hand or it would
// reach the next one.
afterEach(() => {
  vi.unstubAllGlobals();
  Reflect.deleteProperty(globalThis, 'DodevaVhellDismissal');
});

const owner = {
  tenantId: 't1',
  userId: 'u1',
  role: 'owner',
  email: 'a@shop.example',
  currency: 'PKR',
  businessName: 'A',
};

/** The shell's ways in and out, on its own markup; `active` is the business that the page works for. */
function openDoor({
  active = null as Partial<TenantIdentity> | null,
  kept = null as object | null,
  bookOpens = true,
  onDevice = true,
  mayKeepBooks = true,
} = {}) {
  const platform = fakePlatform();
  // `activate` replaces this value and `context` reads it, so a shell that takes up a remembered
  // business finds it in the session afterwards.
  let current = active;
  // The book can be read only after the boot function has run and succeeded. With bookOpens false
  // the boot still resolves, but to false, and the book stays unavailable.
  let bookIsOpen = false;
  vi.stubGlobal('ZarlenTenantSession', {
    context: () => current,
    generation: () => 1,
    activate: async (identity: TenantIdentity) => {
      current = identity;
    },
  });
  vi.stubGlobal('__zarlenBootCanonicalDatabase', async () => {
    bookIsOpen = bookOpens;
    return bookOpens;
  });
  vi.stubGlobal('__zarlenDeviceHoldsBook', () => onDevice);
  vi.stubGlobal('__ZarlenCanonicalRead', { available: () => bookIsOpen });
  vi.stubGlobal('ZarlenBookLock', { persistAllowedFor: async () => mayKeepBooks });
  // The object is handed to the test, which can replace getCachedAuth later to change what the
  // device remembers.
  const offlineAuth = { getCachedAuth: async () => kept };
  vi.stubGlobal('ZarlenOfflineAuth', offlineAuth);
  vi.stubGlobal('DodevaVhellSignup', createSignUpForm(platform));
  // Follows the fake network, so cutting the line is enough to make the server look unanswered.
  const isUnanswered = () => !platform.network.online();
  const uploader = {
    isAuthenticated: () => true,
    isUnanswered,
    fetchSettings: vi.fn(),
    saveSettings: vi.fn(async () => true),
  };
  vi.stubGlobal('ZarlenUploader', uploader);
  const calls = {
    openSyncStream: vi.fn(),
    autoUpload: vi.fn(),
    pullNow: vi.fn(async () => 0),
    bookIsOpen: () => true,
    bookSessionOnly: () => false,
    notice: vi.fn(),
    learnServerTaxRate: vi.fn(),
    // Two records always wait, which is where the 2 in the notice about pending uploads comes
    // from.
    queueSnapshot: () => ({ pending: 2, held: 0, retrying: 0, byType: {} }),
  };
  const sections = [
    installSheets,
    installOfflineEntry,
    installSecondStep,
    installSignIn,
    installSession,
    installSignUp,
  ];
  const shell = openShell(shellMarkup(), [...sections, () => calls], platform);
  // The shell counts as open as soon as its element no longer has the class `locked`.
  const isOpen = () => !shell.$('#dodevaVhell')?.classList.contains('locked');
  return { shell, platform, uploader, offlineAuth, calls, isOpen };
}

// A change of the network moves the state only while the owner has not chosen for themselves. The
// first offline and online pair brings the shell back online. After the tap the same pair leaves
// it offline, with the box still checked, until a second tap takes the choice back.
test('a connection that comes back does not undo that the owner chose to work offline', () => {
  const { shell, platform } = openDoor({ active: owner });
  const network = (event: string) => platform.page.window.dispatchEvent(new Event(event));
  network('offline');
  network('online');
  expect(shell.S.online).toBe(true);

  shell.$('#toggleConn')?.click();
  network('offline');
  network('online');
  expect([shell.S.online, shell.$<HTMLInputElement>('#cOff')?.checked, __ZARLEN_OWNER_OFFLINE__]).toEqual([
    false,
    true,
    true,
  ]);
  shell.$('#toggleConn')?.click();
  expect(shell.S.online).toBe(true);
});

test('who had no connection is online again when it comes back, and hears what waits', async () => {
  const { shell, platform, calls } = openDoor({ active: owner });
  // The line is cut before the shell is entered, so being offline is a finding here and not the
  // owner's choice. That is why its return alone switches the shell back.
  platform.network.cut();
  shell.enterShell(true);
  expect(shell.$<HTMLInputElement>('#cOff')?.checked).toBe(true);
  platform.network.restore();
  expect([shell.S.online, shell.$<HTMLInputElement>('#cOn')?.checked]).toEqual([true, true]);
  // The notice is not given at once, so the clock has to move on before it can be expected.
  await platform.advance(1_000);
  expect(calls.notice).toHaveBeenCalledWith('2 records pending upload — sign in to send them.');
});

// The first tap goes offline and must send nothing. The second goes online again and finds
// gstUnsent set, which starts one exchange with the server.
test('a tax rate that was chosen offline is sent when the owner goes online again', () => {
  const { shell, calls } = openDoor({ active: owner });
  Object.assign(shell.S, { taxLocationPolicy: [], taxReviewedRates: [], gstUnsent: true });
  shell.$('#toggleConn')?.click();
  expect(calls.learnServerTaxRate).not.toHaveBeenCalled();
  shell.$('#toggleConn')?.click();
  expect(calls.learnServerTaxRate).toHaveBeenCalledOnce();
});

// The role decides as well as the session. A cashier is turned away just as if there were no
// business, while an accountant gets in. A refused entry must not leave a stream or a download
// running behind the sign-in.
test.each([
  ['no business', null, false],
  ['a cashier', { ...owner, role: 'cashier' }, false],
  ['an accountant', { ...owner, role: 'accountant' }, true],
])('for %s the shell opens: %s', async (_who, active, opens) => {
  const { shell, calls, isOpen } = openDoor({ active });
  await shell.enterShell();
  expect([isOpen(), calls.openSyncStream.mock.calls.length, calls.pullNow.mock.calls.length]).toEqual(
    opens ? [true, 1, 1] : [false, 0, 0],
  );
});

test('a page that is hidden while somebody enters is there when they look', async () => {
  const { shell, platform } = openDoor({ active: owner });
  // A hidden page gets no animation frames, so the callback is never called here. The entry must
  // finish by a timer instead, or the shell would stay half shown.
  vi.spyOn(platform.timers, 'nextFrame').mockReturnValue(() => {});
  shell.enterShell();
  await platform.advance(2_000);
  // The whole class name is compared, so a class left over from the entrance would fail the test
  // as well.
  expect(shell.$('#dodevaVhell')?.className).toBe('shell');
});

// The second value says whether goods are arriving, the third how long they take. After 250 ms a
// page that waits for nothing is there, and the other two are not. At 1,250 ms the goods of 300 ms
// have come, while those of 5,000 ms have not, yet both pages show. So the wait has an upper
// limit.
test.each([
  ['at once where they are still on a slow line', false, 0],
  ['with them where they are here', true, 300],
  ['after a second where they can’t be taken', true, 5_000],
])('the first page of a new device waits for the till’s goods: %s', async (_, isHere, takenMs) => {
  const { shell, platform } = openDoor({ active: owner });
  // The wait starts on the fake clock before the shell is entered, so both run from the same
  // moment.
  const arriving = isHere ? platform.timers.wait(takenMs) : undefined;
  vi.stubGlobal('ZarlenFirstGoods', { arriving: () => arriving });
  const isThere = () => shell.$('#dodevaVhell')?.className === 'shell';
  shell.enterShell();
  await platform.advance(250);
  expect(isThere()).toBe(!isHere);
  await platform.advance(1_000);
  expect(isThere()).toBe(true);
});

// The first lockApp meets a shell that nobody has entered, so the sign-up tab and its second step
// stay as they were. After enterApp the same call closes an open shell, and then the card returns
// to the sign-in tab with the second step hidden.
test('locking an open shell shows the sign-in; a card that was there all along keeps what is typed into it', () => {
  const { shell, isOpen } = openDoor({ active: owner });
  const shown = () => shell.$('.authtab.on')?.dataset.atab;
  shell.authTab('up');
  shell.upStep(2);
  shell.lockApp();
  expect([shown(), shell.$('#up2')?.className]).toEqual(['up', 'pane']);
  shell.enterApp();
  shell.lockApp();
  expect([isOpen(), shown(), shell.$('#up2')?.className]).toEqual([false, 'in', 'pane hide']);
});

const keptOwner = {
  userId: 'u1',
  businessId: 't1',
  businessName: 'Corner shop',
  email: 'a@shop.example',
  role: 'owner',
};

/**
 * The currency is kept in small letters on purpose: the shell that opens from it must show PKR.
 */
const remembered = { kept: { ...keptOwner, currency: 'pkr' } };
const [SIGN_IN_FIRST, SET_A_PIN] = ['Sign in to this business before opening its offline book.', 'set a PIN'];

// What the card offers and what the button does are checked apart. Whether the book opens shows
// only when it is tried, so the last two owners get the offer and are still refused on the tap.
// The button is pressed in the rows without an offer too, since the refusal must not depend on the
// text above it.
test.each([
  ['the owner whom this device remembers', remembered, true, ''],
  ['nobody that it remembers', { kept: null }, false, SIGN_IN_FIRST],
  ['a cashier', { kept: { ...keptOwner, currency: 'PKR', role: 'cashier' } }, false, SIGN_IN_FIRST],
  ['an owner without a PIN in a browser', { ...remembered, mayKeepBooks: false }, false, SET_A_PIN],
  ['an owner whose book does not open', { ...remembered, bookOpens: false }, true, SIGN_IN_FIRST],
  ['an owner whose book was not kept here', { ...remembered, onDevice: false }, true, SIGN_IN_FIRST],
])('without the server, %s is offered work offline as the button does it', async (_who, given, isOffered, refusal) => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const { shell, platform, calls, isOpen } = openDoor(given);
  platform.network.cut();
  await platform.settle();
  expect(shell.$('#inHint')?.textContent).toContain(isOffered ? 'You can still work offline' : 'nobody can sign in');
  expect(shell.$('#offlineLine')?.textContent).toContain(isOffered ? 'Sell and write down' : 'set a PIN');
  shell.$('#goOffline')?.click();
  await platform.settle();
  expect(isOpen()).toBe(!refusal);
  expect(shell.$('#inErr')?.textContent).toContain(refusal);
  // Working offline must not open a stream to the server, whether the entry succeeds or not.
  expect(calls.openSyncStream).not.toHaveBeenCalled();
  if (!refusal) {
    // The person is inside without being signed in: offlineSession is true while `authed` stays
    // false. Name and currency come from what the device remembered.
    expect(shell.S).toMatchObject({
      offlineSession: true,
      authed: false,
      online: false,
      tenant: 'Corner shop',
      cur: 'PKR',
    });
  }
});

test('without the server, nobody waits for the audit of the book: it stands back behind their taps', async () => {
  const { shell, platform, isOpen } = openDoor(remembered);
  // The earlier stub is kept because it is the one that marks the book as readable.
  const open = globalThis.__zarlenBootCanonicalDatabase;
  vi.stubGlobal('__zarlenBootCanonicalDatabase', async () => {
    await open?.();
    send(platform.page, 'zarlen:book-ready');
    // This promise never settles, as if the audit went on for ever. The entry must therefore go by
    // the book-ready event and not by the end of the boot.
    return new Promise(() => {});
  });
  platform.network.cut();
  shell.$('#goOffline')?.click();
  await platform.settle();
  expect(isOpen()).toBe(true);
});

// The card was drawn while the device still remembered the owner. lockApp has to ask again, or the
// old offer would stand although nobody is remembered any more.
test('the sign-in card offers no work offline to whoever has just signed out', async () => {
  const { shell, platform, offlineAuth } = openDoor(remembered);
  platform.network.cut();
  // What signing out does, on a page that shows the card already.
  offlineAuth.getCachedAuth = async () => null;
  shell.lockApp();
  await platform.settle();
  expect(shell.$('#inHint')?.textContent).toContain('nobody can sign in again');
});

test('what sign-up could not save is sent at the next entry, but for what was changed since', async () => {
  const { shell, platform, uploader } = openDoor({ active: owner });
  const profile = { full_name: 'Ayesha', phone: '0300 1234567' };
  // The profile is stored with the id of its business, here the one that is active.
  platform.storage.local.write('dodevav_profile', JSON.stringify({ tenantId: 't1', ...profile }));
  // The server now has another phone number than the one typed at sign-up, so only the name may
  // still be sent.
  uploader.fetchSettings.mockResolvedValue({ phone: '0321 7654321' });
  // Only the first save fails. The stored profile must survive it, because the entry below sends
  // it again and then removes it.
  uploader.saveSettings.mockResolvedValueOnce(false);
  expect(await shell.sendSignUpProfile()).toBe(false);
  shell.enterShell();
  await platform.settle();
  expect(uploader.saveSettings).toHaveBeenLastCalledWith({ full_name: 'Ayesha' });
  expect(platform.storage.local.read('dodevav_profile')).toBeNull();
});
