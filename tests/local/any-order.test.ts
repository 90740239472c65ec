/*
 * Each seed drives one `Device` through twenty lives. `open` builds the book from the device's
 * records, random SQL changes it, and `save` and `renew` run side by side on a shelf whose writes
 * may fail or never answer. A life ends after sixty steps or when the device goes off; the records
 * stay, and the next life opens from them. What it finds is looked up in `states`, the list of
 * what the book was after each piece of work.
 */
import initSqlJs, { type Database } from 'sql.js';
import { expect, test } from 'vitest';
import { BookFile, PART } from '../../public/local/book-file.ts';
import { inOrder, type Shelf, StoredBook } from '../../public/local/image-store.ts';
import { openTracked, type TrackedDatabase, writeChanges } from '../../public/local/tracked-database.ts';
import { dice } from '../fakes/dice.ts';

/**
 * Sales, saves and steps of the renewal in any order, on a device that is full, doesn't answer or is switched off at any write:
 * what lies there is the book as it was last said to be saved, or as it was a little later.
 */

const SQL = await initSqlJs();
/**
 * At SQLite's usual page of 4096 bytes, a row with a blob of 3500 has a page nearly to itself, so
 * the 300 rows make a file of over a megabyte.
 */
const SHOP = `CREATE TABLE page (id INTEGER PRIMARY KEY, sale, t);
  WITH RECURSIVE row (n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM row WHERE n < 300)
  INSERT INTO page SELECT n, 0, zeroblob(3500) FROM row`;

/** What may be done to the book. */
const WORK: readonly ((sale: number, any: number) => string)[] = [
  (sale, any) => `UPDATE page SET sale = ${sale} WHERE id = ${any}`,
  (sale, any) => `INSERT INTO page (sale, t) VALUES (${sale}, zeroblob(${any * 200}))`,
  (sale, any) => `UPDATE page SET sale = ${sale} WHERE id % 40 = ${any % 40}`,
  (_, any) => `DELETE FROM page WHERE id > 200 AND id % 9 = ${any % 9}`,
  (sale, any) => `INSERT INTO page (sale, t) SELECT ${sale}, t FROM page WHERE id < ${any} LIMIT 100`,
  (sale) => `UPDATE page SET sale = ${sale}, t = t || x'01' WHERE length(t) < 4000`,
  (sale, any) => `DELETE FROM page WHERE id > ${200 + any}; INSERT INTO page (sale) VALUES (${sale})`,
];

const stateOf = (database: Database) =>
  String(database.exec("SELECT group_concat(id || ' ' || sale || ' ' || length(t)) FROM page")[0]?.values);

/** What becomes of a write now and then. */
const FATES = ['off before', 'off after', 'full', 'unheard'];
const forEver = () => new Promise<never>(() => {});

interface Device {
  /** An image in one piece, as earlier releases stored it. */
  old: Uint8Array<ArrayBuffer> | null;
  chosen: string;
  readonly records: Map<string, Uint8Array<ArrayBuffer>>;
}

/**
 * An id must hold no space, since the number is read as the third word: 'old change 7' gives 7.
 */
const numbersIn = ({ records, chosen }: Device, kind: string) =>
  [...records.keys()].flatMap((key) => (key.startsWith(`${chosen} ${kind} `) ? Number(key.split(' ')[2]) : []));

function joined(pieces: Iterable<Uint8Array<ArrayBuffer>>): Uint8Array<ArrayBuffer> {
  const file = new BookFile();
  for (const piece of pieces) file.append(piece);
  return file.subarray(0, file.size).slice();
}

/** `write` decides what becomes of each write. */
function shelfOn(device: Device, write: <Result>(work: () => Result) => Promise<Result>): Shelf {
  const { records } = device;
  const drop = (isToGo: (key: string) => boolean) => {
    for (const key of [...records.keys()]) if (isToGo(key)) records.delete(key);
  };
  return {
    partSize: PART,
    async putPart(id, part, bytes) {
      // Gathered before the write waits for its turn, so the part is stored as it was at the call,
      // even if the book changes meanwhile.
      const all = joined(bytes);
      await write(() => records.set(`${id} part ${part}`, all));
    },
    choose: (id, parts) =>
      write(() => {
        // Check and switch are one write: a missing part throws before anything has changed, and
        // otherwise the new id, the end of the old image and the removal of other records take
        // hold together.
        for (let part = 0; part < parts; part += 1) if (!records.has(`${id} part ${part}`)) throw new Error('No part');
        Object.assign(device, { chosen: id, old: null });
        drop((key) => !key.startsWith(id));
      }),
    async addChanges(id, first, changes) {
      const all = [...changes].map((piece) => piece.slice());
      // The batch lands whole or not at all, numbered on from `first`: three changes from 5 become
      // 5, 6 and 7.
      return write(() => {
        for (const [at, change] of all.entries()) records.set(`${id} change ${first + at}`, change);
        return all.length;
      });
    },
    async dropChanges(id, first, last) {
      // One write for each, lowest first: if the device goes off after 3 of 3 to 5, then 4 and 5
      // are left without a gap.
      for (let number = first; number <= last; number += 1) await write(() => records.delete(`${id} change ${number}`));
    },
    // As long as `old` is there, `choose` hasn't succeeded, so parts can't belong to the book yet
    // and go as well.
    dropRest: () =>
      write(() => drop((key) => !key.startsWith(device.chosen) || (device.old !== null && key.includes(' part ')))),
  };
}

