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

/** Refuses what an old spreadsheet writes in the letters of one country: names would come in as question marks. */
function decoded(bytes: ArrayBuffer): string {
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
