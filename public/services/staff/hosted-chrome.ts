import { element } from '../../core/element.ts';
import { say } from '../../core/phrases.ts';
import type { Question } from '../../core/questions.ts';
import { DRAWER } from '../../core/widths.ts';
import { applyTheme, html, icons, safeHtml, setTheme, ui } from '../../core.ts';
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';
import { businessOwner } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { get } from '../api.ts';
import { canShowRecord, mountHeaderSearch, openSearchRecord, type SearchResultRow } from '../header-search.ts';
import { languageChoices } from '../i18n/language-choices.ts';
import { onLanguageChange } from '../i18n/merchant-i18n-redraw.ts';
import { holdsDraft, losesDraft } from '../live-sale-review.ts';
import { searchDestination } from '../search-destination.ts';
import { holdsUnsentWork, signOut } from '../session/hosted-sign-out.ts';
import { openOwnPassword } from '../session/own-password.ts';
import { helpLink } from '../settings/help-link.ts';
import { enterPage } from '../shell-accessibility/pages.ts';
import { keepFresh } from '../sync/keep-fresh.ts';
import { setupBusinesses } from './hosted-businesses.ts';
import { hosted } from './hosted-frame.ts';
import { forgetPerson, rememberPerson } from './hosted-left-work.ts';
import { bottomEntries, hasScreen, offeredEntries, pagesFor, roleMayOpen, shellOwnsPage } from './hosted-menu.ts';

/** The menus and bars around the pages of the hosted front end. */

const badgeText = (count: number) => (count > 99 ? '99+' : String(count));

export function showBadge(id: string, count: number): void {
  const badge = hosted(id);
  if (!badge) return;
  badge.textContent = count > 0 ? badgeText(count) : '';
  badge.hidden = count === 0;
}

/** In the bar there is one "+", which begins with a new sale. */
const CREATE_SLOT = '<span class="bn-create"></span>';

/** Draws what the role and the business's modules allow. */
export function buildNav(): void {
  if (shellOwnsPage()) return;
  const [side, bottom] = [hosted('sideNav'), hosted('bottomnav')];
  if (!side || !bottom) return;
  const sideLinks = offeredEntries().map(
    ({ path, label, icon }) =>
      html`<a class="nav-item" href="#${path}" data-nav="${path}">${safeHtml(icons[icon])}<span>${label}</span></a>`,
  );
  const bottomLinks = bottomEntries()
    .filter(({ label }) => label)
    .map(
      ({ path, label, icon }) =>
        html`<a class="bn-item" href="#${path}" data-nav="${path}">${safeHtml(icons[icon])}<span>${label}</span></a>`,
    );
  // In the middle of however many a role has.
  if (bottomLinks.length > 0) bottomLinks.splice(Math.max(1, bottomLinks.length >> 1), 0, CREATE_SLOT);
  fill(side, sideLinks.join('') + helpLink('nav-item'));
  const create = hosted('fab');
  fill(bottom, bottomLinks.join(''));
  // Floating over the page, it would hide what stands there.
  const slot = bottom.querySelector('.bn-create') ?? bottom.parentElement;
  if (create && create.parentElement !== slot) slot?.append(create);
  bottom.hidden = bottom.childElementCount === 0;
  offerActions();
  const instruct = hosted('instructionBtn');
  if (instruct) instruct.hidden = !globalThis.ZarlenAiEntry || !mayInstruct();
  const bell = hosted('lowStockBellBtn');
  if (bell) bell.hidden = !mayReadLowStock();
}

const mayInstruct = () => globalThis.ZarlenBusinessAccess?.may('POST', '/ai-entry/commands') !== false;

const filledWith = new WeakMap<Element, string>();

/** The rights are read whenever somebody comes back to the page, and a link that is replaced under the finger isn't followed. */
function fill(place: Element, links: string): void {
  if (filledWith.get(place) === links) return;
  filledWith.set(place, links);
  place.innerHTML = links;
}

/** A sale's screens belong together: each of them marks all entries for sales. */
export function markActive(path: string): void {
  if (shellOwnsPage()) return;
  for (const link of document.querySelectorAll<HTMLElement>('#app [data-nav]')) {
    const own = link.dataset.nav ?? '';
    const isActive = own === path || (own.startsWith('/sales') && path.startsWith('/sales'));
    link.classList.toggle('active', isActive);
    if (isActive) link.setAttribute('aria-current', 'page');
    else link.removeAttribute('aria-current');
  }
}

