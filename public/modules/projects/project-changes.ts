/*
 * Holds the forms that alter an existing project: its tasks, time, linked expenses and final
 * state. Each exported function gathers what its form needs and passes it to change, which adds
 * the project's address, its version and a key of its own before reviewedOperationForm takes over.
 * The body that a form builds is also what its describe puts into words. All of them work from the
 * ProjectChange they are given, so they rely on the project as it was read when the detail view
 * opened.
 */
import { type Choice, recordChoice } from '../../components/choices.ts';
import {
  heldBody,
  namesIn,
  type Operation,
  operationField,
  reviewedOperationForm,
} from '../../components/operations/operation-form.ts';
import type { Dialog, Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { ONWARD } from '../../core/onward.ts';
import { inMarkup, ownText, type Phrase, say } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { fieldsOf, isList, must } from '../../services/answers/answer-reading.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { unbilledTime } from './bill-project.ts';
import { type Project, stateWord, type Task, type TaskStatus, type TimeEntry, type TimeStatus } from './rows.ts';

/** A change of a project that is shown. */
export interface ProjectChange {
  readonly page: Page;
  /**
   * Supplies the id for addresses and keys, and the version for expected_version. A stale copy
   * therefore sends a stale version.
   */
  readonly project: Project;
  /** Shows it anew. */
  saved(): unknown;
}

/**
 * The fields of a request before change adds the version.
 */
type Sent = Readonly<Record<string, unknown>>;

/** Opens the form of a change. Its request names the version of the project that is shown. */
function change<Body extends Sent>(
  { project, saved }: ProjectChange,
  dialog: Dialog,
  {
    path,
    key,
    body,
    ...operation
  }: Omit<Operation<Body & { readonly expected_version: number }>, 'saved' | 'body'> & {
    /**
     * Returns only the fields of the change itself; expected_version is added by the wrapper.
     */
    body(typed: FormData, reason: string): Body;
  },
): Promise<void> {
  const { id, version } = project;
  // The order of the spread matters. The general unconfirmed text stands before it, so an
  // operation can bring its own, as endProject does. Key and path come after it, completed with
  // the project's id: 'task' for project 'p1' becomes 'task:p1'.
  return reviewedOperationForm(dialog, {
    unconfirmed: 'Project action is unconfirmed. Reconcile the original request.',
    ...operation,
    key: `${key}:${id}`,
    path: `/projects/${id}${path}`,
    // The version is taken when the form is opened, not when it is sent, so the request names the
    // state that the person was looking at.
    body: (typed, reason) => ({ expected_version: version, ...body(typed, reason) }),
    saved,
  });
}

/**
 * An absent field becomes an empty string rather than the text 'null'.
 */
const textIn = (typed: FormData, name: string) => String(typed.get(name) ?? '').trim();
const note = (text: string) => html`<p class="note">${inMarkup(text)}</p>`;

const NO_TEAM = 'Team assignments are unavailable.';

/** Adds a task, for somebody of the staff or for whoever has an account here. */
export async function addTask(changing: ProjectChange, may: Permits): Promise<void> {
  const dialog = changing.page.dialog();
  // Read before the form is built, since the same list fills the choice and later gives the name
  // for the description.
  const team = await readTeam(dialog, may);
  change(changing, dialog, {
    title: 'Add project task',
    key: 'task',
    path: '/tasks',
    fields: [
      operationField('Task title', html`<input name="title" required maxlength="200" dir="auto" autocomplete="off">`),
      recordChoice('assigned', 'Assigned staff or login', team, { none: 'Unassigned' }),
    ].join(''),
    note: note(
      'Owners can assign a login member directly. A linked staff record is reused or created so that person can log their own project time. Roles stay unchanged.',
    ),
    body(typed) {
      // A choice such as 'staff_id:s7' splits into kind 'staff_id' and id 's7', and the request
      // gets staff_id: 's7'. 'Unassigned' leaves the id empty, so neither field is sent.
      const [kind = '', id = ''] = textIn(typed, 'assigned').split(':');
      return { title: textIn(typed, 'title'), ...(id && { [kind]: id }) };
    },
    describe: ({ title, ...assigned }) => [
      [title, nameOfAssigned(team, assigned)].filter(Boolean).join(' · '),
      'Add work only. The selected team identity is saved with the task. No invoice or stock movement.',
    ],
  });
}

/**
 * The two fields that can carry an assignment. They must match the prefixes that readTeam puts
 * before its ids, or the name is no longer found.
 */
const ASSIGNED = ['staff_id', 'assigned_member_id'] as const;

function nameOfAssigned(team: readonly Choice[], sent: Sent): string {
  // Rebuilds the id of the choice from the request: staff_id 's7' is looked up as 'staff_id:s7'.
  // With neither field set the name is empty, and addTask drops it from the line.
  const kind = ASSIGNED.find((name) => sent[name]);
  return kind ? namesIn(team)(`${kind}:${sent[kind]}`) : '';
}

/** The choices begin with the name under which they are sent. A member who is on the list of staff stands there once. */
async function readTeam(dialog: Dialog, may: Permits): Promise<Choice[]> {
  // Without the permission no request is made and the list is empty, so somebody who may see only
  // staff or only logins still gets a usable choice.
  const read = async (path: string, permission: string) =>
    may(permission) ? must(isList, NO_TEAM)(await dialog.get(path)).map(fieldsOf) : [];
  const [staff, users] = await Promise.all([read('/staff', 'staff.manage'), read('/users', 'user.manage')]);
  // The active flag is accepted as true or as 1. Any other value, an absent one included, keeps
  // the login out.
  const logins = users
    .filter(({ active }) => active === true || active === 1)
    .map(({ id, full_name, email, username }) => ({
      id,
      name: [full_name, email ?? username].filter(Boolean).join(' · '),
    }));
  // The comparison is with the whole label of a login, full name and contact joined by ' · '. On a
  // match the login stays and the staff entry goes, so the task is then sent with
  // assigned_member_id.
  const others = staff.filter(({ name }) => !logins.some((login) => login.name === name));
  // The prefix keeps a staff id and a login id apart even when both are the same text, and tells
  // body which field to send.
  return [
    ...others.map(({ id, name }) => ({ id: `staff_id:${id}`, name: String(name) })),
    ...logins.map(({ id, name }) => ({ id: `assigned_member_id:${id}`, name })),
  ];
}

export function logTime(changing: ProjectChange): void {
  // Finished tasks stay open to time entries; only cancelled ones are left out. The detail view
  // offers this form only if at least one such task exists.
  const tasks = changing.project.tasks.filter(({ status }) => status !== 'cancelled');
  const options = tasks.map(({ id, title }) => html`<option value="${id}" dir="auto" data-no-i18n>${title}</option>`);
  change(changing, changing.page.dialog(), {
    title: 'Log project time',
    key: 'time',
    path: '/time',
    fields: html`<div class="grid2">
        ${safeHtml(operationField('Task', html`<select name="task_id" required>${safeHtml(options.join(''))}</select>`))}
        ${safeHtml(operationField('Work date', html`<input type="date" name="work_date" required value="${fiscalToday()}">`))}
        ${safeHtml(operationField('Minutes worked', html`<input type="number" name="minutes" required min="1" max="1440" step="1">`))}
      </div>
      ${safeHtml(operationField('Work notes', html`<textarea name="notes" required maxlength="1000" rows="2" dir="auto"></textarea>`))}`,
    // Minutes go out as a number, while the date stays the text of the date field. The limits of 1
    // to 1440 are set on the input and are not checked again here.
    body: (typed) => ({
      task_id: textIn(typed, 'task_id'),
      work_date: textIn(typed, 'work_date'),
      minutes: Number(typed.get('minutes')),
      notes: textIn(typed, 'notes'),
    }),
    describe: ({ work_date, minutes, notes }) => [
      minutesPhrase({ work_date, minutes, notes }),
      'Save pending time. Manager approval and a separate billing review are required.',
    ],
  });
}

/**
 * Date, minutes and notes fill a phrase with placeholders, so the wording around them can be
 * translated as a whole.
 */
const minutesPhrase = ({ work_date, minutes, notes }: Pick<TimeEntry, 'work_date' | 'minutes' | 'notes'>): Phrase => [
  '{date} · {minutes} minutes · {notes}',
  { date: fmt.date(work_date), minutes, notes },
];

/** Approves or rejects time. A decision whose outcome is open goes first, whatever was pressed. */
export function reviewTime(changing: ProjectChange, entry: TimeEntry, pressed: TimeStatus): void {
  // The key leaves the decision out on purpose of sharing: approving and rejecting the same entry
  // use one key, so one can find the other still held.
  const key = `review-${entry.id}`;
  // Must be composed just as change composes its key, or a held decision is missed. If 'approved'
  // is held and 'rejected' is pressed, status is 'approved', and the title, the danger mark and
  // the request all follow it.
  const status = heldBody<{ readonly status: TimeStatus }>(`${key}:${changing.project.id}`)?.status ?? pressed;
  change(changing, changing.page.dialog(), {
    title: status === 'approved' ? 'Approve project time' : 'Reject project time',
    key,
    path: `/time/${entry.id}/review`,
    terms: html`<p>${ownText(entry.logged_by)} · ${dateMarkup(entry.work_date)} · ${inMarkup(['{count} minutes', { count: entry.minutes }])} · ${ownText(entry.notes)}</p>`,
    reason: { label: 'Review reason', refusal: 'Give a reason' },
    danger: status === 'rejected',
    body: (_typed, reason) => ({ status, reason }),
    describe: ({ reason }) => [
      ['{minutes} minutes → {status} · {reason}', { minutes: entry.minutes, status: say(stateWord(status)), reason }],
      'Time is retained. No invoice is posted.',
    ],
  });
}

/**
 * Unlike a review of time, the key includes the target state, so starting and completing the same
 * task are separate operations.
 */
export function changeTask(changing: ProjectChange, task: Task, status: TaskStatus): void {
  change(changing, changing.page.dialog(), {
    title: 'Change project task',
    key: `task-${task.id}-${status}`,
    path: `/tasks/${task.id}/status`,
    terms: html`<p>${ownText(task.title)}${ONWARD}${inMarkup(stateWord(status))}</p>`,
    danger: status === 'cancelled',
    body: () => ({ status }),
    describe: () => [
      ['{title} → {state}', { title: task.title, state: say(stateWord(status)) }],
      'No financial document is posted.',
    ],
  });
}

/** Counts an expense that stands in the books among the costs of the project. */
export async function linkExpense(changing: ProjectChange): Promise<void> {
  const { project } = changing;
  const dialog = changing.page.dialog();
  const answer = must(isList, 'Expenses are unavailable.')(await dialog.get('/expenses?limit=100'));
  // Keeps posted expenses that are not yet linked to this project. The limit of 100 applies before
  // this filter, so the choice can be shorter than that, or empty, while older expenses exist.
  const expenses = answer
    .map(fieldsOf)
    .filter(({ id, status }) => status === 'posted' && !project.expenses.some(({ expense_id }) => expense_id === id))
    .map(({ id, expense_no, expenseNo, notes }) => ({
      id: String(id),
      name: [expense_no ?? expenseNo ?? id, notes].filter(Boolean).join(' · '),
    }));
  change(changing, dialog, {
    title: 'Link project expense',
    key: 'expense',
    path: '/expenses',
    fields: recordChoice('expense_id', 'Posted expense', expenses, { none: 'Choose expense', isRequired: true }),
    note: note(
      'Allocates this entire existing expense to one project. No new expense or payment is posted. Use the expenses screen to record costs first. Latest 100 expenses are shown.',
    ),
    body: (typed) => ({ expense_id: textIn(typed, 'expense_id') }),
    describe: ({ expense_id }) => [
      [
        'Link actual expense {expense} to {project}.',
        { expense: namesIn(expenses)(expense_id), project: project.title },
      ],
      'Its ledger cost and any reversal will be reflected in project margin.',
    ],
  });
}

/**
 * The state itself serves as the key, so closing and cancelling one project are held apart.
 */
export function endProject(changing: ProjectChange, status: 'closed' | 'cancelled'): void {
  const { title } = changing.project;
  change(changing, changing.page.dialog(), {
    title: status === 'closed' ? 'Close project' : 'Cancel project',
    key: status,
    path: '/status',
    terms: html`<p>${ownText(title)}${ONWARD}${inMarkup(stateWord(status))}</p>`,
    reason: { label: 'Reason', refusal: 'Give a reason' },
    danger: status === 'cancelled',
    body: (_typed, reason) => ({ status, reason }),
    // The warnings of lostBy stand between the decision and the general note, and are computed
    // from the project as shown. With nothing to lose they add no line.
    describe: ({ reason }) => [
      [title, say(stateWord(status)), reason].join(' · '),
      ...lostBy(changing.project),
      'Retain work, invoices and costs. Posted documents use their existing reversal actions.',
    ],
    unconfirmed: 'Project closure is unconfirmed.',
  });
}

/** What nobody can invoice any more once the project has ended. */
function lostBy(project: Project): Phrase[] {
  const { billing_mode: mode, rate_minor: fee, billings, time } = project;
  // A void invoice does not count, so a fixed fee whose only invoice was reversed is reported as
  // not invoiced.
  const isBilled = billings.some(({ status }) => status !== 'void');
  if (mode === 'fixed') {
    // Amounts are text in minor units, hence the comparison with '0'. A project without a fee has
    // nothing to lose.
    return isBilled || fee === '0' ? [] : ['The fee is not invoiced yet, and can’t be afterwards.'];
  }
  // Entries without a charge are left out, since ending the project costs no revenue for them.
  const unbilled = unbilledTime(project).filter(({ charge_minor }) => charge_minor !== '0').length;
  const pending = time.filter(({ status }) => status === 'pending').length;
  const phrases: [count: number, text: string][] = [
    [unbilled, 'Approved time entries that can’t be invoiced afterwards: {count}'],
    [pending, 'Time entries that nobody can approve afterwards: {count}'],
  ];
  // With two unbilled entries and none pending, only the first phrase remains, with count 2.
  return phrases.filter(([count]) => count > 0).map(([count, text]) => [text, { count }]);
}
