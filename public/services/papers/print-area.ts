import { onRelease } from '../../shared/release-events.ts';

/** Pages that empty their print area by themselves. */
const tended = new WeakSet<Document>();

/**
 * The one element that is printed alone while it holds something, and never shown. The caller replaces what is in it. After
 * printing it is empty again, and nothing of a business stays in it when the business, the person or the page goes.
 */
export function preparePrintArea(page: Document = document): HTMLElement {
  const area = page.getElementById('print-area');
  if (!area) throw new Error('The print area is unavailable.');
  const window = page.defaultView;
  if (window && !tended.has(page)) {
    tended.add(page);
    const clear = () => clearPrintArea(page);
    onRelease({ window, document: page }, 'document', clear);
    window.addEventListener('afterprint', clear);
  }
  // The print styles leave out everything beside it.
  if (area.parentElement !== page.body) page.body.append(area);
  return area;
}

function clearPrintArea(page: Document): void {
  page.getElementById('print-area')?.replaceChildren();
  page.body.removeAttribute('data-print-sale');
  for (const marked of [page.body, page.documentElement]) marked.removeAttribute('data-print-statement');
}
