import { DEFAULT_CHART } from '../../packages/accounting-core/chart.ts';
import { ENTRY_NOTES } from '../shared/entry-notes.ts';
import { monthIn } from './messages.ts';
import { isReadFromRight, say } from './phrases.ts';

const SLOT = /\{([a-z]+)\}/;

/** Each note with the pattern by which it is recognised in a stored text. */
const NOTES = ENTRY_NOTES.map((note) => {
  const parts = note.split(SLOT);
  const names = parts.filter((_, at) => at % 2 === 1);
  const words = parts.filter((_, at) => at % 2 === 0);
  return { note, names, pattern: new RegExp(`^${words.join('(.+?)')}$`, 's') };
});

/** The note of a journal entry, in the person's language unless somebody wrote it by hand. */
export function sayNote(stored: unknown): string {
  const text = String(stored ?? '');
  const language = globalThis.ZarlenI18n?.language() ?? 'en';
  if (language === 'en') return text;
  for (const { note, names, pattern } of NOTES) {
    const found = pattern.exec(text);
    if (!found) continue;
    const values = names.map((name, at) => [name, dated(found[at + 1] ?? '', language)]);
    const said = say(values.length > 0 ? [note, Object.fromEntries(values)] : note);
    // A name in Latin letters at its beginning must not turn the sentence round.
    return isReadFromRight() ? `\u200f${said}` : said;
  }
  return called(text);
}

const STANDARD_ACCOUNTS: ReadonlySet<string> = new Set(DEFAULT_CHART.map(({ name }) => name));

/** What was paid without a word about it is called by its account. */
const called = (name: string) => (STANDARD_ACCOUNTS.has(name) ? say(name) : name);

const MONTHS = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec'];

/** A value in the person's language: "5 Dec 2026" as a day that the message writes, a month, or an account that every book has. */
function dated(value: string, language: string): string {
  const [, day, name = '', year] = /^(?:(\d{1,2}) )?([A-Z][a-z]{2,8}) (\d{4})$/.exec(value) ?? [];
  const at = MONTHS.indexOf(name.slice(0, 3));
  if (at < 0) return called(value);
  const month = `${year}-${String(at + 1).padStart(2, '0')}`;
  return day ? `${month}-${day.padStart(2, '0')}` : monthIn(language, month);
}
