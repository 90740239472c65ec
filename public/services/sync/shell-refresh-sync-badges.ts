/*
 * Paints how far a document has come into each `.syncst` element within the scope. One pass reads
 * the local book's queue once, and each badge is then judged from its own data attributes, the
 * queue and, where neither list names it, the stored row. Reads of the book that throw count as no
 * answer, so one failure can't stop the pass.
 */
import { sayFilled } from '../../core/phrases.ts';
import { publish } from '../../shared/publish.ts';
import { type ShellFunctionModule, shellFunctionModule } from '../../shared/shell-function-module.ts';

interface BadgeNeeds {
  /** The word in the person's language. */
  syncWord(text: string): string;
}

/** Repaints the badges inside `scope` that say how far each document has come on its way to the server. */
export type RefreshSyncBadges = (scope?: ParentNode) => void;

declare global {
  var DodevaVhellRefreshSyncBadges: ShellFunctionModule<BadgeNeeds, RefreshSyncBadges> | undefined;
}

type Book = NonNullable<typeof globalThis.__ZARLEN_V6_LOCAL__>;
type UploadStates = ReturnType<Book['syncStatus']>;

interface Standing {
  label: string;
  colour: 'p2' | 'p3' | 'p4';
  /** The server's or the device's sentence, in English. */
  reason?: string;
}

const WAITING: Standing = { label: 'Waiting to upload', colour: 'p2' };
const ACCEPTED: Standing = { label: 'On the server', colour: 'p4' };
const UNCONFIRMED: Standing = { label: 'Not known yet', colour: 'p2' };
const refused = (reason: string): Standing => ({ label: 'Refused', colour: 'p3', reason });

const REFUSED_PREFIX = 'Refused by the server: ';

const STATE_OF: ReadonlyMap<string | undefined, string> = new Map([
  ['sale', 'SELECT sync_state FROM sales WHERE tenant_id = ? AND id = ?'],
  ['purchase', 'SELECT sync_state FROM purchases WHERE tenant_id = ? AND id = ?'],
  ['payment', 'SELECT sync_state FROM payments WHERE tenant_id = ? AND id = ?'],
]);

const badgeModule = shellFunctionModule(
  { syncWord: true },
  ({ syncWord }: BadgeNeeds) =>
    function refreshSyncBadges(scope: ParentNode = document) {
      const paintBadge = badgePainter(syncWord);
      for (const badge of scope.querySelectorAll<HTMLElement>('.syncst')) paintBadge(badge);
    },
);

export const installRefreshSyncBadges = () => publish('DodevaVhellRefreshSyncBadges', badgeModule);

/** Looks once at what waits to be sent, for as many badges as are painted then. */
export function badgePainter(syncWord: BadgeNeeds['syncWord']): (badge: HTMLElement) => void {
  // A painter keeps the queue as it was at this moment, so take a new one for each pass.
  const book = globalThis.__ZARLEN_V6_LOCAL__ ?? undefined;
  const queue = book && attempt(() => book.syncStatus());
  return (badge) => paint(badge, standing(badge, book, queue), syncWord);
}

/** Undefined when nobody knows: a guess would tell somebody that the server has what it may not have. */
function standing(badge: HTMLElement, book: Book | undefined, queue: UploadStates | undefined): Standing | undefined {
  const { syncId: id = '', syncV6, syncSy, syncType } = badge.dataset;
  const taken = syncSy === '1';
  const isQueued = queue !== undefined && (Object.hasOwn(queue.waiting, id) || Object.hasOwn(queue.refused, id));
  // Without `syncV6` the record's own mark decides: `syncSy` of '1' gives "On the server", and an
  // id in neither list gives "Waiting to upload", even when the queue can't be read. An untaken id
  // that is queued goes on to the queue's own answer below.
  if (syncV6 !== '1' && (taken || !isQueued)) return taken ? ACCEPTED : WAITING;
  if (!book || !queue || !id) return undefined;

  const refusal = queue.refused[id];
  // A refusal wins over a waiting entry with the same id.
  if (refusal !== undefined) return refused(refusal);
  const waiting = queue.waiting[id];
  // Having left the queue is no proof of arrival, so the row must say `synced`. A type without a
  // query in `STATE_OF` ends as "Not known yet".
  if (!waiting) return isOnServer(book, syncType, id) ? ACCEPTED : UNCONFIRMED;
  const { lastError } = waiting;
  if (!lastError) return WAITING;
  // The label already says who refused: "Refused by the server: No stock" becomes "Refused" with
  // the reason "No stock".
  if (lastError.startsWith(REFUSED_PREFIX)) return refused(lastError.slice(REFUSED_PREFIX.length));
  return { label: 'Not uploaded', colour: 'p2', reason: lastError };
}

function isOnServer(book: Book, type: string | undefined, id: string): boolean {
  const query = STATE_OF.get(type);
  if (!query) return false;
  return attempt(() => book.raw().get(query, [book.identity.tenantId, id])?.sync_state) === 'synced';
}

function attempt<Result>(read: () => Result): Result | undefined {
  try {
    return read();
  } catch {
    return undefined;
  }
}

function paint(badge: HTMLElement, standing: Standing | undefined, syncWord: BadgeNeeds['syncWord']): void {
  const { label = '', colour, reason: sentence } = standing ?? {};
  const reason = sentence && sayFilled(sentence);
  // This replaces the whole class list, which drops the previous colour. `syncst` must stay in it,
  // or the next pass won't find the badge.
  badge.className = ['pill syncst', colour].filter(Boolean).join(' ');
  badge.textContent = [label && syncWord(label), reason].filter(Boolean).join(': ');
  badge.title = reason ?? '';
  badge.hidden = !standing;
  // Taken from the English label, so it is the same in every language: "Not known yet" gives
  // `not-known-yet`, and no standing gives `unknown`.
  badge.dataset.state = label.toLowerCase().replace(/[^a-z]+/g, '-') || 'unknown';
}
