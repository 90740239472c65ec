/*
 * Settles what a freshly loaded page works from: hosted access, the server's session or the book
 * on this device. `boot` sorts the cases, and `startOnline` turns to the device book only if the
 * server refused nobody and named nobody else. The book has to be open before the first page is,
 * because the pages then get their answers from it. Each way ends in `open`, the sign-in container
 * or a problem in the view, and what is thrown on the way ends in the failure panel.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { html, safeHtml, state, ui } from '../../core.ts';
import type { Platform } from '../../platform/platform.ts';
import { ApiError } from '../../shared/api-error.ts';
import { isHostedAccess } from '../../shared/offline-access.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { localKeys } from '../../shared/storage-keys.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';
import { get, getFromServer } from '../api.ts';
import { keptIdentity, workAs } from '../session/offline-identity.ts';
import { offerBusinesses } from './hosted-businesses.ts';
import { hosted, showFrame } from './hosted-frame.ts';
import { enterHosted, open, setUpFrame } from './hosted-front-end.ts';
import { firstPage, isEntrance } from './hosted-menu.ts';
import { retryButton } from './hosted-render.ts';

/** Starts the page where the shell didn't. Always leaves something on the screen: a page, the sign-in or what went wrong. */
export async function bootWithErrorHandling(platform: Platform): Promise<void> {
  try {
    // Without the await a rejected start would slip past the catch and leave no message.
    await boot(platform);
  } catch (error) {
    console.error('[boot] The application did not start:', error);
    showStartFailure(error);
  }
}

async function boot(platform: Platform): Promise<void> {
  if (isHostedAccess()) return void (await enterHosted(platform, location.hash));
  const kept = await keptIdentity();
  const isForced = wantsDevice();
  // A phone, a forced address or a missing connection leads to the device book, but only if an
  // identity was kept. The checks below can therefore take it that a phone or a forced start has
  // none.
  if (kept && (platform.phone || isForced || !platform.network.online())) return startOffline(platform, kept);
  if (platform.phone || isForced) return showSignIn();
  if (!platform.network.online()) {
    return showProblem(
      platform,
      'Offline - Login Required',
      'First login requires internet connection. Please connect and try again.',
    );
  }
  // Only a connected browser that didn't ask for the device gets here, with or without a kept
  // identity.
  await startOnline(platform, kept);
}

/** The address may ask for the device book although the server answers. */
function wantsDevice(): boolean {
  // Reads the query in front of the hash: "?offline=1#/pos" asks for the device, "#/pos?offline=1"
  // doesn't.
  const query = new URLSearchParams(location.search);
  return query.get('offline') === '1' || query.get('engine') === 'local';
}

async function startOnline(platform: Platform, kept: TenantIdentity | null): Promise<void> {
  // Without an uploader this is undefined, and the server is asked who is signed in.
  if (await globalThis.ZarlenUploader?.restoreFromServer()) {
    // Staff have their pages by now.
    if (isHostedAccess()) return;
    return showFirstPage(platform);
  }
  const { isRefused, message, names } = await askWhoIsSignedIn(platform);
  if (isRefused) return goToSignIn(platform);
  // If the server named nobody, the kept identity may stand in. If it did, user and tenant must
  // both match: kept user 7 of tenant 2 doesn't pass for user 7 of tenant 3, and the problem is
  // shown instead of the book.
  const isSame = !names || (kept && names.id === kept.userId && names.tenant_id === kept.tenantId);
  if (kept && isSame) return startOffline(platform, kept);
  showProblem(platform, 'Could not reach the server', message);
}

interface SignedInAnswer {
  /** The server knows nobody behind this browser. */
  isRefused: boolean;
  /** Why the session could not be opened. */
  message: string;
  /** Whom the server named all the same. */
  names?: Record<string, unknown>;
}

