/*
 * Registers the entry form for goods that leave stock without an invoice, and posts what was
 * entered to the server. A save first sends the chosen item and customer, then `post` has
 * `mayLeave` check the entry and `requestOf` compose the request. Once the server has confirmed
 * it, the dispatch goes into `D.gdns` with the number and cost from the answer. The unsettled
 * dispatch is the state that all of this shares: while there is one, the fields show it as it was
 * sent, and saving takes it up again instead of reading the form.
 */
import { html, safeHtml } from '../../../core/markup.ts';
import { inMarkup } from '../../../core/phrases.ts';
import {
  type Choice,
  type EntryForm,
  type ExactQuantity,
  type Field,
  fieldForm,
  itemField,
  markupField,
  noteField,
  picker,
  quantityField,
  REFUSED,
  refuseField,
  textField,
} from '../../../services/forms/shell-form-runtime.ts';
import { documentMoney } from '../../../services/values/shell-document-money.ts';
import { isOnServer } from '../../../shared/on-server.ts';
import { phoneText } from '../../../shared/search-text.ts';
import type { Party, StockItem, UnsettledDocument } from '../../../shared/shell-records.ts';
import type { Shell } from '../context.ts';
import { finishSave } from './finish-save.ts';
import { type NewDocument, needsConnection, serverDocuments } from './server-documents.ts';

/** The key of the dispatch whose outcome is open: there is one at a time. */
const DISPATCH = 'dispatch';

/**
 * `serverDocuments` is given the whole table; `review` also stands in the form itself, beside the
 * button that leads to the dispatch notes.
 */
const TEXTS = {
  offline: 'Connect to the internet to post a dispatch',
  retry: 'Retry same dispatch',
  failed: 'Dispatch confirmation unavailable:',
  review: 'Look at the dispatch notes before you enter it again.',
  unconfirmed: 'Dispatch confirmation is incomplete; retry the same dispatch.',
  badCurrency: 'This currency had other decimals on that date. This dispatch can’t be saved here',
  badAmount: 'Dispatch confirmation cost is invalid; retry the same dispatch.',
};

/** Goods that leave, as the person entered them. */
interface Dispatch {
  customer: Party | undefined;
  item: StockItem;
  quantity: ExactQuantity;
  reason: string;
  vehicle: string;
  driver: string;
}

