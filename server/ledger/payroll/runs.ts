/*
 * Turns a pay period into a numbered run with one payslip for each person paid, and carries that
 * run through approval, posting and reversal. Calculation, approval and posting share one path
 * through paySlips, so that stored figures can be compared with what the same data gives now
 * before a run moves on. A run needs a stored period first, and must be approved before its
 * journal entries are written. Advances stay untouched until posting, which stores what each one
 * got back; a reversal reads those stored parts to undo them. Amounts are worked out as bigint and
 * stored as numbers.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { laterOf } from '../../../packages/shared/calendar-day.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { RunRow } from '../../../public/modules/payroll/run-rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { PAY_LINES, type PayField } from '../../../public/shared/pay-lines.ts';
import { recordChange } from '../../business/audit.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import type { Migration } from '../../store/migrations.ts';
import { postJournalEntry, reverseJournalEntry } from '../accounts/journal.ts';
import { isClosed, isLocked, openDayFrom } from '../accounts/periods.ts';
import { dayText } from '../day-text.ts';
import { nextNumber } from '../document-numbers.ts';
import { entriesOf } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { recover } from '../money/employee-advances.ts';
import { tell } from '../record.ts';
import { unpaidDays, workedDays } from './attendance.ts';
import { currencyId, termsOf } from './compensation.ts';
import { earn, type PayPeriod, withhold } from './pay.ts';
import { reversePayments } from './salary-payments.ts';
import { scheduleOn } from './withholding.ts';

/**
 * A payroll run: calculated from what was agreed and recorded, approved as it stands, posted as wages that are owed, and paid.
 * Until it is posted it is in no account, and is worked out anew whenever somebody asks.
 */

export interface Period extends PayPeriod {
  /**
   * Chooses the tax schedule and limits which advances are recovered, so the same days with
   * another payday make another period.
   */
  readonly payday: string;
}

/** The latest runs. What was given up for other days is none of them, and comes last. */
export const listRuns = ({ book }: LedgerCall) =>
  book.all(`${SELECT} ORDER BY r.status = 'cancelled', r.period_end DESC, r.run_no DESC LIMIT 100`).map(tellRun);

/** Wages that were worked out and aren't in the books yet. */
export const unpostedRuns = ({ book }: Pick<LedgerCall, 'book'>) =>
  book
    .all(
      "SELECT run_no, period_end FROM server_payroll_runs WHERE status IN ('calculated', 'approved') ORDER BY run_no",
    )
    .map(({ run_no, period_end }) => ({ run_no: String(run_no), period_end: String(period_end) }));

/**
 * Beside the figures it names who is left out: hired_later has active people whose first day comes
 * after the period, and not_agreed has people employed on some of its days for whom this run holds
 * no payslip.
 */
export function readRun(call: LedgerCall, id: string) {
  const { book } = call;
  // Payslips are stored without a currency, so the tenant's own is given for each of them.
  const currency_id = currencyId(call.tenant.currency);
  const run = findRun(call, id);
  return {
    ...tellRun(run),
    posting_date: openDayFrom(call, dayOf(call, run)),
    hired_later: book
      .all("SELECT name FROM employees WHERE tenant_id = ? AND status = 'active' AND hire_date > ? ORDER BY name", [
        call.tenant.id,
        String(run.period_end),
      ])
      .map(({ name }) => String(name)),
    not_agreed: book
      .all(
        `SELECT name FROM employees WHERE tenant_id = ? AND hire_date <= ? AND (termination_date IS NULL OR termination_date >= ?)
           AND id NOT IN (SELECT employee_id FROM server_payslips WHERE run_id = ?) ORDER BY name`,
        [call.tenant.id, String(run.period_end), String(run.period_start), id],
      )
      .map(({ name }) => String(name)),
    payslips: book
      .all(
        `SELECT s.*, e.employee_no, e.name FROM server_payslips s JOIN employees e ON e.id = s.employee_id
         WHERE s.run_id = ? ORDER BY e.employee_no, e.id`,
        [id],
      )
      .map((slip) => ({
        ...tell(slip, `id employee_id employee_no name tax_rule_basis ${SLIP_AMOUNTS.join(' ')}`),
        payroll_run_id: id,
        currency_id,
        bonuses_minor: '0',
        pay_basis_snapshot: {
          basis: slip.pay_basis,
          ...tell(slip, 'contract_minor absence_minor'),
        },
      })),
    payments: book
      .all('SELECT * FROM server_payroll_payments WHERE run_id = ? ORDER BY payment_date, rowid', [id])
      .map((payment) => tell(payment, 'id payment_date amount_minor from_account journal_entry_id reversal_entry_id')),
  };
}

