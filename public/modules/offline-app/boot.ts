import { untilAnswered } from '../../services/api/until-answered.ts';
import { asksForSignUp } from '../../services/session/sign-up-link.ts';
import { listen } from '../../shared/events.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { messageOf } from '../../shared/reason-of.ts';
import { localKeys, sessionKeys } from '../../shared/storage-keys.ts';
import type { Uploader } from '../../shared/uploader.ts';
import { tellBookTrouble } from './book/book-trouble.ts';
import type { Shell, ShellFunctions } from './context.ts';
import { coverMissingScreens } from './missing-screens.ts';
import { showRestoring } from './session/opening-note.ts';

const LONGEST_RESTORE_MS = 8_000;

/** The business type that a link from the website stands for. */
const SEGMENTS: ReadonlyMap<string | null, string> = new Map([
  ['retail', 'retail'],
  ['manufacturing', 'manufacturing'],
  ['freelance', 'service'],
]);

/** Makes the sign-in screen work. Ends when the server has said whether somebody is still signed in: their hub opens. */
export async function openSignIn(shell: Shell): Promise<void> {
  globalThis.DodevaVhellAuthControls?.install(shell.root);
  followLink(shell, globalThis.location);
  await reopenSession(shell);
  const { session } = shell.platform.storage;
  if (!session.read(sessionKeys.endedByServer)) return;
  session.remove(sessionKeys.endedByServer);
  if (!globalThis.ZarlenUploader?.isAuthenticated()) shell.tellSessionEnded();
}

/** The last section: it draws what the others have built. */
export function finishStart(shell: Shell): Partial<ShellFunctions> {
  followSession(shell);
  coverMissingScreens(shell);
  tellBookTrouble(shell);
  shell.callIfThere('paint');
  shell.callIfThere('restore');
  shell.callIfThere('apply');
  shell.callIfThere('bookChanged');
  hydrate(shell);
  keepStorage(shell);
  return {};
}

function followSession(shell: Shell): void {
  const { callIfThere } = shell;
  const { page, storage } = shell.platform;

  listen(page, 'zarlen:tenant-reset', () => callIfThere('clearTenantView'));
  listen(page, 'zarlen:tenant-active', (identity) => {
    forgetLink();
    callIfThere('openTenantView', identity);
  });
  listen(page, 'zarlen:session-cleared', () => {
    shell.lockApp();
    callIfThere('releaseCounterDrafts');
    callIfThere('renderCounterSaleReview');
  });
  listen(page, 'zarlen:online-auth-expired', () => {
    // Who works against the server comes to the sign-in on a new page.
    if (globalThis.DodevaVhell?.owns === false) storage.session.write(sessionKeys.endedByServer, '1');
    shell.tellSessionEnded();
  });
  listen(page, 'zarlen:book-ready', () => callIfThere('bookChanged'));
  // Figures end with the old lock, also where the book stays open under a new one.
  listen(page, 'zarlen:book-lock', ({ locked }) => locked || callIfThere('bookChanged'));
  // Figures that were refused until then are read again.
  listen(page, 'zarlen:device-copy-ready', () => callIfThere('bookChanged'));
  listen(page, 'zarlen:book-error', () => callIfThere('redrawPage', 'reports'));
  listen(page, 'pageshow', () => callIfThere('checkShownPage'));
}

/** A link from the website may ask for the sign-up, and name the business type. */
function followLink({ $, authTab, upStep }: Shell, { search = '', hash = '' }: Partial<Location> = {}): void {
  if (asksForSignUp({ search, hash })) {
    authTab('up');
    upStep(1);
  }
  const type = SEGMENTS.get(new URLSearchParams(search).get('segment'));
  const choice = $<HTMLSelectElement>('#uType');
  if (type && choice && [...choice.options].some(({ value }) => value === type)) choice.value = type;
}

