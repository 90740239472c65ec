import { isRecord } from '../../../packages/shared/record.ts';
import type { Dialog } from '../../components/page.ts';
import { createDraftKeeper } from '../../services/recovery/draft-keeper.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { AdjustedLine } from './adjusted-line.ts';

/** A count that takes more than one sitting, as it lies on this device for the person who counts. */
export interface Count {
  readonly location: string;
  readonly reason: string;
  readonly lines: readonly AdjustedLine[];
  /** The adjustment as which it was sent, whatever became of that. */
  readonly sent?: string | undefined;
}

export interface KeptCount {
  /** What the last sitting left. */
  readonly before: Count | undefined;
  /** Call it after every change. False when the count would go with the page: the device has no room for it. */
  keep(): Promise<boolean>;
}

/** Keeps the count that `read` gives; without lines there is none any more. */
export async function keepCount(dialog: Dialog, read: () => Count | undefined): Promise<KeptCount> {
  const keeper = createDraftKeeper('stock-count', () => {
    const count = read();
    return count && { ...count, lines: count.lines.map(withoutEmpty) };
  });
  const kept = await keeper.load().catch((error) => {
    console.warn('[stock count] what was counted before could not be read:', error);
  });
  const before = isCount(kept) ? { ...kept, lines: kept.lines.map((line) => ({ ...NOTHING, ...line })) } : undefined;
  return {
    before: before && (await isPosted(dialog, before.sent)) ? undefined : before,
    async keep() {
      await keeper.keep();
      return keeper.isKept();
    },
  };
}

const NOTHING = { counted: '', change: '', unit_cost: '' };

/** The line without its empty texts, so that a count of two thousand products finds room. */
const withoutEmpty = (line: AdjustedLine) =>
  Object.fromEntries(Object.entries(line).filter(([, value]) => value !== ''));

/** Whether a count was posted although its answer was lost with the page: then the stock is right already. */
async function isPosted(dialog: Dialog, id: string | undefined): Promise<boolean> {
  if (!id) return false;
  try {
    const posted = await dialog.get(`/stock-adjustments/${encodeURIComponent(id)}`);
    const number = isRecord(posted) ? String(posted.adjustment_no) : '';
    dialog.toast(['Your last count is recorded as {number}. This is a new one.', { number }]);
    return true;
  } catch (error) {
    if (error instanceof ApiError && error.status === 404) return false;
    throw error;
  }
}

const isCount = (value: unknown): value is Count => isRecord(value) && Array.isArray(value.lines);
