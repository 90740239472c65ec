import type { SyncMarks } from './shell-records.ts';

/**
 * True for a customer, supplier or item that the server has taken, as it is now or before its last edit. Only such records may
 * stand in a document.
 */
export function isOnServer<Known extends SyncMarks>(
  record: Known | null | undefined,
): record is Known & { uid: string } {
  return Boolean(record?.uid && (record.sy || record.srv));
}
