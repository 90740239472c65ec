/*
 * Posts a supplier's bill and tells it again for lists and single pages. A bill of goods alone
 * without a discount goes on to postPurchase; one with services or a discount is priced here as a
 * whole, numbered, stored and booked in a single journal entry. Goods become rows of
 * purchase_items, while services are stored only in the kept details, so readPurchase has to put
 * the two together again. Details are kept before the entry is posted, on both paths. A bill whose
 * id is already known gives back the earlier posting.
 */
import { allocateProportionalMinor } from '../../../packages/accounting-core/calculators/allocation.ts';
import { divRoundHalfAwayFromZero, QTY_SCALE } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { AccountCode } from '../../../packages/accounting-core/chart.ts';
import {
  exactMoneyTimesQty,
  exactToNumber,
  qtyToScaled,
  quantityText,
} from '../../../packages/database/posting/exact-amounts.ts';
import { insertPurchase } from '../../../packages/database/posting/purchase-posting.ts';
import { pricePurchase, type TaxRules } from '../../../packages/database/posting/purchase-pricing.ts';
import type { PurchaseColumns, PurchaseToPost } from '../../../packages/database/posting/purchase-terms.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { uuidv7 } from '../../../packages/shared/uuid.ts';
import { listOf } from '../../http/list.ts';
import { id, oneOf } from '../../http/read.ts';
import { refuse } from '../../http/refusal.ts';
import { needExpenseAccount } from '../accounts/accounts.ts';
import { postJournalEntry } from '../accounts/journal.ts';
import { checkPeriod } from '../accounts/periods.ts';
import { moneyWriter, tellTotals } from '../amounts.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import { findDocument, type Posted, postPurchase, repeated } from '../documents.ts';
import { type LedgerCall, publishChange } from '../feed.ts';
import { warnOfDouble } from '../money/double-recordings.ts';
import { tellOwnPayments } from '../money/payments.ts';
import { paidOf } from '../money/settlements.ts';
import { postingOf, purchaseRuleOn } from '../posting.ts';
import { rightNumber, standsAlone } from '../replacements.ts';
import { keepPurchaseTaxes, leftToReturn, withGoods } from '../sales/returnable.ts';
import { findService } from '../services.ts';
import { bringIn } from '../stock/late-moves.ts';
import { mainPlace } from '../stock/stock.ts';
import { isUnregistered } from '../tax/tax-locations.ts';

/** A supplier's bill with what devices can't post: services, a discount on all of it, and its papers. */
export interface Purchase extends PurchaseToPost {
  readonly id: string;
  /**
   * Decides which tax rules hold, and on the mixed path also which period must be open and the
   * date of the entry.
   */
  readonly purchaseDate: string;
  /**
   * Taken off goods and services together, in the same terms as the prices; zero for none. More
   * than the sum of the lines is refused.
   */
  readonly discountMinor: number;
  readonly services: readonly PurchasedService[];
  readonly papers: PurchasePapers;
  /** When it was entered on a page that had no connection: a device stamp. */
  readonly enteredAt?: string | undefined;
}

export interface PurchasedService {
  readonly serviceId: string;
  readonly qty: string | number;
  /**
   * The price of one unit before the discount on the bill.
   */
  readonly unitCostMinor: number;
  readonly taxRatePpm?: number | undefined;
  readonly taxCode?: string | null | undefined;
  /** The expense; that of the service when absent. */
  readonly expenseAccountId?: string | undefined;
}

/** Where nothing is said of one, it is as in the purchase in whose place this one stands. */
export interface PurchasePapers {
  readonly due_date?: string | null | undefined;
  readonly supplier_bill_no?: string | null | undefined;
  readonly notes?: string | null | undefined;
}

/**
 * What is kept beside the purchase row, in the form in which readPurchase gets it back.
 */
interface Details extends PurchasePapers {
  readonly services: readonly {
    readonly id: string;
    readonly service_id: string;
    /**
     * The name on the day of posting, so that renaming the service later leaves the bill as it
     * was.
     */
    readonly service_name: string;
    readonly qty: string;
    readonly unit_cost_minor: number;
    /**
     * What the line came to after its share of the discount, so it can be less than quantity times
     * unit_cost_minor.
     */
    readonly net_minor: number;
    readonly expense_account_id: string;
  }[];
}

