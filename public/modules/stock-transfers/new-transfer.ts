/*
 * Opens the form that moves goods between two locations and posts it as one request to
 * `/stock-transfers`. Locations and products are read first; the lines then come from the held
 * request, the kept draft, the replaced transfer or the instruction, in that order. `lines` is
 * shared by the callbacks and has a value only once `ready` has run. `request` checks the form and
 * gives the body its id, which `accepts` then looks for in the answer.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import {
  type Choice,
  choicesOf,
  findAmong,
  findNamed,
  isCounted,
  offered,
  recordChoice,
} from '../../components/choices.ts';
import { type LineEditor, lineEditor } from '../../components/line-editor.ts';
import { pickLines } from '../../components/line-picker.ts';
import type { Dialog, Page } from '../../components/page.ts';
import { setHidden } from '../../core/attributes.ts';
import { part } from '../../core/part.ts';
import { inMarkup, type Phrase } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf, isIdentityText } from '../../services/answers/answer-reading.ts';
import { commandReviewTransport } from '../../services/api.ts';
import type { CommandDraft } from '../../services/command-draft-handoff.ts';
import { newDocumentId } from '../../services/document-identity.ts';
import { financialDate } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { CAN_BE_ASKED } from '../../services/reviews/count-question.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import type { Transport } from '../../shared/http-client.ts';
import { nameOf } from '../stock-adjustments/adjusted-line.ts';
import { readReplaced } from '../stock-adjustments/replaced.ts';
import { type Location, readLocations } from './location-table.ts';

interface MovedLine {
  readonly product_id: string;
  readonly name: string;
  /**
   * Text as it was typed, and not readonly because the line editor has it as an editable field.
   * That is why `request` copies the lines.
   */
  qty: string;
}

interface TransferRequest extends ReviewedRequest {
  readonly lines: readonly MovedLine[];
  /** By which it is sent again: under another review it would be another request. */
  readonly calls: Transport | undefined;
}

/**
 * Told both for a location and for a product that an instruction names and that can't be found.
 */
const CHANGED = 'Reviewed transfer records are no longer active. Interpret it again.';

interface TransferStart {
  readonly instruction?: CommandDraft;
  /** The transfer that was entered wrongly, whose place this one takes. */
  readonly replaces?: string;
}

