import { divRoundHalfAwayFromZero } from '../../accounting-core/calculators/exact-units.ts';
import { AccountCode } from '../../accounting-core/chart.ts';
import { magnitude } from '../../shared/decimal.ts';
import { uuidv7 } from '../../shared/uuid.ts';
import { insert } from '../insert.ts';
import type { SqlRow } from '../sqlite-like.ts';
import { accountByCode, type Book } from './posting.ts';
import { COUNTED } from './typed-late.ts';

/** What keeps the stock of counted goods as it was. */
const AS_COUNTED = 'as_counted';
const MEMO = 'Found by stock counts — recomputed on sync';

/** What both documents moved and was counted since the wrong one, and what the counts have found of it. */
const COUNTED_SINCE = `
  SELECT m.product_id, m.warehouse_id, m.currency, w.movement_date,
    SUM(iif(m.source_id = ?2, m.qty_delta_scaled, 0)) AS wrong, SUM(iif(m.source_id = ?2, m.total_cost_minor, 0)) AS wrong_cost,
    SUM(iif(m.source_id = ?3, m.qty_delta_scaled, 0)) AS right, SUM(iif(m.source_id = ?3, m.total_cost_minor, 0)) AS right_cost,
    (SELECT SUM(c.qty_delta_scaled) FROM stock_movements c WHERE c.product_id = m.product_id AND c.warehouse_id = m.warehouse_id
       AND c.movement_type = ?5 AND (c.movement_date, c.rowid) > (w.movement_date, w.first)) AS found
  FROM stock_movements m, (SELECT MIN(rowid) AS first, movement_date FROM stock_movements
    WHERE source_type = ?1 AND source_id = ?2) w
  WHERE m.source_type = ?1 AND m.source_id IN (?2, ?3) AND m.movement_type <> ?4
  GROUP BY 1, 2 HAVING found IS NOT NULL`;

interface Corrected {
  readonly kind: string;
  readonly wrongId: string;
  /** The same, if nothing takes its place any more. */
  readonly rightId: string;
}

/**
 * Who has counted goods since knows how many lie there, whatever their papers say: what these change, the counts have found. It belongs
 * to the wrong document and to its reversal, which the server replaces by its own: by then the count itself has been corrected.
 */
export function stayAsCounted(book: Book, { kind, wrongId, rightId }: Corrected): void {
  const db = book.raw();
  const { tenantId: tenant_id } = book.identity;
  const of = { source_type: kind, source_id: wrongId, movement_type: AS_COUNTED };
  db.run(
    "UPDATE stock_movements SET sync_state = 'deleted' WHERE source_type = ? AND source_id = ? AND movement_type = ?",
    Object.values(of),
  );
  if (wrongId === rightId) return;
  const counted = db.all(COUNTED_SINCE, [kind, wrongId, rightId, AS_COUNTED, COUNTED]);
  for (const { wrong, right, wrong_cost: _wrong, right_cost: _right, found: _found, ...shelf } of counted) {
    const qty_delta_scaled = Number(wrong) - Number(right);
    if (qty_delta_scaled === 0) continue;
    insert(db, 'stock_movements', { id: uuidv7(), tenant_id, ...of, ...shelf, qty_delta_scaled, provisional: 1 });
  }
  const reversal = db.get(
    `SELECT r.id, r.currency FROM journal_entries e JOIN journal_entries r ON r.tenant_id = e.tenant_id AND r.source_type = 'reversal'
       AND r.source_id = e.id AND r.state = 'provisional'
     WHERE e.tenant_id = ? AND e.source_type = ? AND e.source_id = ?`,
    [tenant_id, kind, wrongId],
  );
  if (!reversal) return;
  const entry = { journal_entry_id: reversal.id ?? null, currency: reversal.currency ?? null };
  db.run('DELETE FROM journal_lines WHERE journal_entry_id = ? AND memo = ?', [entry.journal_entry_id, MEMO]);
  const gain = counted.reduce((total, row) => total + gainOf(row), 0n);
  if (gain === 0n) return;
  const last = db.get('SELECT MAX(line_no) AS no FROM journal_lines WHERE journal_entry_id = ?', [
    entry.journal_entry_id,
  ]);
  const add = (at: number, code: string, minor: bigint) => {
    const [debit_minor, credit_minor] = minor > 0n ? [minor, 0n] : [0n, -minor];
    const line = {
      line_no: Number(last?.no) + at,
      account_id: accountByCode(db, tenant_id, code),
      debit_minor,
      credit_minor,
    };
    insert(db, 'journal_lines', { tenant_id, ...entry, ...line, memo: MEMO });
  };
  add(1, AccountCode.Inventory, gain);
  add(2, AccountCode.InventoryAdjustment, -gain);
}

/** How much more is worth what the counts have found, now that it is known how much there was, and at which cost. */
function gainOf(row: SqlRow): bigint {
  const [wrong, right, found] = [row.wrong, row.right, row.found].map((qty) => BigInt(Number(qty))) as [
    bigint,
    bigint,
    bigint,
  ];
  const worth = (qty: bigint, all: bigint, cost: unknown) =>
    divRoundHalfAwayFromZero(qty * magnitude(BigInt(Number(cost))), magnitude(all));
  const [before, now] = [
    [wrong, row.wrong_cost],
    [right, row.right_cost],
  ] as const;
  return worth(found + wrong - right, ...(right ? now : before)) - worth(found, ...(wrong ? before : now));
}