/**
 * Posts what was bought: goods into stock, services to their expenses, both with the tax that can't be claimed back. The tax
 * rules are those of its day. Whether the supplier's prices hold their tax is up to the supplier, however the business states
 * its own.
 */
export function postPurchaseBill(call: LedgerCall, { enteredAt, ...purchase }: Purchase): Posted {
  // The posting is handed over as a function, for bringIn to run. The device stamp was taken out
  // of the purchase above and goes to bringIn alone.
  const posted = bringIn(call, purchase, enteredAt, () => postBill(call, purchase));
  // A repeated request has posted nothing new, so it raises no second warning.
  if (!posted.replayed) warnOfDouble(call, 'purchase', posted.id);
  return posted;
}

function postBill(call: LedgerCall, purchase: Purchase): Posted {
  const { services, discountMinor, papers, ...plain } = purchase;
  // Who isn't registered has no tax of its own, and still pays that of its suppliers.
  const isAsStated = isUnregistered(call, purchase.purchaseDate);
  // A price mode stated on the purchase wins over that of the rule, and an empty one falls back to
  // it. A code without a rule stays without one, instead of becoming an object that holds only a
  // mode.
  const taxRule: TaxRules = (code) => {
    const rule = purchaseRuleOn(call, code, purchase.purchaseDate);
    return rule && { ...rule, isAsStated, mode: purchase.priceMode || rule.mode };
  };
  // One service or any discount is enough for the mixed path.
  if (services.length === 0 && discountMinor === 0) {
    // The entry reads from the papers when it is due.
    if (!findDocument(call, 'purchase', plain.id))
      keepDetails(call, plain.id, { ...papers, services: [] } satisfies Details);
    return postPurchase(call, plain, taxRule);
  }
  return postMixedPurchase(call, purchase, taxRule);
}

function postMixedPurchase(call: LedgerCall, purchase: Purchase, taxRule: TaxRules): Posted {
  const { book, tenant } = call;
  const { id, items, services, papers, purchaseDate: date, supplierId, warehouseId } = purchase;
  // Pricing comes before the search for a known document because the repeat is compared by its
  // total. A bad quantity or discount is therefore refused on a repeat too.
  const { priced, discountMinor } = priceMixed(purchase, taxRule);
  const known = findDocument(call, 'purchase', id);
  // Returning ahead of the period check lets a repeat be answered even if its period was closed
  // after the first posting. It takes no new number either.
  if (known) return repeated(known, { total_minor: priced.totalMinor, supplier_id: supplierId ?? null });
  checkPeriod(call, date);
  const posting = postingOf(call);
  const billNo = posting.numberFor('BILL', id);
  // Relies on the order set in priceMixed, goods first and services behind them: the same index
  // finds the item here, and the service below.
  const goods = priced.lines.slice(0, items.length).map((line, at) => {
    const item = items[at];
    if (!item) throw new Error(`Line ${at + 1} has no price`);
    const qtyScaled = qtyToScaled(item.qty);
    // Multiplies before dividing, so that only the last step rounds: 1,001 for 2 units is 500.5
    // each and becomes 501. The quantity can't be zero here, as priceMixed has refused that.
    const unitCost = divRoundHalfAwayFromZero(BigInt(line.acquisitionMinor) * QTY_SCALE, qtyScaled);
    // Replaces the unit cost from pricing, which took the whole line as one piece.
    return { ...line, item, qtyScaled, acquisitionUnitMinor: exactToNumber(unitCost, 'A unit cost'), id: uuidv7() };
  });
  const bought = priced.lines.slice(items.length).map((line, at) => {
    const terms = services[at];
    const service = terms && findService(call, terms.serviceId);
    if (!service) refuse(422, 'SERVICE_NOT_FOUND', 'One of the services is not in the list of this business.');
    // The account named on the line goes first. An empty text there doesn't fall back to that of
    // the service, but is refused below.
    const expense_account_id = terms.expenseAccountId ?? String(service.expense_account_id ?? '');
    if (!expense_account_id)
      refuse(422, 'EXPENSE_ACCOUNT_REQUIRED', ['Choose the expense account of {name}.', { name: service.name }]);
    needExpenseAccount(call, expense_account_id);
    return { ...line, terms, service, expense_account_id };
  });
  // The totals cover the whole bill, but only goods are passed as lines. They come after the
  // spread, so they replace the priced lines, which hold services as well.
  insertPurchase(posting, book, {
    ...priced,
    id,
    billNo,
    signed: posting.sign(),
    date,
    currency: tenant.currency,
    supplierId: supplierId ?? null,
    warehouseId: warehouseId ?? mainPlace(call),
    lines: goods,
  });
  // The priced subtotal already lacks the discount. Adding it back shows both: 9,000 after a
  // discount of 1,000 becomes a subtotal of 10,000 with 1,000 off, and the total stays.
  book.run('UPDATE purchases SET subtotal_minor = subtotal_minor + ?1, discount_minor = ?1 WHERE id = ?2', [
    discountMinor,
    id,
  ]);
  keepDetails(call, id, {
    ...papers,
    services: bought.map(({ terms, service, netMinor, expense_account_id }) => ({
      id: uuidv7(),
      service_id: terms.serviceId,
      service_name: service.name,
      qty: quantityText(qtyToScaled(terms.qty)),
      unit_cost_minor: terms.unitCostMinor,
      net_minor: netMinor,
      expense_account_id,
    })),
  } satisfies Details);
  keepPurchaseTaxes(call, id, priced, purchase.taxCode);
  publishChange(call, 'purchase', 'CREATE', id);
  // Goods and services are debited at what they cost with the tax that can't be claimed. Goods of
  // 10,000 and a service of 5,000 with 1,500 of claimable tax give debits of 10,000, 5,000 and
  // 1,500 against a credit of 16,500. Without a supplier there is nobody to owe, so cash is
  // credited at once.
  postJournalEntry(call, {
    date,
    reference: billNo,
    source: { type: 'purchase', id },
    lines: [
      { account: AccountCode.Inventory, debit: goods.reduce((sum, line) => sum + line.acquisitionMinor, 0) },
      ...bought.map((line) => ({ account: line.expense_account_id, debit: line.acquisitionMinor })),
      { account: AccountCode.TaxReceivable, debit: priced.recoverableTaxMinor },
      {
        account: supplierId ? AccountCode.AccountsPayable : AccountCode.Cash,
        party: supplierId,
        credit: priced.totalMinor,
      },
    ],
  });
  return { id, replayed: false };
}