/** Shows who is signed in, on the button that signs out. */
export function paintMe(platform: Platform): void {
  buildNav();
  rememberPerson();
  const me = globalThis.__ZARLEN_ME__;
  document.getElementById('app')?.classList.toggle('hosted-nobody', !me);
  let chip = hosted<HTMLButtonElement>('meChip');
  if (!me) {
    chip?.remove();
    return;
  }
  if (!chip) {
    chip = document.createElement('button');
    Object.assign(chip, { id: 'meChip', type: 'button', className: 'me-chip', title: 'Sign out' });
    chip.addEventListener('click', () => void leave(platform));
    hosted('topbar')?.append(chip);
  }
  const name = me.businessName || 'Zarlen';
  const who = me.email || `#${me.businessId}`;
  chip.innerHTML = html`<span class="me-chip__dot" aria-hidden="true"></span>
    <span class="me-chip__who" data-no-i18n><b dir="auto">${name}</b><small><span class="me-chip__id" dir="ltr">${who}</span> · ${say(me.role)}</small></span>
    <span class="me-chip__out">${safeHtml(icons.lock)}<span>Sign out</span></span>`;
  const title = hosted('bizName');
  if (title) title.textContent = name;
}

async function leave(platform: Platform): Promise<void> {
  // On a phone the button is a bare sign between others.
  const isNamed = !matchMedia(DRAWER).matches;
  const calm = holdsDraft(platform.page) ? ASKED_OVER_BILL : isNamed ? undefined : ASKED;
  if (!(await mayLeave(platform, 'Sign out', calm))) return;
  leaveUnasked();
  await signOut(platform);
}

/** Asks about whatever would go with the session; where nothing would, only the question that is given. */
async function mayLeave(
  { page }: Platform,
  confirmText: string,
  otherwise?: Question,
  keepsWork = false,
): Promise<boolean> {
  await new Promise<void>((go) => {
    if (!globalThis.ZarlenDismissal?.guardRoute(go)) go();
  });
  const question = !keepsWork && holdsUnsentWork() ? UNSENT : losesDraft(page) ? LOST_BILL : otherwise;
  const mayGo = !question || (await ui.confirm({ ...question, confirmText }));
  hasAgreedToLoss = mayGo && question === UNSENT;
  return mayGo;
}

let hasAgreedToLoss = false;

/** Call it after `mayLeave`, once the person really goes: who has to stay is asked again, and keeps what waits. */
function leaveUnasked(): void {
  forgetPerson();
  if (hasAgreedToLoss) globalThis.DodevaVhell?.leaveUnasked?.();
}

const ASKED: Question = { title: 'Sign out?', danger: false };
const ASKED_OVER_BILL: Question = {
  ...ASKED,
  message: 'The open bill is kept on this device until you sign in again.',
};

/** A browser without a PIN keeps the book only as long as somebody is signed in. */
const UNSENT = {
  title: 'Sign out with unsent records?',
  message: 'Some records have not reached the server yet. Without a PIN this browser does not keep them.',
  danger: true,
};

/** Of a second tab, or of a browser that stores nothing. */
const LOST_BILL = {
  title: 'Leave this draft?',
  message: 'What you entered isn’t saved yet.',
  danger: true,
};

/** Who may not read the stock has no bell. As long as the person's rights aren't known, nothing is asked that the server might refuse. */
const mayReadLowStock = () =>
  hasScreen('/low-stock') && Boolean(globalThis.ZarlenBusinessAccess?.snapshot()) && roleMayOpen('/low-stock');

/** Says how many products run low. False: nobody knows it now. */
export async function updateLowStockBadge(): Promise<boolean> {
  const bell = hosted('lowStockBellBtn');
  if (!bell || bell.hidden) {
    showBadge('lowStockBadge', 0);
    return false;
  }
  const me = globalThis.__ZARLEN_ME__;
  try {
    const rows = await get('/reports/lowstock');
    if (me !== globalThis.__ZARLEN_ME__) return false;
    const count = Array.isArray(rows) ? rows.length : 0;
    showBadge('lowStockBadge', count);
    bell.title =
      count > 0 ? say(['Low Stock Alert: {count} item(s) below threshold', { count }]) : say('No low stock warnings');
    bell.setAttribute('aria-label', bell.title);
    return true;
  } catch {
    // The badge shows what was known last.
    return false;
  }
}

/** There only while somebody waits for this person's decision. */
function paintApprovals(): void {
  const count = globalThis.ZarlenApprovals?.waiting() ?? 0;
  const button = hosted('approvalsBtn');
  if (button) button.hidden = count === 0;
  showBadge('approvalsBadge', count);
}

