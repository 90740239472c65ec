import { nameKey } from '../own-codes.ts';
import type { BookDocument, Party, SyncMarks } from '../shell-records.ts';
import { isAbsent } from './amounts.ts';
import { HeldRows } from './held-rows.ts';

/**
 * How a record of the server enters a list: it is added or updates the row that stands for it, and no list is ever made
 * anew, because it also holds what was entered a moment ago. A row that holds an unsent edit (`fresh`) is the newer one
 * and stays as it is. Each function gives how many rows it added or updated.
 */

/** A list, or one that many rows are merged into. */
export type Rows<Row extends SyncMarks> = Row[] | HeldRows<Row>;

/** A row as it arrives. What is undefined was not told. */
export type Incoming<Row> = { readonly [Field in keyof Row]?: Row[Field] | undefined };

/** A row as it arrives, with every one of these fields. A new field that isn't read doesn't compile. */
export type Whole<Fields> = { readonly [Field in keyof Fields]-?: Fields[Field] | undefined };

/** The fields in which a document names its party, by the code that the party has on this device. */
const OWN_LINKS = ['cust', 'sup', 'party'] as const;

const held = <Row extends SyncMarks>(rows: Rows<Row>) => (rows instanceof HeldRows ? rows : new HeldRows(rows));

/** Merges by one field. `seed` holds what only a new row gets. */
export function put<Row extends SyncMarks>(
  rows: Rows<Row>,
  row: Incoming<Row>,
  key: keyof Row & string,
  seed: Incoming<Row> = {},
): 0 | 1 {
  const list = held(rows);
  return isAbsent(row[key]) ? 0 : write(list, list.find(key, row[key])[0], row, () => seed);
}

/**
 * Merges by the server's id, and by `key` only with a row that has no id yet. `isTwin` says which row with another id is
 * the same record all the same: two devices may have made it without knowing of each other.
 */
export function putRecord<Row extends SyncMarks>(
  rows: Rows<Row>,
  row: Incoming<Row>,
  key: keyof Row & string,
  { seed, isTwin }: { seed?: () => Incoming<Row>; isTwin?: (held: Row) => boolean } = {},
): 0 | 1 {
  if (isAbsent(row.uid)) return put(rows, row, key, seed?.());
  const list = held(rows);
  const known = list.find('uid', row.uid)[0] ?? list.findNew(key, row[key])[0];
  return write(list, known ?? (isTwin && list.find(key, row[key]).find(isTwin)), row, seed);
}

/**
 * Merges a document that this device may have raised itself, under a number of its own. It is known by its id; by its
 * number only while it has none, and never across the server's two kinds of invoices. `keep` names what a row that is
 * known by its id keeps.
 */
export function putDoc<Row extends BookDocument & { res?: string }>(
  rows: Rows<Row>,
  row: Incoming<Row>,
  key: keyof Row & string,
  keep: readonly (keyof Row)[] = [],
): 0 | 1 {
  const list = held(rows);
  const told = Object.entries(row).filter(([, value]) => value !== undefined && value !== null);
  const [own] = list.find('uid', row.uid);
  const ofNumber = () =>
    isAbsent(row.uid)
      ? list.find(key, row[key])[0]
      : list.findNew(key, row[key]).find(({ res }) => !res || res === row.res);
  const known = own ?? ofNumber();
  if (!known && isAbsent(row[key])) return 0;
  const kept = new Set<PropertyKey>([...OWN_LINKS, ...(own ? keep : [])].filter((field) => known?.[field]));
  return write(list, known, Object.fromEntries(told.filter(([field]) => !kept.has(field))) as Incoming<Row>);
}

/**
 * Merges a customer or supplier by id, never by name: two people of one name stay two, or what one owes would be asked of
 * the other.
 */
export function putParty(rows: Rows<Party>, row: Incoming<Party>): 1 {
  const list = held(rows);
  const uid = String(row.c ?? '');
  const known = partyById(list, uid);
  if (known?.fresh) {
    if (!known.uid) list.update(known, { uid });
    return 1;
  }
  if (known) {
    list.update(known, { ...row, uid, c: known.c || uid });
  } else {
    list.add({ ...told(row), uid } as Party);
  }
  markNameCollisions(list, nameKey(row.n));
  return 1;
}

/** Marks the parties that share a name, for a person to decide whether they are one. */
export function markNameCollisions(rows: Rows<Party>, key: string): number {
  const list = held(rows);
  const same = list.find('n', key);
  const isShared = same.length > 1;
  for (const party of same) {
    if (Boolean(party.nameDup) === isShared) continue;
    if (isShared) party.nameDup = 1;
    else delete party.nameDup;
    list.touched?.add(party);
  }
  return isShared ? same.length : 0;
}

/** The party with a name. None also when two have it: nobody can tell then who is meant. */
export function partyByUniqueName(rows: Rows<Party>, name: string): Party | undefined {
  const [party, another] = held(rows).find('n', name);
  return another ? undefined : party;
}

/** The party with this id, or with the code that it has on this device. */
export function partyById(rows: Rows<Party>, id: string | null | undefined): Party | undefined {
  const list = held(rows);
  return list.find('uid', id)[0] ?? list.find('c', id)[0];
}

/** Takes out what the server no longer has. */
export function removeRecord<Row extends SyncMarks>(rows: Rows<Row>, id: string): number {
  const list = held(rows);
  const known = list.find('uid', id);
  const gone = (known.length > 0 ? known : list.findNew('c', id)).filter(({ fresh }) => !fresh);
  for (const row of gone) list.remove(row);
  return gone.length;
}

function write<Row extends SyncMarks>(
  list: HeldRows<Row>,
  known: Row | undefined,
  row: Incoming<Row>,
  seed?: () => Incoming<Row>,
): 0 | 1 {
  if (known?.fresh) return 0;
  if (known) list.update(known, row);
  else list.add({ ...seed?.(), ...told(row) } as Row);
  return 1;
}

const told = <Fields extends object>(row: Fields): Partial<Fields> =>
  Object.fromEntries(Object.entries(row).filter(([, value]) => value !== undefined)) as Partial<Fields>;
