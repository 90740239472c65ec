/*
 * Turns the audit trail of one record into an HTML list: one card for each entry, and in it one
 * item for each field with its old and new value. `historyHtml` checks access, fetches the entries
 * and hands them to `changeMarkup`, which has `changesMarkup` set out the two states. That
 * function takes a field's name from `fieldLabel` and its value from `written`, where the name of
 * the field decides how the raw value is shown. No state is kept between calls.
 */
import { COSTING_METHODS } from '../../packages/accounting-core/costing-methods.ts';
import { CONTACT_FIELDS, ofContacts } from '../../packages/shared/contact-fields.ts';
import { writeShortDecimal } from '../../packages/shared/decimal.ts';
import { ITEM_FIELDS, ofItemTexts } from '../../packages/shared/item-fields.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { badge } from '../core/badge.ts';
import { dateMarkup } from '../core/date-markup.ts';
import { fmt } from '../core/fmt.ts';
import { html, safeHtml, type TrustedMarkup } from '../core/markup.ts';
import { ONWARD } from '../core/onward.ts';
import { inMarkup, ownText } from '../core/phrases.ts';
import { ApiError } from '../shared/api-error.ts';
import { pageMoney } from '../shared/money.ts';
import { reasonOf } from '../shared/reason-of.ts';
import { type Fields, fieldsOf } from './answers/answer-reading.ts';
import { get } from './api.ts';

/**
 * An action without an entry here is shown by `changeMarkup` just as the server wrote it.
 */
const ACTIONS: Readonly<Record<string, string>> = {
  create: 'Created',
  update: 'Changed',
  price_change: 'Price changed',
  erase: 'Erased',
  approve: 'Approved',
  reverse: 'Reversed',
};

/**
 * Where a spread brings a key that is also written out, the later of the two wins, so the order of
 * the entries matters. A name without an entry is worded by `inWords`.
 */
const LABELS: Readonly<Record<string, string>> = {
  display_name: 'Name',
  party_type: 'Type',
  currency: 'Currency',
  opening_balance_minor: 'Opening balance',
  legal_name: 'Legal name',
  strn: 'STRN',
  filer_status: 'Filer status',
  ...ofContacts((field) => CONTACT_FIELDS[field].label),
  national_id: 'National ID',
  notes: 'Notes',
  erased_at: 'Erased',
  credit_limit_minor: 'Credit limit',
  payment_terms_days: 'Payment terms (days)',
  control_account_id: 'Control account',
  archived_at: 'Archived',
  name: 'Name',
  sku: 'Item code',
  ...ofItemTexts((field) => ITEM_FIELDS[field].label),
  selling_price_minor: 'Selling price',
  price_minor: 'Price',
  hourly_rate_minor: 'Hourly rate',
  rate_ppm: 'Tax rate',
  unit_minor: 'Price',
  cost_price_minor: 'Cost price',
  tax_class: 'Tax class',
  reorder_level: 'Reorder level',
  reorder_qty: 'Reorder quantity',
  negative_stock: 'Negative stock',
  active: 'Active',
  track_stock: 'Track stock',
  category_id: 'Category',
  unit_id: 'Unit',
  costing_method: 'Costing method',
  is_main: 'Main account',
  duration_minutes: 'Duration (minutes)',
  useful_life_months: 'Useful life (whole months)',
  residual_minor: 'Residual value',
  limit_minor: 'Spending limit',
  tendered_minor: 'Cash received',
  version_no: 'Version',
  employee_no: 'Employee number',
  replaces_card_id: 'Replaces work order',
};

/** What the trail calls a field by, as people read it: `asset_account_id` is the "Asset account". */
export const fieldLabel = (name: string): string => LABELS[name] ?? inWords(name.replace(/_(id|minor)$/, ''));

/** `price_change` reads "Price change". */
export function inWords(name: string): string {
  // Only a final "po" becomes "order": `approve_po` gives "Approve order", while `po_number` gives
  // "Po number".
  const words = name.replaceAll('_', ' ').replace(/ po$/, ' order');
  return words.charAt(0).toUpperCase() + words.slice(1);
}

/** Words of the server that say nothing to people. */
const VALUES: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  negative_stock: { allow: 'Allowed', deny: 'Not allowed' },
  costing_method: COSTING_METHODS,
};

/** Say only which record it is. */
const IDENTITIES = ['id', 'party_id'];

/** Fields with one of our own words, where the others hold what somebody wrote. */
export const WORDED = [
  'status',
  'state',
  'stage',
  'kind',
  'role',
  'action',
  'outcome',
  'phase',
  'party_type',
  'payment_method',
  'pricing_model',
  'frequency',
  'mode',
  'tax_class',
  'filer_status',
];
/** The server keeps them as 0 or 1. */
const SWITCHES = ['active', 'track_stock', 'taxable', 'is_main'];
/**
 * The word boundaries leave a timestamp alone: in `2031-04-05T10:00` the T follows the day
 * directly, so nothing matches.
 */
