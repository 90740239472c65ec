/*
 * Lends money to employees and follows each advance until it is recovered, written off or taken
 * back. An advance is a row in `server_employee_advances` beside a journal entry on the employee
 * advances account, and the functions here change both together, so that the two tell the same
 * amount. Repayments and write-offs pass the checks of `openAdvance`, then `settle` posts the
 * entry and `recover` lowers what is outstanding; `undoSettlement` runs `recover` with the sign
 * turned. Taking an advance back reverses its first entry instead, which is allowed only while
 * nothing of it was settled.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { Advance } from '../../../public/modules/payroll/advances.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { refuse } from '../../http/refusal.ts';
import { postJournalEntry, type ReversalTerms, reversalOf, reverseJournalEntry } from '../accounts/journal.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { nextNumber } from '../document-numbers.ts';
import { entriesOf } from '../documents.ts';
import { worksOn } from '../employees.ts';
import type { LedgerCall } from '../feed.ts';
import { findMaster } from '../masters.ts';
import { tell } from '../record.ts';
import type { Reversal } from '../reversals.ts';

/** Money lent to an employee: the business is owed it, until it is kept back from their wages. */
export interface NewAdvance {
  /** The id that the screen gave it. */
  readonly advanceNo: string;
  readonly employeeId: string;
  readonly date: string;
  /**
   * In minor units of the currency. The row starts with this as its principal and as what is
   * outstanding.
   */
  readonly amountMinor: number;
  /** What each payroll run keeps back. */
  readonly installmentMinor: number;
  /**
   * The entry credits this account. The row doesn't keep it, so `lendToAnother` has to read it
   * back from the journal.
   */
  readonly cashAccountId: string;
}

export function postAdvance(call: LedgerCall, advance: NewAdvance): void {
  const { advanceNo, employeeId, date, amountMinor, installmentMinor, cashAccountId } = advance;
  const employee = findMaster(call, 'employee', employeeId);
  // Employment is judged on the day of the advance, not on today, so the date decides whether an
  // entry made later is accepted.
  if (!employee || !worksOn(employee, date)) refuse(422, 'EMPLOYEE_INACTIVE', 'Choose an employee who works here now.');
  // An equal amount passes: 5000 lent with an installment of 5000 is kept back in one run.
  if (installmentMinor > amountMinor) {
    refuse(422, 'INSTALLMENT_TOO_LARGE', 'No payroll run can keep back more than was advanced.');
  }
  // This id ties the row to its journal entry through `source`; `advanceNo` is only the screen's
  // key for finding the row.
  const id = uuidv7();
  insert(call.book, 'server_employee_advances', {
    id,
    advance_no: advanceNo,
    employee_id: employeeId,
    advance_date: date,
    principal_minor: amountMinor,
    outstanding_minor: amountMinor,
    installment_minor: installmentMinor,
    status: 'open',
  });
  postJournalEntry(call, {
    date,
    reference: nextNumber(call, 'ADV'),
    memo: entryNote('Advance to {name}', { name: String(employee.name) }),
    source: { type: 'employee_advance', id },
    lines: [
      { account: AccountCode.EmployeeAdvances, debit: amountMinor },
      { account: cashAccountId, credit: amountMinor },
    ],
  });
}

