/*
 * Turns figures that were read beforehand into the markup of three panels: the summary against the
 * period before it, cash movement day by day, and expenses by account. Money stays in bigint minor
 * units through every sum and comparison and becomes text only through the caller's `money`. The
 * summary's rows are worked out apart from their markup, so that the exported file holds the same
 * ones. Bars are drawn against a scale that each panel picks: the largest single movement for
 * cash, the total for expenses.
 */
import type { FinancialReport } from '../../../../packages/database/reads/ledger-report.ts';
import { sum } from '../../../../packages/shared/decimal.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { ONWARD } from '../../../core/onward.ts';
import { inMarkup, ownText, type Phrase } from '../../../core/phrases.ts';
import { accountNameMarkup } from '../../../services/ledger/account-name.ts';
import { whole } from '../../../services/reports/book-accounts.ts';
import { costsWaitNote } from '../../../services/reports/costs-waiting.ts';
import type { TrendFigures } from './trend-figures.ts';

export interface TrendWords {
  readonly currency: string;
  /**
   * It is given negative amounts too: a loss, a fall against the earlier period, or an account
   * with more credit than debit.
   */
  money(minor: bigint): string;
  /** A calendar day as the person's language writes it. */
  day(day: string): TrustedMarkup;
}

/** A phone has room for the day and the month. */
const scope = ({ from, to }: { readonly from: string; readonly to: string }, { currency, day }: TrendWords) =>
  safeHtml(html`<p class="trend-scope">${day(from)}${ONWARD}${day(to)} · ${ownText(currency)}</p>`);

/**
 * Fixed left-to-right so that sign and digits keep their order on a right-to-left page.
 */
const amount = (minor: bigint, { money }: TrendWords) =>
  safeHtml(html`<b class="num" dir="ltr" data-no-i18n>${money(minor)}</b>`);

/** The share of a scale in hundredths of a per cent, as the width of a bar. */
const widthOf = (part: bigint, scale: bigint) => (scale <= 0n ? 0 : Number((part * 10_000n) / scale) / 100);

/**
 * Gives a plain string, so that two bars can be joined with `+` before the caller wraps them. A
 * part of 250 on a scale of 1000 becomes 2500 hundredths and so a width of 25%; a scale of zero or
 * less gives 0.
 */
const bar = (part: bigint, scale: bigint, look = '') =>
  html`<span class="trend-track ${look}"><i style="width: ${widthOf(part, scale)}%"></i></span>`;

/**
 * The order here is the order of the rows, in the panel and in the file. Each label is also the
 * text in the file's Metric column, and `summaryMetrics` compares with 'Other income' literally,
 * so a changed label must be changed there as well.
 */
const METRICS = [
  ['Revenue', 'revenueMinor'],
  ['Other income', 'otherIncomeMinor'],
  ['Expenses', 'expensesMinor'],
  ['Net profit / loss', 'netMinor'],
] as const;

/** The period beside the one before it, row by row: what the summary shows, and what its file holds. */
export const summaryMetrics = ({ summary, previous }: Pick<TrendFigures, 'summary' | 'previous'>) =>
  METRICS.map(([label, field]) => ({ label, now: whole(summary[field]), before: whole(previous[field]) })).filter(
    ({ label, now, before }) => label !== 'Other income' || now !== 0n || before !== 0n,
  );

export function summaryMarkup(figures: TrendFigures, words: TrendWords): string {
  const { range, before, opening, closing, incoming, outgoing } = figures;
  const line = (label: string, minor: bigint) =>
    html`<div class="trend-line"><span>${inMarkup(label)}</span>${amount(minor, words)}</div>`;
  const metrics = summaryMetrics(figures).map(({ label, now, before }) => {
    // The change is now less before: 12000 after 15000 gives -3000, and a loss that shrinks from
    // -800 to -500 gives 300.
    const compared: Phrase = [
      'Previous {amount} · Change {change}',
      { amount: words.money(before), change: words.money(now - before) },
    ];
    return html`<div class="trend-line"><span>${inMarkup(label)}<small>${inMarkup(compared)}</small></span>${amount(now, words)}</div>`;
  });
  // The opening and closing balances come from the book's own cash flow, while the money in and
  // out is added up from the days; the closing balance is not calculated here. The ids of both
  // buttons are the keys under which trends.ts finds what a click does.
  return html`<div class="trend-body">
    ${scope(range, words)}
    ${safeHtml(metrics.join(''))}${costsWaitNote()}
    ${safeHtml(line('Cash / bank opening', opening) + line('Money in', incoming))}
    ${safeHtml(line('Money out', outgoing) + line('Cash / bank closing', closing))}
    <small>${inMarkup('Comparison')}: ${words.day(before.from)}${ONWARD}${words.day(before.to)}.
      ${inMarkup('Current pending bills and due dates appear in the briefing above.')}
      ${inMarkup('This device’s ledger. Sync pending work before sharing. Profit and cash movement are shown separately.')}</small>
    <div class="row-actions">
      <button type="button" class="btn" id="managementLastDay">${inMarkup('Last day')}</button>
      <button type="button" class="btn" id="managementExport" data-report-source="management" data-report-actions="export">${inMarkup('Export summary CSV')}</button>
    </div></div>`;
}

