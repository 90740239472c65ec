/*
 * Wraps a record in a JSON envelope with its format and kind, and either downloads it or shares it
 * where the platform is native.
 */
import { type DeliveryResult, shareFile } from '../../core/save-file.ts';
import type { Platform } from '../../platform/platform.ts';
import { documentPlatform } from '../document-delivery.ts';

const MOST_CHARACTERS = 5 * 1024 * 1024;

/** Hands on one record of the compliance workspace as a file. */
export async function deliverRecord(
  payload: unknown,
  kind: string,
  isCurrent: () => boolean,
  platform: Platform,
): Promise<DeliveryResult> {
  // Checked before anything is written out, and handed on to `shareFile` so that it can be asked
  // again there.
  const verify = () => {
    if (!isCurrent()) throw new Error('Reopen this record in the current business.');
  };
  verify();
  const text = JSON.stringify({ format: 'korvel-compliance-v1', kind, payload }, null, 2);
  const delivery = documentPlatform(platform);
  // Counts UTF-16 units, not bytes: up to 5,242,880 pass, and text beyond ASCII makes a larger
  // file.
  if (text.length > MOST_CHARACTERS) {
    throw new Error('This export exceeds the interactive download limit. Narrow its scope.');
  }
  const file = new Blob([text], { type: 'application/json' });
  const name = `zarlen-${kind}.json`;
  if (!delivery.native) {
    delivery.download(file, name);
    return { status: 'download_started' };
  }
  return shareFile(delivery, file, {
    kind: 'compliance',
    name,
    verify,
    dialogTitle: 'Zarlen compliance record',
    unprepared: 'File sharing is unavailable. The reviewed preview remains available.',
  });
}
