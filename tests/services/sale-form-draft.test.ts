/*
 * Runs createSaleFormDraft over the real store for command drafts, with an IndexedDB in memory. A
 * draft is saved, moved and cleared under the id of its sale, and loading checks it before the
 * form gets it back. The tests follow that life first and then put damaged drafts in its way.
 */
import 'fake-indexeddb/auto';
import { IDBFactory } from 'fake-indexeddb';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createCommandDrafts } from '../../public/services/recovery/command-drafts.ts';
import { createSaleFormDraft, saleDraftFields } from '../../public/services/sale-form-draft.ts';
import { fakePlatform } from '../fakes/platform.ts';

const ID = '0198a1b2-0000-7000-8000-000000000001';
const NEXT = '0198a1b2-0000-7000-8000-000000000002';
/**
 * Built from the module's own list of fields, so the fixture stays complete when a field is added.
 */
const fields = Object.fromEntries(saleDraftFields.map((field) => [field, ''])) as Record<
  (typeof saleDraftFields)[number],
  string
>;
const snapshot = {
  version: 1,
  id: ID,
  currency: 'PKR',
  cart: [{ qty: '2' }],
  method: 'Cash',
  receipts: [],
  fields,
} as const;

const signIn = () => {
  // The currency has to match that of the snapshot, as a draft in another currency is refused.
  const context = { tenantId: 'shop', userId: 'karim', role: 'manager', currency: 'PKR' };
  vi.stubGlobal('ZarlenTenantSession', { context: () => context, generation: () => 0 });
};

beforeEach(() => {
  // A new factory is an empty database, so no test finds the draft of another.
  vi.stubGlobal('indexedDB', new IDBFactory());
  signIn();
});
afterEach(() => {
  vi.unstubAllGlobals();
});

const newStore = () => createCommandDrafts(fakePlatform());

test('what was typed comes back until its sale is saved', async () => {
  const draft = createSaleFormDraft(newStore());
  expect(await draft.loadSaleFormDraft()).toBeUndefined();
  await draft.saveSaleFormDraft(snapshot);
  expect(await draft.loadSaleFormDraft()).toEqual(snapshot);
  // Clearing needs the id of the stored draft. NEXT is another sale, and its end must not throw
  // away what was typed for this one.
  await expect(draft.clearSaleFormDraft(NEXT)).rejects.toThrow('must not be discarded');
  await expect(draft.clearSaleFormDraft('')).rejects.toThrow('The original editable sale identity is required.');
  await draft.clearSaleFormDraft(ID);
  expect(await draft.loadSaleFormDraft()).toBeUndefined();
});

test('a refused sale stays on the device under its new id', async () => {
  const draft = createSaleFormDraft(newStore());
  await draft.saveSaleFormDraft(snapshot);
  // A move to a snapshot without an id has to fail before the stored draft is touched, as the load
  // after it shows.
  await expect(draft.moveSaleFormDraft(ID, { ...snapshot, id: '' })).rejects.toThrow('needs review');
  expect(await draft.loadSaleFormDraft()).toEqual(snapshot);
  await draft.moveSaleFormDraft(ID, { ...snapshot, id: NEXT });
  expect(await draft.loadSaleFormDraft()).toEqual({ ...snapshot, id: NEXT });
});

describe('a damaged or foreign draft is refused', () => {
  // Leaves out one field: a draft with a gap is refused, not filled in.
  const { saleNotes: _, ...incomplete } = fields;
  test.each([
    { version: 2 },
    { id: 'sale' },
    { currency: 'USD' },
    { cart: Array(201).fill({}) },
    { method: 'Card' },
    { fields: incomplete },
  ])('%j', async (change) => {
    const store = newStore();
    // Writes to the store directly, past saveSaleFormDraft, so that it is the check at loading
    // that refuses.
    await store.saveCommandState('sale-form-draft', { ...snapshot, ...change }, ID);
    await expect(createSaleFormDraft(store).loadSaleFormDraft()).rejects.toThrow(
      'The saved editable sale needs review in its original business and currency. Nothing was posted.',
    );
  });
});
