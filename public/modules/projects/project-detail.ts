/*
 * Reads one project and shows it in a dialog, with tables of its work and the actions open to this
 * person. Permissions, the project's state and the connection decide a list of offers, from which
 * both the buttons and their handlers are taken. The handlers pass a shared ProjectChange to the
 * forms of the other modules. Once a change is saved, the caller is refreshed and the project is
 * read and shown again, so the next change starts from fresh data.
 */
import { actionButton, rowAction, rowActions } from '../../components/actions.ts';
import type { Identified } from '../../components/draw-rows.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { type Column, recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, isOffline, safeHtml } from '../../core.ts';
import { billProject } from './bill-project.ts';
import {
  addTask,
  changeTask,
  endProject,
  linkExpense,
  logTime,
  type ProjectChange,
  reviewTime,
} from './project-changes.ts';
import {
  modeWord,
  type Project,
  rateOf,
  readProject,
  stateBadge,
  type Task,
  type TaskStatus,
  type TimeEntry,
  type TimeStatus,
} from './rows.ts';

/** Shows a project with its work and what the books say of it, and what the person may do with it now. */
export async function projectDetail(page: Page, id: string, may: Permits, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  // The id is encoded because it becomes a segment of the path. readProject checks the answer
  // before anything is drawn from it.
  const project = readProject(await dialog.get(`/projects/${encodeURIComponent(id)}`));
  // None of it can wait for the connection.
  const isOpen = project.status === 'active' && !isOffline();
  // Decided once, at opening. It governs the offers below and whether the tables carry row
  // actions.
  const manages = isOpen && may('project.manage');
  // Each name links a button with its handler. The handlers use change, which is declared at the
  // end of the function; that works because they run only when pressed, by which time it is set.
  const offers: readonly Offer[] = [
    [manages, 'task', 'Add project task', () => addTask(change, may)],
    [isOpen && may('time.log') && project.tasks.some(isThere), 'time', 'Log project time', () => logTime(change)],
    [manages && may('expense.view'), 'expense', 'Link project expense', () => linkExpense(change)],
    [manages && may('invoice.create'), 'bill', 'Review project invoice', () => billProject(change)],
    [manages, 'closed', 'Close project', () => endProject(change, 'closed')],
    [manages, 'cancelled', 'Cancel project', () => endProject(change, 'cancelled')],
  ];
  // Buttons and actions both come from this filtered list, so an offer that is refused has
  // neither.
  const offered = offers.filter(([isOffered]) => isOffered);
  /** Markup of the buttons among these that the person may press. */
  const buttons = (...names: readonly string[]) =>
    offered
      .filter(([, name]) => names.includes(name))
      .map(([, name, label]) => actionButton(name, label, { isMain: name === 'bill' }))
      .join('');
  // Takes the state first and the row's id later, which makes one handler for each row action. An
  // id that is not among the tasks does nothing.
  const moveTask = (status: TaskStatus) => (taskId: string) => {
    const task = project.tasks.find((one) => one.id === taskId);
    return task && changeTask(change, task, status);
  };
  // Works as moveTask does, but on time entries. The pressed state is only a suggestion, since
  // reviewTime prefers a decision that is still held.
  const review = (status: TimeStatus) => (timeId: string) => {
    const entry = project.time.find((one) => one.id === timeId);
    return entry && reviewTime(change, entry, status);
  };

  // The view needs the actions, and the actions need saved, which is made from the view's closing.
  // The late declaration of change breaks this circle.
  const { closing } = openRecordView(dialog, {
    title: ['{name}', { name: project.title }],
    state: stateBadge(project.status),
    draw: (body) => drawProject(body, project, { manages, buttons }),
    buttons: buttons('bill', 'closed', 'cancelled'),
    actions: {
      ...Object.fromEntries(offered.map(([, name, , open]) => [name, open])),
      start: moveTask('in_progress'),
      complete: moveTask('done'),
      cancel: moveTask('cancelled'),
      approve: review('approved'),
      reject: review('rejected'),
    },
  });
  // Runs the caller's refresh and this function again side by side. The second reading brings the
  // version that is then current, which the next form sends as expected_version.
  const saved = closing(() => Promise.all([changed(), projectDetail(page, id, may, changed)]));
  const change: ProjectChange = { page, project, saved };
}

