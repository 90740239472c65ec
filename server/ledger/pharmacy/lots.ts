/*
 * Takes medicine lots in, lists them, sets the status of a batch and writes stock off. Receipts,
 * batch events and write-offs go through `keepRecord`, which stores the record first and then runs
 * `work`, so the same request sent again posts nothing more. A lot, its receipt and the bill or
 * adjustment behind it share one id, which leads from any of them to the others. Nothing here sets
 * a lot's `qty_scaled`; the code only posts stock and reads the quantity back. Dates are compared
 * as text, so they must be written year first, with leading zeros.
 */
import { insert } from '../../../packages/database/insert.ts';
import { exactToNumber, qtyToScaled } from '../../../packages/database/posting/exact-amounts.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { Lot } from '../../../public/modules/pharmacy/lot-rows.ts';
import type { ReadAs } from '../../../public/services/answers/answer-reading.ts';
import { listOf } from '../../http/list.ts';
import { refuse } from '../../http/refusal.ts';
import type { Call } from '../../http/route.ts';
import { needOpeningRight, postOpeningStock } from '../accounts/openings.ts';
import { confirmDate } from '../accounts/periods.ts';
import { minorOf, moneyWriter, priceOf } from '../amounts.ts';
import { findDocument } from '../documents.ts';
import type { LedgerCall } from '../feed.ts';
import { readParty } from '../parties.ts';
import { fulfilByLot } from '../purchases/purchase-orders.ts';
import { postPurchaseBill, readPurchase } from '../purchases/purchases.ts';
import { tell } from '../record.ts';
import { postStockAdjustment } from '../stock/stock-adjustments.ts';
import { costOfNext } from '../stock/stock-cost.ts';
import { needPlace, worthOf } from '../stock/stock-moves.ts';
import { sameBatch } from './lot-moves.ts';
import { readMedicine } from './medicines.ts';
import { keepRecord } from './records.ts';
import { needCountryReview, needDispenser } from './reviews.ts';

const LOT = {
  columns: 'r.*, p.name, w.name AS warehouse_name',
  join: 'JOIN products p ON p.id = r.product_id JOIN warehouses w ON w.id = r.place_id',
  search: ['p.name', 'r.batch_no'],
};
const tellLot = (row: SqlRow): ReadAs<Lot> =>
  tell(row, 'id medicine_id name batch_no warehouse_name quantity status expires_on');

/** Every lot, those that are gone at the end. */
export const LOTS = listOf(
  'server_medicine_lots',
  { ...LOT, order: 'r.qty_scaled = 0, p.name COLLATE NOCASE, r.expires_on, r.rowid' },
  () => (row) => tellLot(quantified(row)),
);

/** What is there, with what expires first at the beginning. */
export const EXPIRY = listOf(
  'server_medicine_lots',
  { ...LOT, where: 'r.qty_scaled > 0', order: 'r.expires_on, r.rowid' },
  () => (row) => tellLot(quantified(row)),
);

/**
 * `tellLot` tells a `quantity`, while the table has only `qty_scaled`. The scaled column is
 * offered under the matching name, as `readLot` does with `qty_delta_scaled` for `qty_delta`.
 */
const quantified = (row: SqlRow): SqlRow => ({ ...row, quantity_scaled: row.qty_scaled ?? null });

/**
 * Goes through `LOTS` and not `EXPIRY`, so a lot that is used up is still found, and the row has
 * the joined product and warehouse names.
 */
const findLot = (call: LedgerCall, id: string): SqlRow =>
  LOTS.find(call, id) ?? refuse(404, 'LOT_NOT_FOUND', 'There is no such medicine lot.');

