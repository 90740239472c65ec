/*
 * Checks what the integrity checker reports about the sync tables, first for an untouched queue
 * and then for one with faults planted by SQL. `openQueue` gives each test its own book with a
 * sync cursor and a checker on the same database, so rows written directly are what the checker
 * sees. The last test ends by dropping a table, so nothing that needs the outbox can follow.
 */
import { expect, test } from 'vitest';
import { createSyncCursor } from '../../../public/local/local-database.ts';
import { SyncIntegrityChecker } from '../../../public/local/sync/integrity-checker.ts';
import { openBook } from '../../database/book.ts';

const DAY_MS = 86_400_000;

function openQueue() {
  const { db, ...book } = openBook();
  createSyncCursor(db);
  return { db, book, checker: new SyncIntegrityChecker(db) };
}

test('a sound queue has nothing to report, however often it is looked at', () => {
  const { checker } = openQueue();
  // The second look would show issues or counts carried over from the first.
  for (const _ of ['first', 'second']) {
    const summary = { bySeverity: { CRITICAL: 0, WARNING: 0, INFO: 0 }, byType: {}, healthy: true };
    expect(checker.verify()).toEqual({ healthy: true, count: 0, issues: [], summary });
  }
  expect(checker.getStats()).toEqual({
    pendingOperations: 0,
    failedOperations: 0,
    unresolvedConflicts: 0,
    syncCursor: 0,
  });
});

test('every fault of the sync tables is named', () => {
  const { db, checker } = openQueue();
  // `age` is in days and moves `created_at` back from now. The `op_id` also serves as `hlc`, which
  // keeps both distinct per row.
  const add = (op_id: string, attempts: number, payload = '{}', age = 0) =>
    db.run(
      `INSERT INTO sync_outbox (op_id, tenant_id, device_id, user_id, entity_type, entity_id, operation_type, op_type,
         payload, client_created_at, hlc, engine_version, schema_version, attempts, created_at)
       VALUES (?, 't', 'd', 'u', 'sale', 's', 'CREATE', 'sale:CREATE', ?, '', ?, '', 1, ?, ?)`,
      [op_id, payload, op_id, attempts, new Date(Date.now() - age * DAY_MS).toISOString()],
    );
  // Eight days old but never tried, so it is reported for its broken JSON alone. Only `old`, with
  // one attempt, counts as failing for more than a week.
  add('fresh', 0, '{', 8);
  add('old', 1, '{}', 8);
  // Ten attempts already count as over the limit. The row is new, so the week rule does not apply
  // to it.
  add('tired', 10);
  db.run(
    "INSERT INTO sync_conflicts (id, tenant_id, op_id, reason, original_payload, created_at) VALUES ('c', 't', 'o', 'r', '{}', '')",
  );
  db.run('UPDATE sync_cursor SET cursor = -5');
  const { healthy, issues, summary } = checker.verify();
  // The order of the issues is part of what is compared.
  expect(issues.map(({ severity, type, message }) => `${severity} ${type}: ${message}`)).toEqual([
    expect.stringContaining('WARNING data: Operation fresh has invalid JSON payload: '),
    'CRITICAL cursor: sync_cursor has negative value: -5 (invalid)',
    'INFO conflict: 1 unresolved conflict(s) waiting for operator review',
    'WARNING atomicity: 1 operations failing to sync for more than 1 week (likely network or server issue)',
    'WARNING atomicity: 1 operations exceeded retry limit (10 attempts); need manual review or deletion',
  ]);
  expect([healthy, summary.healthy, summary.byType]).toEqual([
    false,
    false,
    { data: 1, cursor: 1, conflict: 1, atomicity: 2 },
  ]);
  // `tired` is counted as failed and no longer as pending, which leaves `fresh` and `old`.
  expect(checker.getStats()).toMatchObject({ pendingOperations: 2, failedOperations: 1, unresolvedConflicts: 1 });

  // A missing table must become issues in the report, not an exception out of `verify`, and the
  // later checks must still run.
  db.exec('DROP TABLE sync_outbox');
  expect(checker.verify().issues.map(({ message }) => message)).toEqual([
    'sync_outbox table does not exist',
    expect.stringContaining('Error checking outbox data: '),
    expect.anything(),
    expect.anything(),
    expect.stringContaining('Error checking atomicity: '),
  ]);
});
