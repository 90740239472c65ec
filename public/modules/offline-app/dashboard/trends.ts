import { calendarShift } from '../../../../packages/shared/calendar-day.ts';
import { sum } from '../../../../packages/shared/decimal.ts';
import { element } from '../../../core/element.ts';
import { html } from '../../../core/markup.ts';
import { ONWARD } from '../../../core/onward.ts';
import { inMarkup, say } from '../../../core/phrases.ts';
import { write } from '../../../core/write-list.ts';
import { readyBook } from '../../../services/book/whole-book.ts';
import { bookCashCodes } from '../../../services/ledger/cash-codes.ts';
import { documentLease } from '../../../services/papers/document-delivery.ts';
import { issueDocument } from '../../../services/papers/issue-document.ts';
import { whole } from '../../../services/reports/book-accounts.ts';
import type { LocalFinancialReport } from '../../../services/reports/canonical-report.ts';
import type { Settled } from '../../../services/reports/panel-read.ts';
import { listen } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { bookRead } from '../book/book-read.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { cashMarkup, expenseMarkup, summaryMarkup, summaryMetrics, type TrendWords } from './trend-markup.ts';

/** How the last days went: result, cash and expenses of a period that the person may choose. */
export interface TrendFunctions {
  /** The book has changed, or somebody opens the dashboard: the trends follow once somebody looks at them. */
  deferDashboardTrends(): void;
}

declare module '../context.ts' {
  interface ShellFunctions extends TrendFunctions {}
}

interface Days {
  readonly from: string;
  readonly to: string;
}

export interface TrendFigures {
  readonly range: Days;
  /** As many days, right before. */
  readonly before: Days;
  readonly days: readonly { readonly date: string; readonly incoming: bigint; readonly outgoing: bigint }[];
  readonly incoming: bigint;
  readonly outgoing: bigint;
  readonly opening: bigint;
  readonly closing: bigint;
  readonly summary: LocalFinancialReport;
  readonly previous: LocalFinancialReport;
  /** Of the month so far, unless the person has chosen days. */
  readonly expenses: LocalFinancialReport;
}

const MOST_DAYS = 31;
const PARTS = '#managementPeriodSummary, #dashCashTrend, #dashExpenseTrend';
const READING = 'Reading this device’s posted activity…';
/** The book can't prove what some money was for: a person says it there. */
const NEEDS_A_PERSON = /allocation evidence|unclassified advance|needs? review/i;
const FILE_COLUMNS = ['From', 'To', 'Currency', 'Metric', 'Amount', 'PreviousFrom', 'PreviousTo', 'PreviousAmount'];

