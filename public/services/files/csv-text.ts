import { CodedError } from '../../../packages/shared/coded-error.ts';

/** The text of a file. Refuses what an old spreadsheet writes in the letters of one country: names would come in as question marks. */
export function csvText(bytes: ArrayBuffer): string {
  try {
    return new TextDecoder(encodingOf(bytes), { fatal: true }).decode(bytes);
  } catch {
    throw new CodedError(
      'CSV_NOT_UTF8',
      'The letters of this file cannot be read. Save it in the spreadsheet as "CSV UTF-8" and import it again.',
    );
  }
}

/** Spreadsheets begin their "Unicode text" with a mark that tells it. */
function encodingOf(bytes: ArrayBuffer): string {
  const [first, second] = new Uint8Array(bytes);
  if (first === 0xff && second === 0xfe) return 'utf-16le';
  return first === 0xfe && second === 0xff ? 'utf-16be' : 'utf-8';
}
