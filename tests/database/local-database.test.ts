/*
 * Checks the book a device keeps and the queue of operations it owes the server. A change goes
 * through `mutate`, which writes the record and queues its operation in one transaction; the
 * answer later comes back as an acknowledgement, a failure or a rejection. Changes from the server
 * arrive as pages that move a cursor. The tests look at both sides after each step, as the
 * records, the queue and the cursor must agree even when something fails halfway.
 */
import { expect, test, vi } from 'vitest';
import { insert } from '../../packages/database/insert.ts';
import { LOCAL_SCHEMA_VERSION } from '../../packages/database/migrations.ts';
import type { MutationSpec } from '../../packages/database/open-book.ts';
import { identity, idOf, NEXT_DOOR, openBook, SHOP } from './book.ts';

/** A customer written on this device. */
const newParty = (name: string, more: Partial<MutationSpec> = {}): MutationSpec => ({
  entityType: 'party',
  entityId: idOf(name),
  operationType: 'CREATE',
  payload: { id: idOf(name), name },
  // Writes the record, while `payload` is what the operation carries. `more` is spread last, so a
  // test can replace either of them.
  apply: (db) =>
    insert(db, 'parties', {
      id: idOf(name),
      tenant_id: SHOP,
      party_type: 'customer',
      display_name: name,
      currency: 'PKR',
      sync_state: 'local',
    }),
  ...more,
});

test('a change and its queued operation are written together or not at all', () => {
  const book = openBook();
  const parties = () => book.db.all('SELECT display_name FROM parties').map((row) => row.display_name);

  const operation = book.mutate(newParty('Asma'));
  expect(book.pending()).toEqual([
    expect.objectContaining({
      ...operation,
      op_type: 'party:CREATE',
      user_id: identity.userId,
      schema_version: LOCAL_SCHEMA_VERSION,
    }),
  ]);

  const failing = newParty('Bilal', {
    apply: (db) => {
      // Writes the row before it throws, so a missing Bilal proves that the row was undone and not
      // merely never written.
      newParty('Bilal').apply(db);
      throw new Error('out of paper');
    },
  });
  expect(() => book.mutate(failing)).toThrow('out of paper');
  // One character above the limit, deep inside a list: texts are measured wherever they stand in
  // the payload, and the record is not kept either.
  const endless = newParty('Basit', { payload: { lines: [{ memo: 'm'.repeat(10_001) }] } });
  expect(() => book.mutate(endless)).toThrow('more than 10,000 characters');
  expect(parties()).toEqual(['Asma']);

  // Within a caller's transaction: what the caller catches is undone alone, what the caller fails takes all with it.
  book.db.transaction(() => {
    book.mutate(newParty('Celina'));
    // The nested failure is caught here, so the outer transaction goes on and Celina stays.
    expect(() => book.mutate(failing)).toThrow();
  });
  expect(() =>
    book.db.transaction(() => {
      // This change succeeds by itself, but its record and its operation go when the surrounding
      // transaction fails.
      book.mutate(newParty('Dawud'));
      throw new Error('cancelled');
    }),
  ).toThrow('cancelled');
  expect(parties()).toEqual(['Asma', 'Celina']);
  expect(book.pending().map(({ entity_id }) => entity_id)).toEqual([idOf('Asma'), idOf('Celina')]);
});

test('operations stay in their order when the clock is set back between two runs', () => {
  vi.useFakeTimers({ now: new Date('2026-03-02T09:00:00Z') });
  const first = openBook();
  first.mutate(newParty('sale'));

  // One hour back. An order taken from the clock alone would send the payment before the sale it
  // belongs to.
  vi.setSystemTime(new Date('2026-03-02T08:00:00Z'));
  // Opened from the saved image, so the right order must come from what the book holds and not
  // from the memory of the first one.
  const second = openBook(first.image());
  second.mutate(newParty('paid'));
  expect(second.pending().map(({ entity_id }) => entity_id)).toEqual([idOf('sale'), idOf('paid')]);
  vi.useRealTimers();
});

