/*
 * Turns the stated lines of a sale and their calculated prices into lines that are ready to be
 * written. Stated and priced lines are matched by position, so both lists must be in the same
 * order. Products and services share the step that adds id, line number and quantity; products
 * then get a cost from the stock's cost layer or the product row, and services get a revenue
 * account. The first line that fails a check throws, so a caller never receives a partial plan.
 */
import { divRoundHalfAwayFromZero, QTY_SCALE } from '../../accounting-core/calculators/exact-units.ts';
import { AccountCode } from '../../accounting-core/chart.ts';
import { isTaxCode } from '../../accounting-core/offline-sales-context.ts';
import { uuidv7 } from '../../shared/uuid.ts';
import { OutboxError } from '../outbox-error.ts';
import type { SqlRow } from '../sqlite-like.ts';
import { readAccount } from './accounts.ts';
import { exactMinorInput, exactMoneyTimesQty, exactToNumber, scaledToQty } from './exact-amounts.ts';
import { accountByCode, type Book, type Posting } from './posting.ts';
import type { PricedLine } from './sale-pricing.ts';
import type { SaleReferences } from './sale-references.ts';
import { isStated, type ProductLine, type ServiceLine } from './sale-terms.ts';
import { localStockOnHandScaled } from './stock-on-hand.ts';

/** A line as it is posted. */
interface PlannedLine extends PricedLine {
  id: string;
  lineNo: number;
  /**
   * `qtyScaled` as a plain number, still in scaled units; the `qty_scaled` column is filled from
   * it.
   */
  qty: number;
}

export interface PlannedProduct extends PlannedLine {
  terms: ProductLine;
  tracksStock: boolean;
  /**
   * Zero, like `costMinor`, for a product whose stock isn't tracked.
   */
  unitCostMinor: number;
  costMinor: number;
}

export interface PlannedService extends PlannedLine {
  terms: ServiceLine;
  description: string | null;
  revenueAccountId: string;
}

const MAX_DESCRIPTION = 500;

/** Checks the products of a sale: that each is there, in stock where it must be, and taxed as it says. */
export function planProducts(
  book: Book & Pick<Posting, 'costOfNext'>,
  lines: readonly ProductLine[],
  priced: readonly PricedLine[],
  warehouseId: string | null,
): PlannedProduct[] {
  // Running quantity per product, because one product may stand on several lines. With 5 on hand
  // and lines of 3 and 4, the first asks for 3 and passes, the second asks for 7 and is refused,
  // though 4 alone would have passed.
  const taken = new Map<string, bigint>();
  return lines.map((terms, at) => {
    const line = planLine(terms, priced[at], at + 1);
    const product = readProduct(book, terms.productId);
    const tracksStock = product.track_stock === 1;
    const wanted = (taken.get(terms.productId) ?? 0n) + line.qtyScaled;
    taken.set(terms.productId, wanted);
    if (tracksStock && product.negative_stock === 'deny') refuseOverselling(book, product, wanted, warehouseId);

    const cost = costOf(book, product, { wanted, line, warehouseId });
    // The comparison is strict, so a claim that isn't a number is refused as well.
    if (isStated(terms.taxMinor) && terms.taxMinor !== line.taxMinor) {
      throw new OutboxError(
        'TAX_MISMATCH',
        `Line ${line.lineNo}: claimed tax ${terms.taxMinor} does not match canonical tax ${line.taxMinor}`,
      );
    }
    if (isStated(terms.taxCode) && !isTaxCode(terms.taxCode)) {
      throw new OutboxError('BAD_TAX_CODE', `Line ${line.lineNo}: tax code "${terms.taxCode}" is not a valid code`);
    }
    return { ...line, terms, tracksStock, ...cost };
  });
}

