/*
 * Draws the director's part of the dashboard from two sources that arrive independently: figures
 * worked out from the book on the device, and answers of the server. Each source stores what it
 * has learnt and then calls draw, which rebuilds the cards from whatever is known at that moment.
 * The book's figures live in this closure, while the server's answer and the settings lie in the
 * shell's DIRECTOR_STATE. renderDirectorView is the way in: it checks role and visibility, starts
 * the questions that are due and draws at once, without waiting for them.
 */
import { calendarShift } from '../../../../packages/shared/calendar-day.ts';
import { keyFigure } from '../../../components/key-figures.ts';
import { html, safeHtml } from '../../../core/markup.ts';
import { monthIn } from '../../../core/messages.ts';
import { inMarkup } from '../../../core/phrases.ts';
import { writeList } from '../../../core/write-list.ts';
import type { Fields } from '../../../services/answers/answer-reading.ts';
import { readyBook } from '../../../services/book/whole-book.ts';
import { bookCashCodes } from '../../../services/ledger/cash-codes.ts';
import { whole } from '../../../services/reports/book-accounts.ts';
import { askDirectorSources, type DirectorSources } from '../../../services/reports/director-sources.ts';
import { panelRead, type Settled } from '../../../services/reports/panel-read.ts';
import { isCostOfSales } from '../../../shared/expense-breakdown.ts';
import { businessOwner } from '../../../shared/owner-snapshot.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { leads } from '../../../shared/roles.ts';
import { bookRead } from '../book/book-read.ts';
import type { Shell } from '../context.ts';
import {
  controlMarkup,
  controlRows,
  type DirectorAnswers,
  type DirectorFacts,
  type DirectorFigures,
  lightMarkup,
  lightRows,
} from './director-rows.ts';

/** For whoever leads the business: how the month stands against its targets, and what wants their signature. */
export interface DirectorViewFunctions {
  /** `isWanted`: somebody opens the dashboard or has changed a target, so the server is asked at once. */
  renderDirectorView(isWanted?: boolean): void;
}

/** What the view knows of the server. */
export interface DirectorState {
  /** The settings of the business as they were read last. */
  directorSettings?: Fields | null;
  /**
   * Missing before the first question and null after a change of identity; draw shows both as
   * loading.
   */
  directorLast?: { readonly srv: DirectorAnswers } | null;
}

declare module '../context.ts' {
  interface ShellFunctions extends DirectorViewFunctions {}
  interface ShellStates {
    readonly DIRECTOR_STATE: DirectorState;
  }
}

/** How long an answer of the server serves while the dashboard is drawn again and again. */
const DIRECTOR_REUSE_MS = 60_000;

