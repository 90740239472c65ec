import { moneyWriter } from '../amounts.ts';
import type { LedgerCall } from '../feed.ts';
import { paidOf } from './settlements.ts';

/** Where the goods are written down, and where the paper is. */
const SIDES = {
  receivables: { formal: 'invoice', operational: 'sale', table: 'sales', number: 'invoice_no', day: 'sale_date' },
  payables: { formal: 'bill', operational: 'purchase', table: 'purchases', number: 'bill_no', day: 'purchase_date' },
} as const;

/** The paper comes with the goods, or some days before or after them. */
const DAYS_APART = 7;
const MOST = 50;

/**
 * Debts that may stand in the books twice: once as what was sold or bought, and once as an invoice or a bill. Same party, same
 * amount, close in time, and something of them still open. Each paper is shown with the nearest of its likes, the latest first.
 */
export function readDoubleRecordings(call: LedgerCall) {
  return {
    currency: call.tenant.currency,
    receivables: { possible_duplicates: pairsOf(call, 'receivables') },
    payables: { possible_duplicates: pairsOf(call, 'payables') },
  };
}

/** Warns whoever has just posted a document that may stand in the books already, as the other kind. */
export function warnOfDouble(call: LedgerCall, kind: 'invoice' | 'bill' | 'purchase', id: string): void {
  // Nobody is there to be warned of what a schedule posts.
  if (!call.warnings) return;
  const side = kind === 'invoice' ? 'receivables' : 'payables';
  const { formal, operational } = SIDES[side];
  const [other, found] = kind === formal ? ([operational, 'operational'] as const) : ([formal, 'formal'] as const);
  for (const pair of pairsOf(call, side, [kind === formal ? 'f.id' : 'g.id', id])) {
    call.warnings.push({
      code: 'POSSIBLE_DOUBLE_RECORDING',
      message: `There is a ${other} of the same amount. If it is the same debt, reverse one of them.`,
      matches: [{ kind: other, ...pair[found] }],
    });
  }
  if (kind !== 'invoice') warnOfSameBill(call, id);
}

/** What somebody should know who has just entered a supplier's bill that is in the books already, by its number. */
export function warnOfSameBill({ book, warnings }: LedgerCall, id: string): void {
  const found = book.all(
    `WITH own AS (
       SELECT p.id, p.supplier_id AS supplier, trim(d.details ->> 'supplier_bill_no') AS theirs
       FROM purchases p JOIN server_document_details d ON d.id = p.id WHERE p.id = ?1
       UNION ALL SELECT id, party_id, trim(content ->> 'po_reference') FROM server_documents WHERE id = ?1)
     SELECT 'purchase' AS kind, g.bill_no AS number, g.purchase_date AS date
     FROM own JOIN purchases g ON g.supplier_id = own.supplier JOIN server_document_details d ON d.id = g.id
     WHERE g.id <> own.id AND g.status <> 'void' AND g.sync_state <> 'deleted' AND own.theirs <> ''
       AND trim(d.details ->> 'supplier_bill_no') = own.theirs COLLATE NOCASE
     UNION ALL
     SELECT b.kind, b.number, b.document_date FROM own JOIN server_documents b ON b.party_id = own.supplier
     WHERE b.id <> own.id AND b.kind = 'bill' AND b.status NOT IN ('void', 'draft') AND own.theirs <> ''
       AND trim(b.content ->> 'po_reference') = own.theirs COLLATE NOCASE
       -- Several bills may answer one order, and name it in place of their own numbers.
       AND NOT EXISTS (SELECT 1 FROM server_documents o
         WHERE o.party_id = own.supplier AND o.kind = 'purchase_order' AND o.number = own.theirs COLLATE NOCASE)
     ORDER BY date DESC LIMIT 5`,
    [id],
  );
  if (found.length === 0) return;
  const matches = found.map(({ kind, number, date }) => ({
    kind: String(kind),
    number: String(number),
    date: String(date),
  }));
  const message =
    'A bill with this number of the supplier is in the books already. If it is the same one, reverse one of them.';
  warnings?.push({ code: 'POSSIBLE_DOUBLE_RECORDING', message, matches });
}

