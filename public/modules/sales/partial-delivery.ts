/*
 * Opens the form that delivers part of a customer's purchase order and sends it as a delivery
 * challan. The raw order becomes editable lines, `request` turns those into items, and the answer
 * must match the request before it counts as saved. A request already sent but not settled is kept
 * in a held record under the order's id, and its lines then take the place of the order's. Typed
 * quantities survive an interruption through the kept draft.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, isIdentityText } from '../../services/answers/answer-reading.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { fulfilmentQuantity, quantityTotal } from '../../services/pos-cart-values.ts';
import { CAN_BE_ASKED } from '../../services/reviews/count-question.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { openDeliveryChallanDetail } from './challan-view.ts';
import { dispatchField } from './dispatch-field.ts';
import { orderLine, typedAgain } from './order-line.ts';

/** A line of the order of which something is still to be delivered. */
interface Line {
  line_id: string;
  product_id: string;
  name: string;
  ordered: string;
  delivered: string;
  /**
   * The most that `qty` may come to. It is the server's figure as text, and '0' means that the
   * line is finished.
   */
  remaining: string;
  /**
   * The one figure that the person edits; it starts out equal to `remaining`.
   */
  qty: string;
}

/**
 * Keeps the whole lines beside the body, so that a held request can be shown again with names,
 * limits and typed quantities.
 */
interface DeliveryRequest extends ReviewedRequest {
  lines: readonly Line[];
}

/** Sends part of a customer's order on its way. `order` is the order as the server has it. */
export async function openPartialDeliveryModal(page: Place, order: Fields, delivered: () => unknown): Promise<void> {
  const id = String(order.id);
  // One record for each order, so an unsettled delivery of one order doesn't turn up in the form
  // of another.
  const held = heldRecord<DeliveryRequest>(`customer-delivery:${id}`);
  const open = Array.isArray(order.items) ? order.items.filter(isRecord).map(readLine) : [];
  // Held lines go in unfiltered, because they must show what was sent even if the order has
  // nothing remaining by now. Otherwise finished lines drop out: of two lines with '7' and '0'
  // remaining, only the first is offered, with 7 filled in.
  const first = held.intent?.lines ?? open.filter(({ remaining }) => remaining !== '0');
  if (first.length === 0) {
    page.toast('All items on this purchase order have already been fully delivered!', 'warn');
    return;
  }
  const dialog = page.dialog();
  const place = await dispatchField(dialog, String(order.warehouse ?? ''));
  // Assigned in `ready`, later than the closure given to `keepForm` below is made. That closure
  // may therefore run only once the form is ready.
  let lines: LineEditor<Line>;
  const draft = await keepForm('trade:deliveries', { of: id, isSent: held.intent !== null, lines: () => lines.all() });
  // The person may have closed the dialog during the two waits above, so this comes before the
  // form is put into it.
  dialog.assertActive();

  openHeldForm<DeliveryRequest>(dialog, held, {
    title: ['Issue Partial Delivery Challan — PO {number}', { number: String(order.po_no) }],
    fields: html`<div class="grid2">
        <label class="f">${inMarkup('Consignee / Customer')}<input readonly dir="auto" value="${order.customer_name || 'Walk-in customer'}"></label>
        <label class="f">${inMarkup('Dispatch Date *')}<input type="date" name="dispatch_date" required value="${fiscalToday()}"></label>
        <label class="f">${inMarkup('Transporter / Carrier')}<input name="carrier_name" placeholder="Self Delivery"></label>
        <label class="f">${inMarkup('Vehicle Number')}<input name="vehicle_no" placeholder="e.g. KHI-1234"></label>
        <label class="f">${inMarkup('Driver Name / Phone')}<input name="driver_name"></label>
        <label class="f">${inMarkup('L.R. / Consignment / Tracking #')}<input name="lr_no" placeholder="e.g. LR-998811"></label>
        ${safeHtml(place)}
      </div>
      <label class="f">${inMarkup('Dispatch Instructions / Remarks')}<input name="notes" placeholder="e.g. Carton 1 of 2, handle with care"></label>
      <h3>${inMarkup('Items to Deliver Now')}</h3>
      <div data-lines></div>`,
    draft,
    texts: {
      send: 'Confirm Partial Delivery',
      offline: 'Reconnect before saving to the book.',
      retry: 'Retry same delivery',
      failed: 'Failed to process delivery:',
      unconfirmed: 'Document confirmation is incomplete; keep this form and retry',
    },
    // Creates the editor as soon as the form's markup exists. Quantities from the draft are laid
    // over `first` by line, while the other columns keep the values in `first`.
    ready(form) {
      lines = lineEditor<Line>(part(form, '[data-lines]'), {
        columns: [
          { label: 'Product Description', isText: true, show: ({ name }) => name },
          { label: 'Ordered', show: ({ ordered }) => fmt.qty(ordered) },
          { label: 'Already Del.', show: (line) => fmt.qty(line.delivered) },
          { label: 'Remaining', show: ({ remaining }) => fmt.qty(remaining) },
          {
            label: 'Qty to Deliver *',
            field: 'qty',
            // The same rule as `request` applies through `delivery`, so the field and the sending
            // agree on what is allowed.
            check: ({ qty, remaining }) => fulfilmentQuantity(qty, remaining),
          },
        ],
        lines: typedAgain(first, draft.before?.lines),
      });
    },
    request(fields) {
      // A line for which `delivery` gives no quantity is left out, so a person can deliver some
      // items and skip others. With too much on even one line, `delivery` throws and nothing is
      // sent.
      const items = lines.all().flatMap(({ line_id, product_id, qty, remaining }) => {
        const now = delivery(qty, remaining);
        return now ? [{ line_id, product_id, qty: now }] : [];
      });
      if (items.length === 0) throw new Error('Please enter quantity > 0 for at least one item to deliver');
      // `lines` holds every line for showing the form again, while `items` in the body has only
      // those being delivered. The new document id made here is the one that `accepts` later looks
      // for in the answer.
      return {
        path: `/customer-pos/${encodeURIComponent(id)}/deliver`,
        lines: lines.all(),
        body: { id: newDocumentId(), ...Object.fromEntries(fields), ...CAN_BE_ASKED, items },
      };
    },
    // An answer counts only if it repeats the id that was sent and carries a usable challan
    // number.
    accepts: (answer, { body }) => isRecord(answer) && answer.id === body.id && isIdentityText(answer.challan_no),
    saved: (answer, { body }) => ({
      notice: [
        'Delivery Challan {number} created successfully!',
        { number: String(isRecord(answer) && answer.challan_no) },
      ],
      // The caller's refresh finishes before the challan opens, and the challan is found by the id
      // that was sent.
      async after() {
        await delivered();
        await openDeliveryChallanDetail(page, String(body.id));
      },
    }),
  });
}

/**
 * Replaces whatever reason `fulfilmentQuantity` throws with one sentence for the person. An
 * undefined result isn't an error: it means that the line has nothing to send.
 */
function delivery(qty: string, remaining: string): string | undefined {
  try {
    return fulfilmentQuantity(qty, remaining);
  } catch {
    throw new Error('Deliver no more of each item than is left to deliver.');
  }
}

/**
 * `remaining` serves twice, as the quantity offered first and as the limit that stays when `qty`
 * is edited.
 */
function readLine(item: Fields): Line {
  const remaining = quantityTotal([item.remaining_qty]);
  return { ...orderLine(item, remaining), remaining };
}
