import { choicesOf, findAmong, offered, recordChoice } from '../../components/choices.ts';
import { namesIn, operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, ownText } from '../../core/phrases.ts';
import { checked } from '../../core/wrong-field.ts';
import { html, safeHtml } from '../../core.ts';
import { offerChoices } from '../../services/dialogs/narrow-choices.ts';
import { moneyString } from '../../services/exact-input.ts';
import { summaryCurrency } from '../../services/financial-summary.ts';

/** What orders are taken with. It moves neither goods nor money. */

const RECORD_ONLY = 'Save an operational record only; no accounting or stock movement.';

export function openNewTable(page: Page, saved: () => unknown): void {
  reviewedOperationForm(page.dialog(), {
    title: 'Add restaurant table',
    key: 'restaurant-tables',
    path: '/tables',
    fields: html`<div class="grid2">
      ${safeHtml(operationField('Table name', '<input name="name" required maxlength="100" autocomplete="off">'))}
      ${safeHtml(operationField('Seats', '<input name="seats" type="number" required min="1" max="1000" value="2">'))}
    </div>`,
    body: (typed) => ({ name: nameIn(typed), seats: Number(typed.get('seats')) }),
    describe: ({ name, seats }) => [['{name} · {count} seats', { name, count: seats }], RECORD_ONLY],
    saved,
  });
}

export async function openNewMenuItem(page: Page, saved: () => unknown): Promise<void> {
  const dialog = page.dialog();
  const products = [...(await choicesOf(dialog, 'products'))];
  if (products.length === 0) {
    dialog.toast(
      'Create an actual stocked product first. Prepared menu items must have actual stock; ingredient recipes are not issued automatically.',
      'warn',
    );
    return;
  }
  const currency = summaryCurrency() ?? '';
  reviewedOperationForm(dialog, {
    title: 'Add restaurant menu item',
    key: 'restaurant-menu',
    path: '/menu',
    fields: html`${safeHtml(operationField('Menu name', '<input name="name" required maxlength="200" autocomplete="off">'))}
      ${safeHtml(recordChoice('product_id', 'Stocked product', products, { none: 'Choose stocked product', isRequired: true }))}
      ${safeHtml(operationField('Menu unit price', '<input name="unit_price" required inputmode="decimal" autocomplete="off">'))}`,
    note: html`<p class="note">${inMarkup('The product must represent actual stock. Ingredient recipes, priced modifiers, tips and service charges are not calculated. Archive this menu price and add a replacement to change it.')}</p>`,
    ready(form) {
      const list = part<HTMLSelectElement>(form, '[name="product_id"]');
      offerChoices(list, offered(products), findAmong(dialog, 'products', products));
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

const nameIn = (typed: FormData) => String(typed.get('name')).trim();

interface Source {
  readonly id: string;
  readonly name: string;
  readonly version: number;
}

export function archiveSource(
  page: Page,
  path: '/tables' | '/menu',
  { id, name, version }: Source,
  saved: () => unknown,
): void {
  reviewedOperationForm(page.dialog(), {
    title: 'Archive restaurant record',
    key: `restaurant-archive:${id}`,
    path: `${path}/${id}/archive`,
    terms: html`<p>${ownText(name)}</p>`,
    reason: { label: 'Archive reason', refusal: 'Give a reason' },
    danger: true,
    body: (_typed, reason) => ({ expected_version: version, reason }),
    describe: ({ reason }) => [`${name} · ${reason}`, 'Retain saved history. This record cannot resume.'],
    saved,
  });
}