/** Takes an advance back of which nothing was recovered yet, as if it had never been paid. */
export function reverseAdvance(
  call: LedgerCall,
  id: string,
  { reversalId, memo, ...terms }: Reversal & Pick<ReversalTerms, 'date' | 'despite'>,
) {
  const { status, outstanding_minor, principal_minor, employee_name } = findAdvance(call, 'id', id);
  const [entry = ''] = entriesOf(call, 'employee_advance', id);
  // The reversal that the entry already has, if any. The same id as `reversalId` means that the
  // request came a second time, and it goes through; another id is refused.
  const before = reversalOf(call, entry);
  if (before && before !== reversalId) refuse(409, 'ADVANCE_REVERSED', 'This advance was taken back before.');
  // Skipped for a repeated request: the first one left the row void with nothing outstanding, so
  // this check would refuse it.
  if (!before && (status !== 'open' || outstanding_minor !== principal_minor)) {
    // Serves only the wording of the refusal. It finds the latest posted payroll run that kept
    // something back; without one, the advance was settled by a repayment or a write-off.
    const wages = call.book.get(
      `SELECT r.run_no FROM server_advance_recoveries a JOIN server_payslips s ON s.id = a.payslip_id
       JOIN server_payroll_runs r ON r.id = s.run_id AND r.status = 'posted' WHERE a.advance_id = ? ORDER BY r.period_end DESC`,
      [id],
    );
    refuse(
      409,
      'ADVANCE_RECOVERED',
      wages
        ? ['Part of this advance was taken off the wages {run}. Take those back first.', { run: String(wages.run_no) }]
        : 'Part of this advance was paid back or written off. Take that back in the journal first.',
    );
  }
  const reversal = reverseJournalEntry(call, entry, { id: reversalId, memo, ...terms });
  // The principal stays as it was, and a repeated request writes the same values again.
  call.book.run("UPDATE server_employee_advances SET status = 'void', outstanding_minor = 0 WHERE id = ?", [id]);
  return { id, reversal_entry_id: reversal.id, replayed: reversal.replayed, employee_name: String(employee_name) };
}

/**
 * Takes an advance back that was entered for the wrong employee, and enters it for the right one: the money moved once, as the bank
 * says, so that this can be done behind the lock of its account, too.
 */
export function lendToAnother(call: LedgerCall, id: string, employeeId: string, reversal: Reversal) {
  const { advance_date, employee_id, ...advance } = findAdvance(call, 'id', id);
  if (employee_id === employeeId) refuse(422, 'SAME_EMPLOYEE', 'This advance is theirs already. Choose somebody else.');
  // One day serves both the reversal and the new advance, so the account loses and gains the same
  // amount on the same date.
  const date = reversalDay(call, String(advance_date));
  const reversed = reverseAdvance(call, id, { ...reversal, date, despite: 'statement' });
  // The first request has entered the new advance already. Going on would lend the money a second
  // time, under a fresh `advanceNo`.
  if (reversed.replayed) return reversed;
  // `postAdvance` writes a single credit line, so this finds the account that the money came from.
  const paidFrom = call.book.get(
    'SELECT account_id FROM journal_lines WHERE journal_entry_id = ? AND credit_minor > 0',
    entriesOf(call, 'employee_advance', id).slice(0, 1),
  );
  postAdvance(call, {
    advanceNo: uuidv7(),
    employeeId,
    date,
    amountMinor: Number(advance.principal_minor),
    installmentMinor: Number(advance.installment_minor),
    cashAccountId: String(paidFrom?.account_id),
  });
  return reversed;
}

/** How an advance is settled without wages. */
interface Settlement {
  /** The id that the screen gave the request; the entry has it, too. */
  readonly id: string;
  readonly date: string;
  readonly memo: string;
}

/** Gives up what an employee still owes. */
export function writeOffAdvance(call: LedgerCall, advanceId: string, terms: Settlement): void {
  // All that is left, not the principal: of 10000 lent and 4000 recovered, 6000 is written off.
  const amount = Number(openAdvance(call, advanceId, terms.date).outstanding_minor);
  settle(call, advanceId, {
    ...terms,
    amount,
    account: AccountCode.BadDebtsExpense,
    type: 'employee_advance_write_off',
  });
  // Must come after `settle`: there `recover` brings the outstanding amount to zero and sets the
  // status to `recovered`, which this replaces.
  call.book.run("UPDATE server_employee_advances SET status = 'written_off' WHERE id = ?", [advanceId]);
}

/** Takes in money that an employee brings back, all of it or a part. Wages keep back only the rest. */
export function repayAdvance(
  call: LedgerCall,
  advanceId: string,
  { id, date, amount, account }: Omit<Settlement, 'memo'> & { readonly amount: number; readonly account: string },
): string {
  const { outstanding_minor, employee_name } = openAdvance(call, advanceId, date);
  // Paying exactly what is outstanding is allowed and closes the advance.
  if (amount > Number(outstanding_minor)) {
    refuse(422, 'ADVANCE_OVERPAID', 'This is more than is outstanding of this advance.');
  }
  const name = String(employee_name);
  const memo = entryNote('Advance paid back by {name}', { name });
  settle(call, advanceId, { id, date, memo, amount, account, type: 'employee_advance_repayment' });
  return name;
}

