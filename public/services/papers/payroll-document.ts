/*
 * Turns a checked payroll run into the printable model of one payslip, and finds the currency that
 * a set of payslips is paid in. The run passes through readPayrollRun first, so no amount is
 * written from a run that fails its checks. The currency is a separate step that callers take
 * beforehand, since the slips carry only an id for it. The letterhead step is shared with the
 * payroll register.
 */
import { isUuid } from '../../../packages/shared/uuid.ts';
import { say } from '../../core/phrases.ts';
import type { AccountingDocumentModel } from '../../shared/accounting-document.ts';
import { PAY_LINES, payFields } from '../../shared/pay-lines.ts';
import {
  type Fields,
  fieldsOf,
  isCurrencyCode,
  isFilledList,
  isIdentityText,
  isList,
  must,
  refuse,
} from '../answers/answer-reading.ts';
import { type DocumentIdentity, withPdfIdentity } from './letterhead.ts';
import { type PayrollMoney, type PayrollStatus, payrollAmounts, readPayrollRun } from './payroll-run.ts';

export { validatePayrollReview } from './payroll-run.ts';
export { printAccountingDocumentModel as printPayrollModel } from './print-statement.ts';

/** Asks the server for a path. */
export type PayrollRead = (path: string) => Promise<unknown>;

/** What the pay comes to, and what isn't part of it. On paper they stand below the rest, as sums do. */
const BELOW = payFields('net', 'beside it');

const CALCULATED = 'Calculation only; wages have not posted and this is not a payment receipt.';
const ACCRUED = 'Wages are accrued; this payslip is not proof of an individual salary payment.';
/**
 * Typed over every status, so a status added to the run's list does not compile until it has a
 * sentence here.
 */
const MEANING: Readonly<Record<PayrollStatus, string>> = {
  calculated: CALCULATED,
  approved: CALCULATED,
  cancelled: CALCULATED,
  posted: ACCRUED,
  paid: ACCRUED,
  reversed: 'This payroll run was reversed. This payslip is a historical record, not a payment receipt.',
};

/** The payslip of one employee. `summary` is the run's row in the list on the screen. */
export function payrollSlipModel(
  run: unknown,
  summary: unknown,
  slipId: string,
  currency: string,
  money: PayrollMoney,
  identity: DocumentIdentity,
): AccountingDocumentModel {
  // The whole run is checked, not just the chosen slip: a wrong sum on another employee's payslip
  // stops this one too.
  const { number, status, period, slips } = readPayrollRun(run, summary);
  // At most one slip can match, because readPayrollRun refuses a run in which a slip id appears
  // twice.
  const slip = slips.find(({ id }) => id === slipId) ?? refuse('Selected payslip is unavailable');
  const amount = payrollAmounts(currency, period, money);
  return underLetterhead(identity, {
    title: `${say('Payslip')} · ${number}`,
    party: `${slip.employee_no} · ${slip.name}`,
    currency,
    date: say(['{from} to {to}', { from: period.start, to: period.end }]),
    columns: ['Pay component', 'Amount'],
    amountColumns: [1],
    rows: PAY_LINES.filter(([, field]) => !BELOW.includes(field)).map(([name, field]) => [
      say(name),
      amount(slip[field]),
    ]),
    totals: PAY_LINES.filter(([, field]) => BELOW.includes(field)).map(([name, field]) => [name, amount(slip[field])]),
    notes: [
      say(MEANING[status]),
      say(['Status: {status}.', { status: say(status) }]),
      say(['Scheduled payment date: {date}.', { date: period.payday }]),
    ].join(' '),
  });
}

export function underLetterhead(
  identity: DocumentIdentity,
  content: Omit<AccountingDocumentModel, 'kind' | 'business' | 'identity'>,
): AccountingDocumentModel {
  // Also covers a missing identity, which ends in the same refusal as a missing name.
  const business = must(isIdentityText, 'Business identity is unavailable')(identity?.name);
  // The fixed fields come after the spread, so content cannot replace them even if a caller gets
  // round the Omit type.
  return withPdfIdentity({ ...content, kind: 'report', business }, identity);
}

/** The one currency of these payslips. They name it by an id, which the pay of each employee explains. */
export async function readPayrollCurrency(payslips: unknown, read: PayrollRead): Promise<string> {
  // Kept for this call only, so an employee's pay history is requested once even when several
  // slips name that employee.
  const histories = new Map<string, readonly Fields[]>();
  const codes = new Set<string>();
  for (const slip of must(isFilledList, 'Payslip currency is unavailable')(payslips)) {
    const { employee_id, currency_id } = fieldsOf(slip);
    // Both ids are checked before the employee's goes into a request path.
    if (!isUuid(employee_id) || !isUuid(currency_id)) refuse('Payslip currency identity is unavailable');
    const history = histories.get(employee_id) ?? (await readHistory(employee_id, read));
    histories.set(employee_id, history);
    codes.add(currencyIn(history, employee_id, currency_id));
  }
  // Equal codes collapse in the set: PKR, PKR leaves no others and gives PKR, while PKR, USD
  // leaves USD over and is refused.
  const [currency = '', ...others] = codes;
  return others.length === 0 ? currency : refuse('Mixed payroll currencies need separate documents');
}

async function readHistory(employeeId: string, read: PayrollRead): Promise<Fields[]> {
  const history = await read(`/employees/${employeeId}/compensation`);
  return must(isList, 'Compensation currency history is unavailable')(history).map(fieldsOf);
}

/**
 * A row counts only if both the employee and the currency id match. Several such rows are fine
 * while they agree on the code.
 */
function currencyIn(history: readonly Fields[], employeeId: string, currencyId: string): string {
  const named = history
    .filter((row) => row.employee_id === employeeId && row.currency_id === currencyId)
    .map(({ currency }) => must(isCurrencyCode, 'Saved payslip currency is unavailable')(currency));
  // The default runs only when the set is empty, so no matching row is a refusal, not an undefined
  // currency.
  const [code = refuse('Saved payslip currency is unavailable'), ...others] = new Set(named);
  return others.length === 0 ? code : refuse('Saved payslip currency is ambiguous');
}