/** Binds the bars. Once for the life of the page. `showBusiness` draws the page for another business. */
export function setupChrome(platform: Platform, showBusiness: () => Promise<unknown>): void {
  if (shellOwnsPage()) return;
  const press = (id: string, work: () => void) => hosted(id)?.addEventListener('click', work);
  paintThemeButton();
  press('themeBtn', () => {
    void setTheme(!isDark());
    paintThemeButton();
  });
  // Many devices turn dark at dusk. Whoever has chosen keeps the choice.
  matchMedia('(prefers-color-scheme: dark)').addEventListener('change', () => {
    applyTheme();
    paintThemeButton();
  });
  addCreateButton();
  press('navBackBtn', () => globalThis.history.back());
  press('navForwardBtn', () => globalThis.history.forward());
  press('lowStockBellBtn', () => goTo('#/low-stock'));
  press('approvalsBtn', () => goTo('#/returns'));
  listen(platform.page, 'zarlen:approvals-waiting', paintApprovals);
  paintApprovals();
  press('menuBtn', () => toggleMenu());
  press('sidebarBackdrop', () => toggleMenu(false));
  hosted('sideNav')?.addEventListener('click', ({ target }) => {
    toggleMenu(false);
    const view = hosted('view');
    // No other page comes, so nothing else leads there.
    if (view && target instanceof Element && target.closest('[aria-current]')) enterPage(view);
  });
  // When the window becomes wide the menu stands beside the page, and is no open drawer any more.
  matchMedia(DRAWER).addEventListener('change', () => toggleMenu(false));
  document.addEventListener('keydown', ({ key }) => {
    if (key === 'Escape') closeMenus();
  });
  const menu = hosted('sidebar');
  if (menu) globalThis.ZarlenDismissal?.register(menu, { close: () => toggleMenu(false) });
  platform.page.window.addEventListener('beforeunload', (event) => {
    if (losesDraft(platform.page)) event.preventDefault();
  });
  keepFresh({ signal: new AbortController().signal, active: () => true }, updateLowStockBadge);
  press('instructionBtn', () => void openInstruction());
  press('passwordBtn', () => {
    toggleMenu(false);
    openOwnPassword();
  });
  setupFab(platform);
  setupLanguage(platform);
  setupSearch();
  const maySwitch = (keepsWork: boolean) => mayLeave(platform, 'Switch business', undefined, keepsWork);
  setupBusinesses(platform, { mayLeave: maySwitch, leaveUnasked, showBusiness });
}

/** Staff have no settings page: they choose the language of the device in their menu. */
function setupLanguage(platform: Platform): void {
  const { page } = platform;
  const choice = hosted<HTMLSelectElement>('hostedLanguage');
  const i18n = globalThis.ZarlenI18n;
  if (!choice || !i18n) return;
  const draw = () => choice.replaceChildren(...languageChoices(i18n));
  choice.addEventListener('change', () => i18n.setLanguage(choice.value));
  onLanguageChange(page, () => {
    draw();
    paintMe(platform);
  });
  draw();
}

function addCreateButton(): void {
  const button = document.createElement('button');
  Object.assign(button, { id: 'quickCreateBtn', type: 'button', className: 'btn btn--primary' });
  button.innerHTML = html`${safeHtml(icons.plus)}<span>Create</span>`;
  button.addEventListener('click', openAllActions);
  hosted('topbar')?.prepend(button);
  offerActions();
}

async function openInstruction(): Promise<void> {
  const owner = businessOwner();
  const button = hosted<HTMLButtonElement>('instructionBtn');
  if (button) button.disabled = true;
  try {
    await globalThis.ZarlenModules?.openInstruction?.();
  } catch (error) {
    if (owner.holds()) ui.toast(reasonOf(error, 'Entry unavailable. Retry.'), 'error');
  } finally {
    if (button) button.disabled = false;
  }
}

async function openAllActions(): Promise<void> {
  const { openQuickCreateModal } = await import('../forms/quick-create.ts');
  openQuickCreateModal();
}

/** Closes the menus, which would lie over the page that the person goes to. */
export function closeMenus(): void {
  toggleMenu(false);
  toggleActions(false);
}