/** The id of the pay period with these days: there is one for the same days. */
export function periodOf({ book }: LedgerCall, { start, end, payday }: Period): string {
  // Days are texts such as 2027-01-31, which compare in calendar order. The same day at both ends
  // is allowed and makes a period of one day.
  if (end < start) refuse(422, 'PERIOD_DATES', 'The period ends before it begins.');
  // A day without a time is parsed as midnight UTC, so the difference is a whole number of days
  // and no clock change shifts it.
  if (Date.parse(end) - Date.parse(start) > 366 * 86_400_000)
    refuse(422, 'PERIOD_DATES', 'A payroll period has at most a year.');
  // Asking twice for the same three days gives the same id. A second insert would fail on the
  // unique key of the table.
  const known = book.get(
    'SELECT id FROM server_payroll_periods WHERE period_start = ? AND period_end = ? AND payment_date = ?',
    [start, end, payday],
  );
  if (known) return String(known.id);
  const id = uuidv7();
  insert(book, 'server_payroll_periods', { id, period_start: start, period_end: end, payment_date: payday });
  return id;
}

/** Works out what everybody earned. A run of these days that isn't posted yet is worked out anew. */
export function calculateRun(call: Call, periodId: string): string {
  const { book } = call;
  const row = book.get('SELECT * FROM server_payroll_periods WHERE id = ?', [periodId]);
  if (!row) refuse(404, 'PERIOD_NOT_FOUND', 'There is no such payroll period.');
  const period = { start: String(row.period_start), end: String(row.period_end), payday: String(row.payment_date) };
  // Two periods overlap when each begins no later than the other ends: January meets a run from 15
  // January to 14 February, but not one that begins on 1 February.
  const others = book.all(`${SELECT} WHERE r.period_start <= ? AND r.period_end >= ? AND r.status IN (${LIVE})`, [
    period.end,
    period.start,
  ]);
  // This also finds the posted run of this very period: wages in the books are not replaced by a
  // calculation.
  const posted = others.find(({ status }) => status === 'posted' || status === 'paid');
  if (posted) {
    refuse(409, 'PAYROLL_POSTED', [
      'The wages from {from} to {to} are posted already, as {run}. Reverse that run first.',
      { from: String(posted.period_start), to: String(posted.period_end), run: String(posted.run_no) },
    ]);
  }
  // An approved run of the same period is let through. It is replaced below by a calculated one,
  // which has to be approved again.
  const approved = others.find((other) => other.status === 'approved' && other.period_id !== periodId);
  if (approved) {
    refuse(409, 'PAYROLL_APPROVED', [
      'These days are part of {run}, which is approved. Post it, or calculate its own period again first.',
      { run: String(approved.run_no) },
    ]);
  }
  // The figures are worked out before any older run is touched, so a refusal here or in the next
  // two checks leaves those runs as they were.
  const slips = paySlips(call, period);
  if (slips.length === 0)
    refuse(422, 'NOBODY_EMPLOYED', 'Nobody was employed in this period. Check their hire dates under Employees.');
  // An employer contribution alone is enough for a run: somebody paid by the day may have no day
  // recorded and still have a fixed contribution agreed.
  if (slips.every(({ amounts }) => amounts.gross_minor + amounts.employer_contributions_minor === 0n)) {
    refuse(422, 'NOTHING_EARNED', 'Nobody earned anything in this period. Is their attendance recorded?');
  }

  // It keeps its number, but not its id: nobody approves or posts figures that changed since they looked at them.
  const own = others.find(({ period_id }) => period_id === periodId);
  const id = uuidv7();
  // Only calculated runs of other periods, and the calculated or approved run of this one, are
  // left at this point. The others are cancelled and keep their number and payslips.
  for (const other of others) {
    const otherId = String(other.id);
    if (other === own) {
      // The own run is deleted, not cancelled, because run numbers are unique and the new row
      // takes over its number.
      book.run('DELETE FROM server_payslips WHERE run_id = ?', [otherId]);
      book.run('DELETE FROM server_payroll_runs WHERE id = ?', [otherId]);
    } else setStatus(call, otherId, 'cancelled');
  }
  // Totals add up figures that were already rounded for each person. On each payslip gross equals
  // tax, deductions, recovered advances and net pay together, so the same holds for the run, and
  // the journal entry in postRun balances.
  const total = (field: keyof (typeof slips)[number]['amounts']) =>
    Number(sum(slips.map(({ amounts }) => amounts[field])));
  const totals = {
    status: 'calculated',
    gross_minor: total('gross_minor'),
    tax_withheld_minor: total('tax_minor'),
    employee_deductions_minor: total('deductions_minor'),
    advances_recovered_minor: total('advances_recovered_minor'),
    employer_contributions_minor: total('employer_contributions_minor'),
    net_pay_minor: total('net_pay_minor'),
  };
  const { period_start, period_end, payment_date } = row as Record<string, string>;
  // A new number is drawn only for a period without a live run, so calculating again leaves no
  // gap.
  const run_no = own ? String(own.run_no) : nextNumber(call, 'SAL');
  insert(book, 'server_payroll_runs', {
    id,
    run_no,
    period_id: periodId,
    period_start,
    period_end,
    payment_date,
    ...totals,
  } as SqlRow);
  // Payslips go in in the order that paySlips gave them. needPresentWages reads them back by rowid
  // and compares both lists place by place, so this order must stay.
  for (const { amounts, ...slip } of slips) {
    const minor = Object.entries(amounts).map(([name, amount]) => [name, Number(amount)]);
    insert(book, 'server_payslips', { id: uuidv7(), run_id: id, ...slip, ...Object.fromEntries(minor) });
  }
  // This has to follow the insert, because trail looks the run up to get its number.
  trail(call, id, 'create');
  return id;
}