/** Prices each line as one piece at what the discount leaves of it, so that the whole bill is taxed once. */
function priceMixed(purchase: Purchase, taxRule: TaxRules) {
  const { items, services, discountMinor } = purchase;
  // Services pose as goods under their own id, so that one pricing run covers both.
  const lines = [...items, ...services.map((service) => ({ ...service, productId: service.serviceId }))];
  if (lines.some(({ qty }) => qtyToScaled(qty) <= 0n)) refuse(422, 'BAD_QTY', 'Enter a quantity above zero.');
  const quoted = lines.map(({ qty, unitCostMinor }) => BigInt(exactMoneyTimesQty(unitCostMinor, qtyToScaled(qty))));
  // A discount equal to the bill passes and leaves nothing to pay.
  if (BigInt(discountMinor) > quoted.reduce((sum, amount) => sum + amount, 0n)) {
    refuse(422, 'INVALID_DISCOUNT', 'The discount is more than the bill.');
  }
  // Spreads the discount by size: 1,000 off lines of 6,000 and 4,000 is 600 and 400, which leaves
  // 5,400 and 3,600 to be priced.
  const shares = allocateProportionalMinor(BigInt(discountMinor), quoted);
  // With a quantity of 1 and the line amount as its unit cost, the discounted amount needn't be
  // divided into unit prices. A tax stated for a line is dropped, as it belonged to the amount
  // before the discount.
  const price = (amounts: readonly bigint[]) =>
    pricePurchase(
      {
        ...purchase,
        items: lines.map((line, at) => ({ ...line, qty: 1, unitCostMinor: Number(amounts[at]), taxMinor: undefined })),
      },
      taxRule,
    );
  const priced = price(quoted.map((amount, at) => amount - (shares[at] ?? 0n)));
  // Prices again without the discount to learn what it is worth before tax. Where prices hold 10%
  // tax, 1,100 off 11,000 lowers the subtotal from 10,000 to 9,000, so 1,000 is recorded.
  const undiscounted = discountMinor === 0 ? priced : price(quoted);
  return { priced, discountMinor: undiscounted.subtotalMinor - priced.subtotalMinor };
}

