/*
 * Lists the repeating expenses as cards and opens one of them, or the form for a new one. The list
 * is read page by page, and both dialogs get schedules.reload, so that what they change can show
 * in the list. The rights are read once and handed on to them.
 */
import { actionButton, rowAction, serveActions } from '../components/actions.ts';
import { definePage } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { readPermissions } from '../components/permissions.ts';
import { recordCards } from '../components/record-cards.ts';
import { openRegister, type Register, readListPage, unavailable } from '../components/register.ts';
import { scheduleBadge } from '../components/schedule-state.ts';
import { badge } from '../core/badge.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { part } from '../core/part.ts';
import { inMarkup } from '../core/phrases.ts';
import { fmt, html, isOffline, safeHtml } from '../core.ts';
import { newSchedule } from './recurring-expenses/new-schedule.ts';
import { openSchedule } from './recurring-expenses/open-schedule.ts';
import { type ExpenseSchedule, isDue, readExpenseSchedules } from './recurring-expenses/schedule-row.ts';

/** Rent, utilities and whatever else is spent again and again. Each time is looked through before it is posted. */
export const recurringExpensesPage = definePage(async (page) => {
  const { root } = page;
  // The rights must be known before the heading is built, since they and the connection at that
  // moment decide whether the new button is on. A page opened offline therefore keeps it off until
  // it is opened again.
  const may = await readPermissions(page);
  const head = pageHead({
    title: 'Recurring expenses',
    about: 'Expenses that come again, such as rent. Each is saved when you confirm it',
    buttons:
      actionButton('new', 'New recurring expense', {
        icon: 'plus',
        isMain: true,
        isOff: isOffline() || !may('expense.create', 'account.manage'),
      }) + actionButton('refresh', 'Refresh', { icon: 'refresh' }),
  });
  root.innerHTML = html`${safeHtml(head)}<section data-list></section>`;

  // The open action names the register that is just being made. That works because it runs on a
  // press, when the constant has long been set.
  const schedules: Register = openRegister(page, part(root, '[data-list]'), {
    read: (number) => readListPage(page, '/expense-schedules', number, readExpenseSchedules),
    draw: CARDS.draw,
    empty: () => ({ icon: 'receipt', title: 'No expense schedules on this page.' }),
    failure: unavailable('receipt', 'The schedules can’t be shown. Open this page again.'),
    actions: { open: ({ id }) => openSchedule(page, id, may, schedules.reload) },
  });
  serveActions(page, root, { new: () => newSchedule(page, may, schedules.reload), refresh: schedules.reload });
  await schedules.load();
});

/**
 * Net and tax stand side by side and aren't added up: a net of 1,000 with a tax of 50 is shown as
 * those two amounts, not as 1,050.
 */
const CARDS = recordCards<ExpenseSchedule>((schedule) => {
  const { title, status, frequency, next_run_date: next, currency, terms, generation_count: count } = schedule;
  // A schedule that isn't due leaves false in the first line. The map turns it into undefined, so
  // the list of parts holds no false value.
  return {
    title,
    lines: [
      [scheduleBadge(status), isDue(schedule) && badge('Due now', 'warn'), inMarkup(frequency), dateMarkup(next)].map(
        (one) => one || undefined,
      ),
      [
        inMarkup([
          '{net} net + {tax} tax · {count} posted',
          { net: fmt.money(terms.amount, currency), tax: fmt.money(terms.tax_amount, currency), count },
        ]),
      ],
    ],
    buttons: rowAction('open', 'Open expense schedule', { hint: ['Open expense schedule: {name}', { name: title }] }),
  };
});
