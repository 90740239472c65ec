/*
 * Turns the terms of a sale into a single write to a book. `writeSale` first checks, prices and
 * plans the sale, and gathers the outcome in a `SalePlan`; the sale, its entries and its receipts
 * are then written from the `apply` that it hands to `book.write`. A device comes in through
 * `offlineSale`, which asks for the customer first and runs the same `writeSale` inside
 * `insteadHere`.
 */
import type { LocalBook, OutboxOperation } from '../open-book.ts';
import { OutboxError } from '../outbox-error.ts';
import { exactToNumber } from './exact-amounts.ts';
import { insteadHere } from './instead.ts';
import { writeOfflinePayment } from './payment.ts';
import {
  type Book,
  beginDocument,
  defaultWarehouse,
  devicePosting,
  needPartyHere,
  type Posting,
  refuseOtherThanDay,
  repeatOf,
} from './posting.ts';
import { planProducts, planServices } from './sale-lines.ts';
import { salePayload } from './sale-payload.ts';
import { insertSale, postSaleEntries, type SalePlan } from './sale-posting.ts';
import { checkClaimedTax, priceSale } from './sale-pricing.ts';
import { readReceipt, tenderAccount } from './sale-receipt.ts';
import { cachedReferences, type SaleReferences } from './sale-references.ts';
import { checkReviewedTax } from './sale-tax-rules.ts';
import { isStated, linesOf, type SaleToPost } from './sale-terms.ts';
import { toldAccount } from './usual-account.ts';

/** Sells on this device: the sale, its stock, its journal and the money that came with it, all or nothing. */
export function offlineSale(local: LocalBook, sale: SaleToPost): OutboxOperation {
  const book = devicePosting(local);
  needPartyHere(book, sale.customerId);
  return insteadHere(book, 'sale', sale, sale.customerId, () => writeSale(book, sale));
}

/** Records a sale in any book: a device's, or the server's. */
export function writeSale(
  book: Posting,
  sale: SaleToPost,
  references: SaleReferences = cachedReferences(book),
): OutboxOperation {
  // A sale that states no version passes, as does version 2; any other is refused before a
  // document is begun.
  if (isStated(sale.calculationVersion) && sale.calculationVersion !== 2) {
    throw new OutboxError('BAD_SALE_VERSION', 'Unsupported sale calculation version');
  }
  const { currency, date, id, existing } = beginDocument(book, 'sale', sale, sale.saleDate);
  // A repeat ends here, so the checks below can't refuse a sale that is already in the book. Its
  // payload comes from the terms alone, since there is no plan yet.
  if (existing) return repeatOf(existing, salePayload(sale));

  if (sale.dueDate) refuseOtherThanDay(sale.dueDate);
  const tender = tenderAccount(book, sale, currency);
  // With a customer the plan names no account, and `toldAccount` then gives undefined as well.
  const paidInto = sale.customerId ? undefined : tender;
  if (linesOf(sale).length === 0) throw new OutboxError('NO_ITEMS', 'A sale needs at least one line');
  const warehouseId = warehouseOf(book, sale);
  if (sale.calculationVersion === 2) checkReviewedTax(sale, date, book.identity.tenantId, references);
  const priced = priceSale(sale);
  const receipts = readReceipt(book, sale, { id, currency, totalMinor: priced.totalMinor });
  checkClaimedTax(sale, priced);

  const { items, serviceLines } = sale;
  const products = planProducts(book, items ?? [], priced.lines, warehouseId);
  // The priced lines hold the products first and the services after them. With 2 products, the
  // services take the priced lines from index 2 on and are numbered from 3.
  const services = planServices(book, serviceLines ?? [], priced.lines.slice(products.length), {
    firstLineNo: products.length + 1,
    currency,
    references,
  });
  if (priced.totalMinor === 0 && !references.mayBeFree) {
    throw new OutboxError(
      'TOO_FEW_LINES',
      'This bill comes to 0, so there is nothing to post. Give it a price, or take the goods out of stock.',
    );
  }
  // Added up as bigint, so that no sum is rounded on the way; `exactToNumber` converts only the
  // total. Services alone cost 0.
  const cost = products.reduce((total, line) => total + BigInt(line.costMinor), 0n);
  const plan: SalePlan = {
    ...priced,
    id,
    invoiceNo: book.numberFor('INV', id),
    signed: book.sign(),
    date,
    currency,
    warehouseId,
    terms: sale,
    products,
    services,
    costMinor: exactToNumber(cost, 'A cost of goods sold'),
    paidInto,
    toldAccount: toldAccount(book, paidInto),
  };

  return book.write({
    entityType: 'sale',
    entityId: id,
    operationType: 'CREATE',
    payload: salePayload(sale, plan),
    apply(db) {
      insertSale(book, db, plan);
      postSaleEntries(book, db, plan);
      // Receipts come after the sale because each names its id. The callback runs the payment's
      // `apply` on the same `db`, so the money is written together with the sale.
      for (const source of receipts) {
        const payment = { ...source, direction: 'receipt', partyId: sale.customerId, saleId: id } as const;
        writeOfflinePayment(book, { ...payment, currency, paymentDate: date }, ({ apply }) => apply(db));
      }
    },
  });
}

/** Products leave a warehouse; services alone may do without one. */
function warehouseOf(book: Book, { warehouseId, items }: SaleToPost): string | null {
  if (warehouseId) return warehouseId;
  const main = defaultWarehouse(book);
  if (main) return main;
  // Reached only when neither the sale nor the book names a warehouse. An empty list of items
  // counts like a missing one, and gives null.
  if (items?.length) throw new OutboxError('NO_WAREHOUSE', 'No default warehouse on this device');
  return null;
}
