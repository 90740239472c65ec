/*
 * Checks the server's answers about projects and derives the module's types from those checks, so
 * that a reader and its type cannot drift apart. Small checks are combined into records, and
 * records into the two readers, one for the list and one for a single project with its work. The
 * tables at the end turn the checked codes into words and badges for the screens.
 */
import { isDigits, isSignedDigits } from '../../../packages/shared/exact-text.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import { type BadgeTone, badge } from '../../core/badge.ts';
import type { TrustedMarkup } from '../../core/markup.ts';
import {
  isBoolean,
  isCount,
  isCurrencyCode,
  isFilledText,
  isOneOf,
  isText,
  listOf,
  must,
  optional,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';

/** How the page of projects reads the server's answers. */

const NO_PROJECT = 'Project data is unavailable. Reopen this screen.';
const NO_LIST = 'Projects are unavailable.';
/**
 * Separate messages let a refusal say which part of the answer was unusable: the project, its
 * work, its totals or its amounts.
 */
const NO_WORK = 'Saved project work is unavailable.';
const NO_TOTALS = 'Project ledger results are unavailable.';
const NO_AMOUNTS = 'Project amounts are unavailable.';

/**
 * Zero is refused, so a project always has a version that a change can name.
 */
const isVersion = (value: unknown): value is number => isCount(value) && value > 0;
/**
 * Amounts stay text in minor units and are never turned into floating-point numbers here. Code
 * that looks for a zero amount compares with '0'.
 */
const minor = must(isDigits, NO_AMOUNTS);
/**
 * For figures that may fall below zero, such as a margin when the linked expenses exceed the
 * revenue.
 */
const signed = must(isSignedDigits, NO_AMOUNTS);

/**
 * Shared by the list and the single project, so a Project can be passed wherever a ProjectRow is
 * expected, as with rateOf.
 */
const TERMS = {
  id: must(isDocumentId, NO_PROJECT),
  version: must(isVersion, NO_PROJECT),
  title: must(isFilledText, NO_PROJECT),
  status: must(isOneOf('active', 'closed', 'cancelled'), NO_PROJECT),
  billing_mode: must(isOneOf('time', 'fixed'), NO_PROJECT),
  rate_minor: minor,
  currency: must(isCurrencyCode, NO_PROJECT),
  customer_id: must(isDocumentId, NO_PROJECT),
  customer_name: must(isText, NO_PROJECT),
  service_id: must(isDocumentId, NO_PROJECT),
};
const project = recordOf(TERMS, NO_PROJECT);
export type ProjectRow = ReturnType<typeof project>;

export const readProjects = listOf(project, NO_LIST);

/**
 * The same check as for the project's own id, but with the message for its work.
 */
const id = must(isDocumentId, NO_WORK);
const text = must(isText, NO_WORK);
const maybe = optional(text);

const task = recordOf(
  {
    id,
    title: text,
    staff_name: maybe,
    status: must(isOneOf('todo', 'in_progress', 'done', 'cancelled'), NO_WORK),
  },
  NO_WORK,
);
export type Task = ReturnType<typeof task>;
export type TaskStatus = Task['status'];

/**
 * billing_id is optional and separate from status: an approved entry may have one or not.
 */
const time = recordOf(
  {
    id,
    work_date: text,
    minutes: must(isCount, NO_WORK),
    notes: text,
    logged_by: text,
    charge_minor: minor,
    billing_id: maybe,
    status: must(isOneOf('pending', 'approved', 'rejected'), NO_WORK),
  },
  NO_WORK,
);
export type TimeEntry = ReturnType<typeof time>;
export type TimeStatus = TimeEntry['status'];

/**
 * The status is any text here, unlike that of tasks and time. Readers of it single out 'void' or
 * 'posted' themselves.
 */
const billing = recordOf({ sale_id: id, invoice_no: text, total_minor: minor, status: text }, NO_WORK);
const expense = recordOf({ expense_id: id, expense_no: text, amount_minor: signed, status: text }, NO_WORK);

/** A project with its work and what the books say of it. */
export const readProject = recordOf(
  {
    ...TERMS,
    taxable: must(isBoolean, NO_PROJECT),
    ...{
      tasks: listOf(task, NO_WORK),
      time: listOf(time, NO_WORK),
      billings: listOf(billing, NO_WORK),
      expenses: listOf(expense, NO_WORK),
    },
    /** Absent for who may not know them, as are its documents. */
    totals: optional(recordOf({ revenue_minor: signed, expense_minor: signed, margin_minor: signed }, NO_TOTALS)),
  },
  NO_PROJECT,
);
export type Project = ReturnType<typeof readProject>;

/**
 * Supplies both the options of the form for a new project and the words of modeWord. The keys must
 * be the values that billing_mode accepts.
 */
export const MODES = [
  ['time', 'Time at hourly rate'],
  ['fixed', 'One fixed fee'],
] as const;

export const modeWord = (mode: ProjectRow['billing_mode']): string => MODES.find(([key]) => key === mode)?.[1] ?? mode;

export const rateOf = ({ rate_minor, currency }: ProjectRow): string => minorMoney(rate_minor, currency);

/**
 * The key type joins the states of projects, tasks and time, so a state added to one of them
 * without an entry here fails type checking. 'cancelled' serves projects and tasks alike.
 */
const STATES: Readonly<Record<ProjectRow['status'] | TaskStatus | TimeStatus, readonly [string, BadgeTone]>> = {
  active: ['Active', 'ok'],
  closed: ['Closed', 'plain'],
  cancelled: ['Cancelled', 'plain'],
  todo: ['To do', 'plain'],
  in_progress: ['In progress', 'warn'],
  done: ['Done', 'ok'],
  pending: ['Pending', 'warn'],
  approved: ['Approved', 'ok'],
  rejected: ['Rejected', 'danger'],
};

/**
 * Returns the English word; callers pass it through say or inMarkup before it is shown.
 */
export const stateWord = (status: keyof typeof STATES): string => STATES[status][0];

export function stateBadge(status: keyof typeof STATES): TrustedMarkup {
  const [word, tone] = STATES[status];
  return badge(word, tone);
}
