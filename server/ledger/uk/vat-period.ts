import type { SqlRow } from '../../../packages/database/sqlite-like.ts';
import { Refusal } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import { type Evidence, type Payload, readRow } from './evidence.ts';
import { notionalVat } from './vat-adjustments.ts';
import { journalData, readJournal } from './vat-journal-entry.ts';
import { checkJournal, isPlacedBySystem } from './vat-journals.ts';
import { type PaidPart, paidParts } from './vat-paid-parts.ts';
import { isSupply, linesOf, SELF_CHARGED, type Side, type VatLine, vatControls } from './vat-sources.ts';

/**
 * What counts in a VAT period. A supply counts by its reviewed evidence on its tax point, a journal on its day. What was posted in
 * the period and has no reviewed evidence is an exception, by its day and entry; it is never counted as nothing.
 */
export interface PeriodRecord {
  readonly counted: readonly Counted[];
  readonly exceptions: readonly VatException[];
  /** Every entry that belongs to the working, settled or not. */
  readonly coverage: readonly string[];
  /** The reviewed journals, each with the VAT that it moved. */
  readonly journals: readonly ReviewedJournal[];
  /** The VAT of the books, by accounting date. */
  readonly ledger: Readonly<Record<Side, bigint>>;
}

export type Box = 'box1' | 'box4' | 'box6' | 'box7';

/** A line of the working. Its VAT adds to the boxes 1 and 4, its price to 6 and 7. */
export interface Counted {
  readonly entryId: string;
  readonly treatment: string;
  readonly taxPoint: string;
  readonly net: bigint;
  readonly tax: bigint;
  readonly boxes: readonly Box[];
  readonly side: Side;
  readonly isCapital?: boolean;
  /** The entry that this one takes back, where that follows from its evidence. */
  readonly reversalOf?: string;
}

export interface VatException {
  readonly code: string;
  readonly accounting_date?: string;
  readonly entry_id?: string;
  /** What a missing journal has to move, and what was moved so far. */
  readonly required_minor?: string;
  readonly posted_minor?: string;
}

export interface ReviewedJournal {
  readonly evidence: Evidence;
  readonly moved: Readonly<Record<Side, bigint>>;
}

export interface VatDays {
  readonly from: string;
  readonly to: string;
}

type Reading = Pick<ReadCall, 'book' | 'tenant' | 'now' | 'today'>;

interface Entry {
  readonly id: string;
  readonly day: string;
  readonly type: string;
  readonly sourceId: string | null;
  readonly output: bigint;
  readonly input: bigint;
  readonly movesVat: boolean;
  /** The day on which it was taken back. */
  readonly reversedOn: string | null;
}

/** By what was paid, where the scheme says so: of everything, or only of what the business sold. */
export type Basis = 'invoice' | 'paid' | 'paid_sales';

