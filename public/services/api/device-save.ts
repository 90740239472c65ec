import { holdUploads, releaseUploads } from '../../local/unconfirmed-saves.ts';
import { ApiError } from '../../shared/api-error.ts';
import type { OfflineCreate, OfflineCreateAnswer } from '../document-identity.ts';

/** Why a save on this device can't be called one. */
export const LOCAL_SAVE_NOT_RECORDED_MESSAGE =
  'Could not save on this device; nothing was recorded. Free up space and try again.';
export const LOCAL_SAVE_UNCERTAIN_MESSAGE =
  'It isn’t known whether this device saved it. Keep this page open, make room on the device and try again.';

/** `confirmedUnposted`: the failure came before this document could be posted. */
export function localSaleSaveError({ confirmedUnposted = false, cause }: SaveFailure = {}): ApiError {
  const message = confirmedUnposted ? LOCAL_SAVE_NOT_RECORDED_MESSAGE : LOCAL_SAVE_UNCERTAIN_MESSAGE;
  return new ApiError(message, { status: 0, code: 'OFFLINE_SAVE_UNCONFIRMED', ...(cause !== undefined && { cause }) });
}

interface SaveFailure {
  confirmedUnposted?: boolean;
  cause?: unknown;
}

/** Ends when all that the open book holds is stored on this device. Whoever says "saved" waits for it. */
async function confirmFlush(failure: SaveFailure = {}): Promise<void> {
  let saved: boolean | undefined;
  try {
    saved = await globalThis.ZarlenDB?.db?.flush();
  } catch (cause) {
    throw localSaleSaveError({ ...failure, cause });
  }
  if (saved !== true) throw localSaleSaveError(failure);
}

/** Posts a document into the open book, and ends when this device has stored it. Until then it isn't uploaded. */
export async function createStored(create: OfflineCreate, path: string, body: unknown): Promise<OfflineCreateAnswer> {
  const answer = create(path, body);
  holdUploads('other', answer.id);
  await confirmFlush();
  releaseUploads(answer.id);
  return answer;
}
