import { definePage } from '../../components/page.ts';
import { addStyle } from '../../core/add-style.ts';
import { onScreen } from '../../core/on-screen.ts';
import { part as partOf } from '../../core/part.ts';
import { tell } from '../../core/phrases.ts';
import { ui } from '../../core.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { commandReviewTransport } from '../../services/api.ts';
import { takeCommandDraft } from '../../services/command-draft-handoff.ts';
import { clearStickyDocumentId } from '../../services/document-identity.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { liveSaleReview } from '../../services/live-sale-review.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { validators } from '../../services/response-validators.ts';
import type { ReferenceSlot } from '../../services/sale-reference-load.ts';
import { firstFocus } from '../../services/shell-accessibility/first-focus.ts';
import { fieldsOf } from '../../services/values/answer-reading.ts';
import { listen, send } from '../../shared/events.ts';
import { businessOwner, signedIn } from '../../shared/owner-snapshot.ts';
import type { PageFunction } from '../../shared/page.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import look from '../../styles/till.css';
import { type BillForm, createBill } from '../pos/bill.ts';
import { bindCheckout } from '../pos/checkout.ts';
import { createGoods } from '../pos/goods.ts';
import { bindKeys } from '../pos/keys.ts';
import type { TillPage } from '../pos/page.ts';
import { isService, type PosSaleIntent, receiptsTotal } from '../pos/ticket.ts';
import { bindCustomer, bindPlace } from './new-sale/choices.ts';
import { showInvoiceSaved } from './new-sale/done.ts';
import { keepSale } from './new-sale/draft.ts';
import { instructedTicket, questionOf, SALE_OPERATIONS, toldOf } from './new-sale/instruction.ts';
import { newSaleMarkup, type SaleRights } from './new-sale/markup.ts';
import { previewDraft } from './new-sale/preview.ts';
import { bindReceipts, readSource } from './new-sale/receipts.ts';
import { readReferences, type SaleReferences } from './new-sale/references.ts';
import { noServices, readService, serviceLine, serviceTile } from './new-sale/services.ts';
import { bindStatus } from './new-sale/status.ts';
import { bindTerms } from './new-sale/terms.ts';

