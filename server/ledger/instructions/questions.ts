/*
 * Answers questions by preparing the way to a report, with its filters, or to the ledger of one
 * record. The reports share one builder: periodOf first turns the words for a time into days, and
 * the builder then keeps them as a period or narrows them to a single day. The ledger question
 * searches customers, suppliers, accounts and products together, as far as the person may read
 * them, and adds the balance for a customer or supplier. Days are texts written year first, so
 * comparing them as texts puts them in order.
 */
import { calendarShift, monthDays } from '../../../packages/shared/calendar-day.ts';
import type { ReportDraft } from '../../../public/shared/instructions/drafts.ts';
import type { Operation } from '../../../public/shared/instructions/workflows.ts';
import { mayRead } from '../../business/access.ts';
import { startOfYear } from '../accounts/periods.ts';
import { majorText } from '../amounts.ts';
import { partyBalances } from '../parties.ts';
import type { Named } from './names.ts';
import type { Preparation, Preparer } from './preparation.ts';
import { accountsOf, itemsOf, partiesOf } from './records.ts';

/** Questions: a report answers them, or the ledger of one record. */
export const QUESTIONS = {
  'report.trial_balance': report('/ledger/trial-balance', '/ledger?tab=tb', 'closing'),
  'report.profit_loss': report('/ledger/pl', '/ledger?tab=pl'),
  'report.balance_sheet': report('/ledger/balance-sheet', '/ledger?tab=bs', 'closing'),
  'report.tax': report('/reports/tax', '/tax-and-cash'),
  'report.aging': report('/reports/customer-aging', '/aging-reports', 'closing'),
  'report.inventory': report('/reports/inventory', '/reports', 'dated'),
  'report.sales': report('/reports/summary', '/reports'),
  'report.ledger': { request: () => undefined, prepare: ledger },
} satisfies Partial<Record<Operation, Preparer>>;

/** `closing`: of one day. `dated`: of now, unless a day is named. */
function report(source: string, route: ReportDraft['report_route'], kind?: 'closing' | 'dated'): Preparer {
  return {
    request: () => ['GET', source],
    prepare(preparation) {
      const { command, call } = preparation;
      const { type, as_of, ...asked } = command.report ?? {};
      const period = periodOf(preparation, asked);
      // No period at all comes back as an empty record, which is truthy and goes on. Only a period
      // that can't be read stops here.
      if (!period) return undefined;
      if (!kind) return { draft: { report_route: route, report_filters: period } };
      // A period that runs past today is cut to today: on 2026-03-10, the month 2026-03 ends on
      // 2026-03-31 and gives 2026-03-10.
      const last = period.to && period.to > call.today ? call.today : period.to;
      // A day that was named wins over the end of a period. With neither, a closing report takes
      // the day of the command, and a dated one gets no as_of at all.
      const day = as_of ?? last ?? (kind === 'closing' ? preparation.date : undefined);
      // Only aging has two sides, and whatever isn't "supplier" counts as customer.
      const side = route === '/aging-reports' ? ({ type: type === 'supplier' ? 'supplier' : 'customer' } as const) : {};
      return { draft: { report_route: route, report_filters: { ...(day && { as_of: day }), ...side } } };
    },
  };
}

type Period = { from?: string; to?: string };

/** The days that somebody means by "last month". Nothing for what is no time. */
function periodOf(
  preparation: Preparation,
  { from, to, month, preset }: { [name in 'from' | 'to' | 'month' | 'preset']?: string | null },
): Period | undefined {
  const { call } = preparation;
  // A preset goes before a month, and a month before from and to; what comes later in this order
  // is ignored.
  if (preset) {
    // The start of a year is passed in as a function because it needs the call; the other units
    // follow from the day alone.
    const days = relative(call.today, preset.trim().toLowerCase(), (day) => startOfYear(call, day));
    return (
      days ?? preparation.need('Write the period as today, yesterday, last_7_days, this_month, last_month or the like.')
    );
  }
  if (month) {
    const days = monthDays(month);
    return days
      ? { from: days.start, to: days.end }
      : preparation.need('Write the month as year and month, such as 2026-03.');
  }
  // An end that is null or empty is left out, so a period may be open on either side.
  return { ...(from && { from }), ...(to && { to }) };
}

function relative(today: string, preset: string, yearOf: (day: string) => string): Period | undefined {
  const before = (day: string) => calendarShift(day, -1);
  if (preset === 'today') return { from: today, to: today };
  if (preset === 'yesterday') return { from: before(today), to: before(today) };
  // Today counts as one of the seven: on 10 March this begins on 4 March.
  if (preset === 'last_7_days') return { from: calendarShift(today, -6), to: today };
  // Without a match the unit is empty, finds no start below, and the result is undefined.
  const [, which, unit = ''] = /^(this|last)_(week|month|quarter|year)$/.exec(preset) ?? [];
  const startOf: Readonly<Record<string, (day: string) => string>> = {
    // Weeks begin on Monday: getUTCDay gives 1 for it, and (1 + 6) % 7 goes back 0 days, while
    // Sunday's 0 goes back 6. Noon in UTC, read in UTC, keeps the weekday free of the server's
    // time zone.
    week: (day) => calendarShift(day, -((new Date(`${day}T12:00:00Z`).getUTCDay() + 6) % 7)),
    month: (day) => `${day.slice(0, 7)}-01`,
    // August is month 8: floor(7 / 3) * 3 + 1 is 7, so its quarter starts on 07-01.
    quarter: (day) =>
      `${day.slice(0, 5)}${String(Math.floor((Number(day.slice(5, 7)) - 1) / 3) * 3 + 1).padStart(2, '0')}-01`,
    year: yearOf,
  };
  const start = startOf[unit]?.(today);
  if (!start) return undefined;
  // The current period ends today, not at its full length. For the last one, the day before the
  // start lies in the period wanted: on 2026-03-10, last_month goes from 2026-03-01 to 2026-02-28
  // and so starts on 2026-02-01.
  return which === 'this'
    ? { from: start, to: today }
    : { from: startOf[unit]?.(before(start)) ?? start, to: before(start) };
}

type Ledger = Named & { readonly kind: 'customers' | 'suppliers' | 'products' | 'accounts' };

function ledger(preparation: Preparation) {
  const { command, call } = preparation;
  // Rows come as a function, so that a kind the person may not read isn't even loaded. The kind is
  // put on each row because the destination needs it after the search.
  const of = (kind: Ledger['kind'], rows: () => readonly Named[]): Ledger[] =>
    mayRead(call, `/${kind}/-`) ? rows().map((row) => ({ ...row, kind })) : [];
  const record = preparation.find<Ledger>({
    key: 'entity',
    kind: 'Record',
    said: command.party_name ?? command.lines[0]?.account_name ?? command.lines[0]?.item_name,
    rows: [
      ...of('customers', () => partiesOf(preparation, 'customer')),
      ...of('suppliers', () => partiesOf(preparation, 'supplier')),
      ...of('accounts', () => accountsOf(preparation)),
      ...of('products', () => itemsOf(preparation).filter(({ kind }) => kind === 'product')),
    ],
  });
  if (!record) return undefined;
  const { kind, id } = record;
  const type = kind === 'customers' ? 'customer' : kind === 'suppliers' ? 'supplier' : undefined;
  // Accounts and products get no balance. A party without an entry in the balances counts as zero.
  const balance = type && {
    amount: majorText(call, partyBalances(call, type, id).get(id) ?? 0n),
    currency: call.tenant.currency,
  };
  return { draft: { destination: { kind, id }, ...(balance && { balance }) } };
}
