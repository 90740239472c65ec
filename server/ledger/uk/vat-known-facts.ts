import { coversDay } from '../../../packages/accounting-core/tax-review.ts';
import { quantityText } from '../../../packages/database/posting/exact-amounts.ts';
import type { ReadCall } from '../../http/route.ts';
import { entriesOf } from '../documents.ts';
import { type SoldLine, soldLines } from '../sales/returnable.ts';
import { reviewedRates } from '../tax/tax-rates.ts';
import { taxSnapshotOf } from '../tax/tax-snapshot.ts';
import type { Payload } from './evidence.ts';
import { latestOf } from './vat-entries.ts';
import { VAT_TREATMENTS } from './vat-facts.ts';
import type { VatSource } from './vat-posted-source.ts';
import { linesOf, type VatLine } from './vat-sources.ts';

/** How a line counts, as far as the books know. */
interface KnownLine extends Partial<Pick<VatLine, 'treatment' | 'base_policy' | 'rate_review_id'>> {
  /** What was sold. */
  readonly what?: string;
}

/**
 * The evidence of a source with which its form opens, so that somebody only has to look at it. A sale was taxed by reviewed
 * rules; what comes back of a sale, and what takes a supply back, counts as that did.
 */
export function knownFacts(call: ReadCall, source: VatSource): Payload | undefined {
  const known = readKnown(call, source);
  if (!known) return undefined;
  const { reason, lines, supply } = known;
  return {
    supply_country: 'GB',
    territory: 'GB',
    supply_nature: 'goods',
    ...supply,
    invoice_date: source.documentDate,
    tax_point: source.reversalOf ? source.accountingDate : source.documentDate,
    status: 'reviewed',
    reason,
    source_reference: `Books, ${source.documentNo}`,
    // The books are the record: their own digest proves it.
    evidence_sha256: source.digest,
    lines: source.lines.map(({ line_key }, at) => ({ line_key, ...lines[at] })),
  };
}

interface Known {
  readonly reason: string;
  readonly lines: readonly KnownLine[];
  /** Where and what it was, if that isn't goods over the counter. */
  readonly supply?: Payload;
}

function readKnown(call: ReadCall, { family, documentId, reversalOf }: VatSource): Known | undefined {
  if (reversalOf) {
    const { payload } = latestOf(call, reversalOf) ?? {};
    if (payload?.status !== 'reviewed' || payload.source_kind) return undefined;
    const { supply_country, territory, supply_nature } = payload;
    const supply = { supply_country, territory, supply_nature };
    return { reason: 'Taken back as it was reviewed', lines: linesOf({ payload }).map(asReviewed), supply };
  }
  if (family === 'sale') {
    const sold = linesSold(call, documentId);
    const supply = { supply_nature: sold.every(({ line }) => line.serviceId) ? 'services' : 'goods' };
    return { reason: 'Sold by the reviewed tax rules', lines: sold.map(({ known }) => known), supply };
  }
  // No VAT was taken off with it, so neither is the sale.
  if (family === 'credit_note') {
    const line = { treatment: 'outside_scope', base_policy: 'exclude_non_supply', rate_review_id: null };
    return { reason: 'A credit that leaves the VAT of the sale as it was', lines: [line] };
  }
  if (family !== 'return') return undefined;
  const document = call.book.get('SELECT source_id, content FROM server_documents WHERE id = ?', [documentId]);
  const { direction, items } = JSON.parse(String(document?.content)) as Returned;
  if (direction !== 'sales_return') return undefined;
  const sold = linesSold(call, String(document?.source_id));
  const lines = items.map(({ product_id, product_name, qty }): KnownLine => {
    const known = sold.find(({ line }) => line.productId === product_id)?.known;
    return { ...known, what: `${product_name} × ${qty}` };
  });
  return { reason: 'Came back of what was sold', lines };
}

interface Returned {
  readonly direction: string;
  readonly items: readonly { readonly product_id: string; readonly product_name: string; readonly qty: string }[];
}

const asReviewed = ({ treatment, base_policy, rate_review_id }: VatLine): KnownLine => ({
  treatment,
  base_policy,
  rate_review_id,
});

/** The lines of a sale, as they were reviewed, or by the rules by which it was taxed. */
function linesSold(call: ReadCall, saleId: string): { readonly line: SoldLine; readonly known: KnownLine }[] {
  const sale = call.book.get('SELECT * FROM sales WHERE id = ?', [saleId]) ?? {};
  const reviewed = linesOf(latestOf(call, entriesOf(call, 'sale', saleId)[0] ?? ''));
  const { lines: taxed = [] } = taxSnapshotOf(call, saleId) ?? {};
  const rules = reviewedRates(call).filter(
    ({ rate }) => rate.review_state === 'recorded' && coversDay(rate, String(sale.sale_date)),
  );
  return soldLines(call, sale).map((line, at) => {
    const what = `${line.name} × ${quantityText(line.qty)}`;
    const before = reviewed.find(({ posted_row }) => posted_row.original_line_id === line.id);
    if (before) return { line, known: { ...asReviewed(before), what } };
    const { code, classification = '' } = taxed[at] ?? {};
    const rule = rules.find(({ rate }) => rate.tax_code === code);
    const treatment = UNTAXED[classification] ?? (rule && BY_RATE.get(Number(rule.rate.rate_ppm)));
    const rate_review_id = rule?.review ? String(rule.review.id) : null;
    return { line, known: { ...(treatment && { treatment }), base_policy: 'normal_supply', rate_review_id, what } };
  });
}

/** What is outside the scope of VAT can be business or none: that somebody has to say. */
const UNTAXED: Readonly<Record<string, string>> = { zero: 'zero_rated', exempt: 'exempt' };

const BY_RATE: ReadonlyMap<number, string> = new Map(
  (['standard_20', 'reduced_5'] as const).map((treatment) => [VAT_TREATMENTS[treatment], treatment]),
);
