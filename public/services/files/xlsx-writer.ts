import { type ExportRow, handOverExport } from './export-file.ts';
import { storedZip } from './zip.ts';

export interface Sheet {
  readonly name?: string;
  readonly rows: readonly ExportRow[];
}

const TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml';
const PACKAGE = 'http://schemas.openxmlformats.org/package/2006';
const RELATION = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const MAIN = 'http://schemas.openxmlformats.org/spreadsheetml/2006/main';

/** Places in the list of styles. Plain text is style 0 and says nothing. */
const BOLD = 1;
const AMOUNT = 2;
/** With two decimals, and, each in the next style, with three and four: a dinar has thousandths, which must not be rounded. */
const AMOUNT_FORMATS = ['#,##0.00', '#,##0.000', '#,##0.0000'];
/** The style of whole amounts: a yen has no decimals. */
const WHOLE = AMOUNT + AMOUNT_FORMATS.length;
/** Columns whose whole numbers are amounts; elsewhere they may be codes. */
const AMOUNT_HEADING = /\b(?:debits?|credits?|amount|balance|variance)\b(?! %)/i;

const MOST_DIGITS = 15;
const MOST_LETTERS_OF_NAME = 31;
/** Of more in a cell, a spreadsheet says that the whole file is damaged. */
const MOST_LETTERS_OF_CELL = 32_767;
const NARROWEST = 10;
const WIDEST = 60;
const ROWS_MEASURED = 200;

/** A workbook with these rows under a heading that stays in view, as a file for the person. */
export function downloadXLSX(filename: string, rows: readonly ExportRow[], sheet = 'Report'): Promise<boolean> {
  const workbook = xlsxBytes([{ name: sheet, rows }]);
  return handOverExport(workbook, `${TYPE}.sheet`, `${filename.replace(/\.(?:csv|xlsx)$/i, '')}.xlsx`);
}

/** Amounts become numbers, everything else the text that it is. No cell is ever a formula. */
export function xlsxBytes(sheets: readonly Sheet[]): Uint8Array<ArrayBuffer> {
  if (sheets.length === 0 || sheets.some(({ rows }) => rows.length === 0)) throw new Error('No data to export');
  const names = sheets.map(({ name }) => sheetName(name));
  if (new Set(names.map((name) => name.toLowerCase())).size < names.length) {
    throw new Error('Each sheet needs its own name');
  }
  const files = {
    '[Content_Types].xml': contentTypes(sheets.length),
    '_rels/.rels': relationships([['officeDocument', 'xl/workbook.xml']]),
    'xl/workbook.xml': workbookOf(names),
    'xl/_rels/workbook.xml.rels': relationships([
      ...names.map((_, at) => ['worksheet', `worksheets/sheet${at + 1}.xml`] as const),
      ['styles', 'styles.xml'],
    ]),
    'xl/styles.xml': STYLES,
    ...Object.fromEntries(sheets.map(({ rows }, at) => [`xl/worksheets/sheet${at + 1}.xml`, worksheetOf(rows)])),
  };
  const declaration = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
  return storedZip(Object.entries(files).map(([name, xml]) => ({ name, text: declaration + xml })));
}

/** True for exact amounts. A whole number may be a code, and of more digits a spreadsheet would lose the last. */
export function xlsxNumeric(value: unknown): value is string {
  if (typeof value !== 'string' || !/^-?[0-9]+\.[0-9]+$/.test(value)) return false;
  return value.replace(/[-.]/g, '').replace(/^0+/, '').length <= MOST_DIGITS;
}

const isWholeAmount = (value: unknown): value is string => typeof value === 'string' && /^-?\d{1,15}$/.test(value);

/** The letters of a column, counted from 1: Z is followed by AA. */
export function columnName(index: number): string {
  const before = Math.floor((index - 1) / 26);
  const letter = String.fromCharCode(65 + ((index - 1) % 26));
  return before > 0 ? columnName(before) + letter : letter;
}

function sheetName(name: unknown): string {
  const cleaned = String(name ?? '')
    .replace(/[[\]:*?/\\]/g, ' ')
    .trim();
  return (cleaned || 'Sheet1').slice(0, MOST_LETTERS_OF_NAME);
}

const contentTypes = (sheets: number) => {
  const parts = [
    ['workbook', 'sheet.main'],
    ['styles', 'styles'],
    ...Array.from({ length: sheets }, (_, at) => [`worksheets/sheet${at + 1}`, 'worksheet']),
  ];
  const overrides = parts.map(
    ([name, type]) => `<Override PartName="/xl/${name}.xml" ContentType="${TYPE}.${type}+xml"/>`,
  );
  return `<Types xmlns="${PACKAGE}/content-types"><Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/><Default Extension="xml" ContentType="application/xml"/>${overrides.join('')}</Types>`;
};

const relationships = (targets: readonly (readonly [type: string, target: string])[]) => {
  const links = targets.map(
    ([type, target], at) => `<Relationship Id="rId${at + 1}" Type="${RELATION}/${type}" Target="${target}"/>`,
  );
  return `<Relationships xmlns="${PACKAGE}/relationships">${links.join('')}</Relationships>`;
};

