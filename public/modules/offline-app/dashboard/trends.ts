/*
 * Decides which days the dashboard's trends cover, has their figures read from the device's book,
 * draws the three panels and exports the summary as CSV. `installTrends` keeps the state in its
 * closure: the chosen days, whether dates are being typed, whether the charts are in sight, and
 * the figures last shown. Scrolling, a changed book and a new choice of days all go through
 * `update`, which asks for a read only while the charts can be seen. The outcome comes back to
 * `tell`, which stores the figures before it draws them, and the export takes its rows from that
 * same store.
 */
import { calendarShift } from '../../../../packages/shared/calendar-day.ts';
import { element } from '../../../core/element.ts';
import { html } from '../../../core/markup.ts';
import { ONWARD } from '../../../core/onward.ts';
import { inMarkup, say } from '../../../core/phrases.ts';
import { write } from '../../../core/write-list.ts';
import { readyBook } from '../../../services/book/whole-book.ts';
import { documentLease } from '../../../services/document-delivery.ts';
import { bookCashCodes } from '../../../services/ledger/cash-codes.ts';
import { issueDocument } from '../../../services/papers/issue-document.ts';
import { costsWaitCells } from '../../../services/reports/costs-waiting.ts';
import type { Settled } from '../../../services/reports/panel-read.ts';
import { listen } from '../../../shared/events.ts';
import { reasonOf } from '../../../shared/reason-of.ts';
import { onRelease } from '../../../shared/release-events.ts';
import { bookRead } from '../book/book-read.ts';
import type { Shell } from '../context.ts';
import { formControls } from '../form-controls.ts';
import { type Days, readTrendFigures, type TrendFigures } from './trend-figures.ts';
import { cashMarkup, expenseMarkup, summaryMarkup, summaryMetrics, type TrendWords } from './trend-markup.ts';

/** How the last days went: result, cash and expenses of a period that the person may choose. */
export interface TrendFunctions {
  /** The book has changed, or somebody opens the dashboard: the trends follow once somebody looks at them. */
  deferDashboardTrends(): void;
  /** Draws them at once, whether they are in sight or not. */
  renderManagementTrends(): void;
}

/**
 * Adds these functions to the shell's type, so that other modules can call them on it; it does
 * nothing at run time.
 */
declare module '../context.ts' {
  interface ShellFunctions extends TrendFunctions {}
}

/**
 * Counts both the first and the last day.
 */
const MOST_DAYS = 31;
/**
 * The summary's element is made by `placeSummary` and is not there before the first frame is
 * drawn.
 */
const PARTS = '#managementPeriodSummary, #dashCashTrend, #dashExpenseTrend';
const READING = 'Reading this device’s posted activity…';
/** The book can't prove what some money was for: a person says it there. */
const NEEDS_A_PERSON = /allocation evidence|unclassified advance|needs? review/i;

