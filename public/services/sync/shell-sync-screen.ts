/*
 * Brings the page in line with the sync: connection chip, labels, counts, recovery guard and the
 * signed-in person. Each refresh reads the queue once and joins it with the network, the session
 * and the sync status into one set of facts. All the painting of the standing works from that set,
 * so the places can't contradict each other within a repaint. The same values then go out as an
 * event, after the page has been painted.
 */
import { type Phrase, say } from '../../core/phrases.ts';
import { writeText } from '../../core/write-list.ts';
import type { Platform } from '../../platform/platform.ts';
import { openingOr } from '../../shared/device-book.ts';
import { type SyncStatus, send } from '../../shared/events.ts';
import { publish } from '../../shared/publish.ts';
import type { QueueFacts } from '../../shared/shell-queue.ts';
import type { ShellSettings } from '../../shared/shell-records.ts';
import type { SyncPresentation } from '../../shared/sync-presentation.ts';
import type { Uploader } from '../../shared/uploader.ts';
import { reachesServer } from '../api/network-manager.ts';

export interface ShellSyncDependencies {
  $<Found extends HTMLElement = HTMLElement>(selector: string): Found | null;
  /**
   * The object is taken once and its fields are read at each refresh, so change it in place; a new
   * object put in its stead would not be seen here.
   */
  readonly state: Pick<ShellSettings, 'online' | 'autoUp' | 'tenant' | 'offlineSession' | 'user'>;
  queueFacts(): QueueFacts;
  pendingBreakdown(facts: QueueFacts): void;
  refreshSyncBadges(): void;
  uploader(): Uploader | undefined;
  /** How the sync stands. Nothing where there is none. */
  status(): Pick<SyncStatus, 'status' | 'retryAt' | 'error'> | undefined;
  describe: SyncPresentation['describe'];
  /** The role of the signed-in person, in their language. */
  roleLabel(): string;
}

/** Shows how the sync stands, everywhere at once, from facts that are read anew each time. */
export interface SyncScreen {
  refresh(): void;
}

declare global {
  var DodevaVhellSyncScreen: { create(dependencies: ShellSyncDependencies): Readonly<SyncScreen> } | undefined;
}

/** What one repaint shows. A count that can't be read is null, never 0. */
interface Facts {
  /**
   * Records that can go up. Those in `held` are counted apart and not included here, which is why
   * the two are added up for the button.
   */
  pending: number | null;
  held: number | null;
  online: boolean;
  authenticated: boolean;
  active: boolean;
  stale: boolean;
  state: string;
  label: string;
}

const NOTHING_WAITS = 'No pending uploads. Downloaded records may still need checking.';
const UNREADABLE = 'It isn’t known what waits for upload: this device can’t read its list. Reload the page.';
const STALE =
  'The books on the server were restored. What waits here is kept, and uploads once this device has its books anew.';