export function installTrends(shell: Shell): TrendFunctions {
  const { $, D, S, platform, toast } = shell;
  const { typed, fill } = formControls(shell);
  let chosen: Days | undefined;
  /** Dates that were typed and not applied yet stay in their fields. */
  let isTyping = false;
  let isSeen = false;
  let shown: TrendFigures | undefined;

  const forget = () => {
    chosen = shown = undefined;
    isTyping = false;
    for (const part of shell.$$(PARTS)) write(part, '');
  };
  onRelease(platform.page, 'session', forget);
  // Unlocking says so, too.
  listen(platform.page, 'zarlen:book-lock', ({ locked }) => locked && forget());

  const rangeNow = (): Days => {
    const today = shell.isoToday();
    return chosen ?? { from: calendarShift(today, -6), to: today };
  };
  const expenseDays = (): Days => {
    const { from, to } = rangeNow();
    return { from: chosen ? from : `${to.slice(0, 7)}-01`, to };
  };

  const book = bookRead<TrendFigures>(shell, {
    place: PARTS,
    about: () => [chosen],
    async read(rest) {
      readyBook(shell.canonicalRead());
      const range = rangeNow();
      const dates = daysOf(range);
      const before = { from: calendarShift(range.from, -dates.length), to: calendarShift(range.from, -1) };
      const cashCodes = bookCashCodes(D);
      const series = shell.canonicalRead().cashFlowSeries({ dates, cashCodes });
      const days = series.map(({ date, ...moved }) => {
        const [incoming, outgoing] = [whole(moved.incoming), whole(moved.outgoing)];
        if (incoming < 0n || outgoing < 0n) throw new Error('Invalid cash movement');
        return { date, incoming, outgoing };
      });
      await rest();
      const flow = shell.canonicalRead().cashFlow({ ...range, cashCodes });
      await rest();
      const summary = balancedReport(range);
      await rest();
      const previous = balancedReport(before);
      await rest();
      return {
        range,
        before,
        days,
        summary,
        previous,
        incoming: sum(days.map((day) => day.incoming)),
        outgoing: sum(days.map((day) => day.outgoing)),
        opening: whole(flow.openingMinor),
        closing: whole(flow.closingMinor),
        expenses: chosen ? summary : balancedReport(expenseDays()),
      };
    },
    tell: draw,
  });

  function balancedReport(days: Days): LocalFinancialReport {
    const report = shell.canonicalRead().financialReport(days);
    if (report.currency !== S.cur) throw new Error('Report currency differs from this book');
    if (!report.balanced) throw new Error('The report ledger is not balanced');
    return report;
  }

  // Drawing

  /** The summary stands before the panels of the page. */
  function summaryPlace(): HTMLElement | null {
    const card = $('#dashCashTrend')?.closest('.card');
    if (card && !$('#managementPeriodSummary')) {
      const title = element('h3', { 'data-i18n': 'Management summary' }, say('Management summary'));
      const head = element('div', { class: 'chart-h' }, title);
      const body = element('div', { id: 'managementPeriodSummary', 'aria-live': 'polite' });
      card.before(element('section', { class: 'card' }, head, body));
    }
    return $('#managementPeriodSummary');
  }

  function drawDates(): void {
    const { from, to } = rangeNow();
    if (!isTyping) {
      fill('#trendFrom', from);
      fill('#trendTo', to);
    }
    const spent = expenseDays();
    write(
      $('#expenseTrendPeriod'),
      html`<span>${shell.dailyDate(spent.from)}${ONWARD}${shell.dailyDate(spent.to)}</span>`,
    );
  }

  function draw(outcome: Settled<TrendFigures>): void {
    shown = outcome.ok ? outcome.value : undefined;
    const words: TrendWords = { currency: S.cur, money: shell.dailyMinorDisplay, day: shell.dailyDate };
    const parts: readonly [string, string, (figures: TrendFigures) => string][] = [
      [
        '#managementPeriodSummary',
        'Management summary unavailable: {reason}',
        (figures) => summaryMarkup(figures, words),
      ],
      ['#dashCashTrend', 'Cash movement unavailable: {reason}', (figures) => cashMarkup(figures, words)],
      ['#dashExpenseTrend', 'Expense figures unavailable: {reason}', ({ expenses }) => expenseMarkup(expenses, words)],
    ];
    for (const [place, unavailable, markup] of parts) {
      write($(place), outcome.ok ? markup(outcome.value) : failureMarkup(unavailable, outcome.reason));
    }
    if (!outcome.ok && NEEDS_A_PERSON.test(outcome.reason) && shell.hasScreen('taxcash')) {
      const review = shell.dailyButton('Review cash movements', 'go', 'taxcash');
      $('#managementPeriodSummary .note')?.insertAdjacentHTML('beforeend', review.markup);
    }
    globalThis.ZarlenBusinessAccess?.apply();
  }

  const failureMarkup = (message: string, reason: string) =>
    html`<div class="note" role="alert"><p>${inMarkup([message, { reason: say(reason) }])}</p></div>`;

  function update(): void {
    if (!isSeen || !shell.dashboardShown() || book.isCurrent()) return;
    summaryPlace();
    drawDates();
    if (!shown) for (const part of shell.$$(PARTS)) write(part, html`<p class="muted">${inMarkup(READING)}</p>`);
    book.ask();
  }

  /** They stand at the foot of the page and add up much of the book: only who scrolls there waits for them. */
  function watch(): void {
    const place = $('#dashCharts');
    if (!place) return;
    new IntersectionObserver((changes) => {
      isSeen = changes.at(-1)?.isIntersecting === true;
      platform.timers.after(0, update);
    }).observe(place);
  }
  watch();

  // What a person chooses

  function choose(days: Days): void {
    chosen = days;
    isTyping = false;
    shown = undefined;
    update();
  }

  function apply(): void {
    const [from, to] = [typed('#trendFrom'), typed('#trendTo')];
    if (!from || !to || from > to || to > calendarShift(from, MOST_DAYS - 1)) {
      toast('Choose a date range of up to 31 days');
      return;
    }
    choose({ from, to });
  }

  async function exportSummary(): Promise<void> {
    const figures = shown;
    if (!figures) {
      toast('Summary unavailable; refresh the report');
      return;
    }
    const { from, to } = figures.range;
    const currency = S.cur;
    const lease = documentLease(platform.page);
    // The same days may have been drawn anew meanwhile.
    const isCurrent = () =>
      lease() && shown?.range.from === from && shown.range.to === to && S.cur === currency && shell.dashboardShown();
    try {
      await issueDocument({
        as: 'file',
        authorize: (actions) => shell.authorizeShellReport('management', actions, isCurrent),
        prepare: () => shell.toCSV(FILE_COLUMNS, fileRows(shown ?? figures)),
        issue: (content) => shell.saveFile(`Management_summary_${from}_${to}.csv`, content, 'text/csv;charset=utf-8'),
      });
    } catch (error) {
      const reason = isCurrent() ? reasonOf(error) : 'The selected book or report changed';
      toast(['Summary export unavailable: {reason}', { reason: say(reason) }]);
    }
  }

  function fileRows(figures: TrendFigures): string[][] {
    const { range, before, opening, closing, incoming, outgoing } = figures;
    const row = (metric: string, minor: bigint, ...compared: string[]) => [
      ...[range.from, range.to, S.cur, metric, shell.majorOf(minor)],
      ...(compared.length > 0 ? compared : ['', '', '']),
    ];
    return [
      ...summaryMetrics(figures).map(({ label, now, before: earlier }) =>
        row(label, now, before.from, before.to, shell.majorOf(earlier)),
      ),
      row('Cash / bank opening', opening),
      row('Money in', incoming),
      row('Money out', outgoing),
      row('Cash / bank closing', closing),
    ];
  }

  const CLICKS: Readonly<Record<string, () => unknown>> = {
    trendApply: apply,
    managementLastDay() {
      const yesterday = calendarShift(shell.isoToday(), -1);
      choose({ from: yesterday, to: yesterday });
    },
    managementExport: exportSummary,
  };
  $('#dashCharts')?.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest('button') : null;
    const act = button && Object.hasOwn(CLICKS, button.id) && CLICKS[button.id];
    if (!act) return;
    shell.tap();
    void act();
  });
  $('.trend-range')?.addEventListener('input', () => {
    isTyping = true;
  });

  return { deferDashboardTrends: update };
}

function daysOf({ from, to }: Days): string[] {
  const days = [from];
  for (let day = from; day < to; days.push(day)) day = calendarShift(day, 1);
  return days;
}
