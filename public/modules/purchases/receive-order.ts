/*
 * Shows a form for the goods that have come of an order, and sends the counted quantities as a
 * purchase. The order is read first, then the locations and a kept draft are fetched together, and
 * the quantities to begin with are chosen from a held request, the draft, an instruction or the
 * order's remainder. The line editor owns the quantities from then on; building the request reads
 * them back and checks them against what remains. An answer is accepted when it confirms the id,
 * currency and day that were sent, and then the caller's `received` is handed on to run
 * afterwards.
 */
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase, say } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { commandReviewTransport } from '../../services/api.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { locationFieldRows } from '../../services/location-field.ts';
import { fulfilmentQuantity } from '../../services/pos-cart-values.ts';
import { purchaseConfirmation } from '../../services/purchase-values.ts';
import { CAN_BE_ASKED } from '../../services/reviews/count-question.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { pageMoney } from '../../shared/money.ts';
import type { PurchaseInstruction } from './instruction.ts';
import { type OrderedLine, type OrderRecord, readOrder } from './order-record.ts';
import { dayOf } from './purchase-terms.ts';

/**
 * A line of the order with `qty` beside it: the text of what is being received now, apart from
 * what was ordered, received before or still remains.
 */
type Line = OrderedLine & { qty: string };

/**
 * Keeps the full editor lines with the request, zero quantities included, so a held request can
 * fill the table again just as it was. The body has the received ones alone.
 */
interface ReceiptRequest extends ReviewedRequest {
  readonly lines: readonly Line[];
}

/** Under which what is held of a receipt is found. */
export const receiptKind = (orderId: string): string => `purchase-receipt:${orderId}`;

/** Takes in what came of an order, all or a part of it. Its bill is posted by that. */
export async function receivePOModal(
  page: Page,
  given: Fields,
  received: () => unknown,
  instruction?: PurchaseInstruction,
): Promise<void> {
  const order = readOrder(given);
  const { id, order_no, currency, date, supplier } = order;
  // With an instruction, the requests of the dialog go through a transport tied to its review.
  // Opened by hand, the dialog gets none.
  const calls = instruction && commandReviewTransport(instruction.command_review_id, instruction);
  const dialog = page.dialog(calls);
  // Found by the id of the order, so opening the same order again comes back to a request whose
  // outcome isn't known yet.
  const held = heldRecord<ReceiptRequest>(receiptKind(id));
  // Assigned in `ready`, once the form exists. The closures that call `lines.all()` mustn't run
  // before that, or they would meet an undefined editor.
  let lines: LineEditor<Line>;
  const [locations, draft] = await Promise.all([
    dialog.get('/locations'),
    keepForm<Line>('purchase-receipt-form', {
      of: instruction?.command_review_id ?? id,
      isSent: held.intent !== null,
      // Passed as a function because the editor doesn't exist yet at this point, and so that the
      // draft gets the quantities of the moment it is kept.
      lines: () => lines.all(),
    }),
  ]);
  // The dialog may have been closed during the wait above, so this comes before anything is built
  // in it.
  dialog.assertActive();
  // The lines of a held request win, since a retry has to show what was sent. In that case
  // `openLines` isn't run at all, so its checks of the instruction don't stand in the way of the
  // retry.
  const first = held.intent?.lines ?? countedLines(openLines(order, instruction), draft.before?.lines);

  openHeldForm<ReceiptRequest>(dialog, held, {
    title: 'Receive Purchase Order / Post Bill',
    terms: html`<p>${inMarkup(['PO Reference: {number} | Supplier: {supplier}', { number: order_no, supplier: supplier || '—' }])}</p>`,
    fields: html`<div class="fields">
        <label class="f">${inMarkup('Receipt / Bill Date')}<input type="date" name="purchase_date" data-tax-day required value="${instruction?.date ?? fiscalToday()}"></label>
        ${safeHtml(locationFieldRows('dnLocation', 'Receive into', locations, { name: 'warehouse_id' }))}
      </div>
      <h3>${inMarkup('Items to Receive (Partial Delivery Supported)')}</h3>
      <div data-lines></div>
      <label class="f">${inMarkup('Receipt / Bill Notes')}<textarea name="notes" rows="2" maxlength="2000" dir="auto" placeholder="Inspection notes, box damage, partial delivery reason..."></textarea></label>`,
    draft,
    texts: {
      send: 'Confirm Receipt & Post Bill',
      retry: 'Retry same receipt',
      held: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
      unconfirmed: 'It isn’t known whether this purchase was saved. Keep this form open and tap Retry',
    },
    ready(form) {
      lines = lineEditor<Line>(part(form, '[data-lines]'), {
        columns: [
          {
            label: 'Product',
            isText: true,
            // Three lines of text: name, kind, then the order's line number with its price, which
            // tells two lines for the same product apart.
            show({ name, kind, number, price }) {
              const cost = fmt.money(price, currency, date);
              return `${name}\n${kind}\n${say(['Line {number}', { number }])} · ${cost}`;
            },
          },
          { label: 'Ordered', show: ({ ordered }) => ordered },
          { label: 'Prev. Received', show: (line) => line.received },
          { label: 'Remaining', show: ({ remaining }) => remaining },
          { label: 'Receiving Now', field: 'qty', check: ({ qty, remaining }) => fulfilmentQuantity(qty, remaining) },
        ],
        lines: first,
      });
    },
    request(fields) {
      // Quantities are checked again here against what remains, since this result is what gets
      // sent. Lines for which the check gives nothing are left out: with 3 received on one line
      // and nothing on another, the purchase has one item.
      const items = lines.all().flatMap(({ id: order_line_id, product_id, service_id, qty, remaining }) => {
        const qty_receiving = fulfilmentQuantity(qty, remaining);
        return qty_receiving ? [{ product_id, service_id, order_line_id, qty_receiving }] : [];
      });
      if (items.length === 0) throw new Error('Enter a receiving quantity above zero for at least one item');
      const typed = (name: string) => String(fields.get(name) ?? '').trim();
      // Without a chosen location the key is left out of the body altogether, instead of being
      // sent empty.
      const place = typed('warehouse_id');
      return {
        path: `/purchase-orders/${encodeURIComponent(id)}/receive`,
        lines: lines.all(),
        body: {
          id: newDocumentId(),
          purchase_date: checked('purchase_date', () => dayOf(typed('purchase_date'))),
          currency,
          ...(place && { warehouse_id: place }),
          notes: typed('notes'),
          items,
          ...CAN_BE_ASKED,
        },
      };
    },
    ...(instruction && {
      // An extra question before saving, asked when the form was filled from an instruction and
      // not when a person opened it.
      question: () => ({
        title: 'Confirm purchase order receipt',
        message: say([RECEIVE, { number: order_no }]),
        confirmText: 'Save',
      }),
    }),
    // An empty confirmation means that the answer doesn't vouch for this very request, so it isn't
    // taken as saved.
    accepts: (answer, { body }) => purchaseConfirmation(answer, String(body.id), currency, body.purchase_date) !== '',
    saved(answer, { body }) {
      const day = String(body.purchase_date);
      const number = purchaseConfirmation(answer, String(body.id), currency, day);
      const { total, totalMinor } = fieldsOf(answer);
      // The answer may state its total as an amount or in minor units. The amount is preferred,
      // and minor units are formatted for the currency and day of the purchase.
      const amount = String(total ?? pageMoney().format(String(totalMinor), currency, day));
      const values = { number, total: fmt.money(amount, currency, day), date: fmt.date(day) };
      const notice: Phrase = ['Saved as purchase {number}. The goods are in your stock.', { number }];
      return { text: ['Purchase saved: {number} · {total} · {date}', values], notice, after: received };
    },
  });
}

