import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { PlainError } from './plain-error.ts';
import { faultsOf, faultsOfTable } from './texts/check.ts';
import { faultsOfSources } from './texts/places.ts';
import { languagesOf } from './texts/sources.ts';
import { CODES, type Code, FOLDER, isSameThere, type Row, readTable, withTexts } from './texts/table.ts';

/** So many texts a translator gets at once. */
const LIST_LENGTH = 300;

/**
 * `npm run texts` names what is wrong in the table of translations, and counts what each language lacks.
 * `npm run texts lists FOLDER` writes that down for translators, such as `ar/stock-1.txt`: lines of a number, the English and
 * the Urdu, parted by tabs.
 * `npm run texts check FOLDER` reads their answers: `ar/stock-1.done.txt`, lines of a number and the translation.
 * `npm run texts take FOLDER` also brings them into the table.
 */
export default function main([command, folder]: string[]) {
  if (command === 'lists' && folder) return writeLists(folder);
  if (command === 'check' && folder) return report(readAnswers(folder));
  if (command === 'take' && folder) return takeAnswers(folder);
  if (command) throw new PlainError('Say `lists FOLDER`, `check FOLDER`, `take FOLDER` or nothing.');
  const missing = readMissing();
  const count = (area?: string) =>
    Object.fromEntries(
      CODES.map((code) => [
        code,
        missing.filter((text) => text.code === code && text.area === (area ?? text.area)).length,
      ]),
    );
  const table = readTable();
  console.table({
    ...Object.fromEntries(table.map(({ name }) => [name, count(name)])),
    'all that is missing': count(),
  });
  const faults = [...faultsOfTable(table), ...faultsOfSources(table)];
  if (faults.length > 0) throw new PlainError(faults.join('\n'));
}

/** Each text with a language that it needs and hasn't. */
function readMissing(): { code: Code; area: string; row: Row }[] {
  const table = readTable();
  const needed = languagesOf(table);
  return table.flatMap(({ name, rows }) =>
    rows.flatMap((row) =>
      (isSameThere(row) ? [] : (needed.get(row) ?? []))
        .filter((code) => !row.texts[code])
        .map((code) => ({ code, area: name, row })),
    ),
  );
}

function writeLists(folder: string) {
  // Answers to other lists would go to the wrong texts.
  if (existsSync(folder)) throw new PlainError(`${folder} is there already. Name a new folder.`);
  const missing = readMissing();
  for (const code of CODES) {
    mkdirSync(join(folder, code), { recursive: true });
    for (const { name } of readTable()) {
      const rows = missing.filter((text) => text.code === code && text.area === name).map(({ row }) => row);
      // Of nearly the same length, so that no list is left with a handful.
      const lists = Math.ceil(rows.length / LIST_LENGTH);
      for (let list = 0; list < lists; list++) {
        const from = Math.round((list * rows.length) / lists);
        const part = rows.slice(from, Math.round(((list + 1) * rows.length) / lists));
        const lines = part.map(({ english, texts }, index) => `${from + index + 1}\t${english}\t${texts.ur ?? ''}\n`);
        writeFileSync(join(folder, code, `${name}-${list + 1}.txt`), lines.join(''));
      }
    }
  }
}

/** The translation with what nobody sees in a list: the blanks at the edges, and the mark that keeps the dot of an ending. */
const withUnseen = (answer: string, english: string) =>
  english.replace(/\S(.*\S)?/, () => (/ \.\w+$/.test(english) ? answer.replace(/ (\.\w+)$/, ' \u200e$1') : answer));

interface Answers {
  readonly right: ReadonlyMap<string, Row['texts']>;
  readonly refused: readonly string[];
}

function readAnswers(folder: string): Answers {
  const right = new Map<string, Row['texts']>();
  const refused: string[] = [];
  for (const code of CODES) {
    for (const name of readdirSync(join(folder, code)).filter((file) => file.endsWith('.done.txt'))) {
      const lines = (file: string) =>
        readFileSync(join(folder, code, file), 'utf8')
          .split(/\r?\n/)
          .filter(Boolean);
      const english = new Map(lines(name.replace('.done', '')).map((line) => line.split('\t') as [string, string]));
      for (const line of lines(name)) {
        const [, number = '', answer = ''] = /^(\d+)\s+(.*)$/.exec(line) ?? [];
        const key = english.get(number);
        const text = key ? withUnseen(answer.trim(), key) : answer;
        const faults = key ? faultsOf(key, code, text) : ['has no such number in its list'];
        if (key && faults.length === 0) right.set(key, { ...right.get(key), [code]: text });
        else refused.push(`${code}/${name}: ${line}\n  ${faults.join('; ')}`);
      }
    }
  }
  return { right, refused };
}

function takeAnswers(folder: string) {
  const answers = readAnswers(folder);
  for (const { name } of readTable()) {
    const path = join(FOLDER, `${name}.txt`);
    writeFileSync(path, withTexts(readFileSync(path, 'utf8'), answers.right));
  }
  report(answers);
}

function report({ right, refused }: Answers) {
  console.log(`${right.size} texts have right translations.`);
  if (refused.length > 0) throw new PlainError(`These are left out:\n${refused.join('\n')}`);
}
