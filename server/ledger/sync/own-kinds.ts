/*
 * Builds what devices are told about documents kept in `server_documents`. For each kind, `own`
 * reads the row, writes the fields that all of them share and lets a teller add the rest from the
 * row, its parsed content and the party's name. `readRecord` in `told.ts` calls the resulting
 * `payload` and, for kinds that name a stock source, adds the day of a reversal.
 */
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Told } from '../record.ts';
import type { Kind } from './kinds.ts';

/** How the documents of `own-documents.ts` go into the feed. What stands in their content goes out under the same names. */
const own = (kind: string, names: { number: string; date: string }, tellMore: Teller, stock?: string): Kind => ({
  table: 'server_documents',
  ids: `SELECT id FROM server_documents WHERE tenant_id = ? AND kind = '${kind}' ORDER BY rowid`,
  ...(stock && { stock }),
  // Gives undefined for an unknown id, which `readRecord` turns into an error. The teller's fields
  // are spread last, so one of the same name would replace a shared field.
  payload: ({ one }, id) => {
    const row = one('server_documents', id);
    if (!row) return undefined;
    return {
      id,
      [names.number]: row.number,
      [names.date]: row.document_date,
      status: row.status,
      currency: row.currency,
      ...tellMore(row, JSON.parse(String(row.content)), one('parties', row.party_id)?.display_name ?? null),
    };
  },
});

/**
 * The name is null where the document's party has no row.
 */
type Teller = (row: SqlRow, content: Told, partyName: unknown) => Told;

/**
 * A field that is absent goes out as null, since JSON would drop an undefined one: from a content
 * of only `reason`, 'reason voided_at' gives that reason and a null `voided_at`. Zero, false and
 * empty text stay as they are.
 */
const pick = (content: Told, fields: string): Told =>
  Object.fromEntries(fields.split(' ').map((field) => [field, content[field] ?? null]));

/**
 * Needs a list: content without `items` makes it throw.
 */
const pickEach = (items: unknown, fields: string): Told[] => (items as Told[]).map((item) => pick(item, fields));

/**
 * Amounts go out as text, and a document whose content has no tax says '0'.
 */
const owed: Teller = (row, content, party_name) => ({
  party_id: row.party_id,
  party_name,
  due_date: content.due_date ?? null,
  amount_total_minor: String(row.total_minor),
  amount_tax_minor: String(content.tax_minor ?? 0),
});

/** What is paid like a sale or a purchase. */
export const OWED_KINDS = {
  invoice: own('invoice', { number: 'invoice_number', date: 'issue_date' }, owed),
  bill: own('bill', { number: 'bill_number', date: 'bill_date' }, owed),
} as const;

/**
 * The last argument of `own` is the `source_type` under which `readRecord` looks for a reversal in
 * the stock movements. A credit note passes none, so it never gets a `reversed_on`.
 */
export const OWN_KINDS = {
  return: own(
    'return',
    { number: 'return_no', date: 'return_date' },
    (row, content, party_name) => ({
      ...pick(content, 'direction sale_id reason warehouse_id'),
      party_name,
      total_minor: String(row.total_minor),
      items: pickEach(content.items, 'product_id qty'),
    }),
    'return',
  ),

  delivery_challan: own(
    'delivery_challan',
    { number: 'challan_no', date: 'dispatch_date' },
    (row, content, customer_name) => ({
      ...pick(content, 'sale_id customer_order_id warehouse_id'),
      party_id: row.party_id,
      customer_name,
      cost_minor: String(row.total_minor),
      items: pickEach(content.items, 'product_id product_name qty total_cost_minor'),
    }),
    'delivery_challan',
  ),

  credit_note: own('credit_note', { number: 'credit_no', date: 'issued_at' }, (row, content, party_name) => ({
    party_id: row.party_id,
    party_name,
    original_minor: String(row.total_minor),
    ...pick(content, 'balance_minor reason voided_at'),
  })),

  stock_adjustment: own(
    'stock_adjustment',
    { number: 'adjustment_no', date: 'adjustment_date' },
    (row, content) => ({
      ...pick(content, 'warehouse_id reason is_count'),
      items: pickEach(content.items, 'product_id sku qty_delta unit_cost_minor').map((item) => ({
        ...item,
        unit_cost_minor: String(item.unit_cost_minor),
        currency: row.currency,
      })),
    }),
    'stock_adjustment',
  ),
} as const;
