/*
 * Shows one search result in a dialog with what is already known of it, then reads the record from
 * the server, unless the result is local or a product. The answer has to pass the checks on
 * identity, party type or reference before its fields replace the first ones; a failed check ends
 * up as the sentence in the status line, with a button to try again. Each kind has its own reader,
 * and all of them give label and value pairs for the same list. One module variable holds the
 * dialog opened last, so a new one closes it first.
 */
import { CONTACT_FIELDS, CONTACTS } from '../../../packages/shared/contact-fields.ts';
import { isRecord } from '../../../packages/shared/record.ts';
import { element } from '../../core/element.ts';
import { sayNote } from '../../core/entry-note.ts';
import { fmt } from '../../core/fmt.ts';
import { say, tell } from '../../core/phrases.ts';
import type { PageTargets } from '../../shared/events.ts';
import { ownerSnapshot } from '../../shared/owner-snapshot.ts';
import { reasonOf } from '../../shared/reason-of.ts';
import { receiptNumberIn } from '../../shared/receipt-number.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';
import { type OwnedDialog, openOwnedDialog } from '../dialogs/owned-dialog.ts';
import { documentLease } from '../document-delivery.ts';
import { isDocumentId } from '../document-identity.ts';
import { amountMinor, financialDate } from '../financial-summary.ts';
import { savedTime } from '../values/saved-time.ts';
import type { SearchKind, SearchResultRow } from './header-search-records.ts';

export interface SearchRecordOptions {
  get(path: string, options: { signal: AbortSignal }): Promise<unknown>;
  /** The business that is open; always the same object for the same business. */
  context(): TenantIdentity | null;
  generation(): number;
  root?: PageTargets;
  /** What can be done with the record; the dialog closes when one is pressed. */
  actions?: readonly HTMLButtonElement[];
  /** What this device knows of it. */
  known?: readonly Field[];
}

export type Field = readonly [label: string, value: string];

/** Under which names a record carries the number that the search has shown. */
const REFERENCES: Readonly<Record<string, readonly string[]>> = {
  invoices: ['invoice_number', 'invoiceNumber'],
  bills: ['bill_number', 'billNumber'],
  sales: ['invoice_no'],
  purchases: ['bill_no'],
  purchase_orders: ['order_no'],
};

/**
 * The keys are the search's kinds, the values what the server's record has to carry as partyType.
 */
const PARTIES: Readonly<Record<string, string>> = { customers: 'customer', suppliers: 'supplier' };

/** What is neither a party nor a trade document. */
const BOOKS: Readonly<Record<string, (record: Record<string, unknown>) => Field[]>> = {
  accounts: accountFields,
  journals: journalFields,
};

/** Where a record is read, if not at the name of its kind. */
const PATHS: Readonly<Record<string, string>> = {
  customers: 'parties',
  suppliers: 'parties',
  journals: 'journal',
  purchase_orders: 'purchase-orders',
};

/** Whether there is anything to show of such a record. */
export const canShowRecord = (kind: SearchKind): boolean =>
  kind === 'products' || [PARTIES, REFERENCES, BOOKS].some((kinds) => Object.hasOwn(kinds, kind));

/**
 * The dialog opened last, shared by all calls. It stays noted after it has closed, so close() can
 * be called on it a second time.
 */
let shown: OwnedDialog | undefined;

/**
 * Shows one search result, and what the server says of the record now. A result alone confirms nothing: it may be old, or
 * another record by now.
 */
