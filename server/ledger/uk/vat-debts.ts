import { divRound, sum } from '../../../packages/shared/decimal.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import { dueDateOf, type PayableKind, SETTLEMENT } from '../money/settlements.ts';
import { type Evidence, readRow } from './evidence.ts';
import { findEntry } from './vat-entries.ts';
import { readSource, type VatSource } from './vat-posted-source.ts';

/**
 * VAT of what was never paid. A supplier gets it back once the customer has owed for six months, and repays it if the money comes
 * after all; a customer who owes that long repays what was claimed, and claims it again on paying. Both go by the share of the
 * document that is unpaid.
 */
export const CLAIMS = {
  bad_debt: { claim: 'bad_debt_relief', back: 'bad_debt_relief_repayment', families: ['sale', 'invoice'] },
  unpaid_supplier: {
    claim: 'unpaid_supplier_repayment',
    back: 'unpaid_supplier_reclaim',
    families: ['purchase', 'bill'],
  },
} as const;

export type ClaimKind = keyof typeof CLAIMS;

export const isOfDebt = (policy: string): boolean =>
  Object.values(CLAIMS).some(({ claim, back }) => policy === claim || policy === back);

type Reading = Pick<ReadCall, 'book' | 'tenant'>;

/** Something that was set against a document. */
export interface Settled {
  readonly day: string;
  readonly amount: bigint;
  /** Goods and credits aren't money. */
  readonly by: 'money' | 'credit';
}

/**
 * What was set against each document, or against this one, by its id. What was taken back still counts until that day, so that
 * earlier days stay as they were reported. A debt that was written off is still owed, but for the goods that came back of it.
 */
export function settledOn({ book, tenant }: Reading, documentId: string | null = null): Map<string, Settled[]> {
  const settled = new Map<string, Settled[]>();
  for (const { document, day, amount, by } of book.all(SETTLED, [tenant.id, documentId, SETTLEMENT])) {
    const of = settled.get(String(document)) ?? [];
    settled.set(String(document), of);
    of.push({ day: String(day), amount: BigInt(Number(amount)), by: by as Settled['by'] });
  }
  return settled;
}

/** Where a sale was taken back with its money, only the entry of the payment still tells what that had paid. */
const SETTLED = `
  WITH given_up AS MATERIALIZED (
    SELECT content ->> 'settlement_id' AS id FROM server_documents
      WHERE kind = 'write_off' AND content ->> 'settlement_id' IS NOT NULL
  ), parts AS (
    SELECT payment_id, COALESCE(sale_id, purchase_id) AS document, amount_minor AS amount FROM payment_allocations
      WHERE tenant_id = ?1 AND (?2 IS NULL OR sale_id = ?2 OR purchase_id = ?2) AND payment_id NOT IN given_up
    UNION ALL SELECT payment_id, document_id, amount_minor FROM payment_document_allocations
      WHERE tenant_id = ?1 AND (?2 IS NULL OR document_id = ?2) AND payment_id NOT IN given_up
  ), gone AS MATERIALIZED (
    SELECT p.id, p.method, e.id AS entry_id, e.entry_date AS day, r.entry_date AS until FROM payments p
      JOIN journal_entries e ON e.source_id = CASE WHEN p.method <> ?3 THEN p.id ELSE (
        SELECT w.id FROM payment_allocations a JOIN server_documents w ON w.source_id = COALESCE(a.sale_id, a.purchase_id)
          WHERE a.payment_id = p.id AND w.content ->> 'settlement_id' = p.id
        UNION ALL SELECT w.id FROM payment_document_allocations a JOIN server_documents w ON w.source_id = a.document_id
          WHERE a.payment_id = p.id AND w.content ->> 'settlement_id' = p.id) END
      JOIN journal_entries r ON r.source_type = 'reversal' AND r.source_id = e.id AND r.entry_date > e.entry_date
    WHERE p.tenant_id = ?1 AND p.sync_state = 'deleted' AND p.id NOT IN given_up
      AND (p.method = ?3 OR e.source_type = 'payment')
    GROUP BY p.id
  ), paid AS (
    SELECT a.payment_id, p.method, a.document, a.amount, p.payment_date AS day, NULL AS until, p.rowid AS place
      FROM parts a JOIN payments p ON p.id = a.payment_id AND p.sync_state <> 'deleted'
    UNION ALL SELECT g.id, g.method, a.document, a.amount, g.day, g.until, 0 FROM gone g JOIN parts a ON a.payment_id = g.id
    UNION ALL SELECT g.id, g.method, t.value ->> 'id', t.value ->> 'amount', g.day, g.until, 0 FROM gone g
      JOIN journal_aging_context c ON c.entry_id = g.entry_id, json_each(c.context, '$.targets') t
      WHERE (?2 IS NULL OR t.value ->> 'id' = ?2)
        AND NOT EXISTS (SELECT 1 FROM parts a WHERE a.payment_id = g.id AND a.document = t.value ->> 'id')
    UNION ALL SELECT r.id, ?3, r.source_id, part.value ->> 'amount_minor', r.document_date, (
        SELECT v.entry_date FROM journal_entries e JOIN journal_entries v ON v.source_type = 'reversal' AND v.source_id = e.id
          WHERE e.source_type = 'return' AND e.source_id = r.id), r.rowid
      FROM server_documents r, json_each(r.content, '$.written_off') part
      WHERE r.kind = 'return' AND (?2 IS NULL OR r.source_id = ?2)
  )
  SELECT document, day, amount, iif(method = ?3, 'credit', 'money') AS "by"
  FROM (SELECT * FROM paid UNION ALL SELECT payment_id, method, document, -amount, until, NULL, place FROM paid WHERE until IS NOT NULL)
  ORDER BY day, place`;

