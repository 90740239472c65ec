/*
 * Draws the forms for who the company is and for where it is registered for tax, and gives each a
 * function that reads it back into a record. Both start from kept unsent data if there is any,
 * otherwise from the stored profile. The registrations form repeats one block for each kind of
 * registration and collects the blocks' readers under their kinds. Corporation Tax differs from
 * the rest: its stored reference is known here only as a mask, so the reader must tell keeping,
 * replacing and clearing apart.
 */
import type { UKCompany, UKRegistrations } from '../../shared/uk/company-data.ts';
import { type Fields, fieldsOf } from '../answers/answer-reading.ts';
import { type CompanyView, readSource, textOrNull } from './company-form.ts';
import { REGISTRATION_KINDS, REGISTRATION_LABELS, type RegistrationKind } from './company-readout.ts';

/** Who the company is. Its first saving enables the whole profile. */
export function companySection(view: CompanyView): void {
  const { frame, configured, profile } = view;
  // Used twice: its data fills the fields, and its `enable` flag restores the tick for enabling
  // further down.
  const kept = view.kept('company');
  // The profile has no company before the first saving, hence the empty record as the last resort.
  const known = (kept?.data ?? profile.company ?? {}) as Partial<UKCompany>;
  const { form, finish } = view.form(
    'company',
    configured ? 'Company declaration' : 'Enable a declared UK private company',
  );
  const grid = frame.grid(form);
  const name = frame.field(grid, 'Legal registered company name', 'text', known.legal_name, true);
  const trading = frame.field(grid, 'Trading name (optional)', 'text', known.trading_name);
  const number = frame.field(grid, 'Companies House company number', 'text', known.company_number, true);
  number.maxLength = 8;
  const jurisdiction = frame.select(
    grid,
    'Incorporation jurisdiction',
    [
      ['', 'Choose a jurisdiction'],
      ['england_wales', 'England and Wales'],
      ['scotland', 'Scotland'],
      ['northern_ireland', 'Northern Ireland'],
    ],
    known.jurisdiction,
    true,
  );
  const incorporated = frame.field(grid, 'Incorporation date', 'date', known.incorporation_date, true);
  const operation = frame.select(
    grid,
    'Declared operation status',
    [
      ['unknown', 'Unknown'],
      ['active', 'Active — declared'],
      ['dormant_declared', 'Dormant — declared'],
    ],
    known.operation_status ?? 'unknown',
  );
  // Shown as one text joined by commas. On reading it is split again, each part is trimmed and
  // empty parts are dropped, so 'a, ,b' gives two codes.
  const codes = frame.field(grid, 'SIC codes (optional, comma separated)', 'text', known.sic_codes?.join(', '));

  const office = frame.section(form, 'Registered office');
  const address = frame.grid(office);
  const at = known.registered_office;
  const line1 = frame.field(address, 'Registered office address', 'text', at?.line1, true);
  const line2 = frame.field(address, 'Registered office address line 2', 'text', at?.line2);
  const city = frame.field(address, 'Registered office city', 'text', at?.city, true);
  const postcode = frame.field(address, 'Registered office postcode', 'text', at?.postcode, true);
  frame.note(
    office,
    'Registered office country: United Kingdom (GB). Only a private limited company is supported. Company-number syntax is not registry verification.',
  );
  const source = readSource(view, form, 'Company', known.source);
  // Asked only while there is no profile. The tick isn't part of the record that is read below.
  if (!configured) {
    const enable = frame.check(
      form,
      'Explicitly enable UK Company Foundations for this GB business',
      kept?.enable === true,
    );
    // A required checkbox counts as invalid until it is ticked, so form validation holds back an
    // enabling that wasn't explicit.
    enable.required = true;
  }

  // The entity kind and the country are constants, not fields, since one kind of company in one
  // country is supported. The company number is put in capitals, so a prefix typed as 'sc' is read
  // as 'SC'.
  finish(() => ({
    entity_kind: 'private_limited_company',
    legal_name: name.value.trim(),
    trading_name: textOrNull(trading),
    company_number: number.value.trim().toUpperCase(),
    incorporation_date: incorporated.value,
    jurisdiction: jurisdiction.value,
    registered_office: {
      line1: line1.value.trim(),
      line2: textOrNull(line2),
      city: city.value.trim(),
      postcode: postcode.value.trim(),
      country_code: 'GB',
    },
    sic_codes: codes.value
      .split(',')
      .map((code) => code.trim())
      .filter(Boolean),
    operation_status: operation.value,
    source: source.read(),
  }));
}

