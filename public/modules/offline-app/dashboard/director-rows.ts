/*
 * Turns the figures of the device book and the answers of the server into the dashboard's lights
 * and sign-off lines, and those into markup. One DirectorFacts feeds both lightRows and
 * controlRows; they return plain rows, which lightMarkup and controlMarkup write out one at a
 * time. Server values are taken through known, and where it yields nothing directorUnavailable
 * words the reason, so a missing answer becomes a row with an explanation instead of a gap.
 * Nothing here asks for data or holds state between calls.
 */
import { calendarShift } from '../../../../packages/shared/calendar-day.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, type Phrase, say } from '../../../core/phrases.ts';
import type { Fields } from '../../../services/answers/answer-reading.ts';
import { type DirectorTargets, directorMetrics, type Light } from '../../../services/reports/director-metrics.ts';
import {
  BUDGETS_ARE_OFF,
  type DirectorKnowledge,
  type DirectorSources,
  unreviewed,
} from '../../../services/reports/director-sources.ts';
import type { Settled } from '../../../services/reports/panel-read.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';

/** The month and the last 30 days by the device book, in minor units. */
export interface DirectorFigures {
  readonly cash: bigint;
  readonly profit: bigint;
  readonly revenueMtd: bigint;
  readonly cogs: bigint;
  readonly expenses30: bigint;
  readonly revenue30: bigint;
}

/** What the server has said, or why there is nothing of it. */
export type DirectorAnswers =
  { readonly state: 'offline' | 'loading' } | ({ readonly state: 'ready' } & DirectorSources);

export interface DirectorFacts {
  /** The figures of the device book; undefined while they are read. */
  readonly local: Settled<DirectorFigures> | undefined;
  readonly srv: DirectorAnswers;
  readonly settings: Fields | null | undefined;
  readonly today: string;
  readonly currency: string;
  readonly canReconcile: boolean;
  /** "2026-03" in words. */
  nameMonth(month: string): string;
}

/**
 * The settings are left out because DirectorFacts carries them beside the answer, so they can
 * still be used while the server is loading or offline.
 */
type Source = Exclude<keyof DirectorKnowledge, 'settings'>;

/** Why the server's part can't be shown, if it can't. */
export function directorUnavailable(srv: DirectorAnswers, part: Source): Phrase | undefined {
  // Has to come first: only a ready answer has parts to look into.
  if (srv.state !== 'ready') return srv.state === 'offline' ? 'Needs a connection' : 'Loading…';
  const source = srv[part];
  if (source.ok) return undefined;
  if (source.isForRole) return 'Not available for your role';
  if (/module is not enabled/i.test(source.reason) || source.reason === BUDGETS_ARE_OFF) return BUDGETS_ARE_OFF;
  return ['Unavailable: {reason}', { reason: say(source.reason || 'server error') }];
}

/**
 * Undefined stands for "not readable" alone. A value of zero or an empty list comes back as it is,
 * so callers must compare with undefined where such a value has a meaning.
 */
function known<Name extends Source>(srv: DirectorAnswers, part: Name): DirectorKnowledge[Name] | undefined {
  const source: DirectorSources[Name] | undefined = srv.state === 'ready' ? srv[part] : undefined;
  return source?.ok ? source.value : undefined;
}

// Lights

interface LightRow {
  readonly label: Phrase;
  readonly light: Light;
  readonly value: Phrase;
  /** Why there is no figure. */
  readonly reason: Phrase | undefined;
}

/**
 * Either a number or the reason for its absence, never both; row tells them apart by which key is
 * present.
 */
type Figure = { readonly figure: number } | { readonly reason: Phrase };