export const PURCHASES = listOf(
  'purchases',
  {
    columns: `r.*, p.display_name AS supplier_name,
    CASE WHEN r.supplier_id IS NULL THEN r.total_minor ELSE ${paidOf('purchase', 'r.id')} END AS paid_minor`,
    join: 'LEFT JOIN parties p ON p.id = r.supplier_id',
    where: "r.sync_state <> 'deleted'",
    search: ['r.bill_no', 'p.display_name'],
    day: 'r.purchase_date',
    filters: {
      supplier_id: [id, 'r.supplier_id = ?'],
      /** Only purchases from nobody known. */
      unnamed: [oneOf('1'), '? AND r.supplier_id IS NULL'],
      status: [oneOf('posted', 'void'), 'r.status = ?'],
      goods: withGoods('purchase_items', 'purchase_id'),
    },
  },
  (call) => {
    // One writer serves all rows of the list.
    const money = moneyWriter(call);
    return (row) => tellPurchase(row, money);
  },
);

/** One purchase with its lines, as its papers show it. */
export function readPurchase(call: LedgerCall, purchaseId: string) {
  const { book } = call;
  const row = PURCHASES.find(call, purchaseId);
  if (!row) refuse(404, 'PURCHASE_NOT_FOUND', 'There is no such purchase.');
  const money = moneyWriter(call);
  const {
    services = [],
    due_date = null,
    supplier_bill_no = null,
    notes = null,
    tax_code = 'STD',
    line_codes = [],
  } = readDetails<Details & { tax_code: string; line_codes: string[] }>(call, purchaseId);
  const goods = book.all(
    `SELECT i.*, p.name, p.sku FROM purchase_items i JOIN products p ON p.id = i.product_id
     WHERE i.purchase_id = ? ORDER BY i.line_no`,
    [purchaseId],
  );
  const leftOf = leftToReturn(call, purchaseId);
  // Gives goods and services the same shape. Quantity and unit price each go out under two names
  // with the same value.
  const lineOf = (line: { id: unknown; name: unknown; qty: string; unit: unknown; net: unknown }) => ({
    id: line.id,
    product_name: line.name,
    qty: line.qty,
    qty_exact: line.qty,
    rate: money(line.unit),
    unit_cost: money(line.unit),
    amount: money(line.net),
  });
  return {
    ...tellPurchase(row, money),
    due_date,
    supplier_bill_no,
    notes,
    /** What was paid for it alone. */
    own_payments: tellOwnPayments(call, 'purchase', purchaseId),
    tax_code,
    // The form, which enters it rightly, taxes all lines alike.
    stands_alone: new Set(line_codes).size < 2 && standsAlone(call, 'purchase', purchaseId),
    replaced_by: rightNumber(call, purchaseId),
    items: [
      ...goods.map((line) => {
        const qty = quantityText(BigInt(Number(line.qty_scaled)));
        const told = lineOf({
          ...line,
          id: line.id,
          name: line.name,
          qty,
          unit: line.unit_cost_minor,
          net: line.line_total_minor,
        });
        // Only goods tell a SKU and how much can still be returned; service lines carry an expense
        // account instead.
        return {
          ...told,
          product_id: line.product_id,
          service_id: null,
          sku: line.sku,
          returnable_qty: leftOf(line),
        };
      }),
      ...services.map((line) => ({
        ...lineOf({
          id: line.id,
          name: line.service_name,
          qty: line.qty,
          unit: line.unit_cost_minor,
          net: line.net_minor,
        }),
        product_id: null,
        service_id: line.service_id,
        expense_account_id: line.expense_account_id,
      })),
    ],
  };
}

/**
 * Needs a row from the PURCHASES query, not a bare one from the table: the supplier's name comes
 * from its join. The balance is told twice, among the totals and as outstanding.
 */
function tellPurchase(row: SqlRow, money: (minor: unknown) => string) {
  const totals = tellTotals(row, money);
  return {
    id: row.id,
    bill_no: row.bill_no,
    status: row.status,
    purchase_date: row.purchase_date,
    currency: row.currency,
    supplier_id: row.supplier_id,
    supplier_name: row.supplier_name,
    warehouse_id: row.warehouse_id,
    subtotal: money(row.subtotal_minor),
    discount: money(row.discount_minor),
    tax_amount: money(row.tax_minor),
    ...totals,
    outstanding: totals.balance,
    created_at: row.created_at,
  } satisfies PurchaseColumns<'taxMinor'>;
}
