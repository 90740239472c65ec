/*
 * Books the payment of net wages in the journal and keeps the run's status in step: paid once
 * nothing remains, posted again when a payment is taken back. payRun writes the entry and the
 * payment row; a batch reaches it through moveBatch and settleBatch at its pay step, and until
 * then is only a row with a total and a status. Reversal starts from the payment row, which leads
 * to the entry, the batch and the run. Withheld tax goes its own way: heldTax works out the
 * balance from journal lines, and remitTax pays out of it.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { laterOf } from '../../../packages/shared/calendar-day.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { Batch } from '../../../public/modules/payroll/batches.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { accountByCode, postJournalEntry, type ReversalTerms, reverseJournalEntry } from '../accounts/journal.ts';
import { nextNumber } from '../document-numbers.ts';
import type { LedgerCall } from '../feed.ts';
import { moneySource, type SourceChoice } from '../money/money-source.ts';
import { tell } from '../record.ts';
import { findRun, setStatus, trail } from './runs.ts';

/** Wages that were posted are paid here: by hand, or as one batch for the bank. Nothing sends money. */

export interface SalaryPayment {
  /**
   * Becomes the key of the payment row and the source id of its journal entry, so each leads to
   * the other.
   */
  readonly id: string;
  readonly date: string;
  readonly amountMinor: number;
  readonly source: SourceChoice;
}

/** Settles what is owed to employees; the wages themselves were an expense before. */
export function payRun(call: Call, runId: string, { id, date, amountMinor, source }: SalaryPayment): void {
  const run = findRun(call, runId);
  // Read before anything is posted, as both the limit below and the test for the last payment need
  // the figure from before this one.
  const left = Number(run.net_remaining_minor);
  if (run.status !== 'posted')
    refuse(409, 'RUN_STATUS', [
      '{number} is {status}, so no salaries of it are due.',
      { number: String(run.run_no), status: [String(run.status)] },
    ]);
  if (amountMinor > left) refuse(409, 'SALARY_OVERPAID', 'This is more than remains to be paid of these wages.');
  const account = moneySource(call, source);
  const entry = postJournalEntry(call, {
    date,
    reference: String(run.run_no),
    memo: entryNote('Salaries paid from {account}', { account: String(account.name) }),
    source: { type: 'payroll_payment', id },
    lines: [
      { account: AccountCode.NetPayClearing, debit: amountMinor },
      { account: account.id, credit: amountMinor },
    ],
  });
  insert(call.book, 'server_payroll_payments', {
    id,
    run_id: runId,
    payment_date: date,
    amount_minor: amountMinor,
    from_account: account.method,
    journal_entry_id: entry,
  });
  // With 90000 left, a payment of 90000 closes the run; one of 40000 leaves it posted, so that
  // payRun still accepts the rest.
  if (amountMinor === left) setStatus(call, runId, 'paid');
  trail(call, runId, 'post');
}

export const findPayment = ({ book }: LedgerCall, id: string): SqlRow =>
  book.get('SELECT * FROM server_payroll_payments WHERE id = ?', [id]) ??
  refuse(404, 'PAYMENT_NOT_FOUND', 'There is no such salary payment.');

/** Takes a payment back that never reached anybody. The wages are due again. */
export function reversePayment(
  call: Call,
  id: string,
  {
    reason,
    date,
    reversalId,
    despite,
  }: { reason: string; date?: string; reversalId?: string | undefined } & Pick<ReversalTerms, 'despite'>,
): string {
  const payment = findPayment(call, id);
  // A repeated request gets the first reversal's id, and nothing is posted twice.
  if (payment.reversal_entry_id) return String(payment.reversal_entry_id);
  // The reversal is never dated before the payment: asked for on 28 March against a payment of 31
  // March, it gets 31 March. Without a date, none is passed on.
  const { id: reversal } = reverseJournalEntry(call, String(payment.journal_entry_id), {
    id: reversalId,
    date: date && laterOf(date, String(payment.payment_date)),
    memo: reason,
    despite,
  });
  call.book.run('UPDATE server_payroll_payments SET reversal_entry_id = ? WHERE id = ?', [reversal, id]);
  // Matches only a batch that was settled by this payment, whether paid or reconciled by now. For
  // a payment without a batch it changes no row.
  call.book.run("UPDATE server_payroll_batches SET status = 'cancelled' WHERE payment_id = ?", [id]);
  // payRun and addBatch accept posted runs only, so this is what lets the wages be paid again.
  setStatus(call, String(payment.run_id), 'posted');
  trail(call, String(payment.run_id), 'reverse');
  return reversal;
}

