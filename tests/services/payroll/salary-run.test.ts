/*
 * Drives postSalaryRun against a fake server to see which writes it makes from each state that a
 * month's run can be in. The path goes from period to calculation, then to the confirmation,
 * approval and posting. The list of written paths is the evidence: a run already posted must add
 * none, and a refusal or a change of view must end the list there.
 */
import { expect, test, vi } from 'vitest';
import { postSalaryRun } from '../../../public/services/payroll/salary-run.ts';

/**
 * 2028 is a leap year, so the month ends on the 29th.
 */
const MONTH = { period_start: '2028-02-01', period_end: '2028-02-29' };
const slip = {
  gross_minor: '500',
  tax_minor: '0',
  deductions_minor: '0',
  advances_recovered_minor: '0',
  net_pay_minor: '500',
};
const RUN = {
  gross_minor: '500',
  tax_withheld_minor: '0',
  employee_deductions_minor: '0',
  advances_recovered_minor: '0',
  net_pay_minor: '500',
  payslips: [slip],
};

/** A server that holds these runs. Gives the paths that were written to. */
async function press(statuses: readonly string[], { answers = true, leavesAfter = Number.POSITIVE_INFINITY } = {}) {
  const written: string[] = [];
  // A calculation answers with the id "new", so later paths show whether the fresh run or a stored
  // one was taken on.
  const post = vi.fn(async (path: string) => {
    written.push(path);
    return path === '/payroll/periods' ? { id: 'p' } : { ...MONTH, id: 'new', status: 'calculated' };
  });
  const rows = statuses.map((status, at) => ({ ...MONTH, id: `r${at}`, period_id: 'p', status }));
  // January's posted run is there in each test and must not pass for February's.
  const reads: Record<string, unknown> = {
    '/payroll/settings': { enabled: true, payroll_expense_account_id: 'a' },
    '/payroll/summary': [
      { id: 'old', status: 'posted', period_start: '2028-01-01', period_end: '2028-01-31' },
      ...rows,
    ],
  };
  // A path without a prepared answer gets RUN, the details of a run. A failure is turned into its
  // message, so "end" holds either the result or the reason.
  const end = await postSalaryRun({
    get: async (path) => reads[path] ?? RUN,
    post,
    today: '2028-02-10',
    isCurrent: () => written.length < leavesAfter,
    confirm: async () => answers,
  }).catch(({ message }) => message);
  return { end, written, sent: post.mock.calls[0] as unknown[] | undefined };
}

test("the month's run is taken up wherever it was left, and never posted twice", async () => {
  expect(await press([])).toEqual({
    end: 'posted',
    written: ['/payroll/periods', '/payroll/runs/calculate', '/payroll/runs/new/approve', '/payroll/runs/new/post'],
    sent: ['/payroll/periods', { ...MONTH, payment_date: '2028-02-29' }],
  });
  // A calculated run is calculated again before approval, while an approved one goes straight to
  // posting. Cancelled and reversed runs are passed over, so r1 decides there.
  for (const [statuses, end, ...written] of [
    [['calculated'], 'posted', '/payroll/runs/calculate', '/payroll/runs/new/approve', '/payroll/runs/new/post'],
    [['cancelled', 'approved'], 'posted', '/payroll/runs/r1/post'],
    [['posted'], 'already posted'],
    [['reversed', 'paid'], 'already posted'],
    [['draft'], 'Payroll run is not ready for posting.'],
    [['unheard of'], 'Payroll run is unavailable.'],
  ] as const) {
    expect(await press(statuses)).toMatchObject({ end, written });
  }
});

test('nothing is approved or posted before somebody saw the sum, or once they have left', async () => {
  expect(await press(['calculated'], { answers: false })).toMatchObject({
    end: 'declined',
    written: ['/payroll/runs/calculate'],
  });
  // The view counts as left once two writes are made, which falls between calculation and
  // approval.
  const left = await press([], { leavesAfter: 2 });
  expect(left).toMatchObject({
    end: 'Payroll view changed.',
    written: ['/payroll/periods', '/payroll/runs/calculate'],
  });
});
