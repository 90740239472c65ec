import { isRecord } from '../../packages/shared/record.ts';
import type { PageTargets } from '../shared/events.ts';
import { onRelease } from '../shared/release-events.ts';
import { clearStickyDocumentId } from './document-identity.ts';

/** What a form holds of its submission. It outlives the form, so the next one of its kind finds it. */
export interface ReviewRecord<Intent = unknown> {
  /** Names for whom the request is held; null once they have gone. */
  identity: readonly unknown[] | null;
  /** The confirmed request whose outcome isn't known yet. */
  intent: Intent | null;
  /** A form of this kind is sending. */
  busy: boolean;
  /** Redraws the form that shows the record now. */
  refresh: (() => void) | null;
  /** The form, shown or left for another screen, has something in it that nobody has sent. */
  hasDraft?: () => boolean;
  /** The next visit would find the draft as it is. */
  isKept?: () => boolean;
}

const records = new WeakMap<EventTarget, Map<string, ReviewRecord>>();

/**
 * The one record of a kind on this page, the same for everybody who asks with the same identity. Another screen and a
 * locked book leave it; the end of the session, another business and leaving the page empty it.
 */
export function liveSaleReview<Intent>(
  page: PageTargets,
  kind: string,
  identity: readonly unknown[],
): ReviewRecord<Intent> {
  const kinds = recordsOf(page);
  const known = kinds.get(kind);
  // Whoever uses a kind decides what it holds.
  if (known?.identity && isSame(known.identity, identity)) return known as ReviewRecord<Intent>;
  const fresh: ReviewRecord<Intent> = { identity, intent: null, busy: false, refresh: null };
  kinds.set(kind, fresh as ReviewRecord);
  return fresh;
}

/** What is held of a kind, for a list that says so. */
export function heldIntent(page: PageTargets, kind: string, identity: readonly unknown[]): unknown {
  const known = records.get(page.window)?.get(kind);
  return known?.identity && isSame(known.identity, identity) ? known.intent : null;
}

/** Whether the form of a kind, shown or left for another screen, has something in it: then it is somebody's. */
export function isBegun(page: PageTargets, kind: string, identity: readonly unknown[]): boolean {
  const known = records.get(page.window)?.get(kind);
  if (!known?.identity || !isSame(known.identity, identity)) return false;
  return known.busy || known.intent !== null || Boolean(known.hasDraft?.());
}

/**
 * Frees the form that holds this request: its outcome is known, or the person has given it up. If nothing of it is saved, what the
 * form sends next is another document. True where a form of this page holds it.
 */
export function releaseRequest(
  page: PageTargets,
  { path, body }: { path: string; body?: unknown },
  { isSaved }: { readonly isSaved: boolean },
): boolean {
  const text = JSON.stringify(body);
  let isHeld = false;
  for (const record of records.get(page.window)?.values() ?? []) {
    const { busy, intent } = record;
    if (busy || !isRecord(intent) || intent.path !== path || JSON.stringify(intent.body) !== text) continue;
    isHeld = true;
    record.intent = null;
    if (!isSaved) clearStickyDocumentId(record);
    record.refresh?.();
  }
  return isHeld;
}

/** Whether anything on this page would go with the session, or with the page. */
export const holdsDraft = (page: PageTargets): boolean => drafts(page).length > 0;

/** Whether anything would be lost with it. */
export const losesDraft = (page: PageTargets): boolean => drafts(page).some((record) => !record.isKept?.());

const drafts = (page: PageTargets) =>
  [...(records.get(page.window)?.values() ?? [])].filter((record) => record.hasDraft?.());

function recordsOf(page: PageTargets): Map<string, ReviewRecord> {
  const known = records.get(page.window);
  if (known) return known;
  const kinds = new Map<string, ReviewRecord>();
  records.set(page.window, kinds);
  onRelease(page, 'record', () => {
    for (const record of kinds.values()) Object.assign(record, { identity: null, intent: null, refresh: null });
    kinds.clear();
  });
  return kinds;
}

const isSame = (one: readonly unknown[], other: readonly unknown[]) =>
  one.length === other.length && one.every((value, at) => value === other[at]);