function openAdvance(call: LedgerCall, id: string, date: string): SqlRow {
  const advance = findAdvance(call, 'id', id);
  if (advance.status !== 'open' || Number(advance.outstanding_minor) === 0) {
    refuse(409, 'ADVANCE_SETTLED', 'Nothing of this advance is outstanding any more.');
  }
  // Dates are compared as text, which follows the calendar as long as both are written year first.
  // The same day is accepted.
  if (date < String(advance.advance_date)) {
    refuse(422, 'ADVANCE_DATE', 'An advance cannot be settled before it was paid.');
  }
  return advance;
}

function settle(
  call: LedgerCall,
  advanceId: string,
  { type, amount, account, ...entry }: Settlement & { type: string; amount: number; account: string },
): void {
  // `entry` carries the id of the request, the date and the memo, while `source` points to the
  // advance. A write-off of 6000 debits bad debts and credits employee advances with 6000.
  postJournalEntry(call, {
    ...entry,
    reference: nextNumber(call, 'ADV'),
    source: { type, id: advanceId },
    lines: [
      { account, debit: amount },
      { account: AccountCode.EmployeeAdvances, credit: amount },
    ],
  });
  // The status is chosen by the amount before the update: with 6000 outstanding, 2000 leaves 4000
  // and `open`, while 6000 leaves zero and `recovered`.
  recover(call, advanceId, amount);
}

/** An employee owes so much less of an advance, or more where it is taken back. */
export const recover = ({ book }: LedgerCall, advanceId: string, amount: number) =>
  book.run(
    `UPDATE server_employee_advances SET outstanding_minor = outstanding_minor - ?1,
     status = CASE WHEN outstanding_minor = ?1 THEN 'recovered' ELSE 'open' END WHERE id = ?2`,
    [amount, advanceId],
  );

/** The employee owes again what an entry had settled. */
export function undoSettlement(call: LedgerCall, advanceId: string, entryId: string): void {
  // `settle` writes one debit line, so the sum of the debits is the amount that was settled.
  const settled = call.book.get('SELECT SUM(debit_minor) AS total FROM journal_lines WHERE journal_entry_id = ?', [
    entryId,
  ]);
  // A negative amount adds to the debt: from zero, -6000 gives 6000 outstanding. It can't equal
  // what was outstanding, so the status becomes `open`, also after a write-off.
  recover(call, advanceId, -Number(settled?.total));
}

/** The latest first. */
export const listAdvances = (call: LedgerCall) =>
  call.book.all(`${SELECT} ORDER BY a.advance_date DESC, a.rowid DESC`).map((row) => tellAdvance(call, row));

export const readEmployeeAdvance = (call: LedgerCall, advanceNo: string) =>
  tellAdvance(call, findAdvance(call, 'advance_no', advanceNo));

export const advanceDay = (call: LedgerCall, id: string): string => String(findAdvance(call, 'id', id).advance_date);

/**
 * The principal is read under two names, since the answer of `tellAdvance` carries both.
 */
const SELECT = `SELECT a.*, a.principal_minor AS amount_minor, e.name AS employee_name
  FROM server_employee_advances a JOIN employees e ON e.id = a.employee_id`;

/**
 * The column becomes part of the SQL text, so its type admits just these two names; the value is
 * bound.
 */
const findAdvance = ({ book }: LedgerCall, column: 'id' | 'advance_no', value: string): SqlRow =>
  book.get(`${SELECT} WHERE a.${column} = ?`, [value]) ?? refuse(404, 'ADVANCE_NOT_FOUND', 'There is no such advance.');

function tellAdvance(call: LedgerCall, row: SqlRow) {
  // The first entry is the one that paid the advance out. Without one, `posted_entry_id` is null
  // and the lookup of the reference matches no row.
  const [entry = null] = entriesOf(call, 'employee_advance', String(row.id));
  return {
    ...tell(
      row,
      'id advance_no employee_id employee_name advance_date amount_minor principal_minor outstanding_minor installment_minor status',
    ),
    currency: call.tenant.currency,
    /** The number that people know it by. */
    reference: call.book.get('SELECT reference FROM journal_entries WHERE id = ?', [entry])?.reference,
    posted_entry_id: entry,
  } satisfies ReadAs<Advance>;
}
