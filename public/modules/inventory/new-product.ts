/*
 * Takes a new item from an empty form to one request to `/products`. `openNewProduct` stops at
 * once if an earlier item is still being sent; otherwise it loads the categories and any kept
 * draft before it draws the form, so that the fields start out complete. On sending, `bodyOf`
 * turns the typed text into a checked body, and only that finished body is looked up for a barcode
 * in use. An answer counts as saved when it bears a document id, and is then handed to `saved`.
 */
import type { Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { html } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { isDocumentId, newDocumentId } from '../../services/document-identity.ts';
import { financialDate, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { proposeOpeningDay } from '../../services/forms/opening-day.ts';
import { quantityTotal } from '../../services/pos-cart-values.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import { keepForm } from '../../services/reviews/kept-form.ts';
import { readCategories } from './categories.ts';
import { barcodeQuestion, type ProductRequest, productFields, productTerms, showMargin } from './product-form.ts';

/**
 * Takes a new item into the stock. `saved` gets the item as the server has it. One that is added while it is sold goes on the bill
 * before anybody has counted it, as at the tills.
 */
export async function openNewProduct(
  place: Place,
  saved: (product: Fields) => unknown,
  { isOnBill = false } = {},
): Promise<void> {
  const record = heldRecord<ProductRequest>('product-create');
  if (record.busy) {
    place.toast('An item is just being saved.', 'warn');
    return;
  }
  const dialog = place.dialog();
  const categories = await readCategories(dialog);
  // A record that still holds an intent has been sent already, and the draft is told so. This form
  // has no table of lines, hence the empty list.
  const draft = await keepForm('product-form', { isSent: record.intent !== null, lines: () => [] });
  // Two waits lie behind this line, so the dialog is asked again before a form is put into it.
  dialog.assertActive();
  const currency = summaryCurrency() ?? '';
  openHeldForm<ProductRequest>(dialog, record, {
    title: 'Add Product',
    fields: productFields({ currency, categories, opening: openingFields() }),
    draft,
    texts: {
      send: 'Add Product',
      retry: 'Retry same item',
      offline: 'Connect to save these item details.',
      held: 'It isn’t known whether this item was saved. Tap Retry; don’t enter it again.',
      unconfirmed: 'It isn’t known whether this was saved. Keep this form open and tap Retry.',
    },
    ready(form) {
      // A date from an earlier draft stays as it was. The proposal isn't awaited, so the form can
      // be used meanwhile.
      if (!draft.before) void proposeOpeningDay(part(form, '[name="opening_date"]'));
    },
    preview(form) {
      showMargin(form, currency);
      return true;
    },
    async request(fields) {
      const terms = bodyOf((name) => String(fields.get(name) ?? ''), currency);
      // On a bill, an opening quantity of `0` adds `negative_stock: 'allow'`; with `5` there is
      // stock to sell from, and the terms go as they are.
      const body = isOnBill && terms.opening_qty === '0' ? { ...terms, negative_stock: 'allow' } : terms;
      return { path: '/products', body, question: await barcodeQuestion(dialog, body) };
    },
    question: ({ question }) => question,
    accepts: (answer) => isDocumentId(fieldsOf(answer).id),
    saved: (answer) => ({ notice: 'Product added', after: () => saved(fieldsOf(answer)) }),
  });
}

function bodyOf(typed: (name: string) => string, currency: string): Fields {
  const terms = productTerms(typed, currency);
  const opening_qty = checked('opening_qty', () => quantityTotal([typed('opening_qty').trim()]));
  // Stock that is there must have a cost: 5 pieces at `0.00` are refused at the price field, while
  // 0 pieces at `0.00` pass.
  if (opening_qty !== '0' && !/[1-9]/.test(String(terms.purchase_price))) {
    throw new WrongField('purchase_price', 'Write what one of them cost you');
  }
  const opening_date = checked('opening_date', () => financialDate(typed('opening_date') || undefined));
  if (!opening_date) throw new WrongField('opening_date', 'Choose an opening stock date');
  // Each call makes a new id, so one body stands for one item.
  return { id: newDocumentId(), ...terms, sku: typed('sku'), opening_qty, opening_date };
}

const openingFields = () => html`
  <label class="f">${inMarkup('Opening stock')}<input name="opening_qty" inputmode="decimal" required value="0" data-no-voice></label>
  <label class="f">${inMarkup('Opening stock date')}<input type="date" name="opening_date" required value="${fiscalToday()}"></label>`;
