import type { Phrase } from '../../../core/phrases.ts';
import { CLS } from '../../../shared/account-classes.ts';
import type { Side } from '../../../shared/ledger-sides.ts';
import type { AccountHead, Party, ShellBook, ShellSettings, SyncMarks } from '../../../shared/shell-records.ts';
import { ungrouped } from '../../exact-input.ts';
import type { CsvRow } from '../../files/shell-csv.ts';
import { knownExponent } from '../../values/shell-to-minor.ts';
import type { Headings } from '../list-headings.ts';
import { markedAmount } from '../owed-sides.ts';
import { writtenAmount } from '../written-amount.ts';
import type { AlikeQuestion } from './ask-alike.ts';
import type { DayReader } from './days.ts';
import type { OtherSides } from './owed-question.ts';

/** One kind of list that can be imported: its template, how its rows are read, and where they go. */
export interface ImportKind {
  /** The template: a file name, its columns, and rows that show how they are filled. */
  readonly file: string;
  readonly columns: readonly string[];
  readonly examples: readonly (readonly string[])[];
  /** The server's route, and the name under which it takes the rows. */
  readonly path: string;
  readonly bodyKey: 'rows' | 'products';
  /** What else the columns of the list may be called. */
  readonly headings?: Headings<string>;
  /** On which side those stand who are in it. */
  readonly usual?: Side;
  /** Columns that lists may have, and that aren't read here. */
  readonly unread?: readonly string[];
  /** Columns that only the server keeps: they are read with a connection. */
  readonly online?: readonly string[];
  /** Why such a list isn't taken at all, by its own headings. */
  refusal?(rows: readonly (readonly string[])[]): Phrase | undefined;
  /** The column that holds dates. */
  readonly dates?: string;
  /** Said offline when the file holds opening balances that this device can't keep until it is online. */
  readonly offlineOpenings?: string;
  /** Asked where rows say the same as what another file has brought. Such rows go out again as `is_further`. */
  readonly further?: AlikeQuestion;
  /** Rows without a name are read too. */
  readonly isNameless?: true;
  /** The server checks all rows before it takes one: half of such a list would be worse than none. */
  readonly isWhole?: true;
  /** Begins to read a file of this kind. */
  open(ground: ImportGround): ImportFile;
}

export interface ImportFile {
  /** Reads a row, or throws a `RowProblem`: then nothing of the file is imported. */
  read(row: CsvRow, at: number): ImportRow;
  /**
   * Finds the records for which the rows stand, once all have been read. Throws a `RowProblem` too. Gives those that will have
   * another name afterwards; null where the person was asked and doesn't go on.
   */
  match?(): Promise<readonly Rename[] | null>;
  /** What the person should know of the rows that came in. */
  remark?(): Phrase | undefined;
  /** Call it after the pull that follows the server's answer: it writes down what the server doesn't keep. */
  complete?(): void;
}

export interface Rename {
  readonly from: string;
  readonly to: string;
}

/** A row that has been read. */
export interface ImportRow {
  /** Whether it holds a figure that only the server can post, so the server gets the whole file. */
  readonly needsServer: boolean;
  /** Refuses the row for what only the whole file shows, after `match`. */
  check?(): void;
  /** The row as the server gets it. */
  toRequest(): object;
  /** Writes the row into the book of this device. */
  keep?(): Kept;
}

/** `skipped`: the book said all that already. */
export type Kept = 'created' | 'updated' | 'skipped';

/** What an import needs of the shell. */
export interface ImportGround {
  readonly D: ShellBook;
  readonly S: Pick<ShellSettings, 'online'> & Partial<Pick<ShellSettings, 'cur' | 'gst'>>;
  /** The business whose book it is. */
  readonly business: string;
  readonly days: DayReader;
  readonly otherSides?: OtherSides | undefined;
  acctOf(code: string): AccountHead | null;
  isInClosedBooks(code: string): boolean;
  ensureUid(record: SyncMarks): string;
  importMoneyText(minor: bigint | number): string;
  /** Edits a record. False when it said that already. */
  editRecord<Edited extends SyncMarks>(record: Edited, edit: Partial<Edited>): boolean;
  normName(name: string): string;
  /** Changes a party, and its name also on its documents. */
  editParty(party: Party, edit: { name: string } & Partial<Party>, list: 'customers' | 'suppliers'): void;
  newUid(): string;
  nextCode(list: readonly { c: string }[], prefix: string): string;
  toMinor(value: unknown): number | null;
}

