/*
 * Draws the form on which a business declares its VAT scheme, dates, filing frequency and scheme
 * terms, and turns the answers into the data to record. Earlier answers flow in through `kept`,
 * with pence and parts per million rewritten as the pounds and percentages that people type;
 * `read` runs the conversions the other way and throws on text they can't take. The chosen scheme
 * decides both which terms are shown and which are sent. A listener on the whole form keeps the
 * correction tick in step with the form's revision.
 */
import { type Fields, fieldsOf, isText } from '../answers/answer-reading.ts';
import type { UKChoices } from './fields.ts';
import { placeOf } from './fields.ts';
import type { VatView } from './vat-view.ts';

const PATH = '/compliance/uk-vat/profile';

const SCHEMES: UKChoices = [
  ['standard_accrual', 'Standard / accrual'],
  ['cash', 'Cash accounting'],
  ['flat_rate', 'Flat rate scheme'],
  ['annual', 'Annual accounting'],
  ['retail', 'Retail — unsupported'],
  ['margin', 'Margin — unsupported'],
];
const FREQUENCIES: UKChoices = [
  ['monthly', 'Monthly'],
  ['quarterly', 'Quarterly'],
  ['annual', 'Annual (annual accounting scheme)'],
  ['other_reviewed', 'Other reviewed frequency'],
];
const TURNOVER_BASES: UKChoices = [
  ['invoice', 'Invoice date (tax point)'],
  ['cash', 'Cash received'],
];
const INTERIM_PAYMENTS: UKChoices = [
  ['quarterly', 'Three quarterly payments of 25%'],
  ['monthly', 'Nine monthly payments of 10%'],
];

/** How the business accounts for VAT, as it declares it from its own evidence. */
export function profileForm(view: VatView): void {
  const { revision, event } = view.profile();
  // Unsaved input replaces the recorded payload as a whole; the two are not merged field by field.
  const kept = fieldsOf(view.unsaved(PATH)?.data ?? event?.payload);
  const text = (name: string) => textOf(kept[name]);
  const { form, save } = view.form({
    kind: 'profile',
    path: PATH,
    revision,
    label: 'Record VAT profile',
    read: () => ({ data: read() }),
  });

  const declared = view.grid(form);
  const scheme = view.select(declared, 'VAT accounting scheme', SCHEMES, text('scheme') || 'standard_accrual');
  const from = view.field(declared, 'VAT scheme effective from', 'date', text('effective_from'), true);
  const to = view.field(declared, 'VAT registration/scheme end (optional)', 'date', text('effective_to'));
  const frequency = view.select(declared, 'VAT filing frequency', FREQUENCIES, text('frequency') || 'quarterly');
  // Only an explicit `false` ticks this, so a missing answer has to be reviewed and ticked by
  // hand. `read` sends the opposite of the tick.
  const exempt = view.check(form, 'Reviewed: partial exemption does not apply', kept.partial_exemption === false);
  exempt.required = true;

  // Looks at unsaved input alone. A `corrects_revision` in the recorded payload was about an
  // earlier declaration and must not tick this one.
  const corrects = view.check(
    form,
    'The last declaration was a mistake, such as a wrong day: this one takes its place',
    fieldsOf(view.unsaved(PATH)?.data).corrects_revision != null,
  );
  let last: string | undefined;
  /** The form stays open after it was recorded: then there is a last declaration, and the tick was about the one before it. */
  function followLast({ target }: Partial<Event> = {}): void {
    // If the form was at revision 3 when last looked at and now stands at 4, the tick meant 3 and
    // is cleared. Input on the tick itself is spared, as it is made against the new revision.
    if (last !== undefined && last !== form.dataset.revision && target !== corrects) corrects.checked = false;
    last = form.dataset.revision;
    const place = placeOf(corrects);
    if (place) place.hidden = last === '0';
  }
  form.addEventListener('input', followLast);
  followLast();

  const terms = view.grid(form);
  const decimal = (label: string, value: string) => {
    const control = view.field(terms, label, 'text', value);
    control.inputMode = 'decimal';
    return control;
  };
  const turnover = decimal(
    'Expected taxable turnover, next 12 months (GBP)',
    poundsOf(kept.expected_taxable_turnover_minor),
  );
  const rate = decimal('Flat rate percentage for your business category', percentOf(kept.flat_rate_ppm));
  const category = view.field(
    terms,
    'Flat rate business category (as listed by HMRC)',
    'text',
    text('flat_rate_category'),
  );
  const basis = view.select(terms, 'Flat rate turnover basis', TURNOVER_BASES, text('turnover_basis') || 'invoice');
  const interim = view.select(
    terms,
    'Annual accounting interim payments',
    INTERIM_PAYMENTS,
    text('annual_payment_frequency') || 'quarterly',
  );
  const estimate = decimal(
    'Estimated VAT for the year (GBP), from last year’s return or HMRC',
    poundsOf(kept.annual_estimated_liability_minor),
  );

  // Hidden terms keep their text, so switching back to a scheme brings it back; `read` tests the
  // scheme again and leaves them out.
  function showTerms(): void {
    const shown = new Set<Element>(scheme.value === 'standard_accrual' ? [] : [turnover]);
    if (scheme.value === 'flat_rate') for (const term of [rate, category, basis]) shown.add(term);
    if (scheme.value === 'annual') for (const term of [interim, estimate]) shown.add(term);
    for (const term of [turnover, rate, category, basis, interim, estimate]) {
      const place = placeOf(term);
      if (place) place.hidden = !shown.has(term);
    }
    // Ties the annual frequency to the annual scheme in both directions: leaving that scheme for
    // cash accounting turns "annual" into "quarterly", while "monthly" stays as it was.
    if (scheme.value === 'annual') frequency.value = 'annual';
    else if (frequency.value === 'annual') frequency.value = 'quarterly';
  }

  function read(): Fields {
    return {
      scheme: scheme.value,
      effective_from: from.value,
      effective_to: to.value || null,
      frequency: frequency.value,
      tax_point_basis: 'reviewed_source',
      partial_exemption: !exempt.checked,
      // The last one that was recorded may be newer than this form.
      corrects_revision: corrects.checked ? Number(form.dataset.revision) : null,
      ...(scheme.value !== 'standard_accrual' && { expected_taxable_turnover_minor: penceOf(turnover.value) }),
      ...(scheme.value === 'flat_rate' && {
        flat_rate_ppm: ppmOf(rate.value),
        flat_rate_category: category.value.trim(),
        turnover_basis: basis.value,
      }),
      ...(scheme.value === 'annual' && {
        annual_payment_frequency: interim.value,
        annual_estimated_liability_minor: penceOf(estimate.value),
      }),
      ...evidence(),
    };
  }

  scheme.addEventListener('change', showTerms);
  showTerms();
  // `read` calls this, so it must be assigned before the form can be read.
  const evidence = view.evidence(form, 'VAT profile', kept);
  view.note(
    form,
    'Dates and frequency are declared from your evidence. No HMRC obligations or deadlines have been retrieved.',
  );
  form.append(save);
  view.show(form);
}

