import { withoutOverrides } from './reading-order.ts';

/** What fills the slots of a message, by the slot's name. Amounts come as text. */
export type MessageValues = Readonly<Record<string, string | number>>;

/** A sentence, or one with values in its slots: `['{count} records', { count }]`. */
export type Phrase = string | readonly [message: string, values: MessageValues];

const SLOT = /\{([a-z_]+)\}/g;

/** Fills a translated message. Fails rather than drop a value: a receipt without its amount is worse than none. */
export function fillMessage(english: string, translation: string, values: MessageValues | undefined): string {
  if (slotsOf(english) !== slotsOf(translation)) throw new Error('Translated message placeholders differ');
  return translation.replace(SLOT, (_slot, name: string) => {
    const value = values && Object.hasOwn(values, name) ? values[name] : undefined;
    if (typeof value !== 'string' && !Number.isSafeInteger(value)) throw new Error('Message value is unavailable');
    return withoutOverrides(String(value));
  });
}

const slotsOf = (message: string) => (message.match(SLOT) ?? []).sort().join();
