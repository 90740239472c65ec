/*
 * Opens the forms with which tables and menu items are added, repriced and archived. Each function
 * hands a description of its form to `reviewedOperationForm`: `body` turns the typed fields into
 * the request, `describe` puts that request into words for the review, and `saved` is the caller's
 * refresh. Adding a menu item needs the stocked products first, so that form alone reads from the
 * server before it opens. Changes to an existing record also send the version the caller had, and
 * their key contains its id, so that each record has a key of its own.
 */
import { choicesOf, findAmong, offered, recordChoice } from '../../components/choices.ts';
import { minorMoney } from '../../components/operations/amounts.ts';
import { namesIn, operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { fmt, html, safeHtml } from '../../core.ts';
import { offerChoices } from '../../services/dialogs/narrow-choices.ts';
import { moneyString } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';
import type { MenuItem } from './rows.ts';

/** What orders are taken with. It moves neither goods nor money. */

const RECORD_ONLY = 'Save an operational record only; no accounting or stock movement.';

export function openNewTable(page: Page, saved: () => unknown): Promise<void> {
  return reviewedOperationForm(page.dialog(), {
    title: 'Add restaurant table',
    key: 'restaurant-tables',
    path: '/tables',
    fields: html`<div class="grid2">
      ${safeHtml(operationField('Table name', '<input name="name" required maxlength="100" autocomplete="off">'))}
      ${safeHtml(operationField('Seats', '<input name="seats" type="number" required min="1" max="1000" value="2">'))}
    </div>`,
    // Form data holds text, so the seats are converted here. The comparison with 1 in `describe`
    // relies on that: the text "1" would not be equal to it, and one seat would read as "1 seats".
    body: (typed) => ({ name: nameIn(typed), seats: Number(typed.get('seats')) }),
    describe: ({ name, seats }) => [
      [seats === 1 ? '{name} · {count} seat' : '{name} · {count} seats', { name, count: seats }],
      RECORD_ONLY,
    ],
    saved,
  });
}

export async function openNewMenuItem(page: Page, saved: () => unknown): Promise<void> {
  const dialog = page.dialog();
  // The list is copied into an array of this function's own, which the choice, the lookup on
  // change and the review all use.
  const products = [...(await choicesOf(dialog, 'products'))];
  // The product is a required choice, so without products the form could never be sent. The toast
  // says what to do instead, and the promise resolves without `saved` having been called.
  if (products.length === 0) {
    dialog.toast(
      'Create an actual stocked product first. Prepared menu items must have actual stock; ingredient recipes are not issued automatically.',
      'warn',
    );
    return;
  }
  const currency = summaryCurrency() ?? '';
  return reviewedOperationForm(dialog, {
    title: 'Add restaurant menu item',
    key: 'restaurant-menu',
    path: '/menu',
    fields: html`${safeHtml(recordChoice('product_id', 'Stocked product', products, { none: 'Choose stocked product', isRequired: true, isPart: true }))}
      ${safeHtml(operationField('Menu name', '<input name="name" required maxlength="200" autocomplete="off">'))}
      ${safeHtml(operationField('Menu unit price', '<input name="unit_price" required inputmode="decimal" autocomplete="off">'))}`,
    note: html`<p class="note">${inMarkup('The product must represent actual stock. Ingredient recipes, priced modifiers, tips and service charges are not calculated.')}</p>`,
    ready(form) {
      const list = part<HTMLSelectElement>(form, '[name="product_id"]');
      offerChoices(list, offered(products), findAmong(dialog, 'products', products));
      // Most dishes are called, and cost, what their product does.
      const [name, price] = ['name', 'unit_price'].map((field) => part<HTMLInputElement>(form, `[name="${field}"]`));
      // `||=` fills a field only while it is empty, so a name or price that is already there
      // survives the choice of another product. If the product sells for 250 and the price is
      // empty, it becomes "250"; a typed 300 stays. A selling price that is missing, zero or not a
      // number leaves the field as it is.
      list.addEventListener('change', () => {
        const product = products.find(({ id }) => id === list.value);
        if (name) name.value ||= product?.name ?? '';
        if (price && Number(product?.selling_price) > 0) price.value ||= String(product?.selling_price);
      });
    },
    body: (typed) => ({
      name: nameIn(typed),
      product_id: String(typed.get('product_id')),
      unit_price: checked('unit_price', () => moneyString(typed.get('unit_price'), { currency })),
    }),
    describe: ({ name, product_id, unit_price: price }) => [
      ['{name} · {product} · {currency} {price}', { name, product: namesIn(products)(product_id), currency, price }],
      RECORD_ONLY,
    ],
    saved,
  });
}

/** A dish costs more from now on: what guests have ordered already stays as it was. */
export function openNewPrice(page: Page, { id, name, version, unit_minor, currency }: MenuItem, saved: () => unknown) {
  return reviewedOperationForm(page.dialog(), {
    title: 'Change price',
    key: `restaurant-price:${id}`,
    path: `/menu/${id}/price`,
    terms: html`<p>${ownText(name)} · ${ownText(minorMoney(unit_minor, currency))}</p>`,
    fields: operationField(
      'New menu price',
      '<input name="unit_price" required inputmode="decimal" autocomplete="off">',
    ),
    note: html`<p class="note">${inMarkup('For orders from now on. Those that are open keep the price at which they were taken.')}</p>`,
    sends: 'Save price',
    // The version belongs to the item as the caller listed it, so the request says which state the
    // new price is meant to replace.
    body: (typed) => ({
      expected_version: version,
      unit_price: checked('unit_price', () => moneyString(typed.get('unit_price'), { currency })),
    }),
    // The price arrives as the exact text that `body` made of the input, so the review shows the
    // amount that is sent.
    describe: ({ unit_price: price }) => [['{name} · {amount}', { name, amount: fmt.money(price, currency) }]],
    saved,
  });
}

/**
 * Spaces around a name are dropped before it is either sent or shown in the review.
 */
const nameIn = (typed: FormData) => String(typed.get('name')).trim();

interface Source {
  readonly id: string;
  readonly name: string;
  readonly version: number;
}

/**
 * Tables and menu items share this form because they differ only in the path. The caller must pass
 * the path that fits the record, as nothing here can tell an id of one kind from that of the
 * other.
 */
export function archiveSource(
  page: Page,
  path: '/tables' | '/menu',
  { id, name, version }: Source,
  saved: () => unknown,
): Promise<void> {
  return reviewedOperationForm(page.dialog(), {
    title: 'Archive restaurant record',
    key: `restaurant-archive:${id}`,
    path: `${path}/${id}/archive`,
    terms: html`<p>${ownText(name)}</p>`,
    reason: { label: 'Archive reason', refusal: 'Give a reason' },
    danger: true,
    // The form passes the reason separately from the typed fields, which is why the first argument
    // goes unused.
    body: (_typed, reason) => ({ expected_version: version, reason }),
    describe: ({ reason }) => [`${name} · ${reason}`, 'Retain saved history. This record cannot resume.'],
    saved,
  });
}
