import { AccountCode } from '../../packages/accounting-core/chart.ts';
import { CodedError } from '../../packages/shared/coded-error.ts';
import { magnitude, sum } from '../../packages/shared/decimal.ts';
import { isSignedDigits } from '../../packages/shared/exact-text.ts';
import { type Fraction, fraction, plus } from '../../packages/shared/fraction.ts';
import { BANDS, type CashFlowBand, cashFlowBand, type FlowAccount, type GroupOf } from './cash-flow-band.ts';

/** Minor units: a big integer, a safe whole number or its digits. */
export type ExactMinor = bigint | number | string;

/** One line of a journal. */
export interface CashFlowRow extends FlowAccount {
  entryId: string;
  date: string;
  accountId?: string | null | undefined;
  partyId?: string | null | undefined;
  currency?: string | null | undefined;
  debitMinor: ExactMinor;
  creditMinor: ExactMinor;
  /** What the payment behind this journal settled. */
  flowSources?: FlowSources | null | undefined;
  /** The journal that this one reverses. */
  reversalOf?: string | null | undefined;
}

export interface FlowSources {
  sources?: readonly FlowSource[];
  /** All that was settled on each control account, by its code: more than the cash when tax was withheld. */
  controlAmounts?: Readonly<Record<string, ExactMinor>>;
}

/** One settled document: the part of the payment that went to it, and what the document was for. */
export interface FlowSource {
  allocationMinor: ExactMinor;
  components?: readonly SourceComponent[];
}

export interface SourceComponent {
  band?: string;
  account?: FlowAccount;
  weightMinor: ExactMinor;
}

export interface CashFlowOptions {
  /** The accounts that are cash: 1000 and 1010 where none are named. */
  cashCodes?: readonly string[] | undefined;
  from?: string | undefined;
  to?: string | undefined;
  groupOf?: GroupOf | undefined;
}

/** Opening and closing count all cash, whatever moved it; the bands hold the movements of the period. */
export interface CashFlowStatement extends Record<CashFlowBand, CashFlowTotals> {
  openingMinor: bigint;
  closingMinor: bigint;
}

export interface CashFlowTotals {
  inflowMinor: bigint;
  outflowMinor: bigint;
}

/** A journal whose cash can't be given to a band, and why. */
export interface CashFlowDoubt {
  entryId: string;
  reason: string;
}

/** A refused statement. `review` names the journals that a person has to look at. */
class CashFlowError extends CodedError {
  override readonly name = 'CashFlowError';
  readonly status = 409;
  readonly review: readonly CashFlowDoubt[] | undefined;

  constructor(code: string, message: string, review?: readonly CashFlowDoubt[]) {
    super(code, message);
    this.review = review;
  }
}

/**
 * The cash-flow statement by purpose: each movement of cash goes to the bands of the accounts on the other side of its
 * journal, or of the documents that it settled. A purpose that isn't proven refuses the statement; with `review` the
 * call answers the doubtful journals instead. The book server decides by the same rule.
 */
export function cashFlowFromRows(
  rows: Iterable<CashFlowRow>,
  options: CashFlowOptions & { review: true },
): { review: CashFlowDoubt[] };
export function cashFlowFromRows(rows: Iterable<CashFlowRow>, options?: CashFlowOptions): CashFlowStatement;
export function cashFlowFromRows(
  rows: Iterable<CashFlowRow>,
  options: CashFlowOptions & { review?: boolean } = {},
): CashFlowStatement | { review: CashFlowDoubt[] } {
  const { openingMinor, closingMinor, entries } = readPeriod(rows, options);
  const bands = { Operating: noFlow(), Investing: noFlow(), Financing: noFlow() };
  const doubts = new Map<string, string>();
  const bandOf = (account: FlowAccount) => cashFlowBand(account, options.groupOf);
  for (const entry of entries.values()) {
    try {
      addFlow(bands, entry, bandOf);
    } catch (error) {
      if (!(error instanceof CashFlowError) || error.code !== CLASSIFICATION_REQUIRED) throw error;
      doubts.set(entry.id, error.message);
    }
  }
  dropReversedPairs(doubts, entries);

  const review = [...doubts].map(([entryId, reason]) => ({ entryId, reason }));
  if (options.review) return { review };
  const [first] = review;
  if (first) {
    const more = review.length > 1 ? ` (${review.length} journals need review)` : '';
    throw new CashFlowError(CLASSIFICATION_REQUIRED, first.reason + more, review);
  }
  return { ...bands, openingMinor, closingMinor };
}

