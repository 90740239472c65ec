/*
 * Builds the markup of the item fields, reads them back as terms to save, and looks after two
 * things around them: the margin shown while prices are typed and the question about a barcode in
 * use. `productFields` and `productTerms` belong together, because the names of the inputs in the
 * one are the names that the other asks for. The terms hold no id, item code or opening stock; a
 * caller that needs those adds them. Prices and quantities are handled as text from the field to
 * the request.
 */
import { toldTaxClass } from '../../../packages/accounting-core/offline-sales-context.ts';
import { ITEM_FIELDS, ITEM_TEXTS, ofItemTexts } from '../../../packages/shared/item-fields.ts';
import { LONGEST_NAME } from '../../../packages/shared/text-lengths.ts';
import { wordOptions } from '../../components/filters.ts';
import type { Place } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import type { Question } from '../../core/questions.ts';
import { checked, WrongField } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { type Fields, fieldsOf } from '../../services/answers/answer-reading.ts';
import { moneyString } from '../../services/exact-input.ts';
import { inventoryAmount, inventoryProfit } from '../../services/inventory-values.ts';
import { quantityTotal } from '../../services/pos-cart-values.ts';
import { validators } from '../../services/response-validators.ts';
import type { ReviewedRequest } from '../../services/reviews/held-submission.ts';
import { taxFields } from '../../services/taxes/asks-for-tax.ts';
import { taxChoices } from '../../services/taxes/shell-tax-state.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { showProfitStatus } from './profit.ts';

/** What a person can say of an item, new or known. */

const OTHER_TAX = 'Choose how this item is taxed.';

/** An item on its way to the server. */
export interface ProductRequest extends ReviewedRequest {
  /**
   * Undefined where nothing has to be asked before sending.
   */
  readonly question?: Question | undefined;
}

export interface ProductFormParts {
  readonly currency: string;
  /** Nothing where the business has none: an item keeps the one that it had. */
  readonly categories: readonly Fields[] | undefined;
  /** Absent for a new item. */
  readonly product?: Fields;
  /** Markup of the fields for the first stock, beside the minimum. */
  readonly opening?: string;
}

/**
 * Without a product every field starts empty and the tax class falls back to `standard`. The
 * minimum stock may stay empty; `productTerms` reads that as `0`.
 */
export function productFields({ currency, categories, product = {}, opening = '' }: ProductFormParts): string {
  const { category_id } = product;
  const tax_class = toldTaxClass(product) ?? 'standard';
  // Takes the first name that has a value, so callers put the exact field first:
  // `selling_price_exact` wins over `selling_price`. A value of 0 counts as given and is shown as
  // `0`, not as an empty field.
  const textOf = (...names: readonly string[]) => String(names.map((name) => product[name]).find(isGiven) ?? '');
  const amount = (name: string, label: string) =>
    html`<label class="f">${inMarkup([label, { currency }])}<input name="${name}" inputmode="decimal" required
      value="${textOf(`${name}_exact`, name)}" autocomplete="off" data-no-voice></label>`;
  // The three figures have no names of their own. `showMargin` fills them by position, so their
  // order in the markup must stay profit, margin, markup.
  const figure = (label: string) =>
    html`<p class="totals__row">${inMarkup(label)}<b class="num" data-margin data-no-i18n>—</b></p>`;
  // Stays undefined where there are no categories at all, which is not the same as an empty list:
  // that still draws the choice with `Uncategorized`. Ids are compared as text, so 7 and `'7'` are
  // the same category.
  const options = categories?.map(({ id, name }) => {
    const isChosen = safeHtml(isGiven(category_id) && String(id) === String(category_id) ? 'selected' : '');
    return html`<option value="${String(id)}" data-no-i18n ${isChosen}>${String(name)}</option>`;
  });
  // The hidden input carries the old category through the form. Without it `productTerms` would
  // read an empty text and save the item with no category.
  const category = options
    ? html`<label class="f">${inMarkup('Category')}<select name="category_id">
        <option value="" data-i18n="Uncategorized">${say('Uncategorized')}</option>${safeHtml(options.join(''))}</select></label>`
    : html`<input type="hidden" name="category_id" value="${textOf('category_id')}">`;
  const choices = taxChoices(currency, tax_class);
  // An item may have a tax class that can't be chosen now. It then gets an extra first choice with
  // an empty value, which `productTerms` refuses, so that a class has to be picked and none is put
  // in silently.
  const isSupported = choices.some(([name]) => name === tax_class);
  const taxClass = html`<label class="f">${inMarkup('Tax')}<select name="tax_class">
        ${wordOptions(isSupported ? choices : [['', OTHER_TAX], ...choices], String(tax_class))}</select></label>`;
  const texts = ITEM_TEXTS.map((field) => {
    const { label, most } = ITEM_FIELDS[field];
    return html`<label class="f">${inMarkup(label)}<input name="${field}" maxlength="${most}" value="${textOf(field)}" data-no-voice></label>`;
  });
  // A known item shows its code but can't change it: the input has no name, so the form doesn't
  // send it. For a new item it is a normal field called `sku`.
  const isKnown = safeHtml(product.id ? 'readonly' : 'name="sku"');
  return html`<label class="f">${inMarkup('Product name *')}<input name="name" required maxlength="${LONGEST_NAME}" dir="auto"
      value="${textOf('name')}" placeholder="e.g. Basmati Rice 5kg"></label>
    <div class="fields">
      ${safeHtml(amount('purchase_price', 'Purchase price ({currency}) *') + amount('selling_price', 'Selling price ({currency}) *'))}
      ${safeHtml(opening)}
    </div>
    <div>
      <p class="totals__row">${inMarkup('Profit Margin Estimator')}<span data-margin-state></span></p>
      ${safeHtml(figure('Est. Profit / Unit') + figure('Profit Margin') + figure('Cost Markup'))}
    </div>
    <div class="fields">
      <label class="f">${inMarkup('Item code')}<input ${isKnown} maxlength="100" value="${textOf('sku')}" placeholder="RICE-005" data-no-voice></label>
      ${safeHtml(texts.join(''))}
      ${safeHtml(category)}
      ${safeHtml(tax_class === 'standard' ? taxFields(taxClass) : taxClass)}
      <label class="f">${inMarkup('Minimum stock')}<input name="min_stock" inputmode="decimal"
        value="${textOf('min_stock_exact', 'min_stock')}" data-no-voice></label>
    </div>`;
}

