/*
 * Draws the purchases page and decides which form opens on it. An `id` in the address hands over
 * to the detail page, a waiting command draft goes to its own form, and otherwise the page shows
 * three tabs, each with filters and a register. The register of the open tab sits in one variable,
 * which the filters and `reload` reach through closures. Once the first list has been awaited,
 * `openAsked` uses up the remaining parameters and opens the dialogs they ask for; those forms
 * lead back to a tab by clicking it.
 */
import { actionButton, serveActions } from '../components/actions.ts';
import { filterBar, filterChoice, searchField, watchFilters } from '../components/filters.ts';
import { showOfflineChanges } from '../components/offline-changes.ts';
import { definePage, fromServer, type Page } from '../components/page.ts';
import { pageHead, pageName } from '../components/page-head.ts';
import type { Register } from '../components/register.ts';
import { openTabs, tabBar } from '../components/tabs.ts';
import { part } from '../core/part.ts';
import { inMarkup } from '../core/phrases.ts';
import { html, safeHtml } from '../core.ts';
import { takeCommandDraft } from '../services/command-draft-handoff.ts';
import { isDocumentId } from '../services/document-identity.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { deliveryList } from './purchases/delivery-list.ts';
import type { PurchaseInstruction } from './purchases/instruction.ts';
import { createPOModal } from './purchases/new-purchase.ts';
import { orderList } from './purchases/order-list.ts';
import { fetchOrder, isReceivable } from './purchases/order-record.ts';
import { ORDER_STATE_WORDS } from './purchases/order-states.ts';
import { viewPOModal } from './purchases/order-view.ts';
import { purchaseList } from './purchases/purchase-list.ts';
import { purchaseDetailPage } from './purchases/purchase-page.ts';
import { receivePOModal } from './purchases/receive-order.ts';

const TABS = [
  ['bought', 'Purchases'],
  ['pos', 'Purchase Orders'],
  ['dns', 'Delivery Notes'],
] as const;

/**
 * Keyed by the tab names of `TABS`: `show` looks up here whatever tab it is given, so a tab added
 * there needs an entry with the same key. `filters` are functions, so each showing builds its
 * fields anew.
 */
const LISTS = {
  bought: { open: purchaseList, filters: () => searchField('Search purchases', 'Search bill # or supplier...') },
  pos: {
    open: orderList,
    filters: () =>
      searchField('Search purchase orders', 'Search orders by PO # or supplier...') +
      filterChoice('status', 'Filter purchase orders by status', [['all', 'All Statuses'], ...ORDER_STATE_WORDS]),
  },
  dns: {
    open: deliveryList,
    filters: () => searchField('Search delivery notes', 'Search delivery notes by DN #, PO #, carrier...'),
  },
} as const;

/**
 * Each of these must find its form in `finishInstruction`: `purchase.receive` opens a receipt,
 * `purchase.order` an order, and the other two a direct purchase.
 */
const OPERATIONS = ['purchase.create', 'service.purchase', 'purchase.order', 'purchase.receive'] as const;

