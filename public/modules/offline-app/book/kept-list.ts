import { clearedIn } from '../../../../packages/sync/wire.ts';
import { fmt } from '../../../core/fmt.ts';
import { html, safeHtml, type TrustedMarkup } from '../../../core/markup.ts';
import { inMarkup, ownText, say } from '../../../core/phrases.ts';
import { type Fields, fieldsOf, isFilledText } from '../../../services/answers/answer-reading.ts';
import {
  type KeptRecordEntry,
  lostRecords,
  type QuarantineRecord,
} from '../../../services/book/device-rebuild/quarantine.ts';
import type { ToldDocument } from '../../../services/book/device-rebuild/told-documents.ts';
import type { BookSnapshot } from '../../../shared/book-snapshot.ts';
import { nameKey } from '../../../shared/own-codes.ts';
import { currencyOf, fromMinor, isAbsent } from '../../../shared/pull-book/amounts.ts';
import { NOBODY } from '../../../shared/pull-book/documents.ts';
import { receiptNumberIn } from '../../../shared/receipt-number.ts';
import type { ShellBook } from '../../../shared/shell-records.ts';

/** Something that a rebuild has kept and the server doesn't have. */
export interface KeptRow {
  /** All devices know it by this. */
  readonly id: string;
  /** Of new people and goods: whoever enters them again gives them another id, but hardly another name. */
  readonly named?: string | undefined;
  /** In the words by which somebody enters it again: the file beside the list is for programs. */
  readonly markup: TrustedMarkup;
  /** The document, where the old book told it whole. */
  readonly told?: ToldDocument;
}

/** Each thing once, the latest first, but for what is `settled`. */
export function keptRows(entries: readonly KeptRecordEntry[], settled: ReadonlySet<string>): KeptRow[] {
  const known = new Set(settled);
  return entries
    .flatMap(({ record, missing }) =>
      record ? rowsOf(record, settled.has(clearedIn(record.to_epoch)) ? [] : missing) : [],
    )
    .filter(({ id }) => !known.has(id) && known.add(id));
}

/** Leaves out what has reached the books all the same, such as a sale whose answer was lost, and who or what has that name there. */
export function stillMissing(rows: readonly KeptRow[], { customers, suppliers, items }: Named): KeptRow[] {
  if (rows.length === 0) return [];
  const tables = ['sales', 'purchases', 'payments', 'expenses', 'journal_entries', 'parties', 'products'];
  const among = 'WHERE id IN (SELECT value FROM json_each(?1))';
  const found = globalThis.__ZARLEN_V6_LOCAL__
    ?.raw()
    .all(tables.map((table) => `SELECT id FROM ${table} ${among}`).join(' UNION ALL '), [
      JSON.stringify(rows.map(({ id }) => id)),
    ]);
  const there = new Set(found?.map(({ id }) => id));
  const isNamed = rows.some(({ named }) => named);
  const names = new Set(isNamed ? [customers, suppliers, items].flat().map(({ n }) => nameKey(n)) : []);
  return rows.filter(({ id, named }) => !there.has(id) && !(named && names.has(nameKey(named))));
}

type Named = Pick<ShellBook, 'customers' | 'suppliers' | 'items'>;

/**
 * The numbers of documents that somebody has entered since and that have the same goods, amount and customer, by the ids of the rows:
 * perhaps that is the same thing again, and only a person knows. `latest` are those of the open book, `old` those of before.
 */
export function enteredAlike(
  rows: readonly KeptRow[],
  latest: readonly ToldDocument[],
  old: readonly ToldDocument[],
): ReadonlyMap<string, string> {
  const known = new Set(old.map(({ id }) => id));
  const closed = new Set<string>();
  const since = new Map<string, string[]>();
  for (const document of latest) {
    // What comes before one that was known is older than that.
    if (known.has(document.id)) closed.add(document.kind);
    if (closed.has(document.kind)) continue;
    const content = contentOf(document);
    const number = receiptNumberIn(document.notes) ?? document.number ?? fmt.date(document.day);
    since.set(content, [number, ...(since.get(content) ?? [])]);
  }
  const found = new Map<string, string>();
  for (const { id, told } of [...rows].reverse()) {
    const number = told && since.get(contentOf(told))?.shift();
    if (number) found.set(id, number);
  }
  return found;
}

const contentOf = ({ kind, party, total, items, accounts }: ToldDocument): string =>
  JSON.stringify([
    kind,
    nameKey(party),
    total ?? accounts.map(({ amount }) => amount).sort(),
    items.map(({ name, qty }) => `${qty} ${nameKey(name)}`).sort(),
  ]);

/** Empty when there is nothing. */
export function keptListMarkup(rows: readonly KeptRow[], alike: ReadonlyMap<string, string>): string {
  if (rows.length === 0) return '';
  const like = (id: string) => {
    const number = alike.get(id);
    return number ? html` <b>${inMarkup(['Perhaps entered already: {number}', { number }])}</b>` : '';
  };
  const done = (id: string) =>
    html`<button type="button" class="btn btn--sm" data-entered="${id}">${inMarkup('It’s entered')}</button>`;
  return html`<p>${inMarkup('These records are not in the server’s books. Enter again what is still missing there.')}
    ${inMarkup('Then press the button beside it: it leaves this list on every device.')}</p>
    <ul class="offline-changes__list">${safeHtml(rows.map(({ id, markup }) => html`<li><span class="offline-changes__what">${markup}${safeHtml(like(id))}</span> ${safeHtml(done(id))}</li>`).join(''))}</ul>`;
}