/**
 * Works out a payslip for each person with pay agreed on at least one day of their employment in
 * the period. It stores nothing itself: calculateRun saves the result, and needPresentWages
 * compares it with what was saved. One person without any agreed pay refuses the whole run.
 */
function paySlips(call: LedgerCall, period: Period) {
  const { book, tenant } = call;
  const { start, end, payday } = period;
  // The payday counts, not the days worked: December wages with a payday of 5 January ask for the
  // schedule of 5 January.
  const { basis, brackets } = scheduleOn(call, payday);
  // Somebody hired on the last day or leaving on the first is still included. The fixed order
  // matters, as stored payslips are compared with this list by position.
  const people = book.all(
    `SELECT * FROM employees WHERE tenant_id = ? AND hire_date <= ?
     AND (termination_date IS NULL OR termination_date >= ?) ORDER BY employee_no, id`,
    [tenant.id, end, start],
  );
  return people.flatMap((employee) => {
    const employeeId = String(employee.id);
    const terms = termsOf(call, employeeId);
    // One agreement that begins by the last day is enough here, even if it covers only part of the
    // period. Those that begin later don't count.
    if (!terms.some(({ from }) => from <= end)) {
      refuse(422, 'COMPENSATION_MISSING', [
        'No pay is agreed with {name} for this period. Enter it with the employees first.',
        { name: String(employee.name) },
      ]);
    }
    const earned = earn({
      start,
      end,
      hired: String(employee.hire_date),
      left: employee.termination_date === null ? null : String(employee.termination_date),
      terms,
      worked: workedDays(call, employeeId, period),
      // Unpaid leave reduces only pay for a calendar period.
      unpaid: terms.some(({ basis }) => basis === 'calendar_period') ? unpaidDays(call, employeeId, period) : new Map(),
    });
    // This happens when no agreement covers a day of employment: pay agreed from the 20th for
    // somebody who left on the 10th. They get no payslip, and readRun names them under not_agreed.
    if (!earned) return [];
    // Tax comes first. Nothing is kept back that wasn't earned.
    const tax = withhold(earned.gross, brackets);
    // With gross pay of 50000, tax of 5000 and agreed deductions of 48000, only 45000 is deducted,
    // and nothing is left for advances or net pay. Tax is at most the gross pay, so the remainder
    // is not negative.
    const deductions = least(earned.deductions, earned.gross - tax);
    // Only the sum goes on the payslip. How it is split among the advances is worked out again
    // when the run is posted.
    const recovered = sum(
      recoveries(call, employeeId, payday, earned.gross - tax - deductions).map(({ amount }) => BigInt(amount)),
    );
    return [
      {
        employee_id: employeeId,
        pay_basis: earned.basis,
        contract_minor: earned.contract === null ? null : Number(earned.contract),
        tax_rule_basis: basis,
        amounts: {
          absence_minor: earned.absence,
          base_salary_minor: earned.base,
          overtime_minor: earned.overtime,
          allowances_minor: earned.allowances,
          gross_minor: earned.gross,
          tax_minor: tax,
          deductions_minor: deductions,
          advances_recovered_minor: recovered,
          net_pay_minor: earned.gross - tax - deductions - recovered,
          employer_contributions_minor: earned.employer,
        } satisfies Readonly<Record<SlipAmount | 'absence_minor', bigint>>,
      },
    ];
  });
}