/** Moves goods from one place to another, at what they cost. */
export async function openNewTransfer(
  page: Page,
  { instruction, replaces }: TransferStart,
  done: () => unknown,
): Promise<void> {
  const id = instruction?.command_review_id ?? replaces;
  // An instruction or a replaced transfer has a key of its own, such as `stock-transfer:a1`, so
  // its unanswered request doesn't turn up in the ordinary form.
  const held = heldRecord<TransferRequest>(id ? `stock-transfer:${id}` : 'stock-transfer');
  // A retry goes out on the transport of the first attempt; only a new instruction asks for one by
  // its review id.
  const calls = held.intent
    ? held.intent.calls
    : instruction && commandReviewTransport(id, { operation: 'inventory.transfer' });
  const dialog = page.dialog(calls);
  const [answer, products, replaced] = await Promise.all([
    dialog.get('/locations'),
    choicesOf(dialog, 'products'),
    replaces ? readReplaced(dialog, '/stock-transfers', replaces) : undefined,
  ]);
  const locations = readLocations(answer);
  // One array for the picker, the search and the lookups of an instruction, so all of them work on
  // the same goods.
  const goods = products.filter(isCounted);
  // Skipped for a held request, which brings its own lines: a product or location that has gone
  // would otherwise throw here and keep the retry from opening.
  const instructed = instruction && !held.intent ? await instructedLines(dialog, instruction, goods, locations) : [];
  // The wrong transfer's lines in the editor's shape, with the quantity as text.
  const wrong = replaced?.items.map((item) => {
    return { product_id: String(item.product_id), name: nameOf(item), qty: String(item.qty) };
  });
  let lines: LineEditor<MovedLine>;
  const draft = await keepForm<MovedLine>('stock-transfer-form', {
    of: id,
    isSent: held.intent !== null,
    // A function, because `lines` is assigned only in `ready`.
    lines: () => lines.all(),
  });
  // Stands after the last await, as the dialog may have been left while the data was read.
  dialog.assertActive();

  openHeldForm<TransferRequest>(dialog, held, {
    title: replaces ? 'Enter it rightly' : 'New transfer',
    ...(replaced && { terms: html`<p class="note">${inMarkup(replaced.told)}</p>` }),
    fields: fieldsFor(locations, goods, replaced ?? instruction),
    draft,
    note: html`<p class="muted">${inMarkup('You have as much as before, only in another place.')}</p>`,
    texts: {
      send: 'Move goods',
      retry: 'Retry same transfer',
      unconfirmed: 'It isn’t known whether this was saved. Tap Retry; don’t enter it again.',
    },
    ready(form) {
      lines = lineEditor<MovedLine>(part(form, '[data-lines]'), {
        columns: [
          { label: 'Product', isText: true, show: ({ name }) => name },
          { label: 'Quantity', field: 'qty', check: ({ qty }) => saleQuantity(qty) },
        ],
        lines: held.intent?.lines ?? draft.before?.lines ?? wrong ?? instructed,
        remove: 'Remove line',
      });
      // Adds a chosen or scanned product with an empty quantity, which `request` refuses until it
      // is filled in.
      const add = (chosen: string) => {
        const product = goods.find((one) => one.id === chosen);
        // Nothing is added for an id that isn't among the goods, nor while a request is held or on
        // its way, since the lines then belong to that request.
        if (!product || held.intent || held.busy) return;
        // A product chosen twice isn't added again; the quantity already typed on its line stays.
        const isThere = lines.all().some(({ product_id }) => product_id === chosen);
        if (isThere) dialog.toast('That product is already on this adjustment', 'warn');
        else lines.add({ product_id: chosen, name: nameOf(product), qty: '' });
      };
      const textOf = { textOf: nameOf };
      pickLines(
        part(form, '[name="add_product"]'),
        add,
        offered(goods, textOf),
        findAmong(dialog, 'products', goods, textOf),
      );
    },
    preview(form) {
      setHidden(part(form, '[data-no-lines]'), lines.all().length > 0);
      // The form is never held back here; `request` tells what is wrong with it.
      return true;
    },
    // Each check throws at the first fault, in the order places, lines, date, reason, so the
    // person is told one thing at a time and no id is made for a form that can't be sent.
    request(fields) {
      const text = (name: string) => String(fields.get(name) ?? '').trim();
      const [from_warehouse_id, to_warehouse_id] = [text('from'), text('to')];
      if (from_warehouse_id === to_warehouse_id) throw new WrongField('to', 'Choose two different locations');
      const all = lines.all();
      // The test for no lines is needed by itself, because `every` is true for an empty list.
      if (all.length === 0 || !all.every(({ qty }) => isMovable(qty))) {
        throw new WrongField(
          all.length === 0 ? 'add_product' : '',
          'Every line needs a product and a quantity above zero',
        );
      }
      const transfer_date = checked('date', () => financialDate(text('date') || undefined));
      if (!text('reason')) throw new WrongField('reason', 'Enter the reason for this transfer');
      // The quantity is sent as text and not turned into a number, so " 2.50 " goes out as "2.50".
      const items = all.map(({ product_id, qty }) => ({ product_id, qty: qty.trim() }));
      const terms = {
        id: newDocumentId(),
        from_warehouse_id,
        to_warehouse_id,
        transfer_date,
        reason: text('reason'),
        ...CAN_BE_ASKED,
        ...(replaces && { replaces }),
      };
      return { path: '/stock-transfers', body: { ...terms, items }, lines: all.map((line) => ({ ...line })), calls };
    },
    question: () => ({
      title: 'Move these goods?',
      message: 'They leave the one location and are there in the other at once. You have as much as before.',
      confirmText: 'Yes, move them',
    }),
    // The answer has to carry the id that was sent and a transfer number, because `saved` puts
    // that number into the notice.
    accepts: (sent, { body }) => isRecord(sent) && sent.id === body.id && isIdentityText(sent.transfer_no),
    saved(sent) {
      const { transfer_no: number, value } = fieldsOf(sent);
      const values = { number: String(number), amount: fmt.money(String(value)) };
      return { notice: ['{number}: goods for {amount} were moved', values], after: done };
    },
  });
}