/** Checks the services of a sale and finds the account that each one's revenue goes to. */
export function planServices(
  book: Book,
  lines: readonly ServiceLine[],
  priced: readonly PricedLine[],
  { firstLineNo, currency, references }: { firstLineNo: number; currency: string; references: SaleReferences },
): PlannedService[] {
  const db = book.raw();
  const { tenantId } = book.identity;
  return lines.map((terms, at) => {
    const line = planLine(terms, priced[at], firstLineNo + at);
    const service = references.service(terms.serviceId);
    // The flag is accepted as a boolean or as 1; any other value counts as inactive.
    if (!service || (service.active !== true && service.active !== 1) || service.currency !== currency) {
      throw new OutboxError(
        'OFFLINE_SERVICE_DATA_UNAVAILABLE',
        'Synchronize this active service, its price and currency before selling offline',
      );
    }
    // The line's own account wins, then the service's, then general sales revenue. An empty id
    // falls through like a missing one.
    const revenueAccountId =
      terms.revenueAccountId || service.revenue_account_id || accountByCode(db, tenantId, AccountCode.SalesRevenue);
    // The check covers whichever account was chosen, the fallback included.
    const account = readAccount(db, tenantId, { id: revenueAccountId });
    if (!account?.isActive || account.type !== 'income' || account.currency !== currency) {
      throw new OutboxError(
        'OFFLINE_SERVICE_REVENUE_UNAVAILABLE',
        'Synchronize the active service Income account and its currency',
      );
    }
    const { description = null } = terms;
    if (description !== null && (typeof description !== 'string' || description.length > MAX_DESCRIPTION)) {
      throw new OutboxError(
        'BAD_SERVICE_DESCRIPTION',
        `Service description must contain at most ${MAX_DESCRIPTION} characters`,
      );
    }
    if (isStated(terms.taxMinor) && exactMinorInput(terms.taxMinor, 'A service tax') !== line.taxMinor) {
      throw new OutboxError('TAX_MISMATCH', 'Service tax differs from the canonical calculation');
    }
    // Only a missing description gives way to the service's name; an empty text that was stated is
    // kept.
    return { ...line, terms, revenueAccountId, description: description ?? service.name ?? null };
  });
}

function planLine({ id }: ProductLine | ServiceLine, priced: PricedLine | undefined, lineNo: number): PlannedLine {
  if (!priced) throw new Error(`Line ${lineNo} has no price`);
  // A stated id is kept, so the line has the same identity in the books and in what is sent; an
  // empty one is replaced.
  return { ...priced, id: id || uuidv7(), lineNo, qty: exactToNumber(priced.qtyScaled, `Line ${lineNo} quantity`) };
}

function readProduct(book: Book, productId: string): SqlRow {
  // The left join keeps a product that has no cached cost yet; its `cached_unit_cost` is then
  // null.
  const product = book.raw().get(
    `SELECT p.id, p.name, p.track_stock, p.negative_stock, p.cost_price_minor, c.cached_unit_cost
     FROM products p LEFT JOIN product_cost_cache c ON c.product_id = p.id AND c.tenant_id = p.tenant_id
     WHERE p.id = ? AND p.tenant_id = ?`,
    [productId, book.identity.tenantId],
  );
  if (!product) throw new OutboxError('NO_PRODUCT', `Unknown product ${productId}`);
  return product;
}

/** The server knows what the goods had cost. Until it says so, a device takes the price of the last purchase. */
function costOf(
  { costOfNext }: Pick<Posting, 'costOfNext'>,
  { id, track_stock, cached_unit_cost, cost_price_minor }: SqlRow,
  { wanted, line: { qtyScaled }, warehouseId }: { wanted: bigint; line: PlannedLine; warehouseId: string | null },
): Pick<PlannedProduct, 'unitCostMinor' | 'costMinor'> {
  // Without a cost source, a warehouse, tracked stock or a positive quantity, the cost is simply
  // unit cost times quantity. The guard also keeps zero out of the division below.
  if (!costOfNext || !warehouseId || track_stock !== 1 || qtyScaled <= 0n) {
    // A cached cost of 0 counts as known and isn't replaced by the product's cost price.
    const unitCostMinor = track_stock === 1 ? Number(cached_unit_cost ?? cost_price_minor ?? 0) : 0;
    return { unitCostMinor, costMinor: exactMoneyTimesQty(unitCostMinor, qtyScaled) };
  }
  const costOfFirst = (qty: bigint) => (qty > 0n ? costOfNext(String(id), warehouseId, qty) : 0n);
  // The line's cost is what it adds to the lines before it. If the next three units cost 100 each
  // and later ones 120, two lines of 2 cost 200 and 420 - 200 = 220. Taking each line by itself
  // would charge the cheap units twice.
  const cost = costOfFirst(wanted) - costOfFirst(wanted - qtyScaled);
  // The unit cost is rounded, the line's cost is not: 200 for 3 units gives a unit cost of 67, yet
  // `costMinor` stays 200. Multiplying by `QTY_SCALE` first cancels the scale of the quantity.
  return {
    unitCostMinor: exactToNumber(divRoundHalfAwayFromZero(cost * QTY_SCALE, qtyScaled), 'A unit cost'),
    costMinor: exactToNumber(cost, 'A cost'),
  };
}

/** Refuses the sale if the stock doesn't cover what all lines so far take of the product. */
function refuseOverselling(book: Book, product: SqlRow, wanted: bigint, warehouseId: string | null): void {
  const onHand = localStockOnHandScaled(book.raw(), String(product.id), warehouseId);
  // A sale may take the last of the stock: equal quantities pass.
  if (wanted <= onHand) return;
  throw new OutboxError(
    'INSUFFICIENT_STOCK',
    `Not enough stock of ${product.name}: need ${scaledToQty(wanted)}, this device shows ${scaledToQty(onHand)}`,
  );
}
