import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { exactToNumber, qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import type { Migration } from '../../store/migrations.ts';
import { readDetails } from '../document-details.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { followersOf } from '../own-documents.ts';
import { deliveriesOf } from '../stock/challans.ts';
import { readGoods } from '../stock/stock-moves.ts';
import { postStockTransfer } from '../stock/stock-transfers.ts';

/**
 * What has left with a customer's order stands in the stock until its invoice takes it out. Until then nobody else can have it,
 * and no count finds it.
 */
export const deliveredGoodsMigration: Migration = {
  id: '2026-12-29 goods that wait for their invoice',
  sql: `
    CREATE TABLE server_delivered_goods (
      product_id TEXT NOT NULL,
      place_id TEXT NOT NULL,
      order_id TEXT NOT NULL,
      qty INTEGER NOT NULL,
      PRIMARY KEY (product_id, place_id, order_id)
    ) WITHOUT ROWID;
    CREATE INDEX server_delivered_of_order ON server_delivered_goods (order_id);`,
  run(book) {
    for (const { id } of book.all("SELECT id FROM server_documents WHERE kind = 'customer_po'")) {
      keepDelivered({ book }, String(id));
    }
  },
};

/** The orders of a customer, or those that went out from a place, of which goods wait for their invoice. */
export function waitingOrders(
  { book }: Pick<LedgerCall, 'book'>,
  { customer_id, location }: { readonly customer_id?: string | undefined; readonly location?: string | undefined },
) {
  const rows = book.all(
    `SELECT d.id, d.number AS order_no, c.display_name AS customer_name, g.product_id, p.name AS product_name, SUM(g.qty) AS qty
     FROM server_delivered_goods g JOIN server_documents d ON d.id = g.order_id JOIN products p ON p.id = g.product_id
       LEFT JOIN parties c ON c.id = d.party_id
     WHERE (?1 IS NULL OR d.party_id = ?1) AND (?2 IS NULL OR g.place_id = ?2)
     GROUP BY d.id, g.product_id ORDER BY d.document_date, d.rowid, p.name`,
    [customer_id ?? null, location ?? null],
  );
  return rows.map(({ qty, ...row }) => ({ ...row, qty: quantityText(BigInt(Number(qty))) }));
}

/** Goods that left from one place, or come back there. */
export interface PlacedGoods {
  readonly productId: string;
  readonly placeId: string;
  readonly qty: bigint;
}

/** What an invoice took of an order's line, and where from. */
export interface BilledLine {
  readonly line_id: string;
  readonly qty: string;
  /** The line without tax, and before what is taken off the whole order. */
  readonly net_minor: number;
  /** Which part of the line that is. */
  readonly at?: readonly KeptSpan[] | undefined;
  /** Older invoices took all from the place of their sale. */
  readonly places?: readonly KeptGoods[] | undefined;
}

export type KeptSpan = readonly [from: string, to: string];

/** `PlacedGoods` as they are kept beside their document. */
export interface KeptGoods {
  readonly product_id: string;
  readonly place_id: string;
  readonly qty: string;
}

export const toKeep = ({ productId, placeId, qty }: PlacedGoods): KeptGoods => ({
  product_id: productId,
  place_id: placeId,
  qty: quantityText(qty),
});

export const fromKept = ({ product_id: productId, place_id: placeId, qty }: KeptGoods): PlacedGoods => ({
  productId,
  placeId,
  qty: qtyToScaled(qty),
});

/** Later than any document. */
const ALWAYS = '9999-12-31';

/** What the invoices of an order took that stand, the first one first. */
export const billedParts = ({ book }: Pick<LedgerCall, 'book'>, orderId: string, until = ALWAYS) =>
  book
    .all(
      `SELECT s.id, s.warehouse_id FROM server_billings b JOIN sales s ON s.id = b.sale_id
       WHERE b.kind = 'customer_po' AND b.source_id = ? AND s.status <> 'void' AND s.sale_date <= ? ORDER BY b.rowid`,
      [orderId, until],
    )
    .map(({ id, warehouse_id }) => {
      const { order_lines = [], order_at } = readDetails<Billed>({ book }, String(id));
      const places = (qty: string) => [{ place_id: String(warehouse_id), qty }];
      return { order_at, lines: order_lines.map((line) => ({ ...line, places: line.places ?? places(line.qty) })) };
    });

interface Billed {
  readonly order_lines: readonly BilledLine[];
  readonly order_at: readonly KeptSpan[];
}

export const billedLines = (...of: Parameters<typeof billedParts>) => billedParts(...of).flatMap(({ lines }) => lines);

/** What of each line was delivered and not invoiced, by the place that it has left from. What left first comes first. */
export function openDeliveries(
  call: Pick<LedgerCall, 'book'>,
  orderId: string,
  until = ALWAYS,
): ReadonlyMap<string, PlacedGoods[]> {
  const open = new Map<string, PlacedGoods[]>();
  for (const { lineId, ...goods } of deliveriesOf(call, orderId, until)) {
    open.set(lineId, [...(open.get(lineId) ?? []), goods]);
  }
  for (const { line_id: lineId, places } of billedLines(call, orderId, until)) {
    for (const { place_id: placeId, qty } of places) {
      open.set(lineId, without(open.get(lineId) ?? [], placeId, qtyToScaled(qty)));
    }
  }
  return open;
}

/** What of each product had left a place with orders by the end of an earlier day, and was invoiced only later. */
export function deliveredThen(
  call: Pick<LedgerCall, 'book'>,
  placeId: string,
  day: string,
): ReadonlyMap<string, bigint> {
  const orders = call.book.all(
    `SELECT order_id AS id FROM server_delivered_goods UNION
     SELECT b.source_id FROM server_billings b JOIN sales s ON s.id = b.sale_id WHERE b.kind = 'customer_po' AND s.sale_date > ?`,
    [day],
  );
  const delivered = new Map<string, bigint>();
  for (const part of orders.flatMap(({ id }) => [...openDeliveries(call, String(id), day).values()].flat())) {
    if (part.placeId === placeId) delivered.set(part.productId, (delivered.get(part.productId) ?? 0n) + part.qty);
  }
  return delivered;
}

/** Takes a quantity off what has left from a place, and what isn't there off the others. */
function without(goods: readonly PlacedGoods[], placeId: string, qty: bigint): PlacedGoods[] {
  let left = qty;
  const take = (isTaken: (part: PlacedGoods) => boolean) => (part: PlacedGoods) => {
    const [{ qty: off } = { qty: 0n }] = isTaken(part) ? firstOf([part], left) : [];
    left -= off;
    return { ...part, qty: part.qty - off };
  };
  return goods
    .map(take((part) => part.placeId === placeId))
    .map(take(() => true))
    .filter((part) => part.qty > 0n);
}

/** The first of these goods, as many as are wanted. */
export function firstOf(goods: readonly PlacedGoods[], wanted: bigint): PlacedGoods[] {
  let left = wanted;
  return goods.flatMap((part) => {
    const isWhole = part.qty <= left;
    const qty = isWhole ? part.qty : left;
    left -= qty;
    return qty > 0n ? [{ ...part, qty }] : [];
  });
}

/** Notes anew what of an order waits for its invoice; belongs after every delivery and invoice of it. */
export function keepDelivered({ book }: Pick<LedgerCall, 'book'>, orderId: string): void {
  book.run('DELETE FROM server_delivered_goods WHERE order_id = ?', [orderId]);
  // Nothing more is invoiced of an order that has ended, and none in another currency than that of the books.
  const isOpen = book.get(
    `SELECT 1 FROM server_documents WHERE id = ? AND kind = 'customer_po' AND status NOT IN ('Closed', 'Cancelled')
       AND currency = (SELECT currency FROM accounts WHERE code = '${AccountCode.Inventory}' LIMIT 1)`,
    [orderId],
  );
  for (const { productId, placeId, qty } of isOpen ? [...openDeliveries({ book }, orderId).values()].flat() : []) {
    book.run(
      `INSERT INTO server_delivered_goods VALUES (?1, ?2, ?3, ?4)
       ON CONFLICT (product_id, place_id, order_id) DO UPDATE SET qty = qty + excluded.qty`,
      [productId, placeId, orderId, exactToNumber(qty, 'A quantity')],
    );
  }
}

/**
 * Does what `keepDelivered` does where no goods move, and tells of the last delivery again: then the tills read anew what they
 * can sell.
 */
export function freeDelivered(call: LedgerCall, orderId: string): void {
  keepDelivered(call, orderId);
  const [latest] = followersOf(call, 'delivery_challan', orderId);
  if (latest) publishChange(call, 'delivery_challan', 'UPDATE', latest.id);
}

interface Carried {
  readonly date: string;
  /** The place of the invoice or return, which has only one. */
  readonly placeId: string;
  readonly reason: string;
}

/** Goods that were delivered from elsewhere go through the place of their invoice, by transfers that everybody can see. */
export const gather = (call: LedgerCall, goods: readonly PlacedGoods[], terms: Carried): void =>
  carry(call, goods, terms, (other) => ({ fromId: other, toId: terms.placeId }));

/** What comes back of them goes where it had left from. */
export const sendHome = (call: LedgerCall, goods: readonly PlacedGoods[], terms: Carried): void =>
  carry(call, goods, terms, (other) => ({ fromId: terms.placeId, toId: other }));

function carry(
  call: LedgerCall,
  goods: readonly PlacedGoods[],
  { date, placeId, reason }: Carried,
  way: (other: string) => { readonly fromId: string; readonly toId: string },
): void {
  const isMoved = (part: PlacedGoods) => part.placeId !== placeId && readGoods(call, part.productId).isCounted;
  const moved = goods.filter(isMoved);
  for (const other of new Set(moved.map((part) => part.placeId))) {
    const quantities = new Map<string, bigint>();
    for (const { productId, qty } of moved.filter((part) => part.placeId === other)) {
      quantities.set(productId, (quantities.get(productId) ?? 0n) + qty);
    }
    const items = [...quantities].map(([productId, qty]) => ({ productId, qty: quantityText(qty) }));
    postStockTransfer(call, { ...way(other), id: uuidv7(), date, reason, items, isDelivered: true });
  }
}

/** Where the goods of an invoice had left from, if that wasn't all its own place. */
function soldFrom(call: LedgerCall, saleId: string): PlacedGoods[] {
  const { order_lines: lines = [] } = readDetails<{ order_lines: BilledLine[] }>(call, saleId);
  return lines.flatMap(({ places = [] }) => places.filter((part) => isInUse(call, part.place_id)).map(fromKept));
}

const isInUse = ({ book }: LedgerCall, placeId: string): boolean =>
  book.get("SELECT 1 FROM warehouses WHERE id = ? AND active = 1 AND sync_state <> 'deleted'", [placeId]) !== undefined;

/** To which places the goods of an invoice come back: the last that left is the first that comes. */
export function returnedTo(
  call: LedgerCall,
  saleId: string,
  returned: readonly { readonly productId: string; readonly before: bigint; readonly qty: bigint }[],
): PlacedGoods[] {
  const sold = soldFrom(call, saleId).reverse();
  return returned.flatMap(({ productId, before, qty }) => {
    const goods = sold.filter((part) => part.productId === productId);
    const gone = firstOf(goods, before);
    const left = gone.reduce((rest, part) => without(rest, part.placeId, part.qty), goods);
    return firstOf(left, qty);
  });
}

/** Follows the reversal of an order's invoice: its goods wait again, each where it was. */
export function deliverAgain(call: LedgerCall, saleId: string): void {
  const { book } = call;
  const order = book.get(
    `SELECT d.id, d.number, s.warehouse_id, (SELECT m.movement_date FROM stock_movements m
       WHERE m.tenant_id = s.tenant_id AND m.source_type = 'sale' AND m.source_id = s.id AND m.movement_type = 'reversal') AS date
     FROM server_billings b JOIN server_documents d ON d.id = b.source_id JOIN sales s ON s.id = b.sale_id
     WHERE b.sale_id = ? AND b.kind = 'customer_po'`,
    [saleId],
  );
  if (!order) return;
  const terms = { date: String(order.date ?? call.today), placeId: String(order.warehouse_id) };
  sendHome(call, soldFrom(call, saleId), { ...terms, reason: String(order.number) });
  keepDelivered(call, String(order.id));
}
