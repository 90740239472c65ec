import { exactToNumber, negated, qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { entryNote } from '../../../public/shared/entry-notes.ts';
import { refuse } from '../../http/refusal.ts';
import { checkPeriod } from '../accounts/periods.ts';
import { reversalDay } from '../accounts/reversal-day.ts';
import { moneyWriter } from '../amounts.ts';
import { nextNumber } from '../document-numbers.ts';
import type { Posted } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import {
  followersOf,
  keepDocument,
  type OwnDocument,
  ownList,
  readOwn,
  repeatedOwn,
  updateDocument,
} from '../own-documents.ts';
import { placeNames } from './stock.ts';
import { broughtGoods, costedLines, unitCostOf } from './stock-cost.ts';
import { moveStock, needPlace, publishMovements, readGoods, type StockMove } from './stock-moves.ts';

/** Goods that go from one place to another, at their cost. No money moves, so nothing is posted. */
interface StockTransfer {
  readonly id: string;
  readonly date: string;
  readonly fromId: string;
  readonly toId: string;
  readonly reason?: string | null | undefined;
  readonly items: readonly { readonly productId: string; readonly qty: string | number }[];
  /** The goods were delivered with an order and wait for its invoice. Nobody else can have them. */
  readonly isDelivered?: boolean;
}

interface Content {
  readonly from_warehouse_id: string;
  readonly to_warehouse_id: string;
  readonly reason: string | null;
  readonly reverses_id: string | null;
  readonly items: readonly {
    readonly product_id: string;
    readonly qty: string;
    readonly unit_cost_minor: number;
  }[];
}

/** Goods as they leave the one place. */
type MovedGoods = Omit<StockMove, 'placeId'> & { readonly unitCostMinor: number };

export function postStockTransfer(call: LedgerCall, transfer: StockTransfer): Posted {
  const { id, date, fromId, toId, reason = null, isDelivered = false } = transfer;
  const asked = { date, fromId, toId, reason, items: transfer.items };
  if (repeatedOwn(call, 'stock_transfer', id, asked)) return { id, replayed: true };
  needPlace(call, fromId);
  needPlace(call, toId);
  if (fromId === toId) refuse(422, 'SAME_LOCATION', 'Choose two different locations.');
  const take = costedLines(call);
  const goods = transfer.items.map(({ productId, qty }): MovedGoods => {
    const { name, isCounted } = readGoods(call, productId);
    if (!isCounted) refuse(422, 'STOCK_NOT_KEPT', ['No stock is kept of {name}.', { name }]);
    const moved = qtyToScaled(qty);
    if (moved <= 0n) refuse(422, 'BAD_QTY', 'Enter a quantity above zero.');
    return { productId, qty: moved, ...take({ productId, placeId: fromId }, moved) };
  });
  move(
    call,
    { id, date, asked, isDelivered },
    { from_warehouse_id: fromId, to_warehouse_id: toId, reason, reverses_id: null },
    goods,
  );
  return { id, replayed: false };
}

/** Moves the goods back by a transfer of their own. Gives its id. */
export function reverseStockTransfer(call: LedgerCall, transferId: string, id: string = uuidv7()): Posted {
  const { status, number, date, content } = readOwn<Content>(call, 'stock_transfer', transferId);
  if (content.reverses_id) refuse(409, 'IS_REVERSAL', 'This transfer took another one back. Enter a new transfer.');
  if (status === 'void') {
    const [reversal] = followersOf(call, 'stock_transfer', transferId);
    return { id: reversal?.id ?? transferId, replayed: true };
  }
  const { from_warehouse_id, to_warehouse_id } = content;
  move(
    call,
    { id, date: reversalDay(call, date), asked: { reverses: transferId }, sourceId: transferId },
    {
      from_warehouse_id: to_warehouse_id,
      to_warehouse_id: from_warehouse_id,
      reason: entryNote('Reversal of {reference}', { reference: number }),
      reverses_id: transferId,
    },
    broughtGoods(call, 'stock_transfer', transferId).map(({ shelf, qty, costMinor }) => ({
      productId: shelf.productId,
      qty,
      unitCostMinor: unitCostOf(costMinor, qty),
      valueMinor: negated(exactToNumber(costMinor, 'A cost')),
    })),
  );
  updateDocument(call, { id: transferId, kind: 'stock_transfer' }, { status: 'void' });
  return { id, replayed: false };
}

function move(
  call: LedgerCall,
  {
    isDelivered = false,
    ...document
  }: {
    readonly id: string;
    readonly date: string;
    readonly asked: object;
    readonly sourceId?: string;
    readonly isDelivered?: boolean;
  },
  terms: Omit<Content, 'items'>,
  goods: readonly MovedGoods[],
): void {
  const { id, date } = document;
  checkPeriod(call, date);
  const out = goods.map((line) => ({ ...line, placeId: terms.from_warehouse_id, qty: -line.qty }));
  const into = goods.map((line) => ({ ...line, placeId: terms.to_warehouse_id, valueMinor: negated(line.valueMinor) }));
  const source = { type: 'stock_transfer', id, date, movementType: 'transfer', isDelivered };
  moveStock(call, { ...source, isReversal: terms.reverses_id !== null }, [...out, ...into]);
  keepDocument<Content>(call, {
    ...document,
    kind: 'stock_transfer',
    number: nextNumber(call, 'TRF'),
    totalMinor: into.reduce((total, { valueMinor }) => total + valueMinor, 0),
    content: {
      ...terms,
      items: goods.map(({ productId, qty, unitCostMinor }) => ({
        product_id: productId,
        qty: quantityText(qty),
        unit_cost_minor: unitCostMinor,
      })),
    },
  });
  publishMovements(call, 'stock_transfer', id);
}

export const TRANSFERS = ownList('stock_transfer', (call) => {
  const places = placeNames(call);
  return (transfer: OwnDocument<Content>) => tellTransfer(call, transfer, places);
});

/** A stock transfer with its lines. */
export function readStockTransfer(call: LedgerCall, id: string) {
  const transfer = readOwn<Content>(call, 'stock_transfer', id);
  const items = transfer.content.items.map((item) => {
    const { name: product_name, sku } =
      call.book.get('SELECT name, sku FROM products WHERE id = ?', [item.product_id]) ?? {};
    return { ...item, product_name, sku };
  });
  return { ...tellTransfer(call, transfer, placeNames(call)), items };
}

function tellTransfer(
  call: LedgerCall,
  { id, number, date, status, totalMinor, content }: OwnDocument<Content>,
  places: ReadonlyMap<string, string>,
) {
  const { items: _, ...terms } = content;
  return {
    id,
    transfer_no: number,
    transfer_date: date,
    status,
    ...terms,
    from_name: places.get(content.from_warehouse_id) ?? null,
    to_name: places.get(content.to_warehouse_id) ?? null,
    value: moneyWriter(call)(totalMinor),
  };
}