/** What each advance that was open by payday gets back out of this much pay: its instalment, the oldest first. */
function recoveries(
  { book }: LedgerCall,
  employeeId: string,
  payday: string,
  pay: bigint,
): { id: string; date: string; amount: number }[] {
  // What is left of the pay passes from one advance to the next. Pay of 700 against 500 and 400
  // due gives 500 to the older and 200 to the newer; a third would be returned with 0.
  let left = Number(pay);
  // MIN with two arguments takes the smaller value within a row: with an instalment of 500 and 300
  // outstanding, 300 is due, so no advance gets back more than is owed.
  const open = book.all(
    `SELECT id, advance_date, MIN(installment_minor, outstanding_minor) AS due FROM server_employee_advances
     WHERE employee_id = ? AND advance_date <= ? AND status = 'open' AND outstanding_minor > 0
     ORDER BY advance_date, rowid`,
    [employeeId, payday],
  );
  return open.map(({ id, advance_date, due }) => {
    const amount = Math.min(left, Number(due));
    left -= amount;
    return { id: String(id), date: String(advance_date), amount };
  });
}

/** Refuses wages that come to something else by now: the day of a leave may have been put right since they were calculated. */
function needPresentWages(call: Call, run: SqlRow, amounts: readonly string[]): void {
  const [start, end, payday] = [run.period_start, run.period_end, run.payment_date].map(String) as [
    string,
    string,
    string,
  ];
  // Everything is compared as text, because the stored amounts are numbers and the new ones
  // bigint: both 4500 and 4500n become 4500. The employee comes first, so that equal amounts of
  // two different people don't match.
  const figures = (slip: object) => ['employee_id', ...amounts].map((name) => String(Reflect.get(slip, name)));
  // The amounts are nested in a new payslip but are plain columns in a stored one, so they are
  // spread to the same level.
  const now = paySlips(call, { start, end, payday }).map((slip) => figures({ ...slip, ...slip.amounts }));
  const slips = call.book.all('SELECT * FROM server_payslips WHERE run_id = ? ORDER BY rowid', [run.id ?? null]);
  // Both lists turn into one text joined by commas. A person more or fewer counts as a change, and
  // so does another order after employees were renumbered.
  if (String(now) === String(slips.map(figures))) return;
  refuse(
    409,
    'WAGES_CHANGED',
    'Pay, attendance, leave, advances or tax changed since these wages were calculated. Calculate them again.',
  );
}

