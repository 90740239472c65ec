/*
 * Counts the active recurring invoices, bills and expense schedules whose next date has come, and
 * gives zero for a kind the person may not see.
 */
import { fieldsOf } from '../answers/answer-reading.ts';

/** How many recurring documents are due by today, and wait for a person who looks them through and posts them. */
export interface DueSchedules {
  readonly billing: number;
  readonly expenses: number;
}

const BILLING = ['/recurring-invoices/reviews', '/recurring-bills/reviews'];

export async function readDueSchedules(
  get: (path: string) => Promise<unknown> | undefined,
  today: string,
  may: { readonly billing: boolean; readonly expenses: boolean },
): Promise<DueSchedules> {
  const due = async (path: string) => {
    const answer = await get(path);
    // Anything but a list fails the whole count, so that an unreadable answer never passes as
    // nothing due.
    if (!Array.isArray(answer)) throw new Error('Report unavailable');
    return answer.map(fieldsOf).filter((schedule) => isDue(schedule, today)).length;
  };
  const [expenses, ...billing] = await Promise.all([
    may.expenses ? due('/expense-schedules?limit=100') : 0,
    ...BILLING.map((path) => (may.billing ? due(`${path}?status=active&limit=100`) : 0)),
  ]);
  return { expenses, billing: billing.reduce((sum, count) => sum + count, 0) };
}

function isDue({ status, next_generation_date, next_run_date, end_date }: Record<string, unknown>, today: string) {
  // Dates are compared as text, year first. With neither date this is "null" or "undefined", which
  // sorts after the digits and is never due.
  const next = String(next_generation_date ?? next_run_date);
  return status === 'active' && next <= today && !(end_date && next > String(end_date));
}
