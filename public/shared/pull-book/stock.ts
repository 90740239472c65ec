import { QTY_SCALE, toQtyScaled } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { scaleDecimal } from '../../../packages/shared/decimal.ts';
import type { AppliedStockChange, BookDocument, ShellBook, StockItem } from '../shell-records.ts';
import { isAbsent, money, type Payload } from './amounts.ts';
import { FailClosed } from './fail-closed.ts';
import type { HeldRows } from './held-rows.ts';
import { type Incoming, put } from './merge.ts';
import {
  type DocumentList,
  documentsIn,
  linesOf,
  type PulledBook,
  type PulledKind,
  type Read,
  type RowOf,
  text,
} from './pulled-book.ts';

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
    place: text(opening, 'warehouse_id'),
    moves: linesOf(opening)
      // What this device sent itself is in its items already, also when the server's answer to it was lost.
      .filter((line) => itemOf(book, line)?.oso_doc !== opening.id)
      // An item has one opening stock. The server's replaces what was counted here, so only the difference is added.
      .map((line) => [line, quantityOf(line.qty) - countedHere(book, itemOf(book, line))]),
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
      // A document that was void before it came here has never been counted.
      if ((isVoid && !held) || !atTill(book.lists, place)) return;
      const sign = isVoid ? -1n : 1n;
      for (const [item, qty] of byItem(book, moves)) addStock(book, item, sign * qty);
    },
    // The stock that the record has added stays until the counter reads the server's stock again.
    remove: (_record, { counts }) => {
      counts.skipped += 1;
    },
  };
}

/** The opening stock that was counted on this device and isn't known to be on the server. */
const countedHere = (book: PulledBook, item: StockItem | undefined): bigint =>
  item?.oso_doc && book.rows('openingStock').find('no', item.oso_doc).length > 0 ? 0n : onHand(item?.oq);

const itemOf = (book: PulledBook, { product_id, sku }: Payload): StockItem | undefined =>
  book.rows('items').find('uid', product_id).at(-1) ?? book.rows('items').find('c', sku).at(-1);

/**
 * Documents whose lines move stock; `signOf` tells whether their goods come in (1) or go out (-1). They move the items
 * that came to this device with the server's changes: so a new one counts right before it has read the server's stock.
 */
export function goodsDocumentsIn<Name extends DocumentList>(
  name: Name,
  signOf: (document: Payload) => bigint,
  read: Read<RowOf<Name>>,
): PulledKind {
  const documents = documentsIn(name, read);
  return {
    ...documents,
    merge(document, book) {
      const rows: HeldRows<BookDocument> = book.rows(name);
      const [held] = rows.find('uid', document.id);
      const before = held && (held.st ?? 'posted');
      documents.merge(document, book);
      const sign = signOf(document);
      const isCreated = book.operation.endsWith(':CREATE');
      if (document.status !== 'void') {
        if (!before || isCreated) moveGoods(document, book, sign);
        // A document that was void before it came here has never been counted. One that was marked void here, or by the device
        // book, still has to give its goods back.
      } else if (before && (before !== 'void' || !isCreated)) moveGoods(document, book, -sign);
    },
  };
}

/** Takes the price of a purchase as the cost of the goods from then on. */
export function noteCosts(purchase: Payload, book: PulledBook): void {
  if (purchase.status === 'void' || !book.operation.endsWith(':CREATE')) return;
  for (const line of linesOf(purchase)) {
    const [item, cost] = [itemOf(book, line), money(purchase, line.unit_cost_minor, true)];
    // During a first download the list has the latest cost before the purchases of the past come.
    if (item && cost && book.seq > (item.asOf ?? 0)) book.rows('items').update(item, { k: cost });
  }
}

function moveGoods(document: Payload, book: PulledBook, sign: bigint): void {
  if (!sign || !atTill(book.lists, text(document, 'warehouse_id'))) return;
  const moves = linesOf(document)
    .filter((line) => itemOf(book, line)?.fed !== undefined)
    .map((line) => [line, quantityOf(line.qty)] as const);
  for (const [item, qty] of byItem(book, moves)) {
    // If `s` and `fed` differ, somebody sold here or read the server's stock, which may already include this document.
    addStock(book, item, sign * qty, onHand(item.s) === onHand(item.fed));
  }
}

/** Changes the stock of an item, even if it has an unsent edit: an edit never changes the stock. */
function addStock(book: PulledBook, item: StockItem, qty: bigint, isMissing = true): void {
  if (book.seq <= (item.upto ?? 0)) return;
  const add = (held: unknown) => quantityText(onHand(held) + qty);
  book.rows('items').update(item, {
    // Without a `sy` the item waits to be sent, and goes on waiting.
    ...(isMissing && { s: add(item.s), sy: item.sy && book.at }),
    ...(item.fed !== undefined && { fed: add(item.fed), upto: book.seq }),
  });
}

/** An item may stand in several lines of one change, which counts once. */
function byItem(book: PulledBook, moves: StockChange['moves']): ReadonlyMap<StockItem, bigint> {
  const sums = new Map<StockItem, bigint>();
  for (const [line, qty] of moves) {
    const item = itemOf(book, line);
    if (item) sums.set(item, (sums.get(item) ?? 0n) + qty);
  }
  return sums;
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
