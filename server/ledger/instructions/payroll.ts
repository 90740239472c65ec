import { isWayToPay, type WayToPay } from '../../../packages/accounting-core/ways-to-pay.ts';
import { calendarShift, monthDays } from '../../../packages/shared/calendar-day.ts';
import type { Command } from '../../../public/shared/instructions/command.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { checkAccess, mayRead } from '../../business/access.ts';
import { Refusal } from '../../http/refusal.ts';
import { majorText, minorOf } from '../amounts.ts';
import { listAdvances } from '../money/employee-advances.ts';
import { listRuns } from '../payroll/runs.ts';
import { showPage } from './assets.ts';
import { findNamed, type Named } from './names.ts';
import { numberOf, wordsFor } from './payments.ts';
import type { Posting, Preparation, Preparer } from './preparation.ts';
import { isBank, isCash, isPartyCalled, sourcesOf, staffOf, staffRow, wayOf } from './records.ts';

/** Wages, for the forms of Payroll. Its page takes every draft, and posts only what the person confirms there. */
export const PAYROLL = {
  'payroll.run': ofPayroll('/payroll/runs/calculate', (preparation) => {
    const { call, command, date } = preparation;
    const { period_start, period_end } = command.payroll ?? {};
    const days = period_start || period_end ? { start: period_start, end: period_end } : nextMonth(preparation);
    if (!days?.start || !days.end) {
      return preparation.need('Say for which month, for example "run payroll for november".');
    }
    const period = { period_start: days.start, period_end: days.end, payment_date: date };
    const posting = { path: '/payroll/runs/calculate', body: { period_window: period } };
    return isAccepted(preparation, posting) ? { draft: { currency: call.tenant.currency, ...period } } : undefined;
  }),

  'payroll.pay': ofPayroll('/payroll/runs/-/pay', (preparation) => {
    const { call, command, date } = preparation;
    const run = findRun(preparation);
    const source = mainSource(preparation);
    const amount = command.total ? preparation.amount(command.total) : run && majorText(call, run.left);
    if (!run || !source || !amount) return undefined;
    const paid = minorOf(call, amount);
    if (paid > run.left) return preparation.need('This is more than remains to be paid of these wages.');
    if (paid > wagesOf(preparation, run.id)) {
      preparation.warnings.push('This is more than these wages hold for the person named. Others would be left short.');
    }
    return {
      draft: { currency: call.tenant.currency, date, run_id: run.id, amount, source },
      posting: {
        path: '/payroll/runs/:id/pay',
        params: { id: run.id },
        body: { amount_minor: String(paid), payment_date: date, from_account: source },
      },
    };
  }),

  'payroll.batch': ofPayroll('/payroll/runs/-/payment-batch', (preparation) => {
    const run = findRun(preparation);
    return run && { draft: { currency: preparation.call.tenant.currency, date: preparation.date, run_id: run.id } };
  }),

  'payroll.advance': ofPayroll('/payroll/advances', (preparation) => {
    const { call, command, date } = preparation;
    const employee = findEmployee(preparation);
    const amount = preparation.amount(command.total);
    const installment = preparation.amount(
      command.payroll?.installment,
      'Say how much each payroll run keeps back of it, for example "recover 1000 a month".',
    );
    const source = mainSource(preparation);
    if (!employee || !amount || !installment || !source) return undefined;
    const minor = { amount_minor: minorOf(call, amount), installment_minor: minorOf(call, installment) };
    const posting = {
      path: '/payroll/advances',
      body: {
        employee_id: employee.id,
        advance_date: date,
        from_account: source,
        amount_minor: String(minor.amount_minor),
        installment_minor: String(minor.installment_minor),
      },
    };
    if (!isAccepted(preparation, posting)) return undefined;
    const terms = { currency: call.tenant.currency, date, employee_id: employee.id };
    return { draft: { ...terms, amount, installment, source }, posting };
  }),

  'payroll.repay': ofPayroll('/payroll/advances/-/repay', (preparation) => {
    const { call, command, date } = preparation;
    const employee = findEmployee(preparation);
    const amount = preparation.amount(command.total);
    const source = mainSource(preparation);
    if (!employee || !amount || !source) return undefined;
    // Who has several pays the oldest back first.
    const advance = openAdvances(call).findLast(({ employee_id }) => employee_id === employee.id);
    if (!advance) return preparation.need('Nothing of this advance is outstanding any more.');
    const params = { id: String(advance.id) };
    const body = { amount_minor: String(minorOf(call, amount)), payment_date: date, to_account: source };
    const posting = { path: '/payroll/advances/:id/repay', params, body };
    if (!isAccepted(preparation, posting)) return undefined;
    return { draft: { currency: call.tenant.currency, date, advance_id: params.id, amount, source }, posting };
  }),

  'payroll.advancereverse': ofPayroll('/payroll/advances/-/reverse', (preparation) => {
    const { call, command } = preparation;
    const name = command.payroll?.employee_name;
    const open = listAdvances(call)
      .filter(
        ({ status, outstanding_minor, principal_minor }) => status === 'open' && outstanding_minor === principal_minor,
      )
      .map((advance) => ({
        id: String(advance.id),
        no: String(advance.advance_no),
        name: String(advance.reference ?? advance.advance_no),
        employee: String(advance.employee_name),
        secondary: [advance.employee_name, majorText(call, Number(advance.principal_minor)), advance.advance_date].join(
          ' · ',
        ),
        codes: [advance.advance_no, numberOf(String(advance.reference))],
      }));
    const ofName = name
      ? findNamed(
          name,
          open.map(({ id, employee }) => ({ id, name: employee })),
        ).likely
      : open;
    const rows = name ? open.filter(({ id }) => ofName.some((one) => one.id === id)) : open;
    if (rows.length === 0) return preparation.need('There is no advance that can be taken back whole.');
    const said = command.reference && wordsFor(command.reference, rows);
    const usual = name && rows.length === 1 ? rows[0] : undefined;
    const found = preparation.find({ key: 'entity', kind: 'Employee advance', said, rows, usual });
    const terms = { currency: call.tenant.currency, date: call.today };
    return found && { draft: { ...terms, advance_id: found.id, advance_no: found.no } };
  }),

  'payroll.remit': ofPayroll('/payroll/tax-remittances', (preparation) => {
    const { call, command, date } = preparation;
    const amount = preparation.amount(command.total);
    const source = mainSource(preparation);
    if (!amount || !source) return undefined;
    const posting = {
      path: '/payroll/tax-remittances',
      body: { employee_tax_minor: String(minorOf(call, amount)), payment_date: date, from_account: source },
    };
    return isAccepted(preparation, posting)
      ? { draft: { currency: call.tenant.currency, date, amount, source }, posting }
      : undefined;
  }),

  'payroll.compensation': agreement(),
  'payroll.deductions': agreement(),
} satisfies Partial<Record<Operation, Preparer>>;

