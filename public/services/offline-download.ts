/*
 * Loads the person's screens one after another, hidden, so that their reads leave copies on the
 * device, and stores per person what came of each. `run` checks whether a download can start,
 * marks it as running and hands over to `downloadAll`, which announces each step to the page.
 * Whenever the owner, the connection or the storage is lost, the pass stops and keeps what it has.
 * The installed part starts the same `run` by itself when the last whole download is old enough.
 */
import { isRecord } from '../../packages/shared/record.ts';
import type { Platform } from '../platform/platform.ts';
import { ApiError } from '../shared/api-error.ts';
import { type DownloadProgress, listen, send } from '../shared/events.ts';
import { isHostedAccess } from '../shared/offline-access.ts';
import type { DownloadScreen } from '../shared/opening-books.ts';
import { oncePerOwner } from '../shared/owner-flight.ts';
import type { OwnerSnapshot } from '../shared/owner-snapshot.ts';
import { publish } from '../shared/publish.ts';
import { messageOf } from '../shared/reason-of.ts';
import { ownedKeys } from '../shared/storage-keys.ts';
import type { TenantIdentity } from '../shared/tenant-identity.ts';
import { type ConnectionInfo, worksOffline } from './api/network-manager.ts';
import { loadOutOfSight } from './offline/offline-download-screen.ts';

/** What was taken along for one person in one business. */
export interface OfflineDownloadStatus {
  /** When the last whole download ended. */
  readonly last_run: string | null;
  /** Downloads by itself. */
  readonly auto: boolean;
  /**
   * By the id of the screen.
   */
  readonly pages: Readonly<Record<string, DownloadedPage>>;
}

/**
 * After a failed try, `saved_at` and `kept` still tell of the last good one, beside `error`. A
 * good try replaces the whole entry, so its `error` disappears.
 */
export interface DownloadedPage {
  readonly saved_at?: string;
  /** How many answers were kept then. */
  readonly kept?: number;
  /** Why the last try kept nothing. */
  readonly error?: string;
}

/** Opens every server screen of the person's menu once, out of sight, so that each leaves its offline copies. */
export interface OfflineDownload {
  /** Shares the download that is under way. Fails only when none can start. */
  run(options?: { background?: boolean }): Promise<OfflineDownloadStatus>;
  status(): OfflineDownloadStatus;
  pages(): readonly DownloadScreen[];
  /** Why nothing can be downloaded now, as a sentence for the person. */
  blocked(): string | null;
  running(): boolean;
  progress(): DownloadProgress | null;
  setAuto(on: boolean): void;
}

declare global {
  var ZarlenOfflineDownload: OfflineDownload | undefined;
  var __ZARLEN_NO_BACKGROUND_DOWNLOAD__: boolean | undefined;
  /** Downloads by itself even where a program drives the page. */
  var __ZARLEN_BACKGROUND_DOWNLOAD__: boolean | undefined;
}

/**
 * Six hours: the age at which a whole download is due again.
 */
const EVERY_MS = 6 * 3_600_000;
const FIRST_CHECK_MS = 30_000;
const CHECK_EVERY_MS = 60_000;
const AFTER_RECONNECTION_MS = 15_000;
const PAUSE_MS = 50;
const BACKGROUND_PAUSE_MS = 400;
const MAX_ERROR = 160;

