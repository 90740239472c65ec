/*
 * Writes a purchase that is already priced into the books. `insertPurchase` stores the document
 * and, line by line, the stock movement and the latest unit cost; `postPurchaseEntry` adds the
 * journal entry. Both work from the same plan and calculate no prices or taxes, so the rows and
 * the entry agree as long as the plan does. Neither opens a transaction: the caller has to run
 * both within one write.
 */
import { AccountCode } from '../../accounting-core/chart.ts';
import { uuidv7 } from '../../shared/uuid.ts';
import { insert } from '../insert.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import { exactToNumber } from './exact-amounts.ts';
import { postEntry } from './post-entry.ts';
import { accountByCode, type Posting, type RowSignature } from './posting.ts';
import type { PricedPurchase, PricedPurchaseLine } from './purchase-pricing.ts';
import type { PurchaseColumns } from './purchase-terms.ts';

/** A purchase that is ready to be written. */
export interface PurchasePlan extends PricedPurchase {
  id: string;
  billNo: string;
  signed: RowSignature;
  date: string;
  currency: string;
  /**
   * Null means that the purchase is paid in cash, which decides the account that
   * `postPurchaseEntry` credits.
   */
  supplierId: string | null;
  warehouseId: string;
  /**
   * Kept in the order of the purchase's items, because `purchasePayload` finds a line's id and
   * price mode by its position.
   */
  lines: (PricedPurchaseLine & { id: string })[];
}

/** Writes the purchase, its lines, and the goods that came in with what they cost. */
export function insertPurchase(book: Posting, db: SqliteLike, plan: PurchasePlan): void {
  const { id, signed, currency, warehouseId } = plan;
  const now = new Date().toISOString();
  insert(db, 'purchases', {
    id,
    ...signed,
    bill_no: plan.billNo,
    supplier_id: plan.supplierId,
    warehouse_id: warehouseId,
    purchase_date: plan.date,
    subtotal_minor: plan.subtotalMinor,
    discount_minor: 0,
    tax_minor: plan.taxMinor,
    total_minor: plan.totalMinor,
    currency,
    status: 'posted',
    bill_no_provisional: book.provisional,
    created_at: now,
  } satisfies PurchaseColumns);
  for (const [at, line] of plan.lines.entries()) {
    const { productId, unitCostMinor } = line.item;
    const quantity = exactToNumber(line.qtyScaled, 'Purchase quantity');
    // This row keeps the price as the bill has it and the net without tax. What the goods really
    // cost goes into the stock movement below.
    insert(db, 'purchase_items', {
      id: line.id,
      tenant_id: signed.tenant_id,
      purchase_id: id,
      line_no: at + 1,
      product_id: productId,
      qty_scaled: quantity,
      unit_cost_minor: unitCostMinor,
      line_total_minor: line.netMinor,
      currency,
    });
    // Stock is valued at the acquisition cost. Ten pieces at 100 with 10% tax on top that can't be
    // claimed back have a net of 1000 but come in at 1100, or 110 each. The unit cost is rounded
    // and the total is not derived from it: three pieces for 1000 give 333 each, while the total
    // stays 1000.
    insert(db, 'stock_movements', {
      id: uuidv7(),
      ...signed,
      hlc: null,
      product_id: productId,
      warehouse_id: warehouseId,
      movement_date: plan.date,
      movement_type: 'purchase_receipt',
      qty_delta_scaled: quantity,
      unit_cost_minor: line.acquisitionUnitMinor,
      total_cost_minor: line.acquisitionMinor,
      currency,
      source_type: 'purchase',
      source_id: id,
      provisional: book.provisional,
    });
    // There is one row per product and the last write wins: this is the latest cost, not an
    // average. If a product is on two lines, the later line's cost remains.
    db.run(
      `INSERT INTO product_cost_cache (product_id, tenant_id, cached_unit_cost, updated_at) VALUES (?, ?, ?, ?)
       ON CONFLICT (product_id) DO UPDATE SET
         tenant_id = excluded.tenant_id, cached_unit_cost = excluded.cached_unit_cost, updated_at = excluded.updated_at`,
      [productId, signed.tenant_id, line.acquisitionUnitMinor, now],
    );
  }
}

/** Posts the goods and the tax to claim back against what is owed to the supplier, or paid in cash. */
export function postPurchaseEntry(book: Posting, db: SqliteLike, plan: PurchasePlan): void {
  const { supplierId, recoverableTaxMinor } = plan;
  const account = (code: string) => accountByCode(db, book.identity.tenantId, code);
  const owed = {
    accountId: account(supplierId ? AccountCode.AccountsPayable : AccountCode.Cash),
    partyId: supplierId,
    creditMinor: plan.totalMinor,
  };
  // The entry balances because pricing sets the recoverable tax to the total less the acquisition
  // cost. With a net of 1000 and a tax of 100 that can be claimed back, 1000 goes to inventory and
  // 100 to tax receivable against 1100 owed. If it can't be claimed, inventory takes all 1100 and
  // the tax line is left out.
  postEntry(book, db, {
    id: uuidv7(),
    entryDate: plan.date,
    reference: plan.billNo,
    sourceType: 'purchase',
    sourceId: plan.id,
    currency: plan.currency,
    lines: [
      { accountId: account(AccountCode.Inventory), debitMinor: plan.acquisitionMinor },
      ...(recoverableTaxMinor > 0
        ? [{ accountId: account(AccountCode.TaxReceivable), debitMinor: recoverableTaxMinor }]
        : []),
      owed,
    ],
  });
}