/**
 * Compares all amounts of the payslips, recovered advances and net pay included, before the status
 * changes. Repeating the request for an approved run does nothing and leaves no second trace in
 * the audit.
 */
export function approveRun(call: Call, id: string): void {
  const run = findRun(call, id);
  const { status, run_no } = run;
  if (status === 'approved') return;
  if (status !== 'calculated')
    refuse(409, 'RUN_STATUS', [
      '{number} is {status}, so there is nothing to approve.',
      { number: String(run_no), status: [String(status)] },
    ]);
  needPresentWages(call, run, SLIP_AMOUNTS);
  setStatus(call, id, 'approved');
  trail(call, id, 'approve');
}

/** Wages become an expense, and are owed from now on: to the employees, the tax office and whoever gets the deductions. */
export function postRun(call: Call, id: string): void {
  const { book } = call;
  const run = findRun(call, id);
  // A repeated request finds the work done and ends without an error.
  if (run.status === 'posted' || run.status === 'paid') return;
  if (run.status !== 'approved')
    refuse(409, 'RUN_STATUS', [
      '{number} is {status}. Approve it before it is posted.',
      { number: String(run.run_no), status: [String(run.status)] },
    ]);
  // Leave, a raise or a schedule may have been taken back since the approval. Advances are looked at below, one by one.
  needPresentWages(call, run, ['gross_minor', 'tax_minor', 'deductions_minor', 'employer_contributions_minor']);
  // Its note names the month, also where the books of that month are closed.
  const date = openDayFrom(call, String(run.period_end));
  // Gathers what is recovered from advances lent after the posting date, and the latest day on
  // which one was lent. Wages posted on 31 January with a payday of 5 February can recover an
  // advance of 3 February.
  const later = { amount: 0, date };
  for (const slip of book.all('SELECT * FROM server_payslips WHERE run_id = ?', [id])) {
    const recovered = BigInt(Number(slip.advances_recovered_minor));
    // Recovered advances and net pay together are what was left after tax and deductions, the same
    // amount that paySlips handed to recoveries.
    const pay = recovered + BigInt(Number(slip.net_pay_minor));
    const parts = recoveries(call, String(slip.employee_id), String(run.payment_date), pay);
    // Only the sum has to agree, since the payslip keeps no split.
    if (sum(parts.map(({ amount }) => BigInt(amount))) !== recovered) {
      refuse(
        409,
        'ADVANCES_CHANGED',
        'The advances of an employee changed since this run was calculated. Calculate it again.',
      );
    }
    for (const { id: advance_id, date: lentOn, amount } of parts) {
      // An advance for which no pay was left gets no row; the table accepts only amounts above
      // zero.
      if (amount === 0) continue;
      if (lentOn > date) {
        later.amount += amount;
        later.date = laterOf(later.date, lentOn);
      }
      // The exact part is kept for each advance, so that reverseRun can give back the same
      // amounts.
      insert(book, 'server_advance_recoveries', { payslip_id: slip.id as string, advance_id, amount_minor: amount });
      recover(call, advance_id, amount);
    }
  }
  const amount = (field: string) => Number(run[field]);
  // Both entries name the run as their source. The run itself stores only the id of the first, and
  // reverseRun finds the second through this source.
  const terms = {
    reference: String(run.run_no),
    memo: entryNote('Wages from {from} to {to}', {
      from: dayText(String(run.period_start)),
      to: dayText(String(run.period_end)),
    }),
    source: { type: 'payroll_run', id },
  };
  // Gross pay of 50000 and contributions of 3000 are debited. Credits are 5000 tax, 3000
  // contributions, 2000 deductions, 1000 advances and 42000 net pay, 53000 on both sides. If 400
  // of the advances was lent later, advances get 600 and net pay 42400, and the total stays.
  const entry = postJournalEntry(call, {
    ...terms,
    date,
    lines: [
      { account: AccountCode.SalariesExpense, debit: amount('gross_minor') },
      { account: AccountCode.EmployerPayrollTaxExpense, debit: amount('employer_contributions_minor') },
      { account: AccountCode.EmployeeTaxPayable, credit: amount('tax_withheld_minor') },
      { account: AccountCode.EmployerTaxPayable, credit: amount('employer_contributions_minor') },
      { account: AccountCode.EmployeeDeductionsPayable, credit: amount('employee_deductions_minor') },
      { account: AccountCode.EmployeeAdvances, credit: amount('advances_recovered_minor') - later.amount },
      { account: AccountCode.NetPayClearing, credit: amount('net_pay_minor') + later.amount },
    ],
  });
  // At the end of the month nobody had lent that yet, and all of the wages was owed.
  if (later.amount > 0) {
    // Moves those 400 from the wages owed to the advances. One entry serves all later advances,
    // dated from the latest of them, so that none is credited before it was lent.
    postJournalEntry(call, {
      ...terms,
      date: openDayFrom(call, later.date),
      lines: [
        { account: AccountCode.NetPayClearing, debit: later.amount },
        { account: AccountCode.EmployeeAdvances, credit: later.amount },
      ],
    });
  }
  book.run("UPDATE server_payroll_runs SET status = 'posted', journal_entry_id = ? WHERE id = ?", [entry, id]);
  trail(call, id, 'post');
}

