import { CodedError } from '../../../packages/shared/coded-error.ts';
import { nextTurn } from '../../platform/next-turn.ts';
import type { Platform } from '../../platform/platform.ts';
import type { StoredRecords } from '../../shared/book-lock.ts';
import type { FoundCopy, VaultBackend, VaultSource } from '../../shared/vault.ts';
import {
  BEHIND_TILL,
  decoded,
  isHead,
  joinParts,
  type LaterPart,
  makeLaterPart,
  makePart,
  makeReadPart,
  mayWait,
  type Part,
  rowReader,
} from './book-parts.ts';
import type { Backend, BrowserPlace, LazyBackend, VaultRecord } from './vault-backends.ts';
import { partKey } from './vault-entry.ts';

interface Copy {
  readonly name: VaultSource;
  readonly record: VaultRecord;
}

/** All copies under a key, beside the one that only the page has. */
export async function findCopies(backends: readonly (Backend | LazyBackend)[], key: string, inPage?: VaultRecord) {
  const unanswered: VaultBackend[] = [];
  const asked = await Promise.all(
    backends.map(async ({ name, get }) => ({ name, record: await get(key).catch(() => void unanswered.push(name)) })),
  );
  const found = asked.flatMap(({ name, record }): Copy[] => (record ? [{ name, record }] : []));
  if (inPage) found.push({ name: 'session', record: inPage });
  const newest = found.reduce<Copy | undefined>(
    (best, copy) => (best && best.record.saved_at >= copy.record.saved_at ? best : copy),
    undefined,
  );
  return {
    newest,
    unanswered,
    missing: asked.filter(({ record }) => !record).map(({ name }) => name),
    stale: found.filter(({ record }) => record.saved_at < (newest?.record.saved_at ?? '')).map(({ name }) => name),
  };
}

/** What a record holds; of a sealed one, with the key of the open book. */
export const contentOf = async (place: string, record: VaultRecord | undefined): Promise<unknown> =>
  record && 'sealed' in record ? globalThis.ZarlenBookLock?.open(place, record.sealed) : record?.payload;

/** The rows of each part, or their JSON. Those of a sealed book are opened beside the page, as far as there are workers for it. */
export function readParts(
  { stored, getParts }: Backend,
  key: string,
  names: readonly string[],
  isSealed: boolean,
): Promise<unknown>[] {
  const lock = globalThis.ZarlenBookLock;
  const inPage = (some: readonly string[]) =>
    getParts(key, some).map(async (part, at) => contentOf(partKey(key, some[at] ?? ''), await part));
  if (!stored || !isSealed || !lock || !globalThis.Worker) return inPage(names);
  try {
    const opened = lock.openRecords(recordsAt(stored, key, names));
    return opened.map((json, at) => json.catch(() => inPage([names[at] ?? ''])[0]));
  } catch {
    // Some pages may start no workers.
    return inPage(names);
  }
}

export const recordsAt = ({ database, store }: BrowserPlace, key: string, names: readonly string[]): StoredRecords => ({
  database,
  store,
  records: names.map((name) => ({ at: [key, name], place: partKey(key, name) })),
});

const LONGEST_TURN_MS = 10;

/** Puts a book together that lies in parts, whose rows come as they are or as JSON. The page answers in between. */
export async function joinCopy(
  { clock }: Pick<Platform, 'clock'>,
  head: unknown,
  rowsOf: (names: readonly string[]) => Promise<unknown>[],
): Promise<Pick<FoundCopy, 'payload' | 'readSoon' | 'readOn'> & { readonly parts?: readonly Part[] }> {
  if (!isHead(head)) return { payload: head };
  const named = Object.entries(head.parts).flatMap(([list, names]) => names.map((name) => ({ list, name })));
  const reading = rowsOf(named.map(({ name }) => name));
  // One that fails is told when its turn has come.
  for (const one of reading) one.catch(() => {});
  const readRows = rowReader();
  const parts: Part[] = [];
  const later: LaterPart[] = [];
  let began = clock.elapsed();
  for (const [at, { list, name }] of named.entries()) {
    const given = await reading[at];
    const isJson = given instanceof Uint8Array;
    if (isJson && mayWait(head, list)) {
      const part = makeLaterPart(list, given, name, readRows);
      parts.push(part);
      later.push(part);
      continue;
    }
    const rows = isJson ? readRows(decoded(given), list) : given;
    if (!Array.isArray(rows)) throw new CodedError('BOOK_NOT_READ', 'A part of the saved books is missing');
    parts.push(isJson ? makeReadPart(list, rows, given, name) : makePart(list, rows, name));
    if (clock.elapsed() - began < LONGEST_TURN_MS) continue;
    await nextTurn();
    began = clock.elapsed();
  }
  const soon = later.filter(({ list }) => BEHIND_TILL.has(list));
  const others = later.filter(({ list }) => !BEHIND_TILL.has(list));
  return {
    parts,
    payload: joinParts(head, parts),
    ...(soon.length > 0 && { readSoon: readingOn(soon) }),
    ...(others.length > 0 && { readOn: readingOn(others) }),
  };
}

function readingOn(parts: LaterPart[]): () => boolean {
  return () => {
    if (!parts[0]?.readSome()) parts.shift();
    return parts.length > 0;
  };
}
