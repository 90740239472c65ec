import { exactToNumber, quantityText } from '../../../packages/database/offline/exact-amounts.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { type SoldItem, soldAs } from '../../../public/shared/own-codes.ts';
import { refuse } from '../../http/refusal.ts';
import type { Migration } from '../../store/migrations.ts';
import { openedWith, postOpeningStock } from '../accounts/openings.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import { type LedgerCall, stamp } from '../feed.ts';
import type { Listed } from '../imports/barcodes.ts';
import { unitCostOf } from './stock-cost.ts';

/** The first count of each product, with the clock stamp of that moment. */
export const firstCountsMigration: Migration = {
  id: '2026-12-30 first counts',
  sql: `
    CREATE TABLE server_first_counts (
      product_id TEXT PRIMARY KEY,
      qty INTEGER NOT NULL,
      unit_cost_minor INTEGER NOT NULL,
      day TEXT NOT NULL,
      hlc TEXT NOT NULL
    ) WITHOUT ROWID;`,
};

/** Whether a product was sold, or only entered, and nobody has said yet how much of it there is. */
export const isUncounted = ({ book, tenant }: LedgerCall, productId: string): boolean =>
  !book.get(
    `SELECT 1 FROM stock_movements WHERE tenant_id = ? AND product_id = ? AND qty_delta_scaled > 0
       AND source_type IN (${CAME}, 'opening_balance') AND sync_state <> 'deleted'`,
    [tenant.id, productId],
  );

/** The documents that bring goods in a known quantity, which nobody has to count first. As SQL. */
const CAME = "'purchase', 'production_completion', 'stock_adjustment'";

/** What a till has sold by its name alone, with the barcode that it has from now on. */
interface SoldByName {
  readonly id: string;
  readonly barcode: string | undefined;
  /** The entered code, if the product has it as its barcode already. Then it is this product, even if it was counted before. */
  readonly knownBy: string | undefined;
}

/**
 * Finds the product that a till has sold by its name alone, for somebody who now enters it with a code that no product has. The
 * product keeps the code under which it was sold, and the till finds it by the new one, too. Each is found once.
 */
export function soldByName({ book, tenant }: LedgerCall): (entered: Listed) => SoldByName | undefined {
  let sold: (SoldItem & { readonly id: string })[] | undefined;
  return ({ name, ...entered }) => {
    const [sku, barcode] = [entered.sku, entered.barcode].map((code) => code?.trim() || undefined);
    sold ??= book
      .all(
        `SELECT id, sku, name, barcode FROM products
         WHERE tenant_id = ? AND active = 1 AND negative_stock = 'allow' AND sync_state <> 'deleted'`,
        [tenant.id],
      )
      .map((row) => ({
        id: String(row.id),
        code: String(row.sku),
        name: String(row.name),
        barcode: row.barcode ? String(row.barcode) : undefined,
      }));
    const found = soldAs(sold, { name, codes: [sku, barcode] });
    if (!found) return undefined;
    sold = sold.filter((item) => item !== found);
    const knownBy = [sku, barcode].find((code) => code === found.barcode);
    return { id: found.id, barcode: barcode ?? found.barcode ?? sku, knownBy };
  };
}

export interface FirstCount {
  readonly productId: string;
  /** How much was counted, in ten-thousandths. */
  readonly qty: bigint;
  readonly unitCostMinor: number;
  /** If this is today, the goods were counted just now; otherwise on the morning of that day. */
  readonly date: string;
}

/**
 * Remembers the first count of a product. What was sold before it was there when the book began, too, and becomes opening stock
 * of its own, at the cost that was charged for it, so that the stock ends at what was counted.
 */
export function keepFirstCount(call: LedgerCall, count: FirstCount): void {
  const { book, tenant, today } = call;
  const { productId, unitCostMinor, date } = count;
  const gone = book.all(
    `SELECT product_id, warehouse_id, -SUM(qty_delta_scaled) AS qty, -SUM(total_cost_minor) AS charged FROM stock_movements
     WHERE tenant_id = ? AND product_id = ? AND source_type <> 'opening_balance' AND sync_state <> 'deleted'
       AND (movement_date < ? OR ?) GROUP BY warehouse_id HAVING SUM(qty_delta_scaled) < 0`,
    [tenant.id, productId, date, Number(date >= today)],
  );
  for (const row of gone) {
    const charged = BigInt(Number(row.charged));
    const unit_cost_minor = charged > 0n ? unitCostOf(charged, BigInt(Number(row.qty))) : unitCostMinor;
    openMore(call, { ...row, unit_cost_minor, day: date });
  }
  noteFirstCount(call, count);
}

