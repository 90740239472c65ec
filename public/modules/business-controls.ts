import { definePage, fromServer } from '../components/page.ts';
import { pageHead } from '../components/page-head.ts';
import { addStyle } from '../core/add-style.ts';
import { part } from '../core/part.ts';
import { inMarkup } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import look from '../styles/business-controls.css';
import { openCostingMethod } from './business-controls/costing-method.ts';
import { openCounterControls } from './business-controls/counter-controls.ts';
import { openFiscalPeriods } from './business-controls/fiscal-periods.ts';
import { openOpeningEquity } from './business-controls/opening-equity.ts';

const SECTIONS = [
  {
    title: 'Costing method',
    about:
      'How the cost of goods sold is worked out. Choose it before any stock is received or sold; after that it is fixed, because changing it would restate cost of sales already reported.',
    loading: 'Loading costing method…',
    open: openCostingMethod,
  },
  {
    title: 'Counter controls',
    about: 'What a cashier may do on price. A manager or the owner is not bound by these.',
    loading: 'Loading counter controls…',
    open: openCounterControls,
  },
  {
    title: 'Financial year and months',
    about:
      'Close each month when its books are done; the year closes after its last month. A closed month takes no new entries; a correction to it is posted in the current month.',
    loading: 'Loading periods…',
    open: openFiscalPeriods,
  },
  {
    title: 'Opening balances',
    about:
      'Every opening balance — stock, customers, suppliers, cash — is balanced by Opening Balance Equity. Once your openings are complete, move it to Owner Capital. This posts one journal entry, which the Journal screen can reverse.',
    loading: 'Loading opening balances…',
    open: openOpeningEquity,
  },
] as const;

/** How the owner keeps the books in hand. Every decision is the server's; each part reads for itself, and fails alone. */
export const businessControlsPage = definePage(async (page) => {
  addStyle(look);
  const cards = SECTIONS.map(
    ({ title, about, loading }, at) => html`<section class="card">
      <h2>${inMarkup(title)}</h2>
      <p class="muted">${inMarkup(about)}</p>
      <div data-section="${at}"><p role="status">${inMarkup(loading)}</p></div>
    </section>`,
  );
  const head = pageHead({ title: 'Business Controls', about: 'Period, stock and counter controls' });
  page.root.innerHTML = html`${safeHtml(head + cards.join(''))}`;
  await Promise.all(SECTIONS.map(({ open }, at) => open(page, part(page.root, `[data-section="${at}"]`))));
}, fromServer);
