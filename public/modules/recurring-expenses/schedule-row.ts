/*
 * Checks the server's answers about recurring expenses and gives them types. Each reader is put
 * together from small field checks that carry the message to show when a value doesn't fit, and
 * the exported types are derived from the readers, so a changed field reaches both. readOne adds
 * the money checks that need the currency. The list reader uses it alone, while the reader of a
 * single schedule joins it with the names and runs from details.
 */
import { WAYS_TO_PAY } from '../../../packages/accounting-core/ways-to-pay.ts';
import {
  dayOr,
  isCount,
  isCurrencyCode,
  isDigest,
  isIdentityText,
  isOneOf,
  isText,
  listOf,
  must,
  optional,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { moneyString } from '../../services/exact-input.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';

/** How the page of recurring expenses reads the server's answers. */

const UNAVAILABLE = 'This schedule can’t be shown.';
/**
 * Also given to the list of runs inside a single schedule.
 */
const NO_LIST = 'The schedules can’t be shown. Open this page again.';

const text = must(isText, UNAVAILABLE);
const day = dayOr(UNAVAILABLE);

/**
 * Amounts are checked just as text here, because judging them takes the currency, a field beside
 * the terms. A payment method is one of the shared ways to pay or "ap", for what is still owed.
 */
const schedule = recordOf(
  {
    id: must(isDocumentId, UNAVAILABLE),
    title: must(isIdentityText, UNAVAILABLE),
    revision: must(isDigest, UNAVAILABLE),
    status: must(isOneOf('active', 'paused', 'cancelled', 'completed'), UNAVAILABLE),
    frequency: text,
    start_date: day,
    end_date: optional(day),
    next_run_date: day,
    generation_count: must(isCount, UNAVAILABLE),
    currency: must(isCurrencyCode, UNAVAILABLE),
    terms: recordOf(
      {
        account_code: text,
        category: text,
        amount: text,
        tax_amount: text,
        tax_code: text,
        notes: text,
        payment_method: must(isOneOf(...WAYS_TO_PAY, 'ap'), UNAVAILABLE),
        cash_account_id: optional(text),
        party_id: optional(text),
      },
      UNAVAILABLE,
    ),
  },
  UNAVAILABLE,
);
export type ExpenseSchedule = ReturnType<typeof schedule>;
export type ScheduleStatus = ExpenseSchedule['status'];

/**
 * The results of moneyString are dropped: the calls are there to throw on an amount that doesn't
 * suit the currency. The amount must be above zero, the tax may be zero, and both are returned as
 * the server wrote them.
 */
function readOne(answer: unknown): ExpenseSchedule {
  const saved = schedule(answer);
  const { currency, terms } = saved;
  moneyString(terms.amount, { currency, positive: true });
  moneyString(terms.tax_amount, { currency });
  return saved;
}

export const readExpenseSchedules = listOf(readOne, NO_LIST);

/**
 * The number and status are optional, so whoever shows a run needs a fallback for each.
 */
const run = recordOf(
  {
    scheduled_for: day,
    expense_id: must(isDocumentId, UNAVAILABLE),
    expense_no: optional(text),
    status: optional(text),
  },
  UNAVAILABLE,
);
export type ScheduleRun = ReturnType<typeof run>;

/**
 * What the answer for a single schedule adds. It is read from the same answer as the main fields,
 * and the two readers have no field name in common, so neither overwrites the other when they are
 * merged.
 */
const details = recordOf(
  {
    account_name: optional(text),
    source_name: optional(text),
    party_name: optional(text),
    posting_date: optional(day),
    runs: listOf(run, NO_LIST),
  },
  UNAVAILABLE,
);
export type ScheduleDetail = ExpenseSchedule & ReturnType<typeof details>;

/** One schedule with what was posted of it, the latest first. */
export const readExpenseSchedule = (answer: unknown): ScheduleDetail => ({ ...details(answer), ...readOne(answer) });

/** Somebody can post the next one. */
export const isDue = ({ status, next_run_date: next }: ExpenseSchedule): boolean =>
  status === 'active' && next <= fiscalToday();
