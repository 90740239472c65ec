/*
 * Serves the payroll calls: tax schedules, pay periods, runs, salary payments, payment batches and
 * the handing over of held tax. Calculating, approving, posting, paying and reversing a run are
 * separate calls; each leaves the work to the ledger and then reads the run again, so the answer
 * shows the state after the step. Salary payments and tax remittances can carry an id of their
 * own, and askedBefore keeps a repeat from booking twice. Dates sent for postings go through
 * confirmDate before the ledger is called.
 */
import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { WAYS_TO_PAY } from '../../packages/accounting-core/ways-to-pay.ts';
import { uuidv7 } from '../../packages/shared/uuid.ts';
import { SHORTEST_REASON } from '../../public/shared/written-reasons.ts';
import { recordChange } from '../business/audit.ts';
import { day, digits, id, oneOf, optional, record, text } from '../http/read.ts';
import { refuse } from '../http/refusal.ts';
import { defineRoutes, del, get, post, put } from '../http/route.ts';
import { accountByCode } from '../ledger/accounts/journal.ts';
import { confirmDate } from '../ledger/accounts/periods.ts';
import {
  approveRun,
  calculateRun,
  findRun,
  listRuns,
  payrollMigration,
  periodOf,
  postRun,
  readRun,
  reverseRun,
} from '../ledger/payroll/runs.ts';
import {
  addBatch,
  BATCH_STEPS,
  findPayment,
  heldTax,
  listBatches,
  moveBatch,
  payRun,
  remitTax,
  reversePayment,
} from '../ledger/payroll/salary-payments.ts';
import {
  coveringSchedulesMigration,
  reviewSchedules,
  saveSchedule,
  schedule,
  withdrawSchedule,
  withholdingMigration,
} from '../ledger/payroll/withholding.ts';
import { askedBefore, needLatest } from '../ledger/versions.ts';

/** Wages: worked out, approved, posted and paid. */

export const migrations = [withholdingMigration, payrollMigration, coveringSchedulesMigration];

/**
 * All three days are required together. The same reader serves the call that makes a period and
 * the optional window of a calculation.
 */
const period = record({ period_start: day, period_end: day, payment_date: day });
type Dates = ReturnType<typeof period>;
const readPeriod = ({ period_start: start, period_end: end, payment_date: payday }: Dates) => ({ start, end, payday });

/**
 * Both fields are optional to the reader; the handler refuses a body that has neither.
 */
const calculation = record({ period_id: optional(id), period_window: optional(period) });

/** The usual account of the two, unless another one is named. */
const paidFrom = { from_account: oneOf(...WAYS_TO_PAY), cash_account_id: optional(id) };

const payment = record({
  id: optional(id),
  amount_minor: digits({ min: 1 }),
  payment_date: day,
  ...paidFrom,
  /** What the person saw. A colleague may have recorded the same payment since. */
  expected_remaining_minor: optional(digits()),
});

const remittance = record({
  id: optional(id),
  employee_tax_minor: digits({ min: 1 }),
  payment_date: day,
  ...paidFrom,
});

const batch = record({ payment_date: day, bank_account_id: id, external_reference: optional(text(120)) });

/**
 * Shared by the reversal of a run and of a salary payment, so both ask for a reason of the same
 * least length.
 */
const reason = text(500, { min: SHORTEST_REASON });

/**
 * The last routes are spread from BATCH_STEPS, one for each step, so a step added there gets its
 * path here as well. Those paths are computed strings; the cast to the approve path gives the
 * handler a typed params.id and changes nothing at run time.
 */