/** What is bought from suppliers: at once, or ordered and received in parts. */
export const purchasesPage = definePage(async (page) => {
  const { root, params } = page;
  const id = params.get('id');
  if (id) return purchaseDetailPage(page, id);
  const instruction = await takeCommandDraft(OPERATIONS, params);
  if (instruction) return finishInstruction(page, instruction);

  const head = pageHead({
    title: pageName('purchases'),
    about: 'What you bought, what you ordered from suppliers, and what has come',
    buttons:
      actionButton('new-purchase', 'New Purchase', { icon: 'plus', isMain: true, posts: '/purchases' }) +
      actionButton('new-order', 'New Purchase Order', { icon: 'plus', posts: '/purchase-orders' }),
  });
  root.innerHTML = html`${safeHtml(head)}<div data-offline></div>
    ${safeHtml(tabBar('Purchase Orders & Deliveries', TABS, params.get('tab')))}<div data-list></div>`;

  let list: Register;
  // Looks up `list` when it is called, so it reloads the tab that is open then and not the first
  // one.
  const reload = () => list.reload();
  const show = (tab: string) => {
    const { open, filters } = LISTS[tab as keyof typeof LISTS];
    const host = part(root, '[data-list]');
    host.innerHTML = html`${safeHtml(filterBar(filters()))}<section class="card"></section>`;
    // The register needs `asked`, so `list` is set only on the next line. The callback reads the
    // variable later, when a filter changes.
    const asked = watchFilters(part(host, 'form'), () => list.load());
    list = open(page, part(host, '.card'), asked);
    return list.load();
  };
  /** What was just bought or ordered is where one looks for it. */
  const shows = (tab: keyof typeof LISTS) => () => part(root, `[data-tab="${tab}"]`).click();
  serveActions(page, root, {
    'new-purchase': () => createPOModal(page, { isDirect: true }, shows('bought')),
    'new-order': () => createPOModal(page, { isDirect: false }, shows('pos')),
  });
  await openTabs(part(root, '.tabs'), show);
  showOfflineChanges(page, { purchase: 'new-purchase', 'purchase order': 'new-order' }, reload);
  // Loading takes time, and whoever has left the page meanwhile shouldn't get its dialogs.
  if (!page.active()) return;
  // The list is there, whatever becomes of what was asked for besides.
  await openAsked(page, shows).catch((error) => page.toast(reasonOf(error), 'error'));
}, fromServer);

/** What other screens send people here for. A page that is drawn anew doesn't open it again. */
async function openAsked(page: Page, shows: (tab: keyof typeof LISTS) => () => void): Promise<void> {
  const take = (name: string) => {
    const value = page.params.get(name);
    page.params.delete(name);
    return value;
  };
  // All are taken before the first dialog opens. A bad `orderId` throws below, and the others are
  // then used up too.
  const [orderId, supplierId, mode, action, replaces] = ['orderId', 'supplierId', 'mode', 'action', 'replaces'].map(
    take,
  );
  const given = take('sessionGeneration');
  if (orderId) {
    if (!isDocumentId(orderId)) throw new Error('There is no such purchase order.');
    viewPOModal(page, await fetchOrder(page, orderId), shows('pos'));
  }
  if (replaces) await createPOModal(page, { isDirect: true, replaces }, shows('bought'));
  const generation = globalThis.ZarlenTenantSession?.generation();
  // Where a session generation is known, a supplier link counts only for that one. Generation 4
  // matches the text '4'; a link without one gives null, doesn't match and is passed over without
  // a message. Where none is known, the supplier alone is enough.
  if (supplierId && (generation === undefined || String(generation) === given)) {
    const isDirect = mode === 'purchase';
    await createPOModal(page, { isDirect, supplierId }, shows(isDirect ? 'bought' : 'pos'));
  }
  if (action !== 'new') return;
  // Whoever asks for a new purchase again gets one.
  page.root.dataset.readingFailed = '';
  await createPOModal(page, { isDirect: true }, shows('bought'));
}

/** The form that an instruction was made for, and nothing else. */
async function finishInstruction(page: Page, instruction: PurchaseInstruction): Promise<void> {
  page.root.innerHTML = html`<h1 class="page-title">${inMarkup('Review purchase draft')}</h1>
    <p class="muted">${inMarkup('Nothing is saved until you save the form.')}</p>`;
  const { operation, order_id } = instruction;
  // `purchase.order` and `purchase.receive` lead to the orders tab; `purchase.create` and
  // `service.purchase` match neither word and lead to the purchases.
  const tab: keyof typeof LISTS = /order|receive/.test(operation) ? 'pos' : 'bought';
  const done = () => location.assign(`#/purchases?tab=${tab}`);
  if (operation === 'purchase.receive') {
    const order = await fetchOrder(page, String(order_id));
    // The draft was made from an earlier look at the order. Number and currency must still agree,
    // and the order must still be receivable, before the receipt form gets it.
    const isSame = order.order_no === instruction.source_reference && order.currency === instruction.currency;
    if (!isSame || !isReceivable(order)) throw new Error('This order has changed meanwhile. Say it again.');
    return receivePOModal(page, order, done, instruction);
  }
  await createPOModal(page, { isDirect: operation !== 'purchase.order', instruction }, done);
}
