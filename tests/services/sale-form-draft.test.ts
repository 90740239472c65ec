import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { createSaleFormDraft, type DraftStore, saleDraftFields } from '../../public/services/sale-form-draft.ts';

const ID = '0198a1b2-0000-7000-8000-000000000001';
const NEXT = '0198a1b2-0000-7000-8000-000000000002';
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

const signIn = (role: string) =>
  vi.stubGlobal('ZarlenTenantSession', { context: () => ({ role, currency: 'PKR' }), generation: () => 0 });

/** Holds one draft and guards it by its document, as the device's store does. */
function fakeStore() {
  let kept: { value: unknown; documentId: string } | undefined;
  const store: DraftStore = {
    async saveCommandState(_, value, documentId) {
      if (kept && kept.documentId !== documentId) throw new Error('Another offline ticket is already saved.');
      kept = { value, documentId };
    },
    loadCommandState: async () => kept?.value,
    async discardCommandState(_, documentId) {
      if (kept && kept.documentId !== documentId)
        throw new Error('Another saved offline ticket must not be discarded.');
      kept = undefined;
    },
  };
  return store;
}

beforeEach(() => {
  signIn('owner');
});
afterEach(() => {
  vi.unstubAllGlobals();
});

test('what was typed comes back until its sale is saved', async () => {
  const draft = createSaleFormDraft(fakeStore());
  expect(await draft.loadSaleFormDraft()).toBeUndefined();
  await draft.saveSaleFormDraft(snapshot);
  expect(await draft.loadSaleFormDraft()).toEqual(snapshot);
  await expect(draft.clearSaleFormDraft(NEXT)).rejects.toThrow('must not be discarded');
  await expect(draft.clearSaleFormDraft('')).rejects.toThrow('The original editable sale identity is required.');
  await draft.clearSaleFormDraft(ID);
  expect(await draft.loadSaleFormDraft()).toBeUndefined();
});

test('a refused sale stays on the device under its new id', async () => {
  const draft = createSaleFormDraft(fakeStore());
  await draft.saveSaleFormDraft(snapshot);
  await expect(draft.moveSaleFormDraft(ID, { ...snapshot, id: '' })).rejects.toThrow('needs review');
  expect(await draft.loadSaleFormDraft()).toEqual(snapshot);
  await draft.moveSaleFormDraft(ID, { ...snapshot, id: NEXT });
  expect(await draft.loadSaleFormDraft()).toEqual({ ...snapshot, id: NEXT });
});

describe('a damaged or foreign draft is refused', () => {
  const { saleNotes: _, ...incomplete } = fields;
  test.each([
    { version: 2 },
    { id: 'sale' },
    { currency: 'USD' },
    { cart: Array(201).fill({}) },
    { method: 'Card' },
    { fields: incomplete },
  ])('%j', async (change) => {
    const store = fakeStore();
    await store.saveCommandState('sale-form-draft', { ...snapshot, ...change }, ID);
    await expect(createSaleFormDraft(store).loadSaleFormDraft()).rejects.toThrow(
      'The saved editable sale needs review in its original business and currency. Nothing was posted.',
    );
  });
});

test('only those who keep the whole book keep a draft', async () => {
  signIn('cashier');
  const store = fakeStore();
  const reads = vi.spyOn(store, 'loadCommandState');
  const draft = createSaleFormDraft(store);
  expect(await draft.loadSaleFormDraft()).toBeUndefined();
  expect(reads).not.toHaveBeenCalled();
  await expect(draft.saveSaleFormDraft(snapshot)).rejects.toThrow('This role requires online recovery of its draft.');
});
