import { QTY_DECIMALS, QTY_SCALE, toQtyScaled } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { scaleDecimal, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import type { AppliedStockChange, ShellBook, StockItem } from '../../shared/shell-records.ts';
import { isAbsent, type Payload } from './amounts.ts';
import { FailClosed } from './fail-closed.ts';
import { type Incoming, put } from './merge.ts';
import { linesOf, type PulledBook, type PulledKind, text } from './pulled-book.ts';

interface StockChange {
  readonly row: Incoming<AppliedStockChange>;
  /** Where it happened; the main place when it doesn't say. */
  readonly place?: string | undefined;
  /** Each with its `product_id` or `sku`, and the quantity to add. */
  readonly moves: readonly (readonly [line: Payload, qty: bigint])[];
}

/**
 * Stock that came or went without a sale or purchase. These changes say how much to add, so the book remembers each one
 * that it has: none is ever counted twice.
 */
export const STOCK_CHANGES = {
  stock_adjustment: stockChange('adjustments', (adjustment) => ({
    row: {
      no: text(adjustment, 'adjustment_no'),
      dt: text(adjustment, 'adjustment_date'),
      reason: text(adjustment, 'reason') ?? '',
      st: text(adjustment, 'status') ?? 'posted',
      lines: linesOf(adjustment).length,
    },
    place: text(adjustment, 'warehouse_id'),
    moves: linesOf(adjustment).map((line) => [line, quantityOf(line.qty_delta)]),
  })),

  opening_stock: stockChange('openingStock', (opening, book) => ({
    row: { no: text(opening, 'id'), dt: text(opening, 'opening_date'), lines: linesOf(opening).length },
    moves: linesOf(opening)
      // What this device sent itself is in its items already, also when the server's answer to it was lost.
      .filter((line) => itemOf(book, line)?.oso_doc !== opening.id)
      .map((line) => [line, quantityOf(line.qty)]),
  })),

  stock_movement: stockChange('stockMoves', (movement, { operation, counts }) => {
    const { id, product_id, qty_delta, qty_delta_scaled } = movement;
    if (isAbsent(id) || isAbsent(product_id) || (isAbsent(qty_delta) && isAbsent(qty_delta_scaled))) {
      throw new FailClosed(
        `a "${operation}" change arrived without its id, product or quantity. Refusing to step over it: the pull is incremental, so this row would never be sent again and this device’s stock would diverge from the server’s in silence.`,
        counts.cursor,
      );
    }
    const qty = isAbsent(qty_delta) ? BigInt(String(qty_delta_scaled)) : quantityOf(qty_delta);
    return {
      row: {
        no: text(movement, 'id'),
        dt: text(movement, 'movement_date'),
        kind: text(movement, 'source_type', 'movement_type'),
      },
      place: text(movement, 'warehouse_id'),
      moves: [[movement, qty]],
    };
  }),
} satisfies Record<string, PulledKind>;

function stockChange(
  list: 'adjustments' | 'openingStock' | 'stockMoves',
  read: (record: Payload, book: PulledBook) => StockChange,
): PulledKind {
  return {
    merge(record, book) {
      const { row, place, moves } = read(record, book);
      const [held] = book.rows(list).find('no', row.no);
      const isVoid = row.st === 'void';
      if (held && (!isVoid || held.st === 'void')) {
        book.counts.skipped += 1;
        return;
      }
      book.count(list, put(book.rows(list), { ...row, uid: text(record, 'id'), sy: book.at }, 'no'));
      // What was taken back before this device heard of it never counted here.
      if ((isVoid && !held) || !atTill(book.lists, place)) return;
      for (const [line, qty] of moves) addStock(book, itemOf(book, line), isVoid ? -qty : qty);
    },
    // What was added stays until the counter reads the server's stock again.
    remove: (_record, { counts }) => {
      counts.skipped += 1;
    },
  };
}

const itemOf = (book: PulledBook, { product_id, sku }: Payload): StockItem | undefined =>
  book.rows('items').find('uid', product_id).at(-1) ?? book.rows('items').find('c', sku).at(-1);

/** Also to an item with an unsent edit: nobody edits how much is there. */
function addStock(book: PulledBook, item: StockItem | undefined, qty: bigint): void {
  if (!item || book.seq <= (item.upto ?? 0)) return;
  const s = quantityText(onHand(item.s) + qty);
  // Without a `sy` the item waits to be sent, and goes on waiting.
  book.rows('items').update(item, { s, sy: item.sy && book.at });
}

/** True when goods in this place are what this till sells from. A place that nobody knows yet counts as the main one. */
export function atTill(
  { warehouses = [] }: Pick<ShellBook, 'warehouses'>,
  placeId: string | null | undefined,
): boolean {
  const till = globalThis.ZarlenTill?.location();
  const main = warehouses.findLast(({ def }) => def)?.c;
  const place = placeId ?? main;
  if (till) return place === till;
  return !place || place === main || !warehouses.some(({ c, def }) => c === place && !def);
}

/** A quantity of the feed in ten-thousandths. One that can't be read refuses its change. */
export const quantityOf = (value: unknown): bigint =>
  toQtyScaled(typeof value === 'number' ? value : String(value ?? 0));

/** A quantity that the book holds; older books have some that can't be read. */
export function onHand(value: unknown): bigint {
  try {
    return scaleDecimal(String(value ?? 0), QTY_SCALE);
  } catch {
    return 0n;
  }
}

export const quantityText = (scaled: bigint): string => writeShortDecimal(scaled, QTY_DECIMALS);