/** How the month compares with the targets. What can't be read is never on target. */
export function lightRows({ local, srv, settings }: DirectorFacts): LightRow[] {
  const { ratioPct, cashCoverDays, grossMarginPct, targets, light } = directorMetrics;
  const aims: DirectorTargets = targets(settings);
  // Hands the book's figures to the reader only once they are read. Until then the row says that
  // it is loading, and after a failed read it carries the reason of that failure.
  const ofBook = (read: (figures: DirectorFigures) => Figure): Figure =>
    local?.ok ? read(local.value) : { reason: local?.reason ?? 'Loading…' };
  // The metrics give null where there is nothing to divide by, such as a month without sales. That
  // becomes a reason of its own and not a figure of 0, which would be judged against the target.
  const orNone = (figure: number | null, reason: string): Figure => (figure === null ? { reason } : { figure });

  const cover = ofBook(({ cash, expenses30 }) =>
    orNone(cashCoverDays(cash, expenses30), 'No spending in the last 30 days'),
  );
  const margin = ofBook(({ revenueMtd, cogs }) => orNone(grossMarginPct(revenueMtd, cogs), 'No sales this month'));

  // This row needs both sources: the overdue sum is the server's, the sales of 30 days are the
  // book's. The server's reason is shown first if both are missing. The test is for undefined, so
  // that nothing overdue still counts as a figure.
  const owed = known(srv, 'overdue');
  const overdue =
    owed === undefined
      ? { reason: directorUnavailable(srv, 'overdue') ?? '' }
      : ofBook(({ revenue30 }) => orNone(ratioPct(owed, revenue30), 'No sales in the last 30 days'));
  // Spent and limit both come from the server, so this row can be lit while the device book is
  // still being read.
  const budget = known(srv, 'budget');
  const spending = budget
    ? orNone(ratioPct(budget.spent, budget.limit), 'No budget set for this month')
    : { reason: directorUnavailable(srv, 'budget') ?? '' };

  const row = (
    label: Phrase,
    shown: Figure,
    aim: number,
    higherBetter: boolean,
    unit: (figure: number) => Phrase = percent,
  ): LightRow => {
    // Null goes into the light as well as into the text, so a row without a figure shows a dash
    // and is not judged as if it were 0.
    const figure = 'figure' in shown ? shown.figure : null;
    return {
      label,
      light: light(figure, aim, higherBetter, aims.amberPct),
      value: figure === null ? '—' : unit(figure),
      reason: 'reason' in shown ? shown.reason : undefined,
    };
  };
  // Renamed because grossMarginPct is already the function that works out the margin; here it is
  // the target.
  const { cashDays, grossMarginPct: leastMargin, overduePct, budgetPct } = aims;
  const days = (count: number): Phrase => [count === 1 ? '{count} day' : '{count} days', { count }];
  return [
    row(['Cash covers {days}+ days', { days: cashDays }], cover, cashDays, true, days),
    row(['Gross margin at least {percent}%', { percent: leastMargin }], margin, leastMargin, true),
    row(['Overdue under {percent}% of sales', { percent: overduePct }], overdue, overduePct, false),
    row('Expenses within budget', spending, budgetPct, false),
  ];
}

/**
 * Rounds to one decimal and drops a trailing zero: 33.333 becomes 333.33, then 333, then "33.3%",
 * while 40 stays "40%".
 */
const percent = (figure: number) => `${Math.round(figure * 10) / 10}%`;

// Controls

export interface ControlRow {
  readonly light: Light;
  readonly says: readonly Phrase[];
  /** The sheet in which the matter is settled. */
  readonly sheet?: string;
  /** The page on which the matter is settled. */
  readonly page?: string;
}

