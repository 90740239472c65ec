import type { Platform } from '../../platform/platform.ts';
import type { MobileMotion } from '../../shared/mobile-motion.ts';
import { mediaCondition, PHONE_SCREEN } from './forest-ledger-page.ts';
import { EASING, moveSheets } from './forest-ledger-sheets.ts';

/** Whoever is signed out, locked out or led elsewhere must not see the old sheet glide away. */
const BOUNDARIES = [
  'zarlen:tenant-reset',
  'zarlen:tenant-active',
  'zarlen:session-cleared',
  'zarlen:book-lock',
  'zarlen:route-change',
  'hashchange',
  'pagehide',
];

/** Moves pages and sheets on phones, for people who have not asked for stillness. */
export function createMobileMotion({ page: events }: Platform, root: HTMLElement): MobileMotion {
  const phone = mediaCondition(PHONE_SCREEN);
  const stillness = mediaCondition('(prefers-reduced-motion: reduce)');
  const canAnimate = typeof root.animate === 'function';
  const isEnabled = () => canAnimate && phone?.matches === true && !stillness?.matches;

  const sheets = moveSheets(root, isEnabled);
  let pageMotion: Animation | undefined;

  function stopPage(): void {
    pageMotion?.cancel();
    pageMotion = undefined;
  }

  function cancel(): void {
    stopPage();
    sheets.stop();
  }

  function enter(page: Element, { tab, back }: { tab: boolean; back: boolean }): void {
    stopPage();
    if (!isEnabled() || !page.isConnected || !page.classList.contains('on')) return;
    // Asked only where it is needed: the browser works out the page's style for the answer, and a tap on the bottom bar needs none.
    const from = () => 18 * (back ? -1 : 1) * (getComputedStyle(root).direction === 'rtl' ? -1 : 1);
    try {
      const motion = tab
        ? page.animate({ opacity: [0.5, 1] }, { duration: 160, easing: EASING })
        : page.animate(
            { opacity: [0.65, 1], transform: [`translateX(${from()}px)`, 'none'] },
            { duration: 200, easing: EASING },
          );
      pageMotion = motion;
      motion.onfinish = () => {
        if (pageMotion === motion) pageMotion = undefined;
      };
    } catch {
      // The page is already there, only without its motion.
    }
  }

  function endPrivately(): void {
    cancel();
    sheets.closeAtOnce();
  }
  for (const name of BOUNDARIES) events.window.addEventListener(name, endPrivately, { capture: true });
  const becameHidden = () => events.document.visibilityState === 'hidden' && endPrivately();
  events.document.addEventListener('visibilitychange', becameHidden, { capture: true });
  phone?.addEventListener('change', cancel);
  stillness?.addEventListener('change', cancel);

  if (canAnimate) root.dataset.mobileMotionReady = 'true';
  return { enter, cancel };
}
