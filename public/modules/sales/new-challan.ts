/*
 * Opens the form that issues a delivery challan against an invoice, against a customer order or on
 * its own, and sends it as a reviewed request. The ids in the source choose one of three kinds,
 * and the kind decides what is read first, which fields are drawn, how quantities are taken and
 * what the body carries. The lines start from the source or from a kept draft, then live in one
 * line editor that the draft, the product picker and the request share. After an accepted answer
 * the caller is called back before the new challan opens.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { choicesOf, findAmong, offered, recordChoice } from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import { pickLines } from '../../components/line-picker.ts';
import type { Dialog, Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isIdentityText, readRows } from '../../services/answers/answer-reading.ts';
import { unlessWithheld } from '../../services/api/unless-off.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { amountMinor, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { validators } from '../../services/response-validators.ts';
import { CAN_BE_ASKED } from '../../services/reviews/count-question.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { openDeliveryChallanDetail } from './challan-view.ts';
import { typedAgain } from './order-line.ts';
import { fetchOrder } from './order-record.ts';

/** What the goods leave for. Without a source they leave unbilled, at their cost. */
export interface ChallanSource {
  readonly sale_id?: string;
  readonly sales_order_id?: string;
}

interface Line {
  /** Of the order: a product may stand there twice. */
  readonly line_id?: string;
  readonly product_id: string;
  readonly name: string;
  /**
   * Decimal text, and the one field the editor lets somebody change. It goes through
   * `saleQuantity` when it is checked and again when it is sent.
   */
  qty: string;
}

/**
 * The lines are kept beside the body because the items in the body carry no product names, and a
 * held request has to be drawn again with them.
 */
interface ChallanRequest extends ReviewedRequest {
  readonly lines: readonly Line[];
}

type Kind = 'sale' | 'order' | 'standalone';

const EFFECTS: Readonly<Record<Kind, string>> = {
  sale: 'Delivery against this invoice. The invoice already took the goods out of stock, so this challan records the delivery and does not move stock again.',
  order:
    'Delivery against this order. Its invoice takes the goods out of stock and books their cost, so this challan records the delivery and does not move stock.',
  standalone:
    'Goods leaving without an invoice (samples, consignment, delivery before billing). They leave stock at cost, so a reason is required.',
};

const BILLED_LATER =
  'What will be billed later goes with a customer order: a sale would take these goods out of stock a second time.';

/** Writes the note for goods that leave the house. */
export async function openNewDeliveryChallanModal(
  page: Page,
  source: ChallanSource,
  issued: () => unknown,
): Promise<void> {
  // Taken before anything is read, so that a failed read can be told on it.
  const dialog = page.dialog();
  try {
    await openForm(page, dialog, source, issued);
  } catch (error) {
    dialog.toast(['Failed to initialize delivery challan form: {reason}', { reason: reasonOf(error) }], 'error');
  }
}

