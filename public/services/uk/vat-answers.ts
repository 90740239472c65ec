import {
  type Fields,
  fieldsOf,
  isBoolean,
  isCount,
  isDigest,
  isFilledList,
  isFilledText,
  isList,
  isPresent,
  isText,
  sameId,
} from '../answers/answer-reading.ts';
import type { UKVATProfile } from './vat-view.ts';

/** What the server tells the UK VAT workspace. An answer is used whole, or refused with a sentence. */

export function readProfile(answer: unknown): UKVATProfile {
  const { configured, revision, filing_ready, registration, treatments, event } = fieldsOf(answer);
  if (!isBoolean(configured) || !isCount(revision) || filing_ready !== false) {
    throw new Error('The VAT profile response cannot be verified.');
  }
  const { state, identifier } = fieldsOf(registration);
  return {
    configured,
    revision,
    filing_ready,
    registration: { state: isText(state) ? state : 'unknown', identifier: isText(identifier) ? identifier : null },
    treatments: isList(treatments) ? treatments.filter(isText) : [],
    ...(isPresent(event) ? { event: { payload: fieldsOf(fieldsOf(event).payload) } } : {}),
  };
}

/** The VAT working of a period, as the server made it of the main book and the retained evidence. */
export interface UKVATWorking extends Fields, Named {
  readonly exceptions: readonly Fields[];
  /** `box1` to `box9`, in pence. */
  readonly boxes_minor: Fields;
  readonly sources: readonly Fields[];
  /** The places in `sources` of what each box is made of. */
  readonly drilldown: Fields;
  readonly coverage: readonly Fields[];
  readonly working_digest: string;
}

/** An answer with the names of the documents and accounts in it, by their ids. */
interface Named {
  readonly names: unknown;
}

export const nameOf = ({ names }: Named, id: unknown): string => String(fieldsOf(names)[String(id)] ?? id);

const BOX_NAMES = Array.from({ length: 9 }, (_, at) => `box${at + 1}`);

export function readWorking(answer: unknown): UKVATWorking {
  const working = fieldsOf(answer);
  const { currency, filing_ready, working_digest } = working;
  const boxes = fieldsOf(working.boxes_minor);
  const isWhole =
    currency === 'GBP' &&
    filing_ready === false &&
    isFilledText(working_digest) &&
    Object.keys(boxes).length === BOX_NAMES.length &&
    BOX_NAMES.every((name) => name in boxes);
  if (!isWhole) throw new Error(UNVERIFIED);
  return {
    ...working,
    working_digest,
    boxes_minor: boxes,
    drilldown: fieldsOf(working.drilldown),
    exceptions: workingRows(working.exceptions),
    sources: workingRows(working.sources),
    coverage: workingRows(working.coverage),
    names: working.names,
  };
}

/** A list within a working. */
export function workingRows(value: unknown): Fields[] {
  if (!isList(value)) throw new Error(UNVERIFIED);
  return value.map(fieldsOf);
}

/** The lines that make a box. */
export function linesOfBox({ drilldown, sources }: UKVATWorking, box: string): Fields[] {
  const places = drilldown[box];
  if (!isList(places)) throw new Error(UNVERIFIED);
  return places.map((place) => {
    const source = isCount(place) ? sources[place] : undefined;
    if (!source) throw new Error(UNVERIFIED);
    return source;
  });
}

/** The revision that a new review follows. */
export function reviewRevision({ recorded_review: recorded }: UKVATWorking): number {
  const revision = isPresent(recorded) ? fieldsOf(recorded).revision : 0;
  if (!isCount(revision)) throw new Error(UNVERIFIED);
  return revision;
}

const UNVERIFIED = 'The server working is incomplete or cannot be verified.';

/** A posted journal, and what can be said of its VAT. */
export interface UKVATJournalContext {
  readonly entry: {
    readonly id: string;
    readonly entry_date: string;
    readonly lines: readonly Fields[];
    readonly reversal_of: unknown;
  };
  /** What the server proved or supports for this very journal. */
  readonly exclusion_policies: readonly string[];
  readonly adjustment_policies: readonly string[];
  readonly revision: number;
  readonly source_digest: string;
  readonly currency_verified: boolean;
  readonly reversed: boolean;
  /** The evidence that was recorded last. */
  readonly saved: Fields;
}

export function readJournalContext(answer: unknown, asked: string): UKVATJournalContext {
  const context = fieldsOf(answer);
  const { exclusion_policies, adjustment_policies, revision, source_digest, currency_verified, reversed } = context;
  const { id, entry_date, lines, reversal_of } = fieldsOf(context.entry);
  const isVerified =
    isText(id) &&
    sameId(id, asked) &&
    isText(entry_date) &&
    isFilledList(lines) &&
    isList(exclusion_policies) &&
    isList(adjustment_policies) &&
    isCount(revision) &&
    isDigest(source_digest) &&
    isBoolean(currency_verified) &&
    isBoolean(reversed) &&
    context.filing_ready === false &&
    context.external_submission_performed === false;
  if (!isVerified) throw new Error('The original journal evidence cannot be verified.');
  return {
    entry: { id, entry_date, lines: lines.map(fieldsOf), reversal_of },
    exclusion_policies: exclusion_policies.map(String),
    adjustment_policies: adjustment_policies.map(String),
    revision,
    source_digest,
    currency_verified,
    reversed,
    saved: fieldsOf(fieldsOf(context.evidence).payload),
  };
}

/** An ordinary supply with reviewed evidence, which an adjustment can refer to. */
export interface OriginalSupply extends Named {
  readonly entryId: string;
  readonly evidenceId: string;
  readonly lines: readonly Fields[];
}

export function readOriginalSupply(answer: unknown, id: string): OriginalSupply {
  const { event, evidence, names } = fieldsOf(answer);
  const { id: evidenceId, payload } = fieldsOf(evidence);
  const { status, source_kind: kind, lines } = fieldsOf(payload);
  const isOrdinary =
    sameId(fieldsOf(event).entry_id, id) &&
    isText(evidenceId) &&
    status === 'reviewed' &&
    !isPresent(kind) &&
    isFilledList(lines);
  if (!isOrdinary) throw new Error('Choose an ordinary original supply with retained reviewed evidence.');
  return { entryId: id, evidenceId, lines: lines.map(fieldsOf), names };
}
