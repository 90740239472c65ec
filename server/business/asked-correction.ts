/*
 * Builds the readable part of a stored correction request, whose params, body and brought are kept
 * as JSON text. The id that correctedBy finds leads to the rest: one query looks it up across six
 * tables, and the row it yields gives the party, the amount and the record to open. Goods come
 * from the request where it lists items, otherwise from the lines of the sale or purchase.
 */
import { qtyToScaled, quantityText } from '../../packages/database/posting/exact-amounts.ts';
import type { SqliteLike, SqlRow } from '../../packages/database/sqlite-like.ts';
import type { SearchKind } from '../../public/services/search/header-search-records.ts';
import type { Call } from '../http/route.ts';
import { majorText } from '../ledger/amounts.ts';
import type { Brought } from '../ledger/money/moved-money.ts';
import { anyNameOf } from './audit.ts';

/** What whoever decides about a correction reads of it: the document and its people, the goods, the money that moves, and when. */
export function tellCorrected(call: Call, row: SqlRow) {
  const { book } = call;
  const { id } = JSON.parse(String(row.params));
  const corrected = correctedBy(row);
  const document = book.get(DOCUMENT, [corrected]);
  // Without it, counts_on and money stay undefined.
  const brought: Brought | undefined = row.brought ? JSON.parse(String(row.brought)) : undefined;
  // The document's own amount counts only where the path names it. A return that names its sale in
  // the body alone gets null here, not the total of the whole sale.
  const amount = id === undefined ? null : (document?.minor ?? null);
  return {
    reference: anyNameOf(book, corrected),
    total: row.total ?? (amount === null ? null : majorText(call, Number(amount))),
    party_name: anyNameOf(book, String(document?.party_id)),
    record: document && recordOf(book, document),
    goods: goodsOf(book, row, corrected),
    counts_on: brought?.date,
    money: brought?.money.map(({ account, date, minor }) => ({
      account: anyNameOf(book, account),
      date,
      amount: majorText(call, minor),
    })),
  };
}

/** The id of what a correction changes: a document, or a party who gets money back. */
export function correctedBy({ params, body }: SqlRow): string {
  const { id } = JSON.parse(String(params));
  // The order matters: a body with both sale_id and customer_id yields the sale. needFirst
  // compares these results to find requests about the same thing, so a new order changes what it
  // blocks.
  const { replaces, sale_id, purchase_id, party_id, customer_id } = JSON.parse(String(body));
  return String(id ?? replaces ?? sale_id ?? purchase_id ?? party_id ?? customer_id);
}

/**
 * The first SELECT names the columns, so each branch must keep their order. A party is its own
 * party_id, which lets recordOf end at its account.
 */
const DOCUMENT = `
  SELECT id, 'sale' AS kind, customer_id AS party_id, total_minor AS minor, NULL AS source_id FROM sales WHERE id = ?1
  UNION ALL SELECT id, 'purchase', supplier_id, total_minor, NULL FROM purchases WHERE id = ?1
  UNION ALL SELECT id, 'payment', party_id, amount_minor, NULL FROM payments WHERE id = ?1
  UNION ALL SELECT id, 'expense', NULL, amount_minor, NULL FROM expenses WHERE id = ?1
  UNION ALL SELECT id, kind, party_id, total_minor, source_id FROM server_documents WHERE id = ?1
  UNION ALL SELECT id, 'party', id, NULL, NULL FROM parties WHERE id = ?1`;

const SCREENS: Readonly<Record<string, SearchKind>> = {
  sale: 'sales',
  purchase: 'purchases',
  invoice: 'invoices',
  bill: 'bills',
  delivery_challan: 'delivery_challans',
  customer_po: 'customer_orders',
  sales_order: 'sales_orders',
};

/** The record that says more about it: the bill itself, that of a return, or the account of who paid. */
function recordOf(
  book: SqliteLike,
  { id, kind, party_id, source_id }: SqlRow,
): { kind: SearchKind; id: unknown } | null {
  const screen = SCREENS[String(kind)];
  if (screen) return { kind: screen, id };
  // A return without a screen of its own leads to its source, and from there to that one's screen,
  // source or party.
  const source = source_id && book.get(DOCUMENT, [source_id]);
  if (source) return recordOf(book, source);
  const party = party_id && book.get('SELECT id, party_type FROM parties WHERE id = ?', [party_id]);
  return party ? { kind: party.party_type === 'supplier' ? 'suppliers' : 'customers', id: party.id } : null;
}

/** More than an approver reads of a long bill. */
const MOST_GOODS = 6;

function goodsOf(book: SqliteLike, { body }: SqlRow, id: string): { name: string; qty: string }[] {
  const { items } = JSON.parse(String(body));
  if (Array.isArray(items)) {
    // The cut comes before the lookup: if one of the first six products is unknown, five are
    // shown, even of ten.
    return items.slice(0, MOST_GOODS).flatMap(({ product_id, qty }) => {
      const name = product_id && book.get('SELECT name FROM products WHERE id = ?', [product_id])?.name;
      return name ? [{ name: String(name), qty: quantityText(qtyToScaled(qty)) }] : [];
    });
  }
  // The limit holds for both halves together; an id that is neither a sale nor a purchase gives an
  // empty list.
  return book
    .all(
      `SELECT p.name, i.qty_scaled FROM sale_items i JOIN products p ON p.id = i.product_id WHERE i.sale_id = ?1
       UNION ALL
       SELECT p.name, i.qty_scaled FROM purchase_items i JOIN products p ON p.id = i.product_id WHERE i.purchase_id = ?1
       LIMIT ${MOST_GOODS}`,
      [id],
    )
    .map(({ name, qty_scaled }) => ({ name: String(name), qty: quantityText(BigInt(Number(qty_scaled))) }));
}