/**
 * Time can be logged as long as one task is not cancelled, the same rule by which logTime fills
 * its list.
 */
const isThere = ({ status }: Task) => status !== 'cancelled';

type Offer = readonly [isOffered: boolean, name: string, label: string, open: () => unknown];

/**
 * What drawing needs to know of the permissions, without seeing the offers themselves.
 */
interface Offered {
  readonly manages: boolean;
  /**
   * Gives an empty string if none of the names is offered, and drawPart then leaves out the row of
   * buttons.
   */
  buttons(...names: readonly string[]): string;
}

/**
 * Builds the body from top to bottom: facts, results, then one part after another. Only the first
 * step replaces the content; the parts are appended, so their order here is their order on the
 * screen.
 */
function drawProject(body: HTMLElement, project: Project, { manages, buttons }: Offered): void {
  const { currency, totals, tasks, billings, expenses } = project;
  // Binds the project's currency once, so that every amount in this body is shown in the same one.
  const money = (minor: string) => minorMoney(minor, currency);
  const facts = factList([
    ['Customer', project.customer_name],
    ['Billing terms', inMarkup(modeWord(project.billing_mode))],
    [project.billing_mode === 'time' ? 'Hourly rate' : 'Fixed fee', rateOf(project)],
  ]);
  // Totals are optional in the answer. Without them the results are left out here, and the parts
  // for documents further down.
  const results = totals ? resultsMarkup(totals, money) : '';
  body.innerHTML = html`${safeHtml(facts)}${safeHtml(results)}`;

  // The charge is formatted beforehand, because the table's columns are shared by all projects and
  // know no currency.
  const time = project.time.map((entry) => ({ ...entry, charge: money(entry.charge_minor) }));
  // The sale's id becomes the row's id, from which the link to the sale is built. Invoices and
  // expenses thus take the same shape and share one kind of table.
  const invoices = billings.map(({ sale_id: id, invoice_no: number, total_minor, status }) => ({
    id,
    number,
    status,
    amount: money(total_minor),
  }));
  const costs = expenses.map(({ expense_id: id, expense_no: number, amount_minor, status }) => ({
    id,
    number,
    status,
    amount: money(amount_minor),
  }));
  drawPart(body, 'Tasks', manages ? MANAGED_TASKS : TASKS, tasks, 'No project tasks.', buttons('task'));
  drawPart(body, 'Time entries', manages ? MANAGED_TIME : TIME, time, 'No project time entries.', buttons('time'));
  // Ends the drawing for somebody without totals, so no empty table suggests that nothing was
  // invoiced. The button for linking an expense belongs to the last part and goes with it.
  if (!totals) return;
  drawPart(body, 'Invoices', INVOICES, invoices, 'Nothing invoiced yet.');
  drawPart(body, 'Linked expenses', EXPENSES, costs, 'No linked expenses.', buttons('expense'));
}

/**
 * Shows the three figures as they were received; the margin is not computed from the other two.
 */
function resultsMarkup(totals: NonNullable<Project['totals']>, money: (minor: string) => string): string {
  const results = factList([
    ['Service revenue', money(totals.revenue_minor)],
    ['Linked expenses', money(totals.expense_minor)],
    ['Margin on linked documents', money(totals.margin_minor)],
  ]);
  return html`<h3>${inMarkup('Linked work in the books')}</h3>
    ${safeHtml(results)}
    <p class="muted">${inMarkup('Excludes unlinked costs, payroll and work in progress.')}</p>`;
}