/** An invoice for goods and services, to a known customer or whoever comes in, with or without a connection. */
const drawNewSale = definePage(async (opened) => {
  addStyle(look);
  const { root, params, signal } = opened;
  const mark: NonNullable<typeof globalThis.DodevaVtartup>['mark'] = (...at) => globalThis.DodevaVtartup?.mark(...at);
  mark('sale-open-start');
  const instruction = await takeCommandDraft(SALE_OPERATIONS, params);
  const instructed = instruction && (await instructedTicket(instruction));
  mark('sale-recovery-checked');
  const rights = saleRights();
  if (instructed?.cart.some(isService) && !rights.services) throw new Error(NEEDS_SERVICES);
  root.innerHTML = newSaleMarkup({
    today: fiscalToday(),
    scans: globalThis.openCameraBarcodeScanner !== undefined,
    rights,
  });

  // An instruction is a sale of its own: the one that was open before waits.
  const kind = instruction ? `invoice:${instruction.command_review_id}` : 'invoice';
  const page: TillPage = { ...opened, review: liveSaleReview<PosSaleIntent>(window, kind, signedIn()) };
  const { review } = page;
  const status = bindStatus(root);
  const drafts = instruction ? undefined : await keepSale(page, browserPlatform(), status.tellKept);
  if (instructed) review.openTicket ??= () => instructed;
  page.assertActive();
  mark('sale-draft-checked');

  if (instruction) {
    const told = partOf(root, '[data-instruction]');
    told.hidden = false;
    tell(told, toldOf(instruction));
  }
  const shellPage = root.closest('#zarlenRoot .page');
  const customer = bindCustomer(root);
  const terms = bindTerms(root);
  const receipts = bindReceipts(root);
  const place = bindPlace(root, () => {
    const { cart } = bill.ticket();
    const services = cart.filter(isService);
    // Their stock is that of the other place.
    if (services.length < cart.length) {
      page.toast('Location changed: the products in the cart were cleared', 'warn');
      bill.setLines(services);
    }
    partOf(root, '#prodResults').replaceChildren();
    void goods.loadProducts();
  });
  const date = partOf<HTMLInputElement>(root, '#saleDate');
  const followRules = () => terms.followRules(references.taxRules(), date.value);
  for (const field of [date, partOf(root, '#saleTreatment')]) field.addEventListener('input', followRules);

  const left = review.intent?.ticket ?? review.openTicket?.();
  if (left?.receipts?.length) {
    const sources = validators.array(await page.get('/payment-sources'), 'GET /payment-sources');
    receipts.replace(left.receipts, sources.map(readSource));
  }

  const form: BillForm = {
    send: 'Save Invoice',
    sending: 'Saving invoice…',
    hasRates: true,
    read() {
      const named = receipts.all();
      const paid = named.length > 0 && { tender: receiptsTotal(named, summaryCurrency() ?? '', date.value) || '0' };
      return { ...terms.read(), placeId: place.value(), receipts: named, ...paid };
    },
    show(ticket) {
      terms.show(ticket);
      place.choose(ticket.placeId ?? '');
    },
    clear() {
      terms.clear();
      receipts.replace([], []);
    },
    check() {
      if (!globalThis.__ZARLEN_MODULES__ && !globalThis.ZarlenTenantSession?.context()?.modules) {
        throw new Error(NO_MODULES);
      }
      references.check(bill.ticket().cart.some(isService));
      customer.check();
      place.check();
      if (!date.value) throw new Error('Choose the invoice date');
      mark('sale-usable');
    },
    drawn(isComputed) {
      const { cart, method } = bill.ticket();
      const isNamed = receipts.all().length > 0;
      const isFree = !review.busy && !review.intent;
      partOf<HTMLButtonElement>(root, '#printDraftBtn').disabled = !isComputed || !isFree || cart.length === 0;
      partOf(root, '#saleChangeRow').hidden = method !== 'Cash' || isNamed;
      partOf(root, '[data-edit-unposted]').hidden = !drafts?.isResumed || !review.intent || review.busy;
      for (const control of root.querySelectorAll<HTMLButtonElement>(
        '#payMethod button, [data-paid] :is(input, button)',
      )) {
        control.disabled = isNamed;
      }
      if (cart.length > 0) globalThis.ZarlenDismissal?.markDirty(root);
      else if (shellPage && isFree) globalThis.ZarlenDismissal?.markClean(shellPage);
    },
  };
  const bill = createBill(page, form);
  const goods = createGoods(page, bill, {
    place: place.value,
    load(path, show) {
      showProducts = show;
      return references.loadProducts(path);
    },
  });
  let showProducts = (_answer: unknown) => {};

  const SHOWN: Readonly<Record<keyof SaleReferences, (value: readonly unknown[]) => void>> = {
    customers(rows) {
      customer.show(rows, bill.ticket().customerId);
      bill.restoreCustomer();
      mark('sale-customers-ready');
      // The shell may have brought one along.
      send(window, 'zarlen:sale-customers-ready');
    },
    locations(rows) {
      place.show(rows);
      mark('sale-locations-ready');
    },
    products(rows) {
      showProducts(rows);
      mark('sale-catalogue-ready');
    },
    services(rows) {
      const tiles = rows.map((row) => serviceTile(readService(row)));
      partOf(root, '#serviceResults').innerHTML = tiles.join('') || noServices();
      mark('sale-services-ready');
    },
    rates: () => undefined,
    taxLocation: () => undefined,
  };

  function changed({ name, status: reached, value, error }: ReferenceSlot): void {
    if (reached === 'ready') SHOWN[name as keyof SaleReferences](value as readonly unknown[]);
    else if (name === 'customers') customer.tell(error ? 'failed' : 'loading');
    else if (error && name === 'locations') place.tellFailed();
    else if (error && name === 'products') tell(partOf(root, '#prodResults'), NO_PRODUCTS);
    else if (error && name === 'services') tell(partOf(root, '#serviceResults'), error.message);
    const rules = references.taxRules();
    if (rules) {
      mark('sale-tax-ready');
      followRules();
      bill.setTax(rules);
    } else {
      review.refresh?.();
    }
  }

  const references = readReferences(page, {
    rights,
    isFromServer: instruction !== null,
    changed,
    reloadProducts: () => goods.loadProducts(),
  });

  // Chosen by the shell, the customer is only changed, not typed.
  partOf(root, '#saleCustomer').addEventListener('change', () => review.refresh?.());
  root.querySelector('#serviceResults')?.addEventListener('click', ({ target }) => {
    const tile = target instanceof Element ? target.closest<HTMLElement>('[data-service]') : null;
    const service = references
      .value('services')
      ?.map(readService)
      .find(({ id }) => id === tile?.dataset.service);
    if (service && bill.isOpen()) bill.add(serviceLine(service));
  });

  const complete = bindCheckout(page, bill, goods, {
    offline: 'Cannot save this sale offline. The ticket id is kept — connect and tap Save again.',
    transport: instruction
      ? commandReviewTransport(instruction.command_review_id, { operation: instruction.operation })
      : page,
    async confirm({ body, preview, ticket }) {
      if (!instruction && !ticket.receipts?.length) return true;
      return confirmReviewedAction(page.active, {
        danger: false,
        ...questionOf(ticket, preview, body.amount_received),
      });
    },
    stage: status.reach,
    showSaved(sale) {
      if (instruction) {
        // It must not be taken up again, and the next sale has none.
        params.delete('command');
        history.replaceState(history.state, '', '#/sales/new');
      }
      showInvoiceSaved(sale, () => void (instruction && opened.redraw()));
    },
  });
  bindKeys(page, bill, goods, complete);
  partOf(root, '#printDraftBtn').addEventListener('click', () => {
    const { customerId } = bill.ticket();
    const buyer = references
      .value('customers')
      ?.map(fieldsOf)
      .find(({ id }) => id === customerId);
    void previewDraft(page, bill, buyer && String(buyer.name));
  });
  partOf(root, '[data-edit-unposted]').addEventListener('click', async () => {
    try {
      await drafts?.assertUnposted();
      review.intent = null;
      bill.renderCart();
    } catch (error) {
      page.toast(reasonOf(error), 'error');
    }
  });

  const release =
    shellPage &&
    globalThis.ZarlenDismissal?.register(shellPage, {
      close() {},
      busy: () => review.busy,
      uncertain: () => review.intent !== null,
      retainDraft: () => review.keep?.(),
      canDiscard: bill.isOpen,
      discard() {
        if (!bill.isOpen()) return;
        clearStickyDocumentId(review);
        bill.clear();
      },
    });
  if (release) signal.addEventListener('abort', release);

  references.start();
  void goods.loadProducts();
  bill.renderCart();
  mark('sale-form-bound');
  if (rights.goods) firstFocus(root, goods.search);
});