function open(device: Device): { stored: StoredBook; book: TrackedDatabase } {
  const { records, chosen: id, old } = device;
  const read = (kind: string, numbers: number[]) =>
    numbers.map((number) => records.get(`${id} ${kind} ${number}`) as Uint8Array<ArrayBuffer>);
  const file = BookFile.of(old ?? joined(read('part', inOrder(numbersIn(device, 'part'), 0))));
  // Taken before the changes are written over the file, which may make it longer: `found` is told
  // the size of the base alone.
  const { size } = file;
  const numbers = inOrder(numbersIn(device, 'change'));
  const changes = read('change', numbers);
  writeChanges(file, changes);
  const stored = new StoredBook({ partSize: PART });
  stored.found({ id, isOld: old !== null, size, changes, firstChange: numbers[0] ?? 1 });
  return { stored, book: openTracked(SQL, file) };
}

test.each([1, 2, 3])('no order of events loses what was saved (%i)', async (seed) => {
  const { below, pick } = dice(seed);
  const first = new SQL.Database();
  first.run(SHOP);
  const device: Device = { old: first.export() as Uint8Array<ArrayBuffer>, chosen: 'old', records: new Map() };
  /** Since the last start. */
  let states = [stateOf(first)];
  let said = 0;
  let renewed = 0;

  for (let life = 0; life < 20; life += 1) {
    let isOff = false;
    let switchOff = () => {};
    const off = new Promise<void>((resolve) => {
      switchOff = () => {
        isOff = true;
        resolve();
      };
    });
    const shelf = shelfOn(device, async (work) => {
      // A random number of turns lets writes that began in one order land in another.
      for (let turns = below(12); turns > 0; turns -= 1) await null;
      const fate = isOff ? 'off before' : (FATES[below(60)] ?? 'well');
      if (fate === 'full') throw new Error('No room');
      const result = fate === 'off before' ? null : work();
      if (fate === 'unheard') throw new Error('No answer');
      // `null` marks a write that wasn't done; work without a result gives `undefined` and passes.
      // With 'off after' the write has landed, but its caller never hears of it.
      if (result === null || fate === 'off after') {
        switchOff();
        return forEver();
      }
      return result;
    });
    const { stored, book } = open(device);
    expect(book.database.exec('PRAGMA integrity_check')[0]?.values).toEqual([['ok']]);
    // A rollback repeats a state, so the latest equal one counts. A book that matches none gives
    // -1, which fails, as `said` is at least 0.
    const found = states.lastIndexOf(stateOf(book.database));
    expect(found, `life ${life}: ${said} were saved`).toBeGreaterThanOrEqual(said);
    states = [states[found] ?? ''];
    said = 0;

    let saving: Promise<void> | null = null;
    let renewing: Promise<void> | null = null;
    for (let step = 0; step < 60 && !isOff; step += 1) {
      const what = below(10);
      if (what < 4) {
        const work = pick(WORK);
        // The number differs for each step, as steps stay below 100: step 7 of life 3 writes 307.
        book.database.run(`BEGIN; ${work(life * 100 + step, below(300))}; ${below(8) === 0 ? 'ROLLBACK' : 'COMMIT'}`);
        states.push(stateOf(book.database));
      }
      if (what < 6) {
        // Fixed before the save begins: what is written while it runs may be missing from it, so
        // only the states up to here are promised.
        const last = states.length - 1;
        saving ??= stored
          .save(book, shelf)
          .then(() => {
            // Nobody hears it from a device that is off.
            if (!isOff) said = last;
          })
          .catch(() => {})
          .finally(() => {
            saving = null;
          });
      } else {
        renewing ??= stored
          .renew(book, shelf)
          .then((end) => {
            renewed += Number(end === 'done');
          })
          .catch(() => {})
          .finally(() => {
            renewing = null;
          });
      }
      // `off` is in the race because a save or renewal that was cut short never settles. Some
      // steps don't wait at all, so that work goes on during a write.
      if (below(3) > 0) await Promise.race([below(2) === 0 ? saving : renewing, off]);
    }
    // Writes of this life that still wait must not land among the records of the next.
    switchOff();
  }
  // Without this the test would also pass if no renewal ever came to its end.
  expect(renewed).toBeGreaterThan(2);
});
