/*
 * Serialises the kept records as indented JSON and returns the pending save, so a caller can wait
 * for it.
 */
import { saveFile } from '../../../core/save-file.ts';
import type { Platform } from '../../../platform/platform.ts';
import { fiscalToday } from '../../fiscal-date.ts';
import type { KeptRecordEntry } from './quarantine.ts';

/** Hands the kept records to the person as one file. */
export function saveKeptRecords(records: readonly KeptRecordEntry[], platform: Platform) {
  // An entry that can't be read still appears, with `record` as null.
  const file = new Blob([JSON.stringify(records, null, 2)], { type: 'application/json' });
  return saveFile(file, `kept-records-${fiscalToday(platform.clock.now())}.json`, platform);
}