test('the queue tells what is sent, what is tried again and what waits for a person', () => {
  const book = openBook();
  const [sent, refused, cutOff, given] = ['Asma', 'Bilal', 'Celina', 'Dawud'].map((name) =>
    book.mutate(newParty(name)),
  );
  if (!sent || !refused || !cutOff || !given) throw new Error('four operations were queued');
  book.acknowledge(sent.op_id, 77);
  // A second acknowledgement of the same operation changes nothing: the record keeps 77.
  book.acknowledge(sent.op_id, 99);
  // The message is cut to 500 characters: 23 of the opening words and the space after them, then
  // 477 of the 600 x.
  book.recordFailure(refused.op_id, `Refused by the server: ${'x'.repeat(600)}`);
  book.recordFailure(cutOff.op_id, 'Failed to fetch');
  book.reject(given.op_id, 'rejected', 'Period closed');

  // The counts overlap. Three operations are left, yet 2, 1 and 2 add up to five, so they must not
  // be summed.
  expect(book.queueSummary()).toEqual({ pending: 2, retrying: 1, held: 2, byType: { party: 2 } });
  expect(book.syncStatus()).toEqual({
    waiting: {
      [refused.entity_id]: { attempts: 1, lastError: expect.stringMatching(/^Refused by the server: x{477}$/) },
      [cutOff.entity_id]: { attempts: 1, lastError: 'Failed to fetch' },
    },
    refused: { [given.entity_id]: 'Period closed' },
  });
  expect(book.db.get("SELECT server_seq, sync_state FROM parties WHERE display_name = 'Asma'")).toEqual({
    server_seq: 77,
    sync_state: 'synced',
  });
});

test('an answer that comes after the server posted or deleted the record clears the queue and nothing else', () => {
  const book = openBook();
  const entry = book.mutate({
    ...newParty('entry'),
    entityType: 'journal_entry',
    // Writes the entry as already posted, and a posted entry refuses even a change of its sync
    // state. The acknowledgement must leave the row alone and still clear the queue.
    apply: (db) =>
      insert(db, 'journal_entries', {
        id: idOf('entry'),
        tenant_id: SHOP,
        entry_date: '2026-03-02',
        currency: 'PKR',
        state: 'final',
        server_seq: 5,
        created_at: '',
      }),
  });
  const party = book.mutate(newParty('Asma'));
  book.db.run("UPDATE parties SET sync_state = 'deleted'");
  // Writes no record at all, so the acknowledgement finds nothing to mark.
  const hours = book.mutate({ ...newParty('hours'), entityType: 'attendance', apply: () => {} });

  for (const { op_id } of [entry, party, hours]) book.acknowledge(op_id, 6);
  expect(book.pendingCount()).toBe(0);
  expect(book.db.get('SELECT sync_state FROM parties')).toEqual({ sync_state: 'deleted' });
});

test('a page of server changes and its cursor are taken whole, and never from another business', () => {
  const book = openBook();
  const page = (...rows: { name: string; tenant_id?: string | null }[]) => rows;
  const apply = (rows: ReturnType<typeof page>, cursor: number) =>
    book.applyServerPage(rows, cursor, (db, { name, tenant_id }) =>
      insert(db, 'settings', { key: name, value: tenant_id }),
    );

  // The first row names no business and is taken as the shop's own: its stored value is SHOP.
  apply(page({ name: 'a' }, { name: 'b', tenant_id: SHOP }), 40);
  expect(book.cursor()).toBe(40);
  // The first row would be fine alone, but the neighbour's row refuses the whole page, and the
  // cursor stays at 40.
  expect(() => apply(page({ name: 'c' }, { name: 'd', tenant_id: NEXT_DOOR }), 80)).toThrow(
    expect.objectContaining({ name: 'OutboxError', code: 'SYNC_TENANT_MISMATCH' }),
  );
  // Here `e` comes before the duplicate `a` that fails, and must vanish with it. A cursor moved to
  // 80 would skip these changes for good.
  expect(() => apply(page({ name: 'e' }, { name: 'a' }), 80)).toThrow(/UNIQUE/);
  expect(book.cursor()).toBe(40);
  expect(book.db.all('SELECT * FROM settings')).toEqual([
    { key: 'a', value: SHOP },
    { key: 'b', value: SHOP },
  ]);
  // An empty page still moves the cursor, or the same stretch would be asked for again.
  apply(page(), 90);
  expect(book.cursor()).toBe(90);
});
