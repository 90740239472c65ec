import type { Platform } from '../../../platform/platform.ts';
import { listen } from '../../../shared/events.ts';
import { namePages, textOf } from '../../shell-accessibility/pages.ts';
import { PHONE_SCREEN } from '../forest-ledger-page.ts';
import { glyph } from './icons.ts';
import { markPlace } from './top-bar.ts';
import { named, rename, word } from './words.ts';

/** They move into the menu behind the three dots, in this order. */
const MOVING = '#backBtn, #forwardBtn, #workspaceBusiness, #connChip, #bellBtn, #rmenuBtn';

const title = `<p class="workspace-screen-title" id="dodevaVcreenTitle" aria-live="polite" data-no-i18n></p>
  <span class="workspace-offline">${word('Offline')}</span>`;

const controls = () => `
  <button type="button" class="tb-btn workspace-bar-btn" id="dodevaVearchToggle" aria-expanded="false" ${named('Search')}>
    ${glyph('search')}
  </button>
  <span class="workspace-voice-slot" data-voice-slot></span>
  <button type="button" class="tb-btn workspace-bar-btn" id="zarlenMoreBtn" aria-expanded="false"
    aria-controls="zarlenMoreMenu" ${named('More options')}>${glyph('more')}</button>`;

const menu = `<div class="workspace-more" id="zarlenMoreMenu" role="region" tabindex="-1" ${named('More options')} hidden></div>`;

/** On a phone the top bar is one row: the screen's title, the search behind its sign, and the rest behind three dots. */
export function foldTopBar(platform: Platform, root: HTMLElement, bar: HTMLElement): void {
  if (!bar.querySelector('.search input')) return;
  const phone = matchMedia(PHONE_SCREEN);
  bar.querySelector('#menuBtn')?.insertAdjacentHTML('afterend', title);
  bar.insertAdjacentHTML('beforeend', controls());
  bar.insertAdjacentHTML('afterend', menu);

  const account = bar.querySelector<HTMLElement>('#rmenuBtn');
  if (account && !account.hasAttribute('aria-label')) rename(account, 'Your account');
  const moving = [...bar.querySelectorAll(MOVING)]
    .sort((a, b) => MOVING.indexOf(a.id) - MOVING.indexOf(b.id))
    .map((control) => ({ control, home: markPlace(control) }));

  const more = moreMenu(platform, root);
  const search = searchToggle(bar, phone, more.close);
  listen(platform.page, 'zarlen:route-change', () => {
    more.close();
    search.close();
  });
  nameScreen(platform, root, bar);

  function arrange(): void {
    root.classList.toggle('workspace-single-bar', phone.matches);
    for (const { control, home } of moving) {
      if (phone.matches) more.element?.append(control);
      else home.after(control);
    }
    if (!phone.matches) {
      more.close();
      search.close();
    }
    globalThis.ZarlenFinancialDisplay?.refresh();
  }
  phone.addEventListener('change', arrange);
  arrange();
}

function moreMenu({ timers }: Platform, root: Element) {
  const button = root.querySelector<HTMLElement>('#zarlenMoreBtn');
  const element = root.querySelector<HTMLElement>('#zarlenMoreMenu');

  function show(isOpen: boolean): void {
    if (!element || element.hidden !== isOpen) return;
    const hadFocus = element.contains(document.activeElement);
    if (isOpen) globalThis.ZarlenDismissal?.register(element, { close });
    // What Back closes takes the place of the pages that lie ahead, and "Go forward" stands in this menu.
    element.toggleAttribute('data-back-closes', isOpen && !isPageAhead());
    element.hidden = !isOpen;
    button?.setAttribute('aria-expanded', String(isOpen));
    const first = element.querySelector<HTMLElement>('button:not([hidden], :disabled)');
    if (isOpen) (first ?? element).focus();
    else if (hadFocus) button?.focus();
  }
  const close = () => show(false);

  button?.addEventListener('click', () => show(element?.hidden === true));
  element?.addEventListener('keydown', (event) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    event.stopPropagation();
    close();
  });
  element?.addEventListener('click', ({ target }) => {
    // Closed only after the click: what the button opens looks for it on the screen, to give the focus back later.
    if (target instanceof Element && target.closest('button')) timers.after(0, close);
  });
  document.addEventListener('pointerdown', ({ target }) => {
    if (target instanceof Node && !element?.contains(target) && !button?.contains(target)) close();
  });
  return { element, close };
}

/** Somebody has gone back from another page. A sheet that was closed leaves an entry, too, with the address of its page. */
function isPageAhead(): boolean {
  const { navigation } = globalThis;
  const ahead = navigation?.entries()[(navigation.currentEntry?.index ?? 0) + 1];
  return ahead !== undefined && ahead.url !== location.href;
}

function searchToggle(bar: Element, phone: MediaQueryList, closeMore: () => void) {
  const toggle = bar.querySelector<HTMLElement>('#dodevaVearchToggle');
  const field = bar.querySelector<HTMLInputElement>('.search input');
  const isOpen = () => bar.classList.contains('is-searching');

  function show(isSearching: boolean): void {
    if (isSearching === isOpen()) return;
    bar.classList.toggle('is-searching', isSearching);
    if (toggle) {
      toggle.setAttribute('aria-expanded', String(isSearching));
      rename(toggle, isSearching ? 'Close search' : 'Search');
      toggle.innerHTML = glyph(isSearching ? 'x' : 'search');
    }
    if (isSearching) field?.focus();
  }

  toggle?.addEventListener('click', () => {
    closeMore();
    show(!isOpen());
  });
  // Back from a record, its search runs again, and its results need the field above them.
  field?.addEventListener('input', () => {
    if (phone.matches) show(true);
  });
  field?.addEventListener('keydown', ({ key }) => {
    if (key !== 'Escape' || !phone.matches || !isOpen() || field.value) return;
    show(false);
    toggle?.focus();
  });
  return { close: () => show(false) };
}

/** Keeps the name of the screen in the bar: as the menu calls it, or a record's page itself. */
function nameScreen(platform: Platform, root: HTMLElement, bar: Element): void {
  const line = bar.querySelector('#dodevaVcreenTitle');
  const place = root.querySelector('#main');
  const frame = root.querySelector('.shell');
  if (!line || !place) return;

  function nameNow(): string | undefined {
    // Staff have a frame of their own.
    if (root.style.display === 'none') return undefined;
    if (frame?.classList.contains('locked')) return '';
    const screen = root.querySelector('.page.on');
    const own = screen?.querySelector('.page-head:has([data-act="back"]) .page-title, #mh-selectedrecord .page-title');
    const heading = screen?.querySelector('.phead h1') ?? screen?.querySelector('h1');
    // "Creditors (Accounts Payable)" has no room there.
    const name = own ? textOf(own) : textOf(heading).replace(/ \([^()]+\)$/, '');
    return name || textOf(root.querySelector('#workspaceBusiness'));
  }

  const nameSoon = namePages(platform, { place, line, nameNow });
  listen(platform.page, 'zarlen:route-change', nameSoon);
  if (frame) new MutationObserver(nameSoon).observe(frame, { attributeFilter: ['class'] });
}
