import { nextTurn } from '../../../platform/next-turn.ts';
import type { Platform } from '../../../platform/platform.ts';
import { ApiError } from '../../../shared/api-error.ts';
import { listen } from '../../../shared/events.ts';
import type { ReadOptions } from '../../../shared/uploader.ts';
import type { LiveSession } from './session.ts';
import { apiPath, type Transport } from './transport.ts';

/** Lets screens that ask for the same thing at the same moment share one answer, and drops it once the books change. */
export interface SharedReads {
  get(path: string, options?: ReadOptions): Promise<unknown>;
  /**
   * Joins the same read on its way, or starts it. Everybody gets a copy of their own. An answer that never changes (`lasts`)
   * also waits for one more who asks a little later.
   */
  share(path: string, read: () => Promise<unknown>, lasts?: (answer: unknown) => boolean): Promise<unknown>;
  /** Makes the next read of settings and the like ask the server. */
  forgetKept(): void;
  /** The books may have changed: no answer from before serves anybody from now on. */
  drop(): void;
}

/** Asked for by many screens, and changed rarely: an answer serves for a moment longer. */
const REFERENCE_READS: ReadonlySet<string> = new Set([
  '/api/settings',
  '/api/modules',
  '/api/accounts',
  '/api/tax/location',
  '/api/tax/rates',
  '/api/tax/codes',
  '/api/fiscal-periods',
  '/api/fiscal-periods/policy',
  '/api/capabilities/access',
]);
const REFERENCE_KEEP_MS = 2_000;
/** Answers that wait for one more reader: the last ones, for they may be large. */
const MOST_WAITING = 10;

/**
 * The server reads no more at once. A browser has six lines to it, and whoever sells or downloads meanwhile must not wait for a
 * dashboard.
 */
const REPORTS_AT_ONCE = 3;
const LONGEST_TURN_MS = 15_000;

const REPORT = /^\/api\/((reports|ledger)\/.|dashboard(\?|$))/;

const BOOKS_CHANGED = ['zarlen:tenant-reset', 'zarlen:server-write', 'zarlen:session-cleared'] as const;
const SCREEN_LEFT = ['zarlen:route-change', 'hashchange'] as const;

interface SharedRead {
  readonly answer: Promise<unknown>;
  /** The read is of settings and the like. */
  readonly isReference: boolean;
  /** The answer has arrived and serves a little longer. */
  kept: boolean;
  /** A second one has asked for it. */
  isShared?: boolean;
  /** The list never changes, and waits for the second reading. */
  waits?: boolean;
}