function toggleMenu(open?: boolean): void {
  const menu = hosted('sidebar');
  const wasOpen = menu?.classList.contains('open');
  const isOpen = menu?.classList.toggle('open', open) ?? false;
  document.body.classList.toggle('menu-open', isOpen);
  if (!isOpen) for (const mark of ['role', 'aria-modal']) menu?.removeAttribute(mark);
  hosted('menuBtn')?.setAttribute('aria-expanded', String(isOpen));
  // The menu stands before its button on the page. People who work by keyboard or listen wouldn't find it without this.
  if (isOpen) menu?.querySelector<HTMLElement>('a, button:not([hidden])')?.focus();
  else if (wasOpen && menu?.contains(document.activeElement)) hosted('menuBtn')?.focus();
}

/** What is half entered on the page is asked about first. */
function goTo(hash: string): void {
  const go = () => {
    globalThis.location.hash = hash;
  };
  if (!globalThis.ZarlenDismissal?.guardRoute(go)) go();
}

const isDark = () => document.body.classList.contains('dark');

function paintThemeButton(): void {
  const button = hosted('themeBtn');
  if (button) button.innerHTML = icons[isDark() ? 'sun' : 'moon'];
}

// Quick actions

/** The page on which each is done, and what is written there. */
const ACTIONS: Readonly<Record<string, { readonly path: string; readonly posts: string }>> = {
  sale: { path: '/sales/new', posts: '/sales' },
  product: { path: '/inventory', posts: '/products' },
  customer: { path: '/customers', posts: '/customers' },
  supplier: { path: '/suppliers', posts: '/suppliers' },
};

/** Only what the person may do on a page that there is; without any, no button promises something. */
function offerActions(): void {
  const access = globalThis.ZarlenBusinessAccess;
  const mayPost = (path: string) => !access?.snapshot() || access.may('POST', path);
  const offered = Object.entries(ACTIONS).filter(
    ([, { path, posts }]) => hasScreen(path) && roleMayOpen(path) && mayPost(posts),
  );
  const names = ['all', ...offered.map(([name]) => name)];
  for (const button of document.querySelectorAll<HTMLElement>('#actionSheet [data-action]')) {
    button.hidden = !names.includes(button.dataset.action ?? '');
  }
  for (const button of [hosted('quickCreateBtn'), hosted('fab')]) {
    if (button) button.hidden = offered.length === 0;
  }
}

function toggleActions(open?: boolean): void {
  const isOpen = hosted('actionSheet')?.classList.toggle('open', open) ?? false;
  hosted('fab')?.classList.toggle('open', isOpen);
  hosted('fab')?.setAttribute('aria-expanded', String(isOpen));
}

function setupFab({ clock }: Platform): void {
  const sheet = hosted('actionSheet');
  hosted('fab')?.addEventListener('click', () => toggleActions());
  if (sheet) globalThis.ZarlenDismissal?.register(sheet, { close: () => toggleActions(false) });
  document.addEventListener('click', ({ target }) => {
    const isBeside = target instanceof Element && !target.closest('#actionSheet, #fab');
    if (isBeside && sheet?.classList.contains('open')) toggleActions(false);
  });
  sheet?.addEventListener('click', ({ target }) => {
    const name = target instanceof Element && target.closest<HTMLElement>('[data-action]')?.dataset.action;
    if (!name) return;
    toggleActions(false);
    if (name === 'all') return void openAllActions();
    // The time makes every tap a route of its own, so that the page is drawn again where it is open already.
    goTo(`#${ACTIONS[name]?.path}${name === 'sale' ? '' : `?new=1&t=${clock.now()}`}`);
  });
}

// Search

function setupSearch(): void {
  const field = hosted<HTMLInputElement>('globalSearch');
  if (!field || field.dataset.commandSearchBound) return;
  field.dataset.commandSearchBound = 'true';
  const session = () => globalThis.ZarlenTenantSession;
  const isOnPage = (row: SearchResultRow) => hasScreen(searchDestination(row).path);
  mountHeaderSearch(field, {
    get,
    context: () => globalThis.ZarlenTenantSession?.context() ?? globalThis.__ZARLEN_ME__,
    // These people work with the server's records alone.
    local: () => [],
    screens: (text) =>
      pagesFor(text).map(({ path, label }) => {
        const way = element('button', {}, say(label));
        way.addEventListener('click', () => goTo(`#${path}`));
        return way;
      }),
    canOpen: (row) => isOnPage(row) || canShowRecord(row.kind),
    open(row) {
      if (isOnPage(row)) return goTo(searchDestination(row).hash);
      // A record without a page is shown by itself.
      openSearchRecord(row, {
        get,
        context: () => session()?.context() ?? null,
        generation: () => session()?.generation() ?? 0,
      });
    },
    preserveInputId: true,
    container: document.body,
    prefix: 'hosted',
  });
}
