/*
 * Shows one work order and carries it forward: through its statuses, to the invoice, or to a
 * replacement. workDetail reads the order and decides from status, permissions and connection
 * which buttons appear. moveOrder and billOrder then work on the same OrderChange and send the
 * version that was read. After either of them the list is refreshed and the order read and shown
 * again, so the next step starts from the new version.
 */
import { actionButton } from '../../components/actions.ts';
import { majorText, minorMoney } from '../../components/operations/amounts.ts';
import { billFields } from '../../components/operations/bill-fields.ts';
import { readWorkshopTax } from '../../components/operations/due-tax.ts';
import { operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { ONWARD } from '../../core/onward.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText, say } from '../../core/phrases.ts';
import { html, isOffline, safeHtml } from '../../core.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { locationFieldRows } from '../../services/location-field.ts';
import { CAN_BE_ASKED } from '../../services/reviews/count-question.ts';
import { WORK_ORDER_STEPS, type WorkOrderStatus } from '../../shared/work-orders.ts';
import { statusBadge, statusWord } from '../jobs/job-status.ts';
import { readWorkOrder, type SavedLine, type WorkOrder } from './rows.ts';
import { workEditor } from './work-editor.ts';

/** A change of an order that is shown. */
interface OrderChange {
  readonly page: Page;
  /**
   * As it was read for this view. Its version goes along with each change, so it must not be mixed
   * with a later reading.
   */
  readonly order: WorkOrder;
  /** Shows it anew. */
  saved(): unknown;
}

/** What the button says that leads to a status. */
const STEPS: Readonly<Partial<Record<WorkOrderStatus, string>>> = {
  approved: 'Record customer approval',
  in_progress: 'Start workshop work',
  completed: 'Complete workshop work',
  cancelled: 'Cancel work order',
};

/** Shows an order, and what the person may do with it now. */
export async function workDetail(page: Page, id: string, may: Permits, changed: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const order = readWorkOrder(await dialog.get(`/job-cards/${encodeURIComponent(id)}`));
  const { status, billing } = order;
  const mayWork = may('jobcard.create');
  // Without a connection, a new order can be entered and waits, but none can be changed.
  const steps = mayWork && !isOffline() ? WORK_ORDER_STEPS[status] : [];
  // The steps are empty offline and without the right to work, so testing their number covers both
  // cases here as well.
  const mayBill = steps.length > 0 && status === 'completed' && may('invoice.create');
  // Cancelled work can't resume, and a reversed invoice isn't posted again; both are continued in
  // a new order that starts from this one. This doesn't depend on the connection.
  const mayReplace = mayWork && (status === 'cancelled' || billing?.status === 'void');

  // The handlers below mention change, which is declared only after this call because it needs
  // closing. They run on a click, when it exists; calling one while the view is still opening
  // would throw.
  const { close, closing } = openRecordView(dialog, {
    title: ['{name}', { name: order.title }],
    state: statusBadge(status),
    draw: (body) => drawOrder(body, order),
    buttons: [
      mayBill ? actionButton('bill', 'Review workshop invoice', { isMain: true }) : '',
      ...steps.map((step, at) => actionButton(step, STEPS[step] ?? step, { isMain: at === 0 && step !== 'cancelled' })),
      mayReplace ? actionButton('replace', 'Replace work order') : '',
    ].join(''),
    actions: {
      ...Object.fromEntries(steps.map((step) => [step, () => moveOrder(change, step)])),
      bill: () => billOrder(change),
      replace: () => workEditor(page, may, closing(changed), { replaced: order, kept: close }),
    },
  });
  // The list behind is refreshed while the order is read afresh, so the new view has the new
  // status, steps and version.
  const saved = closing(() => Promise.all([changed(), workDetail(page, id, may, changed)]));
  const change: OrderChange = { page, order, saved };
}

/**
 * Writes the facts first, which replaces the body, and then adds labour, parts, invoice and note
 * below them. References and reasons appear only where the order has them.
 */
function drawOrder(body: HTMLElement, { asset, currency, billing, terms, ...order }: WorkOrder): void {
  const money = (minor: string) => minorMoney(minor, currency);
  body.innerHTML = factList([
    ['Customer asset', asset.identity],
    ['Customer', asset.customer_name],
    ['Technician', order.staff_name ?? inMarkup('Unassigned')],
    ['Net saved work', money(order.net_minor)],
    ...(order.approval_reference ? [['Recorded approval reference', order.approval_reference] as const] : []),
    ...(order.correction_reason ? [['Correction reason', order.correction_reason] as const] : []),
  ]);
  for (const [title, table, lines] of [
    ['Labour', LABOUR, terms.labour],
    ['Parts', PARTS, terms.parts],
  ] as const) {
    // A kind without lines gets neither heading nor table.
    if (lines.length === 0) continue;
    body.insertAdjacentHTML('beforeend', html`<h3>${inMarkup(title)}</h3>`);
    // The position replaces the line's own id, so that an item billed on two lines gives two
    // distinct rows. Price and discount are put into words here because the table only shows text.
    const rows = lines.map((line, at) => ({
      ...line,
      id: String(at),
      price: money(line.unit_minor),
      discount: money(line.discount_minor),
    }));
    table.draw(body, { rows });
  }
  // Any status but void counts as posted. The link stays in both cases, so a reversed sale can
  // still be looked up.
  if (billing) {
    const state = billing.status === 'void' ? 'Reversed' : 'Posted';
    body.insertAdjacentHTML(
      'beforeend',
      html`<p><b>${inMarkup('Invoice')}</b> ${ownText(billing.invoice_no)} · ${inMarkup(state)} · ${ownText(money(billing.total_minor))}
        <a href="#/sales?id=${encodeURIComponent(billing.sale_id)}">${inMarkup('Open sale')}</a></p>`,
    );
  }
  const note =
    'Parts are issued on reviewed invoicing. Posted corrections use the existing sales reversal; original work and invoice links remain.';
  body.insertAdjacentHTML('beforeend', html`<p class="note">${inMarkup(note)}</p>`);
}

/**
 * One table definition for both kinds of lines. It expects price and discount as finished text,
 * which drawOrder adds to each saved line.
 */
const linesTable = (label: string) =>
  recordTable<SavedLine & { readonly price: string; readonly discount: string }>(label, [
    { title: 'Item or service', cell: ({ name }) => name },
    { title: 'Quantity', cell: ({ quantity }) => quantity, isFigure: true },
    { title: 'Unit price', cell: ({ price }) => price, isFigure: true },
    { title: 'Discount amount', cell: ({ discount }) => discount, isFigure: true },
  ]);
const LABOUR = linesTable('Labour');
const PARTS = linesTable('Parts');

/**
 * Asks for a reason and sends the order to the given status. An approval also asks for the
 * customer's reference, and a cancellation is marked as dangerous. The key holds status and id, so
 * the forms of two steps on one order stay apart.
 */
function moveOrder({ page, order, saved }: OrderChange, status: WorkOrderStatus): Promise<void> {
  const { id, title, version } = order;
  const isEnd = status === 'cancelled';
  const isApproval = status === 'approved';
  return reviewedOperationForm(page.dialog(), {
    title: 'Change workshop status',
    key: `workshop-${status}:${id}`,
    path: `/job-cards/${id}/status`,
    terms: html`<p>${ownText(title)}${ONWARD}${inMarkup(statusWord(status))}</p>`,
    reason: { label: 'Reason', refusal: 'Give a reason' },
    ...(isApproval && {
      fields: operationField(
        'Customer approval reference',
        html`<input name="approval_reference" required maxlength="1000" dir="auto" autocomplete="off">`,
      ),
      note: html`<p class="note">${inMarkup('This records the approval reference supplied by the operator. Customer consent is not independently verified.')}</p>`,
    }),
    danger: isEnd,
    ready(form) {
      // The usual steps explain themselves. Why an order is cancelled only the person knows.
      if (!isEnd) part<HTMLTextAreaElement>(form, '[name="reason"]').value ||= say(STEPS[status] ?? '');
    },
    // The reference is sent only with an approval, as the field exists only there; otherwise the
    // form data would yield the text "null".
    body: (typed, reason) => ({
      expected_version: version,
      status,
      reason,
      ...(isApproval && { approval_reference: String(typed.get('approval_reference')).trim() }),
    }),
    // Receives the body from above, so the reference is undefined for other steps and its line is
    // left out.
    describe: ({ reason, approval_reference: reference }) => [
      ['{title} → {state} · {reason}', { title, state: say(statusWord(status)), reason }],
      ...(reference ? [reference] : []),
      'No invoice, payment or stock movement. Cancelled work cannot resume.',
    ],
    saved,
  });
}

/** Bills the work: only now its parts leave the stock. */
async function billOrder({ page, order, saved }: OrderChange): Promise<void> {
  // The net amount comes from the saved order and is used unchanged for the summary, the fields
  // and the question whether the work is free.
  const { id, title, version, asset, currency, net_minor: net, terms } = order;
  const dialog = page.dialog();
  const hasParts = terms.parts.length > 0;
  // Both are fetched side by side, and the form opens only when both are there. Locations matter
  // only when parts leave the stock, so pure labour doesn't ask for them.
  const [tax, locations] = await Promise.all([
    readWorkshopTax(dialog, terms, fiscalToday()),
    hasParts ? dialog.get('/locations') : undefined,
  ]);
  const bill = billFields({
    currency,
    // The field starts with the sum of both tax amounts: 150n and 50n give 200 minor units, turned
    // into text for the currency. They are bigints, so the sum is exact.
    net: () => net,
    tax: majorText(tax.amount + tax.inside, currency),
    code: tax.code,
    // The inside amount was worked out for the tax code that was read. With another code it no
    // longer applies and counts as zero.
    inside: (code) => (code === tax.code ? tax.inside : 0n),
  });
  // Without parts there is no field, and the body then has no warehouse_id.
  const place = locations
    ? locationFieldRows('workshopLocation', say('Stock location'), locations, { name: 'warehouse_id' })
    : '';
  // Such as a repair under warranty.
  const free =
    BigInt(net) === 0n &&
    (hasParts
      ? 'Free of charge: the customer owes nothing, and the parts leave the stock at their cost.'
      : 'Free of charge: the customer owes nothing.');
  // The variable free holds either false or a sentence, so it can stand before the usual text in
  // the note and in the summary. With a net of "0" and parts, both say that the parts leave at
  // their cost; with "1250" both fall back to the usual text.
  return reviewedOperationForm(dialog, {
    title: 'Review workshop invoice',
    key: `workshop-bill:${id}`,
    path: `/job-cards/${id}/bill`,
    terms: html`<p>${ownText(asset.identity)} · ${ownText(asset.customer_name)} · ${ownText(minorMoney(net, currency))}</p>`,
    fields: html`${safeHtml(place)}${safeHtml(bill.fields)}`,
    note: html`<p class="note">${inMarkup(free || 'Post customer receivables, labour and parts revenue, tax and the cost of issued parts. No payment is collected.')}</p>`,
    preview: bill.preview,
    // An empty choice of warehouse is left out and not sent as empty text. The terms of the bill
    // are read from the same form data.
    body(typed) {
      const warehouse = String(typed.get('warehouse_id') ?? '');
      const from = { ...(warehouse && { warehouse_id: warehouse }), ...CAN_BE_ASKED };
      return { expected_version: version, ...from, ...bill.termsOf(typed) };
    },
    describe: (body) => [
      [title, asset.identity, asset.customer_name].join(' · '),
      bill.phraseOf(body),
      free ||
        (hasParts
          ? 'Post one mixed sale, issue parts and record COGS. No payment is collected.'
          : 'Post one service sale. No payment is collected.'),
    ],
    saved,
  });
}
