/*
 * Works out from the window and the visual viewport whether an on-screen keyboard is open, and
 * writes the visible height and the covered inset as style variables on the document and `root`.
 * Viewport, window, focus and page events go through measureSoon, which asks for one frame at a
 * time, and measure then reads everything afresh. In between it remembers the last values written,
 * the width, and the height to compare with.
 */
import type { Platform } from '../../platform/platform.ts';
import { listen } from '../../shared/events.ts';

/** No bar of a browser is as high, and every on-screen keyboard is higher. */
const LEAST_KEYBOARD = 120;
/** A window that becomes so much wider or narrower was turned. */
const TURNED = 80;

/** Tells the styles how much of the window the on-screen keyboard leaves, and keeps the edited field in view. */
export function followKeyboard({ page, timers }: Platform, root: HTMLElement): void {
  const viewport = globalThis.visualViewport;
  let stopFrame: (() => void) | undefined;
  let written: { height: number; inset: number } | undefined;
  let fullHeight = innerHeight;
  let width = innerWidth;

  function measure(): void {
    stopFrame = undefined;
    const field = editedField();
    if (!field || Math.abs(innerWidth - width) > TURNED) fullHeight = innerHeight;
    width = innerWidth;

    // A page zoomed in also has a smaller viewport, so a scale more than 0.05 away from 1 gives
    // null, as does having no edited field.
    const covered = viewport && field && Math.abs(viewport.scale - 1) <= 0.05 ? innerHeight - viewport.height : null;
    // Either only the viewport shrinks, or the window with it. Window 800 and viewport 500:
    // covered is 300, so it is open. Both shrunk to 500: covered is 0, but fullHeight is still
    // 800, and that difference of 300 says open, with an inset of 0.
    const isOpen = covered !== null && (covered > LEAST_KEYBOARD || fullHeight - innerHeight > LEAST_KEYBOARD);
    if (isOpen && viewport) {
      write(Math.round(viewport.height), Math.max(0, Math.round(covered - viewport.offsetTop)));
    } else {
      write(innerHeight, 0);
    }
    root.classList.toggle('workspace-keyboard-open', isOpen);
    if (isOpen) field?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }

  function write(height: number, inset: number): void {
    if (written?.height === height && written.inset === inset) return;
    written = { height, inset };
    for (const { style } of [document.documentElement, root]) {
      style.setProperty('--workspace-visible-height', `${height}px`);
      style.setProperty('--workspace-keyboard-inset', `${inset}px`);
    }
  }

  const measureSoon = () => {
    stopFrame ??= timers.nextFrame(measure);
  };
  viewport?.addEventListener('resize', measureSoon);
  viewport?.addEventListener('scroll', measureSoon);
  page.window.addEventListener('resize', measureSoon);
  document.addEventListener('focusin', measureSoon);
  document.addEventListener('focusout', measureSoon);
  listen(page, 'pageshow', measureSoon);
  listen(page, 'pagehide', () => {
    stopFrame?.();
    stopFrame = undefined;
  });
  measure();
}

function editedField(): HTMLElement | undefined {
  const { activeElement } = document;
  if (!(activeElement instanceof HTMLElement)) return undefined;
  return activeElement.matches('input, textarea, select') || activeElement.isContentEditable
    ? activeElement
    : undefined;
}