export function readPeriod(call: Reading, days: VatDays, basis: Basis): PeriodRecord {
  const entries = new Map(entriesIn(call, days).map((entry) => [entry.id, entry]));
  const evidence = new Map(evidenceIn(call, days, basis).map((one) => [String(one.source_entry_id), one]));
  const counted: Counted[] = [];
  const exceptions: VatException[] = [];
  const coverage = new Set<string>();
  const journals: ReviewedJournal[] = [];
  const ledger = { output: 0n, input: 0n };
  const isIn = (day: string | null | undefined) => Boolean(day) && String(day) >= days.from && String(day) <= days.to;
  const open = (code: string, { id, day }: Pick<Entry, 'id' | 'day'>) => {
    coverage.add(id);
    exceptions.push({ code, accounting_date: day, entry_id: id });
  };

  const countJournal = (entry: Entry, one: Evidence) => {
    const data = journalData(one.payload);
    if (data.status === 'draft') return entry.reversedOn ? undefined : open(draftCode(one.payload), entry);
    // Taking it back counts on its own day.
    const journal = { ...readJournal(call, entry.id), isReversed: false };
    const found = checkJournal(call, journal, data, data.replacement_rate_review_id);
    if (found instanceof Refusal) {
      const isExclusion = data.source_kind === 'exclusion';
      return open(isExclusion ? 'UK_VAT_EXCLUSION_PROOF_REQUIRED' : 'UK_VAT_JOURNAL_EVIDENCE_REQUIRED', entry);
    }
    coverage.add(entry.id);
    journals.push({ evidence: one, moved: journal.moved });
    counted.push(...adjusted(entry.id, data.policy, entry.day, journal.moved));
  };

  /** An entry without evidence of its own. */
  const place = (entry: Entry) => {
    const { id, day, type, sourceId, movesVat, reversedOn } = entry;
    if (type === 'reversal' && sourceId) {
      const original = findEntry(call, sourceId);
      const known = latestOf(call, sourceId);
      if (known && derive(entry, sourceId, known)) return;
      // Both in one period leave nothing, whatever they were.
      if (!isReviewed(known) && isIn(original.day)) return;
      if (isSupply(call, original)) open('UK_VAT_SOURCE_EVIDENCE_REQUIRED', entry);
      return;
    }
    if (isIn(reversedOn)) return;
    if (isSupply(call, entry)) return open('UK_VAT_SOURCE_EVIDENCE_REQUIRED', entry);
    // A journal that nobody explained and somebody took back was a mistake, and never counted.
    if (reversedOn || (!movesVat && isPlacedBySystem(type))) return;
    open(NO_EVIDENCE, { id, day });
  };

  /** What follows from the evidence of the entry that is taken back: of goods that came back, and of journals. */
  const derive = ({ id, day }: Entry, reversalOf: string, { payload }: Evidence): boolean => {
    if (payload.status !== 'reviewed') return false;
    if (payload.source_kind === 'partial_return') {
      const lines = linesOf({ payload }).map((line) => countLine(id, day, line));
      counted.push(...lines.map((line) => ({ ...line, net: -line.net, tax: -line.tax, reversalOf })));
    } else if (payload.source_kind === 'adjustment') {
      const { moved } = readJournal(call, id);
      counted.push(...adjusted(id, String(payload.policy), day, moved).map((line) => ({ ...line, reversalOf })));
    } else if (payload.source_kind !== 'exclusion') return false;
    coverage.add(id);
    return true;
  };

  for (const entry of entries.values()) {
    const one = evidence.get(entry.id);
    if (!isLeftOut(call, entry, one)) {
      ledger.output += entry.output;
      ledger.input += entry.input;
    }
    if (!one) place(entry);
    else if (isJournal(one)) countJournal(entry, one);
    else if (!isReviewed(one)) {
      const codes = Array.isArray(one.payload.exceptions) ? one.payload.exceptions.map(String) : [];
      for (const code of codes.length > 0 ? codes : ['UK_VAT_SOURCE_DRAFT']) open(code, entry);
    } else coverage.add(entry.id);
  }

  const parts = basis === 'invoice' ? undefined : paidParts(call);
  const selfCharged = new Set(
    journals.map(({ evidence: { payload } }) => `${payload.original_entry_id} ${payload.original_line_key}`),
  );
  for (const [entryId, one] of evidence) {
    if (isJournal(one)) continue;
    const taxPoint = String(one.payload.tax_point);
    const day = entries.get(entryId)?.day ?? taxPoint;
    if (!isReviewed(one)) {
      // It was posted in another period, but its draft says that it belongs here.
      if (isIn(taxPoint) && !entries.has(entryId)) open('UK_VAT_SOURCE_DRAFT', { id: entryId, day });
      continue;
    }
    const lines = linesOf(one);
    const atOnce: PaidPart[] = [{ day: taxPoint, of: (whole) => whole }];
    const byPayment = parts && (basis === 'paid' || lines[0]?.side === 'output') ? parts(one) : atOnce;
    if (typeof byPayment === 'string') {
      if (entries.has(entryId)) open(byPayment, { id: entryId, day });
      continue;
    }
    for (const line of lines) {
      const paid = SELF_CHARGED.includes(line.treatment) ? atOnce : byPayment;
      for (const part of paid.filter((each) => isIn(each.day))) {
        coverage.add(entryId);
        const whole = countLine(entryId, part.day, line);
        counted.push({ ...whole, net: part.of(whole.net), tax: part.of(whole.tax) });
      }
      const isOpen = line.side === 'input' && notionalVat(line) !== 0n && isIn(taxPoint);
      if (isOpen && !selfCharged.has(`${entryId} ${line.line_key}`)) {
        open('UK_VAT_REVERSE_CHARGE_JOURNAL_REQUIRED', { id: entryId, day });
      }
    }
  }
  return { counted, exceptions, coverage: [...coverage], journals, ledger };
}

const NO_EVIDENCE = 'UK_VAT_NON_DOCUMENT_SOURCE_REVIEW_REQUIRED';

const isReviewed = (evidence: Evidence | undefined): boolean => evidence?.payload.status === 'reviewed';
const isJournal = ({ payload }: Evidence): boolean =>
  payload.source_kind === 'adjustment' || payload.source_kind === 'exclusion';

function draftCode({ source_kind, exceptions }: Payload): string {
  if (source_kind === 'exclusion') return 'UK_VAT_EXCLUSION_PROOF_REQUIRED';
  const unsupported = 'UK_VAT_ADJUSTMENT_POLICY_UNSUPPORTED';
  return Array.isArray(exceptions) && exceptions.includes(unsupported)
    ? unsupported
    : 'UK_VAT_JOURNAL_EVIDENCE_REQUIRED';
}

