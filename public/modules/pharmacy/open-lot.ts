/*
 * Shows the trace of one lot and leads to returning it, reviewing its batch or writing it off.
 * openLot loads the trace, collects the actions that the user's permits and the lot allow, and
 * gives each the same OpenLot with a saved that also goes through the view's closing. A write-off
 * takes two dialogs: quoteWriteOff gets the cost from the server, and writeoffEditor sends that
 * cost back with a reason. A write-off that is still held skips the quote and goes straight to the
 * second.
 */
import { isUuid } from '../../../packages/shared/uuid.ts';
import { actionButton } from '../../components/actions.ts';
import { majorText } from '../../components/operations/amounts.ts';
import { heldBody } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import type { Permits } from '../../components/permissions.ts';
import { openRecordDialog } from '../../components/record-dialog.ts';
import { recordTable } from '../../components/record-table.ts';
import { factList, openRecordView } from '../../components/record-view.ts';
import { dateMarkup } from '../../core/date-markup.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { fmt, html, isOffline, safeHtml } from '../../core.ts';
import { fieldsOf, isCurrencyCode } from '../../services/answers/answer-reading.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { newRequestId } from '../../services/reviews/held-form.ts';
import { returnToSupplier } from '../returns/return-dialog.ts';
import { openReturn } from '../returns/return-view.ts';
import { type Lot, readHistory, stateOf } from './lot-rows.ts';
import { dayField, openPharmacyForm, reasonField, textField, wordField } from './pharmacy-form.ts';

/** A lot, as its page shows it on the server's business day. */
export interface OpenLot {
  readonly page: Page;
  readonly lot: Lot;
  /**
   * stateOf compares it as text with the expiry date, so both have to be written in the same
   * order, year first.
   */
  readonly today: string;
  readonly may: Permits;
  /**
   * Run after a change was saved, so that whoever opened the lot can catch up.
   */
  readonly saved: () => unknown;
}

/** Shows where a lot came from and where it went, and leads to what can be done with it. */
export async function openLot(open: OpenLot): Promise<void> {
  const { lot, today, may, saved } = open;
  const dialog = open.page.dialog();
  const trace = fieldsOf(await dialog.get(`/batches/${lot.id}`));
  // The moves are numbered by their place in the answer, so the order in which the server sends
  // them decides what "No." says.
  const history = readHistory(trace);
  const { purchase_id: purchaseId, product_id: productId, warehouse_id: placeId } = trace;
  // One list feeds both the buttons and their actions, joined by the name, so a button cannot lack
  // its action.
  const offers: [name: string, label: string, edit: (open: OpenLot) => unknown][] = [];
  // The quantity is text, and '0.0000' is not empty, so it is compared as a number: an empty lot
  // has nothing to send back. The ids are checked because the return is built from them.
  if (
    may('purchase.create') &&
    Number(lot.quantity) > 0 &&
    isUuid(purchaseId) &&
    isUuid(productId) &&
    isUuid(placeId)
  ) {
    offers.push(['return', 'Return to supplier', (begun) => sendBack(begun, { purchaseId, productId, placeId })]);
  }
  if (may('batch.manage')) offers.push(['hold', 'Review batch safety', holdEditor]);
  if (may('inventory.adjust')) offers.push(['writeoff', 'Quote writeoff', quoteWriteOff]);
  // closing comes from the very call that receives the actions. That works because they read it
  // only when a button is pressed, after the call has returned.
  const { closing } = openRecordView(dialog, {
    title: 'Actual lot trace',
    state: stateOf(lot, today),
    // Writing innerHTML replaces all that the body holds, so the facts come first and the table is
    // drawn after them.
    draw(body) {
      body.innerHTML = html`${safeHtml(
        factList([
          ['Medicine', lot.name],
          ['Manufacturer batch number', lot.batch_no],
          ['Location', lot.warehouse_name],
          ['Quantity', lot.quantity],
          ['Actual expiry date', dateMarkup(lot.expires_on)],
        ]),
      )}<p class="note">${inMarkup('Expiry is the first day this lot cannot be sold.')}</p>`;
      // Each move gets the number of the one it corrects. If the third move names the id of the
      // first, its row says 1.
      moves.draw(body, { rows: history.map((move) => ({ ...move, corrected: numberOf(history, move.corrects) })) });
    },
    buttons: offers.map(([name, label]) => actionButton(name, label)).join(''),
    actions: Object.fromEntries(offers.map(([name, , edit]) => [name, () => edit({ ...open, saved: closing(saved) })])),
  });
}

/** What expires or is recalled goes back to the distributor who brought it. */
function sendBack(
  { page, lot, saved }: OpenLot,
  bill: Readonly<Record<'purchaseId' | 'productId' | 'placeId', string>>,
) {
  // The caller's saved is awaited before the new return is shown, so the return opens only once
  // that has finished.
  const returned = async (id: string) => {
    await saved();
    await openReturn(page, id);
  };
  // The lot's whole quantity goes along as qty.
  return returnToSupplier(page, returned, { ...bill, qty: lot.quantity });
}

type Move = ReturnType<typeof readHistory>[number];

/** What a move corrects may have happened to the same batch in another place. */
const numberOf = (history: readonly Move[], id: unknown): string | undefined =>
  id ? (history.find((move) => move.id === String(id))?.number ?? '—') : undefined;

/**
 * corrected has three cases: undefined for a move that corrects nothing, a number for one found in
 * this history, and a dash for one that is not in it.
 */
