import type { Platform } from '../../platform/platform.ts';
import { listen, send } from '../../shared/events.ts';
import { businessOwner, type OwnerSnapshot } from '../../shared/owner-snapshot.ts';
import { fieldsOf } from '../answers/answer-reading.ts';

/**
 * The line on which the server says at once that something changed in the business. What it was, only a pull tells. It stands while
 * somebody sees the page: a browser has six connections to a server, and people have many tabs.
 */
export interface ChangeStream {
  /** Opens the line, and opens it again after every fault, until `close` or until the business changes. */
  open(): void;
  close(): void;
  /** Changes are heard of at this moment. */
  stands(): boolean;
}

/** What only one of the two frames follows. */
export interface StreamListener {
  /** The line stands. What happened before was not told on it. */
  opened(): void;
  changed(): void;
  /** Sales are taxed by other rules from now on. */
  taxChanged(): void;
  /** People have other rights, or the business other modules. */
  rightsChanged(): void;
  /** The server's books turned out to be of an earlier day. */
  putBack(): void;
  /** The line broke, or couldn't be opened. */
  lost(): void;
}

/** One for each sign-in: an answer that comes after it finds another one, or none. */
interface Attempt {
  readonly owner: OwnerSnapshot;
  waitMs: number;
  stands: boolean;
  end(): void;
}

/** That of the line which was opened last. */
let latestStands = () => false;

/** Whether this page is told of changes at this moment, by `zarlen:remote-change`. */
export const hearsChanges = (): boolean => latestStands();

const EVENTS = '/api/sync/events';
const FIRST_WAIT_MS = 2_000;
const LONGEST_WAIT_MS = 60_000;
/** The server gives a sign of life every 25 seconds. A line that fell silent tells nothing, not even that it is gone. */
const LONGEST_SILENCE_MS = 40_000;
/** A browser that has put a print off prints once the slowest answer is there. */
const PRINTS_WITHIN_MS = 10_000;

/** `Line` is the browser's own `EventSource`. Without it nothing is opened. */
export function createChangeStream(
  { page, random, timers }: Pick<Platform, 'page' | 'random' | 'timers'>,
  Line: typeof EventSource | undefined,
  listener: Partial<StreamListener> = {},
): ChangeStream {
  let current: Attempt | null = null;
  /** Asked for; a page that nobody sees opens it once it is seen again. */
  let isWanted = false;

  let wasLost = false;

  /** A correction waits for approval, or was decided. */
  const approvalsChanged = () => send(page, 'zarlen:approvals-changed');
  /** Somebody has been given another role, and with it another menu. */
  const rightsChanged = () => void globalThis.ZarlenBusinessAccess?.refresh();

  const stands = () => current?.stands === true && current.owner.holds();

  const isCurrent = (attempt: Attempt) => attempt === current && attempt.owner.holds();

  function open(): void {
    isWanted = true;
    if (current?.owner.holds() || page.document.visibilityState === 'hidden') return;
    end();
    if (!Line || !globalThis.ZarlenUploader?.isAuthenticated()) return;
    void connect(begin());
  }

  function close(): void {
    isWanted = false;
    end();
  }

  function end(): void {
    const ended = current;
    current = null;
    ended?.end();
  }

  async function connect(attempt: Attempt): Promise<void> {
    // Nobody is signed in any more; whoever signs in next opens the line.
    if (!globalThis.ZarlenUploader?.isAuthenticated()) return close();
    try {
      const silence = timers
        .wait(LONGEST_SILENCE_MS)
        .then(() => Promise.reject(new Error('The server gave no ticket')));
      const address = await Promise.race([newAddress(), silence]);
      if (Line && isCurrent(attempt)) follow(attempt, new Line(address));
    } catch {
      tryAgain(attempt);
    }
  }

  function follow(attempt: Attempt, line: EventSource): void {
    let stopWaiting = () => {};
    attempt.end = () => {
      stopWaiting();
      line.close();
    };
    const lose = () => {
      // By itself it would come back with the ticket that it has used.
      attempt.end();
      tryAgain(attempt);
    };
    const awaitSign = () => {
      stopWaiting();
      stopWaiting = timers.after(LONGEST_SILENCE_MS, lose);
    };
    awaitSign();
    line.addEventListener('alive', awaitSign);
    line.addEventListener('open', () => {
      // A server of an earlier release gives none.
      stopWaiting();
      attempt.waitMs = FIRST_WAIT_MS;
      attempt.stands = true;
      if (!isCurrent(attempt)) return;
      latestStands = stands;
      if (globalThis.networkManager?.isOnline === false) checkConnection();
      approvalsChanged();
      rightsChanged();
      listener.opened?.();
      // Nobody else may have noticed a short silence.
      if (wasLost) send(page, 'zarlen:server-reached');
      wasLost = false;
    });
    line.addEventListener('change', () => {
      if (isCurrent(attempt)) listener.changed?.();
    });
    line.addEventListener('work', () => {
      if (isCurrent(attempt)) send(page, 'zarlen:work-changed');
    });
    line.addEventListener('tax', () => {
      if (isCurrent(attempt)) listener.taxChanged?.();
    });
    line.addEventListener('put-back', () => {
      if (isCurrent(attempt)) listener.putBack?.();
    });
    line.addEventListener('approval', () => {
      if (isCurrent(attempt)) approvalsChanged();
    });
    line.addEventListener('rights', () => {
      if (!isCurrent(attempt)) return;
      // The list of tools that was read a moment ago is that from before.
      globalThis.ZarlenUploader?.forgetKeptReads();
      rightsChanged();
      listener.rightsChanged?.();
    });
    line.addEventListener('error', lose);
  }

  function tryAgain(attempt: Attempt): void {
    attempt.stands = false;
    if (!isCurrent(attempt)) return;
    wasLost = true;
    checkConnection();
    listener.lost?.();
    // A server that starts again loses all lines at once, and shouldn't get them back in the same moment.
    attempt.end = timers.after(attempt.waitMs * (0.5 + random.fraction()), () => void connect(attempt));
    attempt.waitMs = Math.min(attempt.waitMs * 2, LONGEST_WAIT_MS);
  }

  function begin(): Attempt {
    current = { owner: businessOwner(), waitMs: FIRST_WAIT_MS, stands: false, end() {} };
    return current;
  }

  listen(page, 'zarlen:print-waits', () => {
    if (!current) return;
    end();
    const next = begin();
    next.end = timers.after(PRINTS_WITHIN_MS, () => void connect(next));
  });

  listen(page, 'visibilitychange', () => {
    if (page.document.visibilityState === 'hidden') end();
    else if (isWanted) open();
  });

  return { open, close, stands };
}

/** This line is the first to know whether the server is there. */
const checkConnection = () => globalThis.networkManager?.scheduleImmediateCheck();

/** The ticket opens the line once, and is all that an address may give away. */
async function newAddress(): Promise<string> {
  const { ticket } = fieldsOf(await globalThis.ZarlenUploader?.post('/sync/events/ticket', {}));
  if (typeof ticket !== 'string' || !ticket) throw new Error('The server gave no ticket');
  const address = globalThis.__zarlenApiUrl?.(EVENTS) ?? EVENTS;
  return `${address}?ticket=${encodeURIComponent(ticket)}`;
}
