import { refuse } from '../../http/refusal.ts';
import { moneyWriter } from '../amounts.ts';
import { findDocument } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { takePlace } from './settling.ts';

/** Said of a purchase in whose place nothing came, such as one that was typed twice. */
const NOTHING = 'nothing';

/** The most that are offered. */
const MOST = 20;

/**
 * What may really have come in the place of a purchase, for whoever takes it back: the same goods, entered since, and those of the
 * same supplier first. Undefined where nothing of its goods has left since, for then it makes no difference.
 */
export function cameSince(call: LedgerCall, purchaseId: string) {
  const { book } = call;
  const since = `m.product_id IN (SELECT product_id FROM purchase_items WHERE purchase_id = ?1)
    AND m.rowid > (SELECT MIN(rowid) FROM stock_movements WHERE source_type = 'purchase' AND source_id = ?1)`;
  // A transfer is taken back by another one.
  const hasLeft = book.get(
    `SELECT 1 FROM stock_movements m LEFT JOIN server_documents d ON d.id = m.source_id
     WHERE ${since} AND m.qty_delta_scaled < 0 AND m.movement_type <> 'reversal'
       AND d.status IS NOT 'void' AND d.content ->> '$.reverses_id' IS NULL AND NOT EXISTS (
         SELECT 1 FROM stock_movements v
         WHERE v.source_type = m.source_type AND v.source_id = m.source_id AND v.movement_type = 'reversal') LIMIT 1`,
    [purchaseId],
  );
  if (!hasLeft) return undefined;
  const money = moneyWriter(call);
  const isSame = 'p.supplier_id IS w.supplier_id';
  return book
    .all(
      `SELECT p.*, s.display_name AS supplier_name,
         ${isSame} AND p.warehouse_id = w.warehouse_id AND p.purchase_date = w.purchase_date AS is_likely
       FROM purchases w JOIN purchases p ON p.status = 'posted' AND p.id <> w.id AND p.id IN (
         SELECT m.source_id FROM stock_movements m WHERE m.source_type = 'purchase' AND ${since})
       LEFT JOIN parties s ON s.id = p.supplier_id
       WHERE w.id = ?1 ORDER BY ${isSame} DESC, p.rowid DESC LIMIT ${MOST}`,
      [purchaseId],
    )
    .map(({ id, bill_no, purchase_date, supplier_id, supplier_name, total_minor, is_likely }) => ({
      ...{ id, bill_no, purchase_date, supplier_id, supplier_name },
      total: money(total_minor),
      /** Without another word it is taken for the right one. */
      is_likely: is_likely === 1,
    }));
}

/** What came in the place of a purchase that is about to be taken back came when that had, whatever date it has. */
export function keepReplacement(call: LedgerCall, purchaseId: string, replacedBy: string): void {
  if (findDocument(call, 'purchase', purchaseId)?.status !== 'posted') return;
  if (replacedBy !== NOTHING) {
    const right = findDocument(call, 'purchase', replacedBy);
    if (!right || replacedBy === purchaseId) refuse(422, 'PURCHASE_NOT_FOUND', 'There is no such purchase.');
    if (right.status !== 'posted') {
      refuse(409, 'DOCUMENT_VOID', ['{number} was taken back.', { number: String(right.bill_no) }]);
    }
  }
  if (replacedBy !== NOTHING) takePlace(call.book, replacedBy, purchaseId);
}
