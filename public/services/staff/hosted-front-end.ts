import { isRecord } from '../../../packages/shared/record.ts';
import { applyTheme, hashParts, ui } from '../../core.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { fullBookAllowed, isHostedAccess } from '../../shared/offline-access.ts';
import { onReturn } from '../../shared/release-events.ts';
import { get } from '../api.ts';
import { setupKeyboardShortcuts } from '../dialogs/keyboard-shortcuts.ts';
import { holdsDraft } from '../live-sale-review.ts';
import { installRecoveryUI } from '../reviews/pending-submissions.ts';
import { holdsUnsentWork } from '../session/hosted-sign-out.ts';
import { adoptSettings } from '../settings/business-settings.ts';
import { namePages, textOf } from '../shell-accessibility/pages.ts';
import { offerBusinesses } from './hosted-businesses.ts';
import { markActive, paintMe, setupChrome, updateLowStockBadge } from './hosted-chrome.ts';
import { hosted, showFrame } from './hosted-frame.ts';
import { leftPlace, rememberPlace } from './hosted-left-work.ts';
import { followServer } from './hosted-line.ts';
import { firstPage, isOffered, shellOwnsPage } from './hosted-menu.ts';
import { render } from './hosted-render.ts';
import { paintSync, setupSync } from './hosted-sync.ts';

/** The pages for staff who work against the server, and for everybody where the shell didn't start. */

let isSetUp = false;
/** The page with which the person began. */
let begunAt: string | undefined;
/** For whom the page was opened. */
let openedFor: unknown;
/** Asked again before the server has answered, the page would drop that answer. */
let takingRole: Promise<void> | undefined;

/** Shows the frame with its menus. Calling it again repaints them for who is signed in now. */
export function setUpFrame(platform: Platform): void {
  showFrame();
  applyTheme();
  paintMe(platform);
  if (isSetUp) {
    paintSync(platform);
    return;
  }
  isSetUp = true;
  setupChrome(platform, () => showBusiness(platform, null));
  nameHostedPages(platform);
  setupSync(platform);
  followServer(platform);
  // An owner may sign in on this page later.
  setupKeyboardShortcuts(() => !shellOwnsPage());
  // Until a lost answer is cleared up, the next sale is refused.
  installRecoveryUI(platform, undefined, hosted('topbar'));
  listen(platform.page, 'hashchange', () => {
    // An address without a page means the dashboard. Whoever signs in and begins elsewhere, as at the till, isn't led there before.
    if (location.hash || firstPage() === '#/dashboard') void render(platform);
    // The way back from a dialog that was open before the first page leads there, too.
    else if (begunAt) void open(platform, begunAt);
  });
  onReturn(platform.page, () => void render(platform));
  listen(platform.page, 'zarlen:tenant-leaving', () => rememberPlace(platform));
  listen(platform.page, 'zarlen:session-cleared', () => {
    // What the page shows belongs to somebody who has gone.
    const view = hosted('view');
    if (view) view.innerHTML = ui.skeleton();
    paintMe(platform);
    begunAt = undefined;
    location.hash = '#/login';
  });
  listen(platform.page, 'zarlen:business-settings', ({ business_name: name }) => {
    const title = hosted('bizName');
    if (title && name) title.textContent = String(name);
  });
  listen(platform.page, 'zarlen:capabilities-changed', () => {
    if (takesNewRole(platform)) return;
    paintMe(platform);
    markActive(hashParts().path);
    void updateLowStockBadge();
  });
  // A new role isn't taken over while somebody is entering a bill. It is tried again when they come back to the page.
  listen(platform.page, 'focus', () => void takesNewRole(platform));
}

function nameHostedPages(platform: Platform): void {
  const [place, line] = [hosted('view'), hosted('pageName')];
  const nameNow = () => (shellOwnsPage() ? undefined : textOf(place?.querySelector('h1')));
  if (place && line) namePages(platform, { place, line, nameNow });
}

/** Somebody has given the person another role meanwhile, which changes every page. Nobody loses what is half entered. */
function takesNewRole({ page, phone }: Platform): boolean {
  const role = globalThis.ZarlenBusinessAccess?.snapshot()?.role;
  const me = globalThis.ZarlenTenantSession?.context();
  if (!me || role === undefined || role === me.role) return false;
  // A browser without a PIN keeps what waits for the server in this page alone.
  if (holdsUnsentWork() || holdsDraft(page)) return false;
  if (document.querySelector('.overlay, dialog[open], [data-navigation-dirty]')) return false;
  if (!phone) {
    location.reload();
    return true;
  }
  // A phone forgets its session with the page, and the books of an owner begin with a new one.
  if (fullBookAllowed(role)) return false;
  if (takingRole) return true;
  takingRole = globalThis.ZarlenUploader?.switchShop(me.tenantId)
    .catch((error) => console.warn('[role]', error))
    .finally(() => {
      takingRole = undefined;
    });
  return true;
}

/** Goes to a page and draws it, also when the address names it already. */
export async function open(platform: Platform, hash: string): Promise<void> {
  // The change of the address would draw it a second time.
  if (location.hash !== hash) history.replaceState(history.state, '', hash);
  await render(platform);
}

/**
 * Takes the page over from the shell. False, and nothing changes, for who has a book of their own. `initialRoute` is the
 * address with which the page was loaded: who reloads it stays where they were, also in a form with its reviewed draft.
 */
export async function enterHosted(platform: Platform, initialRoute: string | null): Promise<boolean> {
  if (!isHostedAccess()) return false;
  // Who only proves again who they are stays where they were, with what they have open.
  if (openedFor === globalThis.ZarlenTenantSession?.context()) return true;
  globalThis.ZarlenOfflineAuth?.clearCachedAuth();
  if (globalThis.DodevaVhell) globalThis.DodevaVhell.owns = false;
  document.documentElement.classList.remove('zarlen-shell-owns');
  globalThis.__ZARLEN_LOCAL__ = false;
  return showBusiness(platform, initialRoute);
}

/** Draws everything anew for who is signed in now, also for an owner on a page that the shell has left to staff. */
async function showBusiness(platform: Platform, initialRoute: string | null): Promise<boolean> {
  const me = globalThis.ZarlenTenantSession?.context();
  // Who may not read the settings works without them. The rights decide which page comes first.
  const [settings] = await Promise.all([
    get('/settings').catch(() => null),
    globalThis.ZarlenBusinessAccess?.refresh().catch(() => null),
  ]);
  if (me !== globalThis.ZarlenTenantSession?.context()) return false;
  adoptSettings(platform, { ...(isRecord(settings) && settings), functional_currency: me?.currency ?? '' });
  setUpFrame(platform);
  void offerBusinesses();
  begunAt = [initialRoute, leftPlace(platform)].find((place) => place && isOffered(place)) ?? firstPage();
  openedFor = me;
  await open(platform, begunAt);
  return true;
}
