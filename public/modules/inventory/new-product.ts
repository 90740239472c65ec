import type { Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { isDocumentId } from '../../services/document-identity.ts';
import { financialDate, summaryCurrency } from '../../services/financial-summary.ts';
import { fiscalToday } from '../../services/fiscal-date.ts';
import { inventoryAmount, inventoryProfit } from '../../services/inventory-values.ts';
import { quantityTotal } from '../../services/pos-cart-values.ts';
import { validators } from '../../services/response-validators.ts';
import { heldRecord, openHeldForm } from '../../services/reviews/held-form.ts';
import { type Fields, fieldsOf } from '../../services/values/answer-reading.ts';
import { reasonOf } from '../../shared/reason-of.ts';

const STATES = {
  loss: 'Loss Warning',
  unavailable: 'Margin unavailable',
  warn: 'Low Margin',
  healthy: 'Healthy Margin',
} as const;

/** Takes a new item into the stock. `saved` gets the item as the server has it. */
export async function openNewProduct(place: Place, saved: (product: Fields) => unknown): Promise<void> {
  const dialog = place.dialog();
  const categories = validators.array(await dialog.get('/categories'), 'GET /categories').map(fieldsOf);
  const currency = summaryCurrency() ?? '';
  openHeldForm(dialog, heldRecord('product-create'), {
    title: 'Add Product',
    fields: fieldsFor(categories, currency),
    texts: {
      send: 'Add Product',
      retry: 'Retry same item',
      offline: 'Connect to save these item details.',
      unconfirmed: 'Item save is not confirmed. Retry these same details; do not create the item again.',
    },
    preview(form) {
      showMargin(form, currency);
      return true;
    },
    request: (typed) => ({ path: '/products', body: bodyOf((name) => String(typed.get(name) ?? ''), currency) }),
    accepts: (answer) => isDocumentId(fieldsOf(answer).id),
    saved: (answer) => ({ notice: 'Product added', after: () => saved(fieldsOf(answer)) }),
  });
}

function bodyOf(typed: (name: string) => string, currency: string): Fields {
  const name = typed('name').trim();
  if (!name) throw new WrongField('name', 'Enter the item name.');
  const purchase_price = checked('purchase_price', () => inventoryAmount(typed('purchase_price').trim(), currency));
  const selling_price = checked('selling_price', () => inventoryAmount(typed('selling_price').trim(), currency));
  const min_stock = checked('min_stock', () => quantityTotal([typed('min_stock').trim() || '0']));
  const opening_qty = checked('opening_qty', () => quantityTotal([typed('opening_qty').trim()]));
  if (opening_qty !== '0' && !/[1-9]/.test(purchase_price)) {
    throw new WrongField(
      'purchase_price',
      'Unit cost: opening stock needs its cost, or it cannot be valued or sold at a cost',
    );
  }
  const opening_date = checked('opening_date', () => financialDate(typed('opening_date') || undefined));
  if (!opening_date) throw new WrongField('opening_date', 'Choose an opening stock date');
  return {
    name,
    sku: typed('sku'),
    barcode: typed('barcode'),
    category_id: typed('category_id') || null,
    tax_class: typed('tax_class'),
    purchase_price,
    selling_price,
    min_stock,
    opening_qty,
    opening_date,
  };
}

function checked<Value>(field: string, read: () => Value): Value {
  try {
    return read();
  } catch (error) {
    throw new WrongField(field, reasonOf(error));
  }
}

function showMargin(form: HTMLFormElement, currency: string): void {
  const typed = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`).value.trim();
  const show = (state: string, ...figures: readonly string[]) => {
    part(form, '[data-margin-state]').textContent = state;
    form.querySelectorAll('[data-margin]').forEach((place, at) => {
      place.textContent = figures[at] ?? '—';
    });
  };
  const [cost, price] = [typed('purchase_price'), typed('selling_price')];
  if (!cost || !price) {
    show(say('Enter prices'));
    return;
  }
  try {
    const { profit, margin, markup, status } = inventoryProfit({ cost, price, overhead: '0', batch: '1' }, currency);
    show(`${say(STATES[status])}${margin ? ` (${margin})` : ''}`, fmt.money(profit), margin ?? '—', markup ?? '—');
  } catch (error) {
    show(say(reasonOf(error)));
  }
}

function fieldsFor(categories: readonly Fields[], currency: string): string {
  const amount = (name: string, label: string) =>
    html`<label class="f">${inMarkup([label, { currency }])}<input name="${name}" inputmode="decimal" required autocomplete="off" data-no-voice></label>`;
  const figure = (label: string) => html`<p class="totals__row">${inMarkup(label)}<b class="num" data-margin>—</b></p>`;
  const options = categories.map(
    ({ id, name }) => html`<option value="${String(id)}" data-no-i18n>${String(name)}</option>`,
  );
  const isUntaxed = globalThis.ZarlenOpeningBooks?.taxRegistration() === 'not_registered';
  return html`<label class="f">${inMarkup('Product name *')}<input name="name" required maxlength="200" placeholder="e.g. Basmati Rice 5kg"></label>
    <div class="fields">
      ${safeHtml(amount('purchase_price', 'Purchase price ({currency})') + amount('selling_price', 'Selling price ({currency})'))}
    </div>
    <div>
      <p class="totals__row">${inMarkup('Profit Margin Estimator')}<span class="chip" data-margin-state></span></p>
      ${safeHtml(figure('Est. Profit / Unit') + figure('Profit Margin') + figure('Cost Markup'))}
    </div>
    <div class="fields">
      <label class="f">${inMarkup('Opening stock')}<input name="opening_qty" inputmode="decimal" required value="0" data-no-voice></label>
      <label class="f">${inMarkup('Opening stock date')}<input type="date" name="opening_date" required value="${fiscalToday()}"></label>
      <label class="f">${inMarkup('Minimum stock')}<input name="min_stock" inputmode="decimal" data-no-voice></label>
      <label class="f">${inMarkup('SKU')}<input name="sku" maxlength="100" placeholder="RICE-005" data-no-voice></label>
      <label class="f">${inMarkup('Barcode')}<input name="barcode" maxlength="100" data-no-voice></label>
      <label class="f">${inMarkup('Category')}<select name="category_id"><option value="">${say('Uncategorized')}</option>${safeHtml(options.join(''))}</select></label>
      <label class="f">${inMarkup('Tax')}<select name="tax_class">
        <option value="standard">${say('Standard rate')}</option><option value="zero">${say('Zero-rated')}</option></select></label>
    </div>
    ${safeHtml(isUntaxed ? html`<p class="muted">${inMarkup(UNTAXED)}</p>` : '')}`;
}

const UNTAXED =
  'This business is not tax registered, so no sales tax is charged. Standard is kept so the item is right if the business registers later.';
