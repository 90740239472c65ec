import { isTextEntry } from '../../shared/text-entry.ts';
import { topLayer } from './layers.ts';

/**
 * Begins a screen at one of its fields. For a screen that is complete only after a while: whoever has begun to work on it, to
 * type elsewhere or in a menu meanwhile keeps the focus, and with it the next key.
 */
export function firstFocus(screen: Element, field: HTMLElement): void {
  const { activeElement } = document;
  if (!topLayer() && !isTextEntry(activeElement) && !screen.contains(activeElement)) field.focus();
}