export default defineRoutes(
  // Payroll is on as long as its module is; without it nobody comes here.
  get('/payroll/settings', (call) => ({
    enabled: true,
    pay_frequency: 'monthly',
    payroll_expense_account_id: accountByCode(call, AccountCode.SalariesExpense),
    tax_held_minor: String(heldTax(call)),
  })),
  post('/payroll/enable', () => ({ enabled: true })),

  get('/payroll/tax-rules/review', reviewSchedules),
  put('/payroll/tax-rules', { body: schedule }, (call) => {
    saveSchedule(call, call.body);
    // The whole review is read again after the save, so the screen needs no second call to show
    // the new schedule among the others.
    return reviewSchedules(call);
  }),

  del('/payroll/tax-rules/:from', { query: record({ revision: text(64) }) }, (call) => {
    // The path names the schedule by its first day; the revision has to come in the query, as this
    // route reads no body.
    withdrawSchedule(call, call.params.from, call.query.revision);
    return {};
  }),

  post('/payroll/periods', { body: period }, (call) => ({ id: periodOf(call, readPeriod(call.body)), ...call.body })),

  get('/payroll/summary', listRuns),
  post('/payroll/runs/calculate', { body: calculation }, (call) => {
    const { period_id, period_window } = call.body;
    // Wages of a mistyped year would be posted in it.
    if (period_window) confirmDate(call, period_window.period_start);
    // A window wins over an id when both are sent. Only the window's start is confirmed above; an
    // id is used as it comes.
    const periodId = period_window ? periodOf(call, readPeriod(period_window)) : period_id;
    if (!periodId) refuse(422, 'PERIOD_MISSING', 'Give a period start, end and payment date');
    // calculateRun gives back the id of the run, which is not the id of the period that went in.
    return readRun(call, calculateRun(call, periodId));
  }),
  get('/payroll/runs/:id', (call) => readRun(call, call.params.id)),
  post('/payroll/runs/:id/approve', (call) => {
    approveRun(call, call.params.id);
    return readRun(call, call.params.id);
  }),
  post('/payroll/runs/:id/post', (call) => {
    postRun(call, call.params.id);
    return readRun(call, call.params.id);
  }),
  post('/payroll/runs/:id/reverse', { body: record({ reason, reversal_date: optional(day) }) }, (call) => {
    // Inside this handler reason is the text that was sent and hides the reader of the same name.
    const { reason, reversal_date: date } = call.body;
    // Without a date there is nothing to confirm here, and reverseRun gets undefined and settles
    // the day itself.
    if (date) confirmDate(call, date);
    const reversal_entry_id = reverseRun(call, call.params.id, { reason, date });
    return { ...readRun(call, call.params.id), reversal_entry_id };
  }),

  post('/payroll/runs/:id/pay', { body: payment }, (call) => {
    const { params, body } = call;
    const { id: paymentId = uuidv7(), amount_minor, payment_date, from_account, cash_account_id } = body;
    // The run is known only from the path, so it joins the body as part of what makes two requests
    // the same.
    if (!askedBefore(call, paymentId, { ...body, run: params.id })) {
      const { run_no, net_remaining_minor } = findRun(call, params.id);
      // What is left to pay serves as the version. If the screen showed 50000 and a colleague has
      // paid 20000 since, 30000 meets 50000 here. The check has to stay inside the askedBefore
      // branch: a repeat of the first payment still expects 50000, although that very payment has
      // lowered the sum.
      needLatest(run_no, Number(net_remaining_minor), body.expected_remaining_minor);
      confirmDate(call, payment_date);
      payRun(call, params.id, {
        id: paymentId,
        date: payment_date,
        amountMinor: amount_minor,
        source: { payment_method: from_account, cash_account_id },
      });
    }
    // The run is looked up again, because the row read above is from before the payment. The entry
    // id comes from the stored payment, so a repeat gets the same one.
    return {
      id: params.id,
      payment_id: paymentId,
      paid_minor: String(amount_minor),
      remaining_minor: String(findRun(call, params.id).net_remaining_minor),
      journal_entry_id: findPayment(call, paymentId).journal_entry_id,
    };
  }),
  post('/payroll/settlements/:id/reverse', { body: record({ id: optional(id), reason }) }, (call) => ({
    id: call.params.id,
    reversal_entry_id: reversePayment(call, call.params.id, { reason: call.body.reason, reversalId: call.body.id }),
  })),

  post('/payroll/tax-remittances', { body: remittance }, (call) => {
    const { id: entryId = uuidv7(), employee_tax_minor, payment_date: date, from_account, cash_account_id } = call.body;
    // The body alone is enough here, as no part of this request is in the path.
    if (!askedBefore(call, entryId, call.body)) {
      confirmDate(call, date);
      const source = { payment_method: from_account, cash_account_id };
      remitTax(call, { id: entryId, date, amountMinor: employee_tax_minor, source });
      recordChange(call, { entity: 'payroll_tax', id: entryId, action: 'post', reference: date });
    }
    // The body takes the employees' tax only, so the employer's share is told as a fixed zero.
    return { journal_entry_id: entryId, employee_tax_minor: String(employee_tax_minor), employer_tax_minor: '0' };
  }),

  get('/payroll/payment-batches', listBatches),
  post('/payroll/runs/:id/payment-batch', { body: batch }, (call) => {
    const { payment_date: date, bank_account_id: accountId, external_reference: reference } = call.body;
    confirmDate(call, date);
    return addBatch(call, call.params.id, { date, accountId, reference });
  }),
  ...BATCH_STEPS.map((step) =>
    post(`/payroll/payment-batches/:id/${step}` as '/payroll/payment-batches/:id/approve', (call) =>
      moveBatch(call, call.params.id, step),
    ),
  ),
);
