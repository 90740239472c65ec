/*
 * Reads payroll's records and typed amounts, and builds the labelled fields that payroll's dialogs
 * are put together from. A builder and a reader meet in the field's name: `readAmount` takes out
 * what `amountField` put in under the same name, and ties a refusal to that field.
 */
import { wordOptions } from '../../components/filters.ts';
import { inMarkup } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import {
  asSent,
  type FieldTable,
  isFilledText,
  listOf,
  must,
  recordOf,
} from '../../services/answers/answer-reading.ts';
import { typedMinor } from './schedule.ts';

export const LACKING = 'Payroll records unavailable';
export const filled = must(isFilledText, LACKING);
/** Reads a list of payroll's records, each by such a table. */
export const rowsOf = <Table extends FieldTable>(table: Table) =>
  listOf(recordOf({ id: filled, ...table }, LACKING), LACKING);

/**
 * Number and name have to be filled. The other fields are taken as they were sent, so whoever uses
 * them converts them or checks for null first.
 */
export const readEmployees = rowsOf({
  employee_no: filled,
  name: filled,
  ...asSent('job_title', 'status', 'payment_method', 'hire_date', 'termination_date'),
});
/**
 * Follows from the table above: a field added there is known here as well.
 */
export type Employee = ReturnType<typeof readEmployees>[number];

export function readAmount(typed: FormData, name: string): string {
  return checked(name, () => {
    const minor = typedMinor(typed.get(name));
    // Zero passes, a minus sign doesn't. The result stays text in minor units, so that large
    // amounts aren't rounded.
    if (minor === undefined || minor.startsWith('-')) {
      throw new Error("Enter an amount of zero or more with at most the currency's decimals");
    }
    return minor;
  });
}

/**
 * Null and undefined give an empty field, not the words.
 */
export const textField = (name: string, label: string, { required = false, value = '' as unknown } = {}) =>
  safeHtml(
    html`<label class="f">${inMarkup(label)}<input name="${name}" value="${value ?? ''}" maxlength="120" autocomplete="off" dir="auto" ${safeHtml(required ? 'required' : '')}></label>`,
  );

/**
 * A date input takes only YYYY-MM-DD; other text leaves it empty.
 */
export const dayField = (name: string, label: string, value: unknown, required = false) =>
  safeHtml(
    html`<label class="f">${inMarkup(label)}<input type="date" name="${name}" value="${value ?? ''}" ${safeHtml(required ? 'required' : '')}></label>`,
  );

/**
 * `inputmode` merely picks the keyboard. Any text can still be typed, so the amount has to be
 * checked when it is read.
 */
export const amountField = (name: string, label: string, value: string) =>
  safeHtml(
    html`<label class="f">${inMarkup(label)}<input name="${name}" inputmode="decimal" autocomplete="off" dir="ltr" data-no-voice value="${value}"></label>`,
  );

export const choiceField = (
  name: string,
  label: string,
  options: readonly (readonly [value: string, text: string])[],
  chosen: unknown = '',
) =>
  safeHtml(
    html`<label class="f">${inMarkup(label)}<select name="${name}">${wordOptions(options, String(chosen))}</select></label>`,
  );

/** Who has left comes last: their last days may still have to be recorded. */
export const employeeField = (employees: readonly Employee[], chosen?: unknown) => {
  // Any status other than "active" counts as having left.
  const isHere = ({ status }: Employee) => status === 'active';
  // Both filters keep the order they were given, so each group stays sorted as the list came. The
  // spread makes a new array and leaves the caller's untouched.
  const markup = [...employees.filter(isHere), ...employees.filter((one) => !isHere(one))].map(
    ({ id, employee_no, name }) =>
      html`<option value="${id}" ${safeHtml(id === chosen ? 'selected' : '')}>${employee_no} · ${name}</option>`,
  );
  return safeHtml(
    html`<label class="f">${inMarkup('Employee')}<select name="employee_id" required data-no-i18n>${safeHtml(markup.join(''))}</select></label>`,
  );
};