/** Takes the wages back, with what was paid of them: the corrected run is paid anew. */
export function reverseRun(
  call: Call,
  id: string,
  { reason, date }: { reason: string; date: string | undefined },
): string {
  const { book } = call;
  const run = findRun(call, id);
  // A run that was not posted has no entry, and this becomes the text null. The status check below
  // refuses such a run before the value is used.
  const entry = String(run.journal_entry_id);
  // A run that is already reversed skips every step in here, so advances are not raised twice. Its
  // answer then rests on how reverseJournalEntry treats an entry that it has reversed before.
  if (run.status !== 'reversed') {
    if (run.status !== 'posted' && run.status !== 'paid') {
      refuse(409, 'RUN_STATUS', [
        '{number} is {status}, so there is nothing to reverse.',
        { number: String(run.run_no), status: [String(run.status)] },
      ]);
    }
    // This can be later than the end of the period, when the books of that month were closed at
    // posting.
    const first = dayOf(call, run);
    // The corrected run belongs to the same month, which then shows these wages once. Nobody can post it in one that is locked.
    const day = date ?? (isLocked(call, first) ? openDayFrom(call, first) : first);
    // Only a day chosen here is checked for a closed period. A date that the caller named goes on
    // to the journal as it is.
    if (!date && isClosed(call, day)) {
      refuse(409, 'PERIOD_CLOSED', [
        'These wages belong to {date}, whose fiscal period is closed. Reopen that period first, so that the corrected wages can take their place, or enter a reversal date.',
        { date: first },
      ]);
    }
    // The day of the wages itself is allowed. The check holds for a named date too.
    if (day < first) {
      refuse(422, 'REVERSAL_DATE', ['Wages of {date} cannot be reversed before that day.', { date: first }]);
    }
    // The money left when it did: no day on which it was counted, or agreed with the bank, changes.
    reversePayments(call, id, { reason, date: date ?? call.today });
    // The stored parts are read instead of calling recoveries again, which would go by what is
    // outstanding now and could split the amount differently.
    const recovered = book.all(
      `SELECT r.advance_id, r.amount_minor FROM server_advance_recoveries r
       JOIN server_payslips s ON s.id = r.payslip_id WHERE s.run_id = ?`,
      [id],
    );
    // A negative amount undoes the recovery that postRun made with the positive one.
    for (const { advance_id, amount_minor } of recovered) recover(call, String(advance_id), -Number(amount_minor));
    setStatus(call, id, 'reversed');
    // These are further entries with this run as their source, such as the one for advances lent
    // later. They are reversed without a date of their own; the id of the main reversal is what
    // the caller gets.
    const others = entriesOf(call, 'payroll_run', id).filter((other) => other !== entry);
    for (const other of others) reverseJournalEntry(call, other, { memo: reason });
    const reversal = reverseJournalEntry(call, entry, { date: day, memo: reason });
    trail(call, id, 'reverse');
    return reversal.id;
  }
  return reverseJournalEntry(call, entry).id;
}

