/*
 * Opens the form in which an item is edited and sends the result as one PUT. The form starts from
 * the listed item with a fresh reading laid over it, and the version found then goes along with
 * the changes. A count is asked for only if the item is marked as uncounted, and a correction of
 * the opening stock only if there is an opening record. The held form calls back into the
 * functions given here to build the request, check the answer and tell the caller; the history is
 * added once the form stands.
 */
import { isRecord } from '../../../packages/shared/record.ts';
import type { Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { inventoryAmount } from '../../services/inventory-values.ts';
import { quantityTotal } from '../../services/pos-cart-values.ts';
import { historyHtml } from '../../services/record-history.ts';
import { type HeldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { readCategories } from './categories.ts';
import { barcodeQuestion, type ProductRequest, productFields, productTerms, showMargin } from './product-form.ts';

/** An item as the server tells it. */
export type ProductRecord = Fields & { readonly id: string };

/** Changes what is said of an item. Its stock changes by documents alone. `saved` gets the item as the server has it. */
export async function openProduct(
  place: Place,
  listed: ProductRecord,
  saved: (product: Fields) => unknown,
): Promise<void> {
  const dialog = place.dialog();
  const categories = await readCategories(dialog);
  const currency = summaryCurrency() ?? '';
  // Somebody may have changed it since it was listed.
  const current = await dialog.get(`/products/${encodeURIComponent(listed.id)}`).catch(() => undefined);
  // The fresh reading wins over the listed values. The id is set last, so that no answer can
  // change which item is being edited.
  const product: ProductRecord = { ...listed, ...fieldsOf(current), id: listed.id };
  // Anything that isn't a record counts as no opening: its fields aren't shown and its terms
  // aren't sent.
  const opened = isRecord(product.opening) ? product.opening : undefined;
  const draft = await keepForm('trade:products', { of: product.id, isSent: false, lines: () => [] });
  // Three waits lie behind this point, and the dialog may have been closed during one of them.
  dialog.assertActive();
  // Whoever opens the item again sees what became of an edit, and begins anew.
  const record: HeldRecord<ProductRequest> = { identity: null, intent: null, busy: false, refresh: null };
  const { el } = openHeldForm<ProductRequest>(dialog, record, {
    title: 'Edit Product',
    fields:
      productFields({ currency, categories, product, opening: product.is_uncounted === true ? countField() : '' }) +
      (opened ? openingFields(opened) : ''),
    draft,
    note: html`<section data-history hidden><h3>${inMarkup('History')}</h3><div></div></section>`,
    texts: {
      send: 'Save Changes',
      retry: 'Retry same changes',
      offline: 'Connect to save these item details.',
      held: 'It isn’t known whether this was saved. Look at the item before you change it again.',
      unconfirmed: 'It isn’t known whether this was saved. Keep this form open and tap Retry.',
    },
    preview(form) {
      showMargin(form, currency);
      return true;
    },
    async request(fields) {
      // A field that isn't in the form reads as empty text, so the code below needs no case of its
      // own for a form without the count.
      const typed = (name: string) => String(fields.get(name) ?? '');
      const terms = productTerms(typed, currency);
      // A blank count stays empty text and is left out of the body, so an unanswered question
      // isn't sent as a stock of zero.
      const on_hand = typed('on_hand').trim() && checked('on_hand', () => quantityTotal([typed('on_hand').trim()]));
      // The optional parts are spread in only if they hold something. Without a version in the
      // item, `expected_version` is left out rather than sent empty.
      return {
        method: 'PUT',
        path: `/products/${encodeURIComponent(product.id)}`,
        key: newRequestId(),
        body: {
          ...terms,
          ...(on_hand && { on_hand }),
          ...(opened && openingTerms(typed, opened, currency)),
          ...(product.version !== undefined && { expected_version: product.version }),
        },
        question: await barcodeQuestion(dialog, terms, product),
      };
    },
    question: ({ question }) => question,
    // An answer about another item, or without an id, isn't taken for the outcome of this edit.
    accepts: (answer) => fieldsOf(answer).id === product.id,
    // There is no new answer to pass on here, so the caller gets the item as it was read when the
    // form was opened.
    outdated: () => saved(product),
    saved: (answer) => ({ notice: 'Product updated', after: () => saved(fieldsOf(answer)) }),
  });

  // Read after the form is open, so that nobody waits for the history before editing. Its section
  // stays hidden if there is none, or if the dialog was closed meanwhile.
  const history = await historyHtml('product', product.id);
  if (!history || !dialog.active()) return;
  part(el, '[data-history] > div').innerHTML = history;
  part(el, '[data-history]').hidden = false;
}

/** For an item that was sold at the till before anybody had entered it: how many there are was never asked. */
const countField =
  () => html`<label class="f">${inMarkup('How many are there now?')}<input name="on_hand" inputmode="decimal"
  autocomplete="off" data-no-voice></label>`;

/** For what was typed wrongly when the book began. */
const openingFields = ({ qty, unit_cost, date }: Fields) => {
  // The value is written as the server gave it, because `openingTerms` compares the typed text
  // with that same value.
  const field = (name: string, label: string, value: unknown) =>
    html`<label class="f">${inMarkup(label)}<input name="${name}" inputmode="decimal" autocomplete="off" data-no-voice
      value="${String(value)}"></label>`;
  return html`<details><summary>${inMarkup('Opening stock typed wrongly?')}</summary>
    <p class="muted">${inMarkup([ABOUT_OPENING, { date: fmt.date(String(date)) }])}</p>
    <div class="fields">${safeHtml(field('opening_qty', 'Opening stock', qty) + field('opening_cost', 'Unit cost', unit_cost))}</div>
  </details>`;
};

const ABOUT_OPENING =
  'What you had on {date}, and what one of them had cost. Nothing is lost or earned by it, and what was sold since gets the right cost.';

/** What of it was changed. */
function openingTerms(typed: (name: string) => string, { qty, unit_cost }: Fields, currency: string): Fields {
  // Only what differs from the server's text is sent. An untouched quantity of 40 adds nothing,
  // and 45 in its place is checked and sent. An emptied quantity is taken as 0; an emptied cost
  // has no such fallback and goes to the amount check as it is.
  const [opening_qty, opening_cost] = [typed('opening_qty').trim(), typed('opening_cost').trim()];
  return {
    ...(opening_qty !== qty && { opening_qty: checked('opening_qty', () => quantityTotal([opening_qty || '0'])) }),
    ...(opening_cost !== unit_cost && {
      opening_cost: checked('opening_cost', () => inventoryAmount(opening_cost, currency)),
    }),
  };
}
