import { asButton } from '../../../core/as-button.ts';
import { say } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import { ledgerSummary } from '../../../services/ledger-summary-contract.ts';
import { dashboardExpenses } from '../../../services/reports/dashboard-expenses.ts';
import { send } from '../../../shared/events.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { bookRead } from '../book/book-read.ts';
import type { Shell } from '../context.ts';
import { dashboardCards } from './dashboard-cards.ts';
import { type Figures, known, readFigures } from './dashboard-figures.ts';

/** The home of owners and accountants: how the business stands, by the book on this device and at once. */
export interface DashboardFunctions {
  renderDashboard(): void;
  /** Somebody opens it: asks the server for all that only it knows. */
  askForDashboard(): void;
  /** Draws the figures of all time anew, from what the device and the ledger have said. */
  drawFigures(): void;
  /** The dashboard is the page on the screen. */
  dashboardShown(): boolean;
}

declare module '../context.ts' {
  interface ShellFunctions extends DashboardFunctions {}
}

/** The names of the tables: who hears the page goes from one to the next by them. */
const TABLES = { dashBank: 'Cash & Bank', dashAge: 'Debtors Ageing', dashLow: 'Low Stock Alerts' };

/** Leads from a figure to the report that it comes from. */
const PROFIT = (shell: Shell) => shell.renderReport('pl');
const WAYS: Readonly<Record<string, (shell: Shell) => void>> = {
  kpiToday: (shell) => shell.go(shell.hasScreen('invoices') ? 'invoices' : 'salesorders'),
  kpiMtd: PROFIT,
  kpiGp: PROFIT,
  kpiDeb: (shell) => shell.go('debtors'),
  kpiCred: (shell) => shell.go('creditors'),
};

export function installDashboard(shell: Shell): DashboardFunctions {
  const { $, D, S, platform } = shell;
  const cards = dashboardCards(shell);
  let read: Figures = {};
  let isAgeingSeen = false;
  let isBound = false;
  /** The visit in which it was drawn last. */
  let drawnOn: number | undefined;

  const dashboardShown = () => $('#p-dashboard')?.classList.contains('on') !== false;
  // The next business finds nothing of the last one.
  onRelease(platform.page, 'identity', () => {
    read = {};
    $('#dashAge tbody')?.replaceChildren();
    // Until it was first drawn there is nothing to take away.
    if (isBound) cards.draw(read);
  });

  globalThis.ZarlenInterfaceMode?.subscribe(() => {
    if (isBound) shell.redrawPage('dashboard');
  });

  function renderDashboard(): void {
    bindCards();
    shell.composeDashboard();
    // The simple layout has a home of its own.
    const hasCards = !shell.phoneSimple();
    const isArrival = drawnOn !== shell.routeRevision();
    drawnOn = shell.routeRevision();
    if (hasCards && !book.isCurrent()) {
      // A sale just before is still being uploaded, which changes the book once more.
      const isThere = known(read.expenses) !== undefined;
      book.ask(isArrival ? 'withPage' : isThere ? 'soon' : undefined);
      return;
    }
    drawFigures();
    shell.drawRest('dashboard');
  }

  /** The simple layout reads none of the device's: those of an earlier one would be compared with the ledger for ever. */
  function drawFigures(): void {
    if (shell.phoneSimple()) shell.showLedgerWarnings(undefined);
    else cards.drawTotals(read);
  }

  /** The answers of the server would hold up the cards of a phone, which come first. */
  function askForDashboard(): void {
    book.afterwards(() => {
      shell.renderAttentionNow();
      shell.refreshFromLedgerNow();
      shell.renderDirectorView(true);
    });
  }

  const book = bookRead<Figures>(shell, {
    place: '#p-dashboard > .kpis',
    read: (rest) => readFigures(shell, rest),
    tell: (outcome) => outcome.ok && finish(outcome.value),
  });

  function finish(fresh: Figures): void {
    read = fresh;
    cards.draw(read);
    drawAgeing();
    shell.drawRest('dashboard');
    if (!known(read.expenses)) return;
    globalThis.DodevaVtartup?.mark('dashboard-usable');
    send(platform.page, 'zarlen:workspace-ready');
  }

  const ageing = bookRead<string[]>(shell, {
    place: '#dashAge',
    isShown: () => isAgeingSeen && dashboardShown(),
    read: (rest) => shell.ageingSummary(rest),
    tell: (outcome) => outcome.ok && writeList($('#dashAge tbody'), outcome.value),
  });

  /** Since when customers owe takes a large shop a while to say: only who scrolls there waits for it, and first come the cards. */
  function drawAgeing(): void {
    if (isAgeingSeen && book.isCurrent() && !ageing.isCurrent()) ageing.ask();
  }

  function watchAgeing(): void {
    const table = $('#dashAge');
    if (!table) return;
    new IntersectionObserver((changes) => {
      isAgeingSeen = changes.at(-1)?.isIntersecting === true;
      platform.timers.after(0, drawAgeing);
    }).observe(table);
  }

  /** Every figure leads to what it is made of. */
  function bindCards(): void {
    if (isBound) return;
    isBound = true;
    for (const [id, label] of Object.entries(TABLES)) {
      const table = $(`#${id}`)?.closest<HTMLElement>('.scroll');
      table?.setAttribute('aria-label', say(label));
      table?.setAttribute('data-i18n-aria-label', label);
    }
    const cardOf = (id: string) => $(`#${id}`)?.closest<HTMLElement>('.kpi');
    for (const [id, open] of Object.entries(WAYS)) {
      const found = cardOf(id);
      if (found) asButton(found, () => open(shell));
    }
    watchAgeing();
    const expenses = cardOf('kpiExp');
    if (!expenses) return;
    dashboardExpenses.bind({
      card: expenses,
      summary: ledgerSummary,
      currency: () => S.cur,
      day: shell.isoToday,
      online: shell.ledgerAvailable,
      reader: shell.canonicalRead,
      groupOf: (code) => shell.acctOf(code)?.s,
      get: async (path, options) => globalThis.ZarlenUploader?.get(path, options),
      lease: () => businessOwner(() => [D, S.cur]).holds,
      onReport: cards.drawSpent,
      openLedger: (code) => shell.openLedger(`ac:${code}`),
    });
  }

  return { renderDashboard, askForDashboard, drawFigures, dashboardShown };
}
