import { TENDER_METHODS, type TenderMethod } from '../../packages/accounting-core/ways-to-pay.ts';
import { isRecord } from '../../packages/shared/record.ts';
import { isDocumentId } from './document-identity.ts';
import type { CommandDrafts } from './recovery/command-drafts.ts';

/** The fields of the new-sale form whose text is kept, by their element ids. */
export const saleDraftFields = Object.freeze([
  'saleCustomer',
  'saleLocation',
  'saleDate',
  'saleDueDate',
  'saleDiscount',
  'saleTax',
  'saleTreatment',
  'saleReceived',
  'saleNotes',
] as const);

/** The new-sale form as it is being filled in. */
export interface SaleFormSnapshot {
  version: 1;
  /** The id under which the sale will be saved. */
  id: string;
  currency: string;
  cart: readonly unknown[];
  method: TenderMethod;
  receipts: unknown;
  fields: Record<(typeof saleDraftFields)[number], string>;
}

/** Keeps what somebody types into the new-sale form through a crash, a reload or the end of the session. Nothing here posts. */
export interface SaleFormDraft {
  /** The kept draft; nothing when there is none. */
  loadSaleFormDraft(): Promise<SaleFormSnapshot | undefined>;
  /** Keeps the draft. Refused while that of another sale is kept. */
  saveSaleFormDraft(snapshot: SaleFormSnapshot): Promise<void>;
  /** After the server refused a sale its form goes on under a new id: the draft moves there at once. */
  moveSaleFormDraft(refusedId: string, snapshot: SaleFormSnapshot): Promise<void>;
  clearSaleFormDraft(id: string): Promise<void>;
}

const DRAFT = 'sale-form-draft';
const MAX_CART_LINES = 200;
const METHODS: readonly unknown[] = TENDER_METHODS;

export function createSaleFormDraft(store: CommandDrafts): SaleFormDraft {
  return {
    async loadSaleFormDraft() {
      const kept = await store.loadCommandState(DRAFT);
      return kept === undefined || kept === null ? undefined : checkSnapshot(kept);
    },
    async saveSaleFormDraft(snapshot) {
      const { id } = checkSnapshot(snapshot);
      await store.saveCommandState(DRAFT, snapshot, id);
    },
    async moveSaleFormDraft(refusedId, snapshot) {
      const { id } = checkSnapshot(snapshot);
      await store.saveCommandState(DRAFT, snapshot, id, originalId(refusedId));
    },
    async clearSaleFormDraft(id) {
      await store.discardCommandState(DRAFT, originalId(id));
    },
  };
}

function originalId(id: string): string {
  if (!isDocumentId(id)) throw new Error('The original editable sale identity is required.');
  return id;
}

function checkSnapshot(snapshot: unknown): SaleFormSnapshot {
  const currency = globalThis.ZarlenTenantSession?.context()?.currency;
  if (!isSnapshot(snapshot) || snapshot.currency !== currency) {
    throw new Error('The saved editable sale needs review in its original business and currency. Nothing was posted.');
  }
  return snapshot;
}

function isSnapshot(value: unknown): value is SaleFormSnapshot {
  if (!isRecord(value) || value.version !== 1 || !isDocumentId(value.id)) return false;
  const { cart, fields } = value;
  if (!Array.isArray(cart) || cart.length > MAX_CART_LINES || !METHODS.includes(value.method)) return false;
  return isRecord(fields) && saleDraftFields.every((field) => typeof fields[field] === 'string');
}
