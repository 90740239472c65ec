/*
 * Checks how differences between the device's values and the server's are settled, and how writes
 * through a database handle are noted in `audit_logs`. `openConflicts` opens a shop's book, wraps
 * it in the adapter and starts the resolver on it. `notice` adds a row to `sync_recomputations`,
 * which the resolver then lists as a conflict. Accepting the server's value writes to the local
 * record, while a merge is queued in the book's outbox. The audit test needs only the handle.
 */
import { expect, test, vi } from 'vitest';
import { insert } from '../../packages/database/insert.ts';
import { LocalDatabaseAdapter } from '../../public/local/local-database-adapter.ts';
import { outboxRowToOperation } from '../../public/local/outbox-upload.ts';
import { attachAuditInterceptor } from '../../public/services/book/audit-logger.ts';
import { initializeConflictResolver } from '../../public/services/conflict-resolver.ts';
import { idOf, openBook, openShop } from '../database/book.ts';
import { fakePlatform } from '../fakes/platform.ts';

function openConflicts() {
  vi.spyOn(console, 'info').mockImplementation(() => {});
  const book = openBook();
  openShop(book.db);
  const db = new LocalDatabaseAdapter(book, fakePlatform());
  const resolver = initializeConflictResolver(db);
  // `id` must be a single digit, since it also becomes the day: '3' is noticed on 2026-01-03. A
  // higher id is thus a later notice, and the lists come newest first.
  const notice = (id: string, entity_type: string, field: string, server_value: string | null) =>
    insert(book.db, 'sync_recomputations', {
      id,
      op_id: id,
      entity_type,
      entity_id: idOf('rice'),
      field,
      local_value: '1',
      server_value,
      noticed_at: `2026-01-0${id}`,
    });
  return { book, db, resolver, notice, product: () => db.get('SELECT * FROM products') };
}

test('the server’s version is taken whole or not at all', () => {
  const { resolver, notice, product } = openConflicts();
  notice('1', 'product', 'selling_price_minor', '900');
  // A whole record with a list among its fields. Accepting it fails below and the name stays as it
  // was, so the part that would fit isn't taken either.
  notice('2', 'product', 'all', '{"name":"Rice","items":[]}');
  notice('3', 'invoice', 'total', '5');
  // A value that can't be parsed must not break the listing of the others.
  notice('4', 'product', 'name', 'not JSON');
  expect(resolver.getUnresolvedConflicts().map(({ id }) => id)).toEqual(['4', '3', '2', '1']);
  expect(resolver.getConflictStats()).toEqual({ total: 4, byType: { invoice: 1, product: 3 } });

  resolver.resolveAcceptServer('1', null, 'Ayesha');
  expect(product()).toMatchObject({ selling_price_minor: 900, sync_state: 'synced' });
  expect(() => resolver.resolveAcceptServer('2')).toThrow("can't take over");
  expect(product()).toMatchObject({ name: 'Rice 5 kg' });
  resolver.resolveAcceptServer('3');
  expect(() => resolver.resolveAcceptServer('9')).toThrow('Conflict 9 not found');

  // These are '1' and '3'; the refused '2' stays open. The stored text '900' comes back as the
  // number 900.
  expect(resolver.getResolvedConflicts()).toHaveLength(2);
  expect(resolver.getResolvedConflicts().find(({ id }) => id === '1')).toMatchObject({
    resolution: 'accept_server',
    resolvedBy: 'Ayesha',
    serverValue: 900,
  });
  resolver.undoResolution('1');
  expect(() => resolver.undoResolution('1')).toThrow('Conflict 1 is already unresolved');
  // The undo puts '1' back beside '2' and '4'.
  expect(resolver.getConflictsByType('product')).toHaveLength(3);
  // Only '3' is still resolved. It was settled just now, so the usual age spares it; a negative
  // age moves the limit past the present, and it goes.
  expect([resolver.clearResolvedConflicts(), resolver.clearResolvedConflicts(-1)]).toEqual([0, 1]);
});

test('a merged record goes up like any other change', () => {
  const { book, resolver, notice } = openConflicts();
  // The server's value is kept as JSON, so a text carries its own quotes.
  notice('1', 'product', 'name', '"Rice"');
  resolver.resolveManualMerge('1', { name: 'Rice, 5 kg' });
  const [row] = book.pending();
  expect(row && outboxRowToOperation(row)).toMatchObject({
    entity_type: 'product',
    entity_id: idOf('rice'),
    operation_type: 'UPDATE',
    payload: { name: 'Rice, 5 kg' },
  });
  // No name was given for the merge, so 'operator' is noted.
  expect(resolver.getResolvedConflicts(1)).toMatchObject([{ resolution: 'manual_merge', resolvedBy: 'operator' }]);
});

test('every write of a watched handle is noted with it, or undone with it', () => {
  const { db } = openConflicts();
  // Taken before the interceptor is attached, to show that a watched statement has the same
  // members as a plain one.
  const before = db.prepare('SELECT 1');
  attachAuditInterceptor(db);
  expect(Object.keys(db.prepare('SELECT 1'))).toEqual(Object.keys(before));
  const settings = db.prepare('INSERT INTO "settings" (key, value) VALUES (?, ?)');
  // This is 2^53 + 1, which a plain number can't hold exactly. JSON has no form for a bigint, so
  // the note keeps it as a string with all its digits.
  expect(settings.run('a', 9_007_199_254_740_993n)).toMatchObject({ changes: 1 });
  expect(() => settings.run('a', 'again')).toThrow(/UNIQUE/);
  // The delete and its note belong to the same transaction, so the error takes both back.
  expect(() =>
    db.transaction(() => {
      db.prepare('DELETE FROM settings').run();
      throw new Error('undone');
    })(),
  ).toThrow('undone');
  db.exec("update settings SET value = 'b'; DELETE FROM products");
  db.exec('CREATE TABLE note (text); INSERT INTO note VALUES (1)');
  // Writing to the log itself must not be noted, or each note would call for another.
  db.exec('DELETE FROM audit_logs WHERE id > 9');

  // Matching an array compares its length too, so these two rows are the whole log: the insert
  // that failed and the delete that was undone left nothing.
  const rows = db.all('SELECT * FROM audit_logs ORDER BY id');
  expect(rows).toMatchObject([
    { user_id: 'system', action: 'INSERT', table_name: 'settings', record_id: expect.stringMatching(/^\d+$/) },
    { action: 'UPDATE', table_name: 'settings', record_id: null },
  ]);
  expect(JSON.parse(String(rows[0]?.payload))).toMatchObject({ params: ['a', '9007199254740993'], changes: 1 });
});
