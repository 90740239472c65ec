/**
 * The key by which other software reads a business: the prefix, the key's id, a point and 64 hexadecimal digits. The server
 * makes it, the page knows its form. The prefix tells what it is if a key turns up in a file.
 */
const PREFIX = 'zarlen_key_';

export const serviceKey = (id: string, digits: string): string => `${PREFIX}${id}.${digits}`;

export const isServiceKey = (text: unknown, id: string): text is string =>
  typeof text === 'string' &&
  text.startsWith(`${PREFIX}${id}.`) &&
  /^[0-9a-f]{64}$/.test(text.slice(PREFIX.length + id.length + 1));

/** No key lives longer. */
export const KEY_DAYS = 90;
/** A sentence that tells people so: its type holds it to the number. */
export type ToldKeyDays = `${string}within ${typeof KEY_DAYS} days.${string}`;
