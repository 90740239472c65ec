/*
 * Opens the till: it writes the markup, then builds the bill, the goods, the new-item form and the
 * checkout on top of it. They share one page and its review, which holds the sale being sent and
 * the bill left behind. Customers, products and categories load side by side, while the tax rules
 * are read on their own, so goods can be added before a total is known. Later refreshes bring in
 * new prices and retry the tax rules as long as the bill can't be computed.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { definePage, type Page } from '../components/page.ts';
import { addStyle } from '../core/add-style.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { fieldsOf } from '../services/answers/answer-reading.ts';
import { unlessWithheld } from '../services/api/unless-off.ts';
import { isOfflineSalesSession } from '../services/api.ts';
import { addCalendarDays, fiscalToday } from '../services/fiscal-date.ts';
import { liveSaleReview } from '../services/live-sale-review.ts';
import { validators } from '../services/response-validators.ts';
import { firstFocus } from '../services/shell-accessibility/first-focus.ts';
import { isOffered } from '../services/staff/hosted-menu.ts';
import { keepFresh } from '../services/sync/keep-fresh.ts';
import { hearScans } from '../services/till/till-keys.ts';
import { DAYS_TO_PAY } from '../shared/days-to-pay.ts';
import { signedIn } from '../shared/owner-snapshot.ts';
import look from '../styles/till.css';
import { type Bill, createBill } from './pos/bill.ts';
import { openCashierSession, usesCashierSessions } from './pos/cashier-session.ts';
import { bindCheckout } from './pos/checkout.ts';
import { offerCustomers } from './pos/customers.ts';
import { type Category, createGoods } from './pos/goods.ts';
import { keepBill } from './pos/kept-bill.ts';
import { bindKeys } from './pos/keys.ts';
import { tillMarkup } from './pos/markup.ts';
import { bindNewItem, mayAddGoods } from './pos/new-item.ts';
import { screenLink, type TillPage } from './pos/page.ts';
import { showSaleComplete } from './pos/receipt.ts';
import { type PosSaleIntent, readTaxRules, type TaxRules } from './pos/ticket.ts';

const FOCUS_AFTER_MS = 50;

/** The till of those who sell against the server. */
export const posPage = definePage(async (opened) => {
  addStyle(look);
  const today = fiscalToday();
  // This has to stand before createBill: the bill takes the date and due date written here as
  // today and as the proposed due day.
  opened.root.innerHTML = tillMarkup({
    today,
    mayAdd: mayAddGoods(),
    due: addCalendarDays(today, DAYS_TO_PAY),
    links:
      (usesCashierSessions() ? actionButton('session', 'Cashier session') : '') +
      (isOffered('#/services') ? screenLink('/sales/new', 'Sell services') : '') +
      screenLink('/sales', 'Invoices', 'invoices'),
  });
  serveActions(opened, opened.root, { session: () => openCashierSession(opened.dialog()) });

  const page: TillPage = { ...opened, review: liveSaleReview<PosSaleIntent>(window, 'pos', signedIn()) };
  // The bill of the last visit may take a while, and somebody may scan already.
  const early: string[] = [];
  const opening = new AbortController();
  hearScans(document, (code) => early.push(code), opening);
  // Awaited before createBill, which looks for a ticket to show in the review only once, while it
  // is made. Early listening ends even if this fails.
  const followUp = await keepBill(page, browserPlatform()).finally(() => opening.abort());
  page.assertActive();
  const bill = createBill(page);
  // Both callbacks use newItem, which is declared below, so createGoods must not call them while
  // it is still running.
  const goods = createGoods(page, bill, {
    found: (isAny) => newItem.offer(!isAny),
    addOther: (text, mayAsk) => (mayAsk ? newItem.price(text) : undefined),
  });
  const newItem = bindNewItem(page, bill, goods);
  let isTaxRead = false;
  const readTax = async () => {
    bill.setTax(await readRules(page));
    isTaxRead = true;
  };
  // A failed first read puts the error on the bill in place of the rules. Once rules have been
  // read, a later failure leaves them standing. Checkout calls readTax itself, because it needs to
  // hear the failure.
  const tryTax = () =>
    readTax().catch((error: unknown) => {
      if (!isTaxRead) bill.setTax(error instanceof Error ? error : new Error(String(error)));
    });
  // Checkout compares transport with the page by identity to decide whether it may give up on a
  // request, so a wrapper around the page would change that.
  const complete = bindCheckout(page, bill, goods, {
    offline: 'This sale can’t be saved offline. The bill is kept: connect and press “Complete Sale” again.',
    transport: page,
    readTax,
    stage() {},
    showSaved: showSaleComplete,
  });
  bindKeys(page, bill, goods, complete);
  for (const code of early) void goods.addScanned(code);
  bill.renderCart();

  // The till is there before the server has said how its sales are taxed.
  void tryTax();
  // A customer or product list that fails to load makes the opening fail; categories fall back to
  // none.
  await Promise.all([
    loadCustomers(page).then(bill.restoreCustomer),
    goods.loadProducts(),
    loadCategories(page).then(goods.offerCategories),
  ]);
  // Restoring the customer sets the field without drawing, so the buyer's name and due terms show
  // only after this.
  bill.renderCart();
  void followUp(bill);
  // The owner changes prices while the till is open, and a tile is sold at what it shows.
  keepFresh(page, () => {
    const isTaken = goods.refresh();
    if (isTaxRead && isComputed(bill)) return isTaken;
    // Somebody may have set right by now what keeps the bill from being taxed.
    void tryTax();
    return false;
  });
  // Who was added elsewhere while the till was open is there once a customer is asked for.
  page.root.querySelector('[data-cmode="credit"]')?.addEventListener('click', () => {
    loadCustomers(page).catch(() => {});
  });
  browserPlatform().timers.after(FOCUS_AFTER_MS, () => {
    if (page.active()) firstFocus(page.root, goods.search);
  });
});

/**
 * False also while a due date is half typed, since preview throws then; the refresh then just
 * reads the tax rules once more.
 */
function isComputed({ preview }: Bill): boolean {
  try {
    return Boolean(preview());
  } catch {
    return false;
  }
}

/** A role that may not see the customers can still sell to walk-in customers. */
async function loadCustomers({ root, get }: Page): Promise<void> {
  const customers = (await unlessWithheld('/customers', () => get('/customers'))) ?? [];
  offerCustomers(root, validators.array(customers, 'GET /customers'));
}

async function loadCategories({ get }: Page): Promise<Category[]> {
  const categories = await unlessWithheld('/categories', () => get('/categories')).catch(() => []);
  const rows = Array.isArray(categories) ? categories.map(fieldsOf) : [];
  // Only a count of exactly 0 hides a category; one that comes without a count stays.
  return rows
    .filter(({ product_count: count }) => count !== 0)
    .map(({ id, name }) => ({ id: String(id), name: String(name) }));
}

async function readRules({ get }: Page): Promise<TaxRules> {
  const [rates, location] = await Promise.all([get('/tax/rates'), get('/tax/location')]);
  const calculator = globalThis.ZarlenV6OfflineEngine?.calculateSaleDocument;
  // The last argument is true or false only in an offline sales session, and undefined otherwise.
  return readTaxRules(rates, location, isOfflineSalesSession() ? calculator !== undefined : undefined);
}
