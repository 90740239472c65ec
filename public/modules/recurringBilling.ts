/*
 * Lists repeating invoices or bills, one kind at a time, and opens a schedule or the form for a
 * new one. The filters hold the kind and the status; chosen turns them into the names, path and
 * rights of that kind, and reading, drawing and opening all ask it. A changed filter loads the
 * list again, and each reading also settles whether a new schedule can be made.
 */
import { actionButton, rowAction, serveActions } from '../components/actions.ts';
import { filterBar, filterChoice, watchFilters } from '../components/filters.ts';
import { definePage, fromServer } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { readPermissions } from '../components/permissions.ts';
import { recordCards } from '../components/record-cards.ts';
import { type Listed, openRegister, type Register, readListPage, unavailable } from '../components/register.ts';
import { scheduleBadge } from '../components/schedule-state.ts';
import { badge } from '../core/badge.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { part } from '../core/part.ts';
import { inMarkup, tell } from '../core/phrases.ts';
import { html, isOffline, safeHtml } from '../core.ts';
import {
  isOver,
  type RecurringKind,
  type RecurringSchedule,
  recurringDay,
  recurringList,
} from '../services/recurring-billing-values.ts';
import { KINDS, type KindNames, recurrenceWord, stateOf } from './recurring-billing/kinds.ts';
import { isDue, openSchedule } from './recurring-billing/schedule.ts';
import { openScheduleForm } from './recurring-billing/schedule-form.ts';

/** Invoices and bills that come again. Here their drafts are made; posting and payment are separate. */
export const recurringBillingPage = definePage(async (page) => {
  const { root } = page;
  const may = await readPermissions(page);
  // The filter offers just these kinds, and chosen falls back to the first of them. The cast to
  // KindNames there holds because an empty list has already been refused.
  const kinds = KINDS.filter(({ view }) => may(view));
  if (kinds.length === 0) throw new Error('Your role cannot view recurring billing.');
  root.innerHTML = pageMarkup(kinds);

  // Asked once on opening. A page that was opened offline keeps writing off until it is opened
  // again, even if the connection returns.
  const wasOffline = isOffline();
  const chosen = (): KindNames => kinds.find(({ kind }) => kind === filters().kind) ?? (kinds[0] as KindNames);
  const mayWrite = ({ create }: KindNames) => !wasOffline && may(create);
  const schedules: Register = openRegister<Listed<RecurringSchedule>>(page, part(root, '[data-list]'), {
    // The kind is taken before the request and kept for reading the answer, so a switch of the
    // filter meanwhile can't have bills read as invoices. With the status "paused" the path ends
    // in "/reviews?status=paused".
    async read(number) {
      const { kind, path } = chosen();
      showSetup();
      const { status = '' } = filters();
      const list = `${path}/reviews${status && `?status=${status}`}`;
      return readListPage(page, list, number, (answer) => recurringList(answer, kind));
    },
    draw: (place, list) => cardsOf[chosen().kind].draw(place, list),
    empty: () => ({ icon: 'receipt', title: 'No schedules on this page.' }),
    failure: unavailable('receipt', 'Recurring schedules unavailable'),
    actions: {
      open({ id }) {
        const names = chosen();
        return openSchedule(page, names, id, { mayWrite: mayWrite(names), changed: schedules.reload });
      },
    },
  });
  // Both chosen and the register's read use this constant, so it has to be set before the first
  // load at the end.
  const filters = watchFilters(part(root, 'form'), () => schedules.load());

  // Runs with each reading, because the right to create can differ between invoices and bills. The
  // button and the help text are set from the same answer and so can't disagree.
  function showSetup(): void {
    const maySetUp = mayWrite(chosen()) && may('account.manage');
    part<HTMLButtonElement>(root, '[data-act="new"]').disabled = !maySetUp;
    tell(part(root, '[data-help]'), maySetUp ? DRAFTS_ONLY : NO_SETUP);
  }

  serveActions(page, root, {
    new: () => openScheduleForm(page, chosen(), schedules.reload),
    refresh: () => schedules.reload(),
  });
  await schedules.load();
}, fromServer);

const DRAFTS_ONLY = 'Each time you get a draft. Look at it, then save it.';
const NO_SETUP = 'Your role can’t plan these.';

/**
 * The argument names the field that holds the number to show, which is all that differs between
 * the cards of the two kinds. A schedule that is over shows no next day, as none will come.
 */
const cardsFor = (template: KindNames['template']) =>
  recordCards<RecurringSchedule>((schedule) => ({
    title: String(schedule[template]),
    lines: [
      [
        scheduleBadge(stateOf(schedule)),
        ...(isDue(schedule) ? [badge('Due now', 'warn')] : []),
        inMarkup(recurrenceWord(schedule.recurrence_type)),
        ...(isOver(schedule) ? [] : [dateMarkup(recurringDay(schedule.next_generation_date))]),
      ],
      [inMarkup(['Generated drafts: {count}', { count: schedule.generation_count }])],
    ],
    buttons: rowAction('open', 'Open schedule', {
      hint: ['Open schedule {number}', { number: String(schedule[template]) }],
    }),
  }));

const cardsOf: Readonly<Record<RecurringKind, ReturnType<typeof cardsFor>>> = {
  invoices: cardsFor('invoice_number_template'),
  bills: cardsFor('bill_number_template'),
};

function pageMarkup(kinds: readonly KindNames[]): string {
  const head = pageHead({
    title: 'Recurring billing',
    about: 'Invoices and bills that come again. Each time you get a draft to look at.',
    buttons: actionButton('new', 'New schedule', { icon: 'plus', isMain: true }),
  });
  // The empty status value stands for all of them: read then adds no status to the path.
  const filters = filterBar(
    filterChoice(
      'kind',
      'Schedule type',
      kinds.map(({ kind, label }) => [kind, label]),
    ),
    filterChoice('status', 'Schedule status', [
      ['', 'All statuses'],
      ['active', 'Active'],
      ['paused', 'Paused'],
      ['cancelled', 'Cancelled'],
    ]),
    actionButton('refresh', 'Refresh', { icon: 'refresh' }),
    html`<span class="muted" data-help></span>`,
  );
  return html`${safeHtml(head)}${safeHtml(filters)}<section data-list></section>`;
}
