/*
 * Runs the integrity check on sound, damaged and very long books and compares the issues it lists.
 * `run` answers at once and `runBeside` through a promise, and both must find the same. The small
 * damaged tables are made by hand without constraints, so that rows can be stored which a real
 * book may refuse.
 */
import { expect, test, vi } from 'vitest';
import { createDatabaseIntegrity } from '../../public/local/database-integrity.ts';
import { createSyncCursor } from '../../public/local/local-database.ts';
import { openBook, openSql } from '../database/book.ts';
import { fakePlatform } from '../fakes/platform.ts';

const integrity = createDatabaseIntegrity(fakePlatform());

test('a new book is sound once it has the pull position of the sync', () => {
  const { db } = openBook();
  expect(integrity.run(db).issues).toEqual([{ code: 'MISSING_TABLE', table: 'sync_cursor' }]);
  createSyncCursor(db);
  expect(integrity.run(db)).toEqual({ ok: true, checkedAt: '2026-03-02T09:00:00.000Z', issueCount: 0, issues: [] });
});

/** The tables without their guards, as a damaged file may hold them. */
function damaged(sql: string) {
  const db = openSql();
  // 'even' has two lines that cancel out; 'odd' and 'empty' have none, which is no issue by
  // itself, as the first case shows.
  db.exec(`
    CREATE TABLE journal_entries (id);
    CREATE TABLE journal_lines (journal_entry_id, debit_minor INTEGER, credit_minor INTEGER);
    CREATE TABLE sync_outbox (op_id, tenant_id, device_id, user_id, entity_type, operation_type, payload);
    CREATE TABLE sync_state (last_pulled_seq);
    CREATE TABLE sync_conflicts (id);
    INSERT INTO journal_entries VALUES ('even'), ('odd'), ('empty');
    INSERT INTO journal_lines VALUES ('even', 500, 0), ('even', 0, 500);`);
  createSyncCursor(db);
  db.exec(sql);
  return integrity.run(db).issues;
}

// A credit of NULL leaves 500 unmatched; deleting 'even' orphans both its lines. A cursor of NULL
// passes, while -1 and 'x' don't. An outbox row fails for its empty payload, but not for an empty
// device id.
test.each([
  ['', []],
  [
    "INSERT INTO journal_lines VALUES ('odd', 500, 0), ('odd', 0, 499)",
    [{ code: 'UNBALANCED_JOURNAL_ENTRIES', count: 1 }],
  ],
  ["INSERT INTO journal_lines VALUES ('odd', 500, NULL)", [{ code: 'UNBALANCED_JOURNAL_ENTRIES', count: 1 }]],
  ["DELETE FROM journal_entries WHERE id = 'even'", [{ code: 'ORPHAN_JOURNAL_LINES', count: 2 }]],
  ['UPDATE sync_cursor SET cursor = -1', [{ code: 'INVALID_SYNC_CURSOR' }]],
  ["UPDATE sync_cursor SET cursor = 'x'", [{ code: 'INVALID_SYNC_CURSOR' }]],
  ['UPDATE sync_cursor SET cursor = NULL', []],
  [
    "INSERT INTO sync_outbox VALUES ('o', 't', 'd', 'u', 'sale', 'CREATE', '')",
    [{ code: 'INVALID_OUTBOX_ROWS', count: 1 }],
  ],
  ["INSERT INTO sync_outbox VALUES ('o', 't', '', 'u', 'sale', 'CREATE', '{}')", []],
  ['INSERT INTO sync_state VALUES (-1)', [{ code: 'INVALID_SYNC_STATE', count: 1 }]],
])('finds what is wrong after: %s', (sql, issues) => {
  expect(damaged(sql)).toEqual(issues);
});

test('a long journal is audited in portions: none of its entries is missed, counted twice or cut in two', async () => {
  const db = openSql();
  const numbers = (count: number) =>
    `WITH RECURSIVE n(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM n WHERE n < ${count})`;
  // A comparison is 1 in SQLite when true, so e03000, e06000 and e09000 have a credit of 6 against
  // 5: three unbalanced. Entry e04000 has 9002 lines that balance only when summed together. The
  // orphans 'a' and 'z' sort before and after all entries.
  db.exec(`
    CREATE TABLE journal_entries (id TEXT);
    CREATE TABLE journal_lines (journal_entry_id TEXT, debit_minor INTEGER, credit_minor INTEGER);
    ${numbers(9000)} INSERT INTO journal_entries SELECT printf('e%05d', n) FROM n;
    ${numbers(9000)} INSERT INTO journal_lines SELECT printf('e%05d', n), 5, 0 FROM n;
    ${numbers(9000)} INSERT INTO journal_lines SELECT printf('e%05d', n), 0, 5 + (n % 3000 = 0) FROM n;
    ${numbers(9000)} INSERT INTO journal_lines SELECT 'e04000', 1, 1 FROM n;
    INSERT INTO journal_lines VALUES ('a', 1, 1), ('z', 1, 1);`);
  const found = [
    { code: 'UNBALANCED_JOURNAL_ENTRIES', count: 3 },
    { code: 'ORPHAN_JOURNAL_LINES', count: 2 },
  ];
  expect((await integrity.runBeside(db)).issues).toEqual(expect.arrayContaining(found));
  // No id is 1, so the journal stays as it was and `run` must count the same.
  db.exec('DELETE FROM journal_entries WHERE id = 1');
  expect(integrity.run(db).issues).toEqual(expect.arrayContaining(found));
});

test('who sells while a large book is audited is not held up by another audit of its sync', async () => {
  const { db } = openBook();
  createSyncCursor(db);
  const audit = integrity.runBeside(db);
  // Written while the audit is still under way, as it is awaited only afterwards.
  db.exec("INSERT INTO settings (key, value) VALUES ('sold', 'meanwhile')");
  await audit;
  // Set after the audit, so it sees only what `run` asks for: the journal lines must not be among
  // it.
  const read = vi.spyOn(db, 'all');
  expect(integrity.run(db).ok).toBe(true);
  expect(read).not.toHaveBeenCalledWith(expect.stringContaining('journal_lines'), expect.anything());
});

test('an audit that cannot be made says so', () => {
  expect(() => integrity.run(null)).toThrow('Database integrity checker requires get/all database methods');
  const db = openSql();
  // The table is there without the column that the check reads, so the query fails, and this is
  // thrown rather than listed as an issue.
  db.exec('CREATE TABLE sync_state (other)');
  expect(() => integrity.run(db)).toThrow(/^Database integrity query failed: no such column/);
});
