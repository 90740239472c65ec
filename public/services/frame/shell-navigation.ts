import { setHidden } from '../../core/attributes.ts';
import type { Phrase } from '../../core/phrases.ts';
import { PHONE } from '../../core/widths.ts';
import { onceShown } from '../../platform/once-shown.ts';
import type { Platform } from '../../platform/platform.ts';
import type { ModulePage } from '../../shared/module-page.ts';
import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { publish } from '../../shared/publish.ts';
import { onRelease } from '../../shared/release-events.ts';
import { enterPage } from '../shell-accessibility/pages.ts';

/** What the shell lends to a change of page. */
export interface NavigationNeeds {
  $(selector: string, within?: ParentNode): HTMLElement | null;
  $$(selector: string, within?: ParentNode): HTMLElement[];
  /** The pages that the person came through; the last is the one on screen. */
  stack: string[];
  toast(phrase: Phrase): void;
  drawers(side: boolean, account: boolean): void;
  /** Rises with every change of the book. */
  bookVersion(): number;
  modulePage(id: string): ModulePage | null;
  /** The version of the book at which the screen was drawn; undefined when it has to be drawn. */
  mountedAt(id: string): number | undefined;
  mountModule(id: string): Promise<void> | undefined;
  /** Draws what a page shows of the book. */
  drawArrival(id: string): void;
  /** What of it is so much work that a phone shows the page first. */
  drawAfterPaint(id: string): void;
  /** How far the page is scrolled. Ask before anything changes on it: afterwards the browser has to lay it out for the answer. */
  scrolledTo(): number;
  /** Somebody has tapped on the way to the page, and nothing on it is chosen, written or focused with the same tap. */
  isTapped(): boolean;
}

/** Puts one page of the shell in the place of another, and the person where they were on it. */
export interface ShellNavigation {
  /** `push` false is a step back. */
  go(needs: NavigationNeeds, id: string, push?: boolean): void;
}

declare global {
  var DodevaVhellNavigation: ShellNavigation | undefined;
}

/** Where somebody was on a page when they left it. */
interface Place {
  top: number;
  focus: HTMLElement | null;
  version: number;
}

/** The entry of the bottom bar that a page belongs to. "sale": the bar's sale button, wherever that leads. */
const SECTIONS: Readonly<Record<string, string>> = {
  dashboard: 'dashboard',
  parties: 'parties',
  party: 'parties',
  collections: 'parties',
  payables: 'parties',
  debtors: 'parties',
  creditors: 'parties',
  pos: 'sale',
  salesnew: 'sale',
  invoicing: 'sale',
  returns: 'sale',
  stock: 'stock',
  lowstock: 'stock',
  reorder: 'stock',
  stockadj: 'stock',
};