/** Goods that leave without an invoice. The server knows what they had cost, so it posts them. */
export function installDispatchForm(shell: Shell): object {
  const { $, D, FORMS_STATE: FORMS } = shell;
  const documents = serverDocuments(shell, {
    number: 'challan_no',
    amount: 'cost',
    date: 'dispatch_date',
    texts: TEXTS,
  });
  // Asked anew at each use, because a dispatch may become unsettled or be settled while the form
  // is open.
  const held = () => documents.unsettled(DISPATCH);

  // Called without a dispatch to take up the unsettled one: the callback then gives null, so no
  // second request with a new id is composed. It gives null as well when `mayLeave` has refused
  // the entry.
  async function post(dispatch?: Dispatch): Promise<void> {
    const posted = await documents.send(DISPATCH, () =>
      dispatch && mayLeave(shell, dispatch) ? requestOf(shell, dispatch) : null,
    );
    if (!posted) return;
    // Everything below comes from `sent` and the answer, not from the fields: on a retry no entry
    // was read, and the records may have changed since.
    const { sent, number, minor, isShown } = posted;
    const [goods] = sent.moves;
    const quantity = quantityOf(sent);
    const cost = shell.majorOf(minor);
    const { id, customer_id, dispatch_date } = sent.body;
    // The id that `requestOf` made is the row's `uid`, so a dispatch that is confirmed again adds
    // no second row. `D.gdns` may not exist yet; then the list begins with this row.
    if (!D.gdns?.some(({ uid }) => uid === id)) {
      D.gdns = [
        {
          no: number,
          party: sent.party?.n ?? '—',
          ...(customer_id !== undefined && { cust: String(customer_id) }),
          dt: String(dispatch_date),
          q: quantity,
          item: goods?.n ?? '',
          val: cost,
          valm: String(minor),
          uid: String(id),
          sy: shell.platform.clock.iso(),
        },
        ...(D.gdns ?? []),
      ];
    }
    const values = { number, quantity, name: goods?.n ?? '', cost: documentMoney.amount(cost) };
    finishSave(shell, { page: isShown ? 'gdn' : undefined });
    shell.toast(['{number} · {quantity} × {name} dispatched at cost {cost}', values]);
    void documents.refresh();
  }

  // The form. What is unsettled stands in it as it was sent, whatever has become of the records since.

  const customerField: Field<Party | undefined> = {
    // Archived customers are left out, but the one named in the unsettled dispatch is added back
    // by `withHeld`. Without one, the empty code selects "No customer".
    draw(id) {
      const live = D.customers.filter(({ arch }) => !arch);
      const choices = live.map((party): Choice => [party.c, shell.partyLabel(D.customers, party), phoneText(party.p)]);
      const { c = '', n = '' } = held()?.party ?? {};
      return picker(id, 'Customer (optional)', 'No customer', withHeld(choices, c, n), c);
    },
    // The empty choice matches no code and reads as undefined, which is allowed here.
    read: (id) => D.customers.find(({ c }) => c === $<HTMLSelectElement>(`#${id}`)?.value),
  };

  const anyItem = itemField('Item', { text: ({ n }) => n });
  const goodsField: Field<StockItem> = {
    // Only an unsettled dispatch needs its own picker, with its item chosen even if that has left
    // the live list; otherwise the ordinary item field is drawn.
    draw(id, ground) {
      const [goods] = held()?.moves ?? [];
      if (!goods) return anyItem.draw(id, ground);
      const choices = shell.liveItems().map(({ c, n, bc }): Choice => [c, n, bc]);
      return picker(id, 'Item', 'Select item…', withHeld(choices, goods.c, goods.n), goods.c);
    },
    read: anyItem.read,
  };

  const form = fieldForm(shell, {
    t: 'New Goods Dispatch Note',
    s: 'Goods leaving without an invoice leave stock at cost.',
    saveLabel: 'Complete Dispatch',
    fields() {
      const sent = held();
      const text = (name: string) => String(sent?.body[name] ?? '');
      return {
        offline: needsConnection,
        customer: customerField,
        item: goodsField,
        quantity: {
          draw: quantityField('Quantity dispatched', { value: sent ? quantityOf(sent) : '' }).draw,
          // Without a usable quantity the field counts as refused, so `save` never gets a dispatch
          // that lacks one.
          read: (id) => shell.readQtyField(id, 'Quantity') ?? REFUSED,
        } satisfies Field<ExactQuantity>,
        reason: textField('Reason', {
          value: text('reason'),
          max: 500,
          example: 'e.g. Samples for a trade show',
          needs: 'Enter the reason these goods are leaving',
        }),
        vehicle: textField('Vehicle number (optional)', { value: text('vehicle_no'), max: 60 }),
        driver: textField('Driver (optional)', { value: text('driver_name'), max: 120 }),
        earlier: registerField(TEXTS.review, 'Goods Dispatch', 'gdn'),
        invoiced: noteField(
          'For goods already sold on an invoice, use Sales & Orders → the invoice’s DC button: that challan does not move stock again.',
        ),
      };
    },
    save: async (dispatch) => {
      // Captured before the first wait: if the person has moved on by the time the records are
      // sent, nothing is posted.
      const isHere = shell.captureWriteView();
      const { item, customer } = dispatch;
      // The request names item and customer by their server ids, and `mayLeave` refuses records
      // that the server doesn't have yet, so these go first.
      await shell.sendFirst(item, ...(customer ? [customer] : []));
      if (isHere()) await post(dispatch);
      // To the save in `entry-forms.ts`, false means neither to persist nor to close the sheet;
      // `post` has called `finishSave` itself if the dispatch went through.
      return false;
    },
  });

  // An unsettled dispatch keeps the form usable even when no live item is left, or it could not be
  // retried.
  const isEmpty = () => !held() && shell.liveItems().length === 0;

  FORMS.gdn = {
    ...form,
    body: () => (isEmpty() ? noteField('Add a stock item first.').draw('', shell) : form.body()),
    init() {
      if (isEmpty()) {
        const button = $<HTMLButtonElement>('#formSave');
        if (button) button.disabled = true;
        return () => false;
      }
      const save = form.init();
      documents.open(DISPATCH);
      // Decided at each save, not when the form opens.
      return documents.saver(DISPATCH, async () => (held() ? post() : save()));
    },
  } satisfies EntryForm;

  return {};
}

