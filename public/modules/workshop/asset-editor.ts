/*
 * Opens the form that adds a vehicle or a piece of equipment for a customer. The customer picker
 * is prepared first, because it supplies a field for the form, its part of the body and the name
 * for the summary. What body returns is what describe receives, so the two have to agree on their
 * names.
 */
import { wordOptions } from '../../components/filters.ts';
import { operationalPartyPicker } from '../../components/operations/customer-field.ts';
import { operationField, reviewedOperationForm } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import { inMarkup } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { KINDS } from './rows.ts';

/** Writes down what a customer brings to the workshop. */
export async function assetEditor(
  page: Pick<Page, 'dialog'>,
  saved: (asset?: unknown) => unknown,
  customerId?: string,
): Promise<void> {
  // The picker and the form share this one dialog.
  const dialog = page.dialog();
  const customer = await operationalPartyPicker(dialog, customerId);
  return reviewedOperationForm(dialog, {
    title: 'Add customer asset',
    key: 'workshop-asset',
    path: '/vehicles',
    fields: html`<div class="grid2">
        ${safeHtml(customer.field)}
        ${safeHtml(operationField('Asset kind', html`<select name="kind">${wordOptions(KINDS)}</select>`))}
        ${safeHtml(operationField('Registration or serial number', html`<input name="identity" required maxlength="100" dir="auto" autocomplete="off">`))}
      </div>
      ${safeHtml(operationField('Asset description', html`<textarea name="description" required maxlength="1000" rows="3" dir="auto"></textarea>`))}`,
    note: html`<p class="note">${inMarkup('Customer and asset identity are saved with the service history. Archive incorrect assets and create a replacement; no accounting entry is posted.')}</p>`,
    // Kind, identity and description are trimmed; the customer's part is whatever the picker finds
    // in the same form data.
    body(typed) {
      const text = (name: string) => String(typed.get(name)).trim();
      return {
        ...customer.chosenIn(typed),
        kind: text('kind'),
        identity: text('identity'),
        description: text('description'),
      };
    },
    // The rest, without identity and description, still holds the customer's fields, from which
    // the picker tells the name.
    describe: ({ identity, description, ...others }) => [
      [identity, customer.nameOf(others), description].join(' · '),
      'Save a customer asset only. No stock, invoice or payment.',
    ],
    saved,
  });
}
