import { withoutOverrides } from './reading-order.ts';

/** What fills the slots of a message, by the slot's name. Amounts come as text. */
export type MessageValues = Readonly<Record<string, string | number>>;

/** A sentence, or one with values in its slots: `['{count} records', { count }]`. */
export type Phrase = string | readonly [message: string, values: MessageValues];

/** Words of ours within a sentence, such as how a document stands. They have a translation, unlike names and amounts. */
export type Wording = readonly [message: string, values?: MessageValues];

/** A phrase that also takes words of ours as values: `['{number} is {status}.', { number, status: ['paid'] }]`. */
export type Reason = string | readonly [message: string, values: Readonly<Record<string, string | number | Wording>>];

export function inEnglish(reason: Reason | Wording): string {
  if (typeof reason === 'string') return reason;
  const [message, values = {}] = reason;
  const told = Object.entries(values).map(([name, value]) => [
    name,
    typeof value === 'object' ? inEnglish(value) : value,
  ]);
  return fillMessage(message, message, Object.fromEntries(told));
}

/**
 * One English word may need several in another language. What it means stands in brackets in `texts/`, such as `To [where]`,
 * and beside the word in the sources: `['To', { meaning: 'where' }]`. People who read English see the word alone.
 */
export const meant = (text: string, meaning: unknown): string => `${text} [${meaning}]`;

/** What a language has for a message with these values, or the English. */
export function translationOf(
  message: string,
  values: MessageValues | undefined,
  find: (key: string) => string | undefined,
): string {
  const special = values?.meaning === undefined ? undefined : find(meant(message, values.meaning));
  return special ?? find(message) ?? message;
}

const SLOT = /\{([a-z_]+)\}/g;

/** Fills a translated message. Fails rather than drop a value: a receipt without its amount is worse than none. */
export function fillMessage(english: string, translation: string, values: MessageValues | undefined): string {
  if (slotsOf(english) !== slotsOf(translation)) throw new Error('Translated message placeholders differ');
  const message = english === translation ? forOne(english, values) : translation;
  return message.replace(SLOT, (_slot, name: string) => {
    const value = values && Object.hasOwn(values, name) ? values[name] : undefined;
    if (typeof value !== 'string' && !Number.isSafeInteger(value)) throw new Error('Message value is unavailable');
    return withoutOverrides(String(value));
  });
}

const THINGS =
  'accounts|characters|changes|codes|customers|days|decimals|devices|documents|drafts|employees|entries|expenses|invoices|items|journals|lines|lots|minutes|months|occurrences|operations|orders|parties|payments|payroll runs|products|purchases|records|rows|stores|suppliers|units';
const COUNTED = new RegExp(
  `(\\{([a-z_]+)\\} (?:(?!ha[sd]|have|with|are|to)[a-z-]+ ){0,3}?)(${THINGS}|[a-z]+\\(s\\))(?: (were|are|have|need|require|look|wait|stay))?(?![a-z]| that)`,
  'g',
);
const VERBS: Readonly<Record<string, string>> = { were: 'was', are: 'is', have: 'has' };

/** Messages are written for several things: "{count} items need review". One of them "needs review". */
function forOne(message: string, values: MessageValues = {}): string {
  return message.replace(COUNTED, (_whole, before: string, name: string, things: string, verb?: string) => {
    const thing = things.replace(/\(s\)$/, 's');
    if (String(values[name]) !== '1') return before + thing + (verb ? ` ${verb}` : '');
    return before + thing.replace(/ies$/, 'y').replace(/s$/, '') + (verb ? ` ${VERBS[verb] ?? `${verb}s`}` : '');
  });
}

/** How a message may stand there once its slots are filled. */
export function formsOf(message: string): ReadonlySet<string> {
  const ones = Object.fromEntries([...message.matchAll(SLOT)].map(([, name = '']) => [name, '1']));
  return new Set([message, forOne(message), forOne(message, ones)]);
}

const slotsOf = (message: string) => (message.match(SLOT) ?? []).sort().join();
