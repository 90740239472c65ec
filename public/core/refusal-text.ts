import { isRecord } from '../../packages/shared/record.ts';
import type { Reason } from '../shared/fill-message.ts';
import { groupThousands } from '../shared/group-thousands.ts';
import { monthIn } from './messages.ts';
import { say } from './phrases.ts';

/**
 * Why the server refused, in the person's language. Beside the whole English sentence it sends the message with its values
 * apart, because only the message has a translation.
 */
export function refusalText(answer: unknown): string | undefined {
  const { error, phrase } = isRecord(answer) ? answer : {};
  if (typeof error !== 'string' || !error) return undefined;
  return told(phrase) ?? error;
}

/** A reason of this device in the person's language. */
export function reasonText(reason: Reason): string {
  const wording = typeof reason === 'string' ? [reason] : reason;
  // An old record may lack its name.
  return told(wording) ?? wording[0] ?? '';
}

/** Undefined when these are no words with their values. */
function told(wording: unknown): string | undefined {
  const [message, values = {}] = Array.isArray(wording) ? wording : [];
  if (typeof message !== 'string' || !isRecord(values)) return undefined;
  const written = Object.entries(values).map(([name, value]) => [name, writtenAs(name, value)] as const);
  if (written.some(([, value]) => value === undefined)) return undefined;
  return written.length > 0 ? say([message, Object.fromEntries(written) as Record<string, string>]) : word(message);
}

function writtenAs(name: string, value: unknown): string | number | undefined {
  if (Number.isSafeInteger(value)) return Number(value);
  if (typeof value !== 'string') return told(value);
  if (name === 'month') return monthIn(globalThis.ZarlenI18n?.language() ?? 'en', value);
  return value.replace(AMOUNT, (_, currency, amount) => currency + groupThousands(amount));
}

/** As the server writes it, with or without its currency. */
const AMOUNT = /^((?:[A-Z]{3} )?)(-?\d+\.\d{2,3})$/;

/** Translates a word of a sentence, if need be by the same word with a capital, as it stands alone on a screen. */
function word(text: string): string {
  const known = say(text);
  if (known !== text) return known;
  const alone = text.charAt(0).toUpperCase() + text.slice(1);
  const said = say(alone);
  return said === alone ? text : said;
}
