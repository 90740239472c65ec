/*
 * Posts delivery challans, checks them against the invoice they belong to, and reads them back.
 * postChallan hands dispatch to postEntered as a callback; dispatch checks the request, values the
 * goods, then moves stock, keeps the document and books the cost, in that order. Stock and cost
 * change here for goods that leave without a sale or an order. The kept content is the shared
 * record: settledOf, deliveredOf and deliveriesOf compute from it what has left, and tellChallan
 * shapes it for the reader.
 */
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import { negated, qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { permissionsOf, toldTo } from '../../business/roles.ts';
import { refuse } from '../../http/refusal.ts';
import { postJournalEntry } from '../accounts/journal.ts';
import { checkPeriod } from '../accounts/periods.ts';
import { majorText } from '../amounts.ts';
import { nextNumber } from '../document-numbers.ts';
import { findDocument, type Posted } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { followersOf, keepDocument, type OwnDocument, ownList, readOwn, repeatedOwn } from '../own-documents.ts';
import { readParty } from '../parties.ts';
import { returnedBefore } from '../sales/returnable.ts';
import { type Entered, postEntered, taken } from './late-moves.ts';
import { mainPlace } from './stock.ts';
import { costedLines } from './stock-cost.ts';
import { moveStock, needPlace, readGoods } from './stock-moves.ts';

/**
 * Goods that leave the house: with a sale, which took them out of stock already, for an order, whose invoice will do so, or
 * by themselves, at their cost.
 */
export interface Challan extends Pick<Entered, 'keepsCount' | 'enteredAt'> {
  /**
   * Names the document, its stock moves and its journal entry alike, and is what repeatedOwn looks
   * up to recognise a challan that was sent twice.
   */
  readonly id: string;
  readonly date: string;
  readonly customerId?: string | undefined;
  readonly saleId?: string | undefined;
  /** `isAwaited`: its goods wait for the order's invoice, and nobody counts them any more. */
  readonly order?: { readonly id: string; readonly number: string; readonly isAwaited: boolean } | undefined;
  /**
   * Without it, the goods leave from the main place.
   */
  readonly placeId?: string | undefined;
  /**
   * Must hold more than spaces when there is neither a sale nor an order.
   */
  readonly reason?: string | undefined;
  readonly papers?: ChallanPapers | undefined;
  readonly items: readonly ChallanItem[];
}

/**
 * One product may stand on several lines; needSold adds them up before it compares.
 */
export interface ChallanItem {
  readonly productId: string;
  readonly qty: string | number;
  /** The line of the order that it is for. */
  readonly orderLineId?: string | undefined;
}

/** Who carried the goods, as the paper says it. */
export interface ChallanPapers {
  readonly carrier_name?: string | undefined;
  readonly vehicle_no?: string | undefined;
  readonly driver_name?: string | undefined;
  readonly lr_no?: string | undefined;
  readonly notes?: string | undefined;
  /** The place as an order names it. */
  readonly warehouse?: string | undefined;
}

/**
 * What keepDocument stores of a challan. Later deliveries are measured by it, so a renamed or
 * dropped field changes what counts as delivered.
 */
export interface ChallanContent extends ChallanPapers {
  readonly sale_id: string | null;
  readonly customer_order_id: string | null;
  readonly so_no?: string | undefined;
  /**
   * The place after the fallback to the main one, so it is filled even where the request named
   * none.
   */
  readonly warehouse_id: string;
  readonly reason: string | null;
  readonly items: readonly {
    readonly product_id: string;
    readonly product_name: string;
    readonly order_line_id?: string | undefined;
    readonly qty: string;
    /**
     * "0" for goods of a sale or an order and for products that are not counted, since their line
     * took nothing out of stock here.
     */
    readonly total_cost_minor: string;
  }[];
}

/** Whether a role may write a challan. Without a sale it takes goods out of stock, which is for those who may adjust it. */
export const mayDispatch = (role: string, saleId: string | undefined): boolean =>
  saleId !== undefined || permissionsOf(role).includes('inventory.adjust');

/** Posts a challan. The stock may have been counted since the goods left, or they wait here for an approval: only people know. */
export function postChallan(call: LedgerCall, challan: Challan): Posted {
  const { id, date: day, saleId, order, placeId, keepsCount, enteredAt, items } = challan;
  // True without a sale, unless there is an order with isAwaited false. An awaited order thus
  // reports its goods to postEntered as moves, although dispatch leaves the stock as it is for any
  // order.
  const isGone = saleId === undefined && order?.isAwaited !== false;
  const moves = isGone ? taken(call, placeId, items) : [];
  return postEntered(call, { id, day, moves, keepsCount, enteredAt }, () => dispatch(call, challan));
}

function dispatch(call: LedgerCall, challan: Challan): Posted {
  const { id, date, customerId, saleId, order, placeId = mainPlace(call), reason, papers = {}, items } = challan;
  // Scaled quantities, so that 2 and "2" count as the same request when it is repeated. They
  // become strings because JSON has no bigint.
  const goods = items.map(({ productId, qty }) => [productId, String(qtyToScaled(qty))]);
  const asked = { date, customerId: customerId ?? null, saleId: saleId ?? null, goods };
  // Comes before the other checks: a repeat still gets its answer when the period has been closed
  // or the sale voided since, and draws no second number.
  if (repeatedOwn(call, 'delivery_challan', id, asked)) return { id, replayed: true };
  checkPeriod(call, date);
  needPlace(call, placeId);
  if (customerId) readParty(call, customerId, 'customer');
  const sale = saleId === undefined ? undefined : findDocument(call, 'sale', saleId);
  // A sale that is missing and one that is no longer posted get the same refusal. Past this line,
  // sale is undefined only where no saleId was given.
  if (saleId !== undefined && sale?.status !== 'posted') refuse(404, 'SALE_NOT_FOUND', 'There is no such sale.');
  if (sale) needSold(call, String(sale.id), items);
  // An order counts as invoiced before its invoice exists, because that invoice will take the
  // goods out of stock. Taking them here as well would count them twice.
  const isInvoiced = sale !== undefined || order !== undefined;
  if (!isInvoiced && !reason?.trim()) refuse(422, 'REASON_REQUIRED', 'Say why the goods leave without an invoice.');

  const take = costedLines(call);
  const lines = items.map(({ productId, qty, orderLineId }) => {
    const { name, isCounted } = readGoods(call, productId);
    const scaled = qtyToScaled(qty);
    // Stands before the goods are valued, and the whole loop runs before a number is drawn, so a
    // bad line leaves no gap in the numbers.
    if (scaled <= 0n) refuse(422, 'BAD_QTY', 'Enter a quantity above zero.');
    const leaves = !isInvoiced && isCounted;
    const shelf = { productId, placeId };
    // Within this callback the name hides the imported function taken, which postChallan uses.
    const taken = leaves ? take(shelf, scaled) : { unitCostMinor: null, valueMinor: 0 };
    // Two quantities travel on: scaled stays positive for the paper, qty has the sign for the
    // stock and is 0n where nothing leaves. A valueMinor of -450 becomes a cost of 450.
    return {
      ...shelf,
      orderLineId,
      name,
      scaled,
      qty: leaves ? -scaled : 0n,
      ...taken,
      cost: negated(taken.valueMinor),
    };
  });
  const cost = lines.reduce((total, line) => total + line.cost, 0);
  const number = nextNumber(call, 'DC');
  moveStock(call, { type: 'delivery_challan', id, date, movementType: 'dispatch' }, lines);
  // The document hangs on the sale if there is one, otherwise on the order; followersOf finds it
  // again by that id. With a sale, its customer holds, whatever customerId the request gave.
  keepDocument<ChallanContent>(call, {
    id,
    kind: 'delivery_challan',
    number,
    date,
    partyId: sale ? (sale.customer_id as string | null) : (customerId ?? null),
    sourceId: saleId ?? order?.id,
    totalMinor: cost,
    asked,
    content: {
      ...papers,
      sale_id: saleId ?? null,
      customer_order_id: order?.id ?? null,
      so_no: order?.number,
      warehouse_id: placeId,
      reason: reason?.trim() || null,
      items: lines.map((line) => ({
        product_id: line.productId,
        product_name: line.name,
        order_line_id: line.orderLineId,
        qty: quantityText(line.scaled),
        total_cost_minor: String(line.cost),
      })),
    },
  });
  // Challans of sales and orders have cost 0 and get no entry. A cost of 450 is debited to cost of
  // goods sold and credited to inventory, so the entry balances by itself.
  if (cost > 0) {
    postJournalEntry(call, {
      date,
      reference: number,
      memo: reason,
      source: { type: 'delivery_challan', id },
      lines: [
        { account: AccountCode.CostOfGoodsSold, debit: cost },
        { account: AccountCode.Inventory, credit: cost },
      ],
    });
  }
  return { id, replayed: false };
}

/** Refuses to deliver more of an invoice's goods than it has sold, over all its challans. */
function needSold(call: LedgerCall, saleId: string, items: readonly ChallanItem[]): void {
  const settled = settledOf(call, saleId);
  for (const { productId } of items) {
    const sold = soldOf(call, saleId).get(productId);
    // Adds up the lines of the same product. With 5 left, lines of 3 and 4 would each pass alone,
    // but their 7 together are refused.
    const wanted = sum(items.filter((item) => item.productId === productId).map(({ qty }) => qtyToScaled(qty)));
    if (sold === undefined) refuse(422, 'NOT_ON_DOCUMENT', 'One of these products is not on this invoice.');
    const gone = settled.get(productId) ?? 0n;
    // Earlier releases let the same goods leave twice.
    const left = sold > gone ? sold - gone : 0n;
    // Sold 10 and settled 7 leave 3: a challan for 3 passes, one for 4 is refused. Zero or
    // negative quantities are not caught here but by the line check in dispatch.
    if (wanted > left) {
      const { name } = readGoods(call, productId);
      refuse(409, 'DELIVERY_EXCEEDS_SALE', [
        'Of {name} no more than {count} is left to deliver.',
        { name, count: quantityText(left) },
      ]);
    }
  }
}

/**
 * Groups by product, as an invoice may list one on several lines. A product that isn't on the sale
 * has no entry, which needSold tells apart from a quantity of zero.
 */
function soldOf({ book }: Pick<LedgerCall, 'book'>, saleId: string): ReadonlyMap<string, bigint> {
  const rows = book.all('SELECT product_id, SUM(qty_scaled) AS qty FROM sale_items WHERE sale_id = ? GROUP BY 1', [
    saleId,
  ]);
  return new Map(rows.map(({ product_id, qty }) => [String(product_id), BigInt(Number(qty))]));
}

/**
 * How much of a sale's goods needs no delivery any more, because it has left or was returned. What an order's invoice bills has
 * left with the order.
 */
export function settledOf(call: Pick<LedgerCall, 'book'>, saleId: string): ReadonlyMap<string, bigint> {
  const order = call.book.get("SELECT 1 FROM server_billings WHERE sale_id = ? AND kind = 'customer_po'", [saleId]);
  // Everything sold counts as settled, so nothing is left and needSold refuses a separate challan
  // for such an invoice.
  if (order) return soldOf(call, saleId);
  const settled = returnedBefore(call, saleId);
  const delivered = new Map<string, bigint>();
  for (const { status, content } of followersOf<ChallanContent>(call, 'delivery_challan', saleId)) {
    // A voided challan adds nothing, which makes its goods deliverable again.
    for (const { product_id: id, qty } of status === 'void' ? [] : content.items) {
      delivered.set(id, (delivered.get(id) ?? 0n) + qtyToScaled(qty));
    }
  }
  // Takes the larger of the two, not their sum, because returned goods may be the same ones that
  // were delivered. Delivered 6 and returned 2 settle 6; delivered 2 and returned 5 settle 5.
  for (const [id, qty] of delivered) if (qty > (settled.get(id) ?? 0n)) settled.set(id, qty);
  return settled;
}

/**
 * Each challan passes through withoutCosts for the role of the caller before it is listed. The
 * search reaches into the kept content by its field names, so these must match ChallanContent.
 */
export const CHALLANS = ownList(
  'delivery_challan',
  (call) => (challan: OwnDocument<ChallanContent>) => withoutCosts(call.role, tellChallan(call, challan)),
  {
    search: [
      'r.number',
      'p.display_name',
      "r.content ->> 'so_no'",
      "r.content ->> 'vehicle_no'",
      "r.content ->> 'carrier_name'",
    ],
  },
);

/** What left for an order, by its lines. */
export function deliveredOf(call: Pick<LedgerCall, 'book'>, orderId: string): ReadonlyMap<string, bigint> {
  const delivered = new Map<string, bigint>();
  for (const { status, content } of followersOf<ChallanContent>(call, 'delivery_challan', orderId)) {
    for (const { order_line_id: line, qty } of status === 'void' ? [] : content.items) {
      // Counts by order line, not by product, so two lines of the same product stay apart. Items
      // that name no line are left out.
      if (line) delivered.set(line, (delivered.get(line) ?? 0n) + qtyToScaled(qty));
    }
  }
  return delivered;
}

/** What left for an order up to a day, one by one, each with the place that it has left from; what left first comes first. */
export const deliveriesOf = (call: Pick<LedgerCall, 'book'>, orderId: string, until: string) =>
  followersOf<ChallanContent>(call, 'delivery_challan', orderId)
    .reverse()
    .flatMap(({ status, date, content }) =>
      (status === 'void' || date > until ? [] : content.items).map(
        ({ order_line_id: lineId = '', product_id: productId, qty }) => ({
          lineId,
          productId,
          placeId: content.warehouse_id,
          qty: qtyToScaled(qty),
        }),
      ),
    );

/**
 * Voided challans stay in this list and show their status, while deliveredOf and deliveriesOf skip
 * their goods.
 */
export const challansOf = (call: LedgerCall, orderId: string) =>
  followersOf<ChallanContent>(call, 'delivery_challan', orderId).map(({ id, number, date, status, content }) => ({
    id,
    challan_no: number,
    dispatch_date: date,
    vehicle_no: content.vehicle_no ?? null,
    carrier_name: content.carrier_name ?? null,
    status,
  }));

/**
 * The answer has not been through withoutCosts, so a caller that passes it on to a role has to do
 * that first.
 */
export const readChallan = (call: LedgerCall, id: string) =>
  tellChallan(call, readOwn<ChallanContent>(call, 'delivery_challan', id));

/** A challan as the role may read it. */
export const withoutCosts = (role: string, challan: ReturnType<typeof tellChallan>) =>
  toldTo(role, { ...challan, items: challan.items.map((item) => toldTo(role, item)) });

function tellChallan(call: LedgerCall, challan: OwnDocument<ChallanContent>) {
  const { id, number, date, partyId, status, totalMinor, content } = challan;
  // Name, address and phone are read from the party at the time of reading, whereas product names
  // are those kept at posting. Without a party they are null.
  const party = partyId ? readParty(call, partyId) : undefined;
  const { items, ...papers } = content;
  // The kept papers are spread first, so that the document's own fields win over any of the same
  // name. The total cost is given in major units, but the items keep total_cost_minor.
  return {
    ...papers,
    id,
    challan_no: number,
    dispatch_date: date,
    status,
    currency: call.tenant.currency,
    cost: majorText(call, totalMinor),
    customer_id: partyId,
    customer_name: party?.display_name ?? null,
    customer_address: party?.address ?? null,
    customer_phone: party?.phone ?? null,
    item_count: items.length,
    total_qty: quantityText(sum(items.map(({ qty }) => qtyToScaled(qty)))),
    items: items.map(({ qty, ...item }) => ({ ...item, qty, qty_dispatched: qty })),
  };
}
