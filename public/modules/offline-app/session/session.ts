import { say } from '../../../core/phrases.ts';
import { nextTurn } from '../../../platform/next-turn.ts';
import { onceShown } from '../../../platform/once-shown.ts';
import { whenIdle } from '../../../platform/when-idle.ts';
import { reachesServer } from '../../../services/api/network-manager.ts';
import { untilAnswered } from '../../../services/api/until-answered.ts';
import { NO_WAY_IN, offlineIdentity, WORKS_OFFLINE } from '../../../services/session/offline-identity.ts';
import { waitingToUpload } from '../../../services/sync/shell-sync-screen.ts';
import { listen } from '../../../shared/events.ts';
import { fullBookAllowed } from '../../../shared/offline-access.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';

/** Entering the shell, leaving it, and whether it works with the server. */
export interface SessionFunctions {
  /**
   * What every way into the shell ends in: `enterApp` and then, with a server session, the automatic pulls, the change
   * stream, a first pull, and what sign-up left to send. Gives the number of records that the pull brought.
   */
  enterShell(offline?: boolean): Promise<number>;
  /** Opens the shell for an owner or accountant of the active business; does nothing for anyone else. */
  enterApp(offline?: boolean): void;
  /** Back to the sign-in card. */
  lockApp(): void;
  /** The person's choice to work online or offline. */
  setOnline(online: boolean): void;
  markShellNetwork(online: boolean): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends SessionFunctions {}
}

declare global {
  /** The person chose to work offline: nothing syncs by itself. */
  var __ZARLEN_OWNER_OFFLINE__: boolean | undefined;
  /** The business has its tax code for zero-rated items. */
  var __zarlenZeroTaxCode: boolean | undefined;
}

/** Nobody is promised a book that this device doesn’t keep. */
const NEEDS_PIN = 'For this, sign in first and set a PIN under Sync & Backup, Book lock.';
const LONGEST_WITHOUT_PAGE_MS = 1_000;
const ASK_SERVER = { withinMs: 1_000, otherwiseMs: 0 };

