/*
 * Turns the side drawer and the top bar of the shell into the workspace menu, once for each
 * drawer. The entries are collected, the drawer is rebuilt and the groups, search, foot and keys
 * are set up around the same entries. From then on `update` marks which entries are available to
 * the role and which one is current. Events of the page and a change of identity lead back into
 * it, while a change of the interface mode repeats only the choice and the filter.
 */
import { setAttribute, setHidden } from '../../core/attributes.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { MENU_GROUPS, pageOf } from '../../shared/pages.ts';
import { publish } from '../../shared/publish.ts';
import { onRelease } from '../../shared/release-events.ts';
import { isRole } from '../../shared/roles.ts';
import type { Workspace, WorkspaceNeeds, WorkspaceUI } from '../../shared/workspace.ts';
import { onLanguageChange } from '../i18n/merchant-i18n-redraw.ts';
import { createBusinessPanel } from './shell-workspace/business-panel.ts';
import { quietCounts } from './shell-workspace/counts.ts';
import { clearBadges, collectEntries, showBadge } from './shell-workspace/entries.ts';
import { bindInterfaceChoice, chooseInterface } from './shell-workspace/interface-choice.ts';
import { addMenuKeys } from './shell-workspace/menu-keys.ts';
import { createMenuSearch } from './shell-workspace/menu-search.ts';
import { fillGroups } from './shell-workspace/open-groups.ts';
import { foldTopBar } from './shell-workspace/phone-bar.ts';
import { rebuildDrawer } from './shell-workspace/rebuild-drawer.ts';
import { keepScroll } from './shell-workspace/scroll-memory.ts';
import { createSyncFoot } from './shell-workspace/sync-foot.ts';
import { dockQuickAdd, extendTopBar, nameBusiness } from './shell-workspace/top-bar.ts';

/** Only a business that manufactures has them. */
const FACTORY_PAGES = ['mfg', 'wip'];

/**
 * A page without a rule of its own, or one that `pageOf` doesn't know, is judged by `isRole`.
 */
const allowed = (page: string, role: string) => (pageOf(page)?.for ?? isRole)(role);

/**
 * What these events carry isn't used: `update` reads the state afresh each time.
 */
const UPDATED_BY = [
  'online',
  'offline',
  'zarlen:developer-tools-changed',
  'zarlen:modules-changed',
  'zarlen:capabilities-changed',
  // The business may have another name.
  'zarlen:business-settings',
] as const;

export function createWorkspace(platform: Platform): Workspace {
  return {
    allowed,
    groups: MENU_GROUPS.map(({ name, pages }) => [name, pages]),
    install(shell) {
      const root = document.getElementById('zarlenRoot');
      const side = root?.querySelector<HTMLElement>('#side');
      // The mark makes a second call do nothing; otherwise the drawer would be rebuilt and every
      // listener bound twice.
      if (!root || !side || side.dataset.workspace) return;
      side.dataset.workspace = 'true';
      root.classList.add('workspace-shell');
      publish('ZarlenWorkspaceUI', buildWorkspace(platform, shell, root, side)).update();
    },
  };
}

export const installWorkspace = (platform: Platform) => publish('ZarlenWorkspace', createWorkspace(platform));

function buildWorkspace(platform: Platform, shell: WorkspaceNeeds, root: HTMLElement, side: HTMLElement): WorkspaceUI {
  const { page } = platform;
  const find = <Found extends HTMLElement>(selector: string) => root.querySelector<Found>(selector);
  const closeDrawers = () => shell.drawers(false, false);

  // Has to come before the drawer is rebuilt, as the new markup holds no entries of its own.
  const entries = collectEntries(root, side, shell);
  rebuildDrawer(side);
  // The callback names `search`, which is declared only on the next line. It may run later, but a
  // call while the groups are being filled would throw.
  const groups = fillGroups(platform, side, entries, () => search.filter());
  const search = createMenuSearch(side, entries, groups, shell);
  const foot = createSyncFoot(root, side, entries, closeDrawers);
  quietCounts(side);
  keepScroll(platform, side);
  addMenuKeys(root, side, groups, () => shell.drawers(true, false));
  const showInterfaceChoice = bindInterfaceChoice(root, shell);

  const bar = find('.topbar');
  // Without a top bar there is neither business button nor panel, which is why the code below asks
  // for both with `?.`.
  const business = bar && extendTopBar(bar);
  const panel = business && createBusinessPanel(business, shell);
  if (bar && panel) bar.after(panel.element);
  dockQuickAdd(root);
  if (bar) foldTopBar(platform, root, bar);

  const press = (selector: string, work: () => void) => find(selector)?.addEventListener('click', work);
  press('#workspaceNavClose', closeDrawers);
  press('#workspaceProfessional', () => chooseInterface('professional'));
  press('.workspace-biz-switch', () => {
    closeDrawers();
    // The panel has bound its opening to this button, so the click opens it, after the drawer has
    // made way.
    business?.click();
  });

  // Asks for the screen first, then the role, then the business. The factory pages are settled by
  // the type of business alone: 'wip' is available to a manufacturer even where `moduleEnabled`
  // would say no.
  function isAvailable(id: string, role: string): boolean {
    if (!shell.hasScreen(id)) return false;
    if (!allowed(id, role)) return false;
    // Who makes goods turns production on there.
    if (FACTORY_PAGES.includes(id)) return shell.businessType() === 'manufacturing';
    if (!shell.moduleEnabled(pageOf(id)?.module)) return false;
    return id !== 'integrations' || globalThis.ZarlenDeveloperTools?.enabled() === true;
  }

  let shownBefore: string | undefined;

  function update(): void {
    const role = shell.context()?.role ?? '';
    // The element 'p-stock' gives 'stock'; with no page on, this is undefined and no entry is
    // current.
    const shown = find('.page.on')?.id.slice('p-'.length);
    nameBusiness(business, shell);
    for (const { element, entries } of groups) {
      for (const [id, entry] of entries) {
        setAttribute(entry, 'data-workspace-available', String(isAvailable(id, role)));
        setAttribute(entry, 'aria-current', id === shown ? 'page' : null);
        // Opens the group only on arrival at a page. A later update, for instance on going
        // offline, leaves a group shut that the person has closed meanwhile.
        if (id === shown && shown !== shownBefore) element.open = true;
      }
    }
    shownBefore = shown;
    // Where the mode changes, the subscriber further down runs within this call. The two calls
    // after it are still needed for when the mode stays and only the availability has changed.
    globalThis.ZarlenInterfaceMode?.apply();
    showInterfaceChoice();
    search.filter();
    setHidden(find('#zarlenMic'), !allowed('workspace-voice', role));
  }

  // The badges, the search and the list of businesses belong to the previous identity, so they are
  // emptied before the menu is drawn for the next.
  onRelease(page, 'identity', () => {
    clearBadges(entries);
    search.clear();
    panel?.reset();
    update();
  });
  listen(page, 'zarlen:route-change', () => {
    panel?.close();
    search.clear();
  });
  listen(page, 'zarlen:sync-presented', foot.show);
  listen(page, 'zarlen:attention-counts', ({ lowstock, alerts }) => {
    showBadge(entries, 'lowstock', lowstock, 'warning');
    showBadge(entries, 'actions', alerts, 'info');
  });
  for (const event of UPDATED_BY) listen(page, event, update);
  // The translator changes the names first.
  onLanguageChange(page, () => queueMicrotask(search.filter));
  globalThis.ZarlenInterfaceMode?.subscribe(() => {
    showInterfaceChoice();
    search.filter();
  });

  return { update, allowed, find: search.find };
}
