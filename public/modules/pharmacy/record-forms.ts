/*
 * Opens the forms for a country's review, a professional's review and a new medicine, and builds
 * the choice lists that they and the lot receipt use. Each editor takes the country from the
 * loaded pharmacy before it opens a dialog, and sends it among the values that nobody types. The
 * medicine form alone cannot know its choices beforehand. It shares one array between its search,
 * which refills it, and the product field, which reads names from it.
 */
import { recordChoice } from '../../components/choices.ts';
import { namesIn, operationField } from '../../components/operations/operation-form.ts';
import type { Dialog, Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { validators } from '../../services/response-validators.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import type { Pharmacy } from './lot-rows.ts';
import {
  areaField,
  evidenceField,
  openPharmacyForm,
  type PharmacyField,
  reasonField,
  reviewDays,
  textField,
  wordField,
} from './pharmacy-form.ts';

/**
 * Stands as the note under both the country's review and the registration of a medicine.
 */
export const SCOPE =
  'Reviewed OTC stock only. Prescription, controlled and patient-specific dispensing need a separate supported workflow.';

/**
 * The country's review sends it as a fixed value, while a professional's review offers it as a
 * choice beside 'revoked'.
 */
const RECORDED = 'operator_review_recorded';

/** Every review is one of a country's rules. */
function countryOf({ country }: Pharmacy): string {
  // readPharmacy leaves the country undefined if the answer has no usable one. The editors are not
  // async, so this throws straight at their caller and does not come as a rejected promise.
  if (!country) throw new Error('Choose an effective tax country in business settings first.');
  return country;
}

export function countryEditor(page: Page, pharmacy: Pharmacy, saved: () => unknown): Promise<void> {
  const country_code = countryOf(pharmacy);
  const note = 'Use actual reviewed source evidence. This record is not independent regulatory approval.';
  // The policies under given are sent with the record but are not fields, so the question does not
  // repeat them. The country is the exception, and is said through facts.
  return openPharmacyForm(page.dialog(), {
    title: 'Record country pharmacy review',
    kind: 'country-reviews',
    terms: html`<p>${inMarkup(['Effective tax country: {country}', { country: country_code }])}</p>
      <p class="note">${inMarkup(note)}</p>`,
    given: {
      country_code,
      review_state: RECORDED,
      dispensing_scope: 'reviewed_otc_only',
      expiry_policy: 'before_expiry_day',
      allocation_policy: 'fefo',
    },
    fields: [
      ...reviewDays(pharmacy.today),
      textField('source_reference', 'Authority source reference', { max: 2000 }),
      evidenceField,
      textField('reviewer_reference', 'Qualified reviewer reference'),
      areaField('notes', 'Review notes', { max: 4000 }),
    ],
    facts: [['Effective tax country: {country}', { country: country_code }]],
    note: SCOPE,
    saved,
  });
}

/**
 * The record is about one member in one country. If the business has a single member, choiceField
 * has already chosen them.
 */
export function dispenserEditor(page: Page, pharmacy: Pharmacy, saved: () => unknown): Promise<void> {
  const country_code = countryOf(pharmacy);
  return openPharmacyForm(page.dialog(), {
    title: 'Record professional review',
    kind: 'dispensers',
    given: { country_code },
    fields: [
      choiceField('user_id', 'Actual active member', pharmacy.members, 'Choose member'),
      ...reviewDays(pharmacy.today),
      wordField('review_state', 'Professional review state', [
        ['', 'Choose reviewed state'],
        [RECORDED, 'Operator review recorded'],
        ['revoked', 'Revoked'],
      ]),
      textField('license_reference', 'Actual licence reference'),
      evidenceField,
      reasonField,
    ],
    note: 'A financial role alone does not authorize medicine dispensing. Record the actual professional evidence.',
    saved,
  });
}

export function medicineEditor(page: Page, pharmacy: Pharmacy, saved: () => unknown): Promise<void> {
  const country_code = countryOf(pharmacy);
  const dialog = page.dialog();
  // Starts empty and has to stay this same array: the product field keeps a reference to it, and
  // serveSearch changes what is in it.
  const found: Named[] = [];
  const note =
    'Use a new tracked product with no stock history. Existing unassigned stock and review renewal require a separate reviewed workflow.';
  // The product field keeps the name, label and textOf of choiceField, but its markup is replaced
  // by a search box, a button and a plain list. The restriction is chosen as the text 'true' or
  // 'false', and openPharmacyForm turns it into a boolean before it is sent.
  return openPharmacyForm(dialog, {
    title: 'Register reviewed OTC medicine',
    kind: 'medicines',
    terms: html`<p class="note">${inMarkup(note)}</p>`,
    given: { country_code, regulatory_class: 'otc' },
    fields: [
      {
        ...choiceField('product_id', 'Actual product', found, 'Choose product'),
        markup: html`${safeHtml(operationField('Product search', '<input type="search" data-search dir="auto" autocomplete="off">'))}
          <button type="button" class="btn" data-find>${inMarkup('Find products')}</button>
          ${safeHtml(operationField('Actual product', html`<select name="product_id" required>${optionsOf([])}</select>`))}`,
      },
      ...reviewDays(pharmacy.today),
      textField('registration_reference', 'Actual registration reference'),
      areaField('classification_reference', 'OTC classification reference', { min: 1 }),
      wordField('additional_sale_restrictions', 'Additional sale restrictions', [
        ['', 'Choose reviewed restriction state'],
        ['false', 'No additional patient-specific restrictions'],
        ['true', 'Additional restrictions apply'],
      ]),
    ],
    note: SCOPE,
    ready: (form) => serveSearch(dialog, form, found),
    saved,
  });
}

export type Named = { readonly id: string; readonly name: string };

/**
 * The first option has an empty value, so the required list cannot be sent until a product is
 * chosen.
 */
const optionsOf = (products: readonly Named[]) =>
  safeHtml(
    html`<option value="">${say('Choose product')}</option>${safeHtml(
      products.map(({ id, name }) => html`<option value="${id}" data-no-i18n>${name}</option>`).join(''),
    )}`,
  );

/** Fills the list with the goods that the server finds, however many the business has. */
function serveSearch(dialog: Dialog, form: HTMLFormElement, found: Named[]): void {
  const search = part<HTMLInputElement>(form, '[data-search]');
  const button = part<HTMLButtonElement>(form, '[data-find]');
  const list = part<HTMLSelectElement>(form, '[name="product_id"]');
  const find = async () => {
    // The disabled button doubles as a lock. Enter in the search box calls find without the
    // button, so a second search has to be stopped here.
    if (button.disabled) return;
    button.disabled = true;
    try {
      const answer = await dialog.get(`/products?pageSize=50&search=${encodeURIComponent(search.value.trim())}`);
      // The products come either under rows or as the answer itself.
      const products = validators.array(fieldsOf(answer).rows ?? answer, 'Products').map(fieldsOf);
      // A false in trackStock stands, because ?? looks at track_stock only if the first is null or
      // undefined.
      const tracked = products.filter(({ trackStock, track_stock }) => trackStock ?? track_stock);
      // Changed in place, since a new array would leave the product field naming goods from the
      // old one. It happens only after the answer was read, so a failed search leaves the earlier
      // list as it was.
      found.splice(0, found.length, ...tracked.map(nameOf));
      list.innerHTML = html`${optionsOf(found)}`;
      // What counts is what remains after the filter: of ten products found with one tracked, that
      // one is chosen. With none or several, the empty option stands.
      if (found.length === 1) list.value = found[0]?.id ?? '';
    } catch (error) {
      dialog.toast(reasonOf(error), 'error');
    } finally {
      // Runs after a failure too, or the search could not be tried again.
      button.disabled = false;
    }
  };
  button.addEventListener('click', find);
  search.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter') return;
    // Enter in a field would otherwise submit the whole form.
    event.preventDefault();
    void find();
  });
}

/**
 * The id becomes text because it is compared with the value of the list.
 */
const nameOf = ({ id, name, sku }: ReturnType<typeof fieldsOf>): Named => ({
  id: String(id),
  name: [name, sku].filter(Boolean).join(' · '),
});

/** A list of one is chosen already. */
export function choiceField(name: string, label: string, choices: readonly Named[], none: string): PharmacyField {
  // With two or more choices, or none, only is undefined and nothing is chosen beforehand.
  const [only] = choices.length === 1 ? choices : [];
  return {
    name,
    label,
    markup: recordChoice(name, label, choices, { none, isRequired: true, ...(only && { saved: only }) }),
    // namesIn is called when the question is asked and not when the field is made. The medicine
    // form's choices are still empty at that earlier moment.
    textOf: (id) => namesIn(choices)(id),
  };
}