/** Takes the sign-up link out of the address once somebody is in: a reload without a connection would ask for a new account. */
function forgetLink(): void {
  const { search = '', pathname, hash } = globalThis.location ?? {};
  const query = new URLSearchParams(search);
  if (!query.has('auth')) return;
  for (const name of ['auth', 'segment', 'language']) query.delete(name);
  history.replaceState(history.state, '', `${pathname}${query.size > 0 ? `?${query}` : ''}${hash}`);
}

async function hydrate(shell: Shell): Promise<void> {
  try {
    await shell.callIfThere('hydrateFromVault');
  } catch (error) {
    // The PIN gate has told the person that the saved copy can't be opened.
    console.warn('[store] the saved book did not open:', error);
  }
  shell.storageUI();
  shell.callIfThere('syncUI');
}

/** A reload of a signed-in tab needs no password: the browser's cookie still says who it is. */
async function reopenSession(shell: Shell): Promise<void> {
  const { S, platform } = shell;
  const uploader = globalThis.ZarlenUploader;
  if (!uploader || S.authed) return;
  const showForm = showRestoring(shell);
  let stopWaiting = () => {};
  const wait = () => {
    // Whom the server has recognised only waits for the books, or is typing the PIN: a form would say that they are signed out.
    stopWaiting = platform.timers.after(LONGEST_RESTORE_MS, () =>
      uploader.isAuthenticated() || shell.callIfThere('bookLocked') ? wait() : showForm(),
    );
  };
  wait();
  // The books open only now.
  const stopHearing = listen(platform.page, 'zarlen:book-lock', () => {
    stopWaiting();
    wait();
  });
  try {
    const ask = async () => {
      await askWhoIsSignedIn(shell, uploader);
      return !uploader.isUnanswered();
    };
    // One lost answer is nothing that anybody has to see.
    if ((await ask()) || (platform.network.online() && (await ask())) || isInUse(shell)) return;
    // Also while they are asked for the PIN: whoever has forgotten it needs the server.
    void untilAnswered(platform, ask, () => !isInUse(shell));
    // Without the server they go on with the book of this device, if it keeps one.
    await shell.callIfThere('resumeOffline');
  } catch (error) {
    console.warn('[session restore]', messageOf(error));
  } finally {
    stopHearing();
    stopWaiting();
    showForm();
  }
}

async function askWhoIsSignedIn(shell: Shell, uploader: Uploader): Promise<void> {
  const session = await uploader.restoreFromServer();
  // Somebody may have signed in by hand meanwhile.
  if (fullBookAllowed(session?.role) && !shell.S.authed) shell.enterShell();
}

/** Whether somebody is signed in or has begun to type. The email of last time stands in the form by itself, and doesn't count. */
function isInUse({ S, $$, platform }: Shell): boolean {
  const begun = ['', platform.storage.local.read(localKeys.lastEmail)];
  return (
    S.authed ||
    S.offlineSession ||
    $$<HTMLInputElement>('#inEmail, #inPass').some(({ value }) => !begun.includes(value))
  );
}

/** Asks the browser once for storage that it doesn't clear by itself; later starts only look. */
async function keepStorage(shell: Shell): Promise<void> {
  const vault = globalThis.ZarlenVault;
  const { local } = shell.platform.storage;
  if (!vault) return;
  const wasAsked = Boolean(local.read(localKeys.persistenceAsked));
  if (wasAsked) {
    if ((await isDurable()) === false) shell.callIfThere('storageAdvice');
    return;
  }
  const { supported, persisted, reason } = await vault.requestPersistence();
  local.write(localKeys.persistenceAsked, '1');
  if (supported && !persisted) {
    console.info('[store] durable storage not granted:', reason);
    shell.callIfThere('storageAdvice');
  }
  shell.storageUI();
}

/** Undefined where the browser doesn't say. */
async function isDurable(): Promise<boolean | undefined> {
  try {
    return await globalThis.navigator?.storage?.persisted();
  } catch {
    return undefined;
  }
}