/** A lot with all that ever came to it and left it. */
export function readLot(call: LedgerCall, id: string) {
  // The number of a move's source is the first non-empty journal reference of this tenant, or else
  // the document's own number. The plus in `+e.rowid` keeps SQLite from walking the journal in
  // rowid order to satisfy the sort, so that it looks for the source first.
  const moves = call.book.all(
    `SELECT m.*, m.qty_scaled AS qty_delta_scaled, COALESCE((SELECT reference FROM journal_entries e
       WHERE e.tenant_id = ? AND e.source_id = m.source_id AND e.reference <> '' ORDER BY +e.rowid LIMIT 1),
       (SELECT number FROM server_documents d WHERE d.id = m.source_id)) AS source_no
     FROM server_lot_moves m WHERE m.lot_id = ? ORDER BY m.id`,
    [call.tenant.id, id],
  );
  const lot = findLot(call, id);
  // The bill that brought the lot has its id. What a customer brought back goes with the others of its batch; bonus units and
  // what was there before the books began don't: no supplier was paid for them.
  const isReceived = call.book.get("SELECT 1 FROM server_pharmacy_records WHERE kind = 'receipts' AND id = ?", [id]);
  // A purchase that is missing or no longer posted doesn't count, so `purchase_id` is null when no
  // candidate has a posted bill.
  const isBought = (one: string) => findDocument(call, 'purchase', one)?.status === 'posted';
  return {
    ...tellLot(quantified(lot)),
    product_id: lot.product_id,
    warehouse_id: lot.place_id,
    purchase_id: (isReceived ? [id] : sameBatch(call, id)).find(isBought) ?? null,
    history: moves.map((move) => ({
      ...tell(move, 'source_type qty_delta movement_date source_id source_no'),
      id: String(move.id),
      // Goods that went on to another place correct nothing.
      corrects_id: move.follows_id === null || move.source_type === 'stock_transfer' ? null : String(move.follows_id),
    })),
  };
}

export interface Receipt {
  /**
   * Becomes the id of the record, of the lot and of whatever is posted for it.
   */
  readonly id: string;
  readonly medicine_id: string;
  /** The supplier's id, or `OPENING`. */
  readonly supplier_id: string;
  readonly warehouse_id: string;
  readonly movement_date: string;
  readonly batch_no: string;
  readonly expires_on: string;
  readonly quantity: string;
  readonly unit_cost: string;
  readonly tax_code: string;
  readonly tax_amount: string;
  /**
   * What the person expects to pay in all. The receipt is refused if the books come to another
   * sum.
   */
  readonly expected_total: string;
}

/** Stands for a supplier where the lot was there before these books began: nobody is owed for it by this receipt. */
export const OPENING = 'opening';

