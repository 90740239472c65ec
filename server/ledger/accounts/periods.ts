import { insert } from '../../../packages/database/insert.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { FAR_DATE_QUESTION, isFarAhead } from '../../../public/shared/far-date.ts';
import { YEAR_ENDS } from '../../../public/shared/fiscal-periods.ts';
import { yearEndOf } from '../../business/settings.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { monthText } from '../day-text.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { wake } from '../sync/listeners.ts';

/** Refuses a document date that lies in a closed period. */
export function checkPeriod(call: Pick<LedgerCall, 'book' | 'tenant' | 'isPushed'>, date: string): void {
  if (isClosed(call, date)) refuse(409, 'PERIOD_CLOSED', [call.isPushed ? CLOSED_MEANWHILE : CLOSED, { date }]);
}

/** Devices say it in words of their own, before anything is sent: search for `PERIOD_CLOSED` and `PERIOD_IS_CLOSED`. */
const CLOSED = 'The books are closed for {date}. Choose a later date.';
/** It has happened, and the customer has the receipt: there is no date to choose. */
const CLOSED_MEANWHILE =
  'The books of {date} were closed before this arrived. It can still be posted under Sync Conflicts.';

/** The periods that decide about a day, as `periodsOf` in `public/shared/fiscal-periods.ts` explains. */
const PERIODS_OF_DAY = `FROM fiscal_periods WHERE tenant_id = ?1 AND MAX(?2, IFNULL(
  (SELECT MIN(start_date) FROM fiscal_periods WHERE tenant_id = ?1 AND end_date >= ?2), ?2)) BETWEEN start_date AND end_date`;

export const isClosed = ({ book, tenant }: Pick<LedgerCall, 'book' | 'tenant'>, date: string): boolean =>
  book.get(`SELECT 1 ${PERIODS_OF_DAY} AND status <> 'open'`, [tenant.id, date]) !== undefined;

/** The first day from this one on whose books are open: there goes what belongs to a closed month and isn't posted yet. */
export function openDayFrom(call: Pick<LedgerCall, 'book' | 'tenant'>, date: string): string {
  const closed = call.book.get(`SELECT MAX(end_date) AS last_day ${PERIODS_OF_DAY} AND status <> 'open'`, [
    call.tenant.id,
    date,
  ])?.last_day;
  return closed ? openDayFrom(call, shift(String(closed), { days: 1 })) : date;
}

/** Whether nobody can ever reopen the books of a day: what is locked keeps all before it as it is. */
export const isLocked = ({ book, tenant }: Pick<LedgerCall, 'book' | 'tenant'>, date: string): boolean =>
  book.get("SELECT 1 FROM fiscal_periods WHERE tenant_id = ? AND end_date >= ? AND status = 'locked'", [
    tenant.id,
    date,
  ]) !== undefined;

/** Asks the person to confirm a document date that is far ahead. */
export function confirmDate({ today, headers }: Call, date: string): void {
  if (!isFarAhead(date, today) || headers.confirmedDate === date) return;
  refuse(422, 'FUTURE_DATE_CONFIRMATION_REQUIRED', [FAR_DATE_QUESTION, { date }]);
}

/** A fiscal year or one of its months. */
export interface Period {
  readonly id: string;
  readonly kind: 'year' | 'month';
  /** A month's year. */
  readonly parentId: string | null;
  /** The year of which this one was a part until its end moved. */
  readonly cutFrom?: string | null;
  readonly name: string;
  readonly start: string;
  readonly end: string;
  readonly status: 'open' | 'closed' | 'locked';
}

/** Years with the latest first, each followed by its months. */
export function listPeriods({ book, tenant }: LedgerCall): Period[] {
  const periods = book.all(`${SELECT} WHERE p.tenant_id = ? ORDER BY p.start_date`, [tenant.id]).map(periodOf);
  const years = periods.filter(({ kind }) => kind === 'year').reverse();
  return years.flatMap((year) => [year, ...periods.filter(({ parentId }) => parentId === year.id)]);
}

export function findPeriod({ book, tenant }: LedgerCall, id: string): Period {
  const row = book.get(`${SELECT} WHERE p.id = ? AND p.tenant_id = ?`, [id, tenant.id]);
  return row ? periodOf(row) : refuse(404, 'PERIOD_NOT_FOUND', 'There is no such fiscal period.');
}