export function installDirectorView(shell: Shell): DirectorViewFunctions {
  const { $, D, S, platform, DIRECTOR_STATE: state } = shell;
  let local: Settled<DirectorFigures> | undefined;
  let askedAt = Number.NEGATIVE_INFINITY;
  // Figures of one person must not appear for the next, so memory and page are emptied together.
  // The time of the last question may stay: with no last answer, askServer asks whatever the clock
  // says.
  onRelease(platform.page, 'identity', () => {
    local = undefined;
    Object.assign(state, { directorSettings: null, directorLast: null });
    $('#directorView')?.replaceChildren();
  });

  // Checked anew at each use, because the role and the screen can change while an answer is on its
  // way.
  const isShown = () => shell.dashboardShown() && !shell.phoneSimple() && leads(shell.dailyRole());

  const book = bookRead<DirectorFigures>(shell, {
    place: '#directorView',
    async read(rest) {
      readyBook(shell.canonicalRead());
      const today = shell.isoToday();
      // The month runs from its first day up to today, not to its end: on 2026-03-15 it is
      // 2026-03-01 to 2026-03-15.
      const monthStart = `${today.slice(0, 7)}-01`;
      const month = balancedReport(monthStart, today);
      await rest();
      // Both ends count, so 29 days back makes 30 days: on 2026-03-30 the range begins on
      // 2026-03-01.
      const days = balancedReport(calendarShift(today, -29), today);
      await rest();
      // What there is tonight, tomorrow begins with: so no movement of the month has to be looked through.
      const tonight = { from: calendarShift(today, 1), to: today };
      // The range is empty on purpose, since it begins a day after it ends. On 2026-03-15 it runs
      // from 2026-03-16 to 2026-03-15, and its opening balance is the cash held at the close of
      // today.
      const { openingMinor: cash } = shell.canonicalRead().cashFlow({ cashCodes: bookCashCodes(D), ...tonight });
      // Accounts are picked by code and by group. If none is a cost of sales, the sum below stays
      // at 0n.
      const costs = month.rows.filter(({ code }) => isCostOfSales({ code, group: shell.acctOf(code)?.s }));
      return {
        cash: whole(cash),
        profit: whole(month.netMinor),
        revenueMtd: whole(month.revenueMinor),
        cogs: costs.reduce((sum, { periodNetDebitMinor }) => sum + whole(periodNetDebitMinor), 0n),
        expenses30: whole(days.expensesMinor),
        revenue30: whole(days.revenueMinor),
      };
    },
    // A failed outcome is kept too: draw then shows dashes for profit and cash, and the reason as
    // an alert.
    tell(outcome) {
      local = outcome;
      draw();
    },
  });

  // Throws instead of returning figures that would mislead. The amounts are bare integers in minor
  // units, so nothing further on could notice that they belong to another currency.
  function balancedReport(from: string, to: string) {
    const report = shell.canonicalRead().financialReport({ from, to });
    if (report.currency !== S.cur) throw new Error('This book is in another currency');
    if (!report.balanced) throw new Error('The ledger on this phone is not balanced');
    return report;
  }

  const server = panelRead<DirectorSources>(platform, {
    isShown: () => isShown() && shell.ledgerAvailable(),
    owner: () => businessOwner(() => [S.cur]),
    ask: () =>
      askDirectorSources({
        // Without the uploader the call yields undefined and does not throw here.
        get: async (path) => globalThis.ZarlenUploader?.get(path),
        currency: S.cur,
        month: shell.isoToday().slice(0, 7),
        settings: state.directorSettings,
        canReconcile: shell.hasScreen('recon'),
      }),
    tell(outcome) {
      if (!outcome.ok) return;
      const { settings } = outcome.value;
      // Settings that could not be read this time leave the last known ones in place, so the
      // targets don't jump. They are also what the next question is asked with.
      if (settings.ok) state.directorSettings = settings.value;
      // Must come before draw, which reads the answer from the shared state and not from an
      // argument.
      answer({ state: 'ready', ...outcome.value });
      draw();
    },
  });

  // Only records the answer; whoever calls it has to see to the drawing.
  const answer = (srv: DirectorAnswers) => {
    state.directorLast = { srv };
  };

  function askServer(isWanted: boolean): void {
    // Being offline is an answer in itself, and the rows word it as such. It is not held back by
    // the reuse time, so the first drawing with a connection asks again.
    if (!shell.ledgerAvailable()) {
      server.forget();
      answer({ state: 'offline' });
      return;
    }
    const known = state.directorLast?.srv.state;
    const isRecent = platform.clock.elapsed() - askedAt < DIRECTOR_REUSE_MS;
    // A drawing by itself neither repeats a question under way nor renews an answer younger than a
    // minute: after 45 seconds the answer serves, after 60 it is asked for again. A wanted call
    // passes both limits.
    if (!isWanted && (known === 'loading' || (known === 'ready' && isRecent))) return;
    askedAt = platform.clock.elapsed();
    answer({ state: 'loading' });
    // Another target may have been set since the last question.
    server.forget();
    // Not awaited: the answer comes through tell, which draws again.
    void server.now();
  }

  function draw(): void {
    const { directorLast, directorSettings: settings } = state;
    const today = shell.isoToday();
    const facts: DirectorFacts = {
      local,
      settings,
      today,
      currency: S.cur,
      srv: directorLast?.srv ?? { state: 'loading' },
      canReconcile: shell.hasScreen('recon'),
      nameMonth: (month) => monthIn(globalThis.ZarlenI18n?.language() ?? 'en', month),
    };
    // A dash stands for figures still being read as well as for those that failed.
    const amount = (name: 'profit' | 'cash') => (local?.ok ? shell.dailyMinorDisplay(local.value[name]) : '—');
    writeList($('#directorView'), [
      html`<div class="card director">
        <div class="chart-h"><h2>${inMarkup('Targets')} · ${facts.nameMonth(today.slice(0, 7))}</h2>
          <button type="button" class="link" data-sheet="dtargets">${inMarkup('Edit targets')}</button></div>
        <div class="dfigs">${safeHtml(lightRows(facts).map(lightMarkup).join(''))}</div></div>`,
      html`<div class="card director"><h2>${inMarkup('Controls')}</h2>
        <div>${safeHtml(controlRows(facts).map(controlMarkup).join(''))}</div></div>`,
      html`<div class="kpis">${safeHtml(keyFigure('Profit this month', amount('profit')) + keyFigure('Cash and bank', amount('cash')))}</div>`,
      ...(local?.ok === false ? [html`<p class="note" role="alert">${inMarkup(local.reason)}</p>`] : []),
      html`<div class="director-foot"><small>${inMarkup('Profit and cash: this phone’s book. Overdue, budgets and controls: the server.')}</small>
        <button type="button" class="btn" data-go="boardpack">${inMarkup('Open the board pack')}</button></div>`,
    ]);
  }

  return {
    renderDirectorView(isWanted = false) {
      const host = $('#directorView');
      if (host) host.hidden = !leads(shell.dailyRole());
      // Hiding alone would leave the figures in the page, so they are removed for a role that
      // doesn't lead.
      if (host?.hidden) writeList(host, []);
      if (!host || !isShown()) return;
      // On a visit the cards are read first; they call again.
      if (!isWanted && !book.isCurrent()) book.ask();
      // Before draw, so that the cards already show the new loading or offline state.
      askServer(isWanted);
      draw();
    },
  };
}