const RECEIVE = 'The goods of {number} go into your stock, at the prices of the order. You owe them to the supplier.';

/** What somebody had counted before an interruption, on the order as it is now. */
const countedLines = (lines: Line[], counted: readonly Line[] | undefined): Line[] =>
  counted ? lines.map((line) => ({ ...line, qty: counted.find(({ id }) => id === line.id)?.qty ?? '0' })) : lines;

/** All that is still to come, or what an instruction says of it. */
function openLines(order: OrderRecord, instruction?: PurchaseInstruction): Line[] {
  // Opened by hand, the form assumes that everything outstanding has come: with 10 ordered and 6
  // received before, it begins with 4.
  if (!instruction) return order.items.map((line) => ({ ...line, qty: line.remaining }));
  const { currency, items } = instruction;
  if (currency !== summaryCurrency()) throw new Error('Something has changed on this order. Look at it again.');
  // Copies, so that writing quantities below leaves the order itself alone. The "0" also marks a
  // line that the instruction hasn't named yet.
  const lines = order.items.map((line) => ({ ...line, qty: '0' }));
  for (const quote of Array.isArray(items) ? items.map(fieldsOf) : []) {
    const { product_id, service_id, order_line_id, qty } = quote;
    // Matched by product when the instruction names one, else by service. A line id narrows it
    // further, which is needed when the same product stands on two lines of the order.
    const meant = lines.filter(
      (line) =>
        (product_id ? line.product_id === product_id : line.service_id === service_id) &&
        (!order_line_id || line.id === order_line_id),
    );
    const [line, ...others] = meant;
    // No match, several matches or a line already filled all stop here. Naming one line twice,
    // with 2 and then 3, is refused instead of being added up or overwritten.
    if (!line || others.length > 0 || line.qty !== '0') {
      throw new Error('Choose each item of the order once.');
    }
    const now = fulfilmentQuantity(qty, line.remaining);
    // An item that the instruction names has to have a quantity; those it doesn't name stay at
    // "0".
    if (!now) throw new Error('Write how many have come.');
    line.qty = now;
  }
  return lines;
}