/**
 * What somebody should know who enters the paper of a delivery that a colleague has received on an order, or receives what was
 * entered with its paper: the same goods of the same supplier, within days. Two papers with numbers of their own are two
 * deliveries, and so are two receipts.
 */
export function warnOfSameGoods({ book, warnings }: LedgerCall, id: string): void {
  const found = book.all(
    `WITH near AS (
       SELECT p.id, p.bill_no AS number, p.purchase_date AS date, trim(d.details ->> 'supplier_bill_no') AS theirs,
         EXISTS (SELECT 1 FROM server_documents n WHERE n.party_id = p.supplier_id AND n.kind = 'delivery_note'
           AND n.content ->> 'purchase_id' = p.id) AS was_ordered,
         (SELECT json_group_array(product_id || ' ' || qty) FROM (
            SELECT product_id, SUM(qty_scaled) AS qty FROM purchase_items WHERE purchase_id = p.id
            GROUP BY product_id ORDER BY product_id)) AS goods
       FROM purchases own JOIN purchases p ON p.tenant_id = own.tenant_id AND p.supplier_id = own.supplier_id
         AND p.purchase_date BETWEEN date(own.purchase_date, '-${DAYS_APART} days') AND date(own.purchase_date, '+${DAYS_APART} days')
       LEFT JOIN server_document_details d ON d.id = p.id
       WHERE own.id = ?1 AND p.status <> 'void' AND p.sync_state <> 'deleted')
     SELECT other.number, other.date FROM near own JOIN near other ON other.id <> own.id AND other.goods = own.goods
       AND other.was_ordered <> own.was_ordered AND '' IN (COALESCE(own.theirs, ''), COALESCE(other.theirs, ''))
     WHERE own.id = ?1 AND own.goods <> '[]' ORDER BY other.date DESC, other.number LIMIT 5`,
    [id],
  );
  if (found.length === 0) return;
  warnings?.push({
    code: 'POSSIBLE_DOUBLE_RECORDING',
    message:
      'The same goods of this supplier are in the books already. If it is the same delivery, reverse one of them.',
    matches: found.map(({ number, date }) => ({ kind: 'purchase', number: String(number), date: String(date) })),
  });
}

/** The pairs that may be one document recorded twice: of all, or of one. */
function pairsOf(
  { book, tenant }: Pick<LedgerCall, 'book' | 'tenant'>,
  side: keyof typeof SIDES,
  one?: readonly ['f.id' | 'g.id', string],
) {
  const { formal, operational, table, number, day } = SIDES[side];
  const party = side === 'receivables' ? 'customer_id' : 'supplier_id';
  // Beside MIN the other columns are of the same row.
  const rows = book.all(
    `SELECT p.id AS party_id, p.display_name AS party_name, f.total_minor, f.number, f.document_date AS date,
       g.${number} AS other_number, g.${day} AS other_date, MIN(ABS(julianday(g.${day}) - julianday(f.document_date)))
     FROM server_documents f
     CROSS JOIN ${table} g ON g.tenant_id = f.tenant_id AND g.${party} = f.party_id AND g.total_minor = f.total_minor
       AND g.${day} BETWEEN date(f.document_date, '-${DAYS_APART} days') AND date(f.document_date, '+${DAYS_APART} days')
     JOIN parties p ON p.id = f.party_id
     WHERE f.tenant_id = ?1 ${one ? `AND ${one[0]} = ?2` : ''} AND f.kind = '${formal}' AND f.status NOT IN ('void', 'draft')
       AND g.status <> 'void' AND g.sync_state <> 'deleted'
       AND ${paidOf(formal, 'f.id')} + ${paidOf(operational, 'g.id')} < 2 * f.total_minor
     GROUP BY f.id ORDER BY f.document_date DESC, f.rowid DESC LIMIT ${MOST}`,
    one ? [tenant.id, one[1]] : [tenant.id],
  );
  const money = moneyWriter({ tenant });
  return rows.map((row) => ({
    party_id: row.party_id,
    party_name: row.party_name,
    currency: tenant.currency,
    total: money(row.total_minor),
    operational: { number: String(row.other_number), date: String(row.other_date) },
    formal: { number: String(row.number), date: String(row.date) },
  }));
}
