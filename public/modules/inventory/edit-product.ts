import type { Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html } from '../../core.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import { historyHtml } from '../../services/record-history.ts';
import { type HeldRecord, newRequestId, openHeldForm } from '../../services/reviews/held-form.ts';
import { type Fields, fieldsOf } from '../../services/values/answer-reading.ts';
import { readCategories } from './categories.ts';
import { barcodeQuestion, type ProductRequest, productFields, productTerms, showMargin } from './product-form.ts';

/** An item as the server tells it. */
export type ProductRecord = Fields & { readonly id: string };

/** Changes what is said of an item. Its stock changes by documents alone. `saved` gets the item as the server has it. */
export async function openProduct(
  place: Place,
  product: ProductRecord,
  saved: (product: Fields) => unknown,
): Promise<void> {
  const dialog = place.dialog();
  const categories = await readCategories(dialog);
  const currency = summaryCurrency() ?? '';
  // Whoever opens the item again sees what became of an edit, and begins anew.
  const record: HeldRecord<ProductRequest> = { identity: null, intent: null, busy: false, refresh: null };
  const { el } = openHeldForm<ProductRequest>(dialog, record, {
    title: 'Edit Product',
    fields: productFields({ currency, categories, product }),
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
      const terms = productTerms((name) => String(fields.get(name) ?? ''), currency);
      return {
        method: 'PUT',
        path: `/products/${encodeURIComponent(product.id)}`,
        key: newRequestId(),
        body: { ...terms, ...(product.version !== undefined && { expected_version: product.version }) },
        question: await barcodeQuestion(dialog, terms, product),
      };
    },
    question: ({ question }) => question,
    accepts: (answer) => fieldsOf(answer).id === product.id,
    saved: (answer) => ({ notice: 'Product updated', after: () => saved(fieldsOf(answer)) }),
  });

  const history = await historyHtml('product', product.id);
  if (!history || !dialog.active()) return;
  part(el, '[data-history] > div').innerHTML = history;
  part(el, '[data-history]').hidden = false;
}
