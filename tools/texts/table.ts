import { readdirSync, readFileSync } from 'node:fs';
import { languages, type Translated } from '../../public/shared/languages.ts';

export type Code = Translated;

const PLACES: Readonly<Record<Code, number>> = { ur: 1, ar: 2, pa: 3, ps: 4, sd: 5 };

/** The languages into which Zarlen is translated, in the order in which they stand beside a text. */
export const CODES: readonly Code[] = languages
  .flatMap(({ code }) => (code === 'en' ? [] : [code]))
  .sort((one, other) => PLACES[one] - PLACES[other]);

/** A text of the screens, with the languages that have it. */
export interface Row {
  readonly english: string;
  readonly texts: Partial<Record<Code, string>>;
  /** Where people find it, such as `texts/stock.txt:12`. */
  readonly at: string;
}

export interface Area {
  /** The name of its file, such as `stock`. */
  readonly name: string;
  readonly rows: readonly Row[];
}

export const FOLDER = 'texts';
/** The area of the commonest words. They come with the page, so that its first picture is never wholly English. */
export const BUILT_IN = 'built-in';

/**
 * Reads the table: a file for each area of the application. The English stands at the edge, each language below it after its
 * code. A line with `#` heads what follows.
 */
export function readTable(): Area[] {
  return readdirSync(FOLDER)
    .filter((name) => name.endsWith('.txt'))
    .sort()
    .map((name) => {
      const path = `${FOLDER}/${name}`;
      return { name: name.slice(0, -'.txt'.length), rows: readArea(readFileSync(path, 'utf8'), path) };
    });
}

export function readArea(source: string, path: string): Row[] {
  const rows: Row[] = [];
  for (const [index, line] of source.split(/\r?\n/).entries()) {
    const at = `${path}:${index + 1}`;
    if (line === '' || line.startsWith('#')) continue;
    if (!line.startsWith(' ')) {
      rows.push({ english: plain(line), texts: {}, at });
      continue;
    }
    const [, code = '', text = ''] = /^ {2}(\w\w) (\S.*)$/.exec(line) ?? [];
    const texts = rows.at(-1)?.texts;
    if (!texts || !isCode(code))
      throw new Error(`${at}: a translation is two blanks, ${CODES.join(', ')}, and the text`);
    if (texts[code]) throw new Error(`${at}: ${code} stands here twice`);
    texts[code] = plain(text);
  }
  return rows;
}

/** An area's file with more translations, each in its place. What a row has already is replaced. */
export const withTexts = (source: string, texts: ReadonlyMap<string, Row['texts']>) =>
  source.replace(/^[^\s#].*(?:\n {2}.*)*/gm, (written) => {
    const [row] = readArea(written, '');
    const added = row && texts.get(row.english);
    return added ? rowText({ ...row, texts: { ...row.texts, ...added } }) : written;
  });

const rowText = ({ english, texts }: Row) =>
  [written(english), ...CODES.flatMap((code) => (texts[code] ? [`  ${code} ${written(texts[code])}`] : []))].join('\n');

/** A word that has another translation here: `Open [button]` is "Open" on a button. */
export function splitMeaning(english: string): { readonly text: string; readonly meaning?: string | undefined } {
  const [, text = english, meaning] = /^(.+) \[(.+)\]$/.exec(english) ?? [];
  return { text, meaning };
}

/** A meaning alone, without translations, says that they are those of the plain word. */
export const isSameThere = ({ english, texts }: Row) =>
  splitMeaning(english).meaning !== undefined && Object.keys(texts).length === 0;

const isCode = (code: string): code is Code => CODES.some((known) => known === code);

/** What nobody sees in an editor is written as its code: direction marks, and blanks at the edges. */
const UNSEEN = /^ | $|[\u00a0\u061c\u200b-\u200f\u202a-\u202e\u2060-\u2069]/g;
const written = (text: string) => text.replace(UNSEEN, escaped);
export const escaped = (sign: string) => `\\u${sign.charCodeAt(0).toString(16).padStart(4, '0')}`;
const plain = (text: string) =>
  text.replace(/\\u([0-9a-f]{4})/g, (_all, code: string) => String.fromCharCode(Number.parseInt(code, 16)));
