import type { SyncMarks } from './shell-records.ts';

/** What a look through a list of documents found. */
interface Look {
  readonly first: SyncMarks | undefined;
  readonly last: SyncMarks | undefined;
  /** Those that the server didn't have, in the order of the list. */
  readonly unsent: readonly SyncMarks[];
}

const looks = new WeakMap<object, Look>();

/** Shorter lists are looked through each time. */
const LONG = 2_000;
/** How many documents a slow phone looks at before a tap has waited too long. */
const AT_ONCE = 8_000;

/**
 * The documents that the server doesn't have yet. What it has is never edited and never waits again, and what is new stands at either
 * end of its list: so after the first look only the new ones are looked at, and those that waited. What waits is counted after each
 * sale, and in a shop of many years a phone would stand still for it.
 */
export function unsentDocuments<Document extends SyncMarks>(list: readonly Document[] = []): readonly Document[] {
  if (list.length < LONG) return waitingIn(list, 0, list.length);
  const before = looks.get(list);
  const unsent = (before && lookAtNew(list, before)) ?? waitingIn(list, 0, list.length);
  note(list, list, unsent);
  return unsent;
}

/** Does the first look at a long list ahead, step by step. */
export function* lookAhead(list: readonly SyncMarks[]): Generator<void> {
  const seen = list.slice();
  const unsent: SyncMarks[] = [];
  for (let at = 0; at < seen.length; at += AT_ONCE) {
    unsent.push(...waitingIn(seen, at, at + AT_ONCE));
    yield;
  }
  note(list, seen, unsent);
}

/** `copy` has the documents of a list that was looked through, perhaps with new ones at its ends. */
export function takeOverLook(copy: object, list: object): void {
  const look = looks.get(list);
  if (look && !looks.has(copy)) looks.set(copy, look);
}

const note = (list: object, seen: readonly SyncMarks[], unsent: readonly SyncMarks[]) =>
  void looks.set(list, { first: seen[0], last: seen.at(-1), unsent });

/** Undefined where the first or the last document of the earlier look has gone. */
function lookAtNew<Document extends SyncMarks>(list: readonly Document[], look: Look): Document[] | undefined {
  const from = list.indexOf(look.first as Document);
  const to = list.lastIndexOf(look.last as Document);
  if (from < 0 || to < from) return undefined;
  const unsent = waitingIn(list, 0, from);
  let place = from - 1;
  for (const document of look.unsent as readonly Document[]) {
    const at = document.sy ? -1 : list.indexOf(document, place + 1);
    if (at < 0) continue;
    place = at;
    unsent.push(document);
  }
  unsent.push(...waitingIn(list, to + 1, list.length));
  return unsent;
}

/** With a function for each document it would take ten times as long. */
function waitingIn<Document extends SyncMarks>(list: readonly Document[], from: number, to: number): Document[] {
  const found: Document[] = [];
  for (let at = from; at < to; at += 1) {
    const document = list[at];
    if (document && !document.sy) found.push(document);
  }
  return found;
}
