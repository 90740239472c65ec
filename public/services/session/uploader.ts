/*
 * Joins the parts that sign in, restore, read, sync and sign out into one `Uploader` and publishes
 * it. They share a single `LiveSession`, so a change made by one is seen by the others. There are
 * two transports: sign-in, sign-out, the cookie restore, the identity and the data epoch use the
 * plain one, while reads, sync, account calls and the general requests go through one that first
 * requires an open business. Once everything is built, a leftover sign-out is dealt with before
 * the cookie is read.
 */
import type { Platform } from '../../platform/platform.ts';
import { publish } from '../../shared/publish.ts';
import type { Uploader } from '../../shared/uploader.ts';
import { createAccount, phoneTimeZone } from './uploader/account.ts';
import { createCookieRestore } from './uploader/cookie-restore.ts';
import { createDeviceIds } from './uploader/device-ids.ts';
import { createDataEpoch } from './uploader/epoch.ts';
import { createPublishIdentity } from './uploader/publish.ts';
import { createReads } from './uploader/reads.ts';
import { LiveSession } from './uploader/session.ts';
import { createSignIn } from './uploader/sign-in.ts';
import { createSignOut } from './uploader/sign-out.ts';
import { createSync } from './uploader/sync.ts';
import { apiPath, createTransport, type Transport } from './uploader/transport.ts';

/** What a person said may be long, and the server takes its time to understand it. */
const TYPED_ENTRY_DEADLINE_MS = 70_000;

/** `loadFrontEnd` ends when the page's last script, which opens books, has run. */
export function createUploader(platform: Platform, loadFrontEnd: () => Promise<unknown>): Uploader {
  const live = new LiveSession(platform);
  // Both callbacks name constants that are declared further down. They may run only after those
  // lines; a call while the transport is being created would throw.
  const transport: Transport = createTransport(platform, live, {
    dropReads: () => reads.drop(),
    epochRefused: () => void epoch.refused(),
  });
  /** The transport of everything but the ways to another session. */
  const ofOpenBusiness: Transport = {
    ...transport,
    // Being async, it turns whatever `requireOpenBusiness` throws into a rejected promise, and the
    // request isn't sent.
    async request(path, options) {
      live.requireOpenBusiness();
      return transport.request(path, options);
    },
  };
  const reads = createReads(platform, live, ofOpenBusiness);
  const ids = createDeviceIds(platform, live);
  const epoch = createDataEpoch(platform, live, transport, ids);
  const sync = createSync(platform, live, ofOpenBusiness, ids, epoch, reads);
  const account = createAccount(platform, live, ofOpenBusiness);
  const signOut = createSignOut(platform, live, transport);
  const publishIdentity = createPublishIdentity(platform, live, transport, loadFrontEnd);
  // Takes the plain transport, since a sign-in has to work before a business is open.
  const signIn = createSignIn(platform, live, transport, publishIdentity, epoch, signOut);
  const cookie = createCookieRestore(platform, live, transport, publishIdentity, epoch, signOut);

  // Goes first: `readEarly` asks the server nothing while the mark of a pending sign-out is in
  // local storage.
  signOut.finishEarlier();
  cookie.readEarly();
  return {
    async aiRequest(path, options) {
      if (!live.isAuthenticated()) throw new Error('Sign in before using AI Entry.');
      // The method and deadline come after the spread, so the caller's options can't replace them.
      return ofOpenBusiness.request(apiPath(path), { ...options, method: 'POST', timeoutMs: TYPED_ENTRY_DEADLINE_MS });
    },
    signIn: signIn.signIn,
    forgetKeptReads: reads.forgetKept,
    liveSessions: account.liveSessions,
    endOtherSessions: account.endOtherSessions,
    mfaStatus: account.mfaStatus,
    mfaSetup: account.mfaSetup,
    mfaEnable: account.mfaEnable,
    mfaDisable: account.mfaDisable,
    signUp: signIn.signUp,
    phoneTimeZone,
    setBusinessTimeZone: account.setBusinessTimeZone,
    followTimeZone: account.followTimeZone,
    saveSettings: account.saveSettings,
    recoverWithCode: signIn.recoverWithCode,
    recoveryCodesRemaining: account.recoveryCodesRemaining,
    restoreFromServer: cookie.restoreFromServer,
    isRecognised: cookie.isRecognised,
    isUnanswered: cookie.isUnanswered,
    newRecoveryCodes: account.newRecoveryCodes,
    fetchSettings: account.fetchSettings,
    signOut: signOut.signOut,
    // Arrow functions keep `live` as `this`. The methods of a class instance could lose it if they
    // were handed over bare.
    session: () => live.summary(),
    captureAuthentication: () => live.captureAuthentication(),
    invalidateSession: () => live.clear(),
    isAuthenticated: () => live.isAuthenticated(),
    handshake: sync.handshake,
    isEpochBlocked: epoch.isBlocked,
    markEpochChanged: epoch.markChanged,
    isRebuilding: epoch.isRebuilding,
    serverEpoch: epoch.server,
    deviceEpoch: epoch.forDownload,
    beginRebuild: epoch.beginRebuild,
    finishRebuild: epoch.finishRebuild,
    push: sync.push,
    pushRaw: sync.pushRaw,
    pull: sync.pull,
    copy: sync.copy,
    readyLists: sync.readyLists,
    ping: account.ping,
    switchShop: signIn.switchShop,
    get: reads.get,
    // Without a body an empty object is sent.
    post: (path, body) => ofOpenBusiness.request(apiPath(path), { method: 'POST', body: body ?? {} }),
    put: (path, body) => ofOpenBusiness.request(apiPath(path), { method: 'PUT', body: body ?? {} }),
    deviceId: ids.deviceId,
    newOpId: ids.newOpId,
    nextHlc: ids.nextHlc,
  };
}

/** `script` is the address of the page's start script; the one that opens books lies beside it, in the same release. */
export function installUploader(platform: Platform, script: string): void {
  // Turns "/r1/start.js" into "/r1/app.js". The address has to contain "/start.js", or it stays
  // unchanged.
  const frontEnd = script.replace('/start.js', '/app.js');
  // The import waits inside a function, so the script loads when `loadFrontEnd` is called. Later
  // calls get the same module without running it again.
  publish(
    'ZarlenUploader',
    createUploader(platform, () => import(frontEnd)),
  );
}