type BandOf = (account: FlowAccount) => CashFlowBand | undefined;

const CLASSIFICATION_REQUIRED = 'CASH_FLOW_CLASSIFICATION_REQUIRED';
const SOURCE_INVALID = 'CASH_FLOW_SOURCE_INVALID';
const CASH_CODES = [AccountCode.Cash, AccountCode.Bank];

/** A journal as far as the period holds it. */
interface Entry {
  id: string;
  flowSources: FlowSources | null | undefined;
  reversalOf: string | null | undefined;
  cashIn: bigint;
  cashOut: bigint;
  counterparts: Counterpart[];
  /** Debit less credit for each account, party and currency. */
  positions: Map<string, bigint>;
}

interface Counterpart {
  account: FlowAccount;
  net: bigint;
}

function readPeriod(rows: Iterable<CashFlowRow>, { cashCodes = [], from = '0000-01-01', to }: CashFlowOptions) {
  const cash = new Set((cashCodes.length > 0 ? cashCodes : CASH_CODES).map(String));
  const entries = new Map<string, Entry>();
  let [openingMinor, closingMinor] = [0n, 0n];

  for (const row of rows) {
    if (to !== undefined && row.date > to) continue;
    const net = exactMinor(row.debitMinor) - exactMinor(row.creditMinor);
    const isCash = cash.has(String(row.code));
    const isEarlier = row.date < from;
    if (isCash) closingMinor += net;
    if (isCash && isEarlier) openingMinor += net;
    if (isEarlier) continue;

    const entry = entries.get(row.entryId) ?? openEntry(row);
    entries.set(entry.id, entry);
    const position = JSON.stringify([row.accountId || row.code, row.partyId || '', row.currency || '']);
    entry.positions.set(position, (entry.positions.get(position) ?? 0n) + net);
    if (!isCash) entry.counterparts.push({ account: row, net });
    else if (net > 0n) entry.cashIn += net;
    else entry.cashOut -= net;
  }
  return { openingMinor, closingMinor, entries };
}

function openEntry({ entryId, flowSources, reversalOf }: CashFlowRow): Entry {
  return {
    id: entryId,
    flowSources,
    reversalOf,
    cashIn: 0n,
    cashOut: 0n,
    counterparts: [],
    positions: new Map(),
  };
}

/** Adds the cash that a journal moved to the bands, or fails before it adds anything. */
function addFlow(bands: Record<CashFlowBand, CashFlowTotals>, entry: Entry, bandOf: BandOf): void {
  const { cashIn, cashOut, counterparts } = entry;
  if (cashIn > 0n && cashOut > 0n && counterparts.some(({ net }) => net !== 0n)) {
    throw doubt(
      'A journal combines cash receipts and payments without separate economic evidence. Split or review the cash movements.',
    );
  }
  const isIncoming = cashIn > cashOut;
  const cash = magnitude(cashIn - cashOut);
  if (cash === 0n) return;

  const targets = counterparts
    .map(({ account, net }) => ({ account, amount: isIncoming ? -net : net }))
    .filter(({ amount }) => amount > 0n);
  const whole = sum(targets.map(({ amount }) => amount));
  if (whole === 0n) throw doubt('Cash movement has no economic counterpart. Review its source journal.');

  const weights: Record<CashFlowBand, Fraction> = { Operating: NOTHING, Investing: NOTHING, Financing: NOTHING };
  for (const { account, amount } of targets) {
    const band = bandOf(account);
    const purposes = band ? [{ band, share: ALL }] : settledPurposes(entry.flowSources, account.code, amount, bandOf);
    for (const { band: purpose, share } of purposes) {
      weights[purpose] = plus(weights[purpose], fraction(amount * share.part, share.whole));
    }
  }

  // Rounding down the running total, and not each part, gives every minor unit to exactly one band.
  let reached = NOTHING;
  let given = 0n;
  for (const band of BANDS) {
    reached = plus(reached, weights[band]);
    const givenNow = (cash * reached.part) / (reached.whole * whole);
    bands[band][isIncoming ? 'inflowMinor' : 'outflowMinor'] += givenNow - given;
    given = givenNow;
  }
}

