import { isOfLongList } from '../core/long-list.ts';
import { onceShown } from '../platform/once-shown.ts';
import type { Platform } from '../platform/platform.ts';
import { listen } from '../shared/events.ts';
import type { FinancialDisplay } from '../shared/financial-display.ts';
import { publish } from '../shared/publish.ts';
import { createFullValues, FULL_VALUE } from './frame/financial-display-lines.ts';
import { fitTables, SCROLL_HINT } from './frame/financial-display-tables.ts';
import { placeVoiceButton } from './frame/financial-display-voice.ts';
import { mediaCondition, PHONE_SCREEN, whenParsed } from './frame/forest-ledger-page.ts';

/** Without new rows. */
const AT_REST_MS = 100;

export function installFinancialDisplay(platform: Platform): void {
  if (globalThis.ZarlenFinancialDisplay) return;
  const { display, start } = createFinancialDisplay(platform);
  publish('ZarlenFinancialDisplay', display);
  whenParsed(start);
}

function createFinancialDisplay({ page, timers }: Platform) {
  const phone = mediaCondition(PHONE_SCREEN);
  const fullValues = createFullValues();
  let root: HTMLElement | null = null;
  let placeVoice: (() => void) | undefined;
  let stopFrame: (() => void) | undefined;
  /** Nobody is signed in, or the book is locked: no copy of a figure may be on the page. */
  let isBlocked = false;
  /** Something may stand on the page that belongs to phones alone. Where nothing does, a change of the page costs nothing here. */
  let isFitted = true;

  const isShowing = () => phone?.matches === true && !isBlocked;

  function refresh(): void {
    if (root) stopFrame ??= timers.nextFrame(paint);
  }

  function paint(): void {
    stopFrame = undefined;
    if (!root) return;
    placeVoice?.();
    if (!isFitted && !isShowing()) return;
    isFitted = isShowing();
    if (isFitted) fullValues.show(root);
    else wipe();
    fitTables(root, { isPhone: phone?.matches === true, isBlocked });
  }

  function wipe(): void {
    stopFrame?.();
    stopFrame = undefined;
    if (root) fullValues.clear(root);
  }

  function block(): void {
    isBlocked = true;
    wipe();
  }

  /** The page may come back while nobody is signed in any more, or with its book locked. */
  function unblock(): void {
    isBlocked = isSignedOut() || globalThis.ZarlenBookLock?.locked() === true;
    if (isBlocked) wipe();
    refresh();
  }

  function followLock(): void {
    isBlocked = isSignedOut() || globalThis.ZarlenBookLock?.locked() !== false;
    if (isBlocked) wipe();
    else refresh();
  }

  function start(): void {
    root = document.getElementById('zarlenRoot');
    if (!root) return;
    placeVoice = placeVoiceButton(root);

    let stopWaiting = () => {};
    const followChanges = (changes: readonly MutationRecord[]) => {
      const others = changes.filter((change) => !isOwnChange(change));
      if (others.length === 0) return;
      stopWaiting();
      // Rows come with each frame while somebody scrolls, and measuring has the browser lay out all of them at once.
      if (others.every(isOfLongList)) stopWaiting = timers.after(AT_REST_MS, refresh);
      else refresh();
    };
    const everywhere = { childList: true, subtree: true, attributeFilter: ['value'] };
    new MutationObserver(followChanges).observe(root, everywhere);
    if (globalThis.ResizeObserver) new ResizeObserver(refresh).observe(root);
    for (const name of ['input', 'change']) root.addEventListener(name, refresh);
    root.addEventListener('focusin', ({ target }) => target instanceof HTMLInputElement && refresh());
    // Somebody comes near a table that hadn't been laid out until then.
    const tableCame = ({ target }: Event) => target instanceof Element && target.querySelector('table') && refresh();
    root.addEventListener('contentvisibilityautostatechange', tableCame, { capture: true });
    // What a closed group holds isn't measured.
    root.addEventListener('toggle', refresh, { capture: true });
    page.window.addEventListener('resize', refresh);
    phone?.addEventListener('change', () => {
      wipe();
      refresh();
    });

    for (const name of ['zarlen:tenant-reset', 'zarlen:session-cleared', 'pagehide'] as const)
      listen(page, name, block);
    for (const name of ['zarlen:tenant-active', 'zarlen:book-ready', 'pageshow'] as const) listen(page, name, unblock);
    listen(page, 'zarlen:book-lock', followLock);
    // The tapped page itself comes first.
    listen(page, 'zarlen:route-change', () => onceShown(timers, refresh));
    paint();
  }

  const display: FinancialDisplay = { refresh };
  return { display, start };
}

const isSignedOut = () => globalThis.ZarlenTenantSession?.context() === null;

const isOwnChange = ({ target }: MutationRecord) =>
  target instanceof Element && target.closest(`${FULL_VALUE}, ${SCROLL_HINT}`) !== null;
