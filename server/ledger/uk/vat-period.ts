import { sum } from '../../../packages/shared/decimal.ts';
import { Refusal } from '../../http/refusal.ts';
import type { ReadCall } from '../../http/route.ts';
import type { Evidence, Payload } from './evidence.ts';
import { notionalVat } from './vat-adjustments.ts';
import { adjusted, type Counted, countLine } from './vat-boxes.ts';
import { isOfDebt } from './vat-debts.ts';
import { type Entry, entriesIn, evidenceIn, findEntry, latestOf, type VatDays } from './vat-entries.ts';
import { journalData, readJournal } from './vat-journal-entry.ts';
import { isPlacedBySystem } from './vat-journal-proof.ts';
import { checkJournal } from './vat-journals.ts';
import { type PaidPart, paidParts } from './vat-paid-parts.ts';
import { isSupply, lineKeyOf, type Side } from './vat-posted-source.ts';
import { linesOf, SELF_CHARGED } from './vat-sources.ts';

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
  /** The evidence is of the journal that this one took back. */
  readonly isTakenBack?: true;
}

type Reading = Pick<ReadCall, 'book' | 'tenant' | 'now' | 'today'>;

export function readPeriod(call: Reading, days: VatDays): PeriodRecord {
  const partsOf = paidParts(call, days.to);
  const entries = new Map(entriesIn(call, days).map((entry) => [entry.id, entry]));
  const evidence = new Map(
    evidenceIn(call, days, partsOf !== undefined).map((one) => [String(one.source_entry_id), one]),
  );
  const found = openFindings(days);
  const ledger = { output: 0n, input: 0n };
  for (const entry of entries.values()) {
    const one = evidence.get(entry.id);
    if (!isLeftOut(call, entry, one)) {
      ledger.output += entry.output;
      ledger.input += entry.input;
    }
    // Earlier releases took bank charges for journals. They are supplies, whatever their evidence says.
    if (!one || (isJournal(one) && isSupply(call, entry))) placeEntry(call, found, entry, partsOf);
    else if (isJournal(one)) countJournal(call, found, entry, one);
    else if (isReviewed(one)) found.coverage.add(entry.id);
    else if (!entry.reversedOn) {
      const codes = Array.isArray(one.payload.exceptions) ? one.payload.exceptions.map(String) : [];
      for (const code of codes.length > 0 ? codes : [DRAFT]) found.open(code, entry);
    }
  }
  for (const [entryId, one] of evidence) {
    if (isJournal(one)) continue;
    const taxPoint = String(one.payload.tax_point);
    const entry = entries.get(entryId);
    if (isReviewed(one)) {
      countSupply(call, found, { entryId, taxPoint, entry }, one, partsOf);
    } else if (!entry && found.isIn(taxPoint)) {
      // It was posted in another period, but its draft says that it belongs here.
      found.open(DRAFT, { id: entryId, day: taxPoint });
    }
  }
  for (const [lineKey, { due, at }] of found.selfDue) {
    if (due !== 0n && selfCharged(found, lineKey) === 0n) {
      found.open('UK_VAT_REVERSE_CHARGE_JOURNAL_REQUIRED', at, due);
    }
  }
  const { counted, exceptions, coverage, journals } = found;
  return { counted, exceptions, coverage: [...coverage], journals, ledger };
}

const openFindings = ({ from, to }: VatDays) => {
  const exceptions: VatException[] = [];
  const coverage = new Set<string>();
  return {
    counted: [] as Counted[],
    journals: [] as ReviewedJournal[],
    /** What the business has to charge itself in the period, by the line that it is for. */
    selfDue: new Map<string, { readonly due: bigint; readonly at: Pick<Entry, 'id' | 'day'> }>(),
    exceptions,
    coverage,
    isIn: (day: string | null | undefined) => Boolean(day) && String(day) >= from && String(day) <= to,
    open(code: string, { id, day }: Pick<Entry, 'id' | 'day'>, required?: bigint): void {
      coverage.add(id);
      exceptions.push({
        code,
        accounting_date: day,
        entry_id: id,
        ...(required !== undefined && { required_minor: String(required) }),
      });
    },
  };
};
type Findings = ReturnType<typeof openFindings>;

const DRAFT = 'UK_VAT_SOURCE_DRAFT';
const NO_SOURCE = 'UK_VAT_SOURCE_EVIDENCE_REQUIRED';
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

/** An entry without evidence of its own: what it needs, unless it follows from another one or is no supply by its nature. */
function placeEntry(call: Reading, found: Findings, entry: Entry, partsOf: ReturnType<typeof paidParts>): void {
  const { type, sourceId, movesVat, reversedOn } = entry;
  if (type === 'reversal' && sourceId) {
    const known = latestOf(call, sourceId);
    if (!known || !isReviewed(known) || derive(call, found, entry, known, partsOf)) return;
    if (isSupply(call, findEntry(call, sourceId))) found.open(NO_SOURCE, entry);
    return;
  }
  // What nobody reviewed and somebody took back was a mistake, and never counted: neither it nor its reversal.
  if (reversedOn) return;
  if (isSupply(call, entry)) found.open(NO_SOURCE, entry);
  else if (movesVat || !isPlacedBySystem(type)) found.open(NO_EVIDENCE, entry);
}