export function installTrends(shell: Shell): TrendFunctions {
  const { $, D, S, platform, toast } = shell;
  const { typed, fill } = formControls(shell);
  // Undefined stands for the usual days, which move on with today.
  let chosen: Days | undefined;
  /** Dates that were typed and not applied yet stay in their fields. */
  let isTyping = false;
  // Whether the charts were in sight when the observer last spoke.
  let isSeen = false;
  let shown: TrendFigures | undefined;

  // Takes the figures from memory as well as from the page, so that the export can't hand them out
  // after the session has ended or the book was locked.
  const forget = () => {
    chosen = shown = undefined;
    isTyping = false;
    for (const part of shell.$$(PARTS)) write(part, '');
  };
  onRelease(platform.page, 'session', forget);
  // Unlocking says so, too.
  listen(platform.page, 'zarlen:book-lock', ({ locked }) => locked && forget());

  const rangeNow = (): Days => {
    // Seven days with today: on the 10th they run from the 4th to the 10th, while the expenses run
    // from the 1st.
    const today = shell.isoToday();
    return chosen ?? { from: calendarShift(today, -6), to: today };
  };
  /** Expenses are those of the month so far, unless the person has chosen days. */
  const expenseDays = (range: Days): Days => (chosen ? range : { from: `${range.to.slice(0, 7)}-01`, to: range.to });

  const book = bookRead<TrendFigures>(shell, {
    place: PARTS,
    about: () => [chosen],
    async read(rest) {
      readyBook(shell.canonicalRead());
      const range = rangeNow();
      // With chosen days both ranges are the same object. `readTrendFigures` compares them by
      // identity and then uses the summary again for the expenses; a copy would cost one more
      // report.
      const asked = { range, expenseRange: expenseDays(range), currency: S.cur, cashCodes: bookCashCodes(D) };
      // The function is handed over, not its reader, so that the book is asked for anew after each
      // rest.
      return readTrendFigures(shell.canonicalRead, asked, rest);
    },
    tell(outcome) {
      // A failed read drops the earlier figures, so that nothing can be exported beside an error.
      shown = outcome.ok ? outcome.value : undefined;
      // Comes before the outcome, because the summary's panel must exist before it can be written
      // to.
      drawFrame();
      drawOutcome(shell, outcome);
    },
  });

  function drawFrame(): void {
    placeSummary(shell);
    const range = rangeNow();
    // Without this a read that ends while somebody types would overwrite the dates.
    if (!isTyping) {
      fill('#trendFrom', range.from);
      fill('#trendTo', range.to);
    }
    const spent = expenseDays(range);
    write(
      $('#expenseTrendPeriod'),
      html`<span>${shell.dailyDate(spent.from)}${ONWARD}${shell.dailyDate(spent.to)}</span>`,
    );
  }

  function update(): void {
    if (isSeen && shell.dashboardShown()) renderManagementTrends();
  }

  function renderManagementTrends(): void {
    if (book.isCurrent()) return;
    // Makes the summary's panel first, so that the note below reaches all three.
    drawFrame();
    // Figures that are already there stay until the new ones arrive.
    if (!shown) for (const part of shell.$$(PARTS)) write(part, html`<p class="muted">${inMarkup(READING)}</p>`);
    book.ask();
  }

  /** The trends stand at the foot of the page and add up much of the book: only who scrolls there waits for them. */
  function watch(): void {
    const place = $('#dashCharts');
    if (!place) return;
    new IntersectionObserver((changes) => {
      // One call may bring several changes; the last is the newest.
      isSeen = changes.at(-1)?.isIntersecting === true;
      platform.timers.after(0, update);
    }).observe(place);
  }
  watch();

  // Dropping `shown` brings back the reading note and keeps the export from giving the earlier
  // period. Out of sight nothing is read yet: the observer calls `update` later.
  function choose(days: Days): void {
    chosen = days;
    isTyping = false;
    shown = undefined;
    update();
  }

  function apply(): void {
    const [from, to] = [typed('#trendFrom'), typed('#trendTo')];
    // Days written as year, month and day sort as text in calendar order. From the 1st, the last
    // day allowed is the 31st, 30 days on. An empty field is refused before `calendarShift` sees
    // it.
    if (!from || !to || from > to || to > calendarShift(from, MOST_DAYS - 1)) {
      toast('Choose a date range of up to 31 days');
      return;
    }
    choose({ from, to });
  }

  const CLICKS: Readonly<Record<string, () => unknown>> = {
    trendApply: apply,
    managementLastDay() {
      const yesterday = calendarShift(shell.isoToday(), -1);
      choose({ from: yesterday, to: yesterday });
    },
    // Passes a way to look up the figures, since they may change while the export is under way.
    managementExport: () => exportSummary(shell, () => shown),
  };
  // The listener sits on the container because the summary's buttons are written anew with each
  // drawing.
  $('#dashCharts')?.addEventListener('click', ({ target }) => {
    const button = target instanceof Element ? target.closest('button') : null;
    // `hasOwn` keeps an id such as "constructor" from finding something inherited.
    const act = button && Object.hasOwn(CLICKS, button.id) && CLICKS[button.id];
    if (!act) return;
    shell.tap();
    void act();
  });
  $('.trend-range')?.addEventListener('input', () => {
    isTyping = true;
  });

  // While the charts are in sight, the deferred call draws at once.
  return { deferDashboardTrends: update, renderManagementTrends };
}

