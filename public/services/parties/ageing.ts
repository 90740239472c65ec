import { sum } from '../../../packages/shared/decimal.ts';
import type { Party } from '../../shared/shell-records.ts';
import { whole } from '../reports/book-accounts.ts';

/** Who owes what, and for how long: in minor units, by days past due up to 30, up to 60, up to 90, and longer. */
export interface Ageing {
  readonly rows: readonly AgeingRow[];
  /** Of everybody whose bands are known. */
  readonly totals: readonly bigint[];
  readonly total: bigint;
  /** How many owe something. */
  readonly positiveCount: number;
  /** How many the server doesn't know yet. */
  readonly unavailable: number;
}

export interface AgeingRow {
  readonly party: Party;
  /** Missing for somebody whom the server doesn't know yet. */
  readonly buckets?: readonly bigint[];
  readonly total?: bigint;
}

const BANDS = [0, 1, 2, 3] as const;
const NOTHING = ['0', '0', '0', '0'];

/** `bands` are what the device book says of all parties, by their ids. */
export function readAgeing(parties: readonly Party[], bands: ReadonlyMap<string, readonly string[]>): Ageing {
  const seen = new Set<string>();
  const rows = parties.map((party): AgeingRow => {
    const { uid } = party;
    if (!uid) return { party };
    if (seen.has(uid)) throw new Error('Duplicate canonical party identity');
    seen.add(uid);
    const buckets = (bands.get(uid) ?? NOTHING).map(whole);
    if (buckets.length !== BANDS.length) throw new Error('Canonical aging evidence is incomplete');
    return { party, buckets, total: sum(buckets) };
  });
  const totals = BANDS.map((band) => sum(rows.map(({ buckets }) => buckets?.[band] ?? 0n)));
  return {
    rows,
    totals,
    total: sum(totals),
    positiveCount: rows.filter(({ total = 0n }) => total > 0n).length,
    unavailable: rows.filter(({ buckets }) => !buckets).length,
  };
}
