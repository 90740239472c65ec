import { fmt } from '../../../core/fmt.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText } from '../../../core/phrases.ts';
import { type Fields, fieldsOf, isFilledText } from '../../../services/answers/answer-reading.ts';
import {
  type KeptRecordEntry,
  lostRecords,
  type QuarantineRecord,
} from '../../../services/book/device-rebuild/quarantine.ts';
import type { BookSnapshot } from '../../../shared/book-snapshot.ts';
import { currencyOf, fromMinor, isAbsent } from '../../../shared/pull-book/amounts.ts';
import { receiptNumberIn } from '../../../shared/receipt-number.ts';

/**
 * What a rebuild has kept and the server doesn't have, in the words by which somebody enters it again: the file beside it is
 * for programs. Empty when the server has everything.
 */
export function keptListMarkup(entries: readonly KeptRecordEntry[]): string {
  const rows = entries.flatMap(({ record, missing }) => (record ? rowsOf(record, missing) : []));
  if (rows.length === 0) return '';
  return html`<p>${inMarkup('These records are not in the server’s books. Enter again what is still missing there.')}</p>
    <ul>${safeHtml(rows.map((row) => html`<li>${row}</li>`).join(''))}</ul>`;
}

const KINDS: Readonly<Record<string, string>> = {
  sale: 'Sale',
  purchase: 'Purchase',
  payment: 'Payment',
  expense: 'Expense',
  journal_entry: 'Journal entry',
  party: 'Party',
  product: 'Item',
  // As the lists of the shell are called, and the paths of drafts.
  invoices: 'Sale',
  '/sales': 'Sale',
  bills: 'Purchase',
  '/purchases': 'Purchase',
  payments: 'Payment',
  returns: 'Return',
  customers: 'Customer',
  suppliers: 'Supplier',
  items: 'Item',
  accounts: 'Account',
};

function rowsOf(record: QuarantineRecord, missing: readonly string[]): TrustedMarkup[] {
  const { operations, drafts, listed } = lostRecords(record, missing);
  const nameOf = namesIn(record.shell_book);
  return [
    ...operations.map((row) => rowOf(String(row.entity_type), sentFacts(parsed(row.payload), nameOf))),
    ...drafts.map(({ value }) => {
      const { path, body } = parsed(value);
      return rowOf(String(path), sentFacts(fieldsOf(body), nameOf));
    }),
    ...listed.map(([list, row]) => rowOf(list, listedFacts(fieldsOf(row)))),
  ];
}

function rowOf(kind: string, facts: readonly unknown[]): TrustedMarkup {
  const known = facts.filter((fact) => !isAbsent(fact)).map((fact) => html` · ${ownText(String(fact))}`);
  return safeHtml(html`<b>${inMarkup(KINDS[kind] ?? 'Record')}</b>${safeHtml(known.join(''))}`);
}

/** Of what was to be sent, which names everything by its id and counts in minor units. */
function sentFacts(sent: Fields, nameOf: (id: unknown) => string | undefined): unknown[] {
  const { display_name, name = display_name, notes, memo = notes, reference, client_computed } = sent;
  const { total_minor = sent.amount_minor } = fieldsOf(client_computed);
  const money = (minor: unknown) => !isAbsent(minor) && fmt.money(fromMinor(minor, currencyOf(sent)), currencyOf(sent));
  const day = Object.keys(sent).find((field) => field.endsWith('_date'));
  const number = receiptNumberIn(notes);
  const items = rowsIn(sent.items).map(({ product_id, qty, unit_price_minor, unit_cost_minor = unit_price_minor }) =>
    [`${fmt.qty(qty)} × ${nameOf(product_id) ?? product_id}`, money(unit_cost_minor)].filter(Boolean).join(' @ '),
  );
  const lines = rowsIn(sent.lines).map(({ account_id, account_code, debit_minor, credit_minor }) => {
    const side = Number(debit_minor) > 0 ? `+${money(debit_minor)}` : `-${money(credit_minor)}`;
    return `${nameOf(account_id) ?? nameOf(account_code) ?? account_code} ${side}`;
  });
  return [
    number,
    name,
    day && fmt.date(sent[day]),
    nameOf(sent.customer_id ?? sent.supplier_id ?? sent.party_id),
    ...items,
    ...lines,
    number ? undefined : memo,
    reference === memo ? undefined : reference,
    money(total_minor) || undefined,
  ];
}

function listedFacts({ ref, no = ref, n, dt, party, ln, amt }: Fields): unknown[] {
  const items = rowsIn(ln).map(
    ({ q, c, n: name = c, r }) => `${fmt.qty(q)} × ${name}${isAbsent(r) ? '' : ` @ ${fmt.money(String(r))}`}`,
  );
  return [ref || no, n, dt && fmt.date(dt), party, ...items, isAbsent(amt) ? undefined : fmt.money(String(amt))];
}

function namesIn({ data }: BookSnapshot): (id: unknown) => string | undefined {
  const { items = [], customers = [], suppliers = [], accounts = [] } = data;
  const names = new Map([...items, ...customers, ...suppliers].map(({ uid, n }) => [uid, n]));
  for (const { c, uid, n } of accounts) names.set(c, n).set(uid, n);
  return (id) => (isFilledText(id) ? names.get(id) : undefined);
}

const rowsIn = (rows: unknown): Fields[] => (Array.isArray(rows) ? rows.map(fieldsOf) : []);

function parsed(text: unknown): Fields {
  try {
    return fieldsOf(JSON.parse(String(text)));
  } catch {
    return {};
  }
}
