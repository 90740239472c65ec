import { isRecord } from '../../../packages/shared/record.ts';
import { createDraftKeeper } from '../../services/recovery/draft-keeper.ts';
import type { EnteredField } from '../../services/reviews/held-form.ts';
import type { PurchaseLine } from './purchase-line.ts';

/** A half-entered purchase or order, as it lies on this device for the person who enters it. */
export interface PurchaseDraft {
  readonly fields: readonly EnteredField[];
  readonly lines: readonly PurchaseLine[];
}

export interface KeptPurchase {
  /** What a lock or a reload interrupted. */
  readonly before: PurchaseDraft | undefined;
  /** Belongs after every change. */
  keep(): Promise<void>;
}

/** Keeps the purchase that `read` gives; undefined once it was sent or given up. */
export async function keepPurchase(isDirect: boolean, read: () => PurchaseDraft | undefined): Promise<KeptPurchase> {
  const keeper = createDraftKeeper(isDirect ? 'purchase-form' : 'purchase-order-form', read);
  const kept = await keeper.load().catch((error) => {
    console.warn('[purchase] the unfinished one could not be read:', error);
  });
  return { before: isDraft(kept) ? kept : undefined, keep: keeper.keep };
}

const isDraft = (value: unknown): value is PurchaseDraft =>
  isRecord(value) && Array.isArray(value.fields) && Array.isArray(value.lines);