type CashFigures = Pick<TrendFigures, 'range' | 'days' | 'opening' | 'closing' | 'incoming' | 'outgoing'>;

export function cashMarkup({ range, days, opening, closing, incoming, outgoing }: CashFigures, words: TrendWords) {
  // `flatMap` makes a new array, so the sort below leaves the order of the days alone.
  const moved = days.flatMap((day) => [day.incoming, day.outgoing]);
  // Largest first. A comparator must return a number, so the bigints are compared and not
  // subtracted. Both directions share this one scale: with 400 in and 1000 out, the bars are 40%
  // and 100% wide. Without any days it is 0n.
  const [highest = 0n] = moved.sort((one, other) => Number(other > one) - Number(other < one));
  const total = (label: string, minor: bigint) => html`<span>${inMarkup(label)}</span>${amount(minor, words)}`;
  const value = (label: string, minor: bigint) =>
    html`<small>${inMarkup(label)}</small><span class="num" dir="ltr" data-no-i18n>${words.money(minor)}</span>`;
  const rows = days.map(
    (day) => html`<div class="trend-row">${words.day(day.date)}
      <span class="trend-bars">${safeHtml(bar(day.incoming, highest) + bar(day.outgoing, highest, 'out'))}</span>
      <span class="trend-vals">${safeHtml(value('In', day.incoming) + value('Out', day.outgoing))}</span></div>`,
  );
  // `readTrendFigures` refuses negative movements, so a highest of 0n means that nothing moved on
  // any day.
  return html`<div class="trend-body">
    ${scope(range, words)}
    <div class="trend-sum">${safeHtml(total('Money in', incoming) + total('Money out', outgoing))}
      ${safeHtml(total('Net movement', incoming - outgoing))}</div>
    ${highest === 0n ? safeHtml(html`<p>${inMarkup('No cash movement in this period.')}</p>`) : safeHtml(html`<div>${safeHtml(rows.join(''))}</div>`)}
    <small>${inMarkup('Cash and bank transfers are excluded.')} ${inMarkup('Opening')} ${amount(opening, words)};
      ${inMarkup('Closing')} ${amount(closing, words)}.</small></div>`;
}

export function expenseMarkup(report: FinancialReport, words: TrendWords): string {
  // Accounts that come to nothing are left out, and the largest amount stands first. Net debit
  // falls below zero where an account was credited more than it was debited.
  const spent = report.rows
    .filter(({ type }) => type.toLowerCase() === 'expense')
    .map(({ code, name, periodNetDebitMinor }) => ({ code, name, minor: whole(periodNetDebitMinor) }))
    .filter(({ minor }) => minor !== 0n)
    .sort((one, other) => Number(other.minor > one.minor) - Number(other.minor < one.minor));
  const total = sum(spent.map(({ minor }) => minor));
  // One amount below zero takes the shares and bars from all rows, since they would mislead: 900
  // and -400 make a total of 500, and the first would show as 180%.
  const hasCredit = spent.some(({ minor }) => minor < 0n);
  const rows = spent.map(({ code, name, minor }) => {
    // Cut to hundredths and then rounded to one decimal, so the shares shown need not add up to
    // exactly 100.
    const share = widthOf(minor, total).toFixed(1);
    return html`<div class="trend-row trend-row--named">
      <span>${accountNameMarkup(code, name)} ${safeHtml(hasCredit ? '' : html`<small class="num" dir="ltr">${share}%</small>`)}</span>
      ${amount(minor, words)}${safeHtml(hasCredit ? '' : bar(minor, total))}</div>`;
  });
  const credit = 'More came back than went out, so some amounts are below zero.';
  return html`<div class="trend-body">
    <div class="trend-line"><span>${ownText(words.currency)} · ${inMarkup('Total')}</span>${amount(total, words)}</div>
    ${safeHtml(spent.length === 0 ? html`<p>${inMarkup('No expenses in this time.')}</p>` : html`<div>${safeHtml(rows.join(''))}</div>`)}
    <small>${inMarkup('From expense accounts. Stock purchases and advances are excluded unless posted as an expense.')}
      ${safeHtml(hasCredit ? html`${inMarkup(credit)}` : '')}</small></div>`;
}
