/*
 * Draws the invoice screen and ties its parts together: the bill, the goods search, the services,
 * the fields and the checkout. It first settles what the sale starts from, which is an
 * instruction, an invoice to be replaced, or the sale left open, and only then draws the markup.
 * The ticket and any request already made live in `review`, which the bill and the checkout reach
 * through `page`. The parts call one another through callbacks, so they are all created before the
 * reference reads start and the bill is first drawn.
 */
import { serveActions } from '../../components/actions.ts';
import { definePage } from '../../components/page.ts';
import { addStyle } from '../../core/add-style.ts';
import { oneStop } from '../../core/one-stop.ts';
import { part } from '../../core/part.ts';
import { tell } from '../../core/phrases.ts';
import { showServerWarnings } from '../../core/server-warnings.ts';
import { browserPlatform } from '../../platform/browser-platform.ts';
import { onceShown } from '../../platform/once-shown.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { commandReviewTransport } from '../../services/api.ts';
import { takeCommandDraft } from '../../services/command-draft-handoff.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { liveSaleReview } from '../../services/live-sale-review.ts';
import { confirmReviewedAction } from '../../services/owned-confirmation.ts';
import { asksOfCount, countAnswerIn } from '../../services/reviews/count-question.ts';
import { enabledModules, tradesIn } from '../../services/session/enabled-modules.ts';
import { firstFocus } from '../../services/shell-accessibility/first-focus.ts';
import { signedIn } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import look from '../../styles/till.css';
import { openNewProduct } from '../inventory/new-product.ts';
import { createBill } from '../pos/bill.ts';
import { bindCheckout } from '../pos/checkout.ts';
import { createGoods } from '../pos/goods.ts';
import { bindKeys } from '../pos/keys.ts';
import { hasOpenSale } from '../pos/left-sale.ts';
import type { TillPage } from '../pos/page.ts';
import { isService, type PosSaleIntent, soldId } from '../pos/ticket.ts';
import { openServiceEditor } from '../services/service-editor.ts';
import { answerShower, mark } from './new-sale/answers.ts';
import { showInvoiceSaved } from './new-sale/done.ts';
import { keepSale } from './new-sale/draft.ts';
import { bindFields } from './new-sale/form.ts';
import { takeHandedBill } from './new-sale/handed-bill.ts';
import { instructedTicket, questionOf, SALE_OPERATIONS, toldOf } from './new-sale/instruction.ts';
import { clearWhenLeft, guardLeaving, resumedBySignIn } from './new-sale/leaving.ts';
import { newSaleMarkup, type SaleRights } from './new-sale/markup.ts';
import { previewDraft } from './new-sale/preview.ts';
import { readReferences } from './new-sale/references.ts';
import { followTotal, readReplaced, soldFrom } from './new-sale/replaced.ts';
import { narrowServices, readService, serviceLine, servicesNamed } from './new-sale/services.ts';
import { bindStatus } from './new-sale/status.ts';
import { tellWaiting } from './waiting-goods.ts';

/**
 * An invoice for goods and services, to a known customer or whoever comes in, with or without a connection. It is the till of
 * the server's screens with more to it: `pos/` has its bill, its goods and its way to the server.
 */