export function openSearchRecord(
  row: SearchResultRow,
  { get, context, generation, root = window, actions = [], known = [] }: SearchRecordOptions,
): Pick<OwnedDialog, 'close'> {
  // A function, not a value: it is asked here before opening and again as part of the owner,
  // together with the business and the generation.
  const lease = documentLease(root);
  if (!context() || !lease() || !isDocumentId(row.id)) {
    throw new Error('Open the current business before reviewing this record.');
  }
  // Comes after the checks above, so a call that throws leaves the earlier dialog standing.
  shown?.close();

  const status = element('p', { role: 'status', 'aria-live': 'polite' });
  const list = element('dl', { class: 'record-fields' });
  const retry = element('button', { type: 'button', class: 'btn', 'data-i18n': 'Retry', hidden: '' }, 'Retry');
  const closeButton = element('button', { type: 'button', class: 'btn btn--primary', 'data-i18n': 'Close' }, 'Close');
  const dialog = element(
    'dialog',
    {
      class: 'overlay__panel overlay__panel--small zarlen-search-record',
      'aria-labelledby': 'dodevaVearchRecordTitle',
      'data-record-id': row.id,
    },
    element(
      'div',
      { class: 'dialog' },
      element('h2', { id: 'dodevaVearchRecordTitle', 'data-no-i18n': '' }, element('bdi', {}, row.label)),
      status,
      list,
      element('div', { class: 'dialog__actions' }, retry, ...actions, closeButton),
    ),
  );
  const found: Field[] = [
    ['Record type', row.kind],
    ['Number / phone', row.secondary ?? ''],
  ];
  // What the device knows takes the place of the two fields from the result; they are never shown
  // together. A later read replaces either.
  showFields(known.length > 0 ? known : found);

  // Taken before the dialog opens, because the focus moves to the close button further down.
  const { activeElement } = document;
  const view = openOwnedDialog(root, dialog, {
    owner: ownerSnapshot(() => [context(), generation(), lease()]),
    invoker: activeElement instanceof HTMLElement ? activeElement : document.body,
  });
  shown = view;
  globalThis.ZarlenI18n?.applyTo(dialog);
  // Listeners run in the order in which they were added, so a handler that an action brought with
  // it runs before the dialog closes.
  for (const button of [closeButton, ...actions]) button.addEventListener('click', view.close);
  closeButton.focus();

  // Neither a local result nor a product starts a request, and the retry button stays hidden
  // without a listener.
  if (row.source === 'local') {
    tell(status, 'Local search record on this device; may be outdated. Reconnect to confirm current detail.');
  } else if (row.kind === 'products') {
    const sentence =
      'Online product search result. Open Stock for current product detail; this search result is not a stock valuation.';
    tell(status, sentence);
  } else {
    retry.addEventListener('click', read);
    // Not awaited: the caller gets its close function at once, and a failed request is caught
    // inside read and told in the dialog.
    void read();
  }
  return { close: view.close };

  // Swaps the whole list, so nothing of the earlier fields is left among the new ones. Labels go
  // through the phrases; values are marked as not to be translated, and bdi keeps their writing
  // direction from disturbing the rest.
  function showFields(fields: readonly Field[]): void {
    list.replaceChildren(
      ...fields.map(([label, value]) => {
        const term = element('dt', {});
        tell(term, label);
        return element('div', {}, term, element('dd', { 'data-no-i18n': '' }, element('bdi', {}, value)));
      }),
    );
  }

  // Asks three times whether the view is still current: before the request, after the answer and
  // after a failure. Without the later two, an answer that arrives after a change of owner would
  // still be written into the dialog.
  async function read(): Promise<void> {
    if (!view.isCurrent()) return;
    // Hidden while the request runs, so that a second press can't start another read beside it.
    retry.hidden = true;
    // Takes back the alert role that an earlier failure has left.
    status.setAttribute('role', 'status');
    tell(status, 'Loading selected record…');
    try {
      // Customers and suppliers are both read at /parties/ and the id; invoices have no entry in
      // PATHS and are read at /invoices/ and the id.
      const record = await get(`/${PATHS[row.kind] ?? row.kind}/${row.id}`, { signal: view.signal });
      if (!view.isCurrent()) return;
      // The checks throw before the list is touched, so after a failure the earlier fields remain
      // under the warning.
      showFields(searchRecordFields(record, row));
      tell(status, ['Current selected record · {time}', { time: savedTime(new Date().toISOString()) }]);
    } catch (error) {
      if (!view.isCurrent()) return;
      // The sentence sets its own full stop after the reason: "No connection." becomes "No
      // connection", or there would be two.
      const reason = reasonOf(error, 'read failed').replace(/\.$/, '');
      const sentence = 'Current record unavailable: {reason}. The search result is not a confirmation.';
      status.setAttribute('role', 'alert');
      tell(status, [sentence, { reason }]);
      retry.hidden = false;
    }
  }
}

/** What is shown of a record that was just read. Fails when it isn't the record that the search has found. */
export function searchRecordFields(
  record: unknown,
  { id, kind, label }: Pick<SearchResultRow, 'id' | 'kind' | 'label'>,
): Field[] {
  if (!isRecord(record)) throw new Error('Selected record is unavailable');
  // A record may carry its id under several names. All that are present must equal the one
  // searched for: a matching id beside a different invoiceId still fails, and so does a record
  // with none.
  const ids = [record.id, record.invoiceId, record.billId].filter(isPresent);
  if (ids.length === 0 || ids.some((one) => one !== id) || !isDocumentId(id)) {
    throw new Error('Selected record identity has changed');
  }
  if (kind in PARTIES) return partyFields(record, kind);
  // A reader from BOOKS gives a list, even if short, so only a kind without one goes on to
  // documentFields. An error from a reader isn't caught here.
  return BOOKS[kind]?.(record) ?? documentFields(record, kind, label);
}

function accountFields({ code, name, type, currency }: Record<string, unknown>): Field[] {
  return [
    ['Code', textOf(code, 'Account code')],
    ['Name', textOf(name, 'Account name')],
    ['Type', textOf(type, 'Account type')],
    ...optionalField('Currency', currency),
  ];
}

/**
 * Day and currency are read before the lines, since both are needed to weigh a line's debit. One
 * bad line fails the whole journal; none is left out silently.
 */
