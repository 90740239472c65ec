/*
 * Builds the home of the simple phone layout: a head with the state of syncing, the money figures,
 * and tiles for daily work. `draw` shows head and tiles at once and leaves the figures to
 * `readMoney` in a later frame, since they are summed from the whole book. `read` holds the last
 * result and `readAt` the book version it belongs to; comparing that with the current version
 * decides whether to read again. Leaving the page aborts a running reading, and hiding this home
 * also forgets its figures. Changes in syncing redraw only the head.
 */
import { element } from '../../../core/element.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText } from '../../../core/phrases.ts';
import { write, writeList } from '../../../core/write-list.ts';
import { moneyIcons } from '../../../services/frame/shell-build-actions.ts';
import { costsWaitNote } from '../../../services/reports/costs-waiting.ts';
import { hasReturns } from '../../../services/reports/report.ts';
import { unknownCosts } from '../../../services/reports/unknown-costs.ts';
import { icons } from '../../../services/shell-assets/icons.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { areBooksComing, isKeptByPageOnly, openingOr } from '../../../shared/device-book.ts';
import { listen, type SyncPresentation } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { keepsBooks } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';
import type { DailyActions } from './daily-actions.ts';
import type { Figure } from './daily-home.ts';
import { type HomeFigures, readHomeFigures } from './home-figures.ts';
import { tradeWays } from './simple-more.ts';

/** The home of the simple layout: how the shop stands, and what is done there every day, each of it one tap away. */
export interface SimpleHome {
  /** Shows it where the layout is in force. `figures`: those that the role may see. */
  draw(figures: readonly string[]): void;
  showStanding(standing: SyncPresentation): void;
}

/** How many pages of a trade have a tile, from the first on. The others are under "More". */
const TRADE_TILES = 2;

/** Nothing stands for a figure that is being read, or that nobody can say. */
const UNREAD = safeHtml('&nbsp;');

/**
 * The section is built once and starts hidden; later drawings only fill its three parts.
 */