const drawNewSale = definePage(async (opened) => {
  addStyle(look);
  const { root, params } = opened;
  mark('sale-open-start');
  const instruction = await takeCommandDraft(SALE_OPERATIONS, params);
  const instructed = instruction && (await instructedTicket(instruction));
  // Looked for only when there is no instruction, so a sale never has both, and `own` below has
  // one meaning.
  const replaced = instruction ? undefined : await readReplaced(params);
  mark('sale-recovery-checked');
  if (!may('/sales')) throw new Error('This screen is not available for your role');
  const rights = saleRights();
  if (instructed?.cart.some(isService) && !rights.services) throw new Error(NEEDS_SERVICES);
  root.innerHTML = newSaleMarkup({
    today: fiscalToday(),
    prints: browserPlatform().phone === null,
    rights,
    isReplacing: replaced !== undefined,
  });
  const told = part(root, '[data-instruction]');
  told.hidden = !instruction && !replaced;
  if (instruction) tell(told, toldOf(instruction));
  if (replaced) {
    tell(told, replaced.told);
    // There is what was wrong.
    part(root, '[data-bill] > h2').after(told);
  }

  // An instruction is a sale of its own, and so is one that takes the place of another: the one that was open before waits.
  const own = instruction?.command_review_id ?? replaced?.key;
  const kind = own ? `invoice:${own}` : 'invoice';
  const page: TillPage = { ...opened, review: liveSaleReview<PosSaleIntent>(window, kind, signedIn()) };
  const { review } = page;
  const status = bindStatus(root);
  // Only the ordinary sale has a kept draft. With an instruction or a replacement `drafts` is
  // undefined, and the `drafts?.` steps further down do nothing.
  const drafts = own ? undefined : await keepSale(page, browserPlatform(), status.tellKept);
  // A sale already open under this key wins over the given ticket, so coming back to the screen
  // does not undo what was changed on it.
  const given = instructed ?? replaced?.ticket;
  // Who has discarded it begins anew.
  if (given && !hasOpenSale(review)) review.openTicket = () => given;
  if (!own) takeHandedBill(page);
  const fields = bindFields(page, {
    isInstructed: instruction !== null,
    // `references`, `bill` and `goods` are constants declared further down. These callbacks may
    // run only after those declarations, or they throw a ReferenceError.
    rules: () => references.taxRules(),
    // A replacement has its lines worked out again for the new place. Any other sale loses its
    // products and keeps its services: with two products and one service, 1 < 3, so the service
    // stays and the loss is told. A cart of services alone is left as it is, without a message.
    placeChanged() {
      const { cart } = bill.ticket();
      const services = cart.filter(isService);
      if (replaced) bill.setLines(soldFrom(fields.place.value(), replaced, cart));
      // Their stock is that of the other place.
      else if (services.length < cart.length) {
        page.toast('Location changed: the products in the cart were cleared', 'warn');
        bill.setLines(services);
      }
      // Emptied at once, so that goods of the former place cannot be picked while the new ones are
      // being read.
      part(root, '#prodResults').replaceChildren();
      void goods.loadProducts();
    },
  });
  // A request already made comes before the open ticket. The customer named in the address counts
  // only while the cart is empty: once there are lines, a ticket without a customer is a walk-in
  // sale and must not be given to somebody.
  const left = review.intent?.ticket ?? review.openTicket?.();
  // Of somebody's own page, for a sale that begins.
  const buyer = left?.cart.length ? left.customerId : left?.customerId || params.get('customer');
  if (buyer) fields.customer.expect(buyer);
  await fields.readSources(left);
  page.assertActive();
  mark('sale-draft-checked');

  const followWaiting = tellWaiting(page, part(root, '[data-waiting]'), WAITING);
  const bill = createBill(page, {
    ...fields.form,
    check() {
      // Modules that are not known stop the sale here, whereas `saleRights` reads them as an empty
      // list so that the form can still be drawn.
      if (!enabledModules()) throw new Error(NO_MODULES);
      references.check(bill.ticket().cart.some(isService));
      fields.check();
      mark('sale-usable');
    },
    drawn(isComputed) {
      const ticket = bill.ticket();
      const preview = root.querySelector<HTMLButtonElement>('#printDraftBtn');
      // A draft can be previewed only when its totals are computed, the bill is still open and
      // there is something on it.
      if (preview) preview.disabled = !isComputed || !bill.isOpen() || ticket.cart.length === 0;
      // Offered only for a resumed draft whose request was made and is not being sent at this
      // moment.
      part(root, '[data-act="edit-unposted"]').hidden = !drafts?.isResumed || !review.intent || review.busy;
      fields.drawn(ticket);
      const { customerId, cart } = ticket;
      followWaiting(customerId && `customer_id=${customerId}`, cart.map(soldId));
      changed();
    },
  });
  // It needs the bill, while the bill calls `changed` each time it is drawn. The bill must
  // therefore not be drawn before this line.
  const changed = guardLeaving(page, bill, replaced?.ticket);
  if (replaced) followTotal(page, bill);

  const services = () => (references.value('services') ?? []).map(readService);
  // Finds services by the typed text. No match gives undefined, so the caller can look further.
  // One match goes on the bill, and gives 'shown' if the bill does not take it. With several, the
  // tiles are narrowed and the first visible one gets the focus, unless `mayAsk` is false, when
  // nothing happens and undefined is returned.
  function addService(text: string, mayAsk = true): 'added' | 'shown' | undefined {
    const [service, another] = servicesNamed(services(), text);
    if (!service || (another && !mayAsk)) return undefined;
    if (!another) return bill.add(serviceLine(service)) ? 'added' : 'shown';
    narrowServices(root, services());
    root.querySelector<HTMLElement>('[data-service]:not([hidden])')?.focus();
    return 'shown';
  }
  // Does nothing until `load` hands over the real one, so an answer with products has somewhere to
  // go from the start.
  let showProducts: (answer: unknown) => void = () => undefined;
  const goods = createGoods(page, bill, {
    place: fields.place.value,
    scanTitle: 'Scan Item Barcode for Invoice',
    addOther: addService,
    ...(rights.addsGoods && { toAdd: 'Add it with New Item' }),
    async load(path, show) {
      if (!rights.goods) return;
      showProducts = show;
      return references.loadProducts(path);
    },
  });

  const references = readReferences(page, {
    rights,
    isFromServer: instruction !== null,
    changed: answerShower({
      root,
      fields,
      bill,
      // Wrapped in a function because `showProducts` is replaced later; passing it directly would
      // hold on to the empty one.
      showProducts: (rows) => showProducts(rows),
      services,
      rules: () => references.taxRules(),
    }),
    reloadProducts: () => goods.loadProducts(),
  });

  clearWhenLeft(page, bill);

  // Chosen by the shell, the customer is only changed, not typed.
  part(root, '#saleCustomer').addEventListener('change', () => review.refresh?.());
  const serviceTiles = root.querySelector<HTMLElement>('#serviceResults');
  if (serviceTiles) oneStop(serviceTiles);
  // Listens on the container, because the tiles inside are written anew whenever the services are
  // read.
  serviceTiles?.addEventListener('click', ({ target }) => {
    const tile = target instanceof Element ? target.closest<HTMLElement>('[data-service]') : null;
    const service = services().find(({ id }) => id === tile?.dataset.service);
    if (service && bill.isOpen()) bill.add(serviceLine(service));
  });

  /** The next sale has no instruction, and takes nobody's place. */
  function beginNext(): void {
    // Whoever has gone elsewhere meanwhile stays there.
    if (!location.hash.startsWith('#/sales/new')) return;
    root.dataset.readingFailed = '';
    location.assign('#/sales/new');
  }

  const question = part(root, '[data-asked]');
  const complete = bindCheckout(page, bill, goods, {
    offline: 'This sale can’t be saved offline. It is kept here: connect and tap Save again.',
    transport: instruction ? commandReviewTransport(instruction.command_review_id, instruction) : page,
    readTax: references.readTax,
    // Who writes an invoice down later may have counted the stock meanwhile.
    said: () => ({ keeps_count: countAnswerIn(question) ?? null, ...replaced?.named }),
    refused: (error) => void asksOfCount(question, error),
    // An ordinary sale without receipts goes through unasked. An instruction, or any ticket with
    // receipts, has to be confirmed first, with the amount received in the question.
    async confirm({ body, preview, ticket }) {
      if (!instruction && !ticket.receipts?.length) return true;
      return confirmReviewedAction(page.active, questionOf(ticket, preview, body.amount_received));
    },
    stage(reached) {
      status.reach(reached);
      // What is said now belongs to this page.
      if (reached === 'approval' && replaced) queueMicrotask(beginNext);
    },
    showSaved(sale) {
      if (own) showInvoiceSaved(sale, beginNext);
      else showInvoiceSaved(sale);
      showServerWarnings(sale.answer);
    },
  });
  serveActions(page, root, {
    preview() {
      const { customerId } = bill.ticket();
      // The customers may not have been read yet; the preview is then drawn without a name.
      const buyer = (references.value('customers') ?? []).map(fieldsOf).find(({ id }) => id === customerId);
      return previewDraft(page, bill, buyer && String(buyer.name));
    },
    'new-item': () => openNewProduct(page, ({ sku }) => goods.addTyped(String(sku)), { isOnBill: true }),
    'new-service': () => openServiceEditor(page, null, references.loadServices),
    // The request is given up only after the check has passed. If the check throws, `intent`
    // stays, and the sale cannot be changed and sent as a second one.
    async 'edit-unposted'() {
      await drafts?.assertUnposted();
      review.intent = null;
      bill.renderCart();
    },
  });

  goods.search.addEventListener('input', () => narrowServices(root, services()));

  // First of all: thousands of customers are long on their way.
  if (rights.goods) void goods.loadProducts();
  references.start();
  bill.renderCart();
  // Not awaited: a failure here is only told, and the form stays usable.
  drafts?.followUp().catch((error: unknown) => page.toast(reasonOf(error), 'error'));
  mark('sale-form-bound');
  // Without goods the search box serves services alone, and the keys of the till are not bound.
  // Enter then adds the service named, and the box is cleared only if it really went on the bill.
  if (!rights.goods) {
    const { search } = goods;
    search.addEventListener('keydown', (event) => {
      if (event.key !== 'Enter' || !search.value.trim()) return;
      // The same press would sell the service that gets the focus.
      event.preventDefault();
      if (addService(search.value) === 'added') search.value = '';
      narrowServices(root, services());
    });
    return;
  }
  bindKeys(page, bill, goods, complete);
  if (!replaced) return firstFocus(root, goods.search);
  // What was wrong stands on the bill, which is far down on a phone.
  onceShown(browserPlatform().timers, () => part(root, '[data-bill]').scrollIntoView({ block: 'start' }));
});