/** Whether every year is there that has entries, and the one that today lies in as the settings want it. */
export function hasYears(call: LedgerCall): boolean {
  const { start, end } = yearOf(call);
  const year = currentYear(call);
  const isWanted = year !== undefined && ((year.start === start && year.end === end) || !isUntouched(call, year));
  return isWanted && daysOutside(call).next().done === true;
}

/** Opens the year that today lies in, and those before it that have entries: their books are closed, too. */
export function openYears(call: LedgerCall): void {
  openCurrentYear(call);
  for (const day of daysOutside(call)) addYear({ ...call, today: day });
}

/** A day with entries up to today out of each year that isn't open yet, the latest first. */
function* daysOutside(call: LedgerCall): Generator<string> {
  let until = call.today;
  // No year begins before the first one there is: entries of a year 0 belong to none.
  for (const { start, end } of [...yearsWithin(call, FIRST_DAY, until), { start: FIRST_DAY, end: FIRST_DAY }]) {
    const lastDay = () =>
      call.book.get(
        'SELECT MAX(entry_date) AS day FROM journal_entries WHERE tenant_id = ? AND entry_date > ? AND entry_date <= ?',
        [call.tenant.id, end, until],
      )?.day;
    for (let day = lastDay(); day; day = lastDay()) {
      until = shift(yearOf({ ...call, today: String(day) }).start, { days: -1 });
      yield String(day);
    }
    until = shift(start, { days: -1 });
  }
}

const FIRST_DAY = '0001-01-01';

/** One that nobody has used yet follows the setting of the year's end. */
function openCurrentYear(call: LedgerCall): void {
  const { book } = call;
  const year = currentYear(call);
  if (!year) {
    addYear(call);
    return;
  }
  // An earlier change of the year's end has cut this year into parts. Those that nobody has used are joined again.
  const parts = listPeriods(call).filter((other) => other.cutFrom === year.id && isUntouched(call, other));
  for (const { id } of parts) removePeriod(call, id);
  const from = [year, ...parts].map((part) => part.start).sort()[0] ?? year.start;
  const { start, end } = yearOf(call);
  book.run('UPDATE fiscal_periods SET name = ?, start_date = ?, end_date = ? WHERE id = ?', [
    yearName(start, end),
    start,
    end,
    year.id,
  ]);
  publishChange(call, 'fiscal_period', 'UPDATE', year.id);
  const lastBefore = shift(start, { days: -1 });
  if (hasEntries(call, from, lastBefore)) addYear({ ...call, today: lastBefore }, year.id);
}

function addYear(call: LedgerCall, cutFrom: string | null = null): void {
  const { start, end } = yearOf(call);
  addPeriod(call, { kind: 'year', parentId: null, cutFrom, name: yearName(start, end), start, end });
}

/** What was posted in days that the year has left behind still belongs to one. */
const hasEntries = ({ book, tenant }: LedgerCall, from: string, to: string): boolean =>
  book.get('SELECT 1 FROM journal_entries WHERE tenant_id = ? AND entry_date BETWEEN ? AND ? LIMIT 1', [
    tenant.id,
    from,
    to,
  ]) !== undefined;

/** Divides a year into its months. */
export function addMonths(call: LedgerCall, yearId: string): void {
  const year = findPeriod(call, yearId);
  if (year.kind !== 'year') refuse(422, 'NOT_A_YEAR', 'Only a year has months.');
  if (year.status !== 'open')
    refuse(409, 'PERIOD_CLOSED', 'This year is closed and can’t be divided any more. Choose an open year.');
  if (monthsOf(call, yearId).length > 0) refuse(409, 'MONTHS_EXIST', 'This year has its months already.');
  const last = shift(year.start, { months: 11 });
  for (let start = year.start; start <= year.end && start <= last; start = shift(start, { months: 1 })) {
    const end = shift(shift(start, { months: 1 }), { days: -1 });
    addPeriod(call, { kind: 'month', parentId: yearId, name: monthText(start), start, end });
  }
}

function monthsOf(call: LedgerCall, yearId: string): Period[] {
  return listPeriods(call).filter(({ parentId }) => parentId === yearId);
}

