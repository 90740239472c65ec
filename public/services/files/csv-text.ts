import { CodedError } from '../../../packages/shared/coded-error.ts';
import { say } from '../../core/phrases.ts';
import { hasThousandths } from '../dialogs/number-keys.ts';
import { separatorOf } from './shell-csv.ts';

/** Alone in its cell. */
const MAYBE_DECIMAL = /(?:^|[;\t])"?(-?\d{1,3},\d{3})"?(?=[;\t\r\n]|$)/m;

/**
 * The text of a file. Where its cells are separated by something else, the comma may be the decimal sign: an amount that could
 * be a thousand times another one is refused.
 */
export function csvText(bytes: ArrayBuffer): string {
  const text = decoded(bytes);
  const [, amount] = (separatorOf(text) !== ',' && hasThousandths() && MAYBE_DECIMAL.exec(text)) || [];
  if (!amount) return text;
  const values = { amount, small: amount.replace(',', '.'), large: amount.replace(',', '') };
  throw new CodedError('CSV_AMOUNT_UNCLEAR', say([UNCLEAR, values]));
}

const UNCLEAR = '{amount} could be {small} or {large}. Write amounts with a point, and without commas.';

/** Letters of Urdu follow each other, and this alphabet doesn't have all of them. */
const MANY_FOREIGN = /[^ -~\s]{3}/;
/** Programs that can't write a letter write a question mark. */
const LOST_WORD = /(?:^|[,;\t" ])\?{3}/m;

/** Spreadsheets that don't save in Unicode write a "½" or an "é" as Windows does in western Europe and English. */
function decoded(bytes: ArrayBuffer): string {
  let text: string;
  let isReadable = true;
  try {
    text = new TextDecoder(encodingOf(bytes), { fatal: true }).decode(bytes);
  } catch {
    text = new TextDecoder('windows-1252').decode(bytes);
    isReadable = !MANY_FOREIGN.test(text);
  }
  if (isReadable && !LOST_WORD.test(text)) return text;
  throw new CodedError(
    'CSV_NOT_UTF8',
    'The letters of this file cannot be read. Save it in the spreadsheet as "CSV UTF-8" and import it again.',
  );
}

/** Spreadsheets begin their "Unicode text" with a mark that tells it; other programs leave it out. */
function encodingOf(bytes: ArrayBuffer): string {
  const [first, second] = new Uint8Array(bytes);
  if ((first === 0xff && second === 0xfe) || second === 0) return 'utf-16le';
  return (first === 0xfe && second === 0xff) || first === 0 ? 'utf-16be' : 'utf-8';
}