/** Where the company is registered for its taxes. */
export function registrationsSection(view: CompanyView): void {
  const { frame, profile } = view;
  const kept = view.kept('registrations')?.data;
  const { form, finish } = view.form('registrations', 'Separate tax registration declarations');
  frame.note(
    form,
    'These records do not change tax rates. VAT status does not establish CT registration or an exemption, and employer details do not calculate payroll tax.',
  );
  const known = (kept ?? profile.registrations) as Partial<UKRegistrations>;
  const readers = REGISTRATION_KINDS.map((kind) => {
    // Taken from the kept data alone. The profile has nothing to offer here, as it carries the
    // mask and not the reference itself.
    const unsent = kept ? fieldsOf(fieldsOf(kept).corporation_tax) : {};
    const mask = profile.registrations.corporation_tax.utr_masked;
    return [kind, registration(view, form, kind, { known: known[kind], unsent, mask })] as const;
  });
  // Each reader runs when the form is read, and its result is filed under its kind.
  finish(() => Object.fromEntries(readers.map(([kind, read]) => [kind, read()])));
}

interface KnownRegistration {
  readonly known: Partial<UKRegistrations[RegistrationKind]> | undefined;
  /** What a change that isn't confirmed says of Corporation Tax: the only place where the whole reference is known. */
  readonly unsent: Fields;
  readonly mask: string | null;
}

/**
 * Draws one registration and returns its reader. `unsent` and `mask` are passed for every kind,
 * but only the Corporation Tax branch uses them.
 */
function registration(
  view: CompanyView,
  form: Element,
  kind: RegistrationKind,
  { known, unsent, mask }: KnownRegistration,
): () => Fields {
  const { frame } = view;
  const label = REGISTRATION_LABELS[kind];
  const group = frame.section(form, label);
  const grid = frame.grid(group);
  const state = frame.select(
    grid,
    `${label} state`,
    [
      ['unknown', 'Unknown'],
      ['not_registered', 'Not registered — declared'],
      ['pending', 'Pending — declared'],
      ['registered', 'Registered — declared'],
    ],
    known?.state ?? 'unknown',
  );
  // Both functions are declared further down and can be called already. The call stands here
  // because it also draws the field, which places the number between the state and the effective
  // date.
  const readNumber = kind === 'corporation_tax' ? taxReference() : identifier();
  const since = frame.field(grid, `${label} effective date`, 'date', known?.effective_from);
  const source = readSource(view, group, label, known?.source, false);

  // Any state but unknown needs a date and a source reference, and that includes "Not registered".
  const require = () => {
    since.required = source.reference.required = state.value !== 'unknown';
  };
  state.addEventListener('change', require);
  // Run once by hand, because a state loaded from saved data fires no change event.
  require();

  function identifier(): () => Fields {
    // Not every kind of registration has an identifier in its record, so the key is tested before
    // it is read.
    const number = known && 'identifier' in known ? known.identifier : null;
    const field = frame.field(grid, `${label} identifier`, 'text', number);
    return () => ({ identifier: textOrNull(field) });
  }

  // The reader has three results: typed digits give them as `utr`, a ticked clear gives `utr:
  // null`, and neither gives no key at all, which leaves the stored reference as it is.
  function taxReference(): () => Fields {
    const utr = frame.field(grid, 'Company UTR (10 digits, optional replacement)', 'password', unsent.utr);
    utr.inputMode = 'numeric';
    utr.maxLength = 10;
    utr.placeholder = mask ?? 'Not recorded';
    frame.note(group, 'The server returns only a UTR mask. Leave this blank to retain the encrypted identifier.');
    // Compared with null strictly: an absent `utr` is undefined and means "keep", and must not
    // come back as a ticked clear.
    const clear = frame.check(group, 'Explicitly clear the stored UTR', unsent.utr === null);
    return () => {
      const typed = textOrNull(utr);
      if (clear.checked && typed) throw new Error('Choose either a replacement UTR or an explicit clear, not both.');
      return typed || clear.checked ? { utr: typed } : {};
    };
  }

  // The source is tied to its reference: while that is blank the whole source is null, whatever
  // its other fields hold.
  return () => ({
    state: state.value,
    ...readNumber(),
    effective_from: textOrNull(since),
    source: source.reference.value.trim() ? source.read() : null,
  });
}
