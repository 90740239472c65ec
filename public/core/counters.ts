import { keyValueStore } from '../platform/key-value-store.ts';
import { localKeys } from '../shared/storage-keys.ts';
import { type Amount, fmt } from './fmt.ts';

const storage = keyValueStore(() => localStorage);

/** The person, or the business, wants nothing to move. */
export const wantsStillness = (): boolean =>
  matchMedia('(prefers-reduced-motion: reduce)').matches || storage.read(localKeys.ecoMode) === 'true';

/**
 * Lets a number run up to its value. Not for money: a figure in between would be a wrong one.
 * For other pages and the phone application: nothing here calls it.
 */
export function countUp(
  element: Element | null | undefined,
  target: number,
  format: (value: number) => string,
  duration = 700,
): void {
  if (!element) return;
  const still = wantsStillness();
  let start: number | undefined;
  requestAnimationFrame(function draw(now) {
    start ??= now;
    const passed = still ? 1 : Math.min(1, (now - start) / Math.max(1, duration));
    element.textContent = format(passed === 1 ? target : target * (1 - (1 - passed) ** 3));
    if (passed < 1) requestAnimationFrame(draw);
  });
}

/** Shows an amount at once, as it is. For other pages and the phone application: nothing here calls it. */
export function moneyCountUp(element: Element | null | undefined, target: Amount): void {
  if (element) element.textContent = fmt.money(target);
}