/** What was agreed with somebody, from a day on. */
function agreement(): Preparer {
  return ofPayroll('/employees/-/compensation', (preparation) => {
    const { call, command, date } = preparation;
    const employee = findEmployee(preparation);
    const amount = command.total ? preparation.amount(command.total) : undefined;
    const terms = { currency: call.tenant.currency, date, employee_id: employee?.id ?? '' };
    return employee && { draft: { ...terms, ...(amount && { amount }) } };
  });
}

/** Where payroll is off, its page says so and can turn it on. Whoever may not do this learns no name. */
function ofPayroll(path: string, prepare: Preparer['prepare']): Preparer {
  return {
    request: () => undefined,
    prepare(preparation) {
      const { call, workflow } = preparation;
      try {
        checkAccess(call.tenant, call.role, 'POST', path, {});
      } catch (error) {
        if (!(error instanceof Refusal) || error.code !== 'MODULE_NOT_ENABLED') throw error;
        preparation.workflow = { ...workflow, adapter: 'workflow' };
        return preparation.need('Payroll is off for this business. Open it to turn it on.');
      }
      return preparation.command.payroll ? prepare(preparation) : showPage(preparation);
    },
  };
}

/** Refuses what its route would refuse, in the same words. */
function isAccepted(preparation: Preparation, posting: Posting): boolean {
  const { answer, entry } = preparation.rehearse(posting);
  if (answer === undefined) preparation.need(entry.warnings?.[0] ?? 'This cannot be recorded as it stands.');
  return answer !== undefined;
}

const findEmployee = (preparation: Preparation): Named | undefined =>
  preparation.find({
    key: 'entity',
    kind: 'Employee',
    said: preparation.command.payroll?.employee_name,
    rows: staffOf(preparation),
  });

interface OpenRun extends Named {
  readonly start: string;
  /** What is still to be paid of it, in minor units. */
  readonly left: number;
}

/** Posted wages that are not all paid. */
const openRuns = (call: Preparation['call']): OpenRun[] =>
  listRuns(call)
    .filter(({ status, net_remaining_minor: left }) => status === 'posted' && Number(left) > 0)
    .map(({ id, run_no, period_start, period_end, net_remaining_minor }) => ({
      id: String(id),
      name: String(run_no),
      codes: [numberOf(String(run_no))],
      start: String(period_start),
      left: Number(net_remaining_minor),
      secondary: `${period_start} – ${period_end} · ${majorText(call, Number(net_remaining_minor))}`,
    }));

/** The wages that are paid: those that were named, or the only ones that are due. */
function findRun(preparation: Preparation): OpenRun | undefined {
  const { call, command, told, workflow } = preparation;
  const { run_name: said, employee_name: name, period_start: from } = command.payroll ?? {};
  const open = openRuns(call);
  const rows = open.filter(({ id }) => !name || findNamed(name, paidIn(call, id)).likely.length > 0);
  if (rows.length === 0) {
    preparation.workflow = { ...workflow, adapter: 'workflow' };
    // Who posts no wages enters what was paid as an expense; whoever does would count it twice.
    const other: Operation = listRuns(call).length > 0 ? 'payroll.advance' : 'expense.create';
    if (command.lines.length > 0) told.alternative = { ...command, operation: other };
    return preparation.need(open.length > 0 ? NOT_IN_RUN : NOTHING_DUE);
  }
  const likely = rows.filter(({ start }) => !from || start === from);
  const usual = likely.length === 1 ? likely[0] : undefined;
  return preparation.find({ key: 'entity', kind: 'Payroll run', said: said && wordsFor(said, rows), rows, usual });
}

