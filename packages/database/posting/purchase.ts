/*
 * Takes a purchase from its stated terms to posted rows and an outbox operation. `offlinePurchase`
 * prepares the device's book and checks the supplier, then `writePurchase` settles the defaults,
 * prices the lines and gathers everything in one plan. The payload and the database rows are both
 * made from that plan. The checks on the terms come before `book.write`, so terms refused there
 * write no purchase rows.
 */
import { isTaxCode } from '../../accounting-core/offline-sales-context.ts';
import { uuidv7 } from '../../shared/uuid.ts';
import type { LocalBook, OutboxOperation } from '../open-book.ts';
import { OutboxError } from '../outbox-error.ts';
import { insteadHere } from './instead.ts';
import { beginDocument, defaultWarehouse, devicePosting, needPartyHere, type Posting, repeatOf } from './posting.ts';
import { purchasePayload } from './purchase-payload.ts';
import { insertPurchase, type PurchasePlan, postPurchaseEntry } from './purchase-posting.ts';
import { pricePurchase } from './purchase-pricing.ts';
import { cachedPurchaseTaxRule, type FindPurchaseTaxRule } from './purchase-tax-rules.ts';
import type { PurchaseToPost } from './purchase-terms.ts';
import { isStated } from './sale-terms.ts';

/** Takes in goods on this device: the supplier's bill, the stock and its cost, and the journal, all or nothing. */
export function offlinePurchase(local: LocalBook, purchase: PurchaseToPost): OutboxOperation {
  const book = devicePosting(local);
  needPartyHere(book, purchase.supplierId);
  return insteadHere(book, 'purchase', purchase, purchase.supplierId, () => writePurchase(book, purchase));
}

/** Records a purchase in any book: a device's, or the server's, which hands in the tax rules that are its own. */
export function writePurchase(
  book: Posting,
  purchase: PurchaseToPost,
  findTaxRule: FindPurchaseTaxRule = (code, date) => cachedPurchaseTaxRule(book, code, date),
): OutboxOperation {
  const { currency, date, id, existing } = beginDocument(book, 'purchase', purchase, purchase.purchaseDate);
  // A repeat has to be answered before the checks and the pricing below: it then takes no new bill
  // number and isn't priced again under tax rules that may have changed since.
  if (existing) return repeatOf(existing, purchasePayload(purchase));

  const { items, taxCode } = purchase;
  if (!items.length) throw new OutboxError('NO_ITEMS', 'A purchase needs at least one line');
  // Pricing checks only the codes that it uses. Where each line names its own, a malformed code on
  // the document would otherwise pass unnoticed.
  if (isStated(taxCode) && !isTaxCode(taxCode)) {
    throw new OutboxError('BAD_TAX_CODE', 'A tax code is letters, digits, "_" or "-"');
  }
  const warehouseId = purchase.warehouseId || defaultWarehouse(book);
  if (!warehouseId) throw new OutboxError('NO_WAREHOUSE', 'No default warehouse on this device');
  // All rules are looked up for the one date that `beginDocument` settled, not for the day of
  // posting.
  const priced = pricePurchase(purchase, (code) => findTaxRule(code, date));
  // Only the total counts, so a free line beside a priced one is accepted.
  if (priced.totalMinor === 0) {
    throw new OutboxError(
      'TOO_FEW_LINES',
      'This purchase comes to 0, so there is nothing to post. Give it a price, or bring the goods in by a stock count.',
    );
  }
  // Ids are settled here, once, so that the payload and the stored rows name the same lines. A
  // line keeps the id it came with.
  const plan: PurchasePlan = {
    ...priced,
    id,
    billNo: book.numberFor('BILL', id),
    signed: book.sign(),
    date,
    currency,
    supplierId: purchase.supplierId || null,
    warehouseId,
    lines: priced.lines.map((line) => ({ ...line, id: line.item.id || uuidv7() })),
  };

  return book.write({
    entityType: 'purchase',
    entityId: id,
    operationType: 'CREATE',
    payload: purchasePayload(purchase, plan),
    // Both steps use the `db` handed in here, so that the journal entry belongs to the same write
    // as the bill and the stock.
    apply(db) {
      insertPurchase(book, db, plan);
      postPurchaseEntry(book, db, plan);
    },
  });
}