export function createOfflineDownload(platform: Platform): OfflineDownload {
  const { clock, network, page, storage, timers } = platform;
  /** Null while nothing runs. */
  let progress: DownloadProgress | null = null;

  const announce = () => send(page, 'zarlen:offline-download', { running: progress !== null, progress });

  // Looks up the person at each call unless one is given. Without a person, or with something
  // unreadable in the storage, it gives the defaults: never run, automatic, no pages.
  function read(person = signedIn()): OfflineDownloadStatus {
    const stored = person && storage.local.readJson(ownedKeys.offlineDownload(person));
    const { last_run = null, auto = true, pages } = (isRecord(stored) ? stored : {}) as Partial<OfflineDownloadStatus>;
    return { last_run, auto, pages: pages ?? {} };
  }

  /** Lays a change over what is stored, which somebody else may have changed. A full device goes without. */
  function write(change: Partial<OfflineDownloadStatus>, person = signedIn()): void {
    // Merges only the top level: whoever changes `pages` has to pass all of them, or the others
    // are lost.
    if (person) storage.local.write(ownedKeys.offlineDownload(person), JSON.stringify({ ...read(person), ...change }));
  }

  const isOffline = () => worksOffline({ network });
  const canKeep = () => globalThis.ZarlenOfflineCopies?.canKeepCopies() === true;

  // The first reason that applies is the one shown. Null means that a download may start.
  function blocked(): string | null {
    if (isHostedAccess()) return 'Hosted access keeps nothing on this device.';
    if (isOffline()) return 'This device is offline. Downloading needs a connection.';
    if (globalThis.ZarlenUploader?.isAuthenticated() !== true) return 'Sign in online to download.';
    if (!canKeep()) return 'Unlock the books on this device to download.';
    if (!globalThis.ZarlenModules?.routes) return 'The app is still starting. Try again in a moment.';
    return null;
  }

  // The person is fixed at the start, so results are written to whoever began the download, even
  // if somebody else signs in meanwhile.
  async function downloadAll(owner: OwnerSnapshot): Promise<OfflineDownloadStatus> {
    const person = signedIn();
    const screens = pages();
    const shown = { done: 0, total: screens.length, page: null, background: progress?.background ?? false };
    // Asked again before each screen and handed to the loading, because all three can change
    // during any wait.
    const isValid = () => owner.holds() && !isOffline() && canKeep();
    const show = (change: Partial<DownloadProgress>) => {
      progress = { ...(progress ?? shown), ...change };
      announce();
    };

    show(shown);
    for (const [at, screen] of screens.entries()) {
      if (!isValid()) break;
      // What the person is looking at keeps its own copies.
      if (globalThis.ZarlenOfflineCopies?.copyPage() === screen.id) {
        show({ done: at + 1 });
        continue;
      }
      show({ page: screen.label });
      const outcome = await download(screen, isValid);
      // Somebody else may have signed in while the screen loaded; its outcome is then dropped. A
      // lost connection is different: the outcome is still recorded, and the next round ends the
      // loop.
      if (!owner.holds()) break;
      // Read only now, after the wait, so that entries written meanwhile are not overwritten with
      // old ones.
      const known = read(person).pages;
      write(
        { pages: { ...known, [screen.id]: outcome.error ? { ...known[screen.id], ...outcome } : outcome } },
        person,
      );
      show({ done: at + 1 });
      await timers.wait(shown.background ? BACKGROUND_PAUSE_MS : PAUSE_MS);
    }
    // A pass that was cut short leaves the old time, so it stays due. Single screens that failed
    // don't prevent the new time.
    if (isValid()) write({ last_run: clock.iso() }, person);
    return read(person);
  }

  // Never rejects: a failure becomes the entry's `error`, cut to 160 characters, and the pass goes
  // on with the next screen.
  async function download(screen: DownloadScreen, isValid: () => boolean): Promise<DownloadedPage> {
    try {
      const kept = await loadOutOfSight(platform, screen, isValid);
      if (kept === 0) throw new Error('Nothing to keep: the screen read nothing from the server.');
      return { saved_at: clock.iso(), kept };
    } catch (error) {
      return { error: messageOf(error).slice(0, MAX_ERROR) };
    }
  }

  // The `finally` runs after failures, too. Without it `progress` would stay set, and `run` would
  // skip `blocked` from then on.
  const start = oncePerOwner(async (owner) => {
    try {
      return await downloadAll(owner);
    } finally {
      progress = null;
      announce();
    }
  });

  // While a download runs, the check is skipped and the caller's `background` has no effect.
  // Nothing is awaited between the check and setting `progress`, so no second caller can slip in
  // between.
  async function run({ background = false } = {}): Promise<OfflineDownloadStatus> {
    if (!progress) {
      const reason = blocked();
      if (reason) throw new ApiError(reason, { code: 'OFFLINE_DOWNLOAD_BLOCKED' });
      // Whoever asks next already sees that it runs.
      progress = { done: 0, total: pages().length, page: null, background };
    }
    return start();
  }

  return {
    run,
    status: () => read(),
    pages,
    blocked,
    running: () => progress !== null,
    progress: () => progress,
    // Switching it off doesn't stop a download that is under way.
    setAuto(on) {
      write({ auto: Boolean(on) });
      announce();
    },
  };
}

