import { divRound, sum } from '../../../packages/shared/decimal.ts';
import { refuse } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { shift } from '../accounts/periods.ts';
import { dueDateOf, type PayableKind, SETTLEMENT } from '../money/settlements.ts';
import { type Evidence, readRow } from './evidence.ts';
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

type Reading = Pick<ReadCall, 'book' | 'tenant'>;

/** Something that was set against a document. */
export interface Settled {
  readonly day: string;
  readonly amount: bigint;
  /** Goods and credits aren't money; a debt that was written off is still owed. */
  readonly by: 'money' | 'credit' | 'write_off';
}

/** What was set against each document, or against this one, by its id. */
export function settledOn({ book, tenant }: Reading, documentId: string | null = null): Map<string, Settled[]> {
  const rows = book.all(
    `SELECT a.document, p.payment_date AS day, a.amount_minor AS amount, CASE WHEN p.method <> ?3 THEN 'money'
       WHEN EXISTS (SELECT 1 FROM server_documents w WHERE w.source_id = a.document AND w.kind = 'write_off'
         AND w.content ->> 'settlement_id' = p.id) THEN 'write_off' ELSE 'credit' END AS "by"
     FROM (
       SELECT payment_id, COALESCE(sale_id, purchase_id) AS document, amount_minor FROM payment_allocations
         WHERE tenant_id = ?1 AND (?2 IS NULL OR sale_id = ?2 OR purchase_id = ?2)
       UNION ALL SELECT payment_id, document_id, amount_minor FROM payment_document_allocations
         WHERE tenant_id = ?1 AND (?2 IS NULL OR document_id = ?2)
     ) a JOIN payments p ON p.id = a.payment_id AND p.sync_state <> 'deleted' ORDER BY p.payment_date, p.rowid`,
    [tenant.id, documentId, SETTLEMENT],
  );
  const settled = new Map<string, Settled[]>();
  for (const { document, day, amount, by } of rows) {
    const of = settled.get(String(document)) ?? [];
    settled.set(String(document), of);
    of.push({ day: String(day), amount: BigInt(Number(amount)), by: by as Settled['by'] });
  }
  return settled;
}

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
  };
}

const settledUntil = ({ settled }: Debt, day: string, counts: (one: Settled) => boolean): bigint =>
  sum(settled.filter((one) => one.day <= day && counts(one)).map(({ amount }) => amount));

const unpaidOn = (debt: Debt, day: string): bigint =>
  debt.total - settledUntil(debt, day, ({ by }) => by !== 'write_off');

/** From the later of both days on it is owed. */
const owedFrom = ({ taxPoint, dueDate }: Pick<Debt, 'taxPoint' | 'dueDate'>): string =>
  [taxPoint, dueDate].sort()[1] as string;

/** The day from which VAT of an unpaid document counts as unpaid. */
export const waitEnds = (debt: Pick<Debt, 'taxPoint' | 'dueDate'>): string => shift(owedFrom(debt), WAIT);

/** What a claim on that day has to come to. Refuses one that comes too early or too late. */
export function claimOn(kind: ClaimKind, debt: Debt, day: string): bigint {
  const { total, vat } = debt;
  const from = waitEnds(debt);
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
  return total === 0n ? 0n : divRound(vat * unpaidOn(debt, day), total);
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

/** Where a claim stands on a day: what was paid since, and what of the VAT has to go back for it. */
export function standingOf(kind: ClaimKind, debt: Debt, claims: readonly Claim[], day: string) {
  const { claim, back } = CLAIMS[kind];
  const first = claims.find(({ policy }) => policy === claim);
  if (!first) return undefined;
  const unpaid = unpaidOn(debt, first.day);
  const paidAfter = settledUntil(debt, day, (one) => one.by === 'money' && one.day > first.day);
  return {
    claimedOn: first.day,
    relief: first.amount,
    unpaid,
    paidAfter,
    due: unpaid === 0n ? 0n : divRound(first.amount * paidAfter, unpaid),
    repaid: sum(claims.filter(({ policy, day: on }) => policy === back && on <= day).map(({ amount }) => amount)),
  };
}
