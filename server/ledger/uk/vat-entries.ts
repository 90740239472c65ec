/*
 * Reads final journal entries of a period with what each adds to the VAT accounts, and looks up
 * the evidence and the names that belong to them. A listed entry and one found by its id share one
 * SELECT head and one row mapping, so both describe an entry in the same way. Which accounts hold
 * VAT is asked of vatControls at each reading and handed to SQL as JSON arrays.
 */
import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import type { ReadCall } from '../../http/route.ts';
import { type Evidence, readRow } from './evidence.ts';
import { vatControls } from './vat-journal-proof.ts';

/** The journal as a VAT period reads it, and the evidence that is kept of it. */
export interface VatDays {
  /**
   * Both days belong to the period, since the queries compare with BETWEEN.
   */
  readonly from: string;
  readonly to: string;
}

type Reading = Pick<ReadCall, 'book' | 'tenant'>;

export interface Entry {
  readonly id: string;
  readonly day: string;
  readonly type: string;
  readonly sourceId: string | null;
  /**
   * Credits less debits on the output accounts, in minor units: 2000 credited and 500 debited give
   * 1500n.
   */
  readonly output: bigint;
  /**
   * Debits less credits, the other way round from output, so that VAT claimed back is positive.
   */
  readonly input: bigint;
  /**
   * True as soon as one line stands on a VAT account, even if the sums cancel out: 500 debited and
   * 500 credited there give 0n, but still true.
   */
  readonly movesVat: boolean;
  /** The day on which it was taken back. */
  readonly reversedOn: string | null;
}

/**
 * Stops before FROM, so that a caller can add columns of its own. The caller must name the table
 * e, because the subquery for the reversal refers to it.
 */
const ENTRY = `SELECT e.id, e.entry_date, COALESCE(e.source_type, 'manual') AS type, e.source_id,
  (SELECT r.entry_date FROM journal_entries r WHERE r.tenant_id = e.tenant_id AND r.source_type = 'reversal'
    AND r.source_id = e.id) AS reversed_on`;

export function entriesIn({ book, tenant }: Reading, { from, to }: VatDays): Entry[] {
  const { output, input } = vatControls({ book, tenant });
  // The join drops an entry without lines, and the grouping leaves one row for each entry. Sums
  // come as text because a JavaScript number is exact only up to 2^53 - 1. Without VAT accounts
  // the arrays are empty, and both sums are 0.
  return book
    .all(
      `${ENTRY}, CAST(COALESCE(SUM(iif(l.account_id IN (SELECT value FROM json_each(?4)), l.credit_minor - l.debit_minor, 0)), 0) AS TEXT) AS output,
         CAST(COALESCE(SUM(iif(l.account_id IN (SELECT value FROM json_each(?5)), l.debit_minor - l.credit_minor, 0)), 0) AS TEXT) AS input,
         MAX(l.account_id IN (SELECT value FROM json_each(?4)) OR l.account_id IN (SELECT value FROM json_each(?5))) AS moves
       FROM journal_entries e JOIN journal_lines l ON l.journal_entry_id = e.id
       WHERE e.tenant_id = ?1 AND e.entry_date BETWEEN ?2 AND ?3 AND e.state = 'final'
       GROUP BY e.id ORDER BY e.entry_date, e.rowid`,
      [tenant.id, from, to, JSON.stringify([...output]), JSON.stringify([...input])],
    )
    .map((row) => ({
      ...entryOf(row),
      output: BigInt(String(row.output)),
      input: BigInt(String(row.input)),
      movesVat: row.moves === 1,
    }));
}

/**
 * Null is kept apart, as String(null) would give the text 'null'.
 */
const entryOf = (row: SqlRow) => ({
  id: String(row.id),
  day: String(row.entry_date),
  type: String(row.type),
  sourceId: row.source_id === null ? null : String(row.source_id),
  reversedOn: row.reversed_on === null ? null : String(row.reversed_on),
});

/**
 * Finds an entry on any day and in any state, whereas entriesIn takes only final ones of the
 * period. It carries no amounts.
 */
export const findEntry = ({ book, tenant }: Reading, id: string) =>
  entryOf(book.get(`${ENTRY} FROM journal_entries e WHERE e.tenant_id = ? AND e.id = ?`, [tenant.id, id]) ?? {});

/** The latest evidence of what was posted in the period and of what counts in it; or of everything. */
export const evidenceIn = ({ book, tenant }: Reading, { from, to }: VatDays, isAll: boolean): Evidence[] =>
  book
    .all(
      `SELECT v.* FROM server_uk_latest_evidence v JOIN journal_entries e ON e.id = v.source_entry_id AND e.tenant_id = ?1
       WHERE v.kind = 'source' AND (?4 OR e.entry_date BETWEEN ?2 AND ?3 OR v.payload ->> 'tax_point' BETWEEN ?2 AND ?3)
       ORDER BY v.payload ->> 'tax_point', e.rowid`,
      [tenant.id, from, to, isAll ? 1 : 0],
    )
    .map(readRow);

/** What people know these entries and the VAT accounts by: the number of the document, the code and name of the account. */
export function namesOf({ book, tenant }: Reading, entryIds: readonly unknown[]): Readonly<Record<string, string>> {
  const { output, input } = vatControls({ book, tenant });
  // Entries and accounts share one record, keyed by id. An entry without a reference gets no key.
  const rows = book.all(
    `SELECT id, reference AS name FROM journal_entries
       WHERE tenant_id = ?1 AND reference <> '' AND id IN (SELECT value FROM json_each(?2))
     UNION ALL SELECT id, code || ' ' || name FROM accounts
       WHERE tenant_id = ?1 AND id IN (SELECT value FROM json_each(?3))`,
    [tenant.id, JSON.stringify(entryIds), JSON.stringify([...output, ...input])],
  );
  return Object.fromEntries(rows.map(({ id, name }) => [String(id), String(name)]));
}

export function latestOf({ book }: Reading, entryId: string): Evidence | undefined {
  const row = book.get("SELECT * FROM server_uk_latest_evidence WHERE kind = 'source' AND source_entry_id = ?", [
    entryId,
  ]);
  return row && readRow(row);
}
