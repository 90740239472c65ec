/*
 * Builds the static markup around the page's `view` and gives the other hosted files one way to
 * find its parts. `showFrame` hides the shell's root and the sign-in container, inserts the two
 * blocks of markup once, and reveals `app`. The controls carry no handlers: `setupChrome` binds
 * them by id, so `showFrame` has to run before it, as `setUpFrame` does. The ids are therefore
 * shared between this markup and its callers.
 */
import { addStyle } from '../../core/add-style.ts';
import { drawing, icons } from '../../core/icons.ts';
import { html, safeHtml } from '../../core/markup.ts';
import look from '../../styles/hosted.css';
import { SKIP_BUTTON } from '../shell-accessibility/pages.ts';

/**
 * The frame of the hosted front end: its menu, its bars and the place of its pages. It is drawn around the page's `view`
 * the first time that it is needed, because owners and accountants never see it.
 */

const iconButton = (id: string, label: string, icon: string | undefined, badge = '') =>
  html`<button type="button" id="${id}" class="icon-btn" aria-label="${label}" title="${label}">${safeHtml(icon)}${safeHtml(
    badge && html`<span id="${badge}" class="hosted-badge num" hidden></span>`,
  )}</button>`;

/**
 * `name` is what `setupFab` reads from the tapped button. Apart from `all`, it must be a key of
 * `ACTIONS`, or `offerActions` keeps the button hidden.
 */
const action = (name: string, label: string) =>
  html`<button type="button" class="btn" data-action="${name}">${label}</button>`;

const BEFORE_VIEW = () => html`
  ${safeHtml(SKIP_BUTTON)}
  <p id="pageName" class="sr-only" role="status" data-no-i18n></p>
  <section id="sidebar" class="hosted-side" aria-label="Main menu">
    <div class="hosted-brand">
      <span class="hosted-tile" aria-hidden="true">Z</span>
      <div><strong id="bizName" dir="auto" data-no-i18n>Zarlen</strong><span>Offline Accounting</span></div>
    </div>
    <nav id="sideNav" aria-label="Main menu"></nav>
    <button type="button" id="businessBtn" class="btn" aria-haspopup="dialog" hidden data-i18n="Choose business">Choose business</button>
    <label class="hosted-language"><span>Language</span><select id="hostedLanguage"></select></label>
    <button type="button" id="passwordBtn" class="btn" data-i18n="Change Password">Change Password</button>
    <p id="sidebarSyncFoot"><span id="syncDot" class="dot dot--ok"></span><span id="footMode">Up to date · SQLite</span></p>
  </section>
  <div id="sidebarBackdrop"></div>
  <header id="topbar" class="hosted-top">
    ${safeHtml(iconButton('menuBtn', 'Menu', drawing('menu', 'M4 6.5h16M4 12h16M4 17.5h16')))}
    ${safeHtml(iconButton('navBackBtn', 'Go back', icons.arrowLeft))}
    ${safeHtml(iconButton('navForwardBtn', 'Go forward', icons.arrowRight))}
    <div class="search">${safeHtml(icons.search)}<input id="globalSearch" type="search" placeholder="Search products, customers, invoices…" /></div>
    ${safeHtml(iconButton('approvalsBtn', 'Waiting for approval', icons.check, 'approvalsBadge'))}
    ${safeHtml(iconButton('instructionBtn', 'Voice or typed instruction', icons.edit))}
    ${safeHtml(iconButton('lowStockBellBtn', 'Low stock alerts', icons.alert, 'lowStockBadge'))}
    ${safeHtml(iconButton('syncBtn', 'Manual sync', icons.refresh, 'syncBadge'))}
    ${safeHtml(iconButton('themeBtn', 'Toggle theme', icons.moon))}
  </header>`;

/**
 * The bar starts empty. `buildNav` fills it and moves `fab` into its middle slot: with four links,
 * `4 >> 1` puts the slot after the second.
 */
const AFTER_VIEW = () => html`
  <nav id="bottomnav" class="hosted-bottom" aria-label="Quick menu"></nav>
  <div id="actionSheet" class="hosted-actions" role="group" aria-label="Quick actions">
    ${safeHtml(action('sale', 'New Sale') + action('product', 'Add Product') + action('customer', 'Add Customer') + action('supplier', 'Add Supplier') + action('all', 'More actions'))}
  </div>
  <button type="button" id="fab" class="hosted-fab" aria-label="Quick actions" aria-expanded="false">${safeHtml(icons.plus)}</button>`;

/**
 * Gives null until the frame is drawn, so callers have to allow for that. `Found` is only a claim
 * about the element's type; nothing checks it at run time.
 */
export const hosted = <Found extends HTMLElement = HTMLElement>(id: string): Found | null =>
  document.querySelector<Found>(`#app #${id}`);

/** Puts the hosted front end before everything else on the page. */
export function showFrame(): void {
  // `hosted` looks only beneath `#app`, so it could never find `app` itself.
  const [app, view] = [document.getElementById('app'), document.getElementById('view')];
  for (const id of ['zarlenRoot', 'loginContainer']) {
    const other = document.getElementById(id);
    if (other) other.style.display = 'none';
  }
  if (!app || !view) return;
  // `sideNav` marks a frame that already stands. `setUpFrame` comes here on each repaint, and a
  // second insertion would duplicate every id.
  if (!hosted('sideNav')) {
    addStyle(look, 'shell');
    view.insertAdjacentHTML('beforebegin', BEFORE_VIEW());
    view.insertAdjacentHTML('afterend', AFTER_VIEW());
  }
  // Runs on later calls too. An inline `display: none` would outlast clearing `hidden`, so both
  // are set.
  app.hidden = false;
  app.style.display = 'block';
}
