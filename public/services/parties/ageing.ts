import { AGEING_BANDS } from '../../../packages/shared/ageing-bands.ts';
import { sum } from '../../../packages/shared/decimal.ts';
import { isOnServer } from '../../shared/on-server.ts';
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
  /** How many came with a balance that isn't in the book yet. While there are any, a total is only a part. */
  readonly unavailable: number;
}

export interface AgeingRow {
  readonly party: Party;
  /** Missing for somebody whose opening balance isn't in the book yet. */
  readonly buckets?: readonly bigint[];
  readonly total?: bigint;
  /** The server doesn't know them yet, and they owe nothing: nothing is sold on account before that. */
  readonly isNew?: true;
}

const NOTHING = ['0', '0', '0', '0'];

const cameWithBalance = ({ obm, uid }: Party) => obm !== '0' && (!uid || Boolean(obm));

/** The server doesn't know them yet, and posts only then what they came with: no total of the book is whole before that. */
export const hasUnpostedBalance = (party: Party): boolean => !isOnServer(party) && cameWithBalance(party);

/** `bands` are what the device book says of all parties, by their ids. */
export function readAgeing(parties: readonly Party[], bands: ReadonlyMap<string, readonly string[]>): Ageing {
  const seen = new Set<string>();
  const rows = parties.map((party): AgeingRow => {
    const { uid = '' } = party;
    if (uid && seen.has(uid)) throw new Error('Two names here are the same record. Sync and try again');
    seen.add(uid);
    // Also when the server has just taken them: what it posted is still on its way to this device.
    if (!bands.has(uid) && cameWithBalance(party)) return { party };
    if (!uid) return { party, buckets: NOTHING.map(whole), total: 0n, isNew: true };
    const buckets = (bands.get(uid) ?? NOTHING).map(whole);
    if (buckets.length !== AGEING_BANDS.length)
      throw new Error('It isn’t fully known how old the debts are. Sync and try again');
    return { party, buckets, total: sum(buckets) };
  });
  const totals = AGEING_BANDS.map((_, band) => sum(rows.map(({ buckets }) => buckets?.[band] ?? 0n)));
  return {
    rows,
    totals,
    total: sum(totals),
    positiveCount: rows.filter(({ total = 0n }) => total > 0n).length,
    unavailable: rows.filter(({ buckets }) => !buckets).length,
  };
}

/** Whoever settled everything isn't listed. */
export const isListed = ({ buckets, isNew }: AgeingRow): boolean =>
  isNew || !buckets || buckets.some((minor) => minor !== 0n);
