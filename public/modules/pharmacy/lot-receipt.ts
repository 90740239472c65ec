/*
 * Opens the form by which a medicine lot is received, and keeps its tax and total in step with
 * what is typed. receiptEditor first loads what the fields offer, then hands them to
 * openPharmacyForm, which calls followTerms once the form stands. From then on every input event
 * makes billOf work out the line anew from the form's own fields. What it finds is written only
 * into fields that nobody has changed by hand, so the amounts on the supplier's bill win over the
 * computed ones.
 */
import { calculatePurchaseLine } from '../../../packages/accounting-core/calculators/purchase-line.ts';
import { choicesOf, recordChoice } from '../../components/choices.ts';
import { namesIn, operationField } from '../../components/operations/operation-form.ts';
import type { Page } from '../../components/page.ts';
import { part } from '../../core/part.ts';
import { inMarkup, say } from '../../core/phrases.ts';
import { html, safeHtml } from '../../core.ts';
import { fieldsOf } from '../../services/answers/answer-reading.ts';
import { moneyString } from '../../services/exact-input.ts';
import { amountMinor, summaryCurrency } from '../../services/financial-summary.ts';
import { saleQuantity } from '../../services/pos-cart-values.ts';
import { validators } from '../../services/response-validators.ts';
import { pageMoney } from '../../shared/money.ts';
import { readSupplierTaxes, type SupplierTaxes } from '../purchases/supplier-tax.ts';
import { type Pharmacy, readPharmacy } from './lot-rows.ts';
import { dayField, keepPharmacyForm, openPharmacyForm, type PharmacyField, textField } from './pharmacy-form.ts';
import { choiceField } from './record-forms.ts';

/**
 * The medicines are asked for in one page from offset 0, so this is also the longest list that the
 * form can offer.
 */
const MOST_MEDICINES = 5000;
/** In place of a supplier: nobody is owed for the lot by this receipt. */
const OPENING = 'opening';

/**
 * Nothing is drawn until all the choices are there. Without a medicine it throws before the form
 * opens, and the caller gets a rejected promise.
 */
export async function receiptEditor(page: Page, saved: () => unknown): Promise<void> {
  const dialog = page.dialog();
  // None of the four needs another's result, so they run side by side. If one fails, the whole
  // receipt fails.
  const [answer, places, suppliers, taxes] = await Promise.all([
    dialog.get(`/pharmacy?limit=${MOST_MEDICINES}&offset=0`),
    dialog.get('/warehouses'),
    choicesOf(dialog, 'suppliers'),
    readSupplierTaxes(dialog),
  ]);
  const { today, medicines } = readPharmacy(answer);
  if (medicines.length === 0) throw new Error('Register a medicine first: only its lots are received here.');
  // Ids become text here because a form gives back text, and the chosen value is compared with
  // them.
  const locations = validators.array(places, 'Receiving locations').map((place) => {
    const { id, name } = fieldsOf(place);
    return { id: String(id), name: String(name) };
  });
  // OPENING stands among the suppliers so that the list offers it and the question can name it. It
  // is sent as the supplier_id, and billOf looks for the same value.
  const sources = [...suppliers, { id: OPENING, name: say('None: it was here before these books began') }];
  // The kind has to be the one given to the form below. Both make the key
  // "pharmacy:/pharmacy/receipts" from it, and by that key a draft that was already sent is told
  // from one that was not.
  const draft = await keepPharmacyForm('medicine-lot-form', 'receipts');
  // The dialog may have been left during the awaits above.
  dialog.assertActive();
  return openPharmacyForm(dialog, {
    title: 'Receive medicine lot',
    kind: 'receipts',
    draft,
    fields: [
      choiceField('medicine_id', 'Reviewed medicine', medicines, 'Choose medicine'),
      {
        name: 'supplier_id',
        label: 'Supplier',
        textOf: namesIn(sources),
        markup: recordChoice('supplier_id', 'Supplier', sources, { none: 'Choose supplier', isRequired: true }),
      },
      choiceField('warehouse_id', 'Receiving location', locations, 'Choose location'),
      dayField('movement_date', 'Actual receiving date', today),
      textField('batch_no', 'Manufacturer batch number', { max: 200 }),
      dayField('expires_on', 'Actual expiry date'),
      textField('quantity', 'Actual received quantity', { isNumber: true }),
      textField('unit_cost', 'Unit cost', { isNumber: true }),
      ...[taxField(taxes), textField('tax_amount', 'Tax amount', { isNumber: true, value: '0' })].map((field) =>
        isSettled(taxes) ? { ...field, markup: html`<div hidden>${safeHtml(field.markup)}</div>` } : field,
      ),
      textField('expected_total', 'Reviewed purchase total', { isNumber: true }),
    ],
    terms: html`<p class="note">${inMarkup('Bonus units are a lot of their own, with a unit cost of 0.')}</p>`,
    note: 'One actual lot per receipt. Confirm the complete supplier purchase including tax. Inventory, payable and lot evidence commit together.',
    ready: (form) => followTerms(form, medicines, taxes),
    saved,
  });
}

