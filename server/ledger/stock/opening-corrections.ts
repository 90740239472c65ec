import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { needOpeningRight } from '../accounts/openings.ts';
import { changeCounted } from './counts.ts';
import { postLateCosts } from './late-costs.ts';
import { changeStock, type Entered } from './late-moves.ts';
import { correctPrice } from './past-costs.ts';
import { readGoods } from './stock-moves.ts';
import { needOpening, type StockOpening } from './stock-openings.ts';

interface Wanted extends Pick<Entered, 'keepsCount'> {
  /** In ten-thousandths. */
  readonly qty?: bigint | undefined;
  readonly unitCostMinor?: number | undefined;
}

/** Corrects a wrongly typed opening stock, on the day of that stock. False where nothing changes. */
export function correctOpening(call: Call, productId: string, wanted: Wanted): boolean {
  const opening = needOpening(call, productId);
  const { qty = opening.qty, unitCostMinor = opening.unitCostMinor } = wanted;
  if (qty === opening.qty && unitCostMinor === opening.unitCostMinor) return false;
  needOpeningRight(call);
  if (qty < 0n) refuse(422, 'BAD_QTY', 'A count is zero or more.');
  if (unitCostMinor <= 0) {
    refuse(422, 'COST_REQUIRED', 'Write what one of them cost you: the books need it for the stock you have now.');
  }
  if (unitCostMinor !== opening.unitCostMinor) reprice(call, opening, unitCostMinor);
  const change = qty - opening.qty;
  if (change === 0n) return true;
  changeStock(call, {
    id: uuidv7(),
    date: opening.date,
    reason: entryNote('Opening stock'),
    placeId: opening.placeId,
    isOpening: true,
    keepsCount: wanted.keepsCount,
    items: [{ productId, delta: quantityText(change) }],
  });
  return true;
}

/**
 * Corrects the opening stock by a list that is imported again. Such a list may hold the quantity and cost of today, so its
 * quantity counts only while nothing has moved, and its cost while nothing else has come in. False where nothing changes.
 */
export function correctByList(call: Call, productId: string, { qty, unitCostMinor }: Wanted): boolean {
  const opening = needOpening(call, productId);
  const isCost = Boolean(unitCostMinor) && !hasMoved(call, productId, { isIn: true });
  if (qty !== opening.qty && hasMoved(call, productId)) refuseOther(call, productId);
  return correctOpening(call, productId, { qty, ...(isCost && { unitCostMinor }) });
}

/** Says where an opening stock is corrected to whoever comes with another quantity. */
export function refuseOther(call: Call, productId: string): never {
  return refuse(409, 'OPENING_STOCK_EXISTS', [
    'The opening stock of {name} is posted with another quantity. If that was typed wrongly, open the item and correct it there.',
    { name: readGoods(call, productId).name },
  ]);
}

/** Whether anything of a product has come or gone since its opening, and wasn't taken back. */
const hasMoved = ({ book, tenant }: Call, productId: string, { isIn = false } = {}): boolean =>
  book.get(
    `SELECT 1 FROM stock_movements m LEFT JOIN server_documents d ON d.id = m.source_id
     WHERE m.tenant_id = ? AND m.product_id = ? AND m.sync_state <> 'deleted' AND m.source_type <> 'opening_balance'
       AND (d.content ->> '$.is_opening') IS NULL
       AND (NOT ? OR m.source_type IN ('purchase', 'production_completion', 'stock_adjustment'))
     GROUP BY m.source_type, m.source_id HAVING SUM(m.qty_delta_scaled) > 0 OR (NOT ? AND SUM(m.qty_delta_scaled) <> 0) LIMIT 1`,
    [tenant.id, productId, Number(isIn), Number(isIn)],
  ) !== undefined;

/** Changes the cost of the opening stock, and of what has left of it. What was sold before it at another cost keeps that. */
function reprice(call: Call, { productId, sourceId, unitCostMinor: wrong }: StockOpening, unitCostMinor: number): void {
  call.book.run(
    "UPDATE stock_movements SET unit_cost_minor = ? WHERE source_type = 'opening_balance' AND source_id = ? AND product_id = ?",
    [unitCostMinor, sourceId, productId],
  );
  changeCounted(call.book, { productId, sourceId }, { unitCostMinor });
  correctPrice(call.book, productId, wrong, unitCostMinor);
  postLateCosts(call);
}