const KINDS: Readonly<Record<string, string>> = {
  sale: 'Sale',
  purchase: 'Purchase',
  payment: 'Payment',
  expense: 'Expense',
  journal_entry: 'Journal entry',
  manual: 'Journal entry',
  invoice: 'Sale',
  bill: 'Purchase',
  return: 'Return',
  stock_adjustment: 'Stock adjustment',
  opening_balance: 'Opening stock',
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

function rowsOf(record: QuarantineRecord, missing: readonly string[]): KeptRow[] {
  const { told, operations, drafts, listed } = lostRecords(record, missing);
  const nameOf = namesIn(record.shell_book);
  return [
    ...listed.map(([list, row]) => {
      const { c, n, no } = fieldsOf(row);
      const named = NAMED.includes(list) ? String(n) : undefined;
      // What never had an id is only here.
      const id = row.uid ?? `${record.kept_at} ${list} ${no ?? c}`.slice(0, 100);
      return { id, named, markup: rowOf(list, listedFacts(fieldsOf(row))) };
    }),
    ...operations.map((row) => ({
      id: String(row.entity_id ?? row.op_id),
      markup: rowOf(String(row.entity_type), sentFacts(parsed(row.payload), nameOf)),
    })),
    ...drafts.map(({ value }) => {
      const { path, body } = parsed(value);
      return { id: String(fieldsOf(body).id), markup: rowOf(String(path), sentFacts(fieldsOf(body), nameOf)) };
    }),
    ...told.map((document) => ({ id: document.id, markup: rowOf(document.kind, toldFacts(document)), told: document })),
  ];
}

const NAMED = ['customers', 'suppliers', 'items'];

function rowOf(kind: string, facts: readonly unknown[]): TrustedMarkup {
  const known = facts.filter((fact) => !isAbsent(fact)).map((fact) => html` · ${ownText(String(fact))}`);
  return safeHtml(html`<b>${inMarkup(KINDS[kind] ?? 'Record')}</b>${safeHtml(known.join(''))}`);
}

const goodsFact = (qty: unknown, name: unknown, price: string | false | null | undefined): string =>
  `${fmt.qty(qty)} × ${name}${price ? ` @ ${price}` : ''}`;

/** Of what was to be sent, which names everything by its id and counts in minor units. */
function sentFacts(sent: Fields, nameOf: (id: unknown) => string | undefined): unknown[] {
  const { display_name, name = display_name, notes, memo = notes, reference, client_computed } = sent;
  const { total_minor = sent.amount_minor } = fieldsOf(client_computed);
  const money = (minor: unknown) => !isAbsent(minor) && fmt.money(fromMinor(minor, currencyOf(sent)), currencyOf(sent));
  const day = Object.keys(sent).find((field) => field.endsWith('_date'));
  const number = receiptNumberIn(notes);
  const items = rowsIn(sent.items).map(({ product_id, qty, unit_price_minor, unit_cost_minor = unit_price_minor }) =>
    goodsFact(qty, nameOf(product_id) ?? product_id, money(unit_cost_minor)),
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

function listedFacts({ ref, no = ref, c, n, bc, p, k, ad, dt, party, ln, sln, mode, amt }: Fields): unknown[] {
  const money = (amount: unknown) => (isAbsent(amount) ? undefined : fmt.money(String(amount)));
  const lines = rowsIn(ln).length > 0 ? ln : sln;
  const items = rowsIn(lines).map(({ q, c, n: name = c, r }) => goodsFact(q, name, money(r)));
  // Of goods, `p` is the price, and of people the telephone.
  const details = isAbsent(k) ? [p === NOBODY ? undefined : p, ad] : [c, bc === c ? undefined : bc, money(p)];
  const known = party === NOBODY ? undefined : party;
  return [ref || no, n, ...(isAbsent(n) ? [] : details), dt && fmt.date(dt), known, ...items, mode, money(amt)];
}

/** The number on the paper, then all in the order in which forms ask for it. */
function toldFacts({ number, day, party, items, accounts, notes, discount, total, currency }: ToldDocument): unknown[] {
  const money = (minor: unknown) => fmt.money(fromMinor(minor, currency), currency);
  const receipt = receiptNumberIn(notes);
  return [
    // Some entries have words in the place of a number.
    receipt ?? (/\d/.test(number ?? '') ? number : undefined),
    fmt.date(day),
    party,
    ...items.map(({ name, qty, price }) => goodsFact(qty, name, price && money(price))),
    Number(discount) > 0 ? `${say('Discount')} ${money(discount)}` : undefined,
    isAbsent(total) ? undefined : money(total),
    ...accounts.map(({ name, amount }) => `${name} ${Number(amount) > 0 ? '+' : ''}${money(amount)}`),
    receipt || notes === number ? undefined : notes,
  ];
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
