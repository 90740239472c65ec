import { CodedError } from '../../../packages/shared/coded-error.ts';
import { bytesInAscii } from '../../../packages/shared/in-ascii.ts';
import { nextTurn } from '../../platform/next-turn.ts';
import { toBase64 } from '../../shared/base64.ts';
import type { Bytes, HeldKey, SealedTexts } from '../../shared/book-lock.ts';
import { copiesOf, joinParts, type Part } from './book-parts.ts';
import type { BrowserPlace, RecordParts, VaultRecord } from './vault-backends.ts';

/** A record on its way to the disk. */
export interface Entry {
  readonly record: VaultRecord;
  /** Names the content of a sealed one, whose bytes differ each time. */
  readonly digest?: string;
  readonly inParts?: {
    /** A place is only sent those that it doesn't have. */
    readonly parts: readonly Part[];
    recordOf(part: Part): Promise<VaultRecord>;
    /** See `RecordParts`. */
    storeBeside?(place: BrowserPlace, parts: readonly Part[]): Promise<void>;
    /** The same book in one piece. */
    whole(): Promise<VaultRecord>;
  };
}

/** Takes the key before anything is waited for: later it may be that of another business. */
export async function entryOf(
  key: string,
  saved_at: string,
  payload: unknown,
  parts?: readonly Part[],
): Promise<Entry> {
  const lock = globalThis.ZarlenBookLock;
  if (lock?.locked()) throw new CodedError('BOOK_LOCKED', 'The books are locked on this device');
  const held = lock?.holdKey();

  /** Waits for nothing while it has more than the bytes: rows and text would lie in memory until they are sealed. */
  function seal(place: string, value: unknown, text?: string): Promise<Pick<Entry, 'record' | 'digest'>> {
    if (!held) return Promise.resolve({ record: { v: 1, saved_at, payload: structuredClone(value) } });
    return sealJson(held, place, text === undefined ? jsonOf(value) : new TextEncoder().encode(text));
  }

  async function sealJson(own: HeldKey, place: string, json: Bytes): Promise<Pick<Entry, 'record' | 'digest'>> {
    // A part is known by its name.
    const [sealed, digest] = await Promise.all([own.sealJson(place, json), place === key ? digestOf(json) : '']);
    return { record: { v: 2, saved_at, sealed }, digest };
  }

  if (!parts) return seal(key, payload);
  const head = JSON.stringify(payload);
  const recordOf = (part: Part) => seal(partKey(key, part.name), copiesOf(part)).then(({ record }) => record);
  const whole = async () => (await seal(key, joinParts(JSON.parse(head), parts.map(asTaken)))).record;

  async function storeBeside(own: HeldKey, place: BrowserPlace, some: readonly Part[]): Promise<void> {
    const records: SealedTexts['records'][number][] = [];
    for (const part of some) {
      if (records.length > 0) await nextTurn();
      records.push({ at: [key, part.name], place: partKey(key, part.name), json: jsonOf(copiesOf(part)) });
    }
    await own.storeTexts({ ...place, saved_at, records });
  }

  const inParts: Entry['inParts'] = {
    parts,
    recordOf,
    whole,
    ...(held && globalThis.Worker && { storeBeside: (place, some) => storeBeside(held, place, some) }),
  };
  return { ...(await seal(key, payload, head)), inParts };
}

/** What has to be written of a book in parts, where these are there already. */
export function recordsOf({ inParts }: Entry, known: ReadonlySet<string> = new Set()): RecordParts {
  const { parts = [], recordOf, storeBeside } = inParts ?? {};
  const names = parts.map(({ name }) => name);
  const partsOf = (some: readonly string[]) => parts.filter(({ name }) => some.includes(name));
  return {
    names,
    added: new Set(names.filter((name) => !known.has(name))),
    async make(some) {
      const made: [string, VaultRecord][] = [];
      const wanted = partsOf(some);
      // A sale changes the goods and the invoices. More at once would hold up the page.
      for (let at = 0; recordOf && at < wanted.length; at += 2) {
        if (at > 0) await nextTurn();
        const two = wanted.slice(at, at + 2);
        made.push(
          ...(await Promise.all(two.map(async (part) => [part.name, await recordOf(part)] as [string, VaultRecord]))),
        );
      }
      return made;
    },
    ...(storeBeside && { storeBeside: (place, some) => storeBeside(place, partsOf(some)) }),
  };
}

/** Under which a part is sealed: a part of another book doesn't open in its place. */
export const partKey = (key: string, name: string) => `${key}.part.${name}`;

/** As it stood when the save was asked for. */
const asTaken = (part: Part): Part => ({ ...part, rows: copiesOf(part) });

/** In ASCII, as it is read fastest: who opens the book waits for all of it. */
const jsonOf = (value: unknown): Bytes => bytesInAscii(new TextEncoder().encode(JSON.stringify(value)));

const digestOf = async (bytes: Bytes) => toBase64(new Uint8Array(await crypto.subtle.digest('SHA-256', bytes)));