/** What a document came to, with the VAT that was charged or claimed back on it. */
export const totalsOf = ({ lines }: Pick<VatSource, 'lines'>) => ({
  total: sum(lines.map(({ row }) => BigInt(row.line_net) + BigInt(row.charged_tax))),
  vat: sum(lines.map(({ row }) => BigInt(row.line_tax))),
});

const WAIT = { months: 6 };
/** A customer's bad debt can be claimed for four years after the wait. */
const LIMIT = { months: 54 };

interface Debt {
  readonly source: VatSource;
  readonly taxPoint: string;
  readonly dueDate: string;
  readonly total: bigint;
  readonly vat: bigint;
  readonly settled: readonly Settled[];
  /** The day on which the document itself was taken back. */
  readonly takenBackOn: string | null;
}

export function debtOf(call: Reading, kind: ClaimKind, original: Evidence): Debt {
  const source = readSource(call, String(original.source_entry_id));
  const { family, documentId, documentDate } = source;
  if (!CLAIMS[kind].families.some((one) => one === family)) {
    const [one, other] = CLAIMS[kind].families;
    refuse(422, 'UK_VAT_ORIGINAL_KIND', `This adjustment needs an original ${one} or ${other}.`);
  }
  const { book } = call;
  const table = family === 'sale' ? 'sales' : 'purchases';
  const column = family === 'sale' ? 'customer_id' : 'supplier_id';
  const isOwn = family === 'invoice' || family === 'bill';
  // Without a party it was paid at once.
  const isOwed = isOwn || book.get(`SELECT 1 FROM ${table} WHERE id = ? AND ${column} IS NOT NULL`, [documentId]);
  if (!isOwed) refuse(422, 'UK_VAT_DEBT_PAID', 'This document was paid at once, so nothing is owed on it.');
  return {
    source,
    taxPoint: String(original.payload.tax_point),
    dueDate: dueDateOf(call, family as PayableKind, documentId) ?? documentDate,
    ...totalsOf(source),
    settled: settledOn(call, documentId).get(documentId) ?? [],
    takenBackOn: findEntry(call, source.entryId).reversedOn,
  };
}

