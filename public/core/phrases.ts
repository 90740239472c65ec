import { fillMessage, formsOf, type Phrase, translationOf } from '../shared/fill-message.ts';
import { languages } from '../shared/languages.ts';
import { element } from './element.ts';
import { html, safeHtml, type TrustedMarkup } from './markup.ts';
import { dayIn, valuesIn } from './messages.ts';

export type { Phrase } from '../shared/fill-message.ts';

/** The phrase in the person's language, as plain text. */
export function say(phrase: Phrase): string {
  const language = globalThis.ZarlenI18n;
  // A server's sentence may have braces of its own.
  if (typeof phrase === 'string') return language?.translate(phrase) ?? phrase;
  const [message, values] = phrase;
  return language?.formatMessage(message, values) ?? fillMessage(message, message, values);
}

const DAYS = /\b\d{4}-\d\d-\d\d\b/g;
const SLOT = /\{([a-z_]+)\}/g;
/** A phrase with fewer letters of its own would fit any sentence. */
const FEWEST_LETTERS = 12;

/** Translates a sentence that was stored with its values filled in, such as a refusal. The words around them identify it. */
export function sayFilled(sentence: string): string {
  const language = globalThis.ZarlenI18n;
  const whole = say(sentence);
  if (!language || language.language() === 'en') return whole.replace(DAYS, (day) => dayIn('en', day));
  if (whole !== sentence) return whole;
  const forms = [...language.termsFor(language.language()).keys()]
    .filter((message) => sentence.startsWith(message.split('{', 1).join('')))
    .flatMap((message) => [...formsOf(message)].map((form) => [message, form] as const));
  const fitting = forms.flatMap(([message, form]) => {
    const [head = '', ...rest] = form.split(SLOT);
    const own = [head, ...rest.filter((_, at) => at % 2 === 1)];
    const letters = own.join('').length;
    if (rest.length === 0 || letters < FEWEST_LETTERS) return [];
    const pattern = own.map((text) => text.replace(/[$()*+.?[\\\]^{|}]/g, '\\$&')).join('(.+?)');
    const values = new RegExp(`^${pattern}$`, 's').exec(sentence)?.slice(1);
    const names = rest.filter((_, at) => at % 2 === 0);
    return values
      ? { message, letters, values: Object.fromEntries(names.map((name, at) => [name, values[at] ?? ''])) }
      : [];
  });
  const [best] = fitting.sort((one, other) => other.letters - one.letters);
  return best ? say([best.message, best.values]) : sentence;
}

/** True where the person's language is read from the right. */
export function isReadFromRight(): boolean {
  const code = globalThis.ZarlenI18n?.language();
  return languages.some((language) => language.code === code && language.dir === 'rtl');
}

/** Says phrases in one language: that of the person on the screen, or that of somebody else on a paper. */
export interface Speech {
  say(phrase: Phrase): string;
  readonly isFromRight: boolean;
}

/** Says what the language's pack knows; the rest stays in English. `ZarlenI18n.loadPack` fetches the pack. */
export function speechIn(code: string): Speech {
  const terms = globalThis.ZarlenI18n?.termsFor(code);
  const find = (text: string) => terms?.get(text);
  return {
    say(phrase) {
      if (typeof phrase === 'string') return find(phrase) ?? phrase;
      const [message, values] = phrase;
      return fillMessage(message, translationOf(message, values, find), valuesIn(code, values));
    },
    isFromRight: languages.some((language) => language.code === code && language.dir === 'rtl'),
  };
}

/** Writes phrases one after the other. They follow the person when the language is switched. */
export function tell(host: Element | null, ...phrases: readonly Phrase[]): void {
  if (phrases.length === 1 && tellOtherValues(host, phrases[0])) return;
  host?.replaceChildren(...phrases.flatMap((phrase, at) => (at === 0 ? [marked(phrase)] : [' ', marked(phrase)])));
}

/** The phrase for markup that is built with `html`. It follows the person too. */
export function inMarkup(phrase: Phrase): TrustedMarkup {
  return safeHtml(html`<span ${marksOf(phrase)}>${say(phrase)}</span>`);
}

/** The marks by which an element's text follows the person, for one that holds the phrase alone. */
export function marksOf(phrase: Phrase): TrustedMarkup {
  if (typeof phrase === 'string') return safeHtml(html`data-i18n="${phrase}"`);
  const [message, values] = phrase;
  return safeHtml(html`data-i18n-template="${message}" data-i18n-values="${JSON.stringify(values)}"`);
}

/** A text of the business's own for such markup: it is never translated. What is markup already stays as it is. */
export const ownText = (text: string | TrustedMarkup): TrustedMarkup =>
  typeof text === 'string' ? safeHtml(html`<bdi data-no-i18n>${text}</bdi>`) : text;

/** What a screen reader reads out as it changes. */
const READ_OUT = '[aria-live], [role="status"], [role="alert"], output';

/**
 * The browser styles and lays out much less for another text than for another element. What is read out stands there anew: of
 * another text a screen reader may tell only the digits that differ, and nothing of the same one.
 */
function tellOtherValues(host: Element | null, phrase: Phrase | undefined): boolean {
  const old = host?.childNodes.length === 1 ? host.firstElementChild : null;
  const text = old?.childNodes.length === 1 ? old.firstChild : null;
  if (!old || !(text instanceof Text) || !Array.isArray(phrase)) return false;
  if (old.getAttribute('data-i18n-template') !== phrase[0] || old.attributes.length !== 2) return false;
  if (old.closest(READ_OUT)) return false;
  const told = say(phrase);
  old.setAttribute('data-i18n-values', JSON.stringify(phrase[1]));
  text.data = told;
  return true;
}

function marked(phrase: Phrase): HTMLElement {
  if (typeof phrase === 'string') return element('span', { 'data-i18n': phrase }, say(phrase));
  const [message, values] = phrase;
  const marks = { 'data-i18n-template': message, 'data-i18n-values': JSON.stringify(values) };
  return element('span', marks, say(phrase));
}