export const newSalePage = resumedBySignIn(drawNewSale);

const WAITING =
  '{goods} were delivered to this customer with {order} and are not invoiced yet. Is this sale for them? Then invoice the order instead.';
const NO_MODULES =
  'This device doesn’t know yet what this business sells. Connect and sync, then save. This invoice is kept.';
const NEEDS_SERVICES = 'Services are switched off in this business. Switch them on first. Nothing was saved.';

/**
 * Where the access object is absent, the answer is yes.
 */
const may = (path: string) => globalThis.ZarlenBusinessAccess?.may('POST', path) ?? true;

/** What the business sells, and what of it this person does. */
function saleRights(): SaleRights {
  const modules = enabledModules() ?? [];
  const permissions = globalThis.ZarlenBusinessAccess?.snapshot()?.permissions;
  const hasGoods = modules.includes('inventory') && tradesIn('inventory');
  // Unknown permissions count as allowed. `goods` and `othersGoods` are never both true: where the
  // business trades in goods, a person without 'inventory.view' gets only the second.
  const sellsGoods = permissions?.includes('inventory.view') ?? true;
  return {
    goods: hasGoods && sellsGoods,
    othersGoods: hasGoods && !sellsGoods,
    services: modules.includes('services') && tradesIn('services'),
    addsGoods: may('/products'),
    addsServices: may('/services'),
  };
}
