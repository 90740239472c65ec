import type { SqlStatements } from '../sqlite-like.ts';
import { addSums } from './add-sums.ts';

const KEY = 'product_id, warehouse_id';
const add = (rows: string) => addSums('stock_sums', KEY, ['qty_scaled'], rows);

const count = (sign: '+' | '-', row: 'NEW' | 'OLD') =>
  add(
    `SELECT ${row}.product_id, ${row}.warehouse_id, ${sign}${row}.qty_delta_scaled WHERE ${row}.sync_state <> 'deleted'`,
  );

/**
 * What is on hand of each product in each place, without the movements that were taken back. What sells every day has moved in
 * every part of a book, and a phone unpacked them all for its first sale. The book keeps the sums itself, as `account_days`.
 * `countStock` begins them.
 */
export const stockSums = `
CREATE TABLE IF NOT EXISTS stock_sums (
  product_id TEXT NOT NULL,
  warehouse_id TEXT NOT NULL,
  qty_scaled INTEGER NOT NULL,
  PRIMARY KEY (${KEY})
) WITHOUT ROWID;
CREATE TRIGGER IF NOT EXISTS stock_sums_gain AFTER INSERT ON stock_movements
BEGIN${count('+', 'NEW')}
END;
CREATE TRIGGER IF NOT EXISTS stock_sums_lose AFTER DELETE ON stock_movements
BEGIN${count('-', 'OLD')}
END;
CREATE TRIGGER IF NOT EXISTS stock_sums_change
AFTER UPDATE OF ${KEY}, qty_delta_scaled, sync_state ON stock_movements
BEGIN${count('-', 'OLD')}${count('+', 'NEW')}
END;
`;

const ROWS_AT_ONCE = 250;

const COUNT_MOVEMENTS = add(`SELECT ${KEY}, SUM(qty_delta_scaled) FROM stock_movements
  WHERE rowid > ? AND rowid <= ? AND sync_state <> 'deleted' GROUP BY 1, 2`);

/** Adds up the whole book anew, where it was written without the triggers. Stops between its steps, and tells how far it is, up to 1. */
export function* countStock(db: SqlStatements): Generator<number> {
  const newest = Number(db.get('SELECT MAX(rowid) AS newest FROM stock_movements')?.newest);
  db.exec('DELETE FROM stock_sums');
  for (let from = 0; from < newest; from += ROWS_AT_ONCE) {
    db.run(COUNT_MOVEMENTS, [from, from + ROWS_AT_ONCE]);
    yield from / newest;
  }
}