/** Commas may only part the thousands: "2,50" is no 250 pounds. */
const POUNDS = /^(\d{1,13}|\d{1,3}(?:,\d{3}){1,4})(?:\.(\d{1,2}))?$/;
/**
 * At most two digits and one decimal: "14.5" and "7" pass, "100" and "14.25" do not.
 */
const PERCENT = /^(\d{1,2})(?:\.(\d))?$/;

/** Whole pence of what was typed in pounds. */
export function penceOf(typed: string): string {
  // "1,234.5" gives pounds "1,234" and pence "5", padded to "50", hence "123450". Padding on the
  // right matters: ".5" is fifty pence, not five. No match leaves `pounds` undefined, which throws
  // below.
  const [, pounds, pence = ''] = POUNDS.exec(typed.trim()) ?? [];
  if (!pounds) throw new Error('Enter the expected turnover in pounds, e.g. 85000 or 85000.50.');
  return String(BigInt(pounds.replaceAll(',', '') + pence.padEnd(2, '0')));
}

/** Parts per million of a typed percentage. */
export function ppmOf(typed: string): string {
  const [, percent, tenth = '0'] = PERCENT.exec(typed.trim()) ?? [];
  if (!percent) throw new Error('Enter the flat rate as a percentage with at most one decimal place, e.g. 14.5.');
  // A whole percent is 10,000 parts and a tenth is 1,000, so "14.5" becomes 140000 + 5000 =
  // "145000".
  return String(Number(percent) * 10_000 + Number(tenth) * 1000);
}

/** What was kept in pence, as it is typed. */
export function poundsOf(minor: unknown): string {
  const digits = textOf(minor);
  // Cuts the text instead of dividing: "8500050" becomes "85000.50" and "5" becomes "0.05". Empty
  // text stays empty, so a missing amount leaves a blank field.
  return digits && `${digits.slice(0, -2) || '0'}.${digits.slice(-2).padStart(2, '0')}`;
}

const percentOf = (ppm: unknown) => textOf(ppm) && String(Number(ppm) / 10_000);

/**
 * Gives empty text for what is no text, which lets callers fall back with `||`.
 */
const textOf = (value: unknown) => (isText(value) ? value : '');
