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
import type { ShelfMove } from './counted-since.ts';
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

/** What had moved on a day, by a moment as devices stamp it, and was counted for the first time only since: what that lacks. */
export const countedFirstSince = (
  { book }: LedgerCall,
  moves: readonly ShelfMove[],
  { day, moment }: { readonly day: string; readonly moment: string },
): readonly SqlRow[] =>
  moves.flatMap(({ productId, placeId, moved }) =>
    book
      .all(
        `SELECT product_id, unit_cost_minor, day FROM server_first_counts
         WHERE product_id = ?1 AND iif(hlc = '', day > ?2, hlc > ?3)`,
        [productId, day, moment],
      )
      .map((count) => ({ ...count, warehouse_id: placeId, qty: Number(moved) })),
  );

/**
 * Corrects the opening stock for what had moved before the first count of its goods. What was sold was there when the book began, and
 * must be there before it can go; what had come in was counted already.
 */
export function asOpened<T>(call: LedgerCall, documentId: string, moved: readonly SqlRow[], work: () => T): T {
  const opened = moved.map((row): SqlRow => ({ ...row, day: reversalDay(call, String(row.day)) }));
  const open = (isGone: boolean) => {
    for (const row of opened) if (Number(row.qty) > 0 === isGone) openMore(call, row);
  };
  open(true);
  const answer = work();
  open(false);
  if (opened.length > 0) keepDetails(call, documentId, { opened_before: opened } satisfies OpenedBefore);
  return answer;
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