/** Takes one lot in, with the supplier's bill for it under the same id. */
export const receiveLot = (call: Call, receipt: Receipt) =>
  keepRecord(call, 'receipts', receipt, {
    content: { terms: receipt },
    work() {
      const { id, movement_date: day, batch_no, expires_on, warehouse_id: place_id, tax_code: taxCode } = receipt;
      const medicine = readMedicine(call, receipt.medicine_id);
      const { productId } = medicine;
      confirmDate(call, day);
      needCountryReview(call, day);
      if (!medicine.isRegisteredOn(day)) {
        refuse(409, 'MEDICINE_NOT_REGISTERED', [
          'The registration of {name} doesn’t cover this day.',
          { name: medicine.name },
        ]);
      }
      // The expiry day must be later than the day of receipt: a lot that expires on 2027-03-01 can
      // be received on 2027-02-28, but not on 2027-03-01.
      if (expires_on <= day) refuse(422, 'LOT_EXPIRED', 'This lot has expired on the day on which it is received.');
      const isOpening = receipt.supplier_id === OPENING;
      if (!isOpening) readParty(call, receipt.supplier_id, 'supplier');
      needPlace(call, place_id);
      // A batch that was quarantined or recalled earlier passes its status on to this new lot, so
      // it doesn't arrive as available.
      const status = batchStatus(call, medicine.id, batch_no);
      // The lot goes in before any stock is posted and without a quantity, so it starts at the
      // table's default of 0.
      insert(call.book, 'server_medicine_lots', {
        id,
        medicine_id: medicine.id,
        product_id: productId,
        place_id,
        batch_no,
        expires_on,
        status,
      });

      const [unitCostMinor, taxMinor] = [priceOf(call, receipt.unit_cost), priceOf(call, receipt.tax_amount)];
      const expected = minorOf(call, receipt.expected_total);
      const worth = worthOf(unitCostMinor, qtyToScaled(receipt.quantity));
      if (isOpening) {
        needOpeningRight(call);
        // Opening stock has no bill and no tax added, so quantity times unit cost must be the
        // expected total itself.
        if (worth !== expected) refuseTotal(moneyWriter(call)(worth));
        const items = [{ productId, qty: receipt.quantity, unitCostMinor }];
        postOpeningStock(call, id, { date: day, placeId: place_id, isMore: true, items });
        return;
      }
      // Both must be zero. A unit cost of nothing with a total above zero goes on to the bill.
      if (unitCostMinor === 0 && expected === 0) {
        // Bonus units: no bill is posted for them, and they bring their own cost of nothing.
        postStockAdjustment(call, {
          id,
          date: day,
          reason: `Bonus · ${batch_no}`,
          placeId: place_id,
          items: [{ productId, delta: receipt.quantity, isFree: true }],
        });
        return;
      }
      // The supplier's price holds its tax where nothing is added to it.
      const isInclusive = taxMinor > 0 && worth === expected;
      // With 10 units at 100 and a tax of 150, the goods are worth 1000. An expected total of 1000
      // means that the price includes the tax; with 1150 the mode is exclusive and the tax comes
      // on top.
      postPurchaseBill(call, {
        id,
        purchaseDate: day,
        warehouseId: place_id,
        supplierId: receipt.supplier_id,
        taxCode,
        taxMinor,
        priceMode: isInclusive ? 'inclusive' : 'exclusive',
        discountMinor: 0,
        items: [{ productId, qty: receipt.quantity, unitCostMinor }],
        services: [],
        papers: { notes: batch_no },
      });
      fulfilByLot(call, { id, date: day, supplierId: receipt.supplier_id, productId, qty: receipt.quantity });
      const { total } = readPurchase(call, id);
      // The total is known only once the bill is posted, so this check comes last. It catches a
      // total that fits neither way of counting the tax.
      if (minorOf(call, String(total)) !== expected) refuseTotal(String(total));
    },
  });

const refuseTotal = (total: string): never =>
  refuse(409, 'AMOUNT_CHANGED', ['The purchase comes to {total}. Review it again.', { total }]);

export interface BatchEvent {
  readonly id: string;
  readonly medicine_id: string;
  readonly batch_no: string;
  readonly status: 'quarantined' | 'recalled' | 'released';
  readonly reason: string;
}

/**
 * The event says what was done, the lot says what holds now: a released batch is `available`
 * again.
 */
const STATUS = { quarantined: 'quarantined', recalled: 'recalled', released: 'available' } as const;

/** What the last review of a manufacturer's batch says of it, whenever and wherever it came. */
function batchStatus({ book }: LedgerCall, medicineId: string, batch: string) {
  // The last event recorded wins, by rowid and not by any date in it. The collation is spelled out
  // because a value taken from JSON doesn't inherit the one that `batch_no` has in the lots table;
  // `ab12` and `AB12` are one batch.
  const event = book.get(
    `SELECT content ->> 'status' AS status FROM server_pharmacy_records
     WHERE kind = 'batch_events' AND content ->> 'medicine_id' = ? AND content ->> 'batch_no' = ? COLLATE NOCASE
     ORDER BY rowid DESC LIMIT 1`,
    [medicineId, batch],
  );
  return event ? STATUS[event.status as BatchEvent['status']] : 'available';
}