function journalFields({ entry_date, reference, memo, currency, lines }: Record<string, unknown>): Field[] {
  const day = financialDate(entry_date);
  if (!day) throw new Error('Selected document date is unavailable');
  const unit = textOf(currency, 'Document currency');
  if (!Array.isArray(lines) || lines.length === 0) throw new Error('Journal lines are unavailable');
  return [
    ['Date', fmt.date(day)],
    ...optionalField('Reference', reference),
    ...optionalField('Notes', memo && sayNote(memo)),
    ['Currency', unit],
    ...lines.map((line: unknown): Field => {
      const { code, name, debit, credit } = isRecord(line) ? line : {};
      // A line is a debit only when its debit is above zero. With debit "0.00" and credit "250.00"
      // it is shown as Credit with 250.00.
      const isDebit = amountMinor(debit, unit, day) > 0n;
      const amount = textOf(isDebit ? debit : credit, 'Journal amount');
      return [isDebit ? 'Debit' : 'Credit', `${code} ${textOf(name, 'Account name')} · ${amount}`];
    }),
  ];
}

function partyFields(party: Record<string, unknown>, kind: string): Field[] {
  // Both kinds of party come from the same path, so only this tells a supplier from a customer.
  if (party.partyType !== PARTIES[kind]) throw new Error('Selected party type has changed');
  return [
    ['Name', textOf(party.displayName, 'Current party name')],
    ...CONTACTS.flatMap((field) => optionalField(CONTACT_FIELDS[field].label, party[field])),
  ];
}

function documentFields(document: Record<string, unknown>, kind: string, label: string): Field[] {
  const names = REFERENCES[kind];
  if (!names) throw new Error('Selected document family is unavailable');
  // Compared strictly as text: a label "1024" matches neither the number 1024 nor "01024". Where
  // both spellings of the name are present, both must match.
  const references = names.map((name) => document[name]).filter(isPresent);
  if (references.length === 0 || references.some((one) => one !== label)) {
    throw new Error('Selected public reference has changed');
  }
  // The order of the names decides, not that of the document. Null is passed over, but an empty
  // text or a zero is taken.
  const first = (...fields: string[]) => fields.map((name) => document[name]).find(isPresent);
  const day = financialDate(first('issue_date', 'bill_date', 'sale_date', 'purchase_date', 'order_date'));
  if (!day) throw new Error('Selected document date is unavailable');
  const status = textOf(document.status, 'Current status');
  const currency = textOf(document.currency, 'Document currency');

  // Missing gives no row, negative fails the whole document, and zero is shown. The amount appears
  // as it was saved, without rounding.
  const amountField = (name: string, value: unknown): Field[] => {
    if (!isPresent(value)) return [];
    if (amountMinor(value, currency, day) < 0n) throw new Error('Selected document amount is invalid');
    return [[name, String(value)]];
  };
  const total = amountField('Saved total', first('total_exact', 'totalAmount', 'total'));
  const paid = amountField('Recorded paid', document.amount_paid_exact);
  const due = amountField('Due', document.amount_due_exact);
  // Paid and due may be missing, the total may not.
  if (total.length === 0) throw new Error('Exact saved document total is unavailable');
  // The customer's paper may have another number, which the notes only repeat.
  const paper = receiptNumberIn(document.notes);
  return [
    ['Public reference', label],
    ...optionalField('Receipt', paper),
    ['Status', say(status)],
    ['Date', fmt.date(day)],
    ...(typeof document.sold_at === 'string' ? [['Time', savedTime(document.sold_at)] as const] : []),
    ...(kind === 'sales' && Array.isArray(document.items) ? document.items.map(goodsField) : []),
    ['Currency', currency],
    ...total,
    ...paid,
    ...due,
    ...optionalField('Reference', first('po_reference', 'external_id')),
    ...(paper ? [] : optionalField('Notes', document.notes)),
  ];
}

/**
 * Nothing is multiplied here: quantity "2", rate "50.00" and amount "100.00" are put side by side
 * as saved, as in "Rice · 2 × 50.00 = 100.00".
 */
function goodsField(line: unknown): Field {
  const { product_name: name, qty, rate_exact: rate, amount_exact: amount } = isRecord(line) ? line : {};
  return ['Item', `${textOf(name, 'Item')} · ${qty} × ${rate} = ${amount}`];
}

const isPresent = (value: unknown) => value !== undefined && value !== null;

/**
 * Missing or empty gives no row. Anything else must be proper text: a number, or spaces alone,
 * throws.
 */
const optionalField = (label: string, value: unknown): Field[] =>
  isPresent(value) && value !== '' ? [[label, textOf(value, label)]] : [];

/**
 * Refuses blank text, but returns the rest untrimmed.
 */
function textOf(value: unknown, label: string): string {
  if (typeof value !== 'string' || !value.trim()) throw new Error(`${label} is unavailable`);
  return value;
}
