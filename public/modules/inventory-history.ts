/*
 * Shows the stock as it was at the end of a chosen day, with its value by the ledger and by the
 * movements, and can print it. Loading a day fetches the first page of products; loading more
 * appends the next page and redraws the whole report. Answers are accepted only while their
 * question is the newest, the page is active and the currency is unchanged. The last report, its
 * collected products and the state of the buttons change together in one function, so a failure
 * clears all of them at once.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { keyFigure } from '../components/key-figures.ts';
import { definePage, fromServer } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { recordTable } from '../components/record-table.ts';
import { statementHeader } from '../components/statements/statement-header.ts';
import { part } from '../core/part.ts';
import { inMarkup, ownText } from '../core/phrases.ts';
import { sumsLine } from '../core/sums-line.ts';
import { fmt, html, isOffline, safeHtml, ui } from '../core.ts';
import { refuse } from '../services/answers/answer-reading.ts';
import { referenceReadSource } from '../services/api.ts';
import { financialDate, summaryCurrency } from '../services/financial-summary.ts';
import { renderReportFailure } from '../services/report-state.ts';
import { printReviewedReport } from '../services/reviewed-report-print.ts';
import { dateField } from './ledger/statement-table.ts';
import { readStockHistory, type StockHistory, type StockHistoryRow } from './reports/stock-history-answer.ts';

const RECONNECT = 'The stock of an earlier day needs a connection.';

/**
 * What the stock was at the end of a day, by the ledger and by its own movements. Only the server's book can say it, and all
 * pages that stand below each other are of one state of that book: else nothing stays on the screen.
 */
export const inventoryHistoryPage = definePage(async (page) => {
  const { root, params } = page;
  // Fixed for the life of the page. If the accounting currency changes later, isCurrent turns
  // false and late answers are dropped.
  const currency = summaryCurrency() ?? refuse('Accounting currency is unavailable');
  root.innerHTML = pageMarkup(params.get('as_of') ?? '');
  const day = part<HTMLInputElement>(root, '#stockHistoryDay');
  const body = part(root, '[data-stock-history-body]');
  const [print, more] = ['print', 'more'].map((name) => part<HTMLButtonElement>(root, `[data-act="${name}"]`)) as [
    HTMLButtonElement,
    HTMLButtonElement,
  ];
  // These data attributes are set by hand on elements that shared helpers have drawn, and before
  // the access rules are applied to the page.
  day.dataset.stockHistoryDate = '';
  Object.assign(print.dataset, { stockHistoryPrint: '', reportSource: 'stk-move', reportActions: 'print,export' });
  more.dataset.stockHistoryMore = '';
  part(root, '[data-act="load"]').dataset.stockHistoryLoad = '';
  globalThis.ZarlenBusinessAccess?.apply([root]);

  /** The last page that came, and the products of all of them. */
  let shown: StockHistory | undefined;
  let rows: readonly StockHistoryRow[] = [];
  let isAdding = false;
  /** Which question is the newest. */
  let newest = {};

  // The one place where a report is taken over or dropped. Without arguments it empties
  // everything: printing is switched off and the button for more is hidden. With a report, that
  // button shows only if there is a next cursor.
  function keep(report?: StockHistory, products: readonly StockHistoryRow[] = []): void {
    shown = report;
    rows = products;
    print.disabled = !report;
    isAdding = false;
    more.hidden = !report?.next_cursor;
  }

  async function load(before?: StockHistory): Promise<void> {
    if (!page.active()) return;
    // A fresh object serves as a ticket. No two objects are identical, so a later load or a change
    // of the day makes every earlier ticket stale.
    const question = {};
    newest = question;
    const isCurrent = () => newest === question && page.active() && summaryCurrency() === currency;
    // Further pages leave the report on the screen and only block printing and a second request
    // for more. A new day clears it first and shows a skeleton.
    if (before) {
      print.disabled = true;
      isAdding = true;
    } else {
      keep();
      body.innerHTML = ui.skeleton(4);
    }
    try {
      // Inside the try, so that being offline is drawn in the report's place like any other
      // failure.
      if (isOffline()) refuse(RECONNECT);
      // Further pages take the day from the report they continue, not from the input.
      const as_of = before?.as_of ?? day.value;
      // The day must come back from financialDate unchanged; an empty or differently written one
      // is refused before anything is asked.
      if (financialDate(as_of) !== as_of) refuse('Choose the day.');
      // The revision goes along with the cursor, so the server is told which state of the book the
      // earlier pages came from. A first page sends the day alone.
      const next = before?.next_cursor && { cursor: before.next_cursor, expected_revision: before.snapshot_revision };
      const answer = await page.get(`/reports/stock-history?${new URLSearchParams({ as_of, ...(next || {}) })}`);
      if (!isCurrent()) return;
      // A stored copy can't vouch for the book as it is now, so it is refused although it was
      // readable.
      if (referenceReadSource(answer) === 'offline-copy') refuse(RECONNECT);
      const report = readStockHistory(answer, { as_of, currency });
      // Checked on the answer as well as sent with the question: pages of two revisions would give
      // a list that doesn't fit its totals.
      if (before && report.snapshot_revision !== before.snapshot_revision) {
        refuse('Something was entered meanwhile. Load this day again.');
      }
      // Starts with the products already shown and grows with each new one, so a repeat is found
      // across pages and within one page.
      const ids = new Set(rows.map(({ id }) => id));
      for (const { id } of report.items) {
        // The size on the left is read before the add. With two ids held, a new one makes it 2
        // against 3 and passes; a repeated one leaves 2 against 2 and is refused.
        if (ids.size === ids.add(id).size) refuse('Inventory pagination repeated a product. Reload the cutoff.');
      }
      // Comes before the drawing because it replaces rows, which drawReport is then given in full.
      keep(report, [...rows, ...report.items]);
      drawReport(body, report, rows);
    } catch (error) {
      // A failure of an outdated question must not wipe the report that a newer one has brought.
      if (!isCurrent()) return;
      // Even a failure on a later page drops the earlier ones, and the retry starts again from the
      // first page.
      keep();
      renderReportFailure(body, error, () => load());
    }
  }

  day.addEventListener('input', () => {
    // Makes an answer still on its way stale; otherwise it would appear under a day it wasn't
    // asked for.
    newest = {};
    keep();
    body.innerHTML = html`<p class="muted" role="status">${inMarkup('Press Show This Day to see it.')}</p>`;
  });
  serveActions(page, root, {
    // Another day may be asked for before the answer of the last one is here.
    load: () => void load(),
    // Does nothing without a next cursor or while a page is being added, so a double click can't
    // fetch the same page twice.
    more: () => void (shown?.next_cursor && !isAdding && load(shown)),
    async print() {
      // Held for the whole of the printing. If another report takes its place meanwhile, isCurrent
      // tells the printing so.
      const ready = shown;
      await printReviewedReport(body, {
        ready,
        reportSource: 'stk-move',
        isCurrent: () => page.active() && shown === ready && summaryCurrency() === currency,
        getSettings: () => page.get('/settings'),
        offline: isOffline(),
      });
    },
  });
  await load();
}, fromServer);