export function simpleHome(shell: Shell): SimpleHome {
  const { $, S, platform } = shell;
  const head = element('div', { class: 'daily-head' });
  const money = element('div', { class: 'home-money' });
  const tiles = element('div', { class: 'home-tiles' });
  const home = element('section', { id: 'simpleHome', 'aria-label': 'Home' }, head, money, tiles);
  home.hidden = true;
  $('#p-dashboard > .phead')?.after(home);

  let standing: SyncPresentation | undefined;
  let shown: readonly string[] = [];
  // Undefined before the first reading, an `Error` when it failed, and otherwise the figures.
  // `drawMoney` tells the three apart.
  let read: HomeFigures | Error | undefined;
  /** The state of the book from which the figures are. */
  let readAt: number | undefined;
  // The reading on its way, with the book version it started from, or undefined when there is
  // none.
  let reading: { readonly version: number; readonly end: AbortController } | undefined;

  const isOn = () => shell.phoneSimple() && (S.authed || S.offlineSession);

  function draw(figures: readonly string[]): void {
    home.hidden = !isOn();
    shown = figures;
    if (home.hidden) {
      // The next business, or person, finds nothing of it.
      stopReading();
      // With `readAt` cleared no book version matches, so the next visible drawing has to read
      // again.
      read = readAt = undefined;
      money.replaceChildren();
      return;
    }
    drawHead();
    writeList(tiles, tilesMarkup());
    // Older figures stay on the screen, marked as busy, until the new ones are there.
    const isOld = readAt !== shell.bookVersion();
    money.setAttribute('aria-busy', String(isOld));
    drawMoney();
    // It adds up the whole book: whoever only wants to sell doesn't wait for it.
    if (isOld) platform.timers.nextFrame(readMoney);
  }

  async function readMoney(): Promise<void> {
    const version = shell.bookVersion();
    // Several drawings can each ask for a reading before the first one ends. Those for the same
    // version stop here, while one for a newer version goes on and ends the older reading.
    if (home.hidden || readAt === version || reading?.version === version) return;
    stopReading();
    const end = new AbortController();
    reading = { version, end };
    // A failure becomes a value, so that it is stored and drawn like a result. An aborted reading
    // that rejects also comes through here and is dropped by the next line.
    const said = await readHomeFigures(shell, end.signal).catch((error) => new Error(reasonOf(error)));
    if (end.signal.aborted) return;
    // Must stay behind the check for abortion: a reading that was replaced would otherwise clear
    // the entry of the one that replaced it.
    reading = undefined;
    read = said;
    // The version from before the reading, not the current one. If the book went from 7 to 8
    // meanwhile, the figures count as those of 7, and the next drawing reads again. A failure is
    // noted in the same way, so it isn't repeated at each drawing of the same version.
    readAt = version;
    money.setAttribute('aria-busy', 'false');
    drawMoney();
  }

  // Leaves `read` and `readAt` alone: figures already read stay usable as long as the book doesn't
  // change.
  function stopReading(): void {
    reading?.end.abort();
    reading = undefined;
  }
  // Whoever goes on to a sale doesn't wait for what only this page shows. The next visit asks again.
  listen(platform.page, 'zarlen:route-change', stopReading);
  // The number of waiting approvals is part of a tile, so the tiles are drawn again, but only
  // while this home is visible.
  listen(platform.page, 'zarlen:approvals-waiting', () => home.hidden || writeList(tiles, tilesMarkup()));

  const may = (figure: Figure) => shown.includes(figure);

  function drawMoney(): void {
    write(money, read instanceof Error ? html`<p class="note">${inMarkup(read.message)}</p>` : moneyMarkup(read));
  }

  function amountMarkup(minor: bigint | undefined): TrustedMarkup {
    if (minor === undefined) return UNREAD;
    const amount = documentMoney.amount(shell.majorOf(minor));
    // Parts the sign from the digits so that the currency can stand between them: -1,200 becomes
    // the minus, then the currency, then 1,200.
    const [, minus = '', figure = ''] = /^(-?)(.*)/.exec(amount) ?? [];
    return safeHtml(html`<span dir="ltr" data-no-i18n>${minus}<small>${S.cur}</small> ${figure}</span>`);
  }

  // Called with undefined before the first reading, too. The same cards are then drawn with
  // blanks, so they are in place before the sums are known.
  function moneyMarkup(figures: HomeFigures | undefined): string {
    const cash = html`<button type="button" class="kpi-d" data-daily="go" data-value="cashbook">${inMarkup('Cash & bank')}
      <b>${amountMarkup(figures?.money)}</b></button>`;
    // Says why the figure is less than what customers paid.
    const notes = [hasReturns(shell) && 'After returns', S.gst > 0 && 'Before tax'];
    // Each note that applies gets a dot before it, so with returns and tax the title ends in both,
    // one after the other.
    const note = notes.flatMap((words) => (words ? html` · ${inMarkup(words)}` : [])).join('');
    const sales = html`<div class="kpi home-sales">
      <button type="button" data-daily="go" data-value="${shell.hasScreen('invoices') ? 'invoices' : 'salesorders'}">
        <span class="kpi-l">${inMarkup("Today's sales")}${safeHtml(note)}</span>
        <span class="kpi-v">${amountMarkup(figures?.sales)}</span>
      </button>
      ${safeHtml(keepsBooks(shell.dailyRole()) ? cash : '')}
    </div>`;
    // Whoever wonders about a sum sees what it is made of.
    const card = (title: string, minor: bigint | undefined, action: string, value: string) =>
      html`<button type="button" class="kpi" data-daily="${action}" data-value="${value}">
        <span class="kpi-l">${inMarkup(title)}</span>
        <span class="kpi-v">${amountMarkup(minor)}</span>
      </button>`;
    const uncosted = figures?.uncosted
      ? html`<small>${unknownCosts(figures.uncosted, shell.findsPage('inventoryregister'))}</small>`
      : '';
    // As long as the number of drawers isn't known it counts as one, and the title speaks of a
    // single drawer.
    const evening =
      card('Earned today', figures?.earned, 'earned-today', '') +
      card((figures?.drawers ?? 1) > 1 ? 'In all drawers' : 'In the drawer', figures?.drawer, 'go', 'cashbook') +
      uncosted +
      costsWaitNote().markup;
    const { toReceive, toPay, isPartial } = figures ?? {};
    const source = isPartial
      ? 'Figures from this device — your books are still downloading, so these may change'
      : 'Figures from this device';
    // The right to see `kpiToday` brings the sales, but what was earned and what is in the drawer
    // also need a role that keeps the books.
    return html`<div class="kpis">
      ${safeHtml(may('kpiToday') ? sales : '')}
      ${safeHtml(may('kpiToday') && keepsBooks(shell.dailyRole()) ? evening : '')}
      ${safeHtml(may('kpiDeb') ? card('Money to receive', toReceive, 'kind', 'customers') : '')}
      ${safeHtml(may('kpiCred') ? card('Money to pay', toPay, 'kind', 'suppliers') : '')}
      <small>${inMarkup(source)}</small>
    </div>`;
  }

  function drawHead(): void {
    const { pending = null, held = null, online = S.online } = standing ?? {};
    // If either number is unknown the sum is unknown too, so that no count is shown that may be
    // too low. 2 pending and 1 held make 3.
    const waiting = pending === null || held === null ? null : pending + held;
    const word = standingOf(waiting, online);
    // What is just being sent is no reason to worry.
    const isQuiet = online && (areBooksComing() || (waiting !== null && held === 0));
    // Online with 3 pending and none held, the button shows the 3 without a warning. One held
    // record makes it warn unless the books are still coming, and being offline warns in each
    // case.
    writeList(head, [
      html`<span class="daily-grow"><b>${ownText(S.tenant)}</b><small>${shell.spokenToday()}</small></span>`,
      html`<button type="button" class="home-status" id="simpleStatus" data-warns="${!isQuiet}" data-daily="go" data-value="sync">
        ${safeHtml(waiting ? html`<b>${waiting}</b>` : '')} ${inMarkup(word)}
      </button>`,
    ]);
  }

  function tilesMarkup(): string[] {
    const may = shell.dailyMayCreate;
    const sale = shell.merchantHasModule('pos') ? 'pos' : 'salesnew';
    // Buying needs both the right to enter purchases and the module; What to order below asks for
    // the inventory module instead.
    const buys = may('purchase') && shell.moduleIsEnabled('purchasing');
    const trade = tradeWays(shell).slice(0, TRADE_TILES);
    const waiting = globalThis.ZarlenApprovals?.waiting() ?? 0;
    const setup = shell.setupPlace();
    // One tile for two possible places in the list. `setupPlace` names at most one of them, and
    // with undefined the tile is left out.
    const setupTile = tile('Business setup', icons.store, 'go', 'setup');
    return [
      ...trade.map(({ label, icon, page }) => tile(label, icon, 'go', page)),
      may('sale') && tile('New sale', icons.receipt, 'go', sale),
      setup === 'usual' && setupTile,
      may('rcpt') && tile('Money in', moneyIcons.in, 'money', 'in'),
      may('pay') && tile('Money out', moneyIcons.out, 'money', 'out'),
      buys && tile('Buy stock', icons.box, 'go', 'quickpurchase'),
      may('purchase') && shell.merchantHasModule('inventory') && tile('What to order', icons.truck, 'go', 'lowstock'),
      may('expense') && tile('Shop expense', icons.wallet, 'go', 'quickexpense'),
      // These come while the others are being tapped.
      setup === 'last' && setupTile,
      waiting > 0 && tile('Waiting for approval', icons.check, 'go', 'returns', waiting),
    ].filter((markup) => markup !== false);
  }

  Object.assign(shell.DAILY_ACTIONS_STATE, {
    'earned-today'() {
      const today = shell.isoToday();
      // The same day as start and end, so the report covers today alone, like the figure that was
      // tapped.
      shell.go('detailedreports', true, `#/reports?from=${today}&to=${today}`);
    },
  } satisfies DailyActions);

  return {
    draw,
    // The facts are kept even while this home is hidden, and the next drawing uses them.
    showStanding(facts) {
      standing = facts;
      if (!home.hidden) drawHead();
    },
  };
}

/**
 * Gives only the words, since `drawHead` puts the number before them: 1 with record waiting, 3
 * with records waiting. Zero goes on to the words for nothing waiting, which depend on the
 * connection.
 */
function standingOf(waiting: number | null, online: boolean): string {
  if (waiting === null) return openingOr('Queue unavailable');
  if (waiting > 0) return waiting === 1 ? 'record waiting' : 'records waiting';
  if (online) return 'All saved';
  return isKeptByPageOnly() ? 'Offline · keep this page open' : 'Offline · saved on phone';
}

/**
 * A count that is missing or zero adds nothing to the label.
 */
const tile = (label: string, icon: string, action: string, value: string, count?: number): string =>
  html`<button type="button" class="q" data-daily="${action}" data-value="${value}">${safeHtml(icon)}<b>${inMarkup(label)}${safeHtml(count ? html` · ${count}` : '')}</b></button>`;