/** The day on which wages stand in the books, or belong to them. */
const dayOf = ({ book }: LedgerCall, { journal_entry_id: entry, period_end }: SqlRow): string =>
  String((entry && book.get('SELECT entry_date FROM journal_entries WHERE id = ?', [entry])?.entry_date) ?? period_end);

/**
 * Refuses instead of returning nothing, so callers use the row at once. It carries the paid and
 * remaining sums as well as the stored columns.
 */
export const findRun = ({ book }: LedgerCall, id: string): SqlRow =>
  book.get(`${SELECT} WHERE r.id = ?`, [id]) ??
  refuse(
    404,
    'RUN_NOT_FOUND',
    'There is no such payroll run. If it was calculated again meanwhile, open the list again.',
  );

/**
 * Writes any status without looking at the one before. Whether the step is allowed is for the
 * caller to check first.
 */
export const setStatus = ({ book }: LedgerCall, id: string, status: string) =>
  book.run('UPDATE server_payroll_runs SET status = ? WHERE id = ?', [status, id]);

/**
 * The number is read from the stored run, so the run must exist when this is called.
 */
export const trail = (call: Call, id: string, action: 'create' | 'approve' | 'post' | 'reverse') =>
  recordChange(call, { entity: 'payroll_run', id, action, reference: String(findRun(call, id).run_no) });

/**
 * Math.min throws on bigint, hence this comparison.
 */
const least = (one: bigint, other: bigint) => (one < other ? one : other);

/**
 * Runs that still claim their days. Cancelled and reversed ones are left out, so that the same
 * days can be calculated again.
 */
const LIVE = "'calculated', 'approved', 'posted', 'paid'";

/**
 * Reversed payments don't count: of 42000 net pay with 20000 paid and another 5000 reversed, 22000
 * remains. Without COALESCE a run with no payments would give NULL for both sums. It refers to r,
 * so it works only inside a query that names the runs so.
 */
const PAID = `COALESCE((SELECT SUM(p.amount_minor) FROM server_payroll_payments p
  WHERE p.run_id = r.id AND p.reversal_entry_id IS NULL), 0)`;
/**
 * Callers append their own WHERE and ORDER BY. The batch status is NULL unless a batch of the run
 * is submitted.
 */
const SELECT = `SELECT r.*, ${PAID} AS net_paid_minor, r.net_pay_minor - ${PAID} AS net_remaining_minor,
    (SELECT b.status FROM server_payroll_batches b WHERE b.run_id = r.id AND b.status = 'submitted') AS batch_status
  FROM server_payroll_runs r`;

/**
 * Hands on only the columns named here, so a new one has to be added to this list as well.
 */