export function installSession(shell: Shell): SessionFunctions {
  const { $, S, callIfThere, platform } = shell;
  const { network, page, timers } = platform;
  const { choose, onTap } = formControls(shell);
  /** A connection that comes back doesn't undo what the person chose. */
  let staysOffline = false;
  let isResuming = false;
  /** Who can get in without the server, as it was asked last. */
  let wayIn: Promise<unknown> | null = null;

  const frame = () => $('#dodevaVhell');
  const isOpen = () => frame()?.classList.contains('locked') === false;
  const mayEnter = () => fullBookAllowed(globalThis.ZarlenTenantSession?.context()?.role);

  showNetwork(network.online());
  listen(page, 'online', () => followNetwork(!staysOffline));
  listen(page, 'offline', () => followNetwork(false));
  // Behind a router whose line is dead the browser stays "online": only the server's answer tells that it is back.
  globalThis.networkManager?.onStatusChange(({ status }) => {
    showNetwork(S.online);
    callIfThere('syncUI');
    if (status !== 'online' || staysOffline) return;
    followNetwork(true);
    // The line for changes may still hang on the connection that was lost.
    callIfThere('closeSyncStream');
    callIfThere('openSyncStream');
  });
  onTap('#netPill', () => {
    // There is no connection that could be switched off: a tap looks for one.
    if (S.online && !reachesServer(platform)) return globalThis.networkManager?.scheduleImmediateCheck();
    staysOffline = S.online;
    showNetwork(!S.online);
    if (S.online && S.offlineSession) void resume();
  });

  // What waited when the shell opened could not be counted before.
  listen(page, 'zarlen:book-ready', () => {
    if (S.authed) callIfThere('autoUpload');
  });

  function followNetwork(online: boolean): void {
    showNetwork(online);
    callIfThere('syncUI');
    if (!online) return;
    choose('conn', 'online');
    // What was entered meanwhile; it goes by the switch for that.
    callIfThere('autoUpload');
    callIfThere('sendBusinessType');
    void callIfThere('sendSignUpProfile');
    if (S.offlineSession) void resume();
  }

  /** Goes on with the server, once that says that the person is still signed in: an answer may be lost on a good line, too. */
  async function resume(): Promise<void> {
    if (isResuming) return;
    isResuming = true;
    await untilAnswered(platform, signInAgain, () => S.offlineSession && !staysOffline);
    isResuming = false;
  }

  async function signInAgain(): Promise<boolean> {
    if (await callIfThere('resumeOnline')) return true;
    if (globalThis.ZarlenUploader?.isUnanswered()) return false;
    const waiting = callIfThere('queueSnapshot')?.pending;
    if (waiting) callIfThere('notice', say(waitingToUpload(waiting, false)));
    return true;
  }

  function showNetwork(online: boolean): void {
    if (S.online !== online) callIfThere('serverChanged');
    S.online = online;
    const isReached = online && reachesServer(platform);
    markShellNetwork(isReached);
    $('#netPill')?.classList.toggle('off', !isReached);
    write('#netLbl', isReached ? 'Online' : 'Offline');
    if (isReached) write('#inHint', 'Sign in to sync with your business on the server.');
    void tellWayIn(isReached);
  }

  async function tellWayIn(isReached: boolean): Promise<void> {
    const own = offlineIdentity();
    wayIn = own;
    const isKept = (await own) !== null;
    // The connection may be back, or the person signed out.
    if (wayIn !== own) return;
    write('#offlineLine', isKept ? WORKS_OFFLINE : NEEDS_PIN);
    if (!isReached) write('#inHint', isKept ? 'No connection. You can still work offline and sync later.' : NO_WAY_IN);
  }

  function write(selector: string, text: string): void {
    const host = $(selector);
    if (host) host.textContent = text;
  }

  function markShellNetwork(online: boolean): void {
    frame()?.classList.toggle('net-off', !online);
    callIfThere('forgetOfflineScreens');
  }

  function workOnline(online: boolean): void {
    staysOffline = !online;
    globalThis.__ZARLEN_OWNER_OFFLINE__ = !online;
    showNetwork(online);
    choose('conn', online ? 'online' : 'offline');
    if (online) callIfThere('sendBusinessType');
    if (online && S.autoUp && globalThis.ZarlenUploader?.isAuthenticated()) callIfThere('autoUpload');
  }

  function enterApp(offline = false): void {
    const identity = globalThis.ZarlenTenantSession?.context();
    if (!identity || !mayEnter()) return;
    const { businessName, currency, email, displayName } = identity;
    const isKnown = S.user?.email.toLowerCase() === email.toLowerCase();
    Object.assign(S, { tenant: businessName, cur: currency, authed: !offline, offlineSession: offline });
    S.user = { email, name: displayName || (isKnown && S.user?.name) || email };
    const hasChosen = staysOffline;
    workOnline(!offline);
    // Who had no connection chose nothing: it counts again as soon as it is back.
    staysOffline = offline && hasChosen;
    globalThis.__zarlenZeroTaxCode = S.zeroTaxCode === true;

    callIfThere('bookChanged');
    callIfThere('apply');
    // The name of the tax stands in the menu. Once the till is open it would be drawn twice.
    callIfThere('gstUI');
    callIfThere('go', 'dashboard', false);
    if (isOpen()) askServer();
    else showInSteps();
    $('#auth')?.classList.remove('on');
  }

  function askServer(): void {
    callIfThere('learnTaxAfresh');
    if (!S.offlineSession) void callIfThere('refreshMerchantModules');
  }

  /** The bars come first, then the page: on a phone each is work enough, and a tap finds its turn. */
  function showInSteps(): void {
    const { classList } = frame() ?? {};
    classList?.add('entering');
    classList?.remove('locked');
    const drawPage = () => {
      classList?.remove('entering');
      callIfThere('drawEntered');
    };
    onceShown(timers, () => {
      // What the person opens first needs the page and the line more.
      whenIdle(timers, () => isOpen() && askServer(), ASK_SERVER);
      // Whoever goes on to the till of a new device has it drawn once, with its first goods.
      const goods = globalThis.ZarlenFirstGoods?.arriving();
      if (goods) void Promise.race([goods, timers.wait(LONGEST_WITHOUT_PAGE_MS)]).then(drawPage);
      else drawPage();
    });
  }

  return {
    enterApp,
    async enterShell(offline = false) {
      if (!mayEnter()) return 0;
      enterApp(offline);
      if (offline) {
        // The outage that kept them out may have ended before anybody noticed it.
        void resume();
        return 0;
      }
      // On a phone the way in is work enough for one moment: a tap on what has opened comes before the questions to the server.
      const owner = businessOwner();
      await nextTurn();
      if (!owner.holds() || !isOpen()) return 0;
      callIfThere('startAutoPull');
      callIfThere('openSyncStream');
      void shell.sendSignUpProfile();
      return (await callIfThere('pullNow')) ?? 0;
    },

    lockApp() {
      const wasOpen = isOpen();
      // The next business may use other modules.
      callIfThere('applyModuleVisibility', null);
      callIfThere('closeSyncStream');
      frame()?.classList.add('locked');
      $('#auth')?.classList.add('on');
      // What somebody is typing into a card that was there all along stays.
      if (!wasOpen) return showNetwork(S.online);
      staysOffline = false;
      showNetwork(network.online());
      shell.authTab('in');
      shell.upStep(1);
    },

    setOnline(online) {
      workOnline(online);
      if (online && S.offlineSession) void resume();
      // The taxes may have changed meanwhile, and a rate that was chosen here waits.
      if (online) callIfThere('learnServerTaxRate');
    },

    markShellNetwork,
  };
}
