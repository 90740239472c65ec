import { isRecord } from '../../packages/shared/record.ts';
import { addStyle } from '../core/add-style.ts';
import { html, state } from '../core.ts';
import { browserPlatform } from '../platform/browser-platform.ts';
import { get, isOfflineSalesSession, post } from '../services/api.ts';
import { documentLease } from '../services/document-delivery.ts';
import { addCalendarDays, fiscalToday } from '../services/fiscal-date.ts';
import { liveSaleReview } from '../services/live-sale-review.ts';
import { validators } from '../services/response-validators.ts';
import { ownedViewWorkflow } from '../services/view-workflow.ts';
import type { PageFunction } from '../shared/page.ts';
import look from '../styles/till.css';
import { type Bill, createBill } from './pos/bill.ts';
import { bindCheckout } from './pos/checkout.ts';
import { createGoods } from './pos/goods.ts';
import { keepBill } from './pos/kept-bill.ts';
import { bindKeys } from './pos/keys.ts';
import { tillMarkup } from './pos/markup.ts';
import { CREDIT_DAYS, screenLink, type TillPage } from './pos/page.ts';
import { type PosSaleIntent, readTaxRules } from './pos/ticket.ts';

const FOCUS_AFTER_MS = 50;

/** The till of those who sell against the server. */
export const posPage: PageFunction = async (container) => {
  const lease = documentLease();
  if (!lease()) return;
  addStyle(look);
  const person = () => {
    const { ZarlenTenantSession: session, __ZARLEN_AUTH_CONTEXT, __ZARLEN_API_TOKEN, __ZARLEN_ME__ } = globalThis;
    const { functional_currency: currency } = state.settings;
    return [
      session,
      session?.context(),
      session?.generation(),
      __ZARLEN_AUTH_CONTEXT,
      __ZARLEN_API_TOKEN,
      __ZARLEN_ME__,
      currency,
    ];
  };
  const owner = ownedViewWorkflow(container, () => [lease(), location.hash, state.settings, ...person()], {
    get,
    post,
  });
  const review = liveSaleReview<PosSaleIntent>(window, 'pos', person());
  const today = fiscalToday();
  container.innerHTML = tillMarkup({
    today,
    due: addCalendarDays(today, CREDIT_DAYS),
    links: screenLink('/sales', 'Invoices'),
    scans: globalThis.openCameraBarcodeScanner !== undefined,
  });

  const platform = browserPlatform();
  await keepBill(review, owner, platform);
  if (!owner.active()) return;
  const page: TillPage = { root: container, owner, review };
  const bill = createBill(page);
  const goods = createGoods(page, bill);
  const complete = bindCheckout(page, bill, goods);
  bindKeys(page, bill, goods, complete);

  void readTax(page, bill);
  await Promise.all([loadCustomers(page).then(bill.restoreCustomer), goods.loadProducts()]);
  bill.renderCart();
  platform.timers.after(FOCUS_AFTER_MS, () => {
    if (owner.active()) goods.search.focus();
  });
};

async function loadCustomers({ root, owner }: TillPage): Promise<void> {
  const customers = validators.array(await owner.get('/customers'), 'GET /customers');
  const options = customers.filter(isRecord).map(({ id, name, phone }) => {
    const text = phone ? `${name} · ${phone}` : name;
    return html`<option value="${id}" data-name="${name}" data-no-i18n>${text}</option>`;
  });
  root.querySelector('[name="customer"]')?.insertAdjacentHTML('beforeend', options.join(''));
}

/** The till is there before the server has said how its sales are taxed. */
async function readTax({ owner }: TillPage, bill: Bill): Promise<void> {
  try {
    const [rates, location] = await Promise.all([owner.get('/tax/rates'), owner.get('/tax/location')]);
    const calculator = globalThis.ZarlenV6OfflineEngine?.calculateSaleDocument;
    bill.setTax(readTaxRules(rates, location, isOfflineSalesSession() ? calculator !== undefined : undefined));
  } catch (error) {
    bill.setTax(error instanceof Error ? error : new Error(String(error)));
  }
}