/** What the fields say, as it is saved. The first that can't be right is refused. */
export function productTerms(typed: (name: string) => string, currency: string): Fields {
  const name = typed('name').trim();
  if (!name) throw new WrongField('name', 'Enter the item name.');
  // The typed text is first read as money of this currency and then brought into the form for
  // inventory amounts. `checked` gets the field's name, so that a failure can be told at that
  // field.
  const price = (field: string) =>
    checked(field, () => inventoryAmount(moneyString(typed(field), { currency }), currency));
  // The order matters where several fields are wrong: the purchase price is read before the
  // selling price, and that before the minimum stock. No category becomes null, and an empty
  // minimum becomes `0`.
  const terms = {
    name,
    ...ofItemTexts(typed),
    category_id: typed('category_id') || null,
    tax_class: typed('tax_class'),
    purchase_price: price('purchase_price'),
    selling_price: price('selling_price'),
    min_stock: checked('min_stock', () => quantityTotal([typed('min_stock').trim() || '0'])),
  };
  // Comes last, so a wrong price or minimum is told before a missing tax class.
  if (!terms.tax_class) throw new WrongField('tax_class', OTHER_TAX);
  return terms;
}

/** Packs may share a barcode on purpose. Whoever didn't mean to would find neither item by it at the till. */
export async function barcodeQuestion(
  { get }: Pick<Place, 'get'>,
  { barcode }: Fields,
  product: Fields = {},
): Promise<Question | undefined> {
  // No barcode, or the one that the item already has, needs no request. When an item is restored,
  // `product` holds only its id, so its own barcode is looked up again.
  const code = String(barcode ?? '').trim();
  if (!code || code === product.barcode) return undefined;
  const found = validators.array(await get(`/products?q=${encodeURIComponent(code)}&pageSize=20`), 'GET /products');
  // The search may bring items that only resemble the code, so it must equal a barcode or an item
  // code in full: for `123`, an item with `1234` doesn't count. The item itself is left out by its
  // id; a new one has none, so every match is another item.
  const other = found.map(fieldsOf).find((one) => one.id !== product.id && [one.barcode, one.sku].includes(code));
  return (
    other && {
      title: 'Use this barcode twice?',
      message: [
        '{name} has the barcode {code} already. If two items have one barcode, the till asks which one you mean.',
        { code, name: String(other.name) },
      ],
      confirmText: 'Use it twice',
      danger: false,
    }
  );
}

/**
 * Shows what one piece would earn at the prices typed so far. It only informs: unreadable prices
 * end up as a remark beside the figures and never as an error for the caller.
 */
export function showMargin(form: HTMLFormElement, currency: string): void {
  const typed = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`).value.trim();
  const chip = part(form, '[data-margin-state]');
  // Fills the places in the order of the arguments. A missing or null figure becomes a dash, so a
  // call without arguments clears all of them.
  const show = (...figures: readonly (string | null)[]) => {
    form.querySelectorAll('[data-margin]').forEach((place, at) => {
      place.textContent = figures[at] ?? '—';
    });
  };
  // Cleared first, because each early way out below would otherwise leave the figures of the
  // earlier prices standing.
  show();
  const [cost, price] = [typed('purchase_price'), typed('selling_price')];
  if (!cost || !price) {
    showProfitStatus(chip, 'Enter prices');
    return;
  }
  // A cost of 0 is one that nobody knows yet: all of the price would look like profit.
  if (!/[1-9]/.test(cost)) {
    showProfitStatus(chip, 'Margin unavailable');
    return;
  }
  try {
    // A batch of `1` without overhead makes the profit that of a single unit.
    const preview = inventoryProfit({ cost, price, overhead: '0', batch: '1' }, currency);
    show(fmt.money(preview.profit), preview.margin, preview.markup);
    showProfitStatus(chip, preview);
  } catch (error) {
    // Half-typed prices can land here. The dashes from above stay, and the reason takes the place
    // of the status.
    showProfitStatus(chip, reasonOf(error));
  }
}

/**
 * Zero and false count as given; only undefined, null and the empty text don't.
 */
const isGiven = (value: unknown) => value !== undefined && value !== null && value !== '';
