import { AGEING_BANDS } from '../../shared/ageing-bands.ts';
import { sum } from '../../shared/decimal.ts';
import type { AgeingTarget } from './ageing-targets.ts';
import { compareText, dayNumber, minorOfDigits } from './ageing-values.ts';

/** What one journal entry changed on a party's account. */
export interface AgeingFact {
  entryId: string;
  partyId: string;
  date: string;
  /** The day from which the amount is late. */
  dueDate: string;
  sourceType: string | null;
  sourceId: string | null;
  /** The entry that this one takes back. */
  reversalOf: string | null;
  /** Minor units as text: what adds to the debt is positive; payments and credit notes are negative. */
  amount: string;
  /** What a credit was allocated to. */
  targets: readonly AgeingTarget[];
}

/** What is owed in each of `AGEING_BANDS`; the first is less the credit that is left over. */
export type AgeingBands = [bigint, bigint, bigint, bigint];

/** Documents that a credit can settle, under the kind by which allocations call them. */
const SETTLED_AS: Readonly<Record<string, AgeingTarget['kind']>> = {
  sale: 'sale',
  service_sale: 'sale',
  invoice: 'invoice',
  purchase: 'purchase',
  bill: 'bill',
  // One that is owed to a supplier is a bill of theirs.
  expense: 'bill',
};

export const isDocument = (sourceType: string | null): sourceType is string =>
  sourceType !== null && Object.hasOwn(SETTLED_AS, sourceType);

/**
 * Ages what every party owes on a day. Credits settle the documents that they were allocated to, and what is left of
 * them the oldest charges. The bands of a party add up to its balance, or nothing is answered.
 */
export function ageLedger(facts: readonly AgeingFact[], asOf: string): Map<string, AgeingBands> {
  const today = dayNumber(asOf);
  const entries = facts.filter(({ date }) => dayNumber(date) <= today).map(readFact);
  const reversed = reversedEntries(entries);
  const parties = new Map<string, Entry[]>();
  for (const entry of entries) addTo(parties, entry.partyId, entry);
  return new Map([...parties].map(([partyId, own]) => [partyId, ageParty(own, reversed, today)]));
}

interface Entry extends Omit<AgeingFact, 'amount'> {
  amount: bigint;
  dueDay: number;
}

interface Charge extends Entry {
  open: bigint;
}

const readFact = (fact: AgeingFact): Entry => ({
  ...fact,
  amount: minorOfDigits(fact.amount),
  dueDay: dayNumber(fact.dueDate),
});

/** An entry and the one that takes it back drop out together. */
function reversedEntries(entries: readonly Entry[]): Set<string> {
  const ids = new Set(entries.map(({ entryId }) => entryId));
  const pairs = entries.map(({ entryId, reversalOf }) =>
    reversalOf !== null && ids.has(reversalOf) ? [entryId, reversalOf] : [],
  );
  return new Set(pairs.flat());
}

function ageParty(entries: readonly Entry[], reversed: ReadonlySet<string>, today: number): AgeingBands {
  const total = sum(entries.map(({ amount }) => amount));
  const standing = entries.filter(({ entryId }) => !reversed.has(entryId));
  if (sum(standing.map(({ amount }) => amount)) !== total) {
    throw new Error('A reversal does not cancel its original party balance');
  }
  const charges = standing
    .filter(({ amount }) => amount > 0n)
    .map((entry): Charge => ({ ...entry, open: entry.amount }))
    .sort((one, other) => compareText(one.date, other.date) || compareText(one.entryId, other.entryId));
  const credits = standing.filter(({ amount }) => amount < 0n);

  const unapplied = settleDocuments(charges, credits);
  const bands: AgeingBands = [-settle(charges, unapplied), 0n, 0n, 0n];
  for (const { open, dueDay } of charges) {
    const band = AGEING_BANDS.findIndex(({ until }) => today - dueDay <= until);
    bands[band as 0 | 1 | 2 | 3] += open;
  }
  if (sum(bands) !== total) throw new Error('Ageing does not reconcile to the ledger');
  return bands;
}

/** Settles what the credits were allocated to, and gives what is left of them. */
function settleDocuments(charges: readonly Charge[], credits: readonly Entry[]): bigint {
  const documents = new Map<string, Charge[]>();
  for (const charge of charges) {
    const { sourceType, sourceId } = charge;
    if (isDocument(sourceType) && sourceId) addTo(documents, `${SETTLED_AS[sourceType]}:${sourceId}`, charge);
  }
  let unapplied = 0n;
  for (const credit of credits) {
    let left = -credit.amount;
    for (const target of credit.targets) {
      const amount = minorOfDigits(target.amount);
      if (amount < 0n || amount > left) throw new Error('Invalid ageing settlement allocation');
      left -= amount;
      unapplied += settle(documents.get(`${target.kind}:${target.id}`) ?? [], amount);
    }
    unapplied += left;
  }
  return unapplied;
}

/** Settles the charges in their order and gives what found no open one. */
function settle(charges: readonly Charge[], amount: bigint): bigint {
  let left = amount;
  for (const charge of charges) {
    if (charge.open > left) {
      charge.open -= left;
      return 0n;
    }
    left -= charge.open;
    charge.open = 0n;
  }
  return left;
}

function addTo<Item>(groups: Map<string, Item[]>, key: string, item: Item): void {
  const group = groups.get(key);
  if (group) group.push(item);
  else groups.set(key, [item]);
}