export function createSyncScreen(
  { page, network }: Pick<Platform, 'page' | 'network'>,
  { $, state, uploader, ...dependencies }: ShellSyncDependencies,
): Readonly<SyncScreen> {
  function readFacts(queue: QueueFacts): Facts {
    const { pending, held } = queue;
    const { status, retryAt = null, error } = currentStatus() ?? {};
    const server = uploader();
    // Comparing with `true` makes a missing uploader count as not signed in, and below as neither
    // stale nor rebuilding.
    const authenticated = server?.isAuthenticated() === true;
    const stale = server?.isEpochBlocked() === true;
    const active = status === 'syncing';
    // Both must hold: the person's own switch and a network that reaches the server.
    const online = state.online && reachesServer({ network });
    const { state: name, label } = dependencies.describe({
      pending,
      held,
      online,
      authenticated,
      epochBlocked: stale,
      rebuilding: server?.isRebuilding() === true,
      active,
      failed: Boolean(error),
      retryAt,
    });
    return { pending, held, online, authenticated, active, stale, state: name, label: say(label) };
  }

  // A status that throws is treated like none: not active, not failed and with no retry time. The
  // rest of the screen is still painted.
  function currentStatus() {
    try {
      return dependencies.status();
    } catch {
      return undefined;
    }
  }

  // Splits at the comma because `$` gives one element: "#connP, #connNow" is two lookups and two
  // writes.
  function write(selectors: string, text: string): void {
    for (const selector of selectors.split(', ')) writeText($(selector), text);
  }

  function showRecovery(stale: boolean): void {
    const guard = $('#recoveryGuard');
    // `hidden` is the opposite of `stale` when the guard already stands right, so equal values
    // mean a change. Without this return every refresh would pull the focus back to the title
    // while the guard is open.
    if (!guard || guard.hidden !== stale) return;
    guard.hidden = !stale;
    $('#toast')?.classList.toggle('over-recovery', stale);
    // Not a button: it may appear between two scans, and the scanner presses Enter.
    if (stale) $('#recoveryTitle')?.focus();
  }

  function showStanding(facts: Facts): void {
    const { pending, held, online, label } = facts;
    // One unreadable count is enough to show "?" and hide the upload button, even if the other was
    // read.
    const isKnown = pending !== null && held !== null;
    $('#connChip')?.classList.toggle('off', !online);
    write('#connLbl', say(online ? 'Online' : 'Offline'));
    const line = $('#brandSub');
    line?.setAttribute('role', 'status');
    line?.setAttribute('aria-live', 'polite');
    if (line) line.dataset.syncState = facts.state;
    write('#brandSub, #connH, #rstatT', label);
    write('#pendCount, #pendCount2, #rPend', isKnown ? String(pending) : '?');
    write('#connP, #connNow', explain(facts, state.autoUp).map(say).join(' '));
    // Goes by the switch alone. With the switch on and the network gone, the chip says "Offline"
    // while this button still offers "Go offline".
    write('#toggleConn', say(state.online ? 'Go offline' : 'Go online'));

    $('#rstat')?.classList.toggle('live', online);
    $('#rstat')?.classList.toggle('off', !online);
    const counts = countsOf(facts).map(say).join(' ');
    write('#rstatS', counts);
    // With nothing waiting or held, the counts line falls back to the label; it is hidden when it
    // would only repeat it.
    $('#rstatS')?.classList.toggle('hide', counts === label);
    write('#rPush', say(pending ? 'Upload now' : 'Review held'));
    // With 3 pending and 2 held the button says "Upload now", with 0 and 2 "Review held", and with
    // 0 and 0 it is hidden.
    $('#rPush')?.classList.toggle('hide', !isKnown || pending + held === 0);
  }

  function showPerson(): void {
    const { user, offlineSession, tenant } = state;
    write('#bizName', tenant);
    // Without a user the business name is still written, but the name, role and initials stay as
    // they last were.
    if (!user) return;
    const role = `${dependencies.roleLabel()} · ${tenant}`;
    write('#ruName', offlineSession ? say('Offline session') : user.name || user.email);
    write('#ruSub', offlineSession ? say('Not signed in · entries are kept on this device') : role);
    write('#rmenuBtn, #rside .av', initialsOf(user));
  }

  return Object.freeze({
    refresh() {
      const queue = dependencies.queueFacts();
      const facts = readFacts(queue);
      showRecovery(facts.stale);
      showStanding(facts);
      // Gets the same queue facts as the counts above, so the breakdown adds up to them.
      dependencies.pendingBreakdown(queue);
      dependencies.refreshSyncBadges();
      showPerson();
      const { label, online, pending, held, active, stale } = facts;
      send(page, 'zarlen:sync-presented', { label, online, pending, held, active, stale });
    },
  });
}

export const installSyncScreenService = (platform: Pick<Platform, 'page' | 'network'>) =>
  publish('DodevaVhellSyncScreen', { create: (dependencies) => createSyncScreen(platform, dependencies) });

/** The sentence of the connection sheet. */
function explain({ pending, held, online, authenticated, stale }: Facts, uploadsByItself: boolean): Phrase[] {
  // The order matters: a restored server outranks an unreadable list, and that outranks being
  // offline. Counts are only told when none of these applies.
  if (stale) return [STALE];
  if (pending === null || held === null) return [openingOr(UNREADABLE)];
  if (!online) {
    return [
      uploadsByItself
        ? 'Records save on this device and upload when you reconnect and sign in.'
        : 'Auto-upload is off — push manually.',
    ];
  }
  // Pending and held are told separately: 0 and 1 gives "No pending uploads. …" followed by "1
  // held record needs review."
  const waiting: Phrase = pending === 0 ? NOTHING_WAITS : waitingToUpload(pending, authenticated);
  if (held === 0) return [waiting];
  return [waiting, held === 1 ? '1 held record needs review.' : ['{count} held records need review.', { count: held }]];
}

/**
 * One record has its own sentence, as the plural can't be made by filling in a number. Zero would
 * read "0 records", so `explain` deals with it before calling.
 */
export function waitingToUpload(count: number, authenticated: boolean): Phrase {
  if (authenticated) {
    return count === 1 ? '1 record pending upload.' : ['{count} records pending upload.', { count }];
  }
  return count === 1
    ? '1 record pending upload — sign in to send them.'
    : ['{count} records pending upload — sign in to send them.', { count }];
}

/** The line below the label in the account drawer. */
function countsOf({ pending, held, stale, label }: Facts): Phrase[] {
  if (stale) return ['These books are older than the server’s'];
  if (pending === null || held === null) return [openingOr('Device queue unavailable')];
  const heldBack: Phrase = held > 0 ? ['{count} held for review', { count: held }] : 'No held records';
  // The dot at the end of the first phrase parts it from the second once they are joined with a
  // space: "2 pending upload · No held records".
  if (pending > 0) return [['{count} pending upload ·', { count: pending }], heldBack];
  return held > 0 ? [heldBack] : [label];
}

/**
 * "Ann Mary Lee" gives "AM"; without a name, the email gives one letter. Destructuring takes a
 * whole code point, so a character outside the basic plane isn't cut in half, and the default
 * covers a name of spaces only.
 */
function initialsOf({ name, email }: { name: string; email: string }): string {
  const words = (name || email || 'U').trim().split(/\s+/).slice(0, 2);
  return words
    .map(([first = '']) => first)
    .join('')
    .toUpperCase();
}
