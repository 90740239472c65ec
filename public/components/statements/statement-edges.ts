/**
 * Keeps the head and the totals of a long statement at the edges of the scrolling page, clear of the bar at the bottom of a
 * phone. The tables stick by `--stmt-pin-top` and `--stmt-pin-bottom`.
 */
export function pinStatementEdges(element: HTMLElement): void {
  const main = element.closest('main');
  if (!main) return;

  function measure(): void {
    if (!element.isConnected || !main) {
      window.removeEventListener('resize', measure);
      return;
    }
    const { paddingTop, paddingBottom } = getComputedStyle(main);
    const covered = Math.max(0, main.getBoundingClientRect().bottom - topOfBar());
    element.style.setProperty('--stmt-pin-top', `${-pixels(paddingTop)}px`);
    element.style.setProperty('--stmt-pin-bottom', `${covered - pixels(paddingBottom)}px`);
  }

  window.addEventListener('resize', measure);
  measure();
}

/** Where the bar begins that floats over the page; below everything when there is none. */
function topOfBar(): number {
  const bar = document.querySelector('#zarlenRoot .botnav');
  const isShown = bar && bar.getClientRects().length > 0 && getComputedStyle(bar).visibility !== 'hidden';
  return isShown ? bar.getBoundingClientRect().top : Number.POSITIVE_INFINITY;
}

const pixels = (length: string): number => Number.parseFloat(length) || 0;
