import { setAttribute } from '../../core/attributes.ts';

/** Gives back what moves the voice button into the top bar while that has room for it, and home again. */
export function placeVoiceButton(root: Element): (() => void) | undefined {
  const button = root.querySelector('#zarlenMic');
  if (!button) return undefined;
  const home = document.createComment('voice button');
  button.before(home);

  return () => {
    const slot = root.querySelector('.topbar [data-voice-slot]');
    // Also before the shell opens, which would show the bar without the button first.
    const place = slot && getComputedStyle(slot).display !== 'none' ? slot : root.querySelector('.topbar .search');
    if (place) {
      if (!place.contains(button)) keepingFocus(button, () => place.append(button));
      setAttribute(button, 'data-compact-voice', '');
    } else {
      if (home.nextSibling !== button) keepingFocus(button, () => home.after(button));
      setAttribute(button, 'data-compact-voice', null);
    }
  };
}

/** An element that is moved loses the focus, and on a phone the keyboard goes with it. */
export function keepingFocus(moved: Element, move: () => void): void {
  const { activeElement } = document;
  const held = activeElement instanceof HTMLElement && moved.contains(activeElement) ? activeElement : undefined;
  move();
  held?.focus({ preventScroll: true });
}