const workbookOf = (names: readonly string[]) => {
  const sheets = names.map((name, at) => `<sheet name="${xmlText(name)}" sheetId="${at + 1}" r:id="rId${at + 1}"/>`);
  return `<workbook xmlns="${MAIN}" xmlns:r="${RELATION}"><sheets>${sheets.join('')}</sheets></workbook>`;
};

/** The first is built in; numbers from 164 on are a file's own. */
const formatNumber = (at: number) => (at === 0 ? 4 : 163 + at);

const STYLES = [
  `<styleSheet xmlns="${MAIN}">`,
  `<numFmts count="${AMOUNT_FORMATS.length - 1}">`,
  ...AMOUNT_FORMATS.slice(1).map((code, at) => `<numFmt numFmtId="${formatNumber(at + 1)}" formatCode="${code}"/>`),
  '</numFmts>',
  '<fonts count="2"><font><sz val="11"/><name val="Calibri"/></font>',
  '<font><b/><sz val="11"/><name val="Calibri"/></font></fonts>',
  '<fills count="2"><fill><patternFill patternType="none"/></fill>',
  '<fill><patternFill patternType="gray125"/></fill></fills>',
  '<borders count="1"><border><left/><right/><top/><bottom/><diagonal/></border></borders>',
  '<cellStyleXfs count="1"><xf numFmtId="0" fontId="0" fillId="0" borderId="0"/></cellStyleXfs>',
  `<cellXfs count="${WHOLE + 1}"><xf numFmtId="0" fontId="0" fillId="0" borderId="0" xfId="0"/>`,
  '<xf numFmtId="0" fontId="1" fillId="0" borderId="0" xfId="0" applyFont="1"/>',
  ...AMOUNT_FORMATS.map(
    (_, at) => `<xf numFmtId="${formatNumber(at)}" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/>`,
  ),
  '<xf numFmtId="3" fontId="0" fillId="0" borderId="0" xfId="0" applyNumberFormat="1"/>',
  '</cellXfs>',
  '<cellStyles count="1"><cellStyle name="Normal" xfId="0" builtinId="0"/></cellStyles>',
  '</styleSheet>',
].join('');

function worksheetOf(rows: readonly ExportRow[]): string {
  const headings = Object.keys(rows[0] ?? {});
  const columns = headings.map((_, at) => columnName(at + 1));
  const widths = headings.map((heading, at) => {
    const lengths = rows.slice(0, ROWS_MEASURED).map((row) => String(row[heading] ?? '').length + 2);
    const width = Math.min(WIDEST, Math.max(NARROWEST, heading.length + 2, ...lengths));
    return `<col min="${at + 1}" max="${at + 1}" width="${width}" customWidth="1"/>`;
  });
  const rowOf = (number: number, cells: readonly string[]) => `<row r="${number}">${cells.join('')}</row>`;
  const head = headings.map((heading, at) => textCell(`${columns[at]}1`, heading, ` s="${BOLD}"`));
  const data = rows.map((row, at) => {
    const number = at + 2;
    return rowOf(
      number,
      headings.map((heading, column) =>
        cellOf(`${columns[column]}${number}`, row[heading], AMOUNT_HEADING.test(heading)),
      ),
    );
  });
  return [
    `<worksheet xmlns="${MAIN}"><sheetViews><sheetView workbookViewId="0">`,
    '<pane ySplit="1" topLeftCell="A2" activePane="bottomLeft" state="frozen"/></sheetView></sheetViews>',
    `<cols>${widths.join('')}</cols><sheetData>${rowOf(1, head)}${data.join('')}</sheetData></worksheet>`,
  ].join('');
}

function cellOf(place: string, value: unknown, isAmount: boolean): string {
  if (isAmount && isWholeAmount(value)) return `<c r="${place}" s="${WHOLE}"><v>${value}</v></c>`;
  if (xlsxNumeric(value)) return `<c r="${place}" s="${amountStyle(value)}"><v>${value}</v></c>`;
  const text = String(value ?? '');
  if (text === '') return '';
  return textCell(place, text.length > MOST_LETTERS_OF_CELL ? `${text.slice(0, MOST_LETTERS_OF_CELL - 1)}…` : text);
}

/** Of so many decimals as the amount has. */
const amountStyle = (amount: string): number => {
  const decimals = amount.length - 1 - amount.indexOf('.');
  return AMOUNT + Math.min(Math.max(decimals - 2, 0), AMOUNT_FORMATS.length - 1);
};

const textCell = (place: string, text: string, style = '') =>
  `<c r="${place}" t="inlineStr"${style}><is><t xml:space="preserve">${xmlText(text)}</t></is></c>`;

const ENTITIES: Readonly<Record<string, string>> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };

/** Without what XML can't carry: control characters, and halves of characters. */
const xmlText = (text: string) =>
  text
    .replace(/[^\t\n\r\u0020-\uD7FF\uE000-\uFFFD\u{10000}-\u{10FFFF}]/gu, '')
    .replace(/[&<>"]/g, (character) => ENTITIES[character] ?? '');