const tellRun = (row: SqlRow): ReadAs<RunRow> => ({
  ...tell(row, 'id run_no period_id period_start period_end payment_date status gross_minor tax_withheld_minor'),
  ...tell(row, 'employee_deductions_minor advances_recovered_minor employer_contributions_minor net_pay_minor'),
  ...tell(row, 'net_paid_minor net_remaining_minor journal_entry_id batch_status'),
});

/** Nobody enters bonuses: they are among the allowances. */
type SlipAmount = Exclude<PayField, 'bonuses_minor'>;
/**
 * The same list picks what readRun shows and approveRun compares, and makes columns of the payslip
 * table below. A field added to the pay lines therefore also needs a column in tables that exist
 * already.
 */
const SLIP_AMOUNTS = PAY_LINES.flatMap(([, field]): SlipAmount[] => (field === 'bonuses_minor' ? [] : [field]));

/**
 * Runs hold a copy of their period's days, which calculateRun takes over, so overlaps are found
 * without a join. Each person has at most one payslip in a run, and the checks reject negative
 * amounts. The contract amount may be NULL, for pay that depends only on recorded work.
 */
export const payrollMigration: Migration = {
  id: '2026-12-28 payroll runs',
  sql: `
    CREATE TABLE server_payroll_periods (
      id TEXT PRIMARY KEY,
      period_start TEXT NOT NULL,
      period_end TEXT NOT NULL,
      payment_date TEXT NOT NULL,
      UNIQUE (period_start, period_end, payment_date)
    );
    CREATE TABLE server_payroll_runs (
      id TEXT PRIMARY KEY,
      run_no TEXT NOT NULL UNIQUE,
      period_id TEXT NOT NULL,
      period_start TEXT NOT NULL,
      period_end TEXT NOT NULL,
      payment_date TEXT NOT NULL,
      status TEXT NOT NULL,
      gross_minor INTEGER NOT NULL,
      tax_withheld_minor INTEGER NOT NULL,
      employee_deductions_minor INTEGER NOT NULL,
      advances_recovered_minor INTEGER NOT NULL,
      employer_contributions_minor INTEGER NOT NULL,
      net_pay_minor INTEGER NOT NULL,
      journal_entry_id TEXT
    );
    CREATE INDEX server_payroll_runs_period ON server_payroll_runs (period_end);
    CREATE TABLE server_payslips (
      id TEXT PRIMARY KEY,
      run_id TEXT NOT NULL,
      employee_id TEXT NOT NULL,
      pay_basis TEXT NOT NULL,
      contract_minor INTEGER,
      absence_minor INTEGER NOT NULL,
      tax_rule_basis TEXT NOT NULL,
      ${SLIP_AMOUNTS.map((name) => `${name} INTEGER NOT NULL CHECK (${name} >= 0)`).join(',\n      ')},
      UNIQUE (run_id, employee_id)
    );
    CREATE TABLE server_advance_recoveries (
      payslip_id TEXT NOT NULL,
      advance_id TEXT NOT NULL,
      amount_minor INTEGER NOT NULL CHECK (amount_minor > 0),
      PRIMARY KEY (payslip_id, advance_id)
    ) WITHOUT ROWID;
    CREATE TABLE server_payroll_payments (
      id TEXT PRIMARY KEY,
      run_id TEXT NOT NULL,
      payment_date TEXT NOT NULL,
      amount_minor INTEGER NOT NULL CHECK (amount_minor > 0),
      from_account TEXT NOT NULL,
      journal_entry_id TEXT NOT NULL,
      reversal_entry_id TEXT
    );
    CREATE INDEX server_payroll_payments_run ON server_payroll_payments (run_id);
    CREATE TABLE server_payroll_batches (
      id TEXT PRIMARY KEY,
      run_id TEXT NOT NULL,
      payment_date TEXT NOT NULL,
      account_id TEXT NOT NULL,
      total_minor INTEGER NOT NULL,
      external_reference TEXT,
      status TEXT NOT NULL,
      payment_id TEXT
    );
  `,
};
