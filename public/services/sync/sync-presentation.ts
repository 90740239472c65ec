/*
 * Turns facts about syncing into the one state and label shown to the person, and counts what
 * waits in the two queues behind it, the shell's own and the offline engine's. `snapshot` gives
 * the counts, or nulls when they can't be had; `describe` picks the first fitting state from facts
 * that carry such counts; `bindRefresh` asks for a repaint after events that may change the
 * answer. The nulls matter: they keep a queue that couldn't be read from looking like an empty
 * one.
 */
import type { LocalBook } from '../../../packages/database/open-book.ts';
import type { Platform } from '../../platform/platform.ts';
import { areBooksComing } from '../../shared/device-book.ts';
import { listen } from '../../shared/events.ts';
import { fullBookAllowed } from '../../shared/offline-access.ts';
import { publish } from '../../shared/publish.ts';
import type { QueueFacts, SyncBuckets } from '../../shared/shell-queue.ts';
import type { SyncFacts, SyncPresentation } from '../../shared/sync-presentation.ts';
import type { TenantIdentity } from '../../shared/tenant-identity.ts';
import { onLanguageChange } from '../i18n/merchant-i18n-redraw.ts';

/**
 * Null, NaN, fractions, negatives and numbers beyond the safe integer range fail, so two counts
 * that pass can be compared exactly.
 */
const isCount = (value: unknown): value is number => Number.isSafeInteger(value) && Number(value) >= 0;

/** The first that is true counts: what the person must know before all else stands on top. */
const STATES: readonly (readonly [state: string, label: string, isTrue: (facts: SyncFacts, now: number) => boolean])[] =
  [
    ['rebuilding', 'Rebuilding device book', ({ rebuilding }) => rebuilding],
    ['recovery', 'Recovery needed', ({ epochBlocked }) => epochBlocked],
    ['opening', 'Opening your books…', ({ pending }) => pending === null && areBooksComing()],
    ['unavailable', 'Queue unavailable', ({ pending, held }) => !isCount(pending) || !isCount(held)],
    ['offline', 'Working offline', ({ online }) => !online],
    ['signed-out', 'Sign in to sync', ({ authenticated }) => !authenticated],
    ['review', 'Needs review', ({ held }) => Number(held) > 0],
    ['retrying', 'Retrying sync', ({ active, retryAt }, now) => active && typeof retryAt === 'number' && retryAt > now],
    ['syncing', 'Syncing', ({ active }) => active],
    ['failed', 'Sync failed', ({ failed }) => failed],
    ['queued', 'Uploads waiting', ({ pending }) => Number(pending) > 0],
  ];

/** An empty queue proves only that nothing waits, not that everything has arrived. */
const IDLE = { state: 'idle', label: 'No pending uploads' };

const REPAINT_AFTER = [
  'zarlen:sync:started',
  'zarlen:sync:progress',
  'zarlen:sync:complete',
  'zarlen:sync:error',
  'zarlen:sync:integrity-error',
  'zarlen:sync:offline',
  'zarlen:sync:online',
  'zarlen:device-rebuild-result',
  'zarlen:persistence-error',
] as const;

const UNKNOWN: QueueFacts = { pending: null, held: null, retrying: null, byType: null };

export function createSyncPresentation({ clock, page, timers }: Platform): SyncPresentation {
  return {
    describe(facts) {
      // The time matters only to the retrying state: once `retryAt` has passed, an active sync
      // counts as syncing.
      const now = facts.now ?? clock.now();
      const [state, label] = STATES.find(([, , isTrue]) => isTrue(facts, now)) ?? [];
      // A copy, so that a caller who changes the result can't alter `IDLE` for the next one.
      return state && label ? { state, label } : { ...IDLE };
    },

    snapshot(readShell, book, person) {
      try {
        return countQueues(readShell, book, person) ?? UNKNOWN;
      } catch {
        // A failed count must not read as zero. With `pending` null, `describe` can't get past its
        // unavailable state, so it won't say that nothing waits.
        return UNKNOWN;
      }
    },

    bindRefresh(refresh) {
      let stopWaiting: (() => void) | undefined;
      // A sync tells several things at once, and each repaint counts what waits in the whole book.
      const repaint = () => {
        stopWaiting ??= timers.nextFrame(() => {
          // Cleared before `refresh`, so that an event during the refresh can ask for another
          // frame.
          stopWaiting = undefined;
          refresh();
        });
      };
      const stops = [...REPAINT_AFTER.map((event) => listen(page, event, repaint)), onLanguageChange(page, repaint)];
      return () => {
        // Without this, a frame already asked for would still call `refresh` after the caller has
        // let go.
        stopWaiting?.();
        for (const stop of stops) stop();
      };
    },
  };
}

export const installSyncPresentation = (platform: Platform) =>
  publish('DodevaVyncPresentation', createSyncPresentation(platform));

/** Undefined when one of the queues contradicts itself: a part of the count would pass for all of it. */
function countQueues(
  readShell: () => SyncBuckets,
  book: LocalBook | null | undefined,
  person: Readonly<TenantIdentity> | null | undefined,
): QueueFacts | undefined {
  if (!book || !person || !fullBookAllowed(person.role)) return undefined;
  const { tenantId, userId } = book.identity;
  // The open book must be of this person in this business, or somebody else's queue would be
  // counted.
  if (!tenantId || !userId || tenantId !== person.tenantId || userId !== person.userId) return undefined;

  const { ready, blocked, unsupported } = readShell();
  const engine = book.queueSummary();
  const { retrying } = engine;
  const counts = Object.values(engine.byType);
  if (![unsupported, engine.pending, engine.held, retrying, ...counts].every(isCount)) return undefined;
  // Retries are a part of what is pending, and the kinds must add up to it: 3 pending as 2 sales
  // and 1 payment passes, 3 pending with only 2 sales listed doesn't.
  if (retrying > engine.pending || counts.reduce((sum, count) => sum + count, 0) !== engine.pending) return undefined;

  const byType = new Map(Object.entries(engine.byType));
  // The shell's entries join the engine's count of the same kind, so that the kinds still add up
  // to `pending`: 3 there and 2 here make 5.
  for (const { kind } of ready) {
    if (!kind) return undefined;
    byType.set(kind, (byType.get(kind) ?? 0) + 1);
  }
  const pending = engine.pending + ready.length;
  const held = engine.held + blocked.length + unsupported;
  // Two safe counts can add up to an unsafe one.
  return isCount(pending) && isCount(held)
    ? { pending, held, retrying, byType: Object.fromEntries(byType) }
    : undefined;
}