/** Stops the sale of a manufacturer's batch, or lets it go on. A recall is for good. */
export function reviewBatch(call: Call, event: BatchEvent) {
  const { medicine_id, batch_no, status } = event;
  // Has to be read before `keepRecord`, which inserts the new event ahead of `work`. Read inside
  // `work`, a release sent after a recall would find itself as the last event and see `available`.
  const isRecalled = batchStatus(call, medicine_id, batch_no) === 'recalled';
  return keepRecord(call, 'batch_events', event, {
    work() {
      const { name } = readMedicine(call, medicine_id);
      if (isRecalled && status !== 'recalled') {
        refuse(409, 'BATCH_RECALLED', ['The batch {batch} was recalled, and stays so.', { batch: batch_no }]);
      }
      // Only a release needs a current dispenser's review. Quarantine and recall are open without
      // one, so a sale can be stopped at once.
      if (status === 'released') needDispenser(call, call.today);
      const lots = call.book.all('SELECT id FROM server_medicine_lots WHERE medicine_id = ? AND batch_no = ?', [
        medicine_id,
        batch_no,
      ]);
      if (lots.length === 0) {
        refuse(404, 'BATCH_NOT_FOUND', ['There is no batch {batch} of {name}.', { batch: batch_no, name }]);
      }
      // Changes the batch's lots in every warehouse, used up or not. Lots received later get their
      // status from `batchStatus`.
      call.book.run('UPDATE server_medicine_lots SET status = ? WHERE medicine_id = ? AND batch_no = ?', [
        STATUS[status],
        medicine_id,
        batch_no,
      ]);
    },
  });
}

export interface WriteOffTerms {
  readonly lot_id: string;
  readonly movement_date: string;
  readonly quantity: string;
}

/** What a part of a lot would be written off at: its cost in the books. */
export function quoteWriteOff(call: Call, terms: WriteOffTerms) {
  return { ...terms, cost_minor: String(costOfLot(call, terms).cost), currency: call.tenant.currency };
}

/**
 * Serves both the quote and the write-off, so both apply the same checks and reckon the cost
 * alike.
 */
function costOfLot(call: Call, { lot_id, movement_date, quantity }: WriteOffTerms) {
  const lot = findLot(call, lot_id);
  const qty = qtyToScaled(quantity);
  if (qty <= 0n) refuse(422, 'BAD_QTY', 'Enter a quantity above zero.');
  if (qty > BigInt(Number(lot.qty_scaled))) {
    refuse(409, 'INSUFFICIENT_STOCK', 'There is not as much left of this lot.');
  }
  // Only moves into the lot have a quantity above zero, so the earliest of them is its arrival. A
  // write-off on that same day is allowed.
  const first = 'SELECT MIN(movement_date) AS day FROM server_lot_moves WHERE lot_id = ? AND qty_scaled > 0';
  const arrival = String(call.book.get(first, [lot_id])?.day);
  if (movement_date < arrival) refuse(422, 'BAD_EVENT_DATE', ['This lot only arrived on {date}.', { date: arrival }]);
  const shelf = { productId: String(lot.product_id), placeId: String(lot.place_id) };
  // The cost is asked for by product and place, not by lot. Moves of other lots on the same shelf
  // can therefore change it between quote and write-off.
  return { shelf, qty, cost: costOfNext(call, shelf, qty) };
}

interface WriteOff extends WriteOffTerms {
  readonly id: string;
  readonly expected_cost: string;
  readonly reason: string;
}

/** Writes a part of a lot off, at the cost that the person saw. */
export function writeOff(call: Call, body: WriteOff) {
  const { id, lot_id, movement_date, quantity, reason } = body;
  const expected = priceOf(call, body.expected_cost);
  return keepRecord(call, 'writeoffs', body, {
    content: { lot_id, movement_date, reason, qty_delta: `-${quantity}`, expected_cost_minor: String(expected) },
    work() {
      confirmDate(call, movement_date);
      const { shelf, cost } = costOfLot(call, body);
      // The cost is reckoned afresh here. If 1200 was quoted and the shelf now gives 1150, nothing
      // is adjusted and the person needs a new quote.
      if (exactToNumber(cost, 'A cost') !== expected) {
        refuse(409, 'AMOUNT_CHANGED', 'The cost of this stock has changed. Get a new quote.');
      }
      const { productId, placeId } = shelf;
      // The adjustment names product and place but no lot. Which lot it concerns stands in the
      // record under the same id, stored before this runs.
      postStockAdjustment(call, {
        id,
        date: movement_date,
        reason,
        placeId,
        items: [{ productId, delta: `-${quantity}` }],
      });
    },
  });
}