const NO_MODULES =
  'Business capabilities are unavailable. Reconnect and synchronize this business configuration before posting; this draft is kept.';
const NEEDS_SERVICES =
  'This reviewed instruction needs Services enabled for the current business. Return to review it; nothing was posted.';
const NO_PRODUCTS = 'Products unavailable. Retry above; this draft is kept.';

/** What the business sells, and what of it this person does. The shell's list of modules follows the settings at once. */
function saleRights(): SaleRights {
  const modules = globalThis.__ZARLEN_MODULES__ ?? globalThis.ZarlenTenantSession?.context()?.modules ?? [];
  const permissions = globalThis.ZarlenBusinessAccess?.snapshot()?.permissions;
  const hasGoods = modules.includes('inventory');
  const sellsGoods = permissions?.includes('inventory.view') ?? true;
  return {
    goods: hasGoods && sellsGoods,
    othersGoods: hasGoods && !sellsGoods,
    services: modules.includes('services'),
  };
}

/**
 * Whoever signs in again while the form is open goes on with it: it is drawn anew for the new session, with the sale as this
 * device kept it.
 */
export const newSalePage: PageFunction = async (container, params) => {
  const isOnScreen = onScreen(container);
  const host = container.parentElement;
  const person = () => {
    const { tenantId, userId, role, currency } = globalThis.ZarlenTenantSession?.context() ?? {};
    return [tenantId, userId, role, currency].join(' ');
  };
  const before = person();
  const session = businessOwner();
  const stop = listen(window, 'zarlen:online-session-ready', () => {
    const shown = host?.isConnected && host.querySelector<HTMLElement>('.new-sale')?.parentElement;
    if (shown && session.holds()) return;
    stop();
    if (!shown || person() !== before) return;
    if (!isOnScreen()) shown.dataset.readingFailed = '';
    else newSalePage(shown, params).catch((error) => ui.toast(reasonOf(error), 'error'));
  });
  await drawNewSale(container, params);
};
