// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from 'vitest';
import type { Phrase } from '../../../../public/core/phrases.ts';
import { installSheets } from '../../../../public/modules/offline-app/frame/sheets.ts';
import { installReconnect } from '../../../../public/modules/offline-app/session/reconnect.ts';
import { installSecondStep } from '../../../../public/modules/offline-app/session/second-step.ts';
import { installSignIn } from '../../../../public/modules/offline-app/session/sign-in.ts';
import { installSignOut } from '../../../../public/modules/offline-app/session/sign-out.ts';
import { installAskReconnect } from '../../../../public/services/session/shell-ask-reconnect.ts';
import { createSignUpForm } from '../../../../public/services/session/shell-signup.ts';
import { shellMarkup } from '../../../../public/services/shell-assets/markup.ts';
import type { BlockedEntry, QueueFacts, UploadRunResult } from '../../../../public/shared/shell-queue.ts';
import type { SignInOptions } from '../../../../public/shared/uploader.ts';
import { fakePlatform } from '../../../fakes/platform.ts';
import { openShell } from '../shell.ts';

afterEach(() => void vi.unstubAllGlobals());

const karim = { tenantId: 'shop-1', userId: 'karim', role: 'owner' };

function openSheet({ pending = 10 as number | null, held = 0, blocked = [] as BlockedEntry[] } = {}) {
  const platform = fakePlatform();
  // These two names are not stubbed here, so unstubAllGlobals would leave them standing from the
  // test before.
  for (const name of ['DodevaVhellAskReconnect', 'DodevaVhellDismissal']) Reflect.deleteProperty(globalThis, name);
  installAskReconnect();
  vi.stubGlobal('DodevaVhellSignup', createSignUpForm(platform));
  // The session's context reads this variable on every call, so switchTo changes the signed-in
  // person in the middle of a sign-in, as a real one would.
  let person = karim;
  vi.stubGlobal('ZarlenTenantSession', { context: () => person, generation: () => 1 });
  const signIn = vi.fn(async (_email: string, _password: string, _options?: SignInOptions) => ({
    shopName: 'Karim General Store',
    role: 'owner',
  }));
  vi.stubGlobal('ZarlenUploader', { signIn });
  // uploadNow resolves to this very object. A test changes its fields before it confirms, and the
  // run then reports them.
  const sent: UploadRunResult = {
    applied: 0,
    duplicate: 0,
    rejected: 0,
    failed: 0,
    reasons: [],
    authLost: false,
    blocked: 0,
    unsupported: 0,
    held: false,
  };
  const rest = {
    // A queue that can't be read knows neither number, so `held` becomes null together with
    // `pending`.
    queueSnapshot: (): QueueFacts => ({ pending, held: pending === null ? null : held, retrying: 0, byType: {} }),
    pendingCount: () => pending,
    syncBuckets: () => ({ ready: [], blocked, unsupported: 0 }),
    uploadNow: vi.fn(async () => sent),
    noteCounted: vi.fn(),
    pullNow: vi.fn(async () => 0),
    startAutoPull: vi.fn(),
    enterShell: vi.fn(),
    setOnline: vi.fn(),
    syncUI: vi.fn(),
    go: vi.fn(),
    bookSessionOnly: () => false,
    // `shell` is declared further down. That works because the function runs only after the shell
    // has been opened.
    notice: (phrase: Phrase) => shell.toast(phrase),
  };
  const sections = [installSheets, installSecondStep, installSignIn, installReconnect, installSignOut, () => rest];
  const shell = openShell(shellMarkup(), sections, platform);
  Object.assign(shell.S, {
    tenant: 'Karim General Store',
    online: true,
    user: { email: 'karim@shop.pk', name: 'Karim' },
  });
  const text = (id: string) => shell.$(`#${id}`)?.textContent.trim();
  return {
    shell,
    platform,
    rest,
    sent,
    signIn,
    text,
    isOpen: () => shell.$('#reconnectSheet')?.classList.contains('on'),
    switchTo(next: Partial<typeof karim>) {
      person = { ...karim, ...next };
    },
    // Types the password, presses the button and lets the work that follows settle. It also
    // returns when the sign-in is still waiting for something, such as the code of the second
    // step.
    async confirm(password = 'a password') {
      const field = shell.$<HTMLInputElement>('#rcPass');
      if (field) field.value = password;
      shell.$('#rcGo')?.click();
      await platform.settle();
    },
  };
}

