/*
 * Keeps the times of start-up steps in memory and hands them out as a snapshot, together with long
 * tasks, paints and the phone app's own timing. Steps arrive through direct calls or page events,
 * and both end in the same check, where the first valid time wins. The steps of a business are
 * dropped when it goes or when another session or generation becomes active, while those of the
 * page stay. Long tasks are counted for a limited time only, but their totals remain readable.
 */
import type { Platform } from '../../platform/platform.ts';
import { listen, type PageEventName } from '../../shared/events.ts';
import { type LongTasks, type LongTaskWatch, watchLongTasks } from './long-tasks.ts';

const LONG_TASKS_WATCHED_MS = 30_000;
/**
 * One hour. A required native value above it voids the whole record, an optional one is merely
 * left out.
 */
const LONGEST_NATIVE_MS = 3_600_000;
/** Clocks of the page and of the phone are rounded, so a time may seem to lie a little ahead. */
const CLOCK_SLACK_MS = 1;

const PAGE_MARKS = ['document-start', 'shell-visible', 'login-ready'] as const;
/** These describe one signed-in business and are forgotten when it goes. */
const BUSINESS_MARKS = [
  'local-book-ready',
  'authorized-context',
  'auth-check-start',
  'auth-check-complete',
  'sign-in-tap',
  'sign-in-validated',
  'sale-open-start',
  'sale-recovery-checked',
  'sale-draft-checked',
  'sale-form-bound',
  'sale-catalogue-ready',
  'sale-customers-ready',
  'sale-locations-ready',
  'sale-services-ready',
  'sale-tax-ready',
  'sale-usable',
  'stock-open-start',
  'stock-rendered',
  'dashboard-usable',
  'sync-started',
  'sync-failed',
  'sync-complete',
  'sync-pull-complete',
] as const;
/**
 * Names are checked at run time too, because the global object can be called by code that the
 * types don't reach.
 */
const MARKS: ReadonlySet<string> = new Set([...PAGE_MARKS, ...BUSINESS_MARKS]);

const MARKED_BY_EVENT: readonly [PageEventName, StartupMark][] = [
  ['zarlen:book-ready', 'local-book-ready'],
  ['zarlen:sync:started', 'sync-started'],
  ['zarlen:sync:error', 'sync-failed'],
  ['zarlen:sync:complete', 'sync-complete'],
];
const BUSINESS_GONE = ['zarlen:tenant-reset', 'zarlen:session-cleared', 'zarlen:book-lock'] as const;

export type StartupMark = (typeof PAGE_MARKS)[number] | (typeof BUSINESS_MARKS)[number];

/** The phone app's own start, as it reports it, with the page times around the question. */
export interface NativeTiming {
  activityCreatedMs: number;
  nativeShellReadyMs: number;
  snapshotAgeMs: number;
  slowFramesOver50Ms?: number;
  maxFrameMs?: number;
  jsSnapshotStartMs: number;
  jsSnapshotEndMs: number;
}

export interface StartupSnapshot {
  marks: Partial<Record<StartupMark, number>>;
  native: NativeTiming | null;
  paintSupported: boolean;
  longTasks: LongTasks;
  paints: { name: string; ms: number }[];
}

/** When each step of the start was reached, in milliseconds since the navigation. Never stored, never a business fact. */
export interface StartupTiming {
  /** Keeps the first time of a step. */
  mark(name: StartupMark, at?: number): void;
  /** Takes the phone app's start-up timing; anything but a sound record clears it. */
  setNativeTiming(value?: unknown, start?: number, end?: number): void;
  snapshot(): StartupSnapshot;
}

declare global {
  var DodevaVtartup: StartupTiming | undefined;
}