export function setStatus(call: LedgerCall, id: string, status: Period['status']): void {
  call.book.run('UPDATE fiscal_periods SET status = ? WHERE id = ?', [status, id]);
  publishChange(call, 'fiscal_period', 'UPDATE', id);
  // Devices read the open days together with the taxes.
  wake(call.tenant.id, 'tax');
}

const SELECT = `SELECT p.id, p.name, p.start_date, p.end_date, p.status, s.kind, s.parent_id
  FROM fiscal_periods p JOIN server_periods s ON s.id = p.id`;

function periodOf(row: SqlRow): Period {
  const kind = row.kind as Period['kind'];
  const belongsTo = row.parent_id === null ? null : String(row.parent_id);
  return {
    id: String(row.id),
    kind,
    parentId: kind === 'month' ? belongsTo : null,
    cutFrom: kind === 'year' ? belongsTo : null,
    name: String(row.name),
    start: String(row.start_date),
    end: String(row.end_date),
    status: row.status as Period['status'],
  };
}

function addPeriod({ book, tenant, ...call }: LedgerCall, period: Omit<Period, 'id' | 'status'>): void {
  const id = uuidv7();
  const { kind, parentId, cutFrom = null, name, start, end } = period;
  // A year before the first one was closed with it.
  const status = isClosed({ book, tenant }, end) ? 'closed' : 'open';
  insert(book, 'fiscal_periods', { id, tenant_id: tenant.id, name, start_date: start, end_date: end, status });
  insert(book, 'server_periods', { id, kind, parent_id: parentId ?? cutFrom });
  publishChange({ book, tenant, ...call }, 'fiscal_period', 'CREATE', id);
}

function removePeriod(call: LedgerCall, id: string): void {
  publishChange(call, 'fiscal_period', 'DELETE', id);
  call.book.run('DELETE FROM server_periods WHERE id = ?', [id]);
  call.book.run('DELETE FROM fiscal_periods WHERE id = ?', [id]);
}

/** The first day of the fiscal year in which a day lies, also of one that nobody has opened. */
export function startOfYear(call: LedgerCall, day: string): string {
  const then = { ...call, today: day };
  return currentYear(then)?.start ?? yearOf(then).start;
}

const currentYear = (call: LedgerCall): Period | undefined => yearsWithin(call, call.today, call.today)[0];

/** The years that have days between these two, the latest first. */
const yearsWithin = ({ book, tenant }: LedgerCall, from: string, to: string): Period[] =>
  book
    .all(
      `${SELECT} WHERE p.tenant_id = ? AND s.kind = 'year' AND p.end_date >= ? AND p.start_date <= ? ORDER BY p.start_date DESC`,
      [tenant.id, from, to],
    )
    .map(periodOf);

const isUntouched = (call: LedgerCall, year: Period) => year.status === 'open' && monthsOf(call, year.id).length === 0;

/** The fiscal year of today. */
function yearOf(call: LedgerCall): { start: string; end: string } {
  const { tenant, today } = call;
  const lastDay = YEAR_ENDS[yearEndOf(tenant)];
  const endsIn = Number(today.slice(0, 4)) + (today.slice(5) <= lastDay ? 0 : 1);
  const endOf = (year: number) => `${String(year).padStart(4, '0')}-${lastDay}`;
  const start = shift(endOf(endsIn - 1), { days: 1 });
  // Once the year ends on another day, the first one is shorter: no day lies in two years.
  const years = yearsWithin(call, start, endOf(endsIn));
  const before = years.find(({ end }) => start <= end && end < today);
  const after = years.findLast((year) => today < year.start && year.start <= endOf(endsIn));
  return {
    start: before ? shift(before.end, { days: 1 }) : start,
    end: after ? shift(after.start, { days: -1 }) : endOf(endsIn),
  };
}

const yearName = (start: string, end: string) =>
  start.slice(0, 4) === end.slice(0, 4) ? `FY ${end.slice(0, 4)}` : `FY ${start.slice(0, 4)}-${end.slice(2, 4)}`;

/** The day so many days or months later. Months are counted from the first of one. */
export function shift(day: string, { days = 0, months = 0 }: { days?: number; months?: number }): string {
  const date = new Date(day);
  date.setUTCMonth(date.getUTCMonth() + months, date.getUTCDate() + days);
  return date.toISOString().slice(0, 10);
}
