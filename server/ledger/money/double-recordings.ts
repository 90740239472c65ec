import type { Call } from '../../http/route.ts';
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
export function warnOfDouble(
  call: Pick<Call, 'book' | 'tenant' | 'warnings'>,
  kind: 'invoice' | 'bill' | 'purchase',
  id: string,
): void {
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
}

/** What somebody should know who has just entered a supplier's bill that is in the books already, by its number. */
export function warnOfSameBill({ book, warnings }: Pick<Call, 'book' | 'warnings'>, purchaseId: string): void {
  const found = book.all(
    `SELECT g.bill_no AS number, g.purchase_date AS date
     FROM purchases p JOIN server_document_details own ON own.id = p.id
     JOIN purchases g ON g.tenant_id = p.tenant_id AND g.supplier_id = p.supplier_id AND g.id <> p.id
     JOIN server_document_details d ON d.id = g.id
     WHERE p.id = ? AND g.status <> 'void' AND g.sync_state <> 'deleted'
       AND trim(own.details ->> 'supplier_bill_no') <> ''
       AND trim(d.details ->> 'supplier_bill_no') = trim(own.details ->> 'supplier_bill_no') COLLATE NOCASE
     ORDER BY g.purchase_date DESC LIMIT 5`,
    [purchaseId],
  );
  if (found.length === 0) return;
  const matches = found.map(({ number, date }) => ({ kind: 'purchase', number: String(number), date: String(date) }));
  const message =
    'A purchase with this invoice number of the supplier is there already. If it is the same bill, reverse one of them.';
  warnings.push({ code: 'POSSIBLE_DOUBLE_RECORDING', message, matches });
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
