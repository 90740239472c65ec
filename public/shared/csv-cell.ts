/** How the file begins. Without it, spreadsheets take Urdu text for gibberish. */
export const BYTE_ORDER_MARK = '\uFEFF';

/** A spreadsheet takes text that begins with one of these for a formula and runs it. */
const FORMULA = /^[=+\-@\t\r]/;
/** A formula behind a semicolon: a spreadsheet that separates cells by those puts it into the next cell. */
const FORMULA_BEHIND = /;(?=[=+\-@\t\r])/g;
const PLAIN_NUMBER = /^[+-]?(?:\d+|\d{1,3}(?:,\d{3})+)(?:\.\d+)?%?$/;

/** The text of a value that no spreadsheet takes for a formula. Numbers stay what they are. */
export function csvCellText(value: unknown): string {
  const text = String(value ?? '');
  return FORMULA.test(text) && !PLAIN_NUMBER.test(text) ? `'${text}` : text;
}

/** One cell of a CSV file, quoted where it must be and harmless in a spreadsheet. */
export function csvCell(value: unknown): string {
  const harmless = csvCellText(value).replace(FORMULA_BEHIND, ";'");
  return /[",\n\r]/.test(harmless) ? `"${harmless.replaceAll('"', '""')}"` : harmless;
}

/** A whole file: the header's line, then one for each row. */
export function toCSV(header: readonly unknown[], rows: readonly (readonly unknown[])[]): string {
  return [header, ...rows].map((cells) => cells.map(csvCell).join(',')).join('\r\n');
}
