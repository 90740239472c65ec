import { plainDigits } from './search-text.ts';

/** The code as it stands under the bars. Cameras and some scanners put a zero before the twelve digits of a UPC. */
export const printedCode = (code: string): string => code.replace(/^0(?=\d{12}$)/, '');

/** The code that was scanned or typed, also with the digits of another keyboard; '' where the text is rather a name. */
export function codeIn(text: string): string {
  const code = plainDigits(text.trim());
  return /^\S*\d{4,}\S*$/.test(code) ? code : '';
}

/** What goods are known by. The lists of the shell call both by short names. */
interface Coded {
  readonly id?: unknown;
  readonly barcode?: unknown;
  readonly bc?: unknown;
  readonly sku?: unknown;
  readonly c?: unknown;
}

/** The goods with this code, whose capitals nobody types. A code that several have means none of them: the person has to choose. */
export function goodsWithCode<Item extends Coded>(code: string, goods: readonly Item[]): readonly Item[] {
  const exact = goods.filter(({ barcode, bc = barcode, sku, c = sku }) => bc === code || c === code);
  if (exact.length > 0) return exact;
  const [printed, letters] = [printedCode(code), code.toLowerCase()];
  return goods.filter(
    ({ barcode, bc = barcode, sku, c = sku }) =>
      printedCode(String(bc ?? '')) === printed || String(c ?? '').toLowerCase() === letters,
  );
}

export const SEVERAL_WITH_CODE = 'More than one item has this code. Search by SKU instead.';
