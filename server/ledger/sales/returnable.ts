import { allocateProportionalMinor } from '../../../packages/accounting-core/calculators/allocation.ts';
import { divRoundHalfAwayFromZero } from '../../../packages/accounting-core/calculators/exact-units.ts';
import { qtyToScaled, quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { PricedPurchase } from '../../../packages/database/posting/purchase-pricing.ts';
import type { PricedSale } from '../../../packages/database/posting/sale-pricing.ts';
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { text } from '../../http/read.ts';
import { keepDetails, readDetails } from '../document-details.ts';
import type { LedgerCall } from '../feed.ts';
import { goodsMeant } from '../goods-texts.ts';
import { followersOf } from '../own-documents.ts';
import { classOf } from '../tax/tax-snapshot.ts';

/** A product of a sale or purchase, with its part in the document's figures. */
export interface ReturnableLine {
  readonly productId: string;
  readonly name: string;
  readonly qty: bigint;
  readonly netMinor: bigint;
  readonly taxMinor: bigint;
  /** What the tax was worked out on, where that isn't the price. */
  readonly taxedMinor?: bigint | undefined;
  /** What the goods had cost, as they stand in the stock. */
  readonly costMinor: bigint;
  /** The lines on which the product stands, where those are several: each may have a tax rate of its own. */
  readonly joined?: readonly Taxed[] | undefined;
}

type Taxed = Pick<ReturnableLine, 'netMinor' | 'taxMinor' | 'taxedMinor'>;

/** What of a product came back, by the lines on which it was sold or bought. */
export function byLine({ joined = [], ...all }: Taxed & Pick<ReturnableLine, 'joined'>): Taxed[] {
  const taxedOf = ({ taxedMinor, netMinor }: Taxed) => taxedMinor ?? netMinor;
  const [nets, taxes, taxed] = [
    share(
      all.netMinor,
      joined.map(({ netMinor }) => netMinor),
    ),
    share(
      all.taxMinor,
      joined.map(({ taxMinor }) => taxMinor),
    ),
    share(taxedOf(all), joined.map(taxedOf)),
  ];
  const parts = joined.map((_, at) => {
    const [netMinor = 0n, taxMinor = 0n, taxedMinor = 0n] = [nets[at], taxes[at], taxed[at]];
    return { netMinor, taxMinor, taxedMinor };
  });
  return parts.length > 0 ? parts : [all];
}

/** What a document's rows don't tell of its lines, in their order. */
interface LineFigures {
  /** The lines of a sale without tax: prices with and without it can stand on one bill. */
  readonly line_nets: readonly number[];
  /** Where lines are taxed each in its own way, and their rows don't say it: of a purchase, and of a bill for work. */
  readonly line_taxes: readonly number[];
  /** What `line_taxes` were worked out on, where that isn't the price: orders tax lines before a discount on the whole. */
  readonly line_taxed?: readonly number[];
  /** What of the taxes of a purchase is claimed back, where some of them are: null for a line whose tax is part of its cost. */
  readonly line_claimed?: readonly (number | null)[];
  /** The tax codes of a purchase, where one of them says why there is no tax: a return states those apart. */
  readonly line_codes?: readonly string[];
}

export const keepLineNets = (call: LedgerCall, saleId: string, { lines }: PricedSale): void =>
  keepDetails(call, saleId, {
    line_nets: lines.map(({ netMinor }) => Number(netMinor)),
  } satisfies Partial<LineFigures>);

/** Keeps what was charged for lines whose discounts and taxes were agreed one by one. */
export const keepCharged = (
  call: LedgerCall,
  saleId: string,
  lines: readonly { readonly net: bigint; readonly tax: bigint; readonly taxed: bigint }[],
): void =>
  keepDetails(call, saleId, {
    line_nets: lines.map(({ net }) => Number(net)),
    line_taxes: lines.map(({ tax }) => Number(tax)),
    ...(lines.some(({ net, taxed }) => taxed !== net) && { line_taxed: lines.map(({ taxed }) => Number(taxed)) }),
  } satisfies LineFigures);

interface TaxedLines {
  readonly lines: readonly { readonly taxMinor: number }[];
}

export const keepLineTaxes = (call: LedgerCall, documentId: string, { lines }: TaxedLines): void =>
  keepDetails(call, documentId, { line_taxes: lines.map(({ taxMinor }) => taxMinor) } satisfies Partial<LineFigures>);

/** Keeps what a supplier charged on each line, and what of that is claimed back. */
export function keepPurchaseTaxes(
  call: LedgerCall,
  purchaseId: string,
  { lines }: Pick<PricedPurchase, 'lines'>,
  taxCode: string | null | undefined,
): void {
  keepLineTaxes(call, purchaseId, { lines });
  // Most are bought under the usual one, and it isn't kept.
  if (taxCode && taxCode !== 'STD') keepDetails(call, purchaseId, { tax_code: taxCode });
  const codes = lines.map(({ item }) => item.taxCode || taxCode || 'STD');
  if (codes.some((code) => classOf(code) !== 'taxable')) {
    keepDetails(call, purchaseId, { line_codes: codes } satisfies Partial<LineFigures>);
  }
  const claimed = lines.map(({ netMinor, taxMinor, acquisitionMinor }) => {
    const part = netMinor + taxMinor - acquisitionMinor;
    return part === 0 && taxMinor !== 0 ? null : part;
  });
  if (!claimed.includes(null) || !claimed.some(Boolean)) return;
  keepDetails(call, purchaseId, { line_claimed: claimed } satisfies Partial<LineFigures>);
}

/**
 * Who brings something back gets the tax that was on it: what was charged on the whole bill lies on the `taxable` part of each
 * line, which is 0 for some.
 */
export function keepTaxOfLines(call: LedgerCall, saleId: string, taxMinor: number, taxable: readonly bigint[]): void {
  if (sum(taxable) === 0n) return;
  keepLineTaxes(call, saleId, { lines: share(BigInt(taxMinor), taxable).map((tax) => ({ taxMinor: Number(tax) })) });
}

/** The part of a figure that falls on a further quantity: whatever is returned in parts adds up to the whole. */
export function partOf(whole: bigint, line: Pick<ReturnableLine, 'qty'>, before: bigint, qty: bigint): bigint {
  const until = (quantity: bigint) => divRoundHalfAwayFromZero(whole * quantity, line.qty);
  return until(before + qty) - until(before);
}

/** How much of each product of a sale or purchase was returned already. */
export function returnedBefore(call: Pick<LedgerCall, 'book'>, sourceId: string): Map<string, bigint> {
  const returned = new Map<string, bigint>();
  const returns = followersOf<{ items: readonly { product_id: string; qty: string }[] }>(call, 'return', sourceId);
  for (const { product_id: id, qty } of returns.flatMap(({ status, content }) =>
    status === 'void' ? [] : content.items,
  ))
    returned.set(id, (returned.get(id) ?? 0n) + qtyToScaled(qty));
  return returned;
}

/** Tells of each line of a document, in their order, how much can still be returned. */
export const leftToReturn = (call: Pick<LedgerCall, 'book'>, sourceId: string): ((line: SqlRow) => string) =>
  leftOf(returnedBefore(call, sourceId));

/** Tells of each line, in their order, what is left of it once so much of its product is `gone`. */
export function leftOf(gone: ReadonlyMap<string, bigint>): (line: SqlRow) => string {
  const open = new Map(gone);
  return ({ product_id: id, qty_scaled }) => {
    const [qty, before] = [BigInt(Number(qty_scaled)), open.get(String(id)) ?? 0n];
    const here = before < qty ? before : qty;
    open.set(String(id), before - here);
    return quantityText(qty - here);
  };
}

/** The line of a document's entry on which it was paid, or is owed. */
export const paidLine = (call: Posting, { kind, id }: { readonly kind: 'sale' | 'purchase'; readonly id: string }) =>
  entryLines(call, kind, id).find((line) => Number(kind === 'sale' ? line.debit_minor : line.credit_minor) > 0);

export const entryLines = ({ book, tenant }: Posting, kind: string, id: string): SqlRow[] =>
  book.all(
    `SELECT l.*, a.type, a.code FROM journal_lines l JOIN accounts a ON a.id = l.account_id
     JOIN journal_entries e ON e.id = l.journal_entry_id
     WHERE e.tenant_id = ? AND e.source_type = ? AND e.source_id = ? AND e.state = 'final' ORDER BY l.line_no`,
    [tenant.id, kind, id],
  );

type Posting = Pick<LedgerCall, 'book' | 'tenant'>;

/** What a customer can bring back of a sale: the price after all discounts, with its tax. */
export const linesOfSale = (call: LedgerCall, sale: SqlRow): ReturnableLine[] => joined(soldLines(call, sale));

/** A line as it was posted. That of a service has no product. */
export interface SoldLine extends ReturnableLine {
  readonly id: string;
  readonly lineNo: number;
  readonly serviceId: string | null;
}

export function soldLines(call: Pick<LedgerCall, 'book'>, sale: SqlRow): SoldLine[] {
  const rows = call.book.all(
    `SELECT i.line_no, i.id, i.product_id, NULL AS service_id, p.name, i.qty_scaled, i.line_total_minor, i.discount_minor,
       i.tax_minor, i.cogs_minor
     FROM sale_items i JOIN products p ON p.id = i.product_id WHERE i.sale_id = ?1
     UNION ALL SELECT i.line_no, i.id, NULL, i.service_id, COALESCE(i.description, s.name, ''), i.qty_scaled, i.line_total_minor,
       i.discount_minor, i.tax_minor, 0
     FROM sale_service_items i LEFT JOIN server_services s ON s.id = i.service_id WHERE i.sale_id = ?1 ORDER BY 1`,
    [sale.id ?? null],
  );
  const column = (name: string) => rows.map((row) => BigInt(Number(row[name])));
  const [totals, lineDiscounts, lineTaxes] = [
    column('line_total_minor'),
    column('discount_minor'),
    column('tax_minor'),
  ];
  const [discount, tax, total] = [sale.discount_minor, sale.tax_minor, sale.total_minor].map((one) =>
    BigInt(Number(one)),
  );
  const bases = totals.map((amount, at) => amount - (lineDiscounts[at] ?? 0n));
  const shares = share((discount ?? 0n) - sum(lineDiscounts), bases);
  const amounts = bases.map((base, at) => base - (shares[at] ?? 0n));
  // A tax on the whole document stands on no line.
  const rest = share((tax ?? 0n) - sum(lineTaxes), amounts);
  const { line_nets, line_taxes, line_taxed } = readDetails<LineFigures>(call, String(sale.id));
  const taxes = line_taxes?.map(BigInt) ?? lineTaxes.map((own, at) => own + (rest[at] ?? 0n));
  const netsOfOldSale = () => {
    const hasTaxInside = sum(amounts) === total && tax !== 0n;
    const net = (total ?? 0n) - (tax ?? 0n);
    return hasTaxInside ? amounts.map((amount, at) => amount - (taxes[at] ?? 0n)) : share(net, amounts);
  };
  const nets = line_nets?.map(BigInt) ?? netsOfOldSale();
  return rows.map((row, at) => ({
    id: String(row.id),
    lineNo: Number(row.line_no),
    productId: String(row.product_id ?? ''),
    serviceId: row.service_id == null ? null : String(row.service_id),
    name: String(row.name),
    qty: BigInt(Number(row.qty_scaled)),
    netMinor: nets[at] ?? 0n,
    taxMinor: taxes[at] ?? 0n,
    taxedMinor: line_taxed && BigInt(line_taxed[at] ?? 0),
    costMinor: BigInt(Number(row.cogs_minor ?? 0)),
  }));
}

/** What the goods and then the services of a purchase came to, each with its tax. */
export function purchasedLines(call: Pick<LedgerCall, 'book'>, purchase: SqlRow) {
  const id = String(purchase.id);
  const rows = call.book.all(
    `SELECT i.id, i.product_id, p.name, i.qty_scaled, i.line_total_minor FROM purchase_items i
     JOIN products p ON p.id = i.product_id WHERE i.purchase_id = ? ORDER BY i.line_no`,
    [id],
  );
  const { services = [], line_taxes } = readDetails<LineFigures & { services: { net_minor: number }[] }>(call, id);
  const nets = [...rows.map((row) => Number(row.line_total_minor)), ...services.map((line) => line.net_minor)].map(
    BigInt,
  );
  const taxes = line_taxes?.map(BigInt) ?? share(BigInt(Number(purchase.tax_minor)), nets);
  return { rows, nets, taxes };
}

/** What can go back to a supplier, at what it had cost. */
export function linesOfPurchase(call: LedgerCall, purchase: SqlRow): ReturnableLine[] {
  const id = String(purchase.id);
  const { rows, nets, taxes } = purchasedLines(call, purchase);
  const costs = new Map(
    call.book
      .all(
        `SELECT product_id, CAST(SUM(total_cost_minor) AS TEXT) AS cost FROM stock_movements
         WHERE tenant_id = ? AND source_type = 'purchase' AND source_id = ? GROUP BY product_id`,
        [call.tenant.id, id],
      )
      .map((row) => [row.product_id, BigInt(String(row.cost))]),
  );
  return joined(
    rows.map((row, at) => ({
      productId: String(row.product_id),
      name: String(row.name),
      qty: BigInt(Number(row.qty_scaled)),
      netMinor: nets[at] ?? 0n,
      taxMinor: taxes[at] ?? 0n,
      costMinor: 0n,
    })),
  ).map((line) => ({ ...line, costMinor: costs.get(line.productId) ?? 0n }));
}

/** A return names products: the lines of one product are one. */
function joined(lines: readonly ReturnableLine[]): ReturnableLine[] {
  const products = new Map<string, ReturnableLine>();
  for (const line of lines) {
    const other = products.get(line.productId);
    if (line.productId === '') continue;
    products.set(
      line.productId,
      other
        ? {
            ...line,
            qty: line.qty + other.qty,
            netMinor: line.netMinor + other.netMinor,
            taxMinor: line.taxMinor + other.taxMinor,
            taxedMinor: line.taxedMinor === undefined ? undefined : line.taxedMinor + (other.taxedMinor ?? 0n),
            costMinor: line.costMinor + other.costMinor,
            joined: [...(other.joined ?? [other]), line],
          }
        : line,
    );
  }
  return [...products.values()];
}

/** Shares an amount by weights. Nothing to share needs none. */
const share = (amount: bigint, weights: readonly bigint[]): bigint[] =>
  amount === 0n || sum(weights) === 0n ? weights.map(() => 0n) : allocateProportionalMinor(amount, weights);

/** Finds the documents by what stands on them: a name, or the code or barcode of the goods in one's hand. */
export const withGoods = (lines: 'sale_items' | 'purchase_items', document: 'sale_id' | 'purchase_id') =>
  [
    text(200),
    // The goods first: a large shop has a hundred times as many lines.
    `r.id IN (SELECT ${document} FROM ${lines} WHERE product_id IN (SELECT value FROM json_each(?)))`,
    goodsMeant,
  ] as const;