/** Nobody asks for the tax, and the fields say by themselves that there is none. */
const isSettled = ({ isAsked, codes, first }: SupplierTaxes) =>
  !isAsked && (codes.length === 0 || codes.some(({ code }) => code === first));

/** Nobody has to know the codes by heart. Before the business has any, suppliers bill without tax. */
function taxField({ codes, first }: SupplierTaxes): PharmacyField {
  const [name, label] = ['tax_code', 'Reviewed tax code'];
  // The field is required, so it needs a value even where isSettled hides it.
  if (codes.length === 0) return textField(name, label, { max: 32, value: 'STD' });
  const choices = codes.map((tax) => ({ id: tax.code, name: [tax.code, tax.name].filter(Boolean).join(' · ') }));
  // If no code equals first, the empty option stays chosen, and the required list makes somebody
  // choose.
  const options = choices.map(({ id, name: text }) => {
    const chosen = safeHtml(id === first ? 'selected' : '');
    return html`<option value="${id}" data-no-i18n ${chosen}>${text}</option>`;
  });
  return {
    name,
    label,
    markup: operationField(
      label,
      html`<select name="${name}" required><option value="" data-i18n="Choose supplier tax treatment…">${say('Choose supplier tax treatment…')}</option>${safeHtml(options.join(''))}</select>`,
    ),
    textOf: namesIn(choices),
  };
}

/** Fills in the usual tax of the medicine, and what the lot comes to, until somebody types what the bill says. */
function followTerms(form: HTMLFormElement, medicines: Pharmacy['medicines'], { codes, ruleOn }: SupplierTaxes): void {
  const field = (name: string) => part<HTMLInputElement>(form, `[name="${name}"]`);
  // What was last written here by code, by field. The tax amount starts at the '0' that its markup
  // already holds, so it counts as untouched.
  const filled = new Map([['tax_amount', '0']]);
  const fill = (name: string, value: string) => {
    // Writes only while the field holds the last filled value or already the new one. After
    // '15.00' was filled in and '14.90' typed over it, a further '15.00' is refused and '14.90'
    // stays.
    if (![filled.get(name) ?? '', value].includes(field(name).value)) return;
    field(name).value = value;
    filled.set(name, value);
  };

  // Setting a value from code fires no input event, so the filling below does not call this
  // listener again.
  form.addEventListener('input', () => {
    const medicine = medicines.find(({ id }) => id === field('medicine_id').value);
    // The first of the two that the business has wins: with only STD among its codes, a medicine
    // that is not zero-rated gets STD.
    const usual = medicine?.isZeroRated ? ['ZERO', 'EXEMPT'] : ['STDP', 'STD'];
    const code = usual.find((one) => codes.some((tax) => tax.code === one));
    if (medicine && code) fill('tax_code', code);
    // This has to come after the code is filled in, as billOf reads the tax code from the form.
    const bill = billOf(field, ruleOn);
    fill('tax_amount', bill?.tax ?? '0');
    fill('expected_total', bill?.total ?? '');
  });
}

function billOf(field: (name: string) => HTMLInputElement, ruleOn: SupplierTaxes['ruleOn']) {
  const [currency, day] = [summaryCurrency() ?? '', field('movement_date').value];
  // An opening lot has no supplier's bill, so it takes no tax whatever code is chosen. A missing
  // rate counts as 0 below.
  const { rate } = field('supplier_id').value === OPENING ? { rate: null } : ruleOn(field('tax_code').value, day);
  // Half-typed numbers throw in here. The caller then gets undefined and puts back '0' as tax and
  // an empty total.
  try {
    const { taxMinor, totalMinor } = calculatePurchaseLine({
      quantity: saleQuantity(field('quantity').value),
      unitPriceMinor: amountMinor(moneyString(field('unit_cost').value, { currency }), currency, day),
      discountBps: 0n,
      taxRatePpm: BigInt(rate?.rate_ppm ?? 0),
      priceMode: rate?.mode,
    });
    const money = pageMoney();
    return { tax: money.format(taxMinor, currency, day), total: money.format(totalMinor, currency, day) };
  } catch {
    // Not typed to its end.
    return undefined;
  }
}
