/*
 * Writes a planned sale into the books: first its rows and stock movements, then its ledger
 * entries. Both steps read the same plan, so rows and entries agree in id, date, currency and
 * amounts. Prices and costs are not calculated again here; revenue and tax are only divided among
 * accounts. That division works on BigInt sums in maps keyed by account, which become credit lines
 * at the very end.
 */
import { allocateProportionalMinor } from '../../accounting-core/calculators/allocation.ts';
import { AccountCode } from '../../accounting-core/chart.ts';
import { MONEY_HEADS } from '../../accounting-core/ways-to-pay.ts';
import { uuidv7 } from '../../shared/uuid.ts';
import { insert } from '../insert.ts';
import type { SqliteLike } from '../sqlite-like.ts';
import type { Account } from './accounts.ts';
import { exactToNumber, negated } from './exact-amounts.ts';
import { type EntryLine, postEntry } from './post-entry.ts';
import { accountByCode, type Posting, type RowSignature } from './posting.ts';
import type { PlannedProduct, PlannedService } from './sale-lines.ts';
import type { PricedSale } from './sale-pricing.ts';
import { type SaleColumns, type SaleToPost, taxCodeOf } from './sale-terms.ts';

/** A sale that is ready to be written. */
export interface SalePlan extends PricedSale {
  id: string;
  invoiceNo: string;
  /**
   * Spread into the `sales` row and each stock movement; its `tenant_id` also marks the lines and
   * selects the tax codes.
   */
  signed: RowSignature;
  date: string;
  currency: string;
  warehouseId: string | null;
  terms: SaleToPost;
  products: readonly PlannedProduct[];
  services: readonly PlannedService[];
  costMinor: number;
  /** The account that takes a walk-in's money. */
  paidInto: Account | undefined;
  /** The id of that account for the server: see `toldAccount` in `usual-account.ts`. */
  toldAccount: string | undefined;
}

/** Writes the sale, its lines and its stock movements. */
export function insertSale(book: Posting, db: SqliteLike, plan: SalePlan): void {
  const { id, signed, currency, terms } = plan;
  insert(db, 'sales', {
    id,
    ...signed,
    invoice_no: plan.invoiceNo,
    customer_id: terms.customerId || null,
    warehouse_id: plan.warehouseId,
    sale_date: plan.date,
    subtotal_minor: plan.subtotalMinor,
    discount_minor: plan.discountMinor,
    tax_minor: plan.taxMinor,
    total_minor: plan.totalMinor,
    cogs_minor: plan.costMinor,
    currency,
    status: 'posted',
    invoice_no_provisional: book.provisional,
    created_at: new Date().toISOString(),
    notes: terms.notes ?? null,
    due_date: terms.dueDate || null,
  } satisfies SaleColumns);

  // The line total is quantity times price, before discount and tax, which have columns of their
  // own. Two pieces at 500 with a discount of 100 give a total of 1000 beside a discount of 100,
  // not 900.
  const common = (line: PlannedProduct | PlannedService) => ({
    id: line.id,
    tenant_id: signed.tenant_id,
    sale_id: id,
    line_no: line.lineNo,
    qty_scaled: line.qty,
    unit_price_minor: line.terms.unitPriceMinor,
    line_total_minor: line.subtotalMinor,
    currency,
    discount_minor: line.terms.discountMinor ?? 0,
    tax_minor: line.taxMinor,
  });
  for (const line of plan.products) {
    const { productId } = line.terms;
    insert(db, 'sale_items', { ...common(line), product_id: productId, cogs_minor: line.costMinor });
    // Goods whose stock isn't tracked are on the sale but move nothing.
    if (!line.tracksStock) continue;
    // Goods leave, so quantity and total cost are negative while the unit cost keeps its sign: 3
    // pieces at 300 are written with a total cost of -900.
    insert(db, 'stock_movements', {
      id: uuidv7(),
      ...signed,
      hlc: null,
      product_id: productId,
      warehouse_id: plan.warehouseId,
      movement_date: plan.date,
      movement_type: 'sale',
      qty_delta_scaled: -line.qty,
      unit_cost_minor: line.unitCostMinor,
      total_cost_minor: negated(line.costMinor),
      currency,
      source_type: 'sale',
      source_id: id,
      provisional: book.provisional,
    });
  }
  // Services have no cost and no stock movement, only the account of their revenue.
  for (const line of plan.services) {
    insert(db, 'sale_service_items', {
      ...common(line),
      service_id: line.terms.serviceId,
      description: line.description,
      revenue_account_id: line.revenueAccountId,
    });
  }
}

