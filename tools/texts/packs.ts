import { signInScreen } from '../../public/services/shell-assets/sign-in.ts';
import { type Area, BUILT_IN, CODES, type Code, escaped, isSameThere } from './table.ts';

/** Arabic has no words built in: its pack brings them all. */
const BUILT_IN_CODES = ['ur', 'sd', 'pa', 'ps'] as const satisfies readonly Code[];

/** Read often, but not first: a pack brings them in a second call. */
const LATER = ['banking', 'dashboard', 'integrations'];

const NAMES: Readonly<Record<Code, string>> = {
  ur: 'Urdu, as shopkeepers in Pakistan speak it',
  ar: 'Arabic, as accountants write it',
  pa: 'Punjabi in Shahmukhi letters, as shopkeepers speak it',
  ps: 'Pashto, as shopkeepers speak it',
  sd: 'Sindhi, as shopkeepers speak it',
};

/** Among Arabic letters a sign goes to the other side of its figure: 15% would read %15, and -3 would read 3-. */
const SIGNED = /(?<![\w}\u200e])(?:[-+](?:\d[\d.,]*|\{\w+\})%?|(?:\d[\d.,]*|\{\w+\})[%+])/g;
const readable = (text: string) =>
  // What stands first turns the whole text.
  text.replace(
    SIGNED,
    (figure, at: number) => `${at === 0 ? '\u200f' : ''}\u200e${figure}${figure.endsWith('+') ? '\u200e' : ''}`,
  );

/** The built-in words as pages get them: each English text with a translation for each of these languages. */
export function builtInTexts(table: readonly Area[]) {
  const rows = table
    .filter(({ name }) => name === BUILT_IN)
    .flatMap((area) => area.rows.filter((row) => !isSameThere(row)));
  return {
    codes: BUILT_IN_CODES,
    rows: rows.map(({ english, texts }) => [english, ...BUILT_IN_CODES.map((code) => readable(texts[code] ?? ''))]),
  };
}

/** What the sign-in and the first step of the sign-up say, by language: people read them before anything has loaded. */
export function firstTexts(table: readonly Area[]) {
  const [screen = ''] = signInScreen('').split('id="up2"');
  const written = screen.matchAll(/>([^<>]+)<|placeholder="([^"]+)"/g);
  // The last one is what the button says once it is tapped.
  const shown = new Set([...Array.from(written, ([, a, b]) => (a ?? b ?? '').trim()), 'Signing in…']);
  const textsOf = (code: Code) => Object.entries(entriesOf(code, table)).filter(([english]) => shown.has(english));
  return Object.fromEntries(CODES.map((code) => [code, Object.fromEntries(textsOf(code))]));
}

/** The dictionary of a language, as pages load it once somebody chooses that. */
export type LanguagePack = readonly [path: string, script: string];

export const packsOf = (table: readonly Area[]): LanguagePack[] =>
  CODES.map((code) => [`services/i18n/${code}.js`, packOf(code, table)]);

export function packOf(code: Code, table: readonly Area[]): string {
  const own = table.filter(({ name }) => name !== BUILT_IN || !BUILT_IN_CODES.some((builtIn) => builtIn === code));
  const call = (page: string, areas: readonly Area[]) =>
    `${page}.ZarlenI18n?.addTerms('${code}', ${literal(entriesOf(code, areas))});`;
  return `/*
 * ${NAMES[code]}. Each key is a whole English text of the screens, to the letter; what is not here shows in English.
 * The wording is machine-assisted and waits for the review of a native speaker.
 */
(function (page) {
  'use strict';
  ${call(
    'page',
    own.filter(({ name }) => !LATER.includes(name)),
  )}
})(window);
${call(
  'window',
  own.filter(({ name }) => LATER.includes(name)),
)}
`;
}

export const entriesOf = (code: Code, areas: readonly Area[]): Record<string, string> =>
  Object.fromEntries(
    areas.flatMap(({ rows }) =>
      rows.flatMap(({ english, texts }) => (texts[code] ? [[english, readable(texts[code])]] : [])),
    ),
  );

const literal = (entries: object) => JSON.stringify(entries).replace(/[\u200e\u200f]/g, escaped);
