const MARGIN = 8;
const GAP = 4;
const LEAST_WIDTH = 280;
const MOST_HEIGHT = 360;
/** The results lie below the bar unless that leaves them less height than this. */
const ENOUGH_HEIGHT = 100;
const LEAST_HEIGHT = 44;

/** Lays the results beside the search bar, inside what an on-screen keyboard leaves. False when there is no room. */
export function placeBeside(bar: HTMLElement, panel: HTMLElement): boolean {
  const view = visibleArea();
  const box = bar.getBoundingClientRect();
  const width = Math.max(0, Math.min(Math.max(box.width, LEAST_WIDTH), view.width - 2 * MARGIN));
  const left = Math.max(view.left + MARGIN, Math.min(box.left, view.left + view.width - MARGIN - width));
  const below = Math.max(0, view.top + view.height - box.bottom - MARGIN - GAP);
  const above = Math.max(0, box.top - view.top - MARGIN - GAP);
  const isAbove = below < ENOUGH_HEIGHT && above > below;
  const height = Math.min(MOST_HEIGHT, isAbove ? above : below);
  const top = isAbove ? box.top - height - GAP : Math.max(view.top + MARGIN, box.bottom + GAP);
  Object.assign(panel.style, { left: `${left}px`, top: `${top}px`, width: `${width}px`, maxHeight: `${height}px` });
  return height >= LEAST_HEIGHT;
}

function visibleArea() {
  const view = globalThis.visualViewport;
  if (!view) return { left: 0, top: 0, width: innerWidth, height: innerHeight };
  return { left: view.offsetLeft, top: view.offsetTop, width: view.width, height: view.height };
}
