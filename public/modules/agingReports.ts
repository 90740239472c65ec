/*
 * Shows how old the debts of customers or suppliers are on one closing day. The controls are drawn
 * once; each load then reads them, asks the server, has `readAging` check the answer against the
 * question and draws header, table and totals into the same host. A change of either field or the
 * refresh button loads again, and `renew` is handed on to keep the statement fresh. The cells come
 * from the server, while the row of totals is added up from the rows shown.
 */
import { AGEING_BANDS, WITHOUT_DUE_DATE } from '../../packages/shared/ageing-bands.ts';
import { wordOptions } from '../components/filters.ts';
import { definePage, fromServer } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { pinStatementEdges } from '../components/statements/statement-edges.ts';
import { cellAmount, statementHeader } from '../components/statements/statement-header.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText } from '../core/phrases.ts';
import { html, icons, safeHtml } from '../core.ts';
import { refuse } from '../services/answers/answer-reading.ts';
import { financialDate, sumAmounts, summaryCurrency } from '../services/financial-summary.ts';
import { fiscalToday } from '../services/fiscal-date.ts';
import { keepFresh } from '../services/sync/keep-fresh.ts';
import { BALANCE_WORDS } from '../shared/owed.ts';
import { AGING, type AgingKind, type AgingRow, isAgingKind, readAging } from './ledger/aging-rows.ts';
import { ownStatement } from './ledger/statement-tab.ts';

/**
 * The order has to match that of `amounts` in a row: cells and totals are taken by position, and
 * the total stands last.
 */
const COLUMNS = [...AGEING_BANDS.map(({ title }) => title), 'Total outstanding'];

/** Who owes the business, or is owed by it, at the end of a day and for how long. The ledger says it; nothing is worked out here. */
export const agingReportsPage = definePage(async function readOnlyAging(page) {
  const { root, params } = page;
  // A missing or empty `type` means customers. Any other unknown word is refused before the page
  // is drawn.
  const asked = params.get('type') || 'customer';
  if (!isAgingKind(asked)) throw new Error('Choose customer or supplier aging.');
  const currency = summaryCurrency();
  root.innerHTML = pageMarkup(asked, params.get('as_of_date') ?? fiscalToday());
  const [kindField, dayField] = [
    part<HTMLSelectElement>(root, '#agingKind'),
    part<HTMLInputElement>(root, '#agingDay'),
  ];

  const host = part(root, '[data-aging]');
  const { load, renew } = ownStatement(page, host, async ({ get, isRenewal }) => {
    // A renewal leaves the statement standing until the new one is there, so the person doesn't
    // lose sight of it.
    if (!isRenewal) host.innerHTML = html`<p role="status">${inMarkup('Loading…')}</p>`;
    // Both are taken once, before the request. Title, check and table then belong to the same
    // question, even if a field is changed while the answer is on its way.
    const [kind, day] = [kindField.value, dayField.value];
    if (!isAgingKind(kind) || financialDate(day) !== day) refuse('Choose a report and a day.');
    const answer = await get(`/reports/${kind}-aging?as_of_date=${encodeURIComponent(day)}`);
    const parties = readAging(answer, { kind, day, currency });
    host.innerHTML = statementHeader({ title: inMarkup(AGING[kind].title), currency: currency ?? '', asOf: day });
    drawParties(host, parties, { kind, day, currency: currency ?? '' });
    // Comes last, because it needs the drawn table.
    pinStatementEdges(host);
  });
  for (const field of [kindField, dayField]) field.addEventListener('change', load);
  part(root, '#agingRefresh').addEventListener('click', load);
  await load();
  // Registered after the first load, so a renewal finds a statement that has been asked for
  // already.
  keepFresh(page, renew);
}, fromServer);

function drawParties(
  host: HTMLElement,
  rows: readonly AgingRow[],
  { kind, day, currency }: { readonly kind: AgingKind; readonly day: string; readonly currency: string },
): void {
  const { ahead } = BALANCE_WORDS[kind];
  const table = recordTable<AgingRow>('How old the debts are', [
    {
      title: 'Party',
      cell({ party, amounts }) {
        // The last amount is the total. One that starts with a minus, such as -120, means that the
        // balance runs the other way, and the party gets the words for that below its name.
        const isAhead = amounts.at(-1)?.startsWith('-');
        return isAhead
          ? safeHtml(html`${ownText(party)}<div><small class="muted">${inMarkup(ahead)}</small></div>`)
          : party;
      },
    },
    ...COLUMNS.map((title, at) => ({
      title,
      cell: ({ amounts }: AgingRow) => ownText(cellAmount(amounts[at], currency, day)),
      isFigure: true,
    })),
  ]);
  // Without rows there is a message and no row of totals.
  if (rows.length === 0) {
    table.drawMessage(host, html`<p class="muted">${inMarkup('No outstanding charges at this closing date.')}</p>`);
    return;
  }
  table.draw(host, { rows });
  const totals = COLUMNS.map((title, at) => {
    // Adds one column over all the parties: 100 and 50 in the first band give 150 below it.
    const total = sumAmounts(
      rows.map(({ amounts }) => amounts[at]),
      currency,
      day,
    );
    // For the eye alone: a screen reader skips it. The last column goes without, as its cell has a
    // class of its own.
    const label = html`<span class="report-cell-label" aria-hidden="true">${inMarkup(title)}</span> `;
    const sum = ownText(cellAmount(total, currency, day));
    return at === COLUMNS.length - 1
      ? html`<td class="num sum">${sum}</td>`
      : html`<td class="num">${safeHtml(label)}${sum}</td>`;
  });
  // The totals go into a second `tbody`, so they aren't one of the records. The table has to be
  // drawn before this, or there is nothing to append to.
  part(host, 'table').insertAdjacentHTML(
    'beforeend',
    html`<tbody><tr class="stmt-subtotal"><th scope="row">${inMarkup('Total')}</th>${safeHtml(totals.join(''))}</tr></tbody>`,
  );
}

function pageMarkup(kind: string, day: string): string {
  const head = pageHead({
    title: pageName('agingreports'),
    about: 'Who owed how much on this day, and for how long.',
  });
  const kinds = Object.entries(AGING).map(([name, { label }]) => [name, label] as const);
  return html`${safeHtml(head)}
    <div class="toolbar stmt-header__controls" role="group" aria-label="Aging report">
      <label class="f">${inMarkup('Report')}<select id="agingKind">${wordOptions(kinds, kind)}</select></label>
      <label class="f">${inMarkup('Inclusive closing date')}<input type="date" id="agingDay" value="${day}"></label>
      <button type="button" class="btn" id="agingRefresh" aria-label="Refresh" title="Refresh">${safeHtml(icons.refresh)}</button>
    </div>
    <section class="card" data-aging aria-live="polite"></section>
    <p class="muted">${inMarkup(WITHOUT_DUE_DATE)}</p>`;
}