/** The book of this device may only stand in for a server that doesn't answer, never for one that refuses. */
async function askWhoIsSignedIn({ storage }: Platform): Promise<SignedInAnswer> {
  // A logout that is still pending counts as a refusal without a request, so the person isn't let
  // back in through the session or the kept book.
  if (storage.local.read(localKeys.logoutPending) === '1') return { isRefused: true, message: '' };
  try {
    const answer = await getFromServer('/auth/me');
    const message = 'The business stock connection requirement is unavailable.';
    return { isRefused: false, message, ...(isRecord(answer) && { names: answer }) };
  } catch (error) {
    const status = error instanceof ApiError ? error.status : undefined;
    // Only 401 and 403 are refusals. A 500, or an error without a status, means that the server
    // couldn't answer, and the device book may step in.
    return { isRefused: status === 401 || status === 403, message: reasonOf(error, 'Server unavailable') };
  }
}

async function startOffline(platform: Platform, kept: TenantIdentity): Promise<void> {
  await workAs(kept, platform);
  // If the book doesn't open, its problem is already on the screen and must not be drawn over.
  if (await openAsOnlySource(platform)) await showFirstPage(platform);
}

/** From here on the device book answers in the server's place. */
async function openAsOnlySource(platform: Platform): Promise<boolean> {
  // A missing boot function counts as a failed start too.
  if (!(await globalThis.__zarlenBootCanonicalDatabase?.())) {
    const reason = globalThis.__ZARLEN_CANONICAL_BOOT__?.reason ?? 'Your books can’t be opened';
    showProblem(platform, 'Database Failed to Start', reason);
    return false;
  }
  // Set only once the book is open. The sync line also reads it to name the local store.
  globalThis.__ZARLEN_LOCAL__ = true;
  const { onDevice = false, sync = null } = globalThis.ZarlenDB ?? {};
  document.getElementById('localBanner')?.classList.add('on');
  const mode = document.getElementById('localMode');
  if (mode) mode.textContent = onDevice ? '· on\u2011device file' : '· in\u2011memory (rehearsal)';
  // A book without sync is still usable, so this warns and goes on.
  if (!sync) ui.toast('Sync infrastructure failed to initialize. Local data will not sync.', 'warn');
  return true;
}

async function showFirstPage(platform: Platform): Promise<void> {
  const settings = await get('/settings').catch(() => null);
  // Filled before `open`, because the settings are part of what a draw depends on. Unreadable
  // settings become an empty record and don't stop the start.
  state.settings = isRecord(settings) ? settings : {};
  setUpFrame(platform);
  void offerBusinesses();
  // "#/sales/new" is kept. An empty hash, a lone "#" and the sign-in pages give way to the first
  // page.
  const isElsewhere = location.hash.length > 1 && !isEntrance(location.hash);
  await open(platform, isElsewhere ? location.hash : firstPage());
}

async function goToSignIn(platform: Platform): Promise<void> {
  setUpFrame(platform);
  // An address that begins with the signup page is kept whole, with its parameters.
  await open(platform, /^#\/signup\b/.test(location.hash) ? location.hash : '#/login');
}

/**
 * Calls the login route directly in its own container, without setting up the frame.
 */
async function showSignIn(): Promise<void> {
  const container = document.getElementById('loginContainer');
  if (!container) return;
  container.hidden = false;
  container.style.display = 'flex';
  await globalThis.ZarlenModules?.routes['/login']?.(container, new URLSearchParams());
}

function showProblem(platform: Platform, title: string, hint: string): void {
  setUpFrame(platform);
  const view = hosted('view');
  if (view) view.innerHTML = ui.empty({ icon: 'alert', title, hint }) + retryButton();
}

/** Covers the page, whatever has become of it. */
function showStartFailure(error: unknown): void {
  showFrame();
  // Without a view the whole body is replaced, so the message shows even if the frame never came
  // up.
  const place = hosted('view') ?? document.body;
  place.innerHTML = html`<section class="start-failure" role="alert">
    <h1>App Initialization Failed</h1>
    <p>${reasonOf(error, 'The app could not start. Check the console for details.')}</p>
    <details><summary>Error Details</summary><pre>${error instanceof Error ? error.stack : error}</pre></details>
    ${safeHtml(retryButton())}
    <p>Check browser console (F12) for full error details</p>
  </section>`;
}
