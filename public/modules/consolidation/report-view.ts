/*
 * Draws a consolidation report: its days and totals, the trial balance, and the snapshots of the
 * businesses it was made from. The same drawing serves a fresh preview, the dialog that saves it
 * and a paper saved earlier. Parts are appended in the order of the calls and the host is not
 * emptied first, so a caller that draws again has to clear it. Amounts stay text or BigInt until
 * major formats them.
 */
import { isSignedDigits } from '../../../packages/shared/exact-text.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList } from '../../components/record-view.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { refuse } from '../../services/answers/answer-reading.ts';
import type { ConsolidationRow } from '../../services/consolidation-result.ts';
import { costsWaitNote } from '../../services/reports/costs-waiting.ts';
import { pageMoney } from '../../shared/money.ts';
import type { GroupReport } from './group-rows.ts';

/**
 * Fields of the totals with their labels, in the order in which they are shown.
 */
const TOTALS = [
  ['assets_minor', 'Group assets'],
  ['liabilities_minor', 'Group liabilities'],
  ['equity_minor', 'Group equity'],
  ['period_profit_minor', 'Period profit'],
  ['profit_brought_forward_minor', 'Profit brought forward'],
] as const;

/**
 * The first word is also the start of two field names: source leads to source_debit_minor and
 * source_credit_minor.
 */
const BALANCES = [
  ['source', 'Source balance'],
  ['elimination', 'Elimination balance'],
  ['group', 'Group balance'],
] as const;

/** Adds the trial balance of a group to what the host holds, with the businesses that it comes from. */
export function drawReport(host: HTMLElement, report: GroupReport): void {
  const { from, to, currency, totals, rows, sources } = report;
  // The last day of the report decides the decimals for all its amounts.
  const amount = (minor: unknown) => major(minor, currency, to);
  // Appending leaves alone what the host already holds, such as the reason that is written above a
  // saved paper.
  const add = (markup: string) => host.insertAdjacentHTML('beforeend', markup);
  add(html`<p><b class="num" data-no-i18n>${fmt.date(from)} – ${fmt.date(to)} · ${currency}</b></p>
    ${costsWaitNote(sources.some(({ costs_wait: waits }) => waits === true))}
    ${safeHtml(factList(TOTALS.map(([name, label]) => [label, amount(totals[name])])))}
    <h3>${inMarkup('Group trial balance')}</h3>
    <p class="muted">${inMarkup('Source and elimination balances below are debit minus credit. The final group debit and credit totals reconcile exactly.')}</p>`);

  const table = recordTable<ConsolidationRow & { readonly id: string }>('Group trial balance', [
    { title: 'Account', cell: ({ code, name }) => `${code} · ${name}` },
    ...BALANCES.map(([kind, title]) => ({
      title,
      // BigInt keeps the difference exact where a number would round large amounts. A debit of
      // 1500 and a credit of 2000 give -500, so a credit balance is shown as negative.
      cell: (row: ConsolidationRow) =>
        amount(String(BigInt(row[`${kind}_debit_minor`]) - BigInt(row[`${kind}_credit_minor`]))),
      isFigure: true,
    })),
  ]);
  // The code of the account serves as the id that the table asks of its rows.
  table.draw(host, { rows: rows.filter(isUsed).map((row) => ({ ...row, id: row.code })) });

  const origins = sources.map(
    ({ name, snapshot_at }) =>
      html`<li>${ownText(String(name))} · <span class="num" data-no-i18n>${snapshot_at}</span></li>`,
  );
  add(html`<p>${inMarkup('Group debit total')}: ${ownText(amount(totals.debit_minor))} · ${inMarkup('Group credit total')}: ${ownText(amount(totals.credit_minor))}</p>
    <h3>${inMarkup('Source snapshots')}</h3>
    <ul>${safeHtml(origins.join(''))}</ul>
    <p class="muted">${inMarkup('Each entity is read in its own consistent snapshot. This is an operator working paper; it is not independent accountant or statutory approval.')}</p>`);
}

/**
 * Looks at the sides and not at the balance: a row with 500 debit and 500 credit is shown with a
 * balance of zero, while one with four zeros is left out.
 */
const isUsed = (row: ConsolidationRow) =>
  [row.source_debit_minor, row.source_credit_minor, row.elimination_debit_minor, row.elimination_credit_minor].some(
    (minor) => BigInt(minor) !== 0n,
  );

/** Minor units with the code of their currency, at the decimals that it has on the day. */
export function major(minor: unknown, currency: string, day: string): string {
  // The amount comes in as unknown, so it is checked first; text that is not signed digits is
  // refused and not formatted.
  if (!isSignedDigits(minor)) refuse('Consolidation amounts are unavailable.');
  return `${currency} ${pageMoney().format(minor, currency, day)}`;
}
