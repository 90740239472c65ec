import { CodedError } from '../../../packages/shared/coded-error.ts';
import { plainNumber } from '../../shared/search-text.ts';

/** A row of a file that has a header: its cells by the name of their column. */
export interface CsvRow {
  /** Its number as the person counts it: the header is row 1. */
  readonly number: number;
  /** It has more values than there are headings: a comma that wasn't quoted may have cut one in two. */
  readonly isCut: boolean;
  /** The trimmed text, of the first of these columns that isn't blank; empty when all are, or the file has none of them. */
  cell(...columns: string[]): string;
  /** The same for an amount, a date, a telephone number: Urdu digits come as 0 to 9, and a dash stands for nothing. */
  figure(...columns: string[]): string;
}

export interface CsvTable {
  /** The names of the columns, in lower case. */
  readonly head: readonly string[];
  readonly rows: readonly CsvRow[];
}

/** Our own files guard what a spreadsheet would run as a formula. Read back, the text is what it was. */
const GUARD = /(^|;)'(?=[=+\-@\t\r])/g;

/** So other programs keep a spreadsheet from taking a code for a number: `="0042"`. */
const KEPT_TEXT = /^\s*="([^"]*)"\s*$/;

/** What a cell says. */
export const cellText = (cell = ''): string => cell.replace(KEPT_TEXT, '$1').replace(GUARD, '$1').trim();

/** What a cell says that holds a figure. Where there is none, people and spreadsheets write a dash. */
export const figureText = (cell: string): string => plainNumber(cell).replace(/^[-–—]$/, '');

/** "8.90123E+11": so spreadsheets save a barcode or a telephone number that they took for an amount. Its end is lost. */
export const isShortened = (text: string): boolean => /^\d(?:\.\d+)?E\+\d+$/i.test(text);

/**
 * Reads the text of a CSV file into rows of cells, without the blank rows. A quotation mark means something only at the start
 * of a cell: the one in `2" pipe` is an inch. Fails when the last one is never closed, for it hides the rest of the rows.
 */
export function parseCSV(text: string): string[][] {
  const separator = separatorOf(text);
  const rows: string[][] = [];
  let row: string[] = [];
  let cell = '';
  let isQuoted = false;
  /** Looking through a long cell at each of its quotation marks would take minutes. */
  let isBlank = true;
  let place = 0;

  const endCell = () => {
    row.push(cell);
    cell = '';
    isBlank = true;
  };
  const endRow = () => {
    endCell();
    place += 1;
    if (row.some((value) => value.trim() !== '')) {
      rows.push(row);
      places.set(row, place);
    }
    row = [];
  };

  for (let at = text.startsWith('\uFEFF') ? 1 : 0; at < text.length; at += 1) {
    const character = text.charAt(at);
    if (isQuoted) {
      if (character !== '"') cell += character;
      else if (text.charAt(at + 1) === '"') {
        cell += '"';
        at += 1;
      } else isQuoted = false;
    } else if (character === '"' && isBlank) {
      isQuoted = true;
      isBlank = false;
      cell = '';
    } else if (character === separator) endCell();
    else if (character === '\n') endRow();
    else if (character !== '\r') {
      cell += character;
      isBlank &&= character.trim() === '';
    }
  }
  if (isQuoted) {
    throw new CodedError(
      'CSV_QUOTE_OPEN',
      'A quotation mark in this file is never closed, so its rows cannot be told apart. Correct the file and import it again.',
    );
  }
  endRow();
  return rows;
}

/** Where the rows stood in their file, blank ones counted: the person looks for them there. */
const places = new WeakMap<readonly string[], number>();

/** These cells stand for that row from here on: it keeps its place in the file. */
export function inPlaceOf(row: readonly string[], cells: string[]): string[] {
  const place = places.get(row);
  if (place !== undefined) places.set(cells, place);
  return cells;
}

const QUOTED = /(^|[,;\t\n])"(?:[^"]|"")*"/g;
const LINES_READ = 20;

/**
 * Where the comma is the decimal sign, spreadsheets separate cells by semicolons or tabs: by what stands in most of the first
 * lines. A title or an address above the headings may have a comma of its own.
 */
export function separatorOf(text: string): string {
  const lines = text
    .slice(0, 50_000)
    .replace(QUOTED, '$1')
    .split('\n')
    .filter((line) => line.trim());
  const counts = ['\t', ';', ','].map((sign) => ({
    sign,
    count: lines.slice(0, LINES_READ).filter((line) => line.includes(sign)).length,
  }));
  const most = Math.max(...counts.map(({ count }) => count));
  return most === 0 ? ',' : (counts.find(({ count }) => count === most)?.sign ?? ',');
}

/** Gives the cells their names: those of the first row. */
export function csvTable([first = [], ...rest]: readonly (readonly string[])[]): CsvTable {
  const head = first.map((name) => name.trim().toLowerCase());
  const rows = rest.map((cells, at): CsvRow => {
    const cell = (...columns: string[]) => {
      for (const column of columns) {
        const text = cellText(cells[head.indexOf(column)]);
        if (text) return text;
      }
      return '';
    };
    const isCut = cells.slice(head.length).some((text) => text.trim());
    return { number: places.get(cells) ?? at + 2, isCut, cell, figure: (...columns) => figureText(cell(...columns)) };
  });
  return { head, rows };
}
