import { addStyle } from '../../core/add-style.ts';
import { html, safeHtml } from '../../core/markup.ts';
import { say } from '../../core/phrases.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { send } from '../../shared/events.ts';
import { onRelease } from '../../shared/release-events.ts';
import look from '../../styles/statement-print.css';
import { handOverExport } from '../files/export-file.ts';
import { placeLogo } from './loaded-logo.ts';

/** The sheets of A4, as the print styles name them. */
const NUMBERED = ['report', 'report-wide', 'sale-a4'];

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
  addStyle(look);
  numberSheets(page);
  return area;
}

function numberSheets(page: Document): void {
  const style = page.querySelector('style[data-sheet-numbers]') ?? page.createElement('style');
  style.setAttribute('data-sheet-numbers', '');
  style.textContent = NUMBERED.map(sheetNumber).join('');
  page.head.append(style);
}

/** The style that writes the number at the foot of every sheet of this name, in the person's language. */
export function sheetNumber(sheet = ''): string {
  const parts = say('Page {page} of {pages}').split(/[{}]/);
  const number = parts.map((part, at) => (at % 2 === 0 ? JSON.stringify(part) : `counter(${part})`)).join(' ');
  return `@page ${sheet} { @bottom-right { content: ${number}; color: #000; font-size: 8pt } }`;
}

/** Prints what a caller has put there, in the language of the screen. */
export function printArea(): void {
  const area = document.getElementById('print-area');
  if (area) {
    placeLogo(area);
    globalThis.ZarlenI18n?.applyTo(area);
  }
  openPrintDialog();
}

/** The phone application has none, and would do nothing: there the paper is shared, as a page that every browser prints. */
export function openPrintDialog(): void {
  const area = browserPlatform().phone && document.getElementById('print-area');
  if (!area) {
    printPage();
    return;
  }
  const title = area.querySelector('h2')?.textContent.replace(/\s+/g, ' ').trim() || document.title;
  void handOverExport(printedPage(area, title), 'text/html;charset=utf-8', `${title}.html`);
  clearPrintArea(document);
}

/** Safari prints once no request is open, and the server's line of news always is: it gives way where printing hasn't begun. */
function printPage(): void {
  let hasBegun = false;
  const begun = new AbortController();
  window.addEventListener('beforeprint', () => (hasBegun = true), begun);
  window.print();
  begun.abort();
  if (!hasBegun) send({ window, document }, 'zarlen:print-waits');
}

/** What is laid out, by itself and as it would stand on paper. */
function printedPage(area: HTMLElement, title: string): string {
  const { lang, dir } = document.documentElement;
  const rules = [...document.styleSheets].flatMap(({ cssRules }) => [...cssRules]);
  const style = rules.map(({ cssText }) => cssText.replaceAll('@media print', '@media all')).join('\n');
  return html`<!doctype html>
<html lang="${lang}" dir="${dir}">
<head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${title}</title><style>${safeHtml(style)}
@media screen { body { padding: 16px; overflow: auto } }</style></head>
<body>${safeHtml(area.innerHTML)}</body>
</html>`;
}

function clearPrintArea(page: Document): void {
  page.getElementById('print-area')?.replaceChildren();
  page.body.removeAttribute('data-print-sale');
  for (const marked of [page.body, page.documentElement]) marked.removeAttribute('data-print-statement');
}
