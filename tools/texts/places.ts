import { readdirSync, readFileSync } from 'node:fs';
import { type Area, type Row, splitMeaning } from './table.ts';

/**
 * What a text is where it stands. On a button English says what to do, in a badge how something is, and at the head of a column
 * or beside a figure what that holds: `Return`, `Received` and `Credit` are other words there in other languages.
 */
type Place = 'button' | 'badge' | 'heading';

const TONES = 'ok|warn|danger|info|plain|p\\d|';
/** How the sources write each place. What they say of it stands before the text, or behind it. */
const PLACES: readonly (readonly [Place, before: RegExp, behind?: RegExp])[] = [
  ['badge', /(?:\bbadge\(|class="(?:badge|pill|chip|tag|status)\b[^<>]*>(?:\$\{inMarkup\()?)$/],
  ['badge', /: \[$/, new RegExp(`^, '(?:${TONES})'\\]`)],
  ['button', /(?:\browAction\('[\w-]+', |[bB]utton\(|\b(?:send|confirmText): |<button[^<>]*>(?:\$\{inMarkup\()?)$/],
  [
    'heading',
    /(?:\b(?:title|label|total): |\b(?:num|keyFigure|figure|row)\(|<(?:th|dt|label)\b[^<>]*>(?:\$\{inMarkup\()?)$/,
  ],
];
const LITERAL = /'([A-Z](?:[^'\\\n]|\\.)*)'(?!, \{ meaning)|(?<=>)[^<>{}$`']+(?=<)/g;
/** A badge that takes its text from a table: `badge(STATES[status])`. */
const READS_TABLE = /\bbadge\((?:\.\.\.)?([A-Z_]{3,})\b/g;
const MEANING = /\['([^'\n]+)', \{ meaning: '([^'\n]+)' \}\]/g;

/**
 * What is surely a text for people, and stands there whole: by the member that holds it, by the function that gets it, as the name
 * beside a key in a list, or because values come into it.
 */
const MEMBERS =
  'title|label|about|hint|note|subtitle|text|message|question|confirmText|saved|offline|failed|review|retry|none|one|many';
const CALLS =
  'inMarkup|say|tell|toast|badge|rowAction|block|option|filterChoice|laterFigure|keyFigure|num|\\w*[bB]utton|\\w*Field';
const BEFORE = String.raw`\b(?:${MEMBERS}): |\b(?:${CALLS})\((?:'[\w-]+', |[\w.]+, )?|\['[a-z][\w/-]*', (?='[A-Z][a-z ])`;
const LETTERS = String.raw`(?:[^'\\\n]|\\.)*`;
const SAID = new RegExp(
  String.raw`(?:${BEFORE})'([A-Z]${LETTERS})'|'([A-Z"]${LETTERS}\{\w+\}${LETTERS})'|\baria-label="([^"<>{}]+)"`,
  'g',
);
/** Codes such as CSV are the same in all languages, and comments show what isn't there. */
const UNSAID = /'[A-Z]+'|^ \*.*/gm;

interface Source {
  readonly path: string;
  readonly text: string;
}

/** Texts that stand at two kinds of places with one translation for both, and what only the sources or only the table knows. */
export function faultsOfSources(table: readonly Area[], sources: readonly Source[] = readSources()): string[] {
  const rows = new Map(table.flatMap((area) => area.rows.map((row) => [row.english, row] as const)));
  const places = placesOf(sources);
  const unsaid = [...rows.values()].flatMap((row) => {
    const found = places.get(row.english);
    const special = (['button', 'badge'] as const).find((place) => found?.has(place) && found.size > 1);
    // Of several words, a button and the dialog that it opens say the same.
    if (!found || !special || (special === 'button' && row.english.includes(' '))) return [];
    const key = `${row.english} [${special}]`;
    if (rows.has(key)) return [];
    const where = [...found].map(([place, path]) => `${place} in ${path}`).join(', ');
    return [
      `${row.at}: “${row.english}” is a ${where}. Add “${key}”: with its translations, or alone if they are the same`,
    ];
  });
  return [...unsaid, ...unmatched([...rows.values()], sources), ...unknown(rows, sources)];
}

function unknown(rows: ReadonlyMap<string, Row>, sources: readonly Source[]): string[] {
  const known = new Set(Array.from(rows.keys(), (english) => splitMeaning(english).text));
  return sources.flatMap(({ path, text }) =>
    [...text.replace(UNSAID, '').matchAll(SAID)]
      .map(([, phrase, filled, name = '']) => (phrase ?? filled ?? name).replace(/\\'/g, "'"))
      .flatMap((said) => (known.has(said) ? [] : [`${path}: “${said}” has no row`])),
  );
}

function unmatched(rows: readonly Row[], sources: readonly Source[]): string[] {
  const inSources = new Map(
    sources.flatMap(({ path, text }) =>
      [...text.matchAll(MEANING)].map(([, word, meaning]) => [`${word} [${meaning}]`, path] as const),
    ),
  );
  const inTable = new Map(
    rows.flatMap(({ english, at }) => {
      const { meaning } = splitMeaning(english);
      return meaning && meaning !== 'button' && meaning !== 'badge' ? [[english, at] as const] : [];
    }),
  );
  const missing = (here: ReadonlyMap<string, string>, there: ReadonlyMap<string, string>, what: string) =>
    [...here].filter(([key]) => !there.has(key)).map(([key, at]) => `${at}: “${key}” ${what}`);
  return [
    ...missing(inSources, inTable, 'has no translations'),
    ...missing(inTable, inSources, 'is a meaning that no source names'),
  ];
}

function placesOf(sources: readonly Source[]): ReadonlyMap<string, ReadonlyMap<Place, string>> {
  const found = new Map<string, Map<Place, string>>();
  const add = (english: string, place: Place, path: string) => {
    const known = found.get(english) ?? new Map<Place, string>();
    found.set(english, known.has(place) ? known : known.set(place, path));
  };
  for (const { path, text } of sources) {
    for (const literal of text.matchAll(LITERAL)) {
      const before = text
        .slice(Math.max(0, literal.index - 100), literal.index)
        .replace(/\s+/g, ' ')
        .replace(/([([]) $/, '$1');
      const behind = text.slice(literal.index + literal[0].length).slice(0, 20);
      const place = PLACES.find(([, opens, closes]) => opens.test(before) && (closes?.test(behind) ?? true));
      if (place) add((literal[1] ?? literal[0]).trim(), place[0], path);
    }
    for (const [, name] of text.matchAll(READS_TABLE)) {
      const [values = ''] = new RegExp(`const ${name}\\b[^=]*= [[{][^;]*;`).exec(text) ?? [];
      for (const [, word = ''] of values.matchAll(LITERAL)) add(word, 'badge', path);
    }
  }
  return found;
}

function readSources(): Source[] {
  return ['public', 'packages/shared']
    .flatMap((folder) =>
      readdirSync(folder, { recursive: true, encoding: 'utf8' }).map(
        (name) => `${folder}/${name.replaceAll('\\', '/')}`,
      ),
    )
    .filter((path) => path.endsWith('.ts') && !/\/(?:uk|scripts)\//.test(path))
    .map((path) => ({ path, text: readFileSync(path, 'utf8') }));
}