export function createShellNavigation({ page: events, timers, phone }: Platform): ShellNavigation {
  const isNarrow = () => globalThis.matchMedia?.(PHONE).matches === true;
  let revision = 0;
  let places = new WeakMap<Element, Place>();
  let owner: OwnerSnapshot | null = null;
  /** The page of which only the head is on the screen yet. */
  let coming: Element | undefined;

  function forget(): void {
    places = new WeakMap();
    owner = null;
    showWhole();
  }
  onRelease(events, 'document', forget);

  /** Nobody finds the place that somebody else has left. True while it is still the same person's. */
  function keepOwner(): boolean {
    if (owner?.holds()) return true;
    places = new WeakMap();
    owner = globalThis.ZarlenTenantSession?.context() ? businessOwner() : null;
    return false;
  }

  function go(needs: NavigationNeeds, id: string, push = true): void {
    const { $, $$, stack } = needs;
    for (const button of [...$$('.fab-slot'), $('#zarlenFab')]) {
      setHidden(button, false);
      if (button?.classList.contains('hide')) button.classList.remove('hide');
    }
    const modulePage = needs.modulePage(id);
    if (globalThis.ZarlenBusinessAccess?.pageAllowed(id, modulePage?.path) === false && id !== 'dashboard') {
      needs.toast('This feature is disabled for this business or role.');
      go(needs, 'dashboard', push);
      return;
    }
    const page = $(`#p-${id}`);
    const main = $('#main');
    if (!page || !main) return;

    const isSameOwner = keepOwner();
    revision += 1;
    const step = revision;
    const previous = $('.page.on');
    const wasOn = previous === page;
    if (isSameOwner && previous && !wasOn) places.set(previous, placeOn(previous, needs));
    const place = places.get(page);
    const before = needs.scrolledTo();
    const top = isSameOwner ? topOf({ wasOn, push, before, place }) : 0;

    const motion = globalThis.ZarlenMobileMotion;
    motion?.cancel();
    // Whoever taps twice comes to a page that isn't drawn for the first tap yet.
    const isFilled = wasOn && coming !== page;
    showWhole();
    // A cheap phone takes half a second for a page, and whoever sees nothing for so long taps again.
    if (isNarrow() && needs.isTapped() && !wasOn && top === 0) coming = page;
    if (coming) coming.classList.add('coming');
    // The old page goes to its beginning, not the new one, which would be laid out for it, and again once it is drawn. Where only
    // the head comes, nothing is left to scroll.
    else if (top === 0 && before > 0) main.scrollTop = 0;
    for (const other of $$('.page')) other.classList.toggle('on', other === page);
    for (const entry of $$('#side .nav')) entry.classList.toggle('on', entry.dataset.go === id);
    markSection(needs, sectionOf(needs, id));
    markTill(id);
    if (top > 0) main.scrollTop = top;
    if (!wasOn) {
      const tabs = $$('.bn').map(({ dataset }) => `p-${dataset.go}`);
      const isTab = tabs.includes(page.id) && previous !== null && tabs.includes(previous.id);
      motion?.enter(page, { tab: isTab, back: !push });
    }
    if (push && stack.at(-1) !== id) stack.push(id);
    needs.drawers(false, false);

    let returnsFocus = !push && place?.version === needs.bookVersion();
    let scrolledTo = top > 0 ? main.scrollTop : 0;
    const isHere = () => step === revision && page.isConnected && page.classList.contains('on');
    const restore = () => {
      // At its beginning every page stands already.
      if (top === 0 && !returnsFocus) return;
      if (!isHere() || !owner?.holds() || hasScrolled(main, scrolledTo)) return;
      main.scrollTop = top;
      scrolledTo = main.scrollTop;
      const { focus } = place ?? {};
      if (!returnsFocus || !focus || !page.contains(focus) || page.contains(document.activeElement)) return;
      returnsFocus = false;
      focus.focus({ preventScroll: true });
    };
    let isHeadShown = false;
    const afterPaint = (draw: () => unknown) => {
      const run = () => {
        // Whoever looks at the page gets it drawn, also where the session was confirmed or the book unlocked meanwhile.
        if (!isHere()) return;
        const drawing = draw();
        restore();
        if (drawing instanceof Promise) void drawing.then(restore, restore);
      };
      // Drawn again, a page costs less than a frame without its rows, and whatever waits would come before them.
      const isSlow = phone?.platform === 'android' || (isNarrow() && !place);
      if (isSlow && !isHeadShown) onceShown(timers, run);
      else run();
    };

    const fill = () => {
      needs.drawArrival(id);
      restore();
      if (modulePage && isDue(needs, modulePage, id, isFilled)) afterPaint(() => needs.mountModule(id));
      afterPaint(() => needs.drawAfterPaint(id));
      timers.nextFrame(() => {
        restore();
        if (previous && isHere()) enterPage(main, page);
      });
    };
    if (!coming) {
      fill();
      return;
    }
    onceShown(timers, () => {
      if (step !== revision) return;
      main.scrollTop = 0;
      showWhole();
      isHeadShown = true;
      if (isHere()) fill();
    });
  }

  function showWhole(): void {
    coming?.classList.remove('coming');
    coming = undefined;
  }

  return { go };
}

export const installShellNavigation = (platform: Platform) =>
  publish('DodevaVhellNavigation', createShellNavigation(platform));

function placeOn(page: Element, { bookVersion, scrolledTo }: NavigationNeeds): Place {
  const { activeElement } = document;
  const focus = activeElement instanceof HTMLElement && page.contains(activeElement) ? activeElement : null;
  return { top: scrolledTo(), focus, version: bookVersion() };
}

interface Arrival {
  wasOn: boolean;
  push: boolean;
  before: number;
  place: Place | undefined;
}

function topOf({ wasOn, push, before, place }: Arrival): number {
  if (wasOn) return before;
  return push ? 0 : (place?.top ?? 0);
}

/** The person did it: a page that has become shorter stands at its end. */
function hasScrolled({ scrollTop, scrollHeight, clientHeight }: Element, from: number): boolean {
  return scrollTop !== from && scrollTop < scrollHeight - clientHeight - 1;
}

function sectionOf({ $ }: NavigationNeeds, id: string): string | undefined {
  const section = SECTIONS[id] ?? 'more';
  return section === 'sale' ? $('#bnA')?.dataset.go : section;
}

/** What lies over every page, such as a message, stays clear of what stands at the foot of a till. */
export function markTill(id?: string): void {
  const { classList } = document.documentElement;
  classList.toggle('at-counter', id === 'pos');
  classList.toggle('at-till', id === 'salesnew');
}

export function markSection({ $$ }: Pick<NavigationNeeds, '$$'>, section: string | undefined): void {
  for (const button of $$('.bn')) {
    const isCurrent = button.dataset.go === section;
    button.classList.toggle('on', isCurrent);
    if (isCurrent) button.setAttribute('aria-current', 'page');
    else button.removeAttribute('aria-current');
  }
}

/** Whether this visit has to draw the screen. */
function isDue(needs: NavigationNeeds, { redraw }: ModulePage, id: string, isFilled: boolean): boolean {
  const drawnAt = needs.mountedAt(id);
  if (drawnAt === undefined || redraw === 'always') return true;
  return redraw !== 'never' && !isFilled && drawnAt !== needs.bookVersion();
}
