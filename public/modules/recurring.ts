/*
 * Shows the schedules of entries that repeat, and lets a person run, pause, resume or delete one.
 * The register reads the rows through readList, the table draws them, and the two figures above
 * are filled from the same rows. Row actions go through change, which sends the request, shows a
 * toast and then reads the list again. The page keeps one piece of state of its own: the run dates
 * that were sent without a clear answer, so that a second press of Run Now asks for the same date.
 */
import { actionButton, rowAction, rowActions, serveActions } from '../components/actions.ts';
import { keyFigure } from '../components/key-figures.ts';
import { minorMoney } from '../components/operations/amounts.ts';
import { definePage, type Page } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { type Listed, openRegister, type Register } from '../components/register.ts';
import { scheduleBadge } from '../components/schedule-state.ts';
import { badge } from '../core/badge.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText, type Phrase, say, tell } from '../core/phrases.ts';
import { sumsLine } from '../core/sums-line.ts';
import { fmt, html, safeHtml } from '../core.ts';
import { accountNameMarkup } from '../services/ledger/account-name.ts';
import { confirmReviewedAction } from '../services/owned-confirmation.ts';
import {
  readSchedules,
  recurringCommitments,
  recurringPostingResult,
  type Schedule,
} from '../services/recurring-values.ts';
import { renderReportFailure } from '../services/report-state.ts';
import { definiteRefusal } from '../shared/api-error.ts';
import { listen } from '../shared/events.ts';
import { pageMoney } from '../shared/money.ts';
import { turns } from '../shared/turns.ts';
import { newSchedule } from './recurring/schedule-form.ts';

/** Entries that the server posts again and again: rent, subscriptions, the instalments of a loan. */
export const recurringPage = definePage(async (page) => {
  const { root } = page;
  root.innerHTML = pageMarkup();
  /** The runs that may be posted, by their schedules. Whoever tries again means the same one, and not the next month's. */
  const unanswered = new Map<string, string>();
  const schedules: Register = openRegister<Listed<Schedule>>(page, part(root, '[data-list]'), {
    read: () => readList(page),
    draw: table.draw,
    empty: () => ({
      icon: 'refresh',
      title: 'No recurring invoice schedules',
      hint: 'Set up automated monthly rent, subscriptions, or repeat invoices',
    }),
    failure(host, error, retry) {
      tell(part(root, '[data-commitment]'), 'Unavailable');
      renderReportFailure(host, error, retry);
    },
    about(list) {
      // Without a list the optional chain ends in undefined, which is shown as a dash. A list with
      // no active schedule gives 0 and is shown as 0, so "not known" and "none" stay apart.
      const active = list?.rows.filter(({ status }) => status === 'active').length;
      part(root, '[data-active]').textContent = active === undefined ? '—' : fmt.num(active);
      tell(part(root, '[data-commitment]'), list ? commitmentOf(list.rows) : '—');
    },
    actions: {
      // Posts the due run at once. Say the row shows 1 March and the answer is lost after sending:
      // the map keeps 1 March. Even if the list shows 1 April by then, the next press asks about 1
      // March and sends it again, so the same run is named twice and no later one is started.
      async run({ id, next_run_date: next }) {
        const run_date = unanswered.get(id) ?? next;
        const message: Phrase = [RUN_NOW, { date: fmt.date(run_date) }];
        const question = { title: 'Post this entry today?', message, confirmText: 'Run Now' };
        if (!(await confirmReviewedAction(page.active, question))) return;
        await change('Recurring journal entry posted', async () => {
          // Noted before sending, because a request that ends without an answer leaves no later
          // chance. A good answer clears the date, and so does a definite refusal; after another
          // failure it stays. The error is thrown on either way, so change tells of no success.
          unanswered.set(id, run_date);
          try {
            recurringPostingResult(await page.post(`/recurring/run-now/${encodeURIComponent(id)}`, { run_date }));
            unanswered.delete(id);
          } catch (error) {
            if (definiteRefusal(error)) unanswered.delete(id);
            throw error;
          }
        });
      },
      toggle: ({ id, status: before }) =>
        change('Schedule status updated', () => {
          const status = before === 'active' ? 'paused' : 'active';
          return page.post(`/recurring/${encodeURIComponent(id)}/toggle`, { status });
        }),
      async delete({ id }) {
        if (!(await confirmReviewedAction(page.active, DELETION))) return;
        await change('Recurring schedule deleted', () => page.del(`/recurring/${encodeURIComponent(id)}`));
      },
    },
  });

  const inTurn = turns();
  /** What is done before the new list comes names what was seen, and so does nothing twice. */
  async function change(done: string, send: () => Promise<unknown>): Promise<void> {
    // If sending fails, this await throws and neither the toast nor the reload happens. The reload
    // comes last because the new rows carry the dates and states from which the next action
    // starts.
    await inTurn(send);
    page.toast(done);
    await schedules.reload();
  }

  serveActions(page, root, { new: () => newSchedule(page, schedules.reload) });
  await schedules.load();
});

/** A second press would post the next month's rent. */
const RUN_NOW = 'It is the one that is due on {date}. It is not posted again then.';

const DELETION = {
  title: 'Delete this recurring schedule?',
  message: 'It isn’t written down by itself any more.',
  confirmText: 'Delete',
  danger: true,
};

