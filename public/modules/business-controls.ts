/*
 * Draws a page of cards from a fixed list and then lets the opener of each entry fill its own
 * card. Headings, explanations and loading lines are put on the page first, so they can be read
 * while the openers still wait for answers. An opener is handed the page and one element, found by
 * the place of its entry in the list.
 */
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

/**
 * The order here is the order on the page, and the position of an entry is also its `data-section`
 * number. An entry can be moved freely, as both uses count the same array.
 */
const SECTIONS = [
  {
    title: 'Costing method',
    about:
      'You buy the same thing at different prices: which one counts as the cost when it is sold? Choose before you first buy or sell; then it stays.',
    loading: 'Loading costing method…',
    open: openCostingMethod,
  },
  {
    title: 'Counter controls',
    about: 'How far a cashier may go down with a price. Managers and the owner may always.',
    loading: 'Loading…',
    open: openCounterControls,
  },
  {
    title: 'Financial year and months',
    about:
      'Close a month when its books are done: nothing new can be entered in it then. A mistake in it is put right in this month.',
    loading: 'Loading periods…',
    open: openFiscalPeriods,
  },
  {
    title: 'Opening balances',
    about:
      'What you had when you began (stock, cash, debts) is added up here. Once all of it is entered, move it to Owner Capital. It can be taken back under Journal.',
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
  // This has to come before the openers start: `part` looks for the `data-section` elements that
  // this line creates.
  page.root.innerHTML = html`${safeHtml(head + cards.join(''))}`;
  // The openers start together, so a slow answer for one card doesn't hold back the requests of
  // the others.
  await Promise.all(SECTIONS.map(({ open }, at) => open(page, part(page.root, `[data-section="${at}"]`))));
}, fromServer);
