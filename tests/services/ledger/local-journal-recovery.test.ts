/*
 * Checks that a journal entry begun on the device is neither lost nor posted twice, and that an
 * offline ticket is guarded in the same way. A submission is kept as a draft, handed to `post`,
 * which puts it into `book`, and forgotten once `flush` has confirmed storage. The tests break
 * that chain at different places and then look at both sides: what stands in `book`, and what is
 * still pending. Drafts belong to the tenant and user of the stubbed session.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import {
  createLocalJournalRecovery,
  type LocalEntry,
  type LocalJournalRecovery,
  type SubmitOptions,
} from '../../../public/services/ledger/local-journal-recovery.ts';
import { createCommandDrafts } from '../../../public/services/recovery/command-drafts.ts';
import { createOfflineSaleDrafts } from '../../../public/services/recovery/offline-sale-draft.ts';
import { fakePlatform } from '../../fakes/platform.ts';

const A = '0198a1b2-0000-7000-8000-00000000000a';
const B = '0198a1b2-0000-7000-8000-00000000000b';
const entry = { id: A, memo: 'Rent', lines: [{ accountCode: '6900', debitMinor: 500 }] };

let recovery: LocalJournalRecovery;
/** What stands in the device book. */
let book: Map<string, LocalEntry>;

beforeEach(() => {
  // A new database for each test, or a draft left pending by one would block the submissions of
  // the next.
  vi.stubGlobal('indexedDB', new IDBFactory());
  const context = { tenantId: 'shop', userId: 'karim' };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 0 });
  recovery = createLocalJournalRecovery(createCommandDrafts(fakePlatform()));
  book = new Map();
});
afterEach(() => vi.unstubAllGlobals());

const submit = (spec: LocalEntry, options: Partial<SubmitOptions> = {}) =>
  recovery.submitLocalJournal(spec, {
    current: () => true,
    // `Map.set` returns the map, so `ok` is true in the same step that records the entry.
    post: (posted) => ({ ok: Boolean(book.set(posted.id, posted)) }),
    flush: async () => true,
    currency: 'PKR',
    ...options,
  });

test('an entry whose save failed is posted again under its first id, and only once', async () => {
  // The entry is already in `book` here; only its storage failed. A `flush` that answers false and
  // one that rejects come to the same: the draft stays.
  await expect(submit(entry, { flush: async () => false })).rejects.toThrow('awaiting durable storage');
  await expect(submit(entry, { flush: () => Promise.reject(new Error()) })).rejects.toThrow('awaiting durable storage');
  expect(await recovery.pendingLocalJournal()).toEqual({ currency: 'PKR', spec: entry });

  const earlier = 'An earlier local entry needs reconciliation.';
  // While one entry waits, another memo is another entry, and so is the same entry in another
  // currency.
  await expect(submit({ ...entry, id: B, memo: 'Wages' })).rejects.toThrow(earlier);
  await expect(submit(entry, { currency: 'USD' })).rejects.toThrow(earlier);

  // The contents match the waiting draft, so its id A is used again and the new id B is dropped.
  // Posting under B would have put the rent into the book twice.
  expect(await submit({ ...entry, id: B })).toBe(true);
  expect([...book.keys()]).toEqual([A]);
  expect(await recovery.pendingLocalJournal()).toBeUndefined();
});

test('an entry that the book refused is forgotten, one that it holds cannot be given up', async () => {
  const discard = () =>
    recovery.discardUnpostedLocalJournal({ kind: 'payment', current: () => true, exists: (id) => book.has(id) });
  // With nothing pending, giving up is no error.
  await discard();
  const refuse = () => ({ ok: false, reason: 'CHART_MISSING' });
  await expect(submit(entry, { kind: 'payment', post: refuse })).rejects.toThrow('Entry was not posted: CHART_MISSING');
  // It is in no book, and stands in nobody's way.
  expect(await recovery.pendingLocalJournal('payment')).toBeUndefined();

  // The post succeeded and only the flush failed, so `exists` finds A in the book and the draft
  // can't be discarded.
  await submit(entry, { kind: 'payment', flush: async () => false }).catch(() => {});
  await expect(discard()).rejects.toThrow('posted history cannot be discarded');
  expect(await recovery.pendingLocalJournal('payment')).toBeDefined();
});

test('one submission runs at a time, whatever its kind', async () => {
  // Not awaited on purpose: the second submission has to start while this one is still running.
  const first = submit(entry);
  await expect(submit({ ...entry, id: B }, { kind: 'payment' })).rejects.toThrow('already in progress');
  await first;
  expect([...book.keys()]).toEqual([A]);
});

// `step` is the number of the `current` check that is the first to answer false. For step 3 the
// answers are true, true, false: the draft is already kept, but nothing is posted. From step 4 on
// the entry is in the book, and its draft stays as well.
test.each([
  [1, 'Reopen this review in the current business.', 0],
  [2, 'The business changed before local posting.', 0],
  [3, 'The business changed before local posting.', 0],
  [4, 'The business changed after local posting.', 1],
  [5, 'The business changed while saving;', 1],
])('a business that changes before step %i stops the work there', async (step, message, posted) => {
  let asked = 0;
  await expect(submit(entry, { current: () => ++asked < step })).rejects.toThrow(message);
  expect(book.size).toBe(posted);
  expect(Boolean(await recovery.pendingLocalJournal())).toBe(step > 2);
});

test('one offline ticket is kept until it is reconciled', async () => {
  const tickets = createOfflineSaleDrafts(createCommandDrafts(fakePlatform()));
  const ticket = { body: { id: A, currency: 'PKR' }, cart: [], preview: { total: 12_345n } };
  await tickets.saveOfflineSaleDraft(ticket);
  // The same body id replaces the kept ticket, here to add the refusal. The bigint total comes
  // back as the text '12345'.
  await tickets.saveOfflineSaleDraft({ ...ticket, draft_only: true, refusal: 'Out of stock' });
  expect(await tickets.loadOfflineSaleDraft()).toEqual({
    ...ticket,
    preview: { total: '12345' },
    draft_only: true,
    refusal: 'Out of stock',
  });
  const other = { ...ticket, body: { id: B, currency: 'PKR' } };
  await expect(tickets.saveOfflineSaleDraft(other)).rejects.toThrow('Reconcile the earlier offline ticket');
  await expect(tickets.saveOfflineSaleDraft({ ...ticket, preview: null })).rejects.toThrow('cannot be saved');
  // Clearing takes the id of the kept ticket, so a caller that holds another one can't remove it.
  await expect(tickets.clearOfflineSaleDraft(B)).rejects.toThrow('must not be discarded');
  await tickets.clearOfflineSaleDraft(A);
  expect(await tickets.loadOfflineSaleDraft()).toBeUndefined();
});

test('an entry that waits is forgotten once the book that holds it is stored, and only then', async () => {
  // Gives back the entry that still waits, or undefined once it is settled.
  const settle = (flushed: boolean) =>
    recovery.settleLocalJournal({ current: () => true, exists: (id) => book.has(id), flush: async () => flushed });
  await expect(submit(entry, { flush: async () => false })).rejects.toThrow('awaiting durable storage');
  const waits = { currency: 'PKR', spec: entry };
  // The book holds A but wasn't stored. Next it is stored without holding A. Neither is enough
  // alone.
  expect(await settle(false)).toEqual(waits);
  book.clear();
  expect(await settle(true)).toEqual(waits);
  book.set(A, entry);
  expect(await settle(true)).toBeUndefined();
  expect(await recovery.pendingLocalJournal()).toBeUndefined();
});
