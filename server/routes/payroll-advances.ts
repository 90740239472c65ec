/*
 * Serves the calls that list, pay out, reverse, write off and collect employee advances, and
 * defines the table that holds them. Each post reads its body through one of the readers below,
 * fills in a missing id or day, and hands the bookkeeping to the ledger. Paying out, writing off
 * and repaying ask askedBefore first, then go in a fixed order: date check, booking, trail. A
 * repeated call skips all three and still gets its answer from the books. Reversing depends
 * instead on the replayed flag of its result.
 */
import { WAYS_TO_PAY } from '../../packages/accounting-core/ways-to-pay.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { recordChange } from '../business/audit.ts';
import { day, digits, id, oneOf, optional, record, text } from '../http/read.ts';
import { type Call, defineRoutes, get, post } from '../http/route.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import { needReversalDay, reversalDay } from '../ledger/accounts/reversal-day.ts';
import {
  advanceDay,
  lendToAnother,
  listAdvances,
  postAdvance,
  readEmployeeAdvance,
  repayAdvance,
  reverseAdvance,
  writeOffAdvance,
} from '../ledger/money/employee-advances.ts';
import { moneySource } from '../ledger/money/money-source.ts';
import { askedBefore } from '../ledger/versions.ts';
import type { Migration } from '../store/migrations.ts';

/** What employees got ahead of their wages. */

export const migrations: readonly Migration[] = [
  {
    id: '2026-12-27 employee advances',
    sql: `
      CREATE TABLE server_employee_advances (
        id TEXT PRIMARY KEY,
        advance_no TEXT NOT NULL UNIQUE,
        employee_id TEXT NOT NULL REFERENCES employees (id),
        advance_date TEXT NOT NULL,
        principal_minor INTEGER NOT NULL CHECK (principal_minor > 0),
        outstanding_minor INTEGER NOT NULL CHECK (outstanding_minor BETWEEN 0 AND principal_minor),
        installment_minor INTEGER NOT NULL CHECK (installment_minor > 0),
        status TEXT NOT NULL
      )`,
  },
];

/**
 * Starts at 1, which agrees with the CHECK on principal and instalment in the table: a zero is
 * turned down while the body is read, not by the database.
 */
const minor = digits({ min: 1 });

/**
 * The id is the advance's own number when the caller sends one. The last two fields belong
 * together: moneySource turns them into the one account that pays.
 */
const advance = record({
  id: optional(id),
  employee_id: id,
  amount_minor: minor,
  installment_minor: minor,
  advance_date: optional(day),
  from_account: oneOf(...WAYS_TO_PAY),
  cash_account_id: optional(id),
});

const reversal = record({
  id: optional(id),
  reason: optional(text(500)),
  expected_reversal_date: optional(day),
  /** The employee who really got it: it is entered for them at once. */
  for_employee_id: optional(id),
});

/**
 * The reason is required here, while a reversal may come without one: it becomes the memo of the
 * entry and the reference in the trail.
 */
const writeOff = record({ id: optional(id), reason: text(500, { min: 1 }), write_off_date: optional(day) });

const repayment = record({
  id: optional(id),
  amount_minor: minor,
  payment_date: optional(day),
  to_account: oneOf(...WAYS_TO_PAY),
  cash_account_id: optional(id),
});

export default defineRoutes(
  get('/payroll/advances', listAdvances),

  post('/payroll/advances', { body: advance }, (call) => {
    const { body } = call;
    // A missing id gets a new uuid each time this runs, so a caller that wants its repeat
    // recognised by id has to send one.
    const { id: advanceNo = uuidv7(), advance_date: date = call.today } = body;
    if (!askedBefore(call, advanceNo, body)) {
      // Comes ahead of the booking, so that a date that is turned down leaves nothing posted.
      confirmDate(call, date);
      postAdvance(call, {
        advanceNo,
        employeeId: body.employee_id,
        date,
        amountMinor: body.amount_minor,
        installmentMinor: body.installment_minor,
        cashAccountId: moneySource(call, { payment_method: body.from_account, cash_account_id: body.cash_account_id })
          .id,
      });
      // The advance is read back for the trail, since the body holds the employee's id but not the
      // name that trail writes.
      trail(call, 'post', readEmployeeAdvance(call, advanceNo));
    }
    return readEmployeeAdvance(call, advanceNo);
  }),

  post('/payroll/advances/:id/reverse', { body: reversal }, (call) => {
    const { id: reversalId, reason: memo, expected_reversal_date: expected, for_employee_id: employeeId } = call.body;
    // The day follows from the advance's own date and is held against the day the caller expected
    // before either branch below books anything.
    needReversalDay(reversalDay(call, advanceDay(call, call.params.id)), expected);
    // With an employee named, the advance moves to that person in one call; without one it is only
    // reversed. Both results carry replayed and what trail needs.
    const reversed = employeeId
      ? lendToAnother(call, call.params.id, employeeId, { reversalId, memo })
      : reverseAdvance(call, call.params.id, { reversalId, memo });
    if (!reversed.replayed) trail(call, 'reverse', reversed);
    return reversed;
  }),

  post('/payroll/advances/:id/write-off', { body: writeOff }, (call) => {
    const { id: entryId = uuidv7(), reason, write_off_date: date = call.today } = call.body;
    // The advance is named only in the path, so it is added here. Otherwise the same id and body
    // sent for two advances would look like one request.
    if (!askedBefore(call, entryId, { ...call.body, advance: call.params.id })) {
      confirmDate(call, date);
      writeOffAdvance(call, call.params.id, { id: entryId, date, memo: reason });
      trail(call, 'post', { id: call.params.id, employee_name: reason });
    }
    // The amount is read from the stored entry and not kept from the booking, so a repeat can tell
    // it too.
    return { id: call.params.id, journal_entry_id: entryId, written_off_minor: settledBy(call, entryId) };
  }),

  post('/payroll/advances/:id/repay', { body: repayment }, (call) => {
    // What is left in source is how the money came in: to_account and cash_account_id.
    const { id: entryId = uuidv7(), amount_minor: amount, payment_date: date = call.today, ...source } = call.body;
    if (!askedBefore(call, entryId, { ...call.body, advance: call.params.id })) {
      confirmDate(call, date);
      const account = moneySource(call, { payment_method: source.to_account, cash_account_id: source.cash_account_id });
      const name = repayAdvance(call, call.params.id, { id: entryId, date, amount, account: account.id });
      trail(call, 'post', { id: call.params.id, employee_name: name });
    }
    return { id: call.params.id, journal_entry_id: entryId, paid_back_minor: settledBy(call, entryId) };
  }),
);

/**
 * Adds up the debit side alone, which in a balanced entry equals the credit side. Debit lines of
 * 3000 and 2000 give the text '5000'.
 */
const settledBy = ({ book }: Call, entryId: string): string =>
  String(book.get('SELECT SUM(debit_minor) AS total FROM journal_lines WHERE journal_entry_id = ?', [entryId])?.total);

/**
 * Whatever comes as employee_name becomes the reference of the audit entry. Both fields are
 * unknown because callers pass database values as well as texts, hence the String calls.
 */
const trail = (
  call: Call,
  action: 'post' | 'reverse',
  { id, employee_name }: { id: unknown; employee_name: unknown },
) => recordChange(call, { entity: 'employee_advance', id: String(id), action, reference: String(employee_name) });