export function createStartupTiming(
  { clock, timers, page }: Pick<Platform, 'clock' | 'timers' | 'page'>,
  longTasks: LongTaskWatch = watchLongTasks(),
): StartupTiming {
  const marks = new Map<StartupMark, number>();
  let native: NativeTiming | null = null;
  // Null until a business becomes active, and again after its marks were forgotten.
  let scope: BusinessScope | null = null;

  // With 1200 ms elapsed, 1201 passes and 1202 doesn't. NaN fails both comparisons.
  const isPastTime = (at: unknown): at is number =>
    typeof at === 'number' && at >= 0 && at <= clock.elapsed() + CLOCK_SLACK_MS;

  function mark(name: StartupMark, at = clock.elapsed()): void {
    // A repeated step is ignored without an error, so a second sync doesn't move `sync-started`
    // unless the business was forgotten in between.
    if (!MARKS.has(name) || marks.has(name) || !isPastTime(at)) return;
    marks.set(name, at);
    // Entries in the browser's own timeline are not removed by `forgetBusiness`, so a name can
    // occur there more than once.
    performance.mark?.(`zarlen:${name}`, { startTime: at });
  }

  function forgetBusiness(): void {
    for (const name of BUSINESS_MARKS) marks.delete(name);
    scope = null;
  }

  for (const [event, name] of MARKED_BY_EVENT) listen(page, event, () => mark(name));
  for (const event of BUSINESS_GONE) listen(page, event, forgetBusiness);
  listen(page, 'zarlen:tenant-active', () => {
    const now = businessScope();
    // On the first activation there is nothing to compare with, so steps such as
    // `auth-check-start` that came before it survive. On a change, forgetting must come before the
    // new mark, or `authorized-context` would keep the time of the previous business.
    if (scope && (scope.session !== now.session || scope.generation !== now.generation)) forgetBusiness();
    scope = now;
    mark('authorized-context');
  });

  // Whichever comes first ends the watch: the page goes, the business goes or the time is up.
  // Later calls only disconnect again, which does nothing.
  for (const event of ['pagehide', ...BUSINESS_GONE] as const) listen(page, event, longTasks.stop, { once: true });
  timers.after(LONG_TASKS_WATCHED_MS, longTasks.stop);

  return {
    mark,
    setNativeTiming(value, start, end) {
      // Missing or reversed times give null, so a call without arguments clears the record. A
      // start of 420 with an end of 400 is refused even if the value itself is sound.
      const asked = isPastTime(start) && isPastTime(end) && start <= end ? { start, end } : null;
      native = asked && readNativeTiming(value, asked);
    },
    // Marks, native record and counts are copied, so a snapshot doesn't change when later steps
    // arrive.
    snapshot: () => ({
      marks: Object.fromEntries(marks),
      native: native && { ...native },
      longTasks: { ...longTasks.seen },
      ...paintTimes(),
    }),
  };
}

interface BusinessScope {
  session: unknown;
  generation: unknown;
}

/** Signing in again opens a new generation of the same session, also for the same business. */
function businessScope(): BusinessScope {
  const session: unknown = Reflect.get(globalThis, 'ZarlenTenantSession');
  const generation = session instanceof Object && 'generation' in session ? session.generation : undefined;
  // Called on the session so that `this` is right. Without a session both fields are undefined,
  // and two such scopes count as the same.
  return { session, generation: typeof generation === 'function' ? generation.call(session) : undefined };
}

function isNativeTime(value: unknown): value is number {
  return typeof value === 'number' && value >= 0 && value <= LONGEST_NATIVE_MS;
}

function readNativeTiming(value: unknown, asked: { start: number; end: number }): NativeTiming | null {
  if (typeof value !== 'object' || !value) return null;
  const read = (name: keyof NativeTiming): unknown => Reflect.get(value, name);
  const activityCreatedMs = read('activityCreatedMs');
  const nativeShellReadyMs = read('nativeShellReadyMs');
  const snapshotAgeMs = read('snapshotAgeMs');
  if (!isNativeTime(activityCreatedMs) || !isNativeTime(nativeShellReadyMs) || !isNativeTime(snapshotAgeMs)) {
    return null;
  }
  const slowFramesOver50Ms = read('slowFramesOver50Ms');
  const maxFrameMs = read('maxFrameMs');
  // A failed check spreads `false`, which adds no key: an unusable optional value is absent, not
  // undefined.
  return {
    activityCreatedMs,
    nativeShellReadyMs,
    snapshotAgeMs,
    ...(isNativeTime(slowFramesOver50Ms) && { slowFramesOver50Ms }),
    ...(isNativeTime(maxFrameMs) && { maxFrameMs }),
    jsSnapshotStartMs: asked.start,
    jsSnapshotEndMs: asked.end,
  };
}

function paintTimes(): Pick<StartupSnapshot, 'paintSupported' | 'paints'> {
  // Tells a browser that can't report paints from one that has not painted yet, where the list is
  // empty but supported.
  if (typeof performance.getEntriesByType !== 'function') return { paintSupported: false, paints: [] };
  const paints = performance.getEntriesByType('paint').map(({ name, startTime }) => ({ name, ms: startTime }));
  return { paintSupported: true, paints };
}