function pageMarkup(day: string): string {
  const head = pageHead({
    title: 'Reports',
    about: 'Stock on an earlier day',
    buttons: actionButton('print', 'Print displayed report', { icon: 'printer', isOff: true }),
  });
  const name = 'Stock at the end of';
  return html`${safeHtml(head)}
    <div class="card toolbar">
      ${safeHtml(dateField('stockHistoryDay', name, name, day) + actionButton('load', 'Show This Day', { isMain: true }))}
    </div>
    <div data-stock-history-body></div>
    <p>${safeHtml(actionButton('more', 'Load more products'))}</p>`;
}

const STATUS = {
  agrees: 'Stock and books agree.',
  difference: 'Stock and books don’t agree. Ask your accountant to look at the journal and the history of the stock.',
  currency_basis_unavailable: 'The goods were bought in several currencies, so their costs aren’t added up.',
} as const;

function drawReport(host: HTMLElement, report: StockHistory, rows: readonly StockHistoryRow[]): void {
  const { as_of, currency } = report;
  // A missing cost is said to be unavailable, not shown as zero, which would read as a real
  // amount.
  const cost = (value: string | null) =>
    value === null ? inMarkup('Unavailable') : ownText(fmt.money(value, currency, as_of));
  const figures = [
    ['Value in the books', report.ledger_cost_value],
    ['Value by what came and went', report.movement_cost_value],
    ['Difference', report.difference],
  ] as const;
  const title = inMarkup(['Inventory through {day}', { day: fmt.date(as_of) }]);
  host.innerHTML = html`<section class="card" data-stock-history-report>
    ${safeHtml(statementHeader({ title, currency, asOf: as_of }))}
    <p class="muted">${inMarkup('As the books have it today: what was corrected later is in it. Names are those of today.')}</p>
    ${sumsLine(figures.map(([label, value]) => keyFigure(label, cost(value))))}
    <p role="status">${inMarkup(STATUS[report.reconciliation_status])}</p>
    <p class="muted">${inMarkup('The totals are of all products, not of this page alone.')}</p>
  </section>`;
  const table = recordTable<StockHistoryRow>('Stock on this day', [
    { title: 'Product', cell: productLabel },
    { title: 'Quantity', cell: ({ quantity_exact }) => quantity_exact, isFigure: true },
    { title: 'Value', cell: ({ movement_cost_value }) => cost(movement_cost_value), isFigure: true },
  ]);
  const card = part(host, '[data-stock-history-report]');
  // No products is a valid answer: the totals stay and a sentence stands in for the table.
  if (rows.length > 0) table.draw(card, { rows });
  else table.drawMessage(card, html`<p class="muted">${inMarkup('Nothing had come in by this day.')}</p>`);
}

function productLabel({ sku, name, active }: StockHistoryRow) {
  // Empty parts are left out along with their separator: A-12 and Bolt give "A-12 · Bolt", but
  // without a code just "Bolt".
  const label = ownText([sku, name].filter(Boolean).join(' · '));
  return active ? label : safeHtml(html`${label} · ${inMarkup('currently inactive')}`);
}
