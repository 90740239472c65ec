/*
 * Draws the page that the address names into the frame's view, or a panel that says why it can't
 * be shown. `render` passes its gates in a fixed order: work left by somebody whose session ended,
 * a module that is off, a page closed to the counter. Only then does it put up a skeleton and wait
 * for the route. `identity` ties a draw to the address, the person and the settings, so code that
 * resumes after a wait asks `owner.active()` before it touches the view. The refusals share
 * `panel`.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { esc, hashParts, html, icons, safeHtml, state, ui } from '../../core.ts';
import type { Platform } from '../../platform/platform.ts';
import { signedIn } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { get } from '../api.ts';
import { moduleForRoute } from '../module-routes.ts';
import { enterPage } from '../shell-accessibility/pages.ts';
import { type OwnedView, ownedView } from '../view-workflow.ts';
import { closeMenus, markActive, updateLowStockBadge } from './hosted-chrome.ts';
import { hosted } from './hosted-frame.ts';
import { comeBack, leftWork } from './hosted-left-work.ts';
import { isClosedToCounter, isEntrance, opensWithModules, roleMayOpen, shellOwnsPage } from './hosted-menu.ts';

const ASK_OWNER = 'The owner decides in Settings what this business uses.';
const NO_SCREEN = 'This screen is not available in this version of Zarlen.';

/** The bill is there again at the next visit. What is typed on every other page is asked about before somebody leaves it. */
const KEEPS_BILL = ['/pos', '/sales/new'];

/** Everything of which a page is drawn. When it changes, what is still on its way is dropped. */
const identity = () => [location.hash, shellOwnsPage(), globalThis.__ZARLEN_ME__, ...signedIn(), state.settings];

/** Draws the page that the address names, or why it can't be shown. Only the newest call draws. */
export async function render(platform: Pick<Platform, 'clock'>): Promise<void> {
  const { clock } = platform;
  // Kept by reference to notice after the wait that `state.settings` was replaced. The repeated
  // call remembers the new object, so it draws again only if the settings are replaced once more.
  const { settings } = state;
  const view = hosted('view');
  if (!view || shellOwnsPage()) return;
  const { path, params } = hashParts();
  const owner = ownedView(view, identity);
  markActive(path);
  document.documentElement.classList.toggle('at-till', KEEPS_BILL.includes(path));
  closeMenus();

  // Asked on the entrance pages only. With nothing left over the list is empty and the usual
  // sign-in is drawn.
  const people = isEntrance(location.hash) ? leftWork() : [];
  if (people.length > 0) return showSessionEnded(view, people);
  const module = moduleForRoute(path);
  // Comes before the counter's check, so a cashier at a page whose module is off reads about the
  // module, not about the role.
  if (module && globalThis.__ZARLEN_ME__ && !opensWithModules(path)) return showModuleOff(view, module, owner);
  if (isClosedToCounter(path)) return showRestricted(view, path);

  const started = clock.elapsed();
  // Has to be read before the markup below replaces the view. A panel has no `page--enter`, so a
  // page that comes after one doesn't count as following.
  const isFollowing = view.querySelector('.page--enter') !== null;
  const look = KEEPS_BILL.includes(path) ? 'page--enter' : 'page--enter page on';
  // The skeleton stands beside the page and not in it. So a page without child nodes is one that
  // drew nothing, which the repeat further down relies on.
  view.innerHTML = html`<div class="${look}"></div><div class="page-wait">${safeHtml(ui.skeleton(6))}</div>`;
  const [page, wait] = view.children as unknown as [HTMLElement, HTMLElement];
  if (isFollowing) enterPage(view, page);
  try {
    const routes = globalThis.ZarlenModules?.routes;
    // Who may see no figures isn't led to them.
    const open = routes?.[path] ?? (roleMayOpen('/dashboard') ? routes?.['/dashboard'] : undefined);
    // The route gets `owner.active` itself, not its result, and can ask again after each of its
    // own waits.
    if (open) await open(page, params, owner.active);
    else page.innerHTML = panel('alert', 'Not available yet', html`<p>${NO_SCREEN}</p>`);
  } catch (error) {
    // The error of a page that was left meanwhile is dropped, or it would overwrite the newer one.
    if (owner.active()) showFailure(view, error);
  }
  // If the view was filled anew, the skeleton is already detached and this does nothing.
  wait.remove();
  globalThis.__PERF_LOGS__?.recordRender(path, Math.round(clock.elapsed() - started));
  // An owner's settings are read again once the book is open, and a page that was on its way then has drawn nothing.
  if (settings !== state.settings && page.isConnected && !page.hasChildNodes()) return render(platform);
  if (!owner.active()) return;
  window.scrollTo(0, 0);
  void updateLowStockBadge();
}

