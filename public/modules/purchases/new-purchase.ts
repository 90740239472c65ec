/*
 * Opens the one form for buying at once and for ordering, with `isDirect` telling them apart. It
 * first reads the lists, the purchase to be replaced and a kept draft, then describes the form to
 * `openHeldForm`: `ready` builds the line editor, `request` makes the body, `accepts` checks the
 * answer and `saved` says what follows. A request whose outcome is unknown is held; its lines then
 * outrank all others, and `add` leaves them alone. `form` and `lines` are set only in `ready`, so
 * whatever reads them has to run after it.
 */
import { serveActions } from '../../components/actions.ts';
import { type Choice, chooseAdded, findAmong, offered } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import { pickLines } from '../../components/line-picker.ts';
import { CALLS, type Page } from '../../components/page.ts';
import { setHidden } from '../../core/attributes.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { commandReviewTransport, isOfflineSaleResult } from '../../services/api.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { orderConfirmation } from '../../services/order-preview.ts';
import { stepSaleQuantity } from '../../services/pos-cart-values.ts';
import { purchaseConfirmation } from '../../services/purchase-values.ts';
import { CAN_BE_ASKED } from '../../services/reviews/count-question.ts';
import { enterAgain } from '../../services/reviews/entered-fields.ts';
import { type HeldForm, heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { tradesIn } from '../../services/session/enabled-modules.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { openNewProduct } from '../inventory/new-product.ts';
import { formModal } from '../parties/party-form.ts';
import { openServiceEditor } from '../services/service-editor.ts';
import { proposeDueDate } from '../trade/due-date.ts';
import { instructedLines, isPaymentPosted, paymentTerms } from './instruction.ts';
import { fieldsFor, priceOf } from './purchase-fields.ts';
import { isWork, type PurchaseLine, productLine, purchaseColumns, serviceLine, soFar } from './purchase-line.ts';
import { expensesOf, type PurchaseStart, readLists } from './purchase-lists.ts';
import { billTotal, dayOf, purchaseTerms } from './purchase-terms.ts';
import { type PurchaseRequest, posted, questionOf, toldOf, waitingOf } from './purchase-words.ts';
import { changedPapers, PAPERS, readReplaced } from './replaced.ts';
import { followSupplierTax } from './supplier-tax.ts';

const SAVED_HERE = 'Saved on this device. It uploads by itself when the connection returns.';

/** Buys from a supplier, or orders there. `saved` follows, once the form has closed. */
export async function createPOModal(page: Page, start: PurchaseStart, saved: () => unknown): Promise<void> {
  const { isDirect, supplierId, instruction, replaces } = start;
  const reviewed = instruction && commandReviewTransport(instruction.command_review_id, instruction);
  // What is put right can be so without a connection: the device's book has the lists, too.
  const dialog = page.dialog(replaces ? CALLS : reviewed);
  const kind = isDirect ? 'purchase' : 'purchase-order';
  // An instruction is a purchase of its own, and so is one that takes the place of another: the one that was open before waits.
  const own = instruction?.command_review_id ?? replaces;
  // With `own` the key is like `purchase:ID`, without it just `purchase` or `purchase-order`, so
  // each instruction or replacement holds its request apart from the ordinary form.
  const held = heldRecord<PurchaseRequest>(own ? `${kind}:${own}` : kind);
  const currency = summaryCurrency() ?? '';
  // Started without waiting, so the lists can be read alongside; `readLists` takes the tax codes
  // from this same reading.
  const reading = replaces ? readReplaced(dialog, replaces, currency) : undefined;
  const taxCodesHere = reading?.then(({ taxCodes }) => taxCodes);
  const [lists, replaced] = await Promise.all([readLists(dialog, start, taxCodesHere), reading]);
  const { suppliers, products, services, sources, taxes } = lists;
  // A held request has its lines already. Checking the draft or the supplier against the present
  // lists could then throw and keep the form from being retried.
  const isKept = held.intent !== null;
  const instructed = instruction && !isKept ? instructedLines(instruction, { ...lists, currency }) : [];
  if (supplierId && !isKept && !suppliers.some(({ id }) => id === supplierId)) {
    throw new Error('This supplier isn’t on this device yet. Sync and try again.');
  }

  let form: HTMLFormElement;
  let lines: LineEditor<PurchaseLine>;
  const draft = await keepForm<PurchaseLine>(isDirect ? 'purchase-form' : 'purchase-order-form', {
    of: own,
    isSent: isKept,
    // A function, since `lines` isn't set yet when the draft is read.
    lines: () => lines.all(),
    // Who comes from a supplier's page finds what was begun for that supplier.
    isMeant: ({ fields }) =>
      !supplierId || fields.some(({ name, value }) => name === 'supplier_id' && value === supplierId),
  });
  const { before } = draft;
  const isBegun = isKept || before !== undefined;
  // The dialog may have been closed during the reading above, so this is asked before anything is
  // built for it.
  dialog.assertActive();

  // Read anew at each use, so a line added after the day was changed is made for the new day.
  const day = () => part<HTMLInputElement>(form, '[name="day"]').value;

  function add(record: Choice | undefined, lineOf: typeof productLine): void {
    // Nothing is added while a request is held or under way, so the lines shown stay those that a
    // retry sends.
    if (!record || held.intent || held.busy) return;
    // One item has one line: choosing it again raises the quantity, say from 2 to 3. Where the
    // step gives nothing, the quantity stays.
    const known = lines.all().find(({ product_id, service_id }) => (product_id ?? service_id) === record.id);
    try {
      if (known) known.qty = stepSaleQuantity(known.qty, 1) ?? known.qty;
      else lines.add(lineOf(record, currency, dayOf(day())));
    } catch (error) {
      dialog.toast(reasonOf(error), 'error');
    }
    lines.refresh();
  }
  // Gives the picker's callback for one list. An id that isn't in it yields undefined, and `add`
  // then does nothing.
  const pick = (records: readonly Choice[], lineOf: typeof productLine) => (id: string) =>
    add(
      records.find((one) => one.id === id),
      lineOf,
    );

  const title = replaced ? 'Enter it rightly' : isDirect ? 'New Purchase' : 'New Purchase Order';
  const heldForm: HeldForm<PurchaseRequest> = {
    title,
    ...(replaced && {
      terms: html`<p class="note">${safeHtml(replaced.told.map((sentence) => html`${inMarkup(sentence)} `).join(''))}</p>`,
    }),
    fields: fieldsFor(start, lists),
    draft,
    ...(instruction && { note: toldOf(instruction, isDirect) }),
    texts: {
      send: isDirect ? 'Save Purchase' : 'Create Purchase Order',
      retry: isDirect ? 'Retry same purchase' : 'Retry same purchase order',
      held: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
      unconfirmed: 'It isn’t known whether this purchase was saved. Keep this form open and tap Retry',
      ...(instruction && {
        offline: 'Connect first. What you entered is kept. Nothing is saved yet.',
      }),
    },
    ready(opened) {
      form = opened;
      // The held request wins, then the kept draft, then the replaced purchase, then the dictated
      // lines. `??` passes over only what is missing, so a kept draft with no lines still opens
      // empty.
      const first = held.intent?.lines ?? before?.lines ?? replaced?.lines ?? instructed;
      // Service lines already present switch `buysWork` on even where the services module is off.
      const buysWork = tradesIn('services') || first.some(isWork);
      lines = lineEditor<PurchaseLine>(part(form, '[data-lines]'), {
        columns: purchaseColumns({ isDirect, currency, day, buysWork, expenseAccounts: expensesOf(lists) }),
        lines: first,
        remove: 'Remove line item',
      });
      const textOf = priceOf(currency);
      const [goods, work] = ['add_product', 'add_service'].map((name) =>
        form.querySelector<HTMLSelectElement>(`[name="${name}"]`),
      );
      const find = findAmong(dialog, 'products', products, { textOf });
      if (goods) pickLines(goods, pick(products, productLine), offered(products, { textOf }), find);
      if (work) pickLines(work, pick(services, serviceLine), offered(services, { textOf }));
      // Entered before `followSupplierTax` and again after it: first so that it meets the replaced
      // purchase's values, then to put back what it may have changed. A form already begun keeps
      // its own entries.
      if (replaced && !isBegun) enterAgain(form, replaced.fields);
      followSupplierTax(form, taxes, 'day', isBegun);
      // The rule of the day has its own way to state prices.
      if (replaced && !isBegun) enterAgain(form, replaced.fields);
      // Once these fields are gone, reading them by name gives empty text in `preview` and
      // `request`.
      if (replaced?.isFromDevice) {
        for (const name of PAPERS) part(form, `[name="${name}"]`).closest('label')?.remove();
      }
    },
    preview(shown) {
      setHidden(part(shown, '[data-no-lines]'), lines.all().length > 0);
      // Also of a form whose fields are frozen while it is on its way.
      const typed = (name: string) => shown.querySelector<HTMLInputElement>(`[name="${name}"]`)?.value.trim() ?? '';
      part(shown, '[data-total]').textContent = soFar(() => billTotal(lines.all(), currency, typed));
      return true;
    },
    async request(fields) {
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      const terms = purchaseTerms({ isDirect, currency, lines: lines.all(), taxes, typed });
      const payment =
        isDirect && instruction?.initial_payment
          ? paymentTerms(typed, sources, { currency, day: typed('day'), reference: instruction.reference })
          : undefined;
      // `replaced.named` comes after the terms and wins where names meet. `lines` and `supplier`
      // travel beside the body: `ready` takes the lines back from the held request when the form
      // opens again.
      return {
        path: isDirect ? '/purchases' : '/purchase-orders',
        body: {
          ...terms,
          ...(payment && { initial_payment: payment }),
          ...(isDirect && CAN_BE_ASKED),
          ...replaced?.named,
          ...(replaced && changedPapers(replaced, typed)),
        },
        ...(!isDirect && { key: terms.id }),
        lines: lines.all(),
        supplier: suppliers.find(({ id }) => id === terms.supplier_id)?.name ?? '',
      };
    },
    ...(isDirect && instruction?.initial_payment
      ? { question: (sent) => questionOf(sent, sources, taxes.withholds) }
      : {}),
    ...(!instruction && !replaced?.isFromDevice && { waits: (sent) => waitingOf(sent, isDirect) }),
    // Checked against the body that was sent, not the fields, so a retry is judged by its own id
    // and day. For a direct purchase the results are dropped and only a throw refuses; a payment
    // waiting for approval passes as well as a posted one.
    accepts(answer, { body }) {
      if (!isDirect) return orderConfirmation(answer, String(body.id)) !== '';
      const date = String(body.purchase_date);
      purchaseConfirmation(answer, String(body.id), currency, date);
      if (body.initial_payment) isPaymentPosted(fieldsOf(answer), fieldsOf(body.initial_payment), currency, date);
      return true;
    },
    saved(answer, { body }) {
      // Tested first, because such an answer says only that the purchase is on the device. It
      // leads to the workspace's bills, and the caller's `saved` isn't called.
      if (isOfflineSaleResult(answer)) return { text: SAVED_HERE, after: () => location.assign('#/workspace/bills') };
      if (isDirect) return { ...posted(fieldsOf(answer), body, currency), after: saved };
      const number = orderConfirmation(answer, String(body.id));
      return { notice: ['Purchase order {number} created', { number }], after: saved };
    },
  };
  const { el } = openHeldForm(dialog, held, heldForm);
  // Orders have no part in this. A replaced purchase counts as begun even on its first opening,
  // since its fields are already entered.
  if (isDirect && !replaced?.isFromDevice) {
    proposeDueDate(el, suppliers, { party: 'supplier_id', day: 'day', isBegun: isBegun || replaced !== undefined });
  }

  serveActions(dialog, el, {
    'new-supplier': () => formModal(page, 'suppliers', {}, chooseNew),
    'new-item': () => openNewProduct(page, (product) => addNew(product, products, productLine)),
    'new-service': () => openServiceEditor(page, null, (service) => addNew(service, undefined, serviceLine)),
  });

  /** At once: whoever saves the purchase next means the new one. */
  function chooseNew(id: string, name: string): void {
    chooseAdded(part(form, '[name="supplier_id"]'), suppliers, { id, name });
  }

  // A new product also joins `products`, the list that `pick` searches, so it can be chosen again.
  // Its line is added at once, by the same rules as a picked one.
  function addNew(record: Fields, among: Choice[] | undefined, lineOf: typeof productLine): void {
    const choice = { ...record, id: String(record.id), name: String(record.name) };
    among?.push(choice);
    add(choice, lineOf);
  }
}