/** Refuses to count goods first that were bought or made before: they would be in the stock twice. */
export function needFirst({ book, tenant }: LedgerCall, productId: string, name: string, date: string): void {
  const came = book.get(
    `SELECT MIN(movement_date) AS first, SUM(qty_delta_scaled) AS qty FROM stock_movements
     WHERE tenant_id = ? AND product_id = ? AND (movement_date <= ? OR movement_type = 'reversal')
       AND source_type IN (${CAME}) AND sync_state <> 'deleted'`,
    [tenant.id, productId, date],
  );
  if (Number(came?.qty ?? 0) <= 0) return;
  refuse(409, 'STOCK_CAME_BEFORE', [
    '{name} has come in since {date} already. Date its opening stock before that day, or correct its stock with a stock adjustment.',
    { name, date: String(came?.first) },
  ]);
}

/** Remembers when a product was counted first, for sales before that moment of which the server hears only later. */
export function noteFirstCount(call: LedgerCall, { productId, qty, unitCostMinor, date }: FirstCount): void {
  call.book.run('INSERT OR REPLACE INTO server_first_counts VALUES (?, ?, ?, ?, ?)', [
    productId,
    exactToNumber(qty, 'A quantity'),
    unitCostMinor,
    date,
    date >= call.today ? stamp(call) : '',
  ]);
}

/** The count was taken back: the next one is the first. */
export const forgetFirstCount = ({ book }: LedgerCall, productId: string): void =>
  book.run('DELETE FROM server_first_counts WHERE product_id = ?', [productId]);

/** Whether the first count of a product was this one, in ten-thousandths: a list may come again, or from two devices. */
export function isCountedAs(call: LedgerCall, productId: string, qty: bigint): boolean {
  const first = call.book.get('SELECT qty FROM server_first_counts WHERE product_id = ?', [productId]);
  return openedWith(call, productId) === qty || (first !== undefined && BigInt(Number(first.qty)) === qty);
}

/**
 * Corrects the opening stock for goods that an offline till moved before the first count, but reports only now. What it had sold
 * was there when the book began; what had come in was counted already.
 */
export function openMovedBefore(call: LedgerCall, documentId: string, movedAt: string): void {
  const { book, tenant } = call;
  const moved = book.all(
    `SELECT m.product_id, m.warehouse_id, -SUM(m.qty_delta_scaled) AS qty, c.unit_cost_minor, c.day
     FROM stock_movements m JOIN server_first_counts c
       ON c.product_id = m.product_id AND iif(c.hlc = '', m.movement_date < c.day, c.hlc > ?)
     WHERE m.tenant_id = ? AND m.source_type IN ('sale', 'delivery_challan', 'purchase', 'return') AND m.source_id = ?
     GROUP BY m.product_id, m.warehouse_id`,
    [movedAt, tenant.id, documentId],
  );
  const opened = moved.map((row) => ({ ...row, day: reversalDay(call, String(row.day)) }));
  for (const row of opened) openMore(call, row);
  if (opened.length > 0) keepDetails(call, documentId, { opened_before: opened } satisfies OpenedBefore);
}

/** What a document that had moved before the first count has changed of the opening stock. */
interface OpenedBefore {
  readonly opened_before: readonly SqlRow[];
}

/** Takes that back with the document, which never moved anything: what had come must be there before it can go. */
export function closeMovedBefore(call: LedgerCall, documentId: string, went: 'gone' | 'come'): void {
  const { opened_before: opened = [] } = readDetails<OpenedBefore>(call, documentId);
  const isNow = ({ qty }: SqlRow) => Number(qty) < 0 === (went === 'gone');
  const now = opened.filter(isNow);
  for (const row of now) {
    openMore(call, { ...row, qty: -Number(row.qty), day: reversalDay(call, String(row.day)) });
  }
  const opened_before = opened.filter((row) => !isNow(row));
  if (now.length > 0) keepDetails(call, documentId, { opened_before } satisfies OpenedBefore);
}

/** Which of these goods were counted for the first time between two moments, or on the mornings after a day. */
export const firstCounted = <Move extends { readonly productId: string }>(
  { book }: LedgerCall,
  moves: readonly Move[],
  { day, from, to }: { readonly day: string; readonly from: string; readonly to: string | undefined },
): readonly Move[] =>
  moves.filter(({ productId }) =>
    book.get(
      `SELECT 1 FROM server_first_counts
       WHERE product_id = ?1 AND iif(hlc = '', day > ?2, hlc > ?3 AND (?4 IS NULL OR hlc <= ?4))`,
      [productId, day, from, to ?? null],
    ),
  );

function openMore(call: LedgerCall, { product_id, warehouse_id, qty, unit_cost_minor, day }: SqlRow): void {
  postOpeningStock(call, uuidv7(), {
    date: String(day),
    placeId: String(warehouse_id),
    isMore: true,
    items: [
      {
        productId: String(product_id),
        qty: quantityText(BigInt(Number(qty))),
        unitCostMinor: Number(unit_cost_minor),
      },
    ],
  });
}