/** What follows from the evidence of the entry that is taken back: of goods that had come back, and of journals. */
function derive(
  call: Reading,
  found: Findings,
  { id, day }: Entry,
  evidence: Evidence,
  partsOf: ReturnType<typeof paidParts>,
): boolean {
  const { payload, source_entry_id } = evidence;
  const reversalOf = String(source_entry_id);
  if (payload.source_kind === 'partial_return') {
    // Where VAT counts as it is paid, only what went back for the goods was taken off.
    const parts = partsOf?.(evidence) ?? [{ day, of: (whole: bigint) => whole }];
    const counted = Array.isArray(parts) ? parts.filter((part) => part.day <= day) : [];
    const takenOff = (whole: bigint) => sum(counted.map((part) => part.of(whole)));
    const lines = (counted.length > 0 ? linesOf(evidence) : []).map((line) => countLine(id, day, line));
    const suppliedOn = daySupplied(call, evidence);
    found.counted.push(
      ...lines.map((line) => ({
        ...line,
        suppliedOn,
        reversalOf,
        net: -takenOff(line.net),
        tax: -takenOff(line.tax),
      })),
    );
  } else if (payload.source_kind === 'adjustment') {
    const { moved } = readJournal(call, id);
    found.journals.push({ evidence, moved, isTakenBack: true });
    const lines = adjusted(id, String(payload.policy), day, moved);
    found.counted.push(...lines.map((line) => ({ ...line, reversalOf })));
  } else if (payload.source_kind !== 'exclusion') return false;
  found.coverage.add(id);
  return true;
}

function countJournal(call: Reading, found: Findings, entry: Entry, evidence: Evidence): void {
  const data = journalData(evidence.payload);
  if (data.status === 'draft') {
    if (!entry.reversedOn) found.open(draftCode(evidence.payload), entry);
    return;
  }
  // Taking it back counts on its own day.
  const journal = { ...readJournal(call, entry.id), isReversed: false };
  // What a debt came to was checked when it was claimed. What has changed since is given back, or claimed, on a later day.
  if (!isOfDebt(data.policy) && checkJournal(call, journal, data, data.replacement_rate_review_id) instanceof Refusal) {
    const isExclusion = data.source_kind === 'exclusion';
    found.open(isExclusion ? 'UK_VAT_EXCLUSION_PROOF_REQUIRED' : 'UK_VAT_JOURNAL_EVIDENCE_REQUIRED', entry);
    return;
  }
  found.coverage.add(entry.id);
  found.journals.push({ evidence, moved: journal.moved });
  found.counted.push(...adjusted(entry.id, data.policy, entry.day, journal.moved));
}

interface Supply {
  readonly entryId: string;
  readonly taxPoint: string;
  /** The supply's entry, where it was posted in the period. */
  readonly entry: Entry | undefined;
}

/** Counts the lines of reviewed evidence on their tax point, or by what was paid. */
function countSupply(
  call: Reading,
  found: Findings,
  { entryId, taxPoint, entry }: Supply,
  evidence: Evidence,
  partsOf: ReturnType<typeof paidParts> | undefined,
): void {
  const atOnce: readonly PaidPart[] = [{ day: taxPoint, of: (whole) => whole }];
  const byPayment = partsOf?.(evidence) ?? atOnce;
  if (typeof byPayment === 'string') {
    if (entry) found.open(byPayment, entry);
    return;
  }
  const counts = [...atOnce, ...byPayment].some(({ day }) => found.isIn(day));
  const suppliedOn = counts ? daySupplied(call, evidence) : taxPoint;
  for (const line of linesOf(evidence)) {
    const isSelfCharged = SELF_CHARGED.includes(line.treatment);
    for (const part of (isSelfCharged ? atOnce : byPayment).filter(({ day }) => found.isIn(day))) {
      const whole = countLine(entryId, part.day, line);
      found.coverage.add(entryId);
      found.counted.push({ ...whole, suppliedOn, net: part.of(whole.net), tax: part.of(whole.tax) });
    }
    const due = line.side === 'input' && found.isIn(taxPoint) ? notionalVat(line) : 0n;
    if (due === 0n) continue;
    // Taken back, it is no longer due, and neither is the journal.
    const { type, sourceId } = findEntry(call, entryId);
    const lineKey = type === 'reversal' && sourceId ? lineKeyOf(sourceId, line.posted_row) : line.line_key;
    const before = found.selfDue.get(lineKey)?.due ?? 0n;
    found.selfDue.set(lineKey, { due: before + due, at: { id: entryId, day: entry?.day ?? taxPoint } });
  }
}

/** The day of a supply; for what is taken back, or comes back, the tax point that it had when it was supplied. */
function daySupplied(call: Reading, { payload, source_entry_id }: Evidence): string {
  const { type, sourceId } = findEntry(call, String(source_entry_id));
  const original = payload.original_entry_id ?? (type === 'reversal' ? sourceId : null);
  const known = original ? latestOf(call, String(original)) : undefined;
  return String((known?.payload ?? payload).tax_point);
}

const selfCharged = ({ journals }: Findings, lineKey: string): bigint =>
  sum(
    journals
      .filter(({ evidence: { payload } }) => payload.policy === 'reverse_charge')
      .filter(({ evidence: { payload } }) => payload.original_line_key === lineKey)
      .map(({ moved }) => moved.output),
  );

/** What stands on the VAT accounts for another reason than this period's supplies. */
function isLeftOut(call: Reading, { type, sourceId }: Entry, evidence: Evidence | undefined): boolean {
  if (type === 'opening_balance' || (isReviewed(evidence) && evidence?.payload.source_kind === 'exclusion'))
    return true;
  const lines = isReviewed(evidence) ? linesOf(evidence) : [];
  // A journal can pay VAT to HMRC beside something that has none.
  if (lines.length > 0 && lines.every(({ tax_minor }) => tax_minor === '0')) return true;
  if (type !== 'reversal' || !sourceId) return false;
  const original = latestOf(call, sourceId);
  return isReviewed(original) && original?.payload.source_kind === 'exclusion';
}