/** All that was paid of a run. The corrected one is paid anew. */
export function reversePayments(call: Call, runId: string, reversal: { reason: string; date: string }): void {
  // Payments already reversed are left out.
  const paid = call.book.all('SELECT id FROM server_payroll_payments WHERE run_id = ? AND reversal_entry_id IS NULL', [
    runId,
  ]);
  for (const { id } of paid) reversePayment(call, String(id), { ...reversal, despite: 'lock' });
  // Batches still open have no payment yet, so the loop above can't reach them.
  call.book.run(`UPDATE server_payroll_batches SET status = 'cancelled' WHERE run_id = ? AND status IN (${OPEN})`, [
    runId,
  ]);
}

/** The latest first. */
export const listBatches = ({ book }: LedgerCall) =>
  book.all(`${BATCH} ORDER BY b.rowid DESC LIMIT 200`).map(tellBatch);

export interface NewBatch {
  readonly date: string;
  readonly accountId: string;
  readonly reference: string | undefined;
}

/** Prepares the payment of all that remains of a run. It reserves no money. */
export function addBatch(call: Call, runId: string, { date, accountId, reference }: NewBatch) {
  const run = findRun(call, runId);
  if (run.status !== 'posted' || Number(run.net_remaining_minor) === 0) {
    refuse(409, 'RUN_STATUS', ['Nothing remains to be paid of {number}.', { number: String(run.run_no) }]);
  }
  // A batch covers the whole remainder, so two open ones for a run would ask for the same wages
  // twice.
  if (call.book.get(`SELECT 1 FROM server_payroll_batches WHERE run_id = ? AND status IN (${OPEN})`, [runId])) {
    refuse(409, 'BATCH_OPEN', ['A payment batch for {number} is under way already.', { number: String(run.run_no) }]);
  }
  const id = uuidv7();
  // The total is what remains at this moment; settleBatch compares it with the run again before
  // paying. A reference of nothing but blanks is stored as null.
  insert(call.book, 'server_payroll_batches', {
    id,
    run_id: runId,
    payment_date: date,
    account_id: moneySource(call, { cash_account_id: accountId, payment_method: 'bank' }).id,
    total_minor: Number(run.net_remaining_minor),
    external_reference: reference?.trim() || null,
    status: 'draft',
  });
  trail(call, runId, 'create');
  return readBatch(call, id);
}

export interface Remittance {
  /** The entry's. */
  readonly id: string;
  readonly date: string;
  readonly amountMinor: number;
  readonly source: SourceChoice;
}

/** What was withheld from wages and not passed on yet. */
export function heldTax(call: LedgerCall): number {
  // Credits add to what is held and debits take from it, in final entries only: 5000 credited and
  // 2000 debited leave 3000. COALESCE gives 0 for an account without lines.
  const held = call.book.get(
    `SELECT COALESCE(SUM(l.credit_minor - l.debit_minor), 0) AS held FROM journal_lines l
     JOIN journal_entries e ON e.id = l.journal_entry_id AND e.state = 'final' WHERE l.account_id = ?`,
    [accountByCode(call, AccountCode.EmployeeTaxPayable)],
  );
  // A balance below zero counts as nothing held, so remitTax then refuses any positive amount.
  return Math.max(Number(held?.held), 0);
}

/** Passes withheld tax on to the tax office, never more than is held. */
export function remitTax(call: LedgerCall, { id, date, amountMinor, source }: Remittance): void {
  if (amountMinor > heldTax(call)) {
    refuse(409, 'TAX_NOT_HELD', 'This is more than was withheld from wages and not passed on yet.');
  }
  const account = moneySource(call, source);
  // No row is kept besides the entry. Its debit is what lowers heldTax for the next remittance,
  // once the entry is final.
  postJournalEntry(call, {
    id,
    date,
    reference: nextNumber(call, 'TAX'),
    memo: entryNote('Tax withheld from wages, passed on'),
    source: { type: 'payroll_tax', id },
    lines: [
      { account: AccountCode.EmployeeTaxPayable, debit: amountMinor },
      { account: account.id, credit: amountMinor },
    ],
  });
}