/** Nothing is owed once the document is taken back. */
function unpaidOn({ total, settled, takenBackOn }: Debt, day: string): bigint {
  if (takenBackOn && takenBackOn <= day) return 0n;
  const left = total - sum(settled.filter((one) => one.day <= day).map(({ amount }) => amount));
  return left > 0n ? left : 0n;
}

/** The VAT on what of a document is unpaid on a day. */
const unpaidVat = (debt: Debt, day: string): bigint =>
  debt.total === 0n ? 0n : divRound(debt.vat * unpaidOn(debt, day), debt.total);

/** The day from which a debt is owed: the later of both. */
const owedFrom = ({ taxPoint, dueDate }: Pick<Debt, 'taxPoint' | 'dueDate'>): string =>
  [taxPoint, dueDate].sort()[1] as string;

/** The day from which VAT of an unpaid document counts as unpaid. */
export const waitEnds = (debt: Pick<Debt, 'taxPoint' | 'dueDate'>): string => shift(owedFrom(debt), WAIT);

/** Refuses a claim that comes too early or too late, or for what is no longer owed. */
export function needClaimDay(kind: ClaimKind, debt: Debt, day: string): void {
  const from = waitEnds(debt);
  if (debt.takenBackOn && debt.takenBackOn <= day) {
    refuse(422, 'UK_VAT_DEBT_TAKEN_BACK', 'This document was taken back, and its VAT with it: nothing is owed on it.');
  }
  if (day < from) {
    refuse(
      422,
      'UK_VAT_DEBT_TOO_EARLY',
      `VAT on this document can be adjusted from ${from} on, if it is still unpaid.`,
    );
  }
  const last = shift(owedFrom(debt), LIMIT);
  if (kind === 'bad_debt' && day > last) {
    refuse(422, 'UK_VAT_DEBT_TOO_LATE', `Relief for this debt could be claimed until ${last}.`);
  }
}

/** A journal that adjusts the VAT of a document: its reviewed evidence, and the VAT that it moved. */
export interface Claim {
  readonly evidence: Evidence;
  readonly policy: string;
  readonly day: string;
  readonly amount: bigint;
}

/** The reviewed adjustments of a document, or of all, oldest first. `moved` is what each one's journal moved. */
export function claimsOn({ book }: Reading, kind: ClaimKind, originalId: string | null, until: string): Claim[] {
  const { claim, back } = CLAIMS[kind];
  return book
    .all(
      `SELECT * FROM server_uk_latest_evidence WHERE kind = 'source' AND payload ->> 'policy' IN (?1, ?2)
         AND payload ->> 'status' = 'reviewed' AND payload ->> 'tax_point' <= ?4
         AND (?3 IS NULL OR payload ->> 'original_entry_id' = ?3)
         AND NOT EXISTS (SELECT 1 FROM journal_entries r WHERE r.source_type = 'reversal'
           AND r.source_id = source_entry_id AND r.entry_date <= ?4) ORDER BY payload ->> 'tax_point', seq`,
      [claim, back, originalId, until],
    )
    .map(readRow)
    .map((evidence) => ({
      evidence,
      policy: String(evidence.payload.policy),
      day: String(evidence.payload.tax_point),
      amount: BigInt(String(evidence.payload.moved_minor)),
    }));
}

/** Where the VAT of a debt stands on a day: what was claimed of it and given back, and what has to be given back in all. */
export function standingOf(kind: ClaimKind, debt: Debt, claims: readonly Claim[], day: string) {
  const { claim, back } = CLAIMS[kind];
  const of = (wanted: string) => claims.filter(({ policy, day: on }) => policy === wanted && on <= day);
  const amountOf = (some: readonly Claim[]) => sum(some.map(({ amount }) => amount));
  const [first] = of(claim);
  const relief = amountOf(of(claim));
  const unpaid = first ? unpaidOn(debt, first.day) : 0n;
  return {
    claimedOn: first?.day,
    relief,
    unpaid,
    paidAfter: unpaid - unpaidOn(debt, day),
    due: relief - unpaidVat(debt, day),
    repaid: amountOf(of(back)),
  };
}