async function readList(page: Page): Promise<Listed<Schedule>> {
  let isCopy = false;
  // Listening starts before the request, because the event that marks a stored copy comes while
  // the answer is being fetched. Attached later, it would be missed and old postings would be
  // announced as new. The finally takes the listener off after a failure too, or one would be left
  // behind.
  const stop = listen(window, 'zarlen:offline-copy', () => {
    isCopy = true;
  });
  try {
    const { rows, executed } = readSchedules(await page.get('/recurring'));
    // An old answer tells of what was posted long ago.
    if (executed > 0 && !isCopy) {
      page.toast(
        executed === 1
          ? 'An entry that was due is written down'
          : ['{count} entries that were due are written down', { count: executed }],
      );
    }
    // One that can't be added up would make the total wrong.
    commitmentOf(rows);
    return { rows };
  } finally {
    stop();
  }
}

/**
 * Gives one sum for each currency and converts nothing: rows in dollars and euros give two sums in
 * one text. With no sums the joined text is empty and the phrase takes its place. readList drops
 * the result and calls it for its error alone, which makes the reading fail before the rows are
 * drawn.
 */
function commitmentOf(rows: readonly Schedule[]): string {
  const totals = [...recurringCommitments(rows, pageMoney())].map(([code, minor]) => minorMoney(minor, code));
  return totals.join(' · ') || 'Nothing comes again yet';
}

/**
 * A schedule without a numeric limit never completes. With a limit of 12 it is still open at 11
 * runs and complete at 12, and a count above the limit is complete too.
 */
const isCompleted = ({ max_runs, run_count }: Schedule) => typeof max_runs === 'number' && run_count >= max_runs;

const accountCell = (code: unknown, name: unknown, id: string) =>
  name
    ? safeHtml(
        html`<small class="muted" data-no-i18n>${String(code ?? '')}</small> ${accountNameMarkup(String(code), String(name))}`,
      )
    : inMarkup(['Account #{id}', { id }]);

const table = recordTable<Schedule>('Recurring journal entries', [
  {
    title: 'Schedule Title',
    cell({ title, memo }) {
      const note = memo && html`<div class="cell-below">${ownText(memo)}</div>`;
      return safeHtml(html`<b>${ownText(title)}</b>${safeHtml(note || '')}`);
    },
    below: {
      title: 'Frequency',
      cell({ frequency, max_runs: limit, run_count: count }) {
        const runs = limit && html` · ${inMarkup(['{count} / {limit} occurrences', { count, limit }])}`;
        return safeHtml(html`${badge(frequency, 'info')}${safeHtml(runs || '')}`);
      },
    },
  },
  { title: 'Amount', cell: ({ amount, currency }) => fmt.money(amount, currency), isFigure: true },
  {
    title: 'Debit Account',
    cell: ({ debit_code, debit_name, debit_account_id }) => accountCell(debit_code, debit_name, debit_account_id),
    isExtra: true,
  },
  {
    title: 'Credit Account',
    cell: ({ credit_code, credit_name, credit_account_id }) => accountCell(credit_code, credit_name, credit_account_id),
    isExtra: true,
  },
  {
    title: 'Next Run Date',
    // A completed schedule has no next run, even if a date is still stored, so the dash is decided
    // before the date and the problem are looked at.
    cell(schedule) {
      const { next_run_date: day, problem } = schedule;
      if (isCompleted(schedule)) return '—';
      const reason =
        problem && html`<div class="cell-below">${inMarkup(['Not posted: {reason}', { reason: say(problem) }])}</div>`;
      return safeHtml(html`<b>${dateMarkup(day)}</b>${safeHtml(reason || '')}`);
    },
    below: { title: 'Last Run Date', cell: ({ last_run_date: day }) => (day ? dateMarkup(day) : '—') },
  },
  {
    title: 'Status',
    cell: (schedule) => scheduleBadge(isCompleted(schedule) ? 'completed' : schedule.status),
  },
  {
    title: 'Actions',
    isCode: true,
    cell(schedule) {
      // Run Now needs an active schedule with runs left. Pausing and resuming are off once the
      // runs are used up, while deleting stays possible in every state.
      const isActive = schedule.status === 'active';
      const isOver = isCompleted(schedule);
      return rowActions(
        rowAction('run', 'Run Now', { isOff: !isActive || isOver, posts: '/recurring' }),
        rowAction('toggle', '', {
          icon: isActive ? 'x' : 'check',
          hint: isActive ? 'Pause' : 'Activate',
          isOff: isOver,
          posts: '/recurring',
        }),
        rowAction('delete', '', { icon: 'trash', hint: 'Delete Schedule', posts: '/recurring' }),
      );
    },
  },
]);

function pageMarkup(): string {
  const head = pageHead({
    title: 'Recurring journal entries',
    about: 'Entries that come again, such as rent. Each is written down by itself on its day.',
    buttons: actionButton('new', 'New Recurring Schedule', { icon: 'plus', isMain: true, posts: '/recurring' }),
  });
  return html`${safeHtml(head)}
    ${sumsLine(
      [
        keyFigure('Active Schedules', '—', { found: safeHtml('data-active'), detail: 'Automated recurring posts' }),
        keyFigure('Monthly Commitment', '—', {
          found: safeHtml('data-commitment'),
          detail: 'Total estimated recurring expense',
        }),
      ],
      html`<p class="muted">${inMarkup('Overdue schedules are evaluated automatically when accessing the app and posted to double-entry general journal.')}</p>`,
    )}
    <section class="card" data-list></section>`;
}