/** Where the price of a line goes; its VAT goes with that of its side. */
const BOXES: Readonly<Record<Side, Readonly<Record<string, readonly Box[]>>>> = {
  output: {
    standard_20: ['box1', 'box6'],
    reduced_5: ['box1', 'box6'],
    zero_rated: ['box6'],
    exempt: ['box6'],
    domestic_reverse_charge: ['box6'],
    outside_scope: ['box6'],
  },
  input: {
    standard_20: ['box4', 'box7'],
    reduced_5: ['box4', 'box7'],
    zero_rated: ['box7'],
    exempt: ['box7'],
    domestic_reverse_charge: ['box7'],
    import_postponed: ['box7'],
    // Services from abroad count as supplied by their buyer too.
    reverse_charge: ['box6', 'box7'],
    outside_scope: ['box7'],
  },
};

function countLine(entryId: string, taxPoint: string, line: VatLine): Counted {
  const { side, treatment, base_policy, net_minor, tax_minor, posted_row } = line;
  return {
    entryId,
    taxPoint,
    treatment,
    side,
    net: BigInt(net_minor),
    tax: BigInt(tax_minor),
    boxes: base_policy === 'exclude_non_supply' ? [] : (BOXES[side][treatment] ?? []),
    isCapital: posted_row?.is_capital === true,
  };
}

/** The boxes that a policy moves, each by the VAT of a side. Those of the flat rate only bring the books to what the scheme says. */
const MOVED_BOXES: Readonly<Record<string, Side>> = {
  partial_exemption: 'input',
  capital_goods_adjustment: 'input',
  bad_debt_relief: 'input',
  bad_debt_relief_repayment: 'output',
  unpaid_supplier_repayment: 'input',
  unpaid_supplier_reclaim: 'input',
};

function adjusted(entryId: string, policy: string, taxPoint: string, moved: ReviewedJournal['moved']): Counted[] {
  const line = { entryId, treatment: policy, taxPoint, net: 0n };
  if (policy === 'reverse_charge') {
    return [{ ...line, side: 'input', tax: moved.input, boxes: ['box1', 'box4'] }];
  }
  const side = MOVED_BOXES[policy];
  return side ? [{ ...line, side, tax: moved[side], boxes: [side === 'output' ? 'box1' : 'box4'] }] : [];
}

/** What stands on the VAT accounts for another reason than this period's supplies. */
function isLeftOut(call: Reading, { type, sourceId }: Entry, evidence: Evidence | undefined): boolean {
  if (type === 'opening_balance' || (isReviewed(evidence) && evidence?.payload.source_kind === 'exclusion'))
    return true;
  if (type !== 'reversal' || !sourceId) return false;
  const original = latestOf(call, sourceId);
  return isReviewed(original) && original?.payload.source_kind === 'exclusion';
}

const ENTRY = `SELECT e.id, e.entry_date, COALESCE(e.source_type, 'manual') AS type, e.source_id,
  (SELECT r.entry_date FROM journal_entries r WHERE r.tenant_id = e.tenant_id AND r.source_type = 'reversal'
    AND r.source_id = e.id) AS reversed_on`;

function entriesIn({ book, tenant }: Reading, { from, to }: VatDays): Entry[] {
  const { output, input } = vatControls({ book, tenant });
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

const entryOf = (row: SqlRow) => ({
  id: String(row.id),
  day: String(row.entry_date),
  type: String(row.type),
  sourceId: row.source_id === null ? null : String(row.source_id),
  reversedOn: row.reversed_on === null ? null : String(row.reversed_on),
});

const findEntry = ({ book, tenant }: Reading, id: string) =>
  entryOf(book.get(`${ENTRY} FROM journal_entries e WHERE e.tenant_id = ? AND e.id = ?`, [tenant.id, id]) ?? {});

/** The latest evidence of what was posted in the period, and of what counts in it. */
const evidenceIn = ({ book, tenant }: Reading, { from, to }: VatDays, basis: Basis): Evidence[] =>
  book
    .all(
      `SELECT v.* FROM server_uk_latest_evidence v JOIN journal_entries e ON e.id = v.source_entry_id AND e.tenant_id = ?1
       WHERE v.kind = 'source' AND (?4 OR e.entry_date BETWEEN ?2 AND ?3 OR v.payload ->> 'tax_point' BETWEEN ?2 AND ?3)
       ORDER BY v.payload ->> 'tax_point', e.rowid`,
      [tenant.id, from, to, basis === 'invoice' ? 0 : 1],
    )
    .map(readRow);

function latestOf({ book }: Reading, entryId: string): Evidence | undefined {
  const row = book.get("SELECT * FROM server_uk_latest_evidence WHERE kind = 'source' AND source_entry_id = ?", [
    entryId,
  ]);
  return row && readRow(row);
}