const moves = recordTable<Move & { readonly corrected: string | undefined }>('Lot history', [
  { title: 'No.', cell: ({ number }) => number },
  { title: 'Date', cell: ({ date }) => dateMarkup(date) },
  {
    title: 'Source',
    cell: ({ source, document }) => safeHtml(html`${inMarkup(source)} ${ownText(document)}`),
    below: {
      title: 'Correction',
      // The dash counts as a number here, so a correction whose original lies elsewhere still
      // reads as a correction.
      cell: ({ corrected: number }) =>
        inMarkup(number ? ['Corrects allocation {number}', { number }] : 'Original physical stock allocation'),
    },
  },
  { title: 'Change', cell: ({ change }) => safeHtml(html`<b dir="ltr">${change}</b>`), isFigure: true },
]);

/** One review for a manufacturer's batch, wherever its lots lie. */
function holdEditor({ page, lot, saved }: OpenLot): Promise<void> {
  // The record names the medicine and the batch and never the lot's id. The key made from about
  // does the same, so a review begun from one lot is found again from another lot of that batch.
  const { medicine_id, batch_no, name } = lot;
  return openPharmacyForm(page.dialog(), {
    title: 'Review manufacturer batch',
    kind: 'batch-events',
    about: `${medicine_id}:${batch_no}`,
    terms: html`<p>${ownText(`${name} · ${batch_no}`)}</p>`,
    given: { medicine_id, batch_no },
    facts: [`${name} · ${batch_no}`],
    fields: [
      wordField('status', 'Batch safety state', [
        ['', 'Choose actual safety state'],
        ['quarantined', 'Quarantined'],
        ['recalled', 'Recalled'],
        ['released', 'Released after professional review'],
      ]),
      reasonField,
    ],
    note: 'This review applies to this manufacturer batch across receipts. A recall cannot be released. Returned stock stays quarantined until a current professional release review.',
    saved,
  });
}

type WriteOffTerms = { readonly lot_id: string; readonly movement_date: string; readonly quantity: string };
/**
 * The cost belongs to exactly these terms. Another date or quantity needs a quote of its own.
 */
type QuotedWriteOff = WriteOffTerms & { readonly expected_cost: string };

/** Asks what a part of the lot has cost. Only at that cost it is written off. */
function quoteWriteOff(open: OpenLot): void {
  const { page, lot, today } = open;
  // What may be written off already is shown first.
  const held = heldBody<QuotedWriteOff>(`pharmacy:${lot.id}`);
  // The key has to match the one that openPharmacyForm makes from about: lot.id in writeoffEditor.
  // A held body already carries its cost, so no new quote is asked for.
  if (held) {
    writeoffEditor(open, held);
    return;
  }

  const dialog = page.dialog();
  // Set by save once every check has passed, and read by changed to open the second dialog.
  let quote: QuotedWriteOff | undefined;
  openRecordDialog<WriteOffTerms>(dialog, {
    isNew: true,
    title: 'Quote medicine writeoff',
    fields: html`<p>${ownText([lot.name, lot.batch_no, lot.quantity].join(' · '))}</p>
      ${safeHtml(dayField('movement_date', 'Actual writeoff date', today).markup)}
      ${safeHtml(textField('quantity', 'Actual writeoff quantity', { isNumber: true }).markup)}`,
    submit: 'Get actual stock cost',
    // Runs before anything is sent. A quantity that saleQuantity refuses is reported at its own
    // field, by way of checked.
    bodyOf(typed) {
      if (isOffline()) throw new Error('Reconnect to review actual medicine stock.');
      return {
        lot_id: lot.id,
        movement_date: String(typed.get('movement_date')),
        quantity: checked('quantity', () => saleQuantity(typed.get('quantity'))),
      };
    },
    // Only asks for the cost: the write-off itself is sent by writeoffEditor. The answer has to
    // repeat the lot, the date and the quantity before its cost is used.
    async save(terms) {
      const answer = fieldsOf(await dialog.postOnce('/pharmacy/writeoff-quote', terms, newRequestId()));
      const { lot_id, movement_date, quantity, cost_minor, currency } = answer;
      const isSame = lot_id === terms.lot_id && movement_date === terms.movement_date;
      // The answered quantity goes through saleQuantity as the typed one did, so both are compared
      // in the same form.
      if (!isSame || saleQuantity(quantity) !== terms.quantity) {
        throw new Error('The writeoff quote differs. Review the actual lot.');
      }
      // Only whole, unsigned minor units pass. A null becomes the text 'null' and is refused, as
      // are '-5' and '1.5'.
      if (!/^\d+$/.test(String(cost_minor)) || !isCurrencyCode(currency)) {
        throw new Error('Actual stock cost is unavailable.');
      }
      // The cost is turned from minor units into major ones here, the form in which it is both
      // shown and sent.
      quote = { ...terms, expected_cost: majorText(cost_minor, currency, terms.movement_date) };
    },
    changed: () => quote && writeoffEditor(open, quote),
  });
}

/**
 * Takes a fresh quote or a held body alike. Only the reason is typed; the rest is sent as quoted,
 * so nobody can change the quantity and keep the old cost.
 */
function writeoffEditor({ page, lot, saved }: OpenLot, quoted: QuotedWriteOff): Promise<void> {
  const { lot_id, movement_date, quantity, expected_cost } = quoted;
  const cost = fmt.money(expected_cost, summaryCurrency(), movement_date);
  // Shown above the field and said again in the question, so both name the same goods and cost.
  const what = [lot.name, lot.batch_no, quantity, cost].join(' · ');
  return openPharmacyForm(page.dialog(), {
    title: 'Record reviewed medicine writeoff',
    kind: 'writeoffs',
    about: lot.id,
    danger: true,
    terms: html`<p>${ownText(what)}</p>`,
    given: { lot_id, movement_date, quantity, expected_cost },
    facts: [what, fmt.date(movement_date)],
    fields: [reasonField],
    note: 'Canonical inventory cost, not medicine selling price. A changed cost refuses and needs a new quote.',
    saved,
  });
}