const paidIn = ({ book }: Preparation['call'], run: string): Named[] =>
  book
    .all('SELECT e.* FROM server_payslips s JOIN employees e ON e.id = s.employee_id WHERE s.run_id = ?', [run])
    .map(staffRow);

/** What the wages hold for the person who was named, in minor units. */
function wagesOf({ call, command }: Preparation, run: string): number {
  const { employee_name: name, run_name } = command.payroll ?? {};
  if (!name || run_name) return Number.POSITIVE_INFINITY;
  const ids = findNamed(name, paidIn(call, run)).likely.map(({ id }) => id);
  const slips = call.book.all('SELECT employee_id, net_pay_minor FROM server_payslips WHERE run_id = ?', [run]);
  return Math.max(
    ...slips.map(({ employee_id, net_pay_minor: net }) => (ids.includes(String(employee_id)) ? Number(net) : 0)),
  );
}

const NOTHING_DUE =
  'No posted wages are waiting to be paid. Calculate, approve and post them under Payroll first; what is paid before is a salary advance.';
const NOT_IN_RUN = 'Nobody of this name is in the posted wages that are waiting to be paid.';

/** The forms of Payroll know only cash and bank, and mean the main account of each. */
function mainSource(preparation: Preparation): WayToPay | undefined {
  const { payroll, settlement } = preparation.command;
  if (isWayToPay(payroll?.source)) return payroll.source;
  const said = settlement?.source_name;
  if (!said || isCash(said) || isBank(said)) return wayOf(preparation.command) ?? 'cash';
  const { meant } = findNamed(said, sourcesOf(preparation));
  if (meant?.is_usual) return meant.method;
  return preparation.need('Wages are paid from the main cash or bank account. Choose which of them it was.');
}

/** The month after the last one whose wages were posted. Wages that are still being worked out come first. */
function nextMonth({ call }: Preparation): { start: string; end: string } | undefined {
  const latest = listRuns(call).find(({ status }) => status !== 'cancelled' && status !== 'reversed');
  if (!latest) return undefined;
  const [start, end] = [String(latest.period_start), String(latest.period_end)];
  if (latest.status === 'calculated' || latest.status === 'approved') return { start, end };
  const next = monthDays(calendarShift(end, 1).slice(0, 7));
  return monthDays(start.slice(0, 7))?.end === end && next && next.start <= call.today ? next : undefined;
}

/**
 * "Paid Ali's salary": wages that were posted are owed already, and to pay them is no expense once more. "Gave Ali 5000
 * advance": he gets it ahead of his wages, unless a supplier or customer is called so. "Ali gave 5000 back": so much less is kept from his wages.
 */
export function paidToStaff(call: Preparation['call'], command: Command): Command {
  const { operation, payroll, party_name, memo } = command;
  const isWages = operation === 'expense.create' && payroll !== undefined;
  const isAhead = operation === 'payment.create' && AHEAD.test(memo ?? '');
  const isBack = operation === 'receipt.create' && !/\d/.test(command.payment?.document_reference ?? '');
  if (!(isWages || isAhead || isBack)) return command;
  if (!mayRead(call, '/payroll/summary')) {
    // Whoever may not look there can't tell either.
    return isWages && listRuns(call).some(({ status }) => status === 'posted')
      ? { ...command, question: ASK_POSTED }
      : command;
  }
  const name = isWages ? payroll.employee_name : party_name;
  const isIn = (rows: readonly Named[], said = name) => findNamed(said ?? '', rows).likely.length > 0;
  if (isWages) {
    const isOurs = name ? isIn(staffOf({ call })) : openRuns(call).length > 0;
    if (isOurs) return { ...command, operation: 'payroll.pay' satisfies Operation };
    // "Ali from the shop" may be the Ali whose wages are posted.
    const mayBeOurs =
      openRuns(call).length > 0 && name?.split(' ').some((word) => word.length > 2 && isIn(staffOf({ call }), word));
    return mayBeOurs ? { ...command, question: ASK_POSTED } : command;
  }
  if (isPartyCalled(call, name) || !isIn(isBack ? whoOwes(call) : staffOf({ call }))) return command;
  const meant: Operation = isBack ? 'payroll.repay' : 'payroll.advance';
  return { ...command, operation: meant, payroll: { employee_name: name ?? null } };
}

/** The employees of whom an advance is open. */
const whoOwes = (call: Preparation['call']): Named[] =>
  openAdvances(call).map(({ employee_id, employee_name }) => ({
    id: String(employee_id),
    name: String(employee_name),
  }));

const openAdvances = (call: Preparation['call']) => listAdvances(call).filter(({ status }) => status === 'open');

const ASK_POSTED =
  'Payroll posts wages here, and they are paid under Payroll. Choose whether this is another expense, such as a day labourer.';
const AHEAD = /\b(?:advance|peshgi)\b|ایڈوانس|پیشگی/i;
