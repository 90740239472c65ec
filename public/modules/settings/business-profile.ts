/*
 * Builds the profile form from the current settings and the rules of the business's country, and
 * saves it together with a logo. The text fields travel with the form, while the logo is kept in a
 * closure that `servePicture` owns and that is read when the form is saved. Which tax number
 * fields and payment fields appear depends on `countryOf`.
 */
import { countryOf } from '../../../packages/shared/countries.ts';
import { part } from '../../core/part.ts';
import { inMarkup, tell } from '../../core/phrases.ts';
import { fileToDataUrl, html, safeHtml } from '../../core.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { SettingsCard, SettingsDesk } from './card.ts';
import { saveButton, settingField } from './fields.ts';
import { serveSettings } from './form.ts';

/** Of the longer side, in pixels: what a letterhead shows. How long its text may be stands in `server/business/settings-fields.ts`. */
const LOGO_SIZE = 200;

/** What the papers of the business say about it, and how customers pay. */
export const businessProfileCard: SettingsCard = {
  title: 'Business Profile',
  open: (desk) => ({
    markup: markupOf(desk),
    serve(card) {
      const form = part<HTMLFormElement>(card, 'form');
      const logo = servePicture(desk, form);
      // The file input has no `name`, so form data does not carry it. The logo is added through
      // this function, which is called late in order to get the picture as it stands then.
      serveSettings(desk, form, 'Business profile saved', () => ({ logo: logo() }));
    },
  }),
};

/** Gives the picture as it stands now. It is saved with the form. */
function servePicture({ page, value }: SettingsDesk, form: HTMLFormElement): () => string {
  const file = part<HTMLInputElement>(form, '[type="file"]');
  const preview = part<HTMLImageElement>(form, 'img');
  // Starts as the saved logo, so saving without picking a file sends the same picture again.
  let logo = value('logo');
  file.addEventListener('change', async () => {
    // An emptied selection gives no file, and the logo and preview then stay as they were.
    const [picked] = file.files ?? [];
    if (!picked) return;
    try {
      // Assigned only once the conversion has succeeded, so a file that cannot be read leaves the
      // earlier logo in place.
      logo = await fileToDataUrl(picked, LOGO_SIZE);
      preview.src = logo;
      preview.hidden = false;
      tell(part(form, '[data-logo]'), 'Change logo');
    } catch (error) {
      // Browsers fire no change event when the same file is picked twice in a row. Emptying the
      // input lets the person try that file again.
      file.value = '';
      page.toast(reasonOf(error), 'error');
    }
  });
  // Returns a function and not the text, since the value would otherwise be fixed before any file
  // is picked.
  return () => logo;
}

function markupOf(desk: SettingsDesk): string {
  const logo = desk.value('logo');
  // The type of `look` is taken from the fourth parameter of `settingField`, so the two cannot
  // drift apart.
  const field = (name: string, label: string, look?: Parameters<typeof settingField>[3]) =>
    settingField(desk, name, label, look);
  // Without a logo the image is hidden and has no `src`. The change handler in `servePicture` sets
  // both once a picture is picked, and finds the label to reword by `data-logo`.
  const picture = html`<label class="f"><span data-logo>${inMarkup(logo ? 'Change logo' : 'Add logo')}</span>
      <input type="file" accept="image/*" data-settings-field="logo"></label>
    <img alt="" width="96" ${safeHtml(logo ? html`src="${logo}"` : 'hidden')}>`;
  const code = safeHtml('dir="ltr"');
  // A country without an example IBAN gets an empty one, which leaves the placeholder blank.
  const { taxNumbers, ibanExample = '', hasRaast } = countryOf(desk.value('country_code'));
  // To whoever only reads here, an example would be the account of the business.
  const example = (text: string) => (desk.mayChange ? html`placeholder="${text}"` : '');
  // One field for each tax number of the country, stored under that entry's `setting`. A country
  // with none gives an empty list, which joins to nothing in the form.
  const taxNumberFields = taxNumbers.map(({ setting, name, example: one }) =>
    field(setting, name, { max: 40, is: safeHtml(`dir="ltr" ${example(one)}`) }),
  );
  return html`<form class="dialog">
    <p class="muted">${inMarkup('Who the business is. What you save here stands on the next document that is shown, printed or sent; files that were made before stay as they are.')}</p>
    ${safeHtml(picture)}
    ${safeHtml(field('business_name', 'Business name', { max: 120, is: safeHtml('dir="auto" required') }))}
    <div class="grid2">
      ${safeHtml(field('owner_name', 'Owner name', { max: 120 }))}
      ${safeHtml(field('phone', 'Phone', { max: 40, is: safeHtml('type="tel" dir="ltr"') }))}
    </div>
    ${safeHtml(field('address', 'Address', { max: 500, isLong: true }))}
    <h4 aria-level="3">${inMarkup('On your documents')}</h4>
    <p class="muted">${inMarkup('Printed on invoices, bills, statements and reports. Leave a field blank to keep it off.')}</p>
    <div class="grid2">
      ${safeHtml(field('legal_name', 'Registered name', { max: 160 }))}
      ${safeHtml(field('business_email', 'Email', { max: 254, is: safeHtml('type="email" dir="ltr"') }))}
      ${safeHtml(field('website', 'Website', { max: 200, is: code }))}
      ${safeHtml(taxNumberFields.join(''))}
      ${safeHtml(field('registration_number', 'Registration number', { max: 60, is: code }))}
    </div>
    ${safeHtml(field('document_footer', 'Footer note', { max: 500, isLong: true }))}
    <h4 aria-level="3">${inMarkup('Getting paid')}</h4>
    <p class="muted">${inMarkup('Shown on balance reminders with the amount and a reference. Payments are recorded by you when they arrive.')}</p>
    <div class="grid2">
      ${safeHtml(hasRaast ? field('payment_raast_id', 'Raast ID', { is: safeHtml(`inputmode="tel" dir="ltr" ${example('03001234567')}`) }) : '')}
      ${safeHtml(field('payment_iban', 'IBAN', { is: safeHtml(`autocapitalize="characters" dir="ltr" ${example(ibanExample)}`) }))}
      ${safeHtml(field('payment_account_title', 'Account title', { max: 120 }))}
      ${safeHtml(field('payment_bank_name', 'Bank', { max: 120 }))}
    </div>
    ${safeHtml(saveButton('Save Profile'))}
  </form>`;
}
