import { CodedError } from '../../../packages/shared/coded-error.ts';
import { powerOfTen, scaleDecimal, writeShortDecimal } from '../../../packages/shared/decimal.ts';
import { refuseDamaged, TOO_LARGE, unzipper } from './unzip.ts';
import { type Tag, tagsOf } from './xml-tags.ts';

/** A sheet that has a table. */
export interface Sheet {
  readonly name: string;
  readonly lines: readonly string[];
}

/**
 * The sheet of a workbook that has a table, as the text of a CSV file, each row in its own line: what reads lists then needs to
 * know nothing of workbooks. Figures stand there as the spreadsheet shows them. Of several such sheets, the person chooses.
 */
export const workbookText = (bytes: ArrayBuffer, choose: Choose): Promise<string> =>
  // A tag without an end is more than the browser can search through.
  read(bytes, choose).catch((error) => (error instanceof RangeError ? refuseDamaged() : Promise.reject(error)));

type Choose = (sheets: readonly Sheet[]) => Promise<Sheet>;

async function read(bytes: ArrayBuffer, choose: Choose): Promise<string> {
  const archive = unzipper(bytes);
  if (!archive.names.has('xl/workbook.xml')) throw new CodedError('WORKBOOK_UNREADABLE', NO_WORKBOOK);
  const tags = async (name: string) => tagsOf(archive.names.has(name) ? await archive.read(name) : '');
  const parts = new Map<string, string>();
  for (const { name, terms } of await tags('xl/_rels/workbook.xml.rels')) {
    if (name === 'Relationship') parts.set(terms.Id ?? '', (terms.Target ?? '').replace(/^(?:\/xl)?\/?/, 'xl/'));
  }
  const strings = stringsOf(await tags('xl/sharedStrings.xml'));
  const formats = formatsOf(await tags('xl/styles.xml'));
  let firstDay = FIRST_DAY;
  let notes = '';
  let length = 0;
  const sheets: Sheet[] = [];
  for (const { name, terms } of await tags('xl/workbook.xml')) {
    if (name === 'workbookPr' && /^(?:1|true)$/.test(terms.date1904 ?? '')) firstDay = FIRST_DAY_OF_OLD_MACS;
    if (name !== 'sheet' || /hidden/i.test(terms.state ?? '')) continue;
    const sheet = await tags(parts.get(terms['r:id'] ?? '') ?? '');
    const lines = linesOf(sheet, { strings, formats, firstDay });
    length += lines.reduce((sum, line) => sum + line.length, lines.length * LEAST);
    if (length > MOST_CHARACTERS) throw new CodedError('WORKBOOK_TOO_LARGE', TOO_LARGE);
    if (lines.filter((line) => SEVERAL.test(line)).length > 1) sheets.push({ name: terms.name ?? '', lines });
    else notes ||= lines.join('\n');
  }
  const [sheet, another] = sheets;
  return (another ? await choose(sheets) : sheet)?.lines.join('\n') ?? notes;
}

const NO_WORKBOOK = 'This file is no list. Save it in the spreadsheet as a workbook (.xlsx) or as "CSV UTF-8".';

const DAY_MS = 86_400_000;
const FIRST_DAY = Date.UTC(1899, 11, 30);
const FIRST_DAY_OF_OLD_MACS = Date.UTC(1904, 0, 1);
/** What lists have. A file that says more is made to fill the memory. */
const MOST_ROWS = 100_000;
const MOST_COLUMNS = 200;
/** All that the cells say: each may repeat a long text, or ask for thousands of zeros before its figure. */
const MOST_CHARACTERS = 30_000_000;
/** So many characters an empty line counts for. */
const LEAST = 10;
const LONGEST_FORMAT = 255;
/** Some programs leave a sum to whoever opens the file. It is refused where an amount is needed. */
const UNRECKONED = '=?';
/** So many digits a spreadsheet knows of a number; what follows is the noise of its arithmetic. */
const DIGITS = 15;

/** A line with more than one cell that says something. */
const SEVERAL = /".*",+"/;

interface Ground {
  readonly strings: readonly string[];
  /** By the number of a cell's style. */
  readonly formats: readonly string[];
  readonly firstDay: number;
}

/** Texts that stand in many cells are kept apart. */
function stringsOf(tags: Iterable<Tag>): string[] {
  const strings: string[] = [];
  /** How a text is spoken stands beside it in some languages. */
  let isSpoken = false;
  for (const { name, isEnd, text } of tags) {
    if (name === 'rPh') isSpoken = !isEnd;
    else if (name === 'si' && !isEnd) strings.push('');
    else if (name === 't' && !isEnd && !isSpoken) strings[strings.length - 1] += text;
  }
  return strings;
}

const OWN_FORMATS: Readonly<Record<string, string>> = {
  1: '0',
  2: '0.00',
  3: '0',
  4: '0.00',
  9: '0%',
  10: '0.00%',
  37: '0',
  38: '0',
  39: '0.00',
  40: '0.00',
  14: 'd',
  15: 'd',
  16: 'd',
  17: 'd',
  22: 'd',
  41: '0',
  42: '0',
  43: '0.00',
  44: '0.00',
};