const DAYS = /\b\d{4}-\d\d-\d\d\b/g;

/**
 * Markup of who changed a record, when, and what: `historyHtml('product', id)`. Empty for a role that may not read that, so the
 * place for it stays hidden. Never fails: it says what went wrong.
 */
export async function historyHtml(entity: string, id: string): Promise<string> {
  let logs: Fields[];
  const path = `/audit-logs/${encodeURIComponent(entity)}/${encodeURIComponent(id)}`;
  const access = globalThis.ZarlenBusinessAccess;
  // Saves a request that would be refused. Without a snapshot the request goes out, and a 403
  // below ends in the same empty text.
  if (access?.snapshot() && !access.may('GET', path)) return '';
  try {
    const answer = fieldsOf(await get(path));
    // An answer without a list counts as an empty history, and entries that aren't records are
    // dropped.
    logs = Array.isArray(answer.logs) ? answer.logs.filter(isRecord) : [];
  } catch (error) {
    if (error instanceof ApiError && error.status === 403) return '';
    const reason = reasonOf(error, 'server unavailable');
    return html`<p class="muted">${inMarkup(['The history could not be loaded: {reason}', { reason }])}</p>`;
  }
  if (logs.length === 0) return html`<p class="muted">${inMarkup('No changes recorded yet.')}</p>`;
  // The last entry of the answer comes first. `filter` made a new array, so reversing in place
  // leaves the answer as it was.
  return html`<ol class="record-history">${safeHtml(logs.reverse().map(changeMarkup).join(''))}</ol>`;
}

function changeMarkup(log: Fields): string {
  const word = String(log.action);
  return html`<li class="card">
    ${badge(ACTIONS[word] ?? word)}
    <small class="muted">${dateMarkup(log.created_at)} · <bdi data-no-i18n>${String(log.user_email ?? 'system')}</bdi></small>
    <ul>${changesMarkup(log)}</ul>
  </li>`;
}

/** What an entry of the trail says about each field, as items of a list. */
export function changesMarkup({ action, before_state, after_state }: Fields): TrustedMarkup {
  const [before, after] = [fieldsOf(before_state), fieldsOf(after_state)];
  // Fields of either state, each once, those of the earlier state first. One that is missing
  // afterwards is still listed, with a dash as its new value.
  const names = [...new Set([...Object.keys(before), ...Object.keys(after)])];
  const changes = names.flatMap((name) => {
    if (IDENTITIES.includes(name)) return [];
    // Not everything keeps what stood there before.
    const isNew = action === 'create' || !before_state;
    const old = safeHtml(isNew ? '' : html`${written(name, before[name])}${ONWARD}`);
    return html`<li>${inMarkup(fieldLabel(name))}: ${old}<b>${written(name, after[name])}</b></li>`;
  });
  return safeHtml(changes.join(''));
}

/**
 * The order of the tests matters. Empty values go first, but 0 and false pass on, as they mean
 * "No" or an amount of nothing. `hidden` must be caught before the tests by name: a switch would
 * read it as "Yes", and `BigInt` would throw on it.
 */
function written(name: string, value: unknown): TrustedMarkup {
  if (value === undefined || value === null || value === '') return ownText('—');
  // A value without words of its own falls through to the tests below.
  const known = VALUES[name]?.[String(value)];
  if (known) return inMarkup(known);
  if (value === 'hidden') return safeHtml(html`<i>${inMarkup('hidden')}</i>`);
  if (typeof value === 'boolean' || SWITCHES.includes(name)) return inMarkup(value ? 'Yes' : 'No');
  if (name.endsWith('_minor')) return ownText(moneyOf(value));
  // One percent is 10,000 parts per million, hence the four decimals: 175000 stands for 17.5%.
  if (name.endsWith('_ppm')) return ownText(`${writeShortDecimal(BigInt(String(value)), 4)}%`);
  if (name.endsWith('_at')) return dateMarkup(value);
  if (WORDED.includes(name)) return inMarkup(inWords(String(value)));
  return ownText(String(value).replace(DAYS, (day) => fmt.date(day)));
}

/**
 * Takes minor units as text, in the functional currency. Anything but whole digits with an
 * optional minus, such as "2.5", is shown unchanged, and so is each amount while no currency is
 * known.
 */
function moneyOf(minor: unknown): string {
  const money = pageMoney();
  const currency = money.functionalCurrency();
  const isWhole = /^-?\d+$/.test(String(minor));
  return isWhole && currency ? fmt.money(money.format(String(minor), currency), currency) : String(minor);
}