/** What the documents were for that were settled on a control account: shares that add up to 1. */
function settledPurposes(
  evidence: FlowSources | null | undefined,
  code: string,
  amount: bigint,
  bandOf: BandOf,
): { band: CashFlowBand; share: Fraction }[] {
  const sources = evidence?.sources;
  if (!Array.isArray(sources) || sources.length === 0) {
    throw doubt(
      'Cash settlement has no original economic allocation evidence. Review the payment and source documents.',
    );
  }
  const allocated = sum(sources.map((source) => exactMinor(source.allocationMinor)));
  if (allocated !== exactMinor(evidence?.controlAmounts?.[code] ?? amount)) {
    throw doubt('Cash settlement includes an unclassified advance or allocation. Review its original purpose.');
  }
  return sources.flatMap(({ allocationMinor, components = [] }: FlowSource) => {
    const allocation = exactMinor(allocationMinor);
    if (allocation <= 0n) throw new CashFlowError(SOURCE_INVALID, 'Cash flow allocation must be positive');
    if (allocated <= 0n) throw new CashFlowError(SOURCE_INVALID, 'Cash flow source weights are invalid');
    const purposes = sumByPurpose(components, bandOf);
    const document = sum(purposes.map(({ weight }) => weight));
    return purposes.map(({ band, weight }) => ({ band, share: fraction(allocation * weight, allocated * document) }));
  });
}

/** Adds up what a document was for. Its purposes must be known, and none may be outweighed by a correction. */
function sumByPurpose(
  components: readonly SourceComponent[],
  bandOf: BandOf,
): { band: CashFlowBand; weight: bigint }[] {
  const weights = new Map<string | undefined, bigint>();
  for (const { account, band, weightMinor } of components) {
    const purpose = account ? bandOf(account) : band;
    weights.set(purpose, (weights.get(purpose) ?? 0n) + exactMinor(weightMinor));
  }
  const purposes = [...weights].filter(([, weight]) => weight !== 0n);
  if (purposes.some(([, weight]) => weight < 0n)) {
    throw doubt('The source has offsetting economic purposes that require classification.');
  }
  if (purposes.length === 0) {
    throw doubt('The original document purpose is unavailable or uses an unsupported currency.');
  }
  return purposes.map(([purpose, weight]) => {
    const band = BANDS.find((name) => name === purpose);
    if (!band) throw doubt('The original economic account requires classification.');
    return { band, weight };
  });
}

/** A doubtful journal and its exact reversal cancel: neither needs a purpose. */
function dropReversedPairs(doubts: Map<string, string>, entries: ReadonlyMap<string, Entry>): void {
  for (const id of [...doubts.keys()]) {
    const reversal = entries.get(id);
    const original = entries.get(reversal?.reversalOf ?? '');
    if (!reversal || !original || original.reversalOf) continue;
    if (!doubts.has(id) || !doubts.has(original.id) || !cancel(reversal, original)) continue;
    doubts.delete(id);
    doubts.delete(original.id);
  }
}

function cancel(one: Entry, other: Entry): boolean {
  const positions = new Set([...one.positions.keys(), ...other.positions.keys()]);
  return [...positions].every((key) => (one.positions.get(key) ?? 0n) + (other.positions.get(key) ?? 0n) === 0n);
}

const NOTHING: Fraction = { part: 0n, whole: 1n };
const ALL: Fraction = { part: 1n, whole: 1n };

function exactMinor(value: unknown): bigint {
  if (typeof value === 'bigint') return value;
  const isExact = typeof value === 'number' ? Number.isSafeInteger(value) : isSignedDigits(String(value));
  if (!isExact) throw new CashFlowError(SOURCE_INVALID, 'Cash flow requires exact minor amounts');
  return BigInt(String(value));
}

function noFlow(): CashFlowTotals {
  return { inflowMinor: 0n, outflowMinor: 0n };
}

function doubt(reason: string): CashFlowError {
  return new CashFlowError(CLASSIFICATION_REQUIRED, reason);
}