function formatsOf(tags: Iterable<Tag>): string[] {
  const codes = new Map(Object.entries(OWN_FORMATS));
  const formats: string[] = [];
  let isOfCells = false;
  for (const { name, isEnd, terms } of tags) {
    if (name === 'cellXfs') isOfCells = !isEnd;
    else if (name === 'numFmt') codes.set(terms.numFmtId ?? '', plainFormat(terms.formatCode));
    else if (name === 'xf' && isOfCells && !isEnd) formats.push(codes.get(terms.numFmtId ?? '') ?? '');
  }
  return formats;
}

/** How numbers above zero are written, without the words and colours around them. */
const plainFormat = (code = ''): string =>
  code
    .slice(0, LONGEST_FORMAT)
    .replace(/"[^"]*"|\\.|_.|\*.|\[[^\]]*\]/g, '')
    .split(';', 1)
    .join('')
    .trim();

function linesOf(tags: Iterable<Tag>, ground: Ground): string[] {
  const rows: string[][] = [];
  let cells: string[] = [];
  let width = 0;
  let row = 0;
  let column = -1;
  let cell: Tag['terms'] = {};
  let left = MOST_CHARACTERS;
  for (const { name, isEnd, terms, text } of tags) {
    if (name === 'row') {
      if (!isEnd) {
        row = Math.max(row + 1, Number(terms.r) || 0);
        cells = [];
        column = -1;
      } else if (cells.some((text) => text?.trim())) {
        // Rows that only have a colour may follow to the end of the sheet.
        if (row > MOST_ROWS) throw new CodedError('WORKBOOK_TOO_LONG', TOO_LONG);
        rows[row - 1] = cells;
        width = Math.max(width, cells.length);
      }
    } else if (name === 'c' && !isEnd) {
      cell = terms;
      column = terms.r ? columnOf(terms.r) : column + 1;
    } else if (isEnd || column >= MOST_COLUMNS) continue;
    else if (name === 'f') cells[column] = UNRECKONED;
    else if ((name === 'v' || name === 't') && (text || cell.t === 'str')) {
      const before = cells[column] === UNRECKONED ? '' : (cells[column] ?? '');
      const said = shown(text, cell, ground);
      left -= said.length;
      if (left < 0) throw new CodedError('WORKBOOK_TOO_LARGE', TOO_LARGE);
      cells[column] = before + said;
    }
  }
  // As spreadsheets save them, all as long as the longest: what stands beside the list has no heading.
  return Array.from(rows, (row) => (row ? Array.from({ length: width }, (_, at) => quoted(row[at])).join(',') : ''));
}

const TOO_LONG = 'This workbook has more than 100,000 rows. Keep the list alone in a sheet of its own.';

const quoted = (cell = ''): string => cell && `"${inOneLine(cell).replaceAll('"', '""')}"`;

const inOneLine = (text: string): string =>
  /[\r\n]/.test(text)
    ? text
        .split(/[\r\n]+/)
        .map((line) => line.trim())
        .join(' ')
    : text;

/** "C7" stands in the third column. */
function columnOf(place: string): number {
  let column = 0;
  for (const letter of /^[A-Z]{1,3}/.exec(place)?.[0] ?? 'A') column = column * 26 + letter.charCodeAt(0) - 64;
  return column - 1;
}

function shown(text: string, { t: type = 'n', s: style = '' }: Tag['terms'], { strings, formats, firstDay }: Ground) {
  if (type === 's') return strings[Number(text)] ?? '';
  if (type !== 'n' || text.trim() === '' || !Number.isFinite(Number(text))) return text;
  return written(Number(text), formats[Number(style)] ?? '', firstDay);
}

/** A number as its format shows it: a day, a share, or rounded. Where that would hide digits of a code, they are all told. */
function written(value: number, format: string, firstDay: number): string {
  if (/[dmy]/i.test(format) && !/[0#]/.test(format)) {
    const day = new Date(firstDay + Math.floor(value) * DAY_MS);
    return Number.isNaN(day.getTime()) ? String(value) : day.toISOString().slice(0, 10);
  }
  const exact = value.toPrecision(DIGITS);
  if (Math.abs(value) >= 1e21) return exact;
  const isShare = format.includes('%');
  const [, zeros = '', decimals] = /^(0*)[#0?,]*(?:\.([0#?]+))?%?$/.exec(format) ?? [];
  const isRounded = /^[#0?,]*[#0?](?:\.[0#?]+)?%?$/.test(format);
  const places = isRounded ? (decimals?.length ?? 0) : DIGITS;
  const units = scaleDecimal(exact, powerOfTen(places + (isShare ? 2 : 0)));
  const figure = writeShortDecimal(units, places);
  if (isShare) return `${figure}%`;
  // Behind three decimals, its point could be taken for one between thousands.
  return figure.padStart(zeros.length, '0').replace(/\.\d{3}$/, '$&0');
}
