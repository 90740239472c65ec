import type { DismissalOwner } from '../shared/dismissal.ts';
import { onRelease } from '../shared/release-events.ts';

export interface ModalOptions extends Pick<DismissalOwner, 'saveDraft' | 'busy'> {
  /** A narrow panel, for a question or a few fields. */
  small?: boolean;
  /** Called once, however the dialog was closed. */
  onClose?: () => void;
}

export interface Modal {
  /** The layer over the page; the markup stands in its panel. */
  readonly el: HTMLElement;
  close(): void;
}

const FADE_MS = 200;
const HAS_WORDS = /[\p{L}\p{N}]/u;

let titles = 0;
/** Where the dialog that is just closing was opened. If it opens another one, closing that takes the focus back there. */
let origin: Element | null = null;

/**
 * Shows markup in a dialog over the page. A press of Escape or on the backdrop closes it, and so does every control
 * marked `data-close`. The first heading names it. The caller puts the focus on the field that comes first.
 */
export function createModal(markup: string, { small = false, onClose, ...draft }: ModalOptions = {}): Modal {
  const root = document.getElementById('overlay-root');
  if (!root) throw new Error('Dialog container is unavailable');
  // A form that still fades out may have the same ids as the new one, and would be found in its place.
  for (const closing of root.querySelectorAll('[data-dialog-closed]')) closing.remove();

  const invoker = document.activeElement === document.body ? origin : document.activeElement;
  const open = new AbortController();
  const { signal } = open;
  const el = document.createElement('div');
  el.className = 'overlay';
  el.append(namedPanel(markup, small));
  root.append(el);
  const unregister = globalThis.ZarlenDismissal?.register(el, { ...draft, close });

  onRelease(window, 'dialog', leave, { signal });
  document.addEventListener('keydown', closeOnEscape, { signal });
  closeOnClick(el, close);
  requestAnimationFrame(() => {
    if (!signal.aborted) el.classList.add('in');
  });
  return { el, close };

  function close(): void {
    if (signal.aborted) return;
    unregister?.();
    open.abort();
    el.dataset.dialogClosed = '';
    el.inert = true;
    el.setAttribute('aria-hidden', 'true');
    el.classList.remove('in');
    goBack();
    origin = invoker;
    // Up to here the page behind may still be inert, and can't take the focus.
    queueMicrotask(() => {
      origin = null;
      const { activeElement } = document;
      if (activeElement === document.body || el.contains(activeElement)) goBack();
    });
    setTimeout(() => el.remove(), FADE_MS);
    onClose?.();
  }

  function goBack(): void {
    if (invoker instanceof HTMLElement && isShown(invoker)) invoker.focus({ preventScroll: true });
  }

  /** The dialog's business, session or page has gone: nothing of it may stay on the screen. */
  function leave(): void {
    el.remove();
    close();
  }

  function closeOnEscape(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || event.isComposing || globalThis.ZarlenDismissal) return;
    if (el === [...document.querySelectorAll('#overlay-root > :not([data-dialog-closed])')].at(-1)) close();
  }
}

function namedPanel(markup: string, small: boolean): HTMLElement {
  const panel = document.createElement('div');
  panel.className = small ? 'overlay__panel overlay__panel--small' : 'overlay__panel';
  panel.setAttribute('role', 'dialog');
  panel.setAttribute('aria-modal', 'true');
  panel.innerHTML = markup;

  const heading = panel.querySelector('h2, h3, h4');
  if (heading) {
    heading.id ||= `zarlen-dialog-title-${++titles}`;
    panel.setAttribute('aria-labelledby', heading.id);
  } else {
    panel.setAttribute('aria-label', 'Dialog');
  }
  for (const control of panel.querySelectorAll('[data-close]:not([aria-label], [aria-labelledby], [title])')) {
    if (!HAS_WORDS.test(control.textContent)) control.setAttribute('aria-label', 'Close dialog');
  }
  return panel;
}

/** Closes on a press on the backdrop, which is the element itself, and on every control marked `data-close`. */
export function closeOnClick(el: HTMLElement, close: () => void): void {
  let pressed: EventTarget | null = null;
  el.addEventListener('pointerdown', ({ target }) => {
    pressed = target;
  });
  el.addEventListener('click', ({ target }) => {
    // Text that is marked with the mouse may end outside the panel; the browser calls that a click on the backdrop.
    const onBackdrop = target === el && (pressed === null || pressed === el);
    pressed = null;
    if (onBackdrop || (target instanceof Element && target.closest('[data-close]'))) close();
  });
}

function isShown(element: Element): boolean {
  return element.isConnected && element.getClientRects().length > 0;
}