/** Where each step leads, and from where. A bank may refuse a batch that it was sent. */
const STEPS = {
  approve: { from: ['draft'], to: 'approved' },
  submit: { from: ['approved'], to: 'submitted' },
  pay: { from: ['submitted'], to: 'paid' },
  reconcile: { from: ['paid'], to: 'reconciled' },
  cancel: { from: ['draft', 'approved', 'submitted'], to: 'cancelled' },
} as const;

export type BatchStep = keyof typeof STEPS;
/**
 * Worked out while the module loads, so it must stay below STEPS. OPEN and BATCH may stand further
 * down because only function bodies read them.
 */
export const BATCH_STEPS = Object.keys(STEPS) as BatchStep[];

export function moveBatch(call: Call, id: string, step: BatchStep) {
  const batch = readBatch(call, id);
  const { from, to } = STEPS[step];
  // Taking a step again returns the batch unchanged, so a repeated pay doesn't settle it twice.
  if (batch.status === to) return batch;
  if (!(from as readonly unknown[]).includes(batch.status)) {
    refuse(409, 'BATCH_STATUS', ['This payment batch is {status} by now.', { status: [String(batch.status)] }]);
  }
  // Comes before the status update: if settling is refused, the batch isn't marked as paid.
  if (step === 'pay') settleBatch(call, id);
  call.book.run('UPDATE server_payroll_batches SET status = ? WHERE id = ?', [to, id]);
  trail(call, String(batch.run_id), step === 'approve' ? 'approve' : 'create');
  return readBatch(call, id);
}

function settleBatch(call: Call, id: string): void {
  // Reads the row itself instead of calling readBatch, because tellBatch doesn't list account_id,
  // which the payment needs.
  const batch = call.book.get(`${BATCH} WHERE b.id = ?`, [id]) ?? {};
  const runId = String(batch.run_id);
  // A batch prepared for 90000 is stale once 20000 was paid by other means and 70000 remains. When
  // both agree, payRun finds the amount equal to the remainder and closes the run.
  if (findRun(call, runId).net_remaining_minor !== batch.total_minor) {
    refuse(
      409,
      'BATCH_STALE',
      'Salaries of this run were paid since the batch was prepared. Cancel it and prepare another one.',
    );
  }
  // Chosen here because payRun returns nothing and the batch has to name its payment afterwards.
  const payment = uuidv7();
  payRun(call, runId, {
    id: payment,
    date: String(batch.payment_date),
    amountMinor: Number(batch.total_minor),
    source: { cash_account_id: String(batch.account_id) },
  });
  // Through this link reversePayment finds the batch, and BATCH finds the journal entry.
  call.book.run('UPDATE server_payroll_batches SET payment_id = ? WHERE id = ?', [payment, id]);
}

const readBatch = ({ book }: LedgerCall, id: string) =>
  tellBatch(
    book.get(`${BATCH} WHERE b.id = ?`, [id]) ?? refuse(404, 'BATCH_NOT_FOUND', 'There is no such payment batch.'),
  );

/**
 * Goes into SQL as an IN list. These are the same statuses that the cancel step may start from, so
 * a change to one belongs in the other.
 */
const OPEN = "'draft', 'approved', 'submitted'";

/**
 * Ends before any WHERE, so that callers can add a condition or an order. The LEFT JOIN keeps
 * batches that have no payment yet, with a null journal_entry_id.
 */
const BATCH = `SELECT b.*, r.run_no, p.journal_entry_id FROM server_payroll_batches b
  JOIN server_payroll_runs r ON r.id = b.run_id LEFT JOIN server_payroll_payments p ON p.id = b.payment_id`;

const tellBatch = (row: SqlRow): ReadAs<Batch> =>
  tell(row, 'id run_id run_no payment_date total_minor status external_reference journal_entry_id');