/** What a director signs off. */
export function controlRows({ srv, settings, today, currency, canReconcile, nameMonth }: DirectorFacts): ControlRow[] {
  // Reads one part of the server's answer, or gives a row with the unknown light and the reason.
  // The reader is never called without a value, so the readers below need no check for that.
  const control = <Name extends Source>(
    part: Name,
    name: string,
    read: (value: DirectorKnowledge[Name]) => ControlRow,
  ): ControlRow => {
    const value = known(srv, part);
    if (value !== undefined) return read(value);
    return { light: 'n', says: [name, '·', directorUnavailable(srv, part) ?? ''] };
  };
  // Without the right to reconcile, the row is left out altogether instead of being shown as
  // unknown. The last element of the list is taken as the latest day, so the list has to be in
  // ascending order.
  return [
    ...(canReconcile
      ? [control('reconciled', 'Bank reconciliation', (days) => reconciliation(days.at(-1), today))]
      : []),
    control('periods', 'Month lock', (periods) => {
      // The last day of the previous month: on 2026-03-15 this goes from 2026-03-01 back one day
      // to 2026-02-28, and the month to be locked is 2026-02.
      const end = calendarShift(`${today.slice(0, 7)}-01`, -1);
      const month = nameMonth(end.slice(0, 7));
      // Dates of the form YYYY-MM-DD sort as text in calendar order, so plain comparison is
      // enough. Both ends of a period belong to it.
      const covering = periods.filter((period) => period.start <= end && period.end >= end);
      if (covering.length === 0) return { light: 'a', says: [['No accounting period covers {month}', { month }]] };
      // One covering period that is no longer open is enough to call the month locked, even if
      // another one over the same day is still open.
      return covering.some(({ status }) => status !== 'open')
        ? { light: 'g', says: [['{month} is locked', { month }]] }
        : { light: 'a', says: [['{month} is not locked yet', { month }]] };
    }),
    control('entries', 'Large entries', (entries) => {
      // The count and the amount named in the text rest on the same settings, so a changed target
      // alters both together.
      const { length: count } = unreviewed(entries, settings);
      if (count === 0) return { light: 'g', says: ['No large entries by others in 7 days'] };
      const values = { count, currency, amount: documentMoney.amount(directorMetrics.targets(settings).largeEntry) };
      const many = '{count} entries above {currency} {amount} by others in 7 days';
      const one = '{count} entry above {currency} {amount} by others in 7 days';
      return { light: 'a', says: [[count === 1 ? one : many, values]], sheet: 'dlarge' };
    }),
    control('suspicious', 'Entry checks', (count) => {
      if (count === 0) return { light: 'g', says: ['No suspicious journal entries'] };
      const text = count === 1 ? '{count} suspicious journal entry' : '{count} suspicious journal entries';
      return { light: 'r', says: [[text, { count }]], page: 'journal' };
    }),
  ];
}

function reconciliation(latest: string | undefined, today: string): ControlRow {
  if (!latest) return { light: 'r', says: ['No bank reconciliation recorded'] };
  // With today 2026-03-31 the limit is 2026-02-28. A reconciliation of that very day is still in
  // order; one of 2026-02-27 is not.
  return latest < calendarShift(today, -31)
    ? { light: 'r', says: [['Bank not reconciled since {date}', { date: latest }]] }
    : { light: 'g', says: [['Bank reconciled to {date}', { date: latest }]] };
}

// Markup

const LIGHTS: Readonly<Record<Light, string>> = {
  g: 'In order',
  a: 'Needs a look',
  r: 'Out of order',
  n: 'Unknown',
};

/**
 * The colour alone says nothing to a screen reader, so the light is also named in words. The
 * result is marked as finished markup, since the templates around it would otherwise escape it.
 */
const dot = (light: Light, tag = ''): TrustedMarkup =>
  safeHtml(html`<i class="${tag} ${light}" role="img" aria-label="${say(LIGHTS[light])}"></i>`);

export const lightMarkup = ({ label, light, value, reason }: LightRow): string =>
  html`<div class="dfig">${dot(light, 'ddot')}<span>${inMarkup(label)}
      ${safeHtml(reason ? html`<small>${inMarkup(reason)}</small>` : '')}</span>
    <b class="dval ${light}">${inMarkup(value)}</b></div>`;

export function controlMarkup({ light, says, sheet, page }: ControlRow): string {
  const text = html`${dot(light)}<span>${safeHtml(says.map((phrase) => html`${inMarkup(phrase)}`).join(' '))}</span>`;
  // A sheet wins over a page if a row has both. With neither, the row becomes a plain block and
  // not a button that leads nowhere.
  const way = sheet ? html`data-sheet="${sheet}"` : page && html`data-go="${page}"`;
  return way
    ? html`<button type="button" class="dctrl" ${safeHtml(way)}>${safeHtml(text)}<span class="chev" aria-hidden="true">›</span></button>`
    : html`<div class="dctrl">${safeHtml(text)}</div>`;
}