/** The records of a kind, and the button that adds one. */
function drawPart<Row extends Identified>(
  body: HTMLElement,
  title: string,
  table: ReturnType<typeof recordTable<Row>>,
  rows: readonly Row[],
  none: string,
  button = '',
): void {
  body.insertAdjacentHTML('beforeend', html`<h3>${inMarkup(title)}</h3>`);
  // An empty list gets a sentence in place of a table. The button below it is added either way, so
  // the first record can be created.
  if (rows.length > 0) table.draw(body, { rows });
  else body.insertAdjacentHTML('beforeend', html`<p class="muted">${inMarkup(none)}</p>`);
  if (button) body.insertAdjacentHTML('beforeend', html`<div class="row-actions">${safeHtml(button)}</div>`);
}

/**
 * Shared by both task tables, so a new column appears with and without the actions.
 */
const TASK_COLUMNS: readonly Column<Task>[] = [
  { title: 'Task', cell: ({ title }) => title },
  { title: 'Assigned staff or login', cell: ({ staff_name }) => staff_name || inMarkup('Unassigned') },
  { title: 'Status', cell: ({ status }) => stateBadge(status) },
];
const TASKS = recordTable('Tasks', TASK_COLUMNS);
const MANAGED_TASKS = recordTable('Tasks', [
  ...TASK_COLUMNS,
  {
    title: 'Actions',
    // A task to do offers start, complete and cancel, one in progress the last two. Done and
    // cancelled tasks offer nothing. The names must match the keys under actions in projectDetail.
    cell: ({ status }) =>
      status === 'todo' || status === 'in_progress'
        ? rowActions(
            status === 'todo' ? rowAction('start', 'Start task') : '',
            rowAction('complete', 'Complete task'),
            rowAction('cancel', 'Cancel task'),
          )
        : '',
  },
]);

type ShownTime = TimeEntry & { readonly charge: string };

/**
 * Expects rows that drawProject has already given a formatted charge.
 */
const TIME_COLUMNS: readonly Column<ShownTime>[] = [
  {
    title: 'Work date',
    cell: ({ work_date }) => dateMarkup(work_date),
    below: { title: 'Work notes', cell: ({ notes }) => notes },
  },
  { title: 'Entered by', cell: ({ logged_by }) => logged_by },
  { title: 'Minutes', cell: ({ minutes }) => String(minutes), isFigure: true },
  { title: 'Charge', cell: ({ charge }) => charge, isFigure: true },
  {
    title: 'Status',
    // The word 'Billed' comes from the entry's billing_id, not from its state, which stays
    // 'approved' or whatever it is.
    cell: ({ status, billing_id }) =>
      safeHtml(html`${stateBadge(status)} ${safeHtml(billing_id && html`${inMarkup('Billed')}`)}`),
  },
];
const TIME = recordTable('Time entries', TIME_COLUMNS);
const MANAGED_TIME = recordTable('Time entries', [
  ...TIME_COLUMNS,
  {
    title: 'Actions',
    // Only a pending entry can be decided; afterwards the cell is empty.
    cell: ({ status }) =>
      status === 'pending' ? rowActions(rowAction('approve', 'Approve time'), rowAction('reject', 'Reject time')) : '',
  },
]);

interface Linked {
  readonly id: string;
  readonly number: string;
  readonly amount: string;
  readonly status: string;
}

/**
 * A status of 'void' reads as 'Reversed' and any other as 'Posted'. By default the number is plain
 * text; the invoices pass a function that makes it a link.
 */
const documentsTable = (title: string, numberOf: (row: Linked) => string | TrustedMarkup = ({ number }) => number) =>
  recordTable<Linked>(title, [
    { title: 'Number', cell: numberOf, isCode: true },
    { title: 'Amount', cell: ({ amount }) => amount, isFigure: true },
    { title: 'Status', cell: ({ status }) => inMarkup(status === 'void' ? 'Reversed' : 'Posted') },
  ]);
/** There it is printed and sent. */
const INVOICES = documentsTable('Invoices', ({ id, number }) =>
  safeHtml(html`<a href="#/sales?id=${encodeURIComponent(id)}">${number}</a>`),
);
const EXPENSES = documentsTable('Linked expenses');
