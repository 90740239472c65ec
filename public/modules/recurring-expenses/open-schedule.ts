/*
 * Shows one recurring expense with its past runs and opens the form for what comes next: posting
 * the due expense or changing the status. openSchedule reads the schedule once and passes it to
 * postDue or changeStatus, which send its revision along. Each form has a key built from the
 * schedule's id, under which an unfinished request can be found again. The caller's changed
 * callback is wrapped by the view's closing before it reaches a form, and runs after a successful
 * save.
 */
import { actionButton } from '../../components/actions.ts';
import { heldBody, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { scheduleBadge, scheduleWord } from '../../components/schedule-state.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { fmt, html, isOffline, safeHtml } from '../../core.ts';
import { fieldsOf, isText } from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { accountNameMarkup } from '../../services/ledger/account-name.ts';
import { settlementOf } from '../expenses/expense-kinds.ts';
import {
  type ExpenseSchedule,
  isDue,
  readExpenseSchedule,
  type ScheduleDetail,
  type ScheduleRun,
  type ScheduleStatus,
} from './schedule-row.ts';

const UNCONFIRMED = 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.';

/** Where a schedule can go from its status, and what the button says. */
const STEPS: Readonly<Partial<Record<ScheduleStatus, readonly (readonly [ScheduleStatus, string])[]>>> = {
  active: [
    ['paused', 'Pause'],
    ['cancelled', 'Cancel schedule'],
  ],
  paused: [
    ['active', 'Resume'],
    ['cancelled', 'Cancel schedule'],
  ],
};

/** Shows a schedule, what was posted of it, and what the person may do with it now. */
export async function openSchedule(page: Page, id: string, may: Permits, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const schedule = readExpenseSchedule(await dialog.get(`/expense-schedules/${encodeURIComponent(id)}`));
  const { title, status, runs } = schedule;
  // Checked once, when the view opens. Losing or regaining the connection later doesn't change the
  // buttons.
  const mayChange = may('expense.create') && !isOffline();
  // Cancelled and completed schedules have no entry in STEPS, so they get no status buttons.
  const steps = mayChange ? (STEPS[status] ?? []) : [];

  const { closing } = openRecordView(dialog, {
    title: ['{name}', { name: title }],
    state: scheduleBadge(status),
    draw(body) {
      // Replaces the whole body, so it has to come before the parts that are appended.
      body.innerHTML = factsMarkup(schedule) + html`<h3>${inMarkup('The last 20 times')}</h3>`;
      // The table's row type asks for an id, which a run doesn't have under that name, so the
      // expense's id stands in.
      if (runs.length > 0) RUNS.draw(body, { rows: runs.map((run) => ({ ...run, id: run.expense_id })) });
      else body.insertAdjacentHTML('beforeend', html`<p>${inMarkup('No occurrences posted.')}</p>`);
      body.insertAdjacentHTML(
        'beforeend',
        html`<a class="btn" href="#/expenses">${inMarkup('Open expense history')}</a>`,
      );
    },
    buttons: [
      mayChange && isDue(schedule) ? actionButton('run', 'Review due expense', { isMain: true }) : '',
      ...steps.map(([target, label]) => actionButton(target, label)),
    ].join(''),
    actions: {
      // This handler is registered even when nothing is due; what keeps it out of reach then is
      // that its button isn't drawn.
      run: () => postDue(page, schedule, closing(changed)),
      ...Object.fromEntries(
        steps.map(([target]) => [target, () => changeStatus(page, schedule, target, closing(changed))]),
      ),
    },
  });
}

/**
 * The rows for the paying account and the supplier depend on their names, not their ids, so each
 * is left out when the answer carries no name for it.
 */
const factsMarkup = ({ currency, terms, ...schedule }: ScheduleDetail): string => {
  const { account_name: account, source_name: source, party_name: party } = schedule;
  const facts = factList([
    ['Frequency', inMarkup(schedule.frequency)],
    ['Next date', dateMarkup(schedule.next_run_date)],
    ['End date', schedule.end_date ? dateMarkup(schedule.end_date) : inMarkup('No end date')],
    ['Amount without tax', fmt.money(terms.amount, currency)],
    ['Tax amount', `${fmt.money(terms.tax_amount, currency)} (${terms.tax_code})`],
    ['Expense account', accountMarkup(terms.account_code, account)],
    ['Settlement', inMarkup(settlementOf(terms.payment_method))],
    ...(source ? [['Paid from', source] as const] : []),
    ...(party ? [['Supplier', party] as const] : []),
    ['Description', terms.notes],
  ]);
  return html`${safeHtml(facts)}`;
};

/**
 * The code comes first, and the name follows after a dot when there is one.
 */
const accountMarkup = (code: string, name: string | null | undefined) =>
  safeHtml(html`${ownText(code)} ${safeHtml(name && html`· ${accountNameMarkup(code, name)}`)}`);

/**
 * Defined once and drawn with the rows of whichever schedule is open. A run without a number shows
 * its expense id, and any status other than "void", including a missing one, reads as Posted.
 */
const RUNS = recordTable<ScheduleRun & { readonly id: string }>('The last 20 times', [
  { title: 'Date', cell: ({ scheduled_for: day }) => dateMarkup(day) },
  { title: 'Expense', cell: ({ expense_no, expense_id }) => expense_no ?? expense_id, isCode: true },
  { title: 'Status', cell: ({ status }) => inMarkup(status === 'void' ? 'Reversed' : 'Posted') },
]);

/**
 * Shared by the text above the button and the summary of the request, so the two can't word the
 * terms differently.
 */
const termsPhrase = ({ currency, terms }: ExpenseSchedule): Phrase => [
  '{net} net + {tax} tax ({code}) · {settlement} · account {account}',
  {
    net: fmt.money(terms.amount, currency),
    tax: fmt.money(terms.tax_amount, currency),
    code: terms.tax_code,
    settlement: say(settlementOf(terms.payment_method)),
    account: terms.account_code,
  },
];

/** What a form of a schedule shows above its button. */
const aboutMarkup = (schedule: ExpenseSchedule, day = schedule.next_run_date): string =>
  html`<p><b>${ownText(schedule.title)}</b> · ${dateMarkup(day)}</p>
    <p>${inMarkup(termsPhrase(schedule))}</p>${safeHtml(html`<p>${ownText(schedule.terms.notes)}</p>`)}`;

/**
 * Posts the occurrence that is due. The request names the day through scheduled_for and the state
 * through the revision, so it refers to one occurrence of the schedule as it was read.
 */
function postDue(page: Page, schedule: ScheduleDetail, changed: () => unknown): Promise<void> {
  // The due day and the posting day can differ. If posting_date is undefined, the due day serves
  // for both.
  const { id, title, revision, next_run_date: day, posting_date: date = day } = schedule;
  // The key leaves the day out on purpose of lookup: after an unconfirmed attempt next_run_date
  // may have moved on, and a key with the day in it would no longer find the held request. The day
  // is read from the held body instead.
  const key = `expense-schedule:${id}:run:`;
  return reviewedOperationForm(page.dialog(), {
    title: 'Save this expense',
    key,
    path: `/expense-schedules/${id}/run`,
    // What was sent before may be posted by now, and then another day is next.
    terms: aboutMarkup(schedule, heldBody<{ scheduled_for: string }>(key)?.scheduled_for),
    body: () => ({ expected_revision: revision, scheduled_for: day }),
    // The day described comes from the request, which may be a held one for an earlier day. The
    // posting date belongs to the day just read, so the note about a later date appears when both
    // days match and the dates differ. Held for one day while the schedule now stands at the next,
    // it is left out.
    describe: ({ scheduled_for: due }) => [
      `${title} · ${fmt.date(due)}`,
      termsPhrase(schedule),
      ...(due === day && date !== day ? [[SAVED_LATER, { date: fmt.date(date) }] as const] : []),
      'This saves the expense that is due now. Zarlen sends no money itself.',
    ],
    // The answer must contain a document id for the expense and name this schedule. Otherwise it
    // isn't taken as proof of saving.
    accepts(answer) {
      const { expense_id, schedule_id } = fieldsOf(answer);
      return isDocumentId(expense_id) && schedule_id === id;
    },
    unconfirmed: UNCONFIRMED,
    // The message needs a number to show, but the callback runs with or without one.
    saved(answer) {
      const { expense_no: number } = fieldsOf(answer);
      if (isText(number)) page.toast(['Expense saved: {number}', { number }]);
      return changed();
    },
  });
}

/**
 * Declared below postDue, which works because it is read when the form describes a request, after
 * the module has loaded.
 */
const SAVED_LATER =
  'The books of that day are closed, so it is saved on {date}. If it is entered already, pause and resume the schedule instead: that leaves it out.';

/**
 * Moves the schedule to another status. The target is part of the key, so an unconfirmed pause and
 * an unconfirmed cancellation are held apart.
 */
function changeStatus(
  page: Page,
  schedule: ExpenseSchedule,
  status: ScheduleStatus,
  changed: () => unknown,
): Promise<void> {
  const { id, title, revision } = schedule;
  return reviewedOperationForm(page.dialog(), {
    title: 'Change expense schedule',
    key: `expense-schedule:${id}:status:${status}`,
    path: `/expense-schedules/${id}/status`,
    terms: aboutMarkup(schedule),
    danger: status === 'cancelled',
    // The target status is fixed when the form opens, so the person confirms it and types nothing.
    body: () => ({ expected_revision: revision, status }),
    // The line about dates left out appears just for resuming, since it is then that the pause has
    // dates behind it.
    describe: () => [
      `${title} · ${say(scheduleWord(status))}`,
      'What was saved before stays.',
      ...(status === 'active' ? ['Dates during the pause, and those in closed periods, are left out.'] : []),
    ],
    accepts: (answer) => fieldsOf(answer).id === id,
    unconfirmed: UNCONFIRMED,
    saved: changed,
  });
}
