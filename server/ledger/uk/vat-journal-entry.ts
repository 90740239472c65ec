import { day, id, Misfit, oneOf, optional, readBody, record, text, whole } from '../../http/read.ts';
import type { ReadCall } from '../../http/route.ts';
import { sha256Text } from './review-proof.ts';
import { vatProof } from './vat-facts.ts';
import { type JournalLine, journalLines, movedBy } from './vat-journal-proof.ts';
import { readSource, type Side } from './vat-posted-source.ts';
import { wholeText } from './vat-profile.ts';
import { reportedBelowZero } from './vat-reported.ts';

/**
 * Journals that are no supply document. One that moves VAT, or that could be a supply, stays open in the working until somebody has
 * said what it is: an adjustment of VAT under a named policy, or something that is provably no supply.
 */
export interface VatJournal {
  readonly id: string;
  readonly date: string;
  readonly sourceType: string;
  readonly reversalOf: string | null;
  readonly isReversed: boolean;
  readonly isSterling: boolean;
  readonly lines: readonly JournalLine[];
  readonly digest: string;
  /** What it added to the VAT that is owed, and to that which is claimed back. */
  readonly moved: Readonly<Record<Side, bigint>>;
  /** By how much returns before it were below zero on a side. */
  belowZero(side: Side): bigint;
}

export function readJournal(call: Pick<ReadCall, 'book' | 'tenant'>, entryId: string): VatJournal {
  const { book } = call;
  const { digest, accountingDate: date } = readSource(call, entryId);
  const entry = book.get('SELECT source_type, source_id, currency FROM journal_entries WHERE id = ?', [entryId]) ?? {};
  const lines = journalLines(call, entryId);
  const isReversal = entry.source_type === 'reversal';
  return {
    id: entryId,
    date,
    sourceType: String(entry.source_type ?? 'manual'),
    reversalOf: isReversal ? String(entry.source_id) : null,
    isReversed:
      book.get("SELECT 1 FROM journal_entries WHERE source_type = 'reversal' AND source_id = ?", [entryId]) !==
      undefined,
    isSterling: entry.currency === 'GBP',
    lines,
    digest,
    moved: movedBy(lines),
    belowZero: (side) => reportedBelowZero(call, side, date),
  };
}

const capitalGoods = record({
  asset_reference: text(200, { min: 1 }),
  kind: oneOf('land_building', 'computer', 'aircraft', 'ship'),
  cost_minor: wholeText,
  input_vat_minor: wholeText,
  original_use_ppm: wholeText,
  interval_number: whole({ min: 1, max: 10 }),
  interval_use_ppm: wholeText,
  disposal: optional(oneOf('taxable', 'exempt')),
});

export const journalData = record({
  source_kind: oneOf('adjustment', 'exclusion'),
  policy: text(80, { min: 1 }),
  status: oneOf('draft', 'reviewed'),
  source_digest: sha256Text,
  tax_point: day,
  reason: text(1000, { min: 1 }),
  reviewer: text(200, { min: 1 }),
  ...vatProof,
  /** A draft may hold facts that don't add up yet. */
  capital_goods: optional((value) => value),
  original_entry_id: optional(id),
  original_evidence_id: optional(id),
  original_line_key: optional(sha256Text),
  replacement_rate_review_id: optional(id),
});

export type JournalData = ReturnType<typeof journalData>;
export type CapitalGoods = ReturnType<typeof capitalGoods>;

/** The facts of a capital item; refuses those that can't be right. */
export function readCapitalGoods(value: unknown): CapitalGoods {
  return readBody((given) => {
    if (given === undefined) throw new Misfit('needs the capital item');
    return capitalGoods(given);
  }, value);
}