/**
 * Turns an error from `saleQuantity` into false, so that the check of all lines can use it as a
 * plain test. Empty text counts as not movable too.
 */
function isMovable(qty: string): boolean {
  try {
    return saleQuantity(qty) !== '';
  } catch {
    return false;
  }
}

/** What somebody dictated or typed as one sentence, once the business still has all that it names. */
async function instructedLines(
  dialog: Dialog,
  draft: CommandDraft,
  goods: Choice[],
  locations: readonly Location[],
): Promise<MovedLine[]> {
  const isKnown = (id: unknown) => locations.some((location) => location.id === id);
  // Both ends have to be known before any product is looked up. Without this the form would open
  // with other places than the ones that were reviewed.
  if (!isKnown(draft.source_location_id) || !isKnown(draft.destination_location_id)) throw new Error(CHANGED);
  const items = Array.isArray(draft.items) ? draft.items.map(fieldsOf) : [];
  // Awaited before the search below, which goes through the same `goods`.
  await findNamed(dialog, items, goods);
  return items.map(({ product_id, quantity }) => {
    const product = goods.find(({ id }) => id === product_id);
    // One missing product stops the whole instruction, so a transfer never opens with fewer lines
    // than were named.
    if (!product) throw new Error(CHANGED);
    return { product_id: product.id, name: nameOf(product), qty: String(quantity) };
  });
}

function fieldsFor(locations: readonly Location[], goods: readonly Choice[], draft: Fields = {}): string {
  // `draft` is either a replaced transfer, with `location` and `to_warehouse_id`, or an
  // instruction, with `source_location_id` and `destination_location_id`. Each select takes
  // whichever of the two is there.
  const { location, to_warehouse_id, source_location_id, destination_location_id, date, reason } = draft;
  const main = locations.find(({ isMain }) => isMain) ?? locations[0];
  // Without a draft the goods go from the first other location to the main one: with a main shop
  // and a godown, "From" begins with the godown and "To" with the shop. If there is only one
  // location, this is undefined and "From" has nothing preselected.
  const other = locations.find((location) => location !== main);
  const list = (name: string, label: Phrase, chosen: unknown) => {
    const options = locations.map(({ id, name: called }) => {
      return html`<option value="${id}" dir="auto" data-no-i18n ${safeHtml(id === chosen ? 'selected' : '')}>${called}</option>`;
    });
    return html`<label class="f">${inMarkup(label)}<select name="${name}">${safeHtml(options.join(''))}</select></label>`;
  };
  const picker = recordChoice('add_product', 'Add product', goods, { none: 'Choose a product…', textOf: nameOf });
  return html`<div class="grid2">
      ${safeHtml(list('from', ['From', { meaning: 'where' }], location ?? source_location_id ?? other?.id) + list('to', ['To', { meaning: 'where' }], to_warehouse_id ?? destination_location_id ?? main?.id))}
    </div>
    <div class="grid2">
      <label class="f">${inMarkup('Date')}<input type="date" name="date" required value="${date ?? fiscalToday()}"></label>
      <label class="f">${inMarkup('Reason')}<input name="reason" required maxlength="500" dir="auto" autocomplete="off" value="${reason ?? ''}" placeholder="e.g. Restock the shop"></label>
    </div>
    ${safeHtml(picker)}
    <div data-lines></div>
    <p class="muted" data-no-lines>${inMarkup('No lines yet — add a product above.')}</p>`;
}
