/*
 * Plays the phone's database plugin with SQLite databases held in memory by sql.js. The secret
 * comes first, then `open`, and only then are statements taken. Closing a database keeps its
 * contents, so it can be opened again with the same secret. Before it acts, a call asks the
 * phone's controls for the faults that concern it.
 */
import initSqlJs, { type Database } from 'sql.js';
import type { NativeSqlite } from '../../public/platform/phone-bridge.ts';
import type { PhoneControls } from './phone.ts';

const SQL = await initSqlJs();

/** The phone's own SQLite. It keeps its databases as long as the phone is on. */
export function fakeNativeSqlite({ isFailing }: PhoneControls): NativeSqlite {
  const stored = new Map<string, { secret: string; sql: Database }>();
  const open = new Set<string>();
  let secret = '';
  let changes = 0;
  // Counts the queries of all databases together, as `changes` counts the runs.
  let answers = 0;

  async function sqlOf(database: string): Promise<Database> {
    const found = open.has(database) && stored.get(database);
    if (!found) throw new Error(`${database} is not open`);
    // The first query still gets its answer. After it, every statement fails for as long as the
    // fault lasts.
    if (answers > 0 && (await isFailing('connection lost'))) throw new Error('The connection is lost');
    return found.sql;
  }

  return {
    async setEncryptionSecret({ passphrase }) {
      // The message carries the passphrase, so a page that shows errors as they come would give it
      // away.
      if (await isFailing('secret refused')) throw new Error(`Secret ${passphrase} could not be set`);
      if (secret) throw new Error('A secret has already been set');
      secret = passphrase;
    },
    createConnection: async () => undefined,
    async open({ database }) {
      if (await isFailing('database locked')) throw new Error('database is locked');
      // A new database takes the secret of the moment. One that is known keeps the secret it was
      // made with, and the next line compares the two.
      const found = stored.get(database) ?? { secret, sql: new SQL.Database() };
      if (!secret || found.secret !== secret) throw new Error('file is not a database');
      stored.set(database, found);
      // The fault takes effect at `open`, not in a database that is open already.
      found.sql.run(`PRAGMA ignore_check_constraints = ${await isFailing('rules ignored')}`);
      open.add(database);
    },
    async closeConnection({ database }) {
      if (!open.delete(database)) throw new Error(`${database} is not open`);
    },
    isDatabaseEncrypted: async () => ({ result: !(await isFailing('database open to all')) }),
    getDatabaseList: async () => ({
      values: (await isFailing('database elsewhere')) ? ['notes.db'] : [...stored.keys()].map((name) => `${name}.db`),
    }),
    async execute({ database, statements }) {
      (await sqlOf(database)).exec(statements);
    },
    async run({ database, statement, values }) {
      const sql = await sqlOf(database);
      changes += 1;
      // Fails at the third run and at no other, when the two before it have been made.
      if (changes === 3 && (await isFailing('database full'))) throw new Error('database or disk is full');
      sql.run(statement, [...values]);
    },
    async query({ database, statement, values }) {
      const sql = await sqlOf(database);
      answers += 1;
      const question = sql.prepare(statement, [...values]);
      const rows: Record<string, unknown>[] = [];
      while (question.step()) rows.push(question.getAsObject());
      // A prepared statement holds memory of sql.js until it is freed.
      question.free();
      return { values: rows };
    },
  };
}