/** Posts the revenue with its tax, if there is any, and what the sold goods had cost. */
export function postSaleEntries(book: Posting, db: SqliteLike, plan: SalePlan): void {
  const { id, invoiceNo, terms, costMinor } = plan;
  const account = (code: string) => accountByCode(db, book.identity.tenantId, code);
  const common = { entryDate: plan.date, sourceId: id, currency: plan.currency };

  // A sale that comes to nothing has no revenue entry, but the cost of its goods is still posted
  // below.
  if (plan.totalMinor > 0) {
    // The debit goes to receivables under the customer's name, or for a walk-in to the account
    // that takes the money, with the method's usual head as fallback. It equals the credits only
    // if the total is subtotal less discount plus tax: 1000 less 100 plus 45 debits 945 against
    // 900 of revenue and 45 of tax.
    postEntry(book, db, {
      ...common,
      id: uuidv7(),
      reference: invoiceNo,
      sourceType: 'sale',
      lines: [
        {
          accountId: terms.customerId
            ? account(AccountCode.AccountsReceivable)
            : (plan.paidInto?.id ?? account(MONEY_HEADS[terms.paymentMethod ?? 'cash'])),
          partyId: terms.customerId || null,
          debitMinor: plan.totalMinor,
        },
        ...credits(revenueByAccount(plan, account), 'Revenue credit'),
        ...credits(taxByAccount(db, plan, account), 'Tax credit'),
      ],
    });
  }
  if (costMinor <= 0) return;
  // Shares its `sourceId` with the revenue entry; source type and reference tell the two apart.
  postEntry(book, db, {
    ...common,
    id: uuidv7(),
    reference: `${invoiceNo}-COGS`,
    memo: book.provisional ? 'Provisional cost of goods sold — recomputed on sync' : 'Cost of goods sold',
    sourceType: 'sale_cogs',
    lines: [
      { accountId: account(AccountCode.CostOfGoodsSold), debitMinor: costMinor },
      { accountId: account(AccountCode.Inventory), creditMinor: costMinor },
    ],
  });
}

type AccountOf = (code: string) => string;
/** Amounts by the account that they are posted to, in the order in which the accounts come up. */
type ByAccount = Map<string, bigint>;

/** The revenue before tax, divided among the accounts by the weight of each line. */
function revenueByAccount(
  { subtotalMinor, discountMinor, products, services }: SalePlan,
  account: AccountOf,
): ByAccount {
  // Products must come before services, because the shares are cut apart at `products.length`
  // below.
  const weights = [...products, ...services].map((line) => line.revenueWeight);
  // With a subtotal of 1000, a discount of 100 and weights of 600 and 400, the shares are 540 and
  // 360.
  const shares = allocateProportionalMinor(BigInt(subtotalMinor) - BigInt(discountMinor), weights);
  const ofProducts = shares.slice(0, products.length).reduce((total, share) => total + share, 0n);
  const revenue: ByAccount = new Map();
  // The sales account is looked up only when products earned something, so a sale of services
  // alone doesn't need it here.
  if (ofProducts > 0n) add(revenue, account(AccountCode.SalesRevenue), ofProducts);
  for (const [at, { revenueAccountId }] of services.entries()) {
    // Services with the same account add up to one amount.
    add(revenue, revenueAccountId, shares[products.length + at] ?? 0n);
  }
  return revenue;
}

/** Tax goes to the account of its line's tax code. What no line accounts for goes to that of the sale's own code. */
function taxByAccount(
  db: SqliteLike,
  { taxMinor, terms, products, services, signed }: SalePlan,
  account: AccountOf,
): ByAccount {
  const byCode: ByAccount = new Map();
  // Starts as the whole tax and loses what each line carries. If the sale's tax is 100 and its
  // lines hold 60, the remaining 40 go to the sale's own code; if the lines hold none, all of it
  // does.
  let left = BigInt(taxMinor);
  for (const line of [...products, ...services]) {
    add(byCode, taxCodeOf(terms, line.terms), BigInt(line.taxMinor));
    left -= BigInt(line.taxMinor);
  }
  add(byCode, taxCodeOf(terms), left);

  // A second map is needed because several codes may share one payable account, which then gets a
  // single credit.
  const byAccount: ByAccount = new Map();
  for (const [code, amount] of byCode) {
    if (amount === 0n) continue;
    const row = db.get('SELECT payable_account_id AS id FROM tax_codes WHERE tenant_id = ? AND code = ?', [
      signed.tenant_id,
      code,
    ]);
    // A code that isn't in the table, or has no account there, falls back to the general tax
    // account.
    add(byAccount, row?.id ? String(row.id) : account(AccountCode.TaxPayable), amount);
  }
  return byAccount;
}

function add(amounts: ByAccount, key: string, amount: bigint): void {
  amounts.set(key, (amounts.get(key) ?? 0n) + amount);
}

/**
 * Amounts stay BigInt until this point. Accounts that end up with zero get no line in the entry.
 */
const credits = (amounts: ByAccount, what: string): EntryLine[] =>
  [...amounts]
    .filter(([, amount]) => amount > 0n)
    .map(([accountId, amount]) => ({ accountId, creditMinor: exactToNumber(amount, what) }));
