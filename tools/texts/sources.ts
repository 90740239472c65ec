import { readdirSync, readFileSync } from 'node:fs';
import { type Area, BUILT_IN, CODES, type Code, type Row, splitMeaning } from './table.ts';

/**
 * What Punjabi, Pashto and Sindhi leave in English: special trades, and work that an accountant does. They speak everything
 * else, above all the shell.
 */
const URDU_AND_ARABIC = new RegExp(
  '^(public/(modules|services(/answers)?|shared)|server/ledger|server/routes)/(' +
    'pharmacy|restaurant|rental|workshop|projects|jobs|services/(workflow-review|service-record)|consolidation|compliance|budget|reconciliation|bank-import|' +
    'bank-matching|calendar|conflicts|business-controls|statement-?notes|instructions|banking/' +
    ')',
  'i',
);
/** Accounts that a trade is offered, in the words of Pakistan's shops. */
const URDU = /\/business-advisor\/account-heads\.ts$/;
/** The workspaces for the United Kingdom stay English in all languages. */
const ENGLISH = /\/uk\//;

/** The languages that a text needs, by the sources that show it. */
export function languagesOf(table: readonly Area[]): ReadonlyMap<Row, readonly Code[]> {
  const shownBy = readSources();
  const needed = new Map<Row, readonly Code[]>();
  for (const { name, rows } of table) {
    let last: readonly Code[] = CODES;
    for (const row of rows) {
      const sources = shownBy(row.english);
      // What code puts together from pieces goes with its neighbour.
      if (sources.length > 0) last = languagesFor(sources);
      needed.set(row, name === BUILT_IN ? CODES : last);
    }
  }
  return needed;
}

function languagesFor(sources: readonly string[]): readonly Code[] {
  if (sources.every((path) => URDU.test(path))) return ['ur'];
  return sources.every((path) => URDU_AND_ARABIC.test(path)) ? ['ur', 'ar'] : CODES;
}

const LITERAL = /'((?:[^'\\\n]|\\.)*)'|"((?:[^"\\\n]|\\.)*)"|`((?:[^`\\]|\\.)*)`/g;
const BETWEEN_TAGS = />([^<>{}]+)</g;
const IN_ATTRIBUTE = /\b(?:aria-label|placeholder|title)="([^"<>{}]+)"/g;
/** What the code in a template says. */
const IN_TEMPLATE = /'((?:[^'\\\n]|\\.)*)'/g;

/** Finds the sources in which a text stands, whole if there are such. */
function readSources(): (english: string) => readonly string[] {
  const shownBy = new Map<string, Set<string>>();
  const sources: { path: string; source: string }[] = [];
  for (const folder of ['packages', 'public', 'server']) {
    for (const name of readdirSync(folder, { recursive: true, encoding: 'utf8' })) {
      if (!/\.(ts|html|json)$/.test(name)) continue;
      const path = `${folder}/${name.replaceAll('\\', '/')}`;
      if (ENGLISH.test(path)) continue;
      const source = readFileSync(path, 'utf8');
      const add = (text: string) => {
        const key = asShown(text);
        shownBy.set(key, (shownBy.get(key) ?? new Set()).add(path));
      };
      for (const [, single, double, template = ''] of source.matchAll(LITERAL)) {
        const text = single ?? double ?? template;
        add(text);
        for (const [, said = ''] of template.matchAll(IN_TEMPLATE)) add(said);
        if (/[<$]/.test(text)) for (const piece of text.split(/<[^>]*>|\$\{[^}]*\}/)) add(piece);
      }
      for (const [, text = ''] of source.matchAll(BETWEEN_TAGS)) add(text);
      for (const [, text = ''] of source.matchAll(IN_ATTRIBUTE)) add(text);
      sources.push({ path, source: asShown(source) });
    }
  }
  return (english) => {
    const { text: word, meaning } = splitMeaning(english);
    const meant = sources.filter(({ source }) => meaning && source.includes(`'${word}', { meaning: '${meaning}' }`));
    if (meant.length > 0) return meant.map(({ path }) => path);
    const text = asShown(word);
    const whole = shownBy.get(text);
    return whole ? [...whole] : sources.filter(({ source }) => source.includes(text)).map(({ path }) => path);
  };
}

const asShown = (source: string) =>
  source
    .replace(/\\(['"`])/g, '$1')
    .replaceAll('&amp;', '&')
    .replace(/\s+/g, ' ')
    .trim();