/** The summary stands before the panels of the page. */
function placeSummary({ $ }: Shell): void {
  const card = $('#dashCashTrend')?.closest('.card');
  // Called with every frame, but it adds the card only once.
  if (card && !$('#managementPeriodSummary')) {
    const title = element('h3', { 'data-i18n': 'Management summary' }, say('Management summary'));
    const head = element('div', { class: 'chart-h' }, title);
    const body = element('div', { id: 'managementPeriodSummary', 'aria-live': 'polite' });
    card.before(element('section', { class: 'card' }, head, body));
  }
}

function drawOutcome(shell: Shell, outcome: Settled<TrendFigures>): void {
  const { $ } = shell;
  const words: TrendWords = { currency: shell.S.cur, money: shell.dailyMinorDisplay, day: shell.dailyDate };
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
    // One failure fills all three panels, each with its own sentence around the same reason.
    write($(place), outcome.ok ? markup(outcome.value) : failureMarkup(unavailable, outcome.reason));
  }
  // Must follow the loop: the button goes into the note that the failure has just written.
  if (!outcome.ok && NEEDS_A_PERSON.test(outcome.reason) && shell.hasScreen('taxcash')) {
    const review = shell.dailyButton('Review cash movements', 'go', 'taxcash');
    $('#managementPeriodSummary .note')?.insertAdjacentHTML('beforeend', review.markup);
  }
  globalThis.ZarlenBusinessAccess?.apply();
}

const failureMarkup = (message: string, reason: string) =>
  html`<div class="note" role="alert"><p>${inMarkup([message, { reason: say(reason) }])}</p></div>`;

async function exportSummary(shell: Shell, latest: () => TrendFigures | undefined): Promise<void> {
  const { S, platform, toast } = shell;
  const figures = latest();
  // Nothing is read for an export; without drawn figures it ends here.
  if (!figures) {
    toast('Summary unavailable; refresh the report');
    return;
  }
  const { from, to } = figures.range;
  const currency = S.cur;
  // Taken before the first wait, together with the days and the currency, so that each later check
  // compares with the moment of the click.
  const lease = documentLease(platform.page);
  // The same days may have been drawn anew meanwhile.
  const isCurrent = () => {
    // The days are compared by value, because each read brings a new object.
    const range = latest()?.range;
    return lease() && range?.from === from && range.to === to && S.cur === currency && shell.dashboardShown();
  };
  try {
    await issueDocument({
      as: 'file',
      authorize: (actions) => shell.authorizeShellReport('management', actions, isCurrent),
      prepare() {
        // These extra cells are the same in every row, with their names at the end of the heading.
        const more = costsWaitCells();
        const rows = fileRows(latest() ?? figures, S.cur, shell.majorOf);
        return shell.toCSV(
          [...FILE_COLUMNS, ...Object.keys(more)],
          rows.map((row) => [...row, ...Object.values(more)]),
        );
      },
      issue: (content) => shell.saveFile(`Management_summary_${from}_${to}.csv`, content, 'text/csv;charset=utf-8'),
    });
  } catch (error) {
    // Once the days, the currency or the page has changed, that is the reason given, whatever the
    // error said.
    const reason = isCurrent() ? reasonOf(error) : 'The selected book or report changed';
    toast(['Summary export unavailable: {reason}', { reason: say(reason) }]);
  }
}

/**
 * Must keep the order in which `fileRows` fills its cells.
 */
const FILE_COLUMNS = ['From', 'To', 'Currency', 'Metric', 'Amount', 'PreviousFrom', 'PreviousTo', 'PreviousAmount'];

function fileRows(figures: TrendFigures, currency: string, majorOf: Shell['majorOf']): string[][] {
  const { range, before, opening, closing, incoming, outgoing } = figures;
  // Cash rows have nothing to compare with and get three empty cells, so that each row has eight
  // and the extra columns stay in line.
  const row = (metric: string, minor: bigint, ...compared: string[]) => [
    range.from,
    range.to,
    currency,
    metric,
    majorOf(minor),
    ...(compared.length > 0 ? compared : ['', '', '']),
  ];
  return [
    ...summaryMetrics(figures).map(({ label, now, before: earlier }) =>
      row(label, now, before.from, before.to, majorOf(earlier)),
    ),
    row('Cash / bank opening', opening),
    row('Money in', incoming),
    row('Money out', outgoing),
    row('Cash / bank closing', closing),
  ];
}
