import { CodedError } from '../../../packages/shared/coded-error.ts';

/** The text of a file. Refuses what an old spreadsheet writes in the letters of one country: names would come in as question marks. */
export function csvText(bytes: ArrayBuffer): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw new CodedError(
      'CSV_NOT_UTF8',
      'The letters of this file cannot be read. Save it in the spreadsheet as "CSV UTF-8" and import it again.',
    );
  }
}
