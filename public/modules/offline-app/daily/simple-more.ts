/*
 * Builds the last tab as four separate strings: trade and work pages in one list, a heading, the
 * rows about the phone, and a help link. A row to a page is put in when checks on modules, role
 * and screens pass; one that fails leaves false behind, which the list builder drops. Nothing here
 * handles a press: rows and choices carry data attributes or an id for code elsewhere.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup, ownText, say } from '../../../core/phrases.ts';
import { helpLink } from '../../../services/settings/help-link.ts';
import { icons } from '../../../services/shell-assets/icons.ts';
import { openingOr } from '../../../shared/device-book.ts';
import { PAGES, TRADE_PAGES } from '../../../shared/pages.ts';
import { administers, readsReports } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';

/** The last tab in the simple layout, one element after the other: a short list in place of all that there is. */
export function simpleMoreParts(shell: Shell): readonly string[] {
  const { dailyMayCreate, merchantHasModule } = shell;
  const role = shell.dailyRole();
  // Anything but a plain false from hasScreen counts as yes, so an undefined answer leaves the
  // decision to mayOpen.
  const isThere = (page: string) => shell.callIfThere('hasScreen', page) !== false && shell.mayOpen(page);
  const work = [
    merchantHasModule('inventory') && isThere('stock') && simpleRow('Stock', icons.box, 'stock'),
    shell.moduleIsEnabled('purchasing') &&
      dailyMayCreate('purchase') &&
      isThere('purchases') &&
      simpleRow('Purchases', icons.truck, 'purchases'),
    dailyMayCreate('expense') && isThere('expenses') && simpleRow('Expenses', icons.wallet, 'expenses'),
    readsReports(role) && isThere('reports') && simpleRow('Reports', icons.chart, 'reports'),
  ];
  const trade = tradeWays(shell).map(({ label, icon, page }) => simpleRow(label, icon, page));
  const phone = [
    simpleRow('Sync & backup', icons.cloud, 'sync', waitingMarkup(shell.pendingCount())),
    chosen('Language', icons.globe, '<select id="dailyLanguage"><option value="en">English</option></select>'),
    chosen('Interface', icons.adjust, viewsMarkup()),
    administers(role) && simpleRow('Settings', icons.cog, 'settings'),
    simpleRow('Lock app', icons.lock, '', '', 'lock-app'),
  ];
  // The array keeps its four places even when no trade or work row is left: the first string is
  // then empty.
  return [listMarkup([...trade, ...work]), html`<h2>${inMarkup('Phone')}</h2>`, listMarkup(phone), helpLink('btn')];
}

/** The pages of the business's trade that the person may open. */
export const tradeWays = (shell: Shell) =>
  TRADE_PAGES.flatMap((page) => {
    const { label, module = '', staff } = PAGES[page];
    // Without the global list of modules this is undefined === true, so no trade page is offered
    // and the screen checks below aren't made.
    const isUsed = globalThis.__ZARLEN_MODULES__?.includes(module) === true;
    const isThere = isUsed && shell.callIfThere('hasScreen', page) !== false && shell.mayOpen(page);
    // An empty array makes flatMap drop the page. A page without a staff icon gets the box.
    return isThere ? [{ page, label, icon: icons[staff?.icon ?? 'box'] }] : [];
  });

function listMarkup(rows: readonly (string | false)[]): string {
  const shown = rows.filter((markup) => markup !== false).join('');
  // With no rows the empty string goes back as it is, so that no empty card is drawn.
  return shown && `<div class="card simple-list" data-parts>${shown}</div>`;
}

/**
 * The icon and detail go in as finished markup, so whoever passes a detail has to have made markup
 * of it first, as waitingMarkup does.
 */
const simpleRow = (label: string, icon: string, value: string, detail = '', action = 'go'): string =>
  html`<button type="button" class="daily-row" data-daily="${action}" data-value="${value}">
    ${safeHtml(icon)}
    <span class="daily-grow"><b>${inMarkup(label)}</b>${safeHtml(detail && `<small>${detail}</small>`)}</span>
  </button>`;

const chosen = (label: string, icon: string, choice: string): string =>
  html`<div class="daily-row" role="group" aria-label="${say(label)}" data-i18n-aria-label="${label}">
    ${safeHtml(icon)}<span class="daily-grow"><b>${inMarkup(label)}</b></span>${safeHtml(choice)}
  </div>`;

function viewsMarkup(): string {
  const views = [
    ['simple', 'Simple'],
    ['professional', 'Professional'],
  ] as const;
  // Without the global this is undefined, and neither button is shown as pressed.
  const now = globalThis.ZarlenInterfaceMode?.effective();
  const buttons = views.map(
    ([name, label]) =>
      html`<button type="button" class="daily-tab${name === now ? ' on' : ''}" aria-pressed="${name === now}" data-interface-choice="${name}">${inMarkup(label)}</button>`,
  );
  return `<span class="daily-tabs">${buttons.join('')}</span>`;
}

function waitingMarkup(count: number | null): string {
  // Null means that the queue couldn't be counted, which must not read as "All saved". A count of
  // 1 gives "1 record waiting to upload", and 3 gives "3 records waiting to upload".
  if (count === null) return inMarkup(openingOr('Queue unavailable')).markup;
  if (count === 0) return inMarkup('All saved').markup;
  const words = count === 1 ? 'record waiting to upload' : 'records waiting to upload';
  return html`${ownText(String(count))} ${inMarkup(words)}`;
}
