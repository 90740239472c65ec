/**
 * What is kept of a customer or supplier to reach them: each is a column of `parties`, goes to all devices and comes from them, is
 * in the staff's form and in exports, and is erased with the others. A further one is a line here, its column (a new step in
 * `packages/database/migrations.ts`) and its label in `texts/`.
 *
 * Owners have the telephone in the lists of their device, too. What else they shall see and enter there takes four lines more:
 * `SharedParty` in `shared/shell-records.ts`, `partyRow` in `shared/pull-book/master-data.ts`, `partyContent` in
 * `services/sync/shell-build-ops.ts`, and the form, `offline-app/forms/party-forms.ts`. The compiler names the two in
 * the middle. What invoices say of a buyer: `services/papers/buyer-lines.ts`. What people are found by: `SEARCHED` in
 * `server/ledger/parties.ts`. What an imported list tells: `DETAILS` in `services/imports/list-headings.ts`, read by
 * `shell-import/parties.ts` beside it.
 */
export const CONTACT_FIELDS = {
  phone: { label: 'Phone', most: 40, input: 'tel' },
  email: { label: 'Email', most: 254, input: 'email' },
  address: { label: 'Address', most: 500, input: 'textarea' },
  tax_number: { label: 'Tax number', most: 40, input: 'text' },
} as const;

export type ContactField = keyof typeof CONTACT_FIELDS;

export const CONTACTS = Object.keys(CONTACT_FIELDS) as ContactField[];

/** `ofContacts(() => null)` is `{ phone: null, email: null, … }`. */
export const ofContacts = <Value>(give: (field: ContactField) => Value) =>
  Object.fromEntries(CONTACTS.map((field) => [field, give(field)])) as Record<ContactField, Value>;