async function openForm(page: Page, dialog: Dialog, source: ChallanSource, issued: () => unknown): Promise<void> {
  const { sale_id, sales_order_id } = source;
  // An empty id is falsy and counts as no source, so with neither id filled in the challan is
  // 'standalone'.
  const kind: Kind = sale_id ? 'sale' : sales_order_id ? 'order' : 'standalone';
  const isStandalone = kind === 'standalone';
  // The key joins kind and source, so an unfinished request of one invoice never turns up on
  // another: invoice 'S7' gives `delivery:sale:S7`. Standalone challans have no id and share the
  // key `delivery:standalone:`.
  const held = heldRecord<ChallanRequest>(`delivery:${kind}:${sale_id ?? sales_order_id ?? ''}`);
  // Only a standalone challan needs lists to choose from, so with a source the other three reads
  // are empty at once. The default for `customers` stands in when that list comes back undefined.
  const [record, customers = [], products, locations] = await Promise.all([
    readSource(dialog, source),
    isStandalone ? unlessWithheld('/customers', () => choicesOf(dialog, 'customers')) : [],
    isStandalone ? choicesOf(dialog, 'products').then((read) => [...read]) : [],
    isStandalone ? readLocations(dialog) : [],
  ]);
  // Assigned only in `ready`, once the form is drawn. The `lines` callback given to `keepForm`
  // below must therefore not be called before that.
  let lines: LineEditor<Line>;
  const of = sale_id ?? sales_order_id;
  const draft = await keepForm('trade:challans', { of, isSent: held.intent !== null, lines: () => lines.all() });
  const left = draft.before?.lines;
  // Without a draft every line passes. With one, a line stays away when its product is no longer
  // among the kept lines, so what somebody took off does not return with a fresh read of the
  // source.
  const isLeft = ({ product_id }: Line) => !left || left.some((line) => line.product_id === product_id);
  const first = record ? typedAgain(readGoods(record, kind), left).filter(isLeft) : (left ?? []);
  // The lines of a held request come first, because a retry has to show and send what was sent
  // before. Otherwise the source is used, narrowed by the draft, and a standalone challan starts
  // from its draft or from nothing.
  const goods = held.intent?.lines ?? first;
  // A source with nothing to send opens no form. The message depends on whether any row of the
  // record names a product at all; an invoice for services alone has none. A standalone challan
  // may start empty, since its products are added in the form.
  if (record && goods.length === 0) {
    const hasGoods = readRows(record.items as unknown[], fieldsOf).some(({ product_id }) => product_id);
    dialog.toast(hasGoods ? 'All goods have been delivered already.' : 'There are no goods on this invoice.', 'warn');
    return;
  }
  dialog.assertActive();

  // The readonly input has no name, so it is not among the submitted fields; for an invoice,
  // `request` takes the customer from the record instead.
  const consignee = record
    ? html`<label class="f">${inMarkup('Consignee / Customer')}<input readonly dir="auto" value="${record.customer_name || 'Walk-in Customer'}"></label>`
    : recordChoice('customer_id', 'Consignee / Customer', customers, { none: 'Walk-in Customer' });
  const field = (name: string, label: string, hint = '') =>
    html`<label class="f">${inMarkup(label)}<input name="${name}" maxlength="500" dir="auto" placeholder="${hint}"></label>`;
  const place = locations.map(
    ({ id, name, is_default }) =>
      html`<option value="${id}" dir="auto" data-no-i18n ${safeHtml(is_default ? 'selected' : '')}>${name}</option>`,
  );
  const standalone = html`<div class="grid2">
      <label class="f">${inMarkup('Dispatch from')}<select name="warehouse_id">${safeHtml(place.join(''))}</select></label>
      <label class="f">${inMarkup('Reason *')}<input name="reason" required maxlength="500" dir="auto" placeholder="e.g. Samples for a trade show"></label>
    </div>`;

  // Passes over an id that is not in the list and refuses a product that already has a line, so
  // picking twice never makes two lines of one product. The quantity starts at '1' and is changed
  // in the editor.
  function addProduct(id: string): void {
    const product = products.find((one) => one.id === id);
    if (!product) return;
    if (lines.all().some((line) => line.product_id === id)) {
      dialog.toast('That product is already on this challan', 'warn');
    } else lines.add({ product_id: id, name: product.name, qty: '1' });
  }

  openHeldForm<ChallanRequest>(dialog, held, {
    title: 'Issue Delivery Challan',
    terms: html`<p class="muted">${inMarkup(EFFECTS[kind])} ${isStandalone ? inMarkup(BILLED_LATER) : ''}</p>`,
    fields: html`<div class="grid2">
        ${safeHtml(consignee)}
        <label class="f">${inMarkup('Dispatch Date *')}<input type="date" name="dispatch_date" required value="${fiscalToday()}"></label>
        ${safeHtml(field('carrier_name', 'Transporter / Carrier'))}
        ${safeHtml(field('vehicle_no', 'Vehicle Number', 'e.g. LEA-1234'))}
        ${safeHtml(field('driver_name', 'Driver Name / Phone'))}
        ${safeHtml(field('lr_no', 'L.R. / Consignment / Tracking #', 'e.g. LR-998811'))}
      </div>
      ${safeHtml(field('notes', 'Dispatch Instructions / Remarks', 'e.g. Fragile items, 2 Box shipment'))}
      ${safeHtml(isStandalone ? standalone : '')}
      <h3>${inMarkup('Items to Dispatch')}</h3>
      <div data-lines></div>
      ${safeHtml(isStandalone ? recordChoice('add', 'Add product', products, { none: 'Choose a product…' }) : '')}`,
    draft,
    texts: {
      send: 'Generate Delivery Challan',
      offline: 'Reconnect before saving to the book.',
      retry: 'Retry same dispatch',
      held: 'Look at the dispatch notes before you enter it again.',
      unconfirmed: 'Challan confirmation is incomplete; keep this form and retry',
    },
    ready(form) {
      lines = lineEditor<Line>(part(form, '[data-lines]'), {
        columns: [
          { label: 'Product Item', isText: true, show: ({ name }) => name },
          { label: 'Dispatched Qty', field: 'qty', check: ({ qty }) => saleQuantity(qty) },
        ],
        lines: goods,
        remove: 'Remove product',
      });
      // The picker is drawn only for a standalone challan. With a source the query finds nothing,
      // and lines can be changed or removed but not added.
      const add = form.querySelector<HTMLSelectElement>('[name="add"]');
      if (add) pickLines(add, addProduct, offered(products), findAmong(dialog, 'products', products));
    },
    request(fields) {
      if (lines.all().length === 0) throw new Error('Add at least one product to dispatch');
      // Blank fields are left out of the body instead of being sent as empty text, and `add` is
      // only the product picker.
      const typed = [...fields]
        .map(([name, value]) => [name, String(value).trim()] as const)
        .filter(([name, value]) => value !== '' && name !== 'add');
      const body = Object.fromEntries(typed);
      // A reason made of spaces satisfies `required` in the markup, but it was trimmed and dropped
      // above, so it is caught here.
      if (isStandalone && !body.reason) throw new Error('Enter the reason these goods are leaving');
      // An order has a path of its own, while the other two kinds share one and differ by
      // `sale_id` in the body. The new id made here is what `accepts` looks for in the answer and
      // what opens the challan afterwards. A `line_id` goes along where there is one, which keeps
      // two order lines of the same product apart.
      return {
        path: sales_order_id ? `/sales-orders/${encodeURIComponent(sales_order_id)}/deliver` : '/delivery-challans',
        lines: lines.all(),
        body: {
          id: newDocumentId(),
          ...body,
          ...(isStandalone && CAN_BE_ASKED),
          ...(sale_id && { sale_id, ...(record?.customer_id ? { customer_id: record.customer_id } : {}) }),
          items: lines.all().map(({ line_id, product_id, qty }) => ({
            ...(line_id && { line_id }),
            product_id,
            qty: saleQuantity(qty),
          })),
        },
      };
    },
    // The answer must repeat the id that was sent and carry a challan number. A standalone challan
    // must also come back with its cost, since its goods leave stock at cost.
    accepts(answer, { body }) {
      if (!isRecord(answer) || answer.id !== body.id || !isIdentityText(answer.challan_no)) return false;
      if (!isStandalone) return true;
      // Compared in minor units as a bigint, for the currency and the dispatch date. A cost of
      // zero passes.
      const isCosted = amountMinor(answer.cost, summaryCurrency(), String(body.dispatch_date)) >= 0n;
      if (!isCosted) throw new Error('Dispatch cost confirmation is unavailable');
      return true;
    },
    saved: (answer, { body }) => ({
      notice: [
        kind === 'sale'
          ? 'Delivery Challan {number} issued (no stock moved again)'
          : 'Delivery Challan {number} issued',
        { number: String(isRecord(answer) && answer.challan_no) },
      ],
      // `issued` is awaited first; if it fails, the challan is not opened.
      async after() {
        await issued();
        await openDeliveryChallanDetail(page, String(body.id));
      },
    }),
  });
}