export interface BrowserFacts {
  /** What the browser knows about the connection. */
  readonly connection?: ConnectionInfo | undefined;
  /** A program drives the page. */
  readonly webdriver?: boolean | undefined;
}

/**
 * Publishes the download before the two checks, so a person can start one even where it doesn't
 * start by itself.
 */
export function installOfflineDownload(platform: Platform, browser: BrowserFacts = navigator): void {
  const { clock, page, timers } = platform;
  const download = publish('ZarlenOfflineDownload', createOfflineDownload(platform));
  if (globalThis.__ZARLEN_NO_BACKGROUND_DOWNLOAD__) return;
  if (browser.webdriver && globalThis.__ZARLEN_BACKGROUND_DOWNLOAD__ !== true) return;

  function isDue(): boolean {
    const { saveData = false, effectiveType = '' } = browser.connection ?? {};
    // Matches `2g` and `slow-2g`, but not `3g`. A browser that tells nothing counts as fast
    // enough.
    const isSlow = saveData || /(?:^|-)2g$/.test(effectiveType);
    if (download.running() || page.document.visibilityState !== 'visible' || isSlow || download.blocked()) return false;
    const { auto, last_run } = download.status();
    // Without a last run the age is NaN. `NaN < EVERY_MS` is false, so the negated test below says
    // due, which `age >= EVERY_MS` would not. The absolute value is for a clock that was set back:
    // a last run one hour ahead still counts as recent, one seven hours ahead is due.
    const age = Math.abs(clock.now() - Date.parse(last_run ?? ''));
    return auto && !(age < EVERY_MS);
  }

  const look = () => {
    // A refusal or failure here is nobody's concern; the next check tries again if it is still
    // due.
    if (isDue()) download.run({ background: true }).catch(() => {});
  };
  // The first look comes after 30 seconds, the next ones at 90, 150 and so on.
  timers.after(FIRST_CHECK_MS, () => {
    look();
    timers.every(CHECK_EVERY_MS, look);
  });
  // Only looks a little earlier than the timer might: two hours after a whole download, coming
  // back online starts nothing.
  listen(page, 'online', () => timers.after(AFTER_RECONNECTION_MS, look));
}

const signedIn = (): Readonly<TenantIdentity> | null => globalThis.ZarlenTenantSession?.context() ?? null;

/**
 * A list that is not there yet, or fails, counts as empty, so that asking for the status of the
 * screens never throws.
 */
function pages(): readonly DownloadScreen[] {
  try {
    return globalThis.ZarlenOfflineDownloadPages?.() ?? [];
  } catch {
    return [];
  }
}

/** The download of this page, for screens. */
function installed(): OfflineDownload {
  const download = globalThis.ZarlenOfflineDownload;
  if (!download) throw new Error('This page did not start completely. Reload it.');
  return download;
}

/**
 * Being async, it turns a page that did not start into a rejection; the functions below throw at
 * once.
 */
export const downloadForOffline: OfflineDownload['run'] = async (options) => installed().run(options);
export const downloadStatus: OfflineDownload['status'] = () => installed().status();
export const downloadPages: OfflineDownload['pages'] = () => installed().pages();
export const downloadBlocked: OfflineDownload['blocked'] = () => installed().blocked();
export const downloadRunning: OfflineDownload['running'] = () => installed().running();
export const downloadProgress: OfflineDownload['progress'] = () => installed().progress();
export const setAutoDownload: OfflineDownload['setAuto'] = (on) => installed().setAuto(on);
