/*
 * Sets up the top of the dashboard for the role in use: which key-figure cards a phone hides, and
 * which work buttons stand there. A full draw marks the cards, hands the same list of figures to
 * the simple home, and then writes the buttons. Between full draws, page events refresh the
 * buttons and the standing in the simple home, but not the cards. The role is asked for again at
 * each draw, so nothing here remembers it.
 */
import { write } from '../../../core/write-list.ts';
import { section } from '../../../services/shell-assets/parts.ts';
import { listen } from '../../../shared/events.ts';
import { pageOf } from '../../../shared/pages.ts';
import { currentRole, keepsBooks, leads } from '../../../shared/roles.ts';
import type { Shell } from '../context.ts';
import { noteMarkup } from './party-markup.ts';
import { simpleHome } from './simple-home.ts';

/** What a phone's home begins with: the work that is begun there, and the figures that the role may see. */
export interface DailyHomeFunctions {
  renderDailyHome(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends DailyHomeFunctions {}
}

/** The key figures of the dashboard. */
export type Figure = 'kpiToday' | 'kpiMtd' | 'kpiExp' | 'kpiGp' | 'kpiDeb' | 'kpiCred';

const MONEY: readonly Figure[] = ['kpiMtd', 'kpiExp', 'kpiGp', 'kpiDeb', 'kpiCred'];

/**
 * Leading is asked first, so a role that passes both checks gets kpiToday as well. A role that
 * passes none of the three gets an empty list, which hides all the cards.
 */
function figuresOf(role: string): readonly Figure[] {
  if (leads(role)) return ['kpiToday', ...MONEY];
  if (keepsBooks(role)) return MONEY;
  return currentRole(role) === 'cashier' ? ['kpiToday', 'kpiMtd'] : [];
}

type Way = readonly [label: string, page: string];

const SALES: Way = ['Sales', 'invoices'];
const PARTIES: Way = ['Parties', 'parties'];
const REPORTS: Way = ['Reports', 'reports'];
const MORE: Way = ['More', 'more'];
const CASH: Way = ['Cash & bank', 'cashbook'];
const SETUP: Way = ['Business setup', 'setup'];
const APPROVALS: Way = ['Waiting for approval', 'returns'];

/**
 * Each entry is a function because the page for a new sale is known only when the buttons are
 * drawn.
 */
const WORK: Readonly<Record<string, (salePage: string) => readonly Way[]>> = {
  owner: (salePage) => [
    ['New sale', salePage],
    CASH,
    ['Collections', 'collections'],
    ['Supplier payments', 'payables'],
    ['Action centre', 'actions'],
  ],
  cashier: () => [['Counter', 'pos'], SALES, ['Returns', 'returns'], CASH],
  accountant: () => [
    ['Payments', 'payments'],
    CASH,
    ['Journal entries', 'journal'],
    ['Reconciliation', 'recon'],
    REPORTS,
  ],
  employee: () => [PARTIES, ['Stock', 'stock'], SALES, MORE],
  viewer: () => [PARTIES, SALES, REPORTS, MORE],
};
const workOfOthers = () => [PARTIES, SALES, MORE];

export function installDailyHome(shell: Shell): DailyHomeFunctions {
  const { $, $$, S, root, platform } = shell;
  const simple = simpleHome(shell);

  // A plain false from hasScreen closes a way. No answer at all leaves it to the module check.
  const isOpen = ([, page]: Way) =>
    shell.callIfThere('hasScreen', page) !== false && shell.merchantHasModule(pageOf(page)?.module ?? '');

  function workMarkup(role: string): string {
    const work = WORK[currentRole(role)] ?? workOfOthers;
    const begun = work(shell.merchantHasModule('pos') ? 'pos' : 'salesnew');
    const setup = shell.setupPlace();
    // Setup stands here for 'usual' and among the late buttons for 'last'. With another answer it
    // has no button.
    const ways = [...begun, ...(setup === 'usual' ? [SETUP] : [])].filter(isOpen);
    if (ways.length === 0) return '';
    const button = ([label, page]: Way) => shell.dailyButton(label, 'go', page).markup;
    // Who waits for an approval stands at the counter, and is told of at once. The other buttons stay where they are.
    const late = [
      ...(globalThis.ZarlenApprovals?.waiting() ? [APPROVALS] : []),
      ...(setup === 'last' ? [SETUP] : []),
    ].filter(isOpen);
    const buttons = `${ways.map(button).join('')}<span class="daily-late">${late.map(button).join('')}</span>`;
    const standing = S.online ? 'Connected' : 'Offline · records queue on this device';
    // A bare template doesn't escape, so what goes into it has to be markup already, as
    // dailyButton gives it.
    return `<section class="daily-page">${section('Do it now')}<div class="daily-actions">${buttons}</div>${noteMarkup(standing)}</section>`;
  }

  function renderDailyHome(): void {
    const role = shell.dailyRole();
    root.dataset.dailyRole = keepsBooks(role) ? 'full' : 'restricted';
    const figures: readonly string[] = figuresOf(role);
    // A card whose value has no id counts as '' and is hidden. For a cashier kpiMtd gets 'false'
    // and kpiGp 'true'.
    for (const card of $$('#p-dashboard > .kpis > .kpi')) {
      card.dataset.mobileHide = String(!figures.includes($('.kpi-v', card)?.id ?? ''));
    }
    simple.draw(figures);
    drawWork();
  }

  const drawWork = () => write($('#dailyHome'), workMarkup(shell.dailyRole()));
  // It comes with every change of the book, also while somebody sells: the next visit draws all of it.
  listen(platform.page, 'zarlen:sync-presented', (standing) => {
    simple.showStanding(standing);
    if (shell.callIfThere('dashboardShown')) drawWork();
  });

  // This one doesn't ask whether the dashboard is shown.
  listen(platform.page, 'zarlen:approvals-waiting', drawWork);

  return { renderDailyHome };
}