/** Why a row can't be imported, in words for the person. */
export class RowProblem extends Error {
  readonly phrase: Phrase;
  /** What the cell says, and what to write there. */
  readonly advice: Phrase | undefined;
  readonly isRepeat: boolean;

  constructor(phrase: Phrase, advice?: Phrase, isRepeat = false) {
    super(typeof phrase === 'string' ? phrase : phrase[0]);
    this.phrase = phrase;
    this.advice = advice;
    this.isRepeat = isRepeat;
  }
}

export function refuseRow(phrase: Phrase, advice?: Phrase): never {
  throw new RowProblem(phrase, advice);
}

const INSTEAD = {
  amount: 'It says "{text}". Write the amount alone, such as 1250.50.',
  quantity: 'It says "{text}". Write the number alone, such as 12 or 1.5.',
  rate: 'It says "{text}". Write the rate alone, such as 18, or 0.',
  class: 'It says "{text}". Write one of these words: {words}.',
} as const;

/** Refuses what the file has said before. Each such row is told by itself: others repeat something else. */
export function refuseRepeat(phrase: Phrase): never {
  throw new RowProblem(phrase, undefined, true);
}

/** Refuses what a cell says, and tells what belongs there. */
export const refuseCell = (problem: Phrase, text: string, wanted: keyof typeof INSTEAD): never =>
  refuseRow(problem, text ? [INSTEAD[wanted], { text, words: Object.keys(CLS).join(', ') }] : undefined);

/** An amount such as 1,250 without quotation marks would come in as 1. */
export function refuseCut({ isCut, number }: CsvRow): void {
  if (isCut) {
    refuseRow(['row {number}: it has more values than there are headings. Check for an unquoted comma', { number }]);
  }
}

/** Said of records on the server whose file came without a connection: only the server posts their openings. */
export const leftOut = (count: number): Phrase | undefined =>
  count > 0
    ? [
        '{count} opening balance(s) or stock left out: they need a connection. Go online, then import the file again',
        { count },
      ]
    : undefined;

/** Said of records that people have put away: a list doesn't bring them back. */
export const archivedLeft = ([name, ...more]: readonly string[]): Phrase | undefined =>
  name === undefined
    ? undefined
    : ['{count} archived record(s) left unchanged, such as {name}', { count: more.length + 1, name }];

/** An amount such as "1.250", whose point stands between thousands in some countries. */
const MAYBE_THOUSANDS = /^-?([1-9]\d{0,2})\.(\d{3})$/;

/** The minor units of an amount as people write it; a blank one is 0. */
export function readAmount({ S, toMinor }: Pick<ImportGround, 'S' | 'toMinor'>, text: string, problem: Phrase): number {
  const written = writtenAmount(text, S.cur);
  const [, whole = '', rest = ''] = MAYBE_THOUSANDS.exec(written) ?? [];
  if (rest && knownExponent(S.cur) !== 3) {
    const values = { amount: text, large: whole + rest, small: `${whole}.${rest.slice(0, 2)}` };
    refuseRow(['{amount} could be {large} or {small}. Write it as one of these', values]);
  }
  if (written.startsWith('0,')) refuseCell(problem, text, 'amount');
  return toMinor(ungrouped(written)) ?? refuseCell(problem, text, 'amount');
}

/**
 * A balance, above zero where it stands on its usual side. The list may say the side itself; `isOther` where the person said that
 * it means the other one.
 */
export function readBalance(
  ground: Pick<ImportGround, 'S' | 'toMinor'>,
  text: string,
  usual: Side,
  problem: Phrase,
  isOther = false,
): number {
  const { amount, side } = markedAmount(text);
  const written = readAmount(ground, amount, problem);
  const minor = side ? Math.abs(written) : written;
  return (side !== undefined && side !== usual) === isOther ? minor : 0 - minor;
}

/** Refuses a code that the file has used before. */
export function codeKeeper(what: 'code' | 'sku') {
  const seen = new Set<string>();
  return {
    add(code: string): string {
      if (seen.has(code)) refuseRepeat([what === 'sku' ? 'duplicate sku {code}' : 'duplicate code {code}', { code }]);
      seen.add(code);
      return code;
    },
  };
}