/** A panel with an icon in the place of a page. */
export function panel(icon: 'shield' | 'alert', title: string, ...content: string[]): string {
  // The title goes in as text, but `content` is joined as finished markup. Callers must build it
  // with `html` and never hand over raw words.
  return html`<section class="card hosted-panel">${safeHtml(icons[icon])}<h1>${title}</h1>${safeHtml(content.join(''))}</section>`;
}

export const retryButton = () => html`<button type="button" class="btn btn--primary" data-reload>Retry</button>`;

/**
 * Expects at least one address. One person gets a plain "Sign in again"; with two, each button
 * names its address and the first stays the primary one.
 */
function showSessionEnded(view: HTMLElement, people: readonly string[]): void {
  const [person = '', another] = people;
  const reason = another
    ? inMarkup(['What {person} entered is kept only by this page until they sign in here.', { person }])
    : inMarkup('Your session has ended. What you entered without a connection is kept only by this page.');
  view.innerHTML = panel(
    'shield',
    'Sign in again to send what waits',
    html`<p>${reason}</p>`,
    ...people.map((email) => {
      const look = email === person ? 'btn btn--primary' : 'btn';
      const label = another ? inMarkup(['Sign in as {person}', { person: email }]) : inMarkup('Sign in again');
      return html`<button type="button" class="${look}">${label}</button>`;
    }),
    // Somebody else can sign in, and what waits here is kept.
    html`<form><label class="f"><span>Email</span><input type="email" required dir="ltr" autocomplete="username"></label>
      <button class="btn">Sign in as somebody else</button></form>`,
  );
  // Buttons and people are matched by position, so the second button brings back `people[1]`. The
  // form's button has no type attribute and stays out of the count.
  for (const [at, button] of view.querySelectorAll('button[type="button"]').entries())
    button.addEventListener('click', () => void comeBack(people[at]));
  const form = part<HTMLFormElement>(view, 'form');
  form.addEventListener('submit', (event) => {
    // The browser's own submit would load the page anew and lose what only this page keeps.
    event.preventDefault();
    void comeBack(part<HTMLInputElement>(form, 'input').value.trim());
  });
}

async function showModuleOff(view: HTMLElement, module: string, owner: OwnedView): Promise<void> {
  view.innerHTML = panel('shield', 'This module is off for this business', html`<p>${ASK_OWNER}</p>`);
  const shown = view.querySelector<HTMLElement>('.hosted-panel');
  if (shown) shown.dataset.moduleGate = module;
  // A failed request becomes null, and the general sentence already on the screen stays.
  const modules = await get('/modules').catch(() => null);
  const known = Array.isArray(modules) ? modules.filter(isRecord).find(({ id }) => id === module) : undefined;
  const reason = shown?.querySelector('p');
  if (!known || !reason || !owner.active()) return;
  // The server's reason is shown only if it both forbids switching on and says why.
  const isRefused = known.can_enable === false && known.enable_reason;
  const why = isRefused ? String(known.enable_reason) : ASK_OWNER;
  reason.textContent = `${say(String(known.name))}: ${say(why)}`;
}

function showRestricted(view: HTMLElement, path: string): void {
  view.innerHTML = panel(
    'shield',
    'Not for your role',
    html`<p data-no-i18n>${safeHtml(restriction(path))}</p>`,
    html`<p>Please request access from a Manager or Shop Owner.</p>`,
    html`<a class="btn btn--primary" href="#/pos">${safeHtml(icons.receipt)}<span>Return to POS Terminal</span></a>`,
  );
}

/**
 * The sentence is escaped first and then searched for the escaped words, so both sides match. The
 * English sentence doesn't contain the path, so that step changes nothing, while "Cashier" is set
 * in bold with its own writing direction.
 */
function restriction(path: string): string {
  const role = say('Cashier');
  const sentence = say(['This page isn’t for the role {role}.', { path, role }]);
  return [path, role].reduce(
    (markup, word) => markup.replace(esc(word), `<b dir="auto">${esc(word)}</b>`),
    esc(sentence),
  );
}

function showFailure(view: HTMLElement, error: unknown): void {
  const message = reasonOf(error, 'Unexpected error');
  // Such a page gets no retry button, unlike other failures.
  const isMissing = error instanceof Error && 'notImplemented' in error && error.notImplemented === true;
  view.innerHTML = isMissing
    ? panel(
        'alert',
        'Not available yet',
        html`<p>${message}</p>`,
        html`<p>This screen is not implemented. Nothing was saved. Your existing books are unchanged.</p>`,
      )
    : ui.empty({ icon: 'alert', title: 'Failed to load this page', hint: message }) + retryButton();
}