// An unknown count must not read as an empty queue, so null gets a sentence of its own. With
// nothing pending but 3 held, the person is also taken to another page, which is the one case here
// that calls `go`. The sheet stays closed in all three.
test.each([
  [{ pending: null }, 'Device queue unavailable. Check local storage before uploading.', false],
  [{ pending: 0 }, 'Nothing to upload', false],
  [{ pending: 0, held: 3 }, '3 held records need review before upload', true],
])('with %j nothing goes up: "%s"', (standing, told, showsPage) => {
  const { shell, rest, text, isOpen } = openSheet(standing);
  shell.pushNow();
  expect([text('toast'), isOpen()]).toEqual([told, false]);
  expect(rest.go).toHaveBeenCalledTimes(showsPage ? 1 : 0);
});

test('the sheet names the business, what goes up and what stays', () => {
  // Five records carry four different reasons, since "No customer" comes twice. The sentence names
  // the first two and counts the rest: 4 - 2 = 2 other reasons.
  const blocked = ['No customer', 'No item', 'No customer', 'No rate', '<b>Odd</b>'].map((why) => ({ e: {}, why }));
  const { shell, text, isOpen } = openSheet({ blocked });
  // Being offline alone stops the upload with a toast. The same button opens the sheet once
  // offlineSession is set too, although `online` is still false.
  shell.S.online = false;
  shell.pushNow();
  expect([text('toast'), isOpen()]).toEqual(['You are offline — reconnect to upload', false]);
  // On a phone that lost its session with the application, though not its connection.
  shell.S.offlineSession = true;
  shell.pushNow();
  expect([isOpen(), text('rcPend'), text('rcBiz')]).toEqual([true, '10', 'Karim General Store']);
  expect(text('rcHeld')).toMatch(
    /^5 records the server cannot take yet \(No customer; No item; and 2 other reasons\) stay on this device\./,
  );
});

// Each row gives the upload's result, the error of the download after it, and what the person then
// reads. Duplicates count as uploaded, so 7 applied and 1 duplicate make 8. The sheet stays open
// with a warning when records were refused, failed or held back, and closes with a toast
// otherwise. A failed download alone doesn't keep it open.
test.each<[Partial<UploadRunResult>, string | null, { warning: string; toast: string; isOpen: boolean }]>([
  [
    { applied: 7, duplicate: 1, rejected: 2, reasons: ['The period is closed.'] },
    null,
    {
      warning: '8 uploaded, 2 refused: The period is closed. The refused records stay on this device.',
      toast: '',
      isOpen: true,
    },
  ],
  [
    { failed: 3, unanswered: true, reasons: ['The server did not answer.'] },
    null,
    { warning: 'The server did not answer. Records stay on this device.', toast: '', isOpen: true },
  ],
  [{ applied: 1 }, null, { warning: '', toast: '1 record uploaded to Karim General Store', isOpen: false }],
  [{}, null, { warning: '', toast: 'Everything was already up to date', isOpen: false }],
  [
    { held: true },
    null,
    {
      warning:
        'Not everything was uploaded: the last document is not stored on this device yet. Make room on the device and try again.',
      toast: '',
      isOpen: true,
    },
  ],
  [{}, 'Down', { warning: '', toast: 'Nothing to upload. Updates could not be downloaded yet.', isOpen: false }],
])('after %j the person is told how it ended', async (result, pullError, told) => {
  const { shell, rest, sent, text, isOpen, confirm } = openSheet();
  // The result has to be in place before the button is pressed, because the sheet reads it during
  // the run.
  Object.assign(sent, result);
  shell.PULL_STATE.pullError = pullError;
  shell.pushNow();
  await confirm();
  expect({ warning: text('rcWarn'), toast: text('toast'), isOpen: isOpen() }).toEqual(told);
  // Signing in ends the offline session even when the upload itself went badly, so this holds for
  // every row.
  expect(shell.S).toMatchObject({ authed: true, offlineSession: false, user: { name: 'Karim' } });
  // invocationCallOrder is one running number across all mocks, so a larger one means a later
  // call. The records have to go up before the newer state is fetched.
  expect(rest.pullNow.mock.invocationCallOrder[0]).toBeGreaterThan(rest.uploadNow.mock.invocationCallOrder[0] ?? 0);
  expect(rest.startAutoPull).toHaveBeenCalledOnce();
  // The button must be usable again after every outcome, because a sheet that stays open is there
  // for another try.
  expect([text('rcGo'), shell.$<HTMLButtonElement>('#rcGo')?.disabled]).toEqual(['Confirm & upload', false]);
});

