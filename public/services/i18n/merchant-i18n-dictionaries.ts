import type { Platform } from '../../platform/platform.ts';
import { type LanguageCode, languages } from '../../shared/languages.ts';

/** Whole English texts as screens show them, each with its translation. */
export type Entries = Readonly<Record<string, string>>;

/** What each language knows. English knows nothing: its texts are the keys. */
export interface Dictionaries {
  /** Empty for a language that we don't speak. */
  of(code: string): ReadonlyMap<string, string>;
  /** Takes entries of a pack. They replace those that stand under the same texts. */
  add(code: string, entries: Entries): void;
  isPackLoaded(code: string): boolean;
  /** Fetches the language's pack. True once it is there; never fails. */
  load(code: string): Promise<boolean>;
}

/**
 * The commonest words. They come with the page, so that its first picture is never wholly English. The build takes them from
 * `texts/built-in.txt`.
 */
declare const BUILT_IN_TEXTS: string | undefined;
interface BuiltInTexts {
  readonly codes: readonly LanguageCode[];
  /** An English text, then its translation for each of these languages. */
  readonly rows: readonly (readonly string[])[];
}

const LONGEST_LOAD_MS = 15_000;

interface Dictionary {
  readonly code: LanguageCode;
  readonly terms: Map<string, string>;
  packLoaded: boolean;
  /** The pack on its way, shared by all who ask for it. */
  download: Promise<boolean> | null;
}

/** A text as it is looked up: one blank between words, none at the edges. */
export const normal = (text: string) => text.replace(/\s+/g, ' ').trim();

/** `changed` is called when a language has got new entries. */
export function createDictionaries(
  { timers }: Pick<Platform, 'timers'>,
  changed: (code: LanguageCode) => void,
): Dictionaries {
  const dictionaries = new Map<string, Dictionary>();

  /** Made when somebody first speaks the language: few ever speak two. */
  function dictionaryOf(wanted: string): Dictionary | undefined {
    const known = dictionaries.get(wanted);
    const code = languages.find((language) => language.code === wanted)?.code;
    if (known || !code) return known;
    const first = Object.entries(globalThis.ZarlenEarlyShell?.wordsOf(code) ?? {});
    const made = { code, terms: new Map([...first, ...builtInOf(code)]), packLoaded: code === 'en', download: null };
    dictionaries.set(code, made);
    return made;
  }

  function loadPack(dictionary: Dictionary): Promise<boolean> {
    if (dictionary.packLoaded) return Promise.resolve(true);
    dictionary.download ??= runPack(dictionary.code).then((arrived) => {
      dictionary.download = null;
      dictionary.packLoaded = arrived;
      return arrived;
    });
    return dictionary.download;
  }

  /** A pack is a script that calls `addTerms`. It has done so when it reports that it is loaded. */
  function runPack(code: LanguageCode): Promise<boolean> {
    return new Promise((resolve) => {
      const script = document.createElement('script');
      const stopWaiting = timers.after(LONGEST_LOAD_MS, () => end(false));
      function end(arrived: boolean) {
        stopWaiting();
        if (!arrived) script.remove();
        resolve(arrived);
      }
      script.addEventListener('load', () => end(true));
      script.addEventListener('error', () => end(false));
      const path = `/services/i18n/${code}.js`;
      script.src = globalThis.__zarlenUiUrl?.(path) ?? path;
      document.head.append(script);
    });
  }

  return {
    of: (code) => dictionaryOf(code)?.terms ?? new Map(),
    isPackLoaded: (code) => dictionaryOf(code)?.packLoaded ?? false,

    add(code, entries) {
      const dictionary = dictionaryOf(code);
      if (!dictionary || code === 'en') return;
      const { terms } = dictionary;
      if (!dictionary.download) dictionary.packLoaded = true;
      for (const [key, text] of Object.entries(entries)) {
        const word = normal(key);
        if (!word || typeof text !== 'string' || !text) continue;
        terms.set(word, text);
        // A piece of a longer message is asked for with the blanks at its edges.
        if (word !== key && word === key.trim()) terms.set(key, text);
      }
      changed(dictionary.code);
    },

    async load(code) {
      const dictionary = dictionaryOf(code);
      return dictionary ? loadPack(dictionary) : false;
    },
  };
}

function builtInOf(code: LanguageCode): (readonly [english: string, text: string])[] {
  if (code === 'en' || typeof BUILT_IN_TEXTS === 'undefined') return [];
  const { codes, rows }: BuiltInTexts = JSON.parse(BUILT_IN_TEXTS);
  const column = codes.indexOf(code);
  return rows.flatMap(([english = '', ...texts]) => {
    const text = texts[column];
    return text ? [[english, text] as const] : [];
  });
}
