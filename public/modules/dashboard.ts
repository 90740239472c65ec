import { isRecord } from '../../packages/shared/record.ts';
import { serveActions } from '../components/actions.ts';
import { keyFigure } from '../components/key-figures.ts';
import { definePage, fromServer, type Page, type Place } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { inMarkup } from '../core/phrases.ts';
import { html, isOffline, safeHtml } from '../core.ts';
import { fieldsOf } from '../services/answers/answer-reading.ts';
import { readLocalFinancialReport, reportMajor } from '../services/canonical-report.ts';
import { fiscalToday } from '../services/fiscal-date.ts';
import { renderReportFailure } from '../services/report-state.ts';
import { costsWaitNote } from '../services/reports/costs-waiting.ts';
import { validators } from '../services/response-validators.ts';
import { keepFresh } from '../services/sync/keep-fresh.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { type Range, renderCanonicalDashboard } from './dashboard-canonical.ts';

/**
 * Where staff begin who work against the server: the month so far, as the ledger has it. Without a connection the book on
 * this device says what it can. No figure is ever made up: all of them are shown, or none.
 */
export const dashboardPage = definePage(async (page) => {
  const to = fiscalToday();
  const range = { from: `${to.slice(0, 8)}01`, to };
  if (isOffline()) return showDeviceBook(page, range);
  const { root } = page;
  try {
    const query = new URLSearchParams(range);
    // A business that has switched them off, or keeps them from this role, has its figures all the same.
    const access = globalThis.ZarlenBusinessAccess;
    const hasNoBanks = access?.snapshot() && !access.may('GET', '/bank-accounts');
    const read = () =>
      Promise.all([page.get(`/dashboard?${query}`), hasNoBanks ? undefined : page.get('/bank-accounts')]);
    const [answer, banks] = await read();
    const figures = fieldsOf(validators.requiredObject(answer, PATH, ['sales_minor']));
    renderCanonicalDashboard(root, figures, banks, range);
    serveActions(page, root, { 'add-bank': () => openAddBankModal(page, page.redraw) });
    const today = showToday(page);
    // The next drawing takes the place of this one whole.
    if (REDRAWN in root.dataset) await today;
    root.dataset[REDRAWN] = '';
    keepFresh(page, async () => {
      const news = isOffline() ? undefined : await read().catch(() => undefined);
      if (news && JSON.stringify(news) !== JSON.stringify([answer, banks])) await page.redraw();
      return news !== undefined;
    });
  } catch (error) {
    if (!page.active()) return;
    renderReportFailure(root, error, page.redraw);
    root.dataset.readingFailed = '';
  }
}, fromServer);

/** The day so far comes after the month: nobody waits for it, and without it the page is whole. */
async function showToday(page: Page): Promise<void> {
  const place = page.root.querySelector<HTMLElement>('[data-today]');
  try {
    const { today_sales: todaySales, top_products: topProducts } = fieldsOf(await page.get('/dashboard/today'));
    if (!isRecord(todaySales) || !Array.isArray(topProducts)) return;
    const { renderSalesChartCards } = await import('../components/sales-chart-cards.ts');
    if (page.active()) renderSalesChartCards(place, { todaySales, topProducts });
  } catch (error) {
    console.info('[dashboard] no sales of today:', reasonOf(error));
  } finally {
    place?.removeAttribute('data-coming');
  }
}

/** The form comes when somebody first asks for it. */
export async function openAddBankModal(place: Place, added: () => unknown): Promise<void> {
  const { bankModal } = await import('./cashbook/bank-account-form.ts');
  bankModal(place, undefined, added);
}

const PATH = 'GET /dashboard';
/** Each drawing of a page has the attributes of the one before. */
const REDRAWN = 'redrawn';

function showDeviceBook({ root }: Page, range: Range): void {
  // The connection may be back at the next visit.
  root.dataset.readingFailed = '';
  try {
    const { currency, revenueMinor, otherIncomeMinor, expensesMinor, netMinor } = readLocalFinancialReport(range);
    const tile = (label: string, minor: string) => keyFigure(label, reportMajor(minor, currency));
    const head = pageHead({
      title: 'Dashboard',
      about: ['Books on this device · {currency} · {from} → {to}', { currency, ...range }],
    });
    root.innerHTML = html`${safeHtml(head)}
      <div class="kpis">${safeHtml(
        tile('Revenue', revenueMinor) +
          tile('Expenses including cost of sales', expensesMinor) +
          (otherIncomeMinor === '0' ? '' : tile('Other income', otherIncomeMinor)) +
          tile('Net income', netMinor),
      )}</div>${costsWaitNote()}
      <p class="toolbar"><a class="btn" href="#/ledger">${inMarkup('Open ledger')}</a>
        <a class="btn" href="#/reports">${inMarkup('Open reports')}</a></p>
      <p class="muted">${inMarkup('What sells best, and details of the bank, need the internet.')}</p>`;
  } catch (error) {
    root.innerHTML = html`<section class="card" role="alert">${inMarkup(reasonOf(error))}</section>`;
  }
}