export function createReads({ page, timers }: Platform, live: LiveSession, { request }: Transport): SharedReads {
  const reads = new Map<string, SharedRead>();
  const takeTurn = turnsOf(REPORTS_AT_ONCE, timers);
  /** How often the books may have changed. What others do is counted apart, for in a busy shop it never stops. */
  const changes = { own: 0, others: 0 };

  /** Answers never cross from one business, person or session to the next. */
  function keyOf(path: string): string {
    const session = globalThis.ZarlenTenantSession;
    const { tenantId, userId } = session?.context() ?? {};
    return [tenantId, userId, session?.generation(), live.sessionEpoch, path].join('|');
  }

  async function share(
    path: string,
    read: () => Promise<unknown>,
    { keepMs = 0, lasts }: { keepMs?: number; lasts?: ((answer: unknown) => boolean) | undefined } = {},
  ): Promise<unknown> {
    const key = keyOf(path);
    const joined = reads.get(key);
    if (joined) {
      joined.isShared = true;
      if (!joined.waits) return copyOf(await joined.answer);
      // Nobody else gets it any more.
      reads.delete(key);
      return joined.answer;
    }

    const started: SharedRead = { answer: read(), isReference: keepMs > 0, kept: false };
    const forget = () => {
      if (reads.get(key) === started) reads.delete(key);
    };
    reads.set(key, started);
    started.answer.then((answer) => {
      started.kept = started.isReference;
      if (started.kept) timers.after(keepMs, forget);
      else if (!started.isShared && lasts?.(answer)) waitForAnother(started);
      else forget();
    }, forget);
    const answer = await started.answer;
    // Copying the stock of a large shop takes longer than to read it.
    const isForOthers = started.isShared || started.kept || started.waits;
    return isForOthers ? copyOf(answer) : answer;
  }

  function waitForAnother(read: SharedRead): void {
    read.waits = true;
    const waiting = [...reads].filter(([, { waits }]) => waits);
    for (const [oldest] of waiting.slice(0, -MOST_WAITING)) reads.delete(oldest);
  }

  /** Figures from before a change would be shown as today's, so such a report is read once more. */
  async function readReport(path: string, options: ReadOptions | undefined, retries: number): Promise<unknown> {
    const key = keyOf(path);
    let before = { ...changes };
    const sameBusiness = () => keyOf(path) === key;
    const read = () =>
      takeTurn(async () => {
        if (!sameBusiness()) throw new ApiError('The business session changed', { code: 'SESSION_CHANGED' });
        before = { ...changes };
        return request(path, { ...options });
      });
    try {
      const answer = await (options ? read() : share(path, read));
      // On a slow line others sell during every read: then the figures of a moment ago serve, and the page hears of the change.
      const isLast = retries === 0;
      if (changes.own === before.own && (isLast || changes.others === before.others)) {
        // All who have asked for it go through it now, each as long as a tap may wait.
        await nextTurn();
        return answer;
      }
    } catch (error) {
      const outlived = error instanceof ApiError && error.code === 'SESSION_CHANGED' && !sameBusiness();
      if (!outlived) throw error;
    }
    if (!sameBusiness()) {
      throw new ApiError('The business session changed. Reopen this report.', { code: 'API_SESSION_CHANGED' });
    }
    if (retries > 0 && !options?.signal?.aborted) return readReport(path, options, retries - 1);
    const message =
      'The accounting book changed while this report loaded. Refresh it before using or sharing these figures.';
    throw new ApiError(message, { code: 'REPORT_CHANGED' });
  }

  /** What is still on its way may have been answered before the change that somebody wants to see. */
  function forgetKept(): void {
    for (const [key, { isReference }] of reads) if (isReference) reads.delete(key);
  }

  function forgetArrived(): void {
    for (const [key, { kept }] of reads) if (kept) reads.delete(key);
  }

  function drop(by: keyof typeof changes = 'own'): void {
    changes[by] += 1;
    reads.clear();
  }

  for (const event of BOOKS_CHANGED) listen(page, event, () => drop());
  listen(page, 'zarlen:remote-change', () => drop('others'));
  for (const event of SCREEN_LEFT) listen(page, event, forgetArrived);

  return {
    async get(given, options) {
      const path = apiPath(given);
      if (!options && REFERENCE_READS.has(path)) return share(path, () => request(path), { keepMs: REFERENCE_KEEP_MS });
      if (REPORT.test(path)) return readReport(path, options, 1);
      return request(path, { ...options });
    },
    share: (path, read, lasts) => share(path, read, { lasts }),
    forgetKept,
    drop: () => drop(),
  };
}

/** Lets so many run at once. The others wait, but not for ever behind answers that a bad line has swallowed. */
function turnsOf(most: number, timers: Platform['timers']) {
  const running = new Set<Promise<unknown>>();
  return async <Answer>(read: () => Promise<Answer>): Promise<Answer> => {
    let isLate = false;
    if (running.size >= most) {
      const late = timers.wait(LONGEST_TURN_MS).then(() => {
        isLate = true;
      });
      while (running.size >= most && !isLate) await Promise.race([late, ...running]);
    }
    const answer = read();
    const ended: Promise<unknown> = answer.then(
      () => running.delete(ended),
      () => running.delete(ended),
    );
    running.add(ended);
    return answer;
  };
}

/** Answers are JSON, so this does what `structuredClone` does, in a tenth of the time. */
function copyOf<Answer>(answer: Answer): Answer {
  if (typeof answer !== 'object' || answer === null) return answer;
  if (Array.isArray(answer)) return answer.map(copyOf) as Answer;
  const copy = { ...answer };
  for (const field in copy) if (typeof copy[field] === 'object') copy[field] = copyOf(copy[field]);
  return copy;
}
