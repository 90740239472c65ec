/**
 * Keeps the head and the totals of a long statement at the edges of the scrolling page, clear of the bars that float over it.
 * The tables stick by `--stmt-pin-top` and `--stmt-pin-bottom`.
 */
export function pinStatementEdges(element: HTMLElement): void {
  element.dataset.pinned = '';
  // Given once more, the same function is still heard once, and it holds no statement that was left.
  window.addEventListener('resize', pinAll);
  pin(element);
}

function pinAll(): void {
  for (const element of document.querySelectorAll<HTMLElement>('[data-pinned]')) pin(element);
}

function pin(element: HTMLElement): void {
  const main = element.closest('main');
  if (!main) return;
  const { top, bottom } = edgesOf(main);
  element.style.setProperty('--stmt-pin-top', `${top}px`);
  element.style.setProperty('--stmt-pin-bottom', `${bottom}px`);
}

function edgesOf(main: HTMLElement): { top: number; bottom: number } {
  const hosted = main.closest('#app');
  const bar = hosted?.querySelector<HTMLElement>('.hosted-top');
  if (bar) {
    // The pages of staff scroll with the window, below a bar that stays.
    const top = pixels(getComputedStyle(bar).top) + bar.offsetHeight;
    return { top, bottom: coveredBy(hosted?.querySelector('.hosted-bottom'), window.innerHeight) };
  }
  const { paddingTop, paddingBottom } = getComputedStyle(main);
  const covered = coveredBy(document.querySelector('#zarlenRoot .botnav'), main.getBoundingClientRect().bottom);
  return { top: -pixels(paddingTop), bottom: covered - pixels(paddingBottom) };
}

/** How far a bar at the bottom reaches over what ends there. */
function coveredBy(bar: Element | null | undefined, end: number): number {
  const isShown = bar && bar.getClientRects().length > 0 && getComputedStyle(bar).visibility !== 'hidden';
  return isShown ? Math.max(0, end - bar.getBoundingClientRect().top) : 0;
}

const pixels = (length: string): number => Number.parseFloat(length) || 0;
