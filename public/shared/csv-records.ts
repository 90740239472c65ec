import type { Naming } from '../../packages/shared/text-lengths.ts';

/** The most rows of a list that is imported. */
export const MOST_IMPORTED = 5_000;
/** A sentence that says so. */
export type SaysMost = Naming<typeof MOST_IMPORTED>;

/** A row of a CSV file that knows its place there, for messages that lead a person to it. */
export interface CsvRecord {
  /** The line on which it begins, counted from 1. Quoted text may hold several. */
  readonly line: number;
  readonly values: readonly string[];
  /** The last one of a file in which a quotation mark is never closed: the rest of the file is in its last value. */
  readonly unterminated?: true;
}

/** The rows of a file with commas, or what else separates its values. Empty lines are none; a line of commas alone is one. */
export function csvRecords(text: string, separator = ','): CsvRecord[] {
  const records: CsvRecord[] = [];
  let values: string[] = [];
  let value = '';
  let isQuoted = false;
  /** True at the beginning of a value, the only place where a quotation mark begins quoted text. */
  let isFresh = true;
  let line = 1;
  let start = 1;

  const endValue = () => {
    values.push(value);
    value = '';
    isFresh = true;
  };
  const endRecord = (rest?: { unterminated: true }) => {
    const isEmpty = values.length === 0 && isFresh;
    endValue();
    if (!isEmpty) records.push({ line: start, values, ...rest });
    values = [];
  };

  for (let at = text.startsWith('\uFEFF') ? 1 : 0; at < text.length; at += 1) {
    const character = text.charAt(at);
    const next = text.charAt(at + 1);
    if (character === '\n') line += 1;
    if (isQuoted) {
      if (character === '"' && next === '"') {
        value += '"';
        at += 1;
      } else if (character === '"') isQuoted = false;
      else if (character !== '\r' || next !== '\n') value += character;
    } else if (character === separator) endValue();
    else if (character === '\n') {
      endRecord();
      start = line;
    } else if (character === '"' && isFresh) {
      isQuoted = true;
      isFresh = false;
    } else if (character !== '\r') {
      value += character;
      isFresh = false;
    }
  }
  endRecord(isQuoted ? { unterminated: true } : undefined);
  return records;
}