/** The invoice or the order from which the goods are taken. */
async function readSource({ get }: Dialog, { sale_id, sales_order_id }: ChallanSource): Promise<Fields | undefined> {
  if (sales_order_id) return fetchOrder({ get }, '/sales-orders', sales_order_id);
  if (!sale_id) return undefined;
  return validators.itemWithChildren(await get(`/sales/${encodeURIComponent(sale_id)}`), `GET /sales/${sale_id}`);
}

/** Services stay where they are, and only what is left goes out. */
function readGoods({ items }: Fields, kind: Kind): Line[] {
  // Rows without a product are dropped, and so are those with nothing left. The test looks for a
  // digit from 1 to 9 in the text: '0.5' stays, while '0', '0.000' and the 'undefined' of an
  // absent quantity go.
  return readRows(items as unknown[], (row) => {
    const item = fieldsOf(row);
    // An invoice row with `qty` 5 and `undelivered_qty` 2 gives 2. Because `??` falls back only on
    // null or undefined, an `undelivered_qty` of 0 stays 0 and the row is dropped below, instead
    // of offering all 5 again.
    const qty = kind === 'order' ? item.remaining_qty : (item.undelivered_qty ?? item.qty);
    const line = { product_id: String(item.product_id ?? ''), name: String(item.product_name), qty: String(qty) };
    return kind === 'order' ? { line_id: String(item.id), ...line } : line;
  })
    .filter(({ product_id, qty }) => product_id !== '' && /[1-9]/.test(qty))
    .map((line) => ({ ...line, qty: saleQuantity(line.qty) }));
}

async function readLocations({ get }: Dialog): Promise<{ id: string; name: string; is_default: unknown }[]> {
  const answer = validators.array(await get('/locations'), 'GET /locations');
  const locations = answer.map(fieldsOf).flatMap(({ id, name, is_default }) => {
    return isIdentityText(id) && isIdentityText(name) ? [{ id, name, is_default }] : [];
  });
  // One unreadable row fails the whole read: of three rows with two usable, 2 < 3 throws. A
  // shortened list could otherwise hide the place the goods really leave from.
  if (locations.length === 0 || locations.length < answer.length) throw new Error('Dispatch location is unavailable');
  return locations;
}