/** False after the person was told why the goods can't leave. */
function mayLeave(shell: Shell, { customer, item, quantity }: Dispatch): boolean {
  if (!isOnServer(item)) {
    return refuseField(shell, 'item', [
      'Dispatch was not posted: {name} has not reached the server yet',
      { name: item.n },
    ]);
  }
  // A stock figure that can't be parsed throws; it counts as unknown and not as zero, so the
  // person is told that instead of "Only 0 in stock".
  let onHand: bigint;
  try {
    onHand = documentMoney.signedQuantity(item.s);
  } catch {
    return refuseField(shell, 'item', 'Dispatch was not posted: stock quantity is unavailable');
  }
  // Both sides are scaled bigints, so no fraction is lost to rounding. With 5 on hand, 5 may leave
  // and 6 is refused; with stock below zero, no positive quantity passes.
  if (quantity.scaled > onHand) {
    const values = { quantity: documentMoney.quantityText(onHand), name: item.n };
    return refuseField(shell, 'quantity', ['Only {quantity} of {name} in stock', values]);
  }
  if (customer && !isOnServer(customer)) {
    return refuseField(shell, 'customer', 'Dispatch was not posted: customer has not reached the server yet');
  }
  return true;
}

/**
 * Optional fields are left out of the body when empty, not sent as empty strings. The move carries
 * the quantity with a minus, as the goods leave: 3 becomes "-3".
 */
function requestOf(shell: Shell, dispatch: Dispatch): NewDocument {
  const { customer, item, quantity, reason, vehicle, driver } = dispatch;
  const warehouse_id = shell.tillLocation();
  return {
    path: '/delivery-challans',
    body: {
      id: shell.newUid(),
      reason,
      dispatch_date: shell.isoToday(),
      ...(warehouse_id && { warehouse_id }),
      ...(customer?.uid && { customer_id: customer.uid }),
      ...(vehicle && { vehicle_no: vehicle }),
      ...(driver && { driver_name: driver }),
      items: [{ product_id: item.uid, qty: quantity.text }],
    },
    moves: [{ c: item.c, n: item.n, s: item.s, q: `-${quantity.text}` }],
    ...(customer && { party: { c: customer.c, n: customer.n } }),
  };
}

/**
 * Undoes the minus that `requestOf` put there: "-2.5" gives "2.5". A document without moves gives
 * an empty text.
 */
const quantityOf = ({ moves }: UnsettledDocument): string => moves[0]?.q.replace('-', '') ?? '';

/** The choices with the record that an unsettled document names: it may have gone from the list. */
const withHeld = (choices: readonly Choice[], code: string, name: string): readonly Choice[] =>
  !code || choices.some(([value]) => value === code) ? choices : [...choices, [code, name]];

/** A remark with the way to the list that it speaks of. */
export const registerField = (remark: string, label: string, page: string): Field<undefined> =>
  markupField(html`<p class="two-ends">${inMarkup(remark)}
    <button type="button" class="btn" data-close data-go="${safeHtml(page)}">${inMarkup(label)}</button></p>`);