// The upload run itself reports nothing applied. The 3 in the toast can only come from the queue,
// which held 3 when the sheet opened and none after the download.
test('what went up with the sign-in counts as uploaded', async () => {
  const { shell, rest, text, confirm } = openSheet({ pending: 3 });
  shell.pushNow();
  rest.pullNow.mockImplementation(async () => {
    // The snapshot is swapped during pullNow, so the queue has to be counted after the download
    // and not before it.
    shell.queueSnapshot = () => ({ pending: 0, held: 0, retrying: 0, byType: {} });
    return 0;
  });
  await confirm();
  expect(text('toast')).toBe('3 records uploaded to Karim General Store');
});

// The first reason already ends with the promise that the records stay, so nothing is added to it.
// The second lacks that sentence and gets it once.
test.each([
  ['That email and password were not accepted. Records stay on this device.', ''],
  ['The server is busy.', ' Records stay on this device.'],
])('a failure says once that nothing is lost: %s', async (reason, added) => {
  const { shell, rest, signIn, text, confirm } = openSheet();
  signIn.mockRejectedValue(new Error(reason));
  shell.pushNow();
  await confirm();
  expect(text('rcWarn')).toBe(reason + added);
  // Without a session nothing may be sent, so a refused sign-in ends the run before the upload.
  expect(rest.uploadNow).not.toHaveBeenCalled();
});

test('an account of another business opens that one, and is told whose records stayed', async () => {
  const { shell, rest, signIn, switchTo, text, confirm } = openSheet();
  // Stands for what the application does when the account belongs to another business: the session
  // changes, the sheets close and the shell takes the new name. All of this happens before signIn
  // returns.
  signIn.mockImplementation(async () => {
    switchTo({ tenantId: 'shop-2' });
    shell.closeSheets();
    shell.S.tenant = 'Other shop';
    return { shopName: 'Other shop', role: 'owner' };
  });
  shell.pushNow();
  await confirm();
  expect(rest.enterShell).toHaveBeenCalledOnce();
  // The toast names the business whose records were waiting. By now S.tenant reads "Other shop",
  // so the old name has to be remembered from before the sign-in.
  expect(text('toast')).toBe(
    'The records of Karim General Store stay on this device. Sign in to that business to upload them.',
  );
});

test('the code of the second step is typed into the sheet', async () => {
  const { shell, platform, signIn, text, confirm } = openSheet();
  const codes: unknown[] = [];
  signIn.mockImplementation(async (_email, _password, options) => {
    // The sign-in hangs here until the person has entered a code, so `codes` stays empty until the
    // key is pressed.
    codes.push(await options?.askCode?.(''));
    return { shopName: 'Karim General Store', role: 'owner' };
  });
  shell.pushNow();
  await confirm();
  // While the code is awaited the same button changes its label to "Verify code" and the row for
  // the code is shown.
  expect([text('rcGo'), shell.$('#rcMfaRow')?.classList.contains('hide')]).toEqual(['Verify code', false]);
  const code = shell.$<HTMLInputElement>('#rcCode');
  if (code) code.value = '123456';
  // An event made this way does not bubble, so it has to be heard at the field itself.
  code?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter' }));
  await platform.settle();
  expect([codes, text('toast')]).toEqual([['123456'], 'Everything was already up to date']);
});

// The person closes the sheet and opens a form while the upload is still running. When the run
// ends it must neither close that form nor bring its own sheet back.
test('whoever has gone on to a form while the records go up keeps it', async () => {
  const { shell, rest, sent, confirm, isOpen } = openSheet();
  rest.uploadNow.mockImplementation(async () => {
    shell.closeSheets();
    shell.sheet('#formSheet', true);
    return sent;
  });
  shell.pushNow();
  await confirm();
  expect([isOpen(), shell.$('#formSheet')?.classList.contains('on')]).toEqual([false, true]);
});
