import { personFinder } from '../../../shared/same-person.ts';
import { phoneDigits } from '../../../shared/search-text.ts';
import type { Party } from '../../../shared/shell-records.ts';

/** A row of a list of customers or suppliers, as far as it says who is meant. */
export interface Wanted {
  readonly code: string;
  readonly name: string;
  readonly phone: string;
  /** The id that the party gets when it is new. */
  id: string;
  /** What they owed at the start, or were owed. */
  readonly opening: number | undefined;
  /** The party that is there already. */
  party: Party | undefined;
  /** Nobody who is there already, or in the same file, though they are much alike. */
  isOther?: boolean;
}

/**
 * Finds the party for which each row stands. Codes are sure; without one, the name tells, unless the telephone numbers say that
 * these are two people. No party stands for two rows: two rows with one name are two people too.
 */
export function findParties(
  list: readonly Party[],
  rows: readonly Wanted[],
  { normName, newUid }: { normName(name: string): string; newUid(): string },
): void {
  const live = list.filter(({ arch }) => !arch);
  const byCode = new Map(live.flatMap((party) => [[party.uid, party] as const, [party.c, party] as const]));
  const byName = partiesByName(live, normName);
  const found = new Set<Party>();

  function settle(find: (row: Wanted) => Party | undefined): void {
    for (const row of rows) {
      const party = row.party ? undefined : find(row);
      if (!party || found.has(party)) continue;
      row.party = party;
      found.add(party);
    }
  }
  const named = ({ name }: Wanted, names = byName) =>
    (names.get(normName(name)) ?? []).filter((party) => !found.has(party));

  settle(({ code, id }) => byCode.get(code) ?? byCode.get(id));
  settle((row) => named(row).find(({ p }) => phoneDigits(p) === phoneDigits(row.phone)));
  settle((row) => named(row).find(({ p }) => !phoneDigits(p) || !phoneDigits(row.phone)));

  // A list doesn't bring back whom people have put away: what they owed at the start would be posted once more.
  const archived = partiesByName(
    list.filter(({ arch }) => arch),
    normName,
  );
  settle((row) =>
    named(row, archived).find(({ p, uid }) => uid === row.id || phoneDigits(p) === phoneDigits(row.phone)),
  );

  // An archived party keeps its id, also under another name.
  const ids = new Set(list.map(({ uid }) => uid));
  for (const row of rows) if (!row.party && ids.has(row.id)) row.id = newUid();
}

/**
 * The rows that begin somebody new, each with the one who may be the same person: a corrected name or number would double the
 * debt. People who stand in one file are two, and the server is told so.
 */
export function findAlike(list: readonly Party[], rows: readonly Wanted[]): (readonly [Wanted, Party])[] {
  const taken = new Set(rows.map(({ party }) => party));
  // Whoever was put away has paid: by another spelling they would owe it all again.
  const known = personFinder(
    [...list].sort((one, other) => Number(one.arch ?? 0) - Number(other.arch ?? 0)),
    ({ n, p, obm }) => ({ name: n, phone: p, opening: obm }),
  );
  const inFile = personFinder(rows, (row) => row);
  const before = new Set<Wanted>();
  return rows.flatMap((row) => {
    const party = row.party ? undefined : known(row, (each) => taken.has(each));
    row.isOther = !row.party && !party && Boolean(known(row) ?? inFile(row, (each) => !before.has(each)));
    before.add(row);
    return party ? [[row, party] as const] : [];
  });
}

export function partiesByName(
  list: readonly Party[],
  normName: (name: string) => string,
): ReadonlyMap<string, Party[]> {
  const names = new Map<string, Party[]>();
  for (const party of list) {
    const name = normName(party.n);
    names.set(name, [...(names.get(name) ?? []), party]);
  }
  return names;
}
